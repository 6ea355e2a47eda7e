// Objects that wait for each other are built in an order that works.
#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <thread>

#include "Base/Progress.h"
#include "Geometry/Factory.h"
#include "Persistence/BuildableObject.h"
#include "Topology/Operator.h"

namespace {

// Runs a builder over small objects that wait for each other and compares the order in which
// things happen with a text log. Each Part installs a PartConstructor on itself, Workshop::Run
// hands the parts to a builder, and the constructor declares the waits, notes its name and reports
// success or failure. The parts, their constructors and the builder share the oracle of one
// Workshop, so a Workshop has to outlive its parts. The last tests leave the builder aside and
// check the errors, warnings and progress that the oracle passes on.
struct Workshop;

/// An object that notes what happens to it. What its constructor does is told by functions.
struct Part : QORAutoBaseBuildableObject {
  Part(Workshop& ioShop, const char* iName);
  void OnFailure() override;
  // Counted rather than flagged, so that a test can see a second call for the same part.
  void FreeUselessDataAfterConstruction() override { freed++; }
  Workshop& shop;
  std::string name;
  std::vector<Part*> waits;
  // Returning false leads to SetFailure; throwing leaves the constructor with neither SetBuilt nor
  // SetFailure called.
  std::function<bool(Part&)> build;  // none: it is built
  // Gives a new constructor for the same part, or null if there is none. It may append
  // constructors for other parts to the list.
  std::function<QORAutoBaseConstructor*(Part&, QORListPtrQORAutoBaseConstructor&)> replace;
  // The first is the answer when the part is found in a cycle; the second makes the constructor
  // test each link before declaring it.
  bool givesWay = false, careful = false;
  // Atomic because several builders on different threads may reach the same part.
  std::atomic<int> built{0}, freed{0};
};

struct Workshop {
  // Declared first because the thread context and the oracle take its address and tolerance when
  // they are initialised.
  QORGeoFactory factory;
  QORAutoBaseThreadContext thread{&factory};
  QORTopOracle oracle{nullptr, *factory.GetTolerance(), &thread, nullptr};
  std::mutex mutex;
  std::string log;
  // Locked since parts are built on several threads. A space follows each entry, which is why the
  // expected logs end in one.
  void Note(const std::string& iText) {
    const std::lock_guard lock(mutex);
    log += iText + " ";
  }
  // The group sizes divide iParts in order: {2, 2} with a, b, c, d makes the groups a, b and c, d.
  // Context and builder are new for each call, so what carries over to a second run is the state
  // of the parts themselves.
  void Run(const std::vector<Part*>& iParts, const std::vector<int>& iGroups = {}) {
    QORListPtrQORAutoBaseBuildableObject parts;
    QORRawCollint groups;
    for (Part* part : iParts) parts.Append(part);
    for (int size : iGroups) groups.Append(size);
    QORAutoBaseConstructionContext context(&oracle, &thread);
    QORAutoBaseObjectBuilder builder(&oracle, &context, true);
    builder.AppendObjects(parts, groups);
    builder.Run();
  }
};

struct PartConstructor : QORAutoBaseConstructor {
  explicit PartConstructor(Part& ioPart) : QORAutoBaseConstructor(&ioPart.shop.oracle), part(ioPart) {
    SetBuildableObject(&part);
  }
  // The limit of 100 steps is ample here: the deepest chain, in the grid of 25 rows, has 24 links.
  void DeclareExpectations() override {
    for (Part* other : part.waits)
      if (!part.careful || !WouldExpectingLinkCreationCreateACycle(other, 100)) SetExpecting(other);
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override {
    // Status 0 means built. This check holds the ordering rule in each test, also where the log is
    // not compared.
    for (Part* other : part.waits) EXPECT_EQ(other->GetStatus(), 0) << part.name << " before " << other->name;
    // Counts attempts, since it is raised before the outcome is known; the name is noted at the
    // same point, so a failing part logs "bad" and then "!bad".
    part.built++;
    part.shop.Note(part.name);
    if (!part.build || part.build(part))
      SetBuilt();
    else
      SetFailure();
  }
  QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther) override {
    return part.replace ? part.replace(part, ioFurther) : nullptr;
  }
  bool IsGeneratingAnExpectingCycle(const QORListPtrQORAutoBaseBuildableObject& iCycle,
                                    QORListPtrQORAutoBaseBuildableObject&) override {
    // A constructor may only be asked about a cycle that its own part belongs to.
    EXPECT_TRUE(iCycle.Locate(&part));
    return part.givesWay;
  }
  Part& part;
};

/// Builds without waiting for anything.
struct SimpleConstructor : QORAutoBaseConstructor {
  // The name is separate from that of the part, so the log tells which constructor did the work,
  // as in "bad" and "bad2".
  SimpleConstructor(Part& ioPart, const char* iName)
      : QORAutoBaseConstructor(&ioPart.shop.oracle), part(ioPart), name(iName) {
    SetBuildableObject(&part);
  }
  // Leaves part.built alone, which counts the runs of PartConstructor only.
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override {
    part.shop.Note(name);
    SetBuilt();
  }
  Part& part;
  // A copy is needed: one caller passes the c_str() of a temporary string.
  std::string name;
};

// Defined down here because it creates a PartConstructor, which must be a complete type by then.
Part::Part(Workshop& ioShop, const char* iName)
    : QORAutoBaseBuildableObject(&ioShop.oracle), shop(ioShop), name(iName) {
  SetConstructor(new PartConstructor(*this));
}
void Part::OnFailure() { shop.Note("!" + name); }

}  // namespace

