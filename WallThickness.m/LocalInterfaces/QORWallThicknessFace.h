#pragma once
// What an analysis knows of the faces, edges and vertices of a volume.
#include <memory>
#include <unordered_map>

#include "Persistence/Oracle.h"

/// A face that is analysed, in its shell.
class QORExport QORWallThicknessFace : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessFace);

 public:
  QORWallThicknessFace(QORTopOracle* iOracle, QORFace* iFace, QORShell* iShell);
  QORFace* GetFace() const { return _face; }
  QORShell* GetShell() const { return _shell; }
  short GetOrientation() const { return _orientation; }  // in the shell
  /// Number in the support set and of the smooth component there, both from 1; 0 before the set is made.
  int GetSupportIndex() const { return _supportIndex; }
  int GetComponent() const { return _component; }
  /// Its component is one plane, cylinder, cone, ball or torus: no ball that fits its curvature enters it elsewhere.
  bool IsAloneOnRoundSurface() const { return _isAlone; }

 private:
  friend class QORWallThicknessFrontierSupportSet;
  QORFace* _face;
  QORShell* _shell;
  short _orientation = 1;
  int _supportIndex = 0, _component = 0;
  bool _isAlone = false;
};
QORDeclareListPtr(QORWallThicknessFace);
using QORWallThicknessFaceList = QORListPtrQORWallThicknessFace;

using QORWallThicknessFaceAttribute = std::unique_ptr<QORWallThicknessFace>;

/// How the two faces along an edge meet; presets: no faces, smooth.
struct QORWallThicknessEdgeAttribute {
  QORWallThicknessFace *first = nullptr, *second = nullptr;  // null on borders and where more than two meet
  short kind = 2;                                            // 1 sharp, 2 smooth
  short value = 0;                                           // 1 convex, -1 concave
  /// Of the contact: 0 smooth, 1 sharp and convex, -1 sharp and concave.
  int GetFrontier() const { return kind == 2 ? 0 : value; }
};

struct QORWallThicknessVertexAttribute {
  QORWallThicknessFaceList faces;  // round it, each once
  int value = 0;  // as on edges, where it ends any: 1 when one of them is sharp and convex, -1 when they are concave
};

/// The records of all cells of a volume. They stand beside the cells, not on them: cells belong to the caller, and to
/// other bodies that may be measured at the same time.
class QORWallThicknessCells {
 public:
  // Null for cells of other volumes.
  QORWallThicknessFace* GetWallThicknessFace(const QORCell* iCell) const {
    const auto found = faces.find(iCell);
    return found == faces.end() ? nullptr : found->second.get();
  }
  const QORWallThicknessEdgeAttribute* FindEdge(const QORCell* iCell) const { return Find(edges, iCell); }
  const QORWallThicknessVertexAttribute* FindVertex(const QORCell* iCell) const { return Find(vertices, iCell); }

  std::unordered_map<const QORCell*, QORWallThicknessFaceAttribute> faces;
  std::unordered_map<const QORCell*, QORWallThicknessEdgeAttribute> edges;
  std::unordered_map<const QORCell*, QORWallThicknessVertexAttribute> vertices;

 private:
  template <class Records>
  static const typename Records::mapped_type* Find(const Records& iRecords, const QORCell* iCell) {
    const auto found = iRecords.find(iCell);
    return found == iRecords.end() ? nullptr : &found->second;
  }
};
