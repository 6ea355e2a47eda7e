#pragma once
// Flat patterns of free shells: the place to begin reading.
//
// A shell of any shape is laid flat with as little strain as possible. A mesh of it is flattened; the flat body has the
// cells of the shell, drawn anew where that mesh says. Shells that cannot lie flat are refused, with the edges along
// which they may be torn.
//
// The steps of a run, in their order, with the files that do their work (RunOperator in QORTopFrFShellUnfoldImpl.cpp):
//
//   TreatForEdgesToTear  Kernel/Operators/TornShell.h  the shell is cut open along the edges that the caller names
//   CheckInputShell      ShellQueries.h          one piece, without edges of three faces or closed corners
//   Tessellate           UnfoldMesh.h            the mesh
//   CheckBorders         SkinBorders.h           whether its borders let it lie flat, and which tears would
//                        DividingLines.h         where to divide faces that keep such tears from the border
//   ApplyConstraints     QORConstraintManager.h  cells and wires that have to come to lie in given places
//   Flatten              QORFlattener.h          the least strain, which Kernel/Meshes/Flattening.h finds; when it is
//                                                asked for, triangles then keep their shapes (Stiffening.cpp)
//   PlaceFlatMesh        FlatMesh.h              where the caller wants it, or where a cell keeps its place
//   ComputeResult        Kernel/Operators/Redraw.h  the flat body
//   TellOfStrain, CheckResultSelfIntersection    warnings, which the flat body comes with
//
// Afterwards RunTransfer carries wires and points from one shape to the other (UnfoldTransfer.cpp). For flat shapes
// that were not made here, PairedFaces.h finds which place answers to which.
//
// The plating of ships has an operator of its own (QORTopShellExpansionImpl.cpp): it finds out where the plating must
// be cut (HullAnalysis.h), lays each piece out by this class with a Hull, girth by girth
// (QORFlattenerODFStrategyNew.h), and joins the drawings.
//
// Where to change
//   which tears are proposed             SkinBorders.h; CompleteTears finds all that a shell needs
//   what takes the strain                CurvatureWeights.h
//   how fine the mesh is                 GetStepOf in UnfoldMesh.cpp
//   a setting, and its record            here, and UnfoldRecord.cpp
//   what older version levels do         OlderUnfold.h
//
// What the terms mean stands in TERMS.md, under Flat patterns.
#include <memory>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "CurvatureWeights.h"
#include "FlatMesh.h"
#include "Maths/PointSets.h"
#include "Operators/Flattening.h"
#include "Operators/TornShell.h"
#include "QORConstraintManager.h"
#include "QORFlattenerODFStrategy.h"
#include "QORFlattenerODFStrategyNew.h"
#include "SkinBorders.h"
#include "Topology/RecordFields.h"

/// The unfold of shells of any shape, see QORTopFrFShellUnfold.h. A run tears, meshes, checks and flattens the shell
/// and makes the flat body; the mesh then stays for questions about the strain.
class QORTopFrFShellUnfoldImpl : public QORTopShellUnfoldCommon {
  QORVUXDeclareMetaClass(QORTopFrFShellUnfoldImpl);
  QORDeclareRecord();

