/*
 * Tests the debugging aids: names and colours on bodies, the search for borders that lie on each
 * other, two checks on displacement vectors, errors that carry their cells, and records of bodies
 * written to disk. The tests share no fixture. The last one alone changes state of the whole
 * process, an environment variable and the record directory, and clears both before it ends.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "Base/Diagnosis.h"
#include "Base/Error.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Debug.h"

TEST(Debug, NamesAndColoursStayWithBodies) {
  QORGeoFactory factory, other;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  EXPECT_TRUE(QORPGMBodyGetName(box).IsEmpty());
  QORkyvUtilDebug::PutNameAndColorOnBody(box, "Housing", 15, 0, 3);
  EXPECT_STREQ(QORPGMBodyGetName(box).CastToCharPtr(), "Housing");
  int red = 0, green = 0, blue = 0;
  QORVUXDebug::GetColor(box, red, green, blue);
  // The three channels are packed into one number so that one check covers them: 15 * 10000 + 0 *
  // 100 + 3 = 150003.
  EXPECT_EQ(red * 10000 + green * 100 + blue, 150003);
  QORkyvUtilDebug::PutNameAndColorOnBody(box, "Lid");  // the colour stays
  QORVUXDebug::GetColor(box, red, green, blue);
  EXPECT_EQ(red, 15);
  // The clone is made in the second factory, so the name has to travel with the body.
  QORCloneManager clones(&other);
  clones.Add(box);
  clones.Run();
  EXPECT_STREQ(QORPGMBodyGetName(static_cast<QORBody*>(clones.GetClone(box))).CastToCharPtr(), "Lid");
}

// Two sheets side by side with a border each, and a third one 1 away.
TEST(Debug, CracksAreBordersThatLieOnEachOther) {
  QORGeoFactory factory;
  QORBody* sheets[] = {Shapes::Sheet(&factory, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}),
                       Shapes::Sheet(&factory, {1, 0, 0}, {1, 0, 0}, {0, 1, 0}),
                       Shapes::Sheet(&factory, {3, 0, 0}, {1, 0, 0}, {0, 1, 0})};
  QORListPtrQORCell faces, cracks;
  for (QORBody* sheet : sheets) sheet->GetCells(2, faces);
  QORBody* body = QORkyvUtilDebugCheck::CreateDebugBody(&factory, faces, "Layer", "1");
  EXPECT_STREQ(QORPGMBodyGetName(body).CastToCharPtr(), "Layer_1");
  // The sheets span x from 0 to 1, 1 to 2 and 3 to 4. Only at x = 1 do two borders coincide, and
  // both edges of the pair are counted, hence 2.
  EXPECT_EQ(QORkyvUtilDebugCheck::GetNumberOfCrackEdgesForDebug(body, "Layer", &cracks), 2);
  EXPECT_EQ(cracks.Size(), 2);
  EXPECT_EQ(QORkyvUtilDebugCheck::GetNumberOfCrackEdgesForDebug(Shapes::OpenBox(&factory), ""), 0);
}

TEST(Debug, DisplacementsThatCrossOrDiffer) {
  // Three points 1 apart; the second and the third one change places.
  QORListValQORMathPoint sources, targets;
  for (double x : {0., 1., 2.}) sources.Append({x, 0, 0});
  for (double x : {0., 2., 1.}) targets.Append({x, 0, 1});
  QORRawCollint ranks;
  // The second vector runs from x = 1 to 2 and the third from 2 to 1, so they meet halfway at x =
  // 1.5, z = 0.5. The first one stands apart at x = 0. Ranks count from 1.
  EXPECT_EQ(QORkyvUtilDebugCheck::DetectCrossedVectors(sources, targets, 1.5, ranks), 2);
  EXPECT_EQ(ranks[1], 2);
  EXPECT_EQ(ranks[2], 3);
  double largest = 0;
  QORListValQORMathPoint points;
  ranks.RemoveAll();
  // The displacements of 2 and 3 are (1, 0, 1) and (-1, 0, 1): 2 apart on a distance of 1.
  EXPECT_FALSE(QORkyvUtilDebugCheck::DetectBigSlopeForOneCouple(sources, targets, 2.5, 2, 3, largest, points, ranks));
  EXPECT_NEAR(largest, 2, 1e-12);
  // The same slope of 2 is beyond a limit of 1.5, whereas 2.5 allowed it.
  EXPECT_TRUE(QORkyvUtilDebugCheck::DetectBigSlopeForOneCouple(sources, targets, 1.5, 2, 3, largest, points, ranks));
  EXPECT_EQ(points.Size(), 2);
}

TEST(Debug, ErrorsNameTheVeryCells) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  QORFace* top = Shapes::FaceAt(box, {0.5, 0.5, 1});
  QORTopOpInError* error = MakeDiagError("TheTopIsOpen", &factory, top);
  ASSERT_TRUE(error);
  QORListPtrQORVUXDiagnosis diagnoses;
  error->GetDiagnosisList(diagnoses);
  ASSERT_EQ(diagnoses.Size(), 1);
  QORListPtrQORBody places, context;
  diagnoses[1]->GetLocation(places, context);
  ASSERT_EQ(places.Size(), 1);
  EXPECT_TRUE(places[1]->Contains(top));
  diagnoses[1]->Release();
  error->Flush();
  EXPECT_EQ(MakeDiagError("TheTopIsOpen", &factory, QORListPtrQORCell()), nullptr);
}

TEST(Debug, RecordsAreWrittenWhileSwitchedOn) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  EXPECT_EQ(QORCX_NVUX::GetDebug("HalvoTestRecord"), nullptr);
  // The switch is an environment variable with the name of the record. It is set before the
  // activation, and only then is the record asked for again.
  setenv("HalvoTestRecord", "1", 1);
  QORVUXActivateDebug("");
  const auto folder = std::filesystem::temp_directory_path() / "halvo-records";
  std::filesystem::create_directories(folder);
  QORCX_NVUX::SetRecordDirectory(folder.c_str());
  if (QORCX_NVUX* record = QORCX_NVUX::GetDebug("HalvoTestRecord")) {
    EXPECT_EQ(record->Save(box), 0);
    EXPECT_GT(std::filesystem::file_size(folder / "HalvoTestRecord_1.brep"), 1000u);
    EXPECT_LT(record->Save(nullptr), 0);
  } else {
    ADD_FAILURE() << "the record is switched on";
  }
  QORCX_NVUX::SetRecordDirectory(nullptr);
  unsetenv("HalvoTestRecord");
  std::filesystem::remove_all(folder);
}
