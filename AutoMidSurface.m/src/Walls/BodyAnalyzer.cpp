/*
 * Judges whether a solid is mainly one outline drawn straight along one direction, by comparing
 * area times distance of opposite end faces with the volume of the body. Plane faces are gathered
 * into connected shapes, shapes that look at each other are paired, and pairs that reach far
 * enough along the main direction are added up. Pairs only point to their shapes, so the vector of
 * shapes must outlive them and may not grow meanwhile. A step hands on with S_OK; other codes,
 * S_FALSE included, end the chain with the answer still at no. Lists of the kernel count from 1,
 * vectors from 0.
 */
#include "Walls/BodyAnalyzer.h"

#include <algorithm>
#include <map>
#include <string>

#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Operators/Compare.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/AnalyzeUtil.h"

using BodyAnalyzer = QORAutoMidSurfaceBodyAnalyzer;
using Shape = QORAutoMidSurfacePlanarShape;

namespace {

// Cells of dimension 0 are the vertices. One whose point can't be read is left out, so the result
// may be shorter than the list of vertices, or empty.
std::vector<QORMathPoint> PlacesOfVertices(QORBody* iBody) {
  QORListPtrQORCell vertices;
  iBody->GetCells(0, vertices);
  std::vector<QORMathPoint> places;
  for (QORCell* vertex : vertices)
    if (QORMathPoint place; SUCCEEDED(vertex->CastToVertex()->GetMathPoint(place))) places.push_back(place);
  return places;
}

// Lists of the kernel that the caller deletes, by value.
template <class List, class Lists>
std::vector<List> Take(const Lists& iLists) {
  // Each list is copied before it is deleted. The pointers left in iLists are dangling afterwards,
  // so it must not be read or taken again.
  std::vector<List> taken;
  for (List* list : iLists) taken.push_back(*list), delete list;
  return taken;
}

// Needs at least one face: the count is a divisor and the first face gives the normal for the
// whole group, which is enough because the faces share a plane.
Shape MakeShape(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody, const QORListPtrQORFace& iFaces) {
  Shape shape;
  shape.faces = iFaces;
  QORMathVector sum;
  for (QORFace* face : iFaces) {
    QORMathPoint centre;
    face->GetReferencePoint(centre);
    // Points can't be added, so their vectors from the origin are. The centre is the plain mean of
    // the reference points, not weighted by area: points at x = 0 and x = 10 give 5, however large
    // either face is.
    sum += centre - QORMathPoint();
  }
  shape.centre = QORMathPoint() + sum / iFaces.Size();
  QORSurParam inside;
  QORMathVector normal;
  iFaces[1]->GetInnerParam(inside);
  iFaces[1]->EvalNormal(inside, normal);
  // The normal is turned to look into the matter. The pairing relies on it: the distance to the
  // opposite end comes out positive only with this sense.
  shape.normal = GetFaceOriVsOutwardBodyOri(iFaces[1], iBody) > 0 ? -normal : normal;
  QORListPtrQOREdge border;
  QORGMLumoShapeUtilities::GetBorders(iFaces, border, &shape.innerEdges);
  QORGMLumoShapeUtilities::GetVerticesFromEdges(border, shape.vertices);
  QORListPtrListPOfQOREdge groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(iBody, border, groups);
  // One entry for each loop, so a plate with one hole has two. AreAlike compares these counts.
  shape.borders = Take<QORListPtrQOREdge>(groups);
  QORAutoMidSurfaceTopoUtil::ComputeArea(iContext, iFaces, shape.area);
  return shape;
}

void Tell(const char* iQuestion, bool iYes, int iTrustLevel) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << "=== AMS::INFO  === QORAutoMidSurfaceBodyAnalyzer::" << iQuestion << "() : ";
  iYes ? out << "YES, TrustLevel = " << iTrustLevel << "\n" : out << "NO\n";
}

/// Null unless a developer wants to see the steps.
const QORAutoMidSurfaceDebug* GetDebug(const QORkyvAutoMidSurfaceContext* iContext) {
  // The result points into the context and is good only as long as that lives.
  const QORAutoMidSurfaceDebug& debug = iContext->_Debug;
  return debug.IsDebugVerbose() && debug.IsDebugBodyAnalyzerActive() ? &debug : nullptr;
}
std::string Named(const char* iName, int iNumber) { return iName + std::to_string(iNumber); }

void ShowPair(const QORAutoMidSurfaceDebug& iDebug, const QORAutoMidSurfacePlanarShapePair& iPair, const char* iName) {
  // A copy, so that appending the second shape's faces leaves the first shape as it was.
  QORListPtrQORFace faces = iPair.first->faces;
  faces.Append(iPair.second->faces);
  iDebug.CreateDebugBody(faces, Named(iName, iPair.index).c_str());
}

