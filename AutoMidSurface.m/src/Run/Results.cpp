// What the run tells about itself: counts, rates, records, text.
#include <cmath>
#include <string>

#include "AutoMidSurface/MacroJunction.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "Run/Operation.h"
#include "Topology/RecordFields.h"
#include "Walls/Pairing.h"

using Operation = QORAutoMidSurfaceOpeImpl;

namespace {

// Describe states it as the current version, WriteOutput writes it and RecordedOutput refuses
// anything higher. A new field in either block therefore raises it for both and needs its own
// version test where the field is read.
constexpr short kVersion = 12;  // of both blocks

// Adds up the smooth skins of the nodes flagged as outer hull: two such nodes with 3 and 2 faces
// give 5.
int CountOuterFaces(const QORAutoMidSurfaceJunction& iHull) {
  int faces = 0;
  for (const QORAutoMidSurfaceNode* skin : iHull.GetListOfNodes())
    if (skin->GetHullFlag() == QORAutoMidSurfaceNode::OuterHull) faces += skin->GetSmoothSkin().Size();
  return faces;
}

/// Three round a hole, two of them where holes lie beside each other.
int CountFacesOfHoles(const QORkyvAutoMidSurfaceContext& iContext, const QORAutoMidSurfaceGraph& iGraph) {
  // A hole that stands in several sets must count once, hence AppendUnique. The number of sets
  // itself goes into the text, not into the sum.
  QORListPtrQORAutoMidSurfaceHole inSets, all = iGraph.GetHoles();
  int sets = 0;
  for (auto* set : iContext.GetElements<QORAutoMidSurfaceHoleSet>(QORkyvAutoMidSurfaceAlgoElt::HoleSetChain))
    inSets.AppendUnique(set->GetListOfHole()), sets++;
  if (all.Size()) QORVUXOutput::GetOut() << " nbHoles = " << all.Size() << "\n";
  if (sets) QORVUXOutput::GetOut() << " nbHolesSet = " << sets << "\n";
  // Comes after the text, so that nbHoles still includes the holes in sets. With 5 holes, 2 of
  // them in a set, the sum is 2 * 2 + 3 * 3 = 13.
  all.Remove(inSets);
  return 2 * inSets.Size() + 3 * all.Size();
}

// Rounds to two decimals of a percent: 0.98767 becomes 9876.7, then 9877, then 98.77.
double Percent(double iShare) { return std::floor(iShare * 10000 + 0.5) / 100; }

/// What a recorded run had beside its result.
struct RecordedOutput {
  short version = 0;
  // Where the recorded version lacks a value, -1 stays, and the readers below skip what is
  // negative.
  double maxThickness = -1, successRate = -1;
  QORkyvAutoMidSurfaceStatistics statistics;
  // Reads in the order in which WriteOutput writes; a field read too early or too late would shift
  // all that follow.
  RecordedOutput(QORkyvAutoMidSurfaceContext* iContext, QORVUXStream& ioStream) : statistics(iContext) {
    ioStream.ReadShort(version, "Version");
    if (version < 0 || version > kVersion)
      ioStream.Refuse("this version of the mid-surface's output is not known here");
    // The thickness came with a later version than the rate but stands before it, so a block of
    // version 3 goes from the version straight to the rate.
    if (version >= 4) ioStream.ReadDouble(maxThickness, "MaxThickness");
    if (version >= 3) ioStream.ReadDouble(successRate, "SuccessRate");
    if (version >= 5) statistics.Read(ioStream, version);
  }
};

}  // namespace

// ------------------------------------------------------------------ how well it went

