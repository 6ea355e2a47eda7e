/*
 * Works out how the middle faces of walls are to be joined at the junctions of a set and stores
 * the answer on the set; the joining itself is not done here. ConstructBuildableObject hands each
 * junction to the ComputeConnection of its kind, which picks the walls or corners concerned and
 * goes on to Connect, directly or through ConnectCorners. Connect describes a wall by the free
 * border edges found near its corners or, when there are none, by its faces. The middles have to
 * exist beforehand, since walls without one are left out and free borders are looked up in the
 * result body.
 */
#include "Sets/JunctionSetBO.h"

#include <algorithm>
#include <array>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Graph/GraphUtil.h"
#include "Graph/Structure.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Ground/Run.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORAutoMidSurfaceMZDependantBO, QORAutoBaseBuildableObject);
QORVUXImplementMetaClass(QORAutoMidSurfaceJunctionSetBO, QORAutoMidSurfaceMZDependantBO);
QORVUXImplementMetaClass(QORAutoMidSurfaceJunctionSetBOAlgoElt, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceJunctionSetBOConstructor, QORAutoBaseConstructor);

// The third argument must name the class from which the constructor derives in the header. For Y,
// X and K that is the constructor of another kind: K thereby gets the ComputeConnection of the
// bottom kind, while Y and X end up with the default one.
#define QORJunctionSetMetaClasses(SetBO, Constructor, Base)        \
  QORVUXImplementMetaClass(SetBO, QORAutoMidSurfaceJunctionSetBO); \
  QORVUXImplementMetaClass(Constructor, Base)
QORJunctionSetMetaClasses(QORAutoMidSurfaceLJunctionSetBO, QORAutoMidSurfaceLJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceNBranchJunctionSetBO, QORAutoMidSurfaceNBranchJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceTJunctionSetBO, QORAutoMidSurfaceTJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceRibJunctionSetBO, QORAutoMidSurfaceRibJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceNBranchBottomJunctionSetBO,
                          QORAutoMidSurfaceNBranchBottomJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceFreeFormJunctionSetBO, QORAutoMidSurfaceFreeFormJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceHullJunctionSetBO, QORAutoMidSurfaceHullJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceStructureJunctionSetBO, QORAutoMidSurfaceStructureJunctionSetBOConstructor,
                          QORAutoMidSurfaceJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceYJunctionSetBO, QORAutoMidSurfaceYJunctionSetBOConstructor,
                          QORAutoMidSurfaceNBranchJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceXJunctionSetBO, QORAutoMidSurfaceXJunctionSetBOConstructor,
                          QORAutoMidSurfaceNBranchJunctionSetBOConstructor);
QORJunctionSetMetaClasses(QORAutoMidSurfaceKJunctionSetBO, QORAutoMidSurfaceKJunctionSetBOConstructor,
                          QORAutoMidSurfaceNBranchBottomJunctionSetBOConstructor);

using Arc = QORAutoMidSurfaceArc;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Constructor = QORAutoMidSurfaceJunctionSetBOConstructor;
using Graph = QORAutoMidSurfaceGraph;
using Micro = QORAutoMidSurfaceMicroJunction;
using Micros = QORListPtrQORAutoMidSurfaceMicroJunction;
using SetBO = QORAutoMidSurfaceJunctionSetBO;

// ------------------------------------------------------------------ the set

QORAutoMidSurfaceMZDependantBO::QORAutoMidSurfaceMZDependantBO(QORTopOracle* iOracle,
                                                               QORkyvAutoMidSurfaceContext* iContext)
    : QORAutoBaseBuildableObject(iOracle), _context(QORVUXCheck(iContext)) {}

// The element made here keeps this object in a unique_ptr, so a set must be created with new and
// must not be deleted by anyone else. This object is still under construction at that moment,
// which works because the element's constructor merely stores the pointer.
SetBO::QORAutoMidSurfaceJunctionSetBO(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                      QORAutoMidSurfaceJunctionSet* iSet)
    : QORAutoMidSurfaceMZDependantBO(iOracle, iContext),
      _junctionSet(QORVUXCheck(iSet)),
      _algoElt(new QORAutoMidSurfaceJunctionSetBOAlgoElt(iContext, this)) {}

int SetBO::GetNumber() const { return _algoElt->GetNumber(); }