bool AreAlike(const Shape& iOne, const Shape& iOther) {
  // Measured against the larger area: 100 and 96 are alike, as 4 is within 5, while 100 and 94 are
  // not.
  constexpr double kPlay = 0.05;  // of the areas: a hole or a notch at one end
  return iOne.borders.size() == iOther.borders.size() &&
         std::abs(iOne.area - iOther.area) <= kPlay * std::max(iOne.area, iOther.area);
}

}  // namespace

// Without any plane shape the answer is no with S_OK. When there are shapes but no pair of them,
// the answer is no as well, but the code is the E_FAIL of the pairing, so a caller must not take a
// failure code for a broken body.
long BodyAnalyzer::IsProfiled(Context* iContext, QORBody* iBody, double iMaxThickness, const QORListPtrQORFace& iFaces,
                              bool& oYes, int& oTrustLevel) {
  oYes = false, oTrustLevel = 0;
  std::vector<Shape> shapes;
  long result = ComputePlanarShapes(iContext, iBody, iFaces, shapes);
  if (result == S_OK && !shapes.empty()) {
    result = IsExtruded(iContext, iBody, iMaxThickness, shapes, oYes, oTrustLevel);
    Tell("IsExtruded", oYes, oTrustLevel);
  }
  Tell("IsProfiled", oYes, oTrustLevel);
  return result;
}

// A block of 10 x 20 x 30 shows why other directions are looked at too. With 30 as main direction,
// the ends 20 apart still span 300 * 20 = 6000, which is the whole volume and more than half, so
// it is no profile.
long BodyAnalyzer::IsExtruded(Context* iContext, QORBody* iBody, double iMaxThickness,
                              const std::vector<Shape>& iShapes, bool& oYes, int& oTrustLevel) {
  oYes = false, oTrustLevel = 0;
  std::vector<Pair> pairs, matching;
  QORMathVector direction;
  QORListPtrQORFace along;
  double volume, profile = 0;
  long result = ComputePlanarShapePairs(iContext, iBody, iMaxThickness, iShapes, pairs);
  // S_FALSE, for a body without a clear main direction, stops here too and is returned with the
  // answer no.
  if (result == S_OK) result = ComputeMainDirection(iContext, iBody, direction, along);
  if (result == S_OK) result = ComputeMatchingShapes(iContext, iBody, iMaxThickness, direction, pairs, matching);
  if (result == S_OK) result = ComputeVolume(iContext, iBody, volume);
  if (result != S_OK) return result;
  // Several pairs may add up, for example the ends of separate feet that run along the same
  // direction.
  for (const Pair& pair : matching) profile += ComputeExtrudedVolume(pair);
  // What could be drawn along another direction as well is a plate or a block.
  for (const Pair& pair : pairs)
    if (!pair.first->normal.IsParallel(direction, iContext->GetAngularTolerance()) &&
        ComputeExtrudedVolume(pair) >= volume / 2)
      return S_OK;
  // The volume is above zero here, since ComputeVolume fails otherwise. Ends of 200 that are 100
  // apart make 20000: in a volume of 22000 that is 0.91 and trust 3, in 25000 it is 0.8 and trust
  // 2, in 36000 it is 0.56 and trust 1, in 50000 it is 0.4 and no profile.
  const double share = profile / volume;
  oYes = share >= 0.5 - iContext->GetNumericTolerance();
  oTrustLevel = !oYes ? 0 : share >= 0.9 ? 3 : share >= 0.7 ? 2 : 1;
  return S_OK;
}

