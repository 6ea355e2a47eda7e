// Which edges are sharp, which ones go on into each other, and where that leaves vertices that fillets cannot close.
#include <unordered_set>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Propagation.h"
#include "Persistence/RibObject.h"
#include "PliesTools.h"
#include "QORTopAutoFilletOnPliesImpl.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

// Sorts the edges of a body into convex, concave and non-manifold ones, chains the sharp ones into
// ribbons, and picks vertices where ribbons meet in a special way. Kept faces and slope edges are
// spread over their neighbours by propagation, and the results stay in members for later steps.
// AnalyseSharpEdges fills a SharpEdges, BuildRibbons turns its edges into a QORFOPNet, and
// FindSpecialVertices searches that net. The analysis leaves out the edges of kept faces only as
// far as PropagateKeepFaces has already filled its list.
void plies::RaiseNonManifold(const QORListPtrQOREdge& iEdges) {
  auto* error = new QORTopOpInError("TopOpInAutoFilletNonManifold_ERR_8061", catalogue);
  QORListPtrQORVUXDiagnosis diagnoses;
  for (QOREdge* edge : iEdges) {
    auto* diagnosis = new QORVUXDiagnosis(error->GetKey(), catalogue);
    diagnosis->SetLocation(QORTopTools::CreateBodyMonoWireMonoEdge(edge->GetFactory(), edge));
    diagnoses.Append(diagnosis);
  }
  error->SetDiagnosisList(diagnoses);
  QORError::Throw(error);
}

// On return both entries of oFaces are filled: an edge without a shell, or with a number of faces
// other than two, ends in the throw below. A border edge with one face therefore raises the same
// error as an edge with three.
void plies::GetSideFaces(QORBody* iBody, QOREdge* iEdge, QORFace* oFaces[2]) {
  QORShell* const shell = QORTopTools::GetShell(iBody, iEdge);
  if (shell && QORTopTools::GetBnddFacesOnShell(iEdge, shell, iBody, oFaces, 2) == 2) return;
  QORListPtrQOREdge place;
  place.Append(iEdge);
  RaiseNonManifold(place);
}

// Edges of kept faces count here too, unlike in AnalyseSharpEdges, so the two can give different
// numbers for one body. An edge with one face, or with three, is passed over without an error.
int plies::CountSharpEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  int count = 0;
  for (QORCell* edge : edges) {
    QORListPtrQORFace faces;
    QORTopSharpness sharpness;
    if (TopologicalBasic::GetBnddFaces(edge->CastToEdge(), iBody, faces); faces.Size() != 2) continue;
    // Lists count from 1, so the two faces are 1 and 2, whereas the plain arrays filled by
    // GetBnddFacesOnShell start at 0.
    edge->CastToEdge()->GetSharpness(QORTopData(), faces[1], faces[2], sharpness);
    count += sharpness.kind == 1;
  }
  return count;
}

// An unset variable and text that does not begin with a number both read as 0, while 3x reads as
// 3.
int plies::ReadSwitch(const char* iName) {
  const char* const text = QORGetEnv(iName);
  return text ? std::atoi(text) : 0;
}

// ------------------------------------------------------------------ sharp edges

void QORTopAutoFilletOnPliesImpl::PropagateKeepFaces() {
  // A filled result marks the work as done, so repeated calls do not run the propagation again.
  if (!_keepFaces.Size() || _propagatedKeepFaces.Size()) return;
  const std::unique_ptr<QORTopPropagationFace> propagation(
      QORCreatePropagationFace(GetFactory(), QORTopData(Configuration()), _input, _keepFaces));
  propagation->Run();
  // The list starts with the given faces, and duplicates go once the propagated ones are in, so a
  // face that is both given and found stands there once.
  _propagatedKeepFaces = _keepFaces;
  propagation->GetResultFaces(_propagatedKeepFaces);
  _propagatedKeepFaces.RemoveDuplicates();
}

