#pragma once
// The surface in the middle of a thin solid's walls, ready for a shell mesh.
//
//   std::unique_ptr<QORAutoMidSurfaceOpe> middle(QORCreateAutoMidSurfaceOperator(factory, data, solid));
//   middle->SetAutoMaxThickness(1);
//   middle->Run();
//   use(middle->GetResult());                       // each face has a QORMidSurfaceAttr with its thickness
//   if (middle->GetStatus() != 0) …                 // GetWarning() names the walls that are missing
#include "AutoMidSurface/MacroJunction.h"
#include "Persistence/PersistentOperator.h"
#include "QORAutoMidSurfaceRunCounts.h"
#include "Topology/RecordFields.h"

class QORAutoMidSurfaceOpeImpl;

class QORExport QORAutoMidSurfaceOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceOpe);
  QORDeclareRecord();

 public:
  QORAutoMidSurfaceOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORAutoMidSurfaceOpeImpl* iImplementation);

  // Settings. What is thicker than the maximum is no wall; without one all that looks like a wall is.
  long SetMaxThickness(double iThickness);
  long SetAutoMaxThickness(short iOn);  // measured by the run
  /// 1: where only the thickness of a wall changes, the middle has an edge instead of a step.
  long SetFlatShapeMode(short iMode);
  long SetExpectedAMSRunCounts(double iSuccessRate, int iNbAttributes, int iNbTrickyEdges, int iNbTrickyBoundaries,
                               const QORAutoMidSurfaceRunCounts& iCounts);  // for dumps

  // After the run.
  double GetMaxThickness() const;  // given, or measured and rounded up to whole mm; -1: none
  /// 0 whole, 4 in part, 1 before a run, 2 failed, 8 interrupted.
  int GetStatus() const;
  long GetTrickyEdges(QORListPtrQOREdge& oEdges) const;  // that stay open inside the part; 1: none, nothing changed
  int GetNbAttributes();
  double GetComputedSuccessRate(short* oIsBackupResult = 0);  // 0 to 1
  void GetAMSRunCounts(double& oSuccessRate, QORAutoMidSurfaceRunCounts& oCounts);

  // How the walls of the part meet, found when first asked for. Types are those of QORAutoMidSurfaceGraph; 0: all of
  // them.
  //
  //   for (auto* corner : middle->GetPatterns(QORAutoMidSurfaceGraph::LJunction))
  //   corner->GetConnectionEdgesToFollow(edges);
  QORAutoMidSurfaceGraph* GetGraph() const;
  QORListPtrQORAutoMidSurfaceJunctionSet GetJunctionSets() const;
  QORListPtrQORAutoMidSurfaceMicroJunction GetPatterns(int iType) const;
  QORListPtrQORAutoMidSurfaceMacroJunction GetMacroPatterns(int iType) const;

  // Accepted, without effect.
  long SetOffsetMode(unsigned char iMode);      // the middle always ends at the rims
  long SetComputeNonManifoldResult(short iOn);  // it is always one body where walls meet

 private:
  QORAutoMidSurfaceOpeImpl* _implementation;
};

/// Null when an argument is missing.
QORExport QORAutoMidSurfaceOpe* QORCreateAutoMidSurfaceOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iSolid);
