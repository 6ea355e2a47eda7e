/*
 * Joins the skins of a mid-surface body along the appended junctions and puts the outcome together
 * as one result body with its journal. A run merges and splits the inputs, turns them into
 * connections and junctions hung on skin elements, and then takes skins, manifolds and
 * multi-junctions through the geometry step by step. These elements refer to one another by raw
 * pointers and are created with the shared _Context, so chains and lists must be emptied together
 * before the next run. Status, success rate and edges are read afterwards from what the run left
 * in the members.
 */
#include "QORMidSurfaceJunctionSolverImpl.h"

#include <functional>

#include "Geometry/Factory.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "QORMidSurfaceJunctionSolverOpe.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

using Impl = QORMidSurfaceJunctionSolverImpl;
using JunctionInput = QORMidSurfaceJunctionInput;

Impl::QORMidSurfaceJunctionSolverImpl(QORGeoFactory* iFactory, QORBody* iMidSurface,
                                      QORSoftwareConfiguration* iConfiguration)
    : QORPersistentExtTopOperator(iFactory, iMidSurface, iConfiguration),
      _Context(std::make_unique<QORkyvMSJSContext>(iMidSurface, this)) {
  // The context has initialised its pilot by now, so its switch gives the default until
  // SetSimplifyMode is called.
  _SimplifyMode = _Context->_Pilot._Simplify != 0;
}
// The clean-up needs _Context and _InputSkins, so it runs in the body of the destructor, before
// the members are destroyed.
Impl::~QORMidSurfaceJunctionSolverImpl() { ForgetLastRun(); }

// Brings the object back to the state before a run. _AppendedJunctions is left alone, so a second
// run starts from the same inputs.
void Impl::ForgetLastRun() {
  // This has to come first, as it needs the input skins that are dropped from their list below.
  QORMSJSTopoUtil::RemoveIntermediateBodies(_Context.get(), {_InputSkins.begin(), _InputSkins.end()});
  // The bound is inclusive, so that the manifolds' chain is emptied too. After this the raw
  // pointers in the element lists must not be followed, and they are cleared below.
  for (int chain = 0; chain <= QORkyvMSJSContext::ConnectedManifold; chain++)
    _Context->GetChain(chain)->DeleteAllObjects();
  _Context->_NodesBuilt = 0;
  _Junctions.clear(), _InputSkins.RemoveAll(), _UntouchedSkins.RemoveAll();
  _MinimalSkins.clear(), _ContactSkins.clear(), _JunctionElts.clear(), _BlendConnectionsSets.clear();
  _Manifolds.clear(), _MultiJunctions.clear(), _ResultElements.clear();
  _JunctionEdges.RemoveAll(), _LateralJunctionEdges.RemoveAll();
}

void Impl::SetSimplifyMode(unsigned char iOn) {
  // The caller has a say only while the pilot's switch is 1. At 0 simplification stays off and at
  // another value, such as 2, it stays on, whatever is asked for here.
  if (_Context->_Pilot._Simplify == 1) _SimplifyMode = iOn;
}

// ------------------------------------------------------------------ the run

