#pragma once
#include <memory>

#include "Geometry/Laws.h"
#include "Operators/AutoParallel.h"
#include "Topology/Operator.h"

/// How far a parallel lies from its guide, on which side, and how that is measured. The law stays the caller's.
class QORExport QORDistanceTool : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORDistanceTool);

 public:
  enum Type { QOREuclidian = 3, QORGeodesic = 4 };  // through space; on the support
  QORDistanceTool(Type iType, short iSide, QORLaw* iLaw) : _type(iType), _side(iSide), _law(iLaw) {}
  int GetType() const { return _type; }
  short GetSide() const { return _side; }  // +1 left of the guide, seen against the oriented normal; -1 right
  QORLaw* GetLaw() const { return _law; }  // over 0 … 1 of the guide's length
  QORLaw* GetCompositeLaw() const { return _law; }
  int GetNumberOfAutoParallels() const { return _autoParallels; }
  void SetNumberOfAutoParallels(int iNumber) { _autoParallels = iNumber; }
  bool IsConstantLaw() const;
  bool IsVariableLaw() const { return !IsConstantLaw(); }

  /// For rows of parallels; the tool keeps it until it is removed.
  QORGeodesicParallelFunction* GetExplicitFunctionForAutoParallel(QORSoftwareConfiguration*, QORGeoFactory*,
                                                                  QORParallelConnectTool*, const QORRawColldouble&);
  void RemoveExpliFunc() { _function.reset(); }

  /// Inner corners of a parallel become round: 1 on arcs, 2 with even curvature. They keep as near to the corner as the
  /// deviation says; preset: ten resolutions.
  void SetSmoothing(int iSmoothing) { _smoothing = iSmoothing; }
  int GetSmoothing() const { return _smoothing; }
  void SetDeviation(double iDeviation) { _deviation = iDeviation; }
  double GetDeviation() const { return _deviation; }

 private:
  int _smoothing = 0;
  double _deviation = -1;
  Type _type;
  short _side;
  QORLaw* _law;
  int _autoParallels = 0;
  std::unique_ptr<QORGeodesicParallelFunction> _function;
};
using QORTopDistanceTool = QORDistanceTool;

/// A distance tool that several share: whoever keeps it takes a reference, and the last one to release it deletes it.
class QORExport QORIVUXDistanceTool : public QORPolyRefCounted {
 public:
  virtual QORDistanceTool* GetDistanceTool() = 0;  // lasts as long as this
};

QORExport QORDistanceTool* QORCreateTopEuclidianDistanceTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             short iSide, QORLaw* iLaw);
QORExport QORDistanceTool* QORCreateTopGeodesicDistanceTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                            short iSide, QORLaw* iLaw);

/// One to share that answers for its tool.
class QORExport QORIPGMTopDistanceTool : public QORIVUXDistanceTool {
 public:
  bool IsConstantLaw() { return GetDistanceTool()->IsConstantLaw(); }
  bool IsVariableLaw() { return GetDistanceTool()->IsVariableLaw(); }
  void SetDeviation(double iDeviation) { GetDistanceTool()->SetDeviation(iDeviation); }
  void SetSmoothing(int iSmoothing) { GetDistanceTool()->SetSmoothing(iSmoothing); }
};
// The caller has the first reference.
QORExport QORIPGMTopDistanceTool* QORPGMCreateTopEuclidianDistanceTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                       short iSide, QORLaw* iLaw);
QORExport QORIPGMTopDistanceTool* QORPGMCreateTopGeodesicDistanceTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                      short iSide, QORLaw* iLaw);

/// A distance tool with the support on which it measures.
class QORExport QORExtrapolParallelTool : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORExtrapolParallelTool);

 public:
  QORExtrapolParallelTool(QORGeoFactory* iFactory, const QORTopData& iData, QORDistanceTool* iDistance,
                          QORBody* iSupport, int iExtend, QORIVUXDistanceTool* iShared = nullptr)
      : _factory(iFactory),
        _data(iData),
        _distance(iDistance),
        _shared(iShared),
        _support(iSupport),
        _extends(iExtend == 1) {}
  QORGeoFactory* GetFactory() const { return _factory; }
  const QORTopData& GetTopData() const { return _data; }
  QORDistanceTool* GetDistanceTool() const { return _distance; }
  QORBody* GetSupport() const { return _support; }
  bool Extends() const { return _extends; }

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORDistanceTool* _distance;
  QORVar<QORIVUXDistanceTool> _shared;  // keeps the tool, null when that is the caller's
  QORBody* _support;
  bool _extends;
};
/// 1: the parallel may leave the support, whose border faces go on.
QORExport QORExtrapolParallelTool* CreateExtrapolParallelTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                              QORDistanceTool* iDistance, QORBody* iSupport,
                                                              int iExtend);
/// The same, with a reference to a shared tool.
QORExport QORExtrapolParallelTool* QORVUXCreateExtrapolParallelTool(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                    QORIVUXDistanceTool* iDistance, QORBody* iSupport,
                                                                    int iExtend);

/// The wire on a support at a distance from a guide, over all faces, run like the guide; round its outer corners on
/// arcs. No result when the distance leaves a support that is not extended, unless it may end there.
class QORExport QORTopParallel : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopParallel);

 public:
  QORTopParallel(QORExtrapolParallelTool* iTool, QORBody* iGuide);
  void SetEndsAtBorders(bool iOn) { _endsAtBorders = iOn; }  // each part between borders is a domain then
  // Stated only: parallels have no needless corners, and lie on the support to much less.
  void SetPolylineSimplification(short iOn) { _simplified = iOn; }
  bool IsPolylineSimplified() const { return _simplified; }
  void SetLayDownTolerance(double iTolerance) { _layDownTolerance = iTolerance; }
  double GetLayDownTolerance() const { return _layDownTolerance; }
  int RunOperator() override;

 private:
  QORExtrapolParallelTool* _tool;
  QORBody* _guide;
  bool _simplified = true, _endsAtBorders = false;
  double _layDownTolerance = .1;  // 100 resolutions
};
QORExport QORTopParallel* QORCreateTopParallel(QORExtrapolParallelTool* iTool, QORBody* iGuide);

// Other names of the same operator: all parallels are as smooth as their guide lets them be.
using QORIPGMTopParallel = QORTopParallel;
using QORIPGMTopParallelFreeze = QORTopParallel;
QORExport QORIPGMTopParallel* QORPGMCreateTopParallelMostContinuous(QORExtrapolParallelTool* iTool, QORBody* iGuide);
