// Names that follow their cells through operators.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Offset.h"
#include "Operators/Split.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/JournalTools.h"

namespace {

// Checks that names given to the cells of a body still lead to the right cells after booleans,
// fillets, offsets, splits and sewing, and back from a result to its origins. Most tests name
// their input bodies with NamedRun::Name, run operators through NamedRun::Result, which hands the
// named inputs to the infrastructure and gets a named body back, and then go from a point to a
// name with NameOfFace or from a name to its cells with Area. Others supply a journal written by
// hand, or an operator that reports too little. Expected areas are worked out from the dimensions
// of the shapes.
constexpr double kPi = 3.14159265358979323846;

/// A factory with names, and operators run on them one after the other.
struct NamedRun {
  // Declared first and so destroyed last, since the members below work on it.
  QORGeoFactory factory;
  QORPersistentCellInfra infra{&factory, nullptr};
  QORVUXJournalList journal;  // of all runs
  // Points to the journal above, which therefore has to be declared before it.
  QORTopData data{nullptr, &journal};
  // Keeps the operators until the test ends, and releases them before the infrastructure and the
  // factory.
  std::vector<std::unique_ptr<QORTopOperator>> operations;

  QORPersistentBody* Name(QORBody* iBody) { return infra.CreatePersistentBodyWithNoInfo(iBody); }

  // Takes ownership of the operator. The named inputs have to be those whose kernel bodies the
  // operator was made with. A failed run is noted by the expectation and may leave the result
  // null, so callers assert the result before using it.
  QORPersistentBody* Result(QORTopOperator* iOperation, const std::vector<QORPersistentBody*>& iInputs) {
    operations.emplace_back(iOperation);
    QORListPtrQORPersistentBody inputs;
    for (QORPersistentBody* input : iInputs) inputs.Append(input);
    QORPersistentBody* result = nullptr;
    EXPECT_EQ(infra.RunTopOperator(iOperation, inputs, result, nullptr), 0);
    return result;
  }

  // Type 1 unites the two bodies, type 3 takes the second away from the first.
  QORPersistentBody* Boolean(int iType, QORPersistentBody* iOne, QORPersistentBody* iOther) {
    return Result(QORPGMCreateDynBoolean(&factory, data, iType, iOne->GetBody(), iOther->GetBody()), {iOne, iOther});
  }

  // Gives null if the face has no name or several, so a result that is not null also shows that
  // the name is the only one reported. The lists count from 1.
  QORPersistentFace* NameOfFace(QORPersistentBody* iBody, const QORMathPoint& iPoint) {
    QORListPtrQORFace faces;
    QORListPtrQORPersistentFace names;
    faces.Append(Shapes::FaceAt(iBody->GetBody(), iPoint));
    infra.GetListOfPersistentFacesInContainer(faces, iBody, names);
    return names.Size() == 1 ? names[1] : nullptr;
  }

  // Adds up all faces the name stands for in the body. iFaces is how many pieces there must be, so
  // a face that was split or merged unexpectedly shows even if the total area is right.
  double Area(QORPersistentFace* iName, QORPersistentBody* iBody, int iFaces) {
    QORListPtrQORFace faces;
    infra.GetPersistentFaceRepresentation(iName, iBody, faces);
    EXPECT_EQ(faces.Size(), iFaces);
    double area = 0;
    for (QORFace* face : faces) area += Measures::Area(face);
    return area;
  }

  // The edge is given by a point on it. Ribbon and radius are locals that the operator is given by
  // address, so it has to run before this returns, which Result sees to.
  QORPersistentBody* Fillet(QORPersistentBody* iBody, const QORMathPoint& iEdge, double iRadius) {
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(iBody->GetBody(), iEdge));
    QORDynFilletRadius radius(iRadius);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
    auto* fillet = QORCreateDynAdvancedFillet(&factory, data, iBody->GetBody());
    fillet->Append(&ribbon);
    return Result(fillet, {iBody});
  }
};

// Builds a list inside an expression. The entries are appended from left to right, which matters
// where a test relies on their order.
template <class List, class... Entries>
List ListOf(Entries*... iEntries) {
  List list;
  (list.Append(iEntries), ...);
  return list;
}

}  // namespace

