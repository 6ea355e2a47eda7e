#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"

// What lies at the end of an edge cuts its fillet off.
namespace {

const double spandrel = 1 - std::acos(-1.) / 4;  // what a ball of radius 1 takes from a square edge, by length

// Rounds the edges with radius 1.
void ExpectRound(QORBody* body, const QORListPtrQOREdge& edges, double volume, double play = 1e-5) {
  QORVUXJournalList journal(0);
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(body->GetFactory(), QORTopData(nullptr, &journal), body));
  fillet->Append(&ribbon);
  fillet->Run();  // throws where an edge stays sharp
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_NEAR(Measures::Volume(fillet->GetResult()), volume, play);
  EXPECT_TRUE(JournalIsComplete({body}, fillet->GetResult(), &journal));
}

// The fillet runs on to the far sides of the post, and the edges below these grow by its radius. They have other points
// where their places on the top are.
TEST(FilletEnds, EdgesMayRunUnevenlyOnTheirFaces) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::BoxWithUnevenTop(&factory);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box, {5, 4, 10}));
  ExpectRound(box, edges, 1008 + 2 * spandrel);
}

// Nothing lies across the end of the edge: a flat wall stands there, just where the top and the side are parted.
TEST(FilletEnds, AWallMayStandOnAnEdge) {
  QORGeoFactory factory;
  QORBody* const bar = Shapes::SplitBar(&factory);
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(bar, {5, 0, 10}));
  ExpectRound(bar, edges, 2000 - 10 * spandrel);
}

// A step in a plate slopes, and is lower than the radius at one side. The edges there run out along the ends of the
// strips beside them, for no face lies across.
TEST(FilletEnds, StripsRunOnAlongTheEndsOfOthers) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Polyhedron(&factory,
                                            {{0, 0, 0},
                                             {20, 0, 0},
                                             {20, 20, 0},
                                             {0, 20, 0},
                                             {0, 20, 10},
                                             {20, 20, 10},
                                             {20, 8, 10},
                                             {0, 8, 10},
                                             {0, 8, 9.75},
                                             {0, 0, 9.75},
                                             {20, 0, 4.75},
                                             {20, 8, 4.75}},
                                            {{{0, 3, 2, 1}},
                                             {{3, 4, 5, 2}},
                                             {{7, 6, 5, 4}},
                                             {{8, 11, 6, 7}},
                                             {{9, 10, 11, 8}},
                                             {{0, 1, 10, 9}},
                                             {{0, 9, 8, 7, 4, 3}},
                                             {{1, 2, 5, 6, 11, 10}}});
  QORListPtrQOREdge edges;
  QORListPtrQORCell cells;
  plate->GetCells(1, cells);
  for (QORCell* cell : cells) edges.Append(cell->CastToEdge());
  ASSERT_EQ(edges.Size(), 18);
  // Ridges of 220 in all and a notch of 20; in each of the 12 corners up to a fifth of a cube is counted twice.
  ExpectRound(plate, edges, 3560 - 200 * spandrel, 2.4);
}

}  // namespace
