#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Middle/WallSheets.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// A part of a sheet, or of a face that joins two sheets.
struct SheetPiece {
  TopoDS_Face face;
  int sheet;                              // -1: it joins others; -2: it stays whatever it is
  double thickness;                       // of the walls there
  double area = 0, own = 0, foreign = 0;  // shares: midway between its walls; in another wall, which has its own middle
};

/// Weighs pieces at places spread over each.
void Weigh(const WallSheets& iSheets, std::vector<SheetPiece>& ioPieces);

/// The part of a face that lies in the matter, exactly up to the skin of the solid. So rims, chamfers and holes need
/// not be understood.
QORShapes WithinSolid(const WallSheets& iSheets, const TopoDS_Face& iFace, const Message_ProgressRange& iProgress);

/// How many faces of the solid a sheet may be cut by: nearly all of its time goes there.
size_t CountCuts(const WallSheets& iSheets, int iSheet);

/// A sheet laid out wider than its walls, within the solid. Cut along the borders of its walls, too, each led on into
/// the matter: else the foot of a rib would run on through its plate.
std::vector<SheetPiece> PiecesOf(const WallSheets& iSheets, int iSheet, const Message_ProgressRange& iProgress);

}  // namespace middles
