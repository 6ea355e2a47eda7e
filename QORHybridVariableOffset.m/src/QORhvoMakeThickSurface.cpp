/*
 * Turns the offset skin into a solid between the input skin and its offset. Failed faces and
 * values on both sides of the skin are refused first. ThickSurface then tries up to three ways in
 * turn: thickening by a single value, closing the space with walls between paired borders, and
 * thickening a little too far and cutting the surplus off with the offset. A way that fails gives
 * null and the next one starts from the same joined skin. Steps that succeed are gathered in one
 * journal, which reaches the caller's journal only once the solid exists, and the two face lists
 * follow the skin side and the offset side through them.
 */
#include <algorithm>

#include "Base/Trace.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Blend.h"
#include "Operators/Check.h"
#include "Operators/Fill.h"
#include "Operators/Simplify.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoInput.h"
#include "QORhvoResultSteps.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

using Context = QORhvoHybridVariableOffsetContext;

// Skins oriented like the base come first and the turned ones after them. JoinSkins counts on this
// order: it inverts the joined skin only if no area is oriented like the base.
QORListPtrQORBody QORhvoGetInputSkins(const Context& iContext) {
  QORListPtrQORBody skins, others;
  for (const QORhvoSubBodyOffset* area : iContext.GetInputSubBodies()) {
    QORBody* const skin = area->_FacesToRemove.Size() ? QORhvoUtilOperator::RunRemoveFacesInShell(
                                                            iContext, area->_BodyToOffset, area->_FacesToRemove)
                                                      : area->_BodyToOffset;
    // Removing faces may leave nothing of a skin, so null and bodies without domains are dropped.
    if (skin && skin->GetNbDomains()) (area->_OriVsBase == 1 ? skins : others).Append(skin);
  }
  skins.Append(others);
  return skins;
}

namespace {

// Callers go on as if this does not come back, so QORFail has to throw.
[[noreturn]] void Refuse(const Context& iContext, const char* iKey, const char* iTrace,
                         const QORListPtrQORCell& iPlaces) {
  QORhvoTrace() << "HybridVariableOffset Error -- " << iTrace << " Result of thick surface fails.\n";
  QORFail(iKey, iContext.GetFactory(), iPlaces);
}

// Both ends start at zero, so the range includes the skin itself: the values 2 and 3 give 0 to 3,
// not 2 to 3.
struct Range {
  double low = 0, high = 0;
  void Add(double iValue) { low = std::min(low, iValue), high = std::max(high, iValue); }
};

/// How far the offset goes on both sides. It may lie on one only.
Range GetValues(const Context& iContext) {
  const double resolution = iContext.GetResolution();
  Range range;
  auto addInput = [&](double iValue, QORBody* iInput) {
    range.Add(iValue);
    // Below level 2 a single input value of nearly nothing is refused, even if the others are
    // large: with a resolution of 0.001, a value of 0.0005 on one vertex is enough.
    if (iContext.GetPilot().ThickSurfaceLevel >= 2 || std::abs(iValue) >= resolution) return;
    QORListPtrQORCell cells;
    // Takes the cells of the input's own dimension, edges for a wire and vertices for a point, to
    // show where the value sits.
    iInput->GetCells(iInput->GetDomain(1)->GetDimension(), cells);
    Refuse(iContext, QORhvoThickWithoutValue, "There are null offset values.", cells);
  };
  for (const QORhvoSubBodyOffset* area : iContext.GetSubBodies())
    if (area->_OffsetKind == QORhvoSubBodyOffset::Constant) range.Add(area->_ConstantOffsetValueVsSubBody);
  for (const QORhvoInputWire* wire : iContext.GetInputWires())
    for (const double value : wire->GetValues()) addInput(value, wire->_WireBody);
  for (const QORhvoInputVertex* vertex : iContext.GetInputVertices()) addInput(vertex->_Value, vertex->_VertexBody);
  // Values that all vanish give the solid no side to stand on, so they are refused with the same
  // message as values on both sides. With a resolution of 0.001, 2 with -1 is refused, while 2
  // with -0.0005 passes this test.
  const bool isNull = range.high < resolution && range.low > -resolution;
  if (isNull || (range.high > resolution && range.low < -resolution))
    Refuse(iContext, QORhvoThickOnBothSides, "There are negative and positive offset values.", {});
  return range;
}

class ThickSurface {
 public:
  // The sides point to two lists of the caller: the first takes the faces on the skin, the second
  // those on the offset.
  ThickSurface(Context& ioContext, QORVUXJournalList* iOfOffset, QORListPtrQORFace* oSides)
      : _context(ioContext),
        _ofOffset(iOfOffset),
        _sides(oSides),
        _steps(new QORVUXJournalList(ioContext.GetConfiguration())) {}

