#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/System.h"
#include "Base/Trace.h"
#include "ExpansionStrip.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "HullAnalysis.h"
#include "Maths/Boxes.h"
#include "OlderUnfold.h"
#include "Operators/Assemble.h"
#include "Operators/Primitives.h"
#include "Operators/Split.h"
#include "QORFrFShellUnfoldMessages.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"
#include "Topology/Attributes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalTools.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORTopShellExpansion, QORTopOperator);

namespace {

class QORTopShellExpansionImpl : public QORTopShellExpansion {
  QORDeclareRecord();

 public:
  QORTopShellExpansionImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPlating, double iStrip)
      : QORTopShellExpansion(iFactory, iData), _InputBody(iPlating), _Strip(iStrip) {}
  ~QORTopShellExpansionImpl() override {
    _PieceActuators.clear();
    for (QORBody* body : _steps) GetFactory()->Remove(body, 1);
  }

  void SetReferenceOrigin(const QORMathPoint& iOrigin) override { _ReferenceOrigin = iOrigin; }
  void SetReferenceVector(const QORMathVector& iAlong) override { _ReferenceVector = iAlong; }
  void SetSymmetryNormal(const QORMathVector& iNormal) override { _SymmetryNormal = iNormal; }
  void SetTransferTolerance(double iTolerance) override { _TransferTolerance = iTolerance; }
  void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, QORVUXJournalList* ioJournal) override {
    _BodiesToTransfer = iBodies, _TransferJournal = ioJournal;
  }
  void SetShellExpansionMode(int iMode) override { _Mode = iMode; }
  void SetAttachMeshAttributes() override { _AttachMeshAttributes = true; }

  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_InputBody, QORTopMainInput);
    for (QORBody* body : _BodiesToTransfer) AddInputObject(body, QORTopOtherInput);
    QORTopShellExpansion::RequireDefinitionOfInputAndOutputObjects();
  }
  void Dump(QORVUXOutput& ioOut) override;
  int RunOperator() override;

  QORBody* GetResult() override { return QORTopShellExpansion::GetResult(); }
  QORBody* GetResult(QORVUXJournalList* ioJournal) override { return QORTopShellExpansion::GetResult(ioJournal); }
  QORBody* GetResult(QORListPtrQORBody& ioTransferred) override {
    GetBodiesTransferred(ioTransferred);
    return GetResult();
  }
  void GetBodiesTransferred(QORListPtrQORBody& ioTransferred) override { ioTransferred.Append(_TransferredBodies); }
  int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                  unsigned char iReverse) override;
  void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) override;
  /// For developers, and data of older versions: the plating above a wire is laid out by itself, from the height of the
  /// second vector down.
  void SetSecondReference(QORBody* iWire, const QORMathVector&, const QORMathVector& iHeight) override {
    if (QORMathDebug::integerGetEnv("VUX_ShellExpansion_2Ref"))
      _SecondReferenceBody = iWire, _SecondReference = iHeight;
  }

 private:
  QORBody* _InputBody;
  double _Strip;  // left out on either side of a station
  QORMathPoint _ReferenceOrigin;
  QORMathVector _ReferenceVector = QORMathI, _SymmetryNormal = QORMathJ;
  QORBody* _SecondReferenceBody = nullptr;
  QORMathVector _SecondReference;
  int _Mode = 0;
  bool _AttachMeshAttributes = false;
  double _TransferTolerance = 0;
  QORListPtrQORBody _BodiesToTransfer, _TransferredBodies;
  QORVUXJournalList* _TransferJournal = nullptr;
  std::vector<std::unique_ptr<QORTopFrFShellUnfoldImpl>> _PieceActuators;

  std::vector<QORWatched<QORBody>>
      _steps;  // bodies between the plating and the drawing; those of a failed run are gone

  void CheckPieces(const std::vector<QORBody*>& iPieces) const;
  std::vector<QORBody*> CutIntoPieces(const HullAnalysis& iHull, QORVUXJournalList& ioCells);
  QORBody* SplitAtCutPoint(QORBody* iBody, const HullAnalysis& iHull, double iStation, bool iAhead,
                           QORVUXJournalList& ioCells);
  std::vector<QORBody*> SplitShellTopBottom(QORVUXJournalList& ioCells);
  void AttachMeshAttribute(QORBody* ioDrawing) const;
  double GetRoomBelow(const QORFlattenerODFStrategyNew::Frame& iFrame) const;
  void UnfoldPieces(const HullAnalysis& iHull, QORVUXJournalList& ioCells);
  QORBody* JoinPieces(QORVUXJournalList& ioCells);
  QORBody* AssemblePieces(QORVUXJournalList& ioCells);
};

