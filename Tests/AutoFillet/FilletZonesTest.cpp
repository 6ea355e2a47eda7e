// Fillets that are laid zone by zone: the engine finds ribbons and corners, the kernel lays them.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <memory>

#include "AutoBase/CheckData.h"
#include "Base/Progress.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Offset.h"
#include "Operators/Simplify.h"
#include "QORAutoBaseMessages.h"
#include "QORAutoFilletMessages.h"
#include "QORTopAutoFillet.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Polyhedra.h"
#include "Support/RidgedShapes.h"
#include "Support/Shapes.h"
#include "Support/TubePiece.h"
#include "Support/Warnings.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

enum { kUnite = 1, kCommon = 2, kCut = 3 };

/// Two plates 10 thick at a right angle: 40 x 40 x 20 over all.
QORBody* Bracket(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {10, 0, 10}, {10, 0, 40}, {0, 0, 40}}, {0, 20, 0});
}

/// Of edges and corners at right angles.
struct Rounded {
  double radius, ridges, notches;                    // lengths between convex and concave faces
  int convex, concave, mostlyConvex, mostlyConcave;  // corners of three edges
  double Change() const {
    const double side = 1 - M_PI / 4, tip = 5. / 3 - M_PI / 2;
    const double same = (2 - M_PI / 2) * side + M_PI / 4 * tip, mixed = (2 - M_PI / 2) * side - M_PI / 4 * tip;
    return side * radius * radius * (notches - ridges) +
           std::pow(radius, 3) * (same * (convex - concave) + mixed * (mostlyConvex - mostlyConcave));
  }
};

struct Case {
  const char* name;
  std::function<QORBody*(QORGeoFactory*)> make;
  double radius, volume;
  int faces, spheres;
  std::vector<QORMathPoint> only = {};  // on the faces whose edges are meant
};

}  // namespace

TEST(FilletZones, RoundSolidsExactly) {
  const Case cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 1, 5949.8348, 26, 8},
      {"cylinder", [](QORGeoFactory* f) { return Shapes::Cylinder(f, 10, 20); }, 2, 6180.1336, 8, 0},
      {"inside of a bracket", Bracket, 3, 14038.6283, 9, 0, {{25, 10, 10}, {10, 10, 25}}},
      {"bracket", Bracket, 3, 14000 + Rounded{3, 420, 20, 10, 0, 2, 0}.Change(), 38, 10},
      {"box without a corner",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, kCut, Shapes::Box(f, 20, 20, 20), Shapes::Box(f, 20, 20, 20, {10, 10, 10}));
       },
       1, 7000 + Rounded{1, 270, 30, 10, 1, 3, 0}.Change(), 44, 11},
      {"pocket",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, kCut, Shapes::Box(f, 40, 30, 20), Shapes::Box(f, 20, 12, 30, {10, 9, 10}));
       },
       2, 21600 + Rounded{2, 424, 104, 8, 4, 4, 0}.Change(), 51, 12},
      {"boss",
       [](QORGeoFactory* f) {
         return Shapes::Combined(f, kUnite, Shapes::Box(f, 40, 30, 10), Shapes::Box(f, 20, 12, 10, {10, 9, 10}));
       },
       2, 14400 + Rounded{2, 424, 64, 12, 0, 0, 4}.Change(), 51, 12},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, one.radius, one.radius);
    fillet->ForceAutoFilletV1();
    for (const QORMathPoint& place : one.only) fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
    QORBody* const rounded = run.Result(fillet);
    EXPECT_NEAR(Measures::Volume(rounded), one.volume, 1e-3);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    QORListPtrQORCell faces;
    rounded->GetCells(2, faces);
    int spheres = 0;
    for (QORCell* face : faces)
      spheres += dynamic_cast<QORSphere*>(face->CastToFace()->GetSurface()->GetReferenceSurface()) != nullptr;
    EXPECT_EQ(faces.Size(), one.faces);
    EXPECT_EQ(spheres, one.spheres);
  }
}

namespace {

/// One solid, its faces as large as they go.
QORBody* Merge(QORGeoFactory* iFactory, int iHow, QORBody* iFirst, QORBody* iSecond) {
  const std::unique_ptr<QORTopSimplify> simplify(
      QORCreateTopSimplify(iFactory, QORTopData(), Shapes::Combined(iFactory, iHow, iFirst, iSecond)));
  simplify->Run();
  return simplify->GetResult();
}

/// What is left of a solid with right angles only, three edges at each corner.
double RoundedVolume(QORBody* iSolid, double iRadius) {
  Rounded counted{iRadius, 0, 0, 0, 0, 0, 0};
  std::map<QORVertex*, int> balance;  // of its ridges and notches
  QORListPtrQORCell edges;
  iSolid->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORListPtrQORFace sides;
    TopologicalBasic::GetBnddFaces(edge, iSolid, sides);
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, sides[1], sides[2], sharpness);
    const bool isRidge = sharpness.convexity > 0;
    (isRidge ? counted.ridges : counted.notches) += edge->GetLength();
    for (QORVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) balance[vertex] += isRidge ? 1 : -1;
  }
  for (const auto& [vertex, sum] : balance)
    (sum == 3    ? counted.convex
     : sum == -3 ? counted.concave
     : sum == 1  ? counted.mostlyConvex
                 : counted.mostlyConcave)++;
  return Measures::Volume(iSolid) + counted.Change();
}

}  // namespace

// Zone by zone, with the options that force them, ribs and brackets come out as by the whole run.
TEST(FilletZones, ComeToTheSameAsTheWholeRun) {
  enum { WholeRun, FirstGeneration, TrimmedRibbons, OwnFillets, OneByOne };
  const std::function<QORBody*(QORGeoFactory*)> solids[] = {Bracket,
                                                            [](QORGeoFactory* f) { return Shapes::RibbedPlate(f, 1); }};
  for (const auto& make : solids) {
    double whole = 0;
    for (const int way : {WholeRun, FirstGeneration, TrimmedRibbons, OwnFillets, OneByOne}) {
      SCOPED_TRACE(way);
      OneRun run;
      QORBody* const solid = make(&run.factory);
      QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1, 1);
      if (way == FirstGeneration || way == OneByOne) fillet->ForceAutoFilletV1();
      fillet->SewOnlyOneByOne(way == OneByOne);
      fillet->FitTrimRibbon(way == TrimmedRibbons);
      fillet->UseEnhancedHardZonesManagement(way == OwnFillets);
      QORBody* const rounded = run.Result(fillet);
      if (way == WholeRun) whole = Measures::Volume(rounded);
      EXPECT_NEAR(Measures::Volume(rounded), whole, 1e-6);
      EXPECT_LT(whole, Measures::Volume(solid));
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
      EXPECT_EQ(fillet->GetWarning(), nullptr);
    }
  }
}

// The kernel lays the edge of a ribbon that has failed with the others.
TEST(FilletZones, AFailedRibbonCostsNoEdge) {
  OneRun run;
  QORTopQWTAutoFillet* const fillet =
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 2, 2);
  fillet->ForceAutoFilletV1();
  fillet->SetAttachCheckDataOnResult(1);
  fillet->SetFirstFilletThrow();
  const double r = 2, a = 6, b = 16, c = 26;  // a ball swept over a box
  QORBody* const rounded = run.Result(fillet);
  EXPECT_NEAR(Measures::Volume(rounded),
              a * b * c + 2 * r * (a * b + b * c + c * a) + M_PI * r * r * (a + b + c + 4 * r / 3), 1e-2);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  const auto* const counted =
      dynamic_cast<QORQWTAutoBaseCheckData*>(rounded->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  ASSERT_NE(counted, nullptr);
  EXPECT_EQ(counted->GetNumberOfFailedLinearZones(), 1);
}

