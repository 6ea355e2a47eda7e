#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <vector>

#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/Combined.h"
#include "Support/FittedCurves.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"

// Faces that go on smoothly in each other change nothing about the ball that rolls on them.
namespace {

const double pi = std::acos(-1.);

// What a strip of radius 1 takes from a square edge for each unit of length, and how far behind the edge's sides.
const double spandrel = 1 - pi / 4, behind = (10 - 3 * pi) / (12 - 3 * pi);

using Faces = std::vector<std::vector<std::vector<int>>>;

// 20 x 10 x 10. A line leads inwards from the middle of its front edge, and parts in two after a length.
QORBody* BoxWithFork(QORGeoFactory* iFactory, double iLength) {
  return Shapes::Polyhedron(iFactory,
                            {{0, 0, 0},
                             {20, 0, 0},
                             {20, 10, 0},
                             {0, 10, 0},
                             {0, 0, 10},
                             {20, 0, 10},
                             {20, 10, 10},
                             {0, 10, 10},
                             {10, 0, 10},
                             {10, iLength, 10},
                             {5, 10, 10},
                             {15, 10, 10}},
                            Faces{{{0, 3, 2, 1}},
                                  {{0, 1, 5, 8, 4}},
                                  {{1, 2, 6, 5}},
                                  {{2, 3, 7, 10, 11, 6}},
                                  {{0, 4, 7, 3}},
                                  {{4, 8, 9, 10, 7}},
                                  {{8, 5, 6, 11, 9}},
                                  {{9, 11, 10}}});
}

// 20 x 20 x 11 with a bay so long, 8 wide and 9 deep, whose ground is half a cylinder. Its end walls lie there in
// parts, for it was cut out in two steps.
QORBody* BlockWithBay(QORGeoFactory* iFactory, double iLength) {
  QORBody* const roll = Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, 4, iLength), {}, {0, 1, 0}, pi / 2);
  QORBody* block = Shapes::Box(iFactory, 20, 20, 11, {-3, -10, -6});
  for (QORBody* const tool : {Shapes::Box(iFactory, iLength, 8, 10, {0, -4, 0}), roll}) {
    const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(iFactory, QORTopData(), 3, block, tool));
    cut->Run();
    block = cut->GetResult();
  }
  return block;
}

// 20 x 20 x 10 with a pocket in the middle of its top, 10 long, 5 deep and so wide. A line across the top cuts off one
// corner, this far from that of the pocket on both sides.
QORBody* PocketWithLine(QORGeoFactory* iFactory, double iWidth, double iLength) {
  const double side = iWidth / 2, on = side - iLength;
  return Shapes::Polyhedron(
      iFactory, {{-10, -10, 0},  {10, -10, 0},     {10, 10, 0},       {-10, 10, 0},   {-10, -10, 10},
                 {10, -10, 10},  {10, 10, 10},     {-10, 10, 10},     {-5, -side, 5}, {5, -side, 5},
                 {5, side, 5},   {-5, side, 5},    {-5, -side, 10},   {5, -side, 10}, {5, side, 10},
                 {-5, side, 10}, {10, 5 - on, 10}, {on - 5, -10, 10}, {5, -on, 10},   {5 - iLength, -side, 10}},
      Faces{{{0, 3, 2, 1}},
            {{8, 9, 10, 11}},
            {{0, 1, 5, 17, 4}},
            {{1, 2, 6, 16, 5}},
            {{2, 3, 7, 6}},
            {{3, 0, 4, 7}},
            {{8, 12, 19, 13, 9}},
            {{9, 13, 18, 14, 10}},
            {{10, 14, 15, 11}},
            {{11, 15, 12, 8}},
            {{17, 5, 16, 18, 13, 19}},
            {{4, 17, 19, 12, 15, 14, 18, 16, 6, 7}}});
}

