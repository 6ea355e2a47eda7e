/*
 * Turns values into typed, labelled fields in one byte string and reads them back in the same
 * order. Reading keeps a position and a stack of levels, one for the whole stream and one for each
 * open block; a read is checked against the end of the innermost level. A field asked for at that
 * end counts as absent: the read returns false and the caller goes on with its default, while
 * malformed bytes are refused by an error. Start must run before the first read. The stream with
 * objects writes tags for them and packs its fields as a section of a stream file.
 */
#include "Base/Stream.h"

#include <climits>
#include <cstdlib>
#include <cstring>

#include "Base/Error.h"
#include "Base/Trace.h"

// A field: type byte, length of the label, label, value. Texts: 32-bit length, bytes. Blocks: 16-bit version, 64-bit
// length, fields.

static constexpr size_t kSmallestField = 3;

// The bytes are copied into a shared string, so the caller may release its own at once. A null
// pointer gives an empty buffer whatever iSize says.
QORMathStreamBuffer::QORMathStreamBuffer(const void* iBytes, size_t iSize)
    : _bytes(std::make_shared<const std::string>(static_cast<const char*>(iBytes), iBytes ? iSize : 0)) {}

QORMathStream::~QORMathStream() = default;

// The shared pointer keeps the bytes alive even when the buffer passed in is a temporary.
void QORMathStream::Start(const QORMathStreamBuffer& iFields) {
  _reading = true;
  _bytes = iFields._bytes;
  _at = 0;
  // The outermost level spans the whole string and has no name, so Refuse leaves it out of the
  // path it reports.
  _levels = {{0, _bytes->size(), ""}};
}

// A stream of plain values has no table of objects; QORVUXStream has its own versions, which do.
unsigned QORMathStream::TagOf(QORIVUXObject*) { QORRefuseStream("it cannot hold objects"); }
QORIVUXObject* QORMathStream::FindObject(unsigned) { QORRefuseStream("it cannot hold objects"); }

// Adds the place to the reason: the byte position and the names of the open blocks from outside
// in, such as "outer/inner". Callers count on it not returning, for they go on without a check of
// their own.
void QORMathStream::Refuse(const std::string& iReason) const {
  std::string place;
  for (const Level& level : _levels)
    if (!level.name.empty()) place += (place.empty() ? "" : "/") + level.name;
  QORRefuseStream(iReason + " (byte " + std::to_string(_reading ? _at : _written.size()) +
                  (place.empty() ? "" : ", block " + place) + ")");
}

// Writing.

void QORMathStream::WriteHead(Type iType, const char* iLabel) {
  if (_reading) Refuse("it is read, not written");
  // The length of the label is stored in one byte, so a longer label is cut to 255 bytes.
  const std::string_view label = std::string_view(iLabel ? iLabel : "").substr(0, 255);
  _written += char(iType);
  _written += char(label.size());
  _written += label;
}

void QORMathStream::WriteNumber(Type iType, uint32_t iValue, const char* iLabel) {
  WriteHead(iType, iLabel);
  // Takes the first bytes of the value in memory, which are its lowest ones on a little-endian
  // machine: 0x1234 as Bits8 leaves 0x34.
  _written.append(reinterpret_cast<const char*>(&iValue), iType == Bits8 ? 1 : iType == Bits16 ? 2 : 4);
}

void QORMathStream::WriteDoubles(Type iType, const double* iValues, int iCount, const char* iLabel) {
  WriteHead(iType, iLabel);
  // The count is not written. Whoever reads must ask for the same number of doubles, or the
  // position ends up inside the values.
  _written.append(reinterpret_cast<const char*>(iValues), iCount * sizeof(double));
}

void QORMathStream::WriteString(const char* iText, const char* iLabel) {
  WriteHead(Text, iLabel);
  const std::string_view text = iText ? iText : "";
  const uint32_t length = uint32_t(text.size());
  _written.append(reinterpret_cast<const char*>(&length), sizeof length);
  _written += text;
}