// Blends end on the faces where balls would, and keep within a few hundredths of the radius of them.
TEST(FilletZones, MayBeBlends) {
  const double off = 1 - std::sqrt(0.5);  // of the middle of a strip from both faces, with a radius of 1
  const struct {
    std::function<QORBody*(QORGeoFactory*)> make;
    int faces, strips, corners;  // of closed strips each half is a face
    QORMathPoint rail, middle;
  } cases[] = {
      {[](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 6, 12, 8, {1, 0, 15}, {off, off, 15}},
      {[](QORGeoFactory* f) { return Shapes::Tube(f, 10, 5, 20); }, 6 + 4, 4, 0, {0, 6, 20}, {0, 5 + off, 20 - off}},
      {Bracket, 8, 18, 12, {11, 10, 10}, {10 + off, 10, 10 + off}},
      // A pyramid, half as high as wide. At its bottom the ball touches both faces tan(67.5 degrees) away from the
      // edge. In so sharp an edge the middle of a blend stays 0.927 off the centre of the ball, instead of 1.
      {[](QORGeoFactory* f) {
         return Shapes::Polyhedron(f, {{0, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}, {20, 20, 20}},
                                   {{{0, 3, 2, 1}}, {{0, 1, 4}}, {{1, 2, 4}}, {{2, 3, 4}}, {{3, 0, 4}}});
       },
       5,
       8,
       5,
       {20, 1 + M_SQRT2, 0},
       {20, 1 + M_SQRT2 - 0.927 * std::cos(M_PI / 8), 1 - 0.927 * std::sin(M_PI / 8)}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.faces);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1, 1);
    fillet->UseBlendForLinearZones(1);
    fillet->SetAttachCheckDataOnResult(1);
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    EXPECT_EQ(rounded->GetFaces().Size(), one.faces + one.strips + one.corners);
    const auto* const counted =
        dynamic_cast<QORQWTAutoBaseCheckData*>(rounded->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
    ASSERT_NE(counted, nullptr);
    EXPECT_EQ(counted->GetNumberOfCreatedLinearZones(), one.strips);
    EXPECT_EQ(counted->GetNumberOfCreatedHardZones(), one.corners);
    EXPECT_EQ(counted->GetNumberOfSewedZones(), one.strips + one.corners);
    double toRail = QORMathInfinite, toMiddle = QORMathInfinite;
    for (QOREdge* edge : rounded->GetEdges()) toRail = std::min(toRail, Measures::Distance(edge, one.rail));
    for (QORFace* face : rounded->GetFaces()) {
      EXPECT_EQ(dynamic_cast<QORFilletSurface*>(face->GetSurface()), nullptr) << "a ball has been here";
      toMiddle = std::min(toMiddle, Measures::Distance(face, one.middle));
    }
    EXPECT_LT(toRail, 0.02);
    EXPECT_LT(toMiddle, 0.03);
  }
}

// Who waits sees it: no step takes a quarter of the bar.
TEST(FilletZones, TellTheirProgress) {
  QORVUXProgressBar bar;
  static QORVUXProgressBar* watched;
  static double last, leap;
  watched = &bar, last = leap = 0;
  bar.SetInterruptFunction([](int, int) -> unsigned char {
    leap = std::max(leap, watched->GetProgress() - last), last = watched->GetProgress();
    return 0;
  });
  OneRun run;
  QORTopQWTAutoFillet* const fillet =
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 1, 1);
  fillet->ForceAutoFilletV1();
  fillet->RequireExtensible()->SetParentProgressBar(&bar, 0, 100);
  EXPECT_EQ(run.Result(fillet)->GetFaces().Size(), 26);
  EXPECT_GT(last, 75);
  EXPECT_LT(leap, 25);
}

// Beside edges that stay sharp there is no corner: a blend goes on to the face beyond, and leaves its section there.
TEST(FilletZones, BlendsEndOnTheFacesBeyond) {
  const double off = 1 - std::sqrt(0.5);  // of the middle of a section from both faces, with a radius of 1
  const struct {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    std::vector<QORMathPoint> only, keep;  // on faces
    int faces;
    QORMathPoint section;  // its middle
  } cases[] = {
      {"ridge",
       [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); },
       {{0, 10, 15}, {5, 0, 15}},
       {},
       6 + 1,
       {off, off, 30}},
      {"notch", Bracket, {{25, 10, 10}, {10, 10, 25}}, {}, 8 + 1, {10 + off, 20, 10 + off}},
      {"sloping end",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {30, 0, 0}, {20, 0, 15}, {0, 0, 15}}, {0, 20, 0});
       },
       {{15, 10, 0}, {15, 0, 7}},
       {},
       6 + 1,
       {30 - off * 10 / 15, off, off}},
      {"corners elsewhere",
       [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); },
       {},
       {{0, 10, 15}},
       6 + 8 + 4,
       {0, off, off}},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1, 1);
    fillet->UseBlendForLinearZones(1);
    for (const QORMathPoint& place : one.only) fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
    for (const QORMathPoint& place : one.keep) fillet->AddKeepFace(Shapes::FaceAt(solid, place));
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    EXPECT_EQ(rounded->GetFaces().Size(), one.faces);
    double toSection = QORMathInfinite;
    for (QOREdge* edge : rounded->GetEdges()) toSection = std::min(toSection, Measures::Distance(edge, one.section));
    EXPECT_LT(toSection, 0.03);
    for (QORFace* face : rounded->GetFaces())
      EXPECT_EQ(dynamic_cast<QORFilletSurface*>(face->GetSurface()), nullptr) << "a ball has been here";
  }
}

// The outline is straight, where its tracks have few points, and round, where they have many.
TEST(FilletZones, BlendsRunRoundARoundedOutline) {
  OneRun run;
  QORGeoFactory* const factory = &run.factory;
  QORBody* const oneEnd =
      Shapes::Combined(factory, kUnite, Shapes::Box(factory, 40, 10, 5), Shapes::Cylinder(factory, 5, 5, {0, 5, 0}));
  QORBody* const solid = Shapes::Combined(factory, kUnite, oneEnd, Shapes::Cylinder(factory, 5, 5, {40, 5, 0}));
  QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(factory, run.data, solid, 0.5, 0.5);
  fillet->UseBlendForLinearZones(1);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  for (QORFace* face : rounded->GetFaces())
    EXPECT_EQ(dynamic_cast<QORFilletSurface*>(face->GetSurface()), nullptr) << "a ball has been here";
}

// Points of a track that are nearer to each other than ten resolutions become one.
TEST(FilletZones, BallsTakeThePlaceOfBlendsThatAreTooFine) {
  OneRun run;
  QORTopQWTAutoFillet* const fillet =
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 0.03, 0.03, 0.03), 0.012, 0.012);
  fillet->UseBlendForLinearZones(1);
  EXPECT_EQ(run.Result(fillet)->GetFaces().Size(), 26);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_NE(warning, nullptr);
  EXPECT_STREQ(warning->GetKey(), QORFilletIsNoBlend);
}

// Between a side and a hole 1 is left of the top, which has no room for two blends of 1.5: where they would lie on each
// other they cannot be sewn, and balls take the place of all that fails.
TEST(FilletZones, BallsTakeThePlaceOfBlendsThatCannotBeSewn) {
  OneRun run;
  QORGeoFactory* const factory = &run.factory;
  QORBody* const solid =
      Shapes::Combined(factory, kCut, Shapes::Box(factory, 40, 20, 15), Shapes::Cylinder(factory, 3, 30, {20, 4, -5}));
  QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(factory, run.data, solid, 1.5, 1.5);
  fillet->UseBlendForLinearZones(1);
  fillet->SetAttachCheckDataOnResult(1);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  const auto* const counted =
      dynamic_cast<QORQWTAutoBaseCheckData*>(rounded->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  ASSERT_NE(counted, nullptr);
  EXPECT_EQ(counted->GetNumberOfSewings(), 1);
  EXPECT_EQ(counted->GetNumberOfSuccessfulSewings(), 0);
  const Warnings told = WarningsOf(*fillet);
  EXPECT_TRUE(std::ranges::count(told, std::string(QORFilletIsNoBlend)));
  EXPECT_FALSE(std::ranges::count(told, std::string(QORFilletEdgesStaySharp)));
}

// A blend bends tighter in its midst than the ball of its radius, which may lie there all the same.
TEST(FilletZones, BallsTakeThePlaceOfBlendsThatBendTooTightly) {
  OneRun run;
  QORTopQWTAutoFillet* const fillet =
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 2, 2);
  fillet->UseBlendForLinearZones(1);
  fillet->SetFatalMinRadiusForCheck(1.9);
  fillet->SetAttachCheckDataOnResult(1);
  const double r = 2, a = 6, b = 16, c = 26;  // a ball swept over a box
  QORBody* const rounded = run.Result(fillet);
  EXPECT_NEAR(Measures::Volume(rounded),
              a * b * c + 2 * r * (a * b + b * c + c * a) + M_PI * r * r * (a + b + c + 4 * r / 3), 1e-2);
  QORQWTAutoBaseCheckData expected;
  expected.SetNumberOfEdgesFilletedByManualBackup(12);
  const auto* const counted =
      dynamic_cast<QORQWTAutoBaseCheckData*>(rounded->GetAttribute(&QORQWTAutoBaseCheckData::_UAID));
  ASSERT_NE(counted, nullptr);
  EXPECT_TRUE(expected.CheckResultCheckData(*counted, &run.factory));
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_NE(warning, nullptr);
  EXPECT_STREQ(warning->GetKey(), QORFilletIsNoBlend);
}

