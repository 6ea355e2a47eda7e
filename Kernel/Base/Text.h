#pragma once
#include <cstdint>
#include <string>

#include "Base/Collection.h"
#include "Base/Export.h"
#include "Base/Result.h"

/// 8-bit text.
class QORExport QORString {
 public:
  QORString(const char* iText = "") : _text(iText ? iText : "") {}

  QORString& operator+=(const QORString& iOther) { return _text += iOther._text, *this; }
  QORString& Append(const QORString& iOther) { return *this += iOther; }
  QORString& Append(const char* iText) { return *this += QORString(iText); }
  QORString& Append(int iValue) { return _text += std::to_string(iValue), *this; }
  QORString& Append(double iValue);  // as "%g"
  bool IsEmpty() const { return _text.empty(); }
  int GetLength() const { return int(_text.size()); }
  const char* CastToCharPtr() const { return _text.c_str(); }  // the same until the text changes

  bool operator==(const QORString&) const = default;
  bool operator==(const char* iText) const { return _text == (iText ? iText : ""); }
  bool operator<(const QORString& iOther) const { return _text < iOther._text; }

 private:
  std::string _text;
};

/// Text in UTF-8. Positions count characters, from 0.
class QORExport QORUnicodeString {
 public:
  QORUnicodeString(const char* iText = "") : _text(iText ? iText : "") {}
  QORUnicodeString(const char* iKey, const char* iCatalogue);  // the message text; an unknown key reads as itself

  QORUnicodeString& operator+=(const QORUnicodeString& iOther) { return _text += iOther._text, *this; }
  QORUnicodeString& Append(const QORUnicodeString& iOther) { return *this += iOther; }
  friend QORUnicodeString operator+(QORUnicodeString iFirst, const QORUnicodeString& iSecond) {
    return iFirst += iSecond;
  }
  bool operator==(const QORUnicodeString&) const = default;
  bool operator==(const char* iText) const { return _text == (iText ? iText : ""); }
  bool operator<(const QORUnicodeString& iOther) const { return _text < iOther._text; }
  int Compare(const QORUnicodeString& iOther) const;  // -1, 0, 1

  bool IsEmpty() const { return _text.empty(); }
  int GetLengthInChar() const;
  QORUnicodeString SubString(int iStart, int iLength) const;  // what there is of it
  /// Position, -1 = not found. Mode 1 searches forwards from the start position, 0 backwards from it.
  int SearchSubString(const QORUnicodeString& iText, int iStart = 0, int iMode = 1) const;
  void ReplaceAll(const QORUnicodeString& iFrom, const QORUnicodeString& iTo);
  void ToLower();

  bool ConvertToNum(const char* iFormat, int& ioValue) const;  // false and unchanged when there is no number
  /// Formats like those of printf: "%d", "%04d", "%I64u", "%.3f" …
  template <class Number>
  static QORUnicodeString BuildFromNum(Number iValue, const char* iFormat = "%d") {
    if constexpr (std::is_floating_point_v<Number>)
      return FromDouble(iValue, iFormat);
    else
      return FromInteger(int64_t(iValue), std::is_signed_v<Number>, iFormat);
  }
  long BuildFromUTF8(const char* iText, size_t iBytes);  // E_FAIL and unchanged when it is no UTF-8
  char* ConvertToChar() const;                           // the caller frees it by delete[]
  const char* CastToCharPtr() const { return _text.c_str(); }

 private:
  static QORUnicodeString FromInteger(int64_t iValue, bool iSigned, const char* iFormat);
  static QORUnicodeString FromDouble(double iValue, const char* iFormat);
  std::string _text;
};

QORDeclareListVal(QORString);
QORDeclareListVal(QORUnicodeString);

/// Enters a message. "/p1", "/p2" … in it stand for the parameters of the error or diagnosis that shows it.
QORExport void QORSetMessageText(const char* iCatalogue, const char* iKey, const char* iText);
