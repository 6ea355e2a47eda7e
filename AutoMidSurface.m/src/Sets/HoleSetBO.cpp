/*
 * Searches the joined middle of the run for what is still open round the corners of a hole set,
 * and works out the point to which the walls there would go on. The search reads the run's result
 * body, so the set first declares the junction sets it waits for. Chains of free border edges that
 * run over enough known walls become holes, and the edges ending at their corners are drawn out to
 * a common centre, which must lie in the matter of the input body. Holes that pass are kept in the
 * set with a count of their connections, from which its element tells the success rate.
 */
#include "Sets/HoleSetBO.h"

#include <algorithm>
#include <map>
#include <set>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Ground/Run.h"
#include "Mend/OpUtil.h"
#include "Meshes/SkinMesh.h"
#include "Operators/Walls.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORAutoMidSurfaceHoleSetBO, QORAutoMidSurfaceMZDependantBO);
QORVUXImplementMetaClass(QORAutoMidSurfaceHoleSetBOAlgoElt, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceHoleSetBOConstructor, QORAutoBaseConstructor);

using Constructor = QORAutoMidSurfaceHoleSetBOConstructor;
using Resolution = QORAutoMidSurfaceHoleResolution;
using SetBO = QORAutoMidSurfaceHoleSetBO;
using Wall = QORAutoMidSurfaceArc;

// ------------------------------------------------------------------ the set

SetBO::QORAutoMidSurfaceHoleSetBO(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                  QORAutoMidSurfaceHoleSet* iSet)
    : QORAutoMidSurfaceMZDependantBO(iOracle, iContext),
      _holeSet(QORVUXCheck(iSet)),
      _algoElt(new QORAutoMidSurfaceHoleSetBOAlgoElt(iContext, this)) {}

void SetBO::CreateConstructor() { SetConstructor(new Constructor(this)); }
int SetBO::GetNumber() const { return _algoElt->GetNumber(); }

// The cast rests on the chain: this class registers its elements under HoleSetBOChain, so another
// class must not use that chain.
QORAutoMidSurfaceHoleSetBOAlgoElt* QORAutoMidSurfaceHoleSetBOAlgoElt::FindFromHoleSet(
    QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceHoleSet* iSet) {
  return iContext && iSet ? static_cast<QORAutoMidSurfaceHoleSetBOAlgoElt*>(iSet->FindBuiltFor(HoleSetBOChain))
                          : nullptr;
}

// A built set with nothing to fill counts as whole, since 0 >= 0. With 3 connections wanted, 3
// filled give 1, 1 or 2 give 0.5 and none gives 0.
double QORAutoMidSurfaceHoleSetBOAlgoElt::ComputeSuccessRate(QORPersistentBody* iResult) {
  if (!iResult || !IsBuilt()) return 0;
  if (_holeSetBO->_NbConnectionsFilled >= _holeSetBO->_NbConnectionsToFill) return 1;
  return _holeSetBO->_NbConnectionsFilled ? 0.5 : 0;
}

void QORAutoMidSurfaceHoleSetBOAlgoElt::Dump(QORVUXOutput& ioOut) const {
  const int wanted = _holeSetBO->_NbConnectionsToFill, filled = _holeSetBO->_NbConnectionsFilled;
  ioOut << "  _holeSet : " << QORkyvObjName(_holeSetBO->GetHoleSet()) << "\n  _listOfExpectedMinimalZones :";
  for (const QORAutoMidSurfaceMinimalZone* zone : _holeSetBO->GetListOfExpectedMinimalZones())
    ioOut << " MinimalZone#" << zone->GetMinimalZoneNumber();
  ioOut << "\n  _listOfExpectedJunctionSets :";
  for (const QORAutoMidSurfaceJunctionSetBO* set : _holeSetBO->GetListOfExpectedJunctionSets())
    ioOut << " JunctionSetBO#" << set->GetNumber();
  ioOut << "\n  _NbConnectionsToFill : " << wanted << "\n  _NbConnectionsFilled : " << filled << " "
        << (!wanted           ? ""
            : !filled         ? "(FAILURE)"
            : filled < wanted ? "(PARTIAL)"
                              : "(SUCCESS)")
        << "\n  _BuildStatus : " << QORAutoMidSurfaceDebug::BuildableObjectStatusToString(_holeSetBO->GetStatus())
        << "\n";
}