// Between balls in its corners, 0.2 are left of an edge of 10. The others have blends in their midst.
TEST(FilletZones, BallsTakeThePlaceOfBlendsWithoutRoom) {
  OneRun run;
  QORTopQWTAutoFillet* const fillet =
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 4.9, 4.9);
  fillet->UseBlendForLinearZones(1);
  const double r = 4.9, a = 0.2, b = 10.2, c = 20.2;  // a ball swept over a box
  const double ball = a * b * c + 2 * r * (a * b + b * c + c * a) + M_PI * r * r * (a + b + c + 4 * r / 3);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_NEAR(Measures::Volume(rounded), ball, 0.01 * ball);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  ASSERT_NE(warning, nullptr);
  EXPECT_STREQ(warning->GetKey(), QORFilletIsNoBlend);
  QORListPtrQORVUXDiagnosis messages;
  QORListPtrQORBody places, context;
  warning->GetDiagnosisList(messages);
  ASSERT_EQ(messages.Size(), 1);
  messages[1]->GetLocation(places, context);
  QORListPtrQORCell edges;
  for (QORBody* place : places) place->GetCells(1, edges);
  ASSERT_EQ(edges.Size(), 4);
  for (QORCell* edge : edges) EXPECT_NEAR(Measures::Length(edge), 10, 1e-9);
}

/// Each face of a result on which a ball has lain, and that is wider than a corner.
static std::vector<QORFace*> FindStripsOfBalls(QORBody* iBody, double iLength) {
  std::vector<QORFace*> strips;
  for (QORFace* face : iBody->GetFaces()) {
    const auto* const surface = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    QORMathBox box;
    face->GetBox(box);
    if (surface && surface->HasRadius() && box.GetDiagonal() > iLength) strips.push_back(face);
  }
  return strips;
}

// Lines on the faces lead to no corner that could be filled here: the ridge round the plate runs into the notches of
// the block on it. The kernel closes these corners, and cuts its strips where blends take their place.
TEST(FilletZones, BlendsLieBetweenCornersOfBalls) {
  OneRun run;
  QORGeoFactory* const factory = &run.factory;
  QORBody* const solid =
      Shapes::Combined(factory, kUnite, Shapes::Box(factory, 40, 40, 10), Shapes::Box(factory, 10, 20, 20, {0, 10, 0}));
  QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(factory, run.data, solid, 1, 1);
  fillet->UseBlendForLinearZones(1);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  EXPECT_TRUE(FindStripsOfBalls(rounded, 5).empty());
}

// Only what is asked for becomes blends.
TEST(FilletZones, BlendsLeaveFormerFilletsAlone) {
  OneRun run;
  QORGeoFactory* const factory = &run.factory;
  QORBody* const solid = Shapes::Box(factory, 40, 40, 30);
  const std::unique_ptr<QORTopAutoFillet> first(QORCreateTopAutoFillet(factory, run.data, solid, 2, 2));
  first->AddKeepFace(Shapes::FaceAt(solid, {20, 20, 30}));
  first->Run();
  QORTopQWTAutoFillet* const second = QORCreateTopQWTAutoFillet(factory, run.data, first->GetResult(), 1, 1);
  second->UseBlendForLinearZones(1);
  QORBody* const rounded = run.Result(second);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_EQ(FindStripsOfBalls(rounded, 5).size(), 4 + 4) << "upright, and round the bottom";
}

// With so large a radius the edges of 10 have no ribbons, and both corners of each are one: 8 ribbons and 4 corners, of
// which none can be sewn in.
TEST(FilletZones, AreAllPrintedWhereNoneIsSewn) {
  OneRun run;
  const std::unique_ptr<QORTopQWTAutoFillet> fillet(
      QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 4.9, 4.9));
  fillet->UseBlendForLinearZones(1);
  const Ledger zones("QORAutoFilletDumpZones", *fillet);
  EXPECT_EQ(zones.Count("Not sewn, "), 8 + 4) << zones.told;
}

TEST(FilletZones, BlendsAfterARemovedFaceLeaveAWholeJournalAndNothingElse) {
  OneRun run;
  QORBody* const solid =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {2, 0, 10}, {0, 0, 8}}, {0, 15, 0});
  QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1, 1);
  fillet->AddRemoveFace(Shapes::FaceAt(solid, {1, 7, 9}));
  fillet->UseBlendForLinearZones(1);
  const unsigned newest = run.factory.GetNewestTag();
  QORBody* const rounded = run.Result(fillet);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  run.operation.reset();
  run.factory.Remove(rounded, 1), run.factory.Remove(solid, 1);
  int left = 0;
  for (unsigned tag = newest + 1; tag <= run.factory.GetNewestTag(); tag++)
    left += run.factory.FindObjectFromTag(tag) != nullptr;
  EXPECT_EQ(left, 0);
}

// Fillets that end on others, run into walls and go round corners of all kinds.
TEST(FilletZones, CornersOfAllKindsAreExact) {
  using Factory = QORGeoFactory;
  const auto box = [](Factory* f, QORMathPoint low, double x, double y, double z) {
    return Shapes::Box(f, x, y, z, low);
  };
  const auto plate = [&](Factory* f) { return box(f, {0, 0, 0}, 40, 40, 10); };
  const auto block = [&](Factory* f) { return box(f, {0, 0, 0}, 40, 40, 20); };
  const auto bracket = [&](Factory* f, double height) {
    return Merge(f, kUnite, plate(f), box(f, {0, 0, 0}, 10, 40, height));
  };
  const std::pair<const char*, std::function<QORBody*(Factory*)>> solids[] = {
      {"slot",
       [&](Factory* f) {
         return Merge(f, kCut, block(f), box(f, {15, -1, 10}, 10, 50, 20));
       }},
      {"blind slot",
       [&](Factory* f) {
         return Merge(f, kCut, block(f), box(f, {15, -1, 10}, 10, 21, 20));
       }},
      {"crossed slots",
       [&](Factory* f) {
         return Merge(f, kCut, Merge(f, kCut, block(f), box(f, {15, -1, 10}, 10, 50, 20)),
                      box(f, {-1, 15, 10}, 50, 10, 20));
       }},
      {"crossed slots, one deeper",
       [&](Factory* f) {
         return Merge(f, kCut, Merge(f, kCut, block(f), box(f, {15, -1, 10}, 10, 50, 20)),
                      box(f, {-1, 15, 5}, 50, 10, 20));
       }},
      {"box flush with a side",
       [&](Factory* f) {
         return Merge(f, kUnite, plate(f), box(f, {10, 0, 10}, 20, 20, 10));
       }},
      {"box flush with a corner",
       [&](Factory* f) {
         return Merge(f, kUnite, plate(f), box(f, {0, 0, 10}, 20, 20, 10));
       }},
      {"rib",
       [&](Factory* f) {
         return Merge(f, kUnite, bracket(f, 40), box(f, {5, 16, 5}, 20, 8, 20));
       }},
      {"rib as high as the wall",
       [&](Factory* f) {
         return Merge(f, kUnite, bracket(f, 25), box(f, {5, 16, 5}, 20, 8, 20));
       }},
      {"rib as long as the plate",
       [&](Factory* f) {
         return Merge(f, kUnite, bracket(f, 40), box(f, {5, 16, 5}, 35, 8, 20));
       }},
      {"steps in two directions",
       [&](Factory* f) {
         return Merge(f, kUnite, Merge(f, kUnite, plate(f), box(f, {0, 0, 0}, 25, 40, 20)),
                      box(f, {0, 0, 0}, 15, 25, 30));
       }},
  };
  for (const auto& [name, make] : solids) {
    SCOPED_TRACE(name);
    OneRun run;
    QORBody* const solid = make(&run.factory);
    const double expected = RoundedVolume(solid, 2);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2);
    fillet->ForceAutoFilletV1();
    QORBody* const rounded = run.Result(fillet);
    EXPECT_NEAR(Measures::Volume(rounded), expected, 1e-3);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
  }
}

