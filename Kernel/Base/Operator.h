#pragma once
// Roots of all operators. An operator is what callers hold; its extension is its implementation.
//
// Recording goes through both: a slot X of the operator calls XExt of the extension, which calls its X, which does the
// common work. Override either; call the base's.
#include "Base/Diagnosis.h"
#include "Base/Progress.h"
#include "Base/System.h"
#include "Base/Text.h"
#include "Base/TopData.h"

class QORExtVUXReplay;
class QORGeoFactory;
class QORSoftwareConfiguration;
class QORTopCheckJournal;
class QORTopOperator;
class QORVUXOperator;
class QORVUXOutput;
class QORVUXStream;
class QORechAttribute;
class QORechSet;

enum QORVUXWarning { QORVUXWarningCollect = 701, QORVUXWarningOff = 702 };

class QORExport QORVUXUnknown {
 public:
  virtual ~QORVUXUnknown() = default;
};

/// Implementation of an operator.
class QORExport QORExtGeoOperator : public QORVUXUnknown {
 public:
  QORExtGeoOperator(QORGeoFactory* iFactory, const QORTopData& iData) : _factory(iFactory), _data(iData) {}
  explicit QORExtGeoOperator(QORGeoFactory* iFactory = 0, QORSoftwareConfiguration* iConfiguration = 0)
      : _factory(iFactory), _data(iConfiguration) {}
  QORExtGeoOperator(const QORExtGeoOperator&) = delete;
  ~QORExtGeoOperator() override;

  virtual bool BeforeRun(int, int) { return true; }  // false: the run does not take place and fails
  virtual void AfterRun(int, int, int iStatus) { (void)iStatus; }
  virtual bool AllowMultiRun() { return false; }
  virtual bool IsMultipleRun() { return false; }
  virtual void DumpMultipleRun(QORVUXOutput&) {}
  virtual int Run() { return RunOperator(); }
  virtual int RunOperator();  // raises: an implementation overrides it
  /// The operator for a further recorded run: this one, changed by what the stream tells, or a new one.
  virtual QORVUXOperator* CreateOrUpdate(QORVUXStream& ioStream, short iLevel, short iVersion);

  // The recording slots.
  virtual const QORString* GetOperatorId() { return nullptr; }
  virtual QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion);
  virtual QORExtVUXReplay* IsRecordableExt(short& oLevel, short& oVersion) { return IsRecordable(oLevel, oVersion); }
  virtual void WriteTopOutput(QORVUXStream&) {}
  virtual void WriteTopOutputExt(QORVUXStream& ioStream) { WriteTopOutput(ioStream); }
  virtual QORTopCheckJournal* ReadTopOutput(QORVUXStream&) { return nullptr; }
  virtual QORTopCheckJournal* ReadTopOutputExt(QORVUXStream& ioStream) { return ReadTopOutput(ioStream); }
  virtual void DumpTopOutput(QORTopCheckJournal*, QORVUXOutput&) {}
  virtual void DumpTopOutputExt(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) { DumpTopOutput(iRecorded, ioOut); }
  virtual unsigned char ValidateTopOutput(QORTopCheckJournal*, QORVUXOutput&) { return 1; }  // without bodies: the same
  virtual unsigned char ValidateTopOutputExt(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
    return ValidateTopOutput(iRecorded, ioOut);
  }
  virtual void Dump(QORVUXOutput&) {}
  virtual void DumpExt(QORVUXOutput& ioOut) { Dump(ioOut); }
  virtual void CheckInput(QORVUXOutput&) {}
  virtual void CheckInputExt(QORVUXOutput& ioOut) { CheckInput(ioOut); }
  virtual void WriteInput(QORVUXStream&) {}
  virtual void WriteInputExt(QORVUXStream& ioStream) { WriteInput(ioStream); }
  virtual void DumpOutput(QORVUXStream&, QORVUXOutput&, int) {}
  virtual void DumpOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
    DumpOutput(ioStream, ioOut, iVersion);
  }
  virtual void DumpOutput(QORVUXOutput&) {}
  virtual void DumpOutputExt(QORVUXOutput& ioOut) { DumpOutput(ioOut); }
  virtual int CheckOutput(QORVUXOutput&) { return 0; }  // 0 good, 2 bad
  virtual int CheckOutputExt(QORVUXOutput& ioOut) { return CheckOutput(ioOut); }
  virtual void WriteOutput(QORVUXStream&) {}
  virtual void WriteOutputExt(QORVUXStream& ioStream) { WriteOutput(ioStream); }
  virtual unsigned char ValidateOutput(QORVUXStream&, QORVUXOutput&, int) { return 1; }  // 1 = the same
  virtual unsigned char ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
    return ValidateOutput(ioStream, ioOut, iVersion);
  }

  QORGeoFactory* GetFactory() const { return _factory; }
  void DefineFactory(QORGeoFactory* iFactory) { _factory = iFactory; }
  void SetTopData(const QORTopData& iData) { _data = iData; }
  const QORTopData& GetTopData() const { return _data; }
  QORVUXWarning GetWarningMode() const;
  void SetWarningMode(QORVUXWarning iMode) { _warningMode = iMode; }

  /// The run moves this range of the parent.
  void SetParentProgressBar(QORVUXProgressBar* iParent, double iFrom, double iTo);
  QORVUXProgressBar* GetProgressBar() const { return _progress; }  // or null
  void SetInterruptFunction(QORVUXProgressBar::Interrupt iFunction);

  void SetOperator(QORVUXOperator* iOperator) { _operator = iOperator; }
  QORVUXOperator* GetOperator() const { return _operator; }
  QORTopOperator* GetTopOperator() const;  // or null
  void ClearOptions(unsigned iBits) { _options &= ~iBits; }
  void SetOptions(unsigned iMask, unsigned iBits) { _options = (_options & ~iMask) | (iBits & iMask); }

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORVUXOperator* _operator = nullptr;
  QORVUXProgressBar* _progress = nullptr;
  QORVUXWarning _warningMode = QORVUXWarningCollect;
  unsigned _options = 0;
};

