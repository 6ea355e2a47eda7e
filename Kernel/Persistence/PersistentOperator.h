#pragma once
// The frame of operators that work in steps on bodies with names. Fill in RunPersistentOperator:
//
//   int QORRibImpl::RunPersistentOperator() {
//     QORPersistentBody* part = GetInputPersistentBody();
//     …                                              // steps, each through GetPersistentCellInfra().RunTopOperator
//     auto* journal = new QORVUXJournalList(configuration);
//     GetPersistentCellInfra().FillVUXJournal(result, journal, inputs);
//     SetPersistentBodyResultAndLastJournalResult(result, journal);
//     return 0;
//   }
#include <memory>
#include <vector>

#include "Base/Text.h"
#include "Geometry/Attributes.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Topology/Operator.h"

class QORContextForFastRun;
class QORPersistentExtTopMultiResult;
class QORPersistentExtTopOperator;

/// What callers hold.
class QORExport QORPersistentOperator : public QORAdvancedOperator {
  QORVUXDeclareMetaClass(QORPersistentOperator);

 public:
  QORPersistentOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORPersistentExtTopOperator* iExtension);
  /// The earlier run that this one may lean on; made when there is none and iCreate is 1.
  QORContextForFastRun* GetContextForFastRun(unsigned char iCreate) override;
  QORPersistentExtTopOperator& GetPersistentExtension() const { return *_persistent; }

 private:
  QORPersistentExtTopOperator* _persistent;
};

class QORExport QORPersistentExtTopOperator : public QORAdvancedExtTopOperator {
 public:
  // Without an infrastructure it makes its own.
  QORPersistentExtTopOperator(QORGeoFactory* iFactory, QORBody* iBody, QORSoftwareConfiguration* iConfiguration,
                              QORPersistentCellInfra* iInfra = 0, short = 0, short = 1);
  QORPersistentExtTopOperator(QORGeoFactory* iFactory, QORPersistentBody* iBody,
                              QORSoftwareConfiguration* iConfiguration, QORPersistentCellInfra& iInfra, short = 0);
  QORPersistentExtTopOperator(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                              QORPersistentCellInfra* iInfra = 0);
  ~QORPersistentExtTopOperator() override;

  virtual QORContextForFastRun* GetOrCreateContextForFastRun();
  /// 0: done. Another code raises the last error of the infrastructure, if there is one; with 0 it becomes a warning.
  virtual int RunPersistentOperator() = 0;
  virtual bool JustBeforeRunPersistentOperator() { return true; }  // false: nothing to run, no error
  virtual void JustAfterRunPersistentOperator() {}
  virtual QORkyvStreamableAlgoElt* GetInputDataObject() {
    return nullptr;
  }  // an empty element, to be read; the caller's

  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Inputs, from 0.
  bool AppendInputBody(QORBody* iBody, short, QORPersistentBody*& oBody);  // false: no body, or one of another factory
  QORBody* GetInputBody(int iIndex = 0) const;
  QORBody* GetInputBodyWithCheck(int iIndex = 0) const;  // raises when it is missing
  QORPersistentBody* GetInputPersistentBody(int iIndex = 0, short iCreate = 1);
  void SetInputBody(int iIndex, QORBody* iBody);
  void SetInputPersistentBody(int iIndex, QORPersistentBody* iBody);
  void GetInputPersistentBodies(QORListPtrQORPersistentBody& ioBodies);

  // Results.
  void SetPersistentResultBody(QORPersistentBody* iBody);  // its kernel body becomes the result
  QORPersistentBody* GetPersistentResultBody() const { return _persistentResult; }
  void SetJournalForLastResult(QORVUXJournalList* iJournal, short = 0, short = 0);  // taken over
  /// Takes the journal over, or (shared) a reference of its own.
  void SetPersistentBodyResultAndLastJournalResult(QORPersistentBody* iBody, QORVUXJournalList* iJournal,
                                                   short iShared = 0);

  QORPersistentCellInfra& GetPersistentCellInfra() const { return *_infra; }
  /// The context of this run: one that a derived class has made on this operator, else a plain one.
  QORkyvPersistentContext* GetRunContext();
  void DeleteContextWithCheck(QORkyvContext*& ioContext);     // its chains first
  void SetContextForFastRun(QORContextForFastRun* iContext);  // takes the reference over
  QORContextForFastRun* GetContextForFastRun() const { return _fastRun; }

  void SetVUXMode(short iMode) { _mode = iMode; }
  short GetVUXMode() const { return _mode; }
  /// Bodies that show the steps of a run, for operators that have some; they stay in the factory.
  void SetDebugOutput(bool iOn) { _isDebugOutputOn = iOn; }
  bool IsDebugOutputOn() const { return _isDebugOutputOn; }
  bool IsCheckOn() const { return false; }

  // Elements of the run context in records: each writes itself, an object of GetInputDataObject reads each back.
  void WriteMultiInputData(QORMathStream& ioStream);
  void ReadMultiInputData(QORMathStream& ioStream);

 protected:
  virtual bool HasAnyResult() const { return true; }  // false: an error that was kept must not stay silent
  virtual void ForgetResults();                       // of an earlier run

 private:
  struct Input {
    QORBody* body = nullptr;
    QORPersistentBody* persistent = nullptr;
  };
  friend class QORkyvPersistentContext;
  void HandOver(bool iDone);
  void Register(QORkyvPersistentContext* iContext) { _current = iContext; }
  void Forget(const QORkyvPersistentContext* iContext);
  void Keep(Input& ioInput, QORPersistentBody* iBody);
  bool IsInputOrResult(const QORPersistentBody* iBody) const;

