// The cut itself: which pieces stay, which fall off at which end, and what their borders are.
#include "AutoBase/CutEngine.h"
#include "AutoBase/GeoTrackCreator.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Utilities.h"
#include "Base/AtEnd.h"
#include "Geometry/Factory.h"
#include "Operators/SplitSets.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseCutEngineConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoBaseCutRibbonConstructor, QORAutoBaseCutEngineConstructor);
QORVUXImplementMetaClass(QORAutoBaseRecursiveCutEngineConstructor, QORAutoBaseCutEngineConstructor);

using Constructor = QORAutoBaseCutEngineConstructor;
using Bag = QORAutoBaseGeoTrackBag;
using Declaration = QORAutoBaseGeoTrackDeclaration;
using Follow = QORAutoBaseGeoTrackFollowThroughJournalKnowledge;
using Set = QORAutoBaseSplitFaceSet;

void Constructor::DeclareExpectations() {
  // An end without a cutting element has nothing to wait for; its border is later followed from
  // the former one.
  for (int side : {-1, 1})
    if (QORAutoBaseCuttingElement* const init = GetCutEngine()->GetLinearZoneInit(side)) SetExpecting(init);
}

// ------------------------------------------------------------------ the cut

bool Constructor::Cut(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                      QORPersistentCellsJournal* ioJournal) {
  // Splits the body and sorts the pieces by their location. Success means that exactly one piece
  // stays and that its borders could be made; the engine then holds the piece and its tracks. What
  // falls off goes to the engine as the outside body.
  QORAutoBaseCutEngine& engine = *GetCutEngine();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORPersistentCellFactory& names = GetOracle()->PersistentCellFactory();
  QORPersistentBody* cutters[2] = {};  // at end +1 and -1
  for (int side : {1, -1}) {
    QORPersistentCell* second = nullptr;
    if (QORAutoBaseCuttingElement* const init = engine.GetLinearZoneInit(side))
      init->GetCuttingBody(cutters[side < 0], second);
  }
  QORBody* ends[2] = {};
  QORListPtrQORBody cutting;
  // The list holds no gaps, while the array keeps the ends apart: with a cutter at end -1 alone,
  // the list has one entry and ends[0] stays null.
  for (int i : {0, 1})
    if (cutters[i]) cutting.Append(ends[i] = QORVUXCheck(cutters[i]->GetBody(iContext)));

  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORListPtrQORAutoBaseSplitFaceSet sets, kept, outside;
  QORListPtrQOREdge edges;
  bool closed = QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()) && engine.HasSameNeighbourAtBothEnds();
  QORBody* const parts = QORAutoBaseSplitUtilities(GetOracle(), iContext)
                             .MultiIntersectAndDisconnect(journal, iBody, cutting, sets, edges, closed);
  // The sets belong to this method and are deleted on whichever way it is left. The lists of kept
  // and outside sets merely point to the same objects.
  const QORAtEnd clean([&] {
    for (Set* set : sets) delete set;
  });
  if (!parts) return false;
  bool done = false;
  // Holds the outcome of the split while bodies are made from its faces, and is removed at the
  // end.
  QORPersistentBody* all = QORVUXCheck(names.CreatePersistentBody(iContext, FreezeQORBody(parts)));
  all->Freeze();
  for (QOREdge* edge : edges) all->AddQOREdge(iContext, edge);
  for (Set* set : sets) {
    // Without cutters there is no inside or outside, so all pieces are kept. Otherwise -1 stays
    // and 1 falls off; a set with another location goes into neither list.
    if (!cutting.Size() || QORVUXCheck(set)->GetLocation() == -1)
      kept.Append(set);
    else if (set->GetLocation() == 1)
      outside.Append(set);
  }
  // None or several remaining pieces cannot serve as the one body of the engine, and the cut
  // counts as failed.
  if (kept.Size() == 1) {
    QORListPtrQORCell faces;
    QORPersistentBody* piece = QORVUXCheck(CreateBodyFromFaceSets(iContext, kept, faces));
    QORTopJournalSpy spy(configuration, &faces);
    iBody->CreateCellsRepresentationFromJournal(iContext, piece, journal, &spy);
    Bag tracks(GetOracle());
    done = CreateCutGeoTracks(iContext, *kept[1], journal, tracks, piece, iBody, ends[0], ends[1], false);
    // The engine takes over tracks and piece together. If the tracks fail, the piece is removed
    // and the engine keeps what it had.
    if (done) {
      engine.AddGeoTracksOf(tracks);
      engine.SetBody(piece);
    } else {
      names.RemoveBody(piece);
    }
  }
  if (outside.Size())
    engine.SetOutsideBody(CreateOutsideBody(iContext, outside, iBody, journal, ioJournal, ends[0], ends[1]));
  for (int side : {1, -1}) {
    QORAutoBaseCuttingElement* const init = engine.GetLinearZoneInit(side);
    QORListPtrQORPersistentCell cells;
    // The cutting element learns which cells now run along its cut. That needs the body and end
    // tracks that a successful cut has just put into the engine.
    if (!done || !init || !engine.GetEndGeoTrack(side)) continue;
    engine.GetEndGeoTrack(side)->GetCells(cells);
    init->SetCells(cells, engine.GetBody());
  }
  names.RemoveBody(all);
  return done;
}

