#pragma once
#include <unordered_map>
#include <vector>

#include "Maths/Boxes.h"
#include "Topology/Objects.h"

/// Balls that lie in an edge without touching the faces on both of its sides. Beside a step lower than its reach a ball
/// has a foot in the air, or in the matter: no surface of its radius goes over smoothly into both faces.
class HangingBalls {
 public:
  HangingBalls(QORBody* iBody, double iRadius);
  /// Whether balls do so all along an edge, without running into anything else. Where only some of them do, the others
  /// leave a fillet, which mostly goes on to the end. A face also counts where others continue it smoothly.
  bool AreAllAlong(QOREdge* iEdge) const;

 private:
  struct Contact {
    QORMathVector away;  // to the centre of the ball
    bool isFlat;         // no border that it leans on
  };
  bool HasOne(QOREdge* iEdge, double iShare) const;  // a place on the edge
  std::vector<QORFace*> Continue(QORFace* iFace, QORFace* iOther, const QORMathPoint& iNear) const;
  Contact FindContact(const std::vector<QORFace*>& iFaces, const QORMathPoint& iCentre) const;
  bool IsFree(const QORMathPoint& iCentre) const;

  QORBody* _body;
  double _radius;
  std::unordered_map<QORFace*, QORMathBox> _boxes;
  std::unordered_map<QORFace*, std::vector<QORFace*>> _continuations;
};
