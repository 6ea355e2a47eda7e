// Where vertices lie, how edges run, and how fillet faces touch their neighbours.
#include <unordered_map>

#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Geometry/Surfaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

// ------------------------------------------------------------------ vertices

void QORAutoBaseUtilities::GetVertexMathPoint(QORVertex* iVertex, QORMathPoint& oPoint) {
  // A negative result counts as failure and goes to QORVUXnull, so callers such as PlaceOf do not
  // test for one.
  if (QORVUXCheck(iVertex)->GetMathPoint(oPoint) < 0) QORVUXnull();
}

static QORMathPoint PlaceOf(QORVertex* iVertex) {
  QORMathPoint place;
  QORAutoBaseUtilities::GetVertexMathPoint(iVertex, place);
  return place;
}

// The caller chooses how a vertex that is not on the face is handled: with oFound it is reported
// there, without it AutoFilletInternalError is called. The surface is handed back in either case,
// being set before the lookup.
void QORAutoBaseUtilities::GetVertexGeometryOnFace(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam,
                                                   QORSurface** oSurface, bool* oFound) const {
  QORSurface* const surface = QORVUXCheck(QORVUXCheck(iFace)->GetSurface());
  if (oSurface) *oSurface = surface;
  const bool found = QORVUXCheck(iVertex)->GetParamOnFace(iFace, oParam) >= 0;
  if (!found && !oFound) AutoFilletInternalError();
  if (oFound) *oFound = found;
}

// Uses the first face of the body on which the vertex has a parameter and a normal. Where faces
// meet at an angle, the answer therefore depends on the order of the faces. On false, oNormal is
// left as it was.
bool QORAutoBaseUtilities::GetVertexNormalOnBody(QORVertex* iVertex, QORBody* iBody, QORMathVector& oNormal) const {
  QORListPtrQORCell faces;
  QORVUXCheck(iBody)->GetCells(2, faces);
  for (QORCell* cell : faces) {
    QORFace* const face = cell->CastToFace();
    QORSurParam place;
    bool found = false;
    // Passing found makes faces that do not touch the vertex a normal case to skip rather than an
    // error.
    GetVertexGeometryOnFace(iVertex, face, place, nullptr, &found);
    QORMathVector normal;
    if (!found || face->EvalNormal(place, normal) < 0) continue;
    short orientation = 0;
    QORTopTools::GetShell(iBody, face, &orientation);
    if (orientation != 1 && orientation != -1) AutoFilletInternalError();
    // The face's own normal is turned to agree with the shell: with orientation -1, (0,0,1)
    // becomes (0,0,-1).
    oNormal = normal * orientation;
    return true;
  }
  return false;
}

// Tries connectivity first and position second. A single vertex common to the edges is returned
// without looking at iPoint, which serves only when that gives no clear answer.
QORVertex* QORAutoBaseUtilities::FindVertex(const QORListPtrQOREdge& iEdges, const QORMathPoint& iPoint,
                                            double iSquaredTolerance) {
  if (iEdges.Size() > 1) {
    std::unordered_map<QORVertex*, int> uses;
    for (QOREdge* edge : iEdges) uses[QORVUXCheck(edge)->GetStartVertex()]++, uses[edge->GetEndVertex()]++;
    QORVertex* common = nullptr;
    int number = 0;
    // Two edges A-B and B-C use B twice, which equals the list size, so B is returned. Two edges
    // that both join A and B give two such vertices, and the point has to decide.
    for (const auto& [vertex, count] : uses)
      if (count == iEdges.Size()) common = vertex, number++;
    if (number == 1) return common;
  }
  QORVertex* nearby = nullptr;
  for (QOREdge* edge : iEdges)
    for (QORVertex* vertex : {QORVUXCheck(edge)->GetStartVertex(), edge->GetEndVertex()}) {
      // The limit is squared and strict: 0.01 accepts vertices nearer than 0.1, and 0 accepts
      // none.
      if (PlaceOf(vertex).SquareDistanceTo(iPoint) >= iSquaredTolerance) continue;
      // Two different vertices within the tolerance are ambiguous, so the result is null rather
      // than the nearer of them. The same vertex met again through another edge is no conflict.
      if (nearby && nearby != vertex) return nullptr;
      nearby = vertex;
    }
  return nearby;
}

// ------------------------------------------------------------------ edges

