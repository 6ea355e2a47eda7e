#include "Lines/OffsetCouples.h"

#include <cmath>
#include <vector>

#include "Geometry/Surfaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoFilletFindOffsetCouples, QORAutoBaseFaceCoupleSet);

using Couples = QORAutoFilletFindOffsetCouples;

static const QORCylinder* CylinderOf(QORFace* iFace) { return dynamic_cast<const QORCylinder*>(iFace->GetSurface()); }
static QORMathAxis AxisOf(QORFace* iFace) {
  QORMathAxis axis;
  CylinderOf(iFace)->GetAxis(axis);
  return axis;
}

bool Couples::AreOffsetCandidates(const Side& iOne, const Side& iOther) {
  if (!CylinderOf(iOne.face) || !CylinderOf(iOther.face))
    return !CylinderOf(iOne.face) && !CylinderOf(iOther.face) && iOne.normal.IsParallel(iOther.normal);
  const QORMathAxis one = AxisOf(iOne.face), other = AxisOf(iOther.face);
  const QORMathVector between = other.GetOrigin() - one.GetOrigin();
  return one.GetK().IsParallel(other.GetK()) &&
         (between ^ one.GetK()).Norm() < 1e-6 * CylinderOf(iOne.face)->GetRadius();
}

bool Couples::IsNormalOutward(const Side& iRound) {
  return (iRound.point - AxisOf(iRound.face).GetOrigin()) * iRound.normal > 0;  // the normal is square to the axis
}

double Couples::ComputeOffset(const Side& iFrom, const Side& iTo, int& oSense) {
  if (!CylinderOf(iFrom.face)) {
    oSense = iFrom.normal * iTo.normal > 0 ? 1 : -1;
    return (iTo.point - iFrom.point) * iFrom.normal;
  }
  oSense = IsNormalOutward(iFrom) == IsNormalOutward(iTo) ? 1 : -1;
  const double further = CylinderOf(iTo.face)->GetRadius() - CylinderOf(iFrom.face)->GetRadius();
  return IsNormalOutward(iFrom) ? further : -further;
}

void Couples::Run(QORShell* iShell) {
  QORListPtrQORCell cells;
  QORVUXCheck(iShell)->GetCells(2, cells);
  std::vector<Side> sides;
  for (QORCell* cell : cells) {
    Side side{cell->CastToFace(), {}, {}};
    QORSurParam inside;
    if (!CylinderOf(side.face) && !dynamic_cast<QORPlane*>(side.face->GetSurface())) continue;
    side.face->GetInnerParam(inside);
    side.face->GetSurface()->EvalPoint(inside, side.point);
    QORTopTools::EvalNormalOnShell(side.face, side.normal, &inside, iShell);
    sides.push_back(side);
  }
  const double resolution = GetOracle()->Tolerance().GetResolution();
  QORListPtrQORFace faces;
  QORRawCollint numbers;
  int count = 0;
  for (size_t i = 0; i < sides.size(); i++)
    for (size_t k = i + 1; k < sides.size(); k++) {
      if (!AreOffsetCandidates(sides[i], sides[k])) continue;
      int sense = 0;
      const double offset = ComputeOffset(sides[i], sides[k], sense);
      const double radius = offset > 0 ? _convex : _concave;
      if (sense > 0 || std::abs(2 * radius - std::abs(offset)) > resolution) continue;
      count++;
      faces.Append(sides[i].face), numbers.Append(count);
      faces.Append(sides[k].face), numbers.Append(-count);
    }
  SetFaces(faces, numbers);
}
