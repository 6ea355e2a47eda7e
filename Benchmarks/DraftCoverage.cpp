// How much of the walls of real parts the automatic draft inclines by 2 degrees, pulled along the thinnest side of the
// part, on a parting plane at its lower end. Walls are nowhere inclined enough, and hang over nowhere by the angle. A
// line for each part: the area of its walls as a share of all its faces, how much of it is drafted, how much of the
// rest a warning names, how much matter was added, seconds, then of its preview the seconds, how much of the result's
// neutral lines it shows and how much of what it shows are such lines, whether the result is sound, and beside it what
// the bare draft of OpenCASCADE makes of the same walls. Below the table stands why walls stay upright, the most
// frequent reason first.
//
//   BenchmarkDraftCoverage [part of a name, or "" [folder]]
//
// HALVO_PARTING=0: without a parting surface; with a share such as 0.5 it lies at that height of the part, and both
// halves are drafted, one after the other. HALVO_DRAFT: another angle; a negative one removes matter. HALVO_SIDE: 1 or
// 2, pulled along another side of the part. HALVO_QUICK=1: without previews and the bare draft; HALVO_OURS=1: without
// the bare one only. With a folder, pictures of the results are written there. Each part has a process of its own,
// which ends after two minutes of processor time.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_TangentialDeflection.hxx>
#include <Geom2d_Curve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <gp_Pln.hxx>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>

#include "Base/Error.h"
#include "LineShare.h"
#include "Maths/Boxes.h"
#include "Maths/Tolerance.h"
#include "Meshes/BodyPicture.h"
#include "Operators/Draft.h"
#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraft.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/OcctBridge.h"

namespace {

using Reasons = std::map<std::string, double>;  // with the share of the walls

/// Of the outside: voids are never drafted.
QORListPtrQORFace WallsOf(QORBody* body, const QORMathDirection& pulling, double degrees) {
  const double sine = std::sin(std::abs(degrees) * M_PI / 180);
  QORListPtrQORDomain shells;
  body->GetDomains(shells, 2, 3);
  QORListPtrQORFace faces;
  for (QORDomain* shell : shells) {
    QORListPtrQORCell cells;
    if (shell->GetLocation() > 0) shell->GetCells(2, cells);
    for (QORCell* cell : cells) faces.Append(cell->CastToFace());
  }
  const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(body, faces, pulling);
  QORListPtrQORFace walls;
  for (int i = 1; i <= faces.Size(); i++)
    if (slopes[i - 1].IsWall(sine) && !slopes[i - 1].FromBelow().IsInclined(sine)) walls.Append(faces[i]);
  return walls;
}

double AreaOf(const QORListPtrQORFace& faces) {
  double area = 0;
  for (QORFace* face : faces) area += Measures::Area(face);
  return area;
}

/// The bare draft of the same walls about the upper end of the part: what share it inclines, or why none.
std::string DraftBare(QORBody* body, const QORListPtrQORFace& walls, const QORMathDirection& pulling, double top,
                      double angle) {
  const gp_Dir up(pulling.GetX(), pulling.GetY(), pulling.GetZ());
  const gp_Pln neutral(gp_Pnt(top * up.X(), top * up.Y(), top * up.Z()), up);
  if (!walls.Size()) return "-";
  std::string answer = "raises";
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] {
    BRepOffsetAPI_DraftAngle draft(QOROcctBridge::ToOcct(body));
    double drafted = 0;
    for (QORFace* wall : walls) {
      const TopoDS_Face face = TopoDS::Face(QOROcctBridge::ToOcct(wall));
      draft.Add(face, up, -angle, neutral);
      if (draft.AddDone())
        drafted += Measures::Area(wall);
      else
        draft.Remove(face);
    }
    draft.Build();
    char share[16];
    std::snprintf(share, sizeof share, "%.0f %%", 100 * drafted / AreaOf(walls));
    answer = !draft.IsDone() ? "fails" : BRepCheck_Analyzer(draft.Shape()).IsValid() ? share : "invalid";
  }));
  return answer;
}

