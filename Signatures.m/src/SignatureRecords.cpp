/*
 * Describes faces and loops of edges by histograms of random measurements and tells how far two
 * descriptions are apart. The creating functions make a record and let Build draw point pairs,
 * fill the histograms and bin them; a record that fails is dropped. Distance adds up the
 * differences of the histograms and of a few plain ratios. Face records also take the records of
 * their loops through SetLoops, which has to happen before faces are compared, because the
 * distances of loops are remembered.
 */
#include "SignatureRecords.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "Geometry/Factory.h"
#include "Signatures/Measures.h"
#include "Signatures/Settings.h"
#include "Topology/Queries.h"

using Utils = SignatureGeneratorUtilsBase;

namespace {

const QORTolerance& ToleranceOf(const QORCell* iCell) {
  // A cell may come without a factory; the default tolerance serves then.
  const QORGeoFactory* const factory = iCell->GetFactory();
  return factory ? *factory->GetTolerance() : QORGetDefaultTolerance();
}

/// Bins the samples from 0 on. They are not needed any longer: a large body has thousands of records.
void Finish(std::initializer_list<Histogram*> iHistograms, double iUpper) {
  for (Histogram* histogram : iHistograms) histogram->GenerateHistogram(0, iUpper), histogram->Cleanup();
}

double RelativeDifference(double iFirst, double iSecond) {
  // For values that are not negative the result lies between 0 and 1: 4 and 3 give 0.25. Two zeros
  // count as equal instead of dividing by zero.
  const double larger = std::max(iFirst, iSecond);
  return larger > 0 ? std::abs(iFirst - iSecond) / larger : 0;
}

template <class Point>
bool Draw(const auto& iShape, Point* oPoints, int iCount) {
  for (int i = 0; i < iCount; i++)
    if (iShape.GetRandomPoint(oPoints[i]) != S_OK) return false;
  return true;
}

/// On the surface itself: the mesh of a small round face is too coarse to tell it from its neighbours.
double AreaOf(QORFace* iFace) {
  const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), iFace));
  return mass ? mass->GetArea() : 0;
}

unsigned long long NewNumber() {
  // Atomic, so that records made in several threads get different numbers. A number serves as key
  // for remembered distances, where the address of a deleted record could come back for a new one.
  static std::atomic<unsigned long long> last;
  return ++last;
}

double OuterLength(const QORFace* iFace) {
  double length = 0;
  // Takes the first domain as the outer loop. A face without one has length 0, which Build takes
  // as a sign to leave the compactness alone.
  if (const QORDomain* loop = iFace->GetDomain(1))
    for (int i = 1; i <= loop->GetNbCells(); i++) length += loop->GetCell(i)->CastToEdge()->GetLength();
  return length;
}

}  // namespace

const QORTolerance& SingleCellSignatureRecord::GetTolerance() const { return ToleranceOf(_cell); }

// Faces.

FaceSignatureRecord::FaceSignatureRecord(QORFace* iFace, unsigned int iTag, unsigned int iNbSamples,
                                         unsigned int iNbDivisions)
    : SingleCellSignatureRecord(iFace, iTag, iNbSamples),
      _face(iFace),
      _number(NewNumber()),
      _D2(iNbSamples, iNbDivisions),
      _D2PP(iNbSamples, iNbDivisions),
      _D2NN(iNbSamples, iNbDivisions),
      _D2_NP(iNbSamples, iNbDivisions),
      _D2N(iNbSamples, iNbDivisions),
      _GMC(iNbSamples, iNbDivisions),
      _A2_SFSF(iNbSamples, iNbDivisions),
      _A2_SFMF(iNbSamples, iNbDivisions),
      _Tilt(iNbSamples, iNbDivisions) {}

