/*
 * Exercises the operators that cut, project or shift wires, on small polylines whose results can
 * be worked out by hand. Each test builds its bodies in the factory of a local run, sets up one
 * operator, and compares the edge lengths or points of the result with expected numbers. Several
 * tests also check that the journal accounts for the result and that a replay gives the same
 * outcome. Lengths are compared in wire order, so a reversed or wrongly split wire shows up as
 * well as a wrong size.
 */
#include <cmath>

#include "Base/Trace.h"
#include "Operators/Primitives.h"
#include "QORProjectionWireWire.h"
#include "QORTopCompensation.h"
#include "QORVUXTransfo2DApply.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

// Reads the first domain only, which must be a wire. Rounding to four decimals lets the tests
// compare whole vectors with == in spite of small numerical errors.
std::vector<double> EdgeLengths(QORBody* iWire) {
  std::vector<double> lengths;
  QORWire* const wire = iWire->GetDomain(1)->CastToWire();
  for (int i = 1; i <= wire->GetNbEdges(); i++)
    lengths.push_back(std::round(wire->GetEdge(i)->GetLength() * 1e4) / 1e4);
  return lengths;
}
using Lengths = std::vector<double>;

}  // namespace

TEST(WireOnWire, TakesThePartAboveTheTarget) {
  OneRun run;
  QORBody* const target = Shapes::Polyline(&run.factory, {{20, 10, 0}, {60, 10, 0}});
  struct Case {
    std::vector<QORMathPoint> source;
    Lengths lengths;
  };
  // The target spans x from 20 to 60. A source with a vertex at 50 therefore keeps 30 (20 to 50)
  // and 10 (50 to 60), and the same source drawn backwards yields 10 before 30.
  for (const Case& one : {Case{{{0, 0, 0}, {100, 0, 0}}, {40}}, Case{{{0, 0, 0}, {50, 0, 0}, {100, 0, 0}}, {30, 10}},
                          Case{{{100, 0, 0}, {50, 0, 0}, {0, 0, 0}}, {10, 30}}, Case{{{30, 0, 0}, {50, 0, 0}}, {20}}}) {
    // A run for each case keeps its journal apart from those of the other cases, while all bodies
    // still share one factory.
    OneRun projection;
    QORBody* const source = Shapes::Polyline(&run.factory, one.source);
    QORBody* const part = projection.Result(QORCreateProjectionWireWire(&run.factory, projection.data, source, target));
    EXPECT_EQ(EdgeLengths(part), one.lengths);
    // The source from 30 to 50 lies wholly above the target, so nothing is cut and the result must
    // be the very same body, not a copy.
    EXPECT_EQ(part == source, one.lengths == Lengths{20});
    EXPECT_TRUE(JournalIsComplete({source}, part, &projection.journal));
  }
}

