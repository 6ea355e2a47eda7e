#pragma once
#include <vector>

#include "Base/Diagnosis.h"
#include "Base/Operator.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"
#include "Topology/JournalList.h"

class QORCellManifoldsManager;
class QORContextForFastRun;
class QORContextForFastRunExt;
class QORDeclarativeManifoldAgent;
class QORPGMDRepBehavior;
class QORTopOperator;
class QORVUXCellTracker;
class QORVUXProgressBar;
class QORVUXQWTScaleManager;
class QORVUXVoBTool;

/// Part that an object plays in a run.
enum QORTopCheckJournalType {
  QORTopOtherInput = 32,  // used, not covered by the journal
  QORTopMainInput = 33,   // covered by the journal
  QORTopReference = 34    // not checked
};

/// A recorded result.
class QORExport QORTopCheckJournal : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORTopCheckJournal);

 public:
  QORTopCheckJournal(QORGeoFactory* iFactory, QORBody* iBody, QORVUXJournalList* iJournal);  // takes the journal over
  ~QORTopCheckJournal() override;
  QORBody* GetOutputBody() const { return _body; }
  QORVUXJournalList* GetJournal() const { return _journal; }
  QORGeoFactory* GetFactory() const { return _factory; }

 private:
  QORGeoFactory* _factory;
  QORBody* _body;
  QORVUXJournalList* _journal;
};

/// Implementation of a topological operator: result, warnings, declared objects. The operator in front of it offers the
/// same calls under the same names and passes them on.
class QORExport QORExtTopOperator : public QORExtGeoOperator {
 public:
  explicit QORExtTopOperator(QORGeoFactory* iFactory = 0, const QORTopData& iData = QORTopData());
  ~QORExtTopOperator() override;

  virtual QORBody* GetResult();
  virtual QORBody* GetResult(QORVUXJournalList* ioJournal);  // the journal is filled too
  void SetResult(QORBody* iBody);
  void SetFreezeMode(int iMode) { _freeze = QORBodyFreezeMode(iMode); }
  QORBodyFreezeMode GetFreezeMode() const { return _freeze; }
  QORVUXJournalList* GetJournal() const { return GetTopData().GetJournal(); }
  using QORExtGeoOperator::GetTopData;
  void GetTopData(QORTopData& oData) const { oData = GetTopData(); }

  QORTopOpInError* GetWarning() const;            // a new one with the diagnoses of the run, the caller's; or null
  void AppendWarning(QORVUXDiagnosis* iWarning);  // adds a reference of its own
  void RemoveAllWarning();
  /// Tells the caller what was left undone, and at which cells. The key is one of the module's messages.
  void Warn(const char* iKey, const QORAnyCells& iCells = {});
  /// Ends the run with an error at these cells.
  [[noreturn]] void Fail(const char* iKey, const QORAnyCells& iCells = {}) const;

  // What a recording holds and what the journal must cover.
  void AddInputBody(QORBody* iBody, QORTopCheckJournalType iType);
  void AddInputObject(QORIVUXObject* iObject, QORTopCheckJournalType iType);
  void GetInputObjects(QORTopCheckJournalType iType, QORListPtrQORIVUXObject& ioObjects) const;
  void RemoveInputObjects() { _inputs.clear(); }
  void SetFullyDefinedForInputAndOutputObjects(int iYes) { _fullyDefined = iYes; }
  int IsFullyDefinedForInputAndOutputObjects() const { return _fullyDefined; }
  virtual void RequireDefinitionOfInputAndOutputObjects() {}

  /// Adds what is to look for features in the result, such as a QORFilletManifoldCreator.
  virtual void AddDeclarativeManifoldAgents(QORCellManifoldsManager*) {}
  virtual int Is_PolyInputs_Allowed() { return 0; }

  // The common part of every record; the block of the operator follows.
  void WriteInput(QORVUXStream& ioStream) override;
  void WriteTopOutput(QORVUXStream& ioStream) override;
  QORTopCheckJournal* ReadTopOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override;

 private:
  friend class QORTopOperator;
  struct Input {
    QORWatched<QORIVUXObject> object;
    QORTopCheckJournalType type;
  };

  QORBodyFreezeMode _freeze = QORBodyFreezeOn;
  QORWatched<QORBody> _result;
  QORListPtrQORVUXDiagnosis _warnings;
  std::vector<Input> _inputs;
  /// What broken-off runs had made. It is out of the factory, but members of the operator may point at it still.
  std::vector<QORWatched<QORGeometry>> _remains;
  bool _fullyDefined = false;
};

