#pragma once
#include "Geometry/Factory.h"
#include "QORTopAutoFilletOnPliesImpl.h"

/// The current body and how it came about. Former bodies live until the end: the journal speaks of their cells. After
/// an error nothing stays.
struct QORTopAutoFilletOnPliesImpl::Work {
  Work(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iInput)
      : factory(iFactory), body(iInput), journal(iConfiguration) {}
  Work(const Work&) = delete;
  ~Work() {
    for (auto made = bodies.rbegin(); made != bodies.rend(); ++made) factory->Remove(*made, 1);
  }
  void Accept(QORBody* iBody) {
    bodies.push_back(iBody);
    body = iBody;
  }
  QORBody* Release() {  // the current body, which is the caller's from now on
    if (!bodies.empty() && bodies.back() == body) bodies.pop_back();
    return body;
  }

  QORGeoFactory* factory;
  QORBody* body;
  QORVUXJournalList journal;
  std::vector<QORBody*> bodies;
  SharpEdges edges;  // of the body that was analysed last
  const QORBody* analysed = nullptr;
};