TEST(Names, AFaceIsFollowedThroughAllOperators) {
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 40, 30, 20));
  // Stands on the top of the box, from x = 8 to 18 and y = 10 to 20.
  QORPersistentBody* boss = run.Name(Shapes::Box(&run.factory, 10, 10, 10, {8, 10, 20}));
  // Reaches from z = -10 to 30, so it goes right through the box, from x = 26 to 36, clear of the
  // boss.
  QORPersistentBody* slot = run.Name(Shapes::Box(&run.factory, 10, 10, 40, {26, 10, -10}));
  // This one name is looked up in the result of each step below; the point is close to a corner,
  // away from boss and hole.
  QORPersistentFace* top = run.NameOfFace(box, {1, 1, 20});
  ASSERT_TRUE(top);
  EXPECT_NEAR(run.Area(top, box, 1), 40 * 30, 1e-6);

  QORPersistentBody* fused = run.Boolean(1, box, boss);  // less the foot of the boss
  ASSERT_TRUE(fused);
  EXPECT_NEAR(run.Area(top, fused, 1), 1200 - 100, 1e-6);

  QORPersistentBody* cut = run.Boolean(3, fused, slot);  // less the hole
  ASSERT_TRUE(cut);
  EXPECT_NEAR(run.Area(top, cut, 1), 1200 - 100 - 100, 1e-6);

  QORPersistentBody* rounded = run.Fillet(cut, {0, 0, 5}, 2);  // less the corner: a square of 2 without a quarter disc
  ASSERT_TRUE(rounded);
  EXPECT_NEAR(run.Area(top, rounded, 1), 1000 - (4 - kPi), 1e-5);

  // Everything moves by 1 into the matter: outside 38 x 28 with a corner of radius 1, boss 8 x 8, hole 12 x 12.
  const double after = 38 * 28 - 64 - 144 - (1 - kPi / 4);
  // The top itself sinks from z = 20 to 19, which is why later points on it have z = 19.
  QORPersistentBody* offset = run.Result(new QORThickPlus(run.data, rounded->GetBody(), 1), {rounded});
  ASSERT_TRUE(offset);
  EXPECT_NEAR(run.Area(top, offset, 1), after, 1e-4);

  // The skin of everything but the floor, cut at x = 22 and sewn together again: the face stays in two pieces.
  QORListPtrQORPersistentFace faces;
  offset->GetAllFaces(faces);
  // The floor has risen to z = 1 by the offset, so the point is taken there and not at 0.
  faces.RemoveValue(run.NameOfFace(offset, {3, 3, 1}));
  QORPersistentBody* skin = run.infra.CreateExtractPersistentBody(offset, faces);
  ASSERT_TRUE(skin);
  // The plane x = 22 passes between the boss, which now ends at 17, and the hole, which now begins
  // at 25.
  QORPersistentBody* wall = run.Name(Shapes::Sheet(&run.factory, {22, -50, -50}, {0, 100, 0}, {0, 0, 100}));
  QORPersistentBody* halves[2];
  for (int side = 0; side < 2; side++) {
    // Side 0 keeps what lies at smaller x, side 1 what lies at greater x. Both halves come from
    // the same skin, so the name of the top must be found in each of them.
    halves[side] = run.Result(QORCreateTopSplitShell(&run.factory, run.data, skin->GetBody(), wall->GetBody(),
                                                     side ? QORHybKeepPlusPlus : QORHybKeepMinusPlus),
                              {skin, wall});
    ASSERT_TRUE(halves[side]);
    // Left of the cut 21 x 28 less boss and corner, right of it 17 x 28 less the hole.
    EXPECT_NEAR(run.Area(top, halves[side], 1), side ? 17 * 28 - 144 : 21 * 28 - 64 - (1 - kPi / 4), 1e-4);
  }
  QORPersistentBody* sewn =
      run.Result(QORCreateTopAssemble(&run.factory, run.data,
                                      ListOf<QORListPtrQORBody>(halves[0]->GetBody(), halves[1]->GetBody())),
                 {halves[0], halves[1]});
  ASSERT_TRUE(sewn);
  // The two areas add up to the area before the cut: 21 * 28 + 17 * 28 = 38 * 28, less boss, hole
  // and corner.
  EXPECT_NEAR(run.Area(top, sewn, 2), after, 1e-4);

  // Each piece has a name of its own besides, and both refine the one that was followed.
  QORPersistentFace* left = run.NameOfFace(sewn, {3, 20, 19});
  QORPersistentFace* right = run.NameOfFace(sewn, {38, 25, 19});
  ASSERT_TRUE(left && right);
  EXPECT_NE(left, right);
  // The name of a piece covers that piece alone, while the name of the whole top covers both.
  EXPECT_NEAR(run.Area(right, sewn, 1), 17 * 28 - 144, 1e-4);
  QORListPtrQORPersistentCell children;
  top->GetAllChildren(children);
  EXPECT_TRUE(children.Locate(left) && children.Locate(right));

  // The journal over all steps, from the names alone.
  QORVUXJournalList net;
  // Only the four original bodies are given as sources, so the reports have to lead straight from
  // them to the sewn body, across the cut, the skin and the halves.
  EXPECT_EQ(run.infra.FillVUXJournal(sewn, &net, ListOf<QORListPtrQORPersistentBody>(box, boss, slot, wall)), 0);
  EXPECT_TRUE(
      JournalIsComplete({box->GetBody(), boss->GetBody(), slot->GetBody(), wall->GetBody()}, sewn->GetBody(), &net));
  QORListPtrQORCell images;
  // The image of the top must contain both pieces, the same answer that the names gave above.
  QORhvoUtilJournal::GetAfterCellsFromJournal(Shapes::FaceAt(box->GetBody(), {1, 1, 20}), &net, images);
  EXPECT_TRUE(images.Locate(Shapes::FaceAt(sewn->GetBody(), {3, 20, 19})));
  EXPECT_TRUE(images.Locate(Shapes::FaceAt(sewn->GetBody(), {38, 25, 19})));
}

