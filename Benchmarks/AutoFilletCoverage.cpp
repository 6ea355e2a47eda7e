// How the automatic fillet rounds real parts, with one radius for all edges: a share of the part's diagonal. A line for
// each part: its sharp edges, how many of them have exactly this radius afterwards, in their middle or, where they get
// narrower in places, along most of them, how many a smaller one, how many are still sharp; how many of these two kinds
// no warning names; at how many edges a ball of this radius has room, and how many of those have it; seconds of all
// processors and by the clock; whether the result is sound. Below the table stands at how many edges a fillet of this
// radius can lie at all: in a groove narrower than itself, or on a letter lower than its radius, a ball has room, but
// leans on their borders. Some edges that this leaves out have the radius all the same, as on a low step two fillets
// pass into each other. Below stands how much of the borders of strips the previews of large parts show, to a hundredth
// of the radius, and what share of the run's time they take. Then what the warnings say, the most frequent first, each
// with a few places.
//
//   BenchmarkAutoFilletCoverage [share of the diagonal (0.002) [part of a name]]
//
// The parts are those of ../shared/parts and its neighbour more-parts, or of the folder HALVO_PARTS. Each has a process
// of its own, which ends after five minutes. Called as `BenchmarkAutoFilletCoverage 0.002 - part.stp` it prints a line
// for each edge, by which two builds can be compared; also whether a ball has room there, and a seat.
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepLProp_SLProps.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_TangentialDeflection.hxx>
#include <Geom2d_Curve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <map>
#include <memory>
#include <optional>
#include <sstream>
#include <unordered_map>
#include <unordered_set>

#include "BallRoom.h"
#include "Base/Error.h"
#include "FilletSeats.h"
#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Geometry/Surfaces.h"
#include "LineShare.h"
#include "Maths/Boxes.h"
#include "QORAutoBaseMessages.h"
#include "QORAutoFilletMessages.h"
#include "QORTopAutoFillet.h"
#include "SharpEdges.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Topology/Journal.h"

namespace {

struct Tally {
  int sharp = 0, exact = 0, smaller = 0, left = 0, unnamed = 0, withRoom = 0, exactOfRoom = 0, withSeat = 0,
      exactOfSeat = 0, fineWithRoom = 0, fineWithSeat = 0, narrowing = 0;
  double cpuSeconds = 0, seconds = 0;
  int faces = 0;
  double previewSeconds = 0, borders = 0, shown = 0;  // of all processors; length of the strips' borders, in radii
  std::string faults = "sound";
};

void Print(const std::string& iName, const Tally& iTally) {
  std::printf("%-12s%6d%7d%7.1f%8d%6d%8d%6d%7.1f%8.1f%8.1f  %s\n", iName.c_str(), iTally.sharp, iTally.exact,
              100. * iTally.exact / std::max(1, iTally.sharp), iTally.smaller, iTally.left, iTally.unnamed,
              iTally.withRoom, 100. * iTally.exactOfRoom / std::max(1, iTally.withRoom), iTally.cpuSeconds,
              iTally.seconds, iTally.faults.c_str());
  std::fflush(stdout);
}

/// An edge as the fillet sees it.
SharpEdge Look(QOREdge* iEdge, QORBody* iBody, double iRadius) {
  QORListPtrQORFace faces;
  QORTopSharpness sharpness;
  TopologicalBasic::GetBnddFaces(iEdge, iBody, faces);
  TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, faces[1], faces[2], sharpness);
  return {iEdge, iRadius, iRadius, sharpness.convexity >= 0, {faces[1], faces[2]}};
}

