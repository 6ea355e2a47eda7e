#pragma once
// Which fillets can be laid on a part as it is, where they end and how they meet.
#include <array>
#include <map>
#include <unordered_set>
#include <vector>

#include "Maths/PointVector.h"
#include "SharpEdgeRounding.h"

/// Faces that go on smoothly round a vertex, from one sharp edge to the next.
using SmoothFan = std::vector<QORFace*>;

/// A ball that touches three faces at a corner. The fillets that meet there end in its planes.
struct CornerBall {
  struct Contact {
    SmoothFan fan;  // faces of which one is touched
    QORFace* face;
    QORMathPoint point;
  };
  QORMathPoint centre;
  std::vector<Contact> contacts;
  QOREdge* turn = nullptr;  // the end of a fillet of its own size, in which it turns on the spot; or null

  const QORMathPoint* FindContact(QORFace* iFace) const;  // null: it does not touch the face or its fan
};

/// A corner that no ball closes. A patch does, tangent to the fillets that stop round it.
struct PatchCorner {
  QORVertex* vertex;
  struct Spoke {
    QOREdge* edge;
    std::array<QORFace*, 2> sides;  // the second one is the first one of the next spoke
  };
  std::vector<Spoke> spokes;  // in turning order
};

/// Edges along which one ball rolls without a stop.
struct FilletChain {
  struct Piece {
    SharpEdge edge;  // its first side lies on the same hand all along
    bool forward;
    /// Where the ball lies across a narrow face, and the second side is the one beyond it.
    struct Span {
      QORFace* face = nullptr;
      std::vector<QOREdge*> across = {};  // on its other side
      bool touches = false;               // the ball lies against it, too
      double radius = 0;
      bool steps = false;              // low, from this ridge down to a notch: two balls lie there
      std::array<bool, 2> fades = {};  // its height, at the start or the end of the edge
      double radiusBeyond = 0;         // of the notch
    } span = {};
  };
  struct End {
    QORVertex* vertex = nullptr;
    int ball = -1;            // the number of the ball that it meets, or
    QORFace* face = nullptr;  // the face on which it runs out, or
    double setback = 0;       // how long before the vertex it stops: in a flat wall, or
    int corner = -1;          // at the patch of this corner
    bool fades = false;       // the faces become tangent there: it ends where it has no width left
  };
  std::vector<Piece> pieces;
  bool closed = false;
  std::array<End, 2> ends;
  std::array<SmoothFan, 2> walls;  // the faces that the ball rolls on
};

/// Fillets that are joined by balls: they are laid together or not at all.
struct FilletGroup {
  std::vector<CornerBall> balls;
  std::vector<PatchCorner> corners;
  std::vector<FilletChain> chains;
};

/// What is done where a ball finds no way on.
struct FilletDetours {
  enum Kind {
    None,    // the edges wait for others
    Corners  // a patch closes the corner
  } kind = None;
  std::unordered_set<QORVertex*> open = {};  // corners that no patch has closed
  std::unordered_set<QORFace*> spared = {};  // narrow faces that no fillet can close over
};

struct FilletPlan {
  std::vector<FilletGroup> groups;          // that can be laid now
  std::vector<Rounding::Failure> hindered;  // edges that cannot, each with its reason
  std::vector<QOREdge*> tooLarge;           // those for which a smaller radius may do
  std::vector<QOREdge*> stuck;              // those that no other fillet can help
  std::vector<QOREdge*> awaited;            // those for which others wait
};

/// Balls in corners that have been looked for, by the tags of the faces and of the place, radius and side. They hold as
/// long as these cells are there.
struct KnownBalls {
  struct Ball {
    bool exists;
    QORMathPoint centre;
    std::array<QORMathPoint, 3> contacts;
  };
  std::map<std::array<double, 6>, Ball> balls = {};
};

/// At a corner of mixed convexity the odd edge goes first and runs out on the face opposite; afterwards the other two
/// go on smoothly over its fillet. Where all wait for each other, only the odd ones are laid.
FilletPlan PlanFillets(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const FilletDetours& iDetours,
                       KnownBalls& ioKnown);
