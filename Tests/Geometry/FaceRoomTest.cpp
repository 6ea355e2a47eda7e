#include "Geometry/FaceRoom.h"

#include <gtest/gtest.h>

// The disc that touches an edge in a place and goes through a point 3 ahead and 4 aside is 25 / 3 wide.
TEST(FaceRoom, IsAsWideAsADiscBetweenTheEdges) {
  EXPECT_NEAR((QORFaceRoom{3, 4}.GetWidth()), 25. / 3, 1e-12);
  EXPECT_EQ(QORFaceRoom{0}.GetWidth(), 0) << "edges that follow each other have nothing between them";
  EXPECT_EQ(QORFaceRoom{10}.GetShare(7), 5) << "both need more than half";
  EXPECT_EQ(QORFaceRoom{10}.GetShare(2), 8) << "the other one needs less";
}
