#pragma once
#include <vector>

#include "AutoMidSurface/Graph.h"

/// Questions on lists of arcs, the cycles that patterns are, holes, and the graph as a file.
class QORExport QORAutoMidSurfaceGraphUtil {
 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  using PatternType = QORAutoMidSurfaceGraph::PatternType;

  /// The flags of the arcs round a pattern; none for patterns that are no cycle.
  static const std::vector<int>& GetPatternCycleTemplate(PatternType iType);
  static int GetPatternCycleLength(PatternType iType) { return int(GetPatternCycleTemplate(iType).size()); }

  static int GetArcsWithFlag(const Arcs& iArcs, int iFlag, Arcs& oArcs);  // 1: none
  static long GetNodesOfArcs(const Arcs& iArcs, QORListPtrQORAutoMidSurfaceNode& ioNodes);
  /// Where skins meet; at faces between them, the edges on either side.
  static long GetEdgesOfArcs(const Arcs& iArcs, QORListPtrQOREdge& ioEdges);
  static bool HasNoArcInJunctions(const Arcs& iArcs, const QORListPtrQORAutoMidSurfaceMicroJunction& iJunctions);

  /// Triples of skins that meet at one vertex. Mode 0: along concave edges; 1: one of the three may be convex; 2: two.
  static long DetectHoles(Context* iContext, const Arcs& iArcs, QORListPtrQORAutoMidSurfaceHole& oHoles, int& oCount,
                          short iMode);

  /// A set for each row of holes that share corners.
  static long GroupHoles(Context* iContext, const QORListPtrQORAutoMidSurfaceHole& iHoles,
                         const QORListPtrQORAutoMidSurfaceJunction& iJunctions,
                         QORListPtrQORAutoMidSurfaceHoleSet& ioSets);

  /// GEXF 1.3, for viewers of graphs: "AutoMidSurfaceGraph_WithJunction.gexf" or "…_WithoutJunction.gexf" in the folder
  /// for debugging, or in the current one.
  static void ExportGraphAsGexf(const QORAutoMidSurfaceGraph* iGraph, bool iWithJunctions);
};
