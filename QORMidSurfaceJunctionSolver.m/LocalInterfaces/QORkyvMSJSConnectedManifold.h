#pragma once
#include <map>
#include <memory>

#include "QORkyvMSJSConnectedMinimalSkin.h"
#include "QORkyvMSJSJunction.h"

/// An edge at which skins of a joined body meet.
class QORkyvMSJSIntersection : public QORkyvMSJSAlgoElt {
  QORVUXDeclareMetaClass(QORkyvMSJSIntersection);
  QORVUXDeclarePool(QORkyvMSJSIntersection);

 public:
  using Skins = QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>;
  QORkyvMSJSIntersection(QORkyvMSJSContext* iContext, QORPersistentEdge* iWire, QOREdge* iEdge, const Skins& iSkins)
      : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::Intersection), _Wire(iWire), _Edge(iEdge), _Skins(iSkins) {}
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  QORPersistentEdge* GetResultWire() const { return _Wire; }

 private:
  QORPersistentEdge* const _Wire;
  QOREdge* const _Edge;  // of the joined body
  const Skins _Skins;    // that lie round it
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
  /// The same in as many bodies as its skins are tied to.
  QORListPtrQORPersistentBody GetResultBodies() const;
  void PutDebugNames() const override;
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;
  const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>& GetMinimalSkins() const { return _MinimalSkins; }

  // Steps of the run.
  long BuildManifoldBody();
  /// Closes the gaps in the midst of surfaces that end at each other. 1: there are none.
  long Fill(const QORMSJSSet<QORkyvMSJSMultiJunction>& iMultiJunctions);
  long Simplify();
  /// Skins that only junctions hold together which are said to be none become bodies of their own, unless they have
  /// touched before.
  using SkinPair = std::pair<QORkyvMSJSConnectedMinimalSkin*, QORkyvMSJSConnectedMinimalSkin*>;
  void PartWhatIsNotTied(const std::vector<SkinPair>& iTouching);

  const QORMSJSSet<QORkyvMSJSIntersection>& GetIntersections() const { return _Intersections; }
  /// Free edges of the surfaces that lead from border to border.
  const QORListPtrQORPersistentEdge& GetLateralEdges() const { return _LateralEdges; }

 private:
  std::unique_ptr<class QORSkinJoin> Join(long& oCode);
  bool BlendWhatDoesNotMeet(const class QORSkinJoin& iJoin);
  void ComputeIntersections(const class QORSkinJoin& iJoin);
  void SetConnectionsStatus(const class QORSkinJoin& iJoin);
  using Owners = std::map<QORCell*, QORkyvMSJSConnectedMinimalSkin*, QORCellLess>;  // of faces
  Owners FindOwners(QORPersistentBody* iJoined, const QORListPtrQOREdge& iSeams) const;

  const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin> _MinimalSkins;
  QORMSJSSet<QORkyvMSJSBlendConnectionsSet> _BlendConnectionsSets;
  QORPersistentBody *_ManifoldBody = nullptr, *_FilledBody = nullptr, *_SimplifiedManifoldBody = nullptr;
  QORListPtrQORPersistentBody _Parts;
  QORMSJSSet<QORkyvMSJSIntersection> _Intersections;
  QORListPtrQORPersistentEdge _LateralEdges;
};
