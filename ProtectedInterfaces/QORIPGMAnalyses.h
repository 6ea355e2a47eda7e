/*
 * Declares abstract interfaces over operators that match the faces of similar bodies, turn grids
 * of points into NUPBS surfaces and back, and measure wall thickness. All build on
 * QORIPGMTopOperator, the 3D thickness interface by way of the plain one. Where a function returns
 * a long, any data it yields comes back through reference arguments.
 */
#pragma once
// Interfaces of face matching, wall thickness, and grids of control points. Operations are those of the operators.
#include "Harness/OperatorInterfaces.h"
#include "QORTopFacesMapInSimilarBodies.h"
#include "QORTopGridToNupbsSurOperator.h"
#include "QORTopNupbsSurToGridOperator.h"
#include "QORTopWallThickness.h"

class QORExport QORIPGMTopFacesMapInSimilarBodies : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopFacesMapInSimilarBodies);

 public:
  virtual void AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2) = 0;
  // Returns nothing, so the outcome can be read only from the list and oMatchType.
  virtual void GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces, int& oMatchType) = 0;
};

class QORExport QORIPGMTopGridToNupbsSurOperator : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopGridToNupbsSurOperator);

 public:
  virtual long GetNupbsSurface(QORSurface*& oSurface) = 0;
};

class QORExport QORIPGMTopNupbsSurToGridOperator : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopNupbsSurToGridOperator);

 public:
  virtual long GetGridOfPoints(QORMathGridOfPoints& ioGrid) = 0;
  virtual long GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) = 0;
  virtual long GetNupbsSurface(QORSurface*& oSurface) = 0;
};

class QORExport QORIPGMTopWallThickness : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMTopWallThickness);

 public:
  virtual long UseSphereMethod() = 0;
  virtual long DoGlobalAnalysis(double iSag, double iMaxLength) = 0;
  virtual QORWallThicknessPolyhedralBody* DetachResultingPolyhedralBody() = 0;
};

// Code holding only the base interface can choose the sphere method; the normal ray method needs
// this type.
class QORExport QORIPGMTopWallThickness3D : public QORIPGMTopWallThickness {
  QORVUXDeclareItf(QORIPGMTopWallThickness3D);

 public:
  virtual long UseNormalRayMethod() = 0;
  // MethodType is nested in the operator's class, so that class must be fully defined here, not
  // just declared.
  virtual long GetMethod(QORTopWallThickness3D::MethodType& oMethod) const = 0;
  virtual long SetTessellationSettings(double iSag, double iMaxLength) = 0;
};
