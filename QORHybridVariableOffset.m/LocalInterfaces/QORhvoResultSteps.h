#pragma once
#include "QORhvoContext.h"

class QORVUXJournalList;

// What is done with the joined offset. The journal tells how it was made from the areas; each step adds its own.

/// Closes gaps and takes out small creases along the variable areas, as the options ask for.
void QORhvoHealResult(QORhvoHybridVariableOffsetContext& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal);

/// Open edges of the result that the areas did not have become a warning. In multi-constant mode 2 they are taken out
/// where that can be. Edges round faces that were removed on the way are none.
void QORhvoCheckCracks(QORhvoHybridVariableOffsetContext& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal,
                       const QORListPtrQOREdge& iEdgesOfRemovedFaces);

/// The solid between the areas and their offset, in its place. The faces on the areas and those opposite are marked in
/// the journal.
void QORhvoMakeThickSurface(QORhvoHybridVariableOffsetContext& ioContext, QORBody*& ioResult,
                            QORVUXJournalList* ioJournal, QORListPtrQORFace oSides[2]);

/// The areas as they came from the caller, without the faces to remove; those like the base surface first.
QORListPtrQORBody QORhvoGetInputSkins(const QORhvoHybridVariableOffsetContext& iContext);
