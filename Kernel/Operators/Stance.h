#pragma once
#include "Maths/LinePlaneFrame.h"
#include "Topology/Operator.h"

/// How large a part is by its vertices: the same however it is turned, which a box is not.
QORExport double QORMeasureSize(QORBody* iPart);
/// The same for a part in mm, cm or inches: its size in the unit in which it was drawn, times the power of ten that
/// brings it between the least size and ten times that. A part whose lengths are round in none gets the least size.
QORExport double QORFindRoundSize(QORBody* iPart, double iLeast);

/// One solid, one answer: a copy of a part that has the same place, turn and size however the part lies, in whatever
/// order its file lists its cells, in mm or in inches. A search for a result leads to the same on it.
class QORExport QORStance : public QORTopOperator {
 public:
  /// The copy looks the same from this direction, too. Any size will do, as long as it is the same for all.
  QORStance(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPart, const QORMathDirection& iUp,
            double iSize);
  int RunOperator() override;
  const QORMathTransformation& GetWay() const { return _way; }  // from the part to its copy
  /// What has been made of the copy, where the part is and as large as that.
  QORBody* BringBack(QORBody* iMade, const QORTopData& iData) const;

 private:
  QORBody* _part;
  QORMathDirection _up;
  double _size;
  QORMathTransformation _way;
};
