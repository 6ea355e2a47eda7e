#pragma once
// What hangs on the faces and edges of a volume while it is analysed.
#include <memory>

#include "Geometry/Attributes.h"
#include "Persistence/Oracle.h"

/// A face that is analysed, in its shell.
class QORExport QORWallThicknessFace : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessFace);

 public:
  QORWallThicknessFace(QORTopOracle* iOracle, QORFace* iFace, QORShell* iShell);
  QORFace* GetFace() const { return _face; }
  QORShell* GetShell() const { return _shell; }
  short GetOrientation() const { return _orientation; }  // in the shell
  /// Number in the support set and of the smooth component there, both from 1; 0 before the set is made.
  int GetSupportIndex() const { return _supportIndex; }
  int GetComponent() const { return _component; }

 private:
  friend class QORWallThicknessFrontierSupportSet;
  QORFace* _face;
  QORShell* _shell;
  short _orientation = 1;
  int _supportIndex = 0, _component = 0;
};
QORDeclareListPtr(QORWallThicknessFace);
using QORWallThicknessFaceList = QORListPtrQORWallThicknessFace;

class QORExport QORWallThicknessFaceAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORWallThicknessFaceAttribute);

 public:
  explicit QORWallThicknessFaceAttribute(QORWallThicknessFace* iFace = 0) : _face(iFace) {}  // takes it over
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  QORWallThicknessFace* GetFace() const { return _face.get(); }
  static QORWallThicknessFace* GetWallThicknessFace(const QORCell* iCell);  // null when it carries none

  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();

 private:
  std::unique_ptr<QORWallThicknessFace> _face;
};

/// How the two faces along an edge meet; presets: no faces, smooth.
class QORExport QORWallThicknessEdgeAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORWallThicknessEdgeAttribute);

 public:
  QORWallThicknessEdgeAttribute() = default;
  QORWallThicknessEdgeAttribute(QORWallThicknessFace* iFirst, QORWallThicknessFace* iSecond, short iKind, short iValue)
      : _faces{iFirst, iSecond}, _kind(iKind), _value(iValue) {}
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  QORWallThicknessFace* GetFirstFace() const { return _faces[0]; }  // null on borders and where more than two meet
  QORWallThicknessFace* GetSecondFace() const { return _faces[1]; }
  short GetKind() const { return _kind; }    // 1 sharp, 2 smooth
  short GetValue() const { return _value; }  // 1 convex, -1 concave
  /// Of the contact: 0 smooth, 1 sharp and convex, -1 sharp and concave.
  int GetFrontier() const { return _kind == 2 ? 0 : _value; }
  static QORWallThicknessEdgeAttribute* Get(const QORCell* iCell);  // null when it carries none

  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();

 private:
  QORWallThicknessFace* _faces[2] = {nullptr, nullptr};
  short _kind = 2, _value = 0;
};
