#pragma once
#include "Base/Collection.h"
#include "Base/Export.h"
#include "Maths/Constants.h"

class QORMathStream;
class QORVUXOutput;

/// Shares of equal ranges of a quantity; together they make 1.
class QORExport HistogramBase {
 public:
  explicit HistogramBase(unsigned int iNbBins);  // all 0
  explicit HistogramBase(const QORRawColldouble& iValues) : _nbBins(iValues.Size()), _values(iValues) {}
  virtual ~HistogramBase() = default;
  const QORRawColldouble& Get() const { return _values; }
  double SquareL2Norm(const HistogramBase& iOther) const;  // of the difference; the other one has as many bins
  /// A line for each bin: label, sub-label if any, value.
  void PrintHistogram(QORVUXOutput& ioOut, const char* iLabel, const char* iSubLabel) const;

 protected:
  unsigned int _nbBins;
  QORRawColldouble _values;
};

/// Samples come first, then their histogram over a range. More samples may follow, and the next histogram holds all.
class QORExport Histogram : public HistogramBase {
 public:
  Histogram(unsigned int iNbSamples, unsigned int iNbBins);
  void AddSample(double iSample);
  void GenerateHistogram(double iLower, double iUpper);  // what lies outside counts at the ends
  double SampleMin() const { return _sampleMin; }        // without samples the largest number
  double SampleMax() const { return _sampleMax; }        // without samples its opposite
  int GetNbSamples() const { return _samples.Size(); }
  const QORRawCollQORULONG32& GetCounts() const { return _counts; }
  void Cleanup();  // keeps the shares only
  void Write(QORMathStream& ioStream) const;
  void Read(QORMathStream& ioStream);  // raises on a damaged stream

 private:
  double _sampleMin = QORdoubleMax, _sampleMax = -QORdoubleMax, _lower = QORdoubleMax, _upper = -QORdoubleMax;
  QORRawColldouble _samples;
  QORRawCollQORULONG32 _counts;
  bool _generated = false;
};
