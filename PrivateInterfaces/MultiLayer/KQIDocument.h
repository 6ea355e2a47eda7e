#pragma once
// Key quality indicators of finished layers: the document and its tables.
#include <cstdint>
#include <vector>

#include "Base/Text.h"

class QORBody;
class QORGMJsonObject;
class QORMapKQIDiagnosis;
class QORKQICheckOption;
class QORVUXOutput;

struct QORExport QORKQITopologyCheckJsonData {
  QORUnicodeString LayerName;
  int64_t BodyTag = 0, NbFaces = 0, NbShells = 0, NbLoops = 0, NbBorders = 0, NbCracks = 0;

  /// Counts all but the cracks; false for a body without faces.
  bool Count(QORBody* iBody);
};

struct QORExport QORKQIIntersectionCheckJsonData {
  int64_t NbIntersection = 0;  // pairs of layers that meet
  std::vector<QORUnicodeString> FirstLayers, SecondLayers;
  long FillJsonObject(QORGMJsonObject& ioSection) const;
};

struct QORExport QORKQIOffsetabilityCheckJsonData {
  struct Layer {
    QORUnicodeString name;
    int faces;  // that cannot move
  };
  std::vector<Layer> Layers;
  int64_t CountFaces() const;
  long FillJsonObject(QORGMJsonObject& ioSection) const;
};

struct QORExport QORKQICracksCheckJsonData {
  int64_t NbT1Cracks = 0, NbT2Cracks = 0;  // those of a layer stand with its other counts
  long FillJsonObject(QORGMJsonObject& ioSection) const;
};

/// The whole document.
struct QORExport QORKQILayerCheckJsonData {
  std::vector<QORKQITopologyCheckJsonData> Layers;
  QORKQIIntersectionCheckJsonData Intersections;
  QORKQIOffsetabilityCheckJsonData Offsetability;
  QORKQICracksCheckJsonData Cracks;

  long FillJsonObject(QORGMJsonObject& ioRoot) const;
  long ToJsonString(QORUnicodeString& oText) const;
};

/// S_OK when both documents say the same.
QORExport long QORMapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                       QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption);
/// The same; the lines tell better ("##IMPR") from worse ("##REG").
QORExport long QORMapKQIWithJsonStringForRegression(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                                    QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption);

// Tables with commas between their columns. Names that hold commas, quotes or line ends stand in quotes.
QORExport void QORMLODumpCracksForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut);
QORExport void QORMLODumpIntersectionsForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut);
QORExport void QORMLODumpTopologyForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut);
/// Ends the line that begins with the name of the test.
QORExport void QORMLODumpAllMetricsForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut);
