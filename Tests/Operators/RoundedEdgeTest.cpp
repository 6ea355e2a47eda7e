// Sharp edges rounded step by step: a parallel on each side, a blend between them, the skin cut along both and joined.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Blend.h"
#include "Operators/Domains.h"
#include "Operators/Parallel.h"
#include "Operators/Split.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// The skin with the chain replaced by a blend that leaves both sides at this distance from it.
QORBody* Rounded(QORGeoFactory* iFactory, QORBody* iSkin, QORBody* iChain, double iDistance) {
  QORTopData data;
  QORLaw* law = iFactory->CreateConstantLaw(iDistance);
  QORBody *rails[2], *kept[2];
  for (int k : {0, 1}) {
    std::unique_ptr<QORDistanceTool> distance(QORCreateTopEuclidianDistanceTool(iFactory, data, k ? -1 : 1, law));
    std::unique_ptr<QORExtrapolParallelTool> tool(CreateExtrapolParallelTool(iFactory, data, distance.get(), iSkin, 1));
    std::unique_ptr<QORTopParallel> parallel(QORCreateTopParallel(tool.get(), iChain));
    parallel->Run();
    rails[k] = parallel->GetResult();
    if (!rails[k]) return nullptr;
  }
  std::unique_ptr<QORTopBlend> blend(QORCreateTopBlend(iFactory, data, rails[0], rails[1], iSkin, iSkin));
  blend->SetMode(1);
  for (int k : {0, 1}) {
    blend->SetBorderMode(k + 1, 1, 1);
    blend->SetSupportSide(k + 1, k ? -1 : 1);
  }
  blend->Run();
  for (int k : {0, 1}) {  // what lies left of the left rail and right of the right one
    std::unique_ptr<QORHybSplit> split(QORCreateTopSplitShell(iFactory, data, iSkin, rails[k], k ? 4 : 1, 1));
    split->Run();
    kept[k] = split->GetResult();
  }
  QORListPtrQORBody parts;
  for (QORBody* part : {kept[0], blend->GetResult(), kept[1]}) {
    if (!part) return nullptr;
    parts.Append(part);
  }
  std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(iFactory, data, parts));
  assemble->Run();
  return assemble->GetResult();
}

}  // namespace

TEST(RoundedEdge, TwoSheetsAtARightAngle) {
  // 10 wide each, 20 along their common edge. Rounded with 2: planes of 8 · 20, a quarter cylinder between them.
  QORGeoFactory factory;
  QORBody* flat = Shapes::Sheet(&factory, {0, 0, 0}, {20, 0, 0}, {0, 10, 0});
  QORBody* upright = Shapes::Sheet(&factory, {0, 0, 10}, {20, 0, 0}, {0, 0, -10});
  QORListPtrQORBody sheets;
  sheets.Append(flat);
  sheets.Append(upright);
  std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(&factory, QORTopData(), sheets));
  assemble->Run();
  QORBody* corner = assemble->GetResult();
  QORBody* rounded = Rounded(&factory, corner, Shapes::WireOf(corner, {{10, 0, 0}}), 2);
  ASSERT_TRUE(rounded);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_NEAR(Measures::Area(rounded), 2 * 160 + M_PI / 2 * 2 * 20, 1e-4);
  EXPECT_EQ(rounded->GetNbDomains(), 1);
}

TEST(RoundedEdge, TheRimOfACylinder) {
  // Radius 5, height 10, rounded with 2: a disc of radius 3, a wall 8 high, and between them a quarter of a torus,
  // whose area is 2π · 2 · (3 · π/2 + 2).
  QORGeoFactory factory;
  QORBody* cylinder = Shapes::Cylinder(&factory, 5, 10);
  QORListPtrQORCell all, faces;
  cylinder->GetCells(2, all);
  for (QORCell* face : all)
    if (face != Shapes::FaceAt(cylinder, {0, 0, 0})) faces.Append(face);
  std::unique_ptr<QORExtractCellsOpe> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), cylinder, faces));
  extract->Run();
  QORBody* cup = extract->GetResult();
  std::vector<QORMathPoint> places;
  for (double angle = 1; angle < 7; angle += M_PI) places.push_back({5 * cos(angle), 5 * sin(angle), 10});
  if (Shapes::EdgeAt(cup, places[0]) == Shapes::EdgeAt(cup, places[1])) places.pop_back();
  QORBody* rounded = Rounded(&factory, cup, Shapes::WireOf(cup, places), 2);
  ASSERT_TRUE(rounded);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_NEAR(Measures::Area(rounded), M_PI * 9 + 2 * M_PI * 5 * 8 + 2 * M_PI * 2 * (3 * M_PI / 2 + 2), 1e-3);
}
