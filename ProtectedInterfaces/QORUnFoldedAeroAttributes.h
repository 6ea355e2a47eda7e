#pragma once
// What bend lines carry, saved with the model.
#include "Geometry/Attributes.h"
#include "Maths/PointSets.h"
#include "Topology/Body.h"

/// Tells a document which kinds of data on geometry are its own; found in the dictionary by the name of the kind.
class QORExport QORIVUXDomainBinder : public QORBaseUnknown {
 public:
  static QORMetaClass* MetaObject();
  QORMetaClass* GetMetaObject() const override { return MetaObject(); }
};

/// Points on an edge or a wire. Their kind is "QORKeltArray".
class QORExport QORUnFoldedAeroArrayUtilities {
 public:
  // Negative without an object, or without points on it: then the set is empty.
  static long CreateArrayAttribute(QORGeometry* iObject, const QORMathSetOfPointsND& iPoints);
  static long GetArrayAttribute(const QORGeometry* iObject, QORMathSetOfPointsND& oPoints);
};

/// Objects that lie where a wire's surroundings are twisted.
class QORExport QORUnFoldedAeroTwistedZoneAttrUtilities {
 public:
  static long CreateTwistedZoneAttribute(QORGeometry* iObject, const QORListPtrQORIVUXObject& iZone);
  static long GetTwistedZoneAttribute(const QORGeometry* iObject, QORListPtrQORIVUXObject& oZone);
};
