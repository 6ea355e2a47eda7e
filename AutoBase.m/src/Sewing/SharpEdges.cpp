#include "AutoBase/SharpEdges.h"

#include <algorithm>

#include "AutoBase/Blend.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Utilities.h"
#include "Geometry/CurveInterpolation.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Operators/Projection.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseSharpEdgeTreatment, QOROracleObject);

using Treatment = QORAutoBaseSharpEdgeTreatment;

void Treatment::Run() {
  if (!_body) return;
  QORPersistentBody* current = _body;
  for (int k = 1; k < _pairs.Size(); k += 2) {
    QORPersistentBody* treated = nullptr;
    if (!_pairs[k] || !_pairs[k + 1]) continue;
    if (QORTry([&] { treated = TreatFacePair(current, _pairs[k], _pairs[k + 1]); }) || !treated) continue;
    if (_result) _result->GetPersistentCellFactory()->RemoveBody(_result);
    _result = current = treated;
  }
}

/// The edges at which two faces do not go on smoothly.
static QORListPtrQOREdge FindSharpEdges(QORFace* iFirst, QORFace* iSecond, const QORTopData& iData) {
  QORListPtrQORCell common;
  QORListPtrQOREdge sharp;
  iFirst->GetCommonCells(iSecond, 1, common);
  for (QORCell* edge : common) {
    QORTopSharpness sharpness;
    edge->CastToEdge()->GetSharpness(iData, iFirst, iSecond, sharpness);
    if (sharpness.kind == 1) sharp.Append(edge->CastToEdge());
  }
  return sharp;
}

/// What became of faces; null where that is no single one.
static void FollowFaces(QORListPtrQORFace& ioFaces, QORVUXJournalList* iJournal) {
  QORListPtrQORFace images;
  for (QORFace* face : ioFaces) {
    QORListPtrQORGeometry lasts;
    QORListPtrQORFace found;
    if (face) iJournal->FindLasts(face, lasts);
    for (QORGeometry* last : lasts)
      if (auto* const image = dynamic_cast<QORFace*>(last)) found.Append(image);
    images.Append(found.Size() == 1 ? found[1] : nullptr);
  }
  ioFaces = images;
}

QORPersistentBody* Treatment::TreatFacePair(QORPersistentBody* iBody, QORPersistentFace* iFirst,
                                            QORPersistentFace* iSecond) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORBody *const whole = QORVUXCheck(iBody->GetBody(context)), *current = whole;
  QORListPtrQORFace firsts, seconds;
  iFirst->GetFaceRepresentationInContainer(context, iBody, firsts);
  iSecond->GetFaceRepresentationInContainer(context, iBody, seconds);

  // Edges that stay sharp are named as they stand in the body given: those of the steps between go with their bodies.
  const QORListPtrQORFace givenFirsts = firsts, givenSeconds = seconds;
  QORListPtrQORCell untreated;
  std::vector<QORPersistentBody*> blends;
  for (int i = 1; i <= firsts.Size(); i++)
    for (int j = 1; j <= seconds.Size(); j++) {
      if (!givenFirsts[i] || !givenSeconds[j]) continue;
      QORListPtrQOREdge sharp;
      if (firsts[i] && seconds[j]) sharp = FindSharpEdges(firsts[i], seconds[j], QORTopData(configuration));
      QORBody *wires[2] = {}, *blend = nullptr, *sewn = nullptr;
      QORListPtrQORCell beside;
      beside.Append(firsts[i]), beside.Append(seconds[j]);
      QORBody* const ground =
          sharp.Size() == 1 ? QORAutoBaseUtilities(GetOracle(), context).CreateBodyFromCellPack(beside) : nullptr;
      if (ground && CreateRibbonWires(ground, sharp[1], firsts[i], seconds[j], wires)) {
        QORBody* const skins[2] = {ground, ground};
        short inBody = 1, inGround = 1;
        QORTopTools::GetShell(current, firsts[i], &inBody), QORTopTools::GetShell(ground, firsts[i], &inGround);
        QORTry([&] {
          blend = QORAutoBaseCreateBlend(GetOracle(), journal, wires, skins, false, nullptr, inBody * inGround);
        });
        for (QORBody* wire : wires) factory->Remove(wire);
      }
      if (ground) factory->Remove(ground);
      if (blend) sewn = SewSkin(blend, current, firsts[i], seconds[j], journal);
      if (!sewn) {
        if (blend) factory->Remove(blend);
        for (QOREdge* edge : FindSharpEdges(givenFirsts[i], givenSeconds[j], QORTopData(configuration)))
          untreated.AppendUnique(edge);
        continue;
      }
      blends.push_back(QORVUXCheck(names->CreatePersistentBody(context, FreezeQORBody(blend))));
      blends.back()->CreateCellsFromQORBody(context, true, false, false);
      if (current != whole) factory->Remove(current);
      current = sewn;
      FollowFaces(firsts, journal);
      FollowFaces(seconds, journal);
    }

  if (untreated.Size()) {
    QORVUXDiagnosis* const warning = QORCreateDiagnosis(QORAutoSharpEdgeLeft, factory, untreated);
    GetOracle()->SendWarning(warning, 1);
    warning->Release();
  }
  if (current == whole) return nullptr;
  QORPersistentBody* const result = QORVUXCheck(names->CreatePersistentBody(context, FreezeQORBody(current)));
  QORTopJournalSpy spy(configuration);
  iBody->CreateCellsRepresentationFromJournal(context, result, journal, &spy);
  QORListPtrQORPersistentCell parents;
  parents.Append(iFirst), parents.Append(iSecond);
  for (QORPersistentBody* blend : blends) {
    QORListPtrQORPersistentFace faces;
    blend->CreateCellsRepresentationFromJournal(context, result, journal, &spy);
    blend->GetAllFaces(faces);
    for (QORPersistentFace* face : faces) {
      face->SetColor(QORAutoBaseColor(15, 12, 5));
      if (_journal) _journal->ReportCreation(face, parents);
    }
  }
  result->Freeze();
  return result;
}

