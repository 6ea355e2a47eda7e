/*
 * Converts exact bodies into faceted twins and checks what the twins keep, what they refuse and
 * what can be done with them. Each test goes through Faceted::Of, which converts and at once
 * checks the journal, the kind of topology and the soundness. The twin is then compared with
 * values worked out from the exact shape, allowing for the tolerance of the facets. Later tests
 * stream, copy, mesh and offset the twins. The body comes from the factory inside its Faceted, so
 * that object stays alive for as long as the body is used.
 */
#include "Operators/PolyhedralBody.h"

#include <gtest/gtest.h>

#include <numbers>

#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/Tessellation.h"
#include "Operators/Simplify.h"
#include "Operators/Trim.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Model.h"
#include "Topology/Queries.h"

namespace {

/// A faceted twin, with its journal checked.
struct Faceted : OneRun {
  QORBody* body = nullptr;

  // The tolerance has to be set before Result gets the operator. The checks are EXPECTs because an
  // ASSERT cannot be used in a function that returns a value; a bad twin is therefore reported but
  // still returned.
  QORBody* Of(QORBody* iExact, double iTolerance) {
    auto* convert = QORPGMCreateConverterToPolyhedralBody(&factory, data, iExact);
    convert->SetTolerance(iTolerance);
    body = Result(convert);
    EXPECT_TRUE(JournalIsComplete({iExact}, body, &journal));
    EXPECT_TRUE(QORTopTools::IsAVUXPolyhedralTopology(body));
    EXPECT_TRUE(body->IsSound());
    return body;
  }
};

// Takes exact bodies as well as faceted ones, so both can be measured in the same way.
double VolumeOf(QORBody* iBody) {
  const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), iBody));
  return mass->GetVolume();
}

// Finds the edge by a point on it and asks how its two faces meet. The edge must lie between
// exactly two faces, as both are passed on. In the tests below, kind 1 stands for a sharp edge and
// kind 2 for a smooth one.
QORTopSharpness MeetingAt(QORBody* iBody, const QORMathPoint& iPoint) {
  QOREdge* edge = Shapes::EdgeAt(iBody, iPoint);
  QORListPtrQORFace faces;
  EXPECT_EQ(QORTopTools::GetBorderedFaces(iBody, edge, faces), 2);
  QORTopSharpness meeting;
  EXPECT_EQ(edge->GetSharpness(QORTopData(), faces[1], faces[2], meeting), 0);
  return meeting;
}

}  // namespace

TEST(PolyhedralBody, HasTheCellsOfTheExactOne) {
  Faceted run;
  QORBody* box = Shapes::Box(&run.factory, 10, 20, 30);
  QORBody* body = run.Of(box, .01);
  // Facets do not count as cells: each side of the box remains one face, however many triangles it
  // is made of.
  int vertices, edges, faces, volumes;
  body->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(vertices, 8);
  EXPECT_EQ(edges, 12);
  EXPECT_EQ(faces, 6);
  EXPECT_EQ(volumes, 1);
  EXPECT_NEAR(VolumeOf(body), 6000, 1e-6);
  QORListPtrQORCell corners;
  body->GetCells(0, corners);
  // The twin does not get corners of its own but uses the vertices of the exact box.
  for (QORCell* corner : corners) EXPECT_TRUE(box->Contains(corner));
  QORMathBox room;
  ASSERT_EQ(body->GetBox(room), 0);
  EXPECT_NEAR(room.GetHigh().DistanceTo({10, 20, 30}), 0, 1e-9);
  const QORTopSharpness meeting = MeetingAt(body, {0, 0, 15});
  EXPECT_EQ(meeting.kind, 1);
  EXPECT_EQ(meeting.convexity, 1);
}

