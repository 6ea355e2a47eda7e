#pragma once
// Which fillets can be laid on a part as it is, where they end and how they meet.
#include <array>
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

/// Edges along which one ball rolls without a stop.
struct FilletChain {
  struct Piece {
    SharpEdge edge;  // its first side lies on the same hand all along
    bool forward;
  };
  struct End {
    QORVertex* vertex = nullptr;
    int ball = -1;            // the number of the ball that it meets, or
    QORFace* face = nullptr;  // the face on which it runs out
  };
  std::vector<Piece> pieces;
  bool closed = false;
  std::array<End, 2> ends;
  std::array<SmoothFan, 2> walls;  // the faces that the ball rolls on
};

/// Fillets that are joined by balls: they are laid together or not at all.
struct FilletGroup {
  std::vector<CornerBall> balls;
  std::vector<FilletChain> chains;
};

struct FilletPlan {
  std::vector<FilletGroup> groups;          // that can be laid now
  std::vector<Rounding::Failure> hindered;  // edges that cannot, each with its reason
  std::vector<QOREdge*> tooLarge;           // those for which a smaller radius may do
};

/// At a corner of mixed convexity the odd edge goes first and runs out on the face opposite; afterwards the other two
/// go on smoothly over its fillet. Where all wait for each other, only the odd ones are laid.
FilletPlan PlanFillets(QORBody* iBody, const std::vector<SharpEdge>& iEdges);