// ------------------------------------------------------------------ what is open

void Constructor::DeclareExpectations() {
  for (QORAutoMidSurfaceJunctionSetBO* set : _holeSetBO->GetListOfExpectedJunctionSets()) SetExpecting(set);
}

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const std::string name = std::string(GetClassName()) + "::ConstructBuildableObject--";
  out << name << "BEGIN\n";
  const bool isStopped = _holeSetBO->GetContext()->IsInterrupted(0, 44441802, GetClassName());
  // Finding no hole is no failure: the set is then built with nothing to fill. An interruption
  // ends in the same failed state as a search that could not run.
  if (!isStopped && SUCCEEDED(ComputeHoleResolution())) {
    SetBuilt();
  } else {
    SetFailure();
    out << "Build KO : " << (isStopped ? "interruption requested" : "ComputeConnection KO") << "\n";
  }
  out << name << "END\n";
}

long Constructor::ComputeHoleResolution() {
  const QORAutoMidSurfaceRun* const operation = _holeSetBO->GetContext()->GetOperator();
  QORPersistentBody* const middle = operation ? operation->GetPersistentResultBody() : nullptr;
  // Without a run or its result body there is nothing to search, which makes the whole set fail.
  if (!middle) return E_FAIL;
  std::vector<Resolution> found;
  ComputeConnections(middle, found);
  // Sets round the same three walls find the same holes: each is closed once.
  const auto isKnown = [&](const Resolution& iHole) {
    // One edge is enough to know a hole again, as an edge lies in one chain of the border. Lists
    // count from 1, and Locate gives 0 for what is not there.
    for (const auto* element : _holeSetBO->GetContext()->GetElements<QORAutoMidSurfaceHoleSetBOAlgoElt>(
             QORkyvAutoMidSurfaceAlgoElt::HoleSetBOChain))
      for (const Resolution& known : element->_holeSetBO->_Resolutions)
        if (known._Border.Locate(iHole._Border[1])) return true;
    return false;
  };
  for (Resolution& hole : found) {
    // Holes without a usable centre are dropped before they are counted, so they do not lower the
    // success rate. Two holes kept with 3 and 4 connections make 7 to fill.
    if (isKnown(hole) || ComputeHoleCenter(hole) != S_OK) continue;
    _holeSetBO->_NbConnectionsToFill += int(hole._Connections.size());
    _holeSetBO->_Resolutions.push_back(hole);
  }
  return S_OK;
}

namespace {

using WallOfFace = std::map<QORFace*, const Wall*, QORCellLess>;
using WallsAtVertex = std::map<QORVertex*, std::set<const Wall*>, QORCellLess>;

/// Where the border of a hole passes from wall to wall, and the edges along which these are joined up to there.
void ComputeConnectionVertices(QORBody* iBody, const WallOfFace& iWallOf, const WallsAtVertex& iWallsAt,
                               Resolution& ioHole) {
  for (const auto& [vertex, meeting] : iWallsAt) {
    // With a single wall here, the border just goes on along the same wall and there is no corner.
    if (meeting.size() < 2) continue;
    QORListPtrQOREdge edges;
    QORGMLumoShapeUtilities::GetAdjacentEdges(nullptr, vertex, iBody, edges);
    // Border edges end at this vertex too. What is left are edges that lead away from the hole.
    edges.Remove(ioHole._Border);
    const auto joinsThem = [&, &meeting = meeting](QOREdge* iEdge) {
      QORListPtrQORFace beside;
      std::set<const Wall*> joined;
      QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, iEdge, iBody, beside);
      for (QORFace* face : beside)
        if (const auto wall = iWallOf.find(face); wall != iWallOf.end()) joined.insert(wall->second);
      // The edge must have every wall that meets here beside it, and may have more. Where A and B
      // meet, an edge between A, B and C will do, but one that has only A beside it will not. Both
      // sets are in the same order, which includes needs.
      return std::ranges::includes(joined, meeting);
    };
    // The first fitting edge is taken. A corner without one adds no connection, so a hole can have
    // fewer connections than corners.
    if (const auto edge = std::ranges::find_if(edges, joinsThem); edge != edges.end())
      ioHole._Connections.push_back({vertex, *edge});
  }
}

}  // namespace

