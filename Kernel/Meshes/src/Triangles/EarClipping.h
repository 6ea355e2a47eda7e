#pragma once
#include <array>
#include <gp_XY.hxx>
#include <vector>

/// Triangles that fill the region between loops of points, each with a positive turn. The senses of the loops do not
/// matter: the largest is the outer one. Loops that touch or cross are filled as well as may be.
std::vector<std::array<int, 3>> QORClipEars(const std::vector<gp_XY>& iPoints, std::vector<std::vector<int>> iLoops);
