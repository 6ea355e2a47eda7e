#include "Fillet/Strip/FilletStrip.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "Base/OcctGuard.h"
#include "Fillet/Skin/FilletFlat.h"
#include "Fillet/Strip/FilletParts.h"
#include "Fillet/Strip/FilletStripBuilder.h"
#include "Fillet/Strip/FilletStripCheck.h"

namespace fillets {

void StripBuilder::Draw() {
  try {
    DrawEnds();
  } catch (Refusal& refusal) {
    refusal.isOfEnd = StaysInside();
    throw;
  }
  DrawBorders();
  for (size_t i = 0; i < _chain.edges.size(); i++)
    if (!(i == 0 && Enters(false)) && !(i + 1 == _chain.edges.size() && Enters(true))) _surgery.Remove(_chain.edges[i]);
}

void StripBuilder::DrawEnds() {
  const auto forBoth = [&](const auto& draw) {
    for (const bool atEnd : {false, true}) {
      if (_chain.closed || _isMitred[atEnd]) continue;
      try {
        draw(atEnd);
      } catch (Refusal& refusal) {
        refusal.atEnd = atEnd;
        throw;
      }
    }
  };
  forBoth([&](bool atEnd) {
    if (!IsPointed(atEnd) && !IsSetBack(atEnd)) CutEnd(atEnd);
  });
  if (_reachesOver) LookForLowFaces();
  CheckGates();
  forBoth([&](bool atEnd) {
    IsPointed(atEnd) ? DrawTip(atEnd) : IsSetBack(atEnd) ? DrawSetback(atEnd) : DrawCutEnd(atEnd);
  });
}

void StripBuilder::AddStrips(Change& change) const {
  for (size_t i = 0; i < _stretches.size(); i++) {
    const Stretch& stretch = _stretches[i];
    const Handle(Geom_Surface) surface = stretch.cap ? stretch.cap->GetSurface() : stretch.patch->GetSurface();
    const double outward = stretch.cap ? stretch.cap->GetOutward() : stretch.patch->GetOutward();
    change.faces.push_back(Surgery::FaceWithin(surface, outward < 0, _stripUses, int(i)));
    change.strips.push_back({change.faces.back(), _chain.edges, {Face(stretch.faces[0]), Face(stretch.faces[1])}});
  }
  for (const Change::Strip& wall : _walls) change.faces.push_back(wall.face), change.strips.push_back(wall);
}

std::vector<Overrun> StripBuilder::GetOverruns() const {
  std::vector<Overrun> all = _overruns[0];
  all.insert(all.end(), _overruns[1].begin(), _overruns[1].end());
  std::erase_if(all, [](const Overrun& over) { return over.rails[0] < 0; });  // it comes again
  for (const Detour& detour : _detours) {
    Overrun over{{detour.face}, {}, {}, {}, {}, {}};
    for (const Detour::Piece& piece : detour.pieces) over.pieces.push_back({piece.edge, piece.beyond, piece.at});
    for (const double place : detour.places) {
      const auto crossing = std::ranges::find(_crossings, place, &Crossing::place);
      over.points.push_back({place, double(detour.side), crossing->corners[detour.side]});
    }
    all.push_back(over);
  }
  for (const Covered& part : _covered) {
    Overrun over{_skin.FacesOf(part.edge), {}, {{part.edge, -1, part.at}}, {}, {}, {}};
    for (size_t end : {0, 1})
      over.points.push_back({0, 0,
                             part.joints[end] >= 0 ? _crossings[size_t(part.joints[end])].corners[part.sides[end]]
                             : end == 0            ? StartOf(part.edge)
                                                   : EndOf(part.edge)});
    all.push_back(over);
  }
  for (const int ledge : _ledges) all.push_back({{ledge}, {}, {}, {}, {}, {}});
  return all;
}

namespace {

// Strips that are laid together, with all that they cut.
struct Drawing {
  Drawing(const Skin& skin, const std::vector<StripPlan>& plans, double largest, double excess)
      : skin(skin),
        plans(plans),
        excess(excess),
        around(skin, std::max(4., 1.5 * excess) * largest),
        surgery(skin, around),
        builders(plans.size()) {}

  StripBuilder& BuilderOf(size_t i) {
    if (!builders[i])
      builders[i] = std::make_unique<StripBuilder>(skin, around, surgery, plans[i], i, excess * plans[i].radius);
    return *builders[i];
  }

  // Those of some plans. All that fail are found at once.
  void Draw(const std::vector<size_t>& ranks, const std::function<void(size_t)>& noteDrawn) {
    std::optional<Refusal> why;
    StripRefusal::Places guilty;
    const auto blame = [&](size_t rank, const Refusal& refusal) {
      if (!why) why = refusal;
      guilty.push_back({rank});
    };
    for (const size_t i : ranks) {
      try {
        BuilderOf(i).Draw();
        const std::vector<LooseEnd>& more = builders[i]->GetLooseEnds();
        ends.insert(ends.end(), more.begin(), more.end());
        noteDrawn(i);
      } catch (const Refusal& refusal) {
        blame(i, refusal);
      } catch (const Standard_Failure& failure) {
        QORPassOnMishap(failure);
        blame(i, RefusalOf(failure, {plans[i].chain.edges.front()}));
      }
    }
    if (why) throw StripRefusal(*why, guilty);
  }

