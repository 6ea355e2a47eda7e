/*
 * Stores rows of points, each with a vector, in flat lists, and gives them back as points, as
 * wires or as source code. Rows, points and list positions count from 1. AddPoint fills the four
 * lists in step, and GetPoint relies on that to find a point from the start of its row. CreateBody
 * builds each row through CreateScanBody, which reads it through GetPoint.
 */
#include "QORAutoBaseScan.h"

#include <cmath>
#include <cstdio>
#include <memory>

#include "Base/Error.h"
#include "Base/TopData.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Primitives.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseScan, QORVUXVirtual);

QORAutoBaseScan::QORAutoBaseScan(ScanType iType) : _type(iType) {}
QORAutoBaseScan::QORAutoBaseScan(ScanType iType, int iNbPoints, const QORListOfInt& iNumberOfPointsByScan,
                                 const QORListOfInt& iScanStart, const QORListOfDouble& iCoords,
                                 const QORListOfDouble& iNormals)
    : _type(iType),
      _nbPoints(iNbPoints),
      _pointsByScan(iNumberOfPointsByScan),
      _start(iScanStart),
      _coords(iCoords),
      _normals(iNormals) {}

// Copies through the copy constructor; the caller has to delete the result, as the check data does
// with its scans.
QORAutoBaseScan* QORAutoBaseScan::Clone() const { return new QORAutoBaseScan(*this); }

void QORAutoBaseScan::AddPoint(const QORMathPoint& iPoint, const QORMathVector& iVector) {
  // A row is opened only when its first point arrives, so asking for a new row without adding
  // points leaves no empty one.
  if (_newRow) {
    _pointsByScan.Append(0);
    // Taken before the coordinates are appended, this is the position of the first of them: after
    // a row of two points the next starts at 7.
    _start.Append(_coords.Size() + 1);
    _newRow = false;
  }
  _pointsByScan[_pointsByScan.Size()]++;
  _nbPoints++;
  for (int axis = 0; axis < 3; axis++) _coords.Append(iPoint[axis]), _normals.Append(iVector[axis]);
}

void QORAutoBaseScan::GetPoint(int iRow, int iPoint, QORMathPoint& oPoint, QORMathVector& oVector) const {
  if (iPoint < 1 || iPoint > GetNumberOfPointsInScan(iRow)) QORRaiseBadPosition(__LINE__);
  // Three values a point: in a row that starts at 7, point 2 is at 10, 11 and 12. The same
  // positions serve for the vectors.
  const int first = _start[iRow] + 3 * (iPoint - 1);
  oPoint.SetCoord(_coords[first], _coords[first + 1], _coords[first + 2]);
  oVector.SetCoord(_normals[first], _normals[first + 1], _normals[first + 2]);
}

// Kind, counts and starts must match exactly. The tolerance applies to each coordinate and each
// vector component separately, not to the distance between points.
bool QORAutoBaseScan::IsEqualTo(const QORAutoBaseScan* iOther, double iTolerance) const {
  QORVUXCheck(iOther);
  const auto near = [&](const QORListOfDouble& iOnes, const QORListOfDouble& iOthers) {
    // Given both ends of both lists, the comparison also fails when their lengths differ.
    return std::equal(iOnes.begin(), iOnes.end(), iOthers.begin(), iOthers.end(),
                      [&](double a, double b) { return std::abs(a - b) <= iTolerance; });
  };
  return _nbPoints == iOther->_nbPoints && _type == iOther->_type && _pointsByScan == iOther->_pointsByScan &&
         _start == iOther->_start && near(_coords, iOther->_coords) && near(_normals, iOther->_normals);
}

// ------------------------------------------------------------------ as wires