TEST(Build, GroupsInOrderAndWhatIsExpectedFirst) {
  Workshop shop;
  Part a(shop, "a"), b(shop, "b"), c(shop, "c"), d(shop, "d"), unlisted(shop, "u");
  a.waits = {&c};
  b.waits = {&unlisted};
  // c is built early, in the first group, and must not appear again when its own group is reached.
  shop.Run({&a, &b, &c, &d}, {2, 2});
  // In the first group a waits for c of the second one, b for an object of no list.
  EXPECT_EQ(shop.log, "c a u b d ");
  for (Part* part : {&a, &b, &c, &d, &unlisted}) {
    EXPECT_EQ(part->GetStatus(), 0);
    EXPECT_EQ(part->freed, 1);
  }
  shop.Run({&a, &b, &c, &d});
  EXPECT_EQ(a.built, 1) << "what stands is not built again";
}

TEST(Build, OneFailureCostsOnlyThoseThatNeedIt) {
  Workshop shop;
  Part bad(shop, "bad"), worse(shop, "worse"), needs(shop, "needs"), other(shop, "other");
  bad.build = [](Part&) { return false; };
  // The return type is spelled out because a body without a return statement would be deduced as
  // void, which does not fit a function giving bool.
  worse.build = [](Part&) -> bool { QORError::Throw(new QORTopOpIntError("Broken", "Test")); };
  needs.waits = {&other, &worse};
  shop.Run({&bad, &worse, &needs, &other});
  EXPECT_EQ(shop.log, "bad !bad worse !worse other !needs ");
  EXPECT_EQ(bad.GetStatus(), 3);
  EXPECT_EQ(worse.GetStatus(), 3);
  // Status 3 marks a part whose own construction failed, 4 one that was given up because something
  // it waits for failed. The constructor of needs is not run, so its plain name is missing from
  // the log.
  EXPECT_EQ(needs.GetStatus(), 4);
  EXPECT_EQ(other.GetStatus(), 0);
}

TEST(Build, ReplacementsAreTriedAndTakeOtherObjectsAlong) {
  Workshop shop;
  Part bad(shop, "bad"), lost(shop, "lost"), late(shop, "late"), needs(shop, "needs");
  bad.build = lost.build = [](Part&) { return false; };
  late.waits = {&lost};
  bad.replace = [&](Part& part, QORListPtrQORAutoBaseConstructor& further) -> QORAutoBaseConstructor* {
    // This takes the place of the constructor of late that waits for lost, so "late" is never
    // logged and the failure of lost no longer matters to it.
    further.Append(new SimpleConstructor(late, "late2"));
    return new SimpleConstructor(part, "bad2");
  };
  needs.waits = {&bad, &late};
  shop.Run({&bad, &lost, &late, &needs});
  EXPECT_EQ(shop.log, "bad bad2 lost !lost late2 needs ");
  EXPECT_EQ(bad.GetStatus(), 0);
  EXPECT_EQ(late.GetStatus(), 0) << "its new constructor does not need what was lost";
}

