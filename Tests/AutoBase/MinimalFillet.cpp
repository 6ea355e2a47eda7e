#include "MinimalFillet.h"

#include <algorithm>

#include "AutoBase/Utilities.h"
#include "Topology/Queries.h"

namespace MinimalFillet {

using State = QORAutoBasePolyhedronVertexAttribute::State;

// ------------------------------------------------------------------ shells

void WorkBodyCreator::Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) {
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
      QORListPtrQORFace cells;
      QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, faces, skin, cells);
      for (QORFace* face : cells)
        shell->GetAttributeManager().PutAttributeOnCell(new QORFaceAutoBaseAttr(support), face);
    }
    auto* const connexion = new QORAutoBasePolyLineSupportConnexion(GetOracle(), &tool.radii);
    shell->SetPolyLineSupportConnexion(connexion);
    connexion->Compute(GetWorkBody(), shell, false, nullptr);
  }
}

// ------------------------------------------------------------------ frontiers

bool Obstacles::Stop(const QORMathPoint& iCentre) const {
  const QORMathVector reach(radius, radius, radius);
  const double least = radius * (1 - 1e-6);
  bool stopped = false;
  tree->ForEachInBox(iCentre - reach, iCentre + reach, [&](const QORTriangleTree::Triangle& iTriangle) {
    stopped = stopped || (partners[size_t(iTriangle.surface)] &&
                          QORTriangleTree::GetClosest(iTriangle, iCentre).DistanceTo(iCentre) < least);
  });
  return stopped;
}

QORMathPoint FrontiersExtractor::CentreAt(const QORAutoBaseUVWContextSet& iPlaces) const {
  QORMathPoint point;
  QORMathVector normal;
  iPlaces.GetUVContext(1).GetMathPoint(point);
  iPlaces.GetUVContext(1).GetNormal(normal);
  return point + normal * (convexity * radius);
}

int FrontiersExtractor::CreateStructuringElements(int, QORAutoBasePolyhedronVertexAttribute& iAttribute,
                                                  QORListPtrQORAutoBaseStructuringElement& ioElements, bool) {
  auto* const ball = new Ball;
  ball->centre = CentreAt(*iAttribute.GetContextSet());
  ioElements.Append(ball);
  return 0;
}

bool FrontiersExtractor::MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                       const QORAutoBasePolyhedronVertexAttribute& iSecond, int, int) {
  QORMathPoint from, to;
  iFirst.GetContextSet()->GetUVContext(1).GetMathPoint(from);
  iSecond.GetContextSet()->GetUVContext(1).GetMathPoint(to);
  return iFirst.GetState() == State::Colliding && iSecond.GetState() == State::Colliding &&
         from.DistanceTo(to) > GetRefinement();
}

int FrontiersExtractor::CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond,
                                             bool iOnBorder, bool iWeighted) {
  double free = 0, stopped = 1;  // weights of the second vertex
  if (ioPolyhedron.GetVertexAttributes()[iFirst].GetState() == State::Colliding) std::swap(free, stopped);
  for (int i = 0; iWeighted && i < 20; i++) {
    const double middle = (free + stopped) / 2;
    const auto places = ioPolyhedron.CreatePlaceBetween(iFirst, 1 - middle, iSecond, middle);
    if (!places) return 0;
    (obstacles->Stop(CentreAt(*places)) ? stopped : free) = middle;
  }
  const double weight = (free + stopped) / 2;
  return ioPolyhedron.ComputeVertexContexts(iFirst, 1 - weight, iSecond, weight, iOnBorder, true);
}

QORAutoBaseFrontierNode* FrontiersExtractor::CreateFrontierNode(QORAutoBasePolyLineSupport*,
                                                                const QORAutoBasePolyhedronVertexAttribute&,
                                                                const QORAutoBasePolyhedronVertexAttribute&,
                                                                QORAutoBasePolyhedronVertexAttribute& ioBetween) {
  const QORAutoBaseUVWContextSet& places = *ioBetween.GetContextSet();
  const QORMathPoint centre = CentreAt(places);
  QORMathPoint point;
  QORMathVector normal;
  places.GetUVContext(1).GetMathPoint(point);
  places.GetUVContext(1).GetNormal(normal);
  return new Node(point, normal, ioBetween.ReleaseContextSet(), convexity, centre);
}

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
      if (!mesh->IsTriangle(t)) continue;
      QORTriangleTree::Triangle one{{}, {}, {}, int(triangles.size()) + 1, 0, i};
      mesh->GetTriangle(t, corners);
      mesh->GetPosition(corners[0], one.a), mesh->GetPosition(corners[1], one.b), mesh->GetPosition(corners[2], one.c);
      triangles.push_back(one);
    }
  }
  const QORTriangleTree tree(std::move(triangles));

  for (int i = 1; i <= count; i++) {
    support = shell->GetPolyLineSupportAt(i);
    QORCldPolygon* const mesh = meshes[size_t(i) - 1];
    for (int sign : {1, -1}) {
      QORListPtrQORAutoBasePolyLineSupport partners;
      shell->GetPolyLineSupportConnexion()->GetConnectedSupports(support, partners, short(sign));
      if (!partners.Size()) continue;
      convexity = sign;
      obstacles = std::make_unique<Obstacles>(GetOracle());
      obstacles->tree = &tree, obstacles->radius = radius, obstacles->partners.resize(size_t(count) + 1);
      for (const QORAutoBasePolyLineSupport* partner : partners)
        obstacles->partners[size_t(partner->GetNumber())] = true;

      // Each kind refines a mesh of its own.
      const QORVar<QORIPolyMesh> copy(QORPolyMeshImpl::New());
      copy->Release();
      Polyhedron polyhedron(GetOracle(), true, copy, 2 * GetSag());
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
        polyhedron.GetTriangleAttributes().Set(number, new QORAutoBasePolyhedronTriangleAttribute);
      }

      while (RunFirstPass(polyhedron, *obstacles) > 0) {
      }
      BuildFrontiers(polyhedron, *obstacles, ioFrontiers);
    }
    if (iBar) iBar->SetSubstep(i);
  }
  for (QORCldPolygon* mesh : meshes) {
    QORAutoBasePolyhedron::DeleteAttributes(mesh);
    factory->Remove(mesh);
  }
}

