// Names given by hand, and bodies made of parts of others.
#include <gtest/gtest.h>

#include "Base/Stream.h"
#include "Persistence/PersistentBody.h"
#include "Persistence/PersistentBodyTools.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalTools.h"

namespace {

// The ground on which the tests of names stand. The members depend on their order: the thread
// context takes the factory, so the factory is built before it and destroyed after it. Tests ask
// for cells by a point that lies on them, never by number in the body, so they do not depend on
// how a body counts its cells.
struct Names {
  QORGeoFactory factory;
  QORAutoBaseThreadContext thread{&factory};
  QORPersistentCellFactory names{nullptr};
  // The flags choose which kinds of cells get names. Faces alone are the default, so a test that
  // needs names of edges or vertices has to ask for them, and edges are nameless elsewhere.
  QORPersistentBody* Named(QORBody* iBody, bool iFaces = true, bool iEdges = false, bool iVertices = false) {
    return names.CreatePersistentBodyHelper(&thread, iBody, 1, iFaces, iEdges, iVertices);
  }
  // The body serves only to find the face at the point; the name is then asked of the factory of
  // names. Two bodies that share a face therefore give the same name for it.
  QORPersistentFace* At(QORPersistentBody* iBody, const QORMathPoint& iPoint) {
    return QORPersistentFace::GetUniquePersistentFaceFromQORFace(&names, Shapes::FaceAt(iBody->GetBody(), iPoint),
                                                                 false);
  }
};

// Appends the entries in the order given; without entries the list is empty. The list type is
// named by the caller, so pointers to faces can also go into a list of cells or geometry.
template <class List, class... Entries>
List ListOf(Entries*... iEntries) {
  List list;
  (list.Append(iEntries), ...);
  return list;
}

// Counts the faces that have a name in this body, not those of its geometry: a body of two faces
// counts 0 as long as neither is named in it.
int CountFaces(QORPersistentBody* iBody) {
  QORListPtrQORPersistentFace faces;
  iBody->GetAllFaces(faces);
  return faces.Size();
}

}  // namespace

TEST(PersistentBody, ShowsOnlyTheNamesThatItWasGiven) {
  Names run;
  QORPersistentBody* box = run.Named(Shapes::Box(&run.factory, 10, 10, 10));
  QORPersistentFace* floor = run.At(box, {5, 5, 0});
  QORBody* extract =
      box->CreateExtractBody(&run.thread, ListOf<QORListPtrQORPersistentCell>(floor, run.At(box, {5, 5, 10})));
  ASSERT_TRUE(extract);
  EXPECT_EQ(extract->GetNbDomains(), 2) << "floor and top do not touch";
  extract->Freeze();
  // Unlike the helper behind Named, this call gives no names. The two faces are there, but the
  // count starts at 0.
  QORPersistentBody* part = run.names.CreatePersistentBody(&run.thread, extract);
  EXPECT_EQ(CountFaces(part), 0);
  EXPECT_FALSE(part->DoAllQORFacesHaveAnAttachedPersistentFace(&run.thread));
  box->CopyCellsListRepresentation(&run.thread, part, ListOf<QORListPtrQORPersistentCell>(floor));
  EXPECT_EQ(CountFaces(part), 1);
  EXPECT_TRUE(part->IsPersistentInside(floor));
  // An empty list stands for all cells. The count goes from 1 to 2, not to 6: of the six faces
  // named in the box only floor and top are in this part.
  box->CopyCellsListRepresentation(&run.thread, part, {});
  EXPECT_EQ(CountFaces(part), 2);
  // What has a name elsewhere brings it along.
  QORPersistentBody* again = run.Named(extract);
  EXPECT_TRUE(again->IsPersistentInside(floor));
  EXPECT_EQ(run.names.CreatePersistentSkin(&run.thread, extract), nullptr) << "two shells";
}

