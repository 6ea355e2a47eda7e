#include "AutoDraft/Moldability.h"

QORVUXImplementMetaClass(QORAutoDraftVertexAttribute, QORVUXAttribute);
QORVUXImplementMetaClass(QOREdgeAutoDraftAttr, QORVUXAttribute);

constinit QORVUXAttrId QORAutoDraftVertexAttribute::_UAID(&QORVUXAttribute::_UAID);
short QORAutoDraftVertexAttribute::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORAutoDraftVertexAttribute", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORAutoDraftVertexAttribute; }) != nullptr;
}

constinit QORVUXAttrId QOREdgeAutoDraftAttr::_UAID(&QORVUXAttribute::_UAID);
short QOREdgeAutoDraftAttr::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QOREdgeAutoDraftAttr", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QOREdgeAutoDraftAttr; }) != nullptr;
}

[[maybe_unused]] static const short registered[] = {QORAutoDraftVertexAttribute::QORVUXAttrIdSecureInit(),
                                                    QOREdgeAutoDraftAttr::QORVUXAttrIdSecureInit()};
