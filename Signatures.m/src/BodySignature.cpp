#include "BodySignature.h"

#include <tbb/parallel_for.h>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Signatures/Measures.h"
#include "Topology/Body.h"

using Utils = SignatureGeneratorUtilsBase;

// Histograms of a shape.

QORShapeSignatureGenerator::QORShapeSignatureGenerator(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins,
                                                       const QORTopData* iData)
    : _body(iBody),
      _tag(iBody->GetPersistentTag()),
      _nbSamples(iNbSamples),
      _nbBins(iNbBins),
      _D2(iNbSamples, iNbBins),
      _D2NN(_D2),
      _D2PP(_D2),
      _D2NP(_D2),
      _GMC(_D2),
      _FieldPush(_D2),
      _FieldShear(_D2),
      _A2(_D2),
      _Tilt(_D2),
      _D2P(_D2),
      _D2N(_D2),
      _data(iData) {}

const QORTolerance& QORShapeSignatureGenerator::GetTolerance() const { return *_body->GetFactory()->GetTolerance(); }

void QORShapeSignatureGenerator::Print(
    std::initializer_list<std::pair<const char*, const Histogram*>> iHistograms) const {
  for (auto [label, histogram] : iHistograms) histogram->PrintHistogram(QORVUXOutput::GetOut(), label, nullptr);
}

bool QORShapeSignatureGenerator::ComputeSignatures2D(Shape2D* iShape) {
  if (iShape->CentreOfMass(_centre2D) != S_OK || iShape->Mass(_mass2D) != S_OK) return false;
  const QORTolerance& tolerance = GetTolerance();
  for (unsigned int i = 0; i < _nbSamples; i++) {
    PointOnFace points[3];
    for (PointOnFace& point : points)
      if (iShape->GetRandomPoint(point) != S_OK) return false;
    const QORMathPoint &p = points[0].GetPoint(), &q = points[1].GetPoint();
    const QORMathDirection &n = points[0].GetNormal(), &m = points[1].GetNormal();
    _D2.AddSample(Utils::D2(p, q));
    _D2NN.AddSample(Utils::D2NN(p, q, n, m, tolerance));
    _D2PP.AddSample(Utils::D2PP(p, q, n, m, tolerance));
    _D2NP.AddSample(Utils::D2NP(p, q, n, m, tolerance));
    _GMC.AddSample(Utils::GMC(n, m, points[2].GetNormal()));
    _A2.AddSample(Utils::A2(n, m));
    _Tilt.AddSample(Utils::Tilt(p, n, _centre2D, tolerance));
    if (!_forces) continue;
    _FieldPush.AddSample(Utils::PushForce(p, n, _centre2D, _mass2D, tolerance));
    _FieldShear.AddSample(Utils::ShearForce(p, n, _centre2D, _mass2D, tolerance));
  }
  for (Histogram* histogram : {&_D2, &_D2NN, &_D2PP, &_D2NP}) histogram->GenerateHistogram(0, _D2.SampleMax());
  _GMC.GenerateHistogram(0, Utils::MaxGMCValue);
  _A2.GenerateHistogram(0, Utils::MaxA2Value);
  _Tilt.GenerateHistogram(0, Utils::MaxTiltValue);
  if (_forces)
    for (Histogram* force : {&_FieldPush, &_FieldShear})
      force->GenerateHistogram(force->SampleMin(), force->SampleMax());
  if (_print)
    Print({{"SS,D2", &_D2},
           {"SS,D2NN", &_D2NN},
           {"SS,D2PP", &_D2PP},
           {"SS,D2NP", &_D2NP},
           {"SS,GMC", &_GMC},
           {"SS,A2", &_A2},
           {"SS,Tilt", &_Tilt}});
  if (_print && _forces) Print({{"SS,FieldPush_COG", &_FieldPush}, {"SS,FieldShear_COG", &_FieldShear}});
  return true;
}

