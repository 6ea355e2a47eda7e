#include "Zones/GroupSkin.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "Geometry/Factory.h"
#include "Geometry/FilletContact.h"
#include "Geometry/Surfaces.h"
#include "Operators/Assemble.h"
#include "Operators/Fill.h"
#include "Operators/Fillet.h"
#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoFilletMessages.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

namespace {

constexpr double kMostTurn = 3.2;  // rad, of a strip: planes across its ends must not meet it again
constexpr int kSteps = 8;          // along an edge, to see how it turns

/// A shell that ends a strip, and the side on which the strip stays.
struct Limit {
  QORBody* body;
  int side;
  int ball = -1;
};

/// A place on a chain: a piece, and a share of the way along it.
struct Place {
  size_t piece;
  double share;
};

class Layer {
 public:
  Layer(QORBody* iBody, const FilletGroup& iGroup, QORSoftwareConfiguration* iConfiguration,
        QORVUXJournalList* ioJournal, GroupSkin& oSkin)
      : _skin(oSkin),
        _body(iBody),
        _group(iGroup),
        _factory(iBody->GetFactory()),
        _journal(ioJournal),
        _data(iConfiguration, ioJournal),
        _arcs(iGroup.balls.size()) {}
  ~Layer() {
    for (QORBody* body : _helpers) _factory->Remove(body, 1);
  }

  QORBody* Lay() {
    for (const FilletChain& chain : _group.chains) LayChain(chain);
    for (size_t i = 0; i < _group.balls.size(); i++) FillCorner(i);
    if (_pieces.Size() == 1) return _pieces[1];
    const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(_factory, _data, _pieces));
    join->Run();
    for (QORBody* piece : _pieces) _helpers.push_back(piece);
    QORBody* const skin = join->GetResult();
    if (!skin || skin->GetNbDomains() != 1) Refuse("the fillets do not meet at their ends", AllEdges());
    return skin;
  }

 private:
  // ---------------------------------------------------------------- along an edge

  QORMathPoint PointAt(const FilletChain& iChain, const Place& iPlace, QORMathVector* oAhead = nullptr) const {
    const FilletChain::Piece& piece = iChain.pieces[iPlace.piece];
    QORCrvLimits limits;
    QORCrvParam param;
    QORMathPoint point;
    short alongEdge = 1;
    QORCurve* const curve = piece.edge.edge->GetCurve(&alongEdge);
    piece.edge.edge->GetLimits(limits);
    const bool ahead = (alongEdge > 0) == piece.forward;
    param.SetParam(ahead ? iPlace.share : 1 - iPlace.share, limits.GetLow(), limits.GetHigh());
    curve->EvalPoint(param, point);
    if (oAhead && curve->EvalTangent(param, *oAhead) && !ahead) *oAhead = *oAhead * -1.;
    return point;
  }

  double TurnOf(const FilletChain& iChain, size_t iPiece) const {
    double turn = 0;
    QORMathVector before, now;
    for (int i = 0; i <= kSteps; i++) {
      PointAt(iChain, {iPiece, double(i) / kSteps}, &now);
      if (i > 0) turn += std::acos(std::clamp(before * now, -1., 1.));
      before = now;
    }
    return turn;
  }

  // ---------------------------------------------------------------- what ends a strip

  /// A round plate square to the way, through the ball there.
  Limit Disc(const QORMathPoint& iCentre, const QORMathPoint& iFirst, const QORMathPoint& iSecond,
             const QORMathVector& iInwards, double iRadius, int iBall) {
    QORMathVector across = (iFirst - iCentre) ^ (iSecond - iCentre);
    if (across.Norm() < 1e-3 * iRadius * iRadius) across = iInwards;
    across.Normalize();
    const QORMathVector u = iFirst - iCentre, v = across ^ u;
    QORBody* const disc = QORCreateCircularBody(
        _factory, iCentre, _factory->CreatePlane(iCentre, iCentre + u, iCentre + v), 2 * iRadius, QORTopData());
    _helpers.push_back(disc);
    return {disc, SideOf(disc, iCentre, iInwards), iBall};
  }

