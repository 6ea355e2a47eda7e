// All laws are tables of places that answer to each other, in order along both wires; between two of them lengths are
// in proportion.
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "Geometry/Curves.h"
#include "Operators/Primitives.h"
#include "PlaceLaw.h"
#include "QORUnFoldedAeroAttributes.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORUnFoldedAeroReportLaw, QORVUXVirtual);
QORVUXImplementMetaClass(QORUnFoldedAeroGlobalReportLaw, QORUnFoldedAeroReportLaw);
QORVUXImplementMetaClass(QORUnFoldedAeroIsotopologicalReportLaw, QORUnFoldedAeroReportLaw);
QORVUXImplementMetaClass(QORUnFoldedAeroMapping3DReportLaw, QORUnFoldedAeroReportLaw);
QORVUXImplementMetaClass(QORUnFoldedAeroCCVMapping3DReportLaw, QORUnFoldedAeroReportLaw);

QORUnFoldedVertex::~QORUnFoldedVertex() {
  if (_Object && _Factory) _Factory->Remove(_Object, 1);
}

namespace {

struct Pair {
  double places[2];
};
using Table = std::vector<Pair>;

/// Up or down along both wires, else no table is one.
bool IsInOrder(const Table& iTable) {
  if (iTable.size() < 2) return false;
  for (int side = 0; side < 2; side++) {
    const double sense = iTable.back().places[side] - iTable.front().places[side];
    for (size_t i = 1; i < iTable.size(); i++)
      if ((iTable[i].places[side] - iTable[i - 1].places[side]) * sense <= 0) return false;
  }
  return true;
}

template <class Law, int Type>
class TableLaw : public Law, public PlaceLaw {
 public:
  TableLaw(QORGeoFactory* iFactory, QORBody* iFirst, QORBody* iSecond, Table iTable)
      : _factory(iFactory),
        _tracks{QORUnFoldedAeroCompositeWire(iFirst), QORUnFoldedAeroCompositeWire(iSecond)},
        _table(std::move(iTable)) {}

  int GetReportLawType() override { return Type; }
  long FindEquivalentPointFromWire1ToWire2(QORUnFoldedVertex* iPlace, QORUnFoldedVertex*& oImage) override {
    return CarryPoint(iPlace, false, oImage);
  }
  long FindEquivalentPointFromWire2ToWire1(QORUnFoldedVertex* iPlace, QORUnFoldedVertex*& oImage) override {
    return CarryPoint(iPlace, true, oImage);
  }

  bool Carry(double iPlace, bool iBack, double& oPlace) const override {
    const int from = iBack, to = !iBack;
    const double sense = _table.back().places[from] > _table.front().places[from] ? 1 : -1;
    const double resolution = _factory->GetResolution();
    if ((iPlace - _table.front().places[from]) * sense < -resolution ||
        (iPlace - _table.back().places[from]) * sense > resolution)
      return false;
    size_t next = 1;
    while (next + 1 < _table.size() && (iPlace - _table[next].places[from]) * sense > 0) next++;
    const Pair &low = _table[next - 1], &high = _table[next];
    oPlace = low.places[to] +
             (high.places[to] - low.places[to]) * (iPlace - low.places[from]) / (high.places[from] - low.places[from]);
    return true;
  }

 private:
  QORGeoFactory* _factory;
  QORUnFoldedAeroCompositeWire _tracks[2];
  Table _table;

  std::optional<double> GetPlace(const QORUnFoldedVertex& iVertex, const QORUnFoldedAeroCompositeWire& iTrack) const {
    if (iVertex._CellNumber != -1) {
      const int edge = int(std::floor(iVertex._CellNumber + 0.5)) - 1;
      if (edge < 0 || edge >= iTrack.GetNbEdges()) return {};
      return iTrack.GetPlace(edge, iVertex._Param);
    }
    QORListPtrQORCell vertices;
    if (iVertex._Object) iVertex._Object->GetCells(0, vertices);
    QORMathPoint point;
    if (vertices.Size() != 1 || vertices[1]->CastToVertex()->GetMathPoint(point) < 0) return {};
    const double place = iTrack.Project(point);
    if (iTrack.GetPoint(place).DistanceTo(point) > 10 * _factory->GetResolution()) return {};
    return place;
  }

  long CarryPoint(const QORUnFoldedVertex* iPlace, bool iBack, QORUnFoldedVertex*& oImage) const {
    oImage = nullptr;
    if (!iPlace) return E_FAIL;
    const std::optional<double> place = GetPlace(*iPlace, _tracks[iBack]);
    double image;
    if (!place || !Carry(*place, iBack, image)) return E_FAIL;
    const QORUnFoldedAeroCompositeWire& track = _tracks[!iBack];
    const int edge = track.GetEdgeAt(image);
    oImage = new QORUnFoldedVertex(_factory);
    oImage->_Object = QORCreateVertex(_factory, {}, track.GetPoint(image));
    oImage->_Wire = track.GetWire();
    oImage->_CellNumber = edge + 1;
    oImage->_Param = track.GetParam(image, edge);
    return S_OK;
  }
};

void Check(QORGeoFactory* iFactory, QORBody* iWire1, QORBody* iWire2) {
  QORVUXCheck(iFactory), QORVUXCheck(iWire1), QORVUXCheck(iWire2);
}

using QORUnFoldedAeroGlobalReportLawImpl = TableLaw<QORUnFoldedAeroGlobalReportLaw, 1>;
using QORUnFoldedAeroIsotopologicalReportLawImpl = TableLaw<QORUnFoldedAeroIsotopologicalReportLaw, 2>;
using QORUnFoldedAeroMapping3DReportLawImpl = TableLaw<QORUnFoldedAeroMapping3DReportLaw, 3>;
using QORUnFoldedAeroCCVMapping3DReportLawImpl = TableLaw<QORUnFoldedAeroCCVMapping3DReportLaw, 4>;

template <class LawImpl>
LawImpl* Create(QORGeoFactory* iFactory, QORBody* iWire1, QORBody* iWire2, Table iTable) {
  return IsInOrder(iTable) ? new LawImpl(iFactory, iWire1, iWire2, std::move(iTable)) : nullptr;
}

/// The points that an edge carries, as places on its wire; empty when one of them lies beside the edge.
std::vector<double> ReadMarks(const QORUnFoldedAeroCompositeWire& iTrack, int iEdge, double iResolution) {
  QORMathSetOfPointsND points(3);
  QORUnFoldedAeroArrayUtilities::GetArrayAttribute(iTrack.GetWire()->GetEdge(iEdge + 1), points);
  std::vector<double> places;
  for (int i = 0; i < points.GetNumberOfPoints(); i++) {
    QORMathPoint point;
    points.GetPoint(i, point);
    QORCrvParam param;
    QOREdgeCurve* const curve = iTrack.GetCurve(iEdge);
    curve->GetParamOf(point, param);
    QORMathPoint foot;
    curve->EvalPoint(param, foot);
    if (foot.DistanceTo(point) > 10 * iResolution) return {};
    places.push_back(iTrack.GetPlace(iEdge, param.GetParam()));
  }
  return places;
}

}  // namespace

