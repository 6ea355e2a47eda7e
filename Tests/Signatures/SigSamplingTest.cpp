// Random points on shapes, what is measured on them, and the histograms of that.
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Signatures/Histogram.h"
#include "Signatures/Measures.h"
#include "Signatures/Shapes.h"

using Utils = SignatureGeneratorUtilsBase;

namespace {

// A new shape starts with one reference and QORVar adds its own. Release gives up the first, so
// the shape lives just as long as its holders.
template <class Shape, class... Arguments>
QORVar<Shape> Make(const Arguments&... iArguments) {
  QORVar<Shape> shape(new Shape(iArguments...));
  shape->Release();
  return shape;
}

// The list holds bare pointers without a type, so each shape is turned into a ShapeBase first:
// whoever reads the list can only cast back to the type that went in. A null pointer stays null
// and goes into the list too.
template <class Shape>
QORRawCollPV ListOf(std::initializer_list<Shape*> iShapes) {
  QORRawCollPV list;
  for (Shape* shape : iShapes) list.Append(static_cast<ShapeBase*>(shape));
  return list;
}

// A place on the x axis with the tangent along it. A null normal means that the face on that side
// is not known.
PointOnEdge EdgePlace(double iX, const QORMathDirection* iLeft = nullptr) {
  return PointOnEdge(QORMathPoint(iX, 0, 0), QORMathI, iLeft, nullptr);
}

// Half a square in the plane z = 0 with its right angle at iX, so its area is iSide * iSide / 2.
// The caller must release it.
ShapeTriangle* NewTriangle(double iX, double iSide) {
  return new ShapeTriangle({{iX, 0, 0}, QORMathK}, {{iX + iSide, 0, 0}, QORMathK}, {{iX, iSide, 0}, QORMathK});
}

}  // namespace

TEST(SigShapes, DistancesOnASegmentFallEvenly) {
  // Of two random points on a segment of length 1 the distance is d with density 2 (1 - d).
  const auto bar = Make<ShapeBar>(EdgePlace(0), EdgePlace(1));
  constexpr unsigned samples = 100000;
  Histogram distances(samples, 4);
  for (unsigned i = 0; i < samples; i++) {
    PointOnEdge first, second;
    bar->GetRandomPoint(first), bar->GetRandomPoint(second);
    distances.AddSample(Utils::D2(first.GetPoint(), second.GetPoint()));
  }
  distances.GenerateHistogram(0, 1);
  // The integral of the density over each quarter. For the first: 2 * 1/4 - 1/16 = 7/16; the four
  // add up to 1.
  const double expected[] = {7. / 16, 5. / 16, 3. / 16, 1. / 16};
  // With 100000 samples the first bin strays by about 0.0016, so the limit is some three times
  // that. Bins are counted from 1.
  for (int i = 0; i < 4; i++) EXPECT_NEAR(distances.Get()[i + 1], expected[i], 0.005);
}

TEST(SigShapes, TriangleHasAreaCentreAndInnerPoints) {
  const auto triangle = QORVar<ShapeTriangle>(NewTriangle(0, 1));
  triangle->Release();
  double area, perimeter;
  QORMathPoint centre;
  EXPECT_EQ(triangle->Mass(area), S_OK);
  EXPECT_EQ(triangle->CentreOfMass(centre), S_OK);
  triangle->GetPerimeter(perimeter);
  EXPECT_NEAR(area, 0.5, 1e-12);
  EXPECT_NEAR(perimeter, 2 + std::sqrt(2), 1e-12);
  EXPECT_NEAR(centre.DistanceTo({1. / 3, 1. / 3, 0}), 0, 1e-12);
  QORMathVector sum;
  for (int i = 0; i < 20000; i++) {
    PointOnFace place;
    triangle->GetRandomPoint(place);
    const QORMathPoint& p = place.GetPoint();
    ASSERT_TRUE(p[0] >= 0 && p[1] >= 0 && p[0] + p[1] <= 1 + 1e-12);
    sum += p - QORMathPoint();
  }
  // The mean of evenly spread points is the centre of mass. Points that crowd towards a corner
  // would pass the check of the borders above but fail here.
  EXPECT_NEAR((sum / 20000 - (centre - QORMathPoint())).Norm(), 0, 0.01);
}

