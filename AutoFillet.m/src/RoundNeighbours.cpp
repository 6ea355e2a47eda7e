#include "RoundNeighbours.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Ground/NarrowFaces.h"
#include "Lines/FilletShell.h"
#include "Lines/FilletSketch.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

constexpr double kNearly = 0.1;  // of the radius

/// 0: none, as far as its surface tells.
double GetRadiusOf(QORFace* iFace) {
  QORSurface* const surface = iFace->GetSurface();
  if (const auto* const fillet = dynamic_cast<QORFilletSurface*>(surface)) return fillet->GetRadius();
  const auto* const cylinder = dynamic_cast<QORCylinder*>(surface);
  return cylinder ? cylinder->GetRadius() : 0;
}

/// Those round its end, and those behind a ledge there that its ball would touch.
std::unordered_set<QORFace*> FindFacesAt(QORVertex* iEnd, const SharpEdge& iEdge, QORBody* iBody) {
  QORMathPoint point;
  iEnd->GetMathPoint(point);
  std::unordered_set<QORFace*> faces;
  const std::unique_ptr<QORCellIterator> around(iEnd->CreateNeighbourIterator(iBody));
  while (QORCell* const cell = around->Next()) {
    QORFace* const face = cell->CastToFace();
    if (!face || !faces.insert(face).second || face == iEdge.sides[0] || face == iEdge.sides[1]) continue;
    QORListPtrQORCell edges;
    face->GetCells(1, edges);
    for (QORCell* edge : edges)
      if (NearestOn(edge->CastToEdge(), point).DistanceTo(point) < iEdge.radius)
        faces.insert(face->GetNeighbour(edge->CastToEdge(), iBody));
  }
  faces.erase(nullptr);
  return faces;
}

/// Just one face there is round in its way.
bool EndsAtNearlyItsRadius(const SharpEdge& iEdge, QORVertex* iEnd, QORBody* iBody) {
  const double resolution = iBody->GetFactory()->GetResolution();
  return std::ranges::count_if(FindFacesAt(iEnd, iEdge, iBody), [&](QORFace* face) {
           const double off = std::abs(GetRadiusOf(face) - iEdge.radius);
           return off > resolution && off < kNearly * iEdge.radius &&
                  QORGMLumoFilletUtilities::GetFilletFaceConvexity(nullptr, face, iBody) == (iEdge.isConvex ? 1 : -1);
         }) == 1;
}

}  // namespace

QORListPtrQORCell FindFilletsOfRadius(QORBody* iBody, double iConvex, double iConcave) {
  const double resolution = iBody->GetFactory()->GetResolution();
  QORListPtrQORCell fillets;
  for (QORFace* face : iBody->GetFaces()) {
    const double radius = GetRadiusOf(face);
    QORFilletForm form;
    if (std::min(std::abs(radius - iConvex), std::abs(radius - iConcave)) <= resolution &&
        QORRecogniseFillet(face, iBody, form))
      fillets.Append(face);
  }
  return fillets;
}

QORListPtrQORFace FindSwallowedSkins(QORBody* iBody, QORVUXJournalList* iJournal, const QORListPtrQORFace& iMayGo) {
  QORTopJournalSpy spy(nullptr);
  spy.SetFollowOnlyUsingModifyOrders(1);
  spy.SetDimension(2);
  const auto isGone = [&](QORFace* face) {
    QORListPtrQORCell images;
    spy.SpyCell(face, iJournal, images);
    return images.Size() == 0;
  };
  const QORListPtrQORFace faces = iBody->GetFaces();
  QORListPtrQORFace swallowed;
  if (std::ranges::any_of(faces, isGone))
    FilletSketch(iBody, {}, nullptr)
        .GetOperation()
        .GetPotentiallyMissingSliversAndCracks([&](QORFace* face) { return isGone(face) && !iMayGo.Locate(face); },
                                               swallowed);
  return swallowed;
}

RoundNeighbours::RoundNeighbours(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  std::unordered_set<QOREdge*> sharp, failed;
  for (const Rounding::Failure& one : iRounding.sharp) sharp.insert(one.edge);
  for (const Rounding::Reduced& one : iRounding.reduced) failed.insert(one.edge);
  failed.insert(sharp.begin(), sharp.end());
  if (!sharp.empty()) {
    FilletSketch sketch(iBody, {}, nullptr);
    for (int i = 1; i <= sketch.GetOperation().GetNumberOfAtomicOperations(); i++)
      for (const auto& contact : sketch.GetOperation().GetAtomicOperation(i)->GetAsAutoFilletShell()->GetContacts())
        if (contact.skins[0] == contact.skins[1] && sharp.count(contact.edge)) withinSkin.Append(contact.edge);
  }
  for (const SharpEdge& one : iEdges)
    if (failed.count(one.edge) && (EndsAtNearlyItsRadius(one, one.edge->GetStartVertex(), iBody) ||
                                   EndsAtNearlyItsRadius(one, one.edge->GetEndVertex(), iBody)))
      nearlyRadius.Append(one.edge);
}
