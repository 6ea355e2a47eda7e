#pragma once
// Switches for development, and where the CPU time of an automatic operator goes.
#include "Base/Collection.h"
#include "Base/Export.h"

class QORVUXOutput;

/// Switches are variables of the environment. They are off without the kernel's debug mode; its traces are not. Times
/// belong to the thread on which the operator runs.
class QORExport QORAUTOOPDEBUG {
 public:
  static void Init();   // at the start of a run: reads the switches again, forgets all times
  static void Clean();  // at its end: writes the times when "QORAutoBasePerfo" is on

  // Round the call of an inner operator. Calls may stand inside each other: each counts its own time without theirs.
  static void CallOperator(const char* iName, int iKeepOutput = 0);
  static void EndCallOperator(const char* iName);
  static void DisplayOperatorsCumulatedCPU(QORVUXOutput& ioOut);
  /// With "QORAutoFilletNoSpam" on: traces are muted until the matching call.
  static void DisableVuxout(int iKeepOutput = 0);
  static void RestoreVuxout();

  // Objects that alone shall be built, by their tags; none = all.
  static void GetBuildOnlyObjectTags(QORRawCollint& oTags);
  static bool IsInBuildOnlyMode();

  /// The next ribbon of a fillet on this thread fails, so that a test sees what becomes of its edge.
  static bool IsFilletFirstFilletThrowEnabled();
  static void SetFilletFirstFilletThrow(bool iOn);

  // Switches that a trace turns on as well stand with it.
  static bool IsCldMatchingDebugEnabled() { return IsOn(Coupling) || IsOn(CouplingTrace); }
  static bool IsNoCleanDebugEnabled() { return IsOn(NoClean); }
  static bool IsConstructionBodyDebugEnabled() {
    return IsOn(ConstructionBody) || IsOn(ConstructionBodyTrace) || IsNoSewingDebugEnabled();
  }
  static bool IsPolyLineFrontierViewDebugEnabled() { return IsOn(Frontier) || IsOn(FrontierTrace); }
  static bool IsDumpZonesDebugEnabled() { return IsOn(DumpZones); }
  static bool IsReconvergenceDebugEnabled() { return IsOn(Reconvergence); }
  static bool IsJournalDebugEnabled() { return IsOn(Journal); }
  static bool IsGroupSurfacesDebugEnabled() { return IsOn(GroupSurfaces); }
  static bool IsNoCleanNewerUnusedEnabled() {
    return IsOn(NoCleanNewerUnused) || IsOn(Coupling) || IsOn(ExtractCouple);
  }
  static bool IsAutoFilletInputBodyEnabled() { return IsOn(InputBody); }
  static bool AreSweepZoneEnabled() { return IsOn(EnableSweep); }
  static bool AreTurningBackZoneZoneEnabled() { return IsOn(EnableTurningBackEdge); }
  static bool RelimitFreeFilletByInputBody() { return IsOn(RelimitFreeFillet); }
  static bool AreFilletZoneDisabled() { return IsOn(DisableFillet); }
  static bool AreBlendZoneDisabled() { return IsOn(DisableBlend); }
  static bool ArePowerFillZoneDisabled() { return IsOn(DisablePowerFill); }
  static bool AreSphereZoneDisabled() { return IsOn(DisableSphere); }
  static bool AreMultiCvZoneDisabled() { return IsOn(DisableMultiCv); }
  static bool IsEnhancedMultiCvEnabled() { return true; }
  static bool IsNoRadiusLimitEnabled() { return IsOn(NoRadiusLimit); }
  static bool IsShowEnabled() { return IsOn(Show) || IsOn(ShowTrace); }
  static bool IsNoSewingDebugEnabled() { return IsOn(NoSewing) || IsOn(NoSewingTrace); }
  static bool IsDumpPreviewEnabled() { return IsOn(DumpPreview); }
  static bool IsKeepSurfaceLimitationDisabled() { return IsOn(DisableKeepFaceLimitation); }
  static bool IsG1ByG1ExtrapolationEnabled() { return IsOn(G1ByG1Extrapolation); }
  static bool IsGeomFeActivated() { return IsOn(GeomFe); }
  static bool IsBreakTracksEnabled() { return IsOn(BreakTracks); }
  static bool IsExtractCoupleDebugEnabled() { return IsOn(ExtractCouple); }
  static bool WallThicknessWithTritangency() { return IsOn(WallTritangency); }
  static bool IsNoSpamEnabled() { return IsOn(NoSpam); }
  static bool IsPerfoEnabled() { return IsOn(Perfo); }
  static bool IsUltimateBackupEnabled() { return IsOn(UltimateBackup); }
  static bool IsTightWallCouplingDisabled() { return IsOn(NoTightWall); }
  static bool IsMultiThreadEnabled() { return IsOn(MultiThread); }
  static bool ForceHighCurvatureFailure() { return IsOn(HighCurvatureFailure); }
  static bool IsFilletAssistantGenerateHTMLEnabled() { return IsOn(AssistantHtml); }
  static bool IsRemoveInternalLoopsEnabled() { return IsOn(RemoveInternalLoops); }
  static bool IsOnlyOneAutoFilletEnabled() { return IsOn(OnlyOneAutoFillet); }
  static bool ShowEdgesBetweenTwoSmoothSkins() { return IsOn(ShowEdgesBetweenSmoothSkins); }
  static bool IsBuildOnlyMinimalZonesActivated() { return IsOn(BuildOnlyZones) || IsOn(BuildOnlyZonesTrace); }
  static bool IsShowPolyhedronEnabled() { return IsOn(PolyhedronTrace); }
  static bool ShouldKeepInputBodyVisible() {
    return IsCldMatchingDebugEnabled() || IsShowEnabled() || IsExtractCoupleDebugEnabled();
  }

