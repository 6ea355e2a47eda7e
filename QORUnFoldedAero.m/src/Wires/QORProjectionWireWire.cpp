/*
 * Finds the part of a source wire that lies on a target wire within the resolution, makes it the
 * result, and then answers questions about how places on the two wires correspond. The run builds
 * one measuring track per wire and stores where the part begins, ends and starts to be marched.
 * The later queries read these values, so the operator must have run first; most of them fail
 * through Track otherwise, while the two wire getters return null. Initial points have to be set
 * before the run.
 */
#include "QORProjectionWireWire.h"

#include <cmath>
#include <memory>
#include <optional>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "ImageReport.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroMessages.h"
#include "Topology/RecordFields.h"
#include "WireTransfer.h"

QORVUXImplementMetaClass(QORProjectionWireWire, QORTopOperator);

namespace {

// Gives 0 for a null body, so that Dump can print initial points that were never set.
unsigned TagOf(QORBody* iBody) { return iBody ? iBody->GetPersistentTag() : 0; }

class QORProjectionWireWireImpl : public QORProjectionWireWire {
  QORDeclareRecord();

 public:
  QORProjectionWireWireImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSource, QORBody* iTarget)
      : QORProjectionWireWire(iFactory, iData), _Body1(iSource), _Body2(iTarget) {}

  void SetInitPoints(QORBody* iOnSource, QORBody* iOnTarget) override { _Point1 = iOnSource, _Point2 = iOnTarget; }
  QORWire* GetWire1() override { return _tracks[0] ? _tracks[0]->GetWire() : nullptr; }
  QORWire* GetWire2() override { return _tracks[1] ? _tracks[1]->GetWire() : nullptr; }
  void GetInitCellNumbers(int& oEdge1, int& oEdge2) override {
    // Edge numbers given out count from 1, while the tracks count from 0. The target edge is the
    // one nearest to the start place on the source.
    const QORUnFoldedAeroCompositeWire& source = Track(0);
    oEdge2 = Track(1).GetEdgeAt(Track(1).Project(source.GetPoint(_start))) + 1;
    oEdge1 = source.GetEdgeAt(_start) + 1;
    // A start that lies before the part is moved on by one wire length, since a part may run past
    // the closing point. With length 100, a part from 80 to 130 and a start at 10, the start
    // becomes 110.
    const double start = _start < _from ? _start + source.GetLength() : _start;
    // If the result is the whole source, or the start lies outside the part, the number counted on
    // the whole wire stands.
    if (GetResult() == _Body1 || start > _to) return;
    oEdge1 = 1;  // a part of the wire has edges of its own
    // Counts the legs that end before the start. With the part starting at 80, legs ending at 100
    // and 120 and a start at 110, one leg is passed and the edge number is 2.
    for (double end = source.GetLeg(_from).to; end < start; end = source.GetLeg(end).to) oEdge1++;
  }
  long GetMarchSets(QORListPtrQORMathSetOfPointsND*& oSource, QORListPtrQORMathSetOfPointsND*& oTarget,
                    QORListPtrQORMathSetOfPointsND*& oBreaks) override;
  long CreateVertexOnWire1(double iParam, double iEdge, QORBody*& oPoint) override {
    return CreateVertex(0, iParam, iEdge, oPoint);
  }
  long CreateVertexOnWire2(double iParam, double iEdge, QORBody*& oPoint) override {
    return CreateVertex(1, iParam, iEdge, oPoint);
  }
  long EvalPointOnWire1(double iParam, double iEdge, QORMathPoint& oPoint) override {
    return EvalPoint(0, iParam, iEdge, oPoint);
  }
  long EvalPointOnWire2(double iParam, double iEdge, QORMathPoint& oPoint) override {
    return EvalPoint(1, iParam, iEdge, oPoint);
  }
  long MapVertex(QORUnFoldedVertex* iOnSource, QORUnFoldedVertex*& oOnTarget) override;

  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_Body1, QORTopMainInput), AddInputBody(_Body2, QORTopOtherInput);
    // The initial points are optional, so only those that were set become inputs.
    for (QORBody* point : {_Point1, _Point2})
      if (point) AddInputBody(point, QORTopOtherInput);
    QORProjectionWireWire::RequireDefinitionOfInputAndOutputObjects();
  }
  void Dump(QORVUXOutput& ioOut) override {
    QORProjectionWireWire::Dump(ioOut);
    ioOut << "\n\nQORProjectionWireWire Operation Options: \n----------------------------------------   \n _Body1 : "
          << TagOf(_Body1) << "\n _Body2 : " << TagOf(_Body2)
          << "\n Distance between Init points :  \n _Point1 : " << TagOf(_Point1) << "\n _Point2 : " << TagOf(_Point2)
          << "\n";
  }
  int RunOperator() override;

 private:
  QORBody *_Body1, *_Body2, *_Point1 = nullptr, *_Point2 = nullptr;
  // Filled by the run, so an empty track shows that the operator has not run yet.
  std::optional<QORUnFoldedAeroCompositeWire> _tracks[2];
  // _from and _to bound the part that lies on the target, and _start is where marching begins.
  double _start = 0, _from = 0, _to = 0;  // places on the source

  const QORUnFoldedAeroCompositeWire& Track(int iSide) const {
    if (!_tracks[iSide]) Fail(QORUnfoldedNoResult);  // not run, or without a result
    return *_tracks[iSide];
  }
  long EvalPoint(int iSide, double iParam, double iEdge, QORMathPoint& oPoint) const {
    // The edge number arrives as a real value counted from 1 and is rounded to the nearest: 1.9999
    // gives edge 2, which is index 1. Numbers outside the wire fail.
    const int edge = int(std::floor(iEdge + 0.5)) - 1;
    if (edge < 0 || edge >= Track(iSide).GetNbEdges()) return E_FAIL;
    QOREdgeCurve* const curve = Track(iSide).GetCurve(edge);
    return curve->EvalPoint(curve->CreateParam(iParam), oPoint) ? S_OK : E_FAIL;
  }
  long CreateVertex(int iSide, double iParam, double iEdge, QORBody*& oPoint) {
    QORMathPoint point;
    oPoint = nullptr;
    if (EvalPoint(iSide, iParam, iEdge, point) < 0) return E_FAIL;
    oPoint = QORCreateVertex(GetFactory(), QORTopData(GetSoftwareConfiguration()), point);
    return S_OK;
  }
};

