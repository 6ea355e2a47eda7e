#include "Topology/Attributes.h"

#include <algorithm>
#include <vector>

#include "Base/Stream.h"
#include "Topology/Body.h"

QORVUXImplementMetaClass(QORMidSurfaceAttr, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORFacePairingAttribute, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORShellUnfoldAttribute, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORUnfoldedShellTrackingAttribute, QORVUXStreamAttribute);

QORImplementAttribute(QORMidSurfaceAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORFacePairingAttribute, QORVUXStreamAttribute);
QORImplementAttribute(QORShellUnfoldAttribute, QORVUXStreamAttribute);
QORImplementAttribute(QORUnfoldedShellTrackingAttribute, QORVUXStreamAttribute);

// ------------------------------------------------------------------ thickness

void QORMidSurfaceAttr::SetThicknesses(double iMin, double iMax, double iAverage) {
  _min = iMin, _max = iMax, _average = iAverage;
}
void QORMidSurfaceAttr::GetThicknesses(double& oMin, double& oMax, double& oAverage) const {
  oMin = _min, oMax = _max, oAverage = _average;
}

int QORMidSurfaceAttr::AttachThicknessAttribute(QORFace* iFace, double iMin, double iMax, double iAverage,
                                                double iOffset) {
  if (!iFace) return 0;
  auto* attribute = new QORMidSurfaceAttr;
  attribute->SetThicknesses(iMin, iMax, iAverage);
  attribute->SetOrientedOffset(iOffset);
  return iFace->PutAttribute(attribute);
}

void QORMidSurfaceAttr::CarryToImages(QORVUXJournalList* iJournal, QORBody* iResult) {
  if (!iJournal || !iResult) return;
  for (QORVUXJournalItem* item : iJournal->GetItems()) {
    if (item->GetType() != QORVUXJournal::Modification && item->GetType() != QORVUXJournal::Absorption) continue;
    std::vector<QORMidSurfaceAttr*> known;
    for (QORGeometry* origin : *item->GetFirstObjs())
      if (auto* attribute = static_cast<QORMidSurfaceAttr*>(origin->GetAttribute(&_UAID))) known.push_back(attribute);
    if (known.empty()) continue;
    double low = known[0]->_min, high = known[0]->_max, average = 0, offset = 0;
    for (QORMidSurfaceAttr* attribute : known) {
      low = std::min(low, attribute->_min), high = std::max(high, attribute->_max);
      average += attribute->_average / double(known.size());
      offset += attribute->_offset / double(known.size());
    }
    for (QORGeometry* image : *item->GetLastObjs())
      if (auto* face = dynamic_cast<QORFace*>(image); face && iResult->Contains(face) && !face->GetAttribute(&_UAID))
        AttachThicknessAttribute(face, low, high, average, offset);
  }
}

void QORMidSurfaceAttr::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteDouble(_min, "Min");
  ioStream.WriteDouble(_max, "Max");
  ioStream.WriteDouble(_average, "Average");
  ioStream.WriteDouble(_offset, "Offset");
}
void QORMidSurfaceAttr::UnStream(QORVUXStream& ioStream) {
  ioStream.ReadDouble(_min, "Min");
  ioStream.ReadDouble(_max, "Max");
  ioStream.ReadDouble(_average, "Average");
  ioStream.ReadDouble(_offset, "Offset");
}

// ------------------------------------------------------------------ unfolded shells

void QORShellUnfoldAttribute::SetMesh(int iVertices, int iTriangles, const QORMathSetOfLongs& iCorners,
                                      const QORMathSetOfPointsND& iFolded, const QORMathSetOfPointsND& iFlat) {
  _vertices = iVertices, _triangles = iTriangles;
  _corners = iCorners, _folded = iFolded, _flat = iFlat;
}

void QORShellUnfoldAttribute::GetMesh(int& oVertices, int& oTriangles, QORMathSetOfLongs& oCorners,
                                      QORMathSetOfPointsND& oFolded, QORMathSetOfPointsND& oFlat) const {
  oVertices = _vertices, oTriangles = _triangles;
  oCorners = _corners, oFolded = _folded, oFlat = _flat;
}

namespace {

void Write(QORVUXStream& ioStream, const QORMathSetOfPointsND& iPoints, const char* iLabel) {
  ioStream.WriteLong(iPoints.GetNumberOfPoints(), iLabel);
  QORMathPoint point;
  for (int i = 0; i < iPoints.GetNumberOfPoints(); i++) {
    iPoints.GetPoint(i, point);
    ioStream.WritePoint(point, iLabel);
  }
}

void Read(QORVUXStream& ioStream, QORMathSetOfPointsND& oPoints, const char* iLabel) {
  int count = 0;
  ioStream.ReadCount(count, iLabel);
  oPoints.Reset();
  QORMathPoint point;
  for (; count > 0 && ioStream.ReadPoint(point, iLabel); count--) oPoints.AddPoint(point);
}

}  // namespace

void QORShellUnfoldAttribute::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteLong(_vertices, "Vertices");
  ioStream.WriteLong(_triangles, "Triangles");
  ioStream.WriteLong(_corners.GetNumber(), "Corners");
  for (int i = 0; i < _corners.GetNumber(); i++) ioStream.WriteLong(_corners[i], "Corner");
  Write(ioStream, _folded, "Folded");
  Write(ioStream, _flat, "Flat");
  ioStream.WritePoint(_origin, "Origin");
  ioStream.WriteVector(_vector, "Vector");
  ioStream.WriteVector(_normal, "Normal");
  ioStream.WriteLong(_flag, "Flag");
}

void QORShellUnfoldAttribute::UnStream(QORVUXStream& ioStream) {
  ioStream.ReadLong(_vertices, "Vertices");
  ioStream.ReadLong(_triangles, "Triangles");
  int count = 0;
  ioStream.ReadCount(count, "Corners");
  _corners = QORMathSetOfLongs();
  for (int corner = 0; count > 0 && ioStream.ReadLong(corner, "Corner"); count--) _corners.Add(corner);
  Read(ioStream, _folded, "Folded");
  Read(ioStream, _flat, "Flat");
  ioStream.ReadPoint(_origin, "Origin");
  ioStream.ReadVector(_vector, "Vector");
  ioStream.ReadVector(_normal, "Normal");
  ioStream.ReadLong(_flag, "Flag");
}

void QORUnfoldedShellTrackingAttribute::Stream(QORVUXStream& ioStream) const { ioStream.WriteULong(_tag, "Shell"); }
void QORUnfoldedShellTrackingAttribute::UnStream(QORVUXStream& ioStream) { ioStream.ReadULong(_tag, "Shell"); }
