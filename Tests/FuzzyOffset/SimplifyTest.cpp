/*
 * Runs the simplifying operator on skins of several faces and checks that one face near the skin
 * comes out, or else the expected warning or error. Skins come from Shapes, and Joined makes one
 * body of loose sheets where a test needs it. An operator must have run, through Run, ReplaysAlike
 * or OneRun, before its result, deviation or warning is asked for. The factory is declared ahead
 * of the operators, so it is destroyed after them.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "QORFuzzyOffsetMessages.h"
#include "QORFuzzyTopoSimplifyOper.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

// The assembling operator is deleted on return, so the body is fetched before that and has to
// stand without it.
QORBody* Joined(QORGeoFactory* iFactory, const std::vector<QORBody*>& iSheets) {
  QORListPtrQORBody sheets;
  for (QORBody* sheet : iSheets) sheets.Append(sheet);
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(iFactory, QORTopData(), sheets));
  assemble->Run();
  return assemble->GetResult();
}

/// 4 x 4 squares with slits between them, over 100 x 100.
QORBody* Tiles(QORGeoFactory* iFactory, double iSlit) {
  std::vector<QORBody*> tiles;
  // i % 4 is the column and i / 4 the row, at a pitch of 25 whatever the slit: i = 6 starts at
  // (50, 25). The slit comes off the size of a tile, so with 0.4 the last one ends at 75 + 24.6 =
  // 99.6.
  for (int i = 0; i < 16; i++)
    tiles.push_back(Shapes::Sheet(iFactory, {25. * (i % 4), 25. * (i / 4), 0}, {25 - iSlit, 0, 0}, {0, 25 - iSlit, 0}));
  return Joined(iFactory, tiles);
}

}  // namespace

TEST(FuzzySimplify, OneFaceForMany) {
  QORGeoFactory factory;
  const auto half = [&](double x, double z) { return Shapes::Sheet(&factory, {x, 0, z}, {50, 0, 0}, {0, 100, 0}); };
  // Upright strip at x = 50, from z = 0 to 0.5. It links the lower half to the upper one, so the
  // step is one connected skin.
  QORBody* const riser = Shapes::Sheet(&factory, {50, 0, 0}, {0, 0, 0.5}, {0, 100, 0});
  struct Case {
    const char* name;
    QORBody* skin;
    bool warns;  // of its borders
  };
  const Case cases[] = {{"16 tiles", Tiles(&factory, 0), false},
                        {"with slits", Tiles(&factory, 0.4), true},
                        {"a step", Joined(&factory, {half(0, 0), riser, half(50, 0.5)}), false}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    QORVUXJournalList journal;
    const std::unique_ptr<QORFuzzyTopoSimplifyOper> simplify(
        QORCreateFuzzyTopoSimplifyOper(&factory, {nullptr, &journal}, test.skin, 1));
    // Besides comparing the replay, this has to leave the operator run: there is no other Run
    // before GetResult.
    EXPECT_TRUE(ReplaysAlike(*simplify));
    QORBody* const result = simplify->GetResult();
    ASSERT_TRUE(result);
    int vertices, edges, faces, volumes;
    result->GetNbCells(vertices, edges, faces, volumes);
    EXPECT_EQ(faces, 1);
    EXPECT_TRUE(Measures::IsValid(result));
    // The slits must be closed to pass: the 16 tiles with slits have 16 * 24.6 * 24.6 = 9683, too
    // little, while the filled square of 99.6 has 9920. The step has 10050 with its riser.
    EXPECT_NEAR(Measures::Area(result), 10000, 200);
    // 13 x 13 places, from 2 to 98. Only the step has its far half at z = 0.5, and x = 50 still
    // counts as the lower half.
    for (double x = 2; x < 100; x += 8)  // each place of the skin has the result near it
      for (double y = 2; y < 100; y += 8)
        EXPECT_LT(Measures::Distance(result, {x, y, x > 50 && test.skin == cases[2].skin ? 0.5 : 0}), 1);
    double most;
    int points;
    QORListValQORMathPoint beyond;
    QORRawColldouble deviations;
    EXPECT_EQ(simplify->GetMaxDeviation(most, points, beyond, deviations), S_OK);
    EXPECT_LT(most, 1);
    // A small maximum says little if few points were measured, so their number is checked as well.
    EXPECT_GT(points, 1000);
    EXPECT_EQ(beyond.Size(), 0);
    QORTopOpInError* const warning = simplify->GetWarning();
    EXPECT_EQ(bool(warning), test.warns);
    if (warning) {
      EXPECT_TRUE(QORFuzzySeveralBorders == warning->GetKey());
      warning->Flush();
    }
    EXPECT_TRUE(JournalIsComplete({}, result, &journal, {test.skin}));
  }
}

// The sheets cover x from 0 to 50 and from 80 to 130. The gap of 30 is far beyond the deviation of
// 1, so they cannot become one face, and an area of 2500 instead of 5000 shows that one was
// dropped. Both are equally large, so the test does not ask which.
TEST(FuzzySimplify, TellsThatOnlyTheLargestPartIsLeft) {
  QORGeoFactory factory;
  const auto sheet = [&](double x) { return Shapes::Sheet(&factory, {x, 0, 0}, {50, 0, 0}, {0, 50, 0}); };
  const std::unique_ptr<QORTopOperator> simplify(
      QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), Joined(&factory, {sheet(0), sheet(80)}), 1));
  simplify->Run();
  ASSERT_TRUE(simplify->GetResult());
  EXPECT_NEAR(Measures::Area(simplify->GetResult()), 2500, 100);
  const std::unique_ptr<QORTopOpInError> warning(simplify->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  bool tells = false;
  // The loop does not stop at a match, because each message has to be released.
  for (QORVUXDiagnosis* message : messages) tells |= QORFuzzyFellApart == message->GetKey(), message->Release();
  EXPECT_TRUE(tells);
}

// Its sides are folded up out of one face. Where that bends round an edge or a corner, the place nearest to a point of
// the box is not the one made for it.
TEST(FuzzySimplify, AnOpenBoxBecomesOneFace) {
  constexpr double kOff = 0.5;
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 20, 20, 20);
  QORListPtrQORCell sides;
  box->GetCells(2, sides);
  // Without the top at z = 20, the extraction keeps the bottom and the four sides, which form an
  // open sheet.
  sides.RemoveValue(Shapes::FaceAt(box, {10, 10, 20}));
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&run.factory, QORTopData(), box, sides));
  extract->Run();
  // The operator is asked for its deviation after run.Result, so OneRun must keep it alive until
  // then.
  auto* const simplify = QORCreateFuzzyTopoSimplifyOper(&run.factory, run.data, extract->GetResult(), kOff);
  QORBody* const face = run.Result(simplify);
  ASSERT_TRUE(face);
  EXPECT_EQ(face->GetFaces().Size(), 1);
  double most;
  int points;
  QORListValQORMathPoint beyond;
  QORRawColldouble deviations;
  EXPECT_EQ(simplify->GetMaxDeviation(most, points, beyond, deviations), S_OK);
  EXPECT_LT(most, kOff);
  // The middle of each of the five walls, so that a wall left out of the face would be noticed.
  for (const QORMathPoint& place : {QORMathPoint(10, 10, 0), QORMathPoint(0, 10, 10), QORMathPoint(20, 10, 10),
                                    QORMathPoint(10, 0, 10), QORMathPoint(10, 20, 10)})
    EXPECT_LT(Measures::Distance(face, place), kOff);
}

// Its mesh has triangles from border to border, and no vertex inside.
TEST(FuzzySimplify, ATinyTrough) {
  OneRun run;
  // A floor of 0.3 x 0.25 with two sides 0.1 high along x, open at both ends. The whole skin is
  // hardly larger than the deviation of 0.2, the least one accepted.
  QORBody* const trough = Joined(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {0.3, 0, 0}, {0, 0.25, 0}),
                                                Shapes::Sheet(&run.factory, {0, 0, 0}, {0.3, 0, 0}, {0, 0, 0.1}),
                                                Shapes::Sheet(&run.factory, {0, 0.25, 0}, {0.3, 0, 0}, {0, 0, 0.1})});
  QORBody* const face = run.Result(QORCreateFuzzyTopoSimplifyOper(&run.factory, run.data, trough, 0.2));
  ASSERT_TRUE(face);
  EXPECT_EQ(face->GetFaces().Size(), 1);
  for (const QORMathPoint& place :
       {QORMathPoint(0.15, 0.125, 0), QORMathPoint(0.3, 0, 0.1), QORMathPoint(0, 0.25, 0.1)})
    EXPECT_LT(Measures::Distance(face, place), 0.2);
}

TEST(FuzzySimplify, NeedsADeviationOfAtLeastAFifth) {
  QORGeoFactory factory;
  QORBody* const tiles = Tiles(&factory, 0);
  const std::unique_ptr<QORTopOperator> fits(QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), tiles, 0.2));
  EXPECT_EQ(fits->Run(), 0);
  // NaN needs a case of its own because every comparison with it is false, so a plain test for
  // less than 0.2 would let it through.
  for (const double wrong : {0.19, HUGE_VAL, std::nan("")}) {
    const std::unique_ptr<QORTopOperator> fails(QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), tiles, wrong));
    const std::unique_ptr<QORError> error = QORTry([&] { fails->Run(); });
    ASSERT_TRUE(error);
    EXPECT_TRUE(QORFuzzyFailed == error->GetKey()) << wrong;
    QORListPtrQORVUXDiagnosis reasons;
    dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(reasons);
    // Infinity is not too small, so it fails without the reason that 0.19 and NaN get.
    ASSERT_EQ(reasons.Size(), std::isinf(wrong) ? 0 : 1);
    for (QORVUXDiagnosis* reason : reasons) {
      EXPECT_STREQ(reason->GetMessageText().CastToCharPtr(), "The deviation must be at least 0.2.");
      reason->Release();
    }
  }
  // Without a body there is no operator at all: a null skin and an empty list both give null
  // instead of an error at Run.
  EXPECT_FALSE(QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), nullptr, 1));
  EXPECT_FALSE(QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), QORListPtrQORBody()));
}

// A search for slits all over it, in steps of the deviation, would take minutes.
TEST(FuzzySimplify, ASolidIsNoSheetOfAnySize) {
  QORGeoFactory factory;
  // The box has a surface of 1.6e9, which is 6.4e9 squares of 0.5. The refusal therefore has to
  // come without walking over the skin at that step.
  const std::unique_ptr<QORTopOperator> simplify(
      QORCreateFuzzyTopoSimplifyOper(&factory, QORTopData(), Shapes::Box(&factory, 2e4, 2e4, 1e4), 0.5));
  const auto error = QORTry([&] { simplify->Run(); });
  ASSERT_TRUE(error);
  EXPECT_TRUE(QORFuzzySkinIsNoSheet == error->GetKey());
}
