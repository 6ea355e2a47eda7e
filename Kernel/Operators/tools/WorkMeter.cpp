// Algorithms of OCCT tell nobody how far they are, but whatever takes long keeps asking for memory, for points of
// splines or for cells and surfaces by their handles. This program stands before the functions that give them, and
// counts.
#include "WorkMeter.h"

#include <dlfcn.h>

#include <BSplCLib.hxx>
#include <IntTools_BeanFaceIntersector.hxx>
#include <Intf_InterferencePolygon2d.hxx>
#include <Intf_Polygon2d.hxx>
#include <NCollection_BaseSequence.hxx>
#include <PLib.hxx>
#include <Standard_Transient.hxx>
#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <utility>

namespace {

// Nanoseconds of a usual core, for each call and for what comes with it. Fitted to offsets of real parts, whose time
// they tell within a third or so.
constexpr int kMemory = 25, kDerivatives = 90, kValue = 52, kValues = 122, kSplineValue = 204, kHandle = 40;
constexpr int kNode = 2, kRange = 5, kSides = 30;
// And for each number that goes into a point: many on surfaces of high degree, which cost several times as much.
constexpr double kOfDerivatives = 0.5, kOfValue = 0.3, kOfSplineValue = 0.2;

constexpr int64_t kPortion = 5'000;  // threads tell the others in portions
thread_local constinit int64_t own = 0;
constinit std::atomic<int64_t> done = 0, most = INT64_MAX;
constinit std::atomic<void (*)()> usedUp = nullptr;

void Count(int64_t iCost) {
  if ((own += iCost) < kPortion) return;
  const int64_t now = done += std::exchange(own, 0);
  if (now > most)
    if (void (*const end)() = usedUp.exchange(nullptr)) end();
}

/// The functions of OCCT that those of this program hide, which call them. The first handle asks for them, while the
/// libraries start: one that is not there must end the worker then, and not in the midst of a task.
struct Hidden {
  template <class Function>
  struct Found {
    explicit Found(const char* iName) : function(reinterpret_cast<Function*>(dlsym(RTLD_NEXT, iName))) {
      if (function) return;
      std::fprintf(stderr,
                   "halvo-worker cannot run with this OpenCASCADE, which lacks %s. It needs the version that it was "
                   "built with.\n",
                   iName);
      std::_Exit(EXIT_FAILURE);
    }
    Function* const function;
  };
  Found<void(const Standard_Transient*)> increment{"_ZNK18Standard_Transient19IncrementRefCounterEv"};
  Found<NCollection_SeqNode*(const NCollection_BaseSequence*, int)> find{"_ZNK24NCollection_BaseSequence4FindEi"};
  Found<void(double, int, int, double&, int, double&)> bohm{"_ZN8BSplCLib4BohmEdiiRdiS0_"};
  Found<void(double, int, double&, int, double&)> eval{"_ZN8BSplCLib4EvalEdiRdiS0_"};
  Found<void(double, int, int, int, double&, double&)> polynomial{"_ZN4PLib14EvalPolynomialEdiiiRdS0_"};
  Found<void(double, int, int, int, double&, double&)> value{"_ZN4PLib26NoDerivativeEvalPolynomialEdiiiRdS0_"};
  Found<void(Intf_InterferencePolygon2d*, const Intf_Polygon2d&, const Intf_Polygon2d&)> interference{
      "_ZN26Intf_InterferencePolygon2d12InterferenceERK14Intf_Polygon2dS2_"};
  Found<bool(IntTools_BeanFaceIntersector*, const IntTools_CurveRangeSample&, const Bnd_Box&,
             const IntTools_SurfaceRangeSample&, const Bnd_Box&, IntTools_CurveRangeLocalizeData&,
             IntTools_SurfaceRangeLocalizeData&, IntTools_ListOfCurveRangeSample&, IntTools_ListOfSurfaceRangeSample&)>
      localize{
          "_ZN28IntTools_BeanFaceIntersector17LocalizeSolutionsERK25IntTools_CurveRangeSampleRK7Bnd_"
          "BoxRK27IntTools_SurfaceRangeSampleS5_R31IntTools_CurveRangeLocalizeDataR33IntTools_"
          "SurfaceRangeLocalizeDataR16NCollection_ListIS0_ERSD_IS6_E"};

  static const Hidden& Get() {
    static const Hidden all;
    return all;
  }
};

}  // namespace

const QORWorkerMeter workMeter{[](double seconds, void (*end)()) {
                                 own = 0, done = 0;
                                 most = int64_t(1e9 * seconds), usedUp = end;
                               },
                               [] {
                                 usedUp = nullptr;
                                 return 1e-9 * double(done + own);
                               },
                               [](double seconds) {
                                 if (seconds < 0)
                                   done += int64_t(1e9 * seconds);  // all threads may use it
                                 else
                                   Count(int64_t(1e9 * seconds));
                               },
                               [] { return 1e-9 * double(most - done - own); }};

