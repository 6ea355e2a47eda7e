#pragma once
#include "Geometry/GeometryOperator.h"

/// Do two surfaces cover the same points, whatever their parameters? Planes and round surfaces count as endless.
class QORExport QORIdenticalSurSur : public QORGeometryOperator {
 public:
  QORIdenticalSurSur(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iFirst,
                     QORSurface* iSecond);
  bool IsIdentical() { return Ensure(), _identical; }

 private:
  int Compute() override;
  QORSurface *_first, *_second;
  bool _identical = false;
};
/// Null when a surface is missing.
QORExport QORIdenticalSurSur* QORCreateIdentical(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                 QORSurface* iFirst, QORSurface* iSecond, QORSkillValue iSkill = 0);

/// Looks for a plane, cylinder, cone or torus that a surface follows within a tolerance. Only the kinds asked for are
/// tried; without any, all.
class QORExport QORSurfaceToCanonic : public QORGeometryOperator {
 public:
  QORSurfaceToCanonic(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
                      double iTolerance);
  void SetLimits(const QORSurLimits& iLimits) { _limits = iLimits, Changed(); }
  void SearchRuleDirection(int iOn = 1) { _ruled = iOn, Changed(); }
  // A surface whose own lines follow those of the canonical one, and one that lies across it, are found alike.
  void SearchIsoPlane(int iOn = 1) { Search(Plane, iOn); }
  void SearchPlane(int iOn = 1) { Search(Plane, iOn); }
  void SearchIsoCylinder(int iOn = 1) { Search(Cylinder, iOn); }
  void SearchNoIsoCylinder(int iOn = 1) { Search(Cylinder, iOn); }
  void SearchIsoCone(int iOn = 1) { Search(Cone, iOn); }
  void SearchNoIsoTore(int iOn = 1) { Search(Torus, iOn); }

  /// Direction of the straight lines of an extruded surface; false when it is none, or a plane.
  bool GetRuleDirection(QORMathDirection& oDirection);
  QORSurface* GetSurface() { return Ensure(), _found; }  // a new one, over the limits, or null

 private:
  enum Kind { Plane = 1, Cylinder = 2, Cone = 4, Torus = 8 };
  void Search(Kind iKind, int iOn) { _kinds = iOn ? _kinds | iKind : _kinds & ~iKind, Changed(); }
  int Compute() override;
  QORSurface* _surface;
  double _tolerance;
  QORSurLimits _limits;
  int _kinds = 0, _ruled = 0;
  bool _isRuled = false;
  QORMathDirection _rule;
  QORSurface* _found = nullptr;
};
QORExport QORSurfaceToCanonic* QORCreateSurfaceToCanonic(QORGeoFactory* iFactory,
                                                         QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
                                                         double iTolerance, QORSkillValue iSkill = 1);

/// How surfaces that were deformed are to be approximated.
class QORExport QORApproxStrategy {
 public:
  int maximumDegree, maximumSegments;
  bool keepDegree, keepSegmentation;
  double tolerance;
  bool keepParametrisation;
};
QORExport QORApproxStrategy* QORCreateApproxStrategy(int iMaximumDegree, int iMaximumSegments, int iKeepDegree,
                                                     int iKeepSegmentation, double iTolerance, double = 1.0,
                                                     double = 1.0, int iKeepParametrisation = 0, int = 0);