TEST(SigShapes, SetsPickByMeasure) {
  const auto one = Make<ShapeBar>(EdgePlace(0), EdgePlace(1)), three = Make<ShapeBar>(EdgePlace(1), EdgePlace(4));
  // The null entry takes no rank: the bar of length 1 is the first and the bar of length 3 the
  // second.
  const auto set = Make<ShapeSetOf1DShapes>(ListOf<ShapeBar>({one, nullptr, three}));
  // Locate takes a place along the summed lengths, 0 to 1 for the first bar and up to 4 for the
  // second. The common end at 1 still belongs to the first, and places outside give 0.
  const std::pair<double, int> places[] = {{0.5, 1}, {1.0, 1}, {1.0001, 2}, {4.0, 2}, {4.0001, 0}, {-0.1, 0}};
  for (auto [place, rank] : places) EXPECT_EQ(set->Locate(place), rank) << place;
  QORMathPoint centre;
  EXPECT_EQ(set->CentreOfMass(centre), S_OK);
  // Weighted by length: (1 * 0.5 + 3 * 2.5) / 4 = 2.
  EXPECT_NEAR(centre[0], 2, 1e-12);  // of the segment from 0 to 4
  int inFirst = 0;
  for (int i = 0; i < 20000; i++) {
    PointOnEdge point;
    ASSERT_EQ(set->GetRandomPoint(point), S_OK);
    inFirst += point.GetPoint()[0] < 1;
  }
  // The first bar has 1 of 4 units of length and must get a quarter of the points, not half of
  // them.
  EXPECT_NEAR(inFirst / 20000., 0.25, 0.01);

  const auto empty = Make<ShapeSetOf2DShapes>(QORRawCollPV());
  PointOnFace nowhere;
  double area = -1;
  // An empty set has no point and no centre, but its area is a proper 0. The -1 above shows that
  // the value is really written.
  EXPECT_EQ(empty->GetRandomPoint(nowhere), E_FAIL);
  EXPECT_EQ(empty->CentreOfMass(centre), E_FAIL);
  EXPECT_EQ(empty->GetArea(area), S_OK);
  EXPECT_EQ(area, 0);
}

TEST(SigShapes, ASetWithoutOneShapeIsTheOthers) {
  // Ten apart in x, so that a point tells its triangle: int(x / 10) + 1 is the rank, as with x =
  // 11.5 for the second. The second is larger, with area 2 against 0.5, so a wrong rank shows in
  // the measures.
  QORVar<ShapeTriangle> triangles[] = {NewTriangle(0, 1), NewTriangle(10, 2), NewTriangle(20, 1)};
  for (auto& triangle : triangles) triangle->Release();
  const auto all = Make<ShapeSetOf2DShapes>(ListOf<ShapeTriangle>({triangles[0], triangles[1], triangles[2]}));
  for (int leftOut = 1; leftOut <= 3; leftOut++) {
    QORRawCollPV others;
    for (int i = 1; i <= 3; i++)
      if (i != leftOut) others.Append(static_cast<ShapeBase*>(static_cast<ShapeTriangle*>(triangles[i - 1])));
    // The same shapes put together directly; area and centre of the set without one must match it.
    // Without the second both areas are 1.
    const auto expected = Make<ShapeSetOf2DShapes>(others);
    const QORVar<ShapeSetWithoutOne> without(new ShapeSetWithoutOne(all, leftOut));
    without->Release();
    double area, expectedArea;
    QORMathPoint centre, expectedCentre;
    without->Mass(area), expected->Mass(expectedArea);
    without->CentreOfMass(centre), expected->CentreOfMass(expectedCentre);
    EXPECT_NEAR(area, expectedArea, 1e-12);
    EXPECT_NEAR(centre.DistanceTo(expectedCentre), 0, 1e-12);
    for (int i = 0; i < 3000; i++) {
      PointOnFace place;
      ASSERT_EQ(without->GetRandomPoint(place), S_OK);
      ASSERT_NE(int(place.GetPoint()[0] / 10) + 1, leftOut);
    }
  }
}

