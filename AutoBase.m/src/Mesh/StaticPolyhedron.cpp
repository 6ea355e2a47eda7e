#include "AutoBase/StaticPolyhedron.h"

#include <algorithm>

#include "Base/Trace.h"
#include "Maths/Tolerance.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/TriangleTree.h"

QORVUXImplementMetaClass(QORAutoBaseStaticPolyhedron, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBasePolyhedronInGrid, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseOrientedPolyhedronInGrid, QORAutoBasePolyhedronInGrid);

QORAutoBaseStaticPolyhedron::QORAutoBaseStaticPolyhedron(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
QORAutoBaseStaticPolyhedron::~QORAutoBaseStaticPolyhedron() = default;

QORAutoBaseStaticPolyhedron* QORAutoBaseStaticPolyhedron::New(QORTopOracle* iOracle, QORCldPolygon* ioPolygon,
                                                              double iMargin, bool iKeepVertexRecords,
                                                              bool iKeepTriangleRecords,
                                                              const QORMathTransformation* iTransformation,
                                                              bool iBuildTree) {
  if (!QORVUXCheck(ioPolygon)->GetNbVertices()) return nullptr;
  std::unique_ptr<QORAutoBaseStaticPolyhedron> polyhedron(new QORAutoBaseStaticPolyhedron(iOracle));
  // Vertices are numbered as triangles need them; others are left behind.
  std::vector<int> numbers(size_t(ioPolygon->GetMaxVertex()) + 1);
  for (int t = 1, corners[3]; t <= ioPolygon->GetMaxTriangle(); t++) {
    if (ioPolygon->GetTriangle(t, corners) != S_OK) continue;
    for (int& corner : corners) {
      int& number = numbers[size_t(corner)];
      if (!number) {
        QORMathPoint point;
        ioPolygon->GetPosition(corner, point);
        polyhedron->_points.push_back(iTransformation ? *iTransformation * point : point);
        polyhedron->_box.AddPoint(polyhedron->_points.back());
        number = polyhedron->GetNbVertices();
        if (iKeepVertexRecords) {
          polyhedron->_vertexRecords.push_back(ioPolygon->GetVertexAttribute(corner));
          ioPolygon->SetVertexAttribute(corner, nullptr);
        }
      }
      corner = number;
    }
    polyhedron->_triangles.push_back({{corners[0], corners[1], corners[2]}});
    if (iKeepTriangleRecords) {
      polyhedron->_triangleRecords.push_back(ioPolygon->GetTriangleAttribute(t));
      ioPolygon->SetTriangleAttribute(t, nullptr);
    }
  }
  if (polyhedron->_triangles.empty())
    QORVUXOutput::GetErr() << "QORAutoBaseStaticPolyhedron::New(): No triangles in input for "
                           << ioPolygon->GetNbVertices() << " points\n";
  else
    polyhedron->_box.Inflate(iMargin / 2);
  if (iBuildTree) polyhedron->_tree = std::make_unique<QORTriangleTree>(*ioPolygon);
  return polyhedron.release();
}

const QORMathPoint& QORAutoBaseStaticPolyhedron::GetPosition(int iVertex) const {
  if (iVertex < 1 || iVertex > GetNbVertices())
    QORFatalErrorSimple("_VerticesPosition && 0 < v && v <= _NbVertices", __FILE__, __LINE__);
  return _points[size_t(iVertex) - 1];
}

const int* QORAutoBaseStaticPolyhedron::GetCorners(int iTriangle) const {
  if (iTriangle < 1 || iTriangle > GetNbTriangles())
    QORFatalErrorSimple("_NoVertices && 0 < t && t <= _NbTriangles", __FILE__, __LINE__);
  return _triangles[size_t(iTriangle) - 1].corners;
}

QORCldAttribute* QORAutoBaseStaticPolyhedron::GetVertexRecord(int iVertex) const {
  return iVertex > 0 && iVertex <= int(_vertexRecords.size()) ? _vertexRecords[size_t(iVertex) - 1] : nullptr;
}
QORCldAttribute* QORAutoBaseStaticPolyhedron::GetTriangleRecord(int iTriangle) const {
  return iTriangle > 0 && iTriangle <= int(_triangleRecords.size()) ? _triangleRecords[size_t(iTriangle) - 1] : nullptr;
}

bool QORAutoBaseStaticPolyhedron::CastRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection,
                                          double& oDistance) const {
  if (!_tree) return false;
  // From just behind the origin: a point on a triangle hits it.
  const auto hits = _tree->CastThrough(iOrigin, iDirection, -GetOracle()->Tolerance().GetSmallLength());
  if (hits.empty()) return false;
  oDistance = std::max(hits[0].length, 0.);
  return true;
}

