#pragma once
#include "Workers/WorkerPool.h"

/// Counts what this process does.
extern const QORWorkerMeter workMeter;
