#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <set>

#include "Base/Mutex.h"
#include "Geometry/Objects.h"
#include "Geometry/TagTable.h"
#include "Maths/Tolerance.h"

class QORBody;
class QORCldPolygon;
class QORCldScan;
class QORCldSetOfPoints;
class QORFace;
class QORGeoFactoryProtected;
class QORLoop;
class QORMathAxis;
class QORMathPlane;
class QORMathSetOfPointsND;
class QORSoftwareConfiguration;
struct QORGeometryMap;

/// Settings of a factory.
class QORExport QORGeoSettings {
 public:
  explicit QORGeoSettings(const QORTolerance& iTolerance) : _tolerance(iTolerance) {}
  double GetTangencyAngle() const { return _tolerance.GetTangencyAngle(); }

 private:
  const QORTolerance& _tolerance;
};

/// The container of a model: makes its points, curves, surfaces, laws and bodies and owns them. Objects that are still
/// there when it is deleted go with it. May be used by several threads.
class QORExport QORGeoFactory : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORGeoFactory);

 public:
  explicit QORGeoFactory(double iScale = 1.0);
  ~QORGeoFactory() override;
  QORGeoFactory(const QORGeoFactory&) = delete;
  unsigned AddRef() { return ++_references; }
  unsigned Release();  // the last one deletes it, as its owner may at any time

  double GetResolution(int iWhich = 0) const;  // 0: of lengths; 1: of angles
  const QORTolerance* GetTolerance() const { return &_tolerance; }
  const QORGeoSettings* GetSettings() const { return &_settings; }
  QORGeoFactory* GetWorkingFactory() { return this; }
  QORGeoFactory* GetCreationInterface() { return this; }
  bool IsUsable() const { return true; }
  double GetModelSize() const { return 1e6 * _tolerance.GetScale(); }

  // Objects.
  QORGeometry* FindObjectFromTag(unsigned int iTag, int = 1) const;        // null when it is not there
  QORGeometry* Next(const QORGeometry* iAfter, unsigned int iType) const;  // in the order of tags; null starts and ends
  unsigned int GetNewestTag() const {
    const std::lock_guard lock(_mutex);
    return _lastTag;
  }
  /// Mode 0: the object alone; 1: also what only it uses. What another object uses stays. 0 in any case.
  int Remove(QORGeometry* iObject, int iMode = 0);

  /// While an operator works on the factory, what it removes keeps its address, and answers that it is gone.
  class Use {
   public:
    explicit Use(QORGeoFactory* iFactory);
    ~Use();
    Use(const Use&) = delete;

   private:
    QORGeoFactory* _factory;  // null when it stands inside another one
    Use* const _outer;        // of this thread
    const unsigned _outerRun;
    unsigned long _since = 0;
  };

  // Bodies.
  QORBody* CreateBody(int = 1, const char* = "Unknown", int = 0, int = 0);  // empty
  QORBody* CreateWireBody(QORCurve* iCurve);                                // of one edge, over the limits of the curve
  /// A loop of four edges along the isoparametric curves between two corners.
  QORLoop* CreateFaceBorders(QORFace* iFace, const QORSurParam& iLow, const QORSurParam& iHigh);

  // Points.
  QORPoint* CreatePoint(double iX, double iY, double iZ);
  QORPoint* CreatePoint(const QORMathPoint& iPoint) { return CreatePoint(iPoint[0], iPoint[1], iPoint[2]); }
  QORPointOnCurve* CreatePointOnCurve(QORCurve* iCurve, const QORCrvParam& iParam);
  QORPointOnEdgeCurve* CreatePointOnEdgeCurve(QOREdgeCurve* iCurve, const QORCrvParam& iParam);
  QORPointOnSurface* CreatePointOnSurface(QORSurface* iSurface, const QORSurParam& iParam);
  QORMacroPoint* CreateMacroPoint();
  QORMacroPoint* CreateMacroPoint(const QORListPtrQORPoint& iPoints);

  // Curves. Null when the arguments make none.
  QORCurve* CreateLine(const QORMathPoint& iFrom, const QORMathPoint& iTo);  // parameters from 0 to the distance
  QORCurve* CreateLine(const QORMathPoint& iOrigin, const QORMathDirection& iDirection);
  /// Through all points, smoothly, at these parameters (null: at their distances along the polyline).
  QORCurve* CreateCurve(const QORMathSetOfPointsND& iPoints, const double* iParams = 0, int = 0, int = 1, int = 2);
  /// One curve out of several that meet end to end; orientation -1: run backwards.
  QORCurve* CreateCurve(const QORListPtrQORCurve& iCurves, const short* iOrientations);
  QOREdgeCurve* CreateEdgeCurve(QORCurve* iCurve, const QORCrvParam& iLow, const QORCrvParam& iHigh);

  // Curves on a surface.
  QORPCurve* CreatePLine(QORSurface* iSurface, const QORSurParam& iFrom, const QORSurParam& iTo);
  QORPCurve* CreatePArc(QORSurface* iSurface, const QORSurParam& iCenter, double iRadius, double iFrom, double iTo);
  QORPCurve* CreatePCurve(QORSurface* iSurface, QORLaw* iU, QORLaw* iV, double iLow, double iHigh);
  /// 1: constant v, 2: constant u, at a ratio of the limits of the surface.
  QORPCurve* CreateIsoCurve(QORSurface* iSurface, short iWhich, double iRatio);

  // Surfaces. Angles in radians.
  QORPlane* CreatePlane(const QORMathPlane& iPlane);
  QORPlane* CreatePlane(const QORMathPoint& iOrigin, const QORMathVector& iU, const QORMathVector& iV);
  QORPlane* CreatePlane(const QORMathPoint& iFirst, const QORMathPoint& iSecond, const QORMathPoint& iThird);
  QORCylinder* CreateCylinder(const QORMathAxis& iAxis, double iRadius, double iLow, double iHigh, double iAngleLow,
                              double iAngleHigh);
  QORCone* CreateCone(const QORMathAxis& iAxis, double iRadius, double iHalfAngle, double iAngleLow, double iAngleHigh,
                      double iRulingLow, double iRulingHigh);
  QORSphere* CreateSphere(const QORMathAxis& iAxis, double iRadius, double iLongitudeLow = 0,
                          double iLongitudeHigh = QOR2PI, double iLatitudeLow = -QORPIBY2,
                          double iLatitudeHigh = QORPIBY2);

  // Laws.
  QORLaw* CreateConstantLaw(double iValue, double iLow = 0, double iHigh = 1);
  QORLaw* CreateLinearLaw(double iParam, double iValue, double iOtherParam, double iOtherValue);
  QORLaw* CreateLaw(int iNumber, const double* iParams, const double* iValues);  // exact there, no overshoot between
  QORLaw* CreateLaw(const std::vector<QORLaw::Piece>& iPieces);                  // in their order, as a law gives them
  QORLaw* CreateCompositeLaw(const QORListPtrQORLaw& iLaws);                     // one after the other
  /// On a sphere of this radius, v(u) of the great circle in the plane with this normal.
  QORLaw* CreateAtanCosLaw(double iRadius, const QORMathVector& iNormal, double iOffset, double iLow, double iHigh);

  // For those who save and load models.
  unsigned long long GetId() const { return _id; }  // unlike that of any other factory, kept by copies of the model
  void SetId(unsigned long long iId) { _id = iId; }
  bool SetTag(QORGeometry* iObject, unsigned int iTag);  // false when the tag is taken or was once used
  void StartTagsAfter(unsigned int iTag) {               // new objects get later ones
    const std::lock_guard lock(_mutex);
    _lastTag = std::max(_lastTag, iTag);
  }

  /// Held by whoever builds an object in several steps: nobody else sees it half made. May be locked again.
  QORMutex& GetMutex() const { return _mutex; }

 private:
  friend class QORGeometry;
  friend class QORCurve;
  friend class QORPCurve;
  friend class QORSurface;
  friend class QORGeoFactoryProtected;
  friend class QOROcctGeometry;
  void Enter(QORGeometry* iObject);

  QORTolerance _tolerance;
  QORGeoSettings _settings;
  unsigned long long _id;
  mutable QORMutex _mutex;
  QORTagTable _objects;
  struct Removed {
    QORGeometry* object;
    unsigned long when;
  };
  std::deque<Removed> _removed;
  std::multiset<unsigned long> _uses;         // since when each of them lasts
  unsigned long _ended = 0;                   // so many have ended
  std::unique_ptr<QORGeometryMap> _wrappers;  // OCCT object → the one object that stands for it
  std::unique_ptr<QORGeoFactoryProtected> _protected;
  unsigned int _lastTag = 0;
  std::atomic<unsigned> _references{1};
};