/// New faces, found by the place that an edge had: the journal has no say here.
class NewFaces {
 public:
  NewFaces(QORBody* iBefore, QORBody* iAfter) {
    const auto surfaceOf = [](QORCell* cell) {
      return BRep_Tool::Surface(TopoDS::Face(QOROcctBridge::ToOcct(cell))).get();
    };
    std::unordered_set<const void*> known;  // faces that were only cut are none
    QORListPtrQORCell before, faces;
    iBefore->GetCells(2, before);
    for (QORCell* cell : before) known.insert(surfaceOf(cell));
    iAfter->GetCells(2, faces);
    for (QORCell* cell : faces) {
      if (known.count(surfaceOf(cell))) continue;
      QORMathBox box;
      cell->CastToFace()->GetBox(box);
      _faces.emplace_back(cell->CastToFace(), box);
    }
  }
  /// Whether one passes the place where a ball has lain, and bends by its radius there: of the fillet at a corner of a
  /// thin sheet, the full rounds along its rims leave nothing but that.
  bool KeepsBend(const QORMathPoint& iOnBall, double iRadius) const {
    const double same = 0.01 * iRadius;
    return std::ranges::any_of(_faces, [&](const auto& one) {
      return one.second.SquareDistanceTo(iOnBall) < same * same && HasBall(iOnBall, same, iRadius);
    });
  }
  /// Whether they have the radius along most of an edge: above a window in the wall below it, a fillet gets narrower.
  bool FollowMostOf(QOREdge* iEdge, double iReach, double iRadius) const {
    constexpr int kPlaces = 9;
    QORCrvLimits limits;
    iEdge->GetLimits(limits);
    int having = 0;
    for (int i = 0; i < kPlaces && 2 * (having + kPlaces - i) > kPlaces; i++) {
      QORCrvParam place;
      QORMathPoint point;
      place.SetParam((i + .5) / kPlaces, limits.GetLow(), limits.GetHigh());
      iEdge->GetCurve()->EvalPoint(place, point);
      having += HasBall(point, iReach, iRadius);
    }
    return 2 * having > kPlaces;
  }
  /// Whether the one nearest to a point, no farther away than a reach, bends by a radius there.
  bool HasBall(const QORMathPoint& iPoint, double iReach, double iRadius) const {
    const TopoDS_Shape point = BRepBuilderAPI_MakeVertex(gp_Pnt(iPoint.GetX(), iPoint.GetY(), iPoint.GetZ())).Shape();
    const double same = 0.01 * iRadius;  // where strips meet, either may count
    double nearest = iReach;
    // Splines may lie on the ball to a ten-thousandth of its radius and yet bend this much otherwise.
    constexpr double kStray = 0.03;
    const auto bends = [&](double curvature) { return std::abs(std::abs(curvature) * iRadius - 1) < kStray; };
    std::vector<std::pair<double, bool>> found;  // how far off, and whether it bends so
    for (const auto& [face, box] : _faces) {
      const auto isFar = [&](int i) {
        return std::max(box.GetLow()[i] - iPoint[i], iPoint[i] - box.GetHigh()[i]) > nearest + same;
      };
      if (isFar(0) || isFar(1) || isFar(2)) continue;
      const TopoDS_Face shape = TopoDS::Face(QOROcctBridge::ToOcct(face));
      const BRepExtrema_DistShapeShape distance(point, shape);
      if (!distance.IsDone() || distance.Value() > nearest + same) continue;
      bool isBall = std::abs(RadiusOf(face) / iRadius - 1) < 0.01;
      // In a bend the way of the ball may be tighter than the ball itself.
      const gp_Pnt foot = distance.PointOnShape2(1);
      double least = 0, most = 0;
      const auto noNormal = QORTry([&] {
        QORSurParam place;
        face->GetSurface()->GetParamOf(QORMathPoint(foot.X(), foot.Y(), foot.Z()), place);
        QORLocalAnalysis2D(face->GetSurface(), place).GetMinMaxCurvature(least, most);
      });
      if (!noNormal) isBall = bends(least) || bends(most);
      nearest = std::min(nearest, distance.Value());
      found.emplace_back(distance.Value(), isBall);
    }
    return std::ranges::any_of(found, [&](const auto& one) { return one.second && one.first <= nearest + same; });
  }

 private:
  std::vector<std::pair<QORFace*, QORMathBox>> _faces;
};

struct Named {
  std::unordered_set<QORCell*> all, notExact;  // edges that are still sharp or got less
  std::unordered_set<QORCell*> fine;           // got less because all of their outline did
  std::unordered_set<QORCell*> narrowing;      // get less in places, or run out
};

