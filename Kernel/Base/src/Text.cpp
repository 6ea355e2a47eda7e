/*
 * Handles UTF-8 text, its conversion to and from numbers, and messages found by catalogue and key.
 * Texts are stored as bytes, but positions and lengths at the interface count characters, so they
 * are translated on the way in and out. Number formats are taken apart and rebuilt, so that the
 * length given by the caller cannot disagree with the value printed. A message fetches its text
 * from a shared map under a lock and then fills in its parameters.
 */
#include "Base/Text.h"

#include <charconv>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <shared_mutex>

#include "Base/Message.h"

QORString& QORString::Append(double iValue) {
  char text[32];
  // Keeps six significant digits, so 1234567 becomes 1.23457e+06.
  std::snprintf(text, sizeof text, "%g", iValue);
  return Append(text);
}

// Characters of UTF-8.

static bool StartsCharacter(char iByte) { return (iByte & 0xC0) != 0x80; }

/// Byte at which a character starts; the end when there are fewer.
static size_t ByteOf(const std::string& iText, int iCharacter, size_t iFrom = 0) {
  size_t at = iFrom;
  // The count drops at first bytes alone, because && skips the rest for the others. In "aéb",
  // character 2 is at byte 3, as é takes two.
  for (; at < iText.size(); at++)
    if (StartsCharacter(iText[at]) && iCharacter-- <= 0) return at;
  return at;
}

// iBytes must not exceed the size of the text.
static int CharactersIn(const std::string& iText, size_t iBytes) {
  return int(std::count_if(iText.begin(), iText.begin() + iBytes, StartsCharacter));
}

static bool IsUtf8(std::string_view iText) {
  for (size_t i = 0; i < iText.size();) {
    const unsigned char lead = iText[i];
    // 0xC0 and 0xC1 could only begin needlessly long forms, and from 0xF5 on the code would lie
    // above 0x10FFFF, so these get length 0, as do continuation bytes.
    const size_t length = lead < 0x80                   ? 1
                          : lead >= 0xC2 && lead < 0xE0 ? 2
                          : (lead & 0xF0) == 0xE0       ? 3
                          : lead >= 0xF0 && lead < 0xF5 ? 4
                                                        : 0;
    if (!length || i + length > iText.size()) return false;
    // The mask removes the length bits of the first byte, and each further byte adds six bits: E2
    // 82 AC gives 2, then 0x82, then 0x20AC.
    uint32_t code = length == 1 ? lead : lead & (0x7F >> length);
    for (size_t k = 1; k < length; k++) {
      if (StartsCharacter(iText[i + k])) return false;
      code = code << 6 | (iText[i + k] & 0x3F);
    }
    // A code that fits in fewer bytes must not be written in more, or one character would have
    // several spellings.
    const bool isShortened = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
    // The range from 0xD800 to 0xDFFF is kept for the pairs of UTF-16 and holds no characters.
    if (isShortened || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000)) return false;
    i += length;
  }
  return true;
}

int QORUnicodeString::Compare(const QORUnicodeString& iOther) const {
  // Comparing bytes gives the order of the character codes too, a property of UTF-8.
  const int order = _text.compare(iOther._text);
  return (order > 0) - (order < 0);
}

int QORUnicodeString::GetLengthInChar() const { return CharactersIn(_text, _text.size()); }

// Counts from 0; a negative start is taken as 0, and a start behind the end gives an empty text.
QORUnicodeString QORUnicodeString::SubString(int iStart, int iLength) const {
  QORUnicodeString part;
  if (iLength <= 0) return part;
  const size_t start = ByteOf(_text, std::max(iStart, 0));
  part._text = _text.substr(start, ByteOf(_text, iLength, start) - start);
  return part;
}

int QORUnicodeString::SearchSubString(const QORUnicodeString& iText, int iStart, int iMode) const {
  const size_t start = ByteOf(_text, std::max(iStart, 0));
  // Any mode but 0 searches forward from the start. 0 searches backward and finds the last match
  // that begins at the start or before it.
  const size_t found = iMode ? _text.find(iText._text, start) : _text.rfind(iText._text, start);
  return found == std::string::npos ? -1 : CharactersIn(_text, found);
}

