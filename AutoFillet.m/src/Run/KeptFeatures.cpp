#include "Run/KeptFeatures.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/Fill.h"
#include "Operators/FilletResolution.h"
#include "Operators/Simplify.h"
#include "Operators/SkinExtrapolation.h"
#include "Run/LostPieces.h"
#include "Run/RoundingAttempt.h"
#include "Run/RoundingReview.h"
#include "SideFaces.h"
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

double SizeOf(const Faces& iFaces) {
  QORMathBox all;
  for (QORFace* face : iFaces) all.AddBox(BoxOf(face));
  return all.GetDiagonal();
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

/// The room that the fillets of some edges take.
class Zones {
 public:
  explicit Zones(const std::vector<SharpEdge>& iEdges) : _edges(iEdges) {
    for (const SharpEdge& edge : iEdges) _zones.emplace_back(BoxOf(edge.edge), ReachOf(edge));
  }
  /// Edges where the face stands in the way of the fillet, but doesn't meet them: where it does, the fillet ends on it.
  std::vector<QOREdge*> FindBlocked(QORFace* iFace) const {
    std::vector<QOREdge*> blocked;
    const QORMathBox own = BoxOf(iFace);
    for (size_t i = 0; i < _edges.size(); i++) {
      const auto& [box, reach] = _zones[i];
      if (box.SquareDistanceTo(own) >= reach * reach) continue;
      const double distance = DistanceOf(_edges[i], iFace);
      if (distance > QORFilletResolution() && distance < reach) blocked.push_back(_edges[i].edge);
    }
    return blocked;
  }
  bool Hold(QORFace* iFace) const { return !FindBlocked(iFace).empty(); }
  bool AreNear(QORFace* iFace) const {
    const QORMathBox own = BoxOf(iFace);
    return std::ranges::any_of(std::views::iota(size_t(0), _edges.size()), [&](size_t i) { return IsNear(i, own); });
  }
  size_t CountNear(const std::vector<Faces>& iFeatures) const {
    std::vector<QORMathBox> boxes;
    for (const Faces& feature : iFeatures)
      for (QORFace* face : feature) boxes.push_back(BoxOf(face));
    size_t near = 0;
    for (size_t i = 0; i < _edges.size(); i++)
      near += std::ranges::any_of(boxes, [&](const QORMathBox& box) { return IsNear(i, box); });
    return near;
  }

 private:
  bool IsNear(size_t iEdge, const QORMathBox& iBox) const {
    return _zones[iEdge].first.SquareDistanceTo(iBox) < std::pow(kReach * _edges[iEdge].radius, 2);
  }
  const std::vector<SharpEdge>& _edges;
  std::vector<std::pair<QORMathBox, double>> _zones;  // with their reach
};

/// Sets of faces without edges to round.
std::vector<Faces> FindFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges) {
  std::unordered_set<QORFace*> busy;
  for (const SharpEdge& one : iEdges) busy.insert(one.sides, one.sides + 2);
  return FaceSets(iBody).Divide(false, [&](QORFace* face) { return !busy.count(face); });
}

