#pragma once
#include <memory>

#include "Base/CellLists.h"
#include "Topology/RecordFields.h"

class QORListValQORMathPoint;
class QORRawColldouble;

/// One face in place of a skin of many: it stays within a deviation of them, whatever their edges, steps and slits.
///
///   std::unique_ptr<QORFuzzyTopoSimplifyOper> simplify(QORCreateFuzzyTopoSimplifyOper(factory, data, skin, 0.5));
///   simplify->Run();
///
/// The skin must have an outer border, in which there may be holes. Slits about as narrow as the deviation are closed,
/// also between parts that do not touch. The deviation must be at least 0.2.
class QORExport QORFuzzyTopoSimplifyOper : public QORTopOperator {
  QORVUXDeclareMetaClass(QORFuzzyTopoSimplifyOper);
  QORDeclareRecord();

 public:
  QORFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin);
  ~QORFuzzyTopoSimplifyOper() override;

  void SetDeviationAllowed(double iDeviation);
  void SetCallback(QORVUXProgressBar* iProgress);  // moved by the run; null is allowed
  int RunOperator() override;

  int GetError() const;  // as of a fuzzy offset; 1 when the run went by the middle skin
  /// Both count what is wrong with the mesh at its worst; -1 when the run went by the middle skin.
  void GetInformation(int& oBorders, int& oBranches, unsigned char& oIsOffset, unsigned char& oIsSimple,
                      unsigned char& oIsDone) const;
  /// Measured on the result: how far it is from the skin at most, at how many points that was asked, and those of them
  /// that lie beyond the deviation.
  long GetMaxDeviation(double& oMost, int& oPoints, QORListValQORMathPoint& oBeyond,
                       QORRawColldouble& oDeviations) const;
  long GetG0Deviation(double& oGap, double& oMost, int& oWithin, int& oBeyond, QORListValQORMathPoint& oPoints) const;
  static int GetMemoryAllocationGuessDiag(QORSoftwareConfiguration* iConfiguration, QORBody* iSkin, double iDeviation);

  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  using QORTopOperator::DumpOutput;

  void SetRadiusValue(double iRadius);  // kept with the record only

 private:
  class Work;
  std::unique_ptr<Work> _work;
};

/// Null without a body.
QORExport QORFuzzyTopoSimplifyOper* QORCreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                   QORBody* iSkin, double iDeviation);
/// The list must hold one body; the deviation is still to be set.
QORExport QORFuzzyTopoSimplifyOper* QORCreateFuzzyTopoSimplifyOper(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                   const QORListPtrQORBody& iSkins);
