#pragma once
#include <unordered_map>
#include <vector>

#include "Maths/Boxes.h"
#include "SharpEdgeRounding.h"

/// The radius that each edge can have while all others are round, too. It depends on the shape alone: radii that are
/// too large for all edges can be taken for these, however large they are.
class FairRadii {
 public:
  FairRadii(QORBody* iBody, const std::vector<SharpEdge>& iEdges);
  /// Whether no edge has room for more than its own radius. On most parts the longest ones tell.
  bool AreExceeded() const;
  std::vector<double> Get() const { return FitCorners(GetRoom()); }
  /// What the faces beside each edge leave it, whatever its corners need.
  std::vector<double> GetRoom() const;
  /// The same as far as their own radii need it.
  std::vector<double> GetRoomWithin() const;
  /// What corners leave of that.
  std::vector<double> FitCorners(std::vector<double> iRoom) const;

 private:
  struct Edge {
    SharpEdge edge;
    double length, turn, reach;  // of the fillet, with a radius of 1
    QORMathBox box;
  };
  /// The radius that a face leaves an edge, and the one from which on it gives way to the ball, which lies against the
  /// face beyond then: as if both edges of it were one that turns as much as both.
  struct Room {
    double firm, yielding, turn = 0;
  };
  void LookBeside(const Edge& iEdge, const Edge& iOther, size_t iSide, Room& ioRoom) const;
  double GetWidthWithin(const Edge& iEdge, QORFace* iFace) const;
  double GetRoomOf(const Edge& iEdge, double iMost) const;
  double GetRoomAtEnd(size_t iEdge, QORVertex* iEnd, const std::vector<double>& iRadii) const;
  double GetGain(const Edge& iEdge, QORFace* iFace, const QORMathPoint& iPoint,
                 const std::vector<double>& iRadii) const;
  double WithoutTrifle(double iRadius) const;
  void MakeEven(std::vector<double>& ioRadii) const;

  QORBody* _body;
  std::vector<Edge> _edges;
  std::unordered_map<QORFace*, std::vector<size_t>> _onFace;
  std::vector<std::vector<size_t>> _corners;  // the edges that meet there
  std::unordered_map<QORVertex*, size_t> _cornerOf;
};
