#pragma once
#include <vector>

#include "Base/CellLists.h"
#include "Base/MessageTable.h"
#include "Topology/Operator.h"

inline const QORMessageKey QORParallelRowUnmeasured(
    "TopOpInParallelRowUnmeasured", "Nothing can be measured on these faces: parallels end where they begin.");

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
  /// Lines go on round the ends of an open guide, at the same distance from them; preset: they end square to it.
  void SetRoundEnds(bool iOn) { _hasRoundEnds = iOn; }
  /// The skin is a part of one with this diagonal: lines need not be finer than they would be there.
  void SetSizeOfWhole(double iDiagonal) { _sizeOfWhole = iDiagonal; }
  int RunOperator() override;

  /// The longest stretch of the guide whose parallel is lost in a hole of the skin.
  struct Gap {
    double length = 0;        // 0 = none
    QORListPtrQOREdge edges;  // of the hole, where the parallel ends
  };
  // Of a result, by its rank from 1.
  const Gap& GetGapAtHole(int iRank) const { return _gaps[iRank - 1]; }
  bool IsLaid(int iRank) const { return _laid[iRank - 1]; }  // the faces carry it

 private:
  QORBody *_skin, *_guide;
  std::vector<Line> _lines;
  std::vector<Gap> _gaps;
  std::vector<bool> _laid;
  bool _inSpace = false, _hasRoundEnds = false;
  double _sizeOfWhole = 0;
};
QORExport QORTopParallelRow* QORCreateTopParallelRow(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin,
                                                     QORBody* iGuide,
                                                     const std::vector<QORTopParallelRow::Line>& iLines);
