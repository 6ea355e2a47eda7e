#include "Zones/CornerConstructors.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "AutoBase/CheckData.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/PolyPoint.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Lines/PolyPointData.h"
#include "Lines/SuperEdge.h"
#include "Operators/FilletContact.h"
#include "Operators/FilletResolution.h"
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
static std::vector<FilletInit*> FindEnds(const QORAutoBaseHardZone& iZone, bool iOnlyBesideSharpEdges = false) {
  std::vector<FilletInit*> ends;
  if (!iZone.GetHardZoneInit()) return ends;
  for (const Pair& pair : iZone.GetHardZoneInit()->GetInitPairs()) {
    QORListPtrQORAutoBasePolyPoint points;
    if (const auto* const along = pair.between->GetAsPolyLineExtractTrack()) along->GetPolyPoints(points);
    if (iOnlyBesideSharpEdges && !LieOnSharpEdge(points)) continue;
    for (QORAutoBaseLinearZoneInit* one : {pair.first, pair.second})
      if (FilletInit* const end = one->GetAsBitangentLinearZoneInit(); end && !std::ranges::count(ends, end))
        ends.push_back(end);
  }
  return ends;
}

static QORPersistentVertex* NameOf(QORTopOracle* iOracle, QORVertex* iVertex) {
  return QORPersistentVertex::GetUniquePersistentVertexFromQORVertex(iOracle->GetPersistentCellFactory(), iVertex);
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
  if (QORPersistentVertex* const vertex = FindCommonVertex()) request.vertices = {vertex};
  Prepare(request) ? SetBuilt() : SetFailure();
}

/// To which the edges of all ribbons lead, or null.
QORPersistentVertex* QORAutoFilletCornerConstructor::FindCommonVertex() const {
  QORVertex* common = nullptr;
  for (const FilletInit* end : FindEnds(*_zone)) {
    QORVertex* const vertex = end->GetBitangentZone()->GetSuperEdge().GetEnd(end->GetSide());
    if (common && vertex != common) return nullptr;
    common = vertex;
  }
  return common ? NameOf(GetOracle(), common) : nullptr;
}

bool QORAutoFilletCornerConstructor::Prepare(FilletRequest& ioRequest) {
  const std::vector<FilletInit*> ends = FindEnds(*_zone);
  double radius, otherRadius;
  int kind, otherKind;
  const bool areAlike = std::ranges::all_of(ends, [&](const FilletInit* end) {
    ends[0]->GetRadiusAndOrientation(radius, kind), end->GetRadiusAndOrientation(otherRadius, otherKind);
    return kind == otherKind && std::abs(radius - otherRadius) <= QORFilletResolution();
  });
  const bool meet = areAlike && !_zone->IsFilled() && _zone->GetHardZoneInit()->IsComplete();
  ioRequest.closure = meet ? QORDynFilletCorner::Balls : QORDynFilletCorner::Patch;
  return true;
}

Constructor* QORAutoFilletCornerConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  if (!GetDegradeText()) return nullptr;
  Trace(GetDegradeText(), nullptr, 1);
  return new QORAutoFilletCornerConstructor(_zone);
}

bool QORAutoFilletSphericalZoneConstructor::Prepare(FilletRequest& ioRequest) {
  if (QORAUTOOPDEBUG::AreSphereZoneDisabled()) return GetZone()->SetFilled(true), false;
  if (!static_cast<QORAutoFilletTritangentZone*>(GetZone())->GetTritangentZoneInit()->HasBall()) return false;
  QORVUXOutput::GetOut() << "  * Build sphere body\n";
  ioRequest.closure = QORDynFilletCorner::Balls;
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) data->AddSuccessfullyBuiltSphere();
  return true;
}

bool QORAutoFilletMultiConvexityCornerZoneConstructor::Prepare(FilletRequest& ioRequest) {
  if (QORAUTOOPDEBUG::AreMultiCvZoneDisabled()) return false;
  auto& zone = static_cast<QORAutoFilletMultiConvexityCornerZone&>(*GetZone());
  if (!zone.GetHardZoneInit()->IsComplete()) return false;
  ioRequest.closure = QORDynFilletCorner::InTurn;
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
  if (ioRequest.vertices.empty()) return false;
  ioRequest.closure = QORDynFilletCorner::Points;
  ioRequest.first.push_back(static_cast<QORAutoFilletTurningBackZone*>(GetZone())->GetLinearZone(-1));
  return true;
}

