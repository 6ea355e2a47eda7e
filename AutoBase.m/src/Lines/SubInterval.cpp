#include "AutoBase/SubInterval.h"

#include "NotBuilt.h"

void QORAutoBaseSideMatches::SetCount(int iCount) { QORAutoBaseNotBuilt(); }
int QORAutoBaseSideMatches::GetSide(int iMember, int iMatch) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSideMatches::SetMatch(int iMatch, int iFirstRank, int iSecondRank) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSideMatches::SetStraight() { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseSubInterval, QOROracleObject);
QORAutoBaseSubInterval::QORAutoBaseSubInterval(QORTopOracle* iOracle, int iStart, int iSize, bool iClosed)
    : QOROracleObject(iOracle), _start(iStart), _size(iSize), _closed(iClosed) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseSubInterval::GetEnd() const { QORAutoBaseNotBuilt(); }
int QORAutoBaseSubInterval::GetPoint(int iRank) const { QORAutoBaseNotBuilt(); }
int QORAutoBaseSubInterval::GetPointFromEnd(int iSide, int iOffset) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::GetPointIndexes(QORRawCollint& ioIndexes) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::SetFull() { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::SetFullLoop() { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::SetLoopStart(int iIndex) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::SetLongerArc(int iFirst, int iSecond) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::IsNextTo(int iIndex, int iSide) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::Contains(int iIndex, int iSide) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::Extend(int iIndex, int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::ExtendTo(int iIndex, int iSide) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::Append(const QORAutoBaseSubInterval& iOther, int iSide) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::Concatenate(const QORAutoBaseSubInterval& iOther, int iSide, bool iTestOnly) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubInterval::IsIncludedIn(const QORAutoBaseSubInterval& iOther) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::Intersects(const QORAutoBaseSubInterval& iOther, bool iStrict) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubInterval::EnclosesEndsOf(const QORAutoBaseSubInterval& iOther) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::GetGap(const QORAutoBaseSubInterval& iOther, int iSide,
                                    QORAutoBaseSubInterval& oGap) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubInterval::IsContiguousTo(const QORAutoBaseSubInterval& iOther) const { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::Unite(const QORAutoBaseSubInterval& iOther, bool iTestOnly) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::SplitOverlap(QORAutoBaseSubInterval& ioOther, int iSide) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::RemoveOverlap(QORAutoBaseSubInterval& ioOther) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubInterval::HasInside(int iIndex, bool iStrict) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::CheckIndex(int iIndex) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::CheckSamePolyLine(const QORAutoBaseSubInterval& iOther) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubInterval::CheckValidity() const { QORAutoBaseNotBuilt(); }

QORVUXImplementMetaClass(QORAutoBaseSubIntervalCouple, QOROracleObject);
QORAutoBaseSubInterval& QORAutoBaseSubIntervalCouple::GetSubInterval(int iRank) { QORAutoBaseNotBuilt(); }
bool QORAutoBaseSubIntervalCouple::Unite(const QORAutoBaseSubIntervalCouple& iOther) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubIntervalCouple::Join(QORAutoBaseSubIntervalCouple& iOther, int iFirstSide, int iSecondSide) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubIntervalCouple::IsContiguousTo(const QORAutoBaseSubIntervalCouple& iOther,
                                                  const QORAutoBaseSideMatches& iMatches, bool oMatched[2]) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubIntervalCouple::Intersects(const QORAutoBaseSubIntervalCouple& iOther,
                                              const QORAutoBaseSideMatches& iMatches, bool oMatched[2]) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseSubIntervalCouple::SolveInclusion(QORAutoBaseSubIntervalCouple& ioOther,
                                                  const QORAutoBaseSideMatches& iMatches, bool& oThisDominated,
                                                  bool& oOtherDominated) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseSubIntervalCoupleSet, QOROracleObject);
QORAutoBaseSubIntervalCoupleSet::QORAutoBaseSubIntervalCoupleSet(QORTopOracle* iOracle, const int iSizes[2],
                                                                 const bool iClosed[2])
    : QOROracleObject(iOracle) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseSubIntervalCouple& QORAutoBaseSubIntervalCoupleSet::GetCouple(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubIntervalCoupleSet::AddPointCouple(int iFirst, int iSecond) { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubIntervalCoupleSet::RemoveCouples(const std::vector<const QORAutoBaseSubIntervalCouple*>& iCouples) {
  QORAutoBaseNotBuilt();
}

QORVUXImplementMetaClass(QORAutoBaseSubIntervalSet, QOROracleObject);
const QORAutoBaseSubInterval& QORAutoBaseSubIntervalSet::GetSubInterval(int iRank) const { QORAutoBaseNotBuilt(); }
void QORAutoBaseSubIntervalSet::AddPoint(int iIndex, int iSide) { QORAutoBaseNotBuilt(); }
