/*
 * Enters kernel bodies into the name book as persistent bodies and answers questions about names,
 * cells and their history. Creation from a kernel body ends in Enter, which freezes the body, adds
 * it to the book and runs Naming: cells known to the book keep their names, the others get theirs
 * from the journal. Questions either look up the cells of a name in one body or walk the links
 * between names, wider and finer for refinement, origins and creations for descent. The shared
 * state is the book in _names; its lock is often taken in nested calls.
 */
#include "Persistence/PersistentCellInfra.h"

#include "BodyParts.h"
#include "Geometry/Factory.h"
#include "JournalTrail.h"
#include "NameBook.h"
#include "NetJournal.h"
#include "Topology/JournalTools.h"

QORVUXImplementMetaClass(QORPersistentCellInfra, QORGMBaseInfra);

QORPersistentCellInfra::QORPersistentCellInfra(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration)
    : QORGMBaseInfra(iFactory, iConfiguration), _names(iConfiguration), _context(iFactory) {}
QORPersistentCellInfra::~QORPersistentCellInfra() = default;

// ------------------------------------------------------------------ bodies

QORPersistentBody* QORPersistentCellInfra::GetPersistentBodyFromBody(QORBody* iBody) const {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  return book.FindBody(iBody);
}

QORPersistentBody* QORPersistentCellInfra::DuplicatePersistentBody(QORPersistentBody* iBody) {
  return _names.GetBook().Owns(iBody) ? iBody->SmartDuplicate(&_context, nullptr) : nullptr;
}

void QORPersistentCellInfra::RemoveBody(QORPersistentBody*& ioBody, short iWithKernelBody) {
  _names.RemoveBody(ioBody, iWithKernelBody);
}

void QORPersistentCellInfra::RemoveBodies(QORListPtrQORPersistentBody& ioBodies, short iWithKernelBody) {
  for (int i = 1; i <= ioBodies.Size(); i++) _names.RemoveBody(ioBodies[i], iWithKernelBody);
  ioBodies.RemoveAll();
}

void QORPersistentCellInfra::KeepKernelBody(QORPersistentBody* iBody, bool iKeep) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  // This is a counter and not a flag, so requests add up: two calls with true and one with false
  // leave it 1 higher than before. Each true needs a matching false.
  if (book.Owns(iBody)) iBody->_keepers += iKeep ? 1 : -1;
}

long QORPersistentCellInfra::RemoveAllCellViews(QORPersistentBody* iBody) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  if (!book.Owns(iBody)) return E_FAIL;
  book.ForgetNames(iBody);
  return S_OK;
}

namespace {

/// Gives the cells of a new body their names.
class Naming {
 public:
  Naming(QORNameBook& iBook, QORPersistentBody* ioBody) : _book(iBook), _body(ioBody) {}

  // The flag says whether a cell of that origin may hand on its own name (true) or can only be a
  // creator (false). Order 0 gives false; a missing list or one that is too short gives true. With
  // three origins and the orders 1, 0 the flags are true, false, true. The index runs over
  // iOrigins, so an origin that is left out does not shift the orders of those after it.
  void SetOrigins(const QORListPtrQORPersistentBody& iOrigins, const QORRawCollint* iOrders) {
    for (int i = 1; i <= iOrigins.Size(); i++)
      if (_book.Owns(iOrigins[i]))
        _origins.push_back({iOrigins[i]->GetBody(), !iOrders || i > iOrders->Size() || (*iOrders)[i] != 0});
  }

  /// Cells that other bodies hold have their names already.
  void Run(QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy) {
    const QORJournalTrail trail(iJournal);
    // Faces are named before edges and edges before vertices, so the new faces already count as
    // known when the origins of an edge are looked for.
    for (int dimension = 2; dimension >= 0; dimension--) {
      QORListPtrQORCell cells;
      _body->GetBody()->GetCells(dimension, cells);
      for (QORCell* cell : cells)
        if (_book.NamesOf(cell).empty()) Name(cell, trail, iJournal, iSpy);
    }
    // The first pass made names that nobody had asked for; now the expected cells are asked for in
    // this body. This has to come second, when the history of the new names is already in place.
    QORListPtrQORCell expected;
    QORGetExpectedCells(_body->GetBody(), -1, expected);
    for (QORCell* cell : expected)
      if (!_book.IsNamed(_body, cell)) _book.Ask(cell, _body);
  }

