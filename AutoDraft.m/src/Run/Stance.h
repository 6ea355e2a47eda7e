#pragma once
#include <optional>
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Walls/DraftContext.h"

/// Boxes along the axes of the model tell which faces may meet, and what a way to draft them costs. They are tight
/// round a part that stands along the axes as most do; round one that stands askew they are up to three times as large,
/// and it got another draft, in more time. This turn brings such a part upright: the pull along an axis, and most of
/// its level edges along the others. Nothing where it stands so.
std::optional<QORMathTransformation> FindTurnUpright(QORBody* iSolid, const QORMathVector& iPulling);

/// Far from the origin coordinates have too few digits left: borders are not found, and walls stay for it. This brings
/// such a part to the origin by whole millimetres. In a part of a few millimetres the resolution is no longer small,
/// and edges get lost; one of some metres has splines of more pieces than it needs, and less of it is drafted in the
/// same time. Such a part is doubled or halved until it is of a usual size, so that what the draft leaves as it is
/// comes back to the same place.
std::optional<QORMathTransformation> FindWayHome(QORBody* iSolid);

/// A copy that stands elsewhere. The journal names each of its cells.
QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies);
/// Copies that go on sharing their cells.
std::vector<QORBody*> Moved(const std::vector<QORBody*>& iBodies, const QORMathTransformation& iWay,
                            QORVUXJournalList& ioJournal, Bodies& ioBodies);
