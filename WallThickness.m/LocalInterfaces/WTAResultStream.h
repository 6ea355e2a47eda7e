#pragma once
#include <vector>

#include "Maths/PointVector.h"
#include "Persistence/Oracle.h"
#include "QORPGMWallThicknessPolyhedralBody.h"

class QORVUXStream;

struct WTAResultStreamVertex {
  int id = 0;  // in its mesh
  double thickness = -1;
  QORMathPoint point;
  QORMathVector direction;

  bool Compare(const WTAResultStreamVertex& iRef, QORVUXOutput& ioOut, double iTolerance) const;
};

struct WTAResultStreamFace {
  int id = 0;  // in its body
  std::vector<WTAResultStreamVertex> vertices;
  double thicknessMin = QORMathInfinite, thicknessMax = 0, thicknessMean = 0, thicknessStdDev = 0;

  WTAResultStreamFace(int iId, QORPGMWallThicknessPolyhedralFace* iFace);  // null = empty
  bool Compare(const WTAResultStreamFace& iRef, QORVUXOutput& ioOut, double iTolerance) const;
};

/// A result in numbers that are recorded and compared: a run that makes no body has nothing else to show for itself.
class WTAResultStream : public QOROracleObject {
 public:
  WTAResultStream(QORTopOracle* iOracle, QORPGMWallThicknessPolyhedralBody* iBody);  // null = empty
  void Write(QORVUXStream& ioStream) const;
  void Read(QORVUXStream& ioStream, QORVUXOutput&, int iVersion);  // version 1 has no directions
  void Scale(double iRatio);                                       // as if the part had been larger by it
  /// Thicknesses and places within the tolerance. The output tells what differs.
  bool Compare(const WTAResultStream& iRef, QORVUXOutput& ioOut, int, const double& iTolerance) const;

 private:
  std::vector<WTAResultStreamFace> _faces;
};