  static int SideOf(QORBody* iSkin, const QORMathPoint& iPoint, const QORMathVector& iInwards) {
    QORListPtrQORCell faces;
    iSkin->GetCells(2, faces);
    QORMathVector normal;
    QORSurParam place;
    QORFace* const face = faces[1]->CastToFace();
    face->GetSurface()->GetParamOf(iPoint, place);
    QORTopTools::EvalNormalOnShell(face, normal, &place);
    return normal * iInwards > 0 ? 1 : -1;
  }

  /// The face on which a fillet runs out, as far as it may reach there: often it does so beyond the border.
  Limit PatchOf(QORFace* iFace, QORVertex* iVertex, const QORMathVector& iInwards, double iRadius) {
    QORSurface* const surface = iFace->GetSurface();
    QORSurParam at;
    QORMathPoint point;
    iVertex->GetParamOnFace(iFace, at);
    iVertex->GetMathPoint(point);
    double periodU, periodV;
    surface->GetPeriod(periodU, periodV);
    const double reach = 8 * iRadius;
    const double u = periodU > 0 ? std::min(reach, 0.45 * periodU) : reach;
    const double v = periodV > 0 ? std::min(reach, 0.45 * periodV) : reach;
    const QORSurLimits limits(QORSurParam(at.GetU() - u, at.GetV() - v, surface),
                              QORSurParam(at.GetU() + u, at.GetV() + v, surface), periodU > 0 || periodV > 0 ? 0 : 1);
    QORBody* const patch = QORCreateSkin(_factory, QORTopData(), surface, limits);
    if (!patch) Refuse("the fillet finds no end on the face beyond", {});
    _helpers.push_back(patch);
    return {patch, SideOf(patch, point, iInwards)};
  }

  /// The ball at a place between the ends.
  Limit Across(const FilletChain& iChain, const Place& iPlace, bool iAhead) {
    const SharpEdge& edge = iChain.pieces[iPlace.piece].edge;
    QORMathVector along;
    const QORMathPoint point = PointAt(iChain, iPlace, &along);
    const auto [centre, first, second] = BallAt(edge, point);
    return Disc(centre, first, second, along * (iAhead ? 1. : -1.), edge.radius, -1);
  }

  /// Its centre, and where it touches the faces on both sides.
  std::array<QORMathPoint, 3> BallAt(const SharpEdge& iEdge, const QORMathPoint& iPoint) const {
    QORListPtrQORCell faces;
    for (QORFace* side : iEdge.sides) faces.Append(side);
    QORBody* const pair = QORPersistentUtilities(_factory, nullptr).CreateBodyFromCellPack(faces);
    const QORConstantFilletTool tool(nullptr, iEdge.radius);
    QORRibbonHomotopyVUX section(_factory, QORTopData(), pair, iEdge.edge, iPoint, &tool);
    section.Run();
    if (!section.GetStatus()) Refuse("a ball of this radius finds no place at this edge", {iEdge.edge});
    std::array<QORMathPoint, 3> ball;
    section.GetPoints(ball[1], ball[2]);
    ball[0] = section.GetCentre();
    if (!LiesOn(iEdge.sides[0], ball[1])) std::swap(ball[1], ball[2]);
    _factory->Remove(pair, 1);
    return ball;
  }

  Limit LimitAt(const FilletChain& iChain, bool iAtEnd) {
    const FilletChain::End& end = iChain.ends[iAtEnd];
    const FilletChain::Piece& piece = iAtEnd ? iChain.pieces.back() : iChain.pieces.front();
    QORMathVector inwards;
    PointAt(iChain, {iAtEnd ? iChain.pieces.size() - 1 : 0, iAtEnd ? 1. : 0.}, &inwards);
    if (iAtEnd) inwards = inwards * -1.;
    if (end.face) return PatchOf(end.face, end.vertex, inwards, piece.edge.radius);
    const CornerBall& ball = _group.balls[size_t(end.ball)];
    const QORMathPoint* contacts[2];
    for (const int side : {0, 1}) {
      contacts[side] = ball.FindContact(piece.edge.sides[side]);
      if (!contacts[side]) Refuse("the ball in the corner misses a face beside this edge", {piece.edge.edge});
    }
    return Disc(ball.centre, *contacts[0], *contacts[1], inwards, piece.edge.radius, end.ball);
  }