 private:
  void Name(QORCell* iCell, const QORJournalTrail& iTrail, QORVUXJournalList* iJournal, QORTopJournalSpy* iSpy) {
    const auto origins = iTrail.FindOrigins(iCell, [&](QORCell* known) { return !_book.NamesOf(known).empty(); });
    QORListPtrQORCell allowed;
    // With a spy, an origin counts only if the spy lists it as a parent, so an empty list leaves
    // the cell a new name without creators. Without a spy no origin is dropped.
    if (iSpy) iSpy->SpyCellParents(iCell, iJournal, allowed);
    std::vector<QORCell*> creators;
    for (const QORJournalTrail::Origin& origin : origins) {
      if (iSpy && !allowed.Locate(origin.cell)) continue;
      // A name is carried on when the journal does not speak of a creation, the dimensions agree
      // and IsContinued lets it. If one of these fails the origin becomes a creator, as with an
      // edge that comes from a face, or a face whose origin body has order 0.
      if (!origin.created && origin.cell->GetDimension() == iCell->GetDimension() && IsContinued(origin.cell))
        _book.Carry(origin.cell, iCell);
      else
        creators.push_back(origin.cell);
    }
    // A carried name settles the matter, and creators found beside it are dropped. A face modified
    // from F and created from G goes on with F's name and gets no link to G.
    if (!_book.NamesOf(iCell).empty()) return;
    AddReplacedEdges(iCell, iTrail, creators);
    // Every cell gets a name, so that it can be followed if somebody asks for it later.
    QORPersistentCell* name = _book.NewName(iCell->GetDimension(), _body, false);
    _book.Give(name, iCell, 1);
    for (QORCell* creator : creators) QORNameBook::Create(_book.Exact(creator), name);
  }

  /// A round face is told to come from the faces that it joins; it also comes from the edge that it has taken the place
  /// of.
  void AddReplacedEdges(QORCell* iCell, const QORJournalTrail& iTrail, std::vector<QORCell*>& ioCreators) const {
    // The pairs are taken from a copy because the loop adds edges to ioCreators, which would
    // otherwise grow while it is being walked.
    const std::vector<QORCell*> known = ioCreators;
    if (iCell->GetDimension() != 2) return;
    for (size_t i = 0; i < known.size(); i++)
      for (size_t j = i + 1; j < known.size(); j++) {
        if (known[i]->GetDimension() != 2 || known[j]->GetDimension() != 2) continue;
        QORListPtrQORCell edges;
        known[i]->GetCommonCells(known[j], 1, edges);
        // An edge counts when it is gone from the new body, is not continued in the journal and
        // has a name to link from. If a round face joins A and B in place of their common edge E,
        // the creators become A, B and E. The last test keeps an edge from being added twice.
        for (QORCell* edge : edges)
          if (!_body->GetBody()->Contains(edge) && !iTrail.IsContinued(edge) && !_book.NamesOf(edge).empty() &&
              std::find(ioCreators.begin(), ioCreators.end(), edge) == ioCreators.end())
            ioCreators.push_back(edge);
      }
  }

  // One origin that continues is enough: for a cell in two origins with orders 0 and 1 the answer
  // is true, with order 0 alone it is false. A cell in no listed origin is continued as well, so
  // without origins names can still be carried on.
  bool IsContinued(const QORCell* iCell) const {
    bool found = false;
    for (auto& [body, continues] : _origins) {
      if (!body->Contains(iCell)) continue;
      if (continues) return true;
      found = true;
    }
    return !found;
  }

  QORNameBook& _book;
  QORPersistentBody* _body;
  std::vector<std::pair<QORBody*, bool>> _origins;
};

}  // namespace

