#pragma once
#include "Operators/SkinJoin.h"
#include "QORkyvMSJSConnection.h"

class QORkyvMSJSJunctionExtremity;
class QORkyvMSJSMultiJunction;

/// A vertex of a skin's border at which connections end.
class QORkyvMSJSConnectionNode : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSConnectionNode);
  QORVUXDeclarePool(QORkyvMSJSConnectionNode);

 public:
  QORkyvMSJSConnectionNode(QORkyvMSJSContext* iContext, QORVertex* iVertex);
  QORkyvMSJSConnectionNode* GetAsConnectionNode() override { return this; }
  /// Only where several junctions come together does it have a status: that of its connections.
  void ComputeStatus() override;
  void ComputeSuccessRate() override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  void AddConnections(const QORMSJSSet<QORkyvMSJSConnection>& iConnections);
  const QORMSJSSet<QORkyvMSJSConnection>& GetConnections() const { return _Connections; }
  const QORMSJSSet<QORkyvMSJSJunction>& GetJunctions() const { return _Junctions; }
  QORVertex* GetNodeVertex() const { return _NodeVertex; }
  void SetParentSet(QORkyvMSJSConnectionsSet* iSet) { _ParentSet = iSet; }
  /// Where its junctions end there in the joined body.
  void ComputeJunctionExtremities();
  void SetMultiJunction(QORkyvMSJSMultiJunction* iPlace) { _MultiJunction = iPlace; }

 private:
  QORkyvMSJSConnectionsSet* _ParentSet = nullptr;
  QORMSJSSet<QORkyvMSJSConnection> _Connections;
  QORMSJSSet<QORkyvMSJSJunction> _Junctions;
  QORVertex* const _NodeVertex;
  QORMSJSSet<QORkyvMSJSJunctionExtremity> _JunctionExtremities;
  QORkyvMSJSMultiJunction* _MultiJunction = nullptr;
};

/// Connections that follow each other along a skin's border. What becomes of them is its status.
class QORkyvMSJSConnectionsSet : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSConnectionsSet);

 public:
  QORkyvMSJSConnectionsSet(QORkyvMSJSContext* iContext, QORkyvMSJSConnectedMinimalSkin* iSkin);
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  void AddConnections(const QORMSJSSet<QORkyvMSJSConnection>& iConnections);
  virtual void AddNode(QORkyvMSJSConnectionNode* iNode);
  QORkyvMSJSConnectedMinimalSkin* GetParentSkin() const { return _ParentSkin; }
  const QORMSJSSet<QORkyvMSJSConnection>& GetConnections() const { return _Connections; }
  const QORMSJSSet<QORkyvMSJSConnectionNode>& GetNodes() const { return _Nodes; }

 private:
  QORkyvMSJSConnectedMinimalSkin* const _ParentSkin;
  QORMSJSSet<QORkyvMSJSConnection> _Connections;
  QORMSJSSet<QORkyvMSJSConnectionNode> _Nodes;
};

class QORkyvMSJSAllConnectionsSet : public QORkyvMSJSConnectionsSet {
  QORVUXDeclareMetaClass(QORkyvMSJSAllConnectionsSet);
  QORVUXDeclarePool(QORkyvMSJSAllConnectionsSet);

 public:
  using QORkyvMSJSConnectionsSet::QORkyvMSJSConnectionsSet;
};

/// Those of a border that one surface leads to the border of another skin; or those of several borders, from which
/// surfaces lead to the line in their midst.
class QORkyvMSJSBlendConnectionsSet : public QORkyvMSJSConnectionsSet {
  QORVUXDeclareMetaClass(QORkyvMSJSBlendConnectionsSet);
  QORVUXDeclarePool(QORkyvMSJSBlendConnectionsSet);

 public:
  QORkyvMSJSBlendConnectionsSet(QORkyvMSJSContext* iContext, const QORMSJSSet<QORkyvMSJSConnection>& iConnections,
                                const QORMSJSSet<QORkyvMSJSConnection>& iFacing);
  const QORMSJSSet<QORkyvMSJSConnection>& GetFacingConnections() const { return _Facing; }
  /// As they are in the latest bodies of the skins.
  std::vector<QORSkinJoin::Border> GetBorders() const;
  void SetBarycentric() { _Barycentric = true; }

 private:
  static QORSkinJoin::Border BorderOf(const QORMSJSSet<QORkyvMSJSConnection>& iConnections);
  const QORMSJSSet<QORkyvMSJSConnection> _Facing;
  bool _Barycentric = false;
};