int Impl::RunPersistentOperator() {
  // The elements of an earlier run would otherwise mix with the new ones, as the steps below
  // append to the lists.
  ForgetLastRun();
  _Status = QORMSJSInterrupted;  // unless the run reaches its end
  const bool isAssembled = _Context->_Pilot._AssembleManifolds;
  // The order of this table is the order of the run; the numbers only name the points where it may
  // be interrupted and do not rise steadily, as 11701004 comes after 11701017. A step is done for
  // all skins or manifolds before the next one starts.
  const std::pair<int, std::function<void()>> steps[] = {
      {11701001,
       [&] {
         // The order matters: equal inputs are merged before they are split, the graph is built
         // from the inputs that remain, and connections can change their kind only once they all
         // exist.
         MergeJunctionInputs(), SplitJunctionInputs(), BuildElementGraph(), RetypeJunctionConnections();
         for (Skin* skin : _MinimalSkins) skin->ComputeEdgesToSubdivide();
       }},
      {11701002,
       [&] {
         for (Skin* skin : _MinimalSkins) skin->SubdivideConnectionEdges();
       }},
      {11701003,
       [&] {
         for (Skin* skin : _MinimalSkins) skin->BuildConnectionNodes();
       }},
      {11701006, [&] { BuildBlendConnectionsSets(); }},
      {11701007,
       [&] {
         // By now the nodes exist, which BuildBlendConnectionsSets compares to see where two
         // borders touch.
         for (Skin* skin : _MinimalSkins) skin->Extrapolate();
       }},
      {11701009,
       [&] {
         for (Skin* skin : _MinimalSkins) skin->Fill();
       }},
      {11701016, [&] { BuildManifolds(); }},
      {11701017,
       [&] {
         // With assembling switched off the manifolds still exist and group the skins, but no body
         // is built for them here.
         for (auto* manifold : _Manifolds)
           if (isAssembled) manifold->BuildManifoldBody();
       }},
      {11701004,
       [&] {
         // The multi-junctions come first: the second call hands them to their ends, and the
         // manifolds then fill them.
         BuildMultiJunctions(), BuildConnectionsAtExtremities();
         for (auto* manifold : _Manifolds) manifold->Fill(_MultiJunctions);
       }},
      {11701018,
       [&] {
         for (auto* manifold : _Manifolds)
           if (isAssembled && _SimplifyMode) manifold->Simplify();
         // Goes over the manifolds in a loop of its own, so that all of them are simplified before
         // any is parted, and runs even when simplification is off.
         for (auto* manifold : _Manifolds) manifold->PartWhatIsNotTied(_ContactSkins);
       }},
  };
  for (const auto& [checkpoint, step] : steps) {
    // Asked before each step. The throw leaves _Status at interrupted, and no result has been set
    // by this run.
    if (_Context->IsInterrupted(0, checkpoint, "QORMidSurfaceJunctionSolverImpl"))
      QORError::Throw(QORVUXInterruptCreation());
    step();
  }
  // NotRun serves as a mark here: GetStatus replaces it with the status worked out from
  // _ResultElements. A failed assembly is told by _Status, not by the return value, which is 0
  // either way.
  _Status = AssembleResult() == S_OK ? QORMSJSNotRun : QORMSJSFailed;  // in the first case it is asked of the elements
  WarnOfWhatStaysOpen();
  for (const Skin* skin : _MinimalSkins) skin->PutDebugNames();
  for (const auto* manifold : _Manifolds) manifold->PutDebugNames();
  return 0;
}

// ------------------------------------------------------------------ inputs

void Impl::MergeJunctionInputs() {
  // Compares each appended input with those kept so far. The first equivalent one is replaced in
  // its place by the merged input, and if there is none a copy is added. With A, B and a second A,
  // two inputs remain, the merged A in front. Working on copies leaves _AppendedJunctions as the
  // caller gave it.
  for (const JunctionInput& appended : _AppendedJunctions) {
    JunctionInput* merged = nullptr;
    for (auto& known : _Junctions) {
      // Older version levels keep the former comparison, so that their results do not change.
      if (_Context->_Pilot._Initialization >= 1)
        merged = known->IsEquivalentTo(appended);
      else
        known->IsEquivalentTo_DEPRECATED(appended, &merged, 2);
      if (!merged) continue;
      // The merged input must be an object of its own, as reset deletes the known one and takes
      // over the new one.
      known.reset(merged);
      break;
    }
    if (!merged) _Junctions.emplace_back(new JunctionInput(appended));
  }
  // Waits until equal inputs are merged, since a repeated half would make a group of three, which
  // is not joined.
  if (_Context->_Pilot._Initialization >= 1) MergeHalfJunctions();
}

