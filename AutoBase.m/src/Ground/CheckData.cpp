/*
 * Keeps the counts and preview scans of one run and compares them with those of another. The
 * kCounters table drives streaming, merging and comparison, so a counter added there takes part in
 * all three, whereas Dump names its values one by one. A negative count stands for nothing
 * recorded. In a comparison this object is the expectation and the argument is the finding. The
 * preview scans are clones that belong to this object, and they are not streamed.
 */
#include "AutoBase/CheckData.h"

#include <algorithm>

#include "Base/Stream.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Persistence/Oracle.h"

QORVUXImplementMetaClass(QORQWTAutoBaseCheckData, QORVUXStreamAttribute);

using CheckData = QORQWTAutoBaseCheckData;

QORVUXAttrId CheckData::_UAID(&QORVUXStreamAttribute::_UAID);
short CheckData::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORQWTAutoBaseCheckData", "NoAppDef", QORVUXStreamAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORQWTAutoBaseCheckData; }) != nullptr;
}
// Exists for its initializer, which registers the class and the function that creates an empty
// attribute while static objects are set up.
static const short registered = CheckData::QORVUXAttrIdSecureInit();

/// A number that is recorded, in the order of the stream.
struct CheckData::Counter {
  int CheckData::*value;
  unsigned since;  // the version of the stream that has it first
  // Says how a finding may depart from the expectation before CheckResultCheckData reports it; the
  // switch there has one case for each value.
  enum Rule { Same, NoMore, SameFailures, Progress, WithinTolerance } rule;
  const char* difference;
};

// Stream and UnStream walk this table from top to bottom, so the order of the rows is the format.
// A new counter goes at the end with a higher version; a row moved or inserted higher up would
// shift the values read from existing streams.
const CheckData::Counter CheckData::kCounters[] = {
    {&CheckData::_backupEdges, 1, Counter::Same, "not same number of edges filleted by backup ("},
    {&CheckData::_sewings, 1, Counter::NoMore, "not same number of TrimSew called ("},
    {&CheckData::_spheres, 2, Counter::Same, "not same number of successfully called spheres ("},
    {&CheckData::_corners, 3, Counter::Same, "not same number of successfully called MultiCvCorners ("},
    {&CheckData::_progress, 4, Counter::Progress, "Invalid progressbar shecksum ("},
    {&CheckData::_conicalFaces, 5, Counter::WithinTolerance, "not same number of remaining conical faces ("},
    {&CheckData::_createdLinearZones, 6, Counter::Same, "not same number of created linear zones ("},
    {&CheckData::_createdHardZones, 6, Counter::Same, "not same number of created hard zones ("},
    {&CheckData::_failedLinearZones, 6, Counter::SameFailures, "not same number of failed linear zones ("},
    {&CheckData::_failedHardZones, 6, Counter::SameFailures, "not same number of failed hard zones ("},
    {&CheckData::_metaOperations, 7, Counter::Same, "not same number of sucessful meta operations ("},
};

CheckData::~QORQWTAutoBaseCheckData() {
  for (QORAutoBaseScan* scan : _scans) delete scan;
}

// Gives null for a null oracle, for an oracle without check data, and for check data of another
// class.
CheckData* CheckData::Of(QORTopOracle* iOracle) {
  return iOracle ? dynamic_cast<CheckData*>(iOracle->ReadCheckData()) : nullptr;
}

// The first report has to count from 0 and not from the -1 of an unset sum: reports of 5 and 3
// give 5, then 8.
void CheckData::ReportNewProgressBarState(int iState) { _progress = std::max(_progress, 0) + iState; }

void CheckData::SetCheckPreview(const QORListPtrQORAutoBaseScan& iScans) {
  _checkPreview = true;
  // Clones, because the destructor deletes what the list holds. Null entries keep their place, so
  // positions still match in the comparison. A second call appends to the scans of the first.
  for (const QORAutoBaseScan* scan : iScans) _scans.Append(scan ? scan->Clone() : nullptr);
}

void CheckData::AddToOtherCheckData(CheckData& ioOther) const {
  // Adds positive counts alone, and treats an unset target as 0: 4 added to -1 gives 4, and 4
  // added to 3 gives 7. A count of 0 here leaves an unset target unset.
  const auto add = [&](int CheckData::*iValue) {
    if (this->*iValue > 0) ioOther.*iValue = std::max(ioOther.*iValue, 0) + this->*iValue;
  };
  for (const Counter& counter : kCounters) add(counter.value);
  // Named apart because it is neither streamed nor compared, and so has no row in the table.
  add(&CheckData::_successfulSewings);
}

// ------------------------------------------------------------------ recorded

void CheckData::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteULong(_version);
  for (const Counter& counter : kCounters) ioStream.WriteLong(this->*counter.value);
}

void CheckData::UnStream(QORVUXStream& ioStream) {
  ioStream.ReadULong(_version);
  // Counters that are younger than the stream are skipped and keep the value they had before the
  // call. Reading one of them would consume data that belongs to whatever follows.
  for (const Counter& counter : kCounters)
    if (_version >= counter.since) ioStream.ReadLong(this->*counter.value);
}