/// The answer of a call that may crash or never end.
std::string Answer(const std::function<std::string()>& call) {
  constexpr int kMostSeconds = 20;
  int ends[2];
  if (pipe(ends)) return "";
  std::fflush(stdout);
  const pid_t child = fork();
  if (!child) {
    alarm(kMostSeconds);
    const std::string answer = call();
    _exit(write(ends[1], answer.data(), answer.size()) < 0);
  }
  close(ends[1]);
  char answer[100];
  const ssize_t length = read(ends[0], answer, sizeof answer);
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  return length > 0 ? std::string(answer, length) : WTERMSIG(status) == SIGALRM ? "hangs" : "crashes";
}

/// A part with its draft, which has not run yet.
struct Job {
  explicit Job(const std::string& path) : body(Parts::Read(&factory, path)) {
    body->GetBox(box);
    const QORMathVector size = box.GetHigh() - box.GetLow();
    for (int axis : {1, 2})
      if (size[axis] < size[thinnest] - 1e-6) thinnest = axis;
    if (const char* const side = std::getenv("HALVO_SIDE")) thinnest = (thinnest + std::atoi(side)) % 3;
    pulling = QORMathDirection(thinnest == 0, thinnest == 1, thinnest == 2);
    const char* const wish = std::getenv("HALVO_PARTING");
    const double height = wish ? std::atof(wish) : 0;  // of the parting, as a share of the part's
    hasLowerHalf = height > 0;
    Prepare(body, pulling);
    if (wish && !hasLowerHalf) return;
    const QORMathVector one(thinnest == 2, thinnest == 0, thinnest == 1), other = pulling ^ one;
    const double reach = size.Norm();
    const QORMathPoint middle = box.GetLow() + size * 0.5;
    const QORMathPoint corner = middle - pulling * ((0.5 - height) * size[thinnest]) - one * reach - other * reach;
    parting = Shapes::Plate(&factory, corner, one * (2 * reach), other * (2 * reach));
    draft->SetPartingBody(parting);
  }
  void Prepare(QORBody* part, const QORMathVector& way) {
    draft.reset(QORCreateTopAutoDraft(&factory, &data, part, std::abs(angle), way,
                                      angle > 0 ? QORTopAutoDraft::Add : QORTopAutoDraft::Remove));
    if (parting) draft->SetPartingBody(parting);
  }
  /// Seconds of all cores: the same on a busy machine.
  std::unique_ptr<QORError> Run(double& ioSeconds) {
    const std::clock_t start = std::clock();
    std::unique_ptr<QORError> error = QORTry([&] { draft->Run(); });
    ioSeconds += double(std::clock() - start) / CLOCKS_PER_SEC;
    return error;
  }

  QORGeoFactory factory;
  QORBody *const body, *parting = nullptr;
  QORMathBox box;
  int thinnest = 0;
  bool hasLowerHalf = false;
  QORMathDirection pulling;
  const double angle = std::getenv("HALVO_DRAFT") ? std::atof(std::getenv("HALVO_DRAFT")) : 2;
  QORVUXJournalList journal;
  const QORTopData data{nullptr, &journal};
  std::unique_ptr<QORTopAutoDraft> draft;
};

// ------------------------------------------------------------------ the preview beside the result

/// Out of the part, at a place on one of its edges.
gp_Vec NormalAt(const TopoDS_Face& face, const TopoDS_Edge& edge, double parameter) {
  double first, last;
  const Handle(Geom2d_Curve) border = BRep_Tool::CurveOnSurface(edge, face, first, last);
  const gp_Pnt2d place = border->Value(parameter);
  gp_Pnt point;
  gp_Vec u, v;
  BRepAdaptor_Surface(face, false).D1(place.X(), place.Y(), point, u, v);
  const gp_Vec normal = u.Crossed(v);
  return normal.Magnitude() < 1e-12 ? normal : normal.Normalized() * (face.Orientation() == TopAbs_REVERSED ? -1 : 1);
}

