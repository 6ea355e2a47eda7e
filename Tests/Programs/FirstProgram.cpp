// The program of the README.
#include <memory>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Meshes/BodyPicture.h"
#include "Operators/Primitives.h"
#include "QORTopAutoFilletOnPlies.h"

int main() {
  QORGeoFactory factory;      // owns all geometry and bodies
  QORVUXJournalList journal;  // tells what became of each face, edge and vertex
  QORSolidCuboid box(&factory, QORTopData(), {0, 0, 0}, {100, 0, 0}, {0, 60, 0}, {0, 0, 40});
  box.Run();

  const double radii[2] = {4, 6};  // the middle one, or the largest below it that fits
  const std::unique_ptr<QORTopOperator> fillet(
      QORCreateTopAutoFilletOnPlies(&factory, {nullptr, &journal}, box.GetResult(), radii, radii, {}));
  fillet->Run();  // raises a QORError when it can give no result
  QORBodyWritePicture(fillet->GetResult(), "rounded");

  QORListPtrQORCell faces;
  fillet->GetResult()->GetCells(2, faces);
  for (QORCell* face : faces) {
    QORListPtrQORGeometry origins;
    journal.FindFirsts(face, origins);
    QORVUXOutput::GetOut() << "face " << face->GetPersistentTag() << " comes from " << origins << "\n";
  }
  if (QORTopOpInError* const warnings = fillet->GetWarning()) {
    QORListPtrQORVUXDiagnosis list;
    warnings->GetDiagnosisList(list);
    for (QORVUXDiagnosis* warning : list) QORVUXOutput::GetOut() << warning->GetMessageText() << "\n";
    warnings->Flush();
  }
}
