// Oriented boxes whose axes depend on the shape alone, so that congruent bodies get boxes that correspond.
//
// The axes are the principal axes. Where two or three moments are equal (a square bar, a cube), and for the senses of
// the axes, moments of higher order decide. What no moment can tell is a symmetry of the shape: any choice then gives
// the same box.
#include <algorithm>
#include <complex>

#include "Base/Result.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"

namespace {

constexpr double kEqualMoments = 1e-4;  // relative difference below which two moments count as equal
constexpr double kNoMoment = 1e-6;      // relative size below which a moment of higher order counts as zero

double Power(double iBase, int iExponent) {
  double product = 1;
  for (int i = 0; i < iExponent; i++) product *= iBase;
  return product;
}

struct Cloud {
  std::vector<QORMathVector> points;  // from the centre of gravity
  std::vector<double> weights;        // sum 1
  double size = 0;                    // root of the mean square distance
};

Cloud Centred(const std::vector<QORMathPoint>& iSamples, const std::vector<double>& iWeights) {
  Cloud cloud;
  double total = 0;
  for (double weight : iWeights) total += weight;
  QORMathVector centre;
  for (size_t i = 0; i < iSamples.size(); i++) {
    cloud.weights.push_back(total > 0 ? iWeights[i] / total : 1.0 / iSamples.size());
    centre += (iSamples[i] - iSamples[0]) * cloud.weights[i];
  }
  for (size_t i = 0; i < iSamples.size(); i++) {
    cloud.points.push_back(iSamples[i] - iSamples[0] - centre);
    cloud.size += cloud.weights[i] * cloud.points[i].SquareNorm();
  }
  cloud.size = std::sqrt(cloud.size);
  return cloud;
}

template <class Function>
double Mean(const Cloud& iCloud, Function iValue) {
  double sum = 0;
  for (size_t i = 0; i < iCloud.points.size(); i++) sum += iCloud.weights[i] * iValue(iCloud.points[i]);
  return sum;
}

/// Principal axes, largest moment first.
void FindPrincipalAxes(const Cloud& iCloud, QORMathVector oAxes[3], double oMoments[3]) {
  QORMathVector columns[3];
  const QORMathVector units[3] = {QORMathI, QORMathJ, QORMathK};
  for (int c = 0; c < 3; c++)
    columns[c] = {Mean(iCloud, [&](const QORMathVector& p) { return p[c] * p[0]; }),
                  Mean(iCloud, [&](const QORMathVector& p) { return p[c] * p[1]; }),
                  Mean(iCloud, [&](const QORMathVector& p) { return p[c] * p[2]; })};
  int count, valid[3], done;
  double values[3];
  QORMathVector vectors[3];
  QORMath3x3Matrix(columns[0], columns[1], columns[2]).EigenVectors(count, values, valid, vectors, done);
  for (int i = 0; i < 3; i++) {
    oAxes[i] = done ? vectors[2 - i] : units[i];
    oMoments[i] = done ? values[2 - i] : 0;
  }
}

/// Turns b and c about a, which they stand across, to where the shape puts them.
///
/// Seen along a, a point is a complex number z. The mean of z^k·|z|^m turns with the shape k times as fast, so its
/// argument gives a direction up to a turn by 1/k; the following means choose among the k candidates.
void TurnByShape(const Cloud& iCloud, const QORMathVector& iA, QORMathVector& ioB, QORMathVector& ioC) {
  struct Harmonic {
    int k, m;
  };
  static constexpr Harmonic harmonics[] = {{1, 2}, {3, 0}, {4, 0}, {2, 2},  {5, 0}, {6, 0},
                                           {7, 0}, {8, 0}, {9, 0}, {10, 0}, {12, 0}};
  const double width =
      std::sqrt(Mean(iCloud, [&](const QORMathVector& p) { return Power(p * ioB, 2) + Power(p * ioC, 2); }));
  const double height = std::sqrt(Mean(iCloud, [&](const QORMathVector& p) { return Power(p * iA, 2); }));
  auto mean = [&](const Harmonic& h, auto&& iWeight) {
    std::complex<double> sum = 0;
    for (size_t i = 0; i < iCloud.points.size(); i++) {
      const QORMathVector& p = iCloud.points[i];
      const std::complex<double> z(p * ioB / width, p * ioC / width);
      std::complex<double> turned = iCloud.weights[i] * iWeight(p) * Power(std::norm(z), h.m / 2);
      for (int k = 0; k < h.k; k++) turned *= z;
      sum += turned;
    }
    return sum;
  };
  std::vector<double> candidates;
  auto choose = [&](const std::complex<double>& iMean, int k) {
    if (std::abs(iMean) < kNoMoment) return;
    // Even means are smallest across flat sides: a square gets the box of its sides, not of its diagonals.
    const double sense = k % 2 ? 1 : -1;
    if (candidates.empty()) {
      for (int i = 0; i < k; i++) candidates.push_back((std::arg(sense * iMean) + i * QOR2PI) / k);
      return;
    }
    auto score = [&](double iAngle) { return sense * std::real(iMean * std::polar(1.0, -k * iAngle)); };
    double best = -QORMathInfinite;
    for (double angle : candidates) best = std::max(best, score(angle));
    std::erase_if(candidates, [&](double angle) { return score(angle) < best - kNoMoment; });
  };
  for (const Harmonic& harmonic : harmonics) {
    choose(mean(harmonic, [](const QORMathVector&) { return 1.0; }), harmonic.k);
    // The ends may show what the whole hides.
    if (height > 1e-9 * iCloud.size)
      choose(mean(harmonic, [&](const QORMathVector& p) { return Power(p * iA / height, 2); }), harmonic.k);
  }
  if (candidates.empty()) return;
  const double angle = candidates.front();
  const QORMathVector b = ioB * std::cos(angle) + ioC * std::sin(angle);
  ioC = ioC * std::cos(angle) - ioB * std::sin(angle);
  ioB = b;
}

/// With three equal moments: the direction that a moment of order 3 or else 4 singles out.
QORMathVector FindMainDirection(const Cloud& iCloud) {
  // Means of x^i·y^j·z^k, so that the moment along any direction is a short sum.
  struct Term {
    double value;
    int i, j, k;
  };
  auto moments = [&](int iOrder) {
    std::vector<Term> terms;
    for (int i = 0; i <= iOrder; i++)
      for (int j = 0; i + j <= iOrder; j++) {
        const int k = iOrder - i - j;
        const double times = std::tgamma(iOrder + 1) / (std::tgamma(i + 1) * std::tgamma(j + 1) * std::tgamma(k + 1));
        const double mean = Mean(iCloud, [&](const QORMathVector& p) {
          return Power(p[0] / iCloud.size, i) * Power(p[1] / iCloud.size, j) * Power(p[2] / iCloud.size, k);
        });
        terms.push_back({times * mean, i, j, k});
      }
    return terms;
  };
  for (int order : {3, 4}) {
    const auto terms = moments(order);
    auto score = [&](const QORMathVector& d) {
      double sum = 0;
      for (const Term& t : terms) sum += t.value * Power(d[0], t.i) * Power(d[1], t.j) * Power(d[2], t.k);
      return order == 3 ? sum : -sum;  // flat sides, as above
    };
    QORMathVector best = QORMathK;
    double highest = -QORMathInfinite, lowest = QORMathInfinite;
    for (int i = 0; i < 600; i++) {  // evenly spread over the sphere
      const double z = 1 - (2 * i + 1) / 600.0, r = std::sqrt(1 - z * z), turn = i * 2.39996322972865332;
      const QORMathVector d(r * std::cos(turn), r * std::sin(turn), z);
      const double value = score(d);
      lowest = std::min(lowest, value);
      if (value > highest) highest = value, best = d;
    }
    if (highest - lowest < kNoMoment) continue;
    for (double step = 0.1; step > 1e-10; step /= 2)
      for (bool better = true; better;) {
        better = false;
        const QORMathPlane across({0, 0, 0}, QORMathDirection(best));
        for (const QORMathVector& side : {across.GetFirstDirection(), across.GetSecondDirection()})
          for (double sense : {step, -step}) {
            const QORMathDirection next = best + side * sense;
            const double value = score(next);
            if (value > highest + 1e-16) highest = value, best = next, better = true;
          }
      }
    return best;
  }
  return QORMathK;
}

/// Chooses the senses of a and b; c follows, since the axes stay right-handed.
void ChooseSenses(const Cloud& iCloud, QORMathVector ioAxes[3]) {
  // Measured against the spread along the same axis: a thin part has senses as well.
  double spreads[3];
  for (int i = 0; i < 3; i++)
    spreads[i] = std::sqrt(Mean(iCloud, [&](const QORMathVector& p) { return Power(p * ioAxes[i], 2); }));
  static constexpr int odd[][3] = {{3, 0, 0}, {0, 3, 0}, {0, 0, 3}, {1, 2, 0}, {1, 0, 2},
                                   {2, 1, 0}, {0, 1, 2}, {2, 0, 1}, {0, 2, 1}, {1, 1, 1}};
  struct Choice {
    double a, b;
  };
  std::vector<Choice> choices = {{1, 1}, {1, -1}, {-1, 1}, {-1, -1}};
  for (const auto& powers : odd) {
    bool flat = false;
    for (int i = 0; i < 3; i++) flat |= powers[i] && spreads[i] < 1e-9 * iCloud.size;
    if (flat) continue;
    const double mean = Mean(iCloud, [&](const QORMathVector& p) {
      double product = 1;
      for (int i = 0; i < 3; i++) product *= Power(p * ioAxes[i] / spreads[i], powers[i]);
      return product;
    });
    if (std::abs(mean) < kNoMoment) continue;
    auto sign = [&](const Choice& c) {
      return Power(c.a, powers[0]) * Power(c.b, powers[1]) * Power(c.a * c.b, powers[2]) * mean;
    };
    const bool possible = std::any_of(choices.begin(), choices.end(), [&](const Choice& c) { return sign(c) > 0; });
    if (possible) std::erase_if(choices, [&](const Choice& c) { return sign(c) < 0; });
  }
  ioAxes[0] *= choices.front().a;
  ioAxes[1] *= choices.front().b;
  ioAxes[2] *= choices.front().a * choices.front().b;
}

void FindAxes(const Cloud& iCloud, QORMathVector oAxes[3]) {
  double moments[3];
  FindPrincipalAxes(iCloud, oAxes, moments);
  if (!(moments[0] > 0)) return;
  const double nothing = 1e-15 * moments[0];
  const bool first = moments[0] - moments[1] < kEqualMoments * moments[0];
  const bool last = moments[1] > nothing && moments[1] - moments[2] < kEqualMoments * moments[1];
  if (first && last) {
    oAxes[0] = FindMainDirection(iCloud);
    const QORMathPlane across({0, 0, 0}, QORMathDirection(oAxes[0]));
    oAxes[1] = across.GetFirstDirection();
  }
  oAxes[2] = oAxes[0] ^ oAxes[1];
  if (last)
    TurnByShape(iCloud, oAxes[0], oAxes[1], oAxes[2]);
  else if (first)
    TurnByShape(iCloud, oAxes[2], oAxes[0], oAxes[1]);
  ChooseSenses(iCloud, oAxes);
}

}  // namespace

