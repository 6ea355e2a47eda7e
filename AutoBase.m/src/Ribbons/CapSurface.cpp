// What closes the end of a ribbon where nobody else does: a wall that starts on the end and leads out of the fillet.
#include <algorithm>

#include "AutoBase/Debug.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinkTrack.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Split.h"
#include "Operators/Sweep.h"
#include "Persistence/PersistentBody.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

using Link = QORAutoBaseLinkTrack;

/// Caps are cut by the solid before they are sewn.
static constexpr short QORVUXVersionLevel_Fillet_R19SP3 = 5001;

// ------------------------------------------------------------------ the wall

QORBody* Link::SweepCap(QORVUXJournalList* ioJournal, QORBody* iEdges, QORPersistentBody* iConstructionBody) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = context->GetFactory();
  QORListPtrQORBody guides;
  guides.Append(iEdges);
  // Away from the axis of the fillet: against the normal where this points into the matter of a convex edge.
  QORLaw* const angle = factory->CreateConstantLaw(90 * _capSide);
  // A segment of this length is swept along the edges, at 90 times _capSide to the reference: a
  // side of -1 turns it to the other face of the ribbon.
  QORLaw* const length = factory->CreateConstantLaw(_capLength);
  QORListPtrQORPersistentShell shell;
  QORRawCollint orientation;
  shell.Append(QORVUXCheck(_capSupport));
  orientation.Append(1);
  // The faces of the ribbon serve as the reference from which the angle is measured, hence a body
  // of their own for the sweep.
  QORBody* const ribbon = iConstructionBody->CreateExtractBodyFromShells(context, shell, orientation);
  QORBody* wall = nullptr;
  Trace("#t : CreatingCapSurface");
  // The operator lives inside the guarded block and is gone before the ribbon body and the laws it
  // refers to are removed. An error is traced and turned into a null wall.
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("FrFTopologicalSweep");
    const std::unique_ptr<QORFrFTopologicalSegmentSweep> sweep(QORVUXCheck(QORCreateFrFTopologicalSegmentSweep(
        factory, QORTopData(GetOracle()->GetSoftwareConfiguration(), ioJournal), guides)));
    sweep->SetReference(ribbon);
    sweep->SetAngleLaw(angle);
    sweep->SetLengthLaw(length);
    sweep->Run();
    wall = sweep->GetResult();
  });
  if (error) {
    Trace("#t : Error creating cap surface");
    if (const char* const reason = error->GetShortMessage()) Trace((std::string("#t : ") + reason).c_str());
  }
  if (ribbon) factory->Remove(ribbon);
  for (QORLaw* law : {angle, length}) factory->Remove(law);
  return error ? nullptr : wall;
}

/// Whether an edge runs where another one does, and which way.
static int CompareCourse(QOREdge* iEdge, QOREdge* iOther, double iNear) {
  QORMathPoint middles[2], ends[2][2];
  QOREdge* const edges[2] = {iEdge, iOther};
  for (int i : {0, 1}) {
    QORTopTools::EvalMiddle(edges[i], middles[i]);
    edges[i]->GetStartVertex()->GetMathPoint(ends[i][0]);
    edges[i]->GetEndVertex()->GetMathPoint(ends[i][1]);
  }
  // Equal ends are not enough: two halves of a circle share both of them, and their middles tell
  // them apart.
  if (middles[0].DistanceTo(middles[1]) > iNear) return 0;
  // For sense 1 start is compared with start and end with end; for -1 the indexes swap, start with
  // end and end with start. No match gives 0.
  for (int sense : {1, -1})
    if (ends[0][0].DistanceTo(ends[1][sense < 0]) <= iNear && ends[0][1].DistanceTo(ends[1][sense > 0]) <= iNear)
      return sense;
  return 0;
}

/// What the solid leaves of the wall at the end of the ribbon, and the faces of the solid that it then leans on.
QORBody* Link::CutCapBySolid(QORVUXJournalList* ioJournal, QORBody* iWall, QORBody* iEdges, QORPersistentBody* iVolume,
                             QORListPtrQORPersistentCell& oCells) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = context->GetFactory();
  QORBody* const solid = QORVUXCheck(QORVUXCheck(iVolume)->GetBody(context));
  // Ten times the resolution leaves room for the deviations of sweep and cut: with a resolution of
  // 0.001, edges up to 0.01 apart count as the same.
  const double near = 10 * factory->GetResolution();
  const std::unique_ptr<QORTopRelimitByVolume> cut(QORVUXCheck(
      QORCreateRelimitByVolume(factory, QORTopData(GetOracle()->GetSoftwareConfiguration(), ioJournal), iWall, solid)));
  {
    const QORAutoBaseCpuScope time("QORTopRelimitByVolume");
    cut->SetFreezeMode(0);
    cut->SetSideToKeep(_capSide < 0 ? 5 : 6);  // convex edges lie in the matter, concave ones outside
    cut->Run();
  }
  QORListPtrQORCell guides;
  QORListPtrQORDomain shells;
  iEdges->GetCells(1, guides);
  QORVUXCheck(cut->GetResult())->GetDomains(shells, 2, 3);
  // The cut makes new edges, so those along the end of the ribbon are recognised by their course
  // and not by identity.
  const auto isGuide = [&](QORCell* iEdge) {
    return std::any_of(guides.begin(), guides.end(),
                       [&](QORCell* iGuide) { return CompareCourse(iEdge->CastToEdge(), iGuide->CastToEdge(), near); });
  };
  for (QORDomain* shell : shells) {
    QORListPtrQORCell edges;
    shell->GetCells(1, edges);
    // The piece must hold on to the whole end of the ribbon. With two guides, a shell along which
    // just one of them runs is passed over. The first shell that fits is taken.
    if (std::count_if(edges.begin(), edges.end(), isGuide) != guides.Size()) continue;
    for (QORCell* edge : edges) {
      // Edges along the ribbon and edges between two faces of the wall are skipped; what remains
      // is the outer border, which may lean on the solid.
      if (isGuide(edge) || edge->GetNbBoundedCells(cut->GetResult()) != 1) continue;
      QORListPtrQORCell supports, faces;
      // A border edge may lie on a face of the solid or run along one of its edges; in the latter
      // case the faces on both sides of that edge count.
      edge->GetSupports(solid, supports);
      for (QORCell* support : supports)
        if (support->CastToFace())
          faces.AppendUnique(support);
        else if (support->CastToEdge())
          support->GetBoundedCells(solid, faces);
      QORPersistentCell::GetPersistentCells(iVolume->GetPersistentCellFactory(), faces, oCells);
    }
    // Neighbouring border edges often lean on the same face, which was then appended more than
    // once.
    oCells.RemoveDuplicates();
    QORBody* const part = QORVUXCheck(factory->CreateBody());
    part->AddDomain(shell);
    part->Complete();
    return part;
  }
  // No piece runs along the whole end; NewCapSurface then goes on with the uncut wall.
  return nullptr;
}

