// Bodies beside each other, and the same body elsewhere.
#include "Operators/Compare.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Domains.h"
#include "Operators/Primitives.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

// The analyzer and the report hand their inner lists over to the caller, who frees them here. The
// cast gives the untyped pointer back a type to delete. Emptying the outer list leaves no dangling
// pointers, so the same variable can go into a second call.
void DeleteLists(QORListPtrVUXVoidP& ioLists) {
  for (void* list : ioLists) delete static_cast<QORListPtrVUXVoidP*>(list);
  ioLists.RemoveAll();
}

}  // namespace

TEST(Compare, CellsAtTheSamePlace) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  struct Case {
    const char* name;
    QORBody* other;
    bool differ, unmapped;
    // Negative where the deviations are not to be looked at.
    double largest;
  };
  // The top of the second is 0.01 higher; the third has other faces.
  for (const Case& expected : {Case{"itself", box, false, false, 0},
                               Case{"higher", Shapes::Box(&run.factory, 10, 10, 10.01), true, false, 0.01},
                               Case{"another", Shapes::Cylinder(&run.factory, 5, 10, {5, 5, 0}), true, true, -1}}) {
    SCOPED_TRACE(expected.name);
    std::unique_ptr<QORBodiesMapping> mapping(CreateBodiesMapping(box, expected.other));
    EXPECT_EQ(mapping->Run(), 0);
    // A body can differ and still have a partner for each cell: the higher box sets the status to
    // 1 but leaves nothing unmapped.
    EXPECT_EQ(mapping->GetStatus(1) == 1, expected.differ);
    EXPECT_EQ(mapping->HasUnmappedCells(), expected.unmapped);
    if (expected.largest < 0) continue;
    QORListPtrQORGeometry first, second;
    QORRawColldouble deviations;
    mapping->GetMapped(first, second, deviations);
    // Faces, edges and vertices of a box, 26 in all; the volume is not among the pairs.
    EXPECT_EQ(first.Size(), 6 + 12 + 8);
    double largest = 0;
    for (int i = 1; i <= deviations.Size(); i++) largest = std::max(largest, deviations[i]);
    EXPECT_NEAR(largest, expected.largest, 1e-9);
  }
}

// They have no size of their own that would tell how near is near.
TEST(Compare, LonePoints) {
  OneRun run;
  QORBody* const point = QORCreateVertex(&run.factory, {}, QORMathPoint(50, 0, 40));
  // The limit between near and apart is thus held between 5e-4 and 2e-3.
  for (const auto& [off, differs] : {std::pair(0., false), {5e-4, false}, {2e-3, true}}) {
    const std::unique_ptr<QORBodiesMapping> mapping(
        CreateBodiesMapping(point, QORCreateVertex(&run.factory, {}, QORMathPoint(50, off, 40))));
    mapping->Run();
    EXPECT_EQ(mapping->GetStatus(1) == 1, differs) << off;
  }
}

TEST(Compare, APrismHasOneMainDirection) {
  OneRun run;
  QORBody* prism = Shapes::BentSheet(&run.factory);
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORListPtrQORBody bodies;
  bodies.Append(prism);
  bodies.Append(box);
  std::unique_ptr<QORBodyAnalyzer> analyzer(QORPGMCreateBodyAnalyzer(&run.factory, nullptr, bodies));
  QORListValQORMathVector directions;
  QORRawColldouble scores;
  QORListPtrVUXVoidP faces;
  // Bodies are counted from 1 in the order they were appended, so 1 is the prism and 2 the box.
  ASSERT_EQ(analyzer->GetMainDirections(1, directions, scores, faces), 0);
  // The direction may point either way along Y, hence the absolute value.
  EXPECT_NEAR(std::abs(directions[1].GetY()), 1, 1e-9);
  EXPECT_GT(scores[1], 0.25);
  // A lead of 0.1 over the runner-up is what makes the direction the only main one.
  EXPECT_GT(scores[1], scores[2] + 0.1);
  QORListPtrQORCell all;
  prism->GetCells(2, all);
  // The list at an index belongs to the direction at that index: here the faces that run along Y.
  EXPECT_EQ(static_cast<QORListPtrQORFace*>(faces[1])->Size(), all.Size() - 2);  // all but both ends
  DeleteLists(faces);
  // All three lists are emptied before they are filled again for the box.
  directions.RemoveAll();
  scores.RemoveAll();
  ASSERT_EQ(analyzer->GetMainDirections(2, directions, scores, faces), 0);
  // Each axis of a cube runs along four faces and pierces two, so no direction wins. The third
  // score being as high as the first shows the tie.
  EXPECT_NEAR(scores[1], 2. / 3, 1e-9);  // four of six equal faces, whichever way
  EXPECT_NEAR(scores[3], 2. / 3, 1e-9);
  DeleteLists(faces);
}

