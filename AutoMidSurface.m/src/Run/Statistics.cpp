/*
 * Measures how well a run went, sets it beside expected values, and prints or streams it.
 * Compute() counts elements by category, weighs them into a success rate, and looks at faces and
 * open edges if there is a result body. The rate adds up each element's share of the total weight
 * times its own success, less a penalty for open edges. A value that could not be found stays -1,
 * which comparisons pass over and the stream marks as unknown. Writing and reading share one
 * description of the block, so that both keep the same order of fields.
 */
#include "Run/Statistics.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "AutoMidSurface/Graph.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Run/Operation.h"
#include "Topology/Attributes.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

using Counts = QORAutoMidSurfaceRunCounts;
using Element = QORkyvAutoMidSurfaceAlgoElt;
using Statistics = QORkyvAutoMidSurfaceStatistics;

namespace {

// Two decimals, halves rounded up: 0.12344 becomes 1234.4, then 1234, then 12.34.
double Percent(double iShare) { return std::floor(iShare * 10000 + 0.5) / 100; }

/// The category of junction sets of a pattern type; NbCategories for those that are counted only with all others.
Counts::Category CategoryOf(int iPatternType) {
  // These pattern types run in step with the categories from RibJunctions on: type 1 gives that
  // category itself, type 2 the next one. Moving a category within this range would count sets
  // under a wrong kind.
  if (iPatternType >= 1 && iPatternType <= 15) return Counts::Category(Counts::RibJunctions + iPatternType - 1);
  // Types with no category of their own, such as 16 and 18, end at NbCategories, which
  // CountElements() tests before it uses the value as an index.
  return iPatternType == 17   ? Counts::StructureJunctions
         : iPatternType == 19 ? Counts::YCyclicJunctions
         : iPatternType == 20 ? Counts::XCyclicJunctions
                              : Counts::NbCategories;
}

/// "5_BRANCH_BOTTOM_JUNCTIONS" reads as "5-BRANCH-BOTTOM JUNCTIONS".
std::string LabelOf(Counts::Category iWhich) {
  std::string label = Counts::GetKey(iWhich);
  // The last underscore has to become a blank first, as the next step turns all that remain into
  // hyphens.
  if (const size_t last = label.rfind('_'); last != label.npos) label[last] = ' ';
  std::replace(label.begin(), label.end(), '_', '-');
  return label;
}

const char* Compare(double iValue, double iExpected) {
  // An unknown value on either side gives no remark. Otherwise a gap of up to about 0.001 passes
  // as equal: against 0.95 a value of 0.9505 gets no remark, while 0.948 is below the reference.
  if (iValue == -1 || iExpected == -1) return "";
  constexpr double kSame = 0.001;
  return iValue < iExpected - kSame ? " ( < REFERENCE )" : iValue > iExpected + kSame ? " ( > REFERENCE )" : "";
}

// Gives the groups of faces of those pair arcs that are not parasites and have no zone object.
// They weigh in place of the zones that are missing. Without a graph the list is empty.
QORListPtrQORkyvAutoMidSurfaceAlgoElt FindWallsWithoutZone(const QORkyvAutoMidSurfaceContext* iContext) {
  QORListPtrQORkyvAutoMidSurfaceAlgoElt walls;
  if (const QORAutoMidSurfaceGraph* const graph = iContext->GetGraph())
    for (const QORAutoMidSurfaceArc* arc : graph->ListArcs())
      if (arc->GetFlag() == QORAutoMidSurfaceArc::Pair && !arc->IsParasite() && !arc->GetMinimalZoneBO())
        walls.Append(arc->GetFacesGroup());
  return walls;
}

// The cast is unchecked. A null operator stays null, which ComputeSuccessRate() tests for; the
// other callers need an operator.
QORAutoMidSurfaceOpeImpl* OperationOf(const QORkyvAutoMidSurfaceContext* iContext) {
  return static_cast<QORAutoMidSurfaceOpeImpl*>(iContext->GetOperator());
}

}  // namespace

Statistics::QORkyvAutoMidSurfaceStatistics(QORkyvAutoMidSurfaceContext* iContext, double iSuccessRate,
                                           int iNbAttributes, int iNbTrickyEdges, int iNbTrickyBoundaries,
                                           const QORAutoMidSurfaceRunCounts& iCounts)
    : _RunCounts(iCounts),
      _SuccessRate(iSuccessRate),
      _NbAttributes(iNbAttributes),
      _NbTrickyEdges(iNbTrickyEdges),
      _NbTrickyBoundaries(iNbTrickyBoundaries),
      _Context(iContext) {}

