/*
 * Builds the body of a ribbon by blending between the two side tracks of a linear zone.
 * CreateRibbonBody takes the setback laws one after the other: a try extracts a wire and a skin
 * for both sides, has QORAutoBaseCreateBlend run the operator, names the cells of the result and
 * looks for its end edges. The journal of a try ties the cells of the wires to those of the blend,
 * and the naming steps read it, so it has to be filled by cloning and blending first.
 * DeclareExpectations sees to it that the side tracks come before the ribbon.
 * QORAutoBaseReplaceFaces stands apart: it puts patches into a body and marks those that do not
 * fit.
 */
#include "AutoBase/Blend.h"
#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/Support.h"
#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Operators/Assemble.h"
#include "Operators/Blend.h"
#include "Operators/Primitives.h"
#include "Operators/Split.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseBlendLinearZoneConstructor, QORAutoBaseLinearZoneConstructor);

using Constructor = QORAutoBaseBlendLinearZoneConstructor;

/// Zones without laws of their own are tried, too.
static constexpr short QORVUXVersionLevel_Fillet_R17SP5 = 3001;

/// Rings start anywhere. The second one, made to start across from the first; itself when that fails.
static QORBody* StartAcross(QORBody* iRing, QORBody* iFirst, const QORTopData& iData) {
  QORGeoFactory* const factory = iRing->GetFactory();
  QORMathPoint start, nearest;
  QORVUXCheck(iFirst->GetDomain(1)->CastToWire())->GetVertex(0)->GetMathPoint(start);
  QORListPtrQORCell edges;
  double least = QORMathInfinite;
  iRing->GetCells(1, edges);
  // Looks for the point of the ring nearest to the start of the first one, over all its edges. An
  // edge that is no nearer than the best so far is skipped, so the first one wins a tie.
  for (QORCell* edge : edges) {
    QORCrvLimits limits;
    QOREdgeCurve* const curve = edge->CastToEdge()->GetCurve();
    edge->CastToEdge()->GetLimits(limits);
    const std::unique_ptr<QORDistanceMin> way(
        QORCreateDistanceMin(factory, iData.GetSoftwareConfiguration(), start, QORVUXCheck(curve)));
    // Without the limits the search could end on a part of the curve that lies outside the edge.
    way->SetLimits(limits);
    if (way->GetDistance() >= least) continue;
    QORCrvParam place;
    least = way->GetDistance();
    way->GetParam(place);
    curve->EvalPoint(place, nearest);
  }
  QORBody* const vertex = QORCreateVertex(factory, iData, nearest);
  QORBody* turned = nullptr;
  const int failed = QORTopInsertClosureVertex(factory, iRing, vertex, turned, iData);
  // The vertex body merely carries the point into the operator and is removed whether or not the
  // insertion worked.
  factory->Remove(vertex);
  return failed || !turned ? iRing : turned;
}

/// Lines between vertices of two wires that are nearest to each other: there one ball touches both skins.
static QORListPtrQORGeometry JoinNearestVertices(QORBody* const (&iWires)[2]) {
  QORGeoFactory* const factory = iWires[0]->GetFactory();
  std::vector<QORMathPoint> places[2];
  QORMathPoint starts[2];
  for (int side : {0, 1}) {
    QORWire* const wire = QORVUXCheck(iWires[side]->GetDomain(1)->CastToWire());
    wire->GetVertex(0)->GetMathPoint(starts[side]);
    QORListPtrQORCell vertices;
    iWires[side]->GetCells(0, vertices);
    for (QORCell* vertex : vertices) vertex->CastToVertex()->GetMathPoint(places[side].emplace_back());
  }
  // Neither list is empty, since a wire has at least its start vertex; so the result of the search
  // can be dereferenced. Among equally near places the first one counts.
  const auto nearest = [&](const QORMathPoint& iPlace, int iSide) {
    return *std::ranges::min_element(places[iSide], {}, [&](const auto& one) { return one.DistanceTo(iPlace); });
  };
  QORListPtrQORGeometry lines;
  for (const QORMathPoint& place : places[0]) {
    const QORMathPoint other = nearest(place, 1);
    const double width = place.DistanceTo(other);
    // A line no shorter than the way to one of the starts is left out. With a width of 2, a vertex
    // 1.5 from its start gets no line, one that is 5 away can get one. The start vertices
    // themselves drop out as well, their distance being 0.
    const bool isBesideStart = std::min(place.DistanceTo(starts[0]), other.DistanceTo(starts[1])) <= width;
    // The choice must be mutual. With vertices at 0 and 3 on the first wire and one at 2 on the
    // second, 0 leads to 2 but 2 leads back to 3, so just 3 and 2 are joined. Comparing with
    // exactly 0 works because the way back yields a copy from the same list.
    if (!isBesideStart && nearest(other, 0).DistanceTo(place) == 0)
      lines.Append(factory->CreateWireBody(factory->CreateLine(place, other)));
  }
  return lines;
}

