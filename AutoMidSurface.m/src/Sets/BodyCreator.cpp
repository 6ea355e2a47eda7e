/*
 * Sorts junctions into sets, makes the objects that build zones, junctions and holes, notes which
 * of them wait for which, and joins the middles into one body. The Sorter takes junctions away
 * level by level, those with the fewest neighbours first. For each set the type and the levels of
 * the context choose a maker, and the BOSorter then tells each object which zones and junction
 * sets it has to expect. At the end Run() joins the middles at the junctions and CloseHoles()
 * fills what is left open in a joined body, both leaving their outcome in _Result.
 */
#include "Sets/BodyCreator.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>

#include "AutoMidSurface/MacroJunction.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/Context.h"
#include "Mend/OpUtil.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/ShapeUtilities.h"

using Graph = QORAutoMidSurfaceGraph;
using JunctionSet = QORAutoMidSurfaceJunctionSet;
using Micro = QORAutoMidSurfaceMicroJunction;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Pilot = QORAutoMidSurfacePilot;
using SetBO = QORAutoMidSurfaceJunctionSetBO;
using Sorter = QORAutoMidSurfaceJunctionSorter;

// ------------------------------------------------------------------ sets

bool Sorter::AreNeighbours(const Micro* iOne, const Micro* iOther) const {
  QORListPtrQORAutoMidSurfaceArc common;
  QORListPtrQOREdge edges, others;
  iOne->IsSharingArcsWith(iOther, &common);
  // Arcs that are mere edges do not make neighbours; at least one shared arc has to be of another
  // kind.
  const bool shareWall = std::ranges::any_of(
      common, [](const QORAutoMidSurfaceArc* iArc) { return iArc->GetFlag() != QORAutoMidSurfaceArc::Edge; });
  // Below level 4 a shared wall is enough. From there on the edges to follow must touch as well,
  // and a junction that cannot name its edges is nobody's neighbour.
  if (!shareWall || _context->GetLevel(Pilot::LPattern) < 4) return shareWall;
  return SUCCEEDED(iOne->GetConnectionEdgesToFollow(edges)) && SUCCEEDED(iOther->GetConnectionEdgesToFollow(others)) &&
         QORGMLumoShapeUtilities::AreConnected(edges, others);
}

std::vector<Sorter::Places> Sorter::FindNeighbours() const {
  // The list counts from 1, so the entry at 0 stays empty and the numbers of junctions serve as
  // indices. Each pair is tested once and entered on both sides.
  std::vector<Places> around(size_t(_listOfJunctions.Size()) + 1);
  for (int i = 1; i <= _listOfJunctions.Size(); i++)
    for (int k = i + 1; k <= _listOfJunctions.Size(); k++)
      if (AreNeighbours(_listOfJunctions[i], _listOfJunctions[k])) around[i].insert(k), around[k].insert(i);
  return around;
}

/// All of one kind, and one of them beside all others.
bool Sorter::IsStar(const Places& iLeft, const std::vector<Places>& iAround) const {
  // iLeft must not be empty, as its first entry is read; the loop in
  // SortJunctionsForReconnection() sees to that.
  const auto type = _listOfJunctions[*iLeft.begin()]->GetType();
  // The second test holds only if iAround no longer names junctions already taken: with four left,
  // the middle one has three neighbours. A single junction is a star too, as 0 + 1 equals 1.
  return std::ranges::all_of(iLeft, [&](int iOne) { return _listOfJunctions[iOne]->GetType() == type; }) &&
         std::ranges::any_of(iLeft, [&](int iOne) { return iAround[iOne].size() + 1 == iLeft.size(); });
}

// Starts a set whose type follows from its first junction. It is listed at once, and the caller
// may go on adding to it.
JunctionSet* Sorter::Add(int iJunction, int iLevel) {
  auto* const set = new JunctionSet(_context, JunctionSet::GetTypeFor(*_listOfJunctions[iJunction]));
  set->AddJunction(_listOfJunctions[iJunction]);
  set->SetComplexityLevel(iLevel);
  _listOfJunctionSets.Append(set);
  return set;
}