TEST(Compare, TheSameBodyElsewhere) {
  OneRun run;
  // A shaft of ten steps: all that it has only once lies on its axis.
  std::vector<QORMathPoint> steps{{0, 0, 0}};
  // Step i has the radius 20 - i and is 3 high: (20, 0, 0), (20, 0, 3), then (19, 0, 3), (19, 0,
  // 6), up to (11, 0, 30). The points before and after the loop close the outline on the axis.
  for (int i = 0; i < 10; i++) steps.push_back({20. - i, 0, 3. * i}), steps.push_back({20. - i, 0, 3. * (i + 1)});
  steps.push_back({0, 0, 30});
  std::vector<QORBody*> originals{Shapes::Box(&run.factory, 10, 20, 30), Shapes::LBracket(&run.factory),
                                  Shapes::Turned(&run.factory, steps)};
  for (const std::string& part : Parts::List()) originals.push_back(Parts::Read(&run.factory, part));
  for (QORBody* body : originals) {
    SCOPED_TRACE(body->GetPersistentTag());
    QORBody* moved = Shapes::Moved(&run.factory, body, QORMathPoint(1, 2, 3), QORMathDirection(1, 1, 0.3), 0.7);
    QORListPtrQORBody bodies;
    bodies.Append(body);
    bodies.Append(moved);
    std::unique_ptr<QORBodyAnalyzer> analyzer(QORPGMCreateBodyAnalyzer(&run.factory, nullptr, bodies));
    std::unique_ptr<QORTrdReport> report(QORPGMCreateTrdReportBody());
    ASSERT_EQ(analyzer->Compare(1, 2, 0.9, QORTrdOptionsOnlyIsometry, report.get()), 0);
    EXPECT_NEAR(report->GetSimilarity(), 1, 1e-6);
    // The motion found carries each vertex onto one of the moved body. It need not be the one that was made.
    QORMathTransformation motion;
    report->GetTransformation(motion);
    QORListPtrQORCell vertices;
    body->GetCells(0, vertices);
    QORMathPoint place, there;
    vertices[1]->CastToVertex()->GetMathPoint(place);
    // Only the first vertex is tried. Its image need not be exact, so the vertex of the moved body
    // is looked up there and then measured against it.
    Shapes::VertexAt(moved, motion * place)->GetMathPoint(there);
    EXPECT_LT((there - motion * place).Norm(), 1e-3);
    QORListPtrVUXVoidP first, second;
    report->GetSameGroups(first, second);
    QORListPtrQORCell faces;
    body->GetCells(2, faces);
    // As many groups as faces means that no face was left without a partner or lumped together
    // with another.
    EXPECT_EQ(first.Size(), faces.Size());
    DeleteLists(first);
    DeleteLists(second);
  }
}

// Two equal boxes side by side, the face between them belongs to both: neither is the other one moved.
TEST(Compare, BodiesThatShareAFaceLieInPlace) {
  OneRun run;
  QORBody* const twins = Shapes::TwinBoxes(&run.factory);
  QORListPtrQORCell volumes;
  twins->GetCells(3, volumes);
  QORListPtrQORBody bodies;
  // Each volume is extracted into a body of its own, so that the analyzer gets two bodies to
  // compare.
  for (QORCell* volume : volumes) {
    QORListPtrQORCell one;
    one.Append(volume);
    bodies.Append(run.Result(QORPGMCreateExtractCellsOpe(&run.factory, run.data, twins, one)));
  }
  const std::unique_ptr<QORBodyAnalyzer> analyzer(QORPGMCreateBodyAnalyzer(&run.factory, nullptr, bodies));
  const std::unique_ptr<QORTrdReport> report(QORPGMCreateTrdReportBody());
  analyzer->Compare(1, 2, 0, QORTrdOptionsDefault, report.get());
  QORMathTransformation motion;
  report->GetTransformation(motion);
  // A motion that took one box onto the other would shift this point by a whole box; it has to
  // stay where it is.
  EXPECT_LT((motion * QORMathPoint(1, 2, 3)).DistanceTo({1, 2, 3}), 1e-6);
}
