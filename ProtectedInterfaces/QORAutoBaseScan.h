#pragma once
// What an automatic operator would do, to be looked at before it is done: rows of points, each with a vector.
#include "Base/Collection.h"
#include "Base/ObjectModel.h"
#include "Maths/PointVector.h"

class QORAutoFilletScan;
class QORBody;
class QORGeoFactory;
class QORTopData;
class QORVUXOutput;
class QORWire;

class QORExport QORAutoBaseScan : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORAutoBaseScan);

 public:
  /// The kinds are those of the operator that fills it.
  enum ScanType : int {};

  explicit QORAutoBaseScan(ScanType iType);
  QORAutoBaseScan(ScanType iType, int iNbPoints, const QORListOfInt& iNumberOfPointsByScan,
                  const QORListOfInt& iScanStart, const QORListOfDouble& iCoords, const QORListOfDouble& iNormals);
  virtual QORAutoBaseScan* Clone() const;  // the caller's
  virtual QORAutoFilletScan* GetAsAutoFilletScan() { return nullptr; }

  void AddPoint(const QORMathPoint& iPoint, const QORMathVector& iVector);
  void EndOfScan() { _newRow = true; }  // the next point opens a new row

  ScanType GetType() const { return _type; }
  int GetNumberOfPoints() const { return _nbPoints; }
  int GetNumberOfScans() const { return _pointsByScan.Size(); }  // rows
  int GetNumberOfPointsInScan(int iRow) const { return _pointsByScan[iRow]; }
  void GetPoint(int iRow, int iPoint, QORMathPoint& oPoint, QORMathVector& oVector) const;
  bool IsEqualTo(const QORAutoBaseScan* iOther, double iTolerance) const;  // each coordinate within it

  /// A wire for each row of two points and more.
  QORBody* CreateBody(QORGeoFactory* iFactory, const QORTopData& iData) const;
  QORBody* CreateScanBody(QORGeoFactory* iFactory, const QORTopData& iData, int iRow,
                          QORWire*& oWire) const;  // or null
  /// Writes the lines of C++ that make this scan again, for tests.
  void GenerateCode(QORVUXOutput& ioOut, const char* iVariable) const;

 private:
  ScanType _type;
  bool _newRow = true;
  int _nbPoints = 0;
  QORListOfInt _pointsByScan, _start;  // of each row: its points, the position of its first coordinate
  QORListOfDouble _coords, _normals;
};

QORDeclareListPtr(QORAutoBaseScan);
