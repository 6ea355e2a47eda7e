#include "Operators/LayerContacts.h"

#include "ComputedOperator.h"
#include "Cut/ShapeCheck.h"
#include "Geometry/Factory.h"
#include "Ground/ShapeGroups.h"

QORVUXImplementMetaClass(QORTopVoBLayerOperator, QORTopOperator);

namespace {

int KindOf(const cutting::Clash& iClash) {
  switch (iClash.kind) {
    case cutting::Clash::Touch:
      return QORVUXVoBLayerResult::Tangent;
    case cutting::Clash::Crossing:
      return QORVUXVoBLayerResult::Crossing;
    case cutting::Clash::Overlap:
      return QORVUXVoBLayerResult::Overlap;
    case cutting::Clash::AtBorder:
      break;
  }
  for (const TopoDS_Shape& place : iClash.places)
    if (place.ShapeType() == TopAbs_EDGE) return QORVUXVoBLayerResult::FaceOnEdge;
  return QORVUXVoBLayerResult::VertexOnFace;
}

}  // namespace

QORTopVoBLayerOperator::QORTopVoBLayerOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopOtherInput);
}

int QORTopVoBLayerOperator::RunOperator() {
  _results.clear();
  QORListPtrQORDomain shells;
  _body->GetDomains(shells, 2, 3);
  QORShapeRun run(*this, QORShapeRun::Bare);
  std::vector<cutting::Clash> clashes;
  run.Compute([&]() -> QORShapeOutcome {
    QORShapes sheets;
    for (QORDomain* shell : shells) sheets.push_back(run.GetShape(shell));
    clashes = cutting::FindContacts(sheets, GetFactory()->GetResolution(), run.GetProgress());
    return {};
  });
  for (const cutting::Clash& clash : clashes) {
    QORCell *first = run.GetCell(clash.first), *second = run.GetCell(clash.second);
    if (!first || !second) continue;
    QORVUXVoBLayerResult result;
    result._faces.Append(first);
    result._faces.Append(second);
    int kind = KindOf(clash);
    result._valid = kind == QORVUXVoBLayerResult::Crossing || kind == QORVUXVoBLayerResult::Overlap;
    if (TopoDS_Shape places = cutting::Assembled(clash.places); !places.IsNull())
      result._contacts[kind] = QOROcctBridge::CreateBody(GetFactory(), places);
    _results.push_back(result);
  }
  return 0;
}

QORTopVoBLayerOperator* QORCreateTopVoBLayerOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                     const QORVUXVoBTool&) {
  return iFactory && iBody ? new QORTopVoBLayerOperator(iFactory, iData, iBody) : nullptr;
}
