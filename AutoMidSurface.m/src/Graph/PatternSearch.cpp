// Which cycles of the graph are places where walls meet. A cycle goes round such a place: across each wall, and from
// skin to skin where these meet. All its corners run along each other, and its walls begin at them; by that alone the
// search stays at one place, however many walls a part has.
#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <set>

#include "AutoMidSurface/Junction.h"
#include "AutoMidSurface/MacroJunction.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Parameters.h"
#include "Graph/GraphUtil.h"
#include "Graph/Hull.h"
#include "Graph/Structure.h"
#include "Ground/Context.h"
#include "Maths/Boxes.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;
using GraphUtil = QORAutoMidSurfaceGraphUtil;
using Micro = QORAutoMidSurfaceMicroJunction;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using Node = QORAutoMidSurfaceNode;
using Nodes = QORListPtrQORAutoMidSurfaceNode;

namespace {

/// Corners of one place lie no farther apart than this many times the thickness: that is enough for walls that meet at
/// an angle of 20 degrees, whose outer corner is 1 / sin(10°) away from the inner one.
constexpr double kReach = 6;
/// Corners that run along each other do so on this share of one of them.
constexpr double kShare = 0.2;

/// A corner of the part as a line in pieces.
class Course {
 public:
  // Cuts the edges at equal steps of their parameter. An edge without a curve or limits is left
  // out, so a course can be empty, and RunsAlong then answers no. Shares count pieces, not
  // lengths: a short edge weighs as much as a long one with the same number of pieces.
  explicit Course(const QORListPtrQOREdge& iEdges) {
    for (QOREdge* edge : iEdges) {
      QORCrvLimits limits;
      QOREdgeCurve* const curve = edge->GetCurve();
      if (!curve || FAILED(edge->GetLimits(limits))) continue;
      const auto at = [&](double iRatio) {
        QORCrvParam place;
        QORMathPoint point;
        place.SetParam(iRatio, limits);
        curve->EvalPoint(place, point);
        return point;
      };
      const QORMathPoint start = at(0), end = at(1);
      // Compares the middle of the chord with that of the curve. With a chord of 100, a gap above
      // 0.1 gives 32 pieces instead of 8. A closed edge has a chord of 0, so its gap is enough.
      const double bend = (start + (end - start) / 2).DistanceTo(at(0.5));
      const int pieces = bend > 0.001 * start.DistanceTo(end) ? 32 : 8;
      QORMathPoint last = start;
      for (int i = 1; i <= pieces; i++) {
        const QORMathPoint next = at(double(i) / pieces);
        _pieces.push_back({last, next}), last = next;
        _box.AddPoint(next);
      }
      _box.AddPoint(start);
    }
  }
  // The boxes come first to spare the work on pieces far apart. A share in one direction is
  // enough: a straight corner of 10 beside the start of one of 100 covers one middle out of eight,
  // 0.125, but its own share is 1. So the answer does not depend on which of the two is asked.
  bool RunsAlong(const Course& iOther, double iReach) const {
    if (_pieces.empty() || iOther._pieces.empty() || _box.SquareDistanceTo(iOther._box) > iReach * iReach) return false;
    return GetShareAlong(iOther, iReach) >= kShare || iOther.GetShareAlong(*this, iReach) >= kShare;
  }

