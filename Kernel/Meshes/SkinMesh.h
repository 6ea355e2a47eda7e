#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Export.h"
#include "Maths/Boxes.h"
#include "Maths/PointVector.h"

struct QORShapeMesh;
class QORTriangleTree;

/// A skin or solid as triangles, for questions that need no exact surfaces: what is near, whether two skins run through
/// each other. Any number of threads may ask.
class QORExport QORSkinMesh {
 public:
  struct Triangle {
    int corners[3];  // right-hand normal as the face looks in the body
    QORFace* face;
  };

  QORSkinMesh(QORBody* iBody, double iSag);
  /// Of a body that was meshed already, with the triangles by their ranks from 1. Its faces, by rank, where the shape
  /// that was meshed became cells only later.
  QORSkinMesh(std::shared_ptr<const QORShapeMesh> iMesh, std::shared_ptr<const QORTriangleTree> iTree,
              const std::vector<QORFace*>& iFaces = {});
  ~QORSkinMesh();
  const std::vector<QORMathPoint>& GetPoints() const;
  const std::vector<Triangle>& GetTriangles() const;

  struct Near {
    double distance;
    QORMathPoint point;
    int triangle;  // counts from 0
  };
  /// False when nothing is nearer than the limit.
  bool GetNearest(const QORMathPoint& iPlace, Near& oNear, double iMost) const;
  /// What a ray meets first; false when that is nothing.
  bool CastRay(const QORMathPoint& iFrom, const QORMathDirection& iWay, Near& oFirst) const;

  struct Meeting {
    double distance;               // the least of a corner of one to the other; at most the limit
    int crossings = 0;             // sides of one that run through triangles of the other
    QORMathPoint where, crossing;  // of the two
  };
  /// Skins that end at each other touch there, and rounding alone would tell whether they cross. Sides count only that
  /// run through by more than iClear, and no nearer to the border of a triangle.
  /// iCounts: whether these two triangles, the first one of this skin, may cross at all; preset: all may.
  using Counts = std::function<bool(const Triangle&, const Triangle&)>;
  Meeting Meet(const QORSkinMesh& iOther, double iMost, double iClear = 0, const Counts& iCounts = {}) const;

 private:
  friend class QORSkinReach;
  struct Work;
  std::unique_ptr<Work> _work;
};

/// The same triangles for those who search them in their own way. Along edges they turn by an angle at most. With
/// boxes, only those that come into one of them: a long coil has millions, of which a few are wanted.
struct QORSkinTriangle {
  QORMathPoint a, b, c;
  QORFace* face;
};
QORExport std::vector<QORSkinTriangle> QORFindSkinTriangles(QORBody* iBody, double iSag, double iAngle,
                                                            const std::vector<QORMathBox>& iWhere = {});

/// How far places of a skin are from some of its edges, measured over the skin: round bends, as parallels are.
class QORExport QORSkinReach {
 public:
  /// The mesh must outlive it. Nothing is asked beyond the limit.
  QORSkinReach(const QORSkinMesh& iMesh, const QORListPtrQOREdge& iEdges, double iMost);
  ~QORSkinReach();
  double GetDistance(const QORMathPoint& iPlace) const;  // at most the limit

 private:
  struct Work;
  std::unique_ptr<Work> _work;
};