// Faces of the result to those that the walls and their junctions let expect. What a larger junction has taken in
// counts with it.
double Operation::ComputeRateByFaces() {
  using Graph = QORAutoMidSurfaceGraph;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  // Hands the count back unchanged, so that it can be written and added in one expression. Zero
  // counts leave no line in the text.
  const auto write = [&](const char* iWhat, int iCount) {
    if (iCount) out << " nb" << iWhat << " = " << iCount << "\n";
    return iCount;
  };
  // Two connection edges make one strip: 6 edges give 3, and an odd edge left over is dropped.
  const auto stripsOf = [](const QORAutoMidSurfaceMicroJunction* iFreeForm) {
    QORListPtrQOREdge edges;
    iFreeForm->GetConnectionEdgesToFollow(edges);
    return edges.Size() / 2;
  };
  // Micro junctions that belong to a macro junction are gathered first. The loop over single kinds
  // leaves them out, as they would otherwise count once alone and again with their macro junction.
  QORListPtrQORAutoMidSurfaceMicroJunction taken, members;
  for (const QORAutoMidSurfaceMacroJunction* macro : GetMacroPatterns(Graph::NoneMacroType))
    macro->GetListOfMicroJunctions(members), taken.AppendUnique(members);
  const QORListPtrQORAutoMidSurfaceMacroJunction hulls = GetMacroPatterns(Graph::MacroHullJunction);
  // In a flat shape with a hull, ribs and T junctions are expected to give 2 faces instead of 3,
  // and an X junction 8 instead of 12.
  const int sides = hulls.Size() && _Context->IsForFlatShape() ? 2 : 3;
  // Faces expected of one junction of each kind, on top of those from the pairings. A 0 means that
  // the count is written but adds nothing here; simple free forms get their strips in the loop
  // below.
  const struct {
    Graph::PatternType type;
    const char* name;
    int faces;
  } kinds[] = {{Graph::RibJunction, "RibJunctions", sides},
               {Graph::LJunction, "LJunctions", 0},
               {Graph::TJunction, "TJunctions", sides},
               {Graph::YJunction, "YJunctions", 3},
               {Graph::KJunction, "KJunctions", 4},
               {Graph::FiveBranchBottomJunction, "5BranchBottomJunctions", 5},
               {Graph::XJunction, "XJunctions", 4 * sides},
               {Graph::FiveBranchJunction, "5BranchJunctions", 5 * sides},
               {Graph::SixBranchJunction, "6BranchJunctions", 6 * sides},
               {Graph::SimpleFreeFormJunction, "SimpleFreeFormJunctions", 0},
               {Graph::DoubleFreeFormJunction, "DoubleFreeFormJunctions", 2},
               {Graph::HullJunction, "HullJunctions", 0}};
  // The sum starts with one face for each pairing that has a preferred side face. Four of these
  // and one free T junction of 3 faces make 7; a result of 6 faces then rates 6 / 7, about 0.86.
  int expected = write("FacesComputedFromPairings", int(std::ranges::count_if(_Pairings, [](const auto* iPairing) {
                         return iPairing->GetPreferredSideFace() != nullptr;
                       })));
  for (const auto& [type, name, faces] : kinds) {
    QORListPtrQORAutoMidSurfaceMicroJunction free = GetPatterns(type);
    free.Remove(taken);
    expected += faces * write(name, free.Size());
    if (type == Graph::SimpleFreeFormJunction)
      for (const auto* junction : free) expected += stripsOf(junction);
  }
  const std::pair<Graph::MacroPatternType, const char*> macros[] = {
      {Graph::MacroLWithFreeFormJunction, "MacroLWithFreeFormJunctions"},
      {Graph::MacroTWithFreeFormJunction, "MacroTWithFreeFormJunctions"},
      {Graph::MacroRibJunction, "MacroRibJunctions"},
      {Graph::MacroHullJunction, "MacroHullJunctions"}};
  // The macro junctions' own number is just written. What they add comes from their pair arcs,
  // outer faces and members, by kind.
  for (const auto& [type, name] : macros) {
    const QORListPtrQORAutoMidSurfaceMacroJunction found = GetMacroPatterns(type);
    write(name, found.Size());
    for (const QORAutoMidSurfaceMacroJunction* macro : found) {
      macro->GetListOfMicroJunctions(members);
      if (type == Graph::MacroRibJunction) expected += macro->GetListOfArcs(QORAutoMidSurfaceArc::Pair).Size();
      if (type == Graph::MacroHullJunction) expected += CountOuterFaces(*macro);
      for (const auto* member : members) {
        const bool isStep = member->GetType() == Graph::SimpleFreeFormJunction;
        if (type == Graph::MacroHullJunction) expected += isStep && _Context->IsForFlatShape();
        // A T junction inside a macro junction counts 3 faces even where a free one would count 2.
        if (type == Graph::MacroTWithFreeFormJunction && member->GetType() == Graph::TJunction) expected += 3;
        // The comparison relies on the order of the enumeration to take in the L and T kinds with
        // free forms. A T of this sort with one free form of 4 edges adds 3 + 2 = 5.
        if (type <= Graph::MacroTWithFreeFormJunction && (isStep || member->GetType() == Graph::DoubleFreeFormJunction))
          expected += stripsOf(member);
      }
    }
  }
  // Holes enter the sum, and their numbers the text, only when there is no macro hull junction.
  if (!hulls.Size()) expected += CountFacesOfHoles(*_Context, *_Graph);
  // More faces than expected still rate 1, and -1 says that nothing was expected. Once something
  // is, there must be a result, as its faces are counted.
  return expected > 0 ? std::min(double(GetResult()->GetFaces().Size()) / expected, 1.0) : -1;
}

