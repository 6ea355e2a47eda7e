// How the matter turns where walls meet.
#include <algorithm>
#include <memory>

#include "Geometry/Curves.h"
#include "Ground/Context.h"
#include "Ground/GeoUtil.h"
#include "Operators/EdgesConnection.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/AnalyzeUtil.h"

using GeoUtil = QORAutoMidSurfaceGeoUtil;

namespace {

/// One place of a chain: where it is, which way its face looks out of the part, and the way into the face.
struct Place {
  QORMathPoint point;
  QORMathVector outwards, inwards;
};

bool Evaluate(QORkyvAutoMidSurfaceContext* iContext, QOREdge* iEdge, const QORCrvParam& iWhere, QORFace* iFace,
              int iSide, Place& oPlace) {
  // A side of 0 gives no sense to the normal, so the place can't be judged.
  if (!iEdge || !iFace || !iSide) return false;
  if (FAILED(GeoUtil::ComputeDirectionInFaceAtEdge(iContext, iWhere, iEdge, iFace, oPlace.point, oPlace.inwards)))
    return false;
  QORMathVector along;
  if (FAILED(iEdge->EvalTangent(iWhere, along))) return false;
  // The tangent is turned for a face on side -1, so that both faces of a flat sheet get the same
  // normal. Tangent x and inwards y give z; across the edge, -x and -y give z again.
  const QORMathVector normal = (along * (iEdge->GetSide(iFace) == -1 ? -1 : 1)) ^ oPlace.inwards;
  oPlace.outwards = normal * -iSide;  // shells look into the matter
  return true;
}

/// The chains with their faces, and what is asked about them.
struct Question {
  QORkyvAutoMidSurfaceContext* context;
  QORListPtrQOREdge edges[2];
  QORListPtrQORFace faces[2];
  // May be null; opposite faces then stay undetermined.
  const QORListPtrQORFace* fillets;
  // No distance is below -1, so the test for close sides is off until a real value is set.
  double closeDistance = -1;  // sides nearer than this may be the two sides of one wall
  bool AreFillets() const {
    short yes = 0;
    // An empty list gives no as well, because AreAllFillets refuses it.
    return fillets && GeoUtil::AreAllFillets(context, *fillets, yes) == S_OK && yes;
  }
};

// Sign of a difference of angles.
int Compare(double iAngle, double iOther) {
  // Angles within the smooth angle count as equal.
  return std::abs(iAngle - iOther) <= QORSmoothAngle ? 0 : iAngle < iOther ? -1 : 1;
}

// Judges one matched pair of places by the outward directions and the way from one to the other.
// ioIsStep is only ever raised here, so one step along the chains is enough.
int Classify(const Question& iQuestion, const Place& iOne, const Place& iOther, bool& ioIsStep) {
  const QORMathVector between = iOther.point - iOne.point;
  // Where both chains are one edge, the faces themselves show the way.
  const bool apart = between.Norm() > iQuestion.context->GetLengthTolerance();
  // For the edge of a box, with the top facing z and reaching to -x and the side facing x and
  // reaching to -z, the way is x - z. It goes against the first outward direction and along the
  // second, which ends as Convex.
  const QORMathDirection way(apart ? between : iOther.inwards - iOne.inwards);
  // Inwards crossed with outwards runs along the chain. For faces that meet or continue each other
  // the two products are opposed: a floor facing z gives y towards -x and -y towards x. The same
  // sense at close range therefore doesn't tell a corner from a wall.
  if (between.Norm() < iQuestion.closeDistance &&
      (iOne.inwards ^ iOne.outwards) * (iOther.inwards ^ iOther.outwards) > 0)
    return GeoUtil::Undetermined;
  const double turn = iOne.outwards.GetAngleTo(iOther.outwards);
  if (Compare(turn, 0) == 0) {
    // Both faces look the same way. If the way between them is along that direction too, one lies
    // straight above the other: an offset of (0, 0, 5) between faces looking along z is a step,
    // (5, 0, 5) is not.
    const double rise = iOne.outwards.GetAngleTo(way);
    ioIsStep = ioIsStep || Compare(rise, 0) == 0 || Compare(rise, QORPI) == 0;
    return GeoUtil::FreeForm;
  }
  const double one = way * iOne.outwards, other = way * iOther.outwards;
  // Opposite faces fit a slot as well as a rib, and only roundings between them settle it. Looking
  // along x at x = 0 towards a face at x = 6 they face each other, which is Concave; looking away
  // from each other they are Convex. The fillets are examined only here, as that is costly.
  if (Compare(turn, QORPI) == 0)
    return !iQuestion.AreFillets() ? GeoUtil::Undetermined : one > 0 ? GeoUtil::Concave : GeoUtil::Convex;
  // Faces that look towards each other make a corner, those that look away from each other an edge.
  const double play = std::sin(QORSmoothAngle);
  // The sine turns the smooth angle into a play for these projections. The first may be about 0
  // for Concave, but Convex needs both to be clear: 0 and -1 is Concave, 0 and 1 is Ambiguous.
  if (one >= -play && other < -play) return GeoUtil::Concave;
  return one < -play && other > play ? GeoUtil::Convex : GeoUtil::Ambiguous;
}

// The three lists belong together by position and must be equally long, so they are swapped in
// step.
void Reverse(QORListPtrQOREdge& ioEdges, QORListPtrQORFace& ioFaces, QORListPtrQORFace& ioNeighbours) {
  for (int i = 1, k = ioEdges.Size(); i < k; i++, k--) ioEdges.Swap(i, k), ioFaces.Swap(i, k), ioNeighbours.Swap(i, k);
}

/// The edges of a chain that have this face across.
QORListPtrQOREdge Along(const QORListPtrQOREdge& iEdges, const QORListPtrQORFace& iNeighbours, QORFace* iFace) {
  QORListPtrQOREdge found;
  for (int i = 1; i <= iEdges.Size(); i++)
    if (iNeighbours[i] == iFace) found.Append(iEdges[i]);
  return found;
}

/// Both chains have one face across: they run against each other when one more edge of that face leads from the end of
/// the one to the start of the other.
bool RunAgainstEachOther(const QORListPtrQOREdge iRuns[2], QORFace* iAcross) {
  QORVertex *starts[2], *ends[2];
  for (const int i : {0, 1})
    if (GeoUtil::GetChainEndVertices(iRuns[i], starts[i], ends[i]) != S_OK) return false;
  QORListPtrQOREdge border;
  QORGMLumoShapeUtilities::GetBorders(iAcross, border);
  // What remains are the edges of the face that can link one run with the other.
  border.Remove(iRuns[0]), border.Remove(iRuns[1]);
  for (QOREdge* edge : border) {
    const auto joins = [&](QORVertex* iOne, QORVertex* iOther) { return iOne->Bounds(edge) && iOther->Bounds(edge); };
    // The first linking edge decides. On a rectangle with one run going up the left side and the
    // other down the right, the bottom edge joins a start to an end, so they run against each
    // other. Without a link the order is left alone.
    if (joins(starts[0], ends[1]) || joins(ends[0], starts[1])) return true;
    if (joins(starts[0], starts[1]) || joins(ends[0], ends[1])) return false;
  }
  return false;
}

/// Position of the first one that is among others, from a position on; 0 = none.
int FindAmong(const QORListPtrQORFace& iFaces, const QORListPtrQORFace& iAmong, const QORFace* iExcept = nullptr) {
  for (int i = 1; i <= iFaces.Size(); i++)
    if (iFaces[i] != iExcept && iAmong.Locate(iFaces[i])) return i;
  return 0;
}

}  // namespace

