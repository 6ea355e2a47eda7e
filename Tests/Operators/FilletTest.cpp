#include "Operators/Fillet.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <set>

#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/GeneralFuse.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"

namespace {

const double pi = std::acos(-1.);

// What a strip of radius 1 takes from a square edge or adds to a square notch, for each unit of length.
const double spandrel = 1 - pi / 4;

struct Filleted {
  QORVUXJournalList journal{0};
  QORBody* body = nullptr;
};

void Fillet(Filleted& ioResult, QORBody* iBody, const QORListPtrQOREdge& iEdges, double iRadius, int iPropagation = 1) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(iEdges, radii, iPropagation, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(0, &ioResult.journal), iBody));
  fillet->Append(&ribbon);
  fillet->Run();
  ioResult.body = fillet->GetResult();
}

QORListPtrQOREdge EdgesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : iPoints) edges.Append(Shapes::EdgeAt(iBody, point));
  return edges;
}

QORBody* ResultOf(QORTopOperator* iOperator) {
  const std::unique_ptr<QORTopOperator> owner(iOperator);
  iOperator->Run();
  return iOperator->GetResult();
}

int CountFaces(QORBody* iBody) {
  int vertices, edges, faces, volumes;
  iBody->GetNbCells(vertices, edges, faces, volumes);
  return faces;
}

struct Case {
  const char* name;
  std::function<QORBody*(QORGeoFactory*)> make;
  std::vector<QORMathPoint> edges;  // none = all
  double radius, volume;
  int faces;
};

class Fillets : public testing::TestWithParam<Case> {};

TEST_P(Fillets, HaveTheExactVolume) {
  QORGeoFactory factory;
  QORBody* solid = GetParam().make(&factory);
  Filleted result;
  Fillet(result, solid, GetParam().edges.empty() ? solid->GetEdges() : EdgesAt(solid, GetParam().edges),
         GetParam().radius);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_NEAR(Measures::Volume(result.body), GetParam().volume, 1e-6 * GetParam().volume);
  EXPECT_EQ(CountFaces(result.body), GetParam().faces);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
}

QORBody* Block(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 100, 60, 40); }

// A box 20 x 30 x 10 with chamfers of these widths along the edges in each direction.
QORBody* ChamferedBox(QORGeoFactory* iFactory, double iAlongX, double iAlongY, double iAlongZ) {
  const auto profile = [](double width, double height, double cut, const auto& point) {
    std::vector<QORMathPoint> points;
    const double places[8][2] = {
        {cut, 0},      {width - cut, 0},  {width, cut}, {width, height - cut}, {width - cut, height},
        {cut, height}, {0, height - cut}, {0, cut}};
    for (int i = 0; i < 8; i++)
      if (cut > 0 || i % 2 == 0) points.push_back(point(places[i][0], places[i][1]));
    return points;
  };
  const auto common = [&](QORBody* one, QORBody* other) {
    return ResultOf(QORPGMCreateDynBoolean(iFactory, QORTopData(), 2, one, other));
  };
  QORBody* const alongX = Shapes::Bar(
      iFactory, profile(30, 10, iAlongX, [](double a, double b) { return QORMathPoint(0, a, b); }), {20, 0, 0});
  QORBody* const alongY = Shapes::Bar(
      iFactory, profile(20, 10, iAlongY, [](double a, double b) { return QORMathPoint(a, 0, b); }), {0, 30, 0});
  QORBody* const alongZ = Shapes::Bar(
      iFactory, profile(20, 30, iAlongZ, [](double a, double b) { return QORMathPoint(a, b, 0); }), {0, 0, 10});
  return common(common(alongX, alongY), alongZ);
}

// Chamfers that a ball passes without touching them make no difference.
const double roundBox = 6000 - 4 * (18 + 28 + 8) * spandrel - 8 * (1 - pi / 6);

INSTANTIATE_TEST_SUITE_P(
    NarrowChamfers, Fillets,
    testing::Values(
        Case{"AlongOneDirection", [](auto* factory) { return ChamferedBox(factory, 0, .5, 0); }, {}, 1, roundBox, 26},
        Case{"OfDifferentWidths", [](auto* factory) { return ChamferedBox(factory, .3, .5, 0); }, {}, 1, roundBox, 26},
        Case{"AtAllEdges", [](auto* factory) { return ChamferedBox(factory, .4, .4, .4); }, {}, 1, roundBox, 26},
        // Where a chamfer runs out into a round, its end is tangent to its border, as if the face were narrow there.
        Case{"RunningOutIntoRounds",
             [](auto* factory) {
               QORBody* const box = Shapes::Box(factory, 20, 30, 10);
               Filleted round;
               Fillet(round, box, EdgesAt(box, {{0, 0, 5}, {20, 0, 5}, {20, 30, 5}, {0, 30, 5}}), 1);
               return ResultOf(
                   QORPGMCreateDynBoolean(factory, QORTopData(), 2, round.body, ChamferedBox(factory, 0, .5, 0)));
             },
             {},
             1,
             roundBox,
             26},
        // A ledge 0.2 wide between a square ridge and a slope of 1 in 5. The ball takes as much as if the slope went on
        // to the wall, at a height of 9.96.
        Case{"BeforeASlightNotch",
             [](auto* factory) {
               return Shapes::Bar(
                   factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {19.8, 0, 10}, {9.8, 0, 12}, {0, 0, 12}}, {0, 40, 0});
             },
             {{20, 20, 10}, {19.8, 20, 10}},
             1,
             40 * (9.8 * 12 + 10.2 * (12 + 9.96) / 2 - (std::tan(std::atan(5) / 2) - std::atan(5) / 2)),
             8},
        // A bar 40 long whose section is a triangle 20 high with half a tip of 180 / 7 degrees, cut off to a width of
        // 0.4. The ball takes as much as of the whole tip: the kite to its centre without the sector between the sides.
        Case{"OnATip",
             [](auto* factory) {
               const double slope = std::tan(pi / 7), low = 20 - 0.2 / slope;
               return Shapes::Bar(factory, {{-20 * slope, 0, 0}, {20 * slope, 0, 0}, {0.2, 0, low}, {-0.2, 0, low}},
                                  {0, 40, 0});
             },
             {{0.2, 20, 20 - 0.2 / std::tan(pi / 7)}, {-0.2, 20, 20 - 0.2 / std::tan(pi / 7)}},
             1,
             40 * (400 * std::tan(pi / 7) - (1 / std::tan(pi / 7) - 5 * pi / 14)),
             6},
        // The same with sides of 30 degrees, 0.6 apart at the top, which gets lower by 1.7.
        Case{"OnATooth",
             [](auto* factory) {
               const double slope = std::tan(pi / 12), low = 20 - 0.3 / slope;
               return Shapes::Bar(factory, {{-20 * slope, 0, 0}, {20 * slope, 0, 0}, {0.3, 0, low}, {-0.3, 0, low}},
                                  {0, 40, 0});
             },
             {{0.3, 20, 20 - 0.3 / std::tan(pi / 12)}, {-0.3, 20, 20 - 0.3 / std::tan(pi / 12)}},
             1,
             40 * (400 * std::tan(pi / 12) - (1 / std::tan(pi / 12) - 5 * pi / 12)),
             6}),
    [](auto& info) { return info.param.name; });

INSTANTIATE_TEST_SUITE_P(
    Simple, Fillets,
    testing::Values(
        Case{"OneEdge", Block, {{50, 0, 40}}, 6, 240000 - 100 * 36 * spandrel, 7},
        // Strips between the corners, 12 shorter than their edges, and 8 corners: a cube of 6 less an eighth of a ball.
        Case{"WholeBox", Block, {}, 6, 240000 - 4 * (88 + 48 + 28) * 36 * spandrel - 8 * 216 * (1 - pi / 6), 26},
        // A plate twice as thick as the radius: nothing is left of its walls. All points within 1 of a rectangle.
        Case{"WholePlate",
             [](auto* factory) { return Shapes::Box(factory, 100, 60, 2); },
             {},
             1,
             2 * 98 * 58 + pi / 2 * 2 * (98 + 58) + 4 * pi / 3,
             18},
        // Both strips take the same stretch at the corner: at depth t each is w = r - sqrt(r² - (r - t)²) wide there,
        // and the integral of w² over t is r³ (5/3 - pi/2).
        Case{"TwoEdgesOfACorner",
             Block,
             {{50, 0, 40}, {0, 30, 40}},
             6,
             240000 - 160 * 36 * spandrel + 216 * (5. / 3 - pi / 2),
             8},
        // Up the outer side of a bent sheet, 30 flat, a quarter turn of radius 5, 20 upright: the edge given is the
        // flat one. The middle of the spandrel's area lies (10 - 3 pi) / (3 (4 - pi)) r inside the edge.
        Case{"GoesOnRoundTheBend",
             Shapes::BentSheet,
             {{15, 0, 0}},
             0.5,
             20 * (2 * 50 + pi / 4 * (25 - 9)) -
                 0.25 * spandrel*(50 + pi / 2 * (5 - 0.5 * (10 - 3 * pi) / (3 * (4 - pi)))),
             13}),
    [](auto& info) { return info.param.name; });

QORBody* Joined(QORGeoFactory* iFactory, const std::vector<QORBody*>& iBoxes) {
  QORBody* body = iBoxes[0];
  for (size_t i = 1; i < iBoxes.size(); i++)
    body = ResultOf(QORPGMCreateDynBoolean(iFactory, QORTopData(), 1, body, iBoxes[i]));
  return body;
}

// Faces that lie in one plane stay apart when boxes are joined.
INSTANTIATE_TEST_SUITE_P(
    FlushSides, Fillets,
    testing::Values(
        // A block whose end leans outwards by half: the strip runs on over the front of the wedge below it. The middle
        // of the spandrel's area lies (10 - 3 pi) / (3 (4 - pi)) r below the edge.
        Case{"AboveAWedge",
             [](auto* factory) {
               return Joined(factory, {Shapes::Box(factory, 20, 10, 10),
                                       Shapes::Bar(factory, {{20, 0, 0}, {25, 0, 0}, {20, 0, 10}}, {0, 10, 0})});
             },
             {{10, 0, 10}},
             2,
             2250 - 4 * spandrel*(20 + 0.5 * 2 * (10 - 3 * pi) / (3 * (4 - pi))),
             10},
        // The front of a step goes on in the wall above it, and the border between them in the line of the edge.
        Case{"RidgeBeforeAWall",
             [](auto* factory) {
               return Joined(factory, {Shapes::Box(factory, 20, 10, 5), Shapes::Box(factory, 8, 10, 4, {0, 0, 5})});
             },
             {{14, 0, 5}},
             2,
             1320 - 12 * 4 * spandrel,
             12},
        // The ground is parted in the line of a wall's foot, and its end lies in one plane with that of the wall.
        Case{"FootOfAWall",
             [](auto* factory) {
               return Joined(factory, {Shapes::Box(factory, 20, 5, 3), Shapes::Box(factory, 20, 5, 3, {0, 5, 0}),
                                       Shapes::Box(factory, 12, 5, 5, {0, 5, 3})});
             },
             {{6, 5, 3}},
             2,
             900 + 12 * 4 * spandrel,
             16},
        // A side goes on square to the edge.
        Case{"UnderAnOverhang",
             [](auto* factory) {
               return Joined(factory, {Shapes::Box(factory, 10, 10, 6), Shapes::Box(factory, 4, 8, 8, {0, -8, 4})});
             },
             {{0, -4, 4}},
             1,
             856 - 8 * spandrel,
             13},
        // The seam of a cone begins in the corner of a hexagon, 12 across its flats. The cone has a radius of 5 at a
        // height of 5, and is wider by 2 for each unit further down.
        Case{"AtTheSeamOfACone",
             Shapes::HexagonHead,
             {{4 * std::sqrt(3.), 0, 2}},
             1,
             125 * pi + (15 * (72 * std::sqrt(3.) - 25 * pi) - 288 - 216 * std::log(3.) + 250 * pi / 3) / 2 -
                 (15 - 10 / std::sqrt(3.)) / 2 * (1 / std::sqrt(3.) - pi / 6) + 1. / 36,
             11}),
    [](auto& info) { return info.param.name; });

