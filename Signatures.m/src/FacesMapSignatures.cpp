// What the signatures of shape say. They are measured when the first question comes: where every face is known from the
// start there is none.
#include <ctime>

#include "Base/Trace.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "Signatures/ShapeLibrary.h"

ShapeLibrary& QORTopFacesMapInSimilarBodiesImpl::GetShapeLibrary() {
  if (_ShapeLibrary) return *_ShapeLibrary;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  const QORTopData data = GetTopData();
  std::unique_ptr<ShapeLibrary, End> library(QORVUXCheck(ShapeLibrary::New(samples, divisions, &data)));
  for (QORBodySide side : {QORBody1, QORBody2}) {
    const clock_t start = clock();
    library->AddBody(_Bodies[side]);
    QORListPtrQORCell open;  // the questions will be about these
    for (QORFace* face : GetFaces(side))
      if (!IsUsed(side, face)) open.Append(face);
    library->MeasureFaces(_Bodies[side], open);
    out << "Time: took " << double(clock() - start) / CLOCKS_PER_SEC << " seconds to Add body" << side + 1
        << " to library.\n";
  }
  _ShapeLibrary = std::move(library);
  return *_ShapeLibrary;
}

void QORTopFacesMapInSimilarBodiesImpl::FindSimilarFaces(QORBodySide iSide, QORFace* iFace, double iThreshold,
                                                         QORListPtrQORFace& ioFaces, QORRawColldouble& ioDistances) {
  const QORBodySide other = QOROtherSide(iSide);
  QORListPtrQORFace skipped;
  _UsedFaces[other].ConvertToList(skipped);
  GetShapeLibrary().FindSimilarFaces(iFace, _Bodies[iSide], _Bodies[other], skipped, ioFaces, ioDistances, iThreshold);
}

/// Whether a face is the one that another one looks most like, where the boxes allow it.
bool QORTopFacesMapInSimilarBodiesImpl::IsFirstChoiceOf(QORBodySide iSide, QORFace* iFace, QORFace* iChoice,
                                                        double iThreshold) {
  SimilarFacesList::Entry entry{iFace, {}, {}};
  FindSimilarFaces(iSide, iFace, iThreshold, entry.candidates, entry.distances);
  entry.Prune([&](QORFace* candidate) { return FollowsOBBsDirs(iSide, iFace, candidate); });
  return entry.candidates.Size() && entry.candidates[1] == iChoice;
}

/// The largest distance at which a face without partner still stands alone with one candidate.
void QORTopFacesMapInSimilarBodiesImpl::ComputeSignatureThresholdValue() {
  constexpr double lowest = 0.9, highest = 4, step = 0.5;
  _SignatureThreshold = lowest;
  if (!IsAnythingLeft()) return;
  for (QORFace* face : GetFaces(QORBody1)) {
    if (IsUsed(QORBody1, face)) continue;
    for (double threshold = _SignatureThreshold; threshold < highest; threshold += step) {
      QORListPtrQORFace candidates;
      QORRawColldouble distances;
      FindSimilarFaces(QORBody1, face, threshold, candidates, distances);
      if (distances.Size() > 1) break;  // a higher one finds no fewer
      if (distances.Size() == 1) _SignatureThreshold = std::max(_SignatureThreshold, distances[1]);
    }
  }
}

std::vector<std::array<QORFace*, 2>> QORTopFacesMapInSimilarBodiesImpl::FindSimilarPairs(
    QORFace* iFace1, QORFace* iFace2, const QORListPtrQORFace& iAllowed) {
  QORListPtrQORCell faces, allowed;
  faces.Append(iFace1);
  faces.Append(iFace2);
  allowed.Append(iAllowed);
  SimilarCellGroups* groups = nullptr;
  GetShapeLibrary().FindSimilarFaceGroupsAmong(faces, _Bodies[Source()], _Bodies[Target()], allowed, groups);
  std::vector<std::array<QORFace*, 2>> pairs;
  if (!groups) return pairs;
  for (int i = 1; i <= groups->GetCount(); i++) {
    QORListPtrQORCell group;
    groups->GetItem(i, group);
    pairs.push_back({group[1]->CastToFace(), group[2]->CastToFace()});
  }
  groups->Release();
  return pairs;
}