TEST(SigShapes, SidesOfAnEdgeAreKnownWhereBothEndsKnowThem) {
  const QORMathDirection up = QORMathK;
  const auto both = Make<ShapeBar>(EdgePlace(0, &up), EdgePlace(1, &up));
  const auto oneEnd = Make<ShapeBar>(EdgePlace(0, &up), EdgePlace(1));
  PointOnEdge point;
  QORMathDirection normal;
  both->GetRandomPoint(point);
  EXPECT_EQ(point.GetLeftFaceNormal(normal), S_OK);
  EXPECT_NEAR((normal - up).Norm(), 0, 1e-12);
  const QORVar<ShapeReversed> back(new ShapeReversed(both));
  back->Release();
  back->GetRandomPoint(point);
  // Walking the edge backwards swaps the sides: the normal known on the left is now on the right,
  // and the tangent turns round.
  EXPECT_EQ(point.GetLeftFaceNormal(normal), E_FAIL);
  EXPECT_EQ(point.GetRightFaceNormal(normal), S_OK);
  EXPECT_NEAR(point.GetTangent()[0], -1, 1e-12);
  oneEnd->GetRandomPoint(point);
  EXPECT_EQ(point.GetLeftFaceNormal(normal), E_FAIL);
  // The normal still held the z direction from the call before, so this shows that the failing
  // call writes the x direction.
  EXPECT_EQ(normal[0], 1);
}

TEST(SigShapes, OppositeNormalsOfAVertexHaveNoMean) {
  // The two cancel out and their sum has no direction. The vertex still counts as having normals,
  // and its mean falls back to the x direction.
  QORMathDirection up(0.1, 0.2, 0.3), down(-0.1, -0.2, -0.3);
  QORListPtrQORMathDirection normals;
  normals.Append(&up), normals.Append(&down);
  const PointOnVertex vertex({1, 2, 3}, {}, normals);
  EXPECT_TRUE(vertex.HasNormals());
  EXPECT_FALSE(vertex.HasTangents());
  EXPECT_EQ(vertex.GetNormal()[0], 1);
}

TEST(SigShapes, SequencesRepeatWhateverCameBefore) {
  RandomNumberGen::Restart();
  const double first = RandomNumberGen::rand0to1();
  // The sequence must move on; otherwise a generator that always gives the same number would pass
  // the last check.
  EXPECT_NE(RandomNumberGen::rand0to1(), first);
  RandomNumberGen::Restart();
  EXPECT_EQ(RandomNumberGen::rand0to1(), first);
}

TEST(SigHistogram, BinsSamples) {
  struct Case {
    std::vector<double> samples;
    double lower, upper;
    std::vector<double> bins;
  };
  // With four bins over 0 to 4, sample 3 and the upper end 4 share the last bin, 2 of 5 or 0.4.
  // Samples outside go to the nearest end bin, a range without width puts all into the first, and
  // no samples give zeros instead of a division by 0.
  const Case cases[] = {
      {{0, 1, 2, 3, 4}, 0, 4, {0.2, 0.2, 0.2, 0.4}},
      {{-1, 5}, 0, 4, {0.5, 0, 0, 0.5}},
      {{1, 2, 3}, 2, 2, {1, 0, 0, 0}},
      {{}, 0, 4, {0, 0, 0, 0}},
      // A right angle up to rounding: both halves belong together.
      {{QORPIBY2 - 1e-12, QORPIBY2, QORPIBY2 + 1e-12, 0}, 0, QORPI, {0.25, 0, 0.75, 0}},
  };
  for (const Case& test : cases) {
    Histogram histogram(10, 4);
    for (double sample : test.samples) histogram.AddSample(sample);
    histogram.GenerateHistogram(test.lower, test.upper);
    EXPECT_EQ(std::vector<double>(histogram.Get().begin(), histogram.Get().end()), test.bins);
  }
}

