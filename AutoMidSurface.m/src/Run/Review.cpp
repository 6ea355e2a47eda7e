// What is missing in the middle of a part.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "AutoMidSurface/Graph.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/GeoUtil.h"
#include "Ground/TopoUtil.h"
#include "Ground/WarningUtil.h"
#include "Mend/OpUtil.h"
#include "Meshes/SkinMesh.h"
#include "QORAutoMidSurfaceMessages.h"
#include "Run/Operation.h"
#include "Topology/Attributes.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"
#include "Zones/MinimalZone.h"

using Operation = QORAutoMidSurfaceOpeImpl;

namespace {

/// How much of a wall has a middle in the result, be it its own or that of another wall: one no farther away than half
/// the thickness there. Asked below the side that has more of the other one opposite.
class Coverage {
 public:
  Coverage(const QORSkinMesh& iSkin, const QORSkinMesh& iMiddle) : _skin(iSkin), _middle(iMiddle) {
    for (const QORSkinMesh::Triangle& triangle : iSkin.GetTriangles()) _ofFace[triangle.face].push_back(&triangle);
  }
  double GetShare(QORAutoMidSurfacePairing& iPairing) const {
    constexpr double kWide = 8;     // area over thickness²: what is smaller may hang on a middle that lies beside it
    constexpr double kSkin = 0.95;  // of the depth: on the very skin lies the middle of something thicker
    const double thickness = iPairing.GetAverageDistance();
    const bool isWide = iPairing.ComputeAbsoluteWeight() > kWide * thickness * thickness;
    const double most = isWide ? kSkin * thickness / 2 : thickness;
    const double seen[] = {iPairing._Side1FacingRatio, iPairing._Side2FacingRatio};
    const auto triangles = _ofFace.find(seen[0] > seen[1] ? iPairing._Face1 : iPairing._Face2);
    if (triangles == _ofFace.end()) return 1;
    double all = 0, covered = 0;
    for (const QORSkinMesh::Triangle* triangle : triangles->second) {
      const QORMathPoint& corner = _skin.GetPoints()[triangle->corners[0]];
      const QORMathVector one = _skin.GetPoints()[triangle->corners[1]] - corner;
      const QORMathVector other = _skin.GetPoints()[triangle->corners[2]] - corner;
      const double area = (one ^ other).Norm(), depth = thickness / 2;
      all += area;
      if (IsCovered(corner + (one + other) / 3 - QORMathDirection(one ^ other) * depth, most)) covered += area;
    }
    // What lies opposite something else counts as covered.
    return all > 0 ? covered / all + 1 - std::max(seen[0], seen[1]) : 1;
  }

 private:
  bool IsCovered(const QORMathPoint& iPoint, double iMost) const {
    QORSkinMesh::Near near;
    return _middle.GetNearest(iPoint, near, iMost) &&
           near.distance <= QORAutoMidSurfaceOpUtil::GetThickness(_middle.GetTriangles()[near.triangle].face) / 2;
  }
  const QORSkinMesh &_skin, &_middle;
  std::map<QORFace*, std::vector<const QORSkinMesh::Triangle*>, QORCellLess> _ofFace;
};

/// Faces of which most, and more than an area, lies farther from the middle than so. Just as far is not farther, and
/// just half is not most, whatever the last digits say: so lies the end of a plate that overlaps another one by twice
/// its thickness.
QORListPtrQORFace FindFarFaces(const QORSkinMesh& iSkin, const QORSkinMesh& iMiddle, const QORListPtrQORFace& iAmong,
                               double iReach, double iLeast) {
  struct Area {
    double far = 0, near = 0;
  };
  std::map<QORFace*, Area, QORCellLess> areas;
  for (QORFace* face : iAmong) areas[face] = {};
  constexpr double kHair = 1.001;
  for (const QORSkinMesh::Triangle& triangle : iSkin.GetTriangles()) {
    const auto own = areas.find(triangle.face);
    if (own == areas.end()) continue;
    const QORMathPoint& corner = iSkin.GetPoints()[triangle.corners[0]];
    const QORMathVector one = iSkin.GetPoints()[triangle.corners[1]] - corner;
    const QORMathVector other = iSkin.GetPoints()[triangle.corners[2]] - corner;
    QORSkinMesh::Near near;
    const bool isNear = iMiddle.GetNearest(corner + (one + other) / 3, near, kHair * iReach);
    (isNear ? own->second.near : own->second.far) += (one ^ other).Norm() / 2;
  }
  QORListPtrQORFace found;
  for (const auto& [face, area] : areas)
    if (area.far > std::max(kHair * area.near, iLeast)) found.Append(face);
  return found;
}

}  // namespace

