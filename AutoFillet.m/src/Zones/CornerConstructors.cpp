#include "Zones/CornerConstructors.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "AutoBase/CheckData.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/PolyPoint.h"
#include "Geometry/Factory.h"
#include "Geometry/FilletContact.h"
#include "Geometry/Surfaces.h"
#include "Operators/Intersect.h"

QORVUXImplementMetaClass(QORAutoFilletCornerConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoFilletSphericalZoneConstructor, QORAutoFilletCornerConstructor);
QORVUXImplementMetaClass(QORAutoFilletMultiConvexityCornerZoneConstructor, QORAutoFilletCornerConstructor);
QORVUXImplementMetaClass(QORAutoFilletTurningBackZoneConstructor, QORAutoFilletCornerConstructor);
QORVUXImplementMetaClass(QORAutoFilletPointedHardZoneConstructor, QORAutoFilletCornerConstructor);
QORVUXImplementMetaClass(QORAutoBaseDegeneratedHardZoneConstructor, QORAutoFilletCornerConstructor);
QORVUXImplementMetaClass(QORAutoFillet3XReconvergerConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoFilletIntersectionInitConstructor, QORAutoBaseHardZoneInitConstructor);
QORVUXImplementMetaClass(QORAutoFilletGeneralized3XInitConstructor, QORAutoBaseHardZoneInitConstructor);
QORVUXImplementMetaClass(QORAutoFilletMultiCvCuttingElementConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoFilletMultiCvFailureCuttingElementConstructor, QORAutoBaseConstructor);

using Constructor = QORAutoBaseConstructor;
using FilletInit = QORAutoFilletBitangentLinearZoneInit;
using Pair = QORAutoBaseHardZoneInit::Pair;

static constexpr double kSamePlace = 0.01;  // in radii: frontiers that end nearer to each other have met

// ------------------------------------------------------------------ corners

/// The ends of the ribbons round a corner, each once.
static std::vector<FilletInit*> FindEnds(const QORAutoBaseHardZone& iZone) {
  std::vector<FilletInit*> ends;
  if (!iZone.GetHardZoneInit()) return ends;
  for (const Pair& pair : iZone.GetHardZoneInit()->GetInitPairs())
    for (QORAutoBaseLinearZoneInit* one : {pair.first, pair.second})
      if (FilletInit* const end = one->GetAsBitangentLinearZoneInit(); end && !std::ranges::count(ends, end))
        ends.push_back(end);
  return ends;
}

void QORAutoFilletCornerConstructor::DeclareExpectations() {
  if (_zone->GetHardZoneInit()) SetExpecting(_zone->GetHardZoneInit());
  for (FilletInit* end : FindEnds(*_zone)) SetExpecting(end);
}

void QORAutoFilletCornerConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                              QORPersistentCellsJournal*) {
  FilletRequest& request = _zone->GetRequest();
  request = {};
  for (const FilletInit* end : FindEnds(*_zone)) {
    request.ends.push_back(end->GetLinearZone());
    if (!end->ReachesCorner()) request.reason = "its ball has no room where fillets meet";
  }
  Prepare(request) ? SetBuilt() : SetFailure();
}

Constructor* QORAutoFilletCornerConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  if (!GetDegradeText()) return nullptr;
  Trace(GetDegradeText(), nullptr, 1);
  return new QORAutoFilletCornerConstructor(_zone);
}

bool QORAutoFilletSphericalZoneConstructor::Prepare(FilletRequest&) {
  if (QORAUTOOPDEBUG::AreSphereZoneDisabled()) return false;
  if (!static_cast<QORAutoFilletTritangentZone*>(GetZone())->GetTritangentZoneInit()->HasBall()) return false;
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddSuccessfullyBuiltSphere();
  return true;
}

bool QORAutoFilletMultiConvexityCornerZoneConstructor::Prepare(FilletRequest&) {
  if (QORAUTOOPDEBUG::AreMultiCvZoneDisabled()) return false;
  auto& zone = static_cast<QORAutoFilletMultiConvexityCornerZone&>(*GetZone());
  if (!static_cast<QORAutoFilletHardZoneInit*>(zone.GetHardZoneInit())->IsComplete()) return false;
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddSuccessfullyBuiltMultiCvCorner();
  return true;
}
Constructor* QORAutoFilletMultiConvexityCornerZoneConstructor::CreateUnleashedConstructor(
    QORListPtrQORAutoBaseConstructor& ioFurther) {
  auto& zone = static_cast<QORAutoFilletMultiConvexityCornerZone&>(*GetZone());
  ioFurther.Append(new QORAutoFilletMultiCvFailureCuttingElementConstructor(zone.GetCuttingElement()));
  return new QORAutoFilletCornerConstructor(GetZone());
}