/// An operator whose result is a body. Set it up, run it, read result, journal and warnings, delete it.
class QORExport QORTopOperator : public QORVUXOperator {
  QORVUXDeclareMetaClass(QORTopOperator);

 public:
  /// Owns the extension; without one it makes a plain one.
  QORTopOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze = QORBodyFreezeOn,
                 QORExtTopOperator* iExtension = 0);
  ~QORTopOperator() override;

  int Run() override;
  QORTopOperator* IsTopological() override { return this; }
  virtual QORBody* GetResult();
  virtual QORBody* GetResult(QORVUXJournalList* ioJournal);  // the journal is filled too
  virtual void RequireDefinitionOfInputAndOutputObjects();   // declares the objects of the run
  virtual void GetInputObjectsForJournal(unsigned char& oComplete, QORListPtrQORIVUXObject& ioObjects,
                                         QORTopCheckJournalType iType, unsigned = 0);
  virtual unsigned char HasConsistentResult(int& oCount, QORError**& oErrors) const;
  virtual void SetSoftwareConfiguration(QORSoftwareConfiguration* iConfiguration);
  virtual unsigned char GivesBodyAsResult() const { return 1; }
  virtual unsigned char GivesValidJournalAsResult(QORVUXJournalList** oJournal = 0) const;
  virtual QORContextForFastRun* GetContextForFastRun(unsigned char) { return nullptr; }
  virtual QORVUXCellTracker* CreateCellTracker();  // images in the result; the caller deletes it
  virtual void SetVoBTool(QORVUXVoBTool*) {}
  virtual void GetVoBResults(QORListPtrVUXVoidP&, unsigned char, unsigned char& oComplete) { oComplete = 0; }
  virtual void SetDRepBehavior(QORPGMDRepBehavior*) {}
  virtual void SetFailsafeMode(unsigned char iOn) { _failsafe = iOn; }
  virtual unsigned char GetFailsafeMode() { return _failsafe; }
  virtual void GetFailsafeDiagnosis(QORListPtrQORVUXDiagnosis&) {}
  virtual void ReadInputBodies(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioOthers);

  void SetResult(QORBody* iBody) { Extension().SetResult(iBody); }
  void SetFreezeMode(int iMode) { Extension().SetFreezeMode(iMode); }  // 0: the result stays editable
  QORBodyFreezeMode GetFreezeMode() const { return Extension().GetFreezeMode(); }
  QORVUXJournalList* GetJournal() const { return Extension().GetJournal(); }
  void GetTopData(QORTopData& oData) const { Extension().GetTopData(oData); }
  QORTopOpInError* GetWarning() const { return Extension().GetWarning(); }  // the caller's
  void AppendWarning(QORVUXDiagnosis* iWarning) { Extension().AppendWarning(iWarning); }
  void RemoveAllWarning() { Extension().RemoveAllWarning(); }
  void Warn(const char* iKey, const QORAnyCells& iCells = {}) { Extension().Warn(iKey, iCells); }
  [[noreturn]] void Fail(const char* iKey, const QORAnyCells& iCells = {}) const { Extension().Fail(iKey, iCells); }

  void AddInputBody(QORBody* iBody, QORTopCheckJournalType iType) { Extension().AddInputBody(iBody, iType); }
  void AddInputObject(QORIVUXObject* iObject, QORTopCheckJournalType iType) {
    Extension().AddInputObject(iObject, iType);
  }
  void SetFullyDefinedForInputAndOutputObjects(int iYes) { Extension().SetFullyDefinedForInputAndOutputObjects(iYes); }
  int IsFullyDefinedForInputAndOutputObjects() const { return Extension().IsFullyDefinedForInputAndOutputObjects(); }

  int BasicCheckJournal(int iLevel, QORVUXOutput* iOut);  // number of cells that the journal does not explain
  void EnableCellTracker(unsigned char iOn) { _tracker = iOn; }
  unsigned char IsCellTrackerEnable() const { return _tracker; }
  void CreateManifolds(QORListPtrQORBody&, QORBody*, QORVUXJournalList*, QORVUXJournalList*) {}
  QORBody* GetLumoResult() { return GetResult(); }
  QORBody* GetLumoResult(QORVUXJournalList* ioJournal) { return GetResult(ioJournal); }

  // Recording.
  static QORBody* GetOutputBody(QORTopCheckJournal* iRecorded) { return iRecorded ? iRecorded->GetOutputBody() : 0; }
  /// Reads what WriteInput wrote: the lists hold the main, the other and the reference objects as they were declared.
  static void LoadInOutput(QORVUXStream& ioStream, QORGeoFactory*& oFactory, QORTopData& oData,
                           QORBodyFreezeMode& oFreeze, QORListPtrQORIVUXObject& ioMain,
                           QORListPtrQORIVUXObject& ioOthers, QORBody*& oResult,
                           QORListPtrQORIVUXObject* ioReferences = 0, QORVUXQWTScaleManager* iScale = 0,
                           QORContextForFastRunExt* = 0);
  void DefineInputAndOutputObjects(const QORListPtrQORIVUXObject& iMain, const QORListPtrQORIVUXObject& iOthers,
                                   QORBody* iResult, const QORListPtrQORIVUXObject* iReferences = 0);
  void SetVUXQWTScaleManager(QORVUXQWTScaleManager* iScale);  // taken over
  QORVUXQWTScaleManager* GetVUXQWTScaleManager() const { return _scale; }
  /// Removes every object of the factory that is newer than the marker and that nothing uses.
  static void CleanNewerUnused(QORGeoFactory* iFactory, QORBody* iMarker);

  // Accepted, without effect.
  long AppendDeclarativeManifoldAgent(QORDeclarativeManifoldAgent*&) { return 0; }

 protected:
  QORExtTopOperator& Extension() const { return *_top; }

 private:
  QORExtTopOperator* _top;
  QORVUXQWTScaleManager* _scale = nullptr;
  unsigned char _failsafe = 0, _tracker = 0;
};

