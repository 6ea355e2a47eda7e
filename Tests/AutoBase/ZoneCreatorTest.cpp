// A skeleton becomes zones: ribbons along edges, corners where they meet.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/ZoneCreators.h"
#include "MinimalFillet.h"
#include "Topology/Operator.h"

namespace {

using Status = QORAutoBaseBuildableObject::Status;

/// Nothing is really built here: it is the order and what becomes of it that counts.
struct Formal : QORAutoBaseHardZoneConstructor {
  using QORAutoBaseHardZoneConstructor::QORAutoBaseHardZoneConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }
};
struct FormalRibbon : Formal {
  using Formal::Formal;
  void DeclareExpectations() override {}
};

struct RibbonCreator : QORAutoBaseLinearZoneCreator {
  RibbonCreator(QORTopOracle* iOracle, const QORMathPoint& iFailing)
      : QORAutoBaseLinearZoneCreator(iOracle, nullptr), failing(iFailing) {}
  // The side tracks get their wait constructors before the choice below, so a ribbon that is to
  // fail has them too. Whether it fails depends on the middle point of its first extract alone.
  void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) override {
    for (const int side : {-1, 1}) ioZone->GetSideTrack(side)->UseWaitConstructor({});
    QORListPtrQORAutoBasePolyPoint points;
    ioZone->GetPolyLineExtractCouple()->GetExtract(1)->GetPolyPoints(points);
    // Lists count from 1, so the sum is rounded up: 5 points give number 3, and a single point
    // gives 1 rather than 0.
    const QORMathPoint& middle = points[(points.Size() + 1) / 2]->GetMathPoint();
    if (middle.DistanceTo(failing) < 2) return ioZone->UseFailureConstructor();
    auto* const constructor = new FormalRibbon(GetOracle());
    constructor->SetHardZone(ioZone);
    ioZone->SetConstructor(constructor);
  }
  const QORMathPoint failing;
};

struct CornerCreator : QORAutoBaseHardZoneCreator {
  using QORAutoBaseHardZoneCreator::QORAutoBaseHardZoneCreator;
  // Makes the tracks of the element, joins them to one zone with their orientations, and lets
  // those that follow an extract wait. The init is neither zone nor track, so it is handed over in
  // the list of further objects; without that the caller would not get it.
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override {
    auto* const zone = new QORAutoBaseHardZone(GetOracle());
    QORListPtrQORAutoBaseTrack tracks;
    QORRawCollint orientations;
    CreateTracksForElement(iElement, tracks, orientations);
    zone->AddTracks(tracks, orientations);
    for (QORAutoBaseTrack* track : tracks)
      if (track->GetAsPolyLineExtractTrack()) track->UseWaitConstructor({});
    auto* const init = new QORAutoBaseHardZoneInit(GetOracle(), zone);
    // Only a joint fills the init with pairs. When WideCornerCreator passes a bone, the init stays
    // without them.
    if (iElement->GetAsJoint()) FillHardZoneInit(iElement->GetAsJoint(), init, nullptr);
    init->CreateConstructor();
    auto* const constructor = new Formal(GetOracle());
    constructor->SetHardZone(zone);
    zone->SetConstructor(constructor);
    ioZones.Append(zone), ioTracks.Append(tracks), ioObjects.Append(init);
    // The mark tells that this element has its zone, so that it does not get a second one.
    iElement->SetHandled(true);
  }
};

/// One zone in place of the first ribbon and both its corners.
struct WideCornerCreator : CornerCreator {
  using CornerCreator::CornerCreator;
  // Accepts bones until one zone has been made; the remaining bones are left to the ribbon
  // creator.
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override { return !done && iElement->GetAsBone(); }
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override {
    done = true;
    CornerCreator::CreateZone(iElement, ioZones, ioTracks, ioObjects);
    // The zone covers the joints at both ends of the bone as well. Unless they are marked here,
    // each would still get a corner of its own.
    for (const int end : {1, -1}) iElement->GetAsBone()->GetCartilage(end)->GetJoint()->SetHandled(true);
  }
  bool done = false;
};

struct Generator : MinimalFillet::Generator {
  Generator(QORTopOracle* iOracle, MinimalFillet::Tool& iTool, const QORMathPoint& iFailing, bool iWideCorner)
      : MinimalFillet::Generator(iOracle, iTool), failing(iFailing), wideCorner(iWideCorner) {}
  void AddCreators(QORAutoBaseMultiZoneCreator& ioCreator) override {
    // It stands in front of the ribbon creator because both take bones, and the first bone has to
    // go to this one.
    if (wideCorner) ioCreator.AddCreator(new WideCornerCreator(GetOracle(), nullptr));
    ioCreator.AddCreator(new RibbonCreator(GetOracle(), failing));
    ioCreator.AddCreator(new CornerCreator(GetOracle(), nullptr));
  }
  const QORMathPoint failing;
  const bool wideCorner;
};

