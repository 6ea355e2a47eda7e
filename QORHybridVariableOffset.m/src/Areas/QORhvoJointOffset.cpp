/*
 * Offsets the constant and variable areas in one go, as a single assembled skin. Run prepares the
 * areas, assembles their cleaned bodies, gives the operator each area's values and returns the
 * result, or null when the attempt does not apply or fails. One journal runs through all steps: it
 * leads from an area's faces to those of the skin, and TellAreas follows it backwards to find the
 * areas behind a failure.
 */
#include "QORhvoJointOffset.h"

#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

// Each area gets its own faces.
void QORhvoJointOffset::TellAreas(QORError* iError, const QORListPtrQORFace& iFaces,
                                  const std::vector<QORhvoSubBodyOffset*>& iAreas) {
  // Takes over the error, so it is destroyed here if no area receives it.
  std::unique_ptr<QORError> error(iError);
  std::vector<std::pair<QORhvoSubBodyOffset*, QORListPtrQORFace>> atFault;
  for (QORhvoSubBodyOffset* area : iAreas) {
    QORListPtrQORFace own;
    for (QORFace* face : iFaces) {
      QORListPtrQORCell origins;
      QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _journal.get(), origins);
      // The face itself is added so that one the journal does not trace back can still be matched
      // to its area.
      origins.AppendUnique(face);
      for (QORCell* origin : origins)
        if (!area->IsCleanedBodyEmpty() && origin->CastToFace() &&
            origin->IsIn(area->_CleanedRightOrientedBodyToOffset))
          own.AppendUnique(origin->CastToFace());
    }
    if (!own.Size()) continue;
    atFault.push_back({area, own});
    _failsAtVariable |= area->_OffsetKind == QORhvoSubBodyOffset::Variable;
  }
  // A failure that touches constant areas only is not recorded on them.
  if (!_failsAtVariable) return;
  // The error can have one owner only. The first area at fault takes it along with its faces;
  // after the release the pointer is null, so the following areas just get their tricky faces.
  for (auto& [area, faces] : atFault) error ? area->KeepError(error.release(), faces) : area->UpdateTrickyFaces(faces);
}

QORBody* QORhvoJointOffset::Run() {
  // TellAreas only ever sets this flag, so each run has to clear it.
  _failsAtVariable = false;
  _journal = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
  const QORhvoTimer timer(_context, 1, "QORhvoJointOffset::Run");
  using Area = QORhvoSubBodyOffset;
  std::vector<Area*> areas = _context.GetSubBodies();
  std::erase_if(areas, [](Area* area) { return !area->IsToOffset(); });
  const bool hasVariable =
      std::any_of(areas.begin(), areas.end(), [](Area* area) { return area->_OffsetKind == Area::Variable; });
  // A joint offset needs at least two areas, one of them variable, and the multi-constant mode.
  if (!hasVariable || areas.size() < 2 || !_context.multiConstantMode) return nullptr;

  // Set before the work starts, so that a failed attempt counts as well.
  _context.hasTriedJointly = true;
  QORBody *skin = nullptr, *result = nullptr;
  const auto error = QORTry([&] {
    QORListPtrQORBody bodies;
    for (Area* area : areas) {
      area->PrepareBeforeOffset();
      // The cleaned body is read only after the preparation, and an area that cleaning has emptied
      // takes no part.
      if (!area->IsCleanedBodyEmpty()) bodies.Append(area->_CleanedRightOrientedBodyToOffset);
    }
    skin =
        QORhvoNeeded(QORhvoUtilOperator::RunAssemble(_context, bodies, 100 * _context.GetResolution(), _journal.get()));
    const std::unique_ptr<QORTopVarOffsetBridge> offset(QORTopVarOffsetBridge::Create(
        _context.GetFactory(), _context.GetData(_journal.get()), skin, QORListPtrQORBody(), QORRawColldouble()));
    for (const Area* area : areas) {
      if (area->IsCleanedBodyEmpty()) continue;
      if (area->_OffsetKind == Area::Variable) {
        area->SetUpVariableOffset(*offset);
        continue;
      }
      QORListPtrQORFace faces, images;
      area->GetFacesToOffset(faces);
      // The operator works on the skin, so the area's faces are first followed through the journal
      // to their images there.
      for (QORFace* face : faces) QORhvoUtil::GetImageFaces(face, _journal.get(), skin, images);
      offset->AppendConstantFaces(images, area->_ConstantOffsetValueVsSubBody);
    }
    QORListPtrQORFace tricky, crossing;
    auto failure = QORhvoUtilOperator::RunWithoutRoundings(
        _context, skin, _journal.get(),
        {[&](bool iWithout) { offset->SetLocalRegularization(iWithout); },
         [&] {
           offset->Run();
           result = QORhvoNeeded(offset->GetResult());
           crossing = QORhvoUtilOperator::GetCrossingFaces(_context, result, _journal.get());
           if (!crossing.Size()) return;
           // Faces that cross make the result useless: it is removed and the pointer cleared, so
           // that it can be neither returned nor removed a second time.
           _context.RemoveObject(std::exchange(result, nullptr));
           QORFail(QORhvoOffsetsCross, _context.GetFactory(), crossing);
         },
         [&](QORListPtrQORFace& oFaces) {
           // Crossing faces say more precisely what went wrong; the operator is asked for its own
           // tricky faces only when there are none.
           oFaces = crossing;
           if (!crossing.Size()) offset->GetTrickyFaces(oFaces);
         }},
        tricky);
    if (failure) {
      _context.RemoveObject(std::exchange(result, nullptr));
      TellAreas(failure.release(), tricky, areas);
    }
    if (result) _context.TransferWarnings(offset->GetInternalOperator());
  });
  _context.AddBodyToClean(skin);  // the journal names its cells
  if (result && !error) return result;
  // Without a joint result the areas must not keep what was prepared for it.
  for (Area* area : areas) area->ForgetPreparation();
  return nullptr;
}
