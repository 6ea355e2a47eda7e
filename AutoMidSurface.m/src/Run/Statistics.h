#pragma once
#include "AutoMidSurface/Element.h"
#include "QORAutoMidSurfaceRunCounts.h"

class QORVUXStream;

/// How well a run went. What is not known is -1.
class QORExport QORkyvAutoMidSurfaceStatistics {
 public:
  explicit QORkyvAutoMidSurfaceStatistics(QORkyvAutoMidSurfaceContext* iContext) : _Context(iContext) {}
  /// What a test expects.
  QORkyvAutoMidSurfaceStatistics(QORkyvAutoMidSurfaceContext* iContext, double iSuccessRate, int iNbAttributes,
                                 int iNbTrickyEdges, int iNbTrickyBoundaries,
                                 const QORAutoMidSurfaceRunCounts& iCounts);
  /// Of the run that the context serves, after it; the caller's.
  static QORkyvAutoMidSurfaceStatistics* Compute(QORkyvAutoMidSurfaceContext* iContext);
  void Reset();

  void Dump(QORVUXOutput& ioOut, const QORkyvAutoMidSurfaceStatistics* iExpected, bool iIsExpected) const;
  void DumpReference(QORVUXOutput& ioOut) const;  // as lines of a test script
  void Write(QORVUXStream& ioStream, short iVersion) const;
  void Read(QORVUXStream& ioStream, short iVersion);

  QORAutoMidSurfaceRunCounts _RunCounts;
  double _SuccessRate = -1;  // share of the walls and junctions that reached the result, by area
  int _NbAttributes = -1;    // faces of the result with a thickness
  int _NbTrickyEdges = -1, _NbTrickyBoundaries = -1;

 private:
  void CountElements();
  void CountAttributes();
  void ComputeSuccessRate();
  double ComputePenalty() const;  // of open edges, as an area
  void CountOpenEdges();
  void DumpCount(QORVUXOutput& ioOut, QORAutoMidSurfaceRunCounts::Category iWhich,
                 const QORkyvAutoMidSurfaceStatistics* iExpected) const;
  QORkyvAutoMidSurfaceContext* _Context;
};