/// Implementation of an operator with several results, each with a journal of its own.
class QORExport QORExtTopMultiResult : public QORExtTopOperator {
 public:
  using QORExtTopOperator::QORExtTopOperator;
  ~QORExtTopMultiResult() override;
  /// Null bodies are allowed. Journals that nobody else counts go with the operator.
  void AddResults(QORBody** iBodies, QORVUXJournalList** iJournals, int iCount, void* = 0);
  void GetAllResults(QORBody**& oBodies, QORVUXJournalList**& oJournals, int& oCount) const;  // the caller frees both

 private:
  friend class QORTopMultiResult;
  struct Result {
    QORBody* body;
    QORVUXJournalList* journal;
  };
  std::vector<Result> _results;
};

/// for (op.BeginningResult(); op.NextResult();) use(op.GetResult(journal));
class QORExport QORTopMultiResult : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopMultiResult);

 public:
  QORTopMultiResult(short, QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze = QORBodyFreezeOn,
                    QORExtTopMultiResult* iExtension = 0);
  int Run() override;  // forgets the results of the run before
  int GetNumberOfResults() const;
  void BeginningResult() { _current = 0; }
  unsigned char NextResult();  // 0 when there is no further one
  QORBody* GetResult() override;
  QORBody* GetResult(QORVUXJournalList* ioJournal) override;

 protected:
  QORExtTopMultiResult& Results() const { return static_cast<QORExtTopMultiResult&>(Extension()); }

 private:
  int _current = 0;  // counts from 1
};

class QORExport QORDRepExtTopOperator : public QORExtTopOperator {
 public:
  using QORExtTopOperator::QORExtTopOperator;
  virtual void WriteDRepInputData(QORVUXStream& ioStream);                          // an empty block
  virtual void ReadDRepInputData(QORVUXStream& ioStream, QORGeoFactory* iFactory);  // skips it
};

class QORExport QORAdvancedExtTopOperator : public QORDRepExtTopOperator {
 public:
  using QORDRepExtTopOperator::QORDRepExtTopOperator;
  void SetReadVUXReplayMode(bool iOn) { _replay = iOn; }
  bool GetReadVUXReplayMode() const { return _replay; }

 private:
  bool _replay = false;
};

class QORExport QORDRepOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDRepOperator);

 public:
  QORDRepOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze = QORBodyFreezeOn,
                  QORDRepExtTopOperator* iExtension = 0);
};

class QORExport QORAdvancedOperator : public QORDRepOperator {
  QORVUXDeclareMetaClass(QORAdvancedOperator);

 public:
  using QORDRepOperator::QORDRepOperator;
};

/// Progress of the steps inside an operator, on the bar that its caller gave it.
class QORExport QORkyvProgressBarManager {
 public:
  explicit QORkyvProgressBarManager(QORTopOperator* iOperator);
  void SetProgress(double iValue, double iTotal = 100, bool = true, int iKey = 0, const char* iText = "");
  QORVUXProgressBar* CreateAChildProgressBar(double iFrom, double iTo);

 private:
  QORTopOperator* _operator;
};
