#pragma once
// The switches and tuning values of all operators for layers. Each is read from its environment variable when the
// library is loaded; a program may change it before it runs an operator.
//
//   SetMLOProjectLevel(QORMLOProjectPilot::TRZONE_ADAPTIVESIZE, 1);  // zones as long as the highest step asks for
//
// Nothing guards them: operators only read.
#include "Base/Export.h"

struct QORMLOProjectPilot {
  enum ProjectName {
    MLO_BORDERWAVES,
    MLO_RESERVED_1,
    POLYMORPH_SHOW_FIELD,
    POLYMORPH_QUALITY,
    POLYMORPH_WARNINGNEWGAPS,
    POLYMORPH_MARSHDEFINE,
    POLYMORPH_MINSIZEBIGFIELD,
    POLYMORPH_ADAPTATT,
    POLYMORPH_ATTENUATION,
    POLYMORPH_VUXREPLAYMAXNUMBERNAME,
    POLYMORPH_DISPLAYPOINTORDER,
    POLYMORPH_BIG_SLOPES,
    POLYMORPH_CRACKS,
    POLYMORPH_CROSSEDVECTORS,
    POLYMORPH_GEOMAPPLY,
    POLYMORPH_APPROX,
    POLYMORPH_APPROX_KEEPDEG,
    POLYMORPH_APPROX_KEEPSEG,
    POLYMORPH_APPROX_KEEPPARAM,
    POLYMORPH_QUALITY_FILEFORMAT,
    POLYMORPH_QUALITY_DETAIL,
    POLYMORPH_OFFSET,
    POLYMORPH_DIVIDEFACES,
    POLYMORPH_KEEPSHELLS,
    MLO_RESERVED_24,
    TRZONE_QUALITY,
    TRZONE_KEEPDATA,
    TRZONE_CONCEPTFILLET,
    TRZONE_DEBUGATTR,
    TRZONE_AVOIDPARALLEL,
    TRZONE_DEBUGOUTPUT,
    TRZONE_ADAPTIVESIZE,
    MLO_RESERVED_32,
    TOPOBUILDER_DEBUGPANEL,
    TOPOBUILDER_KISSUE1,
    TOPOBUILDER_DEBUGDEPENETRATION,
    TOPOBUILDER_NOSTACKINGREGION,
    TOPOBUILDER_ACTIVATEDEPENETRATION,
    TOPOBUILDER_OFFSETCORRECTION,
    MLO_RESERVED_39,
    DISTRIBUTE_CPU,
    DISTRIBUTE_MAXDEGREE,
    DISTRIBUTE_MAXNBARCS,
    CHECKLAYERS,
    CHECKLAYERS_JSONFILE,
    RQE_INTERACTIVEDEBUGTRACE,
    CHECKLAYERS_OFFSETABILITY,
    GLOBAL_ADAPTIVE_SAMPLING,
    CHECKLAYERS_CRACKS,
    RQE_AUGMENTEDDUMPFORASSESSMENT,
    CHECKLAYERS_MISSINGFACES,
    CHECKLAYERS_INTERSECTIONTYPES,
    MLODEBUG_INPUTCOMPARISON,
    MLODEBUG_ISSUEISOLATION,
  };
  enum ProjectValueName {
    POLYMORPH_G0TOL,
    POLYMORPH_SMOOTHFACTOR,
    POLYMORPH_APPROX_NBMAXDEG,
    POLYMORPH_APPROX_NBMAXSPAN,
    MLO_VALUE_RESERVED_4,
    TRZONE_CONCEPTFILLET_RMIN,
    TRZONE_OFFSETVALUE,
    TRZONE_SLOPEANGLE,
  };
};

QORExport int GetMLOProjectNumber();  // of switches
QORExport int GetMLOProjectLevel(QORMLOProjectPilot::ProjectName iSwitch);
QORExport unsigned char GetMLOProjectStatus(QORMLOProjectPilot::ProjectName iSwitch);  // 1: its level is not 0
QORExport int GetMLOProjectDefaultLevel(QORMLOProjectPilot::ProjectName iSwitch);
QORExport const char* GetMLOProjectName(QORMLOProjectPilot::ProjectName iSwitch);  // what it does; null when reserved
QORExport void SetMLOProjectLevel(QORMLOProjectPilot::ProjectName iSwitch, int iLevel);
QORExport void SetMLOProjectStatus(QORMLOProjectPilot::ProjectName iSwitch, unsigned char iOn);
QORExport void SetMLOProjectToDefaultLevel(QORMLOProjectPilot::ProjectName iSwitch);

QORExport double GetMLOProjectValue(QORMLOProjectPilot::ProjectValueName iValue);
QORExport double GetMLOProjectDefaultValue(QORMLOProjectPilot::ProjectValueName iValue);
QORExport const char* GetMLOProjectValueName(QORMLOProjectPilot::ProjectValueName iValue);
QORExport void SetMLOProjectValue(QORMLOProjectPilot::ProjectValueName iValue, double iTo);
QORExport void SetMLOProjectToDefaultValue(QORMLOProjectPilot::ProjectValueName iValue);

/// How far the zone of a step reaches: 20, or what lets it rise at the angle that the pilot names. Presets grow with a
/// model that is replayed in another size.
QORExport double QORMLOZoneLength(double iStepHeight, double iModelSize = 1);
