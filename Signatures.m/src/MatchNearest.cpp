// Faces that look alike and have no matched neighbour find their partners by their place beside matched faces.
#include <algorithm>
#include <cmath>

#include "MatchSearch.h"
#include "Topology/Objects.h"

// Used candidates are dropped first, which may leave a single one that needs no further evidence
// than the boxes. Otherwise the neighbours are asked before the nearest faces. MatchByNeighbours
// may prune the entry down to nothing, hence the second look at its size.
void MatchSearch::SearchSimilarFaceUsingNearestFace(bool iWithAngles, bool iWithDistances) {
  for (Entry& entry : candidates) {
    if (IsUsed(_source, entry.face)) continue;
    entry.Prune([&](QORFace* candidate) { return !IsUsed(_target, candidate); });
    if (!entry.candidates.Size()) continue;
    // The number the next recorded pair will get: with 7 pairs it is 8, so spreading starts at the
    // new pair and does not walk over the old ones.
    const int next = _work.matches.perfect.Size() + 1;
    if (entry.candidates.Size() == 1)
      RecordIfAllowed(entry.face, entry.candidates[1], -1);
    else if (!MatchByNeighbours(entry) && entry.candidates.Size() && MatchByNearest(entry, iWithAngles, iWithDistances))
      PropagateSimilarityToAdjacentFaces(false, true, next);
  }
}

bool MatchSearch::MatchByNearest(Entry& ioEntry, bool iWithAngles, bool iWithDistances) {
  constexpr int kAttempts = 5;
  QORFace* face = ioEntry.face;
  QORListPtrQORFace tried;
  while (tried.Size() < kAttempts) {
    QORFace* nearest = GetNearestFace(face, tried);
    if (!nearest) return false;
    // Excluded from the next call, so each attempt asks a matched face farther away, and the loop
    // comes to its end.
    tried.Append(nearest);
    QORFace* image = ImageOf(nearest);
    const auto pairs = FindPairs(face, nearest, ioEntry, image);
    const auto choiceIn = [&](const std::array<QORFace*, 2>& pair) {
      // The face was given to FindPairs first, so pair[0] is its possible partner and pair[1] has
      // to be the known partner of the nearest face.
      return pair[1] == image && !HasPair(pair[0]) ? pair[0] : nullptr;
    };
    if (pairs.size() == 1) {
      QORFace* choice = choiceIn(pairs[0]);
      if (choice && RecordIfAllowed(face, choice, -1)) return true;
    } else if (iWithAngles && pairs.size() == 2) {
      // A pair that does not hold the image gives null here, which ChooseByAngle takes as a choice
      // that cannot win.
      QORFace* choice = ChooseByAngle(face, nearest, {choiceIn(pairs[0]), choiceIn(pairs[1])});
      if (choice && RecordIfAllowed(face, choice, -1)) return true;
    } else if (iWithAngles && ioEntry.candidates.Size() == 2) {
      // The pairs did not decide, so the last two candidates are compared directly. Distances are
      // asked after the angles failed, and without iWithAngles not at all.
      const std::array<QORFace*, 2> choices{ioEntry.candidates[1], ioEntry.candidates[2]};
      QORFace* choice = ChooseByAngle(face, nearest, choices);
      if (choice && RecordIfAllowed(face, choice, -1)) return true;
      choice = iWithDistances ? ChooseByDistance(face, nearest, choices) : nullptr;
      if (choice && RecordIfAllowed(face, choice, -1)) return true;
    }
  }
  return false;
}

/// The one of two faces that is turned to the partner of the nearest face as the face is to that one; null when both
/// are turned alike.
QORFace* MatchSearch::ChooseByAngle(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices) {
  const QORMathVector& image = _work.bodies.Look(_target, ImageOf(iNearest)).normal;
  const double angle = _work.bodies.Look(_source, iFace).normal.GetAngleTo(_work.bodies.Look(_source, iNearest).normal);
  double angles[2];
  for (int i : {0, 1})
    angles[i] = iChoices[i] ? _work.bodies.Look(_target, iChoices[i]).normal.GetAngleTo(image) : QORdoubleMax;
  // Angles are in radians. If the face stands at 1.57 to its nearest and the choices at 1.57 and
  // 3.14, they differ by more than 0.7 and the first one fits within a degree. Being that far
  // apart, both can never fit, so the order of the loop does not matter.
  if (std::abs(angles[0] - angles[1]) <= 0.7) return nullptr;
  for (int i : {1, 0})
    if (std::abs(angles[i] - angle) < QORDegreeToRadian) return iChoices[i];
  return nullptr;
}

/// The same by distances; the choice must look back at the face.
QORFace* MatchSearch::ChooseByDistance(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices) {
  const QORMathPoint& image = _work.bodies.Look(_target, ImageOf(iNearest)).centre;
  const double distance =
      _work.bodies.Look(_source, iFace).centre.DistanceTo(_work.bodies.Look(_source, iNearest).centre);
  // Also keeps the division below away from zero.
  if (distance <= 1) return nullptr;
  double ratios[2];
  for (int i : {0, 1}) ratios[i] = _work.bodies.Look(_target, iChoices[i]).centre.DistanceTo(image) / distance;
  if (std::min(ratios[0], ratios[1]) <= 0.1) return nullptr;
  // The ratios must differ by more than a tenth to tell the choices apart.
  if (std::max(ratios[0], ratios[1]) <= 1.1 * std::min(ratios[0], ratios[1])) return nullptr;
  // The ratio nearer to 1 wins. With a distance of 20 and choices at 19 and 30 the ratios are 0.95
  // and 1.5, the comparison is false and choice 0 is taken.
  QORFace* choice = iChoices[std::abs(1 - ratios[1]) <= std::abs(1 - ratios[0])];
  // Looking back means that the face is first or second among the candidates of the choice.
  const int rank =
      _work.similarity.FindCandidates(_target, choice, 1.5 * _work.threshold, _work.matches).candidates.Locate(iFace);
  return rank == 1 || rank == 2 ? choice : nullptr;
}

/// Among the matched faces; null when all are excluded.
QORFace* MatchSearch::GetNearestFace(QORFace* iFace, const QORListPtrQORFace& iExcluded) {
  const QORMathPoint& place = _work.bodies.Look(_source, iFace).centre;
  QORFace* nearest = nullptr;
  double least = QORdoubleMax;
  for (int i = 1; i <= _work.matches.perfect.Size(); i++) {
    QORFace* face = _work.matches.perfect.GetFace(_source, i);
    const double distance = _work.bodies.Look(_source, face).centre.SquareDistanceTo(place);
    // Squared distances give the same order as plain ones. Of two faces equally near, the earlier
    // pair stays.
    if (distance >= least || iExcluded.Locate(face)) continue;
    nearest = face;
    least = distance;
  }
  return nearest;
}
