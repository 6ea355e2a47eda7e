#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "Maths/Tolerance.h"
#include "Operators/Fillet.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

namespace {

enum { kUnite = 1, kCommon = 2 };

}  // namespace

// A housing with a band round it from height 2 to 3, below a ledge of 0.5. Leads as high as the band stand out: under
// each of them a notch is in line with the lower border of the band, so that no strip along one of them meets the
// other.
TEST(FilletCorners, ANotchMayGoOnInLineWithARidge) {
  const auto side = [](double length) {
    return std::vector<std::array<double, 2>>{
        {0.32, 0}, {length - 0.32, 0}, {length, 2}, {length, 3}, {length - 0.5, 3}, {length - 1, 6},
        {1, 6},    {0.5, 3},           {0, 3},      {0, 2}};
  };
  std::vector<QORMathPoint> along, across;
  for (const auto& [at, height] : side(10)) along.emplace_back(at, 0, height);
  for (const auto& [at, height] : side(8)) across.emplace_back(0, at, height);
  for (const double hand : {1, -1}) {  // the housing, and its mirror image
    SCOPED_TRACE(hand);
    QORGeoFactory factory;
    QORBody* housing = Shapes::Combined(&factory, kCommon, Shapes::Bar(&factory, along, {0, 8, 0}),
                                        Shapes::Bar(&factory, across, {10, 0, 0}));
    for (const double y : {1., 5.4})
      housing = Shapes::Combined(&factory, kUnite, housing, Shapes::Box(&factory, 8, 1.6, 1, {-3, y, 2}));
    QORTransfoManager copies({QORMath3x3Matrix({1, 0, 0}, {0, hand, 0}, {0, 0, 1}), {}}, &factory);
    copies.Add(housing);
    copies.Run();
    QORBody* const solid = static_cast<QORBody*>(copies.ReadImage(housing));
    QORDynFilletRadius radius(0.3);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(solid->GetEdges(), radii, 0, {});
    QORVUXJournalList journal(0);
    const std::unique_ptr<QORDynAdvancedFillet> fillet(
        QORCreateDynAdvancedFillet(&factory, QORTopData(0, &journal), solid));
    fillet->SetMultiRibbonSafeMode(true);
    fillet->Append(&ribbon);
    fillet->Run();
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    EXPECT_FALSE(warning);
    EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
    EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &journal));
  }
}

// A pyramid, 40 wide and 30 high. Its sides meet the base at 56 degrees, and four edges meet at the tip. One ball rolls
// inside all of it, so what is left is a smaller pyramid, scaled by 1 - r / (radius of the inner sphere), with the ball
// at each of its points. By Steiner's formula that has the volume V + S r + r^2 / 2 * (length * turn of each edge) +
// 4/3 pi r^3.
TEST(FilletCorners, OfPyramidsAreThoseOfOneBall) {
  const double pi = std::acos(-1.), slope = std::hypot(30, 20), sloping = std::hypot(30, 20 * std::sqrt(2));
  const double volume = 40 * 40 * 30 / 3., area = 40 * 40 + 4 * 40 * slope / 2;
  const double turnAtBase = pi - std::atan2(30, 20), turnAtSlope = std::acos(20 * 20 / (slope * slope));
  const double bends = 4 * (40 * turnAtBase + sloping * turnAtSlope) / 2;
  for (const double r : {1., 4.}) {
    SCOPED_TRACE(r);
    OneRun run;
    QORBody* const pyramid =
        Shapes::Polyhedron(&run.factory, {{-20, -20, 0}, {20, -20, 0}, {20, 20, 0}, {-20, 20, 0}, {0, 0, 30}},
                           {{{0, 3, 2, 1}}, {{0, 1, 4}}, {{1, 2, 4}}, {{2, 3, 4}}, {{3, 0, 4}}});
    QORDynFilletRadius radius(r);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(pyramid->GetEdges(), radii, 0, {});
    auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, pyramid);
    fillet->Append(&ribbon);
    QORBody* const rounded = run.Result(fillet);
    const double scale = 1 - r / (3 * volume / area);
    EXPECT_NEAR(
        Measures::Volume(rounded),
        scale * scale * scale * volume + scale * scale * area * r + scale * bends * r * r + 4. / 3 * pi * r * r * r,
        1e-2);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({pyramid}, rounded, &run.journal));
  }
}

