// Shells between two wires.
#include "Operators/Blend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/Primitives.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

// A lying and a standing sheet, 20 wide, whose planes meet at a right angle; both end at a distance from the common
// line.
struct Corner {
  QORGeoFactory factory;
  QORBody *lying, *standing, *lower, *upper;
  explicit Corner(double iGap) {
    lying = Shapes::Sheet(&factory, {0, iGap, 0}, {20, 0, 0}, {0, 10 - iGap, 0});
    standing = Shapes::Sheet(&factory, {0, 0, iGap}, {20, 0, 0}, {0, 0, 10 - iGap});
    lower = Shapes::WireOf(lying, {{10, iGap, 0}});
    upper = Shapes::WireOf(standing, {{10, 0, iGap}});
  }
};

}  // namespace

TEST(Blend, TangentToTwoPlanesItIsAQuarterCylinder) {
  Corner corner(2);
  QORVUXJournalList journal;
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&corner.factory, QORTopData(nullptr, &journal), corner.lower,
                                                       corner.upper, corner.lying, corner.standing));
  blend->SetMode(1);
  blend->Run();
  QORBody* strip = blend->GetResult();
  ASSERT_TRUE(strip);
  EXPECT_NEAR(Measures::Area(strip), M_PI / 2 * 2 * 20, 1e-4);
  ASSERT_EQ(strip->GetFaces().Size(), 1);
  auto* cylinder = dynamic_cast<QORCylinder*>(strip->GetFaces()[1]->GetSurface());
  ASSERT_TRUE(cylinder);
  EXPECT_NEAR(cylinder->GetRadius(), 2, 1e-6);
  EXPECT_TRUE(JournalIsComplete({corner.lower, corner.upper}, strip, &journal, {corner.lying, corner.standing}));

  // The ends of both wires lead to the one edge between them, the wires to their borders.
  for (double x : {0., 20.}) {
    QORListPtrQORGeometry images;
    journal.FindLasts(Shapes::VertexAt(corner.lower, {x, 2, 0}), images);
    ASSERT_EQ(images.Size(), 1);
    EXPECT_EQ(images[1], Shapes::EdgeAt(strip, {x, 2 - M_SQRT2, 2 - M_SQRT2}));
  }
}

// Sheets that touch a cylinder of radius 5 where an arc of it begins and ends, also when that is half the way round or
// more, and their planes meet behind them or never.
TEST(Blend, HoweverFarItTurnsItIsACylinder) {
  for (double turn : {60., 150., 180., 216.}) {
    SCOPED_TRACE(turn);
    QORGeoFactory factory;
    QORBody *wires[2], *sheets[2];
    for (int side : {0, 1}) {
      const double end = (side ? 1 : -1) * turn / 2 * M_PI / 180, y = 5 * std::cos(end), z = 5 * std::sin(end);
      const QORMathVector away = QORMathVector(0, -z, y) * (side ? 0.5 : -0.5);
      sheets[side] = Shapes::Sheet(&factory, {0, y, z}, {20, 0, 0}, away);
      wires[side] = Shapes::WireOf(sheets[side], {{10, y, z}});
    }
    std::unique_ptr<QORTopBlend> blend(
        QORCreateTopBlend(&factory, QORTopData(), wires[0], wires[1], sheets[0], sheets[1]));
    blend->SetMode(1);
    blend->Run();
    ASSERT_TRUE(blend->GetResult());
    EXPECT_NEAR(Measures::Area(blend->GetResult()), turn * M_PI / 180 * 5 * 20, 1e-4);
  }
}