void QORMathStream::WriteObject(QORIVUXObject* iObject, const char* iLabel) {
  // Tag 0 stands for a null object, and ReadObject turns it back into null.
  WriteNumber(Object, iObject ? TagOf(iObject) : 0, iLabel);
}

void QORMathStream::OpenWriteStreamHeader(short iVersion, const char* iName, long long& oPosition, short& oMark) {
  if (_levels.size() >= deepest) Refuse("its blocks are nested too deep");
  WriteHead(Block, iName);
  _written.append(reinterpret_cast<const char*>(&iVersion), sizeof iVersion);
  // The length is unknown until the block is closed, so eight zero bytes hold its place and their
  // position goes to the caller.
  oPosition = (long long)(_written.size());
  _written.append(sizeof(uint64_t), '\0');
  // While writing, begin is the position of the length, which closing compares; the end stays 0.
  _levels.push_back({size_t(oPosition), 0, iName ? iName : ""});
  oMark = short(_levels.size());
}

void QORMathStream::CloseWriteStreamHeader(long long iPosition, short iMark) {
  // Depth and position must both fit the innermost block, so blocks close in the reverse order of
  // their opening.
  if (_reading || _levels.empty() || size_t(iMark) != _levels.size() || size_t(iPosition) != _levels.back().begin)
    Refuse("a block is closed that is not the innermost one");
  // The length counts what follows its own eight bytes: with the position at 20 and 50 bytes
  // written, it is 50 - 20 - 8 = 22.
  const uint64_t length = _written.size() - size_t(iPosition) - sizeof length;
  std::memcpy(_written.data() + iPosition, &length, sizeof length);
  _levels.pop_back();
}

// Reading.

const char* QORMathStream::Take(size_t iBytes) {
  // Comparing with the bytes left, rather than adding to the position, keeps a huge count from
  // overflowing. The innermost end is enough, since a block cannot reach beyond the one around it.
  if (iBytes > _levels.back().end - _at) Refuse("a field reaches beyond its block");
  const char* const bytes = _bytes->data() + _at;
  _at += iBytes;
  return bytes;
}

// Checks the type but not the label: iLabel serves the error text alone, and the stored label is
// skipped. Fields are therefore found by their order.
bool QORMathStream::ReadHead(Type iType, const char* iLabel) {
  if (!_reading) Refuse("it is written, not read");
  if (_at == _levels.back().end) return false;
  const auto type = (unsigned char)(*Take(1));
  if (type != iType)
    Refuse("the field " + std::string(iLabel ? iLabel : "") + " has type " + std::to_string(type) + " in place of " +
           std::to_string(iType));
  // The inner call reads the length of the label, the outer one steps over the label. Without the
  // unsigned cast, a length above 127 could turn negative.
  Take((unsigned char)(*Take(1)));
  return true;
}

bool QORMathStream::ReadNumber(Type iType, uint32_t& oValue, const char* iLabel) {
  if (!ReadHead(iType, iLabel)) return false;
  const size_t bytes = iType == Bits8 ? 1 : iType == Bits16 ? 2 : 4;
  // A small type fills just the lowest one or two bytes, so the others must be zero beforehand.
  oValue = 0;
  std::memcpy(&oValue, Take(bytes), bytes);
  return true;
}

bool QORMathStream::ReadDoubles(Type iType, double* oValues, int iCount, const char* iLabel) {
  if (!ReadHead(iType, iLabel)) return false;
  std::memcpy(oValues, Take(iCount * sizeof(double)), iCount * sizeof(double));
  return true;
}

bool QORMathStream::ReadText(std::string& oText, const char* iLabel) {
  if (!ReadHead(Text, iLabel)) return false;
  uint32_t length;
  std::memcpy(&length, Take(sizeof length), sizeof length);
  // Take checks the length before the text is assigned, so a false length is refused before memory
  // is asked for.
  oText.assign(Take(length), length);
  return true;
}

