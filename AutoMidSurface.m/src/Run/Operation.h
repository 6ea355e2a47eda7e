#pragma once
#include <map>
#include <memory>
#include <vector>

#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Persistence/BuildableObject.h"
#include "Persistence/Oracle.h"
#include "Persistence/PersistentOperator.h"
#include "Run/Statistics.h"

class QORRecordFields;
class QORSkinMesh;

/// The automatic mid-surface behind its operator: settings, the steps of a run, and what it found. See
/// QORAutoMidSurfaceOpe.h for its use.
class QORExport QORAutoMidSurfaceOpeImpl : public QORAutoMidSurfaceRun {
 public:
  QORAutoMidSurfaceOpeImpl(QORGeoFactory* iFactory, QORBody* iSolid, QORSoftwareConfiguration* iConfiguration);
  ~QORAutoMidSurfaceOpeImpl() override;
  int RunPersistentOperator() override;
  QORkyvAutoMidSurfaceContext* GetContext() const { return _Context.get(); }

  // Settings.
  long SetMaxThickness(double iThickness);
  long SetAutoMaxThickness(short iOn) { return _AutoMaxThickness = iOn, S_OK; }
  long SetOffsetMode(unsigned char iMode) { return _OffsetMode = iMode, S_OK; }
  long SetComputeNonManifoldResult(short iOn);
  long SetFlatShapeMode(short iMode);
  /// The middles of walls stay apart where these meet. In debug mode the variable
  /// QORAutoMidSurfaceBuildOnlyMinimalZones asks for it, too.
  long SetBuildOnlyMinimalZones(short iOn) { return _Context->_BuildOnlyMinimalZones = iOn, S_OK; }
  short GetBuildOnlyMinimalZones() const;

  // The steps of a run, in their order. A negative answer ends it.
  using Pairings = QORListPtrQORAutoMidSurfacePairing;
  using Groups = QORListPtrQORAutoMidSurfaceFacesGroup;
  /// How thick the part is, and which faces are its rims.
  long ComputeThickness();
  /// Which faces face each other across a wall. Raises when none do.
  long InitPairFaces();
  /// One group for each wall: pairings whose faces go on smoothly into each other on both sides.
  long InitFacesGroupByPropagation(Groups& ioGroups);
  /// Which sides of walls are one skin, and where skins of different walls meet.
  long BuildGraph(const Groups& iGroups);
  /// Finds arcs of the graph across what is no wall, and takes them out.
  long RunParasitePatternDetection();
  long RunParasitePatternFilter();
  /// Finds the places where walls meet, by their kinds, and those that belong together.
  long RunPatternDetection();
  long RunMicroPatternDetection();
  long RunMacroPatternDetection();
  long CreateJunctionSets();
  /// Where the middles of three walls would leave a hole, were they joined two by two. Older versions do that.
  long RunHoleDetection();
  long RunHoleGrouping();
  /// The surface in the middle of all walls, joined where they meet; or the middle of each wall for itself.
  long RunMidSurface(QORPersistentBody*& oResult, bool iApart);
  /// A zone for each wall, with what belongs to it of the result.
  long BuildMinimalZones();
  /// Joins the middles of walls kind by kind, by their junction sets. Older versions do that.
  long InitMidSurfaceRun(QORListPtrQORAutoMidSurfaceJunctionSetBO& oSets, QORListPtrQORAutoMidSurfaceHoleSetBO& oHoles);
  long RunJunctionSets(QORPersistentBody*& ioMiddle);
  bool JoinsByKind() const;
  /// How thick the part is on each face of the result.
  long AttachAutoMidSurfaceAttr(QORPersistentBody* iResult);
  long TreatMissingAttributes(QORPersistentBody* iResult);  // where no wall is: what the neighbours have
  /// Borders that end inside the part.
  long RunTrickyEdgeDetection(QORPersistentBody* iResult);
  /// Closes the middle along them where what closes it lies midway, too. The result may become another body.
  long RunRemoveHolesPostTreatment(QORPersistentBody*& ioResult);

