// Signatures of bodies and faces, and the search by them.
#include <gtest/gtest.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "Base/Trace.h"
#include "BodySignature.h"
#include "Maths/LinePlaneFrame.h"
#include "Signatures/Settings.h"
#include "Signatures/ShapeLibrary.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// The caller owns the signature. Tests that compare a body with its moved copy ask for more
// samples, since the noise of random points shrinks as their number grows.
std::unique_ptr<QORBodySignature> Sign(QORBody* iBody, unsigned int iSamples = 2000) {
  return std::unique_ptr<QORBodySignature>(QORBodySignature::Create(iBody, iSamples, 32, nullptr));
}

// Holds the reference that New hands out and gives it back at the end of the scope, also when an
// ASSERT leaves the test early.
struct Library {
  explicit Library(unsigned int iSamples = 2000) : _library(ShapeLibrary::New(iSamples, 32, nullptr)) {}
  ~Library() { _library->Release(); }
  ShapeLibrary* operator->() const { return _library; }

 private:
  ShapeLibrary* _library;
};

// GetCells chooses by dimension: 2 for faces, 1 for edges, 0 for vertices. The list counts from 1.
QORListPtrQORCell FacesOf(QORBody* iBody) {
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  return faces;
}

/// A copy that lies somewhere else, with its faces in whatever order they come.
struct MovedCopy {
  explicit MovedCopy(QORBody* iBody)
      : body(Shapes::Moved(iBody->GetFactory(), iBody, {30, -7, 11}, {1, 2, 3}, 0.7)),
        _motion(QORMathLine(QORMathPoint(30, -7, 11), QORMathVector(1, 2, 3)), 0.7) {}
  // Finds the image by place, not by rank: a point of the original face goes through the same
  // motion as the body, and the face of the copy at that place is the answer.
  QORFace* ImageOf(QORCell* iFace) const {
    QORMathPoint place;
    iFace->GetReferencePoint(place);
    return Shapes::FaceAt(body, _motion * place);
  }
  QORBody* const body;

 private:
  // Must repeat the axis and the angle given to Shapes::Moved above; with other numbers ImageOf
  // would look where the copy does not lie.
  const QORMathTransformation _motion;
};

}  // namespace

TEST(SigMesh, CellsKeepTheirMeasures) {
  QORGeoFactory factory;
  // Caps of the cylinder end on its side, and their triangles with all corners.
  for (QORBody* body :
       {Shapes::Box(&factory, 10, 20, 30), Shapes::Cylinder(&factory, 5, 20), Shapes::Cone(&factory, 8, 0, 10),
        Shapes::Torus(&factory, 20, 5), Shapes::LBracket(&factory), Shapes::HollowBall(&factory, 10, 4)}) {
    const auto mesh = QORTake(new QORSignatureBodyMesh(body, nullptr));
    for (int i = 1; i <= mesh->GetNbFaces(); i++) {
      double area;
      QORTake(mesh->CreateShapeForFace(i))->GetArea(area);
      // Triangles only come near a curved face, so areas may differ by a twentieth. The chords of
      // curved edges get the same allowance below.
      EXPECT_NEAR(area, Measures::Area(mesh->GetFace(i)), 0.05 * area) << i;
    }
    QORListPtrQORCell edges;
    body->GetCells(1, edges);
    // Takes it that the mesh numbers edges in the order of GetCells, counted from 1; the vertices
    // below rely on the same.
    for (int i = 1; i <= edges.Size(); i++) {
      double length;
      QORTake(mesh->CreateShapeForEdge(i))->GetLength(length);
      EXPECT_NEAR(length, edges[i]->CastToEdge()->GetLength(), 0.05 * length) << i;
    }
    QORListPtrQORCell vertices;
    body->GetCells(0, vertices);
    for (int i = 1; i <= vertices.Size(); i++) {
      PointOnVertex place;
      QORMathPoint point;
      ASSERT_EQ(QORTake(mesh->CreateShapeForVertex(i))->GetPoint(place), S_OK);
      vertices[i]->CastToVertex()->GetMathPoint(point);
      // Vertices are not approximated, so here only rounding is allowed.
      EXPECT_NEAR(place.GetPoint().DistanceTo(point), 0, 1e-6) << i;
    }
  }
}

