#pragma once
// Places of edges and faces, and those nearest to a point.
#include "Maths/PointVector.h"
#include "Topology/Objects.h"

/// A share of an edge along its curve, and the way of the curve there.
QORMathPoint PointAt(QOREdge* iEdge, double iShare, QORMathVector* oAlong = nullptr);
/// The nearest place of an edge, its ends included.
QORMathPoint NearestOn(QOREdge* iEdge, const QORMathPoint& iPoint);
/// The middle of a face in its parameters; for a plane any place.
QORSurParam MiddleOf(QORFace* iFace);
/// The foot of a point on the surface of a face, looked for from the middle of the face.
QORSurParam NearestOn(QORFace* iFace, const QORMathPoint& iPoint);
/// The same, looked for from a place.
QORSurParam NearestOn(QORSurface* iSurface, const QORMathPoint& iPoint, QORSurParam iFrom);
