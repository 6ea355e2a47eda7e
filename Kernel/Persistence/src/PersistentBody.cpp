/*
 * Gives the cells of bodies lasting names and carries them on when cells are replaced. The names
 * live in one book, which the factory owns and its bodies share; work on names happens under the
 * book's lock. A body is entered in the book and refreshed against its geometry, then its cells
 * are named, or names pass from one body to another along a journal. Queries go the other way:
 * they walk the cells of the body and look up the name of each one that has one.
 */
#include "Persistence/PersistentBody.h"

#include "Geometry/Factory.h"
#include "NameBook.h"
#include "Topology/JournalTools.h"

QORVUXImplementMetaClass(QORPersistentBody, QORTopRibObject);
QORVUXImplementMetaClass(QORPersistentSkin, QORPersistentBody);
QORVUXImplementMetaClass(QORPersistentCellFactory, QORVUXVirtual);

QORPersistentBody::~QORPersistentBody() = default;

QORPersistentCellFactory* QORPersistentBody::GetPersistentCellFactory() const { return _book->GetFactory(); }
QORPersistentSkin* QORPersistentBody::GetAsPersistentSkin() { return dynamic_cast<QORPersistentSkin*>(this); }
QORShell* QORPersistentSkin::GetShell(QORAutoBaseThreadContext*) const {
  // Only the first domain is looked at, which is enough because CreatePersistentSkin accepts
  // bodies with exactly one domain.
  return GetBody()->GetNbDomains() ? GetBody()->GetDomain(1)->CastToShell() : nullptr;
}

void QORPersistentBody::Freeze() {
  QORLockBook(*_book);
  _body->Freeze();
  // CreateCellsFromQORBody and AddQORCell skip the refresh for a frozen body, so the book has to
  // catch up here.
  _book->Refresh(this);
}

// ------------------------------------------------------------------ what it holds

void QORPersistentBody::GetAllCells(QORListPtrQORPersistentCell& ioCells, int iDimension,
                                    const QORKYVHashTableBase* iFilter) {
  QORLockBook(*_book);
  QORListPtrQORCell cells;
  _body->GetCells(iDimension, cells);
  // Starts with what the caller's list already holds, so repeated calls can fill one list without
  // duplicates. Several cells with the same name also give one entry.
  std::unordered_set<const QORPersistentCell*> seen(ioCells.begin(), ioCells.end());
  for (QORCell* cell : cells) {
    if (!_book->IsNamed(this, cell)) continue;
    QORPersistentCell* name = _book->Exact(cell);
    if ((!iFilter || iFilter->Contains(name)) && seen.insert(name).second) ioCells.Append(name);
  }
}

// The caller must pair the dimension with the list type: the name is cast to the element class of
// the list without a check at run time. The index in decltype is not evaluated, so an empty list
// does no harm.
template <class List>
void QORPersistentBody::GetExpected(int iDimension, List& ioNames) {
  QORLockBook(*_book);
  QORListPtrQORCell cells;
  QORGetExpectedCells(_body, iDimension, cells);
  std::unordered_set<const void*> seen(ioNames.begin(), ioNames.end());
  for (QORCell* cell : cells) {
    if (!_book->IsNamed(this, cell)) continue;
    auto* name = static_cast<std::remove_reference_t<decltype(*ioNames[1])>*>(_book->Exact(cell));
    if (seen.insert(name).second) ioNames.Append(name);
  }
}
void QORPersistentBody::GetAllFaces(QORListPtrQORPersistentFace& ioFaces) { GetExpected(2, ioFaces); }
void QORPersistentBody::GetAllEdges(QORListPtrQORPersistentEdge& ioEdges) { GetExpected(1, ioEdges); }
void QORPersistentBody::GetAllVertices(QORListPtrQORPersistentVertex& ioVertices) { GetExpected(0, ioVertices); }

void QORPersistentBody::GetAllQORCells(QORAutoBaseThreadContext*, QORListPtrQORCell& ioCells, int iDimension) {
  // Reads the geometry alone, so cells without a name are delivered too.
  _body->GetCells(iDimension, ioCells);
}

