#include "AutoMidSurface/BodyCreator.h"

#include <algorithm>
#include <memory>

#include "AutoMidSurface/Context.h"
#include "AutoMidSurface/MacroJunction.h"
#include "AutoMidSurface/OpUtil.h"
#include "AutoMidSurface/Operation.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentCellInfra.h"

using Graph = QORAutoMidSurfaceGraph;
using JunctionSet = QORAutoMidSurfaceJunctionSet;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Pilot = QORAutoMidSurfacePilot;
using SetBO = QORAutoMidSurfaceJunctionSetBO;

// ------------------------------------------------------------------ sets

long QORAutoMidSurfaceJunctionSorter::SortJunctionsForReconnection() {
  Micros left = _listOfJunctions;
  while (left.Size()) {
    auto* const set = new JunctionSet(_context, JunctionSet::GetTypeFor(*left[1]));
    set->AddJunction(left[1]);
    for (int i = 1; i <= set->GetNbJunctions() && set->GetType() == Graph::LJunction; i++)
      for (QORAutoMidSurfaceMicroJunction* junction : left)
        if (set->ListJunctions()[i]->IsSharingArcsWith(junction)) set->AddJunction(junction);
    left.Remove(set->ListJunctions());
    _listOfJunctionSets.Append(set);
  }
  return S_OK;
}

long QORAutoMidSurfaceInitBOUtil::CreateJunctionSets(QORkyvAutoMidSurfaceContext* iContext, const Micros& iJunctions,
                                                     const QORListPtrQORAutoMidSurfaceMacroJunction& iMacroJunctions,
                                                     QORListPtrQORAutoMidSurfaceJunctionSet& oSets) {
  Micros junctions = iJunctions;
  for (const QORAutoMidSurfaceMacroJunction* macro : iMacroJunctions) {
    Micros members;
    macro->GetListOfMicroJunctions(members);
    for (QORAutoMidSurfaceMicroJunction* member : members)
      if (member->GetType() != Graph::HullJunction && member->GetType() != Graph::StructureJunction)
        junctions.RemoveValue(member);
  }
  QORAutoMidSurfaceJunctionSorter sorter(iContext);
  sorter.AddJunctions(junctions);
  const long result = sorter.SortJunctionsForReconnection();
  return oSets = sorter.GetListOfJunctionSets(), result;
}

long QORAutoMidSurfaceOpeImpl::CreateJunctionSets() {
  Micros junctions;
  QORListPtrQORAutoMidSurfaceMacroJunction taking;
  for (const auto& [type, list] : _MicroJunctions) junctions.Append(list);
  taking.Append(GetMacroPatterns(Graph::MacroHullJunction));
  taking.Append(GetMacroPatterns(Graph::MacroStructureJunction));
  return QORAutoMidSurfaceInitBOUtil::CreateJunctionSets(_Context.get(), junctions, taking, _JunctionSets);
}

// ------------------------------------------------------------------ what is built of them