/// Bodies and clouds are the matter of folders above this one, which leave here what a factory needs of them.
struct QORExport QORObjectMakers {
  std::function<QORBody*(QORGeoFactory*)> createBody;
  std::function<QORBody*(QORGeoFactory*, QORCurve*)> createWireBody;
  std::function<QORLoop*(QORFace*, const QORSurParam&, const QORSurParam&)> createFaceBorders;
  std::function<QORCldPolygon*(QORGeoFactory*, QORBody*)> createCldPolygon;
  std::function<QORCldScan*(QORGeoFactory*)> createCldScan;
  std::function<QORCldSetOfPoints*(QORGeoFactory*)> createCldSetOfPoints;
  std::function<QORBody*(QORGeoFactory*, QORCldSetOfPoints*)> createCldBody;
  std::function<void(QORSurface*)> adaptToSurface;  // faces on a surface that was redefined
  static QORObjectMakers& Get();
};

/// What a factory offers to the operators.
class QORExport QORGeoFactoryProtected {
 public:
  explicit QORGeoFactoryProtected(QORGeoFactory* iFactory) : _factory(iFactory) {}
  static QORGeoFactoryProtected* GetFactoryProtectedInterface(QORGeoFactory* iFactory);  // never null
  QORSimCurve* CreateSimCurve(QORCurve* iCurve);
  QORCldPolygon* CreateCldPolygon(QORBody* iCloud = 0);
  QORCldScan* CreateCldScan(int = 0);
  QORCldSetOfPoints* CreateCldSetOfPointsDBasic();
  QORBody* CreateCldBody(QORCldSetOfPoints* iSet);
  double GetScaleLength() const { return _factory->GetResolution(); }

 private:
  QORGeoFactory* _factory;
};

class QORExport QORLawUtilities {
 public:
  QORLawUtilities(QORGeoFactory* iFactory, QORSoftwareConfiguration*) : _factory(iFactory) {}
  QORLawUtilities(QORGeoFactory* iFactory, const QORTolerance&) : _factory(iFactory) {}
  QORLaw* CreateConstantLaw(double iValue, double iLow, double iHigh);
  /// One value between each two parameters; the ends may be infinite (QORMathInfinite).
  QORLaw* CreatePiecewiseConstantLaw(int iNumber, const double* iParams, const double* iValues);
  QORLaw* GetStreamable(QORLaw* iLaw) { return iLaw; }  // every law can be saved as it is

 private:
  QORGeoFactory* _factory;
};

QORExport QORLawUtilities* QORPGMCreateLawUtilities(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);
