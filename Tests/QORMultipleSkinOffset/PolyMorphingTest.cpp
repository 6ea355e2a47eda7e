/*
 * Moves skins, given as bodies of one or more faces, to places that a goal function names, and
 * checks what comes out by area, distance to known points, number of domains, warnings and
 * journal. As a rule a test builds a small body, Samples evaluates the goal along its edges, Morph
 * hands the couples to the operator by face or by edge, and the test runs it. The fixture shares
 * the factory, the data given to each operator and the last zone operator, so a test that wants a
 * journal has to put it into data before it calls Morph. Pilot levels and environment variables
 * hold for the whole process: they are set before a run and put back after it.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/ProjectPilot.h"
#include "MultiLayer/TransitionZone.h"
#include "Operators/Assemble.h"
#include "Operators/Deformation.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "QORMSOUtilities.h"
#include "QORMultipleSkinOffsetOpe.h"
#include "QORTopPolyMorphingDeformationCheckerImpl.h"
#include "QORTopPolyMorphingOpe.h"
#include "QORTopTransitionZoneOpe.h"
#include "QORhvoDebugValueAttr.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Support/Shown.h"
#include "Support/Warnings.h"
#include "Topology/Debug.h"

namespace {

using Goal = std::function<QORMathPoint(const QORMathPoint&)>;

/// Where 41 places of each edge go.
std::vector<QORPMInputEdge> Samples(QORBody* iSkin, const Goal& iGoal) {
  // The vector is filled before a caller takes pointers to its elements. Adding to it later could
  // move them and leave those pointers dangling.
  std::vector<QORPMInputEdge> samples;
  for (QOREdge* edge : iSkin->GetEdges()) {
    // The reference holds only until the next emplace_back, which may move the elements, so it is
    // used within this round alone.
    QORPMInputEdge& one = samples.emplace_back(edge);
    QORCrvLimits limits;
    edge->GetLimits(limits);
    // Dividing by 40. and not by 40 keeps the fraction: whole numbers would give 0 for every i but
    // the last. The steps are 0.025 of the range between the limits.
    for (int i = 0; i <= 40; i++) {
      QORCrvParam param;
      QORMathPoint place;
      param.SetParam(i / 40., limits);
      edge->GetCurve()->EvalPoint(param, place);
      // The ends of an edge are told apart from its inner points: i = 0 is the start, i = 40 the
      // end, and the 39 between them are plain points.
      i == 0    ? one.SetStart(param, iGoal(place))
      : i == 40 ? one.SetEnd(param, iGoal(place))
                : one.AddPoint(param, iGoal(place));
    }
  }
  return samples;
}

// The zone operator is kept as a member, so that a zone taken from it can be used after
// ZoneAtTheLeft has returned. Members are destroyed before bases, hence it goes before the factory
// it was made with.
struct PolyMorphing : testing::Test, OneRun {
  std::unique_ptr<QORTopTransitionZoneOpe> zones;
  // Both are 50 wide and meet at x = 50, so the body spans 100 by iHeight. By default its area is
  // 10000; of its seven edges one is shared and six are open. The tests below count on these
  // numbers.
  QORBody* TwoSheets(double iHeight = 100) {
    QORListPtrQORBody sheets;
    sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, iHeight, 0}));
    sheets.Append(Shapes::Sheet(&factory, {50, 0, 0}, {50, 0, 0}, {0, iHeight, 0}));
    return OneRun::Result(QORCreateNewTopAssemble(&factory, QORTopData(), sheets));
  }
  /// Within a length of the edge at x = 0.
  const QORMultiLayerTransitionZone* ZoneAtTheLeft(QORBody* iSkin, double iLength) {
    // A second call replaces the operator of the first one, so a zone from an earlier call should
    // not be used after it.
    zones.reset(QORCreateTopTransitionZoneOpe(&factory, QORTopData(), iSkin));
    QORListPtrQOREdge end;
    // The edge is picked by a place on it. This needs a skin with a straight border at x = 0 that
    // reaches beyond y = 20, as those of the callers do.
    end.Append(Shapes::EdgeAt(iSkin, {0, 20, 0}));
    zones->Append(iSkin->GetFaces(), end, iLength, QORMLVerticalZone);
    zones->Run();
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    // These lists count from 1. No zone, or more than one, gives null, so callers assert the
    // pointer before they use it.
    return found.Size() == 1 ? found[1] : nullptr;
  }
  /// Told face by face, or edge by edge.
  std::unique_ptr<QORTopPolyMorphingOpe> Morph(QORBody* iSkin, const Goal& iGoal, bool iByEdges = false) {
    // The operator gets data here. A journal that is put into data after this call is not the one
    // this operator was made with.
    std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, iSkin));
    const std::vector<QORPMInputEdge> samples = Samples(iSkin, iGoal);
    // The pointers lead into samples, which ends with this call, as each input face does, while
    // the test runs the operator later. So the Append calls have to take what they need at once.
    std::vector<const QORPMInputEdge*> edges;
    for (const QORPMInputEdge& edge : samples) edges.push_back(&edge);
    // Edges are told once for the whole skin and before the faces, which then only name what is to
    // follow them.
    if (iByEdges) morph->AppendInputEdges(edges);
    for (QORFace* face : iSkin->GetFaces()) {
      const QORPMInputFace input(face);
      QORListPtrQORFace faces;
      faces.Append(face);
      QORListValQORMathPoint sources, targets;
      // A face gets the couples of those edges that it borders on: for a sheet 4 times 41, its
      // corners twice. The samples of a common edge go to both neighbours, which is why the two
      // can meet again although they are deformed apart.
      for (const QORPMInputEdge& edge : samples)
        if (edge.GetEdge()->GetSide(face)) edge.GetPointCouples(sources, targets);
      // By edges the couples gathered above are not needed, since the face finds its border in the
      // edges told before. By faces each one becomes a deformation of its own with its own
      // couples.
      iByEdges ? morph->AppendInputFaces({&input}) : morph->AppendDeform(faces, sources, targets);
    }
    return morph;
  }
};

// An operator can also be made on a persistent body, with the names of its cells given from
// outside. The same names then serve a second operator of another kind, so the first must leave
// them fit for use.
TEST_F(PolyMorphing, TakesASkinThatHasNames) {
  QORkyvPersistentContext context(&factory);
  QORPersistentCellInfra& names = context.GetPersistentCellInfra();
  QORBody* const sheet = Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 40, 0});
  // The persistent body is made from the sheet itself, hence edges and faces of the sheet can
  // still be told to the operator below.
  const std::unique_ptr<QORTopPolyMorphingOpe> morph(
      QORCreateTopPolyMorphingOpe(&factory, data, names, names.CreatePersistentBodyWithNoInfo(sheet)));
  const std::vector<QORPMInputEdge> samples =
      Samples(sheet, [](const QORMathPoint& p) { return QORMathPoint(p[0], p[1], 5); });
  std::vector<const QORPMInputEdge*> edges;
  for (const QORPMInputEdge& edge : samples) edges.push_back(&edge);
  const QORPMInputFace face(sheet->GetFaces()[1]);
  morph->AppendInputEdges(edges), morph->AppendInputFaces({&face});
  morph->Run();
  // The sheet lies at z = 0 and its border is sent to z = 5, so the flat result is 5 away from it.
  EXPECT_NEAR(Measures::Distance(morph->GetResult(), sheet), 5, 1e-3);

  // The offset is made from the sheet again, not from the morphed result: it ends 3 away from the
  // sheet, not 8.
  const std::unique_ptr<QORMultipleSkinOffsetOpe> offset(QORCreateMultipleSkinOffsetOpe(&factory, data, names));
  offset->AppendArea(sheet, 3, nullptr);
  offset->Run();
  EXPECT_NEAR(Measures::Distance(offset->GetResult(), sheet), 3, 1e-6);
}

// Once a body stood for the faces; samples of edges came with zones.
TEST_F(PolyMorphing, OlderRecordsAreRead) {
  // The operator below is made on this very sheet, so that the body and the face tag in the
  // records mean faces of its skin.
  QORBody* const sheet = Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 100, 0});
  const std::vector<QORPMInputEdge> samples =
      Samples(sheet, [](const QORMathPoint& p) { return QORMathPoint(p[0], p[1], 5); });
  const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, sheet));
  // The record is written by hand as a stream, which is read in sequence: a value that is left
  // out, added or moved shifts all that follow it. The names beside the values belong to the
  // record as well and are to be kept as they stand.
  const OlderRecord byFaces(*morph, "", 2, [&](QORVUXStream& ioStream) {
    QORListValQORMathPoint places[2];
    // The couples of all four edges are gathered into two parallel lists, sources in the first and
    // targets in the second, 164 places each.
    for (const QORPMInputEdge& edge : samples) edge.GetPointCouples(places[0], places[1]);
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteLong(1);
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteObject(sheet);
    ioStream.WriteShort(2, "PolyMorphDataType"), ioStream.WriteDouble(0, "OffsetValue");
    // Sources are written before targets, each list after its own length. The reader can pair them
    // only by their position.
    for (const QORListValQORMathPoint& row : places) {
      ioStream.WriteLong(row.Size());
      for (int i = 1; i <= row.Size(); i++) ioStream.WritePoint(row[i]);
    }
    ioStream.WriteDouble(0), ioStream.WriteObject(nullptr), ioStream.WriteString("Outer", "LayerName");
  });
  // The middle of the sheet was not among the samples. That it lies at height 5 shows that the
  // whole face followed its border.
  EXPECT_NEAR(Measures::Distance(byFaces.Run(), {25, 50, 5}), 0, 1e-6);

  const OlderRecord byEdges(*morph, "", 2, [&](QORVUXStream& ioStream) {
    // Here faces are named by tag and not by a body. The count of 2 takes in the null tag that
    // comes first, so both tags have to be written.
    ioStream.WriteShort(7, "iVersion"), ioStream.WriteLong(2);
    ioStream.WriteULong(0, "FaceTag");  // null was accepted, and left out
    ioStream.WriteULong(sheet->GetFaces()[1]->GetPersistentTag(), "FaceTag");
    ioStream.WriteLong(int(samples.size()));
    QORRecordFields fields(ioStream);
    // The samples are const, so a copy of each is described into the stream.
    for (const QORPMInputEdge& edge : samples) QORPMInputEdge(edge).Describe(fields);
    // One zone is announced and one is written, though an empty one. The count and the number of
    // objects have to agree, or the layer name after them would be read from the wrong place.
    ioStream.WriteLong(1, "NbTrZone"), QORMultiLayerTransitionZone().Stream(ioStream);
    ioStream.WriteString("Outer", "LayerName"), ioStream.WriteBoolean(1, "AllowPartialResult");
    ioStream.WriteDouble(0.5, "LayerThickness");
  });
  EXPECT_NEAR(Measures::Distance(byEdges.Run(), {25, 50, 5}), 0, 1e-6);
}

// Such as those of a former version of the skin. An empty one has none at all.
TEST_F(PolyMorphing, FacesOfAnotherSkinAreNamed) {
  // This sheet has the size of the first skin below but is another body. Faces are thus told apart
  // by what they are, not by where they lie.
  QORBody* const sheet = Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 100, 0});
  QORListValQORMathPoint sources, targets;
  sources.Append({0, 0, 0}), targets.Append({0, 0, 3});
  for (QORBody* skin : {Shapes::Rectangle(&factory, 50, 100), factory.CreateBody()}) {
    const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, skin));
    morph->AppendDeform(sheet->GetFaces(), sources, targets);
    // QORTry gives back the error that was raised, or null when the call went through.
    const auto error = QORTry([&] { morph->Run(); });
    ASSERT_TRUE(error);
    EXPECT_STREQ(error->GetKey(), QORPolyMorphingForeignFaces);
    // The same operator runs again. Foreign faces may be left out now, but there were no others,
    // so the run still fails, this time because nothing is there to be assembled.
    morph->SetAllowPartialResult(1);
    const auto nothingLeft = QORTry([&] { morph->Run(); });
    ASSERT_TRUE(nothingLeft);
    EXPECT_STREQ(nothingLeft->GetKey(), QORPolyMorphingAssemble);
  }
}

// The first sheet rises to 5, the second one is lifted with it.
TEST_F(PolyMorphing, NeighboursThatAreDeformedApartStillMeet) {
  // The height is a tenth of x and stops at 5: x = 20 goes to 2, x = 50 to 5 and x = 100 to 5 as
  // well. The slope changes just at the common edge.
  const Goal ramp = [](const QORMathPoint& p) { return QORMathPoint(p[0], p[1], std::min(5., p[0] / 10)); };
  QORBody* const skin = TwoSheets();
  for (const bool byEdges : {false, true}) {
    SCOPED_TRACE(byEdges);
    const auto morph = Morph(skin, ramp, byEdges);
    // The operator is not run before this line, and its result is read after it: the comparison
    // does the running.
    EXPECT_TRUE(ReplaysAlike(*morph));
    QORBody* const result = morph->GetResult();
    ASSERT_NE(result, nullptr);
    EXPECT_EQ(result->GetNbDomains(), 1);
    // The first sheet becomes the slope over 50 with a rise of 5, about 50.249 long, the second
    // one stays 50 wide: 100 times 100.249 is about 10024.9.
    EXPECT_NEAR(Measures::Area(result), 100 * (std::hypot(50, 5) + 50), 0.01);
    int open = 0;
    // An edge used once lies on the border. Joined sheets have six of them; with a crack the
    // common edge would be there twice and the count would be 8.
    for (QOREdge* edge : result->GetEdges()) open += edge->GetNbUses(result) == 1;
    EXPECT_EQ(open, 6);
    EXPECT_EQ(morph->GetWarning(), nullptr);
  }
}

// Each face knows other points round the common edge, and sees it wave all the same. Lengths that are not exact in
// twelfths, and an edge so short that its points lie within the resolution of each other.
TEST_F(PolyMorphing, NeighboursMeetAlongEdgesOfAnyLength) {
  // For a height of 0.03 the 41 samples of an upright edge lie only 0.00075 apart.
  for (const double height : {90.1, 91.4, 0.03}) {
    SCOPED_TRACE(height);
    const auto morph = Morph(TwoSheets(height), [&](const QORMathPoint& p) {
      // The wave grows with the height, so its form is the same for each one. At the common edge x
      // = 50 the last factor is 2, which gives 0.04 of the height, about 3.6 for 90.1. At x = 0 it
      // is 5 and at x = 100 it is 7, so the neighbours are pulled differently away from their
      // common edge.
      return QORMathPoint(p[0], p[1], 0.02 * height * std::sin(6 * p[1] / height) * (1 + std::abs(p[0] - 40) / 10));
    });
    morph->Run();
    int open = 0;
    for (QOREdge* edge : morph->GetResult()->GetEdges()) open += edge->GetNbUses(morph->GetResult()) == 1;
    EXPECT_EQ(open, 6);
    EXPECT_EQ(morph->GetWarning(), nullptr);
  }
}

// Only the edges are sampled, yet the places between them have to come out round. A tube of radius
// 10 and height 20 is widened by 1.2 to radius 12, and its area has to be that of the wider tube,
// about 1508.
TEST_F(PolyMorphing, CurvedFacesKeepTheirShapeBetweenTheirEdges) {
  QORBody* const tube = Shapes::TurnedSheet(&factory, {{10, 0, 0}, {10, 0, 20}}, QORMathDirection(0, 0, 1), 2 * QORPI);
  const Goal wider = [](const QORMathPoint& p) { return QORMathPoint(1.2 * p[0], 1.2 * p[1], p[2]); };
  for (const int level : {0, 1}) {  // by a map, and told to be an offset
    SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_OFFSET, level);
    OneRun run;
    const auto morph = Morph(tube, wider);
    morph->Run();
    EXPECT_NEAR(Measures::Area(morph->GetResult()), 2 * QORPI * 12 * 20, 0.05) << level;
    QORListPtrQORCell faces;
    morph->GetResult()->GetCells(2, faces);
    for (QORCell* face : faces) {
      // The middle of each face is moved straight out from the axis to radius 12, at half the
      // height, and has to lie on the face. For a middle in direction (1, 1) that is about (8.49,
      // 8.49, 10). A face that had been flattened between its edges would miss it.
      const QORMathPoint middle = Measures::Middle(face);
      EXPECT_NEAR(Measures::Distance(face, {12 * middle[0] / std::hypot(middle[0], middle[1]),
                                            12 * middle[1] / std::hypot(middle[0], middle[1]), 10}),
                  0, 0.01);
    }
  }
  // The level holds beyond this test, so it is put back once both rounds are done.
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::POLYMORPH_OFFSET);
}

// Points on its borders had bent the places between them: its area was off by 2.7 %.
TEST_F(PolyMorphing, TheLongRoundingOfAnEdgeIsMovedAsItIs) {
  // The same way for each place: a plain shift, small beside the radius of 0.5, that must change
  // neither area nor form.
  const QORMathVector way(0.03, 0.05, 0.08);
  QORBody* const rounding =
      Shapes::TurnedSheet(&factory, {{0.5, 0, 0}, {0.5, 0, 35}}, QORMathDirection(0, 0, 1), QORPI / 2);
  const auto morph = Morph(
      rounding, [&](const QORMathPoint& p) { return p + way; }, true);
  morph->Run();
  // A quarter turn of radius 0.5 is a quarter of pi wide; times 35 this gives about 27.49.
  EXPECT_NEAR(Measures::Area(morph->GetResult()), QORPI / 4 * 35, 1e-3);
  // Half way round the quarter turn, at 45 degrees, x and y are both about 0.354. This place lies
  // far from the edges and has to move by the same way as they do.
  const double middle = 0.5 * std::sqrt(0.5);
  EXPECT_LT(Measures::Distance(morph->GetResult(), QORMathPoint(middle, middle, 17.5) + way), 1e-3);
}

// Turned over as a whole, and pushed together so far in their middle that they pass over themselves there.
TEST_F(PolyMorphing, FacesThatWouldFoldAreRefused) {
  // Places at both ends in y stay, the samples between them are mirrored at x = 50: x = 0 goes to
  // 100, and the common edge onto itself. Border and corners then contradict each other.
  const Goal over = [](const QORMathPoint& p) { return p[1] > 1 && p[1] < 99 ? QORMathPoint(100 - p[0], p[1], 0) : p; };
  // Places slide along x by a sine that is zero at 0, 25, 50, 75 and 100. Their order is kept as
  // long as the slope 1 + height * pi / 25 * cos stays above zero. At x = 25, where the cosine is
  // -1, it is about -0.26 for a height of 10 and 0.37 for 5.
  auto wave = [](double height) {
    return [height](const QORMathPoint& p) { return p + QORMathVector(height * std::sin(p[0] * QORPI / 25), 0, 0); };
  };
  // The lambda is wrapped into a Goal because both entries of the list need the same type.
  for (const Goal& goal : {over, Goal(wave(10))}) {
    const auto morph = Morph(TwoSheets(), goal);
    const auto error = QORTry([&] { morph->Run(); });
    ASSERT_NE(error, nullptr);
    EXPECT_STREQ(error->GetKey(), "TopOpInPolyMorphingDeformFailiure_ERR_8913");
    EXPECT_EQ(morph->GetResult(), nullptr);
  }
  const auto morph = Morph(TwoSheets(), wave(5));  // 5 leaves room
  morph->Run();
  // The places only slide within the plane and the outline stays where it was, so the area is
  // still 100 by 100.
  EXPECT_NEAR(Measures::Area(morph->GetResult()), 10000, 0.01);
}

// The same area, history and messages come out as here.
TEST_F(PolyMorphing, RunsInAWorkerProcess) {
  struct Case {
    const char* what;
    Goal goal;
    // Whether faces that fail may be left out. With false, a fold in a face ends the run with an
    // error.
    bool isPartial;
  };
  // The ramp moves both faces without trouble. The second goal lifts x = 100 by 5 and leaves x =
  // 50 and all before it alone. The third mirrors the left side of the first sheet onto its right
  // one, so that only the second sheet is left. The last one spoils both, and the run has no
  // result at all.
  const Case cases[] = {
      {"ramp", [](const QORMathPoint& p) { return QORMathPoint(p[0], p[1], std::min(5., p[0] / 10)); }, false},
      {"one face stays", [](const QORMathPoint& p) { return p[0] > 50 ? p + QORMathVector(0, 0, p[0] / 10 - 5) : p; },
       false},
      {"one face folds",
       [](const QORMathPoint& p) { return p[0] < 49 && p[1] > 1 && p[1] < 99 ? QORMathPoint(50 - p[0], p[1], 0) : p; },
       true},
      {"both fold", [](const QORMathPoint& p) { return p[1] > 1 && p[1] < 99 ? QORMathPoint(100 - p[0], p[1], 0) : p; },
       false}};
  QORBody* const skin = TwoSheets();
  for (const Case& one : cases) {
    SCOPED_TRACE(one.what);
    // What a run told, indexed by whether it was in a worker: 0 is here, 1 is there. A run without
    // a result leaves area and history at their first values, which is what the comparison at the
    // end expects of it.
    struct Told {
      double area = 0;
      QORString message;
      size_t places = 0;
      bool hasHistory = false;
    } told[2];
    for (const bool inWorker : {false, true}) {
      // The variable is set before the operator is made and cleared right after the run, so that
      // the next round starts without it.
      if (inWorker) setenv("TVD2_MLOUTPUT_MULTI_CORE", "1", 1);
      // Each run gets an empty journal of its own. It is declared before the operator, so it is
      // still there when the operator is destroyed.
      QORVUXJournalList journal;
      data = QORTopData(nullptr, &journal);
      const auto morph = Morph(skin, one.goal);
      morph->SetAllowPartialResult(one.isPartial);
      const std::unique_ptr<QORError> error = QORTry([&] { morph->Run(); });
      // The warning belongs to the caller, who has to delete it, as is done with the error.
      const std::unique_ptr<QORTopOpInError> warning(morph->GetWarning());
      unsetenv("TVD2_MLOUTPUT_MULTI_CORE");
      Told& now = told[inWorker];
      // An error goes before a warning. If the error were of another type the cast would give
      // null, and the message would stay empty.
      const auto* const message = error ? dynamic_cast<QORTopOpInError*>(error.get()) : warning.get();
      if (message) {
        now.message = message->GetKey();
        QORListPtrQORVUXDiagnosis diagnoses;
        message->GetDiagnosisList(diagnoses);
        for (QORVUXDiagnosis* diagnosis : diagnoses) {
          QORListPtrQORBody places, around;
          diagnosis->GetLocation(places, around);
          // The places are compared by the number of their faces, since bodies from two runs are
          // different objects. Each diagnosis is released once it has been counted.
          for (QORBody* place : places) now.places += place->GetFaces().Size();
          diagnosis->Release();
        }
      }
      // Message and places are taken before this line, since a run that fails has those but no
      // result to measure.
      if (!morph->GetResult()) continue;
      now.area = Measures::Area(morph->GetResult());
      now.hasHistory = bool(JournalIsComplete({skin}, morph->GetResult(), &journal));
    }
    EXPECT_NEAR(told[1].area, told[0].area, 1e-6);
    EXPECT_EQ(told[1].message, told[0].message);
    EXPECT_EQ(told[1].places, told[0].places);
    EXPECT_EQ(told[1].hasHistory, told[0].hasHistory);
    // History and result come together: a run with an area has a complete journal, one without has
    // none.
    EXPECT_EQ(told[0].hasHistory, told[0].area > 0);
  }
}

// Whatever it is told now: the caller answers for that. Without its history there is no result.
TEST_F(PolyMorphing, HandsOutTheResultOfAnEarlierRun) {
  QORBody* const skin = TwoSheets();
  auto lift = [](double height) { return [height](const QORMathPoint& p) { return p + QORMathVector(0, 0, height); }; };
  // Both journals have their own part: this one holds the history of the first run and is lent to
  // the later ones, so it has to outlive them.
  QORVUXJournalList earlier;
  data = QORTopData(nullptr, &earlier);
  const auto first = Morph(skin, lift(5));
  first->Run();
  for (const bool hasHistory : {true, false}) {
    QORVUXJournalList journal;
    data = QORTopData(nullptr, &journal);
    // The later operator is told to lift by 9. A result at 5 can therefore only be the one that
    // was handed in.
    const auto morph = Morph(skin, lift(9));
    morph->GetPolyMorphingContextForFastRun(1)->AddOldResult(first->GetResult(), hasHistory ? &earlier : nullptr,
                                                             nullptr);
    // A return of 0 means that the earlier result was taken. Without its history the run gives 1,
    // raises no error and leaves no result.
    EXPECT_EQ(morph->Run(), hasHistory ? 0 : 1);
    ASSERT_EQ(morph->GetResult() != nullptr, hasHistory);
    if (!hasHistory) continue;
    // The place lies on the common edge at the height of the first run, not at 9.
    EXPECT_NEAR(Measures::Distance(morph->GetResult(), {50, 50, 5}), 0, 1e-6);
    // The history has to arrive in the journal of the new run, seen from the skin, although
    // nothing was deformed in it.
    EXPECT_TRUE(JournalIsComplete({skin}, morph->GetResult(), &journal));
  }
}

// Each is told apart, and told to lie a little higher than the last one: within 0.1 they are joined, else the quality
// document counts the crack.
TEST_F(PolyMorphing, NeighboursAreJoinedOrTheirCrackIsCounted) {
  QORSoftwareConfiguration configuration;
  const std::unique_ptr<QORMSOUtilities> utilities(QORCreateMSOUtilities(&configuration));
  for (const double gap : {0.02, 0.09, 0.5}) {
    SCOPED_TRACE(gap);
    // Each gap has its own factory and data, so no body of an earlier round can count in this one.
    OneRun run;
    QORListPtrQORBody sheets;
    for (const double left : {0., 50.})
      sheets.Append(Shapes::Sheet(&run.factory, {left, 0, 0}, {50, 0, 0}, {0, 100, 0}));
    QORBody* const skin = run.Result(QORCreateNewTopAssemble(&run.factory, QORTopData(), sheets));
    const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&run.factory, run.data, skin));
    for (const double left : {0., 50.}) {
      QORListPtrQORFace face;
      QORListValQORMathPoint sources, targets;
      face.Append(Shapes::FaceAt(skin, {left + 25, 50, 0}));
      // Only the four corners of each sheet are told. The first goes to 5, the second to 5 plus
      // the gap, so at x = 50 the two are given heights such as 5 and 5.09.
      for (const double x : {0., 50.})
        for (const double y : {0., 100.})
          sources.Append({left + x, y, 0}), targets.Append({left + x, y, 5 + (left > 0 ? gap : 0)});
      morph->AppendDeform(face, sources, targets);
    }
    morph->SetLayerName("Ply"), morph->SetCheckForReplay(1);
    morph->Run();
    const bool isWhole = gap < 0.1;
    // Gaps of 0.02 and 0.09 are closed and leave one domain; 0.5 is too wide, and the sheets stay
    // two.
    EXPECT_EQ(morph->GetResult()->GetNbDomains(), isWhole ? 1 : 2);
    const QORMLOLayerInfo layer(morph->GetResult(), "Ply", 1);
    QORUnicodeString text;
    utilities->CreateKQIJsonString(std::vector<const QORMLOLayerInfo*>{&layer}, text);
    // SearchSubString gives the place of what it finds, or a negative number. The text with a
    // count of 0 must be there just when the sheets were joined.
    EXPECT_EQ(text.SearchSubString("\"NbCracks\": 0") >= 0, isWhole) << text.CastToCharPtr();
  }
}

// It hands out the earlier result again, not what it was told.
TEST_F(PolyMorphing, ARunOnAnEarlierResultReplaysAlike) {
  QORBody* const skin = TwoSheets();
  const auto lift = [](double height) {
    return [height](const QORMathPoint& p) { return p + QORMathVector(0, 0, height); };
  };
  // The first run writes into one journal, the later ones into the other; data is switched between
  // them, before the next operators are made.
  QORVUXJournalList earlier, journal;
  data = QORTopData(nullptr, &earlier);
  const auto first = Morph(skin, lift(5));
  first->Run();
  data = QORTopData(nullptr, &journal);
  for (const bool byEdges : {false, true}) {
    SCOPED_TRACE(byEdges);
    const auto morph = Morph(skin, lift(9), byEdges);
    morph->GetPolyMorphingContextForFastRun(1)->AddOldResult(first->GetResult(), &earlier, nullptr);
    // A replay that followed the recorded samples would lift the skin by 9 and differ from the
    // run. So the earlier result has to be part of what is recorded.
    EXPECT_TRUE(ReplaysAlike(*morph));
    EXPECT_NEAR(Measures::Distance(morph->GetResult(), {25, 50, 5}), 0, 1e-6);
  }
}

// The left edge is lifted by 4, the border of a zone 20 wide beside it stays with the rest: cut there, the face runs
// down within the zone and is flat beyond it. Whole, it would swing beneath the skin.
TEST_F(PolyMorphing, FacesAreCutWhereZonesEnd) {
  QORBody* const plate = Shapes::Sheet(&factory, {0, 0, 0}, {80, 0, 0}, {0, 40, 0});
  const QORMultiLayerTransitionZone* const zone = ZoneAtTheLeft(plate, 20);
  ASSERT_TRUE(zone);
  // The lift falls from 4 at x = 0 over 2 at x = 10 to 0 at x = 20, just where the zone ends, and
  // stays 0 up to x = 80.
  const Goal ramp = [](const QORMathPoint& p) { return p + QORMathVector(0, 0, std::max(0., 4 - p[0] / 5)); };
  // The level has to be on while ReplaysAlike runs the operator. It is put back before the
  // assertions, since one that fails leaves the test at once.
  SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_DIVIDEFACES, 1);
  const auto morph = Morph(plate, ramp, true);
  morph->AppendTransitionZones({zone});
  EXPECT_TRUE(ReplaysAlike(*morph));
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::POLYMORPH_DIVIDEFACES);
  QORBody* const result = morph->GetResult();
  ASSERT_NE(result, nullptr);
  EXPECT_EQ(result->GetFaces().Size(), 2);
  EXPECT_EQ(result->GetNbDomains(), 1);
  // The sloping piece is about 20.396 long and the flat one 60; times the width of 40 this is
  // about 3215.8.
  EXPECT_NEAR(Measures::Area(result), 40 * (std::hypot(20, 4) + 60), 0.05);
}

// Its left edge rises to 4 and more in its middle, and the face is cut where the zone beside it ends. The pieces then
// follow a map that fades away from what is known, in any strength.
TEST_F(PolyMorphing, MapsOfPiecesMayFadeAway) {
  using Pilot = QORMLOProjectPilot;
  QORBody* const plate = Shapes::Sheet(&factory, {0, 0, 0}, {80, 0, 0}, {0, 40, 0});
  const QORMultiLayerTransitionZone* const zone = ZoneAtTheLeft(plate, 20);
  ASSERT_TRUE(zone);
  // The ramp of the zone is multiplied by 1 in the corners and by 2 in the middle of the edge: (0,
  // 0) rises by 4, (0, 20) by 8, and (15, 20) by 1 times 2.
  const Goal hill = [](const QORMathPoint& p) {
    return p + QORMathVector(0, 0, std::max(0., 4 - p[0] / 5) * (1 + std::sin(p[1] * QORPI / 40)));
  };
  // Runs the hill with one level set and gives back how far the result misses (15, 20, 2). The
  // goal sends a place there that lies within the zone but on no sampled edge, so the distance
  // shows how the map fills the space between the edges.
  const auto missWith = [&](Pilot::ProjectName name, int level, bool isCut) {
    SetMLOProjectLevel(Pilot::POLYMORPH_DIVIDEFACES, isCut), SetMLOProjectLevel(name, level);
    const auto morph = Morph(plate, hill, true);
    morph->AppendTransitionZones({zone});
    morph->Run();
    // Both levels are put back after each run. Otherwise the calls below would depend on the order
    // in which they stand.
    for (const auto one : {Pilot::POLYMORPH_DIVIDEFACES, name}) SetMLOProjectToDefaultLevel(one);
    EXPECT_EQ(morph->GetResult()->GetFaces().Size(), isCut ? 2 : 1);
    // The middle of the left edge was sampled and has to be met whatever the levels are. They may
    // only change what lies between the edges.
    EXPECT_NEAR(Measures::Distance(morph->GetResult(), {0, 20, 8}), 0, 1e-3);
    return Measures::Distance(morph->GetResult(), {15, 20, 2});
  };
  const double usual = missWith(Pilot::POLYMORPH_ADAPTATT, 0, true),
               faded = missWith(Pilot::POLYMORPH_ADAPTATT, 1, true);
  EXPECT_LT(usual, 0.2);
  EXPECT_LT(faded, 0.2);
  // Both maps come close enough, but they must differ. Equal distances would mean that the level
  // had no effect.
  EXPECT_GT(std::abs(faded - usual), 0.01);
  // An uncut face does not follow such a map, so the level makes no difference there and the two
  // distances are the same to the last digit.
  EXPECT_EQ(missWith(Pilot::POLYMORPH_ADAPTATT, 1, false), missWith(Pilot::POLYMORPH_ADAPTATT, 0, false));
  EXPECT_GT(missWith(Pilot::POLYMORPH_ATTENUATION, 3, true), 0.2);  // lower between its edges
}

// Edges along x stay, the others rise by 4. Going round, each tells of the corner that it starts from, unless ends
// count as well: then the first edge tells of both of its own.
TEST_F(PolyMorphing, EdgesThatDisagreeTellOfOneCornerEach) {
  QORBody* const plate = Shapes::Rectangle(&factory, 50, 50);
  for (const char* const level : {"1", "0"}) {
    SCOPED_TRACE(level);
    const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, plate));
    for (QOREdge* edge : plate->GetEdges()) {
      // An edge along x has its middle at x = 25 and stays; those at x = 0 and x = 50 rise. Each
      // corner is thus told twice, once with height 0 and once with 4.
      const double x = Measures::Middle(edge)[0], height = x > 1 && x < 49 ? 0 : 4;
      QORPMInputEdge samples(edge);
      QORCrvLimits limits;
      edge->GetLimits(limits);
      QORMathPoint start, end;
      edge->GetStartVertex()->GetMathPoint(start), edge->GetEndVertex()->GetMathPoint(end);
      // Only the two ends are sampled, without points between them, so that the corners alone
      // decide the form.
      samples.SetStart(limits.GetLow(), start + QORMathVector(0, 0, height));
      samples.SetEnd(limits.GetHigh(), end + QORMathVector(0, 0, height));
      // The edges are appended one by one in the order of the plate, which decides whose word
      // counts where they disagree.
      morph->AppendInputEdges({&samples});
    }
    const QORPMInputFace face(plate->GetFaces()[1]);
    morph->AppendInputFaces({&face});
    setenv("MLO_VERTEXINPUT", level, 1);
    morph->Run();
    unsetenv("MLO_VERTEXINPUT");
    const auto isHigh = [&](double x, double y) { return Measures::Distance(morph->GetResult(), {x, y, 4}) < 1e-6; };
    // With starts alone, still and rising edges take turns on the way round, so two opposite
    // corners are high. If ends count too and a still edge comes first, it holds its two corners
    // down, the next edge raises its far one and the one after that keeps the last low: one is
    // high. If a rising edge comes first, it is three.
    const int high = isHigh(0, 0) + isHigh(50, 0) + isHigh(50, 50) + isHigh(0, 50);
    if (*level == '1') {
      EXPECT_EQ(high, 2);
      EXPECT_EQ(isHigh(0, 0), isHigh(50, 50));
    } else {
      EXPECT_TRUE(high == 1 || high == 3) << high;
    }
  }
}

// Two sheets whose common edge is bent up by 3 in its middle. Edges may go onto smooth lines as wholes.
TEST_F(PolyMorphing, EdgesMayBendAsWholes) {
  // The lift is full at x = 50 and fades to 0 at x = 0 and x = 100: the middle of the common edge
  // rises by 3, the middle of each sheet by 1.5, and the outer border stays.
  const Goal arch = [](const QORMathPoint& p) {
    return p + QORMathVector(0, 0, 3 * std::sin(p[1] * QORPI / 100) * (1 - std::abs(p[0] - 50) / 50));
  };
  double areas[2];
  for (const int level : {0, 1}) {
    SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_MARSHDEFINE, level);
    const auto morph = Morph(TwoSheets(), arch, true);
    morph->Run();
    ASSERT_NE(morph->GetResult(), nullptr);
    EXPECT_EQ(morph->GetResult()->GetNbDomains(), 1);
    // At both levels the middle of the common edge has to reach its place, and the sheets must
    // still be joined there.
    EXPECT_NEAR(Measures::Distance(morph->GetResult(), {50, 50, 3}), 0, 0.01);
    areas[level] = Measures::Area(morph->GetResult());
  }
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::POLYMORPH_MARSHDEFINE);
  EXPECT_NEAR(areas[1], areas[0], 0.5);
}

// Two shells of two sheets each, with a slit of 0.05 between them. It closes, unless somebody wants to keep them.
TEST_F(PolyMorphing, ShellsMayStayApart) {
  for (const int level : {0, 1}) {
    SCOPED_TRACE(level);
    OneRun run;
    QORListPtrQORBody sheets;
    // The first two sheets meet at x = 25 and end at 50. The others start at 50.05 and meet at
    // 75.05.
    for (const double left : {0., 25., 50.05, 75.05})
      sheets.Append(Shapes::Sheet(&run.factory, {left, 0, 0}, {25, 0, 0}, {0, 100, 0}));
    QORBody* const skin = run.Result(QORCreateNewTopAssemble(&run.factory, QORTopData(), sheets));
    // Makes sure that the assembling itself left the slit open, or else the run would have nothing
    // to close.
    ASSERT_EQ(skin->GetNbDomains(), 2);
    QORVUXJournalList journal;
    data = QORTopData(nullptr, &journal);
    // The borders of the slit go to heights 5 and 5.005, so the targets stay about as near to each
    // other as the borders were.
    const auto morph = Morph(skin, [](const QORMathPoint& p) { return p + QORMathVector(0, 0, p[0] / 10); });
    SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_KEEPSHELLS, level);
    morph->Run();
    SetMLOProjectToDefaultLevel(QORMLOProjectPilot::POLYMORPH_KEEPSHELLS);
    ASSERT_NE(morph->GetResult(), nullptr);
    EXPECT_EQ(morph->GetResult()->GetNbDomains(), level ? 2 : 1);
    // Closing the slit joins edges and does not merge faces, so there are four at both levels.
    EXPECT_EQ(morph->GetResult()->GetFaces().Size(), 4);
    EXPECT_TRUE(JournalIsComplete({skin}, morph->GetResult(), &journal));
    EXPECT_TRUE(WarningsOf(*morph).empty());
  }
}

// A sheet that becomes a wave with three crests, its surface as the pilot asks for it: a light one has fewer cells.
TEST_F(PolyMorphing, SurfacesFollowAsThePilotSays) {
  using Pilot = QORMLOProjectPilot;
  // The sine makes three full turns over the width of 50, so one wave is about 16.7 long.
  const Goal wave = [](const QORMathPoint& p) { return p + QORMathVector(0, 0, std::sin(6 * p[0] * QORPI / 50)); };
  size_t warnings = 0;
  // Morphs a fresh sheet at the levels set just now and gives back the degree of its surface and
  // its number of cells along U, one less than that of its knots. It also leaves the number of
  // warnings in the variable above, so that has to be read before the next call.
  const auto knots = [&] {
    const auto morph = Morph(Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 100, 0}), wave);
    morph->Run();
    warnings = WarningsOf(*morph).size();
    const QORKnotVector *inU = nullptr, *inV = nullptr;
    // The cast to a reference throws if the surface is of another kind, so the test fails here and
    // does not read a null pointer.
    dynamic_cast<const QORNupbsSurface&>(*morph->GetResult()->GetFaces()[1]->GetSurface()).GetKnotVectors(inU, inV);
    return std::pair(inU->GetDegree(), inU->GetNumberOfKnots() - 1);
  };
  const auto usual = knots();
  SetMLOProjectLevel(Pilot::POLYMORPH_APPROX, 1);
  const auto light = knots();
  // This is the count of the light run, as it was the last one.
  EXPECT_EQ(warnings, 0u);
  // The limit is set for a single run whose surface is not looked at. Only its warnings matter.
  SetMLOProjectValue(Pilot::POLYMORPH_APPROX_NBMAXSPAN, 2);
  knots();
  SetMLOProjectToDefaultValue(Pilot::POLYMORPH_APPROX_NBMAXSPAN);
  EXPECT_GT(warnings, 0u);                                              // two cells cannot follow
  // The light approximation is still on here, so this surface differs from the light one by its
  // map alone and the two can be compared.
  SetMLOProjectLevel(Pilot::POLYMORPH_GEOMAPPLY, QORFDFByPlateFeType);  // bent by its borders alone
  const auto plate = knots();
  for (const auto one : {Pilot::POLYMORPH_APPROX, Pilot::POLYMORPH_GEOMAPPLY}) SetMLOProjectToDefaultLevel(one);
  EXPECT_LT(light.second, usual.second);
  EXPECT_LT(plate.second, light.second);  // the map bends at each place that was told
}

// A face that fails by folding, and one that is foreign to the skin, can both be left out when a
// partial result is allowed. The rest comes out whole, with one warning.
TEST_F(PolyMorphing, AFaceThatFailsMayBeLeftOut) {
  QORBody* const skin = TwoSheets();
  const auto morph = Morph(skin, [](const QORMathPoint& p) {
    return p[0] < 49 && p[1] > 1 && p[1] < 99 ? QORMathPoint(50 - p[0], p[1], 0) : p;
  });
  morph->SetAllowPartialResult(1);
  morph->Run();
  // The samples of the first sheet are mirrored onto its other side, so it is left out. The second
  // one stays where it was, 50 by 100.
  EXPECT_NEAR(Measures::Area(morph->GetResult()), 5000, 1e-3);
  EXPECT_EQ(WarningsOf(*morph).size(), 1u);
  // The goal moves nothing, so the area stays 10000 and the foreign face is the only thing to warn
  // of.
  const auto still = Morph(skin, [](const QORMathPoint& p) { return p; });
  still->SetAllowPartialResult(1);
  still->AppendFreeDeform(Shapes::Rectangle(&factory, 5, 5)->GetFaces());  // it is no face of the skin
  still->Run();
  EXPECT_NEAR(Measures::Area(still->GetResult()), 10000, 1e-3);
  EXPECT_EQ(WarningsOf(*still), Warnings{"TopOpInPolyMorphingPartialResult_WNG_8916"});
}

// Its surface has too few cells to follow as well, which nobody need know of a face that is left out.
TEST_F(PolyMorphing, OnlyWhatStaysIsWarnedOf) {
  using Pilot = QORMLOProjectPilot;
  SetMLOProjectLevel(Pilot::POLYMORPH_APPROX, 1), SetMLOProjectValue(Pilot::POLYMORPH_APPROX_NBMAXSPAN, 2);
  // The first sheet slides by 10 times the sine, which folds it around x = 25, where the slope is
  // about -0.26. The second one stays.
  const auto morph = Morph(TwoSheets(), [](const QORMathPoint& p) {
    return p[0] < 50 ? QORMathPoint(p[0] + 10 * std::sin(p[0] * QORPI / 25), p[1], 0) : p;
  });
  morph->SetAllowPartialResult(1);
  morph->Run();
  SetMLOProjectToDefaultLevel(Pilot::POLYMORPH_APPROX);
  SetMLOProjectToDefaultValue(Pilot::POLYMORPH_APPROX_NBMAXSPAN);
  // The comparison is with the whole list: a further warning about the cells of the discarded face
  // would make it fail.
  EXPECT_EQ(WarningsOf(*morph), Warnings{"TopOpInPolyMorphingPartialResult_WNG_8918"});
}

// With the level for missing faces on, a face that is left out stays behind in the factory as a
// body of its own, named after the tag of the face it came from.
TEST_F(PolyMorphing, AFaceThatFoldsCanBeLookedAt) {
  QORBody* const skin = TwoSheets();
  const auto morph = Morph(skin, [](const QORMathPoint& p) {
    return p[0] < 50 ? QORMathPoint(p[0] + 10 * std::sin(p[0] * QORPI / 25), p[1], 0) : p;
  });
  morph->SetAllowPartialResult(1);
  SetMLOProjectLevel(QORMLOProjectPilot::CHECKLAYERS_MISSINGFACES, 1);
  morph->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::CHECKLAYERS_MISSINGFACES);
  EXPECT_EQ(WarningsOf(*morph), Warnings{"TopOpInPolyMorphingPartialResult_WNG_8918"});
  const std::string name =
      "DebugDiscardedFace_" + std::to_string(Shapes::FaceAt(skin, {25, 50, 0})->GetPersistentTag());
  int faces = 0;
  // Next starts from null and gives null after the last one. The cast is unchecked and needs the
  // type passed here to let only bodies through.
  for (QORGeometry* next = nullptr; (next = factory.Next(next, 0x8000004));)
    if (auto* const body = static_cast<QORBody*>(next); QORPGMBodyGetName(body) == name.c_str())
      faces += body->GetFaces().Size();
  EXPECT_EQ(faces, 1);
}

// What is told to the operator is checked as it arrives. A face that was told before and a null
// face are turned down by a return value, while a run without faces raises an error.
TEST_F(PolyMorphing, NoFaceComesOutTwice) {
  QORBody* const skin = TwoSheets();
  const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, skin));
  const auto error = QORTry([&] { morph->Run(); });
  ASSERT_NE(error, nullptr);
  EXPECT_STREQ(error->GetKey(), "TopOpInPolyMorphingNoFaces");
  QORListPtrQORFace first, none;
  // A list counts from 1, so this is the first face of the skin. The other list holds one null and
  // is not empty.
  first.Append(skin->GetFaces()[1]), none.Append(nullptr);
  EXPECT_EQ(morph->AppendFreeDeform(skin->GetFaces()), S_OK);
  EXPECT_EQ(morph->AppendFreeDeform(first), E_FAIL) << "it was told with another one";
  EXPECT_EQ(morph->AppendFreeDeform(none), E_FAIL);
  // The area is that of both sheets, each once: the two calls that were turned down changed
  // nothing in what was told before.
  morph->Run();
  EXPECT_NEAR(Measures::Area(morph->GetResult()), 10000, 1e-3);
  const QORPMInputFace face(first[1]);  // told twice, it follows its edges once
  // From here on only this face comes out, 5000 and not 10000 or 15000. Input faces take the place
  // of those told as free, and naming one twice does not double it.
  morph->AppendInputFaces({&face, &face});
  morph->Run();
  EXPECT_NEAR(Measures::Area(morph->GetResult()), 5000, 1e-3);
}

// Two points of the first sheet pass each other, and two beside each other part by 40 over 5 mm. The second one is
// lifted as it is. While a campaign is traced its figures are gathered, else each run writes its own.
TEST_F(PolyMorphing, TellsACampaignHowItsAreasCameOut) {
  // The folder is emptied first, so that a table left by an earlier run cannot be taken for the
  // one that is written here.
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "morphed-areas";
  std::filesystem::remove_all(folder), std::filesystem::create_directories(folder);
  QORBody* const skin = TwoSheets();
  SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_QUALITY, 1);
  // The traced run comes first and is gathered, the second one writes its table. As the last round
  // is the one with false, both levels set below end at 0.
  for (const bool isTraced : {true, false}) {
    SetMLOProjectLevel(QORMLOProjectPilot::RQE_INTERACTIVEDEBUGTRACE, isTraced);
    SetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_SHOW_FIELD, isTraced);
    const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, skin));
    for (const double left : {0., 50.}) {
      QORListPtrQORFace face;
      QORListValQORMathPoint sources, targets;
      // Each target is the source lifted by 5 and moved on by the way, so an empty way means an
      // even lift.
      auto move = [&](double x, double y, const QORMathVector& way) {
        sources.Append({left + x, y, 0}), targets.Append(QORMathPoint(left + x, y, 5) + way);
      };
      face.Append(Shapes::FaceAt(skin, {left + 25, 50, 0}));
      for (const double x : {0., 50.}) move(x, 0, {}), move(x, 100, {});
      // The place at x = 10 goes to 14 and the one at 14 goes to 10, so they cross. The one at 30
      // rises by 40 more than its neighbour at 35. With its corners the first sheet has 8 couples,
      // the second one 4.
      if (left == 0) move(10, 50, {4, 0, 0}), move(14, 50, {-4, 0, 0}), move(30, 50, {0, 0, 40}), move(35, 50, {});
      morph->AppendDeform(face, sources, targets);
    }
    morph->SetLayerName("Ply 1"), morph->SetLayerThickness(2), morph->SetAllowPartialResult(1);
    setenv("VRK_QWT_OUT", folder.c_str(), 1);
    morph->Run();
    unsetenv("VRK_QWT_OUT");
  }
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::POLYMORPH_QUALITY);
  const QORMLOInteractiveDebugData* const told = QORMLOInteractiveDebugData::GetInstance();
  // One layer, not two: the run that was not traced is not gathered here.
  ASSERT_TRUE(told && told->layers.size() == 1);
  ASSERT_EQ(told->layers[0]->areas.size(), 2u);
  // The areas stand in the order in which the faces were told. The references lead into the
  // gathered data and must not be used once that is deleted below.
  const QORMLODebugAreaData &uneven = told->layers[0]->areas[0], &lifted = told->layers[0]->areas[1];
  EXPECT_EQ(told->layers[0]->cracks, int(uneven.isMissing));
  EXPECT_EQ(uneven.crossedVectors, 2);
  // Both places of a pair are counted, for the steep pair as for the crossed one.
  EXPECT_EQ(uneven.bigSlopeVectors, 2);
  EXPECT_EQ(uneven.offsetKind, QORMLODebugAreaData::NoOffset);
  EXPECT_EQ(lifted.crossedVectors + lifted.bigSlopeVectors, 0);
  EXPECT_EQ(lifted.offsetKind, QORMLODebugAreaData::Offset);
  EXPECT_FALSE(lifted.isMissing || lifted.isDeformedNotOffsetable || lifted.hasBumps);
  QORMLODebugDelete();
  std::ifstream file(folder / "RQE_InteractiveDebugData_PolyMorph/RQE_PolyMorphKPISummary.csv");
  std::string head, line, more;
  std::getline(file, head), std::getline(file, line);
  EXPECT_NE(line.find(",12,2,2,,"), std::string::npos) << head << "\n" << line;  // vectors, crossed ones, big slopes
  // After the heading there is just one line, since only the second run wrote to the table.
  EXPECT_FALSE(std::getline(file, more)) << more;
  std::filesystem::remove_all(folder);
  std::map<std::string, int> shown;  // ways in each body that is there to be looked at
  for (QORGeometry* next = nullptr; (next = factory.Next(next, 0x8000004));) {
    auto* const body = static_cast<QORBody*>(next);
    // Bodies of the same name are added up, so the runs are counted together where both left one.
    shown[QORPGMBodyGetName(body).CastToCharPtr()] += body->GetEdges().Size();
  }
  // The first run alone shows what it was told: 8 ways for the first sheet and 4 for the second.
  // Had both done so, the numbers would be twice as large.
  EXPECT_EQ(shown["Ply 1_InputVectorField#1"], 8);
  EXPECT_EQ(shown["Ply 1_InputVectorField#2"], 4);
  EXPECT_EQ(shown["Ply 1_CrossedVectorField"], 2 * 2);  // of both runs
}

// A sheet of 50 x 100, beside it one half as high, whose upper corner lies on its side. A zone of 60 from the left
// reaches over their edge. Then their surfaces are told by points, with a hill in the middle of the first one.
TEST_F(PolyMorphing, ShowsWhatItWasToldAndWhatCameOfIt) {
  using Pilot = QORMLOProjectPilot;
  const auto switches = {Pilot::POLYMORPH_SHOW_FIELD, Pilot::POLYMORPH_DISPLAYPOINTORDER, Pilot::POLYMORPH_MARSHDEFINE,
                         Pilot::POLYMORPH_QUALITY};
  QORListPtrQORBody sheets;
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {50, 0, 0}, {0, 100, 0}));
  // Its corner at (50, 50) splits the right side of the first sheet in two. The skin thus has 8
  // edges: five round the first sheet, and three more round the second.
  sheets.Append(Shapes::Sheet(&factory, {50, 0, 0}, {50, 0, 0}, {0, 50, 0}));
  QORBody* const skin = OneRun::Result(QORCreateNewTopAssemble(&factory, QORTopData(), sheets));
  // The first sheet is 50 wide, so the zone goes 10 further into the second one.
  const QORMultiLayerTransitionZone* const zone = ZoneAtTheLeft(skin, 60);
  ASSERT_TRUE(zone);
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "shown-layers";  // for figures
  std::filesystem::create_directories(folder), setenv("VRK_QWT_OUT", folder.c_str(), 1);
  // The switches are on for both runs below and are put back only after the second one.
  for (const auto one : switches) SetMLOProjectLevel(one, 1);
  const auto byEdges = Morph(
      skin, [](const QORMathPoint& p) { return p + QORMathVector(0, 0, p[1] / 10); }, true);
  byEdges->AppendTransitionZones({zone}), byEdges->SetLayerName("Ply");
  byEdges->Run();
  QORBody* const plate = Shapes::Rectangle(&factory, 40, 40);
  const std::unique_ptr<QORTopPolyMorphingOpe> byPoints(QORCreateTopPolyMorphingOpe(&factory, data, plate));
  QORListValQORMathPoint sources, targets;
  // Of the 9 by 9 places the 32 on the border stay at 0, and the one in the middle rises to 4. The
  // loop over y is the inner one, which settles the order in which the points are numbered.
  for (int x = 0; x <= 40; x += 5)
    for (int y = 0; y <= 40; y += 5)
      if (x % 40 == 0 || y % 40 == 0 || (x == 20 && y == 20))
        sources.Append({double(x), double(y), 0}), targets.Append({double(x), double(y), x == 20 && y == 20 ? 4. : 0});
  byPoints->AppendDeform(plate->GetFaces(), sources, targets), byPoints->SetLayerName("Hill");
  byPoints->Run();
  // Levels, variable and folder are put back before the first check of what is shown, as the
  // bodies to be looked at are in the factory by now.
  for (const auto one : switches) SetMLOProjectToDefaultLevel(one);
  unsetenv("VRK_QWT_OUT"), std::filesystem::remove_all(folder);
  // The name of a body, the dimension of the cells to be counted in it, and how many there have to
  // be.
  const struct {
    const char* name;
    int dimension, cells;
  } cases[] = {
      {"Ply_PMInputFaces", 2, 2},
      {"Ply_PMFaces", 2, 2},
      {"Ply_PMEdges", 1, 8},
      {"Ply_TrZ_ME", 1, 1},
      {"Ply_TrZ_LP", 0, 2},
      {"Ply_TrZ_IV", 0, 3},
      {"Ply_TrZ_ParallelWire", 1, 1},
      {"Ply_KeepTangencyVertices", 0, 1},
      {"Hill_deformationQualityDebugBody", 2, 1},
  };
  for (const auto& one : cases) EXPECT_EQ(CountShown(factory, one.name, one.dimension), one.cells) << one.name;
  EXPECT_GT(CountShown(factory, "DeformationCheckerVectors_Hill", 1), 0);
  // The top of the hill comes after 9 points at x = 0, 2 each at 5, 10 and 15, and one at 20.
  QORBody* const field = ShownIn(factory)["Hill_InputVectorField#1"];
  ASSERT_TRUE(field);
  QORListPtrQORCell ends;
  field->GetCells(0, ends);
  std::string number;
  for (QORCell* end : ends) {
    QORMathPoint place;
    end->CastToVertex()->GetMathPoint(place);
    const auto* const note = dynamic_cast<QORNoteAttribute*>(end->GetAttribute(&QORNoteAttribute::_UAID));
    // The top of the hill goes from height 0 to 4. The number is looked for at the vertex where it
    // starts, the one at height 0.
    if (note && place.DistanceTo({20, 20, 0}) < 1e-6) number = note->GetText().CastToCharPtr();
  }
  EXPECT_EQ(number, "Pt#17");
}

// Flat sheets can be offset by any thickness. The name of the layer stays in one column.
TEST_F(PolyMorphing, TellsWhetherItsResultCanBeOffset) {
  // The path has to be settled before TMPDIR is changed, since the temporary folder is looked up
  // there. The folder must also exist before the operator writes into it.
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "morphed-layers";
  std::filesystem::remove_all(folder), std::filesystem::create_directories(folder);
  setenv("TMPDIR", folder.c_str(), 1), setenv("QORMLOPolyMorphing_Export_Offsetability", "1", 1);
  SetMLOProjectLevel(QORMLOProjectPilot::CHECKLAYERS_OFFSETABILITY, 1);
  // Both runs write to the same file: the second has to add its line and neither start anew nor
  // repeat the heading.
  for (int run = 0; run < 2; run++) {
    const auto morph = Morph(TwoSheets(), [](const QORMathPoint& p) { return p + QORMathVector(0, 0, 5); });
    // The comma in the name would begin a new column if the name were not put in quotes.
    morph->SetLayerName("Ply 1, outer"), morph->SetLayerThickness(2);
    morph->Run();
  }
  SetMLOProjectLevel(QORMLOProjectPilot::CHECKLAYERS_OFFSETABILITY, 0);
  unsetenv("TMPDIR"), unsetenv("QORMLOPolyMorphing_Export_Offsetability");
  std::ifstream report(folder / "Export_Offsetability.csv");
  std::string line;
  std::getline(report, line);
  EXPECT_TRUE(line.starts_with("\"QWT name\",")) << line;
  for (int run = 0; run < 2; run++) {
    std::getline(report, line);
    EXPECT_TRUE(line.starts_with(" ,,\"Ply 1, outer\",")) << line;
    EXPECT_TRUE(line.ends_with(",1,2,1,2,1,0,,0,,1,0,,0,")) << line;
  }
  // Heading and two lines are all there is.
  EXPECT_FALSE(std::getline(report, line)) << line;
  std::filesystem::remove_all(folder);
}

// Half a tube of radius 3 has no room for a ply of 10, half of which lies inside.
TEST_F(PolyMorphing, ShowsTheLargestOffsetsWhereAPlyIsTooThick) {
  // The half tube is shifted along its axis, so the result keeps the radius of 3.
  const auto morph = Morph(Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), QORPI),
                           [](const QORMathPoint& p) { return p + QORMathVector(0, 0, 5); });
  // Half of 10 is 5, more than the radius of 3, so the inner side cannot be offset that far.
  morph->SetLayerName("Ply"), morph->SetLayerThickness(10);
  SetMLOProjectLevel(QORMLOProjectPilot::CHECKLAYERS_OFFSETABILITY, 1);
  morph->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::CHECKLAYERS_OFFSETABILITY);
  QORBody* const shown = ShownIn(factory)["Ply_DebugMaxOffsetPoints"];
  ASSERT_TRUE(shown);
  QORListPtrQORCell points;
  shown->GetCells(0, points);
  ASSERT_EQ(points.Size(), 1);
  const auto* const value = dynamic_cast<QORhvoDebugValueAttr*>(points[1]->GetAttribute(&QORhvoDebugValueAttr::_UAID));
  ASSERT_TRUE(value);
  short precision;
  // The largest offset is the radius itself. Its sign tells a side, so only the amount is
  // compared. GetValue also fills in a precision, which is not looked at here.
  EXPECT_NEAR(std::abs(value->GetValue(precision)), 3, 1e-3);
}

// Two sheets that are lifted evenly: the analysis finds that they are offset.
TEST_F(PolyMorphing, TellsWhatItsFacesAre) {
  using Pilot = QORMLOProjectPilot;
  for (const int level : {0, 1}) {
    // Both sheets are lifted by 5 as they are, so an offset describes them as well as a
    // deformation does.
    const auto morph = Morph(TwoSheets(), [](const QORMathPoint& p) { return p + QORMathVector(0, 0, 5); });
    SetMLOProjectLevel(Pilot::POLYMORPH_OFFSET, level);
    morph->Run();
    QORVUXOutput told("", 3);
    // The level is put back only after the dump, so that run and dump both see it.
    morph->Dump(told);
    SetMLOProjectToDefaultLevel(Pilot::POLYMORPH_OFFSET);
    // The text is compared word for word, with spelling and spaces as the operator writes them. At
    // level 0 both faces count as deformed, at level 1 as offset.
    EXPECT_NE(strstr(told.Get(), level ? "TOTAL NB       : 2\nTOTAL NoChange : 0\nTOTAL Deform   : 0\n"
                                         "TOTAL Offset   : 2 (depreciated)\nTOTAL Offset and Deform   : 0 (depr"
                                       : "TOTAL NB       : 2\nTOTAL NoChange : 0\nTOTAL Deform   : 2\n"
                                         "TOTAL Offset   : 0 (depreciated)\nTOTAL Offset and Deform   : 2 (depr"),
              nullptr)
        << told.Get();
  }
}

// Places are checked when they are told, by points or by an edge, so the error comes from the
// Append call and the operator need not be run.
TEST_F(PolyMorphing, PointsThatDoNotFitAreRefused) {
  QORBody* const plate = Shapes::Rectangle(&factory, 10, 10);
  const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, plate));
  QORListValQORMathPoint one;
  one.Append({0, 0, 0});
  // One source and no target: the two lists are read as couples and need the same length.
  EXPECT_NE(QORTry([&] { morph->AppendDeform({}, one, {}); }), nullptr);
  for (const double height : {std::nan(""), 1e12}) {  // no number, and far outside the model
    QORListValQORMathPoint target;
    target.Append({0, 0, height});
    EXPECT_NE(QORTry([&] { morph->AppendDeform({}, one, target); }), nullptr) << height;
    // Told by an edge they had come out as a face that folds.
    QORPMInputEdge edge(plate->GetEdges()[1]);
    // Only the target is bad; the place on the edge is an ordinary one.
    edge.AddPoint(edge.GetEdge()->GetCurve()->CreateParam(5), target[1]);
    EXPECT_NE(QORTry([&] { morph->AppendInputEdges({&edge}); }), nullptr) << height;
  }
}

// A flat face and the same one lifted, tilted, and with a hill or a hollow in its middle.
TEST_F(PolyMorphing, BumpsAndDentsAreFound) {
  QORBody* const flat = Shapes::Rectangle(&factory, 40, 40);
  // The extra height of the middle, the rise for each unit of x, and the number of faces that have
  // to be found bad.
  struct Case {
    double middle, tilt;
    int bad;
  };
  // Lifting and tilting keep a face flat, so neither may count. A hill of 4 and a hollow of 2 each
  // spoil the one face there is.
  for (const Case& one : {Case{0, 0, 0}, Case{0, 0.1, 0}, Case{4, 0, 1}, Case{-2, 0, 1}}) {
    QORListValQORMathPoint sources, targets;
    for (int x = 0; x <= 40; x += 5)
      for (int y = 0; y <= 40; y += 5) {
        // A remainder of 0 means the border. Inner places are skipped, except the one at (20, 20),
        // which leaves 33 couples.
        if (x % 40 && y % 40 && (x != 20 || y != 20)) continue;  // the border and the middle
        sources.Append(QORMathPoint(x, y, 0));
        // With a tilt of 0.1 the heights run from 3 at x = 0 to 7 at x = 40.
        targets.Append(QORMathPoint(x, y, 3 + one.tilt * x + (x == 20 && y == 20 ? one.middle : 0)));
      }
    const std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(&factory, data, flat));
    morph->AppendDeform(flat->GetFaces(), sources, targets);
    morph->Run();
    // The checker needs the skin as it was and the result of a finished run, since it compares the
    // two.
    QORTopPolyMorphingDeformationCheckerImpl check(flat, morph->GetResult(), &factory, data);
    check.RunOperator();
    EXPECT_EQ(check.GetNbBadFaces(), one.bad) << one.middle << " " << one.tilt;
    // The body of vectors is there even when no face is bad.
    EXPECT_NE(check.GetVectorsBody(), nullptr);
  }
}

}  // namespace

// Samples at 2 and 8, and the end at 10, join those at 5 and at the start. What is known of the end stays.
TEST(PolyMorphingSamples, OfOneEdgeAreJoined) {
  QORGeoFactory factory;
  QOREdge* const edge = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}})->GetEdges()[1];
  // Finds the parameter by the place, so the test need not know how the curve counts its
  // parameters.
  const auto at = [&](double x) {
    QORCrvParam place;
    edge->GetCurve()->GetParamOf({x, 0, 0}, place);
    return place;
  };
  // The last one is made without an edge. Merging into it has to fail, and the other samples are
  // still used after that.
  QORPMInputEdge one(edge), other(edge), none;
  one.AddPoint(at(5), {5, 0, 1}), one.SetStart(at(0), {0, 0, 1});
  // The point at 8 is told before the one at 2, yet they have to come out in the order of the
  // edge.
  other.AddPoint(at(8), {8, 0, 2}), other.AddPoint(at(2), {2, 0, 2});
  other.SetStart(at(0), {0, 0, 2}), other.SetEnd(at(10), {10, 0, 2});
  EXPECT_EQ(none.Merge(other), E_FAIL);
  ASSERT_EQ(one.Merge(other), S_OK);
  QORListValQORMathPoint sources, targets;
  one.GetPointCouples(sources, targets);
  ASSERT_EQ(targets.Size(), 5);
  // The height tells where a sample came from: 1 for the edge that was merged into, 2 for the
  // other. Both know the start, and the one that was there first keeps it.
  const QORMathPoint expected[] = {{0, 0, 1}, {2, 0, 2}, {5, 0, 1}, {8, 0, 2}, {10, 0, 2}};
  // The list counts from 1 and the array from 0, hence the shift by one.
  for (int i = 1; i <= 5; i++) EXPECT_LT(targets[i].DistanceTo(expected[i - 1]), 1e-9);
}
