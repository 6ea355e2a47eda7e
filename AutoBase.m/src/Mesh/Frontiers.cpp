/*
 * Sorts the vertices of a triangle mesh into free and colliding ones, refines the triangles where
 * the two meet and at last threads frontiers between them. In each pass vertex states decide
 * triangle states, the Border triangles choose the sides to divide, and a split record carries the
 * new vertices on. The refining passes cut the mesh by that record, whereas BuildFrontiers leaves
 * it uncut and chains the recorded points. States stay in the polyhedron from pass to pass, so
 * vertices already examined are not tested again.
 */
#include "AutoBase/Frontiers.h"

#include <algorithm>
#include <atomic>

#include "Mesh/SplitRecord.h"

QORVUXImplementMetaClass(QORAutoBaseCollidable, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseFrontiersExtractor, QOROracleObject);

using Extractor = QORAutoBaseFrontiersExtractor;
using VertexAttribute = QORAutoBasePolyhedronVertexAttribute;
using TriangleAttribute = QORAutoBasePolyhedronTriangleAttribute;

bool QORAutoBaseCollidable::Collide(const QORListPtrQORAutoBaseStructuringElement& iElements,
                                    QORListPtrQORAutoBaseCollision& ioCollisions, bool iCollectAll) {
  bool any = false;
  // Goes from the last element to the first and stops at the first hit unless all collisions are
  // wanted. No elements means no collision.
  for (int i = iElements.Size(); i > 0 && (iCollectAll || !any); i--)
    any |= CollideWith(QORVUXCheck(iElements[i]), ioCollisions, iCollectAll);
  return any;
}

// ------------------------------------------------------------------ frontiers

QORAutoBaseFrontierNode::QORAutoBaseFrontierNode(const QORMathPoint& iPosition, const QORMathVector& iDirection,
                                                 QORAutoBaseUVWContextSet* iContexts)
    : _position(iPosition), _direction(iDirection), _contexts(iContexts) {
  // Shared by all nodes and atomic, so nodes made in several threads still get different numbers;
  // the first is 1.
  static std::atomic<unsigned> last{0};
  _id = ++last;
}
QORAutoBaseFrontierNode::~QORAutoBaseFrontierNode() = default;

QORAutoBaseFrontier::~QORAutoBaseFrontier() {
  // The frontier owns its nodes, so a node must not be put into two frontiers.
  for (QORAutoBaseFrontierNode* node : _nodes) delete node;
}

// ------------------------------------------------------------------ marks

int Extractor::CreateStructuringElements(int, VertexAttribute&, QORListPtrQORAutoBaseStructuringElement&, bool) {
  // These defaults just raise an internal error; an extractor supplies those that its passes
  // reach. Marking needs this one, splitting at state changes needs CreateFrontierVertex, the
  // first pass needs MustSplitEdge, and that pass and the triangle pass both need
  // ComputeEdgeSplit. Chaining needs CreateFrontierData and CreateFrontierNode.
  AutoFilletInternalError();
}
int Extractor::CreateFrontierVertex(QORAutoBasePolyhedron&, int, int, bool, bool) { AutoFilletInternalError(); }
QORAutoBasePolyLineSupport* Extractor::CreateFrontierData(const VertexAttribute&, const VertexAttribute&,
                                                          VertexAttribute&) {
  AutoFilletInternalError();
}
QORAutoBaseFrontierNode* Extractor::CreateFrontierNode(QORAutoBasePolyLineSupport*, const VertexAttribute&,
                                                       const VertexAttribute&, VertexAttribute&) {
  AutoFilletInternalError();
}
bool Extractor::MustSplitEdge(const VertexAttribute&, const VertexAttribute&, int, int) { AutoFilletInternalError(); }
bool Extractor::ComputeEdgeSplit(const VertexAttribute&, const VertexAttribute&, int, int, QORAutoBaseCollidable&,
                                 QORAutoBaseUVWContextSet*&) {
  AutoFilletInternalError();
}

