// The search for cells that look like those of another body.
#include <algorithm>
#include <cmath>

#include "Base/Error.h"
#include "BodySignature.h"
#include "Geometry/Factory.h"
#include "Geometry/SurfaceMaking.h"
#include "Signatures/Measures.h"
#include "Signatures/Settings.h"
#include "Topology/CellTables.h"
#include "Topology/Queries.h"

namespace {

constexpr unsigned int kSpline = 0x6070004;

/// The surface below offsets, fillets and the like.
QORSurface* CarrierOf(QORFace* iFace) {
  // The walk ends at a surface that is its own reference. A chain that ends in null gives null,
  // which AreCompatible takes as not comparable.
  QORSurface* surface = iFace->GetSurface();
  while (surface && surface->GetReferenceSurface() != surface) surface = surface->GetReferenceSurface();
  return surface;
}

/// How many loops a face with one loop may stand for: a hole that has grown into the border, or was split with the
/// face, shows as a neighbour that the loop meets again.
int CountMergedLoops(QORFace* iFace, QORBody* iBody) {
  // Starts from the one loop that is there, so the result is at least 1. Neighbours A, B, A, C
  // along the border give 2, because A is met again. Two edges in a row with the same neighbour
  // count as well, so this is an upper estimate.
  int loops = 1;
  QORFaceHashTable met;
  const QORDomain* const loop = iFace->GetDomain(1);
  for (int i = 1; i <= loop->GetNbCells(); i++) {
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(loop->GetCell(i)->CastToEdge(), iBody, faces);
    // An edge without exactly two faces in the body has no single neighbour and is passed over.
    if (faces.Size() == 2 && !met.Insert(faces[1] == iFace ? faces[2] : faces[1])) loops++;
  }
  return loops;
}

/// Sides of the triangle of three points, each as a share of all.
QORMathVector Shape(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                    const QORTolerance& iTolerance) {
  // Dividing by the perimeter takes the size out, so bodies of different scale can be compared:
  // sides 3, 4 and 5 become 0.25, 0.33 and 0.42. Points that practically coincide give the zero
  // vector instead of a division by almost nothing.
  const QORMathVector sides(iC.DistanceTo(iA), iA.DistanceTo(iB), iB.DistanceTo(iC));
  const double perimeter = sides[0] + sides[1] + sides[2];
  return perimeter > iTolerance.GetSmallLength() ? sides / perimeter : QORMathVector();
}

}  // namespace

// Without records the answer is null, just as for an unknown cell. FindSimilarFaces then ends with
// no matches, while FindCandidates reports a failure.
const FaceSignatureRecord* QORBodySignature::FindRecord(const QORCell* iCell) const {
  return _records ? _records->Find(iCell) : nullptr;
}

void QORBodySignature::MeasureFaces(const QORListPtrQORCell& iFaces) const {
  if (_records) _records->Require(iFaces);
}

// Which faces may be compared at all.

unsigned int QORBodySignature::GetCanonicalType(QORFace* iFace) const {
  // The recognition runs once for each face; its result is kept even when nothing was recognised,
  // so a second call does not try again.
  const auto known = _canonicalTypes.find(iFace);
  if (known != _canonicalTypes.end()) return known->second;
  QORSurface* const surface = iFace->GetSurface();
  QORGeoFactory* const factory = surface->GetFactory();
  // Set before the attempt, so that it stands when the search finds nothing and returns early.
  unsigned int type = surface->GetType();
  // What is not recognised stays a spline.
  QORTry([&] {
    QORSurLimits limits;
    iFace->GetLimits(limits);
    const std::unique_ptr<QORSurfaceToCanonic> recognizer(
        QORCreateSurfaceToCanonic(factory, _data ? _data->GetSoftwareConfiguration() : nullptr, surface,
                                  factory->GetTolerance()->GetResolution(), 1));
    recognizer->SetLimits(limits);
    recognizer->SearchIsoCylinder(), recognizer->SearchIsoCone(), recognizer->SearchIsoPlane();
    recognizer->SearchPlane(), recognizer->SearchNoIsoCylinder(), recognizer->SearchNoIsoTore();
    recognizer->Run();
    QORSurface* const canonical = recognizer->GetSurface();
    if (!canonical) return;
    type = canonical->GetType();
    // The recognised surface is needed for its type only. Without the removal each recognised face
    // would leave one more surface in the factory.
    factory->Remove(canonical);
  });
  return _canonicalTypes[iFace] = type;
}

