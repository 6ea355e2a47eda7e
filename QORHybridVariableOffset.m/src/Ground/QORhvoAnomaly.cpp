/*
 * Records problems met during the offset as elements of the context's anomaly chain, each with a
 * key, a severity and the cells concerned. On request an anomaly turns its cells into a body to
 * highlight, and into a diagnosis that shows them together with their surroundings. For a failed
 * cut, the cells are drawn from the error itself.
 */
#include "QORhvoAnomaly.h"

#include "QORhvoContext.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

QORhvoAnomaly::QORhvoAnomaly(QORhvoContext* iContext, int iType, Weight iWeight, const char* iKey,
                             const QORAnyCells& iCells)
    : QORhvoAlgoElt(QORhvoNeeded(iContext), iContext->GetAnomalyChainMaster()),
      _type(iType),
      _isFatal(iWeight == Fatal),
      _key(iKey),
      _cells(iCells) {}

QORBody* QORhvoAnomaly::CreateHighlightBody() const { return QORCreatePlace(GetContext()->GetFactory(), _cells); }

// Each call allocates a new diagnosis and hands it to the caller; the anomaly keeps no pointer to
// it.
QORVUXDiagnosis* QORhvoAnomaly::CreateDiagnosis() const {
  auto* const diagnosis = new QORVUXDiagnosis(_key, "QORTopologicalOperators");
  QORShowPlaces(*diagnosis, CreateHighlightBody(), QORCreatePlace(GetContext()->GetFactory(), _surroundings));
  return diagnosis;
}

void QORhvoAnomaly::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << " Error Name = " << _key << "\n _ErrorType = " << (_isFatal ? "FatalErrorType" : "WarningErrorType") << "\n";
  for (QORCell* cell : _cells) ioOut << "  " << QORVUXName(cell) << "\n";
}

// Edges are compared within the resolution and not by pointer, so another edge object in the same
// place counts too.
bool QORhvoAnomalyWarningExtrapolation::ContainsTrickyEdge(QOREdge* iEdge) const {
  QORhvoNeeded(iEdge);
  return std::any_of(GetCells().begin(), GetCells().end(), [&](QORCell* cell) {
    return QORhvoUtil::AreEdgesConfused(cell->CastToEdge(), iEdge, GetContext()->GetResolution());
  });
}

namespace {

// Where the cut says that it failed, else the whole zone.
QORAnyCells PlacesOf(const QORError& iError, QORBody* iZoneResult) {
  QORListPtrQORCell cells;
  // Other kinds of error carry no diagnoses here; they leave the list empty and lead to the
  // fallback below.
  if (auto* const error = dynamic_cast<const QORTopOpInError*>(&iError)) {
    QORListPtrQORVUXDiagnosis diagnoses;
    error->GetDiagnosisList(diagnoses);
    for (QORVUXDiagnosis* diagnosis : diagnoses) {
      QORListPtrQORBody places, others;
      diagnosis->GetLocation(places, others);
      // Only the first list of places counts. Each domain gives its cells of highest dimension:
      // faces for a shell, edges for a wire.
      for (QORBody* place : places)
        for (int i = 1; i <= place->GetNbDomains(); i++)
          place->GetDomain(i)->GetCells(place->GetDomain(i)->GetDimension(), cells);
      diagnosis->Release();
    }
  }
  // Dimension 2 stands for faces. Without a zone result the list stays empty, and the anomaly has
  // no cells.
  if (!cells.Size() && iZoneResult) iZoneResult->GetCells(2, cells);
  return cells;
}

}  // namespace

// Stays a warning even though it is built from an error.
QORhvoAnomalyWarningSplit::QORhvoAnomalyWarningSplit(QORhvoContext* iContext, const QORError& iError,
                                                     QORBody* iZoneResult)
    : QORhvoAnomaly(iContext, 7, Warning, QORhvoSplitFails, PlacesOf(iError, iZoneResult)) {}
