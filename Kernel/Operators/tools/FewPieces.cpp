// OCCT's fillet allows the surface of a strip five thousand pieces, and clears the room for all of them each time: that
// takes longer than most strips. Those that work out have a few dozen. One that needs more chases a kink until the
// worker's time is used up, and a new worker has to start.
#include <dlfcn.h>

#include <Approx_SweepApproximation.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>

void Approx_SweepApproximation::Perform(const double iFirst, const double iLast, const double iInSpace,
                                        const double iAtBorders, const double iInPlane, const double iAngle,
                                        const GeomAbs_Shape iContinuity, const int iMostDegree, const int iMostPieces) {
  constexpr int kOfFillets = 5000, kMostPieces = 100;
  using Function =
      void(Approx_SweepApproximation*, double, double, double, double, double, double, GeomAbs_Shape, int, int);
  static auto* const hidden =
      reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "_ZN25Approx_SweepApproximation7PerformEdddddd13GeomAbs_Shapeii"));
  const bool isFillet = iMostPieces >= kOfFillets;
  hidden(this, iFirst, iLast, iInSpace, iAtBorders, iInPlane, iAngle, iContinuity, iMostDegree,
         isFillet ? kMostPieces : iMostPieces);
  if (isFillet && done && tabVKnots->Length() > kMostPieces) throw Standard_Failure("the strip is too uneven here");
}
