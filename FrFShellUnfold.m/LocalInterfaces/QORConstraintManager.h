#pragma once
#include <memory>
#include <unordered_set>
#include <vector>

#include "Base/Collection.h"
#include "Geometry/Laws.h"
#include "Maths/LinePlaneFrame.h"
#include "QORFlattener.h"
#include "SkinBorders.h"
#include "Topology/Body.h"
#include "UnfoldMesh.h"

/// Wires on a shell that must come to lie on given plane wires: edge to edge, in equal shares of their lengths, or as a
/// law says, from 0 to 1 along each. Two angles for each, start and end.
class QORUnfoldWireConstraints {
 public:
  /// Refuses pairs that do not match.
  void Set(QORGeoFactory* iFactory, const QORListPtrQORBody& iWires, const QORListPtrQORBody& iImages,
           const QORRawColldouble& iAngles, QORLaw* const* iLaws);
  QORListPtrQORBody _Wires, _Images;
  QORRawColldouble _Angles;
  std::vector<QORLaw*> _Laws;  // one for each wire, or none at all
};

/// A vertex of the mesh, and where it has to go.
struct QORConstrainedPointParams {
  int vertex;
  QORMathPoint point;
};
class QORConstrainedPointSet {
 public:
  void Add(int iVertex, const QORMathPoint& iPoint) {  // what was said of a vertex first counts
    if (_known.insert(iVertex).second) _all.push_back({iVertex, iPoint});
  }
  bool Holds(int iVertex) const { return _known.count(iVertex) > 0; }
  const std::vector<QORConstrainedPointParams>& GetAll() const { return _all; }

 private:
  std::vector<QORConstrainedPointParams> _all;
  std::unordered_set<int> _known;
};

/// Turns wires, edges and vertices that are to come to given places into places of mesh vertices in one plane.
class QORConstraintManager {
 public:
  QORConstraintManager(QORGeoFactory* iFactory, const SkinBorders& iBorders) : _Factory(iFactory), _borders(iBorders) {}
  void SetFixingPlane(const QORMathPlane& iPlane) { _FixingPlane = std::make_unique<QORMathPlane>(iPlane); }
  const QORMathPlane* GetFixingPlane() const { return _FixingPlane.get(); }

  void ComputeWireConstraints(const UnfoldMesh& iMesh, QORBody* iSkin, const QORUnfoldWireConstraints& iWires);
  /// They stay where they are. Two angles for each, or none at all.
  void ConstrainCells(const UnfoldMesh& iMesh, const QORListPtrQORCell& iEdges, const QORRawColldouble& iAngles);
  int ApplyToFlattener(QORFlattener& ioFlattener);  // 0 = accepted
  /// Where the flat border goes on from the end of a constraint at another angle than the one wished for, it is turned
  /// by what is missing, ever less up to the middle of its edge. True: these places are constrained now, too.
  bool TurnBorders(QORFlattener& ioFlattener, const UnfoldMesh& iMesh);

 private:
  QORGeoFactory* _Factory;
  const SkinBorders& _borders;
  std::unique_ptr<QORMathPlane> _FixingPlane;
  struct End {
    int vertex;
    double angle;  // between the constraint and the border beyond, inside the flat shape
  };
  QORConstrainedPointSet _targets;
  std::vector<End> _ends;
  QORListPtrQOREdge _constrained;  // where a failure is shown

  void FindConstrainingParamsForOneWire(const UnfoldMesh& iMesh, QORBody* iSkin, QORBody* iWire, QORBody* iImage,
                                        QORLaw* iLaw);
  void ComputeFixingPlane(const UnfoldMesh& iMesh);
  double CompareSides(const QORMathDirection& iNormal) const;
  void AddEnd(const UnfoldMesh& iMesh, QORVertex* iVertex, double iAngle);
  std::vector<int> GetBorderBeyond(const UnfoldMesh& iMesh, const std::vector<int>& iLoop, size_t iEnd,
                                   size_t iStep) const;
  void TurnBorder(QORFlattener& iFlattener, int iEnd, const std::vector<int>& iBeyond, double iAngle,
                  std::vector<QORConstrainedPointParams>& ioTurned) const;
};
