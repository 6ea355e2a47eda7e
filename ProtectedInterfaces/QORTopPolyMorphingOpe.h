#pragma once
#include "Persistence/PersistentOperator.h"
#include "QORMultipleSkinOffsetMessages.h"
#include "QORPolyMorphingRecords.h"
#include "Topology/RecordFields.h"

class QORMultiLayerTransitionZone;
class QORTopPolyMorphingContextFastRun;
class QORTopPolyMorphingImpl;

/// A skin deformed face by face, each by where some of its points go, and joined again. Some forty points along each
/// edge make neighbours meet; what lies between keeps its shape, or its height over the skin, as the edges do.
///
///   std::unique_ptr<QORTopPolyMorphingOpe> morph(QORCreateTopPolyMorphingOpe(factory, data, skin));
///   morph->AppendDeform(faces, sources, targets);
///   morph->AppendFreeDeform(others);  // stay as they are
///   morph->Run();
///
/// With the environment variable TVD2_MLOUTPUT_MULTI_CORE at 1 or more it runs in a worker process: the same comes out,
/// and a crash there costs this run only.
///
/// The result holds the faces that were told. Messages: QORMultipleSkinOffsetMessages.h.
class QORExport QORTopPolyMorphingOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORTopPolyMorphingOpe);
  QORDeclareRecord();

 public:
  QORTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORTopPolyMorphingImpl* iImplementation);

  /// Telling the same faces again replaces their points. As many targets as sources, all in the model, else it
  /// raises. E_FAIL without a face, and for one that was told with others.
  long AppendDeform(const QORListPtrQORFace& iFaces, const QORListValQORMathPoint& iSources,
                    const QORListValQORMathPoint& iTargets);
  long AppendFreeDeform(const QORListPtrQORFace& iFaces);
  // Instead: faces that follow samples of their edges. All are copied.
  long AppendInputFaces(const std::vector<const QORPMInputFace*>& iFaces);
  long AppendInputEdges(const std::vector<const QORPMInputEdge*>& iEdges);
  /// Copied. Faces that follow their edges are cut along the borders of vertical zones, when the pilot's
  /// POLYMORPH_DIVIDEFACES is on: so they may be flat on one side and run down on the other.
  long AppendTransitionZones(const std::vector<const QORMultiLayerTransitionZone*>& iZones);

  void SetAllowPartialResult(unsigned char iOn);  // a face that fails is left out, with a warning
  void SetLayerName(const QORUnicodeString& iName);
  void SetLayerThickness(const double& iThickness);
  /// Leaves a body for each crack of the result, named "ForQWT_" and the layer, from which the quality document of the
  /// layers counts them. Tests of the harness always do.
  void SetCheckForReplay(unsigned char iOn);
  /// An earlier run: when it has a result, that is taken.
  QORTopPolyMorphingContextFastRun* GetPolyMorphingContextForFastRun(unsigned char iCreate);

  void Dump(QORVUXOutput& ioOut) override;
  /// Its own block of a record, for a worker process, which gets the skin another way.
  void ReadInput(QORVUXStream& ioStream, short iLevel = 1, short iVersion = 1);
  /// What it was told, for the record of an earlier run.
  void WriteContextData(QORVUXStream& ioStream);
  int CheckOutput(QORVUXOutput& ioOut) override;  // of a replay: also tells how good the result is

  // Accepted, without effect.
  void SetOperatorStepNumber(int, int) {}

 private:
  QORTopPolyMorphingImpl* _implementation;
};

QORExport QORTopPolyMorphingOpe* QORCreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iSkin);
QORExport QORTopPolyMorphingOpe* QORCreateTopPolyMorphingOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORPersistentCellInfra& iInfra, QORPersistentBody* iSkin);

/// What an earlier run has left.
class QORExport QORTopPolyMorphingContextFastRunExt : public QORContextForFastRunExt {
 public:
  const char* GetType() override { return "PolyMorphingContextFastRun"; }
  void WriteOperatorData(QORMathStream& ioStream) override;
  /// The run that the operator's result comes from becomes an earlier one.
  void TransferResultAttribute() override {
    if (HasOperator()) TransferFastRunAttribute(GetInterface()->GetOperator()->GetResult());
  }
};
class QORExport QORTopPolyMorphingContextFastRun : public QORContextForFastRun {
 public:
  explicit QORTopPolyMorphingContextFastRun(QORPersistentOperator* iOperator)
      : QORContextForFastRun(new QORTopPolyMorphingContextFastRunExt) {
    SetOperator(iOperator);
  }
};

/// A vertex of a layer and where it goes, for callers that tell corners one by one.
class QORExport QORMloCornerVertex : public QORBaseUnknown {
 public:
  QORMloCornerVertex(QORVertex* iVertex, const QORMathVector& iVector) : _vertex(iVertex), _vector(iVector) {}
  QORVertex* GetVertex(QORListPtrQORFace* ioFaces = 0, QORListPtrQOREdge* ioEdges = 0) const;
  void GetDeformVector(QORMathVector& oVector) const { oVector = _vector; }
  void SetDeformVector(const QORMathVector& iVector) { _vector = iVector; }

 private:
  QORVertex* _vertex;
  QORListPtrQORFace _faces;
  QORListPtrQOREdge _edges;
  QORMathVector _vector;
};
using QORIPGMMloCornerVertex = QORMloCornerVertex;
QORExport QORMloCornerVertex* QORCreateMloCornerVertex(QORVertex* iVertex, const QORMathVector& iVector);