// Each junction of the group joins a set made earlier in this call or starts its own. The highest
// level given is returned, so that the caller can go on above it.
int Sorter::AddSetsOf(const Places& iGroup, const std::vector<Places>& iAround, int iLevel) {
  // How much later each kind is joined than others of its group.
  static const std::map<int, int> later = {{Graph::SimpleFreeFormJunction, 0},
                                           {Graph::DoubleFreeFormJunction, 1},
                                           {Graph::LJunction, 2},
                                           {Graph::YJunction, 3},
                                           {Graph::XJunction, 4},
                                           {Graph::TJunction, 5},
                                           {Graph::KJunction, 6}};
  std::vector<std::pair<JunctionSet*, Places>> made;  // with what lies round the first junction of each
  int highest = iLevel;
  for (const int junction : iGroup) {
    // The junction itself belongs to its surroundings; otherwise two neighbours with the same
    // others round them would never match, as each would miss itself.
    Places near = iAround[junction];
    near.insert(junction);
    bool isTaken = false;
    // All of a group have equally many neighbours, so including the surroundings of a set's first
    // junction means having the same ones. Three that all touch each other can share a set; in a
    // ring of four the surroundings differ and each starts its own. A set may still refuse a
    // junction, and only S_OK counts as taken.
    for (const auto& [set, round] : made)
      isTaken |= std::ranges::includes(near, round) && set->AddJunction(_listOfJunctions[junction]) == S_OK;
    if (isTaken) continue;
    const auto known = later.find(_listOfJunctions[junction]->GetType());
    // In a group at level 3 an X junction gets 3 + 4 = 7. Kinds that are not in the table get 0,
    // whatever the level of their group.
    const int level = known == later.end() ? 0 : iLevel + known->second;
    made.emplace_back(Add(junction, level), near);
    // Starts from iLevel, so a group of kinds outside the table does not lower the level.
    highest = std::max(highest, level);
  }
  return highest;
}

long Sorter::SortJunctionsForReconnection() {
  _context->_Debug.WriteTitle("Start : Sort junctions for reconnection ");
  std::vector<Places> around = FindNeighbours();
  Places left;
  for (int i = 1; i <= _listOfJunctions.Size(); i++) left.insert(i);
  // Each round takes at least one junction, so the loop ends. Four L junctions in a row are no
  // star at first: the two ends, with one neighbour each, make a set apiece at level 1 + 2 = 3.
  // The two in the middle are then a star and share a set at level 4.
  for (int level = 1; !left.empty(); level++) {
    if (IsStar(left, around)) {
      JunctionSet* const set = Add(*left.begin(), level);
      for (const int junction : left) set->AddJunction(_listOfJunctions[junction]);
      break;
    }
    const auto countAround = [&](int iJunction) { return around[iJunction].size(); };
    const size_t least = countAround(*std::ranges::min_element(left, {}, countAround));
    // The group is gathered before anything is taken away, since removal changes the counts it is
    // chosen by.
    Places group;
    std::ranges::copy_if(left, std::inserter(group, group.end()),
                         [&](int iJunction) { return countAround(iJunction) == least; });
    // The step of the loop adds 1 to the highest level used, so later groups start above all sets
    // of this one: after a K junction at 7 the next starts at 8.
    level = AddSetsOf(group, around, level);
    for (const int junction : group) {
      left.erase(junction);
      // Has to follow AddSetsOf(), which still needs the relations within the group. From now on
      // only junctions that are left count as neighbours, which IsStar() and the next choice rely
      // on. No junction is its own neighbour, so the list being walked is not the one changed.
      for (const int other : around[junction]) around[other].erase(junction);
    }
  }
  _context->_Debug.WriteTitle("End : Sort junctions for reconnection ");
  return S_OK;
}

long QORAutoMidSurfaceInitBOUtil::CreateJunctionSets(QORkyvAutoMidSurfaceContext* iContext, const Micros& iJunctions,
                                                     const QORListPtrQORAutoMidSurfaceMacroJunction& iMacroJunctions,
                                                     QORListPtrQORAutoMidSurfaceJunctionSet& oSets) {
  // Works on a copy, as junctions are taken out below and the caller's list must stay whole.
  Micros junctions = iJunctions;
  for (const QORAutoMidSurfaceMacroJunction* macro : iMacroJunctions) {
    Micros members;
    macro->GetListOfMicroJunctions(members);
    // Of the members of a macro junction only those of a hull or structure stay in the list; the
    // others get no set here.
    for (QORAutoMidSurfaceMicroJunction* member : members)
      if (member->GetType() != Graph::HullJunction && member->GetType() != Graph::StructureJunction)
        junctions.RemoveValue(member);
  }
  // Corners hang together; what is of another kind stands alone.
  const bool sortsAll = iContext->GetLevel(Pilot::Sorter) < 1;
  Micros sorted;
  for (Micro* junction : junctions)
    if (sortsAll || junction->GetType() == Graph::LJunction) sorted.AppendUnique(junction);
  junctions.Remove(sorted);
  Sorter sorter(iContext);
  sorter.AddJunctions(sorted);
  const long result = sorter.SortJunctionsForReconnection();
  // The sorted sets come first, in the order in which they were made; the single ones are appended
  // behind them.
  oSets = sorter.GetListOfJunctionSets();
  for (Micro* junction : junctions) {
    oSets.Append(new JunctionSet(iContext, JunctionSet::GetTypeFor(*junction)));
    // Lists count from 1, so the entry at Size() is the one just appended.
    oSets[oSets.Size()]->AddJunction(junction);
  }
  return result;
}