template <class IsMeant>
std::vector<Faces> Choose(const std::vector<Faces>& iFeatures, const IsMeant& iIsMeant) {
  std::vector<Faces> chosen;
  std::ranges::copy_if(iFeatures, std::back_inserter(chosen),
                       [&](const Faces& feature) { return std::ranges::any_of(feature, iIsMeant); });
  return chosen;
}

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
QORBody* RemoveKeepFaces(QORBody* iBody, std::vector<Faces>& ioFeatures, QORSoftwareConfiguration* iConfiguration,
                         QORVUXJournalList* ioJournal) {
  std::erase_if(ioFeatures, [](const Faces& feature) { return feature.size() > kMostFaces; });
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

/// Some faces of a part by themselves, and led on past their free borders.
class QORAutoKeepFaceShellExtrapolationData {
 public:
  QORAutoKeepFaceShellExtrapolationData(QORBody* iBody, const QORListPtrQORCell& iFaces, double iLength,
                                        const QORTopData& iData) {
    if (QORTry([&] { SkinExtrapolate(iBody, iFaces, iLength, iData); })) _larger = nullptr;
  }
  QORAutoKeepFaceShellExtrapolationData(const QORAutoKeepFaceShellExtrapolationData&) = delete;
  ~QORAutoKeepFaceShellExtrapolationData() {
    if (_larger && _larger != _skin) _larger->GetFactory()->Remove(_larger, 1);
    if (_skin) _skin->GetFactory()->Remove(_skin, 1);
  }
  QORBody* GetLarger() const { return _larger; }  // null: the skin cannot be led on

 private:
  void SkinExtrapolate(QORBody* iBody, const QORListPtrQORCell& iFaces, double iLength, const QORTopData& iData) {
    const std::unique_ptr<QORExtractCellsOpe> extract(
        QORCreateExtractCellsOpe(iBody->GetFactory(), QORTopData(), iBody, iFaces));
    extract->Run();
    _skin = extract->GetResult();
    QORSkinExtrapolThickPlus growth(_skin, iData);
    growth.SetDefaultExtrapolationValue(iLength);
    growth.SetExtremitiesMode(1);
    growth.Run();
    _larger = growth.GetResult();
  }
  QORBody *_skin = nullptr, *_larger = nullptr;
};

/// A solid of some faces of a part, led on past their free borders to flat ends there; null when these are not flat.
QORBody* CloseBeyond(QORBody* iBody, const QORListPtrQORCell& iFaces, double iLength,
                     QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  QORGeoFactory* const factory = iBody->GetFactory();
  QORVUXJournalList journal(iConfiguration);
  const QORTopData data(iConfiguration, &journal);
  const QORAutoKeepFaceShellExtrapolationData skin(iBody, iFaces, iLength, data);
  if (!skin.GetLarger()) return nullptr;
  QORBody* solid = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORTopOperator> closing(QORCreateCloseOperator(factory, data, skin.GetLarger()));
    closing->Run();
    solid = closing->GetResult();
  });
  if (error || !solid || !solid->IsSound()) return nullptr;
  journal.Duplicate(ioJournal);
  return solid;
}

/// The part with the faces round others led on past them.
QORBody* ExtrapolateShell(QORBody* iBody, const std::vector<Faces>& iFaces, double iLength,
                          QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  std::unordered_set<QORFace*> passed;
  for (const Faces& faces : iFaces) passed.insert(faces.begin(), faces.end());
  QORListPtrQORCell others;
  for (QORFace* face : iBody->GetFaces())
    if (!passed.count(face)) others.Append(face);
  if (passed.empty() || others.Size() == 0) return nullptr;
  return CloseBeyond(iBody, others, iLength, iConfiguration, ioJournal);
}

/// Trims the part by the faces of the feature, which are prolonged for that. Null when they don't cut through.
QORBody* PutBack(QORBody* iPart, QORBody* iOrigin, const Faces& iFeature, double iLength,
                 QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  QORGeoFactory* const factory = iPart->GetFactory();
  QORVUXJournalList journal(iConfiguration);
  const QORTopData data(iConfiguration, &journal);
  const QORAutoKeepFaceShellExtrapolationData skin(iOrigin, CellsOf(iFeature), iLength, data);
  if (!skin.GetLarger()) return nullptr;
  QORBody* whole = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORDynTrimSew> sewing(QORCreateDynTrimSew(factory, data, iPart));
    sewing->SetFacesToTrim(iPart->GetFaces(), iPart, nullptr, skin.GetLarger(), nullptr);
    sewing->SetExact(true);
    sewing->Run();
    whole = sewing->GetResult();
  });
  if (error || !whole) return nullptr;
  journal.Duplicate(ioJournal);
  return whole;
}

