#pragma once
// What the steps of the fillet on plies hand to each other.
#include <string>
#include <vector>

#include "Base/CellLists.h"
#include "Base/TopData.h"

class QORGeoFactory;
class QORVUXOutput;
class QORVUXProgressBar;

/// The middle radius is the nominal one.
struct QORFOPRange {
  double smallest = 0, largest = 0;
  double Middle() const { return (smallest + largest) / 2; }
};

/// What the caller asks for.
struct PliesSettings {
  QORBody* body = nullptr;
  QORFOPRange convex, concave, slopeConvex, slopeConcave;
  QORListPtrQORFace keepFaces;
  QORListPtrQOREdge slopeEdges;
  QORListPtrQORVertex patchVertices;
  bool previewOnly = false, prefersNominal = false;
};

/// What came out beside the body.
struct PliesReport {
  QORListPtrQORBody wires;  // the edges of each attempt
  QORRawCollint successes;  // of the attempts
  QORListPtrQORFace nominal, otherRadius, noFillet;
  QORRawColldouble otherRadii;
  QORListPtrQORVertex failedPatches;
  int sharpEdges = 0;
};

/// Where the steps work.
struct PliesPlace {
  QORGeoFactory* factory;
  QORSoftwareConfiguration* configuration;
  QORVUXProgressBar* progress;
  QORVUXOutput& trace;
  QORTopData Data(QORVUXJournalList* ioJournal = nullptr) const { return QORTopData(configuration, ioJournal); }
};

struct PliesSharpEdges {
  QORListPtrQOREdge all, convex, concave, nonManifold;
};

/// An edge that could not be rounded. While it is set aside no rule chooses it.
struct PliesFailure {
  QOREdge* edge;
  std::string reason;
  bool isSetAside = true;
};

/// A vertex that waits for its patch.
struct PliesPatch {
  QORVertex *given, *now;  // of the input and of the current body
};

/// The body as far as it is rounded, and what is known of its cells.
struct PliesState {
  QORBody* body = nullptr;
  PliesSharpEdges sharp;
  QORListPtrQORFace keepFaces;   // with those that go on smoothly
  QORListPtrQOREdge slopeEdges;  // the same
  /// Where strips and corners meet what they were laid on. These are not quite tangent everywhere, but count as smooth.
  QORListPtrQOREdge edgesNotToFillet;
  std::vector<PliesFailure> failures;
  std::vector<PliesPatch> patches;

  void SetAside(const QORListPtrQOREdge& iEdges, const std::string& iReason);
  void TakeUpFailures();  // they are tried again
  int CountOpen() const;  // sharp edges that are not set aside
  bool IsSlopeRibbon(const class QORFOPRibbon& iRibbon) const;
};
