#pragma once
#include "Base/TopData.h"
#include "FaceLooks.h"
#include "SimilarFaces.h"

/// Both bodies of a map, and what is measured on their faces.
class BodyPair {
 public:
  BodyPair(QORBody* iBody1, QORBody* iBody2, QORSoftwareConfiguration* iConfiguration)
      : _bodies{iBody1, iBody2}, _configuration(iConfiguration), _looks{FaceLooks(iBody1), FaceLooks(iBody2)} {}

  QORBody* operator[](QORBodySide iSide) const { return _bodies[iSide]; }
  int CountFaces(QORBodySide iSide) const;
  const FaceLook& Look(QORBodySide iSide, QORFace* iFace) { return _looks[iSide].Get(iFace); }
  const QORListPtrQORFace& GetAdjacentFaces(QORBodySide iSide, QORFace* iFace) {
    return _looks[iSide].GetAdjacentFaces(iFace);
  }
  bool AreNeighbours(QORBodySide iSide, QORFace* iFace, QORFace* iOther) {
    return _looks[iSide].AreNeighbours(iFace, iOther);
  }
  /// Whether two faces of a side meet as two faces of the other one do: along as many edges, and where it is one, as
  /// sharply and on a curve of the same kind.
  bool IsCommonEdgeMatching(QORBodySide iSide, QORFace* iFace1, QORFace* iFace2, QORFace* iOther1, QORFace* iOther2);
  bool AreGeometriesIdentical(QORFace* iFace1, QORFace* iFace2) const;

 private:
  QORBody* _bodies[2];
  QORSoftwareConfiguration* _configuration;
  FaceLooks _looks[2];
};
