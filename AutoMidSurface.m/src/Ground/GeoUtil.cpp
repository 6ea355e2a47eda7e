/*
 * Measures angles, distances and means on edges, points and bodies, and orders loose edges into
 * chains. Positions picks the usable edges and TakeChain grows one row from them; the strict
 * sorting and the tolerant grouping both rest on these two. FindConnectedEdgeGroups groups two
 * sets of edges and hands each pair of chains to ComputeEdgesConnection, which matches places
 * between them and judges by distance and coverage. Several functions answer S_FALSE for a plain
 * no, and since SUCCEEDED lets that pass, callers must compare with S_OK.
 */
#include "Ground/GeoUtil.h"

#include <algorithm>
#include <deque>
#include <memory>

#include "Geometry/PointOnGeometry.h"
#include "Geometry/Points.h"
#include "Ground/Context.h"
#include "Maths/Boxes.h"
#include "Operators/EdgesConnection.h"
#include "Operators/Measure.h"
#include "Operators/Wires.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

using GeoUtil = QORAutoMidSurfaceGeoUtil;

namespace {

QORTopData DataOf(QORkyvAutoMidSurfaceContext* iContext) { return QORTopData(iContext->GetSoftwareConfiguration()); }

// Brings an angle of up to a full turn, in either sense, into the range 0 to pi: 3*pi/2 and -pi/2
// both become pi/2.
double Fold(double iAngle) { return std::min(2 * QORPI - std::abs(iAngle), std::abs(iAngle)); }

/// A body that goes when the scope ends.
class TemporaryBody {
 public:
  // Takes charge of iBody, which may be null. The factory has to outlive this object, because the
  // destructor calls it.
  TemporaryBody(QORGeoFactory* iFactory, QORBody* iBody) : _factory(iFactory), _body(iBody) {}
  // A copy would remove the same body a second time.
  TemporaryBody(const TemporaryBody&) = delete;
  ~TemporaryBody() {
    if (_body) _factory->Remove(_body, 1);
  }
  QORBody* Get() const { return _body; }

 private:
  QORGeoFactory* _factory;
  QORBody* _body;
};

QORBody* WireOf(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQOREdge& iEdges) {
  QORListPtrQORCell cells;
  cells.Append(iEdges);
  return QORAutoMidSurfaceTopoUtil::CreateBodyFromCells(iContext, cells);
}

// The context must not be null; callers check that first. Null comes back without a factory and
// also when the operator throws, so one test of the pointer covers both.
std::unique_ptr<QORDistanceMinBodyBody> Measure(QORkyvAutoMidSurfaceContext* iContext, QORBody* iOne, QORBody* iOther) {
  std::unique_ptr<QORDistanceMinBodyBody> distance;
  if (!iContext->GetFactory()) return distance;
  if (QORTry([&] {
        distance.reset(QORCreateDistanceBodyBody(iContext->GetFactory(), DataOf(iContext), iOne, iOther, 2, 2));
      }))
    return nullptr;
  return distance;
}

/// Takes from those left the row that grows from the first of them, by positions in the list.
std::deque<int> TakeChain(const QORListPtrQOREdge& iEdges, std::vector<int>& ioLeft) {
  // With edges A-B, C-D, B-C the row starts as 1 with the open ends A and B. Edge 2 touches
  // neither, edge 3 moves the end to C, and then edge 2 fits: the result is 1, 3, 2.
  std::deque<int> chain{ioLeft.front()};
  ioLeft.erase(ioLeft.begin());
  QORVertex *start = iEdges[chain.front()]->GetStartVertex(), *end = iEdges[chain.front()]->GetEndVertex();
  // Tries the front before the back and moves the open end to the far vertex of the new edge. An
  // edge is only compared with the two open ends, so a branch at an inner vertex stays behind.
  const auto attach = [&](int iEdge) {
    QORVertex *const from = iEdges[iEdge]->GetStartVertex(), *const to = iEdges[iEdge]->GetEndVertex();
    if (start == from || start == to)
      start = start == from ? to : from, chain.push_front(iEdge);
    else if (end == from || end == to)
      end = end == from ? to : from, chain.push_back(iEdge);
    else
      return false;
    return true;
  };
  // The search has a side effect: attach has already put the edge into the chain when find_if
  // stops, so exactly that edge must be erased. Each search starts again at the beginning, as an
  // edge refused earlier may fit the new end.
  for (auto next = ioLeft.begin(); (next = std::find_if(ioLeft.begin(), ioLeft.end(), attach)) != ioLeft.end();)
    ioLeft.erase(next);
  return chain;
}

// Positions count from 1. Null entries are left out, and a repeated edge keeps only its first
// place, since Locate finds that one.
std::vector<int> Positions(const QORListPtrQOREdge& iEdges) {
  std::vector<int> positions;
  for (int i = 1; i <= iEdges.Size(); i++)
    if (iEdges[i] && iEdges.Locate(iEdges[i]) == i) positions.push_back(i);
  return positions;
}

/// How much of the edges lies between the first and the last place that was marked on each.
class Coverage {
 public:
  void Mark(QOREdge* iEdge, const QORCrvParam& iPlace) { _spans[iEdge].AddInside(iPlace); }
  // Weighs each edge by its length. With edges of 10 and 30, half of the first marked and none of
  // the second, the ratio is 5 / 40 = 0.125. Edges must not be null.
  double GetRatio(const QORListPtrQOREdge& iEdges) const {
    double covered = 0, all = 0;
    for (QOREdge* edge : iEdges) {
      const double length = edge->GetLength();
      all += length;
      QORCrvLimits limits;
      const auto span = _spans.find(edge);
      if (span == _spans.end() || FAILED(edge->GetLimits(limits)) || limits.GetLength() <= 0) continue;
      // The share of the parameter range stands for the share of the length, and gaps between the
      // outermost marks count as covered. The cap keeps an edge from counting for more than its
      // own length.
      covered += length * std::min(span->second.GetLength() / limits.GetLength(), 1.);
    }
    return all > 0 ? covered / all : 0;
  }

