#pragma once
#include "FuzzySteps.h"
#include "QORFuzzySurfaceOffsetTopExt.h"

/// Settings of a fuzzy offset, and what its last run has left.
class QORFuzzySurfaceOffsetOper::Work {
 public:
  Work(QORFuzzySurfaceOffsetOper& iOperator, QORFuzzySurfaceOffsetTopExt& iRough, QORBody* iSkin)
      : skin(iSkin), rough(iRough), _operator(iOperator) {}

  QORBody* const skin;
  QORFuzzySurfaceOffsetTopExt& rough;  // knows the type
  bool typeIsSet = false, offsetIsSet = false, asSkin = true, smooths = false;
  double deviation = 0, offset = 0, share = 1;

  void Run();
  bool MakesFace() const;
  FuzzyShares GetShares() const;

  int error = 0;
  FuzzyMeshCheck checks[3];  // of the skin, of its offset, of the simpler one
  int done = 0;              // steps: offset, simpler mesh, face
  bool hasDeviation = false;
  FuzzyDeviation measured;

 private:
  using Code = FuzzyOffsetError;
  QORFuzzySurfaceOffsetOper& _operator;
  QORListPtrQORVUXDiagnosis _faults;  // of the skin, until somebody hears of them
  int _borders = 0;                   // of the skin
  FuzzyDeviation _refused;            // of a face that strays too often
  double _lost = 0;                   // share of the offset that has fallen off

  [[noreturn]] void Stop(Code iCode, double iLeast = 0, const QORListPtrQORVUXDiagnosis& iReasons = {});
  void CheckInterruption();
  void MakeFace();
  void MakeTriangles();
  Code TryCell(QORIPolyMesh* iSkin, const FuzzyShares& iShares, double iCell);
  Code ApplyPolyMeshOffset(QORIPolyMesh* iSkin, double iCell, QORIPolyMesh* oMesh);
  FuzzyMesh DecimateFuzzyOffset(const FuzzyMesh& iMoved, double iCell);
};
