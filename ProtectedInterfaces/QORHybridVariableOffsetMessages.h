#pragma once
// What a hybrid variable offset tells its caller.
#include "Base/MessageTable.h"

// Inputs.
inline const QORMessageKey QORhvoNullInput("TopOpInNull", "A body or the data of the operation is missing.");
inline const QORMessageKey QORhvoNotOnBaseSurface("TopOpIntVarOff_SewingFailed_ERR_7642",
                                                  "These areas do not lie on the base surface.");
inline const QORMessageKey QORhvoNoSurface("TopOpIntVarOffNoSurface_ERR_7643", "No area was given to be offset.");
inline const QORMessageKey QORhvoOverlap("TopOpInVarOffSkinsOverlap_ERR_7637", "Areas overlap here.");
inline const QORMessageKey QORhvoConstantNotUsed("TopOpInVarOffConstNotUsed_ERR_7633",
                                                 "These constant areas touch no variable one.");

inline const QORMessageKey QORhvoLevelTooOld("TopOpInVarOffLevelTooOld_ERR_7645",
                                             "Variable areas of data older than release 17 cannot be offset here.");

// Constraints.
inline const QORMessageKey QORhvoUnderDefined("TopOpInVarOffUnderDefined_ERR_7630",
                                              "Here a variable wire ends without a value.");
inline const QORMessageKey QORhvoTearing("TopOpInVarOffTearing_ERR_7631",
                                         "Different values meet here: the result would tear.");
inline const QORMessageKey QORhvoNoConstraint("TopOpInVarOffNoConst_ERR_7632",
                                              "Nothing tells how far this variable area is offset.");
inline const QORMessageKey QORhvoHighVariation("TopOpInVarOffHighVariation_ERR_7634",
                                               "Between these points the offset changes faster than the area is long.");
inline const QORMessageKey QORhvoSmoothBetweenConstants("TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638",
                                                        "Constant areas with different values meet smoothly here.");
inline const QORMessageKey QORhvoFadingBetweenConstants("TopOpInVarOffFadingBetweenConstantAreas_ERR_7639",
                                                        "The edge between two constant areas fades to smooth here.");
inline const QORMessageKey QORhvoWeaklySharpBetweenConstants(
    "TopOpInVarOffWeaklySharpBetweenConstantAreas_ERR_7647",
    "Constant areas with different values meet almost smoothly here.");
inline const QORMessageKey QORhvoNotOnBoundary("TopOpIntVarOffLieOnNoBoundary_ERR_7657",
                                               "This wire lies on no border of an area.");
inline const QORMessageKey QORhvoVertexNotUsed("TopOpIntVarOffVertexNotUsed_ERR_7701",
                                               "This point with a value lies on no common border of areas and on no "
                                               "wire that is to follow it.");
inline const QORMessageKey QORhvoSplittingVertex("TopOpIntVarOffSplittingWireVertex_ERR_7702",
                                                 "This point with a value lies inside a wire.");
inline const QORMessageKey QORhvoImplicitVertex("TopOpIntVarOffImplicitVertex_ERR_7703",
                                                "The value at this point was found from those beside it.");
inline const QORMessageKey QORhvoRedundantVertex("TopOpIntVarOffRedundantVertex_ERR_7704",
                                                 "This point repeats a value that is known there.");

// Medium curves.
inline const QORMessageKey QORhvoMediumSeveralDomains("TopOpInVarOffMultiDomainsWire_ERR_7649",
                                                      "This medium curve is in several pieces.");
inline const QORMessageKey QORhvoMediumOnTwoAreas("TopOpInVarOffWireOnTwoShells_ERR_7650",
                                                  "This medium curve lies on two variable areas.");
inline const QORMessageKey QORhvoMediumNearBoundary("TopOpInVarOffWireTooCloseToBoundary_ERR_7651",
                                                    "This medium curve comes too close to a border of its area.");
inline const QORMessageKey QORhvoMediumNotSmooth("TopOpInVarOffWireNotG1_ERR_7652", "This medium curve has a corner.");
inline const QORMessageKey QORhvoMediumNowhere("TopOpInVarOffWireOnNoShell_ERR_7653",
                                               "This medium curve lies on no variable area.");
inline const QORMessageKey QORhvoMediumValuesDiffer("TopOpInVarOffIncompatibleValues_ERR_7654",
                                                    "These curves meet with different values.");
inline const QORMessageKey QORhvoMediumKink("TopOpInVarOffNotG1WireContact_ERR_7655",
                                            "These medium curves do not continue each other where they meet.");
inline const QORMessageKey QORhvoMediumPartly("TopOpInVarOffPartiallyLies_ERR_7656",
                                              "Only a part of this medium curve lies on a variable area.");

// The run.
inline const QORMessageKey QORhvoUpdateFails("TopOpInVarOffUpdateFails_ERR_7648", "These faces could not be offset.");
inline const QORMessageKey QORhvoInvalidOffset("TopOpInInvalidOperator", "The offset of an area gave no result.");
inline const QORMessageKey QORhvoOffsetsCross("TopOpInVarOffCrossing",
                                              "The offsets of these faces run through each other.");
inline const QORMessageKey QORhvoRoundingsVanish("TopOpInVarOffRoundingsVanish",
                                                 "These roundings are tighter than the offset: the faces beside them "
                                                 "meet without them.");
inline const QORMessageKey QORhvoAllOffsetsFail("TopOpIntVarOffAllOffsetsFail_ERR_7644",
                                                "None of the areas could be offset.");
inline const QORMessageKey QORhvoExtrapolationFails("TopOpInVarOffExtrapolationPb_ERR_7659",
                                                    "An area could not be prolonged over these edges.");
inline const QORMessageKey QORhvoSplitFails("TopOpInVarOffSplitPb_ERR_7700",
                                            "Neighbouring areas could not be cut by each other here.");
inline const QORMessageKey QORhvoCracks("TopOpIntVarOffCracks_ERR_7705", "The result is open along these edges.");
inline const QORMessageKey QORhvoEdgesWithGap("TopOpIntVarOffEgesWithGap_ERR_7709", "Gaps are left along these edges.");
inline const QORMessageKey QORhvoSharpEdges("TopOpIntVarOffSharpEdges_ERR_7710", "Creases are left along these edges.");
inline const QORMessageKey QORhvoInternalLoop("TopOpIntVarOffInternalLoopInVariableArea_ERR_7711",
                                              "This variable area has a hole.");

// Thick surfaces.
inline const QORMessageKey QORhvoThickFails("TopOpIntVarOff_ERR_7641",
                                            "The areas and their offset do not bound a solid.");
inline const QORMessageKey QORhvoThickWithFailedFaces("TopOpIntVarOffTrickyFaces_ERR_7706",
                                                      "A thick surface needs the offset of every face.");
inline const QORMessageKey QORhvoThickWithoutValue("TopOpIntVarOffNullOffsetValue_ERR_7707",
                                                   "A thick surface cannot have a thickness of 0.");
inline const QORMessageKey QORhvoThickOnBothSides(
    "TopOpIntVarOffNegPosOffsetValue_ERR_7708",
    "A thick surface lies on one side of the areas only, and is thicker than 0.001 mm.");
