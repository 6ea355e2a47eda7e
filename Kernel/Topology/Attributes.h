#pragma once
// What operators leave on the faces and bodies that they make.
#include "Base/CellLists.h"
#include "Geometry/Attributes.h"
#include "Maths/PointSets.h"
#include "Maths/PointVector.h"

class QORGeoFactory;
class QORVUXJournalList;

/// On the faces of a middle surface: how thick the wall is there.
class QORExport QORMidSurfaceAttr : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORMidSurfaceAttr);
  QORDeclareAttribute();

 public:
  void SetThicknesses(double iMin, double iMax, double iAverage);
  void GetThicknesses(double& oMin, double& oMax, double& oAverage) const;
  void SetOrientedOffset(double iOffset) { _offset = iOffset; }
  double GetOrientedOffset() const { return _offset; }  // -1 while unset
  static int AttachThicknessAttribute(QORFace* iFace, double iMin, double iMax, double iAverage, double iOffset);  // 1
  /// Faces of the result that replaced others, or took them in, get their thickness: ranges are united, means averaged.
  /// Pieces of a divided face get none.
  static void CarryToImages(QORVUXJournalList* iJournal, QORBody* iResult);
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

  // Accepted, without effect.
  void SetFactory(QORGeoFactory*) {}

 private:
  double _min = 0, _max = 0, _average = 0, _offset = -1;
};

/// Marks the faces of a body whose pairs were recognised.
class QORExport QORFacePairingAttribute : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORFacePairingAttribute);
  QORDeclareAttribute();
};

/// Marks a flat body that was unfolded: the mesh on the shell and the same one in the plane.
class QORExport QORShellUnfoldAttribute : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORShellUnfoldAttribute);
  QORDeclareAttribute();

 public:
  /// Three corners for each triangle, from 0; both sets hold the vertices in one order.
  void SetMesh(int iVertices, int iTriangles, const QORMathSetOfLongs& iCorners, const QORMathSetOfPointsND& iFolded,
               const QORMathSetOfPointsND& iFlat);
  void GetMesh(int& oVertices, int& oTriangles, QORMathSetOfLongs& oCorners, QORMathSetOfPointsND& oFolded,
               QORMathSetOfPointsND& oFlat) const;
  void SetReferenceOrigin(const QORMathPoint& iOrigin) { _origin = iOrigin; }
  void GetReferenceOrigin(QORMathPoint& oOrigin) const { oOrigin = _origin; }
  void SetReferenceVector(const QORMathVector& iVector) { _vector = iVector; }
  void GetReferenceVector(QORMathVector& oVector) const { oVector = _vector; }
  void SetSymmetryNormal(const QORMathVector& iNormal) { _normal = iNormal; }
  void GetSymmetryNormal(QORMathVector& oNormal) const { oNormal = _normal; }
  void SetFlag(int iFlag) { _flag = iFlag; }
  int GetFlag() const { return _flag; }
  int TellsOfPlaces() const override { return 1; }
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  int _vertices = 0, _triangles = 0, _flag = 0;
  QORMathSetOfLongs _corners;
  QORMathSetOfPointsND _folded, _flat;
  QORMathPoint _origin;
  QORMathVector _vector, _normal;
};

/// On a flat body: which shell it was made from.
class QORExport QORUnfoldedShellTrackingAttribute : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORUnfoldedShellTrackingAttribute);
  QORDeclareAttribute();

 public:
  void SetUnfoldedShellTag(unsigned iTag) { _tag = iTag; }
  unsigned GetUnfoldedShellTag() const { return _tag; }
  int TellsOfPlaces() const override { return 1; }
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  unsigned _tag = 0;
};
