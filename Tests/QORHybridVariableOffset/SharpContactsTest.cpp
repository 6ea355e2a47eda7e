// Variable areas that meet others at sharp edges.
#include "Skins.h"
#include "Support/Ledger.h"
#include "Support/Warnings.h"

namespace {

class SharpContacts : public testing::Test {
 protected:
  /// A floor 100 x 60 and a wall 60 wide on its left side, both looking into the room between them. The floor goes from
  /// 2 at the wall to 4 at x = 70 and stays there.
  void Make(Skin& ioSkin, double iWallValue) {
    ioSkin.Add(ioSkin.Part({{0, 30, 50}}), iWallValue);
    ioSkin.AddVariable(ioSkin.Part({{30, 30, 0}}));
    ioSkin.Add(ioSkin.Part({{90, 30, 0}}), 4);
  }
  std::vector<QORBody*> Sheets() {
    return {Shapes::Sheet(&factory, {0, 0, 0}, {70, 0, 0}, {0, 60, 0}),
            Shapes::Sheet(&factory, {70, 0, 0}, {30, 0, 0}, {0, 60, 0}),
            Shapes::Sheet(&factory, {0, 0, 0}, {0, 60, 0}, {0, 0, 100})};
  }
  QORGeoFactory factory;
};

}  // namespace

TEST_F(SharpContacts, EndWhereBothOffsetsMeet) {
  Skin skin(Sheets());
  Make(skin, 2);
  skin.offset->SetG0Hermetization(1);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_FALSE(skin.offset->GetWarning()) << "no gap is left";
  EXPECT_EQ(CountFaces(result), 3);
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(result));
  for (const QORMathPoint& point : {QORMathPoint(2, 30, 90), QORMathPoint(90, 30, 4)})
    EXPECT_NEAR(Measures::Distance(result, point), 0, 1e-3);
  EXPECT_NEAR(Measures::Distance(result, {2, 30, 2}), 0, 0.1);   // the floor has risen a little where it meets the wall
  EXPECT_NEAR(Measures::Distance(result, {0, 30, 2}), 2, 0.01);  // and nothing sticks out behind it
  EXPECT_TRUE(JournalIsComplete(skin.areas, result, &skin.journal));
}

TEST_F(SharpContacts, AreCutWhereAreasAreOffsetOneByOne) {
  // Constant areas by themselves: the zones on both sides grow, or overlap, and cut each other.
  for (const double sense : {1., -1.}) {
    Skin skin(Sheets());
    skin.Add(skin.Part({{0, 30, 50}}), 2 * sense);
    skin.AddVariable(skin.Part({{30, 30, 0}}));
    skin.Add(skin.Part({{90, 30, 0}}), 4 * sense);
    skin.offset->SetMultiConstantMode(0);
    QORBody* const result = skin.Run();
    ASSERT_TRUE(result);
    EXPECT_TRUE(Measures::IsValid(result));
    EXPECT_NEAR(Measures::Distance(result, {2 * sense, 30, 2 * sense}), 0, 0.1) << sense;
    EXPECT_NEAR(Measures::Distance(result, {-12, 30, 2 * sense}), 12 + 2 * sense, 0.01) << sense;
    EXPECT_NEAR(Measures::Distance(result, {90, 30, 4 * sense}), 0, 1e-3) << sense;
  }
}

// The wall stands on the middle third of the floor's side, which is one edge of the area: all of it grows.
TEST_F(SharpContacts, GrowAlongAWallThatIsShorter) {
  QORBody* const floor = Shapes::Sheet(&factory, {0, 0, 0}, {70, 0, 0}, {0, 60, 0});
  QORBody* const end = Shapes::Sheet(&factory, {70, 0, 0}, {30, 0, 0}, {0, 60, 0});
  QORBody* const wall = Shapes::Sheet(&factory, {0, 20, 0}, {0, 20, 0}, {0, 0, 50});
  Skin skin({floor, end, wall});
  skin.AddVariable(floor), skin.Add(end, -4), skin.Add(wall, -2);
  skin.offset->SetMultiConstantMode(0);
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_NEAR(Measures::Area(result), 102 * 60 + 20 * 52, 1);
  EXPECT_NEAR(Measures::Distance(result, {90, 30, -4}), 0, 1e-3);
}

