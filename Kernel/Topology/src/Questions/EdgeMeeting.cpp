#include "Questions/EdgeMeeting.h"

#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>
#include <cmath>

#include "Maths/Exactness.h"
#include "Model/Access.h"
#include "Topology/OcctBridge.h"

QOREdgeMeeting::Side::Side(QOREdge* iEdge, QORFace* iFace, short iSide, short iOrientation)
    : _inward(iSide * iFace->GetOrientation()), _oriented(iOrientation * iFace->GetOrientation()) {
  TopoDS_Edge edge = TopoDS::Edge(QOROcctBridge::ToOcct(iEdge));
  edge.Orientation(_inward * QORTopoAccess::CurveOrientation(iEdge) > 0 ? TopAbs_FORWARD : TopAbs_REVERSED);
  TopoDS_Face face = TopoDS::Face(QOROcctBridge::ToOcct(iFace));
  if (QORIsFaceted(face)) {
    _facets = QORFacetBorder(edge, face);
    return;
  }
  _surface = BRep_Tool::Surface(face);
  if (const auto plane =
          Handle(Geom_Plane)::DownCast(_surface)) {  // to project the edge takes longer than all the rest
    const gp_Ax3& frame = plane->Position();
    _normal = frame.XDirection().Crossed(frame.YDirection());
    return;
  }
  double first, last;
  _curve = BRep_Tool::CurveOnSurface(edge, face, first, last);
}

bool QOREdgeMeeting::Side::Evaluate(double iParam, const gp_Vec& iTangent, gp_Vec& oNormal, gp_Vec& oInto) const {
  if (gp_XYZ normal; _facets.GetNormal(iParam, normal)) {
    oNormal = normal;
  } else if (_normal) {
    oNormal = *_normal;
  } else {
    if (_curve.IsNull()) return false;
    gp_Pnt2d place = _curve->Value(iParam);
    gp_Pnt point;
    gp_Vec alongU, alongV;
    _surface->D1(place.X(), place.Y(), point, alongU, alongV);
    oNormal = alongU.Crossed(alongV);
    if (oNormal.Magnitude() < 1e-12 * (alongU.SquareMagnitude() + alongV.SquareMagnitude())) return false;
    oNormal.Normalize();
  }
  oInto = oNormal.Crossed(iTangent) * _inward;  // the loop has the face on its left
  oNormal *= _oriented;
  return true;
}

QOREdgeMeeting::QOREdgeMeeting(QOREdge* iEdge, QORFace* iFace1, QORFace* iFace2, QORShell* iShell, int iSense)
    : _edge(TopoDS::Edge(QOROcctBridge::ToOcct(iEdge))), _sense(QORTopoAccess::CurveOrientation(iEdge)) {
  short sides[] = {iEdge->GetSide(iFace1), iEdge->GetSide(iFace2)}, orientations[] = {1, 1};
  if (sides[0] == 2) sides[0] = 1, sides[1] = -1;  // one face that meets itself
  if (iSense) {
    orientations[0] = short(iSense * sides[0]);
    orientations[1] = short(-iSense * sides[1]);
  }
  QORShell* shell = iSense ? nullptr : iShell ? iShell : QORTopoAccess::CommonShell(iFace1, iFace2);
  // In a shell neighbours run round their edge in opposite senses; single faces are taken as if they stood in one.
  if (!iSense &&
      (!shell || shell->GetOrientation(iFace1, orientations[0]) || shell->GetOrientation(iFace2, orientations[1]))) {
    bool agree = sides[0] == -sides[1], firstRules = iFace1->GetPersistentTag() < iFace2->GetPersistentTag();
    orientations[0] = firstRules || agree ? 1 : -1;
    orientations[1] = !firstRules || agree ? 1 : -1;
  }
  _faces.emplace_back(iEdge, iFace1, sides[0], orientations[0]);
  _faces.emplace_back(iEdge, iFace2, sides[1], orientations[1]);
}

QORMeeting QOREdgeMeeting::At(double iParam) const {
  gp_Pnt point;
  gp_Vec tangent, normals[2], into[2];
  _edge.D1(iParam, point, tangent);
  if (tangent.Magnitude() < QORNoDirection) return {};
  tangent *= _sense / tangent.Magnitude();
  for (int i : {0, 1})
    if (!_faces[i].Evaluate(iParam, tangent, normals[i], into[i])) return {};
  QORMeeting meeting;
  meeting.isKnown = true;
  meeting.angle = std::atan2(normals[0].Crossed(normals[1]).Magnitude(), normals[0].Dot(normals[1]));
  // Round faces turn from facet to facet, also across an edge at which the faces that they stand for go on smoothly.
  if (meeting.angle <= 1.1 * std::max(_faces[0].GetTurn(iParam), _faces[1].GetTurn(iParam))) meeting.angle = 0;
  // The normals point into the matter: at a convex edge each face runs to where the other one's normal points.
  double side = normals[0].Dot(into[1]) + normals[1].Dot(into[0]);
  meeting.convexity = std::abs(side) < 1e-9 ? 0 : side > 0 ? 1 : -1;
  return meeting;
}
