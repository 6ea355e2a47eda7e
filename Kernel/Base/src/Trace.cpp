/*
 * Directs trace output to files, to memory or to the standard streams, names objects in it, and
 * keeps the colour and visibility that a display would show. Inserted text ends in Put, where two
 * of the fixed streams are passed on to a current target that can be exchanged, or dropped when
 * there is none. Appearances are stored by the address of the object behind one mutex. The
 * operators now at work form a stack for each thread.
 */
#include "Base/Trace.h"

#include <cinttypes>
#include <cstdio>
#include <mutex>
#include <unordered_map>

#include "Base/System.h"

struct QORVUXOutput::Target {
  std::mutex mutex;
  std::string text;
  FILE* file = nullptr;
  bool keepsText = false, isOurs = false;

  ~Target() {
    // The standard streams are borrowed, so a file is closed here just when the constructor opened
    // it.
    if (isOurs && file) std::fclose(file);
  }
};

enum { OutStream, ErrStream, StatusStream, DocStream };

// Status and documentation share the standard output; the error stream alone goes to stderr.
QORVUXOutput::QORVUXOutput(int iFixed) : _target(new Target) { _target->file = iFixed == ErrStream ? stderr : stdout; }

QORVUXOutput::QORVUXOutput(const QORUnicodeString& iPath, int iMode, int iOpen) : _target(new Target) {
  // Mode 3 collects the text in memory and pays no heed to the path.
  if (iMode == 3) {
    _target->keepsText = true;
  } else if (!iPath.IsEmpty()) {
    QORUnicodeString path = iPath;
    path.ReplaceAll("\\", "/");
    // Must come before the next line, which creates the file when it is missing. If that fails,
    // the file is null: IsOpen says so, and Put writes nothing.
    if (FILE* former = std::fopen(path.CastToCharPtr(), "r")) _hadFile = !std::fclose(former);
    _target->file = std::fopen(path.CastToCharPtr(), iOpen ? "a" : "w");
    _target->isOurs = true;
  }
}

QORVUXOutput::~QORVUXOutput() = default;

// The fixed streams are never destroyed: destructors of other libraries may still write.
QORVUXOutput& QORVUXOutput::GetOut() {
  static auto* const stream = new QORVUXOutput(OutStream);
  return *stream;
}
QORVUXOutput& QORVUXOutput::GetErr() {
  static auto* const stream = new QORVUXOutput(ErrStream);
  return *stream;
}
QORVUXOutput& QORVUXOutput::GetStatus() {
  static auto* const stream = new QORVUXOutput(StatusStream);
  return *stream;
}
QORVUXOutput& QORVUXOutput::GetDoc() {
  static auto* const stream = new QORVUXOutput(DocStream);
  return *stream;
}

static std::atomic<QORVUXOutput*>& Current() {
  // Decided at the first use. With debugging off there is no target, so the output of GetOut and
  // GetStatus is dropped.
  static std::atomic<QORVUXOutput*> current{QORVUXDebugAvailable() ? &QORVUXOutput::GetOut() : nullptr};
  return current;
}

// Returns the former target, so that a caller can put it back.
QORVUXOutput* QORVUXOutput::SetCurrent(QORVUXOutput* iTarget) { return Current().exchange(iTarget); }

// The pointer is good until more text is put, which may move the string.
const char* QORVUXOutput::Get() const { return _target->text.c_str(); }
bool QORVUXOutput::IsOpen() const { return _target->file || _target->keepsText; }

void QORVUXOutput::Put(const char* iText, size_t iLength) {
  if (this == &GetOut() || this == &GetStatus()) {
    QORVUXOutput* const current = Current();
    if (!current) return;
    // One step is enough: the target is either another stream, which writes at once, or finds
    // itself to be the current one.
    if (current != this) return current->Put(iText, iLength);
  }
  if (_target->file) std::fwrite(iText, 1, iLength, _target->file);
  if (_target->keepsText) {
    // fwrite guards its file by itself, but the string has no such lock.
    std::lock_guard lock(_target->mutex);
    _target->text.append(iText, iLength);
  }
}

QORVUXOutput& QORVUXOutput::operator<<(const char* iText) {
  if (iText) Put(iText, std::char_traits<char>::length(iText));
  return *this;
}

QORVUXOutput& QORVUXOutput::operator<<(char iCharacter) {
  Put(&iCharacter, 1);
  return *this;
}

/// Numbers never follow a locale: a decimal comma would make dumps differ from one machine to the next.
template <class... Arguments>
static std::string Format(int& ioWidth, const char* iFormat, Arguments... iArguments) {
  char text[512];
  const int length = std::snprintf(text, sizeof text, iFormat, iArguments...);
  // snprintf returns the length it would have needed, so it is held to the 511 characters that
  // fit; a negative result gives an empty text.
  std::string result(text, std::min(size_t(std::max(length, 0)), sizeof text - 1));
  std::replace(result.begin(), result.end(), ',', '.');
  // Pads on the left, to 200 characters at most: width 8 and "3.5" give five spaces first.
  if (int(result.size()) < ioWidth) result.insert(0, std::min(ioWidth, 200) - std::min(int(result.size()), 200), ' ');
  // The width holds for one number and is then used up.
  ioWidth = 0;
  return result;
}

QORVUXOutput& QORVUXOutput::Write(int64_t iValue) { return *this << Format(_width, "%" PRId64, iValue); }
QORVUXOutput& QORVUXOutput::Write(uint64_t iValue) { return *this << Format(_width, "%" PRIu64, iValue); }
QORVUXOutput& QORVUXOutput::operator<<(double iValue) {
  // The clamp keeps an odd number of digits from producing a text longer than the buffer.
  return *this << Format(_width, "%.*g", std::clamp(_digits, 0, 40), iValue);
}
QORVUXOutput& QORVUXOutput::operator<<(const void* iAddress) { return *this << Format(_width, "%p", iAddress); }

