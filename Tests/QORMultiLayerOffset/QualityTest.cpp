/*
 * Checks how the quality of laid-up layers is recorded and compared, in two forms: JSON text with
 * counts for each layer, and a QORMLOKQIResult kept in memory. The fixture turns bodies into JSON,
 * which tests parse, compare in pairs or pass through the test-only calls. The table tests start
 * from hand-filled data instead. The result tests compare hand-made layers first, then results
 * computed from bodies, where cracks are found through the names of other bodies in the same
 * factory.
 */
#include <gtest/gtest.h>

#include "Base/Configuration.h"
#include "Base/Json.h"
#include "Base/Trace.h"
#include "Laminates.h"
#include "MultiLayer/KQIDocument.h"
#include "MultiLayer/KQIResult.h"
#include "QORMSOUtilities.h"
#include "Support/OneRun.h"
#include "Topology/Debug.h"
#include "Topology/RecordFields.h"

namespace {

// The utilities are created from the address of the configuration, so the configuration has to be
// declared first: members are built in this order and destroyed in reverse.
struct Quality : testing::Test, OneRun {
  QORSoftwareConfiguration configuration;
  std::unique_ptr<QORMSOUtilities> utilities{QORCreateMSOUtilities(&configuration)};

  // Floor and wall meet in one edge on the y axis. That gives 2 faces and 4 + 4 - 2 = 6 free
  // borders, which later tests expect. Each call builds a new body.
  QORBody* Bent() {
    return TestLaminate::Join(&factory, {Shapes::Sheet(&factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                         Shapes::Sheet(&factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 30})});
  }
  QORUnicodeString Document(std::vector<QORMLOLayerInfo> iLayers) {
    std::vector<const QORMLOLayerInfo*> layers;
    // The loop variable must be a reference: the address of a copy would dangle after each step,
    // while the elements of iLayers live until the call has returned.
    for (const QORMLOLayerInfo& layer : iLayers) layers.push_back(&layer);
    QORUnicodeString text;
    EXPECT_EQ(utilities->CreateKQIJsonString(layers, text), S_OK);
    return text;
  }
};

TEST_F(Quality, DocumentCountsEachLayer) {
  // The quotes and the comma would break the JSON text if they were written unescaped.
  const char* const name = "Ply \"1\", outer";
  const QORUnicodeString text = Document({{Bent(), name, 1}});
  QORGMJsonParser root, layers, layer;
  ASSERT_GE(root.Parse(text), 0);
  ASSERT_GE(root.ReadObject("KQI_TopologyCheck", layers), 0);
  ASSERT_GE(layers.ReadObject("Layer #1", layer), 0);
  QORUnicodeString read;
  layer.ReadString("LayerName", read);
  EXPECT_EQ(read, name);
  const std::pair<const char*, int> expected[] = {
      {"NbFaces", 2}, {"NbShells", 1}, {"NbLoops", 2}, {"NbBorders", 6}, {"NbCracks", 0}};
  for (const auto& [key, count] : expected) {
    // No count can be -1, so a key that is not read cannot pass as the expected 0 of NbCracks.
    int64_t value = -1;
    layer.ReadInt64(key, value);
    EXPECT_EQ(value, count) << key;
  }
}

TEST_F(Quality, DocumentsAreComparedByWhatTheySay) {
  // The plate starts at x = 100 and stays clear of the bend, which ends at x = 40. The other sheet
  // stands at x = 20 from z = -10 to 10 and so cuts the floor once.
  QORBody* const plate = Shapes::Sheet(&factory, {100, 0, 0}, {50, 0, 0}, {0, 50, 0});
  QORBody* const across = Shapes::Sheet(&factory, {20, 5, -10}, {0, 10, 0}, {0, 0, 20});
  const QORUnicodeString whole = Document({{Bent(), "A", 1}, {plate, "B", 1}});
  QORPGMMapKQIDiagnosis* none = nullptr;
  EXPECT_EQ(utilities->MapKQIWithJsonString(whole, Document({{Bent(), "A", 1}, {plate, "B", 1}}), none, nullptr), S_OK);
  EXPECT_EQ(none, nullptr);  // other tags are no difference
  const QORUnicodeString alike = Document({{Bent(), "A", 1}, {plate, "A", 1}});
  EXPECT_EQ(utilities->MapKQIWithJsonString(alike, alike, none, nullptr), S_OK) << "two layers with one name";

  struct Case {
    QORUnicodeString result;
    const char *line, *trend;
  };
  // Each result is held against the two layers of the reference. In turn: A has one face instead
  // of two, B is missing under its name, a layer is missing, the layers cut each other, the stated
  // layer count has no layers behind it, and the text is no JSON.
  const Case cases[] = {
      {Document({{across, "A", 1}, {plate, "B", 1}}),
       "KO :  NbFaces is different.  LayerName : A , NbFaces_reference = 2, NbFaces_result = 1\n",
       "KO : ##REG NbFaces has decreased.  LayerName : A "},
      {Document({{Bent(), "A", 1}, {plate, "C", 1}}), "KO : Reference layer ( B ) not found in result \n", "( B )"},
      {Document({{Bent(), "A", 1}}), "NbLayers_ref = 2 , NbLayers_res = 1\n", "##REG NbLayers has decreased."},
      {Document({{Bent(), "A", 1}, {across, "B", 1}}), "NbIntersection_ref = 0 , NbIntersection_res = 1\n",
       "##REG NbIntersection has inscreased."},
      {"{\"Version\": 1, \"NbLayers\": 2000000000, \"KQI_TopologyCheck\": {}}", "NbLayers is different", "NbLayers"},
      {"no document", "KO : Create Json parser failed. \n", "QORPGMMapKQIDiagnosis"}};
  for (const Case& one : cases)
    for (const bool trend : {false, true}) {
      // A difference hands back a diagnosis that the caller must delete, so each comparison starts
      // again from null.
      QORPGMMapKQIDiagnosis* told = nullptr;
      EXPECT_EQ(
          (trend ? QORMapKQIWithJsonStringForRegression : QORMapKQIWithJsonString)(whole, one.result, told, nullptr),
          E_FAIL);
      ASSERT_NE(told, nullptr);
      const QORUnicodeString text = told->Dump();
      delete told;
      EXPECT_GE(text.SearchSubString(trend ? one.trend : one.line), 0) << text.CastToCharPtr();
    }
}

TEST_F(Quality, ChecksAreTurnedOffByWords) {
  QORKQICheckOption option;
  EXPECT_EQ(option.Parser("NoCrack|notopology"), S_OK);
  EXPECT_TRUE(option.NoCrackCheck() && option.NoTopologyCheck());
  EXPECT_FALSE(option.NoIntersectionCheck() || option.NoOffsetabilityCheck());
  // Parsing fails at the empty word between the bars. The word before it has taken effect, the one
  // after it has not.
  EXPECT_EQ(option.Parser("nointersection||nooffsetability"), E_FAIL);
  EXPECT_TRUE(option.NoIntersectionCheck());
  EXPECT_FALSE(option.NoOffsetabilityCheck());
  QORPGMMapKQIDiagnosis* told = nullptr;
  QORBody* const plate = Shapes::Rectangle(&factory, 100, 60);
  // Two faces against one would fail without the option. The topology check is still off from the
  // first call of Parser, so a later call does not reset it.
  EXPECT_EQ(utilities->MapKQIWithJsonString(Document({{Bent(), "A", 1}}), Document({{plate, "A", 1}}), told, &option),
            S_OK);
}

TEST_F(Quality, NamesStayInOneColumnOfTheTables) {
  QORKQILayerCheckJsonData document;
  document.Layers = {{"Ply \"1\", outer", 0, 2, 1, 2, 6, 3}, {"plain", 0, 1, 1, 1, 4, 0}};
  QORVUXOutput cracks("", 3), faces("", 3), all("", 3), pairs("", 3);
  QORMLODumpCracksForAssessment(document, cracks);
  // A name with a comma or quotes is put in quotes and its own quotes are doubled, so it stays one
  // column. The layer without cracks gets no row here, though the table of faces lists it.
  EXPECT_STREQ(cracks.Get(), "Number of cracks : 3\nLayer name,Nb cracks\n\"Ply \"\"1\"\", outer\",3\n");
  QORMLODumpTopologyForAssessment(document, faces);
  EXPECT_STREQ(faces.Get(), "Number of faces : 3\nLayer name,Nb faces\n\"Ply \"\"1\"\", outer\",2\nplain,1\n");
  QORMLODumpIntersectionsForAssessment(document, pairs);
  EXPECT_STREQ(pairs.Get(), "Number of intersections : 0\n");
  QORMLODumpAllMetricsForAssessment(document, all);
  EXPECT_STREQ(all.Get(), "0,3,3\n");
}

TEST_F(Quality, TestDocumentsGoThroughAFile) {
  QORListPtrQORBody bodies;
  bodies.Append(Bent());
  const std::vector<QORUnicodeString> names{"A"};
  QORUnicodeString text;
  // With one body and one name, a count of 2 is refused.
  EXPECT_EQ(utilities->CreateKQIndicatorForTestOnly(bodies, names, text, 2), E_FAIL);
  EXPECT_EQ(utilities->CreateKQIndicatorForTestOnly(bodies, names, text, 1), S_OK);
  QORVUXOutput report("", 3);
  EXPECT_EQ(utilities->MapKQIndicatorForTestOnly(bodies, names, text, report), S_OK);
  EXPECT_STREQ(report.Get(), "");
  QORListPtrQORBody others;
  others.Append(Shapes::Rectangle(&factory, 10, 10));
  EXPECT_EQ(utilities->MapKQIndicatorForTestOnly(others, names, text, report), E_FAIL);
  EXPECT_NE(strstr(report.Get(), "# MapKQIndicatorForTestOnly::Mapping_NbFaces KO - Layer 'A':\n"), nullptr);
  // The count found comes before the reference: one face of the rectangle against two of the bend.
  EXPECT_NE(strstr(report.Get(), " : 1/2\n"), nullptr);
  EXPECT_LT(utilities->ReadFileForTestOnly("/nowhere/at/all", *std::make_unique<QORUnicodeString>()), 0);
}

// ------------------------------------------------------------------ the record of a run

QORMLOKQILayerData Layer(int iBorders, std::vector<QORMLOKQICrack> iCracks) {
  QORMLOKQILayerData layer;
  layer._LayerName = "A", layer._NumberOfBorders = iBorders, layer._Cracks = std::move(iCracks);
  return layer;
}

TEST(QualityOfARun, IsToldAsBetterOrWorse) {
  const QORMLOKQICrack four{1, {1, 2, 3, 4}}, five{1, {1, 2, 3, 4, 5}};
  struct Case {
    QORMLOKQILayerData before, now;
    int status;
  };
  using Result = QORMLOKQIResult;
  // The status is a set of bits. Growing a crack from 4 to 5 edges counts as one crack gone and
  // one new, and explains one more border, 10 to 11. If the borders stay at 10, the change is not
  // explained and Unknown is added.
  const Case cases[] = {
      {Layer(10, {}), Layer(10, {}), 0},
      {Layer(10, {four}), Layer(11, {five}), Result::Progression | Result::Regression},
      {Layer(10, {four}), Layer(10, {five}), Result::Progression | Result::Regression | Result::Unknown},
      {Layer(10, {}), Layer(14, {four}), Result::Regression},  // the crack explains the new borders
      {Layer(14, {four}), Layer(10, {}), Result::Progression}};
  for (const Case& one : cases) {
    QORVUXOutput lines("", 3);
    EXPECT_EQ(Result::CompareLayer(one.before, one.now, -1, lines), one.status) << lines.Get();
  }
}

TEST(QualityOfARun, SurvivesItsRecordAndComparesPairs) {
  QORMLOKQIResult before;
  before.AddLayer(1, Layer(4, {{3, {7}}})), before.AddLayer(2, Layer(4, {}));
  before.AddIntersection(2, 1, {2, 1, 1, 10, 11}), before.AddIntersection(2, 1, {2, 1, 99, 10, 12});
  QORVUXStream written(1);
  QORRecordFields out(written);
  // Describe both writes and reads, depending on the stream behind the fields, so one order of
  // fields serves both ways.
  before.Describe(out);
  const QORMathStreamBuffer buffer = written.GetBuffer();
  QORVUXStream stream(66, &buffer);
  QORMLOKQIResult read;
  QORRecordFields in(stream);
  read.Describe(in);
  QORVUXOutput same("", 3), gone("", 3);
  EXPECT_EQ(QORMLOKQIResult::CompareWithReference(before, read, same), 0) << same.Get();
  // Without its pairs the second result has lost an intersection, which counts as an improvement.
  read._IntersectingPairs.clear();
  EXPECT_EQ(QORMLOKQIResult::CompareWithReference(before, read, gone), QORMLOKQIResult::Progression);
  EXPECT_NE(strstr(gone.Get(),
                   "Intersections between layers [ A ] (ID 2) and [ A ] (ID 1) : KO - Progression\n"
                   "  - 1 Intersections\n"),
            nullptr)
      << gone.Get();
  EXPECT_NE(strstr(gone.Get(), "QWT KQI status: KO - Progression\n"), nullptr);
}

TEST_F(Quality, OfARunFindsItsCracksByTheirBodies) {
  QORBody* const body = Bent();
  // The name of the layer must match as a whole: the body for BA also contains "A_Debug" but must
  // not count for A. The third name lacks the prefix and is ignored. Three points make two edges,
  // the number of tags expected below.
  for (const char* name :
       {"ForQWT_BA_DebugCrackEdgeType1_1", "ForQWT_A_DebugMissingFace_57", "A_DebugCrackEdgeType1_1"})
    QORBodyPutName(Shapes::Polyline(&factory, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}), name);
  const QORMLOLayerInfoForMLR a(1, "A", 0.5, 0, 0), ba(2, "BA", 0.5, 0, 0);
  QORMLOKQIResult result;
  ASSERT_EQ(QORMLOCheckUtilities::CheckLayersForKQIResult(
                &factory, &configuration, {{&a, body}, {&ba, Shapes::Rectangle(&factory, 5, 5)}}, result),
            S_OK);
  ASSERT_EQ(result.GetLayer(1)->_Cracks.size(), 1u);
  EXPECT_EQ(result.GetLayer(1)->_Cracks[0]._CrackType, 3);
  EXPECT_EQ(result.GetLayer(1)->_Cracks[0]._EdgeTags.size(), 2u);
  EXPECT_EQ(result.GetLayer(1)->_NumberOfBorders, 6);
  EXPECT_TRUE(result.GetLayer(1)->_IsOffsetable);
  ASSERT_EQ(result.GetLayer(2)->_Cracks.size(), 1u);
  EXPECT_EQ(result.GetLayer(2)->_Cracks[0]._CrackType, 1);
  EXPECT_EQ(result._IntersectingPairs.size(), 1u);  // the plate touches the bend
}

TEST_F(Quality, OfLayersWithOneNameIsToldOfEach) {
  // A quarter turn at distance 1 from the z axis gives a face of radius 1, too tight for half of
  // 4. As both layers share one name, the results must be kept apart by ID.
  QORBody* const tight = Shapes::TurnedSheet(&factory, {{1, 0, 0}, {1, 0, 20}}, QORMathDirection(0, 0, 1), QORPI / 2);
  const QORMLOLayerInfoForMLR first(1, "", 4, 0, 0), second(2, "", 4, 0, 0);  // half of 4 is more than the radius
  QORMLOKQIResult result;
  ASSERT_EQ(QORMLOCheckUtilities::CheckLayersForKQIResult(
                &factory, &configuration, {{&first, tight}, {&second, Shapes::Rectangle(&factory, 5, 5)}}, result),
            S_OK);
  EXPECT_EQ(result.GetLayer(1)->_NonOffsetableFaces.size(), 1u);
  EXPECT_TRUE(result.GetLayer(2)->_IsOffsetable);
}

}  // namespace
