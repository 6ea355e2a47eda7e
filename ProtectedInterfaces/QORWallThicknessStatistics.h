#pragma once
#include "Base/Collection.h"
#include "Base/ObjectModel.h"
#include "QORPGMWallThicknessPolyhedralBody.h"

/// Numbers of a result, and its histograms:
///
///   QORWallThicknessStatistics statistics(*body);
///   std::unique_ptr<QORWallThicknessFrequencyDistribution> classes(statistics.ExtractFrequencyDistribution(20, 1));
///   for (unsigned i = 1; i <= classes->GetNumberOfClasses(); i++) Draw(classes->GetClassValue(i), …GetClassCount(i));
class QORExport QORWallThicknessStatistics : public QORPGMWallThicknessStatistics {
  QORVUXDeclarePool(QORWallThicknessStatistics);

 public:
  /// Reads the body when first asked; faces that it gets afterwards do not count.
  explicit QORWallThicknessStatistics(QORPGMWallThicknessPolyhedralBody& iBody) : _body(iBody) {}
  // Without samples the minimum is infinite, the maximum −infinite and the mean no number.
  unsigned int GetNbSamples() const override { return Computed()._nbSamples; }
  double GetMinThickness() const override { return Computed()._min; }
  double GetMaxThickness() const override { return Computed()._max; }
  double GetMeanThickness() const override { return Computed()._mean; }
  QORWallThicknessFrequencyDistribution* ExtractFrequencyDistribution(
      unsigned int iNbClasses, unsigned char iExcludeCloseToSharpEdge) const override;
  QORWallThicknessFrequencyDistribution* ComputeEqualizedFrequencyDistribution(
      unsigned int iNbClasses, unsigned char iExcludeCloseToSharpEdge) const override;

 protected:
  long ExtractTendency() const;

 private:
  const QORWallThicknessStatistics& Computed() const {
    if (!_computed) ExtractTendency();
    return *this;
  }

  QORPGMWallThicknessPolyhedralBody& _body;
  mutable bool _computed = false;
  mutable unsigned int _nbSamples = 0;
  mutable double _min = 0, _max = 0, _mean = 0;
};

/// Classes of equal width. Their indices start at 0 and go on above the last class; values and counts are asked from 1.
class QORExport QORWallThicknessOriginalFrequencyDistribution : public QORWallThicknessFrequencyDistribution {
  QORVUXDeclarePool(QORWallThicknessOriginalFrequencyDistribution);

 public:
  /// Takes over the counts, which were allocated by malloc; null without any.
  static QORWallThicknessOriginalFrequencyDistribution* New(double iStart, double iWidth, unsigned int* iCounts,
                                                            unsigned int iNbClasses);
  ~QORWallThicknessOriginalFrequencyDistribution() override;
  unsigned int GetNumberOfClasses() const override { return _nbClasses; }
  unsigned int GetClassIndex(double iValue) const override;
  double GetClassValue(unsigned int iClass) const override;  // its middle
  unsigned int GetClassCount(unsigned int iClass) const override;

 private:
  QORWallThicknessOriginalFrequencyDistribution(double iStart, double iWidth, unsigned int* iCounts,
                                                unsigned int iNbClasses)
      : _start(iStart), _width(iWidth), _counts(iCounts), _nbClasses(iNbClasses) {}
  QORWallThicknessOriginalFrequencyDistribution(const QORWallThicknessOriginalFrequencyDistribution&) = delete;
  double _start, _width;
  unsigned int* _counts;
  unsigned int _nbClasses;
};

/// Classes of equally many samples. Everything counts from 1.
class QORExport QORWallThicknessModifiedFrequencyDistribution : public QORWallThicknessFrequencyDistribution {
  QORVUXDeclarePool(QORWallThicknessModifiedFrequencyDistribution);

 public:
  /// Null when the sizes differ.
  static QORWallThicknessModifiedFrequencyDistribution* New(const QORRawColldouble& iBounds,
                                                            const QORRawCollint& iCounts);
  unsigned int GetNumberOfClasses() const override { return unsigned(_bounds.Size()); }
  unsigned int GetClassIndex(double iValue) const override;                                  // 0 without classes
  double GetClassValue(unsigned int iClass) const override { return _bounds[int(iClass)]; }  // its lower bound
  unsigned int GetClassCount(unsigned int iClass) const override { return _counts[int(iClass)]; }

 private:
  QORWallThicknessModifiedFrequencyDistribution(const QORRawColldouble& iBounds, const QORRawCollint& iCounts)
      : _bounds(iBounds), _counts(iCounts) {}
  QORRawColldouble _bounds;  // lower ones, ascending
  QORRawCollint _counts;
};
