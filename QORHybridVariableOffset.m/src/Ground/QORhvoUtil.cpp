/*
 * Compares, measures and builds bodies for the rest of the operator, on top of the modeler's
 * cells, domains and operators. Distances between places are compared as squares, wires are read
 * from the first domain of their body, and skins are judged edge by edge through the two faces
 * beside each edge. Bodies are made in the factory of the context that is passed in, and new ones
 * are left to the caller unless a method registers or removes them itself. Operators handed to
 * RunOnce are owned and deleted there, so just their result lives on. Lists and domains of the
 * modeler count from 1, plain arrays from 0.
 */
#include "QORhvoUtil.h"

#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Operators/Utilities.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Debug.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Topology/Smoothness.h"

// ------------------------------------------------------------------ places

bool QORhvoUtil::AreVerticesConfused(QORVertex* iFirst, QORVertex* iSecond, double iDistance) {
  // Squares are compared, which spares a root. The limit itself is outside: vertices 3 and 4 apart
  // along two axes give 25, and with a distance of 5 the test 25 < 25 fails. A distance of 0
  // therefore confuses nothing, not even a vertex with itself.
  QORMathPoint first, second;
  QORhvoNeeded(iFirst)->GetMathPoint(first);
  QORhvoNeeded(iSecond)->GetMathPoint(second);
  return first.SquareDistanceTo(second) < iDistance * iDistance;
}

bool QORhvoUtil::AreEdgesConfused(QOREdge* iFirst, QOREdge* iSecond, double iDistance) {
  // The same edge is accepted before any distance is looked at, so it passes even with a distance
  // of 0.
  if (QORhvoNeeded(iFirst) == QORhvoNeeded(iSecond)) return true;
  // The second edge may run the other way, so its ends are tried in both orders. Just the ends are
  // compared: two different curves between the same two places count as confused.
  auto meet = [&](QORVertex* start, QORVertex* end) {
    return AreVerticesConfused(iFirst->GetStartVertex(), start, iDistance) &&
           AreVerticesConfused(iFirst->GetEndVertex(), end, iDistance);
  };
  return meet(iSecond->GetStartVertex(), iSecond->GetEndVertex()) ||
         meet(iSecond->GetEndVertex(), iSecond->GetStartVertex());
}

bool QORhvoUtil::IsEdgeShorterThan(QOREdge* iEdge, double iDistance) {
  // This measures from end to end, not along the curve, so an edge that returns to its start
  // counts as short however long it is.
  return AreVerticesConfused(QORhvoNeeded(iEdge)->GetStartVertex(), iEdge->GetEndVertex(), iDistance);
}

QORhvoLaidDown QORhvoUtil::LayDown(const QORhvoContext& iContext, QORBody* iBody, QORBody* iSupport,
                                   double iTolerance) {
  // The operator lives until the end of this call, so the body and the diagnostic are both read
  // before it goes. Nothing is caught here: a caller that can live with a failure has to wrap the
  // call, as GetEdgesUnderWire does.
  const std::unique_ptr<QORLayDownOperator> operation(
      QORCreateTopLayDown(iContext.GetFactory(), iContext.GetData(), QORhvoNeeded(iBody), QORhvoNeeded(iSupport)));
  operation->SetTolerance(iTolerance);
  operation->Run();
  return {operation->GetResult(), operation->GetDiagnostic()};
}

void QORhvoUtil::GetImageFaces(QORFace* iFace, QORVUXJournalList* iJournal, QORBody* iBody,
                               QORListPtrQORFace& ioFaces) {
  // The face itself joins its images, because without a journal, or when the face was left as it
  // was, it may be its own image. The test against the body then drops whatever did not end up
  // there. Faces are added to what ioFaces already holds.
  QORListPtrQORCell images;
  if (iJournal) QORhvoUtilJournal::GetAfterCellsFromJournal(iFace, iJournal, images);
  images.AppendUnique(iFace);
  for (QORCell* image : images)
    if (image->CastToFace() && image->IsIn(iBody)) ioFaces.AppendUnique(image->CastToFace());
}

bool QORhvoUtil::IsCellOnBody(const QORhvoContext& iContext, QORCell* iCell, QORBody* iBody) {
  // The cell gets a body of its own, since LayDown works on bodies. That body and the laid one are
  // there just for the question and leave the factory before the answer is given.
  QORBody* const alone = CreateDomainsBody(iContext, iCell);
  const QORhvoLaidDown laid = LayDown(iContext, alone, iBody, iContext.layDownTolerance);
  const_cast<QORhvoContext&>(iContext).RemoveObject(laid.body);
  const_cast<QORhvoContext&>(iContext).RemoveObject(alone);
  return laid.IsWhole();
}

