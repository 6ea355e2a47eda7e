#pragma once
#include <array>
#include <bitset>
#include <map>
#include <memory>

#include "Base/Export.h"

class QORGeometry;

/// The objects of a factory by their tags, and the tags that no object may have again. In pages of some hundred tags,
/// for tags are given one after the other.
class QORExport QORTagTable {
 public:
  QORTagTable();
  ~QORTagTable();

  QORGeometry* Find(unsigned int iTag) const;
  /// False when the tag is taken or spent.
  bool Add(unsigned int iTag, QORGeometry* iObject);
  /// Takes the object out; its tag is spent.
  void Remove(unsigned int iTag);
  /// The first object behind the tag for which the question is answered by yes; null when there is none.
  template <class Question>
  QORGeometry* Next(unsigned int iAfter, Question iQuestion) const {
    for (auto page = _pages.lower_bound(iAfter / kSize); page != _pages.end(); ++page)
      for (unsigned i = page->first == iAfter / kSize ? iAfter % kSize + 1 : 0; i < kSize; i++)
        if (QORGeometry* object = page->second->objects[i]; object && iQuestion(object)) return object;
    return nullptr;
  }
  template <class Action>
  void ForEach(Action iAction) const {
    for (const auto& [number, page] : _pages)
      for (QORGeometry* object : page->objects)
        if (object) iAction(object);
  }

 private:
  static constexpr unsigned kSize = 512;
  struct Page {
    std::array<QORGeometry*, kSize> objects{};
    std::bitset<kSize> spent;
  };
  Page* PageOf(unsigned int iTag) const;
  bool IsSpent(unsigned int iPage) const;
  void Close(unsigned int iPage);

  std::map<unsigned int, std::unique_ptr<Page>> _pages;
  std::map<unsigned int, unsigned int> _spent;  // pages of spent tags only are gone: the first and last of each row
  mutable Page* _last = nullptr;                // the one asked for last, mostly the next one too
  mutable unsigned int _lastNumber = 0;
};
