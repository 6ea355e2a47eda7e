// How many layers of a laminate come out on skins of real parts: the largest smooth skin of each part, of 3 to 60
// faces, with 8 plies of 0.2 % of the part's diagonal, which end one after the other along its longest side. Both sides
// of each skin get a stack. A line for each stack: its layers made, those without room (somewhere the skin bends more
// tightly than the plies are high), those refused all the same, neighbours that cross, layers that are cracked or lack
// a part of their history, refusals that name no face, and seconds of processor time for a layer and for the longest
// refusal. Workers count, too, and what all layers share counts in equal parts.
//
//   BenchmarkLayersCoverage [part of a name, or "" [plies [thickness in % of the diagonal [folded]]]]
//
// "folded" takes each part without its largest face, with all its sharp edges, and gives every smooth group of faces
// some plies by chance. HALVO_WHY=1 tells why layers are refused. Each part has a process of its own, which ends after
// two minutes of work.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pln.hxx>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <sstream>
#include <string>

#include "Base/Diagnosis.h"
#include "Base/Progress.h"
#include "Maths/Boxes.h"
#include "Meshes/SkinMesh.h"
#include "MultiLayer/ProjectPilot.h"
#include "Operators/Domains.h"
#include "QORMultiLayerOffsetOpe.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/OcctBridge.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

