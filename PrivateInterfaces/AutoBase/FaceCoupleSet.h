#pragma once
// Small records of partings: which faces may be coupled, where a parting touches the part, and an order of edges that
// does not depend on their storage.
#include "AutoBase/Objects.h"
#include "Maths/PointVector.h"

class QORAutoBaseEdgeReferenceData;
class QORAutoFilletParting;
QORDeclareListPtr(QORAutoBaseEdgeReferenceData);
class QORAutoBasePartingContact;
QORDeclareListPtr(QORAutoBasePartingContact);

/// Faces with numbers: n and -n are a couple.
class QORExport QORAutoBaseFaceCoupleSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseFaceCoupleSet);

 public:
  explicit QORAutoBaseFaceCoupleSet(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBaseFaceCoupleSet() override { Clear(); }
  void Clear();
  void SetFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iNumbers);  // keeps references
  bool ContainsAnyFace(const QORListPtrQORFace& iFaces) const;
  bool ContainsAnyPersistentCell(const QORListPtrQORPersistentFace& iNames) const;
  bool AreCoupled(const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers) const;

 private:
  QORListPtrQORFace _faces;
  QORRawCollint _numbers;
};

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

/// Where a parting touches the part.
class QORExport QORAutoBasePartingContact : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePartingContact);

 public:
  QORAutoBasePartingContact(QORTopOracle* iOracle, QORAutoFilletParting* iParting)
      : QOROracleObject(iOracle), _parting(iParting) {}
  QORAutoFilletParting* GetParting() const { return _parting; }
  void GetCells(QORListPtrQORPersistentCell& oCells) const { oCells = _cells; }
  void SetCells(const QORListPtrQORPersistentCell& iCells, QORPersistentBody* iBody) { _cells = iCells, _body = iBody; }
  QORPersistentBody* GetBody() const { return _body; }
  QORAutoBaseLinkTrack* GetLinkedObject() const { return _track; }
  void SetLinkedObject(QORAutoBaseLinkTrack* iTrack) { _track = iTrack; }

 private:
  QORAutoFilletParting* _parting;
  QORListPtrQORPersistentCell _cells;
  QORPersistentBody* _body = nullptr;
  QORAutoBaseLinkTrack* _track = nullptr;
};
