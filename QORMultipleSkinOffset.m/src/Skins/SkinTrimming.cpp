#include <algorithm>
#include <map>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Measure.h"
#include "Operators/Primitives.h"
#include "Operators/SkinExtrapolation.h"
#include "Operators/Trim.h"
#include "Operators/Utilities.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORMultipleSkinOffsetImpl.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

// The offset of skins is led on as far as their borders reach, and ends there.

namespace {

/// Places along a border.
std::vector<QORMathPoint> Sample(QOREdge* iEdge) {
  std::vector<QORMathPoint> places;
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  for (const double ratio : {0., 0.25, 0.5, 0.75}) {
    QORCrvParam param;
    param.SetParam(ratio, limits), iEdge->GetCurve()->EvalPoint(param, places.emplace_back());
  }
  return places;
}

bool LiesOn(const QORListPtrQORCell& iCells, QOREdge* iEdge, double iNear) {
  const std::vector<QORMathPoint> places = Sample(iEdge);
  const std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(iCells, QORTopData()));
  return std::all_of(places.begin(), places.end(), [&](const QORMathPoint& place) {
    distance->SetPoint(place), distance->Run();
    return distance->GetDistance() <= iNear;
  });
}

/// Pieces of a skin that was cut by wires: which of them the wires enclose. What reaches a free border lies outside,
/// what is beside it inside, and what is beside that in a hole.
class Enclosed {
 public:
  Enclosed(const QORListPtrQORBody& iPieces, const QORListPtrQORBody& iWires, double iNear)
      : _wires(iWires), _near(iNear), _levels(size_t(iPieces.Size()), -1) {
    std::map<QOREdge*, std::vector<int>> sides;
    for (int i = 0; i < iPieces.Size(); i++)
      for (QOREdge* edge : iPieces[i + 1]->GetEdges())
        if (edge->GetNbUses(iPieces[i + 1]) == 1) sides[edge].push_back(i);
    for (const auto& [edge, pieces] : sides)
      if (pieces.size() == 1 && !IsOnWire(edge)) _levels[pieces[0]] = 0;
    for (const auto& [edge, pieces] : sides)  // beyond the end of the skin there is nothing but outside
      if (pieces.size() == 1 && _levels[pieces[0]] < 0) _levels[pieces[0]] = 1;
    for (int level = 0; level < iPieces.Size(); level++)
      for (const auto& [edge, pieces] : sides)
        for (const int piece : pieces)
          for (const int other : pieces)
            if (_levels[piece] == level && _levels[other] < 0) _levels[other] = level + 1;
  }
  bool operator()(int iPiece) const { return _levels[iPiece] % 2 == 1; }
  bool IsInHole(int iPiece) const { return _levels[iPiece] > 0 && !(*this)(iPiece); }

 private:
  bool IsOnWire(QOREdge* iEdge) const {
    return std::any_of(_wires.begin(), _wires.end(), [&](QORBody* wire) {
      QORListPtrQORCell edges;
      wire->GetCells(1, edges);
      return LiesOn(edges, iEdge, _near);
    });
  }
  const QORListPtrQORBody& _wires;
  double _near;
  std::vector<int> _levels;
};

/// Bodies that go when they have served, however that ends.
struct Scrap {
  QORGeoFactory* factory;
  QORListPtrQORBody bodies;
  ~Scrap() {
    for (QORBody* body : bodies) factory->Remove(body);
  }
};

/// Whether a piece ends at steps all round, as a closed step itself does.
bool EndsAtSteps(QORBody* iPiece, const QORListPtrQORCell& iSteps, double iNear) {
  const QORListPtrQOREdge edges = iPiece->GetEdges();
  return iSteps.Size() && std::all_of(edges.begin(), edges.end(), [&](QOREdge* edge) {
           return edge->GetNbUses(iPiece) != 1 || LiesOn(iSteps, edge, iNear);
         });
}

QORMathPoint FindFoot(QORBody* iWire, const QORMathPoint& iPlace) {
  const std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(iWire, QORTopData()));
  distance->SetPoint(iPlace), distance->Run();
  QORMathPoint foot;
  distance->GetClosestPoint(foot);
  return foot;
}

