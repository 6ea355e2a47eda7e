// The walls of the part: which pairings belong together.
#include <numeric>

#include "Ground/Context.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

namespace {

/// Which faces go on smoothly into each other; each goes on into itself.
class SmoothNeighbours {
 public:
  SmoothNeighbours(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody) {
    iContext->_TopoUtil.KeepSharpness(iBody);
    for (QOREdge* edge : iBody->GetEdges()) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(iBody, faces);
      if (faces.Size() != 2 || QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(iContext, edge, iBody) != 2) continue;
      _neighbours[faces[1]].push_back(faces[2]), _neighbours[faces[2]].push_back(faces[1]);
    }
  }
  bool AreFacesSmoothlyConnected(QORCell* iOne, QORCell* iOther) const {
    if (iOne == iOther) return true;
    const std::vector<QORCell*>& around = Of(iOne);
    return std::find(around.begin(), around.end(), iOther) != around.end();
  }
  const std::vector<QORCell*>& Of(QORCell* iFace) const {
    static const std::vector<QORCell*> none;
    const auto found = _neighbours.find(iFace);
    return found == _neighbours.end() ? none : found->second;
  }

 private:
  std::map<QORCell*, std::vector<QORCell*>, QORCellLess> _neighbours;
};

/// Sets that grow together; each is known by its lowest member.
class Sets {
 public:
  explicit Sets(int iCount) : _parents(iCount) { std::iota(_parents.begin(), _parents.end(), 0); }
  int Find(int i) {
    while (_parents[i] != i) i = _parents[i] = _parents[_parents[i]];
    return i;
  }
  void Unite(int iOne, int iOther) {
    const int one = Find(iOne), other = Find(iOther);
    _parents[std::max(one, other)] = std::min(one, other);
  }

 private:
  std::vector<int> _parents;
};

/// Changes the sides of a pairing.
void Turn(QORAutoMidSurfacePairing* ioPairing) {
  QORListPtrQORFace first;
  first.Append(ioPairing->_Face2);
  QORListPtrQORAutoMidSurfacePairing one;
  one.Append(ioPairing);
  QORAutoMidSurfacePairing::OrientPairings(first, one);
}

/// Turns the pairings of a wall so that all first faces lie on one side: from one to the next over smooth edges.
void Orient(const QORListPtrQORAutoMidSurfacePairing& ioPairings, const SmoothNeighbours& iSmooth) {
  QORListPtrQORAutoMidSurfacePairing done, left = ioPairings;
  done.Append(left[1]);
  left.RemovePosition(1);
  for (int i = 1; i <= done.Size(); i++) {
    const QORAutoMidSurfacePairing* const from = done[i];
    for (int k = left.Size(); k >= 1; k--) {
      QORAutoMidSurfacePairing* const to = left[k];
      const bool straight = iSmooth.AreFacesSmoothlyConnected(from->_Face1, to->_Face1) &&
                            iSmooth.AreFacesSmoothlyConnected(from->_Face2, to->_Face2);
      const bool crossed = iSmooth.AreFacesSmoothlyConnected(from->_Face1, to->_Face2) &&
                           iSmooth.AreFacesSmoothlyConnected(from->_Face2, to->_Face1);
      if (!straight && !crossed) continue;
      if (!straight) Turn(to);
      done.Append(to);
      left.RemovePosition(k);
    }
  }
}

/// Adds the pairings of a wall to one that has a face in common with it, with their sides in its order.
void TakeIn(QORAutoMidSurfaceFacesGroup& ioGroup, QORAutoMidSurfaceFacesGroup& iOther) {
  QORListPtrQORAutoMidSurfacePairing pairings;
  iOther.GetPairings(pairings);
  const auto isShared = [&](int iSide, int iOtherSide) {
    QORListPtrQORFace own, others, common;
    ioGroup.GetSmoothFaces(iSide, own), iOther.GetSmoothFaces(iOtherSide, others);
    QORListPtrQORFace::Intersection(own, others, common);
    return common.Size() > 0;
  };
  if (!isShared(1, 1) && !isShared(2, 2))
    for (QORAutoMidSurfacePairing* pairing : pairings) Turn(pairing);
  ioGroup.AddPairing(pairings);
  ioGroup.ComputeDistances();
}

/// Walls that share a side and are kinked only a little on the other, as on parts that were drawn in pieces, are one.
void MergeConnectedFaceGroups(QORListPtrQORAutoMidSurfaceFacesGroup& ioGroups) {
  for (int i = 1; i <= ioGroups.Size(); i++)
    for (int k = i + 1; k <= ioGroups.Size(); k++) {
      QORAutoMidSurfaceFacesGroup* const next = ioGroups[k];
      if (!ioGroups[i]->CanBeMergedWith(next)) continue;
      TakeIn(*ioGroups[i], *next);
      ioGroups.RemovePosition(k);
      delete next;
      k = i;  // what is larger now may reach others
    }
}

/// The positions of the pairings of each face.
std::map<QORCell*, std::vector<int>, QORCellLess> BuildFaceToPairingsTable(
    const QORListPtrQORAutoMidSurfacePairing& iPairings) {
  std::map<QORCell*, std::vector<int>, QORCellLess> table;
  for (int i = 1; i <= iPairings.Size(); i++)
    for (const int side : {1, 2}) table[iPairings[i]->GetFace(side)].push_back(i);
  return table;
}

/// A wall goes on where both its sides do: one face may pass below a rib that parts the other side.
std::map<int, QORListPtrQORAutoMidSurfacePairing> GroupFacesBySmoothZones(
    const QORListPtrQORAutoMidSurfacePairing& iPairings, const SmoothNeighbours& iSmooth) {
  std::map<QORCell*, std::vector<int>, QORCellLess> ofFace = BuildFaceToPairingsTable(iPairings);
  Sets sets(iPairings.Size() + 1);
  for (int i = 1; i <= iPairings.Size(); i++) {
    std::vector<QORCell*> around = iSmooth.Of(iPairings[i]->_Face1);
    around.push_back(iPairings[i]->_Face1);
    for (QORCell* face : around)
      for (const int k : ofFace[face])
        if (iSmooth.AreFacesSmoothlyConnected(iPairings[i]->_Face2, iPairings[k]->GetOppositeFace(face->CastToFace())))
          sets.Unite(i, k);
  }
  std::map<int, QORListPtrQORAutoMidSurfacePairing> walls;
  for (int i = 1; i <= iPairings.Size(); i++) walls[sets.Find(i)].Append(iPairings[i]);
  return walls;
}

}  // namespace

long QORAutoMidSurfaceFacesGroup::CreateByPropagation(QORkyvAutoMidSurfaceContext* iContext, const Pairings& iPairings,
                                                      QORListPtrQORAutoMidSurfaceFacesGroup& ioGroups) {
  const SmoothNeighbours smooth(iContext, iContext->GetInputBody());
  for (const auto& [number, wall] : GroupFacesBySmoothZones(iPairings, smooth)) {
    Orient(wall, smooth);
    QORAutoMidSurfaceFacesGroup* group = nullptr;
    const long result = CreateFacesGroup(iContext, wall, Pairings(), group);
    if (group) ioGroups.Append(group);
    if (FAILED(result)) return result;
  }
  MergeConnectedFaceGroups(ioGroups);
  return S_OK;
}
