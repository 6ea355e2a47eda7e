#pragma once
#include <functional>

#include "BoxRelation.h"
#include "FaceSimilarity.h"

/// What the steps of a run work on. A copy is a trial: its matches and its relation go their own way.
struct MapWork {
  BodyPair& bodies;
  FaceSimilarity& similarity;
  const SimilarFaceSetsMap& known;           // from the start
  const std::function<void()>& checkCaller;  // who may end the run
  BoxRelation boxes;
  FaceMatches matches;
  double threshold = 0;  // of signatures that surely belong together

  bool IsAnythingLeft() const;
  bool IsKnown(const QORFace* iFace1, const QORFace* iFace2) const;
  void ValidateMatchesWithOBBsDir();
};

/// Looks in one body, the target, for partners of the faces of the other one, the source.
class MatchSearch {
 public:
  MatchSearch(MapWork& ioWork, QORBodySide iSource, PlaceTest iTest = {})
      : _work(ioWork), _source(iSource), _target(QOROtherSide(iSource)), _test(iTest) {}
  MatchSearch(MapWork& ioTrial, const MatchSearch& iOther)  // goes on there with the same candidates
      : MatchSearch(ioTrial, iOther._source, iOther._test) {
    candidates = iOther.candidates;
    back = iOther.back;
  }

  /// Matches faces that are each other's only candidates. All candidates found are kept for the other searches.
  void SearchAndUpdateSimilarFaces(double iThreshold);
  /// All ways, from the surest to the boldest.
  void SearchSimilarFaces();
  /// Faces that look alike and have no matched neighbour, such as the holes of a row: their place beside matched faces
  /// decides.
  void SearchSimilarFaceUsingNearestFace(bool iWithAngles, bool iWithDistances);
  /// One match after the other, the face with the fewest candidates first: each opens the way for its surroundings.
  void MatchFewestFirst();

  SimilarFacesList candidates, back;  // of source and target faces

 private:
  using Entry = SimilarFacesList::Entry;
  bool IsUsed(QORBodySide iSide, const QORFace* iFace) const { return _work.matches.IsUsed(iSide, iFace); }
  QORFace* ImageOf(const QORFace* iSource) const { return _work.matches.perfect.GetPartner(_source, iSource); }
  bool HasPair(const QORFace* iTarget) const { return _work.matches.perfect.Contains(_target, iTarget); }
  bool Allows(QORBodySide iSide, QORFace* iFace, QORFace* iOther) const;
  bool Record(QORFace* iSource, QORFace* iTarget, double iDistance);
  bool RecordIfAllowed(QORFace* iSource, QORFace* iTarget, double iDistance);
  bool IsFirstChoiceOf(QORBodySide iSide, QORFace* iFace, QORFace* iChoice, double iThreshold);
  std::vector<std::array<QORFace*, 2>> FindPairs(QORFace* iFace1, QORFace* iFace2, const Entry& iEntry,
                                                 QORFace* iImage);
  void SeedFirstMatch();

  // From matched faces to their neighbours.
  void PropagateSimilarityToAdjacentFaces(bool iWithOrientation, bool iWithPairs,
                                          int iFrom = 1);  // from the neighbours of this match on
  void MatchNeighbour(QORFace* iMatched, QORFace* iImage, Entry& ioNeighbour, bool iWithOrientation, bool iWithPairs);
  QORFace* ChooseByOrientation(QORFace* iFace, const QORListPtrQORFace& iChoices);
  void SearchSimilarFaceUsingAdjacentFace();
  bool MatchByNeighbours(Entry& ioEntry);

  // From the nearest matched faces.
  bool MatchByNearest(Entry& ioEntry, bool iWithAngles, bool iWithDistances);
  QORFace* GetNearestFace(QORFace* iFace, const QORListPtrQORFace& iExcluded);
  QORFace* ChooseByAngle(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices);
  QORFace* ChooseByDistance(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices);

  MapWork& _work;
  const QORBodySide _source, _target;
  const PlaceTest _test;
};
