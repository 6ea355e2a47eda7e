// Which cycles of the graph hold an arc across what is no wall.
#include <algorithm>
#include <functional>
#include <set>

#include "Base/Trace.h"
#include "Graph/GraphUtil.h"
#include "Graph/Parasites.h"
#include "Ground/Context.h"

using Graph = QORAutoMidSurfaceGraph;
using Arc = QORAutoMidSurfaceArc;
using Node = QORAutoMidSurfaceNode;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Nodes = QORListPtrQORAutoMidSurfaceNode;
using Flags = std::vector<int>;

namespace {

const Arcs& ArcsOf(Node* iNode, int iFlag) {
  return iFlag == Arc::Pair ? iNode->GetNeighborPairArcs() : iNode->GetNeighborEdgeArcs();
}

/// Large skins have hundreds of neighbours: the other one is asked.
Arc* FindArc(Node* iOne, Node* iOther, int iFlag) {
  const Arcs &ofOne = ArcsOf(iOne, iFlag), &ofOther = ArcsOf(iOther, iFlag);
  return Arc::FindArcFromNodes(ofOne.Size() < ofOther.Size() ? ofOne : ofOther, iOne, iOther);
}

/// Walks along arcs with the wanted flags, one after the other, back to the start. The last two are looked for from the
/// end that has fewer.
class CycleSearch {
 public:
  using Visitor = std::function<void(const Nodes&, const Arcs&)>;
  CycleSearch(const Flags& iFlags, Visitor iVisit) : _flags(iFlags), _visit(std::move(iVisit)) {}
  void Start(Node* iNode) {
    _nodes.Append(iNode);
    Walk();
    _nodes.RemoveAll();
  }

 private:
  void Walk() {
    const int done = _arcs.Size(), length = int(_flags.size());
    Node* const last = _nodes[_nodes.Size()];
    if (done + 2 == length) return Close(last, _nodes[1], _flags[done], _flags[done + 1]);
    for (Arc* arc : Arcs(ArcsOf(last, _flags[done]))) {
      Node* const next = arc->GetOtherNode(last);
      if (_nodes.Locate(next)) continue;
      _arcs.Append(arc), _nodes.Append(next);
      Walk();
      _arcs.RemovePosition(_arcs.Size()), _nodes.RemovePosition(_nodes.Size());
    }
  }
  void Close(Node* iLast, Node* iFirst, int iFlag, int iLastFlag) {
    const bool fromLast = ArcsOf(iLast, iFlag).Size() <= ArcsOf(iFirst, iLastFlag).Size();
    Node *const here = fromLast ? iLast : iFirst, *const there = fromLast ? iFirst : iLast;
    for (Arc* arc : ArcsOf(here, fromLast ? iFlag : iLastFlag)) {
      Node* const between = arc->GetOtherNode(here);
      if (_nodes.Locate(between)) continue;
      Arc* const other = FindArc(between, there, fromLast ? iLastFlag : iFlag);
      if (!other) continue;
      Nodes nodes = _nodes;
      Arcs arcs = _arcs;
      nodes.Append(between);
      arcs.Append(fromLast ? arc : other), arcs.Append(fromLast ? other : arc);
      _visit(nodes, arcs);
    }
  }
  const Flags& _flags;
  const Visitor _visit;
  Nodes _nodes;
  Arcs _arcs;
};

/// Each cycle once, whichever way and from wherever it was found.
Arcs FindCycles(const Graph& iGraph, int iType, const std::function<long(const Nodes&, const Arcs&)>& iCheck) {
  std::set<std::set<int>> known;
  Arcs found;
  CycleSearch search(QORAutoMidSurfaceGraphUtil::GetPatternCycleTemplate(iType)._ArcFlags,
                     [&](const Nodes& iNodes, const Arcs& iArcs) {
                       std::set<int> numbers;
                       for (const Arc* arc : iArcs) numbers.insert(arc->GetNumber());
                       if (!known.count(numbers) && iCheck(iNodes, iArcs) == 0)
                         known.insert(numbers), found.Append(iArcs);
                     });
  for (Node* node : iGraph.ListNodes()) search.Start(node);
  return found;
}

/// Pairs of walls whose skins all meet each other round them.
void AddSquares(QORkyvAutoMidSurfaceContext* iContext, Graph* iGraph,
                QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns) {
  for (Arc* pair : iGraph->ListArcs()) {
    Node *one, *other;
    if (pair->GetFlag() != Arc::Pair) continue;
    pair->GetNodes(one, other);
    if (one->GetNbNeighborEdgeArcs() > other->GetNbNeighborEdgeArcs()) std::swap(one, other);
    for (Arc* side : one->GetNeighborEdgeArcs()) {
      Node* const beside = side->GetOtherNode(one);
      Arc* const next = FindArc(beside, other, Arc::Edge);
      if (!next) continue;
      for (Arc* across : beside->GetNeighborPairArcs()) {
        Node* const opposite = across->GetOtherNode(beside);
        Arc* const third = FindArc(opposite, other, Arc::Edge);
        Arc* const last = FindArc(opposite, one, Arc::Edge);
        // Found from four sides, kept from one.
        if (!third || !last || pair->GetNumber() > across->GetNumber() || beside->GetNumber() > opposite->GetNumber())
          continue;
        Arcs arcs;
        for (Arc* arc : {side, next, third, last, pair, across}) arcs.Append(arc);
        auto* const pattern = new QORAutoMidSurfaceParasiteSquarePattern(iContext, iGraph);
        pattern->SetListOfArcs(arcs);
        ioPatterns.Append(pattern);
      }
    }
  }
}

}  // namespace

