#include "Topology/ShapeUtilities.h"

#include <cmath>
#include <cstdlib>

#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Model/Access.h"
#include "Questions/CellSets.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

using Cells = QORAnyCells;

namespace {

double ToleranceOf(const double* iAngTol) { return iAngTol ? *iAngTol : QORSmoothAngle; }

/// The faces at an edge, each once.
QORCellSet FacesAt(QORCell* iEdge, QORBody* iBody) {
  QORCellSet faces;
  for (auto& use : QORTopoAccess::Index(iBody).Above(iEdge)) faces.Insert(use.cell);
  return faces;
}

template <class Class, class List>
void AppendGroups(QORCellGroups& iGroups, QORGMList<List>& ioGroups) {
  for (auto& group : iGroups.Get()) {
    auto* list = new List(int(group.size()));
    for (QORCell* cell : group) list->Append(static_cast<Class*>(cell));
    ioGroups.Append(list);
  }
}

/// The edges round a vertex, an edge itself, the border of a face.
QORCellSet EdgesOf(QORCell* iCell, QORBody* iBody) {
  if (iCell->GetDimension()) return QORBoundaryOf(iCell, 1);
  QORCellSet edges;
  for (auto& use : QORTopoAccess::Index(iBody).Above(iCell)) edges.Insert(use.cell);
  return edges;
}

QORCellSet AdjacentFaces(const Cells& iCells, QORBody* iBody) {
  QORCellSet given(iCells), faces;
  for (QORCell* cell : given)
    for (QORCell* edge : EdgesOf(cell, iBody))
      for (QORCell* face : FacesAt(edge, iBody))
        if (!given.Contains(face)) faces.Insert(face);
  return faces;
}

QORCellSet AdjacentEdges(const Cells& iCells, QORBody* iBody) {
  QORCellSet given(iCells), edges;
  for (QORCell* vertex : QORBoundaryOf(iCells, 0))
    for (auto& use : QORTopoAccess::Index(iBody).Above(vertex))
      if (!given.Contains(use.cell)) edges.Insert(use.cell);
  return edges;
}

QORCellSet Common(const Cells& iOnes, const Cells& iOthers, int iDimension) {
  QORCellSet others = QORBoundaryOf(iOthers, iDimension), both;
  for (QORCell* cell : QORBoundaryOf(iOnes, iDimension))
    if (others.Contains(cell)) both.Insert(cell);
  return both;
}

}  // namespace

// ------------------------------------------------------------------ borders

void QORGMLumoShapeUtilities::GetBorders(const Cells& iFaces, QORListPtrQOREdge& ioBorder, QORListPtrQOREdge* ioInner,
                                         int, QORListPtrQORFace* ioFaces) {
  const QORBorders edges(iFaces, 2);
  for (QORCell* edge : edges.border) ioBorder.Append(edge->CastToEdge());
  for (QORCell* face : edges.users)
    if (ioFaces) ioFaces->Append(face->CastToFace());
  for (QORCell* edge : edges.inner)
    if (ioInner) ioInner->Append(edge->CastToEdge());
}

void QORGMLumoShapeUtilities::GetBorderEdgeList(QORBody* iBody, QORListPtrQOREdge& ioEdges) {
  GetFreeBorderEdges(iBody, nullptr, ioEdges);
}

void QORGMLumoShapeUtilities::GetFreeBorderEdges(QORBody* iBody, const QORListPtrQOREdge* iAmong,
                                                 QORListPtrQOREdge& ioEdges, QORListPtrQORFace* ioFaces) {
  if (!iBody) return;
  const QORBodyIndex& index = QORTopoAccess::Index(iBody);
  for (QORCell* edge : iAmong ? QORCellSet(*iAmong) : QORCellSet(index.Cells(1))) {
    auto uses = index.Above(edge);
    if (uses.size() != 1) continue;
    ioEdges.Append(edge->CastToEdge());
    if (ioFaces) ioFaces->Append(uses.begin()->cell->CastToFace());
  }
}

int QORGMLumoShapeUtilities::IsBorderVertex(QORVertex* iVertex, QORBody* iBody) {
  if (!iVertex || !iBody) return 0;
  for (auto& use : QORTopoAccess::Index(iBody).Above(iVertex))
    if (QORTopoAccess::Index(iBody).Above(use.cell).size() == 1) return 1;
  return 0;
}

