/*
 * Holds the tuning switches of the project in two tables, integer levels and floating-point
 * values, which the whole process shares. While the library is being initialised, the environment
 * variables named in the rows overwrite the current numbers; afterwards the functions below read
 * and change them by position. The enumerations in the header are the row numbers, so tables and
 * enumerations have to change together. QORMLOZoneLength at the end applies two of these settings
 * to compute a length.
 */
#include "MultiLayer/ProjectPilot.h"

#include <cmath>
#include <cstdlib>
#include <iterator>

#include "Base/System.h"
#include "Maths/Constants.h"

namespace {

using Pilot = QORMLOProjectPilot;

// One setting. The preset stays as it was built, while the current number starts from it and may
// be changed by the environment or a setter.
template <class Number>
struct Entry {
  const char *variable, *help;  // null: reserved
  // The rows give only the preset, and now copies it. That works because members are initialised
  // in the order of declaration, so preset must stay in front.
  Number preset, now = preset;
};

// A row is found by its index alone, never by its name. Reserved rows hold their place: the second
// one is index 1 and keeps the SHOW_FIELD switch at index 2, so taking it out would shift all the
// rows after it. The number at the end of a row is the preset that counts; the help text is only
// shown, and a default named in it has no effect.
Entry<int> levels[] = {
    {"QORMLOProject_MLO_BORDERWAVES", "[BORDERWAVES] Border Waves quality project [0 off - 1 on]", 0},
    {nullptr, nullptr, 0},
    {"QORMLOProject_POLYMORPH_SHOW_FIELD", "[SHOW_FIELD] Show/Hide the Source-Target points field [0 off - 1 on]", 0},
    {"QORPolyMorph_Quality", "[QUALITY] Activates the KPI traces", 0},
    {"QORPolyMorph_WarningNewGaps", "[WARNINGNEWGAPS] Sets the warning gaps on TopDeform operator", 0},
    {"QORPolyMorph_MarshDefine",
     "[MARSHDEFINE] Sets the Marsh define [1 : Marsh define with wire | 2 : Marsh define with vertex]", 0},
    {"QORPolyMorph_MinSizeBigField",
     "[MINSIZEBIGFIELD] Sets the minimal number for a vector field to be considered as \"big\"", 500},
    {"QORPolyMorph_AdaptAtt", "[ADAPTATT]If set, an attenuation is performed on adapted areas", 0},
    {"QORPolyMorph_Attenuation",
     "[ATTENUATION] Sets the attenuation of VectorField (default:AVERAGE) [0:NONE: | 1:LOW | 2:AVERAGE | 3:HIGH", -1},
    {"QORPolyMorph_VUXReplayMaxNumberName", "[VUXREPLAYMAXNUMBERNAME] Sets the max number of VUXReplay in renaming", 0},
    {"QORPolyMorph_DisplayPointOrder",
     "[DISPLAYPOINTORDER] If set, display the order of input points in NVUX (keep the NVUX open before run)", 0},
    {"QORMLOProject_POLYMORPH_BIG_SLOPES", "MLO PolyMorph : Show/Hide the big slopes [0 off - 1 on]", 0},
    {"QORMLOProject_POLYMORPH_CRACKS", "MLO PolyMorph : Show/Hide the cracks [0 off - 1 on]", 0},
    {"QORMLOProject_POLYMORPH_CROSSEDVECTORS", "MLO PolyMorph : Show/Hide the crossed vectors [0 off - 1 on]", 0},
    {"QORMLOProject_POLYMORPH_GEOMAPPLY",
     "[GEOMAPPLY]: Tune the set Geometrical Apply 0:off (default) | 1:QORFDFFUVType | 2:QORFDFGlobDefType | "
     "3:QORFDFByPlateFeType",
     0},
    {"QORMLOProject_POLYMORPH_APPROX",
     "[POLYMORPH_APPROX] Activates the approx strategy setting for TopDeform [0:off (default) - 1:on]", 0},
    {"QORMLOProject_POLYMORPH_APPROX_KEEPDEG",
     "[POLYMORPH_APPROX_KEEPDEG] : Set the keep degree in approx strategy [0:off - 1:on]", 0},
    {"QORMLOProject_POLYMORPH_APPROX_KEEPSEG",
     "[POLYMORPH_APPROX_KEEPSEG] : Set the keeping segmentation in approx strategy [0:off - 1:on]", 0},
    {"QORMLOProject_POLYMORPH_APPROX_KEEPPARAM",
     "[POLYMORPH_APPROX_KEEPPARAM] : set the keeping parametrization in approx strategy [0:off - 1:on]", 0},
    {"QORMLOProject_POLYMORPH_QUALITY_FILEFORMAT",
     "[POLYMORPH_QUALITY_FILEFORMAT] : set the file format for PolyMorph KPI [0:csv (default) - 1:txt (depreciated)]",
     0},
    {"QORMLOProject_POLYMORPH_QUALITY_DETAIL",
     "[POLYMORPH_QUALITY_DETAIL] : set the details for PolyMorph KPI [0:global (default) - 1:layer - 2:area]", 0},
    {"QORMLOProject_POLYMORPH_OFFSET",
     "[POLYMORPH_OFFSET] : activate input data anlysis and potential offset operator instead of TopDeform", 0},
    {"QORMLOProject_POLYMORPH_DIVIDEFACES",
     "[POLYMORPH_DIVIDEFACES] : enable face division along the TrZone parallel wires", 0},
    {"QORMLOProject_POLYMORPH_KEEPSHELLS",
     "[POLYMORPH_KEEPSHELLS] : enable keep shells option in final join assembling all morphed faces", 0},
    {nullptr, nullptr, 0},
    {"QORTrZone_Quality",
     "[QUALITY] If set, counts the number of succedeed, partial, failed transition zones to get quality KPIs", 0},
    {"QORTrZone_KeepData",
     "[KEEPDATA] If set, only load the <numData>-th TransitionZoneInputData in TransitionZone VUXReplay scenario", 0},
    {"QORTransitionZone_PseudoFillet",
     "[CONCEPTFILLET] 1 : smooth area is stopped at first encountered pseudo-fillet face /  2 : '1' behavior + stops "
     "propagation of smooth area if input faces contains pseudo-fillet",
     0},
    {"QORTrZone_DebugAttr",
     "[DEBUGATTR] If set, attach a QORTrZoneDebugAttr to input edges of TransitionZone to have a visual debug", 0},
    {"QORTransitionZone_AvoidParallel", "[AVOIDPARALLEL] Avoid parallel to improve performances", 1},
    {"QORTransitionZone_DebugOutput",
     "[DEBUGOUTPUT] create a body which containing all output points and vertices (LP/IV/AP)", 0},
    {"QORTransitionZone_AdaptiveSize", "[ADAPTIVESIZE] Adaptive TrZone Size", 0},
    {nullptr, nullptr, 0},
    {"QORMLOProject_TopoBuilder_DebugPanel",
     "[TOPOBUILDER_DEBUGPANEL] Enable the TopoBuilder debug tab - [0(off),1(on)]", 0},
    {"QORTopoBuilder_KnownIssue1",
     "[TOPOBUILDER_KISSUE1] Known Issue 1 fix : offset of inside vertices on stacking zone", 1},
    {"QORTopoBuilder_DebugDepenetration", "[TOPOBUILDER_DEBUGDEPENETRATION] Enable debug routines for Depenetration",
     0},
    {"QORTopoBuilder_NoStackingRegion", "[TOPOBUILDER_NOSTACKINGREGION] Enable No-Stacking Depenetration ", 1},
    {"QORTopoBuilder_ActivateDepenetration", "[TOPOBUILDER_ACTIVATEDEPENETRATION] Activate Stacking Depenetration", 1},
    {"QORTopoBuilder_OffsetCorrection", "[TOPOBUILDER_OFFSETCORRECTION] Activate Offset Correction", 1},
    {nullptr, nullptr, 0},
    {"QORDistribute_CPU", "[DISTRIBUTE_CPU] If set, dump of CPU Time in MSOUtilities - MSO services", 0},
    {"QORDistribute_MaxDegree",
     "[DISTRIBUTE_MAXDEGREE] Sets the max degree in MSO Approx service for KPI (5 good value)", 0},
    {"QORDistribute_MaxNbArcs",
     "[DISTRIBUTE_MAXNBARCS] Set the maximum number of arcs, for MSO service KPI (3.10 good values)", 0},
    {"QORMLOProject_CheckLayers", "[CHECKLAYERS] Check Layers for RQE - [0(off),1(on)]", 0},
    {"CheckLayers_JsonFile", "[CHECKLAYERS_JSONFILE] Create IntersectionCheck.json file in QWT output - [0(off),1(on)]",
     0},
    {"RQE_InteractiveDebugTrace", "[RQE_INTERACTIVEDEBUGTRACE] Interactive debug trace for RQE QWTs - [0(off),1(on)]",
     0},
    {"QORMLOProject_CheckLayers_Offsetability",
     "[CHECKLAYERS_OFFSETABILITY] Check layers offsetability for RQE - [0(off),1(on)]", 0},
    {"QORMLOProject_Global_Adaptive_Sampling",
     "[GLOBAL_ADAPTIVE_SAMPLING] 5mm sampling or piloted by SamplingPilotOpe - [0(off),1(on)]", 0},
    {"QORMLOProject_CheckLayers_Cracks", "[CHECKLAYERS_CRACKS] Enable new crack detection - [0(off),1(on)]", 1},
    {"RQE_AugmentedDumpForAssessment",
     "[RQE_AUGMENTEDDUMPFORASSESSMENT] Enable detailed dump in TVD QWTs in a CSV file - [0(off),1(on)]", 0},
    {"QORMLOProject_CheckLayers_MissingFaces",
     "[CHECKLAYERS_MISSINGFACES] Enable missing faces detection - [0(off),1(on)]", 0},
    {"QORMLOProject_CheckLayers_IntersectionTypes",
     "[CHECKLAYERS_INTERSECTIONTYPES] Enable new types detection for intersections - [0(off),1(on)]", 1},
    {"QORMLOProject_MLODebug_InputComparison",
     "[MLODEBUG_INPUTCOMPARISON] Enable debug body computing allowing MLO inputs comparison - [0(off),1(on)]", 0},
    {"QORMLOProject_MLODebug_IssueIsolation",
     "[MLODEBUG_ISSUEISOLATION] Enable local extraction of an identified issue - [0(off),1(interactif manual "
     "record),2(automatic file stream), 3(automatic file unstream)]",
     0},
};

// Has its own numbering through ProjectValueName, separate from the levels. The reserved row is
// index 4, which puts the slope angle, given in degrees, at index 7.
Entry<double> values[] = {
    {"PolyMorph_G0Tol", "[G0TOL] Changes the G0 tolerance", 0},
    {"QORPolyMorph_SmoothFactor", "[SMOOTHFACTOR] Sets the smooth factor of vector field", 0},
    {"QORMLOProject_POLYMORPH_APPROX_NBMAXDEG",
     "[POLYMORPH_APPROX_NBMAXDEG] Sets the number of max degree for Approx Strategy.", 8},
    {"QORMLOProject_POLYMORPH_APPROX_NBMAXSPAN",
     "[POLYMORPH_APPROX_NBMAXSPAN] Sets the number of max degree for Approx Strategy.", 64},
    {nullptr, nullptr, 0},
    {"QORTransitionZone_PseudoFillet_rMin",
     "[CONCEPTFILLET_RMIN] Sets the minimal curvature in mm to consider a face a concept-fillet", 15},
    {"QORTrZone_OffsetValue", "[OFFSEVALUE] If set, changes the offset value for TransitionZone operator", -1},
    {"QORTrZone_SlopeAngle", "[TRZ_SLOPEANGLE] Changes the angle of transition zone slopes", 15},
};

// A text that is no number counts as 0.
const bool isRead = [] {
  // Runs once, after the tables above are set up, since objects in one source are initialised from
  // top to bottom. Later changes of the environment are not seen, and initialisers elsewhere that
  // run earlier would still find the presets. Reserved rows are skipped. A variable set to 2 gives
  // level 2, an unset one leaves the preset, and a word such as yes turns off even a switch that
  // is preset to 1.
  for (auto& level : levels)
    if (const char* const text = level.variable ? QORGetEnv(level.variable) : nullptr) level.now = std::atoi(text);
  // The same for the second table, where fractions count: 12.5 stays 12.5, while a level would
  // become 12.
  for (auto& value : values)
    if (const char* const text = value.variable ? QORGetEnv(value.variable) : nullptr) value.now = std::atof(text);
  // The result has no meaning of its own; a variable is needed so that the lambda runs during
  // initialisation.
  return true;
}();

}  // namespace

