// Sharp edges of shells rounded by a blend.
#include "QORFilletWithBlend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <memory>

#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "QORAutoFilletMessages.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace {

/// Sheets 20 long and 10 wide that share their long edge on the x axis, with this angle between them.
QORBody* Corner(QORGeoFactory* iFactory, double iDegrees) {
  const double angle = iDegrees * M_PI / 180, y = 10 * cos(angle), z = 10 * sin(angle);
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(iFactory, {0, 0, 0}, {20, 0, 0}, {0, 10, 0}));
  sheets.Append(Shapes::Sheet(iFactory, {0, y, z}, {20, 0, 0}, {0, -y, -z}));
  std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(iFactory, QORTopData(), sheets));
  assemble->Run();
  return assemble->GetResult();
}

QORListPtrQOREdge EdgesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPlaces) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& place : iPlaces) edges.Append(Shapes::EdgeAt(iBody, place));
  return edges;
}

/// The key of the error, "" when it ran; the number of edges at the place that it names.
std::string ErrorOf(QORBody* iBody, const QORListPtrQOREdge& iEdges, double iRadius, int* oPlace = nullptr) {
  std::unique_ptr<QORFilletWithBlend> fillet(
      QORCreateFilletWithBlend(iBody->GetFactory(), QORTopData(), iBody, iEdges, iRadius));
  try {
    fillet->Run();
  } catch (QORError* error) {
    const std::string key = error->GetKey();
    QORListPtrQORVUXDiagnosis diagnoses;
    if (auto* located = dynamic_cast<QORTopOpInError*>(error)) located->GetDiagnosisList(diagnoses);
    QORListPtrQORBody places, context;
    for (QORVUXDiagnosis* diagnosis : diagnoses) {
      diagnosis->GetLocation(places, context);
      diagnosis->Release();
    }
    if (oPlace) *oPlace = 0;
    for (QORBody* place : places) {
      QORListPtrQORCell edges;
      place->GetCells(1, edges);
      if (oPlace) *oPlace += edges.Size();
    }
    error->Flush();
    return key;
  }
  return "";
}

}  // namespace

TEST(FilletWithBlend, LeavesBothSheetsAtTheSetback) {
  // At 90° the sheets turn by 90°: setback 2 · tan 45° = 2, planes of 20 · (10 - 2) stay.
  // At 120° they turn by 60°: setback 2 · tan 30° = 1.1547, planes of 20 · 8.8453 = 176.906 stay.
  // Between them lies an arc of radius 2 over that turn, 20 long.
  struct {
    double angle, setback;
  } cases[] = {{90, 2}, {120, 1.154701}};
  for (auto& one : cases) {
    SCOPED_TRACE(one.angle);
    QORGeoFactory factory;
    QORBody* corner = Corner(&factory, one.angle);
    QORVUXJournalList journal;
    std::unique_ptr<QORFilletWithBlend> fillet(
        QORCreateFilletWithBlend(&factory, QORTopData(nullptr, &journal), corner, EdgesAt(corner, {{10, 0, 0}}), 2));
    ASSERT_EQ(fillet->Run(), 0);
    QORBody* result = fillet->GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_EQ(result->GetNbDomains(), 1);
    const double turn = M_PI - one.angle * M_PI / 180;
    QORFace* strip = Shapes::FaceAt(result, {10, 0, 0});
    EXPECT_NEAR(Measures::Area(strip), 20 * 2 * turn, .02);
    QORListPtrQORCell faces, rails;
    result->GetCells(2, faces);
    ASSERT_EQ(faces.Size(), 3);
    for (QORCell* face : faces) {
      if (face == strip) continue;
      EXPECT_NEAR(Measures::Area(face), 20 * (10 - one.setback), 1e-3);
      rails.RemoveAll();
      face->GetCommonCells(strip, 1, rails);
      ASSERT_EQ(rails.Size(), 1);
      QORTopSharpness sharpness{1, 1};
      rails[1]->CastToEdge()->GetSharpness(QORTopData(), face->CastToFace(), strip, sharpness);
      EXPECT_EQ(sharpness.kind, 2) << "smooth";
    }
    // The strip and its free ends come from the faces beside it.
    EXPECT_TRUE(JournalIsComplete({corner}, result, &journal));
    for (QORGeometry* made : {static_cast<QORGeometry*>(strip),
                              static_cast<QORGeometry*>(Shapes::EdgeAt(result, {0, .4 * one.setback, .1}))}) {
      QORListPtrQORGeometry origins;
      journal.FindFirsts(made, origins);
      EXPECT_EQ(origins.Size(), 2);
      for (QORGeometry* origin : origins) EXPECT_TRUE(dynamic_cast<QORFace*>(origin));
    }
  }
}

