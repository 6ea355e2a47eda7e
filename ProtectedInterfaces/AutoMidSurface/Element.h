#pragma once
#include "AutoMidSurface/Objects.h"
#include "Persistence/RunContext.h"

/// Something that a step of the run finds out and later steps use: a pairing, a wall, a junction. The chain of its kind
/// owns it until the run ends. Each kind says how much of the mid-surface it stands for; on that rests the success
/// rate.
class QORExport QORkyvAutoMidSurfaceAlgoElt : public QORkyvAlgoElt {
  QORVUXDeclareMetaClass(QORkyvAutoMidSurfaceAlgoElt);

 public:
  /// In the order in which the context has their chains.
  enum Chain {
    JunctionChain,
    HoleSetChain,
    JunctionSetChain,
    PairingChain,
    FacesGroupChain,
    NodeChain,
    ArcChain,
    ParasitePatternChain,
    JunctionSetBOChain,
    HoleSetBOChain,
    MinimalZoneChain,
    ManifoldComponentChain
  };
  /// Without a context, for tests, it belongs to whoever made it.
  QORkyvAutoMidSurfaceAlgoElt(QORkyvAutoMidSurfaceContext* iContext, Chain iChain);

  virtual double ComputeAbsoluteWeight() { return 0; }
  // For the statistics of the run, of what is built: zones, junction sets, hole sets.
  virtual double ComputeSuccessRate(QORPersistentBody* /*iResult*/) { return 0; }  // share of it in the result
  virtual bool IsBuilt() { return false; }
  virtual int GetPatternType() { return 0; }  // of a junction set, QORAutoMidSurfaceGraph::PatternType
  /// What is built for another element, as a zone for an arc, names it.
  virtual const QORkyvAutoMidSurfaceAlgoElt* GetPurpose() const { return nullptr; }
  QORkyvAutoMidSurfaceAlgoElt* FindBuiltFor(Chain iChain) const;  // the one of a chain that names this one, or null
  virtual void Dump(QORVUXOutput& ioOut) const { ioOut << QORkyvObjName(this); }
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  double ComputeRelativeWeight(double iTotal);  // its share; 0 of nothing
  static double ComputeTotalWeight(const QORListPtrQORkyvAutoMidSurfaceAlgoElt& iElements);

  QORkyvAutoMidSurfaceContext* const _Context;
};

/// The elements of a chain in their order: for (auto* group :
/// QORMidSurfaceElements<QORAutoMidSurfaceFacesGroup>(chain))
template <class Element>
class QORMidSurfaceElements {
 public:
  explicit QORMidSurfaceElements(QORkyvChainMaster* iChain) : _chain(iChain) {}
  struct Iterator {
    QORkyvChainMaster* chain;
    QORkyvAlgoElt* element;
    Element* operator*() const { return static_cast<Element*>(element); }
    Iterator& operator++() { return element = NextElt(chain, element), *this; }
    bool operator!=(const Iterator& iOther) const { return element != iOther.element; }
  };
  Iterator begin() const { return {_chain, NextElt(_chain)}; }
  Iterator end() const { return {_chain, nullptr}; }

 private:
  QORkyvChainMaster* _chain;
};