/// Of the result alone: the edges, sharp or smooth, from which its newly inclined faces hang. Beyond them lies a face
/// that is neither upright nor inclined by the angle.
Rows NeutralLinesOf(Job& job) {
  const double sine = std::sin(std::abs(job.angle) * M_PI / 180);
  const auto find = [&](QORBody* body, const auto& isSuch) {
    const QORListPtrQORFace faces = body->GetFaces();
    const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(body, faces, job.pulling);
    QORListPtrQORFace found;
    for (int i = 1; i <= faces.Size(); i++)
      if (isSuch(slopes[i - 1])) found.Append(faces[i]);
    return found;
  };
  const auto isInclined = [&](const QORFaceSlopes& slopes) {
    return slopes.HasDraft(sine) || slopes.FromBelow().HasDraft(sine);
  };
  QORListPtrQORGeometry former;
  for (QORFace* face : find(job.body, isInclined)) former.Append(face), job.journal.FindLasts(face, former);
  TopTools_IndexedMapOfShape walls, upright;
  for (QORFace* face : find(job.draft->GetResult(), isInclined))
    if (!former.Locate(face)) walls.Add(QOROcctBridge::ToOcct(face));
  // A round above a wall is upright, too, but only where it begins: from there the wall hangs.
  const auto isUpright = [](const QORFaceSlopes& slopes) { return std::max(-slopes.least, slopes.most) < 1e-3; };
  for (QORFace* face : find(job.draft->GetResult(), isUpright)) upright.Add(QOROcctBridge::ToOcct(face));

  const TopoDS_Shape result = QOROcctBridge::ToOcct(job.draft->GetResult());
  TopTools_IndexedDataMapOfShapeListOfShape sides;
  TopExp::MapShapesAndAncestors(result, TopAbs_EDGE, TopAbs_FACE, sides);
  const gp_Vec up(job.pulling.GetX(), job.pulling.GetY(), job.pulling.GetZ());
  Rows rows;
  for (TopExp_Explorer faces(result, TopAbs_FACE); faces.More(); faces.Next()) {
    const TopoDS_Face& wall = TopoDS::Face(faces.Current());
    if (!walls.Contains(wall)) continue;
    for (TopExp_Explorer edges(wall, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      const TopTools_ListOfShape& both = sides.FindFromKey(edge);
      if (BRep_Tool::Degenerated(edge) || both.Extent() != 2) continue;
      const TopoDS_Face& beyond = TopoDS::Face(both.First().IsSame(wall) ? both.Last() : both.First());
      if (walls.Contains(beyond) || upright.Contains(beyond)) continue;
      const BRepAdaptor_Curve curve(edge);
      const GCPnts_TangentialDeflection points(curve, .1, QORResolution, 2);
      // Piece by piece: one edge may run from the top of a wall to its foot.
      for (int i = 1; i < points.NbPoints(); i++) {
        const double middle = (points.Parameter(i) + points.Parameter(i + 1)) / 2;
        const gp_Vec normal = NormalAt(wall, edge, middle), along = curve.DN(middle, 1);
        const gp_Vec inside = normal.Crossed(edge.Orientation() == TopAbs_REVERSED ? -along : along);
        // Added matter lies on the side of the line to which the wall gets wider.
        if ((inside * up) * (normal * up) * job.angle < 0 && std::abs(inside * up) >= .05 * inside.Magnitude())
          rows.push_back({points.Value(i), points.Value(i + 1)});
      }
    }
  }
  return rows;
}

/// Its first two scans: where walls leave sharp edges, and rounds.
Rows NeutralLinesOf(QORTopAutoDraft& preview) {
  QORListPtrQORAutoBaseScan scans;
  preview.GetPreviewScans(scans);
  Rows rows;
  for (QORAutoBaseScan* scan : scans) {
    if (scan->GetType() <= 2) AddRows(*scan, rows);
    delete scan;
  }
  return rows;
}

// ------------------------------------------------------------------ one part

struct Tally {
  double walls = 0, drafted = 0, named = 0, added = 0, seconds = 0;
  double previewSeconds = 0, shown = 0, right = 0;
  std::string faults, bare = "-";
};

/// The part is read anew: what the run has found out about it is of no help.
void Preview(const std::string& path, Job& run, Tally& ioTally) {
  Job preview(path);
  preview.draft->SetPreviewOnly(1);
  preview.Run(ioTally.previewSeconds);
  const Rows real = NeutralLinesOf(run), shown = NeutralLinesOf(*preview.draft);
  const double step = 2e-3 * (run.box.GetHigh() - run.box.GetLow()).Norm();
  constexpr double kNear = 15 * QORResolution;  // the sides of a preview's polygon are up to 10 off their curve
  ioTally.shown = ShareOn(real, shown, kNear, step), ioTally.right = ShareOn(shown, real, kNear, step);
}

/// An upright sliver of a round becomes one face with the rest of its surface. Where that was undercut it still is, and
/// no drafted wall.
bool IsOfUndercut(Job& job, QORFace* face) {
  QORListPtrQORGeometry origins;
  job.journal.FindFirsts(face, origins);
  QORListPtrQORFace large;
  for (QORGeometry* origin : origins)
    if (auto* const one = dynamic_cast<QORFace*>(origin);
        origins.Size() > 1 && one && job.body->Contains(one) && Measures::Area(one) > .9 * Measures::Area(face))
      large.Append(one);
  return std::ranges::any_of(QORMeasureSlopes(job.body, large, job.pulling), [&](const QORFaceSlopes& slopes) {
    return slopes.least < -2 * std::sin(std::abs(job.angle) * M_PI / 180);
  });
}

/// Faces that still need a draft, by the reasons that its warnings give.
std::vector<std::pair<std::string, QORListPtrQORFace>> ReasonsOf(QORTopAutoDraft& draft) {
  std::vector<std::pair<std::string, QORListPtrQORFace>> reasons;
  QORListPtrQORVUXDiagnosis messages;
  if (const std::unique_ptr<QORTopOpInError> warning(draft.GetWarning()); warning) warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, context;
    message->GetLocation(places, context);
    if (QORDraftFacesLeft == message->GetKey()) {
      reasons.push_back({message->GetMessageText().CastToCharPtr(), {}});
      for (QORBody* place : places) reasons.back().second.Append(place->GetFaces());
    }
    message->Release();
  }
  return reasons;
}

