#include "QORAutoFilletPolyhedron.h"

#include <algorithm>
#include <map>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/SkinMesh.h"
#include "Meshes/Tessellation.h"

namespace {

using Triangle = QORTriangleTree::Triangle;

std::array<QORMathPoint, 3> CornersOf(const Triangle& iTriangle) { return {iTriangle.a, iTriangle.b, iTriangle.c}; }

bool HaveCornerInCommon(const Triangle& iOne, const Triangle& iOther) {
  for (const QORMathPoint& one : CornersOf(iOne))
    for (const QORMathPoint& other : CornersOf(iOther))
      if (one.DistanceTo(other) < 1e-9) return true;
  return false;
}

/// Whether a side of the one goes through the other, its ends farther than a length on either side.
bool HasSideThrough(const Triangle& iOne, const Triangle& iOther, double iLeast) {
  const QORMathVector normal = (iOther.b - iOther.a) ^ (iOther.c - iOther.a);
  const double size = normal.Norm();
  if (size == 0) return false;
  const std::array<QORMathPoint, 3> corners = CornersOf(iOne), border = CornersOf(iOther);
  double heights[3];
  for (int i = 0; i < 3; i++) heights[i] = (corners[i] - iOther.a) * normal / size;
  for (int i = 0; i < 3; i++) {
    const int k = (i + 1) % 3;
    if (std::max(heights[i], heights[k]) < iLeast || std::min(heights[i], heights[k]) > -iLeast) continue;
    const QORMathPoint on = corners[i] + (corners[k] - corners[i]) * (heights[i] / (heights[i] - heights[k]));
    bool isInside = true;
    for (int side = 0; side < 3; side++)
      isInside &= ((border[(side + 1) % 3] - border[side]) ^ (on - border[side])) * normal >= 0;
    if (isInside) return true;
  }
  return false;
}

bool HasCornerNear(const Triangle& iOne, const Triangle& iOther, double iReach) {
  return std::ranges::any_of(CornersOf(iOne), [&](const QORMathPoint& corner) {
    return QORTriangleTree::GetClosest(iOther, corner).DistanceTo(corner) < iReach;
  });
}

}  // namespace

QORAutoFilletPolyhedron::QORAutoFilletPolyhedron(QORBody* iBody, double iSag, double iAngle) {
  QORGeoFactory* const factory = iBody->GetFactory();
  QORCldPolygon* const mesh = QORGeoFactoryProtected(factory).CreateCldPolygon();
  const QORTessSettings settings(iSag, 0, iAngle, 0, 0, 0, "");
  TesselateInCl(iBody, settings, mesh, 1, 0, 0, nullptr, "");
  for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
    QORMathPoint places[3];
    mesh->GetTriangle(t, corners);
    for (int i : {0, 1, 2}) mesh->GetPosition(corners[i], places[i]);
    const std::unique_ptr<QORCldAttribute> record(mesh->GetTriangleAttribute(t));
    double u, v;
    AddTriangle(places[0], places[1], places[2], {record->GetFace(u, v)});
  }
  factory->Remove(mesh, 1);
}

QORAutoFilletPolyhedron::QORAutoFilletPolyhedron(QORBody* iBody, const std::vector<QORMathBox>& iWhere, double iSag,
                                                 double iAngle) {
  if (!iBody || iBody->GetFaces().Size() == 0) return;
  for (const QORSkinTriangle& one : QORFindSkinTriangles(iBody, iSag, iAngle, iWhere))
    AddTriangle(one.a, one.b, one.c, {one.face});
}

std::vector<FaceMeeting> FindMeetings(QORBody* iBody, const QORListPtrQORCell& iFaces, double iSag) {
  const double reach = 2 * iSag;  // that of both
  std::vector<QORMathBox> where;
  for (QORCell* cell : iFaces) {
    QORMathBox box;
    cell->GetBox(box);
    const QORMathVector more(reach, reach, reach);
    where.emplace_back(box.GetLow() - more, box.GetHigh() + more);
  }
  const QORAutoFilletPolyhedron facets(iBody, where, iSag);
  const QORAutoFilletPolyhedronInRegularGrid grid(facets);
  if (!grid.GetTree()) return {};
  std::unordered_map<QORFace*, std::unordered_set<QORFace*>> neighbours;  // of the given faces
  for (QORCell* cell : iFaces) {
    QORListPtrQORFace around;
    cell->CastToFace()->GetNeighbours(iBody, around);
    neighbours[cell->CastToFace()].insert(around.begin(), around.end());  // some have none
  }
  std::vector<FaceMeeting> meetings;
  std::map<std::pair<QORFace*, QORFace*>, size_t> known;  // places in these
  for (size_t i = 0; i < facets.triangles.size(); i++) {
    const Triangle& one = facets.triangles[i];
    QORFace* const face = facets.attributes[i].face;
    const auto around = neighbours.find(face);
    if (around == neighbours.end()) continue;
    double low[3], high[3];
    for (int k = 0; k < 3; k++) {
      const auto [least, most] = std::minmax({one.a[k], one.b[k], one.c[k]});
      low[k] = least - reach, high[k] = most + reach;
    }
    grid.GetTree()->ForEachInBox({low[0], low[1], low[2]}, {high[0], high[1], high[2]}, [&](const Triangle& other) {
      QORFace* const second = grid.GetAttribute(other.number).face;
      if (second == face) return;
      const auto [place, isNew] = known.try_emplace(std::minmax({face, second}), meetings.size());
      if (isNew) meetings.push_back({{face, second}, FaceMeeting::Apart});
      FaceMeeting::Kind& kind = meetings[place->second].kind;
      if (kind == FaceMeeting::Crossing || HaveCornerInCommon(one, other)) return;
      if (HasSideThrough(one, other, iSag) || HasSideThrough(other, one, iSag))
        kind = FaceMeeting::Crossing;
      else if (!around->second.count(second) && (HasCornerNear(one, other, reach) || HasCornerNear(other, one, reach)))
        kind = FaceMeeting::Near;
    });
  }
  std::erase_if(meetings, [](const FaceMeeting& one) { return one.kind == FaceMeeting::Apart; });
  return meetings;
}
