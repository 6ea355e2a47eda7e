#pragma once
// Which points of the lines face each other across a fillet. The ball has touched both: nothing is searched in space.
#include <unordered_map>
#include <vector>

#include "AutoBase/Coupling.h"
#include "Lines/FilletContact.h"

class QORAutoConstantFilletTool;

/// Each names the edge whose fillet ends opposite a contact, or null.
struct QORAutoFilletCollisionCriteria {
  static QOREdge* Reconvergence3X(const FilletContact& iContact);    // its own: one ball touches both sides
  static QOREdge* DifferentSupports(const FilletContact& iContact);  // over a step too low for a ridge and a notch
  static QOREdge* SameSupport(const FilletContact& iContact);        // over the top of a wall thinner than two radii
  static QOREdge* OffsetCentres(const FilletContact& iContact);      // the same, about two radii thick
  static QOREdge* TouchingFillets(const FilletContact& iContact);    // the same, where both fillets just meet
};

class QORAutoFilletCouplingEngine : public QORAutoBaseCouplingEngine {
  QORVUXDeclareMetaClass(QORAutoFilletCouplingEngine);

 public:
  using Criterion = QOREdge* (*)(const FilletContact& iContact);
  /// Its couples are of this kind.
  QORAutoFilletCouplingEngine(QORTopOracle* iOracle, Criterion iCriterion, int iKind)
      : QORAutoBaseCouplingEngine(iOracle, iKind), _criterion(iCriterion) {}
  void SetLines(const QORListPtrQORAutoBasePolyLineSegmentation& iLines);

  void GetFacingPoints(QORAutoBasePolyPoint* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) override;
  QORAutoBasePolyPointCouple* CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) override;

 private:
  bool IsCoupled(const QORAutoBasePolyPoint* iPoint) const;  // in the same way by an earlier run, which holds
  /// Grades another point by how near its ball lies, where both face each other. The best one stays.
  void TryCouple(QORAutoBasePolyPoint* iPoint, QORAutoBasePolyPoint* iOther, QORAutoBaseGrade& ioBest) const;
  Criterion _criterion;
  std::unordered_map<const QOREdge*, std::vector<QORAutoBasePolyPoint*>> _points;
};

/// The one for the fillets themselves.
class QORAutoFilletToolCouplingEngine : public QORAutoFilletCouplingEngine {
 public:
  explicit QORAutoFilletToolCouplingEngine(QORTopOracle* iOracle)
      : QORAutoFilletCouplingEngine(iOracle, &QORAutoFilletCollisionCriteria::Reconvergence3X, 1) {}
};