// All three bodies are convex and hold the origin inside, so the way from the origin to a point of
// the surface leads outwards and its product with an inward normal is negative. On the box side x
// = 5 that is 5 * -1 = -5. The cone is lowered by 3 to get the origin inside.
TEST(SigMesh, NormalsPointIntoTheMatter) {
  QORGeoFactory factory;
  for (QORBody* body : {Shapes::Sphere(&factory, 10), Shapes::Box(&factory, 10, 10, 10, {-5, -5, -5}),
                        Shapes::Cone(&factory, 8, 0, 10, {0, 0, -3})}) {
    const auto mesh = QORTake(new QORSignatureBodyMesh(body, nullptr));
    const auto shape = QORTake(mesh->CreateShapeForBody());
    for (int i = 0; i < 1000; i++) {
      PointOnFace place;
      ASSERT_EQ(shape->GetRandomPoint(place), S_OK);
      ASSERT_LT((place.GetPoint() - QORMathPoint()) * place.GetNormal(), 0);
    }
  }
}

TEST(SigMesh, ShapesAreMadeOnce) {
  QORGeoFactory factory;
  const auto mesh = QORTake(new QORSignatureBodyMesh(Shapes::Box(&factory, 1, 2, 3), nullptr));
  const auto shape = QORTake(mesh->CreateShapeForFace(3));
  // Compares the objects, not their contents: the second call must hand out the very shape that
  // the first one made.
  EXPECT_EQ(QORTake(mesh->CreateShapeForFace(3)), shape);
  double all, without;
  // A box has six faces, so leaving out number 7 leaves out nothing and the whole area remains: 2
  // * (1 * 2 + 1 * 3 + 2 * 3) = 22.
  QORTake(mesh->CreateShapeForBodyWithoutOneFace(7))->GetArea(all);
  QORTake(mesh->CreateShapeForBodyWithoutOneFace(1))->GetArea(without);
  EXPECT_NEAR(all, 22, 1e-9);
  EXPECT_NEAR(without, 22 - Measures::Area(mesh->GetFace(1)), 1e-9);
}

// Each edge of a lone rectangle borders one face only. Its shape exists all the same, but has a
// length of exactly 0.
TEST(SigMesh, FreeEdgesAreNeverSampled) {
  QORGeoFactory factory;
  const auto mesh = QORTake(new QORSignatureBodyMesh(Shapes::Rectangle(&factory, 10, 10), nullptr));
  double length;
  QORTake(mesh->CreateShapeForEdge(1))->GetLength(length);
  EXPECT_EQ(length, 0);
}

// Of two places on a line three in four pairs are nearer to each other than half its length; all look the same way.
TEST(SigBody, ALineHasASignatureToo) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 20, 30);
  const auto mesh = QORTake(new QORSignatureBodyMesh(box, nullptr));
  QORVUXOutput told("", 3);
  // The generator prints to the current output, so the test puts its own in place to read the
  // numbers. The former one must come back before the first ASSERT, or a failure would leave a
  // pointer to a local that is gone.
  QORVUXOutput* const before = QORVUXOutput::SetCurrent(&told);
  const bool isMeasured =
      QORShapeSignatureGenerator(box, 4000, 2, nullptr).ComputeSignatures1D(QORTake(mesh->CreateShapeForEdge(1)));
  QORVUXOutput::SetCurrent(before);
  ASSERT_TRUE(isMeasured);
  double near = 0, alike = 0;
  const std::string text = told.Get();
  // The first line printed for each measure is its lower bin. With two bins that is the share of
  // pairs nearer than half the length: 1 - 0.5 * 0.5 = 0.75.
  ASSERT_EQ(std::sscanf(text.c_str(), "SS,D2,%lf", &near), 1) << text;
  ASSERT_NE(text.find("SS,A2,"), std::string::npos) << text;
  ASSERT_EQ(std::sscanf(text.c_str() + text.find("SS,A2,"), "SS,A2,%lf", &alike), 1) << text;
  EXPECT_NEAR(near, 0.75, 0.03);
  EXPECT_EQ(alike, 1);
}

TEST(SigBody, ABodyKeepsItsSignatureWhereverItLies) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  const MovedCopy moved(bracket);
  // Many samples for the two that must agree closely; the ball differs so much that the default
  // number will do.
  const auto signature = Sign(bracket, 10000), same = Sign(moved.body, 10000),
             other = Sign(Shapes::Sphere(&factory, 9));
  // Exactly 0, as both sides hold the same samples. The moved copy is allowed some noise, though
  // far less than the distance to another shape.
  EXPECT_EQ(signature->ComputeDistance(*signature), 0);
  EXPECT_LT(signature->ComputeDistance(*same), 0.002);
  EXPECT_GT(signature->ComputeDistance(*other), 0.1);
  for (QORCell* face : FacesOf(bracket)) {
    // Records are paired through ImageOf, since the faces of the copy may come in another order.
    const FaceSignatureRecord *record = signature->FindRecord(face), *image = same->FindRecord(moved.ImageOf(face));
    ASSERT_TRUE(record && image);
    EXPECT_LT(record->Distance(*image), 0.005) << face->GetPersistentTag();
    EXPECT_NEAR(record->GetAreaRatio(), Measures::Area(face) / Measures::Area(bracket), 0.01);
  }
}