// Only the context survives; the rate and the numbers go back to -1.
void Statistics::Reset() { *this = QORkyvAutoMidSurfaceStatistics(_Context); }

// ------------------------------------------------------------------ measuring

Statistics* Statistics::Compute(QORkyvAutoMidSurfaceContext* iContext) {
  auto* const statistics = new QORkyvAutoMidSurfaceStatistics(QORVUXCheck(iContext));
  statistics->CountElements();
  statistics->ComputeSuccessRate();
  // Attributes and open edges are read from the result body, so without one their numbers stay -1.
  // The counts of elements are there in either case.
  if (iContext->GetOperator() && iContext->GetOperator()->GetResult())
    statistics->CountAttributes(), statistics->CountOpenEdges();
  return statistics;
}

void Statistics::CountElements() {
  const auto count = [&](Counts::Category iWhich, Element* iElement) {
    _RunCounts[iWhich].recognised++;
    _RunCounts[iWhich].built += iElement->IsBuilt();
  };
  for (auto* zone : _Context->GetElements<Element>(Element::MinimalZoneChain)) count(Counts::MinimalZones, zone);
  for (auto* set : _Context->GetElements<Element>(Element::HoleSetChain)) count(Counts::HoleSets, set);
  for (auto* set : _Context->GetElements<Element>(Element::JunctionSetChain)) {
    // A set counts once among all junction sets and once more under its own kind, if it has one.
    // The kinds may thus add up to less than JunctionSets.
    const Counts::Category kind = CategoryOf(set->GetPatternType());
    count(Counts::JunctionSets, set);
    if (kind != Counts::NbCategories) count(kind, set);
  }
}

void Statistics::CountAttributes() {
  // The count has to start from 0, because the field holds -1 until now.
  _NbAttributes = 0;
  for (QORFace* face : _Context->GetOperator()->GetResult()->GetFaces())
    if (face->GetAttribute(&QORMidSurfaceAttr::_UAID))
      _NbAttributes++;
    else
      QORVUXOutput::GetOut() << "Face without attribute : " << face->GetPersistentTag() << "\n";
  QORVUXOutput::GetOut() << "\n";
}

// Walls count by their zones; those that a hull or framework has taken in, or that no zone stands for, by their groups
// of faces. Of a back-up result only walls count.
void Statistics::ComputeSuccessRate() {
  QORAutoMidSurfaceOpeImpl* const operation = OperationOf(_Context);
  QORPersistentBody* const result = operation ? operation->GetPersistentResultBody() : nullptr;
  // Without a result the rate stays unknown, which is not the same as a rate of 0.
  if (!result) return;
  // The level decides what is weighed: at 0 the operation rates by faces alone, from 3 on groups
  // of faces join in, and from 4 on open edges may cost something.
  const short mode = _Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation);
  struct Share {
    const char* title;
    Element::Chain chain;
    QORListPtrQORkyvAutoMidSurfaceAlgoElt elements = {};
    double weight = 0, reached = 0;  // reached: as a share of all
  } shares[] = {{"Minimal zones Contribution      = ", Element::MinimalZoneChain},
                {"Junctions Contribution          = ", Element::JunctionSetBOChain},
                {"HolesContribution               = ", Element::HoleSetBOChain},
                {"ResidualFacesGroupsContribution = ", Element::FacesGroupChain}};
  double total = 0, rate = 0;
  if (!mode) return void(_SuccessRate = operation->ComputeRateByFaces());
  // Has to be filled before the loop, since the last share looks here to see which groups already
  // stand in for a zone.
  shares[0].elements = FindWallsWithoutZone(_Context);
  for (Share& share : shares) {
    for (auto* element : _Context->GetElements<Element>(share.chain)) {
      const bool isGroup = share.chain == Element::FacesGroupChain;
      // A group that weighs among the zones must not weigh a second time here. Below level 3 no
      // group gets past this test.
      if (isGroup && (mode < 3 || shares[0].elements.Locate(element) ||
                      !static_cast<QORAutoMidSurfaceFacesGroup*>(element)->IsCountedInSuccessRate()))
        continue;
      share.elements.Append(element);
    }
    // The total over all shares must be complete before an element can be set in relation to it,
    // hence the second loop.
    total += share.weight = Element::ComputeTotalWeight(share.elements);
  }
  // With nothing to weigh there is no share to compute and no division by zero; the rate stays -1.
  if (total <= 0) return;
  for (Share& share : shares) {
    // The total still holds the weight of the shares passed over. If walls weigh 80 of 100, a
    // back-up result is rated against 100, not against 80.
    if (share.chain != Element::MinimalZoneChain && operation->GetIsBackupResult()) continue;
    for (auto* element : share.elements)
      share.reached += element->ComputeRelativeWeight(total) * element->ComputeSuccessRate(result);
    rate += share.reached;
  }
  const bool isPenalised = mode >= 4 && _Context->GetLevel(QORAutoMidSurfacePilot::UseJunctionSolverOpe);
  // The penalty is an area and becomes a share of the total weight: 5 of 200 takes 0.025 off the
  // rate.
  const double penalty = isPenalised ? ComputePenalty() / total : 0;
  // The held share caps the rate after the penalty: 0.97 less 0.02 gives 0.95, and a held share of
  // 0.9 brings it down to 0.9.
  _SuccessRate = std::min(std::clamp(rate - penalty, 0.0, 1.0), operation->GetHeldShare());

  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << "\nSuccess Rate                    = " << Percent(_SuccessRate) << "%\n";
  // These parts are printed as they were before the penalty, the limits of 0 and 1 and the cap, so
  // they need not add up to the success rate above them.
  for (const Share& share : shares)
    out << share.title << Percent(share.reached) << "% (Max : " << Percent(share.weight / total) << "%)\n";
  if (isPenalised) out << "totalTrickyEdgesPenalty         = " << -Percent(penalty) << "%\n";
}