QORUnFoldedAeroGlobalReportLaw* QORCreateUnFoldedAeroGlobalReportLaw(QORGeoFactory* iFactory, QORSoftwareConfiguration*,
                                                                     QORBody* iWire1, QORBody* iWire2) {
  Check(iFactory, iWire1, iWire2);
  const QORUnFoldedAeroCompositeWire first(iWire1), second(iWire2);
  return Create<QORUnFoldedAeroGlobalReportLawImpl>(iFactory, iWire1, iWire2,
                                                    {{{0, 0}}, {{first.GetLength(), second.GetLength()}}});
}

QORUnFoldedAeroIsotopologicalReportLaw* QORCreateUnFoldedAeroIsotopologicalReportLaw(QORGeoFactory* iFactory,
                                                                                     QORSoftwareConfiguration*,
                                                                                     QORBody* iWire1, QORBody* iWire2) {
  Check(iFactory, iWire1, iWire2);
  const QORUnFoldedAeroCompositeWire first(iWire1), second(iWire2);
  if (first.GetNbEdges() != second.GetNbEdges()) return nullptr;
  Table table;
  for (int i = 0; i <= first.GetNbEdges(); i++) table.push_back({{first.GetJoint(i), second.GetJoint(i)}});
  return Create<QORUnFoldedAeroIsotopologicalReportLawImpl>(iFactory, iWire1, iWire2, std::move(table));
}

QORUnFoldedAeroMapping3DReportLaw* QORCreateUnFoldedAeroMapping3DReportLaw(QORGeoFactory* iFactory,
                                                                           QORSoftwareConfiguration*, QORBody* iWire1,
                                                                           QORBody* iWire2) {
  Check(iFactory, iWire1, iWire2);
  const QORUnFoldedAeroCompositeWire first(iWire1), second(iWire2);
  if (first.GetNbEdges() != second.GetNbEdges()) return nullptr;
  Table table;
  for (int edge = 0; edge < first.GetNbEdges(); edge++) {
    const std::vector<double> marks = ReadMarks(first, edge, iFactory->GetResolution()),
                              others = ReadMarks(second, edge, iFactory->GetResolution());
    if (marks.empty() || marks.size() != others.size()) return nullptr;
    std::vector<Pair> pairs;
    for (size_t i = 0; i < marks.size(); i++) pairs.push_back({{marks[i], others[i]}});
    std::ranges::sort(pairs, {}, [](const Pair& iPair) { return iPair.places[0]; });  // edges may run backwards
    for (const Pair& pair : pairs)
      if (table.empty() || pair.places[0] - table.back().places[0] > 1e-6) table.push_back(pair);  // a shared joint
  }
  return Create<QORUnFoldedAeroMapping3DReportLawImpl>(iFactory, iWire1, iWire2, std::move(table));
}

QORUnFoldedAeroCCVMapping3DReportLaw* QORCreateUnFoldedAeroCCVMapping3DReportLaw(QORGeoFactory* iFactory,
                                                                                 QORSoftwareConfiguration*,
                                                                                 QORBody* iWire1, QORBody* iWire2) {
  Check(iFactory, iWire1, iWire2);
  const QORUnFoldedAeroCompositeWire tracks[2] = {QORUnFoldedAeroCompositeWire(iWire1),
                                                  QORUnFoldedAeroCompositeWire(iWire2)};
  QORMathSetOfPointsND marks[2];
  for (int side = 0; side < 2; side++)
    QORUnFoldedAeroArrayUtilities::GetArrayAttribute(tracks[side].GetWire(), marks[side]);
  if (marks[0].GetNumberOfPoints() != marks[1].GetNumberOfPoints()) return nullptr;
  Table table(size_t(marks[0].GetNumberOfPoints()));
  for (size_t i = 0; i < table.size(); i++)
    for (int side = 0; side < 2; side++) {
      QORMathPoint mark;
      marks[side].GetPoint(int(i), mark);
      const int edge = int(std::floor(mark[1] + 0.5)) - 1;
      if (edge < 0 || edge >= tracks[side].GetNbEdges()) return nullptr;
      table[i].places[side] = tracks[side].GetPlace(edge, mark[0]);
    }
  return Create<QORUnFoldedAeroCCVMapping3DReportLawImpl>(iFactory, iWire1, iWire2, std::move(table));
}
