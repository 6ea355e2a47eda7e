#pragma once
// The run goes over the body again and again. Each time it finds the sharp edges afresh, groups them into ribbons,
// chooses those that can be rounded now without spoiling others, and rounds them. Ribbons that fail are passed over
// until all others are done; then they are tried again beside their changed neighbours, a few at a time.
#include <memory>
#include <string>
#include <vector>

#include "QORFOPRibbon.h"
#include "Topology/Operator.h"

class QORDynAdvancedFillet;
class QORkyvProgressBarManager;

/// The middle radius is the nominal one.
struct QORFOPRange {
  double smallest = 0, largest = 0;
  double Middle() const { return (smallest + largest) / 2; }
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
  bool adapts = true;              // a smaller radius is taken where the nominal one does not fit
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
  /// A vertex that waits for its patch.
  struct Patch {
    QORVertex *given, *now;  // of the input and of the current body
  };
  struct Work;  // the bodies and the journal of the run
  enum Pass { Together, ByRules };

  // The run.
  void CheckRadii() const;
  void PropagateKeepFaces();
  void PropagateSlopeEdges();
  void RunPass(Pass iPass, Work& ioWork);
  bool RunRibbonIteration(Pass iPass, Work& ioWork, int& oOpen);
  void RunPreview(Work& ioWork);
  void ShowProgress(int iRibbons);
  void TransferCellsToNewBody(QORBody* iNew, QORVUXJournalList& iJournal);
  void Finish(Work& ioWork);

  // Sharp edges and ribbons.
  void AnalyseSharpEdges(QORBody* iBody, SharpEdges& oEdges) const;
  const SharpEdges& SharpEdgesOf(Work& ioWork) const;
  void BuildRibbons(QORBody* iBody, QORListPtrQOREdge& ioEdges, QORFOPNet& ioNet);
  void FindSpecialVertices(const QORFOPNet& iNet, QORListPtrQORVertex& ioVertices) const;
  void SelectRibbonsToFillet(const QORFOPNet& iNet, Pass iPass, QORFOPChoice& oChoice);

  // The attempt.
  bool FilletRibbons(const QORFOPChoice& iChoice, Work& ioWork);
  QORBody* RunFillet(const QORFOPChoice& iChoice, QORBody* iBody, QORVUXJournalList* ioJournal);  // null: nothing done
  const QORFOPRange& RangeOf(const QORFOPRibbon& iRibbon) const;
  void OfferPatches(const QORFOPNet& iNet);
  void AddPatches(const QORFOPChoice& iChoice, class RibbonConverter& ioConverter, QORDynAdvancedFillet& ioFillet);
  void EndPatches(const QORFOPChoice& iChoice, QORBody* iResult);
  void CheckResult(QORBody* iOld, QORBody* iNew) const;
  void ReadReasons(const QORTopOpInError& iError);
  void SetAside(const QORListPtrQOREdge& iEdges, const char* iReason);
  int CountSetAside() const;

  // The report.
  void RecordEdgesToFillet(const QORListPtrQORFOPRibbon& iRibbons);
  void Diagnose(const char* iKey, const QORListPtrQOREdge& iEdges, QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void ExplainSharpEdges(const QORListPtrQOREdge& iEdges, QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void AppendWarningOnEdges(const char* iKey, const QORListPtrQOREdge& iEdges);
  void AppendWarnings(const QORListPtrQORVUXDiagnosis& iDiagnoses);
  [[noreturn]] void RaiseNoGeometry() const;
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
  std::vector<Patch> _openPatches;
  int _selections = 0, _ribbonsAtStart = 0, _progressKey = 0;
  std::unique_ptr<QORkyvProgressBarManager> _progress;
  std::string _lastError;  // for the trace

  // What came out.
  QORListPtrQORBody _wires;
  QORRawCollint _attempts;
  QORListPtrQORFace _nominal, _otherRadius, _noFillet;
  QORRawColldouble _otherRadii;
  QORListPtrQORVertex _failedPatchVertices;
  int _remaining = 0;
};
