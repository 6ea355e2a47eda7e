#pragma once
#include "Topology/Operator.h"

/// The common part of every recorded run: model, declared objects, result. The recording slots of all topological
/// operators come here, so what a record holds is decided in one place. The library that records installs itself.
class QORExport QORTopRecorder {
 public:
  struct Input {
    QORGeoFactory* factory = nullptr;
    QORTopData data;
    QORBodyFreezeMode freeze = QORBodyFreezeOn;
    QORListPtrQORIVUXObject main, others, references;
    QORBody* result = nullptr;
  };

  virtual ~QORTopRecorder() = default;
  virtual void WriteInput(QORVUXStream& ioStream, QORExtTopOperator& iOperator) = 0;
  virtual void ReadInput(QORVUXStream& ioStream, QORVUXQWTScaleManager* iScale, Input& oInput) = 0;
  virtual void WriteResult(QORVUXStream& ioStream, QORExtTopOperator& iOperator) = 0;
  virtual QORTopCheckJournal* ReadResult(QORVUXStream& ioStream, QORExtTopOperator& iOperator) = 0;
  virtual bool IsSame(QORExtTopOperator& iOperator, QORTopCheckJournal* iReference, QORVUXOutput& ioOut) = 0;

  // The size in which a replay runs; only those who record know more of it.
  virtual QORVUXQWTScaleManager* CreateScale(double& oRatio) = 0;
  virtual void Delete(QORVUXQWTScaleManager* iScale) = 0;

  static void Install(QORTopRecorder* iRecorder);  // taken over, until the process ends
  static QORTopRecorder* Get();                    // null when nothing records
};
