/*
 * Turns a border of an input body into wires that carry offset constraints. Edges are first
 * chained end to end into a border wire, then each one is tied to its images in an assembly
 * through link edges and link vertices, which borders of different bodies share through the
 * computer context. Live link edges are next grouped into subsets that create the final wires.
 * Finally those wires are split, checked against each other and handed to the shell body, so
 * chaining, linking, grouping and computing must run in that order. Lists here count from 1.
 */
#include "QORhvoBorderWire.h"

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "QORhvoAnomaly.h"
#include "QORhvoLinkCell.h"
#include "QORhvoLinkEdgeSubSet.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

QORhvoBorderEdge::QORhvoBorderEdge(QORhvoContext* iContext, QOREdge* iEdge, QORhvoBorderWire* iWire)
    : QORhvoBorderCell(iContext, QORhvoConstraintsComputerContext::BrEdge, iWire), _InitEdge(QORhvoNeeded(iEdge)) {
  // For any other kind of body the edge gets no face here, and GetSmoothZoneNumber relies on that.
  if (!dynamic_cast<QORhvoInitShellBody*>(GetInitBody())) return;
  QORListPtrQORCell faces;
  iEdge->GetBoundedCells(GetInitBody()->GetBody(), faces);
  QORhvoRequire(faces.Size() > 0);
  _InitFace = faces[1]->CastToFace();
}

int QORhvoBorderEdge::GetSmoothZoneNumber() const {
  // A face is set only once the constructor has seen a shell body, so testing it makes the static
  // cast valid.
  return _InitFace ? static_cast<QORhvoInitShellBody*>(GetInitBody())->smoothZoneNumber : 0;
}

// Grows the chain at either end and keeps one more vertex than edges. Edges AB, BC, CA give the
// vertices A B, then A B C, then A B C A, and the last step closes the wire. An edge that touches
// neither end in the right direction fails the requirement, as does any edge added after closing.
void QORhvoBorderWire::AddBorderEdge(QOREdge* iEdge, short iOrientation) {
  QORhvoRequire(_Type != Closed && _Type != SingleVertex);
  _Type = Open;
  QORhvoContext* const context = GetContext();
  QORVertex *start = QORhvoNeeded(iEdge)->GetStartVertex(), *end = iEdge->GetEndVertex();
  if (iOrientation == -1) std::swap(start, end);
  auto* const edge = new QORhvoBorderEdge(context, iEdge, this);
  if (!_BorderVerticesList.Size()) _BorderVerticesList.Append(new QORhvoBorderVertex(context, start, this));
  QORhvoBorderVertex* const first = _BorderVerticesList[1];
  QORVertex* const last = _BorderVerticesList[_BorderVerticesList.Size()]->GetInitVertex();
  // Prepending cannot close the wire, because the edge's start differs from the last vertex here.
  // An edge fitting both ends goes on to the append below, where closure is detected.
  if (last != start && first->GetInitVertex() == end) {
    _BorderEdgeList.InsertAt(1, edge);
    _BorderVerticesList.InsertAt(1, new QORhvoBorderVertex(context, start, this));
    return;
  }
  QORhvoRequire(last == start);
  _BorderEdgeList.Append(edge);
  if (first->GetInitVertex() == end) _Type = Closed;
  // A closed wire holds the same vertex object first and last, so code walking the vertices meets
  // it twice.
  _BorderVerticesList.Append(_Type == Closed ? first : new QORhvoBorderVertex(context, end, this));
}

void QORhvoBorderWire::SetSingleVertex(QORVertex* iVertex) {
  _Type = SingleVertex;
  _BorderVerticesList.Append(new QORhvoBorderVertex(GetContext(), iVertex, this));
}

// Free means that each border edge has exactly one link edge and no second border edge shares it.
// A wire without edges, such as a single vertex, also counts as free.
bool QORhvoBorderWire::IsFree() const {
  return std::all_of(_BorderEdgeList.begin(), _BorderEdgeList.end(), [](QORhvoBorderEdge* edge) {
    return edge->linkEdges.Size() == 1 && edge->linkEdges[1]->GetBorderEdges().Size() <= 1;
  });
}

