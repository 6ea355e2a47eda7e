#pragma once
// What happened in a run, as numbers: recorded with a case, compared when it is replayed. -1 stands for "not counted".
#include "Geometry/Attributes.h"
#include "QORAutoBaseScan.h"

class QORGeoFactory;
class QORTopOracle;

class QORExport QORQWTAutoBaseCheckData : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORQWTAutoBaseCheckData);

 public:
  QORQWTAutoBaseCheckData() = default;
  ~QORQWTAutoBaseCheckData() override;
  QORQWTAutoBaseCheckData(const QORQWTAutoBaseCheckData&) = delete;
  static QORQWTAutoBaseCheckData* Of(QORTopOracle* iOracle);  // that of the run, or null

  void AddCreatedHardZone() { Add(_createdHardZones); }
  void RemoveCreatedHardZone() { _createdHardZones--; }
  void AddCreatedLinearZone() { Add(_createdLinearZones); }
  void AddFailedHardZone() { Add(_failedHardZones); }
  void AddFailedLinearZone() { Add(_failedLinearZones); }
  void AddSuccessfullyBuiltSphere() { Add(_spheres); }
  void AddSuccessfullyBuiltMultiCvCorner() { Add(_corners); }
  void AddSuccessfulMetaOperation() { Add(_metaOperations); }
  void ReportNewProgressBarState(int iState);  // they are summed up

  void SetNumberOfEdgesFilletedByManualBackup(int iNumber) { _backupEdges = iNumber; }
  void SetNumberOfSewings(int iAll, int iSuccessful) { _sewings = iAll, _successfulSewings = iSuccessful; }
  void SetNumberOfSewedZones(int iSewed, int iAll) { _sewedZones = iSewed, _zonesToSew = iAll; }
  void SetNumberOfSuccessfullyBuiltSpheres(int iNumber) { _spheres = iNumber; }
  void SetNumberOfSuccessfullyBuiltMultiCvCorners(int iNumber) { _corners = iNumber; }
  void SetProgressBarCheckSum(int iSum) { _progress = iSum; }
  void SetNumberOfRemainingConicalFaces(int iNumber) { _conicalFaces = iNumber; }
  void SetNumberOfCreatedLinearZones(int iNumber) { _createdLinearZones = iNumber; }
  void SetNumberOfCreatedHardZones(int iNumber) { _createdHardZones = iNumber; }
  void SetNumberOfSuccessfulMetaOperations(int iNumber) { _metaOperations = iNumber; }
  void SetCheckPreview(const QORListPtrQORAutoBaseScan& iScans);  // keeps copies

  int GetNumberOfSewings() const { return _sewings; }
  int GetNumberOfSuccessfulSewings() const { return _successfulSewings; }
  int GetNumberOfSewedZones() const { return _sewedZones; }
  int GetNumberOfCreatedLinearZones() const { return _createdLinearZones; }
  int GetNumberOfCreatedHardZones() const { return _createdHardZones; }
  int GetNumberOfFailedLinearZones() const { return _failedLinearZones; }
  int GetNumberOfFailedHardZones() const { return _failedHardZones; }

  /// For runs made of several runs: adds what this one counted to the other.
  void AddToOtherCheckData(QORQWTAutoBaseCheckData& ioOther) const;
  /// Whether a new run did what this record expects. Differences go to the trace. Without a factory previews are not
  /// compared.
  bool CheckResultCheckData(const QORQWTAutoBaseCheckData& iResult, QORGeoFactory* iFactory) const;

  void Dump(QORVUXOutput& ioOut) const override;
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;
  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();

 private:
  static void Add(int& ioNumber) { ioNumber = (ioNumber < 0 ? 0 : ioNumber) + 1; }
  struct Counter;
  static const Counter kCounters[];

  unsigned _version = 7;
  bool _checkPreview = false;
  QORListPtrQORAutoBaseScan _scans;  // its own
  int _backupEdges = 0, _sewings = -1, _successfulSewings = -1, _spheres = -1, _corners = -1, _progress = -1;
  int _conicalFaces = 0, _createdLinearZones = -1, _createdHardZones = -1, _failedLinearZones = -1;
  int _failedHardZones = -1, _metaOperations = -1, _sewedZones = -1, _zonesToSew = -1;
};
