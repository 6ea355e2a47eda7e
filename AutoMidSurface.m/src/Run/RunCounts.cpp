/*
 * Keeps for each category how many elements were recognised and how many of them were built, and
 * carries these pairs to and from JSON or holds them against a reference. The category is the
 * index of the counts as well as of the table of keys. The keys name the JSON fields, so writing
 * and reading meet by name, not by position.
 */
#include <cmath>
#include <string>

#include "Base/Json.h"
#include "Base/Trace.h"
#include "Maths/Tolerance.h"
#include "QORAutoMidSurfaceRunCounts.h"

using Counts = QORAutoMidSurfaceRunCounts;

// The keys must stand in the order of the enumeration, since the category is used as an index.
// NbCategories itself lies one past the end and must not be asked for.
const char* Counts::GetKey(Category iWhich) {
  static const char* const keys[NbCategories] = {"MINIMAL_ZONES",
                                                 "JUNCTION_SETS",
                                                 "HOLE_SETS",
                                                 "RIB_JUNCTIONS",
                                                 "L_JUNCTIONS",
                                                 "T_JUNCTIONS",
                                                 "Y_JUNCTIONS",
                                                 "K_JUNCTIONS",
                                                 "5_BRANCH_BOTTOM_JUNCTIONS",
                                                 "N_BRANCH_BOTTOM_JUNCTIONS",
                                                 "X_JUNCTIONS",
                                                 "5_BRANCH_JUNCTIONS",
                                                 "6_BRANCH_JUNCTIONS",
                                                 "N_BRANCH_JUNCTIONS",
                                                 "FREEFORM_JUNCTIONS",
                                                 "SIMPLE_FREEFORM_JUNCTIONS",
                                                 "DOUBLE_FREEFORM_JUNCTIONS",
                                                 "HULL_JUNCTIONS",
                                                 "STRUCTURE_JUNCTIONS",
                                                 "Y_CYCLIC_JUNCTIONS",
                                                 "X_CYCLIC_JUNCTIONS"};
  return keys[iWhich];
}

// A negative value marks all categories as unknown: as a reference for Map() such counts are
// passed over.
void Counts::Initialize(int iValue) {
  for (Count& count : _counts) count = {iValue, iValue};
}

long Counts::ToStringJSON(QORUnicodeString& oText) const {
  WOXSysJSONObject object;
  for (int i = 0; i < NbCategories; i++) {
    const std::string key = GetKey(Category(i));
    object.Push({("NB_BUILT_" + key).c_str(), _counts[i].built});
    object.Push({("NB_RECOG_" + key).c_str(), _counts[i].recognised});
  }
  return object.Stringify(oText, true);
}

long Counts::BuildFromJSON(const QORUnicodeString& iText) {
  WOXSysJSONValue value;
  const long result = WOXSysJSON::Load(iText, value);
  // Nothing has been assigned yet, so a text that cannot be loaded leaves the counts as they were.
  if (FAILED(result)) return result;
  for (int i = 0; i < NbCategories; i++) {
    const std::string key = GetKey(Category(i));
    _counts[i].built = int(value[("NB_BUILT_" + key).c_str()].GetInteger());
    _counts[i].recognised = int(value[("NB_RECOG_" + key).c_str()].GetInteger());
  }
  return result;
}

int Counts::Map(const QORAutoMidSurfaceRunCounts& iReference) const {
  int result = 0;
  for (int i = 0; i < NbCategories; i++) {
    const Count &mine = _counts[i], &known = iReference._counts[i];
    // One negative number in the reference is enough to leave the category out.
    if (known.built < 0 || known.recognised < 0 || mine == known) continue;
    // Differing counts give 34 even if their rates agree within the tolerance; the line printed
    // then says = REFERENCE.
    result = 34;
    const double difference = mine.GetRate() - known.GetRate(), tolerance = QORGetDefaultTolerance().GetRatio();
    // Rounds to two decimals of a percent: a rate of 0.66667 becomes 6666.7, then 6667, then
    // 66.67.
    QORVUXOutput::GetOut() << "QORAutoMidSurfaceRunCounts::Map() : " << GetKey(Category(i)) << " : " << mine.built
                           << "/" << mine.recognised << " (" << std::floor(mine.GetRate() * 10000 + 0.5) / 100 << "%)"
                           << (difference < -tolerance  ? " ( < REFERENCE )"
                               : difference > tolerance ? " (  > REFERENCE )"
                                                        : " ( = REFERENCE )")
                           << "\n";
  }
  return result;
}
