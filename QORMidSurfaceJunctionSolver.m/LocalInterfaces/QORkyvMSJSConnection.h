#pragma once
#include "QORkyvMSJSAlgoElt.h"

class QORkyvMSJSConnectionsSet;
class QORkyvMSJSJunction;

/// A stretch of a skin's border, or faces of the skin, that has to come to a junction.
class QORkyvMSJSConnection : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSConnection);
  QORVUXDeclarePool(QORkyvMSJSConnection);

 public:
  QORkyvMSJSConnection(QORkyvMSJSContext* iContext, QORkyvMSJSConnectedMinimalSkin* iSkin,
                       const QORListPtrQORPersistentEdge& iEdges, const QORListPtrQORPersistentFace& iFaces,
                       double iLength, bool iIsHoleToFill);
  QORkyvMSJSConnection* GetAsConnection() override { return this; }
  void ComputeSuccessRate() override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  QORkyvMSJSConnectedMinimalSkin* GetParentSkin() const { return _ParentSkin; }
  /// The skin on the other side, and its connection; null where that is given by faces.
  void SetAssociatedSkin(QORkyvMSJSConnectedMinimalSkin* iSkin, QORkyvMSJSConnection* iConnection);
  QORkyvMSJSConnectedMinimalSkin* GetAssociatedSkin() const { return _AssociatedSkin; }
  QORkyvMSJSConnection* GetAssociatedConnection() const { return _AssociatedConnection; }
  void SetJunction(QORkyvMSJSJunction* iJunction) { _Junction = iJunction; }
  QORkyvMSJSJunction* GetJunction() const { return _Junction; }
  void SetConnectionsSet(QORkyvMSJSConnectionsSet* iSet) { _ConnectionsSet = iSet; }
  QORkyvMSJSConnectionsSet* GetConnectionsSet() const { return _ConnectionsSet; }
  void AddNode(QORkyvMSJSConnectionNode* iNode) { _Nodes.Insert(iNode); }
  const QORMSJSSet<QORkyvMSJSConnectionNode>& GetNodes() const { return _Nodes; }

  /// Where two junctions asked for one edge: only its own part.
  const QORListPtrQORPersistentEdge& GetConnectionEdges() const {
    return HasSubdividedEdges() ? _SubdividedConnectionEdges : _ConnectionEdges;
  }
  void SetSubdividedConnectionEdges(const QORListPtrQORPersistentEdge& iEdges);
  bool HasSubdividedEdges() const { return _SubdividedConnectionEdges.Size() > 0; }
  const QORListPtrQORPersistentFace& GetConnectionFaces() const { return _ConnectionFaces; }
  /// The edges as they are in the latest body of the skin.
  QORListPtrQOREdge GetConnectionWire() const;
  /// Whether they run round some holes and end nowhere.
  bool IsConnectionWireClosed() const;
  double GetExtrapolationLength() const { return _ExtrapolationLength; }
  bool IsHoleToFill() const { return _HoleToFill; }
  void SetHoleToFill(bool iOn) { _HoleToFill = iOn; }
  bool IsFaceConnection() const { return !_ConnectionEdges.Size() && _ConnectionFaces.Size(); }
  bool IsBlendConnection() const;
  bool IsG1BlendConnection() const;  // the surface leaves this border smoothly
  bool IsExtrapolConnection() const { return !IsBlendConnection() && !_HoleToFill; }

  double GetLength() const;  // before it has grown
  /// How far this border and that on the other side have to go until they meet at a right angle, when both go as far: a
  /// part of the gap between them. 0 when the other side is given by faces.
  double GetAssociatedDistance();
  int GetNbDisconnectedComponents() const;  // stretches that its edges lie in; 0 for a single one
  /// How many connections of the same border belong to the same junction: they share its weight.
  int GetNbConnectionsOnSameJunction() const;

 private:
  QORListPtrQOREdge GetEdgesIn(QORPersistentBody* iBody) const;
  QORkyvMSJSConnectedMinimalSkin* const _ParentSkin;
  QORkyvMSJSConnectedMinimalSkin* _AssociatedSkin = nullptr;
  QORkyvMSJSConnection* _AssociatedConnection = nullptr;
  const QORListPtrQORPersistentEdge _ConnectionEdges;
  QORListPtrQORPersistentEdge _SubdividedConnectionEdges;
  const QORListPtrQORPersistentFace _ConnectionFaces;
  const double _ExtrapolationLength;
  bool _HoleToFill;
  QORkyvMSJSJunction* _Junction = nullptr;
  QORkyvMSJSConnectionsSet* _ConnectionsSet = nullptr;
  QORMSJSSet<QORkyvMSJSConnectionNode> _Nodes;
  double _AssociatedDistance = -1;
};
