#pragma once
// Shells laid flat, and what lies on them carried over to the flat shape and back.
#include <map>
#include <memory>
#include <vector>

#include "Base/MessageTable.h"
#include "Base/TopData.h"
#include "Geometry/Parameters.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/Mapping.h"
#include "Topology/Operator.h"

class QORLaw;
class QORMathSetOfPointsND;
class QORPCurve;
class QORPlane;
class QORSmartBodyDuplicator;

QORDeclareListVal(QORMathTransformation2D);

/// A place and two directions square to each other, on a shell and where it lies flat.
struct QORUnfoldAnchor {
  QORMathPoint at;
  QORMathVector along, normal;
};
/// The plane in which what lies at one place of (u, v) comes to the other.
QORExport QORMathPlane QORPlaneBetween(const QORUnfoldAnchor& iFlat, const QORUnfoldAnchor& iGoal);

/// Cuts a body open along edges: each becomes two, one for each side, and their ends part where no faces join them any
/// more.
class QORExport QORTopTearEdges {
 public:
  QORTopTearEdges(QORGeoFactory*, const QORTopData& iData) : _configuration(iData.GetSoftwareConfiguration()) {}
  void SetBody(QORBody* iBody) { _body = iBody; }
  void SetEdges(const QORListPtrQOREdge& iEdges) { _edges = iEdges; }
  /// The one that made the body: the edges are its source's.
  void SetDuplicator(QORSmartBodyDuplicator* iCopy) { _copy = iCopy; }
  int Run();  // 0 done; 1 nothing to tear

  /// Those that were torn: free borders and edges of other bodies drop out. A record for each, from 1.
  const QORListPtrQOREdge& GetEdges() const { return _edges; }
  void GetEdgeRecord(int iEdge, QOREdge*& oTorn, QORListPtrQOREdge& oMade, QORListPtrQORFace& oSides) const;
  /// End 1 or 2. What was made begins with the vertex itself when it lives on; alone when nothing parted it.
  void GetVertexRecord(int iEdge, int iEnd, QORVertex*& oVertex, QORListPtrQORVertex& oMade) const;

  // Accepted, without effect.
  void SetMode(int) {}
  void SetFaces(const QORListPtrQORFace&) {}

 private:
  struct Record {
    QORListPtrQOREdge made;
    QORListPtrQORFace sides;
    QORVertex* ends[2];
  };
  QORSoftwareConfiguration* _configuration;
  QORBody* _body = nullptr;
  QORSmartBodyDuplicator* _copy = nullptr;
  QORListPtrQOREdge _edges;
  std::vector<Record> _records;
  std::map<QORVertex*, QORListPtrQORVertex> _parts;  // only looked up
};

/// Lays a shell flat as a mapping alone, without a flat body.
class QORExport QORTopUVUnwrap {
 public:
  QORTopUVUnwrap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  ~QORTopUVUnwrap();
  void SetEdgesToTear(const QORListPtrQOREdge& iEdges) { _edgesToTear = iEdges; }
  int Run();                                                               // 0 done
  QORPolyMeshMappingFunction* GetMappingFunction() const { return _map; }  // stays the operator's

  // Accepted, without effect.
  void SetJournalOptions(unsigned char, QORVUXJournal::Type) {}

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORBody* _body;
  QORListPtrQOREdge _edgesToTear;
  QORVar<QORPolyMeshMappingFunction> _map;
};
/// The caller deletes it.
QORExport QORTopUVUnwrap* QORPGMCreateTopUVUnwrap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                  QORShell* = 0);

