#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftSketch.h"
#include "Geometry/OcctGeometry.h"
#include "Operators/Draft.h"

inline std::vector<QORDraftLine> QORToLines(const std::vector<drafts::Line>& iLines) {
  std::vector<QORDraftLine> lines;
  for (const drafts::Line& line : iLines) {
    QORDraftLine& made = lines.emplace_back(QORDraftLine{QORDraftLine::Kind(line.kind), {}, QORFromOcct(line.normal)});
    for (const gp_Pnt& point : line.points) made.points.push_back(QORFromOcct(point));
  }
  return lines;
}
