#pragma once
// Operators on bare algorithms of OCCT, to test the frame that all of them stand on. The caller deletes them.
#include <functional>

#include "Base/Export.h"
#include "Topology/Operator.h"

namespace Runs {

QORExport QORTopOperator* Fuse(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iOne, QORBody* iOther);
/// The tool is an input that the journal need not account for.
QORExport QORTopOperator* Cut(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iTool);
/// Rounds these edges; with an end radius each one from the first radius to that one.
QORExport QORTopOperator* Fillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                 const QORListPtrQOREdge& iEdges, double iRadius, double iEndRadius = 0);
/// Rounds the first sharp edges, up to 16, as many as OCCT can.
QORExport QORTopOperator* FilletSome(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, double iRadius);
QORExport QORTopOperator* Offset(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, double iDistance);
/// Cuts the solid in two by the plane across the middle of its box, square to x.
QORExport QORTopOperator* Split(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid);
/// The same halves as a result each.
QORExport QORTopMultiResult* Halves(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid);
/// Moves the solid; all its cells are new.
QORExport QORTopOperator* Move(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                               const QORMathVector& iBy);
/// Makes all cells of a wire anew. Turned: its circles go to the other side of the x axis, between the same ends.
QORExport QORTopOperator* MakeAnew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, bool iTurned);

/// Makes all cells of a sheet anew. A straight edge ends in a hook that crosses itself, 0.01 below its last corner,
/// which is wide enough for it.
QORExport QORTopOperator* Hook(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSheet, QOREdge* iEdge);

enum Failure {
  Nothing,          // neither a result nor a fault
  NothingChanged,   // gives the solid back
  Refusal,          // no result, with the first face of the solid as the place
  PartialResult,    // the solid, with the first face as a fault
  OcctException,    // Standard_Failure
  Crash,            // a null pointer is read
  HiddenCrash,      // the same in the first attempt alone, caught by the algorithm, which then gives nothing
  NoMemory,         // std::bad_alloc
  BrokenResult,     // a face without surface: fails while the body is made
  TouchesTheInput,  // raises tolerances and drops p-curves of the shapes it was given, then gives them back
  Interrupted       // polls until the caller stops it
};
QORExport QORTopOperator* Failing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, Failure iHow);

/// How many images a face has after a chain of steps that part it in two and make one of them again, so many times.
QORExport size_t CountImagesAfter(int iTimes);

/// CPU seconds that the algorithms of all these operators have taken, without the frame round them.
QORExport double TimeInAlgorithms();

/// Tolerances and numbers of curves of all cells: what an operator must leave as it was.
QORExport std::string StateOf(QORBody* iBody);

}  // namespace Runs