bool FaceSignatureRecord::Build(const Shape2D& iFace, const Shape2D& iOthers, const Shape2D& iBody) {
  double area;
  QORMathPoint centre;
  // Fetched before any sampling, because without a mass or centre the record is of no use. The
  // centre of the body, not of the face, is the one that the tilt refers to.
  if (iFace.Mass(_mass) != S_OK || iFace.CentreOfMass(_centre) != S_OK || iBody.Mass(area) != S_OK ||
      iBody.CentreOfMass(centre) != S_OK)
    return false;
  const QORTolerance& tolerance = GetTolerance();
  // Each record starts from the same random numbers. Equal shapes measured at different times
  // would otherwise differ by chance alone.
  RandomNumberGen::Restart();
  for (unsigned int i = 0; i < _nbSamples; i++) {
    PointOnFace own[2], other[2];
    // All draws share one sequence: changing their order or number changes each histogram, so
    // records made before and after such a change cannot be compared.
    if (!Draw(iFace, own, 2) || !Draw(iOthers, other, 2)) return false;
    const QORMathPoint &p = own[0].GetPoint(), &q = other[0].GetPoint();
    const QORMathDirection &n = own[0].GetNormal(), &m = other[0].GetNormal();
    _D2.AddSample(Utils::D2(p, q));
    _D2PP.AddSample(Utils::D2PP(p, q, n, m, tolerance));
    _D2NN.AddSample(Utils::D2NN(p, q, n, m, tolerance));
    _D2_NP.AddSample(Utils::D2_NP(p, q, n, m, tolerance));
    _D2N.AddSample(Utils::D2N(p, q, n, m, tolerance));
    _GMC.AddSample(Utils::GMC(n, m, other[1].GetNormal()));
    _A2_SFSF.AddSample(Utils::A2(n, own[1].GetNormal()));
    _A2_SFMF.AddSample(Utils::A2(n, m));
    _Tilt.AddSample(Utils::Tilt(p, n, centre, tolerance));
  }
  // The filtered distances are either the plain distance of the same pair or 0, so the largest
  // plain one bounds them all, and a common scale keeps them comparable. It is read before Finish
  // runs, which cleans up the samples.
  Finish({&_D2, &_D2PP, &_D2NN, &_D2_NP, &_D2N}, _D2.SampleMax());
  Finish({&_GMC}, Utils::MaxGMCValue);
  Finish({&_A2_SFSF, &_A2_SFMF}, Utils::MaxA2Value);
  Finish({&_Tilt}, Utils::MaxTiltValue);
  const double faceArea = AreaOf(_face);
  _areaRatio = faceArea / area;
  // Does not depend on size: a square of side 2 has 4 / 8² = 0.0625, and so has one of side 20.
  if (const double length = OuterLength(_face); length > 0) _compactness = faceArea / (length * length);
  return true;
}

void FaceSignatureRecord::SetLoops(std::vector<std::unique_ptr<LoopSignatureRecord>> iLoops) {
  _loops = std::move(iLoops);
  // The first loop keeps its place, so fewer than two others leave nothing to sort.
  if (_loops.size() < 3) return;
  std::stable_sort(_loops.begin() + 1, _loops.end(), [](const auto& a, const auto& b) {
    return a->GetLength() + a->GetDistanceFromBody() < b->GetLength() + b->GetDistanceFromBody();
  });
}

/// Loops inside a face have no order of their own. Each goes with the one most like it among the next ones by size and
/// place, where the same loop stands in a copy.
double FaceSignatureRecord::MatchLoops(const FaceSignatureRecord& iOther) const {
  constexpr size_t next = 16;
  // Both records must have the same number of loops and at least one, which GetLoopsDistance sees
  // to. The first loops are paired with each other without a search.
  double sum = _loops[0]->Distance(*iOther._loops[0]);
  std::vector<const LoopSignatureRecord*> left;
  for (size_t i = 1; i < iOther._loops.size(); i++) left.push_back(iOther._loops[i].get());
  for (size_t i = 1; i < _loops.size(); i++) {
    double least = QORMathInfinite;
    size_t nearest = 0;
    // The window bounds the work: a hundred inner loops need at most 1600 comparisons. On a tie
    // the earlier loop wins.
    for (size_t k = 0; k < std::min(next, left.size()); k++)
      if (const double distance = _loops[i]->Distance(*left[k]); distance < least) least = distance, nearest = k;
    sum += least;
    // Each loop is used once. As both sides have equally many, some candidate is left in each
    // round.
    left.erase(left.begin() + nearest);
  }
  return sum;
}

