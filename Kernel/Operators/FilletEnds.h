#pragma once
// What closes strips between faces where they do not run on: a flat wall, or a patch that goes from one to the next.
#include "Maths/PointVector.h"
#include "Topology/Operator.h"

/// One end of a strip that lies between two faces of a body.
struct QORStripEnd {
  QOREdge* edge;          // across the strip
  QORFace* strip;         // the face that it bounds
  QORFace* sides[2];      // the faces that the strip lies on
  QORMathPoint rails[2];  // where its end meets them
  QORMathPoint centre;    // of the ball there
  bool isConvex;          // the ball lies in the matter
};

/// The plane face between the end of a strip, the faces beside it and a point on their common edge, in the plane of the
/// ball's section there.
QORExport QORBody* QORCreateStripWall(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                      const QORStripEnd& iEnd, const QORMathPoint& iOnEdge);

/// One face for a corner round which strips end, tangent to all of them and to the faces between. They are given in
/// turning order, either way round: each one shares its second side with the first side of the next.
QORExport QORBody* QORCreateStripCorner(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                        const std::vector<QORStripEnd>& iEnds, const QORMathPoint& iCorner);
