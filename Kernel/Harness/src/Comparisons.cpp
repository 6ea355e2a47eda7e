#include "Harness/Comparisons.h"

#include <array>
#include <memory>

#include "Base/Trace.h"
#include "Operators/Compare.h"
#include "Topology/Body.h"

int QORCXLog::check(QORGeoFactory*, const QORListPtrQORIVUXObject& iObjects, const char* iCaller) {
  int errors = 0;
  for (QORIVUXObject* object : iObjects) {
    auto* body = dynamic_cast<QORBody*>(object);
    if (!body || body->IsSound()) continue;
    errors++;
    QORVUXOutput::GetErr() << iCaller << ": " << QORVUXName(body, 0) << " is not sound\n";
  }
  return errors;
}

bool NewTopoProtectedUtilities::BodyMapping(QORBody* iResult, QORBody* iReference, double iTolerance,
                                            QORVUXOutput& ioOut, int) {
  auto counts = [](QORBody* iBody) {
    std::array<int, 4> cells{};
    iBody->GetNbCells(cells[0], cells[1], cells[2], cells[3]);
    return cells;
  };
  if (!iResult || !iReference) return iResult == iReference;
  const std::array<int, 4> now = counts(iResult), then = counts(iReference);
  if (now != then) {
    const char* names[] = {" vertices, ", " edges, ", " faces, ", " volumes"};
    ioOut << "   recorded: ";
    for (int i = 0; i < 4; i++) ioOut << then[i] << names[i];
    ioOut << "; now: ";
    for (int i = 0; i < 4; i++) ioOut << now[i] << names[i];
    ioOut << "\n";
    return false;
  }
  const std::unique_ptr<QORBodiesMapping> mapping(CreateBodiesMapping(iReference, iResult));
  mapping->SetTolerance(iTolerance);
  if (mapping->Run() != 0 || mapping->GetStatus() == 1 || mapping->HasUnmappedCells()) {
    ioOut << "   cells lie in other places than recorded\n";
    return false;
  }
  return true;
}