  /// By one value the solid ends at its offset by itself, else walls between the borders close it. Where the offset has
  /// steps, or touches the skin, a solid that reaches a little beyond is cut by it. Null when that fails.
  QORBody* Run(QORBody* iOffset, const Range& iRange) {
    QORBody* const skin = JoinSkins();
    if (!skin) return nullptr;
    _context.AddBodyToClean(skin);
    // The end further from zero decides the side: 0 to 3 gives the value 3, and -2 to 0 gives -2.
    const bool isBelow = iRange.high < -iRange.low;
    const double value = isBelow ? iRange.low : iRange.high;
    QORBody* const even = IsEven(value) ? Thicken(skin, value) : nullptr;
    // Walls are also the next try when the even thickening fails.
    if (QORBody* const solid = even ? even : CloseWithWalls(skin, iOffset)) return solid;
    // A tenth of the value: much more would close bends that the offset leaves open.
    const double beyond =
        std::clamp(std::abs(value) / 10, 2 * _context.GetResolution(), 100 * _context.GetResolution());
    // With a resolution of 0.001 the excess lies between 0.002 and 0.1. A value of 3 would ask for
    // 0.3 and gets 0.1, so the solid reaches 3.1, or -3.1 on the other side.
    QORBody* const solid = Thicken(skin, isBelow ? value - beyond : value + beyond);
    _context.AddBodyToClean(solid);
    return solid ? Cut(solid, iOffset, isBelow ? -1 : 1) : nullptr;
  }
  // Gives up the journal, so it is to be called once and after Run, which still needs it.
  QORVUXJournalList* TakeJournal() { return _steps.release(); }

 private:
  std::unique_ptr<QORVUXJournalList> NewJournal() const {
    return std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
  }

  // A single area of another kind or with another value is enough to rule out thickening by one
  // value.
  bool IsEven(double iValue) const {
    const std::vector<QORhvoSubBodyOffset*> areas = _context.GetSubBodies();
    return std::all_of(areas.begin(), areas.end(), [&](QORhvoSubBodyOffset* area) {
      return area->_OffsetKind == QORhvoSubBodyOffset::Constant &&
             _context.AreSameValues(area->_ConstantOffsetValueVsSubBody, iValue);
    });
  }

  // The offset has moved each border along the normals there: straight lines from one to the other make the walls. A
  // skin without borders and its offset lie one in the other.
  QORBody* CloseWithWalls(QORBody* iSkin, QORBody* iOffset) {
    auto journal = NewJournal();
    QORGeoFactory* const factory = _context.GetFactory();
    const QORTopData data = _context.GetData(journal.get());
    auto close = [&](QORBody* iShell) {
      _context.AddBodyToClean(iShell);
      return QORhvoNeeded(QORhvoUtil::RunOnce(QORCreateCloseOperator(factory, data, QORhvoNeeded(iShell))));
    };
    QORBody* solid = nullptr;
    const auto error = QORTry([&] {
      const auto borders = PairBorders(iSkin, iOffset);
      if (borders.empty()) {
        QORBody *inner = close(iSkin), *outer = close(iOffset);
        _context.AddBodyToClean(inner), _context.AddBodyToClean(outer);
        // The offset may go inwards, in which case it is the smaller solid. The operation is given
        // the outer one first, so the order has to be settled by size.
        if (GetSize(inner) > GetSize(outer)) std::swap(inner, outer);
        solid = QORhvoUtil::RunOnce(QORPGMCreateDynBoolean(factory, data, 3, outer, inner));
        // Leaves only the lambda; the checks on the solid below still apply.
        return;
      }
      QORListPtrQORBody parts;
      parts.Append(iSkin);
      parts.Append(iOffset);
      for (const auto& [low, high] : borders) {
        auto wall = std::make_unique<QORTopBlend>(factory, data, low, high);
        wall->SetCouplingCurves(GetWays(low, high));
        parts.Append(QORhvoNeeded(QORhvoUtil::RunOnce(wall.release())));
        // The lists count from 1, so this is the wall just added.
        _context.AddBodyToClean(parts[parts.Size()]);
      }
      solid = close(QORhvoUtil::RunOnce(QORCreateNewTopAssemble(factory, data, parts)));
    });
    // A solid that is unsound or crosses itself is given up before the side lists or the gathered
    // journal have changed, so that Run can try the cut with a clean start.
    if (!solid || !solid->IsSound() || CrossesItself(solid)) return nullptr;
    for (int side : {0, 1}) {
      // Starts from the faces of the two skins and then replaces them by what the closing steps
      // made of them.
      _sides[side] = (side ? iOffset : iSkin)->GetFaces();
      QORhvoUtilJournal::ReplaceFaceListFromJournal(_sides[side], journal.get());
    }
    _steps->InsertJournal(journal.release());
    return solid;
  }

