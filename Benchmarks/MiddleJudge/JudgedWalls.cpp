#include <BRepBndLib.hxx>
#include <BRepGProp.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>

#include "MiddleJudge.h"

namespace judge {

namespace {

constexpr int kPlaces = 15000, kOnFace = 40;
constexpr double kFacing = 0.8;  // cosine between the normals of two sides that face each other
constexpr double kBall = 0.9;    // of the thickness
constexpr double kLow = 4;       // times its thickness: what is higher, or as long by as high, is no stroke of a letter
constexpr double kStroke = 5e-3;  // of half the skin: one side of a stroke is smaller
constexpr double kBore = 0.4;     // curvature x thickness: two thicknesses aside it is nearly twice as thick
constexpr double kNearly = 0.3;   // the same of half as thick again, or the slope of a side: a wall or none
constexpr double kFlat = 0.1;     // the same of a side that does not bend with it
constexpr double kRim = 0.8;      // the same of a rounded rim: a bar as round is no wider than 2.5 times its thickness
constexpr double kBar = 0.4;      // share of the skin around that is core: 1.5 times as wide as thick
constexpr double kSurely = 0.57;  // the same of what is twice as wide
constexpr double kSquares = 1.5;  // of the thickness, around a place: a strut between two cavities has but one
constexpr double kSlender = 4;    // times its thickness: what is higher stands on end, as a web of a grid

}  // namespace

/// What lies opposite to a place.
struct Walls::Sight {
  double thickness = 0, cosine = 0, share = 0, ball = 0;  // share: area of the middle beside that of the skin
  Place opposite = {};
  bool IsFacing() const { return thickness > 0 && cosine >= kFacing && share >= 0.3; }
  bool isBesideBore = false;
  bool isNearBore = false;  // nearly so
  bool isAtRim = false;     // there the matter ends, on one side before the other
  bool IsCore() const { return IsFacing() && ball >= kBall * thickness && !isBesideBore; }
};

Walls::Sight Walls::Look(const Place& iPlace) const {
  Sight sight;
  Mesh::Hit hit;
  const double length = _mesh->Cast(iPlace.at, iPlace.inward, 4 * _sag, &hit);
  if (length < 0) return sight;
  sight.thickness = length, sight.cosine = hit.normal.Dot(iPlace.inward);
  sight.opposite = PlaceOn(*_mesh, hit.face, hit.uv, hit.normal.Reversed(), 0);
  sight.opposite.at = iPlace.at + iPlace.inward * length, sight.opposite.inward = hit.normal.Reversed();
  // The sides of a wall bend together. Beside a bore the matter gets thicker to both sides of a line.
  // The neck of a handle is hollow as well, but goes round the matter.
  const auto isBore = [&](double least) {
    const auto is = [&](const Place& one, const Place& other) {
      return one.bends[0] * length < -least && std::max(one.bends[1], other.bends[1]) * length < kFlat;
    };
    return is(iPlace, sight.opposite) || is(sight.opposite, iPlace);
  };
  sight.isBesideBore = isBore(kBore), sight.isNearBore = isBore(kNearly);
  const auto isRim = [&](const Place& one, const Place& other) {
    return one.bends[1] * length > kRim && std::max(std::abs(other.bends[0]), other.bends[1]) * length < kFlat;
  };
  sight.isAtRim = isRim(iPlace, sight.opposite) || isRim(sight.opposite, iPlace);
  sight.opposite.face = hit.face;
  sight.share = (1 - iPlace.bends[0] * length / 2) * (1 - iPlace.bends[1] * length / 2);
  if (!sight.IsFacing()) return sight;
  double radius = length / 2;  // the ball shrinks until nothing reaches into it
  for (int i = 0; i < 20; i++) {
    gp_XYZ near;
    if (_mesh->Nearest(iPlace.at + iPlace.inward * radius, &near, radius - 2 * _sag) < 0) break;
    const gp_XYZ way = near - iPlace.at;
    const double height = way.Dot(iPlace.inward);
    if (height < 1e-9) break;
    const double next = way.SquareModulus() / (2 * height);
    if (next > radius * 0.999) break;
    radius = next;
    if (2 * radius < 0.85 * length) break;
  }
  sight.ball = 2 * radius;
  return sight;
}

/// Places near to a place, by cells of a grid; for wider rounds there are coarser grids with fewer places.
class Walls::Around {
 public:
  Around(const std::vector<Place>& iPlaces, double iSpacing) : _places(iPlaces) {
    std::vector<int> mixed(iPlaces.size());
    std::iota(mixed.begin(), mixed.end(), 0);
    unsigned seed = 1;
    for (size_t i = mixed.size(); i > 1; i--)
      std::swap(mixed[i - 1], mixed[(seed = seed * 1664525u + 1013904223u) % i]);
    double cell = 2.5 * iSpacing;
    for (size_t count = mixed.size(); count > 50 || _grids.empty(); count /= 4, cell *= 2) {
      Grid& grid = _grids.emplace_back(Grid{cell, double(mixed.size()) / double(count), {}});
      for (size_t i = 0; i < count; i++) grid.cells[CellOf(iPlaces[mixed[i]].at, cell)].push_back(mixed[i]);
    }
  }

