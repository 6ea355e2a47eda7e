#pragma once
#include "Base/CellLists.h"
#include "Base/Error.h"

/// A message about a place. Owns no body: those it names stay in their factory while it lives.
class QORExport QORVUXDiagnosis : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXDiagnosis);

 public:
  QORVUXDiagnosis(const char* iKey, const char* iCatalogue) : _message(0, iKey, iCatalogue) {}
  QORVUXDiagnosis(const QORVUXDiagnosis& iOther);  // with a count of its own
  unsigned AddRef() { return ++_count; }
  unsigned Release();
  void Flush() { Release(); }

  int GetId() const { return _message.GetId(); }
  const char* GetKey() const { return _message.GetKey(); }
  const char* GetCatalogue() const { return _message.GetCatalogue(); }
  void SetRequestParameter(int iRank, const QORUnicodeString& iValue) { _message.SetParameter(iRank, iValue); }
  QORUnicodeString GetRequest() const { return _message.GetText("Request"); }
  QORUnicodeString GetMessageText() const { return _message.GetText(); }
  QORUnicodeString GetAdvice() const { return _message.GetText("Advice"); }

  /// The bodies at fault, and those round them.
  void SetLocation(const QORListPtrQORBody& iMain, const QORListPtrQORBody& iContext, int = 0);
  void SetLocation(QORBody* iMain, QORBody* iContext = 0, int = 0);                          // nulls are left out
  void GetLocation(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioContext, int = 0) const;  // appends

 private:
  std::atomic<unsigned> _count{1};
  QORMessage _message;
  QORListPtrQORBody _main, _context;
};

QORDeclareListPtr(QORVUXDiagnosis);

/// What an operator tells its user: the error it raised, or the container of its warnings.
class QORExport QORTopOpInError : public QORVUXInputError {
  QORVUXDeclareMetaClass(QORTopOpInError);

 public:
  QORTopOpInError(const char* iKey, const char* iCatalogue) : QORVUXInputError(iKey, iCatalogue) {}
  QORTopOpInError(int iNumber, const char* iKey, const char* iCatalogue)
      : QORVUXInputError(iNumber, iKey, iCatalogue) {}
  QORTopOpInError(const QORTopOpInError& iOther);  // with the same diagnoses
  QORTopOpInError& operator=(const QORTopOpInError&) = delete;
  ~QORTopOpInError() override;

  /// Takes the caller's references over and replaces the former list.
  void SetDiagnosisList(const QORListPtrQORVUXDiagnosis& iDiagnoses, int = 1);
  void GetDiagnosisList(QORListPtrQORVUXDiagnosis& ioDiagnoses, int = 0) const;  // appends, a reference each
  static const char* ClassName() { return "QORTopOpInError"; }

 private:
  QORListPtrQORVUXDiagnosis _diagnoses;
};

class QORExport QORPGMErrorStreamTools {
 public:
  static QORTopOpInError* CopyTopOpInError(const QORTopOpInError* iError);  // with copies of its diagnoses
};
