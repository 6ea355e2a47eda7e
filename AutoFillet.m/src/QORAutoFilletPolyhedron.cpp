/*
 * Turns a body into triangles that each know their face, either for the whole body by way of a
 * temporary mesh or just for the places within given boxes.
 */
#include "QORAutoFilletPolyhedron.h"

#include <memory>

#include "Geometry/Factory.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/SkinMesh.h"
#include "Meshes/Tessellation.h"

QORAutoFilletPolyhedron::QORAutoFilletPolyhedron(QORBody* iBody, double iSag, double iAngle) {
  QORGeoFactory* const factory = iBody->GetFactory();
  QORCldPolygon* const mesh = QORGeoFactoryProtected(factory).CreateCldPolygon();
  const QORTessSettings settings(iSag, 0, iAngle, 0, 0, 0, "");
  TesselateInCl(iBody, settings, mesh, 1, 0, 0, nullptr, "");
  for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
    QORMathPoint places[3];
    mesh->GetTriangle(t, corners);
    for (int i : {0, 1, 2}) mesh->GetPosition(corners[i], places[i]);
    // Owned here, so each record is deleted before the next triangle.
    const std::unique_ptr<QORCldAttribute> record(mesh->GetTriangleAttribute(t));
    double u, v;
    AddTriangle(places[0], places[1], places[2], {record->GetFace(u, v)});
  }
  // The mesh was created in the body's own factory and would stay there.
  factory->Remove(mesh, 1);
}

QORAutoFilletPolyhedron::QORAutoFilletPolyhedron(QORBody* iBody, const std::vector<QORMathBox>& iWhere, double iSag,
                                                 double iAngle) {
  // Without a body or faces the polyhedron stays empty.
  if (!iBody || iBody->GetFaces().Size() == 0) return;
  for (const QORSkinTriangle& one : QORFindSkinTriangles(iBody, iSag, iAngle, iWhere))
    AddTriangle(one.a, one.b, one.c, {one.face});
}
