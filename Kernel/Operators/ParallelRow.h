#pragma once
#include <vector>

#include "Topology/Operator.h"

/// Many parallels of one guide at once, measured over the skin that carries it. No line runs back on itself: where
/// parts of the guide come near each other, it stops or turns. Outer corners are passed on arcs. A line that leaves the
/// skin ends on its border; what a hole cuts has several pieces, each a domain. The guide's edges lie on the skin
/// within the resolution.
///
///   QORTopParallelRow row(factory, data, skin, guide, {{5}, {10}, {-5}});
///   row.Run();
///   for (row.BeginningResult(); row.NextResult();) use(row.GetResult(journal));  // null where there is no line
class QORExport QORTopParallelRow : public QORTopMultiResult {
  QORVUXDeclareMetaClass(QORTopParallelRow);

 public:
  struct Line {
    double distance;  // positive to the left of the guide, seen against the oriented normal of the skin
    int number = 0;   // on the journal items that lead to the line
  };
  QORTopParallelRow(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin, QORBody* iGuide,
                    const std::vector<Line>& iLines);
  /// Lines in space, one edge from turn to turn, that no face carries yet; preset: cut at the edges of the skin.
  void SetInSpace(bool iOn) { _inSpace = iOn; }
  int RunOperator() override;

  // Of a result, from 1.
  /// The longest stretch of the guide, by length, whose parallel is lost in a hole of a face. 0 = none.
  double GetGapAtHole(int iRank) const { return _gaps[iRank - 1]; }

 private:
  QORBody *_skin, *_guide;
  std::vector<Line> _lines;
  std::vector<double> _gaps;
  bool _inSpace = false;
};
QORExport QORTopParallelRow* QORCreateTopParallelRow(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin,
                                                     QORBody* iGuide,
                                                     const std::vector<QORTopParallelRow::Line>& iLines);