 private:
  std::map<QOREdge*, QORCrvLimits, QORCellLess> _spans;
};

// A cheap test before the costly matching: boxes enclose their edges, so when all boxes are
// further apart than the distance, the edges are too. Edges without a box are passed over.
bool AreNear(const QORListPtrQOREdge& iOnes, const QORListPtrQOREdge& iOthers, double iDistance) {
  for (QOREdge* one : iOnes)
    for (QOREdge* other : iOthers) {
      QORMathBox box, otherBox;
      if (SUCCEEDED(one->GetBox(box)) && SUCCEEDED(other->GetBox(otherBox)) &&
          box.SquareDistanceTo(otherBox) <= iDistance * iDistance)
        return true;
    }
  return false;
}

}  // namespace

// ------------------------------------------------------------------ angles

long GeoUtil::ComputeEdgeAngle(Context* iContext, QOREdge* iEdge, double& oAngle) {
  if (!iContext || !iEdge || !iContext->GetInputBody()) return E_FAIL;
  QORListPtrQORCell faces;
  iEdge->GetBoundedCells(iContext->GetInputBody(), faces);
  // The angle needs a face on either side, so free edges and edges shared by three or more faces
  // of the input body fail.
  if (faces.Size() != 2) return E_FAIL;
  return QORTry([&] {
    // The angle is handed on as computed; the two functions below fold it before they compare.
    oAngle = QORTopTools::AverageAngleComputation(iEdge, faces[1]->CastToFace(), faces[2]->CastToFace(), 1);
  })
             ? E_FAIL
             : S_OK;
}

// Null edges are skipped, so a list of nothing but nulls succeeds with 0. One edge without an
// angle fails the whole list, and oAngle then holds only the maximum so far.
long GeoUtil::ComputeMaxEdgeAngle(Context* iContext, const QORListPtrQOREdge& iEdges, double& oAngle) {
  oAngle = 0;
  if (!iEdges.Size()) return E_FAIL;
  for (QOREdge* edge : iEdges) {
    double angle;
    if (!edge) continue;
    if (FAILED(ComputeEdgeAngle(iContext, edge, angle))) return E_FAIL;
    oAngle = std::max(oAngle, Fold(angle));
  }
  return S_OK;
}

