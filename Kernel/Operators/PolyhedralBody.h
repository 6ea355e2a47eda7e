#pragma once
#include "Topology/Operator.h"

/// The body with triangles in place of surfaces and polylines in place of curves, cell by cell. Its vertices stay.
///
///   std::unique_ptr<QORConverterToPolyhedralBody> convert(QORPGMCreateConverterToPolyhedralBody(factory, data, body));
///   convert->SetTolerance(0.05);
///   convert->Run();
class QORExport QORConverterToPolyhedralBody : public QORTopOperator {
  QORVUXDeclareMetaClass(QORConverterToPolyhedralBody);

 public:
  QORConverterToPolyhedralBody(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetTolerance(double iTolerance);  // largest distance to the exact body; preset: the resolution
  int RunOperator() override;

 private:
  QORBody* _body;
  double _tolerance;
};
QORExport QORConverterToPolyhedralBody* QORPGMCreateConverterToPolyhedralBody(QORGeoFactory* iFactory,
                                                                              const QORTopData& iData, QORBody* iBody);

/// Offsets a faceted body as a whole, within a deviation: folds and gaps of the body do not matter. The result is
/// faceted, one face for each of its parts.
///
///   std::unique_ptr<QORIPGMPolyhedralRoughOffset> offset(QORPGMCreatePolyhedralRoughOffset(factory, data, faceted));
///   offset->SetOffsetValue(5);
///   int level, failure;
///   if (offset->CheckInput(0.1, level, failure) == S_OK) offset->SetLevel(level), offset->Run();
class QORExport QORIPGMPolyhedralRoughOffset : public QORTopOperator {
  QORVUXDeclareMetaClass(QORIPGMPolyhedralRoughOffset);

 public:
  QORIPGMPolyhedralRoughOffset(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFaceted);
  void SetOffsetValue(double iOffset) { _offset = iOffset; }  // positive along the normals
  // Preset: a skin on one side.
  void SetEnvelopeMode(int iOn) { _mode = iOn ? Envelope : Skin; }          // a closed skin right round the body
  void SetThickSurfaceMode(int iOn) { _mode = iOn ? ThickSurface : Skin; }  // the solid between body and offset

  /// Says how fine the grid must be: the space round the body is 2 ^ level cells wide. Fails when that is too fine:
  /// failure 1 the offset is too small, 2 the deviation. Both limits can be asked for then.
  long CheckInput(double iDeviation, int& oLevel, int& oFailure);
  double GetMinOffsetValue() const { return _leastOffset; }
  double GetMinDeviation() const { return _leastDeviation; }
  void SetLevel(int iLevel) { _level = iLevel; }

  int RunOperator() override;                                   // 1: nothing is left, or the result would be finer
  double GetMaxDeviation() const { return _largestDeviation; }  // of the result

 private:
  enum Mode { Skin, Envelope, ThickSurface };
  QORBody* _body;
  Mode _mode = Skin;
  int _level = 0;
  double _offset = 0, _deviation = 0, _leastOffset = 0, _leastDeviation = 0, _largestDeviation = 0;

  double GetWidth() const;
};
QORExport QORIPGMPolyhedralRoughOffset* QORPGMCreatePolyhedralRoughOffset(QORGeoFactory* iFactory,
                                                                          const QORTopData& iData, QORBody* iFaceted);
