// Sharpness of edges, chains of edges, and faces that belong together.
#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "AutoBase/Levels.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Curves.h"
#include "Geometry/Measure.h"
#include "Operators/Propagation.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

// ------------------------------------------------------------------ free edges

int QORAutoBaseUtilities::ComputeEdgeOrientation(QOREdge* iEdge, QORBody* iBody) {
  QORShell* const shell = QORVUXCheck(QORTopTools::GetShell(iBody, iEdge));
  QORFace* face = nullptr;
  if (QORTopTools::GetBnddFacesOnShell(iEdge, shell, iBody, &face, 1) != 1) return 0;
  short inShell = 0;
  shell->GetOrientation(face, inShell);
  const int product = inShell * iEdge->GetSide(face);
  return product == 1 || product == -1 ? -product : 0;
}

int QORAutoBaseUtilities::ComputeFreeEdgeSide(QOREdge* iEdge, QORBody* iBody) {
  QORListPtrQORCell faces;
  QORRawCollint sides;
  QORVUXCheck(iEdge)->GetBoundedCells(iBody, faces, &sides);
  if (!faces.Size()) return 2;
  short orientation = 0;
  QORVUXCheck(QORTopTools::GetShell(iBody, faces[1], &orientation));
  return orientation == 2 ? 0 : orientation * sides[1];
}

bool QORAutoBaseUtilities::HasFreeBorders(QORBody* iBody, const QORListPtrQORFace& iFaces) const {
  if (!iBody) return false;
  QORListPtrQOREdge edges;
  QORTopTools::GetAllEdges(iFaces, edges);
  return std::any_of(edges.begin(), edges.end(), [&](QOREdge* iEdge) { return iEdge->GetNbBoundedCells(iBody) < 2; });
}

QORTopPropagationEdge* QORAutoBaseUtilities::PropagateEdge(QOREdge* iEdge, QORBody* iBody) const {
  if (!iEdge) return nullptr;
  QORListPtrQORCell start;
  start.Append(iEdge);
  std::unique_ptr<QORTopPropagationEdge> propagation(QORVUXCheck(
      QORCreatePropagationEdge(GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration()), iBody, start)));
  return QORTry([&] { propagation->Run(); }) ? nullptr : propagation.release();
}

// ------------------------------------------------------------------ sharpness

double QORAutoBaseUtilities::ComputeEdgeSharpnessAngle(QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond) const {
  QOREdgeCurve* const curve = QORVUXCheck(QORVUXCheck(iEdge)->GetCurve());
  const QOREdgeCurveQuality quality(
      GetFactory(), GetOracle()->GetSoftwareConfiguration(), curve, iEdge->GetStartVertex()->GetPointOnEdge(iEdge, 1),
      iEdge->GetEndVertex()->GetPointOnEdge(iEdge, -1), QORVUXCheck(iEdge->GetPCurve(QORVUXCheck(iFirst))),
      QORVUXCheck(iEdge->GetPCurve(QORVUXCheck(iSecond))));
  double least = 0, most = 0;
  quality.ComputeMinMaxAngle(least, most);
  return std::max(std::abs(least), std::abs(most));
}

int QORAutoBaseUtilities::CountAllSharpEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  int count = 0;
  QORVUXCheck(iBody)->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iBody, faces);
    if (faces.Size() != 2) continue;
    QORTopSharpness sharpness;
    edge->CastToEdge()->GetSharpness(QORTopData(), faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness);
    count += sharpness.kind == 1;
  }
  return count;
}