TEST(WireOnWire, TellsWhichPlacesAnswer) {
  OneRun run;
  QORBody* const source = Shapes::Polyline(&run.factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody* const target = Shapes::Polyline(&run.factory, {{20, 10, 0}, {35, 10, 0}, {60, 10, 0}});
  auto* const projection = QORCreateProjectionWireWire(&run.factory, run.data, source, target);
  EXPECT_TRUE(ReplaysAlike(*projection));
  QORUnFoldedVertex place(&run.factory), *image = nullptr;
  // Parameter 50 on the only source edge is x = 50, which falls on the second target edge, from 35
  // to 60.
  place._CellNumber = 1, place._Param = 50;
  ASSERT_EQ(projection->MapVertex(&place, image), 0);
  EXPECT_EQ(image->_CellNumber, 2);
  QORMathPoint point;
  projection->EvalPointOnWire2(image->_Param, image->_CellNumber, point);
  EXPECT_LT(point.DistanceTo({50, 10, 0}), 1e-6);
  QORBody* made = nullptr;
  ASSERT_EQ(projection->CreateVertexOnWire2(image->_Param, image->_CellNumber, made), 0);
  EXPECT_LT(Measures::Distance(made, {50, 10, 0}), 1e-6);
  delete image;
  // x = 10 lies before the target's start at 20, so there is no answer. The image pointer still
  // holds the deleted address here, so the null check below proves that the call resets it.
  place._Param = 10;
  EXPECT_LT(projection->MapVertex(&place, image), 0);
  EXPECT_EQ(image, nullptr);
  delete projection;
}

TEST(WireOnWire, APartOfAClosedWireHasItsOwnEdges) {
  OneRun run;
  QORBody* const square = Shapes::Polyline(&run.factory, {{0, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}, {0, 0, 0}});
  QORBody* const target = Shapes::Polyline(&run.factory, {{-10, -5, 0}, {20, -5, 0}});
  auto* const projection = QORCreateProjectionWireWire(&run.factory, run.data, square, target);
  // The point lies on the left side of the square, and it has to be set before the operator runs.
  projection->SetInitPoints(QORCreateVertex(&run.factory, {}, QORMathPoint(0, 10, 0)), nullptr);
  // Only x up to 20 is covered. The kept part runs from (20, 40) to (0, 40), down to (0, 0) and on
  // to (20, 0), straight through the vertex where the square closes.
  EXPECT_EQ(EdgeLengths(run.Result(projection)), (Lengths{20, 40, 20}));
  int onPart, onTarget;
  projection->GetInitCellNumbers(onPart, onTarget);
  // Edges are counted on the resulting part: the left side is its second edge, though it is the
  // fourth of the square.
  EXPECT_EQ(onPart, 2);
  EXPECT_EQ(onTarget, 1);

  QORListPtrQORMathSetOfPointsND *places, *answers, *breaks;
  projection->GetMarchSets(places, answers, breaks);
  // The first point of each set is the start of the matching edge of the part.
  const QORMathPoint starts[] = {{20, 40, 0}, {0, 40, 0}, {0, 0, 0}};
  ASSERT_EQ(places->Size(), 3);
  for (int i = 1; i <= 3; i++) {
    QORMathPoint point;
    double place[2];
    (*places)[i]->GetPoint(0, place);
    ASSERT_EQ(projection->EvalPointOnWire1(place[0], place[1], point), 0);
    EXPECT_LT(point.DistanceTo(starts[i - 1]), 1e-5);
  }
  // The caller owns both the lists and the sets in them, so the sets go first.
  for (auto* list : {places, answers, breaks}) {
    for (QORMathSetOfPointsND* set : *list) delete set;
    delete list;
  }
}

TEST(WireDisconnection, PlanesCutTheWire) {
  // Two planes at the same place cut once, and a plane through the end of the wire cuts off
  // nothing.
  const std::pair<std::vector<double>, Lengths> cases[] = {
      {{30, 70}, {30, 40, 30}}, {{30, 30}, {30, 70}}, {{100}, {100}}, {{}, {100}}};
  for (const auto& [heights, lengths] : cases) {
    OneRun run;
    QORBody* const plate = Shapes::Sheet(&run.factory, {0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    QORBody* const wire = Shapes::Polyline(&run.factory, {{0, 50, 0}, {100, 50, 0}});
    QORListPtrQORIVUXObject planes;
    // The heights are positions along x. Each sheet reaches past the plate in y and to both sides
    // of it in z, so it crosses the wire completely.
    for (const double x : heights) planes.Append(Shapes::Sheet(&run.factory, {x, -10, -10}, {0, 120, 0}, {0, 0, 20}));
    const std::unique_ptr<QORTopOperator> cut(
        QORCreateDisconnectWireFromSetOfPlane(&run.factory, run.data, wire, plate, wire, &planes));
    EXPECT_TRUE(ReplaysAlike(*cut));
    EXPECT_EQ(EdgeLengths(cut->GetResult()), lengths);
    EXPECT_TRUE(JournalIsComplete({wire}, cut->GetResult(), &run.journal));
  }
}

TEST(Compensation, SlidesAlongTheBendLine) {
  OneRun run;
  QORBody* const plate = Shapes::Sheet(&run.factory, {0, -50, 0}, {100, 0, 0}, {0, 100, 0});
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {100, 0, 0}});
  const std::unique_ptr<QORTopCompensation> shear(QORCreateTopCompensation(&run.factory, run.data, plate, line));
  QORRawColldouble angles, places;
  angles.Append(QORPI / 6);
  shear->SetCompensation(angles, places);
  // Reuses one operator: body and mode must be set before each run, and the result is read
  // straight after it.
  const auto slide = [&](const QORMathPoint& iPoint, int iMode) {
    shear->SetBodyToCompensate(QORCreateVertex(&run.factory, {}, iPoint));
    shear->SetApplyMode(iMode);
    shear->Run();
    return Measures::Middle(shear->GetResult());
  };
  // The shift along the line is the distance from it times the sine of the angle: 10 * sin(30°) =
  // 5, backwards on this side and forwards on the other. Mode 2 undoes it.
  EXPECT_LT(slide({50, 10, 0}, 1).DistanceTo({45, 10, 0}), 1e-6);
  EXPECT_LT(slide({50, -10, 0}, 1).DistanceTo({55, -10, 0}), 1e-6);
  EXPECT_LT(slide({45, 10, 0}, 2).DistanceTo({50, 10, 0}), 1e-6);
  EXPECT_LT(slide({0, -10, 0}, 1).DistanceTo({5, -10, 0}), 1e-6);  // from the very start of the line

  shear->SetBodyToCompensate(Shapes::Polyline(&run.factory, {{50, 0, 0}, {50, 10, 0}}));
  shear->SetApplyMode(1);
  EXPECT_TRUE(ReplaysAlike(*shear));
  // The foot stays on the line while the tip moves from x = 50 to 45, so the length becomes
  // sqrt(10² + 5²) = 11.1803.
  EXPECT_EQ(EdgeLengths(shear->GetResult()), Lengths{11.1803});
  QORVUXOutput told("", 3);
  shear->Dump(told);
  EXPECT_NE(std::string(told.Get()).find("ApplyMode Direct/Reverse :  Direct\n"), std::string::npos) << told.Get();
}

namespace {

/// Twice as long along the first direction of the plane.
class Stretch : public QORVUXTransfo2D {
 public:
  Stretch(QORBody* iSupport, const QORMathPlane& iPlane)
      : QORVUXTransfo2D(nullptr), _support(iSupport), _plane(iPlane) {}
  // Order 1 writes only the point and order 2 only the direction; the other outputs stay as the
  // caller left them.
  int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oX, double& oY, double& oDX,
           double& oDY) override {
    if (iOrder == 1) oX = 2 * iU, oY = iV;
    if (iOrder == 2) oDX = 2 * iDU, oDY = iDV;
    return 0;
  }
  int SetPlane(QORMathPlane* iPlane) override { return _plane = *iPlane, 0; }
  // Hands out the address of the member, so the plane is valid only as long as this object and
  // must not be deleted.
  int GetPlane(QORMathPlane*& oPlane) override { return oPlane = &_plane, 0; }
  int SetSupport(QORBody* iSupport) override { return _support = iSupport, 0; }
  int GetSupport(QORBody*& oSupport) override { return oSupport = _support, 0; }

 private:
  QORBody* _support;
  QORMathPlane _plane;
};

}  // namespace

TEST(Transfo2D, WiresFollowATransformationOfTheirPlane) {
  OneRun run;
  Stretch stretch(Shapes::Sheet(&run.factory, {-50, -50, 0}, {100, 0, 0}, {0, 100, 0}), QORMathPlane());
  QORBody* const wire = Shapes::Polyline(&run.factory, {{2, 0, 0}, {12, 0, 0}, {12, 7, 0}});
  // The first edge is 10 long: mode 1 doubles it to 20, mode 2 applies the inverse and halves it
  // to 5. The edge across the stretch keeps its 7. Both modes start from the same wire, so the
  // first run must leave it unchanged.
  for (const auto& [mode, lengths] : {std::pair(1, Lengths{20, 7}), std::pair(2, Lengths{5, 7})}) {
    QORVUXJournalList journal;
    const std::unique_ptr<QORVUXTransfo2DApply> slide(
        QORCreateVUXTransfo2DApply(&run.factory, QORTopData(nullptr, &journal), &stretch));
    slide->SetBody(wire);
    slide->SetApplyMode(mode);
    slide->Run();
    EXPECT_EQ(EdgeLengths(slide->GetResult()), lengths);
    EXPECT_TRUE(JournalIsComplete({wire}, slide->GetResult(), &journal));
  }
}
