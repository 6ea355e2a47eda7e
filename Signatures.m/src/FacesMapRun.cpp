// The run: the order of the steps, what is known before them, and what they leave over.
#include <algorithm>
#include <climits>
#include <ctime>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Operators/Compare.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "Signatures/Settings.h"
#include "Signatures/ShapeLibrary.h"
#include "Topology/Queries.h"

QORTopFacesMapInSimilarBodiesImpl::QORTopFacesMapInSimilarBodiesImpl(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                     QORBody* iBody1, QORBody* iBody2)
    : QORExtTopOperator(iFactory, iData), _Bodies{iBody1, iBody2} {
  SetOptions(0x20000, 0x20000);
}

QORTopFacesMapInSimilarBodiesImpl::~QORTopFacesMapInSimilarBodiesImpl() = default;

void QORTopFacesMapInSimilarBodiesImpl::End::operator()(ShapeLibrary* iLibrary) const { iLibrary->Release(); }

int QORTopFacesMapInSimilarBodiesImpl::RunOperator() {
  static const bool warningsForced = QORMathDebug::integerGetEnv("QORTopFacesMapInSimilarBodies_ForceWarning") != 0;
  if (warningsForced) SetOptions(0x80000 | 0x100000, 0x80000);
  CleanRunData();
  _NbRuns++;
  QORError* error = VUXTkCompatCtx::Run([&] { MatchFaces(); });
  _InitMatch = {};
  if (!error) return 0;
  QORVUXOutput::GetOut() << "QORError occured in computing face mapping:\n"
                         << "Short Message : " << error->GetShortMessage() << "\n"
                         << "Long  Message : " << error->GetMessageText() << "\n";
  if (!error->IsSoft()) QORError::Throw(error);  // interruption and exhausted memory are the caller's
  error->Flush();
  QORVUXOutput::GetOut() << "Error flushed ! \n";
  return 1;
}

void QORTopFacesMapInSimilarBodiesImpl::MatchFaces() {
  for (QORBody* body : _Bodies)
    if (QORTopTools::IsAVUXPolyhedralTopology(body))
      QORError::Throw(new QORTopOpInError("These faces have facets in place of a surface", "QORTopologicalOperators"));
  const clock_t start = clock();
  const SettingFor<double> weight(TiltSignatureWeight, TiltSignatureWeight);
  SimilarFacesList similar1, similar2;
  TakeKnownMatches();
  if (IsAnythingLeft()) SearchMatches(similar1, similar2);
  ReviewMatches(similar1);
  PrintResults();
  ConvertFromPerfectToPartialMatch();
  FillFinalResultMaps();
  PrintResults();
  QORVUXOutput::GetOut() << "Time: took " << double(clock() - start) / CLOCKS_PER_SEC
                         << " seconds to do match shapes.\n";
}

void QORTopFacesMapInSimilarBodiesImpl::SearchMatches(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  TiltSignatureWeight = ComputeTiltSignatureWeight();
  ComputeSignatureThresholdValue();
  SearchAndUpdateSimilarFaces(ioSimilar1, ioSimilar2, _SignatureThreshold);
  if (!_OBBsRelationFound) ComputeOBBsRelation();
  ValidateMatchesWithOBBsDir();
  if (!_OBBsRelationFound) {
    if (_OBBsAltAxisMap12[0]) CompareRelations(ioSimilar1, ioSimilar2);
    SearchAndUpdateSimilarFaces(ioSimilar1, ioSimilar2, _SignatureThreshold);
    if (_OBBsRelationFound) out << "Unique OBBs relation computed successfully!\n";
  }
  SearchSimilarFaces(ioSimilar1, ioSimilar2);
  if (!_OBBsRelationFound) {
    ComputeOBBsRelation();
    if (_OBBsRelationFound) {
      ValidateMatchesWithOBBsDir();
      SearchSimilarFaces(ioSimilar1, ioSimilar2);
    } else {
      out << "KO! OBBs relation not computed!\n";
      auto* warning = new QORVUXDiagnosis("TopOpInFacesMapInSimilarBodies_ERR_9160", "QORTopologicalOperators");
      AppendWarning(warning);
      warning->Release();
    }
  }
  MatchFewestCandidatesFirst(ioSimilar1, ioSimilar2);
}

