#pragma once
// The mesh of a skin, whose vertices know where they lie on it. Frontiers are found on it; to that end its edges are
// split and their new vertices get places of their own.
#include <memory>

#include "AutoBase/Objects.h"
#include "AutoBase/PointPlaces.h"
#include "Meshes/CldPolygon.h"

class QORAutoBaseSplitRecord;
class QORAutoFilletPolyhedronVertexAttribute;

/// What is known of a vertex. Fillet and draft add what they need.
class QORExport QORAutoBasePolyhedronVertexAttribute : public QORCldAttribute {
 public:
  enum State : unsigned { NotExamined = 0, Free = 1, Colliding = 2 };

  explicit QORAutoBasePolyhedronVertexAttribute(State iState = NotExamined, QORAutoBaseUVWContextSet* iContexts = 0);
  ~QORAutoBasePolyhedronVertexAttribute() override;
  QORAutoBasePolyhedronVertexAttribute(const QORAutoBasePolyhedronVertexAttribute&) = delete;
  /// Keeps the larger set, deletes the other. The list no longer owns its entries.
  virtual void SetCollisions(const QORListPtrQORAutoBaseCollision& iCollisions);
  virtual QORAutoFilletPolyhedronVertexAttribute* GetAsAutoFilletAttribute() { return nullptr; }

  State GetState() const { return _state; }
  void SetState(State iState) { _state = iState; }
  QORAutoBaseUVWContextSet* GetContextSet() const { return _contexts.get(); }
  QORAutoBaseUVWContextSet* ReleaseContextSet() { return _contexts.release(); }  // to a frontier node
  void AddCollision(QORAutoBaseCollision* iCollision) { _collisions.Append(QORVUXCheck(iCollision)); }  // taken over
  const QORListPtrQORAutoBaseCollision& GetCollisions() const { return _collisions; }

 private:
  State _state;
  std::unique_ptr<QORAutoBaseUVWContextSet> _contexts;
  QORListPtrQORAutoBaseCollision _collisions;
};

class QORExport QORAutoBasePolyhedronTriangleAttribute : public QORCldAttribute {
 public:
  enum State : unsigned { NonMovable = 0, Border = 1, Movable = 2 };

  State GetState() const { return _state; }
  void SetState(State iState) { _state = iState; }
  int GetSplitMark() const { return _splitMark; }  // its entry in the split record of a pass, or 0
  void SetSplitMark(int iEntry) { _splitMark = iEntry; }

 private:
  State _state = NonMovable;
  int _splitMark = 0;
};

/// Attributes by the numbers of a mesh.
template <class Attribute>
class QORAutoBasePolyhedronTable {
 public:
  explicit QORAutoBasePolyhedronTable(bool iOwns) : _owns(iOwns) {}
  QORAutoBasePolyhedronTable(const QORAutoBasePolyhedronTable&) = delete;
  ~QORAutoBasePolyhedronTable() {
    if (_owns)
      for (Attribute* entry : _entries) delete entry;
  }
  void Set(int iNumber, Attribute* iAttribute) {  // grows with nulls; the former entry is not deleted
    if (iNumber < 1) QORRaiseBadPosition(__LINE__);
    if (size_t(iNumber) > _entries.size()) _entries.resize(size_t(iNumber));
    _entries[size_t(iNumber) - 1] = iAttribute;
  }
  Attribute* Read(int iNumber) const {  // null where there is none
    return iNumber > 0 && size_t(iNumber) <= _entries.size() ? _entries[size_t(iNumber) - 1] : nullptr;
  }
  Attribute& operator[](int iNumber) const { return *QORVUXCheck(Read(iNumber)); }

 private:
  std::vector<Attribute*> _entries;
  bool _owns;
};
using QORAutoBasePolyhedronVertexAttributes = QORAutoBasePolyhedronTable<QORAutoBasePolyhedronVertexAttribute>;
using QORAutoBasePolyhedronTriangleAttributes = QORAutoBasePolyhedronTable<QORAutoBasePolyhedronTriangleAttribute>;

class QORExport QORAutoBasePolyhedron : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyhedron);

 public:
  /// Keeps a reference to the mesh. New vertices lie within the tolerance of their surfaces.
  QORAutoBasePolyhedron(QORTopOracle* iOracle, bool iOwnsAttributes, QORIPolyMesh* iMesh, double iSurfaceTolerance);
  ~QORAutoBasePolyhedron() override;

  /// For a vertex between two others; takes the contexts over.
  virtual QORAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(
      const QORAutoBasePolyhedronVertexAttribute& iFirst, const QORAutoBasePolyhedronVertexAttribute& iSecond,
      bool iOnBorder, QORAutoBaseUVWContextSet* iContexts) = 0;
  /// For a triangle cut out of the one that has this attribute.
  virtual QORAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(
      const QORAutoBasePolyhedronTriangleAttribute& iOfWhole) = 0;

  QORIPolyMesh* GetMesh() const { return _mesh; }
  QORAutoBasePolyhedronVertexAttributes& GetVertexAttributes() { return _vertices; }
  QORAutoBasePolyhedronTriangleAttributes& GetTriangleAttributes() { return _triangles; }

  /// Cuts each triangle of the record at its split points, of which it has three at most. The number of new triangles;
  /// -1: one has more, and the mesh is as it was.
  int SplitTriangles(const QORAutoBaseSplitRecord& iRecord);
  /// A vertex between two others; the weights add up to 1. On the surface or edge itself with iSnap, else on the side
  /// of the triangle. 0: they have no face in common.
  int ComputeVertexContexts(int iFirst, double iFirstWeight, int iSecond, double iSecondWeight, bool iOnBorder,
                            bool iSnap);
  /// The places of such a vertex; null when both have no face in common.
  std::unique_ptr<QORAutoBaseUVWContextSet> CreatePlaceBetween(int iFirst, double iFirstWeight, int iSecond,
                                                               double iSecondWeight) const;
  int AddVertex(const QORMathPoint& iPoint, QORAutoBasePolyhedronVertexAttribute* iAttribute);  // taken over

  /// Deletes all records on the triangles and vertices of a polygon, with those chained to them, before it is removed.
  static void DeleteAttributes(QORCldPolygon* ioPolygon, bool iChained = true);

 private:
  QORVar<QORIPolyMesh> _mesh;
  double _surfaceTolerance;
  bool _ownsAttributes;
  QORAutoBasePolyhedronVertexAttributes _vertices;
  QORAutoBasePolyhedronTriangleAttributes _triangles;
};
