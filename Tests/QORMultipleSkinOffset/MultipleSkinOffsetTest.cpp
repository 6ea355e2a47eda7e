/*
 * Moves several skins, each by a value of its own, with one QORMultipleSkinOffsetOpe and checks
 * how the moved skins are joined, trimmed, left out and reported. A test appends skins with
 * optional wires and variable faces, runs the operator and mostly compares the area of the result
 * with one worked out by hand. The fixture holds the operator and the factory, and a test that
 * needs fresh input replaces the operator and keeps the factory. A result or a warning is there
 * only after a run, be it Run itself, Area or a replay. Failures come as errors or, with partial
 * results allowed, as warnings.
 */
#include "QORMultipleSkinOffsetOpe.h"

#include <gtest/gtest.h>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Operators/Primitives.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Support/Shown.h"
#include "Support/Warnings.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

namespace {

// OneRun is a base and not a member because bases are built before members and destroyed after
// them: the operator below is made from its factory and data.
struct MultipleSkins : testing::Test, OneRun {
  std::unique_ptr<QORMultipleSkinOffsetOpe> offset{QORCreateMultipleSkinOffsetOpe(&factory, data)};
  // Each sheet is 100 long in y, so areas below are 100 times a length in the x-z plane. A
  // positive value moves it up.
  QORBody* Flat(double iX, double iWidth) { return Shapes::Sheet(&factory, {iX, 0, 0}, {iWidth, 0, 0}, {0, 100, 0}); }
  // It shares the edge at x = 50 with Flat(0, 50) and faces away from it, so positive values open
  // the bend and negative ones close it.
  QORBody* Hanging() { return Shapes::Sheet(&factory, {50, 0, 0}, {0, 0, -50}, {0, 100, 0}); }
  /// Half a tube of radius 3, which has no room for 5 inside.
  QORBody* Tight() {
    QORBody* const tight = Shapes::TurnedSheet(&factory, {{3, 0, 0}, {3, 0, 20}}, QORMathDirection(0, 0, 1), QORPI);
    QORMathVector normal;
    QORFace* const face = tight->GetFaces()[1];
    QORTopTools::EvalNormalOnShell(face, normal);
    const QORMathPoint middle = Measures::Middle(face);
    // Which way the face looks is measured, not assumed. The vector from the axis to the middle of
    // the face points outwards; if the normal goes along with it, moving inwards takes a negative
    // value. Either way 3 - 5 leaves no radius.
    inwards = normal * (middle - QORMathPoint(0, 0, middle.GetZ())) > 0 ? -5 : 5;
    return tight;
  }
  // Tight sets this, and it is 0 until then. Tight needs a statement of its own before the value
  // is read: inside one call the order in which arguments are evaluated is not fixed.
  double inwards = 0;
  // Runs the operator anew at each call. An invalid result is told without ending the test, and an
  // error from Run goes on to the caller.
  double Area() {
    offset->Run();
    EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
    return Measures::Area(offset->GetResult());
  }
};

TEST_F(MultipleSkins, GoOnInEachOther) {
  struct Case {
    const char* what;
    QORBody *one, *other;
    double values[2], area;
  };
  // At a bend each skin grows or shrinks by the value of the other one. With 2 and 5 the flat skin
  // reaches x = 50 + 5 and the hanging one z = 2, which gives lengths of 55 and 52. Two skins side
  // by side keep their 50 each.
  const Case cases[] = {{"side by side", Flat(0, 50), Flat(50, 50), {3, 3}, 10000},
                        {"bent, outwards", Flat(0, 50), Hanging(), {2, 2}, 100 * (52 + 52)},
                        {"bent, inwards", Flat(0, 50), Hanging(), {-2, -2}, 100 * (48 + 48)},
                        {"bent, by two values", Flat(0, 50), Hanging(), {2, 5}, 100 * (55 + 52)}};
  for (const Case& one : cases) {
    SCOPED_TRACE(one.what);
    OneRun run;
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, run.data));
    offset->AppendArea(one.one, one.values[0], nullptr), offset->AppendArea(one.other, one.values[1], nullptr);
    // With this set, skins that come out unjoined are an error, so the area alone need not prove
    // that they meet.
    offset->SetSingleShellRequired(1);
    EXPECT_NEAR(Area(), one.area, 1e-3);
    EXPECT_TRUE(JournalIsComplete({one.one, one.other}, offset->GetResult(), &run.journal));
  }
}

