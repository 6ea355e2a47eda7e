// Between the surface of a face and a grid of its control points.
#include <cmath>
#include <optional>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/PointSets.h"
#include "Operators/Primitives.h"
#include "QORTopGridToNupbsSurOperator.h"
#include "QORTopNupbsSurToGridOperator.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORTopGridToNupbsSurOperator, QORTopOperator);
QORVUXImplementMetaClass(QORTopNupbsSurToGridOperator, QORTopOperator);

namespace {

// Answers that both operators share. The codes 2 and 3 are left to each of them, and a surface of
// another kind is 3 in one and 2 in the other.
constexpr int kNotOneFace = 1, kNoSurface = 10;

// The grid takes its size from the knot vectors, so it need not fit beforehand. Its indices start
// at 0, those of the surface at 1.
void GetControlPoints(const QORNupbsSurface& iSurface, QORMathGridOfPoints& oGrid) {
  const QORKnotVector *u, *v;
  iSurface.GetKnotVectors(u, v);
  oGrid.Resize(u->GetNumberOfControlPoints(), v->GetNumberOfControlPoints());
  for (int i = 0; i < u->GetNumberOfControlPoints(); i++)
    for (int j = 0; j < v->GetNumberOfControlPoints(); j++) {
      QORMathPoint point;
      iSurface.GetControlPoint(i + 1, j + 1, point);
      oGrid.SetPoint(i, j, point);
    }
}

// A grid in a record, as points of a model that may be replayed in another size.

struct GridRecord {
  int number = 0;  // along u
  std::vector<QORMathPoint> points;

  GridRecord() = default;
  explicit GridRecord(const QORMathGridOfPoints& iGrid) {
    int across = 0;
    iGrid.GetSize(number, across);
    // The index along v runs fastest. In a grid of 3 by 4, point (1, 2) becomes points[1 * 4 + 2],
    // which is points[6]; ToGrid relies on this order.
    for (int i = 0; i < number; i++)
      for (int j = 0; j < across; j++) iGrid.GetPoint(i, j, points.emplace_back());
  }
  // The same description serves writing and reading. The coordinates go through a local array, so
  // that values which were read can be put back into the point.
  void Describe(QORRecordFields& ioFields) {
    ioFields("NumberU", number);
    ioFields.Each("Points", points, [](QORRecordFields& ioRecord, QORMathPoint& ioPoint) {
      double coordinates[] = {ioPoint.GetX(), ioPoint.GetY(), ioPoint.GetZ()};
      for (double& coordinate : coordinates) ioRecord.Length("Coordinate", coordinate);
      ioPoint.SetCoord(coordinates[0], coordinates[1], coordinates[2]);
    });
  }
  QORMathGridOfPoints ToGrid() const {
    // Only the number along u is recorded, the other follows: 12 points with 3 along u give 4
    // across. With a number of 0, or fewer points than that number, the grid becomes empty and the
    // loop, which divides by the count across, does not run.
    const int across = number > 0 ? int(points.size()) / number : 0;
    QORMathGridOfPoints grid(across ? number : 0, across);
    for (int i = 0; i < number * across; i++) grid.SetPoint(i / across, i % across, points[i]);
    return grid;
  }
};

/// Without a result body, what a replay compares are the control points.
struct GridOutput {
  double unit = 1;  // size of this run to that of the record