// ------------------------------------------------------------------ wires

bool QORhvoUtil::IsClosed(QORBody* iWire) {
  // A first domain that is no wire, such as a lone vertex, answers false instead of failing.
  QORWire* const wire = QORhvoNeeded(QORhvoNeeded(iWire)->GetDomain(1))->CastToWire();
  return wire && wire->IsClosed();
}

void QORhvoUtil::GetEnds(QORBody* iWire, QORVertex* oEnds[2]) {
  QORWire* const wire = QORhvoNeeded(QORhvoNeeded(QORhvoNeeded(iWire)->GetDomain(1))->CastToWire());
  // Vertices of a wire count from 0 and there is one more than there are edges: a wire of 3 edges
  // has vertices 0 to 3, so the number of edges is the index of the last.
  oEnds[0] = wire->GetVertex(0);
  oEnds[1] = wire->GetVertex(wire->GetNbEdges());
}

bool QORhvoUtil::IsEndOfWire(QORVertex* iVertex, QORBody* iWire, double iDistance) {
  // A closed wire has no ends. Without this test the vertex where it starts and stops would pass
  // for one.
  if (IsClosed(iWire)) return false;
  QORVertex* ends[2];
  GetEnds(iWire, ends);
  return AreVerticesConfused(iVertex, ends[0], iDistance) || AreVerticesConfused(iVertex, ends[1], iDistance);
}

bool QORhvoUtil::IsInsideWire(QORVertex* iVertex, QORBody* iWire, double iDistance) {
  // Ends are ruled out first, because they too lie at no distance from an edge. On a closed wire
  // nothing is ruled out, so each vertex near enough counts as inside.
  if (IsEndOfWire(iVertex, iWire, iDistance)) return false;
  QORListPtrQORCell edges;
  iWire->GetCells(1, edges);
  return std::any_of(edges.begin(), edges.end(),
                     [&](QORCell* edge) { return GetSquareMinDist(iVertex, edge) < iDistance * iDistance; });
}

double QORhvoUtil::ComputeLength(const QORAnyCells& iEdges) {
  double length = 0;
  // Cells that are not edges are passed over, so a mixed list may be given. An empty list has
  // length 0.
  for (QORCell* cell : iEdges)
    if (QOREdge* const edge = cell->CastToEdge()) length += edge->GetLength();
  return length;
}

double QORhvoUtil::ComputeBodyLength(QORBody* iBody) {
  QORListPtrQORCell edges;
  QORhvoNeeded(iBody)->GetCells(1, edges);
  return ComputeLength(edges);
}

double QORhvoUtil::ComputeDomainLength(QORDomain* iWire) {
  QORListPtrQORCell edges;
  QORhvoNeeded(iWire)->GetCells(1, edges);
  return ComputeLength(edges);
}

QORBody* QORhvoUtil::Intersect(const QORhvoContext& iContext, QORBody* iFirst, QORBody* iSecond) {
  return RunOnce(QORCreateTopIntersect(iContext.GetFactory(), iContext.GetData(), iFirst, iSecond));
}

void QORhvoUtil::GetEdgesUnderWire(const QORhvoContext& iContext, QORBody* iWire, QORBody* iShell,
                                   QORListPtrQOREdge& ioUnderEdges, QORListPtrQOREdge* ioUnderVertices) {
  // The null body stands for failure: if laying down throws, QORTry keeps the error, the body
  // stays null and the lists are left as they were.
  QORhvoLaidDown laid{nullptr, QORLayDownNothing};
  const auto error = QORTry([&] { laid = LayDown(iContext, iWire, iShell, 100 * iContext.GetResolution()); });
  if (!laid.body) return;
  // Laying down may hand back the wire itself. That one belongs to the caller and must not be
  // registered for cleaning.
  if (laid.body != iWire) iContext.AddBodyToClean(laid.body);
  // A laid cell leads to the shell in two ways: through its supports there, or by being a cell of
  // the shell already. Just edges are kept, so a piece of wire lying within a face adds nothing.
  auto collect = [&](int dimension, QORListPtrQOREdge& ioEdges) {
    QORListPtrQORCell cells;
    laid.body->GetCells(dimension, cells);
    for (QORCell* cell : cells) {
      QORListPtrQORCell supports;
      cell->GetSupports(iShell, supports);
      if (cell->IsIn(iShell)) supports.Append(cell);
      for (QORCell* support : supports)
        if (support->CastToEdge()) ioEdges.AppendUnique(support->CastToEdge());
    }
  };
  collect(1, ioUnderEdges);
  // With dimension 0 the same search gives the edges that the vertices of the wire lie on, for
  // example a border that the wire merely touches with its end.
  if (ioUnderVertices) collect(0, *ioUnderVertices);
}

