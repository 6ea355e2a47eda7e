#pragma once
#include <functional>
#include <queue>
#include <span>
#include <vector>

#include "Base/Export.h"

/// Points of many dimensions in nested balls: the nearest ones to a place are found without a look at most of the
/// others.
class QORExport SimilarityTree {
 public:
  /// One point after the other, all with as many coordinates.
  SimilarityTree(std::vector<float> iCoordinates, int iNumberOfPoints);

  /// Points by increasing distance. The distance may be any that is never smaller than the squared one of the
  /// coordinates; it is asked for only where those leave doubt.
  class QORExport Walk {
   public:
    Walk(const SimilarityTree& iTree, std::vector<float> iFrom, std::function<double(int)> iDistance);
    bool Next(int& oPoint, double& oDistance);  // positions from 0; equal distances in this order; false at the end

   private:
    enum Kind { Exact, Point, Ball };
    struct Entry {
      double distance;
      Kind kind;
      int position;
      bool operator<(const Entry& iOther) const;
    };
    void Add(int iNode);
    void Expand(int iNode);
    const SimilarityTree& _tree;
    const std::vector<float> _from;
    const std::function<double(int)> _distance;
    std::priority_queue<Entry> _next;
  };

 private:
  struct Node {
    std::vector<float> centre;
    double radius = 0;
    int first, last;       // of the order
    int children[2] = {};  // 0 in a leaf
  };
  std::span<const float> At(int iPoint) const { return {&_points[size_t(iPoint) * _dimension], size_t(_dimension)}; }
  int Build(int iFirst, int iLast);
  const int _dimension;
  const std::vector<float> _points;
  std::vector<int> _order;
  std::vector<Node> _nodes;
};
