#pragma once
#include <map>

#include "MultiLayer/TransitionZone.h"
#include "QORMorphingArea.h"
#include "QORPolyMorphingRecords.h"
#include "Topology/CellTables.h"

/// Where the edges of a skin go, for those who deform it face by face. A face that was cut gets samples for its new
/// edges, too, so that its pieces meet.
class QORMorphingSamples {
 public:
  explicit QORMorphingSamples(const std::vector<QORPMInputEdge>& iEdges);  // of one edge, all join
  const QORPMEdge* Find(const QOREdge* iEdge) const;
  /// For the edges of these pieces of a face that have none yet.
  void AddDividedEdges(QORFace* iWhole, const QORListPtrQORFace& iPieces);

  /// The points of an area, each place once: where two edges tell of one corner, the first one counts.
  void GetCouples(const QORListPtrQORCell& iFaces, QORListValQORMathPoint& ioSources,
                  QORListValQORMathPoint& ioTargets) const;

  // Edges that bend as wholes. Their smoothed images keep the tangents that the samples have at corners where the skin
  // goes on smoothly in one face and turns in another.
  void PrepareMarshEdges(const QORListPtrQORFace& iFaces);
  QORBody* GetSmoothedWire(const QOREdge* iEdge) const;  // null: it has none
  bool TouchesMarshVertex(const QOREdge* iEdge) const;
  const QORListPtrQORVertex& GetMarshVertices() const { return _marshVertices; }

 private:
  void AddCouplesOfLoop(QORFace* iFace, int iLoop, QORListValQORMathPoint& ioSources,
                        QORListValQORMathPoint& ioTargets) const;
  std::map<QORVertex*, QORMathVector> FindWays(QORFace* iWhole, const QORListPtrQOREdge& iEdges) const;
  void BuildSmoothedWire(const QORPMEdge& iSamples);

  std::map<const QOREdge*, QORPMEdge> _edges;  // to look up only: the order is that of addresses
  std::map<const QOREdge*, QORBody*> _wires;
  QORListPtrQORVertex _marshVertices;
};
