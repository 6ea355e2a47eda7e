#include "Topology/Domains.h"

#include <algorithm>

#include "Base/Error.h"
#include "Model/Access.h"
#include "Topology/CellTables.h"

QORVUXImplementMetaClass(QORDomain, QORGeometry);
QORVUXImplementMetaClass(QORLoop, QORDomain);
QORVUXImplementMetaClass(QORWire, QORDomain);
QORVUXImplementMetaClass(QORShell, QORDomain);
QORVUXImplementMetaClass(QORLump, QORDomain);

QORDomain::QORDomain(QORGeoFactory* iFactory, int iDimension, int iHolderDimension)
    : QORGeometry(iFactory), _dimension(short(iDimension)), _holderDimension(short(iHolderDimension)) {}
QORDomain::~QORDomain() = default;
QORLoop::QORLoop(QORGeoFactory* iFactory) : QORDomain(iFactory, 1, 2) {}
QORWire::QORWire(QORGeoFactory* iFactory) : QORDomain(iFactory, 1, 3) {}
QORShell::QORShell(QORGeoFactory* iFactory) : QORDomain(iFactory, 2, 3) {}
QORLump::QORLump(QORGeoFactory* iFactory) : QORDomain(iFactory, 3, 3) {}

QORDomain* QORTopoAccess::NewDomain(QORGeoFactory* iFactory, int iDimension, int iHolderDimension) {
  if (iDimension == 1 && iHolderDimension == 2) return new QORLoop(iFactory);
  if (iDimension == 1) return new QORWire(iFactory);
  if (iDimension == 2) return new QORShell(iFactory);
  if (iDimension == 3) return new QORLump(iFactory);
  return new QORDomain(iFactory, 0, 3);
}

unsigned int QORDomain::GetType() const { return 0x8100005u | _dimension << 16 | _holderDimension << 12; }

void QORDomain::Vanish(std::vector<QORGeometry*>& ioParts) {
  ioParts.reserve(ioParts.size() + _cells.size());
  for (Use& use : _cells) {
    std::erase(use.cell->_holders, this);
    Drop(use.cell);
    if (!use.cell->IsReferenced()) ioParts.push_back(use.cell);
  }
  _cells.clear();
  _ranks.clear();
  _holders.clear();
  QORGeometry::Vanish(ioParts);
}

void QORDomain::Changed() {
  if (_frozen) QORError::Throw(new QORVUXInternalError(0, "A frozen body was to be changed", QORTopologyCatalogue));
  _ranks.clear();
  for (QORGeometry* holder : _holders) {
    if (auto* body = dynamic_cast<QORBody*>(holder))
      body->Changed();
    else
      static_cast<QORCell*>(holder)->Changed();
  }
}

void QORDomain::SetLocation(short iLocation) {
  if (_location == iLocation) return;
  Changed();
  _location = iLocation;
}

QORCell* QORDomain::GetCell(int iRank, short* oOrientation) const {
  if (iRank < 1 || iRank > GetNbCells()) return nullptr;
  if (oOrientation) *oOrientation = _cells[iRank - 1].orientation;
  return _cells[iRank - 1].cell;
}

void QORDomain::GetCells(int iDimension, QORListPtrQORCell& ioCells) const {
  QORCellHashTable found;
  for (const Use& use : _cells) {
    if (iDimension < 0 || iDimension == use.cell->GetDimension()) found.Insert(use.cell);
    QORListPtrQORCell below;
    if (iDimension < use.cell->GetDimension()) use.cell->GetCells(iDimension, below);
    found.Insert(below);
  }
  found.ConvertToList(ioCells);
}

int QORDomain::Locate(QORCell* iCell, short* ioOrientation) const {
  int rank = 0;
  if (!_ranks.empty()) {
    auto found = _ranks.find(iCell);
    rank = found == _ranks.end() ? 0 : found->second;
  } else {
    auto found = std::find_if(_cells.begin(), _cells.end(), [&](const Use& use) { return use.cell == iCell; });
    rank = found == _cells.end() ? 0 : int(found - _cells.begin()) + 1;
  }
  if (rank && ioOrientation) *ioOrientation = _cells[rank - 1].orientation;
  return rank;
}

