#pragma once
// Stretches of polylines, as runs of point indexes. Indexes of a closed polyline wrap: behind the last point comes 1.
#include <memory>
#include <vector>

#include "AutoBase/Objects.h"

/// Which sides of two couples lie on the same polylines: up to two matches of ranks 1 and 2.
class QORExport QORAutoBaseSideMatches {
 public:
  int GetCount() const { return _count; }
  void SetCount(int iCount);
  int GetSide(int iMember, int iMatch) const;  // member 1: rank in the first couple, 2: in the second one
  void SetMatch(int iMatch, int iFirstRank, int iSecondRank);
  void SetStraight();  // 1 faces 1, 2 faces 2

 private:
  int _count = 0, _ranks[2][2] = {};
};

/// Some consecutive points. Its length counts the segments between them: a single point has length 0, a full loop as
/// many as the polyline has points.
class QORExport QORAutoBaseSubInterval : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSubInterval);

 public:
  QORAutoBaseSubInterval(QORTopOracle* iOracle, int iStart, int iSize, bool iClosed);  // a single point
  QORAutoBaseSubInterval* Clone() const { return new QORAutoBaseSubInterval(*this); }  // the caller's

  int GetStart() const { return _start; }
  int GetEnd() const;
  int GetLength() const { return _length; }
  int GetSize() const { return _size; }  // points of the polyline
  bool IsClosed() const { return _closed; }
  int GetNbPoints() const { return IsFull() ? _size : _length + 1; }
  bool IsFull() const { return _closed && _length >= _size; }  // a whole loop
  bool IsLoopButOneSegment() const { return _closed && _length == _size - 1; }

  int GetPoint(int iRank) const;                      // index of a point of it; 0 beyond an open end
  int GetPointFromEnd(int iSide, int iOffset) const;  // 0, 1, 2 … from the start, 0, -1, -2 … from the end; 0 when none
  void GetPointIndexes(QORRawCollint& ioIndexes) const;  // appends; a full loop ends with its start again

  void SetFull();
  void SetFullLoop();
  void SetLoopStart(int iIndex);
  bool SetLongerArc(int iFirst, int iSecond);

  bool IsNextTo(int iIndex, int iSide) const;      // just beyond that end
  bool Contains(int iIndex, int iSide = 0) const;  // ±1: as that end or inside
  bool Extend(int iIndex, int iSide);              // by the next point
  void Append(const QORAutoBaseSubInterval& iOther, int iSide);
  bool Concatenate(const QORAutoBaseSubInterval& iOther, int iSide, bool iTestOnly);  // when they share that end

  bool IsEqual(const QORAutoBaseSubInterval& iOther) const {
    return _start == iOther._start && _length == iOther._length;
  }
  bool IsIncludedIn(const QORAutoBaseSubInterval& iOther) const;
  bool Intersects(const QORAutoBaseSubInterval& iOther, bool iStrict = false) const;  // strict: not at an end only
  bool EnclosesEndsOf(const QORAutoBaseSubInterval& iOther) const;                    // together they cover the loop
  bool GetGap(const QORAutoBaseSubInterval& iOther, int iSide, QORAutoBaseSubInterval& oGap) const;
  bool IsContiguousTo(const QORAutoBaseSubInterval& iOther) const;  // one segment apart
  bool Unite(const QORAutoBaseSubInterval& iOther, bool iTestOnly);
  void SplitOverlap(QORAutoBaseSubInterval& ioOther, int iSide);  // each keeps half of what they share
  bool RemoveOverlap(QORAutoBaseSubInterval& ioOther);

 private:
  int Wrap(int iIndex) const { return ((iIndex - 1) % _size + _size) % _size + 1; }
  int Forward(int iFrom, int iTo) const { return iTo >= iFrom ? iTo - iFrom : iTo + _size - iFrom; }  // steps
  bool HasInside(int iIndex, bool iStrict) const;
  void CheckIndex(int iIndex) const;
  void CheckSamePolyLine(const QORAutoBaseSubInterval& iOther) const;
  void CheckValidity() const;

  int _start, _length = 0, _size;
  bool _closed;
};

