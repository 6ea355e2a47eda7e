// Persistent operators: errors, warnings, partial results, journals, records.
#include <gtest/gtest.h>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Persistence/PersistentBodyTools.h"
#include "Persistence/PersistentOperator.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

/// Takes faces away from a skin; what else it does is told from outside.
class Peel : public QORPersistentExtTopOperator {
 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  // What the run returns. Whether a kept error is raised or stays a warning hangs on this number,
  // not on the error itself.
  int code = 0;
  // The presets give a run that succeeds and hands over a body with its journal; a test switches
  // what it needs before Run().
  bool wanted = true, error = false, best = false, thrown = false, result = true;

  // False ends the run before RunPersistentOperator() is reached, with the code 0 and no result.
  bool JustBeforeRunPersistentOperator() override { return wanted; }

  int RunPersistentOperator() override {
    QORPersistentBody* skin = GetInputPersistentBody();
    QORListPtrQORPersistentFace faces;
    skin->GetAllFaces(faces);
    QORListPtrQORCell lost;
    // The point lies on the bottom of the box of 10. This face serves only as the place the error
    // names; it need not be the one taken away.
    lost.Append(Shapes::FaceAt(skin->GetBody(), {5, 5, 0}));
    // Positions count from 1, so Size() is the last one. A box keeps five of its six faces.
    faces.RemovePosition(faces.Size());
    QORPersistentBody* rest = GetPersistentCellInfra().CreateExtractPersistentBody(skin, faces);
    // Kept, not thrown: the run goes on and can still hand over its result.
    if (error) GetPersistentCellInfra().SetLastError("TopOpInPeel_ERR_8906", lost, "Test");
    // Has to come before the throw below, or the failed run would have nothing to leave behind.
    if (best) GetRunContext()->SetBestResultPersistentBody(rest);
    // Leaves the method at once, so with this switch neither the journal is filled nor the code
    // returned.
    if (thrown) QORError::Throw(new QORTopOpIntError("Thrown", "Test"));
    if (result) {
      auto* journal = new QORVUXJournalList;
      QORListPtrQORPersistentBody inputs;
      GetInputPersistentBodies(inputs);
      GetPersistentCellInfra().FillVUXJournal(rest, journal, inputs);
      SetPersistentBodyResultAndLastJournalResult(rest, journal);
    }
    return code;
  }
};

// The order of the members matters: box, peel and operation are built from the factory, operation
// from journal and peel as well, and they are destroyed in reverse, the factory last. peel is
// handed to operation and not deleted here; the pointer stays so that a test can set its switches.
struct PeelRun {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORVUXJournalList journal;
  Peel* peel = new Peel(&factory, box, nullptr);
  QORPersistentOperator operation{&factory, QORTopData(nullptr, &journal), peel};
  std::string error;
  int places = 0;

  // Gives the code of the operator, or -1 when an error was thrown. In that case error holds its
  // key, and places counts the cells it names if it is of the kind that has diagnoses.
  int Run() {
    try {
      return operation.Run();
    } catch (QORError* thrown) {
      // The key is copied into a string and the places are read before Flush(), since the error is
      // not to be used after it.
      error = thrown->GetKey();
      if (auto* located = dynamic_cast<QORTopOpInError*>(thrown)) Read(*located);
      thrown->Flush();
      return -1;
    }
  }
  // Empty when there is no warning. Reading one also adds to places, so a check of places has to
  // come after this call.
  std::string GetWarning() {
    QORTopOpInError* warning = operation.GetWarning();
    if (!warning) return "";
    std::string key = warning->GetKey();
    Read(*warning);
    warning->Flush();
    return key;
  }
  // Adds up the cells in the main list of each diagnosis and leaves the context aside. The
  // diagnoses are released one by one once they are read.
  void Read(const QORTopOpInError& iError) {
    QORListPtrQORVUXDiagnosis diagnoses;
    iError.GetDiagnosisList(diagnoses);
    for (QORVUXDiagnosis* diagnosis : diagnoses) {
      QORListPtrQORBody main, context;
      diagnosis->GetLocation(main, context);
      places += main.Size();
      diagnosis->Release();
    }
  }
};

}  // namespace

TEST(PersistentOperator, HandsOverResultAndJournal) {
  PeelRun run;
  EXPECT_EQ(run.Run(), 0);
  // Six sides of 100 each, less the one that was peeled off.
  EXPECT_NEAR(Measures::Area(run.operation.GetResult()), 500, 1e-9);
  EXPECT_TRUE(JournalIsComplete({run.box}, run.operation.GetResult(), &run.journal));
  EXPECT_EQ(run.GetWarning(), "");
}

