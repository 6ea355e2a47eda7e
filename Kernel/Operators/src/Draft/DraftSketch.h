#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <utility>
#include <vector>

#include "Draft/DraftModel.h"

namespace drafts {

class Tries;

/// A line round inclined walls.
struct Line {
  enum Kind {
    Neutral = 1,  // a sharp edge from which they hang
    Reflect = 2,  // where they leave a round face that is inclined enough beyond
    Landing = 3   // where they end
  } kind;
  std::vector<gp_Pnt> points;
  gp_Vec normal;       // of the face beside them, out of the part
  TopoDS_Face face{};  // beside a wall that turns, or the wall itself, of one that hangs; of the part as it was
};

/// The same on a solid that is drafted, round those of its faces that the draft has inclined.
std::vector<Line> LinesRound(const QORShapes& iInclined, const TopoDS_Shape& iDrafted, const gp_Vec& iUp, bool iIsCut);

class Rooms;
/// What of some lines lies inside rooms, or outside.
void TakeLines(const Rooms& iRooms, bool iInside, const std::vector<Line>& iLines, std::vector<Line>& ioLines);

/// What the draft of a solid would do. That is the same search as for the draft itself, on places alone: no face is
/// built.
class Sketch {
 public:
  Sketch(const TopoDS_Shape& iSolid, Terms iTerms, double iBudget);
  ~Sketch();
  const std::vector<QORShapeFault>& GetLeft() const { return _left; }  // walls that would stay
  const Refusals& GetRefusals() const { return _refusals; }
  double GetBudget() const { return _budget; }
  bool MayCutColumns() const { return _mayCutColumns; }  // which would free some of these walls
  /// Round the walls that turn. To find them takes longer than the rest where there are columns.
  std::vector<Line> FindLines();
  /// Corners of the solid, with their new places.
  std::vector<std::pair<gp_Pnt, gp_Pnt>> FindMoved() const;

 private:
  Refusals _refusals;
  const TopoDS_Shape _solid;
  const Terms _terms;
  double _budget;
  std::unique_ptr<Tries> _tries;
  std::vector<QORShapeFault> _left;
  bool _mayCutColumns = false;
};

}  // namespace drafts