void QORGMLumoShapeUtilities::GetEdgesFromInnerLoop(const Cells& iFaces, QORListPtrQOREdge& ioEdges) {
  QORCellSet edges;
  for (QORCell* face : QORCellSet(iFaces, 2))
    for (int i = 1; i <= face->GetNbDomains(); i++) {
      QORDomain* loop = face->GetDomain(i);
      for (int e = 1; loop->GetLocation() == -1 && e <= loop->GetNbCells(); e++) edges.Insert(loop->GetCell(e));
    }
  edges.AppendTo(ioEdges);
}

// ------------------------------------------------------------------ chains and groups

void QORGMLumoShapeUtilities::GetExtremities(const Cells& iEdges, QORListPtrQORVertex& ioVertices,
                                             QORListPtrQOREdge* ioEndEdges) {
  const QORBorders vertices(iEdges, 1);
  for (QORCell* vertex : vertices.border) ioVertices.Append(vertex->CastToVertex());
  for (QORCell* edge : vertices.users)
    if (ioEndEdges) ioEndEdges->Append(edge->CastToEdge());
}

void QORGMLumoShapeUtilities::GetGroupsOfConnexEdges(QORBody*, const Cells& iEdges,
                                                     QORListPtrListPOfQOREdge& ioGroups) {
  const QORCellSet edges(iEdges, 1);
  QORCellGroups groups(edges);
  groups.JoinThrough(0);
  AppendGroups<QOREdge>(groups, ioGroups);
}

void QORGMLumoShapeUtilities::GetGroupsOfConnexFaces(QORBody*, const Cells& iFaces,
                                                     QORListPtrListPOfQORFace& ioGroups) {
  const QORCellSet faces(iFaces, 2);
  QORCellGroups groups(faces);
  groups.JoinThrough(1);
  AppendGroups<QORFace>(groups, ioGroups);
}

// Faces among each other through edges, everything else through any cell that both have.
void QORGMLumoShapeUtilities::GetGroupsOfConnexCells(QORBody*, const Cells& iCells,
                                                     QORListPtrListPOfQORCell& ioGroups) {
  const QORCellSet cells(iCells);
  QORCellGroups groups(cells);
  bool faces = QORCellSet(iCells, 2).size() == cells.size();
  for (int dimension = faces ? 1 : 0; dimension < 3; dimension++) groups.JoinThrough(dimension);
  AppendGroups<QORCell>(groups, ioGroups);
}

void QORGMLumoShapeUtilities::GetGroupsOfSmoothConnexEdges(QORSoftwareConfiguration*, QORBody*, const Cells& iEdges,
                                                           QORListPtrListPOfQOREdge& ioGroups, double iAngTol) {
  const QORCellSet edges(iEdges, 1);
  QORCellGroups groups(edges);
  std::unordered_map<QORCell*, std::vector<size_t>> atVertex;
  for (size_t i = 0; i < edges.size(); i++)
    for (QORCell* vertex : QORBoundaryOf(edges[i], 0)) {
      for (size_t other : atVertex[vertex])
        if (QORIsSmooth(vertex->CastToVertex(), edges[other]->CastToEdge(), edges[i]->CastToEdge(), iAngTol))
          groups.Join(other, i);
      atVertex[vertex].push_back(i);
    }
  AppendGroups<QOREdge>(groups, ioGroups);
}

int QORGMLumoShapeUtilities::AreConnected(const Cells& iOnes, const Cells& iOthers) {
  for (int dimension = 0; dimension <= 3; dimension++)
    if (Common(iOnes, iOthers, dimension).size()) return 1;
  return 0;
}

// ------------------------------------------------------------------ neighbours

void QORGMLumoShapeUtilities::GetAdjacentFaces(QORSoftwareConfiguration*, const Cells& iCells, QORBody* iBody,
                                               QORListPtrQORFace& ioFaces) {
  if (iBody) AdjacentFaces(iCells, iBody).AppendTo(ioFaces);
}

void QORGMLumoShapeUtilities::GetConnectedFaces(QORBody* iBody, const Cells& iFaces, QORListPtrQORFace& ioFaces) {
  GetAdjacentFaces(nullptr, iFaces, iBody, ioFaces);
}