// 20 x 20 x 10 with a pin of radius 3, 5 high. A flat ring so wide runs round its foot, level with the top.
QORBody* PinOnPad(QORGeoFactory* iFactory, double iWidth) {
  QORBody* block = Shapes::Box(iFactory, 20, 20, 10, {-10, -10, 0});
  const auto combine = [&](int kind, QORBody* tool) {
    const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(iFactory, QORTopData(), kind, block, tool));
    both->Run();
    block = both->GetResult();
  };
  combine(3, Shapes::Cylinder(iFactory, 3 + iWidth, 10));
  combine(1, Shapes::Cylinder(iFactory, 3 + iWidth, 10));
  combine(1, Shapes::Cylinder(iFactory, 3, 10, {0, 0, 5}));
  return block;
}

QORBody* PinOnDrawnPad(QORGeoFactory* iFactory, double iWidth) {
  return Shapes::WithDrawnPlanes(iFactory, PinOnPad(iFactory, iWidth));
}

QORBody* WidePocket(QORGeoFactory* iFactory, double iLength) { return PocketWithLine(iFactory, 10, iLength); }
QORBody* Slot(QORGeoFactory* iFactory, double iLength) { return PocketWithLine(iFactory, 1.8, iLength); }

struct Case {
  const char* name;
  QORBody* (*make)(QORGeoFactory*, double);
  double length;
  std::vector<QORMathPoint> edges;
  double volume;
  bool isWhole = true;  // all edges get their fillet
};

class FilletSeams : public testing::TestWithParam<Case> {};

TEST_P(FilletSeams, MakeNoDifference) {
  QORGeoFactory factory;
  QORBody* const solid = GetParam().make(&factory, GetParam().length);
  QORVUXJournalList journal(0);
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : GetParam().edges) edges.Append(Shapes::EdgeAt(solid, point));
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(&factory, QORTopData(nullptr, &journal), solid));
  fillet->SetMultiRibbonSafeMode(true);
  fillet->Append(&ribbon);
  fillet->Run();
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_EQ(!std::unique_ptr<QORTopOpInError>(fillet->GetWarning()), GetParam().isWhole);
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), GetParam().volume, 1e-6 * GetParam().volume);
  EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &journal));
  for (QORFace* face : solid->GetFaces()) {  // none is lost, be it a part of another now
    QORListPtrQORGeometry images;
    journal.FindLasts(face, images);
    EXPECT_TRUE(images.Size() > 0 || face->IsIn(fillet->GetResult()));
  }
}

const std::vector<QORMathPoint> front{{5, 0, 10}, {15, 0, 10}};
const double shortened = 2000 - 20 * spandrel;

// All upright edges of a pocket and its rim.
std::vector<QORMathPoint> PocketEdges(double side) {
  return {{-5, -side, 7}, {5, -side, 7},  {5, side, 7},       {-5, side, 7},      {0, side, 10},
          {-5, 0, 10},    {0, -side, 10}, {5, side - .1, 10}, {5, .1 - side, 10}, {4.9, -side, 10}};
}
// What a strip takes round a corner: if that is round, it turns about an axis 1 before both sides; else two strips meet
// there, and take what neither of them leaves.
const double atRound = pi / 2 * (1 + behind) * spandrel, atSharp = 2 * behind * spandrel;
const double pocket = 4000 - 5 * (100 - 4 * spandrel) - 4 * 8 * spandrel - 4 * atRound;
// Each of its ends has room for one round corner.
const double slot = 4000 - 5 * (18 - 2 * spandrel) - (2 * 11.8 - 4) * spandrel - 2 * atRound - 2 * atSharp;

// All edges of the bay.
const std::vector<QORMathPoint> bayEdges{{0, -4, 2},   {0, 4, 2},   {0, -3, -3}, {0, 3, -3}, {14, -4, 2}, {14, 4, 2},
                                         {14, -3, -3}, {14, 3, -3}, {7, -4, 5},  {7, 4, 5},  {0, 0, 5},   {14, 0, 5}};
const double ends = 2 * (10 + pi * (4 - behind)) * spandrel;
const double pin = 4000 + 45 * pi + 2 * pi * (3 + behind) * spandrel;
const double bay = 4400 - 14 * (40 + 8 * pi) + ends - 2 * (12 + 6) * spandrel - 4 * atRound;

