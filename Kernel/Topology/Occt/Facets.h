#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// A faceted face has triangles in place of a surface. Its edges are polylines: their curve has a corner at each point,
// and a polygon tells which corners of the triangles these are.
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_GTrsf.hxx>
#include <gp_XYZ.hxx>
#include <vector>

#include "Base/Export.h"

struct QORFacet {
  gp_XYZ corners[3];
  gp_XYZ Middle() const { return (corners[0] + corners[1] + corners[2]) / 3; }
  /// Twice the area long; on the side of the surface normal of an exact face.
  gp_XYZ Normal() const { return (corners[1] - corners[0]) ^ (corners[2] - corners[0]); }
};

QORExport bool QORIsFaceted(const TopoDS_Shape& iCell);   // false for anything but a face
QORExport bool QORHasFacets(const TopoDS_Shape& iShape);  // in one of its faces

/// The triangles of a faceted face, in order; none of an exact one.
QORExport std::vector<QORFacet> QORFacetsOf(const TopoDS_Shape& iFace);
/// The largest one: it stands for the face where one place is wanted.
QORExport QORFacet QORLargestFacet(const TopoDS_Shape& iFace);

/// Whether the triangles of each faceted face fit together, and end at its edges and nowhere else.
QORExport bool QORAreFacetsSound(const TopoDS_Shape& iShape);

/// The facets of one face along one of its edges.
class QORExport QORFacetBorder {
 public:
  QORFacetBorder() = default;
  QORFacetBorder(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace);
  bool IsEmpty() const { return _pieces.empty(); }
  /// Unit normal beside a place of the edge. False where a facet has none.
  bool GetNormal(double iParam, gp_XYZ& oNormal) const;
  /// How far the face turns there from one facet to the next: an edge at which it turns no more is a smooth one.
  double GetTurn(double iParam) const { return _pieces[Locate(iParam)].turn; }

 private:
  struct Piece {
    double last;  // parameter
    gp_XYZ normal;
    double turn = 0;
  };
  size_t Locate(double iParam) const;
  std::vector<Piece> _pieces;
};

/// A faceted face of another size, on the images of its edges.
TopoDS_Shape QORResizedFacets(const TopoDS_Shape& iFace, const gp_GTrsf& iSize,
                              const TopTools_DataMapOfShapeShape& iImages);

/// OCCT leaves triangles out when it copies a cell without its children. Faceted cells get theirs back.
void QORKeepFacets(const TopoDS_Shape& iOriginal, const TopoDS_Shape& ioCopy);
