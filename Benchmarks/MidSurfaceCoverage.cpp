// How many real parts get their whole mid-surface. A line for each part: how much of its volume lies between walls, how
// thick they are, the share of them whose middle the result reaches, its pieces, what is wrong with it, how many walls
// a warning names, seconds of processor time. What is right is said by a judge of its own, which asks place by place
// and knows OpenCASCADE only. The sums below tell apart parts by how much of them are walls. Where there is none, the
// right answer is that there is no middle.
//
//   BenchmarkMidSurfaceCoverage [part of a name, or "" [folder]]
//
// HALVO_PARTS names the folder with the parts. With a folder as argument, pictures of solids and results are written
// there. Each part has a process of its own, which ends after two minutes of work.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <memory>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Meshes/BodyPicture.h"
#include "MiddleJudge/MiddleJudge.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Support/JournalChecker.h"
#include "Support/Parts.h"
#include "Topology/JournalList.h"
#include "Topology/OcctBridge.h"

namespace {

constexpr int kMostSeconds = 120;

struct Line {
  double explained = 0, seconds = kMostSeconds;
  int isRight = 0, isOfOneThickness = 0, hasWalls = 1;
};

struct Warnings {
  explicit Warnings(const QORTopOperator& iOperator) {
    const std::unique_ptr<QORTopOpInError> warning(iOperator.GetWarning());
    QORListPtrQORVUXDiagnosis messages;
    if (warning) warning->GetDiagnosisList(messages);
    count = messages.Size();
    for (QORVUXDiagnosis* message : messages) {
      QORListPtrQORBody places, around;
      message->GetLocation(places, around);
      for (QORBody* place : places) faces.AppendUnique(place->GetFaces());
      message->Release();
    }
  }
  int count;
  QORListPtrQORFace faces;
};

/// Share of the walls that have no middle within half their thickness, while no warning names their face.
double ShareOfSilence(const judge::Walls& iWalls, const TopoDS_Shape& iMiddle, const Warnings& iWarnings) {
  if (iWalls.GetThickness() <= 0) return 0;  // the judge sees no wall at all
  const judge::Mesh middle(iMiddle, std::max(1e-4, 0.004 * iWalls.GetThickness()));
  double all = 0, silent = 0;
  for (const judge::Walls::Wall& wall : iWalls.GetWalls()) {
    if (wall.isBar) continue;
    all += wall.place.area;
    const QORCell* const face = QOROcctBridge::FindCell(iWalls.GetMesh().faces(wall.place.face + 1));
    if (wall.OffFrom(middle, 0) > 0.5 &&
        std::find(iWarnings.faces.begin(), iWarnings.faces.end(), face) == iWarnings.faces.end())
      silent += wall.place.area;
  }
  return all > 0 ? silent / all : 0;
}

std::string FaultsOf(const judge::Verdict& iVerdict) {
  std::string faults;
  const auto add = [&](bool isSo, const char* fault) { faults.append(isSo ? fault : ""); };
  add(!iVerdict.isValid, " invalid");
  add(iVerdict.covered < 0.98, " missing");
  add(iVerdict.covered >= 0.98 && !iVerdict.IsExact(), " off");
  add(iVerdict.groups > 1, " in pieces");
  add(iVerdict.openInside > 0.01, " open inside");
  add(iVerdict.folded > 0.05, " twice");
  add(iVerdict.pierced > 0.02, " through a side");
  add(iVerdict.outside > 0.01, " outside");
  add(!iVerdict.IsOfWalls(), " through a block");
  return faults;
}

double SecondsBetween(const timespec& iStart, const timespec& iEnd) {
  return double(iEnd.tv_sec - iStart.tv_sec) + 1e-9 * double(iEnd.tv_nsec - iStart.tv_nsec);
}

Line Measure(const std::string& iPath, const std::string& iFolder) {
  const std::string part = std::filesystem::path(iPath).stem();
  QORGeoFactory factory;
  QORBody* const solid = Parts::Read(&factory, iPath);
  if (!solid) return {};
  QORVUXJournalList journal;
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(
      QORCreateAutoMidSurfaceOperator(&factory, QORTopData(nullptr, &journal), solid));
  middle->SetAutoMaxThickness(1);
  timespec start, end;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &start);
  const auto error = QORTry([&] { middle->Run(); });
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &end);
  QORBody* const result = error ? nullptr : middle->GetResult();

  const judge::Walls walls(QOROcctBridge::ToOcct(solid));
  if (walls.GetWalls().empty() || (!result && walls.AreSpots())) {
    const Line line{0, SecondsBetween(start, end), !result, 0, 0};
    std::printf("%-26.26s%41.2f  %s\n", part.c_str(), line.seconds,
                result ? "a middle without walls" : "no walls: right");
    return line;
  }
  const judge::Verdict verdict = judge::Judge(walls, result ? QOROcctBridge::ToOcct(result) : TopoDS_Shape());
  std::string faults = result ? FaultsOf(verdict) : " no result";
  if (error) faults.append(": ").append(error->GetMessageText().CastToCharPtr());
  if (result && !JournalIsComplete({solid}, result, &journal)) faults += " journal";
  const Warnings warnings(*middle);
  if (result && ShareOfSilence(walls, QOROcctBridge::ToOcct(result), warnings) > 0.02) faults += " unnamed";
  Line line{walls.GetExplained(), SecondsBetween(start, end), verdict.IsRight() && faults.empty(),
            walls.GetThickness(0.9) < 1.1 * walls.GetThickness(0.1)};
  std::printf("%-26.26s%8.0f%9.3g%9.1f%8d%7d%7.2f %s\n", part.c_str(), 100 * line.explained, walls.GetThickness(),
              100 * verdict.covered, verdict.groups, warnings.count, line.seconds,
              faults.empty() ? " right" : faults.c_str());
  if (!iFolder.empty()) {
    std::filesystem::create_directories(iFolder);
    QORBodyWritePicture(solid, iFolder + "/" + part + "-solid");
    if (result) QORBodyWritePicture(result, iFolder + "/" + part + "-middle");
  }
  return line;
}

