#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Operators/Assemble.h"
#include "QORAutoFilletMessages.h"
#include "QORFilletAssistantSubSet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

using Link = QORFilletAssistantGroupLink;

/// The steps: a loaded group with its number, f for a fillet and m for a merge with the number of entries; a capital F
/// may leave edges sharp.
std::string Write(const QORTopFilletAssistantOperationSet& iSteps) {
  std::ostringstream text;
  for (int i = 1, count, number; i <= iSteps.GetNbOperations(); i++) {
    const QORTopFilletAssistantOperation& step = iSteps.GetOperation(i);
    const char* kind = step.IsMerge(count) ? "m" : "";
    if (step.IsAutoFillet(count, number)) kind = step.IsFinalFillet() || step.IsFinalMergedGroupFillet() ? "F" : "f";
    text << (i > 1 ? " " : "") << kind << count;
  }
  return text.str();
}

/// Two plates 10 thick at a right angle: 40 x 40 x 20 over all.
QORBody* Bracket(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {10, 0, 10}, {10, 0, 40}, {0, 0, 40}}, {0, 20, 0});
}

/// A block 20 x 20 x 10; on its left half stands a roof that leans back from the upper front edge. Where this ends, a
/// concave edge meets three convex ones.
QORBody* HalfRoof(QORGeoFactory* iFactory) {
  const std::unique_ptr<QORTopOperator> join(
      QORPGMCreateDynBoolean(iFactory, QORTopData(), 1, Shapes::Box(iFactory, 20, 20, 10),
                             Shapes::Bar(iFactory, {{0, 0, 10}, {0, 20, 10}, {0, 20, 20}, {0, 5, 20}}, {10, 0, 0})));
  join->Run();
  return join->GetResult();
}

struct Proposal {
  int groups = 0, steps = 0;
  std::string program;
};

Proposal Ask(QORBody* iBody, double iRadius) {
  const std::unique_ptr<QORTopFilletAssistant> assistant(
      QORCreateTopFilletAssistant(iBody->GetFactory(), QORTopData(), iBody, iRadius, iRadius));
  assistant->Run();
  const std::unique_ptr<QORTopFilletAssistantGroupSet> groups(assistant->GetFilletAssistantGroupSet());
  const std::unique_ptr<QORTopFilletAssistantOperationSet> steps(assistant->GetFilletAssistantOperationSet());
  EXPECT_EQ(assistant->GetFilletAssistantGroupSet(), nullptr);
  EXPECT_EQ(assistant->GetFilletAssistantOperationSet(), nullptr);
  return {groups->GetNbGroups(), steps->GetNbOperations(), Write(*steps)};
}

}  // namespace

TEST(FilletAssistant, PartsWithPlainCornersAreRoundedAtOnce) {
  QORGeoFactory factory;
  const Proposal box = Ask(Shapes::Box(&factory, 40, 30, 20), 5);
  EXPECT_EQ(box.groups, 6);
  EXPECT_EQ(box.steps, 7);
  EXPECT_EQ(box.program.substr(box.program.size() - 3), " F6");
  EXPECT_EQ(Ask(Shapes::Box(&factory, 40, 30, 1.5), 2).program, box.program);  // a thin plate gets round all the same
  const Proposal bracket = Ask(Bracket(&factory), 5);
  EXPECT_EQ(bracket.groups, 8);
  EXPECT_EQ(bracket.steps, 9);
  EXPECT_EQ(bracket.program.substr(bracket.program.size() - 3), " F8");
  // The wall between two boxes is a side of both.
  const Proposal twins = Ask(Shapes::TwinBoxes(&factory), .5);
  EXPECT_EQ(twins.groups, 12);
  EXPECT_EQ(twins.program.substr(twins.program.size() - 4), " F12");
}

TEST(FilletAssistant, ConcaveEdgesOfMixedCornersGoFirst) {
  QORGeoFactory factory;
  const Proposal roof = Ask(HalfRoof(&factory), 1);
  EXPECT_EQ(roof.groups, 9);  // of the block with its back in one, five; of the roof, three; the left side
  EXPECT_EQ(roof.steps, 9 + 2);
  EXPECT_NE(roof.program.find(" f2 "), std::string::npos) << roof.program;
  EXPECT_EQ(roof.program.substr(roof.program.size() - 3), " F8");
}

// Ribs 2 thick: their tops have no room for two balls of 1.5 side by side.
TEST(FilletAssistant, FilletsThatMeetOnNarrowFacesAreLaidAfterTheOthers) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::RibbedPlate(&factory, 3);
  EXPECT_EQ(Ask(plate, .5).program.find('f'), std::string::npos);
  EXPECT_NE(Ask(plate, 1.5).program.find('f'), std::string::npos);
}

