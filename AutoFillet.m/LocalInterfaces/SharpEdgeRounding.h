#pragma once
#include <string>
#include <vector>

#include "QORTopAutoFilletImpl.h"
#include "Topology/JournalList.h"

/// An edge to round.
struct SharpEdge {
  QOREdge* edge;
  double radius;
  bool isConvex;
  QORFace* sides[2];
};

/// The sharp edges that a wish is about, in the order of the body.
std::vector<SharpEdge> FindSharpEdges(QORBody* iBody, const AutoFilletWish& iWish);

/// What came of rounding them.
struct Rounding {
  explicit Rounding(QORSoftwareConfiguration* iConfiguration)
      : configuration(iConfiguration), journal(iConfiguration) {}
  QORSoftwareConfiguration* configuration;
  QORBody* body = nullptr;  // null: nothing was rounded
  QORVUXJournalList journal;
  struct Failure {
    QOREdge* edge;
    std::string reason;
  };
  std::vector<Failure> sharp;  // edges that stay, of the body before
};

/// Rounds all edges with their radius, or down to the smallest one where that doesn't fit. Those left out stay sharp.
void RoundEdges(QORGeoFactory* iFactory, const std::vector<SharpEdge>& iEdges, double iSmallest,
                QORVUXProgressBar* iProgress, QORBody* iBody, Rounding& oRounding);

/// Edges whose fillet got less than they were to have, each with what it got.
std::vector<SharpEdge> FindSmallerFillets(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding,
                                          double iResolution);
