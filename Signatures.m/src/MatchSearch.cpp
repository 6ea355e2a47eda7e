/*
 * Finds pairs of similar faces in two bodies by growing from sure matches to less obvious ones.
 * SearchAndUpdateSimilarFaces collects candidates by look and records faces that choose each
 * other; the other searches then narrow these lists by neighbours and by matched faces nearby. The
 * direction is set by _source and _target, while the matches in _work are shared and keep body 1
 * first. Candidate lists lose entries along the way, so the order of the searches affects the
 * result.
 */
#include "MatchSearch.h"

#include <algorithm>
#include <climits>

#include "Geometry/Factory.h"
#include "Topology/Objects.h"

// Both bodies must have a free face; leftovers in one body alone cannot be paired.
bool MapWork::IsAnythingLeft() const {
  return matches.used[QORBody1].Size() < bodies.CountFaces(QORBody1) &&
         matches.used[QORBody2].Size() < bodies.CountFaces(QORBody2);
}

bool MapWork::IsKnown(const QORFace* iFace1, const QORFace* iFace2) const {
  // Locate gives 0 for a face that is not there, so two unknown faces with equal ranks of 0 do not
  // count as a known pair.
  const int rank = known.Locate(QORBody1, iFace1);
  return rank && rank == known.Locate(QORBody2, iFace2);
}

void MapWork::ValidateMatchesWithOBBsDir() {
  // Without boxes there is nothing to test against, and all pairs stay.
  if (!boxes.IsKnown()) return;
  matches.KeepPairs(
      [&](QORFace* face1, QORFace* face2) { return IsKnown(face1, face2) || boxes.FollowsOBBsDirs(face1, face2); });
}

// ------------------------------------------------------------------ the searches

void MatchSearch::SearchSimilarFaces() {
  _work.checkCaller();
  if (!_work.IsAnythingLeft()) return;
  // Each search is followed by spreading, so that the next one has more matched faces to lean on.
  // These first steps use candidates gathered earlier; faces without an entry are passed over.
  PropagateSimilarityToAdjacentFaces(false, false);
  PropagateSimilarityToAdjacentFaces(false, true);
  SearchSimilarFaceUsingAdjacentFace();
  PropagateSimilarityToAdjacentFaces(false, true);
  SearchSimilarFaceUsingNearestFace(false, false);
  PropagateSimilarityToAdjacentFaces(false, true);
  SearchAndUpdateSimilarFaces(1.5 * _work.threshold);
  // The wider search before this records pairs without asking the boxes, so they are tested before
  // others grow from them.
  _work.ValidateMatchesWithOBBsDir();
  PropagateSimilarityToAdjacentFaces(false, true);
  SearchSimilarFaceUsingNearestFace(true, true);
  PropagateSimilarityToAdjacentFaces(true, true);
}

void MatchSearch::SearchAndUpdateSimilarFaces(double iThreshold) {
  if (!_work.IsAnythingLeft()) return;
  const auto find = [&](QORBodySide side, QORFace* face) {
    return _work.similarity.FindCandidates(side, face, iThreshold, _work.matches);
  };
  for (QORFace* face : _work.bodies[_source]->GetFaces()) {
    if (IsUsed(_source, face)) continue;
    const Entry there = find(_source, face);
    // Merged even when no match follows, since the later searches choose from these lists.
    candidates.Merge(face, there.candidates, there.distances);
    if (there.candidates.Size() != 1) continue;
    QORFace* const partner = there.candidates[1];
    const Entry home = find(_target, partner);
    back.Merge(partner, home.candidates, home.distances);
    if (home.candidates.Size() != 1) continue;
    double distance = home.distances[1];
    // If A sees only B, but B sees only A2, then A2 and B are recorded, provided that A2 in turn
    // sees only B. A stays free.
    if (home.candidates[1] != face) {  // another one is still closer to it
      const Entry again = find(_source, home.candidates[1]);
      if (again.candidates.Size() != 1 || again.candidates[1] != partner) continue;
      distance = again.distances[1];
    }
    Record(home.candidates[1], partner, distance);
  }
  // Faces that all look alike never choose each other alone, which would leave the spreading
  // without a start. A search from body 2 does not seed.
  if (!_work.matches.perfect.Size() && _source == QORBody1) SeedFirstMatch();
}

/// Something for the others to grow from, where no face stands alone.
void MatchSearch::SeedFirstMatch() {
  const Entry* best = nullptr;
  int fewest = INT_MAX;
  for (const Entry& entry : candidates) {
    const int count = entry.candidates.Size();
    // Of entries with equally few candidates the earlier one stays.
    if (!count || count >= fewest || entry.distances[1] >= _work.threshold) continue;
    best = &entry;
    fewest = count;
  }
  if (best) Record(best->face, best->candidates[1], best->distances[1]);
}

