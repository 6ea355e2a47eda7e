#pragma once
// What the operators for layers tell their callers.
#include "Base/MessageTable.h"

inline const QORMessageKey QORMLOUnfitRecords(
    "TopOpInMultiLayerOffsetOpe_ERR_9196",
    "These layers and faces do not fit together. Each layer needs a number of its own, from 1 on, and a thickness. "
    "Each face, which must be one of the skin, needs one record, with an offset for each of its layers, one of which "
    "lies on the face itself.");
inline const QORMessageKey QORMLONoSkin("TopOpInMultiLayerOffsetNoSkin",
                                        "There are no faces here on which layers could lie.");
inline const QORMessageKey QORMLONoLayers("TopOpInMultiLayerOffsetNoLayers",
                                          "No layers were told, so there is nothing to make.");
inline const QORMessageKey QORMLONoFaces("TopOpInMultiLayerOffsetNoFaces",
                                         "The layer /p1 lies on no face, so there is nothing to make of it.");
inline const QORMessageKey QORMLONoRoom("TopOpInMultiLayerOffsetNoRoom",
                                        "There is no room for the layer here: the skin bends more tightly than the "
                                        "plies beneath the layer are high.");
inline const QORMessageKey QORMLOCrossing("TopOpInMultiLayerOffsetCrossing",
                                          "The layer would run through another one here.");
inline const QORMessageKey QORMLOTorn("TopOpInMultiLayerOffsetTorn",
                                      "The layer would tear here: beside each other, these faces cannot follow the "
                                      "plies beneath it.");
inline const QORMessageKey QORMLOVanished("TopOpInMultiLayerOffsetVanished",
                                          "The layer lies higher than these faces have room for: those beside them "
                                          "meet without them.");
/// Holds those of one layer.
inline const QORMessageKey QORMLOLayerWarnings("TopOpInWarning_ERR_5011",
                                               "The layer was made, but not without faults.");
inline const QORMessageKey QORMLOFinishing("TopOpInMultiLayerOffset_MSG_8919", "/p1");

// Of the topology builder, the first one of the offset, too.
inline const QORMessageKey QORMLOConnectionInStack(
    "TopOpInMultiLayerTopoBuilderOpe_WNG_9221",
    "Two layers that lie on each other cannot go on in each other: this connection has no effect here.");
inline const QORMessageKey QORMLOConnectionOverThird(
    "TopOpInMultiLayerTopoBuilderOpe_WNG_9222",
    "Layers meet here that go on in a common third one, but not in each other. They were joined.");

// Of transition zones.
inline const QORMessageKey QORTrZoneInvalidInput(
    "TopOpInTransitionZoneInvalidInput_ERR_8906",
    "A zone needs the edges where the layer ends, the faces along them and a length for each edge.");
inline const QORMessageKey QORTrZoneFailure("TopOpInOneTransitionZoneFailure_ERR_8907",
                                            "No zone could be made along these edges.");
inline const QORMessageKey QORTrZoneLimitPointFailure("TopOpInOneTransitionZoneLimitPointFailure_ERR_8908",
                                                      "The end of this zone meets the border of the layer nowhere.");
inline const QORMessageKey QORTrZoneInsideVertexFailure("TopOpInOneTransitionZoneInsideVertexFailure_ERR_8909",
                                                        "This zone holds no vertex of the layer, or one that "
                                                        "lies beside none of its edges.");
inline const QORMessageKey QORTrZoneEmptyZone("TopOpInOneTransitionZoneEmptyZone_ERR_8910",
                                              "This zone holds no vertices and ends at no edge.");