bool QORShapeSignatureGenerator::ComputeSignatures1D(Shape1D* iShape) {
  if (iShape->CentreOfMass(_centre1D) != S_OK || iShape->Mass(_mass1D) != S_OK) return false;
  const QORTolerance& tolerance = GetTolerance();
  for (unsigned int i = 0; i < _nbSamples; i++) {
    PointOnEdge points[2];
    for (PointOnEdge& point : points)
      if (iShape->GetRandomPoint(point) != S_OK) return false;
    const QORMathPoint &p = points[0].GetPoint(), &q = points[1].GetPoint();
    const QORMathDirection &t = points[0].GetTangent(), &s = points[1].GetTangent();
    _D2.AddSample(Utils::D2(p, q));
    _D2P.AddSample(Utils::D2P(p, q, t, s, tolerance));
    _D2N.AddSample(Utils::D2N(p, q, t, s, tolerance));
    _A2.AddSample(Utils::A2(t, s));
    _Tilt.AddSample(Utils::Tilt(p, t, _centre1D, tolerance));
    if (!_forces) continue;
    _FieldPush.AddSample(Utils::PushForce(p, t, _centre1D, _mass1D, tolerance));
    _FieldShear.AddSample(Utils::ShearForce(p, t, _centre1D, _mass1D, tolerance));
  }
  for (Histogram* histogram : {&_D2, &_D2P, &_D2N}) histogram->GenerateHistogram(0, _D2.SampleMax());
  _A2.GenerateHistogram(0, Utils::MaxA2Value);
  _Tilt.GenerateHistogram(0, Utils::MaxTiltValue);
  if (_forces)
    for (Histogram* force : {&_FieldPush, &_FieldShear})
      force->GenerateHistogram(force->SampleMin(), force->SampleMax());
  if (_print) Print({{"SS,D2", &_D2}, {"SS,D2P", &_D2P}, {"SS,D2N", &_D2N}, {"SS,A2", &_A2}, {"SS,Tilt", &_Tilt}});
  if (_print && _forces) Print({{"SS,FieldPush_COG", &_FieldPush}, {"SS,FieldShear_COG", &_FieldShear}});
  return true;
}

// The mesh.

