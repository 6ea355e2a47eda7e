#pragma once

// What is nothing, or the same, on the way to a result. What a model calls so is far coarser: see Tolerance.h.

/// Nearer places are one place for OCCT, in mm: no vertex and no edge is more exact.
constexpr double QORSamePlace = 1e-7;
/// A shorter length is none: the last step of a search, or what rounding leaves of nothing.
constexpr double QORNoLength = 1e-9;
/// A shorter vector points nowhere.
constexpr double QORNoDirection = 1e-12;
