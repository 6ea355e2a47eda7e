#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pnt.hxx>
#include <utility>
#include <vector>

namespace cutting {

/// Boxes round the pieces of an edge or a face, to tell which cells are apart: the box of a ribbon that goes round a
/// part holds all of the part. A ribbon runs along its wall, through all of the same boxes: so pieces of faces lie
/// between two planes, too.
class CellPieces {
 public:
  CellPieces(const TopoDS_Shape& iCell, double iGap);
  bool Meet(const CellPieces& iOther) const;

 private:
  struct Piece {
    Bnd_Box box;
    size_t first;        // of its points, three by three or three in a row
    double stray;        // from these
    gp_XYZ normal = {};  // null: it has none
  };
  std::vector<const Piece*> FindNear(const CellPieces& iOther) const;
  std::pair<double, double> RangeOf(const Piece& iPiece, const gp_XYZ& iWay) const;
  bool IsBeside(const Piece& iOwn, const CellPieces& iOthers, const Piece& iOther) const;
  void Divide(const TopoDS_Edge& iEdge, double iGap);
  void Divide(const TopoDS_Face& iFace, double iGap);

  Bnd_Box _whole;
  std::vector<gp_Pnt> _points;
  std::vector<Piece> _pieces;
};

}  // namespace cutting
