#pragma once
// Pieces of the borders of walls, and the inclined surfaces that would hang from them. Normals point out of the part.
#include <cmath>
#include <optional>

#include "DraftSettings.h"
#include "Maths/Constants.h"

class QOREdge;
class QORShell;

/// How the walls of a half of the mold are to lean.
struct WallSlope {
  explicit WallSlope(const DraftSettings& iSettings)
      : pulling(iSettings.pulling),
        up(iSettings.adds ? iSettings.pulling : -iSettings.pulling),
        angle(iSettings.angle * QORPI / 180) {}

  QORMathDirection pulling;
  QORMathDirection up;  // towards the neutral lines
  double angle;         // in radians

  /// Nothing hangs from a line that is nearer to upright. As it comes down to the angle itself, the surface that holds
  /// it swings round ever faster.
  double GetStoppingAngle() const { return angle + 5 * QORPI / 180; }
  bool IsTooSteep(const QORMathVector& iTangent) const {
    return std::abs(iTangent * up) > std::cos(GetStoppingAngle());
  }
  /// By how much a face is inclined more than it must be; 0 where it has the angle, as far as that can be told.
  double Spare(const QORMathVector& iNormal) const {
    const double spare = iNormal * pulling - std::sin(angle);
    return std::abs(spare) < 1e-4 ? 0 : spare;
  }
  /// That of the inclined surface which holds a line. None where the line is nearer to upright than the angle.
  std::optional<QORMathVector> ComputeDraftNormal(const QORMathVector& iTangent) const;
  /// The level way in which the line of an inclined surface runs.
  QORMathDirection Along(const QORMathVector& iNormal) const { return iNormal ^ up; }
};

/// An edge between a wall and a ground, or a piece of it, all of one kind. It runs clockwise round the ground, seen
/// from outside.
struct QORAutoDraftPolyLineSupportEdge {
  enum Kind {
    Reflect = 0,    // the ground is round and too steep here: the surface leaves it farther up
    Landing = 1,    // the wall ends here
    Neutral = 2,    // it hangs from a sharp edge
    AlongDraft = 3  // the edge runs down a ground that has the angle already
  } kind;
  QOREdge* edge;
  QORFace *ground, *wall;
  QORShell* shell;
  double from, to;           // parameters on the edge's curve
  bool isSmooth = false;     // from wall to ground
  bool isFromBelow = false;  // the wall leans the other way, and so hangs from its lower border
  const QORAutoDraftPolyLineSupportEdge* next = nullptr;  // of the same edge, behind it

  /// The one that holds a place on an edge. Null where that is no border of a wall.
  static const QORAutoDraftPolyLineSupportEdge* GetSupportEdgeOfEdge(QOREdge* iEdge, double iParameter);

  // Shares run from 0 at its start to 1 at its end.
  QORMathPoint PointAt(double iShare) const;
  QORMathVector ComputeTangentAtPoint(double iShare) const;
  QORMathVector NormalAt(QORFace* iFace, double iShare) const;  // null where the face has none
  /// Seen along the pull; positive where the line bends round its ground.
  double CurvatureAt(double iShare, const QORMathVector& iPulling) const;
  /// Whether one inclined surface goes on over the next one without a corner.
  bool GoesOnIn(const QORAutoDraftPolyLineSupportEdge& iNext) const;
};
