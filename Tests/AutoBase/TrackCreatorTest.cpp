// The borders of a new body, found again after a construction step.
#include <gtest/gtest.h>

#include "AutoBase/GeoTrackCreator.h"
#include "Engine.h"
#include "Topology/JournalTools.h"

namespace {

using Declaration = QORAutoBaseGeoTrackDeclaration;
using Follow = QORAutoBaseGeoTrackFollowThroughJournalKnowledge;

/// A rectangle 20 x 10, and what a step made of it: a copy.
struct Step : Engine {
  Step()
      : before(Named(Shapes::Rectangle(&factory, 20, 10))),
        after(before->SmartDuplicate(&thread, &journal)),
        creator(&oracle, after, &thread) {}
  /// The edge of the source there.
  QORListPtrQORCell Edge(const QORMathPoint& iMiddle) const {
    QORListPtrQORCell one;
    one.Append(Shapes::EdgeAt(before->GetBody(), iMiddle));
    return one;
  }
  QORMathPoint End(QORAutoBaseGeoTrack* iTrack, bool iLast) {
    QORVertex *start = nullptr, *end = nullptr;
    QORMathPoint point;
    iTrack->GetExtremityVertices(&thread, after, start, end);
    QORVUXCheck(iLast ? end : start)->GetMathPoint(point);
    return point;
  }

  QORVUXJournalList journal;
  QORTopJournalSpy spy{&configuration};
  QORPersistentBody *before, *after;
  QORAutoBaseGeoTrackCreator creator;
  const QORMathPoint below{10, 0, 0}, right{20, 5, 0}, above{10, 10, 0}, left{0, 5, 0};
};

}  // namespace

// Two borders are followed; the one between them is what the border of the sheet has there.
TEST(GeoTrackCreator, FindsWhatLiesBetweenItsNeighbours) {
  for (const int orientation : {1, -1}) {
    SCOPED_TRACE(orientation);
    Step step;
    ASSERT_EQ(step.creator.GetNbBorderLoops(), 1);
    Declaration first(&step.creator, 1, 2), between(&step.creator, orientation, 0), last(&step.creator, 1, 2);
    // Which of the two comes first on the border?
    QORListPtrQOREdge loop;
    QORRawCollint senses;
    QOREdge* const start = Shapes::EdgeAt(step.after->GetBody(), step.below);
    step.creator.GetBorderLoop(step.after->GetBody()->GetDomain(1)->CastToShell(), start, loop, senses);
    ASSERT_EQ(loop.Size(), 4);
    const bool rightIsNext = loop[loop.Locate(start) % 4 + 1] == Shapes::EdgeAt(step.after->GetBody(), step.right);
    first.LinkTo(&between), between.LinkTo(&last);
    Follow one(&step.oracle, &first, &step.spy, &step.journal, step.Edge(rightIsNext ? step.below : step.above), false),
        other(&step.oracle, &last, &step.spy, &step.journal, step.Edge(rightIsNext ? step.above : step.below), false);
    for (Declaration* declaration : {&first, &between, &last}) step.creator.AddDeclaration(declaration);
    step.creator.AddKnowledge(&one), step.creator.AddKnowledge(&other);
    ASSERT_TRUE(step.creator.CreateGeoTracks());

    QORAutoBaseGeoTrack* const found = between.GetGeoTrack();
    ASSERT_EQ(found->GetTrackPieces().Size(), 1);
    EXPECT_DOUBLE_EQ(step.End(found, false).GetX(), 20);
    EXPECT_DOUBLE_EQ(step.End(found, true).GetX(), 20);
    // It begins where the first one ends, unless it is to run the other way.
    EXPECT_LT(step.End(found, orientation < 0).DistanceTo(step.End(first.GetGeoTrack(), true)), 1e-6);
    EXPECT_TRUE(found->GetSideFaceOfPiece(1, -orientation)) << "the sheet lies there";
    EXPECT_FALSE(found->GetSideFaceOfPiece(1, orientation));
  }
}

TEST(GeoTrackCreator, FollowsATrackInTheOrderOfTheBorder) {
  Step step;
  // The names of the source live on, so the former track can be asked in either body.
  QORListPtrQORPersistentCell edges;
  QORRawCollint orientations;
  for (const QORMathPoint& middle : {step.above, step.below, step.right}) {  // in no order
    edges.Append(QORPersistentCell::GetUniquePersistentCellFromQORCell(&step.names, step.Edge(middle)[1]));
    orientations.Append(1);
  }
  QORListPtrQORAutoBaseTrackPiece pieces;
  ASSERT_TRUE(QORAutoBaseTrackPiece::CreateTrackPieces(&step.oracle, edges, orientations, {}, {}, pieces));
  auto* const former = new QORAutoBaseGeoTrack(&step.oracle);
  former->AddRef();
  former->SetTrackPieces(pieces);
  Declaration border(&step.creator, 1, 0);
  Follow known(&step.oracle, &border, &step.spy, &step.journal, step.before, former);
  step.creator.AddDeclaration(&border), step.creator.AddKnowledge(&known);
  ASSERT_TRUE(step.creator.CreateGeoTracks());
  QORListPtrQORPersistentCell found;
  border.GetGeoTrack()->GetCells(found);
  ASSERT_EQ(found.Size(), 3);
  EXPECT_EQ(found[2], edges[3]) << "the right side lies between the others";
  EXPECT_EQ(step.End(border.GetGeoTrack(), false).GetX(), 0);
  EXPECT_EQ(step.End(border.GetGeoTrack(), true).GetX(), 0);
  former->Release();
}

TEST(GeoTrackCreator, OneEdgeBelongsToOneTrack) {
  for (const int priority : {0, 2}) {
    SCOPED_TRACE(priority);
    Step step;
    Declaration one(&step.creator, 1, 0), other(&step.creator, 1, priority);
    QORListPtrQORPersistentCell names;  // one is told the edge, the other its name
    names.Append(QORPersistentCell::GetUniquePersistentCellFromQORCell(&step.names, step.Edge(step.below)[1]));
    Follow first(&step.oracle, &one, &step.spy, &step.journal, step.Edge(step.below), false),
        second(&step.oracle, &other, &step.spy, &step.journal, names, step.before, false);
    step.creator.AddDeclaration(&one), step.creator.AddDeclaration(&other);
    step.creator.AddKnowledge(&first), step.creator.AddKnowledge(&second);
    EXPECT_EQ(step.creator.CreateGeoTracks(), priority != 0);
    EXPECT_EQ(one.GetGeoTrack()->GetTrackPieces().Size(), priority ? 0 : 1);
    EXPECT_EQ(other.GetGeoTrack()->GetTrackPieces().Size(), 1);
  }
}

TEST(GeoTrackCreator, AnUnknownBorderIsNotFound) {
  Step step;
  Declaration alone(&step.creator, 1, 0);
  step.creator.AddDeclaration(&alone);
  EXPECT_FALSE(step.creator.CreateGeoTracks());
}
