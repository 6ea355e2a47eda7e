#pragma once
// The one layout of files, pipes and memory, little-endian: "QORVUXS1", 64-bit id of the factory, then sections
// {4-letter type, CRC-32, highest tag, 64-bit length, content}.
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Base/Export.h"

struct QORStreamSection {
  std::string type;         // four letters; "FLDS" holds fields
  uint32_t highestTag = 0;  // of the objects that it names
  std::string content;
};

struct QORExport QORStreamFile {
  uint64_t factoryId = 0;
  std::vector<QORStreamSection> sections;
  bool isCut = false;  // the last section was incomplete and is left out

  const QORStreamSection* Find(std::string_view iType) const;  // the first one, or null
  std::string ToBytes() const;
  /// Raises a QORError that names the place when the bytes are none of ours or damaged.
  static QORStreamFile FromBytes(std::string_view iBytes);

  // The same piece by piece, for those who append to a file while a run goes on.
  static std::string ToBytes(uint64_t iFactoryId);
  static std::string ToBytes(const QORStreamSection& iSection);
};

/// Raises the error of a damaged or foreign stream; the reason names the place.
[[noreturn]] QORExport void QORRefuseStream(const std::string& iReason);
