#include "Zones/BallStrip.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <utility>

#include "AutoBase/GeoTrackCreator.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Ground/NearestPlaces.h"
#include "Operators/FilletResolution.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoFilletBallStrip, QORAutoBaseRibbon);

using Strip = QORAutoFilletBallStrip;
using Bag = QORAutoBaseGeoTrackBag;

namespace {

constexpr double kOnBorder = 0.01;  // of the width of a strip: what lies nearer to the contacts of its ball is on them

/// A face that a ball of one radius has left. Across the way of the ball, one parameter runs from contact to contact.
class BallFace {
 public:
  explicit BallFace(QORFace* iFace) : _face(iFace), _surface(dynamic_cast<QORFilletSurface*>(iFace->GetSurface())) {
    QORPCurve* curve = nullptr;
    QORSurParam contacts[2];
    if (!_surface || !_surface->HasRadius() || !_surface->IsConstant() ||
        !_surface->GetContact(1, curve, contacts[0], _iso) || !_surface->GetContact(2, curve, contacts[1], _iso)) {
      _surface = nullptr;
      return;
    }
    for (const int i : {0, 1}) _contacts[i] = Across(contacts[i]);
    if (_contacts[0] == _contacts[1]) _surface = nullptr;
  }
  bool IsStrip() const { return _surface != nullptr; }
  const QORFilletSurface& GetSurface() const { return *_surface; }

  /// 1 or 2: the contact on which a point lies; 0: between them.
  int GetContact(const QORMathPoint& iPoint) const {
    const BallSection section = GetSection(iPoint);
    const double near = kOnBorder * section.GetWidth();
    return section.contacts[0].DistanceTo(iPoint) < near ? 1 : section.contacts[1].DistanceTo(iPoint) < near ? 2 : 0;
  }
  /// The contact along which an edge runs, or 0.
  int GetContact(QOREdge* iEdge) const {
    int contact = 0;
    for (const double share : {.2, .5, .8}) {
      const int here = GetContact(PointAt(iEdge, share));
      if (!here || (contact && here != contact)) return 0;
      contact = here;
    }
    return contact;
  }
  /// Whether an edge leads from one contact to the other.
  bool IsCrossedBy(QOREdge* iEdge) const {
    QORMathPoint start, end;
    iEdge->GetStartVertex()->GetMathPoint(start), iEdge->GetEndVertex()->GetMathPoint(end);
    const int from = GetContact(start), to = GetContact(end);
    return from && to && from != to;
  }
  BallSection GetSection(const QORMathPoint& iOnContact) const {
    const QORSurParam place = FindPlace(iOnContact);
    const double along = _iso == 1 ? place.GetU() : place.GetV();
    const auto evaluate = [&](double across) {
      QORSurParam at = place;
      _iso == 1 ? at.Set(along, across) : at.Set(across, along);
      QORMathPoint point;
      _surface->EvalPoint(at, point);
      return point;
    };
    return {{evaluate(_contacts[0]), evaluate(_contacts[1])}, evaluate((_contacts[0] + _contacts[1]) / 2)};
  }

 private:
  /// Of a point on the face. Round a bend, the steps from its middle may lead astray.
  QORSurParam FindPlace(const QORMathPoint& iPoint) const {
    QORSurLimits limits;
    _face->GetLimits(limits);
    QORSurParam place, best;
    double least = QORMathInfinite;
    for (const double share : {.5, .2, .8, .35, .65}) {
      _iso == 1 ? place.SetParam(share, .5, limits) : place.SetParam(.5, share, limits);
      place = NearestOn(_face->GetSurface(), iPoint, place);
      QORMathPoint foot;
      _surface->EvalPoint(place, foot);
      const double distance = foot.DistanceTo(iPoint);
      if (distance < least) least = distance, best = place;
      if (least <= QORFilletResolution()) break;
    }
    return best;
  }
  double Across(const QORSurParam& iPlace) const { return _iso == 1 ? iPlace.GetV() : iPlace.GetU(); }

  QORFace* _face;
  const QORFilletSurface* _surface;
  int _iso = 1;
  double _contacts[2] = {};
};

}  // namespace

