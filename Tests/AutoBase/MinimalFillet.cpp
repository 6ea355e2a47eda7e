/*
 * Rolls a ball of one radius against a body and turns its path into fillet strips. Each shell is
 * split into supports; frontiers are traced on their meshes where the ball begins to touch a
 * neighbouring support, points of different frontiers are paired by their ball centres, and the
 * pairs become a skeleton whose bones give ribbons and whose joints give corner fills. The sign
 * called convexity or orientation is set during extraction and goes with points, couples and
 * ribbons to the end. The steps share the Tool, which holds the radius, the switches and the
 * findings, and each step needs the results of the one before.
 */
#include "MinimalFillet.h"

#include <algorithm>
#include <map>
#include <set>

#include "AutoBase/LinkTrack.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Operators/FilletContact.h"
#include "Operators/Primitives.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace MinimalFillet {

using State = QORAutoBasePolyhedronVertexAttribute::State;

// ------------------------------------------------------------------ shells

void WorkBodyCreator::Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) {
  // Makes one atomic operation for each shell of the body and gives it its skin, supports and
  // connexion. The tool goes along as the factory of extractors, so it must outlive the
  // operations.
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  QORListPtrQORDomain shells;
  GetWorkBody()->GetBody(context)->GetDomains(shells, 2, 3);
  for (QORDomain* domain : shells) {
    auto* const shell = new Shell(GetOracle());
    ioOperations.Append(shell);
    QORPersistentSkin* const skin = names->CreatePersistentSkinFromQORShell(context, domain->CastToShell());
    skin->CreateCellsFromQORBody(context, true, true, true);
    shell->SetSkin(skin);
    shell->SetWorkBody(GetWorkBody());
    shell->SetFrontiersExtractorFactory(&tool);
    // One entry becomes one support. A box with sharp edges gives six entries either way; where
    // faces join smoothly, smoothSkins puts them in one entry, so no frontier is sought between
    // them.
    std::vector<QORListPtrQORPersistentFace> regions;
    if (tool.smoothSkins) {
      QORListPtrQORPersistentShell smooth;
      skin->CreateSmoothSkins(context, smooth);
      for (QORPersistentShell* part : smooth) part->GetPersistentFaces(regions.emplace_back());
    } else {
      QORListPtrQORPersistentFace faces;
      skin->GetAllFaces(faces);
      for (QORPersistentFace* face : faces) regions.emplace_back().Append(face);
    }
    for (const QORListPtrQORPersistentFace& faces : regions) {
      auto* const support = new QORAutoBasePolyLineSupport(GetOracle(), skin, skin->GetShell(context));
      support->SetFaces(faces);
      shell->AppendPolyLineSupport(support);
      // The persistent faces are resolved to the faces of the body, and each is marked with its
      // support. RibbonCreator relies on this way back from a face to its support when it sorts
      // the contacts at a corner.
      QORListPtrQORFace cells;
      QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, faces, skin, cells);
      for (QORFace* face : cells)
        shell->GetAttributeManager().PutAttributeOnCell(new QORFaceAutoBaseAttr(support), face);
    }
    // Computed after the loop, when the shell has its supports and the faces carry their marks.
    // ExtractFrontiers asks it later which supports meet along convex or concave edges.
    auto* const connexion = new QORAutoBasePolyLineSupportConnexion(GetOracle(), &tool.radii);
    shell->SetPolyLineSupportConnexion(connexion);
    connexion->Compute(GetWorkBody(), shell, false, nullptr);
  }
}

// ------------------------------------------------------------------ frontiers

bool Obstacles::Stop(const QORMathPoint& iCentre) const {
  // The box around the ball only preselects triangles; the distance to the closest point of a
  // triangle decides. Partners are looked up by the support number that ExtractFrontiers stored in
  // the triangle.
  const QORMathVector reach(radius, radius, radius);
  // A ball that merely touches must not count as stopped, or rounding would decide at tangency.
  // With radius 1 a triangle has to come nearer than 0.999999.
  const double least = radius * (1 - 1e-6);
  bool stopped = false;
  // The walk through the box is not cut short, but after the first hit the left operand of the
  // "or" spares the distance computations.
  tree->ForEachInBox(iCentre - reach, iCentre + reach, [&](const QORTriangleTree::Triangle& iTriangle) {
    stopped = stopped || (partners[size_t(iTriangle.surface)] &&
                          QORTriangleTree::GetClosest(iTriangle, iCentre).DistanceTo(iCentre) < least);
  });
  return stopped;
}

// Moves from the surface point along the normal by the signed radius: with radius 2 and convexity
// -1 the centre is the point minus twice the normal. It reads the convexity of the current pass,
// so the result holds only for the kind of edge that ExtractFrontiers is working on.
QORMathPoint FrontiersExtractor::CentreAt(const QORAutoBaseUVWContextSet& iPlaces) const {
  QORMathPoint point;
  QORMathVector normal;
  iPlaces.GetUVContext(1).GetMathPoint(point);
  iPlaces.GetUVContext(1).GetNormal(normal);
  return point + normal * (convexity * radius);
}

