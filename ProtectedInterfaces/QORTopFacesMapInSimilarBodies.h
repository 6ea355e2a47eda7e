#pragma once
#include "Base/CellLists.h"
#include "Topology/RecordFields.h"

class QORTopFacesMapInSimilarBodiesImpl;

/// Which face of one body is which face of a similar one: a copy that was moved, turned, rebuilt or changed in places.
///
///   std::unique_ptr<QORTopFacesMapInSimilarBodies> map(
///       QORCreateTopFacesMapInSimilarBodies(factory, &data, part, changedPart));
///   map->Run();
///   QORListPtrQORFace images;
///   int type;
///   map->GetSimilarFaces(face, images, type);
///
/// It makes no body. It may run several times.
class QORExport QORTopFacesMapInSimilarBodies : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopFacesMapInSimilarBodies);
  QORDeclareRecord();

 public:
  QORTopFacesMapInSimilarBodies(QORGeoFactory* iFactory, const QORTopData& iData,
                                QORTopFacesMapInSimilarBodiesImpl* iImplementation);

  /// Known before a run, and for that run only: the faces of one list correspond to those of the other. Each list lies
  /// in one of the bodies, or in a copy of it whose faces have the same tags. It replaces what was said of these faces;
  /// lists that do not fit are ignored.
  virtual void AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2);

  /// After a run, for a face of either body: appends what corresponds to it in the other one. Type 1: a perfect match,
  /// in surroundings that match too; 2: a partial one; 0: none.
  virtual void GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces, int& oMatchType);
  virtual bool IsMultipleRun();  // true

 private:
  QORTopFacesMapInSimilarBodiesImpl& Implementation() const;
};

/// None of the arguments may be null. The caller deletes the operator.
QORExport QORTopFacesMapInSimilarBodies* QORCreateTopFacesMapInSimilarBodies(QORGeoFactory* iFactory,
                                                                             const QORTopData* iData, QORBody* iBody1,
                                                                             QORBody* iBody2);