// Pipes of one width cross: the four notches between them fade out in one point on each side, where nothing is left to
// be closed. A plate has a waist that is narrower than its fillets: where it widens they part, which is no corner
// either, if its top is to be fitted.
TEST(FilletZones, CornersWithoutAGapAreNotClosed) {
  const auto pipe = [](QORGeoFactory* f, double radius, const QORMathPoint& base) {
    return Shapes::Cylinder(f, radius, 60, base);
  };
  const struct {
    std::function<QORBody*(QORGeoFactory*)> make;
    bool fits;
    const char* kind;
    int corners;
  } cases[] = {
      {[&](QORGeoFactory* f) {
         return Shapes::Combined(f, kUnite, pipe(f, 10, {0, 0, -30}),
                                 Shapes::Moved(f, pipe(f, 10, {0, 0, -30}), {}, {0, 1, 0}, M_PI / 2));
       },
       false, "PointedHardZone", 2},
      {[&](QORGeoFactory* f) {
         QORBody* const half = Shapes::Combined(f, kCut, Shapes::Box(f, 60, 40, 15), pipe(f, 18.5, {30, 0, -10}));
         return Shapes::Combined(f, kCut, half, pipe(f, 18.5, {30, 40, -10}));
       },
       true, "QORAutoBaseDegeneratedHardZoneConstructor", 4},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.kind);
    double whole = 0;
    for (const bool byZones : {false, true}) {
      OneRun run;
      QORBody* const solid = one.make(&run.factory);
      const std::unique_ptr<QORTopQWTAutoFillet> fillet(QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 2, 2));
      if (byZones) one.fits ? fillet->FitTrimRibbon(1) : fillet->ForceAutoFilletV1();
      const Ledger zones("QORAutoFilletDumpZones", *fillet);
      EXPECT_EQ(zones.Count(one.kind), byZones ? one.corners : 0) << zones.told;
      ASSERT_TRUE(fillet->GetResult());
      if (!byZones) whole = Measures::Volume(fillet->GetResult());
      EXPECT_NEAR(Measures::Volume(fillet->GetResult()), whole, 1e-6);
      EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
      EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &run.journal));
    }
  }
}

static int CountSpheres(QORBody* iBody) {
  const QORListPtrQORFace faces = iBody->GetFaces();
  return int(std::ranges::count_if(faces, [](QORFace* face) {
    return dynamic_cast<QORSphere*>(face->GetSurface()->GetReferenceSurface()) != nullptr;
  }));
}

// A box without a corner has ten corners of ridges, one of notches and three of both. While a kind is switched off,
// they are closed as any others: by patches, each about as full as its ball. Between ridges and notches none would be
// smooth, so that the kernel closes these corners in its own way.
TEST(FilletZones, KindsOfCornersCanBeSwitchedOff) {
  const struct {
    const char* variable;
    int same, mixed;
    double off;  // by how much all corners may differ from balls
  } cases[] = {{"QORAutoFilletNothing", 11, 3, 1e-3},
               {"QORAutoFilletDisableSphere", 0, 3, 11 * 0.1},
               {"QORAutoFilletDisableMultiCv", 11, 0, 1e-3},
               {"QORAutoFilletEnableSweep", 11, 0, 1e-3}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.variable);
    OneRun run;
    QORBody* const solid = Shapes::Combined(&run.factory, kCut, Shapes::Box(&run.factory, 20, 20, 20),
                                            Shapes::Box(&run.factory, 20, 20, 20, {10, 10, 10}));
    const std::unique_ptr<QORTopQWTAutoFillet> fillet(QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1, 1));
    fillet->ForceAutoFilletV1();
    setenv(one.variable, "1", 1);
    const Ledger zones("QORAutoFilletDumpZones", *fillet);
    unsetenv(one.variable);
    EXPECT_EQ(zones.Count(", Sphere"), one.same) << zones.told;
    EXPECT_EQ(zones.Count(", MultiConvexityCorner"), one.mixed);
    ASSERT_TRUE(fillet->GetResult());
    const Rounded counted{1, 270, 30, 10, 1, 3, 0};
    EXPECT_NEAR(Measures::Volume(fillet->GetResult()), 7000 + counted.Change(), one.off);
    EXPECT_EQ(CountSpheres(fillet->GetResult()), one.same);
    EXPECT_EQ(fillet->GetWarning(), nullptr);
  }
}

// One upright of a box gets half the radius of the other edges: no ball fits into its corners, patches close them.
TEST(FilletZones, CornersOfTwoRadiiAreClosed) {
  OneRun run;
  QORBody* const solid = Shapes::Box(&run.factory, 40, 30, 20);
  QORListValQORAutoFilletRadiusData own;
  own.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(solid, {0, 0, 10}), 1));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2, own);
  fillet->ForceAutoFilletV1();
  QORBody* const rounded = run.Result(fillet);
  EXPECT_EQ(rounded->GetFaces().Size(), 26);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
}

// A box that hangs over the border of a plate: two ridges and two notches meet in two of its corners. A patch closes
// them, so that no edge stays sharp.
TEST(FilletZones, PatchesCloseCornersThatNoBallFits) {
  OneRun run;
  QORBody* const solid = Merge(&run.factory, kUnite, Shapes::Box(&run.factory, 40, 40, 10),
                               Shapes::Box(&run.factory, 20, 20, 10, {10, -10, 10}));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1, 1);
  fillet->ForceAutoFilletV1();
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  QORListPtrQORCell edges;
  rounded->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORFace sides;
    QORTopSharpness sharpness;
    TopologicalBasic::GetBnddFaces(edge->CastToEdge(), rounded, sides);
    TopologicalBasic::GetGlobalSharpness(nullptr, edge->CastToEdge(), sides[1], sides[2], sharpness, nullptr);
    EXPECT_NE(sharpness.kind, 1) << edge->CastToEdge()->GetLength();
  }
}

namespace {

/// Strips by radius, to a hundredth; balls in corners are none.
std::map<int, int> CountStrips(QORBody* iRounded) {
  std::map<int, int> strips;
  QORListPtrQORCell faces;
  iRounded->GetCells(2, faces);
  for (QORCell* face : faces)
    if (auto* const strip = dynamic_cast<QORFilletSurface*>(face->CastToFace()->GetSurface());
        strip && !dynamic_cast<QORSphere*>(strip->GetReferenceSurface()))
      strips[int(std::lround(100 * strip->GetRadius()))]++;
  return strips;
}

/// What an arc that touches two parallel sides and the face between them cuts off that face: its area, and how deep
/// behind the face its middle lies.
struct FullRound {
  double radius;
  double area = (2 - M_PI / 2) * radius * radius, depth = (5. / 3 - M_PI / 2) / (2 - M_PI / 2) * radius;
};

/// What the arcs of a ridge and a notch change that have no room beside each other and meet on the step between them.
double StepChange(double iHeight, double iConvex, double iConcave) {
  const double size = iConvex + iConcave, apart = std::sqrt(size * size - std::pow(size - iHeight, 2));
  const auto under = [&](double radius) {  // an arc that starts level
    const double wide = apart * radius / size;
    return radius * wide -
           (wide * std::sqrt(radius * radius - wide * wide) + radius * radius * std::asin(wide / radius)) / 2;
  };
  return under(iConcave) - under(iConvex);
}

}  // namespace

