/*
 * Extends a skin across chosen edges by a given distance and stores a new persistent skin that
 * inherits the names of the old one. Run finds the edges in the skin, extrapolates, freezes the
 * result and then follows the journal for edges and faces. It returns E_FAIL, without setting
 * _result, if the operator fails or the result is not a single domain.
 */
#include "AutoBase/SkinExtension.h"

#include "AutoBase/Debug.h"
#include "Geometry/Factory.h"
#include "Operators/SkinExtrapolation.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseG2SkinExtrapol, QOROracleObject);

long QORAutoBaseG2SkinExtrapol::Run() {
  GetOracle()->CheckForInterruption();
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORBody* const skin = QORVUXCheck(_skin)->GetBody(context);
  QORListPtrQOREdge edges;
  for (QORPersistentEdge* edge : _edges) QORVUXCheck(edge)->GetEdgeRepresentationInContainer(context, _skin, edges);

  QORBody* larger = nullptr;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORSkinExtrapol");
    QORSkinExtrapolThickPlus extrapolation(skin, QORTopData(configuration, journal));
    extrapolation.Append(edges, _distance);
    extrapolation.SetExtremitiesMode(1);
    extrapolation.Run();
    QORListPtrQORFace reversed;
    extrapolation.GetReverseMatterOutputFaces(reversed);
    if (reversed.Size()) Trace("#t : LocalReverseMatterFaces.Size() != 0");
    larger = extrapolation.GetResult();
  });
  if (error || !larger) return E_FAIL;
  if (larger->GetNbDomains() != 1) {
    // The operator may hand back the input skin itself, which still belongs to _skin and must not
    // be removed.
    if (larger != skin) factory->Remove(larger);
    return E_FAIL;
  }

  _result = QORVUXCheck(_skin->GetPersistentCellFactory()->CreatePersistentSkin(context, FreezeQORBody(larger)));
  for (short dimension : {1, 2}) {
    QORListPtrQORPersistentCell cells;
    // A fresh spy for each dimension keeps the rules apart: the one on parents applies to edges,
    // the one on UV boxes to faces.
    QORTopJournalSpy spy(configuration);
    if (dimension == 1)
      spy.SetIgnoreObjectsWithMoreThanOneParent(1);
    else
      spy.SetParentFaceUVBoxShouldBeContainedInsideChildFaceUVBox(1);
    _skin->GetAllCells(cells, dimension);
    _skin->CreateCellsListRepresentationFromJournal(context, cells, _result, journal, &spy);
  }
  return S_OK;
}