QORVUXOutput& QORVUXOutput::WriteNames(const QORListPtrVUXVoidP& iObjects) {
  // These lists count from 1. The pointers must have been stored as QORVUXVirtual, since the cast
  // from void* adjusts nothing.
  for (int i = 1; i <= iObjects.Size(); i++) {
    if (i > 1) *this << ", ";
    *this << QORVUXName(static_cast<const QORVUXVirtual*>(iObjects[i]));
  }
  return *this;
}

void QORVUXOutputColor::SetTextColor(int, int) {}

static std::atomic<unsigned (*)(const QORVUXVirtual*)> tagReader{nullptr};

void QORRegisterTagReader(unsigned (*iReader)(const QORVUXVirtual*)) { tagReader = iReader; }

QORUnicodeString QORVUXName(const QORVUXVirtual* iObject, int) {
  if (!iObject) return "";
  QORUnicodeString name = iObject->GetMetaClass()->GetName();
  const auto read = tagReader.load();
  // Tag 0, or no registered reader, leaves the class name alone; tag 12 adds " 12" to it.
  if (const unsigned tag = read ? read(iObject) : 0)
    name += QORUnicodeString(" ") + QORUnicodeString::BuildFromNum(tag);
  return name;
}

// What a display would show.

std::atomic<int> QORVUXVirtual::_shown{0};

namespace {
// The defaults describe an object that nobody has changed: black and visible.
struct Appearance {
  unsigned char red = 0, green = 0, blue = 0;
  bool isHidden = false;
};
std::mutex displayMutex;
auto& Display() {
  static auto* const display = new std::unordered_map<const QORVUXVirtual*, Appearance>;
  return *display;
}
unsigned char Component(int iValue) { return (unsigned char)(std::clamp(iValue, 0, 15)); }
}  // namespace

// The map knows addresses alone. An entry that outlived its object would pass its colour to a
// later object at the same address.
void QORVUXVirtual::ForgetDisplay() {
  std::lock_guard lock(displayMutex);
  // _shown counts the entries, hidden objects included; erase returns 1 or 0, so an object without
  // an entry changes nothing.
  _shown -= int(Display().erase(this));
}

// Finds or creates the entry and changes it under one lock, so the count always grows together
// with the map. Null is ignored.
template <class Change>
static void ChangeAppearance(std::atomic<int>& ioCount, const QORVUXVirtual* iObject, Change iChange) {
  if (!iObject) return;
  std::lock_guard lock(displayMutex);
  const auto [found, isNew] = Display().try_emplace(iObject);
  ioCount += isNew;
  iChange(found->second);
}

void QORVUXDebug::Show(const QORVUXVirtual* iObject) {
  ChangeAppearance(QORVUXVirtual::_shown, iObject, [](Appearance& a) { a.isHidden = false; });
}

void QORVUXDebug::NoShow(const QORVUXVirtual* iObject) {
  ChangeAppearance(QORVUXVirtual::_shown, iObject, [](Appearance& a) { a.isHidden = true; });
}

bool QORVUXDebug::IsShown(const QORVUXVirtual* iObject) {
  std::lock_guard lock(displayMutex);
  const auto found = Display().find(iObject);
  // An object without an entry counts as shown.
  return found == Display().end() || !found->second.isHidden;
}

void QORVUXDebug::PutColor(const QORVUXVirtual* iObject, int iRed, int iGreen, int iBlue) {
  ChangeAppearance(QORVUXVirtual::_shown, iObject, [&](Appearance& a) {
    a.red = Component(iRed), a.green = Component(iGreen), a.blue = Component(iBlue);
  });
}

void QORVUXDebug::PutColor(const QORVUXVirtual* iObject, int iIndex, int) {
  // Bits 1, 2, 4 are blue, green, red; 8 makes them bright.
  const int index = Component(iIndex), strength = index & 8 ? 15 : 10, base = index & 8 ? 5 : 0;
  // Index 12 is 8 + 4: the red bit is set and gives 15, green and blue get the base of 5. Index 7
  // gives 10 for each.
  const auto component = [&](int bit) { return index & bit ? strength : base; };
  PutColor(iObject, component(4), component(2), component(1));
}

// Without an entry the three values are 0, the default colour.
void QORVUXDebug::GetColor(const QORVUXVirtual* iObject, int& oRed, int& oGreen, int& oBlue) {
  std::lock_guard lock(displayMutex);
  const auto found = Display().find(iObject);
  const Appearance appearance = found == Display().end() ? Appearance() : found->second;
  oRed = appearance.red, oGreen = appearance.green, oBlue = appearance.blue;
}

// Operators inside operators.

static thread_local std::vector<QORTopOperator*> operations;
static std::atomic<bool> bodyCheck{false};

// The stack belongs to the calling thread, so start and end must be called on the same one.
void QORVUXAnomalyManager::StartInternalOperation(QORTopOperator* iOperator) { operations.push_back(iOperator); }
void QORVUXAnomalyManager::EndInternalOperation() {
  // An end without a start is ignored.
  if (!operations.empty()) operations.pop_back();
}
QORTopOperator* QORVUXAnomalyManager::GetCurrentOperator() { return operations.empty() ? nullptr : operations.back(); }
void QORVUXAnomalyManager::SetBodyCheck(bool iOn) { bodyCheck = iOn; }
bool QORVUXAnomalyManager::GetBodyCheck() { return bodyCheck; }
