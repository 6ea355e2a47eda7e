#pragma once
#include <memory>
#include <vector>

#include "AutoMidSurface/Objects.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"

/// Connected faces of a body that lie in one plane.
struct QORAutoMidSurfacePlanarShape {
  QORMathPoint centre;
  QORMathDirection normal;  // into the matter
  QORListPtrQORFace faces;
  std::vector<QORListPtrQOREdge> borders;  // one for each loop
  QORListPtrQOREdge innerEdges;
  QORListPtrQORVertex vertices;  // of the borders
  double area = 0;
  int index = 0;  // from 1
};

/// Two of them that look at each other along the body, as the ends of a profile do.
struct QORAutoMidSurfacePlanarShapePair {
  const QORAutoMidSurfacePlanarShape *first, *second;
  double distance;
  int index;  // from 1, as they were found
};

/// Whether a body is a profile: an outline that goes on straight from one end to the other.
class QORExport QORAutoMidSurfaceBodyAnalyzer {
 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Shape = QORAutoMidSurfacePlanarShape;
  using Pair = QORAutoMidSurfacePlanarShapePair;

  /// The ends are looked for among the faces, farther apart than walls are thick. Trust: 1 half of the body is a
  /// profile, 2 most of it, 3 all.
  static long IsProfiled(Context* iContext, QORBody* iBody, double iMaxThickness, const QORListPtrQORFace& iFaces,
                         bool& oYes, int& oTrustLevel);
  static long IsExtruded(Context* iContext, QORBody* iBody, double iMaxThickness, const std::vector<Shape>& iShapes,
                         bool& oYes, int& oTrustLevel);

  // The steps.
  static long ComputePlanarShapes(Context* iContext, QORBody* iBody, const QORListPtrQORFace& iFaces,
                                  std::vector<Shape>& oShapes);
  static long ComputePlanarShapePairs(Context* iContext, QORBody* iBody, double iMaxThickness,
                                      const std::vector<Shape>& iShapes, std::vector<Pair>& oPairs);  // nearest first
  /// Rows of edges that run smoothly from one to the other.
  static long ComputeSmoothPaths(Context* iContext, QORBody* iBody, const Pair& iPair,
                                 std::vector<QORListPtrQOREdge>& oPaths);
  /// S_OK when all edges are sharp or rounded off.
  static long CheckPlanarShapeBorders(Context* iContext, QORBody* iBody, const Shape& iShape);
  static long ComputeMainDirection(Context* iContext, QORBody* iBody, QORMathVector& oDirection,
                                   QORListPtrQORFace& oFaces);
  static long ComputeMatchingShapes(Context* iContext, QORBody* iBody, double iMaxThickness,
                                    const QORMathVector& iDirection, const std::vector<Pair>& iPairs,
                                    std::vector<Pair>& oMatching);
  static long ComputeOBB(Context* iContext, QORBody* iBody, QORMathOBB& oBox);
  static long ComputeVolume(Context* iContext, QORBody* iBody, double& oVolume);
  static double ComputeExtrudedVolume(const Pair& iPair);

  // How far the vertices of a body reach.
  static long ComputeLengthAlongLine(Context* iContext, QORBody* iBody, const QORMathLine& iLine, double& oLength,
                                     double* oStart = 0, double* oEnd = 0);  // parameters; 0 counts as well
  static long ComputeLengthAlongDirection(Context* iContext, QORBody* iBody, const QORMathVector& iDirection,
                                          double& oLength, QORMathPoint* oStart = 0, QORMathPoint* oEnd = 0);
  static long GetFacePlane(Context* iContext, QORFace* iFace, QORBody* iBody, QORMathPlane* oPlane = 0);
};