// The common end of the functions that start from a kernel body. A null body passes through as
// null, which lets callers hand over the result of an extraction without testing it.
QORPersistentBody* QORPersistentCellInfra::Enter(QORBody* iBody, const QORListPtrQORPersistentBody& iOrigins,
                                                 const QORRawCollint* iOrders, QORVUXJournalList* iJournal,
                                                 QORTopJournalSpy* iSpy) {
  if (!iBody || !iBody->GetFactory()) return nullptr;
  QORNameBook& book = _names.GetBook();
  // The lock is held until naming is done, so nobody else who takes it finds the body half named.
  QORLockBook(book);
  // Names are tied to the cells as they are now, so the body is frozen before it enters the book.
  iBody->Freeze();
  QORPersistentBody* body = book.AddBody(iBody, true);
  Naming naming(book, body);
  naming.SetOrigins(iOrigins, iOrders);
  naming.Run(iJournal, iSpy);
  return body;
}

QORPersistentBody* QORPersistentCellInfra::CreatePersistentBodyFromJournal(QORBody* iBody,
                                                                           const QORListPtrQORPersistentBody& iOrigins,
                                                                           const QORRawCollint& iOrders,
                                                                           QORVUXJournalList* iJournal, short, short,
                                                                           short) {
  return Enter(iBody, iOrigins, &iOrders, iJournal, nullptr);
}

QORPersistentBody* QORPersistentCellInfra::CreatePersistentBodyFromJournalReportingCreationOrders(
    const QORListPtrQORPersistentBody& iOrigins, const QORRawCollint& iOrders, QORVUXJournalList* iJournal,
    QORBody* iBody, short) {
  return Enter(iBody, iOrigins, &iOrders, iJournal, nullptr);
}

QORPersistentBody* QORPersistentCellInfra::CreatePersistentBodyFromEmptyJournal(QORBody* iBody,
                                                                                QORPersistentBody* iOrigin) {
  // iOrigin is only checked for belonging to this book; no name is derived from it. Cells that it
  // shares with iBody keep their names because the book already knows these cells.
  return _names.GetBook().Owns(iOrigin) ? CreatePersistentBodyWithNoInfo(iBody) : nullptr;
}
QORPersistentBody* QORPersistentCellInfra::CreatePersistentBodyWithMinimalJournal(QORBody* iBody,
                                                                                  QORPersistentBody* iOrigin) {
  return CreatePersistentBodyFromEmptyJournal(iBody, iOrigin);
}
QORPersistentBody* QORPersistentCellInfra::CreatePersistentBodyWithNoInfo(QORBody* iBody, short) {
  // Cells already known to the book keep their names; for the rest there is no journal to find
  // creators in.
  return Enter(iBody, {}, nullptr, nullptr, nullptr);
}

QORPersistentBody* QORPersistentCellInfra::CreateExtractPersistentBody(QORPersistentBody* iBody,
                                                                       const QORListPtrQORPersistentCell& iNames,
                                                                       const QORRawCollint* iDirections, short) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  // The book is already locked when Enter locks it again, so the lock must let the same thread in
  // twice.
  return book.Owns(iBody) ? CreatePersistentBodyWithNoInfo(QORBodyParts(book, iBody).Extract(iNames, iDirections))
                          : nullptr;
}

QORPersistentBody* QORPersistentCellInfra::CreateExtractPersistentBody(QORPersistentBody* iBody,
                                                                       const QORListPtrQORCell& iCells,
                                                                       const QORRawCollint* iDirections, short) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  if (!book.Owns(iBody)) return nullptr;
  QORListPtrQORCell inside;
  QORRawCollint directions;
  // Cells outside iBody are skipped, and the directions are rebuilt beside the kept cells. For the
  // cells A, X, B with X foreign and the directions 1, -1 the result is A, B with 1, 0: X takes
  // its direction with it, and B, past the end of the list, gets 0.
  for (int i = 1; i <= iCells.Size(); i++) {
    if (!iBody->GetBody()->Contains(iCells[i])) continue;
    inside.Append(iCells[i]);
    directions.Append(iDirections && i <= iDirections->Size() ? (*iDirections)[i] : 0);
  }
  return CreatePersistentBodyWithNoInfo(QORBodyParts(book, iBody).Extract(inside, &directions));
}