TEST(SigHistogram, ComesBackFromAStream) {
  Histogram written(3, 2);
  for (double sample : {1., 2., 4.}) written.AddSample(sample);
  written.GenerateHistogram(0, 4);
  QORMathStream out;
  written.Write(out);
  QORMathStream in{QORMathStreamBuffer(out.GetFields())};
  // Starts with other sizes than those written, so the checks below hold only if Read replaces
  // them.
  Histogram read(0, 5);
  read.Read(in);
  EXPECT_EQ(read.SampleMin(), 1);
  EXPECT_EQ(read.SampleMax(), 4);
  EXPECT_EQ(read.GetNbSamples(), 3);
  EXPECT_EQ(read.Get().Size(), 2);
  EXPECT_EQ(read.SquareL2Norm(written), 0);
}

// The fields are written by hand in the order in which Read takes them. The last one claims over
// two thousand million samples and none follow, so Read must end with an error, which Run catches
// and returns.
TEST(SigHistogram, RefusesCountsThatTheStreamCannotHold) {
  QORMathStream out;
  out.WriteULong(0), out.WriteULong(2);
  for (int i = 0; i < 4; i++) out.WriteDouble(0);
  out.WriteBoolean(1);
  out.WriteULong(0x7fffffff);  // samples
  QORMathStream in{QORMathStreamBuffer(out.GetFields())};
  Histogram read(0, 2);
  QORError* error = VUXTkCompatCtx::Run([&] { read.Read(in); });
  ASSERT_TRUE(error);
  error->Flush();
}

TEST(SigHistogram, PrintsALineForEachBin) {
  QORRawColldouble values;
  for (double value : {0.125, 0.875}) values.Append(value);
  QORVUXOutput out(QORUnicodeString(), 3);
  // Without a name the value follows the prefix directly; with one, as in the next call, the name
  // gets a field of its own.
  HistogramBase(values).PrintHistogram(out, "SS,D2", nullptr);
  HistogramBase(values).PrintHistogram(out, "SS,7", "Tilt");
  EXPECT_STREQ(out.Get(), "SS,D2,0.125\nSS,D2,0.875\nSS,7,Tilt,0.125\nSS,7,Tilt,0.875\n");
}

TEST(SigMeasures, DistancesBySide) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  struct Case {
    QORMathPoint p1, p2;
    QORMathDirection n1, n2;
    double pp, pn, np, nn;  // the distance, or 0
  };
  // The letters tell how each normal lies to the way from the second point to the first: P along
  // it, N against it. In the slab that way is +z, so normals up and down give PN. A normal at a
  // right angle counts as P, as the first and last cases show.
  const Case cases[] = {
      {{0, 0, 0}, {3, 4, 0}, QORMathK, QORMathK, 5, 0, 0, 0},      // on one plane
      {{0, 0, 2}, {0, 0, 0}, QORMathK, {0, 0, -1}, 0, 2, 0, 0},    // two sides of a slab, looking out
      {{0, 0, 2}, {0, 0, 0}, {0, 0, -1}, QORMathK, 0, 0, 2, 0},    // looking in
      {{0, 0, 2}, {0, 0, 0}, {0, 0, -1}, {0, 0, -1}, 0, 0, 0, 2},  // both against the way
      {{0, 0, 2}, {0, 0, 0}, QORMathI, QORMathK, 2, 0, 0, 0},      // in the tangent plane of the first
  };
  for (const Case& t : cases) {
    EXPECT_DOUBLE_EQ(Utils::D2PP(t.p1, t.p2, t.n1, t.n2, tolerance), t.pp);
    EXPECT_DOUBLE_EQ(Utils::D2P(t.p1, t.p2, t.n1, t.n2, tolerance), t.pp);
    EXPECT_DOUBLE_EQ(Utils::D2N(t.p1, t.p2, t.n1, t.n2, tolerance), t.pn);
    EXPECT_DOUBLE_EQ(Utils::D2_NP(t.p1, t.p2, t.n1, t.n2, tolerance), t.np);
    // Takes both mixed cases, and at most one of them can differ from 0.
    EXPECT_DOUBLE_EQ(Utils::D2NP(t.p1, t.p2, t.n1, t.n2, tolerance), t.pn + t.np);
    EXPECT_DOUBLE_EQ(Utils::D2NN(t.p1, t.p2, t.n1, t.n2, tolerance), t.nn);
  }
}

