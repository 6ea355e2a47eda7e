#include <algorithm>
#include <cmath>

#include "AutoMidSurface/OffsetConstrainer.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Domains.h"
#include "Operators/Primitives.h"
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

/// Whether all measured distances are one; those where nothing is opposite do not count.
bool AreAlike(const std::vector<double>& iDistances, double iTolerance) {
  const double mean = Util::ComputeMeanOfPositiveValues(iDistances);
  return mean > 0 && std::all_of(iDistances.begin(), iDistances.end(), [&](double iDistance) {
           return iDistance <= 0 || std::abs(iDistance - mean) <= iTolerance;
         });
}

void ShowDistance(Context* iContext, const QORMathPoint& iPoint, const QORMathVector& iNormal, double iDistance) {
  const double length = iDistance > 0 ? iDistance : 10 * iContext->GetLengthTolerance();
  QORAMSOffsetConstrainerDebug::CreateSegmentBody(iContext, iPoint, iPoint + iNormal * length, "EdgeSampler");
}

}  // namespace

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

long MainSampler::Run() {
  const long result = CreateWireSamplers();
  for (WireSampler* sampler : _ListWireSamplers) sampler->Run();
  return result;
}

long MainSampler::CreateWireSamplers() {
  if (!_Context->_ConstrainBorders) return S_OK;
  QORBody* const body = _Context->GetInitBody();
  if (!body) return E_FAIL;
  QORListPtrQOREdge border;
  for (QORFace* face : _ListFacesToConstrain) Util::GetFreeBorderEdges(face, body, border);
  std::vector<QORListPtrQOREdge> chains;
  if (FAILED(Util::OrderEdgesInChains(body, border, chains))) return S_OK;  // a border that branches has no rows
  for (const QORListPtrQOREdge& chain : chains) _ListWireSamplers.push_back(new WireSampler(_Context, chain));
  return S_OK;
}

// ------------------------------------------------------------------ a row of edges

WireSampler::QORAMSOffsetConstrainerWireSampler(Context* iContext, const QORListPtrQOREdge& iEdges)
    : QORkyvAMSOffsetConstrainerAlgoElt(iContext, Context::WireSampler), _ListEdgesToConstrain(iEdges) {}

long WireSampler::CreateEdgeSamplers() {
  QORVertex* start = Util::GetChainStartVertex(_ListEdgesToConstrain);
  for (QOREdge* edge : _ListEdgesToConstrain) {
    QORFace* const face = Util::GetUniqueFace(_Context->GetInitBody(), edge);
    if (!face || !start) return E_FAIL;
    _ListEdgeSamplers.push_back(new EdgeSampler(_Context, face, edge, start));
    start = edge->GetStartVertex() == start ? edge->GetEndVertex() : edge->GetStartVertex();
  }
  return S_OK;
}

long WireSampler::Run() {
  if (const long result = CreateEdgeSamplers(); FAILED(result)) return result;
  for (size_t i = 0; i + 1 < _ListEdgeSamplers.size(); i++) {
    QOREdge* const edge = _ListEdgesToConstrain[int(i) + 1];
    const double share = _ListEdgeSamplers[i]->_StartVertexInWire == edge->GetStartVertex() ? 0 : 1;
    QORFace* const face = Util::GetUniqueFace(_Context->GetInitBody(), edge);
    _VertexDistances.push_back(Util::ComputeDistance(_Context, face, edge, share));
  }
  // Where a row ends something else begins: its outermost edges stay free to follow it.
  for (size_t i = 1; i + 1 < _ListEdgeSamplers.size(); i++) _ListEdgeSamplers[i]->Run();
  return ComputeConstraints();
}

long WireSampler::ComputeConstraints() {
  const size_t count = _ListEdgeSamplers.size();
  double value;
  for (size_t first = 0; first < count; first++) {
    size_t next = first;
    while (next < count && _ListEdgeSamplers[next]->GetConstantValue(value)) next++;
    if (next == first) continue;
    ValidateConstantRange(first, next - 1);
    first = next;
  }
  for (EdgeSampler* sampler : _ListEdgeSamplers) sampler->CreateConstraintBody();
  return S_OK;
}

/// Edges in a row count only when all of them, and the vertices between, are equally far.
long WireSampler::ValidateConstantRange(size_t iFirst, size_t iLast) {
  std::vector<double> values;
  for (size_t i = iFirst; i <= iLast; i++) {
    double value;
    if (_ListEdgeSamplers[i]->GetConstantValue(value)) values.push_back(value);
    if (i < _VertexDistances.size()) values.push_back(_VertexDistances[i]);
  }
  if (!AreAlike(values, _Context->GetLengthTolerance())) return S_FALSE;
  for (size_t i = iFirst; i <= iLast; i++) _ListEdgeSamplers[i]->Allow(Util::ComputeMeanOfPositiveValues(values));
  return S_OK;
}

void WireSampler::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _ListEdgesToConstrain :  ";
  for (QOREdge* edge : _ListEdgesToConstrain) ioOut << edge->GetPersistentTag() << " ";
  ioOut << "\n  _ListEdgeSamplers :  ";
  for (EdgeSampler* sampler : _ListEdgeSamplers) ioOut << QORkyvObjName(sampler) << "  ";
  ioOut << "\n";
}

// ------------------------------------------------------------------ one edge

EdgeSampler::QORAMSOffsetConstrainerEdgeSampler(Context* iContext, QORFace* iFace, QOREdge* iEdge, QORVertex* iStart)
    : QORkyvAMSOffsetConstrainerAlgoElt(iContext, Context::EdgeSampler),
      _StartVertexInWire(iStart),
      _OwningFace(iFace),
      _Edge(iEdge) {}

