// Which edges are sharp, which ones go on into each other, and where that leaves vertices that fillets cannot close.
#include "PliesRibbons.h"

#include <memory>
#include <unordered_set>

#include "Base/Error.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Propagation.h"
#include "QORAutoFilletMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

// Prepares a body for filleting: it finds the sharp edges, joins them into ribbons and picks out
// vertices where ribbons meet in a special way. StartPlies fills a PliesState with the body, the
// spread faces and edges and the sharp edges, and BuildRibbons works from that state. It fills a
// QORFOPNet, which FindSpecialVertices then searches. The net owns its ribbons and vertices and
// deletes them here, so pointers to them must not outlive it.
QORFOPNet::~QORFOPNet() {
  for (QORFOPRibbon* ribbon : ribbons) delete ribbon;
  for (QORFOPVertex* vertex : vertices) delete vertex;
}

// ------------------------------------------------------------------ the start

namespace {

QORListPtrQORFace PropagateKeepFaces(const PliesPlace& iPlace, QORBody* iBody, const QORListPtrQORFace& iFaces) {
  // Starts as a copy of the given faces, which is also the answer when there are none to spread.
  QORListPtrQORFace faces = iFaces;
  if (!faces.Size()) return faces;
  const std::unique_ptr<QORTopPropagationFace> propagation(
      QORCreatePropagationFace(iPlace.factory, iPlace.Data(), iBody, iFaces));
  propagation->Run();
  propagation->GetResultFaces(faces);
  // Only the faces are wanted, so a body that the propagation made is taken out of the factory
  // again.
  if (QORBody* const body = propagation->GetResult()) iPlace.factory->Remove(body, 1);
  faces.RemoveDuplicates();
  return faces;
}

/// One chain grows from one start, so each edge that no chain has reached yet starts its own.
QORListPtrQOREdge SpreadEdges(const PliesPlace& iPlace, QORBody* iBody, const QORListPtrQOREdge& iEdges) {
  QORListPtrQOREdge edges;
  for (QOREdge* edge : iEdges) {
    if (edges.Locate(edge)) continue;
    QORListPtrQORCell start, chain;
    start.Append(edge);
    const std::unique_ptr<QORTopPropagationEdge> propagation(
        QORCreatePropagationEdge(iPlace.factory, iPlace.Data(), iBody, start, 1));
    propagation->Run();
    propagation->GetResult(chain);
    // Chains may overlap; an edge in two of them is still listed once.
    for (QORCell* cell : chain) edges.AppendUnique(cell->CastToEdge());
  }
  return edges;
}

}  // namespace

PliesState StartPlies(const PliesPlace& iPlace, const PliesSettings& iSettings) {
  PliesState state;
  // The order matters: the analysis reads the body and the kept faces from the state, and would
  // list edges of kept faces if these were filled in later. The true marks the body as the
  // caller's own, which makes the analysis stricter.
  state.body = QORVUXCheck(iSettings.body);
  state.keepFaces = PropagateKeepFaces(iPlace, state.body, iSettings.keepFaces);
  state.slopeEdges = SpreadEdges(iPlace, state.body, iSettings.slopeEdges);
  state.sharp = AnalyseSharpEdges(iPlace, state, true);
  return state;
}

// ------------------------------------------------------------------ sharp edges

PliesSharpEdges AnalyseSharpEdges(const PliesPlace& iPlace, const PliesState& iState, bool iIsGiven) {
  QORBody* const body = iState.body;
  // Edges are left out for two reasons: the state names them itself, or they bound a kept face.
  QORListPtrQOREdge excluded = iState.edgesNotToFillet;
  QORTopTools::GetAllEdges(iState.keepFaces, excluded);
  const std::unordered_set<const QOREdge*> kept(excluded.begin(), excluded.end());
  PliesSharpEdges edges;
  QORListPtrQORCell cells;
  body->GetCells(1, cells);
  for (QORCell* cell : cells) {
    QOREdge* const edge = cell->CastToEdge();
    if (kept.count(edge)) continue;
    QORShell* const shell = QORTopTools::GetShell(body, edge);
    if (!shell) {
      // An edge outside every shell is an error in a given body; in another one it is noted and
      // skipped.
      if (iIsGiven) QORFail(QORFilletNonManifold, iPlace.factory, edge);
      edges.nonManifold.Append(edge);
      continue;
    }
    QORFace* faces[2];
    const int count = QORTopTools::GetBnddFacesOnShell(edge, shell, body, faces, 2);
    // More than two faces make the edge non-manifold, while a single one is a border and is passed
    // over without a note. Only a pair of faces can be compared for sharpness.
    if (count > 2) edges.nonManifold.Append(edge);
    if (count != 2) continue;
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(iPlace.configuration, edge, faces[0], faces[1], sharpness, nullptr, shell);
    if (sharpness.kind != 1) continue;
    edges.all.Append(edge);
    (sharpness.convexity == 1 ? edges.convex : edges.concave).Append(edge);
  }
  return edges;
}

