// How edges run: against each other, and round the borders of shells.
#include <unordered_map>

#include "AutoBase/Levels.h"
#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

// Returns the point by value so that a distance can be taken between two vertices in one
// expression.
static QORMathPoint PlaceOf(QORVertex* iVertex) {
  QORMathPoint point;
  QORAutoBaseUtilities::GetVertexMathPoint(iVertex, point);
  return point;
}

// Works on positions within the factory's resolution, not on vertex pointers, so edges that share
// no vertex object can still match. The curves between the ends are not compared.
bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveSameVertices(QOREdge* iFirst, QOREdge* iSecond, int& oSense) const {
  const double near = GetFactory()->GetResolution();
  const QORMathPoint a = PlaceOf(QORVUXCheck(iFirst)->GetStartVertex()), b = PlaceOf(iFirst->GetEndVertex());
  const QORMathPoint c = PlaceOf(QORVUXCheck(iSecond)->GetStartVertex()), d = PlaceOf(iSecond->GetEndVertex());
  // Edges 0 to 10 and 10 to 0 on one line fail the first test (0 against 10) and pass the crossed
  // one, giving -1. If both tests pass, as for two closed edges at one place, the first wins and
  // gives 1.
  oSense = a.DistanceTo(c) <= near && b.DistanceTo(d) <= near   ? 1
           : a.DistanceTo(d) <= near && b.DistanceTo(c) <= near ? -1
                                                                : 0;
  return oSense != 0;
}

/// The first pair of ends that coincide, and the ends across from them.
static int FindCommonEnd(QOREdge* iFirst, QOREdge* iSecond, double iResolution, QORVertex* oOthers[2]) {
  QORVertex* const first[2] = {QORVUXCheck(iFirst)->GetStartVertex(), iFirst->GetEndVertex()};
  QORVertex* const second[2] = {QORVUXCheck(iSecond)->GetStartVertex(), iSecond->GetEndVertex()};
  // Pairs are tried start-start, start-end, end-start, end-end, so edges that share both ends
  // report the pair found first.
  for (int i : {0, 1})
    for (int j : {0, 1})
      if (PlaceOf(first[i]).DistanceTo(PlaceOf(second[j])) <= iResolution) {
        // First edge 0 to 10 and second 10 to 4 meet at i = 1, j = 0: the others are 0 and 4, and
        // the unlike ranks give -1.
        oOthers[0] = first[1 - i], oOthers[1] = second[1 - j];
        return i == j ? 1 : -1;
      }
  return 0;
}

bool QORAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(QOREdge* iFirst,
                                                                                            QOREdge* iSecond,
                                                                                            int& oSense) const {
  const double resolution = GetFactory()->GetResolution();
  QORVertex* others[2];
  // The sense is set before inclusion is tested, so it can be non-zero although the method returns
  // false. It means something to the caller only with true.
  oSense = FindCommonEnd(iFirst, iSecond, resolution, others);
  if (!oSense) return false;
  QOREdge* const edges[2] = {iFirst, iSecond};
  // Pass 0 asks whether the far end of the second edge lies on the first, pass 1 the reverse. The
  // far end stands for the whole edge; points between are not tested.
  for (int i : {0, 1}) {
    bool included = false;
    const auto error = QORTry([&] {
      QOREdgeCurve* const curve = QORVUXCheck(edges[i]->GetCurve());
      QORCrvLimits limits;
      edges[i]->GetLimits(limits);
      const std::unique_ptr<QORInclusionPtCrv> inclusion(QORCreateInclusion(
          GetFactory(), GetOracle()->GetSoftwareConfiguration(), PlaceOf(others[1 - i]), curve, resolution, limits));
      inclusion->Run();
      included = inclusion->GetNumberOfSolutions() == 1;
    });
    // A throw leaves included at false, so the other edge still gets its turn.
    if (error)
      QORVUXOutput::GetOut() << "QORAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne"
                                " Throw in QORInclusionPtCrv::Run()\n";
    if (included) return true;
  }
  return false;
}

