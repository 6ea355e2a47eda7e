#pragma once
#include <memory>
#include <vector>

#include "Meshes/Mapping.h"

class QORCldPolygon;
class QORFlatSolver;
class QORGeoFactory;
class QORTopData;
class QORSoftwareConfiguration;
class QORTriangleTree;

/// Lays a mesh flat in its true size, with as little strain as possible and no triangle turned over: developable ones
/// keep all their lengths. The mesh must be one surface with a border and without handles. Holes are allowed, but
/// borders may not touch.
///
///   QORParamOperator flattening(corners, triangles, xyz, nbTriangles, nbVertices);
///   if (flattening.Run() == 0) flattening.GetUVforVertex(0, u, v);
///
/// Vertices and triangles count from 0. Distortions are ratios, flat to folded length: 1 = none. Queries give 1 when
/// they can answer.
class QORExport QORParamOperator {
 public:
  /// Three vertices a triangle, three coordinates a vertex, as QORCldPolygon::GetData gives them. The arrays stay the
  /// caller's and must outlive the operator.
  QORParamOperator(const int* iCorners, const int* iTriangles, const double* iXyz, int iNbTriangles, int iNbVertices,
                   QORSoftwareConfiguration* iConfiguration = 0, int iMode = -1);
  virtual ~QORParamOperator();

  void AcceptInternalBoundarie(unsigned char iOpen) { _holesOpen = iOpen; }  // preset: holes keep their shape, too
  /// No part may come to lie on another one: such a mesh, as of a deep bag, is strained more instead. Holes are open.
  void KeepApart() { _isApart = true; }
  /// Run leaves out its last step, which spreads the strain and takes as long as all before: for those who may not want
  /// the state. Settle then takes it.
  void SettleLater() { _settlesLater = true; }
  void Settle();
  /// Lengths on the surface itself, from each corner of each triangle to its next; preset: the straight distances,
  /// which are a little shorter. Copied.
  void SetSides(const double* iPerCorner) { _sides.assign(iPerCorner, iPerCorner + 3 * _nbTriangles); }
  /// One for each corner, on top of the areas: heavier triangles are strained less.
  void SetWeights(const double* iPerCorner, int iAngleWithSize = 0, int iNoScaling = 0);
  /// Vertices that must come to places, two coordinates each. 0 = accepted.
  int SetConstrainedUV(const QORRawCollint& iVertices, const QORRawColldouble& iPlaces);
  int SetConstrainedUV(const QORRawCollint& iVertices, const QORRawColldouble& iPlaces, const QORRawColldouble&) {
    return SetConstrainedUV(iVertices, iPlaces);
  }
  /// 0 done; 1 not such a mesh; 2 the constraints cannot be met without overturned triangles: the result then comes as
  /// near as it can.
  int Run(double* = 0);

  int GetUVforVertex(int iVertex, double& oU, double& oV) const;
  int GetUVLimits(double oLimits[4]) const;                                         // least u and v, largest u and v
  int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) const;  // 0 beside the flat mesh
  int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) const;  // of the bars around
  int GetDistortionforVertex(int iVertex, double& oMean) const;
  int GetDistortionforUV(double iU, double iV, double& oMean) const;

  /// The same mesh as others have moved it, two coordinates a vertex: all answers follow.
  void SetUV(const std::vector<double>& iUv);

  // These change the result and give the distortions of the whole mesh.
  /// 0: the strain stays where it is least in sum; 1: it is spread as evenly as possible.
  int DistributeDistortion(double iShare, double& oLeast, double& oMost, double& oMean);
  int ApplyCorrectionRatio(double iRatio, double& oLeast, double& oMost, double& oMean);  // scales it

 private:
  struct Mesh;
  struct Place;
  const int* _corners;
  const double* _xyz;
  int _nbTriangles, _nbVertices;
  bool _holesOpen = false, _isApart = false, _settlesLater = false;
  std::vector<double> _weights;  // by triangle
  std::vector<double> _sides;    // by corner
  std::vector<int> _pinned;
  std::vector<double> _places, _uv;
  std::unique_ptr<Mesh> _mesh;
  mutable std::unique_ptr<QORTriangleTree> _flatTree;
  mutable std::vector<std::vector<int>> _around;  // corners at each vertex, when first asked for

  int MeetConstraints();
  void Keep();
  double GetRatio(int iCorner) const;  // of the side to the next corner
  int GetDistortions(double& oLeast, double& oMost, double& oMean) const;
  bool Find(double iU, double iV, Place& oPlace) const;
};

/// How long the sides of a tessellation are on the surfaces that carry it, for QORParamOperator::SetSides. It must have
/// its records; the arrays are those of QORCldPolygon::GetData.
QORExport std::vector<double> QORGetSidesOnSurface(const QORCldPolygon& iMesh, int iNbTriangles, const int* iCorners,
                                                   const int* iVertices, const int* iTriangles);

/// The mesh laid flat in the plane z = 0, as a mapping; null when that is not possible.
QORExport QORVar<QORPolyMeshMappingFunction> QORMapToPlane(const QORIPolyMesh& iMesh, bool iHolesOpen = true);

/// Lays a body flat by triangles of its own. Counted.
class QORExport QORIPGMAdvParamOperator : public QORPolyRefCounted {
 public:
  explicit QORIPGMAdvParamOperator(QORBody* iBody) : _body(iBody) {}
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }        // between the triangles and the body
  int SetUVBoxLowerCorner(const double iCorner[2]);                        // the flat body starts there
  int SetUVBoxMaxLength(double iLength);                                   // and its box is so long, else as it comes
  int Run();                                                               // 0 done
  QORPolyMeshMappingFunction* GetMappingFunction() const { return _map; }  // stays the operator's

  // Accepted, without effect.
  int SetTexturingContext() { return 0; }

 private:
  QORBody* _body;
  double _tolerance = 0.01, _corner[2] = {0, 0}, _length = 0;
  QORVar<QORPolyMeshMappingFunction> _map;
};
QORExport QORIPGMAdvParamOperator* QORPGMCreateAdvParamOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iBody);  // the caller releases it
