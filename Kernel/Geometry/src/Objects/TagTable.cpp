#include "Geometry/TagTable.h"

QORTagTable::QORTagTable() = default;
QORTagTable::~QORTagTable() = default;

QORTagTable::Page* QORTagTable::PageOf(unsigned int iTag) const {
  const unsigned int number = iTag / kSize;
  if (_last && _lastNumber == number) return _last;
  const auto found = _pages.find(number);
  if (found == _pages.end()) return nullptr;
  _lastNumber = number;
  return _last = found->second.get();
}

QORGeometry* QORTagTable::Find(unsigned int iTag) const {
  const Page* page = PageOf(iTag);
  return page ? page->objects[iTag % kSize] : nullptr;
}

bool QORTagTable::IsSpent(unsigned int iPage) const {
  auto row = _spent.upper_bound(iPage);
  return row != _spent.begin() && (--row)->second >= iPage;
}

// A long-lived factory spends millions of tags: rows of such pages stay one entry.
void QORTagTable::Close(unsigned int iPage) {
  unsigned int first = iPage, last = iPage;
  const auto after = _spent.find(iPage + 1);
  if (after != _spent.end()) last = after->second;
  if (auto before = _spent.lower_bound(iPage); before != _spent.begin() && (--before)->second + 1 == iPage)
    first = before->first;
  _spent[first] = last;
  if (after != _spent.end()) _spent.erase(after);
  _pages.erase(iPage);
  _last = nullptr;
}

bool QORTagTable::Add(unsigned int iTag, QORGeometry* iObject) {
  if (IsSpent(iTag / kSize)) return false;
  Page* page = PageOf(iTag);
  if (!page) page = (_pages[iTag / kSize] = std::make_unique<Page>()).get();
  if (page->objects[iTag % kSize] || page->spent[iTag % kSize]) return false;
  page->objects[iTag % kSize] = iObject;
  return true;
}

void QORTagTable::Remove(unsigned int iTag) {
  Page* page = PageOf(iTag);
  if (!page) return;
  page->objects[iTag % kSize] = nullptr;
  page->spent[iTag % kSize] = true;
  if (page->spent.all()) Close(iTag / kSize);
}
