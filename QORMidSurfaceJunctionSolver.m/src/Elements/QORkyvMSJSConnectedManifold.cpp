/*
 * Joins skins that hang together into one body. BuildManifoldBody comes first: it grows and
 * bridges their borders in one join, replaces growth that met nothing by surfaces, rates the
 * connections and records the seams and junction wires. Fill then closes gaps where junctions end,
 * Simplify merges faces that the run has split, and PartWhatIsNotTied cuts the result up again
 * where skins have no tie. These later steps share the bodies stored in the manifold. The join
 * operator lives only through the build, so shares, seams and lateral edges have to be read from
 * it there.
 */
#include "QORkyvMSJSConnectedManifold.h"

#include <cmath>

#include "Base/Trace.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Manifold = QORkyvMSJSConnectedManifold;
QORVUXImplementMetaClass(QORkyvMSJSIntersection, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSConnectedManifold, QORkyvMSJSConnectedElement);

Manifold::QORkyvMSJSConnectedManifold(QORkyvMSJSContext* iContext,
                                      const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>& iMinimalSkins,
                                      const QORMSJSSet<QORkyvMSJSBlendConnectionsSet>& iBlendConnectionsSets)
    : QORkyvMSJSConnectedElement(iContext, QORkyvMSJSContext::ConnectedManifold),
      _MinimalSkins(iMinimalSkins),
      _BlendConnectionsSets(iBlendConnectionsSets) {
  // As children the skins give the manifold its status, and a change in one of them clears it.
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) AddChild(skin);
}

Manifold::~QORkyvMSJSConnectedManifold() {
  // Goes through the context, which therefore has to be alive still: it deletes its chains at the
  // start of its own destructor for this reason.
  QORMSJSTopoUtil::RemoveIntermediateBodies(_Context, {_Parts.begin(), _Parts.end()});
  QORMSJSTopoUtil::RemoveIntermediateBodies(_Context, {_ManifoldBody, _FilledBody, _SimplifiedManifoldBody});
}

// Borders that were to go on until they meet, and do not, are joined by a surface instead.
long Manifold::BuildManifoldBody() {
  long code = S_OK;
  std::unique_ptr<QORSkinJoin> join = Join(code);
  // The first join is also the test of which borders meet: the shares that it reports decide
  // whether a second one is needed.
  if (BlendWhatDoesNotMeet(*join)) {
    // The first body would otherwise stay behind when the second join overwrites the pointer.
    // Setting it to null makes sure that a second join without result is seen as a failure.
    QORMSJSTopoUtil::RemoveIntermediateBodies(_Context, {_ManifoldBody});
    _ManifoldBody = nullptr;
    join = Join(code);
  }
  // There is no third join: what still does not meet after the second shows in the status of its
  // connections.
  SetConnectionsStatus(*join);
  if (_ManifoldBody) ComputeIntersections(*join);
  // A code other than S_OK is passed on even when there is a body; without a body the answer is
  // E_FAIL whatever the operator said.
  return _ManifoldBody ? code : E_FAIL;
}

std::unique_ptr<QORSkinJoin> Manifold::Join(long& oCode) {
  QORListPtrQORPersistentBody inputs;
  QORListPtrQORBody skins;
  QORMSJSSet<QORkyvMSJSConnection> bridged;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) {
    // Operator and infrastructure get the same bodies in the same order, one as plain bodies, the
    // other as persistent ones.
    inputs.Append(skin->GetBaseBody());
    skins.Append(skin->GetBaseBody()->GetBody());
  }
  auto join =
      std::make_unique<QORSkinJoin>(_Context->GetFactory(), QORTopData(_Context->GetSoftwareConfiguration()), skins);
  join->SetSimplify(false);  // a step of its own, which may be switched off
  for (QORkyvMSJSBlendConnectionsSet* set : _BlendConnectionsSets) {
    join->Bridge(set->GetBorders());
    // Borders on both sides of a surface count as bridged, except one that others are led to: it
    // still has to go on until it meets the other main ones.
    for (const auto* connections : {&set->GetConnections(), &set->GetFacingConnections()})
      for (QORkyvMSJSConnection* connection : *connections)
        if (!connection->GetJunction()->AwaitsLed(connection)) bridged.Insert(connection);
  }
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (const auto& growth : skin->GetExtrapolEdges(bridged)) {
      // Growth is asked for edge by edge, since each edge comes with a length of its own.
      QORListPtrQOREdge edge;
      edge.Append(growth.edge);
      join->Grow(edge, growth.length);
    }
  oCode = _Context->GetPersistentCellInfra().RunTopOperator(join.get(), inputs, _ManifoldBody, _Context);
  // The operator is handed back because the caller still asks it for shares, seams and lateral
  // edges.
  return join;
}

