#include "Walls/DraftShell.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Maths/Constants.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Walls/DraftUtilities.h"

namespace {

constexpr double kCeiling = -.7;  // of a slope; chamfers of 45 degrees below a wall are ceilings

/// Faces in groups, joined across their edges.
class Groups {
 public:
  Groups(QORBody* iSolid, const QORListPtrQORFace& iFaces) {
    for (QORFace* face : iFaces) _leaders[face] = face;
    for (QORFace* face : iFaces) {
      QORListPtrQORFace neighbours;
      face->GetNeighbours(iSolid, neighbours);
      for (QORFace* other : neighbours)
        if (_leaders.count(other)) _leaders[Of(other)] = Of(face);
    }
  }
  QORFace* Of(QORFace* iFace) {  // the leader; null for other faces
    const auto found = _leaders.find(iFace);
    if (found == _leaders.end()) return nullptr;
    QORFace* leader = found->second;
    while (_leaders[leader] != leader) leader = _leaders[leader];
    return leader;
  }

 private:
  std::map<QORFace*, QORFace*, QORCellLess> _leaders;
};

/// Of its voids, or of its outside.
QORListPtrQORFace FacesOf(QORBody* iSolid, bool iAreInVoids) {
  QORListPtrQORDomain shells;
  iSolid->GetDomains(shells, 2, 3);
  QORListPtrQORFace faces;
  for (QORDomain* shell : shells) {
    QORListPtrQORCell cells;
    if ((shell->GetLocation() == -1) == iAreInVoids) shell->GetCells(2, cells);
    for (QORCell* cell : cells) faces.Append(cell->CastToFace());
  }
  return faces;
}

}  // namespace

QORAutoDraftShell::QORAutoDraftShell(QORBody* iSolid, const QORMathDirection& iPulling, double iDegrees)
    : _solid(iSolid), _pulling(iPulling), _sine(std::sin(iDegrees * QORPI / 180)), _voids(FindVoids(iSolid)) {
  ComputeMoldabilities(FacesOf(iSolid, false));
}

QORListPtrQORFace QORAutoDraftShell::FindVoids(QORBody* iSolid) { return FacesOf(iSolid, true); }

void QORAutoDraftShell::ComputeMoldabilities(const QORListPtrQORFace& iFaces) {
  const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(_solid, iFaces, _pulling);
  for (int i = 1; i <= iFaces.Size(); i++) _slopes[iFaces[i]] = slopes[i - 1];
  JoinHalves();
  for (QORFace* face : iFaces) {
    const QORFaceSlopes& slope = _slopes[face];
    if (slope.HasDraft(_sine)) _drafted.Append(face);
    if (!slope.IsSteep(_sine)) continue;
    if (slope.IsWall(_sine))
      _walls.Append(face);
    else if (slope.least > kCeiling)
      _leaning.Append(face);
  }
}

/// Closed faces have been cut in two. Under a tilted pull one half of a round wall may be steep all over and the other
/// one in part only: the steep half gets the sides of both.
void QORAutoDraftShell::JoinHalves() {
  const auto stands = [](const QORFaceSlopes& slope) { return slope.least > kCeiling && slope.most < -kCeiling; };
  for (auto& [face, own] : _slopes) {
    if (!own.IsSteep(_sine) || !stands(own) || dynamic_cast<QORPlane*>(face->GetSurface())) continue;
    QORListPtrQORFace beside;
    face->GetNeighbours(_solid, beside);
    for (QORFace* other : beside) {
      const auto half = _slopes.find(other);
      if (half == _slopes.end() || other->GetSurface() != face->GetSurface() || !stands(half->second)) continue;
      if (half->second.IsSteep(_sine) || half->second.IsInclined(_sine)) continue;
      own.least = std::min(own.least, half->second.least), own.most = std::max(own.most, half->second.most);
    }
  }
}