  // ---------------------------------------------------------------- strips

  void LayChain(const FilletChain& iChain) {
    const size_t count = iChain.pieces.size();
    const std::vector<Place> cuts = FindCuts(iChain);
    if (iChain.closed) {
      for (size_t k = 0; k < cuts.size(); k++) {
        const Place &from = cuts[k], &to = cuts[(k + 1) % cuts.size()];
        LayStrip(iChain, from, to, {Across(iChain, from, true), Across(iChain, to, false)});
      }
      return;
    }
    Place from{0, 0};
    Limit start = LimitAt(iChain, false);
    for (const Place& cut : cuts) {
      LayStrip(iChain, from, cut, {start, Across(iChain, cut, false)});
      from = cut, start = Across(iChain, cut, true);
    }
    LayStrip(iChain, from, {count - 1, 1}, {start, LimitAt(iChain, true)});
  }

  /// Where the chain is parted into strips: at joints if possible, so that it gets no more faces than its walls have.
  std::vector<Place> FindCuts(const FilletChain& iChain) const {
    std::vector<std::pair<Place, double>> stops;  // with the turn of the chain up to there
    double turn = 0;
    for (size_t i = 0; i < iChain.pieces.size(); i++) {
      if (i > 0 || iChain.closed) stops.push_back({{i, 0}, turn});
      turn += TurnOf(iChain, i) / 2;
      stops.push_back({{i, .5}, turn});
      turn += TurnOf(iChain, i) / 2;
    }
    using Stop = std::pair<Place, double>;
    const auto isClean = [&](const Stop& stop) {
      return stop.first.share == 0 && IsCleanJoint(iChain, stop.first.piece);
    };
    const auto isMiddle = [](const Stop& stop) { return stop.first.share > 0; };
    std::vector<Place> cuts;
    auto from = stops.begin();
    if (iChain.closed) {
      const auto start = std::ranges::find_if(stops, isClean);
      std::ranges::rotate(stops, start == stops.end() ? stops.begin() + 1 : start);
      const double before = stops[0].second;
      double reached = 0;
      for (auto& [place, at] : stops) reached = at = at - before < reached ? at - before + turn : at - before;
      cuts.push_back(stops[0].first);
      from = stops.begin() + 1;
    }
    for (double last = 0; turn > last + kMostTurn && from != stops.end(); from++) {
      const auto beyond =
          std::find_if(from, stops.end(), [&](const Stop& stop) { return stop.second > last + kMostTurn; });
      const auto back = std::make_reverse_iterator(beyond), end = std::make_reverse_iterator(from);
      auto found = std::find_if(back, end, isClean);
      if (found == end) found = std::find_if(back, end, isMiddle);
      from = found == end ? std::find_if(from, stops.end(), isMiddle) : found.base() - 1;
      if (from == stops.end()) break;
      cuts.push_back(from->first);
      last = from->second;
    }
    return cuts;
  }

  /// Whether the ball comes onto the next face on both sides at once, so that a strip may end here.
  bool IsCleanJoint(const FilletChain& iChain, size_t iPiece) const {
    const size_t count = iChain.pieces.size();
    const SharpEdge &before = iChain.pieces[(iPiece + count - 1) % count].edge, &edge = iChain.pieces[iPiece].edge;
    const std::array<QORMathPoint, 3> ball = BallAt(edge, PointAt(iChain, {iPiece, 0}));
    for (const size_t side : {size_t(0), size_t(1)})
      if (before.sides[side] != edge.sides[side] &&
          !(Touches(before.sides[side], ball[side + 1]) && Touches(edge.sides[side], ball[side + 1])))
        return false;
    return true;
  }

  bool LiesOn(QORFace* iFace, const QORMathPoint& iPoint) const {  // or on its surface beyond it
    QORSurParam place;
    QORMathPoint foot;
    iFace->GetSurface()->GetParamOf(iPoint, place);
    iFace->GetSurface()->EvalPoint(place, foot);
    return foot.DistanceTo(iPoint) < _factory->GetResolution();
  }

