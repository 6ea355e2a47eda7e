// The graph of a part, made of its walls.
#include <algorithm>
#include <map>
#include <tuple>

#include "AutoMidSurface/Graph.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/AnalyzeUtil.h"
#include "Walls/BodyAnalyzer.h"
#include "Walls/FacesGroup.h"

using CreationUtil = QORAutoMidSurfaceGraphCreationUtil;
using Node = QORAutoMidSurfaceNode;
using Arc = QORAutoMidSurfaceArc;
using Nodes = QORListPtrQORAutoMidSurfaceNode;
using Arcs = QORListPtrQORAutoMidSurfaceArc;
using Groups = QORListPtrQORAutoMidSurfaceFacesGroup;

namespace {

/// Rounded feet of walls that were taken for a side of the plate below: the skin turns there into another wall, and
/// what lies opposite does not. Two walls meet at such a face.
class Feet {
 public:
  // The map keeps every side on which a face lies. Because duplicates within a side are dropped,
  // more than one entry means that different sides share the face.
  Feet(QORkyvAutoMidSurfaceContext* iContext, const Groups& iGroups) : _context(iContext) {
    for (QORAutoMidSurfaceFacesGroup* group : iGroups)
      for (const int side : {1, 2}) {
        QORListPtrQORFace faces;
        group->GetSmoothFaces(side, faces);
        faces.RemoveDuplicates();  // one for each pairing
        for (QORFace* face : faces) _sides[face].emplace_back(group, side);
      }
  }
  // A foot lies on one side only and has two smooth neighbours, one on that same side and one off
  // it. The skin must turn between them, and the opposite side must not go on smoothly with it.
  bool Has(QORFace* iFace) const {
    const auto own = _sides.find(iFace);
    if (own == _sides.end() || own->second.size() != 1) return false;
    std::vector<std::pair<QORFace*, QORMathVector>> around;  // where the skin goes on smoothly, and which way
    QORListPtrQORCell border;
    iFace->GetCells(1, border);
    for (QORCell* cell : border) {
      QOREdge* const edge = cell->CastToEdge();
      QORListPtrQORCell faces;
      edge->GetBoundedCells(_context->GetInputBody(), faces);
      // Lists count from 1 here. An edge with one face, or with three or more, has no single next
      // face and is passed over.
      if (faces.Size() != 2 || !IsSmooth(edge)) continue;
      QORFace* const next = (faces[1] == iFace ? faces[2] : faces[1])->CastToFace();
      QORCrvLimits limits;
      QORCrvParam middle;
      QORMathPoint place;
      QORMathVector way;
      edge->GetLimits(limits), middle.SetParam(0.5, limits);
      // Only faces on some side are kept. IsOnSide and GoesOnOpposite look them up in the map
      // without a check and rely on this.
      if (_sides.count(next) &&
          SUCCEEDED(QORAutoMidSurfaceGeoUtil::ComputeDirectionInFaceAtEdge(_context, middle, edge, next, place, way)))
        around.emplace_back(next, way);
    }
    // The product of two unit directions pointing away from the face is -1 when the skin runs
    // straight on. A turn of 10 degrees gives about -0.98 and is no corner, a turn of 90 degrees
    // gives 0 and is one.
    constexpr double kStraight = -0.94;  // links that turn by 20 degrees or more are corners
    // Every ordered pair is tried, since either neighbour may be the one on the face's own side. A
    // face paired with itself fails, as it can't be both on the side and off it.
    for (const auto& [one, ahead] : around)
      for (const auto& [other, back] : around)
        if (IsOnSide(one, own->second[0]) && !IsOnSide(other, own->second[0]) && ahead * back > kStraight &&
            !GoesOnOpposite(own->second[0], other))
          return true;
    return false;
  }