/// The edges that warnings name, and what they say.
Named ReadWarnings(const QORTopOpInError* iWarning) {
  Named named;
  QORListPtrQORVUXDiagnosis diagnoses;
  if (iWarning) iWarning->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    QORListPtrQORCell edges;
    for (QORBody* place : places) place->GetCells(1, edges);
    std::printf("\t%d\t%s\t", edges.Size(), diagnosis->GetMessageText().CastToCharPtr());
    for (int i = 1; i <= edges.Size(); i++) {
      const QORMathPoint middle = Measures::Middle(edges[i]);
      if (i <= 3) std::printf(" (%.4g %.4g %.4g)", middle[0], middle[1], middle[2]);
    }
    std::printf("\n");
    const char* const key = diagnosis->GetKey();
    if (!(QORFilletsOfSameRadius == key) && !(QORAutoFacingFaces == key)) named.all.insert(edges.begin(), edges.end());
    if (QORFilletEdgesStaySharp == key || QORAutoUndecidedEdge == key || QORFilletRadiusReduced == key)
      named.notExact.insert(edges.begin(), edges.end());
    if (QORFilletGetsNarrower == key) named.narrowing.insert(edges.begin(), edges.end());
    if (std::string(diagnosis->GetMessageText().CastToCharPtr()).find("too fine for") != std::string::npos)
      named.fine.insert(edges.begin(), edges.end());
    diagnosis->Release();
  }
  return named;
}

/// Where strips of a radius end on faces of the part. Smaller ones, and those where two fillets meet, are left out.
Rows BordersOf(QORBody* iBefore, QORBody* iAfter, double iRadius) {
  std::unordered_set<const void*> known;
  const auto surfaceOf = [](const TopoDS_Shape& face) { return BRep_Tool::Surface(TopoDS::Face(face)).get(); };
  for (TopExp_Explorer it(QOROcctBridge::ToOcct(iBefore), TopAbs_FACE); it.More(); it.Next())
    known.insert(surfaceOf(it.Current()));
  TopTools_IndexedDataMapOfShapeListOfShape sides;
  TopExp::MapShapesAndAncestors(QOROcctBridge::ToOcct(iAfter), TopAbs_EDGE, TopAbs_FACE, sides);
  Rows rows;
  for (int i = 1; i <= sides.Extent(); i++) {
    const TopoDS_Edge& edge = TopoDS::Edge(sides.FindKey(i));
    if (BRep_Tool::Degenerated(edge) || sides(i).Extent() != 2) continue;
    const bool isFirstNew = !known.count(surfaceOf(sides(i).First()));
    if (isFirstNew == !known.count(surfaceOf(sides(i).Last()))) continue;
    const TopoDS_Face strip = TopoDS::Face(isFirstNew ? sides(i).First() : sides(i).Last());
    const BRepAdaptor_Curve curve(edge);
    double first, last;
    const Handle(Geom2d_Curve) border = BRep_Tool::CurveOnSurface(edge, strip, first, last);
    const gp_Pnt2d middle = border->Value((first + last) / 2);
    BRepLProp_SLProps bends(BRepAdaptor_Surface(strip, false), middle.X(), middle.Y(), 2, 1e-9);
    const auto isBall = [&](double curvature) { return std::abs(std::abs(curvature) * iRadius - 1) < 0.03; };
    if (!bends.IsCurvatureDefined() || !(isBall(bends.MinCurvature()) || isBall(bends.MaxCurvature()))) continue;
    const GCPnts_TangentialDeflection points(curve, .1, 1e-3 * iRadius, 2);
    rows.emplace_back();
    for (int k = 1; k <= points.NbPoints(); k++) rows.back().push_back(points.Value(k));
  }
  return rows;
}

