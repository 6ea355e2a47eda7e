#include "Run/KernelRounding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <unordered_set>

#include "Base/ParallelFor.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Operators/Check.h"
#include "Operators/Domains.h"
#include "Operators/Measure.h"
#include "QORAutoFilletPolyhedron.h"
#include "Run/RoundingReview.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Zones/FaceFaceFillet.h"

namespace {

constexpr double kSag = 0.01;  // of the triangles that tell which fillets cross, in radii
constexpr double kReach = 4;   // from where a fillet stops, in radii: there it may cross others

QORMathBox BoxOf(QORCell* iCell) {
  QORMathBox box;
  iCell->GetBox(box);
  return box;
}

/// Of the strip that is nearest to a place on an edge.
double FindRadiusAt(double iShare, const SharpEdge& iEdge, const std::vector<QORFace*>& iStrips) {
  const QORMathPoint point = PointAt(iEdge.edge, iShare);
  std::vector<std::pair<double, QORFace*>> near;  // how far off they are at least
  for (QORFace* face : iStrips) near.emplace_back(std::sqrt(BoxOf(face).SquareDistanceTo(point)), face);
  std::ranges::stable_sort(near, {}, &std::pair<double, QORFace*>::first);
  double nearest = QORMathInfinite, radius = 0;
  for (const auto& [least, face] : near) {
    if (least >= nearest) break;
    const auto* const surface = static_cast<const QORFilletSurface*>(face->GetSurface());
    QORSurParam place;
    const std::optional<QORMathPoint> foot =
        FindFoot(face, GetDepth(iEdge, surface->GetRadius()), point, nearest, place);
    if (!foot || foot->DistanceTo(point) >= nearest) continue;
    nearest = foot->DistanceTo(point);
    radius = surface->IsConstant() ? surface->GetRadius() : surface->GetRadius(place);
  }
  return radius;
}

struct StripRadii {
  double inMiddle, ofMost;  // of the edge
};

/// Most edges have but one strip. Others get narrower in places, as above a window in the wall below the edge.
StripRadii FindRadiiOf(const SharpEdge& iEdge, const std::vector<QORFace*>& iStrips) {
  const auto surfaceOf = [](QORFace* face) { return static_cast<const QORFilletSurface*>(face->GetSurface()); };
  const double radius = surfaceOf(iStrips[0])->GetRadius();
  if (std::ranges::all_of(iStrips, [&](QORFace* face) { return surfaceOf(face)->GetRadius() == radius; }))
    return {radius, radius};
  constexpr double kSame = 0.98;  // where a strip begins to get narrower
  const double inMiddle = FindRadiusAt(.5, iEdge, iStrips);
  if (inMiddle > kSame * iEdge.radius) return {inMiddle, inMiddle};
  std::array<double, 9> radii;
  for (size_t i = 0; i < radii.size(); i++)
    radii[i] = FindRadiusAt((double(i) + .5) / double(radii.size()), iEdge, iStrips);
  std::ranges::sort(radii);
  const double ofMost = radii[radii.size() / 2];
  return {inMiddle, ofMost > kSame * iEdge.radius ? iEdge.radius : ofMost};
}

/// By the two faces that each lies between, as the journal tells them.
using StripsBetween = std::map<std::pair<QORGeometry*, QORGeometry*>, std::vector<QORFace*>>;

StripsBetween FindStripsBetween(const Rounding& iRounding) {
  StripsBetween strips;
  QORListPtrQORCell faces;
  iRounding.body->GetCells(2, faces);
  for (QORCell* face : faces) {
    const auto* surface = dynamic_cast<QORFilletSurface*>(face->CastToFace()->GetSurface());
    QORListPtrQORGeometry supports;
    iRounding.journal.FindFirsts(face, supports);
    if (!surface || !surface->HasRadius() || supports.Size() != 2) continue;
    strips[std::minmax(supports[1], supports[2])].push_back(face->CastToFace());
  }
  return strips;
}

void NoteReduced(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  // Two faces may have several edges in common: the nearest one is meant.
  const StripsBetween strips = FindStripsBetween(ioRounding);
  const double resolution = ioRounding.body->GetFactory()->GetResolution();
  QORTopJournalSpy spy(nullptr);
  spy.SetFollowOnlyUsingModifyOrders(1);
  spy.SetDimension(2);
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found == strips.end()) continue;
    const auto [inMiddle, ofMost] = FindRadiiOf(one, found->second);
    if (inMiddle >= one.radius - resolution) continue;
    if (ofMost >= one.radius - resolution) {
      ioRounding.dented.push_back(one.edge);
      continue;
    }
    const auto isGone = [&](QORFace* side) {
      QORListPtrQORCell images;
      spy.SpyCell(side, &ioRounding.journal, images, ioRounding.body);
      return images.Size() == 0;
    };
    ioRounding.reduced.push_back({.edge = one.edge,
                                  .radius = std::max(inMiddle, ofMost),
                                  .isFullRound = std::ranges::any_of(one.sides, isGone)});
  }
}

