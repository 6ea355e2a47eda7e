/*
 * Describes a shape by histograms of measures taken between random points on it, so that two
 * bodies can be compared by the distance of their histograms. Create builds the signature of a
 * body: it meshes the body, samples the shape of all its faces in three rounds and then sets up
 * the records of the single faces. ComputeDistance adds up the differences of seven histograms.
 * The generator that fills them works on surfaces and on edges, and both ways share the same
 * members for distances, angles, tilts and forces.
 */
#include "BodySignature.h"

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Signatures/Measures.h"
#include "Topology/Body.h"

using Utils = SignatureGeneratorUtilsBase;

// Histograms of a shape.

QORShapeSignatureGenerator::QORShapeSignatureGenerator(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins,
                                                       const QORTopData* iData)
    : _body(iBody),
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

// Needs a body with a factory, which Create checks before it builds anything.
const QORTolerance& QORShapeSignatureGenerator::GetTolerance() const { return *_body->GetFactory()->GetTolerance(); }

void QORShapeSignatureGenerator::Print(
    std::initializer_list<std::pair<const char*, const Histogram*>> iHistograms) const {
  for (auto [label, histogram] : iHistograms) histogram->PrintHistogram(QORVUXOutput::GetOut(), label, nullptr);
}

// Returns false when the shape has no centre or mass, or when a point cannot be drawn; in the last
// case the samples added so far stay, but no histogram is generated from them.
bool QORShapeSignatureGenerator::ComputeSignatures2D(Shape2D* iShape) {
  if (iShape->CentreOfMass(_centre2D) != S_OK || iShape->Mass(_mass2D) != S_OK) return false;
  const QORTolerance& tolerance = GetTolerance();
  for (unsigned int i = 0; i < _nbSamples; i++) {
    // Three points are drawn for each sample because GMC needs three normals. The pair measures
    // use the first two, tilt and forces only the first.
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
  // The four distance histograms share the range of _D2, so that a bin means the same length in
  // each of them. The range ends at the largest distance sampled, not at a fixed length: if that
  // is 80, all four run from 0 to 80.
  for (Histogram* histogram : {&_D2, &_D2NN, &_D2PP, &_D2NP}) histogram->GenerateHistogram(0, _D2.SampleMax());
  _GMC.GenerateHistogram(0, Utils::MaxGMCValue);
  _A2.GenerateHistogram(0, Utils::MaxA2Value);
  _Tilt.GenerateHistogram(0, Utils::MaxTiltValue);
  // Forces have no fixed bounds here, so each of the two histograms spans its own samples, unlike
  // the angles above with their constant limits.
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

// Works like the surface version with tangents in place of normals. Two points are enough, since
// no measure here takes three directions.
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
  // Again one common range, from 0 to the largest distance between sampled points.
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

// The body.

QORBodySignature* QORBodySignature::Create(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins,
                                           const QORTopData* iData) {
  // The caller owns the result. Null means that there is no body, no factory or no shape for the
  // body.
  if (!iBody || !iBody->GetFactory()) return nullptr;
  std::unique_ptr<QORBodySignature> signature(new QORBodySignature(iBody, iNbSamples, iNbBins, iData));
  // With forces off, their histograms get no samples, and ComputeDistance leaves them out. Both
  // flags must be set before Build, which already samples.
  signature->_print = signature->_forces = false;
  return signature->Build() ? signature.release() : nullptr;
}

bool QORBodySignature::Build() {
  const auto mesh = QORTake(new QORSignatureBodyMesh(_body, _data ? _data->GetSoftwareConfiguration() : nullptr));
  const auto body = QORTake(mesh->CreateShapeForBody());
  if (!body) return false;
  // The generator restarts once, before the first round. A restart between the rounds would draw
  // the same points again and add nothing new.
  RandomNumberGen::Restart();
  // The signature is still returned in this case, but _records stays null: who uses the records
  // must allow for that.
  if (!ComputeSignatures2D(body)) return true;  // a body without a surface
  // The whole is measured three times as finely as its faces.
  ComputeSignatures2D(body), ComputeSignatures2D(body);
  // The records take the same mesh, so the body is not meshed a second time.
  _records = std::make_unique<FaceRecords>(mesh, _nbSamples, _nbBins);
  return true;
}

// Every term is a squared norm and weighs the same, so 0 means equal histograms and larger means
// less alike. Terms of 0.02 and 0.01 with five zeros give 0.03.
double QORBodySignature::ComputeDistance(const QORBodySignature& iOther) const {
  const std::pair<const char*, double> terms[] = {
      {",D2_diff=", _D2.SquareL2Norm(iOther._D2)},       {",D2PP_diff=", _D2PP.SquareL2Norm(iOther._D2PP)},
      {",D2NN_diff=", _D2NN.SquareL2Norm(iOther._D2NN)}, {",D2NP_diff=", _D2NP.SquareL2Norm(iOther._D2NP)},
      {",GMC_diff=", _GMC.SquareL2Norm(iOther._GMC)},    {",A2_diff=", _A2.SquareL2Norm(iOther._A2)},
      {",Tilt_diff=", _Tilt.SquareL2Norm(iOther._Tilt)},
  };
  double sum = 0;
  for (auto [label, term] : terms) sum += term;
  // The terms are kept in a table so that the trace can show each one beside the sum.
  if (QORVUXOutput& trace = QORVUXOutput::GetOut(); trace.IsOpen()) {
    trace << ">>>Dbg,Diff=" << sum;
    for (auto [label, term] : terms) trace << label << term;
    trace << "\n";
  }
  return sum;
}
