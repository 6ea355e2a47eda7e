#pragma once
// Figures that the operators for layers leave while a test campaign runs, by the names of layers, and the files that
// are written of them. One store for the process: any thread may add to it; it is read when the runs are over.
#include <map>
#include <memory>
#include <vector>

#include "Base/Text.h"

class QORGeoFactory;
class QORTopTransitionZoneOpe;
class QORVUXOutput;

/// What became of one area of a layer that was deformed.
struct QORMLODebugAreaData {
  enum Kind { NoChange = 1, Offset, VariableOffset, QuasiOffset, NoOffset };
  int number = 0, faces = 0, vectors = 0, crossedVectors = 0, bigSlopeVectors = 0;
  bool isInputNotOffsetable = false, isDeformedNotOffsetable = false, isUncoherent = false, isMissing = false,
       isFrozen = false;
  double milliseconds = 0;
  int offsetKind = 0;  // one of Kind; 0: not told
  bool hasBumps = false;
};

class QORExport QORMLOInteractiveDebugLayerDatum {
 public:
  enum QORMLOInteractiveDebugRunStatus { None = 0, Full = 1, Fast = 2 };
  struct Zone {
    int limitPoints = 0, insideVertices = 0, additionalPoints = 0;
    double size = 0;
  };
  QORUnicodeString layerName;
  double layerThickness = 0;  // as it was told first
  int cracks = 0;
  long long notOffsetable = 0;  // faces
  QORMLOInteractiveDebugRunStatus runStatus = None;
  std::map<unsigned, Zone> zones;  // by their number
  std::vector<QORMLODebugAreaData> areas;

  /// Sum over the areas of what iOf answers.
  template <class Of>
  double Sum(Of iOf) const {
    double sum = 0;
    for (const QORMLODebugAreaData& area : areas) sum += double(iOf(area));
    return sum;
  }
};

class QORExport QORMLOInteractiveDebugData {
 public:
  struct Intersection {
    QORUnicodeString first, second;
    unsigned one, two;
    int three;
  };
  static QORMLOInteractiveDebugData* GetInstance();  // null when there is none
  static QORMLOInteractiveDebugData& GetOrCreateInstance();
  QORMLOInteractiveDebugLayerDatum& FindOrCreateLayerDatum(const QORUnicodeString& iName, double iThickness);
  int GetTotalNumberOfCracks() const;
  void WriteCracks(QORVUXOutput& ioOut) const;

  std::vector<std::unique_ptr<QORMLOInteractiveDebugLayerDatum>> layers;
  std::vector<Intersection> intersectionTypes;
  long long intersections = 0;
};

// Feeding. Each makes the store when there is none.
QORExport void QORMLODebugAddCrackData(const QORUnicodeString& iLayer, double iThickness, int iCracks);
QORExport void QORMLODebugAddIntersectionData(long long iNumber);
QORExport void QORMLODebugAddIntersectionTypeData(const QORUnicodeString& iFirst, const QORUnicodeString& iSecond,
                                                  unsigned iOne, unsigned iTwo, int iThree);
QORExport void QORMLODebugAddOffsetabilityData(const QORUnicodeString& iLayer, double iThickness, long long iNumber);
QORExport void QORMLODebugAddPolyMorphData(const QORUnicodeString& iLayer, double iThickness, int iCracks,
                                           const std::vector<QORMLODebugAreaData>& iAreas);
QORExport void QORMLODebugAddPolyMorphRunStatus(
    const QORUnicodeString& iLayer, double iThickness,
    QORMLOInteractiveDebugLayerDatum::QORMLOInteractiveDebugRunStatus iStatus);
/// Of all its zones that are not horizontal.
QORExport void QORMLODebugAddTrZData(const QORUnicodeString& iLayer, double iThickness,
                                     const QORTopTransitionZoneOpe* iOperator);

QORExport void QORMLODebugDelete();
/// Names the layers that were not made in the fast way.
QORExport bool QORMLODebugPolyMorphIsAllFastRun(QORUnicodeString& ioMessage);
QORExport void QORMLODebugResetAllPolyMorphRunStatus();

// Files. Without a folder they go to that of the test harness; without a store nothing is written.
QORExport void QORMLODebugDumpIntersectionsStudyInACSVFile(QORGeoFactory* iFactory);
QORExport void QORMLODebugDumpKPIsInACSVFile(QORGeoFactory* iFactory);
QORExport void QORMLODebugDumpOffsetStudyInACSVFile(QORGeoFactory* iFactory);
QORExport void QORMLODebugDumpSummaryInACSVFile(QORGeoFactory* iFactory, const QORUnicodeString& iFolder);
QORExport void QORMLODebugDumpSummaryInAFile(QORGeoFactory* iFactory, const QORUnicodeString& iFolder);
QORExport void QORMLODebugDumpPolyMorphSummaryInAFile(QORGeoFactory* iFactory, const QORUnicodeString& iFolder);
/// The same of figures that one run has kept to itself, as others may run beside it.
QORExport void QORMLODebugDumpPolyMorphSummaryOf(const QORMLOInteractiveDebugData& iOwn,
                                                 const QORUnicodeString& iFolder);
/// The heads of the four assessment files; who checks layers writes the rest.
struct QORMLODebugAssessment {
  std::unique_ptr<QORVUXOutput> cracks, intersections, topology, allMetrics;
};
QORExport QORMLODebugAssessment QORMLODebugDumpForAssessment();