// Reads through the overload for a byte; a value other than 0 is true.
bool QORMathStream::ReadBoolean(bool& ioValue, const char* iLabel) {
  unsigned char value = 0;
  if (!ReadBoolean(value, iLabel)) return false;
  ioValue = value;
  return true;
}

bool QORMathStream::ReadString(QORString& ioText, const char* iLabel) {
  std::string text;
  if (!ReadText(text, iLabel)) return false;
  // Goes over as a C string, so a zero byte inside the stored text ends it.
  ioText = text.c_str();
  return true;
}

bool QORMathStream::ReadString(QORUnicodeString& ioText, const char* iLabel) {
  std::string text;
  if (!ReadText(text, iLabel)) return false;
  if (FAILED(ioText.BuildFromUTF8(text.data(), text.size()))) Refuse("a text is no UTF-8");
  return true;
}

// Looks at the type byte without moving on, to choose which of two types to ask for. GetRemaining
// comes first because there may be no byte to look at.
bool QORMathStream::ReadObject(QORIVUXObject*& ioObject, const char* iLabel) {
  uint32_t tag;
  // Older records hold the tag as a number.
  const bool isNumber = GetRemaining() && (unsigned char)((*_bytes)[_at]) == Bits32;
  if (!ReadNumber(isNumber ? Bits32 : Object, tag, iLabel)) return false;
  ioObject = tag ? FindObject(tag) : nullptr;
  return true;
}

// An upper bound of the fields that still fit, not their number: a field with an empty label and
// one byte of value takes 3 bytes, so 10 bytes left give 3.
int QORMathStream::GetRemaining() const {
  return _reading ? int(std::min<size_t>((_levels.back().end - _at) / kSmallestField, INT_MAX)) : 0;
}

bool QORMathStream::ReadCount(int& ioCount, const char* iLabel) {
  int count;
  if (!ReadLong(count, iLabel)) return false;
  // Stops a false count before a caller reserves memory for it: with 30 bytes left, 10 passes and
  // 11 is refused.
  if (count < 0 || count > GetRemaining()) Refuse("it cannot hold " + std::to_string(count) + " fields more");
  ioCount = count;
  return true;
}

// Opens a level even when it returns false, so the caller must close it in either case. True means
// that name and version are both the expected ones; oVersion tells a differing version and is 0
// when the block is absent.
bool QORMathStream::OpenReadStreamHeader(short iVersion, const char* iName, long long& oPosition, short& oVersion) {
  // The level of the whole stream is counted here as well, hence > where writing has >=.
  if (_levels.size() > deepest) Refuse("its blocks are nested too deep");
  // ReadHead steps over the label, so the start is kept to fetch the stored name afterwards.
  const size_t start = _at;
  oVersion = 0;
  const bool isOther = GetRemaining() && (unsigned char)((*_bytes)[_at]) != Block;  // a field where it would begin
  if (isOther || !ReadHead(Block, iName)) {                                         // an empty one
    // An absent block becomes a level without bytes: reads inside it return false, and closing it
    // leaves the position where it was.
    _levels.push_back({_at, _at, iName ? iName : ""});
    // In reading, the position handed out is the depth of the stack, not a byte offset as in
    // writing.
    oPosition = (long long)(_levels.size());
    return false;
  }
  const auto labelLength = (unsigned char)((*_bytes)[start + 1]);
  const std::string name = _bytes->substr(start + 2, labelLength);
  std::memcpy(&oVersion, Take(sizeof oVersion), sizeof oVersion);
  uint64_t length;
  std::memcpy(&length, Take(sizeof length), sizeof length);
  if (length > _levels.back().end - _at) Refuse("the block " + name + " reaches beyond the one that holds it");
  _levels.push_back({_at, _at + size_t(length), name});
  oPosition = (long long)(_levels.size());
  return oVersion == iVersion && name == (iName ? iName : "");
}

