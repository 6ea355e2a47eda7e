#pragma once
// Where a point lies on a body: on which faces and edges, and at which parameters.
#include <vector>

#include "AutoBase/Objects.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"
#include "Meshes/CldPolygon.h"

/// A place on a face.
class QORExport QORAutoBaseUVContext {
 public:
  QORAutoBaseUVContext(QORFace* iFace, double iU, double iV, int iOrientation)
      : _face(iFace), _u(iU), _v(iV), _orientation(iOrientation) {}
  /// From a record of a tessellation; null when it names no face of the owner, which is a shell or a body.
  static QORAutoBaseUVContext* Create(QORCldAttribute* iRecord, QORGeometry* iOwner);

  QORFace* GetFace() const { return _face; }
  QORSurface* GetSurface() const;
  double GetU() const { return _u; }
  double GetV() const { return _v; }
  int GetOrientation() const { return _orientation; }  // of the face in its shell
  long GetMathPoint(QORMathPoint& oPoint) const;
  long GetNormal(QORMathVector& oNormal) const;  // oriented: into the matter of a solid
  /// The orientation tells how that normal runs against that of the surface.
  long GetSurfaceParam(QORSurParam& oParam, QORSurface*& oSurface, QORSurLimits& oLimits, int& oOrientation) const;

 private:
  QORFace* _face;
  double _u, _v;
  int _orientation;
};

/// A place on an edge.
class QORExport QORAutoBaseWContext {
 public:
  QORAutoBaseWContext(QOREdge* iEdge, double iW) : _edge(iEdge), _w(iW) {}
  QOREdge* GetEdge() const { return _edge; }
  double GetW() const { return _w; }
  long GetCrvParam(QORCrvParam& oParam) const;
  long GetMathPoint(QORMathPoint& oPoint) const;

 private:
  QOREdge* _edge;
  double _w;
};

/// All places of one point. The cells are those of a skin that outlives it.
class QORExport QORAutoBaseUVWContextSet {
 public:
  virtual ~QORAutoBaseUVWContextSet() = default;
  /// Takes the contexts over; null for none.
  static QORAutoBaseUVWContextSet* CreateFromUVContexts(const QORListPtrQORAutoBaseUVContext& iContexts);
  /// From the chain of records of a mesh vertex; null when no face of it is the owner's.
  static QORAutoBaseUVWContextSet* CreateOnBoundary(QORTopOracle* iOracle, QORCldAttribute* iChain,
                                                    QORGeometry* iOwner);
  /// Between two sets, on the cells that they share; the weights add up to 1. Without a surface tolerance only edges
  /// are followed, with a filter only this face. Null when they share nothing.
  static QORAutoBaseUVWContextSet* CreateBarycenter(const QORAutoBaseUVWContextSet& iFirst, double iFirstWeight,
                                                    const QORAutoBaseUVWContextSet& iSecond, double iSecondWeight,
                                                    QORTopOracle* iOracle, double iSurfaceTolerance = 0,
                                                    QORFace* iFilter = 0);

  int GetNbUVContexts() const { return int(_uv.size()); }
  const QORAutoBaseUVContext& GetUVContext(int iRank) const;
  int GetNbWContexts() const { return int(_w.size()); }
  const QORAutoBaseWContext& GetWContext(int iRank) const;
  QORVertex* GetVertex() const { return _vertex; }  // null unless it is one
  void GetFaces(QORListPtrQORFace& oFaces) const;
  bool IsOn(const QORFace* iFace) const;

 private:
  std::vector<QORAutoBaseUVContext> _uv;
  std::vector<QORAutoBaseWContext> _w;
  QORVertex* _vertex = nullptr;
};