// The first records hold skins, and nothing that goes for all of them.
TEST_F(MultipleSkins, ComeAgainFromTheFirstRecords) {
  QORBody* const skin = Flat(0, 50);
  offset->AppendArea(skin, 2, nullptr);
  // The operator itself was given 2 and the record says 3. The result at z = 3 shows that the
  // value was taken from the record.
  const OlderRecord again(*offset, "", 2, [&](QORVUXStream& ioStream) {
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteLong(1);
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteObject(skin), ioStream.WriteObject(nullptr);
    ioStream.WriteDouble(3, "OffsetValue");
    for (int i = 0; i < 2; i++) ioStream.WriteLong(0);  // no variable faces, no wires
    ioStream.WriteShort(0, "nbVarAreas");
  });
  EXPECT_NEAR(Measures::Distance(again.Run(), {25, 50, 3}), 0, 1e-6);
}

TEST_F(MultipleSkins, FollowValuesAlongTheirBorders) {
  QORBody* const plate = Flat(0, 100);
  const QORListPtrQORFace faces = plate->GetFaces();
  // All faces are named as variable, so the value of 0 has no face to act on and the borders alone
  // decide.
  offset->AppendArea(plate, 0, &faces);
  for (QOREdge* edge : plate->GetEdges()) {
    const double x = Measures::Middle(edge).GetX();
    // The edges along x have their middle at x = 50 and get no value. The two others lie at x = 0
    // and x = 100.
    if (x > 1 && x < 99) continue;
    EXPECT_EQ(offset->AppendVariableAreaBoundary(plate, edge, x < 1 ? 2 : 5), S_OK);
  }
  EXPECT_TRUE(ReplaysAlike(*offset));
  // The plate climbs from 2 to 5 over a width of 100, so its slope is hypot(100, 3) long, and it
  // passes 3.5 halfway.
  EXPECT_NEAR(Measures::Area(offset->GetResult()), 100 * std::hypot(100, 3), 0.01);
  EXPECT_NEAR(Measures::Distance(offset->GetResult(), {50, 50, 3.5}), 0, 1e-3);
  offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
  offset->AppendArea(plate, 3, &faces);  // no face goes by the value of the skin
  const auto error = QORTry([&] { offset->Run(); });
  ASSERT_NE(error, nullptr);
  EXPECT_STREQ(error->GetKey(), "TopOpInVarOffNoConst_ERR_7632");
}

// From 5 at one border down to 2 at a wire in the middle.
TEST_F(MultipleSkins, ArePartedWhereTheirValuesStopVarying) {
  QORBody* const plate = Flat(0, 100);
  offset->AppendArea(plate, 2, nullptr);
  for (QOREdge* edge : plate->GetEdges())
    if (Measures::Middle(edge).GetX() < 1) offset->AppendVariableAreaBoundary(plate, edge, 5);
  offset->AppendDisconnectWire(plate, Shapes::Polyline(&factory, {{50, 0, 0}, {50, 100, 0}}));
  // The wire cuts the plate at x = 50. The first half falls from 5 to 2 and is hypot(50, 3) long,
  // the second stays level at 2 with its 50.
  EXPECT_NEAR(Area(), 100 * (std::hypot(50, 3) + 50), 0.01);
  // Which faces vary cannot be told besides.
  const QORListPtrQORFace faces = plate->GetFaces();
  offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
  offset->AppendArea(plate, 2, &faces);
  offset->AppendDisconnectWire(plate, Shapes::Polyline(&factory, {{50, 0, 0}, {50, 100, 0}}));
  EXPECT_NE(QORTry([&] { offset->Run(); }), nullptr);
}

