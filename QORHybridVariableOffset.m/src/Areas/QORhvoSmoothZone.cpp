/*
 * Gathers areas into zones and leads each zone from its growth to its joined and cut result.
 * QORhvoSmoothZonesCreator forms the zones from the contacts between areas. A zone then grows its
 * base surface where contacts ask for it, joins the results of its areas and cuts them against its
 * neighbours, so RunJoin has to come before RunSplit. The contacts drive both growth and cutting,
 * and the journals of all steps are kept so that GetContactEdges can follow an input edge to its
 * images in the result.
 */
#include "QORhvoSmoothZone.h"

#include "Base/Trace.h"
#include "Operators/Intersect.h"
#include "Operators/SkinExtrapolation.h"
#include "QORhvoAnomaly.h"
#include "QORhvoConnectedConstantSubBodies.h"
#include "QORhvoConstraintsComputerIntermediary.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

QORhvoSmoothZone::~QORhvoSmoothZone() {
  // Both members can name the same body, which must be removed only once.
  if (_SplitResultBody != _AssembleResultBody) GetContext()->RemoveObject(_SplitResultBody);
  GetContext()->RemoveObject(_AssembleResultBody);
  GetContext()->AddBodyToClean(_LocalBaseSurface);
}

// Membership is stored in the areas, so the list is worked out anew at each call and follows the
// order of the context's chain.
std::vector<QORhvoSubBodyOffset*> QORhvoSmoothZone::GetSubBodies() const {
  std::vector<QORhvoSubBodyOffset*> areas = Main().GetSubBodies();
  std::erase_if(areas, [&](QORhvoSubBodyOffset* area) { return area->_SmoothZone != this || !area->IsToOffset(); });
  return areas;
}

// The body can be shared by several zones, as the creator gives one to all of them, so the
// destructor of a zone leaves it alone.
void QORhvoSmoothZone::SetSewnSurface(QORBody* iBody, const QORListPtrQORFace& iConstraintFaces) {
  _SewnSurfaceBody = iBody;
  _ConstraintFaces = iConstraintFaces;
}

// Gives 0 when no area was cut from a father, 1 when one was and all areas are of one kind, and 2
// when constant areas stand beside others. A constant child next to a variable area gives 2, two
// constant children give 1. RunSplit compares these states between neighbours.
int QORhvoSmoothZone::GetChildState() const {
  bool isPart = false, hasKind[2] = {false, false};
  for (const QORhvoSubBodyOffset* area : GetSubBodies()) {
    isPart |= area->_FatherSubBodyOffset != nullptr;
    hasKind[area->_OffsetKind == QORhvoSubBodyOffset::Constant] = true;
  }
  return isPart ? (hasKind[0] && hasKind[1] ? 2 : 1) : 0;
}

// ------------------------------------------------------------------ growing

void QORhvoSmoothZone::PrepareOffset() {
  const double least = GetContext()->GetResolution();
  // When no contact asks for more than the resolution, the areas keep their bodies and the sewn
  // surface they were given.
  if (std::none_of(_Contacts.begin(), _Contacts.end(), [&](const Contact& at) { return at.extrapolation > least; }))
    return;
  // The order matters: the local surface is built, then grown, then the areas take their
  // extrapolated bodies from it through its journal, and only then are the constraints computed on
  // it.
  ComputeLocalBaseSurface();
  ExtrapolateLocalBaseSurface();
  for (QORhvoSubBodyOffset* area : GetSubBodies())
    if (!area->_Prepared) area->ExtrapolateBody(_LocalBaseSurface, _LocalBaseSurfaceJournal.get());
  QORhvoConstraintsComputerIntermediary intermediary(&Main(), _LocalBaseSurface);
  intermediary.ComputeConstraints(this);
  // The joined body replaces the sewn surface set before; without one the earlier surface stays.
  if (intermediary.GetJoinedBody()) SetSewnSurface(intermediary.GetJoinedBody(), intermediary.GetConstantBorderFaces());
}

