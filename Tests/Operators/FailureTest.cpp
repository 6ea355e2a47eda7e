// What callers learn when an operator cannot do its work.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <string>

#include "Operators/Assemble.h"
#include "Operators/Check.h"
#include "Operators/Fill.h"
#include "Operators/Fillet.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Measure.h"
#include "Operators/Offset.h"
#include "Operators/Outline.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "Operators/Simplify.h"
#include "Operators/Sweep.h"
#include "Operators/Wires.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

QORListPtrQOREdge ListOf(QOREdge* iEdge) {
  QORListPtrQOREdge list;
  list.Append(iEdge);
  return list;
}

// Each operator is given input it must refuse. The error has to carry exactly the expected text
// and a single diagnosis, whose one place contains the cell at fault.
TEST(Failures, ShowTheCellsAtFaultInPlainWords) {
  OneRun run;
  QORBody* plate = Shapes::Rectangle(&run.factory, 20, 20);
  // This point hovers 3 above the plate. It serves as a start that is off the skin, and as both
  // ends of a line without length.
  QORBody* high = QORCreateVertex(&run.factory, run.data, QORMathPoint(5, 5, 3));
  QOREdge* border = Shapes::EdgeAt(plate, {10, 0, 0});
  QORDynFilletRadius one(1), two(2);
  QORListPtrQORDynFilletRadius same, varying;
  // The first list holds one radius for the whole ribbon, the second changes from 1 to 2 along it,
  // which is what the fillet refuses.
  same.Append(&one);
  varying.Append(&one);
  varying.Append(&two);
  QORDynEdgeFilletRibbon alone(ListOf(border), same, 1, {});
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QOREdge* sharp = Shapes::EdgeAt(box, {5, 0, 10});
  QORDynEdgeFilletRibbon growing(ListOf(sharp), varying, 1, {});
  // In the cases with a single ribbon the second Append receives null, and the expected message
  // must still be about the first ribbon.
  const auto fillet = [&](QORBody* body, QORDynFilletRibbon* ribbon, QORDynFilletRibbon* other = nullptr) {
    QORDynAdvancedFillet* operation = QORCreateDynAdvancedFillet(&run.factory, run.data, body);
    operation->Append(ribbon), operation->Append(other);
    return operation;
  };
  QORListPtrQORDynFilletRadius larger;
  larger.Append(&two);
  // Each of these ribbons is fine alone. Only together do they ask for the radii 1 and 2 on the
  // same edge.
  QORDynEdgeFilletRibbon small(ListOf(sharp), same, 1, {}), large(ListOf(sharp), larger, 1, {});

  QORListPtrQORCell volumes;
  box->GetCells(3, volumes);
  QORBody* const ring = Shapes::Circle(&run.factory, 5);
  QORFace* const strange = Shapes::FaceAt(plate, {10, 10, 0});
  // The box is offset by 1, while the distance of 2 is set for a face of the plate, which the box
  // does not have.
  auto* const offset = new QORThickPlus(run.data, box, 1);
  offset->Append(strange, 2);

  struct {
    QORTopOperator* operation;
    QORCell* place;
    const char* text;
  } cases[] = {
      {QORCreateTopPrism(&run.factory, run.data, box, QORMathK, 0, 5), volumes[1], "a solid cannot be swept"},
      {QORCreateExtrapDirOnShell(&run.factory, run.data, high, {1, 0, 0}, plate), Shapes::VertexAt(high, {5, 5, 3}),
       "the point does not lie on the skin"},
      {QORCreateTopLineOperatorFromPoints(&run.factory, run.data, high, high), Shapes::VertexAt(high, {5, 5, 3}),
       "the ends of a line lie on each other"},
      {fillet(plate, &alone), border, "this edge does not lie between two faces"},
      {fillet(box, &growing), sharp, "the radius of a fillet cannot vary along its ribbon"},
      {fillet(box, &small, &large), sharp, "this edge is given two radii"},
      {new QORThickSurfacePlus(run.data, ring, 0, 1), Shapes::EdgeAt(ring, {5, 0, 0}),
       "There are no faces here that could be offset"},
      {new QORThickSurfacePlus(run.data, plate, 1, 1), strange, "Both distances are the same: nothing lies between"},
      {offset, strange, "This face has a distance of its own, but is none of the body that is offset"},
      {QORPGMCreateDynBoolean(&run.factory, run.data, 1, box, plate), volumes[1],
       "Only a solid can be joined with a solid, or taken away from one"},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(one.text);
    // Run hands back the error raised inside the callable. If the operator succeeds or the error
    // is of another type, the cast yields null and the assertion below stops the test.
    QORError* error = VUXTkCompatCtx::Run([&] { run.Result(one.operation); });
    auto* told = dynamic_cast<QORTopOpInError*>(error);
    ASSERT_TRUE(told);
    EXPECT_EQ(told->GetMessageText(), one.text);
    QORListPtrQORVUXDiagnosis diagnoses;
    told->GetDiagnosisList(diagnoses);
    ASSERT_EQ(diagnoses.Size(), 1);
    QORListPtrQORBody places, context;
    diagnoses[1]->GetLocation(places, context);
    ASSERT_EQ(places.Size(), 1);
    EXPECT_TRUE(places[1]->Contains(one.place));
    diagnoses[1]->Release();
    // told and error point to the same object, so this has to come after the last look at either.
    error->Flush();
  }
}

