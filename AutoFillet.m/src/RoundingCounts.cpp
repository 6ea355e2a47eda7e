#include "RoundingCounts.h"

#include <unordered_set>

#include "AutoBase/CheckData.h"
#include "Geometry/Surfaces.h"
#include "SharpEdgeRounding.h"
#include "Topology/JournalTools.h"

void CountZones(Rounding& ioRounding, bool iHasBlends, QORQWTAutoBaseCheckData& ioData) {
  int spheres = 0, strips = 0, corners = 0;
  QORListPtrQORCell faces, created;
  ioRounding.body->GetCells(2, faces);
  if (iHasBlends) QORTopJournalSpy(nullptr).GetCreatedCells(&ioRounding.journal, 2, created);
  const std::unordered_set<QORCell*> blends(created.begin(), created.end());
  for (QORCell* cell : faces) {
    QORSurface* const surface = cell->CastToFace()->GetSurface();
    if (!dynamic_cast<QORFilletSurface*>(surface) && !blends.count(cell)) continue;
    QORListPtrQORGeometry sides;
    ioRounding.journal.FindFirsts(cell, sides);
    std::unordered_set<QORSurface*> between;  // the halves of a closed face are one
    for (QORGeometry* side : sides)
      if (auto* const face = dynamic_cast<QORFace*>(side)) between.insert(face->GetSurface());
    (between.size() <= 2 ? strips : corners)++;
    spheres += dynamic_cast<QORSphere*>(surface->GetReferenceSurface()) != nullptr;
  }
  ioData.SetNumberOfCreatedLinearZones(strips);
  ioData.SetNumberOfCreatedHardZones(corners);
  ioData.SetNumberOfSuccessfullyBuiltSpheres(spheres);
  for (size_t i = 0; i < ioRounding.sharp.size(); i++) ioData.AddFailedLinearZone();
}