TEST(Blend, LeftAloneItIsRuledAndKeepsEveryCorner) {
  // Between two squares 5 apart, sides 10 and 8 with one corner above the other, lie four planes: two upright
  // trapeziums (10 + 8) / 2 * 5 and two leaning ones whose height is sqrt(5² + 2²).
  QORGeoFactory factory;
  QORBody* low = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}, {0, 0, 0}});
  QORBody* high = Shapes::Polyline(&factory, {{8, 8, 5}, {8, 0, 5}, {0, 0, 5}, {0, 8, 5}, {8, 8, 5}});  // runs against
  QORVUXJournalList journal;
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&factory, QORTopData(nullptr, &journal), low, high));
  EXPECT_EQ(blend->GetOrientation(1) * blend->GetOrientation(2), -1);
  blend->SetCouplingMode(1);
  blend->Run();
  QORBody* tube = blend->GetResult();
  ASSERT_TRUE(tube);
  EXPECT_NEAR(Measures::Area(tube), 2 * 9 * 5 + 2 * 9 * std::sqrt(29.), 1e-6);
  for (QORFace* face : tube->GetFaces()) EXPECT_TRUE(dynamic_cast<QORPlane*>(face->GetSurface()));
  EXPECT_TRUE(JournalIsComplete({low, high}, tube, &journal));
}

TEST(Blend, RoundATubeOnAPlateItIsATorus) {
  // A fillet of radius 2 round a tube of radius 10: a quarter of a torus whose centre circle has the radius 12, the
  // quarter that looks at the axis. Area = 2π · 2 · (12 π/2 − 2).
  QORGeoFactory factory;
  QORBody* tube = Shapes::Cylinder(&factory, 10, 9);
  QORBody* plate = Shapes::Cylinder(&factory, 30, 5, {0, 0, -5});
  QORBody* upper = Shapes::Circle(&factory, 10, {0, 0, 2});
  QORBody* lower = Shapes::Circle(&factory, 12);
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&factory, QORTopData(), upper, lower, tube, plate));
  blend->SetMode(1);
  blend->Run();
  EXPECT_NEAR(Measures::Area(blend->GetResult()), 2 * M_PI * 2 * (6 * M_PI - 2), 1e-3);
}

TEST(Blend, CornersThatMustPairAndCannotAreNamed) {
  QORGeoFactory factory;
  QORBody* bent = Shapes::Polyline(&factory, {{0, 0, 0}, {5, 3, 0}, {10, 0, 0}});
  QORBody* straight = Shapes::Polyline(&factory, {{0, 0, 5}, {10, 0, 5}});
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&factory, QORTopData(), bent, straight));
  blend->SetCouplingMode(1);
  try {
    blend->Run();
    FAIL() << "one corner has no partner";
  } catch (QORError* error) {
    QORListPtrQORVUXDiagnosis diagnoses;
    auto* input = dynamic_cast<QORTopOpInError*>(error);
    ASSERT_TRUE(input);
    input->GetDiagnosisList(diagnoses);
    ASSERT_EQ(diagnoses.Size(), 1);
    EXPECT_EQ(diagnoses[1]->GetId(), 7023);
    diagnoses[1]->Release();
    error->Flush();
  }
  EXPECT_FALSE(blend->GetResult());
}

TEST(Blend, WithTheCurvatureOfPlanesItLeavesThemFlatter) {
  // An arc of radius 2 has left its plane by 0.0025 after 0.1; without curvature at its start only the third power of
  // the way counts.
  Corner corner(2);
  for (int order : {1, 2}) {
    std::unique_ptr<QORTopBlend> blend(
        QORCreateTopBlend(&corner.factory, QORTopData(), corner.lower, corner.upper, corner.lying, corner.standing));
    for (int side : {1, 2}) blend->SetContinuity(side, order);
    blend->Run();
    ASSERT_TRUE(blend->GetResult());
    const double left = Measures::Distance(blend->GetResult(), {10, 1.9, 0});
    if (order == 1)
      EXPECT_NEAR(left, 0.0025, 1e-4);
    else
      EXPECT_LT(left, 0.0005);
  }
}

