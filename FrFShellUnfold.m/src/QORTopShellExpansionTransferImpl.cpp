#include "QORTopShellExpansionTransfer.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "Base/Trace.h"
#include "ExpansionStrip.h"
#include "FrameRecord.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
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
  void ExpandAgain();
  QORBody* Carry(QORBody* iBody, QORVUXJournalList& ioSteps);
  QORBody* Transfer(QORBody* iBody);
  void TransferBodies();
  QORBody* InOneBody(const QORListPtrQORBody& iBodies) const;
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

/// Whether the drawing is the whole plating in one piece, cell for cell, and knows where each place went.
bool QORTopShellExpansionTransferImpl::IsMapped() const {
  int folded[4], flat[4];
  _Hull->GetNbCells(folded[0], folded[1], folded[2], folded[3]);
  _ExpansionDrawing->GetNbCells(flat[0], flat[1], flat[2], flat[3]);
  const QORVar<QORPolyMeshMappingFunction> mapping = QORPGMGetPolyMeshMappingFunction(_ExpansionDrawing);
  if (mapping) mapping->Release();  // the handle keeps it
  return mapping && std::equal(folded, folded + 4, flat);
}

void QORTopShellExpansionTransferImpl::ExpandAgain() {
  QORMathPoint origin = _ReferenceOrigin;
  QORMathVector along = _ReferenceVector, normal = _SymmetryNormal;
  const auto* const known =
      dynamic_cast<QORShellUnfoldAttribute*>(_ExpansionDrawing->GetAttribute(&QORShellUnfoldAttribute::_UAID));
  if (known && _ShellExpansionMode)
    known->GetReferenceOrigin(origin), known->GetReferenceVector(along), known->GetSymmetryNormal(normal);
  std::unique_ptr<QORTopShellExpansion> expansion(
      CreateExpansionWithStrip(GetFactory(), QORTopData(GetSoftwareConfiguration()), _Hull, _Strip));
  expansion->SetReferenceOrigin(origin);
  expansion->SetReferenceVector(along);
  expansion->SetSymmetryNormal(normal);
  if (_TransfertTolerance >= 0) expansion->SetTransferTolerance(_TransfertTolerance);
  expansion->Run();

  // With another frame, or for another hull, all places would be wrong.
  const std::unique_ptr<QORBodiesMapping> same(CreateBodiesMapping(_ExpansionDrawing, expansion->GetResult()));
  same->SetTolerance(10 * GetFactory()->GetResolution());
  same->Run();
  _expansion = std::move(expansion);
  if (same->GetStatus() == 1) Forget(), RefuseInput();
}

/// Several bodies as one: the domains are shared.
QORBody* QORTopShellExpansionTransferImpl::InOneBody(const QORListPtrQORBody& iBodies) const {
  QORListPtrQORBody bodies;
  for (QORBody* body : iBodies)
    if (body) bodies.Append(body);
  if (bodies.Size() < 2) return bodies.Size() ? bodies[1] : nullptr;
  QORBody* const whole = GetFactory()->CreateBody();
  for (QORBody* body : bodies)
    for (int i = 1; i <= body->GetNbDomains(); i++) whole->AddDomain(body->GetDomain(i));
  whole->Complete();
  whole->Freeze();
  return whole;
}

QORBody* QORTopShellExpansionTransferImpl::Carry(QORBody* iBody, QORVUXJournalList& ioSteps) {
  if (_mapped) {
    QORBody* image = nullptr;
    _mapped->RunTransfer(iBody, image, &ioSteps, _ReverseTransfer);
    return image;
  }
  QORListPtrQORBody body, parts;  // a part on each piece of the expansion
  body.Append(iBody);
  _expansion->RunTransfer(body, parts, &ioSteps, _ReverseTransfer);
  QORBody* const image = InOneBody(parts);
  for (QORBody* part : parts)
    if (part != image) GetFactory()->Remove(part, 1);
  return image;
}

QORBody* QORTopShellExpansionTransferImpl::Transfer(QORBody* iBody) {
  QORVUXJournalList steps(GetSoftwareConfiguration()), told(GetSoftwareConfiguration());
  QORBody *image = Carry(iBody, steps), *foot = nullptr;
  if (!image) {
    // It lies beside the shell: its foot on that stands for it.
    const std::unique_ptr<QORTopOperator> project(QORCreateTopEuclideanProjection(
        GetFactory(), {GetSoftwareConfiguration(), &steps}, iBody, _ReverseTransfer ? _ExpansionDrawing : _Hull));
    if (!QORTry([&] { project->Run(); })) foot = project->GetResult();
    if (foot) image = Carry(foot, steps);
  }
  if (image) {
    // What one piece does not hold lives on in another: only the tools below can tell what is lost.
    for (QORVUXJournalItem* item : steps.GetItems())
      if (item->GetType() != QORVUXJournal::Deletion)
        told.Report(item->GetType(), *item->GetFirstObjs(), *item->GetLastObjs());
    QORTopJournalTools tools(&told, image, GetSoftwareConfiguration());
    tools.AddInputCopyBody(iBody);
    tools.CorrectOutputs();
    told.Duplicate(&*_cells);
  }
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
      ExpandAgain();
    }
  }
  for (QORBody* body : _BodiesToTransfer) _TransferredBodies.Append(Transfer(QORVUXCheck(body)));
}

int QORTopShellExpansionTransferImpl::RunOperator() {
  TransferBodies();
  SetResult(InOneBody(_TransferredBodies));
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
  static const char* const labels[] = {"ReferenceOrigin", "ReferenceVector", "SymmetryNormal"};
  DescribeFrame(ioFields, labels, _ReferenceOrigin, _ReferenceVector, _SymmetryNormal);
  ioFields("ShellExpansionMode", _ShellExpansionMode), ioFields("ReverseTransfer", _ReverseTransfer);
  ioFields.Length("TransferTolerance", _TransfertTolerance);
  ioFields("BodiesToTransfer", _BodiesToTransfer);
  DescribeExpansionStrip(ioFields, _Strip);
}

QORImplementRecord(QORTopShellExpansionTransferImpl, QORTopShellExpansionTransfer, .version = 3) {
  return new QORTopShellExpansionTransferImpl(iFactory, iData, iInputs.Other(1), iInputs.Other(2));
}

QORTopShellExpansionTransfer* QORCreateTopShellExpansionTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iPlating, QORBody* iDrawing) {
  if (!iFactory || !iPlating || !iDrawing) RefuseNull();
  return new QORTopShellExpansionTransferImpl(iFactory, iData, iPlating, iDrawing);
}
