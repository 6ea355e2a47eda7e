#include "Operators/SkinJoin.h"

#include <algorithm>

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

void QORSkinJoin::Bridge(const std::vector<Border>& iBorders) {
  const bool areWhole = std::ranges::all_of(iBorders, [](const Border& border) { return border.edges.Size() > 0; });
  if (iBorders.size() > 1 && areWhole) _bridges.push_back(iBorders);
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
        for (const std::vector<Border>& borders : _bridges) {
          meeting.bridges.emplace_back();
          for (const Border& border : borders)
            meeting.bridges.back().push_back({run.GetShapes(border.edges), border.continuity, border.isLed});
        }
        if (_solid) meeting.solid = run.GetShape(_solid);
        meeting.gap = _gap;
        meeting.simplify = _simplify;
        meeting.cutsBack = true;
        joined = skins::JoinMeeting(meeting, run.GetProgress());
        _left = edgesOf(run, joined.left);
        for (const skins::JoinedSkins::Coverage& coverage : joined.reached)
          if (QORCell* cell = run.GetCell(coverage.edge)) {
            _reached[{cell->CastToEdge(), nullptr}] = coverage.share;
            for (auto& [skin, share] : coverage.bySkin)
              if (skin < size_t(_skins.Size())) _reached[{cell->CastToEdge(), _skins[int(skin) + 1]}] = share;
          }
        return joined;
      },
      QORShapeRun::Sheltered,
      [&](QORShapeRun& run, QORBody*) {
        _seams = edgesOf(run, joined.seams);
        _lateral = edgesOf(run, joined.lateral);
      });
}

double QORSkinJoin::GetShare(QOREdge* iEdge, const QORBody* iSkin) const {
  const auto found = _reached.find({iEdge, iSkin});
  return found == _reached.end() ? 0 : found->second;
}