  /// Gives for how many places each of them stands.
  template <class Job>
  double ForEach(const gp_XYZ& iAt, double iRadius, const Job& iJob) const {
    size_t level = 0;
    while (level + 1 < _grids.size() && iRadius > 6 * _grids[level].cell) level++;
    const Grid& grid = _grids[level];
    const gp_XYZ reach(iRadius, iRadius, iRadius);
    const Cell low = CellOf(iAt - reach, grid.cell), high = CellOf(iAt + reach, grid.cell);
    Cell cell;
    for (cell[0] = low[0]; cell[0] <= high[0]; cell[0]++)
      for (cell[1] = low[1]; cell[1] <= high[1]; cell[1]++)
        for (cell[2] = low[2]; cell[2] <= high[2]; cell[2]++)
          if (const auto found = grid.cells.find(cell); found != grid.cells.end())
            for (const int i : found->second)
              if ((_places[i].at - iAt).SquareModulus() <= iRadius * iRadius) iJob(i);
    return grid.weight;
  }

 private:
  using Cell = std::array<int, 3>;
  struct Grid {
    double cell, weight;  // for how many places each of them stands
    std::map<Cell, std::vector<int>> cells;
  };
  static Cell CellOf(const gp_XYZ& iAt, double iSize) {
    return {int(std::floor(iAt.X() / iSize)), int(std::floor(iAt.Y() / iSize)), int(std::floor(iAt.Z() / iSize))};
  }
  const std::vector<Place>& _places;
  std::vector<Grid> _grids;
};

/// Tells of places whether they lie on a wall, by the skin around them.
class Walls::Survey {
 public:
  Survey(const std::vector<Place>& iPlaces, const std::vector<Sight>& iSights, double iSpacing)
      : _places(iPlaces), _sights(iSights), _spacing(iSpacing), _around(iPlaces, iSpacing) {
    for (size_t i = 0; i < _places.size(); i++)
      if (_sights[i].IsFacing())
        CoresOf(i)[1] += _places[i].area, CoresOf(i)[0] += _sights[i].IsCore() * _places[i].area;
    Measure();
    for (size_t i = 0; i < _places.size(); i++) _kinds.push_back(KindOf(i));
  }

  enum Kind { No, Bar, Wall };
  Kind Ask(size_t i) const { return _kinds[i] == Wall && IsSpot(i) ? Bar : _kinds[i]; }