namespace {

template <class Class>
SetBO* Make(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext, JunctionSet* iSet) {
  return new Class(iOracle, iContext, iSet);
}

SetBO* (*MakerOf(const QORkyvAutoMidSurfaceContext& iContext, int iType))(QORTopOracle*, QORkyvAutoMidSurfaceContext*,
                                                                          JunctionSet*) {
  const auto knows = [&](Pilot::Versioning iTopic, short iLevel = 1) { return iContext.GetLevel(iTopic) >= iLevel; };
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

}  // namespace

long QORAutoMidSurfaceInitBOUtil::CreateMinimalZoneBOs(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                                       const Graph* iGraph,
                                                       QORListPtrQORAutoMidSurfaceMinimalZone& oZones) {
  oZones.RemoveAll();
  if (!iContext || !iGraph) return E_INVALIDARG;
  for (QORAutoMidSurfaceArc* arc : iGraph->ListArcs()) {
    if (arc->GetFlag() != QORAutoMidSurfaceArc::Pair) continue;
    oZones.Append(new QORAutoMidSurfaceMinimalZone(iOracle, iContext));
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
  for (auto* set : iContext->GetElements<QORAutoMidSurfaceHoleSet>(QORkyvAutoMidSurfaceAlgoElt::HoleSetChain)) {
    oObjects.Append(new QORAutoMidSurfaceHoleSetBO(iOracle, iContext, set));
    oObjects[oObjects.Size()]->CreateConstructor();
  }
  return S_OK;
}

bool QORAutoMidSurfaceBOSorter::HaveCommonJunctions(const QORAutoMidSurfaceHoleSetBO* iHoles, const SetBO* iSet) {
  return std::ranges::any_of(iHoles->GetHoleSet()->GetListOfJunction(), [&](QORAutoMidSurfaceJunction* iJunction) {
    return iSet->GetJunctionSet()->ListJunctions().Locate(iJunction) > 0;
  });
}

long QORAutoMidSurfaceBOSorter::Sort() {
  if (!_MinimalZones.Size()) return E_INVALIDARG;
  for (SetBO* set : _JunctionSets) {
    // A hull or framework has taken in corners with walls that are none of its own.
    const int type = set->GetJunctionSet()->GetType();
    AddExpectedMinimalZones(set, set->GetJunctionSet()->ListJunctions(),
                            type == Graph::HullJunction || type == Graph::StructureJunction);
  }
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
  for (QORAutoMidSurfaceMinimalZone* zone : _MinimalZones)
    if (iAll || walls.Locate(zone->GetPairArc())) ioSet->AddExpectedMinimalZone(zone);
}

void QORAutoMidSurfaceBOSorter::AddExpectedJunctionSets(QORAutoMidSurfaceHoleSetBO* ioHoles) const {
  for (SetBO* set : _JunctionSets)
    if (HaveCommonJunctions(ioHoles, set)) ioHoles->AddExpectedJunctionSet(set);
}

// ------------------------------------------------------------------ the joined middle

long QORAutoMidSurfaceBodyCreator::Run(QORPersistentBody* iMiddles) {
  _Result = nullptr;
  if (!_Context || !iMiddles || !iMiddles->GetBody()) return E_POINTER;
  std::vector<QORMidSurfaceJunctionInput> inputs;
  for (const SetBO* set : _JunctionSetBOs) std::ranges::copy(set->GetJunctionInputs(), std::back_inserter(inputs));
  if (inputs.empty()) return S_FALSE;
  QORListPtrQORMidSurfaceJunctionInput junctions;
  for (QORMidSurfaceJunctionInput& input : inputs) junctions.Append(&input);
  QORListPtrQORPersistentEdge seams, lateral;
  const long code = QORAutoMidSurfaceOpUtil::RunJunctionSolver(_Context, iMiddles, junctions, _Result, seams, lateral);
  if (code != S_OK) return code;
  _Context->AddJunctionEdges(seams);
  _Context->AddLateralJunctionEdges(lateral);
  return S_OK;
}

long QORAutoMidSurfaceBodyCreator::CloseHoles(QORPersistentBody* iJoined) {
  _Result = iJoined;
  if (!_Context || !iJoined || !iJoined->GetBody()) return E_POINTER;
  for (QORAutoMidSurfaceHoleSetBO* set : _HoleSetBOs)
    for (const QORAutoMidSurfaceHoleResolution& hole : set->_Resolutions) {
      QORPersistentBody* closed = nullptr;
      if (QORAutoMidSurfaceOpUtil::RunAutoSkinFiller(_Context, _Result, hole._Border, closed, &hole._Center) != S_OK)
        continue;
      set->_NbConnectionsFilled += int(hole._Connections.size());
      if (_Result != iJoined) _Context->RemoveAtEnd(_Result);
      _Result = closed;
    }
  if (_Result == iJoined) return S_FALSE;
  QORPersistentBody* simple = nullptr;
  if (QORAutoMidSurfaceOpUtil::RunSimplify(_Context, _Result, iJoined->GetBody(), simple) == S_OK && simple) {
    _Context->RemoveAtEnd(_Result);
    _Result = simple;
  }
  return S_OK;
}

// ------------------------------------------------------------------ their place in the run

bool QORAutoMidSurfaceOpeImpl::JoinsByKind() const {
  return !_Context->GetLevel(Pilot::UseJunctionSolverOpe) && _Context->GetLevel(Pilot::Sorter);
}

// What is to be built, and what waits for what.
long QORAutoMidSurfaceOpeImpl::InitMidSurfaceRun(QORListPtrQORAutoMidSurfaceJunctionSetBO& oSets,
                                                 QORListPtrQORAutoMidSurfaceHoleSetBO& oHoles) {
  QORListPtrQORAutoMidSurfaceMinimalZone zones;
  for (auto* zone :
       _Context->GetElements<QORAutoMidSurfaceMinimalZoneAlgoElt>(QORkyvAutoMidSurfaceAlgoElt::MinimalZoneChain))
    zones.Append(zone->_pMinimalZone.get());
  QORAutoMidSurfaceInitBOUtil::CreateJunctionSetBOs(_Oracle.get(), _Context.get(), _JunctionSets, oSets);
  if (_Context->GetLevel(Pilot::MultiJunction))
    QORAutoMidSurfaceInitBOUtil::CreateHoleSetBOs(_Oracle.get(), _Context.get(), oHoles);
  QORAutoMidSurfaceBOSorter sorter;
  sorter.AddHoleSets(oHoles), sorter.AddJunctionSets(oSets), sorter.AddMinimalZones(zones);
  return sorter.Sort();
}

long QORAutoMidSurfaceOpeImpl::RunJunctionSets(QORPersistentBody*& ioMiddle) {
  if (std::ranges::any_of(_Walls, [](const auto& iWall) { return iWall.faces.empty(); })) return S_FALSE;  // in vain
  QORListPtrQORAutoMidSurfaceJunctionSetBO sets;
  QORListPtrQORAutoMidSurfaceHoleSetBO holes;
  if (FAILED(InitMidSurfaceRun(sets, holes))) return E_FAIL;
  const auto build = [&](const auto& iObjects) {
    QORListPtrQORAutoBaseBuildableObject objects;
    for (auto* object : iObjects) objects.Append(object);
    BuildObjects(objects);
  };
  QORAutoMidSurfaceBodyCreator creator(_Context.get());
  const auto take = [&] {
    QORPersistentBody* made = nullptr;
    creator.GetResult(made);
    if (made && made != ioMiddle) ReplaceResult(ioMiddle, made);
    return made != nullptr;
  };
  build(sets);
  creator.AddJunctionSetBOs(sets);
  const long code = creator.Run(ioMiddle);
  if (!take()) return code;
  build(holes);  // in the joined middle
  creator.AddHoleSetBOs(holes);
  creator.CloseHoles(ioMiddle);
  take();
  return S_OK;
}