// Undetermined with S_OK means that the chains could not be aligned or matched; Undetermined with
// E_FAIL means that places along them contradict each other.
long GeoUtil::ComputeConvexity(Context* iContext, const QORListPtrQOREdge& iEdges1, const QORListPtrQORFace& iFaces1,
                               const QORListPtrQOREdge& iEdges2, const QORListPtrQORFace& iFaces2, int& oConvexity,
                               const QORListPtrQORFace* iFillets, bool iAreSidesClose, short* oIsStep) {
  if (oIsStep) *oIsStep = 0;
  if (!iContext || !iEdges1.Size() || !iFaces1.Size() || !iEdges2.Size() || !iFaces2.Size()) return E_INVALIDARG;
  if (!iContext->GetInputBody() || !iContext->GetFactory()) return E_FAIL;
  QORBody* const body = iContext->GetInputBody();
  // The lists are copied, so aligning them leaves the caller's untouched.
  Question question{iContext, {iEdges1, iEdges2}, {iFaces1, iFaces2}, iFillets};
  int common = Undetermined;
  if (AlignEdgeChains(iContext, body, question.edges, question.faces) != S_OK) return oConvexity = common, S_OK;

  // The vertices themselves aren't needed, only that both chains have ends. When any of these
  // calls doesn't give S_OK, the test for close sides stays off.
  QORVertex *start, *end;
  double distance;
  if (iAreSidesClose && GetChainEndVertices(question.edges[0], start, end) == S_OK &&
      GetChainEndVertices(question.edges[1], start, end) == S_OK &&
      ComputeDistanceBetweenFaces(iContext, question.edges[0], question.edges[1], distance) == S_OK)
    question.closeDistance = 2 * distance;

  QORTopEdgesConnection connection(iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), false);
  for (const int i : {0, 1}) {
    QORRawCollint sides;
    // Sides are collected in the order of the faces, since both lists are handed over together and
    // matched by position.
    for (QORFace* face : question.faces[i]) {
      short side = 0;
      if (!face) return E_FAIL;
      QORTopTools::GetShell(body, face, &side);
      sides.Append(side);
    }
    if (connection.AddEdges(question.edges[i], 1) || connection.AddFaces(question.faces[i], sides)) return E_FAIL;
  }
  QORTopEdgesConnectionResult* found = nullptr;
  if (QORTry([&] { connection.Run(); })) return oConvexity = common, S_OK;
  if (FAILED(connection.GetResult(found))) return E_FAIL;
  // Frees the result on whichever return follows, including those inside the loop.
  const std::unique_ptr<QORTopEdgesConnectionResult> owner(found);
  QORListPtrQORTopEdgesNUpletResult matches;
  found->GetResultList_N_Uplets(matches);

  bool isFirst = true, isStep = false;
  for (QORTopEdgesNUpletResult* match : matches) {
    QORListPtrQORCurve curves;
    QORListPtrQORCrvParam params;
    QORListPtrQOREdge edges;
    QORListPtrQORFace faces;
    QORRawCollint sides;
    match->GetNUplet(curves, params), match->GetNUpletEdges(edges), match->GetNUpletFaces(faces, sides);
    Place places[2];
    // Position 1 belongs to the first chain and 2 to the second; Classify depends on this order
    // when it takes the way between them.
    for (const int i : {1, 2})
      if (!Evaluate(iContext, edges[i], *params[i], faces[i], sides[i], places[i - 1])) return E_FAIL;
    const int here = Classify(question, places[0], places[1], isStep);
    // The first place sets the answer and the others must agree. FreeForm and Ambiguous may mix
    // and become FreeForm, as a nearly flat passage can look like either; Convex followed by
    // Concave ends with E_FAIL.
    if (isFirst)
      common = here, isFirst = false;
    else if (std::minmax(common, here) == std::minmax<int>(FreeForm, Ambiguous))
      common = FreeForm;
    else if (here != common)
      return oConvexity = Undetermined, E_FAIL;
  }
  oConvexity = common;
  // A step is told only when the chains as a whole are FreeForm.
  if (oIsStep) *oIsStep = common == FreeForm && isStep;
  return S_OK;
}