namespace {

// How much of a connection's border has reached other skins, or one of them.
double ShareOf(const QORkyvMSJSConnection& iConnection, const QORSkinJoin& iJoin, const QORBody* iSkin = nullptr) {
  double reached = 0, whole = 0;
  for (QOREdge* edge : iConnection.GetConnectionWire()) {
    // Weighted by length: an edge of 30 that has reached wholly and one of 10 that has reached by
    // half give 35 / 40 = 0.875.
    reached += iJoin.GetShare(edge, iSkin) * edge->GetLength();
    whole += edge->GetLength();
  }
  return whole > 0 ? reached / whole : 0;
}

// How much of a connection's border lies before that on the other side. What is beyond has nothing to meet.
double ShareBefore(const QORkyvMSJSContext* iContext, const QORkyvMSJSConnection& iConnection,
                   const QORkyvMSJSConnection& iFacing) {
  QORListPtrQORVertex ends;
  QORGMLumoShapeUtilities::GetExtremities(iFacing.GetConnectionWire(), ends);
  if (ends.Size() != 2) return 1;  // it runs round, or in several stretches
  double before = 0, whole = 0;
  for (QOREdge* edge : iConnection.GetConnectionWire()) {
    double places[2];
    for (int i : {0, 1}) {
      QORMathPoint end;
      ends[i + 1]->GetMathPoint(end);
      // An edge that lies wholly beyond the other border has both ends projected onto the same
      // point and adds nothing. On a straight border of 100, parametrised by length, ends at 20
      // and 80 give 60 / 100 = 0.6, also when it is made of two edges of 50.
      places[i] = QORMSJSTopoUtil::FindNearestPlace(iContext, edge, end);
    }
    before += std::abs(places[1] - places[0]);
    whole += edge->GetLength();
  }
  return whole > 0 ? before / whole : 1;
}

constexpr double kAll = 0.98, kNothing = 0.02;  // what misses at the ends is the play of borders at a corner

}  // namespace

