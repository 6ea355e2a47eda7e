#pragma once
// One group of edges where a layer ends, and the steps by which its zone is found: the outline in which the layer runs
// down. How high it lies there tells Heights::At (Layers/Laminate.h).
#include <memory>
#include <vector>

#include "Layers/Steps.h"
#include "MultiLayer/TransitionZone.h"

class QORRecordFields;

class QORMultiLayerTransitionZoneData {
 public:
  enum InputValueType { Undefined = 0, Offset = 1, Part = 2, StepHeight = 3 };
  virtual ~QORMultiLayerTransitionZoneData() = default;

  QORListPtrQORFace inputFaces;  // along the edges, on the side of the zone
  QORListPtrQOREdge inputEdges;
  QORRawColldouble offsetValues, adaptedOffsetValues;  // one for each edge; the first one counts
  double stepHeight = 0;
  InputValueType inputValueType = Undefined;
  QORMLTransitionZoneType trZoneType = QORMLUndefinedZone;

  virtual double GetOffsetValue() const { return offsetValues.Size() ? offsetValues[1] : 0; }
  void Describe(QORRecordFields& ioFields);
  void DumpObj(QORVUXOutput& ioOut) const;

  // Steps. E_FAIL: there is nothing to go on with.
  long CheckInput() const;
  /// The faces that go on smoothly from the input faces, as far as the edges.
  long ComputeSmoothArea(QORBody* iLayer, double iTolerance);
  /// One wire for each shell of the smooth area.
  long ComputeMovingWires();
  long AdaptOffsetValue();  // E_FAIL: the smooth area ends within the zone
  /// Its border is a line of the layer; else it ends at a crease, or rises too slowly for it to matter.
  bool HasBorder() const;
  virtual long ComputeParallelWires();
  struct Missing {  // points that have no place or nothing opposite
    int limitPoints = 0, insideVertices = 0, additionalPoints = 0;
  };
  /// Null, or the message that tells which of its points are missing.
  const char* FillTransitionZone(QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const;

  // For who looks how zones are made: bodies in the factory, while the steps know their results.
  void NameDebugBodies() const;
  void ShowInputCoverage() const;  // how far the length reaches from the middle of each edge

  /// What the steps made goes, but for the parallel wires.
  void Clean();

 protected:
  // What data of older levels does otherwise.
  virtual bool StopsAtEnds() const { return true; }
  virtual bool StopsAtConceptFillets() const { return true; }
  virtual bool HasWireForEachShell() const { return true; }
  virtual bool ShortensZones() const { return true; }     // that are too long, where that is asked for
  virtual bool HasRoundEnds() const { return true; }      // its border goes on round the ends of the edges
  virtual bool DropsRoundLines() const { return false; }  // those that run round an end alone

 private:
  struct MovingWire {
    QORListPtrQOREdge edges;
    QORListPtrQORFace faces;  // of the shell that holds them
  };
  QORTrZoneTarget ProjectOnMovingWire(const QORMathPoint& iPoint, const MovingWire& iWire) const;
  bool RunsRoundAnEnd(QORBody* iLine, const MovingWire& iWire) const;
  // False: one has no place, or (of vertices) there are some, but none of them in the zone.
  bool ComputeInsideVertices(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const;
  bool ComputeLimitPoints(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const;
  void RemovePointsOfDetachedFaces(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone) const;
  QORCrvParam BisectLimitPointOnEdge(QOREdge* iEdge, double iNear, double iFar) const;
  bool ComputeLimitPointOnEdge(QOREdge* iEdge, double iNear, double iFar, QORMultiLayerTransitionZone& ioZone) const;
  struct Joining {
    QOREdge *edge, *targets[2];
  };
  std::vector<Joining> FindJoiningEdges(const QORMultiLayerTransitionZone& iZone) const;
  void ComputeAdditionalPoints(QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const;
  bool ComputeAdditionalPoint(const MovingWire& iWire, QOREdge* iEdge, QORVertex* iCorner,
                              QORMultiLayerTransitionZone& ioZone) const;
  double DistanceAt(QOREdge* iEdge, double iParam) const;

  QORBody* _layer = nullptr;
  double _tolerance = 0;
  std::unique_ptr<layers::Scratch> _scratch;
  QORBody* _smoothArea = nullptr;
  std::unique_ptr<QORSkinMesh> _mesh;
  std::unique_ptr<QORSkinReach> _reach;  // from the input edges
  std::vector<MovingWire> _movingWires;
  QORListPtrQORBody _parallelWires;
  QORListPtrQORFace _conceptFilletFaces;
};