// The step between two values stays where both sides of it do; its ends run from one wire's end to the other's.
TEST_F(MultipleSkins, KeepTheStepBetweenTheirTrimWires) {
  struct Case {
    const char* what;
    double left[2], right[2];  // along the joint
    double area;
  };
  // The skins lie at z = 2 and z = 5, so the step between them is 3 high. Its lower side is as
  // long as the left wire, its upper side as the right one: 80 and 60 make a trapezoid of 3 * 70 =
  // 210. Wires beyond the plates make the skins grow, in the sixth case to a length of 110. An
  // area of 0 stands for an expected error.
  const Case cases[] = {{"of one length", {10, 90}, {10, 90}, 50 * 80 + 50 * 80 + 3 * 80},
                        {"of two lengths", {10, 90}, {20, 80}, 50 * 80 + 50 * 60 + 3 * (80 + 60) / 2},
                        {"of one end", {0, 80}, {0, 60}, 50 * 80 + 50 * 60 + 3 * (80 + 60) / 2},
                        {"one of them whole", {0, 100}, {0, 60}, 50 * 100 + 50 * 60 + 3 * (100 + 60) / 2},
                        {"as long as the plates", {0, 100}, {0, 100}, 10300},
                        {"beyond the plates", {-5, 105}, {-5, 105}, 103 * 110},
                        {"nowhere side by side", {10, 40}, {60, 90}, 0}};
  for (const Case& one : cases) {
    SCOPED_TRACE(one.what);
    // The wire lies at the height of the moved skin, not of the given one. Its first point is
    // repeated at the end to close it.
    auto wire = [&](double x, double z, const double* y) {
      return Shapes::Polyline(&factory,
                              {{x, y[0], z}, {x + 50, y[0], z}, {x + 50, y[1], z}, {x, y[1], z}, {x, y[0], z}});
    };
    OneRun run;
    QORBody *const left = Flat(0, 50), *const right = Flat(50, 50);
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, run.data));
    offset->AppendArea(left, 2, wire(0, 2, one.left), nullptr);
    offset->AppendArea(right, 5, wire(50, 5, one.right), nullptr);
    offset->SetSingleShellRequired(1);
    if (one.area) {
      EXPECT_NEAR(Area(), one.area, 1e-3);
      EXPECT_TRUE(JournalIsComplete({left, right}, offset->GetResult(), &run.journal));
      continue;
    }
    // From 10 to 40 and from 60 to 90 the wires have no stretch in common, so there is no step to
    // join the skins, and a single shell was asked for.
    const auto error = QORTry([&] { offset->Run(); });
    ASSERT_NE(error, nullptr);
    EXPECT_STREQ(error->GetKey(), "TopOpInMultipleSkinOffsetMultiShellResult_ERR_8903");
  }
}

// Half a tube on which a quarter of another one stands: no line leads from end to end on the step.
TEST_F(MultipleSkins, EndABentStepStraightAcross) {
  auto tube = [&](double radius, double z, double turn) {
    return Shapes::TurnedSheet(&factory, {{radius, 0, z}, {radius, 0, z + 20}}, QORMathDirection(0, 0, 1), turn);
  };
  // Each edge of the sheet belongs to its outline here, since a sheet turned by less than a full
  // round has no seam.
  auto outline = [&](QORBody* sheet) {
    QORListPtrQORCell edges;
    sheet->GetCells(1, edges);
    return QORCreatePlace(&factory, edges);
  };
  offset->AppendArea(tube(30, 0, QORPI), 2, outline(tube(32, 0, QORPI)), nullptr);
  offset->AppendArea(tube(30, 20, QORPI), 5, outline(tube(35, 20, QORPI / 2)), nullptr);
  offset->SetSingleShellRequired(1);
  // The terms are half a tube of radius 32, a quarter of one of radius 35, and a quarter of the
  // flat ring between these radii at z = 20, where the two stand on each other. The step covers
  // the quarter only.
  EXPECT_NEAR(Area(), QORPI * (32 * 20 + 35 * 20 / 2. + (35 * 35 - 32 * 32) / 4.), 1e-3);
}

