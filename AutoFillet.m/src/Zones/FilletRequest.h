#pragma once
// Zones of a fillet are laid by the kernel, on the part as it is by then. Here is what each of them prepares for that
// call: ribbons their edges and radii, corners how they are closed.
#include <optional>
#include <string>
#include <vector>

#include "AutoBase/Objects.h"
#include "Operators/Fillet.h"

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
  std::vector<QORAutoBaseZone*> ends = {};                  // the ribbons that end there
  std::vector<QORAutoBaseZone*> first = {};                 // of these, the ones that the others run over
  std::string reason = {};                                  // why edges may stay sharp there
  std::vector<QORPersistentVertex*> vertices = {};          // that are closed so: where all meet, or two at a time
  std::optional<QORDynFilletCorner::Closure> closure = {};  // none: the kernel finds one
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