  // The 1 is described as a length, so it is scaled like every other one: a replay in double size
  // reads it as 2.
  void Describe(QORRecordFields& ioFields) { ioFields.Length("Unit", unit); }
  // A run without a surface writes the grid as constructed, and IsSame builds its own in the same
  // way, so two runs without result can agree.
  static void Write(QORVUXStream& ioStream, const QORNupbsSurface* iSurface) {
    QORMathGridOfPoints grid;
    if (iSurface) GetControlPoints(*iSurface, grid);
    QORRecordFields fields(ioStream);
    GridRecord(grid).Describe(fields);
  }
  bool IsSame(QORVUXStream& ioStream, const QORNupbsSurface* iSurface, double iTolerance) const {
    QORMathGridOfPoints grid;
    if (iSurface) GetControlPoints(*iSurface, grid);
    const GridRecord mine(grid);
    GridRecord recorded;
    QORRecordFields fields(ioStream);
    // The scale has to be set before the points are read, so that they arrive in the size of this
    // run.
    fields.SetScale(unit);
    recorded.Describe(fields);
    // The number along u is compared too, since grids of 3 by 4 and 4 by 3 both have 12 points.
    if (recorded.number != mine.number || recorded.points.size() != mine.points.size()) return false;
    for (size_t i = 0; i < mine.points.size(); i++)
      if (mine.points[i].DistanceTo(recorded.points[i]) > unit * iTolerance) return false;
    return true;
  }
};

/// What both operators share: they look at the surface of a body that is one face, and make no body.
template <class Interface>
class OneFaceOperator : public Interface {
 public:
  OneFaceOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORFace* iFace)
      : Interface(iFactory, iData), _body(iBody), _face(iFace) {}
  using QORTopOperator::GetResult;
  QORBody* GetResult() override { return nullptr; }
  // The body goes in before the face. A replay takes them back by position, the body as the first
  // and the face as the second of the other inputs.
  void RequireDefinitionOfInputAndOutputObjects() override {
    this->AddInputBody(_body, QORTopOtherInput);
    this->AddInputObject(_face, QORTopOtherInput);
    QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
  }
  // This answers S_OK even before a successful run; the surface is then null, and that is what a
  // caller has to test.
  long GetNupbsSurface(QORSurface*& oSurface) override { return oSurface = _surface, S_OK; }

  unsigned char ValidateTopOutput(QORTopCheckJournal*, QORVUXOutput&) override { return 1; }
  void WriteOutput(QORVUXStream& ioStream) override { GridOutput::Write(ioStream, _surface); }
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput&, int) override {
    // The unit has been read by Describe when a replay gets here; otherwise it is still 1.
    return _output.IsSame(ioStream, _surface, this->GetFactory()->GetResolution());
  }

 protected:
  // The null tests come first because the constructor accepts null for both. The body must have
  // one domain with one cell, and that cell must be the given face, not merely one like it.
  bool IsOneFace() const {
    return _body && _face && _body->GetNbDomains() == 1 && _body->GetDomain(1)->GetNbCells() == 1 &&
           _body->GetDomain(1)->GetCell(1) == _face;
  }
  /// 0, or what to answer when the face lies on no spline surface without weights.
  int FindSpline(int iOtherSurface, QORNupbsSurface*& oSpline) const {
    QORSurface* const surface = _face->GetSurface();
    if (!surface) return kNoSurface;
    oSpline = dynamic_cast<QORNupbsSurface*>(surface);
    // A spline with weights is still left in oSpline, so callers may use it only when the answer
    // is 0.
    return oSpline && !oSpline->IsRational() ? 0 : iOtherSurface;
  }

  QORBody* const _body;
  QORFace* const _face;
  QORNupbsSurface* _surface = nullptr;  // of a successful run
  GridOutput _output;
};

class QORTopGridToNupbsSurOperatorImpl : public OneFaceOperator<QORTopGridToNupbsSurOperator> {
  QORDeclareRecord();

 public:
  using OneFaceOperator::OneFaceOperator;
  // Grid and knots are copied, so the caller's may go before the run. A null knot vector leaves
  // its member empty, which FitKnots refuses later.
  void Set(const QORMathGridOfPoints& iGrid, const QORKnotVector* iU, const QORKnotVector* iV) {
    _grid = iGrid;
    if (iU) _u.emplace(*iU, 1.0, 0.0, QORGetDefaultTolerance());
    if (iV) _v.emplace(*iV, 1.0, 0.0, QORGetDefaultTolerance());
  }
  int RunOperator() override;

 private:
  bool FitKnots() const;
  static void DescribeKnots(QORRecordFields& ioFields, std::optional<QORKnotVector>& ioKnots);
  QORMathGridOfPoints _grid;
  std::optional<QORKnotVector> _u, _v;
};