QORPersistentBody* QORPersistentCellInfra::CreateExtractPersistentBody(QORPersistentBody* iBody,
                                                                       const QORListPtrQORPersistentFace& iFaces, short,
                                                                       short) {
  QORListPtrQORPersistentCell names;
  names.Append(iFaces);
  return CreateExtractPersistentBody(iBody, names);
}

QORPersistentBody* QORPersistentCellInfra::CreateNewPersistentBodyWithDomainList(
    const QORListPtrQORDomain& iDomains, const QORListPtrQORPersistentBody& iOrigins, QORkyvContext*, short, short) {
  QORBody* body = nullptr;
  for (QORDomain* domain : iDomains) {
    if (!domain || !domain->GetFactory()) continue;
    // The body is made at the first usable domain, so a list without one creates nothing and Enter
    // returns null.
    if (!body) body = GetFactory()->CreateBody();
    body->AddDomain(domain);
  }
  if (body) body->Complete();
  return Enter(body, iOrigins, nullptr, nullptr, nullptr);
}

// ------------------------------------------------------------------ cell → name

void QORPersistentCellInfra::GetListOfPersistentCellsInContainer(const QORListPtrQORCell& iCells,
                                                                 QORPersistentBody* iBody,
                                                                 QORListPtrQORPersistentCell& ioNames) {
  QORListPtrQORPersistentBody bodies;
  bodies.Append(iBody);
  GetListOfPersistentCellsInContainer(iCells, bodies, ioNames);
}

void QORPersistentCellInfra::GetListOfPersistentCellsInContainer(const QORListPtrQORCell& iCells,
                                                                 const QORListPtrQORPersistentBody& iBodies,
                                                                 QORListPtrQORPersistentCell& ioNames) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  std::unordered_set<const void*> seen(ioNames.begin(), ioNames.end());
  // A cell that none of the bodies names leaves no gap, so the result can't be read in step with
  // iCells.
  for (QORCell* cell : iCells)
    for (QORPersistentBody* body : iBodies)
      if (cell && book.Owns(body) && book.IsNamed(body, cell)) {
        QORPersistentCell* name = book.Exact(cell);
        if (seen.insert(name).second) ioNames.Append(name);
        // One body that shows the cell is enough, as the exact name is looked up without regard to
        // the body.
        break;
      }
}

QORPersistentEdge* QORPersistentCellInfra::GetExistingOrCreatePersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge) {
  return _names.GetBook().Owns(iBody) ? iBody->AddQOREdge(&_context, iEdge) : nullptr;
}
QORPersistentEdge* QORPersistentCellInfra::CreatePersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge) {
  return GetExistingOrCreatePersistentEdge(iBody, iEdge);
}
QORPersistentEdge* QORPersistentCellInfra::CreateUserPersistentEdge(QORPersistentBody* iBody, QOREdge* iEdge) {
  return GetExistingOrCreatePersistentEdge(iBody, iEdge);
}
QORPersistentVertex* QORPersistentCellInfra::CreatePersistentVertex(QORPersistentBody* iBody, QORVertex* iVertex) {
  return _names.GetBook().Owns(iBody) ? iBody->AddQORVertex(&_context, iVertex) : nullptr;
}

// ------------------------------------------------------------------ name → cells

void QORPersistentCellInfra::GetListOfPersistentCellsRepresentation(const QORListPtrQORPersistentCell& iNames,
                                                                    QORPersistentBody* iBody,
                                                                    QORListPtrQORCell& ioCells,
                                                                    QORRawCollint* ioDirections,
                                                                    QORRawCollint* ioPositions) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  if (!book.Owns(iBody)) return;
  std::unordered_set<const void*> seen(ioCells.begin(), ioCells.end());
  // A cell is reported for the first name that leads to it. If name 1 has the cells a and b and
  // name 2 has b and c, the cells are a, b, c and the positions 1, 1, 2. A null name adds nothing
  // but still uses up its position.
  for (int i = 1; i <= iNames.Size(); i++) {
    if (!iNames[i]) continue;
    for (auto [cell, direction] : book.CellsOf(iNames[i], iBody)) {
      if (!seen.insert(cell).second) continue;
      ioCells.Append(cell);
      if (ioDirections) ioDirections->Append(direction);
      if (ioPositions) ioPositions->Append(i);
    }
  }
}

