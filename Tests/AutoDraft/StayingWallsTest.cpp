// Walls that stay upright for their neighbours' sake, or as another run has to incline them.
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <string>

#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraft.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

const double kSlope = std::tan(3 * M_PI / 180);

/// The area that each message shows, by its text.
std::map<std::string, double> AreasOfWarnings(const QORTopOperator& iOperator) {
  std::map<std::string, double> areas;
  QORListPtrQORVUXDiagnosis messages;
  if (const std::unique_ptr<QORTopOpInError> told(iOperator.GetWarning()); told) told->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, context;
    message->GetLocation(places, context);
    for (QORBody* place : places) areas[message->GetMessageText().CastToCharPtr()] += Measures::Area(place);
    message->Release();
  }
  return areas;
}

}  // namespace

/// One upright edge of a block is rounded. Of the two walls beside it one is kept, and so are the round and the other
/// one: a step would open between them. The two walls opposite turn.
TEST(AutoDraft, WhatGoesOnSmoothlyFromAKeptWallIsKept) {
  OneRun run;
  constexpr double kRadius = 5, kOff = (1 - M_PI / 4) * kRadius * kRadius;
  QORBody* const round =
      Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, kRadius, kRadius, 10, {15, 15, 0}),
                       Shapes::Cylinder(&run.factory, kRadius, 10, {15, 15, 0}));
  QORBody* const part = Shapes::Combined(&run.factory, 3, Shapes::Box(&run.factory, 20, 20, 10), round);
  QORTopAutoDraft* const draft =
      QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, {0, 0, 1}, QORTopAutoDraft::Add);
  draft->AddKeepFace(Shapes::FaceAt(part, {20, 7, 5}));
  QORBody* const drafted = run.Result(draft);
  const double middle = 20 + 5 * kSlope, foot = 20 + 10 * kSlope;
  EXPECT_NEAR(Measures::Volume(drafted), 10 * (400 + 4 * middle * middle + foot * foot) / 6 - 10 * kOff, 1e-4);
  EXPECT_TRUE(Measures::IsValid(drafted));
  EXPECT_TRUE(JournalIsComplete({part}, drafted, &run.journal));
  // The caller has asked for one of them only.
  const std::map<std::string, double> told = AreasOfWarnings(*run.operation);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told.begin()->first, "These faces still need a draft: they go on smoothly from walls that are kept.");
  EXPECT_NEAR(told.begin()->second, 10 * (foot - kRadius + M_PI / 2 * kRadius) - 5 * 10 * kSlope, 1e-3);
}

/// A parting 4 above the foot of a block: the walls below it are told until they have their draft, too.
TEST(AutoDraft, WallsBelowThePartingAreTold) {
  OneRun run;
  QORBody* const block = Shapes::Box(&run.factory, 20, 20, 10);
  QORBody* const parting = Shapes::Plate(&run.factory, {-50, -50, 4}, {200, 0, 0}, {0, 200, 0});
  const auto drafted = [&](QORBody* part, double pull) {
    QORTopAutoDraft* const draft =
        QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, {0, 0, pull}, QORTopAutoDraft::Add);
    draft->SetPartingBody(parting);
    return run.Result(draft);
  };
  QORBody* const half = drafted(block, 1);
  const std::map<std::string, double> told = AreasOfWarnings(*run.operation);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told.begin()->first,
            "These faces still need a draft: they lie below the parting surface; draft the result with the opposite "
            "pulling direction, too.");
  EXPECT_NEAR(told.begin()->second, 4 * 20 * 4, 1e-6);
  const std::unique_ptr<QORTopOperator> first(run.operation.release());
  drafted(half, -1);
  EXPECT_TRUE(AreasOfWarnings(*run.operation).empty());
}