namespace {

struct Tally {
  int layers = 0, made = 0, roomy = 0, roomyMade = 0, pairs = 0, crossing = 0, cracked = 0, untold = 0, unnamed = 0;
  void Add(const Tally& iOther) {
    const int* from = &iOther.layers;
    for (int* to = &layers; to <= &unnamed; to++) *to += *from++;
  }
};

QORListPtrQORCell CellsOf(QORBody* body, int dimension) {
  QORListPtrQORCell cells;
  body->GetCells(dimension, cells);
  return cells;
}

bool IsSmooth(QORCell* edge, const QORListPtrQORFace& pair) {
  return !QORIsSharp(edge->CastToEdge(), pair[1], pair[2]);
}

/// Faces that go on smoothly in each other, group by group.
std::vector<QORListPtrQORCell> SmoothGroups(QORBody* body) {
  std::vector<QORListPtrQORCell> groups;
  std::set<QORCell*> seen;
  for (QORCell* start : CellsOf(body, 2)) {
    if (!seen.insert(start).second) continue;
    QORListPtrQORCell group;
    group.Append(start);
    for (int i = 1; i <= group.Size(); i++) {
      QORListPtrQORCell edges;
      group[i]->GetCells(1, edges);
      for (QORCell* edge : edges) {
        QORListPtrQORFace pair;
        TopologicalBasic::GetBnddFaces(edge->CastToEdge(), body, pair);
        if (pair.Size() != 2 || !IsSmooth(edge, pair)) continue;
        for (QORFace* face : pair)
          if (seen.insert(face).second) group.Append(face);
      }
    }
    groups.push_back(group);
  }
  return groups;
}

QORBody* Extract(QORBody* body, const QORListPtrQORCell& cells) {
  const std::unique_ptr<QORTopOperator> extract(
      QORCreateExtractCellsOpe(body->GetFactory(), QORTopData(), body, cells));
  extract->Run();
  return extract->GetResult();
}

struct Laminate {
  QORBody* skin = nullptr;
  std::vector<std::set<QORCell*>> plies;  // faces of each, from the skin on
};

/// Plies that end one after the other along the longest side; the first and the last one lie everywhere.
Laminate DropPlies(QORBody* solid, int count, double zone) {
  Laminate laminate;
  QORListPtrQORCell largest;
  for (const QORListPtrQORCell& group : SmoothGroups(solid))
    if (group.Size() >= 3 && group.Size() <= 60 && group.Size() > largest.Size()) largest = group;
  if (!largest.Size()) return laminate;
  QORBody* const whole = Extract(solid, largest);
  QORMathBox box;
  whole->GetBox(box);
  const QORMathPoint low = box.GetLow();
  const QORMathVector size = box.GetHigh() - low;
  const int axis = size[1] > size[0] ? (size[2] > size[1] ? 2 : 1) : size[2] > size[0] ? 2 : 0;
  const double step = std::max(1.25 * zone, 0.5 * size[axis] / (count - 2));
  std::vector<double> ends;
  for (int i = 0; i < count - 2; i++)
    if (0.9 * size[axis] - i * step > 0.1 * size[axis]) ends.push_back(low[axis] + 0.901 * size[axis] - i * step);
  BRepAlgoAPI_Splitter cut;
  TopTools_ListOfShape skin, planes;
  skin.Append(QOROcctBridge::ToOcct(whole));
  for (double end : ends)
    planes.Append(BRepBuilderAPI_MakeFace(gp_Pln(gp_Pnt(axis == 0 ? end : 0, axis == 1 ? end : 0, axis == 2 ? end : 0),
                                                 gp_Dir(axis == 0, axis == 1, axis == 2)),
                                          -1e4, 1e4, -1e4, 1e4)
                      .Face());
  cut.SetArguments(skin), cut.SetTools(planes), cut.SetNonDestructive(true), cut.Build();
  laminate.skin = Shapes::FromOcct(solid->GetFactory(), cut.Shape());
  if (!laminate.skin || !Measures::IsValid(laminate.skin)) return {};
  for (int ply = 0; ply < count; ply++) {
    std::set<QORCell*> faces;
    for (QORCell* face : CellsOf(laminate.skin, 2)) {
      QORMathPoint place;
      face->GetReferencePoint(place);
      if (ply == 0 || ply > int(ends.size()) || place[axis] < ends[size_t(ply) - 1]) faces.insert(face);
    }
    laminate.plies.push_back(faces);
  }
  return laminate;
}

/// All faces but the largest one; each smooth group gets plies by chance.
Laminate Fold(QORBody* solid, int count) {
  Laminate laminate;
  QORListPtrQORCell faces = CellsOf(solid, 2);
  if (faces.Size() < 3 || faces.Size() > 40) return laminate;
  QORCell* const largest = *std::max_element(
      faces.begin(), faces.end(), [](QORCell* a, QORCell* b) { return Measures::Area(a) < Measures::Area(b); });
  faces.RemoveValue(largest);
  laminate.skin = Extract(solid, faces);
  laminate.plies.resize(size_t(count));
  std::mt19937 chance(7);
  for (const QORListPtrQORCell& group : SmoothGroups(laminate.skin))
    for (int ply = 0; ply < count; ply++)
      if (ply == 0 || ply == count - 1 || chance() % 2) laminate.plies[size_t(ply)].insert(group.begin(), group.end());
  return laminate;
}

// Whether each place of a layer, moved by its height, keeps this height from the skin.
bool HasRoom(const QORSkinMesh& skin, const Laminate& laminate, int ply, double thickness) {
  for (const QORSkinMesh::Triangle& triangle : skin.GetTriangles()) {
    if (!laminate.plies[size_t(ply)].count(triangle.face)) continue;
    double height = 0;
    for (int i = 1; i <= ply; i++) height += laminate.plies[size_t(i)].count(triangle.face) ? thickness : 0;
    const QORMathPoint &a = skin.GetPoints()[size_t(triangle.corners[0])],
                       &b = skin.GetPoints()[size_t(triangle.corners[1])],
                       &c = skin.GetPoints()[size_t(triangle.corners[2])];
    QORMathVector normal = (b - a) ^ (c - a);
    if (normal.Norm() < 1e-12 || !height) continue;
    normal.Normalize();
    // In the middle, near the corners and near the sides: triangles on planes may be large.
    for (auto [u, v] : {std::pair(1. / 3, 1. / 3),
                        {0.01, 0.01},
                        {0.98, 0.01},
                        {0.01, 0.98},
                        {0.5, 0.01},
                        {0.01, 0.5},
                        {0.49, 0.49}}) {
      QORSkinMesh::Near near;
      const QORMathPoint place = a + (b - a) * u + (c - a) * v;
      if (skin.GetNearest(place + normal * height, near, 0.95 * std::abs(height))) return false;
    }
  }
  return true;
}

/// A free border of the layer that comes from an inner edge of its part of the skin.
bool IsCracked(QORBody* part, QORBody* layer, const QORVUXJournalList& journal) {
  for (QORCell* edge : CellsOf(layer, 1)) {
    if (edge->CastToEdge()->GetNbUses(layer) != 1) continue;
    QORListPtrQORGeometry origins;
    journal.FindFirsts(edge, origins);
    for (QORGeometry* origin : origins)
      if (auto* const old = dynamic_cast<QOREdge*>(origin); old && old->IsIn(part) && old->GetNbUses(part) > 1)
        return true;
  }
  return false;
}

/// How many faces of the skin a refusal shows.
int CountNamed(const QORError* refusal, QORBody* skin) {
  auto* const located = dynamic_cast<const QORTopOpInError*>(refusal);
  QORListPtrQORVUXDiagnosis messages;
  if (located) located->GetDiagnosisList(messages);
  std::set<QORFace*> named;
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, around;
    message->GetLocation(places, around), message->Release();
    for (QORBody* place : places)
      for (QORFace* face : place->GetFaces())
        if (face->IsIn(skin)) named.insert(face);
  }
  return int(named.size());
}