// One signature measures all faces in one call, the other measures them one by one, last face
// first, in an arena of one thread. Both must come to the same numbers to the last bit, so the
// points drawn for a face may not depend on the order or on the thread.
TEST(SigBody, AFaceIsMeasuredAlikeInAnyOrderOnAnyNumberOfThreads) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  const QORListPtrQORCell faces = FacesOf(bracket);
  const auto all = Sign(bracket);
  all->MeasureFaces(faces);
  // Draws a number in between, so that a generator which just carried on would give the second
  // signature other points.
  RandomNumberGen::rand0to1();
  std::unique_ptr<QORBodySignature> single;
  tbb::task_arena(1).execute([&] {
    single = Sign(bracket);
    for (int i = faces.Size(); i > 0; i--) single->FindRecord(faces[i]);
  });
  for (QORCell* face : faces) EXPECT_EQ(all->FindRecord(face)->Distance(*single->FindRecord(face)), 0);
  EXPECT_EQ(all->ComputeDistance(*single), 0);
}

TEST(SigBody, LoopsCountAsFarAsTheirWeight) {
  QORGeoFactory factory;
  QORBody *bracket = Shapes::LBracket(&factory), *box = Shapes::Box(&factory, 40, 20, 4);
  const auto first = Sign(bracket), second = Sign(box);
  // The point lies on the underside of the bracket, on a face with an outer border and a hole,
  // hence two loops.
  const FaceSignatureRecord* withHole = first->FindRecord(Shapes::FaceAt(bracket, {30, 3, 0}));
  const FaceSignatureRecord* without = second->FindRecord(Shapes::FaceAt(box, {20, 10, 0}));
  ASSERT_TRUE(withHole && without);
  ASSERT_EQ(withHole->GetLoops().size(), 2u);
  const double distance = withHole->Distance(*without);
  SignatureWeights noLoops;
  noLoops.loops = 0;
  // The same two records without the share of the loops, so the difference of both distances is
  // that share alone.
  const double plain = withHole->Distance(*without, noLoops);
  EXPECT_NEAR(distance - plain, 1, 1e-12);  // other numbers of loops
}

TEST(SigBody, ASingleFaceHasARecordAndAWireHasNone) {
  QORGeoFactory factory;
  QORBody *sheet = Shapes::SplineFace(&factory), *wire = Shapes::Circle(&factory, 5);
  EXPECT_TRUE(Sign(sheet)->FindRecord(FacesOf(sheet)[1]));
  // A body without faces still gets a signature; it merely has no record to find.
  const auto signature = Sign(wire);
  ASSERT_TRUE(signature);
  EXPECT_FALSE(signature->FindRecord(Shapes::EdgeAt(wire, {})));
}

TEST(SigBody, PrintsItsHistograms) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  const auto mesh = QORTake(new QORSignatureBodyMesh(box, nullptr));
  QORVUXOutput text(QORUnicodeString(), 3);
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&text);
  QORShapeSignatureGenerator generator(box, 100, 8, nullptr);
  const bool done = generator.ComputeSignatures2D(QORTake(mesh->CreateShapeForBody()));
  QORVUXOutput::SetCurrent(former);
  EXPECT_TRUE(done);
  const std::string printed = text.Get();
  // Nine histograms of 8 bins each, with a line for each bin: 72 lines.
  EXPECT_EQ(std::count(printed.begin(), printed.end(), '\n'), 9 * 8);
  EXPECT_NE(printed.find("SS,FieldPush_COG,"), std::string::npos);
}

