#pragma once
#include <vector>

#include "AutoBase/Objects.h"

/// The sharp edges under a couple of lines: those along which the ball rolls that has left them, in their order.
class QORAutoFilletSuperEdge {
 public:
  struct Piece {
    QOREdge* edge;
    double radius;
    int convexity;
  };
  explicit QORAutoFilletSuperEdge(const QORAutoBasePolyLineExtractCouple& iCouple);
  const std::vector<Piece>& GetPieces() const { return _pieces; }

 private:
  std::vector<Piece> _pieces;
};