TEST(PersistentOperator, AKeptErrorIsRaisedOnlyWhenTheRunFailed) {
  {
    PeelRun run;
    run.peel->error = true;
    // With the code 0 the kept error does not disturb the run; it comes back as the warning.
    EXPECT_EQ(run.Run(), 0);
    EXPECT_TRUE(run.operation.GetResult());
    EXPECT_EQ(run.GetWarning(), "TopOpInPeel_ERR_8906");
    EXPECT_EQ(run.places, 1) << "it names the face";
  }
  {
    PeelRun run;
    run.peel->error = true;
    run.peel->code = 1;
    // The same error with the code 1 is thrown, and the -1 comes from the catch in PeelRun::Run().
    EXPECT_EQ(run.Run(), -1);
    EXPECT_EQ(run.error, "TopOpInPeel_ERR_8906");
    EXPECT_EQ(run.places, 1);
  }
  {
    PeelRun run;
    run.peel->code = 1;
    EXPECT_EQ(run.Run(), 1) << "without an error there is only the code";
  }
}

TEST(PersistentOperator, AFailedRunLeavesTheBestItHad) {
  PeelRun run;
  // The best body is set first and then the run throws, so Peel itself hands over neither result
  // nor journal.
  run.peel->best = run.peel->thrown = true;
  run.peel->result = false;
  EXPECT_EQ(run.Run(), -1);
  EXPECT_EQ(run.error, "Thrown");
  ASSERT_TRUE(run.operation.GetResult());
  EXPECT_NEAR(Measures::Area(run.operation.GetResult()), 500, 1e-9);
  // Peel filled no journal here, yet the one of the caller has to tell the whole history of the
  // best body.
  EXPECT_TRUE(JournalIsComplete({run.box}, run.operation.GetResult(), &run.journal));
}

TEST(PersistentOperator, NothingToRunIsNoError) {
  PeelRun run;
  run.peel->wanted = false;
  EXPECT_EQ(run.Run(), 0);
  EXPECT_FALSE(run.operation.GetResult());
}

// The operator is built on the infra of its caller instead of one of its own. So the faces that
// stay are the very same persistent objects before and after, and the two lists can be compared as
// pointers.
TEST(PersistentOperator, SharesTheNamesOfItsCaller) {
  QORGeoFactory factory;
  QORkyvPersistentContext context(&factory);
  QORPersistentCellInfra& infra = context.GetPersistentCellInfra();
  QORPersistentBody* box = infra.CreatePersistentBodyWithNoInfo(Shapes::Box(&factory, 10, 10, 10));
  QORListPtrQORPersistentFace before, after;
  box->GetAllFaces(before);
  auto* peel = new Peel(&factory, box, nullptr, infra);
  QORPersistentOperator operation(&factory, QORTopData(), peel);
  QORPersistentBody* result = nullptr;
  EXPECT_EQ(infra.RunSameInfraOperator(&operation, result, &context), 0);
  ASSERT_TRUE(result);
  result->GetAllFaces(after);
  // Peel drops the last of six faces; taking position 6 from the list of the input leaves the five
  // expected, in the same order.
  before.RemovePosition(6);
  EXPECT_EQ(before, after);

  // What the run was given stays, whoever wants to remove it; what is left over goes.
  QORPersistentBody* input = box;
  // The call takes the pointer by reference and clears it even though the body stays, hence the
  // copy of box in input.
  peel->GetRunContext()->MyRemoveBodyWithCheck(input);
  EXPECT_FALSE(input);
  EXPECT_TRUE(QORTopRibObject::StillExists(box));
  QORPersistentBody* extra = infra.DuplicatePersistentBody(box);
  // Fetched beforehand, because extra is cleared by the removal. A kernel body that no longer has
  // a factory is gone.
  QORBody* kernelBody = extra->GetBody();
  peel->GetRunContext()->MyRemoveBodyWithCheck(extra);
  EXPECT_FALSE(kernelBody->GetFactory());
  // This takes away the persistent body only; the kernel body under it has to keep its factory.
  infra.RemoveBody(box);
  EXPECT_TRUE(peel->GetInputBody()->GetFactory()) << "the input of a run is never removed";
}

