#pragma once
// What lies on a skin, and how high.
//
// A layer lies at the sum of the plies beneath it. Where they are higher than beside them they count in full, and what
// they have more fades out over a zone on the lower side, along a cubic that is level at both ends (Heights::At).
// A layer that lies higher than another one by a distance on all faces does so in all zones, too, also where these
// overlap.
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "Meshes/SkinMesh.h"
#include "QORMLORecords.h"
#include "Topology/CellTables.h"
#include "Topology/Objects.h"

class QORTopOperator;

namespace layers {

using Faces = std::set<const QORCell*>;  // to look up only: the order is that of addresses

/// What a face carries, in its order along the oriented normal.
struct Stack {
  QORFace* face = nullptr;
  std::vector<int> ids;
  std::vector<double> offsets;  // of each one from that before it, away from the base
  int base = 0;                 // counts from 0; −1 or the size when the face itself carries none
  bool isBaseErased = false;

  int Find(int iID) const;  // −1: not there
  bool Carries(int iID) const;
  double HeightOf(int iPosition) const;
};

/// What lies higher on some faces than beside them: one ply, several that end together, or what a thick one has more
/// than a thin one. Of one thickness all over.
struct Ply {
  double thickness;
  Faces faces;
  double zone;                 // how far it fades out
  std::vector<QOREdge*> ends;  // smooth edges and slight bends at which it does
  Faces slopes;                // lower ones that are reached from there without a sharp edge
};

/// How many times as large as it was recorded an operator replays its model: lengths that stand in no record, such as
/// presets and steps, grow by it. Otherwise 1.
double GetModelSize(const QORTopOperator* iOperator);

class Laminate {
 public:
  /// How a layer comes from one height to another where the skin bends slightly.
  enum AtSlightBends {
    RunDown,  // over a zone, as on a plane
    Crease    // where both heights meet, which may be far away, but leaves all faces at one height
  };

  /// The records as callers give them. Those that do not fit raise an error at their faces. iModelSize: see
  /// GetModelSize. iZone: how far plies fade out where they end; below 0, as the pilot says.
  Laminate(QORBody* iSkin, const std::vector<QORMLOLayerInfoForMLR>& iLayers,
           const std::vector<QORMLOFaceLayeringInfo>& iFaces, const std::vector<QORMLOLayerConnection>& iConnections,
           double iModelSize = 1, double iZone = -1, AtSlightBends iAtSlightBends = RunDown);

  QORBody* GetSkin() const { return _skin; }
  const std::vector<QORMLOLayerInfoForMLR>& GetLayers() const { return _layers; }
  const Stack* StackOn(const QORCell* iFace) const;  // null: it carries nothing
  double ThicknessOf(int iID) const;
  bool IsIndependent(int iID) const;
  bool HasSlightBends() const { return !_slightBends.empty(); }  // between stacks that differ
  QORListPtrQORCell FacesOf(int iID) const;                      // in the order of the skin

  /// What a layer lies on, from the skin up.
  std::vector<Ply> PliesTo(int iID) const;
  double ThinnestTo(int iID) const;  // of the single ones; infinite when there is none

  /// Where a layer has to end at a sharp edge: how high the plies across it are that came before. False: nothing stands
  /// in its way. iTowards tells on which side of the other face the layer lies.
  bool HeightInTheWay(int iID, const QORCell* iFace, const QORCell* iAcross, double iTowards, double& oHeight) const;
  /// Whether layers that come later cross a ridge so low that this one is in their way.
  bool IsRunOver(int iID, const QORCell* iAcross) const;

  /// Layers that go on in this one across an edge, or in which it goes on.
  bool AreConnected(int iOne, int iOther) const;
  /// Those, and two that both go on in a third one.
  bool MayMeet(int iOne, int iOther) const;
  /// In which layer it goes on across an edge, as a place in the stack there; -1: none. Two layers that go on in a
  /// third one at an end of the edge go on in each other.
  int FindNext(int iID, QOREdge* iEdge, QORFace* iFace, QORFace* iAcross, bool* oIsOverThird = nullptr) const;