/// Seconds of processor time that this process has taken, and its workers.
double Work() {
  rusage ended;
  getrusage(RUSAGE_CHILDREN, &ended);
  double work = double(std::clock()) / CLOCKS_PER_SEC;
  for (const timeval& time : {ended.ru_utime, ended.ru_stime})
    work += double(time.tv_sec) + 1e-6 * double(time.tv_usec);
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    std::ifstream file(entry.path() / "stat");
    std::string text;
    if (!std::isdigit(entry.path().filename().string()[0]) || !std::getline(file, text)) continue;
    std::istringstream fields(text.substr(text.rfind(')') + 1));
    std::string skipped;
    int parent = 0;
    double user = 0, system = 0;
    fields >> skipped >> parent;
    for (int i = 0; i < 9; i++) fields >> skipped;
    fields >> user >> system;
    if (parent == getpid()) work += (user + system) / double(sysconf(_SC_CLK_TCK));
  }
  return work;
}

// When each layer was done, told by the checkpoints of the run.
std::vector<double> ticks;
unsigned char Tick(int checkpoint, int) {
  constexpr int kMorphing = 13121505, kLayerDone = 13121506;
  if (checkpoint == kMorphing || checkpoint == kLayerDone) ticks.push_back(Work());
  return 0;
}

struct Seconds {
  std::vector<double> ofLayers;  // but the one on the skin
  double longestRefusal = 0;
};

Tally Stack(const Laminate& laminate, double thickness, Seconds& ioSeconds, bool tellsWhy) {
  QORBody* const skin = laminate.skin;
  const int count = int(laminate.plies.size());
  QORVUXJournalList whole;
  const std::unique_ptr<QORMultiLayerOffsetOpe> offset(
      QORCreateMultiLayerOffsetOpe(skin->GetFactory(), QORTopData(nullptr, &whole), skin));
  for (int ply = 0; ply < count; ply++)
    offset->AppendLayerInfo({ply + 1, QORUnicodeString::BuildFromNum(ply + 1), std::abs(thickness), 0, 0});
  for (QORCell* face : CellsOf(skin, 2)) {
    QORRawCollint layers;
    QORRawColldouble offsets;
    for (int ply = 0; ply < count; ply++)
      if (laminate.plies[size_t(ply)].count(face)) layers.Append(ply + 1), offsets.Append(ply ? thickness : 0);
    offset->AppendFaceInfo({face->CastToFace(), layers, offsets, 1, 0, 0});
  }
  offset->EnableInterrupt(Tick);
  ticks.clear();
  const double start = Work();
  offset->Run();
  const double end = Work();
  const size_t each = ticks.size() / size_t(count + 1);  // a checkpoint may be told several times
  for (size_t i = 0; i <= size_t(count); i++) ticks[i] = ticks[i * each];
  ticks.resize(size_t(count) + 1);
  const double shared = (end - start - (ticks.back() - ticks.front())) / (count - 1);

  Tally tally;
  const QORSkinMesh ground(skin, 0.02 * std::abs(thickness));
  std::unique_ptr<QORSkinMesh> before;
  for (int ply = 1; ply < count; ply++) {
    QORBody* body;
    QORVUXJournalList* told;
    QORError* error;
    QORTopOpInError* warning;
    if (offset->GetResultByLayerID(ply + 1, body, told, error, warning) != S_OK) continue;
    const std::unique_ptr<QORVUXJournalList> journal(told);
    const std::unique_ptr<QORError> refusal(error);
    const bool isRoomy = HasRoom(ground, laminate, ply, thickness), isMade = body && Measures::IsValid(body);
    const double seconds = shared + ticks[size_t(ply) + 1] - ticks[size_t(ply)];
    ioSeconds.ofLayers.push_back(seconds);
    if (!body) ioSeconds.longestRefusal = std::max(ioSeconds.longestRefusal, seconds);
    tally.layers++, tally.made += isMade, tally.roomy += isRoomy, tally.roomyMade += isRoomy && isMade;
    const int named = CountNamed(refusal.get(), skin);
    tally.unnamed += !isMade && !named;
    if (!isMade && tellsWhy)
      std::printf("    layer %d%s: %s (%d faces, %.1f s)\n", ply + 1, isRoomy ? "" : ", no room",
                  refusal ? refusal->GetMessageText().CastToCharPtr() : "invalid", named, seconds);
    if (!isMade) {
      before.reset();
      continue;
    }
    QORListPtrQORCell faces;
    for (QORCell* face : CellsOf(skin, 2))
      if (laminate.plies[size_t(ply)].count(face)) faces.Append(face);
    tally.cracked += IsCracked(Extract(skin, faces), body, *journal);
    const testing::AssertionResult complete = JournalIsComplete({skin}, body, journal.get());
    tally.untold += !complete;
    if (!complete && tellsWhy) std::printf("    layer %d: history%s\n", ply + 1, complete.message());
    auto mesh = std::make_unique<QORSkinMesh>(body, 0.02 * std::abs(thickness));
    if (before) {
      const QORSkinMesh::Meeting meeting = before->Meet(*mesh, std::abs(thickness));
      tally.pairs++, tally.crossing += meeting.crossings > 0;
      if (meeting.crossings && tellsWhy)
        std::printf("    layers %d and %d cross at %.3f %.3f %.3f\n", ply, ply + 1, meeting.crossing[0],
                    meeting.crossing[1], meeting.crossing[2]);
    }
    before = std::move(mesh);
  }
  return tally;
}