// Counts the reserved rows too, so a loop up to this number also meets entries without a help
// text.
int GetMLOProjectNumber() { return int(std::size(levels)); }
// The index is not checked, here or in the functions below: it has to be a row of the table.
int GetMLOProjectLevel(Pilot::ProjectName iSwitch) { return levels[iSwitch].now; }
// Any level other than 0 counts as on, also a negative one: the attenuation, preset to -1, reports
// 1.
unsigned char GetMLOProjectStatus(Pilot::ProjectName iSwitch) { return levels[iSwitch].now != 0; }
int GetMLOProjectDefaultLevel(Pilot::ProjectName iSwitch) { return levels[iSwitch].preset; }
// Gives the help text, not the name of the environment variable, and null for a reserved row.
const char* GetMLOProjectName(Pilot::ProjectName iSwitch) { return levels[iSwitch].help; }
void SetMLOProjectLevel(Pilot::ProjectName iSwitch, int iLevel) { levels[iSwitch].now = iLevel; }
// Stores 0 or 1 and so loses a finer level: a switch at 3 that is set to on stands at 1
// afterwards. SetMLOProjectLevel keeps the number.
void SetMLOProjectStatus(Pilot::ProjectName iSwitch, unsigned char iOn) { levels[iSwitch].now = iOn != 0; }
// Goes back to the preset of the table, not to what the environment asked for at the start.
void SetMLOProjectToDefaultLevel(Pilot::ProjectName iSwitch) { levels[iSwitch].now = levels[iSwitch].preset; }