namespace {

// A border that goes on, and the border of a hole over which it is to come: where the fill stands, 1 or 2; else 0.
int FillOfHalf(const JunctionInput& iInput) {
  // The two connections are numbered 1 and 2, so 3 - fill is always the other one: a fill at 2
  // needs an extrapolated border at 1.
  if (iInput.GetNbConnections() != 2) return 0;
  for (int fill : {1, 2})
    if (iInput.IsFillConnection(fill) && iInput.IsExtrapolConnection(3 - fill)) return fill;
  return 0;
}

bool HaveSameFill(const JunctionInput& iOne, const JunctionInput& iOther) {
  const int one = FillOfHalf(iOne), other = FillOfHalf(iOther);
  // An input that is not a half matches nothing, whatever its edges are.
  if (!one || !other) return false;
  const QOREdgeHashTable &edges = iOne.GetConnectionEdges(one), &others = iOther.GetConnectionEdges(other);
  bool areSame = edges.Size() == others.Size();
  // With equal sizes it is enough to find the edges of one side in the other; their order does not
  // matter.
  for (int i = 1; i <= edges.Size() && areSame; i++) areSame = others.Contains(edges[i]);
  return areSame;
}

}  // namespace

// Walls on both sides of a hole come as two junctions with the same fill. Together they are one, the fill in its
// middle.
void Impl::MergeHalfJunctions() {
  std::vector<JunctionInput*> inputs;
  for (auto& junction : _Junctions) inputs.push_back(junction.get());
  auto areHalves = [](JunctionInput* one, JunctionInput* other) { return HaveSameFill(*one, *other); };
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<JunctionInput>(inputs, areHalves)) {
    // A middle has two sides, so three or more inputs that share a fill stay apart, as does one
    // alone.
    if (group.size() != 2) continue;
    JunctionInput &whole = *group[0], &half = *group[1];
    // fill is a position in whole and border one in half, so 3 - border is the fill of half. If
    // whole has its fill at 2 and half has it at 1, then fill and border are both 2.
    const int fill = FillOfHalf(whole), border = 3 - FillOfHalf(half);
    // Flags and length of the fill are set before the border is added: a border put in at position
    // 1 moves the fill from 1 to 2, and the index would no longer fit.
    whole.SetMainConnection(fill, whole.IsMainConnection(fill) | half.IsMainConnection(3 - border));
    whole.SetExtrapolationLength(fill,
                                 std::max(whole.GetExtrapolationLength(fill), half.GetExtrapolationLength(3 - border)));
    QORListPtrQOREdge edges;
    half.GetConnectionEdges(border, edges);
    // The border goes to the far side of the fill: at 3 if the fill is second, at 1 if it is
    // first. Either way the order becomes border, fill, border.
    whole.AddConnection(edges, half.GetExtrapolationLength(border), QORMSJSExtrapol, half.IsMainConnection(border),
                        fill == 1 ? 1 : 3);
    whole.SetCyclic(whole.IsCyclic() | half.IsCyclic());
    whole.SetJunctionWithContact(whole.IsJunctionWithContact() | half.IsJunctionWithContact());
    whole.SetTrueJunction(whole.IsTrueJunction() | half.IsTrueJunction());
    // Deletes half, so this stays the last use of it. The other pointers in inputs remain good, as
    // only the owners move within _Junctions.
    std::erase_if(_Junctions, [&](auto& junction) { return junction.get() == &half; });
  }
}

// Where a window runs through a step, a surface leads from border to border on either side of it.
void Impl::SplitJunctionInputs() {
  // The parts are collected apart, because adding to _Junctions while erase_if walks over it would
  // break the walk. An input that was split is dropped, its parts go to the end, and they are not
  // split again.
  Inputs parts;
  std::erase_if(_Junctions, [&](auto& junction) {
    return QORMSJSTopoUtil::SplitJunctionInputByEdgeGroups(_Context.get(), *junction, GetInputBody(), parts) == S_OK;
  });
  std::ranges::move(parts, std::back_inserter(_Junctions));
}

// ------------------------------------------------------------------ elements