QORSignatureBodyMesh::QORSignatureBodyMesh(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
    : QORBodyMeshBase(iConfiguration), _tessellation(QORTake(new TessBodyMeshData(iBody, iConfiguration))) {
  iBody->GetCells(0, _vertices), iBody->GetCells(1, _edges), iBody->GetCells(2, _faces);
  for (QORCell* edge : _edges) _edgeRanks.Insert(edge, _edgeRanks.Size() + 1);
}

QORVertexMeshBase* QORSignatureBodyMesh::GetVertexMesh(int iRank) const {
  return _tessellation->CreateVertexMesh(_vertices[iRank]->CastToVertex());
}

QOREdgeMeshBase* QORSignatureBodyMesh::GetEdgeMesh(int iRank) const {
  return _tessellation->CreateEdgeMesh(_edges[iRank]->CastToEdge());
}

QORFaceMeshBase* QORSignatureBodyMesh::GetFaceMesh(int iRank) const {
  return _tessellation->CreateFaceMesh(GetFace(iRank));
}

QORFace* QORSignatureBodyMesh::GetFace(int iRank) const { return _faces[iRank]->CastToFace(); }

// The body.

QORBodySignature* QORBodySignature::Create(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins,
                                           const QORTopData* iData) {
  if (!iBody || !iBody->GetFactory()) return nullptr;
  std::unique_ptr<QORBodySignature> signature(new QORBodySignature(iBody, iNbSamples, iNbBins, iData));
  signature->_print = signature->_forces = false;
  return signature->Build() ? signature.release() : nullptr;
}

bool QORBodySignature::Build() {
  const auto mesh = QORTake(new QORSignatureBodyMesh(_body, _data ? _data->GetSoftwareConfiguration() : nullptr));
  const auto body = QORTake(mesh->CreateShapeForBody());
  if (!body) return false;
  RandomNumberGen::Restart();
  if (!ComputeSignatures2D(body)) return true;  // a body without a surface
  // The whole is measured three times as finely as its faces.
  ComputeSignatures2D(body), ComputeSignatures2D(body);
  BuildRecords(*mesh, *body);
  return true;
}

namespace {

struct LoopWork {
  QORListPtrQOREdge edges;
  QORVar<Shape1D> shape;
};

/// What the records of a face are made from. Shapes keep their measures when first asked; here they all have been, so
/// that threads may share them.
struct FaceWork {
  QORFace* face;
  QORVar<Shape2D> shape, others;
  std::vector<LoopWork> loops;
};

LoopWork Prepare(QORSignatureBodyMesh& iMesh, const QORDomain& iLoop) {
  LoopWork work;
  QORRawCollPV shapes;
  std::vector<QORVar<Shape1D>> kept;
  for (int i = 1; i <= iLoop.GetNbCells(); i++) {
    short orientation = 1;
    QOREdge* const edge = iLoop.GetCell(i, &orientation)->CastToEdge();
    work.edges.Append(edge);
    QORVar<Shape1D> shape = QORTake(iMesh.CreateShapeForEdge(iMesh.GetEdgeIndex(edge)));
    if (!shape) continue;
    // Which way the curve of an edge runs is an accident of how it was made.
    if (orientation < 0) shape = QORTake<Shape1D>(new ShapeReversed(shape));
    shapes.Append(static_cast<ShapeBase*>(static_cast<Shape1D*>(shape)));
    kept.push_back(shape);
  }
  work.shape = QORTake<Shape1D>(new ShapeSetOf1DShapes(shapes));
  work.shape->ComputeMass();
  return work;
}

}  // namespace

void QORBodySignature::BuildRecords(QORSignatureBodyMesh& iMesh, const Shape2D& iBody) {
  std::vector<FaceWork> work(iMesh.GetNbFaces());
  for (int i = 1; i <= iMesh.GetNbFaces(); i++) {
    QORFace* const face = iMesh.GetFace(i);
    // A single face is seen from itself.
    const int leftOut = iMesh.GetNbFaces() > 1 ? i : 0;
    work[i - 1] = {
        face, QORTake(iMesh.CreateShapeForFace(i)), QORTake(iMesh.CreateShapeForBodyWithoutOneFace(leftOut)), {}};
    for (int k = 1; k <= face->GetNbDomains(); k++) work[i - 1].loops.push_back(Prepare(iMesh, *face->GetDomain(k)));
  }

  std::vector<std::unique_ptr<FaceSignatureRecord>> records(work.size());
  tbb::parallel_for(size_t(0), work.size(), [&](size_t i) {
    const FaceWork& face = work[i];
    records[i].reset(CreateFaceSignatureRecord(face.face, face.face->GetPersistentTag(), _nbSamples, _nbBins,
                                               *face.shape, *face.others, iBody, _data));
    if (!records[i]) return;
    std::vector<std::unique_ptr<LoopSignatureRecord>> loops;
    for (const LoopWork& loop : face.loops)
      if (auto* record = CreateLoopSignatureRecord(loop.edges, _nbSamples, _nbBins, *loop.shape, iBody, _data))
        loops.emplace_back(record);
    records[i]->SetLoops(std::move(loops));
  });

  std::vector<float> features;
  for (auto& record : records) {
    if (!record) continue;  // a face too small to be meshed
    record->GetFeatures(features);
    _recordsByTag.emplace(record->GetTag(), record.get());
    _faceRecords.push_back(std::move(record));
  }
  if (!_faceRecords.empty())
    _tree = std::make_unique<SimilarityTree>(features, int(features.size() / _faceRecords.size()));
}

double QORBodySignature::ComputeDistance(const QORBodySignature& iOther) const {
  const std::pair<const char*, double> terms[] = {
      {",D2_diff=", _D2.SquareL2Norm(iOther._D2)},       {",D2PP_diff=", _D2PP.SquareL2Norm(iOther._D2PP)},
      {",D2NN_diff=", _D2NN.SquareL2Norm(iOther._D2NN)}, {",D2NP_diff=", _D2NP.SquareL2Norm(iOther._D2NP)},
      {",GMC_diff=", _GMC.SquareL2Norm(iOther._GMC)},    {",A2_diff=", _A2.SquareL2Norm(iOther._A2)},
      {",Tilt_diff=", _Tilt.SquareL2Norm(iOther._Tilt)},
  };
  double sum = 0;
  for (auto [label, term] : terms) sum += term;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << ">>>Dbg,Diff=" << sum;
  for (auto [label, term] : terms) out << label << term;
  out << "\n";
  return sum;
}
