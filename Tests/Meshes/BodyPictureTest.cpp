#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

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

// The program draws a file as the library draws the body that is in it, from the same side.
TEST(BodyPicture, OfAFileIsThatOfItsBody) {
  QORGeoFactory factory;
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "halvo-pictures-of-files";
  std::filesystem::create_directories(folder);
  ASSERT_TRUE(QORBodyWritePicture(Shapes::LBracket(&factory), folder / "body", {1, 2, 3}));
  const auto draw = [&](const std::string& file, const char* view) {
    const std::string place = folder / file;
    return std::system((HALVO_PICTURE " '" + place + "' '" + place + ".png' " + view + " 2> /dev/null").c_str());
  };
  const auto read = [&](const char* file) {
    std::ifstream stream(folder / file, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(stream), {});
  };
  EXPECT_EQ(draw("body.brep", "1 2 3"), 0);
  EXPECT_EQ(read("body.brep.png"), read("body.png"));
  EXPECT_EQ(draw("body.brep", ""), 0);
  EXPECT_NE(read("body.brep.png"), read("body.png"));
  std::ofstream(folder / "empty.stp") << "no part";
  for (const char* file : {"empty.stp", "nowhere.brep"}) EXPECT_NE(draw(file, ""), 0) << file;
  std::filesystem::remove_all(folder);
}
