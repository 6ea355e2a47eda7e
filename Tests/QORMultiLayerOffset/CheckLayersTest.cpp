/*
 * Tries the layer-checking operator on small sheets whose contacts, tightest radii and tears can
 * be worked out by hand. A test hands bodies over through the Add calls, lets the operator run and
 * then reads its results on intersections, offsetability or cracks. The fixture lends the factory
 * that holds the bodies, and an operator that a test may throw away and build anew. Results are
 * read after a run, and levels or environment variables are put back right after it, since they
 * outlast the operator.
 */
#include "QORCheckLayersOpe.h"

#include <gtest/gtest.h>

#include "Geometry/Curves.h"
#include "Laminates.h"
#include "MultiLayer/ProjectPilot.h"
#include "Operators/Offset.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Topology/Places.h"

namespace {

// The base OneRun is built before the members and destroyed after them, so the operator can take
// its factory and data and is gone before they are.
struct CheckLayers : testing::Test, OneRun {
  QORBody* Square(double iX, double iZ) { return Shapes::Sheet(&factory, {iX, 0, iZ}, {100, 0, 0}, {0, 100, 0}); }
  std::unique_ptr<QORCheckLayersOpe> check{QORCreateCheckLayersOpe(&factory, data)};
};

TEST_F(CheckLayers, TellsHowTwoLayersMeet) {
  struct Case {
    const char* what;
    QORBody* other;
    int type;
    double length;  // of the contact's edges
  };
  // Sheets that cross or stand on each other share one line of 60. Squares shifted by 50 share a
  // field of 50 by 100 with a border of 2 · (50 + 100) = 300, and the whole face has one of 400. A
  // gap of 1e-5 still counts as contact, one of 0.01 does not.
  const Case cases[] = {
      {"stands in it", Shapes::Sheet(&factory, {50, 20, -10}, {0, 60, 0}, {0, 0, 20}), FaceFaceCrossing, 60},
      {"stands on it", Shapes::Sheet(&factory, {50, 20, 0}, {0, 60, 0}, {0, 0, 20}), FaceEdgeContact, 60},
      {"lies on half of it", Square(50, 0), OverlappingFaces, 300},
      {"lies on it but for rounding", Square(50, 1e-5), OverlappingFaces, 300},
      {"is clear of it", Square(0, 0.01), UnknownIntersection, 0},
      {"has the same face", nullptr, OverlappingFaces, 400}};
  QORBody* const plate = Square(0, 0);
  for (Case one : cases) {
    SCOPED_TRACE(one.what);
    // The null entry asks for a body on the plate's own faces, which can be made only once the
    // plate exists. The loop works on a copy, so the table stays unchanged.
    if (!one.other) one.other = QORCreatePlace(&factory, plate->GetFaces());
    // Layers of the case before would be checked along with these if the operator were kept.
    check.reset(QORCreateCheckLayersOpe(&factory, data));
    check->AddLayerIntersections(plate, "A", 1), check->AddLayerIntersections(one.other, "B", 2);
    EXPECT_EQ(check->Run(), one.type ? 1 : 0);
    const auto found = check->GetIntersectionsResults();
    ASSERT_EQ(found.size(), one.type ? 1u : 0u);
    if (!one.type) continue;
    EXPECT_EQ(found[0]->_Layer1._LayerBody, one.other);  // its name sorts later
    EXPECT_EQ(found[0]->_Layer2._LayerID, 1);
    EXPECT_EQ(found[0]->GetLayerNameIdentity(), "B <-> A");
    ASSERT_EQ(found[0]->_IntersectionData.size(), 1u);
    const QORLayerIntersectionResultData& place = *found[0]->_IntersectionData[0];
    EXPECT_TRUE(place._Face1->IsIn(one.other));
    int type;
    place.GetIntersectionType(type);
    EXPECT_EQ(type, one.type);
    EXPECT_NEAR(Measures::Length(place.GetIntersectionBody()), one.length, 1e-3);
  }
}

TEST_F(CheckLayers, TellsWhatItHasFoundWhenTheBodiesAreGone) {
  QORBody *const plate = Square(0, 0), *const across = Shapes::Sheet(&factory, {50, 20, -10}, {0, 60, 0}, {0, 0, 20});
  check->AddLayerIntersections(plate, "A"), check->AddLayerIntersections(across, "B");
  // Read while the faces still exist. The crossing sheet comes first because B sorts behind A and
  // so becomes the first layer of the result.
  const unsigned faces[] = {across->GetFaces()[1]->GetPersistentTag(), plate->GetFaces()[1]->GetPersistentTag()};
  check->Run();
  // This copy holds tags and names instead of faces, so it can be read after the operator and both
  // bodies are gone.
  const QORCheckLayersIntersectionsResult_Lite found(check->GetIntersectionsResults()[0]);
  check.reset();
  for (QORBody* body : {plate, across}) factory.Remove(body, 1);
  ASSERT_EQ(found._IntersectionData.size(), 1u);
  EXPECT_EQ(found._IntersectionData[0]._Face1Tag, faces[0]);
  EXPECT_EQ(found._IntersectionData[0]._Face2Tag, faces[1]);
  EXPECT_EQ(found.GetLayerNameIdentity(), "B <-> A");
  QORVUXOutput told("", 3);
  found.Dump(told);
  const std::string line = "F_" + std::to_string(faces[0]) + " intersects F_" + std::to_string(faces[1]) + "\n";
  EXPECT_NE(strstr(told.Get(), line.c_str()), nullptr) << told.Get();
}

// Where types are not asked for a crossing may have its line all the same.
TEST_F(CheckLayers, ShowsWhereFacesCross) {
  // The level goes back to its default right after the run, before a failing assertion could leave
  // the test early.
  SetMLOProjectLevel(QORMLOProjectPilot::CHECKLAYERS_INTERSECTIONTYPES, 0);
  check->AddLayerIntersections(Square(0, 0), "A");
  check->AddLayerIntersections(Shapes::Sheet(&factory, {50, 20, -10}, {0, 60, 0}, {0, 0, 20}), "B");
  QORBuildErrorBodyOption option;
  option.SetBuildIntersectionBody();
  check->SetBuildErrorBodyOption(option);
  check->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::CHECKLAYERS_INTERSECTIONTYPES);
  const auto found = check->GetIntersectionsResults();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_NEAR(Measures::Length(found[0]->_IntersectionData[0]->GetIntersectionBody()), 60, 1e-6);
}

