#include "Meshes/Offsets.h"

#include <cmath>

#include "Envelope.h"
#include "Maths/Boxes.h"

QORPolyMeshOffset::QORPolyMeshOffset(QORIPolyMesh* iMesh, QORIPolyMesh* oSkin, double iDistance, double iCell)
    : _mesh(iMesh), _skin(oSkin), _envelope(new QOREnvelope(*iMesh, iDistance, iCell)) {}
QORPolyMeshOffset::~QORPolyMeshOffset() = default;

int QORPolyMeshOffset::GetDepth() const { return _envelope->GetDepth(); }

long QORPolyMeshOffset::Run() {
  _skin->Clear();
  switch (_envelope->Run(*_skin, _progress)) {
    case QOREnvelope::Interrupted:
      return E_ABORT;
    case QOREnvelope::TooFine:
      return E_OUTOFMEMORY;
    default:
      return S_OK;
  }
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