// The same for a wedge whose sharpest edge, of 32 degrees, has been rounded before: the other fillets end on that one,
// far beyond its border. A tip of less than a few cubes stays there. The size of the part makes no difference.
TEST(FilletCorners, OfWedgesLieFarBeyondTheirRoundedEdge) {
  const double pi = std::acos(-1.);
  for (const double size : {1., 25.}) {
    SCOPED_TRACE(size);
    const double r = size, length = 40 * size;
    const std::vector<QORMathPoint> points{
        {0, 0, 0}, {length, 0, 0}, {length, 0.508 * length, 0}, {length, 0, 1.332 * length}};
    const std::array<std::array<int, 3>, 4> faces{{{1, 2, 3}, {0, 2, 1}, {0, 1, 3}, {0, 3, 2}}};
    const auto normalOf = [&](const std::array<int, 3>& face) {
      return (points[face[1]] - points[face[0]]) ^ (points[face[2]] - points[face[0]]);
    };
    double area = 0, bends = 0;
    for (const auto& face : faces) area += normalOf(face).Norm() / 2;
    const double volume = 0.508 * 1.332 * length * length * length / 6;
    const std::array<std::array<int, 4>, 6> edges{
        {{0, 3, 2, 3}, {0, 1, 1, 2}, {0, 2, 1, 3}, {1, 2, 0, 1}, {2, 3, 0, 3}, {1, 3, 0, 2}}};  // ends, faces
    for (const auto& [from, to, one, other] : edges) {
      const QORMathVector first = normalOf(faces[one]), second = normalOf(faces[other]);
      bends += (points[to] - points[from]).Norm() * std::acos(first * second / first.Norm() / second.Norm()) / 2;
    }
    OneRun run;
    QORBody* body = Shapes::Polyhedron(&run.factory, points, {{{1, 2, 3}}, {{0, 2, 1}}, {{0, 1, 3}}, {{0, 3, 2}}});
    QORDynFilletRadius radius(r);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    for (const bool isFirst : {true, false}) {
      QORListPtrQOREdge open;
      for (size_t i = isFirst ? 0 : 1; i < (isFirst ? 1 : edges.size()); i++)
        open.Append(Shapes::EdgeAt(body, points[edges[i][0]] + (points[edges[i][1]] - points[edges[i][0]]) * 0.5));
      QORDynEdgeFilletRibbon ribbon(open, radii, 0, {});
      auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, body);
      fillet->Append(&ribbon);
      body = run.Result(fillet);
      ASSERT_TRUE(body);
      EXPECT_TRUE(Measures::IsValid(body));
    }
    const double scale = 1 - r / (3 * volume / area);
    const double left =
        scale * scale * scale * volume + scale * scale * area * r + scale * bends * r * r + 4. / 3 * pi * r * r * r;
    EXPECT_GT(Measures::Volume(body), left);
    EXPECT_LT(Measures::Volume(body), left + 3 * r * r * r);
  }
}

// A hexagonal bar with chamfers at both its ends, narrower than the ball is large. At each corner four edges meet: the
// ball comes round it once the long edge and that between the chamfers are round. One ball rolls inside all of it, so
// Steiner's formula tells the volume, as above, from the smaller bar in which the centre of the ball stays.
TEST(FilletCorners, OfBarsAreRoundAtBothEnds) {
  const double pi = std::acos(-1.), width = 10, length = 8, chamfer = 0.7, r = 1;
  std::vector<QORMathPoint> points;
  for (const auto& [height, across] :
       {std::pair{0., width - 2 * chamfer}, {chamfer, width}, {length - chamfer, width}, {length, width - 2 * chamfer}})
    for (int i = 0; i < 6; i++)
      points.emplace_back(across / std::sqrt(3) * std::cos(i * pi / 3), across / std::sqrt(3) * std::sin(i * pi / 3),
                          height);
  std::vector<std::vector<std::vector<int>>> faces{{{5, 4, 3, 2, 1, 0}}, {{18, 19, 20, 21, 22, 23}}};
  for (int ring : {0, 6, 12})
    for (int i = 0; i < 6; i++) {
      const int next = (i + 1) % 6;
      faces.push_back({{ring + i, ring + next, ring + 6 + next, ring + 6 + i}});
    }
  OneRun run;
  QORBody* const bar = Shapes::Polyhedron(&run.factory, points, faces);
  QORDynFilletRadius radius(r);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(bar->GetEdges(), radii, 0, {});
  auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, bar);
  fillet->Append(&ribbon);
  QORBody* const rounded = run.Result(fillet);

  const double a = width / 2 - r, c = chamfer - (2 - std::sqrt(2)) * r, t = a - c, h = length - 2 * r - 2 * c;
  const double side = 2 * a / std::sqrt(3), top = 2 * t / std::sqrt(3);
  const double volume = 2 * std::sqrt(3) * (a * a * h + 2 * (a * a * a - t * t * t) / 3);
  const double area = 6 * side * h + 4 * std::sqrt(3) * t * t + 6 * (side + top) * c * std::sqrt(2);
  const double bends =
      6 * h * pi / 3 + 12 * (side + top) * pi / 4 + 12 * c * std::sqrt(7. / 3) * std::acos(0.75);  // lengths by angles
  EXPECT_NEAR(Measures::Volume(rounded), volume + area * r + bends / 2 * r * r + 4 * pi / 3 * r * r * r, 1e-3);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({bar}, rounded, &run.journal));
}

