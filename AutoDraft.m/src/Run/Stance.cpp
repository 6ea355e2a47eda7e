#include "Run/Stance.h"

#include <cmath>
#include <set>
#include <vector>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace {

// Shares of the size of a model: 10 m, and parts of 10 and 600 mm, which are drafted as they are. Others get a usual
// size of 32 to 64 mm.
constexpr double kFar = .01, kSmallest = 1e-5, kLargest = 6e-4, kUsual = 6.4e-5;

}  // namespace

std::optional<QORMathTransformation> FindWayHome(QORBody* iSolid) {
  QORMathBox box;
  iSolid->GetBox(box);
  const double model = iSolid->GetFactory()->GetModelSize();
  const QORMathVector middle = (box.GetLow() - QORMathPoint() + (box.GetHigh() - QORMathPoint())) / 2;
  const double size = QORMeasureSize(iSolid);
  double scale = 1;
  if (size < kSmallest * model || size > kLargest * model) {
    while (scale * size > kUsual * model) scale /= 2;
    while (size > 0 && scale * size <= kUsual / 2 * model) scale *= 2;
  }
  if (scale == 1 && middle.Norm() < kFar * model) return std::nullopt;
  const QORMathVector home(-std::round(middle[0]), -std::round(middle[1]), -std::round(middle[2]));
  return QORMathTransformation({{scale, 0, 0}, {0, scale, 0}, {0, 0, scale}}, home * scale);
}

/// The size of a copy to draft: that of the part in the unit in which it was drawn, between 30 and 300 mm; others
/// get ten times as much or as little, and so on. Each part has one such size, whether it is told in mm or in cm. Small
/// steps of a draft hang on it. One size for all makes odd numbers of round measures, and then walls are lost here and
/// there.
static double FindRoundSize(QORBody* iPart) {
  constexpr double kLeast = 3e-5;  // of a model
  return QORFindRoundSize(iPart, kLeast * iPart->GetFactory()->GetModelSize());
}

std::unique_ptr<QORStance> StandUp(DraftSettings& ioSettings, const QORTopData& iData, Bodies& ioBodies) {
  auto stance = std::make_unique<QORStance>(ioSettings.body->GetFactory(), iData, ioSettings.body,
                                            QORMathDirection(ioSettings.pulling), FindRoundSize(ioSettings.body));
  stance->Run();
  ioSettings.body = ioBodies.Keep(stance->GetResult());
  ioSettings.keepFaces = ImagesOf(ioSettings.keepFaces, *iData.GetJournal(), ioSettings.body);
  // The copy has none of the digits that a turn leaves different, and its pull must have none either.
  constexpr double kStep = 1e-9;
  const QORMathDirection up(stance->GetWay() * ioSettings.pulling);
  const auto rounded = [&](int i) { return std::round(up[i] / kStep) * kStep + 0.; };
  ioSettings.pulling = {rounded(0), rounded(1), rounded(2)};
  stance->GetWay().Invert(ioSettings.fromUpright);
  return stance;
}

std::vector<QORBody*> Moved(const std::vector<QORBody*>& iBodies, const QORMathTransformation& iWay,
                            QORVUXJournalList& ioJournal, Bodies& ioBodies) {
  if (iBodies.empty()) return {};
  QORTransfoManager copies(iWay, iBodies[0]->GetFactory());
  for (QORBody* body : iBodies) copies.Add(body);
  copies.Run();
  std::vector<QORBody*> moved;
  std::set<QORCell*> told;
  for (QORBody* body : iBodies) {
    moved.push_back(ioBodies.Keep(static_cast<QORBody*>(copies.ReadImage(body))));
    for (int dimension = 0; dimension <= 2; dimension++) {
      QORListPtrQORCell cells;
      body->GetCells(dimension, cells);
      for (QORCell* cell : cells)
        if (told.insert(cell).second) copies.WriteReport(&ioJournal, QORVUXJournal::Modification, cell, nullptr);
    }
    QORListPtrQORBody from;
    from.Append(body);
    ioJournal.ReportRun(from, moved.back());
  }
  return moved;
}

QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies) {
  return Moved(std::vector{iBody}, iWay, ioJournal, ioBodies)[0];
}
