#pragma once
#include <optional>

#include "QORhvoAnomaly.h"
#include "QORhvoBorderWire.h"

/// How the faces along an edge of the joined body meet.
enum QORhvoSharpness {
  NotComputedLinkEdge = 0,
  BorderLinkEdge = 1,  // there is one face only
  SmoothLinkEdge = 2,
  WeaklySharpLinkEdge = 3,  // smooth at both ends, almost smooth between
  FadingLinkEdge = 4,       // sharp at one end only
  SharpLinkEdge = 5
};

/// A contact: an edge or vertex of the joined body, with what all inputs that meet there say about the offset.
class QORhvoLinkCell : public QORhvoConstraint {
 public:
  enum Status { Alive = 1, Dead = 2 };
  enum Type { Unknown = 0, AssembleLinkCell = 1, LayDownLinkCell = 2 };  // by the join, or by a wire or point on it

  Status status = Alive;
  Type type = Unknown;
  QORhvoAnomaly* anomaly = nullptr;  // one for each place
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 protected:
  QORhvoLinkCell(QORhvoContext* iContext, int iChain, QORCell* iCell, const QORhvoConstraint* iOther);
  QORCell* _cell;
};

class QORhvoLinkVertex : public QORhvoLinkCell {
 public:
  QORhvoLinkVertex(QORhvoContext* iContext, QORVertex* iVertex, const QORhvoConstraint* iOther)
      : QORhvoLinkCell(iContext, QORhvoConstraintsComputerContext::LkVertex, iVertex, iOther) {}
  QORVertex* GetResultVertex() const { return static_cast<QORVertex*>(_cell); }
  QORMathPoint GetPoint() const;
  QORhvoLinkEdge* GetOtherLinkEdge(const QORhvoLinkEdge* iEdge) const;  // null unless two meet here
  void MarkInitVertexBodiesUsed();
  bool HasFixedValue() const;  // from an input, not from the other end of a wire

  /// A value that a wire brings from its other end. Once there are two, the value lies between those of the ends that
  /// are most nearly opposite.
  void SetImplicitValue(double iValue, QORhvoLinkVertex* iFrom);
  void ComputeFinalValue(bool iNoFreeBorder, QORBody* iJoinedBody);  // tells when it is not defined
  void TellNoValue();                                                // once, with the edges that end here
  void TellTearing();                                                // the same

  ListPOfQORhvoBorderVertices borderVertices;
  ListPOfQORhvoLinkEdges linkEdges;
  bool isSnapped = false;  // it has the value of a point near it, which stays

 private:
  void ShowEdgesAround() const;
  struct Associate {
    QORhvoLinkVertex* vertex;
    double value;
  };
  std::vector<Associate> _associates;
  double _MinCosAngleForImpliciteValue = 1;
  bool _OnAssociateVertex = false;
};

/// The offset that variable areas must respect along an edge.
struct QORhvoLinkEdgeFinalConstraint {
  enum Type { Constant = 1, ConstantAtSharpContact = 2, Variable = 3 };
  Type _FinalConstraintType;
  double _OffsetValue = 0;
  QORhvoBorderWire* _BorderWireTab[2] = {nullptr, nullptr};  // between which it is variable
  bool IsEqual(const QORhvoLinkEdgeFinalConstraint& iOther, const QORhvoContext& iContext) const;
};

/// The numbers of the two smooth zones that meet along an edge, the smaller first.
struct QORhvoLinkEdgeFinalSharpContact {
  int _SmoothZoneNumTab[2] = {0, 0};
  bool operator==(const QORhvoLinkEdgeFinalSharpContact&) const = default;
};

class QORhvoLinkEdge : public QORhvoLinkCell {
 public:
  QORhvoLinkEdge(QORhvoContext* iContext, QOREdge* iEdge, const QORhvoConstraint* iOther)
      : QORhvoLinkCell(iContext, QORhvoConstraintsComputerContext::LkEdge, iEdge, iOther) {}
  QOREdge* GetResultEdge() const { return static_cast<QOREdge*>(_cell); }
  QORhvoSharpness GetSharpness() const { return _SharpnessType; }
  bool IsSharp() const { return _SharpnessType >= WeaklySharpLinkEdge; }
  double GetAngle() const { return _MaxAngleBetweenNormals; }  // largest one; negative when the contact is convex
  void ComputeSharpness(QORBody* iJoinedBody, short iOrientation);

  void AddBorderEdge(QORhvoBorderEdge* iEdge);
  void AddLinkVertex(QORhvoLinkVertex* iVertex);
  const ListPOfQORhvoBorderEdges& GetBorderEdges() const { return _BorderEdgesList; }
  const ListPOfQORhvoLinkVertices& GetLinkVertices() const { return _NeighbourLinkVertexList; }
  QORhvoLinkVertex* GetLinkVertex(const QORVertex* iVertex) const;  // or null

  // What stays alive of it, by what the run is to find out.
  void ComputeFinalConstraint(QORhvoLinkEdge* iOnSameEdge = nullptr);
  void FilterSmoothContact();
  void FilterSharpContact();
  const std::optional<QORhvoLinkEdgeFinalConstraint>& GetFinalConstraint() const { return _FinalConstraint; }
  QORhvoLinkEdgeFinalSharpContact GetSmoothZonePair() const;
  /// The offset of a zone beside it; false when it has none and a value from the ends had to do.
  double FindOffsetValueForSmoothZoneNum(int iZone, bool& oFound) const;
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  void Tear();
  bool FindValueAtEnd(QORhvoLinkVertex* iEnd, double& oValue, bool& oFound) const;
  QORhvoSharpness _SharpnessType = NotComputedLinkEdge;
  double _MaxAngleBetweenNormals = 0;
  ListPOfQORhvoBorderEdges _BorderEdgesList;
  ListPOfQORhvoLinkVertices _NeighbourLinkVertexList;
  std::optional<QORhvoLinkEdgeFinalConstraint> _FinalConstraint;
};
