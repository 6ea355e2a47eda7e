#include "Zones/DressmakerStrategist.h"

#include <algorithm>

#include "AutoBase/Zone.h"
#include "Zones/FilletRequest.h"

QORVUXImplementMetaClass(QORAutoFilletDressmakerStrategist, QORAutoBaseDressmakerStrategist);

static constexpr int kPassesTogether = 5;

QORAutoFilletTrial::QORAutoFilletTrial(QORTopOracle* iOracle, const QORListPtrQORAutoBaseZone& iZones,
                                       bool iMayCompromise)
    : QORAutoBaseSewingTrial(iOracle), _mayCompromise(iMayCompromise) {
  SetZones(iZones);
}
bool QORAutoFilletTrial::IsSameAs(const QORAutoBaseSewingTrial& iOther) const {
  const auto* const other = dynamic_cast<const QORAutoFilletTrial*>(&iOther);
  return other && other->_mayCompromise == _mayCompromise && QORAutoBaseSewingTrial::IsSameAs(iOther);
}

void QORAutoFilletDressmakerStrategist::OnTrialFailed(QORAutoBaseSewingTrial* iTrial,
                                                      const QORListPtrQORPersistentCell& iCells) {
  const int before = _toReconsider.Size();
  for (QORAutoBaseZone* zone : GetZones()) {
    const QORAutoFilletRequester* const requester = QORAutoFilletRequester::Of(zone);
    if (requester && std::ranges::any_of(requester->GetRequest().edges,
                                         [&](const FilletRequest::Edge& edge) { return iCells.Locate(edge.name) > 0; }))
      _toReconsider.AppendUnique(zone);
  }
  if (_toReconsider.Size() > before) return;
  QORListPtrQORAutoBaseZone border;
  QORVUXCheck(iTrial)->GetBorderZones(border);
  _toReconsider.AppendUnique(border);
}

bool QORAutoFilletDressmakerStrategist::ComputeTrials(QORListPtrQORAutoBaseSewingTrial& ioTrials) {
  const bool together = GetPassNumber() <= kPassesTogether;
  if (GetPassNumber() > kPassesTogether + 1) return false;
  QORAutoBaseIncompatibilitySolver solver(GetOracle(), GetZones());
  if (together) solver.SetContext(&_toReconsider);
  QORListPtrQORAutoBaseSewingTrial groups;
  solver.Run(groups);
  QORListPtrQORAutoBaseZone all;
  for (QORAutoBaseSewingTrial* group : groups) {
    together ? all.Append(group->GetZones())
             : ioTrials.Append(new QORAutoFilletTrial(GetOracle(), group->GetZones(), true));
    delete group;
  }
  if (all.Size()) ioTrials.Append(new QORAutoFilletTrial(GetOracle(), all, false));
  _toReconsider.RemoveAll();
  return true;
}