long QORMathOBBBase::DefineElements(const QORListValQORMathPoint& iPoints) {
  const std::vector<QORMathPoint> points(iPoints.begin(), iPoints.end());
  return DefineElements(points, std::vector<double>(points.size(), 1.0), points);
}

long QORMathOBBBase::DefineElements(const std::vector<QORMathPoint>& iSamples, const std::vector<double>& iWeights,
                                    const std::vector<QORMathPoint>& iHull) {
  if (iSamples.empty() || iHull.empty()) return E_INVALIDARG;
  FindAxes(Centred(iSamples, iWeights), _axes);
  double low[3], high[3];
  for (int i = 0; i < 3; i++) {
    low[i] = QORMathInfinite, high[i] = -QORMathInfinite;
    for (const QORMathPoint& point : iHull) {
      const double along = (point - iHull[0]) * _axes[i];
      low[i] = std::min(low[i], along);
      high[i] = std::max(high[i], along);
    }
  }
  SetExtents(iHull[0] + UVWtoXYZv({low[0], low[1], low[2]}), {high[0] - low[0], high[1] - low[1], high[2] - low[2]});
  return S_OK;
}

void QORMathOBBBase::SetExtents(const QORMathPoint& iCorner, const QORMathVector& iExtents) {
  _corner = iCorner;
  _extents = iExtents;
}

