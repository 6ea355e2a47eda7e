#include "Shapes/BoxTree.h"

#include <algorithm>

void QORBoxTree::Add(const Bnd_Box& iBox, int iNumber) {
  if (iBox.IsVoid()) return;
  Entry entry;
  iBox.Get(entry.low[0], entry.low[1], entry.low[2], entry.high[0], entry.high[1], entry.high[2]);
  entry.number = iNumber;
  _entries.push_back(entry);
  _built = false;
}

int QORBoxTree::Build(int iFirst, int iLast) {
  int number = int(_nodes.size());
  Node node{};
  for (int axis = 0; axis < 3; axis++) {
    node.low[axis] = _entries[iFirst].low[axis];
    node.high[axis] = _entries[iFirst].high[axis];
    for (int i = iFirst + 1; i < iLast; i++) {
      node.low[axis] = std::min(node.low[axis], _entries[i].low[axis]);
      node.high[axis] = std::max(node.high[axis], _entries[i].high[axis]);
    }
  }
  node.first = iFirst, node.last = iLast, node.right = -1;
  _nodes.push_back(node);
  if (iLast - iFirst <= 4) return number;
  int axis = 0;
  for (int other : {1, 2})
    if (node.high[other] - node.low[other] > node.high[axis] - node.low[axis]) axis = other;
  int middle = (iFirst + iLast) / 2;
  std::nth_element(_entries.begin() + iFirst, _entries.begin() + middle, _entries.begin() + iLast,
                   [axis](const Entry& iOne, const Entry& iOther) {
                     return iOne.low[axis] + iOne.high[axis] < iOther.low[axis] + iOther.high[axis];
                   });
  Build(iFirst, middle);
  int right = Build(middle, iLast);
  _nodes[number].right = right;
  return number;
}

template <class Box>
bool QORBoxTree::Touch(const Box& iOne, const Entry& iOther) {
  for (int axis = 0; axis < 3; axis++)
    if (iOne.low[axis] > iOther.high[axis] || iOne.high[axis] < iOther.low[axis]) return false;
  return true;
}

std::vector<int> QORBoxTree::Find(const Bnd_Box& iBox) {
  std::vector<int> found;
  if (_entries.empty() || iBox.IsVoid()) return found;
  if (!_built) {
    _nodes.clear();
    Build(0, int(_entries.size()));
    _built = true;
  }
  Entry wanted;
  iBox.Get(wanted.low[0], wanted.low[1], wanted.low[2], wanted.high[0], wanted.high[1], wanted.high[2]);
  std::vector<int> due{0};
  while (!due.empty()) {
    int number = due.back();
    due.pop_back();
    const Node& node = _nodes[number];
    if (!Touch(node, wanted)) continue;
    if (node.right >= 0) {
      due.push_back(node.right);
      due.push_back(number + 1);
      continue;
    }
    for (int i = node.first; i < node.last; i++)
      if (Touch(_entries[i], wanted)) found.push_back(_entries[i].number);
  }
  std::sort(found.begin(), found.end());
  return found;
}
