// What a preview shows, beside what the draft then does.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#include "Base/Progress.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Draft.h"
#include "Operators/Fillet.h"
#include "Operators/Measure.h"
#include "QORAutoBaseScan.h"
#include "QORTopAutoDraft.h"
#include "Support/CountBodies.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

struct Shown {
  double length = 0, onEdges = 0;  // of lines up to a kind; those that are edges of the drafted part
};

Shown Compare(OneRun& ioRun, QORBody* iPart, const QORMathDirection& iPulling, double iDegrees = 5,
              int iLastKind = QORDraftLine::Reflect, QORTopAutoDraft::QORAutoDraftMode iMode = QORTopAutoDraft::Add) {
  const auto create = [&] {
    return QORCreateTopAutoDraft(&ioRun.factory, &ioRun.data, iPart, iDegrees, iPulling, iMode);
  };
  QORListPtrQORCell cells;
  ioRun.Result(create())->GetCells(1, cells);
  QORListPtrQORGeometry edges;
  for (QORCell* edge : cells) edges.Append(edge);
  QORDistancePointBody distance(&ioRun.factory, QORTopData(), edges);
  const std::unique_ptr<QORTopAutoDraft> preview(create());
  preview->SetPreviewOnly(1);
  preview->Run();
  QORListPtrQORAutoBaseScan scans;
  preview->GetPreviewScans(scans);
  Shown shown;
  for (QORAutoBaseScan* scan : scans) {
    for (int row = 1; scan->GetType() <= iLastKind && row <= scan->GetNumberOfScans(); row++) {
      QORMathPoint last, point;
      QORMathVector normal;
      for (int i = 1; i <= scan->GetNumberOfPointsInScan(row); i++, last = point) {
        scan->GetPoint(row, i, point, normal);
        if (i == 1) continue;
        distance.SetPoint(last + (point - last) * .5);
        distance.Run();
        shown.length += (point - last).Norm();
        if (std::abs(distance.GetDistance()) < .015) shown.onEdges += (point - last).Norm();
      }
    }
    delete scan;
  }
  return shown;
}

QORBody* Combined(OneRun& ioRun, int iKind, QORBody* iOne, QORBody* iOther) {
  const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(&ioRun.factory, QORTopData(), iKind, iOne, iOther));
  both->Run();
  return both->GetResult();
}

}  // namespace

// Its ends hang from the upper halves of their rims, wherever the edges of these begin. Where a rim is steeper than the
// inclined end it cannot hold that. Nothing lies below its sides that could catch inclined ones.
TEST(DraftPreview, OfALyingRodShowsHalfOfEachRim) {
  for (const QORMathDirection& pulling : {QORMathDirection(1, 0, 0), QORMathDirection(0, 1, 0)}) {
    OneRun run;
    const Shown shown = Compare(run, Shapes::Cylinder(&run.factory, 5, 20), pulling);
    EXPECT_GT(shown.length, 2 * 5 * (M_PI - 2 * 5 * M_PI / 180));
    EXPECT_LT(shown.length, 2 * 5 * M_PI);
    EXPECT_NEAR(shown.onEdges, shown.length, 1e-6);
  }
}

// Its round runs out to a point. Some walls can only hang beside that, and which of them do depends on the way. Round
// the neutral face of 40, 30 or 20 by another of these, and round where its walls end, all lines are edges of the
// draft.
TEST(DraftPreview, OfABoxWhoseRoundRunsOut) {
  const double sides[] = {40, 30, 20};
  for (const auto mode : {QORTopAutoDraft::Add, QORTopAutoDraft::Remove})
    for (const int axis : {0, 1, 2})
      for (const int sense : {1, -1}) {
        SCOPED_TRACE(std::to_string(mode) + ", axis " + std::to_string(sense * (axis + 1)));
        OneRun run;
        const QORMathDirection pulling(sense * (axis == 0), sense * (axis == 1), sense * (axis == 2));
        const Shown shown =
            Compare(run, Shapes::BoxWithGrowingRound(&run.factory), pulling, 5, QORDraftLine::Landing, mode);
        EXPECT_GT(shown.length, 1.5 * 2 * (40 + 30 + 20 - sides[axis]));
        EXPECT_NEAR(shown.onEdges, shown.length, 1e-6);
      }
}

// Cut flat below its middle the rod has a foot, on which inclined sides land: these hang from the two lines where the
// round is steep enough. The rims end there, 5 degrees above the middle.
TEST(DraftPreview, OfARodWithAFootShowsItsSides) {
  OneRun run;
  QORBody* const rod =
      Combined(run, 3, Shapes::Cylinder(&run.factory, 5, 20), Shapes::Box(&run.factory, 10, 20, 40, {-13, -10, -10}));
  const Shown shown = Compare(run, rod, QORMathDirection(1, 0, 0));
  EXPECT_NEAR(shown.length, 2 * 5 * (M_PI - 2 * 5 * M_PI / 180) + 2 * 20, .1);
  EXPECT_NEAR(shown.onEdges, shown.length, 1e-6);
}

