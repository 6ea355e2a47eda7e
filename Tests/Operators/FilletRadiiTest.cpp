#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <ctime>
#include <memory>

#include "Geometry/Surfaces.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

// The volume that the fillet takes from a body with these edges, each by a ribbon of its own.
static double TakenFrom(OneRun& ioRun, QORBody* iBody, const std::vector<std::pair<QORMathPoint, double>>& iEdges,
                        double iSmallest = QORMathInfinite) {
  std::vector<QORDynFilletRadius> radii;
  for (const auto& [place, radius] : iEdges) radii.emplace_back(radius);
  std::vector<std::unique_ptr<QORDynEdgeFilletRibbon>> ribbons;
  auto* const fillet = QORCreateDynAdvancedFillet(&ioRun.factory, ioRun.data, iBody);
  for (size_t i = 0; i < iEdges.size(); i++) {
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(iBody, iEdges[i].first));
    QORListPtrQORDynFilletRadius own;
    own.Append(&radii[i]);
    ribbons.push_back(std::make_unique<QORDynEdgeFilletRibbon>(edges, own, 0, QORListPtrQOREdge()));
    ribbons.back()->SetSmallestRadius(iSmallest);
    fillet->Append(ribbons.back().get());
  }
  QORBody* const rounded = ioRun.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({iBody}, rounded, &ioRun.journal));
  return Measures::Volume(iBody) - Measures::Volume(rounded);
}

// A strip takes (1 - pi/4) r^2 from a square edge, for each unit of length.
static const double kStrip = 1 - std::acos(-1.) / 4;
// Where it passes from a radius to another, that is a + (b - a) q with q = 6 t^5 - 15 t^4 + 10 t^3 for t from 0 to 1.
// The mean of q is 1/2, that of its square 181/462.
static double MeanSquare(double a, double b) { return a * a + a * (b - a) + (b - a) * (b - a) * 181 / 462; }

// Two edges of 10 go on in each other, one rounded by 2, the other by 1. The strip passes from one to the other within
// the edge of the smaller radius, on a quarter of its length.
TEST(FilletRadii, PassIntoEachOther) {
  for (const bool isSwapped : {false, true}) {
    SCOPED_TRACE(isSwapped);
    OneRun run;
    const double taken = TakenFrom(run, Shapes::SplitBar(&run.factory),
                                   {{{5, 0, 0}, isSwapped ? 1. : 2.}, {{15, 0, 0}, isSwapped ? 2. : 1.}});
    EXPECT_NEAR(taken, kStrip * (10 * 4 + 2.5 * MeanSquare(2, 1) + 7.5), 1e-5);
  }
}

// The long edge in the middle has the smaller radius beside one neighbour, the larger one beside the other. These are
// too short for a change, which is four times as long as the radii differ: both changes lie in the long edge.
TEST(FilletRadii, ChangeWhereThereIsRoom) {
  OneRun run;
  QORBody* const bar =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {1, 0, 0}, {19, 0, 0}, {19.8, 0, 0}, {19.8, 5, 0}, {0, 5, 0}}, {0, 0, 5});
  const double taken = TakenFrom(run, bar, {{{0.5, 0, 0}, 1}, {{10, 0, 0}, 0.5}, {{19.4, 0, 0}, 0.25}});
  const double inLong = 2 * MeanSquare(1, 0.5) + 15 * 0.25 + 1 * MeanSquare(0.5, 0.25);
  EXPECT_NEAR(taken, kStrip * (1 * 1 + inLong + 0.8 * 0.0625), 1e-5);
}

// A face 3 wide has room for 2 on one side and 0.5 on the other, though half of it is less than 2. For twice 2, on the
// face below, it has not: each gets half.
TEST(FilletRadii, WhatOneDoesNotNeedIsLeftToTheOther) {
  OneRun run;
  const double taken = TakenFrom(run, Shapes::Box(&run.factory, 20, 3, 5),
                                 {{{10, 0, 5}, 2}, {{10, 3, 5}, 0.5}, {{10, 0, 0}, 2}, {{10, 3, 0}, 2}}, 0.1);
  EXPECT_NEAR(taken, 20 * kStrip * (4 + 0.25 + 2 * 2.25), 0.1);
}

// Strips of 1 along x and y, of 0.4 along z, go round each end of a box as one ring. In a mirror it begins elsewhere.
TEST(FilletRadii, ChangeOnARingWhereverItBegins) {
  std::array<double, 2> taken;
  for (const bool isMirrored : {false, true}) {
    OneRun run;
    const double y = isMirrored ? 14 : 12, z = isMirrored ? 12 : 14;
    std::vector<std::pair<QORMathPoint, double>> edges;
    for (const double one : {0., 1.})
      for (const double other : {0., 1.}) {
        edges.push_back({{5, one * y, other * z}, 1});
        edges.push_back({{one * 10, y / 2, other * z}, isMirrored ? 0.4 : 1});
        edges.push_back({{one * 10, other * y, z / 2}, isMirrored ? 1 : 0.4});
      }
    taken[isMirrored] = TakenFrom(run, Shapes::Box(&run.factory, 10, y, z), edges);
  }
  EXPECT_NEAR(taken[0], taken[1], 1e-3);
}

// The strip between both tells its radius at each place: a mean one half-way, those beside it at its ends.
TEST(FilletRadii, TellHowTheyChange) {
  OneRun run;
  TakenFrom(run, Shapes::SplitBar(&run.factory), {{{5, 0, 0}, 2}, {{15, 0, 0}, 1}});
  std::vector<double> found;
  for (QORFace* face : run.operation->GetResult()->GetFaces()) {
    const auto* const strip = dynamic_cast<QORFilletSurface*>(face->GetSurface());
    if (!strip || strip->IsConstant()) continue;
    found.push_back(strip->GetRadius());
    QORListPtrQORCell corners;
    face->GetCells(0, corners);
    for (QORCell* corner : corners) {
      QORMathPoint point;
      QORSurParam place;
      corner->CastToVertex()->GetMathPoint(point);
      face->GetSurface()->GetParamOf(point, place);
      EXPECT_NEAR(strip->GetRadius(place), point[0] < 11 ? 2 : 1, 1e-3) << point[0];
    }
  }
  ASSERT_EQ(found.size(), 1u);
  EXPECT_NEAR(found[0], 1.5, 1e-3);
}

// Triangles as fine as a tenth of this radius are a hundred times finer than anything that counts: those of a torus
// beside the strip took minutes.
TEST(FilletRadii, AsSmallAsTheResolutionTakeNoTime) {
  OneRun run;
  constexpr int kCut = 3;
  QORBody* const ring =
      run.Result(QORPGMCreateDynBoolean(&run.factory, QORTopData(), kCut, Shapes::Torus(&run.factory, 20, 8),
                                        Shapes::Box(&run.factory, 60, 12, 60, {0, -6, 0})));
  const std::clock_t start = std::clock();
  TakenFrom(run, ring, {{{18, -6, 0}, 0.002}});
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 10);
}