  bool Touches(QORFace* iFace, const QORMathPoint& iPoint) const {
    if (!LiesOn(iFace, iPoint)) return false;
    QORSurface* const surface = iFace->GetSurface();
    QORSurParam place;
    surface->GetParamOf(iPoint, place);
    double periods[2];
    surface->GetPeriod(periods[0], periods[1]);
    const QORTopologicalOperator positions(_factory, QORTopData());
    for (const int u : {0, 1, -1})  // the face may lie a turn further on
      for (const int v : {0, 1, -1})
        if ((periods[0] > 0 || !u) && (periods[1] > 0 || !v) &&
            positions.CalculatePosition(iFace, QORSurParam(place.GetU() + u * periods[0], place.GetV() + v * periods[1],
                                                           surface)) != QORLocationOuter)
          return true;
    return false;
  }

  /// On an edge in the middle of the strip.
  QORMathPoint MiddleOf(const FilletChain& iChain, const Place& iFrom, const Place& iTo) const {
    const size_t count = iChain.pieces.size();
    const double from = double(iFrom.piece) + iFrom.share;
    double to = double(iTo.piece) + iTo.share;
    if (to <= from) to += double(count);
    double middle = (from + to) / 2;
    if (std::abs(middle - std::round(middle)) < .1) middle += .2 * std::min(1., to - from);  // a joint belongs to two
    return PointAt(iChain, {size_t(middle) % count, middle - std::floor(middle)});
  }

  /// Without those beyond joints at which the strip ends: it would go on there by a hair's breadth.
  static SmoothFan WallsOf(const FilletChain& iChain, const Place& iFrom, const Place& iTo, size_t iSide) {
    const size_t count = iChain.pieces.size();
    SmoothFan beside, walls;
    for (const FilletChain::Piece& piece : iChain.pieces) beside.push_back(piece.edge.sides[iSide]);
    size_t steps = (iTo.piece + count - iFrom.piece) % count;
    if (steps == 0 && iTo.share <= iFrom.share) steps = count;  // all the way round
    if (iTo.share > 0) steps++;
    for (size_t i = 0; i < steps; i++) walls.push_back(beside[(iFrom.piece + i) % count]);
    std::ranges::sort(walls);
    walls.erase(std::unique(walls.begin(), walls.end()), walls.end());
    for (QORFace* face : iChain.walls[iSide])
      if (!std::ranges::count(beside, face)) walls.push_back(face);
    return walls;
  }

  void LayStrip(const FilletChain& iChain, const Place& iFrom, const Place& iTo, const std::vector<Limit>& iLimits) {
    QORListPtrQORFace walls[2];
    for (const int side : {0, 1})
      for (QORFace* face : WallsOf(iChain, iFrom, iTo, size_t(side))) walls[side].Append(face);
    QORDynFilletRadius radius(iChain.pieces[0].edge.radius);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynFaceFaceFilletRibbon ribbon(walls[0], walls[1], radii);
    QORDynAdvancedFillet fillet(_factory, _data, _body);
    fillet.Append(&ribbon);
    fillet.SetBestInInSelectionPoint(MiddleOf(iChain, iFrom, iTo));
    for (const Limit& limit : iLimits)
      fillet.AppendLimitingShell(limit.body, limit.body->GetDomain(1)->CastToShell(), limit.side);
    const auto error = QORTry([&] { fillet.Run(); });
    QORBody* const strip = error ? nullptr : fillet.GetResult();
    if (!strip) Refuse(error ? error->GetMessageText().CastToCharPtr() : "no fillet lies here", EdgesOf(iChain));
    _pieces.Append(strip);
    if (strip->GetNbDomains() != 1) Refuse("the fillet falls into pieces", EdgesOf(iChain));
    for (const Limit& limit : iLimits) {
      if (limit.ball < 0) continue;
      QORListPtrQORCell faces;
      QORListPtrQORGeometry ends;
      limit.body->GetCells(2, faces);
      _journal->FindLasts(faces[1], ends);
      for (QORGeometry* end : ends)
        if (auto* const edge = dynamic_cast<QOREdge*>(end); edge && edge->IsIn(strip))
          _arcs[size_t(limit.ball)].push_back(edge);
    }
  }

  // ---------------------------------------------------------------- corners