TEST(Blend, BetweenWiresInOneLineItIsHalfARing) {
  // Two sheets 5 wide, 10 apart, that end on one line: the blend leads round from one to the other, between the radii 5
  // and 10. Their near ends belong together, though as wires they are as near to each other in either sense.
  for (int sense : {1, -1}) {
    QORGeoFactory factory;
    QORBody* left = Shapes::Sheet(&factory, {-10, 0, 0}, {5, 0, 0}, {0, -8, 0});
    QORBody* right = sense > 0 ? Shapes::Sheet(&factory, {5, 0, 0}, {5, 0, 0}, {0, -8, 0})
                               : Shapes::Sheet(&factory, {10, 0, 0}, {-5, 0, 0}, {0, -8, 0});
    std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&factory, QORTopData(), Shapes::WireOf(left, {{-7, 0, 0}}),
                                                         Shapes::WireOf(right, {{7, 0, 0}}), left, right));
    blend->SetMode(1);
    blend->Run();
    ASSERT_TRUE(blend->GetResult());
    EXPECT_NEAR(Measures::Area(blend->GetResult()), M_PI / 2 * (100 - 25), 1e-3);
  }
}

TEST(Blend, RunAgainstEachOtherItsWiresGiveNothingTwisted) {
  Corner corner(2);
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(&corner.factory, QORTopData(), corner.lower, corner.upper));
  blend->SetOrientation(2, -blend->GetOrientation(2));
  QORError* error = VUXTkCompatCtx::Run([&] { blend->Run(); });
  if (error) error->Flush();
  EXPECT_FALSE(blend->GetResult());
}

TEST(Blend, ItFacesAsItsSupportOrAgainstIt) {
  Corner corner(2);
  for (int value : {1, -1}) {
    std::unique_ptr<QORTopBlend> blend(
        QORCreateTopBlend(&corner.factory, QORTopData(), corner.lower, corner.upper, corner.lying, corner.standing));
    blend->SetMode(1);
    blend->SetSupportOrientation(1, value);
    blend->Run();
    QORBody* strip = blend->GetResult();
    ASSERT_TRUE(strip);
    QORMathVector normal;
    QORTopTools::EvalNormalOnShell(strip->GetFaces()[1], normal, nullptr, strip->GetDomain(1)->CastToShell());
    EXPECT_GT(normal[2] * value, 0.5);  // the lying sheet faces up
  }
}

// Between two eighths of a ball of radius 5, 20 apart: each arc ends in a pole of its sphere.
TEST(Blend, RoundCornersLeaveTheirPolesAsAllOtherPlaces) {
  OneRun run;
  QORBody *wires[2], *corners[2];
  for (const int i : {0, 1}) {
    QORBody* const ball = Shapes::Sphere(&run.factory, 5, {20. * i, 0, 0});
    QORBody* const quadrant = Shapes::Box(&run.factory, 10, 10, 10, {i ? 20. : -10., 0, 0});
    QORBody* const eighth = run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, ball, quadrant));
    const double out = 5 / std::sqrt(3.), up = 5 / std::sqrt(2.);
    QORListPtrQORCell face, arc;
    face.Append(Shapes::FaceAt(eighth, {i ? 20 + out : -out, out, out}));
    arc.Append(Shapes::EdgeAt(eighth, {20. * i, up, up}));
    corners[i] = run.Result(QORCreateExtractCellsOpe(&run.factory, QORTopData(), eighth, face));
    wires[i] = run.Result(QORCreateExtractCellsOpe(&run.factory, QORTopData(), eighth, arc));
  }
  QORTopBlend* const blend = QORCreateTopBlend(&run.factory, run.data, wires[0], wires[1], corners[0], corners[1]);
  blend->SetMode(1);
  EXPECT_NEAR(Measures::Area(run.Result(blend)), M_PI / 2 * 5 * 20, 1e-4);
}

