#pragma once
// What the fuzzy offset and the fuzzy simplification of a skin tell their caller.
#include "Base/MessageTable.h"

// Errors. The first one comes with the two after it, which show the places.
inline const QORMessageKey QORFuzzySkinIsNoSheet("TopOpInRoughOffset_ERR_6975",
                                                 "This skin is no single sheet with an outer border.");
inline const QORMessageKey QORFuzzySeveralBorders("TopOpInRoughOffset_ERR_6976",
                                                  "The skin has several borders, and none is the outer one.");
inline const QORMessageKey QORFuzzyBranches("TopOpInRoughOffset_ERR_6981",
                                            "More than two faces of the skin meet at these edges.");
inline const QORMessageKey QORFuzzyNoSurface("TopOpInRoughOffset_ERR_6977",
                                             "No single face comes close enough: a larger deviation may do.");
inline const QORMessageKey QORFuzzyDeviationTooSmall(
    "TopOpInRoughOffset_ERR_6978", "The deviation is too small: it must be above 0.1, and larger for large skins.");
inline const QORMessageKey QORFuzzyNothingLeft("TopOpInRoughOffset_ERR_6979",
                                               "The offset is so large that nothing of the skin is left.");
inline const QORMessageKey QORFuzzyFailed("TopOpInRoughOffset_ERR_6980",
                                          "The skin cannot be treated within this deviation.");
inline const QORMessageKey QORFuzzyOffsetBelow("TopOpInRoughOffset_ERR_6982", "The offset must be at least /p1.");
inline const QORMessageKey QORFuzzyDeviationBelow("TopOpInRoughOffset_ERR_6983", "The deviation must be at least /p1.");

// Warnings.
inline const QORMessageKey QORFuzzyStrays("TopOpInRoughOffsetStrays", "The face strays by up to /p1 here.");
inline const QORMessageKey QORFuzzyTrianglesStray("TopOpInRoughOffsetTrianglesStray",
                                                  "The result strays from the offset by up to /p1.");
inline const QORMessageKey QORFuzzyFellApart("TopOpInRoughOffsetFellApart",
                                             "The result falls apart: only its largest part is given.");
