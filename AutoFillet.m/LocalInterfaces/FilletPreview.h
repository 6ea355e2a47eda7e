#pragma once
#include "SharpEdgeRounding.h"

/// Where fillets will end on the faces of the part: a row of points for each border of what is left of a face.
QORAutoFilletScan* ScanTracks(QORBody* iRounded, QORVUXJournalList& iJournal, double iSag);
/// Edges that stay sharp, a row each.
QORAutoFilletScan* ScanEdges(const std::vector<Rounding::Failure>& iEdges, QORBody* iBody, double iSag);