// The head of a lying screw, with a chamfered hexagon in it. Were its front to meet the chamfer anew, their border
// would run across the sides of the hexagon: the draft finds that out from its faces, the preview without them.
TEST(DraftPreview, ForeseesBordersThatWouldCross) {
  OneRun run;
  std::vector<QORMathPoint> hexagon;
  for (int i = 0; i < 6; i++) hexagon.push_back({4 * std::cos(i * M_PI / 3), 4 * std::sin(i * M_PI / 3), 15});
  QORBody* head = Shapes::Cylinder(&run.factory, 8, 20);
  head = Combined(run, 3, head, Shapes::Bar(&run.factory, hexagon, {0, 0, 6}));
  head = Combined(run, 3, head, Shapes::Cone(&run.factory, 3, 5, 2, {0, 0, 19}));
  const Shown shown = Compare(run, head, QORMathDirection(0, 1, 0));
  EXPECT_GT(shown.length, 2 * 8 * M_PI);
  EXPECT_NEAR(shown.onEdges, shown.length, .03 * shown.length);
}

// Bar and post of a tee can turn only where columns between them are cut out.
TEST(DraftPreview, ShowsWallsBetweenColumns) {
  OneRun run;
  const Shown shown = Compare(run, Shapes::Tee(&run.factory), QORMathDirection(0, 0, 1), 3, QORDraftLine::Landing);
  EXPECT_GT(shown.length, 0);
  EXPECT_NEAR(shown.onEdges, shown.length, 1e-6);
}

// The surface of a chamfer below a wall goes on from that of the wall: there is no line between them.
TEST(DraftPreview, ShowsNoLineBetweenAWallAndWhatLeansBelowIt) {
  OneRun run;
  QORBody* const block =
      Shapes::Bar(&run.factory, {{0, 0, 10}, {0, 0, 0}, {3, 0, -5}, {17, 0, -5}, {20, 0, 0}, {20, 0, 10}}, {0, 30, 0});
  const Shown shown = Compare(run, block, QORMathDirection(0, 0, 1));
  EXPECT_NEAR(shown.length, 2 * (20 + 30), 1e-3);
  EXPECT_NEAR(shown.onEdges, shown.length, 1e-6);
}

// The upper half leans over the wall x = 0, with a round of radius 4 between them, which stays: the wall hangs from
// where it begins. The sides turn about the top, and have moved outwards down there.
TEST(DraftPreview, ShowsWhereAWallHangsFromARound) {
  OneRun run;
  const double lean = M_PI / 6, top = 20 + 20 * std::cos(lean) + 2 * std::sin(lean);
  QORBody* part = Shapes::Bar(&run.factory,
                              {{0, 0, 0},
                               {-12, 0, 0},
                               {-12, 0, -2},
                               {2, 0, -2},
                               {2, 0, 20 + 2 * std::tan(lean / 2)},
                               {-10 + 2 * std::cos(lean), 0, top},
                               {-10, 0, 20 + 20 * std::cos(lean)},
                               {0, 0, 20}},
                              {0, 30, 0});
  QORDynFilletRadius ball(4), *radius = &ball;
  QOREdge* edge = Shapes::EdgeAt(part, {0, 15, 20});
  QORDynEdgeFilletRibbon ribbon({&edge, 1}, {&radius, 1}, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&run.factory, run.data, part));
  fillet->Append(&ribbon);
  fillet->Run();
  const std::unique_ptr<QORTopAutoDraft> preview(QORCreateTopAutoDraft(
      &run.factory, &run.data, fillet->GetResult(), 5, QORMathDirection(0, 0, 1), QORTopAutoDraft::Add));
  preview->SetPreviewOnly(1);
  preview->Run();
  QORListPtrQORAutoBaseScan scans;
  preview->GetPreviewScans(scans);
  const double height = 20 - 4 * std::tan(lean / 2);
  double length = 0;
  for (int row = 1; row <= scans[1]->GetNumberOfScans(); row++) {
    QORMathPoint first, last;
    QORMathVector normal;
    scans[1]->GetPoint(row, 1, first, normal);
    scans[1]->GetPoint(row, scans[1]->GetNumberOfPointsInScan(row), last, normal);
    if (std::max(std::abs(first.GetZ() - height), std::abs(last.GetZ() - height)) < 1e-3)
      length += (last - first).Norm();
  }
  for (QORAutoBaseScan* scan : scans) delete scan;
  // The walls at both ends keep their own borders. So they reach out here by less than if they turned about the top.
  EXPECT_GT(length, 30);
  EXPECT_LT(length, 30 + 2 * (top - height) * std::tan(5 * M_PI / 180) - 1);
  QORBody* const drafted = run.Result(QORCreateTopAutoDraft(&run.factory, &run.data, fillet->GetResult(), 5,
                                                            QORMathDirection(0, 0, 1), QORTopAutoDraft::Add));
  double nearest = 1e100;  // of the edges along the part that lie at this height
  for (QOREdge* one : drafted->GetEdges()) {
    QORMathBox box;
    one->GetBox(box);
    if (std::abs(box.GetLow()[2] - height) < .01 && std::abs(box.GetHigh()[2] - height) < .01)
      nearest = std::min(nearest, std::abs(Measures::Length(one) - length));
  }
  EXPECT_LT(nearest, 1e-3);
}