QORFace* QORGMLumoShapeUtilities::GetAdjacentFace(QOREdge* iEdge, QORFace* iFace, QORBody* iBody) {
  return iEdge && iFace && iBody ? iFace->GetNeighbour(iEdge, iBody) : nullptr;
}

QORFace* QORGMLumoShapeUtilities::GetOtherFace(QOREdge* iEdge, QORFace* iFace, QORBody* iBody, QORShell* iShell) {
  if (!iShell) return GetAdjacentFace(iEdge, iFace, iBody);
  QORFace* found = nullptr;
  if (iEdge && iBody)
    for (QORCell* face : FacesAt(iEdge, iBody)) {
      if (face == iFace || !iShell->Locate(face)) continue;
      if (found) return nullptr;
      found = face->CastToFace();
    }
  return found;
}

void QORGMLumoShapeUtilities::GetAdjacentEdges(QORSoftwareConfiguration*, const Cells& iVerticesOrEdges, QORBody* iBody,
                                               QORListPtrQOREdge& ioEdges) {
  if (iBody) AdjacentEdges(iVerticesOrEdges, iBody).AppendTo(ioEdges);
}

void QORGMLumoShapeUtilities::GetSmoothAdjacentFaces(QORSoftwareConfiguration*, const Cells& iFaces, QORBody* iBody,
                                                     QORListPtrQORFace& ioFaces, double iAngTol,
                                                     const QORListPtrQORFace* iBarriers) {
  if (!iBody) return;
  const QORCellSet starts(iFaces, 2), barriers(iBarriers ? Cells(*iBarriers) : Cells(nullptr));
  QORCellSet reached = QORSpread(starts, [&](QORCell* iFace, std::vector<QORCell*>& ioNext) {
    for (QORCell* edge : QORBoundaryOf(iFace, 1))
      for (QORCell* face : FacesAt(edge, iBody))
        if (face != iFace && !barriers.Contains(face) &&
            QORIsSmooth(edge->CastToEdge(), iFace->CastToFace(), face->CastToFace(), iAngTol))
          ioNext.push_back(face);
  });
  for (size_t i = starts.size(); i < reached.size(); i++) ioFaces.Append(reached[i]->CastToFace());
}

// ------------------------------------------------------------------ growth

void QORGMLumoShapeUtilities::PropagateEdgesAmongEdges(QORSoftwareConfiguration*, QORGeoFactory*, QORBody*,
                                                       const Cells& iStarts, const Cells& iAmong,
                                                       QORListPtrQOREdge& ioEdges, int iUseStops,
                                                       const QORListPtrQORVertex* iStops, int iSmoothOnly,
                                                       const double* iAngTol) {
  const QORCellSet stops(iUseStops && iStops ? Cells(*iStops) : Cells(nullptr));
  std::unordered_map<const QORCell*, std::vector<QORCell*>> atVertex;
  for (QORCell* edge : QORCellSet(iAmong, 1))
    for (QORCell* vertex : QORBoundaryOf(edge, 0)) atVertex[vertex].push_back(edge);
  QORSpread(QORCellSet(iStarts, 1), [&](QORCell* iEdge, std::vector<QORCell*>& ioNext) {
    for (QORCell* vertex : QORBoundaryOf(iEdge, 0)) {
      if (stops.Contains(vertex)) continue;
      for (QORCell* next : atVertex[vertex])
        if (next != iEdge && (!iSmoothOnly || QORIsSmooth(vertex->CastToVertex(), iEdge->CastToEdge(),
                                                          next->CastToEdge(), ToleranceOf(iAngTol))))
          ioNext.push_back(next);
    }
  }).AppendTo(ioEdges);
}

void QORGMLumoShapeUtilities::PropagateFacesAmongFaces(QORSoftwareConfiguration*, QORGeoFactory*, QORBody*,
                                                       const Cells& iStarts, const Cells& iAmong,
                                                       QORListPtrQORFace& ioFaces, const QORListPtrQOREdge* iBarriers,
                                                       int iSmoothOnly, const double* iAngTol, void*) {
  const QORCellSet barriers(iBarriers ? Cells(*iBarriers) : Cells(nullptr));
  std::unordered_map<const QORCell*, std::vector<QORCell*>> atEdge;
  for (QORCell* face : QORCellSet(iAmong, 2))
    for (QORCell* edge : QORBoundaryOf(face, 1)) atEdge[edge].push_back(face);
  QORSpread(QORCellSet(iStarts, 2), [&](QORCell* iFace, std::vector<QORCell*>& ioNext) {
    for (QORCell* edge : QORBoundaryOf(iFace, 1)) {
      if (barriers.Contains(edge)) continue;
      for (QORCell* next : atEdge[edge])
        if (next != iFace && (!iSmoothOnly || QORIsSmooth(edge->CastToEdge(), iFace->CastToFace(), next->CastToFace(),
                                                          ToleranceOf(iAngTol))))
          ioNext.push_back(next);
    }
  }).AppendTo(ioFaces);
}

