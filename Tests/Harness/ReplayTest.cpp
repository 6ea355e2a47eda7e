/*
 * Records runs of operators in case files, plays the files again and checks the verdict: 0 when
 * the result is the same, 1 when it differs, 2 when the file is refused. The usual path leads from
 * RecordOffset to a file in the fixture's folder, and from there through Play into a
 * QORReplayedRun with the id, the number of faces and the size. Between the two steps some tests
 * exchange sections, cut the file or change its bytes, to see that damage is noticed and not
 * replayed.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <sstream>

#include "Base/Error.h"
#include "Base/StreamFile.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

class Replay : public testing::Test {
 protected:
  // The random number in the name keeps apart test programs that run at the same time.
  Replay()
      : _folder(std::filesystem::temp_directory_path() / ("halvo-test-" + std::to_string(std::random_device{}()))) {
    std::filesystem::create_directories(_folder);
  }
  // Runs after a fatal assertion too, since the framework destroys the fixture in either case.
  ~Replay() override { std::filesystem::remove_all(_folder); }

  // The path turns into a std::string by itself only where paths are made of char, as on Linux.
  std::string Path(const char* iName) const { return _folder / iName; }

  /// A skin of two plates at a right angle, moved by so much.
  std::string RecordOffset(const char* iName, double iOffset) {
    OneRun run;
    QORThickPlus offset(run.data, Shapes::OpenBox(&run.factory), iOffset);
    EXPECT_EQ(QORVUXReplayRecord::Run(offset, Path(iName).c_str()), 0);
    return Path(iName);
  }
  // Without oRun only the verdict comes back, which is enough for the tests of damaged files.
  int Play(const std::string& iFile, QORReplayedRun* oRun = 0) {
    QORVUXOutput quiet("", 3);
    return QORVUXReplayHarness::Play(iFile.c_str(), quiet, oRun);
  }

  std::filesystem::path _folder;
};

// Binary mode keeps each byte as it is. A file that cannot be opened gives an empty string.
std::string ReadFile(const std::string& iPath) {
  std::ifstream file(iPath, std::ios::binary);
  std::ostringstream bytes;
  bytes << file.rdbuf();
  return bytes.str();
}

// The stream is a temporary that closes at the end of the statement, so the file is complete
// before anyone plays it. An older file of that name is replaced, which lets the loops below use
// one name again and again.
void WriteFile(const std::string& iPath, const std::string& iBytes) {
  std::ofstream(iPath, std::ios::binary) << iBytes;
}

}  // namespace

TEST_F(Replay, GivesTheSameAgain) {
  // The five faces of a box of side 10, moved outwards by 1: a floor of 12 x 12 and four walls of 12 x 11.
  QORReplayedRun run;
  EXPECT_EQ(Play(RecordOffset("offset.case", 1), &run), 0) << run.message;
  EXPECT_EQ(run.id, "ThickPlus");
  EXPECT_EQ(run.faces, 5);
  // The walls are 11 high and not 12, because the open side has no face that could move outwards.
  // In all 144 + 528 = 672.
  EXPECT_NEAR(run.size, 12 * 12 + 4 * 12 * 11, 1e-6);
}

// This program links no module: the library of the operator is loaded when the case asks for it.
TEST_F(Replay, LoadsTheLibraryOfAnOperator) {
  QORReplayedRun run;
  EXPECT_EQ(Play(HALVO_SOURCES "/Cases/AutoDraftOnParting.case", &run), 0) << run.message;
  EXPECT_EQ(run.id, "TopAutoDraft");
}

TEST_F(Replay, RunsInAnotherSize) {
  // Recorded before the scenario exists, hence in the original size. The scenario then lives to
  // the end of the test and so spans the replay, which has to succeed although its size is 4·672 =
  // 2688.
  const std::string file = RecordOffset("offset.case", 1);
  WriteFile(Path("ScaleRatio"), "2");
  const QORVUXScenario scenario("twice", _folder.c_str());
  QORReplayedRun run;
  EXPECT_EQ(Play(file, &run), 0) << run.message;
  EXPECT_NEAR(run.size, 4 * (12 * 12 + 4 * 12 * 11), 1e-6);  // areas grow by the square
}

TEST_F(Replay, TellsADifference) {
  QORStreamFile one = QORStreamFile::FromBytes(ReadFile(RecordOffset("one.case", 1)));
  const QORStreamFile other = QORStreamFile::FromBytes(ReadFile(RecordOffset("other.case", 1.01)));
  // The input of offset 1 now stands beside the output of offset 1.01. ToBytes writes a
  // well-formed file again, so the replay gets as far as comparing and answers 1 instead of
  // refusing with 2.
  for (QORStreamSection& section : one.sections)
    if (section.type == "OUTP") section = *other.Find("OUTP");
  WriteFile(Path("mixed.case"), one.ToBytes());
  EXPECT_EQ(Play(Path("mixed.case")), 1);
}

TEST_F(Replay, ErrorsComeAgain) {
  OneRun run;
  QORThickPlus offset(run.data, Shapes::Cylinder(&run.factory, 5, 20), 7);  // inwards by more than the radius
  // The error passes through the recorder to the caller, and the case is written all the same. A
  // replay that meets the same error then counts as equal.
  QORError* error = nullptr;
  try {
    QORVUXReplayRecord::Run(offset, Path("error.case").c_str());
  } catch (QORError* raised) {
    error = raised;
  }
  ASSERT_TRUE(error);
  error->Flush();
  EXPECT_EQ(Play(Path("error.case")), 0);
}

/// Temporary files lie where all may write: nobody else may read the model.
TEST_F(Replay, RecordingByVariableHasAFolderOfItsOwn) {
  // The variable holds the id of the operator to record, the same id that a replayed run reports.
  // Both variables are set before Init.
  setenv("QORVUXReplay", "ThickPlus", 1);
  setenv("VRK_QWT_TMP", _folder.c_str(), 1);
  QORVUXActivateDebug("");
  QORVUXReplayRecord::Init();
  {
    OneRun run;
    // A plain Run, with no recorder and no file name in the call: the case has to appear by
    // itself.
    QORThickPlus(run.data, Shapes::OpenBox(&run.factory), 1).Run();
  }
  QORVUXReplayRecord::Stop();
  int cases = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(_folder)) {
    cases += entry.path().extension() == ".case";
    if (!entry.is_directory()) continue;
    // Exactly the rights of the owner: a single bit for the group or for others fails. The
    // iterator does not visit _folder itself, only what was made inside it.
    EXPECT_EQ(entry.status().permissions(), std::filesystem::perms::owner_all);
  }
  EXPECT_EQ(cases, 1);
}

TEST_F(Replay, SeveralInputsAndTheirJournal) {
  OneRun run;
  QORListPtrQORBody plates;
  plates.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  // Begins at x = 10, where the first plate ends. Two squares of 10 x 10 make the size of 200.
  plates.Append(Shapes::Plate(&run.factory, {10, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  const std::unique_ptr<QORHybAssemble> join(QORCreateTopAssemble(&run.factory, run.data, plates));
  EXPECT_EQ(QORVUXReplayRecord::Run(*join, Path("join.case").c_str()), 0);
  QORReplayedRun replayed;
  EXPECT_EQ(Play(Path("join.case"), &replayed), 0) << replayed.message;
  EXPECT_EQ(replayed.faces, 2);
  EXPECT_NEAR(replayed.size, 200, 1e-9);
}

// Whatever a file has suffered: an answer, no crash, no hang.
TEST_F(Replay, DamagedFilesAreRefused) {
  const std::string bytes = ReadFile(RecordOffset("offset.case", 1));
  // The step grows with the file, so there are at most 150 cuts: 3000 bytes give steps of 21 and
  // 143 cuts. The full length is never reached, so at least one byte is missing each time.
  for (size_t length = 0; length < bytes.size(); length += 1 + bytes.size() / 150) {
    WriteFile(Path("cut.case"), bytes.substr(0, length));
    EXPECT_NE(Play(Path("cut.case")), 0) << "cut at " << length;
  }
  for (size_t at = 0; at < bytes.size(); at += 1 + bytes.size() / 150) {
    std::string flipped = bytes;
    // Flipping one bit changes the byte whatever it was, which writing a fixed value would not.
    flipped[at] = char(flipped[at] ^ 0x10);
    WriteFile(Path("flipped.case"), flipped);
    // The id of the factory, in bytes 8 to 15, is not part of the run.
    if (at < 8 || at > 15) {
      EXPECT_EQ(Play(Path("flipped.case")), 2) << "changed at " << at;
    }
  }
}

// Random damage behind checksums that fit: what only the readers themselves can find. The same files on each machine.
TEST_F(Replay, FuzzedFilesNeverCrash) {
  const QORStreamFile sound = QORStreamFile::FromBytes(ReadFile(RecordOffset("offset.case", 1)));
  std::mt19937 random(20261223);
  // Draws from 0 to iEnd - 1. With iEnd = 0 the subtraction would wrap round to the largest
  // size_t, so empty contents have to be kept away from it.
  auto below = [&](size_t iEnd) { return std::uniform_int_distribution<size_t>(0, iEnd - 1)(random); };
  const char* wish = std::getenv("HALVO_FUZZ_FILES");
  const int files = wish ? std::atoi(wish) : 5000;
  int tried = 0, refused = 0;
  while (tried < files) {
    // A fresh copy each time, so damage does not add up from file to file.
    QORStreamFile damaged = sound;
    QORStreamSection& outer = damaged.sections[below(damaged.sections.size())];
    if (outer.type == "HEAD") {
      outer.content[below(outer.content.size())] = char(random());
    } else {
      // Contents other than those of HEAD are stream files themselves, with sections of their own.
      // The damage goes into one of these inner sections.
      QORStreamFile inner = QORStreamFile::FromBytes(outer.content);
      QORStreamSection& section = inner.sections[below(inner.sections.size())];
      // Nothing to damage here: draw again without counting the file.
      if (section.content.empty()) continue;
      for (size_t changes = 1 + below(4); changes > 0; changes--) {
        const size_t at = below(section.content.size());
        // Three changes in four overwrite a byte; the rest are shared evenly between removing and
        // inserting 1 to 8 bytes. An overwritten byte may get its old value back.
        if (below(4))
          section.content[at] = char(random());
        else if (below(2))
          section.content.erase(at, 1 + below(8));
        else
          section.content.insert(at, 1 + below(8), char(random()));
        if (section.content.empty()) break;
      }
      // Packed again on the inner level here and on the outer one below, so that the checksums fit
      // the damaged bytes.
      outer.content = inner.ToBytes();
    }
    WriteFile(Path("fuzzed.case"), damaged.ToBytes());
    tried++;
    refused += Play(Path("fuzzed.case")) == 2;
  }
  // Some damage does no harm, so not all files must be refused. More than a quarter must be, or
  // the damage hardly reached the readers.
  EXPECT_GT(refused, tried / 4);
}
