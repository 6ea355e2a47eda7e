/*
 * Keeps, for one body, what a face looks like and which faces lie beside it. Both answers are
 * worked out when first asked and then served from maps keyed by the face pointer, so they do not
 * follow later changes to the body. The questions about shared borders build on the stored
 * neighbour lists.
 */
#include "FaceLooks.h"

#include "Base/Error.h"
#include "Geometry/Surfaces.h"
#include "Topology/Queries.h"

namespace {

constexpr unsigned kPlane = 0x6090004, kSpline = 0x6070004;

// Follows references until a surface names itself, so that type tests see the end of the chain.
QORSurface* CarrierOf(QORSurface* iSurface) {
  while (iSurface->GetReferenceSurface() != iSurface) iSurface = iSurface->GetReferenceSurface();
  return iSurface;
}

// How far the face reaches and how much it turns, from border to border through its middle.
void MeasureBending(QORFace* iFace, const QORSurLimits& iLimits, double iSide, FaceLook& ioLook) {
  // Adds onto ioLook, whose size and turn must start at zero and whose centre and normal must be
  // set. Sizes are straight distances, not lengths along the surface. A cylinder face covering 180
  // degrees turns by 90 towards each border, 180 in all.
  QORSurface* surface = iFace->GetSurface();
  const double borders[2][2][2] = {{{0, .5}, {1, .5}}, {{.5, 0}, {.5, 1}}};
  for (int direction : {0, 1})
    for (auto& border : borders[direction]) {
      QORSurParam place;
      place.SetParam(border[0], border[1], iLimits);
      QORMathPoint point;
      QORMathVector normal;
      surface->EvalPoint(place, point);
      surface->EvalNormal(place, normal);
      ioLook.size[direction] += point.DistanceTo(ioLook.centre);
      ioLook.turn[direction] += ioLook.normal.GetAngleTo(QORMathDirection(normal * iSide));
    }
}

}  // namespace

const FaceLook& FaceLooks::Get(QORFace* iFace) {
  auto [found, isNew] = _looks.try_emplace(iFace);
  FaceLook& look = found->second;
  if (!isNew) return look;
  QORSurface* surface = QORVUXCheck(iFace->GetSurface());
  look.carrier = CarrierOf(surface);
  QORSurLimits limits;
  iFace->GetLimits(limits);
  QORSurParam middle;
  middle.SetParam(.5, .5, limits);
  surface->EvalPoint(middle, look.centre);
  const short inShell = QORkyvOrientationUtil::ComputeOrientationFaceVsShell(iFace, _body);
  // Two reversals cancel: -1 for the face and -1 in the shell give 1. The same sign must serve the
  // middle and the borders, or the angles between their normals would be wrong.
  const double side = iFace->GetOrientation() * (inShell < 0 ? -1 : 1);
  QORMathVector normal, mixed;
  surface->EvalNormal(middle, normal);
  look.normal = QORMathDirection(normal * side);
  look.isCurved = look.carrier->GetType() != kPlane && !look.carrier->IsATypeOf(kSpline);
  if (!look.isCurved) return look;
  surface->EvalSecondDeriv(middle, look.bend[0], mixed, look.bend[1]);
  MeasureBending(iFace, limits, side, look);
  return look;
}

const QORListPtrQORFace& FaceLooks::GetAdjacentFaces(QORFace* iFace) {
  auto [found, isNew] = _neighbours.try_emplace(iFace);
  if (isNew) iFace->GetNeighbours(_body, found->second);
  return found->second;
}

bool FaceLooks::AreNeighbours(QORFace* iFace, QORFace* iOther) {
  // Both references are held while the second call may add an entry, so the map must leave its
  // values in place as it grows.
  const QORListPtrQORFace &ones = GetAdjacentFaces(iFace), &others = GetAdjacentFaces(iOther);
  return ones.Size() < others.Size() ? ones.Locate(iOther) : others.Locate(iFace);
}

QORListPtrQOREdge FaceLooks::GetCommonEdges(QORFace* iFace, QORFace* iOther) {
  // From the smaller one: a plate may have thousands of edges.
  if (GetAdjacentFaces(iFace).Size() > GetAdjacentFaces(iOther).Size()) std::swap(iFace, iOther);
  QORListPtrQORCell edges, faces;
  iFace->GetCells(1, edges);
  QORListPtrQOREdge common;
  for (QORCell* edge : edges) {
    faces.RemoveAll();
    edge->GetBoundedCells(_body, faces);
    if (faces.Locate(iOther)) common.Append(edge->CastToEdge());
  }
  return common;
}
