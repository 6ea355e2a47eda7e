#pragma once
#include "Walls/DraftContext.h"

/// Drafts walls zone by zone: the engine finds which walls hang together and how they meet, the kernel inclines them.
/// Walls that no zone is for go with the first ones. All runs are like this with the variables QORVUXDebug=1 and
/// QORAutoDraftOnlyZones=1.
///
/// Walls that end at several heights keep their borders, unless they are told to turn. Gives back those of them that
/// may be in the way of others, which stay upright beside them.
QORListPtrQORFace DraftByZones(QORAutoDraftContext& ioContext, const QORListPtrQORFace& iTurning = {});

/// Finds out how the walls meet that are to be inclined, and what closes their corners: all that hangs in a later step
/// gets that. Gives back the walls that have to hang for it.
QORListPtrQORFace OrderCorners(QORAutoDraftContext& ioContext);
