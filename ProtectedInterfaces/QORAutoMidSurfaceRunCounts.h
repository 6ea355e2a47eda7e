#pragma once
#include "Base/Export.h"
#include "Base/Text.h"

/// How much of a part an automatic mid-surface has recognised, and how much of it it has built.
class QORExport QORAutoMidSurfaceRunCounts {
 public:
  enum Category {
    MinimalZones,  // walls
    JunctionSets,  // places where walls meet; by their kind below
    HoleSets,
    RibJunctions,
    LJunctions,
    TJunctions,
    YJunctions,
    KJunctions,
    FiveBranchBottomJunctions,
    NBranchBottomJunctions,
    XJunctions,
    FiveBranchJunctions,
    SixBranchJunctions,
    NBranchJunctions,
    FreeFormJunctions,
    SimpleFreeFormJunctions,
    DoubleFreeFormJunctions,
    HullJunctions,
    StructureJunctions,
    YCyclicJunctions,
    XCyclicJunctions,
    NbCategories
  };
  struct Count {
    int built = 0, recognised = 0;
    double GetRate() const { return recognised ? double(built) / recognised : 0; }
    bool operator==(const Count&) const = default;
  };
  Count& operator[](Category iWhich) { return _counts[iWhich]; }
  const Count& operator[](Category iWhich) const { return _counts[iWhich]; }
  static const char* GetKey(Category iWhich);  // "MINIMAL_ZONES" …

  void Initialize(int iValue);  // all of them; -1 = not known
  long ToStringJSON(QORUnicodeString& oText) const;
  long BuildFromJSON(const QORUnicodeString& iText);  // negative and unchanged when it is no JSON
  /// 0 when all that the reference knows is the same, else 34; differences go to the trace output.
  int Map(const QORAutoMidSurfaceRunCounts& iReference) const;

 private:
  Count _counts[NbCategories];
};