// Only where both borders went farther than the gap between them: else they were to stay apart. Nor does a surface lead
// from a border to itself, as of a wall that was recognised as its own neighbour.
bool Manifold::BlendWhatDoesNotMeet(const QORSkinJoin& iJoin) {
  // Collected first and converted after the loop, so that the types asked for on the way stay as
  // they were for this join.
  QORMSJSSet<QORkyvMSJSJunction> failed;
  for (const QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (QORkyvMSJSConnection* connection : skin->GetConnections()) {
      QORkyvMSJSConnection* const facing = connection->GetAssociatedConnection();
      QORkyvMSJSJunction* const junction = connection->GetJunction();
      const bool awaitsLed = junction->AwaitsLed(connection);
      // A side given by faces has no border that a surface could lead to. Two borders of an L, or
      // a main border to which others are led, are the cases that were to meet by growing.
      if (!facing || !(junction->IsLType() || awaitsLed) || facing->IsFaceConnection() ||
          QORMSJSTopoUtil::HoldAny(connection->GetConnectionWire(), facing->GetConnectionWire()))
        continue;
      const double length = junction->GetMaxExtrapolationLength();
      // The associated distance is what each border has to go to meet at a right angle, so times
      // the root of 2 it is the gap. With a gap of 10 that distance is about 7.07: a length of 6
      // is within reach, as 12 > 10, one of 4 is not. No length given counts as within reach.
      const bool isWithinReach = awaitsLed || length <= 0 || 2 * length > M_SQRT2 * connection->GetAssociatedDistance();
      // Insert fails for the second connection of the pair, which keeps the same surface from
      // being asked for twice. Its place in the condition matters: a main border that awaits
      // others is still entered as failed, but gets no new set here.
      if (isWithinReach && ShareOf(*connection, iJoin) < kNothing && ShareOf(*facing, iJoin) < kNothing &&
          failed.Insert(junction) && !awaitsLed)
        _BlendConnectionsSets.push_back(new QORkyvMSJSBlendConnectionsSet(_Context, {connection}, {facing}));
    }
  for (QORkyvMSJSJunction* junction : failed) junction->ConvertExtrapolToBlend();
  return !failed.empty();
}

// A connection is well when nearly all of its border has reached another skin, or all that lies before the border on
// the other side has reached that: a wall may be wider than the one that it meets, or reach beyond it.
void Manifold::SetConnectionsStatus(const QORSkinJoin& iJoin) {
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (QORkyvMSJSConnection* connection : skin->GetConnections()) {
      // A status set earlier is kept, and a connection by faces has no border to measure.
      if (connection->IsFaceConnection() || connection->GetStatus() != QORMSJSNotRun) continue;
      // Without a joined body the share is 0, and each connection still to be rated becomes
      // failed.
      double share = _ManifoldBody ? ShareOf(*connection, iJoin) : 0;
      const QORkyvMSJSConnection* const facing = connection->GetAssociatedConnection();
      if (_ManifoldBody && facing && !facing->IsFaceConnection()) {
        // Enough for a wide wall that a narrow one meets: its own share is small, but the whole
        // border of the other has arrived. The skins are named by their base bodies, which are
        // those that the join was given.
        share = std::max(share, ShareOf(*facing, iJoin, skin->GetBaseBody()->GetBody()));
        const double before = ShareBefore(_Context, *connection, *facing);
        // Where next to nothing lies opposite, the division below would make a tiny contact look
        // complete. Otherwise a border that reaches the other by 0.6 of its length, with 0.6 lying
        // before it, comes to 1.
        if (before > kNothing)
          share =
              std::max(share, ShareOf(*connection, iJoin, facing->GetParentSkin()->GetBaseBody()->GetBody()) / before);
      }
      // A share of 0.01 is failed, 0.5 partial and 0.99 OK.
      connection->SetStatus(share < kNothing ? QORMSJSFailed : share < kAll ? QORMSJSPartial : QORMSJSOK);
    }
}

// What a border has grown by, or a surface that leads from it, hangs on its skin; at a seam another one begins. Where
// two have grown over each other in one surface, what both cover lies between seams: it goes to the one beside it.
Manifold::Owners Manifold::FindOwners(QORPersistentBody* iJoined, const QORListPtrQOREdge& iSeams) const {
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  Owners owners;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) {
    QORPersistentBody* const body = skin->GetBaseBody();
    QORListPtrQORPersistentFace names;
    QORListPtrQORFace faces;
    infra.GetListOfPersistentFacesInContainer(body->GetBody()->GetFaces(), body, names);
    // The persistent names find the faces of a skin again in the joined body, where the join may
    // have split them.
    infra.GetListOfPersistentFacesRepresentation(names, iJoined, faces);
    // The first skin to claim a face keeps it, since emplace does not overwrite.
    for (QORFace* face : faces) owners.emplace(face, skin);
  }
  // Gives the owner of a neighbour of the face, or null while none is known. Neighbours across a
  // seam do not count, unless covered pieces are looked for and just two faces meet at that seam.
  const auto findBeside = [&](QORFace* iFace, bool iIsCovered) -> QORkyvMSJSConnectedMinimalSkin* {
    QORListPtrQORCell border, around;
    iFace->GetCells(1, border);
    for (QORCell* edge : border) {
      QORListPtrQORCell there;
      edge->GetBoundedCells(iJoined->GetBody(), there);
      if (!iSeams.Locate(edge->CastToEdge()) || (iIsCovered && there.Size() == 2)) around.Append(there);
    }
    for (QORCell* face : around)
      if (const auto known = owners.find(face); known != owners.end()) return known->second;
    return nullptr;
  };
  QORListPtrQORFace left = iJoined->GetBody()->GetFaces();
  // The first pass spreads ownership without crossing a seam, the second hands out what is left
  // between seams. The order matters: crossing seams at once could give the growth of one skin to
  // the next.
  for (const bool isCovered : {false, true})
    for (int before = left.Size() + 1; left.Size() && left.Size() < before;) {
      // Sweeps go on while the last one has shortened the list; the start at one more than its
      // size lets the first sweep run.
      before = left.Size();
      // Walks over a copy, because faces are taken out of the list on the way.
      for (QORFace* face : QORListPtrQORFace(left))
        if (owners.contains(face))
          left.RemoveValue(face);
        else if (auto* const skin = findBeside(face, isCovered))
          owners.emplace(face, skin), left.RemoveValue(face);
    }
  // A face that no skin could be traced to is missing here, so a lookup has to allow for that.
  return owners;
}

