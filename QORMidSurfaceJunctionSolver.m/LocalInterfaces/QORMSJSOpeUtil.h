#pragma once
#include <functional>
#include <map>
#include <vector>

#include "Base/CellLists.h"
#include "QORkyvMSJSAlgoElt.h"

/// Operators run on the bodies of a run. Codes: 0 done, 1 nothing to do, negative failed; an interruption passes on.
class QORMSJSOpeUtil {
 public:
  /// Least distance of two sets of edges; negative when there is none.
  static double ComputeDistance(QORkyvMSJSContext* iContext, const QORListPtrQOREdge& iFirst,
                                const QORListPtrQOREdge& iSecond);
  static double ComputeEdgesLength(const QORListPtrQOREdge& iEdges);
  /// One body of all, in which edges are cut where a vertex lies on them.
  static long RunJoin(QORkyvMSJSContext* iContext, const QORListPtrQORPersistentBody& iBodies,
                      QORPersistentBody*& oResult);
  /// Faces on one surface become one, but not across these edges.
  static long RunSimplify(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const QORListPtrQOREdge& iProtected,
                          QORPersistentBody*& oResult);
  struct Border {
    QORListPtrQOREdge edges;
    double length;
  };
  /// The skin with these borders prolonged, each by its length. Edges of the skin that could not be are left.
  static long RunFuzzyExtrapol(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin,
                               const std::vector<Border>& iBorders, QORPersistentBody*& oResult,
                               QORListPtrQOREdge& ioLeft);
  /// Closes the holes of a skin that these edges surround. Edges of the result round those that stay are open.
  static long RunAutoSkinFiller(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin, const QORListPtrQOREdge& iEdges,
                                QORPersistentBody*& oResult, QORListPtrQOREdge& ioOpen);

  /// Groups of those that are linked, directly or over others, in the order of their first members.
  template <class Item>
  static std::vector<QORMSJSSet<Item>> MergeSetsSharingItems(const std::vector<Item*>& iItems,
                                                             const std::function<bool(Item*, Item*)>& iAreLinked) {
    std::vector<QORMSJSSet<Item>> groups;
    std::vector<Item*> left = iItems;
    while (!left.empty()) {
      QORMSJSSet<Item> group{left.front()};
      left.erase(left.begin());
      for (size_t i = 0; i < group.size(); i++)
        std::erase_if(left, [&](Item* other) {
          const bool isOne = iAreLinked(group[i], other);
          if (isOne) group.push_back(other);
          return isOne;
        });
      groups.push_back(group);
    }
    return groups;
  }
};