void QORhvoSmoothZone::ComputeLocalBaseSurface() {
  QORListPtrQORBody bodies;
  const std::vector<QORhvoSubBodyOffset*> areas = GetSubBodies();
  for (const QORhvoSubBodyOffset* area : areas) bodies.Append(area->_BodyToOffset);
  // The orientation below is read from the first area, so the zone must have one.
  QORhvoRequire(bodies.Size() > 0);
  _LocalBaseSurfaceJournal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  // A single body is copied, not used directly, because the local surface is later replaced and
  // cleaned while the area still needs its own body.
  QORBody* const joined =
      bodies.Size() == 1 ? QORhvoUtil::CreateCopy(*GetContext(), bodies[1])
                         : QORhvoUtilOperator::RunAssemble(*GetContext(), bodies, 100 * GetContext()->GetResolution(),
                                                           _LocalBaseSurfaceJournal.get());
  // The first area speaks for the whole zone: unless its orientation against the base is 1, the
  // joined body is inverted. The body before inversion is then only an intermediate one and is
  // handed over for cleaning.
  _LocalBaseSurface = areas[0]->_OriVsBase == 1 ? joined : QORhvoUtil::CreateInverted(*GetContext(), joined);
  if (_LocalBaseSurface != joined) GetContext()->AddBodyToClean(joined);
}

void QORhvoSmoothZone::ExtrapolateLocalBaseSurface() {
  QORhvoContext* const context = GetContext();
  std::vector<Contact> toGrow = _Contacts;
  std::erase_if(toGrow, [&](const Contact& at) { return at.extrapolation <= context->GetResolution(); });
  // Growth writes to a journal of its own, which is added to the zone's journal only on success,
  // so a failure leaves no trace of cells that do not exist.
  auto journal = std::make_unique<QORVUXJournalList>(context->GetConfiguration());
  QORSkinExtrapolThickPlus extrapol(_LocalBaseSurface, context->GetData(journal.get()));
  extrapol.SetPropagationMode(0);
  // Some edges may fail while the others grow, so a result can come together with tricky edges.
  extrapol.SetPartialExtrapolationAllowed(1);
  QORListPtrQOREdge all, tricky;
  for (const Contact& contact : toGrow) {
    QORListPtrQOREdge under;
    QORhvoUtil::GetEdgesUnderWire(*context, contact.wire, _LocalBaseSurface, under);
    if (under.Size()) extrapol.Append(under, contact.extrapolation);
    all.AppendUnique(under);
  }
  QORBody* grown = nullptr;
  const auto error = QORTry([&] {
    extrapol.Run();
    grown = extrapol.GetResult();
  });
  if (error) QORhvoTrace() << "HybridVariableOffset Error -- SkinExtrapol Operator Error.\n";
  extrapol.GetTrickyEdges(tricky);
  // Without any result, all the edges that were to grow count as not grown.
  if (!grown) tricky = all;
  // The warning is found again through the anomaly chain: GetContactEdges uses it to tell which
  // edges this zone failed to grow.
  if (tricky.Size()) new QORhvoAnomalyWarningExtrapolation(context, this, tricky);
  // The zone goes on with the surface as it was before growing.
  if (!grown) return;
  context->AddBodyToClean(std::exchange(_LocalBaseSurface, grown));
  _LocalBaseSurfaceJournal->InsertJournal(journal.release());
  if (context->modelerMode > 0) QORhvoUtil::PutNameAndColor(grown, "SZlocalBS.3", GetNumber());
}

// ------------------------------------------------------------------ constant areas that touch

std::vector<std::vector<int>> QORhvoGetConnectedSets(int iCount, const std::function<bool(int, int)>& iAreConnected) {
  // Each item starts in a set of its own, numbered by its rank, and joining two sets gives both
  // the lower number. With four items where 0 touches 2 and 2 touches 3, the numbers go from 0 1 2
  // 3 to 0 1 0 3 and then 0 1 0 0, which gives the sets 0 2 3 and 1. An item that touches nothing
  // forms a set alone.
  std::vector<int> set(iCount);
  for (int i = 0; i < iCount; i++) set[i] = i;
  for (int i = 0; i < iCount; i++)
    for (int j = i + 1; j < iCount; j++) {
      const auto [least, most] = std::minmax({set[i], set[j]});  // copies: what stands there is replaced
      // Items already in one set are not tested again, which saves contact tests that can be
      // costly.
      if (least != most && iAreConnected(i, j)) std::replace(set.begin(), set.end(), most, least);
    }
  std::vector<std::vector<int>> sets(iCount);
  for (int i = 0; i < iCount; i++) sets[set[i]].push_back(i);
  std::erase_if(sets, [](const std::vector<int>& one) { return one.empty(); });
  return sets;
}