TEST(Fillet, GoesOnFromTheFlatEndOfAnEarlierOne) {
  // The first one ends in a wall in the middle of the edge, which goes with the second one.
  QORGeoFactory factory;
  QORBody* const bar = Shapes::Box(&factory, 20, 10, 10);
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(EdgesAt(bar, {{10, 0, 0}}), radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> first(QORCreateDynAdvancedFillet(&factory, QORTopData(), bar));
  first->Append(&ribbon);
  QORListValQORMathPoint middle;
  QORListValQORMathDirection left;
  middle.Append(QORMathPoint(10, 0, 0));
  left.Append(QORMathDirection(-1, 0, 0));
  first->CreateLimitingBodiesFrom(middle, left);
  first->Run();
  ASSERT_TRUE(first->GetResult());
  EXPECT_EQ(CountFaces(first->GetResult()), 8);
  Filleted second;
  Fillet(second, first->GetResult(), EdgesAt(first->GetResult(), {{15, 0, 0}}), 1, 0);
  ASSERT_TRUE(second.body);
  EXPECT_TRUE(Measures::IsValid(second.body));
  EXPECT_NEAR(Measures::Volume(second.body), 2000 - 20 * spandrel, 1e-6);
  EXPECT_EQ(CountFaces(second.body), 8);
  EXPECT_TRUE(JournalIsComplete({first->GetResult()}, second.body, &second.journal));
}

// The narrow ones run into wide ones, which stay: four faces are left at each end.
TEST(Fillet, NarrowChamfersBesideWideOnesMakeNoDifference) {
  QORGeoFactory factory;
  std::vector<double> volumes;
  for (const double narrow : {0., 0.3}) {
    QORBody* const box = ChamferedBox(&factory, narrow, 3, 0);
    Filleted result;
    Fillet(result, box, box->GetEdges(), 1);
    ASSERT_TRUE(result.body);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_TRUE(JournalIsComplete({box}, result.body, &result.journal));
    volumes.push_back(Measures::Volume(result.body));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-4);
}

TEST(Fillet, FillsANotch) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::RibbedPlate(&factory, 1);  // one rib across a plate 60 x 40 x 3, 2 thick: x = 29 … 31
  Filleted result;
  Fillet(result, plate, EdgesAt(plate, {{29, 20, 3}}), 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_NEAR(Measures::Volume(result.body), Measures::Volume(plate) + 40 * 4 * spandrel, 1e-3);
}

TEST(Fillet, EndsOnFreeBorders) {
  QORGeoFactory factory;
  QORBody* box = Shapes::OpenBox(&factory);  // 10 x 10 x 10 without its top
  Filleted result;
  Fillet(result, box, EdgesAt(box, {{0, 0, 5}}), 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(JournalIsComplete({box}, result.body, &result.journal));
  // Two stretches 2 wide and 10 high become a quarter of a cylinder; the bottom loses a spandrel.
  EXPECT_NEAR(Measures::Area(result.body), 500 - 40 + pi * 10 - 4 * spandrel, 1e-6);
}

TEST(Fillet, SurfacesKnowTheBallThatLeftThem) {
  QORGeoFactory factory;
  QORBody *box = Shapes::Box(&factory, 10, 20, 30), *bracket = Shapes::LBracket(&factory);
  QORBody* cylinder = Shapes::Cylinder(&factory, 5, 10);
  const double half = std::sqrt(0.5);
  struct {
    QORBody* body;
    QORMathPoint edge, centre;  // a place on the edge and the centre of the ball there
    double radius;
    QORMathVector toStrip;  // from the centre to the middle of the strip, unit
    QORMathPoint contacts[2];
  } cases[] = {
      {box, {5, 0, 30}, {5, 2, 28}, 2, {0, -half, half}, {{5, 0, 28}, {5, 2, 30}}},
      {bracket, {4, 3, 4}, {7, 3, 7}, 3, {-half, 0, -half}, {{4, 3, 7}, {7, 3, 4}}},
      {cylinder, {0, 5, 10}, {0, 4, 9}, 1, {0, half, half}, {{0, 5, 9}, {0, 4, 10}}},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(one.edge[0]);
    Filleted rounded;
    Fillet(rounded, one.body, EdgesAt(one.body, {one.edge}), one.radius);
    const QORMathPoint middle = one.centre + one.toStrip * one.radius;
    auto* surface = dynamic_cast<QORFilletSurface*>(Shapes::FaceAt(rounded.body, middle)->GetSurface());
    ASSERT_TRUE(surface);
    EXPECT_TRUE(surface->HasRadius() && surface->IsConstant());
    EXPECT_DOUBLE_EQ(surface->GetRadius(), one.radius);
    QORSurParam place;
    QORMathVector normal;
    ASSERT_TRUE(surface->GetParamOf(middle, place) && surface->EvalNormal(place, normal));
    EXPECT_LT((middle + normal * (surface->GetSign() * one.radius)).DistanceTo(one.centre), 1e-6);
    // A contact keeps one parameter; the other one tells where along the edge.
    for (const QORMathPoint& contact : one.contacts) {
      QORSurParam there, told[2];
      ASSERT_TRUE(surface->GetParamOf(contact, there));
      QORPCurve* curve = nullptr;
      int iso = 0;
      double nearest = 1e9;
      for (int i : {0, 1}) {
        ASSERT_TRUE(surface->GetContact(i + 1, curve, told[i], iso));
        nearest = std::min(nearest, std::abs(iso == 1 ? told[i].GetV() - there.GetV() : told[i].GetU() - there.GetU()));
      }
      EXPECT_LT(nearest, 1e-6);
    }
  }
}

TEST(Fillet, InterruptedAtTheEndItLeavesNoSurfaceBehind) {
  static int asked, last;
  asked = 0, last = 1 << 30;
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 20, 30);
  QORDynFilletRadius radius(2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(EdgesAt(box, {{5, 0, 30}}), radii, 1, {});
  const auto fillet = [&] {
    std::unique_ptr<QORDynAdvancedFillet> one(QORCreateDynAdvancedFillet(&factory, QORTopData(), box));
    one->Append(&ribbon);
    one->EnableInterrupt([](int, int) { return (unsigned char)(++asked == last); });
    one->Run();
    return one->GetResult();
  };
  const unsigned filletSurface = 0x6060004;
  factory.Remove(fillet(), 1);
  EXPECT_FALSE(factory.Next(nullptr, filletSurface)) << "a removed body takes it along";
  last = std::exchange(asked, 0);
  QORError* error = VUXTkCompatCtx::Run(fillet);
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetId(), 110);
  error->Flush();
  EXPECT_FALSE(factory.Next(nullptr, filletSurface));
}

// A failure names the edge and leaves nothing behind.
TEST(Fillet, RadiusThatDoesNotFitIsAnErrorAtItsEdge) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Box(&factory, 100, 60, 5);
  for (const double radius : {5., 8.}) {  // as high as the plate, and higher
    Filleted result;
    try {
      Fillet(result, plate, EdgesAt(plate, {{50, 0, 5}}), radius);
      ADD_FAILURE() << "a fillet of radius " << radius << " on a plate of 5";
    } catch (QORError* error) {
      QORListPtrQORVUXDiagnosis diagnoses;
      auto* located = dynamic_cast<QORTopOpInError*>(error);
      ASSERT_TRUE(located);
      located->GetDiagnosisList(diagnoses);
      ASSERT_EQ(diagnoses.Size(), 1);
      QORListPtrQORBody places, context;
      diagnoses[1]->GetLocation(places, context);
      ASSERT_EQ(places.Size(), 1);
      EXPECT_TRUE(Shapes::EdgeAt(plate, {50, 0, 5})->IsIn(places[1]));
      diagnoses[1]->Release();
      error->Flush();
    }
    EXPECT_FALSE(result.body);
  }
}

TEST(Fillet, NumbersTheRailsOfEachSupport) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  QORVUXJournalList journal(0);
  QORDynFilletRadius radius(6);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(EdgesAt(box, {{50, 0, 40}}), radii, 1, {});
  QORDynAdvancedFillet fillet(&factory, QORTopData(0, &journal), box);
  fillet.SetSupportInfoInJournal(1);
  fillet.Append(&ribbon);
  fillet.Run();
  // Seen from outside with the edge upright, each support is on the side that its number says.
  std::map<int, QORMathPoint> rails;
  for (QORVUXJournalItem* item : journal.GetItems())
    if (QORVUXJournalInfo* info = item->GetAssociatedInfo()) {
      EXPECT_EQ(item->GetType(), QORVUXJournal::Creation);
      rails[info->GetValue()] = Measures::Middle(item->GetConstructedObject());
    }
  ASSERT_EQ(rails.size(), 2u);
  ASSERT_TRUE(rails.count(101) && rails.count(102));
  const auto isOn = [&](int number, const QORMathPoint& point) { return (rails[number] - point).Norm() < 1e-6; };
  EXPECT_TRUE((isOn(101, {50, 6, 40}) && isOn(102, {50, 0, 34})) || (isOn(102, {50, 6, 40}) && isOn(101, {50, 0, 34})));
}

// The long faces of the bar are in halves, and only those at x > 10 lie beside the corner.
TEST(Fillet, CornersComeFromTheFacesBesideThem) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::SplitBar(&factory);
  Filleted result;
  Fillet(result, bar, EdgesAt(bar, {{15, 0, 0}, {20, 5, 0}, {20, 0, 5}}), 2);
  ASSERT_TRUE(result.body);
  QORFace* const corner = Shapes::FaceAt(result.body, {19, 1, 1});
  std::set<QORGeometry*> origins, expected;
  for (QORVUXJournalItem* item : result.journal.GetItems())
    if (item->GetLastObjs()->Locate(corner)) origins.insert(item->GetFirstObjs()->begin(), item->GetFirstObjs()->end());
  for (const QORMathPoint& place : std::vector<QORMathPoint>{{15, 5, 0}, {15, 0, 5}, {20, 5, 5}})
    expected.insert(Shapes::FaceAt(bar, place));
  EXPECT_EQ(origins, expected);
}