double FaceSignatureRecord::GetLoopsDistance(const FaceSignatureRecord& iOther) const {
  // Different numbers of loops count as a fixed distance of 1, without looking at the loops
  // themselves.
  if (_loops.size() != iOther._loops.size()) return 1;
  if (_loops.empty()) return 0;
  if (_loops.size() == 1) return _loops[0]->Distance(*iOther._loops[0]);
  // A plate with a hundred holes is compared again with each pair of faces that it belongs to.
  const auto [known, isNew] = _loopsDistances.try_emplace(iOther._number);
  // The result is kept under the other record's number. Replacing the loops afterwards would leave
  // old distances in the map.
  if (isNew) known->second = MatchLoops(iOther);
  return known->second;
}

double FaceSignatureRecord::Distance(const CellSignatureRecord& iOther) const {
  // The weights are the defaults here; iOther must be a face record, as the cast does not check
  // it.
  return Distance(static_cast<const FaceSignatureRecord&>(iOther), SignatureWeights());
}

double FaceSignatureRecord::Distance(const FaceSignatureRecord& iOther, const SignatureWeights& iWeights) const {
  double distance = 0;
  for (Histogram FaceSignatureRecord::*histogram :
       {&FaceSignatureRecord::_D2, &FaceSignatureRecord::_D2PP, &FaceSignatureRecord::_D2NN,
        &FaceSignatureRecord::_D2_NP, &FaceSignatureRecord::_D2N, &FaceSignatureRecord::_GMC,
        &FaceSignatureRecord::_A2_SFSF, &FaceSignatureRecord::_A2_SFMF})
    distance += (this->*histogram).SquareL2Norm(iOther.*histogram);
  distance += iWeights.tilt * _Tilt.SquareL2Norm(iOther._Tilt);
  // The area counts by relative difference: ratios of 0.2 and 0.1 add 0.2 · 0.5 = 0.1.
  distance += 0.2 * RelativeDifference(_areaRatio, iOther._areaRatio);
  distance += (_compactness - iOther._compactness) * (_compactness - iOther._compactness);
  // A weight of zero also saves the comparison of the loops, not just its share in the sum.
  if (iWeights.loops == 0) return distance;
  const double loops = iWeights.loops * GetLoopsDistance(iOther);
  // The weight is squared along with the distance: for different numbers of loops, a weight of 0.5
  // adds 0.25.
  return distance + loops * loops;
}

// Writes the record as a row of numbers, in the same order for each record, so that rows can be
// compared place by place. The area ratio and the loops, which Distance counts too, are not part
// of it.
void FaceSignatureRecord::GetFeatures(std::vector<float>& oFeatures, const SignatureWeights& iWeights) const {
  for (const Histogram* histogram : {&_D2, &_D2PP, &_D2NN, &_D2_NP, &_D2N, &_GMC, &_A2_SFSF, &_A2_SFMF})
    oFeatures.insert(oFeatures.end(), histogram->Get().begin(), histogram->Get().end());
  // The root of the weight comes back as the weight when differences are squared: a weight of 0.25
  // halves each share, and its squared difference counts a quarter.
  for (double share : _Tilt.Get()) oFeatures.push_back(float(std::sqrt(iWeights.tilt) * share));
  oFeatures.push_back(float(_compactness));
}

FaceSignatureRecord* CreateFaceSignatureRecord(QORFace* iFace, unsigned int iTag, unsigned int iNbSamples,
                                               unsigned int iNbDivisions, const Shape2D& iFaceShape,
                                               const Shape2D& iOthers, const Shape2D& iBody) {
  auto record = std::make_unique<FaceSignatureRecord>(iFace, iTag, iNbSamples, iNbDivisions);
  // The record is owned here until Build succeeds; then it passes to the caller. Null stands for a
  // failure.
  return record->Build(iFaceShape, iOthers, iBody) ? record.release() : nullptr;
}

// Loops.

