// Replays recorded runs: halvo-replay [--scale RATIO] FILE|FOLDER …  Prints a line for each; ends with 1 when one
// fails.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"

namespace fs = std::filesystem;

// Arguments are handled left to right, and only then are the collected files sorted and played one
// by one; verdicts 1 and 2 both make the exit code 1, while 2 means bad usage or nothing to play.
int main(int count, char** arguments) {
  std::vector<fs::path> files;
  std::unique_ptr<QORVUXScenario> scenario;
  const fs::path folder = fs::temp_directory_path() / ("halvo-replay-" + std::to_string(std::random_device{}()));
  for (int i = 1; i < count; i++) {
    // A trailing --scale without a ratio fails this test and ends in the usage message below.
    if (std::string(arguments[i]) == "--scale" && i + 1 < count) {
      fs::create_directories(folder);
      // The temporary stream closes at the end of this statement, so the ratio is on disk before
      // the scenario is built.
      std::ofstream(folder / "ScaleRatio") << arguments[++i];
      scenario = std::make_unique<QORVUXScenario>("replay", folder.c_str());
    } else if (*arguments[i] == '-') {
      std::fprintf(stderr, "usage: halvo-replay [--scale RATIO] FILE|FOLDER …\n");
      return 2;
    } else if (fs::is_directory(arguments[i])) {
      // The extension filters folder contents only; a file named directly is taken whatever its
      // extension.
      for (auto& entry : fs::recursive_directory_iterator(arguments[i]))
        if (entry.path().extension() == ".case") files.push_back(entry.path());
    } else {
      files.push_back(arguments[i]);
    }
  }
  std::sort(files.begin(), files.end());
  if (files.empty()) {
    std::fprintf(stderr, "There are no cases to replay.\n");
    return 2;
  }
  std::printf("%-30s %-24s %-9s %6s %18s %9s\n", "operator", "case", "verdict", "faces", "size", "time");
  int bad = 0;
  for (const fs::path& file : files) {
    // Indexed by the verdict, so Play must return 0, 1 or 2.
    const char* verdicts[] = {"same", "DIFFERENT", "REFUSED"};
    QORReplayedRun run;
    QORVUXOutput details("", 3);
    const int verdict = QORVUXReplayHarness::Play(file.c_str(), details, &run);
    std::printf("%-30s %-24s %-9s ", run.id.c_str(), file.stem().c_str(), verdicts[verdict]);
    // An empty unit means no size; 14 + 1 + 3 characters fill the 18 of the heading.
    if (*run.unit)
      std::printf("%6d %14.3f %-3s", run.faces, run.size, run.unit);
    else  // results other than bodies
      std::printf("%6s %18s", "-", "-");
    std::printf(" %7.3f s\n", run.seconds);
    if (verdict) std::printf("%s", details.Get());
    std::fflush(stdout);
    bad += verdict != 0;
  }
  std::printf("%zu cases, %d of them not as recorded\n", files.size(), bad);
  // The scenario was given this folder, so it goes first.
  scenario.reset();
  fs::remove_all(folder);
  return bad ? 1 : 0;
}
