#pragma once
#include "NameBook.h"

/// Makes persistent bodies that go on with the names of another one.
class QORBodyParts {
 public:
  QORBodyParts(QORNameBook& iBook, QORPersistentBody* iFrom) : _book(iBook), _from(iFrom) {}

  // Plain bodies of some of its cells. Without directions faces stay as they are in it.
  QORBody* Extract(const QORListPtrQORCell& iCells, const QORRawCollint* iDirections);
  QORBody* Extract(const QORListPtrQORPersistentCell& iNames, const QORRawCollint* iDirections);

  /// A persistent body that shows on shared cells what the other one shows there. Null stays null.
  QORPersistentBody* Adopt(QORBody* iBody);
  /// The same on images: pairs of a cell and what became of it.
  QORPersistentBody* Adopt(QORBody* iBody, const std::vector<std::pair<QORCell*, QORCell*>>& iImages);

 private:
  QORNameBook& _book;
  QORPersistentBody* _from;
};
