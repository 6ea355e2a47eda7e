#include "Questions/Places.h"

#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>

#include "Base/PlaceOwner.h"
#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Questions/CellSets.h"
#include "Topology/OcctBridge.h"

QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORShapes& iShapes) {
  TopoDS_Compound shapes;
  BRep_Builder().MakeCompound(shapes);
  for (const TopoDS_Shape& shape : iShapes)
    if (!shape.IsNull()) BRep_Builder().Add(shapes, shape.Oriented(TopAbs_FORWARD));
  QORBody* const place = iFactory ? QOROcctBridge::CreateBody(iFactory, shapes) : nullptr;
  if (place) place->Freeze();
  return place;
}

QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORBody* iPlace) {
  auto* const diagnosis = new QORVUXDiagnosis(iKey, QORTopologyCatalogue);
  if (!iPlace) return diagnosis;
  iPlace->AddRef();
  const std::shared_ptr<QORBody> owner(iPlace, [](QORBody* ioPlace) {
    if (QORGeoFactory* factory = ioPlace->GetFactory()) factory->Remove(ioPlace, 1);
    ioPlace->Release();
  });
  QORSetPlaceOwner(iPlace, owner);
  diagnosis->SetLocation(iPlace);
  return diagnosis;
}

QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORAnyCells& iCells) {
  QORShapes shapes;
  for (QORCell* cell : QORCellSet(iCells)) shapes.push_back(QOROcctBridge::ToOcct(cell));
  return QORCreatePlace(iFactory, shapes);
}

QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells) {
  return QORCreateDiagnosis(iKey, QORCreatePlace(iFactory, iCells));
}

static QORTopOpInError* CreateError(const char* iKey, const QORListPtrQORVUXDiagnosis& iMessages) {
  auto* const error = new QORTopOpInError(iKey, QORTopologyCatalogue);
  error->SetDiagnosisList(iMessages);
  return error;
}

QORTopOpInError* QORCreateError(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells) {
  QORListPtrQORVUXDiagnosis messages;
  if (!iCells.empty()) messages.Append(QORCreateDiagnosis(iKey, iFactory, iCells));
  return CreateError(iKey, messages);
}

void QORFail(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells) {
  QORError::Throw(QORCreateError(iKey, iFactory, iCells));
}

void QORFail(const char* iKey, const QORListPtrQORVUXDiagnosis& iMessages) {
  QORError::Throw(CreateError(iKey, iMessages));
}
