#pragma once
#include "AutoMidSurface/Objects.h"

/// The frameworks of walls that a run has found, and which junctions and walls they have taken in.
class QORExport QORAutoMidSurfaceStructureContext {
 public:
  void SetContext(QORkyvAutoMidSurfaceContext* iContext);
  long Reset();
  /// Whether frameworks are looked for at all.
  bool IsStructureDetectionActive() const;

  void AddMacroStructure(QORAutoMidSurfaceMacroStructure* iStructure);  // once
  const QORListPtrQORAutoMidSurfaceMacroStructure& GetMacroStructures() const { return _listOfMacroStructures; }
  /// T, rib and K junctions that stand on a framework, and the corners in one.
  const QORListPtrQORAutoMidSurfaceJunction& GetListOfJunctionsAbsorbedByStructureJunctions() const {
    return _listOfJunctionsAbsorbedByStructureJunctions;
  }
  const QORListPtrQORAutoMidSurfaceJunction& GetListOfJunctionsAbsorbedByMacroStructures() const {
    return _listOfJunctionsAbsorbedByMacroStructures;
  }
  bool IsJunctionAbsorbed(QORAutoMidSurfaceJunction* iJunction) const;  // it stands on a framework
  bool IsJunctionAbsorbedByMacroStructures(QORAutoMidSurfaceJunction* iJunction) const;
  bool IsArcAbsorbed(QORAutoMidSurfaceArc* iArc) const;  // of such a corner
  bool IsArcInStructure(QORAutoMidSurfaceArc* iArc) const;
  bool IsSingleUpArcOfAbsorbedJunction(QORAutoMidSurfaceArc* iArc) const;

 private:
  QORkyvAutoMidSurfaceContext* _context = nullptr;
  QORListPtrQORAutoMidSurfaceMacroStructure _listOfMacroStructures;
  QORListPtrQORAutoMidSurfaceJunction _listOfJunctionsAbsorbedByStructureJunctions,
      _listOfJunctionsAbsorbedByMacroStructures;
};
