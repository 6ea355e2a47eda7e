#pragma once
// The least fillet that the engine can run: one radius, a ball rolled along all convex and all concave edges.
//
//   Engine engine;
//   MinimalFillet::Tool tool(&engine.oracle, 1);
//   MinimalFillet::Operation operation(&engine.oracle, tool);
//   operation.Run(part);
//
// A support is a smooth skin. On its mesh a ball is put on each vertex, inside the matter for convex edges and outside
// for concave ones; the frontier runs where it begins to touch a support that it meets along such an edge.
#include <functional>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Coupling.h"
#include "AutoBase/Dressmaker.h"
#include "AutoBase/Extract.h"
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/Generator.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/Operation.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Skeleton.h"
#include "AutoBase/Support.h"
#include "AutoBase/SupportConnexion.h"
#include "AutoBase/Tool.h"
#include "AutoBase/ZoneCreators.h"
#include "Engine.h"
#include "Maths/Numerics.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"

namespace MinimalFillet {

class Tool;

// ------------------------------------------------------------------ shells

struct Shell : QORAutoBaseAtomicOperation {
  using QORAutoBaseAtomicOperation::GetAttributeManager;
  using QORAutoBaseAtomicOperation::QORAutoBaseAtomicOperation;
};

struct WorkBodyCreator : QORAutoWorkBodyCreator {
  WorkBodyCreator(QORTopOracle* iOracle, Tool& iTool) : QORAutoWorkBodyCreator(iOracle), tool(iTool) {}
  void Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) override;
  Tool& tool;
};

// ------------------------------------------------------------------ frontiers

/// Where the ball lies against the skin: +1 in the matter, at convex edges; -1 outside, at concave ones.
struct PointData : QORAutoBasePolyPointData {
  PointData(int iConvexity, const QORMathPoint& iCentre) : convexity(iConvexity), centre(iCentre) {}
  int GetScanType() override { return 1; }
  static const PointData& Of(const QORAutoBasePolyPoint* iPoint) {
    return static_cast<const PointData&>(iPoint->GetData());
  }

  int convexity;
  QORMathPoint centre;
};

struct Node : QORAutoBaseFrontierNode {
  Node(const QORMathPoint& iPosition, const QORMathVector& iNormal, QORAutoBaseUVWContextSet* iPlaces, int iConvexity,
       const QORMathPoint& iCentre)
      : QORAutoBaseFrontierNode(iPosition, iNormal, iPlaces), convexity(iConvexity), centre(iCentre) {}
  QORAutoBasePolyPointData* CreatePointData() const override { return new PointData(convexity, centre); }

  int convexity;
  QORMathPoint centre;
};

struct Ball : QORAutoBaseStructuringElement {
  QORMathPoint centre;
};

/// The triangles of those supports that meet one along edges of one kind.
struct Obstacles : QORAutoBaseCollidable {
  using QORAutoBaseCollidable::QORAutoBaseCollidable;
  bool Stop(const QORMathPoint& iCentre) const;
  bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision&, bool) override {
    return Stop(static_cast<Ball*>(iElement)->centre);
  }

  const QORTriangleTree* tree = nullptr;
  std::vector<bool> partners;  // by the number of the support
  double radius = 0;
};

struct Polyhedron : QORAutoBasePolyhedron {
  using QORAutoBasePolyhedron::QORAutoBasePolyhedron;
  QORAutoBasePolyhedronVertexAttribute* CreateVertexAttribute(const QORAutoBasePolyhedronVertexAttribute&,
                                                              const QORAutoBasePolyhedronVertexAttribute&, bool,
                                                              QORAutoBaseUVWContextSet* iPlaces) override {
    return new QORAutoBasePolyhedronVertexAttribute(QORAutoBasePolyhedronVertexAttribute::NotExamined, iPlaces);
  }
  QORAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(
      const QORAutoBasePolyhedronTriangleAttribute& iOfWhole) override {
    auto* const made = new QORAutoBasePolyhedronTriangleAttribute;
    made->SetState(iOfWhole.GetState());
    return made;
  }
};

