// Ribbons and their tracks.
#include <gtest/gtest.h>

#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "Engine.h"
#include "TrackCourse.h"

namespace {

using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using LinkTrack = QORAutoBaseLinkTrack;

/// A flat ribbon on four corners, anticlockwise from the start of side +1.
struct Ribbon : Engine {
  explicit Ribbon(const std::vector<QORMathPoint>& iCorners)
      : plus(&oracle, {iCorners[0], iCorners[1]}),
        minus(&oracle, {iCorners[2], iCorners[3]}),
        sides{ExtractTrack(&oracle), ExtractTrack(&oracle)},
        ends{LinkTrack(&oracle), LinkTrack(&oracle)},
        zone(&oracle) {
    auto* const couple = new QORAutoBasePolyLineExtractCouple(&oracle, 1);
    couple->SetExtract(1, plus.Extract(1, 2)), couple->SetExtract(2, minus.Extract(1, 2));
    zone.SetPolyLineExtractCouple(couple);
    zone.SetTracks(&sides[0], &sides[1], &ends[0], &ends[1]);
  }

  Course plus, minus;
  ExtractTrack sides[2];
  LinkTrack ends[2];
  QORAutoBaseLinearZone zone;
};

}  // namespace

TEST(LinearZone, KnowsItsSidesAndEnds) {
  Ribbon ribbon({{0, 0, 0}, {100, 0, 0}, {100, 10, 0}, {0, 20, 0}});
  const QORAutoBaseTrack* const ring[] = {&ribbon.sides[0], &ribbon.ends[0], &ribbon.sides[1], &ribbon.ends[1]};
  for (int i = 1; i <= 4; i++) EXPECT_EQ(ribbon.zone.GetTracks()[i], ring[i - 1]);
  double across = 0;
  for (const int side : {1, -1}) {
    EXPECT_TRUE(ribbon.zone.GetPolyLineExtractCouple()->GetExtremityDistance(side, across));
    EXPECT_DOUBLE_EQ(across, side > 0 ? 10 : 20) << "where that side ends";
  }

  // Nobody but a hard zone at end -1: there the track of side +1 starts, and that of side -1 ends.
  const std::unique_ptr<LinkTrack> partner(ribbon.ends[1].CreatePartner(true));
  QORAutoBaseHardZone corner(&ribbon.oracle);
  corner.AddTrack(partner.get(), -1);
  EXPECT_EQ(ribbon.zone.GetNeighbourZone(-1), &corner);
  EXPECT_EQ(ribbon.zone.GetNeighbourZone(1), nullptr);

  // What the corner prepares is what both tracks wait for there.
  QORAutoBaseHardZoneInit init(&ribbon.oracle, &corner);
  const std::unique_ptr<QORAutoBaseLinearZoneInit> plus(ribbon.zone.CreateInit(1)), minus(ribbon.zone.CreateInit(-1));
  init.AddInitPair(minus.get(), minus.get(), nullptr);
  QORListPtrQORAutoBaseBuildableObject further;
  ribbon.zone.UpdateTracks(further);
  EXPECT_EQ(ribbon.sides[0].GetEndObject(-1), &init);
  EXPECT_EQ(ribbon.sides[1].GetEndObject(1), &init);
  EXPECT_EQ(ribbon.sides[0].GetEndObject(1), nullptr);
}