// From each end the edge that goes on most smoothly; a closed chain ends after one round.
void QORGMLumoShapeUtilities::PropagateEdge(QOREdge* iEdge, QORBody* iBody, QORListPtrQOREdge& ioEdges) {
  if (!iEdge || !iBody) return;
  QORCellSet chain{Cells(iEdge)};
  for (QORVertex* end : {iEdge->GetEndVertex(), iEdge->GetStartVertex()}) {
    for (QOREdge* last = iEdge; end;) {
      QOREdge* next = nullptr;
      double smallest = QORSmoothAngle;
      for (auto& use : QORTopoAccess::Index(iBody).Above(end)) {
        short code = 0;
        double angle = QORPI;
        QOREdge* edge = use.cell->CastToEdge();
        if (edge == last || end->GetContinuity(last, edge, code, smallest, &angle) < 0 || angle > smallest) continue;
        next = edge, smallest = angle;
      }
      if (!next || !chain.Insert(next)) break;
      end = GetOtherVertex(next, end);
      last = next;
    }
  }
  chain.AppendTo(ioEdges);
}

void QORGMLumoShapeUtilities::GetSmoothSkinsWithAnglePropagation(const Cells& iFaces, double iAngle,
                                                                 QORListPtrListPOfQORFace& ioGroups) {
  const QORCellSet faces(iFaces, 2);
  QORCellGroups groups(faces);
  std::unordered_map<const QORCell*, std::vector<size_t>> atEdge;
  for (size_t i = 0; i < faces.size(); i++)
    for (QORCell* edge : QORBoundaryOf(faces[i], 1)) {
      for (size_t other : atEdge[edge])
        if (QORIsSmooth(edge->CastToEdge(), faces[other]->CastToFace(), faces[i]->CastToFace(), iAngle))
          groups.Join(other, i);
      atEdge[edge].push_back(i);
    }
  AppendGroups<QORFace>(groups, ioGroups);
}

// ------------------------------------------------------------------ single answers

int QORGMLumoShapeUtilities::GetEdgeContinuity(QORSoftwareConfiguration*, QORBody* iBody, const Cells& iEdges, int,
                                               const double* iAngTol) {
  int smooth = 0, sharp = 0;
  for (QORCell* edge : iEdges) {
    if (!iBody) return 0;
    QORCellSet faces = FacesAt(edge, iBody);
    if (faces.size() != 2) return 0;
    bool isSmooth =
        QORIsSmooth(edge->CastToEdge(), faces[0]->CastToFace(), faces[1]->CastToFace(), ToleranceOf(iAngTol));
    (isSmooth ? smooth : sharp)++;
  }
  return smooth && !sharp ? 2 : sharp && !smooth ? 1 : 0;
}

long QORGMLumoShapeUtilities::EvalNormal(QORFace* iFace, QORBody* iBody, const QORSurParam& iPlace,
                                         QORMathVector& oNormal) {
  QORSurParam place = iPlace;
  return QORTopTools::EvalNormalOnShell(iFace, oNormal, &place, QORTopTools::GetShell(iBody, iFace));
}

// ------------------------------------------------------------------ sets

