/*
 * Leads from persistent names to the cells of bodies and back. The links live in a QORNameBook,
 * reached through the name or through the factory, and the functions that work on it directly take
 * its lock first. On the way from a cell to a name, a name that nobody has asked for stays hidden,
 * unless the caller allows creation and so asks for it. The face, edge and vertex classes add
 * typed versions that call the general ones and cast the result, while a shell answers from its
 * own list of faces and directions.
 */
#include "Persistence/PersistentCell.h"

#include <algorithm>

#include "Base/Trace.h"
#include "NameBook.h"

QORVUXImplementMetaClass(QORAutoBaseThreadContext, QORVUXVirtual);
QORVUXImplementMetaClass(QORPersistentCell, QORTopRibObject);
QORVUXImplementMetaClass(QORPersistentFace, QORPersistentCell);
QORVUXImplementMetaClass(QORPersistentEdge, QORPersistentCell);
QORVUXImplementMetaClass(QORPersistentVertex, QORPersistentCell);
QORVUXImplementMetaClass(QORPersistentShell, QORPersistentCell);

QORPersistentCell::~QORPersistentCell() = default;

// Null means that the name is of another kind; the typed lookups further down rely on that.
QORPersistentFace* QORPersistentCell::GetAsPersistentFace() { return dynamic_cast<QORPersistentFace*>(this); }
QORPersistentEdge* QORPersistentCell::GetAsPersistentEdge() { return dynamic_cast<QORPersistentEdge*>(this); }
QORPersistentVertex* QORPersistentCell::GetAsPersistentVertex() { return dynamic_cast<QORPersistentVertex*>(this); }

// ------------------------------------------------------------------ representations

void QORPersistentCell::GetRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody,
                                                     QORListPtrQORCell& ioCells, QORRawCollint* ioDirections) {
  QORLockBook(*_book);
  if (!_book->Owns(iBody)) return;
  // Directions are appended in step with the cells, so the two lists match entry by entry if they
  // had the same length before. A body that the book does not own gives nothing.
  for (auto [cell, direction] : _book->CellsOf(this, iBody)) {
    ioCells.Append(cell);
    if (ioDirections) ioDirections->Append(direction);
  }
}

void QORPersistentCell::SetRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody,
                                                     QORCell* iCell, int iDirection, const QORRawCollint*, short) {
  QORLockBook(*_book);
  if (!_book->Owns(iBody) || !iCell || iCell->GetDimension() != _dimension) return;
  // A body that is not frozen can still change, so the book is brought up to date before the cell
  // is entered.
  if (!iBody->GetBody()->IsFrozen()) _book->Refresh(iBody);
  // A direction that is not negative counts as 1, so 0 gives 1 and -5 gives -1. A cell outside the
  // body is not entered.
  if (iBody->GetBody()->Contains(iCell)) _book->Replace(this, iBody, iCell, iDirection < 0 ? -1 : 1);
}

void QORPersistentCell::InvertRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody) {
  QORLockBook(*_book);
  if (_book->Owns(iBody)) _book->Invert(this, iBody);
}

bool QORPersistentCell::HasChildren() const {
  QORLockBook(*_book);
  return !_finer.empty();
}

void QORPersistentCell::GetAllChildren(QORListPtrQORPersistentCell& ioCells) const {
  QORLockBook(*_book);
  auto all = QORNameBook::Reach({const_cast<QORPersistentCell*>(this)}, [](auto* iName, auto found) {
    for (QORPersistentCell* finer : iName->_finer) found(finer);
  });
  // Entry 0 is this name itself, as Reach returns its start too, so the loop begins at 1. If this
  // name has the finer name A and A has B, then A and B are appended.
  for (size_t i = 1; i < all.size(); i++) ioCells.Append(all[i]);
}

// ------------------------------------------------------------------ from cell to name

QORPersistentCell* QORPersistentCell::GetPersistentCellFromQORCell(QORPersistentCellFactory* iFactory, QORCell* iCell) {
  QORListPtrQORPersistentCell names;
  GetPersistentCellListFromQORCell(iFactory, iCell, names);
  // Lists count from 1, so this is the first asked name; a cell can have several.
  return names.Size() ? names[1] : nullptr;
}

void QORPersistentCell::GetPersistentCellListFromQORCell(QORPersistentCellFactory* iFactory, QORCell* iCell,
                                                         QORListPtrQORPersistentCell& ioCells) {
  if (!iFactory || !iCell) return;
  QORNameBook& book = iFactory->GetBook();
  QORLockBook(book);
  for (const QORNameBook::Name& name : book.NamesOf(iCell))
    if (name.name->_asked) ioCells.Append(name.name);
}

QORPersistentCell* QORPersistentCell::GetUniquePersistentCellFromQORCell(QORPersistentCellFactory* iFactory,
                                                                         QORCell* iCell, bool iCreate) {
  if (!iFactory || !iCell) return nullptr;
  QORNameBook& book = iFactory->GetBook();
  QORLockBook(book);
  if (!iCreate) {
    // Without creation, an exact name that was never asked for counts as no name.
    QORPersistentCell* name = book.Exact(iCell);
    return name && name->_asked ? name : nullptr;
  }
  // Asking for a name needs a body that holds the cell, so without one the answer is null even
  // with iCreate.
  QORPersistentBody* home = book.FindHolder(iCell);
  if (!home) return nullptr;
  book.ShowEverywhere(iCell);
  return book.Ask(iCell, home);
}