// Where the fillets of two edges have no room beside each other, one closes over the face between them, or lies against
// the other.
TEST(FilletZones, NarrowFacesAreClosed) {
  using Factory = QORGeoFactory;
  const auto step = [](Factory* f) {
    return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 13}, {0, 0, 13}}, {0, 30, 0});
  };
  const auto lowStep = [](Factory* f) {
    return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 11}, {0, 0, 11}}, {0, 30, 0});
  };
  const FullRound thin{1.5};
  const double side = 1 - M_PI / 4, lean = std::atan(3.5 / 15);
  const struct {
    const char* name;
    std::function<QORBody*(Factory*)> make;
    double convex, concave, change;
    std::map<int, int> strips;
    std::vector<QORMathPoint> only = {};
  } cases[] = {
      // The short edges get their radius, then one ball goes round over all. It leaves a strip on either side of its
      // crest, in four straight parts and four bends.
      {"sheet",
       [](Factory* f) { return Shapes::Box(f, 40, 30, 3); },
       2,
       2,
       -12 * 4 * side - thin.area * (2 * (36 + 26) + 2 * M_PI * (2 - thin.depth)),
       {{150, 2 * 8}}},
      {"tube",
       [](Factory* f) { return Shapes::Tube(f, 10, 7, 20); },
       2,
       2,
       -thin.area * 2 * 2 * M_PI * 8.5,
       {{150, 2 * 4}}},
      {"tube just two radii thick",
       [](Factory* f) { return Shapes::Tube(f, 10, 6, 20); },
       2,
       2,
       -FullRound{2}.area * 2 * 2 * M_PI * 8,
       {{200, 2 * 4}}},
      // Its ends lie square to it and as far from the middle of the wall, 12 from the axis.
      {"funnel just two radii thick",
       [](Factory* f) {
         const QORMathVector along(5, 0, 5 * std::sqrt(3.)), across(std::sqrt(3.), 0, -1);
         const QORMathPoint middle(12, 0, 0);
         return Shapes::Turned(
             f, {middle - along - across, middle - along + across, middle + along + across, middle + along - across});
       },
       2,
       2,
       -FullRound{2}.area * 2 * 2 * M_PI * 12,
       {{200, 2 * 4}}},
      {"groove",
       [](Factory* f) {
         return Shapes::Combined(f, kCut, Shapes::Box(f, 40, 30, 20), Shapes::Box(f, 3, 40, 20, {18.5, -1, 10}));
       },
       2,
       2,
       thin.area * 30,
       {{150, 2}},
       {{20, 15, 10}, {18.5, 15, 15}, {21.5, 15, 15}}},
      // The ball lies 8.5 from the axis and 1.5 from the end: the sector up to its middle goes, but for half of it.
      {"end of a curved wall along a former seam",
       [](Factory* f) { return Shapes::TubePiece(f, 10, 7, 30, 2); },
       2,
       2,
       -30 * (std::asin(1.5 / 8.5) * (100 - 49) / 2 - M_PI * 1.5 * 1.5 / 2),
       {{150, 2}},
       {{8.5, 0, 15}, {0, 7, 15}, {0, 10, 15}}},
      // A sheet that is bent, 10 and 7 from the axis: the ball goes on from face to face on both sides of its rim,
      // whose middle is 20 + 20 + 8.5 pi / 2 long and 30 wide.
      {"bent sheet",
       [](Factory* f) {
         QORBody* const bend = Shapes::Combined(f, kCommon, Shapes::Tube(f, 10, 7, 30), Shapes::Box(f, 20, 20, 30));
         return Merge(f, kUnite, Shapes::Combined(f, kUnite, bend, Shapes::Box(f, 3, 20, 30, {7, -20, 0})),
                      Shapes::Box(f, 20, 3, 30, {-20, 7, 0}));
       },
       2,
       2,
       -12 * 4 * side - thin.area * (2 * (36 + 8.5 * M_PI / 2 + 26) + 2 * M_PI * (2 - thin.depth)),
       {{150, 2 * 12}}},
      // Its sides part downwards, so that a ball of the full radius lies between them: the tip goes.
      {"tooth",
       [](Factory* f) {
         return Shapes::Bar(
             f,
             {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {25, 0, 10}, {21.5, 0, 25}, {18.5, 0, 25}, {15, 0, 10}, {0, 0, 10}},
             {0, 30, 0});
       },
       2,
       2,
       -30 * (4 * (1 / std::tan(lean) - M_PI / 2 + lean) - 1.5 * 1.5 / std::tan(lean)),
       {{200, 1}},
       {{20, 15, 25}, {23.25, 15, 17.5}, {16.75, 15, 17.5}}},
      {"step", step, 2, 2, 30 * StepChange(3, 2, 2), {{200, 2}}, {{10, 15, 13}, {20, 15, 11.5}, {30, 15, 10}}},
      {"step with two radii",
       step,
       2.5,
       1.5,
       30 * StepChange(3, 2.5, 1.5),
       {{150, 1}, {250, 1}},
       {{10, 15, 13}, {20, 15, 11.5}, {30, 15, 10}}},
      {"low step",
       lowStep,
       2.5,
       1.5,
       30 * StepChange(1, 2.5, 1.5),
       {{150, 1}, {250, 1}},
       {{10, 15, 11}, {20, 15, 10.5}, {30, 15, 10}}},
  };
  for (const bool byZones : {true, false})
    for (const auto& one : cases) {
      SCOPED_TRACE(one.name);
      OneRun run;
      QORBody* const solid = one.make(&run.factory);
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, one.convex, one.concave);
      if (byZones) fillet->ForceAutoFilletV1();
      for (const QORMathPoint& place : one.only) fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
      QORBody* const rounded = run.Result(fillet);
      EXPECT_NEAR(Measures::Volume(rounded) - Measures::Volume(solid), one.change, 1e-3);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
      EXPECT_EQ(CountStrips(rounded), one.strips);
    }
}

// Round a bore that lies off the middle, a full round grows with the wall: from 1.5 to 2.5 thick, it has half of that.
// On one from 1 to 5 it would outgrow the radius.
TEST(FilletZones, UnevenTubesGetNoMoreThanTheRadius) {
  for (const auto& [outer, off, most] : {std::array{11., 0.5, 1.25}, {12., 2., 2.}}) {
    SCOPED_TRACE(off);
    OneRun run;
    QORBody* const tube = Shapes::Combined(&run.factory, kCut, Shapes::Cylinder(&run.factory, outer, 20),
                                           Shapes::Cylinder(&run.factory, 9, 30, {off, 0, -5}));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, tube, 2, 2);
    double largest = 0;
    for (QORFace* face : run.Result(fillet)->GetFaces())
      if (auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface())) {
        QORListPtrQORCell corners;
        face->GetCells(0, corners);
        for (QORCell* cell : corners) {
          QORMathPoint corner;
          QORSurParam place;
          cell->CastToVertex()->GetMathPoint(corner);
          strip->GetParamOf(corner, place);
          largest = std::max(largest, strip->GetRadius(place));
        }
      }
    EXPECT_NEAR(largest, most, 0.01);
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    QORListPtrQORVUXDiagnosis messages;
    warning->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) {
      EXPECT_TRUE(QORFilletRadiusReduced == message->GetKey());
      message->Release();
    }
  }
}

// A letter L, raised or engraved: its upright edges get their radius of 1 mm, then two arcs run round along its walls
// that meet halfway up. In a bend they change more on the outer side.
TEST(FilletZones, LowLettersAreRound) {
  for (const double height : {0.8, 1.2, 1.9})
    for (const bool isRaised : {false, true}) {
      SCOPED_TRACE(std::to_string(height) + (isRaised ? " raised" : " engraved"));
      OneRun run;
      const double ground = isRaised ? 5 : 5 - height;
      QORBody* const letter = Shapes::Bar(
          &run.factory,
          {{5, 5, ground}, {15, 5, ground}, {15, 9, ground}, {9, 9, ground}, {9, 15, ground}, {5, 15, ground}},
          {0, 0, height});
      QORBody* const solid =
          Shapes::Combined(&run.factory, isRaised ? kUnite : kCut, Shapes::Box(&run.factory, 20, 20, 5), letter);
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1, 1);
      for (const QORMathPoint& place : {QORMathPoint(7, 7, isRaised ? 5 + height : ground), QORMathPoint(2, 2, 5)})
        fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
      const double middle = ground + height / 2;
      for (const QORMathPoint& place :
           {QORMathPoint(10, 5, middle), QORMathPoint(15, 7, middle), QORMathPoint(12, 9, middle),
            QORMathPoint(9, 12, middle), QORMathPoint(7, 15, middle), QORMathPoint(5, 10, middle)})
        fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
      QORBody* const rounded = run.Result(fillet);
      const double wide = std::sqrt(4 - std::pow(2 - height, 2)) / 2;  // how far each arc reaches from the wall
      const double area = wide - (wide * std::sqrt(1 - wide * wide) + std::asin(wide)) / 2;
      const double moment = wide * area - wide * wide / 2 + (1 - std::pow(1 - wide * wide, 1.5)) / 3;
      const double change = 4 * ((1 - M_PI / 4) * height - M_PI * moment);  // one of the six corners turns back
      EXPECT_NEAR(Measures::Volume(rounded) - Measures::Volume(solid), isRaised ? -change : change, 1e-3);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    }
}

