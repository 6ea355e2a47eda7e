#pragma once
#include <utility>

#include "QORkyvMSJSConnection.h"

/// What a junction looks like: each type holds the bits of those that it is a case of.
enum QORMSJSJunctionType {
  QORMSJSTypeUndefined = 1,  // not computed yet
  QORMSJSTypeExtrapol = 2,
  QORMSJSTypeBlend = 4,
  QORMSJSTypeBarycentric = 20,
  QORMSJSTypeBaseBlend = 44,
  QORMSJSTypeRamp = 108,
  QORMSJSTypeT = 174,
  QORMSJSTypeRib = 266,
  QORMSJSTypeL = 1538,
  QORMSJSTypeConvexBlend = 2566,
  QORMSJSTypeSkinBorder = 4100,
  QORMSJSTypeInputBaseSkin = 8204,
  QORMSJSTypeExtrapolPair = 16386,
  QORMSJSTypeUnclassified = 32768,
};

class QORkyvMSJSJunctionExtremity;
class QORkyvMSJSMultiJunction;

/// A place where skins are to be joined: the connections that meet there, of what kind each is, and after the join the
/// edges at which they do meet.
class QORkyvMSJSJunction : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSJunction);
  QORVUXDeclarePool(QORkyvMSJSJunction);

 public:
  using Connections = QORMSJSSet<QORkyvMSJSConnection>;
  explicit QORkyvMSJSJunction(QORkyvMSJSContext* iContext);
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  void AddMainConnection(QORkyvMSJSConnection* iConnection) { Add(iConnection, &_MainConnections); }
  void AddBlendConnection(QORkyvMSJSConnection* iConnection, bool iIsG1, bool iIsTarget);
  void AddExtrapolConnection(QORkyvMSJSConnection* iConnection) { Add(iConnection, &_ExtrapolConnections); }
  void AddFillConnection(QORkyvMSJSConnection* iConnection) { Add(iConnection, &_FillConnections); }
  void AddConnection(QORkyvMSJSConnection* iConnection) { Add(iConnection, nullptr); }
  void SetReal(bool iOn) { _Real = iOn; }
  bool IsReal() const { return _Real; }

  const Connections& GetConnections() const { return _AllConnections; }
  const Connections& GetMainConnections() const { return _MainConnections; }
  bool IsBlendConnection(const QORkyvMSJSConnection* iConnection) const {
    return _BlendConnections.Contains(iConnection);
  }
  bool IsG1Connection(const QORkyvMSJSConnection* iConnection) const { return _G1Connections.Contains(iConnection); }

  double GetMaxExtrapolationLength() const;  // by which any of its borders may go on; 0: nobody said

  QORMSJSJunctionType ComputeType();
  QORString GetTypeText();
  bool Is(QORMSJSJunctionType iType) { return (ComputeType() & iType) == iType; }
  bool IsBaseBlendType() { return Is(QORMSJSTypeBaseBlend); }  // a surface leads from one main border to the other
  bool IsLType() { return Is(QORMSJSTypeL); }                  // two borders that go on until they meet

  /// A border that a blend and something else ask for goes on like the others; so does the border of a hole that a skin
  /// is to grow over. What a blend and a fill ask for is filled, if all of it lies on one skin.
  void ConvertBlendToExtrapol();
  void ConvertFillToExtrapol();
  void ConvertBlendToFill();
  /// For borders that do not meet, however far they go on: a surface leads from one to the other.
  void ConvertExtrapolToBlend();
  /// Three borders or more from which surfaces lead to one line: that in their midst, when all are main ones, or that
  /// in which the main ones meet. Else none.
  Connections GetConnectionsRoundMidst();
  /// Whether a surface leads from this border to where the main ones meet.
  bool IsLed(const QORkyvMSJSConnection* iConnection);
  /// Whether this border goes on until it meets the other main ones, and others are led there.
  bool AwaitsLed(const QORkyvMSJSConnection* iConnection);
  /// Main borders to which others are led face each other, whatever was named between them.
  void AssociateMainConnections();
  /// Borders between which a surface is to lead.
  std::vector<std::pair<QORkyvMSJSConnection*, QORkyvMSJSConnection*>> GetBridgedConnections();

  /// The edges of a joined body at which the skins of this junction meet, and where that ends. The surface between two
  /// borders ends with its lateral edges.
  void ComputeJunctionWire(QORPersistentBody* iJoined, const QORListPtrQOREdge& iSeams,
                           const QORListPtrQOREdge& iLateral);
  const QORListPtrQORPersistentEdge& GetJunctionWire() const { return _JunctionWire; }
  const QORMSJSSet<QORkyvMSJSJunctionExtremity>& GetWireExtremities() const { return _WireExtremities; }
  /// The one nearest to a vertex; null without any.
  QORkyvMSJSJunctionExtremity* FindWireExtremity(QORVertex* iVertex) const;

 private:
  void Add(QORkyvMSJSConnection* iConnection, Connections* ioKind);
  void MakeExtrapol(Connections& ioConnections);

  Connections _MainConnections, _BlendConnections, _ExtrapolConnections, _FillConnections, _AllConnections;
  Connections _G1Connections, _TargetConnections, _SkinConnections;
  bool _Real = true;
  QORMSJSJunctionType _JunctionType = QORMSJSTypeUndefined;
  QORListPtrQORPersistentEdge _JunctionWire;
  QORListPtrQOREdge _JunctionEdges;  // the same as they were joined
  QORMSJSSet<QORkyvMSJSJunctionExtremity> _WireExtremities;
};

