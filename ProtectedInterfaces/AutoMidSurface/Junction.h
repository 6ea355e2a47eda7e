#pragma once
#include "AutoMidSurface/Graph.h"

/// A place where walls meet: arcs of the graph. Those across walls are its branches, those between skins its corners.
///
///   QORListPtrQORAutoMidSurfaceMicroJunction corners;
///   graph->GetResults(QORAutoMidSurfaceGraph::LJunction, corners);
///   corners[1]->GetListOfArcs(QORAutoMidSurfaceArc::Pair);   // its two walls
class QORExport QORAutoMidSurfaceJunction : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceJunction);

 public:
  using Context = QORkyvAutoMidSurfaceContext;
  using Graph = QORAutoMidSurfaceGraph;
  using Arc = QORAutoMidSurfaceArc;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  using Nodes = QORListPtrQORAutoMidSurfaceNode;

  // One of the two types says what it is, the other one is 0.
  Graph::PatternType GetType() const { return _microJunctionType; }
  Graph::MacroPatternType GetMacroType() const { return _macroJunctionType; }
  bool IsAMicroJunction() const { return _microJunctionType != Graph::NoneType; }
  bool IsAMacroJunction() const { return _macroJunctionType != Graph::NoneMacroType; }
  int GetPatternType() override { return _microJunctionType; }
  virtual long SetListOfArcs(const Arcs& iArcs);  // once
  const Arcs& GetListOfArcs() const { return _listOfArcs; }
  Arcs GetListOfArcs(int iFlag) const;
  Nodes GetListOfNodes() const;
  void GetAllFaces(QORListPtrQORFace& oFaces) const;  // the skins of its walls, and what lies between them
  void GetFacesGroupsInvolved(QORListPtrQORAutoMidSurfaceFacesGroup& ioGroups) const;
  bool IsSharingArcsWith(const QORAutoMidSurfaceJunction* iOther, Arcs* ioShared = 0) const;
  /// Of its thickest wall. E_FAIL without walls.
  long GetMaxThickness(double& oThickness) const;
  /// Those that it belongs to.
  static void FindRelatedJunctionSets(Context* iContext, const QORAutoMidSurfaceJunction* iJunction,
                                      QORListPtrQORAutoMidSurfaceJunctionSet& oSets);
  static void FindRelatedHoleSets(Context* iContext, const QORAutoMidSurfaceJunction* iHole,
                                  QORListPtrQORAutoMidSurfaceHoleSet& oSets);
  /// The middles of all its walls touch in the result.
  bool IsBuilt() override;
  double ComputeAbsoluteWeight() override;
  void Dump(QORVUXOutput& ioOut) const override;
  QORBody* GetDebugBody() const;  // of all its faces, with its name; the caller's

 protected:
  QORAutoMidSurfaceJunction(Context* iContext, Graph::PatternType iType, Graph::MacroPatternType iMacroType)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, JunctionChain),
        _microJunctionType(iType),
        _macroJunctionType(iMacroType) {}

 private:
  unsigned ComputeSignature() const;
  const Graph::PatternType _microJunctionType;
  const Graph::MacroPatternType _macroJunctionType;
  Arcs _listOfArcs;
};

/// One that was found as a pattern of the graph.
class QORExport QORAutoMidSurfaceMicroJunction : public QORAutoMidSurfaceJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMicroJunction);

 public:
  QORAutoMidSurfaceMicroJunction(Context* iContext, Graph::PatternType iType)
      : QORAutoMidSurfaceJunction(iContext, iType, Graph::NoneMacroType) {}
  long SetListOfArcs(const Arcs& iArcs) override;  // as many as its pattern has
  /// The edges of the part along which its walls meet.
  long GetConnectionEdgesToFollow(QORListPtrQOREdge& oEdges) const;
  /// How far the middles of the walls go on to reach each other.
  virtual long GetExtrapolationDistance(double& oDistance) const;
  double GetWidth(const Arc* iCorner) const;  // of a fillet or chamfer there; 0 at a sharp corner

 protected:
  /// The two branches that are one wall running through, and the others.
  long SplitBranches(Arcs& ioThrough, Arcs& ioOthers) const;
};

#define QORMicroJunctionClass(Class, Type, Content)                           \
  class QORExport Class : public QORAutoMidSurfaceMicroJunction {             \
    QORVUXDeclareMetaClass(Class);                                            \
                                                                              \
   public:                                                                    \
    explicit Class(Context* iContext, Graph::PatternType iType = Graph::Type) \
        : QORAutoMidSurfaceMicroJunction(iContext, iType) {}                  \
    Content                                                                   \
  }

/// A wall ends on the inside of a face of another one.
QORMicroJunctionClass(QORAutoMidSurfaceRibJunction, RibJunction,
                      long GetArcsOfBottomAndUpRib(Arcs& ioBottom, Arcs& ioUp) const;
                      long GetNodeOfBottom(QORAutoMidSurfaceNode*& oNode) const;);
/// Two walls meet at a corner.
QORMicroJunctionClass(QORAutoMidSurfaceLJunction, LJunction,
                      static bool CheckCycleValidity(Context* iContext, const Arcs& iCorners);
                      long GetExtrapolationDistance(double& oDistance) const override;);
/// A wall stands on another one, which it divides.
QORMicroJunctionClass(
    QORAutoMidSurfaceTJunction, TJunction,
    long GetArcsOfBottomAndUpT(Arcs& ioBottom, Arcs& ioUp) const { return SplitBranches(ioBottom, ioUp); });