bool QORAutoFilletTurningBackZoneConstructor::Prepare(FilletRequest& ioRequest) {
  ioRequest.first.push_back(static_cast<QORAutoFilletTurningBackZone*>(GetZone())->GetLinearZone(-1));
  return true;
}

bool QORAutoFilletPointedHardZoneConstructor::Prepare(FilletRequest& ioRequest) {
  ioRequest.reason.clear();  // there is nothing to close
  return std::ranges::all_of(FindEnds(*GetZone()), [](const FilletInit* end) {
    return end->GetBitangentZone()->IsPointedEnd(end->GetSide());
  });
}

bool QORAutoBaseDegeneratedHardZoneConstructor::Prepare(FilletRequest& ioRequest) {
  ioRequest.reason.clear();
  return true;
}

// ------------------------------------------------------------------ a ball at a corner

namespace {

/// Where a ball may touch a face, to begin with.
struct Start {
  QORFace* face = nullptr;
  QORSurface* surface = nullptr;
  QORSurParam place;
  QORSurLimits limits;
  int side = 0;  // of the surface on which the ball lies
};

bool ReadStart(const QORAutoBasePolyPoint* iPoint, int iOrientation, Start& oStart) {
  const QORAutoBaseUVWContextSet* const places = iPoint && iPoint->HasData() ? iPoint->GetContextSet() : nullptr;
  if (!places || !places->GetNbUVContexts()) return false;
  const QORAutoBaseUVContext& first = places->GetUVContext(1);
  int turn = 1;
  if (first.GetSurfaceParam(oStart.place, oStart.surface, oStart.limits, turn) != S_OK) return false;
  oStart.face = first.GetFace(), oStart.side = turn * iOrientation;
  return true;
}

/// The end of a ribbon on the support of a track, or on the other one.
QORAutoBasePolyPoint* FindEnd(const QORAutoBaseLinearZoneInit& iInit, QORAutoBaseTrack* iTrack, bool iOnTrack) {
  const QORAutoBasePolyLineExtractTrack* const along = iTrack->GetAsPolyLineExtractTrack();
  QORAutoBasePolyPoint *first, *second;
  if (!along || iInit.GetExtremityPolyPoints(first, second) != S_OK) return nullptr;
  return (first->GetSupport() == along->GetPolyLineSupport()) == iOnTrack ? first : second;
}

}  // namespace

void QORAutoFillet3XReconvergerConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                     QORPersistentCellsJournal*) {
  QORGeoFactory* const factory = iContext->GetThreadContext()->GetFactory();
  const std::vector<Pair>& pairs = _init->GetInitPairs();
  double radius = 0;
  int orientation = 0;
  std::array<Start, 3> at;
  if (pairs.size() != 3 || _init->GetRadiusAndOrientation(radius, orientation) != S_OK) return SetFailure();
  for (size_t i = 0; i < 3; i++)
    if (!ReadStart(FindEnd(*pairs[i].first, pairs[i].between, true), orientation, at[i])) return SetFailure();
  const QORConstantFilletTool tool(GetOracle()->GetSoftwareConfiguration(), radius);
  QORConnectSphereReconverge search(factory, GetOracle()->GetSoftwareConfiguration(), at[0].surface, short(at[0].side),
                                    at[0].limits, at[0].place, at[1].surface, short(at[1].side), at[1].limits,
                                    at[1].place, at[2].surface, short(at[2].side), at[2].limits, at[2].place, &tool);
  if (!search.HasSolution()) {
    Trace("QORAutoFillet3XReconvergerConstructor: geometric reconvergence failed", nullptr, 1);
    return SetFailure();
  }
  const QORTopologicalOperator positions(factory, nullptr, nullptr);
  for (int i = 0; i < 3; i++) {
    QORSurParam place;
    search.GetParam(i + 1, place);
    if (positions.CalculatePosition(at[size_t(i)].face, place) == QORLocationOuter) {
      Trace("QORAutoFillet3XReconvergerConstructor: reconvergence result out of faces bounds", nullptr, 1);
      return SetFailure();
    }
  }
  _init->SetBallFound();
  _init->SetCompletionFlag(true);
  SetBuilt();
}
Constructor* QORAutoFillet3XReconvergerConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  Trace("QORAutoFillet3XReconvergerConstructor: degrade in 3 generalized reconverger", nullptr, 1);
  return new QORAutoFilletIntersectionInitConstructor(_init);
}

