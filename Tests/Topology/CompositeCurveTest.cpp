/*
 * Checks composite curves, which string the edges of a wire together, and the mapping that runs
 * along them with an abscissa from 0 to 1 in proportion to length. The composite is made from a
 * wire body and the mapping from the composite; a parameter names an edge by its rank, counted
 * from 0. What the Create functions return is held by pointers that call Remove instead of delete.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "Geometry/Factory.h"
#include "Maths/PointSets.h"
#include "Support/Shapes.h"
#include "Topology/CompositeCurve.h"

namespace {

template <class Object>
struct Remover {
  void operator()(Object* iObject) const { iObject->Remove(); }
};
template <class Object>
using Held = std::unique_ptr<Object, Remover<Object>>;

}  // namespace

// Three edges of a box: 30 + 40 + 50 long, run in both directions, so that each is run against its curve once.
TEST(CompositeCurve, LengthsAndAbscissas) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 30, 40, 50);
  QORDomain* forth = Shapes::WireOf(box, {{15, 0, 0}, {30, 20, 0}, {30, 40, 25}})->GetDomain(1);
  for (bool back : {false, true}) {
    QORBody* body = factory.CreateBody();
    QORDomain* wire = body->CreateDomain(1);
    for (int i = 1; i <= 3; i++) {
      short orientation = 1;
      QORCell* edge = forth->GetCell(i, &orientation);
      wire->AddCell(edge, orientation);
    }
    // Turned round before it joins the body, the wire starts with the edge of 50: ranks 0, 1 and 2
    // are then 50, 40 and 30 long.
    if (back) wire->Invert();
    body->AddDomain(wire);
    body->Complete();
    Held<QORFrFCompositeCurve> composite(CreateCompositeCurve(body, -1, -1));
    ASSERT_TRUE(composite);
    EXPECT_EQ(composite->GetNumberOfCurves(), 3);
    // Declared after the composite, so it is removed before the curve it was made from.
    Held<QORFrFCompositeCurveMapping> mapping(CreatePreciseCompositeCurveMapping(composite.get()));
    EXPECT_NEAR(mapping->GetLength(), 120, 1e-9);
    int count = 0;
    double* joints = nullptr;
    mapping->GetJunctions(count, joints);
    ASSERT_EQ(count, 4);
    const double expected[] = {0, 30. / 120, 70. / 120, 1};
    // Turned round, the joints are 0, 50 / 120, 90 / 120 and 1; counted from the other end they
    // match expected again.
    for (int i = 0; i < 4; i++) EXPECT_NEAR(back ? 1 - joints[3 - i] : joints[i], expected[i], 1e-12);
    // The array from GetJunctions is the caller's, given back with free and not with delete.
    std::free(joints);

    struct Case {
      double length;  // from (0, 0, 0)
      int rank;
      QORMathPoint place;
      QORMathVector tangent;
    };
    for (const Case& c :
         {Case{0, 0, {0, 0, 0}, {1, 0, 0}}, Case{15, 0, {15, 0, 0}, {1, 0, 0}}, Case{40, 1, {30, 10, 0}, {0, 1, 0}},
          Case{95, 2, {30, 40, 25}, {0, 0, 1}}, Case{120, 2, {30, 40, 50}, {0, 0, 1}}}) {
      // A length of 95 is 95 / 120 on the way forth, on rank 2, and 25 / 120 on the way back, on
      // rank 0.
      const double abscissa = back ? 1 - c.length / 120 : c.length / 120;
      QORMathPoint place;
      QORMathVector tangent;
      QORFrFCCvParam param;
      mapping->GetParam(abscissa, param);
      EXPECT_EQ(param.GetRank(), back ? 2 - c.rank : c.rank);
      EXPECT_NEAR(mapping->GetAbscissa(param), abscissa, 1e-9);
      mapping->EvalPoint(abscissa, place);
      mapping->EvalTangent(abscissa, tangent);
      EXPECT_NEAR(place.DistanceTo(c.place), 0, 1e-6);
      EXPECT_NEAR((tangent - c.tangent * (back ? -1. : 1.)).Norm(), 0, 1e-9);
    }
    // At a joint either curve may be asked for.
    QORFrFCCvParam at;
    // Where the edges of 40 and 50 meet: 30 + 40 = 70 forth, 50 back.
    const double joint = back ? 50. / 120 : 70. / 120;
    mapping->GetParam(joint, at, 1);
    EXPECT_EQ(at.GetRank(), 1);
    mapping->GetParam(joint, at, back ? 0 : 2);
    EXPECT_EQ(at.GetRank(), back ? 0 : 2);
    mapping->GetParam(joint, at, back ? 2 : 0);  // far from there
    EXPECT_NE(at.GetRank(), back ? 2 : 0);

    // The nearest place is (30, 10, 0) on the edge of 40: sqrt(3 * 3 + 4 * 4) = 5. It lies 30 + 10
    // = 40 along the way.
    Held<QORFrFDistanceMin> nearest(CreateDistanceMin(&factory, {33, 10, -4}, composite.get(), 1));
    EXPECT_NEAR(nearest->GetDistance(), 5, 1e-6);
    nearest->GetParam(at);
    EXPECT_EQ(at.GetRank(), 1);
    EXPECT_NEAR(mapping->GetAbscissa(at), back ? 80. / 120 : 40. / 120, 1e-9);
  }
}

// Equal steps of the abscissa are equal lengths on any curve: the arc between two steps of an ellipse is as long as the
// others, here measured by many short chords.
TEST(CompositeCurve, StepsOnAFreeCurve) {
  QORGeoFactory factory;
  QORMathSetOfPointsND points(3);
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {1, 3, 0}, {8, 4, 2}, {20, 0, 5}, {21, -9, 5}})
    points.AddPoint(point);
  QORBody* wire = factory.CreateWireBody(factory.CreateCurve(points));
  ASSERT_TRUE(wire);
  Held<QORFrFCompositeCurve> composite(CreateCompositeCurve(wire, -1, -1));
  Held<QORFrFCompositeCurveMapping> mapping(CreatePreciseCompositeCurveMapping(composite.get()));
  for (int step = 0; step < 8; step++) {
    double length = 0;
    QORMathPoint last, here;
    for (int i = 0; i <= 200; i++) {
      mapping->EvalPoint((step + i / 200.) / 8, here);
      // The first point of a step only starts the chain of 200 chords.
      if (i) length += last.DistanceTo(here);
      last = here;
    }
    EXPECT_NEAR(length, mapping->GetLength() / 8, 1e-4);
  }
}
