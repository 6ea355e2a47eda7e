#pragma once
// Which face of a copy is the image of a face, by its place alone.
#include <memory>
#include <vector>

#include "Base/Configuration.h"
#include "Geometry/Factory.h"
#include "Maths/LinePlaneFrame.h"
#include "QORTopFacesMapInSimilarBodies.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

using FacesMap = std::unique_ptr<QORTopFacesMapInSimilarBodies>;

inline FacesMap MapFaces(QORBody* iBody1, QORBody* iBody2) {
  static QORSoftwareConfiguration newest;
  const QORTopData data(&newest);
  FacesMap map(QORCreateTopFacesMapInSimilarBodies(iBody1->GetFactory(), &data, iBody1, iBody2));
  map->Run();
  return map;
}

struct Partners {
  std::vector<QORFace*> faces;
  int type = -1;
};

inline Partners PartnersOf(const FacesMap& iMap, QORFace* iFace) {
  Partners partners;
  QORListPtrQORFace faces;
  iMap->GetSimilarFaces(iFace, faces, partners.type);
  partners.faces.assign(faces.begin(), faces.end());
  return partners;
}

/// Where a face lies: the centre and the size of its area.
struct Place {
  QORFace* face;
  QORMathPoint centre;
  double area;

  explicit Place(QORFace* iFace) : face(iFace) {
    const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), iFace));
    mass->GetCenter(centre);
    area = mass->GetArea();
  }
  /// Files change borders a little.
  bool Covers(const Place& iOther, const QORMathTransformation& iMotion) const {
    return centre.DistanceTo(iMotion * iOther.centre) < 0.01 && std::abs(area - iOther.area) < 0.01 * area;
  }
};

inline std::vector<Place> PlacesOf(const QORListPtrQORFace& iFaces) {
  return std::vector<Place>(iFaces.begin(), iFaces.end());
}
