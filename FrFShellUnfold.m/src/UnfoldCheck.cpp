// What a harness asks of a flat body: is it good, and is it as good as the recorded one?
#include <cmath>
#include <memory>

#include "Base/System.h"
#include "Base/Trace.h"
#include "DistortionReport.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Harness/Queries.h"
#include "Operators/Measure.h"
#include "Operators/Projection.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

namespace {

bool ChecksWaviness() { return QORMathDebug::integerGetEnv("QORTopFrFShellUnfold_Waviness_Check"); }
bool ChecksDistortion() { return QORMathDebug::integerGetEnv("QORTopFrFShellUnfold_Distortion_Check"); }

double GetWaviness(QORCell* iEdge) {
  return QORTopShellUnfoldUtilities::ComputeWaviness(iEdge->CastToEdge()->GetCurve(), iEdge->GetFactory());
}

QORListPtrQORCell GetEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  return edges;
}

double ComputeFreeEdgesLength(QORBody* iBody) {
  double length = 0;
  for (QORCell* edge : GetFreeEdges(iBody)) length += edge->CastToEdge()->GetLength();
  return length;
}

/// In percent of the border.
double GetDistortion(QORBody* iFolded, QORBody* iFlat) {
  const double length = ComputeFreeEdgesLength(iFolded);
  return length > 0 ? 100 * std::abs(length - ComputeFreeEdgesLength(iFlat)) / length : 0;
}

const char* Verdict(bool iIsGood) { return iIsGood ? "OK" : "KO"; }

bool IsSameDirection(const QORMathVector& iA, const QORMathVector& iB) {
  return iA * iB > 0 && (iA ^ iB).Norm() <= std::sin(QORSmoothAngle) * iA.Norm() * iB.Norm();
}

struct Stand {
  QORMathPoint point;
  QORMathVector along, normal;
};
Stand GetStand(QORBody* iShell, QORVertex* iVertex, QOREdge* iEdge, QORFace* iFace) {
  Stand stand;
  QORSurParam place;
  iVertex->GetMathPoint(stand.point);
  iEdge->EvalTangentAtVertex(iVertex, stand.along);
  if (iVertex->GetParamOnFace(iFace, place) == 0)
    stand.normal = QORkyvOrientationUtil::ComputeNormalVsShell(iFace, iShell, place);
  return stand;
}

}  // namespace

void QORTopFrFShellUnfoldImpl::ReportDistortion(bool iOfResult) {
  if (!DistortionReport::IsWanted()) return;
  const DistortionReport report(_WorkBody);
  const char* const reason = _ComputeMappingFunction ? "MappingFunction"
                             : _ConstraintManager    ? "FixationOrConstraining"
                                                     : nullptr;
  if (reason) return iOfResult ? void() : report.TellThatNone(reason, true);
  constexpr int BodyFirst = 3;  // the way that lets the mesh wait for the lengths in the flat body
  auto tellOfMesh = [&](const DistortionReport::ImageOf& iImageOf) {
    report.GenerateDistortionReport(*_Mesh, _leastStrained ? *_leastStrained : *_flat,
                                    _ARAPMode ? _flat.get() : nullptr, iImageOf);
  };
  if (!iOfResult) {
    if (_ARAPMode != BodyFirst) tellOfMesh({});
    return;
  }
  if (!_ResultBody) return report.TellThatNone("NoResult", _ARAPMode == BodyFirst);
  const auto imageOf = [this](QORCell* cell) -> QORCell* {
    if (cell->GetDimension() == 1) return _flatEdges.at(cell->CastToEdge());
    QORListPtrQORCell images;
    GetCellImage(_torn ? _torn->GetOriginal(cell) : cell, images);
    return images.Size() ? images[1] : nullptr;
  };
  if (_ARAPMode == BodyFirst)
    tellOfMesh(imageOf);
  else if (!_hull)
    report.GenerateExactDistortionReport(imageOf);
}

