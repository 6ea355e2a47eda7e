#pragma once
// What bodies have in common, and small questions about cells.
#include "Topology/Operator.h"

class QORSurParam;

/// Codes of positions.
enum QORLocation { QORLocationInner = -1, QORLocationOuter = 1, QORLocationOn = 2 };

/// One domain for each isolated point, section curve, common stretch of wires and overlap of faces. Section wires run
/// so that the left side on body 1 is the one to which the normals of body 2 point. No result when the bodies are
/// apart, nor for a face wholly inside a solid. The cells know on which cells of both bodies they lie.
QORExport QORTopOperator* QORCreateTopIntersect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1,
                                                QORBody* iBody2);
inline QORTopOperator* QORPGMCreateTopIntersect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1,
                                                QORBody* iBody2) {
  return QORCreateTopIntersect(iFactory, iData, iBody1, iBody2);
}

/// A group of faces on one side of the shell that disconnected them.
using QORFaceGroups = std::vector<QORListPtrQORFace>;

class QORExport QORTopologicalOperator {
 public:
  QORTopologicalOperator(QORGeoFactory* iFactory, QORVUXJournalList* iJournal, QORBody* = 0, void* = 0)
      : _factory(iFactory), _data(nullptr, iJournal) {}
  QORTopologicalOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* = 0, void* = 0)
      : _factory(iFactory), _data(iData) {}
  ~QORTopologicalOperator();

  int CalculatePosition(QORFace* iFace, const QORSurParam& iPlace, void* = 0) const;  // a QORLocation
  bool IsIntersecting(QORBody* iBody1, QORBody* iBody2) const;                        // distance at most the resolution
  /// One vertex afterwards: every edge that ends at the second one ends at the first. With a body only its edges.
  QORVertex* MergeVertices(QORVertex* iKept, QORVertex* iGone, int = 0, QORBody* iBody = 0, void* = 0) const;
  /// The cells on which the vertex lies, by its links.
  void GetAllCellSupports(QORVertex* iVertex, int, QORListPtrQORCell& ioCells) const;
  void RemoveBody(QORBody* iBody) const;  // from its factory

  // A shell cut by another one: intersect, disconnect, read the groups, clean.
  int IntersectShells(QORShell* iShell, QORShell* iCutter, QORListPtrQORBody& ioResults);  // common wires; their number
  int DisconnectShell(QORShell* iShell, QORBody* iIntersection);                           // 0 done
  /// Faces by connected part, and the position of each part against the cutter.
  void GetDisconnectedShellPartition(QORFaceGroups& ioGroups, QORRawCollint& ioLocations) const;
  void CleanDisconnectInfo();

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORShell* _cutter = nullptr;
  QORFaceGroups _groups;
  QORRawCollint _locations;
  QORBody* _parts = nullptr;
};

QORExport QORTopologicalOperator* QORCreateTopologicalOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* = 0);
