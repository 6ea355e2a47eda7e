/*
 * Keeps the ribbon ends that meet at a vertex and tells what kind of corner they form.
 * AddRibbonEnd collects them, and many answers come from counting them by convexity. Opposite and
 * neighbouring ribbons need the order round the vertex, which SortRibbonsAround works out once on
 * first demand, so all ends have to be entered before that.
 */
#include <algorithm>
#include <cmath>
#include <memory>

#include "Geometry/Factory.h"
#include "Operators/Fillet.h"
#include "QORFOPRibbon.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

void QORFOPVertex::AddRibbonEnd(QORFOPRibbon* iRibbon, int iEnd) {
  QOREdge* const edge = iRibbon->GetEndEdge(iEnd);
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(edge, _body, faces);
  // Stays 0 if the edge has not just two faces or the vertex is not found on it; IsEndOfType then
  // takes the end for a smooth one.
  double angle = 0;
  QORCrvParam place;
  if (faces.Size() == 2 && _vertex->GetParamOnEdge(edge, place) >= 0)
    angle = std::fabs(edge->GetAngle(place, QORTopData(), faces[1], faces[2]));
  _entries.push_back({iRibbon, iEnd, angle});
}

// Counts ends, not ribbons: one that is closed at this vertex counts as two and is appended twice.
int QORFOPVertex::GetRibbons(QORListPtrQORFOPRibbon* ioRibbons) const {
  if (ioRibbons)
    for (const Entry& entry : _entries) ioRibbons->Append(entry.ribbon);
  return int(_entries.size());
}

// For a closed ribbon this is the end entered first. The pointer holds until the next
// AddRibbonEnd, which may move the entries.
const QORFOPVertex::Entry* QORFOPVertex::Find(const QORFOPRibbon* iRibbon) const {
  for (const Entry& entry : _entries)
    if (entry.ribbon == iRibbon) return &entry;
  return nullptr;
}

int QORFOPVertex::Count(short iConvexity) const {
  return int(std::count_if(_entries.begin(), _entries.end(),
                           [&](const Entry& entry) { return entry.ribbon->GetConvexity() == iConvexity; }));
}

double QORFOPVertex::GetFaceAngle(const QORFOPRibbon* iRibbon) const { return QORVUXCheck(Find(iRibbon))->faceAngle; }

bool QORFOPVertex::IsFreeEnd(const QORFOPRibbon* iRibbon) const {
  return _isOnBorder && _entries.size() == 1 && Find(iRibbon);
}

// Of four ends, 3 convex and 1 concave are complex, while 2 and 2 or 4 of one kind are not.
bool QORFOPVertex::IsComplex() const {
  const int convex = Count(1), concave = Count(-1);
  return _entries.size() > 4 || (_entries.size() == 4 && convex && concave && convex != concave);
}

bool QORFOPVertex::IsSuitcaseCorner() const { return _entries.size() == 3 && (Count(1) == 3 || Count(-1) == 3); }

// True for the one that stands alone with its convexity, such as a convex ribbon between two
// concave ones.
bool QORFOPVertex::IsPrereq(const QORFOPRibbon* iRibbon) const {
  return _entries.size() >= 3 && Find(iRibbon) && Count(iRibbon->GetConvexity()) == 1;
}

QORFOPRibbon* QORFOPVertex::GetMeetingRibbon(const QORFOPRibbon* iRibbon) const {
  if (_entries.size() != 2 || !Find(iRibbon)) return nullptr;
  // The comparison serves as index: 1 if the first entry is the own one, else 0. A closed ribbon
  // finds itself here and is turned down by the next line, its convexity being the same.
  QORFOPRibbon* const other = _entries[_entries[0].ribbon == iRibbon].ribbon;
  return other->GetConvexity() != iRibbon->GetConvexity() ? other : nullptr;
}

// ------------------------------------------------------------------ round the vertex