void QORDomain::AddCell(QORCell* iCell, short iOrientation) {
  QORVUXCheck(iCell);
  if (!_holders.empty() || _frozen) Changed();
  _ranks.clear();
  QORMakeRoom(_cells);
  if (_dimension > 1) iCell->_holders.push_back(this);
  Hold(iCell);
  _cells.push_back({iCell, iOrientation});
}

void QORDomain::RemoveCell(QORCell* iCell) {
  int rank = Locate(iCell);
  if (!rank) return;
  Changed();
  std::erase(iCell->_holders, this);
  _cells.erase(_cells.begin() + rank - 1);
  Drop(iCell);
}

void QORTopoAccess::ExchangeCell(QORDomain* ioDomain, int iRank, QORCell* iBy) {
  ioDomain->Changed();
  QORGeometry::Hold(iBy);
  QORCell* former = std::exchange(ioDomain->_cells[iRank - 1].cell, iBy);
  if (ioDomain->_dimension > 1) {
    std::erase(former->_holders, ioDomain);
    iBy->_holders.push_back(ioDomain);
  }
  QORGeometry::Drop(former);
}

void QORDomain::Invert() {
  Changed();
  for (Use& use : _cells)
    if (use.orientation != 2) use.orientation = -use.orientation;
  if (_dimension == 1) std::reverse(_cells.begin(), _cells.end());
}

bool QORDomain::IsClosed() const {
  if (IsEmpty()) return false;
  if (_dimension == 3) return true;
  // An edge, or the end of one, that stands alone is a border.
  std::vector<const QORCell*> uses;
  uses.reserve(_cells.size() * (_dimension == 1 ? 2 : 4));
  for (const Use& use : _cells) {
    if (QOREdge* edge = use.cell->CastToEdge()) {
      if (!edge->GetStartVertex()) continue;  // closed without a vertex
      uses.insert(uses.end(), {edge->GetStartVertex(), edge->GetEndVertex()});
    } else {
      for (int i = 1; i <= use.cell->GetNbDomains(); i++) {
        QORDomain* loop = use.cell->GetDomain(i);
        for (int e = 1; e <= loop->GetNbCells(); e++) uses.push_back(loop->GetCell(e));
      }
    }
  }
  std::sort(uses.begin(), uses.end());
  for (size_t first = 0, next; first < uses.size(); first = next) {
    for (next = first + 1; next < uses.size() && uses[next] == uses[first];) next++;
    if (next == first + 1) return false;
  }
  return _dimension > 0;
}

namespace {

struct Link {
  QOREdge* edge;
  short side;
  QORVertex* First() const { return side < 0 ? edge->GetEndVertex() : edge->GetStartVertex(); }
  QORVertex* Last() const { return side < 0 ? edge->GetStartVertex() : edge->GetEndVertex(); }
};

// The direction of the first edge rules; the others are turned to run on from it, forwards and then backwards.
std::vector<Link> InOrder(std::vector<Link> iLinks) {
  std::vector<Link> chain{iLinks.front()};
  iLinks.erase(iLinks.begin());
  auto takeNext = [&](bool iAtEnd) {
    QORVertex* end = iAtEnd ? chain.back().Last() : chain.front().First();
    for (bool turned : {false, true})
      for (size_t i = 0; i < iLinks.size(); i++)
        if (((iAtEnd == turned) ? iLinks[i].Last() : iLinks[i].First()) == end) {
          Link next{iLinks[i].edge, short(turned ? -iLinks[i].side : iLinks[i].side)};
          chain.insert(iAtEnd ? chain.end() : chain.begin(), next);
          iLinks.erase(iLinks.begin() + i);
          return true;
        }
    return false;
  };
  while (!iLinks.empty())
    if (!takeNext(true) && !takeNext(false)) return {};
  return chain;
}

}  // namespace