 private:
  using Thicknesses = std::map<int, std::map<const QORCell*, double>>;  // by layer and face

  void CheckLayers() const;
  Thicknesses Beneath(int iID) const;  // and its own
  Stack StackFrom(const QORMLOFaceLayeringInfo& iFace) const;
  int PositionIn(const Stack& iStack, int iID) const;
  std::map<const QORCell*, double> HeightsOf(int iID) const;
  double HeightOverPassing(int iID, const Stack& iOwn, const Stack& iAcross) const;
  double FindHighestStep() const;

  QORBody* _skin;
  std::vector<QORMLOLayerInfoForMLR> _layers;
  std::vector<QORMLOLayerConnection> _connections;
  double _modelSize, _zone, _highestStep = 0;  // by which a layer runs down at a smooth edge
  const AtSlightBends _atSlightBends;
  std::map<const QORCell*, Stack> _stacks;
  std::set<const QORCell*> _bends;        // edges at which no layer runs down
  std::set<const QORCell*> _slightBends;  // between stacks that differ
};

/// The heights of one layer over its skin.
class Heights {
 public:
  /// What all layers of a laminate share: the mesh of the skin, and how far places are from where plies end.
  class Ground {
   public:
    Ground(QORBody* iSkin, double iFinest);  // the least length that counts
    const QORSkinMesh& GetMesh() const { return _mesh; }
    /// On large curved skins the other one may lie farther off than the lowest layer. This one is made when it is asked
    /// for.
    const QORSkinMesh& GetFineMesh();
    const QORSkinMesh& GetMeshFor(double iSag) { return _sag <= iSag ? _mesh : GetFineMesh(); }
    double GetFineSag() const { return 0.05 * _finest; }
    double GetFinest() const { return _finest; }
    const QORSkinReach& GetReach(const std::vector<QOREdge*>& iEdges, double iMost);

   private:
    QORBody* const _skin;
    const double _finest, _sag;
    QORSkinMesh _mesh;
    std::unique_ptr<QORSkinMesh> _fineMesh;
    std::mutex _mutex;
    std::map<std::pair<std::vector<unsigned>, double>, std::unique_ptr<QORSkinReach>> _reaches;
  };

  Heights(std::vector<Ply> iPlies, Ground& ioGround) : _plies(std::move(iPlies)), _ground(ioGround) {}
  const std::vector<Ply>& GetPlies() const { return _plies; }
  double On(const QORCell* iFace) const;                              // without zones
  double At(const QORMathPoint& iPlace, const QORCell* iFace) const;  // the face on which the place lies

 private:
  std::vector<Ply> _plies;
  Ground& _ground;
};

/// What the mesh of the skin has to tell apart: places in the narrowest zone, and the lowest layer from the skin.
double FinestDetail(const Laminate& iLaminate);

/// What must be kept clear of at sharp edges: faces that do not carry the layer move along with it, as high as what
/// lies on them, and their images are left out.
using Neighbours = std::map<const QORCell*, double>;
Neighbours FindNeighbours(const Laminate& iLaminate, int iID, const QORListPtrQORCell& iOwn, const Heights& iHeights);

/// The faces on both sides of an edge; none at a border.
QORListPtrQORFace PairAt(QORBody* iBody, QORCell* iEdge);
bool IsSmooth(QOREdge* iEdge, const QORListPtrQORFace& iPair);
inline QORListPtrQORCell CellsOf(QORBody* iBody, int iDimension) {
  QORListPtrQORCell cells;
  iBody->GetCells(iDimension, cells);
  return cells;
}
inline QORListPtrQORCell CellsOf(QORCell* iCell, int iDimension) {
  QORListPtrQORCell cells;
  iCell->GetCells(iDimension, cells);
  return cells;
}

}  // namespace layers