 private:
  struct Piece {
    QORMathPoint start, end;
  };
  double GetShareAlong(const Course& iOther, double iReach) const {
    constexpr double kParallel = 0.8;
    int along = 0;
    for (const Piece& piece : _pieces) {
      const QORMathVector mine = piece.end - piece.start;
      const QORMathPoint middle = piece.start + mine / 2;
      along += std::any_of(iOther._pieces.begin(), iOther._pieces.end(), [&](const Piece& iPiece) {
        // The middle projects onto the other piece at place, 0 being its start and 1 its end; a
        // piece without length gets -1 and matches nothing. Direction is ignored, and 0.8 is the
        // cosine of about 37 degrees, up to which pieces count as parallel.
        const QORMathVector its = iPiece.end - iPiece.start;
        const double length = its * its, place = length > 0 ? (middle - iPiece.start) * its / length : -1;
        return place >= 0 && place <= 1 && std::abs(mine * its) >= kParallel * mine.Norm() * its.Norm() &&
               middle.DistanceTo(iPiece.start + its * place) <= iReach;
      });
    }
    return double(along) / double(_pieces.size());
  }
  std::vector<Piece> _pieces;
  QORMathBox _box;
};

// The largest distance among the pairings that can give one; 0 if none can, and a reach made from
// it is 0 as well.
double ThicknessOf(const Arcs& iArcs) {
  double thickness = 0;
  for (const Arc* arc : iArcs) {
    double least, most, mean;
    if (arc->GetFlag() == Arc::Pair && SUCCEEDED(arc->GetPairDistance(least, most, mean)))
      thickness = std::max(thickness, most);
  }
  return thickness;
}

/// Where the corners of a part run, and which walls begin there.
class Corners {
 public:
  // The first pass enters the walls behind the faces of both their sides; the second lets narrow
  // faces without a wall take over those next to them. It needs the first one complete, or a face
  // whose wall is still to come would pass for a bare one. The reach follows from the thickest
  // wall of the part.
  Corners(QORkyvAutoMidSurfaceContext* iContext, const Arcs& iArcs)
      : _body(iContext->GetInputBody()), _reach(kReach * ThicknessOf(iArcs)) {
    for (Arc* arc : iArcs) {
      QORListPtrQORFace sides[2];
      if (arc->GetFlag() != Arc::Pair || !arc->GetFacesGroup()) continue;
      for (const int side : {0, 1}) {
        arc->GetFacesGroup()->GetSmoothFaces(side + 1, sides[side]);
        for (QORFace* face : sides[side]) _wallsOf[face].push_back(arc);
      }
    }
    for (const Arc* arc : iArcs) {
      Node* sides[2];
      arc->GetNodes(sides[0], sides[1]);
      for (const Node* side : sides) ReachFlushFaces(iContext, side->GetSmoothSkin(), _reach / kReach);
    }
  }
  // Answers for the reach of the part are kept, with the smaller pointer first, so that both
  // orders of asking share an entry. The overloads with a reach of their own go past this cache,
  // as its key does not hold the reach.
  bool RunAlong(Arc* iOne, Arc* iOther) {
    const auto [found, isNew] = _along.emplace(std::minmax(iOne, iOther), false);
    if (isNew) found->second = CourseOf(iOne).RunsAlong(CourseOf(iOther), _reach);
    return found->second;
  }
  bool RunAlong(Arc* iOne, Arc* iOther, double iReach) { return RunAlong(iOne, CourseOf(iOther), iReach); }
  bool RunAlong(Arc* iOne, const Course& iOther, double iReach) { return CourseOf(iOne).RunsAlong(iOther, iReach); }
  /// The walls of a skin that begin at a corner.
  const Arcs& GetWalls(Arc* iCorner, const Node* iSkin) {
    // Goes from the edges of the corner to the faces beside them and on to the walls behind these,
    // and keeps those with iSkin at one end. Entries of a std::map stay in place while others are
    // added, so Walk can hold the reference while it recurses.
    const auto [found, isNew] = _wallsAt.try_emplace({iCorner, iSkin});
    if (!isNew) return found->second;
    for (QOREdge* edge : EdgesOf(iCorner)) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(_body, faces);
      // Looking up a bare face leaves an empty entry in _wallsOf. ReachFlushFaces tells bare faces
      // by count(), so it has to run before, as it does in the constructor.
      for (QORCell* face : faces)
        for (Arc* wall : _wallsOf[face])
          if (wall->GetOtherNode(iSkin)) found->second.AppendUnique(wall);
    }
    return found->second;
  }

 private:
  static QORListPtrQOREdge EdgesOf(Arc* iCorner) {
    QORListPtrQOREdge edges;
    Arcs one;
    one.Append(iCorner);
    GraphUtil::GetEdgesOfArcs(one, edges);
    return edges;
  }
  /// What has no wall behind it belongs to those that it goes on from, as far as another wall may end behind it.
  void ReachFlushFaces(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iSkin, double iThickness) {
    // Twice the area over the perimeter is close to the width of a long strip: 2 by 100 gives 400
    // / 204, about 1.96. With walls 2 thick the limit below is 3, so that strip qualifies, while
    // 10 by 100 gives about 9.1 and does not.
    const auto widthOf = [&](QORFace* iFace) {
      QORListPtrQORCell border;
      double length = 0;
      iFace->GetCells(1, border);
      for (QORCell* edge : border) length += iContext->_TopoUtil.ComputeEdgeLength(edge->CastToEdge());
      return 2 * iContext->_TopoUtil.ComputeFaceArea(iFace) / length;
    };
    constexpr double kWidest = 1.5;  // thicknesses: that of a wall which ends there at an angle of 45 degrees
    QORListPtrQORFace left;
    for (QORFace* face : iSkin)
      if (!_wallsOf.count(face) && widthOf(face) <= kWidest * iThickness) left.Append(face);
    // A face reached in one pass hands its walls on in the next, so a row of strips is taken in
    // one by one. The loop ends when none is left or a pass has reached none; the extra 1 lets the
    // first pass happen.
    for (int before = left.Size() + 1; left.Size() && left.Size() < before;) {
      before = left.Size();
      // Collected first and entered after the pass, so that the result does not depend on the
      // order of the faces and left is not changed while it is walked through.
      std::map<QORFace*, Arcs> reached;
      for (QORFace* face : left) {
        QORListPtrQORFace around;
        face->GetNeighbours(_body, around);
        for (QORFace* neighbour : around)
          if (const auto walls = _wallsOf.find(neighbour); iSkin.Locate(neighbour) && walls != _wallsOf.end())
            for (Arc* wall : walls->second) reached[face].AppendUnique(wall);
      }
      for (const auto& [face, walls] : reached) {
        _wallsOf[face].assign(walls.begin(), walls.end());
        left.RemoveValue(face);
      }
    }
  }
  const Course& CourseOf(Arc* iCorner) {
    std::unique_ptr<Course>& course = _courses[iCorner];
    if (!course) course = std::make_unique<Course>(EdgesOf(iCorner));
    return *course;
  }
  QORBody* const _body;
  const double _reach;
  std::map<QORCell*, std::vector<Arc*>> _wallsOf;
  std::map<std::pair<Arc*, const Node*>, Arcs> _wallsAt;
  std::map<Arc*, std::unique_ptr<Course>> _courses;
  std::map<std::pair<Arc*, Arc*>, bool> _along;
};

