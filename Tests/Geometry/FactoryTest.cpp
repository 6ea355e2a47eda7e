/*
 * Checks how the factory keeps track of geometry: it wraps an object once, gives out tags that do
 * not come back, walks its objects by type and, on Remove, can take along what nothing else uses.
 * Objects that are removed, or whose factory is gone, answer with null or failure. Attributes,
 * edge curves, macro points and laws are tested on objects from such factories. Two tests let
 * eight threads work on one factory, gather the findings in an atomic counter and judge them after
 * joining.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <thread>

#include "Base/Error.h"
#include "Geometry/Attributes.h"
#include "Maths/PointSets.h"
#include "Support/Geometry/Geoms.h"

TEST(Factory, OneOcctObjectHasOneWrapper) {
  QORGeoFactory factory, other;
  const TestSurface torus = TestSurface::Torus(20, 5);
  QORSurface* first = torus.In(&factory);
  EXPECT_EQ(torus.In(&factory), first);
  EXPECT_EQ(torus.In(&factory, 0, 3), first);  // the range counts only when it is made
  EXPECT_NE(torus.In(&other), first);
  EXPECT_NE(TestSurface::Torus(20, 5).In(&factory), first);  // equal is not the same
  factory.Remove(first);
  EXPECT_NE(torus.In(&factory), first);
}

TEST(Factory, TagsAreNeverUsedAgain) {
  QORGeoFactory factory;
  QORPoint* point = factory.CreatePoint(1, 2, 3);
  const unsigned tag = point->GetPersistentTag();
  EXPECT_NE(tag, 0u);
  EXPECT_EQ(factory.FindObjectFromTag(tag, 1), point);
  factory.Remove(point);
  factory.Remove(point);  // does nothing
  EXPECT_EQ(point->GetFactory(), nullptr);
  QORMathPoint coords(7, 7, 7);
  // The pointer is still used after Remove: the object is cut off from the factory and answers
  // with a negative result.
  EXPECT_LT(point->GetCoord(coords), 0);
  EXPECT_EQ(factory.FindObjectFromTag(tag, 1), nullptr);
  EXPECT_EQ(factory.FindObjectFromTag(0, 1), nullptr);

  QORPoint* next = factory.CreatePoint(0, 0, 0);
  EXPECT_FALSE(factory.SetTag(next, tag));
  EXPECT_TRUE(factory.SetTag(next, 1000));  // as loading does
  EXPECT_GT(factory.CreatePoint(0, 0, 0)->GetPersistentTag(), 1000u);
  // The highest tag there is: the next object takes a free one below it.
  EXPECT_TRUE(factory.SetTag(next, 0xFFFFFFFFu));
  // 1000 is spent as well, because next carried it before SetTag moved it on, and 0 is no tag at
  // all.
  const unsigned wrapped = factory.CreatePoint(0, 0, 0)->GetPersistentTag();
  EXPECT_TRUE(wrapped != 0 && wrapped != tag && wrapped != 1000) << wrapped;
}

// Also not in a long-lived factory, which remembers spent tags by the row.
TEST(Factory, RowsOfSpentTags) {
  QORGeoFactory factory;
  QORPoint* first = factory.CreatePoint(0, 0, 0);
  for (int i = 0; i < 5000; i++) factory.Remove(factory.CreatePoint(i, 0, 0), 0);
  QORPoint* last = factory.CreatePoint(1, 0, 0);
  // The first point is followed by 5000 made and removed ones, so the next tag is 5001 higher.
  // With the first tag at 1 the spent ones run from 2 to 5001, which are the ends of the list
  // below.
  EXPECT_EQ(last->GetPersistentTag(), first->GetPersistentTag() + 5001);
  for (unsigned spent : {2u, 511u, 512u, 1023u, 2500u, 4607u, 5001u}) {
    EXPECT_FALSE(factory.FindObjectFromTag(spent));
    EXPECT_FALSE(factory.SetTag(last, spent)) << spent;
  }
  EXPECT_EQ(factory.Next(first, 0x4000002), last);
}

TEST(Factory, WhatIsUsedStays) {
  QORGeoFactory factory;
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(3, 4, 0));
  // The point refers to the line, so removing the line leaves it in place while the point needs
  // it. Parameter 5 is the full length √(3² + 4²), hence (3, 4, 0).
  QORPoint* end = factory.CreatePointOnCurve(line, line->CreateParam(5));
  factory.Remove(line, 1);
  QORMathPoint coords;
  ASSERT_EQ(end->GetCoord(coords), 0);
  EXPECT_LT(coords.DistanceTo({3, 4, 0}), 1e-12);

  line->Lock();
  factory.Remove(end, 1);
  EXPECT_TRUE(line->GetFactory());  // a locked object lives on
  line->Unlock();
  end = factory.CreatePointOnCurve(line, line->CreateParam(5));
  factory.Remove(end, 0);
  EXPECT_TRUE(line->GetFactory());  // mode 0 takes the object alone
  end = factory.CreatePointOnCurve(line, line->CreateParam(5));
  // Now neither a lock nor another user holds the line, so mode 1 takes it along with the point.
  factory.Remove(end, 1);
  EXPECT_FALSE(line->GetFactory());
  EXPECT_EQ(factory.Next(nullptr, 0x3000002), nullptr);
}

TEST(Factory, ForgetsWhatCouldNotBeMade) {
  struct Unfinished : QORGeometry {
    // By the time this constructor throws, the base class is complete and knows its factory. C++
    // then runs the destructor of the base but not that of Unfinished, so the base has to take the
    // object out of the factory again.
    explicit Unfinished(QORGeoFactory* iFactory) : QORGeometry(iFactory) { throw std::bad_alloc(); }
  };
  QORGeoFactory factory;
  EXPECT_THROW(new Unfinished(&factory), std::bad_alloc);
  EXPECT_EQ(factory.FindObjectFromTag(factory.GetNewestTag()), nullptr);
}

TEST(Factory, ReferencesOutliveIt) {
  auto* factory = new QORGeoFactory;
  QORVar<QORPoint> point = factory->CreatePoint(1, 2, 3);
  QORVar<QORSurface> plane = factory->CreatePlane(QORMathPlane());
  // QORVar keeps the objects themselves alive, but they lose their factory, so evaluation has to
  // report failure instead of reaching into what was deleted.
  delete factory;
  QORMathPoint coords;
  EXPECT_EQ(point->GetFactory(), nullptr);
  EXPECT_FALSE(plane->EvalPoint(plane->CreateParam(0, 0), coords));
}

TEST(Factory, WalksInTheOrderOfTags) {
  QORGeoFactory factory;
  factory.CreatePoint(0, 0, 0);
  QORSurface* plane = factory.CreatePlane(QORMathPlane());
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 1, 0, 1, 0, 1);
  // A null start begins at the lowest tag. The first type number fits both plane and cylinder, the
  // other the cylinder but not the plane; the point is passed over.
  EXPECT_EQ(factory.Next(nullptr, 0x6000002), plane);
  EXPECT_EQ(factory.Next(plane, 0x6000002), cylinder);
  EXPECT_EQ(factory.Next(nullptr, 0x6051005), cylinder);
  EXPECT_EQ(factory.Next(cylinder, 0x6000002), nullptr);
}

TEST(Factory, ArgumentsThatMakeNothing) {
  QORGeoFactory factory;
  EXPECT_EQ(factory.CreateLine({1, 1, 1}, QORMathPoint(1, 1, 1)), nullptr);
  EXPECT_EQ(factory.CreatePlane({0, 0, 0}, QORMathPoint(1, 1, 1), QORMathPoint(2, 2, 2)), nullptr);
  EXPECT_EQ(factory.CreateCylinder(QORMathOIJK, 0, 0, 1, 0, 1), nullptr);
  EXPECT_EQ(factory.CreateCone(QORMathOIJK, 1, QORPIBY2, 0, 1, 0, 1), nullptr);
  EXPECT_EQ(factory.CreateCurve(QORMathSetOfPointsND(3)), nullptr);
}

// Eight threads evaluate and create at once; every answer must be that of a single thread.
TEST(Factory, ThreadsShareIt) {
  QORGeoFactory factory;
  std::vector<TestSurface> surfaces;
  for (int i = 0; i < 50; i++) surfaces.push_back(TestSurface::Torus(20 + i, 5));
  const TestSurface patch = TestSurface::Patch(
      3, 3, {{0, 0, 0}, {0, 5, 1}, {0, 10, 0}, {5, 0, 1}, {5, 5, 4}, {5, 10, 1}, {10, 0, 0}, {10, 5, 1}, {10, 10, 0}});

  constexpr int threads = 8, rounds = 200;
  // Each worker writes to its own entry and the outer vectors keep their size, so these lists need
  // no lock.
  std::vector<std::vector<QORSurface*>> found(threads);
  std::vector<std::vector<unsigned>> tags(threads);
  std::atomic<int> wrong = 0;
  std::vector<std::thread> workers;
  for (int worker = 0; worker < threads; worker++)
    workers.emplace_back([&, worker] {
      QORSurface* shared = patch.In(&factory);
      for (int i = 0; i < rounds; i++) {
        // 7 and 50 have no common divisor, so 50 rounds visit all the tori, and the workers meet
        // at the same ones in shifted order. The point at (0, 0) lies at the sum of both radii: 20
        // + 5 plus the index.
        QORSurface* torus = surfaces[(i * 7 + worker) % 50].In(&factory);
        found[worker].push_back(torus);
        QORMathPoint point;
        torus->EvalPoint(torus->CreateParam(0, 0), point);
        const double radius = 25 + (i * 7 + worker) % 50;
        if (std::abs(point.GetX() - radius) > 1e-9) wrong++;
        // Finding the place of a point builds the samples of the surface once, whichever thread comes first.
        QORSurParam place;
        shared->EvalPoint(shared->CreateParam(3, 4), point);
        if (!shared->GetParamOf(point, place) || std::hypot(place.GetU() - 3, place.GetV() - 4) > 1e-6) wrong++;
        QORPoint* made = factory.CreatePointOnSurface(torus, torus->CreateParam(1, 1));
        tags[worker].push_back(made->GetPersistentTag());
        if (i % 2) factory.Remove(made);
      }
    });
  for (std::thread& worker : workers) worker.join();

  EXPECT_EQ(wrong, 0);
  std::set<unsigned> allTags;
  for (const auto& own : tags) allTags.insert(own.begin(), own.end());
  // 8 · 200 = 1600 different tags, although every second point was removed meanwhile: a spent tag
  // must not come back in another thread either.
  EXPECT_EQ(allTags.size(), size_t(threads * rounds));
  for (int worker = 0; worker < threads; worker++)
    for (int i = 0; i < rounds; i++) EXPECT_EQ(found[worker][i], surfaces[(i * 7 + worker) % 50].In(&factory));
}

// Attributes.

namespace {

class Mark : public QORVUXStreamAttribute {
 public:
  static QORVUXAttrId _UAID;
  static int alive;
  Mark() { alive++; }
  ~Mark() override { alive--; }
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
};
QORVUXAttrId Mark::_UAID;
int Mark::alive = 0;

// Derived from the plain attribute and not from the stream one, which is what sets it apart from
// Mark in CopyAttributesTo.
class LocalMark : public QORVUXAttribute {
 public:
  static QORVUXAttrId _UAID;
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
};
QORVUXAttrId LocalMark::_UAID;

}  // namespace

TEST(Attributes, FoundByKindAndParentAndSharedByObjects) {
  QORVUXAttributeDef* def = nullptr;
  for (int i = 0; i < 2; i++)  // repeatable
    QORVUXAttrId::SecureInit(
        "Mark", "NoAppDef", QORVUXStreamAttribute::_UAID, 1, []() -> QORVUXAttribute* { return new Mark; }, 0, &def);
  ASSERT_TRUE(def);
  EXPECT_EQ(QORVUXAttributeDef::Find("Mark", "NoAppDef"), def);
  EXPECT_EQ(Mark::alive, 0);
  QORVUXAttrId::SecureInit("LocalMark", "NoAppDef", QORVUXAttribute::_UAID, 1,
                           []() -> QORVUXAttribute* { return new LocalMark; });

  QORGeoFactory factory;
  QORPoint* a = factory.CreatePoint(0, 0, 0);
  QORPoint* b = factory.CreatePoint(0, 0, 0);
  QORVUXAttribute* mark = QORVUXAttribute::CreateAttribute(Mark::_UAID);
  ASSERT_TRUE(mark);
  a->PutAttribute(new LocalMark);
  a->PutAttribute(mark);
  a->CopyAttributesTo(b);  // the local one is not taken along
  EXPECT_EQ(b->GetAttributes().size(), 1u);
  // Asked by the parent kind, b finds its Mark, and it is the very object that a holds: copying
  // shares an attribute and does not duplicate it.
  EXPECT_EQ(b->GetAttribute(&QORVUXStreamAttribute::_UAID), mark);
  EXPECT_EQ(b->GetAttribute(&LocalMark::_UAID), nullptr);
  // An object holds one attribute of a kind, so a lets go of the first Mark. That lives on through
  // b, hence 2 alive, and ends when b is removed.
  a->PutAttribute(new Mark);  // replaces the first one, which b still holds
  EXPECT_EQ(Mark::alive, 2);
  factory.Remove(b);
  EXPECT_EQ(Mark::alive, 1);
  EXPECT_EQ(a->RemoveAllAttributes(&QORVUXAttribute::_UAID), 2);
  EXPECT_EQ(Mark::alive, 0);
}

// Edge curves and macro points.

TEST(EdgeCurve, MembersShareOneParameter) {
  QORGeoFactory factory;
  QORCylinder* cylinder = factory.CreateCylinder(QORMathOIJK, 10, 0, 30, 0, QOR2PI);
  QORPCurve* ring = factory.CreateIsoCurve(cylinder, 1, 0.5);
  QOREdgeCurve* edge = factory.CreateEdgeCurve(ring, ring->CreateParam(1), ring->CreateParam(9));
  short orientation = 0;
  EXPECT_EQ(edge->GetCurveOnSurface(cylinder, orientation), ring);
  EXPECT_EQ(orientation, 1);
  QORCrvParam param;
  // The edge takes over the parameters of the curve it was made from, so 4 on the ring is 4 on the
  // edge. The line further down belongs to no edge, and there the same call throws.
  ring->TransferParam(ring->CreateParam(4), edge, param);
  EXPECT_EQ(param, edge->CreateParam(4));
  QORCurve* stranger = factory.CreateLine({0, 0, 0}, QORMathPoint(1, 0, 0));
  try {
    ring->TransferParam(ring->CreateParam(4), stranger, param);
    FAIL() << "the curves share no edge";
  } catch (QORError* error) {
    error->Flush();
  }

  QORMacroPoint* vertex = factory.CreateMacroPoint();
  vertex->AddPoint(factory.CreatePointOnCurve(stranger, stranger->CreateParam(0)));
  QORPoint* onEdge = factory.CreatePointOnEdgeCurve(edge, edge->CreateParam(1));
  vertex->AddPoint(onEdge);
  // The point was made on the edge, yet it is found by the ring, a member of that edge, and by the
  // cylinder on which the ring lies. The other point, on the stranger, is passed over.
  EXPECT_EQ(vertex->GetPointOn(ring), onEdge);
  EXPECT_EQ(vertex->GetPointOn(cylinder), onEdge);
  EXPECT_EQ(edge->GetPointOn(vertex), onEdge);
}

TEST(EdgeCurve, GrowsWhileOthersEvaluate) {
  QORGeoFactory factory;
  QORCurve* line = factory.CreateLine({0, 0, 0}, QORMathPoint(100, 0, 0));
  QOREdgeCurve* edge = factory.CreateEdgeCurve(line, line->CreateParam(0), line->CreateParam(100));
  QORMacroPoint* vertex = factory.CreateMacroPoint();
  constexpr int threads = 8, rounds = 100;
  std::atomic<int> wrong = 0;
  std::vector<std::thread> workers;
  for (int worker = 0; worker < threads; worker++)
    workers.emplace_back([&] {
      for (int i = 0; i < rounds; i++) {
        // The planes share the x axis as their first direction, and the second one turns with i.
        // An image therefore covers the line with equal parameters, and parameter i must give x =
        // i on it, whatever the other threads add meanwhile.
        QORPlane* plane = factory.CreatePlane({0, 0, 0}, QORMathVector(1, 0, 0), {0, 1, double(i)});
        QORPCurve* image = factory.CreatePLine(plane, plane->CreateParam(0, 0), plane->CreateParam(100, 0));
        TestCurve::AddTo(edge, image);
        vertex->AddPoint(factory.CreatePointOnCurve(image, image->CreateParam(0)));
        QORMathPoint point;
        QORCrvParam param;
        short orientation = 0;
        edge->TransferParam(edge->CreateParam(i), image, param);
        if (edge->GetCurveOnSurface(plane, orientation) != image || !edge->EvalPoint(param, point) ||
            std::abs(point.GetX() - i) > 1e-9 || !vertex->GetPointOn(plane))
          wrong++;
      }
    });
  for (std::thread& worker : workers) worker.join();
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(edge->GetNumberOfCurves(), threads * rounds + 1);
  EXPECT_EQ(vertex->GetNumberOfPoints(), threads * rounds);
}

// Laws.

TEST(Laws, ThroughPointsWithoutOvershoot) {
  QORGeoFactory factory;
  // A smooth curve through 0, 0, 10, 10 tends to swing below 0 and above 10, but the law has to
  // stay between. The loop also runs past both ends, from -1 to nearly 6.
  const double t[] = {0, 1, 2, 5}, v[] = {0, 0, 10, 10};
  QORLaw* law = factory.CreateLaw(4, t, v);
  for (int i = 0; i < 4; i++) EXPECT_DOUBLE_EQ(law->Eval(t[i]), v[i]);
  for (double x = -1; x < 6; x += 0.01) {
    EXPECT_GE(law->Eval(x), 0);
    EXPECT_LE(law->Eval(x), 10);
  }
  EXPECT_DOUBLE_EQ(law->Eval(99), 10);  // the end value
  EXPECT_EQ(factory.CreateLaw(1, t, v), nullptr);
}

TEST(Laws, PiecewiseConstantOverTheWholeLine) {
  QORGeoFactory factory;
  // Three borders enclose two values. As the outer borders are infinite, the law has a value at
  // 1e9 too; which value holds at 3 itself is left open here.
  const double t[] = {-QORMathInfinite, 3, QORMathInfinite}, v[] = {1, 2};
  QORLaw* law = QORLawUtilities(&factory, QORGetDefaultTolerance()).CreatePiecewiseConstantLaw(3, t, v);
  EXPECT_EQ(law->Eval(-1e9), 1);
  EXPECT_EQ(law->Eval(2.999), 1);
  EXPECT_EQ(law->Eval(3.001), 2);
  EXPECT_EQ(law->Eval(1e9), 2);
  double low, high;
  law->GetLimits(low, high);
  EXPECT_EQ(high, QORMathInfinite);
  EXPECT_EQ(factory.Next(nullptr, law->GetType()), law);  // nothing is left of the steps it was made of
  EXPECT_EQ(factory.Next(law, law->GetType()), nullptr);
}