INSTANTIATE_TEST_SUITE_P(, FilletSeams,
                         testing::Values(Case{"ForkUnderTheBall", BoxWithFork, 0.5, front, shortened},
                                         Case{"ForkBeyondTheBall", BoxWithFork, 1.5, front, shortened},
                                         Case{"InParts", BlockWithBay, 14, bayEdges, bay},
                                         Case{"RoundAPin", PinOnPad, 0.7, {{0, 3, 10}, {0, -3, 10}}, pin},
                                         Case{"OnDrawnFaces", PinOnDrawnPad, 0.7, {{0, 3, 10}, {0, -3, 10}}, pin},
                                         // The strip in the corner closes over both ends of the line, and the ball on
                                         // the rim meets it before it comes to the corner.
                                         Case{"AtACorner", WidePocket, 0.7, PocketEdges(5), pocket},
                                         Case{"BesideACorner", WidePocket, 1.2, PocketEdges(5), pocket},
                                         Case{"AtACornerOfASlot", Slot, 0.7, PocketEdges(.9), slot, false},
                                         Case{"BesideACornerOfASlot", Slot, 1.2, PocketEdges(.9), slot, false}),
                         [](const auto& info) { return std::string(info.param.name); });

// Two bars of radius 1.6 leave a plate from one point, along the diagonals of cubes. Their flat ends stick out a
// little, so that a patch closes that corner. In the notch between the bars lies a ball of radius 0.5: at the top it is
// as far from both axes as both radii, which is sqrt(2 / 3) of its height and of its way to the side. Where the bars
// have their seams makes no difference.
TEST(Fillet, SeamsBesideAPatchMakeNoDifference) {
  for (const double seam : {0., pi / 2}) {
    SCOPED_TRACE(seam);
    QORGeoFactory factory;
    QORBody* node = Shapes::Box(&factory, 50, 30, 3, {-25, -8, -2});
    for (const double side : {1., -1.}) {
      QORBody* const upright =
          Shapes::Moved(&factory, Shapes::Cylinder(&factory, 1.6, 25), {}, {0, 0, 1}, side > 0 ? seam : pi - seam);
      const std::unique_ptr<QORTopOperator> join(
          QORPGMCreateDynBoolean(&factory, QORTopData(), 1, node,
                                 Shapes::Moved(&factory, upright, {}, {-1, side, 0}, std::acos(1 / std::sqrt(3)))));
      join->Run();
      node = join->GetResult();
    }
    QORDynFilletRadius radius(0.5);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(node->GetEdges(), radii, 0, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), node));
    fillet->SetMultiRibbonSafeMode(true);
    fillet->Append(&ribbon);
    fillet->Run();
    ASSERT_TRUE(fillet->GetResult());
    EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));  // no edge is left
    EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
    const double high = (1.6 + 0.5) * std::sqrt(1.5) - 0.5 / std::sqrt(2);
    EXPECT_NEAR(Measures::Distance(fillet->GetResult(), {0, high, high}), 0, 1e-4);
  }
}

}  // namespace

// 20 x 20 x 10 with a flush pad in its top, which begins as far from an edge as a ball of radius 2 touches. The strip
// cannot tell on which side of the border of the pad it ends: it had been refused.
TEST(Fillet, MayEndAlongTheBorderOfAFlushPad) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* const box =
      Shapes::Combined(&factory, 1, Shapes::Box(&factory, 20, 20, 10), Shapes::Box(&factory, 5, 10, 5, {2, 5, 5}));
  QORCell* const border = Shapes::EdgeAt(box, {2, 10, 10});
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {0, 10, 10}));
  QORDynFilletRadius radius(2);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(&factory, QORTopData(nullptr, &journal), box));
  fillet->Append(&ribbon);
  fillet->Run();
  QORBody* const round = fillet->GetResult();
  EXPECT_NEAR(Measures::Volume(round), 4000 - 20 * 4 * spandrel, 1e-6);
  EXPECT_TRUE(JournalIsComplete({box}, round, &journal));
  QORListPtrQORGeometry images;
  journal.FindLasts(border, images);
  ASSERT_EQ(images.Size(), 1);
  EXPECT_EQ(images[1], Shapes::EdgeAt(round, {2, 10, 10}));
}
