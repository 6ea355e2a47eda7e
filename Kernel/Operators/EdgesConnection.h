#pragma once
#include <memory>
#include <vector>

#include "Geometry/Curves.h"
#include "Topology/Operator.h"

QORDeclareListPtr(QORCrvParam);

struct QORTopEvalEquation {
  enum QORTopEvalEquationType { QORBarycentric = 0, QORDistance = 2 };
};
struct QORTopEvalQuality {
  enum QORTopEvalQualityType { QORQuality0 = 0, QORQuality2 = 2 };
};
struct QORTopEdgesConnectionBuilder {
  enum QORTopEdgesConnectionBuilderType { QORBuildWire = 0, QORBuildMatches = 1 };
};

/// One place on each of several chains that run along each other.
class QORExport QORTopEdgesNUpletResult {
 public:
  struct Place {
    QOREdge* edge;
    QORCrvParam param;
    QORFace* face = nullptr;
    int side = 0;
  };
  explicit QORTopEdgesNUpletResult(std::vector<Place> iPlaces) : _places(std::move(iPlaces)) {}
  // One entry for each chain, in the order in which they were given.
  long GetNUplet(QORListPtrQORCurve& ioCurves, QORListPtrQORCrvParam& ioParams);  // the parameters live with this
  long GetNUpletEdges(QORListPtrQOREdge& ioEdges) const;
  long GetNUpletFaces(QORListPtrQORFace& ioFaces, QORRawCollint& ioSides) const;

 private:
  std::vector<Place> _places;
};
QORDeclareListPtr(QORTopEdgesNUpletResult);

class QORExport QORTopEdgesConnectionResult {
 public:
  QORTopEdgesConnectionResult(std::vector<std::unique_ptr<QORTopEdgesNUpletResult>> iMatches, QORBody* iWire)
      : _matches(std::move(iMatches)), _wire(iWire) {}
  long GetResultList_N_Uplets(QORListPtrQORTopEdgesNUpletResult& ioMatches) const;  // ordered along the first chain
  long GetResultBody(QORBody*& oWire) const;  // through the weighted means; null when nothing faces

 private:
  std::vector<std::unique_ptr<QORTopEdgesNUpletResult>> _matches;
  QORBody* _wire;
};

/// Finds the places where chains of edges face each other, and the wire midway between them.
class QORExport QORTopEdgesConnection : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopEdgesConnection);

 public:
  QORTopEdgesConnection(QORGeoFactory* iFactory, const QORTopData& iData, bool iMakesWire)
      : QORTopOperator(iFactory, iData), _makesWire(iMakesWire) {}
  int AddEdges(const QORListPtrQOREdge& iEdges, double iWeight, QORVertex* = 0);  // 0: the chain is accepted
  int AddFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iSides);     // of the last chain, edge by edge
  using QORTopOperator::GetResult;
  long GetResult(QORTopEdgesConnectionResult*& oResult);  // the caller's to delete
  int RunOperator() override;

 private:
  struct Chain {
    std::vector<QOREdge*> edges;
    double weight;
    std::vector<QORFace*> faces;
    std::vector<int> sides;
  };
  std::vector<Chain> _chains;
  std::vector<std::vector<QORTopEdgesNUpletResult::Place>> _matches;
  bool _makesWire, _done = false;
};
/// The builder type tells whether the run makes a wire (0) or matches only (1).
QORExport QORTopEdgesConnection* QORCreateTopEdgesConnection(
    QORGeoFactory* iFactory, const QORTopData& iData, QORTopEvalEquation::QORTopEvalEquationType iEquation,
    QORTopEvalQuality::QORTopEvalQualityType iQuality,
    QORTopEdgesConnectionBuilder::QORTopEdgesConnectionBuilderType iBuilder);

/// An open wire midway between two chains of edges of a body that face each other, with their corners.
class QORExport QORMiddleWireOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORMiddleWireOpe);

 public:
  QORMiddleWireOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void AppendEdgeSets(const QORListPtrQOREdge& iFirst, const QORListPtrQOREdge& iSecond);
  int RunOperator() override;

 private:
  std::vector<std::vector<QOREdge*>> _sets;  // in pairs
};
QORExport QORMiddleWireOpe* QORCreateMiddleWireOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
