// Ribbons cut back at an end: a plane disc across the ribbon, put on one of its sides, cuts off what lies beyond.
#include <cstdio>

#include "AutoBase/Debug.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/Support.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "Operators/Wires.h"
#include "Persistence/PersistentBody.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

using LinearZone = QORAutoBaseLinearZone;

/// Lengths are measured along tracks that were laid down on the extended skin.
static constexpr short QORVUXVersionLevel_Fillet_R18SP5 = 4002;
/// The disc follows the cross-section of the ribbon instead of standing square to the track.
static constexpr short QORVUXVersionLevel_Fillet_R19SP3 = 5001;

// A cut tried out on one side. A null body means there is none; otherwise the body is
// CreateSetbackBody's to remove. The trackEnd holds a value only with hasTrackEnd.
struct LinearZone::Disc {
  QORBody* body = nullptr;
  QORMathPoint origin, trackEnd;
  QORMathVector normal;  // towards what stays
  bool hasTrackEnd = false;
};

namespace {

/// Where a side of a ribbon is cut, and how its track runs there.
struct Foot {
  QOREdge* edge = nullptr;
  QORVertex* vertex = nullptr;
  QORMathPoint point;
  QORMathVector along;  // the wire
  short sense = 1;      // of the edge in the wire
};

// Goes iLength along the wire from iFrom, the sign giving the sense, or that share of the wire
// with iAsShare, so that .5 is its middle. The operator is handed out because its result holds the
// vertex, and the caller has to remove that body after use.
bool FindFoot(QORBody* iWire, QORVertex* iFrom, double iLength, bool iAsShare, Foot& oFoot,
              std::unique_ptr<QORBodyFromLengthOnWire>& oOperator) {
  QORWire* const wire = iWire->GetDomain(1)->CastToWire();
  const auto error = QORTry([&] {
    oOperator = std::make_unique<QORBodyFromLengthOnWire>(wire, iFrom, iLength, iAsShare);
    oOperator->SetLayDown(iWire, 1);
    oOperator->Run();
  });
  oFoot.vertex = error ? nullptr : oOperator->GetVertex();
  if (!oFoot.vertex) return false;
  QORListPtrQORCell edges;
  oFoot.vertex->GetSupports(iWire, edges);
  // The tangent needs one edge: a vertex on none, or where two edges join, is refused.
  if (edges.Size() != 1 || !edges[1]->CastToEdge()) return false;
  oFoot.edge = edges[1]->CastToEdge();
  wire->Locate(oFoot.edge, &oFoot.sense);
  QORCrvParam place;
  if (oFoot.vertex->GetMathPoint(oFoot.point) < 0 || !oFoot.edge->GetCurve()->GetParamOf(oFoot.point, place) ||
      oFoot.edge->EvalTangent(place, oFoot.along) < 0)
    return false;
  // Turns the edge's tangent into that of the wire: (1, 0, 0) on an edge of sense -1 becomes (-1,
  // 0, 0).
  oFoot.along = oFoot.along * oFoot.sense;
  return true;
}

/// The face of the ribbon at a foot, as the body shows it; null when the track does not bound the ribbon there.
QORFace* FindRibbonFace(const Foot& iFoot, const QORListPtrQORCell& iTrackEdges, QORPersistentShell* iShell,
                        QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) {
  QOREdge* edge = nullptr;
  // The foot's edge comes from an extracted wire, so it can be another edge on the same geometry.
  // Either match will do, and the first one counts.
  for (QORCell* cell : iTrackEdges)
    if (!edge && (cell == iFoot.edge || cell->GetGeometry() == iFoot.edge->GetGeometry())) edge = cell->CastToEdge();
  if (!edge) return nullptr;
  QORListPtrQORCell beside;
  TopologicalBasic::GetBnddCells(edge, iBody->GetBody(iContext), beside);
  QORListPtrQORPersistentFace names;
  QORVUXCheck(iShell)->GetPersistentFaces(names);
  for (QORPersistentFace* name : names) {
    QORListPtrQORFace shown;
    name->GetFaceRepresentationInContainer(iContext, iBody, shown);
    if (!shown.Size()) return nullptr;
    for (QORFace* face : shown)
      if (beside.Locate(face)) return face;
  }
  return nullptr;
}

/// Plane of the cross-section of a fillet face; its normal runs with the track. False on other faces.
bool FindSection(QORFace* iFace, const Foot& iFoot, QORSoftwareConfiguration* iConfiguration, QORMathPoint& oOrigin,
                 QORMathVector& oNormal) {
  // On failure oOrigin and oNormal may already be overwritten, so the caller has to set them
  // again.
  QORSurParam place;
  int iso = 0, radiusType = 0, sectionType = 0, flag = 0;
  double radius = 0;
  if (!iFace || !IsAFilletFace(iConfiguration, iFace, iFoot.vertex, iFoot.edge, nullptr, nullptr, place, iso, radius,
                               radiusType, sectionType, flag))
    return false;
  const QORSurface* const surface = QORVUXCheck(iFace->GetSurface());
  QORMathVector alongU, alongV, normal;
  // The place of the answer may be elsewhere on the edge: the face does not know the foot.
  if ((iso != 1 && iso != 2) || !surface->GetParamOf(iFoot.point, place) || !surface->EvalPoint(place, oOrigin) ||
      !surface->EvalFirstDeriv(place, alongU, alongV) || !surface->EvalNormal(place, normal))
    return false;
  // The derivative taken lies in the cross-section, so its product with the surface normal runs
  // along the ribbon. With iso 1, normal (0, 0, 1) and alongV (0, 1, 0) give (-1, 0, 0), which is
  // turned to (1, 0, 0) below when the track runs along (1, 0, 0).
  oNormal = normal ^ (iso == 1 ? alongV : alongU);
  const double length = oNormal.Norm();
  // This form refuses a length that is not a number as well as zero, before the division.
  if (!(length > 0)) return false;
  oNormal = oNormal * ((oNormal * iFoot.along < 0 ? -1 : 1) / length);
  return true;
}

void RemoveBody(QORAutoBaseThreadContext* iContext, QORBody* iBody) {
  if (iBody) iContext->GetFactory()->Remove(iBody);
}

}  // namespace