int QORAutoBaseUtilities::CountSharpEdges(QORBody* iBody, QORListPtrQOREdge* oEdges, QORListPtrQORFace* oFirst,
                                          QORListPtrQORFace* oSecond, QORRawCollint* ioConvexities) const {
  if (!iBody) return 0;
  QORListPtrQOREdge sharp;
  QORListPtrQORFace sides[2];
  QORListPtrQORDomain shells;
  iBody->GetDomains(shells, 2, 3);
  for (QORDomain* domain : shells) {
    QORListPtrQORCell edges;
    domain->GetCells(1, edges);
    for (QORCell* cell : edges) {
      QORListPtrQORCell faces;
      cell->GetBoundedCells(iBody, faces);
      if (faces.Size() != 2) continue;
      QORTopSharpness sharpness;
      QORFace *const first = faces[1]->CastToFace(), *const second = faces[2]->CastToFace();
      TopologicalBasic::GetGlobalSharpness(GetOracle()->GetSoftwareConfiguration(), cell->CastToEdge(), first, second,
                                           sharpness, nullptr, domain->CastToShell());
      if (sharpness.kind != 1) continue;
      sharp.Append(cell->CastToEdge());
      sides[0].Append(first), sides[1].Append(second);
      if (ioConvexities) ioConvexities->Append(sharpness.convexity);
    }
  }
  if (oEdges) *oEdges = sharp;
  if (oFirst) *oFirst = sides[0];
  if (oSecond) *oSecond = sides[1];
  return sharp.Size();
}

bool QORAutoBaseUtilities::HaveAllEdgesTheSameConvexity(QORBody* iBody, QORShell* iShell,
                                                        const QORListPtrQOREdge& iEdges, int iConvexity,
                                                        bool& oAnySharp) const {
  oAnySharp = false;
  for (QOREdge* edge : iEdges) {
    QORFace* faces[2];
    const int number = QORTopTools::GetBnddFacesOnShell(edge, iShell, iBody, faces, 2);
    if (number > 2) return false;
    if (number < 2) continue;
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(GetOracle()->GetSoftwareConfiguration(), edge, faces[0], faces[1], sharpness,
                                         nullptr, iShell);
    if (sharpness.kind != 1) continue;
    oAnySharp = true;
    if (sharpness.convexity != iConvexity) return false;
  }
  return true;
}

// ------------------------------------------------------------------ chains

void QORAutoBaseUtilities::ComputeShellBorderEdges(QORBody* iBody, QORShell* iShell, QORRawCollint& ioSizes,
                                                   QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  BoundingOfDomain bounding(iShell);
  if (QORTry([&] { bounding.Run(); })) return;
  QORListPtrQORCell border;
  bounding.GetCells(border);
  QORListPtrQOREdge edges;
  QORListPtrQORFace faces;
  QORRawCollint orientations;
  for (QORCell* cell : border) {
    QORFace* face = nullptr;
    QORTopTools::GetBnddFacesOnShell(cell->CastToEdge(), iShell, iBody, &face, 1);
    edges.Append(cell->CastToEdge());
    faces.Append(face);
    orientations.Append(ComputeEdgeOrientation(cell->CastToEdge(), iBody));
  }
  const bool alongFaces = QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle());
  OrderOrientedEdges(edges, orientations, alongFaces ? &faces : nullptr, ioSizes, oEdges, oOrientations);
}

void QORAutoBaseUtilities::OrderOrientedEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                                              const QORListPtrQORFace* iFaces, QORRawCollint& ioSizes,
                                              QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  const int count = iEdges.Size();
  if (iOrientations.Size() != count || (iFaces && iFaces->Size() != count)) AutoFilletInternalError();
  const auto endOf = [&](int iRank, bool iLast) {
    return (iOrientations[iRank] > 0) == iLast ? iEdges[iRank]->GetEndVertex() : iEdges[iRank]->GetStartVertex();
  };
  std::unordered_map<QORVertex*, std::vector<int>> starts;  // those that begin there, in their order
  for (int i = 1; i <= count; i++) {
    if (!iOrientations[i] || !iEdges[i]) AutoFilletInternalError();
    starts[endOf(i, false)].push_back(i);
  }

  QORListPtrQOREdge edges;
  QORRawCollint orientations;
  std::vector<bool> used(size_t(count) + 1);
  const auto next = [&](int iRank) {
    int found = 0;
    for (int candidate : starts[endOf(iRank, true)]) {
      if (used[size_t(candidate)]) continue;
      if (!found) found = candidate;
      if (!iFaces || (*iFaces)[candidate] == (*iFaces)[iRank]) return candidate;
    }
    return found;
  };
  for (int first = 1; first <= count; first++) {
    if (used[size_t(first)]) continue;
    const int before = edges.Size();
    for (int rank = first; rank; rank = next(rank)) {
      used[size_t(rank)] = true;
      edges.Append(iEdges[rank]);
      orientations.Append(iOrientations[rank]);
    }
    ioSizes.Append(edges.Size() - before);
  }
  oEdges = edges;
  oOrientations = orientations;
}

