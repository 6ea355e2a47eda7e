#pragma once
#include <array>
#include <memory>
#include <vector>

#include "Base/TopData.h"
#include "FaceMatches.h"
#include "Signatures/Settings.h"

class QORVUXOutput;
class ShapeLibrary;

/// What the signatures of shape say of the faces of two bodies. They are measured when the first question comes: where
/// every face is known from the start there is none.
class FaceSimilarity {
 public:
  static constexpr int kSamples = 10000, kDivisions = 32;  // of each signature

  FaceSimilarity(QORBody* iBody1, QORBody* iBody2, const QORTopData& iData) : _bodies{iBody1, iBody2}, _data(iData) {}

  void SetTiltSignatureWeight(double iWeight) { _tiltWeight = iWeight; }
  /// Those of the other body that have no partner yet, within this distance. With any loops: whatever holes they have.
  SimilarFacesList::Entry FindCandidates(QORBodySide iSide, QORFace* iFace, double iDistance,
                                         const FaceMatches& iMatches, bool iWithAnyLoops = false);
  /// The largest distance at which a face without partner still stands alone with one candidate.
  double ComputeSignatureThresholdValue(const FaceMatches& iMatches);
  /// Pairs of allowed faces of the other side that stand to each other as two faces of this side do.
  std::vector<std::array<QORFace*, 2>> FindPairs(QORBodySide iSide, QORFace* iFace1, QORFace* iFace2,
                                                 const QORListPtrQORFace& iAllowed, const FaceMatches& iMatches);

 private:
  struct End {
    void operator()(ShapeLibrary* iLibrary) const;
  };
  ShapeLibrary& GetLibrary(const FaceMatches& iMatches);

  QORBody* _bodies[2];
  QORTopData _data;
  double _tiltWeight = 1;
  std::unique_ptr<ShapeLibrary, End> _library;  // kept from run to run
};