// Puts one ball at the vertex for the collision test. Obstacles::CollideWith casts the element to
// Ball without checking, so no other type may be appended here.
int FrontiersExtractor::CreateStructuringElements(int, QORAutoBasePolyhedronVertexAttribute& iAttribute,
                                                  QORListPtrQORAutoBaseStructuringElement& ioElements, bool) {
  auto* const ball = new Ball;
  ball->centre = CentreAt(*iAttribute.GetContextSet());
  ioElements.Append(ball);
  return 0;
}

// Two colliding ends may still have a free stretch between them, so a long edge of that sort is
// split until it is no longer than the refinement. An edge with just one colliding end is left to
// CreateFrontierVertex, which searches along it.
bool FrontiersExtractor::MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                       const QORAutoBasePolyhedronVertexAttribute& iSecond, int, int) {
  QORMathPoint from, to;
  iFirst.GetContextSet()->GetUVContext(1).GetMathPoint(from);
  iSecond.GetContextSet()->GetUVContext(1).GetMathPoint(to);
  return iFirst.GetState() == State::Colliding && iSecond.GetState() == State::Colliding &&
         from.DistanceTo(to) > GetRefinement();
}

// Finds by bisection the place on an edge where the ball begins to collide. It expects one end to
// collide and the other to be free. The result is the number of the new vertex, or 0 when no place
// can be made between the ends.
int FrontiersExtractor::CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond,
                                             bool iOnBorder, bool iWeighted) {
  double free = 0, stopped = 1;  // weights of the second vertex
  // The search starts with the first vertex taken as free. If it is the colliding one, the weights
  // swap, so that "free" is 1 and "stopped" is 0 and the names stay true.
  if (ioPolyhedron.GetVertexAttributes()[iFirst].GetState() == State::Colliding) std::swap(free, stopped);
  // Suppose the first vertex is free and contact begins at weight 0.3: 0.5 collides, so "stopped"
  // becomes 0.5; 0.25 is free, so "free" becomes 0.25; 0.375 collides, and so on. Twenty halvings
  // narrow the interval to about a millionth of the edge.
  for (int i = 0; iWeighted && i < 20; i++) {
    const double middle = (free + stopped) / 2;
    const auto places = ioPolyhedron.CreatePlaceBetween(iFirst, 1 - middle, iSecond, middle);
    if (!places) return 0;
    (obstacles->Stop(CentreAt(*places)) ? stopped : free) = middle;
  }
  // Without iWeighted the loop does not run, and this gives 1/2, the middle of the edge.
  const double weight = (free + stopped) / 2;
  return ioPolyhedron.ComputeVertexContexts(iFirst, 1 - weight, iSecond, weight, iOnBorder, true);
}

QORAutoBaseFrontierNode* FrontiersExtractor::CreateFrontierNode(QORAutoBasePolyLineSupport*,
                                                                const QORAutoBasePolyhedronVertexAttribute&,
                                                                const QORAutoBasePolyhedronVertexAttribute&,
                                                                QORAutoBasePolyhedronVertexAttribute& ioBetween) {
  // The node takes over the context set from the attribute, so point, normal and centre are read
  // before the release. Convexity and centre go on through Node::CreatePointData to the polyline
  // points, where CouplingEngine compares them.
  const QORAutoBaseUVWContextSet& places = *ioBetween.GetContextSet();
  const QORMathPoint centre = CentreAt(places);
  QORMathPoint point;
  QORMathVector normal;
  places.GetUVContext(1).GetMathPoint(point);
  places.GetUVContext(1).GetNormal(normal);
  return new Node(point, normal, ioBetween.ReleaseContextSet(), convexity, centre);
}