/// The part is read anew: what the run has found out about it is of no help.
void Preview(const std::string& iPath, QORBody* iBefore, QORBody* iAfter, double iRadius, Tally& ioTally) {
  QORGeoFactory factory;
  QORBody* const body = Parts::Read(&factory, iPath);
  const std::unique_ptr<QORTopAutoFillet> preview(QORCreateTopAutoFillet(&factory, {}, body, iRadius, iRadius));
  preview->SetPreviewOnly();
  const double start = CpuSeconds();
  const auto error = QORTry([&] { preview->Run(); });
  ioTally.previewSeconds = CpuSeconds() - start;
  Rows tracks;
  const std::unique_ptr<QORAutoFilletScan> scan(error ? nullptr : preview->GetFilletTracksPolyLines());
  if (scan) AddRows(*scan, tracks);
  ioTally.faces = iBefore->GetFaces().Size();
  const Rows borders = BordersOf(iBefore, iAfter, iRadius);
  for (const std::vector<gp_Pnt>& row : borders)
    for (size_t i = 1; i < row.size(); i++) ioTally.borders += row[i - 1].Distance(row[i]) / iRadius;
  ioTally.shown = ioTally.borders * ShareOn(borders, tracks, 0.01 * iRadius, iRadius);
}

/// Edges along which a ball has room, and those where it touches both of their faces.
struct Room {
  std::unordered_set<QOREdge*> free, seats;
};

Room FindRoom(QORBody* iBody, const QORListPtrQOREdge& iEdges, double iRadius, const FilletSeats& iSeats) {
  const BallRoom balls(iBody, iRadius);
  Room room;
  for (QOREdge* edge : iEdges) {
    const SharpEdge sharp = Look(edge, iBody, iRadius);
    if (balls.GetFreeShare(sharp) > 0.7) room.free.insert(edge);
    if (iSeats.HasSeat(sharp)) room.seats.insert(edge);
  }
  return room;
}

Tally Round(const std::string& iPath, double iShare) {
  QORGeoFactory factory;
  QORBody* const body = Parts::Read(&factory, iPath);
  if (!body) return {.faults = "no solid can be read"};
  QORMathBox box;
  body->GetBox(box);
  const double radius = iShare * box.GetDiagonal();
  const QORListPtrQOREdge edges = SharpEdges(body);
  Tally tally;
  tally.sharp = edges.Size();

  QORVUXJournalList journal;
  const std::unique_ptr<QORTopAutoFillet> fillet(
      QORCreateTopAutoFillet(&factory, QORTopData(nullptr, &journal), body, radius, radius));
  const auto start = std::chrono::steady_clock::now();
  const double cpuStart = CpuSeconds();
  const auto error = QORTry([&] { fillet->Run(); });
  tally.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  tally.cpuSeconds = CpuSeconds() - cpuStart;
  const FilletSeats seats(body, radius);
  const Room room = FindRoom(body, edges, radius, seats);
  tally.withRoom = int(room.free.size()), tally.withSeat = int(room.seats.size());
  if (error) {
    ReadWarnings(dynamic_cast<const QORTopOpInError*>(error.get()));
    tally.left = tally.sharp;
    tally.faults = error->GetMessageText().CastToCharPtr();
    return tally;
  }
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  const Named named = ReadWarnings(warning.get());

  QORBody* const result = fillet->GetResult();
  const NewFaces fresh(body, result);
  for (QOREdge* edge : edges) {
    QORListPtrQORGeometry images;
    journal.FindLasts(edge, images);
    if (edge->IsIn(result)) images.AppendUnique(edge);
    // What stays of an edge before an obstacle, shorter than a fifth of the radius, makes no sharp edge.
    double left = 0;
    for (QORGeometry* image : images)
      if (auto* const piece = dynamic_cast<QOREdge*>(image); piece && piece->IsIn(result) && IsSharp(piece, result))
        left += piece->GetLength();
    const auto [middle, reach] = FindMiddle(Look(edge, body, radius));
    const bool isRound = left < std::min(0.2 * radius, 0.5 * edge->GetLength());
    const auto hasRadius = [&] {
      if (named.narrowing.count(edge)) return fresh.FollowMostOf(edge, reach, radius);
      return fresh.HasBall(middle, reach, radius) ||
             fresh.KeepsBend(seats.NearestOnBall(Look(edge, body, radius)), radius);
    };
    const bool isExact = isRound && !named.notExact.count(edge) && hasRadius();
    std::printf("edge (%.5g %.5g %.5g) %s%s\n", middle[0], middle[1], middle[2],
                isExact   ? "exact"
                : isRound ? "smaller"
                          : "sharp",
                room.seats.count(edge)  ? ""
                : room.free.count(edge) ? ", no seat"
                                        : ", no room");
    if (isExact) {
      tally.exact++;
      tally.narrowing += room.free.count(edge) && named.narrowing.count(edge);
      tally.exactOfRoom += room.free.count(edge) > 0, tally.exactOfSeat += room.seats.count(edge) > 0;
      continue;
    }
    (isRound ? tally.smaller : tally.left)++;
    if (named.fine.count(edge))
      tally.fineWithRoom += room.free.count(edge) > 0, tally.fineWithSeat += room.seats.count(edge) > 0;
    if (named.all.count(edge)) continue;
    tally.unnamed++;
    std::printf("\t1\tunnamed, %s\t (%.4g %.4g %.4g)\n", isRound ? "smaller" : "sharp", middle[0], middle[1],
                middle[2]);
  }
  double steps = 0;
  for (QOREdge* edge : result->GetEdges()) steps += IsSharp(edge, result) ? edge->GetLength() : 0;
  std::printf("sharp in the result: %.2f radii\n", steps / radius);
  std::string faults;
  if (!Measures::IsValid(result)) faults += Measures::IsValid(body) ? " invalid" : " invalid like the part";
  if (!JournalIsComplete({body}, result, &journal)) faults += " journal";
  // Along its edge, a fillet takes or adds less than the square on its radius; at acute edges more.
  double most = 0;
  for (QOREdge* edge : edges) most += 2.5 * radius * radius * (edge->GetLength() + 2 * radius);
  if (!(std::abs(Measures::Volume(result) - Measures::Volume(body)) < most)) faults += " volume";
  if (!faults.empty()) tally.faults = faults.substr(1);
  Preview(iPath, body, result, radius, tally);
  return tally;
}

