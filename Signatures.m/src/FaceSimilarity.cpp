/*
 * Answers which faces of one body resemble a face, or a pair of faces, of the other, through one
 * library that holds both bodies. GetLibrary builds it at the first question and keeps it; the
 * matches given then decide only which faces are measured in advance. FindCandidates leaves out
 * used faces of the other body, and ComputeSignatureThresholdValue repeats it with a growing
 * limit.
 */
#include "FaceSimilarity.h"

#include "Base/Error.h"
#include "BodyPair.h"
#include "Signatures/ShapeLibrary.h"
#include "StepClock.h"
#include "Topology/Objects.h"

void FaceSimilarity::End::operator()(ShapeLibrary* iLibrary) const { iLibrary->Release(); }

ShapeLibrary& FaceSimilarity::GetLibrary(const FaceMatches& iMatches) {
  if (_library) return *_library;
  std::unique_ptr<ShapeLibrary, End> library(QORVUXCheck(ShapeLibrary::New(kSamples, kDivisions, &_data)));
  StepClock clock;
  for (QORBodySide side : {QORBody1, QORBody2}) {
    library->AddBody(_bodies[side]);
    QORListPtrQORCell open;  // the questions will be about these
    for (QORFace* face : _bodies[side]->GetFaces())
      if (!iMatches.IsUsed(side, face)) open.Append(face);
    library->MeasureFaces(_bodies[side], open);
    clock.Tell(side == QORBody1 ? "Add body1 to library." : "Add body2 to library.");
  }
  // Handed over only once both bodies are in: if a step above throws, _library stays empty and the
  // next call starts afresh.
  _library = std::move(library);
  return *_library;
}

SimilarFacesList::Entry FaceSimilarity::FindCandidates(QORBodySide iSide, QORFace* iFace, double iDistance,
                                                       const FaceMatches& iMatches, bool iWithAnyLoops) {
  SignatureWeights weights;
  weights.tilt = _tiltWeight;
  if (iWithAnyLoops) weights.loops = 0, weights.needsFittingLoops = false;
  const QORBodySide other = QOROtherSide(iSide);
  QORListPtrQORFace skipped;
  iMatches.used[other].ConvertToList(skipped);
  SimilarFacesList::Entry entry{iFace, {}, {}};
  GetLibrary(iMatches).FindSimilarFaces(iFace, _bodies[iSide], _bodies[other], skipped, entry.candidates,
                                        entry.distances, iDistance, weights);
  return entry;
}

double FaceSimilarity::ComputeSignatureThresholdValue(const FaceMatches& iMatches) {
  constexpr double kLowest = 0.9, kHighest = 4, kStep = 0.5;
  double found = kLowest;
  for (QORFace* face : _bodies[QORBody1]->GetFaces()) {
    if (iMatches.IsUsed(QORBody1, face)) continue;
    // Starts from the limit found so far, since a lone candidate nearer than that could not raise
    // it. From 0.9 the steps run to 3.9; if 1.4 brings one candidate at 1.2, the limit becomes 1.2
    // and the search goes on until a second one turns up.
    for (double threshold = found; threshold < kHighest; threshold += kStep) {
      const QORRawColldouble distances = FindCandidates(QORBody1, face, threshold, iMatches).distances;
      if (distances.Size() > 1) break;  // a higher one finds no fewer
      if (distances.Size() == 1) found = std::max(found, distances[1]);
    }
  }
  return found;
}

std::vector<std::array<QORFace*, 2>> FaceSimilarity::FindPairs(QORBodySide iSide, QORFace* iFace1, QORFace* iFace2,
                                                               const QORListPtrQORFace& iAllowed,
                                                               const FaceMatches& iMatches) {
  SignatureWeights weights;
  weights.tilt = _tiltWeight;
  QORListPtrQORCell faces, allowed;
  faces.Append(iFace1);
  faces.Append(iFace2);
  allowed.Append(iAllowed);
  SimilarCellGroups* groups = nullptr;
  GetLibrary(iMatches).FindSimilarFaceGroupsAmong(faces, _bodies[iSide], _bodies[QOROtherSide(iSide)], allowed, groups,
                                                  weights);
  std::vector<std::array<QORFace*, 2>> pairs;
  if (!groups) return pairs;
  for (int i = 1; i <= groups->GetCount(); i++) {
    QORListPtrQORCell group;
    groups->GetItem(i, group);
    // Callers rely on the first of each pair standing for iFace1, the order in which faces was
    // filled. Release must wait until the groups have been copied out.
    pairs.push_back({group[1]->CastToFace(), group[2]->CastToFace()});
  }
  groups->Release();
  return pairs;
}
