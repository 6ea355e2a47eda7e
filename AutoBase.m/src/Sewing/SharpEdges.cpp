/*
 * Treats the sharp edges between given pairs of faces with a lens operator. Run looks for the
 * sharp edges of each pair, FindContacts supplies the two places a lens starts from, and the
 * operator then handles all accepted edges at once. Edges that get no lens gather in _left and are
 * told in a single warning, which leaves the result in place.
 */
#include "AutoBase/SharpEdges.h"

#include "AutoBase/Utilities.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Blend.h"
#include "Operators/Fillet.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORVUXImplementMetaClass(QORAutoBaseSharpEdgeTreatment, QOROracleObject);

using Treatment = QORAutoBaseSharpEdgeTreatment;

/// The edges at which two faces do not go on smoothly.
static QORListPtrQOREdge FindSharpEdges(QORFace* iFirst, QORFace* iSecond) {
  QORListPtrQORCell common;
  QORListPtrQOREdge sharp;
  iFirst->GetCommonCells(iSecond, 1, common);
  for (QORCell* edge : common)
    if (QORIsSharp(edge->CastToEdge(), iFirst, iSecond)) sharp.Append(edge->CastToEdge());
  return sharp;
}

void Treatment::Run() {
  QORGeoFactory* const factory = QORVUXCheck(_body)->GetFactory();
  QOREdgeLenses lenses(factory, QORTopData(GetOracle()->GetSoftwareConfiguration(), _journal), _body);
  _left.RemoveAll();
  // Pairs lie flat in the list, at 1 and 2, then 3 and 4. With five entries k takes 1 and 3, and
  // the fifth is ignored.
  for (int k = 1; k < _pairs.Size(); k += 2) {
    GetOracle()->CheckForInterruption();
    const QORListPtrQOREdge sharp = FindSharpEdges(_pairs[k], _pairs[k + 1]);
    QORFace* const faces[2] = {_pairs[k], _pairs[k + 1]};
    QORMathPoint places[2];
    // A lens needs exactly one sharp edge and contacts on both faces. Two sharp edges between the
    // same faces both go to _left.
    if (sharp.Size() == 1 && FindContacts(sharp[1], faces, places))
      lenses.Append(sharp[1], faces, places);
    else
      for (QOREdge* edge : sharp) _left.AppendUnique(edge);
  }
  for (const auto& [point, reach] : _kept) lenses.Keep(point, reach);
  lenses.Run();
  _result = lenses.GetResult();
  for (QOREdge* edge : lenses.GetLeftEdges()) _left.AppendUnique(edge);
  if (!_left.Size()) return;
  QORVUXDiagnosis* const warning = QORCreateDiagnosis(QORAutoSharpEdgeLeft, factory, _left);
  GetOracle()->SendWarning(warning, 1);
  warning->Release();
}

/// Where a ball touches both faces beside the middle of the edge: a fifth of its length apart, or less where none does.
bool Treatment::FindContacts(QOREdge* iEdge, QORFace* const (&iFaces)[2], QORMathPoint (&oPlaces)[2]) {
  QORGeoFactory* const factory = _body->GetFactory();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORListPtrQORCell beside;
  beside.Append(iFaces[0]), beside.Append(iFaces[1]);
  QORBody* const ground =
      QORAutoBaseUtilities(GetOracle(), GetOracle()->GetThreadContext()).CreateBodyFromCellPack(beside);
  bool isFound = false;
  QORTry([&] {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(iEdge, middle);
    QORMathPoint ends[2];
    iEdge->GetStartVertex()->GetMathPoint(ends[0]), iEdge->GetEndVertex()->GetMathPoint(ends[1]);
    QORMathVector along = ends[1] - ends[0];
    along.Normalize();
    // An edge of length 10 is tried with widths 2, 1, 0.5 and so on, until contacts are found or
    // the width is down to the resolution. An exception ends the search with nothing found.
    for (double width = iEdge->GetLength() / 5; !isFound && width > factory->GetResolution(); width /= 2) {
      const QORChordalFilletTool tool(configuration, width);
      QORRibbonHomotopyVUX homotopy(factory, QORTopData(configuration), ground, iEdge, middle, &tool);
      homotopy.Run();
      homotopy.GetPoints(oPlaces[0], oPlaces[1]);
      QORFace *first = nullptr, *second = nullptr;
      homotopy.GetFaces(first, second);
      // The faces may come back in the other order, but the places must match iFaces.
      if (first == iFaces[1]) std::swap(oPlaces[0], oPlaces[1]);
      // Measured along the chord of the edge: at width 2 a contact may lie less than 0.5 from the
      // middle.
      const auto isAcross = [&](const QORMathPoint& place) { return std::abs((place - middle) * along) < width / 4; };
      isFound = homotopy.GetStatus() > 0 && isAcross(oPlaces[0]) && isAcross(oPlaces[1]);
    }
  });
  if (ground) factory->Remove(ground);
  return isFound;
}
