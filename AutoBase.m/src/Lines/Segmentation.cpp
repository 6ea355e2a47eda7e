#include "AutoBase/Segmentation.h"

#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Support.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineSegmentation, QOROracleObject);

using Segmentation = QORAutoBasePolyLineSegmentation;

void Segmentation::InitFull() {
  if (_stretch) AutoFilletInternalError();
  _stretch.reset(GetPolyLine()->CreateSubInterval(1));
  _stretch->SetFull();
}
void Segmentation::SetSubInterval(const QORAutoBaseSubInterval& iStretch) {
  if (_stretch) AutoFilletInternalError();
  _stretch.reset(iStretch.Clone());
}
QORAutoBasePolyPoint* Segmentation::GetPolyPoint(int iRank) const {
  return GetPolyLine()->GetPolyPoint(GetSubInterval().GetPoint(iRank));
}

void Segmentation::CreatePieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  oPieces.RemoveAll();
  const int points = GetNumberOfPoints();
  for (int k = 0; k <= GetPolyLine()->GetSupport()->GetMaxSegmentationIndex(); k++) {
    const auto belongs = [&](int iRank) { return GetPolyPoint(iRank)->GetFilletSegmentationIndex() == k; };
    QORAutoBaseSubIntervalSet runs(GetOracle(), GetPolyLine()->GetNumberOfPoints(), GetPolyLine()->IsClosed());
    for (int i = 1; i <= points; i++)
      if (belongs(i)) runs.AddPoint(GetSubInterval().GetPoint(i), 1);
    // A run that goes on across the start of a loop closes there.
    if (IsClosed() && points > 1 && belongs(1) && belongs(points)) runs.AddPoint(GetSubInterval().GetStart(), 1);
    for (int i = 1; i <= runs.GetNumberOfSubIntervals(); i++) {
      auto* const piece = new Segmentation(GetOracle());
      piece->SetPolyLine(GetPolyLine());
      piece->SetSubInterval(runs.GetSubInterval(i));
      oPieces.Append(piece);
    }
  }
}
