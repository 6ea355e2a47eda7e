#pragma once
#include <map>

#include "QORkyvMSJSConnectionsSet.h"

/// One of the skins to be joined, with the stretches of its border that have to come to junctions.
class QORkyvMSJSConnectedMinimalSkin : public QORkyvMSJSConnectedElement {
  QORVUXDeclareMetaClass(QORkyvMSJSConnectedMinimalSkin);
  QORVUXDeclarePool(QORkyvMSJSConnectedMinimalSkin);

 public:
  QORkyvMSJSConnectedMinimalSkin(QORkyvMSJSContext* iContext, QORPersistentBody* iSkin);
  ~QORkyvMSJSConnectedMinimalSkin() override;
  QORkyvMSJSConnectedMinimalSkin* GetAsConnectedMinimalSkin() override { return this; }
  QORPersistentBody* GetResultBody() const override { return GetBaseBody(); }
  void PutDebugNames() const override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  void AddConnection(QORkyvMSJSConnection* iConnection) { _Connections.Insert(iConnection); }
  const QORMSJSSet<QORkyvMSJSConnection>& GetConnections() const { return _Connections; }
  const QORMSJSSet<QORkyvMSJSConnectionNode>& GetNodes() const { return _Nodes; }
  /// Whether a junction brings it to this one; a real one also ties them together.
  bool IsConnectedTo(const QORkyvMSJSConnectedMinimalSkin* iSkin, bool iReally = false) const;
  /// Whether a corner of its border lies between those that come to these two.
  bool HasNodeBetween(const QORkyvMSJSConnectedMinimalSkin* iOne, const QORkyvMSJSConnectedMinimalSkin* iOther) const;

  // What the steps have made of it so far: before it has grown, before its holes are closed, the latest.
  QORPersistentBody* GetInitialBody() const { return _InitialBody; }
  QORPersistentBody* GetUnextendedBody() const { return _SubdividedBody ? _SubdividedBody : _InitialBody; }
  QORPersistentBody* GetExtendedBody() const { return _ExtrapolatedBody ? _ExtrapolatedBody : GetUnextendedBody(); }
  QORPersistentBody* GetBaseBody() const { return _FilledBody ? _FilledBody : GetExtendedBody(); }

  // Steps of the run.
  /// Edges from which surfaces of several junctions are to lead.
  void ComputeEdgesToSubdivide();
  /// Each of these junctions gets the part before which its other border lies. 1: there is nothing to part.
  long SubdivideConnectionEdges();
  /// Connections whose edges others want as well: blends and fills of a border that has to go on, and blends of a hole
  /// that is to be filled.
  void FindOverlappingConnections(QORMSJSSet<QORkyvMSJSConnection>& ioBlends, QORMSJSSet<QORkyvMSJSConnection>& ioFills,
                                  QORMSJSSet<QORkyvMSJSConnection>& ioFilledBlends) const;
  void BuildConnectionNodes();
  /// Borders without a partner go on by their length, and stay so. 1: there are none.
  long Extrapolate();
  /// Closes the holes that its fill connections surround. 1: there are none.
  long Fill();

  struct Growth {
    QOREdge* edge;
    double length;
    const QORkyvMSJSConnection* connection;
  };
  /// The border edges that have to go on, and how far; without those of the given connections.
  std::vector<Growth> GetExtrapolEdges(const QORMSJSSet<QORkyvMSJSConnection>& iBridged) const;

 private:
  struct Claim;
  std::vector<Claim> GetClaims(QOREdge* iEdge, const QORMSJSSet<QORkyvMSJSConnection>& iConnections) const;
  double LengthOver(QORkyvMSJSConnection& iConnection, QOREdge* iEdge) const;
  void PropagateExtrapolEdgesAtMultiJunctions(std::vector<Growth>& ioGrowths) const;

  QORMSJSSet<QORkyvMSJSConnection> _Connections;
  QORMSJSSet<QORkyvMSJSAllConnectionsSet> _AllConnectionsSets;
  QORMSJSSet<QORkyvMSJSConnectionNode> _Nodes;
  std::vector<std::pair<QOREdge*, QORMSJSSet<QORkyvMSJSConnection>>> _EdgesToSubdivide;
  QORPersistentBody *const _InitialBody, *_SubdividedBody = nullptr, *_ExtrapolatedBody = nullptr,
                                         *_FilledBody = nullptr;
};
