#pragma once
#include "Maths/PointVector.h"
#include "Operators/BallRoller.h"

/// Where the ball that rounds an edge lies against a skin.
struct FilletContact {
  QOREdge* edge = nullptr;
  int side = 0;       // of the edge, as its way has it; the partner is the contact on the other one
  int convexity = 0;  // of the edge
  double share = 0;   // 0 … 1 along it
  double radius = 0;  // 0: the edge stays sharp
  QORMathPoint onEdge = {}, centre = {};
  QORBallContact at = {};
  int piece = 0;            // 1 and 2: the sides of an edge at which a skin meets itself
  bool isInCorner = false;  // it borders the fill of a corner, and has no partner

  /// An edge across a skin that has a fillet, too, and what share of both radii fits between them. With less than 1,
  /// the wall behind the skin is thinner than two radii, or the step between the edges too low.
  struct Neighbour {
    QOREdge* edge = nullptr;
    int convexity = 0;
    double room = 2;
  };
  Neighbour across = {};  // on this skin
  Neighbour behind = {};  // on that on the other side of the edge

  bool HasBall() const { return at.status != QORBallContact::NoBall; }
  bool IsOnFace() const { return at.status == QORBallContact::OnFace; }
};

/// At a share of the way from one to the next of a row.
FilletContact Between(const FilletContact& iOne, const FilletContact& iOther, double iShare);