namespace {

// The lists of one class are all of one layout, but that is no reason to rely on it.
template <class Names, class List, class Question>
void AskNames(const Names& iNames, List& ioCells, Question iQuestion) {
  // Typed lists are copied into general ones, since a list of derived pointers is not a list of
  // base pointers. Old entries go along so that the question can leave out cells that are already
  // there.
  QORListPtrQORPersistentCell names;
  QORListPtrQORCell cells;
  names.Append(iNames);
  for (auto* cell : ioCells) cells.Append(cell);
  // Entries past the old end are the new ones: with 2 cells before and 5 after, 3 to 5 go back.
  // The static cast relies on face names standing for faces, edge names for edges and vertex names
  // for vertices, which SetRepresentationInContainer guards with its dimension test.
  const int before = cells.Size();
  iQuestion(names, cells);
  for (int i = before + 1; i <= cells.Size(); i++)
    ioCells.Append(static_cast<std::remove_reference_t<decltype(*ioCells[1])>*>(cells[i]));
}

}  // namespace

void QORPersistentCellInfra::GetListOfPersistentFacesRepresentation(const QORListPtrQORPersistentFace& iNames,
                                                                    QORPersistentBody* iBody,
                                                                    QORListPtrQORFace& ioFaces,
                                                                    QORRawCollint* ioDirections,
                                                                    QORRawCollint* ioPositions) {
  AskNames(iNames, ioFaces, [&](auto& names, auto& cells) {
    GetListOfPersistentCellsRepresentation(names, iBody, cells, ioDirections, ioPositions);
  });
}

void QORPersistentCellInfra::GetListOfPersistentEdgesRepresentation(const QORListPtrQORPersistentEdge& iNames,
                                                                    QORPersistentBody* iBody,
                                                                    QORListPtrQOREdge& ioEdges,
                                                                    QORRawCollint* ioDirections,
                                                                    QORRawCollint* ioPositions) {
  AskNames(iNames, ioEdges, [&](auto& names, auto& cells) {
    GetListOfPersistentCellsRepresentation(names, iBody, cells, ioDirections, ioPositions);
  });
}

void QORPersistentCellInfra::GetListOfPersistentVerticesRepresentation(const QORListPtrQORPersistentVertex& iNames,
                                                                       QORPersistentBody* iBody,
                                                                       QORListPtrQORVertex& ioVertices,
                                                                       QORRawCollint* ioDirections,
                                                                       QORRawCollint* ioPositions) {
  AskNames(iNames, ioVertices, [&](auto& names, auto& cells) {
    GetListOfPersistentCellsRepresentation(names, iBody, cells, ioDirections, ioPositions);
  });
}

void QORPersistentCellInfra::GetPersistentFaceRepresentation(QORPersistentFace* iName, QORPersistentBody* iBody,
                                                             QORListPtrQORFace& ioFaces) {
  QORListPtrQORPersistentFace names;
  names.Append(iName);
  GetListOfPersistentFacesRepresentation(names, iBody, ioFaces);
}

void QORPersistentCellInfra::GetPersistentEdgeRepresentation(QORPersistentEdge* iName, QORPersistentBody* iBody,
                                                             QORListPtrQOREdge& ioEdges) {
  QORListPtrQORPersistentEdge names;
  names.Append(iName);
  GetListOfPersistentEdgesRepresentation(names, iBody, ioEdges);
}

void QORPersistentCellInfra::GetPersistentVertexRepresentation(QORPersistentVertex* iName, QORPersistentBody* iBody,
                                                               QORListPtrQORVertex& ioVertices) {
  QORListPtrQORPersistentVertex names;
  names.Append(iName);
  GetListOfPersistentVerticesRepresentation(names, iBody, ioVertices);
}

