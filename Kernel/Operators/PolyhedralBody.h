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