// On the first part a lower level would leave a step open, so the draft does without it. The walls of the second one
// turn only once columns have been cut out round the roots of its clips, and these take walls apart. On the third one
// they do not, so the preview need not cut them. On the fourth one they would keep too much, and other ways incline
// what cannot turn. The next one has walls beside others that hang: no line is left between them. On the one after it
// the ends of lying pins leave their rims, with round steps behind them, and walls that cannot turn get wedges. The
// screw has a front that cannot turn by itself, as steps beside it would end on bent faces. Lines of the next one go on
// to walls that the other half of the mold has moved. The last one has a chain of walls of which no part can turn, as
// the sides of steps would not fit beside their rounds: all of them get wedges.
TEST(DraftPreview, OfRealPartsLiesOnTheirDrafts) {
  const struct {
    const char* name;
    QORMathDirection pulling;
    double length, share;  // at least
  } cases[] = {
      {"printed28", {0, 0, 1}, 400, .99}, {"printed34", {0, 0, 1}, 50, .95},   {"machine-1251", {0, 1, 0}, 1000, .97},
      {"printed47", {1, 0, 0}, 20, .9},   {"piece-53589", {1, 0, 0}, 20, .95}, {"139656", {0, 0, 1}, 120, .8},
      {"printed27", {1, 0, 0}, 20, .9},   {"piece-44323", {0, 0, 1}, 41, .99}, {"machine-1260", {0, 0, 1}, 200, .9}};
  bool isAnyHere = false;
  for (const auto& [name, pulling, length, share] : cases) {
    SCOPED_TRACE(name);
    std::string path;
    for (const std::string& part : Parts::List())
      if (part.find(name) != std::string::npos) path = part;
    if (path.empty()) continue;
    isAnyHere = true;
    OneRun run;
    const Shown shown = Compare(run, Parts::Read(&run.factory, path), pulling, 2);
    EXPECT_GT(shown.length, length);
    EXPECT_GT(shown.onEdges, share * shown.length);
  }
  if (!isAnyHere) GTEST_SKIP() << "no such part here";
}

// To know its lines a preview drafts the part. Nobody has to wait for that a second time, unless they have changed
// their mind: then one wall stays upright.
TEST(DraftPreview, TheRunAfterItGoesOnFromThere) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 20, 20, 10);
  const int before = CountBodies(run.factory);
  static int asked;
  QORVUXProgressBar bar;
  bar.SetInterruptFunction([](int, int) -> unsigned char { return asked++, 0; });
  std::unique_ptr<QORTopAutoDraft> draft(
      QORCreateTopAutoDraft(&run.factory, &run.data, box, 3, {0, 0, 1}, QORTopAutoDraft::Add));
  draft->RequireExtensible()->SetParentProgressBar(&bar, 0, 100);
  const auto runOnce = [&](bool isPreview) {
    draft->SetPreviewOnly(isPreview);
    asked = 0;
    draft->Run();
    return asked;
  };
  const int first = runOnce(true);
  EXPECT_LT(runOnce(false), first / 2);
  const double foot = 10 * std::tan(3 * M_PI / 180), wide = 20 + 2 * foot;
  EXPECT_NEAR(Measures::Volume(draft->GetResult()), 10. / 6 * (400 + 4 * (20 + foot) * (20 + foot) + wide * wide),
              1e-6);
  EXPECT_TRUE(JournalIsComplete({box}, draft->GetResult(), &run.journal));

  runOnce(true);
  draft->AddKeepFace(Shapes::FaceAt(box, {0, 10, 5}));
  runOnce(false);
  EXPECT_NEAR(Measures::Volume(draft->GetResult()),
              10. / 6 * (400 + 4 * (20 + foot / 2) * (20 + foot) + (20 + foot) * wide), 1e-6);
  runOnce(true);
  draft.reset();
  EXPECT_EQ(CountBodies(run.factory), before + 5);  // the results of five runs
}

TEST(DraftPreview, CanLeaveABodyForEachLine) {
  OneRun run;
  const std::unique_ptr<QORTopQWTAutoDraft> preview(QORCreateTopQWTAutoDraft(
      &run.factory, &run.data, Shapes::Box(&run.factory, 10, 20, 30), 3, {0, 0, 1}, QORTopAutoDraft::Add));
  preview->SetPreviewOnly(1);
  preview->Run();
  const int before = CountBodies(run.factory);
  preview->CreatePreviewBodies();
  const int bodies = CountBodies(run.factory) - before;
  QORListPtrQORAutoBaseScan lines;
  preview->GetPreviewScans(lines);  // the caller's from now on
  EXPECT_GT(bodies, 0);
  EXPECT_EQ(bodies, lines.Size());
  for (QORAutoBaseScan* line : lines) delete line;
}
