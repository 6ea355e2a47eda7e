#include "Operators/Trim.h"

#include "ComputedOperator.h"
#include "Cut/ShapeSplit.h"
#include "Ground/ShapeGroups.h"

QORVUXImplementMetaClass(QORHybTrim, QORHybBoolean);

QORHybTrim::QORHybTrim(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell1, QORBody* iShell2,
                       int iSelection, int iExtrapolation)
    : QORHybBoolean(iFactory, iData, iShell1, iShell2, iSelection, iExtrapolation) {
  AddInputBody(iShell1, QORTopMainInput);
  AddInputBody(iShell2, QORTopMainInput);
}

int QORHybTrim::RunOperator() {
  const bool prolongs = _extrapolation == QORHybTangentExtrapolation;
  return QORRunAlgorithm(
      *this,
      [this, prolongs](QORShapeRun& run) {
        cutting::Choice first{Side(1), run.GetShapes(_toRemove), run.GetShapes(_toKeep)}, second = first;
        second.side = Side(2);
        TopoDS_Shape one = run.GetShape(_body), other = run.GetShape(_cutter);
        auto trim = prolongs ? &cutting::TrimProlonged : &cutting::TrimShells;
        return trim(one, first, other, second, run.GetProgress());
      },
      prolongs ? QORShapeRun::Sheltered : QORShapeRun::Bare);  // growing needs surfaces, not facets
}

QORHybTrim* QORCreateTopTrimShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell1, QORBody* iShell2,
                                  int iSelection, int iExtrapolation) {
  if (!iFactory || !iShell1 || !iShell2) return nullptr;
  return new QORHybTrim(iFactory, iData, iShell1, iShell2, iSelection, iExtrapolation);
}

QORHybTrim* QORCreateTopTrimShellWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell1,
                                                QORBody* iShell2, int iExtrapolation) {
  return QORCreateTopTrimShell(iFactory, iData, iShell1, iShell2, QORHybKeepAll, iExtrapolation);
}
