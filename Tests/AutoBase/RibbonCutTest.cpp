// A strip is cut at its ends: what stays, what falls off, and the borders of both.
#include <gtest/gtest.h>

#include "AutoBase/CutEngine.h"
#include "AutoBase/Utilities.h"
#include "Engine.h"

namespace {

/// A wall across the strip.
struct Wall : QORAutoBaseCuttingElement {
  // The plate stands at x = iX and spans y from -5 to 15 and z from -5 to 5, so it overhangs the
  // strip by 5 on both sides and crosses its plane.
  Wall(Engine& ioEngine, double iX) : QORAutoBaseCuttingElement(&ioEngine.oracle) {
    body = ioEngine.Named(Shapes::Plate(&ioEngine.factory, {iX, -5, -5}, {0, 20, 0}, {0, 0, 10}));
  }
  void GetCuttingBody(QORPersistentBody*& oBody, QORPersistentCell*&) override { oBody = body; }
  QORPersistentBody* body;
};

/// 100 x 10 along x; side +1 lies at y = 10.
struct Strip : QORAutoBaseRibbon {
  explicit Strip(Engine& ioEngine, double iStart = 0)
      : QORAutoBaseRibbon(&ioEngine.oracle), engine(ioEngine), start(iStart) {}
  QORAutoBaseLinearZone* GetLinearZone() override { return nullptr; }
  // The strip is built here and not in its constructor: body and border tracks are set only once
  // this has been called.
  bool IsValid(QORAutoBaseThreadContext*, QORPersistentCellsJournal*) override {
    QORBody* const plate = Shapes::Plate(&engine.factory, {start, 0, 0}, {100, 0, 0}, {0, 10, 0});
    SetBody(engine.Named(plate));
    // The order fixes the keys: 0 is the side at y = 10, 1 the side at y = 0, 2 the far end and 3
    // the near end.
    const QORMathPoint middles[] = {{start + 50, 10, 0}, {start + 50, 0, 0}, {start + 100, 5, 0}, {start, 5, 0}};
    for (int key = 0; key < 4; key++) {
      QOREdge* const edge = Shapes::EdgeAt(plate, middles[key]);
      auto* const piece = new QORAutoBaseTrackPiece(&engine.oracle);
      piece->SetCell(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&engine.names, edge),
                     QORAutoBaseUtilities::ComputeEdgeOrientation(edge, plate));
      QORListPtrQORAutoBaseTrackPiece pieces;
      pieces.Append(piece);
      auto* const track = new QORAutoBaseGeoTrack(&engine.oracle);
      track->SetTrackPieces(pieces);
      track->SetPersistentBody(GetBody());
      AddGeoTrack(track, key);
    }
    return true;
  }
  Engine& engine;
  double start;
};

struct CutStrip : QORAutoBaseCutRibbon {
  using QORAutoBaseCutRibbon::QORAutoBaseCutRibbon;
  bool HasSameNeighbourAtBothEnds() override { return false; }
};

double LengthOf(QORAutoBaseGeoTrack* iTrack, QORPersistentBody* iBody) {
  QORListPtrQORCell edges;
  double length = 0;
  // A missing track counts as length 0, so it shows up as a failed comparison rather than a crash.
  if (iTrack) iTrack->GetRepresentationInContainer(nullptr, iBody, edges);
  for (QORCell* edge : edges) length += Measures::Length(edge);
  return length;
}

}  // namespace

TEST(CutRibbon, KeepsWhatLiesBetweenItsEnds) {
  // The strip is 10 wide and the walls stand at x = 80 and x = 20. Both together leave 60 x 10 =
  // 600 and cut 20 x 10 off each end; the first alone leaves 80 x 10 = 800; without walls the
  // whole 1000 stays.
  struct {
    bool plus, minus;
    double kept, outside, border;
  } cases[] = {{true, true, 600, 200 + 200, 60}, {true, false, 800, 200, 80}, {false, false, 1000, 0, 100}};
  for (auto& one : cases) {
    SCOPED_TRACE(one.kept);
    Engine engine;
    Wall plus(engine, 80), minus(engine, 20);
    QORPersistentCellsJournal journal(&engine.names, &engine.configuration, &engine.thread);
    QORAutoOpConstructionContext context(&engine.oracle, &engine.thread);
    CutStrip cut(&engine.oracle, new Strip(engine));
    // An end that gets no wall keeps the strip's own edge, which is why both end tracks measure 10
    // in all three cases.
    if (one.plus) cut.SetLinearZoneInit(1, &plus);
    if (one.minus) cut.SetLinearZoneInit(-1, &minus);
    cut.CreateConstructor();
    cut.GetConstructor()->ConstructBuildableObject(&context, &journal);
    ASSERT_TRUE(cut.GetBody());
    EXPECT_NEAR(Measures::Area(cut.GetBody()->GetBody()), one.kept, 1e-6);
    for (int side : {1, -1}) {
      EXPECT_NEAR(LengthOf(cut.GetBorderGeoTrack(side), cut.GetBody()), one.border, 1e-6);
      EXPECT_NEAR(LengthOf(cut.GetEndGeoTrack(side), cut.GetBody()), 10, 1e-6);
      EXPECT_EQ(cut.GetOutsideShell(side) != nullptr, side > 0 ? one.plus : one.minus);
    }
    // Side 1 is asked for, yet with two walls the expected 400 takes in the pieces from both ends.
    QORPersistentBody* const outside = cut.GetOutsideBody(1);
    EXPECT_NEAR(outside ? Measures::Area(outside->GetBody()) : 0, one.outside, 1e-6);
  }
}

// Two ribbons end at one wall, from either side: the edge along the cut is one, whichever is cut first.
TEST(CutRibbon, NeighboursShareTheNamesAlongACut) {
  Engine engine;
  Wall between(engine, 80);
  QORPersistentCellsJournal journal(&engine.names, &engine.configuration, &engine.thread);
  QORAutoOpConstructionContext context(&engine.oracle, &engine.thread);
  // The first strip runs from 0 to 100 and loses what lies past 80; the second runs from 70 to 170
  // and loses what lies before 80, leaving 90 x 10 = 900.
  CutStrip before(&engine.oracle, new Strip(engine)), behind(&engine.oracle, new Strip(engine, 70));
  QORListPtrQORPersistentCell names[2];
  for (const int side : {1, -1}) {
    CutStrip& cut = side > 0 ? before : behind;
    cut.SetLinearZoneInit(side, &between);
    cut.CreateConstructor();
    cut.GetConstructor()->ConstructBuildableObject(&context, &journal);
    ASSERT_TRUE(cut.GetBody());
    EXPECT_NEAR(Measures::Area(cut.GetBody()->GetBody()), side > 0 ? 800 : 900, 1e-6);
    cut.GetEndGeoTrack(side)->GetCells(names[side < 0]);
  }
  ASSERT_EQ(names[0].Size(), 1);
  EXPECT_EQ(names[1].Size(), 1);
  // Both cuts share one name factory and one journal. The persistent cells themselves are
  // compared, so two names for the same edge would fail.
  EXPECT_EQ(names[0][1], names[1][1]);
}
