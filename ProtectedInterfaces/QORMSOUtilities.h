#pragma once
// The quality of finished layers as a document, and how two such documents differ.
//
//   std::unique_ptr<QORMSOUtilities> utilities(QORCreateMSOUtilities(configuration));
//   QORUnicodeString now;
//   utilities->CreateKQIJsonString(layers, now);
//   QORPGMMapKQIDiagnosis* differences = nullptr;  // made when there are some; the caller's
//   if (utilities->MapKQIWithJsonString(before, now, differences, nullptr) != S_OK) Show(differences->Dump());
#include <vector>

#include "QORMLORecords.h"

class QORIPGMKQICheckOption;
class QORSoftwareConfiguration;

/// Which parts of two documents are compared; preset: all.
class QORExport QORKQICheckOption : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORKQICheckOption);

 public:
  QORKQICheckOption() = default;
  QORKQICheckOption(const QORIPGMKQICheckOption& iOption);
  bool NoTopologyCheck() const { return !_topology; }
  bool NoCrackCheck() const { return !_cracks; }
  bool NoIntersectionCheck() const { return !_intersections; }
  bool NoOffsetabilityCheck() const { return !_offsetability; }
  /// Turns checks off: "nocrack|notopology", also "nointersection" and "nooffsetability", 20 words at most. E_FAIL at
  /// the first word that is none of these; those before it hold.
  long Parser(const QORUnicodeString& iWords);

 private:
  bool _topology = true, _cracks = true, _intersections = true, _offsetability = true;
};
QORExport QORKQICheckOption* QORCreateKQICheckOption();

/// The differences of two documents, a line each, under a heading.
class QORExport QORMapKQIDiagnosis : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMapKQIDiagnosis);

 public:
  QORMapKQIDiagnosis();
  void AddDiagnosisString(const QORUnicodeString& iLines) { _text += iLines; }
  QORUnicodeString Dump() const { return _text; }

 private:
  QORUnicodeString _text;
};
using QORPGMMapKQIDiagnosis = QORMapKQIDiagnosis;

class QORExport QORMSOUtilities {
 public:
  explicit QORMSOUtilities(QORSoftwareConfiguration* iConfiguration);
  virtual ~QORMSOUtilities() = default;

  /// Counts of each layer, which layers meet, which cannot move by half their thickness, and cracks, as JSON. E_FAIL
  /// and no text when a layer is null or the layers could not be checked.
  long CreateKQIJsonString(const std::vector<const QORMLOLayerInfo*>& iLayers, QORUnicodeString& oText);
  /// S_OK when they say the same. Tags and what the layers lie in do not count. The lines go to the diagnosis that is
  /// given, or to a new one.
  long MapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                            QORPGMMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption);
  // The same for callers of other libraries.
  long CreateKQIJsonString(const std::vector<QORIPGMMLOLayerInfo*>& iLayers, QORUnicodeString& oText);
  long MapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                            QORPGMMapKQIDiagnosis*& ioDiagnosis, const QORIPGMKQICheckOption& iOption);

  // Smaller documents, for tests: counts of bodies by their names. The version is 1.
  long CreateKQIndicatorForTestOnly(const QORListPtrQORBody& iBodies, const std::vector<QORUnicodeString>& iNames,
                                    QORUnicodeString& oText, unsigned short iVersion) const;
  long MapKQIndicatorForTestOnly(const QORListPtrQORBody& iBodies, const std::vector<QORUnicodeString>& iNames,
                                 const QORUnicodeString& iReference, QORVUXOutput& ioReport) const;
  long ReadFileForTestOnly(const QORUnicodeString& iPath, QORUnicodeString& oText) const;  // into an empty text only

  /// Whether the last runs could take all layers from runs before them. Names those that were made anew. Told while the
  /// environment variable RQE_InteractiveDebugTrace is 1.
  unsigned char PolyMorphIsAllFastRun(QORUnicodeString& ioMessage) const;
  void ResetAllPolyMorphRunStatus();

  /// How long the zone is in which a layer runs down a step: 20, or as the pilot says by the height of the step.
  static double ComputeTransitionZoneSizeFromStepHeight(double iStepHeight);
  /// Names the next recorded run after a layer: "01_Part_Layer". The number starts again above the largest one.
  static void SetVUXReplayPrefixForQWTCreation(const QORUnicodeString& iLayerName, const char* iPart,
                                               const int* iLargest);

 private:
  QORSoftwareConfiguration* _configuration;
};
using QORPGMMSOUtilities = QORMSOUtilities;

/// The caller's. Raises without a configuration.
QORExport QORMSOUtilities* QORCreateMSOUtilities(QORSoftwareConfiguration* iConfiguration);
