#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <algorithm>
#include <source_location>

#include "Topology/ShapeHistory.h"

namespace drafts {

constexpr char kTooLong[] = "To find where these inclined walls meet the part would take too long";

/// The same, but no budget helps: it need not be tried again.
constexpr char kEndless[] = "The search for where these inclined walls meet the part finds no end";

inline bool IsOfTime(const std::string& iReason) { return iReason == kTooLong || iReason == kEndless; }

/// A reason, with its place in this code for the ledger.
struct Why : std::string {
  Why() = default;
  Why(const char* iText, std::source_location iWhere = std::source_location::current())
      : std::string(iText), where(iWhere) {}
  Why(const std::string& iText) : std::string(iText) {}  // of another room
  std::source_location where;

  std::string GetPlace() const {
    const std::string file = where.file_name();
    return file.empty() ? file : file.substr(file.rfind('/') + 1) + ":" + std::to_string(where.line());
  }
};

/// What has been tried with the walls of a solid and came to nothing, in order. Each reason counts once for a wall.
class Refusals {
 public:
  /// Walls that turn about one line go together, so that one of them may keep all others: where that is known it is
  /// told, too.
  void Add(const TopoDS_Shape& iWall, const Why& iWhy, const TopoDS_Shape& iInTheWay = {},
           const TopoDS_Shape& iKeptBy = {}) {
    const auto isKnown = [&](const One& iOne) { return iOne.wall.IsSame(iWall) && iOne.why == iWhy; };
    if (!iWhy.empty() && std::ranges::none_of(_all, isKnown)) _all.push_back({iWall, iWhy, iInTheWay, iKeptBy});
  }
  void Add(const QORShapeFault& iFault) {
    for (const TopoDS_Shape& wall : iFault.cells) Add(wall, iFault.reason);
  }
  /// For callers, who know the faces of a body. The function gives the face that has a shape, or null.
  template <class Refusal, class FaceOf>
  std::vector<Refusal> As(const FaceOf& iFaceOf) const {
    std::vector<Refusal> told;
    for (const One& one : _all)
      if (auto* const wall = iFaceOf(one.wall))
        told.push_back({wall, one.why, IsOfTime(one.why), one.inTheWay.IsNull() ? nullptr : iFaceOf(one.inTheWay),
                        one.why.GetPlace(), one.keptBy.IsNull() ? nullptr : iFaceOf(one.keptBy)});
    return told;
  }

 private:
  struct One {
    TopoDS_Shape wall;
    Why why;
    TopoDS_Shape inTheWay, keptBy;
  };
  std::vector<One> _all;
};

}  // namespace drafts
