/*
 * Compares the two bodies of a pair: their numbers of faces, the edges that neighbouring faces
 * share, and the surfaces of two faces. Edges are matched by count first, then by sharpness and
 * kind of curve.
 */
#include "BodyPair.h"

#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/SurfaceMaking.h"
#include "Topology/Objects.h"

namespace {

bool IsStraight(QOREdge* iEdge) {
  QORCrvLimits limits;
  QORMathLine line;
  iEdge->GetLimits(limits);
  return iEdge->GetCurve()->GetLine(limits, line);
}

/// Of splines the type says nothing: other systems write lines and circles so, too.
bool AreAlike(QOREdge* iEdge1, QOREdge* iEdge2) {
  constexpr unsigned kSpline = 0x3600003;
  QORCurve *const curve1 = iEdge1->GetCurve()->GetReferenceCurve(), *const curve2 =
                                                                        iEdge2->GetCurve()->GetReferenceCurve();
  if (curve1->IsSameTypeAs(curve2)) return true;
  // A straight spline thus matches a line but not a circle. Two different types without a spline
  // never match.
  return (curve1->GetType() == kSpline || curve2->GetType() == kSpline) && IsStraight(iEdge1) == IsStraight(iEdge2);
}

}  // namespace

int BodyPair::CountFaces(QORBodySide iSide) const {
  int vertices, edges, faces, volumes;
  _bodies[iSide]->GetNbCells(vertices, edges, faces, volumes);
  return faces;
}

// The first two faces lie on iSide, the others on the opposite side, iOther1 standing for iFace1
// and iOther2 for iFace2.
bool BodyPair::IsCommonEdgeMatching(QORBodySide iSide, QORFace* iFace1, QORFace* iFace2, QORFace* iOther1,
                                    QORFace* iOther2) {
  const QORListPtrQOREdge edges = _looks[iSide].GetCommonEdges(iFace1, iFace2);
  const QORListPtrQOREdge others = _looks[QOROtherSide(iSide)].GetCommonEdges(iOther1, iOther2);
  if (!edges.Size() || edges.Size() != others.Size()) return false;
  // Several common edges are not paired one by one, so equal counts suffice: 2 and 2 match, 2 and
  // 1 do not.
  if (edges.Size() > 1) return true;
  QORTopSharpness sharpness, otherSharpness;
  edges[1]->GetSharpness(QORTopData(_configuration), iFace1, iFace2, sharpness);
  others[1]->GetSharpness(QORTopData(_configuration), iOther1, iOther2, otherSharpness);
  return sharpness.kind == otherSharpness.kind && sharpness.convexity == otherSharpness.convexity &&
         AreAlike(edges[1], others[1]);
}

bool BodyPair::AreGeometriesIdentical(QORFace* iFace1, QORFace* iFace2) const {
  if (iFace1->GetSurface() == iFace2->GetSurface()) return true;
  const std::unique_ptr<QORIdenticalSurSur> identity(
      QORCreateIdentical(iFace1->GetFactory(), _configuration, iFace1->GetSurface(), iFace2->GetSurface()));
  // Without an operator for these surfaces they count as different.
  return identity && identity->IsIdentical();
}