QORPersistentBody* Constructor::CreateBodyFromFaceSets(QORAutoBaseThreadContext* iContext,
                                                       const QORListPtrQORAutoBaseSplitFaceSet& iSets,
                                                       QORListPtrQORCell& oFaces) {
  QORListPtrQORFace faces;
  QORRawCollint orientations;
  // The sets add to the same two lists, so that a face and its orientation share a position; the
  // copy into oFaces keeps this order.
  for (const Set* set : iSets) QORVUXCheck(set)->GetFaceList(faces, orientations);
  oFaces.RemoveAll();
  for (QORFace* face : faces) oFaces.Append(face);
  QORBody* const body = QORAutoBaseUtilities(GetOracle(), iContext).CreateBodyFromCellPack(oFaces, &orientations);
  // A pack that cannot be made into a body gives null, and both callers check for it.
  if (!body) return nullptr;
  QORPersistentBody* const result =
      QORVUXCheck(GetOracle()->PersistentCellFactory().CreatePersistentBody(iContext, FreezeQORBody(body)));
  result->Freeze();
  return result;
}

// ------------------------------------------------------------------ borders

bool Constructor::CreateCutGeoTracks(QORAutoBaseThreadContext* iContext, const Set& iSet, QORVUXJournalList* iJournal,
                                     Bag& ioBag, QORPersistentBody* iCut, QORPersistentBody* iSource, QORBody* iEndPlus,
                                     QORBody* iEndMinus, bool iReversed) {
  QORAutoBaseCutEngine& engine = *GetCutEngine();
  QORAutoBaseGeoTrackCreator creator(GetOracle(), iCut, iContext);
  QORListPtrQOREdge edges;
  QORListPtrQORCell own;
  iSet.GetEdgeList(edges);
  for (QOREdge* edge : edges) own.Append(edge);
  QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration(), &own);

  // The creator gets plain pointers to declarations and knowledges, so they are owned here and
  // must live until the tracks are made.
  std::unique_ptr<Declaration> declarations[4];  // by the keys of the bag
  std::vector<std::unique_ptr<QORAutoBaseGeoTrackKnowledge>> knowledges;
  // The borders along the ribbon exist before the cut; their new edges are found by following the
  // old ones through the journal.
  for (int key : {Bag::BorderPlus, Bag::BorderMinus})
    if (QORAutoBaseGeoTrack* const border = engine.GetGeoTrackToCut(key)) {
      declarations[key] = std::make_unique<Declaration>(&creator, 1, 2);
      knowledges.push_back(
          std::make_unique<Follow>(GetOracle(), declarations[key].get(), &spy, iJournal, iSource, border));
    }
  // A piece that falls off lies on the other side of the cutter, so its end tracks run the other
  // way.
  const int sense = iReversed ? -1 : 1;
  for (int key : {Bag::EndPlus, Bag::EndMinus}) {
    QORBody* const cutter = key == Bag::EndPlus ? iEndPlus : iEndMinus;
    // A cutter makes a new end, and no former track is looked up for it. Where nothing cuts, the
    // former end is followed like a border. With neither, this end gets no track.
    QORAutoBaseGeoTrack* const former = cutter ? nullptr : engine.GetGeoTrackToCut(key);
    if (!cutter && !former) continue;
    declarations[key] = std::make_unique<Declaration>(&creator, sense, 0);
    Declaration* const end = declarations[key].get();
    if (former) {  // the edges along a cut are those between the borders: the creator finds them
      QORListPtrQORPersistentCell cells;
      former->GetCells(cells);
      iSource->CreateCellsListRepresentationFromJournal(iContext, cells, iCut, iJournal, &spy);
      knowledges.push_back(std::make_unique<Follow>(GetOracle(), end, &spy, iJournal, iSource, former));
    }
    // For an outside piece the ends change places. The one that fell off at end -1 has its cut at
    // EndPlus, and with a sense of -1 the element of end -1 is asked for.
    const QORAutoBaseCuttingElement* const init = engine.GetLinearZoneInit(key == Bag::EndPlus ? sense : -sense);
    if (init && init->GetCells().Size()) end->SetSupport(init->GetCells(), init->GetCutBody(), true, false);
  }
  // Round the border: each one follows the other.
  const int round[] = {Bag::EndMinus, Bag::BorderPlus, Bag::EndPlus, Bag::BorderMinus, Bag::EndMinus};
  // The first key is repeated at the end of the list to close the circle: the four steps link
  // EndMinus to BorderPlus, this to EndPlus, this to BorderMinus, and this back to EndMinus. A
  // missing track leaves out both links that touch it.
  for (int i = 0; i < 4; i++)
    if (declarations[round[i]] && declarations[round[i + 1]])
      declarations[round[i]]->LinkTo(declarations[round[i + 1]].get());

  for (const auto& declaration : declarations)
    if (declaration) creator.AddDeclaration(declaration.get());
  for (const auto& knowledge : knowledges) creator.AddKnowledge(knowledge.get());
  // On failure the bag is left as it was, since tracks are added after this point.
  if (!creator.CreateGeoTracks()) return false;
  for (int key = 0; key < 4; key++)
    if (declarations[key]) ioBag.AddGeoTrack(declarations[key]->GetGeoTrack(), key);
  return true;
}

