#include "Lines/OffsetCouples.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Surfaces.h"
#include "Operators/FilletResolution.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoFilletFindOffsetCouples, QORAutoBaseFaceCoupleSet);

using Couples = QORAutoFilletFindOffsetCouples;

bool Couples::AreOffsetCandidates(const Side& iOne, const Side& iOther) {
  if (!iOne.cylinder || !iOther.cylinder)
    return !iOne.cylinder && !iOther.cylinder && iOne.normal.IsParallel(iOther.normal);
  const QORMathVector between = iOther.axis.GetOrigin() - iOne.axis.GetOrigin();
  return iOne.axis.GetK().IsParallel(iOther.axis.GetK()) &&
         (between ^ iOne.axis.GetK()).Norm() < 1e-6 * iOne.cylinder->GetRadius();
}

bool Couples::IsNormalOutward(const Side& iRound) {
  return (iRound.point - iRound.axis.GetOrigin()) * iRound.normal > 0;  // the normal is square to the axis
}

double Couples::ComputeOffset(const Side& iFrom, const Side& iTo, int& oSense) {
  if (!iFrom.cylinder) {
    oSense = iFrom.normal * iTo.normal > 0 ? 1 : -1;
    return (iTo.point - iFrom.point) * iFrom.normal;
  }
  oSense = IsNormalOutward(iFrom) == IsNormalOutward(iTo) ? 1 : -1;
  const double further = iTo.cylinder->GetRadius() - iFrom.cylinder->GetRadius();
  return IsNormalOutward(iFrom) ? further : -further;
}

std::vector<Couples::Side> Couples::FindSides(QORShell* iShell) const {
  QORListPtrQORCell cells;
  QORVUXCheck(iShell)->GetCells(2, cells);
  std::vector<Side> sides;
  for (QORCell* cell : cells) {
    Side side;
    side.faces = {cell->CastToFace()};
    QORFace* const face = side.faces.front();
    side.cylinder = dynamic_cast<const QORCylinder*>(face->GetSurface());
    if (side.cylinder)
      side.cylinder->GetAxis(side.axis);
    else if (!dynamic_cast<const QORPlane*>(face->GetSurface()))
      continue;
    QORSurParam inside;
    face->GetInnerParam(inside);
    face->GetSurface()->EvalPoint(inside, side.point);
    QORTopTools::EvalNormalOnShell(face, side.normal, &inside, iShell);
    const auto known = std::find_if(sides.begin(), sides.end(), [&](const Side& iKnown) {
      int sense = 0;
      return AreOffsetCandidates(iKnown, side) &&
             std::abs(ComputeOffset(iKnown, side, sense)) <= QORFilletResolution() && sense > 0;
    });
    if (known == sides.end())
      sides.push_back(side);
    else
      known->faces.push_back(face);
  }
  return sides;
}

void Couples::Run(QORShell* iShell) {
  const std::vector<Side> sides = FindSides(iShell);
  const double resolution = QORFilletResolution();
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
      for (QORFace* face : sides[i].faces) faces.Append(face), numbers.Append(count);
      for (QORFace* face : sides[k].faces) faces.Append(face), numbers.Append(-count);
    }
  SetFaces(faces, numbers);
}