// Computed at the first call and kept, so later calls return the same object. Explain comes first,
// as in the junction queries below.
QORkyvAutoMidSurfaceStatistics& Operation::GetStatistics() {
  Explain();
  if (!_Statistics) _Statistics.reset(QORkyvAutoMidSurfaceStatistics::Compute(_Context.get()));
  return *_Statistics;
}

// A negative rate in the statistics is raised to 0, which leaves -1 to mean that there is no
// result. The backup flag is filled in either case.
double Operation::GetComputedSuccessRate(short* oIsBackupResult) {
  if (oIsBackupResult) *oIsBackupResult = _IsBackupResult;
  return GetResult() ? std::max(GetStatistics()._SuccessRate, 0.0) : -1;
}
void Operation::GetAMSRunCounts(double& oSuccessRate, QORAutoMidSurfaceRunCounts& oCounts) {
  // Has to come before the counts, since asking for the rate is what fills _Statistics. Without a
  // result it may still be empty, and default counts are returned.
  oSuccessRate = GetComputedSuccessRate();
  oCounts = _Statistics ? _Statistics->_RunCounts : QORAutoMidSurfaceRunCounts();
}
void Operation::SetExpectedAMSRunCounts(double iSuccessRate, int iNbAttributes, int iNbTrickyEdges,
                                        int iNbTrickyBoundaries, const QORAutoMidSurfaceRunCounts& iCounts) {
  // Replaces earlier expectations, including those taken over from a recorded run by DumpOutput.
  _ExpectedStatistics = std::make_unique<QORkyvAutoMidSurfaceStatistics>(_Context.get(), iSuccessRate, iNbAttributes,
                                                                         iNbTrickyEdges, iNbTrickyBoundaries, iCounts);
}
int Operation::GetNbAttributes() { return std::max(GetStatistics()._NbAttributes, 0); }

long Operation::GetTrickyEdges(QORListPtrQOREdge& oEdges) const {
  // Assigns the list first and then yields S_OK; with no edges oEdges is left untouched.
  return _TrickyEdges.Size() ? oEdges = _TrickyEdges, S_OK : S_FALSE;
}

// ------------------------------------------------------------------ junctions by kind

// Y and X junctions of all kinds stand together.
QORListPtrQORAutoMidSurfaceMicroJunction Operation::GetPatterns(int iType) {
  Explain();
  using Graph = QORAutoMidSurfaceGraph;
  const bool isY = iType == Graph::YCyclicJunction || iType == Graph::YSmoothJunction;
  // The finer Y and X types are folded into their main type before the search, so asking for a
  // smooth X finds all that is listed as X. A type of 0 passes every list.
  const int wanted = isY ? Graph::YJunction : iType == Graph::XSmoothJunction ? Graph::XJunction : iType;
  QORListPtrQORAutoMidSurfaceMicroJunction found;
  for (const auto& [type, junctions] : _MicroJunctions)
    if (!wanted || type == wanted) found.Append(junctions);
  return found;
}
// Here no types are folded: 0 gives all macro junctions, anything else an exact match.
QORListPtrQORAutoMidSurfaceMacroJunction Operation::GetMacroPatterns(int iType) {
  Explain();
  QORListPtrQORAutoMidSurfaceMacroJunction found;
  for (const auto& [type, junctions] : _MacroJunctions)
    if (!iType || type == iType) found.Append(junctions);
  return found;
}

// ------------------------------------------------------------------ records