// The two halves of its side go on smoothly where they meet, though the facets there stand at an angle.
TEST(PolyhedralBody, KeepsRoundFacesSmooth) {
  Faceted run;
  QORBody* body = run.Of(Shapes::Cylinder(&run.factory, 5, 10), .01);
  // The volume is π · 5² · 10 = 250π and the round side has an area of 2π · 5 · 10 = 100π. The
  // facets cut inside the circle, so the twin is smaller, but by less than a layer of .01 over
  // that side, about 3.14 of 785.
  const double exact = std::numbers::pi * 250, side = std::numbers::pi * 100;
  EXPECT_LT(VolumeOf(body), exact);
  EXPECT_GT(VolumeOf(body), exact - side * .01);
  QORListPtrQORCell edges;
  body->GetCells(1, edges);
  int smooth = 0, sharp = 0;
  for (QORCell* edge : edges) {
    QORMathPoint middle;
    edge->GetReferencePoint(middle);
    // The cylinder reaches from z = 0 to z = 10, so rim edges lie 5 away from the middle height.
    // What remains are the two seams between the halves of the side; the rims consist of two half
    // circles each, four in total.
    const bool isOnRim = std::abs(middle[2] - 5) > 4.9;
    EXPECT_EQ(MeetingAt(body, middle).kind, isOnRim ? 1 : 2);
    (isOnRim ? sharp : smooth)++;
  }
  EXPECT_EQ(smooth, 2);
  EXPECT_EQ(sharp, 4);
}

TEST(PolyhedralBody, SaysWhatItDoesNotKnow) {
  Faceted run;
  QORBody* body = run.Of(Shapes::LBracket(&run.factory), .05);
  QORListPtrQORCell faces, edges, corners;
  body->GetCells(2, faces);
  body->GetCells(1, edges);
  body->GetCells(0, corners);
  for (QORCell* cell : faces) {
    QORFace* face = cell->CastToFace();
    QORSurLimits limits;
    QORSurParam place;
    QORMathVector normal;
    QORMathOBB box;
    // Without a surface there are no parameters, limits or normals, and the calls that need them
    // must return a negative code. The oriented box still succeeds, as it can do without a
    // surface.
    EXPECT_FALSE(face->GetSurface());
    EXPECT_LT(face->GetLimits(limits), 0);
    EXPECT_LT(face->GetInnerParam(place), 0);
    EXPECT_LT(face->EvalNormal(place, normal), 0);
    EXPECT_LT(corners[1]->CastToVertex()->GetParamOnFace(face, place), 0);
    EXPECT_FALSE(edges[1]->CastToEdge()->GetPCurve(face));
    EXPECT_EQ(face->GetOBB(box), 0);
    // Nothing is compared here; the call just has to come back, even for a face that does not
    // touch this corner.
    QORListPtrQORCell supports;
    corners[1]->GetSupports(body, supports);
  }
  QORMathVector side;
  EXPECT_LT(body->EvalMatterSide(corners[1]->CastToVertex(), side), 0);
  EXPECT_FALSE(body->IsInfinite());
}

// Algorithms on surfaces would crash.
TEST(PolyhedralBody, IsRefusedByOperatorsOnSurfaces) {
  Faceted run;
  QORBody* body = run.Of(Shapes::Box(&run.factory, 10, 20, 30), .01);
  QORBody* plate = Shapes::Rectangle(&run.factory, 5, 5);
  const int prolonged = 1;
  // The casts give both operators one common type, which the braced list needs. The faceted body
  // is the only input of the first and the second input of the trim, beside an exact plate.
  for (QORTopOperator* operation :
       {static_cast<QORTopOperator*>(QORCreateTopSimplify(&run.factory, run.data, body)),
        static_cast<QORTopOperator*>(QORCreateTopTrimShell(&run.factory, run.data, plate, body, 4, prolonged))}) {
    QORError* error = VUXTkCompatCtx::Run([&] { run.Result(operation); });
    ASSERT_TRUE(error);
    QORListPtrQORVUXDiagnosis diagnoses;
    // Casting to a reference throws if the error is of another type, so a wrong kind of error
    // cannot slip through as null.
    dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(diagnoses);
    ASSERT_EQ(diagnoses.Size(), 1);
    QORListPtrQORBody places, context;
    diagnoses[1]->GetLocation(places, context);
    ASSERT_EQ(places.Size(), 1);
    int vertices, edges, faces, volumes;
    places[1]->GetNbCells(vertices, edges, faces, volumes);
    // Six faces show that the diagnosis points at the faceted box; the plate would have one.
    EXPECT_EQ(faces, 6);
    diagnoses[1]->Release();
    error->Flush();
  }
}

