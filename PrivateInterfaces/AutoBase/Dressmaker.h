#pragma once
// Sews built zones into the body, trial by trial. A strategist decides which zones are tried together; those that fail
// may be tried otherwise in the next pass.
#include <memory>

#include "AutoBase/Objects.h"

/// Zones that are sewn together.
class QORExport QORAutoBaseSewingTrial : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSewingTrial);

 public:
  explicit QORAutoBaseSewingTrial(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  void SetZones(const QORListPtrQORAutoBaseZone& iZones);  // each once
  const QORListPtrQORAutoBaseZone& GetZones() const { return _zones; }
  virtual bool IsSameAs(const QORAutoBaseSewingTrial& iOther) const;  // it would come to the same
  void GetBorderZones(QORListPtrQORAutoBaseZone& oZones) const;       // with a neighbour outside, or none

 private:
  QORListPtrQORAutoBaseZone _zones;
};

/// A walk over zones that are linked by their tracks.
class QORExport QORAutoBaseZoneAlgorithm : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseZoneAlgorithm);

 public:
  QORAutoBaseZoneAlgorithm(QORTopOracle* iOracle, const QORListPtrQORAutoBaseZone& iZones)
      : QOROracleObject(iOracle), _zones(iZones) {}
  virtual void Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) = 0;  // appends new trials
  void Run(QORListPtrQORAutoBaseSewingTrial& ioTrials);                  // with all marks cleared before and after

 protected:
  const QORListPtrQORAutoBaseZone& GetZones() const { return _zones; }
  /// All sewable zones reached across links. False: one that must be with them cannot be sewn.
  bool CollectConnectedZones(QORAutoBaseZone* iStart, QORListPtrQORAutoBaseZone& oZones,
                             QORListPtrQORAutoBaseZone& ioBorderZones) const;
  static void SetVisitedMark(const QORListPtrQORAutoBaseZone& iZones, bool iOn);

 private:
  const QORListPtrQORAutoBaseZone& _zones;
};

/// Groups by connection; a zone whose requirements the group does not meet is left out of it.
class QORExport QORAutoBaseIncompatibilitySolver : public QORAutoBaseZoneAlgorithm {
  QORVUXDeclareMetaClass(QORAutoBaseIncompatibilitySolver);

 public:
  using QORAutoBaseZoneAlgorithm::QORAutoBaseZoneAlgorithm;
  void SetContext(const QORListPtrQORAutoBaseZone* iNotToGroup) { _notToGroup = iNotToGroup; }
  void Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;

 private:
  const QORListPtrQORAutoBaseZone* _notToGroup = nullptr;
};

/// One trial for each connected set.
class QORExport QORAutoBaseConnectedZonesPlanner : public QORAutoBaseZoneAlgorithm {
  QORVUXDeclareMetaClass(QORAutoBaseConnectedZonesPlanner);

 public:
  using QORAutoBaseZoneAlgorithm::QORAutoBaseZoneAlgorithm;
  void Compute(QORListPtrQORAutoBaseSewingTrial& ioTrials) override;
};

/// How far hard zones may be divided.
struct QORExport QORHardZoneSubdivisionSpec : public QOROracleObject {
  QORVUXDeclareMetaClass(QORHardZoneSubdivisionSpec);

 public:
  explicit QORHardZoneSubdivisionSpec(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  bool enabled = false;
  double length = 0;
};

class QORExport QORAutoBaseDressmakerStrategist : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseDressmakerStrategist);

 public:
  explicit QORAutoBaseDressmakerStrategist(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  /// The cells are those at which the sewing failed, when it told.
  virtual void OnTrialFailed(QORAutoBaseSewingTrial*, const QORListPtrQORPersistentCell&) {}
  /// New trials for this pass; false: no further pass.
  virtual bool ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials);

  bool PlanPass(QORListPtrQORAutoBaseSewingTrial& oTrials);
  void SetConnectedZonesOnly(bool iOn) { _connectedZonesOnly = iOn; }
  int GetPassNumber() const { return _pass; }  // from 1
  void SetZones(const QORListPtrQORAutoBaseZone& iZones) { _zones = iZones; }
  const QORListPtrQORAutoBaseZone& GetZones() const { return _zones; }
  QORAutoBaseZone* FindZoneOfShell(QORPersistentCell* iFace) const;  // or null

 private:
  QORListPtrQORAutoBaseZone _zones;
  int _pass = 0;
  bool _connectedZonesOnly = false;
};

