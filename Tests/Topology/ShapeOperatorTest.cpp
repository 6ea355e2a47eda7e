/*
 * Runs topology operators on bodies in a factory and checks what they leave behind. An operator is
 * built from a factory and a QORTopData, which may carry a journal; an interrupt function is set
 * before Run, and result and warning are asked for afterwards. Where a run is expected to fail, it
 * goes through VUXTkCompatCtx::Run, which hands back a QORError, or null if there was none. The
 * checks then compare volumes, journal entries, the count of objects in the factory and the state
 * of the inputs. Op owns the operator but not its result, which lives in the factory, so the
 * factory is declared first and goes last.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <csignal>
#include <functional>
#include <memory>
#include <new>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "Base/MessageTable.h"
#include "Maths/Boxes.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/Topology/Runs.h"
#include "Topology/Places.h"

using Op = std::unique_ptr<QORTopOperator>;

namespace {

/// Number of living objects of a factory.
int ObjectsIn(QORGeoFactory& iFactory) {
  int count = 0;
  // Tags count from 1, and the newest one is included. A tag whose object has been removed finds
  // null and adds nothing, so gaps do no harm.
  for (unsigned tag = 1; tag <= iFactory.GetNewestTag(); tag++) count += iFactory.FindObjectFromTag(tag) != nullptr;
  return count;
}

/// Makes a body, warns at it, and is broken off in one way or another.
struct BrokenOff : QORTopOperator {
  using QORTopOperator::QORTopOperator;
  // Reads through made, so RunOperator must have got as far as the box before the operator is
  // destroyed.
  ~BrokenOff() override { EXPECT_FALSE(made->GetFactory()); }  // what it made has gone, and can still be asked
  int RunOperator() override {
    made = Shapes::Box(GetFactory(), 1, 1, 1);
    // Result and warning are both set before the break, so that the test can see Run take them
    // back: GetResult and GetWarning must be null afterwards.
    SetResult(made);
    Warn("a corner", made->GetFaces());
    breakOff();
    return 0;
  }
  QORBody* made = nullptr;
  // Must be set before Run, as calling an empty std::function throws std::bad_function_call, which
  // would look like one more way of breaking off.
  std::function<void()> breakOff;
};

/// Runs an operator that knows nothing of those who may want to stop.
struct Outer : QORTopOperator {
  using QORTopOperator::QORTopOperator;
  int RunOperator() override {
    wasAsked = true;  // from here on the caller wants to stop
    QORBody* const one = Shapes::Box(GetFactory(), 10, 10, 10);
    // The inner operator gets a plain QORTopData and no interrupt function of its own. It can stop
    // only if it finds the function that was given to the operator around it.
    Op(Runs::Fuse(GetFactory(), QORTopData(), one, Shapes::Box(GetFactory(), 10, 10, 10, {5, 5, 5})))->Run();
    // Reached only if the inner Run comes back normally, so it stays false when the stop goes
    // through both operators.
    innerEnded = true;
    return 0;
  }
  // Static because the interrupt function is a lambda without captures and has no way to reach the
  // object. It keeps its value between runs, so a test has to reset it first.
  static inline bool wasAsked = false;
  bool innerEnded = false;
};

}  // namespace

TEST(ShapeOperator, WhatIsBrokenOffLeavesNothing) {
  QORGeoFactory factory;
  const std::function<void()> ways[] = {[] { QORError::Throw(QORVUXInterruptCreation()); },
                                        [] { throw std::bad_alloc(); },
                                        [] { throw std::runtime_error("the caller's"); }};
  for (const auto& way : ways) {
    // The loop variable is a reference into the array, so the difference of addresses is the index
    // of the way: 0, 1 or 2.
    SCOPED_TRACE(&way - ways);
    BrokenOff operation(&factory, QORTopData());
    operation.breakOff = way;
    std::unique_ptr<QORError> error;
    bool isCallers = false;
    try {
      // std::bad_alloc is no std::runtime_error, so the handler below would not catch it: it has
      // to come back as a QORError. The caller's own exception has to pass through with its type
      // kept.
      error.reset(VUXTkCompatCtx::Run([&] { operation.Run(); }));
    } catch (const std::runtime_error&) {
      isCallers = true;
    }
    // Exactly one of the two must have happened. No error and no exception fails here, and so do
    // both together.
    EXPECT_NE(error != nullptr, isCallers);
    // The factory was empty before the run, so the count must be 0 and not just what it was after
    // the box was made.
    EXPECT_EQ(ObjectsIn(factory), 0);
    EXPECT_FALSE(operation.GetResult());
    EXPECT_FALSE(operation.GetWarning());
  }
}

// A refusal and a stop: later runs with the same journal would follow cells that are gone.
TEST(ShapeOperator, WhatHasFailedIsNotInTheJournal) {
  struct Failing : QORTopOperator {
    using QORTopOperator::QORTopOperator;
    int RunOperator() override {
      // The deletion is reported before the failure, so there is an entry that must not reach the
      // caller's journal.
      GetJournal()->ReportDeletion(told);
      isStopped ? QORError::Throw(QORVUXInterruptCreation()) : Fail("a refusal");
    }
    QORListPtrQORGeometry told;
    bool isStopped = false;
  };
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORListPtrQORGeometry faces;
  faces.Append(Shapes::Box(&factory, 1, 1, 1)->GetFaces());
  // Told by the caller before either run. It must outlive both failures, which shows that the
  // journal is not simply emptied.
  journal.ReportDeletion(faces);
  for (const bool isStopped : {false, true}) {
    Failing operation(&factory, QORTopData(nullptr, &journal));
    // A new box in each round, so that the fate read below cannot stem from the round before.
    operation.told.Append(Shapes::Box(&factory, 2, 2, 2)->GetFaces()), operation.isStopped = isStopped;
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { operation.Run(); }));
    EXPECT_TRUE(error);
    EXPECT_EQ(journal.GetFate(operation.told[1]), QORVUXJournalList::Untouched);
    EXPECT_EQ(journal.GetFate(faces[1]), QORVUXJournalList::Gone);
  }
}

// While one operator is running, a second thread makes bodies in the same factory. When the first
// is broken off, only what its own run has made may go.
TEST(ShapeOperator, WhatIsBrokenOffLeavesTheWorkOfOthers) {
  QORGeoFactory factory;
  QORBody *box = nullptr, *both = nullptr;
  {
    BrokenOff operation(&factory, QORTopData());
    operation.breakOff = [&] {
      // The work needs a thread of its own: done directly in breakOff, it would be part of the run
      // that is broken off. The join makes sure that box and both are set and finished before the
      // error is thrown.
      std::thread([&] {
        box = Shapes::Box(&factory, 2, 2, 2);
        Op fuse(Runs::Fuse(&factory, QORTopData(), box, Shapes::Box(&factory, 2, 2, 2, {1, 1, 1})));
        fuse->Run();
        both = fuse->GetResult();
      }).join();
      // Thrown after the join and outside the thread's function, since an exception that leaves
      // the function of a std::thread ends the process.
      QORError::Throw(QORVUXInterruptCreation());
    };
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { operation.Run(); }));
    EXPECT_TRUE(error);
  }
  EXPECT_TRUE(box->GetFactory());
  // Boxes of side 2, the second moved by 1 along each axis, share a cube of side 1: 8 + 8 - 1 =
  // 15.
  EXPECT_NEAR(Measures::Volume(both), 8 + 8 - 1, 1e-6);
}

TEST(ShapeOperator, EndsWithTheOperatorAroundIt) {
  QORGeoFactory factory;
  // The flag is static, so a repeated test would otherwise start with the stop already asked for.
  Outer::wasAsked = false;
  Outer outer(&factory, QORTopData());
  outer.EnableInterrupt([](int, int) -> unsigned char { return Outer::wasAsked; });
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { outer.Run(); }));
  ASSERT_TRUE(error);
  // The same number that FailuresBecomeErrorsAndLeaveNothing expects of an interrupted run: the
  // stop arrives as such and not as a failure of the fuse.
  EXPECT_EQ(error->GetId(), 110);
  EXPECT_FALSE(outer.innerEnded);
  EXPECT_EQ(ObjectsIn(factory), 0);
}

TEST(ShapeOperator, FusingSharesWhatStays) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* one = Shapes::Box(&factory, 10, 10, 10);
  QORBody* other = Shapes::Box(&factory, 10, 10, 10, {5, 5, 5});
  Op fuse(Runs::Fuse(&factory, QORTopData(nullptr, &journal), one, other));
  EXPECT_EQ(fuse->Run(), 0);
  QORBody* result = fuse->GetResult();
  ASSERT_TRUE(result);
  EXPECT_TRUE(result->IsFrozen());
  // The boxes overlap from 5 to 10 along each axis, which is 5 * 5 * 5 = 125, counted once too
  // often in 2000.
  EXPECT_NEAR(Measures::Volume(result), 2000 - 125, 1e-6);
  EXPECT_TRUE(JournalIsComplete({one, other}, result, &journal));

  // Three faces of each box go through unchanged, three lose a corner.
  EXPECT_TRUE(result->Contains(Shapes::FaceAt(one, {0, 5, 5})));
  QORListPtrQORGeometry images;
  // The face at x = 10 loses the corner where y and z are above 5. The list may hold images of
  // other types as well, so only those of one type are counted, and there must be a single one:
  // the face was trimmed, not split.
  journal.FindLasts(Shapes::FaceAt(one, {10, 5, 5}), images, 5);
  int faces = 0;
  for (QORGeometry* image : images) faces += image->IsATypeOf(0x8012005);
  EXPECT_EQ(faces, 1);
  // The edge in which two faces cross comes from both.
  QORListPtrQORGeometry origins;
  // The point lies at x = 10 on a face of the first box and at z = 5 on the bottom of the second.
  // The two cross along y from 5 to 10, with the middle at 7.5.
  journal.FindFirsts(Shapes::EdgeAt(result, {10, 7.5, 5}), origins, 5);
  ASSERT_EQ(origins.Size(), 2);
  EXPECT_TRUE(origins.Locate(Shapes::FaceAt(one, {10, 5, 5})));
  EXPECT_TRUE(origins.Locate(Shapes::FaceAt(other, {10, 10, 5})));
}

// Many files store a solid as a reversed one of reversed shells: the matter is the same.
TEST(ShapeOperator, SolidsStoredReversedKeepTheirMatter) {
  QORGeoFactory factory;
  for (QORBody* stored : {Shapes::Box(&factory, 40, 30, 20), Shapes::HollowBox(&factory)}) {
    QORBody* box = Shapes::StoredReversed(&factory, stored);
    EXPECT_NEAR(Measures::Volume(box), Measures::Volume(stored), 1e-6);
    // The post reaches from z = -5 to 25 and the plain box from 0 to 20, so it sticks out by 5 at
    // both ends and fusing has to add matter.
    QORBody* post = Shapes::Cylinder(&factory, 5, 30, {10, 10, -5});
    Op fuse(Runs::Fuse(&factory, QORTopData(), box, post)), expected(Runs::Fuse(&factory, QORTopData(), stored, post));
    fuse->Run(), expected->Run();
    EXPECT_NEAR(Measures::Volume(fuse->GetResult()), Measures::Volume(expected->GetResult()), 1e-6);
    // Two results that are wrong in the same way would pass the comparison above. This one fails
    // if the fuse lost matter or added none.
    EXPECT_GT(Measures::Volume(fuse->GetResult()), Measures::Volume(stored));
  }
}

TEST(ShapeOperator, OnlyWhatIsUnchangedStaysTheSame) {
  // The other half lies on the same circle, between the same ends.
  QORGeoFactory factory;
  QORBody* const half = Shapes::HalfCircle(&factory, 5);
  for (const bool turned : {false, true}) {
    SCOPED_TRACE(turned);
    QORVUXJournalList journal;
    Op anew(Runs::MakeAnew(&factory, QORTopData(nullptr, &journal), half, turned));
    anew->Run();
    QORBody* const result = anew->GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(JournalIsComplete({half}, result, &journal));
    // The old edge must be in the result exactly when the half was not turned. Curve and ends
    // agree in both cases, so a comparison of these alone would keep the edge wrongly.
    EXPECT_NE(result->Contains(half->GetEdges()[1]), turned);
    // The point at y = 5 or y = -5 lies on only one of the two halves, which proves that the
    // result is the half that was asked for.
    EXPECT_NEAR(Measures::Distance(result, {0, turned ? -5. : 5., 0}), 0, 1e-9);
  }
}

// The old corner is too narrow for the hook beside it: in its place the border would cross itself.
TEST(ShapeOperator, CornersThatHadToGrowAreNewOnes) {
  QORGeoFactory factory;
  QORBody* const sheet = Shapes::Rectangle(&factory, 10, 10);
  QORVUXJournalList journal;
  Op hook(Runs::Hook(&factory, QORTopData(nullptr, &journal), sheet, sheet->GetEdges()[1]));
  hook->Run();
  EXPECT_TRUE(Measures::IsValid(hook->GetResult()));
  EXPECT_TRUE(JournalIsComplete({sheet}, hook->GetResult(), &journal));
}

TEST(ShapeOperator, NewClosedFacesAreSplitAndJournalled) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* drill = Shapes::Cylinder(&factory, 2, 20, {5, 5, -5});
  Op cut(Runs::Cut(&factory, QORTopData(nullptr, &journal), box, drill));
  cut->Run();
  QORBody* result = cut->GetResult();
  ASSERT_TRUE(result);
  // The drill of radius 2 goes right through, from z = -5 to 15, and takes out 2 * 2 * pi over the
  // 10 of the box, which is 40 pi.
  EXPECT_NEAR(Measures::Volume(result), 1000 - 40 * M_PI, 1e-6);
  QORListPtrQORCell faces;
  result->GetCells(2, faces);
  // Six faces of the box and two for the wall of the hole, which is closed around the drill and
  // therefore split.
  EXPECT_EQ(faces.Size(), 8);
  EXPECT_TRUE(JournalIsComplete({box}, result, &journal, {drill}));
}

TEST(ShapeOperator, FilletsComeFromTheirEdges) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QOREdge* edge = Shapes::EdgeAt(box, {0, 0, 5});
  QORListPtrQOREdge edges;
  edges.Append(edge);
  Op fillet(Runs::Fillet(&factory, QORTopData(nullptr, &journal), box, edges, 2));
  fillet->Run();
  QORBody* result = fillet->GetResult();
  ASSERT_TRUE(result);
  EXPECT_NEAR(Measures::Volume(result), 1000 - (4 - M_PI) * 10, 1e-6);  // a square of 2 less a quarter disc
  EXPECT_TRUE(JournalIsComplete({box}, result, &journal));
  QORListPtrQORGeometry origins;
  // The arc of radius 2 has its centre at (2, 2). Its middle lies 2 from there towards the corner,
  // which is 2 / sqrt(2) = sqrt(2) along each axis, so both coordinates are 2 - 1.414 = 0.586.
  const double onArc = 2 - std::sqrt(2);
  journal.FindFirsts(Shapes::FaceAt(result, {onArc, onArc, 5}), origins);
  // The rounding is told as coming from the edge alone, not from the two faces beside it as well.
  ASSERT_EQ(origins.Size(), 1);
  EXPECT_EQ(origins[1], edge);
}

TEST(ShapeOperator, ACheckCountsWhatAJournalDoesNotExplain) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 20, 10, 10);
  QORListPtrQOREdge edge;
  edge.Append(Shapes::EdgeAt(box, {0, 0, 5}));
  QORVUXJournalList journal;
  const Op fillet(Runs::Fillet(&factory, QORTopData(nullptr, &journal), box, edge, 2));
  fillet->Run();
  int count = 0;
  QORError** errors = nullptr;
  EXPECT_TRUE(fillet->HasConsistentResult(count, errors));
  EXPECT_EQ(fillet->BasicCheckJournal(0, nullptr), 0);
  QORListPtrQORGeometry round;
  const double across = 2 - 2 / std::sqrt(2);
  round.Append(Shapes::FaceAt(fillet->GetResult(), {across, across, 5}));
  // Takes the rounded face out of the caller's journal after the run. The next check has to read
  // the journal afresh to find the one cell that is no longer explained, so the journal must live
  // as long as checks are made.
  journal.ForgetObjects(round);
  EXPECT_EQ(fillet->BasicCheckJournal(0, nullptr), 1);
}

TEST(ShapeOperator, MovedCellsFindTheirImages) {
  QORGeoFactory factory;
  QORVUXJournalList journal;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  Op offset(Runs::Offset(&factory, QORTopData(nullptr, &journal), box, 1));
  offset->Run();
  QORBody* result = offset->GetResult();
  ASSERT_TRUE(result);
  // The box grows by 1 on both sides of each axis, from 0..10 to -1..11.
  EXPECT_NEAR(Measures::Volume(result), 12 * 12 * 12, 1e-6);
  EXPECT_TRUE(JournalIsComplete({box}, result, &journal));
  // Away from the middle (5, 5, 5) each coordinate grows from 5 to 6, in the middle it stays.
  QORListPtrQORCell cells;
  box->GetCells(-1, cells);
  for (QORCell* cell : cells) {
    if (cell->GetDimension() == 3) continue;
    QORListPtrQORGeometry images;
    journal.FindLasts(cell, images, 5);
    // ASSERT and not EXPECT, since images[1] is read next and lists count from 1.
    ASSERT_EQ(images.Size(), 1);
    const QORMathVector from = Measures::Middle(cell) - QORMathPoint(5, 5, 5);
    const QORMathVector to = Measures::Middle(images[1]) - QORMathPoint(5, 5, 5);
    // The factor is 6 / 5 = 1.2. The middle of the face at x = 10 goes from (5, 0, 0) to (6, 0, 0)
    // and the corner (10, 10, 10) from (5, 5, 5) to (6, 6, 6), both measured from the middle of
    // the box.
    EXPECT_NEAR((to - from * 1.2).Norm(), 0, 1e-5);
  }
}

TEST(ShapeOperator, SeveralResultsEachWithItsJournal) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  std::unique_ptr<QORTopMultiResult> halves(Runs::Halves(&factory, {}, box));
  halves->Run();
  ASSERT_EQ(halves->GetNumberOfResults(), 2);
  int count = 0;
  // BeginningResult stands before the first result, so NextResult has to be called before each
  // GetResult, also before the first one. It gives false after the last.
  for (halves->BeginningResult(); halves->NextResult(); count++) {
    QORVUXJournalList journal;
    QORBody* half = halves->GetResult(&journal);
    ASSERT_TRUE(half);
    EXPECT_NEAR(Measures::Volume(half), 500, 1e-4);  // boxes of OCCT have a small gap
    EXPECT_TRUE(JournalIsComplete({box}, half, &journal));
    // The far end of each half is the very face of the box, the other end is gone.
    EXPECT_NE(half->Contains(Shapes::FaceAt(box, {0, 5, 5})), half->Contains(Shapes::FaceAt(box, {10, 5, 5})));
  }
  EXPECT_EQ(count, 2);
  // A second run replaces the results of the first: 2 again and not 4.
  halves->Run();
  EXPECT_EQ(halves->GetNumberOfResults(), 2) << "those of the last run";
}

// Frozen bodies may be read, and worked on, by several threads at a time.
TEST(ShapeOperator, ManyThreadsOnOneBody) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  const std::string state = Runs::StateOf(bracket);
  const double volume = Measures::Volume(bracket), length = Measures::Length(bracket);
  // Threads only add up what went wrong; the sum is compared after the last of them has been
  // joined.
  std::atomic<int> wrong{0};
  auto work = [&](int iThread) {
    QORListPtrQORCell edges;
    bracket->GetCells(1, edges);
    double sum = 0;
    for (QORCell* edge : edges) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(bracket, faces);
      QORTopSharpness sharpness;
      // The sharpness is asked for only when there are two faces, as the right side of || is
      // skipped otherwise. An edge adds 1 at most here, whichever of the two fails.
      wrong += faces.Size() != 2 ||
               edge->CastToEdge()->GetSharpness({}, faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness) != 0;
      wrong += !edge->CastToEdge()->GetPCurve(faces[1]->CastToFace());
      wrong += !edge->CastToEdge()->GetStartVertex()->GetPoint();
      sum += edge->CastToEdge()->GetLength();
    }
    wrong += std::abs(sum - length) > 1e-6;
    QORVUXJournalList journal;
    const QORTopData data(nullptr, &journal);
    // The tool moves up with the number of the thread: z from -1 to 4 in thread 0, from -0.3 to
    // 4.7 in thread 7. No thread therefore cuts quite the same box as another.
    QORBody* tool = Shapes::Box(&factory, 5, 5, 5, {35., 0., -1. + 0.1 * iThread});
    Op cut(Runs::Cut(&factory, data, bracket, tool));
    cut->Run();
    // The minimum is 4 for each thread from 0 to 7, since the top of the tool never lies below 4.
    // Each cut is expected to take out 5 * 5 * 4 = 100.
    wrong += std::abs(volume - Measures::Volume(cut->GetResult()) - 5 * 5 * std::min(4., 4 + 0.1 * iThread)) > 1e-6;
    wrong += !JournalIsComplete({bracket}, cut->GetResult(), &journal, {tool});
    QORListPtrQOREdge corner;
    corner.Append(Shapes::EdgeAt(bracket, {0, 10, 0}));
    QORVUXJournalList rounding;
    Op fillet(Runs::Fillet(&factory, QORTopData(nullptr, &rounding), bracket, corner, 1 + 0.1 * iThread));
    fillet->Run();
    wrong += !JournalIsComplete({bracket}, fillet->GetResult(), &rounding);
    // Each thread removes its results while others still work on the bracket. Cells that a result
    // shares with the bracket must stay, which the comparison of states at the end would show.
    factory.Remove(cut->GetResult(), 1);
    factory.Remove(fillet->GetResult(), 1);
  };
  for (int round = 0; round < 5; round++) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; i++) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(Runs::StateOf(bracket), state);
}

// An error reaches the caller as QORError, and the factory holds what it held before.
TEST(ShapeOperator, FailuresBecomeErrorsAndLeaveNothing) {
  for (Runs::Failure how :
       {Runs::Refusal, Runs::OcctException, Runs::Crash, Runs::NoMemory, Runs::BrokenResult, Runs::Interrupted}) {
    SCOPED_TRACE(how);
    QORGeoFactory factory;
    QORVUXJournalList journal;
    QORBody* box = Shapes::Box(&factory, 10, 10, 10);
    const std::string state = Runs::StateOf(box);
    // Counted after the box is made and before the run, so the box belongs to what must still be
    // there.
    const int objects = ObjectsIn(factory);
    Op run(Runs::Failing(&factory, QORTopData(nullptr, &journal), box, how));
    static int polls;
    // Set apart from the declaration because a static is initialised only once, while each kind of
    // failure needs to start from 0. It is static so that the lambda can do without captures.
    polls = 0;
    // Answers 0 five times and asks for the stop at the sixth call, when the algorithm is already
    // under way.
    if (how == Runs::Interrupted) run->EnableInterrupt([](int, int) -> unsigned char { return ++polls > 5; });
    QORError* error = VUXTkCompatCtx::Run([&] { run->Run(); });
    ASSERT_TRUE(error);
    if (how == Runs::Refusal) {
      ASSERT_TRUE(error->IsAKindOf("QORTopOpInError"));
      QORListPtrQORVUXDiagnosis diagnoses;
      static_cast<QORTopOpInError*>(error)->GetDiagnosisList(diagnoses);
      ASSERT_EQ(diagnoses.Size(), 1);
      QORListPtrQORBody places, context;
      diagnoses[1]->GetLocation(places, context);
      ASSERT_EQ(places.Size(), 1);
      QORListPtrQORCell faces;
      places[1]->GetCells(2, faces);
      ASSERT_EQ(faces.Size(), 1);
      EXPECT_TRUE(box->Contains(faces[1]));  // the very face, not a copy
      diagnoses[1]->Release();               // with the last message its place goes, too
    }
    if (how == Runs::Interrupted || how == Runs::NoMemory) {
      EXPECT_EQ(error->GetId(), how == Runs::Interrupted ? 110 : 111);
    }
    // Has to come before the count of objects: the place named by a refusal is a body in the
    // factory, held as long as its message lives.
    error->Flush();
    EXPECT_FALSE(run->GetResult());
    EXPECT_EQ(journal.GetNbItems(), 0);
    EXPECT_EQ(ObjectsIn(factory), objects);
    EXPECT_EQ(Runs::StateOf(box), state);
  }
}

TEST(ShapeOperator, ResultsBesideSuccess) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  const std::string state = Runs::StateOf(box);

  Op nothing(Runs::Failing(&factory, {}, box, Runs::Nothing));
  // No result is not a failure here: Run gives 0 and raises no error, so callers have to look at
  // the result before they use it.
  EXPECT_EQ(nothing->Run(), 0);
  EXPECT_FALSE(nothing->GetResult());

  QORVUXJournalList journal;
  Op same(Runs::Failing(&factory, QORTopData(nullptr, &journal), box, Runs::NothingChanged));
  same->Run();
  EXPECT_TRUE(JournalIsComplete({box}, same->GetResult(), &journal));
  EXPECT_TRUE(same->GetResult()->Contains(Shapes::FaceAt(box, {5, 5, 10})));
  QORListPtrQORCell volumes;
  box->GetCells(3, volumes);
  // Even the solid is the cell of the box itself, not one built anew around the old faces.
  EXPECT_TRUE(same->GetResult()->Contains(volumes[1]));

  Op partial(Runs::Failing(&factory, {}, box, Runs::PartialResult));
  partial->Run();
  EXPECT_TRUE(partial->GetResult());
  QORTopOpInError* warning = partial->GetWarning();
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), "This face stays as it is");
  // The warning is handed to the caller, who has to let go of it.
  warning->Flush();

  // One edge was edited: it and its two faces are new, the four others the very ones of the box.
  QORVUXJournalList changes;
  Op touching(Runs::Failing(&factory, QORTopData(nullptr, &changes), box, Runs::TouchesTheInput));
  touching->Run();
  EXPECT_TRUE(JournalIsComplete({box}, touching->GetResult(), &changes));
  // The state was taken before the first of the four runs, so this covers all of them, also the
  // one that edits an edge.
  EXPECT_EQ(Runs::StateOf(box), state);
}

// OCCT takes a crash inside it for a failure of geometry and goes on: such a run counts only when it happens again.
TEST(ShapeOperator, WhatCrashedUnseenIsDoneOnceMore) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  Op run(Runs::Failing(&factory, {}, box, Runs::HiddenCrash));
  run->Run();
  EXPECT_TRUE(run->GetResult());
}

// Algorithms ask the caller's function from places that no exception may leave.
TEST(ShapeOperator, ExceptionsOfTheCallerComeOut) {
  QORGeoFactory factory;
  QORBody* one = Shapes::Box(&factory, 10, 10, 10);
  QORBody* other = Shapes::Box(&factory, 10, 10, 10, {5, 5, 5});
  static int left;
  // Throws at the call whose number was put into left: with 7, six calls give 0 and the seventh
  // throws. Later calls count on below 0 and give 0 again, so the exception comes only once and
  // has to be kept until it can leave Run.
  const auto interrupt = [](int, int) -> unsigned char { return --left ? 0 : throw std::runtime_error("own"); };
  for (int at : {1, 2, 7, 30}) {
    left = at;
    Op fuse(Runs::Fuse(&factory, {}, one, other));
    fuse->EnableInterrupt(interrupt);
    EXPECT_THROW(fuse->Run(), std::runtime_error) << at;
  }
  // The same two boxes are fused once more, to show that four broken runs have left them fit for
  // use.
  Op again(Runs::Fuse(&factory, {}, one, other));
  again->Run();
  EXPECT_NEAR(Measures::Volume(again->GetResult()), 2000 - 125, 1e-6);
}

namespace {

/// Tags, places and order of all cells, and the journal: what must be the same in every run.
std::string Picture(QORBody* iBody, const QORVUXJournalList& iJournal) {
  std::ostringstream picture;
  // Six digits keep noise in the last places of a coordinate out of the comparison. Tags are whole
  // numbers and are written in full.
  picture.precision(6);
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  for (QORCell* cell : cells) {
    QORMathPoint place;
    cell->GetReferencePoint(place);
    picture << cell->GetPersistentTag() << " (" << place[0] << " " << place[1] << " " << place[2] << ")";
    // Writes the tags of the bounding cells in their order, so a picture differs also when the
    // same cells are merely listed in another order. Domains and cells count from 1.
    for (int i = 1; i <= cell->GetNbDomains(); i++)
      for (int c = 1; c <= cell->GetDomain(i)->GetNbCells(); c++)
        picture << " " << cell->GetDomain(i)->GetCell(c)->GetPersistentTag();
    picture << "\n";
  }
  for (QORVUXJournalItem* item : iJournal.GetItems()) {
    picture << item->GetType() << ":";
    for (QORGeometry* object : *item->GetFirstObjs()) picture << " " << object->GetPersistentTag();
    picture << " ->";
    for (QORGeometry* object : *item->GetLastObjs()) picture << " " << object->GetPersistentTag();
    picture << "\n";
  }
  return picture.str();
}

/// Joins, rounds and cuts one after the other.
std::string WorkOn(const std::function<QORBody*(QORGeoFactory*)>& iPart) {
  // A factory of its own for each call, so that tags start alike. It goes at the end, with its
  // bodies, which is why a string is given back and no body.
  QORGeoFactory factory;
  QORVUXJournalList journal;
  const QORTopData data(nullptr, &journal);
  QORBody* part = iPart(&factory);
  QORMathBox box;
  part->GetBox(box);
  const QORMathVector size = (box.GetHigh() - box.GetLow()) * 0.6;
  Op fuse(Runs::Fuse(&factory, data, part, Shapes::Box(&factory, size[0], size[1], size[2], box.GetLow())));
  fuse->Run();
  Op fillet(Runs::FilletSome(&factory, data, fuse->GetResult(), 0.005 * box.GetDiagonal()));
  fillet->Run();
  // Rounding may leave no result; the work then goes on with the fused body, so that there is a
  // picture in that case, too.
  QORBody* rounded = fillet->GetResult() ? fillet->GetResult() : fuse->GetResult();
  Op split(Runs::Split(&factory, data, rounded));
  split->Run();
  return Picture(split->GetResult(), journal);
}

}  // namespace

TEST(ShapeOperator, SameTagsAndOrderWhateverAddressesAndThreads) {
  auto bracket = [](QORGeoFactory* iFactory) { return Shapes::LBracket(iFactory); };
  const std::string first = WorkOn(bracket);
  std::vector<std::unique_ptr<char[]>> clutter;  // other addresses for whatever comes next
  // Sizes run from 16 to 915 bytes, as % binds before +: for i = 25 it is 16 + 925 % 900 = 41.
  // Freeing each third block afterwards leaves holes among the others, so new objects land
  // elsewhere than in the first run.
  for (int i = 0; i < 5000; i++) clutter.push_back(std::make_unique<char[]>(16 + 37 * i % 900));
  for (int i = 0; i < 5000; i += 3) clutter[i].reset();
  EXPECT_EQ(WorkOn(bracket), first);

  // Sized before the threads start, because each writes through a reference to its element; a
  // vector that grew would move them.
  std::vector<std::string> pictures(6);
  std::vector<std::thread> threads;
  for (std::string& picture : pictures) threads.emplace_back([&] { picture = WorkOn(bracket); });
  for (std::thread& thread : threads) thread.join();
  for (const std::string& picture : pictures) EXPECT_EQ(picture, first);
}

TEST(ShapeOperator, SameTagsAndOrderOnRealParts) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const char* name : {"127460", "139656", "44647"})
    for (const std::string& part : Parts::List()) {
      if (part.find(name) == std::string::npos) continue;
      SCOPED_TRACE(part);
      auto read = [&](QORGeoFactory* iFactory) { return Parts::Read(iFactory, part); };
      const std::string first = WorkOn(read);
      std::vector<std::unique_ptr<char[]>> clutter;
      for (int i = 0; i < 5000; i++) clutter.push_back(std::make_unique<char[]>(16 + 37 * i % 900));
      for (int i = 0; i < 5000; i += 3) clutter[i].reset();
      EXPECT_EQ(WorkOn(read), first);
    }
}

TEST(ShapeOperator, JournalsOfRealPartsAreComplete) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* solid = Parts::Read(&factory, part);
    ASSERT_TRUE(solid);
    QORMathBox box;
    solid->GetBox(box);
    // The corner starts a third of the way along each axis and ends at the far corner of the
    // part's box. For a part from 0 to 30 it goes from 10 to 30.
    const QORMathPoint low = box.GetLow() + (box.GetHigh() - box.GetLow()) / 3.;
    const QORMathVector size = box.GetHigh() - low;
    QORBody* corner = Shapes::Box(&factory, size[0], size[1], size[2], low);
    const std::string state = Runs::StateOf(solid);

    const double length = box.GetDiagonal();
    struct Case {
      const char* name;
      // Builds the operator only when its turn comes, so that each case gets a journal of its own.
      // The lambdas capture by reference and must not outlive this round of the loop.
      std::function<QORTopOperator*(const QORTopData&)> create;
      std::vector<QORBody*> inputs, others;
    } cases[] = {
        {"fuse", [&](auto& d) { return Runs::Fuse(&factory, d, solid, corner); }, {solid, corner}, {}},
        {"cut", [&](auto& d) { return Runs::Cut(&factory, d, solid, corner); }, {solid}, {corner}},
        {"split", [&](auto& d) { return Runs::Split(&factory, d, solid); }, {solid}, {}},
        {"move",
         [&](auto& d) {
           // Moved by the diagonal of its box, the part lands clear of its old place, as no side
           // is longer than that.
           return Runs::Move(&factory, d, solid, {length, 0, 0});
         },
         {solid},
         {}},
        {"fillet", [&](auto& d) { return Runs::FilletSome(&factory, d, solid, 0.003 * length); }, {solid}, {}},
    };
    for (Case& c : cases) {
      SCOPED_TRACE(c.name);
      QORVUXJournalList journal;
      Op run(c.create(QORTopData(nullptr, &journal)));
      if (QORError* error = VUXTkCompatCtx::Run([&] { run->Run(); })) {
        ADD_FAILURE() << error->GetShortMessage();
        error->Flush();
        // An error in one case is noted and the next case goes on with the same solid.
        continue;
      }
      if (!run->GetResult()) continue;  // nothing left of the part, or nothing that OCCT can round
      EXPECT_TRUE(JournalIsComplete(c.inputs, run->GetResult(), &journal, c.others));
      // Compared after each case, so that the trace names the one that changed the solid.
      EXPECT_EQ(Runs::StateOf(solid), state);
    }
  }
}

TEST(Operators, WarningsTellTheirFigures) {
  static const QORMessageKey key("OperatorsTestIsOff", "The face is off by /p1.");
  QORGeoFactory factory;
  QORTopOperator operation(&factory, QORTopData());
  QORVUXDiagnosis* const told = QORCreateDiagnosis(key, &factory, {});
  told->SetRequestParameter(1, "0.7");
  operation.AppendWarning(told);
  // Gives up the test's own hold before the warning is read: the operator must have kept the
  // message and its figure, which the text below then shows in place of /p1.
  told->Release();
  const std::unique_ptr<QORTopOpInError> warning(operation.GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_TRUE(key == warning->GetKey());
  EXPECT_STREQ(warning->GetMessageText().CastToCharPtr(), "The face is off by 0.7.");
}

// A crash leaves all functions without their ends, so that nobody else removes what they have made.
TEST(Operators, CrashesLeaveNothingInTheFactory) {
  struct Crashing : QORTopOperator {
    using QORTopOperator::QORTopOperator;
    int RunOperator() override {
      // No pointer to this box is kept, so only the run itself can know that it has to be removed.
      Shapes::Box(GetFactory(), 1, 2, 3);
      return std::raise(SIGSEGV);
    }
  };
  QORGeoFactory factory;
  QORBody* const kept = Shapes::Box(&factory, 4, 5, 6);
  const int before = ObjectsIn(factory);
  Crashing operation(&factory, QORTopData());
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { operation.Run(); }));
  ASSERT_TRUE(error);
  EXPECT_FALSE(error->IsSoft());
  // Compared with the count before the run and not with 0, since the body made outside the run has
  // to stay.
  EXPECT_EQ(ObjectsIn(factory), before);
  EXPECT_NEAR(Measures::Volume(kept), 120, 1e-9);
}

TEST(Operators, PiecesThatAreJoinedAgainAreToldOnce) { EXPECT_EQ(Runs::CountImagesAfter(16), 1); }