  /// The skin around a place, what of it is as thick, and what of that is core.
  struct Round {
    double core = 0, whole = 0, matter = 0, alike = 0;  // matter: of the core
    double squares = 0;                                 // of the thickness, that are alike
  };
  Round LookAround(const Place& iPlace, double iThickness) const {
    Round round;
    const double weight = _around.ForEach(iPlace.at, std::max(1.5 * iThickness, 2 * _spacing), [&](int k) {
      if (_places[k].inward.Dot(iPlace.inward) < 0.7) return;
      round.whole += _places[k].area;
      if (!_sights[k].IsFacing() || !AreAlike(_sights[k].thickness, iThickness)) return;
      round.alike += _places[k].area;
      // Not those of the next cavity.
      if (std::abs((_places[k].at - iPlace.at).Dot(iPlace.inward)) < iThickness) round.squares += _places[k].area;
      if (_sights[k].IsCore()) round.core += _places[k].area, round.matter += _places[k].area * _sights[k].thickness;
    });
    round.squares *= weight / (iThickness * iThickness);
    return round;
  }

 private:
  static bool AreAlike(double iOne, double iOther) { return iOne < 1.5 * iOther && iOther < 1.5 * iOne; }

  /// Of the skin that faces each other between two faces, the core and the whole.
  std::array<double, 2>& CoresOf(size_t i) { return _cores[std::minmax(_places[i].face, _sights[i].opposite.face)]; }
  /// All that lies between a narrow slot, or a bore, and a side of a block is core, seen from there. That side tells
  /// how wide it is.
  void Measure() {
    _shares.assign(_places.size(), 0), _widths = _squares = _shares;
    for (size_t i = 0; i < _places.size(); i++) {
      const Sight& own = _sights[i];
      if (!own.IsFacing()) continue;
      const Round here = LookAround(_places[i], own.thickness);
      _shares[i] = here.whole > 0 ? here.core / here.whole : own.IsCore();
      if (_shares[i] < kBar) continue;
      // Of a bar nearly as wide some rounds have half of their skin in the core by luck: what all of it tells weighs
      // more.
      if (CoresOf(i)[0] < kSurely * CoresOf(i)[1] && _shares[i] < kSurely) _shares[i] = std::min(_shares[i], 0.49);
      const Round there = LookAround(own.opposite, own.thickness);
      _widths[i] = there.whole > 0 ? there.alike / there.whole : 1, _squares[i] = here.squares;
    }
  }
  /// Twice as wide as thick somewhere near, as a bar has to be.
  bool IsWide(size_t iPlace, double iShare) const {
    const double thickness = _sights[iPlace].thickness;
    double widest = 0, most = 0;
    _around.ForEach(_places[iPlace].at, std::max(1.5 * thickness, 2 * _spacing), [&](int k) {
      if (k == int(iPlace) || (_shares[k] >= iShare && _places[k].inward.Dot(_places[iPlace].inward) > 0.7 &&
                               AreAlike(_sights[k].thickness, thickness)))
        widest = std::max(widest, _widths[k]), most = std::max(most, _squares[k]);
    });
    return std::max(widest, _widths[iPlace]) >= 0.7 && std::max(most, _squares[iPlace]) >= kSquares;
  }
  Kind KindOf(size_t i) const {
    if (_widths[i] < 0.5 || _sights[i].isAtRim) return No;
    if (_shares[i] >= 0.5 && IsWide(i, 0.5)) return _sights[i].isNearBore ? Bar : Wall;
    return IsWide(i, kBar) ? Bar : No;
  }
  /// Less than a square as wide as thick, in the midst of a block.
  bool IsSpot(size_t iPlace) const {
    const double own = _sights[iPlace].thickness;
    double wall = 0;
    const double weight = _around.ForEach(_places[iPlace].at, std::max(2.5 * own, 2 * _spacing), [&](int k) {
      if (_kinds[k] == Wall && _places[k].inward.Dot(_places[iPlace].inward) > 0.7 &&
          AreAlike(_sights[k].thickness, own))
        wall += _places[k].area;
    });
    return weight * wall < own * own;
  }

