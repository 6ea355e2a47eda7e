/*
 * Offsets several areas in one operation when at least one of them is variable. The prepared
 * bodies are joined into one skin, each area that is not empty passes its values to the offset
 * operator, and that runs once over the whole skin. Null tells the caller that this way did not
 * apply or did not succeed; after a failed attempt the areas also forget their preparation.
 */
#include "QORhvoJointOffset.h"

#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Objects.h"

QORBody* QORhvoJointOffset::Run() {
  const QORhvoTimer timer(_context, 1, "QORhvoJointOffset::Run");
  using Area = QORhvoSubBodyOffset;
  std::vector<Area*> areas = _context.GetSubBodies();
  std::erase_if(areas, [](Area* area) { return !area->IsToOffset(); });
  const bool hasVariable =
      std::any_of(areas.begin(), areas.end(), [](Area* area) { return area->_OffsetKind == Area::Variable; });
  if (!hasVariable || areas.size() < 2 || !_context.multiConstantMode) return nullptr;

  QORBody *skin = nullptr, *result = nullptr;
  const auto error = QORTry([&] {
    QORListPtrQORBody bodies;
    for (Area* area : areas) {
      area->PrepareBeforeOffset();
      if (!area->IsEmpty()) bodies.Append(area->_CleanedRightOrientedBodyToOffset);
    }
    skin =
        QORhvoNeeded(QORhvoUtilOperator::RunAssemble(_context, bodies, 100 * _context.GetResolution(), _journal.get()));
    const std::unique_ptr<QORTopVarOffsetBridge> offset(QORTopVarOffsetBridge::Create(
        _context.GetFactory(), _context.GetData(_journal.get()), skin, QORListPtrQORBody(), QORRawColldouble()));
    for (const Area* area : areas) {
      if (area->IsEmpty()) continue;
      if (area->_OffsetKind == Area::Variable) {
        area->SetUpVariableOffset(*offset);
        continue;
      }
      QORListPtrQORCell faces;
      QORListPtrQORFace images;
      area->_CleanedRightOrientedBodyToOffset->GetCells(2, faces);
      for (QORCell* face : faces) {
        QORListPtrQORCell after;
        QORhvoUtilJournal::GetAfterCellsFromJournal(face, _journal.get(), after);
        // The values belong to the faces of the joined skin, not to those of the area. A face that
        // the assembly left alone is its own image.
        after.AppendUnique(face);
        for (QORCell* image : after)
          if (image->CastToFace() && image->IsIn(skin)) images.AppendUnique(image->CastToFace());
      }
      offset->AppendConstantFaces(images, area->_ConstantOffsetValueVsSubBody);
    }
    double slope, first[3], second[3];
    // Leaving here raises no error but also sets no result, so it ends in the same clean-up as a
    // failure.
    if (!offset->CheckVariation(slope, first, second)) return;
    QORListPtrQORFace tricky;
    auto failure =
        QORhvoUtilOperator::RunWithoutRoundings(_context, skin, _journal.get(),
                                                {[&](bool iWithout) { offset->SetLocalRegularization(iWithout); },
                                                 [&] {
                                                   offset->Run();
                                                   result = QORhvoNeeded(offset->GetResult());
                                                 },
                                                 [&](QORListPtrQORFace& oFaces) { offset->GetTrickyFaces(oFaces); }},
                                                tricky);
    // The run may have set a result before it failed; clearing the pointer makes the tests below
    // treat it as none.
    if (failure) _context.RemoveObject(std::exchange(result, nullptr));
    if (result) _context.TransferWarnings(offset->GetInternalOperator());
  });
  _context.AddBodyToClean(skin);  // the journal names its cells
  if (result && !error) return result;
  // Preparation has changed the areas, so it is undone before the caller gets null and can treat
  // them afresh.
  for (Area* area : areas) area->ForgetPreparation();
  return nullptr;
}