// A low block whose walls lean: the edges between them do so, too, and the arcs pass from wall to wall in their middle.
TEST(FilletZones, LowDraftedBlocksAreRound) {
  for (const double height : {0.8, 1.4}) {
    SCOPED_TRACE(height);
    OneRun run;
    const double in = 0.2 * height, top = 4 + height;
    QORBody* const along =
        Shapes::Bar(&run.factory, {{10, 0, 4}, {30, 0, 4}, {30 - in, 0, top}, {10 + in, 0, top}}, {0, 40, 0});
    QORBody* const across =
        Shapes::Bar(&run.factory, {{0, 10, 4}, {0, 30, 4}, {0, 30 - in, top}, {0, 10 + in, top}}, {40, 0, 0});
    QORBody* const solid = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 40, 40, 4),
                                            Shapes::Combined(&run.factory, kCommon, along, across));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1, 1);
    QORBody* const rounded = run.Result(fillet);
    EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
    EXPECT_EQ(CountStrips(rounded).size(), 1u);  // all of one radius
    EXPECT_TRUE(CountStrips(rounded).count(100));
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  }
}

// A pin stands a little off the middle of a wider one. The shoulder between them is 0.9 to 1.1 wide, too narrow for two
// fillets of 0.8: both arcs keep their radius all round.
TEST(FilletZones, AShoulderOffTheMiddleIsRound) {
  OneRun run;
  QORBody* const solid = Shapes::Combined(&run.factory, kUnite, Shapes::Cylinder(&run.factory, 5, 10),
                                          Shapes::Cylinder(&run.factory, 4, 10, {0.06, 0.08, 10}));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 0.8, 0.8);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  EXPECT_EQ(CountStrips(rounded).size(), 1u);
  EXPECT_TRUE(CountStrips(rounded).count(80));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
}

// Fillets that are too large for a low pad and a hole beside it: some edges get less, and nothing else happens.
TEST(FilletZones, LowStepsMayEndInACorner) {
  OneRun run;
  QORBody* const plate = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 40, 30, 15),
                                          Shapes::Box(&run.factory, 4.92, 7.5, 13.01, {16.37, 12.11, 5}));
  QORBody* const solid =
      Shapes::Combined(&run.factory, kCut, plate, Shapes::Cylinder(&run.factory, 1.8, 40, {11.51, 14.12, 10.77}));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2.48, 2.48);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
}

// Fillets round a hole and along the edge before it that cross each other by a trifle must not take the hole away. The
// kernel's meet in an edge that hardly shows.
TEST(FilletZones, HolesBesideAnEdgeStay) {
  for (const bool byEngine : {false, true}) {
    OneRun run;
    QORBody* const solid = Shapes::Combined(&run.factory, kCut, Shapes::Box(&run.factory, 40, 20, 20),
                                            Shapes::Cylinder(&run.factory, 1.9, 30, {25.3, 4.5, -5}));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1.33, 1.33);
    if (byEngine) fillet->ForceAutoFilletV1();
    EXPECT_LT(Measures::Volume(run.Result(fillet)), Measures::Volume(solid));
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    EXPECT_EQ(warning != nullptr, !byEngine) << "there a blend takes the place of the crossing";
    if (!warning) continue;
    QORListPtrQORVUXDiagnosis messages;
    warning->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) {
      EXPECT_STREQ(QORFilletsCross, message->GetKey());
      message->Release();
    }
  }
}

// The same letter engraved by two cuts, which leave seams within its floor and its walls.
TEST(FilletZones, SeamsWithinFacesMakeNoDifference) {
  OneRun run;
  const double deep = 1.5, ground = 5 - deep;
  const auto strokeOf = [&](double x, double y) { return Shapes::Box(&run.factory, x, y, deep, {5, 5, ground}); };
  QORBody* const plate = Shapes::Box(&run.factory, 20, 20, 5);
  QORBody* const seamed = Shapes::Combined(
      &run.factory, kCut, Shapes::Combined(&run.factory, kCut, plate, strokeOf(4, 10)), strokeOf(10, 4));
  QORBody* const letter =
      Shapes::Bar(&run.factory,
                  {{5, 5, ground}, {15, 5, ground}, {15, 9, ground}, {9, 9, ground}, {9, 15, ground}, {5, 15, ground}},
                  {0, 0, deep});
  QORBody* const expected = run.Result(
      QORCreateTopAutoFillet(&run.factory, QORTopData(), Shapes::Combined(&run.factory, kCut, plate, letter), 1, 1));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, seamed, 1, 1);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  EXPECT_NEAR(Measures::Volume(rounded), Measures::Volume(expected), 1e-3);
  EXPECT_TRUE(JournalIsComplete({seamed}, rounded, &run.journal));
}

// A wall of 3 mm on a plate: its short edges get their radius of 2 mm, then one fillet of 1.5 mm closes over the ends
// and the top, and the one round its foot goes on over that.
TEST(FilletZones, AThinWallIsRoundOnTop) {
  for (const double thick : {3., 4.})
    for (const bool alone : {true, false}) {  // the zones, or together with the kernel's fillet
      SCOPED_TRACE(std::to_string(thick) + (alone ? " alone" : ""));
      OneRun run;
      QORBody* const solid = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 40, 30, 10),
                                              Shapes::Box(&run.factory, 30, thick, 10, {5, 13.5, 10}));
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2);
      if (alone) fillet->ForceAutoFilletV1();
      QORBody* const rounded = run.Result(fillet);
      const FullRound top{thick / 2};
      const double turn = 2;  // of its short edges: the ball on top rolls on over their fillets
      const double side = 1 - M_PI / 4, outwards = (5. / 6 - M_PI / 4) / side;  // of the middle of a notch, in radii
      const double wall =
          2 * thick * turn * turn * side + top.area * (2 * (10 - turn) + 30 - 2 * turn + M_PI * (turn - top.depth));
      const double foot = 4 * side * (2 * (30 - thick) + 2 * M_PI * (thick / 2 + 2 * outwards));
      const Rounded plate{2, 320, 0, 8, 0, 0, 0};
      EXPECT_NEAR(Measures::Volume(rounded), 12000 + 300 * thick + plate.Change() - wall + foot, 1e-3);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
      if (thick == 3) {  // two strips over each of five parts; round its foot the ball passes both crests
        EXPECT_EQ(CountStrips(rounded), (std::map<int, int>{{150, 2 * 5}, {200, 12 + 4 + 2}}));
      }
      const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
      QORListPtrQORVUXDiagnosis messages;
      if (warning) warning->GetDiagnosisList(messages);
      int reduced = 0;
      for (QORVUXDiagnosis* message : messages) reduced += QORFilletRadiusReduced == message->GetKey();
      EXPECT_EQ(reduced, thick < 4);
    }
}

// The fillet at its foot passes faces at both ends that are narrower than the steps in which its ball is followed.
TEST(FilletZones, AWallJustThickerThanItsFilletsIsRound) {
  for (const double thick : {4.01, 4.5}) {
    SCOPED_TRACE(thick);
    OneRun run;
    QORBody* const solid = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 40, 30, 10),
                                            Shapes::Box(&run.factory, 30, thick, 10, {5, 13, 10}));
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2);
    fillet->ForceAutoFilletV1();
    QORBody* const rounded = run.Result(fillet);
    EXPECT_EQ(fillet->GetWarning(), nullptr);
    const double side = 1 - M_PI / 4, outwards = (5. / 6 - M_PI / 4) / side;  // of the middle of a notch, in radii
    const double flat = 2 * (26 + thick - 4);
    const double wall = 4 * side * (4 * 8 + flat) + 4 * 8 * (1 - M_PI / 6);
    const double foot = 4 * side * (flat + 2 * M_PI * (2 + 2 * outwards));
    const Rounded plate{2, 320, 0, 8, 0, 0, 0};
    EXPECT_NEAR(Measures::Volume(rounded), 12000 + 300 * thick + plate.Change() - wall + foot, 1e-3);
    EXPECT_TRUE(Measures::IsValid(rounded));
  }
}

namespace {

/// It rises out of a plane 10 high, where its ridge turns back into its notch.
QORBody* FadingStep(QORGeoFactory* iFactory) {
  QORBody* const hollow =
      Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, 60, 50, {-70, 10, -1}), {}, {0, 1, 0}, M_PI / 2);
  return Merge(iFactory, kUnite, Shapes::Box(iFactory, 30, 40, 10),
               Shapes::Combined(iFactory, kCut, Shapes::Box(iFactory, 15, 30, 20, {0, 10, 5}), hollow));
}
void MeanStep(QORTopAutoFillet& ioFillet, QORBody* iSolid) {
  const double high = 70 - std::sqrt(60 * 60 - 15 * 15);
  for (const QORMathPoint& place : {QORMathPoint(7, 25, high), QORMathPoint(15, 35, 12), QORMathPoint(25, 20, 10)})
    ioFillet.AddOnlyFace(Shapes::FaceAt(iSolid, place));
}

}  // namespace