QORBody* QORAutoBaseCreateBlend(QORTopOracle* iOracle, QORVUXJournalList* ioJournal, QORBody* const iWires[2],
                                QORBody* const iSkins[2], bool iOpposite, QORLaw* const iLaws[2], int iFacing) {
  QORBody *result = nullptr, *second = iWires[1];
  // Kept outside the guarded block, as are the result and the second wire, so that the lines can
  // be removed after an error, too.
  QORListPtrQORGeometry joined;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORTopBlend");
    const QORTopData data(iOracle->GetSoftwareConfiguration(), ioJournal);
    const bool rings = iWires[0]->GetDomain(1)->IsClosed() && iWires[1]->GetDomain(1)->IsClosed();
    // Open wires have fixed ends; the start can be moved on rings alone, and both must be closed
    // for it.
    if (rings) second = StartAcross(iWires[1], iWires[0], data);
    const std::unique_ptr<QORTopBlend> blend(QORVUXCheck(
        QORCreateTopBlend(iOracle->GetThreadContext()->GetFactory(), data, iWires[0], second, iSkins[0], iSkins[1])));
    // The operator counts its sides from 1, the arrays from 0: side 2 takes the law at index 1.
    // With iOpposite, side 1 gets -1 and side 2 keeps 1.
    for (int side : {1, 2}) {
      blend->SetContinuity(side, 0, 2);
      blend->SetOrientation(side, iOpposite && side == 1 ? -1 : 1);
      if (iLaws && iLaws[side - 1]) blend->SetTension(side, iLaws[side - 1]);
    }
    if (iFacing) blend->SetSupportOrientation(1, iFacing);
    joined = JoinNearestVertices({iWires[0], second});
    blend->SetCouplingCurves(joined);
    blend->Run();
    result = blend->GetResult();
  });
  for (QORGeometry* line : joined) iWires[0]->GetFactory()->Remove(line, 1);
  // StartAcross may have handed back the wire of the caller, which must survive; a turned copy
  // belongs to this function.
  if (second != iWires[1]) second->GetFactory()->Remove(second);
  if (error) QORVUXOutput::GetOut() << "QORTopBlend: " << error->GetShortMessage() << "\n";
  return error ? nullptr : result;
}

// Tries all patches in one operation and halves the list when that fails. With five patches of
// which the third does not fit, two go in, the other three fail and are split into one and two:
// the third is left out, the last two go in.
QORBody* QORAutoBaseReplaceFaces(QORBody* iBody, const std::vector<QORAutoBasePatch*>& ioPatches,
                                 const QORTopData& iData) {
  if (ioPatches.empty()) return iBody;
  QORReplaceFaces replacement(iBody->GetFactory(), iData, iBody);
  for (const QORAutoBasePatch* patch : ioPatches) replacement.Append(patch->faces, patch->skins);
  if (!QORTry([&] { replacement.Run(); }) && replacement.GetResult()) return replacement.GetResult();
  // The end of the recursion: a single patch that fails is marked for the caller, and the body
  // goes on unchanged.
  if (ioPatches.size() == 1) {
    ioPatches[0]->isLeftOut = true;
    return iBody;
  }
  const auto half = ioPatches.begin() + std::ptrdiff_t(ioPatches.size() / 2);
  // The second half must work on the outcome of the first, or the faces already replaced would be
  // lost. From two patches on neither half is empty, so the lists keep shrinking.
  QORBody* const first = QORAutoBaseReplaceFaces(iBody, {ioPatches.begin(), half}, iData);
  return QORAutoBaseReplaceFaces(first, {half, ioPatches.end()}, iData);
}

void Constructor::DeclareExpectations() {
  for (int side : {1, -1}) {
    QORAutoBaseTrack* const track = QORVUXCheck(GetLinearZone()->GetSideTrack(side));
    // The track needs a constructor before it can be expected. CreateRibbonBody later reads the
    // course of both tracks.
    QORVUXCheck(track->GetAsPolyLineExtractTrack())->CreateBasicConstructor();
    SetExpecting(track);
  }
  QORAutoBaseLinearZoneConstructor::DeclareExpectations();
}

