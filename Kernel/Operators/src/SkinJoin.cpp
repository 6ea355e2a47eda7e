#include "Operators/SkinJoin.h"

#include "ComputedOperator.h"
#include "Meet/MeetingSkins.h"

QORVUXImplementMetaClass(QORSkinJoin, QORTopOperator);

QORSkinJoin::QORSkinJoin(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iSkins)
    : QORTopOperator(iFactory, iData), _skins(iSkins) {
  _skins.RemoveNulls();
  for (QORBody* skin : _skins) AddInputBody(skin, QORTopMainInput);
}

void QORSkinJoin::Grow(const QORListPtrQOREdge& iEdges, double iLength) {
  if (iEdges.Size()) _growths.push_back({iEdges, iLength});
}

void QORSkinJoin::Bridge(const QORListPtrQOREdge& iEdges1, const QORListPtrQOREdge& iEdges2, int iContinuity) {
  if (iEdges1.Size() && iEdges2.Size()) _spans.push_back({{iEdges1, iEdges2}, iContinuity});
}

void QORSkinJoin::Gather(const std::vector<QORListPtrQOREdge>& iBorders, int iContinuity) {
  if (iBorders.size() > 2) _spans.push_back({iBorders, iContinuity});
}

void QORSkinJoin::SetSolid(QORBody* iSolid) {
  _solid = iSolid;
  AddInputBody(iSolid, QORTopOtherInput);
}

int QORSkinJoin::RunOperator() {
  _seams = _lateral = _left = QORListPtrQOREdge();
  _reached.clear();
  skins::JoinedSkins joined;
  auto edgesOf = [](QORShapeRun& run, const QORShapes& shapes) {
    QORListPtrQOREdge edges;
    for (const TopoDS_Shape& shape : shapes)
      if (QORCell* cell = run.GetCell(shape); cell && cell->CastToEdge()) edges.AppendUnique(cell->CastToEdge());
    return edges;
  };
  return QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) -> QORShapeOutcome {
        skins::SkinMeeting meeting{run.GetShapes(_skins)};
        for (const Growth& growth : _growths) meeting.growths.push_back({run.GetShapes(growth.edges), growth.length});
        for (const Span& span : _spans) {
          skins::SkinMeeting::Bridge& bridge = meeting.bridges.emplace_back();
          for (const QORListPtrQOREdge& border : span.edges) bridge.edges.push_back(run.GetShapes(border));
          bridge.continuity = span.continuity;
        }
        if (_solid) meeting.solid = run.GetShape(_solid);
        meeting.gap = _gap;
        meeting.simplify = _simplify;
        joined = skins::JoinMeeting(meeting, run.GetProgress());
        _left = edgesOf(run, joined.left);
        for (auto& [shape, share] : joined.reached)
          if (QORCell* cell = run.GetCell(shape)) _reached[cell->CastToEdge()] = share;
        return joined;
      },
      QORShapeRun::Sheltered,
      [&](QORShapeRun& run, QORBody*) {
        _seams = edgesOf(run, joined.seams);
        _lateral = edgesOf(run, joined.lateral);
      });
}

double QORSkinJoin::GetShare(QOREdge* iEdge) const {
  const auto found = _reached.find(iEdge);
  return found == _reached.end() ? 0 : found->second;
}