// Both fillets end in one point where the step begins, be they laid zone by zone or at once.
TEST(FilletZones, AFadingStepTurnsBackInAPoint) {
  for (const double radius : {1., 2., 4.}) {
    SCOPED_TRACE(radius);
    double whole = 0;
    for (const bool byZones : {false, true}) {
      OneRun run;
      QORBody* const solid = FadingStep(&run.factory);
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, radius, radius);
      if (byZones) fillet->ForceAutoFilletV1();
      MeanStep(*fillet, solid);
      QORBody* const rounded = run.Result(fillet);
      if (!byZones) whole = Measures::Volume(rounded);
      EXPECT_NEAR(Measures::Volume(rounded), whole, 1e-6);
      EXPECT_GT(whole, Measures::Volume(solid));
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
      EXPECT_EQ(fillet->GetWarning(), nullptr);
    }
  }
}

// A step that rises out of a plane: its ridge turns back into its notch where it begins. Both fillets end there in one
// point.
TEST(FilletZones, AFadingStepIsRoundToItsTip) {
  OneRun run;
  QORBody* const solid = FadingStep(&run.factory);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 4.5, 6);
  fillet->ForceAutoFilletV1();
  MeanStep(*fillet, solid);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_EQ(fillet->GetWarning(), nullptr);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  EXPECT_EQ(CountStrips(rounded), (std::map<int, int>{{450, 1}, {600, 1}}));
}

// The wall of a step that gets steeper, 15 high in the end, has no room for two fillets of 9 beside each other. Where
// the ridge turns back into its notch, that of the notch goes first: the ridge ends on the matter that it adds. Else
// one of them stays away, and leaves sharp edges within the step. So there are two only, on the faces that are not
// meant: a quarter of a circle each, behind the step and on top.
TEST(FilletZones, WhereAStepTurnsBackItsNotchGoesFirst) {
  OneRun run;
  QORBody* const hollow =
      Shapes::Moved(&run.factory, Shapes::Cylinder(&run.factory, 15, 50, {-25, 10, -1}), {}, {0, 1, 0}, M_PI / 2);
  QORBody* const step =
      Shapes::Combined(&run.factory, kCut, Shapes::Box(&run.factory, 10, 30, 20, {10, 10, 5}), hollow);
  QORBody* const solid = Merge(&run.factory, kUnite, Shapes::Box(&run.factory, 30, 40, 10), step);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 9, 9);
  fillet->ForceAutoFilletV1();
  const double high = 25 - std::sqrt(15 * 15 - 9 * 9);
  for (const QORMathPoint& place : {QORMathPoint(15, 19, high), QORMathPoint(20, 39, 12), QORMathPoint(28, 20, 10)})
    fillet->AddOnlyFace(Shapes::FaceAt(solid, place));
  QORBody* const rounded = run.Result(fillet);
  EXPECT_EQ(WarningsOf(*fillet), Warnings{});
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  int ends = 0;
  for (QOREdge* edge : rounded->GetEdges()) {
    QORListPtrQORCell faces;
    QORTopSharpness sharpness;
    edge->GetBoundedCells(rounded, faces);
    edge->GetSharpness(QORTopData(), faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness);
    const bool isBesideStrip = std::ranges::any_of(faces, [](QORCell* face) {
      return dynamic_cast<QORFilletSurface*>(face->CastToFace()->GetSurface()) != nullptr;
    });
    if (!isBesideStrip || sharpness.kind != 1) continue;
    ends++;
    EXPECT_NEAR(edge->GetLength(), 9 * M_PI / 2, 1e-3);
    const QORMathPoint middle = Measures::Middle(edge);
    EXPECT_LT(std::min(std::abs(middle[1] - 40), std::abs(middle[2] - 25)), 1e-6);
  }
  EXPECT_EQ(ends, 2);
}

// Many zones of these boxes are tried in vain.
TEST(FilletZones, LeaveNothingInTheFactoryButTheResult) {
  QORGeoFactory factory;
  QORBody* const solid = Shapes::BoxesOnOneEdge(&factory);
  const unsigned before = factory.GetNewestTag();
  std::unique_ptr<QORTopAutoFillet> fillet(QORCreateTopAutoFillet(&factory, QORTopData(), solid, 1, 1));
  fillet->ForceAutoFilletV1();
  fillet->Run();
  QORBody* const rounded = fillet->GetResult();
  fillet.reset();
  factory.Remove(rounded, 1);
  for (unsigned tag = before + 1; tag <= factory.GetNewestTag(); tag++) {
    QORGeometry* const left = factory.FindObjectFromTag(tag);
    EXPECT_FALSE(dynamic_cast<QORBody*>(left) || dynamic_cast<QORShell*>(left) || dynamic_cast<QORFace*>(left)) << tag;
  }
}

static int CountSharp(QORBody* iBody) {
  int sharp = 0;
  for (QOREdge* edge : iBody->GetEdges()) {
    QORListPtrQORCell faces;
    QORTopSharpness sharpness;
    edge->GetBoundedCells(iBody, faces);
    edge->GetSharpness(QORTopData(), faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness);
    sharp += sharpness.kind == 1;
  }
  return sharp;
}

// Fillets of 1 round two or three bores that are 1.5 apart cross half way between them, on both sides of the plate. In
// runs by zones blends lead from one to the other there, so that the result has no sharp edge. In others these edges
// stay and are named. Either way the part can be offset and thickened. What has grown has its blends again; where the
// way into the matter is longer than they bend, nothing is left of them.
TEST(FilletZones, BlendsTakeThePlaceOfCrossings) {
  for (const auto& [bores, byZones] : {std::pair{3, false}, {2, true}, {3, true}}) {
    SCOPED_TRACE(std::to_string(bores) + (byZones ? " by zones" : ""));
    OneRun run;
    QORBody* plate = Shapes::Box(&run.factory, 40, 30, 6, {-10, -10, -6});
    for (const auto& [x, y] : {std::pair{0., 0.}, {7.5, 0.}, {3.75, 7.5 * std::sqrt(.75)}})
      if (bores == 3 || y == 0)
        plate = Shapes::Combined(&run.factory, kCut, plate, Shapes::Cylinder(&run.factory, 3, 20, {x, y, -10}));
    QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, plate, 1, 1);
    fillet->UseEnhancedHardZonesManagement(byZones);
    QORBody* const rounded = run.Result(fillet);
    EXPECT_EQ(CountSharp(rounded) > 0, !byZones);
    EXPECT_EQ(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()) != nullptr, !byZones);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({plate}, rounded, &run.journal));

    // Of each face, its area times the way, and what its bends add: less than a tenth of that.
    const double area = Measures::Area(rounded), volume = Measures::Volume(rounded);
    for (const double matter : {-0.4, -0.05, 0.05, 0.4}) {  // normals point into it
      QORVUXJournalList journal;
      QORThickPlus offset(QORTopData(nullptr, &journal), rounded, matter);
      const bool hasBlends = byZones && matter < 0.4;
      if (byZones && !hasBlends) {  // that has to be allowed, as for all faces that vanish
        EXPECT_TRUE(QORTry([&] { offset.Run(); }));
        EXPECT_EQ(offset.GetVanishedFaces().Size(), bores == 3 ? 8 : 4);  // two where the halves of bores meet
        offset.SetLocalRegularization(1);
      }
      offset.Run();
      EXPECT_NEAR((Measures::Volume(offset.GetResult()) - volume) / (-matter * area), 1, 0.1);
      EXPECT_TRUE(Measures::IsValid(offset.GetResult()));
      EXPECT_TRUE(JournalIsComplete({rounded}, offset.GetResult(), &journal));
      EXPECT_EQ(CountSharp(offset.GetResult()) > 0, !hasBlends) << matter;
    }
    QORVUXJournalList journal;
    QORThickSurfacePlus thick(QORTopData(nullptr, &journal), rounded, 0, -0.1);
    thick.Run();
    EXPECT_NEAR(Measures::Volume(thick.GetResult()) / (0.1 * area), 1, 0.03);
    EXPECT_TRUE(JournalIsComplete({rounded}, thick.GetResult(), &journal));
  }
}