/// Cycles whose arcs have the flags of a pattern, each from any of its corners on.
class CycleSearch {
 public:
  // Places count from 0 here, unlike in the lists of arcs. The search begins at _first, a place
  // for a corner, and fills the others from there round to the one before it.
  CycleSearch(Corners& ioCorners, const QORAutoMidSurfacePatternCycleTemplate& iPattern,
              std::function<void(const Arcs&)> iVisit)
      : _corners(ioCorners),
        _pattern(iPattern),
        _visit(std::move(iVisit)),
        _first(iPattern.GetSeed(Arc::Edge)),
        _arcs(iPattern.GetLength()),
        _nodes(iPattern.GetLength()) {}
  // Walks on from one end of the corner, and from the other too if the pattern asks for both ways.
  // Walk clears what it fills, so the second way starts with empty places; the fill at the end
  // clears what is set here.
  void Start(Arc* iCorner) {
    Node *one, *other;
    iCorner->GetNodes(one, other);
    _arcs[_first] = iCorner;
    for (int way = 0; way < (_pattern.IsForBothWays(_first) ? 2 : 1); way++, std::swap(one, other)) {
      _nodes[_first] = one, _nodes[Next(_first)] = other;
      Walk(Next(_first));
    }
    std::fill(_nodes.begin(), _nodes.end(), nullptr), std::fill(_arcs.begin(), _arcs.end(), nullptr);
  }

 private:
  int Next(int iSlot) const { return (iSlot + 1) % _pattern.GetLength(); }
  // Fills one place per level of recursion and takes the arc back before trying the next, so _arcs
  // and _nodes hold the path so far. With four places and _first at 0, places 1 and 2 lead on to
  // new skins, and place 3 has to return to the skin where the path began.
  void Walk(int iSlot) {
    Node* const node = _nodes[iSlot];
    Arc* const last = _arcs[(iSlot ? iSlot : _pattern.GetLength()) - 1];
    const bool closes = Next(iSlot) == _first;
    // After a corner, the walls that begin there are tried; after another wall, all those of the
    // skin.
    const Arcs& ways = _pattern._ArcFlags[iSlot] == Arc::Edge ? node->GetNeighborEdgeArcs()
                       : last->GetFlag() == Arc::Edge         ? _corners.GetWalls(last, node)
                                                              : node->GetNeighborPairArcs();
    for (Arc* arc : ways) {
      Node* const next = arc->GetOtherNode(node);
      // No skin is passed twice. A null next is refused by the same count, because the place ahead
      // still holds null.
      if (closes ? next != _nodes[_first] : std::count(_nodes.begin(), _nodes.end(), next) > 0) continue;
      if (!Fits(arc, node, last) || (closes && !FitsFirst(arc))) continue;
      _arcs[iSlot] = arc;
      if (closes) {
        // In the order of the pattern, not of the walk, and a copy, since the places are cleared
        // right after.
        _visit(Arcs(_arcs.data(), _pattern.GetLength()));
      } else {
        _nodes[Next(iSlot)] = next;
        Walk(Next(iSlot));
        _nodes[Next(iSlot)] = nullptr;
      }
      _arcs[iSlot] = nullptr;
    }
  }
  // A wall just has to be new, since Walk took it from those that fit the arc before. A corner
  // after a wall must be one where that wall begins, and it must run along the corners chosen so
  // far, not just the last one.
  bool Fits(Arc* iArc, const Node* iNode, Arc* iLast) {
    if (std::count(_arcs.begin(), _arcs.end(), iArc)) return false;
    if (iArc->GetFlag() == Arc::Pair) return true;
    if (iLast->GetFlag() == Arc::Pair && !_corners.GetWalls(iArc, iNode).Locate(iLast)) return false;
    return std::all_of(_arcs.begin(), _arcs.end(), [&](Arc* iOther) {
      return !iOther || iOther->GetFlag() == Arc::Pair || _corners.RunAlong(iArc, iOther);
    });
  }
  // Fits looks back at the arc before; the link from the last wall on to the first corner is
  // checked here.
  bool FitsFirst(Arc* iArc) {
    return iArc->GetFlag() == Arc::Edge || _corners.GetWalls(_arcs[_first], _nodes[_first]).Locate(iArc);
  }

  Corners& _corners;
  const QORAutoMidSurfacePatternCycleTemplate& _pattern;
  const std::function<void(const Arcs&)> _visit;
  const int _first;
  std::vector<Arc*> _arcs;  // by their place in the pattern; arc i leads from node i to the next one
  std::vector<Node*> _nodes;
};

int Count(const Arcs& iArcs, int iConvexity) {
  return int(std::count_if(iArcs.begin(), iArcs.end(),
                           [&](const Arc* iArc) { return iArc->GetEquivalentConvexity() == iConvexity; }));
}

int CountBands(const Arcs& iCorners, QORListPtrQOREdge& ioBorders) {
  // A corner of dimension 2 is a band of faces, not a line. The edges on both its sides are added
  // to ioBorders, which is not emptied first.
  int bands = 0;
  for (const Arc* arc : iCorners) {
    QORListPtrQOREdge one, other;
    short dimension = 0;
    arc->GetCellsDimension(dimension);
    if (dimension != 2) continue;
    bands++, arc->GetSupportEdges(one, other);
    ioBorders.Append(one), ioBorders.Append(other);
  }
  return bands;
}

}  // namespace

