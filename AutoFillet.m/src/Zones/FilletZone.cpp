#include "Zones/FilletZone.h"

#include <algorithm>

#include "AutoBase/CheckData.h"
#include "AutoBase/Context.h"
#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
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

void QORAutoFilletGroupZone::Blame(const QORListPtrQORPersistentCell& iFaces) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  for (QORPersistentCell* cell : iFaces) {
    QORListPtrQORFace shown;
    if (QORPersistentFace* const name = cell ? cell->GetAsPersistentFace() : nullptr)
      name->GetFaceRepresentationInContainer(context, GetResultBody(), shown);
    for (QORFace* face : shown) {
      QORSurParam inside;
      QORMathPoint point;
      face->GetInnerParam(inside);
      face->GetSurface()->EvalPoint(inside, point);
      const FilletChain* nearest = nullptr;
      double least = QORMathInfinite;
      for (const FilletChain& chain : _group.chains)
        for (const FilletChain::Piece& piece : chain.pieces) {
          constexpr int kPlaces = 16;
          QORCrvLimits limits;
          piece.edge.edge->GetLimits(limits);
          for (int i = 0; i <= kPlaces; i++) {
            QORCrvParam place;
            QORMathPoint on;
            place.SetParam(double(i) / kPlaces, limits.GetLow(), limits.GetHigh());
            piece.edge.edge->GetCurve()->EvalPoint(place, on);
            if (on.DistanceTo(point) < least) least = on.DistanceTo(point), nearest = &chain;
          }
        }
      if (!nearest) continue;
      for (const FilletChain::Piece& piece : nearest->pieces)
        if (!std::ranges::count(_guiltyEdges, piece.edge.edge)) _guiltyEdges.push_back(piece.edge.edge);
    }
  }
}

void QORAutoFilletGroupConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                             QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const FilletGroup& group = _zone->GetGroup();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  const GroupSkin skin = BuildGroupSkin(_zone->GetPart()->GetBody(context), group, configuration, journal);
  if (!skin.body) {
    _zone->SetReason(skin.reason);
    _zone->SetGuilty(skin.at, skin.open);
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
