#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <functional>
#include <vector>

/// Boxes with numbers, to find those that touch another one.
class QORBoxTree {
 public:
  void Add(const Bnd_Box& iBox, int iNumber);
  /// Numbers of all boxes that touch this one, in increasing order.
  std::vector<int> Find(const Bnd_Box& iBox);
  bool IsEmpty() const { return _entries.empty(); }

 private:
  struct Entry {
    double low[3], high[3];
    int number;
  };
  struct Node {
    double low[3], high[3];
    int first, last;  // entries
    int right;        // the left child follows its parent; -1 on a leaf
  };
  int Build(int iFirst, int iLast);
  template <class Box>
  static bool Touch(const Box& iOne, const Entry& iOther);

  std::vector<Entry> _entries;
  std::vector<Node> _nodes;
  bool _built = false;
};
