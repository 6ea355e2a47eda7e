#pragma once
// The middles of walls joined kind by kind, where an older version level asks for it:
//
//   QORAutoMidSurfaceInitBOUtil::CreateJunctionSetBOs(oracle, context, sets, objects);   // and have them built
//   QORAutoMidSurfaceBodyCreator creator(context);
//   creator.AddJunctionSetBOs(objects);
//   if (creator.Run(middles) == S_OK) creator.GetResult(joined);
#include "AutoMidSurface/JunctionSetBO.h"

/// Puts junctions into sets.
class QORExport QORAutoMidSurfaceJunctionSorter {
 public:
  using Junctions = QORListPtrQORAutoMidSurfaceMicroJunction;
  explicit QORAutoMidSurfaceJunctionSorter(QORkyvAutoMidSurfaceContext* iContext) : _context(iContext) {}
  void AddJunctions(const Junctions& iJunctions) { _listOfJunctions.AppendUnique(iJunctions); }
  /// L junctions that share a wall belong together, as those round a box; all others stand alone.
  long SortJunctionsForReconnection();
  const QORListPtrQORAutoMidSurfaceJunctionSet& GetListOfJunctionSets() const { return _listOfJunctionSets; }

 private:
  QORkyvAutoMidSurfaceContext* const _context;
  Junctions _listOfJunctions;
  QORListPtrQORAutoMidSurfaceJunctionSet _listOfJunctionSets;
};

class QORExport QORAutoMidSurfaceInitBOUtil {
 public:
  /// Corners that a hull or framework has taken in are in its set.
  static long CreateJunctionSets(QORkyvAutoMidSurfaceContext* iContext,
                                 const QORListPtrQORAutoMidSurfaceMicroJunction& iJunctions,
                                 const QORListPtrQORAutoMidSurfaceMacroJunction& iMacroJunctions,
                                 QORListPtrQORAutoMidSurfaceJunctionSet& oSets);
  /// Kinds that the version level does not know get none.
  static long CreateJunctionSetBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                   const QORListPtrQORAutoMidSurfaceJunctionSet& iSets,
                                   QORListPtrQORAutoMidSurfaceJunctionSetBO& oObjects);
};

/// Joins the middles of walls by what the junction sets say.
class QORExport QORAutoMidSurfaceBodyCreator {
 public:
  explicit QORAutoMidSurfaceBodyCreator(QORkyvAutoMidSurfaceContext* iContext) : _Context(iContext) {}
  void AddJunctionSetBOs(const QORListPtrQORAutoMidSurfaceJunctionSetBO& iObjects) { _JunctionSetBOs.Append(iObjects); }
  /// A shell for each wall or more. S_FALSE: nothing is to be joined.
  long Run(QORPersistentBody* iMiddles);
  long GetResult(QORPersistentBody*& oBody) const { return oBody = _Result, S_OK; }

 private:
  QORkyvAutoMidSurfaceContext* const _Context;
  QORListPtrQORAutoMidSurfaceJunctionSetBO _JunctionSetBOs;
  QORPersistentBody* _Result = nullptr;
};