 private:
  using Side = std::pair<QORAutoMidSurfaceFacesGroup*, int>;
  bool IsSmooth(QOREdge* iEdge) const {
    // A sharpness of 2 is taken as smooth throughout, and 1 as sharp in ComputeInnerSharpEdges.
    return QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(_context, iEdge, _context->GetInputBody()) == 2;
  }
  bool IsOnSide(QORFace* iFace, const Side& iSide) const {
    return std::ranges::count(_sides.find(iFace)->second, iSide) > 0;
  }
  /// The other side of a wall is, or runs smoothly into, what lies opposite a face of the next one.
  bool GoesOnOpposite(const Side& iSide, QORFace* iNext) const {
    // Sides are numbered 1 and 2, so 3 minus the side gives the opposite one.
    QORListPtrQORFace behind;
    iSide.first->GetSmoothFaces(3 - iSide.second, behind);
    return std::ranges::any_of(_sides.find(iNext)->second, [&](const Side& iOther) {
      QORListPtrQORFace opposite;
      QORListPtrQOREdge common;
      iOther.first->GetSmoothFaces(3 - iOther.second, opposite);
      QORGMLumoShapeUtilities::GetCommonEdges(behind, opposite, common);
      return std::ranges::any_of(opposite, [&](QORFace* iFace) { return behind.Locate(iFace) > 0; }) ||
             std::ranges::any_of(common, [&](QOREdge* iEdge) { return IsSmooth(iEdge); });
    });
  }
  QORkyvAutoMidSurfaceContext* const _context;
  std::map<QORFace*, std::vector<Side>, QORCellLess> _sides;
};

/// Skins, by the faces on them.
class Skins {
 public:
  // Faces get numbers, and numbers are merged first within each side of a wall, then across smooth
  // edges. Nodes are made only after the last merge, one for each number that is left.
  Skins(QORkyvAutoMidSurfaceContext* iContext, const Groups& iGroups) : _context(iContext) {
    const Feet feet(iContext, iGroups);
    std::map<QORFace*, int, QORCellLess> skinOf;  // faces of one skin have one number
    const auto unite = [&](QORFace* iOne, QORFace* iOther) {
      // The lower number wins: uniting skins 5 and 2 turns every 5 into 2. Both faces must already
      // be in the map, as the lookup would otherwise enter them under 0.
      const int from = std::max(skinOf[iOne], skinOf[iOther]), to = std::min(skinOf[iOne], skinOf[iOther]);
      for (auto& [face, skin] : skinOf)
        if (skin == from) skin = to;
    };
    for (QORAutoMidSurfaceFacesGroup* group : iGroups)
      for (const int side : {1, 2}) {
        QORListPtrQORFace faces;
        group->GetSmoothFaces(side, faces);
        faces.RemoveDuplicates();  // one for each pairing
        // The loop runs over a copy because faces shrinks meanwhile. The last face is never taken
        // out, so a side made of feet alone still has a skin.
        for (QORFace* face : QORListPtrQORFace(faces))
          if (faces.Size() > 1 && feet.Has(face)) faces.RemoveValue(face);
        // The size of the map serves as a fresh number, since it grows with each new face. A face
        // known from an earlier wall keeps its number, and the next line then joins the two walls'
        // skins.
        for (QORFace* face : faces) skinOf.emplace(face, int(skinOf.size()));
        for (QORFace* face : faces) unite(face, faces[1]);
      }
    // Each flush face starts as a skin of its own. The smooth edge through which it was found
    // unites it with its neighbour in the loop below.
    for (QORFace* face : GetFlushFaces(skinOf)) skinOf.emplace(face, int(skinOf.size()));
    for (QOREdge* edge : iContext->GetInputBody()->GetEdges()) {
      QORListPtrQORCell faces;
      edge->GetBoundedCells(iContext->GetInputBody(), faces);
      // The count must come before the lookup, which would enter a face that is on no skin under
      // number 0. A foot without a number therefore can't link the skins on its two sides.
      if (faces.Size() != 2 || !skinOf.count(faces[1]->CastToFace()) || !skinOf.count(faces[2]->CastToFace()) ||
          skinOf[faces[1]->CastToFace()] == skinOf[faces[2]->CastToFace()])
        continue;
      if (QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(iContext, edge, iContext->GetInputBody()) == 2)
        unite(faces[1]->CastToFace(), faces[2]->CastToFace());
    }
    std::map<int, QORListPtrQORFace> skins;
    for (const auto& [face, skin] : skinOf) skins[skin].Append(face);
    for (const auto& [skin, faces] : skins) {
      nodes.Append(Node::CreateNode(iContext, faces));
      // Lists count from 1, so the index equal to the size is the node just appended.
      for (QORFace* face : faces) _nodeOf[face] = nodes[nodes.Size()];
    }
  }
  Node* GetNode(QORCell* iFace) const {
    const auto found = _nodeOf.find(iFace->CastToFace());
    return found == _nodeOf.end() ? nullptr : found->second;
  }
  // Feet dropped from a side may have no node, so the first face that has one decides. The faces
  // that stayed were united and share that node.
  Node* GetNode(const QORListPtrQORFace& iSide) const {
    const auto face = std::ranges::find_if(iSide, [&](QORFace* iFace) { return GetNode(iFace); });
    return face == iSide.end() ? nullptr : GetNode(*face);
  }
  Nodes nodes;