// ------------------------------------------------------------------ steps

bool Treatment::CreateRibbonWires(QORBody* iBody, QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond,
                                  QORBody* oWires[2]) const {
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORGeoFactory* const factory = GetOracle()->GetThreadContext()->GetFactory();
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCrvParam half;
  half.SetParam(.5, limits.GetLow(), limits.GetHigh());
  QORMathPoint middle, ends[2], contacts[2];
  QORVUXCheck(iEdge->GetCurve())->EvalPoint(half, middle);
  QORAutoBaseUtilities::GetVertexMathPoint(iEdge->GetStartVertex(), ends[0]);
  QORAutoBaseUtilities::GetVertexMathPoint(iEdge->GetEndVertex(), ends[1]);
  const double width = .2 * ends[0].DistanceTo(ends[1]);

  bool found = false;
  const auto error = QORTry([&] {
    const QORChordalFilletTool tool(configuration, width);
    QORRibbonHomotopyVUX homotopy(factory, QORTopData(configuration), iBody, iEdge, middle, &tool);
    homotopy.Run();
    QORFace *first = nullptr, *second = nullptr;
    homotopy.GetFaces(first, second);
    found = homotopy.GetStatus() == 1 || homotopy.GetStatus() == 2;
    if (found) homotopy.GetPoints(contacts[0], contacts[1]);
    if (first == iSecond && second == iFirst) std::swap(contacts[0], contacts[1]);
  });
  if (error || !found) return false;
  for (int side : {0, 1}) {
    const QORMathPoint points[3] = {ends[0], contacts[side], ends[1]};
    oWires[side] = CreateProjectedCurve(points, iBody, width);
  }
  if (oWires[0] && oWires[1]) return true;
  for (int side : {0, 1})
    if (oWires[side]) factory->Remove(std::exchange(oWires[side], nullptr));
  return false;
}

QORBody* Treatment::CreateProjectedCurve(const QORMathPoint iPoints[3], QORBody* iBody, double iMostDistance) const {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORMathSetOfPointsND points(3, 3);
  for (int i = 0; i < 3; i++) points.AddPoint(iPoints[i]);
  QORCurve* curve = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORQuinticInterpolation> interpolation(QORVUXCheck(QORCreateCrvQuinticInterpolation(points)));
    interpolation->Run();
    curve = interpolation->GetResult(factory);
  });
  if (error || !curve) return nullptr;
  QORCrvLimits limits;
  curve->GetLimits(limits);
  QORBody* const wire = QORAutoBaseUtilities(GetOracle(), context).CreateBodyFromCurve(curve, limits, 1, nullptr);
  if (!wire) return nullptr;
  QORBody* image = nullptr;
  const auto failure = QORTry([&] {
    const QORAutoBaseCpuScope time("QORTopSmartProject");
    const std::unique_ptr<QORTopSmartProject> projection(QORVUXCheck(
        QORCreateTopSmartProject(factory, QORTopData(GetOracle()->GetSoftwareConfiguration()), wire, iBody)));
    projection->SetMaxDistanceValue(iMostDistance);
    projection->Run();
    image = projection->GetResult();
  });
  factory->Remove(wire);
  if (failure || !image) return nullptr;
  if (image->GetNbDomains() != 1) factory->Remove(std::exchange(image, nullptr));
  return image;
}

/// Only matter between both faces goes, or comes.
QORBody* Treatment::SewSkin(QORBody* iSkin, QORBody* iBody, QORFace* iFirst, QORFace* iSecond,
                            QORVUXJournalList* ioJournal) const {
  QORListPtrQORFace beside;
  beside.Append(iFirst), beside.Append(iSecond);
  QORBody* sewn = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORDynTrimSew> sewing(
        QORVUXCheck(QORCreateDynTrimSew(GetOracle()->GetThreadContext()->GetFactory(),
                                        QORTopData(GetOracle()->GetSoftwareConfiguration(), ioJournal), iBody)));
    sewing->SetFacesToTrim(beside, iBody, nullptr, iSkin, nullptr);
    sewing->SetEndsOnSolid(true);
    sewing->SetExact(true);
    sewing->Run();
    sewn = sewing->GetResult();
  });
  return error ? nullptr : sewn;
}
