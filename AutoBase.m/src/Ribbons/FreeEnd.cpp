// A ribbon that ends where nobody goes on lies on the faces beyond both its tracks: it is led on past them, and cut off
// there.
#include <algorithm>

#include "AutoBase/Context.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/SkinExtrapol.h"
#include "AutoBase/Support.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Operators/Measure.h"
#include "Operators/Split.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

using Constructor = QORAutoBaseLinearZoneConstructor;

/// The face across the border on which a track ends; null on a free border.
static QORFace* FindFaceBeyond(const QORAutoBasePolyLineExtractTrack& iTrack, const QORMathPoint& iEnd) {
  QORBody* const skin = iTrack.GetSkin()->GetBody();
  QORListPtrQOREdge borders;
  iTrack.GetPolyLineSupport()->ComputeBorderEdges(iTrack.GetSkin(), borders);
  QOREdge* nearest = nullptr;
  double least = QORMathInfinite;
  for (QOREdge* edge : borders) {
    QORCrvLimits limits;
    edge->GetLimits(limits);
    const std::unique_ptr<QORDistanceMin> way(
        QORCreateDistanceMin(skin->GetFactory(), nullptr, iEnd, QORVUXCheck(edge->GetCurve())));
    way->SetLimits(limits);
    if (way->GetDistance() < least) least = way->GetDistance(), nearest = edge;
  }
  QORListPtrQORFace faces, own;
  if (nearest) TopologicalBasic::GetBnddFaces(nearest, skin, faces);
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(nullptr, iTrack.GetPolyLineSupport()->GetFaces(),
                                                             iTrack.GetSkin(), own);
  for (QORFace* face : faces)
    if (!own.Locate(face)) return face;
  return nullptr;
}

bool Constructor::EndOnFacesBeyond(int iEnd, QORAutoBaseThreadContext* iContext, Ribbon& ioRibbon) {
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORListPtrQORPersistentEdge& ends = ioRibbon.endEdges[iEnd < 0];
  QORListPtrQORCell beyond;
  for (const int side : {1, -1}) {
    QORAutoBasePolyLineExtractTrack* const track = GetLinearZone()->GetSideTrack(side)->GetAsPolyLineExtractTrack();
    QORMathPoint end;
    if (!track || QORVUXCheck(track->GetGeoVertex(side * iEnd))->GetMathPoint(iContext, end) < 0) return false;
    if (QORFace* const face = FindFaceBeyond(*track, end)) beyond.AppendUnique(face);
  }
  if (!beyond.Size()) return true;  // the part ends there, too

  // These faces pass through both corners of the ribbon. Between them they lie no farther off than it is wide.
  double width = 0;
  for (QORPersistentEdge* edge : ends)
    width += QORVUXCheck(edge->GetEdgeRepresentation(iContext, ioRibbon.body))->GetLength();
  QORAutoBaseG2SkinExtrapol extrapol(GetOracle(), ioRibbon.body, ends, width);
  if (extrapol.Run() != S_OK) return false;
  QORPersistentBody* longer = extrapol.GetResult();

  QORListPtrQORCell outer;
  for (QORPersistentEdge* edge : ends) edge->GetRepresentationInContainer(iContext, longer, outer);
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORBody* const cutter = QORVUXCheck(QORAutoBaseUtilities(GetOracle(), iContext).CreateBodyFromCellPack(beyond));
  QORBody* cut = nullptr;
  QORTry([&] {
    const std::unique_ptr<QORHybSplit> split(
        QORCreateTopSplitShellWithKeepRemove(iContext->GetFactory(), QORTopData(configuration, journal),
                                             longer->GetBody(iContext), cutter, QORHybTangentExtrapolation));
    split->SetSelectedCells(outer, {});
    split->Run();
    cut = split->GetResult();
  });
  iContext->GetFactory()->Remove(cutter);
  if (!cut) return names->RemoveBody(longer), false;
  QORPersistentBody* const ended = QORVUXCheck(names->CreatePersistentBody(iContext, FreezeQORBody(cut)));
  QORTopJournalSpy spy(configuration);
  longer->CreateCellsRepresentationFromJournal(iContext, ended, journal, &spy);
  ended->CreateCellsFromQORBody(iContext, true, false, false);

  ends.RemoveAll();
  QORListPtrQORCell edges;
  cut->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORGeometry origins;
    journal->FindFirsts(edge, origins);
    if (edge->GetNbBoundedCells(cut) == 1 &&
        std::ranges::any_of(beyond, [&](QORCell* face) { return origins.Locate(face) > 0; }))
      ends.Append(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(names, edge->CastToEdge()));
  }
  QORListPtrQORPersistentCell offered;
  QORPersistentCell::GetPersistentCells(names, beyond, offered);
  GetLinearZone()->GetEndLinkTrack(iEnd)->SetFacesBeyond(offered);
  names->RemoveBody(longer);
  names->RemoveBody(ioRibbon.body);
  ioRibbon.body = ended;
  return ends.Size() > 0;
}
