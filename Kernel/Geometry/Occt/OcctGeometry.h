#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The border between points, curves and surfaces of the kernel and those of OCCT. Each kernel object stands for one
// Geom object of its factory and keeps the factor between the parameters of the two:
//
//   kernel parameter = factor × OCCT parameter
//
// Geom objects are used as they are, never changed or rescaled, and carry no location.
#include <Adaptor3d_Curve.hxx>
#include <Geom2d_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_Ax3.hxx>
#include <gp_Pnt.hxx>
#include <gp_Pnt2d.hxx>

#include "Geometry/Factory.h"

class QORExport QOROcctGeometry {
 public:
  /// The objects with later tags, in their order. Tags may have gaps of any size.
  static std::vector<QORGeometry*> GetNewer(const QORGeoFactory* iFactory, unsigned int iTag);
  /// Those of them that the run of this thread has made. None while others work on the factory: they may share them.
  static std::vector<QORGeometry*> GetNewerOfRun(const QORGeoFactory* iFactory, unsigned int iTag);

  // From the kernel to OCCT. Null stays null.
  static Handle(Geom_Curve) GetCurve(const QORCurve* iCurve);       // edge curve: its curve in space; p-curve: null
  static Handle(Geom2d_Curve) GetCurve2d(const QORPCurve* iCurve);  // in the OCCT parameters of its surface
  static Handle(Geom_Surface) GetSurface(const QORSurface* iSurface);
  static GeomAdaptor_Surface GetAdaptor(const QORSurface* iSurface, const QORSurLimits& iLimits = {});

  static double GetFactor(const QORCurve* iCurve);
  static void GetFactors(const QORSurface* iSurface, double& oU, double& oV);
  static double ToOcct(const QORCurve* iCurve, const QORCrvParam& iParam) {
    return iParam.GetParam() / GetFactor(iCurve);
  }
  static gp_Pnt2d ToOcct(const QORSurface* iSurface, const QORSurParam& iParam);
  static QORCrvParam FromOcct(const QORCurve* iCurve, double iParam) {
    return iCurve->CreateParam(iParam * GetFactor(iCurve));
  }
  static QORSurParam FromOcct(const QORSurface* iSurface, const gp_Pnt2d& iParam);

  // From OCCT to the kernel: the one object of the factory that stands for this curve or surface, made when there is
  // none yet. Trims are looked through. Equal limits give unlimited ends; they count only when the object is made, and
  // then decide the factors of cones, splines and the like: give the range that is used, the same in every run. A curve
  // that is given its factor need not be measured for it.
  static QORCurve* FindOrCreate(QORGeoFactory* iFactory, const Handle(Geom_Curve) & iCurve, double iLow = 0,
                                double iHigh = 0, double iFactor = 0);
  static QORSurface* FindOrCreate(QORGeoFactory* iFactory, const Handle(Geom_Surface) & iSurface, double iULow = 0,
                                  double iUHigh = 0, double iVLow = 0, double iVHigh = 0);
  /// A copy, with the same parameters, stands for the same surface from now on: the halves of a closed face need an
  /// object of OCCT each. Nothing happens when it stands for one already.
  static void AddTwin(QORSurface* ioSurface, const Handle(Geom_Surface) & iCopy);
  /// The factor is that of the edge's curve in space, so that both run on one parameter. iUse
  /// tells apart the uses of one Geom2d curve that need an object each: faces on one surface that share an edge.
  static QORPCurve* FindOrCreate(QORGeoFactory* iFactory, const Handle(Geom2d_Curve) & iCurve, QORSurface* iSurface,
                                 double iFactor, double iLow, double iHigh, unsigned int iUse = 0);
  static unsigned int GetUse(const QORPCurve* iCurve);
  static QORGeometry* Find(const QORGeoFactory* iFactory, const Standard_Transient* iGeom);  // null: none yet

  /// A new edge curve on a reference, and further curves that run on the same parameter, in the same sense or (-1)
  /// against it. The gap is the largest distance between them.
  static QOREdgeCurve* CreateEdgeCurve(QORGeoFactory* iFactory, QORCurve* iReference, double iLow, double iHigh);
  static QORSimCurve* CreateSimCurve(QORGeoFactory* iFactory, QORCurve* iCarrier);  // over the limits of the curve
  static void AddCurve(QOREdgeCurve* ioEdgeCurve, QORCurve* iCurve, short iOrientation = 1);
  static void SetGap(QOREdgeCurve* ioEdgeCurve, double iGap);
  /// A curve on parameters of its own: pairs that belong together, ascending on the edge curve. Between them cubics.
  static void AddCurve(QOREdgeCurve* ioEdgeCurve, QORCurve* iCurve, const std::vector<double>& iOnEdge,
                       const std::vector<double>& iOnCurve);
  static bool GetPairs(const QOREdgeCurve* iEdgeCurve, const QORCurve* iCurve, std::vector<double>& oOnEdge,
                       std::vector<double>& oOnCurve);  // false when both run on one parameter

  // Surfaces that know more than their points. To be made before anything else asks for the Geom surface: null when it
  // has another object already.
  static QOROffsetSurface* CreateOffset(const Handle(Geom_Surface) & iSurface, QORSurface* iBase, double iOffset);
  struct Fillet {
    double radius = 0;     // in the middle; 0 = none
    bool constant = true;  // along the whole surface
    short sign = 1;        // side of the surface on which the centre of the section lies
    int iso = 1;           // the contacts run at constant 1 v, 2 u
    QORPCurve* contacts[2] = {nullptr, nullptr};
    gp_Pnt2d places[2];  // OCCT parameters of a place on each
  };
  static QORFilletSurface* CreateFillet(QORGeoFactory* iFactory, const Handle(Geom_Surface) & iSurface,
                                        const Fillet& iFillet, double iULow, double iUHigh, double iVLow,
                                        double iVHigh);
  /// With a type identifier of its own: filled patch, lateral face of a thickening …
  static QORSurface* CreateOfType(QORGeoFactory* iFactory, const Handle(Geom_Surface) & iSurface, unsigned int iType,
                                  double iULow, double iUHigh, double iVLow, double iVHigh);

  // For those who save and load models: factors and limits exactly as they were.
  static void SetFactor(QORCurve* ioCurve, double iFactor);
  static void SetFactors(QORSurface* ioSurface, double iU, double iV);

  static QORSurfaceData& GetData(const QORSurface* iSurface) { return *iSurface->_data; }

 private:
  static void Append(QOREdgeCurve* ioEdgeCurve, QORCurve* iCurve, short iOrientation,
                     std::shared_ptr<const QORParamTable> iTable);
  static void Enter(QORSurface* ioSurface, const Handle(Geom_Surface) & iSurface, double iULow, double iUHigh,
                    double iVLow, double iVHigh);
};

inline gp_Pnt QORToOcct(const QORMathPoint& p) { return {p[0], p[1], p[2]}; }
inline gp_Vec QORToOcct(const QORMathVector& v) { return {v[0], v[1], v[2]}; }
inline QORMathPoint QORFromOcct(const gp_Pnt& p) { return {p.X(), p.Y(), p.Z()}; }
inline QORMathVector QORFromOcct(const gp_Vec& v) { return {v.X(), v.Y(), v.Z()}; }
inline QORMathVector QORFromOcct(const gp_Dir& d) { return {d.X(), d.Y(), d.Z()}; }
/// Orthonormal, with K as its main direction; may be left-handed.
QORExport gp_Ax3 QORToOcct(const QORMathAxis& iAxis);
QORExport QORMathAxis QORFromOcct(const gp_Ax3& iAxis);