namespace {

// Where nobody said which borders are the main ones: those that surfaces lead to, or else those that they lead from.
void ChooseMainConnections(JunctionInput& ioInput) {
  const int count = ioInput.GetNbConnections();
  // One main connection set by the caller is enough to leave all of them as they are.
  for (int i = 1; i <= count; i++)
    if (ioInput.IsMainConnection(i)) return;
  // If the input has no blend connection of either sort, no connection becomes a main one.
  const bool hasTargets = ioInput.HasBlendTargetConnections();
  for (int i = 1; i <= count; i++)
    ioInput.SetMainConnection(i, hasTargets ? ioInput.IsBlendTargetConnection(i) : ioInput.IsBlendConnection(i));
}

}  // namespace

// Each pair of neighbours round a junction has connections of its own, and so has each pair of skins on which they lie.
void Impl::BuildElementGraph() {
  // The body is cut into one body per domain first, because FindPlaces looks for the borders in
  // these skins.
  QORkyvBodyUtil::ExplodePersistentBodyPerDomain(GetInputPersistentBody(), _InputSkins);
  for (auto& input : _Junctions) {
    ChooseMainConnections(*input);
    // Four connections give four pairs in a ring and three otherwise. Two connections are one pair
    // even in a ring, since going round would only repeat it.
    const int count = input->GetNbConnections(), pairs = input->IsCyclic() && count >= 3 ? count : count - 1;
    // Shared by all pairs of this input; CreateConnection makes it with the first connection it
    // creates.
    QORkyvMSJSJunction* junction = nullptr;
    // A single connection has no pair but still gets one turn, with its second side empty. An
    // input without connections gets none.
    for (int pair = 1; pair <= std::max(pairs, 1) && count; pair++) {
      std::vector<Place> places[2] = {FindPlaces(*input, pair)};
      if (count > 1) places[1] = FindPlaces(*input, pair + 1);
      // Both counts are at least 1, so a side that lies on no skin does not keep the other from
      // getting its connections.
      const size_t others = std::max<size_t>(places[1].size(), 1), all = std::max<size_t>(places[0].size(), 1) * others;
      for (size_t i = 0; i < all; i++) {
        // Runs through all combinations of places. With 2 and 3 places there are 6, and i = 4
        // gives 4 / 3 = 1 and 4 % 3 = 1, the second place on both sides.
        const size_t which[] = {i / others, i % others};
        QORkyvMSJSConnection* connections[2] = {};
        Skin* skins[2] = {};
        for (int side : {0, 1})
          if (which[side] < places[side].size()) {
            const Place& place = places[side][which[side]];
            // Set even if the blend is skipped below, so that the facing connection still learns
            // which skin it looks at.
            skins[side] = GetMinimalSkin(place.body);
            // A surface leads to one skin only; on others the border goes on like any.
            const bool isBlend = input->IsBlendConnection(pair + side);
            // The blend was already made when the other side stood at its first place; going on
            // would make it again for each further one.
            if (isBlend && which[1 - side] > 0) continue;
            connections[side] = CreateConnection(*input, pair + side, place, !isBlend || which[side] == 0, junction);
          }
        // A separate loop, since both sides must have been handled before they are tied. A
        // connection may face a skin that has no connection of its own, and then gets null for it.
        for (int side : {0, 1})
          if (connections[side] && skins[1 - side])
            connections[side]->SetAssociatedSkin(skins[1 - side], connections[1 - side]);
        // Noted per combination of places, so the same two skins can appear more than once.
        if (input->IsJunctionWithContact() && skins[0] && skins[1]) _ContactSkins.push_back({skins[0], skins[1]});
      }
    }
  }
  // Skins that no junction reached take no part in the steps, but AssembleResult puts them back
  // into the result.
  for (QORPersistentBody* skin : _InputSkins)
    if (std::ranges::none_of(_MinimalSkins, [skin](Skin* known) { return known->GetInitialBody() == skin; }))
      _UntouchedSkins.Append(skin);
}