void QORAutoBaseUtilities::GetCommonBoundingCells(const QORListPtrQORCell& iOnes, const QORListPtrQORCell& iOthers,
                                                  QORListPtrQORCell& oCells) {
  // Collecting into a local list lets oCells be one of the inputs. Duplicates go afterwards,
  // because the same cell can be common to several pairs.
  QORListPtrQORCell found;
  for (QORCell* one : iOnes)
    for (QORCell* other : iOthers) QORVUXCheck(one)->GetCommonCells(other, 1, found);
  found.RemoveDuplicates();
  oCells = found;
}

// An iEnd below 1 means the start of the edge and 1 or more the end, as in ComputeInsideDirection.
// The tangent is not turned round at the end, so it does not point back into the edge there.
void QORAutoBaseUtilities::EvalTangent(int iEnd, QOREdge* iEdge, QORMathVector& oTangent) {
  QORCrvParam place;
  if (QORVUXCheck(iEdge)->GetParam(iEnd < 1 ? 1 : -1, place) < 0) QORVUXnull();
  iEdge->EvalTangent(place, oTangent);
}

void QORAutoBaseUtilities::ComputeInsideDirection(int iEnd, QOREdge* iEdge, QORFace* iFace,
                                                  QORMathVector& oInside) const {
  QORMathVector tangent, normal(1, 0, 0);
  EvalTangent(iEnd, iEdge, tangent);
  QORVertex* const vertex = iEnd < 1 ? iEdge->GetStartVertex() : iEdge->GetEndVertex();
  QORSurParam place;
  // No found flag is passed, so a vertex that is not on iFace ends in AutoFilletInternalError.
  GetVertexGeometryOnFace(vertex, iFace, place);
  iFace->EvalNormal(place, normal);
  // The side makes the tangent run with the face on a fixed hand: normal (0,0,1), tangent (1,0,0)
  // and side 1 give (0,1,0), and side -1 gives (0,-1,0). The result is not normalised here.
  oInside = normal ^ (tangent * iEdge->GetSide(iFace));
}

// Compares iLimits with a parameter box round each edge of the face. The test is cautious: false
// means that a box is met, not that the edge itself is. True does not tell on which side of the
// loop the limits lie.
bool QORAutoBaseUtilities::IsBoundingBoxNotIntersectingFaceLoop(const QORSurLimits& iLimits, QORFace* iFace) const {
  QORListPtrQORCell edges;
  QORVUXCheck(iFace)->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QORCrvParam ends[2];
    short orientation = 0;
    QORPCurve* const curve = QORVUXCheck(cell->CastToEdge()->GetPCurve(iFace, 0, &orientation, &ends[0], &ends[1]));
    // Its box from samples: a chord deviates less between them than they lie apart.
    constexpr int samples = 16;
    // Starting from inverted infinite bounds lets the first sample set both ends of each range.
    double low[2] = {QORMathInfinite, QORMathInfinite}, high[2] = {-QORMathInfinite, -QORMathInfinite};
    QORSurParam before;
    double step = 0;
    for (int i = 0; i <= samples; i++) {
      QORCrvParam param;
      param.SetParam(double(i) / samples, ends[0], ends[1]);
      QORSurParam place;
      if (!curve->EvalUV(param, place)) AutoFilletInternalError();
      const double values[2] = {place.GetU(), place.GetV()};
      for (int k : {0, 1}) low[k] = std::min(low[k], values[k]), high[k] = std::max(high[k], values[k]);
      // The longest gap between neighbouring samples measures how far the curve may stray between
      // them. The first sample has no predecessor.
      if (i) step = std::max(step, std::hypot(place.GetU() - before.GetU(), place.GetV() - before.GetV()));
      before = place;
    }
    // An edge that keeps U or V has a flat box and gets no margin, so limits that lie close beside
    // it are not refused for the margin's sake. A slanted line is not flat in this sense: with a
    // longest gap of 1 its box grows by 0.5 on each side.
    const bool isStraight = std::min(high[0] - low[0], high[1] - low[1]) <= GetOracle()->Tolerance().GetResolution();
    const double room = isStraight ? 0 : step / 2;
    const QORSurLimits box(QORSurParam(low[0] - room, low[1] - room, iFace->GetSurface()),
                           QORSurParam(high[0] + room, high[1] + room, iFace->GetSurface()));
    if (box.IsIntersecting(iLimits, GetOracle()->Tolerance().GetResolution())) return false;
  }
  return true;
}

