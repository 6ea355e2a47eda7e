#include "Zones/QORMultiLayerTransitionZoneDataLegacy.h"

#include <cstring>

#include "Base/System.h"
#include "MultiLayer/ProjectPilot.h"

using Data = QORMultiLayerTransitionZoneDataLegacy;
using Pilot = QORMLOProjectPilot;

namespace {

/// Each shell has a wire of its own, and zones end at the edges where the layer does.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level001 = 18007;
/// Lengths that do not fit are shortened.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level002 = 18008;
/// Zones end at faces that bend like fillets.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level003 = 18009;
/// Borders of zones are left out, which takes less time.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level006 = 18011;

}  // namespace

double Data::GetOffsetValue() const {
  return adaptedOffsetValues.Size() ? adaptedOffsetValues[1] : QORMultiLayerTransitionZoneData::GetOffsetValue();
}

long Data::ComputeParallelWires() {
  const bool areLeftOut =
      GetMLOProjectStatus(Pilot::TRZONE_AVOIDPARALLEL) && _level >= QORVUXVersionLevel_TransitionZoneOpe_Level006;
  return areLeftOut ? E_FAIL : QORMultiLayerTransitionZoneData::ComputeParallelWires();
}

bool Data::StopsAtEnds() const { return _level >= QORVUXVersionLevel_TransitionZoneOpe_Level001; }
// For who compares the first zones with and without the round ends of their borders.
static bool IsSetTo(const char* iVariable, const char* iValue) {
  const char* const text = QORGetEnv(iVariable);
  return text && !std::strcmp(text, iValue);
}
bool Data::HasRoundEnds() const { return HasWireForEachShell() || !IsSetTo("QORTransitionZone_SphericalImpact", "0"); }
bool Data::DropsRoundLines() const {
  return !HasWireForEachShell() && IsSetTo("QORTransitionZone_MainSphericalImpact", "1");
}
bool Data::ShortensZones() const { return _level >= QORVUXVersionLevel_TransitionZoneOpe_Level002; }
bool Data::HasWireForEachShell() const { return _level >= QORVUXVersionLevel_TransitionZoneOpe_Level001; }
bool Data::StopsAtConceptFillets() const {
  return _level >= QORVUXVersionLevel_TransitionZoneOpe_Level003 || GetMLOProjectStatus(Pilot::TRZONE_CONCEPTFILLET);
}