std::unique_ptr<Rounding> RunKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                    QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                    const std::vector<Stop>& iStops, bool iIsTrial = false) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, iProgress, *made);
  fillet.SetInputs(iEdges);
  for (const Stop& stop : iStops) fillet.AddLimitingBody(stop.place, stop.inwards);
  if (iIsTrial) fillet.SetTrial();
  if (fillet.Run()) NoteReduced(iEdges, *made);
  return made;
}

/// Whether two boxes come nearer to each other than a length.
bool AreNear(const QORMathBox& iOne, const QORMathBox& iOther, double iLength) {
  for (int i = 0; i < 3; i++)
    if (std::max(iOne.GetLow()[i] - iOther.GetHigh()[i], iOther.GetLow()[i] - iOne.GetHigh()[i]) > iLength)
      return false;
  return true;
}

/// A new face at the last look. Where a fillet is laid again without a few of its edges, most of them come again as
/// they were.
struct Looked {
  QORMathBox box;
  bool crosses;  // another one
};

bool IsSame(const QORMathBox& iOne, const QORMathBox& iOther) {
  constexpr double kSame = 1e-6;  // mm
  return iOne.GetLow().DistanceTo(iOther.GetLow()) < kSame && iOne.GetHigh().DistanceTo(iOther.GetHigh()) < kSame;
}

/// Leaves those beside which something has come or gone since the last look, or has crossed others.
void LeaveChanged(const std::vector<Looked>& iBefore, double iReach,
                  std::vector<std::pair<QORFace*, QORMathBox>>& ioFaces) {
  if (iBefore.empty()) return;
  std::vector<QORMathBox> changed;
  for (const auto& [face, box] : ioFaces)
    if (std::ranges::none_of(iBefore, [&](const Looked& one) { return IsSame(one.box, box); })) changed.push_back(box);
  for (const Looked& one : iBefore)
    if (one.crosses || std::ranges::none_of(ioFaces, [&](const auto& face) { return IsSame(one.box, face.second); }))
      changed.push_back(one.box);
  std::erase_if(ioFaces, [&](const auto& face) {
    return std::ranges::none_of(changed, [&](const QORMathBox& box) { return AreNear(face.second, box, iReach); });
  });
}

