// A track of no frontier: a smooth curve from one neighbour to the other.
#include <memory>

#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/Utilities.h"
#include "Geometry/CurveInterpolation.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseGhostTrack, QORAutoBaseTrack);

namespace {

// Takes a point and a direction from each neighbour, lays one curve between them and gives it to
// the track as a wire body. A missing end or curve sets the failure before the track is given
// anything.
class QORAutoBaseGhostTrackBasicConstructor : public QORAutoBaseConstructor {
 public:
  explicit QORAutoBaseGhostTrackBasicConstructor(QORAutoBaseGhostTrack* iTrack)
      : QORAutoBaseConstructor(iTrack->GetOracle()), _track(iTrack) {
    SetBuildableObject(iTrack);
  }
  // FindEnd reads the bodies, vertices and end tangents of both neighbours, so they have to be
  // built first.
  void DeclareExpectations() override {
    for (const int side : {-1, 1}) SetExpecting(_track->GetNeighbourTrack(side));
  }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;
  const char* GetClassDesc() override { return "GhostTrack"; }

 private:
  /// Where the curve begins, or ends, and how: square to the neighbour there, towards the other end. It leaves the
  /// neighbour's skin smoothly: what closes the zone is to go on from this, too.
  struct End {
    // The name that the tracks meeting here share. The new wire is shown under it too, which ties
    // its end to the neighbour's.
    QORPersistentVertex* name = nullptr;
    QORMathPoint point;
    QORMathVector alongNeighbour, normal = {0, 0, 0};  // of the skin; none where the neighbour lies on none
  };
  bool FindEnd(int iSide, QORAutoBaseThreadContext* iContext, End& oEnd) const;
  QORBody* CreateWire(const End& iStart, const End& iEnd, QORAutoBaseThreadContext* iContext) const;