// ------------------------------------------------------------------ what is built of them

namespace {

template <class Class>
SetBO* Make(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext, JunctionSet* iSet) {
  return new Class(iOracle, iContext, iSet);
}

// Gives the function that makes the object for a type of set, or null if the levels of the context
// know no pattern for it.
SetBO* (*MakerOf(const QORkyvAutoMidSurfaceContext& iContext, int iType))(QORTopOracle*, QORkyvAutoMidSurfaceContext*,
                                                                          JunctionSet*) {
  const auto knows = [&](Pilot::Versioning iTopic, short iLevel = 1) { return iContext.GetLevel(iTopic) >= iLevel; };
  // The makers for N branches go before those for one pattern: with NPattern on, the levels of
  // YPattern, XPattern and KPattern are not asked. With it off, types of five and six branches
  // have no maker at all.
  const bool hasManyBranches = knows(Pilot::NPattern);
  switch (iType) {
    case Graph::LJunction:
      return Make<QORAutoMidSurfaceLJunctionSetBO>;
    case Graph::TJunction:
      return Make<QORAutoMidSurfaceTJunctionSetBO>;
    case Graph::FreeFormJunction:
    case Graph::SimpleFreeFormJunction:
      return Make<QORAutoMidSurfaceFreeFormJunctionSetBO>;
    case Graph::YJunction:
    case Graph::YCyclicJunction:
    case Graph::YSmoothJunction:
      return hasManyBranches          ? Make<QORAutoMidSurfaceNBranchJunctionSetBO>
             : knows(Pilot::YPattern) ? Make<QORAutoMidSurfaceYJunctionSetBO>
                                      : nullptr;
    case Graph::XJunction:
    case Graph::XSmoothJunction:
      return hasManyBranches          ? Make<QORAutoMidSurfaceNBranchJunctionSetBO>
             : knows(Pilot::XPattern) ? Make<QORAutoMidSurfaceXJunctionSetBO>
                                      : nullptr;
    case Graph::FiveBranchJunction:
    case Graph::SixBranchJunction:
      return hasManyBranches ? Make<QORAutoMidSurfaceNBranchJunctionSetBO> : nullptr;
    case Graph::KJunction:
      return hasManyBranches          ? Make<QORAutoMidSurfaceNBranchBottomJunctionSetBO>
             : knows(Pilot::KPattern) ? Make<QORAutoMidSurfaceKJunctionSetBO>
                                      : nullptr;
    case Graph::FiveBranchBottomJunction:
      return hasManyBranches ? Make<QORAutoMidSurfaceNBranchBottomJunctionSetBO> : nullptr;
    case Graph::RibJunction:
      return Make<QORAutoMidSurfaceRibJunctionSetBO>;
    case Graph::HullJunction:
      return Make<QORAutoMidSurfaceHullJunctionSetBO>;
    case Graph::StructureJunction:
      return Make<QORAutoMidSurfaceStructureJunctionSetBO>;
    default:
      return nullptr;
  }
}

/// What a wall belongs to that is no zone of its own; null: nothing.
const char* FindTaker(const QORkyvAutoMidSurfaceContext& iContext, QORAutoMidSurfaceArc* iWall) {
  using Node = QORAutoMidSurfaceNode;
  Node *one, *other;
  iWall->GetNodes(one, other);
  // Both ends need an orientation, and a different one. Flags of 1 and 2 lead across; 0 and 1 do
  // not, as 0 means none here.
  const bool leadsAcross = one->GetOrientationFlag() && other->GetOrientationFlag() &&
                           one->GetOrientationFlag() != other->GetOrientationFlag();
  // The structure is asked first, so a wall that would fit both is reported as taken by it and not
  // by the hull.
  if (iContext.GetLevel(Pilot::StructurePattern) && (leadsAcross || iContext._StructureContext.IsArcAbsorbed(iWall)))
    return "Structure";
  // True if exactly one end is on the inner hull; a wall with both ends there, or neither, is not
  // meant.
  const bool isOfHull = (one->GetHullFlag() == Node::InnerHull) != (other->GetHullFlag() == Node::InnerHull);
  return iContext.GetLevel(Pilot::HullPattern) && isOfHull ? "Hull" : nullptr;
}

}  // namespace

