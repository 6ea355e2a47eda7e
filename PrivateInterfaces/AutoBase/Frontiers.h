#pragma once
// A frontier runs on a skin between the places where a probe collides with something and those where it does not: for a
// fillet the probe is a ball that touches the skin. Vertices of the mesh are probed, triangles between them refined,
// and the lines between both kinds are chained.
//
//   RunFirstPass(polyhedron, collidable);
//   for (int pass = 0; pass < 3 && RunRepeatedPass(polyhedron, collidable, false, true) > 0; pass++) {}
//   CleanMarks(polyhedron);
//   RunTrianglePass(polyhedron, collidable);
//   BuildFrontiers(polyhedron, collidable, frontiers);
#include <memory>
#include <vector>

#include "AutoBase/Objects.h"
#include "AutoBase/PointPlaces.h"
#include "AutoBase/Polyhedron.h"

class QORAutoBasePolyPointData;
class QORAutoDraftCollision;
class QORAutoFilletCollision;

// ------------------------------------------------------------------ probes

/// Something that is put on a vertex of the skin, such as a ball.
class QORExport QORAutoBaseStructuringElement {
 public:
  virtual ~QORAutoBaseStructuringElement() = default;
};

/// What a probe touched.
class QORExport QORAutoBaseCollision {
 public:
  QORAutoBaseCollision(QORAutoBasePolyLineSupport* iOfElement, QORAutoBasePolyLineSupport* iMet)
      : _ofElement(iOfElement), _met(iMet) {}
  virtual ~QORAutoBaseCollision() = default;
  virtual QORAutoFilletCollision* GetAsAutoFilletCollision() { return nullptr; }
  virtual QORAutoDraftCollision* GetAsAutoDraftCollision() { return nullptr; }
  QORAutoBasePolyLineSupport* GetSupportOfElement() const { return _ofElement; }
  QORAutoBasePolyLineSupport* GetCollidedSupport() const { return _met; }

 private:
  QORAutoBasePolyLineSupport *_ofElement, *_met;
};

/// What probes are tested against.
class QORExport QORAutoBaseCollidable : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseCollidable);

 public:
  explicit QORAutoBaseCollidable(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  /// Appends new collisions, the caller's; one is enough unless all are wanted.
  virtual bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision& ioCollisions,
                           bool iCollectAll) = 0;
  /// Whether one of the elements collides. After the first one that does, no other is tested unless all are wanted.
  bool Collide(const QORListPtrQORAutoBaseStructuringElement& iElements, QORListPtrQORAutoBaseCollision& ioCollisions,
               bool iCollectAll);
};

// ------------------------------------------------------------------ frontiers

/// A point of a frontier, and all that is known there.
class QORExport QORAutoBaseFrontierNode {
 public:
  struct Link {
    QORAutoBasePolyLineSupport* support;
    short side;
    unsigned char flags[2];
    void* data;
  };

  QORAutoBaseFrontierNode(const QORMathPoint& iPosition, const QORMathVector& iDirection,
                          QORAutoBaseUVWContextSet* iContexts);  // taken over
  virtual ~QORAutoBaseFrontierNode();
  QORAutoBaseFrontierNode(const QORAutoBaseFrontierNode&) = delete;
  /// The data of the poly point that is made from it; its Init has not been called yet.
  virtual QORAutoBasePolyPointData* CreatePointData() const = 0;

  unsigned GetId() const { return _id; }
  const QORMathPoint& GetPosition() const { return _position; }
  const QORMathVector& GetDirection() const { return _direction; }
  QORAutoBaseUVWContextSet* GetContextSet() const { return _contexts.get(); }
  QORAutoBaseUVWContextSet* ReleaseContextSet() { return _contexts.release(); }  // to the poly point
  void AddLink(QORAutoBasePolyLineSupport* iSupport, short iSide, unsigned char iFirst, unsigned char iSecond,
               void* iData) {
    _links.push_back({iSupport, iSide, {iFirst, iSecond}, iData});
  }
  const std::vector<Link>& GetLinks() const { return _links; }
  /// Places up to the next node that need no points of their own: previews show them.
  struct Place {
    QORMathPoint position;
    QORMathVector direction;
  };
  void AddPlaceBehind(const Place& iPlace) { _behind.push_back(iPlace); }
  const std::vector<Place>& GetPlacesBehind() const { return _behind; }

 private:
  unsigned _id;
  QORMathPoint _position;
  QORMathVector _direction;
  std::unique_ptr<QORAutoBaseUVWContextSet> _contexts;
  std::vector<Link> _links;
  std::vector<Place> _behind;
};