// There is one element per input skin, found by its body's address, so connections of different
// junctions on that skin meet in the same element.
QORkyvMSJSConnectedMinimalSkin* Impl::GetMinimalSkin(QORPersistentBody* iSkin) {
  const auto known = std::ranges::find(_MinimalSkins, iSkin, &Skin::GetInitialBody);
  if (known != _MinimalSkins.end()) return *known;
  _MinimalSkins.push_back(new Skin(_Context.get(), iSkin));
  return _MinimalSkins.back();
}

// The inputs name edges and faces of the whole input body, while the skins are bodies of their
// own. Persistent names link the two, so the cells are turned into names first and then looked for
// in _InputSkins. An edge that gets no name is left out.
std::vector<Impl::Place> Impl::FindPlaces(const JunctionInput& iInput, int iConnection) {
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  QORListPtrQOREdge edges;
  QORListPtrQORFace faces;
  iInput.GetConnectionEdges(iConnection, edges);
  iInput.GetConnectionFaces(iConnection, faces);
  QORListPtrQORPersistentEdge edgeNames;
  QORListPtrQORPersistentFace faceNames;
  for (QOREdge* edge : edges)
    if (QORPersistentEdge* name = infra.CreatePersistentEdge(GetInputPersistentBody(), edge)) edgeNames.Append(name);
  infra.GetListOfPersistentFacesInContainer(faces, GetInputPersistentBody(), faceNames);
  return QORMSJSTopoUtil::RetrievePBodiesContainingCells(_InputSkins, edgeNames, faceNames);
}

// Faces only say which skin the others come to, unless a blend leads to them.
QORkyvMSJSConnection* Impl::CreateConnection(const JunctionInput& iInput, int iConnection, const Place& iPlace,
                                             bool iIsOfItsKind, QORkyvMSJSJunction*& ioJunction) {
  // The caller must expect null. No junction is made in that case either, so an input without
  // usable borders leaves nothing in _JunctionElts.
  if (!iPlace.edges.Size() && !iInput.IsBlendTargetConnection(iConnection)) return nullptr;

  const bool isFill = iInput.IsFillConnection(iConnection);
  Skin* const skin = GetMinimalSkin(iPlace.body);
  auto* const connection = new QORkyvMSJSConnection(_Context.get(), skin, iPlace.edges, iPlace.faces,
                                                    iInput.GetExtrapolationLength(iConnection), isFill);
  skin->AddConnection(connection);
  if (!ioJunction) {
    _JunctionElts.push_back(ioJunction = new QORkyvMSJSJunction(_Context.get()));
    // A single border leads to nothing, so it does not count as a real junction even if the input
    // says so.
    ioJunction->SetReal(iInput.IsTrueJunction() && iInput.GetNbConnections() > 1);
  }
  connection->SetJunction(ioJunction);
  // A border that is not of its kind is added as a plain one, and neither as a main one nor as a
  // blend, fill or extrapolation.
  if (!iIsOfItsKind) {
    ioJunction->AddConnection(connection);
    return connection;
  }
  // Being a main connection comes on top of the kind below. Of the kinds just one is taken, with
  // blend tested before extrapolation and fill.
  if (iInput.IsMainConnection(iConnection)) ioJunction->AddMainConnection(connection);
  if (iInput.IsBlendConnection(iConnection))
    ioJunction->AddBlendConnection(connection, iInput.IsBlendG1Connection(iConnection),
                                   iInput.IsBlendTargetConnection(iConnection));
  else if (iInput.IsExtrapolConnection(iConnection))
    ioJunction->AddExtrapolConnection(connection);
  else if (isFill)
    ioJunction->AddFillConnection(connection);
  else
    ioJunction->AddConnection(connection);
  return connection;
}

