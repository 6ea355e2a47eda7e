#include "AutoBase/Segmentation.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineSegmentation, QOROracleObject);
void QORAutoBasePolyLineSegmentation::InitFull() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSegmentation::SetSubInterval(const QORAutoBaseSubInterval& iStretch) { QORAutoBaseNotBuilt(); }
QORAutoBasePolyPoint* QORAutoBasePolyLineSegmentation::GetPolyPoint(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSegmentation::CreatePieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSegmentation::GetCoupledPieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSegmentation::GetUncoupledPieces(QORListPtrQORAutoBasePolyLineSegmentation& oPieces) const {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyLineSegmentation* QORAutoBasePolyLineSegmentation::GetRootSegmentation() { QORAutoBaseNotBuilt(); }
template <class Belongs>
void QORAutoBasePolyLineSegmentation::Cut(Belongs iBelongs, QORAutoBasePolyLineSegmentation* iParent, int iIndex,
                                          QORListPtrQORAutoBasePolyLineSegmentation& ioPieces) const {
  QORAutoBaseNotBuilt();
}
