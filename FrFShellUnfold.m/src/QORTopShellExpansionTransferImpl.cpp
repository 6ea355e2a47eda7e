#include "QORTopShellExpansionTransfer.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "Base/Trace.h"
#include "ExpansionStrip.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Compare.h"
#include "Operators/Projection.h"
#include "ShellQueries.h"
#include "Topology/Attributes.h"
#include "Topology/JournalTools.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORTopShellExpansionTransfer, QORTopOperator);

namespace {

[[noreturn]] void RefuseNull() { QORError::Throw(new QORTopOpInError(0, "TopOpInNull", "QORTopologicalOperators")); }
[[noreturn]] void RefuseInput() {
  QORError::Throw(new QORTopOpInError(51, "TopOpIntInvalidInput", "QORTopologicalOperators"));
}

class QORTopShellExpansionTransferImpl : public QORTopShellExpansionTransfer {
  QORDeclareRecord();

 public:
  QORTopShellExpansionTransferImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iHull, QORBody* iDrawing)
      : QORTopShellExpansionTransfer(iFactory, iData),
        _Hull(iHull),
        _ExpansionDrawing(iDrawing),
        _Strip(GetExpansionStrip(iFactory)) {}
  ~QORTopShellExpansionTransferImpl() override { Forget(); }

  void SetTransfertTolerance(double iTolerance) override { _TransfertTolerance = iTolerance, Forget(); }
  void SetReferenceOrigin(const QORMathPoint& iOrigin) override { _ReferenceOrigin = iOrigin, Forget(); }
  void SetReferenceVector(const QORMathVector& iAlong) override { _ReferenceVector = iAlong, Forget(); }
  void SetSymmetryNormal(const QORMathVector& iNormal) override { _SymmetryNormal = iNormal, Forget(); }
  void SetShellExpansionMode(int iMode) override { _ShellExpansionMode = iMode, Forget(); }
  void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, unsigned char iReverse) override {
    _BodiesToTransfer = iBodies, _ReverseTransfer = iReverse != 0;
  }
  void GetBodiesTransferred(QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal) override {
    oImages = _TransferredBodies;
    if (ioJournal && _cells) _cells->Duplicate(ioJournal);
  }

  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_Hull, QORTopOtherInput), AddInputBody(_ExpansionDrawing, QORTopOtherInput);
    for (QORBody* body : _BodiesToTransfer) AddInputObject(body, QORTopOtherInput);
    QORTopShellExpansionTransfer::RequireDefinitionOfInputAndOutputObjects();
  }
  void Dump(QORVUXOutput& ioOut) override;
  int RunOperator() override;
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override;
  int RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override;
  int IsInputShellFlattenedInputBody() const override { return -1; }

  // Accepted, without effect.
  void SetClean(unsigned char) override {}
  void SetAssemblyTolerance(double) override {}
  void SetOption(int) override {}

 private:
  QORBody *_Hull, *_ExpansionDrawing;
  double _Strip;  // of the drawing, beside its stations
  int _ShellExpansionMode = 1;
  QORMathPoint _ReferenceOrigin;
  QORMathVector _ReferenceVector = QORMathI, _SymmetryNormal = QORMathJ;
  QORListPtrQORBody _BodiesToTransfer, _TransferredBodies;
  bool _ReverseTransfer = false;
  double _TransfertTolerance = -1;          // negative: not set
  std::optional<QORVUXJournalList> _cells;  // from the bodies to their images

  // One of them knows the way: the mapping that the drawing carries, or the expansion made again.
  std::unique_ptr<QORTopShellUnfoldTransfer> _mapped;
  std::unique_ptr<QORTopShellExpansion> _expansion;

  void Forget();
  void CheckInputs() const;
  bool IsMapped() const;
  bool IsTracked() const;
  bool ReadShellUnfoldAttribute(QORMathPoint& ioOrigin, QORMathVector& ioAlong, QORMathVector& ioSymmetry) const;
  void ComputeShellExpansion();
  QORBody* Carry(QORBody* iBody, QORVUXJournalList& ioSteps);
  QORBody* ProjectOnShell(QORBody* iBody, QORVUXJournalList& ioSteps) const;
  void ReportJournal(QORBody* iBody, QORBody* iImage, const QORVUXJournalList& iSteps);
  QORBody* Transfer(QORBody* iBody);
  void TransferBodies();
};

}  // namespace

void QORTopShellExpansionTransferImpl::Forget() {
  QORBody* const drawing = _expansion ? _expansion->GetResult() : nullptr;
  _mapped.reset(), _expansion.reset();
  if (drawing) GetFactory()->Remove(drawing, 1);
}