/// Three walls meet, none of which runs through.
QORMicroJunctionClass(QORAutoMidSurfaceYJunction, YJunction, );
/// Two or three walls leave one that runs through, on one side of it.
QORMicroJunctionClass(
    QORAutoMidSurfaceKJunction, KJunction,
    long GetArcsOfBaseAndBranches(Arcs& ioBase, Arcs& ioBranches) const { return SplitBranches(ioBase, ioBranches); });
QORMicroJunctionClass(
    QORAutoMidSurface5BranchBottomJunction, FiveBranchBottomJunction,
    long GetArcsOfBaseAndBranches(Arcs& ioBase, Arcs& ioBranches) const { return SplitBranches(ioBase, ioBranches); });
/// Four, five or six walls cross.
QORMicroJunctionClass(QORAutoMidSurfaceXJunction, XJunction, );
QORMicroJunctionClass(QORAutoMidSurface5BranchJunction, FiveBranchJunction, );
QORMicroJunctionClass(QORAutoMidSurface6BranchJunction, SixBranchJunction, );
/// Walls whose faces on one side are joined by faces that belong to no wall, as at a step in thickness.
QORMicroJunctionClass(QORAutoMidSurfaceFreeFormJunction, FreeFormJunction, );
/// All walls round a skin on which several others stand.
QORMicroJunctionClass(QORAutoMidSurfaceHullJunction, HullJunction, );
#undef QORMicroJunctionClass

class QORExport QORAutoMidSurfaceSimpleFreeFormJunction : public QORAutoMidSurfaceFreeFormJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceSimpleFreeFormJunction);

 public:
  explicit QORAutoMidSurfaceSimpleFreeFormJunction(Context* iContext,
                                                   Graph::PatternType iType = Graph::SimpleFreeFormJunction)
      : QORAutoMidSurfaceFreeFormJunction(iContext, iType) {}
  static bool CheckCycleValidityIndirect(const Arcs& iCorners);
};
class QORExport QORAutoMidSurfaceDoubleFreeFormJunction : public QORAutoMidSurfaceFreeFormJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceDoubleFreeFormJunction);

 public:
  explicit QORAutoMidSurfaceDoubleFreeFormJunction(Context* iContext,
                                                   Graph::PatternType iType = Graph::DoubleFreeFormJunction)
      : QORAutoMidSurfaceFreeFormJunction(iContext, iType) {}
  static bool CheckCycleValidityDoubleReturn(const Arcs& iCycle);
};

/// Three skins that meet each other at one vertex: where the middles of their walls leave a hole.
class QORExport QORAutoMidSurfaceHole : public QORAutoMidSurfaceMicroJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceHole);

 public:
  explicit QORAutoMidSurfaceHole(Context* iContext) : QORAutoMidSurfaceMicroJunction(iContext, Graph::Hole) {}
  long SetListOfArcs(const Arcs& iArcs) override;  // three, all between skins
  bool IsConnectedTo(const QORAutoMidSurfaceHole* iOther) const { return IsSharingArcsWith(iOther); }
  /// Those whose corners lie round it. E_FAIL without any to choose from.
  long GetListOfInvolvedJunction(const QORListPtrQORAutoMidSurfaceJunction& iAmong,
                                 QORListPtrQORAutoMidSurfaceJunction& oJunctions) const;
};

/// Holes beside each other, with the junctions round them.
class QORExport QORAutoMidSurfaceHoleSet : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceHoleSet);

 public:
  using Holes = QORListPtrQORAutoMidSurfaceHole;
  using Junctions = QORListPtrQORAutoMidSurfaceJunction;
  QORAutoMidSurfaceHoleSet(QORkyvAutoMidSurfaceContext* iContext, const Holes& iHoles, const Junctions& iJunctions)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, HoleSetChain), _ListOfHole(iHoles), _ListOfJunction(iJunctions) {}
  const Holes& GetListOfHole() const { return _ListOfHole; }
  const Junctions& GetListOfJunction() const { return _ListOfJunction; }
  bool IsBuilt() override;                  // all its junctions are
  double ComputeAbsoluteWeight() override;  // of the corners round the holes
  void Dump(QORVUXOutput& ioOut) const override;

 private:
  const Holes _ListOfHole;
  const Junctions _ListOfJunction;
};

/// Junctions of one kind that are joined together.
class QORExport QORAutoMidSurfaceJunctionSet : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceJunctionSet);

 public:
  QORAutoMidSurfaceJunctionSet(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceGraph::PatternType iType)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, JunctionSetChain), _junctionsType(iType) {}
  /// The type of the sets that take a junction: from macro patterns of level 2 on, all free forms have one.
  static QORAutoMidSurfaceGraph::PatternType GetTypeFor(const QORAutoMidSurfaceJunction& iJunction);
  long AddJunction(QORAutoMidSurfaceJunction* iJunction);  // for the set's type, once
  const QORListPtrQORAutoMidSurfaceJunction& ListJunctions() const { return _junctionsList; }
  int GetNbJunctions() const { return _junctionsList.Size(); }
  QORAutoMidSurfaceGraph::PatternType GetType() const { return _junctionsType; }
  int GetPatternType() override { return _junctionsType; }
  bool IsBuilt() override;  // all of them
  /// From 1, the outermost sets first: each leads to those of higher levels. Once; 0: nobody said.
  long SetComplexityLevel(int iLevel);
  int GetComplexityLevel() const { return _complexityLevel; }
  double ComputeAbsoluteWeight() override;
  void Dump(QORVUXOutput& ioOut) const override;

 private:
  const QORAutoMidSurfaceGraph::PatternType _junctionsType;
  int _complexityLevel = 0;
  QORListPtrQORAutoMidSurfaceJunction _junctionsList;
};
