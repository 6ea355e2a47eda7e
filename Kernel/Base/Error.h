#pragma once
// Errors are heap objects that are thrown by pointer: catch (QORError* error) { …; error->Flush(); }
#include <cstddef>
#include <memory>

#include "Base/Message.h"
#include "Base/ObjectModel.h"

class QORTopOperator;
class QORTopOpInError;

class QORExport QORError : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORError);

 public:
  QORError(int iNumber, const char* iKey, const char* iCatalogue);

  /// Raises it, or raises it again unchanged. A null raises the null-reference error.
  [[noreturn]] static void Throw(QORError* iError, const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE());
  void Flush() { delete this; }  // due after every catch that neither keeps the error nor raises it again

  int GetId() const { return _message.GetId(); }
  const char* GetKey() const { return _message.GetKey(); }
  const char* GetCatalogue() const { return _message.GetCatalogue(); }
  const char* GetShortMessage() const;  // lives as long as the error
  QORUnicodeString GetMessageText() const { return _text.IsEmpty() ? _message.GetText() : _text; }
  void SetRequestParameter(int iRank, const QORUnicodeString& iValue) { _message.SetParameter(iRank, iValue); }
  /// False for what must reach the caller whatever stands between: interruption, exhausted memory, signals.
  virtual bool IsSoft() const;
  const char* GetFile() const { return _file; }  // where it was raised first, without folder and ending
  int GetLine() const { return _line; }

  static const char* ClassName() { return "QORError"; }
  bool IsAKindOf(const char* iName) const { return GetMetaClass()->IsAKindOf(iName); }
  static long GetReturn(bool iSuccess) { return iSuccess ? S_OK : E_FAIL; }

 protected:
  void SetText(const QORUnicodeString& iText) { _text = iText; }  // instead of the catalogue's

 private:
  QORMessage _message;
  QORUnicodeString _text;
  mutable std::string _shown;
  char _file[64] = "";
  int _line = 0;
};

/// A failure of the kernel, not of what it was given.
class QORExport QORVUXInternalError : public QORError {
  QORVUXDeclareMetaClass(QORVUXInternalError);

 public:
  QORVUXInternalError(int iNumber, const char* iKey, const char* iCatalogue) : QORError(iNumber, iKey, iCatalogue) {}
  static const char* ClassName() { return "QORVUXInternalError"; }
};

class QORExport QORTopOpIntError : public QORVUXInternalError {
  QORVUXDeclareMetaClass(QORTopOpIntError);

 public:
  QORTopOpIntError(int iNumber, const char* iKey, const char* iCatalogue)
      : QORVUXInternalError(iNumber, iKey, iCatalogue) {}
  QORTopOpIntError(const char* iKey, const char* iCatalogue) : QORTopOpIntError(0, iKey, iCatalogue) {}
  static const char* ClassName() { return "QORTopOpIntError"; }
};

/// Something in the input that the user can mend. Operators raise its child QORTopOpInError (Base/Diagnosis.h).
class QORExport QORVUXInputError : public QORError {
  QORVUXDeclareMetaClass(QORVUXInputError);

 public:
  QORVUXInputError(const char* iKey, const char* iCatalogue) : QORError(0, iKey, iCatalogue) {}
  QORVUXInputError(int iNumber, const char* iKey, const char* iCatalogue) : QORError(iNumber, iKey, iCatalogue) {}
  static const char* ClassName() { return "QORVUXInputError"; }
};

class QORExport TopologicalOperatorsInternalError : public QORVUXInternalError {
  QORVUXDeclareMetaClass(TopologicalOperatorsInternalError);

 public:
  TopologicalOperatorsInternalError(int iCode, const char* iFile, int iLine);
};

class QORExport TopologicalOperatorsInputError : public QORVUXInputError {
  QORVUXDeclareMetaClass(TopologicalOperatorsInputError);

 public:
  TopologicalOperatorsInputError(int iCode, const char* iFile, int iLine);
};

/// Memory is exhausted: error 111.
class QORExport QORVUXNoMoreMemoryError : public QORVUXInternalError {
  QORVUXDeclareMetaClass(QORVUXNoMoreMemoryError);