/// The track of a side as a wire: laid down on the skin, where that reaches beyond the part. The caller's, or null.
static QORBody* CreateSideWire(LinearZone& ioZone, QORAutoBaseTrack& ioTrack, QORPersistentBody* iBody) {
  QORTopOracle* const oracle = ioZone.GetOracle();
  QORAutoBaseThreadContext* const context = oracle->GetThreadContext();
  QORBody* const wire = QORVUXCheck(ioTrack.GetGeoTrack())->CreateExtractBody(context, iBody);
  if (!wire || wire->GetNbDomains() != 1 || !wire->GetDomain(1)->CastToWire()) {
    RemoveBody(context, wire);
    return nullptr;
  }
  const QORAutoBasePolyLineExtractTrack* const along = ioTrack.GetAsPolyLineExtractTrack();
  QORAutoBasePolyLineSupport* const support = along ? along->GetPolyLineSupport() : nullptr;
  QORPersistentSkin* const skin =
      support && ioZone.IsLayDownAllowed() && QORAutoBaseReaches(oracle, QORVUXVersionLevel_Fillet_R18SP5)
          ? ioZone.GetRelimitationSkin()
          : nullptr;
  QORListPtrQORFace faces;
  if (skin) QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, support->GetFaces(), skin, faces);
  QORAutoBaseUtilities utilities(oracle, context);
  if (!faces.Size() || !utilities.HasFreeBorders(skin->GetBody(context), faces)) return wire;

  QORBody *ground = support->CreateFacesBody(context, skin), *groundCopy = nullptr, *copy = nullptr, *laid = nullptr;
  const QORTopData data(oracle->GetSoftwareConfiguration());
  const auto error = QORTry([&] {
    // The operator works on copies, as the plain wire has to stay whole in case the result is not
    // usable.
    groundCopy = utilities.CloneWithLyingOn(QORVUXCheck(ground), nullptr);
    copy = utilities.CloneWithLyingOn(wire, nullptr);
    const std::unique_ptr<QORLayDownOperator> layDown(
        QORCreateTopLayDown(context->GetFactory(), data, copy, groundCopy));
    layDown->Run();
    laid = layDown->GetResult();
  });
  const bool usable = !error && laid && laid->GetNbDomains() == 1 && laid->GetDomain(1)->CastToWire();
  // One of wire and laid is returned and the other removed. The operator may hand back copy itself
  // as its result; copy is then left out, so that it is not removed twice, nor removed while it is
  // being returned.
  for (QORBody* body : {ground, groundCopy, copy != laid ? copy : nullptr, usable ? wire : laid})
    RemoveBody(context, body);
  return usable ? laid : wire;
}