// Vertices are matched by place, within resolution, so edges of separate bodies can be compared.
// Only the ends count, not the course of the curves.
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveSameVertices(QOREdge* iFirst, QOREdge* iSecond, int& oSense) const {
  const double near = GetFactory()->GetResolution();
  const QORMathPoint a = PlaceOf(QORVUXCheck(iFirst)->GetStartVertex()), b = PlaceOf(iFirst->GetEndVertex());
  const QORMathPoint c = PlaceOf(QORVUXCheck(iSecond)->GetStartVertex()), d = PlaceOf(iSecond->GetEndVertex());
  // The parallel match is tried before the crossed one, so closed edges, which satisfy both,
  // report 1. Without a match oSense becomes 0.
  oSense = a.DistanceTo(c) <= near && b.DistanceTo(d) <= near   ? 1
           : a.DistanceTo(d) <= near && b.DistanceTo(c) <= near ? -1
                                                                : 0;
  return oSense != 0;
}

/// The first pair of ends that coincide, and the ends across from them.
static int FindCommonEnd(QOREdge* iFirst, QOREdge* iSecond, double iResolution, QORVertex* oOthers[2]) {
  QORVertex* const first[2] = {QORVUXCheck(iFirst)->GetStartVertex(), iFirst->GetEndVertex()};
  QORVertex* const second[2] = {QORVUXCheck(iSecond)->GetStartVertex(), iSecond->GetEndVertex()};
  // The order of the loops decides which pair is reported when the edges meet at both ends: the
  // starts are compared first.
  for (int i : {0, 1})
    for (int j : {0, 1})
      if (PlaceOf(first[i]).DistanceTo(PlaceOf(second[j])) <= iResolution) {
        // With i = 0 and j = 1 the first edge meets the second's end, so the others are the
        // first's end and the second's start, and the sense is -1.
        oOthers[0] = first[1 - i], oOthers[1] = second[1 - j];
        return i == j ? 1 : -1;
      }
  return 0;
}

// The far ends are required by FindCommonEnd but not needed here; a non-zero sense is the whole
// answer.
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveAtLeastOneSameVertex(QOREdge* iFirst, QOREdge* iSecond) const {
  QORVertex* others[2];
  return FindCommonEnd(iFirst, iSecond, GetFactory()->GetResolution(), others) != 0;
}

bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(QOREdge* iFirst,
                                                                                            QOREdge* iSecond,
                                                                                            int& oSense) const {
  const double resolution = GetFactory()->GetResolution();
  QORVertex* others[2];
  // Set even when neither edge turns out to contain the other, so callers should read it together
  // with the result.
  oSense = FindCommonEnd(iFirst, iSecond, resolution, others);
  if (!oSense) return false;
  QOREdge* const edges[2] = {iFirst, iSecond};
  // The index is crossed on purpose: edge i is tested against the far end of the other edge,
  // others[1 - i]. Its own far end would lie on it trivially.
  for (int i : {0, 1}) {
    bool included = false;
    const auto error = QORTry([&] {
      QOREdgeCurve* const curve = QORVUXCheck(edges[i]->GetCurve());
      QORCrvLimits limits;
      edges[i]->GetLimits(limits);
      const std::unique_ptr<QORInclusionPtCrv> inclusion(QORCreateInclusion(
          GetFactory(), GetOracle()->GetSoftwareConfiguration(), PlaceOf(others[1 - i]), curve, resolution, limits));
      inclusion->Run();
      // Exactly one solution counts as inclusion; none or several do not.
      included = inclusion->GetNumberOfSolutions() == 1;
    });
    // The failure is written out and then treated as not included, so the loop goes on to the
    // other edge.
    if (error)
      QORVUXOutput::GetOut() << "QORAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne"
                                " Throw in QORInclusionPtCrv::Run()\n";
    if (included) return true;
  }
  return false;
}

// ------------------------------------------------------------------ fillet faces

/// The contacts of a fillet keep one parameter each; its section runs from one to the other and keeps the other.
static bool GetKeptParameters(const QORFilletSurface* iSurface, int& oIso, double oKept[2]) {
  // Contacts are numbered from 1 and the array from 0. With iso 1 a contact keeps V and runs along
  // U, otherwise it keeps U; contacts at V = 0 and V = 1 give 0 and 1.
  for (int i : {0, 1}) {
    QORPCurve* curve = nullptr;
    QORSurParam place;
    if (!iSurface->GetContact(i + 1, curve, place, oIso)) return false;
    oKept[i] = oIso == 1 ? place.GetV() : place.GetU();
  }
  return oIso == 1 || oIso == 2;
}