/// How far a body reaches along the ship.
std::pair<double, double> GetReach(QORBody* iBody, const QORFlattenerODFStrategyNew::Frame& iFrame) {
  QORMathBox box;
  iBody->GetBox(box);
  const QORMathPoint low = box.GetLow(), high = box.GetHigh();
  return std::minmax((low - iFrame.origin) * iFrame.length, (high - iFrame.origin) * iFrame.length);
}

/// What one cut leaves out lives on in the piece of another one.
void TellWhatLives(const QORVUXJournalList& iCuts, const std::vector<QORBody*>& iPieces, QORVUXJournalList& ioCells) {
  auto isIn = [](QORBody* body, QORGeometry* object) {
    auto* const cell = dynamic_cast<QORCell*>(object);
    return cell && body->Contains(cell);
  };
  for (QORVUXJournalItem* item : iCuts.GetItems()) {
    QORListPtrQORGeometry origins;
    for (QORGeometry* origin : *item->GetFirstObjs())
      if (item->GetType() != QORVUXJournal::Deletion ||
          std::none_of(iPieces.begin(), iPieces.end(), [&](QORBody* piece) { return isIn(piece, origin); }))
        origins.Append(origin);
    if (origins.Size()) ioCells.Report(item->GetType(), origins, *item->GetLastObjs());
  }
}

}  // namespace

/// What lies on one side of a plane across the ship; null when nothing does.
QORBody* QORTopShellExpansionImpl::SplitAtCutPoint(QORBody* iBody, const HullAnalysis& iHull, double iStation,
                                                   bool iAhead, QORVUXJournalList& ioCells) {
  const auto [low, high] = GetReach(iBody, iHull.frame);
  const double resolution = GetFactory()->GetResolution();
  if (high <= iStation + resolution) return iAhead ? nullptr : iBody;
  if (low >= iStation - resolution) return iAhead ? iBody : nullptr;
  QORMathBox box;
  iBody->GetBox(box);
  const QORMathPoint corner = box.GetLow(), other = box.GetHigh();
  const double size = 2 * corner.DistanceTo(other);
  const QORMathPoint centre = corner + (other - corner) * 0.5;
  const QORMathPoint origin =
      centre + iHull.frame.length * (iStation - (centre - iHull.frame.origin) * iHull.frame.length);
  const QORMathVector v = iHull.frame.length ^ iHull.frame.symmetry;  // so that the normal looks ahead
  QORPlane* const plane = GetFactory()->CreatePlane(origin, iHull.frame.symmetry, v);
  const QORSurLimits limits(plane->CreateParam(-size, -size), plane->CreateParam(size, size));
  const QORTopData data(GetSoftwareConfiguration());
  const std::unique_ptr<QORTopOperator> skin(QORCreateTopSkin(GetFactory(), data, plane, &limits));
  skin->Run();
  QORBody* const cutter = skin->GetResult();
  const std::unique_ptr<QORTopOperator> split(
      QORCreateTopSplitShell(GetFactory(), {GetSoftwareConfiguration(), &ioCells}, iBody, cutter,
                             iAhead ? QORHybKeepPlusPlus : QORHybKeepMinusPlus));
  split->Run();
  _steps.insert(_steps.end(), {split->GetResult(), cutter});
  return split->GetResult();
}

