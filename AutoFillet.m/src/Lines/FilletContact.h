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
  int piece = 0;           // 1 and 2: the sides of an edge at which a skin meets itself
  bool isCrowded = false;  // it lies within the fillet of another edge: the wall has no room for both
};
