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

Segmentation* Segmentation::GetRootSegmentation() {
  Segmentation* root = this;
  while (root->_parent) root = root->_parent;
  return root;
}

template <class Belongs>
void Segmentation::Cut(Belongs iBelongs, Segmentation* iParent, int iIndex,
                       QORListPtrQORAutoBasePolyLineSegmentation& ioPieces) const {
  const int points = GetNumberOfPoints();
  QORAutoBaseSubIntervalSet runs(GetOracle(), GetPolyLine()->GetNumberOfPoints(), GetPolyLine()->IsClosed());
  for (int i = 1; i <= points; i++)
    if (iBelongs(GetPolyPoint(i))) runs.AddPoint(GetSubInterval().GetPoint(i), 1);
  // A run that goes on across the start of a loop closes there.
  if (IsClosed() && points > 1 && iBelongs(GetPolyPoint(1)) && iBelongs(GetPolyPoint(points)))
    runs.AddPoint(GetSubInterval().GetStart(), 1);
  for (int i = 1; i <= runs.GetNumberOfSubIntervals(); i++) {
    auto* const piece = new Segmentation(GetOracle());
    piece->_polyLine = _polyLine, piece->_parent = iParent, piece->_index = iIndex;
    piece->SetSubInterval(runs.GetSubInterval(i));
    ioPieces.Append(piece);
  }
}

void Segmentation::CreatePieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  oPieces.RemoveAll();
  for (int k = 0; k <= GetPolyLine()->GetSupport()->GetMaxSegmentationIndex(); k++)
    Cut([&](const QORAutoBasePolyPoint* iPoint) { return iPoint->GetFilletSegmentationIndex() == k; }, nullptr, k,
        oPieces);
}
void Segmentation::GetCoupledPieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  oPieces.RemoveAll();
  Cut([](const QORAutoBasePolyPoint* iPoint) { return iPoint->GetNumberOfCouples() > 0; },
      const_cast<Segmentation*>(this), 0, oPieces);
}
void Segmentation::GetUncoupledPieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  oPieces.RemoveAll();
  Cut([](const QORAutoBasePolyPoint* iPoint) { return !iPoint->GetNumberOfCouples(); }, const_cast<Segmentation*>(this),
      0, oPieces);
}
