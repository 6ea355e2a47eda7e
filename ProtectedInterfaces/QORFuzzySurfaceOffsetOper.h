#pragma once
#include <memory>

#include "Topology/RecordFields.h"

class QORListValQORMathPoint;
class QORRawColldouble;

enum QORFuzzySurfaceOffsetOperType {
  ExactRoughOffset = 1,    // one face near the offset of the whole skin: the preset
  PolyRoughOffset = 2,     // the same as triangles
  PolyEnvelopOffset = 3,   // triangles right round the skin
  PolyThickSurface = 4,    // triangles round all between the skin and its offset: a solid
  AdaptiveRoughOffset = 5  // a face for an exact skin, triangles for a faceted one
};

/// Offsets a skin whose exact offset is impossible or of no use: the result may stray from it by a deviation. In return
/// faces, folds and gaps of the skin do not matter.
///
///   QORFuzzySurfaceOffsetOper offset(data, skin);
///   offset.SetClientOffsetValue(10);
///   offset.SetDeviationAllowed(1);
///   offset.Run();
///
/// A face needs a skin with an outer border, in which there may be holes; triangles come from any body. The deviation
/// must be above 0.1.
class QORExport QORFuzzySurfaceOffsetOper : public QORTopOperator {
  QORVUXDeclareMetaClass(QORFuzzySurfaceOffsetOper);
  QORDeclareRecord();

 public:
  QORFuzzySurfaceOffsetOper(const QORTopData& iData, QORBody* iSkin);
  ~QORFuzzySurfaceOffsetOper() override;

  void SetDeviationAllowed(double iDeviation);
  void SetClientOffsetValue(double iOffset);  // positive along the normals; without it the skin is only smoothed
  void SetTypeOfOperation(QORFuzzySurfaceOffsetOperType iType);
  void SetOrientation(unsigned char iAsSkin);      // 0: the normals of the result are turned
  void SetSmoothOption(unsigned char iOn);         // small waves are taken out first
  void SetPercentOfSuccessInFit(double iShare);    // of the offset that the face must meet, preset 1
  void SetCallback(QORVUXProgressBar* iProgress);  // moved by the run; null is allowed

  int Run() override { return QORTopOperator::Run(); }
  long Run(double iShare, int iVersion);  // with this share of success
  int RunOperator() override;

  /// 0 none; 1 deviation too small; 2 nothing left; 3 no mesh of the skin; 4 several borders; 5 branches; 6 no offset;
  /// 7 no sheet; 8 no face; 9 memory; 10 interrupted; 11 offset too small; 12 other failures with triangles.
  int GetError() const;
  /// Borders and edges with more than two triangles, after each step, and how far the run has come.
  void GetInformation(int& oBorders, int& oBranches, int& oOffsetBorders, int& oOffsetBranches,
                      unsigned char& oIsOffset, int& oSimpleBorders, int& oSimpleBranches, unsigned char& oIsSimple,
                      unsigned char& oIsFitted, unsigned char& oIsDone) const;
  /// Measured on the result: how far it is from the offset at most, at how many points that was asked, and those of
  /// them that lie beyond the deviation.
  long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                       QORRawColldouble& oDeviations) const;
  /// Whether a run will find memory enough: 0 yes, 1 perhaps, 2 no.
  static int GetMemoryAllocationGuessDiag(QORSoftwareConfiguration* iConfiguration, QORBody* iSkin, double iDeviation,
                                          double iOffset, QORFuzzySurfaceOffsetOperType iType);

  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  using QORTopOperator::DumpOutput;

  // Accepted, without effect.
  void SetClientVersionning(int) {}

 private:
  class Work;
  std::unique_ptr<Work> _work;
};