// ------------------------------------------------------------------ the cap

/// The edges of the cap along the end of the ribbon get the names of these.
static void NameCommonEdges(QORAutoBaseThreadContext* iContext, const QORListPtrQORPersistentCell& iNames,
                            QORPersistentBody* iConstructionBody, QORPersistentBody* ioCap) {
  const double near = 10 * iContext->GetFactory()->GetResolution();
  QORListPtrQORCell edges;
  ioCap->GetBody(iContext)->GetCells(1, edges);
  for (QORPersistentCell* name : iNames) {
    QORListPtrQORCell shown;
    QORRawCollint directions;
    name->GetRepresentationInContainer(iContext, iConstructionBody, shown, &directions);
    // A name shown by no edge, or by several, offers no single course to compare with.
    if (shown.Size() != 1) continue;
    for (QORCell* edge : edges)
      if (const int sense = CompareCourse(edge->CastToEdge(), shown[1]->CastToEdge(), near)) {
        // The directions multiply: a name that runs against its edge, -1, and a cap edge that runs
        // against this one, -1, give 1.
        name->SetRepresentationInContainer(iContext, ioCap, edge, sense * directions[1]);
        break;
      }
  }
}

// Returns the shell of the cap, merged into the construction body. Null with oFailed set means
// that the sweep or the merge failed; null with oFailed untouched means that there was nothing to
// do, because of an earlier attempt or a missing or degenerated track.
QORPersistentShell* Link::NewCapSurface(QORPersistentBody* ioConstructionBody, QORPersistentCellsJournal* ioJournal,
                                        bool& oFailed, QORListPtrQORPersistentCell& oCells, bool iNewerKind,
                                        QORPersistentBody* iVolume) {
  QORAutoBaseGeoTrack* const geometry = GetGeoTrack();
  if (_capAttempted || !geometry || geometry->IsDegenerated()) return nullptr;
  // Set before the work starts, so that a failed attempt is not repeated either.
  _capAttempted = true;
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORPersistentCellFactory* const names = QORVUXCheck(ioConstructionBody)->GetPersistentCellFactory();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(GetOracle()->GetSoftwareConfiguration()));
  QORListPtrQORPersistentCell cells;
  QORRawCollint orientations;
  geometry->GetCells(cells, &orientations);
  QORBody* const edges = QORVUXCheck(ioConstructionBody->CreateExtractBody(context, cells, &orientations));

  QORBody* wall = SweepCap(journal, edges, ioConstructionBody);
  if (wall && iNewerKind && QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R19SP3)) {
    QORBody* part = nullptr;
    // An error may strike after some supporting faces were collected, so the list is emptied along
    // with giving up the cut.
    if (QORTry([&] { part = CutCapBySolid(journal, wall, edges, iVolume, oCells); }) || !part)
      oCells.RemoveAll();  // the sewing cuts the whole wall then
    else
      factory->Remove(std::exchange(wall, part));
  }
  // Both the sweep and the cut read these edges, so they cannot go earlier.
  factory->Remove(edges);
  if (!wall) return oFailed = true, nullptr;

  QORPersistentBody* cap = QORVUXCheck(names->CreatePersistentBody(context, FreezeQORBody(wall)));
  cap->CreateCellsFromQORBody(context, true, false, false);
  // The names have to be given while the cap is still a body of its own; it is merged and removed
  // below.
  NameCommonEdges(context, cells, ioConstructionBody, cap);
  if (ioJournal) {
    QORListPtrQORPersistentFace faces;
    cap->GetAllFaces(faces);
    // The faces of the cap are new and are reported as created from the cells at the end of the
    // ribbon.
    for (QORPersistentFace* face : faces) ioJournal->ReportCreation(face, cells);
  }
  // Made from the cap before the merge, since the cap body is removed whether this succeeds or
  // not.
  QORPersistentShell* const shell = cap->CreatePersistentShell(context);
  oFailed = !cap->MergeBodyInto(context, ioConstructionBody);
  names->RemoveBody(cap);
  return oFailed ? nullptr : shell;
}