TEST(MetaFillet, GivesTheSameSolidAsOneRun) {
  struct {
    const char* name;
    QORBody* (*make)(QORGeoFactory*);
    double convex, concave;
  } const cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 40, 30, 20); }, 5, 5},
      {"bracket", Bracket, 2, 3},
      {"roof", HalfRoof, .5, .5},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun single, meta;
    QORBody *const part = one.make(&single.factory), *const same = one.make(&meta.factory);
    QORBody* const expected =
        single.Result(QORCreateTopSingleAutoFillet(&single.factory, single.data, part, one.convex, one.concave));
    EXPECT_TRUE(ReplaysAlike(*single.operation));
    QORTopAutoFillet* const inSteps =
        QORCreateTopMetaAutoFillet(&meta.factory, meta.data, same, one.convex, one.concave);
    const QORVar<QORVUXProgressBar> progress(new QORVUXProgressBar);
    progress->Release();
    inSteps->RequireExtensible()->SetParentProgressBar(progress, 0, 50);
    QORBody* const found = meta.Result(inSteps);
    EXPECT_EQ(progress->GetProgress(), 50);
    EXPECT_EQ(meta.operation->GetWarning(), nullptr);
    EXPECT_NEAR(Measures::Volume(found), Measures::Volume(expected), 1e-3);
    EXPECT_TRUE(Measures::IsValid(found));
    EXPECT_TRUE(JournalIsComplete({same}, found, &meta.journal));
    EXPECT_TRUE(ReplaysAlike(*meta.operation));
  }
}

// Beside a low step edges get less than their radius, but none stays sharp: steps have nothing to win.
TEST(MetaFillet, SmallerFilletsAreNoReasonForSteps) {
  double volumes[2];
  for (const bool inSteps : {false, true}) {
    OneRun run;
    QORBody* const part =
        Shapes::Bar(&run.factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 3}, {20, 0, 3}, {20, 0, 20}, {0, 0, 20}}, {0, 20, 0});
    volumes[inSteps] =
        Measures::Volume(run.Result(inSteps ? QORCreateTopMetaAutoFillet(&run.factory, run.data, part, 2, 2)
                                            : QORCreateTopSingleAutoFillet(&run.factory, run.data, part, 2, 2)));
  }
  EXPECT_NEAR(volumes[true], volumes[false], 1e-6);
}

// A fillet of 0.5 mm is not allowed at one lower edge of the half roof. That calls for steps, which end with the same.
TEST(MetaFillet, WhatMayNotBecomeRoundStaysSharpInStepsToo) {
  double volumes[2];
  for (const bool inSteps : {false, true}) {
    OneRun run;
    QORBody* const part = HalfRoof(&run.factory);
    QORTopAutoFillet* const fillet = inSteps ? QORCreateTopMetaAutoFillet(&run.factory, run.data, part, 1, 1)
                                             : QORCreateTopSingleAutoFillet(&run.factory, run.data, part, 1, 1);
    QORListValQORAutoFilletRadiusData radii;
    radii.Append(QORAutoFilletRadiusData(Shapes::EdgeAt(part, {20, 10, 0}), .5));
    fillet->SetRadData(radii);
    fillet->SetFatalMinRadiusForCheck(.8);
    QORBody* const rounded = run.Result(fillet);
    volumes[inSteps] = Measures::Volume(rounded);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
    const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
    ASSERT_TRUE(warning);
    EXPECT_STREQ(warning->GetKey(), QORFilletEdgesStaySharp);
  }
  EXPECT_NEAR(volumes[true], volumes[false], 1e-6);
}

// Once this one was better in steps than at once. What first steps have laid is no fillet of the part that was given.
TEST(MetaFillet, StepsAreNotSeen) {
  OneRun run;
  QORBody* const plate = Shapes::Box(&run.factory, 40, 30, 15);
  const std::unique_ptr<QORTopOperator> pocket(QORPGMCreateDynBoolean(
      &run.factory, QORTopData(), 3, plate, Shapes::Box(&run.factory, 4.8, 14.01, 12.26, {0.49, 6.73, 14.32})));
  pocket->Run();
  QORBody* const part = pocket->GetResult();
  QORTopAutoFillet* const fillet = QORCreateTopMetaAutoFillet(&run.factory, run.data, part, 2.34, 2.34);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  QORListPtrQORVUXDiagnosis messages;
  if (warning) warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    EXPECT_STRNE(message->GetKey(), QORFilletsOfSameRadius);
    message->Release();
  }
}

namespace {

/// Groups without faces, numbered from 1.
struct Graph {
  explicit Graph(int iCount) {
    for (int i = 0; i < iCount; i++) set.Add<QORFaceFilletAssistantGroup>(QORListPtrQORFace());
  }
  QORVUXFilletAssistantGroup& operator[](size_t iNumber) { return *set.GetGroups()[iNumber - 1]; }
  Link& Join(size_t iOne, size_t iOther, int iType) { return (*this)[iOne].AddLink((*this)[iOther], iType); }
  std::string Program() {
    const std::unique_ptr<QORTopFilletAssistantOperationSet> steps(
        QORFilletAssistantOperationBuilder(set, nullptr, nullptr).ComputeOperationSet());
    return Write(*steps);
  }
  QORVUXFilletAssistantGroupSet set;
};

}  // namespace

