#pragma once
#include <unordered_map>

#include "QORWallThicknessMeasure.h"

/// Which faces touch each other, by their numbers in the support set, and how: 0 smooth, 1 sharp and convex, -1
/// concave.
class QORWallThicknessSupportGraph {
 public:
  void Connect(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB, int iValue);  // the first time counts
  const int* FindContact(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) const;  // null: none

 private:
  std::unordered_map<uint64_t, int> _contacts;  // by both numbers
};

/// The faces of a volume, how they touch each other, and one body for each smooth component of them.
class QORExport QORWallThicknessFrontierSupportSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessFrontierSupportSet);

 public:
  /// The caller deletes it; the component bodies go with it.
  static QORWallThicknessFrontierSupportSet* New(QORTopOracle* iOracle, const QORWallThicknessCells& iCells,
                                                 const QORListPtrQORShell& iShells);
  ~QORWallThicknessFrontierSupportSet() override;

  const QORWallThicknessFaceList& GetFaces() const { return _faces; }
  const QORListPtrQORBody& GetComponentBodies() const { return _bodies; }
  bool AreNeighbours(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) const;
  /// They touch, and not along a sharp convex edge.
  bool IsFrontierBetween(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) const;
  /// They touch along a sharp convex edge.
  bool IsSharpBetween(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) const;
  /// The wall ends in a sharp edge where it was measured, which is what limits it there. The sag is that of the mesh.
  bool IsInCorner(const QORWallThicknessMeasureList& iMeasures, double iSag) const;

 private:
  QORWallThicknessFrontierSupportSet(QORTopOracle* iOracle, const QORWallThicknessCells& iCells)
      : QOROracleObject(iOracle), _cells(iCells) {}
  void GatherFaces(const QORListPtrQORShell& iShells);
  void GatherContacts(const QORListPtrQORShell& iShells);
  void MakeComponents(const QORListPtrQORShell& iShells);
  void MakeBody(const QORWallThicknessFaceList& iFaces);

  const QORWallThicknessCells& _cells;
  QORWallThicknessFaceList _faces;
  QORWallThicknessSupportGraph _graph;
  QORListPtrQORBody _bodies;
};