QORMathVector QORMathOBBBase::UVWtoXYZv(const QORMathVector& iAlongAxes) const {
  return _axes[0] * iAlongAxes[0] + _axes[1] * iAlongAxes[1] + _axes[2] * iAlongAxes[2];
}

long QORMathOBBBase::GetCorners(QORMathPoint oCorners[8]) const {
  for (int i = 0; i < 8; i++)
    oCorners[i] = _corner + UVWtoXYZv({i & 1 ? _extents[0] : 0, i & 2 ? _extents[1] : 0, i & 4 ? _extents[2] : 0});
  return 0;
}

QORMathBox QORMathOBBBase::GetBox() const {
  QORMathPoint corners[8];
  GetCorners(corners);
  QORMathBox box;
  for (const QORMathPoint& corner : corners) box.AddPoint(corner);
  return box;
}

void QORMathOBBBase::Inflate(double iDistance) {
  const QORMathVector margin(iDistance, iDistance, iDistance);
  SetExtents(_corner - UVWtoXYZv(margin), _extents + margin * 2);
}

bool QORMathOBBBase::IsContaining(const QORMathPoint& iPoint, double iTolerance) const {
  for (int i = 0; i < 3; i++) {
    const double along = (iPoint - _corner) * _axes[i];
    if (!(along >= -iTolerance && along <= _extents[i] + iTolerance)) return false;
  }
  return true;
}

