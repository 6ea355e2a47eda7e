#pragma once
#include "AutoMidSurface/Junction.h"

/// Junctions that hang together: those round a box, ribs on one bottom, all that stand on a hull.
class QORExport QORAutoMidSurfaceMacroJunction : public QORAutoMidSurfaceJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMacroJunction);

 public:
  using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
  /// Its arcs are those of its junctions.
  long SetListOfMicroJunctions(const Micros& iJunctions);
  long GetListOfMicroJunctions(Micros& oJunctions) const { return oJunctions = _junctions, S_OK; }
  long GetListOfMicroJunctions(Graph::PatternType iType, Micros& oJunctions) const;
  void Dump(QORVUXOutput& ioOut) const override;

 protected:
  QORAutoMidSurfaceMacroJunction(Context* iContext, Graph::MacroPatternType iType)
      : QORAutoMidSurfaceJunction(iContext, Graph::NoneType, iType) {}

 private:
  Micros _junctions;
};

/// L or T junctions tied together by free forms.
class QORExport QORAutoMidSurfaceMacroWithFreeFormJunction : public QORAutoMidSurfaceMacroJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMacroWithFreeFormJunction);

 public:
  Micros GetListOfMainMicroTypedJunctions() const;
  Micros GetListOfMicroFreeFormJunctions() const;

 protected:
  using QORAutoMidSurfaceMacroJunction::QORAutoMidSurfaceMacroJunction;
};

/// Junctions round holes that their walls would leave, were they joined two by two.
class QORExport QORAutoMidSurfaceMacroHole : public QORAutoMidSurfaceMacroJunction {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMacroHole);

 public:
  void SetListOfHoles(const QORListPtrQORAutoMidSurfaceHole& iHoles) { _listOfHoles = iHoles; }
  const QORListPtrQORAutoMidSurfaceHole& GetListOfHoles() const { return _listOfHoles; }
  void Dump(QORVUXOutput& ioOut) const override;

 protected:
  using QORAutoMidSurfaceMacroJunction::QORAutoMidSurfaceMacroJunction;

 private:
  QORListPtrQORAutoMidSurfaceHole _listOfHoles;
};

#define QORMacroJunctionClass(Class, Base, Type, Content)              \
  class QORExport Class : public Base {                                \
    QORVUXDeclareMetaClass(Class);                                     \
                                                                       \
   public:                                                             \
    explicit Class(Context* iContext) : Base(iContext, Graph::Type) {} \
    Content                                                            \
  }

QORMacroJunctionClass(QORAutoMidSurfaceMacroLWithFreeFormJunction, QORAutoMidSurfaceMacroWithFreeFormJunction,
                      MacroLWithFreeFormJunction, );
QORMacroJunctionClass(QORAutoMidSurfaceMacroTWithFreeFormJunction, QORAutoMidSurfaceMacroWithFreeFormJunction,
                      MacroTWithFreeFormJunction, );
/// Ribs on one bottom, or a rib with the T junction on the other side of its bottom.
QORMacroJunctionClass(
    QORAutoMidSurfaceMacroRibJunction, QORAutoMidSurfaceMacroJunction, MacroRibJunction,
    long GetListOfMicroRibJunctions(Micros& oRibs)
        const { return GetListOfMicroJunctions(Graph::RibJunction, oRibs); });
/// L junctions round one corner, or round several that follow each other.
QORMacroJunctionClass(QORAutoMidSurfaceMacroLHole, QORAutoMidSurfaceMacroHole, MacroLHoleJunction, );
/// The hull with the corners on it.
QORMacroJunctionClass(QORAutoMidSurfaceMacroHull, QORAutoMidSurfaceMacroJunction, MacroHullJunction,
                      long GetMicroHull(QORAutoMidSurfaceMicroJunction*& oHull) const;);
#undef QORMacroJunctionClass
