#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <vector>

#include "Operators/Fillet.h"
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

// 20 x 20 x 10 round a hole of 10 x 10. A line across its top cuts off one corner, this far from that of the hole on
// both sides.
QORBody* FrameWithLine(QORGeoFactory* iFactory, double iLength) {
  const double on = 5 - iLength;
  return Shapes::Polyhedron(
      iFactory,
      {{-10, -10, 0}, {10, -10, 0}, {10, 10, 0},        {-10, 10, 0},       {-10, -10, 10}, {10, -10, 10}, {10, 10, 10},
       {-10, 10, 10}, {-5, -5, 0},  {5, -5, 0},         {5, 5, 0},          {-5, 5, 0},     {-5, -5, 10},  {5, -5, 10},
       {5, 5, 10},    {-5, 5, 10},  {10, -iLength, 10}, {-iLength, 10, 10}, {5, on, 10},    {on, 5, 10}},
      Faces{{{0, 3, 2, 1}, {8, 9, 10, 11}},
            {{0, 1, 5, 4}},
            {{1, 2, 6, 16, 5}},
            {{2, 3, 7, 17, 6}},
            {{3, 0, 4, 7}},
            {{8, 12, 13, 9}},
            {{9, 13, 18, 14, 10}},
            {{10, 14, 19, 15, 11}},
            {{11, 15, 12, 8}},
            {{16, 6, 17, 19, 14, 18}},
            {{4, 5, 16, 18, 13, 12, 15, 19, 17, 7}}});
}

struct Case {
  const char* name;
  QORBody* (*make)(QORGeoFactory*, double);
  double length;
  std::vector<QORMathPoint> edges;
  double volume;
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
  fillet->Append(&ribbon);
  fillet->Run();
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), GetParam().volume, 1e-6 * GetParam().volume);
  EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &journal));
}

const std::vector<QORMathPoint> front{{5, 0, 10}, {15, 0, 10}};
const double shortened = 2000 - 20 * spandrel;

// All upright edges of the hole and its upper rim. In its corners the strip turns about an axis 1 before both sides.
const std::vector<QORMathPoint> hole{{-5, -5, 5}, {5, -5, 5}, {5, 5, 5},  {-5, 5, 5},   {0, -5, 10},
                                     {-5, 0, 10}, {5, 0, 10}, {0, 5, 10}, {4.9, 5, 10}, {5, 4.9, 10}};
const double rounded = 10 * (400 - 100 + 4 - pi) - spandrel * (4 * 8 + 2 * pi * (1 + behind));

INSTANTIATE_TEST_SUITE_P(, FilletSeams,
                         testing::Values(Case{"ForkUnderTheBall", BoxWithFork, 0.5, front, shortened},
                                         Case{"ForkBeyondTheBall", BoxWithFork, 1.5, front, shortened},
                                         // The strip in the corner closes over both ends of the line, and the ball
                                         // round the hole meets it before it comes to the corner.
                                         Case{"LineAtACorner", FrameWithLine, 0.7, hole, rounded},
                                         Case{"LineBesideACorner", FrameWithLine, 1.2, hole, rounded}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
