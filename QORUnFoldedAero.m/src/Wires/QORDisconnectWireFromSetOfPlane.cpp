/*
 * Cuts a wire at the points where a set of planes crosses it and reports in the journal which
 * edges came from which. The run checks each plane against the supporting shell, collects the
 * crossing points without duplicates in one body, and then imprints that body on the wire in a
 * single operation. Intersections run without a journal, while the imprint writes to a local
 * history from which the final report is made. Helper bodies are removed when the run ends.
 */
#include <algorithm>
#include <memory>
#include <vector>

#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "ImageReport.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Intersect.h"
#include "QORProjectionWireWire.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORDisconnectWireFromSetOfPlane, QORTopOperator);

namespace {

class QORDisconnectWireFromSetOfPlaneImpl : public QORDisconnectWireFromSetOfPlane {
  QORDeclareRecord();

 public:
  QORDisconnectWireFromSetOfPlaneImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iShell,
                                      QORBody* iBoundary, const QORListPtrQORIVUXObject& iPlanes)
      : QORDisconnectWireFromSetOfPlane(iFactory, iData),
        _WireToDisconnect(iWire),
        _ShellSupport(iShell),
        _WireBoundary(iBoundary),
        _planes(iPlanes) {}

  void RequireDefinitionOfInputAndOutputObjects() override {
    // The order of the other inputs matters: shell, boundary, then planes. The record code at the
    // end reads them back by these positions.
    AddInputBody(_WireToDisconnect, QORTopMainInput);
    AddInputBody(_ShellSupport, QORTopOtherInput), AddInputBody(_WireBoundary, QORTopOtherInput);
    for (QORIVUXObject* plane : _planes) AddInputObject(plane, QORTopOtherInput);
    QORDisconnectWireFromSetOfPlane::RequireDefinitionOfInputAndOutputObjects();
  }
  void Dump(QORVUXOutput& ioOut) override;
  int RunOperator() override;

 private:
  QORBody *_WireToDisconnect, *_ShellSupport, *_WireBoundary;
  QORListPtrQORIVUXObject _planes;
};

int QORDisconnectWireFromSetOfPlaneImpl::RunOperator() {
  const QORTopData silent(GetSoftwareConfiguration());
  const auto intersect = [&](QORBody* iFirst, QORBody* iSecond) {
    const std::unique_ptr<QORTopOperator> meeting(QORCreateTopIntersect(GetFactory(), silent, iFirst, iSecond));
    meeting->Run();
    return meeting->GetResult();
  };
  QORBody* const places = GetFactory()->CreateBody();
  std::vector<QORBody*> temporary{places};
  // The list is captured by reference, so bodies added to it later are removed as well when the
  // scope is left.
  const QORAtEnd clean([&] {
    for (QORBody* body : temporary) GetFactory()->Remove(body, 1);
  });
  std::vector<QORMathPoint> known;  // a wire is cut once where several planes cross it
  const auto isNew = [&](QORDomain* iPoint) {
    QORMathPoint point;
    iPoint->GetCell(1)->CastToVertex()->GetMathPoint(point);
    const double near = GetFactory()->GetResolution();
    // A point is compared with the points already kept, not with dropped ones. With a resolution
    // of 1, points at 0, 0.6 and 1.2 on a line keep 0 and 1.2.
    if (std::ranges::any_of(known, [&](const QORMathPoint& other) { return other.DistanceTo(point) < near; }))
      return false;
    known.push_back(point);
    return true;
  };
  for (QORIVUXObject* object : _planes) {
    auto* const plane = dynamic_cast<QORBody*>(QORVUXCheck(object));
    QORListPtrQORCell faces;
    if (plane) plane->GetCells(2, faces);
    // The meeting with the shell only serves as a test: a plane that misses the shell, or an
    // object that is not a body, makes the operator fail with that plane's faces. The cuts come
    // from the wire itself.
    QORBody* const trace = plane ? intersect(_ShellSupport, plane) : nullptr;
    if (!trace) Fail(QORUnfoldedNoResult, faces);
    temporary.push_back(trace);
    // A plane that does not cross the wire is no error and just adds no cut.
    if (QORBody* const points = intersect(plane, _WireToDisconnect)) {
      temporary.push_back(points);
      for (int i = 1; i <= points->GetNbDomains(); i++)
        if (QORDomain* const point = points->GetDomain(i); point->GetDimension() == 0 && isNew(point))
          places->AddDomain(point);
    }
  }
  // The body has to be completed once all points are in, before the boolean operation reads it.
  places->Complete();
  // Separate from the operator's own journal, so the raw steps of the imprint can be turned into a
  // report first.
  QORVUXJournalList history(GetSoftwareConfiguration());
  QORBody* const result = QORTopBooleanOperator(GetFactory(), QORTopData(GetSoftwareConfiguration(), &history))
                              .Compatible(_WireToDisconnect, places);
  QORListPtrQORCell edges, pieces;
  _WireToDisconnect->GetCells(1, edges);
  if (!result) Fail(QORUnfoldedNoResult, edges);
  result->GetCells(1, pieces);
  if (GetJournal())
    pieces.Size() == edges.Size() ? ReportUnchanged(result, *GetJournal())
                                  : ReportImages(history, _WireToDisconnect, result, *GetJournal());
  SetResult(result);
  return 0;
}

// Reads the tags without testing the bodies for null, relying on the create function having
// checked them.
void QORDisconnectWireFromSetOfPlaneImpl::Dump(QORVUXOutput& ioOut) {
  QORDisconnectWireFromSetOfPlane::Dump(ioOut);
  ioOut << "\n\nQORDisconnectWireFromSetOfPlane Operation Options: \n----------------------------------------   \n"
        << " _WireToDisconnect : " << _WireToDisconnect->GetPersistentTag()
        << "\n _ShellSupport : " << _ShellSupport->GetPersistentTag()
        << "\n _WireBoundary : " << _WireBoundary->GetPersistentTag() << "\n";
  for (int i = 1; i <= _planes.Size(); i++)
    ioOut << " pPlane : " << i << " tag : " << _planes[i]->GetPersistentTag() << "\n";
}

}  // namespace

// There is nothing to record beyond the inputs, which are stored by themselves.
void QORDisconnectWireFromSetOfPlaneImpl::Describe(QORRecordFields&) {}
QORImplementRecord(QORDisconnectWireFromSetOfPlaneImpl, DisconnectWireFromSetOfPlane, .version = 1) {
  QORListPtrQORIVUXObject planes;
  // Positions 1 and 2 hold the shell and the boundary, so the planes start at 3, matching the
  // order in which the inputs are declared.
  for (int i = 3; i <= iInputs.others.Size(); i++) planes.Append(iInputs.others[i]);
  return new QORDisconnectWireFromSetOfPlaneImpl(iFactory, iData, iInputs.Body(1), iInputs.Other(1), iInputs.Other(2),
                                                 planes);
}

QORDisconnectWireFromSetOfPlane* QORCreateDisconnectWireFromSetOfPlane(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                       QORBody* iWire, QORBody* iShell,
                                                                       QORBody* iBoundary,
                                                                       const QORListPtrQORIVUXObject* iPlanes) {
  for (QORBody* body : {iWire, iShell, iBoundary}) QORVUXCheck(body);
  // The operator keeps its own copy of the list, so the caller may change or delete the list
  // afterwards. The planes it points to must stay alive until the run.
  return new QORDisconnectWireFromSetOfPlaneImpl(iFactory, iData, iWire, iShell, iBoundary, *QORVUXCheck(iPlanes));
}