/// Lays a shell flat. Set it up, run it, take the flat body; then carry wires and points over to it and back.
class QORExport QORTopShellUnfold : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopShellUnfold);

 public:
  using QORTopOperator::QORTopOperator;

  // Where the skin may be cut. An edge to tear has two images in the flat shape.
  virtual void SetUnfoldMethod(int iMethod) = 0;
  virtual void SetUnfoldLocation(QORPlane* iPlane, QORPoint* iOrigin) = 0;
  virtual void SetEdgesToTear(const QORListPtrQOREdge& iEdges) = 0;
  virtual void GetEdgesMustToTear(QORListPtrQOREdge& ioEdges) = 0;
  virtual void TreatEdgesToTearAsCluster(int iOn) = 0;

  // Where the flat shape comes to lie: the image of a face, of a wire, or of a vertex with an edge and a face keeps the
  // place of the original; the target plane takes it further. Without these it lies where it falls.
  virtual void SetInitialLocation(const QORMathPlane* iPlane, QORFace* iFace = 0) = 0;
  virtual void SetInitialLocation(QORBody* iWire) = 0;
  virtual void SetInitialLocation(QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) = 0;
  virtual void SetTargetLocation(const QORMathPlane* iPlane) = 0;

  virtual void SetCreateUnfoldedShellTrackingAttribute(unsigned char iOn) = 0;
  virtual void SetToolData(const QORTopData& iData) = 0;
  /// Each part of a torn edge comes from its own side only, or from all of them.
  virtual void SetJournalOptions(unsigned char iDifferentiateTorn, QORVUXJournal::Type iType) = 0;

  /// Wires and points lying on the shell, to the flat shape; reverse: back. Null where nothing came over. 0 = done.
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  virtual void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  virtual void SetUnfoldTolerance(double iTolerance) = 0;
  virtual int GetTransformation2D(QORFace* iFace, QORMathTransformation2D& oTransformation) = 0;

  // The mesh behind it. Distortions are flat to folded length, less 1. 0 = answered.
  virtual int GetMeshSize(int& oTriangles, int& oVertices) = 0;
  virtual int GetFlatteningMeshData(double* oUv, double* oFlat, double* oFolded, double* oNormal, double* oValues,
                                    int* oTriangles) = 0;
  virtual int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) = 0;
  virtual int GetDistortionForVertex(int iVertex, double& oMean) = 0;
  virtual int DistributeDistortion(double iRatio, double& oLeast, double& oMost, double& oMean) = 0;
  virtual int GetDistortionForUV(double iU, double iV, double& oDistortion) = 0;

  virtual int GetCellImage(QORCell* iCell, QORListPtrQORCell& ioImages, unsigned char iReverse = 0) = 0;
  virtual void GetClosedSharpCorners(QORListPtrQORCell& oVertices) = 0;

  // Constraints: edges that keep their place and shape, and wires that come to lie on given plane wires. Two angles for
  // each, in radians, between which the skin continues at its ends.
  virtual void SetCellsToFix(const QORListPtrQORCell& iCells, const QORRawColldouble* iAngles) = 0;
  virtual void SetWireImages(const QORListPtrQORBody& iWires, const QORListPtrQORBody& iImages,
                             const QORRawColldouble& iAngles, QORLaw* const* iLaws) = 0;
  virtual void SetLevel(int iLevel) = 0;
  virtual void SetFittingWithAddedPoints() = 0;
  /// While the variable "MORVA_SHIP_T37PX_VUX_UNFOLD_MIXED_PLATE" is set, places bent more gently than the first radius
  /// weigh more, by the scale: the rest takes the strain. None does when all are flatter than the first radius, or
  /// more bent than the second one. What is not positive leaves the presets 1000, 50000 and 3.
  virtual void SetGaussianWeightParameters(const double iLimits[2], double iScale) = 0;
  virtual void SetMeshOption(int iOption) = 0;

  virtual void SetForceMappingFunctionComputation(unsigned char iOn) = 0;  // no flat body then
  virtual QORPolyMeshMappingFunction* GetMappingFunction() = 0;            // stays the operator's
  virtual void SetAdvancedMesh(int iOn) = 0;
  virtual void SetUVBoxLowerCorner(double iU, double iV) = 0;
  virtual void SetUVBoxMaxLength(double iLength) = 0;
  virtual void SetTexturingContext(unsigned char iOn) = 0;
  /// Stiff triangles, for shells that are neither torn nor constrained: the border nearly keeps its length (1), moves
  /// as they like (2), or keeps its length (3, which "QOR_Test_AdvancedUnfold_PlanarResult" in the environment makes of
  /// 1).
  virtual unsigned short SetARAPMode(unsigned short iMode) = 0;
  virtual bool GetFaceTransformation2D(int iFace, QORMathTransformation2D& oTransformation) = 0;
  virtual void SetGQMMeshingFunction(void* iFunction) = 0;
  virtual void GetTransformation2DTable(QORListValQORMathTransformation2D& ioTransformations) = 0;
  virtual bool IsFreeFormUnfold() = 0;
  virtual double GetAssemblyTolerance() = 0;
  virtual QORListPtrQOREdge ComputeEdgesMustToTear(QORListPtrQOREdge& ioEdges, int iStore) = 0;
  /// Edges that touch such a corner, and the rest.
  virtual int SplitEdgesAtClosedSharpCorners(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge* oTouching,
                                             QORListPtrQOREdge* oOthers) = 0;
  virtual QORCell* GetImageInWorkBody(QORCell* iCell) = 0;
};

inline const QORMessageKey QORUnfoldUnknown(
    "TopOpInUnfoldUnknown",
    "This flat body does not tell how it was unfolded, as copies made elsewhere: its shell must be unfolded again.");

