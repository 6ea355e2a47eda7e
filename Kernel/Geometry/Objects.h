#pragma once
// Points, curves, surfaces and laws, and the root of everything that lives in a factory.
#include "Geometry/Curves.h"
#include "Geometry/Geometry.h"
#include "Geometry/Laws.h"
#include "Geometry/Points.h"
#include "Geometry/Surfaces.h"