#ifndef __SANITIZE_ADDRESS__  // it has its own
/// Only an allocation that fails may leave its mark, by which the worker gives up a task. Where the memory of a thread
/// is full, the C library takes a new piece for it, gives that back at once if the old one still has a large rest, and
/// leaves the mark. Then it finds the memory elsewhere.
template <class Allocate>
static void* Unmarked(const Allocate& iAllocate) {
  const int mark = errno;
  void* const memory = iAllocate();
  if (memory) errno = mark;
  return memory;
}

extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* malloc(size_t iSize) {
  Count(kMemory);
  return Unmarked([&] { return __libc_malloc(iSize); });
}
void* calloc(size_t iCount, size_t iSize) {
  Count(kMemory);
  return Unmarked([&] { return __libc_calloc(iCount, iSize); });
}
void* realloc(void* iFormer, size_t iSize) {
  return Unmarked([&] { return __libc_realloc(iFormer, iSize); });
}
}
#endif

void Standard_Transient::IncrementRefCounter() const {
  Count(kHandle);
  Hidden::Get().increment.function(this);
}

// A fillet that finds no end adds point after point to a list, and walks along it for each of them.
NCollection_SeqNode* NCollection_BaseSequence::Find(const int iPlace) const {
  Count(kNode * std::max(0, std::min({iPlace, mySize - iPlace, std::abs(iPlace - myCurrentIndex)})));
  return Hidden::Get().find.function(this, iPlace);
}

void BSplCLib::Bohm(const double iPlace, const int iDegree, const int iOrder, double& ioKnots, const int iDimension,
                    double& ioPoles) {
  Count(kDerivatives + int64_t(kOfDerivatives * iDegree * iOrder * iDimension));
  Hidden::Get().bohm.function(iPlace, iDegree, iOrder, ioKnots, iDimension, ioPoles);
}

void BSplCLib::Eval(const double iPlace, const int iDegree, double& ioKnots, const int iDimension, double& ioPoles) {
  Count(kSplineValue + int64_t(kOfSplineValue * iDegree * iDegree * iDimension));
  Hidden::Get().eval.function(iPlace, iDegree, ioKnots, iDimension, ioPoles);
}

void PLib::EvalPolynomial(const double iPlace, const int iOrder, const int iDegree, const int iDimension,
                          double& ioCoefficients, double& ioResults) {
  Count(kValues + int64_t(kOfValue * iDegree * (iOrder + 1) * iDimension));
  Hidden::Get().polynomial.function(iPlace, iOrder, iDegree, iDimension, ioCoefficients, ioResults);
}

void PLib::NoDerivativeEvalPolynomial(const double iPlace, const int iDegree, const int iDimension, const int iLast,
                                      double& ioCoefficients, double& ioResults) {
  Count(kValue + int64_t(kOfValue * iDegree * iDimension));
  Hidden::Get().value.function(iPlace, iDegree, iDimension, iLast, ioCoefficients, ioResults);
}

// Curves in the parameters of a face meet where their polygons do. Of long ones that run beside each other this
// compares all sides, for half a minute in all.
void Intf_InterferencePolygon2d::Interference(const Intf_Polygon2d& iOne, const Intf_Polygon2d& iOther) {
  Count(kSides * int64_t(iOne.NbSegments()) * iOther.NbSegments());
  Hidden::Get().interference.function(this, iOne, iOther);
}

// Where an edge runs within a face, this finds pieces of both that are near each other by the ten thousand. What
// follows goes through all that are left for each piece of the face, for half a minute, and asks for nothing.
bool IntTools_BeanFaceIntersector::LocalizeSolutions(
    const IntTools_CurveRangeSample& iOnEdge, const Bnd_Box& iEdgeBox, const IntTools_SurfaceRangeSample& iOnFace,
    const Bnd_Box& iFaceBox, IntTools_CurveRangeLocalizeData& ioEdgeData, IntTools_SurfaceRangeLocalizeData& ioFaceData,
    IntTools_ListOfCurveRangeSample& oOnEdge, IntTools_ListOfSurfaceRangeSample& oOnFace) {
  const bool isDone = Hidden::Get().localize.function(this, iOnEdge, iEdgeBox, iOnFace, iFaceBox, ioEdgeData,
                                                      ioFaceData, oOnEdge, oOnFace);
  std::set<std::array<int, 4>> pieces;
  int64_t left = oOnFace.Size(), steps = 0;
  for (const IntTools_SurfaceRangeSample& piece : oOnFace) {
    if (pieces.insert({piece.GetIndexU(), piece.GetIndexV(), piece.GetDepthU(), piece.GetDepthV()}).second)
      steps += left;
    left--;
  }
  Count(kRange * steps);
  return isDone;
}
