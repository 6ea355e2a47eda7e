#include "RoundNeighbours.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Lines/ConfrontableFaces.h"
#include "Lines/FilletShell.h"
#include "Lines/FilletSketch.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORListPtrQORCell FindFilletsOfRadius(QORBody* iBody, double iConvex, double iConcave) {
  const double resolution = iBody->GetFactory()->GetResolution();
  QORListPtrQORCell fillets;
  for (QORFace* face : iBody->GetFaces()) {
    const double radius = QORAutoFilletConfrontableFaces::GetRadiusOf(face);
    QORFilletForm form;
    if (std::min(std::abs(radius - iConvex), std::abs(radius - iConcave)) <= resolution &&
        QORRecogniseFillet(face, iBody, form))
      fillets.Append(face);
  }
  return fillets;
}

QORListPtrQORFace FindSwallowedSkins(QORTopAutoFilletImpl& iOperator, QORVUXJournalList* iJournal) {
  QORTopJournalSpy spy(nullptr);
  spy.SetFollowOnlyUsingModifyOrders(1);
  spy.SetDimension(2);
  const auto isGone = [&](QORFace* face) {
    QORListPtrQORCell images;
    spy.SpyCell(face, iJournal, images);
    return images.Size() == 0;
  };
  QORBody* const body = iOperator.GetInputBody();
  const QORListPtrQORFace faces = body->GetFaces();
  QORListPtrQORFace swallowed;
  if (std::ranges::any_of(faces, isGone))
    (void)QORTry([&] {  // where the engine cannot read a part, the fillets stay without this hint
      FilletSketch(body, {}, nullptr, &iOperator)
          .GetOperation()
          .GetPotentiallyMissingSliversAndCracks(isGone, swallowed);
    });
  return swallowed;
}

RoundNeighbours::RoundNeighbours(QORBody* iBody, const std::vector<SharpEdge>& iEdges, const Rounding& iRounding) {
  std::unordered_set<QOREdge*> sharp, failed;
  for (const Rounding::Failure& one : iRounding.sharp) sharp.insert(one.edge);
  for (const Rounding::Reduced& one : iRounding.reduced) failed.insert(one.edge);
  failed.insert(sharp.begin(), sharp.end());
  if (!sharp.empty())
    (void)QORTry([&] {
      FilletSketch sketch(iBody, {}, nullptr);
      for (int i = 1; i <= sketch.GetOperation().GetNumberOfAtomicOperations(); i++)
        for (const auto& contact : sketch.GetOperation().GetAtomicOperation(i)->GetAsAutoFilletShell()->GetContacts())
          if (contact.skins[0] == contact.skins[1] && sharp.count(contact.edge)) withinSkin.Append(contact.edge);
    });
  for (const SharpEdge& one : iEdges)
    if (failed.count(one.edge) && QORAutoFilletConfrontableFaces(iBody, one).IsSnapping())
      nearlyRadius.Append(one.edge);
}