QORAutoMidSurfaceJunctionSetBOAlgoElt* QORAutoMidSurfaceJunctionSetBOAlgoElt::FindFromJunctionSet(
    QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceJunctionSet* iSet) {
  // The cast is unchecked and relies on nothing but these elements being filed under
  // JunctionSetBOChain, the key their constructor passes to its base.
  return iContext && iSet ? static_cast<QORAutoMidSurfaceJunctionSetBOAlgoElt*>(iSet->FindBuiltFor(JunctionSetBOChain))
                          : nullptr;
}

double QORAutoMidSurfaceJunctionSetBOAlgoElt::ComputeSuccessRate(QORPersistentBody* iResult) {
  const QORListPtrQORAutoMidSurfaceJunction& junctions = _junctionSetBO->GetJunctionSet()->ListJunctions();
  const auto built = std::ranges::count_if(junctions, [](QORAutoMidSurfaceJunction* iOne) { return iOne->IsBuilt(); });
  // The order of the tests matters for an empty set: 0 built equals a size of 0, yet the rate is 0
  // and not 1 because !built comes first. Of five junctions, one built or four built both give
  // 0.5.
  return !iResult || !built ? 0 : built == junctions.Size() ? 1 : 0.5;
}

void QORAutoMidSurfaceJunctionSetBOAlgoElt::Dump(QORVUXOutput& ioOut) const {
  ioOut << "  _junctionSet : " << QORkyvObjName(_junctionSetBO->GetJunctionSet()) << " ( "
        << QORAutoMidSurfaceDebug::PatternTypeToString(_junctionSetBO->GetJunctionSet()->GetType())
        << " )\n  _BuildStatus : " << QORAutoMidSurfaceDebug::BuildableObjectStatusToString(_junctionSetBO->GetStatus())
        << "\n";
}

// ------------------------------------------------------------------ where walls end

namespace {

/// All of an edge lies near the corners.
bool RunsAlong(QORkyvAutoMidSurfaceContext* iContext, QOREdge* iEdge,
               const QORAutoMidSurfaceConnectionThickness& iCorners) {
  // Samples the edge at 2, 50 and 98 percent of its range, and every sample has to be near some
  // corner edge. An edge that merely starts at a corner and leads away thus fails at its middle or
  // far end. Without limits there is nothing to sample, and the answer is false.
  QORCrvLimits limits;
  if (FAILED(iEdge->GetLimits(limits))) return false;
  return std::ranges::all_of(std::array{0.02, 0.5, 0.98}, [&](double share) {
    QORCrvParam place;
    QORMathPoint point;
    place.SetParam(share, limits);
    iEdge->GetCurve()->EvalPoint(place, point);
    // The samples may be near different corner edges, so a border that follows a chain of them
    // still passes. The foot is sought within the limits of the corner edge; one whose limits or
    // projection fail is passed over. With no corner edges at all the result is false.
    return std::ranges::any_of(iCorners._Edges, [&](QOREdge* iOther) {
      QORCrvLimits of;
      QORMathPoint foot;
      return SUCCEEDED(iOther->GetLimits(of)) &&
             SUCCEEDED(QORAutoMidSurfaceGeoUtil::ProjectPointOnCurve(iContext, point, iOther->GetCurve(), foot, &of)) &&
             point.DistanceTo(foot) <= iCorners._Thickness + iContext->GetLengthTolerance();
    });
  });
}

}  // namespace

// The border of a middle lies half a thickness away from that of its sides; beside a rounding, also by its width.
long QORAutoMidSurfaceJunctionUtil::GetConnectionThickness(const Micro* iJunction, const Arc* iWall,
                                                           QORAutoMidSurfaceConnectionThickness& oCorners) {
  // The second distance of the pair goes straight into the result as the starting limit; the other
  // two are needed only for the call.
  double least, mean;
  if (!iJunction || !iWall || FAILED(iWall->GetPairDistance(least, oCorners._Thickness, mean))) return E_INVALIDARG;
  Arcs corners;
  for (Arc* corner : iJunction->GetListOfArcs(Arc::Edge)) {
    if (!corner->IsConnectedTo(iWall)) continue;
    corners.Append(corner);
    // One limit serves for all corners of the wall, so the widest decides. With a pair distance of
    // 2 and corners 1.5 and 3 wide, it goes from 2 to 3.
    oCorners._Thickness = std::max(oCorners._Thickness, iJunction->GetWidth(corner));
  }
  QORAutoMidSurfaceGraphUtil::GetEdgesOfArcs(corners, oCorners._Edges);
  return S_OK;
}

