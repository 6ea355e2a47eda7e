#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "Base/Configuration.h"
#include "Base/Progress.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "MatchReview.h"
#include "Operators/Compare.h"
#include "QORFacesMapMessages.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "StepClock.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

void TakeKnownMatches(const SimilarFaceSetsMap& iKnown, FaceMatches& ioMatches) {
  for (int i = 1; i <= iKnown.Size(); i++) {
    const auto& [faces1, faces2] = iKnown[i].faces;
    if (faces1.Size() == 1 && faces2.Size() == 1) {
      ioMatches.Record(faces1[1], faces2[1], 0);
      continue;
    }
    QORRawColldouble distances;
    for (int j = 1; j <= faces2.Size(); j++) distances.Append(-1);
    ioMatches.RecordSets(ioMatches.perfectSets, faces1, faces2, distances);
  }
}

int CountMatchesUnder(const BoxRelation::Axes& iAxes, const MapWork& iWork, const MatchSearch& iSearch) {
  MapWork trial = iWork;
  trial.boxes.Take(iAxes);
  MatchSearch search(trial, iSearch);
  search.SearchAndUpdateSimilarFaces(trial.threshold);
  search.SearchSimilarFaces();
  trial.ValidateMatchesWithOBBsDir();
  return trial.matches.perfect.Size();
}

/// Of two ways in which the boxes may lie, takes the one under which more faces find partners; none, when both lose
/// some.
void DecideRelation(MapWork& ioWork, const MatchSearch& iSearch) {
  const BoxRelation::Axes first = ioWork.boxes.GetFirst(), second = ioWork.boxes.GetSecond();
  const int withFirst = CountMatchesUnder(first, ioWork, iSearch);
  const int withSecond = CountMatchesUnder(second, ioWork, iSearch);
  ioWork.boxes.Take(withSecond > withFirst ? second : first);
  if (std::max(withFirst, withSecond) < ioWork.matches.perfect.Size()) ioWork.boxes.Forget();
}

void SearchMatches(MapWork& ioWork, MatchSearch& ioSearch) {
  ioWork.threshold = ioWork.similarity.ComputeSignatureThresholdValue(ioWork.matches);
  ioSearch.SearchAndUpdateSimilarFaces(ioWork.threshold);
  if (!ioWork.boxes.IsKnown()) ioWork.boxes.ComputeOBBsRelation(ioWork.matches.perfect);
  ioWork.ValidateMatchesWithOBBsDir();
  if (!ioWork.boxes.IsKnown()) {
    if (ioWork.boxes.IsOpen()) DecideRelation(ioWork, ioSearch);
    ioSearch.SearchAndUpdateSimilarFaces(ioWork.threshold);
  }
  ioSearch.SearchSimilarFaces();
  if (!ioWork.boxes.IsKnown()) {
    ioWork.boxes.ComputeOBBsRelation(ioWork.matches.perfect);
    if (ioWork.boxes.IsKnown()) {
      ioWork.ValidateMatchesWithOBBsDir();
      ioSearch.SearchSimilarFaces();
    }
  }
  ioSearch.MatchFewestFirst();
}

const QORMathTransformation kMirror{QORMath3x3Matrix({-1, 0, 0}, {0, 1, 0}, {0, 0, 1}), {}};  // its own inverse

/// Faces that lie where they did, whatever their borders.
int CountInPlace(const QORTrdReport& iReport) {
  QORListPtrVUXVoidP groups[2];
  iReport.GetSameGroups(groups[0], groups[1]);
  iReport.GetModifiedGroups(groups[0], groups[1]);
  for (const QORListPtrVUXVoidP& side : groups)
    for (int i = 1; i <= side.Size(); i++) delete static_cast<QORListPtrQORCell*>(side[i]);
  return groups[0].Size();
}

/// By how much all lengths of a body have to grow so that it is as large as another one with as many cells; 1 where the
/// two are no images of each other in different sizes.
double FindGrowth(QORBody* iBody, QORBody* iOther) {
  constexpr double kSame = 1e-6;  // of numbers that a file and a turn have rounded
  for (const int dimension : {0, 1, 2}) {
    QORListPtrQORCell cells, others;
    iBody->GetCells(dimension, cells), iOther->GetCells(dimension, others);
    if (cells.Size() != others.Size()) return 1;
  }
  const std::unique_ptr<QORDynMassProperties3D> own(QORDynCreateMassProperties3D(QORTopData(), iBody)),
      wanted(QORDynCreateMassProperties3D(QORTopData(), iOther));
  const double growth = wanted->GetLength() / own->GetLength();
  const bool isEven = std::abs(wanted->GetArea() / own->GetArea() / (growth * growth) - 1) < kSame;
  return isEven && std::abs(growth - 1) > kSame ? growth : 1;
}