long Graph::RunParasitePatternDetection() {
  _pContext->_Debug.WriteTitle("Start : Parasite pattern detection");
  for (auto& [type, patterns] : _parasites) {
    patterns.RemoveAll();
    RunParasitePatternDetection(type, patterns);
    if (_pContext->_Debug.IsDebugOn()) {
      const char* const name = QORAutoMidSurfaceDebug::PatternTypeToString(type);
      QORVUXOutput::GetOut() << " Search pattern " << name << " : SUCCEEDED \n Number of " << name
                             << " pattern found : " << patterns.Size() << "\n";
    }
  }
  _pContext->_Debug.WriteTitle("End : Parasite pattern detection");
  return S_OK;
}

void Graph::RunParasitePatternDetection(int iType, QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns) {
  if (iType == ParasiteSquare) return AddSquares(_pContext, this, ioPatterns);
  const Arcs cycles = FindCycles(*this, iType, [&](const Nodes& iNodes, const Arcs& iArcs) -> long {
    switch (iType) {
      case ParasiteCrossedT:
        return QORAutoMidSurfaceParasiteCrossedTPattern::FindCrossedPairs(iNodes, iArcs, this);
      case ParasiteCrossedStool:
        return QORAutoMidSurfaceParasiteCrossedStool::FindCrossedPairs(_pContext, iNodes, iArcs, this);
      case ParasiteCrossedStairs:
        return QORAutoMidSurfaceParasiteCrossedStairs::CheckPairingsAndConvexity(_pContext, iNodes, iArcs, this);
      case ParasiteCrossedL:
        return QORAutoMidSurfaceParasiteCrossedL::CheckPairingsAndConvexity(_pContext, iNodes, iArcs, this);
      default:
        return E_INVALIDARG;
    }
  });
  const int length = QORAutoMidSurfaceGraphUtil::GetPatternCycleLength(iType);
  QORAutoMidSurfaceParasitePattern::CreatePatterns(_pContext, this, cycles, length, iType, ioPatterns);
}

void Graph::GetResults(int iType, QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns) const {
  const auto found = _parasites.find(iType);
  if (found != _parasites.end()) ioPatterns.Append(found->second);
}
