#include "Lines/SuperEdge.h"

#include <unordered_set>

#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "Lines/PolyPointData.h"

QORAutoFilletSuperEdge::QORAutoFilletSuperEdge(const QORAutoBasePolyLineExtractCouple& iCouple) {
  std::unordered_set<const QOREdge*> known;
  for (const int side : {1, -1}) {
    QORListPtrQORAutoBasePolyPoint points;
    iCouple.GetExtract(side)->GetPolyPoints(points);
    for (const QORAutoBasePolyPoint* point : points) {
      const FilletContact& contact = QORAutoFilletPolyPointData::Of(point).GetContact();
      if (contact.radius > 0 && contact.convexity && known.insert(contact.edge).second)
        _pieces.push_back({contact.edge, contact.radius, contact.convexity});
    }
  }
}