void QORTopFacesMapInSimilarBodiesImpl::ReviewMatches(SimilarFacesList& ioSimilar1) {
  ConvertToNoMatch();  // first: others would join wrong matches
  ConvertNoMatchToMatch();
  CheckLandlockedFacesBtwMatched();
  {
    const SettingFor<int> places(_OBBsDirsCheckLevel, 0);
    CheckMappingWithReverseBodiesOrder();
    _OBBsDirsCheckLevel = -1;
    CheckMappingWithReverseBodiesOrder();
    _OBBsDirsCheckLevel = 0;
    MatchSingleCandidates(ioSimilar1);
  }
  CheckMultiFaceSameSurfaceScenario(ioSimilar1);
  ConvertToNoMatch();
  ConvertNoMatchToMatch();
  {
    const SettingFor<bool> lenient(_OBBsDirsLenientAnswer, true);
    CheckMappingWithReverseBodiesOrder();
  }
  ConvertToNoMatch();
  ConvertNoMatchToMatch();
  CheckLandlockedFacesBtwMatched();
  BreakMultiMapsToShorterOnes();
}

void QORTopFacesMapInSimilarBodiesImpl::CleanRunData() {
  _PerfectSF = {}, _PartialSF = {};
  _PerfectSFSF = {}, _PartialSFSF = {};
  _OBBsRelationFound = false;
  RemoveAllWarning();
  for (QORBodySide side : {QORBody1, QORBody2}) {
    _UsedFaces[side].RemoveAll();
    _Looks[side] = std::make_unique<FaceLooks>(_Bodies[side]);
  }
  _Answers.clear();
}

// ------------------------------------------------------------------ known from the start

const SimilarFaceSetsMap& QORTopFacesMapInSimilarBodiesImpl::GetKnownMatches() {
  constexpr short firstLevelWithImages = 11000;
  const QORSoftwareConfiguration* configuration = GetTopData().GetSoftwareConfiguration();
  const bool isOld = configuration && GetVUXLevel(configuration, "QORTopFacesMapInSimilarBodiesImpl::RunOperator") <
                                          firstLevelWithImages;
  if (_InitMatch.Size() || isOld) return _InitMatch;
  if (!std::exchange(_ImagesSearched, true)) FindImages();
  return _Images;
}

/// One motion may carry most of one body onto the other: it decides what symmetric parts would leave open, and for all
/// faces in the same way. Bodies that share faces lie in place.
void QORTopFacesMapInSimilarBodiesImpl::FindImages() {
  QORListPtrQORBody bodies;
  for (QORBody* body : _Bodies) bodies.Append(body);
  const std::unique_ptr<QORBodyAnalyzer> analyzer(
      QORPGMCreateBodyAnalyzer(GetFactory(), GetTopData().GetSoftwareConfiguration(), bodies));
  const std::unique_ptr<QORTrdReport> report(QORPGMCreateTrdReportBody());
  if (analyzer->Compare(1, 2, 0, QORTrdOptionsDefault, report.get()) != 0) return;
  QORListPtrVUXVoidP groups, images;
  report->GetSameGroups(groups, images);
  // A changed face weighs by its area: a plate that lost a hole is no longer like itself by that measure, though all
  // but two of its faces are where they were. So the number of faces counts as well.
  const QORListPtrQORFace faces = GetFaces(QORBody1);
  const int most = std::min(faces.Size(), GetFaces(QORBody2).Size()) / 2;
  const char* anyLikeness = QORGetEnv("FacesMap_UseBodyAnalyzerForInitMap");
  const bool isTrusted =
      report->GetSimilarity() >= 0.9 || groups.Size() > most || (anyLikeness && std::atoi(anyLikeness)) ||
      std::any_of(faces.begin(), faces.end(), [&](QORFace* face) { return _Bodies[QORBody2]->Contains(face); });
  report->GetTransformation(_Motion);
  report->GetModifiedGroups(groups, images);  // in the same place, with another border
  for (int i = 1; i <= groups.Size(); i++) {
    const std::unique_ptr<QORListPtrQORCell> group(static_cast<QORListPtrQORCell*>(groups[i]));
    const std::unique_ptr<QORListPtrQORCell> image(static_cast<QORListPtrQORCell*>(images[i]));
    if (!isTrusted) continue;
    QORListPtrQORFace face, partner;
    face.Append((*group)[1]->CastToFace());
    partner.Append((*image)[1]->CastToFace());
    _Images.Append(face, partner, {});
  }
}