struct FrontiersExtractor : QORAutoBaseFrontiersExtractor {
  FrontiersExtractor(QORTopOracle* iOracle, QORAutoBaseAtomicOperation* iShell, double iRadius)
      : QORAutoBaseFrontiersExtractor(iOracle, iRadius, iRadius / 20, 0), shell(iShell), radius(iRadius) {}

  void ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) override;
  int CreateStructuringElements(int iVertex, QORAutoBasePolyhedronVertexAttribute& iAttribute,
                                QORListPtrQORAutoBaseStructuringElement& ioElements, bool) override;
  int CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iOnBorder,
                           bool iWeighted) override;
  bool MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                     const QORAutoBasePolyhedronVertexAttribute& iSecond, int, int) override;
  bool ComputeEdgeSplit(const QORAutoBasePolyhedronVertexAttribute&, const QORAutoBasePolyhedronVertexAttribute&, int,
                        int, QORAutoBaseCollidable&, QORAutoBaseUVWContextSet*& oPlaces) override {
    return oPlaces = nullptr, false;
  }
  QORAutoBasePolyLineSupport* CreateFrontierData(const QORAutoBasePolyhedronVertexAttribute&,
                                                 const QORAutoBasePolyhedronVertexAttribute&,
                                                 QORAutoBasePolyhedronVertexAttribute&) override {
    return support;
  }
  QORAutoBaseFrontierNode* CreateFrontierNode(QORAutoBasePolyLineSupport*, const QORAutoBasePolyhedronVertexAttribute&,
                                              const QORAutoBasePolyhedronVertexAttribute&,
                                              QORAutoBasePolyhedronVertexAttribute& ioBetween) override;

  QORMathPoint CentreAt(const QORAutoBaseUVWContextSet& iPlaces) const;

  QORAutoBaseAtomicOperation* shell;
  double radius;
  QORAutoBasePolyLineSupport* support = nullptr;  // the one at work
  int convexity = 1;
  std::unique_ptr<Obstacles> obstacles;
};

// ------------------------------------------------------------------ couples

/// Two points face each other when one ball touches both.
struct CouplingEngine : QORAutoBaseCouplingEngine {
  CouplingEngine(QORTopOracle* iOracle, double iRadius, const QORListPtrQORAutoBasePolyLineSegmentation& iLines);
  void GetFacingPoints(QORAutoBasePolyPoint* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) override;
  QORAutoBasePolyPointCouple* CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) override;

  double radius;
  struct Span {
    QORAutoBasePolyPoint *from, *to;
    int line;
  };
  std::vector<Span> spans;  // of the lines, found by the balls' centres
  std::unique_ptr<QORPolyVoxelTree, void (*)(QORPolyVoxelTree*)> tree{nullptr, RemovePolyVoxelTree};
};

struct Generator : QORAutoBuildableObjectsGenerator {
  Generator(QORTopOracle* iOracle, Tool& iTool) : QORAutoBuildableObjectsGenerator(iOracle), tool(iTool) {}
  QORAutoTool* GetCoupleBuilderContext() override;
  void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iShell, QORListPtrQORAutoBaseZone& ioZones,
                                  QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar*,
                                  int) override;
  virtual void AddCreators(QORAutoBaseMultiZoneCreator& ioCreator);  // of zones
  Tool& tool;
};

// ------------------------------------------------------------------ zones

/// Where a ball at a corner touches the skin.
struct Contact {
  QORFace* face;
  QORSurParam place;
};

/// The strip that the ball leaves between two supports. At corners it ends where the ball touches a third one.
struct RibbonConstructor : QORAutoBaseLinearZoneConstructor {
  RibbonConstructor(QORTopOracle* iOracle, double iRadius, bool iFails)
      : QORAutoBaseLinearZoneConstructor(iOracle), radius(iRadius), fails(iFails) {}
  void CreateRibbonBody(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal* ioJournal,
                        Ribbon& oRibbon) override;
  int GetShellDisplayIndex() override { return 1; }
  void GetShellColour(QORAutoBaseColor& oColour) override { oColour = QORAutoBaseColor(0, 15, 0); }