// An open edge costs as much as a strip along it, a tenth as wide as half the thickness in whole mm.
double Statistics::ComputePenalty() const {
  const QORAutoMidSurfaceOpeImpl* const operation = OperationOf(_Context);
  const double size = operation->GetReplayScale();
  // With a scale of 1 and a thickness of 5, half of it is 2.5, rounded up to 3, and the strip is
  // 0.3 wide. An open edge 10 long then costs 3.
  const double width = 0.1 * size * std::ceil(0.5 * operation->GetRealMaxThickness() / size);
  QORListPtrQOREdge open;
  double penalty = 0;
  operation->GetTrickyEdges(open);
  for (QOREdge* edge : open) penalty += _Context->_TopoUtil.ComputeEdgeLength(edge) * width;
  return penalty;
}

// Needs an operator with a result; Compute() tests for both before the call.
void Statistics::CountOpenEdges() {
  QORBody* const result = _Context->GetOperator()->GetResult();
  QORListPtrQOREdge open;
  OperationOf(_Context)->GetTrickyEdges(open);
  _NbTrickyEdges = open.Size();
  QORListPtrListPOfQOREdge groups;
  // Edges that hang together form one boundary: six open edges in two closed loops count as 6
  // edges and 2 boundaries.
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(result, open, groups);
  _NbTrickyBoundaries = groups.Size();
  // Only the lists made for the groups are freed here, not the edges they point to.
  for (QORListPtrQOREdge* group : groups) delete group;
}

// ------------------------------------------------------------------ text

void Statistics::Dump(QORVUXOutput& ioOut, const QORkyvAutoMidSurfaceStatistics* iExpected, bool iIsExpected) const {
  // An unknown rate is printed as 0, but Compare() gets the raw -1 and so adds no remark.
  ioOut << "------------\n"
        << (iIsExpected ? "EXPECTED " : "") << "SUCCESS RATE : " << Percent(std::max(_SuccessRate, 0.0));
  ioOut << "%" << (iExpected ? Compare(_SuccessRate, iExpected->_SuccessRate) : "") << "\n------------\n\n";
  // X junctions have always stood before those of five and more walls, sets of holes at the end.
  const auto junctions = [&](Counts::Category iFrom, Counts::Category iTo) {
    for (int i = iFrom; i <= iTo; i++) DumpCount(ioOut, Counts::Category(i), iExpected);
  };
  // The ranges follow the enumeration and include both ends. HoleSets and XJunctions are left out
  // of them and printed singly, so that no category appears twice.
  junctions(Counts::MinimalZones, Counts::JunctionSets), junctions(Counts::RibJunctions, Counts::KJunctions);
  DumpCount(ioOut, Counts::XJunctions, iExpected);
  junctions(Counts::FiveBranchBottomJunctions, Counts::NBranchBottomJunctions);
  junctions(Counts::FiveBranchJunctions, Counts::XCyclicJunctions);
  DumpCount(ioOut, Counts::HoleSets, iExpected);
  const auto number = [&](const char* iTitle, int iValue, int iKnown) {
    ioOut << (iIsExpected ? "EXPECTED " : "") << iTitle << std::max(iValue, 0);
    // Whole numbers are compared exactly, without the margin that rates have. Unknown on either
    // side gives no remark, though an unknown value is printed as 0.
    if (iExpected && iKnown != -1 && iValue != -1 && iValue != iKnown) ioOut << " ( != REFERENCE )";
    ioOut << "\n";
  };
  number("NB ATTRIBUTES : ", _NbAttributes, iExpected ? iExpected->_NbAttributes : -1);
  ioOut << "\n";
  number("NB TRICKYEDGES : ", _NbTrickyEdges, iExpected ? iExpected->_NbTrickyEdges : -1);
  number("NB TRICKYBOUNDARIES : ", _NbTrickyBoundaries, iExpected ? iExpected->_NbTrickyBoundaries : -1);
  ioOut << "\n";
}

