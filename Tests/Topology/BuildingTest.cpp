/*
 * Tests of building bodies: cloning into another factory, duplicating, transforming, tearing edges
 * and vertices apart, streaming cells and making triangles on a plane. Managers and duplicators
 * are given their bodies first, then run, and only then asked for images. A torn body is completed
 * before its area, length or validity is measured. CellsOf lists cells in the body's order,
 * ExpectAlike uses it to compare two bodies cell by cell, and Raises turns an expected QORError
 * into a bool.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "Support/JournalChecker.h"
#include "Support/KinkedSheet.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Attributes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

using Utilities = QORGMLumoShapeUtilities;

namespace {

// Dimension -1 asks for the cells of all kinds. The list is the caller's own, so the body may be
// changed while a test goes through it.
QORListPtrQORCell CellsOf(QORBody* iBody, int iDimension = -1) {
  QORListPtrQORCell cells;
  iBody->GetCells(iDimension, cells);
  return cells;
}

// Catches errors thrown as a pointer to QORError and flushes them; an exception of another type
// goes on to the test framework and fails the test.
template <class Call>
bool Raises(Call iCall) {
  try {
    iCall();
  } catch (QORError* error) {
    error->Flush();
    return true;
  }
  return false;
}

/// The same cells in the same order: kinds, places, carriers, orientations in their domains.
void ExpectAlike(QORBody* iOne, QORBody* iOther, const QORMathVector& iShift = {}) {
  const QORListPtrQORCell ones = CellsOf(iOne), others = CellsOf(iOther);
  // Leaves only this function if the counts differ, since the loop below takes both lists by the
  // same index.
  ASSERT_EQ(ones.Size(), others.Size());
  for (int i = 1; i <= ones.Size(); i++) {
    int keys[4], otherKeys[4];
    ones[i]->GetSortKeys(keys);
    others[i]->GetSortKeys(otherKeys);
    for (int k = 0; k < 4; k++) EXPECT_EQ(keys[k], otherKeys[k]);
    QORMathPoint place, otherPlace;
    // A solid is compared by its keys alone: place and identity are asked only of corners, edges
    // and faces.
    if (ones[i]->GetDimension() == 3) continue;
    ones[i]->GetReferencePoint(place);
    others[i]->GetReferencePoint(otherPlace);
    EXPECT_NEAR((place + iShift).DistanceTo(otherPlace), 0, 1e-6);
    EXPECT_NE(ones[i], others[i]);
  }
}

}  // namespace

TEST(Building, CloneIntoAnotherFactory) {
  QORGeoFactory here, there;
  QORBody* bracket = Shapes::LBracket(&here);
  QORBody* wire = Shapes::WireOf(bracket, {{20, 0, 0}});
  QORFace* face = Shapes::FaceAt(bracket, {10, 5, 0});
  QORMidSurfaceAttr::AttachThicknessAttribute(face, 1, 3, 2, 0.5);
  // An edge known to lie on a face of another body that is cloned too.
  QORBody* sheet = Shapes::Rectangle(&here, 50, 50);
  QORCell *edge = CellsOf(wire, 1)[1], *support = CellsOf(sheet, 2)[1];
  edge->AddSupport(support, -1);
  QORMathPoint onCurve;
  edge->CastToEdge()->GetCurve();  // made before, as usual

  QORCloneManager clones(&there);
  clones.Add(bracket);
  clones.Add(wire);
  ASSERT_EQ(clones.Run(), 0);
  // Cloned in a second run of the same manager, after the edge that names one of its faces as
  // support. The edge's clone must have gained that support nonetheless, as checked below.
  clones.Add(sheet);
  ASSERT_EQ(clones.Run(), 0);
  auto* copy = static_cast<QORBody*>(clones.GetClone(bracket));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetFactory(), &there);
  EXPECT_NEAR(Measures::Volume(copy), 304 * 20 - 72 * M_PI, 1e-6);  // two plates with holes, as the original
  EXPECT_TRUE(Measures::IsValid(copy));
  ExpectAlike(bracket, copy);
  for (QORCell* cell : CellsOf(bracket)) {  // the other factory was empty: all tags were free
    ASSERT_TRUE(clones.GetClone(cell));
    EXPECT_EQ(clones.GetClone(cell)->GetPersistentTag(), cell->GetPersistentTag());
  }
  // The wire's clone still holds the very edge of the bracket's clone.
  auto* wireCopy = static_cast<QORBody*>(clones.GetClone(wire));
  EXPECT_EQ(CellsOf(wireCopy, 1)[1], clones.GetClone(edge));
  EXPECT_TRUE(copy->Contains(CellsOf(wireCopy, 1)[1]));

  auto* mark = static_cast<QORMidSurfaceAttr*>(clones.GetClone(face)->GetAttribute(&QORMidSurfaceAttr::_UAID));
  ASSERT_TRUE(mark);
  double low, high, mean;
  mark->GetThicknesses(low, high, mean);
  EXPECT_EQ(high, 3);
  QORListPtrQORCell supports;
  static_cast<QORCell*>(clones.GetClone(edge))->GetSupports(static_cast<QORBody*>(clones.GetClone(sheet)), supports);
  ASSERT_EQ(supports.Size(), 1);
  EXPECT_EQ(supports[1], clones.GetClone(support));

  // Parameters stand for the same places.
  auto* edgeCopy = static_cast<QOREdge*>(clones.GetClone(edge));
  QORCrvLimits limits, copied;
  edge->CastToEdge()->GetLimits(limits);
  edgeCopy->GetLimits(copied);
  EXPECT_NEAR(limits.GetLow().GetParam(), copied.GetLow().GetParam(), 1e-9);
  EXPECT_NEAR(limits.GetHigh().GetParam(), copied.GetHigh().GetParam(), 1e-9);

  // Back into the first factory nothing of it is free.
  QORCloneManager back(&here);
  back.Add(copy);
  back.Run();
  EXPECT_NE(back.GetClone(copy)->GetPersistentTag(), copy->GetPersistentTag());
  ExpectAlike(copy, static_cast<QORBody*>(back.GetClone(copy)));
}

TEST(Building, ClonesOfEveryKindOfSurface) {
  QORGeoFactory here, there;
  for (QORBody* body :
       {Shapes::Cylinder(&here, 2, 3), Shapes::Cone(&here, 3, 0, 4), Shapes::Sphere(&here, 3),
        Shapes::Torus(&here, 5, 2), Shapes::HollowBox(&here), Shapes::SplineFace(&here),
        Shapes::ThreeFacesOnOneEdge(&here), Shapes::RectangleWithHole(&here), Shapes::KinkedSheet(&here)}) {
    // A fresh manager for each body but one factory for all the copies, so only the first is
    // cloned into an empty one.
    QORCloneManager clones(&there);
    clones.Add(body);
    clones.Run();
    auto* copy = static_cast<QORBody*>(clones.GetClone(body));
    ExpectAlike(body, copy);
    EXPECT_NEAR(Measures::Area(copy), Measures::Area(body), 1e-9);
    EXPECT_TRUE(Measures::IsValid(copy));
  }
}

// A law has no copies. What was to be cloned with it is gone, what was there before stays.
TEST(Building, AFailureLeavesEarlierClones) {
  QORGeoFactory here, there;
  QORBody *const box = Shapes::Box(&here, 1, 2, 3), *const ball = Shapes::Sphere(&here, 3);
  QORCloneManager clones(&there);
  clones.Add(box);
  clones.Run();
  // Both go into one run: the ball can be cloned alone, as in the test before, yet must have no
  // clone once the law has raised the error.
  clones.Add(ball), clones.Add(here.CreateConstantLaw(1, 0, 1));
  EXPECT_TRUE(Raises([&] { clones.Run(); }));
  EXPECT_EQ(clones.GetClone(ball), nullptr);
  EXPECT_NEAR(Measures::Volume(static_cast<QORBody*>(clones.GetClone(box))), 6, 1e-9);
}

TEST(Building, DuplicatorsOfThreeDepths) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 2, 3);
  QORCell* face = CellsOf(box, 2)[1];
  struct Case {
    bool full, newCells;
  };
  // From shallow to deep: the same cells, new cells on the same geometry, new cells on new
  // geometry.
  for (Case c : {Case{false, false}, Case{false, true}, Case{true, true}}) {
    QORBody* copy = factory.CreateBody();
    QORVUXJournalList journal;
    std::unique_ptr<QORSmartBodyDuplicator> duplicator(copy->CreateDuplicator(box, QORTopData(nullptr, &journal)));
    duplicator->SetFullDuplication(c.full);
    // Without this a plain duplicator keeps the old cells in the copy, as the first case expects.
    // Full duplication makes new ones anyway.
    if (c.newCells && !c.full) QORSmartBodyDuplicator_ForbidOptimizedInCaseOfNoTouch(duplicator.get());
    ASSERT_EQ(duplicator->Run(), 0);
    QORCell* image = duplicator->GetImage(face);
    ASSERT_TRUE(copy->Contains(image));
    EXPECT_EQ(image == face, !c.newCells);
    EXPECT_EQ(image->GetGeometry() == face->GetGeometry(), !c.full);
    EXPECT_NEAR(Measures::Volume(copy), 6, 1e-9);
    EXPECT_FALSE(copy->IsFrozen());
    // Only where cells are new is there a step from old to new for the journal to tell.
    if (c.newCells) {
      EXPECT_TRUE(JournalIsComplete({box}, copy, &journal));
    }
  }
}

TEST(Building, MovedTurnedMirroredAndScaled) {
  QORGeoFactory factory;
  const QORMathVector i(1, 0, 0), j(0, 1, 0), k(0, 0, 1);
  struct Case {
    const char* name;
    QORMathTransformation transformation;
    // Factor of the volume, the size of the determinant without its sign: 2 * 2 * 2 = 8 for twice
    // as large, 0.5 * 0.5 * 0.5 = 0.125 for the mirrored half.
    double scale;
  } cases[] = {
      {"shift", {QORMath3x3Matrix(), {1, 2, 3}}, 1},
      {"turn", {QORMath3x3Matrix(j, -i, k), {0, 0, 5}}, 1},
      {"mirror", {QORMath3x3Matrix(i, -j, k), {0, 0, 0}}, 1},
      {"twice as large", {QORMath3x3Matrix(2), {0, 0, 1}}, 8},
      {"mirrored and half as large", {QORMath3x3Matrix(-0.5), {0, 0, 0}}, 0.125},
      {"stretched", {QORMath3x3Matrix(i, j * 3, k), {0, 0, 0}}, 3},
  };
  for (QORBody* body : {Shapes::LBracket(&factory), Shapes::Torus(&factory, 5, 2), Shapes::BentSheet(&factory)})
    for (Case& c : cases) {
      SCOPED_TRACE(c.name);
      QORTransfoManager manager(c.transformation, &factory);
      manager.Add(body);
      ASSERT_EQ(manager.Run(), 0);
      auto* image = static_cast<QORBody*>(manager.ReadImage(body));
      ASSERT_NE(image, body);
      // Allows a ten-thousandth of the original's volume, whatever the size of the body.
      EXPECT_NEAR(Measures::Volume(image), c.scale * Measures::Volume(body), 1e-4 * Measures::Volume(body));
      EXPECT_TRUE(Measures::IsValid(image));
      for (QORCell* vertex : CellsOf(body, 0)) {
        QORMathPoint place, moved;
        vertex->CastToVertex()->GetMathPoint(place);
        static_cast<QORVertex*>(manager.ReadImage(vertex))->GetMathPoint(moved);
        // A corner's image must be where the transformation itself takes it, which catches a body
        // of the right volume in the wrong place.
        EXPECT_NEAR((c.transformation * place).DistanceTo(moved), 0, 1e-9);
      }
      // Normals still point into the matter.
      for (QORCell* face : CellsOf(image, 2)) {
        QORSurParam inside;
        QORMathVector normal;
        QORMathPoint place;
        face->CastToFace()->GetInnerParam(inside);
        face->CastToFace()->GetSurface()->EvalPoint(inside, place);
        ASSERT_EQ(Utilities::EvalNormal(face->CastToFace(), image, inside, normal), 0);
        // A step of 0.001 along the normal must end in the matter. A mirror image whose normals
        // had not been turned along would step out instead.
        EXPECT_TRUE(Measures::AreInside(image, {place + normal * 1e-3})[0]);
      }
    }
  // Its third axis is zero, so everything would be pressed into a plane; the constructor must
  // refuse it before anything is added.
  QORMathTransformation flat(QORMath3x3Matrix(i, j, QORMathVector()), {});
  EXPECT_TRUE(Raises([&] { QORTransfoManager(flat, &factory); }));
}

// A strip of two squares torn along their common edge: two sheets that touch, with an edge each.
TEST(Building, TearingAnEdgeAndItsVertices) {
  QORGeoFactory factory;
  QORBody* three = Shapes::ThreeFacesOnOneEdge(&factory);
  QORBody* body = factory.CreateBody();
  std::unique_ptr<QORSmartBodyDuplicator> duplicator(body->CreateDuplicator(three, QORTopData()));
  // UnMergeEdge changes cells in place, so the body needs cells of its own; those of three are
  // refused at the end of the test.
  duplicator->SetFullDuplication(1);
  duplicator->Run();
  QORListPtrQOREdge inner;
  GetInternalEdgesOfShellBody(body, inner);
  ASSERT_EQ(inner.Size(), 1);
  // Taken before the tearing, while the edge still joins all three faces.
  QORVertex* ends[] = {inner[1]->GetStartVertex(), inner[1]->GetEndVertex()};
  const QORListPtrQORCell faces = CellsOf(body, 2);

  QORListPtrQORDomain parts;
  QORListPtrQORCell sides;
  QORListPtrQOREdge edges;
  ASSERT_EQ(body->UnMergeEdge(inner[1], nullptr, parts, &sides, &edges), 0);
  EXPECT_EQ(edges.Size(), 3);
  EXPECT_EQ(parts.Size(), 2);  // three shells where one was
  EXPECT_EQ(body->GetNbDomains(), 3);
  for (int i = 1; i <= 3; i++) EXPECT_TRUE(edges[i]->Bounds(sides[i]));
  EXPECT_TRUE(Utilities::AreSameLists(faces, CellsOf(body, 2)));  // the very same faces
  // Only the edge is torn so far: 2 shared corners and 3 * 2 free ones make 8. Once each end is
  // torn in three, there are 6 + 2 * 3 = 12.
  EXPECT_EQ(CellsOf(body, 0).Size(), 8);

  for (QORVertex* end : ends) {
    QORListPtrQORVertex torn;
    QORVertex* vertex = end;
    ASSERT_EQ(body->UnMergeVertex2(vertex, nullptr, &torn), 0);
    EXPECT_EQ(torn.Size(), 3);
    EXPECT_EQ(vertex, torn[1]);
    // Emptied so that what it holds after the second call can only come from that call.
    torn.RemoveAll();
    EXPECT_EQ(body->UnMergeVertex2(vertex, nullptr, &torn), 0);  // nothing left to part
    EXPECT_EQ(torn.Size(), 0);
  }
  body->Complete();
  EXPECT_EQ(CellsOf(body, 0).Size(), 12);
  EXPECT_NEAR(Measures::Area(body), 300, 1e-9);
  EXPECT_TRUE(Measures::IsValid(body));
  // 3 * 3 free edges and the shared one.
  EXPECT_EQ(CellsOf(three, 1).Size(), 10);  // the original is untouched
  EXPECT_TRUE(Raises([&] { three->UnMergeEdge(Shapes::EdgeAt(three, {0, 5, 0}), nullptr, parts); }));
  // Nor is a body torn that may be edited but shares the frozen cells.
  QORBody* shallow = factory.CreateBody();
  duplicator.reset(shallow->CreateDuplicator(three, QORTopData()));
  duplicator->Run();
  EXPECT_TRUE(Raises([&] { shallow->UnMergeEdge(Shapes::EdgeAt(three, {0, 5, 0}), nullptr, parts); }));
  EXPECT_EQ(CellsOf(shallow, 1).Size(), 10);
}

// The shape is torn like the cells, also where a border is stored as a reversed wire: nothing in it is still shared.
TEST(Building, TearingFacesWithReversedBorders) {
  QORGeoFactory factory;
  QORBody* body = factory.CreateBody();
  std::unique_ptr<QORSmartBodyDuplicator> duplicator(
      body->CreateDuplicator(Shapes::StoredReversed(&factory, Shapes::ThreeFacesOnOneEdge(&factory)), QORTopData()));
  duplicator->SetFullDuplication(1);
  duplicator->Run();
  QORListPtrQORDomain parts;
  ASSERT_EQ(body->UnMergeEdge(Shapes::EdgeAt(body, {0, 5, 0}), nullptr, parts), 0);
  body->Complete();
  EXPECT_EQ(CellsOf(body, 1).Size(), 12);
  // With the middle edge still shared by the three faces it would count once, for 10 * 10 = 100.
  EXPECT_NEAR(Measures::Length(body), 120, 1e-9);  // of the shape's edges, each once: three squares 10 x 10
  EXPECT_TRUE(Measures::IsValid(body));
}

// A tube slit along one of its seams: one sheet still, that can be rolled out.
TEST(Building, SlittingATube) {
  QORGeoFactory factory;
  QORBody* cylinder = Shapes::Cylinder(&factory, 5, 10);
  QORListPtrQORFace sides;
  for (QORCell* face : CellsOf(cylinder, 2))
    if (face->GetGeometry()->GetType() == 0x6051005) sides.Append(face->CastToFace());
  ASSERT_EQ(sides.Size(), 2);
  // The two faces of the side meet along two seams, the inner edges that are looked for below.
  QORBody* tube = CreateBodyMonoShellMultiFace(sides, QORRawCollint(), &factory);
  QORBody* body = factory.CreateBody();
  std::unique_ptr<QORSmartBodyDuplicator> duplicator(body->CreateDuplicator(tube, QORTopData()));
  // New cells on the old geometry are enough for tearing; no full duplication is needed.
  QORSmartBodyDuplicator_ForbidOptimizedInCaseOfNoTouch(duplicator.get());
  duplicator->Run();
  QORListPtrQOREdge seams;
  GetInternalEdgesOfShellBody(body, seams);
  ASSERT_EQ(seams.Size(), 2);
  QORVertex* ends[] = {seams[1]->GetStartVertex(), seams[1]->GetEndVertex()};
  QORListPtrQORDomain parts;
  ASSERT_EQ(body->UnMergeEdge(seams[1], nullptr, parts), 0);
  // The other seam still holds the sheet together, so no new domain comes about.
  EXPECT_EQ(parts.Size(), 0);
  for (QORVertex* end : ends) EXPECT_EQ(body->UnMergeVertex2(end, nullptr), 0);
  body->Complete();
  QORBody* border = QORGetBoundingWires(&factory, QORTopData(), body);
  ASSERT_EQ(border->GetNbDomains(), 1);  // two rings have become one loop
  // Both sides of the slit, 10 long each, and both rims of 2 * pi * 5 = 10 pi.
  EXPECT_NEAR(Measures::Length(border), 2 * 10 + 2 * 10 * M_PI, 1e-6);
  EXPECT_TRUE(Measures::IsValid(body));
  EXPECT_NEAR(Measures::Area(body), 100 * M_PI, 1e-6);
}

// The side of a cone torn along both of its seams: two sheets that no longer share the tip, where the border of each
// has an edge without length.
TEST(Building, TearingAtAPole) {
  QORGeoFactory factory;
  QORBody* cone = Shapes::Cone(&factory, 3, 0, 4);
  QORListPtrQORFace sides;
  for (QORCell* face : CellsOf(cone, 2))
    if (face->GetGeometry()->GetType() == 0x6053005) sides.Append(face->CastToFace());
  ASSERT_EQ(sides.Size(), 2);
  QORBody* body = factory.CreateBody();
  std::unique_ptr<QORSmartBodyDuplicator> duplicator(
      body->CreateDuplicator(CreateBodyMonoShellMultiFace(sides, QORRawCollint(), &factory), QORTopData()));
  duplicator->SetFullDuplication(1);
  duplicator->Run();
  QORListPtrQOREdge seams;
  GetInternalEdgesOfShellBody(body, seams);
  QORListPtrQORDomain parts;
  // The first slit leaves one sheet that still hangs together at the other seam, the second parts
  // it: one new domain in all.
  for (QOREdge* seam : seams) ASSERT_EQ(body->UnMergeEdge(seam, nullptr, parts), 0);
  EXPECT_EQ(parts.Size(), 1);
  // Three corners, the tip and two on the rim, each shared by both sheets: torn in two they make
  // 6.
  for (QORCell* vertex : CellsOf(body, 0)) {
    QORListPtrQORVertex torn;
    QORVertex* old = vertex->CastToVertex();
    EXPECT_EQ(body->UnMergeVertex2(old, nullptr, &torn), 0);
    EXPECT_EQ(torn.Size(), 2);
  }
  body->Complete();
  EXPECT_EQ(CellsOf(body, 0).Size(), 6);
  EXPECT_TRUE(Measures::IsValid(body));
  EXPECT_NEAR(Measures::Area(body), 15 * M_PI, 1e-9);  // pi r times the slant height 5
}

TEST(Building, CellsInStreams) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  QORListPtrQOREdge edges, read;
  Utilities::GetEdges(CellsOf(box, 1), edges);
  // A null entry has to survive the way through the stream as well.
  edges.Append(nullptr);
  QORListPtrListPOfQOREdge lists, readLists;
  lists.Append(&edges);
  QORMathStream out;
  QORkyvEdgeUtil::StreamEdgeList(out, edges);
  QORkyvEdgeUtil::StreamListOfEdgeList(out, lists);
  QORkyvVertexUtil::StreamVertex(out, nullptr);
  // Things are read in the order in which they were written: list, list of lists, vertex.
  QORMathStream in{QORMathStreamBuffer(out.GetFields())};
  QORkyvEdgeUtil::UnStreamEdgeList(in, &factory, read);
  QORkyvEdgeUtil::UnStreamListOfEdgeList(in, &factory, readLists);
  // Starts out as a real vertex, so that only the reading can have made it null.
  QORVertex* vertex = edges[1]->GetStartVertex();
  QORkyvVertexUtil::UnStreamVertex(in, &factory, vertex);
  EXPECT_EQ(read, edges);
  ASSERT_EQ(readLists.Size(), 1);
  EXPECT_EQ(*readLists[1], edges);
  EXPECT_EQ(vertex, nullptr);
  // The inner list was made by the reading and is the caller's to delete; the one in lists is just
  // the local edges.
  delete readLists[1];
}

TEST(Building, TrianglesOnAPlane) {
  QORGeoFactory factory;
  QORPlane* plane = factory.CreatePlane(QORMathPoint(0, 0, 1), QORMathVector(1, 0, 0), QORMathVector(0, 1, 0));
  auto at = [&](double u, double v) { return plane->CreateParam(u, v); };
  // A right angle between sides of 3 and 4: area 3 * 4 / 2 = 6.
  QORBody* triangle = QORkyvFaceUtil2::CreatePolygonFace(&factory, nullptr, plane, at(0, 0), at(3, 0), at(0, 4));
  ASSERT_TRUE(triangle);
  EXPECT_NEAR(Measures::Area(triangle), 6, 1e-9);
  EXPECT_EQ(CellsOf(triangle, 2)[1]->GetGeometry(), plane);
  // Three points on one line span no area, so null comes back instead of a face.
  EXPECT_EQ(QORkyvFaceUtil2::CreatePolygonFace(&factory, nullptr, plane, at(0, 0), at(1, 1), at(2, 2)), nullptr);
}

TEST(Building, ClonesOfRealParts) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory here, there;
    QORBody* solid = Parts::Read(&here, part);
    ASSERT_TRUE(solid);
    QORCloneManager clones(&there);
    clones.Add(solid);
    clones.Run();
    auto* copy = static_cast<QORBody*>(clones.GetClone(solid));
    ExpectAlike(solid, copy);
    // As a ratio, so that the tolerance does not depend on the size of the part.
    EXPECT_NEAR(Measures::Volume(copy) / Measures::Volume(solid), 1, 1e-9);
    // A part need not be valid, but its copy must be judged the same way.
    EXPECT_EQ(Measures::IsValid(copy), Measures::IsValid(solid));
  }
  // With no parts the loop has tested nothing, so the test is marked as skipped instead of passed.
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}