std::vector<QORListPtrQORFace> Strip::FindRows(const QORListPtrQORFace& iFaces, QORBody* iRounded) {
  std::unordered_map<QORFace*, BallFace> faces;
  for (QORFace* face : iFaces)
    if (const BallFace one(face); one.IsStrip()) faces.emplace(face, one);
  std::unordered_map<QORFace*, bool> known;
  std::vector<QORListPtrQORFace> rows;
  for (QORFace* start : iFaces) {
    if (!faces.count(start) || std::exchange(known[start], true)) continue;
    QORListPtrQORFace row;
    row.Append(start);
    for (int i = 1; i <= row.Size(); i++) {
      QORListPtrQORCell edges;
      row[i]->GetCells(1, edges);
      const BallFace& own = faces.at(row[i]);
      for (QORCell* cell : edges) {
        QOREdge* const edge = cell->CastToEdge();
        QORFace* const beside = row[i]->GetNeighbour(edge, iRounded);
        const auto next = faces.find(beside);
        if (next == faces.end() || known[beside] || !own.IsCrossedBy(edge) || !next->second.IsCrossedBy(edge)) continue;
        const QORFilletSurface &one = own.GetSurface(), &other = next->second.GetSurface();
        if (std::abs(one.GetRadius() - other.GetRadius()) > kOnBorder * one.GetRadius()) continue;
        known[beside] = true;
        row.Append(beside);
      }
    }
    rows.push_back(row);
  }
  return rows;
}

double Strip::GetRadius() const { return static_cast<QORFilletSurface*>(_row[1]->GetSurface())->GetRadius(); }

/// Which contact of each face lies on the first side of the row: the numbers may change from face to face.
static std::unordered_map<QORFace*, int> FindFirstSides(const QORListPtrQORFace& iRow, QORBody* iBody) {
  std::unordered_map<QORFace*, int> first{{iRow[1], 1}};
  for (int i = 1; i <= iRow.Size(); i++) {  // each face of a row comes after one beside it
    QORListPtrQORCell edges;
    iRow[i]->GetCells(1, edges);
    for (QORCell* edge : edges) {
      QORFace* const beside = iRow[i]->GetNeighbour(edge->CastToEdge(), iBody);
      if (!beside || first.count(beside) || !BallFace(iRow[i]).IsCrossedBy(edge->CastToEdge())) continue;
      QORMathPoint corner;
      edge->CastToEdge()->GetStartVertex()->GetMathPoint(corner);
      const bool isFirst = BallFace(iRow[i]).GetContact(corner) == first[iRow[i]];
      const int contact = BallFace(beside).GetContact(corner);
      first[beside] = isFirst ? contact : 3 - contact;
    }
  }
  return first;
}