TEST(Names, WhatCellsHaveBecomeAndWhatTheyCameFrom) {
  // A slot across a box parts its top; then the edge over the origin is rounded.
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 40, 30, 20));
  // Spans x = 15 to 25 and the full depth of the box, and goes 5 deep, so the top is left as two
  // strips of 15 x 30.
  QORPersistentBody* slot = run.Name(Shapes::Box(&run.factory, 10, 50, 10, {15, -10, 15}));
  QORPersistentFace* top = run.NameOfFace(box, {1, 1, 20});
  // Must come before the cut: the edge looked up in the result below has a name there only because
  // it was named here.
  box->CreateCellsFromQORBody(nullptr, false, true, true);  // names for edges and corners, too
  QORListPtrQORPersistentVertex corner;
  run.infra.GetListOfPersistentVerticesInContainer(
      ListOf<QORListPtrQORVertex>(Shapes::VertexAt(box->GetBody(), {40, 30, 20})), box, corner);
  ASSERT_EQ(corner.Size(), 1);
  QORPersistentBody* cut = run.Boolean(3, box, slot);
  QORPersistentFace *left = run.NameOfFace(cut, {5, 15, 20}), *right = run.NameOfFace(cut, {35, 15, 20});
  QORListPtrQORPersistentFace pieces;
  run.infra.GetModifiedPersistentFaces(ListOf<QORListPtrQORPersistentFace>(top), pieces);
  EXPECT_EQ(pieces.Size(), 2);
  EXPECT_TRUE(pieces.Locate(left) && pieces.Locate(right));
  QORListPtrQORVertex now;
  run.infra.GetPersistentVertexRepresentation(corner[1], cut, now);
  ASSERT_EQ(now.Size(), 1);
  // Compares the vertex itself and not just its position: the name must lead to the very vertex of
  // the cut body.
  EXPECT_EQ(now[1], Shapes::VertexAt(cut->GetBody(), {40, 30, 20}));

  QORListPtrQORPersistentEdge edge;
  run.infra.GetListOfPersistentEdgesInContainer(ListOf<QORListPtrQOREdge>(Shapes::EdgeAt(cut->GetBody(), {0, 0, 5})),
                                                cut, edge);
  ASSERT_EQ(edge.Size(), 1);
  QORPersistentBody* rounded = run.Fillet(cut, {0, 0, 5}, 2);
  // The axis of the round runs through (2, 2), so the middle of the round face is at 2 - 2 /
  // sqrt(2), about 0.586, in x and y.
  const double across = 2 - 2 / std::sqrt(2);
  QORListPtrQORPersistentCell parents,
      round = ListOf<QORListPtrQORPersistentCell>(run.NameOfFace(rounded, {across, across, 5}));
  // The round face did not exist in the cut body; its parent there is the edge it replaced.
  run.infra.GetParentModifiedPersistentCellsInContainers(round, ListOf<QORListPtrQORPersistentBody>(cut), parents);
  EXPECT_TRUE(parents.Locate(edge[1]));

  // Faces taken out of it keep their names.
  QORPersistentBody* skin = rounded->CreatePersistentExtractBody(nullptr, pieces);
  ASSERT_TRUE(skin);
  // The fillet trims only the left strip, so the right one keeps its full 450.
  EXPECT_NEAR(run.Area(right, skin, 1), 15 * 30, 1e-6);
}

