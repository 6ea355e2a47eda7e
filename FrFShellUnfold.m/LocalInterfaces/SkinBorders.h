#pragma once
#include <vector>

#include "Base/CellLists.h"
#include "InnerEdges.h"
#include "UnfoldMesh.h"

/// Tells whether a shell can be laid flat as it is. A flat shape has one outer border, which turns once round, and its
/// holes turn the other way. What a shell turns along its borders and bends inside sums up to that by itself, so a ring
/// such as a tube shows by a border that does not turn, or by a hole that hides more than the shell itself bends.
class SkinBorders {
 public:
  SkinBorders(const UnfoldMesh& iMesh, QORBody* iBody);

  bool MustBeTorn() const { return _hasHandle || Verdict(_turns, _bend).mustBeTorn; }
  /// All borders but one are holes: it lies flat as a bag does, strained, when no edge leads to them.
  bool IsBag() const { return !_hasHandle && Verdict(_turns, _bend).isBag; }
  /// The shortest ways along inner edges from one border to another that would mend it, as far as there are any.
  void GetEdgesToTear(QORListPtrQOREdge& ioEdges) const;
  /// One on each border that no flat shape has, and on the outer one: tears must lead from one to another. Of a bag,
  /// one on its border and one inside.
  std::vector<QORVertex*> GetVerticesToJoin() const;
  /// Sharp edges that hold nearly all of what bends the shell two ways, such as the corners of a tray: torn there, it
  /// lies flat without strain. None when the faces themselves are bent so.
  void GetBentEdges(QORListPtrQOREdge& ioEdges) const;
  /// Ways from the border to where a shell is strained most that overlaps itself when it lies flat, as deep bags do.
  /// `iStrains`: of the triangles of the mesh; `iShare`: where there is so much of the most, a way leads, too. None
  /// when no vertex is left to which a tear could lead.
  void GetTearsForStrain(const std::vector<double>& iStrains, double iShare, QORListPtrQOREdge& ioEdges) const;
  const std::vector<std::vector<int>>& GetLoops() const { return _loops; }  // vertices of the mesh, the outer one first
  /// One of them in a plane, the shape on its left: with its own lengths and turns, but for what keeps it from closing.
  std::vector<QORMathPoint> LayOut(size_t iLoop) const;

 private:
  const UnfoldMesh& _mesh;
  QORBody* _body;
  std::vector<std::vector<int>> _loops;
  std::vector<double> _angles, _anglesAt;  // of each triangle corner, and of all at a vertex
  std::vector<double> _turns;              // of each loop; a full one is 1
  std::vector<double> _bends;              // what is missing to a full turn at each inner vertex, in radians
  double _bend = 0;                        // all of them in turns, either way
  bool _hasHandle = false;

  struct Verdict {
    Verdict(const std::vector<double>& iTurns, double iBend);
    int outer = -1;             // which border that is, if any
    std::vector<char> isWrong;  // borders that no flat shape has
    bool mustBeTorn, isBag;
  };
  using Vertices = std::vector<std::vector<QORVertex*>>;
  Vertices GetVerticesOnBorders() const;  // of the shell
  static std::vector<QOREdge*> FindWayToTear(const InnerEdges& iInner, const Vertices& iVerticesOn,
                                             const std::vector<char>& iIsWrong);
  std::pair<double, double> TakeBendsOn(const std::vector<QOREdge*>& iEdges, std::vector<double>& ioBends) const;
  std::vector<QOREdge*> FindCutsOfHandles() const;
  void MeasureAngles();
  void FindLoops();
  void Judge();
};