// Works in two rounds. First the supports are meshed and their triangles gathered in one tree,
// because the obstacles of a support are triangles of others; then each support is examined once
// for convex and once for concave edges. The members support, convexity and obstacles are set for
// each pass and read by the overridden methods that run during it.
void FrontiersExtractor::ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = context->GetFactory();
  const int count = shell->GetNumberOfPolyLineSupports();
  std::vector<QORCldPolygon*> meshes;
  std::vector<QORTriangleTree::Triangle> triangles;
  const QORTessSettings settings(GetSag(), GetStep(), QORPI / 8, 0, 2, 3, "");
  for (int i = 1; i <= count; i++) {
    QORCldPolygon* const mesh = QORGeoFactoryProtected(factory).CreateCldPolygon();
    meshes.push_back(mesh);
    TesselateInCl(shell->GetPolyLineSupportAt(i)->GetBody(context), settings, mesh, 0, 1, 0, nullptr, "");
    for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
      // Numbers in the mesh can have gaps, so each one is checked before use, here as well as for
      // the vertices below.
      if (!mesh->IsTriangle(t)) continue;
      // Triangles are numbered from 1 across all supports. The last value is the number of the
      // support, the key with which Obstacles::Stop looks up its partners.
      QORTriangleTree::Triangle one{{}, {}, {}, int(triangles.size()) + 1, 0, i};
      mesh->GetTriangle(t, corners);
      mesh->GetPosition(corners[0], one.a), mesh->GetPosition(corners[1], one.b), mesh->GetPosition(corners[2], one.c);
      triangles.push_back(one);
    }
  }
  // The obstacles keep a bare pointer to this local tree, so Stop may be called only while this
  // method runs.
  const QORTriangleTree tree(std::move(triangles));

  for (int i = 1; i <= count; i++) {
    support = shell->GetPolyLineSupportAt(i);
    QORCldPolygon* const mesh = meshes[size_t(i) - 1];
    for (int sign : {1, -1}) {
      QORListPtrQORAutoBasePolyLineSupport partners;
      // A support without neighbours along edges of this sign can have no frontier of that kind,
      // so the pass is skipped.
      shell->GetPolyLineSupportConnexion()->GetConnectedSupports(support, partners, short(sign));
      if (!partners.Size()) continue;
      convexity = sign;
      // Made anew for each pass so that no partner of the previous sign stays marked. The flags
      // are indexed by support numbers, which must agree with the positions used for the
      // triangles; they start at 1, hence one slot more than there are supports.
      obstacles = std::make_unique<Obstacles>(GetOracle());
      obstacles->tree = &tree, obstacles->radius = radius, obstacles->partners.resize(size_t(count) + 1);
      for (const QORAutoBasePolyLineSupport* partner : partners)
        obstacles->partners[size_t(partner->GetNumber())] = true;

      // Each kind refines a mesh of its own.
      const QORVar<QORIPolyMesh> copy(QORPolyMeshImpl::New());
      // The variable holds a reference of its own, so the one that came from New is given back
      // here. From then on the mesh lives as long as the variable.
      copy->Release();
      Polyhedron polyhedron(GetOracle(), true, copy, 2 * GetSag());
      // Translates vertex numbers of the tessellation into those of the polyhedron, since gaps in
      // the former make them differ. Slots of missing vertices stay 0.
      std::vector<int> numbers(size_t(mesh->GetMaxVertex()) + 1);
      for (int v = 1; v <= mesh->GetMaxVertex(); v++) {
        if (!mesh->IsVertex(v)) continue;
        QORMathPoint position;
        mesh->GetPosition(v, position);
        numbers[size_t(v)] = polyhedron.AddVertex(
            position, new QORAutoBasePolyhedronVertexAttribute(
                          State::NotExamined, QORAutoBaseUVWContextSet::CreateOnBoundary(
                                                  GetOracle(), mesh->GetVertexAttribute(v), support->GetShell())));
      }
      for (int t = 1, corners[3], number; t <= mesh->GetMaxTriangle(); t++) {
        if (!mesh->IsTriangle(t)) continue;
        mesh->GetTriangle(t, corners);
        copy->AddTriangle(numbers[size_t(corners[0])], numbers[size_t(corners[1])], numbers[size_t(corners[2])],
                          number);
        // AddTriangle has just written the number of the new triangle; the attribute must be
        // stored under that number and not under t.
        polyhedron.GetTriangleAttributes().Set(number, new QORAutoBasePolyhedronTriangleAttribute);
      }

      // Passes may split edges, and vertices made that way start as NotExamined, see
      // Polyhedron::CreateVertexAttribute. So the pass is repeated until it returns 0 or less, and
      // frontiers are built only after that.
      while (RunFirstPass(polyhedron, *obstacles) > 0) {
      }
      BuildFrontiers(polyhedron, *obstacles, ioFrontiers);
    }
    if (iBar) iBar->SetSubstep(i);
  }
  // The meshes are kept until now because their vertex attributes are read again in the second
  // round, for each sign. The attributes are deleted before the mesh that carries them is removed.
  for (QORCldPolygon* mesh : meshes) {
    QORAutoBasePolyhedron::DeleteAttributes(mesh);
    factory->Remove(mesh);
  }
}

// ------------------------------------------------------------------ couples

CouplingEngine::CouplingEngine(QORTopOracle* iOracle, double iRadius,
                               const QORListPtrQORAutoBasePolyLineSegmentation& iLines)
    : QORAutoBaseCouplingEngine(iOracle, 1), radius(iRadius) {
  // Cuts the lines into spans between neighbouring points and files each span in a voxel tree
  // under the ball centre of its first point.
  SetSegmentations(iLines);
  QORMathBox box;
  for (int number = 1; number <= iLines.Size(); number++) {
    const QORAutoBasePolyLineSegmentation* const line = iLines[number];
    const int points = line->GetNumberOfPoints();
    // On a closed line the index 0 stands for the last point. Four points give the spans 4-1, 1-2,
    // 2-3 and 3-4 when closed, but only 1-2, 2-3 and 3-4 when open.
    for (int i = line->IsClosed() ? 0 : 1; i < points; i++) {
      spans.push_back({line->GetPolyPoint(i ? i : points), line->GetPolyPoint(i + 1), number});
      box.AddPoint(PointData::Of(spans.back().from).centre);
    }
  }
  // Without spans there is no box to divide, so the tree stays null; GetFacingPoints checks for
  // that.
  if (spans.empty()) return;
  tree.reset(CreatePolyVoxelTree(box, 8, 50, 50, 50, 2, 1));
  // The tree stores addresses of elements of the vector. They are inserted only once the vector is
  // complete, because growing it would move them; for the same reason it must not change
  // afterwards.
  for (Span& span : spans) tree->Insert(&span, PointData::Of(span.from).centre);
}

