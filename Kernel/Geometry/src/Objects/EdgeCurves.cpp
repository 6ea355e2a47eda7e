#include <algorithm>
#include <utility>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Points.h"
#include "Ground/GeometryData.h"

QORVUXImplementMetaClass(QOREdgeCurve, QORCurve);
QORVUXImplementMetaClass(QORSimCurve, QOREdgeCurve);

QOREdgeCurve::QOREdgeCurve(QORGeoFactory* iFactory, unsigned int iType) : QORCurve(iFactory, iType) {}
QOREdgeCurve::~QOREdgeCurve() { DeleteMembers(); }

void QOREdgeCurve::Vanish(std::vector<QORGeometry*>& ioParts) {
  size_t count = 0;
  for (const Member* member = _members; member; member = member->next) count++;
  ioParts.reserve(ioParts.size() + count);
  for (const Member* member = _members; member; member = member->next) {
    std::erase(member->curve->_edgeCurves, this);
    Drop(member->curve);
    ioParts.push_back(member->curve);
  }
  DeleteMembers();
}

void QOREdgeCurve::DeleteMembers() {
  for (Member* member = _members.exchange(nullptr); member;) delete std::exchange(member, member->next.load());
}

const QOREdgeCurve::Member* QOREdgeCurve::Find(const QORCurve* iCurve) const {
  const Member* member = _members;
  while (member && member->curve != iCurve) member = member->next;
  return member;
}

bool QOREdgeCurve::Evaluate(double iParam, int iOrder, QORMathPoint& oPoint, QORMathVector& oFirst,
                            QORMathVector& oSecond) const {
  const Member* reference = _members;
  return reference && reference->curve->Evaluate(iParam, iOrder, oPoint, oFirst, oSecond);
}

QORCurve* QOREdgeCurve::GetReferenceCurve() {
  const Member* reference = _members;
  return reference ? reference->curve : this;
}

QORCurve* QOREdgeCurve::GetReferenceCurve(short& oOrientation) {
  oOrientation = 1;
  return GetReferenceCurve();
}

int QOREdgeCurve::GetNumberOfCurves() const {
  int number = 0;
  for (const Member* member = _members; member; member = member->next) number++;
  return number;
}

QORCurve* QOREdgeCurve::GetCurve(int iRank) const {
  const Member* member = iRank >= 1 ? _members.load() : nullptr;
  while (member && --iRank) member = member->next;
  return member ? member->curve : nullptr;
}

QORPCurve* QOREdgeCurve::GetCurveOnSurface(QORSurface* iSurface, short& oOrientation) const {
  for (const Member* member = _members; member; member = member->next)
    if (auto* curve = dynamic_cast<QORPCurve*>(member->curve); curve && curve->GetSurface() == iSurface) {
      oOrientation = member->orientation;
      return curve;
    }
  return nullptr;
}

short QOREdgeCurve::GetOrientation(const QORCurve* iCurve) const {
  const Member* member = Find(iCurve);
  return member ? member->orientation : 0;
}

QORPoint* QOREdgeCurve::GetPointOn(QORPoint* iPoint) const {
  if (auto* macro = dynamic_cast<QORMacroPoint*>(iPoint)) {
    for (int i = 1; i <= macro->GetNumberOfPoints(); i++)
      if (QORPoint* point = GetPointOn(macro->GetPoint(i))) return point;
    return nullptr;
  }
  auto* point = dynamic_cast<QORPointOnCurve*>(iPoint);
  return point && (point->GetCurve() == this || Contains(point->GetCurve())) ? point : nullptr;
}

QORCurve* QOREdgeCurveIterator::Next() {
  QORCurve* curve = _curve ? _curve->GetCurve(++_rank) : nullptr;
  // A leaf is a curve that is no edge curve itself.
  return curve && _leaves ? curve->GetReferenceCurve() : curve;
}

// Parameters.

double QOREdgeCurve::FromEdge(const QORCurve* iCurve, double iParam) const {
  const Member* member = Find(iCurve);
  if (!member) return iParam;
  if (member->table) return member->table->ToMember(iParam);
  return member->orientation < 0 ? _data->low + _data->high - iParam : iParam;
}

double QOREdgeCurve::ToEdge(const QORCurve* iCurve, double iParam) const {
  const Member* member = Find(iCurve);
  if (!member) return iParam;
  if (member->table) return member->table->ToEdge(iParam);
  return member->orientation < 0 ? _data->low + _data->high - iParam : iParam;
}

QORParamTable::QORParamTable(std::vector<double> iEdge, std::vector<double> iMember)
    : edge(std::move(iEdge)), member(std::move(iMember)), slopes(edge.size()) {
  // Slopes by the harmonic mean of the neighbouring chords: the map stays monotone.
  const size_t n = edge.size();
  auto chord = [&](size_t i) { return (member[i + 1] - member[i]) / (edge[i + 1] - edge[i]); };
  slopes.front() = chord(0);
  slopes.back() = chord(n - 2);
  for (size_t i = 1; i + 1 < n; i++) {
    const double before = edge[i] - edge[i - 1], behind = edge[i + 1] - edge[i];
    slopes[i] = 3 * (before + behind) / ((2 * behind + before) / chord(i - 1) + (behind + 2 * before) / chord(i));
  }
}

double QORParamTable::ToMember(double iParam) const {
  // Outside the table the map runs on straight.
  if (iParam <= edge.front()) return member.front() + slopes.front() * (iParam - edge.front());
  if (iParam >= edge.back()) return member.back() + slopes.back() * (iParam - edge.back());
  const size_t i = std::upper_bound(edge.begin(), edge.end(), iParam) - edge.begin() - 1;
  const double h = edge[i + 1] - edge[i], x = (iParam - edge[i]) / h, y = 1 - x;
  return y * y * (1 + 2 * x) * member[i] + x * x * (1 + 2 * y) * member[i + 1] +
         h * x * y * (y * slopes[i] - x * slopes[i + 1]);
}

double QORParamTable::ToEdge(double iParam) const {
  const double sense = member.back() > member.front() ? 1 : -1;
  if (sense * (iParam - member.front()) <= 0) return edge.front() + (iParam - member.front()) / slopes.front();
  if (sense * (iParam - member.back()) >= 0) return edge.back() + (iParam - member.back()) / slopes.back();
  // Halve the stretch: the way there and back must agree to the last digits.
  double low = edge.front(), high = edge.back();
  for (int i = 0; i < 80 && high - low > 1e-14 * (std::abs(low) + std::abs(high)); i++) {
    const double middle = (low + high) / 2;
    (sense * (ToMember(middle) - iParam) < 0 ? low : high) = middle;
  }
  return (low + high) / 2;
}