/// A body's image in a mirror or in another size, in a factory of its own.
class Image {
 public:
  Image(QORBody* iBody, const QORMathTransformation& iWay) : _body(iBody), _copies(iWay, &_factory) {
    _copies.Add(iBody);
    _copies.Run();
    for (QORFace* face : iBody->GetFaces()) _originals[_copies.ReadImage(face)] = face;
  }
  QORBody* GetBody() const { return static_cast<QORBody*>(_copies.ReadImage(_body)); }
  QORFace* GetOriginal(const QORGeometry* iFace) const { return _originals.at(iFace); }

 private:
  QORBody* _body;
  QORGeoFactory _factory;
  QORTransfoManager _copies;
  std::unordered_map<const QORGeometry*, QORFace*> _originals;
};

void PrintResults(const FaceMatches& iMatches, QORBody* const (&iBodies)[2]) {
  QORVUXOutput& trace = QORVUXOutput::GetOut();
  if (!trace.IsOpen()) return;
  for (const auto& [title, pairs] :
       {std::pair{"  PERFECT MATCHES: \n\n", &iMatches.perfect}, {"  PARTIAL MATCHES: \n\n", &iMatches.partial}}) {
    trace << "\n \n " << pairs->Size() << title;
    for (int i = 1; i <= pairs->Size(); i++)
      trace << pairs->GetFace(QORBody1, i)->GetPersistentTag() << " -> "
            << pairs->GetFace(QORBody2, i)->GetPersistentTag() << "\n";
  }
  for (const auto& [title, sets] : {std::pair{" MULTI PERFECT MATCHES: \n\n", &iMatches.perfectSets},
                                    {" MULTI PARTIAL MATCHES: \n\n", &iMatches.partialSets}}) {
    trace << "\n \n " << sets->Size() << title;
    for (int i = 1; i <= sets->Size(); i++) {
      for (QORFace* face : (*sets)[i].faces[QORBody1]) trace << face->GetPersistentTag() << "  ";
      trace << " -> ";
      for (QORFace* face : (*sets)[i].faces[QORBody2]) trace << face->GetPersistentTag() << "  ";
      trace << "\n";
    }
  }
  const char* const titles[] = {"BODY 1 UNMATCHED FACES RESULTS", "BODY 2 UNMATCHED FACES RESULTS"};
  for (const QORBodySide side : {QORBody1, QORBody2}) {
    trace << "\n \n " << titles[side] << (side == QORBody1 ? " : \n" : ": \n");
    int count = 0;
    for (QORFace* face : iBodies[side]->GetFaces())
      if (!iMatches.IsUsed(side, face)) trace << face->GetPersistentTag() << " \n", count++;
    trace << titles[side] << " Count: " << count << " \n\n";
  }
  trace << "\n";
}

}  // namespace

int QORTopFacesMapInSimilarBodiesImpl::RunOperator() {
  static const bool warningsForced = QORMathDebug::integerGetEnv("QORTopFacesMapInSimilarBodies_ForceWarning") != 0;
  if (warningsForced) SetOptions(0x80000 | 0x100000, 0x80000);
  RemoveAllWarning();
  _matches = {};
  StepClock clock;
  const auto error = QORTry([&] { _matches = MatchFaces(); });
  _said = {};
  if (error)
    QORVUXOutput::GetOut() << "QORError occured in computing face mapping:\nShort Message : " << error->GetKey()
                           << "\nLong  Message : " << error->GetMessageText() << "\nError flushed ! \n";
  else
    clock.Tell("do match shapes.");
  return error ? 1 : 0;
}

FaceMatches QORTopFacesMapInSimilarBodiesImpl::MatchFaces() {
  for (QORBody* body : _bodies)
    if (QORTopTools::IsAVUXPolyhedralTopology(body)) Fail(QORFacesMapFacets);
  constexpr short kFirstLevelWithImages = 11000;
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  const bool looksForImages =
      !_said.Size() &&
      (!configuration || GetVUXLevel(configuration, "QORTopFacesMapInSimilarBodies") >= kFirstLevelWithImages);
  if (looksForImages && !_images) _images = FindImages();
  const bool isMoved = looksForImages && _images->faces.Size();

  BodyPair bodies(_bodies[QORBody1], _bodies[QORBody2], configuration);
  const std::function<void()> checkCaller = [&] {
    if (GetProgressBar() && GetProgressBar()->MustInterruptExecution()) QORError::Throw(QORVUXInterruptCreation());
  };
  MapWork work{bodies, _similarity, isMoved ? _images->faces : _said, checkCaller, BoxRelation(bodies), {}};
  TakeKnownMatches(work.known, work.matches);
  if (isMoved) MatchPartsInPlace(work, _images->motion);
  MatchSearch search(work, QORBody1);
  if (work.IsAnythingLeft()) {
    work.boxes.Measure(isMoved ? &_images->motion : nullptr);
    _similarity.SetTiltSignatureWeight(work.boxes.GetTiltSignatureWeight());
    SearchMatches(work, search);
    QORVUXOutput::GetOut() << (work.boxes.IsKnown() ? "Unique OBBs relation computed successfully!\n"
                                                    : "KO! OBBs relation not computed!\n");
    if (!work.boxes.IsKnown()) Warn(QORFacesMapUnknownTurn);
  }
  ReviewMatches(work, search.candidates);
  ConvertFromPerfectToPartialMatch(work);
  PrintResults(work.matches, _bodies);
  return work.matches;
}

