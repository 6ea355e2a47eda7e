#pragma once
#include <map>
#include <memory>

#include "AutoMidSurface/Context.h"
#include "Persistence/PersistentOperator.h"

class QORMidSurfaceFound;
class QORkyvAutoMidSurfaceStatistics;

/// The automatic mid-surface behind its operator: settings, the road of a run, and what it found. See
/// QORAutoMidSurfaceOpe.h for its use.
class QORExport QORAutoMidSurfaceOpeImpl : public QORPersistentExtTopOperator {
 public:
  QORAutoMidSurfaceOpeImpl(QORGeoFactory* iFactory, QORBody* iSolid, QORSoftwareConfiguration* iConfiguration);
  ~QORAutoMidSurfaceOpeImpl() override;
  int RunPersistentOperator() override;
  QORkyvAutoMidSurfaceContext* GetContext() const { return _Context.get(); }

  // Settings.
  long SetMaxThickness(double iThickness);
  long SetAutoMaxThickness(short iOn);
  long SetOffsetMode(unsigned char iMode);
  long SetComputeNonManifoldResult(short iOn);
  long SetFlatShapeMode(short iMode);
  long SetBuildOnlyMinimalZones(short iOn);
  short GetBuildOnlyMinimalZones() const { return _Context->_BuildOnlyMinimalZones; }

  // What the run found out about the part.
  double GetMaxThickness() const { return _MaxThickness; }  // given, or measured and rounded up; -1: none
  double GetRealMaxThickness() const { return _RealMaxThickness; }
  double GetAverageThickness() const { return _AverageThickness; }
  void GetListOfLateralFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_LateralFaces); }
  const QORListPtrQORFace& GetListOfLateralFaces() const { return _LateralFaces; }
  void GetListOfCandidateLateralFaces(QORListPtrQORFace& oFaces) const { oFaces = _CandidateLateralFaces; }
  void GetListOfRemainingFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_RemainingFaces); }
  /// 1 and nothing changed when there are none. Levels of trust count only under the test level PairingsTL.
  long GetListOfPairingFaces(QORListPtrQORAutoMidSurfacePairing& oPairings, short iLeastTrust = 0,
                             short iMostTrust = 4) const;
  long SetListOfPairingFaces(const QORListPtrQORAutoMidSurfacePairing& iPairings, bool iAppend);
  long SetListOfPairingFaces(QORAutoMidSurfacePairing* iPairing, bool iAppend);

  // Where walls meet. Types are those of QORAutoMidSurfaceGraph.
  QORAutoMidSurfaceGraph* GetGraph() const { return _Context->GetGraph(); }
  const QORListPtrQORAutoMidSurfaceMicroJunction& GetPatterns(int iType) const { return MicroJunctions(iType); }
  const QORListPtrQORAutoMidSurfaceMacroJunction& GetMacroPatterns(int iType) const { return MacroJunctions(iType); }
  const QORListPtrQORAutoMidSurfaceJunctionSet& GetJunctionSets() const { return _JunctionSets; }

  // How it ended.
  QORAutoMidSurfaceResultStatus GetStatus() const { return _Context->GetStatus(); }
  long GetTrickyEdges(QORListPtrQOREdge& oEdges) const;  // edges of the result that stay open; 1: none
  long SetTrickyEdges(const QORListPtrQOREdge& iEdges) { return _TrickyEdges = iEdges, S_OK; }
  short GetIsBackupResult() const { return _IsBackupResult; }
  /// Takes the reference. One that tells the same about the same place is there once.
  void AppendAMSWarning(QORVUXDiagnosis* iWarning);
  void GetListOfWarnings(QORListPtrQORVUXDiagnosis& oWarnings, unsigned char iKeep);  // 0: they become the caller's

 private:
  QORListPtrQORAutoMidSurfaceMicroJunction& MicroJunctions(int iType) const;
  QORListPtrQORAutoMidSurfaceMacroJunction& MacroJunctions(int iType) const;

  std::unique_ptr<QORkyvAutoMidSurfaceContext> _Context;
  double _MaxThickness = -1, _RealMaxThickness = 0, _AverageThickness = 0;
  unsigned char _OffsetMode = 0;
  short _AutoMaxThickness = 0, _ComputeNonManifoldResult = 0, _FlatShapeMode = 0, _IsBackupResult = 0;
  QORListPtrQORVUXDiagnosis _Warnings;
  QORListPtrQOREdge _TrickyEdges;
  QORListPtrQORAutoMidSurfacePairing _Pairings;
  QORListPtrQORFace _LateralFaces, _CandidateLateralFaces, _RemainingFaces;
  mutable std::map<int, QORListPtrQORAutoMidSurfaceMicroJunction> _MicroJunctions;  // by the first type of their list
  mutable std::map<int, QORListPtrQORAutoMidSurfaceMacroJunction> _MacroJunctions;
  QORListPtrQORAutoMidSurfaceJunctionSet _JunctionSets;
};
