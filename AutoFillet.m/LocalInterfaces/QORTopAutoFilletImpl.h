#pragma once
#include <vector>

#include "QORAutoFilletParting.h"
#include "QORTopAutoFillet.h"

/// What a caller asks for.
struct AutoFilletOptions {
  double convexRadius = 0, concaveRadius = 0;
  QORListValQORAutoFilletRadiusData radii;  // of single edges
  QORListPtrQORFace keepFaces, removeFaces, onlyFaces;
  /// Beside faces that are kept, fillets may find room that there is none of elsewhere.
  bool MayRunPast() const { return keepFaces.Size() + onlyFaces.Size() > 0; }
  bool checksCurvature = false, refusesCurvature = false;
  double curvatureRadius = 0, fatalCurvatureRadius = 0;
  double GetFatalRadius() const;  // fillets that bend tighter are given up; 0: none
  bool preview = false, firstGeneration = false;
  bool blendsLinearZones = false, fitsTrimRibbon = false, enhancesHardZones = false, sewsOneByOne = false;
  // Of the test harness.
  bool attachesCheckData = false, forcesParanoidMode = false, neverForcesParanoidMode = false, firstThrows = false;
  std::vector<std::shared_ptr<QORAutoFilletParting>> partings;
};

/// What every automatic fillet has: what it was asked for, what it found besides the body, and its record.
class QORExport QORTopAutoFilletImpl : public QORExtTopOperator {
 public:
  QORTopAutoFilletImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  ~QORTopAutoFilletImpl() override;

  /// For a factory function: with the options of another one, if any, and these radii.
  template <class Implementation>
  static Implementation* Create(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, double iConvexRadius,
                                double iConcaveRadius, const QORTopAutoFilletImpl* iOptions = nullptr) {
    auto* const made = new Implementation(QORVUXCheck(iFactory), iData, iBody);
    if (iOptions) made->options = iOptions->options;
    made->options.convexRadius = iConvexRadius;
    made->options.concaveRadius = iConcaveRadius;
    return made;
  }

  AutoFilletOptions options;
  QORListPtrQORAutoBaseScan previewScans;  // owned
  QORListPtrQORFace missingSlivers;        // or cracks, that fillets swallow

  QORBody* GetInputBody() const { return _body; }
  QORAutoFilletScan* TakeScan(QORAutoBaseScan::ScanType iType);  // the last one, from now on the caller's; or null

  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  int CheckOutput(QORVUXOutput& ioOut) override;
  void AddDeclarativeManifoldAgents(QORCellManifoldsManager* ioManager) override;

  // Whether a replayed run did what the recorded one did.
  bool ValidateSharpEdgesCount(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);
  virtual bool ValidateCheckData(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut);

 protected:
  /// Forgets what the run before has found, and refuses what no run can work on.
  void StartRun();
  /// A radius that would not even show, or has no end, is refused.
  void CheckTooSmallInputRadius() const;
  /// Warns of fillets with one of the two radii: a new one beside them may look like a mistake.
  void CheckExistingSameRadiusFillets();
  /// The assistant for this fillet, with the same options.
  std::unique_ptr<class QORTopFilletAssistant> CreateFilletAssistantOperator() const;
  bool FitsNowhere(const std::vector<struct SharpEdge>& iEdges, const class BallRoom& iRoom) const;

  QORBody* _body;
};
