#pragma once
// The run goes over the body again and again. Each time it finds the sharp edges afresh, groups them into ribbons,
// chooses those that can be rounded now without spoiling others, and rounds them. Ribbons that fail are passed over
// until all others are done; then they are tried again beside their changed neighbours.
#include <memory>
#include <string>
#include <vector>

#include "QORFOPRibbon.h"
#include "Topology/Operator.h"

class QORDynAdvancedFillet;
class QORkyvProgressBarManager;

/// From the smallest to the largest radius, in five steps.
struct QORFOPRange {
  double smallest = 0, largest = 0;
  enum Step { Smallest = 0, Quarter = 1, Middle = 2, ThreeQuarters = 3, Largest = 4 };
  double At(int iStep) const { return smallest + (largest - smallest) * iStep / 4; }
};

/// Ribbons and vertices of one body; they go with it.
struct QORFOPNet {
  QORListPtrQORFOPRibbon ribbons;
  QORListPtrQORFOPVertex vertices;
  QORFOPNet() = default;
  QORFOPNet(const QORFOPNet&) = delete;
  ~QORFOPNet() {
    for (QORFOPRibbon* ribbon : ribbons) delete ribbon;
    for (QORFOPVertex* vertex : vertices) delete vertex;
  }
};

/// What is rounded next, and how.
struct QORFOPChoice {
  QORListPtrQORFOPRibbon ribbons;
  int step = QORFOPRange::Middle;
  bool adapts = true;              // a smaller radius is taken where this one does not fit
  QORListPtrQORFOPVertex patches;  // where they stop early
  std::string rule;                // that chose them
};

class QORTopAutoFilletOnPliesImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopAutoFilletOnPliesImpl);

 public:
  QORTopAutoFilletOnPliesImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                              const QORFOPRange& iConvex, const QORFOPRange& iConcave,
                              const QORListPtrQORFace& iKeepFaces);
  ~QORTopAutoFilletOnPliesImpl() override;

  int Run() override;

  // What the public operator passes on.
  long SetSlopeEdges(const QORListPtrQOREdge& iEdges, const QORFOPRange& iConvex, const QORFOPRange& iConcave);
  long SetVerticesForPatch(const QORListPtrQORVertex& iVertices);
  void SetPreviewOnly(bool iOn) { _previewOnly = iOn; }
  void SetNominalPreferred(bool iOn) { _nominalPreferred = iOn; }
  void SetTrace(QORVUXOutput* iOutput);
  void GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave);
  void GetAllComplexVertices(QORListPtrQORVertex& ioVertices);
  void GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                            QORListPtrQORFace& ioNoFillet, QORRawColldouble* ioRadii) const;
  void GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices) const { ioVertices.Append(_failedPatchVertices); }
  void GetWireBodies(QORListPtrQORBody& ioBodies, QORRawCollint& ioResults) const;
  int GetRemainingSharpEdgesCount() const { return _remaining; }

  // Recording.
  const QORString* GetOperatorId() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(QORVUXStream& ioStream) override;
  void Dump(QORVUXOutput& ioOut) override;

 private:
  friend class RibbonSelection;
  struct SharpEdges {
    QORListPtrQOREdge all, convex, concave, nonManifold;
  };
  /// An edge that could not be rounded. While it is set aside no rule chooses it.
  struct Failure {
    QOREdge* edge;  // of the current body
    std::string reason;
    bool isSetAside;
  };
  struct Work;  // the bodies and the journal of the run

  // The run.
  void CheckRadii() const;
  void PropagateKeepFaces();
  void PropagateSlopeEdges();
  void RunPass(int iPass, Work& ioWork);
  bool RunRibbonIteration(int iPass, Work& ioWork, int& oProgress);
  void RunPreview(Work& ioWork);
  void OfferPatches(const QORFOPNet& iNet);
  void ShowProgress(int iRibbons);
  void TransferCellsToNewBody(QORBody* iNew, QORVUXJournalList& iJournal, QORListPtrQOREdge& ioNeighbours);
  void Finish(Work& ioWork);

  // Sharp edges and ribbons.
  void AnalyseSharpEdges(QORBody* iBody, SharpEdges& oEdges) const;
  void BuildRibbons(QORBody* iBody, QORListPtrQOREdge& ioEdges, QORFOPNet& ioNet);
  void FindSpecialVertices(const QORFOPNet& iNet, QORListPtrQORVertex& ioVertices) const;
  void SelectRibbonsToFillet(const QORFOPNet& iNet, QORFOPChoice& oChoice);

  // The attempt.
  bool FilletRibbons(const QORFOPNet& iNet, const QORFOPChoice& iChoice, Work& ioWork);
  QORBody* RunFillet(const QORFOPChoice& iChoice, QORBody* iBody, QORVUXJournalList* ioJournal);  // null: nothing done
  const QORFOPRange& RangeOf(const QORFOPRibbon& iRibbon) const;
  int StepOf(const QORFOPRibbon& iRibbon, int iStep) const;
  void AddPatches(const QORFOPChoice& iChoice, class RibbonConverter& ioConverter, QORDynAdvancedFillet& ioFillet);
  void CheckResult(QORBody* iOld, QORBody* iNew) const;
  void ReadReasons(const QORTopOpInError& iError);
  void SetAside(const QORListPtrQOREdge& iEdges, const char* iReason);
  int CountSetAside() const;

  // The report.
  void RecordEdgesToFillet(const QORListPtrQORFOPRibbon& iRibbons);
  void AppendWarningOnEdges(const char* iKey, const QORListPtrQOREdge& iEdges);
  void AddEndOfRunWarnings(const SharpEdges& iEdges);
  void ComputeStatistics(QORBody* iBody, QORVUXJournalList& iJournal);

  double Resolution() const;
  QORSoftwareConfiguration* Configuration() const { return GetTopData().GetSoftwareConfiguration(); }

  // Given.
  QORBody* _input;
  QORFOPRange _convex, _concave, _slopeConvex, _slopeConcave;
  QORListPtrQORFace _keepFaces, _propagatedKeepFaces;
  QORListPtrQOREdge _slopeEdges, _propagatedSlopeEdges;
  QORListPtrQORVertex _patchVertices;
  bool _patchVerticesGiven = false, _previewOnly = false, _nominalPreferred = false;
  QORVUXOutput* _trace;

  // While it runs.
  bool _started = false;
  std::vector<Failure> _failures;
  int _selections = 0, _ribbonsAtStart = 0, _progressKey = 0;
  std::unique_ptr<QORkyvProgressBarManager> _progress;

  // What came out.
  QORListPtrQORBody _wires;
  QORRawCollint _attempts;
  QORListPtrQORFace _nominal, _otherRadius, _noFillet;
  QORRawColldouble _otherRadii;
  QORListPtrQORVertex _failedPatchVertices;
  int _remaining = 0;
};