long Operation::RunTrickyEdgeDetection(QORPersistentBody* iResult) {
  QORListPtrQOREdge open;
  if (iResult && iResult->GetBody())
    QORAutoMidSurfaceOpUtil::ComputeTrickyEdges(_Context.get(), iResult->GetBody(), _WallsOfPart->GetSkin(), open);
  return SetTrickyEdges(open);
}

// Where next to nothing of the part is walls, they leave open what is the block between them. A fill may leave a slit
// beside it, which the next round closes; each has fewer edges left.
long Operation::RunRemoveHolesPostTreatment(QORPersistentBody*& ioResult) {
  if (_WallsOfPart->HasFewWalls()) return S_OK;
  long code = S_OK;
  for (int before = _TrickyEdges.Size() + 1; code == S_OK && _TrickyEdges.Size() && _TrickyEdges.Size() < before;) {
    before = _TrickyEdges.Size();
    QORPersistentBody* closed = nullptr;
    code = QORAutoMidSurfaceOpUtil::RemoveHoles(_Context.get(), ioResult, _TrickyEdges, _WallsOfPart->GetSkin(),
                                                std::max(_MaxThickness, _RealMaxThickness), closed);
    if (code != S_OK) break;
    ReplaceResult(ioResult, closed);
    TreatMissingAttributes(ioResult);
    RunTrickyEdgeDetection(ioResult);
  }
  return code;
}

void Operation::Review(QORBody* iResult) {
  const double reach = _MaxThickness > 0 ? std::min(_MaxThickness, _RealMaxThickness) : _RealMaxThickness;
  const QORSkinMesh& skin = GetSkinOfMiddle(iResult);
  const QORListPtrQORFace named = WarnOfMissingWalls(skin);
  WarnOfLumps(skin, reach, named);
  if (GetBuildOnlyMinimalZones()) return;
  WarnOfPieces(iResult);
  if (_Twice.Size()) QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceNotMerged, _Twice);
}

// What another middle already stands for is no wall of its own: a strip between a pocket and the rim of its plate.
QORListPtrQORFace Operation::WarnOfMissingWalls(const QORSkinMesh& iMiddle) {
  QORListPtrQORFace named;
  constexpr double kEnough = 0.85;
  const Coverage coverage(_WallsOfPart->GetSkin(), iMiddle);
  struct Share {
    double area = 0, covered = 0;
  };
  std::map<QORAutoMidSurfaceFacesGroup*, Share> shares;
  for (const QORTopMiddle::Wall& wall : _Walls) {
    QORAutoMidSurfacePairing* const pairing = GetPairingOfWall(wall.pair);
    if (!pairing) continue;
    const double share = coverage.GetShare(*pairing), area = pairing->ComputeAbsoluteWeight();
    const bool isEnough = share > kEnough;
    if (isEnough && wall.faces.empty()) {
      pairing->_TrustLevel = 0;  // what it stands for, others do
      if (_Context->_Debug.IsDebugPairingsActive()) {
        QORListPtrQORFace sides;
        sides.Append(pairing->_Face1), sides.Append(pairing->_Face2);
        const std::string name = "PARASITE_PAIR#" + std::to_string(pairing->GetNumber());
        _Context->_Debug.CreateDebugBody(sides, name.c_str(), nullptr, QORAutoMidSurfaceDebug::Red);
      }
      continue;
    }
    Share& whole = shares[pairing->_FacesGroup];
    whole.area += area, whole.covered += isEnough ? area : area * share;
    if (isEnough) continue;
    QORListPtrQORFace faces;
    faces.Append(pairing->_Face1), faces.Append(pairing->_Face2);
    QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceWallLeftOut, faces);
    named.AppendUnique(faces);
  }
  for (const auto& [group, share] : shares)
    if (share.area > 0) _Covered[group] = std::clamp(share.covered / share.area, 0.0, 1.0);
  return named;
}

