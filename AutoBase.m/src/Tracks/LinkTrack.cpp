#include "AutoBase/LinkTrack.h"

#include "AutoBase/Levels.h"
#include "AutoBase/Zone.h"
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
  if (iSetBack) _partner = partner;
  LetWaitFor(partner, this);
  return partner;
}
QORAutoBaseZone* Link::GetOtherZone(const QORAutoBaseZone* iZone) const {
  if (!_partner || !iZone) return nullptr;
  return iZone == GetZone() ? _partner->GetZone() : iZone == _partner->GetZone() ? GetZone() : nullptr;
}
void Link::CreateConstructor() {
  QORAutoBaseTrack::CreateConstructor();
  if (_partner) LetWaitFor(_partner, this);
}

bool Link::IsToSew(QORAutoBasePolyLineSupport*& oSupport) {
  oSupport = nullptr;
  const QORAutoBaseZone* const beyond = _partner ? _partner->GetZone() : nullptr;
  return (GetZone() && GetZone()->IsSewn()) || (beyond && beyond->IsSewn());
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
  if (QORVertex* const vertex = shown(oVertices[1]); vertex && vertex == shown(oVertices[2])) oVertices.RemoveAll();
}

// ------------------------------------------------------------------ its cap

void Link::SetEndParameters(QORPersistentShell* iSupport, double iSide, double iLength) {
  Link* const main = MainLinkTrack();
  if (!main) return;
  if (!main->_capDecided) {
    const QORAutoBaseGeoTrack* const geometry = main->GetGeoTrack();
    main->_capWanted = !GetOracle()->IsOracleSwitchActivated() || (geometry && geometry->GetTrackPieces().Size() == 1);
    main->_capDecided = true;
  }
  main->_capSupport = iSupport, main->_capSide = iSide, main->_capLength = iLength;
}
bool Link::HasCapSurface() {
  const Link* const main = MainLinkTrack();
  return main && (main->_capWanted || main->_cap);
}

QORPersistentShell* Link::GetCapSurface(QORPersistentBody* ioConstructionBody, QORPersistentCellsJournal* ioJournal,
                                        bool& oFailed, QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                        QORPersistentBody* iVolume) {
  Link* const main = MainLinkTrack();
  if (!main) return nullptr;
  if (!main->_cap && main->_capWanted) {
    QORListPtrQORPersistentCell cells;
    main->_cap = main->NewCapSurface(ioConstructionBody, ioJournal, oFailed, cells, iNewerKind, iVolume);
    main->_capCells.Append(cells);
  }
  oCells = main->_capCells;
  return main->_cap;
}