 public:
  explicit QORVUXNoMoreMemoryError(size_t iSize);
};

/// The one error that stands for an interruption by the caller: error 110. To be thrown.
QORExport QORError* QORVUXInterruptCreation(const char* iFile = 0, int iLine = 0);

/// The error of a mishap that says nothing about the model, such as a lost process: whatever stands between, it reaches
/// the caller. To be thrown.
QORExport QORError* QORVUXMishapCreation(const char* iText);

/// Source place of the next error made on this thread.
QORExport void QORVUXThrowFunction(const char* iFile, int iLine);

// Checks.

/// A null where none may be: raises a QORVUXInternalError.
[[noreturn]] QORExport void QORVUXnull(const char* iText = 0, const char* iFile = __builtin_FILE(),
                                       int iLine = __builtin_LINE());
/// The pointer itself, or the error.
template <class T>
T* QORVUXCheck(T* iPointer, const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) {
  if (!iPointer) QORVUXnull(0, iFile, iLine);
  return iPointer;
}
/// A fatal condition that does not hold; the message is the condition.
[[noreturn]] QORExport void QORFatalErrorSimple(const char* iCondition, const char* iFile, int iLine = 0);
/// These two trace a line and return.
QORExport void QORSysCheckFailureSimple(const char* iCondition, const char* iFile, int iLine = 0);
QORExport void QORVUXFault(const char* iText, const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE());

[[noreturn]] QORExport void QORThrowForNullPointerThvo(const char* iFile, int iLine);
// Made here, thrown by the caller.
QORExport QORTopOpInError* QORhvoCreateInvalidInternalDataError(const char* iFile, int iLine);
QORExport QORError* QORkyvCreateInvalidInternalDataError(const char* iFile, int iLine);
QORExport QORError* QORkyvCreateInternalOperatorError(const char* iFile, int iLine, QORTopOperator* = 0);

// Guards.

/// Runs code that may raise and hands the error over:
///
///   if (QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); })) { …; error->Flush(); }
///
/// Failures of OCCT, crashes and exhausted memory become QORErrors; other exceptions pass on.
class QORExport VUXTkCompatCtx {
 public:
  template <class Body>
  static QORError* Run(Body&& iBody) {  // null when the body ended; the error is the caller's
    return Guard([](const void* iCall) { (*static_cast<std::remove_reference_t<Body>*>(const_cast<void*>(iCall)))(); },
                 std::addressof(iBody));
  }
  static QORError* Current();  // the same inside a catch (...)

  /// To be called in front of OCC_CATCH_SIGNALS: crashes inside OCCT then become exceptions there. Cheap to repeat.
  static void CatchSignals();

  /// Crashes that were caught and allocations that failed in this process so far. OCCT treats both like failures of
  /// geometry and goes on: when the number has changed over a run, its result is to be had once more.
  static unsigned CountMishaps();
  static unsigned CountCrashes();  // of these, the crashes

 private:
  static QORError* Guard(void (*iCall)(const void*), const void* iBody);
};

/// Runs a call that may fail for reasons of geometry, for a caller who has another way then, and gives the error that
/// it raised; null when it ended well. Interruption, exhausted memory and crashes are no answers: they pass on.
///
///   if (const auto error = QORTry([&] { fillet->Run(); })) TrySmallerRadius(error->GetKey());
template <class Call>
std::unique_ptr<QORError> QORTry(Call&& iCall) {
  std::unique_ptr<QORError> error(VUXTkCompatCtx::Run(iCall));
  if (error && !error->IsSoft()) QORError::Throw(error.release());
  return error;
}

struct QORExport QORXHContextCxx {
  [[noreturn]] static void DoRethrow() { throw; }
};
struct QORVUXFormol {
  QORVUXFormol() {}
};

/// Holds the first error of a call until its last statement, Leave.
class QORExport QORReturnManager {
 public:
  QORReturnManager() = default;
  QORReturnManager(const QORReturnManager&) = delete;
  ~QORReturnManager();
  void SetError(QORError* iError);  // taken over; later ones are flushed
  void SetErrorForNullPointer();
  bool HasError() const { return _error; }
  void Leave();  // raises the held error

 private:
  QORError* _error = nullptr;
};
