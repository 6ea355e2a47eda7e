#pragma once
#include <optional>

#include "Maths/LinePlaneFrame.h"
#include "Walls/DraftContext.h"

/// Boxes along the axes of the model tell which faces may meet, and what a way to draft them costs. They are tight
/// round a part that stands along the axes as most do; round one that stands askew they are up to three times as large,
/// and it got another draft, in more time. This turn brings such a part upright: the pull along an axis, and most of
/// its level edges along the others. Nothing where it stands so.
std::optional<QORMathTransformation> FindTurnUpright(QORBody* iSolid, const QORMathVector& iPulling);

/// A copy that stands elsewhere. The journal names each of its cells.
QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies);
