/*
 * Keeps, for an element of the computation, which kind of offset constraint holds there and the
 * constant that may go with it. An element starts as constant or variable, and MergeConstraint
 * moves it to a combined kind as further inputs arrive at the same place. The kind decides whether
 * the stored value means anything, which is why readers ask HasConstraintValue or let
 * GetConstraintValue check it. The context defined at the end holds the chains of elements and a
 * map from cells to their link cells.
 */
#include "QORhvoConstraint.h"

#include "Base/Trace.h"

// A null iValue makes the constraint variable; a pointer to 0 still makes a constant one, with the
// value 0.
QORhvoConstraint::QORhvoConstraint(QORhvoContext* iContext, QORhvoChainMaster* iChain, const double* iValue)
    : QORhvoAlgoElt(iContext, iChain),
      _ConstraintType(iValue ? ConstantConstraint : VariableConstraint),
      _ConstraintValue(iValue ? *iValue : 0) {}

QORhvoConstraint::QORhvoConstraint(QORhvoContext* iContext, QORhvoChainMaster* iChain, const QORhvoConstraint* iOther)
    : QORhvoAlgoElt(iContext, iChain), _ConstraintType(QORhvoNeeded(iOther)->_ConstraintType) {
  if (_ConstraintType == ConstantConstraint) _ConstraintValue = iOther->_ConstraintValue;
}

// Kinds that mix different constants answer false, as no single number stands for them.
bool QORhvoConstraint::HasConstraintValue() const {
  return _ConstraintType == ConstantConstraint || _ConstraintType == ConstantVariableConstraint ||
         _ConstraintType == MultiConstantSameValueConstraint || _ConstraintType == ImpliciteConstantConstraint;
}

// With iCheck false the stored number comes back whatever the kind, even where it means nothing.
double QORhvoConstraint::GetConstraintValue(bool iCheck) const {
  QORhvoRequire(!iCheck || HasConstraintValue());
  return _ConstraintValue;
}

// Returns true only when this merge finds constants that differ. Constant 5 merged with constant 5
// gives MultiConstantSameValueConstraint and false; a further constant 7 then gives
// MultiConstantMultiValueConstraint and true.
bool QORhvoConstraint::MergeConstraint(const QORhvoConstraint* iOther) {
  QORhvoNeeded(iOther);
  QORhvoRequire(_ConstraintType != UnknownConstraint);
  // Has to be compared before the next line takes over the other value, or two constants would
  // look equal every time.
  const bool isSame = std::abs(_ConstraintValue - iOther->_ConstraintValue) < GetContext()->GetValueTolerance();
  if (iOther->HasConstraintValue()) _ConstraintValue = iOther->_ConstraintValue;

  const QORhvoConstraintKind other = iOther->_ConstraintType;
  auto disagree = [&] { return _ConstraintType = MultiConstantMultiValueConstraint, true; };
  switch (_ConstraintType) {
    case VariableConstraint:
      if (other == VariableConstraint) _ConstraintType = MultiVariableConstraint;
      if (other == ConstantConstraint || other == MultiConstantSameValueConstraint)
        _ConstraintType = ConstantVariableConstraint;
      if (other == MultiConstantMultiValueConstraint) _ConstraintType = MultiConstantMultiValueAndVariableConstraint;
      return false;
    case ConstantConstraint:
      if (other == VariableConstraint || other == MultiVariableConstraint) _ConstraintType = ConstantVariableConstraint;
      if (other != ConstantConstraint && other != ConstantVariableConstraint &&
          other != MultiConstantSameValueConstraint)
        return false;
      if (!isSame) return disagree();
      if (other != ConstantVariableConstraint) _ConstraintType = MultiConstantSameValueConstraint;
      return false;
    default:
      break;
  }
  // A place where several inputs meet already takes in single ones only.
  QORhvoRequire(other == VariableConstraint || other == ConstantConstraint);
  if (other == VariableConstraint) {
    if (_ConstraintType == MultiConstantMultiValueConstraint)
      _ConstraintType = MultiConstantMultiValueAndVariableConstraint;
    if (_ConstraintType == MultiConstantSameValueConstraint) _ConstraintType = ConstantVariableConstraint;
    return false;
  }
  // A place with variable inputs only had no constant to disagree with, so isSame is not asked;
  // the new value was already taken over above.
  if (_ConstraintType == MultiVariableConstraint)
    _ConstraintType = ConstantVariableConstraint;
  else if ((_ConstraintType == ConstantVariableConstraint || _ConstraintType == MultiConstantSameValueConstraint) &&
           !isSame)
    return disagree();
  return false;
}

void QORhvoConstraint::Dump(QORVUXOutput& ioOut, short iLevel) const {
  // Indexed by the enumerator, so the names must stay in the order of QORhvoConstraintKind.
  static const char* const names[] = {"UnknownConstraint",
                                      "VariableConstraint",
                                      "ConstantConstraint",
                                      "ConstantVariableConstraint",
                                      "MultiConstantMultiValueConstraint",
                                      "MultiConstantMultiValueAndVariableConstraint",
                                      "MultiConstantSameValueConstraint",
                                      "MultiVariableConstraint",
                                      "OverConstraint",
                                      "ImpliciteConstantConstraint"};
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  _ConstraintType = " << names[_ConstraintType];
  if (HasConstraintValue() && _ConstraintType != ImpliciteConstantConstraint)
    ioOut << "   _ConstraintValue = " << _ConstraintValue;
  ioOut << "\n";
}

QORhvoConstraintsComputerContext::QORhvoConstraintsComputerContext(QORBody* iBaseSurface, QORTopOperator* iOperator)
    : QORhvoContext(iBaseSurface, iOperator) {
  for (const char* chain : {"LkVertex", "LkEdge", "LkSubSet", "BrVertex", "BrEdge", "BrWire", "ItWireB", "ItShell",
                            "ItShellB", "Anomaly", "ItVrtxB", "FnlWire"})
    AddChain(chain);
}

// Null means that the cell has no link cell, so callers have to test the result.
QORhvoLinkCell* QORhvoConstraintsComputerContext::GetLinkCell(const QORCell* iCell) const {
  const auto found = _links.find(iCell);
  return found == _links.end() ? nullptr : found->second;
}
