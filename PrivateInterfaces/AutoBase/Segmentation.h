#pragma once
// A stretch of a polyline for which partners are looked for.
#include <memory>

#include "AutoBase/SubInterval.h"

class QORExport QORAutoBasePolyLineSegmentation : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineSegmentation);

 public:
  explicit QORAutoBasePolyLineSegmentation(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  void SetPolyLine(QORAutoBasePolyLine* iPolyLine) { _polyLine = QORVUXCheck(iPolyLine); }
  QORAutoBasePolyLine* GetPolyLine() const { return QORVUXCheck(_polyLine); }
  void InitFull();                                              // the whole polyline
  void SetSubInterval(const QORAutoBaseSubInterval& iStretch);  // a part of it; one of them, once
  const QORAutoBaseSubInterval& GetSubInterval() const { return *QORVUXCheck(_stretch.get()); }

  int GetNumberOfPoints() const { return GetSubInterval().GetNbPoints(); }
  QORAutoBasePolyPoint* GetPolyPoint(int iRank) const;
  bool IsClosed() const { return GetSubInterval().IsFull(); }
  int GetNumber() const { return _number; }  // its position among those that are coupled
  void SetNumber(int iNumber) { _number = iNumber; }

  // New segmentations, the caller's.
  void CreatePieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const;  // by segmentation index

 private:
  std::unique_ptr<QORAutoBaseSubInterval> _stretch;
  QORAutoBasePolyLine* _polyLine = nullptr;
  int _number = 0;
};
