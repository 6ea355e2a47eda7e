#include "AutoBase/SubInterval.h"

#include <algorithm>

#include "Base/Error.h"

QORVUXImplementMetaClass(QORAutoBaseSubInterval, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseSubIntervalCouple, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseSubIntervalCoupleSet, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseSubIntervalSet, QOROracleObject);

using SubInterval = QORAutoBaseSubInterval;
using Couple = QORAutoBaseSubIntervalCouple;

namespace {

void CheckSide(int iSide) {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
}
void CheckRank(int iRank) {
  if (iRank != 1 && iRank != 2) QORVUXnull("a rank is 1 or 2");
}

}  // namespace

// ------------------------------------------------------------------ matches

void QORAutoBaseSideMatches::SetCount(int iCount) {
  CheckRank(iCount);
  _count = iCount;
}
int QORAutoBaseSideMatches::GetSide(int iMember, int iMatch) const {
  CheckRank(iMember), CheckRank(iMatch);
  return _ranks[iMatch - 1][iMember - 1];
}
void QORAutoBaseSideMatches::SetMatch(int iMatch, int iFirstRank, int iSecondRank) {
  CheckRank(iMatch);
  _ranks[iMatch - 1][0] = iFirstRank, _ranks[iMatch - 1][1] = iSecondRank;
}
void QORAutoBaseSideMatches::SetStraight() {
  SetCount(2);
  SetMatch(1, 1, 1), SetMatch(2, 2, 2);
}

// ------------------------------------------------------------------ one stretch

SubInterval::QORAutoBaseSubInterval(QORTopOracle* iOracle, int iStart, int iSize, bool iClosed)
    : QOROracleObject(iOracle), _start(iStart), _size(iSize), _closed(iClosed) {}

void SubInterval::CheckIndex(int iIndex) const {
  if (iIndex < 1 || iIndex > _size) QORVUXnull("no such point");
}
void SubInterval::CheckValidity() const {
  if (_start < 1 || _start > _size || _length < 0 || _length > _size || (!_closed && _start + _length > _size))
    AutoFilletInternalError();
}
void SubInterval::CheckSamePolyLine(const SubInterval& iOther) const {
  if (_size != iOther._size || _closed != iOther._closed) AutoFilletInternalError();
}

int SubInterval::GetEnd() const { return _closed ? Wrap(_start + _length) : _start + _length; }

int SubInterval::GetPoint(int iRank) const {
  const int index = _start + iRank - 1;
  if (_closed) return Wrap(index);
  return index < 1 || index > _size ? 0 : index;
}

int SubInterval::GetPointFromEnd(int iSide, int iOffset) const {
  if (!iSide) QORVUXnull("a side is +1 or -1");
  const int index = (iSide < 0 ? _start : GetEnd()) + iOffset;
  if (iOffset && iOffset >= _length) return 0;
  if (_closed) return Wrap(index);
  return index < 1 || index > _size ? 0 : index;
}

void SubInterval::GetPointIndexes(QORRawCollint& ioIndexes) const {
  for (int i = 0; i <= _length; i++) ioIndexes.Append(GetPoint(i + 1));
}

void SubInterval::SetFull() {
  if (!_closed) _start = 1;
  _length = _closed ? _size : _size - 1;
}
void SubInterval::SetFullLoop() {
  if (!_closed) AutoFilletInternalError();
  _length = _size;
}
void SubInterval::SetLoopStart(int iIndex) {
  if (!IsFull()) AutoFilletInternalError();
  CheckIndex(iIndex);
  _start = iIndex;
}

bool SubInterval::SetLongerArc(int iFirst, int iSecond) {
  const int low = std::min(iFirst, iSecond), high = std::max(iFirst, iSecond), inner = high - low;
  if (!inner) {  // all but that point
    _start = _closed ? Wrap(_start + 1) : _start + 1;
    _length -= 2;
  } else if (inner >= _size - inner) {
    _start = low, _length = inner;
  } else {
    _start = high, _length = _size - inner;
  }
  CheckValidity();
  return true;
}

bool SubInterval::IsNextTo(int iIndex, int iSide) const {
  CheckIndex(iIndex);
  if (IsFull()) return false;
  const int next = iSide > 0 ? GetEnd() + 1 : _start - 1;
  return _closed ? Wrap(next) == iIndex : next == iIndex;
}

