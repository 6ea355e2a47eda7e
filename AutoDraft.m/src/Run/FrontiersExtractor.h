#pragma once
#include <vector>

#include "Operators/Draft.h"
#include "QORAutoBaseScan.h"
#include "Run/HalfDraft.h"

/// Finds the lines round the walls that a draft will incline, by the reading that the draft itself starts from. No body
/// is built: walls that turn are placed only, and surfaces that would hang from borders are followed by their rulings.
class QORAutoDraftFrontiersExtractor {
 public:
  explicit QORAutoDraftFrontiersExtractor(const QORAutoDraftTool& iTool) : _tool(iTool) {}
  void ExtractFrontiers(const MoldHalf& iHalf, std::vector<QORDraftLine>& ioFrontiers) const;

 private:
  const QORAutoDraftTool& _tool;
};

/// Of a preview it makes no objects but rows of points.
class QORAutoDraftBuildableObjectsGenerator {
 public:
  explicit QORAutoDraftBuildableObjectsGenerator(double iTolerance) : _tolerance(iTolerance) {}
  /// One row for each line that goes on without a break. The scans are those of the kinds of lines, in their order.
  void BuildPreview(const std::vector<QORDraftLine>& iFrontiers, const QORListPtrQORAutoBaseScan& iScans) const;

 private:
  double _tolerance;
};
