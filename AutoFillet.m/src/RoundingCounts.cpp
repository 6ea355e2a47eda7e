#include "RoundingCounts.h"

#include "AutoBase/CheckData.h"
#include "Geometry/Surfaces.h"
#include "SharpEdgeRounding.h"
#include "Topology/JournalTools.h"

void CountZones(const Rounding& iRounding, QORQWTAutoBaseCheckData& ioData) {
  int spheres = 0, strips = 0, corners = 0;
  QORListPtrQORCell faces;
  iRounding.body->GetCells(2, faces);
  for (QORCell* cell : faces) {
    QORSurface* const surface = cell->CastToFace()->GetSurface();
    if (!dynamic_cast<QORFilletSurface*>(surface)) continue;
    QORListPtrQORGeometry sides;
    iRounding.journal.FindFirsts(cell, sides);
    (sides.Size() == 2 ? strips : corners)++;
    spheres += dynamic_cast<QORSphere*>(surface->GetReferenceSurface()) != nullptr;
  }
  ioData.SetNumberOfCreatedLinearZones(strips);
  ioData.SetNumberOfCreatedHardZones(corners);
  ioData.SetNumberOfSuccessfullyBuiltSpheres(spheres);
  for (size_t i = 0; i < iRounding.sharp.size(); i++) ioData.AddFailedLinearZone();
}
