#include "AutoBase/Frontiers.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseCollidable, QOROracleObject);
bool QORAutoBaseCollidable::Collide(const QORListPtrQORAutoBaseStructuringElement& iElements,
                                    QORListPtrQORAutoBaseCollision& ioCollisions, bool iCollectAll) {
  QORAutoBaseNotBuilt();
}

QORAutoBaseFrontierNode::QORAutoBaseFrontierNode(const QORMathPoint& iPosition, const QORMathVector& iDirection,
                                                 QORAutoBaseUVWContextSet* iContexts)
    : _position(iPosition), _direction(iDirection), _contexts(iContexts) {
  QORAutoBaseNotBuilt();
}
QORAutoBaseFrontierNode::~QORAutoBaseFrontierNode() { /* QORAutoBaseNotBuilt */
}

QORAutoBaseFrontier::~QORAutoBaseFrontier() { /* QORAutoBaseNotBuilt */
}

QORVUXImplementMetaClass(QORAutoBaseFrontiersExtractor, QOROracleObject);
bool QORAutoBaseFrontiersExtractor::MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                                  const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle,
                                                  int iNeighbour) {
  QORAutoBaseNotBuilt();
}
bool QORAutoBaseFrontiersExtractor::ComputeEdgeSplit(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                                     const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle,
                                                     int iNeighbour, QORAutoBaseCollidable& iCollidable,
                                                     QORAutoBaseUVWContextSet*& oContexts) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseFrontiersExtractor::RunFirstPass(QORAutoBasePolyhedron& ioPolyhedron,
                                                QORAutoBaseCollidable& iCollidable) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseFrontiersExtractor::RunRepeatedPass(QORAutoBasePolyhedron& ioPolyhedron,
                                                   QORAutoBaseCollidable& iCollidable, bool iCollectAll,
                                                   bool iAllTriangles) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseFrontiersExtractor::RunTrianglePass(QORAutoBasePolyhedron& ioPolyhedron,
                                                   QORAutoBaseCollidable& iCollidable) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::BuildFrontiers(QORAutoBasePolyhedron& ioPolyhedron,
                                                   QORAutoBaseCollidable& iCollidable,
                                                   QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::MarkVertices(QORAutoBasePolyhedron& ioPolyhedron,
                                                 QORAutoBaseCollidable& iCollidable, bool iCollectAll) {
  QORAutoBaseNotBuilt();
}
long QORAutoBaseFrontiersExtractor::ClassifyTriangles(QORAutoBasePolyhedron& ioPolyhedron, bool iNoneMovable) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::CleanMarks(QORAutoBasePolyhedron& ioPolyhedron) { QORAutoBaseNotBuilt(); }
void QORAutoBaseFrontiersExtractor::SplitBorderEdges(QORAutoBasePolyhedron& ioPolyhedron,
                                                     QORAutoBaseCollidable& iCollidable,
                                                     QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::SplitStateChangeEdges(QORAutoBasePolyhedron& ioPolyhedron, bool iStateChangesOnly,
                                                          bool iAllTriangles, QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::SplitCollidingEdges(QORAutoBasePolyhedron& ioPolyhedron,
                                                        QORAutoBaseCollidable& iCollidable,
                                                        QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBaseNotBuilt();
}
void QORAutoBaseFrontiersExtractor::ChainFrontiers(QORAutoBasePolyhedron& ioPolyhedron,
                                                   const QORAutoBaseSplitRecord& iRecord,
                                                   QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  QORAutoBaseNotBuilt();
}
int QORAutoBaseFrontiersExtractor::SplitAndRelease(QORAutoBasePolyhedron& ioPolyhedron,
                                                   QORAutoBaseSplitRecord& ioRecord) {
  QORAutoBaseNotBuilt();
}