TEST(FilletWithBlend, FollowsAChainOfLineArcAndLine) {
  // The front of a bent sheet and the outside of its bend, 30 + 5 π / 2 + 20 long and 20 wide, lose 0.5 on both sides
  // of their common border. Between them lies a quarter of a tube: π / 4 · 50 on the lines, π² / 4 · 4.5 · 0.5 + π / 4
  // · 0.5 on the arc.
  QORGeoFactory factory;
  QORBody* const sheet = Shapes::BentSheet(&factory);
  const double half = 5 * std::sqrt(0.5), length = 50 + 2.5 * M_PI;
  QORListPtrQORCell faces;
  for (const QORMathPoint& place : {QORMathPoint(15, 0, 1), QORMathPoint(15, 10, 0),
                                    QORMathPoint(30 + half, 10, 5 - half), QORMathPoint(35, 10, 15)})
    faces.Append(Shapes::FaceAt(sheet, place));
  const std::unique_ptr<QORExtractCellsOpe> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), sheet, faces));
  extract->Run();
  QORBody* const corner = extract->GetResult();
  const std::unique_ptr<QORFilletWithBlend> fillet(QORCreateFilletWithBlend(
      &factory, QORTopData(), corner, EdgesAt(corner, {{15, 0, 0}, {30 + half, 0, 5 - half}, {35, 0, 15}}), 0.5));
  fillet->Run();
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  const double front = 2 * 50 + M_PI / 4 * (25 - 9), lost = 0.5 * 50 + M_PI / 4 * (25 - 4.5 * 4.5);
  const double tube = M_PI / 4 * 50 + M_PI * M_PI / 4 * 4.5 * 0.5 + M_PI / 4 * 0.5;
  EXPECT_NEAR(Measures::Area(fillet->GetResult()), front - lost + length * 19.5 + tube, 0.01);
}

/// A rim of a hole right through a body: cut along one line round it, the skin stays in one piece. The body may belong
/// to another factory than the result.
TEST(FilletWithBlend, RoundsTheRimOfAThroughHole) {
  for (const bool isForeign : {false, true}) {
    QORGeoFactory factory, other;
    constexpr double hole = 10, radius = 2;
    QORBody* const tube = Shapes::Tube(isForeign ? &other : &factory, 20, hole, 30);
    QORVUXJournalList journal;
    const std::unique_ptr<QORFilletWithBlend> fillet(QORCreateFilletWithBlend(
        &factory, QORTopData(nullptr, &journal), tube, EdgesAt(tube, {{0, hole, 30}, {0, -hole, 30}}), radius));
    ASSERT_EQ(fillet->Run(), 0);
    QORBody* const result = fillet->GetResult();
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetFactory(), &factory);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_EQ(result->GetNbDomains(), 1);
    // The top and the hole lose a ring each, and a quarter of the tube of a torus comes between them.
    const double lost = M_PI * (std::pow(hole + radius, 2) - hole * hole) + 2 * M_PI * hole * radius;
    const double torus = 2 * M_PI * radius * ((hole + radius) * M_PI / 2 - radius);
    EXPECT_NEAR(Measures::Area(result), Measures::Area(tube) - lost + torus, .1);
    EXPECT_TRUE(JournalIsComplete({tube}, result, &journal));
  }
}