struct SupportCase {
  const char* name;
  std::function<QORBody*(QORGeoFactory*)> make;
  QORMathPoint edge;
  std::vector<std::vector<QORMathPoint>> strips;  // points on the faces that each one comes from
};

class FilletSupports : public testing::TestWithParam<SupportCase> {};

// Cut off by a plane through the middle of its top, 10 high, that leans outwards by 15 degrees.
QORBody* LeaningHalf(QORGeoFactory* iFactory, QORBody* iBody) {
  const double lean = std::tan(pi / 12);
  return ResultOf(QORPGMCreateDynBoolean(
      iFactory, QORTopData(), 3, iBody,
      Shapes::Bar(iFactory, {{-20, -2 * lean, 12}, {-20, 12 * lean, -2}, {-20, 20, -2}, {-20, 20, 12}}, {40, 0, 0})));
}

TEST_P(FilletSupports, AreThoseBesideTheStrip) {
  QORGeoFactory factory;
  QORBody* const body = GetParam().make(&factory);
  Filleted result;
  Fillet(result, body, EdgesAt(body, {GetParam().edge}), 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(JournalIsComplete({body}, result.body, &result.journal));
  std::multiset<std::set<QORGeometry*>> found, expected;
  for (QORVUXJournalItem* item : result.journal.GetItems())
    if (item->GetType() == QORVUXJournal::Creation && dynamic_cast<QORFace*>(item->GetConstructedObject()))
      found.insert({item->GetFirstObjs()->begin(), item->GetFirstObjs()->end()});
  for (const std::vector<QORMathPoint>& points : GetParam().strips) {
    std::set<QORGeometry*> faces;
    for (const QORMathPoint& point : points) faces.insert(Shapes::FaceAt(body, point));
    expected.insert(faces);
  }
  EXPECT_EQ(found, expected);
}

INSTANTIATE_TEST_SUITE_P(
    Strange, FilletSupports,
    testing::Values(
        // A triangle at the edge, drawn on the top: the strip covers it and lies against what is beyond.
        SupportCase{"CoversAFace",
                    [](QORGeoFactory* factory) {
                      return ResultOf(
                          QORCreateTopDisconnect(factory, QORTopData(), Shapes::Box(factory, 20, 10, 10),
                                                 Shapes::Polyline(factory, {{4, 0, 10}, {10, 1, 10}, {16, 0, 10}})));
                    },
                    {10, 0, 10},
                    {{{10, 8, 10}, {10, 0, 5}}, {{10, 8, 10}, {10, 0, 5}}, {{10, 8, 10}, {10, 0, 5}}}},
        // One in the corner where the edge ends: it joins the rest of the top, but the strip does not reach it.
        SupportCase{"CoversACorner",
                    [](QORGeoFactory* factory) {
                      return ResultOf(QORCreateTopDisconnect(
                          factory, QORTopData(), Shapes::Box(factory, 20, 10, 10),
                          Shapes::Polyline(factory, {{0, 0, 10}, {2, 0.5, 10}, {2, 1, 10}, {0, 0, 10}})));
                    },
                    {10, 0, 10},
                    {{{10, 8, 10}, {10, 0, 5}}}},
        // Half a cylinder, its flat side leaning by 15 degrees: below both ends of the rim the side goes on in its
        // other half, and the strip with it.
        SupportCase{"GoesOnBesideASeam",
                    [](QORGeoFactory* factory) { return LeaningHalf(factory, Shapes::Cylinder(factory, 10, 10)); },
                    {0, -10, 10},
                    {{{0, -10, 5}, {0, -5, 10}}}},
        // The same with flat sides beyond: from these the ball comes off. A flat piece closes the strip at each end. It
        // stands for the corner there, in which four faces met.
        SupportCase{"EndsInPieces",
                    [](QORGeoFactory* factory) {
                      return LeaningHalf(factory, Joined(factory, {Shapes::Cylinder(factory, 10, 10),
                                                                   Shapes::Box(factory, 20, 10, 10, {-10, 0, 0})}));
                    },
                    {0, -10, 10},
                    {{{0, -10, 5}, {0, -5, 10}},
                     {{-10, 0.5, 3}, {0, -10, 5}, {0, -5, 10}, {0, 5 * std::tan(pi / 12), 5}},
                     {{10, 0.5, 3}, {0, -10, 5}, {0, -5, 10}, {0, 5 * std::tan(pi / 12), 5}}}},
        // The flank of a pad comes down to the ground smoothly: there a piece closes the strip. The ground is in three
        // faces, which become one; the piece lies on that below the pad.
        SupportCase{"EndsOnDividedGround",
                    [](QORGeoFactory* factory) {
                      QORBody* const pad = ResultOf(QORPGMCreateDynBoolean(
                          factory, QORTopData(), 3, Shapes::Box(factory, 80, 8, 40, {0, -44, 40}),
                          Shapes::Cylinder(factory, 40, 80)));
                      QORBody* const block = ResultOf(QORPGMCreateDynBoolean(
                          factory, QORTopData(), 1, Shapes::Box(factory, 160, 40, 80, {-80, -80, 0}), pad));
                      return ResultOf(QORCreateTopDisconnect(
                          factory, QORTopData(), block,
                          Shapes::Polyline(factory, {{0, -40, 0}, {0, -40, 40}, {-80, -40, 40}})));
                    },
                    {11.2, -38.4, 40},
                    {{{11.2, -38.4, 60}, {40, -38, 40}}, {{11.2, -38.4, 60}, {40, -38, 40}, {40, -40, 20}}}}),
    [](const auto& info) { return info.param.name; });

// The top of a bar falls off towards one side. Both strips at its end run on under the slope and meet there in a short
// edge, nearly 3 beyond the top: it lies at the end only.
TEST(Fillet, AnEdgeBetweenStripsComesFromFacesNearIt) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::Bar(&factory, {{0, 0, 0}, {0, 14, 0}, {0, 14, 8}, {0, 10, 10}, {0, 0, 10}}, {20, 0, 0});
  Filleted result;
  Fillet(result, bar, EdgesAt(bar, {{20, 5, 10}, {20, 14, 4}}), 1.4);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(JournalIsComplete({bar}, result.body, &result.journal));
  QORListPtrQORGeometry origins;
  result.journal.FindFirsts(Shapes::EdgeAt(result.body, {20, 12.63, 8.63}), origins);
  ASSERT_EQ(origins.Size(), 1);
  EXPECT_EQ(origins[1], Shapes::FaceAt(bar, {20, 5, 5}));
}

// A cup with a mitre on its rim. One fillet cuts the mitre off, another one draws it out at its other end: what is left
// is still the mitre.
TEST(Fillet, NamesAnEdgeThatMovesAlongItself) {
  QORGeoFactory factory;
  QORBody* const cup = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::Box(&factory, 20, 20, 10),
                                                       Shapes::Box(&factory, 16, 16, 10, {2, 2, 2})));
  QORBody* const mitred = ResultOf(QORCreateTopDisconnect(
      &factory, QORTopData(), cup, Shapes::Plate(&factory, {-1, -1, 10}, {22, 22, 0}, {0, 0, 5})));
  QOREdge* const mitre = Shapes::EdgeAt(mitred, {1, 1, 10});
  Filleted result;
  Fillet(result, mitred, EdgesAt(mitred, {{2, 2, 6}, {10, 2, 2}, {10, 0, 10}}), 1.8);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(JournalIsComplete({mitred}, result.body, &result.journal));
  QORGeometry* const now = Shapes::EdgeAt(result.body, {1.9, 1.9, 10});
  EXPECT_TRUE(std::ranges::any_of(result.journal.GetItems(), [&](QORVUXJournalItem* item) {
    return item->GetType() == QORVUXJournal::Modification && item->GetFirstObjs()->Locate(mitre) &&
           item->GetLastObjs()->Locate(now);
  }));
}

TEST(Fillet, SetbacksReachWhereStripsPartEachOther) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  QORDynFilletRadius small(4), large(6);
  QORListPtrQORDynFilletRadius smallRadii, largeRadii;
  smallRadii.Append(&small), largeRadii.Append(&large);
  // At the corner (0, 0, 40): along x with 4, along y and z with 6.
  QORDynEdgeFilletRibbon x(EdgesAt(box, {{50, 0, 40}}), smallRadii, 1, {}),
      y(EdgesAt(box, {{0, 30, 40}}), largeRadii, 1, {}), z(EdgesAt(box, {{0, 0, 20}}), largeRadii, 1, {});
  QORDynAdvancedFillet fillet(&factory, QORTopData(), box);
  QORListPtrQORDynFilletRibbon ribbons;
  ribbons.Append(&x), ribbons.Append(&y), ribbons.Append(&z);
  QORRawColldouble relative, absolute, parameters;
  for (int i = 0; i < 3; i++) relative.Append(1);
  QORListPtrQOREdge edges;
  QORRawCollint senses;
  ASSERT_EQ(fillet.ConvertSetbacksFromRelativeToAbsolute(ribbons, relative, absolute, edges, parameters, senses), 0);
  ASSERT_EQ(absolute.Size(), 3);
  const double lengths[] = {100, 60, 40};
  for (int i = 1; i <= 3; i++) {
    EXPECT_NEAR(absolute[i], 6, 1e-9);  // the widest strip beside it
    const bool fromStart = edges[i]->GetStartVertex() == Shapes::VertexAt(box, {0, 0, 40});
    EXPECT_EQ(senses[i], fromStart ? 1 : -1);
    EXPECT_NEAR(parameters[i], fromStart ? 6 / lengths[i - 1] : 1 - 6 / lengths[i - 1], 1e-9);
  }
}

// Two fillets of radius 6 leave a mitre between them, which runs out at the top where both are tangent to it. With the
// upright below, it takes a smaller fillet that ends there in a point. The mitre's end is an ellipse with a radius of
// 6/√2; the centre of a ball of 4 lies 4·√2 inside it, beyond the point round which the mitre bends.
TEST(Fillet, RunsOutWhereItsFacesBecomeTangent) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  Filleted first;
  Fillet(first, box, EdgesAt(box, {{50, 0, 40}, {0, 30, 40}}), 6);
  ASSERT_TRUE(first.body);
  for (const double radius : {3, 4}) {
    SCOPED_TRACE(radius);
    Filleted second;
    Fillet(second, first.body, EdgesAt(first.body, {{0, 0, 20}}), radius);
    ASSERT_TRUE(second.body);
    EXPECT_TRUE(Measures::IsValid(second.body));
    EXPECT_TRUE(Measures::CanBeMeshed(second.body, 0.01));
    EXPECT_TRUE(JournalIsComplete({first.body}, second.body, &second.journal));
    // The upright gives way over 34, the mitre over less than the 6 that are left.
    const double taken = Measures::Volume(first.body) - Measures::Volume(second.body);
    EXPECT_GT(taken, 34 * radius * radius * spandrel);
    EXPECT_LT(taken, 40 * radius * radius * spandrel);
  }
}