QORAutoDraftMoldability QORAutoDraftShell::ComputeFaceMoldability(QORFace* iFace) const {
  const auto found = _slopes.find(iFace);
  if (found == _slopes.end()) return QORMoldabilityUndefined;
  if (found->second.IsInclined(_sine)) return QORMoldable;
  return found->second.IsSteep(_sine) ? QORNotMoldable : QORPartlyMoldable;
}

bool QORAutoDraftShell::FacesDown(QORFace* iFace) const {
  const auto found = _slopes.find(iFace);
  // Half a cylinder that faces aside looks up as much as down, and carries what stands on it.
  return found != _slopes.end() && found->second.least + found->second.most < -QORFaceSlopes::kSame && !IsWall(iFace);
}

QORListPtrQORFace QORAutoDraftShell::GetPartlyMoldable() const {
  QORListPtrQORFace faces;
  for (const auto& [face, slope] : _slopes)
    if (ComputeFaceMoldability(face) == QORPartlyMoldable) faces.Append(face);
  return faces;
}

QORListPtrQORFace QORAutoDraftShell::GetFacingDown() const {
  QORListPtrQORFace faces;
  for (const auto& [face, slope] : _slopes)
    if (FacesDown(face)) faces.Append(face);
  return faces;
}

QORListPtrQORFace QORAutoDraftShell::PropagateFaces(QORListPtrQORFace iWalls) const {
  const auto isWall = [&](QORFace* face) { return IsWall(face) || _leaning.Locate(face) > 0; };
  for (int i = 1; i <= iWalls.Size(); i++)
    if (isWall(iWalls[i]))
      for (QORFace* beside : QORAutoDraftUtilities::FindSmoothBeside(iWalls[i], _solid, isWall))
        iWalls.AppendUnique(beside);
  return iWalls;
}

/// Whoever looks up from the front of a wall meets a face that faces down first.
QORListPtrQORFace QORAutoDraftShell::FindMaybeCovered(const QORListPtrQORFace& iWalls) const {
  constexpr double kAside = .01;  // of the part: how far in front of a wall anybody looks
  const QORMathAxis frame(QORMathPoint(), _pulling);
  const auto boxOf = [&](auto* bounded) {  // its third side runs along the pull
    QORMathBox box, along;
    if (bounded->GetBox(box) < 0) return along;
    for (int corner = 0; corner < 8; corner++) {
      const auto end = [&](int axis) { return (corner >> axis & 1 ? box.GetHigh() : box.GetLow())[axis]; };
      const QORMathVector place(end(0), end(1), end(2));
      along.AddPoint({place * frame.GetI(), place * frame.GetJ(), place * frame.GetK()});
    }
    return along;
  };
  std::vector<QORMathBox> ceilings;
  for (const auto& [face, slope] : _slopes)
    if (slope.least < -QORFaceSlopes::kSame) ceilings.push_back(boxOf(face));
  const double aside = kAside * boxOf(_solid).GetDiagonal(), above = 10 * _solid->GetFactory()->GetResolution();
  QORListPtrQORFace covered;
  for (QORFace* wall : iWalls) {
    const QORMathBox box = boxOf(wall);
    // In front of one that hangs over a little the way up leans with it.
    const double lean = std::max(0., -_slopes.at(wall).least);
    if (std::ranges::any_of(ceilings, [&](const QORMathBox& ceiling) {
          if (box.IsEmpty() || ceiling.IsEmpty()) return true;
          const QORMathPoint low = box.GetLow(), high = box.GetHigh(), from = ceiling.GetLow(), to = ceiling.GetHigh();
          const double room = aside + 2 * lean * (to[2] - low[2]);
          return to[2] > low[2] + above && from[0] < high[0] + room && to[0] > low[0] - room &&
                 from[1] < high[1] + room && to[1] > low[1] - room;
        }))
      covered.Append(wall);
  }
  return covered;
}

