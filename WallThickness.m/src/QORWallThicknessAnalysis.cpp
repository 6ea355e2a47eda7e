#include "QORWallThicknessAnalysis.h"

#include <tbb/parallel_for.h>

#include <cmath>

#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessPolyhedralFaceBuilder.h"
#include "Topology/Objects.h"
#include "WallThicknessSwitches.h"

// ------------------------------------------------------------------ domains

long QORWallThicknessGlobalAnalysisDomain::Accept(QORWallThicknessAnalysisMethod& ioMethod) {
  return ioMethod.Analyse(*this);
}

std::unique_ptr<QORWallThicknessGlobalAnalysisDomain> QORWallThicknessAnalysisDomainFactory::NewGlobalAnalysisDomain(
    QORBody* iBody) {
  QORWallThicknessGlobalAnalysisDomain::Volumes volumes;
  QORListPtrQORShell skins;
  for (int i = 1; i <= iBody->GetNbDomains(); i++) {
    QORDomain* domain = iBody->GetDomain(i);
    if (QORShell* skin = domain->CastToShell()) skins.Append(skin);
    if (!domain->CastToLump()) continue;
    if (domain->GetNbCells() > 1 && wallThicknessSwitches.traces)
      WallThicknessTrace("QORWallThicknessAnalysisDomainFactory::NewGlobalAnalysisDomain")
          << " several volumes in one lump\n";
    for (int j = 1; j <= domain->GetNbCells(); j++)
      volumes.emplace_back(QORWallThicknessVolume::New(GetOracle(), iBody, domain->GetCell(j)));
  }
  // A solid that has lost a face comes as a skin: its user wants to know where the gap is.
  if (volumes.empty())
    if (QORTopOpInError* error = QORWallThicknessVolume::CreateErrorWithInfo(GetOracle(), skins, iBody))
      QORError::Throw(error);
  return std::make_unique<QORWallThicknessGlobalAnalysisDomain>(GetOracle(), std::move(volumes), _sag, _maxLength);
}

double QORWallThicknessComputeDefaultSag(const QORTopOracle& iOracle) { return iOracle.Tolerance().GetResolution(); }

double QORWallThicknessComputeDefaultMaxLength(QORBody* iBody) {
  QORMathBox box;
  return SUCCEEDED(iBody->GetBox(box)) ? .015 * std::pow(box.Volume(), .333) : -1;
}

// ------------------------------------------------------------------ measuring

long QORWallThicknessMethod::Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) {
  QORAutoBaseProgressBar progress(GetOracle());
  for (size_t i = 0; i < iDomain.GetVolumes().size(); i++)
    progress.AddStep(int(i), iDomain.GetVolumes()[i]->GetShells().Size());
  GetOracle()->ReadProgressBar()->StartStepWithChildBar(1, &progress);
  long status = S_OK;
  for (size_t i = 0; i < iDomain.GetVolumes().size() && status == S_OK; i++) {
    QORAutoBaseProgressBar ofVolume(GetOracle());
    progress.StartStepWithChildBar(int(i), &ofVolume);
    status = AnalyseVolume(ofVolume, *iDomain.GetVolumes()[i], iDomain.GetSag(), iDomain.GetMaxLength());
  }
  return status;
}

