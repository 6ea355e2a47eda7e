/*
 * Finds the free border edges of the given faces that keep one distance from an opposite body, and
 * builds for each a wire named after that distance. The main sampler splits the border into
 * chains, a wire sampler turns its chain into edge samplers and measures vertices along it, and an
 * edge sampler measures its edge at sample points. An edge first finds its own constant value,
 * then its wire compares neighbouring edges and allows them, and after that the wire body is
 * built. GetResultConstraints gathers the results from the context's chain once the samplers have
 * run. Topology lists count from 1 and standard vectors from 0, so indices shift by one between
 * them.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "Base/Trace.h"
#include "Constrainer/OffsetConstrainer.h"
#include "Geometry/Factory.h"
#include "Operators/Domains.h"
#include "Operators/Projection.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Debug.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORkyvAMSOffsetConstrainerAlgoElt, QORkyvAlgoElt);
QORVUXImplementMetaClass(QORAMSOffsetConstrainerMainSampler, QORkyvAMSOffsetConstrainerAlgoElt);
QORVUXImplementMetaClass(QORAMSOffsetConstrainerWireSampler, QORkyvAMSOffsetConstrainerAlgoElt);
QORVUXImplementMetaClass(QORAMSOffsetConstrainerEdgeSampler, QORkyvAMSOffsetConstrainerAlgoElt);

using Context = QORkyvAMSOffsetConstrainerContext;
using EdgeSampler = QORAMSOffsetConstrainerEdgeSampler;
using MainSampler = QORAMSOffsetConstrainerMainSampler;
using Util = QORAMSOffsetConstrainerUtil;
using WireSampler = QORAMSOffsetConstrainerWireSampler;

namespace {

template <class List>
void WriteTags(QORVUXOutput& ioOut, const char* iTitle, const List& iCells) {
  ioOut << iTitle;
  for (const auto* cell : iCells) ioOut << cell->GetPersistentTag() << " ";
  ioOut << "\n";
}

// The number of the sampler makes the name, such as WireSampler_7, so a shown body can be traced
// back to the element in a dump.
std::string Named(const char* iName, const QORkyvAlgoElt* iSampler) {
  return iName + std::to_string(iSampler->GetNumber());
}

/// For developers: all that a sampler has measured is one body.
void ShowDistances(Context* iContext, const std::vector<QORMathPoint>& iPoints,
                   const std::vector<QORMathDirection>& iNormals, const std::vector<double>& iDistances,
                   const std::string& iName) {
  // The three vectors must have the same length, since one index reads them all.
  if (!iContext->_Pilot.Samplers) return;
  QORBody* shown = nullptr;
  for (size_t i = 0; i < iPoints.size(); i++) {
    // A point with nothing opposite holds -1; it is drawn as a stub of ten tolerances along its
    // normal, so that a miss shows too and is told apart by its length.
    const double length = iDistances[i] > 0 ? iDistances[i] : 10 * iContext->GetLengthTolerance();
    const QORMathPoint end = iPoints[i] + iNormals[i] * length;
    // A null result means that this segment was too short. The body gathered so far is then kept,
    // and the next segment still goes into it.
    if (QORBody* const body = QORAMSOffsetConstrainerDebug::CreateSegmentBody(iContext, iPoints[i], end, shown, iName))
      shown = body;
  }
}

// Each point becomes a vertex in a domain of its own, not one cell among many in a shared domain.
// Complete comes last, when all domains are in. The caller has to remove the body from the
// factory, as Project does.
QORBody* CreatePointsBody(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoints) {
  QORBody* const body = iFactory->CreateBody();
  for (const QORMathPoint& point : iPoints) {
    QORDomain* const domain = body->CreateDomain(0);
    domain->AddCell(body->CreateVertex(iFactory->CreatePoint(point)));
    body->AddDomain(domain);
  }
  body->Complete();
  return body;
}

}  // namespace

// The chain number sorts the sampler by its kind. GetResultConstraints relies on this when it
// casts all elements of the edge chain to edge samplers, so a new kind of sampler needs a chain
// number of its own.
QORkyvAMSOffsetConstrainerAlgoElt::QORkyvAMSOffsetConstrainerAlgoElt(Context* iContext, int iChain)
    : QORkyvAlgoElt(iContext, QORVUXCheck(iContext)->GetChain(iChain)), _Context(iContext) {}
void QORkyvAMSOffsetConstrainerAlgoElt::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  Dump(ioOut);
}

// ------------------------------------------------------------------ all faces

MainSampler::QORAMSOffsetConstrainerMainSampler(Context* iContext, const QORListPtrQORFace& iFaces)
    : QORkyvAMSOffsetConstrainerAlgoElt(iContext, Context::MainSampler), _ListFacesToConstrain(iFaces) {
  _ListFacesToConstrain.RemoveDuplicates();
}

// Only the creation of the wire samplers decides the result. What a single chain returns is
// dropped, so a chain that fails gives no constraints but does not keep the others from running.
long MainSampler::Run() {
  const long result = CreateWireSamplers();
  for (WireSampler* sampler : _ListWireSamplers) sampler->Run();
  return result;
}

long MainSampler::CreateWireSamplers() {
  // With the option off no wire sampler exists, so Run has nothing to loop over and still
  // succeeds.
  if (!_Context->_ConstrainBorders) return S_OK;
  QORBody* const body = _Context->GetInitBody();
  if (!body) return E_FAIL;
  QORListPtrQOREdge border;
  // An edge is free with respect to the whole input body, not to the listed faces: an edge shared
  // with a face outside the list is no border. A face that is not in the body adds nothing.
  for (QORFace* face : _ListFacesToConstrain) Util::GetFreeBorderEdges(face, body, border);
  std::vector<QORListPtrQOREdge> chains;
  if (FAILED(Util::OrderEdgesInChains(body, border, chains))) return S_OK;  // a border that branches has no rows
  // The samplers are not deleted here. The edge samplers they create are looked up again through
  // the context's chain when the results are gathered, so they must outlive this run.
  for (const QORListPtrQOREdge& chain : chains) _ListWireSamplers.push_back(new WireSampler(_Context, chain));
  return S_OK;
}

// ------------------------------------------------------------------ a row of edges

WireSampler::QORAMSOffsetConstrainerWireSampler(Context* iContext, const QORListPtrQOREdge& iEdges)
    : QORkyvAMSOffsetConstrainerAlgoElt(iContext, Context::WireSampler), _ListEdgesToConstrain(iEdges) {}

// Walks the chain from its first vertex and fills three lists in step: owning face, start vertex
// and edge sampler of each edge. The start vertex follows the direction of travel, which may run
// against the edge's own direction.
long WireSampler::CreateEdgeSamplers() {
  QORVertex* start = Util::GetChainStartVertex(_ListEdgesToConstrain);
  for (QOREdge* edge : _ListEdgesToConstrain) {
    QORFace* const face = Util::GetUniqueFace(_Context->GetInitBody(), edge);
    if (!face || !start) return E_FAIL;
    _ListOwningFaces.Append(face), _ListStartVertices.Append(start);
    _ListEdgeSamplers.push_back(new EdgeSampler(_Context, face, edge, start, this));
    // Leaves the edge by its other vertex. For a chain of edges 1-2, 3-2 and 3-4 the starts are 1,
    // 2 and 3, though the second edge itself starts at 3.
    start = edge->GetStartVertex() == start ? edge->GetEndVertex() : edge->GetStartVertex();
  }
  return S_OK;
}

long WireSampler::Run() {
  // Must come first, as the loop below reads the owning faces and start vertices it fills. The
  // chain needs at least one edge, because the first and the last sampler are taken without a
  // check; OrderEdgesInChains puts an edge into each chain it opens.
  if (const long result = CreateEdgeSamplers(); FAILED(result)) return result;
  std::vector<QORMathPoint> points;
  std::vector<QORMathDirection> normals;
  // Covers the start vertices of edges 1 to n-1 in the list's counting. A row of four edges gives
  // three distances, and entry 0 belongs to the start of the first edge. One vertex without a
  // point or normal ends the row before any edge is measured.
  for (int i = 1; i < _ListEdgesToConstrain.Size(); i++)
    if (FAILED(Util::ComputePointAndNormalAtVertex(_Context, _ListOwningFaces[i], _ListStartVertices[i],
                                                   _ListEdgesToConstrain[i], points.emplace_back(),
                                                   normals.emplace_back())))
      return E_FAIL;
  _VertexDistances = Util::ComputeProjectionDistances(_Context, points, normals, _Context->GetWorkOppositeBody());
  ShowDistances(_Context, points, normals, _VertexDistances, Named("WireSampler_", this));
  // Where a row ends something else begins: its outermost edges stay free to follow it.
  for (EdgeSampler* end : {_ListEdgeSamplers.front(), _ListEdgeSamplers.back()}) end->SetRun(false);
  // The two outermost samplers return at once and keep the value -1, so they always bound the
  // ranges in ComputeConstraints. A row of four edges can thus constrain the middle two at most,
  // and a row of one or two edges none.
  for (EdgeSampler* sampler : _ListEdgeSamplers) sampler->Run();
  return ComputeConstraints();
}

// Cuts the row into the longest runs of neighbouring edges that have a constant value, and has
// each run accepted or refused as a whole. Bodies are built after all runs are judged, since they
// need the distance that Allow sets.
long WireSampler::ComputeConstraints() {
  const size_t count = _ListEdgeSamplers.size();
  double value;
  for (size_t first = 0; first < count; first++) {
    size_t next = first;
    while (next < count && _ListEdgeSamplers[next]->GetConstantValue(value)) next++;
    if (next == first) continue;
    ValidateConstantRange(first, next - 1);
    // The edge at next is known to have no value, or the row is over, so the loop's own increment
    // may step past it. With values on edges 1 to 3 of five, counted from 0, next stops at 4, the
    // range is 1 to 3, and the loop ends.
    first = next;
  }
  for (EdgeSampler* sampler : _ListEdgeSamplers) sampler->CreateConstraintBody();
  return S_OK;
}

/// Edges in a row count only when all of them, and the vertices between, are equally far.
long WireSampler::ValidateConstantRange(size_t iFirst, size_t iLast) {
  // Entry i is the start vertex of edge i, counted from 0, so the range takes the vertices where
  // its edges begin. The vector is one shorter than the row, hence the limit on its end.
  std::vector<double> values(_VertexDistances.begin() + iFirst,
                             _VertexDistances.begin() + std::min(iLast + 1, _VertexDistances.size()));
  for (size_t i = iFirst; i <= iLast; i++)
    if (double value; _ListEdgeSamplers[i]->GetConstantValue(value)) values.push_back(value);
  double least, most, mean;
  // Distances of -1 are left out here, so a vertex with nothing opposite does not refuse the
  // range. At least one value is positive, because each edge of the range has one.
  Util::ComputeStatistics(values, least, most, mean);
  const double tolerance = _Context->GetLengthTolerance();
  // Both extremes are held against the mean. With a tolerance of 0.001, the values 2 and 2.0015
  // pass, being 0.00075 away from it, while 2 and 2.003 are 0.0015 away and fail. A range is not
  // split on failure: neighbours at 2, 2, 5 and 5 give no constraint at all.
  if (mean - least > tolerance || most - mean > tolerance) return S_FALSE;
  // Replaces each edge's own value by the common mean, so that all wires of the range carry
  // exactly the same distance.
  for (size_t i = iFirst; i <= iLast; i++) _ListEdgeSamplers[i]->Allow(mean);
  return S_OK;
}

void WireSampler::Dump(QORVUXOutput& ioOut) const {
  WriteTags(ioOut, "  _ListEdgesToConstrain :  ", _ListEdgesToConstrain);
  WriteTags(ioOut, "  _ListOwningFaces :  ", _ListOwningFaces);
  WriteTags(ioOut, "  _ListStartVertices :  ", _ListStartVertices);
  ioOut << "  _ListEdgeSamplers :  ";
  for (EdgeSampler* sampler : _ListEdgeSamplers) ioOut << QORkyvObjName(sampler) << "  ";
  ioOut << "\n";
}

// ------------------------------------------------------------------ one edge

EdgeSampler::QORAMSOffsetConstrainerEdgeSampler(Context* iContext, QORFace* iFace, QOREdge* iEdge, QORVertex* iStart,
                                                const WireSampler* iWire)
    : QORkyvAMSOffsetConstrainerAlgoElt(iContext, Context::EdgeSampler),
      _OwningFace(iFace),
      _Edge(iEdge),
      _ParentWire(iWire),
      _StartVertexInWire(iStart) {}

// The samples come in the edge's own direction and are turned round when the row enters the edge
// at its other end. An edge without a curve on the face gives no samples and fails here, which
// leaves its value at -1.
long EdgeSampler::ComputeSampleParameters() {
  constexpr int kSamples = 10;
  Util::SampleEdgeOnFace(_Edge, _OwningFace, kSamples, _SampleParams);
  if (_StartVertexInWire != _Edge->GetStartVertex()) std::ranges::reverse(_SampleParams);
  return _SampleParams.empty() ? E_FAIL : S_OK;
}

long EdgeSampler::ComputeSamplePointsAndNormals() {
  // Points and normals are appended together, so that index i means the same place in both, as the
  // projection expects.
  for (const QORSurParam& place : _SampleParams) {
    _OwningFace->GetSurface()->EvalPoint(place, _SamplePoints.emplace_back());
    _SampleNormals.push_back(QORkyvOrientationUtil::ComputeNormalVsShell(_OwningFace, _Context->GetInitBody(), place));
  }
  return S_OK;
}

long EdgeSampler::Run() {
  if (!_doRun) return S_OK;
  if (const long result = ComputeSampleParameters(); FAILED(result)) return result;
  ComputeSamplePointsAndNormals();
  _SampleDistances =
      Util::ComputeProjectionDistances(_Context, _SamplePoints, _SampleNormals, _Context->GetWorkOppositeBody());
  ShowDistances(_Context, _SamplePoints, _SampleNormals, _SampleDistances, Named("EdgeSampler_", this));
  constexpr int kLeast = 3;
  const double mean = Util::ComputeMeanOfPositiveValues(_SampleDistances);
  const auto isFound = [](double distance) { return distance > 0; };
  const auto isOther = [&](double distance) {
    return isFound(distance) && std::abs(distance - mean) > _Context->GetLengthTolerance();
  };
  // Misses are tolerated, deviations are not. Seven samples at 2 and three at -1 give the constant
  // 2, while two hits are too few. With a tolerance of 0.001, nine samples at 2 and one at 2.01
  // have the mean 2.001, and the last lies 0.009 away, so the edge gets no value.
  if (std::ranges::count_if(_SampleDistances, isFound) >= kLeast && std::ranges::none_of(_SampleDistances, isOther))
    _ConstantValueAlongEdge = mean;
  return S_OK;
}

long EdgeSampler::CreateConstraintBody() {
  // Both conditions are needed: a positive value alone says that the edge is constant by itself,
  // not that its row agreed.
  if (_ConstantValueAlongEdge <= 0 || !_AllowCompleteConstraint) return S_OK;
  QORBody* const body = Util::CreateEdgeWireBody(_Context, _Edge);
  if (!body) return S_OK;
  // The name shows the distance in at most six significant digits, such as ConstraintBody:2.5. The
  // full value goes into the list of distances.
  QORBodyPutName(body, "ConstraintBody:" + QORUnicodeString::BuildFromNum(_ConstantValueAlongEdge, "%g"));
  _ResultBodies.Append(body);
  _ResultDistances.Append(_ConstantValueAlongEdge);
  return S_OK;
}

void EdgeSampler::GetResultConstraints(Context* iContext, QORListPtrQORBody& ioWires, QORRawColldouble& ioDistances) {
  QORkyvChainMaster* const chain = iContext->GetChain(Context::EdgeSampler);
  for (QORkyvAlgoElt* element = nullptr; (element = NextElt(chain, element));) {
    const auto* const sampler = static_cast<EdgeSampler*>(element);
    // Wires and distances are appended in step, so entry i of one list belongs to entry i of the
    // other. Samplers without a constraint add nothing to either.
    ioWires.Append(sampler->_ResultBodies);
    ioDistances.Append(sampler->_ResultDistances);
  }
}

void EdgeSampler::Dump(QORVUXOutput& ioOut) const {
  const auto answer = [](bool iYes) { return iYes ? "YES" : " NO "; };
  ioOut << "  _Edge :  " << _Edge->GetPersistentTag() << "  _OwningFace :  " << _OwningFace->GetPersistentTag()
        << "  _StartVertexInWire :   " << _StartVertexInWire->GetPersistentTag()
        << "  _NbSamples :  " << int(_SampleParams.size()) << "  _ParentWire :  " << QORkyvObjName(_ParentWire)
        << "\n  _ConstantValueAlongEdge : ";
  _ConstantValueAlongEdge > 0 ? ioOut << _ConstantValueAlongEdge : ioOut << answer(false);
  ioOut << "  _doRun : " << answer(_doRun) << "  _AllowCompleteConstraint : " << answer(_AllowCompleteConstraint)
        << "\n";
}

// ------------------------------------------------------------------ tools

long Util::GetFreeBorderEdges(QORFace* iFace, QORBody* iBody, QORListPtrQOREdge& ioEdges) {
  if (!iFace || !iBody || !iBody->Contains(iFace)) return E_FAIL;
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (GetUniqueFace(iBody, edge->CastToEdge())) ioEdges.AppendUnique(edge->CastToEdge());
  return S_OK;
}

// An edge inside a shell bounds two faces and gives null, as does one that bounds no face of this
// body.
QORFace* Util::GetUniqueFace(QORBody* iBody, QOREdge* iEdge) {
  QORListPtrQORFace faces;
  if (iBody && iEdge) QORTopTools::GetBorderedFaces(iBody, iEdge, faces);
  return faces.Size() == 1 ? faces[1] : nullptr;
}

// Takes any edge as a seed, extends it from its end vertex, then from its start, and opens a new
// chain while edges are left. From edges 1-2, 3-2 and 4-1 the seed 1-2 grows forward by 3-2 and
// backward by 4-1, giving 4-1, 1-2, 3-2. On failure the output holds the chains built so far, so
// the caller must not use it.
long Util::OrderEdgesInChains(QORBody* iBody, const QORListPtrQOREdge& iEdges,
                              std::vector<QORListPtrQOREdge>& oChains) {
  if (!iBody) return E_FAIL;
  QORListPtrQOREdge left = iEdges;
  while (left.Size()) {
    QORListPtrQOREdge& chain = oChains.emplace_back();
    chain.Append(left[1]);
    left.RemovePosition(1);
    for (const bool forward : {true, false}) {
      QORVertex* tip = forward ? chain[1]->GetEndVertex() : chain[1]->GetStartVertex();
      if (!forward && chain.Size() > 1) tip = GetChainStartVertex(chain);
      while (true) {
        QORListPtrQOREdge next;
        // Edges already in a chain are no longer in this list. No match means that the chain ends
        // here or has closed, and two or more mean that the border branches.
        for (QOREdge* edge : left)
          if (edge->GetStartVertex() == tip || edge->GetEndVertex() == tip) next.Append(edge);
        if (!next.Size()) break;
        if (next.Size() > 1) return E_FAIL;
        forward ? chain.Append(next[1]) : chain.InsertAt(1, next[1]);
        left.RemoveValue(next[1]);
        tip = next[1]->GetStartVertex() == tip ? next[1]->GetEndVertex() : next[1]->GetStartVertex();
      }
    }
  }
  return S_OK;
}

QORVertex* Util::GetChainStartVertex(const QORListPtrQOREdge& iEdges) {
  if (!iEdges.Size()) return nullptr;
  QORVertex *const start = iEdges[1]->GetStartVertex(), *const end = iEdges[1]->GetEndVertex();
  if (iEdges.Size() == 1) return start;
  // The first edge is entered at the vertex it does not share with the second. For edges 2-1 and
  // 2-3 the shared vertex is 2, so the row starts at 1. A single edge has no neighbour to tell,
  // and its own start is taken.
  return iEdges[2]->GetStartVertex() == start || iEdges[2]->GetEndVertex() == start ? end : start;
}

void Util::SampleEdgeOnFace(QOREdge* iEdge, QORFace* iFace, int iCount, std::vector<QORSurParam>& ioPlaces) {
  QORCrvParam from, to, place;
  QORPCurve* const curve = iFace && iEdge ? iEdge->GetPCurve(iFace, 0, nullptr, &from, &to) : nullptr;
  for (int i = 1; curve && i <= iCount; i++) {
    // Dividing by one more than the count keeps both ends out: ten samples lie at 1/11 to 10/11 of
    // the edge. At the ends another edge begins, and the wire sampler measures vertices itself.
    place.SetParam(double(i) / (iCount + 1), from, to);
    curve->EvalUV(place, ioPlaces.emplace_back());
  }
}

long Util::ComputePointAndNormalAtVertex(Context* iContext, QORFace* iFace, QORVertex* iVertex, QOREdge* iEdge,
                                         QORMathPoint& oPoint, QORMathDirection& oNormal) {
  QORCrvParam from, to;
  QORSurParam place;
  QORPCurve* const curve = iFace && iEdge ? iEdge->GetPCurve(iFace, 0, nullptr, &from, &to) : nullptr;
  if (!curve || !iVertex) return E_FAIL;
  // The lower bound of the curve stands for the edge's start vertex. Any other vertex is taken as
  // the end, so the caller must pass a vertex of this edge.
  curve->EvalUV(iVertex == iEdge->GetStartVertex() ? from : to, place);
  iFace->GetSurface()->EvalPoint(place, oPoint);
  oNormal = QORkyvOrientationUtil::ComputeNormalVsShell(iFace, iContext->GetInitBody(), place);
  return S_OK;
}

std::vector<double> Util::ComputeProjectionDistances(Context* iContext, const std::vector<QORMathPoint>& iPoints,
                                                     const std::vector<QORMathDirection>& iDirections,
                                                     QORBody* iTarget) {
  constexpr double kSameDirection = 1e-9;  // feet within any part's size stay at their places
  // Points that no projection reaches keep -1. Without a target the work list is empty and all of
  // them do.
  std::vector<double> distances(iPoints.size(), -1);
  std::vector<size_t> left(iTarget ? iPoints.size() : 0);
  std::iota(left.begin(), left.end(), 0);
  while (!left.empty()) {  // a projection prepares the whole target: it takes all points that look the same way
    const QORMathDirection direction = iDirections[left.front()];
    // The partition must be stable and the points copied in its order, because found[k] is written
    // back through left[k]. For directions z, x, z the list 0, 1, 2 becomes 0, 2, 1; points 0 and
    // 2 are projected together and point 1 in the next round.
    const auto others = std::ranges::stable_partition(
        left, [&](size_t i) { return (iDirections[i] - direction).Norm() < kSameDirection; });
    std::vector<QORMathPoint> points;
    for (const size_t i : std::ranges::subrange(left.begin(), others.begin())) points.push_back(iPoints[i]);
    const std::vector<double> found = Project(iContext, points, direction, iTarget);
    for (size_t k = 0; k < found.size(); k++) distances[left[k]] = found[k];
    left.erase(left.begin(), others.begin());
  }
  return distances;
}

std::vector<double> Util::Project(Context* iContext, const std::vector<QORMathPoint>& iPoints,
                                  const QORMathDirection& iDirection, QORBody* iTarget) {
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  const QORTopData data(iContext->GetSoftwareConfiguration());
  QORBody* const body = CreatePointsBody(factory, iPoints);
  const std::unique_ptr<QORHybProject> project(QORCreateTopProject(factory, data, body, iTarget, &iDirection));
  // Zero or a negative limit sets none.
  if (iContext->_MaxDistance > 0) project->SetMaxDistanceValue(iContext->_MaxDistance);
  std::vector<double> nearest(iPoints.size(), -1);
  // A projection that fails leaves no feet to read, so all points keep -1, and the body of points
  // is still removed below.
  const auto error = QORTry([&] { project->Run(); });
  if (QORBody* const feet = error ? nullptr : project->GetResult()) {
    for (int i = 1; i <= feet->GetNbDomains(); i++) {
      const double distance = project->GetDomainDistance(i);
      if (distance <= iContext->GetLengthTolerance()) continue;  // what is touched is not opposite
      QORMathPoint foot;
      feet->GetDomain(i)->GetCell(1)->CastToVertex()->GetMathPoint(foot);
      for (size_t k = 0; k < iPoints.size(); k++) {
        // A foot does not say here which point it came from. It is matched by stepping its
        // distance from each point both ways along the direction: for a point at the origin,
        // direction z and distance 5, feet at z = 5 and z = -5 both match. Of several feet for one
        // point the nearest wins.
        const double away = std::min(foot.DistanceTo(iPoints[k] + iDirection * distance),
                                     foot.DistanceTo(iPoints[k] - iDirection * distance));
        if (away < factory->GetResolution() && (nearest[k] < 0 || distance < nearest[k])) nearest[k] = distance;
      }
    }
    factory->Remove(feet, 1);
  }
  factory->Remove(body, 1);
  return nearest;
}

double Util::ComputeMeanOfPositiveValues(const std::vector<double>& iValues) {
  double sum = 0;
  int count = 0;
  for (const double value : iValues)
    if (value > 0) sum += value, count++;
  return count ? sum / count : -1;
}

void Util::ComputeStatistics(const std::vector<double>& iValues, double& oLeast, double& oMost, double& oMean) {
  oLeast = QORMathInfinite, oMost = -1, oMean = ComputeMeanOfPositiveValues(iValues);
  for (const double value : iValues)
    if (value > 0) oLeast = std::min(oLeast, value), oMost = std::max(oMost, value);
  // Without positive values the least would stay infinite; this brings it down to -1, so that all
  // three results are then -1.
  oLeast = std::min(oLeast, oMost);
}

QORBody* Util::CreateEdgeWireBody(Context* iContext, QOREdge* iEdge) {
  QORListPtrQOREdge edges;
  edges.Append(iEdge);
  return iEdge ? CreateBodyFromEdges(QORVUXCheck(iContext->GetFactory()), edges) : nullptr;
}

QORBody* Util::ExtractWorkOppositeBody(Context* iContext, const QORListPtrQORFace& iFaces, QORBody* iOpposite) {
  if (!iOpposite || !iFaces.Size()) return nullptr;
  QORListPtrQORCell cells;
  cells.Append(iFaces);
  cells.RemoveDuplicates();
  QORBody* body = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(
        iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), iOpposite, cells));
    extract->Run();
    body = extract->GetResult();
  });
  // A body is only handed on when the extraction ended without an error; otherwise the caller gets
  // null, as for an empty list of faces.
  return error ? nullptr : body;
}

QORBody* QORAMSOffsetConstrainerDebug::CreateSegmentBody(Context* iContext, const QORMathPoint& iFrom,
                                                         const QORMathPoint& iTo, QORBody* ioBody,
                                                         const std::string& iName) {
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  if (iFrom.DistanceTo(iTo) < factory->GetResolution()) return nullptr;
  QORBody* const body = factory->CreateWireBody(factory->CreateLine(iFrom, iTo));
  if (!ioBody) return QORBodyPutName(body, iName.c_str()), body;
  // Moves the new wire into the given body and removes the emptied one, so that many segments end
  // up as one body. The given body keeps its name.
  QORDomain* const wire = body->GetDomain(1);
  body->RemoveDomain(wire), ioBody->AddDomain(wire);
  factory->Remove(body);
  return ioBody;
}