// One corner inside, one outside; a bend without an inner radius has no turn there. Two chamfers are a wall between.
bool QORAutoMidSurfaceLJunction::CheckCycleValidity(Context* iContext, const Arcs& iCorners) {
  QORListPtrQOREdge borders;
  const int outside = Count(iCorners, Arc::Convex) + Count(iCorners, Arc::Ambiguous);
  const int inside = Count(iCorners, Arc::Concave) + Count(iCorners, Arc::NoConvexity);
  // CountBands fills borders, and || has it done before GetEdgeContinuity reads them, so the two
  // have to stay in this order. With fewer than two bands the continuity is not asked for.
  return outside == 1 && inside == 1 &&
         (CountBands(iCorners, borders) < 2 ||
          QORGMLumoShapeUtilities::GetEdgeContinuity(iContext->GetSoftwareConfiguration(), iContext->GetInputBody(),
                                                     borders) != 1);
}

// A skin between two corners that belongs to no wall leads from one wall to the next.
bool QORAutoMidSurfaceSimpleFreeFormJunction::CheckCycleValidityIndirect(const Arcs& iCorners) {
  constexpr int kCorners = 4;  // of such a skin: two to the walls, one at each end
  const Node* const between = iCorners.Size() == 2 ? iCorners[1]->GetCommonNode(iCorners[2]) : nullptr;
  return Count(iCorners, Arc::Concave) == 1 && Count(iCorners, Arc::Convex) == 1 && between &&
         !between->GetNbNeighborPairArcs() && between->GetNbNeighborEdgeArcs() == kCorners;
}

// From wall to wall both skins turn the one way and back again. What lies opposite each other across the bends was
// taken for walls, too.
bool QORAutoMidSurfaceDoubleFreeFormJunction::CheckCycleValidityDoubleReturn(const Arcs& iCycle) {
  Arcs corners;
  GraphUtil::GetArcsWithFlag(iCycle, Arc::Edge, corners);
  if (iCycle.Size() != 6 || Count(corners, Arc::Concave) != 2 || Count(corners, Arc::Convex) != 2) return false;
  Node *near[2] = {}, *far[2] = {};  // the ends of the walls that touch the corner behind them: inside, outside
  // Holds each arc against its neighbours round the ring: for i = 6 next is 1, for i = 1 before is
  // 6. With walls at 3 and 6, corners 1 and 2 must turn differently, 2 and 4 alike, 4 and 5
  // differently, 5 and 1 alike.
  for (int i = 1; i <= 6; i++) {
    const Arc *const arc = iCycle[i], *const next = iCycle[i % 6 + 1], *const before = iCycle[(i + 4) % 6 + 1];
    if (arc->GetFlag() == Arc::Edge) {
      if (next->GetFlag() == Arc::Edge && next->GetEquivalentConvexity() == arc->GetEquivalentConvexity()) return false;
      continue;
    }
    if (next->GetEquivalentConvexity() != before->GetEquivalentConvexity()) return false;
    // A wall between convex corners goes to place 1, otherwise to 0. If both walls are of one
    // kind, the other place stays null and the return below says no.
    const int side = next->GetEquivalentConvexity() == Arc::Convex;
    near[side] = arc->GetCommonNode(next), far[side] = arc->GetOtherNode(near[side]);
  }
  const auto arePaired = [](const Node* iOne, const Node* iOther) {
    return std::ranges::any_of(iOne->GetNeighborPairArcs(),
                               [&](const Arc* iArc) { return iArc->GetOtherNode(iOne) == iOther; });
  };
  return near[0] && near[1] && arePaired(near[0], near[1]) && arePaired(far[0], far[1]);
}

namespace {

/// Finds the junctions of one kind after the other; each sees those before it.
class Search {
 public:
  using Lists = std::map<int, Micros>;
  Search(QORkyvAutoMidSurfaceContext* iContext, const Arcs& iArcs, Lists& ioFound)
      : _context(iContext), _arcs(iArcs), _corners(iContext, iArcs), _found(ioFound) {}

  template <class Junction, class... Type>
  void SearchCycles(Graph::PatternType iPattern, Graph::PatternType iList, Type... iType) {
    // The walk comes upon the same cycle from several of its corners, so a cycle is known by the
    // set of its arc numbers, whatever their order.
    std::set<std::set<int>> known;
    // Junctions are made after the search is through, so _used holds arcs of earlier kinds, and
    // cycles of one kind do not bar each other.
    std::vector<Arcs> cycles;
    CycleSearch search(_corners, GraphUtil::GetPatternCycleTemplate(iPattern), [&](const Arcs& iCycle) {
      std::set<int> numbers;
      for (const Arc* arc : iCycle) numbers.insert(arc->GetNumber());
      // CheckCycleValidity has to stay last: for T and K it discards smaller junctions, which may
      // happen just for a cycle that is then kept.
      if (known.insert(numbers).second && IsNew(iCycle) && CheckCycleValidity(iPattern, iCycle))
        cycles.push_back(iCycle);
    });
    for (Arc* arc : _arcs)
      if (arc->GetFlag() == Arc::Edge) search.Start(arc);
    // Added after the checks, which work on the bare cycle of the pattern.
    for (Arcs& cycle : cycles)
      if (iPattern == Graph::RibJunction || iPattern == Graph::YCyclicJunction) AddBottom(cycle);
    // A kind is sought by iPattern and kept under iList: a YCyclicJunction lands in the list of
    // YJunction, and iType passes the finer kind to the constructor.
    CreateJunctionsFromArcs<Junction>(cycles, _found[iList], iType...);
  }

