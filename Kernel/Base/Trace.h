#pragma once
// Text output: traces, dumps, verdicts. Nothing here changes a result.
#include <memory>
#include <string>

#include "Base/CellLists.h"
#include "Base/ObjectModel.h"
#include "Base/Text.h"

class QORMathPlane;
class QORMathPoint;
class QORMathVector;
class QORTopOperator;

/// Text stream. QORVUXOutput::GetOut() << "Faces: " << faces << "\n";
///
/// A library prints nothing unless asked: what GetOut and GetStatus receive goes nowhere, in debug mode
/// (Base/System.h) to standard output, and after SetCurrent where the caller wants it.
class QORExport QORVUXOutput {
  template <class T, class... Classes>
  static constexpr bool isOneOf = (std::is_same_v<T, Classes> || ...);
  template <class T>  // the elements of Base/CellLists.h, which may be declared only
  static constexpr bool isObject = isOneOf<T, QORGeometry, QORBody, QORCell, QORVertex, QOREdge, QORFace, QORVolume,
                                           QORDomain, QORLoop, QORWire, QORShell, QORLump>;

 public:
  /// Mode 2 writes the file (open 0 replaces, 1 appends), mode 3 keeps the text in memory. A file that cannot be opened
  /// stays silent.
  QORVUXOutput(const QORUnicodeString& iPath, int iMode, int iOpen = 0);
  QORVUXOutput(const QORVUXOutput&) = delete;
  QORVUXOutput& operator=(const QORVUXOutput&) = delete;
  virtual ~QORVUXOutput();

  // Fixed objects.
  static QORVUXOutput& GetOut();
  static QORVUXOutput& GetErr();
  static QORVUXOutput& GetStatus();  // verdicts of comparisons, beside what GetOut receives
  static QORVUXOutput& GetDoc();
  /// Sends what GetOut receives elsewhere, null mutes it; gives the former target.
  static QORVUXOutput* SetCurrent(QORVUXOutput* iTarget);

  const char* Get() const;  // the text in memory
  bool IsOpen() const;
  bool HadFile() const { return _hadFile; }  // the file was there before
  void SetSetprecisionFormat(int iDigits) { _digits = iDigits; }
  void SetWidth(int iWidth) { _width = iWidth; }  // of the next number
  void SetShortDump(bool iShort) { _short = iShort; }
  bool IsShortDump() const { return _short; }

  QORVUXOutput& operator<<(const char* iText);
  QORVUXOutput& operator<<(const QORString& iText) { return *this << iText.CastToCharPtr(); }
  QORVUXOutput& operator<<(const QORUnicodeString& iText) { return *this << iText.CastToCharPtr(); }
  QORVUXOutput& operator<<(const std::string& iText) { return *this << iText.c_str(); }
  QORVUXOutput& operator<<(char iCharacter);
  QORVUXOutput& operator<<(unsigned char iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(bool iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(short iValue) { return Write(int64_t(iValue)); }
  QORVUXOutput& operator<<(unsigned short iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(int iValue) { return Write(int64_t(iValue)); }
  QORVUXOutput& operator<<(unsigned iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(long iValue) { return Write(int64_t(iValue)); }
  QORVUXOutput& operator<<(unsigned long iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(long long iValue) { return Write(int64_t(iValue)); }
  QORVUXOutput& operator<<(unsigned long long iValue) { return Write(uint64_t(iValue)); }
  QORVUXOutput& operator<<(double iValue);
  QORVUXOutput& operator<<(const void* iAddress);
  template <class T>
  requires isObject<T> QORVUXOutput& operator<<(const QORGMList<T>& iObjects) {  // type and tag of each
    return WriteNames(iObjects);
  }

 private:
  struct Target;
  explicit QORVUXOutput(int iFixed);
  QORVUXOutput& Write(int64_t iValue);
  QORVUXOutput& Write(uint64_t iValue);
  QORVUXOutput& WriteNames(const QORListPtrVUXVoidP& iObjects);
  void Put(const char* iText, size_t iLength);

  std::unique_ptr<Target> _target;
  int _digits = 6, _width = 0;
  bool _short = false, _hadFile = false;
};

// Defined by Maths.
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathPoint& iPoint);
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathVector& iVector);
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMathPlane& iPlane);

class QORExport QORhvoDebugFileOutput : public QORVUXOutput {
 public:
  explicit QORhvoDebugFileOutput(const QORUnicodeString& iPath, int iOpen = 0) : QORVUXOutput(iPath, 2, iOpen) {}
};

class QORExport QORVUXOutputColor {
 public:
  static void SetTextColor(int iText, int iBackground);  // writes no characters
};

/// Type and tag of an object, "QORFace 12"; empty for null.
QORExport QORUnicodeString QORVUXName(const QORVUXVirtual* iObject, int iMode = 0);
/// Geometry registers here how to read the tag of an object; 0 = it has none.
QORExport void QORRegisterTagReader(unsigned (*iReader)(const QORVUXVirtual*));

/// Where a display would put its texts.
class QORExport QORVUXDebugUI {
 public:
  virtual ~QORVUXDebugUI() = default;
  virtual void AddText(const char* iName, const char* iText, const float* iPoint, int iColour, int = 1, int = 111) = 0;
};

/// How an object is to be shown. Kept as data beside it until it is deleted; colours go from 0 to 15.
class QORExport QORVUXDebug {
 public:
  static void Show(const QORVUXVirtual* iObject);
  static void NoShow(const QORVUXVirtual* iObject);
  static bool IsShown(const QORVUXVirtual* iObject);  // true unless NoShow was called
  static void PutColor(const QORVUXVirtual* iObject, int iRed, int iGreen, int iBlue);
  static void PutColor(const QORVUXVirtual* iObject, int iIndex, int = 0);  // of the sixteen basic colours
  static void GetColor(const QORVUXVirtual* iObject, int& oRed, int& oGreen, int& oBlue);  // black: none
  static ::QORVUXDebugUI* QORVUXDebugUI(QORBody*) { return nullptr; }                      // there is no display
};

// Traces round the runs of operators. They write nothing.
inline void KYVTraceMessage1Run(const char*) {}
inline void KYVTraceMessage2Result(const char*, int, QORBody*) {}
inline void KYVTraceAfterRun(QORTopOperator*, int, void*, void*, void*) {}
inline void KYVTraceCreateBodyPhoto(QORBody*, const char*, int, const char*, int) {}
template <class... Arguments>
void qorvuxerror(const Arguments&...) {}
inline QORVUXOutput* KYVTraceGetStream(int, int) { return nullptr; }  // null: inactive

/// Which operator works inside another one on this thread.
class QORExport QORVUXAnomalyManager {
 public:
  static void StartInternalOperation(QORTopOperator* iOperator);
  static void EndInternalOperation();
  static QORTopOperator* GetCurrentOperator();  // or null
  static void SetBodyCheck(bool iOn);
  static bool GetBodyCheck();
};