// Flat rings, one inside the other, that move down by 2 and 5.
TEST_F(MultipleSkins, KeepTheStepRoundAnInnerOne) {
  auto ring = [&](double inner, double outer, double z) {
    return Shapes::TurnedSheet(&factory, {{inner, 0, z}, {outer, 0, z}}, QORMathDirection(0, 0, 1), 2 * QORPI);
  };
  auto outline = [&](QORBody* sheet) {
    QORListPtrQORCell edges;
    // A full turn has a seam, which its one face uses twice. Only edges used once are borders, and
    // the seam must not get into the wire.
    for (QOREdge* edge : sheet->GetEdges())
      if (edge->GetNbUses(sheet) == 1) edges.Append(edge);
    return QORCreatePlace(&factory, edges);
  };
  offset->AppendArea(ring(20, 40, 0), 2, outline(ring(20, 35, -2)), nullptr);
  offset->AppendArea(ring(5, 20, 0), 5, outline(ring(10, 20, -5)), nullptr);
  offset->SetSingleShellRequired(1);
  // Together the flat parts cover the ring from 10 to 35, as both meet at radius 20. The step
  // there is a tube 3 high, which adds 2 * pi * 20 * 3.
  EXPECT_NEAR(Area(), QORPI * (35 * 35 - 10 * 10 + 2 * 20 * 3), 1e-3);
}

// What a wire encloses stays, however small it is. A skin without one stays whole, unless a wire runs round it, too.
TEST_F(MultipleSkins, EndAtTheirTrimWires) {
  struct Span {
    double low, high;
  };
  // Both skins move by 2, so all wires lie at z = 2.
  auto wire = [&](Span x, Span y) {
    return Shapes::Polyline(
        &factory, {{x.low, y.low, 2}, {x.high, y.low, 2}, {x.high, y.high, 2}, {x.low, y.high, 2}, {x.low, y.low, 2}});
  };
  QORBody *const around = wire({-3, 103}, {-3, 103}), *const left = wire({5, 50}, {5, 95}),
                 *const right = wire({50, 95}, {5, 95});
  struct Case {
    const char* what;
    QORBody *one, *other;  // of the left and the right half
    double area;
  };
  // A wire beyond both halves makes them grow to 106 by 106, though only the first one was given
  // it. A small wire cuts its own half down to 400 and leaves the other at 5000. One wire given to
  // both skins trims neither of them.
  const Case cases[] = {{"round both", around, nullptr, 106 * 106},
                        {"their outline", wire({0, 100}, {0, 100}), nullptr, 100 * 100},
                        {"each its own, side by side", left, right, 90 * 90},
                        {"each its own, apart", wire({5, 45}, {5, 95}), wire({55, 95}, {5, 95}), 2 * 40 * 90},
                        {"round a small part of one", wire({10, 30}, {10, 30}), nullptr, 20 * 20 + 5000},
                        {"in common", left, left, 100 * 100}};
  for (const Case& one : cases) {
    SCOPED_TRACE(one.what);
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
    offset->AppendArea(Flat(0, 50), 2, one.one, nullptr), offset->AppendArea(Flat(50, 50), 2, one.other, nullptr);
    EXPECT_NEAR(Area(), one.area, 1e-3);
  }
  // A border told later holds instead.
  offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
  QORBody* const skin = Flat(0, 100);
  offset->AppendArea(skin, 2, wire({10, 90}, {10, 90}), nullptr);
  // The first wire would leave 80 * 80. Calling this again for a skin replaces its border and does
  // not cut it a second time.
  EXPECT_EQ(offset->AppendTrimmingBorder(skin, wire({5, 95}, {5, 95}), {}), S_OK);
  EXPECT_NEAR(Area(), 90 * 90, 1e-3);
}

TEST_F(MultipleSkins, GrowToBordersOverTheirEdges) {
  QORBody* const skin = Flat(0, 100);
  offset->AppendArea(skin, 2, nullptr);
  // Each pair says where the edges lie now and where the new border runs: from x = 0 out to -10
  // and from 100 to 120, which makes a width of 130.
  for (const auto& [from, to] : {std::pair(0., -10.), std::pair(100., 120.)}) {
    QORListPtrQOREdge edges;
    for (QOREdge* edge : skin->GetEdges())
      if (std::abs(Measures::Middle(edge).GetX() - from) < 1) edges.Append(edge);
    QORBody* const border = Shapes::Polyline(&factory, {{to, 0, 2}, {to, 100, 2}});
    EXPECT_EQ(offset->AppendTrimmingBorder(skin, border, edges), S_OK);
  }
  EXPECT_TRUE(ReplaysAlike(*offset));
  EXPECT_NEAR(Measures::Area(offset->GetResult()), 130 * 100, 1e-3);
}

