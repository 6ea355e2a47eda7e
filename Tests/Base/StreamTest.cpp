/*
 * Tests the binary stream by writing records, reading them back and damaging the bytes in between.
 * Record has a Write and a Read that must go through the same fields in the same order, and a
 * comparison that tells whether all came back. The replaced operator new notes the largest request
 * for memory, and ExpectSurvival holds it against the size of the input while it reads damaged
 * bytes. Further tests cover blocks of another version, files made of sections, and the depth of
 * nesting.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "Base/Error.h"
#include "Base/Stream.h"

// The largest single request for memory, to catch counts that are believed before they are checked.
static size_t largestRequest = 0;
static void* Allocate(size_t iSize) {
  largestRequest = std::max(largestRequest, iSize);
  return std::malloc(iSize);
}
// Both forms are replaced so that no request goes uncounted; the array forms call these by
// default.
void* operator new(size_t iSize, const std::nothrow_t&) noexcept { return Allocate(iSize); }
void* operator new(size_t iSize) {
  if (void* memory = Allocate(iSize)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* iMemory) noexcept { std::free(iMemory); }
[[gnu::noinline]] void operator delete(void* iMemory, size_t) noexcept { std::free(iMemory); }

namespace {
struct Place {
  double x = 0, y = 0, z = 0;
  double GetX() const { return x; }
  double GetY() const { return y; }
  double GetZ() const { return z; }
  void SetCoord(double iX, double iY, double iZ) { x = iX, y = iY, z = iZ; }
};

/// What a loader of an operator reads, with counts, texts and a block in a block.
struct Record {
  short version = -1;
  unsigned char on = 0;
  std::vector<double> radii;
  QORUnicodeString name;
  Place place;
  int last = -7;

  void Write(QORMathStream& ioStream) const {
    // Opening fills these and closing needs them again, so each nested block has its own pair, and
    // the inner one closes first.
    long long outer, inner;
    short outerMark, innerMark;
    ioStream.OpenWriteStreamHeader(1, "Outer", outer, outerMark);
    ioStream.WriteShort(version, "iVersion");
    ioStream.OpenWriteStreamHeader(3, "Inner", inner, innerMark);
    ioStream.WriteBoolean(on, "On");
    ioStream.WriteLong(int(radii.size()), "NbRadii");
    ioStream.WriteDouble(radii.data(), int(radii.size()), "Radius");
    ioStream.WriteString(name);
    ioStream.CloseWriteStreamHeader(inner, innerMark);
    ioStream.WritePoint(place, "Place");
    ioStream.WriteLong(last, "Last");
    ioStream.CloseWriteStreamHeader(outer, outerMark);
  }

  void Read(QORMathStream& ioStream) {
    long long outer, inner;
    short outerVersion, innerVersion;
    int count = 0;
    ioStream.OpenReadStreamHeader(1, "Outer", outer, outerVersion);
    ioStream.ReadShort(version, "iVersion");
    ioStream.OpenReadStreamHeader(3, "Inner", inner, innerVersion);
    ioStream.ReadBoolean(on);
    // radii is sized by this number, so a damaged count must be refused here, before resize asks
    // for memory. If nothing is left to read, the count stays 0.
    ioStream.ReadCount(count);
    radii.resize(count);
    ioStream.ReadDouble(radii.data(), count);
    ioStream.ReadString(name);
    ioStream.CloseReadStreamHeader(inner, innerVersion);
    ioStream.ReadPoint(place);
    ioStream.ReadLong(last);
    ioStream.CloseReadStreamHeader(outer, outerVersion);
  }

  bool operator==(const Record& o) const {
    return version == o.version && on == o.on && radii == o.radii && name == o.name && place.x == o.place.x &&
           place.y == o.place.y && place.z == o.place.z && last == o.last;
  }
};

// No field equals its default in Record, so one that is skipped on reading fails the comparison.
Record Sample() {
  Record record;
  record.version = 4;
  record.on = 1;
  record.radii = {0.5, 1e300, -0.0};
  record.name = "Käse";
  record.place = {1, 2, 3};
  record.last = -1;
  return record;
}

/// Reads damaged bytes: whatever happens, it ends, by a value or by an error that tells a place.
template <class Read>
void ExpectSurvival(const std::string& iBytes, Read iRead) {
  VUXTkCompatCtx::Run([] {});  // the first one on a thread makes room to survive crashes
  // Set back after the warm-up above, whose own memory must not count.
  largestRequest = 0;
  QORError* const error = VUXTkCompatCtx::Run([&] { iRead(QORMathStreamBuffer(iBytes)); });
  // For 100 bytes of input this allows 1400. A count of 2147483647 doubles, if believed, would ask
  // for some 17 GB.
  EXPECT_LE(largestRequest, 4 * iBytes.size() + 1000);
  if (!error) return;
  EXPECT_STREQ(error->GetKey(), "StreamRefused");
  error->Flush();
}
}  // namespace

TEST(Stream, GivesBackWhatWasWritten) {
  QORMathStream written;
  Sample().Write(written);
  // The second record shows that closing a block leaves the reader exactly at the next one.
  Sample().Write(written);
  QORMathStream read{QORMathStreamBuffer(written.GetFields())};
  for (int turn = 0; turn < 2; turn++) {
    Record record;
    record.Read(read);
    EXPECT_TRUE(record == Sample());
  }
  Record preset;  // nothing is left: all stays as it was
  preset.Read(read);
  EXPECT_TRUE(preset == Record());
}

TEST(Stream, OldAndNewLayoutsReadEachOther) {
  QORMathStream written;
  long long position;
  short mark, version;
  written.OpenWriteStreamHeader(2, "Block", position, mark);
  written.WriteUShort(65535);
  written.WriteLong(5);
  written.CloseWriteStreamHeader(position, mark);
  written.WriteLong(6);

  QORMathStream read{QORMathStreamBuffer(written.GetFields())};
  // The answer is false, but the block is open nevertheless: its fields can be read, and it has to
  // be closed.
  EXPECT_FALSE(read.OpenReadStreamHeader(1, "Block", position, version));  // another version is told
  EXPECT_EQ(version, 2);
  short asSigned = 0;
  EXPECT_TRUE(read.ReadShort(asSigned));
  // The 16 bits of 65535 read as a signed number give -1.
  EXPECT_EQ(asSigned, -1);
  read.CloseReadStreamHeader(position, version);  // skips the 5
  int next = 0;
  EXPECT_TRUE(read.ReadLong(next));
  EXPECT_EQ(next, 6);
  EXPECT_FALSE(read.ReadLong(next));
}

TEST(Stream, RefusalsNameThePlace) {
  QORMathStream written;
  Sample().Write(written);
  QORMathStream read{QORMathStreamBuffer(written.GetFields())};
  long long position;
  short version;
  read.OpenReadStreamHeader(1, "Outer", position, version);
  double wrong = 3;
  // A short is stored there, so reading a double raises an error and leaves the variable alone.
  QORError* const error = VUXTkCompatCtx::Run([&] { read.ReadDouble(wrong, "iVersion"); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetShortMessage()).find("field iVersion"), std::string::npos);
  EXPECT_NE(std::string(error->GetShortMessage()).find("block Outer"), std::string::npos);
  EXPECT_EQ(wrong, 3);
  error->Flush();
}

TEST(Stream, DamagedFieldsNeverCrash) {
  QORMathStream written;
  Sample().Write(written);
  const std::string& fields = written.GetFields();
  const auto read = [](const QORMathStreamBuffer& buffer) {
    QORMathStream stream(buffer);
    Record().Read(stream);
  };
  // Each place is hit in three ways: the bytes before it alone, those from it on alone, and all
  // 256 values for its byte with the others intact.
  for (size_t i = 0; i < fields.size(); i++) {
    ExpectSurvival(fields.substr(0, i), read);
    ExpectSurvival(fields.substr(i), read);
    std::string damaged = fields;
    for (int value = 0; value < 256; value++) {
      damaged[i] = char(value);
      ExpectSurvival(damaged, read);
    }
  }
}

TEST(Stream, DamagedFilesAreRefused) {
  QORVUXStream written(1);
  Sample().Write(written);
  const QORMathStreamBuffer buffer = written.GetBuffer();
  const std::string bytes(buffer.GetBytes(), buffer.GetSize());
  const auto isSound = [](const std::string& iBytes) {
    Record record;
    QORError* const error = VUXTkCompatCtx::Run([&] {
      const QORMathStreamBuffer given(iBytes);
      QORVUXStream stream(66, &given);
      record.Read(stream);
    });
    if (error) error->Flush();
    return !error && record == Sample();
  };
  EXPECT_TRUE(isSound(bytes));
  for (size_t i = 0; i < bytes.size(); i++) {
    EXPECT_FALSE(isSound(bytes.substr(0, i))) << "cut at " << i;
    std::string damaged = bytes;
    // Flips one bit, another one from byte to byte: i = 10 gives 10 % 8 = 2 and changes the byte
    // by 4.
    damaged[i] ^= 1 << i % 8;
    // Bytes 8 to 15 hold the factory id. A file with another id still reads as the same record,
    // while a flipped bit elsewhere must be refused.
    const bool isFactoryId = i >= 8 && i < 16;
    EXPECT_EQ(isSound(damaged), isFactoryId) << "byte " << i;
    damaged = bytes;
    damaged.insert(i, 1, 'x');
    EXPECT_FALSE(isSound(damaged)) << "inserted at " << i;
  }
}

TEST(Stream, AFileThatWasCutKeepsItsWholeSections) {
  const QORStreamFile file{77, {{"HEAD", 5, "abc"}, {"FLDS", 9, "defg"}}, false};
  const std::string bytes = file.ToBytes();  // 16, then 20 + 3, then 20 + 4
  ASSERT_EQ(bytes.size(), 63u);
  // The last byte belongs to FLDS. Without it that whole section is dropped, while HEAD, complete
  // after 39 bytes, stays with its tag.
  const QORStreamFile whole = QORStreamFile::FromBytes(bytes), cut = QORStreamFile::FromBytes(bytes.substr(0, 62));
  EXPECT_EQ(whole.factoryId, 77u);
  EXPECT_EQ(whole.Find("FLDS")->content, "defg");
  EXPECT_FALSE(whole.isCut);
  EXPECT_TRUE(cut.isCut);
  ASSERT_EQ(cut.sections.size(), 1u);
  EXPECT_EQ(cut.sections[0].highestTag, 5u);
}

TEST(Stream, NestingHasAnEnd) {
  // Blocks in blocks, made by hand: type 8, no label, version 0, length of the rest.
  std::string fields;
  for (int i = 0; i < 100; i++) {
    const uint64_t length = fields.size();
    // Built from the inside out: each turn puts 12 bytes in front, whose length covers all that
    // was made so far. The 4 is needed because the text contains zero bytes, at which it would
    // otherwise end.
    fields = std::string("\x08\0\0\0", 4) + std::string(reinterpret_cast<const char*>(&length), 8) + fields;
  }
  QORMathStream stream{QORMathStreamBuffer(fields)};
  long long position;
  short version;
  int depth = 0;
  QORError* const error = VUXTkCompatCtx::Run([&] {
    for (; depth < 100; depth++) stream.OpenReadStreamHeader(0, "", position, version);
  });
  ASSERT_TRUE(error);
  // depth grows after each successful opening, so 64 blocks open and the next one raises the
  // error.
  EXPECT_EQ(depth, 64);
  error->Flush();
}

TEST(Stream, ObjectsNeedSomebodyWhoKnowsThem) {
  QORVUXStream stream(11);
  stream.WriteObject(nullptr);
  int anything = 0;
  // The address is that of an int, so the stream has to refuse before it touches the object. A
  // null needs nobody and is written above.
  QORError* const error = VUXTkCompatCtx::Run([&] { stream.WriteObject(reinterpret_cast<QORIVUXObject*>(&anything)); });
  ASSERT_TRUE(error);
  error->Flush();
}
