/*
 * Grows a skin by a distance beyond chosen border edges and keeps the outcome as a new persistent
 * skin. Run gathers the edges as they stand in the skin, lets the operator grow it while a journal
 * records the changes, and freezes the grown body. The journal is then read twice, for edges and
 * for faces, to tie the old skin's persistent cells to the new one.
 */
#include "AutoBase/SkinExtrapol.h"

#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "Geometry/Factory.h"
#include "Operators/SkinExtrapolation.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/JournalTools.h"

QORVUXImplementMetaClass(QORAutoBaseG2SkinExtrapol, QOROracleObject);

long QORAutoBaseG2SkinExtrapol::Run() {
  GetOracle()->CheckForInterruption();
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORListPtrQOREdge borders;
  for (QORPersistentEdge* edge : _edges)
    QORVUXCheck(edge)->GetEdgeRepresentationInContainer(context, QORVUXCheck(_skin), borders);
  QORBody* grown = nullptr;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORSkinExtrapol");
    QORSkinExtrapolThickPlus growth(QORVUXCheck(_skin->GetBody(context)), QORTopData(configuration, journal));
    growth.Append(borders, _distance);
    growth.SetExtremitiesMode(1);
    growth.Run();
    // Set last, so a throw on the way leaves it null and the method returns E_FAIL.
    grown = growth.GetResult();
  });
  if (error && error->GetShortMessage()) Trace((std::string("#t : ") + error->GetShortMessage()).c_str());
  if (!grown) return E_FAIL;
  // A grown body in several pieces is refused, and taken out of the factory first because nothing
  // would hold it afterwards.
  if (grown->GetNbDomains() != 1) return context->GetFactory()->Remove(grown), E_FAIL;

  _result = QORVUXCheck(_skin->GetPersistentCellFactory()->CreatePersistentSkin(context, FreezeQORBody(grown)));
  // An edge that two borders have run into is neither of them; nor is a face that lies beyond the one it comes from.
  QORTopJournalSpy ofEdges(configuration), ofFaces(configuration);
  ofEdges.SetIgnoreObjectsWithMoreThanOneParent(1);
  ofFaces.SetParentFaceUVBoxShouldBeContainedInsideChildFaceUVBox(1);
  for (const int dimension : {1, 2}) {
    QORListPtrQORPersistentCell cells;
    _skin->GetAllCells(cells, dimension);
    _skin->CreateCellsListRepresentationFromJournal(context, cells, _result, journal,
                                                    dimension == 1 ? &ofEdges : &ofFaces);
  }
  return S_OK;
}