TEST(PolyhedralBody, GoesThroughStreamsAndCopies) {
  Faceted run;
  QORBody* body = run.Of(Shapes::HollowBall(&run.factory, 10, 5), .05);
  const double volume = VolumeOf(body);
  QORVUXStream out(1);
  QORStreamedModel::Of(out).EnterAll(&run.factory);
  const QORMathStreamBuffer buffer = out.GetBuffer();
  QORVUXStream in(66, &buffer);
  QORGeoFactory other;
  in.SetFactory(&other);
  QORListPtrQORGeometry objects;
  QORStreamedModel::Of(in).GetAll(objects);
  // The body is read into a second factory and found there by the persistent tag it had in the
  // first.
  auto* read = dynamic_cast<QORBody*>(other.FindObjectFromTag(body->GetPersistentTag()));
  ASSERT_TRUE(read);
  QORCloneManager clones(&run.factory);
  clones.Add(read);
  clones.Run();
  auto moved = [&](const QORMathVector& iX) {
    // The matrix swaps y and z, so its determinant is minus the x of iX. With 1 it is a mirroring,
    // with -1 a rotation, and with -2 a rotation that also stretches x to double the volume. A
    // mirroring reverses the sense of triangles, yet the volume must stay positive.
    QORTransfoManager manager({QORMath3x3Matrix(iX, {0, 0, 1}, {0, 1, 0}), {1, 2, 3}}, &other);
    manager.Add(read);
    manager.Run();
    return static_cast<QORBody*>(manager.ReadImage(read));
  };
  const std::pair<QORBody*, double> images[] = {{read, 1},
                                                {static_cast<QORBody*>(clones.GetClone(read)), 1},
                                                {moved({1, 0, 0}), 1},
                                                {moved({-1, 0, 0}), 1},
                                                {moved({-2, 0, 0}), 2}};
  for (const auto& [image, size] : images) {
    EXPECT_TRUE(QORTopTools::IsAVUXPolyhedralTopology(image));
    EXPECT_TRUE(image->IsSound());
    EXPECT_NEAR(VolumeOf(image), size * volume, 1e-9 * volume);
  }
}

// Without a limit to their sides the mesher hands out the facets as they are; with one it cuts them in their planes.
TEST(PolyhedralBody, IsItsOwnMesh) {
  Faceted run;
  QORBody* body = run.Of(Shapes::Box(&run.factory, 100, 60, 10), .01);
  for (double side : {QORMathInfinite, 2.}) {
    const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
    mesh->Release();  // the handle keeps it
    const QORTessSettings settings(.01, side, QORPI / 4, 0, 2, 3, "");
    ASSERT_EQ(QORTessPolyMeshTessellator().Compute(body, settings, mesh, nullptr, ""), 0);
    double area = 0, longest = 0;
    // Triangles are numbered from 1 up to and including the maximum. The cross product of two
    // sides has twice the triangle's area as its length, hence the division by 2.
    for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
      QORMathPoint points[3];
      mesh->GetTriangle(t, corners);
      for (int k : {0, 1, 2}) mesh->GetPosition(corners[k], points[k]);
      for (int k : {0, 1, 2}) longest = std::max(longest, points[k].DistanceTo(points[(k + 1) % 3]));
      area += ((points[1] - points[0]) ^ (points[2] - points[0])).Norm() / 2;
    }
    // 2 · (100 · 60 + 100 · 10 + 60 · 10) = 15200, whether the facets are cut or not. Uncut, there
    // are two triangles for each of the six sides, so 12.
    EXPECT_NEAR(area, 15200, 1e-6);
    if (side > 2)
      EXPECT_EQ(mesh->GetMaxTriangle(), 12);
    else
      EXPECT_LE(longest, 2 + 1e-9);
  }
}

TEST(PolyhedralBody, OfRealParts) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    Faceted run;
    QORBody* exact = Parts::Read(&run.factory, part);
    QORMathBox room;
    exact->GetBox(room);
    // The tolerance grows with the part: .0005 of the diagonal, so .05 for a diagonal of 100. The
    // volume may differ by a layer of that thickness over the whole skin.
    const double tolerance = .0005 * room.GetDiagonal();
    QORBody* body = run.Of(exact, tolerance);
    EXPECT_NEAR(VolumeOf(body), VolumeOf(exact), tolerance * Measures::Area(exact));
  }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

