/*
 * Turns couples of frontiers into fillet zones and works out which edges each zone rolls along and
 * how its ends meet the corners. A couple creates the zone of its own kind and hands itself over;
 * the zone later reads its radius, extremities and sharp edges back from that couple. When the
 * ribbon is prepared, the sharp edges become persistent edges with radius and convexity, and go
 * into the zone's request. Bitangent zones also note which ends are pointed once their tracks are
 * set, and their inits record whether the ribbon reaches its corner.
 */
#include "Zones/LinearZones.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Extract.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "Lines/PolyPointData.h"
#include "Lines/SuperEdge.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/CornerZones.h"

// The second name is the direct base that the header declares, so a change of base has to be made
// in both places.
QORVUXImplementMetaClass(QORAutoFilletBitangentPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletStepPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletWallPolyLineExtractCouple, QORAutoBasePolyLineExtractCouple);
QORVUXImplementMetaClass(QORAutoFilletRibbon, QORAutoBaseRibbon);
QORVUXImplementMetaClass(QORAutoFilletLinearZone, QORAutoBaseLinearZone);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletStepLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletWallLinearZone, QORAutoFilletLinearZone);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZoneInit, QORAutoBaseLinearZoneInit);
QORVUXImplementMetaClass(QORAutoFilletRibbonLinearZoneConstructor, QORAutoBaseLinearZoneConstructor2);
QORVUXImplementMetaClass(QORAutoFilletBitangentLinearZoneInitConstructor, QORAutoBaseLinearZoneInitConstructor);
QORVUXImplementMetaClass(QORAutoFilletLinearZoneInitFrom3XConstructor, QORAutoFilletBitangentLinearZoneInitConstructor);

using BitangentCouple = QORAutoFilletBitangentPolyLineExtractCouple;
using StepCouple = QORAutoFilletStepPolyLineExtractCouple;
using WallCouple = QORAutoFilletWallPolyLineExtractCouple;
using BitangentZone = QORAutoFilletBitangentLinearZone;
using Init = QORAutoFilletBitangentLinearZoneInit;

// ------------------------------------------------------------------ couples

template <class Zone>
static QORAutoBaseLinearZone* CreateZoneOf(QORAutoBasePolyLineExtractCouple* iCouple) {
  auto* const zone = new Zone(iCouple->GetOracle());
  // Has to come before any use of the zone: GetSuperEdge and GetRadius read the couple without
  // checking it.
  zone->SetPolyLineExtractCouple(iCouple);
  return zone;
}
QORAutoBaseLinearZone* BitangentCouple::CreateLinearZone() { return CreateZoneOf<BitangentZone>(this); }
QORAutoBaseLinearZone* StepCouple::CreateLinearZone() { return CreateZoneOf<QORAutoFilletStepLinearZone>(this); }
QORAutoBaseLinearZone* WallCouple::CreateLinearZone() { return CreateZoneOf<QORAutoFilletWallLinearZone>(this); }

// The sign of the kind stored at the extremity picks the radius: above zero the convex one, below
// zero the concave one. A kind of -1 calls GetRadius(false), which reads _radii[1]. A missing
// extremity, or one without data, counts as kind 0 and gives radius 0 and false.
bool StepCouple::GetExtremityObject(int iSide, double& oRadius) {
  const QORAutoBasePolyPoint* const end = GetExtremity(iSide, 1);
  const int kind = end && end->HasData() ? QORAutoFilletPolyPointData::Of(end).GetKind() : 0;
  oRadius = kind ? GetRadius(kind > 0) : 0;
  return kind != 0;
}

void WallCouple::GetSupports(QORListPtrQORAutoBasePolyLineSupport& ioSupports) {
  // Collected on the first call and kept, so points added to the extracts afterwards are not seen.
  // One list serves both sides, so a top touched from both is entered once.
  if (!_supports) {
    _supports = std::make_unique<QORListPtrQORAutoBasePolyLineSupport>();
    for (const int side : {-1, 1}) {
      QORListPtrQORAutoBasePolyPoint points;
      GetExtract(side)->GetPolyPoints(points);
      for (const QORAutoBasePolyPoint* point : points)
        _supports->AppendUnique(QORAutoFilletPolyPointData::Of(point).GetCollidedSupport());
    }
  }
  // Appends to the caller's list; what it already holds stays.
  ioSupports.Append(*_supports);
}