TEST(SimilarityTree, GivesPointsByDistanceWithoutLookingAtAll) {
  // Clusters of four dimensions, and a distance that the coordinates tell in part only.
  constexpr int count = 2000, dimension = 4;
  std::vector<float> points;
  std::vector<double> extra;
  for (int i = 0; i < count; i++) {
    // Point i belongs to cluster i % 20, which makes 20 clusters of 100 points. All four
    // coordinates lie within 0.1 above the number of the cluster.
    for (int k = 0; k < dimension; k++) points.push_back(float(i % 20 + 0.1 * RandomNumberGen::rand0to1()));
    // A part of the distance that the tree cannot see. It is never negative, so a bound from the
    // coordinates alone stays a lower bound.
    extra.push_back(0.01 * RandomNumberGen::rand0to1());
  }
  // The middle of cluster 7.
  const std::vector<float> from(dimension, 7.05f);
  int asked = 0;
  // The full distance, counted at each call. The square of the way between the points plus the
  // hidden part.
  auto distanceOf = [&](int i) {
    double distance = extra[i];
    for (int k = 0; k < dimension; k++) distance += std::pow(double(points[i * dimension + k]) - from[k], 2);
    return asked++, distance;
  };
  std::vector<std::pair<double, int>> expected;
  for (int i = 0; i < count; i++) expected.emplace_back(distanceOf(i), i);
  std::sort(expected.begin(), expected.end());
  // The brute force list above asked for every point; from here on only the walk is counted.
  asked = 0;
  const SimilarityTree tree(points, count);
  SimilarityTree::Walk walk(tree, from, distanceOf);
  int point;
  double distance;
  for (int i = 0; i < count; i++) {
    ASSERT_TRUE(walk.Next(point, distance));
    ASSERT_EQ(point, expected[i].second) << i;
    if (i == 50) {
      // Points of cluster 7 are at most 4 * 0.05 * 0.05 + 0.01 = 0.02 away, those of clusters 6
      // and 8 at least 4 * 0.95 * 0.95 = 3.61. So the first 51 answers need no look at any other
      // cluster.
      EXPECT_LE(asked, 100);  // those of one cluster
    }
  }
  // After the last point the walk reports its end instead of giving a point again.
  EXPECT_FALSE(walk.Next(point, distance));
}

TEST(ShapeLibrary, FindsTheImageOfEachFace) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::BentSheet(&factory);
  const MovedCopy moved(bracket);
  const Library library;
  QORMathPoint centre;
  // The library does not know the body yet. The searches below make it known, and the same
  // question succeeds at the end of the test.
  EXPECT_EQ(library->GetCentreOfMass(bracket, centre), E_FAIL);
  for (QORCell* face : FacesOf(bracket)) {
    QORListPtrQORFace found, skipped;
    QORRawColldouble distances;
    QORFace* const image = moved.ImageOf(face);
    ASSERT_EQ(library->FindSimilarFaces(face->CastToFace(), bracket, moved.body, skipped, found, distances, 0.9), S_OK);
    // Locate counts from 1 and gives 0 for a face that is not in the list.
    const int rank = found.Locate(image);
    ASSERT_GE(rank, 1);
    EXPECT_EQ(found.Size(), distances.Size());
    EXPECT_LT(distances[rank] - distances[1], 0.01);  // the first one, or the mirror image of that
    EXPECT_TRUE(std::is_sorted(distances.begin(), distances.end()));
    // Second search with the image left out. Both lists are emptied first, so what is found there
    // comes from this search alone.
    skipped.Append(image), found.RemoveAll(), distances.RemoveAll();
    library->FindSimilarFaces(face->CastToFace(), bracket, moved.body, skipped, found, distances, 0.9);
    EXPECT_FALSE(found.Locate(image));
  }
  EXPECT_EQ(library->GetCentreOfMass(bracket, centre), S_OK);
}

TEST(ShapeLibrary, AnswersAlikeWhetherItLooksAtAllFacesOrAtFew) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::StuddedPlate(&factory, 5);  // 131 faces
  const MovedCopy moved(plate);
  QORFace* const face = Shapes::FaceAt(plate, {});
  const Library library(500);
  QORListPtrQORFace all, few, skipped;
  QORRawColldouble distances, again;
  library->FindSimilarFaces(face, plate, moved.body, skipped, all, distances, 0.9);
  ASSERT_GE(all.Size(), 1);
  // Leaves out up to 60 faces that were no answer anyway. This makes the search smaller without
  // touching its result, so faces, order and distances must be the same as before.
  for (QORCell* other : FacesOf(moved.body))
    if (skipped.Size() < 60 && !all.Locate(other->CastToFace())) skipped.Append(other->CastToFace());
  library->FindSimilarFaces(face, plate, moved.body, skipped, few, again, 0.9);
  EXPECT_EQ(few, all);
  EXPECT_EQ(again, distances);
}