void Constructor::ComputeConnections(QORPersistentBody* iMiddle, std::vector<Resolution>& ioFound) const {
  QORBody* const body = iMiddle->GetBody();
  // Leads from a face of the middle back to the wall it stands for. Only walls at the junctions of
  // this set are entered, so faces of others are not found later.
  WallOfFace wallOf;
  for (const QORAutoMidSurfaceJunction* junction : _holeSetBO->GetHoleSet()->GetListOfJunction())
    for (const Wall* wall : junction->GetListOfArcs(Wall::Pair))
      for (QORFace* face : _holeSetBO->GetContext()->GetOperator()->GetMiddleOfGroup(wall->GetFacesGroup()))
        wallOf[face] = wall;
  QORListPtrQOREdge border;
  QORListPtrQORFace faces;
  QORListPtrListPOfQOREdge chains;
  // Both lists run side by side: the face at a place is the one that the border edge at the same
  // place belongs to.
  QORGMLumoShapeUtilities::GetFreeBorderEdges(body, nullptr, border, &faces);
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(body, border, chains);
  for (QORListPtrQOREdge* chain : chains) {
    // The chains belong to the caller, and the owner frees each one even where the loop goes on
    // early.
    const std::unique_ptr<QORListPtrQOREdge> owner(chain);
    Resolution hole;
    hole._Border = *chain;
    std::set<const Wall*> walls;
    WallsAtVertex wallsAt;
    for (QOREdge* edge : *chain) {
      const auto known = wallOf.find(faces[border.Locate(edge)]);
      const Wall* const wall = known == wallOf.end() ? nullptr : known->second;
      walls.insert(wall);
      for (QORVertex* end : {edge->GetStartVertex(), edge->GetEndVertex()}) wallsAt[end].insert(wall);
    }
    // Null stands for a face of no wall of this set, and one such face rules out the whole chain.
    // Walls A, B, C are kept, while A, B alone or A, B, C with a foreign face are not.
    if (walls.size() < 3 || walls.count(nullptr)) continue;
    ComputeConnectionVertices(body, wallOf, wallsAt, hole);
    ioFound.push_back(hole);
  }
}

// ------------------------------------------------------------------ where the walls would meet

