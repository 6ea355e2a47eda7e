#pragma once
// What stands in the way of a mold, and of the walls that lean for its sake. Probes are put before the faces of a
// solid; each belongs to one half of the mold.
#include <memory>

#include "AutoBase/Frontiers.h"
#include "Base/CellLists.h"
#include "Walls/DraftPolyhedron.h"

/// A place before a face, from which one half of the mold opens.
struct QORAutoDraftStructuringElement : QORAutoBaseStructuringElement {
  QORAutoDraftStructuringElement(const QORMathPoint& iPoint, const QORMathVector& iAxis, int iSide)
      : point(iPoint), axis(iAxis), side(iSide) {}
  bool IsOnFace(QORFace* iFace) const { return faces.Locate(iFace) > 0; }

  QORMathPoint point;
  QORMathVector axis;       // the way in which that half opens, of unit length
  int side;                 // 1: the half that the pulling direction points to; -1: the other one
  QORListPtrQORFace faces;  // that the place belongs to: they are in nobody's way
};

class QORAutoDraftCollision : public QORAutoBaseCollision {
 public:
  explicit QORAutoDraftCollision(QORFace* iFace) : QORAutoBaseCollision(nullptr, nullptr), _face(iFace) {}
  QORAutoDraftCollision* GetAsAutoDraftCollision() override { return this; }
  QORFace* GetFace() const { return _face; }

 private:
  QORFace* _face;
};

class QORAutoDraftCollidablePolyhedron : public QORAutoBaseCollidable {
 public:
  QORAutoDraftCollidablePolyhedron() : QORAutoBaseCollidable(nullptr) {}
  /// Of a wall that leans by an angle, hanging from the place of a probe down its axis: the face that it runs into, and
  /// the share of a way back into the matter after which it would be free. Null: it has room.
  virtual QORFace* SweepPoint(const QORAutoDraftStructuringElement& iElement, const QORMathVector& iBack,
                              double iDegrees, double& oShare) const = 0;
};

/// For one half of the mold: what lies along its way out collides.
class QORAutoDraftSingleCollidablePolyhedron : public QORAutoDraftCollidablePolyhedron {
 public:
  QORAutoDraftSingleCollidablePolyhedron(std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid> iSolid, int iSide)
      : _solid(std::move(iSolid)), _side(iSide) {}
  /// The first face that is met: what lies behind it is in nobody's way.
  bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision& ioCollisions,
                   bool iCollectAll) override;
  QORFace* SweepPoint(const QORAutoDraftStructuringElement& iElement, const QORMathVector& iBack, double iDegrees,
                      double& oShare) const override;

 private:
  /// How far below a probe its wall lands, if that goes aside by so much for each length down. Infinite where it would
  /// land on nothing, or on what is steeper than the slope.
  double GetLimitDistance(const QORAutoDraftStructuringElement& iElement, const QORMathVector& iLean,
                          double iSlope) const;

  std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid> _solid;
  int _side;
};

/// Both halves: each answers for its own probes.
class QORAutoDraftBothSidesCollidablePolyhedron : public QORAutoDraftCollidablePolyhedron {
 public:
  explicit QORAutoDraftBothSidesCollidablePolyhedron(
      const std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid>& iSolid)
      : _first(iSolid, 1), _second(iSolid, -1) {}
  bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision& ioCollisions,
                   bool iCollectAll) override;
  QORFace* SweepPoint(const QORAutoDraftStructuringElement& iElement, const QORMathVector& iBack, double iDegrees,
                      double& oShare) const override;

 private:
  QORAutoDraftSingleCollidablePolyhedron _first, _second;
};