Tally Draft(const std::string& path, const std::string& folder, Reasons& ioReasons) {
  Job job(path);
  auto& [factory, body, parting, box, thinnest, hasLowerHalf, pulling, angle, journal, data, draft] = job;
  const QORMathVector size = box.GetHigh() - box.GetLow();
  const QORListPtrQORFace walls = WallsOf(body, pulling, angle);
  Tally tally;
  const double area = AreaOf(walls);
  tally.walls = area / AreaOf(body->GetFaces());
  const bool isQuick = std::getenv("HALVO_QUICK");
  if (!isQuick && !std::getenv("HALVO_OURS"))
    tally.bare =
        Answer([&] { return DraftBare(body, walls, pulling, box.GetHigh()[thinnest], std::abs(angle) * M_PI / 180); });

  QORBody* result = nullptr;
  std::vector<std::pair<std::string, QORListPtrQORFace>> told;  // why faces stay
  std::vector<std::unique_ptr<QORTopAutoDraft>> halves;         // with their results
  for (const bool isLower : {false, true}) {
    if (isLower && !hasLowerHalf) break;
    if (isLower) halves.push_back(std::move(draft)), job.Prepare(result ? result : body, -pulling);
    if (const auto error = job.Run(tally.seconds)) {
      // Of two halves one may have nothing to draft.
      if (QORDraftNothingToDo != error->GetKey() && QORDraftPartingBeside != error->GetKey())
        tally.faults.append(" ").append(error->GetMessageText().CastToCharPtr());
    } else {
      result = draft->GetResult();
      for (auto& reason : ReasonsOf(*draft)) told.push_back(std::move(reason));
    }
  }
  if (!result) return tally;
  for (auto& [why, faces] : told) {
    QORListPtrQORGeometry images;  // the other half may have changed them
    for (QORFace* face : faces) journal.FindLasts(face, images);
    for (QORGeometry* image : images)
      if (auto* const face = dynamic_cast<QORFace*>(image)) faces.AppendUnique(face);
  }
  journal.Tass();  // drops the cells between the halves
  const QORListPtrQORFace left = WallsOf(result, pulling, angle);
  if (area > 0) tally.drafted = std::max(0., 1 - AreaOf(left) / area);
  tally.added = Measures::Volume(result) / Measures::Volume(body) - 1;

  QORListPtrQORFace named;
  for (const auto& [why, faces] : told) {
    for (QORFace* face : left)
      if (faces.Locate(face) && named.AppendUnique(face)) ioReasons[why] += area > 0 ? Measures::Area(face) / area : 0;
  }
  tally.named = left.Size() ? AreaOf(named) / AreaOf(left) : 1;

  // No drafted wall may be steeper than asked unless a warning names it, as that of a round between two walls that lean
  // to different sides. In hollows that are open below walls lean the other way.
  const double least = std::sin(std::abs(angle) * M_PI / 180) - 1e-4;
  int steep = 0;
  for (QORFace* wall : walls) {
    QORListPtrQORGeometry images;
    journal.FindLasts(wall, images);
    QORListPtrQORFace inclined;
    for (QORGeometry* image : images)
      if (auto* const face = dynamic_cast<QORFace*>(image);
          face && result->Contains(face) && !left.Locate(face) && !IsOfUndercut(job, face) &&
          std::ranges::none_of(told, [&](const auto& reason) { return reason.second.Locate(face); }))
        inclined.Append(face);
    for (const QORFaceSlopes& slopes : QORMeasureSlopes(result, inclined, pulling))
      steep += slopes.least < least && slopes.most > -least;
  }
  if (steep) tally.faults.append(" steep:").append(std::to_string(steep));
  if (!Measures::IsValid(result) && Measures::IsValid(body)) tally.faults += " invalid";
  if (result->GetNbDomains() != body->GetNbDomains()) tally.faults += " in pieces";
  const double sag = 1e-3 * size.Norm();
  if (Measures::CanBeMeshed(body, sag) && !Measures::CanBeMeshed(result, sag)) tally.faults += " unmeshable";
  if (!JournalIsComplete({body}, result, &journal, {parting})) tally.faults += " journal";
  if (tally.added * angle < 0) tally.faults += " volume";
  if (!isQuick) Preview(path, job, tally);
  if (!folder.empty()) {
    std::filesystem::create_directories(folder);
    QORBodyWritePicture(result, folder + "/" + std::filesystem::path(path).stem().string());
  }
  return tally;
}

