#include "Run/Sight.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Geometry/Factory.h"
#include "Maths/Constants.h"
#include "Maths/LinePlaneFrame.h"
#include "Topology/Objects.h"
#include "Walls/DraftUtilities.h"

namespace {

/// Triangles miss the share of a face by some per cent. What covers one half of it must not count as more on one of two
/// equal faces, or on a part that has been turned.
constexpr double kMostOfFace = .55;

/// A run looks at the same solid for several questions in a row.
std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid> BuildWorkingPolyhedron(QORBody* iSolid,
                                                                                  const QORMathDirection& iPulling) {
  struct Last {
    QORBody* solid = nullptr;
    unsigned long tag = 0;  // a later body may get the place of one that has gone
    std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid> mesh;
  };
  Last none, &last = QORRunOfThread() ? QORKeptForRun<Last>() : none;
  if (last.solid != iSolid || last.tag != iSolid->GetPersistentTag() || !last.mesh->IsFor(iPulling))
    last = {iSolid, iSolid->GetPersistentTag(),
            std::make_shared<QORAutoDraftPolyhedronInRegularGrid>(QORAutoDraftPolyhedron(iSolid, iPulling))};
  return last.mesh;
}

/// Whether something holds for more than a share of the area of some places. It takes long to tell, and the largest
/// ones mostly decide.
template <class Sample, class Holds>
bool HoldsForMost(std::vector<Sample> samples, double iShare, const Holds& iHolds) {
  std::ranges::stable_sort(samples, std::greater(), &Sample::area);
  double all = 0;
  for (const Sample& sample : samples) all += sample.area;
  double holds = 0, left = all;
  for (const Sample& sample : samples) {
    if (iHolds(sample)) holds += sample.area;
    left -= sample.area;
    if (holds > iShare * all) return true;
    if (holds + left <= iShare * all) return false;
  }
  return false;
}

}  // namespace

Sight::Sight(QORBody* iSolid, const QORMathDirection& iPulling)
    : _body(iSolid),
      _way(iPulling),
      _solid(BuildWorkingPolyhedron(iSolid, iPulling)),
      _pulling(_solid->GetTransformation() * iPulling),
      _mold(std::make_unique<QORAutoDraftBothSidesCollidablePolyhedron>(_solid)) {}

std::vector<Sight::Sample> Sight::SamplesOf(QORFace* iFace) const {
  constexpr size_t kMost = 300;  // of one face: those of a thread have thousands of triangles, side by side
  std::vector<Sample> samples;
  const std::vector<int> triangles = _solid->GetTrianglesOf(iFace);
  const size_t step = (1 + triangles.size() / kMost) | 1;  // both halves of the quadrangles
  for (size_t i = 0; i < triangles.size(); i += step)
    samples.push_back(_solid->CreateVertexAttribute(triangles[i], _pulling));
  return samples;
}

QORFace* Sight::Meet(const Sample& iSample, int iSide) const {
  QORAutoDraftStructuringElement probe(iSample.before, iSample.up * double(iSide), iSide);
  QORListPtrQORAutoBaseCollision collisions;
  if (!_mold->CollideWith(&probe, collisions, false)) return nullptr;
  const std::unique_ptr<QORAutoBaseCollision> met(collisions[1]);
  return met->GetAsAutoDraftCollision()->GetFace();
}

/// Whether something lies above most of a face, and below it there, too, or nothing.
bool Sight::IsMostlyUnder(QORFace* iFace, bool iIsOverOthers) const {
  return HoldsForMost(SamplesOf(iFace), kMostOfFace, [&](const Sample& sample) {
    return Meet(sample, 1) && (Meet(sample, -1) != nullptr) == iIsOverOthers;
  });
}
bool Sight::IsFromBelow(QORFace* iFace) const { return IsMostlyUnder(iFace, false); }
bool Sight::IsClosedIn(QORFace* iFace) const { return IsMostlyUnder(iFace, true); }

bool Sight::IsCovered(QORFace* iRound) const {
  constexpr double kSteep = .3;  // below, a round face lies under itself
  std::vector<Sample> samples = SamplesOf(iRound);
  std::erase_if(samples, [](const Sample& sample) { return sample.slope < 0 || sample.slope > kSteep; });
  return HoldsForMost(std::move(samples), kMostOfFace,
                      [&](const Sample& sample) { return Meet(sample, 1) != nullptr; });
}

bool Sight::Hovers(const QORListPtrQORFace& iRound) const {
  constexpr double kBelly = -.97, kFlat = -.9999, kFree = .1;  // slopes; a share
  std::vector<Sample> below;
  for (QORFace* face : iRound) {
    const std::vector<Sample> samples = SamplesOf(face);
    if (std::ranges::all_of(samples, [](const Sample& sample) { return sample.slope < kFlat; })) return false;
    std::ranges::copy_if(samples, std::back_inserter(below), [](const Sample& sample) { return sample.slope < 0; });
  }
  return std::ranges::any_of(below, [](const Sample& sample) { return sample.slope < kBelly; }) &&
         HoldsForMost(std::move(below), kFree, [&](const Sample& sample) { return !Meet(sample, -1); });
}

