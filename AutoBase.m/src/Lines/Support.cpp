#include "AutoBase/Support.h"

#include "AutoBase/Polyhedron.h"
#include "NotBuilt.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineSupport, QOROracleObject);
QORAutoBasePolyLineSupport::QORAutoBasePolyLineSupport(QORTopOracle* iOracle, QORPersistentBody* iBody,
                                                       QORShell* iShell)
    : QOROracleObject(iOracle), _body(iBody), _shell(iShell) {
  QORAutoBaseNotBuilt();
}
QORAutoBasePolyLineSupport::~QORAutoBasePolyLineSupport() { /* QORAutoBaseNotBuilt */
}
void QORAutoBasePolyLineSupport::SetFaces(const QORListPtrQORPersistentFace& iFaces) { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSupport::GetBorderFaces(QORListPtrQORFace& oFaces) const { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSupport::ComputeBorderEdges(QORPersistentBody* iBody, QORListPtrQOREdge& oEdges) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupport::GetCommonBorderEdges(const QORAutoBasePolyLineSupport* iOther,
                                                      QORListPtrQOREdge& oEdges, QORListPtrQORVertex* oEnds) const {
  QORAutoBaseNotBuilt();
}
bool QORAutoBasePolyLineSupport::HasUniformBorderConvexity() const { QORAutoBaseNotBuilt(); }
QORBody* QORAutoBasePolyLineSupport::GetBody(QORAutoBaseThreadContext* iContext) { QORAutoBaseNotBuilt(); }
QORBody* QORAutoBasePolyLineSupport::CreateFacesBody(QORAutoBaseThreadContext* iContext,
                                                     QORPersistentBody* iBody) const {
  QORAutoBaseNotBuilt();
}
void QORAutoBasePolyLineSupport::ReleaseBodies() { QORAutoBaseNotBuilt(); }
QORPersistentBody* QORAutoBasePolyLineSupport::GetPersistentExtractBody() { QORAutoBaseNotBuilt(); }
double QORAutoBasePolyLineSupport::GetArea() { QORAutoBaseNotBuilt(); }
void QORAutoBasePolyLineSupport::SetPolyhedron(QORAutoBasePolyhedron* iPolyhedron) { QORAutoBaseNotBuilt(); }
QORAutoBasePolyLineSupport* QORAutoBasePolyLineSupport::GetSupportOfCell(QORFace* iFace) { QORAutoBaseNotBuilt(); }
