// What small tools of the operators tell, on bodies with results known by hand.
#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Curves.h"
#include "Operators/Check.h"
#include "Operators/Fillet.h"
#include "Operators/Propagation.h"
#include "Operators/Utilities.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/CellTables.h"

namespace {

// Selection takes its seeds as a list, so a single face has to be wrapped before it can start one.
QORListPtrQORFace One(QORFace* iFace) {
  QORListPtrQORFace faces;
  faces.Append(iFace);
  return faces;
}

}  // namespace

TEST(Answers, OfFacesAroundASeed) {
  QORGeoFactory factory;
  QORBody* const sheet = Shapes::BentSheet(&factory);
  QORFace *const flat = Shapes::FaceAt(sheet, {15, 10, 0}), *const end = Shapes::FaceAt(sheet, {0, 10, 1});
  QORListPtrQORFace bend = One(flat), all;
  EXPECT_EQ(QORGMLumoShapeSelectFaces(sheet, bend, 2, all), 0);
  EXPECT_EQ(all.Size(), 3) << "flat, bend, flat";
  bend.RemoveAll();
  // Lists count from 1, so this is the middle of the three faces found, the bend itself. The list
  // that held the seed now holds the face at which the last case has to stop.
  bend.Append(all[2]);
  struct Case {
    const char* what;
    QORFace* seed;
    int mode, faces;
  };
  // The seed counts among the faces found: the end, which nothing continues in its plane, still
  // gives 1. In the last case the bend is selected already, so the search from the flat doesn't
  // pass it to the far flat and gives 1 instead of 3.
  for (const Case& c : std::initializer_list<Case>{{"the end is a plane by itself", end, 2, 1},
                                                   {"with both sides of the sheet and its edges", end, 3, 9},
                                                   {"up to what is selected already", flat, 28, 1}}) {
    QORListPtrQORFace found;
    EXPECT_EQ(QORGMLumoShapeSelectFaces(sheet, One(c.seed), c.mode, found, &bend), 0) << c.what;
    EXPECT_EQ(found.Size(), c.faces) << c.what;
  }
  QORListPtrQORFace none;
  EXPECT_LT(QORGMLumoShapeSelectFaces(sheet, One(flat), 5, none), 0) << "no such mode";
}

TEST(Answers, OfSkins) {
  OneRun run;
  // Its border crosses itself in the middle.
  QORBody* const crossed = Shapes::FlatFace(&run.factory, {{0, 0, 0}, {4, 4, 0}, {4, 0, 0}, {0, 4, 0}});
  QORListPtrQORFace twisted;
  EXPECT_EQ(CheckTwistedSkin(crossed, nullptr, &twisted), 1);
  EXPECT_EQ(twisted.Size(), 1);
  EXPECT_EQ(CheckTwistedSkin(Shapes::Rectangle(&run.factory, 4, 4)), 0);

  QORBody* const box = Shapes::Box(&run.factory, 2, 3, 4);
  QORFaceHashTable sides(3);
  // The top at z = 4 measures 2 x 3 and the side at x = 2 measures 3 x 4, so the skin must have 6
  // + 12 = 18.
  sides.Insert(Shapes::FaceAt(box, {1, 1, 4}));
  sides.Insert(Shapes::FaceAt(box, {2, 1, 1}));
  QORBody* const skin = QORTopLightUtil::CallExtractCells(nullptr, box, sides);
  ASSERT_TRUE(skin);
  EXPECT_NEAR(Measures::Area(skin), 2 * 3 + 3 * 4, 1e-9);

  // Nothing is torn there.
  QORBody* healed = box;
  // The output starts as the box, so that finding null afterwards proves the call has reset it.
  // Success with null means there was nothing to heal, and a caller must then go on with its own
  // body.
  EXPECT_EQ(QORkyvXTrimUtil::RunTopHealing(&run.factory, nullptr, box, healed, {}, {}), 0);
  EXPECT_EQ(healed, nullptr);
}

TEST(Answers, OfWiresAndWhatSpansThem) {
  OneRun run;
  QORTopData* data = nullptr;
  QORVUXJournalList* journal = nullptr;
  ASSERT_EQ(QORSurfacicTopoTools::CreateLocalTopDataWithJournal(nullptr, data, journal), 0);
  // Both objects belong to the caller. The data merely refers to the journal, hence an owner for
  // each.
  const std::unique_ptr<QORTopData> owner(data);
  const std::unique_ptr<QORVUXJournalList> journalOwner(journal);
  EXPECT_EQ(data->GetJournal(), journal);

  // Four sides of a rectangle, each a wire, and the face between them.
  const QORMathPoint corners[5] = {{0, 0, 0}, {5, 0, 0}, {5, 2, 0}, {0, 2, 0}, {0, 0, 0}};
  QORListPtrQORBody borders, supports;
  for (int i = 0; i < 4; i++) {
    // The fifth corner repeats the first, so the last side, i = 3, closes the ring without a
    // special case.
    QORCurve* const line = run.factory.CreateLine(corners[i], corners[i + 1]);
    QORBody* side = nullptr;
    ASSERT_EQ(QORSurfacicTopoTools::CreateTopWire(&run.factory, *data, 1, &line, nullptr, nullptr, side), 0);
    EXPECT_NEAR(Measures::Length(side), i % 2 ? 2 : 5, 1e-9);
    // Supports run parallel to the borders, one entry per side; null stands for a side without a
    // support.
    borders.Append(side), supports.Append(nullptr);
  }
  QORBody* const face = QORGetFreeFormFillFunction()(&run.factory, *data, borders, supports);
  ASSERT_TRUE(face);
  EXPECT_NEAR(Measures::Area(face), 10, 1e-6);
  QORRawCollint creations;
  creations.Append(QORVUXJournal::Creation);
  QORListPtrQORCell made;
  // The fill was given the data that carries this journal, so its new face must be recorded there
  // as a creation. Other cells may be listed too; only the presence of the face is checked.
  QORkyvXTrimUtil::GetResultCellsInJournal(journal, creations, made);
  EXPECT_TRUE(made.Locate(face->GetFaces()[1]));
}