/// An end of the wire at which skins meet, or of the surface that joins them.
class QORkyvMSJSJunctionExtremity : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSJunctionExtremity);
  QORVUXDeclarePool(QORkyvMSJSJunctionExtremity);

 public:
  QORkyvMSJSJunctionExtremity(QORkyvMSJSContext* iContext, QORkyvMSJSJunction* iJunction, QORVertex* iVertex,
                              QOREdge* iEdge = nullptr)
      : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::JunctionExtremity),
        _Junction(iJunction),
        _Vertex(iVertex),
        _Edge(iEdge) {}
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  QORkyvMSJSJunction* GetJunction() const { return _Junction; }
  void AddConnectionNode(QORkyvMSJSConnectionNode* iNode) { _Nodes.Insert(iNode); }
  void SetMultiJunction(QORkyvMSJSMultiJunction* iPlace);  // its nodes hear of it
  // Of the joined body.
  QORVertex* GetVertex() const { return _Vertex; }
  QOREdge* GetEdge() const { return _Edge; }  // the side of a surface; null for a wire

 private:
  QORkyvMSJSJunction* const _Junction;
  QORVertex* const _Vertex;
  QOREdge* const _Edge;
  QORMSJSSet<QORkyvMSJSConnectionNode> _Nodes;
  QORkyvMSJSMultiJunction* _MultiJunction = nullptr;
};

/// A place where several junctions end. Surfaces that end there leave a gap in their midst.
class QORkyvMSJSMultiJunction : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSMultiJunction);
  QORVUXDeclarePool(QORkyvMSJSMultiJunction);

 public:
  QORkyvMSJSMultiJunction(QORkyvMSJSContext* iContext, const QORMSJSSet<QORkyvMSJSJunctionExtremity>& iExtremities)
      : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::MultiJunction), _Extremities(iExtremities) {}
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  const QORMSJSSet<QORkyvMSJSJunctionExtremity>& GetJunctionExtremities() const { return _Extremities; }
  QORVertex* GetMultiJunctionVertexCell() const { return _Extremities.front()->GetVertex(); }
  /// The edges round the gap in a joined body; none where wires end in one point.
  QORListPtrQOREdge GetGap(QORBody* iJoined) const;

 private:
  const QORMSJSSet<QORkyvMSJSJunctionExtremity> _Extremities;
};
