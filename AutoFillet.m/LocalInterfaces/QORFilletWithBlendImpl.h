#pragma once
#include "Base/CellLists.h"
#include "Persistence/PersistentOperator.h"

class QORLaw;

/// Lays a parallel to the chain on each side, joins both by a blend, cuts the shell along both and puts the parts
/// together.
class QORFilletWithBlendImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORFilletWithBlendImpl);

 public:
  QORFilletWithBlendImpl(QORGeoFactory* iFactory, QORBody* iBody, QORSoftwareConfiguration* iConfiguration,
                         const QORListPtrQOREdge& iEdges, double iRadius)
      : QORPersistentExtTopOperator(iFactory, iBody, iConfiguration), _edges(iEdges), _radius(iRadius) {}
  ~QORFilletWithBlendImpl() override { RemoveSteps(); }

  void WriteInput(QORVUXStream& ioStream) override;
  void Dump(QORVUXOutput& ioOut) override;
  const QORString* GetOperatorId() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  int RunPersistentOperator() override;

 private:
  // The steps. Each answers whether it has what the next ones need; what went wrong is kept as the last error.
  bool CheckInput();
  bool MakeWire();
  bool MakeLaw();
  bool MakeParallel(int iSide);
  bool MakeBlend();
  bool SplitShell(int iSide);
  bool Assemble();
  void HandOver();

  /// The steps report to journals of their own: the caller hears of the whole.
  QORTopData StepData() const { return QORTopData(GetTopData().GetSoftwareConfiguration()); }
  bool GetSideFaces(QOREdge* iEdge, QORFace* oFaces[2]);
  bool Run(QORTopOperator& ioStep, std::initializer_list<QORPersistentBody*> iInputs, double iFrom, double iTo,
           QORPersistentBody*& oResult);
  bool Refuse(const char* iKey, const QORListPtrQOREdge& iPlace);  // false
  void FillJournal(QORVUXJournalList& ioJournal);
  void RemoveSteps();

  const QORListPtrQOREdge _edges;
  const double _radius;
  QORLaw* _setback = nullptr;
  QORPersistentBody* _wire = nullptr;
  QORPersistentBody* _parallels[2] = {nullptr, nullptr};
  QORPersistentBody* _blend = nullptr;
  QORPersistentBody* _kept[2] = {nullptr, nullptr};
  QORPersistentBody* _result = nullptr;
};