long QORDomain::Complete() {
  if (_dimension == 1 && _cells.size() > 1) {
    auto linkOf = [](const Use& use) { return Link{static_cast<QOREdge*>(use.cell), use.orientation}; };
    auto isGap = [&](const Use& one, const Use& next) { return linkOf(one).Last() != linkOf(next).First(); };
    if (std::adjacent_find(_cells.begin(), _cells.end(), isGap) != _cells.end()) {
      std::vector<Link> links;
      for (const Use& use : _cells) links.push_back(linkOf(use));
      std::vector<Link> chain = InOrder(links);
      if (chain.empty()) return E_FAIL;
      Changed();
      for (size_t i = 0; i < chain.size(); i++) _cells[i] = {chain[i].edge, chain[i].side};
    }
  }
  if (_cells.size() > 16 && _ranks.empty()) {
    _ranks.reserve(_cells.size());
    for (size_t i = 0; i < _cells.size(); i++) _ranks.emplace(_cells[i].cell, int(i) + 1);
  }
  return 0;
}

QORLump* QORDomain::CastToLump() { return dynamic_cast<QORLump*>(this); }
QORShell* QORDomain::CastToShell() { return dynamic_cast<QORShell*>(this); }
QORWire* QORDomain::CastToWire() { return dynamic_cast<QORWire*>(this); }
QORLoop* QORDomain::CastToLoop() { return dynamic_cast<QORLoop*>(this); }

QOREdge* QORWire::GetEdge(int iRank, short* oOrientation) const {
  QORCell* cell = GetCell(iRank, oOrientation);
  return cell ? cell->CastToEdge() : nullptr;
}

QORVertex* QORWire::GetVertex(int iRank) const {
  short side = 1;
  QOREdge* edge = GetEdge(std::max(iRank, 1), &side);
  if (!edge || iRank < 0) return nullptr;
  return (side < 0) == (iRank == 0) ? edge->GetEndVertex() : edge->GetStartVertex();
}

long QORWire::GetExtremities(QORVertex*& oStart, QORVertex*& oEnd, QORMathVector* oStartTangent,
                             QORMathVector* oEndTangent) const {
  if (IsEmpty()) return E_FAIL;
  oStart = GetVertex(0);
  oEnd = GetVertex(GetNbEdges());
  long result = 0;
  auto evaluate = [&](int iRank, bool iAtEnd, QORMathVector* oTangent) {
    if (!oTangent) return;
    short side = 1;
    QOREdge* edge = GetEdge(iRank, &side);
    QORCrvParam param;
    result |= edge->GetParam((side < 0) == iAtEnd ? 1 : -1, param);
    result |= edge->EvalTangent(param, *oTangent);
    if (side < 0) *oTangent = *oTangent * -1.;
  };
  evaluate(1, false, oStartTangent);
  evaluate(GetNbEdges(), true, oEndTangent);
  return result;
}

long QORShell::GetOrientation(QORFace* iFace, short& ioOrientation) const {
  return Locate(iFace, &ioOrientation) ? 0 : E_FAIL;
}

void QORShell::RemoveFace(QORFace* iFace, QORVUXJournalList* ioJournal) {
  if (!Locate(iFace)) return;
  RemoveCell(iFace);
  if (!ioJournal) return;
  QORListPtrQORGeometry gone;
  gone.Append(iFace);
  ioJournal->ReportDeletion(gone);
}

bool QORShell::IsConnected() const {
  std::unordered_map<const QORCell*, int> owner;  // edge → set of one of its faces
  std::vector<int> sets(GetNbCells());
  for (int i = 0; i < GetNbCells(); i++) sets[i] = i;
  auto rootOf = [&](int i) {
    while (sets[i] != i) i = sets[i] = sets[sets[i]];
    return i;
  };
  for (int i = 0; i < GetNbCells(); i++) {
    QORCell* face = GetCell(i + 1);
    for (int l = 1; l <= face->GetNbDomains(); l++)
      for (int e = 1; e <= face->GetDomain(l)->GetNbCells(); e++) {
        auto [found, isNew] = owner.emplace(face->GetDomain(l)->GetCell(e), i);
        if (!isNew) sets[rootOf(i)] = rootOf(found->second);
      }
  }
  for (int i = 1; i < GetNbCells(); i++)
    if (rootOf(i) != rootOf(0)) return false;
  return true;
}