QORPersistentBody* Constructor::CreateOutsideBody(QORAutoBaseThreadContext* iContext,
                                                  const QORListPtrQORAutoBaseSplitFaceSet& iSets,
                                                  QORPersistentBody* iSource, QORVUXJournalList* iCutJournal,
                                                  QORPersistentCellsJournal* ioJournal, QORBody* iEndPlus,
                                                  QORBody* iEndMinus) {
  QORVUXCheck(ioJournal);
  QORPersistentCellFactory& names = GetOracle()->PersistentCellFactory();
  QORListPtrQORCell all;
  QORPersistentBody* body = QORVUXCheck(CreateBodyFromFaceSets(iContext, iSets, all));
  // The faces need their persistent cells first, as the loop below and the shells look these up by
  // face.
  body->CreateCellsFromQORBody(iContext, true, false, false);
  for (QORCell* face : all) {
    QORListPtrQORCell parents;
    QORListPtrQORPersistentCell former;
    QORTopJournalSpy(GetOracle()->GetSoftwareConfiguration())
        .SpyCellParents(face, iCutJournal, parents, iSource->GetBody(iContext));
    // A face is reported as modified if it comes from exactly one parent with exactly one name.
    // With several, it would be open which one it continues.
    if (parents.Size() == 1) QORPersistentCell::GetPersistentCellListFromQORCell(&names, parents[1], former);
    QORPersistentCell* const name = QORPersistentCell::GetUniquePersistentCellFromQORCell(&names, face);
    if (former.Size() == 1 && former[1] != name) ioJournal->ReportModification(former[1], name);
  }

  struct Piece {
    QORPersistentShell* shell = nullptr;
    // Owned here until all pieces are done, then handed to the engine.
    std::unique_ptr<Bag> tracks;
  } pieces[2];  // at end +1 and -1
  QORBody* const ends[2] = {iEndPlus, iEndMinus};
  bool complete = true;
  for (int i = 1; i <= iSets.Size() && complete; i++) {
    bool touched[2];
    for (int end : {0, 1}) {
      touched[end] = ends[end] && iSets[i]->IsIntersectedBy(ends[end], iCutJournal);
      // An end can take one piece. If two sets both touch the cutter of end +1, the second finds
      // pieces[0].shell already filled, and the whole outside body is given up.
      complete = complete && !(touched[end] && pieces[end].shell);
    }
    if (!complete) break;
    auto tracks = std::make_unique<Bag>(GetOracle());
    // The cutters are passed crosswise: a piece cut off at end +1 begins there, so this cutter
    // becomes its EndMinus. The last argument turns the sense to match.
    complete = CreateCutGeoTracks(iContext, *iSets[i], iCutJournal, *tracks, body, iSource,
                                  touched[1] ? iEndMinus : nullptr, touched[0] ? iEndPlus : nullptr, true);
    QORListPtrQORFace faces;
    QORRawCollint orientations;
    QORListPtrQORPersistentCell cells;
    iSets[i]->GetFaceList(faces, orientations);
    for (QORFace* face : faces) cells.Append(QORPersistentCell::GetUniquePersistentCellFromQORCell(&names, face));
    QORPersistentShell* const shell = names.CreatePersistentShell(cells, orientations);
    // A piece that touches both cutters serves both ends: they share the shell, but have bags of
    // their own.
    for (int end : {0, 1}) {
      if (!touched[end]) continue;
      pieces[end].shell = shell;
      pieces[end].tracks = std::make_unique<Bag>(GetOracle());
      tracks->AppendTo(*pieces[end].tracks);
    }
  }
  // The body is removed as a whole, and the engine has not been given a shell or tracks for either
  // end yet.
  if (!complete) {
    QORListPtrQORTopRibObject traced;
    traced.Append(GetCutEngine());
    Trace("#t : Error occured while trying to create outside body (#o)", &traced);
    names.RemoveBody(body);
    return nullptr;
  }
  // Index 0 stands for end +1 and index 1 for end -1. An end with a cutter but no piece gets a
  // null shell and no tracks.
  for (int end : {0, 1})
    if (ends[end]) GetCutEngine()->SetOutside(end ? -1 : 1, pieces[end].shell, std::move(pieces[end].tracks));
  return body;
}