namespace {

/// One side of the ribbon: the wire of its track, and the faces that this lies on.
struct Side {
  QORAutoBasePolyLineExtractTrack* track;
  QORAutoBaseGeoTrack* course = nullptr;
  // Both bodies are made for one try and removed at its end. They stay null when the try stops
  // before they are made.
  QORBody *wire = nullptr, *skin = nullptr;
};

/// The image of a vertex in the blend: an end of the edge that was made from it.
QORVertex* FindVertexImage(QORVertex* iVertex, QORVUXJournalList* iJournal, QORBody* iBlend) {
  QORMathPoint place;
  QORAutoBaseUtilities::GetVertexMathPoint(iVertex, place);
  QORListPtrQORCell vertices;
  iBlend->GetCells(0, vertices);
  QORListPtrQORGeometry images;
  iJournal->FindLasts(iVertex, images);
  for (QORCell* cell : vertices) {
    QORMathPoint point;
    QORAutoBaseUtilities::GetVertexMathPoint(cell->CastToVertex(), point);
    // Either proof will do: the journal names this vertex as an image, or it lies within the
    // resolution of the original place.
    if (images.Locate(cell) || point.DistanceTo(place) <= iVertex->GetFactory()->GetResolution())
      return cell->CastToVertex();
  }
  return nullptr;
}

/// The border of the blend between two of its vertices: the edges that lie on neither wire.
QORListPtrQORCell FindEnd(QORBody* iBlend, QORVertex* iFrom, QORVertex* iTo) {
  QORListPtrQORCell edges, found;
  iBlend->GetCells(1, edges);
  // Corners that were not found, or that coincide, give an empty list. An edge inside the blend
  // bounds two faces, one on its border a single face.
  for (QORCell* edge : edges)
    if (iFrom && iTo && iFrom != iTo && iFrom->Bounds(edge) && iTo->Bounds(edge) &&
        edge->GetNbBoundedCells(iBlend) == 1)
      found.Append(edge);
  return found;
}

}  // namespace

