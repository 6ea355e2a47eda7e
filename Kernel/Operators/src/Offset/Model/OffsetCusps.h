#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Edges at which two faces turn back on each other: the crevice round the foot of a rounded post on its plate, or the
// knife edge between two rounds that touch. The normals are opposite there, so that heights tell no way to where the
// moved faces meet, and no sum of them the way to a bevel.
#include <optional>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

struct Cusp {
  gp_Vec out;                        // of the matter
  std::optional<gp_Pnt> mouth = {};  // near where the moved faces meet
  bool parts = false;                // or do not
};
std::optional<Cusp> CuspAt(const Model& iModel, int iEdge, const gp_Pnt& iPlace);

/// Lists them in the model. To be called again when faces get other surfaces.
void FindCusps(Model& ioModel);

}  // namespace offsets