/// The answer of a process of its own; one that ends without an answer was too slow, or crashed.
Line MeasureApart(const std::string& iPath, const std::string& iFolder) {
  std::fflush(stdout);
  Line line;
  int ends[2];
  if (pipe(ends)) return line;
  const pid_t child = fork();
  if (!child) {
    const rlimit most{kMostSeconds, kMostSeconds};
    setrlimit(RLIMIT_CPU, &most);
    line = Measure(iPath, iFolder);
    std::fflush(stdout);
    _exit(write(ends[1], &line, sizeof line) != sizeof line);
  }
  close(ends[1]);
  if (read(ends[0], &line, sizeof line) != sizeof line)
    std::printf("%-26.26s no answer\n", std::filesystem::path(iPath).stem().c_str());
  close(ends[0]);
  waitpid(child, nullptr, 0);
  return line;
}

void PrintSums(const char* iWhat, std::vector<Line> iLines) {
  if (iLines.empty()) return;
  std::sort(iLines.begin(), iLines.end(), [](const Line& a, const Line& b) { return a.seconds < b.seconds; });
  const auto right = std::count_if(iLines.begin(), iLines.end(), [](const Line& line) { return line.isRight; });
  std::printf("%-44s%4ld of %3zu right; median %.2f s, 95 %% %.2f s\n", iWhat, long(right), iLines.size(),
              iLines[iLines.size() / 2].seconds, iLines[iLines.size() * 95 / 100].seconds);
}

}  // namespace

int main(int iCount, char** iArguments) {
  std::printf("%-26s%8s%9s%9s%8s%7s%7s\n", "part", "walls %", "thick", "there %", "pieces", "named", "s");
  std::vector<Line> lines;
  for (const std::string& path : Parts::List())
    if (iCount < 2 || std::filesystem::path(path).stem().string().find(iArguments[1]) != std::string::npos)
      lines.push_back(MeasureApart(path, iCount > 2 ? iArguments[2] : ""));
  const auto print = [&](const char* what, double least, double most, int thicknesses) {
    std::vector<Line> some;
    for (const Line& line : lines)
      if (line.hasWalls && line.explained >= least && line.explained < most &&
          (!thicknesses || (thicknesses == 1) == bool(line.isOfOneThickness)))
        some.push_back(line);
    PrintSums(what, some);
  };
  std::printf("\n");
  print("walls all over (90 %), of one thickness:", 0.9, 9, 1);
  print("walls all over (90 %), of several:", 0.9, 9, 2);
  print("walls for the most part (70 to 90 %):", 0.7, 0.9, 0);
  print("walls in part (50 to 70 %):", 0.5, 0.7, 0);
  print("others:", -1, 0.5, 0);
  std::erase_if(lines, [](const Line& line) { return bool(line.hasWalls); });
  PrintSums("no walls at all:", lines);
}
