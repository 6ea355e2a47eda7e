#pragma once
#include <memory>

#include "QORkyvMSJSConnectedMinimalSkin.h"
#include "QORkyvMSJSJunction.h"

/// An edge at which skins of a joined body meet.
class QORkyvMSJSIntersection : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSIntersection);
  QORVUXDeclarePool(QORkyvMSJSIntersection);

 public:
  QORkyvMSJSIntersection(QORkyvMSJSContext* iContext, QORPersistentEdge* iWire, const QORListPtrQORFace& iFaces)
      : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::Intersection), _Wire(iWire), _Faces(iFaces) {}
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  QORPersistentEdge* GetResultWire() const { return _Wire; }

 private:
  QORPersistentEdge* const _Wire;
  const QORListPtrQORFace _Faces;  // of the joined body, round the edge
};

/// Skins that junctions hold together. They become one body: borders go on, surfaces lead from border to border, all
/// cut each other, and what reaches too far goes again.
class QORkyvMSJSConnectedManifold : public QORkyvMSJSConnectedElement {
  QORVUXDeclareMetaClass(QORkyvMSJSConnectedManifold);
  QORVUXDeclarePool(QORkyvMSJSConnectedManifold);

 public:
  QORkyvMSJSConnectedManifold(QORkyvMSJSContext* iContext,
                              const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>& iMinimalSkins,
                              const QORMSJSSet<QORkyvMSJSBlendConnectionsSet>& iBlendConnectionsSets);
  ~QORkyvMSJSConnectedManifold() override;
  QORkyvMSJSConnectedManifold* GetAsConnectedManifold() override { return this; }
  QORPersistentBody* GetResultBody() const override {
    return _SimplifiedManifoldBody ? _SimplifiedManifoldBody : _FilledBody ? _FilledBody : _ManifoldBody;
  }
  void PutDebugNames() const override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>& GetMinimalSkins() const { return _MinimalSkins; }

  // Steps of the run.
  long BuildManifoldBody();
  /// Closes the gaps in the midst of surfaces that end at each other. 1: there are none.
  long Fill(const QORMSJSSet<QORkyvMSJSMultiJunction>& iMultiJunctions);
  long Simplify();

  const QORMSJSSet<QORkyvMSJSIntersection>& GetIntersections() const { return _Intersections; }
  /// Free edges of the surfaces that lead from border to border.
  const QORListPtrQORPersistentEdge& GetLateralEdges() const { return _LateralEdges; }

 private:
  std::unique_ptr<class QORSkinJoin> Join(long& oCode);
  bool BlendWhatDoesNotMeet(const class QORSkinJoin& iJoin);
  void ComputeIntersections(const class QORSkinJoin& iJoin);
  void SetConnectionsStatus(const class QORSkinJoin& iJoin);

  const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin> _MinimalSkins;
  QORMSJSSet<QORkyvMSJSBlendConnectionsSet> _BlendConnectionsSets;
  QORPersistentBody *_ManifoldBody = nullptr, *_FilledBody = nullptr, *_SimplifiedManifoldBody = nullptr;
  QORMSJSSet<QORkyvMSJSIntersection> _Intersections;
  QORListPtrQORPersistentEdge _LateralEdges;
};
