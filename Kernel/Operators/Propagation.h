#pragma once
// Chains of edges and groups of faces that go on smoothly.
#include "Topology/Operator.h"

class QORPersistentBody;
class QORPersistentCellInfra;

/// The chain of edges that go on tangentially from the start edges. It ends at a kink, at a change of sharpness or
/// convexity, at a free end, and after one round. It runs in the direction of the first start edge.
class QORExport QORTopPropagationEdge : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopPropagationEdge);

 public:
  QORTopPropagationEdge(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                        const QORListPtrQORCell& iStarts, const QORListPtrQOREdge* iCandidates);
  int RunOperator() override;

  // One entry for each edge, in chain order.
  using QORTopOperator::GetResult;
  void GetResult(QORListPtrQORCell& ioEdges) const;
  void GetOrientations(QORRawCollint& ioOrientations) const;  // against the edge's own direction
  void GetLeftFaces(QORListPtrQORFace& ioFaces) const;        // null where there is none
  void GetRightFaces(QORListPtrQORFace& ioFaces) const;
  void GetAngles(QORRawColldouble& ioAngles) const;  // at the joint to the next edge, pi = straight on

  void GetSharpness(QORTopSharpness& oSharpness) const { oSharpness = _sharpness; }
  QORVertex* GetStartVertex() const;
  QORVertex* GetEndVertex() const;
  int IsClosed() const { return _closed; }

 private:
  struct Link {
    QOREdge* edge;
    short orientation;
    double angle;  // to the next one
    QORVertex* End(bool iLast) const;
  };
  bool Grow(QOREdge* iStart);
  bool FindNext(const Link& iFrom, bool iForward, Link& oNext, double& oAngle) const;
  QORTopSharpness SharpnessOf(QOREdge* iEdge) const;
  void GetFaces(QORListPtrQORFace& ioFaces, short iSide) const;

  QORBody* _body;
  QORListPtrQORCell _starts;
  QORListPtrQOREdge _candidates;
  bool _restricted, _closed = false;
  std::vector<Link> _chain;
  QORTopSharpness _sharpness;
};

QORExport QORTopPropagationEdge* QORCreatePropagationEdge(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iBody, const QORListPtrQORCell& iStarts, int = 1,
                                                          const QORListPtrQOREdge* iCandidates = 0);

/// The same chain as a wire of the body's own edges.
class QORExport QORTopEdgePropagation : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopEdgePropagation);

 public:
  QORTopEdgePropagation(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QOREdge* iEdge);
  int RunOperator() override;

  // Accepted, without effect.
  void SetPropagationMode(int) {}
  void SetTolerance(double) {}

 private:
  QORBody* _body;
  QOREdge* _edge;
};

QORExport QORTopEdgePropagation* QORCreateTopEdgePropagation(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iBody, QOREdge* iEdge);

/// Faces reached through smooth edges.
class QORExport QORTopPropagationFace : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopPropagationFace);

 public:
  QORTopPropagationFace(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                        const QORListPtrQORFace& iStarts);
  void SetExcludedFaces(const QORListPtrQORFace& iFaces) { _excluded = iFaces; }
  void SetConvexity(int iConvexity) { _convexity = iConvexity; }  // ±1: also across sharp edges of this kind
  /// For each start face: -1 it does not grow, 0 across every shared edge, else across smooth ones.
  void SetPropagationPerFace(const QORRawCollint& iModes);
  int RunOperator() override;  // the result is a body of these faces
  void GetResultFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_faces); }  // the starts first
  bool AreAllOnStartSurface() const;

 private:
  QORBody* _body;
  QORListPtrQORFace _starts, _excluded, _faces;
  std::vector<int> _modes;
  int _convexity = 0;
};

QORExport QORTopPropagationFace* QORCreatePropagationFace(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iBody, const QORListPtrQORFace& iStarts);

/// Faces reached from seeds up to given limits.
class QORExport QORGMLumoShapeSelectFaceOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORGMLumoShapeSelectFaceOpe);

 public:
  /// Mode 0: across every shared edge; 1: across smooth ones. With candidates no other faces are entered.
  QORGMLumoShapeSelectFaceOpe(const QORTopData& iData, QORBody* iBody, const QORListPtrQORFace& iSeeds, int iMode,
                              const QORListPtrQORCell& iLimits, const QORListPtrQORFace* iCandidates = 0);
  void SetTangencyMaxRadAngle(double iAngle) { _angle = iAngle; }  // QORPI = every edge
  void SetStoppingCellList(const QORListPtrQORCell& iCells) { _limits.Append(iCells); }
  int RunOperator() override;
  void GetFaceListResult(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_faces); }

  // Accepted, without effect.
  void SetConvexityMode(int) {}

 private:
  QORBody* _body;
  QORListPtrQORFace _seeds, _candidates, _faces;
  QORListPtrQORCell _limits;  // edges never crossed, faces never entered
  int _mode;
  bool _restricted;
  double _angle = QORSmoothAngle;
};

QORExport QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceOpe(const QORTopData& iData, QORBody* iBody,
                                                                  const QORListPtrQORFace& iSeeds, int iMode,
                                                                  const QORListPtrQORCell& iLimits);
QORExport QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceOpe(const QORTopData& iData, QORPersistentBody* iBody,
                                                                  QORPersistentCellInfra* iInfra,
                                                                  const QORListPtrQORFace& iSeeds, int iMode,
                                                                  const QORListPtrQORCell& iLimits);
QORExport QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceBasicOpe(const QORTopData& iData, QORBody* iBody,
                                                                       const QORListPtrQORFace& iSeeds, int iMode,
                                                                       const QORListPtrQORFace& iCandidates);

// The same at once; the faces are appended, seeds first. Negative = failed.

/// 2: smooth neighbourhood, of a lone plane itself; 3: with the smooth neighbourhoods beside it, which holds the faces
/// round a corner; 28: smooth, without what is selected already.
QORExport long QORGMLumoShapeSelectFaces(QORBody* iBody, const QORListPtrQORFace& iSeeds, int iMode,
                                         QORListPtrQORFace& ioFaces, const QORListPtrQORFace* iSelected = 0, int = 0,
                                         QORSoftwareConfiguration* = 0, int = 0);
/// Across edges where the normals differ by at most the angle.
QORExport long QORGMLumoShapeSelectFacesWithAnglePropagation(QORBody* iBody, const QORListPtrQORFace& iSeeds,
                                                             double iAngle, QORListPtrQORFace& ioFaces,
                                                             QORSoftwareConfiguration* = 0, int = 0,
                                                             const QORListPtrQORFace& iStops = QORListPtrQORFace());
/// With an angle for convex and one for concave edges.
QORExport long QORGMLumoShapeSelectFacesWithAngleByConvexityPropagation(
    QORBody* iBody, QORFace* iSeed, double iConvex, double iConcave, QORListPtrQORFace& ioFaces,
    QORSoftwareConfiguration* = 0, int = 0, const QORListPtrQORFace& iStops = QORListPtrQORFace());