  /// Lines from the vertices of a border to where the offset has them.
  QORListPtrQORGeometry GetWays(QORBody* iLow, QORBody* iHigh) const {
    QORGeoFactory* const factory = _context.GetFactory();
    QORListPtrQORGeometry ways;
    QORListPtrQORCell vertices;
    iLow->GetCells(0, vertices);
    for (QORCell* vertex : vertices) {
      QORListPtrQORCell origins, images;
      // The border belongs to the joined skin, but the journal of the offset starts at the areas.
      // So the vertex is first traced back through the join and then forward through the offset.
      QORhvoUtilJournal::GetBeforeCellsFromJournal(vertex, _steps.get(), origins);
      origins.AppendUnique(vertex);
      for (QORCell* origin : origins) QORhvoUtilJournal::GetAfterCellsFromJournal(origin, _ofOffset, images);
      const auto image =
          std::ranges::find_if(images, [&](QORCell* cell) { return cell->CastToVertex() && cell->IsIn(iHigh); });
      // A vertex without an image on this border simply gets no line.
      if (image == images.end()) continue;
      QORMathPoint from, to;
      vertex->CastToVertex()->GetMathPoint(from), (*image)->CastToVertex()->GetMathPoint(to);
      // The refusal ends the whole attempt with walls, since this runs inside the QORTry of
      // CloseWithWalls, and Run goes on to the cut.
      if (from.DistanceTo(to) < _context.GetResolution()) QORhvoRefuse();  // no wall stands where it touches the skin
      QORBody* const way = factory->CreateWireBody(factory->CreateLine(from, to));
      _context.AddBodyToClean(way);
      ways.Append(way);
    }
    return ways;
  }

  bool CrossesItself(QORBody* iSolid) const {
    constexpr int kCrosses = 2;
    const std::unique_ptr<QORShellIntersectionChecker> checker(
        QORCreateShellIntersectionChecker(_context.GetFactory(), _context.GetData(), iSolid));
    checker->Run();
    // One crossing is enough to reject the solid; diagnoses of other types are passed over.
    for (int i = 0; i < checker->GetNbDiagnoses(); i++)
      if (checker->GetDiagnosis(i)->GetType() == kCrosses) return true;
    return false;
  }

  static double GetSize(QORBody* iBody) {
    QORMathBox box;
    iBody->GetBox(box);
    return box.GetDiagonal();
  }