double QORMathOBBBase::SquareDistanceTo(const QORMathPoint& iPoint) const {
  double square = 0;
  for (int i = 0; i < 3; i++) {
    const double along = (iPoint - _corner) * _axes[i];
    const double gap = std::max({0.0, -along, along - _extents[i]});
    square += gap * gap;
  }
  return square;
}

// Clouds.

void QORMathOBBCloud::Inflate(double iDistance) {
  for (QORMathOBB& box : _boxes) box.Inflate(iDistance);
}

bool QORMathOBBCloud::IsContaining(const QORMathPoint& iPoint, double iTolerance) const {
  return std::any_of(_boxes.begin(), _boxes.end(),
                     [&](const QORMathOBB& box) { return box.IsContaining(iPoint, iTolerance); });
}

double QORMathOBBCloud::SquareDistanceTo(const QORMathPoint& iPoint) const {
  double least = QORMathInfinite;
  for (const QORMathOBB& box : _boxes) least = std::min(least, box.SquareDistanceTo(iPoint));
  return least;
}

/// Largest gap along any direction that could separate two boxes: their axes and the products of these.
static double GetGap(const QORMathOBB& iFirst, const QORMathOBB& iSecond) {
  std::vector<QORMathVector> directions;
  for (int i = 1; i <= 3; i++) {
    directions.push_back(iFirst.GetAxis(i));
    directions.push_back(iSecond.GetAxis(i));
    for (int j = 1; j <= 3; j++) {
      const QORMathVector across = iFirst.GetAxis(i) ^ iSecond.GetAxis(j);
      if (across.SquareNorm() > 1e-12) directions.push_back(QORMathDirection(across));
    }
  }
  const QORMathVector diagonals[2] = {iFirst.UVWtoXYZv(iFirst.GetExtents()), iSecond.UVWtoXYZv(iSecond.GetExtents())};
  const QORMathVector between = (iSecond.GetPoint() + diagonals[1] / 2) - (iFirst.GetPoint() + diagonals[0] / 2);
  double gap = 0;
  for (const QORMathVector& direction : directions) {
    double reach = 0;
    for (int i = 1; i <= 3; i++)
      reach += std::abs(direction * iFirst.GetAxis(i)) * iFirst.GetExtents()[i - 1] / 2 +
               std::abs(direction * iSecond.GetAxis(i)) * iSecond.GetExtents()[i - 1] / 2;
    gap = std::max(gap, std::abs(between * direction) - reach);
  }
  return gap;
}

double QORMathOBBCloud::SquareDistanceTo(const QORMathOBBCloud& iCloud) const {
  double least = QORMathInfinite;
  for (const QORMathOBB& own : _boxes)
    for (const QORMathOBB& other : iCloud._boxes) least = std::min(least, std::pow(GetGap(own, other), 2));
  return least;
}

QORMathBox QORMathOBBCloud::GetBox() const {
  QORMathBox all;
  for (const QORMathOBB& box : _boxes) all.AddBox(box.GetBox());
  return all;
}