TEST(FilletWithBlend, NamesWhatItCannotRound) {
  QORGeoFactory factory;
  QORBody* box = Shapes::OpenBox(&factory);  // 10 x 10 x 10 without its top
  struct {
    std::vector<QORMathPoint> edges;
    double radius;
    const char* key;
    int place;
  } cases[] = {
      {{{5, 0, 0}, {5, 10, 0}}, 1, "TopOpInNonConnexInputWire_ERR_8059", 2},  // opposite edges of the floor
      {{{5, 0, 10}}, 1, "TopOpInNonManifold", 1},                             // on the rim
      {{{5, 0, 0}}, 0, "TopOpInAutoFilletTooSmallInputRadius_6125", 1},
      {{{5, 0, 0}}, -2, "TopOpInAutoFilletTooSmallInputRadius_6125", 1},
      {{{5, 0, 0}}, 1e-4, "TopOpInAutoFilletTooSmallInputRadius_6125", 1},  // below the resolution
      {{{5, 0, 0}}, NAN, "TopOpInAutoFilletTooSmallInputRadius_6125", 1},
  };
  int place = -1;
  for (auto& one : cases) {
    EXPECT_EQ(ErrorOf(box, EdgesAt(box, one.edges), one.radius, &place), one.key);
    EXPECT_EQ(place, one.place) << one.key;
  }
  // Wider than the sheets, by a little and by far.
  QORBody* const corner = Corner(&factory, 90);
  for (double radius : {10.5, 100., 1e300, double(INFINITY)}) {
    EXPECT_EQ(ErrorOf(corner, EdgesAt(corner, {{10, 0, 0}}), radius, &place), "TopOpIntFilletWithBlendNoBlend");
    EXPECT_EQ(place, 1) << radius;
  }
}

TEST(FilletWithBlend, TellsThatASolidIsOneNoMore) {
  QORGeoFactory factory;
  QORBody* const cylinder = Shapes::Cylinder(&factory, 20, 30);
  const QORListPtrQOREdge rim = EdgesAt(cylinder, {{0, 20, 30}, {0, -20, 30}});
  const std::unique_ptr<QORFilletWithBlend> fillet(QORCreateFilletWithBlend(&factory, {}, cylinder, rim, 5));
  ASSERT_EQ(fillet->Run(), 0);
  ASSERT_TRUE(fillet->GetResult());
  EXPECT_EQ(Measures::Volume(fillet->GetResult()), 0);
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  QORListPtrQORVUXDiagnosis messages;
  if (warning) warning->GetDiagnosisList(messages);
  ASSERT_EQ(messages.Size(), 1);
  EXPECT_TRUE(QORFilletSolidOpened == messages[1]->GetKey());
  messages[1]->Release();
}

TEST(FilletWithBlend, LeavesNothingBehind) {
  // Wires, parallels and parts go: the result lives in the factory, and after a failure nothing new.
  QORGeoFactory factory;
  QORBody* corner = Corner(&factory, 90);
  auto bodies = [&] {
    int count = 0;
    for (unsigned tag = 1; tag <= factory.GetNewestTag(); tag++)
      count += dynamic_cast<QORBody*>(factory.FindObjectFromTag(tag)) != nullptr;
    return count;
  };
  const int before = bodies();
  {
    std::unique_ptr<QORFilletWithBlend> fillet(
        QORCreateFilletWithBlend(&factory, QORTopData(), corner, EdgesAt(corner, {{10, 0, 0}}), 2));
    fillet->Run();
  }
  EXPECT_EQ(bodies(), before + 1);
  EXPECT_NE(ErrorOf(corner, EdgesAt(corner, {{10, 0, 0}}), 50), "") << "wider than the sheets";
  EXPECT_LE(bodies(), before + 2) << "the place that the error names";
}

TEST(FilletWithBlend, IsRecordedAndReplayed) {
  // In the size recorded 2 · 160 + 20 · 2 · pi/2 = 382.83; twice as large four times that area.
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "FilletWithBlend";
  std::filesystem::create_directories(folder);
  const std::string file = folder / "Corner.case";
  {
    QORGeoFactory factory;
    QORBody* corner = Corner(&factory, 90);
    std::unique_ptr<QORFilletWithBlend> fillet(
        QORCreateFilletWithBlend(&factory, QORTopData(), corner, EdgesAt(corner, {{10, 0, 0}}), 2));
    ASSERT_EQ(QORVUXReplayRecord::Run(*fillet, file.c_str()), 0);
  }
  for (int ratio : {1, 2}) {
    SCOPED_TRACE(ratio);
    std::ofstream(folder / "ScaleRatio") << ratio;
    QORVUXScenario scenario("Test", folder.c_str());
    QORVUXOutput text("", 3);
    QORReplayedRun run;
    EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), text, &run), 0) << text.Get();
    EXPECT_NEAR(run.size, 382.83 * ratio * ratio, .1);
  }
  std::filesystem::remove_all(folder);
}