// Sorts both chains and turns them to run the same way, judged by the faces they share on their
// far sides. Edges and faces must be equally many. After a failure one chain may already be
// sorted, so the lists should not be used then.
long GeoUtil::AlignEdgeChains(Context* iContext, QORBody* iBody, QORListPtrQOREdge ioEdges[2],
                              QORListPtrQORFace ioFaces[2]) {
  if (!iContext || !iBody || !ioEdges || !ioFaces) return E_INVALIDARG;
  QORListPtrQORFace across[2], common;
  for (const int i : {0, 1}) {
    QORListPtrQOREdge chain;
    QORListPtrQORFace faces;
    if (ioEdges[i].Size() != ioFaces[i].Size()) return E_INVALIDARG;
    if (SortEdgesAndFacesByConnexity(ioEdges[i], ioFaces[i], chain, faces) != S_OK) return E_FAIL;
    ioEdges[i] = chain, ioFaces[i] = faces;
    // One entry for each edge, null included, so that positions stay those of the chain.
    for (int k = 1; k <= chain.Size(); k++)
      across[i].Append(QORGMLumoShapeUtilities::GetAdjacentFace(chain[k], faces[k], iBody));
  }
  for (QORFace* face : across[0])
    if (face && across[1].Locate(face)) common.AppendUnique(face);
  // With no face in common there is nothing to compare, and sorting is all that is done.
  if (!common.Size()) return S_OK;

  // The faces between both sides come in the same order along both.
  QORFace* const first = across[0][FindAmong(across[0], common)];
  // A single shared face gives no order of faces, so its own border has to tell the sense.
  if (common.Size() == 1) {
    const QORListPtrQOREdge runs[] = {Along(ioEdges[0], across[0], first), Along(ioEdges[1], across[1], first)};
    if (std::max(runs[0].Size(), runs[1].Size()) > 1 && RunAgainstEachOther(runs, first)) {
      // Turning a run of one edge says nothing, so a chain with several edges along the face is
      // turned, preferably the second.
      const int which = runs[1].Size() > 1;
      Reverse(ioEdges[which], ioFaces[which], across[which]);
    }
  } else {
    QORFace* const second = across[0][FindAmong(across[0], common, first)];
    const int other = FindAmong(across[1], common, first);
    // With A B C across the first chain and C B A across the second, A is at 3 and the next shared
    // face at 1, so the second is reversed.
    if (across[1].Locate(first) > other || across[1][other] != second) Reverse(ioEdges[1], ioFaces[1], across[1]);
  }
  for (const int i : {0, 1}) {
    QORListPtrQORVertex ends;
    QORGMLumoShapeUtilities::GetExtremities(ioEdges[i], ends);
    // A closed chain has no ends and may start anywhere, so it is rotated until the edge at the
    // first shared face leads. From position 3, two moves turn 1 2 3 4 into 3 4 1 2. An open chain
    // keeps its start.
    for (int k = ends.Size() ? 1 : across[i].Locate(first); k > 1; k--) {
      ioEdges[i].Append(ioEdges[i][1]), ioEdges[i].RemovePosition(1);
      ioFaces[i].Append(ioFaces[i][1]), ioFaces[i].RemovePosition(1);
    }
  }
  return S_OK;
}