// ------------------------------------------------------------------ zones

QORAutoFilletLinearZone::QORAutoFilletLinearZone(QORTopOracle* iOracle)
    : QORAutoBaseLinearZone(iOracle), _ribbon(iOracle, this) {
  SetSewWithoutShell(true);
}

// Defined here because the header only forward-declares QORAutoFilletSuperEdge, and the unique_ptr
// needs the complete type to delete it.
QORAutoFilletLinearZone::~QORAutoFilletLinearZone() = default;

const QORAutoFilletSuperEdge& QORAutoFilletLinearZone::GetSuperEdge() {
  // Built from the couple on first demand and then kept, so the couple must be set by then, and
  // replacing it later would not change the edges.
  if (!_superEdge) _superEdge = std::make_unique<QORAutoFilletSuperEdge>(*GetPolyLineExtractCouple());
  return *_superEdge;
}
// Serves bitangent and step zones; the wall zone declares its own override.
void QORAutoFilletLinearZone::CreateConstructor() {
  auto* const constructor = new QORAutoFilletRibbonLinearZoneConstructor(GetOracle());
  constructor->SetZone(this);
  SetConstructor(constructor);
}
double BitangentZone::GetRadius() const {
  // The cast is unchecked. It holds because CreateZoneOf gives a bitangent zone a bitangent
  // couple.
  return static_cast<BitangentCouple*>(GetPolyLineExtractCouple())->GetRadius();
}
QORAutoBaseLinearZoneInit* BitangentZone::CreateInit(int iSide) { return SetInit(iSide, new Init(this, iSide)); }

void BitangentZone::SetTracks(QORAutoBaseTrack* iSidePlus, QORAutoBaseTrack* iSideMinus, QORAutoBaseLinkTrack* iEndPlus,
                              QORAutoBaseLinkTrack* iEndMinus) {
  QORAutoFilletLinearZone::SetTracks(iSidePlus, iSideMinus, iEndPlus, iEndMinus);
  DetectPointedEnds();
}

/// Whether the faces beside an edge go on smoothly in each other where it ends: nothing is left of a strip there.
static bool IsPointedVertex(QOREdge* iEdge, QORVertex* iEnd, QORBody* iSkin) {
  QORListPtrQORFace sides;
  TopologicalBasic::GetBnddFaces(iEdge, iSkin, sides);
  // A border edge with one face, or an edge shared by more than two, has no single pair to compare
  // and is never pointed. The list counts from 1.
  if (sides.Size() != 2) return false;
  QORCrvParam place;
  QORTopSharpness sharpness;
  iEdge->GetParam(iEdge->GetStartVertex() == iEnd ? 1 : -1, place);
  iEdge->GetSharpness(place, QORTopData(), sides[1], sides[2], sharpness);
  return sharpness.kind == 2;
}
void BitangentZone::DetectPointedEnds() {
  QORAutoBasePolyLineExtractCouple& couple = *GetPolyLineExtractCouple();
  // A closed couple has no ends, so both flags stay false.
  if (couple.IsClosed()) return;
  QORBody* const skin = couple.GetExtract(1)->GetPolyLine()->GetAtomicOperation()->GetSkinRepresentation()->GetBody(
      GetOracle()->GetThreadContext());
  for (const int end : {-1, 1}) {
    QOREdge* const last = QORAutoFilletPolyPointData::Of(couple.GetExtremity(1, end)).GetContact().edge;
    // End -1 goes to index 0 and end 1 to index 1, the same mapping that IsPointedEnd reads.
    _pointed[end > 0] = IsPointedVertex(last, GetSuperEdge().GetEnd(end), skin);
  }
}

/// Balls of two radii lie against a step: the smaller one leaves the other's side less far.
double QORAutoFilletStepLinearZone::GetSetbackFactor(int iSide) {
  // If either side was left by no ball there is no ratio to form, and the factor is that of equal
  // radii, about 1.414.
  double own = 0, other = 0;
  if (!GetPolyLineExtractCouple()->GetExtremityObject(iSide, own) ||
      !GetPolyLineExtractCouple()->GetExtremityObject(-iSide, other))
    return std::sqrt(2.);
  // With own 1 and other 16 the power is 8, giving 2.828 / 9 = 0.314; seen from the other side it
  // is 1/8, giving 2.514. The two sides always add up to 2.828, so what one gains the other loses.
  return 2 * std::sqrt(2.) / (std::pow(other / own, 0.75) + 1);
}