void Manifold::ComputeIntersections(const QORSkinJoin& iJoin) {
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  const Owners owners = FindOwners(_ManifoldBody, iJoin.GetSeams());
  for (QOREdge* seam : iJoin.GetSeams()) {
    QORListPtrQORCell around;
    QORMSJSSet<QORkyvMSJSConnectedMinimalSkin> skins;
    seam->GetBoundedCells(_ManifoldBody->GetBody(), around);
    // Going through the skins and not through the faces enters each skin once, however many of its
    // faces meet at the seam.
    for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
      if (std::ranges::any_of(around, [&](QORCell* face) {
            const auto owner = owners.find(face);
            return owner != owners.end() && owner->second == skin;
          }))
        skins.Insert(skin);
    // The persistent edge lets later steps find this seam again in another body; the plain one
    // belongs to the body just joined.
    _Intersections.push_back(
        new QORkyvMSJSIntersection(_Context, infra.CreatePersistentEdge(_ManifoldBody, seam), seam, skins));
  }
  for (QOREdge* edge : iJoin.GetLateral()) _LateralEdges.Append(infra.CreatePersistentEdge(_ManifoldBody, edge));
  // Several connections share a junction, and the set has its wire computed once. This has to
  // happen before Fill, as the wire ends found here are what places of several junctions consist
  // of.
  QORMSJSSet<QORkyvMSJSJunction> junctions;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (QORkyvMSJSConnection* connection : skin->GetConnections()) junctions.Insert(connection->GetJunction());
  for (QORkyvMSJSJunction* junction : junctions)
    junction->ComputeJunctionWire(_ManifoldBody, iJoin.GetSeams(), iJoin.GetLateral());
}

// S_FALSE says that there was nothing to fill, either for want of a joined body or because no
// place has a gap in it; the statuses then stay as they are.
long Manifold::Fill(const QORMSJSSet<QORkyvMSJSMultiJunction>& iMultiJunctions) {
  if (!_ManifoldBody) return S_FALSE;
  QORListPtrQOREdge sides, open;
  std::vector<std::pair<QORkyvMSJSMultiJunction*, QORListPtrQOREdge>> gaps;
  for (QORkyvMSJSMultiJunction* place : iMultiJunctions)
    if (const QORListPtrQOREdge gap = place->GetGap(_ManifoldBody->GetBody());
        gap.Size() && _ManifoldBody->GetBody()->Contains(gap[1])) {
      // Neighbouring gaps may have an edge in common, which the filler is to get once.
      sides.AppendUnique(gap);
      gaps.emplace_back(place, gap);
    }
  if (gaps.empty()) return S_FALSE;
  // One run fills the gaps together; which of them it closed is told afterwards by the edges that
  // it left open.
  const long code = QORMSJSOpeUtil::RunAutoSkinFiller(_Context, _ManifoldBody, sides, _FilledBody, open);
  for (auto& [place, gap] : gaps) {
    // A single open edge is enough to make the gap failed, and a run without S_OK fails them all.
    // The failure is passed on to the connections of the junctions that end there.
    const bool isClosed = code == S_OK && !QORMSJSTopoUtil::HoldAny(open, gap);
    place->SetStatus(isClosed ? QORMSJSOK : QORMSJSFailed);
    if (!isClosed)
      for (const QORkyvMSJSJunctionExtremity* end : place->GetJunctionExtremities())
        UpdateStatusOfAll(end->GetJunction()->GetConnections(), QORMSJSFailed);
  }
  return code;
}

namespace {

// Round a tube two faces meet along two lines: these only keep it from closing on itself.
bool IsSeam(QOREdge* iEdge, QORBody* iBody) {
  QORListPtrQORFace faces;
  QORListPtrQOREdge common;
  QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, iEdge, iBody, faces);
  if (faces.Size() != 2) return false;
  QORGMLumoShapeUtilities::GetCommonEdges(faces[1], faces[2], common);
  // Two common edges that follow each other are one bent line between the faces, not a seam. Of
  // more than two, the first two decide.
  return common.Size() > 1 && !QORGMLumoShapeUtilities::AreConnected(common[1], common[2]);
}

}  // namespace