// ------------------------------------------------------------------ over creations

void QORPersistentCellInfra::GetListOfPersistentCellsRepresentationByModificationAndCreation(
    const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody, QORListPtrQORCell& ioCells) {
  QORLockBook(_names.GetBook());
  QORNameBook::Names starts;
  for (QORPersistentCell* name : iNames)
    if (name) starts.push_back(name);
  QORListPtrQORPersistentCell reached;
  // Refinements and creations are followed mixed, through any number of steps, and the start names
  // are included. If F was refined into F1 and F1 created the edge E, starting at F reaches F, F1
  // and E; those with cells in iBody give the result.
  for (QORPersistentCell* name : QORNameBook::Reach(starts, [](auto*iName, auto iFound) {
         for (QORPersistentCell* finer : QORNameBook::Finer(iName)) iFound(finer);
         for (QORPersistentCell* created : QORNameBook::Creations(iName)) iFound(created);
       }))
    reached.Append(name);
  GetListOfPersistentCellsRepresentation(reached, iBody, ioCells);
}

void QORPersistentCellInfra::GetListOfPersistentCellsRepresentationByModificationAndCreationAncestors(
    const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody, QORListPtrQORCell& ioCells) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  if (!book.Owns(iBody)) return;
  // On every way back the first name that the earlier body shows: a wider one there stands for more than came from it.
  for (QORPersistentCell* start : iNames) {
    if (!start) continue;
    // The result of Reach is not used; the work is done in the step function. Each start gets its
    // own walk, so a stop on the way back from one name does not hold up another.
    QORNameBook::Reach({start}, [&](const QORPersistentCell* iName, auto iFound) {
      bool here = false;
      for (QORCell* cell : QORNameBook::AllCells(iName)) {
        if (!QORNameBook::Shows(iBody, iName, cell)) continue;
        ioCells.AppendUnique(cell);
        here = true;
      }
      // Returning without iFound ends this branch. If E came from F and F from G, and iBody shows
      // F, the cells of F are given and G is not reached through F.
      if (here) return;
      for (QORPersistentCell* wider : QORNameBook::Wider(iName)) iFound(wider);
      for (QORPersistentCell* origin : QORNameBook::Origins(iName)) iFound(origin);
    });
  }
}

template <class List>
static void FollowAs(QORPersistentCellInfra& iInfra, const QORListPtrQORPersistentCell& iNames,
                     QORPersistentBody* iBody, bool iForward, int iDimension, List& ioCells) {
  QORListPtrQORCell cells;
  if (iForward)
    iInfra.GetListOfPersistentCellsRepresentationByModificationAndCreation(iNames, iBody, cells);
  else
    iInfra.GetListOfPersistentCellsRepresentationByModificationAndCreationAncestors(iNames, iBody, cells);
  // The cells can be of mixed dimensions, as a face may create edges. The test sorts them out and
  // also makes the static cast valid, so iDimension has to fit the type of the list.
  for (QORCell* cell : cells)
    if (cell->GetDimension() == iDimension)
      ioCells.AppendUnique(static_cast<std::remove_reference_t<decltype(*ioCells[1])>*>(cell));
}
void QORPersistentCellInfra::FollowTyped(const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody,
                                         bool iForward, QORListPtrQORFace& ioFaces) {
  FollowAs(*this, iNames, iBody, iForward, 2, ioFaces);
}
void QORPersistentCellInfra::FollowTyped(const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody,
                                         bool iForward, QORListPtrQOREdge& ioEdges) {
  FollowAs(*this, iNames, iBody, iForward, 1, ioEdges);
}
void QORPersistentCellInfra::FollowTyped(const QORListPtrQORPersistentCell& iNames, QORPersistentBody* iBody,
                                         bool iForward, QORListPtrQORVertex& ioVertices) {
  FollowAs(*this, iNames, iBody, iForward, 0, ioVertices);
}

// ------------------------------------------------------------------ name → names