// A fillet ends in a flat wall wherever a plane stands; what its direction points to is round.
TEST(Fillet, PlanesEndIt) {
  struct Plane {
    QORMathPoint point;
    QORMathDirection towards;
  };
  QORGeoFactory factory;
  QORBody *box = Block(&factory), *plate = Shapes::RibbedPlate(&factory, 1), *bent = Shapes::BentSheet(&factory);
  struct {
    const char* name;
    QORBody* body;
    QORMathPoint edge;
    double radius;
    std::vector<Plane> planes;
    double added;
    int newFaces;
  } cases[] = {
      {"from a plane to the end", box, {50, 0, 40}, 6, {{{30, 0, 40}, {1, 0, 0}}}, -70 * 36 * spandrel, 2},
      {"between two planes, in a notch",
       plate,
       {29, 20, 3},
       2,
       {{{29, 10, 3}, {0, 1, 0}}, {{29, 30, 3}, {0, -1, 0}}},
       20 * 4 * spandrel,
       3},
      {"both ends, sharp between them",
       box,
       {50, 0, 40},
       6,
       {{{30, 0, 40}, {-1, 0, 0}}, {{60, 0, 40}, {1, 0, 0}}},
       -70 * 36 * spandrel,
       4},
      // The bend and the upright side behind it go on from this edge, but not past the plane.
      {"before a bend", bent, {15, 0, 0}, 0.5, {{{20, 0, 0}, {-1, 0, 0}}}, -20 * 0.25 * spandrel, 2},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    QORDynFilletRadius radius(one.radius);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(EdgesAt(one.body, {one.edge}), radii, 1, {});
    QORVUXJournalList journal(0);
    QORDynAdvancedFillet fillet(&factory, QORTopData(0, &journal), one.body);
    fillet.Append(&ribbon);
    QORListValQORMathPoint points;
    QORListValQORMathDirection directions;
    for (const Plane& plane : one.planes) points.Append(plane.point), directions.Append(plane.towards);
    fillet.CreateLimitingBodiesFrom(points, directions);
    fillet.Run();
    QORBody* result = fillet.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_NEAR(Measures::Volume(result) - Measures::Volume(one.body), one.added, 1e-5);
    EXPECT_EQ(CountFaces(result), CountFaces(one.body) + one.newFaces);
    EXPECT_TRUE(JournalIsComplete({one.body}, result, &journal));
  }
}

// Stops that cost their own edges the fillets, but no other. Two edges cross shortly before their common corner: a stop
// between makes strangers of them, so that their face crosses itself. And a step so low that each stop lies on the
// ridge above it as well as on the notch below must not be cut twice in one place.
TEST(Fillet, StopsInBadPlacesCostNoOtherEdge) {
  const auto step = [](QORGeoFactory* factory) {
    return Shapes::Bar(factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {10, 0, 10}, {10, 0, 10.0008}, {0, 0, 10.0008}},
                       {0, 20, 0});
  };
  const struct {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<QORMathPoint> edges, stops;
    QORMathDirection towards;
  } cases[] = {
      {"too near to a corner", Shapes::BoxWithCrossingEdges, {{10, 0, 10}}, {{20.005, 0, 10}}, {-1, 0, 0}},
      {"side by side", step, {{10, 10, 10.0008}, {10, 10, 10}}, {{10, 15, 10.0008}, {10, 15, 10}}, {0, -1, 0}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const body = one.make(&factory);
    ASSERT_TRUE(Measures::IsValid(body));
    QORDynFilletRadius radius(2);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORListPtrQOREdge edges = EdgesAt(body, one.edges);
    edges.Append(Shapes::EdgeAt(body, {0, 10, 0}));
    QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
    QORDynAdvancedFillet fillet(&factory, QORTopData(), body);
    fillet.SetMultiRibbonSafeMode(true);
    fillet.Append(&ribbon);
    QORListValQORMathPoint points;
    QORListValQORMathDirection directions;
    for (const QORMathPoint& stop : one.stops) points.Append(stop), directions.Append(one.towards);
    fillet.CreateLimitingBodiesFrom(points, directions);
    fillet.Run();
    QORBody* const result = fillet.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_NEAR(Measures::Volume(body) - Measures::Volume(result), 20 * 4 * spandrel, 1e-5);
  }
}

// It stops nothing, so that the fillet runs out over the end of the edge.
TEST(Fillet, SetbackOfNoLengthIsNone) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  const QORListPtrQOREdge edges = EdgesAt(box, {{50, 0, 40}});
  QORDynFilletRadius radius(6);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  const std::unique_ptr<QORDynFilletBlendVertexSpec> spec(QORCreateDynFilletBlendVertexSpec(edges[1], 0, 1));
  QORListPtrQORDynFilletBlendVertexSpec specs;
  specs.Append(spec.get());
  const std::unique_ptr<QORDynFilletBlendVertex> vertex(QORCreateDynFilletBlendVertex(0, specs));
  QORListPtrQORDynFilletBlendVertex vertices;
  vertices.Append(vertex.get());
  QORDynAdvancedFillet fillet(&factory, QORTopData(), box);
  fillet.Append(&ribbon);
  fillet.SetBlendVertices(vertices);
  fillet.Run();
  QORBody* result = fillet.GetResult();
  ASSERT_TRUE(result);
  EXPECT_EQ(CountFaces(result), 7);
  EXPECT_NEAR(Measures::Volume(box) - Measures::Volume(result), 100 * 36 * spandrel, 1e-5);
}

// Three fillets of radius 4 stop 8 before their common corner. The patch lies between what a ball of 4 and one of 12
// would leave there, and is tangent all round: no sharp edge of the new body ends at it.
TEST(Fillet, PatchClosesACornerBetweenSetbacks) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  const QORListPtrQOREdge edges = EdgesAt(box, {{50, 0, 40}, {0, 30, 40}, {0, 0, 20}});
  QORVertex* corner = Shapes::VertexAt(box, {0, 0, 40});
  QORDynFilletRadius radius(4);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  std::vector<std::unique_ptr<QORDynFilletBlendVertexSpec>> specs;
  QORListPtrQORDynFilletBlendVertexSpec list;
  for (QOREdge* edge : edges) {
    const bool fromStart = edge->GetStartVertex() == corner;
    const double share = 8 / edge->GetLength();
    specs.emplace_back(QORCreateDynFilletBlendVertexSpec(edge, fromStart ? share : 1 - share, fromStart ? 1 : -1));
    list.Append(specs.back().get());
  }
  const std::unique_ptr<QORDynFilletBlendVertex> vertex(QORCreateDynFilletBlendVertex(0, list));
  QORListPtrQORDynFilletBlendVertex vertices;
  vertices.Append(vertex.get());
  QORVUXJournalList journal(0);
  QORDynAdvancedFillet fillet(&factory, QORTopData(0, &journal), box);
  fillet.Append(&ribbon);
  fillet.SetBlendVertices(vertices);
  fillet.Run();
  QORBody* result = fillet.GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_EQ(CountFaces(result), 6 + 3 + 1);
  EXPECT_TRUE(JournalIsComplete({box}, result, &journal));
  // Along the diagonal a ball of radius r stays r (sqrt 3 - 1) away from the corner.
  const double away = Measures::Distance(result, {0, 0, 40});
  EXPECT_GT(away, 4 * (std::sqrt(3.) - 1));
  EXPECT_LT(away, 12 * (std::sqrt(3.) - 1));
  QORFace* patch = Shapes::FaceAt(result, {3, 3, 37});
  QORListPtrQORCell borders;
  patch->GetCells(1, borders);
  EXPECT_EQ(borders.Size(), 6);
  for (QORCell* border : borders) {
    QORTopSharpness sharpness;
    border->CastToEdge()->GetSharpness(QORTopData(), patch, patch->GetNeighbour(border->CastToEdge(), result),
                                       sharpness, 0, 1, 0.05);
    EXPECT_EQ(sharpness.kind, 2);
  }
}

TEST(FilletSection, TouchesBothFaces) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  QOREdge* edge = Shapes::EdgeAt(box, {50, 0, 40});
  const QORConstantFilletTool ball(0, 6);
  const QORChordalFilletTool chord(0, 6 * std::sqrt(2.));  // the same ball, by the distance of its contacts
  for (const bool byChord : {false, true}) {
    QORRibbonHomotopyVUX section = byChord ? QORRibbonHomotopyVUX(&factory, {}, box, edge, {20, 0, 40}, &chord)
                                           : QORRibbonHomotopyVUX(&factory, {}, box, edge, {20, 0, 40}, &ball);
    section.Run();
    ASSERT_EQ(section.GetStatus(), 1);
    QORFace* faces[2];
    QORMathPoint points[2];
    section.GetFaces(faces[0], faces[1]);
    section.GetPoints(points[0], points[1]);
    for (int i : {0, 1}) {
      const bool isTop = faces[i] == Shapes::FaceAt(box, {50, 30, 40});
      EXPECT_NEAR((points[i] - (isTop ? QORMathPoint(20, 6, 40) : QORMathPoint(20, 0, 34))).Norm(), 0, 1e-6);
    }
  }
}

TEST(FilletSection, IsAnArcThatTheCallerRemoves) {
  QORGeoFactory factory;
  QORBody* box = Block(&factory);
  const QORConstantFilletTool ball(0, 6);
  const std::unique_ptr<QORTopRibbonHomotopy> section(
      QORTopCreateRibbonHomotopy(&factory, {}, box, Shapes::EdgeAt(box, {50, 0, 40}), {20, 0, 40}, &ball));
  section->Run();
  ASSERT_EQ(section->GetNumberOfResults(), 1);
  QORCurve* arc = section->GetCurve();
  ASSERT_TRUE(arc);
  QORCrvLimits limits;
  arc->GetLimits(limits);
  EXPECT_NEAR(limits.GetLength(), pi * 3, 1e-9);  // parameters are lengths
  factory.Remove(arc, 1);
}

TEST(FilletUtilities, SeeWhereABallLeavesItsFaces) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Box(&factory, 100, 60, 5);
  const QORListPtrQOREdge edge = EdgesAt(plate, {{50, 0, 5}});
  EXPECT_EQ(QORFilletUtilities::DoesNeedAKeepEdge(0, plate, edge, 4, 5), 0);
  EXPECT_EQ(QORFilletUtilities::DoesNeedAKeepEdge(0, plate, edge, 6, 5), 1);
}

// The end of a bar: its four edges, three of them, and with one side round the corner.
TEST(FilletUtilities, KnowTheBorderOfACap) {
  QORGeoFactory factory;
  QORBody* bar = Shapes::Box(&factory, 100, 60, 5);
  const struct {
    std::vector<QORMathPoint> edges;
    int answer;
  } cases[] = {{{{0, 30, 0}, {0, 30, 5}, {0, 0, 2}, {0, 60, 2}}, 0},
               {{{0, 30, 0}, {0, 30, 5}, {0, 0, 2}}, 1},
               {{{50, 0, 0}, {50, 0, 5}, {100, 0, 2}, {0, 30, 0}, {0, 30, 5}, {0, 60, 2}}, 1}};
  for (const auto& [edges, answer] : cases)
    EXPECT_EQ(QORFilletUtilities::IsACapFaceCandidate(EdgesAt(bar, edges)), answer) << edges.size();
}

