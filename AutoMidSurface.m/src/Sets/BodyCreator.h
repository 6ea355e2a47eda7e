#pragma once
// The middles of walls joined kind by kind, where an older version level asks for it:
//
//   QORAutoMidSurfaceInitBOUtil::CreateJunctionSetBOs(oracle, context, sets, objects);   // and have them built
//   QORAutoMidSurfaceBodyCreator creator(context);
//   creator.AddJunctionSetBOs(objects);
//   if (creator.Run(middles) == S_OK) creator.GetResult(joined);
//   creator.AddHoleSetBOs(holes);                                                        // built on what was joined
//   if (creator.CloseHoles(joined) == S_OK) creator.GetResult(closed);
#include <set>
#include <vector>

#include "Sets/HoleSetBO.h"

/// Puts junctions into sets, from the outside inwards: first those beside which the fewest others lie, then those that
/// are left. What lies round one junction, or has the same neighbours, is one set.
class QORExport QORAutoMidSurfaceJunctionSorter {
 public:
  using Junctions = QORListPtrQORAutoMidSurfaceMicroJunction;
  explicit QORAutoMidSurfaceJunctionSorter(QORkyvAutoMidSurfaceContext* iContext) : _context(iContext) {}
  void AddJunctions(const Junctions& iJunctions) { _listOfJunctions.AppendUnique(iJunctions); }
  long SortJunctionsForReconnection();
  const QORListPtrQORAutoMidSurfaceJunctionSet& GetListOfJunctionSets() const { return _listOfJunctionSets; }

 private:
  using Places = std::set<int>;  // in the list of junctions
  bool AreNeighbours(const QORAutoMidSurfaceMicroJunction* iOne, const QORAutoMidSurfaceMicroJunction* iOther) const;
  std::vector<Places> FindNeighbours() const;
  bool IsStar(const Places& iLeft, const std::vector<Places>& iAround) const;
  QORAutoMidSurfaceJunctionSet* Add(int iJunction, int iLevel);
  int AddSetsOf(const Places& iGroup, const std::vector<Places>& iAround, int iLevel);  // gives the highest level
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
  /// One for each wall of the graph that no hull or framework has taken in.
  static long CreateMinimalZoneBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                   const QORAutoMidSurfaceGraph* iGraph,
                                   QORListPtrQORAutoMidSurfaceMinimalZone& oZones);
  /// Kinds that the version level does not know get none.
  static long CreateJunctionSetBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                   const QORListPtrQORAutoMidSurfaceJunctionSet& iSets,
                                   QORListPtrQORAutoMidSurfaceJunctionSetBO& oObjects);
  /// One for each hole set of the run.
  static long CreateHoleSetBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                               QORListPtrQORAutoMidSurfaceHoleSetBO& oObjects);
};

/// Tells junction sets and hole sets of which walls they are built, and hole sets for which junction sets they wait.
/// Junction sets do not wait for each other, as all of them are joined at once.
class QORExport QORAutoMidSurfaceBOSorter {
 public:
  void AddHoleSets(const QORListPtrQORAutoMidSurfaceHoleSetBO& iSets) { _HoleSets.Append(iSets); }
  void AddJunctionSets(const QORListPtrQORAutoMidSurfaceJunctionSetBO& iSets) { _JunctionSets.Append(iSets); }
  void AddMinimalZones(const QORListPtrQORAutoMidSurfaceMinimalZone& iZones) { _MinimalZones.Append(iZones); }
  long Sort();  // E_INVALIDARG: there are no walls

 private:
  void AddExpectedMinimalZones(QORAutoMidSurfaceMZDependantBO* ioSet,
                               const QORListPtrQORAutoMidSurfaceJunction& iJunctions, bool iAll) const;
  void AddExpectedJunctionSets(QORAutoMidSurfaceHoleSetBO* ioHoles) const;
  static bool HaveCommonJunctions(const QORAutoMidSurfaceHoleSetBO* iHoles, const QORAutoMidSurfaceJunctionSetBO* iSet);
  QORListPtrQORAutoMidSurfaceHoleSetBO _HoleSets;
  QORListPtrQORAutoMidSurfaceJunctionSetBO _JunctionSets;
  QORListPtrQORAutoMidSurfaceMinimalZone _MinimalZones;
};

/// Joins the middles of walls by what the junction sets say.
class QORExport QORAutoMidSurfaceBodyCreator {
 public:
  explicit QORAutoMidSurfaceBodyCreator(QORkyvAutoMidSurfaceContext* iContext) : _Context(iContext) {}
  void AddJunctionSetBOs(const QORListPtrQORAutoMidSurfaceJunctionSetBO& iObjects) { _JunctionSetBOs.Append(iObjects); }
  void AddHoleSetBOs(const QORListPtrQORAutoMidSurfaceHoleSetBO& iObjects) { _HoleSetBOs.Append(iObjects); }
  /// A shell for each wall or more. S_FALSE: nothing is to be joined.
  long Run(QORPersistentBody* iMiddles);
  /// The walls round each hole go on to where they meet. S_FALSE: there is none, or all stay open.
  long CloseHoles(QORPersistentBody* iJoined);
  long GetResult(QORPersistentBody*& oBody) const { return oBody = _Result, S_OK; }

 private:
  QORkyvAutoMidSurfaceContext* const _Context;
  QORListPtrQORAutoMidSurfaceJunctionSetBO _JunctionSetBOs;
  QORListPtrQORAutoMidSurfaceHoleSetBO _HoleSetBOs;
  QORPersistentBody* _Result = nullptr;
};
