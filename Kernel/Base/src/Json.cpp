#include "Base/Json.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>

// Writing.

int WOXSysJSONBase::Size() const { return int(_values.size()); }
const WOXSysJSONValue* WOXSysJSONBase::Begin() const { return _values.data(); }
const WOXSysJSONValue* WOXSysJSONBase::End() const { return _values.data() + _values.size(); }

const WOXSysJSONValue& WOXSysJSONBase::operator[](const QORUnicodeString& iKey) const {
  static const auto* const absent = new WOXSysJSONValue;
  const auto found = std::find(_keys.begin(), _keys.end(), iKey);
  return found == _keys.end() ? *absent : _values[found - _keys.begin()];
}

void WOXSysJSONObject::Set(const QORUnicodeString& iKey, WOXSysJSONValue iValue, bool) {
  const auto found = std::find(_keys.begin(), _keys.end(), iKey);
  if (found != _keys.end()) {
    _values[found - _keys.begin()] = std::move(iValue);
    return;
  }
  Push({iKey, std::move(iValue)});
}

static std::string Quoted(const QORUnicodeString& iText) {
  std::string quoted = "\"";
  for (const char* c = iText.CastToCharPtr(); *c; c++) {
    if (*c == '"' || *c == '\\') {
      (quoted += '\\') += *c;
    } else if ((unsigned char)(*c) >= 0x20) {
      quoted += *c;
    } else {
      char code[8];
      std::snprintf(code, sizeof code, "\\u%04x", *c);
      quoted += code;
    }
  }
  return quoted + '"';
}

/// The shortest text that reads back as the same number, whatever the locale.
static std::string Shortest(double iValue) {
  if (!std::isfinite(iValue)) return "null";
  char digits[32];
  return {digits, std::to_chars(digits, digits + sizeof digits, iValue).ptr};
}

void WOXSysJSONBase::Write(std::string& ioText, const std::string& iLineStart, const std::string& iIndentation) const {
  switch (_kind) {
    case Null:
      ioText += "null";
      return;
    case Boolean:
      ioText += _integer ? "true" : "false";
      return;
    case Integer:
      ioText += std::to_string(_integer);
      return;
    case Real:
      ioText += Shortest(_real);
      return;
    case Text:
      ioText += Quoted(_text);
      return;
    case Array:
    case Object:
      break;
  }
  const std::string inner = iLineStart + iIndentation;
  ioText += _kind == Object ? '{' : '[';
  for (size_t i = 0; i < _values.size(); i++) {
    if (i) ioText += ',';
    ioText += inner;
    if (_kind == Object) ioText += Quoted(_keys[i]) + (inner.empty() ? ":" : ": ");
    _values[i].Write(ioText, inner, iIndentation);
  }
  if (!_values.empty()) ioText += iLineStart;
  ioText += _kind == Object ? '}' : ']';
}

HRESULT WOXSysJSONBase::Stringify(QORUnicodeString& oText, bool iPretty, const QORUnicodeString& iIndentation) const {
  std::string text;
  if (iPretty)
    Write(text, "\n", iIndentation.IsEmpty() ? "  " : iIndentation.CastToCharPtr());
  else
    Write(text, "", "");
  return oText.BuildFromUTF8(text.data(), text.size());
}

// Reading.

namespace {
class Reader {
 public:
  explicit Reader(const char* iText) : _at(iText) {}
  bool ReadDocument(WOXSysJSONValue& oValue) {
    if (!ReadValue(oValue, 0)) return false;
    SkipBlanks();
    return !*_at;
  }

 private:
  static constexpr int deepest = 200;  // the reader calls itself: a text of a million brackets must not end the stack

  void SkipBlanks() {
    while (*_at == ' ' || *_at == '\t' || *_at == '\n' || *_at == '\r') _at++;
  }
  bool Skip(std::string_view iWord) {
    SkipBlanks();
    if (std::strncmp(_at, iWord.data(), iWord.size())) return false;
    _at += iWord.size();
    return true;
  }

  bool ReadValue(WOXSysJSONValue& oValue, int iDepth) {
    if (iDepth > deepest) return false;
    if (Skip("{")) return ReadObject(oValue, iDepth);
    if (Skip("[")) return ReadArray(oValue, iDepth);
    if (Skip("true")) return oValue = true, true;
    if (Skip("false")) return oValue = false, true;
    if (Skip("null")) return oValue = WOXSysJSONValue(), true;
    if (*_at != '"') return ReadNumber(oValue);
    QORUnicodeString text;
    if (!ReadText(text)) return false;
    oValue = text;
    return true;
  }

  bool ReadObject(WOXSysJSONValue& oValue, int iDepth) {
    WOXSysJSONObject object;
    const bool isEmpty = Skip("}");
    while (!isEmpty) {
      QORUnicodeString key;
      WOXSysJSONValue value;
      SkipBlanks();
      if (!ReadText(key) || !Skip(":") || !ReadValue(value, iDepth + 1)) return false;
      object.Push({key, std::move(value)});
      if (Skip("}")) break;
      if (!Skip(",")) return false;
    }
    oValue = std::move(object);
    return true;
  }

  bool ReadArray(WOXSysJSONValue& oValue, int iDepth) {
    WOXSysJSONArray array;
    const bool isEmpty = Skip("]");
    while (!isEmpty) {
      WOXSysJSONValue value;
      if (!ReadValue(value, iDepth + 1)) return false;
      array.Push(std::move(value));
      if (Skip("]")) break;
      if (!Skip(",")) return false;
    }
    oValue = std::move(array);
    return true;
  }