TEST_F(CheckLayers, LeavesNothingInTheModel) {
  check->AddLayerIntersections(Square(0, 0), "A"), check->AddLayerIntersections(Square(50, 0), "B");
  auto bodies = [&] {
    int count = 0;
    for (QORGeometry* next = nullptr; (next = factory.Next(next, 0x8000004));) count++;
    return count;
  };
  // Counted after the input sheets are made, so that a difference can come only from the operator
  // and its results.
  const int before = bodies();
  check->Run();
  QORListPtrQORIPGMLayerIntersectionResult pairs;
  EXPECT_EQ(check->GetIntersections(pairs), S_OK);
  check.reset();
  QORBody *one, *other;
  EXPECT_EQ(pairs[1]->GetLayerBodies(one, other), S_OK);  // who asked for them may keep them
  // The result outlives the operator and may hold on to its bodies, hence it is released before
  // they are counted again.
  pairs[1]->Release();
  EXPECT_EQ(bodies(), before);
}

TEST_F(CheckLayers, NamesFacesThatAreTooTightForHalfTheThickness) {
  // Half a cylinder of radius 3. A layer is tried at half its thickness: 5 gives 2.5, which fits
  // into the radius, while 10 gives 5, which does not. A plane has no radius to run out of, so
  // even 1000 fits.
  QORBody* const half = Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), QORPI);
  check->AddLayerOffsetability(half, "thin", 5), check->AddLayerOffsetability(half, "thick", 10);
  check->AddLayerOffsetability(Square(0, 0), "flat", 1000);
  EXPECT_EQ(check->AddLayerOffsetability(half, "unknown", NAN), E_FAIL);
  for (int run = 0; run < 2; run++) EXPECT_EQ(check->Run(), 0);  // the second one tells the same, once
  const auto found = check->GetOffsetabilityResults();
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(found[0]->_NonOffsetableFaces.Size(), 0);  // 2.5 is less than the radius
  EXPECT_EQ(found[2]->_NonOffsetableFaces.Size(), 0);
  ASSERT_EQ(found[1]->_NonOffsetableFaces.Size(), 1);
  QORMathPoint *inner = nullptr, *outer = nullptr;
  double limit = 0, none = 0;
  QORFace* const face = found[1]->_NonOffsetableFaces[1];
  // Both calls must come before the smart pointers below, which take over what the raw ones hold
  // by then.
  const long sides[] = {found[1]->GetPositiveMaxOffsetPoint(face, outer, none),
                        found[1]->GetNegativeMaxOffsetPoint(face, inner, limit)};
  const std::unique_ptr<QORMathPoint> points[] = {std::unique_ptr<QORMathPoint>(inner),
                                                  std::unique_ptr<QORMathPoint>(outer)};
  // Which side is the hollow one depends on where the normal points, so exactly one is asked for
  // and the limit is compared without its sign.
  EXPECT_NE(sides[0] == S_OK, sides[1] == S_OK);  // on the hollow side only
  EXPECT_NEAR(std::abs(sides[0] == S_OK ? none : limit), 3, 1e-6);

  // The same for callers of other libraries.
  QORListPtrQORIPGMLayerOffsetabilityResult results;
  QORListPtrQORFace faces;
  QORListPtrQORMathPoint places[2];
  QORRawColldouble limits[2];
  EXPECT_EQ(check->GetOffsetability(results), S_OK);
  for (QORIPGMLayerOffsetabilityResult* result : results) {
    QORUnicodeString name;
    result->GetLayerName(name);
    if (name == "thick") result->GetNonOffsetableFaces(faces, places[0], limits[0], places[1], limits[1]);
    result->Release();
  }
  ASSERT_EQ(faces.Size(), 1);
  EXPECT_EQ(faces[1], face);
  // One of the two is 3 or -3 and the other 0, so their sum has the size 3 on whichever side the
  // limit lies.
  EXPECT_NEAR(std::abs(limits[0][1] + limits[1][1]), 3, 1e-6);  // 0 where there is none
  // The points come as plain pointers that the caller has to delete.
  for (const auto& points : places)
    for (QORMathPoint* point : points) delete point;
}