void QORFOPVertex::SortRibbonsAround() {
  if (std::exchange(_isSorted, true)) return;
  const std::unique_ptr<QORCellIterator> around(_vertex->CreateNeighbourIterator(_body));
  // Positions start at 1, as 0 marks an end that was not met. Edges without a ribbon take no
  // number.
  int position = 0;
  while (QORCell* cell = around->Next())
    for (Entry& entry : _entries)  // an edge that is closed here comes by twice, once for each of its ends
      if (!entry.position && entry.ribbon->GetEndEdge(entry.end) == cell) {
        entry.position = ++position;
        break;
      }
}

// Wraps round at both ends: of four, position 5 becomes (4 + 4) % 4 + 1 = 1 and position 0 becomes
// 4. Needs at least one entry, or the remainder would divide by zero.
QORFOPRibbon* QORFOPVertex::At(int iPosition) const {
  const int count = int(_entries.size()), wanted = (iPosition - 1 + count) % count + 1;
  for (const Entry& entry : _entries)
    if (entry.position == wanted) return entry.ribbon;
  return nullptr;
}

QORFOPRibbon* QORFOPVertex::GetOppositeRibbon(const QORFOPRibbon* iRibbon) {
  const int convex = Count(1);
  const Entry* const own = Find(iRibbon);
  // An odd number of convex ribbons among four, 1 or 3, cannot be paired off across the vertex.
  if (!own || _entries.size() != 4 || convex % 2) return nullptr;
  SortRibbonsAround();
  return own->position ? At(own->position + 2) : nullptr;
}

bool QORFOPVertex::CheckSixRibbons(const QORFOPRibbon* iRibbon) {
  const Entry* const own = Find(iRibbon);
  if (!own || _entries.size() != 6) return false;
  SortRibbonsAround();
  if (!own->position) return false;
  // Both neighbours must be of another convexity and no shorter than this ribbon; equal length
  // passes.
  for (int step : {-1, 1}) {
    const QORFOPRibbon* const neighbour = At(own->position + step);
    if (!neighbour || neighbour->GetConvexity() == iRibbon->GetConvexity() ||
        neighbour->GetLength() < iRibbon->GetLength())
      return false;
  }
  return true;
}

bool QORFOPVertex::CheckFourRibbons(double iRadius, QORSoftwareConfiguration* iConfiguration) const {
  if (_entries.size() != 4 || Count(1) != 2 || Count(-1) != 2) return false;
  double angles[2];
  for (int pair : {0, 1}) {
    std::vector<QOREdge*> edges;
    // Pair 0 takes the convex ends and pair 1 the others; the counts above make sure of two edges
    // in each.
    for (const Entry& entry : _entries)
      if ((entry.ribbon->GetConvexity() == 1) == (pair == 0)) edges.push_back(entry.ribbon->GetEndEdge(entry.end));
    short code = 0;
    _vertex->GetContinuity(edges[0], edges[1], code, QORSmoothAngle, &angles[pair]);
    if (code == 2) return false;
  }
  const double small = 3 * _body->GetFactory()->GetTolerance()->GetAngle();
  // One pair may be nearly straight, but not both.
  if (angles[0] < small && angles[1] < small) return false;
  QORMathPoint place;
  _vertex->GetMathPoint(place);
  const std::unique_ptr<QORConstantFilletTool> ball(QORPGMCreateConstantFilletTool(iConfiguration, iRadius));
  // Last and most costly: a section with this radius has to succeed at each of the four edges.
  for (const Entry& entry : _entries) {
    const std::unique_ptr<QORTopRibbonHomotopy> section(
        QORPGMTopCreateRibbonHomotopy(_body->GetFactory(), QORTopData(iConfiguration), _body,
                                      entry.ribbon->GetEndEdge(entry.end), place, ball.get()));
    if (!section) return false;
    section->Run();
    if (!section->GetNumberOfResults()) return false;
  }
  return true;
}