void QORhvoBorderWire::GetInitFacesWithLinkEdges(QORListPtrQORFace& ioFaces) const {
  for (QORhvoBorderEdge* edge : _BorderEdgeList)
    if (std::any_of(edge->linkEdges.begin(), edge->linkEdges.end(),
                    [](QORhvoLinkEdge* link) { return link->status == QORhvoLinkCell::Alive; }))
      ioFaces.AppendUnique(edge->GetInitFace());
}

void QORhvoBorderWire::CreateLinkCells(QORHybAssemble* iAssembly, short iOrientation) {
  for (QORhvoBorderEdge* edge : _BorderEdgeList) {
    QORListPtrQOREdge images;
    // One initial edge may come back as several images, and each gets its own link edge.
    iAssembly->GetImageEdgesFromInitialEdge(edge->GetInitEdge(), _InitBody->GetBody(), edge->GetInitFace(), images);
    for (QOREdge* image : images) LinkEdge(edge, image, iAssembly->GetResult(), iOrientation);
  }
}

void QORhvoBorderWire::LinkEdge(QORhvoBorderEdge* iEdge, QOREdge* iImage, QORBody* iJoinedBody, short iOrientation) {
  QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  auto* link = static_cast<QORhvoLinkEdge*>(context.GetLinkCell(iImage));
  QORhvoInitBody* other = nullptr;
  // An existing link means a border was already tied to this image, so the constraints are merged
  // and the earlier body becomes the neighbour. Sharpness is computed only when the link is
  // created.
  if (link) {
    link->MergeConstraint(_InitBody);
    other = FindOther(link);
  } else {
    link = new QORhvoLinkEdge(&context, iImage, _InitBody);
    link->type = QORhvoLinkCell::AssembleLinkCell;
    link->ComputeSharpness(iJoinedBody, iOrientation);
  }
  // Must come after FindOther, which expects to find only the earlier border edge in the link.
  link->AddBorderEdge(iEdge);
  iEdge->linkEdges.Append(link);

  for (QORVertex* vertex : {iImage->GetStartVertex(), iImage->GetEndVertex()}) {
    auto* end = static_cast<QORhvoLinkVertex*>(context.GetLinkCell(vertex));
    if (end) {
      end->MergeConstraint(_InitBody);
    } else {
      end = new QORhvoLinkVertex(&context, vertex, _InitBody);
      end->type = QORhvoLinkCell::AssembleLinkCell;
    }
    end->linkEdges.AppendUnique(link);
    link->AddLinkVertex(end);
  }
  // Without DevR18TrimExtrapol only smooth contacts make neighbours; with it, any sharpness does.
  // The relation is recorded on both bodies.
  if (!other || (!context.GetPilot().DevR18TrimExtrapol && link->GetSharpness() != SmoothLinkEdge)) return;
  static_cast<QORhvoInitShellBody*>(_InitBody)->AddNeighbour(other, link->GetSharpness());
  static_cast<QORhvoInitShellBody*>(other)->AddNeighbour(_InitBody, link->GetSharpness());
}

// The area that had this contact before. A third one there overlaps.
QORhvoInitBody* QORhvoBorderWire::FindOther(QORhvoLinkEdge* iLink) const {
  const ListPOfQORhvoBorderEdges& edges = iLink->GetBorderEdges();
  QORhvoRequire(edges.Size() > 0);
  if (edges.Size() > 1) QORFail(QORhvoOverlap, GetContext()->GetFactory(), iLink->GetResultEdge());
  return edges[1]->GetInitBody();
}