void QORUnicodeString::ReplaceAll(const QORUnicodeString& iFrom, const QORUnicodeString& iTo) {
  // Copies, because either argument may be this very text, which changes in the loop.
  const std::string from = iFrom._text, to = iTo._text;
  // An empty text is found at every position, so the loop would not end.
  if (from.empty()) return;
  // Goes on behind the inserted text, so that replacing "a" by "aa" ends.
  for (size_t at = 0; (at = _text.find(from, at)) != std::string::npos; at += to.size())
    _text.replace(at, from.size(), to);
}

void QORUnicodeString::ToLower() {
  // Changes A to Z alone. Bytes of longer characters lie outside this range, so they stay whole.
  for (char& c : _text)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
}

long QORUnicodeString::BuildFromUTF8(const char* iText, size_t iBytes) {
  // Tested before assigning, so a refused text leaves the old one as it was.
  if (!iText || !IsUtf8({iText, iBytes})) return E_FAIL;
  _text.assign(iText, iBytes);
  return S_OK;
}

char* QORUnicodeString::ConvertToChar() const {
  // The caller releases the copy with delete[].
  char* copy = new char[_text.size() + 1];
  std::memcpy(copy, _text.c_str(), _text.size() + 1);
  return copy;
}

// Numbers.

namespace {
/// "width %-5I64d mm" = before, flags, kind, after. Lengths (I64, ll …) are ours to choose.
struct NumberFormat {
  std::string before, flags, after;
  char kind = 'd';

  explicit NumberFormat(const char* iFormat) {
    const std::string format = iFormat ? iFormat : "%d";
    const size_t percent = format.find('%');
    before = format.substr(0, percent);
    // Without a percent sign the whole format stands before the number, which is then printed as a
    // plain integer.
    if (percent == std::string::npos) return;
    size_t at = format.find_first_not_of("-+ #0123456789.", percent + 1);
    at = std::min(at, format.size());
    // The cut to 16 characters bounds the flags, width and precision taken from the caller.
    flags = format.substr(percent + 1, std::min<size_t>(at - percent - 1, 16));
    // The caller's length is skipped; Print gets one that suits the type it is given.
    if (format.compare(at, 3, "I64") == 0) at += 3;
    while (at < format.size() && std::strchr("hlLqjzt", format[at])) at++;
    if (at < format.size()) kind = format[at++];
    after = at < format.size() ? format.substr(at) : "";
  }
  bool IsReal() const { return std::strchr("aAeEfFgG", kind); }

  template <class Number>
  std::string Print(Number iValue, const std::string& iKind) const {
    const std::string format = "%" + flags + iKind;
    // The first call just measures, the second writes. The extra byte is for the closing zero,
    // which falls on the string's own. iKind must suit the type of the value.
    std::string text(std::snprintf(nullptr, 0, format.c_str(), iValue), '\0');
    std::snprintf(text.data(), text.size() + 1, format.c_str(), iValue);
    return before + text + after;
  }
};
}  // namespace

// The kind decides how the value is passed: real kinds convert it to double, x, X and o print the
// bits as unsigned, so -1 with "%x" gives sixteen f. Other kinds print a decimal integer.
QORUnicodeString QORUnicodeString::FromInteger(int64_t iValue, bool iSigned, const char* iFormat) {
  const NumberFormat format(iFormat);
  QORUnicodeString text;
  if (format.IsReal())
    text._text = format.Print(iSigned ? double(iValue) : double(uint64_t(iValue)), std::string(1, format.kind));
  else if (std::strchr("xXo", format.kind))
    text._text = format.Print((unsigned long long)(iValue), std::string("ll") + format.kind);
  else if (iSigned)
    text._text = format.Print((long long)(iValue), "lld");
  else
    text._text = format.Print((unsigned long long)(iValue), "llu");
  return text;
}

QORUnicodeString QORUnicodeString::FromDouble(double iValue, const char* iFormat) {
  const NumberFormat format(iFormat);
  QORUnicodeString text;
  // An integer kind cannot print a double, so g takes its place and the flags remain.
  text._text = format.Print(iValue, format.IsReal() ? std::string(1, format.kind) : "g");
  return text;
}