bool QORAutoFilletPointedHardZoneConstructor::Prepare(FilletRequest& ioRequest) {
  ioRequest.reason.clear();  // there is nothing to close
  ioRequest.closure = QORDynFilletCorner::Points;
  return std::ranges::all_of(FindEnds(*GetZone()), [](const FilletInit* end) {
    return end->GetBitangentZone()->IsPointedEnd(end->GetSide());
  });
}

bool QORAutoBaseDegeneratedHardZoneConstructor::Prepare(FilletRequest& ioRequest) {
  ioRequest.closure = QORDynFilletCorner::Mitre;
  ioRequest.vertices.clear();
  for (const FilletInit* end : FindEnds(*GetZone(), true))
    ioRequest.vertices.push_back(NameOf(GetOracle(), end->GetBitangentZone()->GetSuperEdge().GetEnd(end->GetSide())));
  if (ioRequest.vertices.empty()) ioRequest.reason.clear();  // the ribbons have met before
  return true;
}

// ------------------------------------------------------------------ a ball at a corner

namespace {

using Place = QORAutoBaseUVContext;

/// What the search for a ball has to know of a place to begin at.
struct Start {
  explicit Start(const Place& iPlace, int iOrientation) {
    int turn = 1;
    known = iPlace.GetSurfaceParam(place, surface, limits, turn) == S_OK;
    side = short(turn * iOrientation);
  }
  bool known;
  QORSurface* surface = nullptr;
  QORSurParam place;
  QORSurLimits limits;
  short side;  // of the surface on which the ball lies
};

/// The end of a ribbon on the support of a track, or on the other one.
QORAutoBasePolyPoint* FindEnd(const QORAutoBaseLinearZoneInit& iInit, QORAutoBaseTrack* iTrack, bool iOnTrack) {
  const QORAutoBasePolyLineExtractTrack* const along = iTrack->GetAsPolyLineExtractTrack();
  QORAutoBasePolyPoint *first, *second;
  if (!along || iInit.GetExtremityPolyPoints(first, second) != S_OK) return nullptr;
  return (first->GetSupport() == along->GetPolyLineSupport()) == iOnTrack ? first : second;
}

/// The middle of the centres that a ball would have against each of some places.
QORMathPoint CentreOver(const std::array<const Place*, 3>& iPlaces, double iLift) {
  const QORMathPoint origin(0, 0, 0);
  QORMathVector sum(0, 0, 0);
  for (const Place* place : iPlaces) {
    QORMathPoint point;
    QORMathVector normal;
    place->GetMathPoint(point), place->GetNormal(normal);
    sum = sum + (point - origin) + normal * iLift;
  }
  return origin + sum / 3.;
}

/// The places that a search has found, one on the face of each start. Empty: one of them lies beyond its face.
std::vector<Place> ReadContacts(QORConnectSphereReconverge& ioSearch, const std::array<const Place*, 3>& iStarts) {
  const QORTopologicalOperator positions(iStarts[0]->GetFace()->GetFactory(), nullptr, nullptr);
  std::vector<Place> contacts;
  for (int i = 0; i < 3; i++) {
    const Place& start = *iStarts[size_t(i)];
    QORSurParam place;
    ioSearch.GetParam(i + 1, place);
    if (positions.CalculatePosition(start.GetFace(), place) == QORLocationOuter) return {};
    contacts.emplace_back(start.GetFace(), place.GetU(), place.GetV(), start.GetOrientation());
  }
  return contacts;
}

}  // namespace

std::vector<Place> QORAutoFillet3XReconvergerConstructor::CollectCandidateContexts(const Pair& iPair) const {
  QORListPtrQORAutoBasePolyPoint points;
  if (const auto* const along = iPair.between->GetAsPolyLineExtractTrack()) along->GetPolyPoints(points);
  for (const QORAutoBaseLinearZoneInit* ribbon : {iPair.first, iPair.second})
    points.AppendUnique(FindEnd(*ribbon, iPair.between, true));
  struct Sum {
    const Place* first;
    double u = 0, v = 0;
    int count = 0;
  };
  std::vector<Sum> faces;
  for (const QORAutoBasePolyPoint* point : points) {
    if (!point || !point->HasData() || !point->GetContextSet()) continue;
    for (int i = 1; i <= point->GetContextSet()->GetNbUVContexts(); i++) {
      const Place& place = point->GetContextSet()->GetUVContext(i);
      auto face = std::ranges::find(faces, place.GetFace(), [](const Sum& sum) { return sum.first->GetFace(); });
      if (face == faces.end()) face = faces.insert(face, {&place});
      face->u += place.GetU(), face->v += place.GetV(), face->count++;
    }
  }
  std::vector<Place> middles;
  for (const auto& [first, u, v, count] : faces)
    middles.emplace_back(first->GetFace(), u / count, v / count, first->GetOrientation());
  return middles;
}

