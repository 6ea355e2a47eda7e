#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopLoc_Location.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// From some 100 m off the origin on, OCCT loses curves in which shapes meet, for coordinates have too few digits left
/// there. So it cuts them at the origin:
///
///   HomeStay home(shapes);
///   … cut home.Moved(one) by home.Moved(other) …
///   home.Return(result);
///   for (const TopoDS_Shape& image : cut.Modified(home.Moved(cell))) use(home.Returned(image));
///
/// What the cut has left alone comes back as the very same cell. Near the origin nothing is moved.
class HomeStay {
 public:
  HomeStay() = default;
  explicit HomeStay(const QORShapes& iShapes);
  bool IsAway() const { return !_home.IsIdentity(); }  // the shapes are
  TopoDS_Shape Moved(const TopoDS_Shape& iShape) const { return iShape.Moved(_home); }

  /// Brings back what was made at the origin, all at once: its parts go on sharing their own.
  void Return(const TopoDS_Shape& iMade);
  TopoDS_Shape Returned(const TopoDS_Shape& iPart) const;  // of what was brought back
  QORShapes Returned(QORShapes iParts) const;
  QORShapeHistory Returned(const QORShapeHistory& iHistory) const;  // of the cut

 private:
  TopLoc_Location _home;  // none near the origin
  QORShapeHistory _returned;
};

}  // namespace cutting