long EdgeSampler::Run() {
  constexpr int kSamples = 10, kLeast = 3;
  std::vector<double> distances;
  for (int i = 1; i <= kSamples; i++)
    distances.push_back(Util::ComputeDistance(_Context, _OwningFace, _Edge, double(i) / (kSamples + 1)));
  const auto found = std::count_if(distances.begin(), distances.end(), [](double iDistance) { return iDistance > 0; });
  if (found >= kLeast && AreAlike(distances, _Context->GetLengthTolerance()))
    _ConstantValueAlongEdge = Util::ComputeMeanOfPositiveValues(distances);
  return S_OK;
}

long EdgeSampler::CreateConstraintBody() {
  if (_ConstantValueAlongEdge <= 0 || !_AllowCompleteConstraint) return S_OK;
  QORBody* const body = Util::CreateEdgeWireBody(_Context, _Edge);
  if (!body) return S_OK;
  QORBodyPutName(body, "ConstraintBody:" + QORUnicodeString::BuildFromNum(_ConstantValueAlongEdge, "%g"));
  _ResultBodies.Append(body);
  _ResultDistances.Append(_ConstantValueAlongEdge);
  return S_OK;
}

void EdgeSampler::GetResultConstraints(Context* iContext, QORListPtrQORBody& ioWires, QORRawColldouble& ioDistances) {
  QORkyvChainMaster* const chain = iContext->GetChain(Context::EdgeSampler);
  for (QORkyvAlgoElt* element = nullptr; (element = NextElt(chain, element));) {
    const auto* const sampler = static_cast<EdgeSampler*>(element);
    ioWires.Append(sampler->_ResultBodies);
    ioDistances.Append(sampler->_ResultDistances);
  }
}

void EdgeSampler::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _Edge :  " << _Edge->GetPersistentTag() << "  _OwningFace :  " << _OwningFace->GetPersistentTag();
  ioOut << "  _StartVertexInWire :   " << _StartVertexInWire->GetPersistentTag() << "\n  _ConstantValueAlongEdge : ";
  _ConstantValueAlongEdge > 0 ? ioOut << _ConstantValueAlongEdge : ioOut << " NO ";
  ioOut << "  _AllowCompleteConstraint : " << (_AllowCompleteConstraint ? "YES" : " NO ") << "\n";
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

QORFace* Util::GetUniqueFace(QORBody* iBody, QOREdge* iEdge) {
  QORListPtrQORFace faces;
  if (iBody && iEdge) QORTopTools::GetBorderedFaces(iBody, iEdge, faces);
  return faces.Size() == 1 ? faces[1] : nullptr;
}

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
  return iEdges[2]->GetStartVertex() == start || iEdges[2]->GetEndVertex() == start ? end : start;
}

double Util::ComputeDistance(Context* iContext, QORFace* iFace, QOREdge* iEdge, double iShare) {
  QORCrvParam from, to, onFace;
  QORPCurve* const curve = iFace && iEdge ? iEdge->GetPCurve(iFace, 0, nullptr, &from, &to) : nullptr;
  if (!curve) return -1;
  onFace.SetParam(iShare, from, to);
  QORSurParam place;
  curve->EvalUV(onFace, place);
  QORMathPoint point;
  iFace->GetSurface()->EvalPoint(place, point);
  const QORMathVector normal = QORkyvOrientationUtil::ComputeNormalVsShell(iFace, iContext->GetInitBody(), place);
  const double distance = ComputeProjectionDistance(iContext, point, normal, iContext->GetWorkOppositeBody());
  if (iContext->_Pilot.Samplers) ShowDistance(iContext, point, normal, distance);
  return distance;
}

double Util::ComputeProjectionDistance(Context* iContext, const QORMathPoint& iPoint,
                                       const QORMathDirection& iDirection, QORBody* iTarget) {
  if (!iTarget) return -1;
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  const QORTopData data(iContext->GetSoftwareConfiguration());
  QORBody* const point = QORCreateVertex(factory, data, iPoint);
  const std::unique_ptr<QORHybProject> project(QORCreateTopProject(factory, data, point, iTarget, &iDirection));
  if (iContext->_MaxDistance > 0) project->SetMaxDistanceValue(iContext->_MaxDistance);
  double nearest = -1;
  const auto error = QORTry([&] { project->Run(); });
  if (QORBody* const feet = error ? nullptr : project->GetResult()) {
    for (int i = 1; i <= feet->GetNbDomains(); i++) {
      const double distance = project->GetDomainDistance(i);
      nearest = nearest < 0 ? distance : std::min(nearest, distance);
    }
    factory->Remove(feet, 1);
  }
  factory->Remove(point, 1);
  return nearest;
}

double Util::ComputeMeanOfPositiveValues(const std::vector<double>& iValues) {
  double sum = 0;
  int count = 0;
  for (const double value : iValues)
    if (value > 0) sum += value, count++;
  return count ? sum / count : -1;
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
  return error ? nullptr : body;
}

QORBody* QORAMSOffsetConstrainerDebug::CreateSegmentBody(Context* iContext, const QORMathPoint& iFrom,
                                                         const QORMathPoint& iTo, const std::string& iName) {
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  if (iFrom.DistanceTo(iTo) < factory->GetResolution()) return nullptr;
  QORBody* const body = factory->CreateWireBody(factory->CreateLine(iFrom, iTo));
  QORBodyPutName(body, iName.c_str());
  return body;
}
