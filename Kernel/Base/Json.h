#pragma once
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "Base/Export.h"
#include "Base/Result.h"
#include "Base/Text.h"

class WOXSysJSONObject;
class WOXSysJSONPair;
class WOXSysJSONValue;

/// What objects, arrays and single values have in common. What it is not reads 0, "" or empty.
class QORExport WOXSysJSONBase {
 public:
  enum Kind { Null, Boolean, Integer, Real, Text, Array, Object };
  Kind GetKind() const { return _kind; }
  int64_t GetInteger() const { return _integer; }
  double GetReal() const { return _kind == Integer ? double(_integer) : _real; }
  const QORUnicodeString& GetText() const { return _text; }

  // Elements of an array, or values of an object's members.
  int Size() const;
  const WOXSysJSONValue* Begin() const;
  const WOXSysJSONValue* End() const;
  const WOXSysJSONValue* begin() const { return Begin(); }
  const WOXSysJSONValue* end() const { return End(); }
  const WOXSysJSONValue& operator[](const QORUnicodeString& iKey) const;  // absent: a null value

  /// Writes it as text, members in their order. An empty indentation stands for two blanks.
  HRESULT Stringify(QORUnicodeString& oText, bool iPretty = false, const QORUnicodeString& iIndentation = "") const;

 protected:
  explicit WOXSysJSONBase(Kind iKind) : _kind(iKind) {}

  Kind _kind;
  int64_t _integer = 0;
  double _real = 0;
  QORUnicodeString _text;
  std::vector<QORUnicodeString> _keys;  // of an object
  std::vector<WOXSysJSONValue> _values;

 private:
  void Write(std::string& ioText, const std::string& iLineStart, const std::string& iIndentation) const;
};

class QORExport WOXSysJSONValue : public WOXSysJSONBase {
 public:
  WOXSysJSONValue() : WOXSysJSONBase(Null) {}
  WOXSysJSONValue(const WOXSysJSONBase& iObjectOrArray) : WOXSysJSONBase(iObjectOrArray) {}
  WOXSysJSONValue(WOXSysJSONBase&& ioObjectOrArray) : WOXSysJSONBase(std::move(ioObjectOrArray)) {}
  WOXSysJSONValue(const QORUnicodeString& iText) : WOXSysJSONBase(Text) { _text = iText; }
  WOXSysJSONValue(const char* iText) : WOXSysJSONValue(QORUnicodeString(iText)) {}
  WOXSysJSONValue(int64_t iValue) : WOXSysJSONBase(Integer) { _integer = iValue; }
  WOXSysJSONValue(int iValue) : WOXSysJSONValue(int64_t(iValue)) {}
  WOXSysJSONValue(double iValue) : WOXSysJSONBase(Real) { _real = iValue; }
  WOXSysJSONValue(bool iValue) : WOXSysJSONBase(Boolean) { _integer = iValue; }
};

class QORExport WOXSysJSONArray : public WOXSysJSONBase {
 public:
  WOXSysJSONArray() : WOXSysJSONBase(Array) {}
  void Push(WOXSysJSONValue iValue) { _values.push_back(std::move(iValue)); }
};

class QORExport WOXSysJSONPair {
 public:
  WOXSysJSONPair(const QORUnicodeString& iKey, WOXSysJSONValue iValue) : _key(iKey), _value(std::move(iValue)) {}
  WOXSysJSONPair(const QORUnicodeString& iKey, const QORUnicodeString& iText, bool) : _key(iKey), _value(iText) {}

 private:
  friend class WOXSysJSONObject;
  QORUnicodeString _key;
  WOXSysJSONValue _value;
};

class QORExport WOXSysJSONObject : public WOXSysJSONBase {
 public:
  WOXSysJSONObject() : WOXSysJSONBase(Object) {}
  void Set(const QORUnicodeString& iKey, WOXSysJSONValue iValue,
           bool = false);                          // a member that is there keeps its place
  void Push(WOXSysJSONPair&& ioPair, void* = 0) {  // behind the others; of two alike the first one counts
    _keys.push_back(std::move(ioPair._key));
    _values.push_back(std::move(ioPair._value));
  }
};

class QORExport WOXSysJSON {
 public:
  static HRESULT Load(const QORUnicodeString& iText, WOXSysJSONValue& oValue);  // negative and unchanged on bad text
};

/// Writes one document.
class QORExport QORGMJsonObject {
 public:
  HRESULT Add(const char* iKey, const char* iText) { return Set(iKey, iText); }
  HRESULT Add(const char* iKey, int iValue) { return Set(iKey, iValue); }
  HRESULT Add(const char* iKey, int64_t iValue) { return Set(iKey, iValue); }
  HRESULT Add(const char* iKey, const QORUnicodeString& iText) { return Set(iKey, iText); }
  HRESULT Add(const char* iKey, const std::vector<QORUnicodeString>& iTexts);
  HRESULT Add(const char* iKey, const QORGMJsonObject& iObject) { return Set(iKey, iObject._object); }
  QORUnicodeString PrettyStringify() const;

 private:
  HRESULT Set(const char* iKey, WOXSysJSONValue iValue);  // E_INVALIDARG without a key
  WOXSysJSONObject _object;
};

/// Reads one. A missing member or one of another type gives E_FAIL and leaves the output.
class QORExport QORGMJsonParser {
 public:
  HRESULT Parse(const QORUnicodeString& iText);
  HRESULT ReadInt(const char* iKey, int& oValue) const;
  HRESULT ReadInt64(const char* iKey, int64_t& oValue) const;
  HRESULT ReadString(const char* iKey, QORUnicodeString& oText) const;
  HRESULT ReadObject(const char* iKey, QORGMJsonParser& oObject) const;

 private:
  const WOXSysJSONValue* Find(const char* iKey, WOXSysJSONBase::Kind iKind) const;
  WOXSysJSONValue _value;
};
