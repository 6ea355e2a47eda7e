// Runs are recorded with their results, and replays compare them; the number of threads changes nothing.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "Base/StreamFile.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Walls.h"

using enum QORTopWallThickness3D::MethodType;
namespace fs = std::filesystem;

namespace {

// Records runs of the analysis to case files in a folder of its own, replays them, and looks at
// both the verdict and the text of the comparison. Record writes a file and returns its path,
// which Play takes to repeat the run; Read opens the file as sections, so that a test can exchange
// some of them. The thread test needs no file: it measures the same body twice in this process and
// compares the samples.
class WallThicknessRecord : public testing::Test {
 protected:
  // The process number keeps test processes that run side by side from deleting each other's
  // files.
  WallThicknessRecord() : folder(fs::path(testing::TempDir()) / ("WallThicknessRecord" + std::to_string(getpid()))) {
    fs::create_directories(folder);
  }
  ~WallThicknessRecord() override { fs::remove_all(folder); }

  // The factory and its box end with this call; only the file remains, and a replay has to do with
  // that.
  std::string Record(const char* iName, QORTopWallThickness3D::MethodType iMethod, double iHeight) const {
    QORGeoFactory factory;
    return Record(iName, iMethod, Shapes::Box(&factory, 12, 8, iHeight), .01, 2);
  }
  std::string Record(const char* iName, QORTopWallThickness3D::MethodType iMethod, QORBody* iBody, double iSag,
                     double iMaxLength) const {
    const std::string file = folder / iName;
    const std::unique_ptr<QORTopWallThickness3D> operation(
        QORCreateTopWallThickness3D(iBody->GetFactory(), QORTopData(), iBody));
    // Nothing is set for spheres: that is what a new operation is expected to use.
    if (iMethod == NormalRayMethod) operation->UseNormalRayMethod();
    operation->SetTessellationSettings(iSag, iMaxLength);
    EXPECT_EQ(QORVUXReplayRecord::Run(*operation, file.c_str()), 0);
    return file;
  }
  // The tests expect 0 where the results agree and 1 where they differ. The text is copied only if
  // asked for.
  static int Play(const std::string& iFile, std::string* oText = nullptr) {
    QORVUXOutput text("", 3);
    const int verdict = QORVUXReplayHarness::Play(iFile.c_str(), text);
    if (oText) *oText = text.Get();
    return verdict;
  }
  static QORStreamFile Read(const std::string& iFile) {
    std::ostringstream bytes;
    bytes << std::ifstream(iFile, std::ios::binary).rdbuf();
    return QORStreamFile::FromBytes(bytes.str());
  }

  // Made anew for each test, so a ScaleRatio left by one does not reach the next.
  const fs::path folder;
};

}  // namespace

TEST_F(WallThicknessRecord, ComesAgainInAnySize) {
  QORGeoFactory factory;
  // The mesh of the plate, twice as large, has the same places and counts them in another order.
  const std::string files[] = {Record("Sphere.case", SphereMethod, 4), Record("Ray.case", NormalRayMethod, 4),
                               Record("Plate.case", NormalRayMethod, Shapes::StuddedPlate(&factory, 2), .05, 3)};
  for (const std::string& file : files) {
    for (int ratio : {1, 2}) {
      std::ofstream(folder / "ScaleRatio") << ratio;
      // Play is not handed the scenario, which just stays in scope until the replay is over.
      const QORVUXScenario scenario("Test", folder.c_str());
      std::string text;
      EXPECT_EQ(Play(file, &text), 0) << text;
      EXPECT_NE(text.find("WTAResultStream::Compare all faces OK"), std::string::npos);
    }
  }
}

TEST_F(WallThicknessRecord, TellsWhatDiffers) {
  // A box against one half as large: the mesh is the same, the values are not.
  QORGeoFactory factory;
  QORStreamFile one = Read(Record("One.case", SphereMethod, 4));
  // Size, sag and length are all halved, from 12 x 8 x 4 with .01 and 2 to 6 x 4 x 2 with .005 and
  // 1.
  const QORStreamFile other = Read(Record("Other.case", SphereMethod, Shapes::Box(&factory, 6, 4, 2), .005, 1));
  // The input stays that of the larger box, so the replay measures 4 and finds 2 on record.
  for (QORStreamSection& section : one.sections)
    if (section.type == "OUTP") section = *other.Find("OUTP");
  std::ofstream(folder / "Mixed.case", std::ios::binary) << one.ToBytes();
  std::string text;
  EXPECT_EQ(Play(folder / "Mixed.case", &text), 1);
  EXPECT_NE(text.find("_thicknessMax mismatch : 4 vs 2"), std::string::npos) << text;
  EXPECT_NE(text.find("WTAResultStream::Compare returning FALSE"), std::string::npos) << text;
}

TEST_F(WallThicknessRecord, ThreadsChangeNothing) {
  QORVUXActivateDebug("threads");
  setenv("VUXMULTITHREAD", "1", 1);
  QORGeoFactory factory;
  for (QORBody* body : {Shapes::Torus(&factory, 10, 3), Shapes::LBracket(&factory)}) {  // one smooth face, and many
    std::vector<std::vector<Walls::Sample>> results;
    for (const char* threads : {"1", "8"}) {
      setenv("QORWallThickness_NbThreads", threads, 1);
      // So large a number asks for all samples, not a selection.
      results.push_back(Walls(body, SphereMethod, .01, .5).GetSamples(1 << 30));
    }
    // Fatal, since the loop uses one index for both lists.
    ASSERT_EQ(results[0].size(), results[1].size());
    // Values must be equal to the last bit and in the same order; counting them gives one failure
    // instead of thousands.
    int differ = 0;
    for (size_t i = 0; i < results[0].size(); i++)
      differ +=
          results[0][i].thickness != results[1][i].thickness || results[0][i].point.DistanceTo(results[1][i].point) > 0;
    EXPECT_EQ(differ, 0);
  }
  unsetenv("VUXMULTITHREAD");
}
