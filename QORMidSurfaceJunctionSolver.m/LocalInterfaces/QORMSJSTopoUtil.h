#pragma once
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Text.h"
#include "Maths/PointVector.h"
#include "Persistence/PersistentCell.h"
#include "QORMSJSStatus.h"
#include "QORMidSurfaceJunctionInput.h"
#include "QORkyvMSJSContext.h"

/// Questions on the bodies of a run. Codes: 0 done, 1 nothing found, negative failed.
class QORMSJSTopoUtil {
 public:
  static QORString GetStatusText(QORMSJSStatus iStatus);  // empty for others than those of elements

  // What a run makes on its way goes again, unless the pilot shows it.
  static void PutDebugName(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const char* iName, int iFirst,
                           int iSecond = -1);
  static void RemoveIntermediateBodies(QORkyvMSJSContext* iContext, const std::vector<QORPersistentBody*>& iBodies);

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
  /// A body with one vertex at a place of a curve.
  static QORPersistentBody* CreateVertexOnCurve(QORkyvMSJSContext* iContext, QORCurve* iCurve, double iPlace);
  static double ComputeVerticesDistance(QORVertex* iOne, QORVertex* iOther);
  static QORMathPoint GetMiddle(QOREdge* iEdge);
  /// The place on an edge that is nearest to a point, as a parameter of its curve.
  static double FindNearestPlace(const QORkyvMSJSContext* iContext, QOREdge* iEdge, const QORMathPoint& iPoint);
  /// An input with a surface between two borders that lie in as many stretches, side by side: one for each pair of
  /// these. 1: it stays as it is.
  static long SplitJunctionInputByEdgeGroups(QORkyvMSJSContext* iContext, const QORMidSurfaceJunctionInput& iInput,
                                             QORBody* iBody,
                                             std::vector<std::unique_ptr<QORMidSurfaceJunctionInput>>& ioParts);
  static bool HoldAny(const QORListPtrQOREdge& iEdges, const QORListPtrQOREdge& iSome);
  /// Whether the edges run round some holes and end nowhere.
  static bool IsClosedWire(const QORListPtrQOREdge& iEdges);
};
