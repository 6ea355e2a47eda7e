#pragma once
// Stretches of a polyline that face another one, and the gaps between them: together they cover it.
#include <memory>
#include <vector>

#include "AutoBase/SubInterval.h"

class QORExport QORAutoBasePolyLineExtract : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineExtract);

 public:
  QORAutoBasePolyLineExtract(QORTopOracle* iOracle, QORAutoBasePolyLineExtractContainer* iContainer)
      : QOROracleObject(iOracle), _container(iContainer) {}

  void AddPoint(int iIndex, int iSide);
  void SetSubInterval(const QORAutoBaseSubInterval& iStretch);  // once
  const QORAutoBaseSubInterval& GetSubInterval() const { return *QORVUXCheck(_stretch.get()); }
  void GetStartAndEnd(int& oStart, int& oEnd) const {
    oStart = GetSubInterval().GetStart(), oEnd = GetSubInterval().GetEnd();
  }
  QORAutoBasePolyLine* GetPolyLine() const;
  QORAutoBasePolyLineSupport* GetSupport() const;
  bool IsClosed() const { return GetSubInterval().IsFull(); }        // it covers a closed polyline
  bool Intersects(const QORAutoBasePolyLineExtract* iOther) const {  // in more than an end
    return GetSubInterval().Intersects(iOther->GetSubInterval(), true);
  }

  // Its points.
  int GetNumberOfPoints() const { return _stretch ? _stretch->GetNbPoints() : 0; }
  QORAutoBasePolyPoint* GetPolyPoint(int iRank) const;  // up to one more than there are, when it is closed
  void GetPolyPoints(QORListPtrQORAutoBasePolyPoint& ioPoints) const;  // a closed one ends with its start again
  /// The point at an end, and the one of the polyline beyond it.
  QORAutoBasePolyPoint* GetExtremity(int iSide, QORAutoBasePolyPoint** oBeyond = 0) const;
  double GetLength() const;
  int CountPointsFromEnd(QORAutoBaseThreadContext* iContext, const QORMathPoint& iPoint, int iSide) const;
  void GetPolyPointsBetween(QORAutoBaseThreadContext* iContext, QORListPtrQORAutoBasePolyPoint& ioPoints,
                            const QORMathPoint* iStart, const QORMathPoint* iEnd) const;
  void DeleteInnerPointData();  // of all points but two at each end

  // Its neighbours along the polyline: coupled extracts, and gaps between them. Null where there is none.
  QORAutoBasePolyLineExtract* GetNeighbourExtract(int iSide) const { return _neighbours[Rank(iSide)]; }
  void SetNeighbourExtract(int iSide, QORAutoBasePolyLineExtract* iExtract);
  QORAutoBasePolyLineExtract* GetGapExtract(int iSide) const;
  void SetGapExtract(int iSide, QORAutoBasePolyLineExtract* iGap);
  QORAutoBasePolyLineExtractCouple* GetCouple() const { return _couple; }  // null for a gap
  void SetCouple(QORAutoBasePolyLineExtractCouple* iCouple) { _couple = iCouple; }
  bool IsTracked() const { return _tracked; }  // a track runs along it
  void SetTracked(bool iOn) { _tracked = iOn; }

 private:
  static int Rank(int iSide);
  int Turned(int iSide) const;  // in containers that read their polyline backwards

  std::unique_ptr<QORAutoBaseSubInterval> _stretch;
  QORAutoBasePolyLineExtractContainer* _container;
  QORAutoBasePolyLineExtractCouple* _couple = nullptr;
  QORAutoBasePolyLineExtract *_neighbours[2] = {}, *_gaps[2] = {};
  bool _tracked = false;
};

/// All extracts of one polyline.
class QORExport QORAutoBasePolyLineExtractContainer : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineExtractContainer);

 public:
  explicit QORAutoBasePolyLineExtractContainer(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBasePolyLineExtractContainer() override;
  void SetPolyLine(QORAutoBasePolyLine* iPolyLine) { _polyLine = QORVUXCheck(iPolyLine); }
  QORAutoBasePolyLine* GetPolyLine() const { return QORVUXCheck(_polyLine); }
  bool IsReversed() const { return _reversed; }
  void SetReversed(bool iOn) { _reversed = iOn; }  // it reads the polyline backwards

  void InitFull();  // its domain is the whole polyline
  /// Taken over. False: it overlaps another one, and stays the caller's.
  bool AddExtract(QORAutoBasePolyLineExtract* iExtract);
  void GetExtracts(QORListPtrQORAutoBasePolyLineExtract& oExtracts) const { oExtracts = _extracts; }
  const QORListPtrQORAutoBasePolyLineExtract& GetExtracts() const { return _extracts; }
  void SortExtracts();      // along the polyline
  void CompleteWithGaps();  // after sorting; the neighbours learn of each other
  QORAutoBasePolyLineExtract* CreateGapExtract(int iFrom, int iTo);

 private:
  std::unique_ptr<QORAutoBaseSubInterval> _domain;
  QORAutoBasePolyLine* _polyLine = nullptr;
  bool _reversed = false;
  QORListPtrQORAutoBasePolyLineExtract _extracts;
};