double Share(int part, int whole) { return whole ? 100. * part / whole : 100; }

void Tell(const char* name, const Tally& tally) {
  std::printf("%-22s%4d of %3d%8d of %3d%10d of %3d%9d%9d%9d", name, tally.made, tally.layers, tally.roomyMade,
              tally.roomy, tally.crossing, tally.pairs, tally.cracked, tally.untold, tally.unnamed);
}

constexpr int kMostSeconds = 120;

}  // namespace

int main(int count, char** arguments) {
  const int plies = count > 2 ? std::max(3, std::atoi(arguments[2])) : 8;
  const double share = count > 3 ? 0.01 * std::atof(arguments[3]) : 0.002;
  const bool isFolded = count > 4 && !std::strcmp(arguments[4], "folded"), tellsWhy = std::getenv("HALVO_WHY");
  std::printf("%-22s%11s%15s%17s%9s%9s%9s%9s%9s\n", "stack", "made", "with room", "crossing", "cracked", "untold",
              "unnamed", "s/layer", "refusal");
  Tally all;
  std::vector<double> seconds;
  double longestRefusal = 0;
  int lost = 0;
  for (const std::string& path : Parts::List()) {
    const std::string part = std::filesystem::path(path).stem();
    if (count > 1 && part.find(arguments[1]) == std::string::npos) continue;
    std::fflush(stdout);
    int ends[2];
    if (pipe(ends)) return 1;
    const pid_t child = fork();
    if (!child) {
      const rlimit limit{kMostSeconds, kMostSeconds};
      setrlimit(RLIMIT_CPU, &limit);
      QORGeoFactory factory;
      QORBody* const solid = Parts::Read(&factory, path);
      if (!solid) _exit(0);
      QORMathBox box;
      solid->GetBox(box);
      const double thickness = share * box.GetDiagonal(), zone = 20 * thickness;
      SetMLOProjectValue(QORMLOProjectPilot::TRZONE_OFFSETVALUE, zone);
      const Laminate laminate = isFolded ? Fold(solid, plies) : DropPlies(solid, plies, zone);
      for (double side : {1., -1.}) {
        if (!laminate.skin) break;
        Seconds spent;
        const Tally tally = Stack(laminate, side * thickness, spent, tellsWhy);
        std::vector<double>& times = spent.ofLayers;
        Tell((part + (side > 0 ? " +" : " -")).c_str(), tally);
        std::sort(times.begin(), times.end());
        std::printf("%9.2f%9.2f\n", times.empty() ? 0 : times[times.size() / 2], spent.longestRefusal);
        std::fflush(stdout);
        const int number = int(times.size());
        if (write(ends[1], &tally, sizeof tally) < 0 || write(ends[1], &number, sizeof number) < 0 ||
            write(ends[1], times.data(), times.size() * sizeof(double)) < 0 ||
            write(ends[1], &spent.longestRefusal, sizeof(double)) < 0)
          _exit(1);
      }
      _exit(0);
    }
    close(ends[1]);
    Tally tally;
    int number = 0;
    while (read(ends[0], &tally, sizeof tally) == sizeof tally && read(ends[0], &number, sizeof number) > 0) {
      all.Add(tally);
      double time;
      for (; number && read(ends[0], &time, sizeof time) > 0; number--) seconds.push_back(time);
      if (read(ends[0], &time, sizeof time) > 0) longestRefusal = std::max(longestRefusal, time);
    }
    close(ends[0]);
    int status = 0;
    waitpid(child, &status, 0);
    if (!status) continue;
    lost++;
    std::printf("%-22s%s\n", part.c_str(),
                WTERMSIG(status) == SIGXCPU || WTERMSIG(status) == SIGKILL ? "takes too long" : "crashes or raises");
  }
  Tell("all", all);
  std::sort(seconds.begin(), seconds.end());
  if (!seconds.empty())
    std::printf(
        "\n%.1f %% made, %.1f %% of those with room; seconds for a layer: median %.2f, nine of ten %.2f, most %.2f, "
        "for a "
        "refusal at most %.2f",
        Share(all.made, all.layers), Share(all.roomyMade, all.roomy), seconds[seconds.size() / 2],
        seconds[seconds.size() * 9 / 10], seconds.back(), longestRefusal);
  std::printf("; parts lost: %d\n", lost);
}