TEST(PersistentOperator, SeveralResultsWithJournals) {
  struct Layers : QORPersistentExtTopMultiResult {
    using QORPersistentExtTopMultiResult::QORPersistentExtTopMultiResult;
    int count = 2;
    int RunPersistentOperator() override {
      // Each round adds one copy of the input under its number as a name, so two rounds give the
      // names "1" and "2".
      for (int i = 1; i <= count; i++) {
        QORPersistentBody* layer = GetPersistentCellInfra().DuplicatePersistentBody(GetInputPersistentBody());
        AddResult(layer, new QORVUXJournalList, QORUnicodeString::BuildFromNum(i));
      }
      // A kept error with the code 0 must not make the run fail, just as with a single result.
      GetPersistentCellInfra().SetLastError("Layer", {}, "Test");
      return 0;
    }
  };
  QORGeoFactory factory;
  auto* layers = new Layers(&factory, Shapes::Rectangle(&factory, 2, 3), nullptr);
  QORPersistentMultiResult operation(&factory, QORTopData(), layers);
  EXPECT_EQ(operation.Run(), 0);
  QORListPtrQORBody bodies;
  QORListValQORUnicodeString names;
  operation.GetResultBodies(bodies, names);
  ASSERT_EQ(bodies.Size(), 2);
  EXPECT_EQ(names[2], "2");
  EXPECT_NEAR(Measures::Area(bodies[2]), 6, 1e-9);
  // The same operator runs again, now without adding anything. The error arrives as a pointer, so
  // it is flushed and an int thrown in its stead for EXPECT_THROW to catch by type.
  layers->count = 0;
  EXPECT_THROW(
      try { operation.Run(); } catch (QORError* error) {
        error->Flush();
        throw 0;
      },
      int)
      << "no result at all must not stay silent";
}

TEST(PersistentOperator, AnEarlierResultCanBeHandedOutAgain) {
  PeelRun run;
  // With 0 no context is made, with 1 there is one. Its status is 0 until an old result has been
  // added.
  EXPECT_EQ(run.operation.GetContextForFastRun(0), nullptr);
  run.Run();
  QORContextForFastRun* fast = run.operation.GetContextForFastRun(1);
  ASSERT_TRUE(fast);
  EXPECT_EQ(fast->GetStatus(), 0);
  fast->AddOldResult(run.operation.GetResult(), &run.journal, nullptr);
  EXPECT_NE(fast->GetStatus(), 0);
  // On a copy of the input the old journal holds, told of the cells of the copy.
  QORBody* copy = Shapes::Copy(&run.factory, run.box);
  fast->ReplaceOldInput(run.box, copy);
  QORListPtrQORGeometry gone;
  // Collects what the items of the old journal start from. The list must not be empty, or the loop
  // after it would check nothing.
  for (QORVUXJournalItem* item : fast->GetOldJournal()->GetItems()) gone.Append(*item->GetFirstObjs());
  EXPECT_TRUE(gone.Size());
  for (QORGeometry* cell : gone) EXPECT_TRUE(copy->Contains(static_cast<QORCell*>(cell)));
}

namespace {

/// An element that goes into a record with one number.
struct Depth : QORkyvStreamableAlgoElt {
  using QORkyvStreamableAlgoElt::QORkyvStreamableAlgoElt;
  int depth = 0;
  void Stream(QORMathStream& ioStream) override { ioStream.WriteLong(depth, "Depth"); }
  // The object it is called on serves only as a reader and stays unchanged: the number goes into a
  // new element, which enters chain 0 of the context through its constructor.
  void UnStream(QORMathStream& ioStream, QORGeoFactory*, QORTopOperator*) override {
    auto* read = new Depth(GetPersistentContext(), GetPersistentContext()->GetChain(0));
    ioStream.ReadLong(read->depth, "Depth");
  }
};
struct DepthContext : QORkyvPersistentContext {
  explicit DepthContext(QORGeoFactory* iFactory, QORPersistentExtTopOperator* iOperator = nullptr)
      : QORkyvPersistentContext(iFactory, iOperator) {
    // UnStream() puts its elements into chain 0, so the chain has to be there before a record is
    // read.
    AddChain(new QORkyvChainMaster(0, 1, "Depths"));
  }
  QORkyvStreamableAlgoElt* GetInputDataObject() override { return new Depth(this); }
};

}  // namespace

