#pragma once
#include <map>
#include <set>

#include "AutoMidSurface/Element.h"
#include "Base/Text.h"

class QORBody;

/// One side of walls that go on into each other: a skin of the part without corners.
class QORExport QORAutoMidSurfaceNode : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceNode);

 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Arc = QORAutoMidSurfaceArc;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  using Nodes = QORListPtrQORAutoMidSurfaceNode;
  enum HullFlag { NoHull, InnerHull, OuterHull };
  enum OrientationFlag { NoSide, UpSide, DownSide };  // of a framework of walls

  explicit QORAutoMidSurfaceNode(Context* iContext) : QORkyvAutoMidSurfaceAlgoElt(iContext, NodeChain) {}
  static QORAutoMidSurfaceNode* CreateNode(Context* iContext, const QORListPtrQORFace& iSkin);
  static QORAutoMidSurfaceNode* FindNode(Context* iContext, const QORFace* iFace);  // null: on no wall

  // The skin.
  long SetSmoothSkin(const QORListPtrQORFace& iFaces);  // once
  const QORListPtrQORFace& GetSmoothSkin() const { return _smoothSkin; }
  long GetSmoothSkinBorderEdges(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const;
  long AppendPairedFaces(const QORListPtrQORFace& iFaces);  // those across the walls
  void GetPairedFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_pairedFaces); }
  long GetSmoothSkinArea(double& oArea) const;
  int GetSkinFirstFaceTag() const;
  bool SkinHasTag(int iTag) const;
  /// It meets itself along sharp edges, as that of a folded ring does.
  bool IsSelfConnected() const { return _edgesConnection.Size() > 0; }
  void SetEdgesConnection(const QORListPtrQOREdge& iEdges) { _edgesConnection = iEdges; }
  long GetEdgesConnection(QORListPtrQOREdge& ioEdges) const;

  // The arcs that end here: those across walls first.
  long AddNeighborArc(Arc* iArc);
  long RemoveNeighborArc(Arc* iArc);
  const Arcs& GetNeighborPairArcs() const { return _neighborPairArcs; }
  const Arcs& GetNeighborEdgeArcs() const { return _neighborEdgeArcs; }
  void GetNeighborPairArcs(Arcs& ioArcs) const { ioArcs.Append(_neighborPairArcs); }
  void GetNeighborEdgeArcs(Arcs& ioArcs) const { ioArcs.Append(_neighborEdgeArcs); }
  int GetNbNeighborPairArcs() const { return _neighborPairArcs.Size(); }
  int GetNbNeighborEdgeArcs() const { return _neighborEdgeArcs.Size(); }
  int GetNbNeighborArcs() const { return GetNbNeighborPairArcs() + GetNbNeighborEdgeArcs(); }
  Arc* GetNeighborArc(int iRank) const;  // from 1; null beyond
  bool IsConnectedTo(QORAutoMidSurfaceNode* iOther, int iFlag, QORAutoMidSurfaceGraph* iGraph,
                     int iConvexity = 0) const;
  long GetArcBetween(QORAutoMidSurfaceNode* iOther, int iFlag, QORAutoMidSurfaceGraph* iGraph, Arcs& oArcs) const;

  // Marks of later steps.
  void SetHullFlag(int iFlag) { _hullFlag = iFlag; }
  int GetHullFlag() const { return _hullFlag; }
  void SetOrientationFlag(int iFlag) { _orientationFlag = iFlag; }
  int GetOrientationFlag() const { return _orientationFlag; }
  static void ResetOrientationNodes(const Nodes& ioNodes);

  double ComputeAbsoluteWeight() override;  // its area
  void Dump(QORVUXOutput& ioOut) const override;
  void ShortDump(QORVUXOutput& ioOut) const;  // its faces

 private:
  Arcs _neighborPairArcs, _neighborEdgeArcs;
  QORListPtrQORFace _smoothSkin, _pairedFaces;
  QORListPtrQOREdge _edgesConnection;
  int _hullFlag = NoHull, _orientationFlag = NoSide;
};

