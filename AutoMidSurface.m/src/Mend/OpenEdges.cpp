// Where the middle of a part ends though the part goes on.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Ground/WarningUtil.h"
#include "Mend/OpUtil.h"
#include "Meshes/SkinMesh.h"
#include "QORAutoMidSurfaceMessages.h"
#include "Topology/Attributes.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

using Util = QORAutoMidSurfaceOpUtil;

double Util::GetThickness(const QORFace* iFace) {
  const auto* const attribute = static_cast<QORMidSurfaceAttr*>(iFace->GetAttribute(&QORMidSurfaceAttr::_UAID));
  double least, most, mean = 0;
  if (attribute) attribute->GetThicknesses(least, most, mean);
  return mean;
}

namespace {

/// Where a border ends on the middles of other walls. Up to there it runs through their matter: nothing goes on beside.
class Joints {
 public:
  Joints(QORBody* iMiddle, QOREdge* iBorder, QORFace* iBeside) {
    for (QORVertex* vertex : {iBorder->GetStartVertex(), iBorder->GetEndVertex()}) {
      QORListPtrQORFace faces;
      QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, vertex, iMiddle, faces);
      faces.RemoveValue(iBeside);
      const std::optional<End> own = EndOf(iMiddle, vertex, iBeside);
      for (QORFace* face : faces)
        if (std::optional<End> end = EndOf(iMiddle, vertex, face)) {
          // Where the wall leans, it ends farther out at one skin of the plate than in its midst.
          if (own) end->depth += own->depth * std::abs(own->normal * end->normal);
          _ends.push_back(*end);
        }
    }
  }
  bool IsBefore(const QORMathPoint& iPoint) const {
    constexpr double kAcross = 0.5;  // cosine: what runs flatter into a wall may be open beside it
    return std::ranges::any_of(_ends, [&](const End& end) {
      const QORMathVector way = iPoint - end.place;
      const double depth = std::abs(way * end.normal);
      return depth <= end.depth && depth >= kAcross * way.Norm();
    });
  }

 private:
  struct End {
    QORMathPoint place;
    QORMathVector normal;
    double depth;  // half of that wall
  };
  static std::optional<End> EndOf(QORBody* iMiddle, QORVertex* iVertex, QORFace* iFace) {
    QORListPtrQOREdge edges;
    QORGMLumoShapeUtilities::GetEdgesFromFaces(iFace, edges);
    for (QOREdge* edge : edges) {
      if (edge->GetStartVertex() != iVertex && edge->GetEndVertex() != iVertex) continue;
      QORCrvParam from, to;
      QORSurParam place;
      QORPCurve* const curve = edge->GetPCurve(iFace, 0, nullptr, &from, &to);
      if (!curve) continue;
      curve->EvalUV(iVertex == edge->GetStartVertex() ? from : to, place);
      End end;
      iFace->GetSurface()->EvalPoint(place, end.place);
      end.normal = QORkyvOrientationUtil::ComputeNormalVsShell(iFace, iMiddle, place);
      end.depth = Util::GetThickness(iFace) / 2;
      return end;
    }
    return {};
  }
  std::vector<End> _ends;
};

