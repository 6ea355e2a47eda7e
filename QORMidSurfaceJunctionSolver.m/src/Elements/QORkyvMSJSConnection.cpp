/*
 * Describes one border of a skin, what it faces and the junction it belongs to. The border is kept
 * as persistent edges and looked up again in whichever body is asked for, so it can be followed
 * while the skin's body changes. The distance to the facing border is worked out on demand and
 * shared by both sides. Once a status is set, the border's length becomes its weight in the
 * success rate.
 */
#include "QORkyvMSJSConnection.h"

#include <cmath>

#include "Base/Trace.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORMSJSOpeUtil.h"
#include "QORMSJSTopoUtil.h"
#include "QORkyvMSJSConnectedMinimalSkin.h"
#include "QORkyvMSJSConnectionsSet.h"
#include "QORkyvMSJSJunction.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

using Connection = QORkyvMSJSConnection;
QORVUXImplementMetaClass(QORkyvMSJSConnection, QORkyvMSJSAlgoElt);

// An infinite or NaN length becomes 0, which the skin's GetExtrapolEdges takes as not given and
// replaces by a length it works out itself.
Connection::QORkyvMSJSConnection(QORkyvMSJSContext* iContext, QORkyvMSJSConnectedMinimalSkin* iSkin,
                                 const QORListPtrQORPersistentEdge& iEdges, const QORListPtrQORPersistentFace& iFaces,
                                 double iLength, bool iIsHoleToFill)
    : QORkyvMSJSAlgoElt(iContext, QORkyvMSJSContext::Connection),
      _ParentSkin(iSkin),
      _ConnectionEdges(iEdges),
      _ConnectionFaces(iFaces),
      _ExtrapolationLength(std::isfinite(iLength) ? iLength : 0),
      _HoleToFill(iIsHoleToFill) {}

void Connection::SetAssociatedSkin(QORkyvMSJSConnectedMinimalSkin* iSkin, Connection* iConnection) {
  _AssociatedSkin = iSkin;
  _AssociatedConnection = iConnection;
}

// Edges belong to one body, so lists fetched from different bodies must not be mixed or compared.
QORListPtrQOREdge Connection::GetEdgesIn(QORPersistentBody* iBody) const {
  QORListPtrQOREdge edges;
  _Context->GetPersistentCellInfra().GetListOfPersistentEdgesRepresentation(GetConnectionEdges(), iBody, edges);
  return edges;
}
QORListPtrQOREdge Connection::GetConnectionWire() const { return GetEdgesIn(_ParentSkin->GetBaseBody()); }

bool Connection::IsConnectionWireClosed() const { return QORMSJSTopoUtil::IsClosedWire(GetConnectionWire()); }

void Connection::SetSubdividedConnectionEdges(const QORListPtrQORPersistentEdge& iEdges) {
  _SubdividedConnectionEdges = iEdges;
  // The border has changed, so the distance is marked as unknown, and GetAssociatedDistance
  // measures it again.
  _AssociatedDistance = -1;
}

bool Connection::IsBlendConnection() const { return _Junction && _Junction->IsBlendConnection(this); }
bool Connection::IsG1BlendConnection() const { return _Junction && _Junction->IsG1Connection(this); }

double Connection::GetLength() const {
  return QORMSJSOpeUtil::ComputeEdgesLength(GetEdgesIn(_ParentSkin->GetUnextendedBody()));
}

// A negative value means not measured yet. The gap is multiplied by M_SQRT1_2, so 10 becomes 7.07,
// and is stored on both sides to save the second measurement. A negative gap is stored as 0.
// Without an associated connection the result is 0 and nothing is stored, so a later call can
// still measure.
double Connection::GetAssociatedDistance() {
  if (_AssociatedDistance < 0 && _AssociatedConnection) {
    const double gap =
        QORMSJSOpeUtil::ComputeDistance(_Context, GetConnectionWire(), _AssociatedConnection->GetConnectionWire());
    _AssociatedDistance = std::max(0., gap) * M_SQRT1_2;
    _AssociatedConnection->_AssociatedDistance = _AssociatedDistance;
  }
  return std::max(0., _AssociatedDistance);
}

int Connection::GetNbDisconnectedComponents() const {
  QORPersistentBody* const skin = _ParentSkin->GetUnextendedBody();
  QORListPtrListPOfQOREdge chains;
  QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(skin->GetBody(), GetEdgesIn(skin), chains);
  for (QORListPtrQOREdge* chain : chains) delete chain;
  // One chain or none gives 0, so a result other than 0 means a broken border: three chains give
  // 3.
  return chains.Size() > 1 ? chains.Size() : 0;
}

int Connection::GetNbConnectionsOnSameJunction() const {
  if (!_ConnectionsSet || !_Junction) return 1;
  // The count takes in this connection itself when the set holds it.
  return int(std::ranges::count_if(_ConnectionsSet->GetConnections(),
                                   [this](const Connection* other) { return other->_Junction == _Junction; }));
}

// Splits the load between connections of one junction: a length of 30 with three of them gives a
// weight of 10. A weight already set is kept, and std::max guards against dividing by 0.
void Connection::ComputeSuccessRate() {
  if (GetStatus() != QORMSJSNotRun && _LinearWeight == 0)
    SetLinearWeight(GetLength() / std::max(1, GetNbConnectionsOnSameJunction()));
}

void Connection::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvMSJSAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  ioOut << "  Parent Skin : " << QORkyvObjName(_ParentSkin) << "\n  Associated Skin : ";
  if (_AssociatedSkin)
    ioOut << QORkyvObjName(_AssociatedSkin) << " " << QORkyvObjName(_AssociatedConnection) << "\n";
  else
    ioOut << "NONE\n";
  ioOut << "  Extrapolation length : " << _ExtrapolationLength << "\n";
  QORPersistentCellInfra& infra = _Context->GetPersistentCellInfra();
  QORListPtrQOREdge edges, parts;
  QORListPtrQORFace faces;
  // The original edges are looked up in the initial body, but the subdivided ones in the
  // unextended body, where the cut pieces were named.
  infra.GetListOfPersistentEdgesRepresentation(_ConnectionEdges, _ParentSkin->GetInitialBody(), edges);
  infra.GetListOfPersistentFacesRepresentation(_ConnectionFaces, _ParentSkin->GetInitialBody(), faces);
  infra.GetListOfPersistentEdgesRepresentation(_SubdividedConnectionEdges, _ParentSkin->GetUnextendedBody(), parts);
  QORMSJSDumpCells(ioOut, "  Connection Edges :", edges);
  QORMSJSDumpCells(ioOut, "  Connection Faces :", faces);
  QORMSJSDumpCells(ioOut, "  Subdivided Connection Edges :", parts);
  if (const int count = GetNbDisconnectedComponents())
    ioOut << "  Disconnected : " << count << " connected components\n";
  ioOut << "  Junction : " << QORkyvObjName(_Junction) << "\n";
  if (!_Nodes.empty()) QORMSJSDumpList(ioOut, "  Connection Nodes :", _Nodes);
  if (_HoleToFill) ioOut << "  Hole to fill : TRUE\n";
}