std::vector<std::string> ListParts() {
  std::vector<std::string> parts = Parts::List();
  if (parts.empty() || std::getenv("HALVO_PARTS")) return parts;
  const std::string more = std::filesystem::path(parts[0]).parent_path() / "../more-parts";
  setenv("HALVO_PARTS", more.c_str(), 1);
  const std::vector<std::string> others = Parts::List();
  parts.insert(parts.end(), others.begin(), others.end());
  return parts;
}

/// What a program prints, line by line, until it ends or its time is over.
std::vector<std::string> Ask(const std::string& iCommand) {
  std::vector<std::string> lines(1);
  FILE* const pipe = popen(("timeout 300 " + iCommand).c_str(), "r");
  for (int c; (c = std::fgetc(pipe)) != EOF;) c == '\n' ? void(lines.emplace_back()) : lines.back().push_back(char(c));
  pclose(pipe);
  return lines;
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 3) {  // a process for one part
    const Tally tally = Round(arguments[3], std::atof(arguments[1]));
    std::cout << "tally " << tally.sharp << " " << tally.exact << " " << tally.smaller << " " << tally.left << " "
              << tally.unnamed << " " << tally.withRoom << " " << tally.exactOfRoom << " " << tally.withSeat << " "
              << tally.exactOfSeat << " " << tally.fineWithRoom << " " << tally.fineWithSeat << " " << tally.cpuSeconds
              << " " << tally.seconds << " " << tally.faults << std::endl;
    std::cout << "narrowing " << tally.narrowing << std::endl;
    std::cout << "preview " << tally.faces << " " << tally.previewSeconds << " " << tally.borders << " " << tally.shown
              << std::endl;
    return 0;
  }
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  const std::string share = count > 1 ? arguments[1] : "0.002", name = count > 2 ? arguments[2] : "";
  std::printf("%-12s%6s%7s%7s%8s%6s%8s%6s%7s%8s%8s\n", "part", "sharp", "exact", "%", "smaller", "left", "unnamed",
              "room", "%", "cpu s", "s");
  struct Message {
    int edges = 0;
    std::vector<std::string> places;
  };
  std::map<std::string, Message> messages;
  constexpr int kManyFaces = 300;
  Tally all, large;  // of these the previews
  double slowest = 0;
  for (const std::string& path : ListParts()) {
    const std::string part = std::filesystem::path(path).stem();
    if (part.find(name) == std::string::npos) continue;
    Tally tally;
    tally.faults = "no end, or a crash";
    for (const std::string& line : Ask("'" + self + "' " + share + " - '" + path + "'")) {
      std::istringstream words(line);
      std::string edges, text, places;
      if (line.starts_with("tally ")) {
        words >> text >> tally.sharp >> tally.exact >> tally.smaller >> tally.left >> tally.unnamed >> tally.withRoom >>
            tally.exactOfRoom >> tally.withSeat >> tally.exactOfSeat >> tally.fineWithRoom >> tally.fineWithSeat >>
            tally.cpuSeconds >> tally.seconds;
        std::getline(words >> std::ws, tally.faults);
      } else if (line.starts_with("narrowing ")) {
        words >> text >> tally.narrowing;
      } else if (line.starts_with("preview ")) {
        words >> text >> tally.faces >> tally.previewSeconds >> tally.borders >> tally.shown;
      } else if (line.starts_with("\t") && std::getline(words.ignore(1), edges, '\t') &&
                 std::getline(words, text, '\t') && std::getline(words, places)) {
        messages[text].edges += std::atoi(edges.c_str());
        messages[text].places.push_back(part + places);
      }
    }
    Print(part, tally);
    all.sharp += tally.sharp, all.exact += tally.exact, all.smaller += tally.smaller, all.left += tally.left;
    all.unnamed += tally.unnamed, all.withRoom += tally.withRoom, all.exactOfRoom += tally.exactOfRoom;
    all.withSeat += tally.withSeat, all.exactOfSeat += tally.exactOfSeat;
    all.fineWithRoom += tally.fineWithRoom, all.fineWithSeat += tally.fineWithSeat;
    all.narrowing += tally.narrowing;
    if (tally.faces >= kManyFaces) {
      large.faces++, large.cpuSeconds += tally.cpuSeconds, large.previewSeconds += tally.previewSeconds;
      large.borders += tally.borders, large.shown += tally.shown;
    }
    all.cpuSeconds += tally.cpuSeconds, slowest = std::max(slowest, tally.seconds);
    if (tally.faults != "sound") all.faults = "not all sound";
  }
  all.seconds = slowest;
  Print("all, slowest", all);
  std::printf(
      "%d of those with room have it along most of them, but get narrower in places. %.1f %% have it all along.\n",
      all.narrowing, 100. * (all.exactOfRoom - all.narrowing) / std::max(1, all.withRoom));
  std::printf("At %d edges a fillet of this radius can lie, and %d of them have it: %.1f %%.\n", all.withSeat,
              all.exactOfSeat, 100. * all.exactOfSeat / std::max(1, all.withSeat));
  std::printf(
      "%d edges with room belong to outlines too fine for the ball, at %d of them a fillet of this radius can lie. "
      "Without them %.1f and %.1f %% have it.\n",
      all.fineWithRoom, all.fineWithSeat, 100. * all.exactOfRoom / std::max(1, all.withRoom - all.fineWithRoom),
      100. * all.exactOfSeat / std::max(1, all.withSeat - all.fineWithSeat));
  std::printf(
      "Previews of %d parts with %d faces and more show %.1f %% of their strips' borders in %.1f %% of the time.\n",
      large.faces, kManyFaces, 100 * large.shown / std::max(1., large.borders),
      100 * large.previewSeconds / std::max(1e-3, large.cpuSeconds));

  std::vector<std::pair<std::string, Message>> sorted(messages.begin(), messages.end());
  std::ranges::stable_sort(sorted, std::greater(), [](const auto& one) { return one.second.edges; });
  for (const auto& [text, message] : sorted) {
    std::printf("\n%5d  %s\n", message.edges, text.c_str());
    for (size_t i = 0; i < message.places.size(); i += message.places.size() / 6 + 1)
      std::printf("         %s\n", message.places[i].c_str());
  }
}