TEST(ShapeLibrary, KnowsTheFacesOfAllKindsOfBodies) {
  QORGeoFactory factory;
  const std::pair<const char*, QORBody*> bodies[] = {
      {"two solids with a common face", Shapes::TwinBoxes(&factory)},
      {"three faces on one edge", Shapes::ThreeFacesOnOneEdge(&factory)},
      {"a hollow ball", Shapes::HollowBall(&factory, 10, 4)},
      {"an open box", Shapes::OpenBox(&factory)},
      {"a closed spline", Shapes::ClosedSpline(&factory)},
      {"a sheet with a hole", Shapes::RectangleWithHole(&factory)},
  };
  for (const auto& [name, body] : bodies) {
    SCOPED_TRACE(name);
    const Library library(500);
    for (QORCell* face : FacesOf(body)) {
      QORListPtrQORFace found;
      QORRawColldouble distances;
      // The body is searched for its own faces, so each must find itself at a distance of exactly
      // 0. Its rank is left open, as equal faces can stand before it.
      ASSERT_EQ(library->FindSimilarFaces(face->CastToFace(), body, body, {}, found, distances, 0.9), S_OK);
      const int rank = found.Locate(face->CastToFace());
      ASSERT_GE(rank, 1);
      EXPECT_EQ(distances[rank], 0);
    }
  }
}

TEST(ShapeLibrary, RanksBodies) {
  QORGeoFactory factory;
  QORBody *box = Shapes::Box(&factory, 10, 20, 30), *similar = Shapes::Box(&factory, 10, 20, 33),
          *ball = Shapes::Sphere(&factory, 10);
  const Library library;
  QORListPtrQORBody found, leftOut;
  // The library starts empty, yet the box is found: the search itself adds the body it is asked
  // about.
  EXPECT_EQ(library->FindSimilarBodies(box, leftOut, found), S_OK);
  ASSERT_EQ(found.Size(), 1);
  EXPECT_EQ(found[1], box);
  library->AddBody(ball), library->AddBody(similar);
  leftOut.Append(box), found.RemoveAll();
  library->FindSimilarBodies(box, leftOut, found);
  // Both other bodies come back, the ball too: the search ranks and does not drop the unlike one.
  // Three units more in height are nearer than a ball.
  ASSERT_EQ(found.Size(), 2);
  EXPECT_EQ(found[1], similar);
}

TEST(ShapeLibrary, FindsPairsOfFaces) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::BentSheet(&factory);
  const MovedCopy moved(bracket);
  const Library library;
  const std::pair<QORMathPoint, QORMathPoint> pairs[] = {{{10, 10, 0}, {0, 10, 1}}, {{0, 10, 1}, {10, 10, 2}}};
  for (const auto& [first, second] : pairs) {
    QORListPtrQORCell pair, expected, group;
    for (const QORMathPoint& place : {first, second}) {
      pair.Append(Shapes::FaceAt(bracket, place));
      // The list counts from 1, so its size is the rank of the face just appended.
      expected.Append(moved.ImageOf(pair[pair.Size()]));
    }
    SimilarCellGroups* groups = nullptr;
    ASSERT_EQ(library->FindSimilarFaceGroups(pair, bracket, moved.body, {}, groups), S_OK);
    ASSERT_GE(groups->GetCount(), 1);
    EXPECT_EQ(groups->GetItem(1, group), S_OK);
    // Equal as lists: the group names the partners in the order in which the pair was given.
    EXPECT_EQ(group, expected);
    // One past the end fails and leaves the group of the call before untouched.
    EXPECT_EQ(groups->GetItem(groups->GetCount() + 1, group), E_FAIL);
    EXPECT_EQ(group, expected);
    // Each search hands out a new object, so the first must be released before the pointer is used
    // again.
    groups->Release();
    // Only the two images may take part here, which leaves a single group.
    ASSERT_EQ(library->FindSimilarFaceGroupsAmong(pair, bracket, moved.body, expected, groups), S_OK);
    EXPECT_EQ(groups->GetCount(), 1);
    groups->Release();
  }
}

TEST(ShapeLibrary, NothingIsKnownOfEdgesAndVertices) {
  QORGeoFactory factory;
  // Two equal boxes, so that the empty answers cannot come from a lack of partners. The calls
  // still succeed.
  QORBody *box = Shapes::Box(&factory, 10, 20, 30), *same = Shapes::Box(&factory, 10, 20, 30);
  const Library library(100);
  QORListPtrQOREdge edges;
  QORListPtrQORVertex vertices;
  EXPECT_EQ(library->FindSimilarEdges(Shapes::EdgeAt(box, {}), box, same, {}, edges), S_OK);
  EXPECT_EQ(library->FindSimilarVertices(Shapes::VertexAt(box, {}), box, same, {}, vertices), S_OK);
  EXPECT_EQ(edges.Size() + vertices.Size(), 0);
}