TEST(Names, AMergedCellHasAllNamesAndAnExactOne) {
  // A bar with a side in two halves, which become one.
  NamedRun run;
  // The top is divided across its length; the points at x = 2 and x = 18 lie on different halves.
  QORPersistentBody* halves = run.Name(Shapes::SplitBar(&run.factory));
  QORPersistentFace* one = run.NameOfFace(halves, {2, 5, 10});
  QORPersistentFace* other = run.NameOfFace(halves, {18, 5, 10});
  ASSERT_TRUE(one && other && one != other);
  QORBody* whole = Shapes::Box(&run.factory, 20, 10, 10);
  QORFace* merged = Shapes::FaceAt(whole, {10, 5, 10});
  QORVUXJournalList journal;
  // Two faces on the one side and a single one on the other: this is what tells the infrastructure
  // that both became the merged face.
  journal.Report(QORVUXJournal::Absorption,
                 ListOf<QORListPtrQORGeometry>(Shapes::FaceAt(halves->GetBody(), {2, 5, 10}),
                                               Shapes::FaceAt(halves->GetBody(), {18, 5, 10})),
                 ListOf<QORListPtrQORGeometry>(merged));
  QORPersistentBody* bar =
      run.infra.CreatePersistentBodyFromJournal(whole, ListOf<QORListPtrQORPersistentBody>(halves), {}, &journal);
  // Each of the old names now stands for the whole face of 20 x 10, not just for its former half.
  for (QORPersistentFace* name : {one, other}) EXPECT_NEAR(run.Area(name, bar, 1), 200, 1e-9);
  // The merged face gets a third name, which stands for it alone; lookup by cell gives this one
  // and not the two it was merged from.
  QORPersistentFace* exact = run.NameOfFace(bar, {10, 5, 10});
  EXPECT_TRUE(exact && exact != one && exact != other);
  EXPECT_NEAR(run.Area(exact, bar, 1), 200, 1e-9);
  EXPECT_EQ(run.NameOfFace(bar, {10, 5, 10}), exact) << "asked twice, named once";

  QORVUXJournalList net;
  run.infra.FillVUXJournal(bar, &net, ListOf<QORListPtrQORPersistentBody>(halves));
  QORListPtrQORVUXJournal reports;
  // The two absorbed faces must come back in one report and not in two.
  ASSERT_EQ(net.SearchReportsAbout(merged, reports), 1);
  EXPECT_EQ(reports[1]->CastToReportItem()->GetType(), QORVUXJournal::Absorption);
  EXPECT_EQ(reports[1]->CastToReportItem()->GetFirstObjs()->Size(), 2);

  // Made anew from the halves (order 0) the face has a name of its own, which remembers where it comes from.
  QORBody* copy = Shapes::Copy(&run.factory, whole);
  QORVUXJournalList anew;
  // Only the left half is reported here, which is why a single parent is expected below.
  anew.Report(QORVUXJournal::Absorption, ListOf<QORListPtrQORGeometry>(Shapes::FaceAt(halves->GetBody(), {2, 5, 10})),
              ListOf<QORListPtrQORGeometry>(Shapes::FaceAt(copy, {10, 5, 10})));
  QORRawCollint orders;
  // Order 0 for the input means that its names do not pass on to the result; they only become
  // parents of new ones.
  orders.Append(0);
  QORPersistentBody* made =
      run.infra.CreatePersistentBodyFromJournal(copy, ListOf<QORListPtrQORPersistentBody>(halves), orders, &anew);
  EXPECT_FALSE(made->IsPersistentInside(one));
  QORListPtrQORPersistentCell parents;
  run.infra.GetParentPersistentCells(run.NameOfFace(made, {10, 5, 10}), parents);
  ASSERT_EQ(parents.Size(), 1);
  EXPECT_EQ(parents[1], one);
}

TEST(Names, SharedCellsHaveTheSameNamesEverywhere) {
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 10, 10, 10));
  QOREdge* inner = Shapes::EdgeAt(box->GetBody(), {0, 0, 5});
  // The sides y = 0 and x = 0, which meet in the edge at the origin.
  QORPersistentFace* side = run.NameOfFace(box, {5, 0, 5});
  QORPersistentFace* front = run.NameOfFace(box, {0, 5, 5});
  // The extract uses the kernel faces of the box itself, so the names are the same objects and not
  // copies.
  QORPersistentBody* pair =
      run.infra.CreateExtractPersistentBody(box, ListOf<QORListPtrQORPersistentFace>(side, front));
  ASSERT_TRUE(pair);
  EXPECT_EQ(run.NameOfFace(pair, {5, 0, 5}), side);

  // The edge between them is an inner one in both bodies: it has no name until somebody asks, then it has it in both.
  QORListPtrQORPersistentEdge names;
  const auto edges = ListOf<QORListPtrQOREdge>(inner);
  run.infra.GetListOfPersistentEdgesInContainer(edges, pair, names);
  EXPECT_EQ(names.Size(), 0);
  // Asked for in the box only; the name then shows in the extract as well because both contain the
  // same kernel edge.
  QORPersistentEdge* name = run.infra.GetExistingOrCreatePersistentEdge(box, inner);
  run.infra.GetListOfPersistentEdgesInContainer(edges, pair, names);
  ASSERT_EQ(names.Size(), 1);
  EXPECT_EQ(names[1], name);
  EXPECT_EQ(run.infra.GetExistingOrCreatePersistentEdge(pair, inner), name);
  // Six other edges bound the two faces.
  names.RemoveAll();
  // Two squares with a common edge have 4 + 4 - 1 = 7 edges. The inner one is not listed although
  // it has a name by now.
  pair->GetAllEdges(names);
  EXPECT_EQ(names.Size(), 6);

  // Without its views a body shows nothing; the other one keeps all.
  EXPECT_EQ(run.infra.RemoveAllCellViews(pair), 0);
  EXPECT_FALSE(pair->IsPersistentInside(side));
  EXPECT_TRUE(box->IsPersistentInside(side));
  // Taken beforehand because RemoveBody sets pair to null.
  QORBody* kernelBody = pair->GetBody();
  run.infra.RemoveBody(pair);
  EXPECT_FALSE(pair);
  EXPECT_FALSE(kernelBody->GetFactory()) << "its kernel body goes with it";
  EXPECT_NEAR(run.Area(side, box, 1), 100, 1e-9) << "shared cells stay";
  EXPECT_EQ(run.infra.GetPersistentBodyFromBody(kernelBody), nullptr);
}

