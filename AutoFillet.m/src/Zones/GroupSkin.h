#pragma once
#include <string>

#include "Ground/FilletPlan.h"

/// The surfaces that the ball leaves along a group of edges, joined to one skin: strips along the chains, pieces of
/// spheres where they meet. Their normals point away from the balls.
struct GroupSkin {
  QORBody* body = nullptr;  // the factory's; null: it could not be laid, and the reason says why
  std::string reason = {};
  std::vector<QOREdge*> at = {};      // the edges at fault, or
  std::vector<QORVertex*> open = {};  // the corners that could not be closed
};

/// The journal tells from which faces of the part each face was made.
GroupSkin BuildGroupSkin(QORBody* iBody, const FilletGroup& iGroup, QORSoftwareConfiguration* iConfiguration,
                         QORVUXJournalList* ioJournal);
