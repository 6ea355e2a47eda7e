#pragma once
#include <atomic>
#include <exception>
#include <mutex>

#include "Base/Export.h"
#include "Base/ObjectModel.h"

class QORGeoFactory;
class QORTopOpInError;

/// What a step tells the application besides its number.
class QORExport QORVUXProgressData {
 public:
  void SetError(QORTopOpInError* iError) { _error = iError; }  // stays the caller's
  QORTopOpInError* GetError() const { return _error; }

 private:
  QORTopOpInError* _error = nullptr;
};

/// Progress of a run from 0 to 100, and the caller's way to end it. A child covers a range of its parent's.
class QORExport QORVUXProgressBar : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXProgressBar);

 public:
  using Interrupt = unsigned char (*)(int iCheckpoint, int);  // answers 1 to stop, unlike SetProgress

  explicit QORVUXProgressBar(QORVUXProgressBar* iParent = 0, double iFrom = 0, double iTo = 100);
  QORVUXProgressBar(const QORVUXProgressBar&) = delete;
  ~QORVUXProgressBar() override;
  unsigned AddRef() { return ++_count; }
  unsigned Release();

  /// 1 = go on, 0 = stop.
  int SetProgress(double iDone, double iTotal = 100, int iKey = 0, const QORVUXProgressData* iData = 0);
  double GetProgress() const { return _progress; }
  void ForceComplete() { Advance(100); }               // asks nobody
  void Restart() { _progress = 0, _stopped = false; }  // for another run; those of its parents stay as they are
  /// The caller releases it. Equal bounds: it passes interruption only.
  QORVUXProgressBar* CreateChild(double iFrom, double iTo) { return new QORVUXProgressBar(this, iFrom, iTo); }

  /// Asks the function of this bar and those of its parents. Once they said stop, the answer stays. One that throws
  /// says stop, too: algorithms ask where no exception may pass, and the operator raises it when it has ended.
  bool MustInterruptExecution(int iCheckpoint = 0, int = 0);
  void RethrowCallersException();  // when there is one
  bool WasInterrupted() const { return _stopped; }
  Interrupt GetInterruptFunction() const;          // its own, else the nearest parent's
  void SetInterruptFunction(Interrupt iFunction);  // it starts anew: what the former one said is forgotten

  /// The bar of the innermost operator that runs in this thread, for steps that nobody hands one to; or null.
  static QORVUXProgressBar* OfRun();
  /// Stands while an operator with this bar runs.
  class QORExport Running {
   public:
    explicit Running(QORVUXProgressBar* iBar);
    ~Running();
    Running(const Running&) = delete;

   private:
    QORVUXProgressBar* const _former;
  };

 private:
  void Advance(double iReached);
  bool Ask(Interrupt iFunction, int iCheckpoint, int iStep);

  std::atomic<unsigned> _count{1};
  QORVUXProgressBar* _parent;
  const double _from, _to;
  std::atomic<double> _progress{0};
  std::atomic<Interrupt> _interrupt{nullptr};
  std::atomic<bool> _stopped{false};
  std::mutex _thrownMutex;
  std::exception_ptr _thrown;  // by the function
};

QORExport int QORGiveUniqueAttributeKey();

/// Record of an application that works on a factory. It stands while the object lives.
class QORExport QORVUXTransaction {
 public:
  using ProgressDataFunction = void (*)(QORVUXProgressData&);
  explicit QORVUXTransaction(QORGeoFactory* iFactory, ProgressDataFunction iFunction = 0);
  QORVUXTransaction(const QORVUXTransaction&) = delete;
  ~QORVUXTransaction();
  static QORVUXTransaction* Search(int iKind = 0x4000, int = 0);  // the latest one, normally null

  QORGeoFactory* GetFactory() const { return _factory; }
  bool IsActive() const { return _active; }
  void Activate() { _active = true; }
  void Deactivate() { _active = false; }
  int GetProgressOwner() const { return _owner; }  // 0 = nobody
  void LockProgress(int iOwner) { _owner = iOwner; }
  void ReleaseProgress() { _owner = 0; }
  ProgressDataFunction GetProgressDataFunction() const { return _function; }

 private:
  QORGeoFactory* _factory;
  ProgressDataFunction _function;
  std::atomic<bool> _active{true};
  std::atomic<int> _owner{0};
};

/// Bracket round changes of a model; delete it at the end.
class QORExport QORGeometricModelTransaction {
 public:
  static QORGeometricModelTransaction* Create(int) { return new QORGeometricModelTransaction; }
};
