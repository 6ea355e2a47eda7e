#pragma once
// Where the fillets of a body would lie, without laying any: a ball rolls along an edge, and each place of its way
// tells where it touches the faces on both sides.
//
//   QORBallRoller roller(body);
//   for (QOREdge* edge : edges)
//     for (const QORBallPlace& place : roller.Roll(edge, 2).places)
//       if (place.HasBall()) Draw(place.contacts[0].point, place.contacts[1].point);
#include <array>
#include <limits>
#include <memory>
#include <vector>

#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"

class QORBody;
class QOREdge;
class QORFace;

struct QORBallContact {
  enum Status {
    NoBall,  // none of this radius lies against both sides
    Beyond,  // it would touch the face beyond a sharp or a free border
    OnFace
  } status = NoBall;
  QORFace* face = nullptr;  // over smooth borders the ball goes on from one to the next
  QORSurParam place = {};
  QORMathPoint point = {};    // without a ball: on the edge; place and normal likewise
  QORMathVector normal = {};  // unit, as oriented in the shell: into the matter of a solid
};

/// The ball in a plane across the edge.
struct QORBallPlace {
  bool HasBall() const { return contacts[0].status != QORBallContact::NoBall; }
  double share;  // 0 … 1: where on the edge
  QORMathPoint onEdge, centre;
  std::array<QORBallContact, 2> contacts;  // in the order of the sides
};

struct QORBallWay {
  std::array<QORFace*, 2> sides = {};  // beside the edge; null when there are not two
  int convexity = 0;                   // 0: no ball lies there
  std::vector<QORBallPlace> places = {};
};

/// What it needs of the faces is made ready once. For one thread; the body must stay as it is.
class QORExport QORBallRoller {
 public:
  explicit QORBallRoller(QORBody* iBody);
  ~QORBallRoller();
  /// As QORTopSharpness has it; 0 where the faces go on smoothly or are not two.
  int GetConvexity(QOREdge* iEdge);
  /// As many places as the bends of the edge ask for, both ends among them, no farther apart than a step. Radius 0: the
  /// edge as it is, without balls.
  QORBallWay Roll(QOREdge* iEdge, double iRadius, double iStep = std::numeric_limits<double>::infinity());

 private:
  class Work;
  std::unique_ptr<Work> _work;
};