 private:
  template <class Junction, class... Type>
  void CreateJunctionsFromArcs(const std::vector<Arcs>& iCycles, Micros& ioJunctions, Type... iType) {
    for (const Arcs& cycle : iCycles) {
      auto* const junction = new Junction(_context, iType...);
      junction->SetListOfArcs(cycle);
      ioJunctions.Append(junction);
      _used.insert(cycle.begin(), cycle.end());
    }
  }
  bool IsNew(const Arcs& iCycle) const {
    // One unused arc is enough, since neighbouring junctions may share a wall. A cycle made up of
    // used arcs lies within junctions of earlier kinds.
    return !std::all_of(iCycle.begin(), iCycle.end(), [&](Arc* iArc) { return _used.count(iArc); });
  }

  bool CheckCycleValidity(Graph::PatternType iPattern, const Arcs& iCycle) {
    Arcs corners;
    GraphUtil::GetArcsWithFlag(iCycle, Arc::Edge, corners);
    // The search went by the thickest wall of the part, this goes by that of the cycle. If the
    // part has a wall of 20, corners between walls of 2 were followed up to 120 apart and are now
    // held to 12.
    const double reach = kReach * ThicknessOf(iCycle);
    if (!CheckFacingAndRelativeProximity(corners, reach)) return false;
    const int nbCorners = corners.Size(), concave = Count(corners, Arc::Concave);
    switch (iPattern) {
      case Graph::RibJunction:
        return concave == nbCorners;
      case Graph::LJunction:
        return QORAutoMidSurfaceLJunction::CheckCycleValidity(_context, corners);
      case Graph::TJunction:
        // The comma discards the L junctions inside the T and then yields true; && keeps it from
        // running unless all corners are concave. K does the same with T junctions, once
        // IsTriangleK has looked at them.
        return concave == nbCorners && (DiscardSubCycles(Graph::LJunction, iCycle), true);
      case Graph::YJunction:
        return concave >= 2 && !IsTriangleNBranchBottom(iCycle);
      case Graph::KJunction:
        return concave == nbCorners && !IsTriangleK(iCycle) && (DiscardSubCycles(Graph::TJunction, iCycle), true);
      case Graph::FiveBranchBottomJunction:
        return concave == nbCorners && !IsTriangleNBranchBottom(iCycle);
      case Graph::XJunction:
      case Graph::FiveBranchJunction:
      case Graph::SixBranchJunction:
        return concave >= nbCorners - 1;
      case Graph::YCyclicJunction:
        return !Count(corners, Arc::Convex) && !Count(corners, Arc::NoConvexity) && IsOnRing(corners);
      case Graph::YSmoothJunction:
      case Graph::XSmoothJunction:
        return (concave == nbCorners || iPattern == Graph::XSmoothJunction) &&
               AreSharedBorderEdgesConnected(iCycle, corners, reach);
      case Graph::DoubleReturnFreeForm:
        return QORAutoMidSurfaceDoubleFreeFormJunction::CheckCycleValidityDoubleReturn(iCycle);
      case Graph::IndirectFreeForm:
        return QORAutoMidSurfaceSimpleFreeFormJunction::CheckCycleValidityIndirect(corners);
      default:  // other free forms
        // Simple and double free forms end up here. Unless all corners are FreeForm, they are
        // compared with the L junctions, which therefore have to be searched before. An ambiguous
        // corner is accepted for the double kind alone.
        return !Count(corners, Arc::NoConvexity) &&
               (Count(corners, Arc::FreeForm) == nbCorners ||
                GraphUtil::HasNoArcInJunctions(corners, _found[Graph::LJunction])) &&
               (iPattern == Graph::DoubleFreeFormJunction || !Count(corners, Arc::Ambiguous));
    }
  }

  /// All corners run along each other.
  bool CheckFacingAndRelativeProximity(const Arcs& iCorners, double iReach) {
    // Four corners make six questions. A cycle with a single corner passes.
    for (int i = 1; i <= iCorners.Size(); i++)
      for (int j = i + 1; j <= iCorners.Size(); j++)
        if (!_corners.RunAlong(iCorners[i], iCorners[j], iReach)) return false;
    return true;
  }

  /// Walls that stand on others side by side, not at one place.
  bool IsTriangleK(const Arcs& iCycle) { return CountTouching(iCycle) >= 2; }
  bool IsTriangleNBranchBottom(const Arcs& iCycle) { return CountTouching(iCycle) >= 1; }
  /// How many T junctions have two walls and a corner of a cycle.
  int CountTouching(const Arcs& iCycle) {
    int touching = 0;
    // Three shared arcs with one corner among them count, with two corners they do not. If T
    // junctions were not searched before, the list is empty and nothing counts.
    for (const Micro* junction : _found[Graph::TJunction]) {
      Arcs shared, corners;
      Arcs::Intersection(junction->GetListOfArcs(), iCycle, shared);
      GraphUtil::GetArcsWithFlag(shared, Arc::Edge, corners);
      touching += corners.Size() >= 1 && shared.Size() - corners.Size() >= 2;
    }
    return touching;
  }