// Faces are sorted by plane first and split by connection afterwards. Two feet standing on one
// plane thus become two shapes, while an end face cut into touching pieces stays one.
long BodyAnalyzer::ComputePlanarShapes(Context* iContext, QORBody* iBody, const QORListPtrQORFace& iFaces,
                                       std::vector<Shape>& oShapes) {
  oShapes.clear();
  if (!iContext || !iBody) return E_INVALIDARG;
  std::vector<std::pair<QORMathPlane, QORListPtrQORFace>> planes;
  for (QORFace* face : iFaces) {
    QORMathPlane plane;
    if (!face || GetFacePlane(iContext, face, iBody, &plane) != S_OK) continue;
    // Only a result of 1 counts as the same plane; nearly equal planes, 2, are kept apart. A face
    // is compared with the plane of the first face found there, so small deviations don't add up
    // from face to face.
    auto same = std::find_if(planes.begin(), planes.end(), [&](const auto& iKnown) {
      return QORAutoMidSurfaceAnalyzeUtil::ComparePlanes(iContext, iKnown.first, plane) == 1;
    });
    // The iterator returned by emplace is used, because the old one is invalid once the vector has
    // grown.
    if (same == planes.end()) same = planes.emplace(same, plane, QORListPtrQORFace());
    same->second.Append(face);
  }
  for (const auto& [plane, faces] : planes) {
    QORListPtrListPOfQORFace groups;
    QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(iBody, faces, groups);
    for (const QORListPtrQORFace& group : Take<QORListPtrQORFace>(groups)) {
      oShapes.push_back(MakeShape(iContext, iBody, group));
      // Taken after the push, so numbering starts at 1 and goes on across planes.
      oShapes.back().index = int(oShapes.size());
    }
  }
  if (const QORAutoMidSurfaceDebug* const debug = GetDebug(iContext)) {
    constexpr double kLength = 3;
    for (const Shape& shape : oShapes) {
      debug->CreateDebugBody(shape.faces, Named("PlanarShape#", shape.index).c_str());
      debug->CreateDebugArrow(shape.centre, shape.normal, kLength, Named("PlanarShapeDir#", shape.index).c_str());
    }
  }
  return S_OK;
}

// Compares each two shapes once and keeps those that could be the ends of a profile. The result
// points into iShapes.
long BodyAnalyzer::ComputePlanarShapePairs(Context* iContext, QORBody* iBody, double iMaxThickness,
                                           const std::vector<Shape>& iShapes, std::vector<Pair>& oPairs) {
  oPairs.clear();
  if (!iContext || !iBody) return E_INVALIDARG;
  const double resolution = iContext->GetLengthTolerance(), angle = iContext->GetAngularTolerance();
  // Stays 0 when no box can be computed; then the wall thickness alone sets the least distance.
  double thinnest = 0;  // a body is no profile along its shortest extent
  const QORAutoMidSurfaceDebug* const debug = GetDebug(iContext);
  if (QORMathOBB box; ComputeOBB(iContext, iBody, box) == S_OK) {
    if (debug) debug->CreateDebugBox(box, "InputOBB");
    const QORMathVector& extents = box.GetExtents();
    thinnest = std::min({extents[0], extents[1], extents[2]});
  }
  for (size_t i = 0; i < iShapes.size(); i++)
    for (size_t k = i + 1; k < iShapes.size(); k++) {
      const Shape &one = iShapes[i], &other = iShapes[k];
      // Measured along the normal of the first shape, so a sideways shift of the centres doesn't
      // count. It is negative when the other shape lies behind the first, and such a pair fails
      // the distance test below.
      const double distance = (other.centre - one.centre) * one.normal;  // through the matter
      std::vector<QORListPtrQOREdge> paths;
      const Pair pair{&one, &other, distance, int(oPairs.size()) + 1};
      // The cheap tests come first, the walks through the topology last. With walls up to 5 and a
      // box of 20 x 30 x 100 the distance must exceed 20, so faces 20 apart drop out and those 30
      // or 100 apart go on. The normals must be opposite within the angular tolerance.
      if (AreAlike(one, other) && distance > std::max(iMaxThickness, thinnest) + resolution &&
          QORPI - one.normal.GetAngleTo(other.normal) <= angle &&
          CheckPlanarShapeBorders(iContext, iBody, one) == S_OK &&
          CheckPlanarShapeBorders(iContext, iBody, other) == S_OK &&
          ComputeSmoothPaths(iContext, iBody, pair, paths) == S_OK && !paths.empty())
        oPairs.push_back(pair);
    }
  // Pairs at equal distance keep the order in which they were found. The index isn't renumbered by
  // sorting.
  std::stable_sort(oPairs.begin(), oPairs.end(),
                   [](const Pair& iOne, const Pair& iOther) { return iOne.distance < iOther.distance; });
  if (debug)
    for (const Pair& pair : oPairs) ShowPair(*debug, pair, "PlanarShapePair#");
  return oPairs.empty() ? E_FAIL : S_OK;
}

