#pragma once
#include "QORhvoInitBody.h"

class QORHybAssemble;

/// A cell on the border of an input, with the contacts that it has become part of.
class QORhvoBorderCell : public QORhvoAlgoElt {
 public:
  QORhvoBorderWire* GetBorderWire() const { return _BorderWire; }
  QORhvoInitBody* GetInitBody() const;
  bool IsOnConstantBody() const { return GetInitBody()->GetConstraintType() == ConstantConstraint; }

 protected:
  QORhvoBorderCell(QORhvoContext* iContext, int iChain, QORhvoBorderWire* iWire)
      : QORhvoAlgoElt(iContext, iContext->GetChainMaster(iChain)), _BorderWire(QORhvoNeeded(iWire)) {}

 private:
  QORhvoBorderWire* _BorderWire;
};

class QORhvoBorderEdge : public QORhvoBorderCell {
 public:
  QORhvoBorderEdge(QORhvoContext* iContext, QOREdge* iEdge, QORhvoBorderWire* iWire);
  QOREdge* GetInitEdge() const { return _InitEdge; }
  QORFace* GetInitFace() const { return _InitFace; }  // of an area; null on a wire
  int GetSmoothZoneNumber() const;                    // 0 on a wire
  ListPOfQORhvoLinkEdges linkEdges;                   // of its images

 private:
  QOREdge* _InitEdge;
  QORFace* _InitFace = nullptr;
};

class QORhvoBorderVertex : public QORhvoBorderCell {
 public:
  QORhvoBorderVertex(QORhvoContext* iContext, QORVertex* iVertex, QORhvoBorderWire* iWire)
      : QORhvoBorderCell(iContext, QORhvoConstraintsComputerContext::BrVertex, iWire),
        _InitVertex(QORhvoNeeded(iVertex)) {}
  QORVertex* GetInitVertex() const { return _InitVertex; }

 private:
  QORVertex* _InitVertex;
};

/// A closed or open chain of border edges, or a single vertex.
class QORhvoBorderWire : public QORhvoAlgoElt {
 public:
  enum Type { Empty, Closed, Open, SingleVertex };

  QORhvoBorderWire(QORhvoContext* iContext, QORhvoInitBody* iInitBody)
      : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoConstraintsComputerContext::BrWire)),
        _InitBody(QORhvoNeeded(iInitBody)) {}
  /// Edges go to either end of an open wire; one that meets both closes it.
  void AddBorderEdge(QOREdge* iEdge, short iOrientation);
  void SetSingleVertex(QORVertex* iVertex);

  Type GetType() const { return _Type; }
  QORhvoInitBody* GetInitBody() const { return _InitBody; }
  const ListPOfQORhvoBorderEdges& GetEdges() const { return _BorderEdgeList; }
  const ListPOfQORhvoBorderVertices& GetVertices() const { return _BorderVerticesList; }  // one more than edges
  bool IsFree() const;                                                                    // it touches no other input
  void GetInitFacesWithLinkEdges(QORListPtrQORFace& ioFaces) const;

  /// Finds its edges in the joined body: contacts that are there already learn of it, others are made.
  void CreateLinkCells(QORHybAssemble* iAssembly, short iOrientation);
  void CreateLinkEdgeSubSets();
  int ComputeFinalWires();  // how many the area got

 private:
  void LinkEdge(QORhvoBorderEdge* iEdge, QOREdge* iImage, QORBody* iJoinedBody, short iOrientation);
  QORhvoInitBody* FindOther(QORhvoLinkEdge* iLink) const;
  void CheckFinalWiresIntersections();
  std::vector<QORhvoBorderWire*> GetNeighbourBorderWires() const;

  QORhvoInitBody* _InitBody;
  ListPOfQORhvoBorderVertices _BorderVerticesList;
  ListPOfQORhvoBorderEdges _BorderEdgeList;
  ListPOfQORhvoLinkEdgeSubSets _LinkEdgeSubSetList;
  Type _Type = Empty;
};

inline QORhvoInitBody* QORhvoBorderCell::GetInitBody() const { return _BorderWire->GetInitBody(); }
