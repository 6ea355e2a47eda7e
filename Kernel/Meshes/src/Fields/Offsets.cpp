#include "Meshes/Offsets.h"

#include <cmath>

#include "Fields/Envelope.h"
#include "Fields/Median.h"
#include "Fields/SkinField.h"
#include "Maths/Boxes.h"
#include "Meshes/Edits.h"

static long AnswerOf(QORNarrowGrid::Result iResult) {
  return iResult == QORNarrowGrid::Done ? S_OK : iResult == QORNarrowGrid::TooFine ? E_OUTOFMEMORY : E_ABORT;
}

QORPolyMeshOffset::QORPolyMeshOffset(QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance, double iCell)
    : _mesh(iMesh),
      _skin(oSkin),
      _distance(iDistance),
      _cell(iCell),
      _envelope(new QOREnvelope(*iMesh, iDistance, iCell)) {}
QORPolyMeshOffset::~QORPolyMeshOffset() = default;

int QORPolyMeshOffset::GetDepth() const { return _envelope->GetDepth(); }
double QORPolyMeshOffset::GetCell() const { return _envelope->GetCell(); }

void QORPolyMeshOffset::SetEnvelopeMode() {
  _envelope = std::make_unique<QOREnvelope>(*_mesh, _distance, _cell, QOREnvelope::Whole);
}
void QORPolyMeshOffset::SetThickSurfaceMode() {
  _envelope = std::make_unique<QOREnvelope>(*_mesh, _distance, _cell, QOREnvelope::Thick);
}

long QORPolyMeshOffset::Run() {
  _skin->Clear();
  return AnswerOf(_envelope->Run(*_skin, _progress));
}

double QORPolyMeshOffset::MeasureDeviation(const QORIPolyMesh& iSkin) const {
  return _envelope->MeasureDeviation(iSkin);
}

long QORPolyMeshOffset::Simplify(QORIPolyMesh* ioSkin, double iDeviation) const {
  const QOREnvelope::Measure measure = _envelope->MakeMeasure();
  QORPolyDecimatePlusOper decimation;
  decimation.SetMaxDeviation(iDeviation);
  decimation.SetChordalDeviationForFreeBars(iDeviation / 2);
  decimation.SetTest([&](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    return measure(a, b, c) <= iDeviation;
  });
  decimation.SetCallback(_progress);
  decimation.SetMesh(ioSkin);
  return decimation.Run();
}

std::vector<int> QORPolyMeshOffset::FindSides(const QORIPolyMesh& iSkin) const {
  const std::vector<QOREnvelope::Side> sides = _envelope->FindSides(iSkin);
  return {sides.begin(), sides.end()};
}

QORPolyMeshOffset* QORCreateQORPolyMeshOffset(QORSoftwareConfiguration*, const QORTolerance&, QORIPolyMesh* iMesh,
                                              QORIPolyMesh* oSkin, double iDistance, double iCell) {
  if (!iMesh || !oSkin || iMesh == oSkin || !(iCell > 0) || iDistance == 0) return nullptr;
  return new QORPolyMeshOffset(iMesh, oSkin, iDistance, iCell);
}

QORPolyMeshOffset* QORCreateQORPolyMeshOffset(QORSoftwareConfiguration* iConfiguration, const QORTolerance& iTolerance,
                                              QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance, int iDepth) {
  QORMathBox box;
  if (!iMesh || iMesh->GetBox(box) != S_OK || iDepth < 1) return nullptr;
  double x, y, z;
  box.GetSides(x, y, z);
  const double cells = std::ldexp(1, iDepth) - 4;  // two on either side lie beyond the skin
  const double cell = (std::max({x, y, z}) + 2 * std::abs(iDistance)) / std::max(cells, 1.0);
  return QORCreateQORPolyMeshOffset(iConfiguration, iTolerance, iMesh, oSkin, iDistance, cell);
}

long QORFuzzyOffsetOper::Run(int) {
  _error = 0;
  std::unique_ptr<QORPolyMeshOffset> offset(
      QORCreateQORPolyMeshOffset(nullptr, QORTolerance(), _mesh, _skin, _distance, _cell));
  if (!offset) return E_FAIL;
  offset->SetCallback(_progress);
  const long result = offset->Run();
  _error = result == E_OUTOFMEMORY;
  for (int t = 1, corners[3]; t <= _skin->GetMaxTriangle(); t++)
    if (_skin->GetTriangle(t, corners) == S_OK) _skin->SetTriangle(t, corners[0], corners[2], corners[1]);
  return result;
}

long QORPolyMeshMorphoClosure::Run() {
  _skin->Clear();
  _farthest[0] = _farthest[1] = 0;
  const long result = AnswerOf(QORMakeMedian(*_mesh, _distance, _cell, *_skin, _progress));
  if (result != S_OK) return result;
  const QORSkinField field(*_mesh);
  for (int v = 1; v <= _skin->GetMaxVertex(); v++) {
    QORMathPoint point;
    if (!_skin->IsVertexUsed(v) || _skin->GetPosition(v, point) != S_OK) continue;
    const QORSkinField::Foot foot = field.FootOf(point);
    double& farthest = _farthest[foot.onBorder && !_skin->IsBoundaryVertex(v)];
    farthest = std::max(farthest, foot.distance);
  }
  return S_OK;
}

QORPolyMeshMorphoClosure* QORCreateQORPolyMeshMorphoClosure(QORSoftwareConfiguration*, const QORTolerance&,
                                                            QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance,
                                                            double iCell) {
  if (!iMesh || !oSkin || iMesh == oSkin || !(iDistance > 0) || !(iCell > 0)) return nullptr;
  return new QORPolyMeshMorphoClosure(iMesh, oSkin, iDistance, iCell);
}