void Operation::Describe(QORRecordFields& ioFields) {
  // The same code writes and reads, so the order of the calls is the format. Fields added later
  // are guarded by the version, and an older record leaves their members as they are.
  const short version = ioFields.Version("iVersion", kVersion, 0);
  QORBody* body = GetInputBody();
  ioFields("BodyTag", body);
  if (version >= 4) ioFields("AutoMaxThickness", _AutoMaxThickness);
  // Goes through a local so that a value read reaches the member by way of the setter, with zero
  // and negative ones turned into -1.
  double thickness = _MaxThickness;
  ioFields.Length("MaxThickness", thickness);
  if (ioFields.IsReading()) SetMaxThickness(thickness > 0 ? thickness : -1);
  // The mode travels as a bool: whatever is not 0 comes out as 1 in the member, also when writing.
  bool offset = _OffsetMode;
  if (version >= 2) ioFields("OffsetMode", offset);
  _OffsetMode = offset;
  if (version >= 8) ioFields("ComputeNonManifoldResult", _ComputeNonManifoldResult);
  if (version >= 9) ioFields("FlatShapeMode", _FlatShapeMode);
  if (version >= 10) ioFields("BuildOnlyMinimalZones", _Context->_BuildOnlyMinimalZones);
  // These two were read straight into their members; the setters are called with the same values
  // so that whatever else they do happens on reading too.
  if (ioFields.IsReading()) SetComputeNonManifoldResult(_ComputeNonManifoldResult), SetFlatShapeMode(_FlatShapeMode);
}

// Factor from recorded lengths to those of this run, 1 without a top operator or scale manager.
double Operation::GetReplayScale() const {
  const QORVUXQWTScaleManager* const scale = GetTopOperator() ? GetTopOperator()->GetVUXQWTScaleManager() : nullptr;
  return scale ? scale->GetScaleRatio() : 1;
}

void Operation::RequireDefinitionOfInputAndOutputObjects() {
  QORPersistentExtTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// Order and types must match RecordedOutput. Without a result the rate is written as -1, which
// ValidateOutput later passes over.
void Operation::WriteOutput(QORVUXStream& ioStream) {
  ioStream.WriteShort(kVersion, "Version");
  ioStream.WriteDouble(_MaxThickness, "MaxThickness");
  ioStream.WriteDouble(GetComputedSuccessRate(), "SuccessRate");
  GetStatistics().Write(ioStream, kVersion);
}

unsigned char Operation::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  // The recorded statistics are read along, but the verdict rests on thickness and rate alone.
  // Both are checked even if the first differs, so the text names each difference.
  const RecordedOutput expected(_Context.get(), ioStream);
  unsigned char isSame = 1;
  // With a scale of 10 a recorded 2.5 is compared as 25. An absent thickness stays negative under
  // a positive scale and is skipped.
  const double thickness = GetReplayScale() * expected.maxThickness;
  if (thickness > 0 && std::abs(_MaxThickness - thickness) > GetFactory()->GetResolution()) {
    ioOut << "Computed max thickness = " << _MaxThickness
          << " different from the expected max thickness = " << thickness << "\n";
    isSame = 0;
  }
  const double rate = GetComputedSuccessRate();
  // The tolerance is a tenth of a percent: against a recorded 0.95, a rate of 0.9505 passes and
  // 0.952 does not.
  if (expected.successRate >= 0 && std::abs(rate - expected.successRate) >= 0.001) {
    ioOut << "Computed success rate = " << Percent(rate)
          << (rate > expected.successRate ? " % > expected success rate = " : " % < expected success rate = ")
          << Percent(expected.successRate) << " % \n";
    isSame = 0;
  }
  return isSame;
}

// ------------------------------------------------------------------ text

void Operation::DumpTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::DumpTopOutput(iRecorded, ioOut);
  // Kept for both DumpOutput methods, which treat -1 as no reference. Without a recorded body the
  // former value stays.
  if (iRecorded && iRecorded->GetOutputBody()) _ReferenceNbFaces = iRecorded->GetOutputBody()->GetFaces().Size();
}

