#pragma once
#include "QORFuzzySurfaceOffsetOper.h"

/// Why a fuzzy offset has ended, as GetError tells it.
enum FuzzyOffsetError {
  NoError,
  ToleranceTooSmall,
  ToleranceTooLarge,
  TessellationError,
  VRepError,
  IsoSurfaceExtractionError,
  PolyFuzzyOffsetError,
  DecimationError,
  FittingError,
  MemoryError,
  Interrupted,
  OffsetTooSmall,
  Other
};

/// The part of a fuzzy offset that gives triangles. Only for these may the skin itself be faceted.
class QORFuzzySurfaceOffsetTopExt : public QORExtTopOperator {
 public:
  QORFuzzySurfaceOffsetTopExt(QORBody* iSkin, const QORTopData& iData);
  void SetTypeOfOperation(QORFuzzySurfaceOffsetOperType iType) { _type = iType; }
  QORFuzzySurfaceOffsetOperType GetTypeOfOperation() const { return _type; }
  int Is_PolyInputs_Allowed() override { return _type != ExactRoughOffset; }

  /// An exact skin becomes triangles first, which may stray from it by the last value. They take it from the deviation.
  /// Reasons that have a place are the caller's.
  FuzzyOffsetError RunRoughOffset(double iOffset, double iDeviation, double iMeshDeviation,
                                  QORListPtrQORVUXDiagnosis& oReasons);
  double GetLeast() const { return _least; }  // offset or deviation that would do, where the one given is too small
  double GetMaxDeviation() const { return _maxDeviation; }

 private:
  QORBody* _skin;
  QORFuzzySurfaceOffsetOperType _type = ExactRoughOffset;
  double _least = 0, _maxDeviation = 0;
};
