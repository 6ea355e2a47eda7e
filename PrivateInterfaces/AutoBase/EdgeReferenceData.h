#pragma once
// An order of edges, or of whatever has a place, that does not depend on how it is stored.
#include "AutoBase/Objects.h"
#include "Maths/PointVector.h"

class QORAutoBaseEdgeReferenceData;
QORDeclareListPtr(QORAutoBaseEdgeReferenceData);

/// A point that stands for an edge.
class QORExport QORAutoBaseEdgeReferenceData {
 public:
  QORMathPoint point;
  int number = 0;      // position in the list that was ordered last
  int coordinate = 0;  // by which it is compared: 1 x, 2 y, 3 z

  static int CompareValues(QORAutoBaseEdgeReferenceData* iFirst, QORAutoBaseEdgeReferenceData* iSecond);
  /// Of a sorted list: what comes before the first two that are closer than the tolerance, the run from there on, the
  /// rest.
  static void SplitByTolerance(const QORListPtrQORAutoBaseEdgeReferenceData& iSorted,
                               QORListPtrQORAutoBaseEdgeReferenceData& oBefore,
                               QORListPtrQORAutoBaseEdgeReferenceData& oRun,
                               QORListPtrQORAutoBaseEdgeReferenceData& oRest, double iTolerance);
  /// By x; those that are close in x by y, then by z. Level 1 starts with x.
  static void Order(const QORListPtrQORAutoBaseEdgeReferenceData& iRecords,
                    QORListPtrQORAutoBaseEdgeReferenceData& oOrdered, double iTolerance, int iLevel = 1);
  static void ComputeOrder(const QORListPtrQORAutoBaseEdgeReferenceData& iRecords, QORRawCollint& oPositions,
                           double iTolerance);
  static void ComputePointsBarycenter(QORMathPoint& oPoint, const QORListPtrQORAutoBaseEdgeReferenceData& iRecords);
  static void ComputeCellsBarycenter(QORMathPoint& oPoint, QORBody* iBody, const QORListPtrQORCell& iCells);
};