bool QORUnicodeString::ConvertToNum(const char* iFormat, int& ioValue) const {
  const NumberFormat format(iFormat);
  // Base 0 lets strtol decide by the prefix, so with "%i" the text "0x1F" is 31.
  const int base = std::strchr("xX", format.kind) ? 16 : format.kind == 'o' ? 8 : format.kind == 'i' ? 0 : 10;
  char* end = nullptr;
  // strtol sets errno on failure but does not clear it, so an old error would be mistaken for a
  // new one.
  errno = 0;
  const long value = std::strtol(_text.c_str(), &end, base);
  // Fails without digits or when the number does not fit an int, and then leaves ioValue alone.
  // Text behind the number is accepted: "12 mm" gives 12.
  if (end == _text.c_str() || errno || value != int(value)) return false;
  ioValue = int(value);
  return true;
}

// Messages.

namespace {
std::shared_mutex messageMutex;
auto& Messages() {
  static auto* const messages = new std::map<std::pair<std::string, std::string>, std::string>;
  return *messages;
}
/// Empty when there is none.
std::string FindMessage(const std::string& iCatalogue, const std::string& iKey) {
  // Readers share the lock. The text is returned as a copy, since it may be replaced once the lock
  // is gone.
  std::shared_lock lock(messageMutex);
  const auto found = Messages().find({iCatalogue, iKey});
  return found == Messages().end() ? std::string() : found->second;
}
}  // namespace

void QORSetMessageText(const char* iCatalogue, const char* iKey, const char* iText) {
  std::unique_lock lock(messageMutex);
  Messages()[{iCatalogue ? iCatalogue : "", iKey ? iKey : ""}] = iText ? iText : "";
}

QORUnicodeString::QORUnicodeString(const char* iKey, const char* iCatalogue) {
  *this = QORMessage(0, iKey, iCatalogue).GetText();
}

// The digits at the end of the key are the number: "ERR_0042" gives 42. If there are none, or they
// do not fit an int, from_chars changes nothing and _number is returned.
int QORMessage::GetId() const {
  const size_t last = _key.find_last_not_of("0123456789");
  const size_t digits = last == std::string::npos ? 0 : last + 1;
  int number = _number;
  std::from_chars(_key.data() + digits, _key.data() + _key.size(), number);
  return number;
}

void QORMessage::SetParameter(int iRank, const QORUnicodeString& iValue) {
  if (iRank < 1 || iRank > 99) return;
  // Setting rank 3 first leaves ranks 1 and 2 as empty texts, which Filled inserts as such.
  if (size_t(iRank) > _parameters.size()) _parameters.resize(iRank);
  _parameters[iRank - 1] = iValue;
}

QORUnicodeString QORMessage::GetText() const {
  const std::string text = FindMessage(_catalogue, _key);
  // A message without text shows its key, with parameters filled in there too.
  return Filled(text.empty() ? _key : text);
}

QORUnicodeString QORMessage::GetText(const char* iEnding) const {
  // Here a missing text gives an empty result rather than the key.
  return Filled(FindMessage(_catalogue, _key + "." + iEnding));
}

// Replaces "/p" and a number by that parameter: "/p2 of /p1" with A and B gives "B of A". The
// digits are read as one number, so "/p12" is rank 12. A rank without parameter stays as it is
// written.
QORUnicodeString QORMessage::Filled(std::string iText) const {
  std::string filled;
  for (size_t i = 0; i < iText.size();) {
    size_t rank = 0;
    const char* const end = iText.data() + iText.size();
    const char* after = nullptr;
    if (iText.compare(i, 2, "/p") == 0) {
      const auto number = std::from_chars(iText.data() + i + 2, end, rank);
      if (number.ec == std::errc()) after = number.ptr;
    }
    if (after && rank >= 1 && rank <= _parameters.size()) {
      // Goes to a separate text, so a "/p1" inside a parameter is not replaced in turn.
      filled += _parameters[rank - 1].CastToCharPtr();
      i = size_t(after - iText.data());
    } else {
      filled += iText[i++];
    }
  }
  return filled.c_str();
}