long GeoUtil::ComputeMinEdgeAngle(Context* iContext, const QORListPtrQOREdge& iEdges, double iThickness,
                                  double& oDistance) {
  double sharpest = QORPI;
  for (QOREdge* edge : iEdges) {
    double angle;
    if (!edge) continue;
    if (FAILED(ComputeEdgeAngle(iContext, edge, angle))) return S_FALSE;
    angle = Fold(angle);
    // A single edge that is nearly flat or nearly folded back rejects the whole list, and
    // oDistance stays untouched.
    if (angle < QORSmoothAngle || angle > QORPI - QORSmoothAngle) return S_FALSE;
    sharpest = std::min(sharpest, angle);
  }
  // Only angles clearly below a right angle count. This also catches an empty list, where the
  // start value pi is still in place.
  if (sharpest >= QORPI / 2 - QORSmoothAngle) return S_FALSE;
  // Half the angle is below pi/4 here, so the distance exceeds the thickness: a thickness of 2 at
  // pi/3 gives 2 / tan(pi/6), about 3.46.
  oDistance = iThickness / std::tan(sharpest / 2);
  return S_OK;
}

// ------------------------------------------------------------------ distances

long GeoUtil::ComputeDistance(Context* iContext, QORBody* iOne, QORBody* iOther, double& oDistance, int, int) {
  if (!iContext || !iOne || !iOther) return E_INVALIDARG;
  oDistance = 0;
  const auto distance = Measure(iContext, iOne, iOther);
  // Bodies that touch within the tolerance count as a failure, with oDistance left at 0. The
  // overload with points accepts such contact.
  if (!distance || distance->GetDistance() <= iContext->GetLengthTolerance()) return E_FAIL;
  oDistance = distance->GetDistance();
  return S_OK;
}

long GeoUtil::ComputeDistance(Context* iContext, QORBody* iOne, QORBody* iOther, double& oDistance,
                              QORMathPoint& oOnOne, QORMathPoint& oOnOther, QORCell** oCellOfOne,
                              QORCell** oCellOfOther) {
  if (!iContext || !iOne || !iOther) return E_FAIL;
  const auto distance = Measure(iContext, iOne, iOther);
  if (!distance) return E_FAIL;
  oDistance = distance->GetDistance();
  QORPoint *one = nullptr, *other = nullptr;
  distance->GetPoints(one, other);
  if (!one || !other) return E_FAIL;
  one->GetCoord(oOnOne), other->GetCoord(oOnOther);
  // The operator leaves its two points in the factory; once their coordinates are copied they are
  // removed so that they don't pile up there.
  for (QORPoint* point : {one, other}) iContext->GetFactory()->Remove(point, 1);
  QORCell *cell = nullptr, *otherCell = nullptr;
  distance->GetSupportCells(cell, otherCell);
  if (oCellOfOne) *oCellOfOne = cell;
  if (oCellOfOther) *oCellOfOther = otherCell;
  return S_OK;
}

// Measures between the edges themselves, not across the faces they bound, by way of two temporary
// wire bodies that go on every return. Touching chains fail, as in ComputeDistance.
long GeoUtil::ComputeDistanceBetweenFaces(Context* iContext, const QORListPtrQOREdge& iOnes,
                                          const QORListPtrQOREdge& iOthers, double& oDistance) {
  if (!iContext || !iContext->GetFactory()) return E_FAIL;
  const TemporaryBody one(iContext->GetFactory(), WireOf(iContext, iOnes));
  const TemporaryBody other(iContext->GetFactory(), WireOf(iContext, iOthers));
  double distance;
  if (!one.Get() || !other.Get() || ComputeDistance(iContext, one.Get(), other.Get(), distance) != S_OK) return E_FAIL;
  oDistance = distance;
  return S_OK;
}

long GeoUtil::ProjectPointOnCurve(Context* iContext, const QORMathPoint& iPoint, QORCurve* iCurve, QORMathPoint& oFoot,
                                  const QORCrvLimits* iLimits) {
  if (!iContext || !iContext->GetFactory() || !iCurve) return E_INVALIDARG;
  return QORTry([&] {
    QORDistanceMin minimum(iContext->GetFactory(), iContext->GetSoftwareConfiguration(), iPoint, iCurve);
    // Without limits the foot may lie anywhere the operator finds it on the curve.
    if (iLimits) minimum.SetLimits(*iLimits);
    QORCrvParam foot;
    minimum.GetParam(foot);
    iCurve->EvalPoint(foot, oFoot);
  })
             ? E_FAIL
             : S_OK;
}

