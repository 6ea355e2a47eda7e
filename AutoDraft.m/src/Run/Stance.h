#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Operators/Stance.h"
#include "Walls/DraftContext.h"

/// Far from the origin coordinates have too few digits left: borders are not found, and walls stay for it. This brings
/// such a part to the origin by whole millimetres. In a part of a few millimetres the resolution is no longer small,
/// and edges get lost; one of some metres has splines of more pieces than it needs, and less of it is drafted in the
/// same time. Such a part is doubled or halved until it is of a usual size, so that what the draft leaves as it is
/// comes back to the same place.
std::optional<QORMathTransformation> FindWayHome(QORBody* iSolid);

/// Makes a copy of the part the one to draft that stands the same however the part lies, whatever the order of its
/// cells, in millimetres, centimetres, metres or inches. So the same comes of it. A parting has a place of its own, to
/// which the result must fit exactly: this is for parts without one.
std::unique_ptr<QORStance> StandUp(DraftSettings& ioSettings, const QORTopData& iData, Bodies& ioBodies);

/// A copy that stands elsewhere. The journal names each of its cells.
QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies);
/// Copies that go on sharing their cells.
std::vector<QORBody*> Moved(const std::vector<QORBody*>& iBodies, const QORMathTransformation& iWay,
                            QORVUXJournalList& ioJournal, Bodies& ioBodies);