// Compares the carriers first, because that is cheap, and starts the recognition only when the
// types differ and a spline is involved. A spline recognised as a cylinder fits a cylinder; one
// that is not recognised keeps its own type and does not.
bool QORBodySignature::AreCompatible(QORFace* iFirst, QORFace* iSecond) const {
  const QORSurface *first = CarrierOf(iFirst), *second = CarrierOf(iSecond);
  if (!first || !second) return false;
  if (first->IsSameTypeAs(second)) return true;
  // Two different types without a spline, such as a plane and a cylinder, can't turn out equal, so
  // no recognition is tried.
  if (!first->IsATypeOf(kSpline) && !second->IsATypeOf(kSpline)) return false;
  return (first->IsATypeOf(kSpline) ? GetCanonicalType(iFirst) : first->GetType()) ==
         (second->IsATypeOf(kSpline) ? GetCanonicalType(iSecond) : second->GetType());
}

// Equal numbers of loops fit at once. Otherwise one face must have a single loop that may stand
// for at least as many as the other has: 1 against 3 needs a count of 3 or more, while 2 against 3
// is refused. Each face is counted in its own body, since its neighbours are looked up there.
bool QORBodySignature::HaveFittingLoops(const QORBodySignature& iSignature, QORFace* iTheirs, QORFace* iMine) const {
  const int theirs = iTheirs->GetNbDomains(), mine = iMine->GetNbDomains();
  if (theirs == mine) return true;
  if (theirs != 1 && mine != 1) return false;
  return theirs == 1 ? CountMergedLoops(iTheirs, iSignature._body) >= mine : CountMergedLoops(iMine, _body) >= theirs;
}

// Faces.

long QORBodySignature::FindSimilarFaces(const QORBodySignature& iSignature, QORFace* iFace,
                                        const QORListPtrQORFace& iExcluded, double iThreshold,
                                        QORListPtrQORFace& ioFaces, QORRawColldouble& ioScores,
                                        const SignatureWeights& iWeights) const {
  constexpr int few = 100;
  // A face without a record, or a body without records, is no error: the lists stay as they are.
  const FaceSignatureRecord* const reference = iSignature.FindRecord(iFace);
  if (!reference || !_records) return S_OK;
  QORFaceHashTable excluded(2 * iExcluded.Size() + 1);
  excluded.Insert(iExcluded);
  FaceRecords::Ranking ranking(*_records, *reference, _records->GetNbFaces() - excluded.Size() <= few, iWeights,
                               [&](QORFace* face) {
                                 return !excluded.Contains(face) && AreCompatible(iFace, face) &&
                                        (!iWeights.needsFittingLoops || HaveFittingLoops(iSignature, iFace, face));
                               });
  // Two signatures of one face differ by the chance of their samples only: nine histograms by about two samples' worth
  // each. After such a match nothing counts that surely is another face.
  const double chance = 20.0 / _nbSamples, surelyOther = 2.5 * chance;
  double score, previous = -1, best = QORMathInfinite;
  // The loop leaves at the first score that is too bad, which relies on the ranking giving its
  // scores in ascending order.
  while (QORFace* const face = ranking.Next(score)) {
    if (score > iThreshold || (best <= chance && score > surelyOther)) break;
    // A previous score of -1 means that there was none yet. With a threshold of 0.5, a jump of
    // more than 0.1 separates the similar faces from the rest.
    if (previous > -1 && score - previous > iThreshold / 5) break;
    // Doubling counts as a gap too, 0.06 followed by 0.12 for instance. The lower limits keep tiny
    // scores, where a doubling says little, from ending the search, and rule out a division by
    // zero.
    if (previous > 0.01 && score > 0.1 && score / previous >= 2) break;
    // The score is added only together with its face, so both lists stay parallel; a face that was
    // already there keeps its earlier score.
    if (ioFaces.AppendUnique(face)) ioScores.Append(score);
    previous = score, best = std::min(best, score);
  }
  return S_OK;
}

// Groups.

struct QORBodySignature::Sequence {
  // The cells stand in the order of the cells searched for, and the score is the sum over them. A
  // partial sequence covers the first of these.
  QORListPtrQORCell cells;
  double score = 0;
};