 private:
  /// Where a line divides a plane, as those that modellers leave above the end of a wall, only what has the other side
  /// of a wall opposite was found to be a skin. The rest of the plane belongs to it.
  QORListPtrQORFace GetFlushFaces(const std::map<QORFace*, int, QORCellLess>& iOnSkins) const {
    QORBody* const body = _context->GetInputBody();
    // Each pair is stored both ways, so that the search below can cross the edge in either
    // direction.
    std::vector<std::pair<QORFace*, QORFace*>> flat;  // neighbours in one plane
    for (QOREdge* edge : body->GetEdges()) {
      QORListPtrQORCell faces;
      QORMathPlane planes[2];
      edge->GetBoundedCells(body, faces);
      if (faces.Size() != 2) continue;
      QORFace *const one = faces[1]->CastToFace(), *const other = faces[2]->CastToFace();
      QORListPtrQORFace both;
      both.Append(one), both.Append(other);
      // The cheaper tests come first: an edge between two faces that are already on skins can't
      // add anything, and planes are only computed for planar faces that meet smoothly.
      if ((iOnSkins.count(one) && iOnSkins.count(other)) || !QORAutoMidSurfaceAnalyzeUtil::AreFacesPlanar(both) ||
          QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(_context, edge, body) != 2)
        continue;
      if (QORAutoMidSurfaceBodyAnalyzer::GetFacePlane(_context, one, body, &planes[0]) == S_OK &&
          QORAutoMidSurfaceBodyAnalyzer::GetFacePlane(_context, other, body, &planes[1]) == S_OK &&
          QORAutoMidSurfaceAnalyzeUtil::ComparePlanes(_context, planes[0], planes[1]) == 1)
        flat.emplace_back(one, other), flat.emplace_back(other, one);
    }
    QORListPtrQORFace flush;
    // Passes repeat until one adds nothing, so whole chains are found whatever the order of the
    // pairs. If A is on a skin and the pair B to C comes before A to B, the first pass adds B, the
    // second C, and the third ends the loop.
    for (int before = -1; before < flush.Size();) {
      before = flush.Size();
      for (const auto& [from, to] : flat)
        if (!iOnSkins.count(to) && (iOnSkins.count(from) || flush.Locate(from))) flush.AppendUnique(to);
    }
    return flush;
  }
  QORkyvAutoMidSurfaceContext* const _context;
  std::map<QORFace*, Node*, QORCellLess> _nodeOf;
};

/// Faces that touch both sides of a wall and belong to none.
QORListPtrQORFace LateralFacesOf(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceFacesGroup* iGroup,
                                 const Skins& iSkins) {
  QORListPtrQORFace sides[2], around[2], lateral;
  for (const int i : {0, 1}) {
    iGroup->GetSmoothFaces(i + 1, sides[i]);
    QORGMLumoShapeUtilities::GetConnectedFaces(iContext->GetInputBody(), sides[i], around[i]);
  }
  // A neighbour that has a node is part of a skin, not the end face of this wall, and stays out.
  for (QORFace* face : around[0])
    if (around[1].Locate(face) && !iSkins.GetNode(face)) lateral.Append(face);
  return lateral;
}

/// The cells of one place where two skins meet are connected.
std::vector<QORListPtrQORCell> PlacesOf(QORBody* iBody, const QORListPtrQORCell& iCells) {
  QORListPtrListPOfQORCell groups;
  QORGMLumoShapeUtilities::GetGroupsOfConnexCells(iBody, iCells, groups);
  std::vector<QORListPtrQORCell> places;
  // The lists behind the pointers are owned here: each is copied and then deleted.
  for (QORListPtrQORCell* group : groups) places.push_back(*group), delete group;
  return places;
}

// The key under which cells are gathered. Convexity is part of it, so two skins that meet convexly
// at one edge and concavely at another get separate arcs.
struct Meeting {
  Node *one, *other;
  int convexity;
  bool operator<(const Meeting& iOther) const {
    const auto key = [](const Meeting& iWhich) {
      return std::tuple(iWhich.one->GetNumber(), iWhich.other->GetNumber(), iWhich.convexity);
    };
    return key(*this) < key(iOther);
  }
};
// The node with the lower number comes first, so skins 7 and 3 give the same key as 3 and 7 and
// their cells land in one entry.
Meeting MakeMeeting(Node* iOne, Node* iOther, int iConvexity) {
  return iOne->GetNumber() < iOther->GetNumber() ? Meeting{iOne, iOther, iConvexity}
                                                 : Meeting{iOther, iOne, iConvexity};
}

// The flag is Edge even when the skins meet across faces. The dimension tells the two apart: 1 for
// edges, 2 for faces. The new arc passes to the caller.
Arc* MakeArc(QORkyvAutoMidSurfaceContext* iContext, const Meeting& iMeeting, const QORListPtrQORCell& iCells,
             short iDimension) {
  auto* const arc = new QORAutoMidSurfaceArc(iMeeting.one, iMeeting.other, Arc::Edge, iContext);
  arc->SetCells(iCells, iDimension);
  arc->SetEquivalentConvexity(iMeeting.convexity);
  return arc;
}

// Skins that touch directly are linked by the edges between them. Convexity is found edge by edge,
// and connected edges that agree in it become one arc.
void BuildTopoConnection(QORkyvAutoMidSurfaceContext* iContext, const Skins& iSkins, Arcs& ioArcs) {
  QORBody* const body = iContext->GetInputBody();
  std::map<Meeting, QORListPtrQORCell> meetings;
  for (QOREdge* edge : body->GetEdges()) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(body, faces);
    Node* const one = faces.Size() == 2 ? iSkins.GetNode(faces[1]) : nullptr;
    Node* const other = one ? iSkins.GetNode(faces[2]) : nullptr;
    // A null here covers an edge without exactly two faces as well as one with a face on no skin.
    // Edges inside a single skin link nothing.
    if (!other || one == other) continue;
    QORListPtrQOREdge single;
    single.Append(edge);
    int convexity = Arc::NoConvexity;
    QORAutoMidSurfaceGeoUtil::ComputeEdgesConvexity(iContext, single, convexity);
    meetings[MakeMeeting(one, other, convexity)].Append(edge);
  }
  for (const auto& [meeting, edges] : meetings)
    for (const QORListPtrQORCell& place : PlacesOf(body, edges)) ioArcs.Append(MakeArc(iContext, meeting, place, 1));
}