// Takes the borders of the given faces and keeps those that are free in iBody and run along the
// corners. The body must be the one that holds the middles, or the count of bounded faces says
// nothing about their neighbours.
long QORAutoMidSurfaceJunctionUtil::ComputeFreeBorderEdges(const Micro* iJunction, const Arc* iWall,
                                                           const QORListPtrQORFace& iMiddle, QORBody* iBody,
                                                           QORListPtrQOREdge& oEdges) {
  QORAutoMidSurfaceConnectionThickness corners;
  // Emptied before the checks, so that a caller who ignores the return value finds no edges after
  // a failure.
  oEdges.RemoveAll();
  if (!iBody || FAILED(GetConnectionThickness(iJunction, iWall, corners))) return E_INVALIDARG;
  QORListPtrQOREdge edges;
  QORGMLumoShapeUtilities::GetBorders(iMiddle, edges);
  for (QOREdge* edge : edges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iBody, faces);
    // A border of iMiddle may already be shared with the middle of another wall. It then bounds
    // two faces in the body and is left out, since the wall has nothing to be continued over
    // there.
    if (faces.Size() == 1 && RunsAlong(iJunction->_Context, edge, corners)) oEdges.AppendUnique(edge);
  }
  return oEdges.Size() ? S_OK : S_FALSE;
}

// ------------------------------------------------------------------ how they are joined

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const std::string name = std::string(GetClassName()) + "::ConstructBuildableObject--";
  const auto fail = [&](const char* iReason) { SetFailure(), out << "Build KO : " << iReason << "\n"; };
  out << name << "BEGIN\n";
  // Asked once, before the first junction: an interrupted set counts as failed and has no inputs
  // added by this call.
  if (_junctionSetBO->GetContext()->IsInterrupted(0, GetCheckpoint(), GetClassName())) {
    fail("interruption requested");
  } else {
    bool isJoined = false;
    // The |= evaluates its right side even when isJoined is already true, so every junction is
    // handled and adds its input. A short-circuiting || would stop after the first success. One
    // joined junction is enough for the set to count as built.
    for (QORAutoMidSurfaceJunction* junction : _junctionSetBO->GetJunctionSet()->ListJunctions())
      isJoined |= ComputeConnection(static_cast<Junction*>(junction)) == S_OK;
    isJoined ? SetBuilt() : fail("ComputeConnection KO");
  }
  out << name << "END\n";
}

// Goes through all pair arcs of the junction, not just the main ones; iMains merely decides the
// flag passed along with a border. A wall that is described by its faces carries no such flag.
long Constructor::Connect(const Junction* iJunction, const Arcs& iMains, QORMSJSConnectionType iType) {
  QORMidSurfaceJunctionInput input;
  for (Arc* wall : iJunction->GetListOfArcs(Arc::Pair)) {
    const QORListPtrQORFace& faces =
        _junctionSetBO->GetContext()->GetOperator()->GetMiddleOfGroup(wall->GetFacesGroup());
    // A wall without a middle is skipped rather than failing the junction: of three walls, the two
    // others are still joined.
    if (!faces.Size()) continue;
    const auto border = ComputeDataForExtrapolation(iJunction, wall, faces);
    // Free border edges mean that the wall ends here and has to be continued over them. Only
    // extrapolation uses the distance; a blend gets 0.
    if (border._Edges.Size())
      input.AddConnection(border._Edges, iType == QORMSJSExtrapol ? border._Distance : 0, iType,
                          iMains.Locate(wall) > 0);
    else
      input.AddConnection(faces);
  }
  // Joining takes at least two partners. An L of which one middle is missing gets a single
  // connection, so nothing is stored and the caller sees S_FALSE.
  if (input.GetNbConnections() < 2) return S_FALSE;
  return _junctionSetBO->AddJunctionInput(input), S_OK;
}