// Groups the live link edges in border order. Each link is offered to the current subset first,
// then to the earlier ones from newest to oldest, and starts a new subset if none takes it.
void QORhvoBorderWire::CreateLinkEdgeSubSets() {
  const bool isComposite = QORhvoComputerOf(*this).multiConstantMode == 2;
  // On free borders of composite parts each stretch between two ends with values stands for itself.
  auto standsAlone = [&](QORhvoLinkEdge* link) {
    const ListPOfQORhvoLinkVertices& ends = link->GetLinkVertices();
    return isComposite && _Type == Closed && IsFree() && link->GetSharpness() == BorderLinkEdge &&
           link->GetFinalConstraint() &&
           link->GetFinalConstraint()->_FinalConstraintType == QORhvoLinkEdgeFinalConstraint::Variable &&
           link->type == QORhvoLinkCell::AssembleLinkCell && ends.Size() == 2 &&
           ends[1]->GetConstraintType() == ConstantVariableConstraint &&
           ends[2]->GetConstraintType() == ConstantVariableConstraint;
  };
  QORhvoLinkEdgeSubSet* current = nullptr;
  for (QORhvoBorderEdge* edge : _BorderEdgeList)
    for (QORhvoLinkEdge* link : edge->linkEdges) {
      if (link->status != QORhvoLinkCell::Alive) continue;
      // A link that stands alone skips the search and always opens a subset, which then becomes
      // the current one for the links that follow.
      if (current && !standsAlone(link)) {
        if (current->AddLinkEdge(link)) continue;
        bool isTaken = false;
        for (int i = _LinkEdgeSubSetList.Size(); i >= 1 && !isTaken; i--)
          isTaken = _LinkEdgeSubSetList[i]->AddLinkEdge(link);
        if (isTaken) continue;
      }
      current = new QORhvoLinkEdgeSubSet(GetContext(), link);
      _LinkEdgeSubSetList.Append(current);
    }
  // Final wires are made only after all links are placed, since a later link can still join an
  // earlier subset.
  for (QORhvoLinkEdgeSubSet* set : _LinkEdgeSubSetList) set->CreateFinalWires();
}

// Splitting comes first so that the intersection check can drop single pieces, and the check
// precedes the handover because it marks wires dead. Returns the sum of what the subsets report.
int QORhvoBorderWire::ComputeFinalWires() {
  for (QORhvoLinkEdgeSubSet* set : _LinkEdgeSubSetList) set->SplitFinalWiresAtVertices();
  CheckFinalWiresIntersections();
  int given = 0;
  for (QORhvoLinkEdgeSubSet* set : _LinkEdgeSubSetList)
    given += set->GiveWiresToInitShellBody(dynamic_cast<QORhvoInitShellBody*>(_InitBody));
  return given;
}

// Finds the other border wires of the same shell body that share an initial vertex with this one,
// compared by pointer. The result is empty for other kinds of body.
std::vector<QORhvoBorderWire*> QORhvoBorderWire::GetNeighbourBorderWires() const {
  std::vector<QORhvoBorderWire*> neighbours;
  auto* const area = dynamic_cast<QORhvoInitShellBody*>(_InitBody);
  if (!area) return neighbours;
  auto touches = [&](QORhvoBorderWire* other) {
    for (QORhvoBorderVertex* mine : _BorderVerticesList)
      for (QORhvoBorderVertex* theirs : other->_BorderVerticesList)
        if (mine->GetInitVertex() == theirs->GetInitVertex()) return true;
    return false;
  };
  for (QORhvoInitShell* shell : area->GetInitShells())
    for (QORhvoBorderWire* wire : shell->GetBorderWires())
      if (wire != this && touches(wire)) neighbours.push_back(wire);
  return neighbours;
}