LoopSignatureRecord::LoopSignatureRecord(const QORListPtrQOREdge& iEdges, unsigned int iNbSamples,
                                         unsigned int iNbDivisions)
    : CellSignatureRecord(iNbSamples),
      _edges(iEdges),
      _D2_SESE(iNbSamples, iNbDivisions),
      _D2_SEBody(iNbSamples, iNbDivisions),
      _D2P_SEBody(iNbSamples, iNbDivisions),
      _D2N_SEBody(iNbSamples, iNbDivisions),
      _A2_SESE(iNbSamples, iNbDivisions),
      _A2_SEBody(iNbSamples, iNbDivisions),
      _Tilt(iNbSamples, iNbDivisions) {}

// The list counts from 1. Build turns away an empty list or a null edge before it asks for the
// tolerance.
const QORTolerance& LoopSignatureRecord::GetTolerance() const { return ToleranceOf(_edges[1]); }

bool LoopSignatureRecord::Build(const Shape1D& iLoop, const Shape2D& iBody) {
  if (!_edges.Size() || _edges.Locate(nullptr)) return false;
  if (iLoop.Mass(_mass) != S_OK || iLoop.CentreOfMass(_centre) != S_OK || iBody.CentreOfMass(_bodyCentre) != S_OK)
    return false;
  const QORTolerance& tolerance = GetTolerance();
  RandomNumberGen::Restart();
  for (unsigned int i = 0; i < _nbSamples; i++) {
    PointOnEdge own[2];
    PointOnFace body;
    if (!Draw(iLoop, own, 2) || !Draw(iBody, &body, 1)) return false;
    const QORMathPoint &p = own[0].GetPoint(), &q = body.GetPoint();
    // An edge has no normal of its own, so its tangent takes that place in the measures against
    // the body.
    const QORMathDirection &t = own[0].GetTangent(), &n = body.GetNormal();
    _D2_SEBody.AddSample(Utils::D2(p, q));
    _D2_SESE.AddSample(Utils::D2(p, own[1].GetPoint()));
    _D2P_SEBody.AddSample(Utils::D2P(p, q, t, n, tolerance));
    _D2N_SEBody.AddSample(Utils::D2N(p, q, t, n, tolerance));
    _A2_SEBody.AddSample(Utils::A2(t, n));
    _A2_SESE.AddSample(Utils::A2(t, own[1].GetTangent()));
    _Tilt.AddSample(Utils::Tilt(p, t, _bodyCentre, tolerance));
  }
  Finish({&_D2_SEBody, &_D2P_SEBody, &_D2N_SEBody}, _D2_SEBody.SampleMax());
  // Distances within the loop get their own scale; on that of the body a small loop would fill
  // only the lowest bins.
  Finish({&_D2_SESE}, _D2_SESE.SampleMax());
  Finish({&_A2_SEBody, &_A2_SESE}, Utils::MaxA2Value);
  Finish({&_Tilt}, Utils::MaxTiltValue);
  // Adds to the stored length, so Build must run only once for a record. The edges themselves are
  // measured, not the shape that the points were drawn from.
  for (QOREdge* edge : _edges) _length += edge->GetLength();
  return true;
}

double LoopSignatureRecord::Distance(const CellSignatureRecord& iOther) const {
  const auto& other = static_cast<const LoopSignatureRecord&>(iOther);
  // The angles against the body count twice. Lengths of 10 and 8 add 0.4 · 0.2 = 0.08.
  return _D2_SESE.SquareL2Norm(other._D2_SESE) + _D2_SEBody.SquareL2Norm(other._D2_SEBody) +
         _D2P_SEBody.SquareL2Norm(other._D2P_SEBody) + _D2N_SEBody.SquareL2Norm(other._D2N_SEBody) +
         _A2_SESE.SquareL2Norm(other._A2_SESE) + _Tilt.SquareL2Norm(other._Tilt) +
         2 * _A2_SEBody.SquareL2Norm(other._A2_SEBody) + 0.4 * RelativeDifference(_length, other._length);
}

LoopSignatureRecord* CreateLoopSignatureRecord(const QORListPtrQOREdge& iEdges, unsigned int iNbSamples,
                                               unsigned int iNbDivisions, const Shape1D& iLoop, const Shape2D& iBody) {
  auto record = std::make_unique<LoopSignatureRecord>(iEdges, iNbSamples, iNbDivisions);
  return record->Build(iLoop, iBody) ? record.release() : nullptr;
}
