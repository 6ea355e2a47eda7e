#pragma once
#include <cmath>
#include <functional>
#include <vector>

#include "Maths/Tolerance.h"
#include "Meshes/PolyMesh.h"

class QORPolyExactArithmetic;
class QORSoftwareConfiguration;
class QORVUXProgressBar;

/// Finds what is wrong with a mesh. A hole bar has one triangle, a hole vertex lies on such a bar.
class QORExport QORPolyMeshChecker {
 public:
  explicit QORPolyMeshChecker(const QORIPolyMesh* iMesh, QORPolyExactArithmetic* = 0) : _mesh(iMesh) {}
  void SetBarChecks(int iNonManifold, int iDegenerate) {
    _nonManifoldBarsToo = iNonManifold, _degenerateToo = iDegenerate;
  }
  void SetVertexChecks(int iNonManifold, int iHoleBars) {
    _nonManifoldVerticesToo = iNonManifold, _holesToo = iHoleBars;
  }
  long Run();

  const QORRawCollint& GetUnreferencedVertices() const { return _unreferenced; }
  const QORRawCollint& GetHoleVertices() const { return _holeVertices; }
  const QORRawCollint& GetNonManifoldVertices() const { return _nonManifoldVertices; }  // joins several fans
  const QORPolyBars& GetHoleBars() const { return _holeBars; }
  const QORPolyBars& GetNonManifoldBars() const { return _nonManifoldBars; }            // three triangles and more
  const QORPolyBars& GetDegenerateBars() const { return _degenerateBars; }              // without length
  const QORRawCollint& GetDegenerateTriangles() const { return _degenerateTriangles; }  // without area
  const QORRawCollint& GetDuplicateTriangles() const { return _duplicates; }  // on the corners of an earlier one
  int GetNbUnreferencedVertices() const { return _unreferenced.Size(); }
  int GetNbHoleVertices() const { return _holeVertices.Size(); }
  int GetNbNonManifoldVertices() const { return _nonManifoldVertices.Size(); }
  int GetNbHoleBars() const { return _holeBars.GetSize(); }
  int GetNbNonManifoldBars() const { return _nonManifoldBars.GetSize(); }
  int GetNbDegenerateBars() const { return _degenerateBars.GetSize(); }
  int GetNbBadTriangles() const { return 0; }  // a mesh refuses triangles on fewer than three live vertices
  int GetNbDegenerateTriangles() const { return _degenerateTriangles.Size(); }
  int GetNbDuplicateTriangles() const { return _duplicates.Size(); }

 private:
  const QORIPolyMesh* _mesh;
  bool _nonManifoldBarsToo = true, _degenerateToo = true, _nonManifoldVerticesToo = true, _holesToo = true;
  QORRawCollint _unreferenced, _holeVertices, _nonManifoldVertices, _degenerateTriangles, _duplicates;
  QORPolyBars _holeBars, _nonManifoldBars, _degenerateBars;
};

/// Loops of the border, the outer one included.
class QORExport QORPolyGetHolesOper {
 public:
  explicit QORPolyGetHolesOper(const QORIPolyMesh* iMesh) : _mesh(iMesh) {}
  long Run();
  int GetNbHoles() const { return int(_loops.size()); }
  const std::vector<int>& GetHole(int iRank) const { return _loops.at(iRank - 1); }  // directed as in the triangles

 private:
  const QORIPolyMesh* _mesh;
  std::vector<std::vector<int>> _loops;
};

/// Fills all loops of the border but the longest. One that touches itself stays, and the run fails.
class QORExport QORPolyFillAllHolesOper {
 public:
  explicit QORPolyFillAllHolesOper(QORIPolyMesh* ioMesh) : _mesh(ioMesh) {}
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();
  int GetNbHoles() const { return _left; }  // after the run

 private:
  QORIPolyMesh* _mesh;
  QORVUXProgressBar* _progress = nullptr;
  int _left = 0;
};

