#pragma once
// What fillets on plies and fillets with a blend tell their callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORFilletRadiusTooSmall("TopOpInAutoFilletTooSmallInputRadius_6125",
                                                   "A radius is too small, or the largest is not above the smallest.");
/// Every edge that stays sharp is named by one of these warnings; they differ in the reason.
inline const QORMessageKey QORFilletEdgesStaySharp("TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128",
                                                   "These edges are still sharp: /p1");
inline const QORMessageKey QORFilletWithoutEnd("TopOpInRibbon_InternalErrorForInfiniteLoop_ERR_6135",
                                               "Fillets left ever new sharp edges, so the work ended before these.");
inline const QORMessageKey QORFilletNothingRounded("TopOpIntRibbonNoGeometry", "No edge could be rounded.");
inline const QORMessageKey QORFilletEdgesInNoChain("TopOpIntRibbonBadNumberOfEdges",
                                                   "These edges belong to no chain that a fillet could follow.");
inline const QORMessageKey QORFilletSwallowsSolid("TopOpIntEmptyResult", "The fillet would swallow a whole solid.");
inline const QORMessageKey QORFilletNonManifold("TopOpInAutoFilletNonManifold_ERR_8061",
                                                "These edges do not lie between exactly two faces.");
inline const QORMessageKey QORFilletNotBetweenFaces("TopOpInNonManifold",
                                                    "This edge does not have one face on either side.");
inline const QORMessageKey QORFilletEdgesNotOneWire("TopOpInNonConnexInputWire_ERR_8059",
                                                    "These edges do not form one wire.");
inline const QORMessageKey QORFilletNoBlend("TopOpIntFilletWithBlendNoBlend",
                                            "No blend of this radius could be laid between the faces.");
inline const QORMessageKey QORFilletEndsInside(
    "TopOpInFilletWithBlendEndsInside",
    "These edges do not cut the shell in two: they must form a ring, or end at its free borders.");
inline const QORMessageKey QORFilletSolidOpened("TopOpInFilletWithBlendSolidOpened",
                                                "The solid comes back as a shell: a blend works on its skin alone.");

// The automatic fillet.
inline const QORMessageKey QORFilletNoSharpEdge("TopOpInAutoFilletNoFilletToBeDone_ERR_8053",
                                                "There is no sharp edge to round.");
inline const QORMessageKey QORFilletRadiusTooLarge("TopOpInAutoFilletTooBigInputRadius_6126",
                                                   "The radius is too large for every edge.");
inline const QORMessageKey QORFilletNothingCreated("TopOpInAutoFilletNoFilletCouldBeCreated_6127",
                                                   "No fillet could be created.");
inline const QORMessageKey QORFilletRadiusReduced("TopOpInAutoFilletRadiusReduced",
                                                  "These edges got a radius of /p1: /p2.");
inline const QORMessageKey QORFilletGetsNarrower(
    "TopOpInAutoFilletGetsNarrower",
    "The fillets of these edges get narrower in places, down to a radius of /p1: there is no room for more.");
inline const QORMessageKey QORFilletIsNoBlend("TopOpInAutoFilletIsNoBlend",
                                              "These edges have got the fillets of balls instead of blends: /p1.");
inline const QORMessageKey QORFilletStopsEarly(
    "TopOpInAutoFilletStopsEarly",
    "These edges are round but for a short piece at an end, where no fillet could go on.");
inline const QORMessageKey QORFilletEdgesSwallowed(
    "TopOpInAutoFilletEdgesSwallowed",
    "These edges are too short, or too near to others, for a fillet of their own: those beside them close over them.");
inline const QORMessageKey QORFilletsCross("TopOpInAutoFilletFilletsCross",
                                           "Fillets of different radii, or without quite the room that they need, meet "
                                           "in these edges of the result, which are "
                                           "not smooth.");
inline const QORMessageKey QORFilletsOfSameRadius("TopOpInAutoFilletExistingSameRadiusFillet_6122",
                                                  "The part has fillets of this radius already.");
inline const QORMessageKey QORFilletForeignCells(
    "TopOpInAutoFilletForeignCells",
    "These faces or edges do not belong to the part: what was asked for them is left out.");
inline const QORMessageKey QORFilletFacesStay(
    "TopOpInAutoFilletFacesStay",
    "These faces were to go, but those round them do not close the gap. They have been rounded like the others.");
inline const QORMessageKey QORFilletFacesGoToo(
    "TopOpInAutoFilletFacesGoToo",
    "These faces have gone with those that were to go: the faces round them close the gap without them.");
inline const QORMessageKey QORFilletSeveralShells("TopOpInAutoFilletMultipleShells_ERR_8063",
                                                  "The part has several shells, as pieces that lie apart and voids "
                                                  "have: each is rounded by itself.");
inline const QORMessageKey QORFilletEdgesWithinSkin(
    "TopOpInAutoFilletTooManyFilletsInInput_6121",
    "The faces beside these sharp edges go on smoothly into each other elsewhere, as where a part has been rounded in "
    "part: there a fillet finds no end.");
inline const QORMessageKey QORFilletBesideNearlyRadius(
    "TopOpInAutoFilletSnapping_ERR_8055",
    "At an end of these edges lies a round face of nearly their radius, but not quite: no fillet goes on into it.");
inline const QORMessageKey QORFilletPartingBeside(
    "TopOpInPartingCannotBeUsed_ERR_6105",
    "This parting does not cut the part in two: it misses it, only touches it, or ends inside.");
inline const QORMessageKey QORFilletNeedsFrozenResult("TopOpInAutoFilletFreezeOff",
                                                      "The automatic fillet cannot leave its result open to changes.");