/// The edges at which faces begin at a skin, with the faces of that skin.
void ComputeSupportEdges(const QORListPtrQORCell& iFaces, Node* iNode, QORBody* iBody, QORListPtrQOREdge& ioEdges,
                         QORListPtrQORFace& ioSkin) {
  QORGMLumoShapeUtilities::GetCommonEdges(iFaces, iNode->GetSmoothSkin(), ioEdges);
  // Faces are kept in step with the edges: at edge n one is added only while fewer than n are
  // held. If both faces of the first edge are on the skin, only one is taken. This needs both
  // lists to be empty at the start.
  for (QOREdge* edge : ioEdges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iBody, faces);
    for (QORCell* face : faces)
      if (iNode->GetSmoothSkin().Locate(face) && ioSkin.Size() < ioEdges.Locate(edge))
        ioSkin.Append(face->CastToFace());
  }
}

// Fillets, chamfers and the faces of steps lie between two skins.
void BuildTopoConnection(QORkyvAutoMidSurfaceContext* iContext, const Skins& iSkins, const QORListPtrQORFace& iFree,
                         Arcs& ioArcs) {
  QORBody* const body = iContext->GetInputBody();
  std::map<Meeting, QORListPtrQORCell> meetings;
  for (QORFace* face : iFree) {
    QORListPtrQORFace around;
    Nodes nodes;
    face->GetNeighbours(body, around);
    for (QORFace* neighbour : around)
      if (Node* const node = iSkins.GetNode(neighbour)) nodes.AppendUnique(node);
    // A face beside one skin only, or at a corner of three, links no definite pair and makes no
    // arc.
    if (nodes.Size() == 2) meetings[MakeMeeting(nodes[1], nodes[2], Arc::NoConvexity)].Append(face);
  }
  for (const auto& [found, faces] : meetings)
    for (const QORListPtrQORCell& place : PlacesOf(body, faces)) {
      // The key in the map is constant, so a copy takes the convexity, which can only be computed
      // once the place is known.
      Meeting meeting = found;
      QORListPtrQOREdge edges[2];
      QORListPtrQORFace skins[2], between;
      ComputeSupportEdges(place, meeting.one, body, edges[0], skins[0]),
          ComputeSupportEdges(place, meeting.other, body, edges[1], skins[1]);
      QORGMLumoShapeUtilities::GetFaces(place, between);
      QORAutoMidSurfaceGeoUtil::ComputeConvexity(iContext, edges[0], skins[0], edges[1], skins[1], meeting.convexity,
                                                 &between, true);
      Arc* const arc = MakeArc(iContext, meeting, place, 2);
      // The first edges lie on the skin of the arc's first node and the second on that of the
      // other, as the arc was made from the same meeting.
      arc->SetSupportEdges(edges[0], edges[1]);
      ioArcs.Append(arc);
    }
}

