/*
 * Keeps the elements of the algorithm in doubly linked lists, one for each chain master, and
 * numbers and prints them. An element hooks itself in as the newest of its chain when it is
 * constructed and unhooks itself when it is destroyed, so elements can be deleted in any order.
 * Numbers count within one chain, while tags come from the context that the chains share.
 */
#include "QORhvoAlgoElt.h"

#include <algorithm>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "QORhvoContext.h"

QORVUXOutput& QORhvoTrace() {
  static QORVUXOutput silent("", 2);
  return QORVUXDebugAvailable() ? QORVUXOutput::GetOut() : silent;
}

int QORhvoChainMaster::GetLastNumber() const { return _newest ? _newest->GetNumber() : 0; }

// Walks from the newest element to the oldest and returns null if none has the number, for example
// because it was deleted.
QORhvoAlgoElt* QORhvoChainMaster::GetElementFromNumber(int iNumber) const {
  QORhvoRequire(iNumber >= 1);
  QORhvoAlgoElt* element = _newest;
  while (element && element->_number != iNumber) element = element->_older;
  return element;
}

// The destructor moves _newest to the next older element, which is what ends this loop. Resetting
// the count makes numbering start at 1 again.
void QORhvoChainMaster::DeleteAllElements() {
  while (_newest) delete _newest;
  _count = 0;
}

void QORhvoChainMaster::Dump(QORVUXOutput& ioOut, short iLevel) const {
  // The count is an upper bound: deleting a single element does not lower it.
  ioOut << "QORhvoAlgoElt(" << _name << ")::DumpClass ====> " << _count << " objet(s) au plus\n";
  for (const QORhvoAlgoElt* element : GetInCreationOrder<QORhvoAlgoElt>()) element->Dump(ioOut, iLevel);
  if (!_newest) ioOut << " classe vide (_Root = NULL)\n";
  ioOut << std::string(62, '-') << "\n";
}

QORhvoAlgoElt::QORhvoAlgoElt(QORhvoContext* iContext, QORhvoChainMaster* iChain) : _context(iContext), _chain(iChain) {
  if (iContext) _tag = iContext->GetNextTag();
  if (!iChain) return;
  _older = iChain->_newest;
  (_older ? _older->_newer : iChain->_oldest) = this;
  iChain->_newest = this;
  // Numbers are not reused: after three elements were created and the third deleted, the next one
  // still gets 4.
  _number = ++iChain->_count;
}

QORhvoAlgoElt::~QORhvoAlgoElt() {
  if (!_chain) return;
  (_newer ? _newer->_older : _chain->_newest) = _older;
  (_older ? _older->_newer : _chain->_oldest) = _newer;
}

int QORhvoAlgoElt::GetNumber() const {
  QORhvoRequire(_number >= 1);
  return _number;
}

void QORhvoAlgoElt::Dump(QORVUXOutput& ioOut, short) const {
  ioOut << " " << QORhvoNeeded(_chain)->GetName() << "#" << _number << ":" << std::string(59, '-') << "_UTag " << _tag
        << "\n";
}

void QORhvoAlgoElt::CheckValid(short iLevel) const {
  QORhvoNeeded(_chain), QORhvoNeeded(_context);
  // Accepts 0, the number of an element that was never numbered, although GetNumber refuses it.
  QORhvoRequire(_number >= 0 && _number <= _chain->GetCount());
  if (iLevel) _context->CheckValid();
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORhvoAlgoEltRef& iReference) {
  // The width is a minimum. Number 123 with width 5 gives "123" and two blanks, and with width 2
  // still gives all of "123". A null element with width 5 prints 0 in the middle, and with width 0
  // prints nothing.
  std::string text(std::max(iReference.width, 0), ' ');
  if (!iReference.element) {
    if (!text.empty()) text[text.size() / 2] = '0';
    return ioOut << text;
  }
  const std::string name = std::string(QORhvoNeeded(iReference.element->GetChain())->GetName()) + "#";
  const std::string number = std::to_string(iReference.element->GetNumber());
  text.replace(0, std::min(number.size(), text.size()), number);
  return ioOut << name << text;
}

void QORhvoDumpElements(QORVUXOutput& ioOut, const char* iName, const std::vector<const QORhvoAlgoElt*>& iElements,
                        int iWidth) {
  for (size_t i = 0; i < iElements.size(); i++)
    ioOut << "  " << iName << "[" << i + 1 << "] = " << QORhvoAlgoEltRef{iElements[i], iWidth} << "\n";
}