bool QORPersistentBody::IsPersistentInside(QORPersistentCell* iCell) {
  QORLockBook(*_book);
  // A name may exist in the book and still have no cell in this body; then the answer is false, as
  // for null.
  return iCell && !_book->CellsOf(iCell, this).empty();
}

bool QORPersistentBody::DoAllQORFacesHaveAnAttachedPersistentFace(QORAutoBaseThreadContext*) {
  QORLockBook(*_book);
  QORListPtrQORCell faces;
  _body->GetCells(2, faces);
  // One face without a name is enough for false; a body without faces gives true.
  for (QORCell* face : faces)
    if (!_book->IsNamed(this, face)) return false;
  return true;
}

// ------------------------------------------------------------------ new names

void QORPersistentBody::NameCells(const QORListPtrQORCell& iCells) {
  // The caller holds the lock and has refreshed the body if it can still change. Showing a cell
  // may be enough to make it named; only those still without a name afterwards are asked for one.
  for (QORCell* cell : iCells) {
    if (_book->IsNamed(this, cell)) continue;
    QORNameBook::Show(this, cell);
    if (!_book->IsNamed(this, cell)) _book->Ask(cell, this);
  }
}

void QORPersistentBody::CreateCellsFromQORBody(QORAutoBaseThreadContext*, bool iFaces, bool iEdges, bool iVertices) {
  QORLockBook(*_book);
  // The cells of an unfrozen body may have changed since the book last looked at it.
  if (!_body->IsFrozen()) _book->Refresh(this);
  QORListPtrQORCell cells;
  if (iFaces) _body->GetCells(2, cells);
  if (iEdges) _body->GetCells(1, cells);
  if (iVertices) _body->GetCells(0, cells);
  // One list for all three kinds, so faces are named before edges and edges before vertices.
  NameCells(cells);
}

void QORPersistentBody::CreateDomainDimAndBorderCellsFromBodyDomains(QORAutoBaseThreadContext*) {
  QORLockBook(*_book);
  if (!_body->IsFrozen()) _book->Refresh(this);
  QORListPtrQORCell cells;
  QORGetExpectedCells(_body, -1, cells);
  NameCells(cells);
}

QORPersistentCell* QORPersistentBody::AddQORCell(QORAutoBaseThreadContext*, QORCell* iCell, int iDirection,
                                                 const QORRawCollint*, short, const QORListPtrQORPersistentCell*) {
  QORLockBook(*_book);
  // Null, volumes and cells that the body does not hold get no name, and the caller receives null.
  if (!iCell || iCell->GetDimension() > 2 || !_body->Contains(iCell)) return nullptr;
  if (!_body->IsFrozen()) _book->Refresh(this);
  QORNameBook::Show(this, iCell);
  // Only the sign of the direction counts: -5 becomes -1, while 0 and 7 become 1.
  return _book->Ask(iCell, this, iDirection < 0 ? -1 : 1);
}

QORPersistentEdge* QORPersistentBody::AddQOREdge(QORAutoBaseThreadContext* iContext, QOREdge* iEdge, int iDirection) {
  // The cast relies on an edge getting a name of the edge class; a null result passes through
  // unchanged.
  return static_cast<QORPersistentEdge*>(AddQORCell(iContext, iEdge, iDirection));
}
QORPersistentVertex* QORPersistentBody::AddQORVertex(QORAutoBaseThreadContext* iContext, QORVertex* iVertex) {
  return static_cast<QORPersistentVertex*>(AddQORCell(iContext, iVertex));
}

// ------------------------------------------------------------------ names carried on