void QORAutoBaseUtilities::GroupEdgesNonManifold(const QORListPtrQOREdge& iEdges, QORListPtrQOREdge& oEdges,
                                                 QORRawCollint& oSizes) {
  std::unordered_map<QORVertex*, std::vector<int>> around;
  for (int i = 1; i <= iEdges.Size(); i++) {
    around[QORVUXCheck(iEdges[i])->GetStartVertex()].push_back(i);
    if (iEdges[i]->GetEndVertex() != iEdges[i]->GetStartVertex()) around[iEdges[i]->GetEndVertex()].push_back(i);
  }
  QORListPtrQOREdge edges;
  QORRawCollint sizes;
  std::vector<bool> used(size_t(iEdges.Size()) + 1);
  for (int first = 1; first <= iEdges.Size(); first++) {
    if (used[size_t(first)]) continue;
    std::vector<int> group{first};
    used[size_t(first)] = true;
    for (size_t next = 0; next < group.size(); next++)
      for (QORVertex* vertex : {iEdges[group[next]]->GetStartVertex(), iEdges[group[next]]->GetEndVertex()})
        for (int edge : std::exchange(around[vertex], {}))
          if (!used[size_t(edge)]) used[size_t(edge)] = true, group.push_back(edge);
    for (int edge : group) edges.Append(iEdges[edge]);
    sizes.Append(int(group.size()));
  }
  oEdges = edges;
  oSizes = sizes;
}

// ------------------------------------------------------------------ sets of faces

void QORAutoBaseUtilities::RetrieveInnerEdges(const QORListPtrQORFace& iFaces, QORListPtrQOREdge& oEdges) {
  std::unordered_map<QORCell*, int> uses;
  QORListPtrQOREdge inner;
  for (QORFace* face : iFaces) {
    QORListPtrQORCell edges;
    QORVUXCheck(face)->GetCells(1, edges);
    for (QORCell* edge : edges)
      if (++uses[edge] == 2) inner.Append(edge->CastToEdge());
  }
  oEdges = inner;
}

bool QORAutoBaseUtilities::IsFaceListInsideListOfFaceList(const QORListPtrQORFace& iFaces,
                                                          const QORListPtrListPOfQORFace& iLists) {
  const std::unordered_set<QORFace*> faces(iFaces.begin(), iFaces.end());
  return std::any_of(iLists.begin(), iLists.end(), [&](const auto* iList) {
    return iList->Size() == iFaces.Size() &&
           std::all_of(iList->begin(), iList->end(), [&](QORFace* iFace) { return faces.count(iFace) > 0; });
  });
}

void QORAutoBaseUtilities::PropagateFace(QORFace* iFace, QORBody* iBody, QORListPtrQORFace& oFaces, int iConvexity,
                                         const QORListPtrQORFace* iExcluded) const {
  QORListPtrQORFace start;
  oFaces.RemoveAll();
  if (!iFace || !iBody) return;
  start.Append(iFace);
  const std::unique_ptr<QORTopPropagationFace> propagation(QORVUXCheck(
      QORCreatePropagationFace(GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration()), iBody, start)));
  if (iExcluded && iExcluded->Size()) propagation->SetExcludedFaces(*iExcluded);
  if (iConvexity) propagation->SetConvexity(iConvexity);
  propagation->Run();
  propagation->GetResultFaces(oFaces);
  oFaces.AppendUnique(iFace);
  if (QORBody* const body = propagation->GetResult()) GetFactory()->Remove(body);
}

void QORAutoBaseUtilities::PropagateFaceList(const QORListPtrQORFace& iFaces, QORBody* iBody, QORListPtrQORFace& oFaces,
                                             int iConvexity) const {
  std::unordered_set<QORFace*> known;
  QORListPtrQORFace found;
  for (QORFace* face : iFaces) {
    if (known.count(face)) continue;
    QORListPtrQORFace component;
    PropagateFace(face, iBody, component, iConvexity);
    known.insert(component.begin(), component.end());
    found.Append(component);
  }
  oFaces = found;
}