// One null point fails the whole list. An empty list fails too, but first resets the result to the
// default point.
long GeoUtil::ComputeBarycenter(const QORListPtrQORMathPoint& iPoints, QORMathPoint* oPoint) {
  QORListValQORMathPoint points;
  for (const QORMathPoint* point : iPoints) {
    if (!point) return E_FAIL;
    points.Append(*point);
  }
  return oPoint && ComputeBarycenter(points, *oPoint) == S_OK ? S_OK : E_FAIL;
}

long GeoUtil::ComputeBarycenter(const QORListPtrQORPoint& iPoints, QORMathPoint* oPoint) {
  QORListValQORMathPoint points;
  for (QORPoint* point : iPoints) {
    if (!point) return E_FAIL;
    QORMathPoint place;
    point->GetCoord(place);
    points.Append(place);
  }
  return oPoint && ComputeBarycenter(points, *oPoint) == S_OK ? S_OK : E_FAIL;
}

long GeoUtil::ComputeBarycenter(const QORListValQORMathPoint& iPoints, QORMathPoint& oPoint) {
  oPoint = QORMathPoint();
  if (!iPoints.Size()) return E_INVALIDARG;
  QORMathVector sum;
  // Points can't be added, so vectors from the default point are summed. Every entry weighs the
  // same and a repeated one counts twice: x values 0, 4 and 2 give 2.
  for (const QORMathPoint& point : iPoints) sum += point - QORMathPoint();
  oPoint = QORMathPoint() + sum / iPoints.Size();
  return S_OK;
}

// A null context throws, whereas a null edge or face, or an edge without a curve on the face,
// returns E_FAIL.
long GeoUtil::ComputeDirectionInFaceAtEdge(Context* iContext, const QORCrvParam& iPlace, QOREdge* iEdge, QORFace* iFace,
                                           QORMathPoint& oPoint, QORMathVector& oDirection) {
  if (!iContext) QORError::Throw(QORkyvCreateInvalidInternalDataError(__FILE__, __LINE__));
  QORPCurve* const onFace = iEdge && iFace ? iEdge->GetPCurve(iFace) : nullptr;
  QORMathVector along, normal;
  QORCrvParam place;
  QORSurParam where;
  if (!onFace || FAILED(iEdge->EvalTangent(iPlace, along)) || FAILED(iEdge->ConvertParam(iPlace, onFace, place)) ||
      !onFace->EvalUV(place, where) || FAILED(iFace->EvalNormal(where, normal)))
    return E_FAIL;
  onFace->EvalPoint(place, oPoint);
  // With the normal along z and the tangent along x the product points along y, to the left of the
  // edge; side -1 turns it round. The length is not normalised here.
  oDirection = (normal ^ along) * (iEdge->GetSide(iFace) == -1 ? -1 : 1);  // faces lie on the left of their loops
  return S_OK;
}

// ------------------------------------------------------------------ chains

long GeoUtil::SortEdgesByConnexity(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& ioChain) {
  if (!iEdges.Size()) return E_INVALIDARG;
  std::vector<int> left = Positions(iEdges);
  // A shorter list of positions means that there was a null or a repeated edge.
  if (int(left.size()) < iEdges.Size()) return E_FAIL;
  const std::deque<int> chain = TakeChain(iEdges, left);
  // Edges left over mean a gap or a branch. ioChain is only filled after this test, so a failure
  // leaves it as it was.
  if (!left.empty()) return E_FAIL;
  for (const int position : chain) ioChain.Append(iEdges[position]);
  return S_OK;
}