namespace {

/// The images of a cell that are of its kind; itself when the journal does not speak of it.
QORListPtrQORCell ImagesOf(QORCell* iCell, QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy, QORBody* iIn) {
  QORListPtrQORCell images;
  // Used when the caller brings no spy of his own.
  QORTopJournalSpy plain(nullptr);
  (iSpy ? iSpy : &plain)->SpyCell(iCell, iJournal, images, iIn);
  // An edge that became a vertex, or an image that did not end up in iIn, has no place for the
  // name. Backwards, so that removals do not shift what is still to be tested.
  for (int i = images.Size(); i > 0; i--)
    if (images[i]->GetDimension() != iCell->GetDimension() || !iIn->Contains(images[i])) images.RemovePosition(i);
  return images;
}

}  // namespace

void QORPersistentBody::CreateCellsRepresentationFromJournal(QORAutoBaseThreadContext*, QORPersistentBody* ioTarget,
                                                             QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy, short,
                                                             short, int iDimension) {
  QORLockBook(*_book);
  // Both bodies must share this book, since names are passed on within it.
  if (!_book->Owns(ioTarget) || !iJournal) return;
  _book->Refresh(ioTarget);
  QORListPtrQORCell cells;
  _body->GetCells(iDimension, cells);
  for (QORCell* cell : cells) {
    if (!_book->IsNamed(this, cell)) continue;
    for (QORCell* image : ImagesOf(cell, iJournal, iSpy, ioTarget->_body)) {
      // A cell that lives on in the target keeps its name and only has to be shown there. If a
      // face is split in two, this runs once for each half, so both take over from the old face.
      if (image != cell) _book->Carry(cell, image);
      QORNameBook::Show(ioTarget, image);
    }
  }
}

void QORPersistentBody::CreateCellsListRepresentationFromJournal(QORAutoBaseThreadContext*,
                                                                 const QORListPtrQORPersistentCell& iNames,
                                                                 QORPersistentBody* ioTarget,
                                                                 QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy,
                                                                 short, short, short, int iDimension) {
  QORLockBook(*_book);
  if (!_book->Owns(ioTarget) || !iJournal) return;
  _book->Refresh(ioTarget);
  // Starts from the given names instead of all cells of the body. A negative dimension lets names
  // of every dimension pass.
  for (QORPersistentCell* name : iNames) {
    if (!name || (iDimension >= 0 && name->GetDimension() != iDimension)) continue;
    for (auto [cell, direction] : _book->CellsOf(name, this))
      for (QORCell* image : ImagesOf(cell, iJournal, iSpy, ioTarget->_body)) {
        // The direction of the name follows the image: if the name runs against the old cell (-1)
        // and QORSenseOf gives -1 for the image, the product is 1.
        if (image != cell) _book->Give(name, image, direction * QORSenseOf(cell, image));
        QORNameBook::Show(ioTarget, image);
      }
  }
}

void QORPersistentBody::UpdateViewWithJournal(QORAutoBaseThreadContext*, QORVUXJournalList* iJournal,
                                              QORTopJournalSpy* iSpy) {
  QORLockBook(*_book);
  // Looks for cells that are still entered although the body has lost them. Their names go on to
  // the images, which are shown only if the old cell was named for this body. Without a journal
  // only the refresh remains.
  for (QORCell* cell : _entered) {
    if (_body->Contains(cell) || !iJournal) continue;
    for (QORCell* image : ImagesOf(cell, iJournal, iSpy, _body)) {
      _book->Carry(cell, image);
      if (_named.count(cell)) QORNameBook::Show(this, image);
    }
  }
  _book->Refresh(this);  // only now: names go with the last body that holds their cell
}

void QORPersistentBody::CopyCellsListRepresentation(QORAutoBaseThreadContext*, QORPersistentBody* ioTarget,
                                                    const QORListPtrQORPersistentCell& iNames) {
  QORLockBook(*_book);
  if (!_book->Owns(ioTarget)) return;
  _book->Refresh(ioTarget);
  auto show = [&](QORCell* iCell) {
    // No journal is involved: a name can be copied only where both bodies hold the very same cell.
    if (ioTarget->_body->Contains(iCell)) QORNameBook::Show(ioTarget, iCell);
  };
  for (QORPersistentCell* name : iNames)
    if (name)
      for (auto [cell, direction] : _book->CellsOf(name, this)) show(cell);
  // An empty list stands for all named cells. A list with nothing but nulls is not empty, so it
  // copies nothing.
  if (iNames.Size()) return;
  for (QORCell* cell : _entered)
    if (_book->IsNamed(this, cell)) show(cell);
}