// Covers null list entries, coordinates that are not numbers, and a body without a point. Any
// error will do here, as long as it does not come from a signal.
TEST(Failures, WhatIsMissingOrNoNumberIsRefused) {
  OneRun run;
  // Every ordered comparison with NaN is false, so a check such as "length < tolerance" lets it
  // through; the operators have to look for it in some other way.
  const double none = std::nan("");
  QORListPtrQORFace faces;
  // The list has one entry, and that entry is null, so a test for an empty list does not catch it.
  faces.Append(nullptr);
  QORBody *const point = QORCreateVertex(&run.factory, run.data, QORMathPoint(1, 2, 3)), *const ball = Shapes::Sphere(
                                                                                             &run.factory, 5);
  // The operators are made by functions so that construction and setters run inside Run as well. A
  // refusal may thus come as early as the constructor, or as late as the run itself.
  const std::function<QORTopOperator*()> cases[] = {
      [&] {
        return new QORSolidCuboid(&run.factory, run.data, {0, 0, 0}, {none, 0, 0}, {0, 6, 0}, {0, 0, 4});
      },
      [&] { return QORCreateTopReflectLine(&run.factory, run.data, faces, QORMathK, 90); },
      [&] { return new QORTopRemoveFace(&run.factory, run.data, Shapes::Box(&run.factory, 1, 2, 3), faces); },
      [&] {
        return QORCreateTopLineFromDirection(&run.factory, run.data, point, {none, 0, 0}, 5);
      },
      [&] {
        QORTopSilhouette* const outline = QORCreateTopSilhouette(&run.factory, run.data, ball);
        outline->SetViewDirection({0, none, 0});
        return outline;
      },
      [&] {
        QORTopPartingLine* const line = QORCreateTopPartingLine(&run.factory, run.data, ball);
        line->SetViewDirection({0, none, 0});
        return line;
      },
      [&] {
        // The second body is empty and so has no vertex to pass through, though the count of 2
        // matches the array.
        QORBody* const points[] = {point, run.factory.CreateBody()};
        return QORCreateTopSplineOperator(&run.factory, run.data, 2, points, nullptr, nullptr, nullptr);
      }};
  for (const auto& make : cases) {
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { run.Result(make()); }));
    ASSERT_TRUE(error);
    // The message must not name a signal such as SIGSEGV: the bad input has to be noticed before
    // it is used.
    EXPECT_EQ(std::string(error->GetMessageText().CastToCharPtr()).find("SIG"), std::string::npos);  // no crash
  }
}

// Unlike the input above, an empty body is valid: operators return null without raising an error,
// and leave the journal empty. The circle belongs here too, since it is closed already and leaves
// nothing to close.
TEST(Failures, OfNothingComesNothing) {
  OneRun run;
  QORBody* nothing = run.factory.CreateBody();
  // The area is asked before Complete is called, so measuring must cope with an empty body that is
  // still unfinished.
  EXPECT_EQ(QORMassProperties3DAPP(nothing).GetArea(), 0);
  nothing->Complete();
  QORBody* plate = Shapes::Rectangle(&run.factory, 20, 20);
  QORBody* ring = Shapes::Circle(&run.factory, 5);
  // A braced list in a range-based for needs elements of one type, hence the cast to the base
  // class.
  for (QORTopOperator* operation :
       {QORCreateTopPrism(&run.factory, run.data, nothing, QORMathK, 0, 5),
        static_cast<QORTopOperator*>(QORCreateTopProject(&run.factory, run.data, nothing, plate)),
        QORCreateCloseOperator(&run.factory, run.data, ring)}) {
    EXPECT_EQ(run.Result(operation), nullptr);
    EXPECT_EQ(run.journal.GetNbItems(), 0);
  }
  std::unique_ptr<QORCheckerBody> check(QORCreateBodyChecker(&run.factory, run.data, nothing));
  check->Run();
  // An empty body counts as valid for the checker.
  EXPECT_TRUE(check->GetLogicalResult());
}

TEST(Failures, EmptyBodiesAmongOthersDoNoHarm) {
  OneRun run;
  QORListPtrQORBody bodies;
  bodies.Append(Shapes::Rectangle(&run.factory, 10, 10));
  // This sheet continues the first one from x = 10 to 20, so the two share a border and cover 100
  // + 100 = 200 without overlap. The empty third body must neither change that area nor stop the
  // operators.
  bodies.Append(Shapes::Sheet(&run.factory, {10, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  bodies.Append(run.factory.CreateBody());
  EXPECT_NEAR(Measures::Area(run.Result(QORCreateTopAssemble(&run.factory, run.data, bodies))), 200, 1e-6);
  EXPECT_NEAR(Measures::Area(run.Result(QORCreateGMMultiBodyMergerOpe(&run.factory, run.data, bodies))), 200, 1e-6);
  QORTopSilhouette* const outline = QORCreateTopSilhouette(&run.factory, run.data, bodies);
  outline->SetSharpEdges(1);
  // Only some outline is asked for, not its exact length; the empty body must not leave the others
  // without one.
  EXPECT_GT(Measures::Length(run.Result(outline)), 0);
}

}  // namespace