/// What all shell unfolds share: settings, images of cells, transfers by the mapping that the flat body carries.
class QORExport QORTopShellUnfoldCommon : public QORTopShellUnfold {
  QORVUXDeclareMetaClass(QORTopShellUnfoldCommon);

 public:
  QORTopShellUnfoldCommon(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORShell* iShell,
                          const QORListPtrQOREdge* iEdgesToTear = 0);
  /// For transfers between two bodies that are there already; faces run in parallel.
  QORTopShellUnfoldCommon(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded, QORShell* iShell,
                          QORBody* iFlat, const QORListPtrQORFace& iFoldedFaces, const QORListPtrQORFace& iFlatFaces);
  ~QORTopShellUnfoldCommon() override;

  void SetUnfoldMethod(int) override {}
  void SetUnfoldLocation(QORPlane* iPlane, QORPoint* iOrigin) override;
  void SetEdgesToTear(const QORListPtrQOREdge& iEdges) override;
  void GetEdgesMustToTear(QORListPtrQOREdge& ioEdges) override { ioEdges.Append(_EdgesMustToTear); }
  void TreatEdgesToTearAsCluster(int) override {}
  void SetInitialLocation(const QORMathPlane* iPlane, QORFace* iFace = 0) override;
  void SetInitialLocation(QORBody* iWire) override;
  void SetInitialLocation(QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) override;
  void SetTargetLocation(const QORMathPlane* iPlane) override;
  void SetCreateUnfoldedShellTrackingAttribute(unsigned char) override {}
  void SetToolData(const QORTopData&) override {}
  void SetJournalOptions(unsigned char iDifferentiateTorn, QORVUXJournal::Type iType) override;
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override;
  void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override;
  void SetUnfoldTolerance(double iTolerance) override { _UnfoldTolerance = iTolerance; }
  int GetTransformation2D(QORFace* iFace, QORMathTransformation2D& oTransformation) override;
  int GetMeshSize(int& oTriangles, int& oVertices) override;
  int GetFlatteningMeshData(double*, double*, double*, double*, double*, int*) override { return 1; }
  int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) override;
  int GetDistortionForVertex(int iVertex, double& oMean) override;
  int DistributeDistortion(double iRatio, double& oLeast, double& oMost, double& oMean) override;
  int GetDistortionForUV(double iU, double iV, double& oDistortion) override;
  int GetCellImage(QORCell* iCell, QORListPtrQORCell& ioImages, unsigned char iReverse = 0) override;
  void GetClosedSharpCorners(QORListPtrQORCell& oVertices) override { oVertices.RemoveAll(); }
  void SetCellsToFix(const QORListPtrQORCell&, const QORRawColldouble*) override {}
  void SetWireImages(const QORListPtrQORBody&, const QORListPtrQORBody&, const QORRawColldouble&,
                     QORLaw* const*) override {}
  void SetLevel(int) override {}
  void SetFittingWithAddedPoints() override {}
  void SetGaussianWeightParameters(const double*, double) override {}
  void SetMeshOption(int) override {}
  void SetForceMappingFunctionComputation(unsigned char iOn) override { _ComputeMappingFunction = iOn; }
  QORPolyMeshMappingFunction* GetMappingFunction() override { return _MappingFunction; }
  void SetAdvancedMesh(int) override {}
  void SetUVBoxLowerCorner(double iU, double iV) override;
  void SetUVBoxMaxLength(double iLength) override;
  void SetTexturingContext(unsigned char iOn) override { _TexturingContext = iOn; }
  unsigned short SetARAPMode(unsigned short) override { return 0; }
  bool GetFaceTransformation2D(int iFace, QORMathTransformation2D& oTransformation) override;
  void SetGQMMeshingFunction(void*) override {}
  void GetTransformation2DTable(QORListValQORMathTransformation2D& ioTransformations) override;
  bool IsFreeFormUnfold() override { return false; }
  double GetAssemblyTolerance() override;
  QORListPtrQOREdge ComputeEdgesMustToTear(QORListPtrQOREdge& ioEdges, int iStore) override;
  int SplitEdgesAtClosedSharpCorners(const QORListPtrQOREdge&, QORListPtrQOREdge*, QORListPtrQOREdge*) override {
    return 0;
  }
  QORCell* GetImageInWorkBody(QORCell* iCell) override { return iCell; }

 protected:
  /// The one that reports go to: a journal of the unfold's own, else that of the operator.
  QORVUXJournalList* GetReportJournal() const { return _UnfoldJournal ? _UnfoldJournal : GetJournal(); }

  QORBody *_InputBody, *_WorkBody, *_ResultBody = nullptr, *_FixedWire = nullptr;  // work: with its torn edges
  QORShell *_InputShell, *_WorkShell;
  QORListPtrQOREdge _EdgesToTear, _EdgesMustToTear;
  QORListPtrQORFace _FacesToUnfold, _InputFaces, _ResultFaces;  // the last two run in parallel
  QORVertex* _InitialVertex = nullptr;
  QOREdge* _InitialEdge = nullptr;
  QORFace *_InitialFace = nullptr, *_NewPositionFace = nullptr;
  unsigned char _InitialLocationGiven = 0;
  std::unique_ptr<QORMathPlane> _NewPositionPlane, _TargetPlane;
  QORPlane* _UnfoldPlaneGeometry = nullptr;
  QORPoint* _UnfoldOriginPoint = nullptr;
  double _UnfoldTolerance;
  unsigned char _DifferentiateTearedEdges = 0;
  QORVUXJournal::Type _JournalItemType = QORVUXJournal::Modification;
  QORVUXJournalList* _UnfoldJournal = nullptr;
  QORVar<QORPolyMeshMappingFunction> _MappingFunction, _wayBack;  // the second one for transfers
  unsigned char _ComputeMappingFunction = 0, _TexturingContext = 0;
  unsigned char _UVBoxLowerCornerGiven = 0, _UVBoxMaxLengthGiven = 0;
  double _UVBoxLowerCorner[2] = {0, 0}, _UVBoxMaxLength = 0;
};

