// Algorithms of OCCT tell nobody how far they are, but whatever takes long keeps asking for memory, for points of
// splines or for cells and surfaces by their handles. This program stands before the functions that give them, and
// counts.
#include "WorkMeter.h"

#include <dlfcn.h>

#include <BSplCLib.hxx>
#include <NCollection_BaseSequence.hxx>
#include <PLib.hxx>
#include <Standard_Transient.hxx>
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <utility>

namespace {

// Nanoseconds of a usual core, for each call and for what comes with it. Fitted to offsets of real parts, whose time
// they tell within a third or so.
constexpr int kMemory = 25, kDerivatives = 100, kValue = 55, kValues = 130, kSplineValue = 210, kHandle = 40;
constexpr int kNode = 2;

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

// The function of OCCT that one of this program hides.
template <class Function>
Function* Hidden(Function* iOwn) {
  Dl_info known{};
  dladdr(reinterpret_cast<void*>(iOwn), &known);
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, known.dli_sname));
}

}  // namespace

const QORWorkerMeter workMeter{[](double seconds, void (*end)()) {
                                 own = 0, done = 0;
                                 most = int64_t(1e9 * seconds), usedUp = end;
                               },
                               [] {
                                 usedUp = nullptr;
                                 return 1e-9 * double(done + own);
                               },
                               [](double seconds) { Count(int64_t(1e9 * seconds)); }};

#ifndef __SANITIZE_ADDRESS__  // it has its own
extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* malloc(size_t iSize) {
  Count(kMemory);
  return __libc_malloc(iSize);
}
void* calloc(size_t iCount, size_t iSize) {
  Count(kMemory);
  return __libc_calloc(iCount, iSize);
}
}
#endif

void Standard_Transient::IncrementRefCounter() const {
  using Function = void(const Standard_Transient*);
  static auto* const hidden =
      reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "_ZNK18Standard_Transient19IncrementRefCounterEv"));
  Count(kHandle);
  hidden(this);
}

// A fillet that finds no end adds point after point to a list, and walks along it for each of them.
NCollection_SeqNode* NCollection_BaseSequence::Find(const int iPlace) const {
  static auto* const hidden = reinterpret_cast<NCollection_SeqNode* (*)(const NCollection_BaseSequence*, int)>(
      dlsym(RTLD_NEXT, "_ZNK24NCollection_BaseSequence4FindEi"));
  Count(kNode * std::max(0, std::min({iPlace, mySize - iPlace, std::abs(iPlace - myCurrentIndex)})));
  return hidden(this, iPlace);
}

void BSplCLib::Bohm(const double iPlace, const int iDegree, const int iOrder, double& ioKnots, const int iDimension,
                    double& ioPoles) {
  static auto* const hidden = Hidden(&BSplCLib::Bohm);
  Count(kDerivatives);
  hidden(iPlace, iDegree, iOrder, ioKnots, iDimension, ioPoles);
}

void BSplCLib::Eval(const double iPlace, const int iDegree, double& ioKnots, const int iDimension, double& ioPoles) {
  using Function = void(double, int, double&, int, double&);
  static auto* const hidden = Hidden(static_cast<Function*>(&BSplCLib::Eval));
  Count(kSplineValue);
  hidden(iPlace, iDegree, ioKnots, iDimension, ioPoles);
}

void PLib::EvalPolynomial(const double iPlace, const int iOrder, const int iDegree, const int iDimension,
                          double& ioCoefficients, double& ioResults) {
  static auto* const hidden = Hidden(&PLib::EvalPolynomial);
  Count(kValues);
  hidden(iPlace, iOrder, iDegree, iDimension, ioCoefficients, ioResults);
}

void PLib::NoDerivativeEvalPolynomial(const double iPlace, const int iDegree, const int iDimension, const int iLast,
                                      double& ioCoefficients, double& ioResults) {
  static auto* const hidden = Hidden(&PLib::NoDerivativeEvalPolynomial);
  Count(kValue);
  hidden(iPlace, iDegree, iDimension, iLast, ioCoefficients, ioResults);
}