  bool ReadNumber(WOXSysJSONValue& oValue) {
    const char* const end = _at + std::strspn(_at, "+-.0123456789eE");
    // from_chars takes "01" and "1.", which are no numbers here.
    const std::string_view digits(_at + (*_at == '-'), end);
    if (digits.empty() || digits[0] < '0' || digits[0] > '9') return false;
    if (digits.size() > 1 && digits[0] == '0' && digits[1] >= '0' && digits[1] <= '9') return false;
    if (const size_t point = digits.find('.'); point != std::string_view::npos)
      if (point + 1 == digits.size() || digits[point + 1] < '0' || digits[point + 1] > '9') return false;
    int64_t integer = 0;
    double real = 0;
    const auto whole = std::from_chars(_at, end, integer);
    const auto broken = std::from_chars(_at, end, real);
    if (broken.ec != std::errc() || broken.ptr != end) return false;
    oValue = whole.ec == std::errc() && whole.ptr == end ? WOXSysJSONValue(integer) : WOXSysJSONValue(real);
    _at = end;
    return true;
  }

  bool ReadText(QORUnicodeString& oText) {
    if (*_at++ != '"') return false;
    std::string text;
    for (; *_at != '"'; _at++) {
      if ((unsigned char)(*_at) < 0x20) return false;  // the end of the text, too
      if (*_at != '\\')
        text += *_at;
      else if (!ReadEscape(text))
        return false;
    }
    _at++;
    return SUCCEEDED(oText.BuildFromUTF8(text.data(), text.size()));
  }

  /// Leaves the position on the last character.
  bool ReadEscape(std::string& ioText) {
    static constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
    const char letter = *++_at;
    if (letter != 'u') {
      const size_t found = letter ? letters.find(letter) : std::string_view::npos;
      if (found == std::string_view::npos) return false;
      ioText += meanings[found];
      return true;
    }
    uint32_t code = 0, low = 0;
    if (!ReadCode(code)) return false;
    if (code >= 0xD800 && code < 0xDC00) {  // the first half of a pair
      if (*++_at != '\\' || *++_at != 'u' || !ReadCode(low) || low < 0xDC00 || low > 0xDFFF) return false;
      code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
    }
    if (!code) return false;  // texts end at a zero
    AppendCharacter(ioText, code);
    return true;
  }

  bool ReadCode(uint32_t& oCode) {
    for (int i = 0; i < 4; i++) {
      const char digit = *++_at;
      const int value = digit >= '0' && digit <= '9'   ? digit - '0'
                        : digit >= 'a' && digit <= 'f' ? digit - 'a' + 10
                        : digit >= 'A' && digit <= 'F' ? digit - 'A' + 10
                                                       : -1;
      if (value < 0) return false;
      oCode = oCode << 4 | uint32_t(value);
    }
    return true;
  }

  static void AppendCharacter(std::string& ioText, uint32_t iCode) {
    if (iCode < 0x80) {
      ioText += char(iCode);
      return;
    }
    const int following = iCode < 0x800 ? 1 : iCode < 0x10000 ? 2 : 3;
    static constexpr uint32_t leads[] = {0, 0xC0, 0xE0, 0xF0};
    ioText += char(leads[following] | iCode >> 6 * following);
    for (int i = following - 1; i >= 0; i--) ioText += char(0x80 | (iCode >> 6 * i & 0x3F));
  }

  const char* _at;
};
}  // namespace

HRESULT WOXSysJSON::Load(const QORUnicodeString& iText, WOXSysJSONValue& oValue) {
  WOXSysJSONValue value;
  if (!Reader(iText.CastToCharPtr()).ReadDocument(value)) return E_FAIL;
  oValue = std::move(value);
  return S_OK;
}

// Documents.

HRESULT QORGMJsonObject::Set(const char* iKey, WOXSysJSONValue iValue) {
  if (!iKey || !*iKey) return E_INVALIDARG;
  _object.Set(iKey, std::move(iValue));
  return S_OK;
}

HRESULT QORGMJsonObject::Add(const char* iKey, const std::vector<QORUnicodeString>& iTexts) {
  WOXSysJSONArray texts;
  for (const QORUnicodeString& text : iTexts) texts.Push(text);
  return Set(iKey, std::move(texts));
}

QORUnicodeString QORGMJsonObject::PrettyStringify() const {
  QORUnicodeString text;
  _object.Stringify(text, true);
  return text;
}

HRESULT QORGMJsonParser::Parse(const QORUnicodeString& iText) { return WOXSysJSON::Load(iText, _value); }

const WOXSysJSONValue* QORGMJsonParser::Find(const char* iKey, WOXSysJSONBase::Kind iKind) const {
  const WOXSysJSONValue& value = _value[iKey];
  return value.GetKind() == iKind ? &value : nullptr;
}

HRESULT QORGMJsonParser::ReadInt64(const char* iKey, int64_t& oValue) const {
  const WOXSysJSONValue* const value = Find(iKey, WOXSysJSONBase::Integer);
  if (!value) return E_FAIL;
  oValue = value->GetInteger();
  return S_OK;
}

HRESULT QORGMJsonParser::ReadInt(const char* iKey, int& oValue) const {
  int64_t value = 0;
  if (FAILED(ReadInt64(iKey, value)) || value != int(value)) return E_FAIL;
  oValue = int(value);
  return S_OK;
}

HRESULT QORGMJsonParser::ReadString(const char* iKey, QORUnicodeString& oText) const {
  const WOXSysJSONValue* const value = Find(iKey, WOXSysJSONBase::Text);
  if (!value) return E_FAIL;
  oText = value->GetText();
  return S_OK;
}

HRESULT QORGMJsonParser::ReadObject(const char* iKey, QORGMJsonParser& oObject) const {
  const WOXSysJSONValue* const value = Find(iKey, WOXSysJSONBase::Object);
  if (!value) return E_FAIL;
  oObject._value = WOXSysJSONValue(*value);
  return S_OK;
}
