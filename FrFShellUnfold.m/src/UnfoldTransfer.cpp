// A transfer by an unfold is a run of its own, so that it can be recorded, replayed and judged.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"

namespace {

// Makes one transfer an operator of its own. In a live run it borrows the unfold that RunTransfer
// passes in, which must outlive it; built from a record, it makes and owns an unfold and has to
// run that first. Past this point both go the same way through RunOperator, the checks and
// Describe.
class QORTopFrFShellUnfoldTransferVUXReplay : public QORTopOperator {
  QORDeclareRecord();

 public:
  QORTopFrFShellUnfoldTransferVUXReplay(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded,
                                        QORTopFrFShellUnfoldImpl* iUnfold, QORBody* iCurve, bool iReverse)
      : QORTopOperator(iFactory, iData),
        _FoldedBody(iFolded),
        _UnfoldOperator(iUnfold),
        _CurveToTransfer(iCurve),
        _IsReverseTransfer(iReverse) {}
  /// From a record: the unfold is still to be run.
  QORTopFrFShellUnfoldTransferVUXReplay(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded,
                                        QORBody* iCurve)
      : QORTopFrFShellUnfoldTransferVUXReplay(iFactory, iData, iFolded, nullptr, iCurve, false) {
    // The constructor delegated to has left _UnfoldOperator null. RunOperator and Describe use it
    // without a test, so it has to be set here. _recorded owns the unfold, the plain pointer only
    // points at it.
    _recorded = std::make_unique<QORTopFrFShellUnfoldImpl>(iFactory, QORTopData(GetSoftwareConfiguration()), iFolded);
    _UnfoldOperator = _recorded.get();
  }

  // The folded body goes in first and the curve second; the record's maker at the end reads them
  // back in that order, as Other(1) and Other(2).
  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_FoldedBody, QORTopOtherInput), AddInputBody(_CurveToTransfer, QORTopOtherInput);
    QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
  }
  int RunOperator() override {
    // Only a replay has _recorded. A borrowed unfold is not run again.
    if (_recorded) _recorded->Run();
    QORBody* image = nullptr;
    // The qualified name calls the common version. The unfold's own RunTransfer would build
    // another operator of this class, which would come back here without end.
    _UnfoldOperator->QORTopShellUnfoldCommon::RunTransfer(_CurveToTransfer, image, GetJournal(), _IsReverseTransfer);
    SetResult(image);
    return 0;
  }
  int CheckOutput(QORVUXOutput& ioOut) override;
  unsigned char ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;

 private:
  QORBody* _FoldedBody;
  QORTopFrFShellUnfoldImpl* _UnfoldOperator;
  std::unique_ptr<QORTopFrFShellUnfoldImpl> _recorded;
  QORBody* _CurveToTransfer;
  bool _IsReverseTransfer;

  double GetDistortion(QORBody* iImage) const;
};

// Measures that a debug switch asks for.

const char* GetSwitch(const char* iName) {
  // Null means off: no debugging, so that the environment is not even asked.
  return QORVUXDebugAvailable() ? QORGetEnv((std::string("QORTopFrFShellUnfoldTransfer_") + iName).c_str()) : nullptr;
}
// "1" is on; "0" and text that does not begin with a number are off, because atoi gives 0 for
// them.
bool IsOn(const char* iName) {
  const char* const value = GetSwitch(iName);
  return value && std::atoi(value);
}

// The sum over all edges. A null body gives 0, so a missing result can be measured, too.
double ComputeBodyWaviness(QORBody* iBody) {
  double waviness = 0;
  QORListPtrQORCell edges;
  if (iBody) iBody->GetCells(1, edges);
  for (QORCell* edge : edges)
    waviness += QORTopShellUnfoldUtilities::ComputeWaviness(edge->CastToEdge()->GetCurve(), iBody->GetFactory());
  return waviness;
}

/// Of all wires, or of the longest one.
double ComputeWireLength(QORBody* iBody) {
  // Wires of 30 and 10 give 40, or 30 when the switch asks for the longest one.
  double sum = 0, longest = 0;
  for (int i = 1; iBody && i <= iBody->GetNbDomains(); i++) {
    QORDomain* const domain = iBody->GetDomain(i);
    double length = 0;
    // The dimension is tested in the loop's condition, so a domain that is no wire adds 0.
    for (int k = 1; domain->GetDimension() == 1 && k <= domain->GetNbCells(); k++)
      length += domain->GetCell(k)->CastToEdge()->GetLength();
    sum += length, longest = std::max(longest, length);
  }
  return IsOn("CheckDistortionOuterOnly") ? longest : sum;
}

}  // namespace