/// A run that stops in front of the sewing.
class Trial : public Engine {
  // CreateGenerator copies failing and wideCorner into the generator, so a test has to set them
  // before Analyse. By default failing lies so far out that no ribbon comes within 2 of it.
  struct Tool : MinimalFillet::Tool {
    using MinimalFillet::Tool::Tool;
    QORAutoBuildableObjectsGenerator* CreateGenerator() override {
      return new Generator(GetOracle(), *this, failing, wideCorner);
    }
    QORMathPoint failing{1e6, 0, 0};
    bool wideCorner = false;
  };
  struct Operation : MinimalFillet::Operation {
    using MinimalFillet::Operation::Operation;
    // The error ends the run once the zones are built. Build catches it with QORTry and expects
    // it, so a run that gets past this point fails the test.
    void OnZonesBuilt(const QORListPtrQORAutoBaseZone&) override { AutoFilletInternalError(); }
  };

 public:
  Trial(QORBody* (*iMake)(QORGeoFactory*), double iRadius) : tool(&oracle, iRadius), part(iMake(&factory)) {
    tool.createsZones = true;
  }
  void Analyse() { operation.Analyse(Named(part)); }
  void Build(int iThreads) {
    operation.SetNumberOfThreads(iThreads);
    EXPECT_TRUE(QORTry([&] { operation.BuildObjects(nullptr); }));
  }

  // The tool must be declared before the operation, which is made from it.
  Tool tool;
  Operation operation{&oracle, tool};
  QORBody* part;
};

}  // namespace

TEST(ZoneCreators, ZonesCloseRoundThePart) {
  const struct {
    const char* what;
    QORBody* (*make)(QORGeoFactory*);
    bool wideCorner;
    // The box has 12 edges and 8 vertices, which gives 8 x 6 = 48 points. The wide corner takes
    // the place of one ribbon and two corners: 11 ribbons, 8 - 2 + 1 = 7 corners and 48 - 12 + 8 =
    // 44 points.
    int ribbons, corners, points;
  } cases[] = {
      // Each corner of the box has six points: two on each of its faces.
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, false, 12, 8, 48},
      // Its ring has eight points, where the two corners that it replaces had twelve.
      {"box with a wide corner", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, true, 11, 7, 44},
      // Both rims are ribbons that close on themselves: one point on each frontier.
      {"cylinder", [](QORGeoFactory* f) { return Shapes::Cylinder(f, 10, 20); }, false, 2, 0, 4},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Trial run(one.make, 1);
    run.tool.wideCorner = one.wideCorner;
    run.Analyse();
    int ribbons = 0;
    std::map<QORAutoBaseGeoVertex*, QORMathPoint> points;
    for (QORAutoBaseZone* zone : run.operation.GetZones()) {
      ribbons += zone->IsLinear();
      for (QORAutoBaseTrack* track : zone->GetTracks())
        for (const int end : {-1, 1}) {
          ASSERT_TRUE(track->GetGeoVertex(end));
          const QORAutoBasePolyLineExtractTrack* const along = track->GetAsPolyLineExtractTrack();
          // Other tracks are only checked for having a vertex at each end; they have no extract
          // from which a point could be read.
          if (!along) continue;
          const QORMathPoint point = along->GetExtremity(end)->GetMathPoint();
          // emplace leaves an existing entry alone and returns it. The first track at a vertex is
          // thus compared with itself, and each later one with the point that the first one
          // recorded.
          EXPECT_LT(points.emplace(track->GetGeoVertex(end), point).first->second.DistanceTo(point), 1e-9)
              << "tracks that share a point end there";
        }
    }
    EXPECT_EQ(ribbons, one.ribbons);
    EXPECT_EQ(run.operation.GetZones().Size() - ribbons, one.corners);
    EXPECT_EQ(int(points.size()), one.points);
    for (QORAutoBaseZone* zone : run.operation.GetZones())
      if (zone->GetTracks().Size() == 6) {
        // In a ring of six, three sides alternate with three links, and each link brings one pair.
        EXPECT_EQ(zone->GetAsHardZone()->GetHardZoneInit()->GetInitPairs().size(), 3u) << "three ribbons in a ring";
      }
  }
}

// A ribbon that cannot be built costs the corners at its ends, and nothing else.
TEST(ZoneCreators, AFailureLeavesTheNeighboursStanding) {
  std::vector<int> first;
  for (const int threads : {1, 8}) {
    SCOPED_TRACE(threads);
    Trial run([](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 1);
    // This lies beside the middle of the upright edge at x = 0, y = 0, which runs from z = 0 to
    // 30. A point of its ribbon such as (1, 0, 15) is about 0.7 away, below the limit of 2, while
    // the next upright edge is more than 8 away.
    run.tool.failing = {.5, .5, 15};
    run.Analyse();
    run.Build(threads);
    std::map<std::pair<bool, int>, int> counts;
    std::vector<int> states;
    for (QORAutoBaseZone* zone : run.operation.GetZones()) {
      counts[{zone->IsLinear(), zone->GetStatus()}]++;
      states.push_back(zone->GetStatus());
    }
    // One of 12 ribbons fails, and the two corners at its ends cannot be built: 11 ribbons and 8 -
    // 2 = 6 corners remain. A state that does not occur counts as 0.
    EXPECT_EQ((counts[{true, Status::Built}]), 11);
    EXPECT_EQ((counts[{true, Status::Failure}]), 1);
    EXPECT_EQ((counts[{false, Status::Built}]), 6);
    EXPECT_EQ((counts[{false, Status::Unbuildable}]), 2);
    // The run with one thread sets the pattern; with eight threads each zone must end in the same
    // state, not just the totals.
    if (first.empty()) first = states;
    EXPECT_EQ(states, first);
  }
}