// ------------------------------------------------------------------ skins

double QORhvoUtil::ComputeArea(const QORhvoContext& iContext, QORBody* iBody) {
  // A failed measure also leaves 0, so a caller can't tell it from a body without area.
  double area = 0;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(iContext.GetData(), iBody));
    if (mass) area = mass->GetArea();
  });
  return area;
}

int QORhvoUtil::GetBodyDimension(const QORBody* iBody) {
  // Stays -1 for a body without domains, and -1 is also the answer for mixed ones: domains of
  // dimension 2 and 2 give 2, domains of 2 and 1 give -1.
  int dimension = -1;
  for (int i = 1; i <= QORhvoNeeded(iBody)->GetNbDomains(); i++) {
    const int own = iBody->GetDomain(i)->GetDimension();
    if (i > 1 && own != dimension) return -1;
    dimension = own;
  }
  return dimension;
}

namespace {

/// The two faces beside an edge, when there are two.
bool GetPair(QOREdge* iEdge, QORBody* iBody, QORFace* oPair[2]) {
  // A border edge has one face and an edge where several skins meet has more than two. Both are
  // refused, and oPair is then left unset, so it may be read only after true.
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(iEdge, iBody, faces);
  if (faces.Size() != 2) return false;
  oPair[0] = faces[1], oPair[1] = faces[2];
  return true;
}

// An edge without exactly two faces counts as not sharp, and so does a null edge, which lets
// callers pass the outcome of a cast directly.
bool IsSharp(QOREdge* iEdge, QORBody* iBody, double iAngle) {
  QORFace* pair[2];
  return iEdge && GetPair(iEdge, iBody, pair) &&
         QORIsSharp(iEdge, pair[0], pair[1], iAngle, QORTopTools::GetShell(iBody, pair[0]));
}

}  // namespace

void QORhvoUtil::GetSharpEdges(QORBody* iBody, double iAngle, QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell edges;
  QORhvoNeeded(iBody)->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (IsSharp(edge->CastToEdge(), iBody, iAngle)) ioEdges.Append(edge->CastToEdge());
}

// The tolerance of the curve of the edge is taken as the gap between the faces it joins. An edge
// without curve has none.
double QORhvoUtil::GetGap(QOREdge* iEdge) {
  QOREdgeCurve* const curve = iEdge->GetCurve();
  return curve ? curve->GetTolerance() : 0;
}

void QORhvoUtil::GetEdgesWithGap(QORBody* iBody, double iGap, QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell edges;
  QORhvoNeeded(iBody)->GetCells(1, edges);
  QORFace* pair[2];
  // GetPair comes first, since a gap has a meaning only between two faces. Border edges are left
  // out whatever their tolerance.
  for (QORCell* edge : edges)
    if (GetPair(edge->CastToEdge(), iBody, pair) && GetGap(edge->CastToEdge()) > iGap)
      ioEdges.Append(edge->CastToEdge());
}

bool QORhvoUtil::GetMaxFaceAngleAlongEdge(const QORhvoContext& iContext, QOREdge* iEdge, QORBody* iBody,
                                          double& oAngle) {
  // Set before the first return, so the angle is 0 when the answer is false.
  oAngle = 0;
  QORFace* pair[2];
  if (!GetPair(QORhvoNeeded(iEdge), iBody, pair)) return false;
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  constexpr int steps = 5;
  // Six places are tried, at shares 0, 0.2, 0.4, 0.6, 0.8 and 1 of the edge, and the largest angle
  // of either sign is kept. The cast matters: in whole numbers 1 / 5 would be 0. A peak between
  // two places goes unseen.
  for (int i = 0; i <= steps; i++) {
    QORCrvParam place;
    place.SetParam(double(i) / steps, limits);
    oAngle = std::max(oAngle, std::abs(iEdge->GetAngle(place, iContext.GetData(), pair[0], pair[1])));
  }
  return true;
}

