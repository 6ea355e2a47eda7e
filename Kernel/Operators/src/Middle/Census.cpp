#include "Middle/Census.h"

#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <algorithm>

#include "Base/ParallelFor.h"
#include "Ground/ShapeGroups.h"

namespace middles {

namespace {

constexpr double kNear = 0.05;  // of the thickness: farther off is another place
constexpr double kDeep = 0.15;  // of the thinnest wall: borders that lie so deep end in the matter
constexpr double kFine = 0.01;  // of the thinnest wall, the sag of triangles
constexpr double kBall = 0.9;   // as where pairs are found

double ThinnestOf(const walls::Pairing& iPairing) {
  double thinnest = 1e300;
  for (const walls::Pair& pair : iPairing.pairs)
    if (pair.isWall) thinnest = std::min(thinnest, pair.thickness);
  return thinnest;
}

double ShareInside(const walls::Pairing& iPairing, const QORShapes& iFaces, double iThinnest) {
  double length = 0, inside = 0;
  for (const TopoDS_Shape& border : cutting::BorderOf(iFaces)) {
    const TopoDS_Edge& edge = TopoDS::Edge(border);
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    if (curve.IsNull()) continue;
    const double own = cutting::LengthOf(edge);
    length += own;
    for (int i = 0; i < 4; i++) {
      walls::SolidRays::Hit hit;
      const gp_Pnt place = curve->Value(first + (i + 0.5) / 4 * (last - first));
      if (!iPairing.rays->FindNearest(place.XYZ(), hit, kDeep * iThinnest)) inside += own / 4;
    }
  }
  return length > 0 ? inside / length : 0;
}

}  // namespace

Census::Census(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle) : walls(iPairing.pairs.size()) {
  if (iMiddle.IsNull()) return;
  TopExp::MapShapes(iMiddle, TopAbs_FACE, faces);
  const double thinnest = ThinnestOf(iPairing), fine = std::min(2e-4 * iPairing.size, kFine * thinnest);
  const walls::SolidRays middle(iMiddle, fine, iPairing.size);
  std::vector<int> at(iPairing.samples.size(), -1);  // the face on which the middle of each place lies
  QORParallelFor(0, at.size(), [&](size_t i) {
    const walls::Sample& sample = iPairing.samples[i];
    if (!sample.IsFacing() || sample.ball < kBall * sample.length) return;
    walls::SolidRays::Hit hit;
    if (middle.FindNearest(sample.GetMiddle(), hit, kNear * sample.length + 2 * fine)) at[i] = hit.face;
  });
  double all = 0;
  for (size_t i = 0; i < at.size(); i++) {
    const walls::Sample& sample = iPairing.samples[i];
    if (!sample.IsFacing() || sample.ball < kBall * sample.length) continue;
    const walls::Pair* const pair = iPairing.Find(sample.face, sample.opposite);
    if (!pair->isWall) continue;
    Wall& wall = walls[pair - iPairing.pairs.data()];
    wall.area += sample.area, all += sample.area;
    if (at[i] < 0) continue;
    wall.covered += sample.area, covered += sample.area;
    if (std::find(wall.faces.begin(), wall.faces.end(), at[i]) == wall.faces.end()) wall.faces.push_back(at[i]);
  }
  if (all > 0) covered /= all;
  for (Wall& wall : walls) std::sort(wall.faces.begin(), wall.faces.end());
  const QORShapes list = cutting::CellsOf(iMiddle, TopAbs_FACE);
  const std::vector<int> groups = cutting::Groups(list);
  pieces = groups.empty() ? 0 : *std::max_element(groups.begin(), groups.end()) + 1;
  inside = ShareInside(iPairing, list, thinnest);
}

}  // namespace middles