// Only what the run has parted becomes one again: faces that a skin came with stay apart, for their walls may differ.
long Manifold::Simplify() {
  if (!GetResultBody()) return E_FAIL;
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  QORListPtrQORPersistentEdge names;
  for (const QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) {
    QORBody* const body = skin->GetInitialBody()->GetBody();
    QORListPtrQOREdge border, inner;
    QORGMLumoShapeUtilities::GetBorders(body->GetFaces(), border, &inner);
    // Edges between the original faces of a skin are protected by their persistent names, taken
    // from its initial body, where they are still whole. Seams of tubes are left free to go.
    for (QOREdge* edge : inner)
      if (!IsSeam(edge, body)) names.Append(infra.GetExistingOrCreatePersistentEdge(skin->GetInitialBody(), edge));
  }
  for (const QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (const QORkyvMSJSConnection* connection : skin->GetConnections())
      if (!connection->GetJunction()->IsReal()) names.AppendUnique(connection->GetJunction()->GetJunctionWire());
  QORListPtrQOREdge edges;
  // Names from the initial bodies and the joined one are turned into edges of the current result,
  // the body that the simplification works on.
  infra.GetListOfPersistentEdgesRepresentation(names, GetResultBody(), edges);
  return QORMSJSOpeUtil::RunSimplify(_Context, GetResultBody(), edges, _SimplifiedManifoldBody);
}

QORListPtrQORPersistentBody Manifold::GetResultBodies() const {
  // Once there are parts, they stand in for the whole body.
  QORListPtrQORPersistentBody bodies = _Parts;
  if (!bodies.Size()) bodies.Append(GetResultBody());
  return bodies;
}

// A surface between skins of two parts stays with the first one.
void Manifold::PartWhatIsNotTied(const std::vector<SkinPair>& iTouching) {
  using Skin = QORkyvMSJSConnectedMinimalSkin;
  QORPersistentBody* const joined = GetResultBody();
  // One direction is enough, in the connection as in the list of touching pairs, whose order means
  // nothing.
  const auto areTied = [&](Skin* one, Skin* other) {
    return one->IsConnectedTo(other, true) || other->IsConnectedTo(one, true) ||
           std::ranges::any_of(iTouching, [&](const SkinPair& pair) {
             return pair == SkinPair(one, other) || pair == SkinPair(other, one);
           });
  };
  const auto groups = QORMSJSOpeUtil::MergeSetsSharingItems<Skin>(_MinimalSkins, areTied);
  // With a single group there is nothing to cut: _Parts stays empty and GetResultBodies gives the
  // whole body.
  if (!joined || groups.size() < 2) return;
  QORListPtrQORPersistentEdge wires;
  QORListPtrQOREdge seams;
  for (const QORkyvMSJSIntersection* intersection : _Intersections) wires.Append(intersection->GetResultWire());
  // The seams are looked up anew by name, because the result may be a later body than the one in
  // which they were found.
  _Context->GetPersistentCellInfra().GetListOfPersistentEdgesRepresentation(wires, joined, seams);
  std::vector<QORListPtrQORCell> parts(groups.size());
  // Each face follows its owner into the group of that skin, so grown borders and surfaces go
  // along with the skin that they hang on.
  for (const auto& [face, skin] : FindOwners(joined, seams))
    for (size_t i = 0; i < groups.size(); i++)
      if (groups[i].Contains(skin)) parts[i].Append(face);
  for (const QORListPtrQORCell& faces : parts)
    if (QORPersistentBody* const part = _Context->GetPersistentCellInfra().CreateExtractPersistentBody(joined, faces))
      _Parts.Append(part);
}

// Bodies that were not made are null and get no name, so this may be called at whatever stage the
// run has reached.
void Manifold::PutDebugNames() const {
  QORMSJSTopoUtil::PutDebugName(_Context, _ManifoldBody, "Manifold", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _FilledBody, "MultiJunctionFill", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _SimplifiedManifoldBody, "SimplifiedManifold", GetNumber());
}

void Manifold::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  QORMSJSDumpList(ioOut, "  Minimal Skins :", _MinimalSkins);
  // The bodies share one line, which is ended further down only if it was begun here.
  if (_ManifoldBody) ioOut << "  Manifold Body : " << QORVUXName(_ManifoldBody->GetBody());
  if (_SimplifiedManifoldBody) ioOut << " " << QORVUXName(_SimplifiedManifoldBody->GetBody());
  if (_ManifoldBody) ioOut << "\n";
  QORMSJSDumpList(ioOut, "  Intersections :", _Intersections);
}

void QORkyvMSJSIntersection::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Wire : " << QORVUXName(_Edge) << "\n";
  QORMSJSDumpList(ioOut, "  Intersection between :", _Skins);
}
