#include "Run/KeptFeatures.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/Simplify.h"
#include "Operators/SkinExtrapolation.h"
#include "Run/RoundingReview.h"
#include "Topology/ShapeUtilities.h"

namespace {

constexpr double kReach = 2.5;      // in radii: how far from its edge a ball can touch something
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

/// Sets of faces without edges to round, within reach of the balls of some edges.
std::vector<Faces> FindFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                const std::vector<SharpEdge>& iFailed) {
  const auto isNear = [&](QORFace* face) {
    const QORMathBox box = BoxOf(face);
    return std::ranges::any_of(iFailed, [&](const SharpEdge& edge) {
      const double reach = kReach * edge.radius;
      return BoxOf(edge.edge).SquareDistanceTo(box) < reach * reach;
    });
  };
  std::unordered_set<QORFace*> busy;
  for (const SharpEdge& one : iEdges) busy.insert(one.sides, one.sides + 2);
  const FaceSets all(iBody);
  std::vector<Faces> features = all.Divide(false, [&](QORFace* face) { return !busy.count(face); });
  std::erase_if(features, [&](const Faces& feature) {
    return feature.size() > kMostFaces || std::ranges::none_of(feature, isNear);
  });
  return features;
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

}  // namespace

std::unique_ptr<Rounding> RoundPastKeptFeatures(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                                const QORListPtrQORFace& iKeep,
                                                QORSoftwareConfiguration* iConfiguration, const RoundingRun& iRound) {
  std::unique_ptr<Rounding> plain = iRound(iBody, iEdges);
  ReviewRounding(iEdges, *plain);
  plain->isReviewed = true;
  const bool keepsAll = KeepsAll(iKeep, *plain);
  if (keepsAll && CountLeft(*plain) == 0) return plain;

  std::vector<Faces> features = FindFeatures(iBody, iEdges, keepsAll ? FindFailed(iEdges, *plain) : iEdges);
  auto without = std::make_unique<Rounding>(iConfiguration);
  without->body = TakeOutWhatGoes(iBody, features, iConfiguration, &without->journal);
  if (!without->body) return plain;
  RoundOtherForm(iEdges, iRound, *without);
  if (!without->body) return plain;
  without->journal.Tass();
  ReviewRounding(iEdges, *without);  // what is put back may cut a fillet in two: it is whole all the same
  without->isReviewed = true;
  const double largest = std::ranges::max_element(iEdges, {}, &SharpEdge::radius)->radius;
  const bool isSound = PutAllBack(iBody, Unite(iBody, features), largest, iConfiguration, *without) &&
                       !IsDamaged(iBody, without->body, iEdges);
  without->journal.Tass();
  // A fillet less is better than a face that should have stayed.
  const bool isBetter =
      isSound && (!plain->body || CountLeft(*without) < CountLeft(*plain) || (!keepsAll && KeepsAll(iKeep, *without)));
  if (isBetter) std::swap(plain, without);
  if (without->body) iBody->GetFactory()->Remove(without->body, 1);
  return plain;
}
