/*
 * One class serves both ends of the trip: the caller's task borrows an operator and a skin, while
 * CreateNew gives a task with neither. WriteInput pairs with ReadInput, and Run with ReadOutput,
 * so a change to what one puts in the stream needs the same change in the other.
 */
#pragma once
#include <memory>
#include <vector>

#include "Operators/MultiProcTask.h"
#include "QORTopPolyMorphingOpe.h"

/// Carries a morphing to a worker process and back.
class QORMPTaskPolyMorphing : public QORIPGMMultiProcTaskAdapter {
  QORVUXDeclarePool(QORMPTaskPolyMorphing);

 public:
  /// Here the operator stays the caller's; a task in the worker makes its own.
  explicit QORMPTaskPolyMorphing(QORTopPolyMorphingOpe* iOperator = nullptr, QORBody* iSkin = nullptr)
      : _operator(iOperator), _input(iSkin) {}
  ~QORMPTaskPolyMorphing() override;
  QORIPGMMultiProcTaskAdapter* CreateNew() const { return new QORMPTaskPolyMorphing; }

  long WriteInput(QORVUXStream& ioStream) override;
  long ReadInput(QORVUXStream& ioStream) override;
  long Run(QORVUXStream& ioOutput) override;
  long ReadOutput(QORVUXStream& ioStream) override;
  long GetLibraryName(QORString& oName) override;
  long GetEntryName(QORString& oName) override;

  // What came back.
  QORBody* GetResult() const { return _result; }
  // Moves the journal out, so a second call gives null.
  std::unique_ptr<QORVUXJournalList> TakeJournal() { return std::move(_journal); }
  // Refers to the task's own list, so copy it if it must outlive the task.
  const QORListPtrQORVUXDiagnosis& GetDiagnoses() const { return _diagnoses; }
  std::unique_ptr<QORError> TakeError() { return std::move(_error); }

 private:
  void WriteMessages(QORVUXStream& ioStream, const QORTopOpInError* iMessages) const;
  QORListPtrQORVUXDiagnosis ReadMessages(QORVUXStream& ioStream) const;

  QORTopPolyMorphingOpe* _operator;
  // Unlike the plain pointer above, this one deletes its operator together with the task.
  std::unique_ptr<QORTopPolyMorphingOpe> _own;
  QORBody *_input, *_result = nullptr;
  std::unique_ptr<QORVUXJournalList> _journal;
  QORListPtrQORVUXDiagnosis _diagnoses;  // of the warnings
  std::unique_ptr<QORError> _error;
};