  /// Where the ball meets a fillet of its own size.
  QOREdge* ArcOnFillet(const CornerBall& iBall) {
    const QORMathVector from = iBall.contacts[1].point - iBall.centre, to = iBall.contacts[2].point - iBall.centre;
    const QORMathVector across = (from ^ to) ^ from;
    QORPlane* const plane = _factory->CreatePlane(iBall.centre, iBall.centre + from, iBall.centre + across);
    QORCurve* const arc = _factory->CreatePArc(plane, plane->CreateParam(0, 0), from.Norm(), 0, from.GetAngleTo(to));
    QORBody* const wire = arc ? _factory->CreateWireBody(arc) : nullptr;
    if (!wire) Refuse("the ball has no room to turn here", {iBall.turn});
    _helpers.push_back(wire);
    QORListPtrQORCell edges;
    wire->GetCells(1, edges);
    return edges[1]->CastToEdge();
  }

  void FillCorner(size_t iBall) {
    const CornerBall& ball = _group.balls[iBall];
    std::vector<QOREdge*> border = _arcs[iBall];
    if (ball.turn) border.push_back(ArcOnFillet(ball));
    if (border.size() != 3) Refuse("the fillets do not meet in this corner", AllEdges());
    const double resolution = _factory->GetResolution();
    for (const bool reversed : {false, true}) {
      QORListPtrQORBody wires, supports;
      for (const size_t i : {size_t(0), size_t(reversed ? 2 : 1), size_t(reversed ? 1 : 2)}) {
        wires.Append(QORTopTools::CreateBodyMonoWireMonoEdge(_factory, border[i]));
        supports.Append(nullptr);
        _helpers.push_back(wires[wires.Size()]);
      }
      const std::unique_ptr<QORTopologicalAutomaticFill> fill(
          QORCreateTopologicalAutomaticFill(_factory, QORTopData(_data.GetSoftwareConfiguration()), wires, supports,
                                            QORTopologicalFill::QORAutomaticFill));
      QORBody* patch = nullptr;
      if (QORTry([&] { fill->Run(), patch = fill->GetResult(); }) || !patch || fill->GetDeviation() > resolution)
        continue;
      QORListPtrQORGeometry origins;
      for (const CornerBall::Contact& contact : ball.contacts) origins.Append(contact.face);
      QORListPtrQORCell faces;
      patch->GetCells(2, faces);
      for (QORCell* face : faces) _journal->ReportCreation(origins, face);
      _pieces.Append(patch);
      return;
    }
    Refuse("no piece of a sphere closes this corner", AllEdges());
  }

  [[noreturn]] void Refuse(const std::string& iReason, const std::vector<QOREdge*>& iAt) const {
    _skin.reason = iReason, _skin.at = iAt;
    QORFail(QORFilletNothingCreated, _factory);
  }

  static std::vector<QOREdge*> EdgesOf(const FilletChain& iChain) {
    std::vector<QOREdge*> edges;
    for (const FilletChain::Piece& piece : iChain.pieces) edges.push_back(piece.edge.edge);
    return edges;
  }
  std::vector<QOREdge*> AllEdges() const {
    std::vector<QOREdge*> all;
    for (const FilletChain& chain : _group.chains)
      for (QOREdge* edge : EdgesOf(chain)) all.push_back(edge);
    return all;
  }

  GroupSkin& _skin;
  QORBody* _body;
  const FilletGroup& _group;
  QORGeoFactory* _factory;
  QORVUXJournalList* _journal;
  QORTopData _data;
  QORListPtrQORBody _pieces;
  std::vector<std::vector<QOREdge*>> _arcs;  // ends of strips, by ball
  std::vector<QORBody*> _helpers;
};

}  // namespace

GroupSkin LayGroup(QORBody* iBody, const FilletGroup& iGroup, QORSoftwareConfiguration* iConfiguration,
                   QORVUXJournalList* ioJournal) {
  GroupSkin skin;
  const auto error = QORTry([&] { skin.body = Layer(iBody, iGroup, iConfiguration, ioJournal, skin).Lay(); });
  if (error && skin.reason.empty()) skin.reason = error->GetMessageText().CastToCharPtr();
  return skin;
}