/// Joins two skins: those on both sides of a wall, or those of two walls that meet there.
class QORExport QORAutoMidSurfaceArc : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceArc);

 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Node = QORAutoMidSurfaceNode;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  enum Flag { AnyFlag, Pair, Edge };
  /// How the matter turns from one skin to the other.
  enum EquivalentConvexity { NoConvexity, Concave, Convex, FreeForm, Ambiguous };

  QORAutoMidSurfaceArc(Node* iNode1, Node* iNode2, Flag iFlag, Context* iContext)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, ArcChain), _pNode1(iNode1), _pNode2(iNode2), _flag(iFlag) {}
  int GetFlag() const { return _flag; }
  static QORAutoMidSurfaceArc* FindArcFromNodes(const Arcs& iArcs, const Node* iOne, const Node* iOther);
  /// The first one that has one of the cells, or all of them.
  static QORAutoMidSurfaceArc* FindArcFromCells(Context* iContext, const QORListPtrQORCell& iCells, int iDimension,
                                                bool iAll = false);
  static void FindArcsFromEdges(const QORListPtrQOREdge& iEdges, const Arcs& iArcs, Arcs& ioFound);

  // Its ends.
  void GetNodes(Node*& oOne, Node*& oOther) const { oOne = _pNode1, oOther = _pNode2; }
  void SetNodes(Node* iOne, Node* iOther) { _pNode1 = iOne, _pNode2 = iOther; }
  Node* GetOtherNode(const Node* iNode) const;
  Node* GetCommonNode(const QORAutoMidSurfaceArc* iOther) const;
  bool IsConnectedTo(const QORAutoMidSurfaceArc* iOther) const { return iOther != this && GetCommonNode(iOther); }
  bool IsConnectedTo(const Arcs& iOthers) const;

  // Where two walls meet: the edges (dimension 1), or the faces between the skins, as fillets are (2), with the edges
  // at which these begin on either side.
  long SetCells(const QORListPtrQORCell& iCells, short iDimension);
  long GetCells(QORListPtrQORCell& oCells, short& oDimension) const;
  long GetCellsDimension(short& oDimension) const { return oDimension = _cellsDimension, S_OK; }
  long SetSupportEdges(const QORListPtrQOREdge& iAtOne, const QORListPtrQOREdge& iAtOther);
  long GetSupportEdges(QORListPtrQOREdge& oAtOne, QORListPtrQOREdge& oAtOther) const;
  long SetEquivalentConvexity(int iConvexity);
  int GetEquivalentConvexity() const { return _equivalentConvexity; }
  long IsClosed(bool& oYes) const;  // it runs round

  // Across a wall.
  long SetFacesGroup(QORAutoMidSurfaceFacesGroup* iGroup);  // which hears of it
  QORAutoMidSurfaceFacesGroup* GetFacesGroup() const { return _pGroupFaces; }
  long IsParasite() const;
  double GetMinDistance() const;
  long GetPairDistance(double& oLeast, double& oMost, double& oMean) const;
  double GetOffsetDistance() const;  // of the middle from the first skin
  double GetOffsetRatio() const;     // the same as a share of the thickness
  long GetLateralFaces(QORListPtrQORFace& oFaces) const;
  /// What became of the wall in the result: the faces of its middle, its thickness. Null before, for what turned out to
  /// be no wall of its own, and for walls that a hull or framework has taken in.
  QORAutoMidSurfaceMinimalZone* GetMinimalZoneBO() const;

  // Junctions that it belongs to.
  long AddAssociatedJunction(QORAutoMidSurfaceJunction* iJunction);
  const QORListPtrQORAutoMidSurfaceJunction& GetAssociatedJunctions() const { return _ListOfAssociatedJunctions; }

  double ComputeAbsoluteWeight() override;
  void Dump(QORVUXOutput& ioOut) const override;
  void ShortDump(QORVUXOutput& ioOut) const;  // in one line

 private:
  bool GetOtherArcsHaveSameNodes() const;
  Node *_pNode1, *_pNode2;
  const Flag _flag;
  QORListPtrQORCell _cells;
  short _cellsDimension = -1;
  QORListPtrQOREdge _supportEdges1, _supportEdges2;
  int _equivalentConvexity = NoConvexity;
  QORAutoMidSurfaceFacesGroup* _pGroupFaces = nullptr;
  QORListPtrQORAutoMidSurfaceJunction _ListOfAssociatedJunctions;
};

/// The walls of a part, and where they meet. Nodes and arcs belong to the context.
///
///   for (auto* arc : graph->ListArcs())
///     if (arc->GetFlag() == QORAutoMidSurfaceArc::Edge) use(arc);    // two walls meet
///     else arc->GetPairDistance(least, most, mean);                  // how thick one is
class QORExport QORAutoMidSurfaceGraph {
 public:
  using Node = QORAutoMidSurfaceNode;
  using Arc = QORAutoMidSurfaceArc;
  using Nodes = QORListPtrQORAutoMidSurfaceNode;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  enum PatternType {
    NoneType,
    RibJunction,
    LJunction,
    TJunction,
    YJunction,
    KJunction,
    FiveBranchBottomJunction,
    NBranchBottomJunction,
    XJunction,
    FiveBranchJunction,
    SixBranchJunction,
    NBranchJunction,
    FreeFormJunction,
    SimpleFreeFormJunction,
    DoubleFreeFormJunction,
    HullJunction,
    Hole,
    StructureJunction,
    ParasiteSquare,
    YCyclicJunction,
    XCyclicJunction,
    ParasiteCrossedT,
    ParasiteCrossedStool,
    YSmoothJunction,
    XSmoothJunction,
    DoubleReturnFreeForm,
    ParasiteCrossedStairs,
    ParasiteCrossedL,
    IndirectFreeForm
  };
  enum MacroPatternType {
    NoneMacroType,
    MacroLWithFreeFormJunction,
    MacroTWithFreeFormJunction,
    MacroRibJunction,
    MacroLHoleJunction,
    MacroHullJunction,
    MacroStructureJunction
  };

