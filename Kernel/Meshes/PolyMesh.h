#pragma once
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "Base/Collection.h"
#include "Base/Error.h"
#include "Base/LargeVector.h"
#include "Base/ObjectModel.h"
#include "Maths/PointVector.h"

class QORIPolyMesh;
class QORMathBox;

/// A value for each vertex of a mesh. Counted.
template <class Value>
class QORPolyVertexLayer : public QORPolyRefCounted {
 public:
  long Get(int iVertex, Value& oValue) const {
    if (iVertex < 1 || iVertex > int(_values.size())) return E_FAIL;
    oValue = _values[iVertex - 1];
    return S_OK;
  }
  long Set(int iVertex, const Value& iValue) {
    if (iVertex < 1 || iVertex > int(_values.size())) return E_FAIL;
    _values[iVertex - 1] = iValue, _edits++;
    return S_OK;
  }

 private:
  friend class QORPolyMeshCalls;
  QORLargeVector<Value> _values;
  unsigned _edits = 0;
};
class QORExport QORPolyVertexPositionLayer : public QORPolyVertexLayer<QORMathPoint> {};
class QORExport QORPolyVertexNormalLayer : public QORPolyVertexLayer<QORMathVector> {};

/// Live elements of a mesh, each once, ascending. Counted.
class QORExport QORIPolyMeshIterator : public QORPolyRefCounted {
 public:
  void Reset() { _last = 0; }
  bool Next(int& oNumber);  // false at the end

 protected:
  QORIPolyMeshIterator(const QORIPolyMesh* iMesh, bool iTriangles);
  QORVar<QORIPolyMesh> _mesh;
  bool _triangles;
  int _last = 0;
};
class QORExport QORIPolyMeshVertexIterator : public QORIPolyMeshIterator {
 public:
  explicit QORIPolyMeshVertexIterator(const QORIPolyMesh* iMesh) : QORIPolyMeshIterator(iMesh, false) {}
};
class QORExport QORIPolyMeshTriangleIterator : public QORIPolyMeshIterator {
 public:
  explicit QORIPolyMeshTriangleIterator(const QORIPolyMesh* iMesh) : QORIPolyMeshIterator(iMesh, true) {}
};

/// What can be asked of triangles and done to them, the same for all who hold a mesh. Numbers run from 1 in order of
/// creation and are never used again: loops run to GetMax… and skip the holes that removals leave. Side k of a triangle
/// joins its corners k and k + 1.
class QORExport QORPolyMeshCalls {
 public:
  int GetNbVertices() const { return _data->nbVertices; }
  int GetMaxVertex() const { return int(_data->vertices.size()); }
  int GetNbTriangles() const { return _data->nbTriangles; }
  int GetMaxTriangle() const { return int(_data->triangles.size()); }
  bool IsVertex(int iVertex) const {
    return iVertex > 0 && iVertex <= GetMaxVertex() && _data->vertices[iVertex - 1].alive;
  }
  bool IsVertexUsed(int iVertex) const { return IsVertex(iVertex) && _data->vertices[iVertex - 1].first >= 0; }
  bool IsTriangle(int iTriangle) const {
    return iTriangle > 0 && iTriangle <= GetMaxTriangle() && _data->triangles[iTriangle - 1].corners[0] > 0;
  }
  bool IsBoundaryVertex(int iVertex) const;  // on a side with one triangle
  bool IsBoundaryBar(int iA, int iB) const;  // has one triangle
  long GetPosition(int iVertex, QORMathPoint& oPoint) const;
  /// Neighbours across the sides; 0 on a border and where more than two triangles meet.
  long GetTriangle(int iTriangle, int oCorners[3], int oNeighbours[3] = 0) const;
  // Appended in ascending order.
  long GetTrianglesAround(int iVertex, QORRawCollint& ioTriangles) const;
  long GetVerticesAround(int iVertex, QORRawCollint& ioVertices) const;
  long GetTrianglesOnBar(int iA, int iB, QORRawCollint& ioTriangles) const;
  long GetBox(QORMathBox& oBox) const;  // of the live vertices
  // The caller releases them.
  QORPolyVertexPositionLayer* GetPositionLayer() const;
  QORPolyVertexNormalLayer* GetNormalLayer() const;  // null when the mesh has no normals
  QORPolyVertexNormalLayer* CreateNormalLayer();     // in place of the former one, all zero

  void Reserve(int iVertices, int iTriangles);
  long AddVertex(const QORMathPoint& iPoint, int& oVertex);
  long AddTriangle(int iA, int iB, int iC, int& oTriangle);  // three different live vertices
  long SetPosition(int iVertex, const QORMathPoint& iPoint);
  long SetTriangle(int iTriangle, int iA, int iB, int iC);
  long RemoveVertex(int iVertex);  // together with its triangles
  long RemoveTriangle(int iTriangle);
  long RemoveTriangles(const QORRawCollint& iTriangles, int iOrphansToo);  // 1: vertices without triangles go as well
  void Clear();                                                            // numbers start at 1 again

