// Faces that look alike and have no matched neighbour, such as the holes of a row: their place beside matched faces
// decides.
#include <cmath>

#include "QORTopFacesMapInSimilarBodiesImpl.h"

// Settles each open face in turn: a lone free candidate is taken if it follows, several are first
// tried through adjacent faces and then through the nearest matched ones.
void QORTopFacesMapInSimilarBodiesImpl::SearchSimilarFaceUsingNearestFace(SimilarFacesList& ioSimilar1,
                                                                          bool iWithAngleTests,
                                                                          bool iWithDistanceRatioTest) {
  for (SimilarFacesList::Entry& entry : ioSimilar1) {
    if (IsUsed(Source(), entry.face)) continue;
    entry.Prune([&](QORFace* candidate) { return !IsUsed(Target(), candidate); });
    if (!entry.candidates.Size()) continue;
    // Taken before matching: a match made below gets this place, and the propagation starts from
    // it instead of from the first pair.
    const int next = _PerfectSF.Size() + 1;
    // Only a match by nearest faces is spread from here. The candidates are counted again after
    // the search by adjacent faces, which gets the entry itself and may prune it.
    if (entry.candidates.Size() == 1)
      RecordIfItFollows(entry.face, entry.candidates[1], -1);
    else if (!SearchSimilarFaceUsingAdjacentFace(entry) && entry.candidates.Size() &&
             MatchByNearestFaces(entry, iWithAngleTests, iWithDistanceRatioTest))
      PropagateSimilarityToAdjacentFaces(ioSimilar1, false, true, next);
  }
}

// Looks for the candidate that stands to the partner of a nearby matched face as the face stands
// to that one. A refused choice leads on to the next nearest matched face, until five have been
// tried or none is left.
bool QORTopFacesMapInSimilarBodiesImpl::MatchByNearestFaces(SimilarFacesList::Entry& ioEntry, bool iWithAngleTests,
                                                            bool iWithDistanceRatioTest) {
  constexpr int attempts = 5;
  QORFace* face = ioEntry.face;
  QORListPtrQORFace tried;
  while (tried.Size() < attempts) {
    QORFace* nearest = GetNearestFace(face, tried);
    if (!nearest) return false;
    tried.Append(nearest);
    QORFace* image = _PerfectSF.GetPartner(Source(), nearest);
    QORListPtrQORFace allowed = ioEntry.candidates;
    allowed.Append(image);
    const auto pairs = FindSimilarPairs(face, nearest, allowed);
    // Null when the pair does not hold the image in its second place or its first face is already
    // matched.
    const auto choiceIn = [&](const std::array<QORFace*, 2>& pair) {
      return pair[1] == image && !_PerfectSF.Contains(Target(), pair[0]) ? pair[0] : nullptr;
    };
    if (pairs.size() == 1) {
      QORFace* choice = choiceIn(pairs[0]);
      if (choice && RecordIfItFollows(face, choice, -1)) return true;
    } else if (iWithAngleTests && pairs.size() == 2) {
      QORFace* choice = ChooseByAngle(face, nearest, {choiceIn(pairs[0]), choiceIn(pairs[1])});
      if (choice && RecordIfItFollows(face, choice, -1)) return true;
    } else if (iWithAngleTests && ioEntry.candidates.Size() == 2) {
      // Reached with no pair or more than two. Both choices are real faces here, which
      // ChooseByDistance needs, as it looks at them without a null test.
      const std::array<QORFace*, 2> choices{ioEntry.candidates[1], ioEntry.candidates[2]};
      QORFace* choice = ChooseByAngle(face, nearest, choices);
      if (choice && RecordIfItFollows(face, choice, -1)) return true;
      choice = iWithDistanceRatioTest ? ChooseByDistance(face, nearest, choices) : nullptr;
      if (choice && RecordIfItFollows(face, choice, -1)) return true;
    }
  }
  return false;
}

/// The one of two faces that is turned to the partner of the nearest face as the face is to that one; null when both
/// are turned alike.
QORFace* QORTopFacesMapInSimilarBodiesImpl::ChooseByAngle(QORFace* iFace, QORFace* iNearest,
                                                          const std::array<QORFace*, 2>& iChoices) {
  const QORMathVector& image = Look(Target(), _PerfectSF.GetPartner(Source(), iNearest)).normal;
  const double angle = Look(Source(), iFace).normal.GetAngleTo(Look(Source(), iNearest).normal);
  double angles[2];
  // A missing choice gets the greatest angle, so the other passes the next test and can still win;
  // two missing ones differ by 0 and give null.
  for (int i : {0, 1}) angles[i] = iChoices[i] ? Look(Target(), iChoices[i]).normal.GetAngleTo(image) : QORdoubleMax;
  if (std::abs(angles[0] - angles[1]) <= 0.7) return nullptr;
  // The two are over 0.7 radians apart, so no more than one lies within a degree of the angle and
  // the order of the tests does not matter. With a face at 0 to its neighbour and choices at 0 and
  // 1.57, the first is taken.
  for (int i : {1, 0})
    if (std::abs(angles[i] - angle) < QORDegreeToRadian) return iChoices[i];
  return nullptr;
}

/// The same by distances; the choice must look back at the face.
QORFace* QORTopFacesMapInSimilarBodiesImpl::ChooseByDistance(QORFace* iFace, QORFace* iNearest,
                                                             const std::array<QORFace*, 2>& iChoices) {
  const QORMathPoint& image = Look(Target(), _PerfectSF.GetPartner(Source(), iNearest)).centre;
  const double distance = Look(Source(), iFace).centre.DistanceTo(Look(Source(), iNearest).centre);
  if (distance <= 1) return nullptr;
  double ratios[2];
  for (int i : {0, 1}) ratios[i] = Look(Target(), iChoices[i]).centre.DistanceTo(image) / distance;
  if (std::min(ratios[0], ratios[1]) <= 0.1) return nullptr;
  if (std::max(ratios[0], ratios[1]) <= 1.1 * std::min(ratios[0], ratios[1])) return nullptr;
  // The ratio nearer to 1 wins: for a distance of 10, choices 9 and 15 away give 0.9 and 1.5,
  // hence index 0.
  QORFace* choice = iChoices[std::abs(1 - ratios[1]) <= std::abs(1 - ratios[0])];
  QORListPtrQORFace back;
  QORRawColldouble distances;
  FindSimilarFaces(Target(), choice, 1.5 * _SignatureThreshold, back, distances);
  const int rank = back.Locate(iFace);
  return rank == 1 || rank == 2 ? choice : nullptr;
}

/// Among the matched faces; null when all are excluded.
QORFace* QORTopFacesMapInSimilarBodiesImpl::GetNearestFace(QORFace* iFace, const QORListPtrQORFace& iExcluded) {
  const QORMathPoint& place = Look(Source(), iFace).centre;
  QORFace* nearest = nullptr;
  double least = QORdoubleMax;
  for (int i = 1; i <= _PerfectSF.Size(); i++) {
    QORFace* face = _PerfectSF.GetFace(Source(), i);
    // Squares keep the order of the distances; of equally near faces the one matched first stays.
    const double distance = Look(Source(), face).centre.SquareDistanceTo(place);
    if (distance >= least || iExcluded.Locate(face)) continue;
    nearest = face;
    least = distance;
  }
  return nearest;
}