// Examines only vertices not examined so far: those made by a split without a state of their own,
// and those reset by CleanMarks. Must run before ClassifyTriangles, which refuses a corner without
// a result.
void Extractor::MarkVertices(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                             bool iCollectAll) {
  const QORIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  int examined = 0;
  for (int v = mesh.GetMaxVertex(); v > 0; v--) {
    if (!mesh.IsVertex(v)) continue;
    VertexAttribute& vertex = ioPolyhedron.GetVertexAttributes()[v];
    if (vertex.GetState() != VertexAttribute::NotExamined) continue;
    if (++examined % 1000 == 0) GetOracle()->CheckForInterruption();
    // Free is the result unless a collision is found, and also where no structuring elements can
    // be made.
    vertex.SetState(VertexAttribute::Free);
    QORListPtrQORAutoBaseStructuringElement elements;
    if (CreateStructuringElements(v, vertex, elements, iCollectAll) >= 0) {
      QORListPtrQORAutoBaseCollision collisions;
      const bool collides = iCollidable.Collide(elements, collisions, iCollectAll);
      OnCollisions(collisions);
      vertex.SetCollisions(collisions);
      if (collides) vertex.SetState(VertexAttribute::Colliding);
    }
    // The elements serve this one vertex and are owned here, whatever came of the test.
    for (QORAutoBaseStructuringElement* element : elements) delete element;
  }
}

// A triangle without a free corner is Movable, one with free and colliding corners is Border, and
// one without a colliding corner is NonMovable. With iNoneMovable the first kind disappears: three
// colliding corners then give Border, so that such triangles are refined too. An unexamined corner
// ends the work with E_FAIL, and the triangles after it keep their old state.
long Extractor::ClassifyTriangles(QORAutoBasePolyhedron& ioPolyhedron, bool iNoneMovable) {
  const QORIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  for (int t = mesh.GetMaxTriangle(), corners[3]; t > 0; t--) {
    if (!mesh.IsTriangle(t)) continue;
    mesh.GetTriangle(t, corners);
    bool free = iNoneMovable, colliding = false;
    for (int corner : corners) {
      const auto state = ioPolyhedron.GetVertexAttributes()[corner].GetState();
      if (state == VertexAttribute::NotExamined) return E_FAIL;
      free |= state == VertexAttribute::Free;
      colliding |= state == VertexAttribute::Colliding;
    }
    ioPolyhedron.GetTriangleAttributes()[t].SetState(!free       ? TriangleAttribute::Movable
                                                     : colliding ? TriangleAttribute::Border
                                                                 : TriangleAttribute::NonMovable);
  }
  return S_OK;
}

// Sends the colliding corners of Border triangles back for examination, for instance against
// another collidable. Free corners and colliding ones away from the border keep their result. It
// goes by the triangle states of the last classification, and MarkVertices has to follow before
// the next one.
void Extractor::CleanMarks(QORAutoBasePolyhedron& ioPolyhedron) {
  const QORIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  for (int t = mesh.GetMaxTriangle(), corners[3]; t > 0; t--) {
    if (!mesh.IsTriangle(t) || ioPolyhedron.GetTriangleAttributes()[t].GetState() != TriangleAttribute::Border)
      continue;
    mesh.GetTriangle(t, corners);
    for (int corner : corners) {
      VertexAttribute& vertex = ioPolyhedron.GetVertexAttributes()[corner];
      if (vertex.GetState() == VertexAttribute::Colliding) vertex.SetState(VertexAttribute::NotExamined);
    }
  }
}

// ------------------------------------------------------------------ refinement