  // Bulk exchange of live elements: three coordinates a vertex, three positions a triangle, which count from 0. The
  // arrays are the caller's and end by free.
  long Export(int& oNbVertices, double*& oXyz, int& oNbTriangles, int*& oCorners) const;
  long Import(int iNbVertices, const double* iXyz, int iNbTriangles, const int* iCorners);  // appends
  long Complete() { return S_OK; }
  /// Grows with each change.
  unsigned GetNbEdits() const { return _data->edits + _data->positions->_edits; }

 protected:
  struct Vertex {
    int first = -1;  // a corner that lies here: three times the position of its triangle and its rank
    bool alive = true;
  };
  struct Triangle {
    int corners[3];              // all 0 when removed
    int next[3] = {-1, -1, -1};  // for each corner the next one at the same vertex
  };
  struct Data {
    QORVar<QORPolyVertexPositionLayer> positions;
    QORVar<QORPolyVertexNormalLayer> normals;
    QORLargeVector<Vertex> vertices;
    QORLargeVector<Triangle> triangles;
    int nbVertices = 0, nbTriangles = 0;
    unsigned edits = 0;
    Data();
  };
  QORPolyMeshCalls() : _data(std::make_shared<Data>()) {}
  explicit QORPolyMeshCalls(const QORPolyMeshCalls* iSame) : _data(iSame->_data) {}
  std::shared_ptr<Data> _data;

 private:
  int CountOnBar(int iA, int iB, int iBut, int& oLast) const;
  void Enter(int iTriangle);
  void Leave(int iTriangle);
  template <class Job>
  void ForEachAround(int iVertex, Job iJob) const {
    for (int use = _data->vertices[iVertex - 1].first; use >= 0; use = _data->triangles[use / 3].next[use % 3])
      iJob(use / 3 + 1, use % 3);
  }
};

/// A shared triangle mesh. Counted.
class QORExport QORIPolyMesh : public QORPolyRefCounted, public QORPolyMeshCalls {
 public:
  QORIPolyMesh() = default;
  // The caller releases them.
  QORIPolyMeshVertexIterator* GetVertexIterator() const { return new QORIPolyMeshVertexIterator(this); }
  QORIPolyMeshTriangleIterator* GetTriangleIterator() const { return new QORIPolyMeshTriangleIterator(this); }
};

class QORExport QORPolyMeshImpl {
 public:
  static QORIPolyMesh* New(int = 1, int = 1, int = 1);  // empty, the caller's
};

/// Makes meshes. Counted.
class QORExport QORIPolyFactory : public QORPolyRefCounted {
 public:
  QORIPolyMesh* CreateMesh() { return QORPolyMeshImpl::New(); }
  void RemoveMesh(QORIPolyMesh* iMesh);  // releases it
};
class QORExport QORPolyFactoryRetriever {
 public:
  static QORIPolyFactory* GetPolyFactory();  // never null, the caller releases it
};

class QORExport QORPolyMeshCopier {
 public:
  /// Appends; the list gives the new number of each old vertex, 0 for holes.
  static long Copy(const QORIPolyMesh* iFrom, QORIPolyMesh* ioTo, QORRawCollint* oNewNumbers = 0);
};

/// A copy that remembers where its elements come from.
class QORExport QORPolyMeshCopyOper {
 public:
  QORPolyMeshCopyOper(const QORIPolyMesh* iFrom, QORIPolyMesh* ioTo);
  long Run();
  int GetNewVertex(int iOld) const;    // 0 = none
  int GetOldTriangle(int iNew) const;  // 0 = none

  // Accepted, without effect.
  void ForceComputeVertexRange(unsigned char) {}

 private:
  const QORIPolyMesh* _from;
  QORIPolyMesh* _to;
  QORRawCollint _newVertices, _oldTriangles;
  int _before = 0;  // highest triangle of the target before the run
};

/// A set of undirected bars in order of insertion.
class QORExport QORPolyBars {
 public:
  bool Insert(int iA, int iB);  // false when it is there already
  int GetSize() const { return int(_bars.size()); }
  void Get(int iRank, int& oA, int& oB) const;

 private:
  std::vector<std::pair<int, int>> _bars;
  std::unordered_set<unsigned long long> _known;
};

/// All bars of a mesh, each once.
class QORExport QORPolyBarsExtractor {
 public:
  explicit QORPolyBarsExtractor(const QORIPolyMesh* iMesh) : _mesh(iMesh) {}
  long Run();
  int GetNbBars() const { return _bars.GetSize(); }
  void GetBar(int iRank, int& oA, int& oB) const { _bars.Get(iRank, oA, oB); }

 private:
  const QORIPolyMesh* _mesh;
  QORPolyBars _bars;
};

/// Writes vertices and triangles as text.
class QORExport QORPolyMeshObjWriter {
 public:
  explicit QORPolyMeshObjWriter(const char* iPath) : _path(iPath ? iPath : "") {}
  long Write(const QORIPolyMesh* iMesh) const;

 private:
  std::string _path;
};
