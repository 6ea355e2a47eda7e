#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <initializer_list>
#include <utility>
#include <vector>

#include "Topology/ShapeOperator.h"

using QORShapeAlgorithm = std::function<QORShapeOutcome(QORShapeRun&)>;

/// What the algorithm gives. It may raise a Standard_Failure in plain words about its input: that becomes a fault which
/// shows the bodies of the operator. One that knows the cells at fault returns them itself.
QORShapeOutcome QORAnswerOf(const QORShapeAlgorithm& iAlgorithm, QORShapeRun& ioRun, QORTopOperator& iOperator);

/// Ends an algorithm, in these words, that is to reach farther than any model does, or by no number at all.
void QORRequireLength(double iLength, const QORGeoFactory* iFactory, const char* iFailure);

/// The run of an operator whose public class does not know OCCT: what QORShapeOperator does, with the algorithm given.
/// The last function sees the run and its result: for links, attributes and the like.
int QORRunAlgorithm(QORTopOperator& ioOperator, const QORShapeAlgorithm& iAlgorithm,
                    QORShapeRun::Inputs iInputs = QORShapeRun::Sheltered,
                    const std::function<void(QORShapeRun&, QORBody*)>& iComplete = {});

/// An operator whose algorithm is a function: for makers without settings of their own.
///
///   return new QORComputedOperator(iFactory, iData, {iShell}, [=](QORShapeRun& run) { … return outcome; });
class QORComputedOperator : public QORShapeOperator {
 public:
  QORComputedOperator(QORGeoFactory* iFactory, const QORTopData& iData, std::initializer_list<QORBody*> iMainInputs,
                      QORShapeAlgorithm iAlgorithm)
      : QORShapeOperator(iFactory, iData), _algorithm(std::move(iAlgorithm)) {
    for (QORBody* body : iMainInputs) AddInputBody(body, QORTopMainInput);
  }

 protected:
  QORShapeOutcome Compute(QORShapeRun& ioRun) override { return QORAnswerOf(_algorithm, ioRun, *this); }

 private:
  QORShapeAlgorithm _algorithm;
};

/// Tells cells of a result on which cells of a support they lie; pairs of shapes, null carriers are left out.
void QORWriteLinks(const QORShapeRun& iRun, const std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>>& iLinks);

/// The journal of a run that only picks cells of a body which goes on: its result is unchanged, the rest not deleted.
void QORReportKept(QORBody* iResult, QORVUXJournalList* ioJournal);

/// Runs an operator once and gives its result; the operator is gone afterwards, also after an error. Null stays null.
QORBody* QORRunOnce(QORTopOperator* iOperator);
