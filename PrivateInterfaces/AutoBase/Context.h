#pragma once
// What belongs to one run of an automatic operator.
//
//   QORAUTOOPDEBUG::Init();
//   QORAutoBaseOracle oracle(configuration, tolerance, &threadContext, &names);
//   oracle.SetCheckData(new QORQWTAutoBaseCheckData);
#include "AutoBase/CheckData.h"
#include "AutoBase/Objects.h"

/// The oracle of a run, which also counts what happens in it.
class QORExport QORAutoBaseOracle : public QORTopOracle {
  QORVUXDeclareMetaClass(QORAutoBaseOracle);

 public:
  using QORTopOracle::QORTopOracle;
  ~QORAutoBaseOracle() override;
  void SetCheckData(QORQWTAutoBaseCheckData* iData);  // keeps a reference; null for none
  QORQWTAutoBaseCheckData* ReadCheckData() override { return _checkData; }
  void OnProgress(int iState) override;

 private:
  QORQWTAutoBaseCheckData* _checkData = nullptr;
};

/// What the constructors of zones work with. It refuses bodies that curve too tightly, and remembers those that nearly
/// do.
class QORExport QORAutoOpConstructionContext : public QORAutoBaseConstructionContext {
  QORVUXDeclareMetaClass(QORAutoOpConstructionContext);

 public:
  using QORAutoBaseConstructionContext::QORAutoBaseConstructionContext;
  QORAutoOpConstructionContext* GetAsAutoOpConstructionContext() override { return this; }
  /// Where built zones go at once; null when several threads build, and the operation merges the zones afterwards.
  virtual QORPersistentBody* ReadConstructionBody() const { return _constructionBody; }
  void SetConstructionBody(QORPersistentBody* iBody) { _constructionBody = iBody; }

  // Without a radius there is no such check.
  void SetCurvatureCheckFailureRadius(double iRadius) { _failureRadius = iRadius; }
  void SetCurvatureCheckWarningRadius(double iRadius) { _warningRadius = iRadius; }
  /// False: its smallest radius is not above the failure radius.
  bool ValidateBody(QORPersistentBody* iBody, const char* iLabel);
  /// One warning at all faces below the warning radius that the result shows.
  void GenerateWarnings(QORPersistentBody* iResult);
  void TakeOverRecords(const QORAutoOpConstructionContext& iOther);  // of a context of another thread
  bool CheckBodyCurvature(QORBody* iBody, double iRadius);           // whether it bends nowhere as tightly as this

 private:
  double _failureRadius = -1, _warningRadius = -1;
  QORListPtrQORPersistentCell _warningCells;
  QORPersistentBody* _constructionBody = nullptr;
};

/// Smallest and largest curvature of a skin of one shell, on a mesh of it; positive where it curves towards its
/// oriented normal.
class QORExport QOREvalBodyExtremeCurvature {
 public:
  QOREvalBodyExtremeCurvature(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                              double iStep)
      : _body(iBody), _factory(iFactory), _configuration(iConfiguration), _step(iStep) {}
  virtual ~QOREvalBodyExtremeCurvature() = default;
  int Run();                                          // 1 when it was computed
  bool GetMinCurvatureRadius(double& oRadius) const;  // of either sign; very large for a flat body

 private:
  QORBody* _body;
  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  double _step, _min = 0, _max = 0;
  bool _computed = false;
};
