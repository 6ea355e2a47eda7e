#pragma once
#include "Persistence/RunContext.h"
#include "QORMidSurfaceJunctionSolverPilot.h"

class QORMidSurfaceJunctionSolverImpl;

/// What the elements of one run share. Its chains own them.
class QORkyvMSJSContext : public QORkyvPersistentContext {
  QORVUXDeclarePool(QORkyvMSJSContext);

 public:
  enum Chain {
    ConnectedMinimalSkin,
    Connection,
    Junction,
    ConnectionsSet,
    MultiJunction,
    ConnectionNode,
    JunctionExtremity,
    Intersection,
    ConnectedManifold
  };
  QORkyvMSJSContext(QORBody* iSkins, QORPersistentExtTopOperator* iOperator);
  ~QORkyvMSJSContext() override { DeleteChains(); }  // elements remove what they made through this context
  void Dump(QORVUXOutput& ioOut) const override;

  QORMidSurfaceJunctionSolverPilot _Pilot;
  unsigned char _NodesBuilt = 0;  // from then on it is known which junctions touch each other
};