TEST(Build, CyclesAreBrokenWhereAConstructorGivesWay) {
  for (bool givesWay : {false, true}) {
    Workshop shop;
    Part a(shop, "a"), b(shop, "b"), c(shop, "c"), apart(shop, "x");
    a.waits = {&b};
    b.waits = {&c};
    c.waits = {&a};
    b.givesWay = givesWay;
    // c has no replacement, so the cycle can only be opened at a or b.
    for (Part* part : {&a, &b})
      part->replace = [](Part& one, QORListPtrQORAutoBaseConstructor&) -> QORAutoBaseConstructor* {
        return new SimpleConstructor(one, (one.name + "2").c_str());
      };
    shop.Run({&a, &b, &c, &apart});
    // If b gives way, b2 waits for nothing, then a can follow b and c can follow a. If nobody
    // gives way, a is replaced, then c follows a and b follows c. x is outside the cycle and comes
    // first.
    EXPECT_EQ(shop.log, givesWay ? "x b2 a c " : "x a2 c b ");
  }
  // Without replacement one object is lost, and those behind it.
  Workshop shop;
  Part a(shop, "a"), b(shop, "b");
  a.waits = {&b};
  b.waits = {&a};
  shop.Run({&a, &b});
  EXPECT_EQ(a.GetStatus(), 3);
  EXPECT_EQ(b.GetStatus(), 4);
}

TEST(Build, InterruptionLeavesTheRun) {
  Workshop shop;
  // Static so that lambdas without a capture can use it; it is set anew below because it outlives
  // a single run of the test.
  static std::atomic<bool> stop;
  stop = false;
  QORVUXProgressBar bar;
  bar.SetInterruptFunction([](int, int) -> unsigned char { return stop; });
  shop.oracle.SetVUXProgressBar(&bar);
  Part a(shop, "a"), b(shop, "b");
  // The assignment yields true, so a still counts as built; the interruption takes effect before b
  // is begun.
  a.build = [](Part&) { return stop = true; };
  try {
    shop.Run({&a, &b});
    ADD_FAILURE() << "not interrupted";
  } catch (QORError* error) {
    EXPECT_EQ(error->GetId(), 110);
    error->Flush();
  }
  EXPECT_EQ(a.GetStatus(), 0);
  EXPECT_EQ(b.built, 0);
}

TEST(Build, WaitAndFailureConstructors) {
  Workshop shop;
  Part a(shop, "a"), waits(shop, "w"), never(shop, "n"), atOnce(shop, "o");
  waits.UseWaitConstructor([&] {
    QORListPtrQORAutoBaseBuildableObject list;
    list.Append(&a);
    return list;
  }());
  never.UseFailureConstructor();
  // With nothing to wait for the object is built on the spot, without any run.
  atOnce.UseWaitConstructor({});
  EXPECT_EQ(atOnce.GetStatus(), 0);
  shop.Run({&waits, &never});
  // a is in no list passed to Run and is built because waits needs it. "w" and "n" are missing
  // since their PartConstructor has been replaced.
  EXPECT_EQ(shop.log, "!n a ");
  EXPECT_EQ(waits.GetStatus(), 0);
  EXPECT_EQ(never.GetStatus(), 3);
}

TEST(Build, LinksThatWouldCloseACircle) {
  Workshop shop;
  Part a(shop, "a"), b(shop, "b"), c(shop, "c");
  b.GetConstructor()->SetExpecting(&a);
  c.GetConstructor()->SetExpecting(&b);
  // c expects b and b expects a, so a link from a to c would close the circle after two steps. The
  // search stops at the given depth: 5 finds it, 1 does not.
  EXPECT_TRUE(a.GetConstructor()->WouldExpectingLinkCreationCreateACycle(&c, 5));
  EXPECT_FALSE(a.GetConstructor()->WouldExpectingLinkCreationCreateACycle(&c, 1)) << "two steps away";
  EXPECT_FALSE(c.GetConstructor()->WouldExpectingLinkCreationCreateACycle(&a, 5));
}

