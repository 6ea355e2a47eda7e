#include "Walls/DraftUtilities.h"

#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Tolerance.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

bool QORAutoDraftUtilities::FindInnerPoint(QORFace* iFace, QORMathPoint& oPoint) {
  QORSurParam inside;
  if (iFace->GetInnerParam(inside) < 0) return false;
  iFace->GetSurface()->EvalPoint(inside, oPoint);
  return true;
}

QORMathVector QORAutoDraftUtilities::ComputeOrientedFaceNormal(QORFace* iFace, QOREdge* iEdge,
                                                               const QORCrvParam& iPlace, QORShell* iShell) {
  QORPCurve* const border = iEdge->GetPCurve(iFace);
  QORCrvParam along;
  QORSurParam place;
  QORMathVector inward;
  if (!border || iEdge->ConvertParam(iPlace, border, along) < 0 || !border->EvalUV(along, place) ||
      QORTopTools::EvalNormalOnShell(iFace, inward, &place, iShell) < 0)
    return {};
  return -inward;
}

std::vector<double> QORAutoDraftUtilities::HeightsOver(QORBody* iBody, const QORMathPoint& iPoint,
                                                       const QORMathDirection& iDirection) {
  QORGeoFactory* const factory = iBody->GetFactory();
  QORBody* const start = QORCreateVertex(factory, QORTopData(), iPoint);
  const std::unique_ptr<QORTopOperator> project(QORCreateTopProject(factory, QORTopData(), start, iBody, &iDirection));
  QORTry([&] { project->Run(); });
  QORListPtrQORCell feet;
  if (project->GetResult()) project->GetResult()->GetCells(0, feet);
  std::vector<double> heights;
  for (QORCell* cell : feet) {
    QORMathPoint foot;
    cell->CastToVertex()->GetMathPoint(foot);
    heights.push_back((iPoint - foot) * iDirection);
  }
  if (project->GetResult()) factory->Remove(project->GetResult(), 1);
  factory->Remove(start, 1);
  return heights;
}

QORListPtrQORFace QORAutoDraftUtilities::FindSmoothBeside(QORFace* iFace, QORBody* iSolid,
                                                          const std::function<bool(QORFace*)>& iCounts) {
  QORListPtrQOREdge edges;
  QORListPtrQORFace beside;
  QORTopTools::GetAllEdges(iFace, edges);
  for (QOREdge* edge : edges) {
    QORFace* const other = iFace->GetNeighbour(edge, iSolid);
    if (!other || other == iFace || !iCounts(other)) continue;
    if (!QORIsSharp(edge, iFace, other, QORSmoothAngle, QORTopTools::GetShell(iSolid, iFace)))
      beside.AppendUnique(other);
  }
  return beside;
}