void CheckData::Dump(QORVUXOutput& ioOut) const {
  // The last argument decides whether the line appears; a bare count given there means that it
  // appears unless it is zero.
  const auto line = [&](const char* iLabel, int iValue, bool iShown) {
    if (iShown) ioOut << iLabel << iValue << "\n";
  };
  const bool isLong = !ioOut.IsShortDump();
  ioOut << "ATTRIBUT DE CHECK AUTOFILLET / AUTODRAFT\n";
  line("Version = ", int(_version), true);
  line("CheckPreview = ", _checkPreview, isLong);
  line("NumberOfEdgesFilletedByManualBackup = ", _backupEdges, _backupEdges);
  line("NumberOfSewings = ", _sewings, true);
  line("NumberOfSuccessfulSewings = ", _successfulSewings, isLong);
  line("NumbersOfSuccsessfulSewingZones = ", _sewedZones, isLong);
  // Failed zones are taken off, and an unset failure count must not add one: 10 zones with
  // failures of 2 and -1 give 8.
  line("NumbersOfZonesToSew = ", _zonesToSew - std::max(_failedLinearZones, 0) - std::max(_failedHardZones, 0), isLong);
  line("NumberOfSuccessfullyBuiltSpheres = ", _spheres, _spheres != -1);
  line("NumberOfSuccessfullyBuiltMultiCvCorners = ", _corners, _corners != -1);
  line("ProgressBarCheckSum = ", _progress, _progress != -1);
  line("NumberOfCreatedLinearZones = ", _createdLinearZones, _createdLinearZones != -1);
  line("NumberOfFailedLinearZones = ", _failedLinearZones, _failedLinearZones != -1);
  line("NumberOfCreatedHardZones = ", _createdHardZones, _createdHardZones != -1);
  line("NumberOfFailedHardZones = ", _failedHardZones, _failedHardZones != -1);
  line("NumberOfRemainingConicalFaces = ", _conicalFaces, _conicalFaces && isLong);
  line("NumberOfSuccessfulMetaOperations = ", _metaOperations, _metaOperations);
}

// ------------------------------------------------------------------ compared

bool CheckData::CheckResultCheckData(const CheckData& iResult, QORGeoFactory* iFactory) const {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const char* const start = "CheckQWTAutoBase ##### ";
  bool same = true;
  out << "\n########## QORQWTAutoBaseCheckData::CheckResultCheckData ###########\n";

  // Compared only if this side recorded a preview; the factory is needed for the resolution that
  // serves as tolerance.
  if (_checkPreview && iFactory) {
    if (!iResult._checkPreview) {
      out << "Preview not recorded in result\n";
      same = false;
    } else if (iResult._scans.Size() != _scans.Size()) {
      out << start << "Preview mapping mismatch (Not same number of scans\n";
      same = false;
    } else {
      bool equal = true;
      // Lists count from 1. Two null scans are equal, a null and a scan are not, and the loop ends
      // at the first difference.
      for (int i = 1; i <= _scans.Size() && equal; i++)
        equal = _scans[i] && iResult._scans[i] ? _scans[i]->IsEqualTo(iResult._scans[i], iFactory->GetResolution())
                                               : _scans[i] == iResult._scans[i];
      out << start << (equal ? "Preview mapping successful\n" : "Preview mapping mismatch\n");
      same &= equal;
    }
  }

  for (const Counter& counter : kCounters) {
    const int expected = this->*counter.value, found = iResult.*counter.value;
    // By default an expectation that was not recorded is not compared, and a reported difference
    // fails the check. The rules below change one or the other.
    bool differs = expected >= 0 && found != expected, fails = true;
    int tolerance = 0;
    switch (counter.rule) {
      case Counter::Same:
        break;
      case Counter::NoMore:
        // Fewer is accepted: with 40 expected, 38 passes, 41 is a difference, and so is an unset
        // finding.
        differs = expected >= 0 && (found > expected || found < 0);
        break;
      case Counter::SameFailures:
        // No failures expected and none recorded mean the same, so 0 against -1 passes.
        differs = differs && !(found == -1 && expected == 0);
        break;
      case Counter::Progress:
        // The sum is compared only when the environment variable is exactly 1.
        differs = differs && QORMathDebug::integerGetEnv("QORCheckProgressBar") == 1;
        break;
      case Counter::WithinTolerance:
        differs = found != expected;
        tolerance = QORMathDebug::integerGetEnv("QORAutoDraftConicalFacesTolerance");
        // A difference within the tolerance is still written but does not fail: with 10 expected
        // and a tolerance of 2, 12 is only reported and 13 fails.
        fails = std::abs(found - expected) > tolerance;
        break;
    }
    if (!differs) continue;
    out << start << counter.difference << found << "/" << expected << " awaited)\n";
    if (tolerance) out << "QORAutoDraftConicalFacesTolerance = " << tolerance << "\n";
    same &= !fails;
  }

  // Comes after the comparisons, so the differences are in the output even when the verdict is
  // overridden.
  if (!same && QORMathDebug::integerGetEnv("QORAutoBaseNoCheckDataValidate")) {
    out << start << "Check is KO but forced to OK because QORAutoBaseNoCheckDataValidate has been set\n";
    same = true;
  }
  out << "\n########## END OF QORQWTAutoBaseCheckData::CheckResultCheckData ###########\n";
  return same;
}
