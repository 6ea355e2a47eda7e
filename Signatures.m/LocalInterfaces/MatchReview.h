#pragma once
#include "MatchSearch.h"

/// Matches are found one by one. Here they are looked at together: what their neighbours say completes them, gives them
/// up, or calls them partial. Candidates: those that the search found for the faces of body 1.
void ReviewMatches(MapWork& ioWork, SimilarFacesList& ioCandidates);
/// Perfect is a match in surroundings that match, too; the others become partial.
void ConvertFromPerfectToPartialMatch(MapWork& ioWork);