/// Sets of triangles.
class QORExport QORPolyAttributeDomains {
 public:
  int GetNbDomains() const { return int(_domains.size()); }
  void GetTriangles(int iRank, QORRawCollint& ioTriangles) const;  // appended, in ascending order

 private:
  friend class QORPolyMeshComponentOper;
  std::vector<std::vector<int>> _domains;
};

/// Parts that are connected across bars, by their lowest triangle.
class QORExport QORPolyMeshComponentOper {
 public:
  QORPolyMeshComponentOper(const QORIPolyMesh* iMesh, QORPolyAttributeDomains& oDomains)
      : _mesh(iMesh), _domains(oDomains) {}
  long Run();

 private:
  const QORIPolyMesh* _mesh;
  QORPolyAttributeDomains& _domains;
};

/// Fewer triangles for the same surface: bars collapse, those first that change it least. Loops of the border, genus
/// and manifoldness stay.
class QORExport QORPolyDecimatePlusOper {
 public:
  void SetTriangleCount(int iCount) {
    _count = iCount;
  }  // the run ends there, or before when nothing more may collapse
  void SetMaxDeviation(double iDeviation) { _most = iDeviation; }  // from the first surface, about; preset: any
  void SetMinimumAngle(double iAngle) { _angle = iAngle; }         // no triangle becomes sharper, unless it was
  void SetChordalDeviationForFreeBars(double iDeviation) { _deviation = iDeviation; }  // of the border, preset 0
  /// Whether a triangle with these corners may come in; preset: any.
  using Test = std::function<bool(const QORMathPoint&, const QORMathPoint&, const QORMathPoint&)>;
  void SetTest(const Test& iTest) { _test = iTest; }
  void SetFreezeBoundary(unsigned char iOn) { _freezesBorder = iOn; }  // no vertex there moves or goes
  void SetMesh(QORIPolyMesh* ioMesh) { _mesh = ioMesh; }
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();  // E_ABORT: the mesh is as it was

 private:
  class Work;
  QORIPolyMesh* _mesh = nullptr;
  QORVUXProgressBar* _progress = nullptr;
  int _count = 0;
  double _angle = 0, _deviation = 0, _most = HUGE_VAL;
  Test _test;
  bool _freezesBorder = false;
};

/// Draws vertices towards the middle of their neighbours. The border slides along itself.
class QORExport QORPolyMeshMeanFilterOper {
 public:
  /// No vertex ends farther from its start than the first length; the run ends when none moves by the last one.
  void SetSmoothingParameters(double iMaxMove, int iPasses, double iStop) {
    _most = iMaxMove, _passes = iPasses, _stop = iStop;
  }
  void SetMesh(QORIPolyMesh* ioMesh) { _mesh = ioMesh; }
  void SetCallback(QORVUXProgressBar* iProgress) { _progress = iProgress; }
  long Run();
  double GetMaxDeviation() const { return _deviation; }

 private:
  QORIPolyMesh* _mesh = nullptr;
  QORVUXProgressBar* _progress = nullptr;
  double _most = 0, _stop = 0, _deviation = 0;
  int _passes = 0;
};

/// Principal curvatures at the vertices of a mesh, from a quadric through the two rings of vertices around.
class QORExport QORPolyMeshCurvatureComputer {
 public:
  QORPolyMeshCurvatureComputer(const QORIPolyMesh* iMesh, const QORTolerance&, QORSoftwareConfiguration*)
      : _mesh(iMesh) {}
  void SetOrientation(int iIntoMatter) { _intoMatter = iIntoMatter; }  // 1 when the triangles face into the matter
  long Compute(int iVertex);                                           // negative where too few vertices are around
  /// Positive when the centre lies on the side of the matter; the larger one comes first.
  void GetPrincipalCurvatures(double& oFirst, double& oSecond) const {
    oFirst = _curvatures[0], oSecond = _curvatures[1];
  }

 private:
  const QORIPolyMesh* _mesh;
  int _intoMatter = 0;
  double _curvatures[2] = {0, 0};
};