  std::vector<std::pair<QORBody*, QORBody*>> PairBorders(QORBody* iSkin, QORBody* iOffset) const {
    std::vector<QORBody*> borders[2];
    for (int side : {0, 1}) {
      // A skin without borders has no boundary body and leaves its list empty.
      QORBody* const all = QORhvoUtilOperator::CreateBoundaryBody(_context, side ? iOffset : iSkin);
      for (int i = 1; all && i <= all->GetNbDomains(); i++)
        borders[side].push_back(QORhvoUtil::CreateBodyFromDomain(_context, all->GetDomain(i)));
    }
    // With equal counts the search below still finds a partner for the last border, so its result
    // can be dereferenced.
    if (borders[0].size() != borders[1].size()) QORhvoRefuse();
    // Adds the distances between the low corners and between the high corners of the boxes. A
    // square from (0,0,0) to (10,10,0) and its copy 2 higher give 2 + 2 = 4, while a hole from
    // (4,4,2) to (6,6,2) gives 6 + 6 = 12, so the square is paired with its copy.
    auto getGap = [](QORBody* iFirst, QORBody* iSecond) {
      QORMathBox first, second;
      iFirst->GetBox(first), iSecond->GetBox(second);
      return first.GetLow().DistanceTo(second.GetLow()) + first.GetHigh().DistanceTo(second.GetHigh());
    };
    std::vector<std::pair<QORBody*, QORBody*>> pairs;
    for (QORBody* border : borders[0]) {
      const auto nearest = std::min_element(borders[1].begin(), borders[1].end(), [&](QORBody* a, QORBody* b) {
        return getGap(border, a) < getGap(border, b);
      });
      pairs.emplace_back(border, *nearest);
      // A border that has been taken is no longer on offer, so no two walls end at the same one.
      // Earlier borders choose first.
      borders[1].erase(nearest);
    }
    return pairs;
  }

  QORBody* Thicken(QORBody* iSkin, double iValue) {
    auto journal = NewJournal();
    QORBody* const solid = QORhvoUtilOperator::RunThickSurface(_context, iSkin, 0, iValue, journal.get());
    if (!solid) return nullptr;
    QORListPtrQORFace lateral;
    // The faces are sorted into the two sides and the lateral ones; the lateral ones are not
    // passed on.
    QORhvoUtilJournal::FillListFromJournal(journal.get(), _sides[0], lateral, _sides[1]);
    _steps->InsertJournal(journal.release());
    return solid;
  }

  QORBody* Cut(QORBody* iSolid, QORBody* iOffset, int iSide) {
    auto journal = NewJournal(), skinJournal = NewJournal();
    // The split may put an extended skin in place of the cutter. Only such a new body is handed
    // over for cleaning here, as the offset itself is still the caller's result.
    QORBody* cutter = iOffset;
    QORBody* const cut = QORhvoUtilOperator::RunSplitWithSkinExtrapolation(_context, iSolid, cutter, iSide,
                                                                           journal.get(), skinJournal.get());
    if (!cut) return nullptr;
    if (cutter != iOffset) _context.AddBodyToClean(cutter);
    for (int side : {0, 1}) QORhvoUtilJournal::ReplaceFaceListFromJournal(_sides[side], journal.get());
    // The extension of the skin comes before the cut that uses it, so the journals go in by that
    // order.
    _steps->InsertJournal(skinJournal.release());
    _steps->InsertJournal(journal.release());
    return cut;
  }

  QORBody* JoinSkins() {
    const QORListPtrQORBody skins = QORhvoGetInputSkins(_context);
    if (!skins.Size()) return nullptr;
    const std::vector<QORhvoSubBodyOffset*> areas = _context.GetInputSubBodies();
    const bool isTurned =
        std::none_of(areas.begin(), areas.end(), [](QORhvoSubBodyOffset* area) { return area->_OriVsBase == 1; });
    auto journal = NewJournal();
    QORBody* joined = nullptr;
    const auto error = QORTry([&] {
      // A single skin is copied because Run hands the joined body over for cleaning, and the
      // area's own body must outlive that.
      joined = skins.Size() == 1
                   ? QORhvoUtil::CreateCopy(_context, skins[1])
                   : QORhvoUtilOperator::RunAssemble(_context, skins, 100 * _context.GetResolution(), journal.get());
    });
    if (!joined) return nullptr;
    // The search needs the journal of the join alone, so it has to come before that journal is
    // given up to the gathered steps.
    const QORListPtrQORCell seams = GetInnerBorderEdges(skins, joined, journal.get());
    _steps->InsertJournal(journal.release());
    if (isTurned) {
      QORListPtrQORBody from;
      from.Append(joined);
      _context.AddBodyToClean(std::exchange(joined, QORhvoUtil::CreateInverted(_context, joined)));
      _steps->ReportRun(from, joined);  // else the journal takes the skin for a result, in which its faces live on
    }
    // Simplification is optional: if it fails or changes nothing, the joined skin itself comes
    // back.
    return seams.Size() ? Simplify(joined, seams) : joined;
  }