// ------------------------------------------------------------------ ribbons, and what was cut before

void QORAutoBaseCutRibbonConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                               QORPersistentCellsJournal* ioJournal) {
  QORVUXCheck(ioJournal);
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORAutoBaseRibbon* const ribbon = QORVUXCheck(_cutRibbon)->GetRibbon();
  // First the ribbon is built without cutting elements at its ends and then cut like any other
  // body.
  ribbon->Reset();
  if (ribbon->CheckValidity(context, ioJournal) && ribbon->GetBody() && Cut(context, ribbon->GetBody(), ioJournal))
    return SetBuilt();

  // The second way starts afresh: the cutting elements are given to the ribbon itself, which has
  // to end there when it is built again. This must happen between the reset and the check that
  // builds it.
  ribbon->Reset();
  for (int side : {1, -1})
    if (QORAutoBaseCuttingElement* const init = _cutRibbon->GetLinearZoneInit(side)) ribbon->SetEndInit(side, init);
  if (!ribbon->CheckValidity(context, ioJournal)) return SetFailure();
  _cutRibbon->AddGeoTracksOf(ribbon->GetGeoTracks());
  // The body passes from the ribbon to the engine, and the tracks have been copied over before. A
  // valid ribbon without a body still counts as a failure.
  QORPersistentBody* const body = ribbon->TakeBody();
  if (!body) return SetFailure();
  _cutRibbon->SetBody(body);
  SetBuilt();
}

void QORAutoBaseRecursiveCutEngineConstructor::DeclareExpectations() {
  QORAutoBaseCutEngine* const parent = QORVUXCheck(_recursive)->GetParent();
  // The body of the parent is what gets cut here, so the parent needs a constructor and must be
  // built first. The cutting elements are added by the base class.
  parent->CreateConstructor();
  SetExpecting(parent);
  QORAutoBaseCutEngineConstructor::DeclareExpectations();
}

void QORAutoBaseRecursiveCutEngineConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                        QORPersistentCellsJournal* ioJournal) {
  QORVUXCheck(ioJournal);
  QORPersistentBody* const body = QORVUXCheck(_recursive)->GetParent()->GetBody();
  // A parent that ended without a body fails this engine, too, instead of stopping the
  // construction with an error.
  if (body && Cut(iContext->GetThreadContext(), body, ioJournal))
    SetBuilt();
  else
    SetFailure();
}