/// Each prolonged as little as will do, so that no other wall is cut. Null when one can't be put back; the part stays.
QORBody* PutAllBack(QORBody* iPart, QORBody* iOrigin, const std::vector<Faces>& iFeatures, double iRadius,
                    QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  QORBody* now = iPart;
  for (const Faces& feature : iFeatures) {
    QORBody* next = nullptr;
    for (const double share : {0.1, 0.5, 1., 2.})
      if (!next) next = PutBack(now, iOrigin, feature, share * iRadius, iConfiguration, ioJournal);
    if (now != iPart) iOrigin->GetFactory()->Remove(now, 1);
    if (!next) return nullptr;
    now = next;
  }
  return now;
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

template <class Cell>
bool Keeps(Cell* iCell, const Rounding& iRounding) {
  QORListPtrQORGeometry images;
  iRounding.journal.FindLasts(iCell, images);
  images.Append(iCell);
  return std::ranges::any_of(images, [&](QORGeometry* image) {
    auto* const last = dynamic_cast<Cell*>(image);
    return last && last->IsIn(iRounding.body);
  });
}

bool KeepsAll(const QORListPtrQORFace& iFaces, const Rounding& iRounding) {
  return iRounding.body && std::ranges::all_of(iFaces, [&](QORFace* face) { return Keeps(face, iRounding); });
}

/// A part without what stands in the way of fillets.
struct Cleared {
  QORBody* body = nullptr;  // null: it can't be had
  std::vector<Faces> features;
};

/// Features go, if they can be put back. The faces round others are led on past them.
Cleared Clear(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const std::vector<Faces>& iFeatures, double iRadius,
              QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* ioJournal) {
  QORGeoFactory* const factory = iBody->GetFactory();
  Cleared cleared{nullptr, iFeatures};
  QORVUXJournalList journal(iConfiguration), unused(iConfiguration);
  cleared.body = RemoveKeepFaces(iBody, cleared.features, iConfiguration, &journal);
  cleared.features = Unite(iBody, cleared.features);
  // The ground of a blind hole can go, too, and the hole goes through then.
  QORBody* const same =
      cleared.body ? PutAllBack(cleared.body, iBody, cleared.features, iRadius, iConfiguration, &unused) : nullptr;
  if (same) {
    factory->Remove(same, 1);
    journal.Duplicate(ioJournal);
    return cleared;
  }
  if (cleared.body) factory->Remove(cleared.body, 1);
  const Zones zones(iEdges);
  std::unordered_set<QORFace*> passed;
  for (const Faces& feature : iFeatures)
    for (QORFace* face : feature)
      if (zones.Hold(face)) passed.insert(face);
  cleared.features = FaceSets(iBody).Divide(true, [&](QORFace* face) { return passed.count(face) > 0; });
  cleared.body = ExtrapolateShell(iBody, cleared.features, 2 * iRadius, iConfiguration, ioJournal);
  return cleared;
}

/// No body: nothing can be cleared away, or not be put back.
std::unique_ptr<Rounding> RoundWithout(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                       const std::vector<Faces>& iFeatures, QORSoftwareConfiguration* iConfiguration,
                                       const RoundingRun& iRound) {
  auto made = std::make_unique<Rounding>(iConfiguration);
  const double largest = std::ranges::max_element(iEdges, {}, &SharpEdge::radius)->radius;
  const Cleared cleared = Clear(iBody, iEdges, iFeatures, largest, iConfiguration, &made->journal);
  made->body = cleared.body;
  if (!made->body) return made;
  RoundOtherForm(iEdges, iRound, *made);
  if (!made->body) return made;
  made->journal.Tass();
  Review(iEdges, *made);  // what is put back may cut a fillet in two: it is whole all the same
  QORBody* const whole = PutAllBack(made->body, iBody, cleared.features, largest, iConfiguration, &made->journal);
  iBody->GetFactory()->Remove(std::exchange(made->body, whole), 1);
  made->journal.Tass();
  if (made->body && IsDamaged(iBody, *made, iEdges)) iBody->GetFactory()->Remove(std::exchange(made->body, nullptr), 1);
  return made;
}

/// What stands on faces that stay, or is sunk into them, with nothing else round it. A fillet larger than its wall has
/// to run on past them: it is rounded as a solid of its own that reaches farther, and so is the part without it.
std::unique_ptr<Rounding> RoundApart(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                     const std::vector<Faces>& iFeatures, QORSoftwareConfiguration* iConfiguration,
                                     const RoundingRun& iRound) {
  QORGeoFactory* const factory = iBody->GetFactory();
  const Zones zones(iEdges);
  std::unordered_set<QORFace*> ground;
  for (const Faces& feature : iFeatures)
    for (QORFace* face : feature)
      if (zones.Hold(face)) ground.insert(face);
  std::vector<Faces> islands = FaceSets(iBody).Divide(true, [&](QORFace* face) { return !ground.count(face); });
  std::unordered_set<QORFace*> busy;
  for (const SharpEdge& edge : iEdges) busy.insert(edge.sides, edge.sides + 2);
  std::erase_if(islands, [&](const Faces& island) {
    return std::ranges::none_of(island, [&](QORFace* face) { return busy.count(face) > 0; });
  });
  auto made = std::make_unique<Rounding>(iConfiguration);
  if (islands.size() < 2) return made;
  islands.erase(std::ranges::max_element(islands, {}, SizeOf));  // the part itself
  made->body = TakeOut(iBody, islands, iConfiguration, &made->journal);
  if (!made->body) return made;

  const double largest = std::ranges::max_element(iEdges, {}, &SharpEdge::radius)->radius;
  const auto roundEdgesOf = [&](const auto& isMeant, Rounding& ioForm) {
    std::vector<SharpEdge> edges;
    std::ranges::copy_if(iEdges, std::back_inserter(edges),
                         [&](const SharpEdge& edge) { return isMeant(edge.sides[0]); });
    if (edges.empty()) return true;
    RoundOtherForm(edges, iRound, ioForm);
    if (!ioForm.body) return false;
    ioForm.journal.Tass();
    Review(edges, ioForm);
    return true;
  };
  std::unordered_set<QORFace*> apart;
  for (const Faces& island : islands) apart.insert(island.begin(), island.end());
  if (!roundEdgesOf([&](QORFace* face) { return !apart.count(face); }, *made)) return made;
  for (const Faces& island : islands) {
    const std::unordered_set<QORFace*> own(island.begin(), island.end());
    Rounding solid(iConfiguration);
    solid.body = CloseBeyond(iBody, CellsOf(island), 2 * largest, iConfiguration, &solid.journal);
    QORBody* whole = nullptr;
    if (solid.body && roundEdgesOf([&](QORFace* face) { return own.count(face) > 0; }, solid)) {
      bool isSunk = false;
      for (QOREdge* edge : iBody->GetEdges()) {
        SharpEdge border{edge, 0, 0, true, {}};
        if (IsSharp(iBody, border) && own.count(border.sides[0]) != own.count(border.sides[1]))
          isSunk = border.isConvex;
      }
      solid.journal.Duplicate(&made->journal);
      const QORTopData data(iConfiguration, &made->journal);
      const std::unique_ptr<QORTopOperator> joining(
          QORPGMCreateDynBoolean(factory, data, isSunk ? 3 : 1, made->body, solid.body));
      if (!QORTry([&] { joining->Run(); })) whole = joining->GetResult();
      made->sharp.insert(made->sharp.end(), solid.sharp.begin(), solid.sharp.end());
      made->reduced.insert(made->reduced.end(), solid.reduced.begin(), solid.reduced.end());
      made->stopped.insert(made->stopped.end(), solid.stopped.begin(), solid.stopped.end());
      made->swallowed.insert(made->swallowed.end(), solid.swallowed.begin(), solid.swallowed.end());
    }
    if (solid.body) factory->Remove(solid.body, 1);
    factory->Remove(std::exchange(made->body, whole), 1);
    if (!whole) return made;
  }
  made->isReviewed = true;
  made->journal.Tass();
  if (IsDamaged(iBody, *made, iEdges)) factory->Remove(std::exchange(made->body, nullptr), 1);
  return made;
}

/// A part without some faces, its sharp edges, and those of the part that they stand for.
struct WithoutFaces {
  std::vector<SharpEdge> edges;
  std::unordered_map<QOREdge*, std::vector<QOREdge*>> origins;
  std::vector<SharpEdge> smooth;  // of these, those that were smooth, as of a fillet that gives way to another
};

WithoutFaces FindEdgesWithout(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const AutoFilletOptions& iOptions,
                              const Rounding& iForm, const std::function<bool(QORFace*)>& iIsGone) {
  std::unordered_map<QOREdge*, const SharpEdge*> asked;
  for (const SharpEdge& one : iEdges) asked[one.edge] = &one;
  QORListPtrQORCell border;
  for (QORFace* face : iBody->GetFaces())
    if (iIsGone(face)) face->GetCells(1, border);
  WithoutFaces found;
  for (QOREdge* edge : iForm.body->GetEdges()) {
    SharpEdge one{edge, 0, 0, true, {}};
    if (!IsSharp(iForm.body, one)) continue;
    QORListPtrQORGeometry firsts;
    iForm.journal.FindFirsts(edge, firsts);
    if (edge->IsIn(iBody)) firsts.AppendUnique(edge);
    std::vector<QOREdge*>& origins = found.origins[edge];
    bool isOld = false;
    for (QORGeometry* first : firsts) {
      auto* const origin = dynamic_cast<QOREdge*>(first);
      isOld = isOld || origin;
      if (asked.count(origin)) origins.push_back(origin);
    }
    if (origins.empty() && isOld) continue;  // it is not meant
    one.radius = !origins.empty() ? asked.at(origins[0])->radius
                 : one.isConvex   ? iOptions.convexRadius
                                  : iOptions.concaveRadius;
    one.smallest = GetSmallestRadius(one.radius, QORFilletResolution());
    if (origins.empty() && border.Size()) {  // it is told as the edge of a face that is gone
      const QORMathPoint middle = FindMiddle(one).point;
      SharpEdge nearest = one;
      nearest.edge = (*std::ranges::min_element(border, {}, [&](QORCell* other) {
                       return NearestOn(other->CastToEdge(), middle).DistanceTo(middle);
                     }))->CastToEdge();
      origins.push_back(nearest.edge);
      if (!asked.count(nearest.edge) && !std::ranges::count(found.smooth, nearest.edge, &SharpEdge::edge) &&
          FindSideFaces(iBody, nearest.edge, nearest.sides))
        found.smooth.push_back(nearest);
    }
    found.edges.push_back(one);
  }
  return found;
}

}  // namespace

