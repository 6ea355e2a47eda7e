#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <optional>

#include "Middle/Pieces/WallSheets.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// A part of a sheet, or of a face that joins two sheets.
struct SheetPiece {
  TopoDS_Face face;
  int sheet;                              // -1: it joins others; -2: it stays whatever it is
  double thickness;                       // of the walls there
  double area = 0, own = 0, foreign = 0;  // shares: midway between its walls; in another wall, which has its own middle
};

inline constexpr double kForeign = 0.5;  // share from which a piece lies mostly in another wall

/// Whether a piece lies in another wall, and not only on the last bit of the way to its middle: where two walls meet at
/// a grazing angle, one ends in the other.
bool IsForeign(const SheetPiece& iPiece, double iReach);

/// Weighs pieces at places spread over each.
void Weigh(const WallSheets& iSheets, std::vector<SheetPiece>& ioPieces);

/// A face that the solid is to cut, and the faces of the solid that it may meet: nearly all of the time goes there.
struct Uncut {
  Uncut(const WallSheets& iSheets, const TopoDS_Face& iFace) : face(iFace), near(iSheets.FacesNear(iFace)) {}
  TopoDS_Face face;
  std::vector<int> near;
};
/// The part of a face that lies in the matter, exactly up to the skin of the solid. So rims, chamfers and holes need
/// not be understood. Nothing when the cut fails, or would take too long.
std::optional<QORShapes> WithinSolid(const WallSheets& iSheets, const Uncut& iFace,
                                     const Message_ProgressRange& iProgress);

/// A sheet wider than its walls. A closed one comes in two halves: no face has a seam. Nothing
/// for one whose borders are known: it is not cut.
std::vector<Uncut> LayOut(const WallSheets& iSheets, int iSheet);

/// What the solid leaves of a sheet. Cut along the borders of its walls, too, each led on into
/// the matter: else the foot of a rib would run on through its plate.
std::vector<SheetPiece> PiecesOf(const WallSheets& iSheets, int iSheet, const std::vector<Uncut>& iLaidOut,
                                 const Message_ProgressRange& iProgress);

}  // namespace middles
