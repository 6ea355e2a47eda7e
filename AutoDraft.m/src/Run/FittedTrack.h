#pragma once
#include <vector>

#include "Operators/Draft.h"
#include "Operators/Measure.h"

/// Where the walls of one half of a part land on the parting, when both halves are drafted. They must meet there in one
/// line, or the part would have a ledge all round: the half that would land nearer to the part is fitted to the other.
class QORAutoDraftPartingFittedTrack {
 public:
  /// Of all lines round the walls of that half it takes those that land on the parting.
  QORAutoDraftPartingFittedTrack(std::vector<QORDraftLine>& ioLines, QORBody* iHalf, QORBody* iParting,
                                 const QORMathDirection& iPulling, double iDegrees);

  /// What of it is not fitted to that of the other half. Where both land alike, one of them has to yield.
  void AppendOwnLines(const QORAutoDraftPartingFittedTrack& iOther, bool iYields,
                      std::vector<QORDraftLine>& ioLines) const;

 private:
  /// Seen along the pull: after which multiples of a way the line through a place crosses the track.
  std::vector<double> FindCrossings(const QORMathPoint& iFrom, const QORMathVector& iWay) const;
  /// Whether the other half lands farther out than a place of this track.
  bool FindFittedZone(const QORMathPoint& iPlace, const QORAutoDraftPartingFittedTrack& iOther, bool iYields,
                      QORDistancePointBody& ioToHalf) const;

  QORBody* _half;
  QORMathDirection _pulling;
  double _reach;  // from the half, at most
  std::vector<QORDraftLine> _lines;
};
