// How many sharp edges of real parts can be rounded, each with the largest radius between 0.1 and 0.5 % of the part's
// diagonal that fits. A line for each part: its sharp edges, how many of them are round afterwards, how many strips
// have the largest radius, the mean radius as a share of it, seconds by the clock and of all processors, and whether
// the result is sound. Below the table stands why edges stay sharp, the most frequent reason first, each with a few
// places.
//
//   BenchmarkFilletCoverage [part of a name, or "" [folder]]
//
// HALVO_RADIUS: one radius for all edges instead, as a share of the diagonal (0.002): how many get exactly that?
// With a folder, pictures and shapes of the results are written there, and new faces are searched for crossings with
// any other, which takes minutes.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <map>
#include <memory>

#include "Base/Error.h"
#include "Maths/Boxes.h"
#include "Meshes/BodyPicture.h"
#include "Operators/Check.h"
#include "Operators/Fillet.h"
#include "SharpEdges.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Topology/Journal.h"

namespace {

using Reasons = std::map<std::string, std::vector<std::string>>;  // with the places

/// Faces that no mesher can fill; some parts come with such.
/// Faces that are narrower than the sag are lost between their own borders: a finer mesh has them.
int CountFolds(QORBody* body, double sag) {
  const double fine = 0.1 * sag;
  if (Measures::CanBeMeshed(body, sag) || Measures::CanBeMeshed(body, fine)) return 0;
  QORListPtrQORCell faces;
  body->GetCells(2, faces);
  int folds = 0;
  for (QORCell* face : faces) folds += !Measures::CanBeMeshed(face, sag) && !Measures::CanBeMeshed(face, fine);
  return std::max(1, folds);
}

void ReadReasons(const QORTopOpInError& iWarning, Reasons& ioReasons) {
  QORListPtrQORVUXDiagnosis diagnoses;
  iWarning.GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    QORListPtrQORCell edges;
    for (QORBody* place : places) place->GetCells(1, edges);
    std::vector<std::string>& known = ioReasons[diagnosis->GetMessageText().CastToCharPtr()];
    for (QORCell* edge : edges) {
      const QORMathPoint middle = Measures::Middle(edge);
      char text[100];
      std::snprintf(text, sizeof text, "(%.4g %.4g %.4g)", middle[0], middle[1], middle[2]);
      known.push_back(text);
    }
    diagnosis->Release();
  }
}

struct Tally {
  int sharp = 0, rounded = 0;
  double exact = 0, radius = 0, seconds = 0, cpuSeconds = 0;
  std::string faults;
};