/// How far the flat mesh lies from the images that were given for wires, and from the flat edges made of it.
void QORTopFrFShellUnfoldImpl::ComputeGaps() const {
  if (!_ConstraintManager || !QORVUXIsUnderQWT::IsUnderQWT() || QORMathDebug::integerGetEnv("ComputeGaps") != 1) return;
  auto farthestFrom = [this](QOREdge* edge, const std::vector<int>& vertices) {
    QORListPtrQORCell cells;
    cells.Append(edge);
    const std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(cells, {}));
    double farthest = 0;
    for (const int vertex : vertices) {
      distance->SetPoint(_flat->GetPoint(vertex));
      distance->RunOperator();
      farthest = std::max(farthest, distance->GetDistance());
    }
    return farthest;
  };
  double before = 0, after = 0;
  for (int w = 1; w <= _WireConstraints._Wires.Size(); w++) {
    const QORListPtrQORCell edges = GetEdges(_WireConstraints._Wires[w]),
                            images = GetEdges(_WireConstraints._Images[w]);
    for (int i = 1; i <= edges.Size(); i++) {
      QOREdge* const own = FindEdgeOfShell(_WorkBody, edges[i]->CastToEdge());
      const std::vector<int> vertices = _flat->GetVerticesOn(own);
      before = std::max(before, farthestFrom(images[i]->CastToEdge(), vertices));
      after = std::max(after, farthestFrom(_flatEdges.at(own), vertices));
    }
  }
  QORVUXOutput::GetOut() << "Maximum Deviation Before P2S:  " << before << "\nMaximum Deviation After  P2S:  " << after
                         << "\n";
}

/// The place that the caller gave for the flat body: nothing else moves it then.
bool QORTopFrFShellUnfoldImpl::IsInPlace() {
  const double resolution = GetFactory()->GetResolution();
  if (_TargetPlane) {
    QORListPtrQORGeometry target;
    target.Append(_ResultBody);
    QORDistancePointBody distance(GetFactory(), {GetSoftwareConfiguration(), nullptr}, target);
    distance.SetPoint(_TargetPlane->GetOrigin());
    if (QORTry([&] { distance.Run(); }) || distance.GetDistance() > resolution) return false;
    QORMathPlane plane;
    auto* const surface = dynamic_cast<QORPlane*>(GetFaces(_ResultBody)[1]->CastToFace()->GetSurface());
    if (!surface) return false;
    surface->GetPlane(plane);
    const QORMathVector normal = plane.GetNormal(), wanted = _TargetPlane->GetNormal();
    return IsSameDirection(normal, wanted) || IsSameDirection(-normal, wanted);
  }
  QORCell* images[3];
  const auto [vertex, edge, face] = GetLocation();
  QORCell* const cells[] = {vertex, edge, face};
  for (int i = 0; i < 3; i++) {
    QORListPtrQORCell found;
    GetCellImage(cells[i], found);
    if (!found.Size() || found[1]->GetDimension() != i) return false;
    images[i] = found[1];
  }
  const Stand before = GetStand(_InputBody, vertex, edge, face);
  const Stand after =
      GetStand(_ResultBody, images[0]->CastToVertex(), images[1]->CastToEdge(), images[2]->CastToFace());
  return before.point.DistanceTo(after.point) <= 10 * resolution && IsSameDirection(before.along, after.along) &&
         IsSameDirection(before.normal, after.normal);
}

int QORTopFrFShellUnfoldImpl::CheckOutput(QORVUXOutput& ioOut) {
  const int status = QORTopShellUnfoldCommon::CheckOutput(ioOut);
  QORVUXOutput& verdict = QORVUXOutput::GetStatus();
  if (_ComputeMappingFunction) return _MappingFunction ? status : 2;
  if (!_ResultBody) return status;
  const double resolution = GetFactory()->GetResolution();
  bool isGood = true;
  if (ChecksWaviness()) {
    double waviness = 0;
    for (QORCell* edge : GetFreeEdges(_ResultBody)) waviness += GetWaviness(edge);
    const int severity = ClassifyDeviation(waviness, resolution);
    ioOut << "Waviness value: " << severity << "\n";
    verdict << "   CheckWaviness : " << Verdict(severity == 0) << " (Severity= " << severity << ")\n";
    isGood = severity == 0;
  }
  if (ChecksDistortion()) {
    double most = 0.03;
    const double stricter = QORMathDebug::doubleGetEnv("QORTopFrFShellUnfold_LengthDistTol");
    if (stricter > resolution) most = std::min(most, stricter);
    const double distortion = GetDistortion(_WorkBody, _ResultBody);
    verdict << "   CheckDistortion : " << Verdict(distortion < most) << " (Value= " << distortion << ")\n";
    isGood = isGood && distortion < most;
  }
  if (!isGood) return 2;
  const bool isPlaced = _InitialLocationGiven && !_FixedWire && (_TargetPlane || _InitialVertex);
  if (!isPlaced || _FittingWithAddedPoints || _ConstraintManager || _torn || _hull) return status;
  isGood = IsInPlace();
  QORVUXOutput::GetOut() << "Position check of unfold output " << (isGood ? "SUCCEEDED" : "FAILED") << " !\n";
  verdict << "   CheckTransfo : " << Verdict(isGood) << "\n";
  return isGood ? status : 2;
}

