#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Surface.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Pnt.hxx>
#include <gp_Pnt2d.hxx>
#include <vector>

namespace offsets {

/// Why a face has no offset: it would run through itself.
constexpr char kBendsTightly[] = "The face bends more tightly here than it is to move";

/// How much a piece of a surface keeps of its width when it moves along its normal: 1 on a plane, 0 where it folds,
/// less where it is turned back.
double LeastStretch(const Geom_Surface& iSurface, gp_Pnt2d iPlace, double iWay);

/// The places of a face that a move turns back, the farthest first. Its border is told by the parameters of the surface
/// that moves: the face may be the moved one.
std::vector<gp_Pnt2d> FindTurnedBack(const TopoDS_Face& iFace, const Handle(Geom_Surface) & iSurface, double iWay);

/// How near a place that has moved this far may come to what it has left. Nearer ones tell that something folds.
double LeastAfter(double iWay);

/// Whether the face folds there by more than is nothing.
bool Folds(const TopoDS_Face& iFace, const Handle(Geom_Surface) & iSurface, double iWay,
           const std::function<bool(const gp_Pnt&)>& iIsTooNear);

}  // namespace offsets
