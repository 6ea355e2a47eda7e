#pragma once
// Gaps between neighbouring faces closed.
#include "Topology/Operator.h"

/// Small gaps closed by laying edges anew where the surfaces meet; the surfaces stay.
class QORExport QORTopHealOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopHealOperator);

 public:
  QORTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }         // preset: the resolution
  void SetEdgesToHeal(const QORListPtrQOREdge& iEdges) { _only = iEdges; }  // preset: all
  int RunOperator() override;                                               // nothing to heal: the result is the input
  /// The edges that keep a gap, and how wide it is.
  void GetEdgesWithGap(QORListPtrQOREdge& ioEdges, QORRawColldouble& ioGaps) const;

  // Accepted, without effect.
  void SetTopoHealing(short) {}
  void SetLocalHealing(short) {}
  void SetLocalFitting(short) {}

 private:
  QORBody* _body;
  QORListPtrQOREdge _only;
  double _tolerance = 0;
  std::vector<std::pair<QOREdge*, double>> _open;
};

QORExport QORTopHealOperator* QORCreateTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       QORShell* = 0);

/// Gaps closed and creases smoothed along edges, by bending the faces beside them slightly. Along their other edges
/// faces stay where they are. Nothing to close or to smooth: the result is the input.
class QORExport QORHealing : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHealing);

 public:
  QORHealing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void Add(QOREdge* iEdge, short iContinuity);  // 0 close, 1 also tangent
  void Add(const QORListPtrQOREdge& iEdges, short iContinuity);
  void SetG0Targets(double iSearch, double iTarget) { _search = iSearch, _gapTarget = iTarget; }  // widest gap to close
  void SetG1Targets(double iLargest, double iTarget) { _largest = iLargest, _angleTarget = iTarget; }  // degrees
  void SetDeviationMode(short iOn, double iLargest) { _deviation = iOn ? iLargest : 0; }  // no face moves farther
  void SetFacesToKeep(const QORListPtrQORFace& iFaces) { _frozen.AppendUnique(iFaces); }
  void SetFrozenFaces(const QORListPtrQORFace& iFaces) { _frozen.AppendUnique(iFaces); }
  void SetMovableFaces(const QORListPtrQORFace& iFaces) { _movable = iFaces; }  // preset: all that are not frozen
  int RunOperator() override;

  // What is left along the edges, in the result; angles in degrees.
  double GetG0MaxError() const;
  double GetG1MaxError() const;
  double GetG0Error(QOREdge* iEdge) const;  // an edge of the body or of the result
  double GetG1Error(QOREdge* iEdge) const;
  long GetEdgeStatus(QOREdge* iEdge, bool& oDone) const;  // negative: the edge was not given
  void GetOpenEdges(QORListPtrQOREdge& ioEdges) const;    // those of the body that miss their targets

  // Accepted, without effect.
  void SetWithHealingTopo(short) {}
  void SetSearchMode(int) {}

 private:
  struct Entry {
    QOREdge *edge, *image;
    short continuity;
    double gap, angle;
    bool done;
  };
  const Entry* Find(QOREdge* iEdge) const;
  void Judge(Entry& ioEntry, QORBody* iBody) const;  // by its image there

  QORBody* _body;
  std::vector<Entry> _edges;
  QORListPtrQORFace _frozen, _movable;
  double _search = 0, _gapTarget = 0, _largest = 5, _angleTarget = 0.5, _deviation = 0;
};

QORExport QORHealing* QORCreateHealing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);

/// Edges of a shell made tangent and gap-free.
class QORExport QORAdvGenericHealing : public QORHealing {
  QORVUXDeclareMetaClass(QORAdvGenericHealing);

 public:
  explicit QORAdvGenericHealing(QORBody* iBody, QORShell* = 0);
  void SetAngle(double iDegrees) { SetG1Targets(iDegrees, 0.5); }              // sharper edges stay as they are
  void SetFaces(const QORListPtrQORFace& iFaces) { SetMovableFaces(iFaces); }  // only these may change
  void AddEdge(QOREdge* iEdge) { Add(iEdge, 1); }

  // Accepted, without effect.
  void SetOption(int) {}
};
