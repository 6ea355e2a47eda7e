/*
 * Sorts points into inside, outside or on the border, in two ways. For a face, an operator takes a
 * whole batch of points as surface parameters, and each answer is read by the number of its point
 * once the operator has run. For a volume, a light object outside the operator scheme is set up
 * once and then asked again and again: volume first, then point, run and answer for each place in
 * space.
 */
#pragma once
// Where points lie against faces and volumes: -1 inside, 1 outside, 2 on the border (QORLocation).
#include <memory>

#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"
#include "Maths/Tolerance.h"
#include "Topology/Operator.h"

class QORExport QORPositionPtFaceOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORPositionPtFaceOperator);

 public:
  QORPositionPtFaceOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber, const QORSurParam* iPoints,
                            QORFace* iFace);
  int RunOperator() override;
  short GetPosition(int iPoint = 1) const;

 private:
  // Held as a bare pointer while the points are held as values: the face must last until the
  // operator has run.
  QORFace* _face;
  std::vector<QORSurParam> _points;
  std::vector<short> _positions;
};

QORExport QORPositionPtFaceOperator* QORCreatePositionPtFaceOperator(QORGeoFactory* iFactory,
                                                                     QORSoftwareConfiguration* iConfiguration,
                                                                     const QORSurParam& iPoint, QORFace* iFace);
QORExport QORPositionPtFaceOperator* QORCreatePositionPtFaceOperator(QORGeoFactory* iFactory,
                                                                     QORSoftwareConfiguration* iConfiguration,
                                                                     int iNumber, const QORSurParam* iPoints,
                                                                     QORFace* iFace);
QORExport QORPositionPtFaceOperator* QORCreatePositionPtFaceOperator(QORGeoFactory* iFactory, const QORSurParam& iPoint,
                                                                     QORFace* iFace);
QORExport QORPositionPtFaceOperator* QORCreatePositionPtFaceOperator(QORGeoFactory* iFactory, int iNumber,
                                                                     const QORSurParam* iPoints, QORFace* iFace);

/// One volume, many points.
class QORExport QORPositionPtClientVol {
 public:
  explicit QORPositionPtClientVol(QORSoftwareConfiguration* = 0);
  // Defined out of line because Classifier is incomplete here, and unique_ptr needs the whole type
  // to delete it.
  ~QORPositionPtClientVol();
  void SetVolume(QORVolume* iVolume);
  void SetXYZTolerance(double iTolerance) { _tolerance = iTolerance; }
  // Stores the point and no more: GetPosition still tells of the former point until Run is called
  // again.
  void SetPoint(const QORMathPoint& iPoint) { _point = iPoint; }
  int Run();
  short GetPosition() const { return _position; }

  // Accepted, without effect.
  void ForceComputationOnBorders(short) {}  // always

 private:
  struct Classifier;
  std::unique_ptr<Classifier> _classifier;
  QORMathPoint _point;
  double _tolerance = QORResolution;
  // Starts as outside, so a 1 read before the first Run says nothing about the point.
  short _position = 1;
};

/// Number of the face that holds the vertex, 0 = none; with the edge and its parameter when it lies on the border.
QORExport int QORSearchPointOnFaces(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORFace& iFaces,
                                    QORVertex* iVertex, QORSurParam& oPlace, int& oFace, QORCrvParam& oOnEdge,
                                    QOREdge*& oEdge, double* oDistance = 0);
