#pragma once
// Bodies cut into sets of faces, for those who decide themselves what stays.
#include <vector>

#include "Topology/Operator.h"

class QORPersistentBody;
class QORTopOracle;
class QORAutoBaseThreadContext;

/// Connected faces between cuts.
class QORExport QORAutoBaseSplitFaceSet {
 public:
  int GetLocation() const { return _location; }
  void GetFaceList(QORListPtrQORFace& ioFaces, QORRawCollint& ioOrientations) const;
  void GetEdgeList(QORListPtrQOREdge& ioEdges) const { ioEdges.Append(_edges); }  // all edges of these faces
  bool IsIntersectedBy(QORBody* iCutter, QORVUXJournalList* = 0) const { return _cutters.Locate(iCutter) > 0; }

 private:
  friend class QORAutoBaseSplitUtilities;
  int _location = 0;
  QORListPtrQORFace _faces;
  std::vector<int> _orientations;
  QORListPtrQOREdge _edges;
  QORListPtrQORBody _cutters;  // those that cut it off
};

QORDeclareListPtr(QORAutoBaseSplitFaceSet);

/// Sets are new objects, the caller's. Results are new bodies, not frozen; null when a body cannot be cut.
class QORExport QORAutoBaseSplitUtilities {
 public:
  explicit QORAutoBaseSplitUtilities(QORTopOracle* = 0, QORAutoBaseThreadContext* = 0) {}

  /// A ribbon cut at its ends. Location -1: the set between the cutters; with one cutter, or when both ends meet the
  /// same neighbour, the largest; 1: the others. Without cutters each connected set is -1.
  QORBody* MultiIntersectAndDisconnect(QORVUXJournalList* ioJournal, QORBody* iRibbon,
                                       const QORListPtrQORBody& iCutters, QORListPtrQORAutoBaseSplitFaceSet& ioSets,
                                       QORListPtrQOREdge& ioCut, bool& ioSameNeighbour) const;

  QORBody* MultiIntersectAndDisconnect(QORVUXJournalList* ioJournal, QORPersistentBody* iRibbon,
                                       const QORListPtrQORBody& iCutters, QORListPtrQORAutoBaseSplitFaceSet& ioSets,
                                       QORListPtrQOREdge& ioCut, bool& ioSameNeighbour) const;

  /// Sets of the solid by their place against the parting (QORLocation, 10 = coinciding), sets of the parting by theirs
  /// against the solid: 1 outside, -1 inside, 0 coinciding. Coinciding faces stand side by side, pair after pair.
  QORBody* IntersectAndDisconnect(QORVUXJournalList* ioJournal, QORBody* iSolid, QORBody* iParting,
                                  QORListPtrQORAutoBaseSplitFaceSet& ioOfSolid,
                                  QORListPtrQORAutoBaseSplitFaceSet& ioOfParting,
                                  QORListPtrQORFace& ioCoinciding) const;

  /// For each side of a parting: [0] the skins there, closed by the faces that the parting puts into the solid, [1] the
  /// skins across, closed by the same faces. Nothing on one side: the parting cannot be used.
  void AutoFilletPartingSplit(QORBody* iSolid, QORBody* iParting, QORBody* oPlus[2], QORBody* oMinus[2],
                              QORBody*& oParting, QORVUXJournalList*& ioJournal, QORListPtrQOREdge& ioCut,
                              QORListPtrQORFace& ioMade) const;

 private:
  static QORAutoBaseSplitFaceSet* MakeSet(QORBody* iBody, const std::vector<QORFace*>& iFaces, int iLocation);
};
