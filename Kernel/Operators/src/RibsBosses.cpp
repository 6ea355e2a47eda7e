#include "ComputedOperator.h"
#include "Ground/ShapeItems.h"
#include "Operators/FeatureRecognition.h"
#include "Outline/StandingParts.h"

QORVUXImplementMetaClass(QORRibsBossesAnalyserOper, QORTopOperator);

std::unique_ptr<QORRibsBossesAnalyserOper> QORRibsBossesAnalyserOper::Create(QORGeoFactory* iFactory,
                                                                             const QORTopData& iData) {
  return std::unique_ptr<QORRibsBossesAnalyserOper>(iFactory ? new QORRibsBossesAnalyserOper(iFactory, iData)
                                                             : nullptr);
}

void QORRibsBossesAnalyserOper::GetBosses(std::vector<QORListPtrQORFace>& ioBosses) const {
  ioBosses.insert(ioBosses.end(), _bosses.begin(), _bosses.end());
}
void QORRibsBossesAnalyserOper::GetRibs(std::vector<QORListPtrQORFace>& ioRibs) const {
  ioRibs.insert(ioRibs.end(), _ribs.begin(), _ribs.end());
}

int QORRibsBossesAnalyserOper::RunOperator() {
  _ribs.clear(), _bosses.clear();
  QORListPtrQORBody bodies, others;
  ReadInputBodies(bodies, others);
  QORShapeRun run(*this, QORShapeRun::Bare);
  outlines::StandingParts found;
  bool hasSolid = false;
  run.Compute([&]() -> QORShapeOutcome {
    found = {};
    for (QORBody* body : bodies)
      for (const TopoDS_Shape& solid : skins::CellsOf(run.GetShape(body), TopAbs_SOLID)) {
        run.Poll();
        hasSolid = true;
        const outlines::StandingParts parts = outlines::StandingPartsOf(solid, _length, _angle);
        found.ribs.insert(found.ribs.end(), parts.ribs.begin(), parts.ribs.end());
        found.bosses.insert(found.bosses.end(), parts.bosses.begin(), parts.bosses.end());
      }
    return {};
  });
  if (!hasSolid) Fail(QORRibsBossesNoSolid);
  const auto tell = [&](const std::vector<QORShapes>& parts, std::vector<QORListPtrQORFace>& oFaces) {
    for (const QORShapes& part : parts) {
      QORListPtrQORFace& faces = oFaces.emplace_back();
      for (const TopoDS_Shape& face : part)
        if (QORCell* cell = run.GetCell(face)) faces.Append(cell->CastToFace());
    }
  };
  tell(found.ribs, _ribs), tell(found.bosses, _bosses);
  return 0;
}