void QORPersistentCellInfra::GetCreatedPersistentCells(const QORListPtrQORPersistentCell& iNames,
                                                       QORListPtrQORPersistentCell& ioCreated, int iSteps) {
  CreatedFrom(iNames, ioCreated, iSteps, false);
}

// Goes forward one creation at a time. If F created E and E created V, one step gives E and two
// steps give E and V; zero steps give nothing, and AllSteps runs until no new name turns up.
void QORPersistentCellInfra::CreatedFrom(const QORListPtrQORPersistentCell& iNames,
                                         QORListPtrQORPersistentCell& ioCreated, int iSteps, bool iExclusive) {
  QORLockBook(_names.GetBook());
  auto refined = [](auto* iName, auto iFound) {
    for (QORPersistentCell* finer : QORNameBook::Finer(iName)) iFound(finer);
  };
  QORNameBook::Names level;
  for (QORPersistentCell* name : iNames)
    if (name) level.push_back(name);
  // Refinement does not count as a step, so the finer names join the level before its creations
  // are read.
  level = QORNameBook::Reach(level, refined);
  // The start names and their refinements count as seen, so they are not reported as created, and
  // a loop in the links can't keep the walk going.
  std::unordered_set<const QORPersistentCell*> seen(level.begin(), level.end());
  for (int step = 0; !level.empty() && (iSteps == AllSteps || step < iSteps); step++) {
    QORNameBook::Names next;
    for (QORPersistentCell* name : level)
      for (QORPersistentCell* created : QORNameBook::Creations(name))
        if (seen.insert(created).second) next.push_back(created);
    if (iExclusive)  // what also comes from elsewhere leads no further either
      std::erase_if(next, [&](QORPersistentCell* iCreated) {
        // With F1 alone as start, a name created from F1 and F2 is dropped; with both as start it
        // stays. Names found in this step are already in seen, so an origin among them does not
        // count as outside.
        const auto& origins = QORNameBook::Origins(iCreated);
        return std::any_of(origins.begin(), origins.end(), [&](auto* iOrigin) { return !seen.count(iOrigin); });
      });
    for (QORPersistentCell* created : next) ioCreated.AppendUnique(created);
    // The finer names of what was created lead on to further creations but are not themselves
    // added to ioCreated.
    level = QORNameBook::Reach(next, refined);
    seen.insert(level.begin(), level.end());
  }
}

void QORPersistentCellInfra::GetModifiedPersistentFaces(const QORListPtrQORPersistentFace& iNames,
                                                        QORListPtrQORPersistentFace& ioRefinements) {
  QORListPtrQORPersistentCell finer;
  for (QORPersistentFace* name : iNames)
    if (name) name->GetAllChildren(finer);
  AppendAs(finer, ioRefinements);
}

void QORPersistentCellInfra::GetParentPersistentCells(QORPersistentCell* iName,
                                                      QORListPtrQORPersistentCell& ioParents) {
  QORLockBook(_names.GetBook());
  // A refinement comes from what its wider names came from.
  if (!iName) return;
  // The way back covers any number of refinements, starting with iName itself, but just one
  // creation: the origins of the origins are not followed.
  for (QORPersistentCell* name : QORNameBook::Reach({iName}, [](auto*iFiner, auto iFound) {
         for (QORPersistentCell* wider : QORNameBook::Wider(iFiner)) iFound(wider);
       }))
    for (QORPersistentCell* origin : QORNameBook::Origins(name)) ioParents.AppendUnique(origin);
}

static bool IsSeen(QORPersistentCell* iName, const QORListPtrQORPersistentBody& iBodies) {
  return std::any_of(iBodies.begin(), iBodies.end(),
                     [&](QORPersistentBody* iBody) { return iBody && iBody->IsPersistentInside(iName); });
}