  QORAutoMidSurfaceGraph(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody) : _pContext(iContext), _pBody(iBody) {}

  long AddNodes(const Nodes& iNodes);
  long AddArcs(const Arcs& iArcs);  // both ends hear of them
  long RemoveArc(Arc* iArc);
  bool IsArcInGraph(Arc* iArc) const { return iArc && _listOfArcs.Locate(iArc); }
  const Nodes& ListNodes() const { return _listOfNodes; }
  const Arcs& ListArcs() const { return _listOfArcs; }
  int GetNumberOfNodes() const { return _listOfNodes.Size(); }
  int GetNumberOfArcs() const { return _listOfArcs.Size(); }
  /// One entry for each arc. Flag 0: all; convexity 0: any.
  long GetNeighborNodesAndArcs(Node* iNode, int iFlag, Nodes& oNodes, Arcs& oArcs, int iConvexity = 0) const;

  // Places where walls meet. Y and X junctions of all kinds stand together.
  long SetPatternToDetect(PatternType iType);
  /// Begins anew each time.
  long RunPatternDetection();
  int GetNbResults(PatternType iType) const;
  void GetResults(PatternType iType, QORListPtrQORAutoMidSurfaceMicroJunction& ioJunctions) const;
  static void ConvertToString(PatternType iType, QORUnicodeString& oText);  // empty for what is no junction

  // Junctions that hang together; after the search above, whose results stay as they are.
  long SetMacroPatternToDetect(MacroPatternType iType) { return _wantedMacros.insert(iType), S_OK; }
  long RunMacroPatternDetection();
  int GetNbResults(MacroPatternType iType) const;
  void GetResults(MacroPatternType iType, QORListPtrQORAutoMidSurfaceMacroJunction& ioJunctions) const;

  /// Corners where three skins meet; how many kinds of corners count is up to the version.
  long RunHoleDetection();
  QORListPtrQORAutoMidSurfaceHole GetHoles() const { return _listOfHoles; }

  // Arcs across what is no wall.
  void SetParasitePatternToDetect(int iType) { _parasites[iType]; }
  long RunParasitePatternDetection();
  void GetResults(int iType, QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns) const;
  void Dump() const;

 private:
  void RunParasitePatternDetection(int iType, QORListPtrQORAutoMidSurfaceParasitePattern& ioPatterns);
  void BuildPatternDetectionLog(const QORListPtrQORAutoMidSurfaceMicroJunction& iTaken) const;  // of all but these
  void BuildMicroAndMacroPatternDetectionLog() const;
  QORkyvAutoMidSurfaceContext* const _pContext;
  QORBody* const _pBody;
  Nodes _listOfNodes;
  Arcs _listOfArcs, _listOfRemovedArcs;
  std::set<PatternType> _wanted;
  std::set<MacroPatternType> _wantedMacros;
  std::map<MacroPatternType, QORListPtrQORAutoMidSurfaceMacroJunction> _macroJunctions;
  QORListPtrQORAutoMidSurfaceHole _listOfHoles;
  std::map<int, QORListPtrQORAutoMidSurfaceMicroJunction> _junctions;    // by the first type of their list
  std::map<int, QORListPtrQORAutoMidSurfaceParasitePattern> _parasites;  // of the types that are looked for
};

/// Makes the graph of groups of faces, one for each wall.
class QORExport QORAutoMidSurfaceGraphCreationUtil {
 public:
  using Nodes = QORListPtrQORAutoMidSurfaceNode;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  /// The faces that neither lie on a wall nor are its rim remain.
  static long BuildGraphInputs(QORkyvAutoMidSurfaceContext* iContext,
                               const QORListPtrQORAutoMidSurfaceFacesGroup& iGroups, const QORListPtrQORFace& iRims,
                               Nodes& oNodes, Arcs& oArcs, QORListPtrQORFace& oRemaining);
  static long BuildGraph(QORkyvAutoMidSurfaceContext* iContext, const Nodes& iNodes, const Arcs& iArcs,
                         QORAutoMidSurfaceGraph* ioGraph);
};
