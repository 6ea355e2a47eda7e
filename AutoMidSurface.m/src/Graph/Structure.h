#pragma once
#include "AutoMidSurface/MacroJunction.h"

/// Walls whose middles join into one sheet: they touch, and nothing between them forbids it.
class QORExport QORAutoMidSurfaceManifoldComponent : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceManifoldComponent);

 public:
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  QORAutoMidSurfaceManifoldComponent(QORkyvAutoMidSurfaceContext* iContext, const Arcs& iWalls);
  /// Those of a part. Walls that only stand on others take no part.
  static std::vector<QORAutoMidSurfaceManifoldComponent*> DetectManifoldComponent(QORkyvAutoMidSurfaceContext* iContext,
                                                                                  const Arcs& iArcs);
  const Arcs& GetListOfConnectedArcs() const { return _ListOfConnectedArcs; }
  const QORListPtrQORAutoMidSurfaceJunction& GetListOfAssociatedJunctions() const { return _ListOfAssociatedJunctions; }
  void Dump(QORVUXOutput& ioOut) const override;

 private:
  void ComputeListOfAssociatedJunctions();
  const Arcs _ListOfConnectedArcs;
  QORListPtrQORAutoMidSurfaceJunction _ListOfAssociatedJunctions;
};

/// A framework: a sheet of many walls, with what stands on either side of it. On the upper side no fewer junctions lie.
class QORExport QORAutoMidSurfaceStructureJunction : public QORAutoMidSurfaceMicroJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceStructureJunction);

 public:
  using Component = QORAutoMidSurfaceManifoldComponent;
  using Junctions = QORListPtrQORAutoMidSurfaceJunction;
  explicit QORAutoMidSurfaceStructureJunction(Context* iContext)
      : QORAutoMidSurfaceMicroJunction(iContext, Graph::StructureJunction) {}
  /// Once. 1: a free form on the upper side forbids it.
  long Initialize(const std::vector<Component*>& iComponents);
  const std::vector<Component*>& GetListOfManifoldComponents() const { return _ListOfManifoldComponents; }
  const Nodes& GetListOfUpNodes() const { return _ListOfUpNodes; }
  const Nodes& GetListOfDownNodes() const { return _ListOfDownNodes; }
  const Junctions& GetListOfUpJunctions() const { return _ListOfUpJunctions; }
  const Junctions& GetListOfDownJunctions() const { return _ListOfDownJunctions; }
  void Dump(QORVUXOutput& ioOut) const override;

  /// The skins on either side of some walls, marked as such; the one with most walls lies below. E_FAIL when they do
  /// not hang together.
  static long GetUpAndDownNodes(const Arcs& iArcs, Nodes& oUp, Nodes& oDown);
  /// 1: it keeps the walls beside it from being one sheet; with skins given, only when it joins two of these.
  static long IsCompatibleWithStructure(QORAutoMidSurfaceJunction* iJunction, const Nodes* iUp = nullptr);

 private:
  void SetUpAndDownJunctions();
  void ReverseSides();
  long ComputeBuildability() const;
  std::vector<Component*> _ListOfManifoldComponents;
  Nodes _ListOfUpNodes, _ListOfDownNodes;
  Junctions _ListOfUpJunctions, _ListOfDownJunctions;
};

/// A framework with the corners in it.
class QORExport QORAutoMidSurfaceMacroStructure : public QORAutoMidSurfaceMacroJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMacroStructure);

 public:
  explicit QORAutoMidSurfaceMacroStructure(Context* iContext)
      : QORAutoMidSurfaceMacroJunction(iContext, Graph::MacroStructureJunction) {}
  QORAutoMidSurfaceStructureJunction* GetMicroStructure() const;
  Micros GetListOfAbsorbedMicroJunctions() const;
};

/// Finds the framework of a part: none unless it is a large moulded one with many ribs and no hull, or a test asks.
void DetectStructurePattern(QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceGraph& iGraph,
                            QORListPtrQORAutoMidSurfaceMicroJunction& ioFound);