  // What the run found out about the part.
  double GetMaxThickness() const override { return _MaxThickness; }
  double GetRealMaxThickness() const override { return _RealMaxThickness; }
  double GetReplayScale() const;  // of a model that is replayed in another size; else 1
  double GetAverageThickness() const { return _AverageThickness; }
  void GetListOfLateralFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_LateralFaces); }
  const QORListPtrQORFace& GetListOfLateralFaces() const override { return _LateralFaces; }
  void GetListOfCandidateLateralFaces(QORListPtrQORFace& oFaces) const { oFaces = _CandidateLateralFaces; }
  void GetListOfRemainingFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_RemainingFaces); }  // unpaired
  /// 1 and nothing changed when there are none. Levels of trust count only under the test level PairingsTL.
  long GetListOfPairingFaces(Pairings& oPairings, short iLeastTrust = 0, short iMostTrust = 4);
  long SetListOfPairingFaces(const Pairings& iPairings, bool iAppend);
  long SetListOfPairingFaces(QORAutoMidSurfacePairing* iPairing, bool iAppend);
  const std::vector<QORTopMiddle::Wall>& GetWalls() const override { return _Walls; }
  QORAutoMidSurfacePairing* GetPairingOfWall(int iPair) const override;
  const QORListPtrQORFace& GetMiddleOfGroup(QORAutoMidSurfaceFacesGroup* iGroup) override;

  // Where walls meet: found when first asked for. Types are those of QORAutoMidSurfaceGraph; 0: all of them.
  QORAutoMidSurfaceGraph* GetGraph() { return Explain(), _Graph.get(); }  // empty before it is built
  QORListPtrQORAutoMidSurfaceMicroJunction GetPatterns(int iType);
  QORListPtrQORAutoMidSurfaceMacroJunction GetMacroPatterns(int iType);
  const QORListPtrQORAutoMidSurfaceJunctionSet& GetJunctionSets() { return Explain(), _JunctionSets; }

  // How it ended.
  QORAutoMidSurfaceResultStatus GetStatus() const { return _Context->GetStatus(); }
  long GetTrickyEdges(QORListPtrQOREdge& oEdges) const;  // edges of the result that stay open; 1: none
  long SetTrickyEdges(const QORListPtrQOREdge& iEdges) { return _TrickyEdges = iEdges, S_OK; }
  short GetIsBackupResult() const { return _IsBackupResult; }
  void AppendAMSWarning(QORVUXDiagnosis* iWarning) override;
  void GetListOfWarnings(QORListPtrQORVUXDiagnosis& oWarnings, unsigned char iKeep) override;
  double GetComputedSuccessRate(short* oIsBackupResult = 0);
  /// Share of the part that the middle stands for, where matter was named that lies in no wall; else 1.
  double GetHeldShare();
  double ComputeRateByFaces();  // the rate where the test level SuccessRateComputation is 0
  void GetAMSRunCounts(double& oSuccessRate, QORAutoMidSurfaceRunCounts& oCounts);
  void SetExpectedAMSRunCounts(double iSuccessRate, int iNbAttributes, int iNbTrickyEdges, int iNbTrickyBoundaries,
                               const QORAutoMidSurfaceRunCounts& iCounts);
  int GetNbAttributes();

  // Records.
  void Describe(QORRecordFields& ioFields);
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;
  void Dump(QORVUXOutput& ioOut) override;

 private:
  void ForgetLastRun();
  bool IsStopped(int iCheckpoint);
  bool Find(Groups& ioGroups);
  /// Whether the run itself cannot do without junctions, or somebody watches them being found.
  bool NeedsJunctions() const;
  /// Finds junctions and zones, unless the run has done so. Most callers only want the middle.
  void Explain();
  void SettleZones();
  long CheckProfile();
  void Build();
  long BuildMiddle(QORPersistentBody*& oResult, bool iByKind);
  struct MiddleRun {  // what the kernel answered; without a result it failed
    QORPersistentBody* result = nullptr;
    std::vector<QORTopMiddle::Wall> walls;
    std::vector<QORTopMiddle::Bare> bare;
    std::vector<QORFace*> twice;
    std::shared_ptr<const QORSkinMesh> skin;
  };
  MiddleRun RunMiddle(bool iApart, bool iFlat);
  double GetAreaOf(const std::vector<QORTopMiddle::Wall>& iWalls) const;
  double GetBareShare(const std::vector<QORTopMiddle::Wall>& iWalls,
                      const std::vector<QORTopMiddle::Bare>& iPlaces) const;  // of both sides of them
  bool IsWhole(const QORPersistentBody* iResult) const;                     // nothing open, apart, missing or too much
  void BuildObjects(const QORListPtrQORAutoBaseBuildableObject& iObjects);  // each after those that it waits for
  void ForgetZones();
  void TakeResult(QORPersistentBody* iResult);
  void ReplaceResult(QORPersistentBody*& ioResult, QORPersistentBody* iNext);  // by one that was made of it
  void RemoveFormerResults(QORPersistentBody* iResult);
  int End();
  void Review(QORBody* iResult);
  const QORSkinMesh& GetSkinOfMiddle(QORBody* iMiddle);              // meshed anew when it is another one
  QORListPtrQORFace WarnOfMissingWalls(const QORSkinMesh& iMiddle);  // gives those that it named
  void UpdateMZPercReconnection();
  void WarnOfLumps(const QORSkinMesh& iMiddle, double iReach, const QORListPtrQORFace& iNamed);
  void FindBareFaces(const QORSkinMesh& iMiddle, const QORListPtrQORFace& iNamed, QORListPtrQORFace& ioWalls,
                     QORListPtrQORFace& oSmall);
  void WarnOfPieces(QORBody* iResult);
  void WarnOfJunctions();
  void DumpJunctionsToDoc() const;          // test level DumpJunctionsToDoc
  void InstanciateJunctionsBodies() const;  // debug level DebugJunctions
  QORkyvAutoMidSurfaceStatistics& GetStatistics();
  void RunNonManifoldSteps(QORPersistentBody*& ioResult);  // test levels RunTrimPieces, RunJoinNonManifold

  std::unique_ptr<QORTopOracle> _Oracle;  // of the zones, which belong to the context
  std::unique_ptr<QORkyvAutoMidSurfaceContext> _Context;
  double _MaxThickness = -1, _RealMaxThickness = 0, _AverageThickness = 0;
  unsigned char _OffsetMode = 0;
  short _AutoMaxThickness = 0, _ComputeNonManifoldResult = 0, _FlatShapeMode = 0, _IsBackupResult = 0;
  QORListPtrQORVUXDiagnosis _Warnings;
  QORListPtrQOREdge _TrickyEdges;
  std::shared_ptr<const QORWalls> _WallsOfPart;  // kept so that the kernel does not read the part again
  Pairings _Pairings;
  std::unique_ptr<QORAutoMidSurfaceGraph> _Graph;
  QORListPtrQORAutoMidSurfaceParasitePattern _ParasitePatterns;
  std::map<int, QORAutoMidSurfacePairing*> _PairingOfWall;
  std::map<QORAutoMidSurfaceFacesGroup*, QORListPtrQORFace> _MiddleOfGroup;  // filled when first asked for
  std::vector<QORTopMiddle::Wall> _Walls;
  std::vector<QORTopMiddle::Bare> _Bare;  // places without a middle, before openings were closed
  QORListPtrQORFace _Twice;               // sides of the walls in which two faces of the middle lie beside each other
  std::shared_ptr<const QORSkinMesh> _SkinOfMiddle;
  QORBody* _MeshedMiddle = nullptr;  // to which that skin belongs: the result, until openings are closed or sets joined
  QORListPtrQORFace _LateralFaces, _CandidateLateralFaces, _RemainingFaces;
  std::map<int, QORListPtrQORAutoMidSurfaceMicroJunction> _MicroJunctions;  // by the first type of their list
  std::map<int, QORListPtrQORAutoMidSurfaceMacroJunction> _MacroJunctions;
  QORListPtrQORAutoMidSurfaceJunctionSet _JunctionSets;
  bool _HasJunctions = false, _IsExplained = false;         // since the last run
  std::map<QORAutoMidSurfaceFacesGroup*, double> _Covered;  // share of each wall that has a middle
  std::unique_ptr<QORkyvAutoMidSurfaceStatistics> _Statistics, _ExpectedStatistics;
  int _ReferenceNbFaces = -1;  // of a recorded result
};