void QORTopAutoFilletOnPliesImpl::PropagateSlopeEdges() {
  if (!_slopeEdges.Size() || _propagatedSlopeEdges.Size()) return;
  // One chain grows from one start, so each edge that no chain has reached yet starts its own.
  for (QOREdge* edge : _slopeEdges) {
    if (_propagatedSlopeEdges.Locate(edge)) continue;
    QORListPtrQORCell start, chain;
    start.Append(edge);
    const std::unique_ptr<QORTopPropagationEdge> propagation(
        QORCreatePropagationEdge(GetFactory(), QORTopData(Configuration()), _input, start, 1));
    propagation->Run();
    propagation->GetResult(chain);
    for (QORCell* cell : chain) _propagatedSlopeEdges.AppendUnique(cell->CastToEdge());
  }
}

void QORTopAutoFilletOnPliesImpl::AnalyseSharpEdges(QORBody* iBody, SharpEdges& oEdges) const {
  QORListPtrQOREdge excluded;
  QORTopTools::GetAllEdges(_propagatedKeepFaces, excluded);
  const std::unordered_set<const QOREdge*> kept(excluded.begin(), excluded.end());
  QORListPtrQORCell cells;
  iBody->GetCells(1, cells);
  for (QORCell* cell : cells) {
    QOREdge* const edge = cell->CastToEdge();
    if (kept.count(edge)) continue;
    QORShell* const shell = QORTopTools::GetShell(iBody, edge);
    if (!shell) {  // a wire beside the shells: there is nothing to round, and in what the caller gave it is a mistake
      QORListPtrQOREdge place;
      place.Append(edge);
      // Only the body that the caller gave raises the error; in another body the edge is noted and
      // the analysis goes on.
      if (iBody == _input) plies::RaiseNonManifold(place);
      oEdges.nonManifold.Append(edge);
      continue;
    }
    QORFace* faces[2];
    const int count = QORTopTools::GetBnddFacesOnShell(edge, shell, iBody, faces, 2);
    // The count may be greater than the two places in the array. A single face means a border,
    // which has no second side to compare with and is skipped without a note.
    if (count > 2) oEdges.nonManifold.Append(edge);
    if (count != 2) continue;
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(Configuration(), edge, faces[0], faces[1], sharpness, nullptr, shell);
    if (sharpness.kind != 1) continue;
    // Each edge that gets here enters all and exactly one of convex and concave.
    oEdges.all.Append(edge);
    (sharpness.convexity == 1 ? oEdges.convex : oEdges.concave).Append(edge);
  }
}

void QORTopAutoFilletOnPliesImpl::GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave) {
  // The kept faces must be spread first, because the analysis reads the propagated list and not
  // the given one.
  PropagateKeepFaces();
  SharpEdges edges;
  AnalyseSharpEdges(QORVUXCheck(_input), edges);
  oConvex = edges.convex;
  oConcave = edges.concave;
}

// ------------------------------------------------------------------ ribbons

