#pragma once
#include <memory>
#include <vector>

#include "QORWallThicknessFace.h"

class QORTopOpInError;
class QORWallThicknessCollidablePolyhedron;
class QORWallThicknessFrontierSupportSet;

/// On a vertex of a volume that is analysed: the faces round it, and how sharp it is.
class QORWallThicknessVertexAttribute : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORWallThicknessVertexAttribute);

 public:
  QORWallThicknessVertexAttribute() = default;
  QORWallThicknessVertexAttribute(const QORWallThicknessFaceList& iSupports, int iValue)
      : _supports(iSupports), _value(iValue) {}
  const QORWallThicknessFaceList& GetSupports() const { return _supports; }  // each once
  /// As on edges, where it ends any: 1 when one of them is sharp and convex, -1 when they are concave, 0 smooth.
  int GetValue() const { return _value; }
  static QORWallThicknessVertexAttribute* Get(const QORCell* iCell);  // null when it carries none

  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();

 private:
  QORWallThicknessFaceList _supports;
  int _value = 0;
};

/// A volume of the body that is analysed, and what is made of it once for all measures.
class QORExport QORWallThicknessVolume : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessVolume);

 public:
  /// Raises an error that shows the places when its shells are not closed. The caller deletes it.
  static QORWallThicknessVolume* New(QORTopOracle* iOracle, QORBody* iBody, QORCell* iVolume);
  /// The error that tells of free edges in these shells, and of edges where more than two faces meet; null when there
  /// are none.
  static QORTopOpInError* CreateErrorWithInfo(QORTopOracle* iOracle, const QORListPtrQORShell& iShells, QORBody* iBody);
  ~QORWallThicknessVolume() override;

  const QORListPtrQORShell& GetShells() const { return _shells; }
  /// Made when first asked for; they stay the volume's. Fails when a face cannot be meshed.
  long GetSupportsAndCollidable(double iSag, QORWallThicknessFrontierSupportSet*& oSupports,
                                QORWallThicknessCollidablePolyhedron*& oCollidable);

  /// While it lives, the faces, edges and vertices of the volume carry their attributes. Otherwise they are bare: cells
  /// may bound two volumes, and they belong to the caller.
  class QORExport Decoration {
   public:
    explicit Decoration(const QORWallThicknessVolume& iVolume);
    ~Decoration();
    Decoration(const Decoration&) = delete;

   private:
    const QORWallThicknessVolume& _volume;
  };

 private:
  QORWallThicknessVolume(QORTopOracle* iOracle, QORBody* iBody);
  void DecorateCells();
  void DecorateEdge(QOREdge* iEdge);
  void DecorateVertex(QORVertex* iVertex);
  void Decorate(QORCell* iCell, QORVUXAttribute* iAttribute);

  QORBody* _body;
  QORListPtrQORShell _shells;
  std::vector<std::pair<QORCell_var, QORVar<QORVUXAttribute>>> _attributes;
  std::unique_ptr<QORWallThicknessFrontierSupportSet> _supports;
  std::unique_ptr<QORWallThicknessCollidablePolyhedron> _collidable;
};
