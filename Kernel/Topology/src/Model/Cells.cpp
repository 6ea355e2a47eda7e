/*
 * Implements what cells of different dimensions share: holding domains, listing lower cells and
 * the cells they bound, and finding boxes and reference points. A cell holds its domains, and each
 * domain points back through _holders; AddDomain and Vanish keep both directions in step. Changed
 * drops the cell's shape and passes the news up to the domains that hold it. Which cells a cell
 * bounds depends on the body asked, whose index gives the answer.
 */
#include "Topology/Cells.h"

#include <algorithm>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/FactoryOrder.h"
#include "Geometry/OcctBoxes.h"
#include "Geometry/OcctGeometry.h"
#include "Model/Access.h"
#include "Model/BodyIndex.h"
#include "Shapes/ShapeBox.h"
#include "Topology/CellTables.h"
#include "Topology/Facets.h"
#include "Topology/OcctBridge.h"

QORVUXImplementMetaClass(QORCell, QORGeometry);
QORVUXImplementMetaClass(QORVolume, QORCell);

QORCellIterator::QORCellIterator(std::vector<QORCell*> iCells, std::vector<short> iSides)
    : _cells(std::move(iCells)), _sides(std::move(iSides)) {}
QORCellIterator::~QORCellIterator() = default;

QORCell* QORCellIterator::Next(short* oSide) {
  if (_next == _cells.size()) return nullptr;
  // Sides are read at the same place as cells, so a caller that asks for them needs both lists to
  // be equally long.
  if (oSide) *oSide = _sides[_next];
  return _cells[_next++];
}

QORCell::QORCell(QORGeoFactory* iFactory) : QORGeometry(iFactory) {}

QORCell::~QORCell() { QORTopoAccess::SetShape(this, {}); }

void QORCell::Vanish(std::vector<QORGeometry*>& ioParts) {
  // Room is reserved before any domain is let go, so that the push_back in the loop cannot run out
  // of memory half way.
  ioParts.reserve(ioParts.size() + _domains.size());
  QORTopoAccess::SetShape(this, {});
  for (auto& [domain, location] : _domains) {
    std::erase(domain->_holders, this);
    Drop(domain);
    ioParts.push_back(domain);
  }
  _domains.clear();
  for (Support& support : _supports) Drop(support.on);
  _supports.clear();
  QORGeometry::Vanish(ioParts);
}

void QORCell::Changed() {
  if (_frozen) QORError::Throw(new QORVUXInternalError(0, "A frozen cell was to be changed", QORTopologyCatalogue));
  QORTopoAccess::SetShape(this, {});
  // The loop runs over a copy, so a change to _holders during the calls cannot upset it.
  for (QORDomain* holder : std::vector(_holders)) holder->Changed();
}

QORVolume::QORVolume(QORGeoFactory* iFactory) : QORCell(iFactory) {}

QORGeometry* QORCell::GetGeometry(int) { return nullptr; }
// The dimension stands in for a type check at run time: these static casts hold as long as each
// class reports its own dimension.
QORVertex* QORCell::CastToVertex() { return GetDimension() == 0 ? static_cast<QORVertex*>(this) : nullptr; }
QOREdge* QORCell::CastToEdge() { return GetDimension() == 1 ? static_cast<QOREdge*>(this) : nullptr; }
QORFace* QORCell::CastToFace() { return GetDimension() == 2 ? static_cast<QORFace*>(this) : nullptr; }
QORVolume* QORCell::CastToVolume() { return GetDimension() == 3 ? static_cast<QORVolume*>(this) : nullptr; }

int QORCell::IsDead(int) const { return !GetFactory(); }

long QORCell::GetBox(QORMathBox& oBox) {
  // The box is computed on first demand and then kept. Two threads may both compute it, but the
  // exchange lets one pointer in and the other box is deleted. An empty box is kept as well and
  // answers E_FAIL each time.
  if (!_box) {
    QORMathBox box;
    if (QORVolume* volume = CastToVolume()) {
      QORListPtrQORCell faces;
      volume->GetCells(2, faces);
      for (QORCell* face : faces) {
        QORMathBox part;
        if (face->GetBox(part)) return E_FAIL;
        box.AddBox(part);
      }
    } else if (!QORFindTightBox(QOROcctBridge::ToOcct(this), box)) {
      return E_FAIL;
    }
    auto* made = new QORMathBox(box);
    QORMathBox* none = nullptr;
    if (!_box.compare_exchange_strong(none, made)) delete made;  // another thread was first
  }
  oBox = *_box;
  return oBox.IsEmpty() ? long(E_FAIL) : 0;
}

long QORCell::GetOBB(QORMathOBB& oBox) {
  return QORFindOrientedBox(QOROcctBridge::ToOcct(this), oBox) ? 0 : long(E_FAIL);
}

long QORCell::GetReferencePoint(QORMathPoint& oPoint) {
  if (QORVertex* vertex = CastToVertex()) return vertex->GetMathPoint(oPoint);
  if (QOREdge* edge = CastToEdge()) {
    QORCrvLimits limits;
    if (edge->GetLimits(limits)) return E_FAIL;
    QORCrvParam middle;
    middle.SetParam(0.5, limits);
    // EvalPoint answers nonzero for success, whereas GetLimits and GetInnerParam do so for
    // failure, hence the opposite tests.
    return edge->GetCurve()->EvalPoint(middle, oPoint) ? 0 : E_FAIL;
  }
  if (QORFace* face = CastToFace()) {
    if (const TopoDS_Shape shape = QOROcctBridge::ToOcct(face); QORIsFaceted(shape)) {
      oPoint = QORFromOcct(gp_Pnt(QORLargestFacet(shape).Middle()));
      return 0;
    }
    QORSurParam inside;
    if (face->GetInnerParam(inside)) return E_FAIL;
    return face->GetSurface()->EvalPoint(inside, oPoint) ? 0 : E_FAIL;
  }
  QORListPtrQORCell faces;
  GetCells(2, faces);
  // A volume borrows the point of its first face, so its reference point lies on its boundary and
  // not inside.
  return faces.Size() ? faces[1]->GetReferencePoint(oPoint) : long(E_FAIL);
}

