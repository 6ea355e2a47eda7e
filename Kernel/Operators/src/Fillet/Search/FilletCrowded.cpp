#include "Fillet/Search/FilletCrowded.h"

#include <BRepBndLib.hxx>
#include <Bnd_Box.hxx>
#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include "Fillet/Skin/FilletLines.h"

namespace fillets {
namespace {

// Targets that hang together.
struct Outline {
  std::vector<int> targets;
  int sign = 0;  // 1 = ridges, -1 = notches, 0 = both
  bool isLost = false;
  std::set<size_t> beside = {};  // outlines whose strips may meet its own on a face
};

using Outlines = std::set<size_t>;

class Crowded {
 public:
  Crowded(const Work& before, const Work& made, const std::function<void(Work&)>& road)
      : _before(before), _made(made), _road(road) {
    for (const std::vector<int>& group : before.OpenGroups()) {
      Outline outline{group};
      outline.isLost = std::ranges::all_of(group, [&](int target) { return made.Targets()[target].radius == 0; });
      const auto countOf = [&](double sign) {
        return std::ranges::count_if(
            group, [&](int target) { return sign * before.SignOf(before.Targets()[target].now) > 0; });
      };
      outline.sign = countOf(-1) == 0 ? 1 : countOf(1) == 0 ? -1 : 0;
      for (const int target : group) _outlineOf.Bind(before.Targets()[target].edge, int(_outlines.size()));
      _outlines.push_back(outline);
    }
  }

  std::optional<Work> LayFirst() {
    if (std::ranges::none_of(_outlines, &Outline::isLost)) return {};
    FindBeside();
    Outlines first;
    for (const bool withOther : {false, true}) first.merge(FindBetterFirst(withOther, first));
    if (first.empty()) return {};
    Work work = _before;
    Lay(work, first);
    work.BeginAnew();
    return work;
  }

 private:
  // One that is lost, with what goes before its neighbours along with it.
  struct Party {
    size_t lost;
    Outlines all;
  };

  // A wall too low for the fillets of both its borders has to get them at once: then the other border comes along.
  std::vector<Party> FindParties(bool withOther, const Outlines& known) const {
    std::vector<Party> parties;
    for (size_t i = 0; i < _outlines.size(); i++) {
      if (!_outlines[i].isLost || _outlines[i].beside.empty() || known.count(i) > 0) continue;
      Party party{i, {i}};
      for (const size_t other : _outlines[i].beside)
        if (withOther && _outlines[other].sign * _outlines[i].sign < 0) party.all.insert(other);
      if (!withOther || party.all.size() > 1) parties.push_back(party);
    }
    return parties;
  }

  Outlines FindBetterFirst(bool withOther, const Outlines& known) const {
    std::vector<Party> parties = FindParties(withOther, known);
    const auto all = [&] {
      Outlines outlines;
      for (const Party& party : parties) outlines.insert(party.all.begin(), party.all.end());
      return outlines;
    };
    Work work = _before;
    if (!parties.empty()) Lay(work, all());
    // Most of them fail by themselves, too. Such edges have changed what lies around.
    const std::vector<Score> alone = ScoresOf(work);
    if (std::erase_if(parties, [&](const Party& party) { return alone[party.lost].sharp > 0; }) > 0)
      if (work = _before; !parties.empty()) Lay(work, all());
    if (parties.empty()) return {};
    const Outlines ahead = all();
    const std::vector<Outlines> places = FindPlaces(parties);
    Outlines others, better;
    for (const Outlines& place : places) std::ranges::set_difference(place, ahead, std::inserter(others, others.end()));
    Lay(work, others);
    // On a tie it goes first, too: of a long outline a piece can stay sharp or get less, a small one is lost as a
    // whole.
    const std::vector<Score> now = ScoresOf(work), before = ScoresOf(_made);
    for (const Outlines& place : places)
      if (const Score is = Sum(now, place), was = Sum(before, place); withOther ? is < was : is <= was)
        std::ranges::set_intersection(place, ahead, std::inserter(better, better.end()));
    return better;
  }

  // Which outline a target is of, -1 = none. A strip may have left two pieces of an edge.
  int OutlineOf(const Target& target) const {
    const int* const outline = _outlineOf.Seek(target.edge);
    return outline ? *outline : -1;
  }

  struct Score {
    size_t sharp = 0, less = 0;  // edges, and such as have less than was asked for
    auto operator<=>(const Score&) const = default;
  };
  std::vector<Score> ScoresOf(const Work& work) const {
    std::vector<Score> scores(_outlines.size());
    for (const Target& target : work.Targets()) {
      const int outline = OutlineOf(target);
      if (outline < 0) continue;
      scores[size_t(outline)].sharp += target.radius == 0;
      scores[size_t(outline)].less += target.radius < target.asked;
    }
    return scores;
  }
  static Score Sum(const std::vector<Score>& scores, const Outlines& outlines) {
    Score sum;
    for (const size_t one : outlines) sum.sharp += scores[one].sharp, sum.less += scores[one].less;
    return sum;
  }

  void Lay(Work& work, const Outlines& outlines) const {
    work.BeginAnew();
    for (Target& target : work.Targets()) {
      const int outline = OutlineOf(target);
      target.held = outline < 0 || outlines.count(size_t(outline)) == 0;
    }
    _road(work);
  }

  void FindBeside() {
    struct Piece {
      size_t outline;
      Bnd_Box box;  // as far as its strip
    };
    const Skin& skin = _before.GetSkin();
    std::map<int, std::vector<Piece>> byFace;
    for (size_t i = 0; i < _outlines.size(); i++)
      for (const int target : _outlines[i].targets) {
        const Target& one = _before.Targets()[target];
        Piece piece{i, {}};
        BRepBndLib::Add(one.now, piece.box);
        piece.box.Enlarge(ReachOf(skin, one.now, one.asked));
        for (const int face : skin.FacesOf(one.now)) byFace[face].push_back(piece);
      }
    for (const auto& [face, pieces] : byFace)
      for (const Piece& one : pieces)
        for (const Piece& other : pieces)
          if (other.outline != one.outline && !other.box.IsOut(one.box))
            _outlines[one.outline].beside.insert(other.outline);
  }

  // These with what lies beside them. Where they have neighbours in common they belong together.
  std::vector<Outlines> FindPlaces(const std::vector<Party>& parties) const {
    std::vector<size_t> root(_outlines.size());
    std::iota(root.begin(), root.end(), size_t(0));
    const auto rootOf = [&](size_t one) {
      while (root[one] != one) one = root[one];
      return one;
    };
    Outlines all;
    const auto join = [&](size_t one, size_t other) { all.insert(other), root[rootOf(other)] = rootOf(one); };
    for (const Party& party : parties)
      for (const size_t one : party.all) {
        join(party.lost, one);
        for (const size_t other : _outlines[one].beside) join(one, other);
      }
    std::map<size_t, Outlines> byRoot;
    for (const size_t one : all) byRoot[rootOf(one)].insert(one);
    std::vector<Outlines> places;
    for (const auto& [first, place] : byRoot) places.push_back(place);
    return places;
  }

  const Work& _before;
  const Work& _made;
  const std::function<void(Work&)>& _road;
  std::vector<Outline> _outlines;
  TopTools_DataMapOfShapeInteger _outlineOf;  // edges as they were given
};

}  // namespace

std::optional<Work> LayCrowdedFirst(const Work& iBefore, const Work& iMade, const std::function<void(Work&)>& iRoad) {
  return Crowded(iBefore, iMade, iRoad).LayFirst();
}

}  // namespace fillets
