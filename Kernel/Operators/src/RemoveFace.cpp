#include "ComputedOperator.h"
#include "Join/ShapeSimplify.h"
#include "Operators/Simplify.h"
#include "Persistence/PersistentBody.h"
#include "Topology/JournalTools.h"

QORVUXImplementMetaClass(QORTopRemoveFace, QORTopOperator);

QORTopRemoveFace::QORTopRemoveFace(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                   const QORListPtrQORFace& iFaces)
    : QORTopOperator(iFactory, iData), _solid(iSolid), _faces(iFaces) {
  AddInputBody(iSolid, QORTopMainInput);
  for (QORFace* face : _faces) AddInputObject(QORVUXCheck(face), QORTopOtherInput);
}

int QORTopRemoveFace::RunOperator() {
  if (!_faces.Size()) return E_FAIL;
  return QORRunAlgorithm(*this, [this](QORShapeRun& run) {
    _left.RemoveAll();
    QORShapes left;
    QORShapeOutcome outcome =
        cutting::WithoutFaces(run.GetShape(_solid), run.GetShapes(_faces), left, [&] { run.Poll(); });
    for (const TopoDS_Shape& face : left)
      if (QORCell* cell = run.GetCell(face)) _left.Append(cell->CastToFace());
    return outcome;
  });
}

// ---------------------------------------------------------------- with names

QORAutoBaseRemoveFace::QORAutoBaseRemoveFace(QORAutoBaseThreadContext* iContext,
                                             QORSoftwareConfiguration* iConfiguration, QORPersistentBody* iBody,
                                             const QORListPtrQORPersistentFace& iFaces)
    : _context(QORVUXCheck(iContext)), _configuration(iConfiguration), _body(QORVUXCheck(iBody)), _faces(iFaces) {}

int QORAutoBaseRemoveFace::Run() {
  _result = nullptr;
  _left.RemoveAll();
  QORListPtrQORFace faces;
  std::vector<std::pair<QORFace*, QORPersistentFace*>> names;
  for (QORPersistentFace* name : _faces) {
    if (_allowed.Size() && !_allowed.Locate(name)) {
      _left.Append(name);
      continue;
    }
    QORListPtrQORCell cells;
    QORVUXCheck(name)->GetRepresentationInContainer(_context, _body, cells);
    for (QORCell* cell : cells)
      if (QORFace* face = cell->CastToFace(); face && !faces.Locate(face)) {
        faces.Append(face);
        names.emplace_back(face, name);
      }
  }
  if (!faces.Size()) return E_FAIL;
  QORVUXJournalList journal(_configuration);
  QORTopRemoveFace removal(_context->GetFactory(), QORTopData(_configuration, &journal), _body->GetBody(_context),
                           faces);
  int status = 0;
  if (QORError* error = VUXTkCompatCtx::Run([&] { status = removal.Run(); })) {
    if (!error->IsSoft()) QORError::Throw(error);
    error->Flush();
    return E_FAIL;
  }
  QORListPtrQORFace left;
  removal.GetRemainingFaces(left);
  for (auto& [face, name] : names)
    if (left.Locate(face)) _left.AppendUnique(name);
  if (status || !removal.GetResult() || left.Size() == faces.Size()) return E_FAIL;
  _result = _body->GetPersistentCellFactory()->CreatePersistentBody(_context, removal.GetResult());
  QORTopJournalSpy spy(_configuration);
  _body->CreateCellsRepresentationFromJournal(_context, _result, &journal, &spy);
  return 0;
}