// Records one pair at a time, the one with the fewest candidates, and lets SearchSimilarFaces draw
// its consequences before choosing again. It ends when no entry passes the tests or one body has
// no free face.
void MatchSearch::MatchFewestFirst() {
  const double bound = 1.5 * _work.threshold;
  while (_work.IsAnythingLeft()) {
    // Chosen anew in each round, because the searches below change the candidates this would point
    // to.
    const Entry* best = nullptr;
    int fewest = INT_MAX;
    for (const Entry& entry : candidates) {
      const int count = entry.candidates.Size();
      if (!count || count >= fewest || IsUsed(_source, entry.face) || IsUsed(_target, entry.candidates[1])) continue;
      if (entry.distances[1] >= bound || (count > 1 && entry.distances[2] >= bound)) continue;
      // The choice must be mutual: the candidate has to put this face first as well.
      if (!IsFirstChoiceOf(_target, entry.candidates[1], entry.face, bound)) continue;
      best = &entry;
      fewest = count;
    }
    if (!best) return;
    Record(best->face, best->candidates[1], best->distances[1]);
    SearchSimilarFaces();
  }
}

// ------------------------------------------------------------------ beside matched faces

/// Matches found on the way are walked over as well: they spread over the body.
void MatchSearch::PropagateSimilarityToAdjacentFaces(bool iWithOrientation, bool iWithPairs, int iFrom) {
  if (!_work.IsAnythingLeft()) return;
  // The size is read again in each round, so pairs recorded inside the loop get their turn.
  for (int i = iFrom; i <= _work.matches.perfect.Size(); i++) {
    QORFace *face = _work.matches.perfect.GetFace(_source, i), *image = _work.matches.perfect.GetFace(_target, i);
    for (QORFace* neighbour : _work.bodies.GetAdjacentFaces(_source, face)) {
      if (IsUsed(_source, neighbour)) continue;
      if (Entry* entry = candidates.Find(neighbour)) MatchNeighbour(face, image, *entry, iWithOrientation, iWithPairs);
    }
  }
}

void MatchSearch::MatchNeighbour(QORFace* iMatched, QORFace* iImage, Entry& ioNeighbour, bool iWithOrientation,
                                 bool iWithPairs) {
  QORFace* face = ioNeighbour.face;
  const auto isBeside = [&](QORFace* candidate) { return _work.bodies.AreNeighbours(_target, candidate, iImage); };
  // Candidates that are free and lie beside the image, kept apart from the entry so that its used
  // ones are not dropped here.
  Entry kept{face, {}, {}};
  for (int i = 1; i <= ioNeighbour.candidates.Size(); i++) {
    QORFace* candidate = ioNeighbour.candidates[i];
    if (HasPair(candidate) || !isBeside(candidate)) continue;
    kept.candidates.Append(candidate);
    kept.distances.Append(ioNeighbour.distances[i]);
  }
  // Returns before the pruning: a matched face with no usable candidate beside its image must not
  // empty the entry for others.
  if (!kept.candidates.Size()) return;
  ioNeighbour.Prune(isBeside);

  if (kept.candidates.Size() == 1) {
    QORFace* candidate = kept.candidates[1];
    // Lying beside the image is not enough; the edge in common must correspond too.
    if (!_work.bodies.IsCommonEdgeMatching(_source, iMatched, face, iImage, candidate)) return;
    if (IsFirstChoiceOf(_target, candidate, face, _work.threshold)) RecordIfAllowed(face, candidate, kept.distances[1]);
    return;
  }
  if (!iWithPairs) return;
  QORListPtrQORFace found;
  // The matched face was given first, so pair[0] must be its image and pair[1] is the possible
  // partner.
  for (const auto& pair : FindPairs(iMatched, face, kept, iImage))
    if (pair[0] == iImage && !HasPair(pair[1])) found.Append(pair[1]);
  if (found.Size() == 1) {
    // A choice made through pairs may be less alike: the threshold is half as wide again as for a
    // single candidate.
    if (_work.bodies.IsCommonEdgeMatching(_source, iMatched, face, iImage, found[1]) &&
        IsFirstChoiceOf(_target, found[1], face, 1.5 * _work.threshold))
      RecordIfAllowed(face, found[1], -1);
  } else if (iWithOrientation && found.Size() == 2) {
    if (QORFace* choice = ChooseByOrientation(face, found)) RecordIfAllowed(face, choice, -1);
  }
}