// ------------------------------------------------------------------ in grids

bool QORAutoBasePolyhedronInGrid::Fill(QORAutoBaseStaticPolyhedron* iPolyhedron, const QORMathBox& iBox,
                                       const double iSteps[3], const QORRawCollint* iExcluded) {
  const std::unique_ptr<QORAutoBaseVoxelGridBuilder> builder(
      QORAutoBaseVoxelGridBuilder::New(GetOracle(), iBox, iSteps[0], iSteps[1], iSteps[2]));
  if (!builder) return false;
  std::vector<bool> excluded(size_t(iPolyhedron->GetNbTriangles()) + 1);
  if (iExcluded)
    for (int triangle : *iExcluded)
      if (triangle > 0 && triangle <= iPolyhedron->GetNbTriangles()) excluded[size_t(triangle)] = true;
  for (int t = 1; t <= iPolyhedron->GetNbTriangles(); t++) {
    const int* const corners = iPolyhedron->GetCorners(t);
    if (!excluded[size_t(t)])
      builder->AddTriangle(iPolyhedron->GetPosition(corners[0]), iPolyhedron->GetPosition(corners[1]),
                           iPolyhedron->GetPosition(corners[2]), t);
  }
  _polyhedron.reset(iPolyhedron);
  _grid = builder->ReleaseGrid();
  return true;
}

QORAutoBasePolyhedronInGrid* QORAutoBasePolyhedronInGrid::New(QORTopOracle* iOracle,
                                                              QORAutoBaseStaticPolyhedron* iPolyhedron, double iStepX,
                                                              double iStepY, double iStepZ) {
  std::unique_ptr<QORAutoBasePolyhedronInGrid> inGrid(new QORAutoBasePolyhedronInGrid(iOracle));
  QORMathBox box = QORVUXCheck(iPolyhedron)->GetBox();
  box.Inflate(.1);
  const double steps[3] = {iStepX, iStepY, iStepZ};
  return inGrid->Fill(iPolyhedron, box, steps, nullptr) ? inGrid.release() : nullptr;
}

QORAutoBaseOrientedPolyhedronInGrid* QORAutoBaseOrientedPolyhedronInGrid::Create(
    QORTopOracle* iOracle, QORAutoBaseStaticPolyhedron* iPolyhedron, const QORMathBox& iBox,
    const QORMathTransformation& iToFrame, const QORMathTransformation& iToModel, double iStepX, double iStepY,
    double iStepZ, const QORRawCollint* iExcluded) {
  std::unique_ptr<QORAutoBaseOrientedPolyhedronInGrid> inGrid(new QORAutoBaseOrientedPolyhedronInGrid(iOracle));
  inGrid->_modelBox = iBox, inGrid->_toFrame = iToFrame, inGrid->_toModel = iToModel;
  const double steps[3] = {iStepX, iStepY, iStepZ};
  return inGrid->Fill(iPolyhedron, QORVUXCheck(iPolyhedron)->GetBox(), steps, iExcluded) ? inGrid.release() : nullptr;
}
