#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <map>
#include <memory>
#include <tuple>

#include "Middle/Sides/DepthField.h"
#include "Middle/Sides/Meeting.h"

namespace middles {

/// The surfaces on which middles were laid. Where sides are divided or built in another way, most of their faces ask
/// for the same ones again.
class MiddleStore {
 public:
  explicit MiddleStore(const walls::Sides& iSides) : _sides(iSides) {}
  const walls::Sides& GetSides() const { return _sides; }

  /// The surface of a face, moved into the matter. Null where it cannot be.
  const Foot& GetMoved(int iFace, double iDepth);

  struct Request {
    int face;
    double depth = 0;           // above 0: a spline about so deep, whatever the face is
    bool hasRoundBends = true;  // else bends whose sides were rounded apart get splines
  };
  struct Built {
    Foot middle;  // null: there is none
    double depth = 0;
    bool isRoundBend = false;  // between sides of a bend that were rounded apart
  };
  /// The middles of faces of a side. Works on all cores.
  std::vector<Built> Build(const walls::Side& iSide, const std::vector<Request>& iRequests);
  /// Those that were laid so far.
  size_t CountSplines() const { return _splines.size(); }

 private:
  using Key = std::tuple<int, double, bool>;
  using SplineKey = std::tuple<int, double, const DepthField*>;
  void BuildPlain(const std::vector<Request>& iRequests);
  void BuildSplines(const std::vector<SplineKey>& iWanted);
  const DepthField* FieldOf(const walls::Side& iPart);

  const walls::Sides& _sides;
  std::map<std::pair<int, double>, Foot> _moved;
  struct Plain {
    Built built;
    bool isSpline;
  };
  std::map<Key, Plain> _plain;
  std::map<SplineKey, Foot> _splines;
  std::map<walls::Side, std::unique_ptr<const DepthField>> _fields;  // by faces that join smoothly
};

}  // namespace middles