// Measures iLength from the end of the side's track back into the ribbon and puts a disc there.
// False, with a null body, when there is no wire or no foot, or when an error breaks it off.
bool LinearZone::CreateSetbackDisc(int iSide, int iEnd, double iLength, QORPersistentBody* iBody, double iRadius,
                                   Disc& oDisc) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  // Both are declared outside the guarded block, so that their bodies are removed below even when
  // it breaks off.
  QORBody* wire = nullptr;
  std::unique_ptr<QORBodyFromLengthOnWire> point;
  const auto error = QORTry([&] {
    wire = CreateSideWire(*this, *GetSideTrack(iSide), iBody);
    if (!wire) return;
    // End e of the zone is the end of the track on side +1, the start of the one on side -1.
    const int away = iSide * iEnd;
    QORVertex *start = nullptr, *end = nullptr;
    wire->GetDomain(1)->CastToWire()->GetExtremities(start, end);
    // At end 1, side 1 has away 1 and goes from the track's end by -iLength; side -1 has away -1
    // and goes from the start by +iLength. Both ways lead into the ribbon.
    QORVertex* const from = QORVUXCheck(away > 0 ? end : start);
    oDisc.hasTrackEnd = from->GetMathPoint(oDisc.trackEnd) >= 0;
    Foot foot;
    if (!FindFoot(wire, from, -away * iLength, false, foot, point) &&
        !FindFoot(wire, from, -away * .5, true, foot, point))  // shorter than that: in its middle
      return;

    QORMathPoint origin = foot.point;
    QORMathVector normal = foot.along;
    if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R19SP3)) {
      QORListPtrQORCell edges;
      GetSideTrack(iSide)->GetGeoTrack()->GetRepresentationInContainer(context, iBody, edges);
      QORFace* const face = FindRibbonFace(foot, edges, GetBuiltShell(), context, iBody);
      // A failed FindSection may have touched both values, hence the reset to a disc square to the
      // track.
      if (!FindSection(face, foot, GetOracle()->GetSoftwareConfiguration(), origin, normal))
        origin = foot.point, normal = foot.along;
    }
    // Until here the normal runs with the track. At a track's end, away 1, what stays lies
    // backwards and the normal is turned; at a start it keeps its sense.
    oDisc.origin = origin, oDisc.normal = normal * -away;
    QORPlane* const plane = context->GetFactory()->CreatePlane(QORMathPlane(oDisc.origin, oDisc.normal));
    oDisc.body = QORCreateCircularBody(context->GetFactory(), oDisc.origin, plane, iRadius,
                                       QORTopData(GetOracle()->GetSoftwareConfiguration()));
  });
  if (point) RemoveBody(context, point->GetResult());
  RemoveBody(context, wire);
  return !error && oDisc.body;
}

// Tries a disc on each side and cuts the ribbon's end in iBody with the better one. Without
// _setback, or when neither disc will do, the end stays as it is. iRadius must carry the disc past
// the ribbon's cross-section, or it cannot cut the end off.
void LinearZone::CreateSetbackBody(int iEnd, double iLength, QORPersistentBody* iBody, double iRadius) {
  if (!_setback) return;
  if (iEnd != 1 && iEnd != -1) QORVUXnull("an end is +1 or -1");
  QORVUXCheck(iBody);
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  Disc discs[2];  // [0] on side +1
  for (const int side : {-1, 1}) CreateSetbackDisc(side, iEnd, iLength, iBody, iRadius, discs[side < 0]);

  // Both sides must lose their end: the disc that lies farther from the end of the other side is taken.
  const Disc* best = nullptr;
  double farthest = -1e12;
  for (int i = 0; i < 2; i++) {
    if (!discs[i].body) continue;
    char text[200];
    std::snprintf(text, sizeof text, "IZE MathPlane : - Origin (%g, %g, %g) - Normal (%g, %g, %g)", discs[i].origin[0],
                  discs[i].origin[1], discs[i].origin[2], discs[i].normal[0], discs[i].normal[1], discs[i].normal[2]);
    Trace(text);
    const Disc& other = discs[1 - i];
    // How far the other side's end lies behind this disc: origin (7, 0, 0), normal (-1, 0, 0) and
    // other end (10, 0, 0) give 3. Below zero, that end would stay. An unknown end counts as 0,
    // which is accepted but loses to a clearly positive distance.
    const double distance = other.hasTrackEnd ? -(discs[i].normal * (other.trackEnd - discs[i].origin)) : 0;
    if (distance > farthest + context->GetFactory()->GetResolution()) farthest = distance, best = &discs[i];
  }
  if (best && farthest >= 0)
    RelimitEndWithBody(best->body, iEnd, iBody);
  else
    Trace("Couldn't create suitable setback body");
  for (const Disc& disc : discs) RemoveBody(context, disc.body);
}

