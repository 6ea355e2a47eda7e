#include "QORMorphingSamples.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/System.h"
#include "Geometry/CurveSmoothing.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Maths/Constants.h"
#include "Maths/Exactness.h"
#include "MultiLayer/OffsetUtilities.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

using Utilities = QORMultiLayerOffsetUtilities;

namespace {

constexpr double kStill = 0.005;  // what goes no farther stays: a mesh would not notice

QORMathPoint PlaceOf(QORVertex* iVertex) {
  QORMathPoint place;
  iVertex->GetMathPoint(place);
  return place;
}

QORListPtrQOREdge EdgesOf(QORFace* iFace) {
  QORListPtrQORCell cells;
  QORListPtrQOREdge edges;
  iFace->GetCells(1, cells);
  for (QORCell* cell : cells) edges.Append(cell->CastToEdge());
  return edges;
}

bool IsBesideSource(const QORListValQORMathPoint& iSources, const QORMathPoint& iPlace) {
  for (int i = 1; i <= iSources.Size(); i++)
    if (iSources[i].DistanceTo(iPlace) <= QORResolution) return true;
  return false;
}

}  // namespace

QORMorphingSamples::QORMorphingSamples(const std::vector<QORPMInputEdge>& iEdges) {
  for (const QORPMInputEdge& edge : iEdges)
    if (const auto [known, isNew] = _edges.try_emplace(edge.GetEdge(), edge); !isNew) known->second.Merge(edge);
}

const QORPMEdge* QORMorphingSamples::Find(const QOREdge* iEdge) const {
  const auto found = _edges.find(iEdge);
  return found == _edges.end() ? nullptr : &found->second;
}

// ------------------------------------------------------------------ the points of an area

void QORMorphingSamples::GetCouples(const QORListPtrQORCell& iFaces, QORListValQORMathPoint& ioSources,
                                    QORListValQORMathPoint& ioTargets) const {
  for (QORCell* face : iFaces)
    for (int loop = 1; loop <= face->GetNbDomains(); loop++)
      AddCouplesOfLoop(face->CastToFace(), loop, ioSources, ioTargets);
}

// Round the loop. The last point of an edge is the first one of the next, which tells of it: who does not want that may
// have the end of each edge counted, too.
void QORMorphingSamples::AddCouplesOfLoop(QORFace* iFace, int iLoop, QORListValQORMathPoint& ioSources,
                                          QORListValQORMathPoint& ioTargets) const {
  const char* const level = QORGetEnv("MLO_VERTEXINPUT");
  const bool areEndsSkipped = !level || std::atoi(level) != 0;
  QORDomain* const loop = iFace->GetDomain(iLoop);
  const auto edgeAt = [&](int i, short* oSide) { return loop->GetCell((i - 1) % loop->GetNbCells() + 1, oSide); };
  for (int i = 1; i <= loop->GetNbCells(); i++) {
    short side = 1;
    QOREdge* const edge = edgeAt(i, &side)->CastToEdge();
    const QORPMEdge* const samples = Find(edge);
    if (!samples) continue;
    std::vector<const QORPMInputPoint*> points = samples->GetSortedPoints();
    if (side < 0) std::reverse(points.begin(), points.end());
    const bool isNextTold = Find(edgeAt(i + 1, nullptr)->CastToEdge()) && loop->GetNbCells() > 1;
    if (areEndsSkipped && isNextTold && points.size() > 1) points.pop_back();
    for (const QORPMInputPoint* point : points) {
      QORCrvParam param;
      QORMathPoint source, target;
      point->GetParam(param), point->GetPoint(target);
      if (!edge->GetCurve()->EvalPoint(param, source) || IsBesideSource(ioSources, source)) continue;
      ioSources.Append(source), ioTargets.Append(target);
    }
  }
}

// ------------------------------------------------------------------ faces that were cut

void QORMorphingSamples::AddDividedEdges(QORFace* iWhole, const QORListPtrQORFace& iPieces) {
  std::vector<std::pair<QOREdge*, QORFace*>> added;
  QORListPtrQOREdge edges;
  for (QORFace* piece : iPieces)
    for (QOREdge* edge : EdgesOf(piece))
      if (!Find(edge) && edges.AppendUnique(edge)) added.emplace_back(edge, piece);
  const std::map<QORVertex*, QORMathVector> ways = FindWays(iWhole, edges);
  QORMLOTessellationParameters fineness;
  for (const auto& [edge, piece] : added) {
    const auto start = ways.find(edge->GetStartVertex()), end = ways.find(edge->GetEndVertex());
    if (start == ways.end() || end == ways.end()) continue;
    QORPMEdge samples(edge);
    QORCrvLimits limits;
    edge->GetLimits(limits);
    samples.SetStart(limits.GetLow(), PlaceOf(edge->GetStartVertex()) + start->second);
    samples.SetEnd(limits.GetHigh(), PlaceOf(edge->GetEndVertex()) + end->second);
    QORCrvParam from, to;
    QORListValQORCrvParam places;
    QORListValQORMathPoint points;
    QORListValQORMathVector offsets;
    QORPCurve* const curve = edge->GetPCurve(piece, 0, nullptr, &from, &to);
    if (curve) {
      if (from.GetParam() > to.GetParam()) std::swap(from, to);
      Utilities::TessellateCurve(nullptr, curve, QORCrvLimits(from, to), fineness, points, places);
      Utilities::InterpolatePointsOffsetOnEdge(edge, piece, start->second, end->second, places, offsets);
    }
    // What lies on an edge of the whole face goes where that does.
    QORListValQORMathPoint moved;
    const auto parent = std::find_if(_edges.begin(), _edges.end(), [&](const auto& known) {
      QORMathPoint middle;
      QORTopTools::EvalMiddle(edge, middle);
      QORListValQORMathPoint one, image;
      one.Append(middle);
      if (known.second.GetEdge()->Bounds(iWhole)) known.second.FindOffsetPositionOnCurve(one, image);
      return image.Size() > 0;
    });
    if (parent != _edges.end()) parent->second.FindOffsetPositionOnCurve(points, moved);
    for (int i = 2; i < places.Size() && offsets.Size() == places.Size(); i++) {
      QORCrvParam onEdge;
      if (Utilities::GetEdgeParamFromPCurveParam(places[i], edge, piece, onEdge) == S_OK)
        samples.AddPoint(onEdge, moved.Size() == places.Size() ? moved[i] : points[i] + offsets[i]);
    }
    _edges.emplace(edge, samples);
  }
}

