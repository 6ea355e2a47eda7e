/*
 * Small helpers on bodies, borders and points that the elements of a run share. Some look after
 * persistent bodies: they name, remove or assemble them, or find which ones hold given cells.
 * Others measure on edges, and one cuts a junction between two borders into several where the
 * borders lie in separate stretches, with the help of the distance operator and the test for
 * closed wires. None of them keeps a state; the debug switch in the pilot of the context decides
 * whether bodies are named and kept, or removed.
 */
#include "QORMSJSTopoUtil.h"

#include <map>

#include "Geometry/Curves.h"
#include "Geometry/PointOnGeometry.h"
#include "Persistence/PersistentBodyTools.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Util = QORMSJSTopoUtil;

QORString Util::GetStatusText(QORMSJSStatus iStatus) {
  static const char* const texts[] = {"Not Run", "Failed", "OK", "Partial"};
  // The statuses begin at -1, for not run, hence the shift by one: partial is 2 and gives
  // texts[3]. A value out of range gives an empty text.
  return iStatus >= QORMSJSNotRun && iStatus <= QORMSJSPartial ? texts[iStatus + 1] : "";
}

void Util::PutDebugName(QORkyvMSJSContext* iContext, QORPersistentBody* iBody, const char* iName, int iFirst,
                        int iSecond) {
  if (iBody && iContext->_Pilot._ShowDebugBodies)
    iContext->PutNameAndColorOnInternalPBody(iBody, QORUnicodeString("MSJS-") + iName, -1, -1, -1, iFirst, iSecond);
}

void Util::RemoveIntermediateBodies(QORkyvMSJSContext* iContext, const std::vector<QORPersistentBody*>& iBodies) {
  // With debug bodies shown the intermediate ones have to stay. Otherwise null entries are
  // skipped, so a caller may pass bodies that it has not made yet.
  if (iContext->_Pilot._ShowDebugBodies) return;
  for (QORPersistentBody* body : iBodies)
    if (body) iContext->MyRemoveBodyWithCheck(body);
}

long Util::AssembleDomainsInOnePBody(QORkyvMSJSContext* iContext, const QORListPtrQORPersistentBody& iBodies,
                                     QORPersistentBody*& oBody) {
  oBody = nullptr;
  QORListPtrQORDomain domains;
  // The domains of the bodies gather in one list; 2 asks for those of dimension two, the shells.
  // Without one there is nothing to assemble and the call fails with oBody null.
  for (QORPersistentBody* body : iBodies) body->GetBody()->GetDomains(domains, 2);
  if (!domains.Size()) return E_FAIL;
  oBody = iContext->GetPersistentCellInfra().CreateNewPersistentBodyWithDomainList(domains, iBodies, iContext);
  return oBody ? S_OK : E_FAIL;
}

std::vector<Util::CellsInPBody> Util::RetrievePBodiesContainingCells(const QORListPtrQORPersistentBody& iBodies,
                                                                     const QORListPtrQORPersistentEdge& iEdges,
                                                                     const QORListPtrQORPersistentFace& iFaces) {
  std::vector<CellsInPBody> found;
  for (QORPersistentBody* body : iBodies) {
    CellsInPBody cells{body, {}, {}};
    // An edge or face that lies in several bodies is listed under each of them. Bodies that hold
    // none of the cells are left out, and the others keep the order of iBodies.
    for (QORPersistentEdge* edge : iEdges)
      if (body->IsPersistentInside(edge)) cells.edges.Append(edge);
    for (QORPersistentFace* face : iFaces)
      if (body->IsPersistentInside(face)) cells.faces.Append(face);
    if (cells.edges.Size() || cells.faces.Size()) found.push_back(cells);
  }
  return found;
}

QORPersistentBody* Util::CreateVertexOnCurve(QORkyvMSJSContext* iContext, QORCurve* iCurve, double iPlace) {
  QORMathPoint point;
  QORVertex* vertex = nullptr;
  // iPlace is a parameter of the curve, as FindNearestPlace returns it, not a length along it.
  iCurve->EvalPoint(iCurve->CreateParam(iPlace), point);
  return iContext->GetPersistentCellInfra().CreatePersistentBodyWithNoInfo(
      QORkyvBodyUtil::CreateVertexBody(iContext->GetFactory(), point, vertex));
}

double Util::ComputeVerticesDistance(QORVertex* iOne, QORVertex* iOther) {
  QORMathPoint one, other;
  iOne->GetMathPoint(one), iOther->GetMathPoint(other);
  return one.DistanceTo(other);
}