std::unique_ptr<Rounding> RoundPastKeptFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                                const QORListPtrQORFace& iKeep,
                                                QORSoftwareConfiguration* iConfiguration, const RoundingRun& iRound) {
  const auto isWhole = [&](const Rounding& made) { return KeepsAll(iKeep, made) && FindFailed(iEdges, made).empty(); };
  // What has failed elsewhere would do so in any case.
  const auto hasHelped = [&](const Rounding& made, const std::vector<Faces>& features, const Zones& zones) {
    std::unordered_set<QOREdge*> failed;
    for (const SharpEdge& one : FindFailed(iEdges, made)) failed.insert(one.edge);
    return KeepsAll(iKeep, made) && std::ranges::none_of(features, [&](const Faces& feature) {
             return std::ranges::any_of(feature, [&](QORFace* face) {
               return std::ranges::any_of(zones.FindBlocked(face),
                                          [&](QOREdge* edge) { return failed.count(edge) > 0; });
             });
           });
  };
  const std::vector<Faces> features = FindFeatures(iBody, iEdges);
  const Zones zones(iEdges);
  const std::vector<Faces> inTheWay = Choose(features, [&](QORFace* face) { return zones.Hold(face); });
  std::unique_ptr<Rounding> without;
  if (!inTheWay.empty()) {
    without = RoundApart(iBody, iEdges, inTheWay, iConfiguration, iRound);
    if (!without->body) without = RoundWithout(iBody, iEdges, inTheWay, iConfiguration, iRound);
  }
  if (without && hasHelped(*without, inTheWay, zones)) return without;

  std::unique_ptr<Rounding> plain = iRound(iBody, iEdges);
  Review(iEdges, *plain);
  if (isWhole(*plain) || (!without && iEdges.size() > kFew)) return plain;
  const bool keepsAll = KeepsAll(iKeep, *plain);
  if (!without) {
    const std::vector<SharpEdge> failed = keepsAll ? FindFailed(iEdges, *plain) : iEdges;
    const Zones round(failed);
    const std::vector<Faces> near = Choose(features, [&](QORFace* face) { return round.AreNear(face); });
    if (keepsAll && 2 * round.CountNear(near) < failed.size()) return plain;  // most would fail again, and take long
    without = RoundWithout(iBody, iEdges, near, iConfiguration, iRound);
  }
  const bool keepsMore =
      !keepsAll && KeepsAll(iKeep, *without);  // a fillet less is better than a face that should stay
  RoundingAttempt usual(iBody, iEdges, std::move(plain)), other(iBody, iEdges, std::move(without));
  return (keepsMore || other.IsBetterThan(usual, iEdges) ? other : usual).Take();
}

