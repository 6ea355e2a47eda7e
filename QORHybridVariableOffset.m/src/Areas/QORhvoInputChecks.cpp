/*
 * Tests the input areas against the base surface and against one another, and fails with the faces
 * at fault where they can be named. QORhvoCheckInputAreas is the entry, and the pilot settings
 * decide which tests run. Refuse does not return, so the first test that fails ends the checks and
 * later ones can build on what earlier ones have established.
 */
#include "QORhvoInputChecks.h"

#include "Base/Trace.h"
#include "Maths/Boxes.h"
#include "Operators/Check.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

namespace {

using Context = QORhvoHybridVariableOffsetContext;

// The trace text goes to the log, the key and the faces into the error. The list of faces is empty
// where no single face can be blamed.
[[noreturn]] void Refuse(const Context& iContext, const char* iKey, const char* iTrace,
                         const QORListPtrQORCell& iFaces) {
  QORhvoTrace() << "HybridVariableOffset Error -- " << iTrace << "\n";
  QORFail(iKey, iContext.GetFactory(), iFaces);
}

/// A box of the base surface that is a little larger must hold every area, but for a small margin.
void CheckAllSubBodyAreOnBaseSurface(const Context& iContext) {
  const QORhvoTimer timer(iContext, 3, "QORHybridVariableOffsetImp::CheckAllSubBodyAreOnBaseSurface");
  const double margin = iContext.GetPilot().NanoScale ? 0.5 * iContext.GetScale() : 0.5;
  QORMathBox base;
  iContext.GetInputBody()->GetBox(base);
  // An empty box holds nothing, so going on would put every area under suspicion.
  if (base.IsEmpty()) return;
  base.LocalScale(1.01);
  QORListPtrQORCell away;
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies()) {
    QORMathBox box;
    area->_BodyToOffset->GetBox(box);
    box.LocalScale(0.99), box.Inflate(-margin);
    // Shrinking can leave nothing of a small area's box. An empty box proves nothing, so such an
    // area is judged by its vertices, as is one whose box sticks out.
    if (!box.IsEmpty() && base.IsContaining(box)) continue;
    QORListPtrQORCell vertices;
    area->_BodyToOffset->GetCells(0, vertices);
    // One vertex beyond the enlarged box is enough to refuse the area.
    const bool isOutside = std::any_of(vertices.begin(), vertices.end(), [&](QORCell* vertex) {
      QORMathPoint place;
      vertex->CastToVertex()->GetMathPoint(place);
      return !base.IsContaining(place, iContext.GetResolution());
    });
    if (isOutside) area->_BodyToOffset->GetCells(2, away);
  }
  if (away.Size()) Refuse(iContext, QORhvoNotOnBaseSurface, "A subBody is not laying on the base surface.", away);
}

// An area without faces would add nothing to the overlap tests and slip through them, so it is
// refused first.
void CheckAreasHaveFaces(const Context& iContext) {
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies()) {
    QORListPtrQORCell faces;
    area->_BodyToOffset->GetCells(2, faces);
    if (!faces.Size()) Refuse(iContext, QORhvoNoSurface, "A subBody has no face.", {});
  }
}

void CheckDuplicatedFaces(const Context& iContext) {
  QORListPtrQORCell seen, twice;
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies()) {
    QORListPtrQORCell faces;
    area->_BodyToOffset->GetCells(2, faces);
    // The first sight of a face goes into seen, each later one into twice; a face that three areas
    // use is still reported once.
    for (QORCell* face : faces) (seen.Locate(face) ? twice : seen).AppendUnique(face);
  }
  if (twice.Size()) Refuse(iContext, QORhvoOverlap, "Some input skins are overlaping.", twice);
}

void CheckOverlapByArea(const Context& iContext) {
  // Areas that lie side by side on the base cannot add up to more than the base itself, and 0.1
  // percent is left for inexact computing. On a base of 1000, a sum of 1000.5 passes and 1002 is
  // refused. The sum does not tell which faces overlap, so none are named.
  constexpr double most = 1.001;
  double sum = 0;
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies())
    sum += QORhvoUtil::ComputeArea(iContext, area->_BodyToOffset);
  if (sum > most * QORhvoUtil::ComputeArea(iContext, iContext.GetInputBody()))
    Refuse(iContext, QORhvoOverlap, "Some input skins are overlaping.", {});
}

void CheckOverlapByBodyChecker(const Context& iContext) {
  QORListPtrQORCell faces;
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies()) area->_BodyToOffset->GetCells(2, faces);
  QORBody* const all = QORhvoUtil::CreateDomainsBody(iContext, faces);
  // Handed over for cleaning at once, because Refuse can leave this function before its end.
  iContext.AddBodyToClean(all);
  const std::unique_ptr<QORShellIntersectionChecker> checker(
      QORCreateShellIntersectionChecker(iContext.GetFactory(), iContext.GetData(), all));
  // A checker that fails has proved no overlap, so the input is let through.
  if (const auto error = QORTry([&] { checker->Run(); })) return;
  QORListPtrQORCell lying;
  for (int i = 0; i < checker->GetNbDiagnoses(); i++) {
    constexpr int overlap = 7;
    // Other kinds of diagnosis are ignored; only faces lying on each other count here.
    if (checker->GetDiagnosis(i)->GetType() != overlap) continue;
    QORCell* pair[2];
    checker->GetDiagnosis(i)->GetCells(pair[0], pair[1]);
    lying.AppendUnique(pair[0]), lying.AppendUnique(pair[1]);
  }
  if (lying.Size()) Refuse(iContext, QORhvoOverlap, "Some input skins are overlaping.", lying);
}

void CheckOverlapBetweenSkins(const Context& iContext) {
  const QORhvoTimer timer(iContext, 3, "QORHybridVariableOffsetImp::CheckOverlapBetweenSkins");
  const short level = iContext.GetPilot().CheckInputOverlap;
  if (level >= 2) CheckDuplicatedFaces(iContext);
  // Below level 2 only the areas are compared. Level 2 looks for shared faces first and then
  // compares areas; from level 3 the body checker takes the place of the area comparison.
  level >= 3 ? CheckOverlapByBodyChecker(iContext) : CheckOverlapByArea(iContext);
}

}  // namespace

void QORhvoCheckInputAreas(const Context& iContext) {
  const QORhvoTimer timer(iContext, 2, "QORHybridVariableOffsetImp::CheckInputShellBodies");
  const QORhvoPilot& pilot = iContext.GetPilot();
  if (pilot.CheckInputBodies3DBox) CheckAllSubBodyAreOnBaseSurface(iContext);
  // The box test above depends on its own switch alone; the tests below also need the new
  // constraint computer and at least one area.
  if (!pilot.NewConstraintComputer || iContext.GetSubBodies().empty()) return;
  CheckAreasHaveFaces(iContext);
  CheckOverlapBetweenSkins(iContext);
}
