#pragma once
#include <optional>

#include "WireTransfer.h"

class QORTopOperator;

/// Makes the image of a point or a wire under a map of points, with its history.
class BodyTransfer {
 public:
  BodyTransfer(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, WireTransfer::Map iMap)
      : _factory(iFactory), _data(iData), _body(iBody), _map(std::move(iMap)) {}
  /// The image lies on the support. Null when nothing of the body has one.
  QORBody* Run(QORBody* iSupport);
  /// The edges of the image carry the points that they were made through.
  void MarkEdges() { _marks = true; }
  void SetPlace(const QORMathPoint& iPoint) { _place = iPoint; }  // on the part of a wire that is wanted

  /// Tells what the image lacks of a wire, and where it runs straight on.
  void WarnOfChanges(QORTopOperator& ioOperator) const;

  /// Of a wire, else null. Lives as long as this.
  const WireTransfer* GetWire() const { return _wire ? &*_wire : nullptr; }

 private:
  QORBody* RunPoint(QORVertex* iVertex);
  QORBody* RunWire(QORBody* iSupport);

  QORGeoFactory* _factory;
  QORTopData _data;
  QORBody* _body;
  WireTransfer::Map _map;
  bool _marks = false;
  std::optional<QORMathPoint> _place;
  std::optional<WireTransfer> _wire;
};
