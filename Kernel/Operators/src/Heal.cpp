#include "Operators/Heal.h"

#include <algorithm>
#include <cmath>

#include "ComputedOperator.h"
#include "Geometry/Factory.h"
#include "Join/ShapeHeal.h"
#include "Join/SkinSmooth.h"

QORVUXImplementMetaClass(QORTopHealOperator, QORTopOperator);
QORVUXImplementMetaClass(QORHealing, QORTopOperator);
QORVUXImplementMetaClass(QORAdvGenericHealing, QORHealing);

QORTopHealOperator::QORTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopMainInput);
}

int QORTopHealOperator::RunOperator() {
  bool changed = false;
  int status = QORRunAlgorithm(*this, [&](QORShapeRun& run) {
    _open.clear();
    std::vector<cutting::EdgeGap> left;
    TopoDS_Shape shape = run.GetShape(_body);
    QORShapeOutcome outcome = cutting::CloseGaps(shape, run.GetShapes(_only),
                                                 _tolerance > 0 ? _tolerance : GetFactory()->GetResolution(), left);
    for (const cutting::EdgeGap& open : left)
      if (QORCell* cell = run.GetCell(open.edge)) _open.emplace_back(cell->CastToEdge(), open.gap);
    changed = !outcome.shape.IsSame(shape);
    return changed ? outcome : QORShapeOutcome();
  });
  if (!changed) SetResult(_body);
  return status;
}

void QORTopHealOperator::GetEdgesWithGap(QORListPtrQOREdge& ioEdges, QORRawColldouble& ioGaps) const {
  for (auto& [edge, gap] : _open) {
    ioEdges.Append(edge);
    ioGaps.Append(gap);
  }
}

QORTopHealOperator* QORCreateTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             QORShell*) {
  return iFactory && iBody ? new QORTopHealOperator(iFactory, iData, iBody) : nullptr;
}

// ---------------------------------------------------------------- faces bent

QORHealing::QORHealing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopMainInput);
}

void QORHealing::Add(QOREdge* iEdge, short iContinuity) {
  _edges.push_back({QORVUXCheck(iEdge), iEdge, iContinuity, 0, 0, false});
  AddInputObject(iEdge, QORTopOtherInput);
}
void QORHealing::Add(const QORListPtrQOREdge& iEdges, short iContinuity) {
  for (QOREdge* edge : iEdges) Add(edge, iContinuity);
}

void QORHealing::Judge(Entry& ioEntry, QORBody* iBody) const {
  QORListPtrQORCell cells;
  ioEntry.image->GetBoundedCells(iBody, cells);
  QORShapes faces;
  for (QORCell* face : cells) faces.push_back(QOROcctBridge::ToOcct(face));
  const cutting::EdgeFit fit = cutting::FitOf(QOROcctBridge::ToOcct(ioEntry.image), faces);
  ioEntry.gap = fit.gap;
  ioEntry.angle = fit.angle * 180 / M_PI;
  ioEntry.done = ioEntry.gap <= std::max(_gapTarget, GetFactory()->GetResolution()) &&
                 (ioEntry.continuity == 0 || ioEntry.angle <= _angleTarget);
}

int QORHealing::RunOperator() {
  if (_edges.empty()) return E_FAIL;
  constexpr double degree = M_PI / 180;
  // To bend faces for nothing would take minutes.
  const bool fits = std::ranges::all_of(_edges, [&](Entry& entry) {
    entry.image = entry.edge;
    Judge(entry, _body);
    return entry.done || (entry.angle > _largest && entry.gap <= std::max(_gapTarget, GetFactory()->GetResolution()));
  });
  if (fits) {
    RemoveAllWarning();
    QORReportKept(_body, GetJournal());
    SetResult(_body);
    return 0;
  }
  QORShapeOutcome outcome;
  QORShapes edges;
  int status = QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) {
        std::vector<cutting::SmoothEdge> smooth;
        for (const Entry& entry : _edges) {
          edges.push_back(run.GetShape(entry.edge));
          QORListPtrQORCell faces;
          entry.edge->GetBoundedCells(_body, faces);
          bool wide = _search > 0 && cutting::FitOf(edges.back(), run.GetShapes(faces)).gap > _search;
          if (!wide) smooth.push_back({edges.back(), entry.continuity > 0});
        }
        cutting::SmoothOptions options{run.GetShapes(_movable), run.GetShapes(_frozen), _largest * degree};
        if (_deviation > 0) options.largestMove = _deviation;
        outcome = cutting::Smooth(run.GetShape(_body), smooth, options);
        return outcome;
      },
      QORShapeRun::Sheltered,
      [&](QORShapeRun& run, QORBody* result) {
        for (size_t i = 0; i < _edges.size(); i++) {
          Entry& entry = _edges[i];
          QORShapes images = outcome.history.modified ? outcome.history.modified(edges[i]) : QORShapes();
          QORCell* image = run.GetCell(images.empty() ? edges[i] : images[0]);
          entry.image = image && image->CastToEdge() ? image->CastToEdge() : entry.edge;
          Judge(entry, result);
        }
      });
  return status;
}

const QORHealing::Entry* QORHealing::Find(QOREdge* iEdge) const {
  auto found = std::find_if(_edges.begin(), _edges.end(),
                            [iEdge](const Entry& entry) { return entry.edge == iEdge || entry.image == iEdge; });
  return found == _edges.end() ? nullptr : &*found;
}

double QORHealing::GetG0MaxError() const {
  double largest = 0;
  for (const Entry& entry : _edges) largest = std::max(largest, entry.gap);
  return largest;
}
double QORHealing::GetG1MaxError() const {
  double largest = 0;
  for (const Entry& entry : _edges)
    if (entry.continuity > 0) largest = std::max(largest, entry.angle);
  return largest;
}
double QORHealing::GetG0Error(QOREdge* iEdge) const {
  const Entry* entry = Find(iEdge);
  return entry ? entry->gap : 0;
}
double QORHealing::GetG1Error(QOREdge* iEdge) const {
  const Entry* entry = Find(iEdge);
  return entry ? entry->angle : 0;
}
long QORHealing::GetEdgeStatus(QOREdge* iEdge, bool& oDone) const {
  const Entry* entry = Find(iEdge);
  oDone = entry && entry->done;
  return entry ? 0 : E_FAIL;
}
void QORHealing::GetOpenEdges(QORListPtrQOREdge& ioEdges) const {
  for (const Entry& entry : _edges)
    if (!entry.done) ioEdges.Append(entry.edge);
}

QORHealing* QORCreateHealing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody) {
  return iFactory && iBody ? new QORHealing(iFactory, iData, iBody) : nullptr;
}

QORAdvGenericHealing::QORAdvGenericHealing(QORBody* iBody, QORShell*)
    : QORHealing(QORVUXCheck(iBody)->GetFactory(), QORTopData(), iBody) {
  SetAngle(10);
}
