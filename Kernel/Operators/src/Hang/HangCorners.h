#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// What a caller has ordered for corners (QORDraftCorners). Faces change from try to try, so orders are found by place.
#include <Message_ProgressRange.hxx>

#include "Hang/HangRibbon.h"
#include "Operators/Rules/DraftCorners.h"

namespace hanging {

/// Null where nothing is ordered for the ribbon that has this normal at that end of its line.
const QORDraftCorners::End* FindEnd(const Pull& iPull, const gp_Pnt& iEnd, const gp_Vec& iNormal);
const QORDraftCorners::Cone* FindCone(const Pull& iPull, const gp_Pnt& iEnd, const gp_Vec& iNormal);
const QORDraftCorners::Skin* FindSkin(const Pull& iPull, const gp_Pnt& iEnd);
bool IsFilled(const Pull& iPull, const TopoDS_Edge& iBorder);
bool EndsFill(const Pull& iPull, const gp_Pnt& iPlace);
/// Whether a cone or a fill lies beside some walls: then each must hang from its own border.
bool HaveOwnFaces(const Walls& iWalls, const Pull& iPull);

/// The solid with a vertex where a neutral line of some walls is given up, by order or as it gets steep. No shape where
/// none is.
QORShapeOutcome DividedAtSkins(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull,
                               const Message_ProgressRange& iProgress);

/// A round beyond one of its borders, on its own surface. Null where that does not run level.
TopoDS_Shape BuildFill(const TopoDS_Edge& iBorder, const TopoDS_Face& iRound, const Pull& iPull, double iReach);

// Both down to a height.
Ribbon BuildCone(const QORDraftCorners::Cone& iCone, int iWall, const Pull& iPull, double iBottom);
/// It goes on from the last ruling of a ribbon, which has that normal and that width.
Ribbon BuildSkin(const QORDraftCorners::Skin& iSkin, const gp_Vec& iNormal, int iWall, const Pull& iPull,
                 double iBottom, double iWidth);

}  // namespace hanging
