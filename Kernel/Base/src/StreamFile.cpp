/*
 * Packs typed sections into one byte string and takes them apart again. After a head of 16 bytes
 * with the magic text and the factory id, each section has a head of 20 bytes (type, checksum,
 * highest tag, length) and its content. A damaged section is refused, while a missing end is
 * marked in isCut and the whole sections before it are kept.
 */
#include "Base/StreamFile.h"

#include <array>
#include <bit>
#include <cstring>

#include "Base/Error.h"

// Numbers are copied between memory and stream without swapping bytes, so another byte order would
// change the format.
static_assert(std::endian::native == std::endian::little, "The layout of streams is that of memory");

static constexpr std::string_view kMagic = "QORVUXS1";
static constexpr size_t kSectionHead = 20, kFileHead = 16;

namespace {
class RefusedStream : public QORVUXInputError {
 public:
  explicit RefusedStream(const std::string& iReason) : QORVUXInputError("StreamRefused", "QORTopologicalOperators") {
    SetText(("The stream is refused: " + iReason).c_str());
  }
};

// The usual table for CRC-32 with reflected bits: an entry is one byte after eight shifts, worked
// out at compile time.
constexpr std::array<uint32_t, 256> kCrcTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t i = 0; i < 256; i++) {
    uint32_t value = i;
    for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xEDB88320u : 0);
    table[i] = value;
  }
  return table;
}();

/// Of several pieces as if they were one.
uint32_t Crc(std::initializer_list<std::string_view> iPieces) {
  uint32_t crc = ~0u;
  for (std::string_view piece : iPieces)
    for (unsigned char byte : piece) crc = crc >> 8 ^ kCrcTable[(crc ^ byte) & 0xFF];
  return ~crc;
}

template <class T>
T Get(std::string_view iBytes, size_t iAt) {
  // Copies instead of casting the pointer, since a number may lie at an address not aligned for
  // its type.
  T value;
  std::memcpy(&value, iBytes.data() + iAt, sizeof value);
  return value;
}

template <class T>
void Put(std::string& ioBytes, T iValue) {
  ioBytes.append(reinterpret_cast<const char*>(&iValue), sizeof iValue);
}
}  // namespace

void QORRefuseStream(const std::string& iReason) { QORError::Throw(new RefusedStream(iReason)); }

const QORStreamSection* QORStreamFile::Find(std::string_view iType) const {
  for (const QORStreamSection& section : sections)
    if (section.type == iType) return &section;
  return nullptr;
}

std::string QORStreamFile::ToBytes(uint64_t iFactoryId) {
  std::string bytes(kMagic);
  Put(bytes, iFactoryId);
  return bytes;
}

std::string QORStreamFile::ToBytes(const QORStreamSection& iSection) {
  std::string type = iSection.type;
  // The type takes exactly four bytes: a shorter one is filled with spaces, a longer one cut.
  type.resize(4, ' ');
  std::string sizes;
  Put(sizes, iSection.highestTag);
  Put(sizes, uint64_t(iSection.content.size()));
  std::string bytes = type;
  // The head counts as well: a changed type or length must not pass.
  Put(bytes, Crc({type, sizes, iSection.content}));
  return bytes + sizes + iSection.content;
}

std::string QORStreamFile::ToBytes() const {
  std::string bytes = ToBytes(factoryId);
  for (const QORStreamSection& section : sections) bytes += ToBytes(section);
  return bytes;
}

QORStreamFile QORStreamFile::FromBytes(std::string_view iBytes) {
  if (iBytes.size() < kFileHead || !iBytes.starts_with(kMagic)) QORRefuseStream("it does not begin as a stream");
  QORStreamFile file;
  file.factoryId = Get<uint64_t>(iBytes, kMagic.size());
  for (size_t at = kFileHead; at < iBytes.size();) {
    const std::string_view rest = iBytes.substr(at);
    // With fewer than 20 bytes left there is no length to read, so it stays 0 and the test below
    // reports the cut.
    const uint64_t length = rest.size() < kSectionHead ? 0 : Get<uint64_t>(rest, 12);
    // The subtraction cannot wrap, because the shorter case is tested first: of 50 bytes, 30 may
    // be content, and 31 mean a cut.
    if (rest.size() < kSectionHead || length > rest.size() - kSectionHead) {
      file.isCut = true;
      break;
    }
    const std::string_view type = rest.substr(0, 4), content = rest.substr(kSectionHead, length);
    // Bytes 8 to 19 are tag and length. The pieces must come in the order in which ToBytes summed
    // them.
    if (Get<uint32_t>(rest, 4) != Crc({type, rest.substr(8, 12), content}))
      QORRefuseStream("the section at byte " + std::to_string(at) + " is damaged");
    file.sections.push_back({std::string(type), Get<uint32_t>(rest, 8), std::string(content)});
    at += kSectionHead + length;
  }
  return file;
}
