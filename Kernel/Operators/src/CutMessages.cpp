// What users read when bodies cannot be cut or joined.
#include "Base/Text.h"

namespace {

constexpr struct {
  const char *key, *text;
} texts[] = {
    {"TopOpInSplitNotThrough_ERR_6605", "The cutting element does not cut through."},
    {"TopObInBoolIncompleteCut_ERR_4503", "The skin ends inside the solid here: prolong it."},
    {"TopObInBoolImpossibleSplit_ERR_4501", "The skin touches the solid here without dividing it."},
    {"TopObInBoolDiscoFaces_ERR_4530", "The parts beside this cut do not close."},
};

[[maybe_unused]] const bool entered = [] {
  for (auto& entry : texts) QORSetMessageText("QORTopologicalOperators", entry.key, entry.text);
  return true;
}();

}  // namespace