Tally Round(const std::string& path, const std::string& folder, Reasons& ioReasons) {
  QORGeoFactory factory;
  QORBody* const body = Parts::Read(&factory, path);
  QORMathBox box;
  body->GetBox(box);
  const QORListPtrQOREdge edges = SharpEdges(body);
  Tally tally;
  tally.sharp = edges.Size();

  const char* const only = std::getenv("HALVO_RADIUS");
  QORDynFilletRadius radius((only ? std::atof(only) : 0.005) * box.GetDiagonal());
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 0, {});
  if (!only) ribbon.SetSmallestRadius(0.001 * box.GetDiagonal());
  QORVUXJournalList journal;
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(&factory, QORTopData(nullptr, &journal), body));
  fillet->Append(&ribbon);
  fillet->SetMultiRibbonSafeMode(true);
  if (edges.Size() == 0) return tally;
  const auto start = std::chrono::steady_clock::now();
  const double cpuStart = CpuSeconds();
  const auto error = QORTry([&] { fillet->Run(); });
  tally.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  tally.cpuSeconds = CpuSeconds() - cpuStart;
  if (error) {
    tally.faults = std::string(" ") + error->GetMessageText().CastToCharPtr();
    if (error->IsAKindOf("QORTopOpInError")) ReadReasons(*static_cast<QORTopOpInError*>(error.get()), ioReasons);
    return tally;
  }
  QORBody* const result = fillet->GetResult();

  // An edge counts when no sharp piece of it is left; and then it has left matter or taken some.
  double mostVolume = 0;
  for (QOREdge* edge : edges) {
    QORListPtrQORGeometry images;
    journal.FindLasts(edge, images);
    tally.rounded += std::ranges::none_of(images, [&](QORGeometry* image) {
      auto* const left = dynamic_cast<QOREdge*>(image);
      return left && IsSharp(left, result);
    });
    mostVolume += edge->GetLength() * std::pow(radius.GetRadius(), 2);
  }
  if (const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning()); warning) ReadReasons(*warning, ioReasons);

  QORListPtrQORCell faces;
  result->GetCells(2, faces);
  QORListPtrQORCell strips;
  for (QORCell* face : faces)
    if (!face->IsIn(body)) {
      QORListPtrQORGeometry origins;
      journal.FindFirsts(face, origins);
      if (origins.Size() < 2) continue;
      strips.Append(face);
      const double share = RadiusOf(face->CastToFace()) / radius.GetRadius();
      tally.radius += std::min(1., share), tally.exact += std::abs(share - 1) < 0.01;
    }
  tally.radius /= std::max(1, strips.Size()), tally.exact /= std::max(1, strips.Size());

  if (!Measures::IsValid(result)) tally.faults += " invalid";
  if (CountFolds(result, 0.1 * radius.GetRadius()) > CountFolds(body, 0.1 * radius.GetRadius()))
    tally.faults += " unmeshable";
  if (!JournalIsComplete({body}, result, &journal)) tally.faults += " journal";
  if (!(std::abs(Measures::Volume(result) - Measures::Volume(body)) < mostVolume)) tally.faults += " volume";
  if (!folder.empty()) {
    const std::unique_ptr<QORCheckerBody> checker(QORCreateBodyChecker(&factory, {}, result, &strips));
    checker->Run();
    if (!checker->GetLogicalResult()) tally.faults += " faces cross";
    std::filesystem::create_directories(folder);
    QORBodyWritePicture(result, folder + "/" + std::filesystem::path(path).stem().string());
  }
  return tally;
}

void Print(const std::string& name, const Tally& tally) {
  std::printf("%-11s%7d%8d%7.1f%8.0f%8.0f%8.1f%8.1f  %s\n", name.c_str(), tally.sharp, tally.rounded,
              100. * tally.rounded / std::max(1, tally.sharp), 100 * tally.exact, 100 * tally.radius, tally.seconds,
              tally.cpuSeconds, tally.faults.empty() ? "sound" : tally.faults.c_str());
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
  std::printf("%-11s%7s%8s%7s%8s%8s%8s%8s\n", "part", "sharp", "rounded", "%", "exact %", "radius %", "s", "cpu s");
  Reasons reasons;
  Tally all;
  int parts = 0;
  for (const std::string& path : Parts::List()) {
    const std::string part = std::filesystem::path(path).stem();
    if (count > 1 && part.find(arguments[1]) == std::string::npos) continue;
    Reasons here;
    const Tally tally = Round(path, count > 2 ? arguments[2] : "", here);
    Print(part, tally);
    for (const auto& [reason, places] : here)
      for (const std::string& place : places) reasons[reason].push_back(part + " " + place);
    all.sharp += tally.sharp, all.rounded += tally.rounded, all.seconds += tally.seconds;
    all.cpuSeconds += tally.cpuSeconds, all.radius += tally.radius, parts++;
    all.exact += tally.exact;
    if (!tally.faults.empty()) all.faults = "not all sound";
  }
  all.radius /= std::max(1, parts), all.exact /= std::max(1, parts);
  Print("all", all);

  std::vector<std::pair<std::string, std::vector<std::string>>> sorted(reasons.begin(), reasons.end());
  std::ranges::stable_sort(sorted, std::greater(), [](const auto& reason) { return reason.second.size(); });
  for (const auto& [reason, places] : sorted) {
    std::printf("\n%5zu  %s\n", places.size(), reason.c_str());
    for (size_t i = 0; i < places.size(); i += places.size() / 6 + 1) std::printf("         %s\n", places[i].c_str());
  }
}
