#pragma once
#include <map>

#include "QORhvoContext.h"
#include "Topology/Cells.h"

/// What is known of the offset at a place.
enum QORhvoConstraintKind {
  UnknownConstraint = 0,
  VariableConstraint = 1,
  ConstantConstraint = 2,          // one value
  ConstantVariableConstraint = 3,  // a variable area meets a value
  MultiConstantMultiValueConstraint = 4,
  MultiConstantMultiValueAndVariableConstraint = 5,
  MultiConstantSameValueConstraint = 6,
  MultiVariableConstraint = 7,
  OverConstraint = 8,
  ImpliciteConstantConstraint = 9  // a value that follows from those beside it
};

/// An element that says what is known of the offset somewhere. Where inputs meet, one takes in what the other says.
class QORhvoConstraint : public QORhvoAlgoElt {
 public:
  QORhvoConstraint(QORhvoContext* iContext, QORhvoChainMaster* iChain, const double* iValue);  // null: variable
  QORhvoConstraint(QORhvoContext* iContext, QORhvoChainMaster* iChain, const QORhvoConstraint* iOther);

  QORhvoConstraintKind GetConstraintType() const { return _ConstraintType; }
  void SetConstraintType(QORhvoConstraintKind iKind) { _ConstraintType = iKind; }
  void SetConstraint(QORhvoConstraintKind iKind, double iValue) { _ConstraintType = iKind, _ConstraintValue = iValue; }
  bool HasConstraintValue() const;
  double GetConstraintValue(bool iCheck = true) const;   // checked: raises when there is none
  bool MergeConstraint(const QORhvoConstraint* iOther);  // true when two constant values disagree
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  QORhvoConstraintKind _ConstraintType;
  double _ConstraintValue = 0;
};

/// What a constraints computer is to find out.
enum QORhvoConstraintsComputerRunType {
  ClassicalRun = 0,          // wires and values of all variable areas
  FindSmoothContactRun = 1,  // along which faces constant areas go on smoothly in variable ones
  AllContactRun = 2,         // which areas touch
  FindSharpContactRun = 3,   // where zones meet at sharp edges, and how far they have to be prolonged there
  ClassicalOneSmoothZoneRun = 4
};

class QORhvoConstraintsComputerContext : public QORhvoContext {
 public:
  enum Chain {
    LkVertex,
    LkEdge,
    LkSubSet,
    BrVertex,
    BrEdge,
    BrWire,
    ItWireB,
    ItShell,
    ItShellB,
    Anomaly,
    ItVrtxB,
    FnlWire
  };

  QORhvoConstraintsComputerContext(QORBody* iBaseSurface, QORTopOperator* iOperator);
  QORhvoConstraintsComputerContext* GetAsConstraintsComputerContext() override { return this; }
  QORhvoChainMaster* GetAnomalyChainMaster() override { return GetChainMaster(Anomaly); }
  bool IsClassical() const { return runType == ClassicalRun || runType == ClassicalOneSmoothZoneRun; }

  // The link cell of an edge or vertex, or null. Kept here: cells of the joined body may be the caller's.
  QORhvoLinkCell* GetLinkCell(const QORCell* iCell) const;
  void SetLinkCell(QORCell* iCell, QORhvoLinkCell* iLink) { _links[iCell] = iLink; }

  QORhvoConstraintsComputerRunType runType = ClassicalRun;
  short linearDeformation = 0, multiConstantMode = 1, partialResultMode = 0;

 private:
  std::map<const QORCell*, QORhvoLinkCell*, QORCellLess> _links;
};

/// The context of an element of the constraints computer.
inline QORhvoConstraintsComputerContext& QORhvoComputerOf(const QORhvoAlgoElt& iElement) {
  return *QORhvoNeeded(iElement.GetContext()->GetAsConstraintsComputerContext());
}