void QORPersistentCell::GetPersistentCells(QORPersistentCellFactory* iFactory, const QORListPtrQORCell& iCells,
                                           QORListPtrQORPersistentCell& ioCells) {
  // Cells without an asked exact name drop out, so the result can be shorter than iCells and
  // positions need not match.
  for (QORCell* cell : iCells)
    if (QORPersistentCell* name = GetUniquePersistentCellFromQORCell(iFactory, cell, false)) ioCells.AppendUnique(name);
}

// ------------------------------------------------------------------ faces

static QORPersistentFace* AsFace(QORPersistentCell* iName) { return iName ? iName->GetAsPersistentFace() : nullptr; }

QORPersistentFace* QORPersistentFace::GetPersistentFaceFromQORFace(QORPersistentCellFactory* iFactory, QORFace* iFace) {
  return AsFace(GetPersistentCellFromQORCell(iFactory, iFace));
}

void QORPersistentFace::GetPersistentFaceListFromQORFace(QORPersistentCellFactory* iFactory, QORFace* iFace,
                                                         QORListPtrQORPersistentFace& ioFaces) {
  QORListPtrQORPersistentCell names;
  GetPersistentCellListFromQORCell(iFactory, iFace, names);
  for (QORPersistentCell* name : names) ioFaces.AppendUnique(AsFace(name));
}

QORPersistentFace* QORPersistentFace::GetUniquePersistentFaceFromQORFace(QORPersistentCellFactory* iFactory,
                                                                         QORFace* iFace, bool iCreate) {
  return AsFace(GetUniquePersistentCellFromQORCell(iFactory, iFace, iCreate));
}

void QORPersistentFace::GetPersistentFaces(QORPersistentCellFactory* iFactory, const QORListPtrQORFace& iFaces,
                                           QORListPtrQORPersistentFace& ioFaces) {
  for (QORFace* face : iFaces)
    if (QORPersistentFace* name = GetUniquePersistentFaceFromQORFace(iFactory, face, false)) ioFaces.AppendUnique(name);
}

void QORPersistentFace::GetFaceRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                                         QORListPtrQORFace& ioFaces) {
  QORListPtrQORCell cells;
  GetRepresentationInContainer(iContext, iBody, cells);
  // Repeats are left out, so one list can collect the faces of several names, as
  // GetListPOfPersistentFacesRepresentation does.
  for (QORCell* cell : cells) ioFaces.AppendUnique(cell->CastToFace());
}

void QORPersistentFace::GetListPOfPersistentFacesRepresentation(QORAutoBaseThreadContext* iContext,
                                                                const QORListPtrQORPersistentFace& iNames,
                                                                QORPersistentBody* iBody, QORListPtrQORFace& ioFaces) {
  for (QORPersistentFace* name : iNames)
    if (name) name->GetFaceRepresentationInContainer(iContext, iBody, ioFaces);
}

// ------------------------------------------------------------------ edges and vertices

QORPersistentEdge* QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(QORPersistentCellFactory* iFactory,
                                                                         QOREdge* iEdge, bool iCreate) {
  QORPersistentCell* name = GetUniquePersistentCellFromQORCell(iFactory, iEdge, iCreate);
  return name ? name->GetAsPersistentEdge() : nullptr;
}

void QORPersistentEdge::GetEdgeRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                                         QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell cells;
  GetRepresentationInContainer(iContext, iBody, cells);
  for (QORCell* cell : cells) ioEdges.AppendUnique(cell->CastToEdge());
}

QOREdge* QORPersistentEdge::GetEdgeRepresentation(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) {
  QORListPtrQORCell cells;
  GetRepresentationInContainer(iContext, iBody, cells);
  // Only the first edge is returned; where a name stands for several edges in the body,
  // GetEdgeRepresentationInContainer gives them all.
  return cells.Size() ? cells[1]->CastToEdge() : nullptr;
}

QORPersistentVertex* QORPersistentVertex::GetUniquePersistentVertexFromQORVertex(QORPersistentCellFactory* iFactory,
                                                                                 QORVertex* iVertex, bool iCreate) {
  QORPersistentCell* name = GetUniquePersistentCellFromQORCell(iFactory, iVertex, iCreate);
  return name ? name->GetAsPersistentVertex() : nullptr;
}

QORVertex* QORPersistentVertex::GetVertexRepresentation(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) {
  QORListPtrQORCell cells;
  GetRepresentationInContainer(iContext, iBody, cells);
  // As for edges, this is just the first vertex, and null means that the name has none in iBody.
  return cells.Size() ? cells[1]->CastToVertex() : nullptr;
}

// ------------------------------------------------------------------ shells

void QORPersistentShell::GetPersistentFaces(QORListPtrQORPersistentFace& ioFaces) const {
  // A face that the shell holds twice, say once for each direction, is listed once.
  for (auto& [face, direction] : _faces) ioFaces.AppendUnique(face);
}

QORPersistentFace* QORPersistentShell::ReadFirstPersistentFace() const {
  return _faces.empty() ? nullptr : _faces.front().first;
}

bool QORPersistentShell::IsInside(QORPersistentCell* iFace) const {
  // Faces are compared by pointer, so a finer or wider name of a face in the shell does not count
  // as inside.
  return std::any_of(_faces.begin(), _faces.end(), [&](auto& face) { return face.first == iFace; });
}

void QORPersistentShell::Dump(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody, QORVUXOutput& ioOut) {
  Dump(ioOut);
  for (auto& [name, direction] : _faces) {
    QORListPtrQORFace faces;
    // The list is new for each name, so a name without a face in iBody is printed with an empty
    // one.
    name->GetFaceRepresentationInContainer(iContext, iBody, faces);
    ioOut << "  " << name->GetMetaClass()->GetName() << " " << name->GetTag() << " (" << direction << "): " << faces
          << "\n";
  }
}
