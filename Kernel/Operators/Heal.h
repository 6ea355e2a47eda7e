#pragma once
// Gaps between neighbouring faces closed.
#include "Topology/Operator.h"

/// Small gaps closed by laying edges anew where the surfaces meet; the surfaces stay.
class QORExport QORTopHealOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopHealOperator);

 public:
  QORTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetTopoHealing(short) {}
  void SetLocalHealing(short) {}
  void SetLocalFitting(short) {}
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }         // preset: the resolution
  void SetEdgesToHeal(const QORListPtrQOREdge& iEdges) { _only = iEdges; }  // preset: all
  int RunOperator() override;                                               // nothing to heal: the result is the input
  /// The edges that keep a gap, and how wide it is.
  void GetEdgesWithGap(QORListPtrQOREdge& ioEdges, QORRawColldouble& ioGaps) const;

 private:
  QORBody* _body;
  QORListPtrQOREdge _only;
  double _tolerance = 0;
  std::vector<std::pair<QOREdge*, double>> _open;
};

QORExport QORTopHealOperator* QORCreateTopHealOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       QORShell* = 0);