TEST(Build, ThreadsShareWhatTheyWaitFor) {
  // A grid of objects, each waiting for two of the row before, dealt out to four builders.
  constexpr int width = 8, rows = 25, threads = 4;
  for (int round = 0; round < 20; round++) {
    Workshop shop;
    std::vector<std::unique_ptr<Part>> parts;
    for (int i = 0; i < width * rows; i++) {
      parts.push_back(std::make_unique<Part>(shop, "p"));
      // The second index wraps round within the row: part 15 waits for 7 and for (1 - 1) * 8 + 16
      // % 8 = 0.
      if (i >= width)
        parts[i]->waits = {parts[i - width].get(), parts[(i / width - 1) * width + (i + 1) % width].get()};
      parts[i]->careful = i % 3 == 0;
      // Giving up the processor in the middle of a construction lets other threads come upon a
      // part that is begun but not finished.
      if (i % 7 == 0) parts[i]->build = [](Part&) { return std::this_thread::yield(), true; };
    }
    std::vector<std::unique_ptr<QORAutoBaseConstructionContext>> contexts;
    std::vector<std::unique_ptr<QORAutoBaseObjectBuilder>> builders;
    std::vector<std::unique_ptr<QORAutoBaseThreadObjectBuilder>> runs;
    std::vector<QORVUXThread*> table;
    for (int t = 0; t < threads; t++) {
      contexts.push_back(std::make_unique<QORAutoBaseConstructionContext>(&shop.oracle));
      builders.push_back(std::make_unique<QORAutoBaseObjectBuilder>(&shop.oracle, contexts[t].get(), false));
      QORListPtrQORAutoBaseBuildableObject mine;
      // Dealt from the end, so each builder starts with parts whose waits are not built yet. Part
      // 199 waits for 191, which is in the same list, and for 184, which is in another one, so
      // builders depend on each other.
      for (size_t i = t; i < parts.size(); i += threads) mine.Append(parts[parts.size() - 1 - i].get());
      builders[t]->AppendObjects(mine, {});
      runs.push_back(std::make_unique<QORAutoBaseThreadObjectBuilder>(builders[t].get()));
      table.push_back(runs[t].get());
    }
    QORVUXThreadManager::MultiRun(table.data(), threads, threads);
    for (auto& part : parts) {
      ASSERT_EQ(part->GetStatus(), 0);
      // Two builders may need the same part at once, yet only one of them may build it.
      ASSERT_EQ(part->built, 1);
      ASSERT_EQ(part->freed, 1);
    }
  }
}

TEST(Oracle, KeepsTheFirstErrorAndSendsWarnings) {
  Workshop shop;
  QORTopOracle& oracle = shop.oracle;
  EXPECT_TRUE(oracle.NoErrorAttached());
  oracle.AttachError(new QORTopOpIntError("First", "Test"));
  oracle.AttachError(new QORTopOpIntError("Second", "Test"));
  EXPECT_STREQ(oracle.GetAttachedError()->GetKey(), "First");

  QORExtTopOperator master(&shop.factory);
  oracle.SetMasterOperator(&master);
  // The number at the end of the key is what the diagnosis reports as its id, so removing 8101
  // takes away both "Small" entries and leaves one.
  for (const char* key : {"Small_8101", "Twisted_8102", "Small_8101"}) {
    auto* warning = new QORVUXDiagnosis(key, "Test");
    oracle.SendWarning(warning);
    // Gives up the reference held here; the warning is still expected to arrive below.
    warning->Release();
  }
  oracle.RemoveWarning(8101);
  oracle.ReallySendWarnings();
  QORTopOpInError* warning = master.GetWarning();
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis diagnoses;
  warning->GetDiagnosisList(diagnoses);
  ASSERT_EQ(diagnoses.Size(), 1);
  EXPECT_EQ(diagnoses[1]->GetId(), 8102);
  diagnoses[1]->Release();
  warning->Flush();
}

TEST(Oracle, ProgressIsSharedByWeight) {
  Workshop shop;
  QORVUXProgressBar bar;
  shop.oracle.SetVUXProgressBar(&bar);
  QORAutoBaseProgressBar& steps = *shop.oracle.ReadProgressBar();
  steps.AddStep(-2, 1);
  steps.AddStep(-4, 3);
  // The weights 1 and 3 make the first step a quarter of the bar; with one of its two substeps
  // done that is 100 * 1/4 * 1/2 = 12.5.
  steps.StartStep(-2, 2);
  steps.SetSubstep(1);
  EXPECT_NEAR(bar.GetProgress(), 12.5, 1e-9);  // half of a quarter
  {
    QORAutoBaseProgressBar child(&shop.oracle);
    child.AddStep(1, 1);
    child.AddStep(2, 1);
    // Starting the second step completes the first, hence 25. The child then spreads its own steps
    // over the remaining 75, so its second half begins at 25 + 37.5 = 62.5.
    steps.StartStepWithChildBar(-4, &child);
    EXPECT_NEAR(bar.GetProgress(), 25, 1e-9);
    child.StartStep(2);
    EXPECT_NEAR(bar.GetProgress(), 62.5, 1e-9);  // and half of three quarters
    child.StartStep(7);
    EXPECT_NEAR(bar.GetProgress(), 62.5, 1e-9) << "a step that nobody knows";
  }
  // Fills the bar although the second step of the child was started and not finished.
  steps.ForceComplete();
  EXPECT_NEAR(bar.GetProgress(), 100, 1e-9);
}
