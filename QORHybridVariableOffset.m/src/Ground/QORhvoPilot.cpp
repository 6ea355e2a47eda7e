#include "QORhvoPilot.h"

#include <string>

#include "Base/System.h"

namespace {

// Levels that change how a hybrid variable offset works.

/// Variable areas see the skin round them, and are tangent to their constant neighbours.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_DevR15Healing = 1000;
/// Areas that do not lie on the base surface are refused.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_CheckInputBodies3DBox = 1001;
/// So are different constant values along edges that are almost smooth.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_WeaklySharpEdgeError = 3003;
/// Constraints come from the operator HVOConstraintsComputer.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_NewConstraintComputer = 3004;
/// Areas that meet smoothly form zones, which are cut by each other at sharp edges.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_DevR18TrimExtrapol = 4006;
/// A variable wire counts once for each area.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_BetterConstraintWiresCreationLevel = 4007;
/// One face in two areas is an overlap.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_CheckInputOverlapLevel2 = 4008;
/// So are areas that cross each other.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_CheckInputOverlapLevel3 = 4009;
/// A medium curve along a sharp edge is a constant wire.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_SharpMediumCurveDetection = 5014;
/// Zones that a plain cut does not part are cut wire by wire.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplit = 5015;
/// The value of a point without one follows from all wires that end there.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_StabilzeImpliceVertexValue = 5016;
/// Constant areas of one zone are offset together.
inline constexpr short QORVUXVersionLevel_Thick_BetterDistrictAndSector = 5017;
/// Areas may be prolonged by approximated strips, and be divided by themselves.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_TolerantExtrapol = 6013;
/// A point with a value near an end of a wire gives it its value.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_ITPSnapping = 7009;
/// Holes in variable areas are warned of.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_WarningInternalLoop = 7011;
/// Margins grow with the model.
inline constexpr short QORVUXVersionLevel_TrimByThick_RobustnessLevel11 = 8004;
/// Gaps in variable results of composite parts are closed.
inline constexpr short QORVUXVersionLevel_Regul_WeaklySharpEdgesLevel2 = 8005;
/// A cut that fails leaves the area as it is.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitDiagnosis = 9002;
/// Areas with the value 0 are cut like others.
inline constexpr short QORVUXVersionLevel_Thick_TolerantPcPcExtTol = 9003;
/// Wires laid down by the caller win over borders.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_ConstraintPrioritize = 9005;
/// Areas are divided on both sides of a plane at once, along short cuts.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_AutoSplitRulesLevel = 10002;
inline constexpr short QORVUXVersionLevel_ThickSurface_AdjustERepTrustLevel8 = 10003;
/// Points that repeat a value are warned of, not refused.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RedundantVertices = 10004;
/// Borders that constrain nothing are left out of wires.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_ConstraintPrioritizeLevel2 = 10005;
/// Cuts leave out wires that cut nothing, …
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitFilterNonCuttingWire = 11005;
/// … wires at which three meet, …
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitFilterNonManifoldWire = 11006;
/// Edges that fade to smooth are kept apart from sharp ones.
inline constexpr short QORVUXVersionLevel_Thick_ReplaceMultiPCGuideByBisector4 = 11007;
/// … and wires along smooth edges.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitFilterSmoothWire = 11008;
/// A value of 0 is allowed at points of thick surfaces.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_ThickSurfaceLevel2 = 12007;
/// Errors show the surroundings of what tears.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_TearingErrorContext = 16012;
/// Partial results reach the constraints.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_AnomaliesLevel2 = 17007;
/// Wires that cross with one value do not tear.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_TearingAnoLvl3 = 17008;
/// Neighbouring borders are compared too.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_TearingAnoStab = 17009;
/// Overlaps show their surroundings.
inline constexpr short QORVUXVersionLevel_AutoMidSurface_PartialResultLvl7 = 17013;
/// Skins are prolonged where a cut falls short.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitDiagLvl5 = 17031;
/// Partial results go without twisted faces.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RemoveTwistedFaces = 17032;
inline constexpr short QORVUXVersionLevel_HybridVarOffset_RobustSplitDiagLvl6 = 18012;
/// Areas grow by the operator for skins with gaps.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_UseFuzzyExtrapol = 18013;
inline constexpr short QORVUXVersionLevel_ThickSurfacePlus_ConstantThicknessOff_Level3 = 18014;
/// Groups of constant areas name their own failing faces.
inline constexpr short QORVUXVersionLevel_HybridVarOffset_ConstantOffsetRobustness2 = 18015;
inline constexpr short QORVUXVersionLevel_HybridVarOffset_TearingAnoLvl6 = 18016;
/// Partial results name faces that went without a word.
inline constexpr short QORVUXVersionLevel_AutoMidSurface_HVOTrickyFaces = 18024;

/// One switch: its value from a level on. Below it, by the debug variable, what the variable says.
struct Switch {
  enum Below {
    Keeps,      // the former value stays
    ByVariable  // the variable decides, 0 when it is not set
  };
  short QORhvoPilot::*field;
  short level, value;
  Below below = Keeps;
  const char* variable = nullptr;  // kept values give way to it only when it is above 0
};

#define LEVEL(Name) QORVUXVersionLevel_##Name
#define VARIABLE(Field) "QORHybridVariableOffset_" #Field

// In the order in which they count: a later line rules over an earlier one.
const Switch switches[] = {
    {&QORhvoPilot::DevR15Healing, LEVEL(HybridVarOffset_DevR15Healing), 1},
    {&QORhvoPilot::CheckInputBodies3DBox, LEVEL(HybridVarOffset_CheckInputBodies3DBox), 1},
    {&QORhvoPilot::WeaklySharpEdgeError, LEVEL(HybridVarOffset_WeaklySharpEdgeError), 1},
    {&QORhvoPilot::NewConstraintComputer, LEVEL(HybridVarOffset_NewConstraintComputer), 1},
    {&QORhvoPilot::DevR18TrimExtrapol, LEVEL(HybridVarOffset_DevR18TrimExtrapol), 1},
    {&QORhvoPilot::BetterConstraintWiresCreationLevel, LEVEL(HybridVarOffset_BetterConstraintWiresCreationLevel), 1,
     Switch::ByVariable, VARIABLE(BetterConstraintWiresCreationLevel)},
    {&QORhvoPilot::CheckInputOverlap, LEVEL(HybridVarOffset_CheckInputOverlapLevel2), 2},
    {&QORhvoPilot::CheckInputOverlap, LEVEL(HybridVarOffset_CheckInputOverlapLevel3), 3},
    {&QORhvoPilot::SharpMediumCurveDetection, LEVEL(HybridVarOffset_SharpMediumCurveDetection), 1},
    {&QORhvoPilot::RobustSplit, LEVEL(HybridVarOffset_RobustSplit), 1},
    {&QORhvoPilot::StabilzeImpliceVertexValue, LEVEL(HybridVarOffset_StabilzeImpliceVertexValue), 1},
    {&QORhvoPilot::BetterDistrictAndSector, LEVEL(Thick_BetterDistrictAndSector), 1},
    {&QORhvoPilot::TolerantExtrapol, LEVEL(HybridVarOffset_TolerantExtrapol), 1},
    {&QORhvoPilot::ITPSnapping, LEVEL(HybridVarOffset_ITPSnapping), 1, Switch::ByVariable, VARIABLE(ITPSnapping)},
    {&QORhvoPilot::WarningInternalLoop, LEVEL(HybridVarOffset_WarningInternalLoop), 1, Switch::ByVariable,
     VARIABLE(WarningInternalLoop)},
    {&QORhvoPilot::NanoScale, LEVEL(TrimByThick_RobustnessLevel11), 1, Switch::ByVariable, VARIABLE(NanoScale)},
    {&QORhvoPilot::TopoHealing, LEVEL(Regul_WeaklySharpEdgesLevel2), 1, Switch::ByVariable, VARIABLE(TopoHealing)},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitDiagnosis), 1, Switch::ByVariable,
     VARIABLE(RobustSplitDiagnosis)},
    {&QORhvoPilot::NulOffsetSplitter, LEVEL(Thick_TolerantPcPcExtTol), 1, Switch::ByVariable,
     VARIABLE(NulOffsetSplitter)},
    {&QORhvoPilot::ConstraintPrioritize, LEVEL(HybridVarOffset_ConstraintPrioritize), 1, Switch::ByVariable,
     VARIABLE(ConstraintPrioritize)},
    {&QORhvoPilot::AutoSplitRulesLevel, LEVEL(HybridVarOffset_AutoSplitRulesLevel), 1, Switch::ByVariable,
     VARIABLE(AutoSplitRulesLevel)},
    {&QORhvoPilot::NulOffsetSplitter, LEVEL(ThickSurface_AdjustERepTrustLevel8), 2, Switch::ByVariable,
     VARIABLE(NulOffsetSplitter)},
    {&QORhvoPilot::RedundantVertices, LEVEL(HybridVarOffset_RedundantVertices), 1, Switch::ByVariable,
     VARIABLE(RedundantVertices)},
    {&QORhvoPilot::ConstraintPrioritize, LEVEL(HybridVarOffset_ConstraintPrioritizeLevel2), 2, Switch::ByVariable,
     VARIABLE(ConstraintPrioritize)},
    {&QORhvoPilot::ThickSurfaceLevel, LEVEL(HybridVarOffset_ConstraintPrioritizeLevel2), 1, Switch::ByVariable,
     VARIABLE(ThickSurfaceLevel)},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitFilterNonCuttingWire), 2, Switch::ByVariable,
     VARIABLE(RobustSplitDiagnosis)},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitFilterNonManifoldWire), 3, Switch::ByVariable,
     VARIABLE(RobustSplitDiagnosis)},
    {&QORhvoPilot::FadingEdgesManagement, LEVEL(Thick_ReplaceMultiPCGuideByBisector4), 1, Switch::ByVariable,
     VARIABLE(FadingEdgesManagement)},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitFilterSmoothWire), 4, Switch::ByVariable,
     VARIABLE(RobustSplitDiagnosis)},
    {&QORhvoPilot::ThickSurfaceLevel, LEVEL(HybridVarOffset_ThickSurfaceLevel2), 2, Switch::ByVariable,
     VARIABLE(ThickSurfaceLevel)},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(HybridVarOffset_TearingErrorContext), 1, Switch::ByVariable,
     VARIABLE(AnomaliesLevel)},
    {&QORhvoPilot::SubBodyRobustness, LEVEL(HybridVarOffset_TearingErrorContext), 1, Switch::ByVariable,
     VARIABLE(SubBodyRobustness)},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(HybridVarOffset_AnomaliesLevel2), 2, Switch::ByVariable,
     VARIABLE(AnomaliesLevel)},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(HybridVarOffset_TearingAnoLvl3), 3},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(HybridVarOffset_TearingAnoStab), 4},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(AutoMidSurface_PartialResultLvl7), 5},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitDiagLvl5), 5},
    {&QORhvoPilot::SubBodyRobustness, LEVEL(HybridVarOffset_RemoveTwistedFaces), 2},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(HybridVarOffset_RobustSplitDiagLvl6), 6},
    {&QORhvoPilot::SubBodyRobustness, LEVEL(HybridVarOffset_UseFuzzyExtrapol), 3},
    {&QORhvoPilot::RobustSplitDiagnosis, LEVEL(ThickSurfacePlus_ConstantThicknessOff_Level3), 7, Switch::Keeps,
     VARIABLE(RobustSplitDiagnosis)},
    {&QORhvoPilot::SubBodyRobustness, LEVEL(HybridVarOffset_ConstantOffsetRobustness2), 4},
    {&QORhvoPilot::AnomaliesLevel, LEVEL(HybridVarOffset_TearingAnoLvl6), 6, Switch::Keeps, VARIABLE(AnomaliesLevel)},
    {&QORhvoPilot::SubBodyRobustness, LEVEL(AutoMidSurface_HVOTrickyFaces), 5, Switch::Keeps,
     VARIABLE(SubBodyRobustness)},
};

