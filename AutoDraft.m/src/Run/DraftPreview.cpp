#include "Run/DraftPreview.h"

#include <memory>

#include "AutoBase/EdgePoints.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Wires.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Walls/SolidFaces.h"

namespace {

enum Kind { Neutral = 1, Reflect = 2, Limiting = 3 };

void AddEdge(QORAutoBaseScan& ioScan, QOREdge* iEdge, const QORMathVector& iNormal, double iSag) {
  for (const QORMathPoint& point : QORPointsAlong(iEdge, iSag)) ioScan.AddPoint(point, iNormal);
  ioScan.EndOfScan();
}

QORMathVector OutwardNormal(QORFace* iFace, QORBody* iSolid) {
  QORMathVector normal;
  QORTopTools::EvalNormalOnShell(iFace, normal, nullptr, QORTopTools::GetShell(iSolid, iFace));
  return -normal;
}

}  // namespace

void ScanDraft(const DraftSettings& iSettings, QORListPtrQORAutoBaseScan& ioScans) {
  QORBody* const solid = iSettings.body;
  QORGeoFactory* const factory = solid->GetFactory();
  std::unique_ptr<QORAutoBaseScan> scans[3];
  for (int kind : {Neutral, Reflect, Limiting})
    scans[kind - 1] = std::make_unique<QORAutoBaseScan>(QORAutoBaseScan::ScanType(kind));
  const double sag = factory->GetResolution() * 10;
  std::vector<QORMathDirection> ways{iSettings.pulling};
  if (iSettings.bothSides) ways.push_back(QORMathDirection(-iSettings.pulling));
  for (const QORMathDirection& way : ways) {
    const SolidFaces faces(solid, way, iSettings.angle);
    for (QORFace* wall : faces.GetWalls()) {
      QORListPtrQOREdge edges;
      QORTopTools::GetAllEdges(wall, edges);
      const QORMathVector normal = OutwardNormal(wall, solid);
      for (QOREdge* edge : edges) {
        QORFace* const beside = wall->GetNeighbour(edge, solid);
        if (!beside || faces.IsWall(beside)) continue;
        const bool isAbove = faces.IsAtTop(edge, wall);
        AddEdge(*scans[(isAbove == iSettings.adds ? Neutral : Limiting) - 1], edge, normal, sag);
      }
    }
    const QORListPtrQORFace round = faces.GetPartlyMoldable();
    if (!round.Size()) continue;
    const std::unique_ptr<QORTopOperator> lines(
        QORCreateTopReflectLine(factory, QORTopData(), round, way, QORPI / 2 - iSettings.angle * QORPI / 180));
    QORTry([&] { lines->Run(); });
    if (!lines->GetResult()) continue;
    QORListPtrQORCell edges;
    lines->GetResult()->GetCells(1, edges);
    for (QORCell* edge : edges) AddEdge(*scans[Reflect - 1], edge->CastToEdge(), way, sag);
    factory->Remove(lines->GetResult(), 1);
  }
  for (auto& scan : scans) ioScans.Append(scan.release());
}
