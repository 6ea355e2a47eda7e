#include "Run/KeptFeatures.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/Simplify.h"
#include "Operators/SkinExtrapolation.h"
#include "Run/RoundingReview.h"
#include "Topology/ShapeUtilities.h"

namespace {

constexpr double kReach = 2.5;      // in radii: how far from its edge a ball can touch something
constexpr size_t kFew = 100;        // edges: for larger parts a second try takes too long
constexpr size_t kMostFaces = 100;  // of what stands within a face; more are the part itself

using Faces = std::vector<QORFace*>;

/// Faces of a part in sets that hang together, without crossing the rims of what stands within a face.
class FaceSets {
 public:
  explicit FaceSets(QORBody* iBody) : _body(iBody) {
    QORListPtrQORCell faces;
    iBody->GetCells(2, faces);
    for (QORCell* face : faces) {
      _all.push_back(face->CastToFace());
      QOREdgeHashTable outer;
      QORListPtrQORCell one, edges;
      one.Append(face);
      QORGMTopoUtilities::GetEdgesFromOuterLoop(one, outer);
      face->GetCells(1, edges);
      for (QORCell* edge : edges)
        if (!outer.Locate(edge->CastToEdge())) _rims.insert(edge);
    }
  }

  template <class IsIn>
  std::vector<Faces> Divide(bool iCrossesRims, const IsIn& iIsIn) const {
    std::unordered_set<QORFace*> known;
    std::vector<Faces> sets;
    for (QORFace* start : _all) {
      if (!iIsIn(start) || !known.insert(start).second) continue;
      Faces set{start};
      for (size_t i = 0; i < set.size(); i++) {
        QORListPtrQORCell edges;
        set[i]->GetCells(1, edges);
        for (QORCell* edge : edges) {
          if (!iCrossesRims && _rims.count(edge)) continue;
          QORFace* const beside = set[i]->GetNeighbour(edge->CastToEdge(), _body);
          if (beside && iIsIn(beside) && known.insert(beside).second) set.push_back(beside);
        }
      }
      sets.push_back(std::move(set));
    }
    return sets;
  }

 private:
  QORBody* _body;
  Faces _all;
  std::unordered_set<QORCell*> _rims;
};

QORMathBox BoxOf(QORCell* iCell) {
  QORMathBox box;
  iCell->GetBox(box);
  return box;
}

/// The least distance between an edge and the border of a face.
double DistanceOf(const SharpEdge& iEdge, QORFace* iFace) {
  constexpr int kPlaces = 8;
  QORListPtrQORCell border;
  QORCrvLimits limits;
  iFace->GetCells(1, border);
  iEdge.edge->GetLimits(limits);
  double least = QORMathInfinite;
  for (int i = 0; i <= kPlaces; i++) {
    QORCrvParam place;
    QORMathPoint point;
    place.SetParam(double(i) / kPlaces, limits.GetLow(), limits.GetHigh());
    iEdge.edge->GetCurve()->EvalPoint(place, point);
    for (QORCell* edge : border) least = std::min(least, NearestOn(edge->CastToEdge(), point).DistanceTo(point));
  }
  return least;
}

/// Sets of faces without edges to round that lie in the way of fillets.
class Features {
 public:
  Features(QORBody* iBody, const std::vector<SharpEdge>& iEdges) {
    std::unordered_set<QORFace*> busy;
    for (const SharpEdge& one : iEdges) busy.insert(one.sides, one.sides + 2);
    _all = FaceSets(iBody).Divide(false, [&](QORFace* face) { return !busy.count(face); });
    std::erase_if(_all, [](const Faces& feature) { return feature.size() > kMostFaces; });
  }

  /// They stand where the fillet would lie, but don't meet its edge: where they do, it ends on them.
  std::vector<Faces> FindInTheWay(const std::vector<SharpEdge>& iEdges) const {
    return Find(iEdges, ReachOf, [](const SharpEdge& edge, double reach, QORFace* face) {
      const double distance = DistanceOf(edge, face);
      return distance > face->GetFactory()->GetResolution() && distance < reach;
    });
  }
  std::vector<Faces> FindNear(const std::vector<SharpEdge>& iEdges) const {
    return Find(
        iEdges, [](const SharpEdge& edge) { return kReach * edge.radius; },
        [](const SharpEdge&, double, QORFace*) { return true; });
  }

