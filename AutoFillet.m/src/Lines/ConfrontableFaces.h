#pragma once
#include <unordered_set>

#include "SharpEdgeRounding.h"

/// The faces that the ball of an edge lies against, and those that it meets where the edge ends.
class QORAutoFilletConfrontableFaces {
 public:
  QORAutoFilletConfrontableFaces(QORBody* iBody, const SharpEdge& iEdge) : _body(iBody), _edge(iEdge) {}
  /// An end of the edge leads to just one round face of nearly its radius, but not quite: no fillet goes on into it.
  bool IsSnapping() const;
  static double GetRadiusOf(QORFace* iFace);  // 0: none, as far as its surface tells

 private:
  std::unordered_set<QORFace*> FindFacesAt(QORVertex* iEnd) const;

  QORBody* _body;
  const SharpEdge& _edge;
};