// Edges on the border of the skin are left out; only those between two of its own faces are looked
// at.
QORListPtrQOREdge ComputeInnerSharpEdges(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iSkin) {
  QORListPtrQOREdge border, inner, sharp;
  QORGMLumoShapeUtilities::GetBorders(iSkin, border, &inner);
  for (QOREdge* edge : inner)
    if (QORAutoMidSurfaceTopoUtil::ComputeEdgeSharpness(iContext, edge, iContext->GetInputBody()) == 1)
      sharp.Append(edge);
  return sharp;
}

}  // namespace

// Skins come first, then an arc for each wall, and last the arcs for meetings. What neither a
// skin, a rim nor a wall's lateral face claims ends up in oRemaining, including the faces that
// link two skins.
long CreationUtil::BuildGraphInputs(QORkyvAutoMidSurfaceContext* iContext, const Groups& iGroups,
                                    const QORListPtrQORFace& iRims, Nodes& oNodes, Arcs& oArcs,
                                    QORListPtrQORFace& oRemaining) {
  if (!iContext || !iGroups.Size()) return E_INVALIDARG;
  if (!iContext->GetInputBody()) return E_FAIL;
  const Skins skins(iContext, iGroups);
  oNodes = skins.nodes, oArcs.RemoveAll();
  oRemaining = iContext->GetInputBody()->GetFaces();
  oRemaining.Remove(iRims);
  for (Node* node : oNodes) oRemaining.Remove(node->GetSmoothSkin());
  for (QORAutoMidSurfaceFacesGroup* group : iGroups) {
    QORListPtrQORFace sides[2];
    group->GetSmoothFaces(1, sides[0]), group->GetSmoothFaces(2, sides[1]);
    // After a failure here the output lists still hold the nodes and the arcs of the walls handled
    // before.
    if (!sides[0].Size() || !sides[1].Size()) return E_FAIL;
    Node *const one = skins.GetNode(sides[0]), *const other = skins.GetNode(sides[1]);
    if (!one || !other) return E_FAIL;
    // The faces go crosswise: each skin records what lies opposite it.
    one->AppendPairedFaces(sides[1]), other->AppendPairedFaces(sides[0]);
    auto* const arc = new QORAutoMidSurfaceArc(one, other, Arc::Pair, iContext);
    arc->SetFacesGroup(group);
    oArcs.Append(arc);
    const QORListPtrQORFace lateral = LateralFacesOf(iContext, group, skins);
    QORListPtrQOREdge rim;
    for (const QORListPtrQORFace& side : sides) QORGMLumoShapeUtilities::GetCommonEdges(lateral, side, rim);
    group->SetLateralFaces(lateral), group->SetLateralEdges(rim);
    // Lateral faces touch both skins of their wall. Left in the list, they would be taken below
    // for fillets linking these two skins.
    oRemaining.Remove(lateral);
  }
  BuildTopoConnection(iContext, skins, oArcs);
  // This must follow the loop over all walls, when the lateral faces of each have been taken out.
  BuildTopoConnection(iContext, skins, oRemaining, oArcs);
  return S_OK;
}

