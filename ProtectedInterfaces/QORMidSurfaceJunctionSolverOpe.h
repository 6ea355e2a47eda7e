#pragma once
#include "Base/MessageTable.h"
#include "Persistence/PersistentOperator.h"
#include "QORMSJSStatus.h"
#include "QORMidSurfaceJunctionInput.h"
#include "Topology/RecordFields.h"

class QORMidSurfaceJunctionSolverImpl;

inline const QORMessageKey QORMSJSBordersNotJoined("TopOpInMidSurfaceJunctionNotJoined",
                                                   "These borders do not meet the others of their junction.");
inline const QORMessageKey QORMSJSGapStaysOpen("TopOpInMidSurfaceJunctionGap",
                                               "The surfaces between these borders leave a gap where they end.");

/// Joins the skins of a mid-surface where walls meet. Each domain of the body is a skin; each input names the borders
/// that meet at one place, and how.
///
///   QORMidSurfaceJunctionInput corner;
///   corner.AddConnection(endOfOneWall, 3., QORMSJSExtrapol, 1);    // farther than needed is right
///   corner.AddConnection(endOfTheOther, 3., QORMSJSExtrapol, 1);
///   std::unique_ptr<QORMidSurfaceJunctionSolverOpe> solver(
///       QORCreateMidSurfaceJunctionSolverOperator(factory, &data, skins));
///   solver->AppendJunction(corner);
///   solver->Run();
///
/// Borders that cannot be joined stay as they are: GetStatus tells, and warnings name them.
class QORExport QORMidSurfaceJunctionSolverOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORMidSurfaceJunctionSolverOpe);
  QORDeclareRecord();

 public:
  QORMidSurfaceJunctionSolverOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                 QORMidSurfaceJunctionSolverImpl* iImplementation);
  void AppendJunction(const QORMidSurfaceJunctionInput& iJunction);  // copied
  void AppendJunctions(const QORListPtrQORMidSurfaceJunctionInput& iJunctions);
  void SetSimplifyMode(unsigned char iOn);  // preset: faces and edges that go on into each other become one
  void SetVUXMode(short iMode);

  // After the run.
  QORMSJSStatus GetStatus();
  double GetSuccessRate();  // 0 to 1; −1 when nothing was to be joined
  /// For each skin of the body that was to be joined. The records are the caller's.
  void GetSuccessRateByDomains(QORKYVHashMap<QORDomain, QORMSJSSuccessRate>& ioRates);
  /// Edges of the result at which skins meet.
  void GetJunctionEdges(QORListPtrQOREdge& ioEdges);
  /// Free edges of the surfaces that lead from border to border.
  void GetLateralJunctionEdges(QORListPtrQOREdge& ioEdges);

  static const QORString* GetDefaultOperatorId();
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

 private:
  QORMidSurfaceJunctionSolverImpl* _Impl;
};

/// Null without factory, data or body.
QORExport QORMidSurfaceJunctionSolverOpe* QORCreateMidSurfaceJunctionSolverOperator(QORGeoFactory* iFactory,
                                                                                    const QORTopData* iData,
                                                                                    QORBody* iMidSurface);
