/*
 * Finds out how a parting body meets a part, mostly by measuring how far points on edges are from
 * faces. CutsInTwo tries a real split and throws the pieces away. ComputeVerticesOnParting stores
 * where edges of the part lie on the parting, and must run before IsVertexOnParting can find
 * anything; as places are stored, a vertex of another body at the same place is found too.
 */
#include "QORAutoFilletParting.h"

#include <algorithm>
#include <array>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Measure.h"
#include "Operators/Split.h"
#include "Operators/SplitSets.h"
#include "Topology/Objects.h"

namespace {

/// Tells where edges lie on the skin of a body.
class Skin {
 public:
  explicit Skin(QORBody* iBody) : _body(iBody), _distance(iBody->GetFactory(), QORTopData(), FacesOf(iBody)) {}
  // Five points inside the edge must all lie within the resolution: with limits 0 and 10 these are
  // 5, 2.5, 7.5, 1 and 9. The ends are left out, so an edge that touches the skin just there
  // fails, and the first point that is off ends the measuring.
  bool Carries(QOREdge* iEdge) {
    QORCrvLimits limits;
    iEdge->GetLimits(limits);
    return std::ranges::all_of(std::array{0.5, 0.25, 0.75, 0.1, 0.9}, [&](double share) {
      QORCrvParam place;
      QORMathPoint point;
      place.SetParam(share, limits.GetLow(), limits.GetHigh());
      iEdge->GetCurve()->EvalPoint(place, point);
      _distance.SetPoint(point);
      _distance.Run();
      return _distance.GetDistance() <= _body->GetFactory()->GetResolution();
    });
  }

 private:
  static QORListPtrQORGeometry FacesOf(QORBody* iBody) {
    QORListPtrQORGeometry faces;
    for (QORFace* face : iBody->GetFaces()) faces.Append(face);
    return faces;
  }
  QORBody* _body;
  QORDistancePointBody _distance;
};

/// A skin holds nothing that the parting could close.
bool CutsSkin(QORBody* iSkin, QORBody* iParting) {
  const std::unique_ptr<QORTopOperator> split(
      QORCreateTopSplitShell(iSkin->GetFactory(), QORTopData(), iSkin, iParting, 1));
  (void)QORTry([&] { split->Run(); });
  QORBody* const half = split->GetResult();
  if (half) iSkin->GetFactory()->Remove(half, 1);
  // Used as a yes or no alone, since the body has been removed.
  return half;
}

}  // namespace

bool QORAutoFilletParting::CutsInTwo(QORBody* iPart) const {
  int lumps, shells, wires, points;
  GetNbDomainsPerDimension(iPart, lumps, shells, wires, points);
  if (lumps == 0) return CutsSkin(iPart, _body);
  QORBody *ahead[2] = {}, *behind[2] = {}, *between = nullptr;
  QORVUXJournalList* journal = nullptr;
  QORListPtrQOREdge cut;
  QORListPtrQORFace made;
  // A split that fails halfway may leave some pieces, so all start as null and each one that is
  // set is removed below, error or not.
  const auto error = QORTry([&] {
    QORAutoBaseSplitUtilities().AutoFilletPartingSplit(iPart, _body, ahead, behind, between, journal, cut, made);
  });
  bool cutsThrough = !error && ahead[0] && behind[0] && between;
  if (cutsThrough) {  // and does not end inside the part
    Skin skin(iPart);
    for (QOREdge* edge : between->GetEdges()) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(between, faces);
      // An edge with one face is on the border of the cut and must lie on the skin of the part;
      // elsewhere the parting would stop within the material.
      cutsThrough = cutsThrough && (faces.Size() > 1 || skin.Carries(edge));
    }
  }
  for (QORBody* piece : {ahead[0], ahead[1], behind[0], behind[1], between})
    if (piece) iPart->GetFactory()->Remove(piece, 1);
  delete journal;
  return cutsThrough;
}

std::vector<QOREdge*> QORAutoFilletParting::FindBetween(const std::vector<QOREdge*>& iEdges) const {
  Skin skin(_body);
  std::vector<QOREdge*> between;
  std::ranges::copy_if(iEdges, std::back_inserter(between), [&](QOREdge* edge) { return skin.Carries(edge); });
  return between;
}

void QORAutoFilletParting::ComputeVerticesOnParting(QORBody* iPart) {
  const QORListPtrQOREdge edges = iPart->GetEdges();
  _vertices.clear(), _contacts.clear();
  for (QOREdge* edge : FindBetween({edges.begin(), edges.end()}))
    for (QORVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) {
      // Neighbouring edges share a vertex, which is stored once.
      if (IsVertexOnParting(vertex)) continue;
      QORMathPoint place;
      vertex->GetMathPoint(place);
      _vertices.emplace_back(place);
      const std::vector<QOREdge*> beside = GetEdgesAtVertex(vertex, iPart);
      if (beside.size() == 2) _contacts.emplace_back(beside);
    }
}

bool QORAutoFilletParting::IsVertexOnParting(QORVertex* iVertex) const {
  QORMathPoint place;
  QORVUXCheck(iVertex)->GetMathPoint(place);
  const double resolution = _body->GetFactory()->GetResolution();
  return std::ranges::any_of(_vertices, [&](const auto& one) { return one.IsNear(place, resolution); });
}

std::vector<QOREdge*> QORAutoFilletParting::GetEdgesAtVertex(QORVertex* iVertex, QORBody* iPart) const {
  QORListPtrQORCell around;
  iVertex->GetBoundedCells(iPart, around);
  Skin skin(_body);
  std::vector<QOREdge*> edges;
  // A vertex bounds edges, hence the casts; those that run within the parting are left out.
  for (QORCell* cell : around)
    if (!skin.Carries(cell->CastToEdge())) edges.push_back(cell->CastToEdge());
  return edges;
}