TEST(RunContext, ChainsNumberAndOwnTheirElements) {
  QORGeoFactory factory;
  DepthContext context(&factory);
  QORkyvChainMaster* chain = context.GetChain(0);
  EXPECT_EQ(context.GetChain(1), nullptr);
  for (int i = 1; i <= 3; i++) (new Depth(&context, chain))->depth = 10 * i;
  // Deleting an element takes it out of its chain. Its number is not given out again: two elements
  // are left, and the last number is still 3.
  delete chain->GetElement(2);
  EXPECT_EQ(chain->GetNumberOfElements(), 2);
  EXPECT_EQ(chain->GetLastNumber(), 3);
  // Without an element NextElt() starts at the front, and after the last one it gives null. The
  // walk goes from number 1 to number 3, over the gap.
  QORkyvAlgoElt* first = NextElt(chain);
  QORkyvAlgoElt* last = NextElt(chain, first);
  EXPECT_EQ(last->GetNumber(), 3);
  EXPECT_EQ(NextElt(chain, last), nullptr);
  QORVUXOutput out("", 3);
  // A null object must add nothing to the text, so only the class name and "_3" are expected.
  out << QORkyvObjName(last) << QORkyvObjName(nullptr);
  EXPECT_STREQ(out.Get(), (std::string(last->GetMetaClass()->GetName()) + "_3").c_str());

  QORMathStream written;
  context.WriteMultiInputData(written);
  for (const bool isOfOperator : {false, true}) {  // whoever asks the operator gets what its context tells
    PeelRun run;
    DepthContext other(&run.factory, isOfOperator ? run.peel : nullptr);
    QORMathStream read{QORMathStreamBuffer(written.GetFields())};
    // In the second round the operator does the reading, but the elements have to arrive in the
    // context that was built with it.
    isOfOperator ? run.peel->ReadMultiInputData(read) : other.ReadMultiInputData(read);
    ASSERT_EQ(other.GetChain(0)->GetNumberOfElements(), 2);
    // The record holds the depths 10 and 30; the deleted 20 was never written, so 30 is now the
    // second.
    EXPECT_EQ(static_cast<Depth*>(other.GetChain(0)->GetElement(2))->depth, 30);
  }
}

TEST(RunContext, ProgressAndInterruptionAreThoseOfTheOperator) {
  QORGeoFactory factory;
  QORVUXProgressBar bar;
  QORExtTopOperator operation(&factory);
  operation.SetParentProgressBar(&bar, 0, 100);
  QORkyvContext context(&factory, &operation);
  // 30 of 60 is 50 percent, and it is passed on to the bar of the operator.
  EXPECT_TRUE(context.SetProgress(30, 60));
  EXPECT_NEAR(context.GetProgress(), 50, 1e-9);
  // The child covers the stretch from 50 to 100 of its parent, so its own 50 percent are 50 + 25 =
  // 75 there.
  QORVUXProgressBar* step = context.CreateAChildProgressBar(50, 100);
  step->SetProgress(50);
  step->Release();
  EXPECT_NEAR(bar.GetProgress(), 75, 1e-9);
  context.SetInterruptionRequested(1);
  // Asking with 0 does not take back a request that was made before.
  context.SetInterruptionRequested(0);
  EXPECT_TRUE(context.GetInterruptionRequested());
  EXPECT_TRUE(context.IsInterrupted(0, -1, "Test"));
  EXPECT_FALSE(context.SetProgress(0, 0));
}

TEST(RibObject, TagsRestartUnlessALargerRunIsOpen) {
  struct Object : QORTopRibObject {};
  // Every Object takes the next tag when it is built. The reset at level 3 starts at 1; the one at
  // level 2 comes while 3 is open and lets the count go on.
  QORTopRibObject::ResetMaxTag(3);
  EXPECT_EQ(Object().GetTag(), 1);
  QORTopRibObject::ResetMaxTag(2);
  EXPECT_EQ(Object().GetTag(), 2);
  // One such call is not enough after two resets: the next Object still gets 3. Only after the
  // second call does level 1 start again at 1.
  QORTopRibObject::ResetMinOperatorLevelForReset();
  QORTopRibObject::ResetMaxTag(1);
  EXPECT_EQ(Object().GetTag(), 3);
  QORTopRibObject::ResetMinOperatorLevelForReset();
  QORTopRibObject::ResetMaxTag(1);
  EXPECT_EQ(Object().GetTag(), 1);

  auto* gone = new Object;
  EXPECT_TRUE(QORTopRibObject::StillExists(gone));
  delete gone;
  EXPECT_FALSE(QORTopRibObject::StillExists(gone));
  QORError* hard = QORVUXInterruptCreation();
  // An interruption is not swallowed here: the answer is false and the error still has to be
  // flushed by the caller.
  EXPECT_FALSE(QORTopRibObject::FilteredFlush(hard));
  hard->Flush();
}