std::shared_ptr<QORVUXOutput> OpenFile(const char* iVariable, const char* iSuffix) {
  const char* const path = QORMathDebug::stringGetEnv(iVariable);
  if (!path || !*path) return nullptr;
  if (path == std::string("console")) return {&QORVUXOutput::GetOut(), [](QORVUXOutput*) {}};  // stays open
  return std::make_shared<QORhvoDebugFileOutput>((std::string(path) + iSuffix).c_str());
}

}  // namespace

QORhvoPilot::QORhvoPilot(short iLevel)
    : TestBetterWireList(short(QORMathDebug::integerGetEnv(VARIABLE(TestBetterWireList)))),
      TestCompositeSharpEdge(short(QORMathDebug::integerGetEnv(VARIABLE(TestCompositeSharpEdge)))),
      TimeConsuming(short(QORMathDebug::integerGetEnv(VARIABLE(TimeConsuming)))) {
  for (const Switch& line : switches) {
    const short asked = line.variable ? short(QORMathDebug::integerGetEnv(line.variable)) : 0;
    if (iLevel >= line.level)
      this->*line.field = line.value;
    else if (line.below == Switch::ByVariable || asked > 0)
      this->*line.field = asked;
  }
}

std::shared_ptr<QORVUXOutput> QORhvoPilot::OpenDump(const char* iSuffix) const {
  return OpenFile(VARIABLE(AllRepsOutputPath), iSuffix);
}
std::shared_ptr<QORVUXOutput> QORhvoPilot::OpenChronologicalDump(const char* iSuffix) const {
  return OpenFile(VARIABLE(AllRepsChronoOutputPath), iSuffix);
}