// Looks for spans of other supports whose line of ball centres passes close to the centre at this
// point, and returns at most one point for each line. Comparing centres instead of points on the
// skin tells whether one ball could touch both.
void CouplingEngine::GetFacingPoints(QORAutoBasePolyPoint* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) {
  const PointData& own = PointData::Of(iPoint);
  // The tree knows a span only by its first end, while the nearest place may lie further along it.
  // That is why the box is much wider than the distance that is finally accepted.
  const QORMathVector reach(4 * radius, 4 * radius, 4 * radius);  // neighbours on a line are hardly one radius apart
  QORListPtrVUXVoidP nearby;
  if (tree) tree->GetObjects(QORMathBox(own.centre - reach, own.centre + reach), nearby);
  QORMathVector ahead;
  iPoint->GetTangent(ahead);
  // The nearest one of each line: a ball in a corner touches three.
  struct Nearest {
    double distance;
    QORAutoBasePolyPoint* point = nullptr;
  };
  std::map<int, Nearest> nearest;
  for (const void* one : nearby) {
    const Span& span = *static_cast<const Span*>(one);
    const PointData &from = PointData::Of(span.from), &to = PointData::Of(span.to);
    // The same ball cannot lie on both sides of the skin, and a ribbon joins two different
    // supports, so points of the other sign or of the same support are passed over.
    if (from.convexity != own.convexity || span.from->GetSupport() == iPoint->GetSupport()) continue;
    // A line that ends before it comes beside the point faces others.
    const double before = (from.centre - own.centre) * ahead, after = (to.centre - own.centre) * ahead;
    const double resolution = GetOracle()->Tolerance().GetResolution();
    // The span must cross the plane through the own centre, square to the tangent. Offsets of -0.2
    // and 0.3 have a negative product and pass; 0.1 and 0.4 lie on one side and are dropped,
    // unless an end is within the resolution of the plane.
    if (std::min(std::abs(before), std::abs(after)) > resolution && before * after > 0) continue;
    const QORMathVector along = to.centre - from.centre;
    const double length = along.SquareNorm();
    // Here length is the squared length, so the quotient is a fraction of the span. For centres
    // (0,0,0) and (4,0,0) and an own centre (1,1,0) it is 4/16 = 0.25, which makes the distance 1
    // and the first end the nearer one. A span whose centres coincide gets 0, which avoids
    // dividing by zero.
    const double ratio = length > 0 ? std::clamp((own.centre - from.centre) * along / length, 0., 1.) : 0;
    const double distance = own.centre.DistanceTo(from.centre + along * ratio);
    // The first span of a line sets the limit to a quarter of the radius with no point; later
    // spans find the entry and leave it as it is. With radius 8 only distances below 2 can
    // therefore give a point.
    Nearest& best = nearest.try_emplace(span.line, Nearest{radius / 4}).first->second;
    if (distance < best.distance) best = {distance, ratio < .5 ? span.from : span.to};
  }
  // Lines come in the order of their numbers, so the result does not depend on the order in which
  // the tree returns the spans. An entry without a point had no span within the limit.
  for (const auto& [line, best] : nearest)
    if (best.point) oPoints.Append(best.point);
}

QORAutoBasePolyPointCouple* CouplingEngine::CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) {
  // The couple is entered at both points, since the filtering of couples starts from the points.
  // The orientation may be taken from either one, as GetFacingPoints pairs only points of equal
  // convexity.
  auto* const couple = new QORAutoBasePolyPointCouple(GetOracle(), 1);
  couple->SetPolyPoint(1, iFirst, iFirst->GetId()->GetSegmentation());
  couple->SetPolyPoint(2, iSecond, iSecond->GetId()->GetSegmentation());
  couple->SetOrientation(PointData::Of(iFirst).convexity);
  iFirst->AddCouple(couple);
  iSecond->AddCouple(couple);
  return couple;
}

// ------------------------------------------------------------------ skeleton

QORAutoTool* Generator::GetCoupleBuilderContext() { return &tool; }

void Generator::AddCreators(QORAutoBaseMultiZoneCreator& ioCreator) {
  // The value of blends reaches CornerCreator as withGaps: it decides whether a corner gets tracks
  // along the skin between its ribbons.
  ioCreator.AddCreator(new RibbonCreator(GetOracle(), tool));
  ioCreator.AddCreator(new CornerCreator(GetOracle(), tool.blends));
}