// ------------------------------------------------------------------ ribbons

namespace {

/// Vertices at which faces end that are rounded: the border of the body, and that of the kept faces.
std::unordered_set<const QORVertex*> FindBorder(const PliesState& iState) {
  QORListPtrQORFace faces = iState.body->GetFaces();
  faces.Remove(iState.keepFaces);
  QORListPtrQOREdge border;
  QORGMLumoShapeUtilities::GetBorders(faces, border);
  std::unordered_set<const QORVertex*> vertices;
  for (QOREdge* edge : border) vertices.insert({edge->GetStartVertex(), edge->GetEndVertex()});
  return vertices;
}

}  // namespace

void BuildRibbons(const PliesPlace& iPlace, const PliesState& iState, QORFOPNet& oNet) {
  const std::unordered_set<const QORVertex*> border = FindBorder(iState);
  // The search comes first so that ribbons meeting at a place share one QORFOPVertex. The net owns
  // a new one as soon as it is appended, even if building the ribbon then fails.
  const auto vertexAt = [&](QORVertex* place) {
    for (QORFOPVertex* vertex : oNet.vertices)
      if (vertex->GetVertex() == place) return vertex;
    oNet.vertices.Append(new QORFOPVertex(iState.body, QORVUXCheck(place), border.count(place)));
    return oNet.vertices[oNet.vertices.Size()];
  };
  // Edges already in a ribbon. They are marked here and not removed from the sharp edges, because
  // that list also limits where each chain may go.
  std::unordered_set<const QOREdge*> taken;
  const auto buildFrom = [&](QOREdge* edge) {
    QORListPtrQORCell start, chain;
    start.Append(edge);
    // Among the sharp edges only: a chain must not go on along a face that is to be kept.
    const std::unique_ptr<QORTopPropagationEdge> propagation(
        QORCreatePropagationEdge(iPlace.factory, iPlace.Data(), iState.body, start, 1, &iState.sharp.all));
    propagation->Run();
    propagation->GetResult(chain);
    QORTopSharpness sharpness;
    propagation->GetSharpness(sharpness);
    QORListPtrQOREdge edges;
    for (QORCell* cell : chain) edges.Append(cell->CastToEdge());
    QORFOPVertex* const first = vertexAt(propagation->GetStartVertex());
    QORFOPVertex* const last = vertexAt(propagation->GetEndVertex());
    // The sign is 1 for a convex chain and -1 otherwise, taken once for the whole chain.
    oNet.ribbons.Append(new QORFOPRibbon(iState.body, edges, first, last, sharpness.convexity == 1 ? 1 : -1));
    // Marked last, so a failure before this point leaves the edges of the chain free for another
    // start.
    taken.insert(edges.begin(), edges.end());
  };
  for (QOREdge* edge : iState.sharp.all) {
    if (taken.count(edge)) continue;
    // An error costs only this start: it is written to the trace and the loop goes on. If the
    // chain from the first of three edges fails, the second still gets its try and may take the
    // first along.
    if (const auto error = QORTry([&] { buildFrom(edge); }))
      iPlace.trace << "No chain from an edge: " << error->GetShortMessage() << "\n";
  }
  // Collected after the loop, since an edge whose own start failed may have been taken by a later
  // chain.
  for (QOREdge* edge : iState.sharp.all)
    if (!taken.count(edge)) oNet.left.Append(edge);
  // Both calls work on the whole list of ribbons, so they wait until the last one is in.
  QORFOPRibbon::SetCommonCentre(oNet.ribbons);
  oNet.ribbons.QuickSort(&QORFOPRibbon::Compare);
}

// ------------------------------------------------------------------ vertices for patches

QORListPtrQORVertex FindSpecialVertices(const PliesPlace& iPlace, const QORFOPNet& iNet, double iRadius) {
  QORListPtrQORVertex four, others;
  for (QORFOPRibbon* ribbon : iNet.ribbons) {
    const auto vertexAt = [&](int end) { return ribbon->GetVertex(end)->GetVertex(); };
    for (int end : {0, 1})
      if (ribbon->IsSixRibbonEnd(end)) others.AppendUnique(vertexAt(end));
    // The lookup precedes the check, so a vertex accepted from one ribbon is not checked again
    // from another. The same iRadius serves every vertex.
    for (int end : {0, 1})
      if (ribbon->IsCrossingEnd(end) && !four.Locate(vertexAt(end)) &&
          ribbon->GetVertex(end)->CheckFourRibbons(iRadius, iPlace.configuration))
        four.Append(vertexAt(end));
    for (int end : {0, 1})
      if (ribbon->GetVertex(end)->IsComplex() && !four.Locate(vertexAt(end))) others.AppendUnique(vertexAt(end));
  }
  // Vertices with four ribbons lead the result and the others follow, each group in the order in
  // which the ribbons reached it.
  four.Append(others);
  return four;
}