/// Joins zones that have no shells to sew: somebody lays them on the body as it is by then.
class QORExport QORAutoBaseZoneJoiner {
 public:
  virtual ~QORAutoBaseZoneJoiner() = default;
  /// The body with the zones of a trial, named after the former one; the caller's. Null when it fails, with the cells
  /// of the former one that are at fault, as far as they are known.
  virtual QORPersistentBody* Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody,
                                  QORPersistentCellsJournal* ioJournal, QORListPtrQORPersistentCell& oFailureCells) = 0;
};

class QORExport QORAutoBaseDressmaker : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseDressmaker);

 public:
  /// The zones were built into the construction body and go into the reference body, which stays as it is.
  QORAutoBaseDressmaker(QORTopOracle* iOracle, QORPersistentBody* iConstruction, QORPersistentBody* iReference,
                        const QORListPtrQORAutoBaseZone& iZones);
  ~QORAutoBaseDressmaker() override;

  void SetStrategist(QORAutoBaseDressmakerStrategist* iStrategist);  // taken over
  void SetFacesToKeep(const QORListPtrQORPersistentFace& iFaces) { _facesToKeep = iFaces; }
  void SetTrimAllFaces(bool iOn) { _trimAllFaces = iOn; }                     // else those beside the tracks
  void SetJoiner(QORAutoBaseZoneJoiner* iJoiner) { _joiner.reset(iJoiner); }  // taken over; nothing is sewn
  void SetSewingParameter(QORPersistentCellsJournal* iJournal) { _journal = iJournal; }
  void SetOperationFlag(bool iOn) { _operationFlag = iOn; }
  /// Faces of which some must stay, unless the zones lie on them.
  void AppendGroup(const QORListPtrQORPersistentFace& iFaces) { _groups.push_back(iFaces); }

  void Run();
  QORPersistentBody* GetSewnBody() const { return _current == _reference ? nullptr : _current; }  // the caller's

 private:
  struct Batch;
  bool SewTrial(QORAutoBaseSewingTrial& ioTrial, const QORListPtrQORAutoBaseSewingTrial& iFailed,
                QORListPtrQORPersistentCell& oFailureCells);
  void CollectBatch(const QORAutoBaseSewingTrial& iTrial, Batch& oBatch);
  bool SewShells(const Batch& iBatch, QORListPtrQORPersistentCell& oFailureCells);
  bool JoinZones(const QORAutoBaseSewingTrial& iTrial, QORListPtrQORPersistentCell& oFailureCells);
  QORPersistentBody* TrimSew(QORBody* iToSew, const Batch& iBatch, const QORListPtrQORPersistentCell& iZoneCells,
                             QORPersistentBody* iCurrent, QORListPtrQORFace& oFailureFaces);
  bool CheckGroupsKept(QORPersistentBody* iNew, const QORListPtrQORAutoBasePolyLineSupport& iSupports);

  QORListPtrQORAutoBaseZone _zones;
  QORPersistentBody *_current = nullptr, *_reference, *_construction;
  std::unique_ptr<QORAutoBaseDressmakerStrategist> _strategist;
  std::unique_ptr<QORAutoBaseZoneJoiner> _joiner;
  bool _operationFlag = false, _trimAllFaces = false;
  QORListPtrQORPersistentCell _sewnCells;
  QORListPtrQORPersistentFace _facesToKeep;
  QORPersistentCellsJournal* _journal = nullptr;
  std::vector<QORListPtrQORPersistentFace> _groups;
  int _sewings = 0, _successfulSewings = 0, _zonesSewn = 0;
};
