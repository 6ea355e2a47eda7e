#include "QORWallThicknessDebug.h"

#include <cmath>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>

#include "Base/Trace.h"
#include "Maths/Tolerance.h"
#include "Meshes/PolyMesh.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "WallThicknessSwitches.h"

namespace {

struct QORWallThicknessDebugPoint {
  QORMathPoint point;
  double thickness;
  int face;
};

struct QORWallThicknessDebugRun {
  double sag, step;
  std::unique_ptr<QORWallThicknessPolyhedralBody> body;
  std::vector<QORWallThicknessDebugPoint> thickest;  // looked for when first compared
};

struct Runs {
  std::mutex mutex;
  std::vector<QORWallThicknessDebugRun> all;
};

Runs& AllRuns() {
  static auto* const only = new Runs;  // the comparison runs later than the statics of this library end
  return *only;
}

std::unique_ptr<QORWallThicknessPolyhedralBody> Copy(const QORWallThicknessPolyhedralBody& iBody) {
  using Attribute = QORPGMWallThicknessPolyhedralFace::VertexAttribute;
  auto body = std::make_unique<QORWallThicknessPolyhedralBody>(QORGetDefaultTolerance());
  for (int i = 1; i <= iBody.GetNbFaces(); i++) {
    QORWallThicknessPolyhedralFace* face = iBody.GetFace(i);
    auto* twin = new QORWallThicknessPolyhedralFace(face->GetPolyMesh());
    for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertex(); vertex++)
      if (const Attribute* attribute = face->GetVertexAttribute(vertex))
        twin->SetVertexAttribute(vertex, new (std::malloc(sizeof(Attribute))) Attribute(*attribute));
    body->AddFace(twin);
  }
  return body;
}

template <class Job>
void ForEachVertex(const QORWallThicknessPolyhedralBody& iBody, Job iJob) {
  QORMathPoint point;
  for (int i = 1; i <= iBody.GetNbFaces(); i++) {
    const QORWallThicknessPolyhedralFace* face = iBody.GetFace(i);
    for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertex(); vertex++)
      if (const auto* attribute = face->GetVertexAttribute(vertex);
          attribute && !face->GetMesh()->GetPosition(vertex, point))
        iJob(QORWallThicknessDebugPoint{point, attribute->thickness, i});
  }
}

/// Numbers in columns.
struct Column {
  double value;
  int width = 15;
};
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const Column& iColumn) {
  ioOut.SetWidth(iColumn.width);
  return ioOut << iColumn.value;
}
QORVUXOutput& WritePoint(QORVUXOutput& ioOut, const QORMathPoint& iPoint) {
  return ioOut << Column{iPoint[0]} << Column{iPoint[1]} << Column{iPoint[2]};
}

void FindThickest(QORWallThicknessDebugRun& ioRun, double iTolerance) {
  constexpr const char* where = "QORWallThicknessDebug::GetMaxThicknessList";
  if (!ioRun.thickest.empty()) return;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const double most = ioRun.body->GetMaxThickness();
  out << where << "\n"
      << where << " Get thickness values within tolthick\n"
      << where << " sag " << ioRun.sag << " step " << ioRun.step << " max thickness " << most << "\n";
  ForEachVertex(*ioRun.body, [&](const QORWallThicknessDebugPoint& place) {
    if (!(std::fabs(most - place.thickness) < iTolerance)) return;
    WritePoint(out << where, place.point) << " thickness " << Column{place.thickness} << " face " << place.face << "\n";
    ioRun.thickest.push_back(place);
  });
}

/// Which vertices of the one run lie where the other one is thickest?
void LookUpThickest(const QORWallThicknessDebugRun& iRun, const QORWallThicknessDebugRun& iOther, double iTolerance) {
  constexpr const char* where = "QORWallThicknessDebug::CmpMaxThicknessList";
  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << where << "\n"
      << where << " A vs B : search A points that are close to B maxthickness points within tolpoint\n"
      << where << " sag " << iRun.sag << " step " << iRun.step << " maxthickness " << iRun.body->GetMaxThickness()
      << " vs sag " << iOther.sag << " step " << iOther.step << " maxthickness " << iOther.body->GetMaxThickness()
      << "\n";
  ForEachVertex(*iRun.body, [&](const QORWallThicknessDebugPoint& place) {
    for (const QORWallThicknessDebugPoint& other : iOther.thickest) {
      const double distance = place.point.DistanceTo(other.point);
      if (!(distance < iTolerance)) continue;
      WritePoint(WritePoint(out << where, place.point) << " <=> ", other.point)
          << "          dist " << Column{distance} << "\n";
      out << where << Column{place.thickness, 45} << " <=> " << other.thickness << std::string(39, ' ') << "delta "
          << Column{std::fabs(place.thickness - other.thickness), 45} << "\n";
      out << where << Column{double(place.face), 45} << " <=> " << other.face << "\n";
    }
  });
}

void CompareRuns(QORWallThicknessDebugRun& ioRun, QORWallThicknessDebugRun& ioOther) {
  constexpr const char* where = "QORWallThicknessDebug::Compare";
  const double thickness = wallThicknessSwitches.nearMaximum, distance = 10 * thickness;
  QORVUXOutput::GetOut() << where << " comparing data for sag " << ioRun.sag << " step " << ioRun.step << "\n"
                         << where << "               with sag " << ioOther.sag << " step " << ioOther.step << "\n"
                         << where << " tolthick = " << thickness << " (= wtamaxsphere)\n"
                         << where << " tolpoint = " << distance << "(= 10 * tolthick)\n";
  FindThickest(ioRun, thickness);
  FindThickest(ioOther, thickness);
  LookUpThickest(ioRun, ioOther, distance);
  LookUpThickest(ioOther, ioRun, distance);
}

}  // namespace

void QORWallThicknessDebug::AddRun(double iSag, double iStep, const QORWallThicknessPolyhedralBody* iBody) {
  static std::once_flag once;
  std::call_once(once, [] { QORAtExit(CompareAll); });
  QORWallThicknessDebugRun run{iSag, iStep, Copy(*iBody), {}};
  const std::lock_guard lock(AllRuns().mutex);
  AllRuns().all.push_back(std::move(run));
}

int QORWallThicknessDebug::CompareAll() {
  const std::lock_guard lock(AllRuns().mutex);
  std::vector<QORWallThicknessDebugRun>& all = AllRuns().all;
  for (size_t i = 0; i < all.size(); i++)
    for (size_t j = i + 1; j < all.size(); j++) CompareRuns(all[i], all[j]);
  all.clear();
  return 0;
}
