#pragma once
// Couples of points of one type between the same two polylines, as couples of stretches.
#include <memory>
#include <vector>

#include "AutoBase/PolyPoint.h"
#include "AutoBase/SubInterval.h"

/// Two couples of stretches that touch or overlap.
struct QORAutoBaseSubIntervalCoupleConflict {
  QORAutoBaseSubIntervalCouple *first, *second;
  bool overlapping;
};

class QORAutoBaseUnifiedPointCouples : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseUnifiedPointCouples);

 public:
  explicit QORAutoBaseUnifiedPointCouples(QORAutoBasePolyPointCouple* iModel);  // which it does not contain yet
  QORAutoBasePolyPointCouple* GetModel() const { return _model; }
  bool AddPointCouple(QORAutoBasePolyPointCouple* iCouple);  // false: it joins other polylines

  /// Stretches that touch or overlap become one, where nothing else lies between them.
  void SolveConflicts();
  /// Stretches of both that overlap on a polyline that they share are divided, or the one that covers less goes.
  void SolveConflictsWith(QORAutoBaseUnifiedPointCouples& ioOther);
  /// Appends new couples, and their extracts to the containers of the polylines.
  void CreateExtractCouples(QORAutoTool* iTool, QORListPtrQORAutoBasePolyLineExtractCouple& ioCouples);

 private:
  std::vector<QORAutoBaseSubIntervalCoupleConflict> ComputeConflicts(QORAutoBaseUnifiedPointCouples& iOther,
                                                                     const QORAutoBaseSideMatches& iMatches,
                                                                     bool iIntersectionsOnly);
  bool IsCoupledOnlyWithin(const QORAutoBaseSubInterval& iStretch, int iSide) const;
  int ChooseSideToJoin(const QORAutoBaseSubInterval& iFirst, const QORAutoBaseSubInterval& iSecond, int iSide) const;

  QORAutoBasePolyPointCouple* _model;
  QORAutoBasePolyLineSegmentation* _containers[2];
  std::unique_ptr<QORAutoBaseSubIntervalCoupleSet> _couples;
};
