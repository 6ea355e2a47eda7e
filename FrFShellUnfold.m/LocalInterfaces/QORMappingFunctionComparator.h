#pragma once
#include "Base/Trace.h"
#include "Meshes/Mapping.h"

/// Compares the mapping of a replayed run with the one that was recorded.
class QORMappingFunctionComparator {
 public:
  QORMappingFunctionComparator(double iTolerance, QORVUXOutput& ioOut) : _tolerance(iTolerance), _out(ioOut) {}

  /// 0 when both take each vertex of the folded mesh to the same places, else 1: then the output tells where not. It
  /// also tells how much they strain the shell, which alone makes no difference.
  int Compare(const QORPolyMeshMappingFunction& iNew, const QORPolyMeshMappingFunction& iRecorded) const;

 private:
  bool IsAlike(const char* iWhat, int iNew, int iRecorded) const;
  bool ComparePlaces(const QORPolyMeshMappingFunction& iNew, const QORPolyMeshMappingFunction& iRecorded) const;
  void CompareStrain(const QORPolyMeshMappingFunction& iNew, const QORPolyMeshMappingFunction& iRecorded) const;

  double _tolerance;
  QORVUXOutput& _out;
};
