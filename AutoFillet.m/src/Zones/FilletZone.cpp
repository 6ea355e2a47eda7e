#include "Zones/FilletZone.h"

#include "AutoBase/CheckData.h"
#include "AutoBase/Context.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Zones/GroupSkin.h"

QORVUXImplementMetaClass(QORAutoFilletGroupZone, QORAutoBaseHardZone);
QORVUXImplementMetaClass(QORAutoFilletGroupConstructor, QORAutoBaseConstructor);

QORAutoFilletGroupZone::QORAutoFilletGroupZone(QORTopOracle* iOracle, QORPersistentBody* iPart,
                                               const FilletGroup& iGroup)
    : QORAutoBaseHardZone(iOracle), _part(iPart), _group(iGroup) {}

double QORAutoFilletGroupZone::GetBuildCostEstimation() {
  double pieces = double(_group.balls.size());
  for (const FilletChain& chain : _group.chains) pieces += double(chain.pieces.size());
  return pieces;
}

void QORAutoFilletGroupZone::CreateConstructor() {
  SetConstructor(new QORAutoFilletGroupConstructor(GetOracle(), this));
}

void QORAutoFilletGroupConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                             QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const FilletGroup& group = _zone->GetGroup();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  const GroupSkin skin = LayGroup(_zone->GetPart()->GetBody(context), group, configuration, journal);
  if (!skin.body) {
    _zone->SetReason(skin.reason);
    return SetFailure();
  }

  // The normals of what is sewn in point into the matter: away from a ball outside, towards one inside.
  QORPersistentBody* body = names->CreatePersistentBody(context, FreezeQORBody(skin.body));
  body->CreateCellsFromQORBody(context, true, false, false);
  if (group.chains[0].pieces[0].edge.isConvex) {
    QORPersistentBody* const inverse = QORVUXCheck(body->Invert(context, journal));
    if (inverse != body) names->RemoveBody(body);
    body = inverse;
    body->Freeze();
  }
  QORAutoOpConstructionContext* const own = iContext->GetAsAutoOpConstructionContext();
  if (own && !own->ValidateBody(body, "FILLET")) {
    _zone->SetReason("the fillet would bend too tightly");
    names->RemoveBody(body);
    return SetFailure();
  }
  if (ioJournal) {
    QORListPtrQORCell faces;
    body->GetAllQORCells(context, faces, 2);
    ioJournal->ReportCreationFromVUXJournal(faces, journal, nullptr, 1, false, 1, _zone->GetPart());
  }
  QORPersistentShell* const shell = body->CreatePersistentShell(context);
  QORPersistentBody* const construction = own ? own->ReadConstructionBody() : nullptr;
  if (!shell || (construction && !body->MergeBodyInto(context, construction, journal))) {
    names->RemoveBody(body);
    return SetFailure();
  }
  _zone->SetShell(shell, 1);
  _zone->SetShellIndex(1);
  _zone->SetResultBody(body);
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle()))
    for (size_t i = 0; i < group.balls.size(); i++) data->AddSuccessfullyBuiltSphere();
  SetBuilt();
}