void Operation::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  const RecordedOutput recorded(_Context.get(), ioStream);
  if (recorded.maxThickness > 0) ioOut << "\nREF MAX THICKNESS = " << recorded.maxThickness;
  if (_ReferenceNbFaces != -1) ioOut << "\nNB MIDSURFACE FACES = " << _ReferenceNbFaces;
  // Blocks before version 5 hold no statistics, so the text ends with the rate, if there is one.
  if (recorded.version < 5) {
    if (recorded.successRate >= 0) ioOut << "\nREF SUCCESS RATE = " << Percent(recorded.successRate) << "%";
    ioOut << "\n";
    return;
  }
  ioOut << "\n";
  recorded.statistics.Dump(ioOut, nullptr, true);
  // A copy, because the recorded output ends with this method. The other DumpOutput hands it to
  // the statistics of this run as the expected ones.
  _ExpectedStatistics = std::make_unique<QORkyvAutoMidSurfaceStatistics>(recorded.statistics);
}

void Operation::DumpOutput(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::DumpOutput(ioOut);
  ioOut << "\nUSED MAX THICKNESS = " << _MaxThickness << "\n\n";
  if (GetResult()) {
    const int faces = GetResult()->GetFaces().Size();
    ioOut << "NB MIDSURFACE FACES = " << faces;
    // Says nothing when the numbers agree or no reference is known; 8 faces against 6 are marked
    // as more.
    if (_ReferenceNbFaces != -1 && faces != _ReferenceNbFaces)
      ioOut << (faces > _ReferenceNbFaces ? " (  > REFERENCE )" : " ( < REFERENCE )");
    ioOut << "\n\n";
  }
  if (_IsBackupResult) ioOut << "IS BACKUP RESULT = " << _IsBackupResult << "\n\n";
  GetStatistics().Dump(ioOut, _ExpectedStatistics.get(), false);
  ioOut << "REF FOR QWT\n-----------\n\n";
  if (_MaxThickness != -1) ioOut << "  SET USED_MAX_THICKNESS  " << _MaxThickness << "\n";
  ioOut << "  SET NB_ATTRIBUTES  " << GetNbAttributes() << "\n\n";
  ioOut << "  # QORAutoMidSurfaceResultStatus : AutoMidSurface_OK 0, AutoMidSurface_UNDEFINED 1, "
           "AutoMidSurface_INTERNAL_ERROR 2, AutoMidSurface_PARTIAL 4, AutoMidSurface_INTERRUPT 8\n";
  ioOut << "  SET RESULT_STATUS  " << int(GetStatus()) << "\n";
  // Without a result the rate of -1 would appear as -100, so the line is left out.
  if (GetResult()) ioOut << "  SET COMPUTED_SUCCESS_RATE  " << Percent(GetComputedSuccessRate()) << "\n";
  if (_IsBackupResult) ioOut << "  SET IS_BACKUP_RESULT  " << _IsBackupResult << "\n";
  ioOut << "\n";
  GetStatistics().DumpReference(ioOut);
}

void Operation::Dump(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::Dump(ioOut);
  // The tag is used twice: to set MyBody in the script and to name the input body at the end.
  const std::string line(45, '-'), tag = std::to_string(QORAutoMidSurfaceDebug::GetTag(GetInputBody()));
  ioOut << line << "\n      AutoMidSurfaceOpe \n" << line << "\n\nSET MyBody       tag" << tag;
  ioOut << "\n\n\n\nBEGIN AUTOMIDSURFACE\n  INITBODY     MyBody\n\n";
  ioOut << "  SET AUTO_MAX_THICKNESS " << _AutoMaxThickness << "\n  SET MAX_THICKNESS " << _MaxThickness;
  ioOut << "\n  SET OFFSET_MODE   " << int(_OffsetMode) << "\n  SET COMPUTE_NON_MANIFOLD_RESULT ";
  ioOut << _ComputeNonManifoldResult << "\n  SET FLATSHAPE_MODE " << _FlatShapeMode << "\n\n";
  // Unlike the settings above, this one appears in the script only when it is on.
  if (_Context->_BuildOnlyMinimalZones) ioOut << "  SET BUILD_ONLY_MZ " << _Context->_BuildOnlyMinimalZones << "\n";
  ioOut << "\n\n\n  COMPUTE 0\nEND AUTOMIDSURFACE\n\n" << line << "\n" << line << "\n\n";
  if (GetInputBody()) ioOut << "  InputBody = tag " << tag << "\n\n" << line << "\n" << line << "\n\n";
}