/// What callers hold: set it up, Run, read the results, delete it.
class QORExport QORVUXOperator : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXOperator);

 public:
  explicit QORVUXOperator(QORGeoFactory* iFactory = 0, QORExtGeoOperator* iExtension = 0);
  QORVUXOperator(const QORVUXOperator&) = delete;
  ~QORVUXOperator() override;

  /// 0 done; raises errors. Around RunOperator: hooks of the extension, recording, interruption, timer.
  virtual int Run();
  virtual const QORString* GetOperatorId();
  virtual void EnableInterrupt(QORVUXProgressBar::Interrupt iFunction);  // 1 from the function ends the run
  virtual QORSoftwareConfiguration* GetSoftwareConfiguration() const;
  virtual QORTopOperator* IsTopological() { return nullptr; }  // itself or null
  virtual QORTopOperator* IsAQORTopOperator() { return IsTopological(); }
  virtual void WriteTopOutput(QORVUXStream& ioStream);
  virtual QORTopCheckJournal* ReadTopOutput(QORVUXStream& ioStream);
  virtual void DumpTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);
  virtual unsigned char ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);
  virtual void Dump(QORVUXOutput& ioOut);
  virtual void CheckInput(QORVUXOutput& ioOut);
  virtual void WriteInput(QORVUXStream& ioStream);
  virtual void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion);
  virtual void DumpOutput(QORVUXOutput& ioOut);
  virtual int CheckOutput(QORVUXOutput& ioOut);  // 0 good, 2 bad
  virtual void WriteOutput(QORVUXStream& ioStream);
  virtual unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion);  // 1 = the same
  virtual long DumpObjects(unsigned, QORechAttribute*, QORechSet*) { return S_FALSE; }
  virtual void CopyTopOperatorDataPreRunFrom(QORVUXOperator*) {}
  virtual void CopyTopOperatorDataPostRunFrom(QORVUXOperator*) {}
  /// Null when its runs cannot be recorded; else a new object, and the newest layout that is written.
  virtual QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion);
  virtual int IsXOA() { return 0; }
  virtual int IsNotAppli() { return 0; }
  virtual int RunOperator();
  virtual int RunExactOperator() { return E_NOTIMPL; }
  virtual int RunPolyOperator() { return E_NOTIMPL; }
  virtual QORTimer* GetTimer() { return &_timer; }  // runs while Run does

  QORGeoFactory* GetFactory() const;
  void DefineFactory(QORGeoFactory* iFactory);
  void SetOperatorId(const QORString& iId) { _id = iId; }
  int GetSessionIdentifier() const { return _session; }  // another one for each operator of the process
  void SetWarningMode(QORVUXWarning iMode) { RequireExtensible()->SetWarningMode(iMode); }
  QORVUXWarning GetWarningMode() { return RequireExtensible()->GetWarningMode(); }
  void SetResultStatus(short iFirst, short iSecond) { _status[0] = iFirst, _status[1] = iSecond; }
  void GetResultStatus(short& oFirst, short& oSecond) const { oFirst = _status[0], oSecond = _status[1]; }
  short GetNumberOfReplay() const { return _runs; }  // runs so far
  QORExtGeoOperator* RequireExtensible();            // the extension, made when missing

 protected:
  /// Owned from now on, unless it is a part of the same object.
  void SetExtension(QORExtGeoOperator* iExtension, bool iOwned = true);
  QORExtGeoOperator* GetExtension() const { return _extension; }  // or null
  virtual QORExtGeoOperator* CreateExtension() { return new QORExtGeoOperator(_factory); }

 private:
  friend class QORExtGeoOperator;
  QORGeoFactory* _factory;
  QORExtGeoOperator* _extension = nullptr;
  bool _owned = false;
  QORString _id;
  const int _session;
  short _status[2] = {0, 0};
  short _runs = 0;
  QORTimer _timer;
};

/// Writes the runs of operators into cases. Whoever records registers here; null ends it.
class QORExport QORVUXRunObserver {
 public:
  virtual ~QORVUXRunObserver() = default;
  virtual void* Before(QORVUXOperator& iOperator) = 0;  // what it gives comes back in After
  virtual void After(QORVUXOperator& iOperator, void* iRun, int iStatus, const QORError* iError) = 0;
  static void Register(QORVUXRunObserver* iObserver);
};
