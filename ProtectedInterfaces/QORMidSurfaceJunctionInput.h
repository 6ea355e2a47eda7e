#pragma once
#include <memory>
#include <vector>

#include "Base/ObjectModel.h"

#include "Topology/CellTables.h"

class QORRecordFields;

/// How a skin comes to a junction.
enum QORMSJSConnectionType {
  QORMSJSUndefined = -1,
  QORMSJSExtrapol = 0,     // its border goes on until it meets the others; two that never do get a surface between them
  QORMSJSBlendG0 = 1,      // a surface leads from its border to that of the other skin
  QORMSJSFill = 2,         // its border surrounds a hole that is to be closed
  QORMSJSBlendG1 = 3,      // as a blend, and leaves it smoothly
  QORMSJSBlendTarget = 4,  // what a blend leads to
};
enum QORMSJSGlobalMethod {
  QORMSJSAllExtrapol = -1,
  QORMSJSAllBlendEndsMain = 0,
  QORMSJSAllBlend = 1,
  QORMSJSEndsBlend = 2,
};

/// A place where skins of a mid-surface are to be joined: the borders that meet there, in their order round it.
/// Connections count from 1; the one after the last is the first again. Numbers of no connection are allowed
/// everywhere.
class QORExport QORMidSurfaceJunctionInput : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMidSurfaceJunctionInput);
  QORVUXDeclarePool(QORMidSurfaceJunctionInput);

 public:
  QORMidSurfaceJunctionInput() = default;
  /// Two borders that go on until they meet.
  QORMidSurfaceJunctionInput(const QORListPtrQOREdge iEdges[2], const double iLengths[2]);
  void SetCouple(const QORListPtrQOREdge iEdges[2], const double iLengths[2]);

  // At a position from 1; any other one: at the end. Surfaces lead between the main borders, and the others come to
  // them; where none is said to be main, all are that ask for a surface.
  void AddConnection(const QORListPtrQOREdge& iEdges, double iLength, QORMSJSConnectionType iType,
                     unsigned char iIsMain, int iPosition = -1);
  void AddConnection(int iPosition);
  /// A skin that others come to, wherever on these faces.
  void AddConnection(const QORListPtrQORFace& iFaces);
  void RemoveConnection(int i);
  int GetNbConnections() const { return int(_Connections.size()); }

  void SetConnectionEdges(int i, const QOREdgeHashTable& iEdges, unsigned char iAppend = 0);
  void SetConnectionFaces(int i, const QORFaceHashTable& iFaces, unsigned char iAppend = 0);
  void UpdateConnection(int i, const QORListPtrQOREdge& iEdges, double iLength, const QORListPtrQORFace& iFaces,
                        QORMSJSConnectionType iType, unsigned char iIsMain, unsigned char iAppend = 0);
  void SetConnectionType(int i, QORMSJSConnectionType iType);
  void SetExtrapolationLength(int i, double iLength);
  void SetMainConnection(int i, unsigned char iIsMain);

  const QOREdgeHashTable& GetConnectionEdges(int i) const;  // empty when there is no such connection
  const QORFaceHashTable& GetConnectionFaces(int i) const;
  void GetConnectionEdges(int i, QORListPtrQOREdge& ioEdges) const { GetConnectionEdges(i).ConvertToList(ioEdges); }
  void GetConnectionFaces(int i, QORListPtrQORFace& ioFaces) const { GetConnectionFaces(i).ConvertToList(ioFaces); }
  void GetAllConnectionEdges(QOREdgeHashTable& ioEdges) const;
  QORMSJSConnectionType GetConnectionType(int i) const;
  double GetExtrapolationLength(int i) const;
  unsigned char IsMainConnection(int i) const;

  static bool IsBlend(QORMSJSConnectionType iType) {
    return iType == QORMSJSBlendG0 || iType == QORMSJSBlendG1 || iType == QORMSJSBlendTarget;
  }
  bool IsExtrapolConnection(int i) const { return GetConnectionType(i) == QORMSJSExtrapol; }
  bool IsFillConnection(int i) const { return GetConnectionType(i) == QORMSJSFill; }
  bool IsBlendG1Connection(int i) const { return GetConnectionType(i) == QORMSJSBlendG1; }
  bool IsBlendTargetConnection(int i) const { return GetConnectionType(i) == QORMSJSBlendTarget; }
  bool IsBlendConnection(int i) const { return IsBlend(GetConnectionType(i)); }
  int GetNbExtrapolConnections() const { return Count(&QORMidSurfaceJunctionInput::IsExtrapolConnection); }
  int GetNbFillConnections() const { return Count(&QORMidSurfaceJunctionInput::IsFillConnection); }
  int GetNbBlendTargetConnections() const { return Count(&QORMidSurfaceJunctionInput::IsBlendTargetConnection); }
  int GetNbBlendConnections() const { return Count(&QORMidSurfaceJunctionInput::IsBlendConnection); }
  bool HasExtrapolConnections() const { return GetNbExtrapolConnections() > 0; }
  bool HasFillConnections() const { return GetNbFillConnections() > 0; }
  bool HasBlendTargetConnections() const { return GetNbBlendTargetConnections() > 0; }
  bool HasBlendConnections() const { return GetNbBlendConnections() > 0; }

  // The last connection also meets the first one.
  void SetCyclic(unsigned char iOn) { _Cyclic = iOn; }
  unsigned char IsCyclic() const { return _Cyclic; }
  // The skins touch each other already.
  void SetJunctionWithContact(unsigned char iOn) { _WithContact = iOn; }
  unsigned char IsJunctionWithContact() const { return _WithContact; }
  // 0: the borders go on to where they would meet, but their skins stay apart.
  void SetTrueJunction(unsigned char iOn) { _TrueJunction = iOn; }
  unsigned char IsTrueJunction() const { return _TrueJunction; }

  /// When both name the same borders in the same order, or one in the opposite one: a new input that asks for what both
  /// ask for, the caller's. Else null.
  QORMidSurfaceJunctionInput* IsEquivalentTo(const QORMidSurfaceJunctionInput& iOther) const;
  /// How older versions asked: inputs of which one has contact are two, and only lengths are merged. Mode 1: in the
  /// opposite order, 2: in either.
  unsigned char IsEquivalentTo_DEPRECATED(const QORMidSurfaceJunctionInput& iOther,
                                          QORMidSurfaceJunctionInput** oMerged = nullptr, short iMode = 0) const;

  void Dump(QORVUXOutput& ioOut) const;
  /// Layout 7. Older ones are read, too: up to 6 they know blends, fills and the rest only.
  void Describe(QORRecordFields& ioFields);

 private:
  struct QORMidSurfaceConnectionInput {
    double _ExtrapolationLength = 0;
    QOREdgeHashTable _Edges;
    QORFaceHashTable _Faces;
    QORMSJSConnectionType _Type = QORMSJSUndefined;
    unsigned char _Main = 0;
  };
  using Connection = QORMidSurfaceConnectionInput;
  const Connection* Find(int i) const;
  Connection* Find(int i) { return const_cast<Connection*>(std::as_const(*this).Find(i)); }
  Connection& Insert(int iPosition);
  int Count(bool (QORMidSurfaceJunctionInput::*iIs)(int) const) const;
  bool HasBordersOf(const QORMidSurfaceJunctionInput& iOther, bool iReversed) const;
  QORMidSurfaceJunctionInput* IsEquivalentTo_aux(const QORMidSurfaceJunctionInput& iOther, bool iReversed) const;
  void SetGlobalResolutionMethod(QORMSJSGlobalMethod iMethod);
  void DescribeConnection(QORRecordFields& ioFields, Connection& ioConnection);
  void TakeOldTypes();

  std::vector<Connection> _Connections;
  unsigned char _Cyclic = 0, _WithContact = 0, _TrueJunction = 1;
};
QORDeclareListPtr(QORMidSurfaceJunctionInput);