/// Unrolls a shell of planes, cylinders, cones and other surfaces of parallel lines exactly, hinged at its edges.
///
/// Refuses shells with other faces, and those that do not close again in the plane unless edges to tear part them.
class QORExport QORTopRuledUnfold : public QORTopShellUnfoldCommon {
  QORVUXDeclareMetaClass(QORTopRuledUnfold);

 public:
  using QORTopShellUnfoldCommon::QORTopShellUnfoldCommon;
  virtual void GetFacesInAssembleOrder(QORListPtrQORFace& ioFolded, QORListPtrQORFace& ioFlat) = 0;
};
inline const QORMessageKey QORUnfoldNotRuled(
    "TopOpInRuledUnfoldNotRuled_ERR_7687",
    "These faces cannot be unrolled exactly: only planes, cylinders, cones and surfaces of parallel lines can.");
inline const QORMessageKey QORUnfoldNotClosing(
    "TopOpInRuledUnfoldNotClosing_ERR_7688",
    "Unrolled, the faces at these edges do not meet again: they must be torn there.");
QORExport QORTopRuledUnfold* QORCreateTopShellUnfold(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                     QORShell* iShell, const QORListPtrQOREdge& iEdgesToTear,
                                                     int iMethod = 0);

/// Carries wires and points between a folded shell and its flat shape, both made earlier.
class QORExport QORTopShellUnfoldTransfer : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopShellUnfoldTransfer);

 public:
  using QORTopOperator::QORTopOperator;
  virtual void SetTransfertTolerance(double iTolerance) = 0;
  virtual void SetClean(unsigned char iOn) = 0;
  virtual void SetAssemblyTolerance(double iTolerance) = 0;
  virtual void SetOption(int iOption) = 0;
  virtual int RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  virtual int IsInputShellFlattenedInputBody() const = 0;
};
/// With the mapping that the flat body carries, also after it was cut, or with the one given. The folded one may be null:
/// it is then found by what the flat body tells of it.
QORExport QORTopShellUnfoldTransfer* QORCreateTopShellUnfoldTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                     QORBody* iFolded, QORBody* iFlat,
                                                                     const QORListPtrQORFace& iFoldedFaces,
                                                                     const QORListPtrQORFace& iFlatFaces,
                                                                     QORPolyMeshMappingFunction* iMapping = 0);

class QORExport QORTopShellUnfoldUtilities {
 public:
  /// The shell of a folded and a flat body that belong together. Empty lists get all faces, in pairs.
  static void PrepareInputsForUnfoldTransfer(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded,
                                             QORBody* iFlat, QORListPtrQORFace& ioFoldedFaces,
                                             QORListPtrQORFace& ioFlatFaces, QORShell*& oShell);
  /// How far a curve swings to and fro: the heights over the chords between its turning points. 0 without any.
  static double ComputeWaviness(const QORMathSetOfPointsND& iPoints, QORGeoFactory* iFactory);
  static double ComputeWaviness(QORCurve* iCurve, QORGeoFactory* iFactory);
  static double GetMaxAsslyTolerance(QORGeoFactory* iFactory);
};