namespace {

/// The triangles of one state with their corners and neighbours, from the last one to the first. A pass adds vertices
/// and cuts nothing, so the numbers hold.
template <class Visit>
void ForEachBorderTriangle(QORAutoBasePolyhedron& ioPolyhedron, Visit iVisit) {
  const QORIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  for (int t = mesh.GetMaxTriangle(), corners[3], neighbours[3]; t > 0; t--) {
    if (!mesh.IsTriangle(t) || ioPolyhedron.GetTriangleAttributes()[t].GetState() != TriangleAttribute::Border)
      continue;
    // Side k runs from corner k to the next, and neighbours[k] lies across it, or is 0 at the rim
    // of the mesh.
    mesh.GetTriangle(t, corners, neighbours);
    iVisit(t, corners, neighbours);
  }
}

bool IsBorder(QORAutoBasePolyhedron& ioPolyhedron, int iTriangle) {
  return ioPolyhedron.GetTriangleAttributes()[iTriangle].GetState() == TriangleAttribute::Border;
}

/// Both triangles at a side learn of its new vertex. Linked: a frontier may pass from one to the other.
void AddSplit(QORAutoBaseSplitRecord& ioRecord, int iTriangle, int iNeighbour, int iFrom, int iTo, int iBetween,
              bool iLinked) {
  // Both entries are registered before any point is stored, as each point names the entry on the
  // other side.
  const int entry = ioRecord.Register(iTriangle), across = iNeighbour ? ioRecord.Register(iNeighbour) : -1;
  // The last value tells ChainFrontiers where to go: an entry to go on with, -1 where the mesh
  // ends and the frontier with it, or 0 for a side that no frontier may cross.
  ioRecord[entry].points.push_back({iFrom, iTo, iBetween, !iNeighbour ? -1 : iLinked ? across : 0});
  // The neighbour runs along the same side in the opposite direction. If the triangles have
  // entries 1 and 2 and vertex 30 divides the side from 4 to 9, entry 1 gets {4, 9, 30, 2} and
  // entry 2 gets {9, 4, 30, 1}.
  if (iNeighbour) ioRecord[across].points.push_back({iTo, iFrom, iBetween, iLinked ? entry : 0});
}

bool IsSplit(QORAutoBasePolyhedron& ioPolyhedron, const QORAutoBaseSplitRecord& iRecord, int iTriangle, int iFrom,
             int iTo) {
  // A mark of 0 means that the triangle has no entry yet. Without this test a side between two
  // Border triangles would be divided twice, once from each of them.
  const int entry = ioPolyhedron.GetTriangleAttributes()[iTriangle].GetSplitMark();
  return entry && iRecord.IsSplit(entry, iFrom, iTo);
}

}  // namespace

// Divides those sides of Border triangles that MustSplitEdge picks, whatever the states of their
// ends.
void Extractor::SplitBorderEdges(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                                 QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBasePolyhedronVertexAttributes& vertices = ioPolyhedron.GetVertexAttributes();
  ForEachBorderTriangle(ioPolyhedron, [&](int iTriangle, const int iCorners[3], const int iNeighbours[3]) {
    for (int k = 0; k < 3; k++) {
      const int from = iCorners[k], to = iCorners[(k + 1) % 3], neighbour = iNeighbours[k];
      if (IsSplit(ioPolyhedron, ioRecord, iTriangle, from, to)) continue;
      const VertexAttribute &a = vertices[from], &b = vertices[to];
      if (!MustSplitEdge(a, b, iTriangle, neighbour)) continue;
      QORAutoBaseUVWContextSet* place = nullptr;
      const bool free = ComputeEdgeSplit(a, b, iTriangle, neighbour, iCollidable, place);
      int between = 0;
      // If a place was found the new vertex goes there, and it is marked Free at once if the split
      // says so, which spares the next examination. Without a place the side is halved.
      if (place) {
        QORMathPoint point;
        place->GetUVContext(1).GetMathPoint(point);
        VertexAttribute* const made = ioPolyhedron.CreateVertexAttribute(a, b, !neighbour, place);
        if (free) made->SetState(VertexAttribute::Free);
        between = ioPolyhedron.AddVertex(point, made);
      } else {
        between = ioPolyhedron.ComputeVertexContexts(from, .5, to, .5, !neighbour, true);
      }
      // A vertex number of 0 means that none was made, and the side stays whole.
      if (between) AddSplit(ioRecord, iTriangle, neighbour, from, to, between, true);
    }
  });
}

// Divides sides of Border triangles, either all or just those between ends of different state.
// Unless iAllTriangles is set, triangles with no side longer than the refinement length are left
// alone, which is what brings repeated passes to an end.
void Extractor::SplitStateChangeEdges(QORAutoBasePolyhedron& ioPolyhedron, bool iStateChangesOnly, bool iAllTriangles,
                                      QORAutoBaseSplitRecord& ioRecord) {
  const QORIPolyMesh& mesh = *ioPolyhedron.GetMesh();
  QORAutoBasePolyhedronVertexAttributes& vertices = ioPolyhedron.GetVertexAttributes();
  ForEachBorderTriangle(ioPolyhedron, [&](int iTriangle, const int iCorners[3], const int iNeighbours[3]) {
    QORMathPoint points[3];
    for (int k = 0; k < 3; k++) mesh.GetPosition(iCorners[k], points[k]);
    const auto isLong = [&](int k) {
      return points[k].SquareDistanceTo(points[(k + 1) % 3]) > _refinement * _refinement;
    };
    // One long side is enough to let all three through, the short ones included.
    if (!iAllTriangles && !isLong(0) && !isLong(1) && !isLong(2)) return;
    for (int k = 0; k < 3; k++) {
      const int from = iCorners[k], to = iCorners[(k + 1) % 3], neighbour = iNeighbours[k];
      if (iStateChangesOnly && vertices[from].GetState() == vertices[to].GetState()) continue;
      if (IsSplit(ioPolyhedron, ioRecord, iTriangle, from, to)) continue;
      const int between = CreateFrontierVertex(ioPolyhedron, from, to, !neighbour, iStateChangesOnly);
      if (between)
        AddSplit(ioRecord, iTriangle, neighbour, from, to, between, neighbour && IsBorder(ioPolyhedron, neighbour));
    }
  });
}