/// Only tells how the images of constrained wires lie on the flat body.
void QORTopFrFShellUnfoldImpl::TellOfWireImages(QORVUXOutput& ioOut) {
  const QORTopData data(GetSoftwareConfiguration(), nullptr);
  for (int i = 1; i <= _WireConstraints._Images.Size(); i++) {
    QORBody* const image = _WireConstraints._Images[i];
    const std::unique_ptr<QORLayDownOperator> layDown(QORCreateTopLayDown(GetFactory(), data, image, _ResultBody));
    const bool isLaid = !QORTry([&] { layDown->Run(); });
    const int diagnostic = isLaid ? layDown->GetDiagnostic() : QORLayDownNothing;
    if (QORBody* const made = isLaid ? layDown->GetResult() : nullptr; made && made != image)
      GetFactory()->Remove(made);
    ioOut << "Wire " << i
          << (diagnostic == QORLayDownPartial   ? " LayDown Partial "
              : diagnostic == QORLayDownNothing ? " ImageWire not lying on skin or Operation failed"
                                                : " LayDown OK ")
          << "\n";
    const std::unique_ptr<QORHybProject> project(QORCreateTopPoseSur(GetFactory(), data, image, _ResultBody));
    QORBody* const made = QORTry([&] { project->Run(); }) ? nullptr : project->GetResult();
    ioOut << "Wire " << i
          << (!made                             ? " Projection Operator problem"
              : project->IsCompletelyLaidDown() ? " Projection OK "
                                                : " Projection Partial ")
          << "\n";
    if (made && made != image) GetFactory()->Remove(made);
  }
}

unsigned char QORTopFrFShellUnfoldImpl::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  bool isValid = QORTopShellUnfoldCommon::ValidateTopOutput(iRecorded, ioOut);
  if (!_ResultBody || !_Mesh) return isValid;
  if (!_hull) {
    const QORListPtrQORCell flat = GetFaces(_ResultBody);
    QORListPtrQORCell images;
    for (QORCell* face : GetFaces(_InputBody)) GetCellImage(face, images);
    for (int i = 1; i <= images.Size(); i++) {
      if (images[i] == flat[i]) continue;
      ioOut << "Face not ordered: " << i << "th face in input list of faces\n";
      isValid = false;
      break;
    }
  }
  QORVUXOutput& verdict = QORVUXOutput::GetStatus();
  QORBody* const reference = GetOutputBody(iRecorded);
  auto tell = [&](const char* iWhat, double iNew, double iOld, bool iIsGood) {
    verdict << "   Validate" << iWhat << " : " << Verdict(iIsGood) << " (New Value= " << iNew
            << " , Old Value= " << iOld << ")\n";
    isValid = isValid && iIsGood;
  };
  if (reference && ChecksWaviness()) {
    constexpr double Worse = 1e-4;
    const QORListPtrQORCell edges = GetEdges(_ResultBody), former = GetEdges(reference);
    if (edges.Size() != former.Size()) {
      verdict << "   ValidateWaviness : KO Edges Mismatch \n";
      isValid = false;
    } else {
      double now = 0, then = 0;
      bool isGood = true;
      for (int i = 1; i <= edges.Size(); i++) {
        const double a = GetWaviness(edges[i]), b = GetWaviness(former[i]);
        now += a, then += b, isGood = isGood && a - b <= Worse;
      }
      tell("Waviness", now, then, isGood);
    }
  }
  if (reference && ChecksDistortion()) {
    constexpr double Worse = 1e-3;
    const double now = GetDistortion(_WorkBody, _ResultBody), then = GetDistortion(_WorkBody, reference);
    tell("Distortion", now, then, now - then <= Worse);
  }
  TellOfWireImages(ioOut);
  return isValid;
}
