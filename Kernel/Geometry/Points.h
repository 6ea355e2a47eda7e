#pragma once
#include <vector>

#include "Geometry/Geometry.h"
#include "Geometry/Parameters.h"

class QOREdgeCurve;
class QORPoint;

QORDeclareListPtr(QORPoint);

class QORExport QORPoint : public QORGeometry {
  QORVUXDeclareMetaClass(QORPoint);
  QORDeclareGeometryType(QORPoint, QORGeometry, 0x4000002);

 public:
  virtual long GetCoord(QORMathPoint& oPoint) const;  // negative when it has no place

 protected:
  friend class QORGeoFactory;
  explicit QORPoint(QORGeoFactory* iFactory, const QORMathPoint& iPoint = {});

 private:
  QORMathPoint _point;
};

class QORExport QORPointOnCurve : public QORPoint {
  QORVUXDeclareMetaClass(QORPointOnCurve);
  QORDeclareGeometryType(QORPointOnCurve, QORPoint, 0x4300003);

 public:
  long GetCoord(QORMathPoint& oPoint) const override;
  QORCurve* GetCurve() const { return _curve; }
  const QORCrvParam& GetParam() const { return _param; }
  void GetParam(QORCrvParam& oParam) const { oParam = _param; }

 protected:
  friend class QORGeoFactory;
  QORPointOnCurve(QORGeoFactory* iFactory, QORCurve* iCurve, const QORCrvParam& iParam);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;

 private:
  QORCurve* _curve;
  QORCrvParam _param;
};

/// A point on all curves of an edge.
class QORExport QORPointOnEdgeCurve : public QORPointOnCurve {
  QORVUXDeclareMetaClass(QORPointOnEdgeCurve);
  QORDeclareGeometryType(QORPointOnEdgeCurve, QORPointOnCurve, 0x4310004);

 public:
  QOREdgeCurve* GetEdgeCurve() const;

 private:
  friend class QORGeoFactory;
  QORPointOnEdgeCurve(QORGeoFactory* iFactory, QOREdgeCurve* iCurve, const QORCrvParam& iParam);
};

class QORExport QORPointOnSurface : public QORPoint {
  QORVUXDeclareMetaClass(QORPointOnSurface);
  QORDeclareGeometryType(QORPointOnSurface, QORPoint, 0x4400003);

 public:
  long GetCoord(QORMathPoint& oPoint) const override;
  QORSurface* GetSurface() const { return _surface; }
  const QORSurParam& GetSurParam() const { return _param; }
  void GetSurParam(QORSurParam& oParam) const { oParam = _param; }

 private:
  friend class QORGeoFactory;
  QORPointOnSurface(QORGeoFactory* iFactory, QORSurface* iSurface, const QORSurParam& iParam);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  QORSurface* _surface;
  QORSurParam _param;
};

/// The point of a vertex: one point for each edge that ends there or face that it lies on. Its place is that of the
/// first one.
class QORExport QORMacroPoint : public QORPoint {
  QORVUXDeclareMetaClass(QORMacroPoint);
  QORDeclareGeometryType(QORMacroPoint, QORPoint, 0x4200003);

 public:
  long GetCoord(QORMathPoint& oPoint) const override;
  int GetNumberOfPoints() const;
  QORPoint* GetPoint(int iRank) const;  // null out of range
  void AddPoint(QORPoint* iPoint);
  void RemovePoint(QORPoint* iPoint);
  // The point on this curve (or on an edge curve that has it), on this surface; null when there is none.
  QORPoint* GetPointOn(QORCurve* iCurve) const;
  QORPoint* GetPointOn(QORSurface* iSurface) const;

 private:
  friend class QORGeoFactory;
  explicit QORMacroPoint(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  std::vector<QORPoint*> GetPoints() const;
  std::vector<QORPoint*> _points;
};