void QORTopShellExpansionTransferImpl::CheckInputs() const {
  const QORShell* const hull = GetOnlyShell(_Hull);
  if (!hull || !_ExpansionDrawing->GetNbDomains()) RefuseNull();
  if (hull->IsClosed()) RefuseInput();
  for (QORCell* face : GetFaces(_ExpansionDrawing))
    if (!dynamic_cast<QORPlane*>(face->CastToFace()->GetSurface())) RefuseInput();
}

/// Whether the drawing knows itself where each place of this plating went; one of several pieces does not.
bool QORTopShellExpansionTransferImpl::IsMapped() const {
  constexpr double kSag = 1e-3;  // of the size: more than any mesh here keeps off its shell
  const QORVar<QORPolyMeshMappingFunction> mapping = QORPGMGetPolyMeshMappingFunction(_ExpansionDrawing);
  if (!mapping) return false;
  mapping->Release();  // the handle keeps it
  QORMathBox own;
  _Hull->GetBox(own);
  const QORMathPoint low = own.GetLow(), high = own.GetHigh();
  const QORIPolyMesh& mesh = *mapping->GetMesh0();
  for (int k = 0; k < 3; k++) {
    double first = HUGE_VAL, last = -HUGE_VAL;
    for (int v = 1; v <= mesh.GetMaxVertex(); v++) {
      QORMathPoint point;
      if (mesh.IsVertex(v))
        mesh.GetPosition(v, point), first = std::min(first, point[k]), last = std::max(last, point[k]);
    }
    if (std::abs(first - low[k]) + std::abs(last - high[k]) > kSag * low.DistanceTo(high)) return false;
  }
  return true;
}

/// Whether the drawing names this plating itself.
bool QORTopShellExpansionTransferImpl::IsTracked() const {
  const auto* const tracking = dynamic_cast<QORUnfoldedShellTrackingAttribute*>(
      _ExpansionDrawing->GetAttribute(&QORUnfoldedShellTrackingAttribute::_UAID));
  return tracking && tracking->GetUnfoldedShellTag() == _Hull->GetPersistentTag();
}

/// The frame that the drawing was made in, where it tells.
bool QORTopShellExpansionTransferImpl::ReadShellUnfoldAttribute(QORMathPoint& ioOrigin, QORMathVector& ioAlong,
                                                                QORMathVector& ioSymmetry) const {
  const auto* const known =
      dynamic_cast<QORShellUnfoldAttribute*>(_ExpansionDrawing->GetAttribute(&QORShellUnfoldAttribute::_UAID));
  if (!known) return false;
  known->GetReferenceOrigin(ioOrigin), known->GetReferenceVector(ioAlong), known->GetSymmetryNormal(ioSymmetry);
  return true;
}

void QORTopShellExpansionTransferImpl::ComputeShellExpansion() {
  QORMathPoint origin = _ReferenceOrigin;
  QORMathVector along = _ReferenceVector, normal = _SymmetryNormal;
  const bool isKnown = _ShellExpansionMode && ReadShellUnfoldAttribute(origin, along, normal);
  std::unique_ptr<QORTopShellExpansion> expansion(
      CreateExpansionWithStrip(GetFactory(), QORTopData(GetSoftwareConfiguration()), _Hull, _Strip));
  expansion->SetReferenceOrigin(origin);
  expansion->SetReferenceVector(along);
  expansion->SetSymmetryNormal(normal);
  if (_TransfertTolerance >= 0) expansion->SetTransferTolerance(_TransfertTolerance);
  expansion->Run();

  // With another frame, or for another hull, all places would be wrong. What names its own may have been cut since.
  const std::unique_ptr<QORBodiesMapping> same(CreateBodiesMapping(_ExpansionDrawing, expansion->GetResult()));
  same->SetTolerance(10 * GetFactory()->GetResolution());
  same->Run();
  _expansion = std::move(expansion);
  if (same->GetStatus() == 1 && !(isKnown && IsTracked())) Forget(), RefuseInput();
}

QORBody* QORTopShellExpansionTransferImpl::Carry(QORBody* iBody, QORVUXJournalList& ioSteps) {
  QORBody* image = nullptr;
  if (_mapped)
    _mapped->RunTransfer(iBody, image, &ioSteps, _ReverseTransfer);
  else
    _expansion->RunTransfer(iBody, image, &ioSteps, _ReverseTransfer);
  return image;
}

/// The foot of what lies beside the shell; null when it has none.
QORBody* QORTopShellExpansionTransferImpl::ProjectOnShell(QORBody* iBody, QORVUXJournalList& ioSteps) const {
  const std::unique_ptr<QORTopOperator> project(QORCreateTopEuclideanProjection(
      GetFactory(), {GetSoftwareConfiguration(), &ioSteps}, iBody, _ReverseTransfer ? _ExpansionDrawing : _Hull));
  return QORTry([&] { project->Run(); }) ? nullptr : project->GetResult();
}