void Impl::RetypeJunctionConnections() {
  // All skins are searched before anything is converted, so what one conversion changes cannot
  // affect what is found on the next skin. The main connections are associated last, when the
  // kinds are settled.
  QORMSJSSet<QORkyvMSJSConnection> blends, fills, filledBlends;
  for (Skin* skin : _MinimalSkins) skin->FindOverlappingConnections(blends, fills, filledBlends);
  for (QORkyvMSJSConnection* connection : blends) connection->GetJunction()->ConvertBlendToExtrapol();
  for (QORkyvMSJSConnection* connection : fills) connection->GetJunction()->ConvertFillToExtrapol();
  for (QORkyvMSJSConnection* connection : filledBlends) connection->GetJunction()->ConvertBlendToFill();
  for (QORkyvMSJSJunction* junction : _JunctionElts) junction->AssociateMainConnections();
}

// ------------------------------------------------------------------ what surfaces lead from border to border

namespace {

// Two borders of one junction that a surface is to bridge. Which of them stands first may change
// while pairs are grouped.
struct Pair {
  QORkyvMSJSConnection *connection, *facing;
};

// Borders touch if they share a node object; this needs the nodes built in an earlier step.
bool Touch(const QORkyvMSJSConnection* iOne, const QORkyvMSJSConnection* iOther) {
  return std::ranges::any_of(iOne->GetNodes(), [&](auto* node) { return iOther->GetNodes().Contains(node); });
}

}  // namespace

// Where both borders go on round a corner into the next junction, one surface leads over the corner, too.
void Impl::BuildBlendConnectionsSets() {
  std::vector<Pair> pairs;
  for (QORkyvMSJSJunction* junction : _JunctionElts)
    for (auto& [connection, facing] : junction->GetBridgedConnections()) pairs.push_back({connection, facing});
  for (QORkyvMSJSJunction* junction : _JunctionElts)
    if (const auto round = junction->GetConnectionsRoundMidst(); !round.empty()) {
      // The first border is led to all the others together, so they form one set with it on one
      // side and the rest on the other.
      _BlendConnectionsSets.push_back(
          new QORkyvMSJSBlendConnectionsSet(_Context.get(), {round.front()}, {round.begin() + 1, round.end()}));
      _BlendConnectionsSets.back()->SetBarycentric();
    }
  std::vector<Pair*> all;
  // Points into pairs, which must not grow from here on.
  for (Pair& pair : pairs) all.push_back(&pair);
  auto goOn = [](Pair* one, Pair* other) {
    // The test may turn the second pair round, so that A to B and B to A both read A to B. It thus
    // changes what it compares, and the sets below rely on this to keep the borders of one skin on
    // one side.
    if (one->connection->GetParentSkin() != other->connection->GetParentSkin())
      std::swap(other->connection, other->facing);
    return one->connection->GetParentSkin() == other->connection->GetParentSkin() &&
           one->facing->GetParentSkin() == other->facing->GetParentSkin() &&
           Touch(one->connection, other->connection) && Touch(one->facing, other->facing);
  };
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<Pair>(all, goOn)) {
    QORMSJSSet<QORkyvMSJSConnection> own, facing;
    for (const Pair* pair : group) own.Insert(pair->connection), facing.Insert(pair->facing);
    _BlendConnectionsSets.push_back(new QORkyvMSJSBlendConnectionsSet(_Context.get(), own, facing));
  }
}

// ------------------------------------------------------------------ joined bodies

void Impl::BuildManifolds() {
  auto areJoined = [this](Skin* one, Skin* other) {
    // Connections are asked from both ends, and contacts are found in either order. Skins in
    // contact belong together even if no connection ties them.
    return one->IsConnectedTo(other) || other->IsConnectedTo(one) ||
           std::ranges::any_of(_ContactSkins, [&](auto& pair) {
             return pair == std::pair(one, other) || pair == std::pair(other, one);
           });
  };
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<Skin>(_MinimalSkins, areJoined)) {
    QORMSJSSet<QORkyvMSJSBlendConnectionsSet> blends;
    // A set goes with the group that holds its parent skin, so the groups must be known first.
    for (auto* set : _BlendConnectionsSets)
      if (group.Contains(set->GetParentSkin())) blends.push_back(set);
    _Manifolds.push_back(new QORkyvMSJSConnectedManifold(_Context.get(), group, blends));
  }
}