void QORhvoSmoothZone::CreateConnectedConstantSubBodies() {
  QORhvoContext* const context = GetContext();
  std::vector<QORhvoSubBodyOffset*> areas = GetSubBodies();
  const size_t all = areas.size();
  // An area that already belongs to a group is left out, so calling this again does not group it
  // twice.
  std::erase_if(areas, [](QORhvoSubBodyOffset* area) {
    return area->_OffsetKind != QORhvoSubBodyOffset::Constant || area->_ConnectedConstantSubBodies;
  });
  // If every area of the zone is constant and not yet grouped, and the pilot allows it, the zone
  // itself is taken as the group and no intersection is computed.
  const bool isOneGroup = areas.size() == all && all >= 2 && context->GetPilot().BetterDistrictAndSector;
  auto touch = [&](int i, int j) {
    return QORTopologicalOperator(context->GetFactory(), context->GetData())
        .IsIntersecting(areas[i]->_BodyToOffset, areas[j]->_BodyToOffset);
  };
  for (const std::vector<int>&set :
       QORhvoGetConnectedSets(int(areas.size()), [&](int i, int j) { return isOneGroup || touch(i, j); })) {
    // An area that touches no other needs no group.
    if (set.size() < 2) continue;
    auto* const group = new QORhvoConnectedConstantSubBodies(&Main());
    for (int rank : set) group->AddSubBody(areas[rank]);
  }
}

// ------------------------------------------------------------------ results

void QORhvoSmoothZone::RunJoin() {
  QORListPtrQORBody results;
  // Areas with children are passed over, as are those without a cleaned body or a result. Two
  // areas can point to the same result, which must go into the assembly once.
  for (const QORhvoSubBodyOffset* area : GetSubBodies())
    if (!area->_ChildrenList.Size() && area->_CleanedBodyToOffset && !area->IsCleanedBodyEmpty() && area->GetResult())
      results.AppendUnique(area->GetResult());
  // The assembled body stays unset, and RunSplit then has nothing to cut.
  if (!results.Size()) return;
  _JoinJournal = std::make_unique<QORVUXJournalList>(GetContext()->GetConfiguration());
  // A lone result is copied so that the zone has a body of its own to remove in its destructor.
  _AssembleResultBody = results.Size() == 1
                            ? QORhvoUtil::CreateCopy(*GetContext(), results[1])
                            : QORhvoUtilOperator::RunAssemble(*GetContext(), results,
                                                              100 * GetContext()->GetResolution(), _JoinJournal.get());
  if (GetContext()->modelerMode > 0) QORhvoUtil::PutNameAndColor(_AssembleResultBody, "SZJoin", GetNumber());
}