TEST(Blend, RingsGoOverWhereTheirVerticesAreSaidToBelong) {
  // A square with a corner cut off, moved so that a vertex of that cut comes to lie nearly above its neighbour.
  const std::vector<QORMathPoint> ring{{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {.5, 10, 0}, {0, 9.5, 0}};
  const QORMathVector way(.5, .3, 1);
  QORGeoFactory factory;
  std::vector<QORMathPoint> low = ring, high;
  QORListPtrQORGeometry ways;
  double area = 0;
  for (size_t i = 0; i < ring.size(); i++) {
    high.push_back(ring[i] + way);
    ways.Append(factory.CreateWireBody(factory.CreateLine(ring[i], high[i])));
    area += ((ring[(i + 1) % ring.size()] - ring[i]) ^ way).Norm();
  }
  low.push_back(low[0]), high.push_back(high[0]);
  const std::unique_ptr<QORTopBlend> blend(
      QORCreateTopBlend(&factory, QORTopData(), Shapes::Polyline(&factory, low), Shapes::Polyline(&factory, high)));
  blend->SetCouplingCurves(ways);
  blend->Run();
  EXPECT_EQ(blend->GetResult()->GetFaces().Size(), 5);
  EXPECT_NEAR(Measures::Area(blend->GetResult()), area, 1e-6);
}

TEST(Blend, WiresMayLieALittleBesideThePlaneBetweenThem) {
  // The second one rises by 4e-6: less than what tells its strip from a plane, more than an edge may lie off.
  QORGeoFactory factory;
  const std::unique_ptr<QORTopBlend> blend(
      QORCreateTopBlend(&factory, QORTopData(), Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}}),
                        Shapes::Polyline(&factory, {{0, 5, 0}, {5, 5, 4e-6}, {10, 5, 0}})));
  const auto error = QORTry([&] { blend->Run(); });
  ASSERT_FALSE(error) << error->GetShortMessage();
  EXPECT_TRUE(Measures::IsValid(blend->GetResult()));
  EXPECT_TRUE(dynamic_cast<QORPlane*>(blend->GetResult()->GetFaces()[1]->GetSurface()));
}

// The upper wire rises steeply at first, so that half its length lies above a quarter of the lower one. Planes square
// to the reference pair what lies in them all the same.
TEST(Blend, AReferenceTellsWhichPlacesBelongTogether) {
  OneRun run;
  QORBody *lower = Shapes::Polyline(&run.factory, {{0, 0, 0}, {20, 0, 0}}),
          *upper = Shapes::Polyline(&run.factory, {{0, 10, 0}, {5, 10, 15}, {20, 10, 15}});
  for (const bool isLed : {true, false}) {
    auto* const blend = QORCreateTopBlend(&run.factory, run.data, lower, upper);
    if (isLed) blend->SetCouplingMode(4), blend->SetCouplingReference(lower);
    QORBody* const strip = run.Result(blend);
    ASSERT_TRUE(strip);
    double off = 0;
    for (const double x : {2.5, 10., 15.})  // the middle between both wires, in the plane square to the reference
      off = std::max(off, Measures::Distance(strip, {x, 5, (x < 5 ? 3 * x : 15) / 2}));
    if (isLed)
      EXPECT_LT(off, 0.01);
    else
      EXPECT_GT(off, 0.1);
  }
}

// From half a circle to a line that begins with it and leaves its plane: there the surface comes to a point.
TEST(Blend, WiresThatBeginInOnePlaceMakeATip) {
  OneRun run;
  QORPlane* const ground = run.factory.CreatePlane(QORMathPoint(5, 0, 0), QORMathI, QORMathJ);
  QORCurve* const half = run.factory.CreatePArc(ground, ground->CreateParam(0, 0), 5, 0, M_PI);
  QORBody* const arc = run.Result(QORCreateTopWire(&run.factory, run.data, 1, &half, 0, 0));
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 10}});
  QORBody* const strip = run.Result(QORCreateTopBlend(&run.factory, run.data, arc, line));
  ASSERT_TRUE(strip);
  EXPECT_TRUE(Measures::IsValid(strip));
  EXPECT_LT(Measures::Distance(strip, {0, 0, 0}), 1e-6);
  // Half way along, between (5, 5, 0) and (5, 0, 5).
  EXPECT_LT(Measures::Distance(strip, {5, 2.5, 2.5}), 1e-2);
}
