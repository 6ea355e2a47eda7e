/*
 * Empties its lists whenever a context is set, and reads from that context whether structures are
 * looked for.
 */
#include "Ground/StructureContext.h"

#include "Ground/Context.h"

void QORAutoMidSurfaceStructureContext::SetContext(QORkyvAutoMidSurfaceContext* iContext) {
  _context = iContext;
  Reset();
}

long QORAutoMidSurfaceStructureContext::Reset() {
  _listOfMacroStructures.RemoveAll();
  _listOfJunctionsAbsorbedByStructureJunctions.RemoveAll(), _listOfJunctionsAbsorbedByMacroStructures.RemoveAll();
  return S_OK;
}

bool QORAutoMidSurfaceStructureContext::IsStructureDetectionActive() const {
  // Without a context, in flat shape mode or at level 0: no.
  return _context && !_context->_FlatShapeMode && _context->GetLevel(QORAutoMidSurfacePilot::StructurePattern);
}