 public:
  QORTopFrFShellUnfoldImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell);
  QORTopFrFShellUnfoldImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded, QORShell* iShell,
                           QORBody* iFlat, const QORListPtrQORFace& iFoldedFaces, const QORListPtrQORFace& iFlatFaces);
  ~QORTopFrFShellUnfoldImpl() override;

  /// For the plating of a ship: laid out girth by girth instead of with the least strain. A start continues the drawing
  /// of the piece before, which ended there.
  struct Hull {
    QORFlattenerODFStrategyNew::Frame frame;
    int mode;
    bool isOlder = false;  // by QORFlattenerODFStrategy
    std::optional<double> start;
    std::optional<QORFlattenerODFStrategy::FromAbove> above;  // of an upper part
  };
  void SetHull(const Hull& iHull) { _hull = iHull; }
  bool IsFromAbove() const { return _hull && _hull->above; }
  const QORFlattenerODFStrategyNew* GetHullFlattener() const {
    return dynamic_cast<QORFlattenerODFStrategyNew*>(_Flattener.get());
  }

  /// The triangles as they are folded and flat, after others.
  void AppendMesh(QORMathSetOfLongs& ioCorners, QORMathSetOfPointsND& ioFolded, QORMathSetOfPointsND& ioFlat) const;

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iLevel) override;
  int CheckOutput(QORVUXOutput& ioOut) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;

  void SetCreateUnfoldedShellTrackingAttribute(unsigned char iOn) override {
    _CreateUnfoldedShellTrackingAttribute = iOn;
  }
  void SetCellsToFix(const QORListPtrQORCell& iCells, const QORRawColldouble* iAngles) override;
  void SetWireImages(const QORListPtrQORBody& iWires, const QORListPtrQORBody& iImages, const QORRawColldouble& iAngles,
                     QORLaw* const* iLaws) override;
  void SetFittingWithAddedPoints() override { _FittingWithAddedPoints = true; }
  void SetGaussianWeightParameters(const double iLimits[2], double iScale) override;
  unsigned short SetARAPMode(unsigned short iMode) override;
  void SetGQMMeshingFunction(void* iFunction) override {
    _GQMMeshingFunction = reinterpret_cast<QORMeshingFunction>(iFunction);
  }

  using QORTopShellUnfoldCommon::RunTransfer;
  void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override;
  void DescribeSettings(QORRecordFields& ioFields);  // of records; those of its transfers hold them, too

  int GetMeshSize(int& oTriangles, int& oVertices) override;
  int GetFlatteningMeshData(double* oUv, double* oFlat, double* oFolded, double* oNormal, double* oValues,
                            int* oTriangles) override;
  int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) override;
  int GetDistortionForVertex(int iVertex, double& oMean) override;
  int GetDistortionForUV(double iU, double iV, double& oDistortion) override;
  int DistributeDistortion(double iRatio, double& oLeast, double& oMost, double& oMean) override;
  int GetCellImage(QORCell* iCell, QORListPtrQORCell& ioImages, unsigned char iReverse = 0) override;
  void GetClosedSharpCorners(QORListPtrQORCell& oVertices) override;
  int SplitEdgesAtClosedSharpCorners(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge* oTouching,
                                     QORListPtrQOREdge* oOthers) override;
  void GetEdgesMustToTear(QORListPtrQOREdge& ioEdges) override;
  QORListPtrQOREdge ComputeEdgesMustToTear(QORListPtrQOREdge& ioEdges, int iStore) override;
  QORCell* GetImageInWorkBody(QORCell* iCell) override;
  bool IsFreeFormUnfold() override { return true; }

  /// For a flat shape that was not made here.
  void SetMappingFunction(const QORVar<QORPolyMeshMappingFunction>& iMapping) { _MappingFunction = iMapping; }

 private:
  enum State { Created, Running, Flattened, Unrolled = 4, Done };
  int _RunState = Created;
  QORVUXJournalList _cells;  // what became of each cell, from the input to the flat body
  struct JournalRelease {
    void operator()(QORVUXJournalList* iJournal) const { iJournal->Release(); }
  };
  std::unique_ptr<QORVUXJournalList, JournalRelease> _report;  // the part of the caller's journal that tells it
  std::unique_ptr<QORTornShell> _torn;
  std::unique_ptr<UnfoldMesh> _Mesh;
  std::unique_ptr<SkinBorders> _borders;
  std::unique_ptr<QORFlattener> _Flattener;
  std::unique_ptr<FlatMesh> _flat, _leastStrained;  // the second one for reports, before triangles were stiffened
  std::unique_ptr<QORConstraintManager> _ConstraintManager;
  std::vector<double> _TriangleWeights;
  std::unique_ptr<QORTopUVUnwrap> _UVUnwrapOperator;  // makes the mapping in place of the flat mesh
  std::optional<Hull> _hull;
  /// What an edge of the work body must run along at one of its ends, in the flat body.
  struct Heading {
    QORVertex* vertex;
    QOREdge* edge;
    QORUnfoldAnchor flat, goal;
  };
  std::optional<Heading> _heading;
  std::unordered_map<QOREdge*, QOREdge*> _flatEdges;  // of those in the work body

  QORUnfoldWireConstraints _WireConstraints;
  QORListPtrQORCell _CellsToFix;
  QORRawColldouble _CellsToFixAngles;
  bool _FittingWithAddedPoints = false;
  unsigned char _CreateUnfoldedShellTrackingAttribute = 0;
  bool _crosses = false;     // it was refused for that
  bool _lacksWay = false;    // no edges lead to where it must be torn
  bool _keepsLines = false;  // along which it could be: they stay in the model for who has asked
  double _coarser = 1;       // its mesh is, for a trial
  short _ARAPMode = 0;
  QORMeshingFunction _GQMMeshingFunction = nullptr;
  double _GaussianWeightLimits[2] = {1000, GetFlatLimit()}, _GaussianWeightScale = 3;  // curved, flat

  void ReadNumberedSettings(QORRecordFields& ioFields);
  void CheckReadConstraints();
  void ForgetFailedRun();
  bool RunRuledUnfoldIfPossible();
  QORBody* RunRuledUnfold();  // null where it cannot do the shell
  void TearAndCheck();
  std::vector<int> FindLinesToTear() const;
  void TreatForEdgesToTear();
  void CheckInputShell();
  void Tessellate();
  void CheckBorders();
  void ShowLinesToTear(QORVUXDiagnosis& ioMessage, const QORListPtrQORCell& iOtherwise);
  [[noreturn]] void FailWithoutWayToTear();
  void KeepEdgesToTear(const QORListPtrQOREdge& iEdges);
  QORListPtrQOREdge CompleteTears(const QORListPtrQOREdge& iKnown) const;
  [[noreturn]] void FailAsItCrosses(const QORListPtrQOREdge& iCrossing);
  void KeepTearsForStrain(double iShare);
  void ApplyConstraints();
  void Flatten();
  bool IsFree() const;
  bool MustPart() const;
  bool AvoidCrossing();
  bool TakeIfFree(std::unique_ptr<QORFlattener> iOther);
  void SaveFlattening() const;
  void RunARAP();
  std::vector<int> GetVerticesToStraighten() const;
  std::unique_ptr<QORFlattener> CreateFlattener();
  std::tuple<QORVertex*, QOREdge*, QORFace*> GetLocation() const;
  void TakeUnfoldLocation();
  void PlaceFlatMesh();
  void PlaceByPlane(QORUnfoldAnchor& oFlat, QORUnfoldAnchor& oGoal);
  void CorrectHeading();
  QORUnfoldAnchor GetFoldedAnchor(QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) const;
  void ComputeMapping();
  void ComputeResult();
  void Report();
  QORListPtrQOREdge GetCrossingEdges() const;  // of borders, in the flat shape
  void CheckResultSelfIntersection();
  void ReportDistortion(bool iOfResult);  // for a harness
  void ComputeGaps() const;
  void TellOfStrain();
  bool IsInPlace();
  void TellOfWireImages(QORVUXOutput& ioOut);
};

/// Of one piece of a ship's plating.
std::unique_ptr<QORTopFrFShellUnfoldImpl> QORCreateTopFrFShellUnfoldForShellExpansion(
    QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPiece, const QORTopFrFShellUnfoldImpl::Hull& iHull);