void QORGMLumoShapeUtilities::GetCommonEdges(const Cells& iOnes, const Cells& iOthers, QORListPtrQOREdge& ioEdges) {
  Common(iOnes, iOthers, 1).AppendTo(ioEdges);
}
void QORGMLumoShapeUtilities::GetCommonVertices(const Cells& iOnes, const Cells& iOthers,
                                                QORListPtrQORVertex& ioVertices) {
  Common(iOnes, iOthers, 0).AppendTo(ioVertices);
}
void QORGMLumoShapeUtilities::GetBoundingCells(const Cells& iCells, QORListPtrQORCell& ioCells) {
  QORCellSet below;
  for (QORCell* cell : iCells)
    if (cell->GetDimension())
      for (QORCell* part : QORBoundaryOf(cell, cell->GetDimension() - 1)) below.Insert(part);
  below.AppendTo(ioCells);
}
void QORGMLumoShapeUtilities::GetVerticesFromEdges(const Cells& iEdges, QORListPtrQORVertex& ioVertices) {
  QORBoundaryOf(iEdges, 0).AppendTo(ioVertices);
}
void QORGMLumoShapeUtilities::GetVerticesFromFaces(const Cells& iFaces, QORListPtrQORVertex& ioVertices) {
  QORBoundaryOf(iFaces, 0).AppendTo(ioVertices);
}
void QORGMLumoShapeUtilities::GetEdgesFromFaces(const Cells& iFaces, QORListPtrQOREdge& ioEdges, int) {
  QORBoundaryOf(iFaces, 1).AppendTo(ioEdges);
}

void QORGMLumoShapeUtilities::GetCells(const Cells& iCells, QORListPtrQORCell& ioCells) {
  QORCellSet(iCells).AppendTo(ioCells);
}
void QORGMLumoShapeUtilities::GetFaces(const Cells& iCells, QORListPtrQORFace& ioFaces) {
  QORCellSet(iCells, 2).AppendTo(ioFaces);
}
void QORGMLumoShapeUtilities::GetEdges(const Cells& iCells, QORListPtrQOREdge& ioEdges) {
  QORCellSet(iCells, 1).AppendTo(ioEdges);
}

QORBody* QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(QORSoftwareConfiguration*,
                                                                 const QORListPtrQORBody& iBodies) {
  QORBody* merged = nullptr;
  for (QORBody* body : iBodies) {
    if (!body) continue;
    if (!merged) merged = body->GetFactory()->CreateBody();
    for (int i = 1; i <= body->GetNbDomains(); i++) {
      short location = 3;
      QORDomain* domain = body->GetDomain(i, &location);
      merged->AddDomain(domain, location);
    }
  }
  if (merged) merged->Complete();
  return merged;
}

void QORGMLumoShapeUtilities::ComputeOBBCloudFromCellHT(const QORCellHashTable& iCells, QORMathOBBCloud& ioCloud) {
  for (int i = 1; i <= iCells.Size(); i++) {
    QORMathOBB box;
    if (iCells[i] && iCells[i]->GetOBB(box) >= 0) ioCloud.Add(box);
  }
}

// ------------------------------------------------------------------ with tables

void QORGMTopoUtilities::GetBorders(const Cells& iFaces, QORCellHashTable& ioEdges) {
  for (QORCell* edge : QORBorders(iFaces, 2).border) ioEdges.Insert(edge);
}
void QORGMTopoUtilities::GetAllBoundaryEdges(const Cells& iFaces, QOREdgeHashTable& ioEdges) {
  for (QORCell* edge : QORBorders(iFaces, 2).border) ioEdges.Insert(edge->CastToEdge());
}
void QORGMTopoUtilities::GetExtremities(const Cells& iEdges, QORVertexHashTable& ioVertices, void*,
                                        QOREdgeHashTable* ioEndEdges) {
  QORListPtrQORVertex vertices;
  QORListPtrQOREdge edges;
  QORGMLumoShapeUtilities::GetExtremities(iEdges, vertices, &edges);
  ioVertices.Insert(vertices);
  if (ioEndEdges) ioEndEdges->Insert(edges);
}
void QORGMTopoUtilities::GetVertices(const Cells& iCells, QORVertexHashTable& ioVertices) {
  QORBoundaryOf(iCells, 0).AppendTo(ioVertices);
}
void QORGMTopoUtilities::GetFaces(const Cells& iCells, QORFaceHashTable& ioFaces) {
  QORCellSet(iCells, 2).AppendTo(ioFaces);
}
void QORGMTopoUtilities::GetAdjacentFaces(QORSoftwareConfiguration*, const Cells& iCells, QORBody* iBody,
                                          QORFaceHashTable& ioFaces) {
  if (iBody) AdjacentFaces(iCells, iBody).AppendTo(ioFaces);
}
void QORGMTopoUtilities::GetAdjacentEdges(QORVertex* iVertex, const QORFaceHashTable& iFaces,
                                          QOREdgeHashTable& ioEdges) {
  for (QORCell* edge : QORBoundaryOf(iFaces, 1))
    if (iVertex && iVertex->Bounds(edge)) ioEdges.Insert(edge->CastToEdge());
}
void QORGMTopoUtilities::GetAdjacentEdges(QORVertex* iVertex, QORBody* iBody, QOREdgeHashTable& ioEdges) {
  if (iBody) AdjacentEdges(iVertex, iBody).AppendTo(ioEdges);
}