bool QORTopGridToNupbsSurOperatorImpl::FitKnots() const {
  int u, v;
  _grid.GetSize(u, v);
  for (const QORMathPoint& point : GridRecord(_grid).points)
    if (!std::isfinite(point.GetX() + point.GetY() + point.GetZ())) return false;  // the face would be lost for good
  // Each knot vector must have as many control points as the grid has in its direction. Degree 3
  // with knots 0 and 1, four times each, gives 8 - 3 - 1 = 4, so the grid needs 4 points that way.
  return _u && _v && u >= 2 && v >= 2 && _u->GetNumberOfControlPoints() == u && _v->GetNumberOfControlPoints() == v;
}

int QORTopGridToNupbsSurOperatorImpl::RunOperator() {
  constexpr int badKnots = 2, otherSurface = 3;
  if (!IsOneFace()) return kNotOneFace;
  if (!FitKnots()) return badKnots;
  QORNupbsSurface* spline;
  if (const int status = FindSpline(otherSurface, spline)) return status;
  // This changes the surface of the input face itself, so all tests that can refuse come before
  // it. The result is set only afterwards, and stays null if this throws.
  spline->Redefine(*_u, *_v, 0, _grid);
  _surface = spline;
  return 0;
}

void QORTopGridToNupbsSurOperatorImpl::DescribeKnots(QORRecordFields& ioFields, std::optional<QORKnotVector>& ioKnots) {
  struct Knot {
    double value = 0;
    int times = 0;
  };
  int degree = ioKnots ? ioKnots->GetDegree() : 0;
  std::vector<Knot> knots;
  // Knots count from 1, and an empty optional is described as degree 0 without knots.
  for (int i = 1; ioKnots && i <= ioKnots->GetNumberOfKnots(); i++)
    knots.push_back({ioKnots->GetKnot(i), ioKnots->GetMultiplicity(i)});
  ioFields("Degree", degree);
  ioFields.Each("Knots", knots, [](QORRecordFields& ioRecord, Knot& ioKnot) {
    ioRecord.Length("Knot", ioKnot.value);  // parameters are lengths
    ioRecord("Multiplicity", ioKnot.times);
  });
  // Writing ends here. So does reading a record without knots, which leaves ioKnots as it was.
  if (!ioFields.IsReading() || knots.empty()) return;
  std::vector<double> values;
  std::vector<int> times;
  for (const Knot& knot : knots) values.push_back(knot.value), times.push_back(knot.times);
  ioKnots.emplace(degree, int(knots.size()), values.data(), times.data());
}

class QORTopNupbsSurToGridOperatorImpl : public OneFaceOperator<QORTopNupbsSurToGridOperator> {
  QORDeclareRecord();

 public:
  using OneFaceOperator::OneFaceOperator;
  int RunOperator() override;
  long GetGridOfPoints(QORMathGridOfPoints& ioGrid) override {
    // Without a successful run the grid stays untouched, though the answer is still S_OK.
    if (_surface) GetControlPoints(*_surface, ioGrid);
    return S_OK;
  }
  long GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) override;

 private:
  int Convert();
};

int QORTopNupbsSurToGridOperatorImpl::RunOperator() {
  constexpr int otherSurface = 2;
  if (!IsOneFace()) return kNotOneFace;
  QORNupbsSurface* spline;
  // The spline only decides whether to go on. What is kept later is the surface that the
  // conversion makes.
  if (const int code = FindSpline(otherSurface, spline)) return code;
  // This is the answer when Convert throws, since the assignment is then never reached.
  int status = kNoSurface;
  QORTry([&] { status = Convert(); });  // the status tells that it failed
  return status;
}

