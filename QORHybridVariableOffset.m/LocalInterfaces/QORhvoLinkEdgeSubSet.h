#pragma once
#include "QORhvoLinkCell.h"

class QORVUXJournalList;

/// A wire of the joined body along which the offset is constrained, with its law from end to end.
class QORhvoFinalWire : public QORhvoAlgoElt {
 public:
  enum Status { Alive = 1, Dead = 2 };
  struct End {
    double law = 0;
    bool isExplicit = true;  // else the link vertex there has the value
    QORhvoLinkVertex* link = nullptr;
    double GetValue() const;
  };
  enum Convexity { ConvexityUnknown = 0, Convex = 1, Concave = -1, ConvexAndConcave = 2 };

  QORhvoFinalWire(QORhvoContext* iContext, QORBody* iBody, const End& iStart, const End& iEnd,
                  QORhvoLinkEdgeSubSet* iFather, QORVUXJournalList* iJournal);
  QORBody* GetBody() const { return _FinalWireBody; }
  double GetStartValue() const { return start.GetValue(); }
  double GetEndValue() const { return end.GetValue(); }
  QORhvoLinkEdgeSubSet* GetFather() const { return _LinkEdgeSubSetFather; }
  double GetExtrapolation(int iSide) const { return _ExtrapolValue[iSide]; }  // of the zones that meet there
  Convexity GetConvexity() const { return _ConvexityVsBaseSurface; }
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

  End start, end;
  Status status = Alive;

 private:
  void ComputeExtrapolationValues(QORVUXJournalList* iJournal);
  void UpdateExtrapolationFromLinkEdge(const QORhvoLinkEdge* iEdge);

  QORBody* _FinalWireBody;
  QORhvoLinkEdgeSubSet* _LinkEdgeSubSetFather;
  double _ExtrapolValue[2] = {0, 0};
  Convexity _ConvexityVsBaseSurface = ConvexityUnknown;
};

/// Contacts that say the same: one value, one pair of wires, or one pair of zones.
class QORhvoLinkEdgeSubSet : public QORhvoAlgoElt {
 public:
  QORhvoLinkEdgeSubSet(QORhvoContext* iContext, QORhvoLinkEdge* iFirst);
  bool AddLinkEdge(QORhvoLinkEdge* iEdge);  // false: it says something else
  const ListPOfQORhvoLinkEdges& GetLinkEdges() const { return _LinkEdgeList; }
  const ListPOfQORhvoFinalWires& GetFinalWires() const { return _FinalWiresList; }
  const QORhvoLinkEdgeFinalConstraint* GetFinalConstraint() const;  // null in runs that look for contacts
  const QORhvoLinkEdgeFinalSharpContact* GetSharpContact() const { return _contact ? &*_contact : nullptr; }
  QORhvoLinkCell::Type GetLinkCellType() const;  // Unknown when they differ

  void CreateFinalWires();
  void SplitFinalWiresAtVertices();
  int GiveWiresToInitShellBody(QORhvoInitShellBody* iArea);
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  void CreateFinalWire(QORBody* iBody, QORVUXJournalList* iJournal);
  void ComputeEndValues(QORBody* iBody, QORhvoFinalWire::End oEnds[2]);
  QORhvoLinkVertex* FindLinkAt(QORVertex* iVertex) const;
  bool FindValueBetween(QORBody* iRing, double& oValue) const;
  bool SplitWireAtVertex(QORhvoFinalWire* iWire, QORhvoInitVertexBody* iVertex, bool iPiecesStay);

  ListPOfQORhvoLinkEdges _LinkEdgeList;
  ListPOfQORhvoFinalWires _FinalWiresList;
  std::optional<QORhvoLinkEdgeFinalSharpContact> _contact;
};