/// Where a wire that runs along a face leaves it.
std::vector<QORMathPoint> FindEndsAlong(const QORListPtrQORCell& iFace, QORBody* iWire, double iNear) {
  std::map<QORVertex*, int> ends;
  for (QOREdge* edge : iWire->GetEdges())
    if (LiesOn(iFace, edge, iNear)) ends[edge->GetStartVertex()]++, ends[edge->GetEndVertex()]++;
  std::vector<QORMathPoint> found;
  for (const auto& [vertex, uses] : ends)
    if (uses == 1) vertex->GetMathPoint(found.emplace_back());
  return found;
}

}  // namespace

// Wires of skins with different values run along both sides of the step between them. It ends where they do.
QORListPtrQORBody QORMultipleSkinOffsetImpl::CutSteps(QORPersistentBody* iOffset, const Borders& iBorders) {
  const double near = 10 * GetFactory()->GetResolution();
  struct Side {
    QORBody* wire;
    std::vector<QORMathPoint> ends;
  };
  QORListPtrQORBody cuts;
  for (QORFace* face : FindSteps(iOffset)) {
    QORListPtrQORCell step;
    step.Append(face);
    std::vector<Side> sides;
    for (const Border& border : iBorders)
      if (auto ends = FindEndsAlong(step, border.wire, near); ends.size() == 2) sides.push_back({border.wire, ends});
    if (sides.size() != 2) continue;
    const std::vector<QORMathPoint>& one = sides[0].ends;
    std::vector<QORMathPoint>& other = sides[1].ends;
    const QORMathVector along = one[1] - one[0];
    if (along * (other[1] - other[0]) < 0) std::swap(other[0], other[1]);
    if (along * (other[1] - one[0]) <= 0 || along * (one[1] - other[0]) <= 0) continue;  // nowhere side by side
    for (int end = 0; end < 2; end++) {
      if (one[end].DistanceTo(other[end]) <= near) continue;
      // Where a bent step has no room for a line from end to end, it goes straight across from the shorter wire.
      QORBody* cut = DrawOn(step, one[end], other[end]);
      if (!cut) cut = DrawOn(step, one[end], FindFoot(sides[1].wire, one[end]));
      if (!cut) cut = DrawOn(step, other[end], FindFoot(sides[0].wire, other[end]));
      if (cut) cuts.Append(cut);
    }
  }
  return cuts;
}

// A line that lies on these cells, else none.
QORBody* QORMultipleSkinOffsetImpl::DrawOn(const QORListPtrQORCell& iCells, const QORMathPoint& iFrom,
                                           const QORMathPoint& iTo) {
  auto CreatePoint = [&](const QORMathPoint& place) {
    return QORCreateTopPointXYZ(GetFactory(), Data(), place.GetX(), place.GetY(), place.GetZ());
  };
  const double near = 10 * GetFactory()->GetResolution();
  if (iFrom.DistanceTo(iTo) <= near) return nullptr;
  QORListPtrQORBody points;
  points.Append(CreatePoint(iFrom)), points.Append(CreatePoint(iTo));
  const Scrap scrap{GetFactory(), points};
  const std::unique_ptr<QORTopOperator> line(
      QORCreateTopLineOperatorFromPoints(GetFactory(), Data(), points[1], points[2]));
  line->Run();
  QORBody* const drawn = line->GetResult();
  if (LiesOn(iCells, drawn->GetEdges()[1], near)) return drawn;
  GetFactory()->Remove(drawn);
  return nullptr;
}

// Faces that have come from none of the skins.
QORListPtrQORFace QORMultipleSkinOffsetImpl::FindSteps(QORPersistentBody* iOffset) {
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  QORListPtrQORFace steps = iOffset->GetBody()->GetFaces();
  for (const Area& area : areas) {
    QORListPtrQORPersistentFace names;
    QORListPtrQORFace images;
    infra.GetListOfPersistentFacesInContainer(area.skin->GetFaces(), Named(area.skin), names);
    infra.GetListOfPersistentFacesRepresentationByModificationAndCreation(names, iOffset, images);
    steps.Remove(images);
  }
  return steps;
}