// Carries a parameter from one contact curve to the other by drawing the section through it in the
// surface's parameters and intersecting that with the other curve.
bool QORAutoBaseUtilities::ReportParamOnFilletSurfaceContact(QORSurface* iSurface, QORCurve* iFrom,
                                                             const QORCrvParam& iParam, QORCurve* iTo,
                                                             QORCrvParam& oParam) {
  auto* const surface = dynamic_cast<QORFilletSurface*>(iSurface);
  // Casts of another type give null, which is refused below before the pointers are used.
  auto *const from = dynamic_cast<QORPCurve*>(iFrom), *const to = dynamic_cast<QORPCurve*>(iTo);
  int iso = 0;
  double kept[2];
  QORSurParam start, end;
  QORCrvLimits limits;
  if (!surface || !from || !to || !GetKeptParameters(surface, iso, kept) || !from->EvalUV(iParam, start)) return false;
  to->GetLimits(limits);
  // One point of the target is enough, because its kept parameter is the same all along it.
  if (!to->EvalUV(limits.GetLow(), end)) return false;
  // With iso 1, a start at (0.3, 0) and a target point at (0, 1) give an end of (0.3, 1): the
  // running parameter comes from the start and the kept one from the target.
  if (iso == 1)
    end.Set(start.GetU(), end.GetV());
  else
    end.Set(end.GetU(), start.GetV());

  QORGeoFactory* const factory = surface->GetFactory();
  // The line is a working object made in the surface's factory and has to be removed again on the
  // way out.
  QORPCurve* const section = QORVUXCheck(factory->CreatePLine(surface, start, end));
  const std::unique_ptr<QORIntersection> crossing(QORCreateIntersection(factory, nullptr, to, section));
  crossing->Run();
  const int number = crossing->GetNumberOfSolutions();
  // Of several crossings the last is taken. With none, oParam is not written and the result is
  // false.
  if (number) crossing->GetParam(1, number, oParam);
  factory->Remove(section);
  return number > 0;
}

// From a vertex on one contact, finds the point across the section on the other contact and the
// edge of the face that carries it. On failure oEdge and oSurface are null and oParam is left
// alone.
bool QORAutoBaseUtilities::ReportVertexOnFilletFace(QORFace* iFace, QORVertex* iVertex, QOREdge*& oEdge,
                                                    QORSurParam& oParam, QORSurface*& oSurface) {
  oEdge = nullptr, oSurface = nullptr;
  auto* const surface = dynamic_cast<QORFilletSurface*>(QORVUXCheck(iFace)->GetSurface());
  int iso = 0;
  double kept[2];
  QORSurParam place;
  if (!surface || !GetKeptParameters(surface, iso, kept) || QORVUXCheck(iVertex)->GetParamOnFace(iFace, place) < 0)
    return false;
  // Of its two parameters one tells the contact, the other goes on to the point across.
  const double resolution = surface->GetFactory()->GetResolution();
  const double own = iso == 1 ? place.GetV() : place.GetU();
  // With contacts at V = 0 and V = 1, a vertex at V = 0 picks side 0 and is sent to V = 1, keeping
  // its U. A vertex further than the resolution from its nearer contact is refused.
  const int side = std::abs(own - kept[0]) <= std::abs(own - kept[1]) ? 0 : 1;
  if (std::abs(own - kept[side]) > resolution) return false;
  if (iso == 1)
    place.Set(place.GetU(), kept[1 - side]);
  else
    place.Set(kept[1 - side], place.GetV());

  QORMathPoint across;
  if (!surface->EvalPoint(place, across)) return false;
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORMathPoint middle;
    QORSurParam at;
    QORCrvParam param;
    QORCrvLimits limits;
    // The middle is tested rather than an end, since a section edge also touches the far contact
    // with one end while its middle lies between the contacts.
    if (QORTopTools::EvalMiddle(edge, middle) < 0 || !surface->GetParamOf(middle, at)) continue;
    if (std::abs((iso == 1 ? at.GetV() : at.GetU()) - kept[1 - side]) > resolution) continue;
    edge->GetLimits(limits);
    // The far contact may be cut into several edges, so the point must also fall within this
    // edge's limits, give or take the resolution.
    if (!edge->GetCurve() || !edge->GetCurve()->GetParamOf(across, param) || !limits.IsContaining(param, resolution))
      continue;
    oEdge = edge, oParam = place, oSurface = surface;
    return true;
  }
  return false;
}