long GeoUtil::SortEdgesAndFacesByConnexity(const QORListPtrQOREdge& iEdges, const QORListPtrQORFace& iFaces,
                                           QORListPtrQOREdge& ioChain, QORListPtrQORFace& ioFaces) {
  if (!iEdges.Size() || iEdges.Size() != iFaces.Size()) return E_INVALIDARG;
  QORListPtrQOREdge chain;
  if (iFaces.Locate(nullptr) || FAILED(SortEdgesByConnexity(iEdges, chain))) return E_FAIL;
  ioChain.Append(chain);
  // Faces follow their edges by position and may repeat. Looking up the edge is unambiguous
  // because the sort has refused duplicates.
  for (QOREdge* edge : chain) ioFaces.Append(iFaces[iEdges.Locate(edge)]);
  return S_OK;
}

long GeoUtil::SortEdgesAndGetExtremities(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oChain,
                                         QORListPtrQORVertex& oEnds) {
  QORListPtrQOREdge chain;
  QORListPtrQORVertex ends;
  // Cleared before iEdges is read, so the caller must not pass the same list as input and output.
  oChain.RemoveAll(), oEnds.RemoveAll();
  if (FAILED(SortEdgesByConnexity(iEdges, chain))) return E_FAIL;
  QORGMLumoShapeUtilities::GetExtremities(chain, ends);
  if (ends.Size() != 2) return E_FAIL;
  // Puts the ends in the order of the chain: the first one belongs to the first edge.
  if (!ends[1]->Bounds(chain[1])) ends.Swap(1, 2);
  oChain = chain, oEnds = ends;
  return S_OK;
}

// Expects a chain that is already in order and looks only at two edges from either end.
long GeoUtil::GetChainEndVertices(const QORListPtrQOREdge& iChain, QORVertex*& oStart, QORVertex*& oEnd) {
  oStart = oEnd = nullptr;
  const int size = iChain.Size();
  if (!size) return E_FAIL;
  if (!iChain[1] || !iChain[size] || (size > 1 && (!iChain[2] || !iChain[size - 1]))) return E_POINTER;
  // Gives the vertex not shared with the neighbour: for A-B followed by B-C that is A. When both
  // vertices or neither are shared there is no free one, and the answer is null.
  const auto free = [](QOREdge* iEdge, QOREdge* iNext) {
    QORVertex *const from = iEdge->GetStartVertex(), *const to = iEdge->GetEndVertex();
    return to && to->Bounds(iNext) && !from->Bounds(iNext)     ? from
           : from && from->Bounds(iNext) && !to->Bounds(iNext) ? to
                                                               : nullptr;
  };
  QORVertex* const start = size == 1 ? iChain[1]->GetStartVertex() : free(iChain[1], iChain[2]);
  QORVertex* const end = size == 1 ? iChain[1]->GetEndVertex() : free(iChain[size], iChain[size - 1]);
  // Equal ends mean a closed chain, such as A-B, B-C, C-A, which has no start or end to report.
  if (!start || !end || start == end) return E_FAIL;
  oStart = start, oEnd = end;
  return S_OK;
}

// Unlike the sort, this accepts gaps, branches and duplicates, of which the first is kept. A-B,
// B-C, B-D gives two chains, the third edge alone in its own. The caller owns the new lists.
long GeoUtil::GroupEdgesByConnexity(const QORListPtrQOREdge& iEdges, QORListPtrListPOfQOREdge& ioChains) {
  if (!iEdges.Size()) return E_INVALIDARG;
  if (iEdges.Locate(nullptr)) return E_POINTER;
  for (std::vector<int> left = Positions(iEdges); !left.empty();) {
    auto* const chain = new QORListPtrQOREdge;
    for (const int position : TakeChain(iEdges, left)) chain->Append(iEdges[position]);
    ioChains.Append(chain);
  }
  return S_OK;
}