long QORAutoBaseUtilities::ExpandFaceList(const QORListPtrQORFace& iFaces, QORListPtrQORFace& oFaces,
                                          QORBody* iBody) const {
  const std::unordered_set<QORFace*> inside(iFaces.begin(), iFaces.end());
  QORListPtrQORFace found;
  long status = 0;
  for (QORFace* face : iFaces) {
    QORListPtrQORFace neighbours;
    if (QORTry([&] { QORVUXCheck(face)->GetNeighbours(iBody, neighbours); })) {
      status = -1;
      continue;
    }
    for (QORFace* neighbour : neighbours) {
      QORListPtrQORCell common;
      if (inside.count(neighbour)) continue;
      face->GetCommonCells(neighbour, 1, common);
      if (std::any_of(common.begin(), common.end(), [&](QORCell* iEdge) {
            QORTopSharpness sharpness;
            return TopologicalBasic::GetGlobalSharpness(GetOracle()->GetSoftwareConfiguration(), iEdge->CastToEdge(),
                                                        face, neighbour, sharpness) == 2;
          }))
        found.AppendUnique(neighbour);
    }
  }
  oFaces = found;
  return status;
}

/// Those for which the answer is no.
static QORListPtrQORFace Without(const QORListPtrQORFace& iFaces, const std::function<bool(QORFace*)>& iDrop) {
  QORListPtrQORFace kept;
  for (QORFace* face : iFaces)
    if (!iDrop(face)) kept.Append(face);
  return kept;
}

void QORAutoBaseUtilities::DualExpandFaceList(const QORListPtrQORFace& iFirst, const QORListPtrQORFace& iSecond,
                                              QORListPtrQORFace& oFirst, QORListPtrQORFace& oSecond,
                                              QORBody* iBody) const {
  QORListPtrQORFace grown[2];
  const bool failed = ExpandFaceList(iFirst, grown[0], iBody) < 0 || ExpandFaceList(iSecond, grown[1], iBody) < 0;
  const QORListPtrQORFace first =
      Without(grown[0], [&](QORFace* iFace) { return iSecond.Locate(iFace) || grown[1].Locate(iFace); });
  const QORListPtrQORFace second =
      Without(grown[1], [&](QORFace* iFace) { return iFirst.Locate(iFace) || grown[0].Locate(iFace); });
  oFirst.RemoveAll(), oSecond.RemoveAll();
  if (failed) return;
  const auto touches = [](const QORListPtrQORFace& iOthers) {
    return [&iOthers](QORFace* iFace) {
      return std::any_of(iOthers.begin(), iOthers.end(), [&](QORFace* iOther) {
        QORListPtrQORCell common;
        iFace->GetCommonCells(iOther, 1, common);
        return common.Size() > 0;
      });
    };
  };
  oFirst = Without(first, touches(second));
  oSecond = Without(second, touches(first));
}

void QORAutoBaseUtilities::DetectConvexOrConcaveComponentsOfBody(QORBody* iBody, int iConvexity,
                                                                 QORListPtrListPOfQORFace& oUniform,
                                                                 QORListPtrListPOfQORFace& ioMixed,
                                                                 const QORListPtrQORFace& iToSkip,
                                                                 const QORListPtrListPOfQORFace& iKnown) const {
  oUniform.RemoveAll();
  QORListPtrQORDomain shells;
  QORVUXCheck(iBody)->GetDomains(shells, 2, 3);
  for (QORDomain* shell : shells) {
    std::unordered_set<QORFace*> done(iToSkip.begin(), iToSkip.end());
    for (int i = 1; i <= shell->GetNbCells(); i++) {
      QORFace* const face = shell->GetCell(i)->CastToFace();
      if (done.count(face)) continue;
      QORListPtrQORFace component;
      PropagateFace(face, iBody, component, iConvexity, &iToSkip);
      done.insert(component.begin(), component.end());
      if (IsFaceListInsideListOfFaceList(component, iKnown)) continue;
      QORListPtrQOREdge inner;
      bool anySharp = false;
      RetrieveInnerEdges(component, inner);
      const bool uniform = HaveAllEdgesTheSameConvexity(iBody, shell->CastToShell(), inner, iConvexity, anySharp);
      if (anySharp) (uniform ? oUniform : ioMixed).Append(new QORListPtrQORFace(component));
    }
  }
}