/// New faces that cross others, which those are too: triangles tell most of them, the checker the rest. To let it look
/// at all takes longer than the fillets themselves. What runs on past its edge does so near a stop.
std::vector<std::array<QORCell*, 2>> FindCrossings(QORBody* iBody, QORBody* iRounded, double iRadius,
                                                   const std::vector<Stop>& iStops, std::vector<Looked>& ioLooked) {
  std::unordered_set<QORSurface*> known;
  for (QORFace* face : iBody->GetFaces()) known.insert(face->GetSurface());
  QORListPtrQORCell near, fresh, doubtful;
  std::vector<std::array<QORFace*, 2>> toCheck;
  std::vector<std::pair<QORFace*, QORMathBox>> faces;
  for (QORFace* face : iRounded->GetFaces()) faces.emplace_back(face, QORMathBox());
  QORParallelFor(0, faces.size(), [&](size_t i) { faces[i].second = BoxOf(faces[i].first); });
  std::erase_if(faces, [&](const auto& face) {
    return std::ranges::none_of(iStops, [&](const Stop& stop) {
      return AreNear(face.second, QORMathBox(stop.place, stop.place), kReach * iRadius);
    });
  });
  std::vector<std::pair<QORFace*, QORMathBox>> made;
  for (const auto& face : faces)
    if (!known.count(face.first->GetSurface())) made.push_back(face);
  const std::vector<std::pair<QORFace*, QORMathBox>> all = made;
  LeaveChanged(ioLooked, iRadius, made);
  std::vector<QORMathBox> freshBoxes;
  for (const auto& [face, box] : made) fresh.Append(face), freshBoxes.push_back(box);
  if (fresh.Size() == 0) return {};
  for (const auto& [face, box] : faces)
    if (std::ranges::any_of(freshBoxes,
                            [&](const QORMathBox& one) { return AreNear(box, one, kReach * kSag * iRadius); }))
      near.Append(face);
  const auto partOf = [&](const QORListPtrQORCell& faces) {
    const std::unique_ptr<QORExtractCellsOpe> extract(
        QORCreateExtractCellsOpe(iBody->GetFactory(), QORTopData(), iRounded, faces));
    extract->Run();
    return extract->GetResult();
  };
  std::vector<std::array<QORCell*, 2>> crossings;
  const auto answer = [&] {
    ioLooked.clear();
    for (const auto& [face, box] : all) {
      const auto has = [&](const std::array<QORCell*, 2>& cells) { return std::ranges::count(cells, face) > 0; };
      ioLooked.push_back({box, std::ranges::any_of(crossings, has)});
    }
    return crossings;
  };
  QORBody* const region = partOf(near);
  for (const FaceMeeting& meeting : FindMeetings(region, fresh, kSag * iRadius)) {
    if (meeting.kind == FaceMeeting::Crossing) {
      crossings.push_back({meeting.faces[0], meeting.faces[1]});
      continue;
    }
    toCheck.push_back(meeting.faces);
    for (QORFace* face : meeting.faces) doubtful.AppendUnique(face);
  }
  iBody->GetFactory()->Remove(region, 1);
  if (doubtful.Size() == 0) return answer();
  QORBody* const rest = partOf(doubtful);
  const std::unique_ptr<QORShellIntersectionChecker> check(
      QORCreateShellIntersectionChecker(iBody->GetFactory(), QORTopData(), rest));
  check->SetOnlyDisjoinFaces(1);  // of neighbours the triangles have told
  for (const auto& [one, other] : toCheck) check->AddPair(one, other);
  check->Run();
  constexpr int kTouch = 1;
  for (int i = 0; i < check->GetNbDiagnoses(); i++) {
    std::array<QORCell*, 2> cells;
    check->GetDiagnosis(i)->GetCells(cells[0], cells[1]);
    if (cells[0] && cells[1] && check->GetDiagnosis(i)->GetType() != kTouch) crossings.push_back(cells);
  }
  iBody->GetFactory()->Remove(rest, 1);
  return answer();
}

/// Edges whose fillets cross others. The journal tells between which faces a fillet lies: at each such place the edge
/// between most of them is meant, of several the shortest one.
std::unordered_set<QOREdge*> FindCrossing(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                          const Rounding& iRounding, const std::vector<Stop>& iStops,
                                          std::vector<Looked>& ioLooked) {
  std::unordered_set<QOREdge*> guilty;
  const double radius = std::ranges::min_element(iEdges, {}, &SharpEdge::radius)->radius;
  for (const std::array<QORCell*, 2>& cells : FindCrossings(iBody, iRounding.body, radius, iStops, ioLooked)) {
    const std::array<QORMathBox, 2> boxes{BoxOf(cells[0]), BoxOf(cells[1])};
    std::array<QORListPtrQORGeometry, 2> origins;
    for (int i : {0, 1}) iRounding.journal.FindFirsts(cells[i], origins[i]);
    const auto countSides = [&](const SharpEdge& one, int i) {
      return std::ranges::count_if(one.sides, [&](QORFace* side) { return origins[i].Locate(side) > 0; });
    };
    const SharpEdge* shortest = nullptr;
    long most = 0;
    for (const SharpEdge& one : iEdges) {
      const QORMathBox box = BoxOf(one.edge);
      if (!AreNear(box, boxes[0], one.radius) || !AreNear(box, boxes[1], one.radius)) continue;
      const long sides = std::max(countSides(one, 0), countSides(one, 1));
      if (!shortest || sides > most || (sides == most && one.edge->GetLength() < shortest->edge->GetLength()))
        shortest = &one, most = sides;
    }
    if (shortest) guilty.insert(shortest->edge);
  }
  return guilty;
}

