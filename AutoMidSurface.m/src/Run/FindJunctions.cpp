// The steps of the run that find where walls meet.
#include <algorithm>

#include "AutoMidSurface/MacroJunction.h"
#include "Base/Trace.h"
#include "Graph/GraphUtil.h"
#include "Graph/Parasites.h"
#include "Ground/WarningUtil.h"
#include "QORAutoMidSurfaceMessages.h"
#include "Run/Operation.h"
#include "Walls/FacesGroup.h"

using Graph = QORAutoMidSurfaceGraph;
using Operation = QORAutoMidSurfaceOpeImpl;
using Pilot = QORAutoMidSurfacePilot;

// Finds where walls meet by searching _Graph for patterns, and afterwards warns of junctions that
// were not built. Parasite patterns have their own pair of steps: detection fills
// _ParasitePatterns, and the filter then works on that list. RunPatternDetection runs the micro
// search, the macro search and the making of junction sets in that order, since the sets are made
// from both results. The results stay in _MicroJunctions and _MacroJunctions by type, where hole
// grouping, debug output and WarnOfJunctions pick them up.
long Operation::RunParasitePatternDetection() {
  const std::pair<int, short> kinds[] = {{Graph::ParasiteSquare, 1},
                                         {Graph::ParasiteCrossedT, 4},
                                         {Graph::ParasiteCrossedStool, 5},
                                         {Graph::ParasiteCrossedStairs, 8},
                                         {Graph::ParasiteCrossedL, 9}};
  // Levels add up: at 5 the square, the crossed T and the crossed stool are searched for, but not
  // the stairs (8) or the L (9).
  for (const auto& [type, level] : kinds)
    if (_Context->GetLevel(Pilot::ParasitePair) >= level) _Graph->SetParasitePatternToDetect(type);
  _Graph->RunParasitePatternDetection();
  _ParasitePatterns.RemoveAll();
  for (const auto& [type, level] : kinds) _Graph->GetResults(type, _ParasitePatterns);
  return S_OK;
}

long Operation::RunParasitePatternFilter() {
  for (QORAutoMidSurfaceParasitePattern* pattern : _ParasitePatterns) pattern->RemoveParasite();
  return S_OK;
}

long Operation::RunPatternDetection() {
  // Set before the search, so WarnOfJunctions doesn't start it a second time even if this run
  // fails or is stopped halfway.
  _HasJunctions = true;
  const bool exports = _Context->GetLevel(Pilot::ExportGraphAsGexf) == 1;
  // The graph is written twice when asked for, here before the search and again with true once the
  // patterns are known.
  if (exports) QORAutoMidSurfaceGraphUtil::ExportGraphAsGexf(_Graph.get(), false);
  if (const long result = RunMicroPatternDetection(); FAILED(result)) return result;
  if (IsStopped(44441600)) return E_ABORT;
  RunMacroPatternDetection();
  CreateJunctionSets();
  // Holes are of use only where junctions are joined by kind, so other ways of joining skip this
  // search.
  if (JoinsByKind()) {
    if (IsStopped(44441700)) return E_ABORT;
    RunHoleDetection();  // a part without corners has none
    if (const long result = RunHoleGrouping(); FAILED(result)) return result;
  }
  if (exports) QORAutoMidSurfaceGraphUtil::ExportGraphAsGexf(_Graph.get(), true);
  if (_Context->GetLevel(Pilot::DumpJunctionsToDoc) == 1) DumpJunctionsToDoc();
  if (_Context->_Debug.IsDebugJunctionsActive()) InstanciateJunctionsBodies();
  return S_OK;
}

long Operation::RunHoleDetection() { return _Graph->RunHoleDetection(); }

long Operation::RunHoleGrouping() {
  // These sets end with the method; InitMidSurfaceRun later asks for hole sets through the context
  // alone.
  QORListPtrQORAutoMidSurfaceHoleSet sets;
  QORListPtrQORAutoMidSurfaceJunction junctions;
  for (const auto& [type, list] : _MicroJunctions) junctions.Append(list);
  return QORAutoMidSurfaceGraphUtil::GroupHoles(_Context.get(), _Graph->GetHoles(), junctions, sets);
}

