#pragma once
#include "QORhvoContext.h"

/// A point with a value, as the caller gave it.
class QORhvoInputVertex : public QORhvoAlgoElt {
 public:
  QORhvoInputVertex(QORhvoHybridVariableOffsetContext* iContext, QORBody* iVertex, double iValue)
      : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::InputV)),
        _VertexBody(QORhvoNeeded(iVertex)),
        _Value(iValue) {}
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

  QORBody* const _VertexBody;
  const double _Value;
};

enum QORhvoInputWireType {
  ImplicitVariableInputWireConstraint = 1,  // its values follow from those at its ends
  ExplicitVariableInputWireConstraint = 2,  // from a first to a last value
  ConstantInputWireConstraint = 3,
  MediumCurveInputWireConstraint = 4  // one value, inside a variable area
};

/// A wire that constrains the offset, as the caller gave it.
class QORhvoInputWire : public QORhvoAlgoElt {
 public:
  QORhvoInputWire(QORhvoHybridVariableOffsetContext* iContext, QORBody* iWire, const double* iFirst,
                  const double* iLast);
  ~QORhvoInputWire() override;

  bool HasFirstValue() const { return _InputWireType != ImplicitVariableInputWireConstraint; }
  bool HasLastValue() const { return _InputWireType == ExplicitVariableInputWireConstraint; }
  std::vector<double> GetValues() const;  // none, one, or those of both ends
  /// A constant wire inside a variable area is a medium curve; one that cannot be offset becomes a diagnosis.
  void DetectMediumCurve(QORListPtrQORVUXDiagnosis& ioDiagnoses);
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

  QORBody* const _WireBody;
  QORhvoInputWireType _InputWireType, _OriginalInputWireType;
  double _FirstValue, _LastValue;
  QORhvoSubBodyOffset* _SubBodyOffsetForMediumCurve = nullptr;

 private:
  QORhvoHybridVariableOffsetContext& Main() const { return *GetContext()->GetAsHybridVariableOffsetContext(); }
  bool IsAlongVariableAreaBorder(QORhvoSubBodyOffset* iArea) const;  // for half of its length at least
  bool IsOnSharpEdge(QORhvoSubBodyOffset* iArea) const;              // of the area that this one is a part of
  double LengthOnBorder(QORBody* iLaid, QORBody* iArea) const;
  QORBody* _LayDownWireBody = nullptr;
};