// The room beside it would have to end where no offset leads.
TEST_F(SharpContacts, AWallThatIsShorterBoundsNoRoom) {
  Skin skin({Shapes::Sheet(&factory, {0, 0, 0}, {70, 0, 0}, {0, 60, 0}),
             Shapes::Sheet(&factory, {70, 0, 0}, {30, 0, 0}, {0, 60, 0}),
             Shapes::Sheet(&factory, {0, 20, 0}, {0, 20, 0}, {0, 0, 50})});
  skin.Add(skin.Part({{35, 30, 0}}), 4), skin.AddVariable(skin.Part({{85, 30, 0}}));
  skin.Add(skin.Part({{0, 30, 25}}), 2);
  skin.offset->SetMultiConstantMode(0);
  skin.offset->SetThickSurfaceMode(1);
  EXPECT_EQ(skin.ErrorOf(), std::string(QORhvoThickFails));
  EXPECT_FALSE(skin.offset->GetResult());
}

// The tip of a cone is cut off where it is 0.5 wide. Where both move inwards by 1.5, the side would have to grow beyond
// its tip to reach the top: they stay apart, and are told.
TEST_F(SharpContacts, TellWhereASkinCannotGrow) {
  QORBody* const cone = Shapes::Cone(&factory, 6.5, 0.5, 6);
  QORListPtrQORCell faces;
  for (const QORMathPoint& place : {QORMathPoint(3.5, 0, 3), QORMathPoint(0, 0, 6)})
    faces.AppendUnique(Shapes::FaceAt(cone, place));
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), cone, faces));
  extract->Run();
  Skin skin({extract->GetResult()});
  skin.Add(skin.Part({{3.5, 0, 3}}), -1.5), skin.AddVariable(skin.Part({{0, 0, 6}}));
  skin.offset->SetMultiConstantMode(0);
  skin.offset->SetPartialResultMode(1);
  ASSERT_TRUE(skin.Run());
  EXPECT_EQ(skin.offset->GetResult()->GetNbDomains(), 2);
  EXPECT_EQ(WarningsOf(*skin.offset), (Warnings{std::string(QORhvoCracks), std::string(QORhvoExtrapolationFails)}));
}

// It would cut through the floor, whose offset goes on on both sides of it.
TEST_F(SharpContacts, TellWhichOffsetsRunThroughEachOther) {
  Skin skin({Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 60, 0}),
             Shapes::Sheet(&factory, {0, 20, 0}, {0, 20, 0}, {0, 0, 50})});
  skin.Add(skin.Part({{50, 30, 0}}), 2), skin.Add(skin.Part({{0, 30, 30}}), 4);
  skin.offset->SetMultiConstantMode(0);
  const auto error = QORTry([&] { skin.offset->Run(); });
  ASSERT_TRUE(error);
  QORListPtrQORVUXDiagnosis told;
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(told);
  int crossing = 0;
  for (QORVUXDiagnosis* diagnosis : told) {
    crossing += diagnosis->GetKey() == std::string(QORhvoOffsetsCross);
    diagnosis->Release();
  }
  EXPECT_EQ(crossing, 2);  // the floor and the wall
}

TEST_F(SharpContacts, TellHowTheyAreCut) {
  const Wishes wishes{{"QORHybridVariableOffset_AllRepsOutputPath", "console"}};
  QORVUXOutput told("", 3);
  QORVUXOutput* const before = QORVUXOutput::SetCurrent(&told);
  {
    Skin skin(Sheets());
    Make(skin, 2);
    skin.offset->SetMultiConstantMode(0);
    skin.Run();
  }
  QORVUXOutput::SetCurrent(before);
  EXPECT_EQ(CountWords(told.Get(), "_ConvexityContact    = 1\n"), 2) << "the floor by the wall, the wall by the floor";
}
