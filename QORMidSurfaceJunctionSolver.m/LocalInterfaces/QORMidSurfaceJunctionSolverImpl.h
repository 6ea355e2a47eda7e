#pragma once
#include <memory>
#include <vector>

#include "Persistence/PersistentOperator.h"
#include "QORMSJSTopoUtil.h"
#include "QORMidSurfaceJunctionInput.h"
#include "QORkyvMSJSConnectedManifold.h"

class QORRecordFields;

/// A run: the inputs become elements that know what meets what, and each group of skins that junctions hold together is
/// joined at once.
class QORMidSurfaceJunctionSolverImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORMidSurfaceJunctionSolverImpl);

 public:
  QORMidSurfaceJunctionSolverImpl(QORGeoFactory* iFactory, QORBody* iMidSurface,
                                  QORSoftwareConfiguration* iConfiguration);
  ~QORMidSurfaceJunctionSolverImpl() override;
  int RunPersistentOperator() override;

  void AppendJunction(const QORMidSurfaceJunctionInput& iJunction) { _AppendedJunctions.push_back(iJunction); }
  void SetSimplifyMode(unsigned char iOn);

  QORMSJSStatus GetStatus();
  double GetSuccessRate();
  void GetSuccessRateByDomains(QORKYVHashMap<QORDomain, QORMSJSSuccessRate>& ioRates);
  const QORListPtrQOREdge& GetJunctionEdges() const { return _JunctionEdges; }
  const QORListPtrQOREdge& GetLateralJunctionEdges() const { return _LateralJunctionEdges; }

  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

 private:
  using Inputs = std::vector<std::unique_ptr<QORMidSurfaceJunctionInput>>;
  using Skin = QORkyvMSJSConnectedMinimalSkin;
  struct Output;

  // The steps of a run, in their order.
  void ForgetLastRun();
  void MergeJunctionInputs();
  void SplitJunctionInputs();
  void BuildElementGraph();
  void RetypeJunctionConnections();
  void BuildBlendConnectionsSets();
  void BuildManifolds();
  void BuildMultiJunctions();
  void BuildConnectionsAtExtremities();
  long AssembleResult();
  void ComputeJunctionEdges();
  void WarnOfWhatStaysOpen();

  void MergeHalfJunctions();
  using Place = QORMSJSTopoUtil::CellsInPBody;  // of a connection: one of the skins on which its cells lie
  std::vector<Place> FindPlaces(const QORMidSurfaceJunctionInput& iInput, int iConnection);
  QORkyvMSJSConnection* CreateConnection(const QORMidSurfaceJunctionInput& iInput, int iConnection, const Place& iPlace,
                                         bool iIsOfItsKind, QORkyvMSJSJunction*& ioJunction);
  Skin* GetMinimalSkin(QORPersistentBody* iSkin);
  Output GetOutput();

  std::unique_ptr<QORkyvMSJSContext> _Context;
  std::vector<QORMidSurfaceJunctionInput> _AppendedJunctions;
  Inputs _Junctions;  // those that are left when equal ones are one
  unsigned char _SimplifyMode = 1;
  static constexpr short kNewest = 7;
  short _Version = kNewest;  // of the record that it comes from
  QORListPtrQORPersistentBody _InputSkins, _UntouchedSkins;
  QORMSJSSet<Skin> _MinimalSkins;
  std::vector<std::pair<Skin*, Skin*>> _ContactSkins;  // that touch each other already
  QORMSJSSet<QORkyvMSJSJunction> _JunctionElts;
  QORMSJSSet<QORkyvMSJSBlendConnectionsSet> _BlendConnectionsSets;
  QORMSJSSet<QORkyvMSJSConnectedManifold> _Manifolds;
  QORMSJSSet<QORkyvMSJSMultiJunction> _MultiJunctions;
  QORkyvMSJSAlgoElt::Elements _ResultElements;
  QORMSJSStatus _Status = QORMSJSNotRun;
  QORListPtrQOREdge _JunctionEdges, _LateralJunctionEdges;
};