// Finding no path still gives S_OK, so a caller has to look whether oPaths is empty.
long BodyAnalyzer::ComputeSmoothPaths(Context* iContext, QORBody* iBody, const Pair& iPair,
                                      std::vector<QORListPtrQOREdge>& oPaths) {
  oPaths.clear();
  if (!iContext || !iBody || !iPair.first || !iPair.second) return E_INVALIDARG;
  for (QORVertex* vertex : iPair.first->vertices) {
    QORListPtrQOREdge around;
    QORGMLumoShapeUtilities::GetAdjacentEdges(iContext->GetSoftwareConfiguration(), vertex, iBody, around);
    // Without the edges of the shape itself, only those that leave it at this vertex remain.
    for (const QORListPtrQOREdge& border : iPair.first->borders) around.Remove(border);
    around.Remove(iPair.first->innerEdges);
    for (QOREdge* edge : around) {
      QORListPtrQOREdge path;
      QORListPtrQORVertex ends;
      QORGMLumoShapeUtilities::PropagateEdge(edge, iBody, path);
      QORGMLumoShapeUtilities::GetExtremities(path, ends);
      // Drops closed rows and those that merely pass through the vertex instead of ending there.
      if (ends.Size() != 2 || !ends.Locate(vertex)) continue;
      // The end that isn't the starting vertex must belong to the second shape.
      if (iPair.second->vertices.Locate(ends[ends[1] == vertex ? 2 : 1])) oPaths.push_back(path);
    }
  }
  return S_OK;
}

// Stops at the first edge that is neither sharp nor rounded. S_FALSE is not a failure by the usual
// macros, so compare with S_OK.
long BodyAnalyzer::CheckPlanarShapeBorders(Context* iContext, QORBody* iBody, const Shape& iShape) {
  const auto isRounded = [&](QOREdge* iEdge) {
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(iEdge, iBody, faces);
    // Exactly one of the two faces must belong to the shape. An edge with both inside or both
    // outside isn't a border that a rounding could follow.
    if (faces.Size() != 2 || !iShape.faces.Locate(faces[1]) == !iShape.faces.Locate(faces[2])) return false;
    const int own = iShape.faces.Locate(faces[1]) ? 1 : 2;
    double radiusA, radiusB;
    QORListPtrQORFace supports[2];
    // With own = 1 the neighbour is face 2 and the other way round. Being a fillet isn't enough:
    // it must rest on the shape's own face, or it rounds off some other edge.
    return QORAutoMidSurfaceAnalyzeUtil::IsFillet(iContext, iBody, faces[3 - own], radiusA, radiusB, nullptr,
                                                  supports) &&
           (supports[0].Locate(faces[own]) || supports[1].Locate(faces[own]));
  };
  for (const QORListPtrQOREdge& border : iShape.borders)
    for (QOREdge* edge : border)
      if (QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(iContext, edge, iBody) != 1 && !isRounded(edge))
        return S_FALSE;
  return S_OK;
}

long BodyAnalyzer::ComputeMainDirection(Context* iContext, QORBody* iBody, QORMathVector& oDirection,
                                        QORListPtrQORFace& oFaces) {
  // Only a placeholder; the direction means something only after S_OK.
  oDirection = QORMathI, oFaces.RemoveAll();
  if (!iContext || !iBody) return E_INVALIDARG;
  QORListPtrQORBody bodies;
  bodies.Append(iBody);
  QORListValQORMathVector directions;
  QORRawColldouble scores;
  QORListPtrVUXVoidP lists;
  const auto error =
      QORTry([&] { QORBodyAnalyzer(iContext->GetFactory(), bodies).GetMainDirections(1, directions, scores, lists); });
  // The lists are copied and deleted before the error is looked at, so those already handed out
  // don't leak when the analysis breaks off.
  std::vector<QORListPtrQORFace> faces;
  for (int i = 1; i <= lists.Size(); i++) {
    auto* const list = static_cast<QORListPtrQORFace*>(lists[i]);
    faces.push_back(*list);
    delete list;
  }
  if (error) return E_FAIL;
  constexpr double kLeast = 0.25;  // of all area
  const double second = scores.Size() > 1 ? scores[2] : 0;
  // The best direction must hold more than a quarter and beat the second: 0.6 and 0.2 pass, 0.4
  // and 0.4 give S_FALSE because neither is the main one.
  if (!scores.Size() || scores[1] <= kLeast || scores[1] <= second + iContext->GetNumericTolerance()) return S_FALSE;
  oDirection = QORMathDirection(directions[1]), oFaces = faces[0];
  return S_OK;
}