/// Each point keeps its couples with the nearest polyline only.
static void FilterPolyPointCouples(const QORListPtrQORAutoBasePolyLineSegmentation& iLines,
                                   QORListPtrQORAutoBasePolyPointCouple& ioCouples) {
  // A couple can be rejected from both of its points, and the set keeps it from being deleted
  // twice. Deletion waits until the end because the points visited later still look at their
  // couples.
  std::set<QORAutoBasePolyPointCouple*> rejected;
  for (const QORAutoBasePolyLineSegmentation* line : iLines)
    for (int i = 1; i <= line->GetNumberOfPoints(); i++) {
      QORAutoBasePolyPoint* const point = line->GetPolyPoint(i);
      const auto lineAcross = [&](const QORAutoBasePolyPointCouple* couple) {
        // The sides are 1 and 2, so 3 minus one's own side is the other.
        return couple->GetSegmentation(3 - couple->GetSide(point));
      };
      // min_element returns the end of an empty range, which must not be dereferenced, so points
      // without couples are skipped first.
      if (!point->GetNumberOfCouples()) continue;
      const QORAutoBasePolyPointCouple* const nearest =
          *std::ranges::min_element(point->GetAllCouples(), {}, [&](const QORAutoBasePolyPointCouple* couple) {
            return couple->GetOtherPolyPoint(point)->GetMathPoint().SquareDistanceTo(point->GetMathPoint());
          });
      for (QORAutoBasePolyPointCouple* couple : point->GetAllCouples())
        if (lineAcross(couple) != lineAcross(nearest)) rejected.insert(couple);
    }
  for (QORAutoBasePolyPointCouple* couple : rejected) ioCouples.RemoveValue(couple), delete couple;
}

void Generator::GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                           QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar*,
                                           int) {
  // Goes from the polylines of one shell to its skeleton and, if asked for, to zones. The findings
  // are added up over the shells and are not reset here.
  Findings& findings = tool.findings;
  for (int i = 1; i <= iShell->GetNumberOfPolyLines(); i++) {
    findings.frontiers++;
    findings.closedFrontiers += iShell->GetPolyLine(i)->IsClosed();
    findings.points += iShell->GetPolyLine(i)->GetNumberOfPoints();
  }

  QORListPtrQORAutoBasePolyLineSegmentation segmentations;
  QORListPtrQORAutoBasePolyPointCouple pointCouples;
  CreateSegmentations(iShell, segmentations, false);
  GetSegmentations().Append(segmentations);
  // The engine and its tree exist only for this statement; the couples it made remain in
  // pointCouples and are deleted at the end of this method.
  CouplingEngine(GetOracle(), tool.radius, segmentations).Run(pointCouples);
  FilterPolyPointCouples(segmentations, pointCouples);
  findings.pointCouples += pointCouples.Size();

  QORListPtrQORAutoBasePolyLineExtractCouple couples;
  CreatePolyLineExtractCouples(iShell, segmentations, pointCouples, couples);
  // The sign comes from the convexity of the points, by way of CreateCouple and
  // Tool::CreatePolyLineExtractCouple.
  for (const QORAutoBasePolyLineExtractCouple* couple : couples)
    (couple->GetOrientation() > 0 ? findings.convexCouples : findings.concaveCouples)++;

  QORListPtrQORAutoBasePolyLineExtractContainer containers;
  CollectSegmentationExtracts(segmentations, containers);
  // The skeleton is local to this call, while ribbons are built later. What they need to know
  // about the joints is therefore copied into RibbonConstructor::corners when the zones are made.
  QORAutoBaseSkeleton skeleton(GetOracle());
  QORAutoBaseSkeletonCreator(GetOracle()).CreateSkeleton(containers, couples, skeleton);
  findings.bones += skeleton.GetBones().Size();
  findings.joints += skeleton.GetJoints().Size();
  // Only cartilages that lead to a bone are counted. At the corner of a box three filleted edges
  // meet, which gives 3.
  for (const QORAutoBaseSkeletonJoint* joint : skeleton.GetJoints()) {
    int bones = 0;
    for (const QORAutoBaseSkeletonCartilage* cartilage : joint->GetCartilages())
      bones += cartilage->GetBone() != nullptr;
    findings.bonesAtJoints.push_back(bones);
  }
  std::sort(findings.bonesAtJoints.begin(), findings.bonesAtJoints.end());
  if (tool.createsZones) {
    QORAutoBaseMultiZoneCreator creator(GetOracle(), nullptr);
    AddCreators(creator);
    creator.SetSkin(iShell->GetSkinRepresentation());
    QORListPtrQORAutoBaseZone zones;
    QORListPtrQORAutoBaseTrack tracks;
    QORListPtrQORAutoBaseBuildableObject inits;
    creator.CreateZonesFromSkeleton(skeleton, zones, tracks, inits);
    // Zones first: they give their tracks the constructors that they need.
    for (QORAutoBaseZone* zone : zones) ioObjects.Append(zone);
    for (QORAutoBaseTrack* track : tracks) ioObjects.Append(track);
    ioObjects.Append(inits);
    ioZones.Append(zones);
  }
  // Point couples are not needed once the skeleton and zones exist. Extract couples are deleted
  // only if no zones were made, because a linear zone still reads its couple when
  // RibbonConstructor builds the body.
  for (QORAutoBasePolyPointCouple* couple : pointCouples) delete couple;
  if (!tool.createsZones)
    for (QORAutoBasePolyLineExtractCouple* couple : couples) delete couple;
}