// ------------------------------------------------------------------ round a shell

int QORAutoBaseUtilities::ComputeEdgeOrientation(QOREdge* iEdge, QORBody* iBody) {
  // A border edge has one face in its shell. Another result from the face query gives 0, which
  // OrderOrientedEdges refuses.
  QORShell* const shell = QORVUXCheck(QORTopTools::GetShell(iBody, iEdge));
  QORFace* face = nullptr;
  if (QORTopTools::GetBnddFacesOnShell(iEdge, shell, iBody, &face, 1) != 1) return 0;
  short inShell = 0;
  shell->GetOrientation(face, inShell);
  const int product = inShell * iEdge->GetSide(face);
  // The sign is turned round: shell orientation 1 and side -1 give 1, while 1 and 1 give -1. A
  // side of 0 stays 0.
  return product == 1 || product == -1 ? -product : 0;
}

void QORAutoBaseUtilities::ComputeShellBorderEdges(QORBody* iBody, QORShell* iShell, QORRawCollint& ioSizes,
                                                   QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  BoundingOfDomain bounding(iShell);
  // On a throw the outputs and ioSizes keep what the caller had in them.
  if (QORTry([&] { bounding.Run(); })) return;
  QORListPtrQORCell border;
  bounding.GetCells(border);
  QORListPtrQOREdge edges;
  QORListPtrQORFace faces;
  QORRawCollint orientations;
  // The three lists grow in step, since OrderOrientedEdges matches them by rank.
  for (QORCell* cell : border) {
    QORFace* face = nullptr;
    QORTopTools::GetBnddFacesOnShell(cell->CastToEdge(), iShell, iBody, &face, 1);
    edges.Append(cell->CastToEdge());
    faces.Append(face);
    orientations.Append(ComputeEdgeOrientation(cell->CastToEdge(), iBody));
  }
  // With the faces given, a chain that reaches a vertex with several ways on prefers the edge of
  // the face it is following.
  const bool alongFaces = QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle());
  OrderOrientedEdges(edges, orientations, alongFaces ? &faces : nullptr, ioSizes, oEdges, oOrientations);
}

// Chains edges head to tail by vertex pointer, not by position. Ranks run from 1, which leaves 0
// free to mean that no edge follows.
void QORAutoBaseUtilities::OrderOrientedEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                                              const QORListPtrQORFace* iFaces, QORRawCollint& ioSizes,
                                              QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) const {
  const int count = iEdges.Size();
  if (iOrientations.Size() != count || (iFaces && iFaces->Size() != count)) AutoFilletInternalError();
  // An edge of negative orientation is walked backwards, so it begins at its end vertex and
  // finishes at its start vertex.
  const auto endOf = [&](int iRank, bool iLast) {
    return (iOrientations[iRank] > 0) == iLast ? iEdges[iRank]->GetEndVertex() : iEdges[iRank]->GetStartVertex();
  };
  std::unordered_map<QORVertex*, std::vector<int>> starts;  // those that begin there, in their order
  for (int i = 1; i <= count; i++) {
    if (!iOrientations[i] || !iEdges[i]) AutoFilletInternalError();
    starts[endOf(i, false)].push_back(i);
  }

  // Results are gathered here and assigned at the end, so the outputs may be the very lists passed
  // in.
  QORListPtrQOREdge edges;
  QORRawCollint orientations;
  std::vector<bool> used(size_t(count) + 1);
  // Takes the first unused edge on the same face, else the first unused one, else 0.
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
    // Each edge is marked before its successor is sought, so a loop stops on coming back to its
    // beginning. Chains grow forwards only: B-C listed before A-B gives two chains of size 1, not
    // one of 2.
    for (int rank = first; rank; rank = next(rank)) {
      used[size_t(rank)] = true;
      edges.Append(iEdges[rank]);
      orientations.Append(iOrientations[rank]);
    }
    // Sizes are added after those already in the list; the ones added by this call sum to count.
    ioSizes.Append(edges.Size() - before);
  }
  oEdges = edges;
  oOrientations = orientations;
}