// A plate 40 x 30 and a box 20 x 20 x 20, offset as a whole.
TEST(PolyhedralRoughOffset, SkinsAndSolids) {
  Faceted ofPlate, ofBox;
  QORBody* const plate = ofPlate.Of(Shapes::Rectangle(&ofPlate.factory, 40, 30), .01);
  QORBody* const box = ofBox.Of(Shapes::Box(&ofBox.factory, 20, 20, 20), .01);
  enum { Skin, Envelope, Thick };
  struct Case {
    const char* name;
    QORBody* body;
    double offset;
    int mode;
    double area, volume;  // 0 for skins
  };
  const double pi = std::numbers::pi;
  // Round the plate, the border of 140 adds half a cylinder of radius 2 and the corners together
  // one ball: area 16π, volume 32π/3. Round the box, 12 edges of 20 make 240 of quarter cylinders,
  // and its corners again one ball. Inside the box, 20 - 2 · 2 = 16 gives 16³ = 4096. As a skin,
  // the box grows with a negative offset and shrinks with a positive one.
  const Case cases[] = {
      {"over a plate", plate, 2, Skin, 1200, 0},
      {"under a plate", plate, -2, Skin, 1200, 0},
      {"round a plate", plate, 2, Envelope, 2400 + 140 * 2 * pi + 16 * pi, 4800 + 140 * 2 * pi + 32 * pi / 3},
      {"a thick plate", plate, 2, Thick, 2400 + 280, 2400},
      {"round a box", box, -2, Skin, 2400 + 240 * pi + 16 * pi, 8000 + 4800 + 240 * pi + 32 * pi / 3},
      {"all round a box", box, 2, Envelope, 2400 + 240 * pi + 16 * pi, 8000 + 4800 + 240 * pi + 32 * pi / 3},
      {"in a box", box, 2, Skin, 6 * 256, 4096},
      {"walls of a box", box, 2, Thick, 2400 + 6 * 256, 8000 - 4096},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    QORVUXJournalList journal;
    QORIPGMPolyhedralRoughOffset offset(test.body->GetFactory(), {nullptr, &journal}, test.body);
    offset.SetOffsetValue(test.offset);
    if (test.mode == Envelope) offset.SetEnvelopeMode(1);
    if (test.mode == Thick) offset.SetThickSurfaceMode(1);
    int level, failure;
    // Offset and mode are set before this call, which turns the allowed deviation of .2 into a
    // level. That level must be passed on before the run.
    ASSERT_EQ(offset.CheckInput(.2, level, failure), S_OK);
    offset.SetLevel(level);
    ASSERT_EQ(offset.Run(), 0);
    QORBody* const result = offset.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(QORTopTools::IsAVUXPolyhedralTopology(result));
    EXPECT_TRUE(result->IsSound());
    EXPECT_TRUE(JournalIsComplete({test.body}, result, &journal));
    EXPECT_LE(offset.GetMaxDeviation(), .2);
    // The offset is rough, so area and volume may be off by 3 percent, while the deviation itself
    // stays within the .2 asked for.
    EXPECT_NEAR(Measures::Area(result), test.area, .03 * test.area);
    int vertices, edges, faces, volumes;
    result->GetNbCells(vertices, edges, faces, volumes);
    EXPECT_EQ(volumes, test.volume ? 1 : 0);
    // An open skin has no volume to measure, so 0 is compared with 0 there.
    EXPECT_NEAR(test.volume ? VolumeOf(result) : 0, test.volume, .03 * test.volume);
  }
}

TEST(PolyhedralRoughOffset, TellsItsLimits) {
  Faceted run;
  QORIPGMPolyhedralRoughOffset offset(&run.factory, run.data, run.Of(Shapes::Rectangle(&run.factory, 40, 30), .01));
  int level, failure;
  offset.SetOffsetValue(2);
  // A deviation of 1e-4 is too fine and is refused with failure 2. The smallest one the operator
  // itself names must then be accepted.
  EXPECT_LT(offset.CheckInput(1e-4, level, failure), 0);
  EXPECT_EQ(failure, 2);
  EXPECT_EQ(offset.CheckInput(offset.GetMinDeviation(), level, failure), S_OK);
  offset.SetThickSurfaceMode(1);
  offset.SetOffsetValue(1e-3);
  // Now the deviation is generous but the thickness of 1e-3 is too small, which is failure 1. The
  // least offset it names is more than ten times as large.
  EXPECT_LT(offset.CheckInput(.1, level, failure), 0);
  EXPECT_EQ(failure, 1);
  EXPECT_GT(offset.GetMinOffsetValue(), .01);
}
