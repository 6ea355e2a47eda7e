#pragma once
// All objects of the automatic mid-surface by name, and lists of them. The order of the headers is that of the road:
//
//   Context         the run: status, pilot of version levels, chains of elements, bodies between the steps
//   Element         what a step finds out and later steps use; each kind has a chain
//   Debug           traces, names and coloured bodies for the eyes of a developer
//   TopoUtil        measures and questions on cells that all steps need
//   Pairing         two faces that face each other across a wall; AnalyzeUtil, GeoUtil: how they do
//   FacesGroup      the pairings of one wall
//   Graph           skins and how they face or meet each other; Junction: where walls meet; MinimalZone: one wall's
//                   middle
//   JunctionSetBO   how the walls of a junction set are joined; HoleSetBO: where they stop before a corner. BodyCreator
//                   joins them. For older versions only
//   Operation       the run itself; Statistics: how well it went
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
class QORAutoMidSurfaceOpeImpl;
class QORkyvAutoMidSurfaceContext;