/// The first choice that turns the same way to the partners of two matched neighbours as the face does to these.
QORFace* MatchSearch::ChooseByOrientation(QORFace* iFace, const QORListPtrQORFace& iChoices) {
  QORFace *neighbour = nullptr, *image = nullptr;
  for (QORFace* other : _work.bodies.GetAdjacentFaces(_source, iFace)) {
    QORFace* otherImage = ImageOf(other);
    if (!otherImage) continue;
    // The first matched neighbour is held, and the later ones are tried against it until one is
    // not parallel.
    if (!neighbour) {
      neighbour = other;
      image = otherImage;
      continue;
    }
    const QORMathVector across =
        _work.bodies.Look(_source, neighbour).normal ^ _work.bodies.Look(_source, other).normal;
    if (across.Norm() <= iFace->GetFactory()->GetResolution()) continue;  // parallel ones have no sense of turning
    // The sign of this product is the sense of turning, which a mirrored body reverses. With
    // normals x and y on the neighbours and z on the face it is 1; a choice with normal z gives 1
    // and fits, one with -z gives -1 and does not.
    const double turn = across * _work.bodies.Look(_source, iFace).normal * (_work.boxes.IsMirrored() ? -1 : 1);
    const QORMathVector acrossImages =
        _work.bodies.Look(_target, image).normal ^ _work.bodies.Look(_target, otherImage).normal;
    for (QORFace* choice : iChoices)
      if (turn * (acrossImages * _work.bodies.Look(_target, choice).normal) > 0) return choice;
    // The first usable pair of neighbours decides; no others are tried.
    return nullptr;
  }
  return nullptr;
}

void MatchSearch::SearchSimilarFaceUsingAdjacentFace() {
  for (Entry& entry : candidates)
    if (!IsUsed(_source, entry.face) && entry.candidates.Size()) MatchByNeighbours(entry);
}

/// The partner of a matched neighbour must lie beside the partner that is looked for.
bool MatchSearch::MatchByNeighbours(Entry& ioEntry) {
  for (QORFace* neighbour : _work.bodies.GetAdjacentFaces(_source, ioEntry.face)) {
    QORFace* image = ImageOf(neighbour);
    // A neighbour whose surroundings changed in number is not used as evidence.
    if (!image || _work.bodies.GetAdjacentFaces(_source, neighbour).Size() !=
                      _work.bodies.GetAdjacentFaces(_target, image).Size())
      continue;
    // This pruning stays in the entry, also when no match follows. Candidates P, Q, R may shrink
    // to P, Q at one neighbour and to P at the next, which is what makes a single pair possible.
    ioEntry.Prune([&](QORFace* candidate) { return _work.bodies.AreNeighbours(_target, candidate, image); });
    const auto pairs = FindPairs(ioEntry.face, neighbour, ioEntry, image);
    if (pairs.size() != 1 || pairs[0][1] != image || HasPair(pairs[0][0])) continue;
    if (_work.bodies.IsCommonEdgeMatching(_source, ioEntry.face, neighbour, pairs[0][0], image) &&
        RecordIfAllowed(ioEntry.face, pairs[0][0], -1))
      return true;
  }
  return false;
}

// ------------------------------------------------------------------ what all of them ask

bool MatchSearch::Allows(QORBodySide iSide, QORFace* iFace, QORFace* iOther) const {
  // The boxes take the face of body 1 first, whichever body is the source.
  return iSide == QORBody1 ? _work.boxes.FollowsOBBsDirs(iFace, iOther, _test)
                           : _work.boxes.FollowsOBBsDirs(iOther, iFace, _test);
}

bool MatchSearch::Record(QORFace* iSource, QORFace* iTarget, double iDistance) {
  // The matches keep body 1 first too. The boxes are not asked here; RecordIfAllowed does that.
  return _source == QORBody1 ? _work.matches.Record(iSource, iTarget, iDistance)
                             : _work.matches.Record(iTarget, iSource, iDistance);
}

bool MatchSearch::RecordIfAllowed(QORFace* iSource, QORFace* iTarget, double iDistance) {
  return Allows(_source, iSource, iTarget) && Record(iSource, iTarget, iDistance);
}

/// Whether a face is the one that another one looks most like, where the boxes allow it.
bool MatchSearch::IsFirstChoiceOf(QORBodySide iSide, QORFace* iFace, QORFace* iChoice, double iThreshold) {
  Entry entry = _work.similarity.FindCandidates(iSide, iFace, iThreshold, _work.matches);
  // Pruned before the first one is looked at, so a closer face that the boxes forbid does not
  // stand in the way.
  entry.Prune([&](QORFace* candidate) { return Allows(iSide, iFace, candidate); });
  return entry.candidates.Size() && entry.candidates[1] == iChoice;
}

/// Pairs among the candidates and the image of one of both faces.
std::vector<std::array<QORFace*, 2>> MatchSearch::FindPairs(QORFace* iFace1, QORFace* iFace2, const Entry& iEntry,
                                                            QORFace* iImage) {
  // A copy, so the entry stays unchanged. The image is added because it is already matched and may
  // be missing among the candidates, and without it no pair could contain it.
  QORListPtrQORFace allowed = iEntry.candidates;
  allowed.Append(iImage);
  return _work.similarity.FindPairs(_source, iFace1, iFace2, allowed, _work.matches);
}