// Handles a side with two colliding ends between two Border triangles. After a classification with
// movable triangles the third corner on either hand is then free, so the colliding region is as
// narrow as this side, and a division at state changes alone would leave it whole.
void Extractor::SplitCollidingEdges(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                                    QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBasePolyhedronVertexAttributes& vertices = ioPolyhedron.GetVertexAttributes();
  ForEachBorderTriangle(ioPolyhedron, [&](int iTriangle, const int iCorners[3], const int iNeighbours[3]) {
    for (int k = 0; k < 3; k++) {
      const int from = iCorners[k], to = iCorners[(k + 1) % 3], neighbour = iNeighbours[k];
      if (!neighbour || !IsBorder(ioPolyhedron, neighbour)) continue;
      const VertexAttribute &a = vertices[from], &b = vertices[to];
      if (a.GetState() != VertexAttribute::Colliding || b.GetState() != VertexAttribute::Colliding) continue;
      if (IsSplit(ioPolyhedron, ioRecord, iTriangle, from, to)) continue;
      QORAutoBaseUVWContextSet* place = nullptr;
      int between = 0;
      if (ComputeEdgeSplit(a, b, iTriangle, neighbour, iCollidable, place)) {
        QORMathPoint point;
        QORVUXCheck(place)->GetUVContext(1).GetMathPoint(point);
        between = ioPolyhedron.AddVertex(point, ioPolyhedron.CreateVertexAttribute(a, b, false, place));
      } else {
        // A place may have been set although the split was refused. No vertex attribute takes it
        // over here, so it has to be deleted.
        delete place;
        between = ioPolyhedron.ComputeVertexContexts(from, .5, to, .5, false, true);
      }
      if (between) AddSplit(ioRecord, iTriangle, neighbour, from, to, between, true);
    }
  });
}

// ------------------------------------------------------------------ passes

int Extractor::SplitAndRelease(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseSplitRecord& ioRecord) {
  // The number that comes back tells the caller whether the pass still changed anything; a
  // negative one is a failure.
  const int made = ioPolyhedron.SplitTriangles(ioRecord);
  if (made < 0) AutoFilletInternalError();
  return made;
}

int Extractor::RunFirstPass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable) {
  MarkVertices(ioPolyhedron, iCollidable, true);
  // No triangle counts as movable yet, so wholly colliding ones are refined as well.
  if (ClassifyTriangles(ioPolyhedron, true) < 0) AutoFilletInternalError();
  QORAutoBaseSplitRecord record(ioPolyhedron);
  SplitBorderEdges(ioPolyhedron, iCollidable, record);
  return SplitAndRelease(ioPolyhedron, record);
}

// Meant to be repeated: each pass examines the vertices that the one before has added. iCollectAll
// has two effects, as it also limits the division to sides whose ends differ in state.
int Extractor::RunRepeatedPass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                               bool iCollectAll, bool iAllTriangles) {
  MarkVertices(ioPolyhedron, iCollidable, iCollectAll);
  if (ClassifyTriangles(ioPolyhedron, false) < 0) AutoFilletInternalError();
  QORAutoBaseSplitRecord record(ioPolyhedron);
  SplitStateChangeEdges(ioPolyhedron, iCollectAll, iAllTriangles, record);
  return SplitAndRelease(ioPolyhedron, record);
}

// Here movable triangles are told apart, since SplitCollidingEdges looks for sides with a free
// corner on either hand.
int Extractor::RunTrianglePass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable) {
  MarkVertices(ioPolyhedron, iCollidable, true);
  if (ClassifyTriangles(ioPolyhedron, false) < 0) AutoFilletInternalError();
  QORAutoBaseSplitRecord record(ioPolyhedron);
  SplitCollidingEdges(ioPolyhedron, iCollidable, record);
  return SplitAndRelease(ioPolyhedron, record);
}