/// In percent of the length.
double QORTopFrFShellUnfoldTransferVUXReplay::GetDistortion(QORBody* iImage) const {
  // A curve of 200 with an image of 199 gives 0.5. A missing image has length 0 and gives 100; a
  // curve without length gives 0 instead of a division by zero.
  const double length = ComputeWireLength(_CurveToTransfer);
  return length > 0 ? 100 * std::abs(length - ComputeWireLength(iImage)) / length : 0;
}

/// The measures are told; they do not make a result bad.
int QORTopFrFShellUnfoldTransferVUXReplay::CheckOutput(QORVUXOutput& ioOut) {
  const double resolution = GetFactory()->GetResolution();
  QORVUXOutput& verdict = QORVUXOutput::GetStatus();
  if (IsOn("Journal_Check")) verdict << "   CheckJournal : " << (BasicCheckJournal(1, &ioOut) ? "KO" : "OK") << "\n";
  if (IsOn("Waviness_Check")) {
    const double waviness = ComputeBodyWaviness(GetResult());
    // What is printed as the value is this class, not the waviness itself; 0 is good.
    const int severity = ClassifyDeviation(waviness, resolution);
    verdict << "   CheckWaviness : " << (severity ? "KO" : "OK") << " (Value= " << severity << " )\n";
  }
  if (IsOn("Distortion_Check")) {
    double most = 0.03;
    const char* const stricter = GetSwitch("LengthDistTol");
    // The switch can only tighten the limit: 0.01 replaces 0.03, while 0.05 leaves it. Unset,
    // unreadable or not above the resolution, it has no effect.
    if (const double limit = stricter ? std::atof(stricter) : 0; limit > resolution) most = std::min(most, limit);
    const double distortion = GetDistortion(GetResult());
    verdict << "   CheckDistortion : " << (distortion >= most ? "KO" : "OK") << " (Value= " << distortion << ")\n";
  }
  return QORTopOperator::CheckOutput(ioOut);
}

unsigned char QORTopFrFShellUnfoldTransferVUXReplay::ValidateTopOutput(QORTopCheckJournal* iRecorded,
                                                                       QORVUXOutput& ioOut) {
  // How much worse than the reference a measure may get, in its own unit. A distortion that goes
  // from 0.020 to 0.0205 percent passes, one that goes to 0.022 fails; a smaller one passes.
  constexpr double Worse = 0.001;
  bool isValid = QORTopOperator::ValidateTopOutput(iRecorded, ioOut);
  QORBody* const reference = GetOutputBody(iRecorded);
  auto compare = [&](const char* iWhat, double iNew, double iOld) {
    const bool isGood = iNew - iOld <= Worse;
    ioOut << "Validate" << iWhat << "    : " << (isGood ? "succeeded" : "failed") << " New Value: " << iNew
          << " Reference: " << iOld << "\n";
    // A failure is kept, but the next measure is still taken and written.
    isValid = isValid && isGood;
  };
  if (IsOn("Waviness_Check")) compare("Waviness", ComputeBodyWaviness(GetResult()), ComputeBodyWaviness(reference));
  if (IsOn("Distortion_Check")) compare("Distortion", GetDistortion(GetResult()), GetDistortion(reference));
  return isValid;
}

// The version is described first because the next field depends on it. With version 1 the
// direction is left out and stays false, as the constructor for records has set it.
void QORTopFrFShellUnfoldTransferVUXReplay::Describe(QORRecordFields& ioFields) {
  short version = 2;
  ioFields("iVersion", version);
  if (version >= 2) ioFields("IsReverseTransfer[i]", _IsReverseTransfer);
  _UnfoldOperator->DescribeSettings(ioFields);
}

QORImplementRecord(QORTopFrFShellUnfoldTransferVUXReplay, QORTopFrFShellUnfoldTransfer, .version = 1) {
  return new QORTopFrFShellUnfoldTransferVUXReplay(iFactory, iData, iInputs.Other(1), iInputs.Other(2));
}

// Sends the transfer through an operator, whose RunOperator comes back to the common version with
// this unfold. The cases sorted out below, a null body among them, go to the common version
// directly.
void QORTopFrFShellUnfoldImpl::RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal,
                                           unsigned char iReverse) {
  // The pieces of a ship and pairs of bodies are no unfolds that could be run again from their settings.
  if (_hull || !_Mesh || !iBody) return QORTopShellUnfoldCommon::RunTransfer(iBody, oImage, ioJournal, iReverse);
  QORTopFrFShellUnfoldTransferVUXReplay transfer(GetFactory(), {GetSoftwareConfiguration(), ioJournal}, _InputBody,
                                                 this, iBody, iReverse != 0);
  transfer.Run();
  oImage = transfer.GetResult();
}