void QORhvoSmoothZone::RunSplit() {
  const QORhvoHybridVariableOffsetContext& context = Main();
  std::vector<QORhvoSmoothZoneSplitter*> splitters;
  for (const Contact& contact : _Contacts) {
    const int mine = GetChildState(), theirs = contact.neighbour->GetChildState();
    // In mode 2 the growth is disregarded when one side has state 1 and the other is not 2: states
    // 1 and 0 force it, 1 and 2 do not.
    const bool isForced = context.multiConstantMode == 2 && ((mine == 1 && theirs != 2) || (theirs == 1 && mine != 2));
    const bool isNotGrown = isForced || contact.extrapolation <= context.GetResolution();
    // Several contacts can lead to the same neighbour, yet it gets one splitter, so later contacts
    // are merged into the one that exists.
    const auto known = std::find_if(splitters.begin(), splitters.end(), [&](const QORhvoSmoothZoneSplitter* one) {
      return one->_CuttingZone == contact.neighbour;
    });
    if (known == splitters.end()) {
      splitters.push_back(new QORhvoSmoothZoneSplitter(this, contact.neighbour, contact.convexity, isNotGrown));
      continue;
    }
    // Contacts of different convexity, say 0 and 1, turn the splitter's value into 2 for mixed. A
    // single contact that was not grown is enough to mark the whole splitter as such.
    if ((*known)->_ConvexityContact != contact.convexity) (*known)->_ConvexityContact = 2;
    (*known)->_NoExtrapolationCase |= isNotGrown;
  }
  // The splitters are created before this test, so they exist even for a zone without a body.
  if (!_AssembleResultBody) return;
  QORBody* current = _AssembleResultBody;
  // The splitters work one after another, each on what the one before has left in current.
  for (QORhvoSmoothZoneSplitter* splitter : splitters) splitter->Run(current);
  // Set only if a cut gave a new body, which keeps the joined body and the split one apart for the
  // destructor.
  if (current != _AssembleResultBody) _SplitResultBody = current;
  if (context.modelerMode > 0) QORhvoUtil::PutNameAndColor(_SplitResultBody, "SZSplit", GetNumber());
}

// Finds the edges of iBody that come from the contacts with iOther. Each contact wire gives edges
// on the input areas, and the combined journals lead from these to their images in the body.
void QORhvoSmoothZone::GetContactEdges(const QORhvoSmoothZone* iOther, QORBody* iBody,
                                       QORListPtrQORCell& oEdges) const {
  const QORhvoHybridVariableOffsetContext& context = Main();
  const short nulOffsetLevel = context.GetPilot().NulOffsetSplitter;
  oEdges.RemoveAll();
  QORVUXJournalList journal(context.GetConfiguration());
  // The journals are copied into a local one, so putting them together does not alter those of the
  // zone.
  TransferJournals(&journal);
  journal.Tass();

  // True if the neighbour reported this edge as one that it could not grow.
  auto wasNotGrown = [&](QORCell* edge) {
    for (QORhvoAnomaly* anomaly :
         context.GetChainMaster(QORhvoHybridVariableOffsetContext::Anomaly)->GetElements<QORhvoAnomaly>())
      if (auto* const warning = dynamic_cast<QORhvoAnomalyWarningExtrapolation*>(anomaly))
        if (warning->zone == iOther && edge->CastToEdge() && warning->ContainsTrickyEdge(edge->CastToEdge()))
          return true;
    return false;
  };
  for (const Contact& contact : _Contacts) {
    if (contact.neighbour != iOther) continue;
    // With the pilot level on, a single contact without extrapolation empties the list for this
    // neighbour, including edges already found.
    if (nulOffsetLevel && std::abs(contact.extrapolation) < context.GetResolution()) return oEdges.RemoveAll();
    QORListPtrQOREdge under;
    for (const QORhvoSubBodyOffset* area : GetSubBodies()) {
      // A constant area with an offset of practically zero does not move; below level 2 its edges
      // are left out.
      const bool stays = area->_OffsetKind == QORhvoSubBodyOffset::Constant &&
                         std::abs(area->_ConstantOffsetValueVsSubBody) <= context.GetResolution();
      if (nulOffsetLevel >= 2 || !stays)
        QORhvoUtil::GetEdgesUnderWire(context, contact.wire, area->_BodyToOffset, under);
    }
    for (QOREdge* edge : under) {
      QORListPtrQORCell images;
      QORhvoUtilJournal::GetAfterCellsFromJournal(edge, &journal, images);
      for (QORCell* image : images) {
        if (!image->IsIn(iBody)) continue;
        QORListPtrQORCell origins;
        QORhvoUtilJournal::GetBeforeCellsFromJournal(image, &journal, origins);
        // An image is dropped when its edge has several images and the image itself has several
        // origins, since it then does not belong to this edge alone. It is also dropped when its
        // only origin is an edge that the neighbour failed to grow.
        const bool isShared = images.Size() >= 2 && origins.Size() > 1;
        if (!isShared && !(origins.Size() == 1 && wasNotGrown(origins[1]))) oEdges.AppendUnique(image);
      }
    }
  }
}