// Divides every side between a free and a colliding end, without regard to length, as a gap would
// break a frontier. The triangles are not cut afterwards: the chains follow the entries of the
// record, and these must still match the mesh.
void Extractor::BuildFrontiers(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                               QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  MarkVertices(ioPolyhedron, iCollidable, true);
  if (ClassifyTriangles(ioPolyhedron, false) < 0) AutoFilletInternalError();
  QORAutoBaseSplitRecord record(ioPolyhedron);
  SplitStateChangeEdges(ioPolyhedron, true, true, record);
  ChainFrontiers(ioPolyhedron, record, ioFrontiers);
}

// ------------------------------------------------------------------ chains

void Extractor::ChainFrontiers(QORAutoBasePolyhedron& ioPolyhedron, const QORAutoBaseSplitRecord& iRecord,
                               QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  QORAutoBasePolyhedronVertexAttributes& vertices = ioPolyhedron.GetVertexAttributes();
  const int entries = int(iRecord.GetEntries().size());
  // Entries count from 1, as 0 and -1 have a meaning of their own in the points.
  std::vector<bool> visited(size_t(entries) + 1);

  // A frontier enters a triangle across one side and leaves it across another. The free vertex lies on the same hand
  // all along: that tells the two sides apart. Triangles face out of the matter; seen from there, what collides lies on
  // the left.
  const auto exitOf = [&](int iEntry, bool iBackwards) -> const QORAutoBaseSplitRecord::SplitPoint* {
    const auto& points = iRecord[iEntry].points;
    for (auto point = points.rbegin(); point != points.rend(); ++point) {
      const auto from = vertices[point->from].GetState(), to = vertices[point->to].GetState();
      // In a triangle with free corner F and colliding C and D the sides F-C and D-F change state.
      // Forwards the exit is F-C, which starts at the free corner, and backwards it is D-F. The
      // neighbour across F-C sees that side as C-F, its way back, and so leaves by its other side.
      if (point->neighbour && from != to && (iBackwards ? to : from) == VertexAttribute::Free) return &*point;
    }
    return nullptr;
  };

  // Each unvisited entry starts a frontier. It is followed forwards, and then backwards from the
  // same entry unless the first way came round to the start.
  for (int start = entries; start > 0; start--) {
    if (visited[size_t(start)]) continue;
    QORAutoBasePolyLineSupport* support = nullptr;
    QORListPtrQORAutoBaseFrontierNode ways[2];
    bool closed = false;
    for (int way = 0; way < 2 && !closed; way++) {
      int current = start, previous = 0;
      // The way forwards has marked the start, and the way backwards has to enter it once more.
      visited[size_t(start)] = false;
      while (current > 0 && !visited[size_t(current)]) {
        visited[size_t(current)] = true;
        const auto* const exit = exitOf(current, way == 1);
        if (!exit) {
          // Needed for a start without an exit: current would still equal start, and the frontier
          // would pass for a closed one.
          current = 0;
          break;
        }
        // Going straight back to the triangle just left would mean that the two sides do not agree
        // on direction.
        if (exit->neighbour == previous && previous > 0) AutoFilletInternalError();
        const VertexAttribute &a = vertices[exit->from], &b = vertices[exit->to];
        VertexAttribute& between = vertices[exit->between];
        // Made once, from the first side crossed, and then shared by all nodes of the frontier in
        // both ways.
        if (!support) support = CreateFrontierData(a, b, between);
        ways[way].Append(QORVUXCheck(CreateFrontierNode(support, a, b, between)));
        // At the rim the neighbour is -1, which ends the loop after the node on the rim has been
        // added.
        previous = std::exchange(current, exit->neighbour);
      }
      closed = current == start;
    }
    QORListPtrQORAutoBaseFrontierNode nodes;
    // The way backwards is turned round and put first. Nodes 1, 2 forwards and 3, 4 backwards
    // become 4, 3, 1, 2, a single run from end to end. The start adds no node twice, since its two
    // exits are different sides.
    for (int i = ways[1].Size(); i > 0; i--) nodes.Append(ways[1][i]);
    nodes.Append(ways[0]);
    // Entries without a usable exit, such as triangles divided only for the sake of a neighbour,
    // give no nodes and no frontier. The new frontier takes over the nodes.
    if (nodes.Size()) ioFrontiers.Append(new QORAutoBaseFrontier(closed, support, nodes));
  }
}
