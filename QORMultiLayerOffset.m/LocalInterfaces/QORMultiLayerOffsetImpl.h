#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "Persistence/PersistentOperator.h"
#include "QORMLORecords.h"

class QORRecordFields;

namespace layers {
struct Layer;
class Laminate;
}  // namespace layers

/// The run of a multi-layer offset: what its records say, then layer by layer.
class QORMultiLayerOffsetImpl : public QORPersistentExtTopMultiResult {
  QORVUXDeclarePool(QORMultiLayerOffsetImpl);

 public:
  using QORPersistentExtTopMultiResult::QORPersistentExtTopMultiResult;
  ~QORMultiLayerOffsetImpl() override;

  int RunPersistentOperator() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  long GetResultByLayerID(int iLayerID, QORBody*& oBody, QORVUXJournalList*& oJournal, QORError*& oError,
                          QORTopOpInError*& oWarning);

  std::vector<QORMLOFaceLayeringInfo> faces;
  std::vector<QORMLOLayerInfoForMLR> layers;
  std::vector<QORMLOLayerConnection> connections;

 protected:
  void ForgetResults() override;

 private:
  struct Result {
    int id;
    QORBody* body;
    QORVUXJournalList* journal;  // counted
    std::unique_ptr<QORError> error;
    std::unique_ptr<QORTopOpInError> warning;
  };

  bool StepProgress(int iCheckpoint, const char* iMessage = nullptr, double iIncrement = 1);
  void MorphLayers(const layers::Laminate& iLaminate);
  void AddLayerResult(const QORMLOLayerInfoForMLR& iLayer, layers::Layer iMade);
  void ClearLayerResults();
  void JoinResults();
  const Result* FindResult(int iLayerID) const;

  std::vector<Result> _results;
  double _progress = 0;
};
