#pragma once
// The steps that fuzzy offset and fuzzy simplification share: a mesh of the skin, changed by either of them, becomes
// one face, which is then held against the skin.
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Maths/Constants.h"
#include "Meshes/PolyMesh.h"
#include "Topology/Operator.h"

class QORPolygon2Surface;

using FuzzyMesh = QORVar<QORIPolyMesh>;

/// How a deviation is shared among the steps, in mm. The mesh of the skin takes little: what it takes makes all other
/// steps dearer.
struct FuzzyShares {
  /// Meshes may stray by the factor times their sag.
  explicit FuzzyShares(double iDeviation, double iFactor = 2);
  bool Suffice() const { return sag > 0; }
  static constexpr double Least = 0.05;  // smaller deviations, times the factor, are refused
  double sag;                            // of the mesh of the skin
  double mesh, offset, fitting;
  double cell;  // of the grid in which meshes are offset
};

FuzzyMesh NewFuzzyMesh();
/// Its triangles face as the normals of the skin, and no side is longer than the step; null when a face cannot be
/// meshed.
FuzzyMesh QORFuzzyTessellateInPolyMesh(QORBody* iSkin, const FuzzyShares& iShares, double iStep = QORMathInfinite);

/// What the mesh is as a surface. A handle joins two of its places, as the wall of a hole through a bowl does.
struct FuzzyMeshCheck {
  int borders = 0, branches = 0, handles = 0;  // a branch is a side with more than two triangles
  bool IsSheet() const { return borders > 0 && branches == 0; }
};
FuzzyMeshCheck QORFuzzyCheckPolyMesh(QORIPolyMesh* iMesh, const char* iStep);  // traced under the name of the step

/// Gives the share of the triangles that went.
double QORFuzzyKeepLargestMeshComponent(QORIPolyMesh* ioMesh);
inline constexpr double kFuzzyCrumbs = 0.01;  // a share that may go without a warning
/// A copy with fewer triangles; null when the run was stopped.
FuzzyMesh QORFuzzyDecimatePolyMesh(const QORIPolyMesh* iMesh, double iBorderDeviation, QORVUXProgressBar* iProgress);
void TurnFuzzyMesh(QORIPolyMesh* ioMesh);

/// Borders of a skin, and the places where it is no single sheet, as messages; the caller's. A sheet has an outer
/// border and may have holes in it. Of the two borders of a tube, or of parts side by side, none is the outer one.
QORListPtrQORVUXDiagnosis FindFuzzySkinFaults(QORBody* iSkin, const QORIPolyMesh& iMesh, int& oBorders);

/// How far points of a result are from where they belong.
struct FuzzyDeviation {
  double most = 0;
  int points = 0;
  std::vector<std::pair<QORMathPoint, double>> beyond;  // points farther off than allowed
  double GetShare() const { return points ? 1 - double(beyond.size()) / points : 0; }  // of the others
};
/// Of a fitted face at one distance from a skin, both ways: no place of the face, and of what it was fitted to, is off.
FuzzyDeviation QORFuzzyComputeMaxDeviation(QORPolygon2Surface& iFit, QORIPolyMesh* iSkin, double iOffset,
                                           double iAllowed);

/// One try to lay a face on a mesh. The base is the same mesh with fewer triangles; no place may be off by more than
/// the most. Null when there is no face.
std::unique_ptr<QORPolygon2Surface> QORFuzzyFitSurfaceOnPolyMesh(QORGeoFactory* iFactory,
                                                                 QORSoftwareConfiguration* iConfiguration,
                                                                 QORIPolyMesh* iMesh, QORIPolyMesh* iBase,
                                                                 double iTolerance, double iMost, double iShare,
                                                                 QORVUXProgressBar* iProgress);

/// Fits one face to a mesh, so that it keeps the deviation from the skin.
class FuzzyFitting {
 public:
  FuzzyFitting(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORIPolyMesh* iSkin, double iOffset,
               double iAllowed)
      : _factory(iFactory), _configuration(iConfiguration), _skin(iSkin), _offset(iOffset), _allowed(iAllowed) {}
  /// The face as a body; null when less than the share keeps the deviation.
  QORBody* Run(QORIPolyMesh* iMesh, QORIPolyMesh* iBase, double iTolerance, double iShare,
               QORVUXProgressBar* iProgress);
  const FuzzyDeviation& GetDeviation() const { return _deviation; }

 private:
  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  FuzzyMesh _skin;
  double _offset, _allowed;
  FuzzyDeviation _deviation;
};

/// How far a face strays beyond the deviation, and where it does most; the caller's, null where it does not.
QORVUXDiagnosis* TellFuzzyStray(QORGeoFactory* iFactory, const FuzzyDeviation& iDeviation);
/// Says where a result strays beyond the deviation, if it does.
void WarnOfFuzzyDeviation(QORTopOperator& ioOperator, const FuzzyDeviation& iDeviation);

/// Makes a body the result of the operator: it comes from all faces of the skin, its border from that of the skin.
void QORFuzzyCreateResultBody(QORTopOperator& ioOperator, QORBody* iSkin, QORBody* iBody);

/// What both operators write about the deviation of their result.
void DumpFuzzyDeviation(QORVUXOutput& ioOut, const char* iOperator, double iAllowed, const FuzzyDeviation* iDeviation);
const char* NameOfMemoryGuess(int iGuess);

/// Progress of a step on the bar of an operator; null without one.
class FuzzyStep {
 public:
  FuzzyStep(QORVUXProgressBar* iWhole, double iFrom, double iTo);
  FuzzyStep(QORTopOperator* iOperator, double iFrom, double iTo);
  FuzzyStep(const FuzzyStep&) = delete;
  ~FuzzyStep();
  operator QORVUXProgressBar*() const { return _bar; }

 private:
  QORVUXProgressBar* _bar;
};