// ------------------------------------------------------------------ zones

void RibbonCreator::CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) {
  // With blends the base class makes the constructor, and such ribbons are not counted in
  // "created".
  if (tool.blends) return QORAutoBaseLinearZoneCreator::CreateZoneConstructor(ioZone);
  created++;
  // Numbers start at 1, so failsAt receives 1 for the first ribbon. It is tested before the call
  // because calling an empty std::function throws.
  auto* const constructor = new RibbonConstructor(GetOracle(), tool.radius, tool.failsAt && tool.failsAt(created));
  constructor->SetLinearZone(ioZone);
  ioZone->SetConstructor(constructor);
  // Collects for each end the places where the ball touches the skin at the joint. End +1 goes to
  // corners[0], end -1 to corners[1].
  for (int end : {1, -1}) {
    const QORAutoBaseSkeletonCartilage* const cartilage =
        ioZone->GetPolyLineExtractCouple()->GetBone()->GetCartilage(end);
    // An end that meets no joint keeps an empty list, and CreateRibbonBody then sets no limit
    // there.
    if (!cartilage || !cartilage->GetJoint()) continue;
    for (const QORAutoBaseSkeletonCartilage* one : cartilage->GetJoint()->GetCartilages()) {
      if (!one->GetBone()) continue;
      for (int side : {1, -1}) {
        // End e of a couple is end e of its extract +1 and end -e of the other one.
        const QORAutoBasePolyPoint* const point =
            one->GetBone()->GetCouple()->GetExtremity(side, side * one->GetSide());
        const QORAutoBaseUVContext& place = point->GetContextSet()->GetUVContext(1);
        auto& corner = constructor->corners[end < 0];
        // Neighbouring bones share supports, so each support is taken once. Three bones with two
        // sides each give six points at the corner of a box, but only three contacts.
        if (std::none_of(corner.begin(), corner.end(), [&](const Contact& iOne) {
              return QORAutoBasePolyLineSupport::GetSupportOfCell(iOne.face) == point->GetSupport();
            }))
          corner.push_back({place.GetFace(), QORSurParam(place.GetU(), place.GetV(), place.GetSurface())});
      }
    }
  }
}

/// The ball that touches three faces: its centre and the contacts. False when there is none.
static bool FindBall(QORGeoFactory* iFactory, const std::vector<Contact>& iFaces, QORBody* iBody, int iConvexity,
                     double iRadius, QORMathPoint& oCentre, QORMathPoint oContacts[3]) {
  // The stored places are only near the contacts; they are the starting values from which the
  // solver finds the exact ones. A joint where more or fewer than three supports meet has no ball
  // here.
  if (iFaces.size() != 3) return false;
  QORSurface* surfaces[3];
  QORSurLimits limits[3];
  short sides[3];
  for (int i = 0; i < 3; i++) {
    QORFace* const face = iFaces[size_t(i)].face;
    surfaces[i] = face->GetSurface();
    face->GetLimits(limits[i]);
    QORMathVector ofSurface;
    surfaces[i]->EvalNormal(iFaces[size_t(i)].place, ofSurface);
    const QORMathVector inwards = QORkyvOrientationUtil::ComputeNormalVsShell(face, iBody, iFaces[size_t(i)].place);
    // Tells whether the ball lies along the normal of the surface or against it, as a surface may
    // be oriented otherwise than the shell. If its normal opposes the inward one and the edge is
    // concave, the product of two negative signs gives 1: the centre lies along the surface
    // normal.
    sides[i] = ofSurface * inwards * iConvexity > 0 ? 1 : -1;
  }
  const QORConstantFilletTool tool(nullptr, iRadius);
  QORConnectSphereReconverge ball(iFactory, nullptr, surfaces[0], sides[0], limits[0], iFaces[0].place, surfaces[1],
                                  sides[1], limits[1], iFaces[1].place, surfaces[2], sides[2], limits[2],
                                  iFaces[2].place, &tool);
  if (!ball.HasSolution()) return false;
  for (int i = 0; i < 3; i++) {
    QORSurParam place;
    QORMathVector normal;
    ball.GetParam(i + 1, place);
    surfaces[i]->EvalPoint(place, oContacts[i]);
    surfaces[i]->EvalNormal(place, normal);
    // Each contact leads to the same centre within the precision of the solver, so it does no harm
    // that the last one overwrites the others.
    oCentre = oContacts[i] + normal * (sides[i] * iRadius);
  }
  return true;
}