std::vector<QORBody*> QORTopShellExpansionImpl::CutIntoPieces(const HullAnalysis& iHull, QORVUXJournalList& ioCells) {
  std::vector<QORBody*> pieces;
  QORVUXJournalList cuts;
  QORBody* rest = _InputBody;
  for (const double station : iHull.stations) {
    if (!rest) break;
    if (QORBody* const behind = SplitAtCutPoint(rest, iHull, station - _Strip, false, cuts)) pieces.push_back(behind);
    rest = SplitAtCutPoint(rest, iHull, station + _Strip, true, cuts);
  }
  if (rest) pieces.push_back(rest);
  if (pieces.size() > 1) CheckPieces(pieces);

  TellWhatLives(cuts, pieces, ioCells);
  return pieces;
}

/// Beside an opening that reaches the cut a piece has two parts. Their girths cannot tell how far they are apart.
void QORTopShellExpansionImpl::CheckPieces(const std::vector<QORBody*>& iPieces) const {
  for (QORBody* piece : iPieces) {
    QORListPtrQORCell sorted, aside;
    QORRawCollint sizes;
    piece->GetConnexSets(GetFaces(piece), sorted, sizes);
    for (int i = sizes.Size() > 1 ? sizes[1] + 1 : sorted.Size() + 1; i <= sorted.Size(); i++) aside.Append(sorted[i]);
    if (aside.Size()) QORFail(QORExpansionFallsApart, GetFactory(), aside);
  }
}

/// The lower part, which lies nearer to the origin, and the upper one.
std::vector<QORBody*> QORTopShellExpansionImpl::SplitShellTopBottom(QORVUXJournalList& ioCells) {
  std::vector<QORBody*> parts;
  QORVUXJournalList cuts;
  for (const int side : {-1, 1}) {
    const std::unique_ptr<QORTopOperator> split(
        QORCreateTopSplit(GetFactory(), {GetSoftwareConfiguration(), &cuts}, _InputBody, side, _SecondReferenceBody));
    split->Run();
    if (!split->GetResult()) Fail(QORUnfoldNotOnSkin, GetFaces(_InputBody));
    parts.push_back(split->GetResult()), _steps.push_back(split->GetResult());
  }
  auto distanceOf = [this](QORBody* part) {
    QORMathBox box;
    part->GetBox(box);
    return box.GetLow().DistanceTo(_ReferenceOrigin) + box.GetHigh().DistanceTo(_ReferenceOrigin);
  };
  if (distanceOf(parts[1]) < distanceOf(parts[0])) std::swap(parts[0], parts[1]);
  TellWhatLives(cuts, parts, ioCells);
  return parts;
}

/// The girths of the whole plating, up to the second reference.
double QORTopShellExpansionImpl::GetRoomBelow(const QORFlattenerODFStrategyNew::Frame& iFrame) const {
  const UnfoldMesh mesh(_InputBody, GetSoftwareConfiguration());
  QORFlattenerODFStrategy girths(mesh, iFrame, SkinBorders(mesh, _InputBody).GetLoops());
  if (girths.Run() != 0) Fail(QORUnfoldComplexEnds, GetFaces(_InputBody));
  return girths.GetWhole(_SecondReference[2]);
}

/// The frame of the ship, its plating, and the mesh in both shapes. The mapping of one piece is not that of the whole:
/// later transfers expand a plating of several pieces again.
void QORTopShellExpansionImpl::AttachMeshAttribute(QORBody* ioDrawing) const {
  QORMathSetOfLongs corners;
  QORMathSetOfPointsND folded(3), flat(3);
  for (const auto& piece : _PieceActuators) piece->AppendMesh(corners, folded, flat);
  auto* const attribute = new QORShellUnfoldAttribute;
  attribute->SetMesh(folded.GetNumberOfPoints(), corners.GetNumber() / 3, corners, folded, flat);
  attribute->SetReferenceOrigin(_ReferenceOrigin);
  attribute->SetReferenceVector(_ReferenceVector);
  attribute->SetSymmetryNormal(_SymmetryNormal);
  attribute->SetFlag(1);
  ioDrawing->PutAttribute(attribute);
  auto* const tracking = new QORUnfoldedShellTrackingAttribute;
  tracking->SetUnfoldedShellTag(_InputBody->GetPersistentTag());
  ioDrawing->PutAttribute(tracking);
}

