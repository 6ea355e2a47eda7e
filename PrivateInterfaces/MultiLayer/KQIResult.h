#pragma once
// The quality of the layers of one run: counted once, recorded, and held against that of a later run.
#include <map>
#include <utility>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Text.h"
#include "QORMLORecords.h"

class QORRecordFields;
class QORSoftwareConfiguration;
class QORVUXJournalList;
class QORVUXOutput;

struct QORExport QORMLOKQICrack {
  int _CrackType = 4;          // 1, 2: a closed and an open crack, 3: a missing face, 4: none
  std::vector<int> _EdgeTags;  // of the crack, or round the missing face
};

struct QORExport QORMLOKQIIntersection {
  int _Layer1ID = 0, _Layer2ID = 0;
  int _IntersectionType = 0;  // a LayersIntersectionType
  unsigned _Face1Tag = ~0u, _Face2Tag = ~0u;
};

struct QORExport QORMLOKQILayerData {
  QORUnicodeString _LayerName;
  int _BodyTag = -1;
  int _NumberOfFaces = 0, _NumberOfShells = 0, _NumberOfLoops = 0, _NumberOfBorders = 0;
  bool _IsOffsetable = false;
  std::vector<int> _NonOffsetableFaces;  // tags
  std::vector<QORMLOKQICrack> _Cracks;
  void Describe(QORRecordFields& ioFields);
};

/// What is counted and compared is a matter of the filter, which the environment variable
/// QORMLOKQIResult_mlotstKQIFilter sets; preset: all.
class QORExport QORMLOKQIResult {
 public:
  enum Filter {
    Crossings = 1,
    Penetrations = 2,  // all other contacts
    Offsetability = 4,
    Cracks = 8,
    MissingFaces = 16,
    Topology = 32,
    UnmappedDetails = 64
  };
  /// Bits that a comparison answers.
  enum Status {
    Progression = 1,   // something of the reference is gone
    Regression = 2,    // there is something new
    Unknown = 4,       // cells that the cracks do not explain
    CannotCompare = 8  // other layers
  };
  using Pair = std::pair<int, int>;

  QORMLOKQIResult();
  void AddLayer(int iLayerID, const QORMLOKQILayerData& iLayer) {
    _Layers.emplace(iLayerID, iLayer);
  }  // the first one stays
  void AddIntersection(int iFirstID, int iSecondID, const QORMLOKQIIntersection& iIntersection) {
    _IntersectingPairs[{iFirstID, iSecondID}].push_back(iIntersection);
  }
  const QORMLOKQILayerData* GetLayer(int iLayerID) const;
  /// How far faces are from those of the reference that they should be; set after bodies were compared.
  void SetUnmappedFacesInfo(double iMostDeviation, bool iSomeAreCompletely) {
    _MaxUnmappedDeviation = iMostDeviation, _HasCompletelyUnmappedFaces = iSomeAreCompletely;
  }

  void Dump(QORVUXOutput& ioOut) const;
  void DumpLayers(QORVUXOutput& ioOut) const;
  void DumpIntersections(QORVUXOutput& ioOut) const;
  void DumpForDatabase(QORVUXOutput& ioOut) const;  // one line of totals
  static QORUnicodeString GetStatusText(int iStatus);
  void Describe(QORRecordFields& ioFields);  // reading adds to what is there

  // Status bits; what differs is written line by line.
  static int CompareWithReference(const QORMLOKQIResult& iReference, const QORMLOKQIResult& iResult,
                                  QORVUXOutput& ioOut);
  static int CompareLayer(const QORMLOKQILayerData& iReference, const QORMLOKQILayerData& iResult, int iFilter,
                          QORVUXOutput& ioOut);
  using Intersections = std::vector<QORMLOKQIIntersection>;
  static int CompareIntersections(const Intersections& iReference, const Intersections& iResult, bool iCrossings,
                                  bool iPenetrations, QORVUXOutput& ioOut);

  int _Filter;
  std::map<int, QORMLOKQILayerData> _Layers;         // by identifier
  std::map<Pair, Intersections> _IntersectingPairs;  // of layers
  double _MaxUnmappedDeviation = -1;
  bool _HasCompletelyUnmappedFaces = false;
};
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQILayerData& iLayer);
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQICrack& iCrack);
QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQIIntersection& iIntersection);

class QORExport QORMLOCheckUtilities {
 public:
  using Layers = std::vector<std::pair<const QORMLOLayerInfoForMLR*, QORBody*>>;  // with what they became
  using Cracks = std::map<QORUnicodeString, std::vector<QORMLOKQICrack>>;         // by layer

  /// Checks the layers and fills the record. E_FAIL when they could not be checked.
  static long CheckLayersForKQIResult(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                      const Layers& iLayers, QORMLOKQIResult& ioResult);
  /// Number of cracks that an operation has left, -1 when it cannot be told. Bodies that show them and missing faces
  /// are left in the factory when wanted, named after iName: what checks the layers later finds them there.
  static int CheckCracks(QORSoftwareConfiguration* iConfiguration, QORBody* iInput, QORBody* iResult,
                         QORVUXJournalList* iJournal, const QORUnicodeString& iName, QORListPtrQORCell* ioEdges,
                         bool iCreateBodies);
  /// What those bodies tell, of layers named "ForQWT_" and their name.
  static void GetCracksFromDebugBodies(QORGeoFactory* iFactory, Cracks& ioCracks);
};
