/*
 * Sets up what the elements of a run share: one chain per kind of element, and the pilot's
 * switches, read once at construction.
 */
#include "QORkyvMSJSContext.h"

#include "Base/Configuration.h"
#include "Base/Trace.h"

QORkyvMSJSContext::QORkyvMSJSContext(QORBody* iSkins, QORPersistentExtTopOperator* iOperator)
    : QORkyvPersistentContext(iSkins, iOperator) {
  // ConnectedManifold stays last, because the clean-up between runs loops over the chains up to
  // that constant.
  for (const char* name : {"ConnectedMinimalSkin", "Connection", "Junction", "ConnectionsSet", "MultiJunction",
                           "ConnectionNode", "JunctionExtremity", "Intersection", "ConnectedManifold"})
    AddChain(new QORkyvChainMaster(0, 1, name));
  _Pilot.Init(GetVUXLevel(GetSoftwareConfiguration(),
                          "QORMidSurfaceJunctionSolverContext::QORMidSurfaceJunctionSolverContext"));
}

void QORkyvMSJSContext::Dump(QORVUXOutput& ioOut) const {
  const char* const rule = "# -----------------------------\n";
  ioOut << rule << "#         JunctionSolver       \n" << rule << "\n";
}
