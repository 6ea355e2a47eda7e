/*
 * Puts a thin operator in front of an implementation object that does the mapping of faces between
 * two bodies. The creating function checks its arguments, builds the implementation and hands it
 * to the operator, whose methods pass each call on to it.
 */
#include "QORTopFacesMapInSimilarBodies.h"

#include "QORTopFacesMapInSimilarBodiesImpl.h"

QORVUXImplementMetaClass(QORTopFacesMapInSimilarBodies, QORTopOperator);

QORTopFacesMapInSimilarBodies::QORTopFacesMapInSimilarBodies(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORTopFacesMapInSimilarBodiesImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation) {}

QORTopFacesMapInSimilarBodiesImpl& QORTopFacesMapInSimilarBodies::Implementation() const {
  // The cast holds because the constructor accepts no other type of implementation; a new way to
  // construct the operator has to keep to that.
  return static_cast<QORTopFacesMapInSimilarBodiesImpl&>(Extension());
}

void QORTopFacesMapInSimilarBodies::AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2) {
  Implementation().AddOneMapping(iFaces1, iFaces2);
}

void QORTopFacesMapInSimilarBodies::GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces,
                                                    int& oMatchType) {
  Implementation().GetSimilarFaces(iFace, ioSimilarFaces, oMatchType);
}

bool QORTopFacesMapInSimilarBodies::IsMultipleRun() { return Implementation().IsMultipleRun(); }

QORTopFacesMapInSimilarBodies* QORCreateTopFacesMapInSimilarBodies(QORGeoFactory* iFactory, const QORTopData* iData,
                                                                   QORBody* iBody1, QORBody* iBody2) {
  // All four are checked before the first use, since iData is dereferenced right below.
  for (const void* needed : {static_cast<const void*>(iFactory), static_cast<const void*>(iData),
                             static_cast<const void*>(iBody1), static_cast<const void*>(iBody2)})
    QORVUXCheck(needed);
  // Created first, because the operator's constructor passes it on to its base class.
  auto* implementation = new QORTopFacesMapInSimilarBodiesImpl(iFactory, *iData, iBody1, iBody2);
  return new QORTopFacesMapInSimilarBodies(iFactory, *iData, QORVUXCheck(implementation));
}