 private:
  template <class GetReach, class IsMeant>
  std::vector<Faces> Find(const std::vector<SharpEdge>& iEdges, const GetReach& iGetReach,
                          const IsMeant& iIsMeant) const {
    std::vector<std::pair<QORMathBox, double>> zones;
    for (const SharpEdge& edge : iEdges) zones.emplace_back(BoxOf(edge.edge), iGetReach(edge));
    const auto isMeant = [&](QORFace* face) {
      const QORMathBox own = BoxOf(face);
      for (size_t i = 0; i < iEdges.size(); i++) {
        const auto& [box, reach] = zones[i];
        if (box.SquareDistanceTo(own) < reach * reach && iIsMeant(iEdges[i], reach, face)) return true;
      }
      return false;
    };
    std::vector<Faces> found;
    std::ranges::copy_if(_all, std::back_inserter(found),
                         [&](const Faces& feature) { return std::ranges::any_of(feature, isMeant); });
    return found;
  }

  std::vector<Faces> _all;
};

/// Those that touch each other become one.
std::vector<Faces> Unite(QORBody* iBody, const std::vector<Faces>& iFeatures) {
  std::unordered_set<QORFace*> faces;
  for (const Faces& feature : iFeatures) faces.insert(feature.begin(), feature.end());
  return FaceSets(iBody).Divide(true, [&](QORFace* face) { return faces.count(face) > 0; });
}

QORListPtrQORCell CellsOf(const Faces& iFaces) {
  QORListPtrQORCell cells;
  for (QORFace* face : iFaces) cells.AppendUnique(face);
  return cells;
}

/// The part without some features, the faces round them closed over the gaps; null when one of them stays.
QORBody* TakeOut(QORBody* iBody, const std::vector<Faces>& iFeatures, QORSoftwareConfiguration* iConfiguration,
                 QORVUXJournalList* ioJournal) {
  QORListPtrQORFace faces, left;
  for (const Faces& feature : iFeatures)
    for (QORFace* face : feature) faces.AppendUnique(face);
  QORVUXJournalList journal(iConfiguration);
  QORTopRemoveFace removal(iBody->GetFactory(), QORTopData(iConfiguration, &journal), iBody, faces);
  if (!faces.Size() || QORTry([&] { removal.Run(); })) return nullptr;
  removal.GetRemainingFaces(left);
  QORBody* const without = removal.GetResult();
  if (without && left.Size() == 0) return journal.Duplicate(ioJournal), without;
  if (without && without != iBody) iBody->GetFactory()->Remove(without, 1);
  return nullptr;
}

/// All that can go at once; what can't leaves the list.
QORBody* TakeOutWhatGoes(QORBody* iBody, std::vector<Faces>& ioFeatures, QORSoftwareConfiguration* iConfiguration,
                         QORVUXJournalList* ioJournal) {
  if (QORBody* const without = TakeOut(iBody, ioFeatures, iConfiguration, ioJournal)) return without;
  if (ioFeatures.size() < 2) return nullptr;
  std::erase_if(ioFeatures, [&](const Faces& feature) {
    QORVUXJournalList unused(iConfiguration);
    QORBody* const without = TakeOut(iBody, {feature}, iConfiguration, &unused);
    if (without) iBody->GetFactory()->Remove(without, 1);
    return !without;
  });
  return TakeOut(iBody, ioFeatures, iConfiguration, ioJournal);
}

/// Trims the part by the faces of the feature, which are prolonged for that. Null when they don't cut through.
QORBody* PutBack(QORBody* iPart, QORBody* iOrigin, const Faces& iFeature, double iLength,
                 QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  QORGeoFactory* const factory = iPart->GetFactory();
  QORVUXJournalList journal(iConfiguration);
  const QORTopData data(iConfiguration, &journal);
  QORBody *skin = nullptr, *larger = nullptr, *whole = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORExtractCellsOpe> extract(
        QORCreateExtractCellsOpe(factory, QORTopData(), iOrigin, CellsOf(iFeature)));
    extract->Run();
    skin = extract->GetResult();
    QORSkinExtrapolThickPlus growth(skin, data);
    growth.SetDefaultExtrapolationValue(iLength);
    growth.SetExtremitiesMode(1);
    growth.Run();
    larger = growth.GetResult();
    const std::unique_ptr<QORDynTrimSew> sewing(QORCreateDynTrimSew(factory, data, iPart));
    sewing->SetFacesToTrim(iPart->GetFaces(), iPart, nullptr, larger, nullptr);
    sewing->Run();
    whole = sewing->GetResult();
  });
  for (QORBody* helper : {larger, skin})
    if (helper && helper != whole && (helper != larger || larger != skin)) factory->Remove(helper, 1);
  if (error || !whole) return nullptr;
  journal.Duplicate(ioJournal);
  return whole;
}