void Statistics::DumpCount(QORVUXOutput& ioOut, Counts::Category iWhich,
                           const QORkyvAutoMidSurfaceStatistics* iExpected) const {
  const Counts::Count& count = _RunCounts[iWhich];
  // A kind that did not occur gets no line.
  if (!count.recognised) return;
  ioOut << LabelOf(iWhich) << " \t: " << count.built << "/" << count.recognised << " (" << Percent(count.GetRate())
        << "%)" << (iExpected ? Compare(count.GetRate(), iExpected->_RunCounts[iWhich].GetRate()) : "") << "\n";
}

void Statistics::DumpReference(QORVUXOutput& ioOut) const {
  for (int i = 0; i < Counts::NbCategories; i++) {
    const Counts::Count& count = _RunCounts[Counts::Category(i)];
    // Leaves out kinds that are empty or unknown. Behind the # the same numbers follow in readable
    // form: 3 of 4 rib junctions give SET RIB_JUNCTIONS 3 4, then # RIB JUNCTIONS : 3/4 (75%).
    if (count.recognised > 0)
      ioOut << "  SET " << Counts::GetKey(Counts::Category(i)) << "  " << count.built << " " << count.recognised
            << "\t# " << LabelOf(Counts::Category(i)) << " : " << count.built << "/" << count.recognised << " ("
            << Percent(count.GetRate()) << "%)\n";
  }
}

// ------------------------------------------------------------------ records

namespace {

/// The fields of a block in their order, the same for writing and reading.
template <class Owner, class Mark, class Number, class Real>
void DescribeBlock(Owner& ioStatistics, short iVersion, Mark iMark, Number iNumber, Real iReal) {
  // The order of the calls is the format. The three callbacks decide whether a field goes to the
  // stream or comes from it, so a new field needs a new version, or older blocks would be read out
  // of step.
  const auto counts = [&](int iFrom, int iTo) {
    for (int i = iFrom; i <= iTo; i++) {
      auto& count = ioStatistics._RunCounts[Counts::Category(i)];
      iNumber(count.built), iNumber(count.recognised);
    }
  };
  counts(Counts::MinimalZones, Counts::KJunctions);
  // Blocks before version 6 have no X junctions. Reading one leaves that count as Reset() made it.
  if (iVersion >= 6) counts(Counts::XJunctions, Counts::XJunctions);
  counts(Counts::FiveBranchBottomJunctions, Counts::NBranchBottomJunctions);
  counts(Counts::FiveBranchJunctions, Counts::XCyclicJunctions);
  // Before each value stands whether it is known.
  iMark(ioStatistics._SuccessRate != -1), iReal(ioStatistics._SuccessRate);
  // The number follows its mark even when it is unknown, so the length of a block depends on the
  // version alone.
  const auto value = [&](auto& ioValue) { iMark(ioValue != -1), iNumber(ioValue); };
  // A field that the version does not hold is neither written nor read, and stays at -1 after
  // reading.
  if (iVersion >= 7) value(ioStatistics._NbAttributes);
  if (iVersion >= 11) value(ioStatistics._NbTrickyEdges);
  if (iVersion >= 12) value(ioStatistics._NbTrickyBoundaries);
}

}  // namespace

void Statistics::Write(QORVUXStream& ioStream, short iVersion) const {
  DescribeBlock(
      *this, iVersion, [&](bool iKnown) { ioStream.WriteShort(iKnown); },
      [&](int iValue) { ioStream.WriteLong(iValue); }, [&](double iValue) { ioStream.WriteDouble(iValue); });
}
void Statistics::Read(QORVUXStream& ioStream, short iVersion) {
  // Clears what an older block does not mention; otherwise values from before would pass for
  // values of that block.
  Reset();
  // The mark is read only to move on in the stream. An unknown value comes back as the -1 that was
  // written after it.
  short known = 0;
  DescribeBlock(
      *this, iVersion, [&](bool) { ioStream.ReadShort(known); }, [&](int& oValue) { ioStream.ReadLong(oValue); },
      [&](double& oValue) { ioStream.ReadDouble(oValue); });
}