long QORAutoMidSurfaceInitBOUtil::CreateMinimalZoneBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                                       const Graph* iGraph,
                                                       QORListPtrQORAutoMidSurfaceMinimalZone& oZones) {
  // Emptied before the arguments are tested, so that the caller finds no old zones after a failure
  // either.
  oZones.RemoveAll();
  if (!iContext || !iGraph) return E_INVALIDARG;
  for (QORAutoMidSurfaceArc* arc : iGraph->ListArcs()) {
    if (arc->GetFlag() != QORAutoMidSurfaceArc::Pair) continue;
    // A wall taken in by a structure or hull gets no zone, so its arc has no object from here.
    if (const char* const taker = FindTaker(*iContext, arc)) {
      QORVUXOutput::GetOut() << " MinimalZone absorbed by the " << taker << " - Skipped.\n";
      continue;
    }
    oZones.Append(new QORAutoMidSurfaceMinimalZone(iOracle, iContext));
    // The zone is given its arc before its constructor is created.
    oZones[oZones.Size()]->SetPairArc(arc);
    oZones[oZones.Size()]->CreateConstructor();
  }
  return S_OK;
}

long QORAutoMidSurfaceInitBOUtil::CreateJunctionSetBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                                       const QORListPtrQORAutoMidSurfaceJunctionSet& iSets,
                                                       QORListPtrQORAutoMidSurfaceJunctionSetBO& oObjects) {
  oObjects.RemoveAll();
  if (!iContext) return E_INVALIDARG;
  // Sets without a maker are passed over without an error. There may thus be fewer objects than
  // sets, and their positions in the two lists need not agree.
  for (JunctionSet* set : iSets)
    if (auto* const make = MakerOf(*iContext, set->GetType())) {
      oObjects.Append(make(iOracle, iContext, set));
      oObjects[oObjects.Size()]->CreateConstructor();
    }
  return S_OK;
}

long QORAutoMidSurfaceInitBOUtil::CreateHoleSetBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                                   QORListPtrQORAutoMidSurfaceHoleSetBO& oObjects) {
  oObjects.RemoveAll();
  if (!iContext) return E_INVALIDARG;
  // Hole sets come from the context, not from an argument as junction sets do, and each one gets
  // an object.
  for (auto* set : iContext->GetElements<QORAutoMidSurfaceHoleSet>(QORkyvAutoMidSurfaceAlgoElt::HoleSetChain)) {
    oObjects.Append(new QORAutoMidSurfaceHoleSetBO(iOracle, iContext, set));
    oObjects[oObjects.Size()]->CreateConstructor();
  }
  return S_OK;
}

bool QORAutoMidSurfaceBOSorter::HaveCommonJunctions(const QORAutoMidSurfaceHoleSetBO* iHoles, const SetBO* iSet) {
  // One junction in common is enough. Locate() gives a position counted from 1, and 0 if there is
  // none.
  return std::ranges::any_of(iHoles->GetHoleSet()->GetListOfJunction(), [&](QORAutoMidSurfaceJunction* iJunction) {
    return iSet->GetJunctionSet()->ListJunctions().Locate(iJunction) > 0;
  });
}

long QORAutoMidSurfaceBOSorter::Sort() {
  // Without zones there is nothing that the sets could wait for.
  if (!_MinimalZones.Size()) return E_INVALIDARG;
  for (SetBO* set : _JunctionSets) {
    // A hull or framework has taken in corners with walls that are none of its own.
    const int type = set->GetJunctionSet()->GetType();
    // The last argument makes a hull or structure wait for all zones, not only for those at its
    // own junctions.
    AddExpectedMinimalZones(set, set->GetJunctionSet()->ListJunctions(),
                            type == Graph::HullJunction || type == Graph::StructureJunction);
  }
  // Sets of holes wait for the zones at their junctions and also for the junction sets that share
  // one of these.
  for (QORAutoMidSurfaceHoleSetBO* holes : _HoleSets) {
    AddExpectedMinimalZones(holes, holes->GetHoleSet()->GetListOfJunction(), false);
    AddExpectedJunctionSets(holes);
  }
  return S_OK;
}