// ------------------------------------------------------------------ where ribbons meet

void QORAutoFilletIntersectionInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                        QORPersistentCellsJournal*) {
  const bool complete = std::ranges::all_of(_fillet->GetInitPairs(), [](const Pair& pair) {
    const FilletInit *const one = pair.first->GetAsBitangentLinearZoneInit(), *const other =
                                                                                  pair.second
                                                                                      ->GetAsBitangentLinearZoneInit();
    if (!one || !other) return true;
    const QORAutoBasePolyPoint *const first = FindEnd(*one, pair.between, true), *const second = FindEnd(
                                                                                     *other, pair.between, true);
    const double radius = std::min(one->GetBitangentZone()->GetRadius(), other->GetBitangentZone()->GetRadius());
    return first && second && first->GetMathPoint().DistanceTo(second->GetMathPoint()) < kSamePlace * radius;
  });
  _fillet->SetCompletionFlag(complete);
  complete ? SetBuilt() : SetFailure();
}
Constructor* QORAutoFilletIntersectionInitConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  return new QORAutoFilletGeneralized3XInitConstructor(_fillet);
}

void QORAutoFilletGeneralized3XInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                         QORPersistentCellsJournal*) {
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  bool complete = true;
  for (const Pair& pair : _fillet->GetInitPairs()) {
    FilletInit *const one = pair.first->GetAsBitangentLinearZoneInit(), *const other =
                                                                            pair.second->GetAsBitangentLinearZoneInit();
    if (!one || !other) continue;
    double radii[2];
    int kinds[2];
    one->GetRadiusAndOrientation(radii[0], kinds[0]), other->GetRadiusAndOrientation(radii[1], kinds[1]);
    Start first, shared, sharedByOther, last;
    bool meets = ReadStart(FindEnd(*one, pair.between, false), kinds[0], first) &&
                 ReadStart(FindEnd(*one, pair.between, true), kinds[0], shared) &&
                 ReadStart(FindEnd(*other, pair.between, true), kinds[1], sharedByOther) &&
                 ReadStart(FindEnd(*other, pair.between, false), kinds[1], last) &&
                 shared.surface == sharedByOther.surface && first.surface != last.surface;
    if (meets) {
      const QORConstantFilletTool tools[]{{configuration, radii[0]}, {configuration, radii[1]}};
      QORConnectSphereReconverge search(context->GetFactory(), configuration, first.surface, short(first.side),
                                        first.limits, first.place, &tools[0], shared.surface, short(shared.side),
                                        short(sharedByOther.side), shared.limits, shared.place, last.surface,
                                        short(last.side), last.limits, last.place, &tools[1]);
      QORSurParam place;
      meets = search.HasSolution();
      if (meets) search.GetParam(2, place);
      meets = meets &&
              QORTopologicalOperator(context->GetFactory(), nullptr, nullptr).CalculatePosition(shared.face, place) !=
                  QORLocationOuter;
    }
    complete = complete && meets;
  }
  _fillet->SetCompletionFlag(complete);
  SetBuilt();
}

// ------------------------------------------------------------------ the odd ribbon

void QORAutoFilletMultiCvCuttingElementConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                             QORPersistentCellsJournal*) {
  const auto* const init = static_cast<QORAutoFilletHardZoneInit*>(_cut->GetZone()->GetHardZoneInit());
  if (!init->IsComplete()) return SetFailure();
  _cut->GetZone()->GetRequest().first.push_back(_cut->GetOddInit()->GetLinearZone());
  SetBuilt();
}
Constructor* QORAutoFilletMultiCvCuttingElementConstructor::CreateUnleashedConstructor(
    QORListPtrQORAutoBaseConstructor&) {
  return new QORAutoFilletMultiCvFailureCuttingElementConstructor(_cut);
}