TEST(Names, CreationsAreFoundBothWaysOverSeveralBodies) {
  // An edge is rounded, then the round face is cut in two, then moved: from edge to faces and back.
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 20, 20, 20));
  QORPersistentBody* rounded = run.Fillet(box, {0, 0, 10}, 4);
  // Covers z = 8 to 12 and reaches to x = y = 5, beyond the round of radius 4, so the round face
  // falls into two parts, from 0 to 8 and from 12 to 20.
  QORPersistentBody* knife = run.Name(Shapes::Box(&run.factory, 10, 10, 4, {-5, -5, 8}));
  QORPersistentBody* cut = run.Boolean(3, rounded, knife);
  QORPersistentBody* offset = run.Result(new QORThickPlus(run.data, cut->GetBody(), 1), {cut});
  ASSERT_TRUE(offset);

  // The edge is named only now, after all that became of it.
  QORPersistentEdge* edge =
      run.infra.GetExistingOrCreatePersistentEdge(box, Shapes::EdgeAt(box->GetBody(), {0, 0, 10}));
  const auto edges = ListOf<QORListPtrQORPersistentEdge>(edge);
  QORListPtrQORFace faces;
  // Has to pass from the edge to the round face it created and on through the cut and the offset,
  // though the name is younger than all of these steps.
  run.infra.GetListOfPersistentFacesRepresentationByModificationAndCreation(edges, offset, faces);
  ASSERT_EQ(faces.Size(), 2);
  // A quarter of a cylinder of radius 3 each; from z = 1 to 7 and from 13 to 19.
  for (QORFace* face : faces) EXPECT_NEAR(Measures::Area(face), kPi / 2 * 3 * 6, 1e-4);

  QORListPtrQORPersistentFace names;
  run.infra.GetListOfPersistentFacesInContainer(faces, offset, names);
  ASSERT_EQ(names.Size(), 2);
  QORListPtrQOREdge origins;
  // The way back: from the names of both faces to the one edge of the box, which must be listed
  // once and not once per face.
  run.infra.GetListOfPersistentEdgesRepresentationByModificationAndCreationAncestors(names, box, origins);
  ASSERT_EQ(origins.Size(), 1);
  EXPECT_EQ(origins[1], Shapes::EdgeAt(box->GetBody(), {0, 0, 10}));

  QORListPtrQORPersistentFace created;
  run.infra.GetCreatedPersistentFaces(edges, created);
  // The axis of this round runs through (4, 4), so its middle is at 4 - 4 / sqrt(2), about 1.17; z
  // = 3 is on the lower part.
  EXPECT_TRUE(created.Locate(run.NameOfFace(rounded, {4 - 4 / std::sqrt(2), 4 - 4 / std::sqrt(2), 3})));
  // Emptied first, since a find left over from the call above would spoil the count.
  created.RemoveAll();
  // The last argument limits how many steps are followed; with 0 nothing can be found.
  run.infra.GetCreatedPersistentFaces(edges, created, 0);
  EXPECT_EQ(created.Size(), 0) << "within no step";
}