std::vector<Place> QORAutoFillet3XReconvergerConstructor::ReconvergeSphere(const std::array<const Place*, 3>& iStarts,
                                                                           int iOrientation, double iRadius) {
  const Start a(*iStarts[0], iOrientation), b(*iStarts[1], iOrientation), c(*iStarts[2], iOrientation);
  if (!a.known || !b.known || !c.known) return {};
  const QORConstantFilletTool tool(GetOracle()->GetSoftwareConfiguration(), iRadius);
  const QORAutoBaseCpuScope time("QORConnectSphereReconverge");
  QORConnectSphereReconverge search(iStarts[0]->GetFace()->GetFactory(), GetOracle()->GetSoftwareConfiguration(),
                                    a.surface, a.side, a.limits, a.place, b.surface, b.side, b.limits, b.place,
                                    c.surface, c.side, c.limits, c.place, &tool);
  if (!search.HasSolution()) {
    Trace("QORAutoFillet3XReconvergerConstructor: geometric reconvergence failed", nullptr, 1);
    return {};
  }
  std::vector<Place> contacts = ReadContacts(search, iStarts);
  if (contacts.empty())
    Trace("QORAutoFillet3XReconvergerConstructor: reconvergence result out of faces bounds", nullptr, 1);
  return contacts;
}

/// Tracks may run along several faces: of all balls found from there, the one that lies nearest to where it was looked
/// for.
std::vector<Place> QORAutoFillet3XReconvergerConstructor::ComputeContacts() {
  const std::vector<Pair>& pairs = _init->GetInitPairs();
  double radius = 0, least = QORMathInfinite;
  int orientation = 0;
  if (pairs.size() != 3 || _init->GetRadiusAndOrientation(radius, orientation) != S_OK) return {};
  std::array<std::vector<Place>, 3> candidates;
  for (size_t i = 0; i < 3; i++) candidates[i] = CollectCandidateContexts(pairs[i]);
  std::vector<Place> best;
  for (const Place& a : candidates[0])
    for (const Place& b : candidates[1])
      for (const Place& c : candidates[2]) {
        std::vector<Place> contacts = ReconvergeSphere({&a, &b, &c}, orientation, radius);
        if (contacts.empty()) continue;
        const double lift = orientation * radius,
                     way = CentreOver({&a, &b, &c}, lift)
                               .DistanceTo(CentreOver({&contacts[0], &contacts[1], &contacts[2]}, lift));
        if (way < least) least = way, best = std::move(contacts);
      }
  return best;
}

void QORAutoFillet3XReconvergerConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                     QORPersistentCellsJournal*) {
  const bool found = !ComputeContacts().empty();
  Trace(found ? "QORAutoFillet3XReconvergerConstructor: final success"
              : "QORAutoFillet3XReconvergerConstructor: final failure",
        nullptr, 1);
  if (!found) return SetFailure();
  // The ball closes the corner only where all three ribbons are.
  const std::vector<Pair>& pairs = _init->GetInitPairs();
  for (size_t i = 0; i < 3; i++)
    pairs[i].first->GetLinearZone()->AddIncompatibility(pairs[(i + 1) % 3].first->GetLinearZone(),
                                                        pairs[(i + 2) % 3].first->GetLinearZone());
  _init->SetBallFound();
  _init->SetCompletionFlag(true);
  SetBuilt();
}
Constructor* QORAutoFillet3XReconvergerConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  Trace("QORAutoFillet3XReconvergerConstructor: degrade in 3 generalized reconverger", nullptr, 1);
  return new QORAutoFilletIntersectionInitConstructor(_init);
}

// ------------------------------------------------------------------ where ribbons meet

