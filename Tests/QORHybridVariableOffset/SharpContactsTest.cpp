// Variable areas that meet others at sharp edges.
#include "Skins.h"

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
  QORBody* const result = skin.Run();
  ASSERT_TRUE(result);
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