void Impl::BuildMultiJunctions() {
  std::vector<QORkyvMSJSJunctionExtremity*> ends;
  for (QORkyvMSJSJunction* junction : _JunctionElts)
    ends.insert(ends.end(), junction->GetWireExtremities().begin(), junction->GetWireExtremities().end());
  auto lieTogether = [](auto* one, auto* other) {
    // An end without an edge can only be compared by its vertex; two ends with edges lie together
    // if the edges are connected.
    if (!one->GetEdge() || !other->GetEdge()) return one->GetVertex() == other->GetVertex();
    return QORGMLumoShapeUtilities::AreConnected(one->GetEdge(), other->GetEdge()) != 0;
  };
  // An end that meets no other needs no gap closed and gets no multi-junction.
  for (const auto& group : QORMSJSOpeUtil::MergeSetsSharingItems<QORkyvMSJSJunctionExtremity>(ends, lieTogether))
    if (group.size() > 1) _MultiJunctions.push_back(new QORkyvMSJSMultiJunction(_Context.get(), group));
}

void Impl::BuildConnectionsAtExtremities() {
  // First the nodes work out what ends at them, for all skins; then the ends that meet others are
  // told their multi-junction.
  for (Skin* skin : _MinimalSkins)
    for (QORkyvMSJSConnectionNode* node : skin->GetNodes()) node->ComputeJunctionExtremities();
  for (QORkyvMSJSMultiJunction* place : _MultiJunctions)
    for (QORkyvMSJSJunctionExtremity* end : place->GetJunctionExtremities()) end->SetMultiJunction(place);
}

// A group that could not be joined leaves its skins as they are.
long Impl::AssembleResult() {
  QORListPtrQORPersistentBody bodies;
  for (QORkyvMSJSConnectedManifold* manifold : _Manifolds) {
    // A joined manifold counts as one element for the status; otherwise each of its skins counts
    // by itself.
    if (manifold->GetResultBody()) {
      bodies.Append(manifold->GetResultBodies());
      _ResultElements.Insert(manifold);
      continue;
    }
    for (Skin* skin : manifold->GetMinimalSkins()) {
      bodies.Append(skin->GetResultBody());
      _ResultElements.Insert(skin);
    }
  }
  bodies.Append(_UntouchedSkins);
  QORPersistentBody* result = nullptr;
  // A code other than 0 means failure. It returns before a result is set, and the run then reports
  // failed.
  if (const long code = QORMSJSTopoUtil::AssembleDomainsInOnePBody(_Context.get(), bodies, result)) return code;
  auto* const journal = new QORVUXJournalList(GetTopData().GetSoftwareConfiguration());
  QORListPtrQORPersistentBody inputs;
  inputs.Append(GetInputPersistentBody());
  // The journal tells how the cells of the result come from the input body, not from the skins it
  // was cut into.
  GetPersistentCellInfra().FillVUXJournal(result, journal, inputs);
  SetPersistentBodyResultAndLastJournalResult(result, journal);
  // Comes after the result is set, because it looks the edges up in the result body.
  ComputeJunctionEdges();
  return S_OK;
}

void Impl::ComputeJunctionEdges() {
  // Edges are gathered by persistent name and looked up in the final body, as the cells have
  // changed since the names were noted.
  QORListPtrQORPersistentEdge wires, lateral;
  for (QORkyvMSJSConnectedManifold* manifold : _Manifolds) {
    for (QORkyvMSJSIntersection* intersection : manifold->GetIntersections())
      wires.AppendUnique(intersection->GetResultWire());
    lateral.AppendUnique(manifold->GetLateralEdges());
  }
  for (auto& [names, edges] : {std::pair(&wires, &_JunctionEdges), std::pair(&lateral, &_LateralJunctionEdges)}) {
    QORListPtrQOREdge now;
    GetPersistentCellInfra().GetListOfPersistentEdgesRepresentation(*names, GetPersistentResultBody(), now);
    edges->AppendUnique(now);
  }
  // Goes backwards, as removing a position moves the later ones down. An edge used more than once
  // in the result is no free border any more.
  for (int i = _LateralJunctionEdges.Size(); i >= 1; i--)  // closed over since
    if (_LateralJunctionEdges[i]->GetNbUses(GetPersistentResultBody()->GetBody()) > 1)
      _LateralJunctionEdges.RemovePosition(i);
}

