#pragma once
#include <vector>

#include "Geometry/Geometry.h"

/// A value that depends on one parameter.
class QORExport QORLaw : public QORGeometry {
  QORVUXDeclareMetaClass(QORLaw);
  QORDeclareGeometryType(QORLaw, QORGeometry, 0x2000002);

 public:
  /// A stretch [low, high] on which the law is one formula, in x = parameter - low.
  struct Piece {
    enum Formula {
      Cubic,    // c0 + c1·x + c2·x² + c3·x³
      AtanCos,  // c0·atan(c1·cos(c2 + c3·x))
    };
    double low, high;
    Formula formula;
    double c[4];
    double Eval(double iParam) const;
    void Eval(double iParam, double oDerivatives[3]) const;  // value, first and second
  };

  double Eval(double iParam) const;  // outside the limits: the value at the nearer end
  void GetLimits(double& oLow, double& oHigh) const;
  int GetNumberOfPieces() const { return int(_pieces.size()); }
  const Piece& GetPiece(int iRank) const { return _pieces[iRank - 1]; }

 private:
  friend class QORGeoFactory;
  QORLaw(QORGeoFactory* iFactory, std::vector<Piece> iPieces);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  std::vector<Piece> _pieces;
};

QORDeclareListPtr(QORLaw);
