#pragma once
#include <algorithm>
#include <vector>

#include "Base/Trace.h"
#include "Topology/AnyCells.h"

#include "QORMSJSStatus.h"
#include "QORkyvMSJSContext.h"

class QORkyvMSJSConnectedElement;
class QORkyvMSJSConnectedManifold;
class QORkyvMSJSConnectedMinimalSkin;
class QORkyvMSJSConnection;
class QORkyvMSJSConnectionNode;

/// Elements in the order in which they came, each once.
template <class Element>
class QORMSJSSet : public std::vector<Element*> {
 public:
  using std::vector<Element*>::vector;
  bool Contains(const Element* iElement) const { return std::ranges::find(*this, iElement) != this->end(); }
  bool Contains(const QORMSJSSet& iOthers) const {
    return std::ranges::all_of(iOthers, [this](const Element* other) { return Contains(other); });
  }
  bool Insert(Element* iElement) {  // false: null, or there already
    if (!iElement || Contains(iElement)) return false;
    this->push_back(iElement);
    return true;
  }
  void Insert(const QORMSJSSet& iOthers) {
    for (Element* other : iOthers) Insert(other);
  }
  void Remove(const Element* iElement) { std::erase(*this, iElement); }
  Element* At(int i) const { return i >= 1 && i <= int(this->size()) ? (*this)[size_t(i) - 1] : nullptr; }
};

/// Something that the solver joins, or that says how. Its status comes from its children, unless it has none: failed,
/// well, or partly. A new status anywhere is asked for again by all above.
class QORkyvMSJSAlgoElt : public QORkyvAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSAlgoElt);

 public:
  QORkyvMSJSAlgoElt(QORkyvMSJSContext* iContext, QORkyvMSJSContext::Chain iChain);
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  virtual QORkyvMSJSConnection* GetAsConnection() { return nullptr; }
  virtual QORkyvMSJSConnectionNode* GetAsConnectionNode() { return nullptr; }
  virtual QORkyvMSJSConnectedElement* GetAsConnectedElement() { return nullptr; }
  virtual QORkyvMSJSConnectedMinimalSkin* GetAsConnectedMinimalSkin() { return nullptr; }
  virtual QORkyvMSJSConnectedManifold* GetAsConnectedManifold() { return nullptr; }
  virtual void ComputeStatus();
  virtual void SetStatus(QORMSJSStatus iStatus);
  /// With another status than it has already it is partly done.
  void UpdateStatus(QORMSJSStatus iStatus);
  template <class Items>
  static void UpdateStatusOfAll(const Items& iElements, QORMSJSStatus iStatus) {
    for (QORkyvMSJSAlgoElt* element : iElements) element->UpdateStatus(iStatus);
  }
  virtual void ComputeSuccessRate();
  virtual void PutDebugNames() const {}  // on the bodies that it made

  void AddChild(QORkyvMSJSAlgoElt* iChild);
  QORMSJSStatus GetStatus() { return ComputeStatus(), _Status; }
  double GetSuccessRate() { return ComputeSuccessRate(), _SuccessRate; }    // 0 to 1; −1: not run
  double GetLinearWeight() { return ComputeSuccessRate(), _LinearWeight; }  // its share in the rate of its parents
  void SetLinearWeight(double iWeight) { _LinearWeight = iWeight; }
  void ResetStatus();

  using Elements = QORMSJSSet<QORkyvMSJSAlgoElt>;
  static void ComputeGlobalStatus(const Elements& iElements, QORMSJSStatus& oStatus);
  static void ComputeGlobalSuccessRate(const Elements& iElements, double& oRate, double& oWeight);

  QORkyvMSJSContext* const _Context;

 protected:
  QORMSJSStatus _Status = QORMSJSNotRun;
  double _SuccessRate = -1, _LinearWeight = 0;

 private:
  Elements _Children, _Parents;
};

/// What has a body in the end.
class QORkyvMSJSConnectedElement : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSConnectedElement);

 public:
  using QORkyvMSJSAlgoElt::QORkyvMSJSAlgoElt;
  QORkyvMSJSConnectedElement* GetAsConnectedElement() override { return this; }
  virtual QORPersistentBody* GetResultBody() const = 0;  // the latest; or null
};

/// A line of a dump, unless there are no cells: the title, then their names.
void QORMSJSDumpCells(QORVUXOutput& ioOut, const char* iTitle, const QORAnyCells& iCells);

/// A line of a dump: the title, then the names of the elements.
template <class Element>
void QORMSJSDumpList(QORVUXOutput& ioOut, const char* iTitle, const QORMSJSSet<Element>& iElements) {
  ioOut << iTitle;
  for (const Element* element : iElements) ioOut << " " << QORkyvObjName(element);
  ioOut << "\n";
}