// A square plane face with one loop gives its surface type, 1, 4, 4. An edge has 0 as its third
// key, since GetCells lists nothing but vertices for it.
void QORCell::GetSortKeys(int oKeys[4]) {
  QORGeometry* carrier = GetGeometry();
  QORListPtrQORCell edges, vertices;
  GetCells(1, edges);
  GetCells(0, vertices);
  oKeys[0] = carrier ? int(carrier->GetType()) : 0;
  oKeys[1] = GetNbDomains();
  oKeys[2] = edges.Size();
  oKeys[3] = vertices.Size();
}

int QORCell::GetNbDomains() const { return int(_domains.size()); }

QORDomain* QORCell::GetDomain(int iRank, short* oLocation) const {
  if (iRank < 1 || iRank > GetNbDomains()) return nullptr;
  if (oLocation) *oLocation = _domains[iRank - 1].second;
  return _domains[iRank - 1].first;
}

void QORCell::AddDomain(QORDomain* iDomain, short iLocation) {
  QORVUXCheck(iDomain);
  // This comes first because it throws on a frozen cell, before anything has been altered.
  Changed();
  // Both vectors get their room before either link is recorded, so that cell and domain cannot end
  // up disagreeing for want of memory.
  QORMakeRoom(iDomain->_holders), QORMakeRoom(_domains);
  Hold(iDomain);
  iDomain->_holders.push_back(this);
  iDomain->_location = iLocation;
  // The outer one comes first, whenever it is added.
  auto place = iLocation == 1 ? _domains.begin() : _domains.end();
  _domains.insert(place, {iDomain, iLocation});
}

void QORCell::GetCells(int iDimension, QORListPtrQORCell& ioCells) {
  // An edge keeps its vertices itself and not in domains, so it is answered apart; the shared
  // vertex of a closed edge is listed once.
  if (QOREdge* edge = CastToEdge()) {
    if (iDimension > 0) return;
    if (edge->GetStartVertex()) ioCells.Append(edge->GetStartVertex());
    if (edge->GetEndVertex() && edge->GetEndVertex() != edge->GetStartVertex()) ioCells.Append(edge->GetEndVertex());
    return;
  }
  QORCellHashTable found;
  for (auto& [domain, location] : _domains) {
    QORListPtrQORCell cells;
    domain->GetCells(iDimension, cells);
    found.Insert(cells);
  }
  found.ConvertToList(ioCells);
}

void QORCell::GetCommonCells(QORCell* iOther, int iDimension, QORListPtrQORCell& ioCells) {
  QORListPtrQORCell mine, others;
  GetCells(iDimension, mine);
  QORVUXCheck(iOther)->GetCells(iDimension, others);
  for (QORCell* cell : mine)
    if (others.Locate(cell)) ioCells.Append(cell);
}

int QORCell::Bounds(QORCell* iOther) {
  if (!iOther || iOther->GetDimension() <= GetDimension()) return 0;
  QORListPtrQORCell cells;
  iOther->GetCells(GetDimension(), cells);
  return cells.Locate(this) != 0;
}

int QORCell::IsIn(QORBody* iBody) { return iBody && iBody->Contains(this); }

void QORCell::GetBoundedCells(QORBody* iBody, QORListPtrQORCell& ioCells, QORRawCollint* ioSides) {
  int known = ioCells.Size();
  for (auto& use : QORTopoAccess::Index(iBody).Above(this)) {
    if (int rank = ioCells.Locate(use.cell, known + 1); rank) {  // met twice: both ways
      // Places are counted from the end, as the lists may have had different lengths on entry.
      // With 5 cells, 3 sides and rank 4, the side to mark is 3 - 5 + 4 = 2.
      if (ioSides) (*ioSides)[ioSides->Size() - ioCells.Size() + rank] = 2;
      continue;
    }
    ioCells.Append(use.cell);
    if (ioSides) ioSides->Append(use.side);
  }
}

int QORCell::GetNbBoundedCells(QORBody* iBody) {
  auto uses = QORTopoAccess::Index(iBody).Above(this);
  // A vertex counts uses, so a closed edge gives 2. Other cells count distinct users: an edge that
  // one face uses twice counts 1.
  if (GetDimension() == 0) return int(uses.size());  // the vertex of a closed edge is no end
  QORListPtrQORCell cells;
  GetBoundedCells(iBody, cells);
  return cells.Size();
}

bool QORCellLess::operator()(const QORCell* iFirst, const QORCell* iSecond) const {
  if (iFirst == iSecond) return false;
  auto tagOf = [](const QORCell* iCell) { return iCell ? iCell->GetPersistentTag() : 0; };
  const auto first = tagOf(iFirst), second = tagOf(iSecond);
  // Null counts as tag 0 and comes before cells with positive tags. Addresses play no part in the
  // order; equal tags of two cells are settled by the age of their factories.
  if (first != second || !iFirst || !iSecond) return first < second;
  return QORIsOlderFactory(iFirst->GetFactory(), iSecond->GetFactory());  // each factory counts its own
}