void QORTopShellExpansionTransferImpl::ReportJournal(QORBody* iBody, QORBody* iImage, const QORVUXJournalList& iSteps) {
  // What one piece does not hold lives on in another: only the tools below can tell what is lost.
  QORVUXJournalList told(GetSoftwareConfiguration());
  for (QORVUXJournalItem* item : iSteps.GetItems())
    if (item->GetType() != QORVUXJournal::Deletion)
      told.Report(item->GetType(), *item->GetFirstObjs(), *item->GetLastObjs());
  QORTopJournalTools tools(&told, iImage, GetSoftwareConfiguration());
  tools.AddInputCopyBody(iBody);
  tools.CorrectOutputs();
  told.Duplicate(&*_cells);
}

QORBody* QORTopShellExpansionTransferImpl::Transfer(QORBody* iBody) {
  QORVUXJournalList steps(GetSoftwareConfiguration());
  QORBody *image = Carry(iBody, steps), *foot = nullptr;
  if (!image) {
    foot = ProjectOnShell(iBody, steps);
    if (foot) image = Carry(foot, steps);
  }
  if (image) ReportJournal(iBody, image, steps);
  if (foot) GetFactory()->Remove(foot, 1);
  return image;
}

void QORTopShellExpansionTransferImpl::TransferBodies() {
  CheckInputs();
  _TransferredBodies.RemoveAll();
  _cells.emplace(GetSoftwareConfiguration());
  if (!_mapped && !_expansion) {
    if (_ShellExpansionMode && IsMapped()) {
      _mapped.reset(QORCreateTopShellUnfoldTransfer(GetFactory(), QORTopData(GetSoftwareConfiguration()), _Hull,
                                                    _ExpansionDrawing, {}, {}));
      if (_TransfertTolerance >= 0) _mapped->SetTransfertTolerance(_TransfertTolerance);
    } else {
      ComputeShellExpansion();
    }
  }
  for (QORBody* body : _BodiesToTransfer) _TransferredBodies.Append(body ? Transfer(body) : nullptr);
}

int QORTopShellExpansionTransferImpl::RunOperator() {
  TransferBodies();
  SetResult(GetInOneBody(GetFactory(), _TransferredBodies));
  if (GetJournal()) _cells->Duplicate(GetJournal());
  return 0;
}

int QORTopShellExpansionTransferImpl::RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages,
                                                  QORVUXJournalList* ioJournal, unsigned char iReverse) {
  SetBodiesToTransfer(iBodies, iReverse);
  TransferBodies();
  GetBodiesTransferred(oImages, ioJournal);
  return 0;
}

int QORTopShellExpansionTransferImpl::RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal,
                                                  unsigned char iReverse) {
  QORListPtrQORBody body, images;
  body.Append(iBody);
  RunTransfer(body, images, ioJournal, iReverse);
  oImage = images[1];
  return 0;
}

void QORTopShellExpansionTransferImpl::Dump(QORVUXOutput& ioOut) {
  QORTopShellExpansionTransfer::Dump(ioOut);
  ioOut << " Original Hull           : " << int(_Hull->GetPersistentTag())
        << "\n Expansion Drawing       : " << int(_ExpansionDrawing->GetPersistentTag())
        << "\n Reference Origin        : " << _ReferenceOrigin << "\n Reference Vector        : " << _ReferenceVector
        << "\n Symmetry Normal         : " << _SymmetryNormal << "\n Shell expansion Mode    : " << _ShellExpansionMode
        << "\n";
}

void QORTopShellExpansionTransferImpl::Describe(QORRecordFields& ioFields) {
  short version = 0;
  ioFields("Version : ", version);
  ioFields("Reference Origin : ", _ReferenceOrigin), ioFields("Reference Vector : ", _ReferenceVector);
  ioFields("Symmetry Normal : ", _SymmetryNormal), ioFields("Shell Expansion Mode : ", _ShellExpansionMode);
  ioFields("Activate Reverse Transfer :", _ReverseTransfer);
  ioFields("Number of Bodies To Transfer : ", _BodiesToTransfer);
  ioFields.Length("Transfer Tolerance :", _TransfertTolerance);
  DescribeExpansionStrip(ioFields, _Strip);
}

QORImplementRecord(QORTopShellExpansionTransferImpl, QORTopShellExpansionTransfer, .version = 1) {
  return new QORTopShellExpansionTransferImpl(iFactory, iData, iInputs.Other(1), iInputs.Other(2));
}

QORTopShellExpansionTransfer* QORCreateTopShellExpansionTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iPlating, QORBody* iDrawing) {
  if (!iFactory || !iPlating || !iDrawing) RefuseNull();
  return new QORTopShellExpansionTransferImpl(iFactory, iData, iPlating, iDrawing);
}
