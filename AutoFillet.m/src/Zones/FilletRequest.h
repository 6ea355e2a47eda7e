#pragma once
// Zones of a fillet are laid by the kernel, on the part as it is by then. Here is what each of them prepares for that
// call: ribbons their edges and radii, corners which ribbons go first and where they stop when nothing closes them.
#include <string>
#include <vector>

#include "AutoBase/Objects.h"
#include "Maths/PointVector.h"

class QORAutoBaseZone;

struct FilletRequest {
  /// An edge of the part as it was given, by name.
  struct Edge {
    QORPersistentEdge* name;
    double radius;
    bool isConvex;
  };
  std::vector<Edge> edges = {};  // of a ribbon
  bool isOverWall = false;       // over the whole top of one, from side to side

  // Of a corner.
  std::vector<QORAutoBaseZone*> first = {};  // ribbons that others run over, once these are laid
  struct Stop {
    QORMathPoint place;     // on the edge of a ribbon
    QORMathVector inwards;  // along it, away from the corner
    QORAutoBaseZone* ribbon;
  };
  std::vector<Stop> stops = {};  // each where the ball last rolls free of its neighbours

  std::string reason = {};  // why nothing could be prepared
};

/// A zone with a request.
class QORAutoFilletRequester {
 public:
  virtual ~QORAutoFilletRequester() = default;
  FilletRequest& GetRequest() { return _request; }
  const FilletRequest& GetRequest() const { return _request; }
  /// Null for zones that are sewn as they were built.
  static QORAutoFilletRequester* Of(QORAutoBaseZone* iZone);

 private:
  FilletRequest _request;
};