QORBody* QORTopShellExpansionImpl::JoinPieces(QORVUXJournalList& ioCells) {
  if (_PieceActuators.size() == 1) return _PieceActuators[0]->GetResult();
  if (_PieceActuators.back()->IsFromAbove()) {  // they touch, but stay apart
    QORBody* const drawing = GetFactory()->CreateBody();
    for (const auto& piece : _PieceActuators) {
      const std::unique_ptr<QORSmartBodyDuplicator> shells(
          drawing->CreateDuplicator(piece->GetResult(), {GetSoftwareConfiguration(), nullptr}));
      shells->Run();
      _steps.push_back(piece->GetResult());
    }
    return drawing;
  }
  return AssemblePieces(ioCells);
}

QORBody* QORTopShellExpansionImpl::AssemblePieces(QORVUXJournalList& ioCells) {
  QORListPtrQORBody flat;
  for (const auto& piece : _PieceActuators) flat.Append(piece->GetResult()), _steps.push_back(piece->GetResult());
  const std::unique_ptr<QORHybAssemble> assemble(
      QORCreateNewTopAssemble(GetFactory(), {GetSoftwareConfiguration(), &ioCells}, flat));
  assemble->SetTolerance(GetExpansionStrip(GetFactory()));
  assemble->Run();
  return assemble->GetResult();
}

/// One after the other: each drawing begins where the one before it ends.
void QORTopShellExpansionImpl::UnfoldPieces(const HullAnalysis& iHull, QORVUXJournalList& ioCells) {
  const int mode = iHull.stations.empty() ? _Mode : std::min<int>(_Mode, QORFlattenerODFStrategyNew::Predicted);
  QORTopFrFShellUnfoldImpl::Hull layout{
      iHull.frame,
      mode,
      !IsLevelOn(QORVUXVersionLevel_ShellExpansion_AdvancedStrategy, GetSoftwareConfiguration()),
      {},
      {}};
  const bool hasUpperPart = _SecondReferenceBody && layout.isOlder;
  for (QORBody* piece : hasUpperPart ? SplitShellTopBottom(ioCells) : CutIntoPieces(iHull, ioCells)) {
    if (hasUpperPart && !_PieceActuators.empty())
      layout.above = QORFlattenerODFStrategy::FromAbove{_SecondReference[2], GetRoomBelow(iHull.frame)};
    auto unfold = QORCreateTopFrFShellUnfoldForShellExpansion(
        GetFactory(), QORTopData(GetSoftwareConfiguration(), &ioCells), piece, layout);
    if (_TransferTolerance > 0) unfold->SetUnfoldTolerance(_TransferTolerance);
    unfold->Run();
    QORPassOnWarnings(*unfold, *this);
    if (const auto* const flattener = unfold->GetHullFlattener()) layout.start = flattener->GetUMax();
    _PieceActuators.push_back(std::move(unfold));
  }
}

int QORTopShellExpansionImpl::RunOperator() {
  _PieceActuators.clear(), _TransferredBodies.RemoveAll();  // of a run before
  QORVUXJournalList cells;
  HullAnalysis hull(_InputBody, _ReferenceOrigin, _ReferenceVector, _SymmetryNormal, _Strip);
  // What is cut has no ends of its own to correct.
  if (_Mode == QORFlattenerODFStrategyNew::Corrected && hull.stations.empty()) hull.TakeGivenFrame();
  if (!IsLevelOn(QORVUXVersionLevel_ShellExpansion_SplitJoinMethod, GetSoftwareConfiguration()))
    hull.TakeGivenFrame(), hull.stations.clear();
  const QORListPtrQORCell across = hull.stations.empty() ? hull.FindTransverseFaces() : QORListPtrQORCell();
  if (across.Size()) Fail(QORExpansionAcross, across);
  UnfoldPieces(hull, cells);
  if (_PieceActuators.empty()) Fail(QORExpansionAcross, GetFaces(_InputBody));
  QORBody* const drawing = JoinPieces(cells);
  if (_AttachMeshAttributes) AttachMeshAttribute(drawing);
  SetResult(drawing);
  if (GetJournal()) {
    // Without the steps between the plating and the whole drawing.
    QORTopJournalTools tools(&cells, QORTopShellExpansion::GetResult(), GetSoftwareConfiguration());
    tools.AddInputCopyBody(_InputBody);
    tools.CorrectOutputs();
    cells.Duplicate(GetJournal());
  }
  RunTransfer(_BodiesToTransfer, _TransferredBodies, _TransferJournal, 0);
  return 0;
}

