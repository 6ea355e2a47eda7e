#pragma once
#include <memory>

#include "Geometry/Factory.h"
#include "QORhvoAlgoElt.h"
#include "QORhvoPilot.h"
#include "Topology/Operator.h"

class QORhvoConstraintsComputerContext;
class QORhvoHybridVariableOffsetContext;

/// What all elements of a run share: factory, operator, tolerances, levels, and the chains that own the elements.
class QORhvoContext : public QORVUXVirtual {
 public:
  QORhvoContext(QORBody* iBody, QORTopOperator* iOperator);
  ~QORhvoContext() override;

  virtual QORhvoConstraintsComputerContext* GetAsConstraintsComputerContext() { return nullptr; }
  virtual QORhvoHybridVariableOffsetContext* GetAsHybridVariableOffsetContext() { return nullptr; }
  virtual QORhvoChainMaster* GetAnomalyChainMaster() = 0;

  QORGeoFactory* GetFactory() const { return _factory; }
  QORTopOperator* GetOperator() const { return _operator; }
  QORSoftwareConfiguration* GetConfiguration() const { return _operator->GetSoftwareConfiguration(); }
  QORTopData GetData(QORVUXJournalList* iJournal = nullptr) const { return {GetConfiguration(), iJournal}; }
  const QORhvoPilot& GetPilot() const { return _pilot; }
  bool IsWarningModeOn() const { return _operator->GetWarningMode() == QORVUXWarningCollect; }
  int GetNextTag() { return ++_elements; }

  // Tolerances.
  double GetResolution() const { return _resolution; }  // of lengths
  double GetValueTolerance() const;                     // of offset values
  double GetScale() const;
  bool AreSameValues(double iFirst, double iSecond) const;

  // Chains, in the order of a list that each kind of run has.
  int GetNbChains() const { return int(_chains.size()); }
  QORhvoChainMaster* GetChainMaster(int iRank) const;
  void CheckValid() const;

  // Bodies on the way.
  void RemoveObject(QORGeometry* iObject);    // with what only it uses; null is allowed
  void AddBodyToClean(QORBody* iBody) const;  // goes at the end of the run

  /// Hands the warnings of an operator inside this one to its caller.
  void TransferWarnings(QORTopOperator* iInternal);
  /// Writes all elements to the files that debug switches name.
  void DumpElements(const char* iSuffix);

  double layDownTolerance;
  short modelerMode = 0;  // above 0 intermediate bodies get names and colours

 protected:
  void AddChain(const char* iName) { _chains.push_back(std::make_unique<QORhvoChainMaster>(iName)); }

 private:
  QORTopOperator* _operator;
  QORGeoFactory* _factory;
  const QORhvoPilot _pilot;
  double _resolution;
  int _elements = 0;
  std::vector<std::unique_ptr<QORhvoChainMaster>> _chains;
  mutable QORListPtrQORBody _toClean;
};

/// Writes how long a step took, when a debug switch asks for steps of this level.
class QORhvoTimer {
 public:
  QORhvoTimer(const QORhvoContext& iContext, int iLevel, const char* iStep, int iNumber = 0);
  QORhvoTimer(const QORhvoTimer&) = delete;
  ~QORhvoTimer();

 private:
  int _handle = -1;
  std::string _step;
};

class QORhvoInputVertex;
class QORhvoInputWire;
class QORhvoSubBodyOffset;

/// The run of the operator itself, with the options of its caller.
class QORhvoHybridVariableOffsetContext : public QORhvoContext {
 public:
  enum Chain { SubBody, InputW, InputV, Connect, SthZone, CCInter, Anomaly, SthZSpltr, HvoBox };

  QORhvoHybridVariableOffsetContext(QORBody* iBaseSurface, QORTopOperator* iOperator);
  ~QORhvoHybridVariableOffsetContext() override;
  QORhvoHybridVariableOffsetContext* GetAsHybridVariableOffsetContext() override { return this; }
  QORhvoChainMaster* GetAnomalyChainMaster() override { return GetChainMaster(Anomaly); }
  QORBody* GetInputBody() const { return _inputBody; }

  std::vector<QORhvoSubBodyOffset*> GetSubBodies() const;       // newest first, as the next ones
  std::vector<QORhvoSubBodyOffset*> GetInputSubBodies() const;  // those that the caller gave
  std::vector<QORhvoInputWire*> GetInputWires() const;
  std::vector<QORhvoInputVertex*> GetInputVertices() const;
  std::vector<QORhvoSmoothZone*> GetSmoothZones() const;
  /// The element of a body of the caller. Null when there is none, unless it is required.
  QORhvoSubBodyOffset* GetSubBodyOffset(const QORBody* iBody, bool iRequired) const;
  QORhvoInputWire* GetInputWire(const QORBody* iWire, bool iRequired) const;

  bool IsVariableAreasAutomaticSplitActive() const;

  // Progress in percent: 20 for the constraints, 70 for the areas by the number of their faces, 10 for the join.
  void BeginProgress() { _progress = 0; }
  void AddConstraintsProgress() { AddProgress(20); }
  void SetSubBodyProgress(int iFaces);
  void AddJoinProgress() { AddProgress(10); }

  // Options.
  short multiConstantMode = 1, mediumCurveMode = 0, partialResultMode = 0, compositeOptionsMode = 0;
  short linearDeformationMode = 0, tangentMultiConstantAllowedMode = 0, volumicSimplificationMode = 1;
  bool offsetMixte = false, localRegularization = false, deviationMode = false, thickSurfaceMode = false;
  double deviationAllowed = 0;
  short variableAreasAutomaticSplit = 0, g0Hermetization = 0, g1Smoothing = 0;
  double g0HermetizationTarget, g1SmoothingTarget = 0.5;
  int facesToOffset = 0;  // of all areas
  bool hasTriedJointly = false;

 private:
  void ReadEnvironment();
  void AddProgress(double iPercent);
  QORBody* _inputBody;
  double _progress = 0;
};