void Impl::WarnOfWhatStaysOpen() {
  auto addBorder = [this](const QORkyvMSJSConnection* connection, QORListPtrQOREdge& ioEdges) {
    // Leads back to edges of the input body, so the warning points at something the caller knows.
    GetPersistentCellInfra().GetListOfPersistentEdgesRepresentationByModificationAndCreationAncestors(
        connection->GetConnectionEdges(), GetInputPersistentBody(), ioEdges);
  };
  for (QORkyvMSJSJunction* junction : _JunctionElts) {
    QORListPtrQOREdge edges;
    for (QORkyvMSJSConnection* connection : junction->GetConnections())
      if (connection->GetStatus() != QORMSJSOK && connection->GetStatus() != QORMSJSNotRun)
        addBorder(connection, edges);
    if (edges.Size()) Warn(QORMSJSBordersNotJoined, edges);
  }
  for (QORkyvMSJSMultiJunction* place : _MultiJunctions) {
    if (place->GetStatus() != QORMSJSFailed) continue;
    QORListPtrQOREdge edges;
    // The gap itself has no input edges, so the borders of all junctions that end there are shown
    // instead.
    for (const QORkyvMSJSJunctionExtremity* end : place->GetJunctionExtremities())
      for (const QORkyvMSJSConnection* connection : end->GetJunction()->GetConnections()) addBorder(connection, edges);
    Warn(QORMSJSGapStaysOpen, edges);
  }
}

// ------------------------------------------------------------------ how it went

QORMSJSStatus Impl::GetStatus() {
  // Worked out at the first call after a run and kept in _Status. Without result elements there is
  // nothing to ask, and the status stays at not run.
  if (_Status == QORMSJSNotRun && !_ResultElements.empty())
    QORkyvMSJSAlgoElt::ComputeGlobalStatus(_ResultElements, _Status);
  return _Status;
}

double Impl::GetSuccessRate() {
  // The rate runs from 0 to 1. The starting value of -1 remains for a run that was interrupted or
  // did not take place.
  double rate = -1, weight = 0;
  const QORMSJSStatus status = GetStatus();
  // Only a partial result needs the elements' weighted rates; OK and failed are 1 and 0 by
  // definition.
  if (status == QORMSJSPartial) QORkyvMSJSAlgoElt::ComputeGlobalSuccessRate(_ResultElements, rate, weight);
  return status == QORMSJSOK ? 1 : status == QORMSJSFailed ? 0 : rate;
}

void Impl::GetSuccessRateByDomains(QORKYVHashMap<QORDomain, QORMSJSSuccessRate>& ioRates) {
  QORBody* const body = GetInputBody();
  for (int i = 1; i <= body->GetNbDomains(); i++)
    for (Skin* skin : _MinimalSkins)
      if (skin->GetInitialBody()->GetBody()->Contains(body->GetDomain(i)->GetCell(1)) && skin->GetSuccessRate() >= 0) {
        const QORMSJSSuccessRate now{skin->GetSuccessRate(), skin->GetLinearWeight()};
        // An entry from an earlier call is overwritten in place, so the map can be used again.
        if (QORMSJSSuccessRate* const known = ioRates.Locate(body->GetDomain(i)))
          *known = now;
        else
          ioRates.Insert(body->GetDomain(i), new QORMSJSSuccessRate(now));
      }
}
