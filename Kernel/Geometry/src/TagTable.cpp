/*
 * Finds objects by number through pages that are made on demand, remembering the page used last.
 */
#include "Geometry/TagTable.h"

QORTagTable::QORTagTable() = default;
QORTagTable::~QORTagTable() = default;

QORTagTable::Page* QORTagTable::PageOf(unsigned int iTag) const {
  const unsigned int number = iTag / kSize;
  // Pages are held by pointer and none is dropped before the table ends, so the remembered one
  // stays valid while _pages grows.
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

bool QORTagTable::Add(unsigned int iTag, QORGeometry* iObject) {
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
  // Add refuses a spent tag, so it never comes to stand for another object.
  page->spent[iTag % kSize] = true;
}