TEST(PersistentBody, NamesGoOnThroughAJournalAsFarAsTheSpyLetsThem) {
  // A copy of a box: every cell modified, the top created anew.
  for (bool modifyOnly : {false, true}) {
    // Each round starts with new names, so that nothing named in the first can help the second.
    Names run;
    QORPersistentBody* box = run.Named(Shapes::Box(&run.factory, 10, 10, 10));
    QORFace* top = Shapes::FaceAt(box->GetBody(), {5, 5, 10});
    QORBody* copy = Shapes::Copy(&run.factory, box->GetBody());
    QORListPtrQORCell from, to;
    box->GetAllQORCells(&run.thread, from, 2);
    copy->GetCells(2, to);
    QORVUXJournalList journal;
    // These lists count from 1. Faces are paired by their place in both lists, which relies on the
    // copy holding its cells in the order of the original.
    for (int i = 1; i <= from.Size(); i++)
      journal.Report(from[i] == top ? QORVUXJournal::Creation : QORVUXJournal::Modification,
                     ListOf<QORListPtrQORGeometry>(from[i]), ListOf<QORListPtrQORGeometry>(to[i]));
    QORPersistentBody* target = run.names.CreatePersistentBody(&run.thread, copy);
    QORTopJournalSpy spy(nullptr);
    spy.SetFollowOnlyUsingModifyOrders(modifyOnly);
    box->CreateCellsRepresentationFromJournal(&run.thread, target, &journal, &spy);
    // The top is reported as a creation. A spy that follows modifications only drops its name and
    // leaves 5 of 6; otherwise all 6 go on.
    EXPECT_EQ(CountFaces(target), modifyOnly ? 5 : 6);
    EXPECT_EQ(target->IsPersistentInside(run.At(box, {5, 5, 10})), !modifyOnly);
    EXPECT_TRUE(target->IsPersistentInside(run.At(box, {5, 0, 5})));
  }
}