// The journals are copied in the order of the steps, from growth through offset and join to split,
// so that the images of one step can be found as the origins of the next. A step that was not run
// has no journal and is skipped.
void QORhvoSmoothZone::TransferJournals(QORVUXJournalList* ioJournal) const {
  auto copy = [&](const QORVUXJournalList* journal) {
    if (journal) journal->Duplicate(ioJournal);
  };
  copy(_LocalBaseSurfaceJournal.get());
  for (const QORhvoSubBodyOffset* area : GetSubBodies()) copy(area->GetOffsetJournal());
  copy(_JoinJournal.get());
  copy(_SplitJournal.get());
}

void QORhvoSmoothZone::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  auto body = [&](const char* iName, QORBody* iBody) {
    // Bodies that were not built are left out, as they have no tag to print.
    if (iBody) ioOut << "  " << iName << " = tag" << iBody->GetPersistentTag() << "\n";
  };
  body("_LocalBaseSurface", _LocalBaseSurface), body("_SewnSurfaceBody", _SewnSurfaceBody);
  body("_AssembleResultBody", _AssembleResultBody), body("_SplitResultBody", _SplitResultBody);
  for (const Contact& contact : _Contacts)
    ioOut << "  ExtrapolWireBody = tag" << contact.wire->GetPersistentTag()
          << "\n  ExtrapolationValue = " << contact.extrapolation << "\n  ConvexityVsBaseSurf = " << contact.convexity
          << "\n  NeighbourZone = " << QORhvoAlgoEltRef{contact.neighbour, 5} << "\n";
}

// ------------------------------------------------------------------ all zones

void QORhvoSmoothZonesCreator::Run(const QORhvoConstraintsComputerIntermediary& iOfAllAreas) {
  using Area = QORhvoSubBodyOffset;
  std::vector<Area*> areas = _context.GetSubBodies();
  std::erase_if(areas, [](Area* area) { return !area->IsToOffset(); });
  // Variable areas and those in smooth contact with one come first and are grouped by smooth
  // contact; the remaining areas are grouped separately, so a zone never mixes the two.
  const auto rest = std::stable_partition(areas.begin(), areas.end(), [](Area* area) {
    return area->_OffsetKind == Area::Variable || area->_SmoothContactWithVariableSubBody;
  });
  CreateZones({areas.begin(), rest}, true);
  CreateZones({rest, areas.end()}, false);
  // At first all zones share the surface sewn for all areas; a zone that grows can replace it in
  // PrepareOffset.
  for (QORhvoSmoothZone* zone : _context.GetSmoothZones())
    zone->SetSewnSurface(iOfAllAreas.GetJoinedBody(), iOfAllAreas.GetConstantBorderFaces());
  QORhvoConstraintsComputerIntermediary(&_context, _context.GetInputBody()).ComputeSharpContacts();
}

void QORhvoSmoothZonesCreator::CreateZones(const std::vector<QORhvoSubBodyOffset*>& iAreas, bool iSmooth) {
  if (iAreas.empty()) return;
  std::unique_ptr<QORhvoConstraintsComputerIntermediary> intermediary;
  // A single area has no pair to compare, so the test below is never called and the null pointer
  // is not used.
  if (iAreas.size() > 1) {
    intermediary = std::make_unique<QORhvoConstraintsComputerIntermediary>(&_context, _context.GetInputBody());
    intermediary->ComputeAllContacts(iAreas);
  }
  for (const std::vector<int>&set : QORhvoGetConnectedSets(int(iAreas.size()), [&](int i, int j) {
         return intermediary->AreInContact(iAreas[i], iAreas[j], iSmooth);
       })) {
    // Each area ends up in exactly one zone, even when it touches no other.
    auto* const zone = new QORhvoSmoothZone(&_context);
    for (int rank : set) zone->AddSubBody(iAreas[rank]);
  }
}