double GetMLOProjectValue(Pilot::ProjectValueName iValue) { return values[iValue].now; }
double GetMLOProjectDefaultValue(Pilot::ProjectValueName iValue) { return values[iValue].preset; }
// The help text again, null for the reserved row.
const char* GetMLOProjectValueName(Pilot::ProjectValueName iValue) { return values[iValue].help; }
// Takes the number as it is, without a check of its range; QORMLOZoneLength, for one, handles an
// angle of 0 itself.
void SetMLOProjectValue(Pilot::ProjectValueName iValue, double iTo) { values[iValue].now = iTo; }
void SetMLOProjectToDefaultValue(Pilot::ProjectValueName iValue) { values[iValue].now = values[iValue].preset; }

// The length of a transition zone: a fixed multiple of the model size, or, with the adaptive
// switch on, as long as a slope of the set angle needs to climb the step.
double QORMLOZoneLength(double iStepHeight, double iModelSize) {
  const double preset = 20 * iModelSize;
  if (!GetMLOProjectStatus(Pilot::TRZONE_ADAPTIVESIZE)) return preset;
  // The angle is turned from degrees to radians for std::tan. At the preset of 15 the slope is
  // about 0.268, so a step of 2 needs a length of about 7.46.
  const double slope = std::tan(GetMLOProjectValue(Pilot::TRZONE_SLOPEANGLE) * QORPI / 180);
  // An angle of 0 would divide by zero, and one between 90 and 180 would give a negative length;
  // both fall back to the fixed length.
  return slope > 0 ? iStepHeight / slope : preset;
}
