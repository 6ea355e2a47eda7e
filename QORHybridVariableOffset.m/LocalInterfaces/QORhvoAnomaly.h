#pragma once
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoAlgoElt.h"
#include "Topology/AnyCells.h"

class QORVUXDiagnosis;

/// A problem found on the way. It is kept until the end of its phase: then fatal ones become the error of the run, the
/// others its warnings.
class QORhvoAnomaly : public QORhvoAlgoElt {
 public:
  int GetType() const { return _type; }
  bool IsFatal() const { return _isFatal; }
  const char* GetMessageKey() const { return _key; }
  const QORAnyCells& GetCells() const { return _cells; }
  void SetSurroundings(const QORAnyCells& iCells) { _surroundings = iCells; }
  QORBody* CreateHighlightBody() const;      // a new one, null without cells
  QORVUXDiagnosis* CreateDiagnosis() const;  // the caller's
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 protected:
  enum Weight { Fatal, Warning };
  QORhvoAnomaly(QORhvoContext* iContext, int iType, Weight iWeight, const char* iKey, const QORAnyCells& iCells);

 private:
  const int _type;
  const bool _isFatal;
  const char* const _key;
  QORAnyCells _cells, _surroundings;
};

#define QORhvoDeclareAnomaly(Class, Type, Weight, Key)                                                                \
  class Class : public QORhvoAnomaly {                                                                                \
   public:                                                                                                            \
    Class(QORhvoContext* iContext, const QORAnyCells& iCells) : QORhvoAnomaly(iContext, Type, Weight, Key, iCells) {} \
  }
QORhvoDeclareAnomaly(QORhvoAnomalyNoConstraintOnVariableShell, 1, Fatal, QORhvoNoConstraint);
QORhvoDeclareAnomaly(QORhvoAnomalyNotLieOnBoundary, 2, Fatal, QORhvoNotOnBoundary);
QORhvoDeclareAnomaly(QORhvoAnomalyTearing, 3, Fatal, QORhvoTearing);
QORhvoDeclareAnomaly(QORhvoAnomalyNoValueOnVariableWire, 4, Fatal, QORhvoUnderDefined);
QORhvoDeclareAnomaly(QORhvoAnomalyNotUsedVertex, 8, Fatal, QORhvoVertexNotUsed);
QORhvoDeclareAnomaly(QORhvoAnomalySplittingWireVertex, 9, Warning, QORhvoSplittingVertex);
QORhvoDeclareAnomaly(QORhvoAnomalyImplicitVertex, 10, Warning, QORhvoImplicitVertex);
QORhvoDeclareAnomaly(QORhvoAnomalyRedundantVertex, 10, Warning, QORhvoRedundantVertex);
QORhvoDeclareAnomaly(QORhvoAnomalyWarningCracks, 11, Warning, QORhvoCracks);
QORhvoDeclareAnomaly(QORhvoAnomalyWarningEdgeGap, 12, Warning, QORhvoEdgesWithGap);
QORhvoDeclareAnomaly(QORhvoAnomalyWarningSharpEdge, 13, Warning, QORhvoSharpEdges);
QORhvoDeclareAnomaly(QORhvoAnomalyWarningInternalLoopInVar, 14, Warning, QORhvoInternalLoop);

/// Edges over which a zone could not be prolonged.
class QORhvoAnomalyWarningExtrapolation : public QORhvoAnomaly {
 public:
  QORhvoAnomalyWarningExtrapolation(QORhvoContext* iContext, const QORhvoSmoothZone* iZone,
                                    const QORListPtrQOREdge& iEdges)
      : QORhvoAnomaly(iContext, 6, Warning, QORhvoExtrapolationFails, iEdges), zone(iZone) {}
  bool ContainsTrickyEdge(QOREdge* iEdge) const;  // or one at its place
  const QORhvoSmoothZone* const zone;
};

/// A zone that its neighbour could not cut, with the places that the cut named.
class QORhvoAnomalyWarningSplit : public QORhvoAnomaly {
 public:
  QORhvoAnomalyWarningSplit(QORhvoContext* iContext, const QORError& iError, QORBody* iZoneResult);
};
