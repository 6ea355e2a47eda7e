#include "BodyTransfer.h"

#include <memory>

#include "Geometry/Factory.h"
#include "ImageReport.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "QORUnFoldedAeroAttributes.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/Operator.h"

QORBody* BodyTransfer::Run(QORBody* iSupport) {
  if (!_body || _body->GetNbDomains() != 1) return nullptr;
  QORDomain* const domain = _body->GetDomain(1);
  if (domain->GetDimension() == 0) return RunPoint(domain->GetCell(1)->CastToVertex());
  return domain->GetDimension() == 1 ? RunWire(iSupport) : nullptr;
}

QORBody* BodyTransfer::RunPoint(QORVertex* iVertex) {
  QORMathPoint point;
  WireTransfer::Image image;
  if (iVertex->GetMathPoint(point) < 0 || !_map(point, image)) return nullptr;
  QORBody* const made = QORCreateVertex(_factory, QORTopData(_data.GetSoftwareConfiguration()), image.point);
  if (QORVUXJournalList* const journal = _data.GetJournal()) {
    QORListPtrQORGeometry from, to;
    from.Append(iVertex), to.Append(made->GetDomain(1)->GetCell(1));
    journal->ReportUnspecModify(from, to);
    QORListPtrQORBody inputs;
    inputs.Append(_body);
    journal->ReportRun(inputs, made);
  }
  return made;
}

QORBody* BodyTransfer::RunWire(QORBody* iSupport) {
  _wire.emplace(_factory, _data, _body, _map);
  if (_place) _wire->SetPlace(QORUnFoldedAeroCompositeWire(_body).Project(*_place));
  QORBody* const image = _wire->Run();
  if (!image || !iSupport) return image;

  QORVUXJournalList history(_data.GetSoftwareConfiguration());
  const std::unique_ptr<QORLayDownOperator> lay(
      QORCreateTopLayDown(_factory, QORTopData(_data.GetSoftwareConfiguration(), &history), image, iSupport));
  lay->Run();
  QORBody* laid = lay->GetResult();
  // An end that leaves the shell by less than its tolerance would be cut off: then the image stays as it is.
  if (!laid || lay->GetDiagnostic() == QORLayDownPartial) laid = image;

  QORWire* const wire = laid->GetDomain(1)->CastToWire();
  if (_marks && wire && wire->GetNbEdges() == int(_wire->GetParts().size()))
    for (int i = 1; i <= wire->GetNbEdges(); i++) {
      QORMathSetOfPointsND points(3);
      for (const QORMathPoint& point : _wire->GetParts()[size_t(i) - 1].points) points.AddPoint(point);
      QORUnFoldedAeroArrayUtilities::CreateArrayAttribute(wire->GetEdge(i), points);
    }
  if (laid == image) return image;
  if (QORVUXJournalList* const journal = _data.GetJournal()) {
    ReportImages(history, image, laid, *journal);
    journal->Tass();
  }
  _factory->Remove(image, 1);
  return laid;
}

void BodyTransfer::WarnOfChanges(QORTopOperator& ioOperator) const {
  if (!_wire) return;
  if (const QORListPtrQORCell cut = _wire->GetCutEdges(); cut.Size()) ioOperator.Warn(QORUnfoldedPartOfWire, cut);
  if (!_wire->IsTwisted()) return;
  QORListPtrQORCell edges;
  _body->GetCells(1, edges);
  ioOperator.Warn(QORUnfoldedTwisted, edges);
}