TEST_F(MultipleSkins, ThatLieApartAreNoSingleShell) {
  QORBody* const alone = Flat(120, 50);
  // The first two skins touch at x = 50. The third begins at x = 120, 20 beyond the end of the
  // second.
  for (QORBody* skin : {Flat(0, 50), Flat(50, 50), alone}) offset->AppendArea(skin, 2, nullptr);
  offset->SetSingleShellRequired(1);
  const auto error = QORTry([&] { offset->Run(); });
  ASSERT_NE(error, nullptr);
  EXPECT_STREQ(error->GetKey(), "TopOpInMultipleSkinOffsetMultiShellResult_ERR_8903");
  QORListPtrQORVUXDiagnosis messages;
  // The cast is to a reference, so an error of another type throws here and is not mistaken for
  // one without messages.
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(messages);
  ASSERT_EQ(messages.Size(), 1);
  QORListPtrQORBody places, around;
  // The location has to be read before the message is released. It names the lone skin and not the
  // two that hold together.
  messages[1]->GetLocation(places, around), messages[1]->Release();
  ASSERT_EQ(places.Size(), 1);
  EXPECT_EQ(places[1]->GetFaces().Size(), 1);
  EXPECT_TRUE(alone->GetFaces()[1]->IsIn(places[1]));
}

// The others still go on in each other.
// A groove 3 wide between ledges that end at outer walls: moved by 2, its three skins have no room together. Each ledge
// still meets its outer wall.
TEST_F(MultipleSkins, GoApartOnlyWhereTheyMust) {
  // The groove lies between x = 0 and x = 3 with its floor at z = 0. The order of a sheet's two
  // sides decides which way it faces: the outer walls look outwards, the ledges and the floor up,
  // and the inner walls into the groove.
  const std::vector<QORBody*> skins = {Shapes::Sheet(&factory, {-50, 0, -10}, {0, 0, 30}, {0, 100, 0}),
                                       Shapes::Sheet(&factory, {-50, 0, 20}, {50, 0, 0}, {0, 100, 0}),
                                       Shapes::Sheet(&factory, {0, 0, 0}, {0, 100, 0}, {0, 0, 20}),
                                       Shapes::Sheet(&factory, {0, 0, 0}, {3, 0, 0}, {0, 100, 0}),
                                       Shapes::Sheet(&factory, {3, 0, 0}, {0, 0, 20}, {0, 100, 0}),
                                       Shapes::Sheet(&factory, {3, 0, 20}, {50, 0, 0}, {0, 100, 0}),
                                       Shapes::Sheet(&factory, {53, 0, -10}, {0, 100, 0}, {0, 0, 30})};
  for (QORBody* skin : skins) offset->AppendArea(skin, 2, nullptr);
  // Moved by 2 from both sides, the inner walls would pass each other in a groove of 3, so they
  // and the floor keep their 20, 20 and 3. A ledge of 50 and an outer wall of 30 meet at their
  // corner and grow by 2 each.
  EXPECT_NEAR(Area(), 100 * (2 * (32 + 52 + 20) + 3), 1e-3);
  // Two pairs of ledge and outer wall, and three single skins of the groove.
  EXPECT_EQ(offset->GetResult()->GetNbDomains(), 5);
  EXPECT_TRUE(JournalIsComplete(skins, offset->GetResult(), &journal));
  const std::unique_ptr<QORTopOpInError> warning(offset->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  QORListPtrQORBody places, around;
  warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) message->GetLocation(places, around), message->Release();
  ASSERT_TRUE(messages.Size() == 1 && places.Size() == 1);
  EXPECT_EQ(places[1]->GetFaces().Size(), 3);
  // The vector counts from 0, unlike the lists: 2, 3 and 4 are the inner wall, the floor and the
  // other inner wall.
  for (int i : {2, 3, 4}) EXPECT_TRUE(places[1]->Contains(skins[i]->GetFaces()[1])) << i;
}

