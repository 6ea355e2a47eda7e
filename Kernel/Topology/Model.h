#pragma once
#include <functional>

#include "Base/Stream.h"

/// The objects of a stream: bodies with all they hold, points, curves, surfaces, laws, attributes. Each is written
/// once, with its tag; cells go with their body, and what was shared is shared again. A container loaded from the same
/// one gives the objects that it has already; in any other a taken tag is replaced.
class QORExport QORStreamedModel : public QORVUXStreamObjects {
 public:
  static QORStreamedModel& Of(QORVUXStream& ioStream) { return static_cast<QORStreamedModel&>(ioStream.GetObjects()); }
  virtual void EnterAll(QORGeoFactory* iFactory) = 0;  // writing: every object of the factory
  virtual void GetAll(QORListPtrQORGeometry& ioObjects) = 0;
  /// Reading: from now on the image is found in the place of each object.
  virtual void Replace(const std::function<QORGeometry*(QORGeometry*)>& iImage) = 0;
};