namespace {

/// How an edge goes on beyond one of its ends.
struct Ray {
  QORMathPoint from;
  QORMathVector along;
  // Strictly ahead: the starting point itself does not count.
  bool IsAhead(const QORMathPoint& iPoint) const { return (iPoint - from) * along > 0; }
};

bool GetRay(const QORAutoMidSurfaceHoleConnection& iConnection, Ray& oRay) {
  QORCrvLimits limits;
  QORCrvParam place;
  if (FAILED(iConnection.edge->GetLimits(limits)) || FAILED(iConnection.vertex->GetMathPoint(oRay.from))) return false;
  // The tangent points from start to end. At the start it is turned round, so that the ray leaves
  // the edge at either end.
  const bool isEnd = iConnection.vertex == iConnection.edge->GetEndVertex();
  place.SetParam(isEnd ? 1 : 0, limits);
  if (!iConnection.edge->GetCurve()->EvalTangent(place, oRay.along)) return false;
  if (!isEnd) oRay.along = -oRay.along;
  return true;
}

/// The place midway where two of them come nearest to each other.
QORMathPoint MeetingPoint(const Ray& iOne, const Ray& iOther) {
  // Solves for the distances along both lines at which they are nearest, taking the directions as
  // unit vectors. From (0,0,0) along x and (3,-2,1) along y the distances are 3 and 2, the places
  // (3,0,0) and (3,0,1), and the result (3,0,0.5). Distances may be negative. Parallel lines must
  // be kept out by the caller, as square would be 0.
  const QORMathVector between = iOther.from - iOne.from;
  const double cosine = iOne.along * iOther.along, square = 1 - cosine * cosine;
  const double one = (iOne.along * between - cosine * (iOther.along * between)) / square;
  const double other = (cosine * (iOne.along * between) - iOther.along * between) / square;
  const QORMathPoint onOne = iOne.from + iOne.along * one, onOther = iOther.from + iOther.along * other;
  return onOne + (onOther - onOne) / 2;
}

/// The edges go on to about one point, which lies ahead of all of them. S_FALSE: they do not.
long ComputeCenterByExtrapolation(QORkyvAutoMidSurfaceContext* iContext, Resolution& ioHole) {
  std::vector<Ray> rays;
  QORListValQORMathPoint meetings;
  for (const QORAutoMidSurfaceHoleConnection& connection : ioHole._Connections)
    if (Ray ray; GetRay(connection, ray)) rays.push_back(ray);
  // Takes each pair once, so three rays give up to three meetings, whose barycentre becomes the
  // centre.
  for (size_t i = 0; i < rays.size(); i++)
    for (size_t k = 0; k < i; k++)
      if (!rays[i].along.IsParallel(rays[k].along, iContext->GetAngularTolerance()))
        meetings.Append(MeetingPoint(rays[i], rays[k]));
  if (FAILED(QORAutoMidSurfaceGeoUtil::ComputeBarycenter(meetings, ioHole._Center))) return S_FALSE;
  // Meetings are sought on whole lines and can lie behind a ray. Where the edges part from each
  // other beyond the border, this is what turns the hole down.
  return std::ranges::all_of(rays, [&](const Ray& iRay) { return iRay.IsAhead(ioHole._Center); }) ? S_OK : S_FALSE;
}

}  // namespace

long Constructor::ComputeHoleCenter(Resolution& ioHole) const {
  QORkyvAutoMidSurfaceContext* const context = _holeSetBO->GetContext();
  // Geometry comes first, so that the walls and their skin are fetched only for holes that have a
  // centre.
  if (ComputeCenterByExtrapolation(context, ioHole) != S_OK) return S_FALSE;

  const QORAutoMidSurfaceRun* const operation = context->GetOperator();
  const auto walls = QORWalls::OfStoodUp(operation->GetInputBody());
  // The skin is a reference into walls, which must therefore live as long as the tests below.
  const QORSkinMesh& skin = walls->GetSkin();
  const auto isInMatter = [&](const QORMathPoint& iPoint) {
    return QORAutoMidSurfaceOpUtil::IsInMatter(skin, iPoint, operation->GetRealMaxThickness());
  };
  // A place that is level with the side of a wall may be taken for one beside it: two are asked.
  const auto isFullAt = [&](QOREdge* iEdge) {
    QORMathPoint border;
    iEdge->GetReferencePoint(border);
    // With the border at 0 and the centre at 10, the places asked are 4 and 6, and matter at one
    // of them is enough.
    const QORMathVector way = ioHole._Center - border;
    return isInMatter(border + way * 0.4) || isInMatter(border + way * 0.6);
  };
  // Besides the centre, each border edge must have matter on its way there. One edge that looks
  // across empty space is enough to leave the hole open.
  return isInMatter(ioHole._Center) && std::ranges::all_of(ioHole._Border, isFullAt) ? S_OK : S_FALSE;
}