  /// Junctions of fewer walls whose skins all lie on a cycle are a part of it.
  void DiscardSubCycles(Graph::PatternType iType, const Arcs& iCycle) {
    Nodes nodes;
    GraphUtil::GetNodesOfArcs(iCycle, nodes);
    // Walks through a copy, as RemoveValue changes the list itself. Skins decide, not arcs: a
    // junction goes if none of its nodes is left once those of the cycle are taken away.
    for (Micro* junction : Micros(_found[iType])) {
      Nodes own = junction->GetListOfNodes();
      own.Remove(nodes);
      if (!own.Size()) _found[iType].RemoveValue(junction);
    }
  }

  /// The skin below has one wall, which is folded into a ring.
  static bool IsOnRing(const Arcs& iCorners) {
    // Null unless there are exactly two corners with a skin in common; the answer is no then.
    Node* const bottom = iCorners.Size() == 2 ? iCorners[1]->GetCommonNode(iCorners[2]) : nullptr;
    return bottom && bottom->GetNbNeighborPairArcs() == 1 &&
           bottom->GetNeighborPairArcs()[1]->GetOtherNode(bottom)->IsSelfConnected();
  }

  /// Where walls that begin at none of the corners go on smoothly into others: the edges along which both sides of two
  /// neighbours meet. Neighbours on one face meet at a step of their thickness, not here.
  static std::vector<QORListPtrQOREdge> ComputeSharedBorderEdges(const Arcs& iCycle, const Arcs& iCorners) {
    std::vector<QORListPtrQOREdge> shared;
    // One wall of a couple must touch no corner and the other must touch one, so a couple comes up
    // in one order and its edges are entered once.
    for (const Arc* wall : iCycle) {
      if (wall->GetFlag() != Arc::Pair || wall->IsConnectedTo(iCorners)) continue;
      for (const Arc* other : iCycle) {
        QORListPtrQORFace faces, others;
        QORListPtrQOREdge common;
        if (other == wall || other->GetFlag() != Arc::Pair || !other->IsConnectedTo(iCorners)) continue;
        wall->GetFacesGroup()->GetAllFaces(faces, false), other->GetFacesGroup()->GetAllFaces(others, false);
        if (std::ranges::any_of(faces, [&](QORFace* iFace) { return others.Locate(iFace) > 0; })) continue;
        QORGMLumoShapeUtilities::GetCommonEdges(faces, others, common);
        if (common.Size()) shared.push_back(common);
      }
    }
    return shared;
  }
  /// They run along the corners of the cycle, on both sides of a wall between.
  bool AreSharedBorderEdgesConnected(const Arcs& iCycle, const Arcs& iCorners, double iReach) {
    const std::vector<QORListPtrQOREdge> shared = ComputeSharedBorderEdges(iCycle, iCorners);
    return shared.size() >= 2 && std::ranges::all_of(shared, [&](const QORListPtrQOREdge& iEdges) {
             const Course course(iEdges);
             return std::ranges::all_of(iCorners,
                                        [&](Arc* iCorner) { return _corners.RunAlong(iCorner, course, iReach); });
           });
  }

  /// The walls below the foot.
  void AddBottom(Arcs& ioCycle) {
    // The first two corners share the skin below. Its walls that begin at a foot go behind the
    // arcs of the pattern, whose places stay as they were.
    Arcs feet;
    GraphUtil::GetArcsWithFlag(ioCycle, Arc::Edge, feet);
    if (const Node* const bottom = feet[1]->GetCommonNode(feet[2]))
      for (Arc* foot : feet) ioCycle.AppendUnique(_corners.GetWalls(foot, bottom));
  }

  QORkyvAutoMidSurfaceContext* const _context;
  const Arcs& _arcs;
  Corners _corners;
  Lists& _found;
  std::set<Arc*> _used;
};

void WriteCount(const char* iLabel, int iCount) {
  QORVUXOutput::GetOut() << "   - " << iLabel << " : " << iCount << "\n";
}

/// Y, X and free-form junctions of all kinds have one list; 0 for what is no junction.
Graph::PatternType ListOf(int iType) {
  switch (iType) {
    case Graph::YCyclicJunction:
    case Graph::YSmoothJunction:
      return Graph::YJunction;
    case Graph::XSmoothJunction:
      return Graph::XJunction;
    case Graph::IndirectFreeForm:
      return Graph::SimpleFreeFormJunction;
    case Graph::DoubleReturnFreeForm:
      return Graph::DoubleFreeFormJunction;
    case Graph::NBranchBottomJunction:
    case Graph::NBranchJunction:
    case Graph::FreeFormJunction:
      return Graph::NoneType;
    default:
      // Rests on the order of the enum: a value from RibJunction to HullJunction without a case
      // above gets a list of its own. A new kind that shares a list needs a case here.
      return (iType >= Graph::RibJunction && iType <= Graph::HullJunction) || iType == Graph::StructureJunction
                 ? Graph::PatternType(iType)
                 : Graph::NoneType;
  }
}

int CountOfType(int iType, const Micros& iJunctions) {
  // Smooth and cyclic Y junctions count as YJunction here; asking for YSmoothJunction itself would
  // give 0.
  return int(std::ranges::count_if(iJunctions, [&](const Micro* iOne) { return ListOf(iOne->GetType()) == iType; }));
}

}  // namespace

