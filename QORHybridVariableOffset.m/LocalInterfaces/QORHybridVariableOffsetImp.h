#pragma once
#include "QORhvoContext.h"
#include "Topology/Journal.h"

class QORRecordFields;
class QORhvoConstraintsComputerIntermediary;

/// The way of the whole run: which offset holds where, the offset of every area, and their join.
class QORHybridVariableOffsetImp {
 public:
  QORHybridVariableOffsetImp(QORTopOperator* iOwner, QORBody* iBaseSurface);
  ~QORHybridVariableOffsetImp();
  QORhvoHybridVariableOffsetContext& GetContext() { return _context; }

  void AppendSubBody(QORBody* iShell, short iOrientation, const QORListPtrQORFace& iFacesToRemove,
                     const double* iValue);
  void AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces);
  void AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd);
  void AppendWireBody(QORBody* iWire, const QORListValQORMathPoint& iPlaces, const QORRawColldouble& iValues);
  void AppendMediumWireBody(QORBody* iWire, double iValue);
  void SetLayDownTolerance(double iTolerance);
  void Describe(QORRecordFields& ioFields);

  void Run();
  QORBody* GetResult() const { return _result; }
  QORError* GetKeptError() const { return _keptError.get(); }
  void Dump(QORVUXOutput& ioOut) const;
  void DumpOutput(QORVUXOutput& ioOut) const;

 private:
  void ComputeConstraints();
  void DetectMediumCurves();
  void CheckMediumCurveIntersections();
  void ConnectedConstantSubBodiesCheckInput();
  void CreateSubBodyOffsetChildren();
  void OffsetOneByOne();
  void CreateSmoothZones(const QORhvoConstraintsComputerIntermediary& iOfAllAreas);
  void CreateOnlyOneSmoothZone(const QORhvoConstraintsComputerIntermediary& iOfAllAreas);
  void ComputeBoundaryBodies();
  QORBody* CreateBoundaryOfJoinedInputs(bool iOfConstant);
  void RunOnSubBodies();
  bool TakeFailedFaces();
  void RunJoin();
  void RunJoinWithAllSmoothZoneResults();
  void FinishResult();
  void AppendWarnings();

  QORhvoHybridVariableOffsetContext _context;
  std::unique_ptr<QORVUXJournalList> _journal;
  QORBody* _result = nullptr;
  QORBody* _boundaries[2] = {nullptr, nullptr};  // of all inputs, of the constant ones
  QORListPtrQORFace _removedFaces;               // on the way, because their offset failed
  QORListPtrQOREdge _edgesOfRemovedFaces;
  std::unique_ptr<QORTopOpInError> _keptError;
};
