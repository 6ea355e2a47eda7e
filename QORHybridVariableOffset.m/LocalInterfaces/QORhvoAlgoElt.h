#pragma once
// The elements of a run: areas, wires, borders, contacts, problems. Each hangs on the chain of its kind, which numbers
// it; the context of the run owns the chains and everything on them.
#include <vector>

#include "Base/CellLists.h"
#include "Base/Diagnosis.h"
#include "Base/ObjectModel.h"

class QORVUXOutput;
class QORhvoAlgoElt;
class QORhvoContext;

/// Where steps tell what they do; silent unless somebody debugs.
QORVUXOutput& QORhvoTrace();

/// The object itself, or the error of a missing one.
template <class T>
T* QORhvoNeeded(T* iObject, const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) {
  if (!iObject) QORThrowForNullPointerThvo(iFile, iLine);
  return iObject;
}
/// Raises the error of data that contradict themselves.
[[noreturn]] inline void QORhvoRefuse(const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) {
  QORError::Throw(QORhvoCreateInvalidInternalDataError(iFile, iLine), iFile, iLine);
}
inline void QORhvoRequire(bool iHolds, const char* iFile = __builtin_FILE(), int iLine = __builtin_LINE()) {
  if (!iHolds) QORhvoRefuse(iFile, iLine);
}

/// All elements of one kind in a run, in the order in which they were made.
class QORhvoChainMaster {
 public:
  explicit QORhvoChainMaster(const char* iName) : _name(iName) {}
  QORhvoChainMaster(const QORhvoChainMaster&) = delete;
  ~QORhvoChainMaster() { DeleteAllElements(); }

  const char* GetName() const { return _name; }
  int GetLastNumber() const;  // of the newest element, 0 when there is none
  int GetCount() const { return _count; }
  QORhvoAlgoElt* GetNewest() const { return _newest; }
  QORhvoAlgoElt* GetElementFromNumber(int iNumber) const;  // or null
  void DeleteAllElements();                                // numbers start again

  /// The elements that are there now, newest first.
  template <class Element>
  std::vector<Element*> GetElements() const {
    std::vector<Element*> elements;
    for (QORhvoAlgoElt* element = _newest; element; element = Older(element))
      elements.push_back(static_cast<Element*>(element));
    return elements;
  }
  /// The same, oldest first.
  template <class Element>
  std::vector<Element*> GetInCreationOrder() const {
    std::vector<Element*> elements = GetElements<Element>();
    return {elements.rbegin(), elements.rend()};
  }
  void Dump(QORVUXOutput& ioOut, short iLevel) const;

 private:
  friend class QORhvoAlgoElt;
  static QORhvoAlgoElt* Older(const QORhvoAlgoElt* iElement);

  const char* _name;
  int _count = 0;  // made so far; numbers are not used again
  QORhvoAlgoElt *_newest = nullptr, *_oldest = nullptr;
};

class QORhvoAlgoElt : public QORVUXVirtual {
 public:
  /// Both may be null: an element without chain has no number.
  QORhvoAlgoElt(QORhvoContext* iContext, QORhvoChainMaster* iChain);
  QORhvoAlgoElt(const QORhvoAlgoElt&) = delete;
  ~QORhvoAlgoElt() override;

  int GetNumber() const;               // in its chain, from 1; raises without one
  int GetTag() const { return _tag; }  // in its run, from 1
  QORhvoContext* GetContext() const { return QORhvoNeeded(_context); }
  QORhvoChainMaster* GetChain() const { return _chain; }

  virtual void Dump(QORVUXOutput& ioOut, short iLevel = 1) const;
  void CheckValid(short iLevel = 0) const;  // raises when its links are wrong

 private:
  friend class QORhvoChainMaster;
  int _number = 0, _tag = 0;
  QORhvoAlgoElt *_older = nullptr, *_newer = nullptr;
  QORhvoContext* _context;
  QORhvoChainMaster* _chain;
};

inline QORhvoAlgoElt* QORhvoChainMaster::Older(const QORhvoAlgoElt* iElement) { return iElement->_older; }

/// Names an element inside the dump of another one: "LkEdge#12     ".
struct QORhvoAlgoEltRef {
  const QORhvoAlgoElt* element;  // or null
  int width = 7;                 // of the number
};
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORhvoAlgoEltRef& iReference);
/// One line for each, with its place in the list.
void QORhvoDumpElements(QORVUXOutput& ioOut, const char* iName, const std::vector<const QORhvoAlgoElt*>& iElements,
                        int iWidth = 7);

// Lists of elements: ListPOfQORhvoLinkEdges holds QORhvoLinkEdge*.
#define QORhvoDeclareList(Name, Element)      \
  class Element;                              \
  class Name : public QORGMList<Element, 5> { \
   public:                                    \
    using QORGMList<Element, 5>::QORGMList;   \
  }
QORhvoDeclareList(ListPOfQORhvoBorderEdges, QORhvoBorderEdge);
QORhvoDeclareList(ListPOfQORhvoBorderVertices, QORhvoBorderVertex);
QORhvoDeclareList(ListPOfQORhvoBorderWires, QORhvoBorderWire);
QORhvoDeclareList(ListPOfQORhvoFinalWires, QORhvoFinalWire);
QORhvoDeclareList(ListPOfQORhvoInitShellBodies, QORhvoInitShellBody);
QORhvoDeclareList(ListPOfQORhvoInitShelles, QORhvoInitShell);
QORhvoDeclareList(ListPOfQORhvoLinkCells, QORhvoLinkCell);
QORhvoDeclareList(ListPOfQORhvoLinkEdgeSubSets, QORhvoLinkEdgeSubSet);
QORhvoDeclareList(ListPOfQORhvoLinkEdges, QORhvoLinkEdge);
QORhvoDeclareList(ListPOfQORhvoLinkVertices, QORhvoLinkVertex);
QORhvoDeclareList(ListPOfQORhvoSmoothZones, QORhvoSmoothZone);
QORhvoDeclareList(ListPOfQORhvoSmoothZoneSplitters, QORhvoSmoothZoneSplitter);
QORhvoDeclareList(ListPOfQORhvoSubBodyOffsets, QORhvoSubBodyOffset);