QORMultipleSkinOffsetImpl::Borders QORMultipleSkinOffsetImpl::ComputeExternalTrim(const Group& iGroup) {
  Borders borders;
  for (const Area* area : iGroup)
    for (int i = 1; i <= area->borders.Size(); i++) {
      QORBody* const wire = area->borders[i];
      const auto known = std::find_if(borders.begin(), borders.end(), [&](auto& one) { return one.wire == wire; });
      if (known != borders.end()) {  // one that two skins have in common ends neither
        borders.erase(known);
        continue;
      }
      borders.push_back({wire, {}});
      if (size_t(i) <= area->borderEdges.size())
        GetPersistentCellInfra().GetListOfPersistentEdgesInContainer(area->borderEdges[i - 1], Named(area->skin),
                                                                     borders.back().edges);
    }
  return borders;
}

// When somebody asks. A border that crosses itself encloses no skin.
void QORMultipleSkinOffsetImpl::CheckSelfIntersectingTrimBodies(const Area& iArea, int iNumber) const {
  constexpr int kChecksTrims = 25;
  if (!GetKYVProjectLevel(kChecksTrims)) return;
  for (QORBody* border : iArea.borders)
    if (QORTopLightUtil::CallBodyChecker_DebugMode(GetFactory(), GetTopData().GetSoftwareConfiguration(), border))
      QORVUXOutput::GetOut() << " MSO_Debug - Input Error : SkinArea#" << iNumber << " - SelfIntersecting MLW Body Tag"
                             << border->GetPersistentTag() << "\n";
}

// A skin without borders stays whole, unless those of the others run round it, too.
QORPersistentBody* QORMultipleSkinOffsetImpl::RelimitGroupResult(QORPersistentBody* iOffset, const Group& iGroup) {
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  for (const Area* area : iGroup) CheckSelfIntersectingTrimBodies(*area, int(area - areas.data()) + 1);
  const Borders borders = ComputeExternalTrim(iGroup);
  if (borders.empty()) return iOffset;
  constexpr int kTrims = 3;
  if (GetKYVProjectLevel(QORkyvProjectPilot::TrimHandling) < kTrims)
    QORFail(QORMultipleSkinOffsetRelimit, GetFactory(), iOffset->GetBody()->GetEdges());
  QORListPtrQORCell whole, rest;
  for (const Area* area : iGroup) {
    if (area->borders.Size()) continue;
    QORListPtrQORPersistentFace names;
    QORListPtrQORFace images;
    infra.GetListOfPersistentFacesInContainer(area->skin->GetFaces(), Named(area->skin), names);
    infra.GetListOfPersistentFacesRepresentationByModificationAndCreation(names, iOffset, images);
    whole.Append(images);
  }
  iOffset->GetBody()->GetCells(2, rest);
  rest.Remove(whole);
  if (!whole.Size() || !rest.Size()) return GetTrimmedBody(iOffset, borders);
  QORPersistentBody* const part = QORTopLightUtil::CallExtractCells(iOffset, rest, GetRunContext());
  if (GetFarthest(part, borders) > GetFarthest(iOffset, borders) + tolerance) return GetTrimmedBody(iOffset, borders);
  QORListPtrQORPersistentBody parts;
  parts.Append(GetTrimmedBody(part, borders)),
      parts.Append(QORTopLightUtil::CallExtractCells(iOffset, whole, GetRunContext()));
  return Join(parts, tolerance);
}

double QORMultipleSkinOffsetImpl::GetFarthest(QORPersistentBody* iOffset, const Borders& iBorders) const {
  double farthest = 0;
  const std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(iOffset->GetBody(), Data()));
  for (const Border& border : iBorders)
    for (QOREdge* edge : border.wire->GetEdges())
      for (const QORMathPoint& place : Sample(edge)) {
        distance->SetPoint(place), distance->Run();
        farthest = std::max(farthest, distance->GetDistance());
      }
  return farthest;
}

QORPersistentBody* QORMultipleSkinOffsetImpl::RunStep(QORTopOperator& iStep, QORPersistentBody* iInput) {
  QORListPtrQORPersistentBody inputs;
  inputs.Append(iInput);
  QORPersistentBody* result = nullptr;
  GetPersistentCellInfra().RunTopOperatorRethrowingError(&iStep, inputs, result, GetRunContext());
  return result;
}