bool QORTopFacesMapInSimilarBodiesImpl::IsKnownMatch(const QORFace* iFace1, const QORFace* iFace2) {
  const SimilarFaceSetsMap& known = GetKnownMatches();
  const int rank = known.Locate(QORBody1, iFace1);
  return rank && rank == known.Locate(QORBody2, iFace2);
}

void QORTopFacesMapInSimilarBodiesImpl::TakeKnownMatches() {
  const SimilarFaceSetsMap& known = GetKnownMatches();
  for (int i = 1; i <= known.Size(); i++) {
    const auto& [faces1, faces2] = known[i].faces;
    if (faces1.Size() == 1 && faces2.Size() == 1) {
      _PerfectSF.Append(faces1[1], faces2[1], 0);
    } else {
      QORRawColldouble distances;
      for (int j = 1; j <= faces2.Size(); j++) distances.Append(-1);
      _PerfectSFSF.Append(faces1, faces2, distances);
    }
    _UsedFaces[QORBody1].Insert(faces1);
    _UsedFaces[QORBody2].Insert(faces2);
  }
}

// ------------------------------------------------------------------ two ways in which the boxes may lie

/// Takes the relation under which more faces find partners; none, when both lose some.
void QORTopFacesMapInSimilarBodiesImpl::CompareRelations(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2) {
  const int before = _PerfectSF.Size();
  const Relation first = _OBBsAxisMap12, second = _OBBsAltAxisMap12;
  const int withFirst = TryRelation(first, ioSimilar1, ioSimilar2);
  const int withSecond = TryRelation(second, ioSimilar1, ioSimilar2);
  _OBBsAxisMap12 = withSecond > withFirst ? second : first;
  _OBBsRelationFound = std::max(withFirst, withSecond) >= before;
}

int QORTopFacesMapInSimilarBodiesImpl::TryRelation(const Relation& iRelation, SimilarFacesList& ioSimilar1,
                                                   SimilarFacesList& ioSimilar2) {
  const SimilarFacesMap matches = _PerfectSF;
  const QORFaceHashTable used[2] = {_UsedFaces[QORBody1], _UsedFaces[QORBody2]};
  SimilarFacesList similar1 = ioSimilar1, similar2 = ioSimilar2;  // searches prune them
  _OBBsAxisMap12 = iRelation;
  _OBBsRelationFound = true;
  SearchAndUpdateSimilarFaces(similar1, similar2, _SignatureThreshold);
  SearchSimilarFaces(similar1, similar2);
  ValidateMatchesWithOBBsDir();
  const int found = _PerfectSF.Size();
  _PerfectSF = matches;
  for (QORBodySide side : {QORBody1, QORBody2}) _UsedFaces[side] = used[side];
  return found;
}

// ------------------------------------------------------------------ what the searches leave over

/// One match after the other, the face with the fewest candidates first: each one opens the way for its surroundings.
void QORTopFacesMapInSimilarBodiesImpl::MatchFewestCandidatesFirst(SimilarFacesList& ioSimilar1,
                                                                   SimilarFacesList& ioSimilar2) {
  const double bound = 1.5 * _SignatureThreshold;
  while (IsAnythingLeft()) {
    SimilarFacesList::Entry* best = nullptr;
    int fewest = INT_MAX;
    for (SimilarFacesList::Entry& entry : ioSimilar1) {
      const int count = entry.candidates.Size();
      if (!count || count >= fewest || IsUsed(QORBody1, entry.face)) continue;
      if (IsUsed(QORBody2, entry.candidates[1])) continue;
      if (entry.distances[1] >= bound || (count > 1 && entry.distances[2] >= bound)) continue;
      if (!IsFirstChoiceOf(QORBody2, entry.candidates[1], entry.face, bound)) continue;
      best = &entry;
      fewest = count;
    }
    if (!best) return;
    Record(best->face, best->candidates[1], best->distances[1]);
    SearchSimilarFaces(ioSimilar1, ioSimilar2);
  }
}

void QORTopFacesMapInSimilarBodiesImpl::MatchSingleCandidates(SimilarFacesList& ioSimilar1) {
  for (SimilarFacesList::Entry& entry : ioSimilar1) {
    if (IsUsed(QORBody1, entry.face)) continue;
    entry.Prune([&](QORFace* candidate) { return FollowsOBBsDirs(entry.face, candidate); });
    if (entry.candidates.Size() == 1) Record(entry.face, entry.candidates[1], -1);
  }
}