int QORProjectionWireWireImpl::RunOperator() {
  // A wire cannot be projected onto itself, so the same body given twice is refused like a missing
  // one.
  if (!_Body1 || !_Body2 || _Body1 == _Body2) Fail(QORUnfoldedNoResult);
  _tracks[0].emplace(_Body1), _tracks[1].emplace(_Body2);
  const double resolution = GetFactory()->GetResolution();
  WireTransfer transfer(GetFactory(), QORTopData(GetSoftwareConfiguration(), GetJournal()), _Body1,
                        [&](const QORMathPoint& iPoint, WireTransfer::Image& oImage) {
                          // A source point belongs to the part if its nearest place on the target
                          // is no farther away than the resolution. The distance is kept in the
                          // image along with the point.
                          oImage.point = _tracks[1]->GetPoint(_tracks[1]->Project(iPoint, &oImage.beyond));
                          return oImage.beyond <= resolution;
                        });
  QORMathPoint point;
  QORListPtrQORCell vertices;
  if (_Point1) _Point1->GetCells(0, vertices);
  const bool starts = vertices.Size() && vertices[1]->CastToVertex()->GetMathPoint(point) >= 0;
  // Must come before FindSource, which searches with this place in mind.
  if (starts) transfer.SetPlace(_tracks[0]->Project(point));
  if (!transfer.FindSource()) {
    QORListPtrQORCell edges;
    _Body1->GetCells(1, edges);
    Fail(QORUnfoldedNoResult, edges);
  }
  _from = transfer.GetStart(), _to = transfer.GetEnd();
  // Without a usable initial point the march starts in the middle of the part: from 20 to 50 it
  // starts at 35.
  _start = starts ? _tracks[0]->Project(point) : (_from + _to) / 2;
  SetResult(transfer.CreateSource(true));
  // When the part covers the whole wire nothing is cut, so the source is reported as unchanged.
  if (transfer.IsWhole() && GetJournal()) ReportUnchanged(_Body1, *GetJournal());
  return 0;
}