bool QORhvoUtil::IsEdgeNextToSharpEdge(QOREdge* iEdge, QORBody* iBody) {
  for (QORVertex* end : {iEdge->GetStartVertex(), iEdge->GetEndVertex()}) {
    QORListPtrQOREdge edges;
    // The adjacent edges are asked for at one end at a time, in a fresh list. The edge itself is
    // skipped below, so its own sharpness has no say.
    iEdge->GetAdjacentEdges(end, iBody, edges);
    for (QOREdge* edge : edges)
      if (edge != iEdge && IsSharp(edge, iBody, QORSmoothAngle)) return true;
  }
  return false;
}

bool QORhvoUtil::CheckBoundaryTangencyAtVertex(QORVertex* iVertex, QORBody* iBody, const double* iLeast) {
  QORListPtrQOREdge edges;
  GetBorderEdgesOnVertex(nullptr, QORhvoNeeded(iVertex), iBody, edges);
  // The question needs one border arriving and one leaving. A vertex inside the skin, or one where
  // several borders meet, answers false.
  if (edges.Size() != 2) return false;
  double angle = 0;
  short status = 0;
  if (TopologicalBasic::CheckTangencyContinuity(edges[1], edges[2], iVertex, angle, status) != 1) return false;
  // The angle is folded so that values near 0 and near QORPI count alike: 3.0 becomes about 0.14.
  // Without iLeast the tangency check alone decides.
  return !iLeast || std::min(angle, QORPI - angle) >= *iLeast;
}

// ------------------------------------------------------------------ boxes and planes

int QORhvoBox::GetSmallestLengthIndex() const { return int(std::min_element(lengths, lengths + 3) - lengths); }
double QORhvoBox::GetLargestLength() const { return *std::max_element(lengths, lengths + 3); }
double QORhvoBox::GetMiddleLength() const {
  // Taking the smallest and the largest from the sum leaves the middle one, also when two are
  // equal: 2, 5 and 5 give 12 - 2 - 5 = 5.
  return lengths[0] + lengths[1] + lengths[2] - lengths[GetSmallestLengthIndex()] - GetLargestLength();
}

QORhvoBox QORhvoUtil::CreateOrientedBox(const QORhvoContext& iContext, QORBody* iBody) {
  QORListValQORMathPoint points;
  QORListPtrQORCell cells;
  iBody->GetCells(1, cells);
  for (QORCell* cell : cells) {
    QORCrvLimits limits;
    cell->CastToEdge()->GetLimits(limits);
    // Five places along each edge stand for the body. The box follows these points, so a face that
    // bulges between its edges does not widen it.
    for (double share : {0., 0.25, 0.5, 0.75, 1.}) {
      QORCrvParam place;
      place.SetParam(share, limits);
      QORMathPoint point;
      if (cell->CastToEdge()->GetCurve()->EvalPoint(place, point)) points.Append(point);
    }
  }
  QORMathOBB box;
  QORhvoRequire(box.DefineElements(points) >= 0);
  // GetPoint is a corner of the box. Half the extents, turned from the axes of the box into space,
  // lead to the centre: extents 4, 2 and 1 move it by 2, 1 and 0.5 along the axes.
  QORhvoBox result{iBody, box.GetPoint() + box.UVWtoXYZv(box.GetExtents() * 0.5), {}, {}};
  // Axes of the modeler's box count from 1, its extents from 0.
  for (int i = 0; i < 3; i++) result.axes[i] = box.GetAxis(i + 1), result.lengths[i] = box.GetExtents()[i];
  (void)iContext;
  return result;
}

std::vector<QORhvoBox> QORhvoUtil::CreateOrientedBoxesOfDomains(const QORhvoContext& iContext, QORBody* iBody) {
  // Boxes come in the order of the domains, domain 1 at index 0, and each refers to the new body
  // made for its domain, not to iBody.
  std::vector<QORhvoBox> boxes;
  for (int i = 1; i <= QORhvoNeeded(iBody)->GetNbDomains(); i++)
    boxes.push_back(CreateOrientedBox(iContext, CreateBodyFromDomain(iContext, iBody->GetDomain(i))));
  return boxes;
}

QORBody* QORhvoUtil::CreatePlaneSkin(const QORhvoContext& iContext, const QORhvoBox& iBox, int iShift) {
  // The plane holds the shortest axis and one of the other two, so it cuts through the thin way of
  // the box. With the shortest at 2, a shift of 0 gives axis 0 and a shift of 1 gives axis 1. A
  // shift of 2 would come back to the first axis and span no plane, so iShift must be 0 or 1.
  const int first = iBox.GetSmallestLengthIndex(), second = (first + iShift + 1) % 3;
  return CreatePlaneSkin(iContext, iBox.centre, iBox.axes[first], iBox.axes[second]);
}