// Two skins of which one covers ten millimetres of the other, and one beside them.
TEST_F(MultipleSkins, ThatOverlapAreNamed) {
  QORBody* const first = Flat(0, 50);
  QORBody* const second = Flat(40, 50);
  for (QORBody* skin : {first, second, Flat(120, 50)}) offset->AppendArea(skin, 2, nullptr);
  // Overlapping skins are neither joined nor cut: all three come out with their full 5000, and the
  // overlap is told in a warning.
  EXPECT_NEAR(Area(), 3 * 5000, 1e-3);
  const std::unique_ptr<QORTopOpInError> warning(offset->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), "TopOpInVarOffSkinsOverlap_ERR_7637");
  QORListPtrQORVUXDiagnosis messages;
  QORListPtrQORBody places, around;
  warning->GetDiagnosisList(messages);
  for (QORVUXDiagnosis* message : messages) message->GetLocation(places, around), message->Release();
  ASSERT_TRUE(messages.Size() == 1 && places.Size() == 1);
  EXPECT_EQ(places[1]->GetFaces().Size(), 2);
  for (QORBody* skin : {first, second}) EXPECT_TRUE(places[1]->Contains(skin->GetFaces()[1]));
}

TEST_F(MultipleSkins, ThatHaveNoRoomMayBeLeftOut) {
  // Made once ahead of the loop, as the skin serves both rounds and the call also fills in the
  // value used below.
  QORBody* const tight = Tight();
  for (const bool partial : {false, true}) {
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
    offset->AppendArea(Flat(50, 50), 2, nullptr);
    offset->AppendArea(Shapes::Sheet(&factory, {100, 0, 0}, {0, 0, -50}, {0, 100, 0}), 2, nullptr);
    offset->AppendArea(tight, inwards, Shapes::Circle(&factory, 3), nullptr);
    offset->SetAllowPartialResult(partial);
    const auto error = QORTry([&] { offset->Run(); });
    EXPECT_EQ(error == nullptr, partial);
    if (!partial) continue;
    // Only the flat skin and the one hanging from it at x = 100 are left. They still meet, so each
    // measures 50 + 2 by 100.
    EXPECT_NEAR(Measures::Area(offset->GetResult()), 2 * 52 * 100, 1e-3);
    QORTopOpInError* const warning = offset->GetWarning();
    ASSERT_NE(warning, nullptr);
    EXPECT_STREQ(warning->GetKey(), "TopOpInWarningMultiSkinOffsetPartialResult_WNG_8905");
    warning->Flush();
    QORBody* const borders = offset->GetTrimWiresFromFailedAreas();
    ASSERT_NE(borders, nullptr);
    // What comes back is the wire that was given with the failed skin, a circle of radius 3. It is
    // handed out once: the second call gives null.
    EXPECT_NEAR(Measures::Length(borders), 6 * QORPI, 1e-6);
    EXPECT_EQ(offset->GetTrimWiresFromFailedAreas(), nullptr);
  }
}

// Holds a project level for as long as the object lives. The destructor puts the former one back,
// also when a failed ASSERT or an error leaves the scope early.
struct ProjectLevel {
  // The former level is read among the initializers, before the body overwrites it.
  ProjectLevel(int iNumber, int iLevel) : number(iNumber), former(GetKYVProjectLevel(iNumber)) {
    SetKYVProjectLevel(number, iLevel);
  }
  ~ProjectLevel() { SetKYVProjectLevel(number, former); }
  const int number, former;
};

TEST_F(MultipleSkins, FollowTheLevelsOfTheirProject) {
  {  // The holes that failed skins leave are filled.
    const ProjectLevel fills(QORkyvProjectPilot::TrimHandling, 4);
    QORBody* const tight = Tight();
    offset->AppendArea(Flat(50, 50), 2, nullptr);
    offset->AppendArea(tight, inwards, Shapes::Circle(&factory, 3), nullptr);
    offset->SetAllowPartialResult(1);
    offset->Run();
    QORBody* const fill = offset->GetTrimWiresFromFailedAreas();
    ASSERT_NE(fill, nullptr);
    // At this level the same call gives a face in place of the wire: a disc of radius 3, hence 9 *
    // pi.
    EXPECT_NEAR(Measures::Area(fill), 9 * QORPI, 1e-3);
  }
  {  // A box of two skins, whose edge gets a fillet.
    const ProjectLevel checks(QORkyvProjectPilot::QualityChecks, 1);
    QORVUXActivateDebug("");
    QORVUXOutput told("", 3);
    // The output in use is kept and put back before told goes out of scope, else later messages
    // would go to an output that is gone.
    QORVUXOutput* const former = QORVUXOutput::SetCurrent(&told);
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
    offset->AppendArea(Flat(0, 50), 2, nullptr), offset->AppendArea(Hanging(), 2, nullptr);
    EXPECT_EQ(offset->Run(), 0);
    QORVUXOutput::SetCurrent(former);
    EXPECT_NE(strstr(told.Get(), "MSO_SERIAL_DBG#OK,2,0,0,-,100,-,-,OK,100,"), nullptr) << told.Get();
  }
  SetKYVOnlyForTestLevel("TVDDemo", 5);  // half of each value, without borders
  offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
  offset->AppendArea(Flat(0, 50), 4, Shapes::Circle(&factory, 3), nullptr);
  // The level is already back at 0 when Area runs, so it has to take effect while the skin is
  // appended. The value of 4 then counts as 2, and the circle cuts nothing away from the 5000.
  SetKYVOnlyForTestLevel("TVDDemo", 0);
  EXPECT_NEAR(Area(), 5000, 1e-3);
  EXPECT_NEAR(Measures::Distance(offset->GetResult(), {25, 50, 2}), 0, 1e-6);
}