void Constructor::CreateRibbonBody(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal* ioJournal,
                                   Ribbon& oRibbon) {
  if (QORAUTOOPDEBUG::AreBlendZoneDisabled()) return;
  QORAutoOpConstructionContext* const own = QORVUXCheck(iContext->GetAsAutoOpConstructionContext());
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORPersistentCellFactory* const names = QORVUXCheck(GetOracle()->GetPersistentCellFactory());
  QORAutoBaseLinearZone* const zone = GetLinearZone();

  QORListPtrQORLaw laws[3];  // side +1, side -1, both
  zone->GetSetbackLaws(context, laws[0], 1);
  zone->GetSetbackLaws(context, laws[1], -1);
  zone->GetAuxiliaryLaws(context, laws[2]);
  // Below this level a zone has to use the blend defaults to be tried. Otherwise the loop is
  // skipped, but the laws are still removed at the end.
  const bool tries = zone->UseBlendDefaults() || QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP5);
  // The laws of side +1 set the number of tries; the other lists may be shorter. A body in oRibbon
  // ends the search.
  for (int k = 1; tries && k <= laws[0].Size() && !oRibbon.body; k++) {
    // A fresh journal for the try keeps images from a former, discarded blend out of the naming.
    const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(GetOracle()->GetSoftwareConfiguration()));
    Side sides[2];
    bool complete = true;
    for (int s : {0, 1}) {
      Side& side = sides[s];
      side.track = QORVUXCheck(zone->GetSideTrack(s ? -1 : 1)->GetAsPolyLineExtractTrack());
      side.course = side.track->GetGeoTrack();
      if (!side.course || side.course->IsDegenerated()) {
        AutoFilletTrace("Curve creation error A");
        complete = false;
        break;
      }
      side.skin = side.track->GetPolyLineSupport()->CreateFacesBody(context, side.track->GetSkin());
      if (QORBody* const wire = side.course->CreateExtractBody(context, side.course->GetPersistentBody())) {
        // The clone is recorded in the journal, which lets the cells of the track be followed into
        // the blend later. The extracted wire has then served its purpose.
        side.wire = QORAutoBaseUtilities(GetOracle(), context).CloneWithLyingOn(wire, journal);
        factory->Remove(wire);
      }
      // An open track needs persistent vertices at both ends, because the corners of the blend are
      // found through them. A closed one has no ends to look for.
      const bool ends = side.track->IsClosed() || (side.track->GetStartVertex()->GetPersistentVertex() &&
                                                   side.track->GetEndVertex()->GetPersistentVertex());
      if (!side.wire || !side.skin || !ends) {
        AutoFilletTrace("Curve creation error B");
        complete = false;
        break;
      }
    }

    QORBody* blend = nullptr;
    if (complete) {
      const auto lawAt = [&](const QORListPtrQORLaw& iLaws) { return k <= iLaws.Size() ? iLaws[k] : nullptr; };
      QORLaw* tensions[2] = {lawAt(laws[0]), lawAt(laws[1])};
      // The two laws go together: if one is missing, both sides take the auxiliary law. With three
      // laws for side +1 and two for side -1, the third try uses the third auxiliary law twice, or
      // no tension if there is none.
      if (!tensions[0] || !tensions[1]) tensions[0] = tensions[1] = lawAt(laws[2]);
      QORBody *const wires[2] = {sides[0].wire, sides[1].wire}, *const skins[2] = {sides[0].skin, sides[1].skin};
      blend = QORAutoBaseCreateBlend(GetOracle(), journal, wires, skins, true, tensions);
      if (!blend) AutoFilletTrace("Throw in TopBlend");
    }
    if (blend) {
      oRibbon.body = CreatePersistentBody(names, blend, false, journal);
      if (!own->ValidateBody(oRibbon.body, "BLEND")) {
        Trace("#t : ValidateBody KO");
        // The naming below still runs for an invalid body; the flag then keeps it from being
        // reported and has it removed.
        complete = false;
      }
      QORVertex* corners[2][2] = {};  // of side +1 and -1, at their start and end
      for (int s : {0, 1}) {
        QORListPtrQORPersistentCell cells;
        QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
        sides[s].course->GetCells(cells);
        sides[s].course->GetPersistentBody()->CreateCellsListRepresentationFromJournal(context, cells, oRibbon.body,
                                                                                       journal, &spy);
        for (int end : {-1, 1}) {
          QORPersistentVertex* const name = sides[s].track->GetGeoVertex(end)->GetPersistentVertex();
          QORVertex* const vertex =
              name ? name->GetVertexRepresentation(context, sides[s].course->GetPersistentBody()) : nullptr;
          QORVertex* const image = vertex ? FindVertexImage(vertex, journal, blend) : nullptr;
          // The second index is 0 for the start of the track and 1 for its end. A null image makes
          // FindEnd return nothing, which fails an open ribbon.
          corners[s][end > 0] = image;
          if (image) name->SetRepresentationInContainer(context, oRibbon.body, image, 1);
        }
      }
      // End +1 lies between the end of track +1 and the start of track -1.
      for (int end : {1, -1}) {
        if (!complete || sides[0].track->IsClosed()) break;
        // For end -1 the indexes swap: from corners[1][1], the end of track -1, to corners[0][0],
        // the start of track +1.
        const QORListPtrQORCell edges = FindEnd(blend, corners[end < 0][1], corners[end > 0][0]);
        if (edges.Size() != 1) {
          AutoFilletTrace("Couldn't find blend border edge", 1);
          complete = false;
          break;
        }
        QORPersistentEdge* const name =
            QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(names, edges[1]->CastToEdge());
        oRibbon.endEdges[end < 0].Append(name);
        // The direction is 1 if the edge leaves from the end of its track. Combined with the link
        // track, an edge running the other way, -1, in a link of orientation -1 gives 1.
        const int along = edges[1]->CastToEdge()->GetStartVertex() == corners[end < 0][1] ? 1 : -1;
        oRibbon.endOrientations[end < 0] = along * zone->GetEndLinkTrack(end)->GetOrientationInZone(zone);
      }
      // Reported after both ends were found, so that the journal of the caller does not hear of a
      // body that is thrown away.
      if (complete && ioJournal) zone->ReportCreationInJournal(context, ioJournal, journal, oRibbon.body, true);
      if (!complete) {
        // End +1 may have got its edge before end -1 failed, so both lists are emptied for the
        // next try.
        for (QORListPtrQORPersistentEdge& edges : oRibbon.endEdges) edges.RemoveAll();
        names->RemoveBody(oRibbon.body);
      }
    }
    for (const Side& side : sides)
      for (QORBody* body : {side.wire, side.skin})
        if (body) factory->Remove(body);
  }
  // The laws serve all tries and therefore go last. The lists may hold null entries.
  for (const QORListPtrQORLaw& list : laws)
    for (QORLaw* law : list)
      if (law) factory->Remove(law);
}
