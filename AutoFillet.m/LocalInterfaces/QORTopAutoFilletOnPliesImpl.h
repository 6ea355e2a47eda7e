#pragma once
// The run goes over the body again and again. Each time it finds the sharp edges afresh, groups them into ribbons,
// chooses those that can be rounded now without spoiling others, and rounds them. Ribbons that fail are passed over
// until all others are done; then they are tried again beside their changed neighbours, a few at a time.
#include "PliesState.h"
#include "Topology/Operator.h"

class QORRecordFields;
enum class PliesPass;

class QORTopAutoFilletOnPliesImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopAutoFilletOnPliesImpl);

 public:
  QORTopAutoFilletOnPliesImpl(QORGeoFactory* iFactory, const QORTopData& iData, const PliesSettings& iSettings);
  ~QORTopAutoFilletOnPliesImpl() override;

  int Run() override;

  const PliesSettings& GetSettings() const { return _settings; }
  const PliesReport& GetReport() const { return _report; }
  long SetSlopeEdges(const QORListPtrQOREdge& iEdges, const QORFOPRange& iConvex, const QORFOPRange& iConcave);
  long SetVerticesForPatch(const QORListPtrQORVertex& iVertices);
  void SetPreviewOnly(bool iOn) { _settings.previewOnly = iOn; }
  void SetNominalPreferred(bool iOn) { _settings.prefersNominal = iOn; }
  void SetTrace(QORVUXOutput* iOutput) {
    if (iOutput) _trace = iOutput;
  }

  PliesSharpEdges FindEdgesToFillet();
  QORListPtrQORVertex FindVerticesForPatch();  // none after the run

  void Describe(QORRecordFields& ioFields);
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;

 private:
  struct Loop;  // what the iterations of a run share
  PliesPlace Place();
  void CheckCells();
  bool RunRibbonIteration(PliesPass iPass, Loop& ioLoop, PliesState& ioState);
  QORBody* Preview(PliesState iState);
  QORBody* PreviewFailingEdges(PliesState iState);
  void AddEndOfRunWarnings(const PliesState& iState);

  PliesSettings _settings;
  QORVUXOutput* _trace = nullptr;  // null: as the variable AutoFilletOnPlies says
  bool _hasRun = false;
  PliesReport _report;
};