// Extends a partial sequence by one cell. The next cell to match is the one after those already
// found, so the partial sequence must be shorter than iCells. Finding no candidate is a success
// without extensions, which ends that branch of Search.
long QORBodySignature::FindCandidates(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells,
                                      const QORListPtrQORCell& iAllowed, const SignatureWeights& iWeights,
                                      const Sequence& iPartial, std::vector<Sequence>& oExtended) const {
  constexpr size_t most = 2;
  constexpr double worst = 5, gap = 0.1, weight = 100;
  const FaceSignatureRecord* const reference = iSignature.FindRecord(iCells[iPartial.cells.Size() + 1]);
  if (!reference || !_records) return E_FAIL;
  // Must come before the loop, which passes over cells that have no record.
  MeasureFaces(iAllowed);
  auto centreOf = [](const FaceSignatureRecord* record) {
    QORMathPoint centre;
    record->GetCentreOfMass(centre);
    return centre;
  };
  std::vector<std::pair<double, QORFace*>> ranking;
  for (QORCell* cell : iAllowed) {
    const FaceSignatureRecord* const candidate = FindRecord(cell);
    // A cell already in the sequence is left out, so none is used twice.
    if (!candidate || iPartial.cells.Locate(cell) || !AreCompatible(reference->GetFace(), candidate->GetFace()))
      continue;
    double score = candidate->Distance(*reference, iWeights);
    // The cells found so far must lie to this one and to the centre as those of the other body do.
    for (int i = 1; i <= iPartial.cells.Size(); i++) {
      const QORMathVector theirs =
          Shape(iSignature._centre2D, centreOf(reference), centreOf(iSignature.FindRecord(iCells[i])), GetTolerance());
      const QORMathVector mine =
          Shape(_centre2D, centreOf(candidate), centreOf(FindRecord(iPartial.cells[i])), GetTolerance());
      // Shares of 0.25, 0.33, 0.42 against 0.30, 0.33, 0.37 differ by 0.005 in the square and add
      // 0.5. The records of the earlier cells exist, since each of them passed through here when
      // it was matched.
      score += weight * (theirs - mine).SquareNorm();
    }
    ranking.emplace_back(score, candidate->GetFace());
  }
  std::stable_sort(ranking.begin(), ranking.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  // Scores of 0.30, 0.35 and 0.38 keep the first two; with 0.30 and 0.45 only the first remains,
  // because the gap exceeds 0.1.
  for (size_t i = 0; i < std::min(most, ranking.size()) && ranking[i].first <= worst; i++) {
    if (i > 0 && ranking[i].first - ranking[i - 1].first > gap) break;
    oExtended.push_back(iPartial);
    oExtended.back().cells.Append(ranking[i].second), oExtended.back().score += ranking[i].first;
  }
  return S_OK;
}

// Goes depth first, one cell per level, and keeps only complete sequences. With at most two
// candidates a level, n cells give up to 2^n of them, so long groups can get expensive. A failure
// stops everything and is passed up.
long QORBodySignature::Search(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells,
                              const QORListPtrQORCell& iAllowed, const SignatureWeights& iWeights,
                              const Sequence& iPartial, std::vector<Sequence>& ioFound) const {
  if (iPartial.cells.Size() == iCells.Size()) return ioFound.push_back(iPartial), S_OK;
  std::vector<Sequence> extended;
  long code = FindCandidates(iSignature, iCells, iAllowed, iWeights, iPartial, extended);
  for (size_t i = 0; i < extended.size() && code == S_OK; i++)
    code = Search(iSignature, iCells, iAllowed, iWeights, extended[i], ioFound);
  return code;
}

long QORBodySignature::FindSimilarFaceGroups(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells,
                                             const QORListPtrQORCell& iAllowed,
                                             std::vector<QORListPtrQORCell>& ioSequences,
                                             const SignatureWeights& iWeights) const {
  constexpr double worst = 2, gap = 1;
  // The best candidates for one cell decide which are left for the next: each cell is the first one once.
  const int size = iCells.Size();
  std::vector<Sequence> found;
  for (int shift = 1; shift <= size; shift++) {
    auto rotated = [size](const QORListPtrQORCell& cells, int by) {
      QORListPtrQORCell turned;
      // A shift of 1 turns 1, 2, 3 into 2, 3, 1; a shift by the whole size gives the given order.
      for (int i = 0; i < size; i++) turned.Append(cells[(i + by) % size + 1]);
      return turned;
    };
    const size_t before = found.size();
    if (const long code = Search(iSignature, rotated(iCells, shift), iAllowed, iWeights, {}, found); code != S_OK)
      return code;
    // Turned back, so that the cell at each place again belongs to the cell at that place in
    // iCells: for three cells, a shift of 1 is undone by one of 2. Sequences before this index
    // were turned in earlier rounds already.
    for (size_t i = before; i < found.size(); i++) found[i].cells = rotated(found[i].cells, size - shift);
  }
  std::stable_sort(found.begin(), found.end(), [](const Sequence& a, const Sequence& b) { return a.score < b.score; });
  // This limit applies to the sum over all cells, unlike the one for a single candidate.
  for (size_t i = 0; i < found.size() && found[i].score <= worst; i++) {
    if (i > 0 && found[i].score - found[i - 1].score > gap) break;
    // Several starting cells often lead to the same sequence, which is entered once.
    if (std::find(ioSequences.begin(), ioSequences.end(), found[i].cells) == ioSequences.end())
      ioSequences.push_back(found[i].cells);
  }
  return S_OK;
}