TEST(PersistentBody, MergingTakesSharedBordersFromTheTarget) {
  // Two sheets that touch along x = 10, each with an edge of its own there; the edges have one name.
  Names run;
  QORPersistentBody* left = run.Named(Shapes::Sheet(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  QORPersistentBody* right = run.Named(Shapes::Sheet(&run.factory, {10, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  QORBody* work = run.factory.CreateBody();
  // The target starts empty and its body stays unfrozen, since both merges add cells to it.
  QORPersistentBody* target = run.names.CreatePersistentBody(&run.thread, work);
  ASSERT_TRUE(left->MergeBodyInto(&run.thread, target));
  EXPECT_TRUE(work->Contains(Shapes::FaceAt(left->GetBody(), {5, 5, 0}))) << "the very cells";
  QOREdge* seam = Shapes::EdgeAt(left->GetBody(), {10, 5, 0});
  QOREdge* twin = Shapes::EdgeAt(right->GetBody(), {10, 5, 0});
  // The sheets were named by faces only, so the seam has no name until now. It gets one in the
  // target, and the next line makes the same name stand for the twin in the right sheet. Both must
  // happen before the second merge, which recognises by this name that the two edges are one.
  QORPersistentCell* name = target->AddQOREdge(&run.thread, seam);
  name->SetRepresentationInContainer(&run.thread, right, twin, 1);

  QORVUXJournalList journal;
  ASSERT_TRUE(right->MergeBodyInto(&run.thread, target, &journal));
  // 4 + 4 edges less one, 4 + 4 vertices less two, and the seam between both faces.
  int vertices, edges, faces, volumes;
  work->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(edges, 7);
  EXPECT_EQ(vertices, 6);
  EXPECT_EQ(seam->GetNbUses(work), 2);
  EXPECT_NEAR(Measures::Area(work), 200, 1e-9);
  EXPECT_TRUE(Measures::IsValid(work));
  EXPECT_EQ(CountFaces(target), 2);
  // The border of this face now runs along the seam instead of the twin, but the face still goes
  // by the name that it had in the right sheet.
  EXPECT_TRUE(target->IsPersistentInside(run.At(right, {15, 5, 0})));
  EXPECT_EQ(twin->GetNbUses(right->GetBody()), 1) << "the merged body itself is as it was";
  EXPECT_NEAR(Measures::Area(right->GetBody()), 100, 1e-9);

  target->Freeze();
  EXPECT_FALSE(left->MergeBodyInto(&run.thread, target)) << "nothing can be added any more";
}

TEST(PersistentBody, ChangesInPlaceAreFollowed) {
  Names run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORFace* top = Shapes::FaceAt(box, {5, 5, 10});
  QORFace* side = Shapes::FaceAt(box, {5, 0, 5});
  // The skin is built from the box's own faces, not from copies, and is not frozen, because its
  // shell is changed below.
  QORBody* work = CreateBodyMonoShellMultiFace(ListOf<QORListPtrQORFace>(top, side), {}, &run.factory);
  QORPersistentBody* skin = run.Named(work);
  // Both names are fetched before the change: afterwards the body has no face at the top by which
  // its name could be found.
  QORPersistentFace* topName = run.At(skin, {5, 5, 10});
  QORPersistentFace* sideName = run.At(skin, {5, 0, 5});
  // The top goes, the side is exchanged for a copy of itself.
  QORFace* copy = Shapes::FaceAt(Shapes::Copy(&run.factory, side), {5, 0, 5});
  QORVUXJournalList journal;
  QORShell* shell = skin->GetAsPersistentSkin()->GetShell();
  // The shell itself writes the loss of the top into the journal. The side is removed without the
  // journal, as it is not lost but exchanged; that is reported by hand below as a modification, so
  // that its name can pass to the copy.
  shell->RemoveFace(top, &journal);
  shell->RemoveFace(side);
  shell->AddCell(copy);
  work->Complete();
  journal.Report(QORVUXJournal::Modification, ListOf<QORListPtrQORGeometry>(side), ListOf<QORListPtrQORGeometry>(copy));
  skin->UpdateViewWithJournal(&run.thread, &journal, nullptr);
  EXPECT_FALSE(skin->IsPersistentInside(topName));
  QORListPtrQORFace faces;
  // The name now stands for the copy alone; the former side does not stay beside it.
  sideName->GetFaceRepresentationInContainer(&run.thread, skin, faces);
  ASSERT_EQ(faces.Size(), 1);
  EXPECT_EQ(faces[1], copy);
}

TEST(PersistentBody, TurnedAndCopiedBodiesKeepTheirNames) {
  Names run;
  QORPersistentBody* plate = run.Named(Shapes::Rectangle(&run.factory, 10, 10), true, true);
  QORFace* face = Shapes::FaceAt(plate->GetBody(), {5, 5, 0});
  QORPersistentFace* name = run.At(plate, {5, 5, 0});
  // The turned body uses the same face as the plate. Only the orientation of the face in its shell
  // differs, so both shells can be asked about one and the same cell.
  QORPersistentBody* turned = plate->Invert(&run.thread, nullptr);
  short before = 0, after = 0;
  plate->GetAsPersistentSkin()->GetShell()->GetOrientation(face, before);
  turned->GetAsPersistentSkin()->GetShell()->GetOrientation(face, after);
  EXPECT_EQ(after, -before);
  EXPECT_TRUE(turned->IsPersistentInside(name));

  QORVUXJournalList journal;
  // Here the cells are new, unlike in the turned body, and only the names are shared.
  QORPersistentBody* copy = plate->SmartDuplicate(&run.thread, &journal);
  EXPECT_TRUE(JournalIsComplete({plate->GetBody()}, copy->GetBody(), &journal));
  EXPECT_FALSE(copy->GetBody()->Contains(face));
  EXPECT_TRUE(copy->IsPersistentInside(name));
  QORListPtrQORPersistentEdge edges, copied;
  plate->GetAllEdges(edges);
  copy->GetAllEdges(copied);
  EXPECT_EQ(edges.Size(), 4);
  // The lists hold names, not edges, so they can agree although the edges themselves were copied.
  // The plate was named with its edges for this comparison.
  EXPECT_TRUE(AreSameLists(edges, copied));
}

TEST(PersistentBody, FatVerticesArePutWhereTheirEdgesMeet) {
  Names run;
  QORPersistentBody* square = run.Named(Shapes::SquareWithFatVertex(&run.factory));
  // The border measures 39.96 instead of 40: the edges stop short of one corner, and the vertex
  // there bridges the gap by a tolerance above 0.02. After the repair the edges reach the corner
  // and the tolerance can fall below 1e-5.
  EXPECT_GT(square->GetBody()->GetTolerance(), 0.02);
  const auto shells = ListOf<QORListPtrQORPersistentShell>(square->CreatePersistentShell(&run.thread));
  QORPersistentBody* repaired = square->CreateFatVertexFreeBody(&run.thread, shells);
  ASSERT_NE(repaired, square);
  EXPECT_LT(repaired->GetBody()->GetTolerance(), 1e-5);
  EXPECT_TRUE(Measures::IsValid(repaired->GetBody()));
  EXPECT_NEAR(Measures::Length(repaired->GetBody()), 40, 1e-6) << "the border reaches the corner again";
  EXPECT_TRUE(repaired->IsPersistentInside(run.At(square, {5, 5, 0})));
  EXPECT_NEAR(Measures::Length(square->GetBody()), 39.96, 1e-6) << "the former body is as it was";
  const auto good = ListOf<QORListPtrQORPersistentShell>(repaired->CreatePersistentShell(&run.thread));
  // With nothing to repair the same body comes back, not a copy. A caller can tell by the pointer
  // whether anything was changed.
  EXPECT_EQ(repaired->CreateFatVertexFreeBody(&run.thread, good), repaired) << "nothing to repair";
}

TEST(PersistentBody, SmoothSkinsEndAtSharpEdges) {
  // A bent sheet: top and bottom run round the bend; the four narrow sides are apart.
  Names run;
  QORPersistentBody* sheet = run.Named(Shapes::BentSheet(&run.factory));
  QORListPtrQORPersistentShell skins;
  sheet->CreateSmoothSkins(&run.thread, skins);
  int faces = 0;
  for (QORPersistentShell* skin : skins) {
    QORListPtrQORPersistentFace list;
    skin->GetPersistentFaces(list);
    faces += list.Size();
  }
  // Sharp edges divide the faces of the sheet among the skins. A face left out or listed twice
  // would throw the sum off.
  EXPECT_EQ(faces, CountFaces(sheet));
  QORPersistentFace* flat = run.At(sheet, {10, 10, 0});
  // The list is used again, so it is emptied first; the size below is then that of the second call
  // alone.
  skins.RemoveAll();
  const auto filter = ListOf<QORListPtrQORPersistentFace>(flat);
  // With a filter only the skin that holds the given face is made, but it is made whole: one face
  // is asked for and three come back.
  sheet->CreateSmoothSkins(&run.thread, skins, &filter);
  ASSERT_EQ(skins.Size(), 1);
  EXPECT_TRUE(skins[1]->IsInside(flat));
  QORListPtrQORPersistentFace list;
  skins[1]->GetPersistentFaces(list);
  EXPECT_EQ(list.Size(), 3) << "flat, bend, upright";
}

TEST(PersistentCellsJournal, TellsWhatTheFirstBodyBecame) {
  // A part is a copy of a box whose top was made from the old top and side.
  Names run;
  QORPersistentBody* box = run.Named(Shapes::Box(&run.factory, 10, 10, 10));
  // The second box lies exactly where the first one does, so one point finds a face in either. Its
  // faces are new cells with names of their own, and only the journal ties them to those of the
  // first.
  QORPersistentBody* other = run.Named(Shapes::Box(&run.factory, 10, 10, 10));
  QORPersistentCellsJournal created(&run.names, nullptr, &run.thread);
  // These points are the middles of the four sides and the floor. The top is missing here because
  // it is reported below as created, from two parents.
  for (const QORMathPoint& place : {QORMathPoint(5, 0, 5), QORMathPoint(5, 10, 5), QORMathPoint(0, 5, 5),
                                    QORMathPoint(10, 5, 5), QORMathPoint(5, 5, 0)})
    created.ReportModification(run.At(box, place), run.At(other, place));
  // The side at y = 0 is told of twice: it was modified itself and is also a parent of the new
  // top.
  created.ReportCreation(run.At(other, {5, 5, 10}),
                         ListOf<QORListPtrQORPersistentCell>(run.At(box, {5, 5, 10}), run.At(box, {5, 0, 5})));
  QORListPtrQORPersistentCell all;
  created.GetAllCreatedCells(all);
  // The five modified faces are not among the created cells.
  ASSERT_EQ(all.Size(), 1);
  EXPECT_EQ(all[1], run.At(other, {5, 5, 10}));

  QORVUXJournalList complete, faces;
  // With all three flags off the journal accounts for the whole second body, down to edges that
  // were never named. With all three on, only the five modifications of faces are left and the
  // creation of the top is not told.
  created.FillVUXJournal(&complete, box, other, false, false, false);
  EXPECT_TRUE(JournalIsComplete({box->GetBody()}, other->GetBody(), &complete)) << "also the edges that have no name";
  created.FillVUXJournal(&faces, box, other, true, true, true);
  EXPECT_EQ(faces.GetNbItems(), 5) << "what was modified, nothing else";
}

TEST(PersistentUtilities, PathsHaveEndsUnlessTheyAreClosed) {
  QORGeoFactory factory;
  QORBody* body = Shapes::Polyline(&factory, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
  auto edge = [&](double x) { return Shapes::EdgeAt(body, {x, 0, 0}); };
  QORVertex *start = nullptr, *end = nullptr;
  QORRawCollint directions;
  // Each edge is run against its own direction, so the path starts at x = 3 and ends at x = 0. The
  // edges are handed over out of order, middle, last, first, which must not matter.
  for (int i = 0; i < 3; i++) directions.Append(-1);
  QORListPtrQOREdge ends;
  ASSERT_TRUE(QORPersistentUtilities::FindPseudoWireExtremities(
      ListOf<QORListPtrQOREdge>(edge(1.5), edge(2.5), edge(0.5)), directions, start, end, &ends));
  EXPECT_EQ(start, Shapes::VertexAt(body, {3, 0, 0})) << "run backwards";
  EXPECT_EQ(end, Shapes::VertexAt(body, {0, 0, 0}));
  EXPECT_EQ(ends.Size(), 2);
  // The edge from 1 to 2 is missing, so the other two have no vertex in common.
  EXPECT_FALSE(QORPersistentUtilities::FindPseudoWireExtremities(ListOf<QORListPtrQOREdge>(edge(0.5), edge(2.5)), {},
                                                                 start, end))
      << "two paths";
  QORBody* square = Shapes::Rectangle(&factory, 1, 1);
  QORListPtrQOREdge round;
  QORkyvBodyUtil::GetAllEdges(square, round);
  // A closed path is a success, too: the result is true and only the null ends tell that it is
  // closed. Both pointers still hold vertices of the polyline, so the call has to reset them.
  ASSERT_TRUE(QORPersistentUtilities::FindPseudoWireExtremities(round, {}, start, end));
  EXPECT_TRUE(!start && !end);
}

TEST(PersistentUtilities, FacesAreTakenOutOfASolid) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* open = QORPersistentUtilities(&factory, nullptr)
                      .RemoveFaces(box, ListOf<QORListPtrQORFace>(Shapes::FaceAt(box, {5, 5, 10})));
  ASSERT_TRUE(open);
  // Five of the six faces are left, each 10 by 10. They still hang together by their edges, hence
  // one domain.
  EXPECT_NEAR(Measures::Area(open), 500, 1e-9);
  EXPECT_EQ(open->GetNbDomains(), 1);
  int low, high;
  // The lowest and highest dimension over all bodies in the list: 2 for the opened skin, 3 for the
  // box.
  QORkyvBodyUtil::GetBodyDimensions(ListOf<QORListPtrQORBody>(box, open), low, high);
  EXPECT_EQ(low, 2);
  EXPECT_EQ(high, 3);
}

TEST(BodyTools, OneBodyForEachDomain) {
  Names run;
  QORListValQORMathPoint points;
  for (int i = 0; i < 3; i++) points.Append(QORMathPoint(i, 0, 0));
  QORBody* three = FreezeQORBody(QORkyvBodyUtil::CreateVerticesBody(&run.factory, points));
  QORPersistentBody* named = run.Named(three, false, false, true);
  QORListPtrQORPersistentBody parts;
  QORkyvBodyUtil::ExplodePersistentBodyPerDomain(named, parts);
  ASSERT_EQ(parts.Size(), 3);
  QORListPtrQORPersistentVertex all;
  named->GetAllVertices(all);
  for (int i = 1; i <= 3; i++) {
    // Parts come in the order of the named vertices, so the i-th name has to be found in the i-th
    // part. Lists count from 1 and the points from 0, hence x = i - 1 below.
    QORVertex* vertex = all[i]->GetVertexRepresentation(&run.thread, parts[i]);
    ASSERT_TRUE(vertex);
    EXPECT_EQ(vertex, Shapes::VertexAt(three, {i - 1., 0, 0})) << "the very cell";
  }
  QORListPtrQORPersistentBody one;
  // A body of one domain is not split again: it comes back itself.
  QORkyvBodyUtil::GetAllDomainPersistentBodies(parts[2], one);
  ASSERT_EQ(one.Size(), 1);
  EXPECT_EQ(one[1], parts[2]);
}

TEST(BodyTools, CopiesAndStreams) {
  QORGeoFactory factory, other;
  QORBody* box = Shapes::Box(&factory, 1, 2, 3);
  QORVUXJournalList journal;
  QORBody* plain = QORkyvBodyUtil::CallBodyDatumiser(&factory, nullptr, box, nullptr, &journal);
  EXPECT_NEAR(Measures::Volume(plain), 6, 1e-9);
  EXPECT_TRUE(JournalIsComplete({box}, plain, &journal));
  EXPECT_EQ(QORkyvBodyUtil::CreateDuplicatedBody(box, &other)->GetFactory(), &other);

  QORMathStream written;
  QORListPtrQORCell faces, read;
  box->GetCells(2, faces);
  // A null entry must keep its place, so the list that is read back has the six faces and then the
  // null.
  faces.Append(static_cast<QORCell*>(nullptr));
  // Three different things go into one stream, one after the other. They must be read in the order
  // in which they were written: cells, body, journal.
  QORkyvBodyUtil::StreamCellList(written, faces);
  QORkyvBodyUtil::StreamBody(written, box);
  QORkyvBodyUtil::StreamJournal(written, &factory, &journal);
  QORMathStream stream{QORMathStreamBuffer(written.GetFields())};
  QORkyvBodyUtil::UnStreamCellList(stream, &factory, read);
  // The entries are compared as pointers. Reading with the same factory finds the cells that are
  // there already and makes no new ones; the same holds for the body below.
  EXPECT_EQ(read, faces);
  QORBody* body = nullptr;
  QORkyvBodyUtil::UnStreamBody(stream, &factory, body);
  EXPECT_EQ(body, box);
  // The journal is made by the reading call and belongs to the caller, who deletes it at the end.
  QORVUXJournalList* back = nullptr;
  QORkyvBodyUtil::UnStreamJournal(stream, &factory, back);
  ASSERT_TRUE(back);
  EXPECT_TRUE(JournalIsComplete({box}, plain, back));
  delete back;
}