/// The edges that hang together with some of them, without these.
std::vector<SharpEdge> FindNeighbours(const std::vector<SharpEdge>& iEdges, const std::unordered_set<QOREdge*>& iSome) {
  std::unordered_set<QOREdge*> found = iSome;
  std::unordered_set<QORVertex*> ends;
  for (size_t before = 0; before != found.size();) {
    before = found.size();
    for (const SharpEdge& one : iEdges) {
      const std::array<QORVertex*, 2> own{one.edge->GetStartVertex(), one.edge->GetEndVertex()};
      if (!found.count(one.edge) && !ends.count(own[0]) && !ends.count(own[1])) continue;
      found.insert(one.edge);
      ends.insert(own.begin(), own.end());
    }
  }
  std::vector<SharpEdge> neighbours = iEdges;
  std::erase_if(neighbours, [&](const SharpEdge& one) { return !found.count(one.edge) || iSome.count(one.edge); });
  return neighbours;
}

}  // namespace

Stop StopNear(const SharpEdge& iEdge, bool iAtEnd, double iLength) {
  QORCrvLimits limits;
  QORCrvParam param;
  Stop stop;
  const double share = iLength / iEdge.edge->GetLength();
  iEdge.edge->GetLimits(limits);
  short alongEdge = 1;
  QORCurve* const curve = iEdge.edge->GetCurve(&alongEdge);
  param.SetParam((alongEdge > 0) == iAtEnd ? 1 - share : share, limits.GetLow(), limits.GetHigh());
  curve->EvalPoint(param, stop.place);
  curve->EvalTangent(param, stop.inwards);
  if ((alongEdge > 0) == iAtEnd) stop.inwards = stop.inwards * -1.;
  return stop;
}

std::unique_ptr<Rounding> RoundByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                        QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                        const std::vector<Stop>& iStops) {
  std::vector<SharpEdge> edges = iEdges;
  std::vector<Rounding::Failure> crossing;
  std::vector<Looked> looked;
  while (true) {
    std::unique_ptr<Rounding> made = RunKernel(iBody, edges, iConfiguration, iProgress, iStops);
    made->sharp.insert(made->sharp.end(), crossing.begin(), crossing.end());
    // Others end in their corners, which the kernel looks at itself.
    if (iStops.empty() || !made->body) return made;
    std::unordered_set<QOREdge*> guilty = FindCrossing(iBody, edges, *made, iStops, looked);
    if (guilty.empty()) return made;
    iBody->GetFactory()->Remove(made->body, 1);
    made->body = nullptr;
    // Without them the next ones along the same way may cross others. A few edges tell that sooner than all.
    if (const std::vector<SharpEdge> near = FindNeighbours(edges, guilty);
        !near.empty() && 2 * near.size() <= edges.size()) {
      const std::unique_ptr<Rounding> trial = RoundByKernel(iBody, near, iConfiguration, iProgress, iStops);
      for (const Rounding::Failure& failure : trial->sharp)
        if (failure.reason == kCrossing) guilty.insert(failure.edge);
      if (trial->body) iBody->GetFactory()->Remove(trial->body, 1);
    }
    for (const SharpEdge& one : edges)  // the order of the set is chance
      if (guilty.count(one.edge)) crossing.push_back({one.edge, kCrossing});
    std::erase_if(edges, [&](const SharpEdge& one) { return guilty.count(one.edge) > 0; });
    if (!edges.empty()) continue;
    made = std::make_unique<Rounding>(iConfiguration);
    made->sharp = crossing;
    return made;
  }
}

std::unique_ptr<Rounding> TryByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress,
                                      const std::vector<Stop>& iStops) {
  return RunKernel(iBody, iEdges, iConfiguration, iProgress, iStops, true);
}

std::unique_ptr<Rounding> FadeByKernel(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, iProgress, *made);
  fillet.SetInputs(iEdges);
  fillet.SetFading();
  if (fillet.Run()) NoteReduced(iEdges, *made);
  return made;
}

std::unordered_set<QOREdge*> FindMostlyWhole(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  const StripsBetween strips = FindStripsBetween(iRounding);
  const double resolution = iRounding.body->GetFactory()->GetResolution();
  std::unordered_set<QOREdge*> whole;
  for (const SharpEdge& one : iEdges) {
    const auto found = strips.find(std::minmax<QORGeometry*>(one.sides[0], one.sides[1]));
    if (found != strips.end() && FindRadiiOf(one, found->second).ofMost >= one.radius - resolution)
      whole.insert(one.edge);
  }
  return whole;
}