// Corners of the pieces on the border of the whole face go where that does. Others lie between their neighbours: the
// nearer one counts more.
std::map<QORVertex*, QORMathVector> QORMorphingSamples::FindWays(QORFace* iWhole,
                                                                 const QORListPtrQOREdge& iEdges) const {
  std::map<QORVertex*, QORMathVector> ways;
  QORListPtrQORVertex open;
  for (QOREdge* edge : iEdges)
    for (QORVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) open.AppendUnique(vertex);
  const auto tell = [&](auto wayOf) {
    std::vector<std::pair<QORVertex*, QORMathVector>> found;
    for (QORVertex* vertex : open)
      if (QORMathVector way; wayOf(vertex, way)) found.emplace_back(vertex, way);
    QORListPtrQORVertex done;
    for (const auto& [vertex, way] : found) ways[vertex] = way, done.Append(vertex);
    open.Remove(done);
    return !found.empty();
  };
  tell([&](QORVertex* vertex, QORMathVector& oWay) {
    QORListValQORMathPoint place, image;
    place.Append(PlaceOf(vertex));
    for (QOREdge* edge : EdgesOf(iWhole))
      if (const QORPMEdge* const samples = Find(edge); samples && !image.Size())
        samples->FindOffsetPositionOnCurve(place, image);
    if (image.Size()) oWay = image[1] - place[1];
    return image.Size() > 0;
  });
  while (open.Size() && tell([&](QORVertex* vertex, QORMathVector& oWay) {
           double weights = 0;
           for (QOREdge* edge : iEdges) {
             QORVertex *const start = edge->GetStartVertex(), *const end = edge->GetEndVertex();
             if (start != vertex && end != vertex) continue;
             const auto known = ways.find(start == vertex ? end : start);
             if (known == ways.end()) continue;
             const double weight = 1 / std::max(PlaceOf(vertex).DistanceTo(PlaceOf(known->first)), QORNoLength);
             oWay += known->second * weight, weights += weight;
           }
           if (weights > 0) oWay /= weights;
           return weights > 0;
         })) {
  }
  return ways;
}

// ------------------------------------------------------------------ edges that bend as wholes

void QORMorphingSamples::PrepareMarshEdges(const QORListPtrQORFace& iFaces) {
  QORListPtrQORVertex smooth, others;
  QORListPtrQOREdge edges;
  for (QORFace* face : iFaces)
    for (int k = 1; k <= face->GetNbDomains(); k++) {
      QORDomain* const loop = face->GetDomain(k);
      for (int i = 1; i <= loop->GetNbCells(); i++) {
        short continuity = 0;
        QORVertex* vertex = nullptr;
        QOREdge* const edge = loop->GetCell(i)->CastToEdge();
        const long status = Utilities::EvalEdgeEdgeContinuity(
            edge, loop->GetCell(i % loop->GetNbCells() + 1)->CastToEdge(), continuity, &vertex);
        edges.AppendUnique(edge);
        if (vertex) (status == S_OK && continuity == 2 ? smooth : others).AppendUnique(vertex);
      }
    }
  for (QORVertex* vertex : smooth)
    if (others.Locate(vertex)) _marshVertices.Append(vertex);
  for (QOREdge* edge : edges)
    if (const QORPMEdge* const samples = Find(edge);
        samples && TouchesMarshVertex(edge) && samples->IsDeformed(kStill) && !samples->CheckSegmentAngles(QORPI / 180))
      BuildSmoothedWire(*samples);
}

bool QORMorphingSamples::TouchesMarshVertex(const QOREdge* iEdge) const {
  return _marshVertices.Locate(iEdge->GetStartVertex()) || _marshVertices.Locate(iEdge->GetEndVertex());
}

QORBody* QORMorphingSamples::GetSmoothedWire(const QOREdge* iEdge) const {
  const auto found = _wires.find(iEdge);
  return found == _wires.end() ? nullptr : found->second;
}

void QORMorphingSamples::BuildSmoothedWire(const QORPMEdge& iSamples) {
  QOREdge* const edge = iSamples.GetEdge();
  const std::vector<const QORPMInputPoint*> points = iSamples.GetSortedPoints();
  QORMathSetOfPointsND places(3, int(points.size()));
  for (const QORPMInputPoint* point : points) {
    QORMathPoint target;
    point->GetPoint(target);
    const double coordinates[3] = {target[0], target[1], target[2]};
    places.AddPoint(coordinates);
  }
  const QORTopData data;
  const std::unique_ptr<QORBtoSmoothingOperAdv> smooth(QORBtoCreateSmoothingOperAdv(edge->GetFactory(), &data, places));
  if (!smooth) return;
  smooth->SetTolerance(QORResolution), smooth->SetExactEnds(true);
  QORBody* wire = nullptr;
  (void)QORTry([&] { wire = smooth->GetResult(); });  // without it the points will do
  if (wire) _wires[edge] = wire;
}