bool Strip::IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal*) {
  for (const int end : {1, -1})
    if (GetEndInit(end)) return false;  // it ends where the ball has left it
  for (auto& rails : _rails) rails.clear();
  QORListPtrQORCell cells;
  for (QORFace* face : _row) cells.Append(face);
  QORBody* const body = QORAutoBaseUtilities(GetOracle(), iContext).CreateBodyFromCellPack(cells);
  if (!body) return false;
  SetBody(GetOracle()->PersistentCellFactory().CreatePersistentBody(iContext, FreezeQORBody(body)));
  QORAutoBaseGeoTrackCreator creator(GetOracle(), GetBody(), iContext);

  std::unordered_map<QORFace*, int> first = FindFirstSides(_row, body);
  QORListPtrQOREdge known;
  bool hasOthers = false;  // at its ends, and where something else ends on it
  for (QOREdge* start : body->GetEdges()) {
    if (known.Locate(start) || !creator.IsBorderEdge(start)) continue;
    QORListPtrQOREdge loop;
    QORRawCollint orientations;
    creator.GetBorderLoop(QORTopTools::GetShell(body, start), start, loop, orientations);
    known.Append(loop);
    struct Part {
      Rail rail;
      int side;  // 1 or 2; 0: across
    };
    std::vector<Part> parts;
    for (int i = 1; i <= loop.Size(); i++) {
      QORListPtrQORCell faces;
      loop[i]->GetBoundedCells(body, faces);
      QORFace* const face = faces[1]->CastToFace();
      const int contact = BallFace(face).GetContact(loop[i]);
      parts.push_back({{loop[i], orientations[i], face}, !contact ? 0 : contact == first[face] ? 1 : 2});
    }
    for (const int side : {1, 2}) {  // each begins behind the other one
      const auto last =
          std::find_if(parts.rbegin(), parts.rend(), [&](const Part& one) { return one.side == 3 - side; });
      if (last != parts.rend()) std::rotate(parts.begin(), last.base(), parts.end());
      for (const Part& one : parts)
        if (one.side == side) _rails[side - 1].push_back(one.rail);
    }
    hasOthers = hasOthers || std::ranges::any_of(parts, [](const Part& one) { return !one.side; });
  }
  // Where a ball has turned nearly on the spot, in a corner, one border is hardly there.
  constexpr double kTurning = 0.2;
  double lengths[2] = {};
  for (const int side : {0, 1})
    for (const Rail& rail : _rails[side]) lengths[side] += rail.edge->GetLength();
  if (!(std::min(lengths[0], lengths[1]) > kTurning * std::max(lengths[0], lengths[1]))) return false;
  _isRing = creator.GetNbBorderLoops() == 2 && !hasOthers;

  QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
  const QORVar<QORVUXJournalList> unchanged(new QORVUXJournalList(GetOracle()->GetSoftwareConfiguration()));
  QORAutoBaseGeoTrackDeclaration plus(&creator, 1, 2), minus(&creator, 1, 2);
  std::vector<std::unique_ptr<QORAutoBaseGeoTrackKnowledge>> knowledges;
  for (const int side : {0, 1}) {
    QORListPtrQORCell edges;
    for (const Rail& rail : _rails[side]) edges.Append(rail.edge);
    knowledges.push_back(std::make_unique<QORAutoBaseGeoTrackFollowThroughJournalKnowledge>(
        GetOracle(), side ? &minus : &plus, &spy, unchanged, edges, false));
    creator.AddKnowledge(knowledges.back().get());
  }
  creator.AddDeclaration(&plus), creator.AddDeclaration(&minus);
  // What follows the first border, and comes before it. Where both borders meet in a tip, that is the other one, which
  // keeps its edges.
  QORAutoBaseGeoTrackDeclaration end(&creator, 1, 0), start(&creator, 1, 0);
  if (!_isRing) {
    start.LinkTo(&plus), plus.LinkTo(&end);
    for (QORAutoBaseGeoTrackDeclaration* one : {&end, &start}) {
      knowledges.push_back(std::make_unique<QORAutoBaseGeoTrackMonoEdgeKnowledge>(GetOracle(), one));
      creator.AddKnowledge(knowledges.back().get());
      creator.AddDeclaration(one);
    }
  }
  if (!creator.CreateGeoTracks()) return false;
  AddGeoTrack(plus.GetGeoTrack(), Bag::BorderPlus), AddGeoTrack(minus.GetGeoTrack(), Bag::BorderMinus);
  if (_isRing) return true;
  if (end.GetGeoTrack()->GetTrackPieces().Size()) AddGeoTrack(end.GetGeoTrack(), Bag::EndPlus);
  if (start.GetGeoTrack()->GetTrackPieces().Size()) AddGeoTrack(start.GetGeoTrack(), Bag::EndMinus);
  return true;
}

// ------------------------------------------------------------------ along its way

std::vector<Strip::Station> Strip::GetStations() const {
  constexpr double kStep = 1. / 6;  // of the radius
  constexpr int kMost = 300;        // on long strips they are farther apart
  double length = 0;
  for (const Rail& rail : _rails[0]) length += rail.edge->GetLength();
  const double step = std::max(kStep * GetRadius(), length / kMost);
  std::vector<Station> stations;
  for (const Rail& rail : _rails[0]) {
    const BallFace face(rail.face);
    const int count = int(std::ceil(rail.edge->GetLength() / step));
    for (int i = 0; i < count; i++) {
      const double share = (i + .5) / count;
      const QORMathPoint point = PointAt(rail.edge, rail.orientation > 0 ? share : 1 - share);
      Station station{face.GetSection(point), rail.face, 0, false};
      if (!stations.empty())
        station.way = stations.back().way + station.section.middle.DistanceTo(stations.back().section.middle);
      const QORMathPoint* const contacts = station.section.contacts;
      const QORMathPoint& across = contacts[contacts[0].DistanceTo(point) < contacts[1].DistanceTo(point)];
      const double near = kOnBorder * station.section.GetWidth();
      station.isClean = std::ranges::any_of(_rails[1], [&](const Rail& other) {
        return other.face == rail.face && NearestOn(other.edge, across).DistanceTo(across) < near;
      });
      stations.push_back(station);
    }
  }
  // Near a tip, where both borders meet, there is nothing to cut.
  constexpr double kNarrow = 0.25;
  const auto widthOf = [](const Station& station) { return station.section.GetWidth(); };
  const double narrow = kNarrow * widthOf(std::ranges::max(stations, {}, widthOf));
  for (Station& station : stations) station.isClean = station.isClean && widthOf(station) > narrow;
  return stations;
}