// --- Strips between faces --------------------------------------------------------------------------------------------

QORListPtrQORFace FacesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
  QORListPtrQORFace faces;
  for (const QORMathPoint& point : iPoints) faces.Append(Shapes::FaceAt(iBody, point));
  return faces;
}

// Between the top of a plate and the side of a rib that stands on it: a quarter of a cylinder, 40 long. It is the same
// strip whether the ball's side is told or found.
TEST(FilletBetweenFaces, RollsInACorner) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::RibbedPlate(&factory, 1);
  QORDynFilletRadius radius(2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  const QORListPtrQORFace top = FacesAt(plate, {{10, 20, 3}}), side = FacesAt(plate, {{29, 20, 8}});
  for (const int where : {0, -1}) {  // the oriented normals point into the matter, the ball lies outside
    QORDynFaceFaceFilletRibbon ribbon(plate, 0, where, top, plate, 0, where, side, radii);
    QORVUXJournalList journal(0);
    QORDynAdvancedFillet fillet(&factory, QORTopData(0, &journal), plate);
    fillet.Append(&ribbon);
    fillet.Run();
    QORBody* strip = fillet.GetResult();
    ASSERT_TRUE(strip);
    EXPECT_TRUE(Measures::IsValid(strip));
    EXPECT_NEAR(Measures::Area(strip), pi * 40, 1e-4);
    EXPECT_LT(Measures::Distance(strip, {27, 20, 3}), 1e-5);
    EXPECT_LT(Measures::Distance(strip, {29, 20, 5}), 1e-5);
    EXPECT_TRUE(JournalIsComplete({}, strip, &journal, {plate}));
  }
}

// Places spread over faces of this size all lie far from the ball.
TEST(FilletBetweenFaces, FindsASmallBallNearTheGivenPlace) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 400, 400, 400);
  QORDynFilletRadius radius(0.2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynFaceFaceFilletRibbon ribbon(FacesAt(box, {{200, 200, 400}}), FacesAt(box, {{400, 200, 200}}), radii);
  QORDynAdvancedFillet fillet(&factory, {}, box);
  fillet.Append(&ribbon);
  fillet.SetBestInInSelectionPoint({400, 200, 400});
  fillet.Run();
  ASSERT_TRUE(fillet.GetResult());
  EXPECT_NEAR(Measures::Area(fillet.GetResult()), 400 * 0.2 * pi / 2, 1e-3);
}

TEST(FilletBetweenFaces, EndsAtLimits) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::RibbedPlate(&factory, 1);
  QORDynFilletRadius radius(2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynFaceFaceFilletRibbon ribbon(FacesAt(plate, {{10, 20, 3}}), FacesAt(plate, {{29, 20, 8}}), radii);
  QORVUXJournalList journal(0);
  QORDynAdvancedFillet fillet(&factory, QORTopData(0, &journal), plate);
  fillet.SetSupportInfoInJournal(1);
  fillet.Append(&ribbon);
  // Between planes y = 10 and y = 50: the second one lies beyond the plate, where the ball rolls on.
  std::vector<QORBody*> limits;
  for (const double y : {10., 50.}) {
    limits.push_back(Shapes::Sheet(&factory, {0, y, -20}, {60, 0, 0}, {0, 0, 40}));  // its normal points to -y
    fillet.AppendLimitingShell(limits.back(), limits.back()->GetDomain(1)->CastToShell(), y < 20 ? -1 : 1);
  }
  fillet.Run();
  QORBody* strip = fillet.GetResult();
  ASSERT_TRUE(strip);
  EXPECT_NEAR(Measures::Area(strip), pi * 40, 1e-4);
  EXPECT_GT(Measures::Distance(strip, {27, 9, 3}), 0.9);
  // Each limit is the origin of the edge at its end.
  for (QORBody* limit : limits) {
    QORListPtrQORCell faces;
    limit->GetCells(2, faces);
    QORListPtrQORGeometry made;
    journal.FindLasts(faces[1], made);
    int edges = 0;
    for (QORGeometry* object : made)
      if (auto* cell = dynamic_cast<QOREdge*>(object)) edges += cell->IsIn(strip);
    EXPECT_EQ(edges, 1);
  }
}

// A limit that runs through it aslant, at y = x - 17, has to cut it: between x = 27 and x = 29 that takes 2 sin away
// from its length of 40.
TEST(FilletBetweenFaces, IsCutByAnObliqueLimit) {
  OneRun run;
  QORBody* plate = Shapes::RibbedPlate(&run.factory, 1);
  QORDynFilletRadius radius(2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynFaceFaceFilletRibbon ribbon(FacesAt(plate, {{10, 20, 3}}), FacesAt(plate, {{29, 20, 8}}), radii);
  auto* const fillet = new QORDynAdvancedFillet(&run.factory, run.data, plate);
  fillet->Append(&ribbon);
  QORBody *aslant = Shapes::Sheet(&run.factory, {0, -17, -20}, {60, 60, 0}, {0, 0, 40}),
          *beyond = Shapes::Sheet(&run.factory, {0, 50, -20}, {60, 0, 0}, {0, 0, 40});  // both normals point to -y
  fillet->AppendLimitingShell(aslant, aslant->GetDomain(1)->CastToShell(), -1);
  fillet->AppendLimitingShell(beyond, beyond->GetDomain(1)->CastToShell(), 1);
  QORBody* const strip = run.Result(fillet);
  ASSERT_TRUE(strip);
  EXPECT_TRUE(Measures::IsValid(strip));
  EXPECT_NEAR(Measures::Area(strip), pi * 40 - 4, 1e-3);
}

// The top of a rib 2 thick becomes half a cylinder of radius 1, also for who tells a place near it.
TEST(FilletBetweenFaces, ReplacesTheFaceBetweenWalls) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::RibbedPlate(&factory, 1);
  QORDynRemoveFaceFilletRibbon ribbon(FacesAt(plate, {{29, 20, 8}}), FacesAt(plate, {{31, 20, 8}}),
                                      FacesAt(plate, {{30, 20, 13}}));
  for (const bool isTold : {false, true}) {
    QORDynAdvancedFillet fillet(&factory, QORTopData(), plate);
    fillet.Append(&ribbon);
    if (isTold) fillet.SetBestInInSelectionPoint({30, 5, 13});
    fillet.Run();
    QORBody* strip = fillet.GetResult();
    ASSERT_TRUE(strip);
    EXPECT_NEAR(Measures::Area(strip), pi * 40, 1e-4);
    EXPECT_LT(Measures::Distance(strip, {30, 20, 13}), 1e-5);
    EXPECT_LT(Measures::Distance(strip, {29, 20, 12}), 1e-5);
  }
}

// Two top edges that meet on each of 36 studs; the upright below them stays sharp. The corner as in the case above.
TEST(Fillet, RoundsCornersWithASharpEdgeInAnyNumber) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, 6);
  QORListPtrQOREdge edges;
  for (int i = 0; i < 6; i++)
    for (int j = 0; j < 6; j++)
      edges.Append(EdgesAt(plate, {{10. * i + 5, 10. * j + 3, 3}, {10. * i + 3, 10. * j + 5, 3}}));
  Filleted result;
  Fillet(result, plate, edges, 0.5);
  ASSERT_TRUE(result.body);
  const double stud = 48 - 8 * 0.25 * spandrel + 0.125 * (5. / 3 - pi / 2);
  EXPECT_NEAR(Measures::Volume(result.body), 60 * 60 * 5 + 36 * stud, 1e-3);
  EXPECT_TRUE(JournalIsComplete({plate}, result.body, &result.journal));
}

// Each edge with the largest radius of a range that fits; what stays sharp is in `oSharp`.
QORBody* RoundAsFarAsTheyGo(QORBody* iBody, const QORListPtrQOREdge& iEdges, double iSmallest, double iLargest,
                            QORVUXJournalList* ioJournal, QORListPtrQOREdge& oSharp) {
  QORDynFilletRadius radius(iLargest);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(iEdges, radii, 0, {});
  ribbon.SetSmallestRadius(iSmallest);
  QORDynAdvancedFillet fillet(iBody->GetFactory(), QORTopData(nullptr, ioJournal), iBody);
  fillet.Append(&ribbon);
  fillet.SetMultiRibbonSafeMode(true);
  fillet.Run();
  fillet.GetSharpEdges(oSharp);
  return fillet.GetResult();
}

// A ball has taken the corner of a block away. Its sphere has a pole in one of the three new corners, where it has no
// normal and its border a point instead of an edge. What is left is the same block, smaller by the radius all round,
// and what a ball of this radius adds to it: volume, surface and curvature of that block are those of a cut sphere.
TEST(Fillet, RoundsCornersInWhichASphereHasItsPole) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(
      &factory, QORTopData(), 3, Shapes::Box(&factory, 40, 40, 40), Shapes::Sphere(&factory, 15, {40, 40, 40})));
  cut->Run();
  QORBody* const solid = cut->GetResult();
  ASSERT_TRUE(solid);
  // One edge alone, up to the sphere: a spandrel high as the block is there.
  Filleted one;
  Fillet(one, solid, EdgesAt(solid, {{40, 40, 10}}), 0.5);
  ASSERT_TRUE(one.body);
  EXPECT_NEAR(Measures::Volume(solid) - Measures::Volume(one.body),
              0.25 * spandrel * 25 + 0.0625 * (2 - 5 * pi / 8) / 30, 1e-5);

  QORVUXJournalList journal;
  QORListPtrQOREdge sharp;
  QORBody* const result = RoundAsFarAsTheyGo(solid, solid->GetEdges(), 0.45, 0.5, &journal, sharp);
  ASSERT_TRUE(result);
  EXPECT_EQ(sharp.Size(), 0);
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({solid}, result, &journal));
  EXPECT_NEAR(Measures::Volume(result), 62206.0913, 1e-3);
}

// The edge of a ball's bed is an arc, and beyond both its ends the strip has to go on straight. The kink must not cost
// it anything of the radius, although a smaller one would be allowed.
TEST(Fillet, ArcsKeepTheirRadiusUpToTheirEnds) {
  QORGeoFactory factory;
  const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(
      &factory, QORTopData(), 3, Shapes::Box(&factory, 40, 40, 40), Shapes::Sphere(&factory, 15, {40, 40, 40})));
  cut->Run();
  const double half = std::sqrt(0.5), radius = 1.4;
  QORListPtrQOREdge sharp;
  QORBody* const result = RoundAsFarAsTheyGo(
      cut->GetResult(), EdgesAt(cut->GetResult(), {{40 - 15 * half, 40, 40 - 15 * half}}), 1.2, radius, nullptr, sharp);
  ASSERT_TRUE(result);
  // The ball lies against the side y = 40 and the sphere.
  const double out = std::sqrt((15 + radius) * (15 + radius) - radius * radius) * half;
  const QORMathPoint centre(40 - out, 40 - radius, 40 - out), sphere(40, 40, 40);
  QORMathVector between = (sphere - centre) * (1 / (15 + radius)) + QORMathVector(0, 1, 0);
  between = between * (1 / between.Norm());
  auto* const surface =
      dynamic_cast<QORFilletSurface*>(Shapes::FaceAt(result, centre + between * radius)->GetSurface());
  ASSERT_TRUE(surface);
  EXPECT_DOUBLE_EQ(surface->GetRadius(), radius);
}