long Operation::RunMicroPatternDetection() {
  const bool hasManyBranches = _Context->GetLevel(Pilot::NPattern) >= 1;
  const bool crosses = !_Context->GetLevel(Pilot::DeactivateXJunctions);
  // Five branches need the NPattern level and must not be switched off on their own; six branches
  // follow the same rule with their own switch.
  const bool five = hasManyBranches && !_Context->GetLevel(Pilot::Deactivate5BranchJunctions);
  // Each kind stands with the condition under which it is searched for. With DeactivateXJunctions
  // set, neither X kind is, whatever XPattern says; without it, the smooth one still needs
  // XPattern at 5 or more.
  const std::pair<Graph::PatternType, bool> kinds[] = {
      {Graph::LJunction, true},
      {Graph::TJunction, true},
      {Graph::YJunction, true},
      {Graph::SimpleFreeFormJunction, true},
      {Graph::DoubleFreeFormJunction, true},
      {Graph::YCyclicJunction, _Context->GetLevel(Pilot::CyclicPattern) >= 1},
      {Graph::RibJunction, _Context->GetLevel(Pilot::RibPattern) >= 1},
      {Graph::YSmoothJunction, _Context->GetLevel(Pilot::YPattern) >= 8},
      {Graph::KJunction, _Context->GetLevel(Pilot::KPattern) >= 1},
      {Graph::HullJunction, _Context->GetLevel(Pilot::HullPattern) >= 1},
      {Graph::StructureJunction, _Context->_StructureContext.IsStructureDetectionActive()},
      {Graph::XJunction, crosses},
      {Graph::XSmoothJunction, crosses && _Context->GetLevel(Pilot::XPattern) >= 5},
      {Graph::FiveBranchBottomJunction, five},
      {Graph::FiveBranchJunction, five},
      {Graph::SixBranchJunction, hasManyBranches && !_Context->GetLevel(Pilot::Deactivate6BranchJunctions)},
      {Graph::DoubleReturnFreeForm, _Context->GetLevel(Pilot::ProfiledParts) >= 3 && _Context->_IsProfiledPart},
      {Graph::IndirectFreeForm, _Context->GetLevel(Pilot::ParasitePair) >= 9},
  };
  for (const auto& [type, isWanted] : kinds)
    if (isWanted) _Graph->SetPatternToDetect(type);
  // The code is kept and returned only at the end, so whatever was found is collected even when
  // the search reports a failure.
  const long result = _Graph->RunPatternDetection();
  _MicroJunctions.clear();
  // This goes over the values of the enumeration, not over the table above: a new kind is
  // collected only if its value lies between these two. Types without results get no entry in the
  // map.
  for (int type = Graph::RibJunction; type <= Graph::StructureJunction; type++)
    if (_Graph->GetNbResults(Graph::PatternType(type)))
      _Graph->GetResults(Graph::PatternType(type), _MicroJunctions[type]);
  return result;
}

long Operation::RunMacroPatternDetection() {
  const std::pair<Graph::MacroPatternType, bool> kinds[] = {
      {Graph::MacroLWithFreeFormJunction, true},
      {Graph::MacroTWithFreeFormJunction, true},
      {Graph::MacroRibJunction, _Context->GetLevel(Pilot::RibPattern) >= 1},
      {Graph::MacroLHoleJunction, _Context->GetLevel(Pilot::MacroPattern) >= 2},
      {Graph::MacroHullJunction, _Context->GetLevel(Pilot::HullPattern) >= 1},
      {Graph::MacroStructureJunction, _Context->_StructureContext.IsStructureDetectionActive()},
  };
  _MacroJunctions.clear();
  // MacroPattern is the main switch: at 0 nothing is asked for, not even the kinds marked true. At
  // 1 the L with a hole is still left out, as it needs 2.
  for (const auto& [type, isWanted] : kinds)
    if (isWanted && _Context->GetLevel(Pilot::MacroPattern) >= 1) _Graph->SetMacroPatternToDetect(type);
  const long result = _Graph->RunMacroPatternDetection();
  // Kinds that were not asked for are read too, so each type in the table has an entry here, if
  // perhaps an empty one.
  for (const auto& [type, isWanted] : kinds) _Graph->GetResults(type, _MacroJunctions[type]);
  return result;
}

// ------------------------------------------------------------------ for the eyes of a developer

void Operation::DumpJunctionsToDoc() const {
  QORVUXOutput& out = QORVUXOutput::GetDoc();
  out << "*** DumpJunctionsToDoc : START\n";
  // Writes one line per junction: 1 for micro or 0 for macro, its type, then a tag for each node.
  // A micro junction of type 3 on nodes tagged 12 and 15 gives "1 3 12 15".
  const auto write = [&](int iKind, int iType, const QORAutoMidSurfaceJunction* iJunction) {
    QORListPtrQORAutoMidSurfaceNode nodes;
    QORAutoMidSurfaceGraphUtil::GetNodesOfArcs(iJunction->GetListOfArcs(), nodes);
    out << iKind << " " << iType << " ";
    for (const QORAutoMidSurfaceNode* node : nodes)
      out << QORAutoMidSurfaceDebug::GetTag(node->GetSmoothSkin()[1]) << " ";
    out << "\n";
  };
  for (const auto& [type, junctions] : _MicroJunctions)
    for (const auto* junction : junctions) write(1, junction->GetType(), junction);
  for (const auto& [type, junctions] : _MacroJunctions)
    for (const auto* junction : junctions) write(0, junction->GetMacroType(), junction);
  out << "*** DumpJunctionsToDoc : END\n";
}