// What closes a corner is up to its kind: of each edge there is one strip, and beside them only what closes corners.
TEST(FilletZones, CornersAreClosedByWhatTheirKindAsksFor) {
  const struct {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    double radius;
    bool hasOwnRadii;  // along x, y and z: one, two and three times that
    int balls, patches;
  } cases[] = {
      {"ridges of three radii", [](QORGeoFactory* f) { return Shapes::Box(f, 20, 20, 20); }, 1, true, 0, 8},
      {"alike, three and four", Shapes::ChamferedBox, 0.5, false, 13, 0},
      {"all fade out, where two round bars touch inside",
       [](QORGeoFactory* f) {
         QORBody *const along = Shapes::Cylinder(f, 10, 40, {0, 0, -20}), *const across =
                                                                              Shapes::Cylinder(f, 14, 40, {0, 4, -20});
         return Shapes::Combined(f, kCommon, Shapes::Moved(f, along, {}, {0, 1, 0}, M_PI / 2),
                                 Shapes::Moved(f, across, {}, {1, 0, 0}, M_PI / 2));
       },
       1, false, 0, 0},
      {"twisted", Shapes::RidgedRing, 1, false, 0, 1},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const solid = one.make(&run.factory);
    QORListValQORAutoFilletRadiusData own;
    int sharp = 0;
    for (QOREdge* edge : solid->GetEdges()) {
      QORListPtrQORFace sides;
      QORTopSharpness sharpness;
      TopologicalBasic::GetBnddFaces(edge, solid, sides);
      sharp += TopologicalBasic::GetGlobalSharpness(nullptr, edge, sides[1], sides[2], sharpness) == 1;
      QORMathPoint from, to;
      edge->GetStartVertex()->GetMathPoint(from), edge->GetEndVertex()->GetMathPoint(to);
      const int axis = from[0] != to[0] ? 1 : from[1] != to[1] ? 2 : 3;
      if (one.hasOwnRadii) own.Append(QORAutoFilletRadiusData(edge, axis * one.radius));
    }
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, one.radius, one.radius, own);
    fillet->ForceAutoFilletV1();
    QORBody* const rounded = run.Result(fillet);
    EXPECT_EQ(CountSpheres(rounded), one.balls);
    EXPECT_EQ(rounded->GetFaces().Size(), solid->GetFaces().Size() + sharp + one.balls + one.patches);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
    EXPECT_EQ(fillet->GetWarning(), nullptr);
  }
}

// A rib of 2 has no room for two fillets of 1.5: one of 1 closes over it, or each edge gets its own, of less.
TEST(FilletZones, EdgesOfAThinWallMayHaveTheirOwnFillets) {
  for (const bool ownFillets : {false, true}) {
    SCOPED_TRACE(ownFillets);
    OneRun run;
    QORBody* const solid = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 60, 40, 5),
                                            Shapes::Box(&run.factory, 40, 2, 15, {10, 19, 0}));
    QORTopQWTAutoFillet* const fillet = QORCreateTopQWTAutoFillet(&run.factory, run.data, solid, 1.5, 1.5);
    fillet->FitTrimRibbon(1);
    fillet->UseEnhancedHardZonesManagement(ownFillets);
    QORBody* const rounded = run.Result(fillet);
    // What is left flat between both.
    bool hasTop = false;
    for (QORFace* face : rounded->GetFaces())
      hasTop |=
          dynamic_cast<QORPlane*>(face->GetSurface()) && Measures::Distance(face, QORMathPoint(30, 20, 15)) < 1e-6;
    EXPECT_EQ(hasTop, ownFillets);
    EXPECT_NEAR(Measures::Distance(rounded, QORMathPoint(30, 20, 15)), 0, 1e-6);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({solid}, rounded, &run.journal));
  }
}

// Two bars that touch in two places: each zone laid by itself would leave next to nothing to the others.
TEST(FilletZones, GroupsLaidByThemselvesTakeNothingFromEachOther) {
  double least[2];
  for (const bool oneByOne : {false, true}) {
    OneRun run;
    QORTopQWTAutoFillet* const fillet =
        QORCreateTopQWTAutoFillet(&run.factory, run.data, Shapes::Tee(&run.factory), 1, 1);
    fillet->ForceAutoFilletV1();
    fillet->SewOnlyOneByOne(oneByOne);
    least[oneByOne] = CountStrips(run.Result(fillet)).begin()->first;
  }
  EXPECT_GE(least[1], least[0]);
}

// No ball lies along an edge that is convex at one end and concave at the other. It has a message of its own.
TEST(FilletZones, EdgesThatAreConvexInPartAreNamed) {
  for (const bool byZones : {false, true}) {
    OneRun run;
    QORBody* const solid = Shapes::BlockWithTwistedTop(&run.factory);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1, 1);
    if (byZones) fillet->ForceAutoFilletV1();
    EXPECT_TRUE(Measures::IsValid(run.Result(fillet)));
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    QORListPtrQORVUXDiagnosis messages;
    QORListPtrQORBody places, context;
    warning->GetDiagnosisList(messages);
    ASSERT_EQ(messages.Size(), 1);
    EXPECT_STREQ(messages[1]->GetKey(), QORAutoUndecidedEdge);
    messages[1]->GetLocation(places, context);
    ASSERT_EQ(places.Size(), 1);
    EXPECT_TRUE(places[1]->Contains(Shapes::EdgeAt(solid, {0, 0, 10})));
    EXPECT_EQ(places[1]->GetEdges().Size(), 1);
    messages[1]->Release();
  }
}

// A bore so near to an edge that both fillets cross in two pieces: where no narrow blend fits the edge between them
// stays sharp, and is named.
TEST(FilletZones, CrossingsWithoutABlendAreNamed) {
  OneRun run;
  QORBody* const solid = Shapes::Combined(&run.factory, kCut, Shapes::Box(&run.factory, 20, 20, 10),
                                          Shapes::Cylinder(&run.factory, 3, 30, {10, 5, -5}));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 2, 2);
  fillet->ForceAutoFilletV1();
  EXPECT_TRUE(Measures::IsValid(run.Result(fillet)));
  EXPECT_EQ(WarningsOf(*fillet), Warnings{std::string(QORAutoSharpEdgeLeft)});
}

// Walls of a housing that are laid apart are in each other's way: an edge stays sharp that gets its fillet where all
// are laid together.
TEST(FilletZones, LaidApartNoMoreEdgesStaySharpThanTogether) {
  const std::vector<std::string> parts = Parts::List();
  const auto housing =
      std::ranges::find_if(parts, [](const std::string& part) { return part.find("56436") != std::string::npos; });
  if (housing == parts.end()) GTEST_SKIP() << "no parts here";
  std::array<int, 2> sharp = {};
  for (const bool byZones : {false, true}) {
    OneRun run;
    QORTopAutoFillet* const fillet =
        QORCreateTopAutoFillet(&run.factory, run.data, Parts::Read(&run.factory, *housing), 0.5, 0.5);
    if (byZones) fillet->ForceAutoFilletV1();
    run.Result(fillet);
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    QORListPtrQORVUXDiagnosis messages;
    if (warning) warning->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) {
      QORListPtrQORBody places, others;
      message->GetLocation(places, others);
      for (QORBody* place : places)
        if (QORFilletEdgesStaySharp == message->GetKey()) sharp[byZones] += place->GetEdges().Size();
      message->Release();
    }
  }
  EXPECT_LE(sharp[1], sharp[0]);
}

// The round edges of a cylinder, of which one has a radius of its own: each loses a spandrel that runs round the axis.
TEST(FilletZones, GiveSingleEdgesTheirRadius) {
  OneRun run;
  QORBody* const post = Shapes::Cylinder(&run.factory, 10, 20);
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(post, {0, 10, 20}), 1));
  const auto spandrel = [](double radius) {
    const double centre = 10 - radius * (10 - 3 * M_PI) / (12 - 3 * M_PI);  // from the axis
    return radius * radius * (1 - M_PI / 4) * 2 * M_PI * centre;
  };
  QORBody* const rounded = run.Result(QORCreateTopQWTAutoFillet(&run.factory, run.data, post, 2, 2, radii));
  EXPECT_NEAR(Measures::Volume(rounded), M_PI * 100 * 20 - spandrel(1) - spandrel(2), 1e-3);
}
