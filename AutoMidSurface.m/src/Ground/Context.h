#pragma once
#include <unordered_map>

#include "AutoMidSurface/Element.h"
#include "Base/Diagnosis.h"
#include "Ground/Debug.h"
#include "Ground/Pilot.h"
#include "Ground/StructureContext.h"
#include "Ground/TopoUtil.h"

enum QORAutoMidSurfaceResultStatus {
  AutoMidSurface_OK = 0,
  AutoMidSurface_UNDEFINED = 1,  // before the end of a run
  AutoMidSurface_INTERNAL_ERROR = 2,
  AutoMidSurface_PARTIAL = 4,
  AutoMidSurface_INTERRUPT = 8  // stays until the next run
};

/// Gathers what was found wrong during a run, and raises it as one error at its end.
class QORExport QORAutoMidSurfaceErrorManager {
 public:
  explicit QORAutoMidSurfaceErrorManager(QORkyvAutoMidSurfaceContext*) {}
  ~QORAutoMidSurfaceErrorManager();
  void AddDiagnosis(QORVUXDiagnosis* iDiagnosis) { _Diagnoses.Append(iDiagnosis); }  // takes the caller's reference
  void Forget();
  [[noreturn]] void ThrowPartialResultError();
  [[noreturn]] void ThrowCurrentRestrictionError();

 private:
  [[noreturn]] void Throw(const char* iKey);
  QORListPtrQORVUXDiagnosis _Diagnoses;
};

/// What the steps of one run share. The operator makes one, which lasts as long as itself; everything that a step finds
/// out belongs to one of its chains.
class QORExport QORkyvAutoMidSurfaceContext : public QORkyvPersistentContext {
  QORVUXDeclareMetaClass(QORkyvAutoMidSurfaceContext);

 public:
  QORkyvAutoMidSurfaceContext(QORGeoFactory* iFactory, QORAutoMidSurfaceRun* iOperator);
  ~QORkyvAutoMidSurfaceContext() override;
  bool IsInterrupted(short iFlag, int iCheckpoint, const char* iSource) override;  // the status says so from then on
  void Dump(QORVUXOutput& ioOut) const override;

  // Short for what most steps read.
  short GetLevel(QORAutoMidSurfacePilot::Versioning iWhich) const { return _Pilot[iWhich]; }
  short GetLevel(QORAutoMidSurfacePilot::Test iWhich) const { return _Pilot[iWhich]; }
  short GetLevel(QORAutoMidSurfacePilot::Debug iWhich) const { return _Pilot[iWhich]; }
  QORAutoMidSurfaceRun* GetOperator() const { return _Operator; }  // null in tests of single steps
  QORPersistentBody* GetInputPersistentBody();
  /// The elements of one kind: for (auto* pairing : context->GetElements<QORAutoMidSurfacePairing>(PairingChain))
  template <class Class>
  QORMidSurfaceElements<Class> GetElements(QORkyvAutoMidSurfaceAlgoElt::Chain iChain) const {
    return QORMidSurfaceElements<Class>(GetChain(iChain));
  }

  /// What an earlier run found out about its end, its graph and its joints. Elements stay in their chains.
  void ForgetLastRun();

  QORAutoMidSurfaceResultStatus GetStatus() const { return _Status; }
  void SetStatus(QORAutoMidSurfaceResultStatus iStatus);
  /// The status that a failed step leaves: interrupted, or an error.
  void SetStatusOf(long iResult);

  // The graph of the run, which the operator owns.
  void SetGraph(QORAutoMidSurfaceGraph* iGraph) { _Graph = iGraph; }
  QORAutoMidSurfaceGraph* GetGraph() const { return _Graph; }
  bool HasJunctions() const;         // also while nobody has looked yet
  bool IsSimplePlateGraph() const;   // each solid is one wall
  bool IsSimpleLShapeGraph() const;  // two walls that meet in one bend

  // Settings.
  void SetPartitioningMode(int iMode) { _PartitioningMode = iMode; }
  int GetPartitioningMode() const { return _PartitioningMode; }
  void SetFlatShapeMode(short iMode) { _FlatShapeMode = iMode; }
  bool IsForFlatShape() const;  // by this setting, a test level or the environment

  // Junctions that the hull of the part goes through. A macro junction stands for its micro junctions.
  long AddToHullContext(QORAutoMidSurfaceJunction* iJunction);                 // 1: it is there already
  long GetHullContext(QORListPtrQORAutoMidSurfaceJunction& oJunctions) const;  // 1: none, and nothing changed
  long ResetHullContext();
  bool IsInHullContext(QORAutoMidSurfaceJunction* iJunction) const;
  bool IsUpArcOfHullContextJunction(QORAutoMidSurfaceArc* iArc) const;

  // Bodies between the steps. The pointers are nulled; what the run keeps stays.
  void RemovePersistentBody(QORPersistentBody*& ioBody);
  void RemoveBody(QORBody*& ioBody, bool iWithPairingAttributes = false);
  /// An earlier form of the result: zones know the middles of their walls by its names until the run ends.
  void RemoveAtEnd(QORPersistentBody* iBody);
  void RemoveDelayedBodies();
  static bool StillExists(QORPersistentBody* iBody);
  /// Says from which bodies a new one was made. Only the very first ones of a row are kept as its origins.
  void RegisterBodyOrigins(QORPersistentBody* iBody, const QORListPtrQORPersistentBody& iSources);
  void RegisterBodyOrigins(QORPersistentBody* iBody, QORPersistentBody* iSource);
  /// The origins of all of them; a body without any stands for itself.
  void GetBodyOrigins(const QORListPtrQORPersistentBody& iBodies, QORListPtrQORPersistentBody& oOrigins) const;
  void GetBodyOrigins(QORPersistentBody* iBody, QORListPtrQORPersistentBody& oOrigins) const;  // none: empty

  // Edges along which walls were joined.
  long AddJunctionEdges(const QORListPtrQORPersistentEdge& iEdges);
  long AddLateralJunctionEdges(const QORListPtrQORPersistentEdge& iEdges);
  long GetJunctionEdges(QORListPtrQORPersistentEdge& oEdges) const;
  long GetLateralJunctionEdges(QORListPtrQORPersistentEdge& oEdges) const;

  // Read and written by the steps.
  short _CastedParts = 0;  // a moulded part: tapered walls, fillets
  short _BuildOnlyMinimalZones = 0;
  bool _MayStop = true;  // false: a question is answered after the run, which ends whatever the caller wants of runs
  short _IsProfiledPart = 0;
  int _ProfiledTrustLevel = 0;  // 1 to 3
  short _FlatShapeMode = 0;
  QORAutoMidSurfacePilot _Pilot;
  QORAutoMidSurfaceStructureContext _StructureContext;
  QORAutoMidSurfaceTopoUtil _TopoUtil;
  QORAutoMidSurfaceDebug _Debug;
  QORAutoMidSurfaceErrorManager _ErrorManager;
  QORListPtrQORPersistentBody _KeptBodies;

 private:
  QORAutoMidSurfaceRun* const _Operator;
  QORAutoMidSurfaceResultStatus _Status = AutoMidSurface_UNDEFINED;
  QORAutoMidSurfaceGraph* _Graph = nullptr;
  int _PartitioningMode = 0;
  QORListPtrQORAutoMidSurfaceJunction _HullContext;
  QORListPtrQORPersistentBody _DelayedBodies;  // to be removed at the end of the run, or with this class
  std::unordered_map<QORPersistentBody*, QORListPtrQORPersistentBody> _BodyOrigins;
  QORListPtrQORPersistentEdge _JunctionEdges, _LateralJunctionEdges;
};