long QORWallThicknessMethod::AnalyseVolume(QORAutoBaseProgressBar& ioProgress, QORWallThicknessVolume& ioVolume,
                                           double iSag, double iMaxLength) {
  QORTimer timer;
  timer.Start();
  ioProgress.AddStep(0, .2);
  ioProgress.AddStep(1, .8);
  const QORWallThicknessVolume::Decoration attributes(ioVolume);
  QORWallThicknessFrontierSupportSet* supports = nullptr;
  QORWallThicknessCollidablePolyhedron* walls = nullptr;
  if (FAILED(ioVolume.GetSupportsAndCollidable(iSag, supports, walls))) {
    QORListPtrQORCell faces;
    for (QORShell* shell : ioVolume.GetShells()) shell->GetCells(2, faces);
    Report(faces);
    return E_FAIL;
  }
  if (!_result) _result = std::make_unique<QORWallThicknessPolyhedralBody>(GetOracle()->Tolerance());
  // So many at a time: between them the caller hears how far it is, and may end it.
  constexpr int batch = 32;
  const QORListPtrQORBody& components = supports->GetComponentBodies();
  ioProgress.StartStep(1, components.Size());
  for (int from = 1; from <= components.Size(); from += batch) {
    std::vector<Faces> faces(size_t(std::min(batch, components.Size() + 1 - from)));
    tbb::parallel_for(size_t(0), faces.size(), [&](size_t i) {
      faces[i] = AnalyseComponent(components[from + int(i)], *supports, *walls, iSag, iMaxLength);
    });
    for (size_t i = 0; i < faces.size(); i++) {
      QORListPtrQORCell missing;
      if (faces[i].empty()) components[from + int(i)]->GetCells(2, missing), Report(missing);
      for (auto& face : faces[i]) _result->AddFace(face.release());
    }
    ioProgress.SetSubstep(from + int(faces.size()) - 1);
    GetOracle()->CheckForInterruption();
  }
  timer.Stop();
  if (wallThicknessSwitches.traces) WallThicknessTrace("") << "Total time: " << timer.GetCPU() << " ms\n";
  return S_OK;
}

QORWallThicknessMethod::Faces QORWallThicknessMethod::AnalyseComponent(
    QORBody* iComponent, const QORWallThicknessFrontierSupportSet& iSupports,
    const QORWallThicknessCollidablePolyhedron& iWalls, double iSag, double iMaxLength) const {
  const std::unique_ptr<QORWallThicknessPolyhedron> polyhedron(
      QORWallThicknessPolyhedronFactory(GetOracle()).CreatePolyhedron(iComponent, iSag, iMaxLength));
  if (!polyhedron) return {};
  tbb::parallel_for(1, polyhedron->GetMesh()->GetMaxVertex() + 1, [&](int vertex) {
    if (auto* attribute = polyhedron->GetVertexAttribute(vertex))
      attribute->SetMeasure(Measure(*polyhedron, vertex, iWalls));
  });
  return BuildResultFaces(*polyhedron, iSupports);
}

QORWallThicknessMethod::Faces QORWallThicknessMethod::BuildResultFaces(
    const QORWallThicknessPolyhedron& iPolyhedron, const QORWallThicknessFrontierSupportSet& iSupports) const {
  QORWallThicknessPolyhedralFaceBuilder regular(iPolyhedron), sharp(iPolyhedron);
  const QORIPolyMesh& mesh = *iPolyhedron.GetMesh();
  for (int triangle = 1, corners[3]; triangle <= mesh.GetMaxTriangle(); triangle++)
    if (mesh.GetTriangle(triangle, corners) == S_OK)
      (IsCloseToSharpEdge(iPolyhedron, corners, iSupports) ? sharp : regular).AddTriangle(corners);
  Faces faces;
  if (QORWallThicknessPolyhedralFace* face = regular.CreateFace()) faces.emplace_back(face);
  if (QORWallThicknessPolyhedralFace* face = sharp.CreateFace()) {
    face->SetCloseToSharpEdge(true);
    faces.emplace_back(face);
  }
  return faces;
}

void QORWallThicknessMethod::Report(QORListPtrQORCell iMissing) const {
  iMissing.RemoveDuplicates();
  QORAutoBaseUtilities utilities(GetOracle(), GetOracle()->GetThreadContext());
  QORWallThicknessReportMissing(*GetOracle(), utilities.CreateBodyFromCellPack(iMissing));
}

void QORWallThicknessReportMissing(QORTopOracle& ioOracle, QORBody* iPlace) {
  auto* warning = new QORVUXDiagnosis(QORWallThicknessMissing, "QORTopologicalOperators");
  warning->SetLocation(iPlace);
  ioOracle.SendWarning(warning);
  warning->Release();
}
