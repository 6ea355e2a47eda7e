#pragma once
// What the morphing of faces and the offset of many skins tell their callers.
#include "Base/MessageTable.h"

// Faces deformed one by one.
inline const QORMessageKey QORPolyMorphingMain("TopOpInPolyMorphingMain_ERR_8911", "The layer could not be deformed.");
inline const QORMessageKey QORPolyMorphingNoFaces("TopOpInPolyMorphingNoFaces", "No faces were told to be deformed.");
inline const QORMessageKey QORPolyMorphingForeignFaces(
    "TopOpInPolyMorphingForeignFaces", "These faces do not belong to the layer that is to be deformed.");
inline const QORMessageKey QORPolyMorphingDeform("TopOpInPolyMorphingDeformFailiure_ERR_8913",
                                                 "This face cannot be deformed so: it would fold or tear.");
inline const QORMessageKey QORPolyMorphingAssemble("TopOpInPolyMorphingAssembleFailiure_ERR_8914",
                                                   "The deformed faces could not be joined.");
inline const QORMessageKey QORPolyMorphingFaceLeftOut("TopOpInPolyMorphingPartialResult_WNG_8916",
                                                      "This face could not be deformed and is missing in the result.");
inline const QORMessageKey QORPolyMorphingCracks("TopOpInPolyMorphingPartialResult_WNG_8917",
                                                 "Deformed faces do not meet along these edges.");
inline const QORMessageKey QORPolyMorphingFaceRejected(
    "TopOpInPolyMorphingPartialResult_WNG_8918",
    "This face would fold when it is deformed so, and is missing in the result.");
inline const QORMessageKey QORPolyMorphingPoints(
    "TopOpIntPolyMorphingPoints", "Each point to deform needs a target, and both must lie in the model.");

// Many skins in one shell.
inline const QORMessageKey QORMultipleSkinOffsetMain("TopOpInMultipleSkinOffsetMain_ERR_8900",
                                                     "These skins could not be offset.");
inline const QORMessageKey QORMultipleSkinOffsetNoSkins("TopOpInMultipleSkinOffsetNoSkins",
                                                        "No skins were told, so there is nothing to offset.");
inline const QORMessageKey QORMultipleSkinOffsetGivenUnused(
    "TopOpInMultipleSkinOffsetGivenUnused",
    "The offset that was given for this skin was not taken, as that is turned off. The skin stays where it is.");
inline const QORMessageKey QORMultipleSkinOffsetRelimit("TopOpInMultipleSkinOffsetRelimitFailure_ERR_8902",
                                                        "The offset of this skin could not be led to its border.");
inline const QORMessageKey QORMultipleSkinOffsetShells("TopOpInMultipleSkinOffsetMultiShellResult_ERR_8903",
                                                       "The skins do not make one shell.");
inline const QORMessageKey QORMultipleSkinOffsetApart(
    "TopOpInWarningMultipleSkinOffset_WNG_8904",
    "These skins could only be offset one by one, and their offsets do not meet everywhere.");
inline const QORMessageKey QORMultipleSkinOffsetGaps("TopOpInMultipleSkinOffsetGaps",
                                                     "The offsets of the skins keep gaps along these edges.");
inline const QORMessageKey QORMultipleSkinOffsetPartial(
    "TopOpInWarningMultiSkinOffsetPartialResult_WNG_8905",
    "These skins could not be offset and are missing in the result.");
inline const QORMessageKey QORMultipleSkinOffsetTolerance(
    "TopOpIntMultipleSkinOffsetTolerance", "The tolerance may not be more than 50 times the resolution of the model.");
