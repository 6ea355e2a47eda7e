#include "Zones/SupportEdge.h"

#include "AutoDraft/Moldability.h"
#include "Geometry/Curves.h"
#include "Maths/Tolerance.h"
#include "Topology/Objects.h"
#include "Walls/DraftUtilities.h"

std::optional<QORMathVector> WallSlope::ComputeDraftNormal(const QORMathVector& iTangent) const {
  const QORMathVector level = iTangent - up * (iTangent * up);
  const double sine = std::sin(angle);
  if (level.Norm() <= sine) return {};
  const double back = -sine * (iTangent * pulling) / level.Norm();
  const QORMathDirection along(level);
  return pulling * sine + along * back + (up ^ along) * std::sqrt(std::max(0., 1 - sine * sine - back * back));
}

const QORAutoDraftPolyLineSupportEdge* QORAutoDraftPolyLineSupportEdge::GetSupportEdgeOfEdge(QOREdge* iEdge,
                                                                                             double iParameter) {
  const auto* const attribute = static_cast<QOREdgeAutoDraftAttr*>(iEdge->GetAttribute(&QOREdgeAutoDraftAttr::_UAID));
  const QORAutoDraftPolyLineSupportEdge* found = attribute ? attribute->GetSupportEdge() : nullptr;
  while (found && (iParameter - found->from) * (iParameter - found->to) > 0) found = found->next;
  return found;
}

QORMathPoint QORAutoDraftPolyLineSupportEdge::PointAt(double iShare) const {
  QORMathPoint point;
  edge->GetCurve()->EvalPoint(QORCrvParam(std::lerp(from, to, iShare)), point);
  return point;
}

QORMathVector QORAutoDraftPolyLineSupportEdge::ComputeTangentAtPoint(double iShare) const {
  QORMathVector tangent;
  edge->GetCurve()->EvalTangent(QORCrvParam(std::lerp(from, to, iShare)), tangent);
  return to > from ? tangent : -tangent;
}

QORMathVector QORAutoDraftPolyLineSupportEdge::NormalAt(QORFace* iFace, double iShare) const {
  return QORAutoDraftUtilities::ComputeOrientedFaceNormal(iFace, edge, QORCrvParam(std::lerp(from, to, iShare)), shell);
}

double QORAutoDraftPolyLineSupportEdge::CurvatureAt(double iShare, const QORMathVector& iPulling) const {
  constexpr double kStep = .02;
  const double first = iShare * (1 - kStep), last = first + kStep;
  const auto level = [&](const QORMathVector& way) { return way - iPulling * (way * iPulling); };
  const double length = level(PointAt(last) - PointAt(first)).Norm();
  const QORMathDirection before(level(ComputeTangentAtPoint(first))), after(level(ComputeTangentAtPoint(last)));
  return length > 0 ? (after ^ before) * iPulling / length : 0;
}

bool QORAutoDraftPolyLineSupportEdge::GoesOnIn(const QORAutoDraftPolyLineSupportEdge& iNext) const {
  if (kind != iNext.kind || isFromBelow != iNext.isFromBelow) return false;
  if (kind == Landing) return true;
  if (kind != Reflect) return ComputeTangentAtPoint(1).GetAngleTo(iNext.ComputeTangentAtPoint(0)) < QORSmoothAngle;
  return ground == iNext.ground || NormalAt(ground, 1).GetAngleTo(iNext.NormalAt(iNext.ground, 0)) < QORSmoothAngle;
}