// An empty result is S_OK too; IsExtruded then gets a share of 0 and says no.
long BodyAnalyzer::ComputeMatchingShapes(Context* iContext, QORBody* iBody, double iMaxThickness,
                                         const QORMathVector& iDirection, const std::vector<Pair>& iPairs,
                                         std::vector<Pair>& oMatching) {
  oMatching.clear();
  double length;
  QORMathPoint start, end;
  if (const long result = ComputeLengthAlongDirection(iContext, iBody, iDirection, length, &start, &end);
      result != S_OK)
    return result;
  // In a body 100 long with walls up to 5 the ends must be 50 apart, less the tolerance; a boss 40
  // long doesn't count. Walls up to 60 would raise that to 60.
  const double least = std::max(iMaxThickness, length / 2) - iContext->GetLengthTolerance();
  std::copy_if(iPairs.begin(), iPairs.end(), std::back_inserter(oMatching), [&](const Pair& iPair) {
    return iPair.distance >= least && iPair.first->normal.IsParallel(iDirection, iContext->GetAngularTolerance());
  });
  if (const QORAutoMidSurfaceDebug* const debug = GetDebug(iContext)) {
    debug->CreateDebugSegment(start, end, nullptr, "MainExtrusionDirection");
    for (const Pair& pair : oMatching) ShowPair(*debug, pair, "MatchingShapes#");
  }
  return S_OK;
}

// ------------------------------------------------------------------ sizes

long BodyAnalyzer::ComputeOBB(Context* iContext, QORBody* iBody, QORMathOBB& oBox) {
  if (!iContext || !iBody) return E_INVALIDARG;
  // Middles of edges are added because the vertices alone miss the bulge of an arc and would make
  // a round body look too thin.
  QORListValQORMathPoint points;
  for (const QORMathPoint& place : PlacesOfVertices(iBody)) points.Append(place);
  for (QOREdge* edge : iBody->GetEdges())
    if (QORMathPoint middle; SUCCEEDED(QORTopTools::EvalMiddle(edge, middle))) points.Append(middle);
  return points.Size() ? oBox.DefineElements(points) : E_INVALIDARG;
}

// A volume of zero or less is a failure, which lets IsExtruded divide by it.
long BodyAnalyzer::ComputeVolume(Context* iContext, QORBody* iBody, double& oVolume) {
  oVolume = 0;
  if (!iContext || !iBody) return E_INVALIDARG;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORDynMassProperties3D> properties(
        QORDynCreateMassProperties3D(QORTopData(iContext->GetSoftwareConfiguration()), iBody));
    if (properties) oVolume = properties->GetVolume();
  });
  return error || oVolume <= 0 ? E_FAIL : S_OK;
}

// The larger end counts, so a notch in the other one costs nothing: 100 and 96 at a distance of 50
// give 5000.
double BodyAnalyzer::ComputeExtrudedVolume(const Pair& iPair) {
  return std::max(iPair.first->area, iPair.second->area) * iPair.distance;
}

long BodyAnalyzer::ComputeLengthAlongLine(Context* iContext, QORBody* iBody, const QORMathLine& iLine, double& oLength,
                                          double* oStart, double* oEnd) {
  if (!iContext || !iBody) return E_INVALIDARG;
  // Both begin at the origin of the line, so vertices at 5 to 20 give a start of 0 and an end of
  // 20.
  double start = 0, end = 0;
  for (const QORMathPoint& point : PlacesOfVertices(iBody)) {
    const double place = iLine.GetParam(point);
    start = std::min(start, place), end = std::max(end, place);
  }
  // Parameters are scaled by the direction: a reach of 10 along a vector of length 2 is a length
  // of 20.
  oLength = (end - start) * iLine.GetDirection().Norm();
  if (oStart) *oStart = start;
  if (oEnd) *oEnd = end;
  return S_OK;
}

long BodyAnalyzer::ComputeLengthAlongDirection(Context* iContext, QORBody* iBody, const QORMathVector& iDirection,
                                               double& oLength, QORMathPoint* oStart, QORMathPoint* oEnd) {
  QORMathBox box;
  double start, end;
  if (!iContext || !iBody || FAILED(iBody->GetBox(box))) return E_INVALIDARG;
  // Made a unit vector so that parameters are lengths. The line goes through the centre of the
  // box, since its origin counts as part of the reach and would stretch it if it lay outside the
  // body.
  const QORMathDirection direction(iDirection);
  const long result =
      ComputeLengthAlongLine(iContext, iBody, QORMathLine(box.GetBoxCenter(), direction), oLength, &start, &end);
  if (oStart) *oStart = box.GetBoxCenter() + direction * start;
  if (oEnd) *oEnd = box.GetBoxCenter() + direction * end;
  return result;
}

long BodyAnalyzer::GetFacePlane(Context* iContext, QORFace* iFace, QORBody* iBody, QORMathPlane* oPlane) {
  if (!iContext || !iFace || !iBody) return E_INVALIDARG;
  long result = E_FAIL;
  // The call runs before result is read. A thrown error becomes E_FAIL; otherwise the analyzer's
  // own answer is passed on.
  return QORTry([&] { result = QORFaceAnalyzer(iFace, iBody).IsPlane(oPlane); }) ? E_FAIL : result;
}
