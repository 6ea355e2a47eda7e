#pragma once
#include "Base/ObjectModel.h"

class QORVUXOutput;

/// The version levels of a run: for each topic of the road a small number that has grown with it, computed once from
/// the level of the caller's configuration. Beside them switches for tests and for debugging.
///
///   if (context->GetLevel(QORAutoMidSurfacePilot::Offset) >= 7) …
///
/// While debug mode is on (Base/System.h) and the variable QORAutoMidSurfacePilot holds "GetEnv", a variable such as
/// QORAutoMidSurface_Offset sets a level.
class QORExport QORAutoMidSurfacePilot : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePilot);

 public:
  enum Versioning {
    Robustness,
    XScale,
    Initialization,
    PersistentInfra,
    Journal,
    Warnings,
    Performances,
    Utilities,
    PartialResult,
    LPattern,
    TPattern,
    KPattern,
    NPattern,
    XPattern,
    YPattern,
    CavityPattern,
    CyclicPattern,
    HullPattern,
    RibPattern,
    StructurePattern,
    MacroPattern,
    MacroPatternDetection,
    MacroHole,
    MultiJunction,
    HoleJunction,
    LJunction,
    NBranchJunction,
    TJunction,
    JunctionSet,
    Sorter,
    Graph,
    Nodes,
    ParasitePair,
    Pairing,
    QuasiPairing,
    QuasiOffset,
    Grouping,
    HoleConstructor,
    HoleConstructorRobustness,
    HoleDetection,
    Relimitation,
    BodyCreator,
    MMS,
    MSM,
    VOInputs,
    MidSurfaceMinimal,
    Offset,
    Thickness,
    Extrapolation,
    Blend,
    ZeroRadiusBend,
    PostProcess,
    VariableThickness,
    Error,
    FreeFormJunction,
    AutoSkinFillerRobustness,
    CastedParts,
    FacesGroups,
    RelimitWithLateralRibbons,
    LocalJunctions,
    Attributes,
    ThicknessComputation,
    Trim,
    MirrorPairing,
    Stabilization,
    InitPair,
    FeatureRecognition,
    UseJunctionSolverOpe,
    ProfiledParts,
    TrickyEdges,
    ArcEdges,
    HVOConstraints,
    HVOPrep,
    MiddleWireExtrusion,
    NbVersioning
  };
  enum Test {
    ProjectLevel,
    DumpGraph,
    ExportGraphAsGexf,
    DumpJunctionsToDoc,
    AvoidStepJump,
    SimulationMode,
    HullPattern_LowPassFilter,
    Deactivate5BranchJunctions,
    Deactivate6BranchJunctions,
    DeactivateXJunctions,
    UseFacePairingAnalyzerOpe,
    SuccessRateComputation,
    RunTrimPieces,
    DelayCleanBodies,
    DetectRemainingFillets,
    CleanFacesGroupBorders,
    PairingsTL,
    ProfiledDetection,
    ForceStructureRecog,
    SaveSubLJunctions,
    RunJoinNonManifold,
    NbTest
  };
  enum Debug {
    DebugFacesGroups,
    DebugMirrorPlanes,
    DebugBodyAnalyzer,
    DebugGraph,
    DebugJunctions,
    DebugMMS,
    DebugPairings,
    ColorizeInputBody,
    DumpPilot,
    NbDebug
  };

  QORAutoMidSurfacePilot();
  void Init(short iLevel);
  void Dump(QORVUXOutput& ioOut) const;

  short operator[](Versioning iWhich) const { return _TabOfVersioningVariables[iWhich]; }
  short operator[](Test iWhich) const { return _TabOfTestVariables[iWhich]; }
  short operator[](Debug iWhich) const { return _TabOfDebugVariables[iWhich]; }
  void Set(Test iWhich, short iLevel) { _TabOfTestVariables[iWhich] = iLevel; }  // for tests of single steps

  // Variables that are read once in a process, in any mode; 0 when unset.
  static short GetCastedPartsFromEnv();           // QORDefeaturingMidSurface_CastedParts
  static short GetFlatShapeModeFromEnv();         // QORMidSurface_FlatShapeMode
  static short GetUseJunctionSolverOpeFromEnv();  // QORMidSurface_UseJunctionSolverOpe

 private:
  void Override(const char* iName, short& ioLevel) const;
  short _Level = 0;
  short _TabOfVersioningVariables[NbVersioning] = {};
  short _TabOfTestVariables[NbTest] = {};
  short _TabOfDebugVariables[NbDebug] = {};
  bool _ReadEnvironment = false;
};
