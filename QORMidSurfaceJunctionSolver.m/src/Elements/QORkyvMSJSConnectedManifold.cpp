#include "QORkyvMSJSConnectedManifold.h"

#include "Base/Trace.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "Topology/Objects.h"

using Manifold = QORkyvMSJSConnectedManifold;
QORVUXImplementMetaClass(QORkyvMSJSIntersection, QORkyvMSJSAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSConnectedManifold, QORkyvMSJSConnectedElement);

Manifold::QORkyvMSJSConnectedManifold(QORkyvMSJSContext* iContext,
                                      const QORMSJSSet<QORkyvMSJSConnectedMinimalSkin>& iMinimalSkins,
                                      const QORMSJSSet<QORkyvMSJSBlendConnectionsSet>& iBlendConnectionsSets)
    : QORkyvMSJSConnectedElement(iContext, QORkyvMSJSContext::ConnectedManifold),
      _MinimalSkins(iMinimalSkins),
      _BlendConnectionsSets(iBlendConnectionsSets) {
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) AddChild(skin);
}

Manifold::~QORkyvMSJSConnectedManifold() {
  for (QORPersistentBody* body : {_ManifoldBody, _SimplifiedManifoldBody})
    QORMSJSTopoUtil::RemoveIntermediateBody(_Context, body);
}

long Manifold::BuildManifoldBody() {
  QORListPtrQORPersistentBody inputs;
  QORListPtrQORBody skins;
  QORMSJSSet<QORkyvMSJSConnection> bridged;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins) {
    inputs.Append(skin->GetWorkingBody());
    skins.Append(skin->GetWorkingBody()->GetBody());
  }
  QORSkinJoin join(_Context->GetFactory(), QORTopData(_Context->GetSoftwareConfiguration()), skins);
  join.SetSimplify(false);  // a step of its own, which may be switched off
  for (QORkyvMSJSBlendConnectionsSet* set : _BlendConnectionsSets) {
    join.Bridge(set->GetBorders());
    bridged.Insert(set->GetConnections());
    bridged.Insert(set->GetFacingConnections());
  }
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (const auto& growth : skin->GetExtrapolEdges(bridged)) {
      QORListPtrQOREdge edge;
      edge.Append(growth.edge);
      join.Grow(edge, growth.length);
    }
  const long code = _Context->GetPersistentCellInfra().RunTopOperator(&join, inputs, _ManifoldBody, _Context);
  SetConnectionStatuses(join);
  if (_ManifoldBody) TakeResult(join);
  return _ManifoldBody ? code : E_FAIL;
}

// A connection is well when nearly all of its border has reached another skin. What misses at its ends is the play that
// neighbouring borders have at a corner.
void Manifold::SetConnectionStatuses(const QORSkinJoin& iJoin) {
  constexpr double kAll = 0.98, kNothing = 0.02;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (QORkyvMSJSConnection* connection : skin->GetConnections()) {
      if (connection->IsFaceConnection() || connection->GetStatus() != QORMSJSNotRun) continue;
      double reached = 0, whole = 0;
      for (QOREdge* edge : connection->GetEdges()) {
        reached += iJoin.GetShare(edge) * edge->GetLength();
        whole += edge->GetLength();
      }
      const bool isThere = _ManifoldBody && whole > 0;
      connection->SetStatus(!isThere || reached < kNothing * whole ? QORMSJSFailed
                            : reached < kAll * whole               ? QORMSJSPartial
                                                                   : QORMSJSOK);
    }
}

void Manifold::TakeResult(const QORSkinJoin& iJoin) {
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  for (QOREdge* seam : iJoin.GetSeams()) {
    QORListPtrQORCell around;
    QORListPtrQORFace faces;
    seam->GetBoundedCells(_ManifoldBody->GetBody(), around);
    for (QORCell* face : around) faces.AppendUnique(face->CastToFace());
    _Intersections.push_back(
        new QORkyvMSJSIntersection(_Context, infra.CreatePersistentEdge(_ManifoldBody, seam), faces));
  }
  for (QOREdge* edge : iJoin.GetLateral()) _LateralEdges.Append(infra.CreatePersistentEdge(_ManifoldBody, edge));
  QORMSJSSet<QORkyvMSJSJunction> junctions;
  for (QORkyvMSJSConnectedMinimalSkin* skin : _MinimalSkins)
    for (QORkyvMSJSConnection* connection : skin->GetConnections()) junctions.Insert(connection->GetJunction());
  for (QORkyvMSJSJunction* junction : junctions) junction->ComputeJunctionWire(_ManifoldBody, iJoin.GetSeams());
}

long Manifold::Simplify() {
  return _ManifoldBody ? QORMSJSOpeUtil::RunSimplify(_Context, _ManifoldBody, _SimplifiedManifoldBody) : E_FAIL;
}

void Manifold::PutDebugNames() const {
  QORMSJSTopoUtil::PutDebugName(_Context, _ManifoldBody, "Manifold", GetNumber());
  QORMSJSTopoUtil::PutDebugName(_Context, _SimplifiedManifoldBody, "SimplifiedManifold", GetNumber());
}

void Manifold::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  QORMSJSDumpList(ioOut, "  Minimal Skins :", _MinimalSkins);
  if (_ManifoldBody) ioOut << "  Manifold Body : " << QORVUXName(_ManifoldBody->GetBody());
  if (_SimplifiedManifoldBody) ioOut << " " << QORVUXName(_SimplifiedManifoldBody->GetBody());
  if (_ManifoldBody) ioOut << "\n";
  QORMSJSDumpList(ioOut, "  Intersections :", _Intersections);
}

void QORkyvMSJSIntersection::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Intersection between : " << _Faces << "\n";
}