void QORMathStream::CloseReadStreamHeader(long long iPosition, short) {
  // At least two levels are required, so that the level of the whole stream is never removed.
  if (!_reading || _levels.size() < 2 || size_t(iPosition) != _levels.size())
    Refuse("a block is closed that is not the innermost one");
  // Jumps to the end of the block even when fields are unread, so a block of unknown name or
  // version can be passed over.
  _at = _levels.back().end;
  _levels.pop_back();
}

// Objects.

static std::atomic<QORVUXStreamObjects::Maker> maker{nullptr};

void QORVUXStreamObjects::Register(Maker iMaker) { maker = iMaker; }

// Without a buffer the stream is left ready for writing. With one, the first FLDS section becomes
// the fields to read.
QORVUXStream::QORVUXStream(int iKind, const QORMathStreamBuffer* iBuffer) : _kind(iKind) {
  if (!iBuffer) {
    if (iKind == 66) QORVUXnull("A stream to read needs a buffer");
    return;
  }
  _file = QORStreamFile::FromBytes({iBuffer->GetBytes(), iBuffer->GetSize()});
  // FromBytes tolerates a missing end and just marks it; here it is an error.
  if (_file.isCut) QORRefuseStream("its end is missing");
  for (QORStreamSection& section : _file.sections)
    if (section.type == "FLDS") {
      // Moves the fields out of the section, so _file does not hold them a second time; the other
      // sections stay there.
      Start(QORMathStreamBuffer(std::exchange(section.content, {})));
      return;
    }
  QORRefuseStream("it holds no fields");
}

QORVUXStream::~QORVUXStream() = default;

// The table is made at the first object, so a stream of plain values works without a registered
// maker.
QORVUXStreamObjects& QORVUXStream::GetObjects() {
  const auto make = maker.load();
  if (!_objects && make) _objects = make(*this);
  if (!_objects) Refuse("nobody has registered how objects are written");
  return *_objects;
}

unsigned QORVUXStream::TagOf(QORIVUXObject* iObject) { return GetObjects().Enter(iObject); }
QORIVUXObject* QORVUXStream::FindObject(unsigned iTag) { return GetObjects().Find(iTag); }

QORMathStreamBuffer QORVUXStream::GetBuffer() {
  if (IsReading() || HasOpenBlocks()) Refuse("it is not written to its end");
  QORStreamFile file;
  file.sections.push_back({"FLDS", 0, GetFields()});
  // Writing a field merely entered the object and stored its tag; the objects themselves are added
  // here, after the fields.
  if (_objects) _objects->Write(file);
  return QORMathStreamBuffer(file.ToBytes());
}

// Writes the count and then one field for each object, all under the same label.
void QORVUXStream::WriteGeometryKa(QORIVUXObject** iObjects, int iCount, const char* iLabel) {
  WriteLong(iCount, iLabel);
  for (int i = 0; i < iCount; i++) WriteObject(iObjects[i], iLabel);
}

bool QORVUXStream::ReadGeometryKa(QORIVUXObject**& oObjects, int& oCount, const char* iLabel) {
  oObjects = nullptr;
  oCount = 0;
  int count = 0;
  if (!ReadCount(count, iLabel)) return false;
  // Gathers the objects in a vector first: a refusal halfway throws, and a block from malloc would
  // then be lost. The outputs stay null and 0 until the end.
  std::vector<QORIVUXObject*> objects;
  for (QORIVUXObject* object = nullptr; int(objects.size()) < count; objects.push_back(object))
    if (!ReadObject(object, iLabel)) Refuse("objects are missing");
  if (!count) return true;
  // Comes from malloc, so the caller releases the array with free. A count of 0 gives true with a
  // null array.
  oObjects = static_cast<QORIVUXObject**>(std::malloc(objects.size() * sizeof(QORIVUXObject*)));
  if (!oObjects) throw std::bad_alloc();
  std::copy(objects.begin(), objects.end(), oObjects);
  oCount = count;
  return true;
}
