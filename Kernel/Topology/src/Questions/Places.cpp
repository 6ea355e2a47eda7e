#include "Questions/Places.h"

#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>

#include "Base/PlaceOwner.h"
#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Questions/CellSets.h"
#include "Topology/OcctBridge.h"
#include "Topology/Operator.h"

QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORShapes& iShapes) {
  TopoDS_Compound shapes;
  BRep_Builder().MakeCompound(shapes);
  for (const TopoDS_Shape& shape : iShapes)
    if (!shape.IsNull()) BRep_Builder().Add(shapes, shape.Oriented(TopAbs_FORWARD));
  QORBody* const place = iFactory ? QOROcctBridge::CreateBody(iFactory, shapes) : nullptr;
  if (place) place->Freeze();
  return place;
}

void QORShowPlaces(QORVUXDiagnosis& ioMessage, const QORListPtrQORBody& iPlaces, const QORListPtrQORBody& iAround) {
  std::vector<std::shared_ptr<QORBody>> owners;  // until the message shares them
  for (const QORListPtrQORBody* places : {&iPlaces, &iAround})
    for (QORBody* place : *places) {
      place->AddRef();
      owners.emplace_back(place, [](QORBody* ioPlace) {
        if (QORGeoFactory* factory = ioPlace->GetFactory()) factory->Remove(ioPlace, 1);
        ioPlace->Release();
      });
      QORSetPlaceOwner(place, owners.back());
    }
  ioMessage.SetLocation(iPlaces, iAround);
}

void QORShowPlaces(QORVUXDiagnosis& ioMessage, QORBody* iPlace, QORBody* iAround) {
  QORListPtrQORBody places, around;
  if (iPlace) places.Append(iPlace);
  if (iAround) around.Append(iAround);
  QORShowPlaces(ioMessage, places, around);
}

QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORBody* iPlace) {
  auto* const diagnosis = new QORVUXDiagnosis(iKey, QORTopologyCatalogue);
  QORShowPlaces(*diagnosis, iPlace);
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

void QORPassOnWarnings(const QORTopOperator& iInner, QORTopOperator& ioCaller) {
  const std::unique_ptr<QORTopOpInError> warnings(iInner.GetWarning());
  if (!warnings) return;
  QORListPtrQORVUXDiagnosis messages;
  warnings->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) {
    ioCaller.AppendWarning(message);
    message->Release();
  }
}
