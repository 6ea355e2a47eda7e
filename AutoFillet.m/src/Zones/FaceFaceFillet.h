#pragma once
#include <list>
#include <memory>

#include "Operators/Fillet.h"
#include "SharpEdgeRounding.h"

/// One call of the kernel's fillet: balls between the two faces beside each of some edges, all laid into the body
/// together. An edge that cannot be rounded costs no other.
class QORAutoFilletFaceFaceFillet {
 public:
  /// The rounding gets all that comes of it.
  QORAutoFilletFaceFaceFillet(QORBody* iBody, QORSoftwareConfiguration* iConfiguration, Rounding& oMade);
  void SetInputs(const std::vector<SharpEdge>& iEdges);
  void SetShares(std::function<double(QOREdge*)> iShareOf) { _fillet.SetShares(std::move(iShareOf)); }
  void SetCorners(const std::vector<QORDynFilletCorner>& iCorners) { _fillet.SetCorners(iCorners); }
  void SetRemovesSeams(const QORListPtrQORCell& iKeep) { _fillet.SetRemovesSeams(iKeep); }
  void SetGroundOnly(QORDynAdvancedFillet::Ground& oGround) { _fillet.SetGroundOnly(oGround); }

  /// Null when no fillet lies anywhere. Edges that stay sharp are named with their reasons, either way.
  QORBody* Run();

 private:
  struct Ribbon {
    explicit Ribbon(const SharpEdge& iEdge) : radius(iEdge.radius), smallest(iEdge.smallest), yields(iEdge.yields) {}
    QORDynFilletRadius radius;
    double smallest;
    bool yields;
    QORListPtrQOREdge edges;
    std::unique_ptr<QORDynEdgeFilletRibbon> laid;
  };
  std::list<Ribbon> _ribbons;  // one for each radius; they stand still, since the operator points at them
  QORDynAdvancedFillet _fillet;
  Rounding& _made;
};