QORPersistentBody* QORMultipleSkinOffsetImpl::Grow(QORPersistentBody* iOffset, const Borders& iBorders,
                                                   double iLength) {
  const std::unique_ptr<QORSkinExtrapol> growth(QORCreateSkinExtrapol(GetFactory(), Data(), iOffset->GetBody()));
  QORListPtrQOREdge edges;
  for (const Border& border : iBorders) {
    QORListPtrQOREdge images;
    GetPersistentCellInfra().GetListOfPersistentEdgesRepresentationByModificationAndCreation(border.edges, iOffset,
                                                                                             images);
    if (!images.Size()) {
      growth->SetDefaultExtrapolationValue(iLength);
      return RunStep(*growth, iOffset);
    }
    edges.Append(images);
  }
  growth->SetPropagationMode(0);
  growth->Append(edges, iLength);
  return RunStep(*growth, iOffset);
}

QORPersistentBody* QORMultipleSkinOffsetImpl::GetTrimmedBody(QORPersistentBody* iOffset, const Borders& iBorders) {
  const double resolution = GetFactory()->GetResolution(), farthest = GetFarthest(iOffset, iBorders);
  QORPersistentBody* grown = iOffset;
  if (farthest > resolution) grown = Grow(iOffset, iBorders, 1.5 * farthest);  // corners of the border lie farther out
  if (!grown) QORFail(QORMultipleSkinOffsetRelimit, GetFactory(), iOffset->GetBody()->GetEdges());
  QORListPtrQORBody wires, cutters, trimmed, pieces;
  for (const Border& border : iBorders) wires.Append(border.wire);
  cutters.Append(wires);
  const Scrap cuts{GetFactory(), CutSteps(grown, iBorders)};
  QORListPtrQORCell edges;
  grown->GetBody()->GetCells(1, edges);
  for (QORBody* cut : cuts.bodies)  // a step that ends there already needs none
    if (!LiesOn(edges, cut->GetEdges()[1], 10 * resolution)) cutters.Append(cut);
  wires.Append(cuts.bodies);
  trimmed.Append(grown->GetBody());
  const std::unique_ptr<QORTrimMulti> trim(QORCreateTrimMultiShellByWires(GetFactory(), Data(), cutters, trimmed));
  trim->Run();
  if (!trim->GetResult()) {  // nothing is cut
    if (grown == iOffset) return iOffset;
    QORFail(QORMultipleSkinOffsetRelimit, GetFactory(), iOffset->GetBody()->GetEdges());
  }
  GetFactory()->Remove(trim->GetResult());
  QORListPtrQORPieceToKeep marks, kept;
  QORListPtrQORVUXJournal journals;
  trim->GetPieces(1, pieces, marks, journals);
  const Enclosed isEnclosed(pieces, wires, 10 * resolution);
  QORListPtrQORCell steps;
  for (QORFace* step : FindSteps(grown)) steps.Append(step);
  for (int i = 1; i <= pieces.Size(); i++)  // a step round a skin inside another one is no hole
    if (isEnclosed(i - 1) || (isEnclosed.IsInHole(i - 1) && EndsAtSteps(pieces[i], steps, 10 * resolution)))
      kept.Append(marks[i]);
  for (QORVUXJournal* journal : journals) delete journal;
  for (QORBody* piece : pieces) GetFactory()->Remove(piece);
  // Pieces that were handed out one by one would not share all their borders, so what is kept is cut anew.
  const std::unique_ptr<QORTrimMulti> last(QORCreateTrimMultiShellByWires(GetFactory(), Data(), cutters, trimmed));
  last->SetTrimMode(true);
  if (kept.Size()) last->SetPiecesToKeep(kept);  // else the wires enclose nothing, and the largest piece stays
  QORPersistentBody* const result = RunStep(*last, grown);
  if (!result) QORFail(QORMultipleSkinOffsetRelimit, GetFactory(), iOffset->GetBody()->GetEdges());
  return result;
}