// A bar has a roof and a bowed end, which its ridge does not meet squarely. With the ridge round, a ball comes along
// the bowed rim of one side, turns on the spot beside that strip, and goes on along the other side.
TEST(Fillet, TurnsWhereABowedRimCrossesARoundRidgeAskew) {
  QORGeoFactory factory;
  const double slope = pi / 12, eaves = 10 - 5 * std::tan(slope);
  QORBody* const bar =
      Shapes::Bar(&factory, {{-5, -1, 0}, {5, -1, 0}, {5, -1, eaves}, {0, -1, 10}, {-5, -1, eaves}}, {0, 21, 0});
  QORBody* const bowed =
      ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 2, bar, Shapes::Cylinder(&factory, 30, 20, {10, 30, 0})));
  ASSERT_TRUE(bowed);
  Filleted ridge, rim;
  Fillet(ridge, bowed, EdgesAt(bowed, {{0, 10, 10}}), 1);
  ASSERT_TRUE(ridge.body);
  const auto onRim = [&](double x) {
    return QORMathPoint(x, 30 - std::sqrt(900 - (10 - x) * (10 - x)), 10 - std::abs(x) * std::tan(slope));
  };
  Fillet(rim, ridge.body, EdgesAt(ridge.body, {onRim(-3), onRim(3)}), 1);
  ASSERT_TRUE(rim.body);
  EXPECT_TRUE(Measures::IsValid(rim.body));
  // There it lies 1 below both slopes and 29 from the axis of the bow; its way is 1 below the slopes elsewhere, too.
  const auto touches = [&](double x, const QORMathVector& slopes) {
    const QORMathPoint centre(x, 30 - std::sqrt(29 * 29 - (10 - x) * (10 - x)),
                              10 - 1 / std::cos(slope) - std::abs(x) * std::tan(slope));
    QORMathVector out = (centre - QORMathPoint(10, 30, centre.GetZ())) * (1. / 29) + slopes;
    out = out * (1 / out.Norm());
    EXPECT_NEAR(Measures::Distance(rim.body, centre + out * 1.1), 0.1, 1e-5) << x;
  };
  touches(0, {0, 0, 1});
  touches(-2, {-std::sin(slope), 0, std::cos(slope)});
  touches(2, {std::sin(slope), 0, std::cos(slope)});
}

// Strips cannot end on each other in these corners: ridges cross notches where a box hangs over the side of another,
// and chamfers meet in corners of four edges; those of a pocket are shorter than the ball is large.
TEST(Fillet, PatchesCloseCornersOfAnyKind) {
  struct {
    QORBody* (*make)(QORGeoFactory*);
    double smallest, largest;
  } const cases[] = {{Shapes::BoxWithHangingBox, 0.1, 0.5},
                     {Shapes::ChamferedBox, 0.1, 0.5},
                     {Shapes::BlockWithChamferedPocket, 0.04, 0.2}};
  for (const auto& one : cases) {
    QORGeoFactory factory;
    QORBody* const solid = one.make(&factory);
    QORVUXJournalList journal;
    QORListPtrQOREdge sharp;
    QORBody* const result = RoundAsFarAsTheyGo(solid, solid->GetEdges(), one.smallest, one.largest, &journal, sharp);
    ASSERT_TRUE(result);
    EXPECT_EQ(sharp.Size(), 0);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_TRUE(Measures::CanBeMeshed(result, 0.1));
    EXPECT_TRUE(JournalIsComplete({solid}, result, &journal));
  }
}

// Whichever edge comes first, each of the 10 faces of the box stays, each of its 21 edges becomes a strip, and each of
// its 13 corners a patch between these, with no step anywhere.
TEST(Fillet, AChamferedBoxComesOutAlikeInAnyOrderOfItsEdges) {
  for (const int step : {1, 2, 5, 8, 11, 20}) {  // through the list, round and round
    SCOPED_TRACE(step);
    QORGeoFactory factory;
    QORBody* const box = Shapes::ChamferedBox(&factory);
    const QORListPtrQOREdge edges = box->GetEdges();
    QORListPtrQOREdge shuffled;
    for (int i = 0; i < edges.Size(); i++) shuffled.Append(edges[i * step % edges.Size() + 1]);
    Filleted round;
    Fillet(round, box, shuffled, 0.05);
    ASSERT_TRUE(round.body);
    EXPECT_EQ(round.body->GetFaces().Size(), 10 + 21 + 13);
    EXPECT_TRUE(Measures::IsValid(round.body));
  }
}

// A block at a wall, with upright edges that are rounded more tightly than the rim is to be. No ball rolls round them:
// patches lead from strip to strip, outside of the ball that lies in the corner and inside of both strips.
TEST(Fillet, PatchesCoverBendsTighterThanTheBall) {
  const std::vector<std::vector<QORMathPoint>> notches{{{15, 18, 10}}, {{0, 18, 5}, {30, 18, 5}}};
  for (const std::vector<QORMathPoint>& first : notches) {
    QORGeoFactory factory;
    QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, Shapes::Box(&factory, 30, 20, 10),
                                                           Shapes::Box(&factory, 40, 5, 20, {-5, 18, 0})));
    Filleted upright, notch, rim;
    Fillet(upright, solid, EdgesAt(solid, {{0, 0, 5}, {30, 0, 5}}), 1);
    Fillet(notch, upright.body, EdgesAt(upright.body, first), 2);
    Fillet(rim, notch.body, EdgesAt(notch.body, {{15, 0, 10}}), 2);
    ASSERT_TRUE(rim.body);
    EXPECT_TRUE(Measures::IsValid(rim.body));
    EXPECT_TRUE(Measures::CanBeMeshed(rim.body, 0.1));
    EXPECT_TRUE(JournalIsComplete({notch.body}, rim.body, &rim.journal));
    // Seen from 3 off the centre of a ball, across the strips and out of the corner.
    const double across = 3 / std::sqrt(2.), out = std::sqrt(3.);
    EXPECT_NEAR(Measures::Distance(rim.body, {15, 2 - across, 8 + across}), 1, 1e-5);
    EXPECT_NEAR(Measures::Distance(rim.body, {2 - across, 10, 8 + across}), 1, 1e-5);
    for (const double corner : {2 - out, 28 + out}) {
      const double away = Measures::Distance(rim.body, {corner, 2 - out, 8 + out});
      EXPECT_GT(away, std::sqrt(6.) - 2);
      EXPECT_LT(away, 1 + 1e-5);
    }
  }
}

// Two boxes lie on each other askew, whichever way. Where their outlines cross, ridges go on as notches: turned half
// round, matter and air change places there, so that a patch adds what it takes away.
TEST(Fillet, PatchesBetweenRidgesAndNotchesTakeAsMuchAsTheyAdd) {
  for (const bool isLeft : {true, false})
    for (const bool isBefore : {true, false}) {
      SCOPED_TRACE(testing::Message() << isLeft << isBefore);
      QORGeoFactory factory;
      const auto at = [&](double x, double y) { return QORMathPoint(isLeft ? x : 40 - x, isBefore ? y : 40 - y, 10); };
      QORBody* const lower = Shapes::Box(&factory, 40, 40, 10);
      QORBody* const upper = Shapes::Box(&factory, 30, 30, 10, at(isLeft ? -10 : 20, isBefore ? -10 : 20));
      QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, lower, upper));
      Filleted result;
      Fillet(result, solid, EdgesAt(solid, {at(0, 30), at(0, 10), at(-5, 20), at(10, 20)}), 2);
      ASSERT_TRUE(result.body);
      EXPECT_TRUE(Measures::IsValid(result.body));
      const double ridges = 20 + 10, notches = 20 + 20;
      EXPECT_NEAR(Measures::Volume(result.body), Measures::Volume(solid) + 4 * (notches - ridges) * spandrel, 1e-3);
    }
}

// The same corner with a ridge little longer than the patch: its middle still gets the ball.
TEST(Fillet, PatchesLeaveTheMiddleOfAnEdgeToTheBall) {
  QORGeoFactory factory;
  QORBody* const lower = Shapes::Box(&factory, 40, 40, 10);
  QORBody* const upper = Shapes::Box(&factory, 24.8, 30, 10, {-4.8, -10, 10});
  QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, lower, upper));
  Filleted result;
  Fillet(result, solid, EdgesAt(solid, {{0, 30, 10}, {0, 10, 10}, {-2.4, 20, 10}, {10, 20, 10}}), 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  const double inwards = 2 - std::sqrt(2.);
  QORFace* const face = Shapes::FaceAt(result.body, {-2.4, 20 - inwards, 10 + inwards});
  const auto* strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
  ASSERT_TRUE(strip);
  EXPECT_EQ(strip->GetRadius(), 2);
}

// A bar lies across a block and stands out on both sides. The notch under it is hardly longer than the patches at its
// ends need: they leave the ball room there. Else strips would end in flat walls beside what is left of the block's
// side.
TEST(Fillet, PatchesLeaveRoomForTheBallBetweenThem) {
  QORGeoFactory factory;
  QORBody* const block = Shapes::Box(&factory, 40, 40, 20);
  QORBody* const bar = Shapes::Box(&factory, 80, 4.8, 10, {-20, 17.6, 20});
  QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, block, bar));
  QORListPtrQOREdge edges;  // between block and bar, and their own at this height
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathBox box;
    edge->GetBox(box);
    const double middle = (box.GetLow()[0] + box.GetHigh()[0]) / 2;
    if (box.GetLow()[2] > 19 && box.GetHigh()[2] < 21 && std::abs(middle - 20) < 39) edges.Append(edge);
  }
  ASSERT_EQ(edges.Size(), 14);
  Filleted result;
  Fillet(result, solid, edges, 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  const double inwards = 2 - std::sqrt(2.);
  for (const double side : {0., 40.}) {
    QORFace* const face = Shapes::FaceAt(result.body, {side > 0 ? side + inwards : -inwards, 20, 20 - inwards});
    const auto* strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    ASSERT_TRUE(strip);
    EXPECT_EQ(strip->GetRadius(), 2);
    for (const double y : {17., 23.}) EXPECT_GT(Measures::Distance(result.body, {side, y, 19.8}), 0.1);
  }
}

// A post stands on a plate just where that has an inner corner: its edge ends in a point that the top of the plate
// passes on both sides.
TEST(Fillet, EndsWhereAPostStandsOnACornerOfItsGround) {
  QORGeoFactory factory;
  QORBody* const plate = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, Shapes::Box(&factory, 40, 40, 10),
                                                         Shapes::Box(&factory, 30, 30, 30, {20, -10, -10})));
  QORBody* const post = Shapes::Box(&factory, 10, 10, 10, {10, 20, 10});
  QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, plate, post));
  Filleted result;
  Fillet(result, solid, EdgesAt(solid, {{20, 20, 15}}), 2);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_NEAR(Measures::Volume(result.body), Measures::Volume(solid) - 10 * 4 * spandrel, 1e-3);
}

