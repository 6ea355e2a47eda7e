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
  bool HasSharpEdge() const { return !_propagation.empty(); }
  const std::vector<Piece>& GetPropagation() const { return _propagation; }
  /// The vertex to which it leads at an end of the couple, -1 or +1.
  QORVertex* GetEnd(int iEnd) const { return _ends[iEnd > 0]; }

 private:
  void ComputePropagation(const QORAutoBasePolyLineExtractCouple& iCouple);
  std::vector<Piece> _propagation;
  QORVertex* _ends[2] = {};
};