// ------------------------------------------------------------------ which edges

QORAutoBaseLinearZone* QORAutoFilletRibbon::GetLinearZone() { return _zone; }

bool QORAutoFilletRibbon::IsValid(QORAutoBaseThreadContext*, QORPersistentCellsJournal*) {
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  if (!_zone->GetSuperEdge().HasSharpEdge()) return false;
  for (const QORAutoFilletSuperEdge::Piece& one : _zone->GetSuperEdge().GetPropagation())
    _edges.push_back(
        {QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(names, one.edge), one.radius, one.convexity > 0});
  return true;
}

bool QORAutoFilletRibbonLinearZoneConstructor::PrepareRibbon(QORAutoBaseThreadContext* iContext,
                                                             QORPersistentCellsJournal* ioJournal) {
  // The debug switch turns itself off as it fires, so one arming fails one preparation.
  if (QORAUTOOPDEBUG::IsFilletFirstFilletThrowEnabled()) return QORAUTOOPDEBUG::SetFilletFirstFilletThrow(false), false;
  QORAutoFilletRibbon& ribbon = QORVUXCheck(_zone)->GetRibbon();
  if (!ribbon.CheckValidity(iContext, ioJournal)) return false;
  // IsValid fills the ribbon's edges, so they are taken only after the validity check; on failure
  // the request is left as it was.
  _zone->GetRequest().edges = ribbon.GetEdges();
  return true;
}

// ------------------------------------------------------------------ where they end

void Init::CreateConstructor() {
  auto* const constructor = new QORAutoFilletBitangentLinearZoneInitConstructor(GetOracle());
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
// Used in place of CreateConstructor. The constructor keeps only a pointer to the corner, which
// must live until construction has run.
void Init::CreateConstructorFrom3X(QORAutoFilletTritangentZoneInit* iCorner) {
  auto* const constructor = new QORAutoFilletLinearZoneInitFrom3XConstructor(GetOracle(), iCorner);
  constructor->SetLinearZoneInit(this);
  SetConstructor(constructor);
}
void Init::GetRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  oRadius = _zone->GetRadius(), oOrientation = _zone->GetPolyLineExtractCouple()->GetOrientation();
}

void QORAutoFilletBitangentLinearZoneInitConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                               QORPersistentCellsJournal*) {
  QORAutoBasePolyPoint* ends[2] = {};
  const bool known = GetInit()->GetExtremityPolyPoints(ends[0], ends[1]) == S_OK;
  // Both extremity points must touch on a face; one resting elsewhere makes the answer false. The
  // points are read only if they were found, and if not, the init is still built, as not reaching.
  GetBitangentInit()->SetReachesCorner(known && std::ranges::all_of(ends, [](const QORAutoBasePolyPoint* end) {
                                         const FilletContact& last = QORAutoFilletPolyPointData::Of(end).GetContact();
                                         return last.at.status == QORBallContact::OnFace;
                                       }));
  SetBuilt();
}

void QORAutoFilletLinearZoneInitFrom3XConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                            QORPersistentCellsJournal*) {
  // Without a ball the construction fails before the flag is touched. With one, the corner counts
  // as reached without looking at the extremity points.
  if (!_corner->HasBall()) return SetFailure();
  GetBitangentInit()->SetReachesCorner(true);
  SetBuilt();
}
QORAutoBaseConstructor* QORAutoFilletLinearZoneInitFrom3XConstructor::CreateUnleashedConstructor(
    QORListPtrQORAutoBaseConstructor&) {
  Trace("[!!] Degrade spherical track in standard track", nullptr, 1);
  // The replacement works on the same init but judges the corner by the extremity points, so it
  // needs no ball.
  auto* const plain = new QORAutoFilletBitangentLinearZoneInitConstructor(GetOracle());
  plain->SetLinearZoneInit(GetInit());
  return plain;
}