/// Two stretches that face each other; ranks 1 and 2.
class QORExport QORAutoBaseSubIntervalCouple : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSubIntervalCouple);

 public:
  QORAutoBaseSubIntervalCouple(QORTopOracle* iOracle, const QORAutoBaseSubInterval& iFirst,
                               const QORAutoBaseSubInterval& iSecond)
      : QOROracleObject(iOracle), _first(iFirst), _second(iSecond) {}
  QORAutoBaseSubInterval& GetSubInterval(int iRank);
  const QORAutoBaseSubInterval& GetSubInterval(int iRank) const {
    return const_cast<QORAutoBaseSubIntervalCouple*>(this)->GetSubInterval(iRank);
  }

  void SetFull() { _first.SetFull(), _second.SetFull(); }
  void SetLoopStarts(int iFirst, int iSecond) { _first.SetLoopStart(iFirst), _second.SetLoopStart(iSecond); }
  int GetMaxNbPoints() const { return std::max(_first.GetNbPoints(), _second.GetNbPoints()); }
  bool IsFull() const { return _first.IsFull() && _second.IsFull(); }
  bool IsLoopButOneSegment() const { return _first.IsLoopButOneSegment() || _second.IsLoopButOneSegment(); }
  bool HasSinglePoint() const { return !_first.GetLength() || !_second.GetLength(); }

  bool Unite(const QORAutoBaseSubIntervalCouple& iOther);  // when both stretches meet those of the other
  void Join(QORAutoBaseSubIntervalCouple& iOther, int iFirstSide, int iSecondSide);  // across the gaps on these sides

  // By the sides that lie on the same polylines. The flags tell which match it was.
  bool IsContiguousTo(const QORAutoBaseSubIntervalCouple& iOther, const QORAutoBaseSideMatches& iMatches,
                      bool oMatched[2]) const;
  bool Intersects(const QORAutoBaseSubIntervalCouple& iOther, const QORAutoBaseSideMatches& iMatches,
                  bool oMatched[2]) const;
  /// Tells which of them the other one makes needless; without such, they divide what they share.
  bool SolveInclusion(QORAutoBaseSubIntervalCouple& ioOther, const QORAutoBaseSideMatches& iMatches,
                      bool& oThisDominated, bool& oOtherDominated);

 private:
  QORAutoBaseSubInterval _first, _second;
};

/// Couples on two polylines, grown from couples of points.
class QORExport QORAutoBaseSubIntervalCoupleSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSubIntervalCoupleSet);

 public:
  QORAutoBaseSubIntervalCoupleSet(QORTopOracle* iOracle, const int iSizes[2], const bool iClosed[2]);
  int GetNumberOfCouples() const { return int(_couples.size()); }
  QORAutoBaseSubIntervalCouple& GetCouple(int iRank) const;
  void AddPointCouple(int iFirst, int iSecond);
  void RemoveCouples(const std::vector<const QORAutoBaseSubIntervalCouple*>& iCouples);

 private:
  std::vector<std::unique_ptr<QORAutoBaseSubIntervalCouple>> _couples;
  int _sizes[2];
  bool _closed[2];
};

/// Stretches of one polyline, grown point by point.
class QORExport QORAutoBaseSubIntervalSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSubIntervalSet);

 public:
  QORAutoBaseSubIntervalSet(QORTopOracle* iOracle, int iSize, bool iClosed)
      : QOROracleObject(iOracle), _size(iSize), _closed(iClosed) {}
  int GetNumberOfSubIntervals() const { return int(_intervals.size()); }
  const QORAutoBaseSubInterval& GetSubInterval(int iRank) const;
  void GetPointIndexes(int iRank, QORRawCollint& ioIndexes) const { GetSubInterval(iRank).GetPointIndexes(ioIndexes); }
  void AddPoint(int iIndex, int iSide);

 private:
  std::vector<QORAutoBaseSubInterval> _intervals;
  int _size;
  bool _closed;
};
