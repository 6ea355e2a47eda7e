#pragma once
#include <vector>

#include "Base/CellLists.h"
#include "Base/Text.h"
#include "Persistence/PersistentCell.h"
#include "QORMSJSStatus.h"
#include "QORkyvMSJSContext.h"

/// Questions on the bodies of a run. Codes: 0 done, 1 nothing found, negative failed.
class QORMSJSTopoUtil {
 public:
  static QORString GetStatusText(QORMSJSStatus iStatus);  // empty for others than those of elements

  // What a run makes on its way goes again, unless the pilot shows it.
  static void PutDebugName(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const char* iName, int iFirst,
                           int iSecond = -1);
  static void RemoveIntermediateBody(QORkyvMSJSContext* iContext, QORPersistentBody*& ioBody);

  /// One body of all their surfaces; cells stay shared.
  static long AssembleDomainsInOnePBody(QORkyvMSJSContext* iContext, const QORListPtrQORPersistentBody& iBodies,
                                        QORPersistentBody*& oBody);
  struct CellsInPBody {
    QORPersistentBody* body;
    QORListPtrQORPersistentEdge edges;
    QORListPtrQORPersistentFace faces;
  };
  /// The bodies that show any of these names, and which.
  static std::vector<CellsInPBody> RetrievePBodiesContainingCells(const QORListPtrQORPersistentBody& iBodies,
                                                                  const QORListPtrQORPersistentEdge& iEdges,
                                                                  const QORListPtrQORPersistentFace& iFaces);
  /// Whether the edges run round some holes and end nowhere.
  static bool AreClosed(const QORListPtrQOREdge& iEdges);
};
