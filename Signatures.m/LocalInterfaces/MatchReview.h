#pragma once
#include "MatchSearch.h"

/// A motion carries body 1 onto body 2, and the faces that lie where they did are matched. A groove, a slot or a bore
/// may have left more than one part of such a face: the others lie on it, too.
void MatchPartsInPlace(MapWork& ioWork, const QORMathTransformation& iMotion);
/// Matches are found one by one. Here they are looked at together: what their neighbours say completes them, gives them
/// up, or calls them partial. Candidates: those that the search found for the faces of body 1.
void ReviewMatches(MapWork& ioWork, SimilarFacesList& ioCandidates);
/// Perfect is a match in surroundings that match, too; the others become partial.
void ConvertFromPerfectToPartialMatch(MapWork& ioWork);
