#pragma once
// How faces find their partners. What is known from the start comes first: what the caller says, and the images under
// the motion that carries one body onto the other. Then signatures of shape name candidates, and each match that is
// found decides further ones in its surroundings: neighbours first, then what lies nearest. The boxes of both bodies,
// once it is known how they are turned to each other, refuse pairs that look the same and lie elsewhere. At the end the
// matches are reviewed by their neighbours, and what does not agree is given up or called partial.
#include <array>
#include <memory>

#include "FaceLooks.h"
#include "Maths/LinePlaneFrame.h"
#include "SimilarFaces.h"
#include "Topology/CellTables.h"
#include "Topology/Operator.h"

class ShapeLibrary;

class QORTopFacesMapInSimilarBodiesImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopFacesMapInSimilarBodiesImpl);

 public:
  QORTopFacesMapInSimilarBodiesImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1, QORBody* iBody2);
  ~QORTopFacesMapInSimilarBodiesImpl() override;

  void AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2);
  void GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces, int& oMatchType) const;

  int RunOperator() override;
  bool IsMultipleRun() override { return true; }
  bool AllowMultiRun() override { return true; }

  // Recording.
  static const QORString* GetDefaultOperatorId();
  const QORString* GetOperatorId() override { return GetDefaultOperatorId(); }
  QORExtVUXReplay* IsRecordableExt(short& oLevel, short& oVersion) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(QORVUXStream& ioStream) override;
  static QORVUXOperator* CreateOrUpdate(QORTopFacesMapInSimilarBodiesImpl* iImplementation, QORVUXStream& ioStream,
                                        short iLevel, short iVersion);
  QORVUXOperator* CreateOrUpdate(QORVUXStream& ioStream, short iLevel, short iVersion) override {
    return CreateOrUpdate(this, ioStream, iLevel, iVersion);
  }
  void WriteOutputExt(QORVUXStream& ioStream) override;
  unsigned char ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void DumpExt(QORVUXOutput& ioOut) override;
  using QORExtTopOperator::DumpOutput;
  void DumpOutput(QORVUXOutput& ioOut) override;

 private:
  static constexpr int samples = 10000, divisions = 32;  // of each signature
  using Relation = std::array<int, 3>;  // to each axis of box 1 the one of box 2, negative when it runs against it

  // The run.
  void MatchFaces();
  void SearchMatches(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2);
  const SimilarFaceSetsMap& GetKnownMatches();
  bool IsKnownMatch(const QORFace* iFace1, const QORFace* iFace2);
  void FindImages();
  void TakeKnownMatches();
  void CompareRelations(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2);
  int TryRelation(const Relation& iRelation, SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2);
  void MatchFewestCandidatesFirst(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2);
  void MatchSingleCandidates(SimilarFacesList& ioSimilar1);
  void ReviewMatches(SimilarFacesList& ioSimilar1);
  void CleanRunData();

  // Signatures.
  ShapeLibrary& GetShapeLibrary();
  void ComputeSignatureThresholdValue();
  /// Those of the other body that have no partner yet.
  void FindSimilarFaces(QORBodySide iSide, QORFace* iFace, double iThreshold, QORListPtrQORFace& ioFaces,
                        QORRawColldouble& ioDistances);
  bool IsFirstChoiceOf(QORBodySide iSide, QORFace* iFace, QORFace* iChoice, double iThreshold);
  /// Pairs of allowed target faces that stand to each other as two source faces do.
  std::vector<std::array<QORFace*, 2>> FindSimilarPairs(QORFace* iFace1, QORFace* iFace2,
                                                        const QORListPtrQORFace& iAllowed);

  // Oriented boxes.
  /// The middle of an oriented box, and half the way from side to side along each axis.
  struct Frame {
    QORMathPoint centre;
    QORMathVector axes[3];
    double reach[3] = {};
    QORMathVector GetHalfDiagonal() const { return axes[0] * reach[0] + axes[1] * reach[1] + axes[2] * reach[2]; }
  };
  bool MeasureBox(QORBodySide iSide);
  double ComputeTiltSignatureWeight();
  void ComputeOBBsRelation();
  bool FollowsOBBsDirs(QORFace* iFace1, QORFace* iFace2);
  bool FollowsOBBsDirs(QORBodySide iSide, QORFace* iFace, QORFace* iOther) {
    return iSide == QORBody1 ? FollowsOBBsDirs(iFace, iOther) : FollowsOBBsDirs(iOther, iFace);
  }
  bool BendAlike(const FaceLook& iLook1, const FaceLook& iLook2) const;
  bool LieAlike(const FaceLook& iLook1, const FaceLook& iLook2, const QORMathVector iAxes2[3]) const;
  void ValidateMatchesWithOBBsDir();

  // Searches. Source is the body whose faces look for partners in the target: body 2 in the reverse order.
  QORBodySide Source() const { return _ReverseBodiesOrder ? QORBody2 : QORBody1; }
  QORBodySide Target() const { return QOROtherSide(Source()); }
  bool IsUsed(QORBodySide iSide, const QORFace* iFace) const { return _UsedFaces[iSide].Contains(iFace); }
  bool IsAnythingLeft() const;
  bool Record(QORFace* iSource, QORFace* iTarget, double iDistance);  // false when one of them has a partner
  bool RecordIfItFollows(QORFace* iSource, QORFace* iTarget, double iDistance);
  void SearchSimilarFaces(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2);
  void SearchAndUpdateSimilarFaces(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2, double iThreshold);
  void SeedFirstMatch(SimilarFacesList& ioSimilar1);
  bool SearchSimilarFaceUsingAdjacentFace(SimilarFacesList::Entry& ioEntry);
  void SearchSimilarFaceUsingAdjacentFace(SimilarFacesList& ioSimilar1);
  void SearchSimilarFaceUsingNearestFace(SimilarFacesList& ioSimilar1, bool iWithAngleTests,
                                         bool iWithDistanceRatioTest);
  bool MatchByNearestFaces(SimilarFacesList::Entry& ioEntry, bool iWithAngleTests, bool iWithDistanceRatioTest);
  QORFace* ChooseByAngle(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices);
  QORFace* ChooseByDistance(QORFace* iFace, QORFace* iNearest, const std::array<QORFace*, 2>& iChoices);
  QORFace* GetNearestFace(QORFace* iFace, const QORListPtrQORFace& iExcluded);

  // Propagation.
  void PropagateSimilarityToAdjacentFaces(SimilarFacesList& ioSimilar1, bool iWithOrientationTest, bool iWithGroupMatch,
                                          int iFrom = 1);  // from the neighbours of this match on
  void MatchNeighbour(QORFace* iMatched, QORFace* iImage, SimilarFacesList::Entry& ioNeighbour,
                      bool iWithOrientationTest, bool iWithGroupMatch);
  QORFace* ChooseByOrientation(QORFace* iFace, const QORListPtrQORFace& iChoices);
  bool IsCommonEdgeMatching(QORFace* iFace1, QORFace* iFace2, QORFace* iFace3, QORFace* iFace4);
  void CheckMultiFaceSameSurfaceScenario(SimilarFacesList& ioSimilar1);
  bool DoMostAgree(QORBodySide iSide, const QORFaceHashTable& iNeighbours, const QORFaceHashTable& iOthers) const;
  std::vector<QORListPtrQORFace> GroupBySurface(QORBodySide iSide);
  bool AreAllFacesConnected(QORBodySide iSide, const QORListPtrQORFace& iFaces) const;
  bool AreGeometriesIdentical(QORFace* iFace1, QORFace* iFace2) const;

  // Review and repair.
  void ConvertNoMatchToMatch();
  bool JoinMatchOfNeighbour(QORBodySide iSide, QORFace* iFace, QORFace* iNeighbour);
  void ConvertToNoMatch();
  bool DoNeighboursAgree(QORFace* iFace1, QORFace* iFace2);
  void CheckLandlockedFacesBtwMatched();
  void CheckMappingWithReverseBodiesOrder();
  void BreakMultiMapsToShorterOnes();
  void ConvertFromPerfectToPartialMatch();
  bool HasAdjacentNoMatchFace(QORBodySide iSide, QORFace* iFace);
  bool AreSurroundingsMatched(QORFace* iFace1, QORFace* iFace2);

  // Results.
  QORListPtrQORFace GetSimilarFacesInternal(QORBodySide iSide, QORFace* iFace) const;
  void FillFinalResultMaps();
  void PrintResults() const;
  QORListPtrQORFace GetFaces(QORBodySide iSide) const;
  const QORListPtrQORFace& GetAdjacentFaces(QORBodySide iSide, QORFace* iFace) {
    return _Looks[iSide]->GetNeighbours(iFace);
  }
  const FaceLook& Look(QORBodySide iSide, QORFace* iFace) { return _Looks[iSide]->Get(iFace); }

  // Given.
  QORBody* const _Bodies[2];
  SimilarFaceSetsMap _InitMatch;  // what the caller has said since the last run

  // What a run works on.
  SimilarFacesMap _PerfectSF, _PartialSF;
  SimilarFaceSetsMap _PerfectSFSF, _PartialSFSF;
  QORFaceHashTable _UsedFaces[2];  // those that belong to some match
  std::unique_ptr<FaceLooks> _Looks[2];
  double _SignatureThreshold = 0;
  bool _ReverseBodiesOrder = false;

  // How the boxes lie to each other.
  Frame _OBBs[2];
  Relation _OBBsAxisMap12{}, _OBBsAltAxisMap12{};  // the second one while two are possible
  bool _OBBsRelationFound = false, _ComputingOBBsRelation = false;
  int _OBBsDirsCheckLevel = 1;  // -1 directions only, 0 places too, 1 directions of places too
  bool _OBBsDirsLenientAnswer = false;

  // Kept from run to run.
  struct End {
    void operator()(ShapeLibrary* iLibrary) const;
  };
  std::unique_ptr<ShapeLibrary, End> _ShapeLibrary;
  SimilarFaceSetsMap _Images;     // of the motion between the bodies; none when there is no such motion
  QORMathTransformation _Motion;  // body 1 → body 2
  bool _ImagesSearched = false;
  int _NbRuns = 0;

  struct Answer {
    int type;
    QORListPtrQORFace faces;
  };
  std::unordered_map<const QORFace*, Answer> _Answers;
};

/// Another value until the end of the block, whichever way it is left.
template <class T>
class SettingFor {
 public:
  SettingFor(T& ioVariable, T iValue) : _variable(ioVariable), _former(std::exchange(ioVariable, iValue)) {}
  ~SettingFor() { _variable = _former; }
  SettingFor(const SettingFor&) = delete;

 private:
  T& _variable;
  const T _former;
};
