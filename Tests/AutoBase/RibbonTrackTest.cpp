// Points of a polyline become edges on the skin.
#include <gtest/gtest.h>

#include "AutoBase/ExtractTrack.h"
#include "MinimalFillet.h"

TEST(PolyLineTrack, LiesWhereTheBallTouches) {
  Engine engine;
  MinimalFillet::Tool tool(&engine.oracle, 1);
  tool.createsZones = true;
  MinimalFillet::Operation operation(&engine.oracle, tool);
  // The cylinder has two rims, and each gives a zone with a track on either side, so four tracks
  // are checked in all.
  operation.Analyse(engine.Named(Shapes::Cylinder(&engine.factory, 10, 20)));
  ASSERT_EQ(operation.GetZones().Size(), 2);
  QORAutoOpConstructionContext context(&engine.oracle, &engine.thread);
  for (QORAutoBaseZone* zone : operation.GetZones())
    for (int side : {1, -1}) {
      QORAutoBasePolyLineExtractTrack* const track =
          zone->GetAsLinearZone()->GetSideTrack(side)->GetAsPolyLineExtractTrack();
      ASSERT_TRUE(track);
      track->CreateBasicConstructor();
      track->GetConstructor()->ConstructBuildableObject(&context, nullptr);
      QORAutoBaseGeoTrack* const course = track->GetGeoTrack();
      ASSERT_TRUE(course);
      // On the lid a circle one radius inside the rim, on the side one as wide as the cylinder.
      QORListPtrQORAutoBasePolyPoint points;
      track->GetPolyPoints(points);
      const QORMathPoint point = points[1]->GetMathPoint();
      const double radius = std::hypot(point[0], point[1]);
      // The measured radius itself tells lid from side, so the test need not know which side
      // number lies where: 9.5 is halfway between 9 and 10, and a point at 8.97 is held against 9.
      EXPECT_NEAR(radius, radius < 9.5 ? 9 : 10, .05) << "the sag of the mesh";
      QORBody* const wire = course->GetPersistentBody()->GetBody();
      // The wire is compared with a full circle, about 56.5 on the lid and 62.8 on the side;
      // chords come out somewhat shorter.
      EXPECT_NEAR(Measures::Length(wire), QOR2PI * (radius < 9.5 ? 9 : 10), .8) << "where the mesh is coarse, chords";
      EXPECT_TRUE(wire->GetDomain(1)->IsClosed());
      for (const QORAutoBaseTrackPiece* piece : course->GetTrackPieces()) EXPECT_TRUE(piece->GetSideFace(1));
    }
}