void RibbonConstructor::CreateRibbonBody(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal* ioJournal,
                                         Ribbon& oRibbon) {
  // Here and at the later returns oRibbon is left as it came, so the zone gets no body from this
  // method.
  if (fails) return;
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORGeoFactory* const factory = context->GetFactory();
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  QORAutoBasePolyLineExtractCouple* const couple = GetLinearZone()->GetPolyLineExtractCouple();
  const int convexity = couple->GetOrientation();
  QORAutoBaseAtomicOperation* const shell = couple->GetExtract(1)->GetPolyLine()->GetAtomicOperation();
  QORBody* const body = shell->GetWorkBody()->GetBody(context);

  // Index 0 holds the faces of side +1 and index 1 those of side -1. The order of the arms at the
  // ends depends on this.
  QORListPtrQORFace faces[2];
  for (int side : {1, -1})
    QORPersistentFace::GetListPOfPersistentFacesRepresentation(
        context, couple->GetExtract(side)->GetPolyLine()->GetSupport()->GetFaces(), shell->GetSkinRepresentation(),
        faces[side < 0]);
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(GetOracle()->GetSoftwareConfiguration()));
  const QORTopData data(GetOracle()->GetSoftwareConfiguration(), journal);
  const QORAutoBasePolyLineExtract* const along = couple->GetExtract(1);
  // The middle point of the first extract, number 3 of 5 or 2 of 4. It serves to tell which way
  // the ribbon runs from an end, and which solution is meant if there are several.
  const QORMathPoint middle = along->GetPolyPoint((along->GetNumberOfPoints() + 1) / 2)->GetMathPoint();

  struct End {
    QORMathPoint centre;
    QORMathVector inwards;
    QORMathPoint start;  // of the track across it
  };
  std::vector<std::pair<int, End>> ends;
  std::vector<std::pair<QORBody*, int>> limits;
  // Places a disc at each end where a ball is found, in the plane through its centre and its
  // contacts with the two supports of this ribbon. An end without such a ball is left unlimited.
  for (int end : {1, -1}) {
    QORMathPoint centre, contacts[3];
    const std::vector<Contact>& corner = corners[end < 0];
    if (corner.empty() || !FindBall(factory, corner, body, convexity, radius, centre, contacts)) continue;
    std::vector<QORMathVector> arms;  // to its own two supports
    // Of the three contacts, one belongs to the support that crosses the end and is left out. The
    // outer loop goes by side, so arms[0] points to side +1 and arms[1] to side -1.
    for (const QORListPtrQORFace& own : faces)
      for (size_t i = 0; i < 3; i++)
        if (own.Locate(corner[i].face)) arms.push_back(contacts[i] - centre);
    if (arms.size() != 2) continue;
    // The cross product is perpendicular to both arms and so runs along the ribbon, in either
    // sense. The sign is then chosen so that it points from the end towards the middle.
    QORMathVector inwards = arms[0] ^ arms[1];
    inwards.Normalize();
    if (inwards * (middle - centre) < 0) inwards *= -1;
    const QORMathVector u = arms[0], v = inwards ^ u;
    // The arc of the ball is one radius away from the centre, so a disc of twice the radius
    // reaches beyond the whole section.
    QORBody* const disc = QORCreateCircularBody(factory, centre, factory->CreatePlane(centre, centre + u, centre + v),
                                                2 * radius, QORTopData());
    QORListPtrQORCell discFaces;
    QORMathVector normal;
    disc->GetCells(2, discFaces);
    QORTopTools::EvalNormalOnShell(discFaces[1]->CastToFace(), normal);
    // The disc may come out facing either way. The sign records whether its normal points towards
    // the middle of the ribbon.
    limits.emplace_back(disc, normal * inwards > 0 ? 1 : -1);
    // The track across an end runs from the side of the same sign to the other one.
    ends.push_back({end, {centre, inwards, centre + arms[end < 0]}});
  }

  // No strip closes to a ring: one for each face along it.
  QORListPtrQORBody strips;
  // The side with more faces sets the number of pieces, and on a tie it is side +1. For a ring
  // between one plane and two half cylinders on side -1, longer is 1 and pieces is 2.
  const int longer = faces[1].Size() > faces[0].Size();
  const int pieces = couple->IsClosed() ? faces[longer].Size() : 1;
  for (int i = 1; i <= pieces; i++) {
    QORListPtrQORFace part[2] = {faces[0], faces[1]};
    // Only the longer side is cut down to one face; the other keeps its whole list, since each
    // piece may run along any of it.
    if (pieces > 1) part[longer].RemoveAll(), part[longer].Append(faces[longer][i]);
    QORDynFilletRadius one(radius);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&one);
    QORDynFaceFaceFilletRibbon ribbon(part[0], part[1], radii);
    QORDynAdvancedFillet fillet(factory, data, body);
    fillet.Append(&ribbon);
    // The middle point lies on just one piece of a ring and would mislead the choice for the
    // others, so it is given only to an undivided ribbon.
    if (pieces == 1) fillet.SetBestInInSelectionPoint(middle);
    for (auto& [disc, side] : limits) fillet.AppendLimitingShell(disc, disc->GetDomain(1)->CastToShell(), side);
    fillet.Run();
    if (QORBody* const strip = fillet.GetResult()) strips.Append(strip);
  }
  // One missing piece would leave a hole in the ring, so a partial result is dropped entirely.
  if (strips.Size() != pieces) return;
  QORBody* strip = strips[1];
  if (pieces > 1) {
    const std::unique_ptr<QORTopOperator> join(QORCreateTopAssemble(factory, data, strips));
    join->Run();
    strip = join->GetResult();
  }
  if (!strip) return;
  oRibbon.body = CreatePersistentBody(names, strip, convexity > 0, journal);
  if (ioJournal) GetLinearZone()->ReportCreationInJournal(context, ioJournal, journal, oRibbon.body, false);
  QORListPtrQORCell edges;
  strip->GetCells(1, edges);
  // Looks for the edge of the strip that each disc cut, to tie it to the track across that end.
  for (const auto& [end, at] : ends)
    for (QORCell* cell : edges) {
      QOREdge* const edge = cell->CastToEdge();
      QORMathPoint point;
      QORTopTools::EvalMiddle(edge, point);
      // An edge belongs to the end if its middle lies in the plane of the disc and near the ball.
      // With radius 5 that means within 0.005 of the plane and 10 of the centre; the second bound
      // keeps out edges that cross the same plane elsewhere.
      if (std::abs((point - at.centre) * at.inwards) > 1e-3 * radius || point.DistanceTo(at.centre) > 2 * radius)
        continue;
      QORAutoBaseLinkTrack* const track = GetLinearZone()->GetEndLinkTrack(end);
      const int orientation = track->GetOrientationInZone(GetLinearZone());
      QORMathPoint from, to;
      edge->GetStartVertex()->GetMathPoint(from), edge->GetEndVertex()->GetMathPoint(to);
      // The edge may run either way; 1 means that it starts at the contact where the track starts.
      const int direction = from.DistanceTo(at.start) < to.DistanceTo(at.start) ? 1 : -1;
      oRibbon.endEdges[end < 0].Append(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(names, edge));
      oRibbon.endOrientations[end < 0] = direction * orientation;
      // Ribbons that meet at a corner share its points by name.
      for (int side : {-1, 1}) {
        QORAutoBaseGeoVertex* const vertex = track->GetGeoVertex(side * orientation);
        QORPersistentVertex* const name = vertex->ProvidePersistentVertex(*names);
        // Picks the vertex of the edge that lies at this end of the track. With direction 1, side
        // -1 takes the start vertex; with direction -1 the product is positive, and the same side
        // takes the end vertex.
        name->SetRepresentationInContainer(context, oRibbon.body,
                                           side * direction < 0 ? edge->GetStartVertex() : edge->GetEndVertex(), 1);
        vertex->SetPersistentVertex(name, oRibbon.body);
      }
    }
}

