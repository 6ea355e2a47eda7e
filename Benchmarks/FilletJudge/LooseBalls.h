#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "Maths/Boxes.h"
#include "Topology/Objects.h"

/// Balls beside an edge that do not lie against two faces, so that no surface of their radius goes over smoothly into
/// both. Beside a step lower than its reach a ball has a foot in the air, or in the matter. In a pocket too narrow for
/// it, it is pushed aside and leans on edges.
class LooseBalls {
 public:
  LooseBalls(QORBody* iBody, double iRadius);
  /// Whether there are only such along an edge. Where some of them are loose, the others leave a fillet, which mostly
  /// goes on to the end.
  bool AreAllAlong(QOREdge* iEdge) const;

 private:
  struct Contact {
    QORMathVector away;  // to the centre of the ball
    bool isFlat;         // no border that it leans on
  };
  bool HasOne(QOREdge* iEdge, double iShare) const;  // a place on the edge
  bool Hangs(QORMathPoint iCentre, QORFace* iOne, QORFace* iOther) const;
  bool Leans(const QORMathPoint& iCentre) const;
  std::optional<QORMathPoint> PushAside(QORMathPoint iCentre) const;  // until it is free
  std::vector<QORFace*> Continue(QORFace* iFace, QORFace* iOther, const QORMathPoint& iNear) const;
  std::vector<QORFace*> FacesNear(const QORMathPoint& iCentre, double iReach) const;
  Contact FindContact(const std::vector<QORFace*>& iFaces, const QORMathPoint& iCentre) const;

  double _radius;
  QORBody* _body;
  std::unordered_map<QORFace*, QORMathBox> _boxes;
  std::unordered_map<QORFace*, std::vector<QORFace*>> _continuations;
};
