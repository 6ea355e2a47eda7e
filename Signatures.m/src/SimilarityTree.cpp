/*
 * Gives points in the order of a distance that is costly to compute, computing it for as few of
 * them as it can. Build arranges the points in nested balls, each holding a range of the common
 * order. A Walk keeps one queue of balls, points with a lower bound, and points with their exact
 * distance, and opens whatever is nearest. The order is right only if the given distance is not
 * below the squared distance of the coordinates, apart from the small allowance for rounding.
 */
#include "SimilarityTree.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// The second span must be at least as long as the first. Of 19 coordinates, 16 go through the
// eight sums and the last three into the first sum.
double SquareDistance(std::span<const float> iFirst, std::span<const float> iSecond) {
  // Eight sums side by side, which the compiler turns into one vector.
  float sums[8] = {};
  size_t i = 0;
  for (; i + 8 <= iFirst.size(); i += 8)
    for (size_t k = 0; k < 8; k++) {
      const float difference = iFirst[i + k] - iSecond[i + k];
      sums[k] += difference * difference;
    }
  for (; i < iFirst.size(); i++) sums[0] += (iFirst[i] - iSecond[i]) * (iFirst[i] - iSecond[i]);
  return std::accumulate(sums, sums + 8, 0.0);
}

}  // namespace

// The dimension is read from the coordinates before they are moved away, so its member has to be
// declared before that of the points.
SimilarityTree::SimilarityTree(std::vector<float> iCoordinates, int iNumberOfPoints)
    : _dimension(iNumberOfPoints ? int(iCoordinates.size()) / iNumberOfPoints : 0),
      _points(std::move(iCoordinates)),
      _order(iNumberOfPoints) {
  std::iota(_order.begin(), _order.end(), 0);
  if (!_order.empty()) Build(0, int(_order.size()));
}

// Needs a range that is not empty, since the centre is a mean. Halving keeps the tree balanced: 20
// distinct points become 10 and 10, then four leaves of five.
int SimilarityTree::Build(int iFirst, int iLast) {
  constexpr int leafSize = 8;
  Node node;
  node.first = iFirst, node.last = iLast;
  std::vector<double> sum(_dimension);
  for (int i = iFirst; i < iLast; i++)
    for (int k = 0; k < _dimension; k++) sum[k] += At(_order[i])[k];
  for (double coordinate : sum) node.centre.push_back(float(coordinate / (iLast - iFirst)));
  auto farthest = [&](std::span<const float> from) {
    return *std::max_element(_order.begin() + iFirst, _order.begin() + iLast,
                             [&](int a, int b) { return SquareDistance(At(a), from) < SquareDistance(At(b), from); });
  };
  const int end = farthest(node.centre);
  node.radius = std::sqrt(SquareDistance(At(end), node.centre));
  // The node is entered before its children, so the root is at 0. From here on it is reached by
  // position, because the recursion grows the vector and may move the nodes.
  const int position = int(_nodes.size());
  _nodes.push_back(std::move(node));
  // Points that all coincide stay in one leaf, however many they are, as no split could tell them
  // apart.
  if (iLast - iFirst <= leafSize || !(_nodes[position].radius > 0)) return position;

  // Half of them lie towards one end, half towards the other.
  const int otherEnd = farthest(At(end)), middle = (iFirst + iLast) / 2;
  std::vector<std::pair<double, int>> sides;
  for (int i = iFirst; i < iLast; i++)
    sides.emplace_back(SquareDistance(At(_order[i]), At(end)) - SquareDistance(At(_order[i]), At(otherEnd)), _order[i]);
  std::nth_element(sides.begin(), sides.begin() + (middle - iFirst), sides.end());
  // The new order must be written back before the recursion, as each child owns one half of this
  // range.
  for (int i = iFirst; i < iLast; i++) _order[i] = sides[i - iFirst].second;
  const int first = Build(iFirst, middle), second = Build(middle, iLast);
  _nodes[position].children[0] = first, _nodes[position].children[1] = second;
  return position;
}

/// The queue gives the largest first: the nearest. At the same distance everything is opened before a point is given.
bool SimilarityTree::Walk::Entry::operator<(const Entry& iOther) const {
  if (distance != iOther.distance) return distance > iOther.distance;
  if (kind != iOther.kind) return kind < iOther.kind;
  return position > iOther.position;
}

SimilarityTree::Walk::Walk(const SimilarityTree& iTree, std::vector<float> iFrom, std::function<double(int)> iDistance)
    : _tree(iTree), _from(std::move(iFrom)), _distance(std::move(iDistance)) {
  if (!_tree._nodes.empty()) Add(0);
}

/// What the coordinates promise, less than what rounding takes from them.
static double Least(double iSquareDistance) { return std::max(iSquareDistance - 1e-5, 0.0); }

void SimilarityTree::Walk::Add(int iNode) {
  const Node& node = _tree._nodes[iNode];
  // No point of the ball can be nearer than this: with the centre 5 away and a radius of 2, the
  // bound is 3, squared 9. From within the ball it is 0.
  const double gap = std::max(std::sqrt(SquareDistance(_from, node.centre)) - node.radius, 0.0);
  _next.push({Least(gap * gap), Ball, iNode});
}

void SimilarityTree::Walk::Expand(int iNode) {
  const Node& node = _tree._nodes[iNode];
  // The root is nobody's child, so a second child other than 0 marks an inner node.
  if (node.children[1]) {
    for (int child : node.children) Add(child);
    return;
  }
  for (int i = node.first; i < node.last; i++)
    _next.push({Least(SquareDistance(_from, _tree.At(_tree._order[i]))), Point, _tree._order[i]});
}

bool SimilarityTree::Walk::Next(int& oPoint, double& oDistance) {
  while (!_next.empty()) {
    // Copied, because pop destroys the entry that top refers to.
    const Entry entry = _next.top();
    _next.pop();
    if (entry.kind == Ball) Expand(entry.position);
    // The costly distance is computed only when the bound of the point comes first. A point with
    // bound 0.2 and distance 0.5 goes back and waits until everything with a bound up to 0.5 has
    // been opened.
    if (entry.kind == Point) _next.push({_distance(entry.position), Exact, entry.position});
    if (entry.kind == Exact) return oPoint = entry.position, oDistance = entry.distance, true;
  }
  return false;
}