namespace {

// The edges of a prism that stand, or those round its top.
QORListPtrQOREdge EdgesOf(QORBody* iPrism, bool iUpright, double iHeight) {
  QORListPtrQOREdge edges;
  for (QOREdge* edge : iPrism->GetEdges()) {
    QORCrvLimits limits;
    edge->GetLimits(limits);
    std::array<QORMathPoint, 3> points;
    for (int i : {0, 1, 2}) {
      QORCrvParam place;
      place.SetParam(i / 2., limits.GetLow(), limits.GetHigh());
      edge->GetCurve()->EvalPoint(place, points[size_t(i)]);
    }
    const auto isTop = [&](const QORMathPoint& point) { return std::abs(point[2] - iHeight) < 1e-6; };
    const auto isAbove = [&](const QORMathPoint& point) {
      return std::hypot(point[0] - points[0][0], point[1] - points[0][1]) < 1e-6;
    };
    if (iUpright ? std::all_of(points.begin(), points.end(), isAbove)
                 : std::all_of(points.begin(), points.end(), isTop))
      edges.Append(edge);
  }
  return edges;
}

}  // namespace

// Top first and uprights in a later run, or the other way round, make the same solid. The ball over the top takes away
// d = r - sqrt(r^2 - z^2) of the outline at each height z, and an outline with round corners has the area A - P d +
// pi d^2 then.
TEST(FilletCorners, AreTheSameWhateverIsRoundedFirst) {
  const double pi = std::acos(-1.), height = 20, r = 2;
  struct Outline {
    std::vector<QORMathPoint> points;
    double area, length;
    int ridges, notches;
  };
  for (const Outline& outline :
       {Outline{{{0, 0, 0}, {40, 0, 0}, {40, 30, 0}, {0, 30, 0}}, 1200, 140, 4, 0},
        Outline{{{0, 0, 0}, {60, 0, 0}, {60, 20, 0}, {25, 20, 0}, {25, 50, 0}, {0, 50, 0}}, 1950, 220, 5, 1}})
    for (const double upright : {2., 5.})
      for (const bool topFirst : {false, true}) {
        SCOPED_TRACE(testing::Message() << outline.ridges << " ridges of " << upright << ", top first: " << topFirst);
        OneRun run;
        QORBody* const prism = Shapes::Bar(&run.factory, outline.points, {0, 0, height});
        QORBody* solid = prism;
        for (const bool isTop : {topFirst, !topFirst}) {
          QORDynFilletRadius radius(isTop ? r : upright);
          QORListPtrQORDynFilletRadius radii;
          radii.Append(&radius);
          QORDynEdgeFilletRibbon ribbon(EdgesOf(solid, !isTop, height), radii, 1, {});
          auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, solid);
          fillet->Append(&ribbon);
          solid = run.Result(fillet);
        }
        const double area = outline.area - (outline.ridges - outline.notches) * (1 - pi / 4) * upright * upright;
        const double length = outline.length - (outline.ridges + outline.notches) * (2 - pi / 2) * upright;
        EXPECT_NEAR(Measures::Volume(solid),
                    area * height - length * r * r * (1 - pi / 4) + pi * r * r * r * (5. / 3 - pi / 2), 1e-2);
        EXPECT_TRUE(Measures::IsValid(solid));
        run.journal.Tass();
        EXPECT_TRUE(JournalIsComplete({prism}, solid, &run.journal));
      }
}

// The end of a round bar looks out of a ball. Where its rim, a ridge, ends on the ball, the notch between both begins:
// a patch between these that keeps to a fiftieth of the radius leaves corners wider than any other cell is.
TEST(FilletCorners, BetweenRidgesAndNotchesAreExact) {
  OneRun run;
  QORBody* const ball = Shapes::Sphere(&run.factory, 15);
  QORBody* const bar = Shapes::Cylinder(&run.factory, 10, 20, {9.34, 9.34, -25});
  QORBody* const solid = Shapes::Combined(&run.factory, kUnite, ball, bar);
  // Halfway between x and y: the rim of the bar, and the circle of radius 10 * sqrt(2) in which its end cuts the ball.
  const double onRim = 9.34 + 10 / std::sqrt(2), onBall = 10;
  QORListPtrQOREdge edges;
  for (const double place : {onRim, onBall}) edges.Append(Shapes::EdgeAt(solid, {place, place, -5}));
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, solid);
  fillet->Append(&ribbon);
  QORBody* const round = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(round));
  EXPECT_LE(round->GetTolerance(), 10 * QORResolution);
}
