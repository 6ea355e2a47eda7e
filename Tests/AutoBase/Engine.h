#pragma once
// What every object of the engine needs: an oracle with its thread, names and factory.
#include "AutoBase/Context.h"
#include "Base/Configuration.h"
#include "Geometry/Factory.h"
#include "Maths/Tolerance.h"
#include "Persistence/PersistentBody.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

struct Engine {
  explicit Engine(short iLevel = QORVUXVersionLevel_Newest) : configuration(iLevel) {}

  /// The body with names for all its cells.
  QORPersistentBody* Named(QORBody* iBody) {
    return names.CreatePersistentBodyHelper(&thread, iBody, 1, true, true, true);
  }

  QORGeoFactory factory;
  QORSoftwareConfiguration configuration;
  QORAutoBaseThreadContext thread{&factory};
  QORPersistentCellFactory names{&configuration};
  QORAutoBaseOracle oracle{&configuration, QORGetDefaultTolerance(), &thread, &names};
};