// Asked by a variable it moves layers as a whole, too: a ball of radius 3 can shrink by 2.5, not by 5.
TEST_F(CheckLayers, MovesLayersWhereThatIsAskedFor) {
  QORBody* const ball = Shapes::Sphere(&factory, 3);
  // Moved inwards by half of 5 the ball keeps a radius of 0.5; half of 10 is more than the 3 it
  // has.
  for (const double thickness : {5, 10}) check->AddLayerOffsetability(ball, "Ball", thickness);
  setenv("QORCheckLayers_ThickPlus", "1", 1);
  check->Run();
  unsetenv("QORCheckLayers_ThickPlus");
  const auto found = check->GetOffsetabilityResults();
  EXPECT_TRUE(found[0]->_ThickPlusOffsetable);
  EXPECT_FALSE(found[1]->_ThickPlusOffsetable);
}

// Two of three faces beside each other, the middle one lost, and a face torn off its neighbour.
TEST_F(CheckLayers, TellsCracksFromMissingFaces) {
  QORBody* const strip = TestLaminate::Join(&factory, {Shapes::Sheet(&factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}),
                                                       Shapes::Sheet(&factory, {10, 0, 0}, {10, 0, 0}, {0, 10, 0}),
                                                       Shapes::Sheet(&factory, {20, 0, 0}, {10, 0, 0}, {0, 10, 0})});
  // Builds the strip anew with each sheet at its own height, where a negative height leaves the
  // sheet out, and writes the journal by hand. A new cell is traced to the old one whose middle
  // has the same x and y, so its own middle is first taken down to height 0, where the strip lies.
  auto moved = [&](const std::vector<double>& heights, const char* name) {
    QORVUXJournalList history;  // gone before the check runs
    std::vector<QORBody*> sheets;
    for (size_t i = 0; i < heights.size(); i++) {
      if (heights[i] < 0) continue;
      QORBody* const sheet = Shapes::Sheet(&factory, {10. * i, 0, heights[i]}, {10, 0, 0}, {0, 10, 0});
      sheets.push_back(sheet);
    }
    QORBody* const result = TestLaminate::Join(&factory, sheets);
    for (int dimension : {1, 2}) {
      QORListPtrQORCell cells;
      result->GetCells(dimension, cells);
      for (QORCell* cell : cells) {
        const QORMathPoint there = Measures::Middle(cell), middle(there.GetX(), there.GetY(), 0);
        QORListPtrQORCell before;
        strip->GetCells(dimension, before);
        // One old edge may be reported twice: with heights 0.5, 0.5 and 2 there are two edges at x
        // = 20, and both lead back to the one at (20, 5, 0). The middle face at x = 15 finds no
        // successor when its sheet is left out.
        for (QORCell* old : before)
          if (Measures::Middle(old).DistanceTo(middle) < 1e-6)
            history.ReportCreation(QORListPtrQORGeometry(reinterpret_cast<QORGeometry* const*>(&old), 1), cell);
      }
    }
    check->AddLayerCracks(strip, result, &history, name);
  };
  moved({0.5, 0.5, 0.5}, "whole");
  moved({0.5, -1, 0.5}, "missing");
  moved({0.5, 0.5, 2}, "torn");
  // This runs the operator too, as no other run comes before the results are read.
  EXPECT_TRUE(ReplaysAlike(*check));
  const auto found = check->GetCracksResults();
  ASSERT_EQ(found.size(), 3u);
  EXPECT_EQ(found[0]->_Layer._LayerName, "missing");
  EXPECT_EQ(found[0]->_CrackType, QORCheckLayersCracksResult::MissingFace);
  // The face is the strip's own, between x = 10 and 20. The two edges are those at which its
  // neighbours now end.
  EXPECT_NEAR(Measures::Middle(found[0]->_MissingFace).GetX(), 15, 1e-9);
  EXPECT_EQ(found[0]->_CrackEdges.Size(), 2);
  for (size_t i : {1, 2}) {  // both sides of the tear
    EXPECT_EQ(found[i]->_Layer._LayerName, "torn");
    EXPECT_EQ(found[i]->_CrackType, QORCheckLayersCracksResult::OpenCrack);
    EXPECT_EQ(found[i]->_CrackEdges.Size(), 1);
    EXPECT_NEAR(Measures::Middle(found[i]->_CrackEdges[1]).GetX(), 20, 1e-9);
  }
}

