#pragma once
// Bodies bent by a map of space.
//
//   std::unique_ptr<QORMarshDefine> define(QORCreateMarshDefine(factory, data, skin));
//   define->AppendFixedElement(rim);
//   define->AppendMapping(middleLine, raisedLine);
//   define->Run();
//   std::unique_ptr<QORTopDeformation> bend(QORCreateTopDeformation(factory, data, define.get(), skin));
//   bend->Run();
#include <memory>
#include <vector>

#include "Maths/PointVector.h"
#include "Topology/Operator.h"

class QORApproxStrategy;
class QORDeformedSkin;
class QORSpaceMap;

/// Where each place of space goes. On the body for which it was made it follows that body as it comes out deformed.
class QORExport QORSpaceDeformationMap {
 public:
  bool Eval(const QORMathPoint& iPoint, QORMathPoint& oImage) const;

 private:
  friend class QORSpaceDeformationMapDefine;
  friend class QORTopDeformation;
  std::shared_ptr<const QORSpaceMap> _map;
  std::shared_ptr<const QORDeformedSkin> _skin;
};
using QORSpaceDeformationEvaluator = QORSpaceDeformationMap;

/// Finds a smooth map from what is known of it. An edge of a body along which it is known moves by that alone, and one
/// whose ends are known by what is known on it: so neighbours that are deformed apart still meet.
class QORExport QORSpaceDeformationMapDefine {
 public:
  virtual ~QORSpaceDeformationMapDefine();
  QORSpaceDeformationMapDefine(const QORSpaceDeformationMapDefine&) = delete;
  int Run();  // 0 done; 1 nothing is known; raises when places contradict each other

  QORSpaceDeformationMap* GetDeformationMap() { return _isDone ? &_result : nullptr; }  // stays the definition's
  QORSpaceDeformationEvaluator* GetEvaluator() { return GetDeformationMap(); }

 protected:
  QORSpaceDeformationMapDefine(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  friend class QORTopDeformation;
  QORGeoFactory* _factory;
  QORBody* _body;
  std::shared_ptr<QORSpaceMap> _map;
  QORSpaceDeformationMap _result;
  bool _isDone = false;
};

/// The map from pairs of points.
class QORExport QORVectorFieldDefine : public QORSpaceDeformationMapDefine {
 public:
  /// The more vectors are allowed, the closer the map keeps to them where there are many.
  QORVectorFieldDefine(QORGeoFactory* iFactory, const QORTopData& iData, int iMostVectors, QORBody* iBody);
  int AddField(int iCount, const QORMathPoint* iSources, const QORMathPoint* iTargets,
               double = 0.1);                             // > 0: its number
  long SetFieldTolerance(int iField, double iTolerance);  // how far its images may be off
  int SetAttenuation(int iDegree);      // 0 none … 3 high: the map fades away from the pairs. 0: accepted
  int SetSmoothFactor(double iFactor);  // 0 exact; the larger, the calmer. 0: accepted
  /// Largest displacement in the body and in the data. Much more in the body means that the map overshoots.
  int GetFieldMeasure(int iField, double& oInBody, double& oInData) const;
};

/// The map from bodies. Each call gives a number above 0, or 0 when a body cannot be used.
class QORExport QORMarshDefine : public QORSpaceDeformationMapDefine {
 public:
  QORMarshDefine(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
      : QORSpaceDeformationMapDefine(iFactory, iData, iBody) {}
  int AppendFixedElement(QORBody* iElement);  // stays where it is
  int AppendTranslation(QORBody* iElement, const QORMathVector& iWay);
  /// Wires go onto each other by length. Other bodies must have the same cells in the same order.
  int AppendMapping(QORBody* iSource, QORBody* iTarget, int = 0, int = 0, int = 0);
  int AppendBody(QORBody* iElement, int = 1, int = 0, int = 0) { return AppendFixedElement(iElement); }
  long SetFieldTolerance(int iElement, double iTolerance);  // how far its image may be off

  // Accepted, without effect.
  void Init(int) {}
};
QORExport QORMarshDefine* QORCreateMarshDefine(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);

/// Where the inside of a face goes; corners and edges go by the map in any case.
enum QORFDFGeometricalApplyType {
  QORFDFFUVType = 1,       // by one cubic on its parameters, which follows the map from afar and does not ripple
  QORFDFGlobDefType = 2,   // where the map takes each place: preset
  QORFDFByPlateFeType = 3  // as a plate that only its borders bend
};

/// A body moved by a map: the same cells, each in its new place, in the same order. What was shared stays shared.
class QORExport QORTopDeformation : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopDeformation);

 public:
  QORTopDeformation(QORGeoFactory* iFactory, const QORTopData& iData, QORSpaceDeformationMapDefine* iDefine,
                    QORBody* iBody);
  int RunOperator() override;

  void SetGeometricalApplyType(int iType) { _applyType = iType; }
  /// Surfaces are followed within 0.00002, or closer when that is asked for.
  void SetApproxTolerance(double iTolerance) { _tolerance = iTolerance; }
  /// Surfaces come out as light as its limits and its tolerance allow, and still meet. Where both cannot be kept, the
  /// limits give way, with a warning. Parameters stay in any case. Read here; null: as usual.
  void SetApproxStrategy(const QORApproxStrategy* iStrategy);
  /// Warns of edges beside which faces end farther away than before. Those of loose input may, within its tolerance.
  void SetWarningNewGaps(int iOn) { _tellsNewGaps = iOn; }

 private:
  QORSpaceDeformationMapDefine* _define;
  QORBody* _body;
  int _applyType = 0;
  double _tolerance = 0;  // 0: as usual
  bool _tellsNewGaps = false;
  std::shared_ptr<const QORApproxStrategy> _strategy;
};
QORExport QORTopDeformation* QORCreateTopDeformation(QORGeoFactory* iFactory, const QORTopData& iData,
                                                     QORSpaceDeformationMapDefine* iDefine, QORBody* iBody);
