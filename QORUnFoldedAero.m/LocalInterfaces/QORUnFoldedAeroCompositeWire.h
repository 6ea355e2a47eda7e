#pragma once
#include <algorithm>
#include <memory>
#include <vector>

#include "Topology/CompositeCurve.h"

/// A wire by its length: from 0 at its start, along its edges. On a closed wire lengths wrap round.
class QORUnFoldedAeroCompositeWire {
 public:
  /// Raises when the body is not one wire.
  explicit QORUnFoldedAeroCompositeWire(QORBody* iWire);

  QORBody* GetBody() const { return _body; }
  QORWire* GetWire() const { return _wire; }
  bool IsClosed() const { return _closed; }
  double GetLength() const { return _length; }
  int GetNbEdges() const { return int(_joints.size()) - 1; }
  /// Where edge i, from 0, begins; the last one is the length of the wire.
  double GetJoint(int i) const { return _joints[size_t(i)]; }
  int GetEdgeAt(double iPlace) const;  // from 0; at a joint the later one
  /// What is left of an edge from a place on. On a closed wire that may lie on a further round.
  struct Leg {
    int edge;
    double to, before;  // before: the length of earlier rounds
  };
  Leg GetLeg(double iFrom) const;

  QORMathPoint GetPoint(double iPlace) const;
  QORMathVector GetTangent(double iPlace) const;  // unit, in travel direction
  // The edge's own curve and the parameter on it.
  QOREdgeCurve* GetCurve(int iEdge) const { return _curve->GetCurve(iEdge); }
  short GetOrientation(int iEdge) const { return _curve->GetOrientation(iEdge); }  // of the curve, against the wire
  double GetParam(double iPlace, int iEdge) const;
  double GetParam(double iPlace, const Leg& iLeg) const {
    return GetParam(std::max(iPlace - iLeg.before, 0.), iLeg.edge);
  }
  double GetPlace(int iEdge, double iParam) const;

  /// The place nearest to a point. Behind is what the point lies beyond it by: 0 when it stands at a right angle to the
  /// wire, else it lies so far past the end.
  double Project(const QORMathPoint& iPoint, double* oBehind = nullptr) const;
  /// All places in a plane, ascending.
  std::vector<double> Cross(const QORMathPoint& iOrigin, const QORMathVector& iNormal) const;

 private:
  struct Release {
    template <class T>
    void operator()(T* iObject) const {
      iObject->Remove();
    }
  };
  struct Sample {
    double place;
    QORMathPoint point;
  };
  double Wrap(double iPlace) const;
  double Reach(const QORMathPoint& iPoint, double iPlace) const {  // how far the point lies ahead
    return (iPoint - GetPoint(iPlace)) * GetTangent(iPlace);
  }

  QORBody* _body;
  QORWire* _wire = nullptr;
  std::unique_ptr<QORFrFCompositeCurve, Release> _curve;
  std::unique_ptr<QORFrFCompositeCurveMapping, Release> _mapping;
  double _length = 0;
  bool _closed = false;
  std::vector<double> _joints;
  std::vector<Sample> _samples;
};