// A boss crosses two borders of a bar and comes so near to the third that the fillet at its foot runs out over that
// one. It still has to reach the corners in which it crosses the others: a patch needs all that meet there.
TEST(Fillet, RunsOverABorderOnItsWayToACorner) {
  constexpr double kRound = 1.25, kMiddle = kRound + 0.075, kHalf = 0.9;
  QORGeoFactory factory;
  QORBody* const bar = Shapes::Box(&factory, 4, 2 * kHalf, 1, {0, -kHalf, 0});
  QORBody* const boss = Shapes::Cylinder(&factory, kRound, 1, {kMiddle, 0, 1});
  QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, bar, boss));
  QORListPtrQOREdge edges;
  for (QOREdge* edge : solid->GetEdges()) {
    QORMathPoint start, end;
    edge->GetStartVertex()->GetMathPoint(start);
    edge->GetEndVertex()->GetMathPoint(end);
    if (std::abs(start[2] - 1) + std::abs(end[2] - 1) < 1e-6 && std::max(start[0], end[0]) > 1e-6) edges.Append(edge);
  }
  Filleted result;
  Fillet(result, solid, edges, 0.1);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  // At the foot, between the corner and the place where the fillet runs out.
  for (const double side : {-1., 1.}) {
    const double out = kRound + 0.1 * (1 - std::sqrt(0.5)), angle = 2.8;
    const QORMathPoint point(kMiddle + out * std::cos(angle), side * out * std::sin(angle),
                             1 + 0.1 * (1 - std::sqrt(0.5)));
    EXPECT_TRUE(dynamic_cast<QORFilletSurface*>(Shapes::FaceAt(result.body, point)->GetSurface()));
  }
}

// The sides of both boxes are faces of one plane, parted by edges in one line. The end of the fillet lies in this line:
// the new edge there is a piece of the one that was there, which has got shorter.
TEST(Fillet, EndsInThePlaceOfAnEdgeThatGetsShorter) {
  QORGeoFactory factory;
  QORBody* const solid = ResultOf(QORPGMCreateDynBoolean(&factory, QORTopData(), 1, Shapes::Box(&factory, 10, 10, 6),
                                                         Shapes::Box(&factory, 4, 8, 8, {0, -8, 4})));
  Filleted result;
  Fillet(result, solid, EdgesAt(solid, {{0, -4, 4}}), 0.1);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
  QORListPtrQORGeometry pieces;
  result.journal.FindLasts(Shapes::EdgeAt(solid, {0, 0, 5}), pieces);
  for (const double height : {4.05, 5.05}) EXPECT_TRUE(pieces.Locate(Shapes::EdgeAt(result.body, {0, 0, height})));
}

// The chamfer of a nut touches its flats: between both, the cone narrows to nothing. There one ball rolls on flat and
// top alone, and leaves a strip (sqrt 2 - 1) r below the corner.
TEST(Fillet, BallsCloseTheCornersWhereTheChamferOfANutTouchesItsFlats) {
  const double radius = 0.05, corner = 4 * std::sqrt(3);
  QORGeoFactory factory;
  std::vector<QORMathPoint> hexagon;
  for (int i = 0; i < 6; i++)
    hexagon.emplace_back(corner * std::cos((i + .5) * pi / 3), corner * std::sin((i + .5) * pi / 3), 0);
  const std::unique_ptr<QORTopOperator> common(QORPGMCreateDynBoolean(
      &factory, QORTopData(), 2, Shapes::Bar(&factory, hexagon, {0, 0, 5}), Shapes::Cone(&factory, 15, 6, 5)));
  common->Run();
  QORBody* const nut = common->GetResult();
  Filleted result;
  Fillet(result, nut, nut->GetEdges(), radius);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_TRUE(JournalIsComplete({nut}, result.body, &result.journal));
  for (int i = 0; i < 6; i++) {
    const QORMathPoint touch(6 * std::cos(i * pi / 3), 6 * std::sin(i * pi / 3), 5);
    EXPECT_NEAR(Measures::Distance(result.body, touch), (std::sqrt(2) - 1) * radius, 1e-6);
  }
}

// A box with a chamfer round its top, narrower than the ball is large. Nothing but balls closes its corners of four
// edges: then the result is the chamfered box in which their centres lie, a ball's radius larger all round.
TEST(Fillet, BallsCloseTheCornersOfAChamferedRim) {
  const double side = 10, height = 5, chamfer = 0.5, radius = 0.7;
  QORGeoFactory factory;
  QORBody* solid = Shapes::Box(&factory, side, side, height);
  for (const double at : {0., side})
    for (const bool alongX : {false, true}) {
      const double in = at == 0 ? chamfer : -chamfer;
      std::vector<QORMathPoint> profile{{at, 0, height}, {at + in, 0, height}, {at, 0, height - chamfer}};
      if (alongX)
        for (QORMathPoint& corner : profile) corner = {0, corner[0], corner[2]};
      QORBody* const bar =
          Shapes::Bar(&factory, profile, alongX ? QORMathVector(side, 0, 0) : QORMathVector(0, side, 0));
      const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(&factory, QORTopData(), 3, solid, bar));
      cut->Run();
      solid = cut->GetResult();
    }
  Filleted result;
  Fillet(result, solid, solid->GetEdges(), radius);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));

  const double a = side - 2 * radius, h = height - 2 * radius, c = chamfer - (2 - std::sqrt(2)) * radius;
  const double top = a - 2 * c;
  const double volume = a * a * (h - c) + (a * a * a - top * top * top) / 6;
  const double area = a * a + 4 * a * (h - c) + top * top + 2 * (a + top) * c * std::sqrt(2);
  const double bends = 4 * pi * ((a + h - c) / 2 + (a + top) / 4 + c * std::sqrt(3) / 3);  // lengths by angles
  EXPECT_NEAR(Measures::Volume(result.body),
              volume + area * radius + bends / 2 * std::pow(radius, 2) + 4 * pi / 3 * std::pow(radius, 3), 1e-5);
}

// What lies behind planes, each moved back by a length.
QORBody* Behind(QORGeoFactory* iFactory, const std::vector<std::pair<QORMathVector, double>>& iPlanes, double iBack) {
  QORBody* solid = Shapes::Box(iFactory, 60, 60, 60, {-30, -30, -30});
  for (const auto& [direction, distance] : iPlanes) {
    const QORMathVector out = direction * (1 / direction.Norm());
    QORMathVector u = out ^ QORMathVector(0, 1, .1);
    u.Normalize();
    const QORMathVector v = out ^ u;
    const QORMathPoint on = QORMathPoint(0, 0, 0) + out * (distance - iBack);
    QORBody* const half = Shapes::Bar(
        iFactory, {on + u * 90 + v * 90, on - u * 90 + v * 90, on - u * 90 - v * 90, on + u * 90 - v * 90}, out * -90);
    solid = ResultOf(QORPGMCreateDynBoolean(iFactory, QORTopData(), 2, solid, half));
  }
  return solid;
}

// Four or five unequal faces meet in a peak, or two pairs at both ends of an edge that the balls pass. The centres of
// all balls lie in the solid whose faces are moved back by their radius: so far from it is every round face. Twice as
// large, these are balls, too.
TEST(Fillet, BallsCloseAPeakOfUnequalFaces) {
  const std::vector<std::pair<QORMathVector, double>> peaks[] = {
      {{{0, 0, -1}, 8}, {{1, 0, 1}, 0}, {{-1, 0, 1.4}, 0}, {{0, 1, .8}, 0}, {{.2, -1, 1}, 0}},
      {{{0, 0, -1}, 8}, {{1, 0, 1}, 0}, {{-1, 0, 1.4}, 0.05}, {{0, 1, .8}, 0}, {{.2, -1, 1}, 0}},
      {{{0, 0, -1}, 8}, {{1, .1, 1}, 0}, {{.3, 1, .9}, 0}, {{-.9, .6, 1}, 0}, {{-.8, -.6, 1.1}, 0}, {{.4, -1, 1}, 0}}};
  for (auto [planes, size] : {std::pair{peaks[0], 1.}, {peaks[1], 1.}, {peaks[2], 1.}, {peaks[0], 2.}}) {
    SCOPED_TRACE(testing::Message() << planes.size() << " planes in size " << size);
    const double radius = size;
    for (auto& plane : planes) plane.second *= size;
    QORGeoFactory factory;
    QORBody* const solid = Behind(&factory, planes, 0);
    QORListPtrQOREdge edges;
    for (QOREdge* edge : solid->GetEdges())
      if (Measures::Middle(edge)[2] > -7 * size) edges.Append(edge);
    Filleted result;
    Fillet(result, solid, edges, radius);
    ASSERT_TRUE(result.body);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_TRUE(JournalIsComplete({solid}, result.body, &result.journal));
    QORBody* const centres = Behind(&factory, planes, radius);
    for (QORFace* face : result.body->GetFaces()) {
      if (dynamic_cast<QORPlane*>(face->GetSurface())) continue;
      QORSurParam place;
      QORMathPoint point;
      face->GetInnerParam(place);
      face->GetSurface()->EvalPoint(place, point);
      EXPECT_NEAR(Measures::Distance(centres, point), radius, 1e-5);
    }
  }
}

// Two boxes with a common face, and a skin apart from them: the fillet of an edge of one box leaves both volumes, the
// face between them and the skin.
TEST(Fillet, KeepsVolumesSideBySide) {
  QORGeoFactory factory;
  QORListPtrQORBody bodies;
  bodies.Append(Shapes::TwinBoxes(&factory));
  bodies.Append(Shapes::Plate(&factory, {0, 0, 50}, {10, 0, 0}, {0, 10, 0}));
  QORBody* const boxes = ResultOf(QORCreateGMMultiBodyMergerOpe(&factory, QORTopData(), bodies));
  Filleted result;
  Fillet(result, boxes, EdgesAt(boxes, {{0, 5, 10}}), 2);
  ASSERT_TRUE(result.body);
  int vertices, edges, faces, volumes;
  result.body->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(volumes, 2);
  EXPECT_EQ(faces, 13);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_NEAR(Measures::Volume(result.body), 2000 - 10 * 4 * spandrel, 1e-6);
}

// The outer side of a bent sheet: 30 flat, a quarter turn of radius 5, 20 upright. A slot half way up leaves the ball
// nothing to roll on. The fillet looks into the upright edge by its radius and ends there in a flat wall.
TEST(Fillet, GoesAsFarAsItCanBeforeABadPlace) {
  QORGeoFactory factory;
  QORBody* const sheet = Shapes::BentSheet(&factory);
  const std::unique_ptr<QORTopOperator> cut(
      QORPGMCreateDynBoolean(&factory, QORTopData(), 3, sheet, Shapes::Box(&factory, 1, 1.5, 2, {34.95, 0.2, 14})));
  cut->Run();
  QORBody* const solid = cut->GetResult();
  ASSERT_TRUE(solid);
  const double turn = 5 - 0.5 * (10 - 3 * pi) / (3 * (4 - pi));  // way of the middle of the spandrel round the bend
  QORVUXJournalList journal;
  QORListPtrQOREdge sharp;
  QORBody* const result = RoundAsFarAsTheyGo(
      solid, EdgesAt(solid, {{15, 0, 0}, {30 + 5 * std::sqrt(0.5), 0, 5 - 5 * std::sqrt(0.5)}, {35, 0, 24}}), 0.5, 0.5,
      &journal, sharp);
  ASSERT_TRUE(result);
  ASSERT_EQ(sharp.Size(), 1);
  EXPECT_EQ(sharp[1], Shapes::EdgeAt(solid, {35, 0, 24}));
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({solid}, result, &journal));
  EXPECT_NEAR(Measures::Volume(solid) - Measures::Volume(result), 0.25 * spandrel * (30 + pi / 2 * turn + 0.5), 1e-5);
}