TEST(Names, BordersComeFromTheFacesThatLeftThem) {
  // A sheet cut by a wall: the new border edge comes from both faces.
  NamedRun run;
  QORPersistentBody* plate = run.Name(Shapes::Rectangle(&run.factory, 10, 10));
  // Stands at x = 3 and reaches beyond the plate on both sides, so it cuts it all the way across.
  QORPersistentBody* wall = run.Name(Shapes::Sheet(&run.factory, {3, -5, -5}, {0, 20, 0}, {0, 0, 10}));
  QORPersistentBody* part =
      run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate->GetBody(), wall->GetBody(), QORHybKeepPlusPlus),
                 {plate, wall});
  ASSERT_TRUE(part);
  QOREdge* border = Shapes::EdgeAt(part->GetBody(), {3, 5, 0});
  for (QORPersistentBody* origin : {plate, wall}) {
    QORListPtrQORPersistentFace faces;
    origin->GetAllFaces(faces);
    ASSERT_EQ(faces.Size(), 1);
    QORListPtrQOREdge edges;
    // Asked once with the face of the plate and once with that of the wall; either must lead to
    // the new border.
    run.infra.GetListOfPersistentEdgesRepresentationByModificationAndCreation(faces, part, edges);
    EXPECT_TRUE(edges.Locate(border));
    QORListPtrQORPersistentEdge created;
    // Exclusive means created by the given faces alone. Each pass gives just one of the two
    // parents, so the border does not count.
    run.infra.GetExclusiveCreatedPersistentEdges(faces, created);
    EXPECT_EQ(created.Size(), 0) << "it comes from two faces";
  }
  QORListPtrQORPersistentEdge name;
  run.infra.GetListOfPersistentEdgesInContainer(ListOf<QORListPtrQOREdge>(border), part, name);
  ASSERT_EQ(name.Size(), 1) << "a free border has a name without being asked for";
  QORListPtrQORPersistentCell parents;
  // Limits the parents to those in the wall, so the face of the plate, also a parent, is left out.
  run.infra.GetParentPersistentCellsInContainers(name[1], ListOf<QORListPtrQORPersistentBody>(wall), parents);
  ASSERT_EQ(parents.Size(), 1);
  EXPECT_EQ(parents[1], run.NameOfFace(wall, {3, 5, 0}));
}

TEST(Names, DirectionsTellHowACellRunsAgainstItsName) {
  NamedRun run;
  QORPersistentBody* wire = run.Name(Shapes::Polyline(&run.factory, {{0, 0, 0}, {10, 0, 0}}));
  QORListPtrQORPersistentEdge names;
  wire->GetAllEdges(names);
  ASSERT_EQ(names.Size(), 1);
  // The same line in two pieces, run the other way.
  QORBody* back = Shapes::Polyline(&run.factory, {{10, 0, 0}, {4, 0, 0}, {0, 0, 0}});
  QORVUXJournalList journal;
  journal.Report(QORVUXJournal::Modification, ListOf<QORListPtrQORGeometry>(Shapes::EdgeAt(wire->GetBody(), {5, 0, 0})),
                 ListOf<QORListPtrQORGeometry>(Shapes::EdgeAt(back, {7, 0, 0}), Shapes::EdgeAt(back, {2, 0, 0})));
  QORPersistentBody* pieces =
      run.infra.CreatePersistentBodyFromJournal(back, ListOf<QORListPtrQORPersistentBody>(wire), {}, &journal);
  QORListPtrQORCell cells;
  QORRawCollint directions;
  // The directions go with the cells entry by entry: -1 for a cell that runs against its name, 1
  // for one that runs with it.
  names[1]->GetRepresentationInContainer(nullptr, pieces, cells, &directions);
  ASSERT_EQ(directions.Size(), 2);
  EXPECT_EQ(directions[1], -1);
  EXPECT_EQ(directions[2], -1);
  names[1]->InvertRepresentationInContainer(nullptr, pieces);
  cells.RemoveAll();
  directions.RemoveAll();
  names[1]->GetRepresentationInContainer(nullptr, pieces, cells, &directions);
  EXPECT_EQ(directions[1], 1);
  // Turns it back, so that the pieces run against the name again and the extract below has
  // something to reverse.
  names[1]->InvertRepresentationInContainer(nullptr, pieces);

  // An extract that runs with the name turns the pieces round: from x = 0 to 10.
  QORRawCollint along;
  // One entry for each cell of the list: 1 asks that the result run the way the name does.
  along.Append(1);
  QORPersistentBody* turned =
      run.infra.CreateExtractPersistentBody(pieces, ListOf<QORListPtrQORPersistentCell>(names[1]), &along);
  QORVertex *start = nullptr, *end = nullptr;
  ASSERT_EQ(turned->GetBody()->GetDomain(1)->CastToWire()->GetExtremities(start, end), 0);
  EXPECT_EQ(start, Shapes::VertexAt(back, {0, 0, 0}));
  EXPECT_EQ(end, Shapes::VertexAt(back, {10, 0, 0}));
  QORListPtrQORPersistentVertex ends;
  turned->GetAllVertices(ends);
  // The vertex at x = 4 lies between the pieces and is not listed, only the two ends.
  EXPECT_EQ(ends.Size(), 2) << "an open wire";
}

