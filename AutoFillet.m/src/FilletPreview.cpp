/*
 * Gathers rows of points along edges into scans: one for the borders between new faces and those
 * that are not new, one for edges that failed. In the first, tracks that follow each other round a
 * loop form one row; in the second each edge has its own. AddEdge adds points without ending the
 * row, so its callers have to do that. Whoever asks for a scan owns it.
 */
#include "FilletPreview.h"

#include <algorithm>
#include <unordered_set>

#include "AutoBase/EdgePoints.h"
#include "Geometry/Surfaces.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"

namespace {

void AddEdge(QORAutoFilletScan& ioScan, QOREdge* iEdge, bool iForward, bool iGoesOn, QORFace* iFace, double iSag) {
  std::vector<QORMathPoint> points = QORPointsAlong(iEdge, iSag);
  if (!iForward) std::ranges::reverse(points);
  // One normal from inside the face serves the whole edge; without a face or an inner place it
  // stays as constructed.
  QORMathVector normal;
  QORSurParam inside;
  if (iFace && iFace->GetInnerParam(inside) >= 0) iFace->EvalNormal(inside, normal);
  // An edge that goes on starts where the last one ended, so its first point is left out: two
  // edges of 5 points give a row of 9.
  for (size_t i = iGoesOn ? 1 : 0; i < points.size(); i++) ioScan.AddPoint(points[i], normal);
}

}  // namespace

QORAutoFilletScan* ScanTracks(QORBody* iRounded, QORVUXJournalList& iJournal, double iSag) {
  auto* const scan = new QORAutoFilletScan(QORAutoFilletScan::Tracks);
  QORListPtrQORCell created;
  QORTopJournalSpy(nullptr).GetCreatedCells(&iJournal, 2, created);
  const std::unordered_set<QORCell*> fillets(created.begin(), created.end());
  const auto isNew = [&](QORCell* face) { return fillets.count(face) != 0; };
  QORListPtrQORCell faces;
  iRounded->GetCells(2, faces);
  for (QORCell* cell : faces) {
    if (isNew(cell)) continue;
    QORFace* const face = cell->CastToFace();
    for (int i = 1; i <= face->GetNbDomains(); i++) {
      QORDomain* const loop = face->GetDomain(i);
      const int count = loop->GetNbCells();
      const auto isTrack = [&](int rank) {
        // Ranks wrap round the loop: of 4 cells, rank 0 is cell 4 and rank 5 is cell 1.
        QOREdge* const edge = loop->GetCell((rank - 1 + count) % count + 1)->CastToEdge();
        QORFace* const beside = edge ? face->GetNeighbour(edge, iRounded) : nullptr;
        return beside && isNew(beside);
      };
      // A row starts where a track begins; one that goes all round starts anywhere.
      int start = 1;
      while (start <= count && !(isTrack(start) && !isTrack(start - 1))) start++;
      if (start > count) start = 1;
      bool goesOn = false;
      for (int rank = start; rank < start + count; rank++) {
        if (!isTrack(rank)) {
          if (goesOn) scan->EndOfScan();
          goesOn = false;
          continue;
        }
        short along = 1;
        QOREdge* const edge = loop->GetCell((rank - 1) % count + 1, &along)->CastToEdge();
        AddEdge(*scan, edge, along > 0, goesOn, face, iSag);
        goesOn = true;
      }
      // A loop of tracks alone never reaches the branch that ends a row, so its row ends here.
      scan->EndOfScan();
    }
  }
  return scan;
}

QORAutoFilletScan* ScanEdges(const std::vector<Rounding::Failure>& iEdges, QORBody* iBody, double iSag) {
  auto* const scan = new QORAutoFilletScan(QORAutoFilletScan::NonFilletBorders);
  for (const Rounding::Failure& failure : iEdges) {
    QORListPtrQORCell faces;
    failure.edge->GetBoundedCells(iBody, faces);
    AddEdge(*scan, failure.edge, true, false, faces.Size() ? faces[1]->CastToFace() : nullptr, iSag);
    scan->EndOfScan();
  }
  return scan;
}