long Graph::SetPatternToDetect(PatternType iType) {
  // Keeps the kind, not its list, so YSmoothJunction has to be asked for besides YJunction. A type
  // without a list is passed over, still with S_OK.
  if (ListOf(iType)) _wanted.insert(iType);
  return S_OK;
}

long Graph::RunPatternDetection() {
  if (!_pContext || !_pContext->GetInputBody()) return E_FAIL;
  // Emptied before the search, whose checks read these lists: junctions of an earlier run would
  // count as found.
  _junctions.clear();
  Search search(_pContext, _listOfArcs, _junctions);
  const QORAutoMidSurfaceDebug& debug = _pContext->_Debug;
  // The order of this table is that of the search, and later steps rest on earlier ones: free
  // forms and T junctions look at the L junctions, Y, K and FiveBranchBottom at the T junctions,
  // hulls at the structures. Earlier kinds also use up arcs, which decides whether a later cycle
  // is new. _wanted leaves steps out but does not change their order.
  const std::pair<PatternType, std::function<void()>> steps[] = {
      {YCyclicJunction,
       [&] { search.SearchCycles<QORAutoMidSurfaceYJunction>(YCyclicJunction, YJunction, YCyclicJunction); }},
      {RibJunction, [&] { search.SearchCycles<QORAutoMidSurfaceRibJunction>(RibJunction, RibJunction); }},
      {LJunction, [&] { search.SearchCycles<QORAutoMidSurfaceLJunction>(LJunction, LJunction); }},
      {SimpleFreeFormJunction,
       [&] {
         search.SearchCycles<QORAutoMidSurfaceSimpleFreeFormJunction>(SimpleFreeFormJunction, SimpleFreeFormJunction);
       }},
      {DoubleFreeFormJunction,
       [&] {
         search.SearchCycles<QORAutoMidSurfaceDoubleFreeFormJunction>(DoubleFreeFormJunction, DoubleFreeFormJunction);
       }},
      {YSmoothJunction,
       [&] { search.SearchCycles<QORAutoMidSurfaceYJunction>(YSmoothJunction, YJunction, YSmoothJunction); }},
      {TJunction, [&] { search.SearchCycles<QORAutoMidSurfaceTJunction>(TJunction, TJunction); }},
      {YJunction, [&] { search.SearchCycles<QORAutoMidSurfaceYJunction>(YJunction, YJunction); }},
      {XSmoothJunction,
       [&] { search.SearchCycles<QORAutoMidSurfaceXJunction>(XSmoothJunction, XJunction, XSmoothJunction); }},
      {KJunction, [&] { search.SearchCycles<QORAutoMidSurfaceKJunction>(KJunction, KJunction); }},
      {FiveBranchBottomJunction,
       [&] {
         search.SearchCycles<QORAutoMidSurface5BranchBottomJunction>(FiveBranchBottomJunction,
                                                                     FiveBranchBottomJunction);
       }},
      {XJunction, [&] { search.SearchCycles<QORAutoMidSurfaceXJunction>(XJunction, XJunction); }},
      {FiveBranchJunction,
       [&] { search.SearchCycles<QORAutoMidSurface5BranchJunction>(FiveBranchJunction, FiveBranchJunction); }},
      {SixBranchJunction,
       [&] { search.SearchCycles<QORAutoMidSurface6BranchJunction>(SixBranchJunction, SixBranchJunction); }},
      {DoubleReturnFreeForm,
       [&] {
         search.SearchCycles<QORAutoMidSurfaceDoubleFreeFormJunction>(DoubleReturnFreeForm, DoubleFreeFormJunction,
                                                                      DoubleReturnFreeForm);
       }},
      {IndirectFreeForm,
       [&] {
         search.SearchCycles<QORAutoMidSurfaceSimpleFreeFormJunction>(IndirectFreeForm, SimpleFreeFormJunction,
                                                                      IndirectFreeForm);
       }},
      {StructureJunction, [&] { DetectStructurePattern(_pContext, *this, _junctions[StructureJunction]); }},
      {HullJunction,
       [&] {
         // The count is also 0 if structures were not asked for, and hulls are then sought.
         if (!GetNbResults(StructureJunction)) SearchHullPattern(_pContext, *this, _junctions[HullJunction]);
       }},
  };
  debug.WriteTitle("Start : Pattern detection");
  for (const auto& [type, step] : steps) {
    if (!_wanted.count(type)) continue;
    // On E_ABORT the junctions of the steps already done stay in _junctions.
    if (_pContext->IsInterrupted(0, 44442901, "QORAutoMidSurfaceGraph")) return E_ABORT;
    step();
    if (debug.IsDebugOn())
      QORVUXOutput::GetOut() << " Search pattern " << QORAutoMidSurfaceDebug::PatternTypeToString(type)
                             << " : SUCCEEDED\n";
  }
  if (_pContext->GetLevel(QORAutoMidSurfacePilot::MacroPattern) < 1 && debug.IsDebugOn()) {
    QORVUXOutput::GetOut() << "\nPattern detection results :\n";
    BuildPatternDetectionLog({});
    QORVUXOutput::GetOut() << "\n";
  }
  debug.WriteTitle("End : Pattern detection");
  return S_OK;
}

