// What users read when walls cannot be measured.
#include "Base/Text.h"

namespace {

constexpr struct {
  const char *key, *text;
} texts[] = {
    {"TopOpInWTAVolumeContainsFreeEdge_ERR_8252", "The solid is not closed: faces are missing along these edges."},
    {"TopOpInWTANonManifold_ERR_8251", "More than two faces of the solid meet along these edges."},
    {"TopOpInWTAVolumeNotAnalysed_WNG_8253", "The thickness of the wall could not be measured on these faces."},
};

[[maybe_unused]] const bool entered = [] {
  for (auto& entry : texts) QORSetMessageText("QORTopologicalOperators", entry.key, entry.text);
  return true;
}();

}  // namespace
