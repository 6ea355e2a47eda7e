#pragma once
#include "Base/ObjectModel.h"

/// The switches of a run, from the version level of the caller's configuration. While debug mode is on (Base/System.h)
/// and the variable QORMidSurfaceJunctionSolverPilot holds "GetEnv", a variable such as
/// QORMidSurfaceJunctionSolver_Initialization sets one.
class QORMidSurfaceJunctionSolverPilot : public QORVUXVirtual {
 public:
  QORMidSurfaceJunctionSolverPilot();
  void Init(short iVersionLevel);

  /// 0: equal inputs are one; 1: so are the two halves of a junction that share the border of a hole.
  short _Initialization = 0;
  short _Simplify = 1;           // 0: SetSimplifyMode is ignored, nothing is simplified
  short _AssembleManifolds = 1;  // 0: the skins stay as they come
  short _ShowDebugBodies = 0;    // 1: what the run made on its way stays in the model

 private:
  void Read(const char* iName, short& ioSwitch) const;
  bool _ReadEnvironment;
};