// The bodies returned are dropped; the calls are made only for what they do on the way.
void Operation::InstanciateJunctionsBodies() const {
  for (const auto& [type, junctions] : _MicroJunctions)
    for (const QORAutoMidSurfaceJunction* junction : junctions) junction->GetDebugBody();
  for (const auto& [type, junctions] : _MacroJunctions)
    for (const QORAutoMidSurfaceJunction* junction : junctions) junction->GetDebugBody();
  for (const QORAutoMidSurfaceParasitePattern* pattern : _ParasitePatterns) pattern->GetDebugBody();
}

// ------------------------------------------------------------------ what the result made of them

// Names the places where a partial result lies apart though all walls there have a middle. A framework with its dozens
// of ribs is named once.
void Operation::WarnOfJunctions() {
  // A run that was asked for zones alone has no joined middles to miss.
  if (GetStatus() != AutoMidSurface_PARTIAL || GetBuildOnlyMinimalZones()) return;
  // The search may have been left out of the run, so it is made up for here; if QORTry answers
  // true, no warnings are given.
  if (!_HasJunctions && QORTry([&] { RunPatternDetection(); })) return;
  QORListPtrQOREdge inFramework;
  for (const auto& [type, junctions] : _MicroJunctions)
    for (QORAutoMidSurfaceMicroJunction* junction : junctions) {
      QORListPtrQORAutoMidSurfaceFacesGroup walls;
      QORListPtrQOREdge edges;
      junction->GetFacesGroupsInvolved(walls);
      // Where a wall has no middle at all, the gap is not the junction's doing, so such junctions
      // are not named.
      const bool isComplete = std::all_of(walls.begin(), walls.end(), [&](QORAutoMidSurfaceFacesGroup* iWall) {
        return GetMiddleOfGroup(iWall).Size() > 0;
      });
      // Hull and structure junctions are left out. The edges are asked for last, so only for
      // junctions that passed all other tests.
      if (type != Graph::HullJunction && type != Graph::StructureJunction && isComplete && !junction->IsBuilt() &&
          SUCCEEDED(junction->GetConnectionEdgesToFollow(edges))) {
        const QORListPtrQORAutoMidSurfaceArc pairs = junction->GetListOfArcs(QORAutoMidSurfaceArc::Pair);
        // One wall in the framework is enough to move the edges to the common warning;
        // AppendUnique keeps an edge shared by several junctions from being listed twice.
        if (std::any_of(pairs.begin(), pairs.end(), [&](QORAutoMidSurfaceArc* iWall) {
              return _Context->_StructureContext.IsArcInStructure(iWall);
            }))
          inFramework.AppendUnique(edges);
        else
          QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceJunctionFailed, edges);
      }
    }
  if (inFramework.Size())
    QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(_Context.get(), QORMidSurfaceJunctionsFailed, inFramework);
}

const QORListPtrQORFace& Operation::GetMiddleOfGroup(QORAutoMidSurfaceFacesGroup* iGroup) {
  // Filled once and then only looked up. Whoever changes the result has to empty the map, or the
  // old faces are handed out.
  if (_MiddleOfGroup.empty() && GetResult()) {
    std::map<const QORAutoMidSurfacePairing*, QORAutoMidSurfaceFacesGroup*> groupOf;
    for (auto* group :
         _Context->GetElements<QORAutoMidSurfaceFacesGroup>(QORkyvAutoMidSurfaceAlgoElt::FacesGroupChain)) {
      Pairings pairings;
      group->GetPairings(pairings);
      // Turned round from group to pairing, so that each wall below finds its group by one lookup.
      // A pairing held by two groups would count for the later one.
      for (const QORAutoMidSurfacePairing* pairing : pairings) groupOf[pairing] = group;
    }
    // The null key holds the faces that belong to no wall. The reference is used while entries are
    // added below, so the map must be of a sort that leaves its entries in place.
    QORListPtrQORFace& between = _MiddleOfGroup[nullptr];
    between = GetResult()->GetFaces();
    for (const QORTopMiddle::Wall& wall : _Walls)
      for (QORFace* face : wall.faces) {
        // Starting from all faces, those of walls are taken out: of 10 faces with 7 on walls, 3
        // remain under the null key.
        between.RemoveValue(face);
        // A wall without a pairing, or whose pairing is in no group, ends the search at end(). Its
        // faces are then listed neither under a group nor under null.
        if (const auto group = groupOf.find(GetPairingOfWall(wall.pair)); group != groupOf.end())
          _MiddleOfGroup[group->second].AppendUnique(face);
      }
  }
  return _MiddleOfGroup[iGroup];
}