  const Skin& skin;
  const std::vector<StripPlan>& plans;
  const double excess;
  Surroundings around;
  Surgery surgery;
  std::vector<std::unique_ptr<StripBuilder>> builders;
  std::vector<LooseEnd> ends;
};

}  // namespace

static Change BuildAtOnce(const Skin& iSkin, const std::vector<StripPlan>& iPlans, bool iThoroughly,
                          const std::vector<VertexCluster>& iClusters, KnownSpans* ioSpans, DrawnStrips* ioDrawn) {
  double largest = 0;
  for (const StripPlan& plan : iPlans) largest = std::max(largest, plan.radius);
  double least = 0;
  for (const double excess : {2.5, 10., 40.}) {
    if (excess < least) continue;
    const auto isDrawn = [&](size_t i) {
      return std::ranges::count(ioDrawn->all, DrawnStrips::One{iPlans[i], largest, excess}) > 0;
    };
    const auto noteDrawn = [&](size_t i) {
      if (ioDrawn && !isDrawn(i)) ioDrawn->all.push_back({iPlans[i], largest, excess});
    };
    std::vector<size_t> ranks(iPlans.size()), fresh;
    std::iota(ranks.begin(), ranks.end(), size_t(0));
    if (ioDrawn) std::ranges::copy_if(ranks, std::back_inserter(fresh), std::not_fn(isDrawn));
    try {
      // All others can be drawn: if these cannot, nobody needs them.
      if (!fresh.empty() && fresh.size() < ranks.size()) Drawing(iSkin, iPlans, largest, excess).Draw(fresh, noteDrawn);
      Drawing drawing(iSkin, iPlans, largest, excess);
      for (const auto& [one, other] : FindMitres(iPlans))
        drawing.BuilderOf(one.rank).DrawMitre(one.atEnd, drawing.BuilderOf(other.rank), other.atEnd);
      drawing.Draw(ranks, noteDrawn);
      const std::vector<Change::Strip> patches =
          CloseCorners(iSkin, drawing.around, drawing.surgery, drawing.ends, iClusters, ioSpans);
      std::vector<Overrun> overruns;
      for (const auto& builder : drawing.builders)
        for (const Overrun& one : builder->GetOverruns()) overruns.push_back(one);
      Parting parting(iSkin, overruns);
      parting.Cut(drawing.surgery);
      Change change;
      drawing.surgery.Finish(change);
      parting.Finish(change);
      std::vector<std::vector<TopoDS_Face>> strips;
      for (const auto& builder : drawing.builders) {
        const size_t first = change.strips.size();
        builder->AddStrips(change);
        strips.emplace_back();
        for (size_t i = first; i < change.strips.size(); i++) strips.back().push_back(change.strips[i].face);
      }
      for (const Change::Strip& patch : patches) change.faces.push_back(patch.face), change.strips.push_back(patch);
      DropFlatFaces(iSkin, change, true);
      Verify(iSkin, change, iThoroughly, strips, patches);
      return change;
    } catch (const TooShort& end) {  // a face at the end lies at a flat angle
      least = end.excess;
    }
  }
  throw Refusal("the end of the strip is too long", {iPlans.front().chain.edges.front()});
}

Change BuildStrips(const Skin& iSkin, const std::vector<StripPlan>& iPlans, bool iThoroughly,
                   const std::vector<VertexCluster>& iClusters, KnownSpans* ioSpans, DrawnStrips* ioDrawn) {
  std::exception_ptr asTheyAre;
  StripRefusal::Places guilty;
  try {
    return BuildAtOnce(iSkin, iPlans, iThoroughly, iClusters, ioSpans, ioDrawn);
  } catch (const StripRefusal& refusal) {
    asTheyAre = std::current_exception();
    guilty = refusal.places;
  } catch (const Refusal&) {
    asTheyAre = std::current_exception();
  }
  const Parts parts = PartAtBends(iSkin, iPlans, iClusters);
  if (parts.clusters.size() == iClusters.size()) std::rethrow_exception(asTheyAre);
  // What has no such bend would fail again.
  const auto isWhole = [&](size_t plan) { return std::ranges::count(parts.origins, plan) == 1; };
  if (!guilty.empty() &&
      std::ranges::all_of(guilty, [&](const auto& place) { return std::ranges::all_of(place, isWhole); }))
    std::rethrow_exception(asTheyAre);
  try {
    return BuildAtOnce(iSkin, parts.plans, iThoroughly, parts.clusters, ioSpans, ioDrawn);
  } catch (StripRefusal& refusal) {
    refusal.atEnd.reset();  // of a part
    StripRefusal::Places places;
    for (const std::set<size_t>& place : refusal.places) {
      places.emplace_back();
      for (const size_t part : place) places.back().insert(parts.origins[part]);
    }
    if (dynamic_cast<const CutsThrough*>(&refusal)) throw CutsThrough(refusal, places);
    throw StripRefusal(refusal, places);
  }
}

}  // namespace fillets