// ------------------------------------------------------------------ couples

void CouplingEngine::CollectNearbySegmentations(QORAutoBasePolyPoint* iPoint,
                                                QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations) {
  // The contacts of a ball are two radii apart at most; neighbours on a frontier hardly more than one.
  const QORMathVector reach(4 * radius, 4 * radius, 4 * radius);
  const PointData& own = PointData::Of(iPoint);
  QORMathVector along;
  iPoint->GetTangent(along);
  QORListPtrQORAutoBasePolyPoint nearby;
  GetVoxelTree().GetPoints(QORMathBox(own.GetMathPoint() - reach, own.GetMathPoint() + reach), nearby);
  for (QORAutoBasePolyPoint* point : nearby) {
    const PointData& other = PointData::Of(point);
    if (other.convexity != own.convexity || point->GetSupport() == iPoint->GetSupport()) continue;
    auto* const target = new QORAutoBaseCouplingTarget;
    target->facing = iPoint;
    target->value = (other.centre - own.centre) * along;
    point->GetId()->SetAttachedObject(target);
    oSegmentations.AppendUnique(point->GetId()->GetSegmentation());
  }
}

QORAutoBasePolyPoint* CouplingEngine::SelectCandidate(QORAutoBasePolyPoint* iPoint,
                                                      const QORListPtrQORAutoBasePolyPoint& iA,
                                                      const QORListPtrQORAutoBasePolyPoint& iB) {
  const QORMathPoint centre = PointData::Of(iPoint).centre;
  QORAutoBasePolyPoint* nearest = nullptr;
  double least = radius / 4;
  for (int i = 1; i <= iA.Size(); i++) {
    const QORMathPoint a = PointData::Of(iA[i]).centre, b = PointData::Of(iB[i]).centre;
    const QORMathVector along = b - a;
    const double ratio = along.SquareNorm() > 0 ? std::clamp((centre - a) * along / along.SquareNorm(), 0., 1.) : 0;
    const double distance = centre.DistanceTo(a + along * ratio);
    if (distance < least) least = distance, nearest = ratio < .5 ? iA[i] : iB[i];
  }
  return nearest;
}

QORAutoBasePolyPointCouple* CouplingEngine::CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) {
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

void Generator::GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone&,
                                           QORListPtrQORAutoBaseBuildableObject&, QORAutoBaseProgressBar*, int) {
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
  CouplingEngine coupling(GetOracle(), tool.radius);
  coupling.SetSegmentations(segmentations);
  coupling.Run(pointCouples);
  FilterPolyPointCouples(segmentations, 1, pointCouples);
  findings.pointCouples += pointCouples.Size();

  QORListPtrQORAutoBasePolyLineExtractCouple couples;
  CreatePolyLineExtractCouples(iShell, segmentations, pointCouples, couples);
  for (const QORAutoBasePolyLineExtractCouple* couple : couples)
    (couple->GetOrientation() > 0 ? findings.convexCouples : findings.concaveCouples)++;

  QORListPtrQORAutoBasePolyLineExtractContainer containers;
  CollectSegmentationExtracts(segmentations, containers);
  QORAutoBaseSkeleton skeleton(GetOracle());
  QORAutoBaseSkeletonCreator(GetOracle()).CreateSkeleton(containers, couples, skeleton);
  findings.bones += skeleton.GetBones().Size();
  findings.joints += skeleton.GetJoints().Size();
  for (const QORAutoBaseSkeletonJoint* joint : skeleton.GetJoints()) {
    int bones = 0;
    for (const QORAutoBaseSkeletonCartilage* cartilage : joint->GetCartilages())
      bones += cartilage->GetBone() != nullptr;
    findings.bonesAtJoints.push_back(bones);
  }
  std::sort(findings.bonesAtJoints.begin(), findings.bonesAtJoints.end());
  for (QORAutoBasePolyPointCouple* couple : pointCouples) delete couple;
  for (QORAutoBasePolyLineExtractCouple* couple : couples) delete couple;
}

// ------------------------------------------------------------------ the run

void Operation::CheckPolyLinesCreated(bool, int iMostPolyLines) {
  if (!iMostPolyLines)
    GetOracle()->AttachError(
        new QORTopOpInError("TopOpInAutoFilletNoFilletToBeDone_ERR_8053", "QORTopologicalOperators"));
}

}  // namespace MinimalFillet