namespace {

bool IsVariable(const QORhvoFinalWire* iWire) {
  return iWire->GetFather()->GetFinalConstraint()->_FinalConstraintType == QORhvoLinkEdgeFinalConstraint::Variable;
}

// What two wires have in common, or null. A variable wire may well end on another one.
QORBody* CrossingOf(QORhvoFinalWire* iOne, QORhvoFinalWire* iOther) {
  QORhvoContext* const context = iOne->GetContext();
  QORMathBox box, otherBox;
  iOne->GetBody()->GetBox(box), iOther->GetBody()->GetBox(otherBox);
  // Cheap rejection before the costly intersection.
  if (!box.IsIntersecting(otherBox, context->GetResolution())) return nullptr;
  QORBody* const common = QORhvoUtil::Intersect(*context, iOne->GetBody(), iOther->GetBody());
  // Constant pairs report any contact, even one at their ends. A returned body is left to the
  // caller to remove or keep.
  if (!common || (!IsVariable(iOne) && !IsVariable(iOther))) return common;
  QORListPtrQORCell places;
  common->GetCells(0, places);
  const bool onlyEndsMeet = std::all_of(places.begin(), places.end(), [&](QORCell* place) {
    return QORhvoUtil::IsEndOfWire(place->CastToVertex(), iOne->GetBody(), context->GetResolution()) ||
           QORhvoUtil::IsEndOfWire(place->CastToVertex(), iOther->GetBody(), context->GetResolution());
  });
  // Wires that share a whole stretch still cross, even if the stretch is bounded by their ends,
  // hence the test for dimension 0.
  if (!onlyEndsMeet || QORhvoUtil::GetBodyDimension(common) != 0) return common;
  context->RemoveObject(common);
  return nullptr;
}

}  // namespace

// Where constant wires meet with different values the area would tear. Variable wires give way to constant ones, and
// borders to wires of the caller.
void QORhvoBorderWire::CheckFinalWiresIntersections() {
  const QORhvoPilot& pilot = GetContext()->GetPilot();
  std::vector<QORhvoBorderWire*> wires;
  // From level 4 on, wires of touching borders join the comparison and can be marked dead too, not
  // only those of this border.
  if (pilot.AnomaliesLevel >= 4) wires = GetNeighbourBorderWires();
  wires.push_back(this);
  std::vector<QORhvoFinalWire*> alive;
  for (QORhvoBorderWire* wire : wires)
    for (QORhvoLinkEdgeSubSet* set : wire->_LinkEdgeSubSetList)
      for (QORhvoFinalWire* final : set->GetFinalWires())
        if (final->status == QORhvoFinalWire::Alive) alive.push_back(final);
  for (size_t i = 0; i < alive.size(); i++)
    for (size_t j = i + 1; j < alive.size(); j++) {
      QORhvoFinalWire *const one = alive[i], *const other = alive[j];
      // The status is tested again because an earlier pair in this loop may have killed either
      // wire.
      if (one->status == QORhvoFinalWire::Dead || other->status == QORhvoFinalWire::Dead) continue;
      const bool bothVariable = IsVariable(one) && IsVariable(other),
                 noneVariable = !IsVariable(one) && !IsVariable(other);
      // Constant wires of equal value may meet freely: 2 against 2 is skipped, while 2 against 3
      // goes on to the crossing test.
      if (noneVariable && GetContext()->AreSameValues(one->GetStartValue(), other->GetStartValue())) continue;
      QORBody* const common = CrossingOf(one, other);
      if (!common) continue;
      if (noneVariable) {
        QORListPtrQORCell places, around;
        // Takes cells of the highest dimension in common: vertices for point contacts, edges for a
        // shared stretch.
        common->GetCells(QORhvoUtil::GetBodyDimension(common), places);
        for (QORhvoFinalWire* wire : {one, other})
          for (QORhvoLinkEdge* link : wire->GetFather()->GetLinkEdges()) around.AppendUnique(link->GetResultEdge());
        auto* const tearing = new QORhvoAnomalyTearing(GetContext(), places);
        if (pilot.AnomaliesLevel) tearing->SetSurroundings(around);
        continue;  // the places stay with the anomaly
      }
      GetContext()->RemoveObject(common);
      // Two variable wires both survive unless ConstraintPrioritize is set and their link types
      // differ. In that case exactly one can be of the assemble type, so at most one dies.
      if (bothVariable) {
        for (QORhvoFinalWire* wire : {one, other})
          if (pilot.ConstraintPrioritize &&
              one->GetFather()->GetLinkCellType() != other->GetFather()->GetLinkCellType() &&
              wire->GetFather()->GetLinkCellType() == QORhvoLinkCell::AssembleLinkCell)
            wire->status = QORhvoFinalWire::Dead;
      } else {
        (IsVariable(one) ? one : other)->status = QORhvoFinalWire::Dead;
      }
    }
}