  double radius;
  bool fails;
  std::vector<Contact> corners[2];  // at its ends +1 and -1: about the contacts with all supports that meet there
};

struct RibbonCreator : QORAutoBaseLinearZoneCreator {
  RibbonCreator(QORTopOracle* iOracle, Tool& iTool) : QORAutoBaseLinearZoneCreator(iOracle, nullptr), tool(iTool) {}
  void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) override;
  Tool& tool;
  int created = 0;
};

/// A fill where three ribbons of one kind meet.
struct CornerCreator : QORAutoBaseHardZoneCreator {
  CornerCreator(QORTopOracle* iOracle, bool iWithGaps)
      : QORAutoBaseHardZoneCreator(iOracle, nullptr), withGaps(iWithGaps) {}
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  bool withGaps;
};

// ------------------------------------------------------------------ the tool

/// What came out of the steps, for tests to look at.
struct Findings {
  int frontiers = 0, closedFrontiers = 0, points = 0, pointCouples = 0;
  int convexCouples = 0, concaveCouples = 0, bones = 0, joints = 0;
  std::vector<int> bonesAtJoints;  // in ascending order
};

class Tool : public QORAutoTool {
 public:
  Tool(QORTopOracle* iOracle, double iRadius) : QORAutoTool(iOracle), radius(iRadius) {
    radii.SetConvexRadius(iRadius), radii.SetConcaveRadius(iRadius);
  }
  QORAutoWorkBodyCreator* CreateWorkBodyCreator() override { return new WorkBodyCreator(GetOracle(), *this); }
  QORAutoBaseFrontiersExtractor* PrepareAtomicOperation(QORAutoBaseAtomicOperation* iShell) override {
    return new FrontiersExtractor(GetOracle(), iShell, radius);
  }
  QORAutoBuildableObjectsGenerator* CreateGenerator() override { return new Generator(GetOracle(), *this); }
  QORAutoBasePolyLineExtractCouple* CreatePolyLineExtractCouple(QORAutoBasePolyPointCouple* iModel) override {
    auto* const couple = new QORAutoBasePolyLineExtractCouple(GetOracle(), iModel->GetType());
    couple->SetOrientation(iModel->GetOrientation());
    return couple;
  }
  void ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) override {
    ioDressmaker->SetTrimAllFaces(!blends);  // balls leave no tracks on the skin that would tell which faces to trim
  }

  double radius;
  bool createsZones = false;
  bool blends = false;               // ribbons as the engine builds them by itself, without a ball
  std::function<bool(int)> failsAt;  // ribbons that are not to be built, by their numbers
  bool smoothSkins = true;           // else each face is a support of its own
  QORAutoFilletRadiiSpecification radii;
  Findings findings;
};

class Operation : public QORAutoBaseOperation {
 public:
  Operation(QORTopOracle* iOracle, Tool& iTool) : QORAutoBaseOperation(iOracle), tool(iTool) { SetTool(&iTool); }
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport*) override { return false; }
  void CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) override;

  /// Frontiers, couples and skeleton.
  void Analyse(QORPersistentBody* iPart) {
    QORListPtrQORAutoBaseAtomicOperation shells;
    SetInputBody(iPart, shells);
    AddAtomicOperations(shells);
    RunAtomicOperations();
    GenerateBuildableObjects();
  }

  /// The whole fillet. Null: no zone was sewn.
  QORPersistentBody* Fillet(QORPersistentBody* iPart) {
    tool.createsZones = true;
    Analyse(iPart);
    BuildObjects(&journal);
    return GetResultBody();
  }

  Tool& tool;
  QORPersistentCellsJournal journal{GetOracle()->GetPersistentCellFactory(), GetOracle()->GetSoftwareConfiguration(),
                                    GetOracle()->GetThreadContext()};
};

}  // namespace MinimalFillet