bool SubInterval::HasInside(int iIndex, bool iStrict) const {
  CheckIndex(iIndex);
  if (IsFull()) return true;
  if (iIndex == _start) return !iStrict;
  const int way = Forward(_start, iIndex);
  return iStrict ? way < _length : way <= _length;
}

bool SubInterval::Contains(int iIndex, int iSide) const {
  CheckIndex(iIndex);
  if (IsFull()) return true;
  const int way = Forward(_start, iIndex);
  if (!iSide) return way <= _length;
  CheckSide(iSide);
  return iIndex == (iSide < 0 ? _start : GetEnd()) || (way > 0 && way < _length);
}

bool SubInterval::Extend(int iIndex, int iSide) {
  if (!IsNextTo(iIndex, iSide)) AutoFilletInternalError();
  _length++;
  if (iSide < 0) _start = iIndex;
  CheckValidity();
  return true;
}

void SubInterval::Append(const SubInterval& iOther, int iSide) {
  _length += iOther._length;
  if (iSide < 0) _start = iOther._start;
  if (_closed) _length = std::min(_length, _size);
  CheckValidity();
}

bool SubInterval::Concatenate(const SubInterval& iOther, int iSide, bool iTestOnly) {
  CheckSamePolyLine(iOther), CheckSide(iSide);
  if (iSide > 0 ? GetEnd() != iOther._start : _start != iOther.GetEnd()) return false;
  if (!iTestOnly) Append(iOther, iSide);
  return true;
}

// ------------------------------------------------------------------ two stretches of one polyline

bool SubInterval::IsIncludedIn(const SubInterval& iOther) const {
  CheckSamePolyLine(iOther);
  return iOther.IsFull() || Forward(iOther._start, _start) + _length <= iOther._length;
}

bool SubInterval::Intersects(const SubInterval& iOther, bool iStrict) const {
  return iOther.HasInside(_start, iStrict) || iOther.HasInside(GetEnd(), iStrict) ||
         HasInside(iOther._start, iStrict) || HasInside(iOther.GetEnd(), iStrict) || (_length >= 1 && IsEqual(iOther));
}

bool SubInterval::EnclosesEndsOf(const SubInterval& iOther) const {
  if (IsFull() || iOther.IsFull()) return true;
  return !IsEqual(iOther) && iOther.HasInside(_start, false) && iOther.HasInside(GetEnd(), false) &&
         HasInside(iOther._start, false) && HasInside(iOther.GetEnd(), false);
}

bool SubInterval::GetGap(const SubInterval& iOther, int iSide, SubInterval& oGap) const {
  CheckSamePolyLine(iOther), CheckSide(iSide);
  const SubInterval &first = iSide > 0 ? *this : iOther, &second = iSide > 0 ? iOther : *this;
  const int end = first.GetEnd();
  if (!_closed && end > second._start) return false;
  oGap._start = end, oGap._length = Forward(end, second._start);
  oGap._size = _size, oGap._closed = _closed;
  oGap.CheckValidity();
  return true;
}

bool SubInterval::IsContiguousTo(const SubInterval& iOther) const {
  SubInterval gap(*this);
  return (GetGap(iOther, 1, gap) && gap._length == 1) || (iOther.GetGap(*this, 1, gap) && gap._length == 1);
}

bool SubInterval::Unite(const SubInterval& iOther, bool iTestOnly) {
  CheckSamePolyLine(iOther);
  const SubInterval *first = nullptr, *second = nullptr;
  if (iOther.IsFull() || Forward(iOther._start, _start) <= iOther._length)
    first = &iOther, second = this;
  else if (IsFull() || Forward(_start, iOther._start) <= _length)
    first = this, second = &iOther;
  else
    return false;
  if (iTestOnly) return true;
  int length = std::max(first->_length, Forward(first->_start, second->_start) + second->_length);
  if (_closed) length = std::min(length, _size);
  const int start = first->_start;
  _start = start, _length = length;
  CheckValidity();
  return true;
}