TEST(FilletAssistant, GroupsHaveOneLinkOfEachKind) {
  Graph graph(2);
  Link& convex = graph.Join(1, 2, Link::Convex);
  EXPECT_EQ(&graph.Join(2, 1, Link::Convex), &convex);
  EXPECT_NE(&graph.Join(1, 2, Link::Concave), &convex);
  EXPECT_EQ(&graph.Join(1, 1, Link::Concave), &graph.Join(1, 1, Link::Convex));
  EXPECT_EQ(graph[1].GetLinks().size(), 3u);
  EXPECT_EQ(graph[2].GetLinks().size(), 2u);
}

TEST(FilletAssistant, CouplingsGiveWayToLargerOnes) {
  Graph graph(4);
  Link &a = graph.Join(1, 2, 1), &b = graph.Join(2, 3, 1), &c = graph.Join(3, 4, 1);
  Link::CoupleLinks({&a, &b}, 1);
  Link::CoupleLinks({&b, &c}, 2);  // reaches beyond the first one, which stays
  EXPECT_EQ(b.GetCouplings(), (std::vector<Link::Coupling>{{&a, 1}, {&c, 2}}));
  Link::CoupleLinks({&a, &b, &c}, 3);
  EXPECT_EQ(b.GetCouplings(), (std::vector<Link::Coupling>{{&a, 3}, {&c, 3}}));
}

// Of equal groups the last one ranks first, and the first of the ranks is loaded last.
TEST(FilletAssistant, StepsFollowTheLinks) {
  EXPECT_EQ(Graph(1).Program(), "1 F1");
  EXPECT_EQ(Graph(2).Program(), "1 2 F2");

  // 1 and 2 meet along a concave edge, which hangs together with the convex ones round them.
  Graph corner(5);
  Link& odd = corner.Join(1, 2, Link::Concave);
  std::vector<Link*> ring{&odd};
  for (const auto& [one, other] : {std::pair<size_t, size_t>{2, 3}, {3, 4}, {4, 1}})
    ring.push_back(&corner.Join(one, other, Link::Convex));
  corner.Join(5, 3, Link::Convex), corner.Join(5, 1, Link::Convex);
  EXPECT_EQ(corner.Program(), "1 2 3 4 5 F5");
  Link::CoupleLinks(ring, 1);
  EXPECT_EQ(corner.Program(), "1 2 f2 3 4 5 F4");

  // Convex edges of 3 go before the concave one that joins it with 1. 2 has no others, and goes with them.
  Graph hanging(4);
  Link &ridge = hanging.Join(4, 3, Link::Convex), &notch = hanging.Join(3, 1, Link::Concave);
  hanging.Join(3, 2, Link::Convex), hanging.Join(1, 4, Link::Concave);
  Link::CoupleLinks({&ridge, &notch}, 1);
  EXPECT_EQ(hanging.Program(), "2 3 4 f3 1 F2");

  // Convex edges lead from 4 over 1 to 3, where a concave one to 2 ends at the last of them: each kind is rounded by
  // itself, and both results share 3.
  Graph mixed(4);
  Link &foot = mixed.Join(3, 2, Link::Concave), &rim = (mixed.Join(4, 1, Link::Convex), mixed.Join(1, 3, Link::Convex));
  Link::CoupleLinks({&foot, &rim}, 1);
  EXPECT_EQ(mixed.Program(), "1 4 3 f3 2 3 f2 m2 F1");
}

TEST(FilletAssistant, OfTwoListsTheLargerOneStays) {
  Graph graph(3);
  QORMergedFilletAssistantGroup merged({&graph[1], &graph[2]});
  merged.AddGroupList({&graph[2]});
  EXPECT_EQ(merged.GetGroupLists().size(), 1u);
  merged.AddGroupList({&graph[2], &graph[3]});
  EXPECT_EQ(merged.GetGroupLists().size(), 2u);
  merged.AddGroupList({&graph[3], &graph[2], &graph[1]});
  EXPECT_EQ(merged.GetGroupLists().size(), 1u);
  EXPECT_TRUE(merged.ContainsGroup(&graph[3]));
}

// Its record replays as the fillet that it is about, here in twice the size.
TEST(FilletAssistant, IsRecordedAsTheFillet) {
  OneRun run;
  std::string folder = testing::TempDir() + "halvo-XXXXXX";
  ASSERT_TRUE(mkdtemp(folder.data()));
  const QORAtEnd clean([&] { std::filesystem::remove_all(folder); });
  const std::unique_ptr<QORTopFilletAssistant> assistant(
      QORCreateTopFilletAssistant(&run.factory, run.data, Shapes::Box(&run.factory, 10, 20, 30), 1, 1));
  QORVUXReplayRecord::Run(*assistant, (folder + "/box.case").c_str());
  std::ofstream(folder + "/ScaleRatio") << 2;
  const QORVUXScenario scenario("twice", folder.c_str());
  QORVUXOutput quiet("", 3);
  QORReplayedRun replayed;
  QORVUXReplayHarness::Play((folder + "/box.case").c_str(), quiet, &replayed);
  EXPECT_EQ(replayed.id, "TopFilletAssistant");
  EXPECT_NEAR(replayed.size, 8 * 5949.835, .05);
}