/// As short as will do, so that no other wall is cut.
bool PutAllBack(QORBody* iOrigin, const std::vector<Faces>& iFeatures, double iRadius,
                QORSoftwareConfiguration* iConfiguration, Rounding& ioRounding) {
  for (const Faces& feature : iFeatures) {
    QORBody* whole = nullptr;
    for (const double share : {0.1, 0.5, 1., 2.})
      if (!whole)
        whole = PutBack(ioRounding.body, iOrigin, feature, share * iRadius, iConfiguration, &ioRounding.journal);
    if (!whole) return false;
    iOrigin->GetFactory()->Remove(std::exchange(ioRounding.body, whole), 1);
  }
  return true;
}

/// Where the balls of some edges have not done all they should.
std::vector<SharpEdge> FindFailed(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  std::unordered_set<QOREdge*> failed;
  for (const Rounding::Failure& one : iRounding.sharp) failed.insert(one.edge);
  for (const Rounding::Reduced& one : iRounding.reduced) failed.insert(one.edge);
  for (const auto* edges : {&iRounding.stopped, &iRounding.swallowed}) failed.insert(edges->begin(), edges->end());
  std::vector<SharpEdge> found;
  for (const SharpEdge& one : iEdges)
    if (failed.count(one.edge)) found.push_back(one);
  return found;
}

void Review(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  ReviewRounding(iEdges, ioRounding);
  ioRounding.isReviewed = true;
}

bool KeepsAll(const QORListPtrQORFace& iFaces, const Rounding& iRounding) {
  return iRounding.body && std::ranges::all_of(iFaces, [&](QORFace* face) {
           QORListPtrQORGeometry images;
           iRounding.journal.FindLasts(face, images);
           images.Append(face);
           return std::ranges::any_of(images, [&](QORGeometry* image) {
             auto* const last = dynamic_cast<QORFace*>(image);
             return last && last->IsIn(iRounding.body);
           });
         });
}

/// No body: the features can't go, or can't be put back.
std::unique_ptr<Rounding> RoundWithout(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       std::vector<Faces> iFeatures, QORSoftwareConfiguration* iConfiguration,
                                       const RoundingRun& iRound) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  made->body = TakeOutWhatGoes(iBody, iFeatures, iConfiguration, &made->journal);
  if (!made->body) return made;
  RoundOtherForm(iEdges, iRound, *made);
  if (!made->body) return made;
  made->journal.Tass();
  Review(iEdges, *made);  // what is put back may cut a fillet in two: it is whole all the same
  const double largest = std::ranges::max_element(iEdges, {}, &SharpEdge::radius)->radius;
  const bool isSound = PutAllBack(iBody, Unite(iBody, iFeatures), largest, iConfiguration, *made) &&
                       !IsDamaged(iBody, made->body, iEdges);
  made->journal.Tass();
  if (!isSound) iBody->GetFactory()->Remove(std::exchange(made->body, nullptr), 1);
  return made;
}

}  // namespace

std::unique_ptr<Rounding> RoundPastKeptFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                                const QORListPtrQORFace& iKeep,
                                                QORSoftwareConfiguration* iConfiguration, const RoundingRun& iRound) {
  const auto isWhole = [&](const Rounding& made) { return KeepsAll(iKeep, made) && CountLeft(made) == 0; };
  const Features features(iBody, iEdges);
  const std::vector<Faces> inTheWay = features.FindInTheWay(iEdges);
  std::unique_ptr<Rounding> without;
  if (!inTheWay.empty()) without = RoundWithout(iBody, iEdges, inTheWay, iConfiguration, iRound);
  if (without && isWhole(*without)) return without;

  std::unique_ptr<Rounding> plain = iRound(iBody, iEdges);
  Review(iEdges, *plain);
  if (isWhole(*plain) || (!without && iEdges.size() > kFew)) return plain;
  const bool keepsAll = KeepsAll(iKeep, *plain);
  if (!without) {
    const std::vector<Faces> near = features.FindNear(keepsAll ? FindFailed(iEdges, *plain) : iEdges);
    without = RoundWithout(iBody, iEdges, near, iConfiguration, iRound);
  }
  // A fillet less is better than a face that should have stayed.
  if (without->body &&
      (!plain->body || CountLeft(*without) < CountLeft(*plain) || (!keepsAll && KeepsAll(iKeep, *without))))
    std::swap(plain, without);
  if (without->body) iBody->GetFactory()->Remove(without->body, 1);
  return plain;
}