/// Whether all neighbours at a corner meet in a way; ends of other ribbons than those along edges do not count.
template <class Meet>
static bool AllMeet(const QORAutoBaseHardZoneInit& iCorner, Meet iMeet) {
  return std::ranges::all_of(iCorner.GetInitPairs(), [&](const Pair& pair) {
    const FilletInit* const one = pair.first->GetAsBitangentLinearZoneInit();
    const FilletInit* const other = pair.second->GetAsBitangentLinearZoneInit();
    return !one || !other || iMeet(*one, *other, pair.between);
  });
}

void QORAutoFilletIntersectionInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                        QORPersistentCellsJournal*) {
  const bool complete = AllMeet(*_fillet, [](const FilletInit& one, const FilletInit& other, QORAutoBaseTrack* track) {
    const QORAutoBasePolyPoint *const first = FindEnd(one, track, true), *const second = FindEnd(other, track, true);
    const double radius = std::min(one.GetBitangentZone()->GetRadius(), other.GetBitangentZone()->GetRadius());
    return first && second && first->GetMathPoint().DistanceTo(second->GetMathPoint()) < kSamePlace * radius;
  });
  _fillet->SetCompletionFlag(complete);
  complete ? SetBuilt() : SetFailure();
}
Constructor* QORAutoFilletIntersectionInitConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  Trace("QORAutoFillet3XReconvergerConstructor: degrade in 3 generalized reconverger", nullptr, 1);
  return new QORAutoFilletGeneralized3XInitConstructor(_fillet);
}

bool QORAutoFilletGeneralized3XInitConstructor::ReconvergeTwoFillets(const FilletInit& iOne, const FilletInit& iOther,
                                                                     QORAutoBaseTrack* iBetween) const {
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORAutoBasePolyPoint* const ends[]{FindEnd(iOne, iBetween, false), FindEnd(iOne, iBetween, true),
                                           FindEnd(iOther, iBetween, true), FindEnd(iOther, iBetween, false)};
  if (std::ranges::any_of(ends, [](const auto* end) { return !end || !end->HasData() || !GetFirstContext(end); }))
    return false;
  double radii[2];
  int kinds[2];
  iOne.GetRadiusAndOrientation(radii[0], kinds[0]), iOther.GetRadiusAndOrientation(radii[1], kinds[1]);
  const Start first(*GetFirstContext(ends[0]), kinds[0]), shared(*GetFirstContext(ends[1]), kinds[0]),
      sharedByOther(*GetFirstContext(ends[2]), kinds[1]), last(*GetFirstContext(ends[3]), kinds[1]);
  if (!first.known || !shared.known || !sharedByOther.known || !last.known || shared.surface != sharedByOther.surface ||
      first.surface == last.surface)
    return false;
  QORFace* const face = GetFirstContext(ends[1])->GetFace();
  const QORConstantFilletTool tools[]{{configuration, radii[0]}, {configuration, radii[1]}};
  QORConnectSphereReconverge search(face->GetFactory(), configuration, first.surface, first.side, first.limits,
                                    first.place, &tools[0], shared.surface, shared.side, sharedByOther.side,
                                    shared.limits, shared.place, last.surface, last.side, last.limits, last.place,
                                    &tools[1]);
  if (!search.HasSolution()) return false;
  QORSurParam place;
  search.GetParam(2, place);
  return QORTopologicalOperator(face->GetFactory(), nullptr, nullptr).CalculatePosition(face, place) !=
         QORLocationOuter;
}

void QORAutoFilletGeneralized3XInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                         QORPersistentCellsJournal*) {
  _fillet->SetCompletionFlag(
      AllMeet(*_fillet, [&](const FilletInit& one, const FilletInit& other, QORAutoBaseTrack* track) {
        return ReconvergeTwoFillets(one, other, track);
      }));
  SetBuilt();
}

// ------------------------------------------------------------------ the odd ribbon

void QORAutoFilletMultiCvCuttingElementConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                             QORPersistentCellsJournal*) {
  if (!_cut->GetZone()->GetHardZoneInit()->IsComplete()) return SetFailure();
  _cut->GetZone()->GetRequest().first.push_back(_cut->GetOddInit()->GetLinearZone());
  SetBuilt();
}
Constructor* QORAutoFilletMultiCvCuttingElementConstructor::CreateUnleashedConstructor(
    QORListPtrQORAutoBaseConstructor&) {
  return new QORAutoFilletMultiCvFailureCuttingElementConstructor(_cut);
}
