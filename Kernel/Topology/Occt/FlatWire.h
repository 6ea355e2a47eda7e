#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Pnt2d.hxx>
#include <memory>
#include <optional>
#include <vector>

#include "Base/Export.h"

/// Edges as they lie in the parameters of a face. Nearly all borders are plainly in order, and nearly all places
/// plainly inside or outside: the poles of the curves prove that in a fraction of the time in which OCCT samples and
/// intersects them. What they do not prove is left open here, for OCCT to decide.
class QORExport QORFlatWire {
 public:
  /// The edges need not hang together for FindCrossing.
  QORFlatWire(const TopoDS_Wire& iWire, const TopoDS_Face& iFace);
  QORFlatWire(QORFlatWire&&);
  ~QORFlatWire();

  /// As BRepCheck_Wire::SelfIntersect, which is asked about the doubtful edges alone: two edges that cross, the second
  /// one null where an edge crosses itself, or none.
  std::vector<TopoDS_Edge> FindCrossing() const;
  /// Proved: it passes each of its vertices once, and is closed in the parameters, too.
  bool IsPlainLoop() const;
  /// Proved: it has no place in common with another one.
  bool IsApartFrom(const QORFlatWire& iOther) const;

  /// Of a closed one that does not cross itself: whether it runs clockwise, as its edges are oriented.
  std::optional<bool> IsHole() const;
  /// Whether a place lies within a closed one, whichever of its parameters on a closed surface are given. None where it
  /// is about as near as given.
  std::optional<bool> Encloses(const gp_Pnt2d& iPlace, double iNear) const;
  std::optional<bool> Encloses(const QORFlatWire& iApart) const;

 private:
  struct Data;
  std::unique_ptr<Data> _data;
};

/// The same for all wires of a face.
class QORExport QORFlatFace {
 public:
  explicit QORFlatFace(const TopoDS_Face& iFace);
  /// Whether a place lies within it, as far as that is proved. None where it is about as near to the border as given.
  std::optional<bool> Holds(const gp_Pnt2d& iPlace, double iNear) const;

 private:
  struct Loop {
    QORFlatWire wire;
    std::optional<bool> isHole;
  };
  std::vector<Loop> _loops;
};