constexpr int kMostSeconds = 120;

}  // namespace

int main(int count, char** arguments) {
  std::printf("%-14s%9s%10s%8s%8s%7s%10s%8s%8s  %-10s%s\n", "part", "walls %", "drafted %", "named %", "added %", "s",
              "preview s", "shown %", "right %", "bare", "ours");
  // Lines of the children: numbers for the sums, and reasons.
  int parts = 0, good = 0, sound = 0, wellShown = 0, withWalls = 0, withLines = 0;
  Tally sum;
  double slowest = 0;
  Reasons reasons;
  for (const std::string& path : Parts::List()) {
    const std::string part = std::filesystem::path(path).stem();
    if (count > 1 && part.find(arguments[1]) == std::string::npos) continue;
    std::fflush(stdout);
    int ends[2];
    if (pipe(ends)) return 1;
    const pid_t child = fork();
    if (!child) {
      const rlimit most{kMostSeconds, kMostSeconds};  // a busy machine takes longer
      setrlimit(RLIMIT_CPU, &most);
      Reasons here;
      const Tally tally = Draft(path, count > 2 ? arguments[2] : "", here);
      std::printf("%-14s%9.1f%10.1f%8.0f%8.2f%7.2f%10.2f%8.1f%8.1f  %-10s%s\n", part.c_str(), 100 * tally.walls,
                  100 * tally.drafted, 100 * tally.named, 100 * tally.added, tally.seconds, tally.previewSeconds,
                  100 * tally.shown, 100 * tally.right, tally.bare.c_str(),
                  tally.faults.empty() ? "sound" : tally.faults.c_str());
      std::fflush(stdout);
      FILE* const out = fdopen(ends[1], "w");
      std::fprintf(out, "%g %g %d %g %g %g %g\n", tally.walls, tally.drafted, tally.faults.empty(), tally.seconds,
                   tally.previewSeconds, tally.shown, tally.right);
      for (const auto& [reason, share] : here) std::fprintf(out, "%g %s\n", share, reason.c_str());
      std::fclose(out);
      _exit(0);
    }
    close(ends[1]);
    FILE* const in = fdopen(ends[0], "r");
    Tally one;
    one.walls = 1;  // of a part without an answer nothing is drafted
    int isSound = 0;
    if (std::fscanf(in, "%lf %lf %d %lf %lf %lf %lf\n", &one.walls, &one.drafted, &isSound, &one.seconds,
                    &one.previewSeconds, &one.shown, &one.right) != 7)
      std::printf("%-14s ended without an answer\n", part.c_str());
    parts++, withWalls += one.walls > 0, good += one.drafted >= 0.9, sound += isSound, wellShown += one.shown >= 0.95;
    withLines += one.previewSeconds > 0;  // else there is no draft whose lines a preview could show
    sum.drafted += one.drafted, sum.shown += one.shown, sum.right += one.right;
    sum.seconds += one.seconds, sum.previewSeconds += one.previewSeconds, slowest = std::max(slowest, one.seconds);
    char line[1000];
    while (std::fgets(line, sizeof line, in)) {
      char* text = line;
      const double left = std::strtod(line, &text);
      std::string reason(text);
      while (!reason.empty() && reason.back() == '\n') reason.pop_back();
      reasons[reason] += left;
    }
    std::fclose(in);
    waitpid(child, nullptr, 0);
  }
  if (parts == 0) return std::fputs("There is no such part.\n", stderr), 1;
  std::printf("\n%d parts, %d of them sound; %d have walls, %d with at least 90 %% drafted, %.1f %% on average\n",
              parts, sound, withWalls, good, 100 * sum.drafted / std::max(1, withWalls));
  std::printf("%.1f s, %.1f at most; previews %.1f s\n", sum.seconds, slowest, sum.previewSeconds);
  std::printf(
      "Previews show %.1f %% of the neutral lines on average, 95 %% and more on %d parts; %.1f %% of theirs are "
      "right\n",
      100 * sum.shown / std::max(1, withLines), wellShown, 100 * sum.right / std::max(1, withLines));
  std::vector<std::pair<double, std::string>> sorted;
  for (const auto& [reason, share] : reasons) sorted.push_back({share / parts, reason});
  std::ranges::sort(sorted, std::greater());
  for (const auto& [share, reason] : sorted) std::printf("%5.1f %% %s\n", 100 * share, reason.c_str());
}