bool Sight::IsOpenAbove(const QORMathPoint& iPlace, const QORMathDirection& iOutwards) const {
  const double resolution = _body->GetFactory()->GetResolution();
  const QORMathPoint near = iPlace + iOutwards * (10 * resolution);
  const QORMathTransformation& frame = _solid->GetTransformation();
  const auto meets = [&](const QORMathPoint& from) {
    return Meet({0, frame * from, frame * iOutwards, 0, _pulling}, 1) != nullptr;
  };
  const bool isMet = meets(near + _way * resolution);
  if (isMet == meets(iPlace + iOutwards * (2 * _solid->GetSag()))) return !isMet;
  // What is met only so near, or only so far, may be the sag of the triangles.
  return std::ranges::none_of(QORAutoDraftUtilities::HeightsOver(_body, near, _way),
                              [&](double height) { return height < -resolution; });
}

bool Sight::IsOverOthers(const QORMathPoint& iPlace, double iLeast) const {
  const auto meets = [&](double depth) {
    return Meet({0, _solid->GetTransformation() * (iPlace - _way * depth), {}, 0, _pulling}, -1) != nullptr;
  };
  const bool isMet = meets(iLeast);
  if (isMet == meets(iLeast + 2 * _solid->GetSag())) return isMet;
  // As above, it may be the sag of the triangles.
  return std::ranges::any_of(QORAutoDraftUtilities::HeightsOver(_body, iPlace, _way),
                             [&](double height) { return height >= iLeast; });
}

bool Sight::IsHollow(QORFace* iCeiling, double iDepth) const {
  if (!IsFromBelow(iCeiling)) return false;
  constexpr int kRays = 16, kLeast = 12;
  QORMathPoint place;
  if (!QORAutoDraftUtilities::FindInnerPoint(iCeiling, place)) return false;
  const QORMathAxis axes(_solid->GetTransformation() * place - _pulling * (.99 * iDepth), _pulling);
  int hits = 0;
  for (int i = 0; i < kRays; i++) {
    const double angle = 2 * QORPI * (i + .3) / kRays;  // not along the sides of boxes
    QORTriangleTree::Hit hit;
    hits += _solid->GetTree()->CastRay(axes.GetOrigin(), axes.GetI() * std::cos(angle) + axes.GetJ() * std::sin(angle),
                                       hit);
  }
  return hits >= kLeast;
}

QORFace* Sight::FindBelow(QORFace* iFace) const {
  // The front of a sliver may lie in the matter: from there an underside is met, which is in nobody's way.
  const auto looksUp = [&](QORFace* met) {
    return std::ranges::any_of(SamplesOf(met), [](const Sample& sample) { return sample.slope > 0; });
  };
  for (const Sample& sample : SamplesOf(iFace))
    if (QORFace* const below = Meet(sample, -1); below && looksUp(below)) return below;
  return nullptr;
}

/// It would hang from its end towards the half of the mold that shapes it, and would have to go back into the matter
/// until it is free of what it meets below. The face for which it has to go farthest is in the way.
QORFace* Sight::FindInTheWay(QORFace* iWall, double iDegrees) const {
  constexpr size_t kMost = 30;  // places
  const int side = IsFromBelow(iWall) ? -1 : 1;
  const QORMathVector up = _pulling * double(side);
  double top = -QORMathInfinite, foot = QORMathInfinite;
  const auto heightOf = [&](const QORMathPoint& point) { return (point - QORMathPoint()) * up; };
  for (const int number : _solid->GetTrianglesOf(iWall)) {
    const QORTriangleTree::Triangle& triangle = _solid->GetTree()->GetTriangle(number);
    for (const QORMathPoint& corner : {triangle.a, triangle.b, triangle.c})
      top = std::max(top, heightOf(corner)), foot = std::min(foot, heightOf(corner));
  }
  std::vector<Sample> samples = SamplesOf(iWall);
  std::ranges::stable_sort(samples, std::greater(), &Sample::area);
  if (samples.size() > kMost) samples.resize(kMost);
  const double reach = (top - foot) * std::tan(iDegrees * QORPI / 180);
  QORListPtrQORFace own;
  iWall->GetNeighbours(_body, own);
  own.Append(iWall);
  std::map<QORFace*, double, QORCellLess> ways;  // on which each is met, by area
  for (const Sample& sample : samples) {
    QORAutoDraftStructuringElement probe(sample.before + up * (top - heightOf(sample.before)), up, side);
    probe.faces = own;
    double share = 0;
    if (QORFace* const met = _mold->SweepPoint(probe, sample.normal * -reach, iDegrees, share))
      ways[met] += share * sample.area;
  }
  const auto most = std::ranges::max_element(ways, {}, [](const auto& one) { return one.second; });
  return most == ways.end() ? nullptr : most->first;
}