// Takes the lists from BuildGraphInputs. Nodes go in before the arcs that refer to them, and the
// first failure is returned at once.
long CreationUtil::BuildGraph(QORkyvAutoMidSurfaceContext* iContext, const Nodes& iNodes, const Arcs& iArcs,
                              QORAutoMidSurfaceGraph* ioGraph) {
  if (!iContext || !ioGraph || !iNodes.Size() || !iArcs.Size()) return E_INVALIDARG;
  if (const long result = ioGraph->AddNodes(iNodes); FAILED(result)) return result;
  if (const long result = ioGraph->AddArcs(iArcs); FAILED(result)) return result;
  for (Node* node : iNodes) {
    // Inner sharp edges are recorded only for a skin with a single arc.
    if (node->GetNbNeighborArcs() != 1) continue;
    node->SetEdgesConnection(ComputeInnerSharpEdges(iContext, node->GetSmoothSkin()));
  }
  for (const Arc* arc : iArcs) {
    Node *one, *other;
    // Only arcs made from a wall carry a faces group; those for meetings are skipped.
    if (!arc || !arc->GetFacesGroup()) continue;
    arc->GetNodes(one, other);
    // The first node was made from side 1 of the wall and the second from side 2, hence the two
    // flags.
    arc->GetFacesGroup()->SetIsSelfConnectedFaces(one->IsSelfConnected());
    arc->GetFacesGroup()->SetIsSelfConnectedFacesPaired(other->IsSelfConnected());
  }
  if (iContext->_Debug.IsDebugGraphActive())
    QORVUXOutput::GetOut() << "\nGraph characteristics : \n      - number of nodes : " << ioGraph->GetNumberOfNodes()
                           << "\n      - number of arcs : " << ioGraph->GetNumberOfArcs() << "\n\n";
  return S_OK;
}