QORMathPoint Util::GetMiddle(QOREdge* iEdge) {
  QORCrvLimits limits;
  QORCrvParam middle;
  QORMathPoint point;
  iEdge->GetLimits(limits);
  // Half of the way by parameter, which on an unevenly parametrised curve is not half of the
  // length.
  middle.SetParam(0.5, limits);
  iEdge->GetCurve()->EvalPoint(middle, point);
  return point;
}

double Util::FindNearestPlace(const QORkyvMSJSContext* iContext, QOREdge* iEdge, const QORMathPoint& iPoint) {
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORDistanceMin nearest(iContext->GetFactory(), iContext->GetSoftwareConfiguration(), iPoint, iEdge->GetCurve());
  // Keeps the answer on the edge: for a point beyond an end it is the parameter of that end.
  // ShareBefore of the manifold relies on this.
  nearest.SetLimits(limits);
  QORCrvParam place;
  nearest.GetParam(place);
  return place.GetParam();
}

long Util::SplitJunctionInputByEdgeGroups(QORkyvMSJSContext* iContext, const QORMidSurfaceJunctionInput& iInput,
                                          QORBody* iBody,
                                          std::vector<std::unique_ptr<QORMidSurfaceJunctionInput>>& ioParts) {
  // Cutting up makes sense between exactly two borders that are both blended. S_FALSE, here and
  // below, means that ioParts is untouched and the input is to be used whole.
  if (iInput.GetNbConnections() != 2 || iInput.GetNbBlendConnections() != 2) return S_FALSE;
  std::vector<QORListPtrQOREdge> stretches[2];
  for (int side : {0, 1}) {
    QORListPtrQOREdge edges;
    QORListPtrListPOfQOREdge groups;
    iInput.GetConnectionEdges(side + 1, edges);
    QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(iBody, edges, groups);
    for (QORListPtrQOREdge* group : groups) {
      stretches[side].push_back(*group);
      // The groups are handed over to this method, so each is copied and then deleted.
      delete group;
    }
  }
  // Of rings, as at both ends of a tube, only those count that have one before them.
  const int few = stretches[1].size() < stretches[0].size(), many = 1 - few;
  const bool areRings = std::ranges::all_of(stretches[many], IsClosedWire);
  // Unequal numbers pass for rings alone: two stretches against three open ones give S_FALSE,
  // while against three rings each of the two finds its own and the third ring is left over.
  if (stretches[few].empty() || stretches[many].size() < 2 ||
      (stretches[few].size() != stretches[many].size() && !areRings))
    return S_FALSE;
  std::vector<size_t> facing;  // of each stretch the nearest one on the other side
  for (const QORListPtrQOREdge& own : stretches[few]) {
    std::vector<double> distances;
    for (const QORListPtrQOREdge& other : stretches[many])
      distances.push_back(QORMSJSOpeUtil::ComputeDistance(iContext, own, other));
    facing.push_back(size_t(std::ranges::min_element(distances) - distances.begin()));
    // Two stretches with the same nearest neighbour leave the pairing undecided, so nothing is
    // cut. Parts are made only after this loop, when each pair is known.
    if (std::ranges::count(facing, facing.back()) > 1) return S_FALSE;
  }
  for (size_t i = 0; i < facing.size(); i++) {
    // A copy of the whole input, so that its other settings hold for each part; just the edges of
    // the two connections are replaced. Connections count from 1, the sides here from 0.
    auto part = std::make_unique<QORMidSurfaceJunctionInput>(iInput);
    QOREdgeHashTable own, other;
    own.Insert(stretches[few][i]), other.Insert(stretches[many][facing[i]]);
    part->SetConnectionEdges(few + 1, own), part->SetConnectionEdges(many + 1, other);
    ioParts.push_back(std::move(part));
  }
  return S_OK;
}

bool Util::HoldAny(const QORListPtrQOREdge& iEdges, const QORListPtrQOREdge& iSome) {
  // Locate counts from 1 and gives 0 for an edge that is not in the list.
  return std::ranges::any_of(iSome, [&](QOREdge* edge) { return iEdges.Locate(edge) != 0; });
}

bool Util::IsClosedWire(const QORListPtrQOREdge& iEdges) {
  std::map<QORVertex*, int> uses;
  // Each edge counts once at either end. A chain of three gives 1, 2, 2, 1 and is open; a ring
  // gives 2 throughout, as does a single edge that ends where it starts. Several separate rings
  // pass as well, an empty list does not.
  for (QOREdge* edge : iEdges) uses[edge->GetStartVertex()]++, uses[edge->GetEndVertex()]++;
  return iEdges.Size() && std::ranges::all_of(uses, [](auto& use) { return use.second == 2; });
}