/// Of the body with the converted face only the surface stays.
int QORTopNupbsSurToGridOperatorImpl::Convert() {
  QORGeoFactory* const factory = GetFactory();
  QORTopData data;
  GetTopData(data);
  // The conversion is an inner step, so it gets a copy of the data without the caller's journal.
  data.SetJournal(nullptr);
  const std::unique_ptr<QORTopSurToNurbsSurOperator> conversion(
      QORCreateTopSurToNurbsSurOperator(factory, data, _body, _face));
  // Each step runs only if those before it returned 0, so the first failure is the one answered.
  long status = conversion->SetTolerance(factory->GetResolution());
  if (!status) status = conversion->SetContinuity(2);
  if (!status) status = conversion->SetNonRational();
  if (!status) status = conversion->Run();
  if (status) return int(status);
  QORBody* const result = conversion->GetResult();
  QORListPtrQORCell faces;
  if (result) result->GetCells(2, faces);
  QORSurface* const surface = faces.Size() ? faces[1]->CastToFace()->GetSurface() : nullptr;
  // The lock has to be there before the body is removed, or its surface could go with it. It is
  // released once the body is gone.
  if (surface) surface->Lock();
  factory->Remove(result, 1);
  if (surface) surface->Unlock();
  _surface = dynamic_cast<QORNupbsSurface*>(surface);
  // A result that is missing or no spline surface is answered with the same 1 as a body that is
  // not one face.
  return _surface ? 0 : kNotOneFace;
}

long QORTopNupbsSurToGridOperatorImpl::GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) {
  // Both are cleared first, so a caller that ignores the answer 1 finds null rather than what was
  // there before.
  oU = oV = nullptr;
  if (!_surface) return 1;
  return _surface->GetKnotVectors(oU, oV), 0;
}

QORFace* RecordedFace(const QORRecordedInputs& iInputs) {
  // A missing second input, or one that is no face, gives null. The operator is still made, and
  // its run answers 1.
  return iInputs.others.Size() < 2 ? nullptr : dynamic_cast<QORFace*>(iInputs.others[2]);
}

}  // namespace

void QORTopGridToNupbsSurOperatorImpl::Describe(QORRecordFields& ioFields) {
  GridRecord grid(_grid);
  grid.Describe(ioFields);
  // When writing, the local copy is enough; only reading replaces the grid. The order of grid, u,
  // v and output is that of the record, so reading and writing cannot differ.
  if (ioFields.IsReading()) _grid = grid.ToGrid();
  DescribeKnots(ioFields, _u);
  DescribeKnots(ioFields, _v);
  _output.Describe(ioFields);
}

QORImplementRecord(QORTopGridToNupbsSurOperatorImpl, TopGridToNupbsSurOperator) {
  // Set is not called here, because Describe fills in grid and knots from the record.
  return new QORTopGridToNupbsSurOperatorImpl(iFactory, iData, iInputs.Other(1), RecordedFace(iInputs));
}

// Body and face come with the recorded inputs, so nothing but the unit is left to describe.
void QORTopNupbsSurToGridOperatorImpl::Describe(QORRecordFields& ioFields) { _output.Describe(ioFields); }

QORImplementRecord(QORTopNupbsSurToGridOperatorImpl, TopNupbsSurToGridOperator) {
  return new QORTopNupbsSurToGridOperatorImpl(iFactory, iData, iInputs.Other(1), RecordedFace(iInputs));
}

QORTopGridToNupbsSurOperator* QORCreateTopGridToNupbsSurOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iBody, QORCell* iFace,
                                                                 const QORMathGridOfPoints& iGrid,
                                                                 const QORKnotVector* iU, const QORKnotVector* iV) {
  // Only a missing factory is refused here. A bad body, face, grid or knot vector shows in the
  // status of the run. The caller takes over the new operator.
  if (!iFactory) return nullptr;
  auto* const made =
      new QORTopGridToNupbsSurOperatorImpl(iFactory, iData, iBody, iFace ? iFace->CastToFace() : nullptr);
  made->Set(iGrid, iU, iV);
  return made;
}

QORTopNupbsSurToGridOperator* QORCreateTopNupbsSurToGridOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iBody, QORCell* iFace) {
  return iFactory ? new QORTopNupbsSurToGridOperatorImpl(iFactory, iData, iBody, iFace ? iFace->CastToFace() : nullptr)
                  : nullptr;
}