QORBody* QORAutoBaseScan::CreateScanBody(QORGeoFactory* iFactory, const QORTopData& iData, int iRow,
                                         QORWire*& oWire) const {
  QORVUXCheck(iFactory);
  oWire = nullptr;
  const int points = GetNumberOfPointsInScan(iRow);
  // A single point makes no line. The caller gets null both for the body and for the wire.
  if (points < 2) return nullptr;
  std::vector<QORCurve*> curves;
  std::vector<QORCrvLimits> limits;
  QORMathPoint from, to;
  QORMathVector vector;
  GetPoint(iRow, 1, from, vector);
  for (int i = 2; i <= points; i++) {
    GetPoint(iRow, i, to, vector);
    QORCurve* const line = iFactory->CreateLine(from, to);
    if (!line) continue;  // corners may stand there twice, as ends of both lines
    // Moves on only after a line was made, so the next line starts where the last one ended and
    // the wire stays connected.
    from = to;
    curves.push_back(line);
    limits.emplace_back();
    line->GetLimits(limits.back());
  }
  // Happens when no two successive points gave a line.
  if (curves.empty()) return nullptr;
  const std::vector<short> orientations(curves.size(), 1);
  const std::unique_ptr<QORTopOperator> wire(QORVUXCheck(
      QORCreateTopWire(iFactory, iData, int(curves.size()), curves.data(), limits.data(), orientations.data())));
  wire->Run();
  QORBody* const body = wire->GetResult();
  // The wire is a domain of the returned body; it stays null if the operator gave a body without
  // domains.
  if (body && body->GetNbDomains()) oWire = body->GetDomain(1)->CastToWire();
  return body;
}

QORBody* QORAutoBaseScan::CreateBody(QORGeoFactory* iFactory, const QORTopData& iData) const {
  QORBody* const body = QORVUXCheck(iFactory)->CreateBody();
  for (int row = 1; row <= GetNumberOfScans(); row++) {
    QORWire* wire;
    QORBody* const single = CreateScanBody(iFactory, iData, row, wire);
    // The wire is added before the body it came from is removed. Rows without a wire are skipped,
    // so the number of a domain may differ from that of its row.
    if (wire) body->AddDomain(wire);
    if (single) iFactory->Remove(single);
  }
  return body;
}

// ------------------------------------------------------------------ as code

namespace {

/// Ten values a line.
template <class List>
void WriteTable(QORVUXOutput& ioOut, const char* iType, const char* iList, const char* iName, const List& iValues) {
  ioOut << "    static " << iType << " " << iName << "Tab[" << iValues.Size() << "] = {";
  for (int i = 1; i <= iValues.Size(); i++) {
    if (i % 10 == 0) ioOut << "\n      ";
    char text[32];
    // Seventeen significant digits bring back exactly the same double when the code is compiled.
    // Integers pass through the same format and print without a decimal point.
    std::snprintf(text, sizeof text, "%.17g", double(iValues[i]));
    ioOut << text;
    if (i < iValues.Size()) ioOut << ", ";
  }
  ioOut << "};\n    " << iList << " " << iName << "(" << iName << "Tab, " << iValues.Size() << ");\n";
}

}  // namespace

void QORAutoBaseScan::GenerateCode(QORVUXOutput& ioOut, const char* iVariable) const {
  // The variable is declared before the block so that it outlives it, while the tables stay
  // inside; the code of several scans can then stand in one function with the same table names.
  ioOut << "  QORAutoBaseScan *" << iVariable << " = NULL;\n  if(!" << iVariable << ")\n  {\n";
  ioOut << "    int NbPoints = " << _nbPoints << ";\n";
  WriteTable(ioOut, "int", "QORListOfInt", "NumberOfPointsByScan", _pointsByScan);
  WriteTable(ioOut, "int", "QORListOfInt", "ScanStart", _start);
  WriteTable(ioOut, "double", "QORListOfDouble", "Coords", _coords);
  WriteTable(ioOut, "double", "QORListOfDouble", "Normals", _normals);
  // The kind comes first, or the code would not compile.
  ioOut << "    " << iVariable << " = new QORAutoBaseScan(QORAutoBaseScan::ScanType(" << int(_type)
        << "), NbPoints, NumberOfPointsByScan, ScanStart, Coords, Normals);\n  }\n";
}