void SubInterval::SplitOverlap(SubInterval& ioOther, int iSide) {
  CheckSide(iSide);
  SubInterval &first = iSide < 0 ? ioOther : *this, &second = iSide < 0 ? *this : ioOther;
  const int shared = first._length - Forward(first._start, second._start) + 1;
  if (shared < 1) AutoFilletInternalError();
  const auto dropFront = [](SubInterval& ioOne, int iPoints) {
    ioOne._start = ioOne._closed ? ioOne.Wrap(ioOne._start + iPoints) : ioOne._start + iPoints;
    ioOne._length -= iPoints;
  };
  first._length -= shared / 2;
  dropFront(second, shared / 2);
  if (shared % 2) {  // the point in the middle goes to the shorter one
    if (first._length <= second._length)
      dropFront(second, 1);
    else
      first._length--;
  }
  first.CheckValidity(), second.CheckValidity();
}

bool SubInterval::RemoveOverlap(SubInterval& ioOther) {
  CheckSamePolyLine(ioOther);
  const bool before =
      ioOther.IsFull() || ioOther._start == _start || Forward(ioOther._start, _start) <= ioOther._length;
  if (before) SplitOverlap(ioOther, -1);
  if (!IsFull() && _start != ioOther._start && Forward(_start, ioOther._start) > _length) return before;
  SplitOverlap(ioOther, 1);
  return true;
}

// ------------------------------------------------------------------ couples

SubInterval& Couple::GetSubInterval(int iRank) {
  CheckRank(iRank);
  return iRank == 1 ? _first : _second;
}

bool Couple::Unite(const Couple& iOther) {
  if (!_first.Unite(iOther._first, true) || !_second.Unite(iOther._second, true)) return false;
  _first.Unite(iOther._first, false), _second.Unite(iOther._second, false);
  return true;
}

void Couple::Join(Couple& iOther, int iFirstSide, int iSecondSide) {
  for (int rank = 1; rank <= 2; rank++) {
    const int side = rank == 1 ? iFirstSide : iSecondSide;
    SubInterval &mine = GetSubInterval(rank), &other = iOther.GetSubInterval(rank);
    if (!side) {
      mine.Unite(other, false);
    } else if (&mine == &other) {
      mine.SetFullLoop();
    } else {
      SubInterval gap(mine);
      if (mine.GetGap(other, side, gap) && gap.GetLength() > 0) mine.Append(gap, side);
      mine.Append(other, side);
    }
  }
}

namespace {

template <class Test>
bool AnyMatch(const QORAutoBaseSideMatches& iMatches, bool oMatched[2], Test iTest) {
  oMatched[0] = oMatched[1] = false;
  for (int k = 1; k <= iMatches.GetCount(); k++)
    oMatched[k - 1] = iTest(iMatches.GetSide(1, k), iMatches.GetSide(2, k));
  return oMatched[0] || oMatched[1];
}

}  // namespace

bool Couple::IsContiguousTo(const Couple& iOther, const QORAutoBaseSideMatches& iMatches, bool oMatched[2]) const {
  return AnyMatch(iMatches, oMatched, [&](int iMine, int iOthers) {
    return GetSubInterval(iMine).IsContiguousTo(iOther.GetSubInterval(iOthers));
  });
}
bool Couple::Intersects(const Couple& iOther, const QORAutoBaseSideMatches& iMatches, bool oMatched[2]) const {
  return AnyMatch(iMatches, oMatched, [&](int iMine, int iOthers) {
    return GetSubInterval(iMine).Intersects(iOther.GetSubInterval(iOthers));
  });
}

bool Couple::SolveInclusion(Couple& ioOther, const QORAutoBaseSideMatches& iMatches, bool& oThisDominated,
                            bool& oOtherDominated) {
  oThisDominated = oOtherDominated = false;
  for (int k = 1; k <= iMatches.GetCount(); k++) {
    const SubInterval &mine = GetSubInterval(iMatches.GetSide(1, k)),
                      &other = ioOther.GetSubInterval(iMatches.GetSide(2, k));
    if (mine.IsEqual(other)) {
      oThisDominated = GetMaxNbPoints() < ioOther.GetMaxNbPoints();
      oOtherDominated = !oThisDominated;
    } else {
      oThisDominated |= mine.IsIncludedIn(other);
      oOtherDominated |= other.IsIncludedIn(mine);
    }
  }
  if (oThisDominated || oOtherDominated) return true;
  bool divided = false;
  for (int k = 1; k <= iMatches.GetCount(); k++)
    divided |= GetSubInterval(iMatches.GetSide(1, k)).RemoveOverlap(ioOther.GetSubInterval(iMatches.GetSide(2, k)));
  return divided;
}

