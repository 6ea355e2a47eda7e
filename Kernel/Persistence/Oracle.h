#pragma once
// What all working objects of an automatic operator know of their run.
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "Base/Diagnosis.h"
#include "Persistence/PersistentCell.h"

class QORAutoBaseProgressBar;
class QORCurve;
class QORMathPoint;
class QORMathVector;
class QORPoint;
class QORSoftwareConfiguration;
class QORTolerance;
class QORVUXAttribute;
class QORVUXAttrId;
class QORVUXProgressBar;

/// One for each run. Owns nothing that it was given. Several threads may use it.
class QORExport QORTopOracle : public QORTopRibObject {
  QORVUXDeclareMetaClass(QORTopOracle);

 public:
  QORTopOracle(QORSoftwareConfiguration* iConfiguration, const QORTolerance& iTolerance,
               QORAutoBaseThreadContext* iContext, QORPersistentCellFactory* iNames);
  ~QORTopOracle() override;
  QORTopOracle(const QORTopOracle&) = delete;
  void ThrowIfInterrupted() override { CheckForInterruption(); }

  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration; }
  QORPersistentCellFactory* GetPersistentCellFactory() const { return _names; }
  QORAutoBaseThreadContext* GetThreadContext() const { return _context; }
  QORSoftwareConfiguration& SoftwareConfiguration() const { return *QORVUXCheck(_configuration); }
  QORPersistentCellFactory& PersistentCellFactory() const { return *QORVUXCheck(_names); }
  const QORTolerance& Tolerance() const { return _tolerance; }

  /// What the user must be told: the run looks for it and raises it at its end. The first one is kept, taken over.
  void AttachError(QORError* iError, short = 0);
  bool NoErrorAttached() const { return !GetAttachedError(); }
  QORError* GetAttachedError() const;
  QORError* DetachError();  // the caller's

  void SendWarning(QORVUXDiagnosis* iWarning, short = 0);  // queues a reference of its own
  bool AreWarningsOn() const;
  void RemoveWarning(int iMessageNumber);
  void ReallySendWarnings();  // to the master operator

  void SetVUXProgressBar(QORVUXProgressBar* iBar);
  QORVUXProgressBar* GetVUXProgressBar() const;     // a silent one stands in
  QORAutoBaseProgressBar* ReadProgressBar() const;  // steps of the run on that bar; never null
  void CheckForInterruption();                      // raises the interruption error

  // Switches, all off at first.
  void ActivateOracleSwitch(bool iOn) { _switch = iOn; }  // end caps are limited, newer wall fillets are chosen
  bool IsOracleSwitchActivated() const { return _switch; }
  bool GetTrimRibbonOption() const { return _trimRibbon; }
  void SetTrimRibbonOption(bool iOn) { _trimRibbon = iOn; }
  bool GetCollisionToleranceFlag() const { return _collisionTolerance; }
  void SetCollisionToleranceFlag(bool iOn) { _collisionTolerance = iOn; }
  void ForceParanoidMode() { _paranoid = true; }  // extra checks, the same results
  bool IsParanoid() const { return _paranoid; }

  virtual void OnProgress(int) {}  // each state that is reported
  virtual QORVUXAttribute* ReadCheckData() { return nullptr; }

 private:
  QORSoftwareConfiguration* _configuration;
  const QORTolerance& _tolerance;
  QORAutoBaseThreadContext* _context;
  QORPersistentCellFactory* _names;
  mutable std::mutex _mutex;
  QORError* _error = nullptr;
  QORListPtrQORVUXDiagnosis _warnings;
  QORVUXProgressBar *_bar = nullptr, *_silent;
  std::unique_ptr<QORAutoBaseProgressBar> _steps;
  bool _switch = false, _trimRibbon = false, _collisionTolerance = false, _paranoid = false;
};

/// A working object of a run.
class QORExport QOROracleObject : public QORTopRibTraceObject {
  QORVUXDeclareMetaClass(QOROracleObject);

 public:
  explicit QOROracleObject(QORTopOracle* iOracle) : _oracle(iOracle) {}
  void ThrowIfInterrupted() override;
  virtual const char* GetClassName() const;
  QORTopOracle* GetOracle() const { return _oracle; }
  [[noreturn]] void AutoFilletInternalError(const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) const;
  void AutoFilletTrace(const char* iText, int iLevel = 0);
  // For a viewer, which is not there: nothing is made, the answer is null. Colours are 0xRGB.
  QORGeometry* ShowPoint(const QORMathPoint&, int = 0) const { return nullptr; }
  QORGeometry* ShowLine(const QORMathPoint&, const QORMathPoint&, int = 0) const { return nullptr; }
  QORGeometry* ShowVector(const QORMathPoint&, const QORMathVector&, int = 0) const { return nullptr; }

 protected:
  const char* GetTraceName() const override { return GetClassName(); }

 private:
  QORTopOracle* _oracle;
};

/// Progress in named steps. Each step takes its share of the bar by weight; a child bar fills a step of its parent.
///
///   bar.AddStep(-2, 1);
///   bar.AddStep(-4, 3);
///   bar.StartStep(-4, zones);
///   for (i …) bar.SetSubstep(i);
class QORExport QORAutoBaseProgressBar : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORAutoBaseProgressBar);

 public:
  explicit QORAutoBaseProgressBar(QORTopOracle* iOracle, int iUnits = 100, QORAutoBaseProgressBar* iParent = 0);
  ~QORAutoBaseProgressBar() override;
  QORAutoBaseProgressBar(const QORAutoBaseProgressBar&) = delete;
  void AddStep(int iStep, double iWeight);
  void StartStep(int iStep, int iSubsteps = 1);  // those before it are done; unknown steps are passed over
  void StartStepWithChildBar(int iStep, QORAutoBaseProgressBar* iChild);
  void SetSubstep(int iDone);
  void ForceComplete();
  double GetRatio() const { return _ratio; }  // done, from 0 to 1

 private:
  struct Step {
    int id;
    double weight;
  };
  void Fill(QORAutoBaseProgressBar* iParent);
  double RatioOf(double iDoneOfStep) const;
  void Report(double iRatio);

  QORTopOracle* _oracle;
  int _units;
  QORAutoBaseProgressBar* _parent = nullptr;  // set while it fills a step there
  QORAutoBaseProgressBar* _child = nullptr;
  std::vector<Step> _steps;
  size_t _current = 0;
  int _substeps = 1;
  double _ratio = 0;
};

/// Puts attributes of one kind on cells, and takes them away when it goes.
class QORExport QORAutoBaseAttributeManager {
 public:
  explicit QORAutoBaseAttributeManager(QORVUXAttrId* iKind) : _kind(iKind) {}
  ~QORAutoBaseAttributeManager();
  QORAutoBaseAttributeManager(const QORAutoBaseAttributeManager&) = delete;
  void PutAttributeOnCell(QORVUXAttribute* iAttribute, QORCell* iCell);  // replaces one of its kind

 private:
  QORVUXAttrId* _kind;
  std::vector<std::pair<QORCell*, QORVUXAttribute*>> _put;  // with a reference to both
};

/// Geometry to look at while debugging, removed with it.
class QORExport QORAutoBaseGeometryContainer {
 public:
  explicit QORAutoBaseGeometryContainer(QORGeoFactory* iFactory) : _factory(iFactory) {}
  ~QORAutoBaseGeometryContainer();
  QORAutoBaseGeometryContainer(const QORAutoBaseGeometryContainer&) = delete;
  void Add(QORGeometry* iObject) { _objects.push_back(iObject); }

 private:
  QORGeoFactory* _factory;
  std::vector<QORGeometry*> _objects;
};