/// Owns its nodes.
class QORExport QORAutoBaseFrontier {
 public:
  QORAutoBaseFrontier(bool iClosed, QORAutoBasePolyLineSupport* iSupport,
                      const QORListPtrQORAutoBaseFrontierNode& iNodes)
      : _closed(iClosed), _support(iSupport), _nodes(iNodes) {}
  ~QORAutoBaseFrontier();
  QORAutoBaseFrontier(const QORAutoBaseFrontier&) = delete;
  bool IsClosed() const { return _closed; }
  QORAutoBasePolyLineSupport* GetSupport() const { return _support; }
  const QORListPtrQORAutoBaseFrontierNode& GetNodes() const { return _nodes; }

 private:
  bool _closed;
  QORAutoBasePolyLineSupport* _support;
  QORListPtrQORAutoBaseFrontierNode _nodes;
};

// ------------------------------------------------------------------ the extractor

/// Fillet and draft derive theirs. One that probes a mesh chooses the probes and the order of the passes; one that
/// knows its lines otherwise needs none of these, and has no mesh.
class QORExport QORAutoBaseFrontiersExtractor : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseFrontiersExtractor);

 public:
  /// Triangles whose sides are no longer than the refinement length need not be split further. Sag and step are those
  /// of the meshes.
  explicit QORAutoBaseFrontiersExtractor(QORTopOracle* iOracle, double iRefinement = 0, double iSag = 0,
                                         double iStep = 0)
      : QOROracleObject(iOracle), _refinement(iRefinement), _sag(iSag), _step(iStep) {}

  /// The whole work on all skins. The frontiers are the caller's.
  virtual void ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) = 0;

  // For the passes over a mesh. Each raises an internal error unless it is overridden.
  /// The probes at a vertex, new ones; negative when there are none.
  virtual int CreateStructuringElements(int iVertex, QORAutoBasePolyhedronVertexAttribute& iAttribute,
                                        QORListPtrQORAutoBaseStructuringElement& ioElements, bool iCollectAll);
  /// A new vertex on a side of the mesh; iWeighted: where the frontier runs, not just anywhere between. 0: none can be
  /// made.
  virtual int CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iOnBorder,
                                   bool iWeighted);
  /// Whether to split a side that the frontier may cross unseen, and where: a place on it, or null for its middle. The
  /// answer tells whether the place is free of collisions. Needed by the first and the triangle pass.
  virtual bool MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                             const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle, int iNeighbour);
  virtual bool ComputeEdgeSplit(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle, int iNeighbour,
                                QORAutoBaseCollidable& iCollidable, QORAutoBaseUVWContextSet*& oContexts);
  /// The support that a frontier lies on, asked once for each.
  virtual QORAutoBasePolyLineSupport* CreateFrontierData(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                                         const QORAutoBasePolyhedronVertexAttribute& iSecond,
                                                         QORAutoBasePolyhedronVertexAttribute& iBetween);
  virtual QORAutoBaseFrontierNode* CreateFrontierNode(QORAutoBasePolyLineSupport* iSupport,
                                                      const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                                      const QORAutoBasePolyhedronVertexAttribute& iSecond,
                                                      QORAutoBasePolyhedronVertexAttribute& ioBetween);
  virtual void OnCollisions(QORListPtrQORAutoBaseCollision&) {}  // may drop some

 protected:
  double GetRefinement() const { return _refinement; }
  double GetSag() const { return _sag; }
  double GetStep() const { return _step; }

  // Passes over the mesh of one skin. They answer how many triangles they made; a triangle that would have to be cut in
  // more than four raises an internal error.
  int RunFirstPass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable);
  int RunRepeatedPass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable, bool iCollectAll,
                      bool iAllTriangles);
  int RunTrianglePass(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable);
  void BuildFrontiers(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                      QORListPtrQORAutoBaseFrontier& ioFrontiers);

  // Steps of the passes.
  void MarkVertices(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable, bool iCollectAll);
  long ClassifyTriangles(QORAutoBasePolyhedron& ioPolyhedron, bool iNoneMovable);  // negative: a vertex has no mark
  void CleanMarks(QORAutoBasePolyhedron& ioPolyhedron);  // vertices of the border that collide are examined anew

 private:
  void SplitBorderEdges(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                        QORAutoBaseSplitRecord& ioRecord);
  void SplitStateChangeEdges(QORAutoBasePolyhedron& ioPolyhedron, bool iStateChangesOnly, bool iAllTriangles,
                             QORAutoBaseSplitRecord& ioRecord);
  void SplitCollidingEdges(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseCollidable& iCollidable,
                           QORAutoBaseSplitRecord& ioRecord);
  void ChainFrontiers(QORAutoBasePolyhedron& ioPolyhedron, const QORAutoBaseSplitRecord& iRecord,
                      QORListPtrQORAutoBaseFrontier& ioFrontiers);
  int SplitAndRelease(QORAutoBasePolyhedron& ioPolyhedron, QORAutoBaseSplitRecord& ioRecord);

  double _refinement, _sag, _step;
};