long QORProjectionWireWireImpl::GetMarchSets(QORListPtrQORMathSetOfPointsND*& oSource,
                                             QORListPtrQORMathSetOfPointsND*& oTarget,
                                             QORListPtrQORMathSetOfPointsND*& oBreaks) {
  const QORUnFoldedAeroCompositeWire &source = Track(0), &target = Track(1);
  // The lists and the sets in them are allocated here and handed over to the caller.
  oSource = new QORListPtrQORMathSetOfPointsND, oTarget = new QORListPtrQORMathSetOfPointsND;
  oBreaks = new QORListPtrQORMathSetOfPointsND;
  // Each pass handles one leg of the source and yields one set in each list. The small margin
  // stops rounding from producing a last leg of almost no length.
  for (double from = _from; from < _to - 1e-6;) {
    const QORUnFoldedAeroCompositeWire::Leg leg = source.GetLeg(from);
    const double to = std::min(leg.to, _to);
    auto *const places = new QORMathSetOfPointsND(2), *const answers = new QORMathSetOfPointsND(2);
    auto* const breaks = new QORMathSetOfPointsND(1);
    constexpr int Pieces = 30;
    int before = -1;
    for (int i = 0; i <= Pieces; i++) {
      // Spreads 31 samples evenly, both ends included: on a leg from 0 to 60, sample 10 lies at
      // 20.
      const double place = from + (to - from) * i / Pieces;
      const double answer = target.Project(source.GetPoint(place));
      const int other = target.GetEdgeAt(answer);
      // A sample is stored as the parameter on its edge and the edge number counted from 1, the
      // form that EvalPoint accepts.
      const double pair[2] = {source.GetParam(place, leg), double(leg.edge + 1)};
      const double onTarget[2] = {target.GetParam(answer, other), double(other + 1)};
      const double rank = places->GetNumberOfPoints();
      // Marks the first sample that falls on another target edge. The rank is read before the
      // sample is added and so equals its index: if samples 0 to 11 lie on one edge and 12 on the
      // next, the break is 12.
      if (before >= 0 && other != before) breaks->AddPoint(&rank);
      places->AddPoint(pair), answers->AddPoint(onTarget);
      before = other;
    }
    oSource->Append(places), oTarget->Append(answers), oBreaks->Append(breaks);
    from = to;
  }
  return S_OK;
}

long QORProjectionWireWireImpl::MapVertex(QORUnFoldedVertex* iOnSource, QORUnFoldedVertex*& oOnTarget) {
  oOnTarget = nullptr;
  QORMathPoint point;
  if (!iOnSource || EvalPoint(0, iOnSource->_Param, iOnSource->_CellNumber, point) < 0) return E_FAIL;
  double behind;
  const QORUnFoldedAeroCompositeWire& target = Track(1);
  const double place = target.Project(point, &behind);
  // Projecting always gives some nearest place, so a point whose place is farther off than the
  // resolution has no counterpart and fails with a null output.
  if (behind > GetFactory()->GetResolution()) return E_FAIL;
  const int edge = target.GetEdgeAt(place);
  // The new vertex is handed to the caller. Its edge number counts from 1, like that of the vertex
  // passed in.
  oOnTarget = new QORUnFoldedVertex(GetFactory());
  oOnTarget->_Wire = target.GetWire(), oOnTarget->_CellNumber = edge + 1;
  oOnTarget->_Param = target.GetParam(place, edge);
  return S_OK;
}

}  // namespace

// Only the initial points are recorded here, because the two wires are stored as inputs and passed
// to the constructor when the operator is rebuilt.
void QORProjectionWireWireImpl::Describe(QORRecordFields& ioFields) { ioFields("", _Point1), ioFields("", _Point2); }
QORImplementRecord(QORProjectionWireWireImpl, ProjectionWireWire) {
  return new QORProjectionWireWireImpl(iFactory, iData, iInputs.Body(1), iInputs.Other(1));
}

QORProjectionWireWire* QORCreateProjectionWireWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSource,
                                                   QORBody* iTarget) {
  // The wires are not tested here: a null wire is accepted and makes the run fail instead.
  return new QORProjectionWireWireImpl(iFactory, iData, iSource, iTarget);
}