void QORPersistentCellInfra::GetParentPersistentCellsInContainers(QORPersistentCell* iName,
                                                                  const QORListPtrQORPersistentBody& iBodies,
                                                                  QORListPtrQORPersistentCell& ioParents) {
  QORListPtrQORPersistentCell parents;
  GetParentPersistentCells(iName, parents);
  // A parent that none of the bodies has is dropped and nothing finer takes its place;
  // GetParentModifiedPersistentCellsInContainers looks at the finer names too.
  for (QORPersistentCell* parent : parents)
    if (IsSeen(parent, iBodies)) ioParents.AppendUnique(parent);
}

void QORPersistentCellInfra::GetParentModifiedPersistentCellsInContainers(const QORListPtrQORPersistentCell& iNames,
                                                                          const QORListPtrQORPersistentBody& iBodies,
                                                                          QORListPtrQORPersistentCell& ioParents) {
  for (QORPersistentCell* name : iNames) {
    QORListPtrQORPersistentCell parents;
    GetParentPersistentCells(name, parents);
    // The loop runs over a copy because GetAllChildren appends to parents. If the parent F was
    // refined into F1 and F2 and the bodies have just these, they are found although F itself is
    // not.
    for (QORPersistentCell* parent : QORListPtrQORPersistentCell(parents)) parent->GetAllChildren(parents);
    for (QORPersistentCell* parent : parents)
      if (IsSeen(parent, iBodies)) ioParents.AppendUnique(parent);
  }
}

void QORPersistentCellInfra::GetAllCells(QORPersistentBody* iBody, QORListPtrQORPersistentCell& ioNames,
                                         int iDimension) {
  if (iBody) iBody->GetAllCells(ioNames, iDimension);
}

void QORPersistentCellInfra::GetExpectedCellsForReporting(QORPersistentBody* iBody, QORListPtrQORCell& ioCells) {
  // The same question with -1 decides in Naming::Run which cells are asked for.
  if (iBody) QORGetExpectedCells(iBody->GetBody(), -1, ioCells);
}

template <class List>
static void AppendTyped(const QORListPtrQORPersistentCell& iNames, List& ioNames) {
  // The set starts with what the list already holds, so old entries are not repeated. Names of
  // another class fail the dynamic cast and are passed over.
  std::unordered_set<const void*> seen(ioNames.begin(), ioNames.end());
  for (QORPersistentCell* name : iNames)
    if (auto* typed = dynamic_cast<std::remove_reference_t<decltype(*ioNames[1])>*>(name))
      if (seen.insert(typed).second) ioNames.Append(typed);
}
void QORPersistentCellInfra::AppendAs(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentFace& ioFaces) {
  AppendTyped(iNames, ioFaces);
}
void QORPersistentCellInfra::AppendAs(const QORListPtrQORPersistentCell& iNames, QORListPtrQORPersistentEdge& ioEdges) {
  AppendTyped(iNames, ioEdges);
}
void QORPersistentCellInfra::AppendAs(const QORListPtrQORPersistentCell& iNames,
                                      QORListPtrQORPersistentVertex& ioVertices) {
  AppendTyped(iNames, ioVertices);
}

// ------------------------------------------------------------------ the journal of all steps

long QORPersistentCellInfra::FillVUXJournal(QORPersistentBody* iResult, QORVUXJournalList* ioJournal,
                                            const QORListPtrQORPersistentBody& iOrigins, const QORRawCollint* iOrders,
                                            short) {
  QORNameBook& book = _names.GetBook();
  QORLockBook(book);
  if (!book.Owns(iResult) || !ioJournal) return E_FAIL;
  QORNetJournal journal(book, iResult);
  for (int i = 1; i <= iOrigins.Size(); i++) {
    if (!iOrigins[i]) continue;
    // A null origin is skipped, but one from another book fails the call. That happens before
    // Write, so nothing has been written to ioJournal yet.
    if (!book.Owns(iOrigins[i])) return E_FAIL;
    // The flag is the reverse of the one in Naming::SetOrigins: true for order 0, false for an
    // order that is missing. Three origins with the orders 1, 0 give false, true, false.
    journal.AddOrigin(iOrigins[i], iOrders && i <= iOrders->Size() && (*iOrders)[i] == 0);
  }
  journal.Write(ioJournal, {});
  return S_OK;
}
