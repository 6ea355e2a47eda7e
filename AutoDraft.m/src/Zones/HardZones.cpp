#include "Zones/HardZones.h"

#include <algorithm>
#include <sstream>

#include "Maths/Tolerance.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Zones/HardZoneConstructor.h"

QORVUXImplementMetaClass(QORAutoDraftHardZone, QORAutoBaseHardZone);

using Piece = QORAutoDraftHardZoneSubSubSector;

void QORAutoDraftHardZone::CreateConstructor() { SetConstructor(new QORAutoDraftHardZoneConstructor(this)); }

std::vector<QORAutoDraftLinearZoneInit*> QORAutoDraftHardZone::GetEnds() const {
  std::vector<QORAutoDraftLinearZoneInit*> ends;
  for (const QORAutoBaseHardZoneInit::Pair& pair : QORVUXCheck(GetHardZoneInit())->GetInitPairs())
    for (QORAutoBaseLinearZoneInit* init : {pair.first, pair.second})
      if (std::ranges::find(ends, init) == ends.end()) ends.push_back(QORVUXCheck(init->GetAsDraftLinearZoneInit()));
  return ends;
}

double QORAutoDraftHardZone::ComputeZoneHeight(const QORMathPoint& iFrom) const {
  double depth = QORResolution;
  for (const QORAutoDraftLinearZoneInit* init : GetEnds()) {
    QORAutoBasePolyPoint* points[2];
    init->GetExtremityPolyPoints(points[0], points[1]);
    for (const QORAutoBasePolyPoint* point : points)
      depth = std::max(depth, (iFrom - point->GetMathPoint()) * _slope.up);
  }
  return depth;
}

double QORAutoDraftHardZone::ComputeEndDraftLength(const QORMathPoint& iFrom) const {
  return ComputeZoneHeight(iFrom) / std::cos(_slope.angle);
}

// ------------------------------------------------------------------ what a zone meets

/// Of the edges between two walls the nearest to a place. Null: there is none.
static QOREdge* FindEdgeBetween(QORFace* iOne, QORFace* iOther, const QORMathPoint& iNear) {
  QORListPtrQOREdge own, others;
  QORTopTools::GetAllEdges(iOne, own), QORTopTools::GetAllEdges(iOther, others);
  QOREdge* nearest = nullptr;
  double least = QORMathInfinite;
  for (QOREdge* edge : own)
    for (QORVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()}) {
      QORMathPoint point;
      if (!others.Locate(edge) || end->GetMathPoint(point) < 0) continue;
      if (const double distance = (point - iNear).SquareNorm(); distance < least) least = distance, nearest = edge;
    }
  return nearest;
}

static const char* DescribeEdge(const WallPlace& iOne, const WallPlace& iOther) {
  QOREdge* const edge = FindEdgeBetween(iOne.wall, iOther.wall, iOne.point);
  if (!edge) return " without an edge between them";
  QORTopSharpness sharpness;
  if (edge->GetSharpness(QORTopData(), iOne.wall, iOther.wall, sharpness) || sharpness.kind == 2) return "";
  return sharpness.convexity < 0 ? " at an inner corner" : sharpness.convexity > 0 ? " at an outer corner" : "";
}

/// Null where the surfaces just meet.
static const char* DescribeOrder(const Piece& iPiece, const Piece::End& iEnd) {
  if (iEnd.keepsCone) return "gets a cone";
  switch (iEnd.kind) {
    case Piece::Gap:
      return "goes on to a face that has the angle";
    case Piece::ReflectNeutral:
      return iPiece.IsReflect() ? "leaves a round that runs out" : "goes on as a plane";
    case Piece::ReflectReflect:
      return "leaves its round at another height than the next one";
    default:
      return nullptr;
  }
}

ZoneMeetings::ZoneMeetings(QORAutoBaseZone* iZone)
    : _own(QORVUXCheck(iZone->GetAsLinearZone()->GetAsDraftLinearZone())->GetRibbon()) {
  QORListPtrQORAutoBaseZone corners;
  iZone->GetNeighbourZones(corners, false, false);
  corners.RemoveDuplicates();
  for (QORAutoBaseZone* corner : corners) {
    const QORAutoDraftHardZone* const hard =
        corner->GetAsHardZone() ? corner->GetAsHardZone()->GetAsDraftHardZone() : nullptr;
    if (!hard) continue;
    for (const QORAutoBaseHardZoneInit::Pair& pair : hard->GetHardZoneInit()->GetInitPairs())
      for (const auto& [own, other] : {std::pair{pair.first, pair.second}, {pair.second, pair.first}})
        if (own->GetLinearZone() == iZone)
          _meetings.push_back({other->GetLinearZone()->GetAsDraftLinearZone()->GetRibbon(),
                               own->GetAsDraftLinearZoneInit()->GetPlace(),
                               other->GetAsDraftLinearZoneInit()->GetPlace()});
    for (const QORAutoDraftHardZoneSubSector& sector : hard->GetSubSectors())
      for (const Piece& piece : sector.GetSubSubSectors())
        if (std::ranges::any_of(piece.GetStretches(), [&](const QORAutoDraftPolyLineSupportEdge* stretch) {
              return stretch->isSmooth == piece.IsReflect() && _own.GetBorderFaces().Locate(stretch->wall);
            }))
          _pieces.push_back(&piece);
  }
}

bool ZoneMeetings::MeetsAny(const std::function<bool(const QORAutoDraftRibbon&)>& iIsSo) const {
  return std::ranges::any_of(_meetings, [&](const Meeting& one) { return iIsSo(one.other); });
}

std::string ZoneMeetings::Describe(const QORMathTransformation& iToPart) const {
  std::string text;
  const auto tell = [&](const std::ostringstream& more) {
    if (text.find(more.str()) == std::string::npos) text += more.str();
  };
  for (const Meeting& one : _meetings) {
    if (!one.own || !one.beyond || one.own->wall == one.beyond->wall) continue;
    std::ostringstream meets;
    meets << "; meets wall " << one.beyond->wall->GetPersistentTag();
    if (one.own->IsFromBelow() != one.beyond->IsFromBelow()) meets << ", which leans the other way,";
    const int rounds = (_own.GetAsReflectRibbon() ? 1 : 0) + (one.other.GetAsReflectRibbon() ? 1 : 0);
    meets << DescribeEdge(*one.own, *one.beyond)
          << (rounds == 0   ? ", sharply"
              : rounds == 1 ? ", where a round runs out"
                            : ", round with round");
    tell(meets);
  }
  for (const Piece* piece : _pieces)
    for (const int side : {-1, 1})
      if (const char* const order = DescribeOrder(*piece, piece->GetEnd(side))) {
        const QORMathPoint point = iToPart * piece->GetEnd(side).place->point;
        std::ostringstream made;
        made << "; " << order << " at (" << point.GetX() << ", " << point.GetY() << ", " << point.GetZ() << ")";
        tell(made);
      }
  return text;
}