TEST(Names, CellsThatAJournalForgetsAreFoundByWhatLiesRoundThem) {
  /// Copies a body and reports its faces only.
  struct SilentCopy : QORTopOperator {
    SilentCopy(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
        : QORTopOperator(iFactory, iData), body(iBody) {}
    // Pairs the faces by their position in the two lists, so it relies on the copy giving its
    // faces in the same order as the original. Edges and vertices are left out of the journal.
    int RunOperator() override {
      QORBody* copy = Shapes::Copy(GetFactory(), body);
      // The cells of dimension 2 are the faces.
      QORListPtrQORCell from, to;
      body->GetCells(2, from);
      copy->GetCells(2, to);
      for (int i = 1; i <= from.Size(); i++)
        GetJournal()->Report(QORVUXJournal::Modification, ListOf<QORListPtrQORGeometry>(from[i]),
                             ListOf<QORListPtrQORGeometry>(to[i]));
      SetResult(copy);
      return 0;
    }
    QORBody* body;
  };
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::OpenBox(&run.factory));
  // An inner edge and a corner are named on purpose, as they do not get names by themselves and
  // the journal will not mention them.
  QORPersistentEdge* inner =
      run.infra.GetExistingOrCreatePersistentEdge(box, Shapes::EdgeAt(box->GetBody(), {0, 0, 5}));
  QORPersistentVertex* corner = run.infra.CreatePersistentVertex(box, Shapes::VertexAt(box->GetBody(), {0, 0, 0}));
  QORListPtrQORPersistentEdge border, after;
  box->GetAllEdges(border);
  // Once with the journal of the run and once with data that names no journal; the names must come
  // through alike.
  for (bool withJournal : {true, false}) {
    QORPersistentBody* copy =
        run.Result(new SilentCopy(&run.factory, withJournal ? run.data : QORTopData(), box->GetBody()), {box});
    ASSERT_TRUE(copy);
    // The only clue is that the faces on both sides of the edge are reported, so its copy is the
    // edge between their copies.
    EXPECT_EQ(inner->GetEdgeRepresentation(nullptr, copy), Shapes::EdgeAt(copy->GetBody(), {0, 0, 5}));
    EXPECT_EQ(corner->GetVertexRepresentation(nullptr, copy), Shapes::VertexAt(copy->GetBody(), {0, 0, 0}));
    after.RemoveAll();
    copy->GetAllEdges(after);
    EXPECT_EQ(border.Size(), 4);
    // The four edges round the opening must carry the same names as before, not new ones.
    EXPECT_TRUE(AreSameLists(border, after));
  }
}

TEST(Names, ResultsOfOneOperatorEachHaveTheirNames) {
  // Two boxes side by side, made to share the face between them.
  NamedRun run;
  QORPersistentBody* left = run.Name(Shapes::Box(&run.factory, 10, 10, 10));
  QORPersistentBody* right = run.Name(Shapes::Box(&run.factory, 10, 10, 10, {10, 0, 0}));
  // Held here and not in run.operations, since this kind of operator gives a list of results and
  // does not go through Result.
  const std::unique_ptr<QORTopMultiResult> fuse(
      QORCreateCompatibleForVUX(&run.factory, run.data, left->GetBody(), right->GetBody()));
  QORListPtrQORPersistentBody results;
  EXPECT_EQ(run.infra.RunTopOperator(fuse.get(), ListOf<QORListPtrQORPersistentBody>(left, right), results, nullptr),
            0);
  ASSERT_EQ(results.Size(), 1);
  QORListPtrQORPersistentFace faces;
  results[1]->GetAllFaces(faces);
  // Two boxes have 6 + 6 faces, and the one between them is now counted once.
  EXPECT_EQ(faces.Size(), 11);
  // The shared face goes by the name it had in the left box and by the one from the right box.
  for (QORPersistentFace* touching : {run.NameOfFace(left, {10, 5, 5}), run.NameOfFace(right, {10, 5, 5})})
    EXPECT_NEAR(run.Area(touching, results[1], 1), 100, 1e-9);
}