TEST_F(CheckLayers, ReplaysInAnySize) {
  // Layers of all three kinds go in, with and without a number, so that none of the record's three
  // lists is empty.
  for (const double size : {1., 2.}) {
    check.reset(QORCreateCheckLayersOpe(&factory, data));
    check->AddLayerIntersections(Square(0, 0), "A", 7), check->AddLayerIntersections(Square(50, 0), "B");
    check->AddLayerOffsetability(
        Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), QORPI), "C", 10);
    QORBody *const before = Square(0, 200), *const after = Square(0, 201);
    QORVUXJournalList history;
    QORListPtrQORGeometry faces;
    faces.Append(before->GetFaces()[1]);
    history.ReportCreation(faces, after->GetFaces()[1]);
    check->AddLayerCracks(before, after, &history, "D");
    EXPECT_TRUE(ReplaysAlike(*check, size));
  }
}

// Once layers had no numbers.
TEST_F(CheckLayers, OlderRecordsAreRead) {
  QORBody* const layers[] = {Square(0, 0), Square(50, 0)};
  // This name differs from those in the record, so a name found later must have been read from
  // there.
  for (QORBody* layer : layers) check->AddLayerIntersections(layer, "any");
  // Writes the fields in the order in which they are read: version, count and blocks of the
  // intersecting layers, zero for the two other kinds, then the option. A layer's block ends after
  // its name, without a number.
  const OlderRecord again(*check, "", 2, [&](QORVUXStream& ioStream) {
    QORRecordFields fields(ioStream);
    ioStream.WriteShort(4, "iVersion"), ioStream.WriteLong(2, "nbLayersIntersections");
    for (QORBody* layer : layers)
      fields.Block([&] {
        ioStream.WriteShort(1, "iVersion"), ioStream.WriteObject(layer, "LayerBody");
        ioStream.WriteString(layer == layers[0] ? "inner" : "outer", "LayerName");
      });
    for (const char* count : {"nbLayersOffsetability", "nbLayersCracks"}) ioStream.WriteLong(0, count);
    fields.Block([&] { ioStream.WriteShort(1, "iVersion"), ioStream.WriteBoolean(0, "BuildIntersectionBody"); });
  });
  again.GetOperation().Run();
  const auto found = dynamic_cast<QORCheckLayersOpe&>(again.GetOperation()).GetIntersectionsResults();
  ASSERT_EQ(found.size(), 1u);
  // Outer sorts behind inner and thus comes first. A layer read without a number gets -1.
  EXPECT_EQ(found[0]->_Layer1._LayerName, "outer");
  EXPECT_EQ(found[0]->_Layer1._LayerID, -1);
}

TEST_F(CheckLayers, RefusesWhatIsMissing) {
  EXPECT_EQ(check->AddLayerIntersections(nullptr, "A"), E_FAIL);
  // The journal is required even when both bodies are there. What was refused is not kept, so the
  // run below has nothing to report.
  EXPECT_EQ(check->AddLayerCracks(Square(0, 0), Square(0, 1), nullptr, "A"), E_FAIL);
  EXPECT_EQ(check->Run(), 0);
}

}  // namespace