// While a scenario runs, the corners of a trim wire round a skin of variable faces are counted; half a degree is none.
TEST_F(MultipleSkins, CountTheCornersOfTheirTrimWires) {
  // The point at x = 25 is pulled down so far that both pieces beside it slope by half the angle,
  // and the wire turns by the whole angle there. For 2 degrees that is 20 * tan(1 degree), about
  // 0.35.
  const auto bent = [&](double degrees) {
    return Shapes::Polyline(&factory, {{5, 5, 2},
                                       {25, 5 - 20 * std::tan(degrees / 2 * QORPI / 180), 2},
                                       {45, 5, 2},
                                       {45, 95, 2},
                                       {5, 95, 2},
                                       {5, 5, 2}});
  };
  QOREdge* const arc = Shapes::HalfCircle(&factory, 20)->GetEdges()[1];
  QORTopWire::Part parts[2] = {{arc->GetCurve(), {}, 0},
                               {factory.CreateLine({-20, 0, 0}, QORMathPoint(20, 0, 0)), {}, 0}};
  // The limits must be filled in before the operator below takes copies of both parts.
  arc->GetLimits(parts[0].limits), parts[1].curve->GetLimits(parts[1].limits);
  QORTopWire half(&factory, QORTopData(), {parts[0], parts[1]});  // two edges between the same corners
  half.Run();
  const ProjectLevel checks(QORkyvProjectPilot::QualityChecks, 1);
  const QORVUXScenario scenario("Wing", "");
  // The rectangle has four corners. A turn of 0.3 degrees adds none and one of 2 degrees adds a
  // fifth, while a half circle closed by its diameter has two.
  for (const auto& [wire, corners] : {std::pair(bent(0.3), 4), {bent(2), 5}, {half.GetResult(), 2}}) {
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
    QORBody* const skin = Flat(0, 50);
    const QORListPtrQORFace faces = skin->GetFaces();
    QORVUXOutput told("", 3);
    QORVUXOutput* const former = QORVUXOutput::SetCurrent(&told);
    // The count is told while the skin is appended, so the output is caught round this call and
    // Run is not needed.
    offset->AppendArea(skin, 2, wire, &faces);
    QORVUXOutput::SetCurrent(former);
    // The whole text is compared, so a second message of any kind would fail the test.
    EXPECT_EQ(told.Get(), "MSO_SHARP_VERTEX - Wing Area_1 : " + std::to_string(corners) + "\n");
  }
}