  QORAutoBaseGhostTrack* _track;
};

// False when the point has no name, the neighbour is no extract track or has no body, or that body
// does not show the vertex. oEnd may then be half filled.
bool QORAutoBaseGhostTrackBasicConstructor::FindEnd(int iSide, QORAutoBaseThreadContext* iContext, End& oEnd) const {
  oEnd.name = QORVUXCheck(_track->GetGeoVertex(iSide))->GetPersistentVertex();
  int relative = 0;
  QORAutoBaseTrack* const neighbour = _track->GetNeighbourTrack(iSide, &relative);
  const QORAutoBasePolyLineExtractTrack* const along = neighbour->GetAsPolyLineExtractTrack();
  QORPersistentBody* const body = neighbour->GetGeoTrackPersistentBody();
  if (!oEnd.name || !along || !body) return false;
  QORVertex* const vertex = oEnd.name->GetVertexRepresentation(iContext, body);
  if (!vertex) return false;
  // Without a side body the normal stays zero, and the subtraction in CreateWire takes nothing
  // away.
  if (QORPersistentBody* const skin = neighbour->GetGeoTrack()->GetSidePersistentBody(1))
    QORAutoBaseUtilities(GetOracle(), iContext)
        .GetVertexNormalOnBody(vertex, QORVUXCheck(skin->GetBody(iContext)), oEnd.normal);
  // The tangent is asked at the neighbour's own side of this point: with iSide 1 and relative 1
  // that is -1, its start; with relative -1 it is 1, its end.
  return vertex->GetMathPoint(oEnd.point) >= 0 && along->GetEndTangent(-relative * iSide, oEnd.alongNeighbour) == S_OK;
}

QORBody* QORAutoBaseGhostTrackBasicConstructor::CreateWire(const End& iStart, const End& iEnd,
                                                           QORAutoBaseThreadContext* iContext) const {
  const QORMathVector chord = iEnd.point - iStart.point;
  QORMathSetOfPointsND points(3), directions(3);
  for (const End* end : {&iStart, &iEnd}) {
    // The double product is the part of the chord square to the neighbour: along (1, 0, 0) and
    // chord (3, 4, 0) give (0, 4, 0). The neighbour enters twice, so its sense does not matter.
    QORMathVector across = (end->alongNeighbour ^ chord) ^ end->alongNeighbour;
    // Takes out what points off the skin, so that the curve leaves within the tangent plane.
    across = across - end->normal * (across * end->normal);
    // A neighbour along the chord: no direction is square to it and leads to the other end.
    if (across.Norm() <= QORSmoothAngle * chord.Norm()) return nullptr;
    // Start goes in before end, since the first and last vertex of the wire are given their names
    // in that order.
    points.AddPoint(end->point);
    directions.AddPoint(QORMathPoint(0, 0, 0) + across * (1 / across.Norm()));
  }
  const int imposed[2] = {1, 1};
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  const std::unique_ptr<QORQuinticInterpolation> interpolation(QORCreateCrvQuinticInterpolation(
      factory, GetOracle()->GetSoftwareConfiguration(), points, nullptr, &directions, nullptr, imposed));
  interpolation->Run();
  QORCurve* const curve = interpolation->GetResult(factory);
  if (!curve) return nullptr;
  QORCrvLimits limits;
  curve->GetLimits(limits);
  return QORAutoBaseUtilities(GetOracle(), iContext).CreateBodyFromCurve(curve, limits, 1, nullptr);
}

void QORAutoBaseGhostTrackBasicConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                     QORPersistentCellsJournal*) {
  // Geometry that is already there is kept, and the neighbours are not looked at.
  if (_track->GetGeoTrack()) {
    _track->Trace("  *  track #t is RE-BUILT");
    return SetBuilt();
  }
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  End start, end;
  if (!FindEnd(-1, context, start) || !FindEnd(1, context, end)) return SetFailure();
  QORBody* const wire = CreateWire(start, end, context);
  if (!wire) return SetFailure();
  wire->Freeze();

  QORPersistentBody* const body = GetOracle()->PersistentCellFactory().CreatePersistentBody(context, wire);
  auto* const geometry = new QORAutoBaseGeoTrack(GetOracle());
  geometry->AddOwnedBody(body);
  geometry->SetPersistentBody(body);
  QORListPtrQORCell edges, vertices;
  body->GetAllQORCells(context, edges, 1);
  QORListPtrQORAutoBaseTrackPiece pieces;
  for (QORCell* edge : edges) {
    pieces.Append(new QORAutoBaseTrackPiece(GetOracle()));
    // The lists count from 1, so the index Size() is the piece just appended.
    pieces[pieces.Size()]->SetCell(body->AddQORCell(context, edge), 1);
  }
  geometry->SetTrackPieces(pieces);
  QORVertex *first = nullptr, *last = nullptr;
  geometry->GetExtremityVertices(context, body, first, last);
  // Shows the shared names in the new body as well. Swapped, they would tie the curve to the wrong
  // neighbours.
  start.name->SetRepresentationInContainer(context, body, QORVUXCheck(first), 1);
  end.name->SetRepresentationInContainer(context, body, QORVUXCheck(last), 1);
  _track->SetGeoTrack(geometry);
  SetBuilt();
}

}  // namespace

void QORAutoBaseGhostTrack::CreateBasicConstructor() {
  SetConstructor(new QORAutoBaseGhostTrackBasicConstructor(this));
}
void QORAutoBaseGhostTrack::UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                                           QORListPtrQORAutoBaseBuildableObject&) {
  QORAutoBasePolyLineExtractTrack* const before = iPrevious ? iPrevious->GetAsPolyLineExtractTrack() : nullptr;
  QORAutoBasePolyLineExtractTrack* const after = iNext ? iNext->GetAsPolyLineExtractTrack() : nullptr;
  if (!before || !after) return;
  // The result is not used: the call is a check, as a zone other than the track's own raises an
  // internal error.
  GetOrientationInZone(iZone);
  // This track waits for them: they must not wait for it.
  before->SetEndFlag(before->GetOrientation());
  // Going round the zone, the track before is left at its side +orientation and the one after is
  // entered at -orientation: with orientation 1 on both, the flags are 1 and -1.
  after->SetEndFlag(-after->GetOrientation());
}
