#include "Operators/Stance.h"

#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopoDS.hxx>

#include "ComputedOperator.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/CutSoundness.h"
#include "Ground/DrawnUnit.h"
#include "Ground/OwnAxes.h"
#include "Ground/ShapeGroups.h"
#include "Ground/StoodUp.h"
#include "Maths/Exactness.h"

double QORMeasureSize(QORBody* iPart) { return cutting::SizeOf(QORShapeRun::GetOwnShape(iPart)); }

double QORFindRoundSize(QORBody* iPart, double iLeast) {
  return cutting::FindRoundSize(QORShapeRun::GetOwnShape(iPart), iLeast);
}

QORStance::QORStance(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPart, const QORMathDirection& iUp,
                     double iSize)
    : QORTopOperator(iFactory, iData), _part(iPart), _up(iUp), _size(iSize) {
  AddInputBody(iPart, QORTopMainInput);
}

int QORStance::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [&](QORShapeRun& ioRun) {
        const TopoDS_Shape part = ioRun.GetShape(_part);
        const cutting::StoodUp copy = cutting::StandUp(part, cutting::FindOwnAxes(part, _size, gp_Dir(QORToOcct(_up))));
        const auto column = [&](int i) { return QORFromOcct(gp_Vec(copy.way.VectorialPart().Column(i))); };
        _way = {QORMath3x3Matrix(column(1), column(2), column(3)), QORFromOcct(gp_Vec(copy.way.TranslationPart()))};
        // As below: arcs that leave a corner smoothly cross beside it in some sizes and not in others.
        cutting::BecomesSound(copy.shape, {}, cutting::kMuchRoom);
        return QORShapeOutcome{copy.shape, copy.history, {}};
      },
      QORShapeRun::Bare);
}

QORBody* QORStance::BringBack(QORBody* iMade, const QORTopData& iData) const {
  return QORRunOnce(new QORComputedOperator(iMade->GetFactory(), iData, {iMade}, [&](QORShapeRun& ioRun) {
    QORMathTransformation way;
    _way.Invert(way);
    const QORMath3x3Matrix& matrix = way.GetMatrix();
    const auto at = [&](int row, int column) { return matrix.GetColumn(column)[row]; };
    const QORMathVector& shift = way.GetTranslation();
    gp_Trsf back;
    back.SetValues(at(0, 0), at(0, 1), at(0, 2), shift[0], at(1, 0), at(1, 1), at(1, 2), shift[1], at(2, 0), at(2, 1),
                   at(2, 2), shift[2]);
    QORShapeOutcome outcome = cutting::Moved(ioRun.GetShape(iMade), back);
    // What only just reached its corner does so still, whatever the last digits.
    constexpr double kHair = 1e-6;  // of how wide the corner is
    for (const TopoDS_Shape& cell : cutting::CellsOf(outcome.shape, TopAbs_VERTEX)) {
      const TopoDS_Vertex& corner = TopoDS::Vertex(cell);
      BRep_Builder().UpdateVertex(corner, BRep_Tool::Tolerance(corner) * (1 + kHair));
    }
    // Whether curves pass each other just beside their common end hangs on the last digits.
    cutting::BecomesSound(outcome.shape, {}, cutting::kMuchRoom);
    return outcome;
  }));
}