  std::unique_ptr<QORPersistentCellInfra> _own;
  QORPersistentCellInfra* _infra;
  std::unique_ptr<QORkyvPersistentContext> _context;
  QORkyvPersistentContext* _current = nullptr;
  std::vector<Input> _inputs;
  QORPersistentBody* _persistentResult = nullptr;
  QORVUXJournalList* _lastJournal = nullptr;  // counted
  QORContextForFastRun* _fastRun = nullptr;
  short _mode = 0;
  bool _isDebugOutputOn = false;
};

/// Several results, each with a name and a journal.
class QORExport QORPersistentMultiResult : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORPersistentMultiResult);

 public:
  QORPersistentMultiResult(QORGeoFactory* iFactory, const QORTopData& iData,
                           QORPersistentExtTopMultiResult* iExtension);
  void GetResultBodies(QORListPtrQORBody& ioBodies, QORListValQORUnicodeString& ioNames) const;

 private:
  QORPersistentExtTopMultiResult* _results;
};

class QORExport QORPersistentExtTopMultiResult : public QORPersistentExtTopOperator {
 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  ~QORPersistentExtTopMultiResult() override;
  /// Says which result each body of a reference belongs to, in the order of the results.
  virtual void MatchBodiesWithResults(const QORListPtrQORBody& iBodies, const QORListValQORUnicodeString& iNames);

  void AddResult(QORPersistentBody* iBody, QORVUXJournalList* iJournal, QORUnicodeString iName);  // journal taken over
  void RemoveAllResults();
  void GetResultBodies(QORListPtrQORBody& ioBodies, QORListValQORUnicodeString& ioNames) const;
  QORVUXJournalList* GetResultJournal(int iRank) const;  // from 1, or null
  void SetBodiesMappingResolution(double iResolution) { _resolution = iResolution; }
  double GetBodiesMappingResolution() const { return _resolution; }
  int CheckOutput(QORVUXOutput& ioOut) override;

 protected:
  bool HasAnyResult() const override { return !_results.empty(); }
  void ForgetResults() override { RemoveAllResults(); }

 private:
  struct Result {
    QORBody* body;
    QORVUXJournalList* journal;  // counted
    QORUnicodeString name;
  };
  std::vector<Result> _results;
  double _resolution = 0;
};

class QORContextForFastRunExt;

/// An earlier result, so that a run on unchanged input can hand it out again.
class QORExport QORContextForFastRun : public QORPolyRefCounted {
 public:
  explicit QORContextForFastRun(QORContextForFastRunExt* iExtension = 0);  // taken over
  ~QORContextForFastRun() override;
  int GetStatus() const;                       // 0: there is nothing to lean on, run in full
  QORBody* GetOldResult(int iRank = 1) const;  // from 1, or null; so for the journals
  QORVUXJournalList* GetOldJournal(int iRank = 1) const;
  QORTopOpInError* GetOldWarning() const;
  void AddOldResult(QORBody* iBody, QORVUXJournalList* iJournal, QORTopOpInError* iWarning);  // all stay the caller's
  void ReplaceOldInput(QORBody* iOld, QORBody* iNow);  // the journals speak of the new one from now on
  void SetOperator(QORPersistentOperator* iOperator) { _operator = iOperator; }
  QORPersistentOperator* GetOperator() const { return _operator; }
  QORContextForFastRunExt* GetExtension() const { return _extension.get(); }

 private:
  struct Old;
  std::vector<std::unique_ptr<Old>> _results;
  QORPersistentOperator* _operator = nullptr;
  std::unique_ptr<QORContextForFastRunExt> _extension;
};

/// What an operator adds to it.
class QORExport QORContextForFastRunExt {
 public:
  virtual ~QORContextForFastRunExt() = default;
  virtual const char* GetType() { return "ContextForFastRun"; }
  virtual bool HasOperator() { return _interface && _interface->GetOperator(); }
  virtual void WriteOperatorData(QORMathStream&) {}
  virtual void TransferResultAttribute() {}

  void SetInterface(QORContextForFastRun* iInterface) { _interface = iInterface; }
  QORContextForFastRun* GetInterface() const { return _interface; }
  /// The result that a body carries from an internal operator becomes an old result.
  void TransferFastRunAttribute(QORBody* iBody);

 private:
  QORContextForFastRun* _interface = nullptr;
};

/// Ready-made, for operators that add nothing.
class QORExport QORContextForFastRunAdapt : public QORContextForFastRun {
 public:
  QORContextForFastRunAdapt() : QORContextForFastRun(new QORContextForFastRunExt) {}
  QORContextForFastRunExt* GetFastRunData() const { return GetExtension(); }  // for those who load records
};

/// On a result body: the run of an internal operator that it comes from.
class QORExport QORFastRunAttributeForInternalOperator : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORFastRunAttributeForInternalOperator);
  QORDeclareAttribute();

 public:
  /// Keeps copies of journal and warning.
  QORFastRunAttributeForInternalOperator(QORBody* iOldInput = 0, QORVUXJournalList* iJournal = 0, int iResultId = 0,
                                         QORTopOpInError* iWarning = 0);
  ~QORFastRunAttributeForInternalOperator() override;
  QORBody* GetOldInput() const;  // null when it was removed
  QORVUXJournalList* GetJournal() const { return _journal.get(); }
  int GetResultId() const { return _id; }
  QORTopOpInError* GetWarning() const { return _warning; }

 private:
  QORBody_var _oldInput;
  std::unique_ptr<QORVUXJournalList> _journal;
  int _id;
  QORTopOpInError* _warning;
};