// ------------------------------------------------------------------ the factory

QORPersistentCellFactory::QORPersistentCellFactory(QORSoftwareConfiguration*)
    : _book(std::make_unique<QORNameBook>(this)) {}
// The unique_ptr must see the whole QORNameBook to delete it, and its header is included here.
QORPersistentCellFactory::~QORPersistentCellFactory() = default;

QORPersistentBody* QORPersistentCellFactory::CreatePersistentBody(QORAutoBaseThreadContext*, QORBody* iBody, short) {
  // Without a body, or with one that has no factory, nothing is entered in the book.
  if (!iBody || !iBody->GetFactory()) return nullptr;
  QORLockBook(*_book);
  return _book->AddBody(iBody, false);
}

QORPersistentBody* QORPersistentCellFactory::CreatePersistentBodyHelper(QORAutoBaseThreadContext* iContext,
                                                                        QORBody* iBody, short, bool iFaces, bool iEdges,
                                                                        bool iVertices) {
  QORPersistentBody* body = CreatePersistentBody(iContext, iBody);
  // Each of the two calls takes the lock for itself, so it is free for a moment between them.
  if (body) body->CreateCellsFromQORBody(iContext, iFaces, iEdges, iVertices);
  return body;
}

QORPersistentSkin* QORPersistentCellFactory::CreatePersistentSkin(QORAutoBaseThreadContext* iContext, QORBody* iBody,
                                                                  short) {
  // A skin is a body with exactly one domain, and that domain has dimension 2.
  if (!iBody || iBody->GetNbDomains() != 1 || iBody->GetDomain(1)->GetDimension() != 2) return nullptr;
  return CreatePersistentBody(iContext, iBody)->GetAsPersistentSkin();
}

QORPersistentSkin* QORPersistentCellFactory::CreatePersistentSkinFromQORShell(QORAutoBaseThreadContext* iContext,
                                                                              QORShell* iShell, short) {
  if (!iShell || !iShell->GetFactory() || iShell->IsEmpty()) return nullptr;
  // The shell gets a body of its own in its own factory. It is completed and frozen before the
  // book sees it, so later naming finds it frozen and does not refresh it.
  QORBody* body = iShell->GetFactory()->CreateBody();
  body->AddDomain(iShell);
  body->Complete();
  body->Freeze();
  return CreatePersistentSkin(iContext, body);
}

QORPersistentVertex* QORPersistentCellFactory::CreatePersistentVertex() {
  QORLockBook(*_book);
  return static_cast<QORPersistentVertex*>(_book->NewName(0, nullptr));
}

QORPersistentShell* QORPersistentCellFactory::CreatePersistentShell(const QORListPtrQORPersistentCell& iFaces,
                                                                    const QORRawCollint& iDirections) {
  QORLockBook(*_book);
  QORPersistentShell* shell = _book->NewShell(nullptr);
  // Nulls and cells that are not faces are left out but still counted, so each direction stays
  // with its face. Missing directions count as 1: three faces with the single direction -1 give
  // -1, 1, 1.
  for (int i = 1; i <= iFaces.Size(); i++)
    if (QORPersistentFace* face = iFaces[i] ? iFaces[i]->GetAsPersistentFace() : nullptr)
      shell->_faces.emplace_back(face, i <= iDirections.Size() && iDirections[i] < 0 ? -1 : 1);
  return shell;
}

void QORPersistentCellFactory::RemoveBody(QORPersistentBody*& ioBody, short iWithKernelBody) {
  QORLockBook(*_book);
  // A body of another book is left alone, but the caller's pointer is cleared in either case.
  if (_book->Owns(ioBody)) _book->RemoveBody(ioBody, iWithKernelBody);
  ioBody = nullptr;
}