/// Where a bend leaves its plate, both run on side by side from a common corner, in matter that they share for a while.
class Partings {
 public:
  explicit Partings(QORBody* iMiddle) : _middle(iMiddle) {}
  /// Whether the face that parts there lies above or below the place just beyond a border.
  bool AreAt(QOREdge* iBorder, const QORCrvParam& iPlace, QORFace* iBeside, const QORMathPoint& iPoint,
             const QORMathVector& iInwards) {
    constexpr double kBeyond = 0.1;  // of the thickness
    const double thickness = Util::GetThickness(iBeside);
    QORListPtrQORFace parting;
    for (QORVertex* vertex : {iBorder->GetStartVertex(), iBorder->GetEndVertex()}) {
      QORListPtrQORFace faces;
      QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, vertex, _middle, faces);
      parting.AppendUnique(faces);
    }
    parting.RemoveValue(iBeside);
    if (!parting.Size() || thickness <= 0) return false;
    QORMathVector along;
    if (FAILED(iBorder->EvalTangent(iPlace, along))) return false;
    const QORMathVector up = along ^ iInwards;
    if (up.Norm() <= 0) return false;
    if (!_mesh) _mesh.emplace(_middle, thickness / 20);
    return std::ranges::any_of(std::array{1., -1.}, [&](double way) {
      QORSkinMesh::Near hit;
      return _mesh->CastRay(iPoint - iInwards * (kBeyond * thickness), QORMathDirection(up * way), hit) &&
             hit.distance < thickness && parting.Locate(_mesh->GetTriangles()[hit.triangle].face);
    });
  }

 private:
  QORBody* _middle;
  std::optional<QORSkinMesh> _mesh;
};

}  // namespace

long Util::ComputeTrickyEdges(QORkyvAutoMidSurfaceContext* iContext, QORBody* iMiddle, const QORSkinMesh& iSkin,
                              QORListPtrQOREdge& oEdges) {
  oEdges.RemoveAll();
  if (!iContext || !iMiddle) return E_POINTER;
  QORListPtrQOREdge border;
  QORListPtrQORFace faces;
  QORGMLumoShapeUtilities::GetFreeBorderEdges(iMiddle, nullptr, border, &faces);
  return FilterEdgesByPositionInInput(iContext, iMiddle, iSkin, border, faces, oEdges);
}

// A border of the middle is open where the part goes on beyond it: farther than the rim of the wall, which may be
// rounded off, or as if another wall came next. It may be so over a part of its length.
long Util::FilterEdgesByPositionInInput(QORkyvAutoMidSurfaceContext* iContext, QORBody* iMiddle,
                                        const QORSkinMesh& iSkin, const QORListPtrQOREdge& iEdges,
                                        const QORListPtrQORFace& iFaces, QORListPtrQOREdge& ioEdges) {
  Partings partings(iMiddle);
  const auto isOpenAt = [&](double share, QOREdge* edge, QORFace* face) {
    QORCrvLimits limits;
    QORCrvParam place;
    QORMathPoint point;
    QORMathVector inwards;
    edge->GetLimits(limits);
    place.SetParam(share, limits);
    if (FAILED(QORAutoMidSurfaceGeoUtil::ComputeDirectionInFaceAtEdge(iContext, place, edge, face, point, inwards)))
      return false;
    const double thickness = Util::GetThickness(face);
    QORSkinMesh::Near rim;
    // A full rounding takes half of the thickness; across a small hole the part goes on as well, but not at once.
    const bool goesOn =
        iSkin.GetNearest(point, rim, thickness / 4)
            ? std::ranges::all_of(
                  std::array{0.05, 0.2, 0.4, 0.6},
                  [&](double way) { return IsInMatter(iSkin, point - inwards * (way * thickness), thickness); })
            : IsInMatter(iSkin, point, thickness);
    return goesOn && !Joints(iMiddle, edge, face).IsBefore(point) && !partings.AreAt(edge, place, face, point, inwards);
  };
  for (int i = 1; i <= iEdges.Size(); i++) {
    const auto isOpen = [&](double share) { return isOpenAt(share, iEdges[i], iFaces[i]); };
    if (isOpen(0.5) || std::ranges::count_if(std::array{0.1, 0.2, 0.3, 0.4, 0.6, 0.7, 0.8, 0.9}, isOpen) > 1)
      ioEdges.Append(iEdges[i]);
  }
  return S_OK;
}

long Util::CreateWarningBody(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQOREdge& iEdges) {
  if (!iContext) return E_POINTER;
  if (iEdges.Size()) QORAutoMidSurfaceWarningUtil::AddWarningOnBodies(iContext, QORMidSurfaceOpenEdges, iEdges);
  return S_OK;
}
