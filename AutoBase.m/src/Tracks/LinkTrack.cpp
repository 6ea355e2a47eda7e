/*
 * Pairs the link tracks of two zones that meet, so that the geometry built for one serves both.
 * The partner gets a constructor that waits for the main track, and this wait is renewed when the
 * main track's constructor is made again. Through the pair a zone finds the zone across, and a
 * link without a partner can name the vertices of a free end.
 */
#include "AutoBase/LinkTrack.h"

#include "AutoBase/Levels.h"
#include "Persistence/PersistentBody.h"

QORVUXImplementMetaClass(QORAutoBaseLinkTrack, QORAutoBaseTrack);

using Link = QORAutoBaseLinkTrack;

// ------------------------------------------------------------------ its partner

/// Its geometry is that of the other one: it is there as soon as that one is built.
static void LetWaitFor(Link* ioPartner, Link* iMain) {
  QORListPtrQORAutoBaseBuildableObject first;
  first.Append(iMain);
  ioPartner->UseWaitConstructor(first);
}

Link* Link::CreatePartner(bool iSetBack) {
  auto* const partner = new Link(GetOracle());
  partner->_partner = this, partner->_secondary = true;
  // Without this the first track does not know its partner, and its later CreateConstructor leaves
  // the partner's wait alone.
  if (iSetBack) _partner = partner;
  LetWaitFor(partner, this);
  return partner;
}
// A zone on neither side gives null, as does a missing partner.
QORAutoBaseZone* Link::GetOtherZone(const QORAutoBaseZone* iZone) const {
  if (!_partner || !iZone) return nullptr;
  return iZone == GetZone() ? _partner->GetZone() : iZone == _partner->GetZone() ? GetZone() : nullptr;
}
void Link::CreateConstructor() {
  QORAutoBaseTrack::CreateConstructor();
  if (_partner) LetWaitFor(_partner, this);
}

void Link::GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices) {
  if (!_freeEnd || _partner) return;
  oVertices.RemoveAll();
  for (const int side : {-1, 1})
    if (const QORAutoBaseGeoVertex* const vertex = GetGeoVertex(side); vertex && vertex->GetPersistentVertex())
      oVertices.Append(vertex->GetPersistentVertex());
  if (oVertices.Size() < 2 || !QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle())) return;
  // A ribbon that runs out in a point has no end.
  const auto shown = [&](QORPersistentVertex* iName) {
    QORPersistentBody* const home = iName->GetDefaultContainer();
    return home ? iName->GetVertexRepresentation(GetOracle()->GetThreadContext(), home) : nullptr;
  };
  // One vertex shown for both names means an end of no length. A name that is not shown proves
  // nothing, and the list stays.
  if (QORVertex* const vertex = shown(oVertices[1]); vertex && vertex == shown(oVertices[2])) oVertices.RemoveAll();
}