// Edges that a ribbon takes leave the list.
void QORTopAutoFilletOnPliesImpl::BuildRibbons(QORBody* iBody, QORListPtrQOREdge& ioEdges, QORFOPNet& ioNet) {
  QORListPtrQORCell cells;
  QORListPtrQORFace faces;
  iBody->GetCells(2, cells);
  for (QORCell* cell : cells) faces.Append(cell->CastToFace());
  // With the kept faces gone, the border of the rest also runs along them, so vertices there are
  // marked just like those on the border of the body.
  faces.Remove(_propagatedKeepFaces);
  QORListPtrQOREdge border;
  QORGMLumoShapeUtilities::GetBorders(faces, border);
  std::unordered_set<const QORVertex*> onBorder;
  for (QOREdge* edge : border) onBorder.insert({edge->GetStartVertex(), edge->GetEndVertex()});

  // Ribbons that meet share one QORFOPVertex for each topological vertex, so a new one is made
  // only if the net has none for that place. The entry at Size() is the one just appended.
  const auto vertexAt = [&](QORVertex* place) {
    for (QORFOPVertex* vertex : ioNet.vertices)
      if (vertex->GetVertex() == place) return vertex;
    ioNet.vertices.Append(new QORFOPVertex(iBody, QORVUXCheck(place), onBorder.count(place)));
    return ioNet.vertices[ioNet.vertices.Size()];
  };
  // Only these edges: a chain must not go on along a face that is to be kept.
  const QORListPtrQOREdge candidates(ioEdges);
  // Taken edges become null instead of being removed, so positions do not shift during the loop.
  // If the chain from the first of five edges takes 1, 2 and 4, the next starts are 3 and 5.
  for (int i = 1; i <= ioEdges.Size(); i++) {
    if (!ioEdges[i]) continue;
    QORError* error = VUXTkCompatCtx::Run([&] {
      QORListPtrQORCell start, chain;
      start.Append(ioEdges[i]);
      const std::unique_ptr<QORTopPropagationEdge> propagation(
          QORCreatePropagationEdge(GetFactory(), QORTopData(Configuration()), iBody, start, 1, &candidates));
      propagation->Run();
      propagation->GetResult(chain);
      QORTopSharpness sharpness;
      propagation->GetSharpness(sharpness);
      QORListPtrQOREdge edges;
      for (QORCell* cell : chain) edges.Append(cell->CastToEdge());
      QORFOPVertex* const first = vertexAt(propagation->GetStartVertex());
      QORFOPVertex* const last = vertexAt(propagation->GetEndVertex());
      ioNet.ribbons.Append(new QORFOPRibbon(iBody, edges, first, last, sharpness.convexity == 1 ? 1 : -1));
      for (QOREdge* edge : edges)
        if (const int position = ioEdges.Locate(edge)) ioEdges[position] = nullptr;
    });
    if (!error) continue;
    *_trace << "AutoFilletOnPlies : Error in QORTopPropagationEdge : " << error->GetShortMessage() << "\n";
    // Entries are cleared last in the block above, so an edge whose chain failed stays in the list
    // for the caller. An error that FilteredFlush does not accept is thrown on; otherwise the next
    // edge gets its turn.
    if (!QORTopRibObject::FilteredFlush(error)) QORError::Throw(error);
  }
  QORFOPRibbon::SetCommonCentre(ioNet.ribbons);
  ioNet.ribbons.QuickSort(&QORFOPRibbon::Compare);
  ioEdges.RemoveNulls();
}

// ------------------------------------------------------------------ vertices for patches

void QORTopAutoFilletOnPliesImpl::FindSpecialVertices(const QORFOPNet& iNet, QORListPtrQORVertex& ioVertices) const {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  QORListPtrQORVertex four, others;
  for (QORFOPRibbon* ribbon : iNet.ribbons) {
    const auto enter = [&](int end, QORListPtrQORVertex& list, const char* text) {
      QORVertex* const vertex = ribbon->GetVertex(end)->GetVertex();
      // AppendUnique tells whether the vertex was new, so each list reports a vertex once although
      // several ribbons end there.
      if (list.AppendUnique(vertex)) out << text << vertex->GetPersistentTag() << "\n";
    };
    for (int end : {0, 1})
      if (ribbon->IsSixRibbonEnd(end)) enter(end, others, "Vertex with 6 ribbons : ");
    // A vertex already accepted is not checked again from another ribbon. The check uses the
    // middle of the convex range for concave ribbons too.
    for (int end : {0, 1})
      if (ribbon->IsCrossingEnd(end) && !four.Locate(ribbon->GetVertex(end)->GetVertex()) &&
          ribbon->GetVertex(end)->CheckFourRibbons(_convex.Middle(), Configuration()))
        enter(end, four, "Vertex with 4 ribbons : ");
    for (int end : {0, 1})
      if (ribbon->GetVertex(end)->IsComplex() && !four.Locate(ribbon->GetVertex(end)->GetVertex()))
        enter(end, others, "Vertex with complex interference : ");
  }
  ioVertices.Append(four);
  ioVertices.Append(others);
}

void QORTopAutoFilletOnPliesImpl::GetAllComplexVertices(QORListPtrQORVertex& ioVertices) {
  // Answers only before the run has started; later the list comes back as it was.
  if (_started) return;
  SharpEdges edges;
  AnalyseSharpEdges(QORVUXCheck(_input), edges);
  // The net and its ribbons live only for this call. The caller receives topological vertices,
  // which the net does not delete.
  QORFOPNet net;
  if (!edges.all.Size()) return;
  BuildRibbons(_input, edges.all, net);
  FindSpecialVertices(net, ioVertices);
}