  // Edges that only the division into areas has made.
  QORListPtrQORCell GetInnerBorderEdges(const QORListPtrQORBody& iSkins, QORBody* iJoined,
                                        QORVUXJournalList* iJournal) const {
    QORListPtrQORCell seams, base;
    if (!_context.volumicSimplificationMode || iSkins.Size() < 2) return seams;
    _context.GetInputBody()->GetCells(1, base);
    for (QORBody* skin : iSkins) {
      QORListPtrQORCell edges;
      skin->GetCells(1, edges);
      for (QORCell* edge : edges) {
        // Only a border of its own skin can be a seam, and an edge that the input body already has
        // is no product of the division.
        if (edge->CastToEdge()->GetNbUses(skin) != 1 || base.Locate(edge)) continue;
        QORListPtrQORCell images;
        QORhvoUtilJournal::GetAfterCellsFromJournal(edge, iJournal, images);
        // An edge that the join left alone has no image and stands for itself.
        if (!images.Size() && edge->IsIn(iJoined)) images.Append(edge);
        // The edge must have become exactly one edge, used at least twice in the joined skin.
        // Otherwise it is still open or was split, and is left as it is.
        if (images.Size() != 1 || !images[1]->CastToEdge() || images[1]->CastToEdge()->GetNbUses(iJoined) < 2) continue;
        QORListPtrQOREdge old;
        QORBody* const seam = QORhvoUtil::CreateDomainsBody(_context, images[1]);
        _context.AddBodyToClean(seam);
        QORhvoUtil::GetEdgesUnderWire(_context, seam, _context.GetInputBody(), old);
        // An edge of the input body may lie under the seam although it is another cell. Such a
        // seam is kept, and only one with nothing under it may be simplified away.
        if (!old.Size()) seams.AppendUnique(images[1]);
      }
    }
    return seams;
  }

  QORBody* Simplify(QORBody* iJoined, const QORListPtrQORCell& iSeams) {
    auto journal = NewJournal();
    QORBody* simple = nullptr;
    const auto error = QORTry([&] {
      const std::unique_ptr<QORTopSimplify> simplify(
          QORCreateTopSimplify(_context.GetFactory(), _context.GetData(journal.get()), iJoined));
      simplify->SetCellsToSimplify(iSeams);
      simplify->Run();
      simple = simplify->GetResult();
    });
    if (!simple || simple == iJoined) return iJoined;
    // The joined body is only put on the list for cleaning, since the gathered journal goes on
    // naming its cells.
    _context.AddBodyToClean(iJoined);
    _steps->InsertJournal(journal.release());
    return simple;
  }

  Context& _context;
  QORVUXJournalList* _ofOffset;  // from the areas to it
  QORListPtrQORFace* _sides;
  std::unique_ptr<QORVUXJournalList> _steps;
};

}  // namespace

void QORhvoMakeThickSurface(Context& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal,
                            QORListPtrQORFace oSides[2]) {
  if (!ioContext.thickSurfaceMode) return;
  const QORhvoTimer timer(ioContext, 3, "QORHybridVariableOffsetImp::RunThickSurface");
  // Faces whose offset failed would leave the solid incomplete, so the first area that has some
  // ends the operation and shows them.
  for (const QORhvoSubBodyOffset* area : ioContext.GetInputSubBodies()) {
    QORListPtrQORFace tricky;
    area->GetTrickyFaces(tricky, ioContext.partialResultMode);
    if (!tricky.Size()) continue;
    QORListPtrQORCell places;
    places.Append(tricky);
    Refuse(ioContext, QORhvoThickWithFailedFaces, "There are some faces with offset fails.", places);
  }
  ThickSurface thick(ioContext, ioJournal, oSides);
  // The values are checked before Run starts, so a refusal comes before the skins are joined.
  QORBody* const solid = thick.Run(ioResult, GetValues(ioContext));
  if (!solid) QORFail(QORhvoThickFails, ioContext.GetFactory());
  // The offset skin gives way to the solid only after success. Until then a failure leaves the
  // caller's result and journal as they were.
  ioContext.AddBodyToClean(std::exchange(ioResult, solid));
  ioJournal->InsertJournal(thick.TakeJournal());
}
