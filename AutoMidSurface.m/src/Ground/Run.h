#pragma once
#include <vector>

#include "AutoMidSurface/Objects.h"
#include "Operators/Middle.h"
#include "Persistence/PersistentOperator.h"

/// A run as its steps see it: what those before them have found out about the part, and who is to hear of what is
/// wrong. QORAutoMidSurfaceOpeImpl, which calls the steps, answers.
class QORExport QORAutoMidSurfaceRun : public QORPersistentExtTopOperator {
 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;

  virtual double GetMaxThickness() const = 0;      // given, or measured and rounded up; -1: none
  virtual double GetRealMaxThickness() const = 0;  // as measured
  virtual const QORListPtrQORFace& GetListOfLateralFaces() const = 0;
  /// What became of each wall: the middle's answer, by the positions of QORWalls::GetPairs.
  virtual const std::vector<QORTopMiddle::Wall>& GetWalls() const = 0;
  virtual QORAutoMidSurfacePairing* GetPairingOfWall(int iPair) const = 0;  // or null
  /// The faces of the result that are the middle of a group's walls. Null: those that only join others.
  virtual const QORListPtrQORFace& GetMiddleOfGroup(QORAutoMidSurfaceFacesGroup* iGroup) = 0;

  /// Takes the reference. One that tells the same about the same place is there once.
  virtual void AppendAMSWarning(QORVUXDiagnosis* iWarning) = 0;
  virtual void GetListOfWarnings(QORListPtrQORVUXDiagnosis& oWarnings, unsigned char iKeep) = 0;  // 0: the caller's now
};
