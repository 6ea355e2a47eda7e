#pragma once
#include <string>
#include <vector>

#include "Base/Diagnosis.h"
#include "Geometry/Factory.h"
#include "Topology/Objects.h"

/// The edges that the fillet operator names, each with what it says of them. A failure is made of both.
template <class Failure>
void ReadFilletReasons(const QORTopOpInError* iError, std::vector<Failure>& ioFailures) {
  QORListPtrQORVUXDiagnosis diagnoses;
  if (iError) iError->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    const std::string reason = diagnosis->GetMessageText().CastToCharPtr();
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    for (QORBody* place : places) {
      QORListPtrQORCell edges;
      place->GetCells(1, edges);
      for (QORCell* edge : edges) ioFailures.push_back({edge->CastToEdge(), reason});
    }
    for (QORBody* place : places) place->GetFactory()->Remove(place, 1);  // nobody else will see them
    diagnosis->Release();
  }
}