TEST(Names, ThreadsAskForNamesOfTheSameCells) {
  NamedRun run;
  QORPersistentBody* plate = run.Name(Shapes::RibbedPlate(&run.factory, 4));
  QORListPtrQORCell edges;
  plate->GetBody()->GetCells(1, edges);
  // One list for each thread, so the lists need no lock; what the threads share is the plate and
  // its names.
  QORListPtrQORPersistentEdge names[4];
  std::vector<std::thread> threads;
  // The reference stands for an element of the array, so the threads may go on using it after the
  // loop has moved on.
  for (auto& list : names)
    threads.emplace_back([&] {
      for (QORCell* edge : edges) list.Append(run.infra.GetExistingOrCreatePersistentEdge(plate, edge->CastToEdge()));
    });
  for (std::thread& thread : threads) thread.join();
  // All threads walk the edges in the same order, so equal lists mean that each edge got one name,
  // whoever asked first.
  for (auto& list : names) EXPECT_EQ(list, names[0]);
  // Works on a copy because duplicates would be removed from the list itself; 0 removed means that
  // different edges have different names.
  EXPECT_EQ(QORListPtrQORPersistentEdge(names[0]).RemoveDuplicates(), 0);
  EXPECT_EQ(names[0].Locate(nullptr), 0);
}

TEST(Names, OfRealPartsLeadThroughSeveralCuts) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& path : Parts::List()) {
    SCOPED_TRACE(path);
    NamedRun run;
    QORBody* solid = Parts::Read(&run.factory, path);
    int vertices, edges, count, volumes;
    if (solid) solid->GetNbCells(vertices, edges, count, volumes);
    // count is filled in only for a solid that was read, so the null test has to come first.
    if (!solid || count > 250) continue;  // the cuts take long, not the names
    QORPersistentBody* part = run.Name(solid);
    QORMathBox box;
    solid->GetBox(box);
    const QORMathPoint low = box.GetLow(), high = box.GetHigh();
    // A quarter of the part, then a slice through its middle.
    const double x = high[0] - low[0], y = high[1] - low[1], z = high[2] - low[2];
    // Begins 1 outside the low corner and is 1 longer to make up for it: with x = 100 it ends
    // 48.71 into the part. It overshoots the full height at both ends, so its outer faces do not
    // coincide with those of the part.
    QORPersistentBody* quarter = run.Name(
        Shapes::Box(&run.factory, 0.4871 * x + 1, 0.5123 * y + 1, z + 2, {low[0] - 1, low[1] - 1, low[2] - 1}));
    // Lies between 0.4719 and 0.4719 + 0.0537 = 0.5256 of the height and overshoots the part at
    // the sides.
    QORPersistentBody* slice =
        run.Name(Shapes::Box(&run.factory, x + 2, y + 2, 0.0537 * z, {low[0] - 1, low[1] - 1, low[2] + 0.4719 * z}));
    QORPersistentBody* cut = run.Boolean(3, part, quarter);
    ASSERT_TRUE(cut);
    QORPersistentBody* result = run.Boolean(3, cut, slice);
    ASSERT_TRUE(result);
    QORVUXJournalList net;
    // The body between the two cuts is not given as a source, so the journal has to join both
    // steps.
    run.infra.FillVUXJournal(result, &net, ListOf<QORListPtrQORPersistentBody>(part, quarter, slice));
    EXPECT_TRUE(JournalIsComplete({solid, quarter->GetBody(), slice->GetBody()}, result->GetBody(), &net));
  }
}

TEST(Names, ErrorsOfAnOperatorAreKeptAndInterruptionsPass) {
  NamedRun run;
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 10, 10, 10));
  QORListPtrQOREdge edges;
  edges.Append(Shapes::EdgeAt(box->GetBody(), {0, 0, 5}));
  // Against a box of side 10, so the operator cannot succeed.
  QORDynFilletRadius radius(50);  // far too large
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
  QORPersistentBody* result = nullptr;
  // The first pass lets the operator fail by itself, the second interrupts it.
  for (bool stop : {false, true}) {
    // Made anew for each pass and run directly, because Result expects success.
    std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&run.factory, run.data, box->GetBody()));
    fillet->Append(&ribbon);
    if (stop) fillet->EnableInterrupt([](int, int) -> unsigned char { return 1; });
    const auto inputs = ListOf<QORListPtrQORPersistentBody>(box);
    try {
      EXPECT_LT(run.infra.RunTopOperator(fillet.get(), inputs, result, nullptr), 0);
      // Reached only if the call returned; on the second pass it should have thrown instead.
      EXPECT_FALSE(stop) << "an interruption must reach the caller";
      EXPECT_STRNE(run.infra.GetMainErrorKey(), "");
      QORError* copy = run.infra.GetCopyOfLastError();
      ASSERT_TRUE(copy);
      // The copy belongs to the caller, who has to dispose of it.
      copy->Flush();
    } catch (QORError* error) {
      EXPECT_TRUE(stop);
      EXPECT_EQ(error->GetId(), 110);
      error->Flush();
    }
  }
}
