#pragma once
#include <vector>

#include "AutoMidSurface/Graph.h"

/// A pattern as a cycle of arcs, each across a wall or between skins. Whoever knows one arc of a cycle finds the cycle
/// once when he puts that arc at each of the seed positions, and at those for both ways also the other way round; at
/// all other positions the pattern looks the same as at one of these.
struct QORAutoMidSurfacePatternCycleTemplate {
  std::vector<int> _ArcFlags;                                              // empty for patterns that are no cycle
  int _FirstSeed = 0, _EndSeed = 0, _FirstBothWays = 0, _EndBothWays = 0;  // from 0 on, each end is the one after

  int GetLength() const { return int(_ArcFlags.size()); }
  bool IsForBothWays(int iPosition) const { return iPosition >= _FirstBothWays && iPosition < _EndBothWays; }
  int GetSeed(int iFlag) const;  // the first one for an arc with this flag; -1: there is none
};

/// Questions on lists of arcs, the cycles that patterns are, holes, and the graph as a file.
class QORExport QORAutoMidSurfaceGraphUtil {
 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  using PatternType = QORAutoMidSurfaceGraph::PatternType;

  static const QORAutoMidSurfacePatternCycleTemplate& GetPatternCycleTemplate(int iType);
  static int GetPatternCycleLength(int iType) { return GetPatternCycleTemplate(iType).GetLength(); }

  static int GetArcsWithFlag(const Arcs& iArcs, int iFlag, Arcs& oArcs);  // 1: none
  static long GetNodesOfArcs(const Arcs& iArcs, QORListPtrQORAutoMidSurfaceNode& ioNodes);
  /// Where skins meet; at faces between them, the edges on either side.
  static long GetEdgesOfArcs(const Arcs& iArcs, QORListPtrQOREdge& ioEdges);
  static bool HasNoArcInJunctions(const Arcs& iArcs, const QORListPtrQORAutoMidSurfaceMicroJunction& iJunctions);

  /// Triples of skins that meet at one vertex. Mode 0: along concave edges; 1: one of the three may be convex; 2: two.
  static long DetectHoles(Context* iContext, const Arcs& iArcs, QORListPtrQORAutoMidSurfaceHole& oHoles, int& oCount,
                          short iMode);

  /// Sets of holes with the same junctions round them, as on both sides of a wall that ends in a corner.
  static long GroupHoles(Context* iContext, const QORListPtrQORAutoMidSurfaceHole& iHoles,
                         const QORListPtrQORAutoMidSurfaceJunction& iJunctions,
                         QORListPtrQORAutoMidSurfaceHoleSet& ioSets);

  /// GEXF 1.3, for viewers of graphs: "AutoMidSurfaceGraph_WithJunction.gexf" or "…_WithoutJunction.gexf" in the folder
  /// for debugging, or in the current one.
  static void ExportGraphAsGexf(const QORAutoMidSurfaceGraph* iGraph, bool iWithJunctions);
};
