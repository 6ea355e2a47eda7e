#include "Operators/Rules/FaceRoom.h"

#include <gtest/gtest.h>

// The disc that touches an edge in a place and goes through a point 3 ahead and 4 aside is 25 / 3 wide.
TEST(FaceRoom, IsAsWideAsADiscBetweenTheEdges) {
  EXPECT_NEAR((QORFaceRoom{3, 4}.GetWidth()), 25. / 3, 1e-12);
  EXPECT_EQ(QORFaceRoom{0}.GetWidth(), 0) << "edges that follow each other have nothing between them";
  EXPECT_EQ(QORFaceRoom{10}.GetShare(7), 5) << "both need more than half";
  EXPECT_EQ(QORFaceRoom{10}.GetShare(2), 8) << "the other one needs less";
}

// For two fillets of radius 2. Beside a right angle each reaches 2 over the face, beside one of 45 degrees 0.83.
TEST(FaceRoom, TellsWhatBecomesOfTheFace) {
  constexpr double kRight = M_PI / 2, kBevel = M_PI / 4;
  const struct {
    const char* name;
    double width;
    std::array<double, 2> turns;
    QORFaceRoom::Fate fate;
  } cases[] = {
      {"top of a thick wall", 4.1, {kRight, kRight}, QORFaceRoom::Stays},
      {"of one just two radii thick", 4, {kRight, kRight}, QORFaceRoom::FullRound},
      {"floor of a groove", 3, {-kRight, -kRight}, QORFaceRoom::FullRound},
      {"narrow chamfer", 0.5, {kBevel, kBevel}, QORFaceRoom::GivesWay},
      {"wide chamfer", 1.7, {kBevel, kBevel}, QORFaceRoom::Stays},
      {"low step", 3, {kRight, -kRight}, QORFaceRoom::Step},
      {"high step", 5, {kRight, -kRight}, QORFaceRoom::Stays},
      {"chamfer at the foot of a wall", 0.5, {M_PI / 6, -kRight}, QORFaceRoom::GivesWay},
  };
  for (const auto& [name, width, turns, fate] : cases)
    EXPECT_EQ((QORFaceRoom{width, 0, turns}.GetFate({2, 2}, 0.001)), fate) << name;
  EXPECT_NEAR((QORFaceRoom{3, 0, {kRight, kRight}}.GetTouching()), 1.5, 1e-12) << "half of the wall";
  EXPECT_NEAR((QORFaceRoom{0.5, 0, {M_PI / 6, -kRight}}.GetPassing(2)), 1, 1e-12) << "0.5 / (1 − cos 60°)";
}