TEST(SigMeasures, TrianglesOfDirections) {
  const QORMathDirection back(-1, 0, 0), slanted(1, 1, 0);
  EXPECT_NEAR(Utils::GMC(QORMathI, QORMathJ, QORMathK), 2 / (9 * QORPI), 1e-12);
  // Directions that differ by rounding only count as equal and give the fixed value for a triangle
  // shrunk to a point.
  EXPECT_NEAR(Utils::GMC(slanted, slanted, QORMathDirection(1, 1 + 1e-13, 0)), QORINV2PI, 1e-12);
  // Three different directions on one great circle enclose no area.
  EXPECT_NEAR(Utils::GMC(QORMathI, slanted, QORMathJ), 0, 1e-12);
  // Opposite directions make a triangle of any area; it must not depend on how the body was turned.
  for (double angle : {0., 0.3, 1.1, 2.7}) {
    const QORMathDirection a(std::cos(angle), std::sin(angle), 0), c(-std::sin(angle), std::cos(angle), 0);
    EXPECT_EQ(Utils::GMC(a, -a, c), 0) << angle;
  }
}

TEST(SigMeasures, FieldsAndAngles) {
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  const QORMathPoint p(2, 0, 0), centre;
  // Strength 8 at distance 2 gives 8 / (2 * 2) = 2, all of it push along the normal. With the
  // normal across, the push is 0 and the whole 2 is shear.
  EXPECT_DOUBLE_EQ(Utils::PushForce(p, QORMathI, centre, 8, tolerance), 2);
  EXPECT_DOUBLE_EQ(Utils::PushForce(p, QORMathJ, centre, 8, tolerance), 0);
  EXPECT_DOUBLE_EQ(Utils::ShearForce(p, QORMathJ, centre, 8, tolerance), 2);
  EXPECT_DOUBLE_EQ(Utils::Tilt(p, QORMathJ, centre, tolerance), QORPIBY2);
  // At the centre itself there is no direction to measure an angle from, so the answer is 0.
  EXPECT_EQ(Utils::Tilt(centre, QORMathJ, centre, tolerance), 0);
  EXPECT_DOUBLE_EQ(Utils::INVD2(p, centre, tolerance), -std::log(4));
  // A distance of 0 would lead to the logarithm of 0 or a division by 0; both functions must still
  // give finite numbers, as histograms are made of them.
  EXPECT_TRUE(std::isfinite(Utils::INVD2(p, p, tolerance)));
  EXPECT_TRUE(std::isfinite(Utils::PushForce(p, QORMathI, p, 8, tolerance)));
}

TEST(SigMeasures, CandidatesAreRankedByScore) {
  Utils::ShapeMatchData far(1, 0.3), near(2, 0.1);
  QORRawCollPV ranking;
  for (void* match : {static_cast<void*>(&far), static_cast<void*>(nullptr), static_cast<void*>(&near)})
    ranking.Append(match);
  // The lowest score comes first, and null entries go to the end.
  ranking.QuickSort(Utils::ShapeMatchData::Compare);
  EXPECT_EQ(ranking[1], &near);
  EXPECT_EQ(ranking[2], &far);
  EXPECT_EQ(ranking[3], nullptr);
}

TEST(ShapesOfPoints, HaveTheirMiddle) {
  const auto one = Make<ShapePoint>(PointOnVertex({1, 0, 0}, {}, {})),
             other = Make<ShapePoint>(PointOnVertex({5, 2, 0}, {}, {}));
  const auto both = Make<ShapeSetOf0DShapes>(ListOf<ShapePoint>({one, other}));
  QORMathPoint centre;
  ASSERT_EQ(both->CentreOfMass(centre), S_OK);
  // Points weigh the same, so this is the plain mean: (1 + 5) / 2 = 3 and (0 + 2) / 2 = 1.
  EXPECT_LT(centre.DistanceTo({3, 1, 0}), 1e-12);
}