// After junctions are found: these are looked for round all that faces each other.
void Operation::SettleZones() {
  using Element = QORkyvAutoMidSurfaceAlgoElt;
  if (!GetPersistentResultBody()) return;
  if (!_Context->GetChain(Element::MinimalZoneChain)->GetNumberOfElements()) BuildMinimalZones();
  for (auto* group : _Context->GetElements<QORAutoMidSurfaceFacesGroup>(Element::FacesGroupChain)) {
    group->CleanBorderPairings();
    if (const auto share = _Covered.find(group); share != _Covered.end()) group->SetReconnectionRatio(share->second);
  }
  UpdateMZPercReconnection();
}

// Zones of what turned out to be no wall of its own go.
void Operation::UpdateMZPercReconnection() {
  std::vector<QORAutoMidSurfaceMinimalZoneAlgoElt*> none;
  QORVUXOutput* const out = _Context->_Debug.IsDebugActive() ? &QORVUXOutput::GetOut() : nullptr;
  if (out) *out << "\nJunctionSolver detailed success rate :\n";
  for (auto* zone :
       _Context->GetElements<QORAutoMidSurfaceMinimalZoneAlgoElt>(QORkyvAutoMidSurfaceAlgoElt::MinimalZoneChain)) {
    const QORAutoMidSurfaceArc* const arc = zone->_pMinimalZone->GetPairArc();
    const auto share = _Covered.find(arc->GetFacesGroup());
    if (arc->IsParasite()) {
      none.push_back(zone);
    } else if (share != _Covered.end()) {
      zone->_pMinimalZone->SetPercReconnection(share->second);
      if (out)
        *out << QORkyvObjName(share->first) << " \t(MinimalZone#" << zone->_pMinimalZone->GetMinimalZoneNumber()
             << ") \t" << std::floor(share->second * 10000 + 0.5) / 100 << "%\n";
    }
  }
  if (out) *out << "\n";
  for (QORAutoMidSurfaceMinimalZoneAlgoElt* zone : none) delete zone;
}

// Skin that lies farther from the middle than walls are thick belongs to matter that no wall stands for: a ridge, a
// boss, a block. Roundings and the feet of ribs lie nearer. So do thin webs that were not taken for walls: these have
// places between their sides that no middle is near.
void Operation::WarnOfLumps(const QORSkinMesh& iMiddle, double iReach, const QORListPtrQORFace& iNamed) {
  QORListPtrQORFace candidates = GetInputBody()->GetFaces(), rims = _LateralFaces, paired, small;
  QORAutoMidSurfacePairing::GetFaces(_Pairings, paired, 3);
  candidates.Remove(paired), rims.Remove(paired);
  candidates.Remove(rims);
  // What bounds a small wall somewhere may be the top of a block all the same.
  constexpr double kRim = 1.5;  // squares of the reach
  const QORSkinMesh& skin = _WallsOfPart->GetSkin();
  QORListPtrQORFace lumps = FindFarFaces(skin, iMiddle, candidates, iReach, 0);
  lumps.AppendUnique(FindFarFaces(skin, iMiddle, rims, iReach, kRim * iReach * iReach));
  FindBareFaces(iMiddle, iNamed, lumps, small);
  lumps.Remove(iNamed);
  QORListPtrListPOfQORFace groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(GetInputBody(), lumps, groups);
  for (QORListPtrQORFace* group : groups) {
    QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceWallLeftOut, *group);
    delete group;
  }
  small.Remove(lumps);
  if (small.Size()) QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceWallLeftOut, small);
}