  const std::vector<Place>& _places;
  const std::vector<Sight>& _sights;
  const double _spacing;
  const Around _around;
  std::map<std::pair<int, int>, std::array<double, 2>> _cores;  // by faces
  std::vector<double> _shares;                                  // of the skin around that is core
  std::vector<double> _widths;   // share of the skin around the other end that lies on as much matter
  std::vector<double> _squares;  // of the thickness, around
  std::vector<Kind> _kinds;
};

Walls::Walls(const TopoDS_Shape& iSolid) {
  Bnd_Box box;
  BRepBndLib::Add(iSolid, box);
  GProp_GProps volume, area;
  BRepGProp::VolumeProperties(iSolid, volume);
  BRepGProp::SurfaceProperties(iSolid, area);
  const TopoDS_Shape solid = volume.Mass() < 0 ? iSolid.Reversed() : iSolid;  // some are stored inside out
  const double thickness = 2 * std::abs(volume.Mass()) / area.Mass();         // of sheets; of bars half of it
  _sag = std::min(1e-4 * std::sqrt(box.SquareExtent()), 0.01 * thickness);
  _mesh = std::make_unique<Mesh>(solid, _sag);
  const std::vector<Place> places = Spread(*_mesh, kPlaces, kOnFace, &_spacing, CellsOfDoubt());
  std::vector<Sight> sights;
  for (const Place& place : places) sights.push_back(Look(place));
  const Survey survey(places, sights, _spacing);
  for (size_t i = 0; i < places.size(); i++) {
    const Sight& own = sights[i];
    const Survey::Kind kind = survey.Ask(i);
    if (kind == Survey::No) continue;
    const Survey::Round here = survey.LookAround(places[i], own.thickness);
    // A bump, such as a ball below a plate, is no wall: its middle would have to leave that of the plate.
    if (std::abs(own.thickness * here.core - here.matter) > 0.1 * here.matter &&
        (!own.IsCore() || !Look(own.opposite).IsCore()))
      continue;
    if (kind == Survey::Wall) _explained += places[i].area * own.thickness / 2 * own.share / std::abs(volume.Mass());
    _walls.push_back({places[i], own.opposite.face, own.thickness,
                      places[i].at + places[i].inward * (own.thickness * own.cosine / (1 + own.cosine)),
                      kind == Survey::Bar, own.cosine});
  }
  std::map<int, double> areas;  // of the walls, by face
  for (const Wall& wall : _walls) areas[wall.place.face] += wall.place.area;
  std::erase_if(_walls, [&](const Wall& wall) {
    const double most = std::min(kStroke * area.Mass() / 2, std::pow(kLow * wall.thickness, 2));
    return areas[wall.place.face] < most && IsRelief(wall);
  });
  LeaveSlantedRims();
  const Plates plates = FindPlates(places, sights);
  LeadIntoCorners(plates);
  LayIntoPlates(plates);
  LeaveWedges();
  LeaveSpots(area.Mass());
  FindLumps(places, sights, 1.5 * _spacing);
}

/// In a bar about half the skin is core. So many places have to lie in the rounds there that luck makes no wall of it.
std::vector<double> Walls::CellsOfDoubt() const {
  constexpr int kFew = 4000, kMostOnFace = 1000;
  constexpr double kDoubt[] = {0.3, 0.7}, kCell = 0.2;  // share that is core; thicknesses
  struct Face {
    double area = 0, core = 0, facing = 0, thickness = 0;
  };
  std::vector<Face> faces(_mesh->faces.Extent());
  for (const Place& place : Spread(*_mesh, kFew, kOnFace)) {
    const Sight sight = Look(place);
    Face& face = faces[place.face];
    face.area += place.area;
    if (!sight.IsFacing()) continue;
    face.facing += place.area, face.thickness += place.area * sight.thickness;
    if (sight.IsCore()) face.core += place.area;
  }
  std::vector<double> cells;
  for (const Face& face : faces) {
    const bool isDoubtful = face.core > kDoubt[0] * face.facing && face.core < kDoubt[1] * face.facing;
    const double side = isDoubtful ? kCell * face.thickness / face.facing : 0;
    cells.push_back(isDoubtful ? std::max(side * side, face.area / kMostOnFace) : face.area);
  }
  return cells;
}

/// Where all walls together are less than a square as wide as thick, or than the strokes of letters beside the skin,
/// the solid is a block with a detail or two.
void Walls::LeaveSpots(double iSkin) {
  double area = 0, squares = 0;
  for (const Wall& wall : _walls)
    if (!wall.isBar) area += wall.place.area, squares += wall.place.area / 2 / (wall.thickness * wall.thickness);
  if (squares >= 1 && area >= kStroke * iSkin) return;
  for (Wall& wall : _walls) wall.isBar = true;
  _explained = 0;
}

/// Whether the matter gets thinner from a place on, until both sides of it meet in an edge.
bool Walls::EndsInEdge(const Wall& iWall) const {
  constexpr double kSlant = 0.966;  // cosine: within four thicknesses nothing is left
  const Sight sight = Look(iWall.place);
  if (!sight.IsFacing() || sight.cosine > kSlant) return false;
  const gp_XYZ &down = iWall.place.inward, up = sight.opposite.inward;
  const gp_XYZ way = (down * up.Dot(down) - up).Normalized();
  const double length = sight.thickness * sight.cosine / std::sqrt(1 - sight.cosine * sight.cosine);
  const auto isInMatter = [&](double share) {
    const gp_XYZ any = gp_XYZ(0.1234, 0.7345, 0.6673).Normalized();
    const gp_XYZ at = iWall.place.at + way * (share * length) + down * (0.05 * sight.thickness);
    Mesh::Hit hit;
    return _mesh->Cast(at, any, 0, &hit) > 0 && hit.normal.Dot(any) > 0;
  };
  return isInMatter(0.9) && !isInMatter(1.1);
}

/// The rim of a plate may be cut at a slant. It faces one side of the plate, but the middle goes on straight. Where
/// both faces are sides of plates, these meet there.
void Walls::LeaveSlantedRims() {
  std::map<int, double> areas, slanted;  // by face, of its walls, and of those that end in an edge
  std::vector<char> endsInEdge;
  for (const Wall& wall : _walls) {
    endsInEdge.push_back(EndsInEdge(wall));
    for (const int face : {wall.place.face, wall.opposite})
      (endsInEdge.back() ? slanted : areas)[face] += wall.place.area;
  }
  const auto isRim = [&](int face) { return areas[face] < slanted[face]; };
  for (size_t i = 0; i < _walls.size(); i++)
    if (endsInEdge[i] && isRim(_walls[i].place.face) != isRim(_walls[i].opposite)) _walls[i].isBar = true;
}

/// Between sides that lean much to each other the matter gets thicker as quickly as beside a bore: below a hexagonal
/// one, or at a chamfer as wide as its wall is thick. What is more, there is no telling where the midst of it is.
void Walls::LeaveWedges() {
  const double least = 1 / std::sqrt(1 + kNearly * kNearly);  // cosine
  for (Wall& wall : _walls)
    if (!wall.isInCorner && wall.cosine < least) wall.isBar = true;
}

/// Two flat sides that face each other at one distance.
struct Walls::Plate {
  gp_XYZ normal;
  double thickness, level;      // of its middle, along the normal
  std::vector<gp_XYZ> cores{};  // on its middle
  double DistanceTo(const gp_XYZ& iPlace) const {
    double least = 1e300;
    for (const gp_XYZ& core : cores) least = std::min(least, (core - iPlace).SquareModulus());
    return std::sqrt(least);
  }
};

Walls::Plates Walls::FindPlates(const std::vector<Place>& iPlaces, const std::vector<Sight>& iSights) const {
  Plates plates;
  for (const Wall& wall : _walls) {
    const gp_XYZ& normal = wall.place.inward;
    if (_mesh->surfaces[wall.place.face].GetType() == GeomAbs_Plane &&
        _mesh->surfaces[wall.opposite].GetType() == GeomAbs_Plane &&
        std::abs((wall.middle - wall.place.at).Dot(normal) - wall.thickness / 2) < 1e-3 * wall.thickness)
      plates.insert({std::minmax(wall.place.face, wall.opposite), {normal, wall.thickness, wall.middle.Dot(normal)}});
  }
  for (size_t i = 0; i < iPlaces.size(); i++)
    if (const auto plate = plates.find(std::minmax(iPlaces[i].face, iSights[i].opposite.face));
        plate != plates.end() && iSights[i].IsCore())
      plate->second.cores.push_back(iPlaces[i].at + iPlaces[i].inward * (iSights[i].thickness / 2));
  return plates;
}

/// Where two plates meet at a sharp slant, the back of one sees a side of the other through both. That is no third
/// wall: their middles go on there, up to each other.
void Walls::LeadIntoCorners(const Plates& iPlates) {
  constexpr double kSlant = 0.1;  // sine; less is the draft of a wall
  const auto plateAt = [&](int iFace, const gp_XYZ& iPlace, double iReach) {
    const Plate* best = nullptr;
    for (const auto& [faces, plate] : iPlates)
      if (faces.first == iFace || faces.second == iFace)
        if (const double way = plate.DistanceTo(iPlace); way < iReach * plate.thickness)
          best = &plate, iReach = way / plate.thickness;
    return best;
  };
  for (Wall& wall : _walls) {
    const gp_XYZ &down = wall.place.inward, end = wall.place.at + down * wall.thickness;
    if (_mesh->surfaces[wall.place.face].GetType() != GeomAbs_Plane ||
        _mesh->surfaces[wall.opposite].GetType() != GeomAbs_Plane)
      continue;
    const gp_XYZ axis = _mesh->surfaces[wall.opposite].Plane().Axis().Direction().XYZ();
    const gp_XYZ up = axis.Dot(down) < 0 ? axis : axis.Reversed();  // from the other end into the matter
    const double sine = up.CrossMagnitude(down);
    if (sine < kSlant) continue;
    const double reach = 2 / sine + 2;  // thicknesses: from the tip to where the insides part, and on to their cores
    const Plate *own = plateAt(wall.place.face, wall.place.at, reach), *other = plateAt(wall.opposite, end, reach);
    // Deeper than both together there is other matter between them.
    if (!own || !other || wall.thickness > 1.01 * (own->thickness - other->thickness / up.Dot(down))) continue;
    wall.middle = wall.place.at + down * (own->thickness / 2), wall.thickness = own->thickness, wall.isInCorner = true;
    const double beyond = other->thickness / 2 - (wall.middle - end).Dot(up);  // the middle of the other
    if (beyond > 0) wall.middle += (up - down * up.Dot(down)) * (beyond / (sine * sine));
  }
}

/// What is left of a plate between a hole and its rim, or another hole, faces itself across the plate, too.
void Walls::LayIntoPlates(const Plates& iPlates) {
  for (Wall& wall : _walls)
    for (const auto& [faces, plate] : iPlates) {
      const double height = wall.middle.Dot(plate.normal) - plate.level;
      if (std::abs(plate.normal.Dot(wall.place.inward)) > 0.2 || std::abs(height) > plate.thickness / 2 ||
          wall.thickness > plate.thickness || wall.thickness < plate.thickness / kSlender)
        continue;
      Mesh::Hit up, down;
      if (_mesh->Cast(wall.middle, plate.normal, 0, &up) < 0 ||
          _mesh->Cast(wall.middle, plate.normal.Reversed(), 0, &down) < 0 ||
          std::pair<int, int>(std::minmax(up.face, down.face)) != faces)
        continue;
      const gp_XYZ inPlate = wall.middle - plate.normal * height;
      if (plate.DistanceTo(inPlate) >= 2 * plate.thickness) continue;  // it goes on beside the hole
      wall.inPlate = inPlate, wall.plate = plate.thickness;
      break;
    }
}

/// Midway between what faces each other there, a few places for each face. Where two walls meet, or one gets thicker,
/// the matter is no wall either, but not deeper than in the thicker of them: their middles have to meet there.
void Walls::FindLumps(const std::vector<Place>& iPlaces, const std::vector<Sight>& iSights, double iSpacing) {
  constexpr int kLumps = 600;
  const auto isDeep = [&](const gp_XYZ& place) {
    const double depth = _mesh->Nearest(place);
    return std::none_of(_walls.begin(), _walls.end(), [&](const Wall& wall) {
      return !wall.isBar && depth < 0.55 * wall.thickness && (place - wall.middle).Modulus() < 1.5 * wall.thickness;
    });
  };
  std::vector<int> left(_mesh->faces.Extent(), std::max(1, kLumps / std::max(1, _mesh->faces.Extent())));
  for (size_t i = 0; i < iPlaces.size(); i += 7) {  // not all in a row
    const gp_XYZ middle = iPlaces[i].at + iPlaces[i].inward * (iSights[i].thickness / 2);
    if (iSights[i].thickness <= 0 || left[iPlaces[i].face] <= 0 || IsInWall(middle, iSpacing)) continue;
    if (!isDeep(middle)) continue;
    left[iPlaces[i].face]--, _lumps.push_back(middle);
  }
}

bool Walls::IsInWall(const gp_XYZ& iPlace, double iSpacing) const {
  return std::any_of(_walls.begin(), _walls.end(), [&](const Wall& wall) {
    const gp_XYZ way = iPlace - wall.middle;
    const double height = way.Dot(wall.place.inward), reach = std::max(wall.thickness / 2, iSpacing);
    return !wall.isBar && std::abs(height) < wall.thickness / 2 &&
           way.SquareModulus() - height * height < reach * reach;
  });
}

double Walls::Wall::OffFrom(const Mesh& iMiddle, double iSag) const {
  const double own = std::max(0., iMiddle.Nearest(middle) - iSag) / thickness;
  return plate > 0 ? std::min(own, std::max(0., iMiddle.Nearest(inPlate) - iSag) / plate) : own;
}

/// Strokes of letters, on a wall or left between grooves in it: lower than that is thick, and no higher than a few
/// times their own width.
bool Walls::IsRelief(const Wall& iWall) const {
  const gp_XYZ &inward = iWall.place.inward, before = iWall.place.at - inward * (0.1 * iWall.thickness);
  const gp_XYZ along = inward.Crossed(std::abs(inward.X()) < 0.7 ? gp_XYZ(1, 0, 0) : gp_XYZ(0, 1, 0)).Normalized();
  const gp_XYZ across = inward.Crossed(along);
  for (int i = 0; i < 16; i++) {
    const gp_XYZ down = along * std::cos(i * M_PI / 8) + across * std::sin(i * M_PI / 8);
    Mesh::Hit hit;
    const double foot = _mesh->Cast(before, down, 0, &hit);
    if (foot < 0 || hit.normal.Dot(down) > -0.9) continue;
    const double below = _mesh->Cast(before + down * foot, down, 2 * _sag);
    const double above = _mesh->Cast(iWall.middle, down.Reversed(), 0);
    if (above > 0 && foot + above < std::min(below, kLow * iWall.thickness)) return true;
  }
  return false;
}

bool Walls::IsBesideMiddle(const gp_XYZ& iPlace) const {
  return std::any_of(_walls.begin(), _walls.end(), [&](const Wall& wall) {
    const double reach = wall.thickness + 1.5 * _spacing;
    return (iPlace - wall.middle).SquareModulus() < reach * reach ||
           (wall.plate > 0 && (iPlace - wall.inPlate).SquareModulus() < reach * reach);
  });
}

bool Walls::IsInCorner(const gp_XYZ& iPlace) const {
  return std::any_of(_walls.begin(), _walls.end(), [&](const Wall& wall) {
    const double reach = wall.thickness / 2 + _spacing;
    return wall.isInCorner && (iPlace - wall.middle).SquareModulus() < reach * reach;
  });
}

bool Walls::AreSpots() const {
  return std::ranges::all_of(_walls, [](const Wall& wall) { return wall.isBar; });
}

double Walls::GetThickness(double iShare) const {
  std::vector<std::pair<double, double>> thicknesses;
  double all = 0;
  const bool areSpots = AreSpots();
  for (const Wall& wall : _walls)
    if (!wall.isBar || areSpots) thicknesses.push_back({wall.thickness, wall.place.area}), all += wall.place.area;
  std::sort(thicknesses.begin(), thicknesses.end());
  for (const auto& [thickness, area] : thicknesses)
    if ((iShare -= area / all) <= 0) return thickness;
  return 0;
}

}  // namespace judge