 private:
  // In the order of the table of names in the source.
  enum Switch {
    Coupling,
    NoClean,
    ConstructionBody,
    Frontier,
    DumpZones,
    Reconvergence,
    Journal,
    GroupSurfaces,
    NoCleanNewerUnused,
    InputBody,
    EnableSweep,
    EnableTurningBackEdge,
    RelimitFreeFillet,
    DisableFillet,
    DisableBlend,
    DisablePowerFill,
    DisableSphere,
    DisableMultiCv,
    NoRadiusLimit,
    Show,
    NoSewing,
    DumpPreview,
    DisableKeepFaceLimitation,
    G1ByG1Extrapolation,
    GeomFe,
    BreakTracks,
    ExtractCouple,
    WallTritangency,
    NoSpam,
    Perfo,
    UltimateBackup,
    NoTightWall,
    MultiThread,
    HighCurvatureFailure,
    AssistantHtml,
    RemoveInternalLoops,
    OnlyOneAutoFillet,
    ShowEdgesBetweenSmoothSkins,
    BuildOnlyZones,
    FrontierTrace,  // traces of the kernel from here on
    CouplingTrace,
    ShowTrace,
    ConstructionBodyTrace,
    SurfaceCreationTrace,
    NoSewingTrace,
    PolyhedronTrace,
    BuildOnlyZonesTrace,
    NbSwitches
  };
  static bool IsOn(Switch iSwitch);
};

/// Reads the switches of a run and tells its times at its end, after an error, too.
class QORAutoBaseDebuggedRun {
 public:
  QORAutoBaseDebuggedRun() { QORAUTOOPDEBUG::Init(); }
  ~QORAutoBaseDebuggedRun() { QORAUTOOPDEBUG::Clean(); }
  QORAutoBaseDebuggedRun(const QORAutoBaseDebuggedRun&) = delete;
};

/// Counts the CPU time of a scope under a name.
class QORAutoBaseCpuScope {
 public:
  explicit QORAutoBaseCpuScope(const char* iName) : _name(iName) { QORAUTOOPDEBUG::CallOperator(iName); }
  ~QORAutoBaseCpuScope() { QORAUTOOPDEBUG::EndCallOperator(_name); }
  QORAutoBaseCpuScope(const QORAutoBaseCpuScope&) = delete;

 private:
  const char* _name;
};
