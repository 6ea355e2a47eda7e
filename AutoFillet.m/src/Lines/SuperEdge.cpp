/*
 * Reads back, from the contacts kept in the points of two lines, which edges the ball has rolled
 * along and the vertex it was heading for at either end. Both answers are worked out once, in the
 * constructor, and the getters just return them.
 */
#include "Lines/SuperEdge.h"

#include <unordered_set>

#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "Lines/PolyPointData.h"
#include "Topology/Objects.h"

/// The end of its edge towards which the ball has rolled: at a sharp corner it may have stopped far before it.
static QORVertex* FindVertexBehind(const QORAutoBasePolyPoint* iLast, int iEnd) {
  const FilletContact& contact = QORAutoFilletPolyPointData::Of(iLast).GetContact();
  const QORAutoBasePolyPoint* const point = iLast->GetNeighbour(-iEnd);
  const FilletContact* const before =
      point && point->HasData() ? &QORAutoFilletPolyPointData::Of(point).GetContact() : nullptr;
  QORVertex *const start = contact.edge->GetStartVertex(), *const end = contact.edge->GetEndVertex();
  QORMathPoint from, to;
  start->GetMathPoint(from), end->GetMathPoint(to);
  // The direction of rolling decides, not nearness: on an edge from 0 to 10, contacts at 7 and
  // then 6 give the start, though the end is nearer. Coinciding contacts show no direction.
  if (before && before->edge == contact.edge && before->onEdge.DistanceTo(contact.onEdge) > 0)
    return from.DistanceTo(contact.onEdge) < from.DistanceTo(before->onEdge) ? start : end;
  return from.DistanceTo(contact.onEdge) < to.DistanceTo(contact.onEdge) ? start : end;
}

QORAutoFilletSuperEdge::QORAutoFilletSuperEdge(const QORAutoBasePolyLineExtractCouple& iCouple) {
  ComputePropagation(iCouple);
  for (const int end : {-1, 1}) _ends[end > 0] = FindVertexBehind(iCouple.GetExtremity(1, end), end);
}

void QORAutoFilletSuperEdge::ComputePropagation(const QORAutoBasePolyLineExtractCouple& iCouple) {
  std::unordered_set<const QOREdge*> known;
  for (const int side : {1, -1}) {
    QORListPtrQORAutoBasePolyPoint points;
    iCouple.GetExtract(side)->GetPolyPoints(points);
    for (const QORAutoBasePolyPoint* point : points) {
      const FilletContact& contact = QORAutoFilletPolyPointData::Of(point).GetContact();
      // Contacts with zero radius or convexity add nothing. An edge met again, even on the other
      // side, keeps the radius and convexity of its first accepted contact.
      if (contact.radius > 0 && contact.convexity && known.insert(contact.edge).second)
        _propagation.push_back({contact.edge, contact.radius, contact.convexity});
    }
  }
}
