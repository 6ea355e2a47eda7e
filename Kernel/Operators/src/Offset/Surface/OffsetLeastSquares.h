#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Vec.hxx>
#include <initializer_list>
#include <vector>

namespace offsets {

/// Wanted of a step: normal * step = value.
struct Equation {
  gp_Vec normal;
  double value;
};

/// The step that fits the equations best. The second set counts only in directions that the first leaves free, that is
/// whose share in all its normals is below `iFree`.
gp_Vec Solve(const std::vector<Equation>& iEquations, const std::vector<Equation>& iFurther = {}, double iFree = 1e-4);
/// The same with several sets, each of which counts where those before leave it free.
gp_Vec Solve(std::initializer_list<const std::vector<Equation>*> iSets, double iFree);

}  // namespace offsets
