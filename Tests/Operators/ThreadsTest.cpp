// Operators in several threads on one body.
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "Operators/Fillet.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

// One run alone sets the expected numbers of vertices, edges and faces; then 6 threads do 60 runs
// each, 360 in all, on the same body and factory. Only these numbers are compared, not positions.
TEST(Threads, FilletsComeOutAsAlone) {
  // The edge of a step that ends at its wall.
  QORGeoFactory factory;
  QORBody* step =
      Shapes::Bar(&factory, {{0, 0, 0}, {0, 50, 0}, {0, 50, 10}, {0, 20, 10}, {0, 20, 30}, {0, 0, 30}}, {50, 0, 0});
  const auto round = [&] {
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(step, {50, 35, 10}));
    // Radius and ribbon are handed on by address, so they are declared before the fillet and
    // outlive it.
    QORDynFilletRadius radius(0.3);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
    const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, QORTopData(), step));
    fillet->Append(&ribbon);
    fillet->Run();
    std::vector<int> counts;
    for (int dimension : {0, 1, 2}) {
      QORListPtrQORCell cells;
      fillet->GetResult()->GetCells(dimension, cells);
      counts.push_back(cells.Size());
    }
    return counts;
  };
  const std::vector<int> alone = round();
  // The threads add to this at the same time, so it is atomic; a run that differs adds 1.
  std::atomic<int> others = 0;
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 6; thread++)
    threads.emplace_back([&] {
      for (int run = 0; run < 60; run++) others += round() != alone;
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(others, 0);
}
