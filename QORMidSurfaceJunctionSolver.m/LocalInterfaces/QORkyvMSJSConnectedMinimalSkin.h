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
  QORPersistentBody* GetResultBody() const override { return GetWorkingBody(); }
  void PutDebugNames() const override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

  void AddConnection(QORkyvMSJSConnection* iConnection) { _Connections.Insert(iConnection); }
  const QORMSJSSet<QORkyvMSJSConnection>& GetConnections() const { return _Connections; }
  QORPersistentBody* GetInitialBody() const { return _InitialBody; }
  QORPersistentBody* GetWorkingBody() const {  // the latest
    return _FilledBody ? _FilledBody : _ExtrapolatedBody ? _ExtrapolatedBody : _InitialBody;
  }

  // Steps of the run.
  /// Connections whose edges others want as well: blends of a border that has to go on, and fills of one.
  void FindOverlappingConnections(QORMSJSSet<QORkyvMSJSConnection>& ioBlends,
                                  QORMSJSSet<QORkyvMSJSConnection>& ioFills) const;
  void BuildConnectionNodes();
  /// Borders without a partner go on by their length, and stay so. 1: there are none.
  long Extrapolate();
  /// Closes the holes that its fill connections surround. 1: there are none.
  long Fill();

  struct Growth {
    QOREdge* edge;
    double length;
  };
  /// The border edges that have to go on, and how far; without those of the given connections.
  std::vector<Growth> GetExtrapolEdges(const QORMSJSSet<QORkyvMSJSConnection>& iBridged) const;

 private:
  double LengthOver(QORkyvMSJSConnection& iConnection, QOREdge* iEdge) const;

  QORMSJSSet<QORkyvMSJSConnection> _Connections;
  QORMSJSSet<QORkyvMSJSAllConnectionsSet> _AllConnectionsSets;
  QORMSJSSet<QORkyvMSJSConnectionNode> _Nodes;
  QORPersistentBody *const _InitialBody, *_ExtrapolatedBody = nullptr, *_FilledBody = nullptr;
};