std::unique_ptr<Rounding> RoundWithoutFaces(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                            const AutoFilletOptions& iOptions, QORSoftwareConfiguration* iConfiguration,
                                            const RoundingRun& iRound, RemovedFaces& oRemoved) {
  oRemoved = {};
  auto made = std::make_unique<Rounding>(iConfiguration);
  AutoFilletOptions halves;  // of closed faces go together
  halves.keepFaces = iOptions.removeFaces;
  const MeantFaces meant(iBody, halves);
  std::vector<Faces> sets = FaceSets(iBody).Divide(true, [&](QORFace* face) { return meant.IsKept(face); });
  QORBody* const form = RemoveKeepFaces(iBody, sets, iConfiguration, &made->journal);
  if (!form) sets.clear();
  std::unordered_set<QORFace*> gone;
  for (const Faces& set : sets) gone.insert(set.begin(), set.end());
  const auto isGone = [&](QORFace* face) { return gone.count(face) > 0; };
  for (QORFace* face : iOptions.removeFaces)
    if (!isGone(face) && face->IsIn(iBody)) oRemoved.staying.AppendUnique(face);
  if (!form) return made;
  made->body = form;
  made->journal.Tass();
  for (QORFace* face : iBody->GetFaces())
    if (!isGone(face) && !Keeps(face, *made)) oRemoved.others.Append(face);
  for (const SharpEdge& one : iEdges)
    if (std::ranges::any_of(one.sides, isGone) || !Keeps(one.edge, *made)) oRemoved.edges.insert(one.edge);

  const WithoutFaces now = FindEdgesWithout(iBody, iEdges, iOptions, *made, isGone);
  if (now.edges.empty()) return made;  // as of a ball without its flat sides: nothing is left to round
  const std::unique_ptr<Rounding> rounded = iRound(form, now.edges);
  for (const Rounding::Failure& one : rounded->sharp)
    for (QOREdge* origin : now.origins.at(one.edge)) made->sharp.push_back({origin, one.reason});
  for (const Rounding::Reduced& one : rounded->reduced)
    for (QOREdge* origin : now.origins.at(one.edge))
      made->reduced.push_back({origin, one.radius, one.isFine, one.isFullRound});
  for (const SharpEdge& one : now.smooth)
    if (std::ranges::count(made->sharp, one.edge, &Rounding::Failure::edge) ||
        std::ranges::count(made->reduced, one.edge, &Rounding::Reduced::edge))
      oRemoved.told.push_back(one);
  made->body = rounded->body;
  rounded->journal.Duplicate(&made->journal);
  made->journal.Tass();
  iBody->GetFactory()->Remove(form, 1);
  return made;
}
