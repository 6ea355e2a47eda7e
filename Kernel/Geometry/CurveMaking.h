#pragma once
// Curves made from points and from other curves, and curves matched with each other.
#include "Geometry/CurveInterpolation.h"
#include "Geometry/CurveMatching.h"
#include "Geometry/CurveOnSurface.h"
#include "Geometry/CurveSmoothing.h"
#include "Geometry/CurveTessellator.h"