long GeoUtil::ComputeEdgesConnection(Context* iContext, const QORListPtrQOREdge& iOnes,
                                     const QORListPtrQOREdge& iOthers, double* oMeanDistance,
                                     const double* iMaxDistance, const double* iMinRatio) {
  if (!iContext || !iOnes.Size() || !iOthers.Size()) return E_INVALIDARG;
  if (!iContext->GetFactory()) return E_FAIL;
  // The tolerance keeps matches that lie exactly at the limit; without a limit every distance is
  // accepted.
  const double reach = iMaxDistance ? *iMaxDistance + iContext->GetLengthTolerance() : QORMathInfinite;
  QORListPtrQOREdge chains[2];
  // Each side has to form one single chain; otherwise the result is E_FAIL and not S_FALSE.
  if (FAILED(SortEdgesByConnexity(iOnes, chains[0])) || FAILED(SortEdgesByConnexity(iOthers, chains[1]))) return E_FAIL;
  if (iMaxDistance && !AreNear(chains[0], chains[1], reach)) return S_FALSE;

  QORTopEdgesConnection connection(iContext->GetFactory(), DataOf(iContext), false);
  for (const QORListPtrQOREdge& chain : chains)
    if (connection.AddEdges(chain, 1)) return E_FAIL;
  QORTopEdgesConnectionResult* found = nullptr;
  if (QORTry([&] { connection.Run(); }) || FAILED(connection.GetResult(found))) return S_FALSE;
  const std::unique_ptr<QORTopEdgesConnectionResult> owner(found);
  QORListPtrQORTopEdgesNUpletResult matches;
  found->GetResultList_N_Uplets(matches);
  Coverage coverages[2];
  double sum = 0;
  int count = 0;
  for (QORTopEdgesNUpletResult* match : matches) {
    QORListPtrQORCurve curves;
    QORListPtrQORCrvParam places;
    QORListPtrQOREdge edges;
    match->GetNUplet(curves, places), match->GetNUpletEdges(edges);
    QORMathPoint points[2];
    // Lists count from 1 and the arrays from 0, hence the shift; index 0 belongs to the side that
    // was added first.
    for (const int i : {0, 1}) curves[i + 1]->EvalPoint(*places[i + 1], points[i]);
    const double distance = points[0].DistanceTo(points[1]);
    // Places too far apart add neither to the mean nor to the coverage.
    if (distance > reach) continue;
    sum += distance, count++;
    for (const int i : {0, 1}) coverages[i].Mark(edges[i + 1], *places[i + 1]);
  }
  const double least = (iMinRatio ? *iMinRatio : 0.2) - iContext->GetNumericTolerance();
  // One side with enough coverage is sufficient, so a short chain along a long one still connects:
  // 0.9 and 0.05 pass the default of 0.2.
  if (!count || (coverages[0].GetRatio(chains[0]) < least && coverages[1].GetRatio(chains[1]) < least)) return S_FALSE;
  if (oMeanDistance) *oMeanDistance = sum / count;
  return S_OK;
}

// The two results run in parallel: entries at the same position belong together. A chain with
// several partners appears once for each, as a separate copy that the caller has to delete.
long GeoUtil::FindConnectedEdgeGroups(Context* iContext, const QORListPtrQOREdge& iOnes,
                                      const QORListPtrQOREdge& iOthers, double iMaxDistance,
                                      QORListPtrListPOfQOREdge& ioChainsOfOnes,
                                      QORListPtrListPOfQOREdge& ioChainsOfOthers) {
  if (!iContext || !iOnes.Size() || !iOthers.Size()) return E_INVALIDARG;
  QORListPtrListPOfQOREdge chains[2];
  const bool grouped =
      SUCCEEDED(GroupEdgesByConnexity(iOnes, chains[0])) && SUCCEEDED(GroupEdgesByConnexity(iOthers, chains[1]));
  const double ratio = 0.05;
  bool found = false;
  for (const QORListPtrQOREdge* one : chains[0])
    for (const QORListPtrQOREdge* other : chains[1]) {
      double distance = QORMathInfinite;
      // A failed grouping is tested here rather than by an early return, so that the chains made
      // so far still reach the clean-up below.
      if (!grouped || ComputeEdgesConnection(iContext, *one, *other, &distance, &iMaxDistance, &ratio) != S_OK ||
          distance >= iMaxDistance)
        continue;
      ioChainsOfOnes.Append(new QORListPtrQOREdge(*one)), ioChainsOfOthers.Append(new QORListPtrQOREdge(*other));
      found = true;
    }
  // The results hold copies, so the working chains can go.
  for (QORListPtrListPOfQOREdge& side : chains)
    for (QORListPtrQOREdge* chain : side) delete chain;
  return found ? S_OK : E_FAIL;
}
