#pragma once
// All objects of the automatic mid-surface by name, and lists of them. Applications see those that tell where walls
// meet:
//
//   Element         what a run finds out; each kind has a chain
//   Graph           skins, and how they face or meet each other
//   Junction        places where walls meet; MacroJunction: those that hang together
//
// The others lie in the rooms of AutoMidSurface.m, each of which sees those before it:
//
//   Ground          the run as its steps see it: status, version levels, chains, bodies between the steps, traces
//   Constrainer     how far the sides of a part lie apart, for other operators
//   Walls           two faces that face each other across a wall, and what belongs to one wall
//   Graph           the graph, junctions in it, and arcs across what is no wall
//   Mend            openings of the middle close or are named; faces know how thick the part is
//   Zones           the middle of each wall
//   Sets            how middles are joined junction by junction. For older versions only
//   Run             the run itself, its steps in their order, and how well it went
//
// Positions count from 1, sides of a wall are 1 and 2. Questions answer S_OK, S_FALSE for "no" or "nothing", or a
// failure.
#include "Base/CellLists.h"
#include "Persistence/PersistentCell.h"

#define QORAutoMidSurfaceObject(Class) \
  class Class;                         \
  QORDeclareListPtr(Class)

QORAutoMidSurfaceObject(QORkyvAutoMidSurfaceAlgoElt);
QORAutoMidSurfaceObject(QORAutoMidSurfacePairing);
QORAutoMidSurfaceObject(QORAutoMidSurfaceFacesGroup);

QORAutoMidSurfaceObject(QORAutoMidSurfaceNode);
QORAutoMidSurfaceObject(QORAutoMidSurfaceArc);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasitePattern);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasiteSquarePattern);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasiteCrossedTPattern);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasiteCrossedStool);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasiteCrossedStairs);
QORAutoMidSurfaceObject(QORAutoMidSurfaceParasiteCrossedL);
QORAutoMidSurfaceObject(QORAutoMidSurfaceManifoldComponent);
QORAutoMidSurfaceObject(QORAutoMidSurfaceHole);
QORAutoMidSurfaceObject(QORAutoMidSurfaceHoleSet);

QORAutoMidSurfaceObject(QORAutoMidSurfaceJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMicroJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceRibJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceLJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceTJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceYJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceKJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceXJunction);
QORAutoMidSurfaceObject(QORAutoMidSurface5BranchBottomJunction);
QORAutoMidSurfaceObject(QORAutoMidSurface5BranchJunction);
QORAutoMidSurfaceObject(QORAutoMidSurface6BranchJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceSimpleFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceDoubleFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceHullJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceStructureJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroWithFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroLWithFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroTWithFreeFormJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroRibJunction);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroLHole);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroHull);
QORAutoMidSurfaceObject(QORAutoMidSurfaceMacroStructure);
QORAutoMidSurfaceObject(QORAutoMidSurfaceJunctionSet);
QORAutoMidSurfaceObject(QORAutoMidSurfaceJunctionSetBO);
QORAutoMidSurfaceObject(QORAutoMidSurfaceHoleSetBO);

QORAutoMidSurfaceObject(QORAutoMidSurfaceMinimalZone);
using QORListPtrListPOfQORAutoMidSurfaceMinimalZones = QORListPtrListPOfQORAutoMidSurfaceMinimalZone;

#undef QORAutoMidSurfaceObject

class QORAutoMidSurfaceErrorManager;
class QORAutoMidSurfaceGraph;
class QORAutoMidSurfaceRun;
class QORkyvAutoMidSurfaceContext;