// What stands on a hull or framework goes on alike at all its feet: strips of different lengths have no common corners.
QORAutoMidSurfaceEdgesToExtrapolate Constructor::ComputeDataForExtrapolation(const Junction* iJunction,
                                                                             const Arc* iWall,
                                                                             const QORListPtrQORFace& iMiddle) const {
  QORAutoMidSurfaceEdgesToExtrapolate border;
  QORBody* const middles = _junctionSetBO->GetContext()->GetOperator()->GetPersistentResultBody()->GetBody();
  QORAutoMidSurfaceJunctionUtil::ComputeFreeBorderEdges(iJunction, iWall, iMiddle, middles, border._Edges);
  iJunction->GetExtrapolationDistance(border._Distance);
  const QORAutoMidSurfaceMinimalZone* const zone = iWall->GetMinimalZoneBO();
  // For walls in hull or structure mode, the distance is raised to the largest among their T and
  // rib junctions and is never lowered. With 4 here and 6 and 5 at two other feet, the wall is
  // extended by 6 at this junction too.
  if (zone && (zone->GetHullMode() || zone->GetStructureMode()))
    for (const QORAutoMidSurfaceJunction* other : iWall->GetAssociatedJunctions()) {
      double distance;
      const bool isFoot = other->GetType() == Graph::TJunction || other->GetType() == Graph::RibJunction;
      // The type test must come first, as it is what justifies the cast to a micro junction;
      // associated junctions can be of other kinds, such as macro hulls.
      if (isFoot && SUCCEEDED(static_cast<const Junction*>(other)->GetExtrapolationDistance(distance)))
        border._Distance = std::max(border._Distance, distance);
    }
  return border;
}

// No corners at all is a success, since there is nothing to join. Otherwise one joined corner
// suffices for S_OK, and S_FALSE means that none could be joined. All walls of a corner are passed
// as main ones.
long Constructor::ConnectCorners(const Micros& iCorners) {
  long result = iCorners.Size() ? S_FALSE : S_OK;
  for (const Micro* corner : iCorners) {
    const bool isFreeForm =
        corner->GetType() == Graph::SimpleFreeFormJunction || corner->GetType() == Graph::DoubleFreeFormJunction;
    if (Connect(corner, corner->GetListOfArcs(Arc::Pair), isFreeForm ? QORMSJSBlendG0 : QORMSJSExtrapol) == S_OK)
      result = S_OK;
  }
  return result;
}

// Only the bottom walls are main; the upright ones still take part, because Connect reads them
// from the junction itself. The cast requires that such a set holds T junctions only.
long QORAutoMidSurfaceTJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  Arcs bottom, up;
  static_cast<const QORAutoMidSurfaceTJunction*>(iJunction)->GetArcsOfBottomAndUpT(bottom, up);
  return Connect(iJunction, bottom);
}
long QORAutoMidSurfaceRibJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  Arcs bottom, up;
  static_cast<const QORAutoMidSurfaceRibJunction*>(iJunction)->GetArcsOfBottomAndUpRib(bottom, up);
  return Connect(iJunction, bottom);
}
long QORAutoMidSurfaceNBranchBottomJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  Arcs base, branches;
  // The constructor for K sets inherits this method, so both kinds arrive here. They share no cast
  // target, and whatever is not a K is taken to be a bottom junction of five branches.
  if (iJunction->GetType() == Graph::KJunction)
    static_cast<const QORAutoMidSurfaceKJunction*>(iJunction)->GetArcsOfBaseAndBranches(base, branches);
  else
    static_cast<const QORAutoMidSurface5BranchBottomJunction*>(iJunction)->GetArcsOfBaseAndBranches(base, branches);
  return Connect(iJunction, base);
}

// Blending makes Connect pass 0 as the distance, so the walls are not extended towards each other.
long QORAutoMidSurfaceFreeFormJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  return Connect(iJunction, iJunction->GetListOfArcs(Arc::Pair), QORMSJSBlendG0);
}

// The hull is reached through one of its walls: the junctions associated with it include the macro
// hull, which lists its corners. The junction therefore needs at least one pair arc.
long QORAutoMidSurfaceHullJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  Micros corners;
  for (QORAutoMidSurfaceJunction* junction : iJunction->GetListOfArcs(Arc::Pair)[1]->GetAssociatedJunctions())
    if (junction->GetMacroType() == Graph::MacroHullJunction)
      static_cast<const QORAutoMidSurfaceMacroHull*>(junction)->GetListOfMicroJunctions(corners);
  // The junction that stands for the hull is not one of the corners to join. If no others remain,
  // ConnectCorners reports success.
  corners.RemoveValue(iJunction);
  return ConnectCorners(corners);
}
// Finds the macro structure that this junction stands for and joins the corners it has absorbed.
// S_FALSE if it stands for none.
long QORAutoMidSurfaceStructureJunctionSetBOConstructor::ComputeConnection(Junction* iJunction) {
  for (const auto* structure : _junctionSetBO->GetContext()->_StructureContext.GetMacroStructures())
    if (structure->GetMicroStructure() == iJunction)
      return ConnectCorners(structure->GetListOfAbsorbedMicroJunctions());
  return S_FALSE;
}