void Graph::BuildPatternDetectionLog(const Micros& iTaken) const {
  const std::pair<PatternType, const char*> labels[] = {{RibJunction, "Rib-Junctions"},
                                                        {LJunction, "L-Junctions"},
                                                        {TJunction, "T-Junctions"},
                                                        {YJunction, "Y-Junctions"},
                                                        {KJunction, "K-Junctions"},
                                                        {FiveBranchBottomJunction, "5T-Junctions"},
                                                        {XJunction, "X-Junctions"},
                                                        {FiveBranchJunction, "5Branch-Junctions"},
                                                        {SixBranchJunction, "6Branch-Junctions"},
                                                        {SimpleFreeFormJunction, "SimpleFreeForm-Junctions"},
                                                        {DoubleFreeFormJunction, "DoubleFreeForm-Junctions"}};
  // With 5 L junctions, 2 of them in iTaken, 3 are written. A junction that stood in iTaken twice
  // would be subtracted twice.
  for (const auto& [type, label] : labels) WriteCount(label, GetNbResults(type) - CountOfType(type, iTaken));
}

// Sorts micro junctions into those absorbed by a macro hull, those standing on a hull, and free
// ones. The last are what remains after subtraction, so taken must hold both other groups before
// BuildPatternDetectionLog is called. Without a hull it stays empty and the full counts are
// written.
void Graph::BuildMicroAndMacroPatternDetectionLog() const {
  const QORAutoMidSurfaceDebug& debug = _pContext->_Debug;
  if (!debug.IsDebugOn()) return;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  Micros taken;  // by a hull
  debug.WriteTitle("Begin : Pattern detection results");
  if (GetNbResults(HullJunction) || GetNbResults(MacroHullJunction)) {
    const auto writeAbsorbed = [&](const char* iTitle, const Micros& iJunctions,
                                   std::initializer_list<std::pair<PatternType, const char*>> iKinds) {
      out << "\n" << iTitle << "\n";
      for (const auto& [type, label] : iKinds) WriteCount(label, CountOfType(type, iJunctions));
    };
    Micros standing;
    QORListPtrQORAutoMidSurfaceMacroJunction hulls;
    GetResults(MacroHullJunction, hulls);
    for (const QORAutoMidSurfaceMacroJunction* hull : hulls) {
      Micros corners;
      hull->GetListOfMicroJunctions(corners);
      // A junction that belongs to two hulls is entered once.
      taken.AppendUnique(corners);
    }
    QORListPtrQORAutoMidSurfaceJunction onHull;
    _pContext->GetHullContext(onHull);
    for (QORAutoMidSurfaceJunction* junction : onHull)
      if (junction->IsAMicroJunction()) standing.Append(static_cast<Micro*>(junction));
    out << "\nNumber of Hull Junctions :\n";
    WriteCount("Micro Hull Junctions", GetNbResults(HullJunction));
    WriteCount("Macro Hull Junctions", GetNbResults(MacroHullJunction));
    writeAbsorbed("Number of Absorbed Junctions : ", taken,
                  {{LJunction, "L-Junctions"},
                   {SimpleFreeFormJunction, "SimpleFreeForm-Junctions"},
                   {DoubleFreeFormJunction, "DoubleFreeForm-Junctions"}});
    writeAbsorbed("Number of Semi-Absorbed Junctions : ", standing,
                  {{TJunction, "T-Junctions"}, {RibJunction, "Rib-Junctions"}, {KJunction, "K-Junctions"}});
    // Joined after the absorbed ones are written, or the standing ones would be counted among
    // them.
    taken.AppendUnique(standing);
    out << "\nNumber of Free Junctions : \n";
  } else {
    out << "\nNo Hull-Junction detected\n";
  }
  out << "\n";
  BuildPatternDetectionLog(taken);
  WriteCount("Macro L-Junctions", GetNbResults(MacroLWithFreeFormJunction));
  WriteCount("Macro T-Junctions", GetNbResults(MacroTWithFreeFormJunction));
  WriteCount("Macro Rib-Junctions", GetNbResults(MacroRibJunction));
  WriteCount("Macro L-Hole", GetNbResults(MacroLHoleJunction));
  out << "\n";
  debug.WriteTitle("End : Pattern detection results");
}

int Graph::GetNbResults(PatternType iType) const {
  const auto found = _junctions.find(iType);
  return found == _junctions.end() ? 0 : found->second.Size();
}
void Graph::GetResults(PatternType iType, Micros& ioJunctions) const {
  // Results are added to what the caller's list holds; a kind without any leaves it unchanged.
  const auto found = _junctions.find(iType);
  if (found != _junctions.end()) ioJunctions.Append(found->second);
}
void Graph::ConvertToString(PatternType iType, QORUnicodeString& oText) {
  oText = ListOf(iType) ? QORAutoMidSurfaceDebug::PatternTypeToString(iType) : "";
}