QORBody* QORhvoUtil::CreatePlaneSkin(const QORhvoContext& iContext, const QORMathPoint& iOrigin,
                                     const QORMathVector& iU, const QORMathVector& iV) {
  QORPlane* const plane = iContext.GetFactory()->CreatePlane(iOrigin, iU, iV);
  QORBody* const skin = RunOnce(QORCreateTopSkin(iContext.GetFactory(), iContext.GetData(), QORhvoNeeded(plane)));
  // The plane only serves to make the skin, so it is removed once the operator has run.
  iContext.GetFactory()->Remove(plane);
  return skin;
}

QORBody* QORhvoUtil::CreateNormalPlaneSkin(const QORhvoContext& iContext, QORVertex* iVertex, QOREdge* iEdge) {
  QORMathPoint place;
  QORhvoNeeded(iVertex)->GetMathPoint(place);
  QORCrvParam at;
  QORMathVector tangent;
  // The parameter must be found first, as the tangent is taken there. A place off the curve or a
  // tangent that can't be evaluated gives null, which callers have to expect.
  if (!QORhvoNeeded(iEdge)->GetCurve()->GetParamOf(place, at) || iEdge->EvalTangent(at, tangent) < 0) return nullptr;
  const QORMathPlane across(place, QORMathDirection(tangent));
  return CreatePlaneSkin(iContext, place, across.GetFirstDirection(), across.GetSecondDirection());
}

// ------------------------------------------------------------------ bodies

QORBody* QORhvoUtil::CreateDomainsBody(const QORhvoContext& iContext, const QORAnyCells& iCells) {
  return QORhvoNeeded(QORCreatePlace(iContext.GetFactory(), iCells));
}

QORBody* QORhvoUtil::CreateBodyFromDomain(const QORhvoContext& iContext, QORDomain* iDomain) {
  // No duplicator runs here, unlike in CreateCopy: the given domain itself is handed to the new
  // body.
  QORBody* const body = iContext.GetFactory()->CreateBody();
  body->AddDomain(QORhvoNeeded(iDomain));
  body->Complete();
  return body;
}

QORBody* QORhvoUtil::CreateCopy(const QORhvoContext& iContext, QORBody* iBody) {
  QORBody* const copy = iContext.GetFactory()->CreateBody();
  QORSmartBodyDuplicator(copy, QORhvoNeeded(iBody), iContext.GetData()).Run();
  copy->Finish();
  return copy;
}

QORBody* QORhvoUtil::CreateInverted(const QORhvoContext& iContext, QORBody* iBody) {
  QORBody* const turned = iContext.GetFactory()->CreateBody();
  QORSmartBodyDuplicator(turned, QORhvoNeeded(iBody), iContext.GetData()).Run();
  // The domains turned are those of the copy, so iBody keeps its orientation. Complete follows
  // once the last one is turned.
  for (int i = 1; i <= turned->GetNbDomains(); i++) turned->GetDomain(i)->Invert();
  turned->Complete();
  return turned;
}

QORBody* QORhvoUtil::RunOnce(QORTopOperator* iOperator) {
  // Takes over the operator, which is deleted here even when Run throws, so callers pass a fresh
  // one and keep no pointer to it. The result may be null.
  const std::unique_ptr<QORTopOperator> operation(QORhvoNeeded(iOperator));
  operation->Run();
  return operation->GetResult();
}

void QORhvoUtil::ThrowDiagnosesAsError(const QORListPtrQORVUXDiagnosis& iDiagnoses) {
  // Without diagnoses this returns, so it can be called after a run without asking first.
  // Otherwise the first diagnosis gives the message and the whole list travels with the error.
  if (!iDiagnoses.Size()) return;
  auto* const error = new QORTopOpInError(iDiagnoses[1]->GetKey(), iDiagnoses[1]->GetCatalogue());
  error->SetDiagnosisList(iDiagnoses);
  QORError::Throw(error);
}

void QORhvoUtil::PutNameAndColor(QORBody* ioBody, const char* iName, int iNumber) {
  // A number of 0 means no number: "Skin" with 0 stays "Skin", with 3 it becomes "Skin#3".
  const std::string name = iNumber ? std::string(iName) + "#" + std::to_string(iNumber) : iName;
  if (ioBody && !ioBody->IsFrozen()) QORBodyPutName(ioBody, name.c_str());
}