void CornerCreator::CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                               QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // Fills a joint only if exactly three bones of one sign meet there. Orientations of 1, 1 and 1
  // sum to 3 and pass; 1, 1 and -1 sum to 1, and the joint is left without a zone and not marked
  // as handled. The element must be a joint.
  int bones = 0, sum = 0;
  for (QORAutoBaseSkeletonCartilage* cartilage : iElement->GetAsJoint()->GetCartilages())
    if (cartilage->GetBone()) bones++, sum += cartilage->GetBone()->GetCouple()->GetOrientation();
  if (bones != 3 || std::abs(sum) != 3) return;
  auto* const zone = new QORAutoBaseHardZone(GetOracle());
  ioZones.Append(zone);
  QORListPtrQORAutoBaseTrack tracks;
  QORRawCollint orientations;
  // Balls leave no gap between ribbons; blends end before the corner, and the fill lies on the skin there.
  for (QORAutoBaseSkeletonCartilage* cartilage : iElement->GetAsJoint()->GetCartilages())
    if (cartilage->GetBone() || withGaps) CreateTrackForCartilage(cartilage, tracks, orientations);
  ioTracks.Append(tracks);
  // Both lists were filled together, one orientation for each track, and must stay in step. The
  // zone receives them before its init object and constructors are made.
  zone->AddTracks(tracks, orientations);
  auto* const init = new QORAutoBaseHardZoneInit(GetOracle(), zone);
  ioObjects.Append(init);
  init->CreateConstructor();
  zone->CreateConstructor();
  iElement->GetAsJoint()->SetAssociatedObject(zone);
  iElement->SetHandled(true);
}

// ------------------------------------------------------------------ the run

void Operation::CheckPolyLinesCreated(bool, int iMostPolyLines) {
  // A count of zero means that no shell gave a frontier, so there is nothing to fillet and the
  // error is attached to the oracle.
  if (!iMostPolyLines)
    GetOracle()->AttachError(
        new QORTopOpInError("TopOpInAutoFilletNoFilletToBeDone_ERR_8053", "QORTopologicalOperators"));
}

}  // namespace MinimalFillet