// A bent skin of two faces whose offset is there already: its history tells which face became which.
TEST_F(MultipleSkins, TakeOffsetsThatAreGiven) {
  QORListPtrQORBody sheets;
  sheets.Append(Flat(0, 50)), sheets.Append(Hanging());
  QORBody* const bent = OneRun::Result(QORCreateNewTopAssemble(&factory, QORTopData(), sheets));
  QORVUXJournalList history;
  QORThickPlus ready(QORTopData(nullptr, &history), bent, 2);
  ready.Run();
  for (const bool hasHistory : {true, false}) {
    offset.reset(QORCreateMultipleSkinOffsetOpe(&factory, data));
    // The history recorded by the run of ready is what links each face of the skin to its offset.
    // Without it the operator can't match them, and Run fails.
    offset->AppendApproxSkin(bent, ready.GetResult(), hasHistory ? &history : nullptr);
    offset->SetApproxSkinMode(1);
    if (!hasHistory) {
      EXPECT_NE(QORTry([&] { offset->Run(); }), nullptr);
      continue;
    }
    EXPECT_TRUE(ReplaysAlike(*offset));
    EXPECT_NEAR(Measures::Area(offset->GetResult()), Measures::Area(ready.GetResult()), 1e-6);
    // The skin measures 10000. The check above would also hold if skin and offset had the same
    // area, so this makes sure that they differ clearly.
    EXPECT_GT(std::abs(Measures::Area(offset->GetResult()) - 10000), 100);  // not the skin itself
    EXPECT_EQ(WarningsOf(*offset), Warnings());
    // With the mode off the given offset stays in the operator and is not used, which is told as a
    // warning and not as an error.
    offset->SetApproxSkinMode(0);
    offset->Run();
    EXPECT_EQ(WarningsOf(*offset), Warnings{"TopOpInMultipleSkinOffsetGivenUnused"});
  }
}

TEST_F(MultipleSkins, RefuseWhatTheyDoNotKnow) {
  QORBody* const skin = Flat(0, 50);
  const QORListPtrQORFace others = Flat(50, 50)->GetFaces();
  EXPECT_EQ(offset->AppendArea(nullptr, 2, nullptr), E_FAIL);
  // NaN has to be looked for on its own, since no comparison with a bound finds it.
  EXPECT_EQ(offset->AppendArea(skin, std::nan(""), nullptr), E_FAIL);
  EXPECT_EQ(offset->AppendArea(skin, 2, &others), E_FAIL);
  // All three calls above were refused and left nothing behind, so the operator has no skins. That
  // is a warning, not an error.
  offset->Run();
  EXPECT_EQ(WarningsOf(*offset), Warnings{"TopOpInMultipleSkinOffsetNoSkins"});
  // The skin is not known to the operator yet, so there is nothing to which a border could be
  // added.
  EXPECT_EQ(offset->AppendTrimmingBorder(skin, skin, {}), E_FAIL);
  EXPECT_EQ(offset->AppendArea(skin, 2, nullptr), S_OK);
  // Unlike the refusals above, a skin given twice throws instead of returning E_FAIL.
  EXPECT_NE(QORTry([&] { offset->AppendArea(skin, 2, nullptr); }), nullptr);
}

// One skin of two stays behind.
TEST_F(MultipleSkins, TellFiguresForStudiesOfManyRuns) {
  QORVUXActivateDebug("");
  // The figures are told during the run, so the variable and the output below must both be in
  // place before it.
  setenv("QORDistribute_Quality", "1", 1);
  QORVUXOutput told("", 3);
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&told);
  offset->AppendArea(Flat(50, 50), 2, nullptr);
  // A statement of its own, because the next line reads the value that this call sets.
  QORBody* const tight = Tight();
  offset->AppendArea(tight, inwards, nullptr);
  offset->SetAllowPartialResult(1);
  offset->SetLayerName("Ply 1");
  offset->Run();
  QORVUXOutput::SetCurrent(former);
  unsetenv("QORDistribute_Quality");
  // Only the beginning of each line is compared, as more figures may follow. The name of the layer
  // and PARTIAL show that the run is told as one that left a skin out.
  EXPECT_NE(strstr(told.Get(), "Distribute_Quality_MSO - Ply 1 - PARTIAL - 2 - 0 - 1 - 0 - 0 - "), nullptr);
  EXPECT_NE(strstr(told.Get(), "MSO_SERIAL_DBG#Partial,1,0,1,2-,50,2,0,-,0,"), nullptr);
  QORVUXOutput result("", 3);
  offset->DumpOutput(result);
  for (const char* text : {"- NbAreaOK :   1/2 (50%)", "MSO Errors:"})
    EXPECT_NE(strstr(result.Get(), text), nullptr) << text;
  // The body that is shown is the result itself and not a copy, as the pointers are compared.
  EXPECT_EQ(ShownIn(factory)["MSOResult"], offset->GetResult());
}

}  // namespace
