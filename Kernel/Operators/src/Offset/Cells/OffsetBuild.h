#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The third step: cells are made of a model whose vertices have been placed.
#include <functional>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// Makes vertices, edges and faces at their new places, and closes steps. May be called again after changes. Throws
/// where that cannot be: what was made stays, and GetTricky tells the place.
void Build(Model& ioModel);

/// Vertices reach to all that ends there. After cells were added to what is built.
void FitTolerances(Model& ioModel);

/// Whether an edge, or a vertex where it ends, misses the faces round it.
bool IsLoose(const Model& iModel, int iEdge, double iLimit);
/// The faces beside such edges. What the vertices miss is known before anything is made.
std::set<int> GetLoose(const Model& iModel, double iLimit);

/// Patches in corners that keep to their sides (Carrier::KeepToCorner): whether there are any, and whether all their
/// edges keep to them, too.
bool HasCorners(const Model& iModel);
bool FitsCorners(const Model& iModel, double iLoose);

/// Faces to name when all fails: invalid alone, or beside an edge or vertex that misses its surfaces. `iIsValid`: for
/// callers that know it of some faces; preset: each is looked at.
std::set<int> GetTricky(const Model& iModel, double iLoose,
                        const std::function<bool(const TopoDS_Face&)>& iIsValid = {});

/// Of the corners of these faces the one where their surfaces miss each other most: what has to be looked at first when
/// they do not close. Null where they meet in all old corners.
TopoDS_Shape FindOpenCorner(const Model& iModel, const std::set<int>& iFaces);

/// The same where the result closes and is wrong all the same. Of the old corners of these faces it is that at which
/// all that ended there misses each other most after the move, else that at which an edge has turned round.
TopoDS_Shape FindLostCorner(const Model& iModel, const std::set<int>& iFaces);

}  // namespace offsets
