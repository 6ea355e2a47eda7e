#pragma once
#include "AutoMidSurface/Element.h"

class QORBody;

/// Arcs of the graph, one of which joins two skins that face each other without bounding the same wall: across the
/// width of a strip, or from the top of a flange to the end of its web. That arc is taken out before anybody looks for
/// places where walls meet.
class QORExport QORAutoMidSurfaceParasitePattern : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasitePattern);

 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Graph = QORAutoMidSurfaceGraph;
  using Arc = QORAutoMidSurfaceArc;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  using Nodes = QORListPtrQORAutoMidSurfaceNode;

  /// S_OK: the arc is out. A failure: which one it is could not be decided, and the graph is as before.
  virtual long RemoveParasite() = 0;
  int GetPatternType() override { return _parasitePatternType; }
  Graph* GetGraph() const { return _graph; }
  long SetListOfArcs(const Arcs& iArcs);  // once, in the order of their cycle
  const Arcs& GetListOfArcs() const { return _listOfArcs; }
  Arcs GetListOfArcs(int iFlag) const;
  Nodes GetListOfNodes() const;
  double ComputeAbsoluteWeight() override;
  void Dump(QORVUXOutput& ioOut) const override;
  QORBody* GetDebugBody() const;  // of all its faces, with its name; the caller's

  /// One pattern for each row of so many arcs. E_FAIL when there is none.
  static long CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs, int iLength, int iType,
                             QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns);

 protected:
  QORAutoMidSurfaceParasitePattern(Context* iContext, Graph* iGraph, int iType, int iLength)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, ParasitePatternChain),
        _patternLength(iLength),
        _graph(iGraph),
        _parasitePatternType(iType) {}
  bool IsLonger(double iOne, double iOther) const;  // by more than the resolution
  template <class Pattern>
  static long CreateAs(Context* iContext, Graph* iGraph, const Arcs& iArcs, int iType, QORGMList<Pattern>& ioPatterns) {
    QORListPtrQORAutoMidSurfaceParasitePattern created;
    const long result = CreatePatterns(iContext, iGraph, iArcs, Pattern::_patternLengthConst, iType, created);
    for (QORAutoMidSurfaceParasitePattern* pattern : created) ioPatterns.Append(static_cast<Pattern*>(pattern));
    return result;
  }

 private:
  const int _patternLength;
  Graph* const _graph;
  const int _parasitePatternType;
  Arcs _listOfArcs;
};

// The static questions of each kind tell whether a cycle of the graph is such a pattern: 0 yes, 1 no.

/// Four skins round a strip: the two that are smaller face each other across its width.
class QORExport QORAutoMidSurfaceParasiteSquarePattern : public QORAutoMidSurfaceParasitePattern {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasiteSquarePattern);

 public:
  QORAutoMidSurfaceParasiteSquarePattern(Context* iContext, Graph* iGraph);
  long RemoveParasite() override;
};

/// The top of a T faces the end of its web.
class QORExport QORAutoMidSurfaceParasiteCrossedTPattern : public QORAutoMidSurfaceParasitePattern {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasiteCrossedTPattern);

 public:
  static constexpr int _patternLengthConst = 5;
  QORAutoMidSurfaceParasiteCrossedTPattern(Context* iContext, Graph* iGraph);
  long RemoveParasite() override;
  static long FindCrossedPairs(const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph, Arcs* ioCrossed = 0);
  static long CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                             QORListPtrQORAutoMidSurfaceParasiteCrossedTPattern& ioPatterns);
};

/// The legs of a stool face each other below its seat.
class QORExport QORAutoMidSurfaceParasiteCrossedStool : public QORAutoMidSurfaceParasitePattern {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasiteCrossedStool);

 public:
  static constexpr int _patternLengthConst = 5;
  QORAutoMidSurfaceParasiteCrossedStool(Context* iContext, Graph* iGraph);
  long RemoveParasite() override;
  static long FindCrossedPairs(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph,
                               Arcs* ioCrossed = 0);
  static long CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                             QORListPtrQORAutoMidSurfaceParasiteCrossedStool& ioPatterns);
};

/// Two steps: the tread of one faces that of the next.
class QORExport QORAutoMidSurfaceParasiteCrossedStairs : public QORAutoMidSurfaceParasitePattern {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasiteCrossedStairs);

 public:
  static constexpr int _patternLengthConst = 6;
  QORAutoMidSurfaceParasiteCrossedStairs(Context* iContext, Graph* iGraph);
  long RemoveParasite() override;
  static long CheckPairingsAndConvexity(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph,
                                        Arcs* ioParasites = 0);
  static long CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                             QORListPtrQORAutoMidSurfaceParasiteCrossedStairs& ioPatterns);
};

/// The end of one leg of an L is alike to a face of the other one.
class QORExport QORAutoMidSurfaceParasiteCrossedL : public QORAutoMidSurfaceParasitePattern {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceParasiteCrossedL);

 public:
  static constexpr int _patternLengthConst = 5;
  QORAutoMidSurfaceParasiteCrossedL(Context* iContext, Graph* iGraph);
  long RemoveParasite() override;
  static long CheckPairingsAndConvexity(Context* iContext, const Nodes& iNodes, const Arcs& iArcs, Graph* iGraph);
  static long GetParasitePairArc(Context* iContext, const Arcs& iArcs, Arc*& oArc);
  static long CreatePatterns(Context* iContext, Graph* iGraph, const Arcs& iArcs,
                             QORListPtrQORAutoMidSurfaceParasiteCrossedL& ioPatterns);
};