void QORGMTopoUtilities::GetCommonVertices(const Cells& iEdges, QORVertexHashTable& ioVertices, int iOfAll) {
  const QORCellSet edges(iEdges, 1);
  std::unordered_map<const QORCell*, size_t> uses;
  for (QORCell* edge : edges)
    for (QORCell* vertex : QORBoundaryOf(edge, 0)) uses[vertex]++;
  for (QORCell* vertex : QORBoundaryOf(iEdges, 0))
    if (uses[vertex] >= (iOfAll ? edges.size() : 2)) ioVertices.Insert(vertex->CastToVertex());
}

void QORGMTopoUtilities::GetCommonBorderVertices(const Cells& iOnes, const Cells& iOthers,
                                                 QORVertexHashTable& ioVertices) {
  Common(QORBorders(iOnes, 2).border, QORBorders(iOthers, 2).border, 0).AppendTo(ioVertices);
}

void QORGMTopoUtilities::GetSkinBorderVertices(QORBody* iBody, QORVertexHashTable& ioVertices) {
  QORListPtrQOREdge border;
  QORGMLumoShapeUtilities::GetBorderEdgeList(iBody, border);
  QORBoundaryOf(border, 0).AppendTo(ioVertices);
}

void QORGMTopoUtilities::GetEdgesFromOuterLoop(const Cells& iFaces, QOREdgeHashTable& ioEdges) {
  for (QORCell* face : QORCellSet(iFaces, 2))
    for (int i = 1; i <= face->GetNbDomains(); i++) {
      QORDomain* loop = face->GetDomain(i);
      for (int e = 1; loop->GetLocation() == 1 && e <= loop->GetNbCells(); e++)
        ioEdges.Insert(loop->GetCell(e)->CastToEdge());
    }
}

namespace {

template <class Class, class Table>
void HandOver(QORCellGroups& iGroups, Table**& oGroups, int& oCount) {
  auto groups = iGroups.Get();
  oCount = int(groups.size());
  oGroups = static_cast<Table**>(std::malloc(std::max(groups.size(), size_t(1)) * sizeof(Table*)));
  for (size_t i = 0; i < groups.size(); i++) {
    oGroups[i] = new Table(int(groups[i].size()) + 1);
    for (QORCell* cell : groups[i]) oGroups[i]->Insert(static_cast<Class*>(cell));
  }
}

}  // namespace

void QORGMTopoUtilities::GetGroupsOfConnectedEdges(QORBody*, const Cells& iEdges, QOREdgeHashTable**& oGroups,
                                                   int& oCount) {
  const QORCellSet edges(iEdges, 1);
  QORCellGroups groups(edges);
  groups.JoinThrough(0);
  HandOver<QOREdge>(groups, oGroups, oCount);
}

void QORGMTopoUtilities::GetGroupsOfConnectedFaces(const Cells& iFaces, QORFaceHashTable**& oGroups, int& oCount,
                                                   const QOREdgeHashTable* iSeparators) {
  const QORCellSet faces(iFaces, 2);
  QORCellGroups groups(faces);
  groups.JoinThrough(1, [&](QORCell* iEdge) { return iSeparators && iSeparators->Contains(iEdge); });
  HandOver<QORFace>(groups, oGroups, oCount);
}

// ------------------------------------------------------------------ points

bool QORGMLumoShapeMathUtilities::AreSamePoint(void*, const QORMathPoint& iFirst, const QORMathPoint& iSecond,
                                               double iTolerance) {
  return iFirst.DistanceTo(iSecond) <= iTolerance;
}

void QORGMLumoShapeMathUtilities::StreamMathPointList(QORMathStream& ioStream, const QORListValQORMathPoint& iPoints) {
  ioStream.WriteLong(iPoints.Size(), "Count");
  for (const QORMathPoint& point : iPoints) ioStream.WritePoint(point, "Point");
}
