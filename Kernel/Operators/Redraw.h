#pragma once
// Bodies again with other places for their points: laid flat, or carried over from there.
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Topology/Operator.h"

/// Where a body comes to lie.
struct QORNewPlaces {
  struct Edge {
    QOREdge* edge;
    std::vector<QORMathPoint> points;  // in the order of the parameters of its curve, both ends included
  };
  struct Vertex {
    QORVertex* vertex;
    QORMathPoint point;
  };
  std::vector<Edge> edges;        // all of the body
  std::vector<Vertex> vertices;   // those without edges
  const QORMathPlane* plane = 0;  // that holds all points; needed when there are faces
  bool areChains = false;         // edges lead straight from point to point
};

/// The same cells, joined as they were where their new places still meet. Edges become lines or arcs where the points
/// lie on such, within the tolerance, else smooth curves through all points. Faces become plane; where the border of
/// one crosses itself the run fails there. A shell shows the same side as before.
QORExport QORTopOperator* QORCreateTopRedrawnBody(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                  QORNewPlaces iPlaces, double iTolerance);