// ------------------------------------------------------------------ grown from points

QORAutoBaseSubIntervalCoupleSet::QORAutoBaseSubIntervalCoupleSet(QORTopOracle* iOracle, const int iSizes[2],
                                                                 const bool iClosed[2])
    : QOROracleObject(iOracle), _sizes{iSizes[0], iSizes[1]}, _closed{iClosed[0], iClosed[1]} {}

Couple& QORAutoBaseSubIntervalCoupleSet::GetCouple(int iRank) const {
  if (iRank < 1 || iRank > GetNumberOfCouples()) QORRaiseBadPosition(__LINE__);
  return *_couples[size_t(iRank) - 1];
}

void QORAutoBaseSubIntervalCoupleSet::AddPointCouple(int iFirst, int iSecond) {
  const auto reaches = [](const SubInterval& iStretch, int iIndex, int iSide) {
    return iStretch.IsNextTo(iIndex, iSide) || iStretch.Contains(iIndex, iSide);
  };
  const auto extend = [](SubInterval& ioStretch, int iIndex, int iSide) {
    if (!ioStretch.Contains(iIndex, iSide)) ioStretch.Extend(iIndex, iSide);
  };
  bool taken = false;
  for (int firstSide : {-1, 1})
    for (int secondSide : {-1, 1}) {
      std::vector<Couple*> candidates, absorbed;
      for (auto& couple : _couples)
        if (reaches(couple->GetSubInterval(1), iFirst, firstSide) &&
            reaches(couple->GetSubInterval(2), iSecond, secondSide))
          candidates.push_back(couple.get());
      const auto isAbsorbed = [&](const Couple* iOne) {
        return std::find(absorbed.begin(), absorbed.end(), iOne) != absorbed.end();
      };
      for (Couple* candidate : candidates) {
        if (isAbsorbed(candidate)) continue;
        extend(candidate->GetSubInterval(1), iFirst, firstSide);
        extend(candidate->GetSubInterval(2), iSecond, secondSide);
        taken = true;
        for (auto& couple : _couples)
          if (couple.get() != candidate && !isAbsorbed(couple.get()) && candidate->Unite(*couple))
            absorbed.push_back(couple.get());
      }
      std::erase_if(_couples, [&](const auto& iOne) { return isAbsorbed(iOne.get()); });
    }
  if (!taken)
    _couples.push_back(std::make_unique<Couple>(GetOracle(), SubInterval(GetOracle(), iFirst, _sizes[0], _closed[0]),
                                                SubInterval(GetOracle(), iSecond, _sizes[1], _closed[1])));
}

void QORAutoBaseSubIntervalCoupleSet::RemoveCouples(const std::vector<const Couple*>& iCouples) {
  std::erase_if(_couples, [&](const auto& iOne) {
    return std::find(iCouples.begin(), iCouples.end(), iOne.get()) != iCouples.end();
  });
}

const SubInterval& QORAutoBaseSubIntervalSet::GetSubInterval(int iRank) const {
  if (iRank < 1 || iRank > GetNumberOfSubIntervals()) QORRaiseBadPosition(__LINE__);
  return _intervals[size_t(iRank) - 1];
}

void QORAutoBaseSubIntervalSet::AddPoint(int iIndex, int iSide) {
  if (iIndex < 1 || iIndex > _size) QORVUXnull("no such point");
  const auto isNext = [&](const SubInterval& iOne) { return iOne.IsNextTo(iIndex, iSide); };
  const auto found = std::find_if(_intervals.begin(), _intervals.end(), isNext);
  if (found == _intervals.end()) {
    _intervals.emplace_back(GetOracle(), iIndex, _size, _closed);
    return;
  }
  if (std::find_if(found + 1, _intervals.end(), isNext) != _intervals.end()) AutoFilletInternalError();
  found->Extend(iIndex, iSide);
  // What it now touches becomes part of it.
  for (size_t i = 0, mine = size_t(found - _intervals.begin()); i < _intervals.size(); i++)
    if (i != mine && _intervals[mine].Concatenate(_intervals[i], iSide, false)) {
      _intervals.erase(_intervals.begin() + long(i));
      if (i < mine) mine--;
      i--;
    }
}
