// The steps of the run that build a zone for each wall, and join their middles by sets of junctions.
#include <algorithm>

#include "AutoMidSurface/MacroJunction.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentCellInfra.h"
#include "Run/Operation.h"
#include "Sets/BodyCreator.h"

using Graph = QORAutoMidSurfaceGraph;
using Operation = QORAutoMidSurfaceOpeImpl;
using Pilot = QORAutoMidSurfacePilot;

// Builds the zones of the walls, then joins their middles by junction sets and at last closes
// holes in the joined body. BuildMinimalZones creates _Oracle, which the later steps share, so it
// has to run before RunJunctionSets. CreateJunctionSets groups the junctions already found into
// _JunctionSets; InitMidSurfaceRun makes buildable objects of them, BuildObjects builds these, and
// the body creator puts them together.
long Operation::BuildMinimalZones() {
  if (!GetPersistentResultBody()) return E_FAIL;
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  _Oracle = std::make_unique<QORTopOracle>(GetTopData().GetSoftwareConfiguration(), *GetFactory()->GetTolerance(),
                                           infra.GetThreadContext(), infra.GetPersistentCellFactory());
  QORListPtrQORAutoMidSurfaceMinimalZone zones;
  QORListPtrQORAutoBaseBuildableObject objects;
  QORAutoMidSurfaceInitBOUtil::CreateMinimalZoneBOs(_Oracle.get(), _Context.get(), _Graph.get(), zones);
  for (QORAutoMidSurfaceMinimalZone* zone : zones) objects.Append(zone);
  BuildObjects(objects);
  return S_OK;
}

void Operation::BuildObjects(const QORListPtrQORAutoBaseBuildableObject& iObjects) {
  // Context and builder last for one batch only; what batches have in common goes through _Oracle.
  QORAutoBaseConstructionContext construction(_Oracle.get(), GetPersistentCellInfra().GetThreadContext());
  QORAutoBaseObjectBuilder builder(_Oracle.get(), &construction, true);
  builder.AppendObjects(iObjects, QORRawCollint());
  builder.Run();
}

// ------------------------------------------------------------------ junction sets

long Operation::CreateJunctionSets() {
  QORListPtrQORAutoMidSurfaceMicroJunction junctions;
  QORListPtrQORAutoMidSurfaceMacroJunction taking;
  for (const auto& [type, list] : _MicroJunctions) junctions.Append(list);
  for (const auto type : {Graph::MacroHullJunction, Graph::MacroStructureJunction})
    taking.Append(_MacroJunctions[type]);
  return QORAutoMidSurfaceInitBOUtil::CreateJunctionSets(_Context.get(), junctions, taking, _JunctionSets);
}

// Needs the solver level at zero and the Sorter level set. RunPatternDetection looks for holes
// only when this holds.
bool Operation::JoinsByKind() const {
  return !_Context->GetLevel(Pilot::UseJunctionSolverOpe) && _Context->GetLevel(Pilot::Sorter);
}

// What is to be built, and what waits for what.
long Operation::InitMidSurfaceRun(QORListPtrQORAutoMidSurfaceJunctionSetBO& oSets,
                                  QORListPtrQORAutoMidSurfaceHoleSetBO& oHoles) {
  QORListPtrQORAutoMidSurfaceMinimalZone zones;
  for (auto* zone :
       _Context->GetElements<QORAutoMidSurfaceMinimalZoneAlgoElt>(QORkyvAutoMidSurfaceAlgoElt::MinimalZoneChain))
    zones.Append(zone->_pMinimalZone.get());
  QORAutoMidSurfaceInitBOUtil::CreateJunctionSetBOs(_Oracle.get(), _Context.get(), _JunctionSets, oSets);
  // Without this level oHoles stays empty, and the second half of RunJunctionSets has nothing to
  // build.
  if (_Context->GetLevel(Pilot::MultiJunction))
    QORAutoMidSurfaceInitBOUtil::CreateHoleSetBOs(_Oracle.get(), _Context.get(), oHoles);
  QORAutoMidSurfaceBOSorter sorter;
  sorter.AddHoleSets(oHoles), sorter.AddJunctionSets(oSets), sorter.AddMinimalZones(zones);
  return sorter.Sort();
}

long Operation::RunJunctionSets(QORPersistentBody*& ioMiddle) {
  // One wall without faces is enough to give up before anything is built. S_FALSE counts as
  // success, and ioMiddle stays as it was.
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
    // The body is replaced only by a different one. The answer is still true when the creator
    // hands back the body already held, so the work on holes goes on.
    if (made && made != ioMiddle) ReplaceResult(ioMiddle, made);
    return made != nullptr;
  };
  build(sets);
  creator.AddJunctionSetBOs(sets);
  const long code = creator.Run(ioMiddle);
  // Without a body there is nothing to cut or fill holes in, so the creator's own code goes out.
  if (!take()) return code;
  build(holes);  // in the joined middle
  creator.AddHoleSetBOs(holes);
  // What comes of the holes doesn't change the code returned: if no new body is made, the joined
  // middle from the first round stays.
  creator.CloseHoles(ioMiddle);
  take();
  return S_OK;
}
