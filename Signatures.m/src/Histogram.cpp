/*
 * Gathers samples, turns them into the share of samples in each bin, and compares two such results
 * by squared distance. AddSample collects, GenerateHistogram then fills _counts and _values, and
 * comparing and printing read the values alone. A sample added later has no effect on these until
 * GenerateHistogram runs again. Write and Read have to keep the same order of fields.
 */
#include "Signatures/Histogram.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <numeric>

#include "Base/Stream.h"
#include "Base/Trace.h"

HistogramBase::HistogramBase(unsigned int iNbBins) : _nbBins(iNbBins) { _values.Size(int(iNbBins)); }

double HistogramBase::SquareL2Norm(const HistogramBase& iOther) const {
  // Bins past the end of the shorter list are left out, not taken as zero. No root is taken: 1, 0
  // against 0.5, 0.5 gives 0.25 + 0.25 = 0.5.
  return std::transform_reduce(_values.begin(), _values.begin() + std::min(_values.Size(), iOther._values.Size()),
                               iOther._values.begin(), 0.0, std::plus(),
                               [](double a, double b) { return (a - b) * (a - b); });
}

void HistogramBase::PrintHistogram(QORVUXOutput& ioOut, const char* iLabel, const char* iSubLabel) const {
  char prefix[1024];
  if (iSubLabel)
    std::snprintf(prefix, sizeof(prefix), "%s,%s,", iLabel, iSubLabel);
  else
    std::snprintf(prefix, sizeof(prefix), "%s,", iLabel);
  for (double value : _values) ioOut << prefix << value << "\n";
}

Histogram::Histogram(unsigned int iNbSamples, unsigned int iNbBins)
    : HistogramBase(iNbBins), _samples(int(iNbSamples)) {
  _counts.Size(int(iNbBins));
}

void Histogram::AddSample(double iSample) {
  _samples.Append(iSample);
  _sampleMax = std::max(_sampleMax, iSample);
  _sampleMin = std::min(_sampleMin, iSample);
}

void Histogram::GenerateHistogram(double iLower, double iUpper) {
  // Right angles fall on the border of two bins, and rounding would send them now here, now there: a body that was
  // turned would look like another one. A thousandth of a bin keeps them together.
  constexpr double margin = 1e-3;
  _lower = iLower, _upper = iUpper;
  // Emptied before they are sized again, so that the counting below does not go on from an earlier
  // call.
  _counts.RemoveAll(), _counts.Size(int(_nbBins));
  _values.RemoveAll(), _values.Size(int(_nbBins));
  _generated = true;
  if (!_nbBins || !_samples.Size()) return;
  // Equal bounds would divide by zero; a scale of 0 puts the samples into the first bin instead.
  const double scale = iUpper != iLower ? _nbBins / (iUpper - iLower) : 0;
  for (double sample : _samples) {
    const double bin = (sample - iLower) * scale + margin;
    // Samples beyond the bounds go to the outermost bins. With 4 bins from 0 to 8, a sample of 8
    // gives 4.001, is clamped to 3 and lands in bin 4; 5.9999 gives 3.00095 and shares that bin
    // with 6.
    _counts[int(std::clamp(bin, 0.0, double(_nbBins - 1))) + 1]++;
  }
  for (int i = 1; i <= _counts.Size(); i++) _values[i] = double(_counts[i]) / double(_samples.Size());
}

void Histogram::Cleanup() {
  // The values stay, so comparing still works without the samples.
  _samples.RemoveAll(QORCollec::ReleaseMemory);
  _counts.RemoveAll(QORCollec::ReleaseMemory);
}

void Histogram::Write(QORMathStream& ioStream) const {
  ioStream.WriteULong(0);
  ioStream.WriteULong(_nbBins);
  for (double value : {_sampleMin, _sampleMax, _lower, _upper}) ioStream.WriteDouble(value);
  ioStream.WriteBoolean(_generated);
  auto write = [&ioStream](const auto& list, auto writeOne) {
    ioStream.WriteULong(unsigned(list.Size()));
    for (auto value : list) writeOne(value);
  };
  write(_samples, [&ioStream](double value) { ioStream.WriteDouble(value); });
  write(_counts, [&ioStream](uint32_t value) { ioStream.WriteULong(value); });
  write(_values, [&ioStream](double value) { ioStream.WriteDouble(value); });
}

void Histogram::Read(QORMathStream& ioStream) {
  unsigned leading = 0;
  ioStream.ReadULong(leading);
  ioStream.ReadULong(_nbBins);
  for (double* value : {&_sampleMin, &_sampleMax, &_lower, &_upper}) ioStream.ReadDouble(*value);
  ioStream.ReadBoolean(_generated);
  auto read = [&ioStream](auto& list, auto readOne) {
    int count = 0;
    ioStream.ReadCount(count);
    // An empty list in the stream leaves the list of this object as it is.
    if (!count) return;
    list.RemoveAll(), list.Size(count);
    for (auto& value : list) readOne(value);
  };
  read(_samples, [&ioStream](double& value) { ioStream.ReadDouble(value); });
  read(_counts, [&ioStream](uint32_t& value) { ioStream.ReadULong(value); });
  read(_values, [&ioStream](double& value) { ioStream.ReadDouble(value); });
  // The number of bins and the length of the values are stored apart, so they are checked against
  // each other.
  if (unsigned(_values.Size()) != _nbBins) ioStream.Refuse("a histogram whose bins are not as many as it tells");
}
