#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "Base/Trace.h"
#include "Meshes/BodyPicture.h"
#include "Support/Shapes.h"

TEST(BodyPicture, WritesShapeAndPicture) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  const auto folder = std::filesystem::temp_directory_path() / "halvo-pictures";
  std::filesystem::create_directories(folder);
  EXPECT_TRUE(QORBodyWritePicture(bracket, folder / "plain"));
  QORVUXDebug::PutColor(Shapes::FaceAt(bracket, {10, 5, 0}), 15, 0, 0);
  EXPECT_TRUE(QORBodyWritePicture(bracket, folder / "red", {1, -1, -1}));
  EXPECT_GT(std::filesystem::file_size(folder / "plain.brep"), 1000u);
  std::ifstream picture(folder / "red.png", std::ios::binary);
  char head[8] = {};
  picture.read(head, sizeof head);
  EXPECT_EQ(std::string(head, 8), "\x89PNG\r\n\x1a\n");
  EXPECT_FALSE(QORBodyWritePicture(factory.CreateBody(), folder / "empty"));  // there is nothing to see
  EXPECT_FALSE(QORBodyWritePicture(bracket, folder / "nowhere" / "to" / "write"));
  std::filesystem::remove_all(folder);
}
