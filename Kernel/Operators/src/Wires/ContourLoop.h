#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "Ground/SurfaceWalk.h"
#include "Topology/ShapeHistory.h"

namespace skins {

/// A closed loop of new edges on given wires, ready to bound a face on any surface that passes through them.
class ContourLoop {
 public:
  /// Wires in cyclic order; their ends may lie a little apart. The first one gives the direction. Throws
  /// Standard_Failure when they do not close.
  /// With their own edges, which get a curve on the surface, the face is joined to what these edges bound already.
  enum Edges { Copies, Own };
  explicit ContourLoop(const QORShapes& iWires, Edges iEdges = Copies);

  struct Piece {
    TopoDS_Edge old;  // oriented along the loop
    int wire;         // its rank among the given ones, from 0
  };
  const std::vector<Piece>& GetPieces() const { return _pieces; }
  double GetLength() const { return _length; }
  /// Places along the loop, `iPerEdge` on each edge.
  std::vector<gp_Pnt> GetPoints(int iPerEdge) const;

  /// The face inside the loop; its normal is such that it lies on the left of the loop. Adds what became of the wires.
  TopoDS_Face Bound(const SurfacePtr& iSurface, std::vector<QORShapeItem>& ioItems,
                    const std::vector<ContourLoop>& iHoles = {}) const;

 private:
  TopoDS_Wire MakeWire(const SurfacePtr& iSurface, std::vector<QORShapeItem>& ioItems, double& oArea) const;
  TopoDS_Edge MakeEdge(const TopoDS_Edge& iOld, const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) const;

  Edges _edges;
  std::vector<Piece> _pieces;
  double _length = 0;
};

/// The free borders of a skin as closed wires of its own edges, run so that what fills them lies on the left.
QORShapes FreeLoops(const TopoDS_Shape& iSkin);

}  // namespace skins