void QORAutoMidSurfaceBOSorter::AddExpectedMinimalZones(QORAutoMidSurfaceMZDependantBO* ioSet,
                                                        const QORListPtrQORAutoMidSurfaceJunction& iJunctions,
                                                        bool iAll) const {
  QORListPtrQORAutoMidSurfaceArc walls;
  for (const QORAutoMidSurfaceJunction* junction : iJunctions)
    walls.AppendUnique(junction->GetListOfArcs(QORAutoMidSurfaceArc::Pair));
  // Zones are found by their arc: of the walls that meet at the junctions, those without a zone
  // simply add nothing to wait for.
  for (QORAutoMidSurfaceMinimalZone* zone : _MinimalZones)
    if (iAll || walls.Locate(zone->GetPairArc())) ioSet->AddExpectedMinimalZone(zone);
}

void QORAutoMidSurfaceBOSorter::AddExpectedJunctionSets(QORAutoMidSurfaceHoleSetBO* ioHoles) const {
  for (SetBO* set : _JunctionSets)
    if (HaveCommonJunctions(ioHoles, set)) ioHoles->AddExpectedJunctionSet(set);
}

// ------------------------------------------------------------------ the joined middle

long QORAutoMidSurfaceBodyCreator::Run(QORPersistentBody* iMiddles) {
  // Cleared first, so that no body from an earlier run is left when this one stops early.
  _Result = nullptr;
  if (!_Context || !iMiddles || !iMiddles->GetBody()) return E_POINTER;
  std::vector<QORMidSurfaceJunctionInput> inputs;
  for (const SetBO* set : _JunctionSetBOs) std::ranges::copy(set->GetJunctionInputs(), std::back_inserter(inputs));
  // No junctions is no error: S_FALSE tells that nothing was joined, and _Result stays null.
  if (inputs.empty()) return S_FALSE;
  QORListPtrQORMidSurfaceJunctionInput junctions;
  // The list points into the vector, so it is filled only once the vector is complete; growing
  // could move the inputs and leave the pointers dangling.
  for (QORMidSurfaceJunctionInput& input : inputs) junctions.Append(&input);
  QORListPtrQORPersistentEdge seams, lateral;
  const long code = QORAutoMidSurfaceOpUtil::RunJunctionSolver(_Context, iMiddles, junctions, _Result, seams, lateral);
  if (code != S_OK) return code;
  // The edges are handed to the context only after the solver has returned S_OK.
  _Context->AddJunctionEdges(seams);
  _Context->AddLateralJunctionEdges(lateral);
  return S_OK;
}

long QORAutoMidSurfaceBodyCreator::CloseHoles(QORPersistentBody* iJoined) {
  // The joined body is the result until a hole has been closed, so that callers have a body even
  // if nothing can be filled.
  _Result = iJoined;
  if (!_Context || !iJoined || !iJoined->GetBody()) return E_POINTER;
  for (QORAutoMidSurfaceHoleSetBO* set : _HoleSetBOs)
    for (const QORAutoMidSurfaceHoleResolution& hole : set->_Resolutions) {
      QORPersistentBody* closed = nullptr;
      // Each filling starts from the body the last one gave. A hole that fails is passed over, and
      // the next is tried on the same body.
      if (QORAutoMidSurfaceOpUtil::RunAutoSkinFiller(_Context, _Result, hole._Border, closed, &hole._Center) != S_OK)
        continue;
      set->_NbConnectionsFilled += int(hole._Connections.size());
      // Bodies in between are given up for removal before _Result lets go of them. The body that
      // came in is the caller's and is spared.
      if (_Result != iJoined) _Context->RemoveAtEnd(_Result);
      _Result = closed;
    }
  // Still the same body means that no hole was closed, and there is nothing to simplify.
  if (_Result == iJoined) return S_FALSE;
  QORPersistentBody* simple = nullptr;
  // Simplifying is a bonus: if it fails, the filled body stays the result and the call still
  // returns S_OK.
  if (QORAutoMidSurfaceOpUtil::RunSimplify(_Context, _Result, iJoined->GetBody(), simple) == S_OK && simple) {
    _Context->RemoveAtEnd(_Result);
    _Result = simple;
  }
  return S_OK;
}