/// One motion may carry most of one body onto the other: it decides what symmetric parts would leave open, and for all
/// faces in the same way. Bodies that share faces lie in place. A left and a right part lie in each other's mirror: by
/// their looks alone, faces at opposite ends would be taken for each other.
QORTopFacesMapInSimilarBodiesImpl::Images QORTopFacesMapInSimilarBodiesImpl::FindImages() {
  const QORListPtrQORFace faces = _bodies[QORBody1]->GetFaces();
  const bool shareFaces = std::ranges::any_of(faces, [&](QORFace* face) { return _bodies[QORBody2]->Contains(face); });
  if (const double growth = FindGrowth(_bodies[QORBody2], _bodies[QORBody1]); growth != 1)
    if (std::optional<Images> images = FindImagesInSize(growth)) return *images;
  Report report = Compare(_bodies[QORBody2]);
  std::optional<Image> mirrored;
  const int fewer = std::min(faces.Size(), _bodies[QORBody2]->GetFaces().Size()), inPlace = CountInPlace(*report);
  if (!shareFaces && inPlace < fewer) {
    mirrored.emplace(_bodies[QORBody2], kMirror);
    Report other = Compare(mirrored->GetBody());
    if (CountInPlace(*other) > inPlace)
      report = std::move(other);
    else
      mirrored.reset();
  }
  Images found;
  QORListPtrVUXVoidP groups, images;
  report->GetSameGroups(groups, images);
  report->GetModifiedGroups(groups, images);  // in the same place, with another border
  // A changed face weighs by its area: a plate that lost a hole is no longer like itself by that measure, though all
  // but two of its faces are where they were, and one that was cut off has hardly a face that is as before. So the
  // number of faces in place counts as well.
  const int half = (fewer + 1) / 2;
  const char* anyLikeness = QORGetEnv("FacesMap_UseBodyAnalyzerForInitMap");
  const bool isTrusted =
      report->GetSimilarity() >= 0.9 || groups.Size() >= half || (anyLikeness && std::atoi(anyLikeness)) || shareFaces;
  report->GetTransformation(found.motion);
  if (mirrored) found.motion = kMirror * found.motion;
  for (int i = 1; i <= groups.Size(); i++) {
    const std::unique_ptr<QORListPtrQORCell> group(static_cast<QORListPtrQORCell*>(groups[i]));
    const std::unique_ptr<QORListPtrQORCell> image(static_cast<QORListPtrQORCell*>(images[i]));
    if (!isTrusted) continue;
    QORListPtrQORFace face, partner;
    face.Append((*group)[1]->CastToFace());
    partner.Append(mirrored ? mirrored->GetOriginal((*image)[1]) : (*image)[1]->CastToFace());
    found.faces.Append(face, partner, {});
  }
  return found;
}

/// The same part in inches lies on its image in mm, face by face, once both are as large: where parts are symmetric,
/// their looks would not tell which face is which. None where some faces lie elsewhere.
std::optional<QORTopFacesMapInSimilarBodiesImpl::Images> QORTopFacesMapInSimilarBodiesImpl::FindImagesInSize(
    double iGrowth) {
  const QORMathTransformation grow({{iGrowth, 0, 0}, {0, iGrowth, 0}, {0, 0, iGrowth}}, {});
  const Image grown(_bodies[QORBody2], grow);
  const Report report = Compare(grown.GetBody());
  QORListPtrVUXVoidP groups, images;
  report->GetSameGroups(groups, images);
  Images found;
  QORMathTransformation motion, back;
  report->GetTransformation(motion);
  grow.Invert(back);
  found.motion = back * motion;
  for (int i = 1; i <= groups.Size(); i++) {
    const std::unique_ptr<QORListPtrQORCell> group(static_cast<QORListPtrQORCell*>(groups[i]));
    const std::unique_ptr<QORListPtrQORCell> image(static_cast<QORListPtrQORCell*>(images[i]));
    QORListPtrQORFace face, partner;
    face.Append((*group)[1]->CastToFace());
    partner.Append(grown.GetOriginal((*image)[1]));
    found.faces.Append(face, partner, {});
  }
  if (groups.Size() < _bodies[QORBody1]->GetFaces().Size()) return {};
  return found;
}

/// How body 1 lies in another one; a likeness of 0 when no face is there as it was.
QORTopFacesMapInSimilarBodiesImpl::Report QORTopFacesMapInSimilarBodiesImpl::Compare(QORBody* iBody) {
  QORListPtrQORBody bodies;
  bodies.Append(_bodies[QORBody1]), bodies.Append(iBody);
  const std::unique_ptr<QORBodyAnalyzer> analyzer(
      QORPGMCreateBodyAnalyzer(GetFactory(), GetTopData().GetSoftwareConfiguration(), bodies));
  Report report(QORPGMCreateTrdReportBody());
  analyzer->Compare(1, 2, 0, QORTrdOptionsDefault, report.get());
  return report;
}