double Strip::GetWidth() const {
  double widest = 0;
  for (const Station& station : GetStations()) widest = std::max(widest, station.section.GetWidth());
  return widest;
}

/// Whether one edge ends the strip there, and lies where the ball has lain.
bool Strip::EndsSquare(int iEnd) const {
  const Rail& rail = iEnd > 0 ? _rails[0].back() : _rails[0].front();
  QORListPtrQORCell edges;
  if (const QORAutoBaseGeoTrack* const end = GetGeoTrack(iEnd > 0 ? Bag::EndPlus : Bag::EndMinus))
    end->GetRepresentationInContainer(GetOracle()->GetThreadContext(), GetBody(), edges);
  const BallFace face(rail.face);
  if (edges.Size() != 1 || !edges[1]->Bounds(rail.face) || !face.IsCrossedBy(edges[1]->CastToEdge())) return false;
  const BallSection section = face.GetSection(PointAt(edges[1]->CastToEdge(), .5));
  const double near = kOnBorder * section.GetWidth();
  return std::ranges::all_of(std::vector{.1, .3, .7, .9}, [&](double share) {
    const QORMathPoint place = PointAt(edges[1]->CastToEdge(), share);
    return face.GetSection(place).middle.DistanceTo(section.middle) < near;
  });
}

std::optional<Strip::Stretch> Strip::FindStretch() const {
  // Shorter, a passage would waver: both sections lie a few hundredths of the radius apart.
  constexpr double kShortest = 1. / 3;
  const std::vector<Station> stations = GetStations();
  const auto count = stations.size();
  std::optional<Stretch> best;
  if (_isRing) {
    best.emplace();
    for (const Station& station : stations) best->between.push_back(station.section);
    return best;
  }
  double longest = 0;
  for (size_t from = 0, to; from < count; from = to + 1) {
    for (to = from; to < count && stations[to].isClean; to++) continue;
    if (to - from < 4) continue;
    const double length = stations[to - 1].way - stations[from].way;
    const double wanted = std::min(GetRadius(), length / 4);
    if (wanted < kShortest * GetRadius() || length <= longest) continue;
    // From each end: the first face in which a passage has room.
    Stretch stretch;
    double ways[2] = {};
    bool found[2] = {};
    for (const int end : {0, 1}) {
      const auto at = [&](size_t i) -> const Station& { return stations[end ? from + i : to - 1 - i]; };
      const bool isSquare = end ? !from && EndsSquare(-1) : to == count && EndsSquare(1);
      for (size_t i = 0; i < to - from && !found[end]; i++)
        for (size_t k = i; k < to - from && at(k).face == at(i).face; k++) {
          if (std::abs(at(k).way - at(i).way) < wanted) continue;
          if (i || !isSquare) stretch.outer[end] = at(i).section;
          stretch.inner[end] = at(k).section, ways[end] = at(k).way, found[end] = true;
          break;
        }
    }
    if (!found[0] || !found[1] || ways[0] - ways[1] < kShortest * GetRadius()) continue;
    for (size_t i = from; i < to; i++)
      if (stations[i].way > ways[1] && stations[i].way < ways[0]) stretch.between.push_back(stations[i].section);
    best = stretch, longest = length;
  }
  return best;
}

std::vector<QORMathPoint> Strip::GetPlaces() const {
  std::vector<QORMathPoint> places;
  for (const Station& station : GetStations()) {
    const QORMathPoint* const contacts = station.section.contacts;
    const QORMathPoint middle = contacts[0] + (contacts[1] - contacts[0]) / 2;
    const QORMathVector rise = station.section.middle - middle;
    const double half = station.section.GetWidth() / 2, down = GetRadius() - rise.Norm();  // to the middle of the ball
    if (rise.Norm() > 0 && down > 0) places.push_back(middle + rise * (half * half / down / rise.Norm()));
  }
  if (places.size() == 1) places.push_back(places[0]);  // of a way, however short
  return places;
}