// Cuts the shell with the disc, drops the faces behind it and makes the new border the geometry of
// the end link. Nothing happens while that link has no geometry, so it must have been set before.
void LinearZone::RelimitEndWithBody(QORBody* iDisc, int iEnd, QORPersistentBody* ioBody) {
  QORAutoBaseLinkTrack* const end = QORVUXCheck(GetEndLinkTrack(iEnd));
  QORAutoBaseGeoTrack* const geometry = end->GetGeoTrack();
  if (!geometry || !iDisc || !ioBody) return;
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORBody* const body = QORVUXCheck(ioBody->GetBody(context));
  QORListPtrQORPersistentFace names;
  QORListPtrQORFace faces;
  QORVUXCheck(GetBuiltShell())->GetPersistentFaces(names);
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, names, ioBody, faces);
  if (!faces.Size()) AutoFilletInternalError();
  QORShell* const shell = QORVUXCheck(QORTopTools::GetShell(body, faces[1]));

  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORVUXJournalList journal(configuration);
  QORFaceGroups groups;
  QORRawCollint locations;
  QORListPtrQORBody common;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("IntersectShells+DisconnectShell");
    QORTopologicalOperator cut(context->GetFactory(), QORTopData(configuration, &journal));
    // No cut, or more than one, gives no clear end: groups stays empty and no face is removed.
    if (cut.IntersectShells(shell, QORVUXCheck(iDisc->GetDomain(1)->CastToShell()), common) != 1) return;
    if (cut.DisconnectShell(shell, common[1]) == 0) cut.GetDisconnectedShellPartition(groups, locations);
    cut.CleanDisconnectInfo();
  });
  for (QORBody* wire : common) RemoveBody(context, wire);
  if (error || groups.empty()) return;

  // What lies behind the disc goes. Its edges to what stays are the new end.
  QORListPtrQORFace stay, go;
  // Locations count from 1 and groups from 0, so groups[0] goes with locations[1]. The outer side
  // is the one the disc's normal points away from.
  for (size_t i = 0; i < groups.size(); i++) (locations[int(i) + 1] == QORLocationOuter ? go : stay).Append(groups[i]);
  QORListPtrQORCell cuts;
  // Gathered before the faces are removed, since afterwards the shell no longer holds both sides
  // of these edges.
  for (QORFace* gone : go)
    for (QORFace* left : stay) gone->GetCommonCells(left, 1, cuts);
  cuts.RemoveDuplicates();
  for (QORFace* face : go) shell->RemoveFace(face, &journal);
  body->Complete();
  QORTopJournalSpy spy(configuration);
  // Brings the persistent body up to date with the cut and the removals. It has to come before
  // AddQOREdge, which names edges of the changed body.
  ioBody->UpdateViewWithJournal(context, &journal, &spy);

  QORListPtrQORAutoBaseTrackPiece pieces;
  for (QORCell* cell : cuts) {
    QOREdge* const edge = cell->CastToEdge();
    pieces.Append(new QORAutoBaseTrackPiece(GetOracle()));
    // The faces behind are gone, so the cut edges are free ones now, as ComputeFreeEdgeSide needs
    // them.
    pieces[pieces.Size()]->SetCell(
        ioBody->AddQOREdge(context, edge, -QORAutoBaseUtilities::ComputeFreeEdgeSide(edge, body)), 1);
  }
  geometry->SetTrackPieces(pieces);
  // Comes after SetTrackPieces, since the side faces are to be those of the new pieces.
  geometry->ComputeSideFaces(context, -end->GetOrientationInZone(this), ioBody, ioBody);
}