int QORTopShellExpansionImpl::RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages,
                                          QORVUXJournalList* ioJournal, unsigned char iReverse) {
  for (QORBody* body : iBodies) {
    QORBody* image;
    RunTransfer(body, image, ioJournal, iReverse);
    oImages.Append(image);
  }
  return 0;
}

void QORTopShellExpansionImpl::RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal,
                                           unsigned char iReverse) {
  QORListPtrQORBody parts;  // one on each piece that the body reaches
  for (const auto& piece : _PieceActuators) {
    QORBody* part = nullptr;
    piece->RunTransfer(iBody, part, ioJournal, iReverse);
    if (part) parts.Append(part);
  }
  oImage = GetInOneBody(GetFactory(), parts);
  for (QORBody* part : parts)
    if (part != oImage) GetFactory()->Remove(part, 1);
}

void QORTopShellExpansionImpl::Dump(QORVUXOutput& ioOut) {
  QORTopShellExpansion::Dump(ioOut);
  ioOut << " Reference Origin        : " << _ReferenceOrigin << "\n Reference Vector        : " << _ReferenceVector
        << "\n Symmetry Normal         : " << _SymmetryNormal << "\n Shell expansion Mode    : " << _Mode
        << "\n Wire Transfer Activated : " << (_BodiesToTransfer.Size() ? "TRUE" : "FALSE");
}

void QORTopShellExpansionImpl::Describe(QORRecordFields& ioFields) {
  short version = 4;
  ioFields("Version :", version);
  ioFields("Reference Origin :", _ReferenceOrigin), ioFields("Reference Vector :", _ReferenceVector);
  ioFields("Symmetry Normal :", _SymmetryNormal);
  if (version >= 2) ioFields("Shell Expansion Mode :", _Mode);
  if (version >= 4) ioFields("Attach Mesh Attributes", _AttachMeshAttributes);
  if (version >= 3) {
    bool transfers = _BodiesToTransfer.Size() > 0;
    ioFields("Activate Wire Transfer :", transfers);
    ioFields("Number of Bodies To Transfer :", _BodiesToTransfer);
  }
  ioFields.Length("Transfer Tolerance :", _TransferTolerance);
  DescribeExpansionStrip(ioFields, _Strip);
}

QORImplementRecord(QORTopShellExpansionImpl, QORTopShellExpansion, .version = 1) {
  return new QORTopShellExpansionImpl(iFactory, iData, iInputs.Body(1), GetExpansionStrip(iFactory));
}

double GetExpansionStrip(QORGeoFactory* iFactory) { return iFactory->GetTolerance()->GetScale(); }

void DescribeExpansionStrip(QORRecordFields& ioFields, double& ioStrip) {
  ioFields.Length("Strip :", ioStrip);
  if (!(ioStrip > 0)) ioFields.Refuse("the strip beside a station has no width");
}

QORTopShellExpansion* QORCreateTopShellExpansion(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPlating) {
  return CreateExpansionWithStrip(iFactory, iData, iPlating, iFactory ? GetExpansionStrip(iFactory) : 0);
}

QORTopShellExpansion* CreateExpansionWithStrip(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPlating,
                                               double iStrip) {
  if (!iFactory || !iPlating) QORError::Throw(new QORTopOpInError(0, "TopOpInNull", "QORTopologicalOperators"));
  if (!GetOnlyShell(iPlating)) QORFail(QORUnfoldInvalidSkin, iFactory, GetFaces(iPlating));
  return new QORTopShellExpansionImpl(iFactory, iData, iPlating, iStrip);
}