long GeoUtil::AreAllFillets(Context* iContext, const QORListPtrQORFace& iFaces, short& oYes) {
  oYes = 0;
  if (!iContext) return E_POINTER;
  // Refused here because all_of would answer yes for an empty list.
  if (!iFaces.Size()) return E_INVALIDARG;
  QORBody* const body = iContext->GetInputBody();
  oYes = std::all_of(iFaces.begin(), iFaces.end(), [&](QORFace* iFace) {
    double radius, otherRadius;
    return QORAutoMidSurfaceAnalyzeUtil::IsFillet(iContext, body, iFace, radius, otherRadius) != 0;
  });
  return S_OK;
}

// Needs the same convexity along all edges that have two faces. A smooth edge among convex ones is
// already a difference and gives Undetermined, with S_OK.
long GeoUtil::ComputeEdgesConvexity(Context* iContext, const QORListPtrQOREdge& iEdges, int& oConvexity) {
  if (!iContext || !iEdges.Size()) return E_INVALIDARG;
  if (!iContext->GetInputBody() || iEdges.Locate(nullptr)) return E_FAIL;
  QORBody* const body = iContext->GetInputBody();
  int common = 0;
  bool isFirst = true;
  for (QOREdge* edge : iEdges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(body, faces);
    // Edges at a free border or with more than two faces have no single angle between two faces
    // and are passed over.
    if (faces.Size() != 2) continue;
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(iContext->GetSoftwareConfiguration(), edge, faces[1]->CastToFace(),
                                         faces[2]->CastToFace(), sharpness, nullptr, QORTopTools::GetShell(body, edge));
    if (!isFirst && sharpness.convexity != common) return oConvexity = Undetermined, S_OK;
    common = sharpness.convexity, isFirst = false;
  }
  // Zero covers both smooth edges and the case that no edge had two faces.
  oConvexity = common > 0 ? Convex : common < 0 ? Concave : Undetermined;
  return S_OK;
}