// Faces that have another one opposite but no middle between. A spot beside a wall or the stroke of a letter does not
// make a whole result a partial one, unless such places add up to a share of all walls that counts. But where walls are
// missing anyway none of them goes unnamed. They are told together.
void Operation::FindBareFaces(const QORSkinMesh& iMiddle, const QORListPtrQORFace& iNamed, QORListPtrQORFace& ioWalls,
                              QORListPtrQORFace& oSmall) {
  struct Area {
    double own = 0, squares = 0;                       // squares: of the thickness there
    std::map<QORFace*, double, QORCellLess> opposite;  // the same by what lies behind
  };
  std::map<QORFace*, Area, QORCellLess> bare;
  std::map<QORFace*, double, QORCellLess> spots;  // squares that lack anything
  // Only a limit that was asked for tells that thicker walls are not wanted.
  const bool isLimited = _MaxThickness > 0 && !_AutoMaxThickness;
  for (const QORTopMiddle::Bare& place : _Bare) {
    QORSkinMesh::Near near;
    const bool isTooThick = isLimited && place.thickness > _MaxThickness + GetFactory()->GetResolution();
    if (isTooThick || iMiddle.GetNearest(place.middle, near, place.thickness / 2)) continue;
    spots[place.face] += place.area / (place.thickness * place.thickness);
    if (!place.isInWall) continue;
    bare[place.face].own += place.area;
    bare[place.face].squares += place.area / (place.thickness * place.thickness);
    bare[place.face].opposite[place.opposite] += place.area;
  }
  double all = 0, together = 0;
  std::map<QORFace*, double, QORCellLess> walls;  // area of each face that is the side of one
  for (QORAutoMidSurfacePairing* pairing : _Pairings)
    for (const auto& [face, ratio] :
         {std::pair{pairing->_Face1, pairing->_Side1FacingRatio}, {pairing->_Face2, pairing->_Side2FacingRatio}}) {
      const double area = ratio * _Context->_TopoUtil.ComputeFaceArea(face);
      walls[face] += area, all += area;
    }
  // A wall is wider than thick both ways: what fills no more than a square of its thickness, and half of that for the
  // triangles at its border, is a pillar or a spot.
  constexpr double kLeastSquares = 1.5;
  constexpr double kLeastShare = 0.1;   // of a face: places read beside a rim add up to less
  constexpr double kLeastOfAll = 0.01;  // of all walls: as much may lack in a middle that counts as whole
  // Strokes of letters are raised by no more than a third of their wall, and bare about as far along.
  const double letter = _AverageThickness * _AverageThickness / 9;
  for (const auto& [face, area] : bare) {
    if (iNamed.Locate(face)) continue;
    const auto known = walls.find(face);
    const bool isSide = known != walls.end();
    const double whole = isSide ? area.own + known->second : _Context->_TopoUtil.ComputeFaceArea(face);
    const bool isSpot = area.own <= kLeastShare * whole;
    if (isSpot && isSide) continue;
    if (!isSpot && area.squares > kLeastSquares && area.own > letter) {
      ioWalls.AppendUnique(face);
      for (const auto& [opposite, share] : area.opposite)  // only a spot of that may look back
        if (share > kLeastShare * area.own) ioWalls.AppendUnique(opposite);
    } else
      oSmall.Append(face), together += area.own;
  }
  constexpr double kSpot = 0.2;  // squares: less is the end of a place beside
  if (iNamed.Size() || ioWalls.Size()) {
    for (const auto& [face, squares] : spots)
      if (squares > kSpot && !iNamed.Locate(face)) oSmall.AppendUnique(face);
  } else if (together < kLeastOfAll * all) {
    oSmall.RemoveAll();
  }
}

// Walls alone tell nothing of a block between them. Of what is walls all over, corners and bosses take the rest.
double Operation::GetHeldShare() {
  constexpr double kSheet = 0.9;  // share of the volume between walls
  if (GetStatus() != AutoMidSurface_PARTIAL || _WallsOfPart->GetExplained() >= kSheet) return 1;
  double held = 0, all = 0;
  for (const QORFace* face : GetResult()->GetFaces())
    held +=
        _Context->_TopoUtil.ComputeFaceArea(const_cast<QORFace*>(face)) * QORAutoMidSurfaceOpUtil::GetThickness(face);
  const QORSkinMesh& skin = _WallsOfPart->GetSkin();
  const QORMathPoint& origin = skin.GetPoints()[0];
  for (const QORSkinMesh::Triangle& triangle : skin.GetTriangles()) {
    const auto from = [&](int iCorner) { return skin.GetPoints()[triangle.corners[iCorner]] - origin; };
    all += (from(0) ^ from(1)) * from(2) / 6;
  }
  return all > 0 ? std::min(held / all, 1.0) : 1;
}

// Walls that hang together in the part should do so in its middle.
void Operation::WarnOfPieces(QORBody* iResult) {
  if (iResult->GetNbDomains() > GetInputBody()->GetNbDomains())
    QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceSeveralPieces, iResult->GetFaces());
}