// A plate 2 thick has room for a ball of 1 on both sides. The uprights stay sharp: corners as above.
TEST(Fillet, TakesTheLargestRadiusThatFits) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Box(&factory, 60, 40, 2);
  QORListPtrQOREdge edges, sharp;
  for (const double z : {0, 2}) edges.Append(EdgesAt(plate, {{30, 0, z}, {30, 40, z}, {0, 20, z}, {60, 20, z}}));
  QORBody* const result = RoundAsFarAsTheyGo(plate, edges, 0.2, 4, nullptr, sharp);
  ASSERT_TRUE(result);
  EXPECT_EQ(sharp.Size(), 0);
  const double removed = 400 * spandrel - 8 * (5. / 3 - pi / 2);
  EXPECT_NEAR(4800 - Measures::Volume(result), removed, 0.01 * removed);
}

// One has an edge whose neighbours leave it no room when they go first, the other outlines that turn by a few degrees.
TEST(Fillet, TakesEdgesOfRealPartsInAGoodOrder) {
  // In the last one equal cylinders cross: their borders pass the vertices between them twice.
  for (const char* name : {"127460", "97826", "119129"}) {
    QORGeoFactory factory;
    QORBody* part = nullptr;
    for (const std::string& path : Parts::List())
      if (path.find(name) != std::string::npos) part = Parts::Read(&factory, path);
    if (!part) GTEST_SKIP() << "no parts here";
    QORMathBox box;
    part->GetBox(box);
    QORDynFilletRadius radius(0.005 * box.GetDiagonal());
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(part->GetEdges(), radii, 0, {});
    ribbon.SetSmallestRadius(0.001 * box.GetDiagonal());
    QORDynAdvancedFillet fillet(&factory, QORTopData(), part);
    fillet.Append(&ribbon);
    fillet.SetMultiRibbonSafeMode(true);
    fillet.Run();
    ASSERT_TRUE(fillet.GetResult()) << name;
    EXPECT_TRUE(Measures::IsValid(fillet.GetResult())) << name;
    QORListPtrQOREdge sharp;
    fillet.GetSharpEdges(sharp);
    EXPECT_LE(sharp.Size(), part->GetEdges().Size() / 10) << name;
  }
}

// A real part with 296 sharp edges, all of which take half a percent of its diagonal.
TEST(Fillet, RoundsAWholeGear) {
  QORGeoFactory factory;
  QORBody* gear = nullptr;
  for (const std::string& part : Parts::List())
    if (part.find("30419") != std::string::npos) gear = Parts::Read(&factory, part);
  if (!gear) GTEST_SKIP() << "no parts here";
  Filleted result;
  Fillet(result, gear, gear->GetEdges(), 0.145082);
  ASSERT_TRUE(result.body);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_TRUE(JournalIsComplete({gear}, result.body, &result.journal));
}

// Rounds of the top give way while the upright between them gets a larger one. Who knows their faces and rails finds
// them again, and what the upright does not reach has stayed as it was.
TEST(Fillet, EarlierFilletsThatAreMadeAgainKeepTheirNames) {
  QORGeoFactory factory;
  Filleted first, second;
  QORBody* const box = Shapes::Box(&factory, 20, 20, 20);
  Fillet(first, box, EdgesAt(box, {{10, 0, 20}, {20, 10, 20}}), 2);
  Fillet(second, first.body, EdgesAt(first.body, {{20, 0, 10}}), 3);
  ASSERT_TRUE(second.body);
  EXPECT_TRUE(JournalIsComplete({first.body}, second.body, &second.journal));
  const double in = 2 - std::sqrt(2.);  // from the walls to the middle of a round
  const auto becomes = [&](QORCell* cell, QORCell* image) {
    QORListPtrQORGeometry images;
    second.journal.FindLasts(cell, images);
    return images.Locate(image) > 0;
  };
  for (const QORMathPoint& middle : {QORMathPoint(8, in, 20 - in), QORMathPoint(20 - in, 12, 20 - in)})
    EXPECT_TRUE(becomes(Shapes::FaceAt(first.body, middle), Shapes::FaceAt(second.body, middle)));
  for (const QORMathPoint& rail : {QORMathPoint(8, 0, 18), QORMathPoint(8, 2, 20), QORMathPoint(18, 12, 20)})
    EXPECT_TRUE(becomes(Shapes::EdgeAt(first.body, rail), Shapes::EdgeAt(second.body, rail)));
  for (const QORMathPoint& far : {QORMathPoint(0, in, 20 - in), QORMathPoint(0, 0, 9), QORMathPoint(20, 20, 9)})
    EXPECT_TRUE(Shapes::EdgeAt(first.body, far)->IsIn(second.body));
}

// An upright goes down to a slope that rises by two for each step. Its strip ends 2 before the corner, where the border
// of the slope has grown up by 4: that corner lies in the front, and not on the border that was there.
TEST(Fillet, CornersBeyondAFormerEdgeComeFromTheFaceThatTheyLieIn) {
  QORGeoFactory factory;
  Filleted result;
  QORBody* const solid =
      Shapes::Bar(&factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {10, 0, 30}, {10, 0, 50}, {0, 0, 50}}, {0, 20, 0});
  Fillet(result, solid, EdgesAt(solid, {{10, 0, 40}}), 2);
  ASSERT_TRUE(result.body);
  QORListPtrQORGeometry origins;
  result.journal.FindFirsts(Shapes::VertexAt(result.body, {8, 0, 34}), origins);
  ASSERT_EQ(origins.Size(), 1);
  EXPECT_EQ(origins[1], Shapes::FaceAt(solid, {5, 0, 25}));
}

}  // namespace

// With our own strips alone, which may run out.
static void Fade(Filleted& ioResult, QORBody* iBody, const std::vector<QORMathPoint>& iEdges, double iRadius) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(EdgesAt(iBody, iEdges), radii, 0, {});
  ribbon.SetLastRadius(iRadius);
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(nullptr, &ioResult.journal), iBody));
  fillet->Append(&ribbon);
  fillet->Run();
  ioResult.body = fillet->GetResult();
}

// The top of a bar is only 0.3 wide at its end, far too little for a ball of 2. There the strip runs out in the corner,
// and has its radius a quarter of the edge before it. Its other end is cut off as always.
TEST(Fillet, AStripThatFindsNoEndRunsOutInItsVertex) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::Bar(
      &factory, {{0, 0, 0}, {40, 0, 0}, {40, 0.3, 0}, {39.3, 0.3, 0}, {39.3, 20, 0}, {0, 20, 0}}, {0, 0, 10});
  Filleted result;
  Fade(result, bar, {{20, 0, 10}}, 2);
  QORBody* const rounded = result.body;
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({bar}, rounded, &result.journal));
  for (const double x : {0., 15., 30.})
    EXPECT_NEAR(Measures::Distance(rounded, QORMathPoint(x, 0, 10)), 2 * (std::sqrt(2) - 1), 1e-6);
  EXPECT_NEAR(Measures::Distance(rounded, QORMathPoint(40, 0, 10)), 0, 1e-6);
}

// A wall turns by 0.3 degrees, which counts as smooth. The touch of a ball of 1 jumps by 0.005 there, and yet one strip
// goes on in the other.
TEST(Fillet, TheBallPassesAKinkThatCountsAsSmooth) {
  const double out = 10 * std::tan(0.3 * pi / 180);
  for (const double side : {1., -1.}) {
    QORGeoFactory factory;
    QORBody* const bar =
        Shapes::Bar(&factory, {{0, 0, 0}, {10, 0, 0}, {20, side * out, 0}, {20, 8, 0}, {0, 8, 0}}, {0, 0, 5});
    Filleted result;
    Fade(result, bar, {{5, 0, 5}, {15, 0, 5}}, 1);
    EXPECT_TRUE(Measures::IsValid(result.body));
    EXPECT_EQ(CountFaces(result.body), CountFaces(bar) + 2);
    EXPECT_NEAR(Measures::Volume(bar) - Measures::Volume(result.body), 20 * (1 - pi / 4), 5e-3);
  }
}

// The side of a bar is upright for 0.3 below its top, and has a draft of 0.18 degrees from there on. A ball of 1 lies
// against the lower face from end to end, and the upper one goes.
TEST(Fillet, AStripEndsOnTheFaceBeyondANarrowOne) {
  QORGeoFactory factory;
  QORBody* const bar =
      Shapes::Bar(&factory, {{0, 0, 0}, {9.97, 0, 0}, {10, 0, 9.7}, {10, 0, 10}, {0, 0, 10}}, {0, 8, 0});
  Filleted result;
  Fillet(result, bar, EdgesAt(bar, {{10, 4, 10}}), 1);
  EXPECT_TRUE(Measures::IsValid(result.body));
  EXPECT_TRUE(JournalIsComplete({bar}, result.body, &result.journal));
  EXPECT_EQ(CountFaces(result.body), CountFaces(bar));
  const double slope = 0.03 / 9.7, half = (pi / 2 + std::atan(slope)) / 2, beyond = 0.3 * 0.3 * slope / 2;
  EXPECT_NEAR(Measures::Volume(bar) - Measures::Volume(result.body), 8 * (std::tan(half) - half - beyond), 1e-6);
}

// A disc lies half beside a block, flush with its top, where both are parted by edges. Behind the fillet of its rim the
// edge of the block goes on over its old corner and along one of those.
TEST(Fillet, AnEdgeThatGrowsAlongAnotherReplacesBoth) {
  OneRun run;
  QORBody* const block = Shapes::Box(&run.factory, 15, 20, 20);
  QORBody* const disc = Shapes::Cylinder(&run.factory, 10, 5, {9, 4, 15});
  QORBody* const both = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, block, disc));
  const QORMathPoint rim(9 + 10 * std::cos(0.4), 4 - 10 * std::sin(0.4), 20);
  QORCell *const beyond = Shapes::EdgeAt(both, {15, 18, 20}), *const between = Shapes::EdgeAt(both, {15, 6, 20});
  Filleted rounded;
  Fillet(rounded, both, EdgesAt(both, {rim, {0, 0, 7.5}}), 2);
  QORListPtrQORGeometry origins;
  rounded.journal.FindFirsts(Shapes::EdgeAt(rounded.body, {15, 18, 20}), origins);
  EXPECT_TRUE(origins.Locate(beyond));
  EXPECT_TRUE(origins.Locate(between));
  EXPECT_TRUE(JournalIsComplete({both}, rounded.body, &rounded.journal));
}