/// The edges above the middle of a wall. Those at its middle, as round the end of a lying cylinder, carry it as well.
std::set<QOREdge*> QORAutoDraftShell::FindTopEdges(const QORListPtrQOREdge& iEdges) const {
  std::map<QOREdge*, double> heights;
  for (QOREdge* edge : iEdges)
    if (QORMathPoint place; QORTopTools::EvalMiddle(edge, place) >= 0)
      heights[edge] = (place - QORMathPoint()) * _pulling;
  std::set<QOREdge*> top;
  if (heights.empty()) return top;
  const auto [low, high] = std::ranges::minmax(std::views::values(heights));
  const double middle = (low + high) / 2 + _solid->GetFactory()->GetResolution();
  for (const auto& [edge, height] : heights)
    if (height > middle) top.insert(edge);
  return top;
}

QORListPtrQORFace QORAutoDraftShell::FindHanging() const {
  // Walls that are inclined enough stand on their ground like others.
  QORListPtrQORFace up, standing = _walls;
  standing.Append(_leaning);
  for (const auto& [face, slope] : _slopes)
    if (!IsWall(face) && !FacesDown(face)) (slope.most < -kCeiling ? standing : up).Append(face);
  Groups grounds(_solid, up), walls(_solid, standing);
  struct Ends {
    std::set<QORFace*, QORCellLess> above, below;  // the grounds from which its walls hang, and on which they stand
  };
  std::map<QORFace*, Ends, QORCellLess> ends;
  std::set<QORFace*, QORCellLess> stoodOn;
  for (QORFace* wall : standing) {
    QORListPtrQOREdge edges;
    QORTopTools::GetAllEdges(wall, edges);
    const std::set<QOREdge*> top = FindTopEdges(edges);
    for (QOREdge* edge : edges) {
      QORFace* const ground = grounds.Of(wall->GetNeighbour(edge, _solid));
      if (!ground) continue;
      const bool stands = !top.contains(edge);
      (stands ? ends[walls.Of(wall)].below : ends[walls.Of(wall)].above).insert(ground);
      if (stands) stoodOn.insert(ground);
    }
  }
  QORListPtrQORFace hanging;
  for (QORFace* wall : standing) {
    const Ends& end = ends[walls.Of(wall)];
    if (!end.below.empty() || end.above.empty() || ComputeFaceMoldability(wall) == QORMoldable) continue;
    if (std::all_of(end.above.begin(), end.above.end(), [&](QORFace* ground) { return stoodOn.count(ground) > 0; }))
      hanging.Append(wall);
  }
  if (!hanging.Size()) return hanging;
  QORListPtrQORFace others = standing;
  others.Remove(hanging);
  // A label on the lid of a box does not make the lid its parting.
  constexpr double kSame = 1e-6;  // of an area: last digits do not tell which is larger
  if (QORMeasureArea(hanging) > (1 + kSame) * QORMeasureArea(others)) return {};
  // Where other walls go down as far the mold reaches there anyway, as into a bore below its counterbore. Walls that
  // hang from one ground go together.
  double reach = QORMathInfinite;
  for (QORFace* wall : others) reach = std::min(reach, FootOf(wall));
  std::set<QORFace*, QORCellLess> partings;
  for (QORFace* wall : hanging)
    if (FootOf(wall) < reach - _solid->GetFactory()->GetResolution())
      partings.insert(ends[walls.Of(wall)].above.begin(), ends[walls.Of(wall)].above.end());
  for (QORFace* wall : QORListPtrQORFace(hanging))
    if (std::ranges::none_of(ends[walls.Of(wall)].above, [&](QORFace* ground) { return partings.contains(ground); }))
      hanging.RemoveValue(wall);
  return hanging;
}

double QORAutoDraftShell::FootOf(QORFace* iWall) const {
  QORListPtrQORCell corners;
  iWall->GetCells(0, corners);
  double foot = QORMathInfinite;
  for (QORCell* corner : corners)
    if (QORMathPoint place; corner->CastToVertex()->GetMathPoint(place) >= 0)
      foot = std::min(foot, (place - QORMathPoint()) * _pulling);
  return foot;
}
