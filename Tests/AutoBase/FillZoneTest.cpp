// Openings between skins that a corner zone closes with one surface.
#include <gtest/gtest.h>

#include "AutoBase/HardZone.h"
#include "AutoBase/Utilities.h"
#include "Engine.h"
#include "Support/CountBodies.h"

namespace {

/// A side of an opening: the skin beyond it and where it runs, clockwise as the skins are seen from outside.
struct Border {
  QORBody* skin;
  QORMathPoint from, to;
};

/// A track along the border. Against the ring (-1) it runs from the end to the start.
std::unique_ptr<QORAutoBaseTrack> CreateTrack(Engine& ioEngine, const Border& iBorder, int iOrientation) {
  // The body gets its names first, since nameOf looks up the names of its edge and face below.
  QORPersistentBody* const skin = ioEngine.Named(iBorder.skin);
  const auto nameOf = [&](QORCell* iCell) {
    return QORPersistentCell::GetUniquePersistentCellFromQORCell(&ioEngine.names, iCell);
  };
  const QORMathPoint middle = iBorder.from + (iBorder.to - iBorder.from) * .5;
  QOREdge* const edge = Shapes::EdgeAt(iBorder.skin, middle);
  QORMathPoint start;
  edge->GetStartVertex()->GetMathPoint(start);
  // Tells whether the edge itself runs with the ring. For a border from (0, 0, 0) to (0, 10, 0),
  // an edge that starts at (0, 10, 0) is 10 away from the one and 0 from the other, which gives
  // -1.
  const int alongRing = start.DistanceTo(iBorder.from) < start.DistanceTo(iBorder.to) ? 1 : -1;

  auto* const piece = new QORAutoBaseTrackPiece(&ioEngine.oracle);
  // The product relates the edge to the track rather than to the ring: an edge against the ring
  // under a track against the ring gives 1, as both run the same way.
  piece->SetCell(nameOf(edge), alongRing * iOrientation);
  // A reversed track has its sides swapped, so the side of the skin changes sign with the
  // orientation. The opposite side stays unset here.
  piece->SetSideFace(iOrientation, nameOf(Shapes::FaceAt(iBorder.skin, middle)));
  QORListPtrQORAutoBaseTrackPiece pieces;
  pieces.Append(piece);
  auto* const geometry = new QORAutoBaseGeoTrack(&ioEngine.oracle);
  geometry->SetTrackPieces(pieces);
  geometry->SetPersistentBody(skin), geometry->SetSidePersistentBody(skin, iOrientation);
  auto track = std::make_unique<QORAutoBaseTrack>(&ioEngine.oracle);
  track->SetGeoTrack(geometry);
  track->UseWaitConstructor(QORListPtrQORAutoBaseBuildableObject());
  return track;
}

/// A corner zone built between its borders.
struct Corner {
  // The engine must outlive the corner, as the zone and the tracks are given the address of its
  // oracle.
  Corner(Engine& ioEngine, const std::vector<Border>& iBorders, int iFirstOrientation = 1) : zone(&ioEngine.oracle) {
    QORListPtrQORAutoBaseBuildableObject objects;
    for (const Border& border : iBorders) {
      // No track exists yet at the first border, so iFirstOrientation applies to that one alone.
      const int orientation = tracks.empty() ? iFirstOrientation : 1;
      tracks.push_back(CreateTrack(ioEngine, border, orientation));
      // The zone receives the orientation with which the track was made, so that the ring still
      // closes when the first track is reversed. It is given a bare pointer; the vector owns the
      // track, and its growth moves the pointers but not the tracks.
      zone.AddTrack(tracks.back().get(), orientation);
      objects.Append(tracks.back().get());
    }
    zone.CreateConstructor();
    // The zone comes after the tracks on which it is built.
    objects.Append(&zone);
    QORAutoOpConstructionContext context(&ioEngine.oracle, &ioEngine.thread);
    QORAutoBaseObjectBuilder builder(&ioEngine.oracle, &context, true);
    builder.AppendObjects(objects, QORRawCollint());
    builder.Run();
  }
  QORAutoBaseHardZone zone;
  std::vector<std::unique_ptr<QORAutoBaseTrack>> tracks;
};

}  // namespace

TEST(FillZone, ClosesAnOpeningSmoothly) {
  Engine engine;
  QORGeoFactory* const factory = &engine.factory;
  const double radius = 2;
  const auto quarterCylinder = [&](const QORMathPoint& iFar, const QORMathPoint& iNear, const QORMathDirection& iAxis) {
    // The near end of the line sweeps the border: (0, 0, 2) turned by a quarter about the y axis
    // arrives at (2, 0, 0), the two ends of the first arc.
    return Shapes::TurnedSheet(factory, {iFar, iNear}, iAxis, QORPIBY2);
  };
  const struct {
    const char* name;
    std::vector<Border> borders;
    bool round;  // the borders are arcs about the origin
    // For the ball this is an eighth of the sphere of radius 2, about 6.283; the check allows one
    // percent.
    double area;
  } cases[] = {
      {"square 10 x 10 in a plane",
       {{Shapes::Plate(factory, {-5, 0, 0}, {5, 0, 0}, {0, 10, 0}), {0, 0, 0}, {0, 10, 0}},
        {Shapes::Plate(factory, {0, 10, 0}, {10, 0, 0}, {0, 5, 0}), {0, 10, 0}, {10, 10, 0}},
        {Shapes::Plate(factory, {10, 0, 0}, {5, 0, 0}, {0, 10, 0}), {10, 10, 0}, {10, 0, 0}},
        {Shapes::Plate(factory, {0, -5, 0}, {10, 0, 0}, {0, 5, 0}), {10, 0, 0}, {0, 0, 0}}},
       false,
       100},
      {"an eighth of a ball between the rounded edges of a box",
       {{quarterCylinder({0, -5, 2}, {0, 0, 2}, {0, 1, 0}), {2, 0, 0}, {0, 0, 2}},
        {quarterCylinder({-5, 2, 0}, {0, 2, 0}, {1, 0, 0}), {0, 0, 2}, {0, 2, 0}},
        {quarterCylinder({2, 0, -5}, {2, 0, 0}, {0, 0, 1}), {0, 2, 0}, {2, 0, 0}}},
       true,
       4 * QORPI * radius * radius / 8},
  };
  for (const auto& one : cases)
    for (const int first : {1, -1}) {  // the first track runs with the others or against them
      SCOPED_TRACE(std::string(one.name) + (first > 0 ? "" : ", its first track reversed"));
      // Counted anew in each round, after all skins are made, so that neither they nor the fills
      // of earlier rounds disturb the comparison.
      const int before = CountBodies(engine.factory);
      Corner corner(engine, one.borders, first);
      QORAutoBaseHardZone& zone = corner.zone;
      ASSERT_EQ(zone.GetStatus(), QORAutoBaseBuildableObject::Built);
      ASSERT_TRUE(zone.GetBuiltShell());
      EXPECT_EQ(CountBodies(engine.factory), before + 1) << "it leaves nothing but the fill";
      QORBody* const fill = zone.GetResultBody()->GetBody();
      EXPECT_NEAR(Measures::Area(fill), one.area, one.area * .01);

      const QORAutoBaseUtilities utilities(&engine.oracle, &engine.thread);
      const QORMathPoint origin;
      for (size_t i = 0; i < corner.tracks.size(); i++) {
        const Border& border = one.borders[i];
        // The step is a power of two, so t reaches 1 exactly and both ends of the border are among
        // the nine points.
        for (double t = 0; t <= 1; t += .125) {
          QORMathVector place = border.from + (border.to - border.from) * t - origin;
          // A point on the chord is pushed out to the arc. Halfway from (2, 0, 0) to (0, 0, 2)
          // lies (1, 0, 1) with norm 1.414, which becomes (1.414, 0, 1.414) at distance 2.
          if (one.round) place = place * (radius / place.Norm());
          EXPECT_LE(Measures::Distance(fill, origin + place), .001) << "border " << i << " at " << t;
        }
        // It looks to the side to which the skins look, and goes on as they do.
        QORMathVector normal;
        ASSERT_TRUE(utilities.GetVertexNormalOnBody(Shapes::VertexAt(fill, border.from), fill, normal));
        // Both choices have length 1, so the product with a unit normal is the cosine of the angle
        // between them; .999 allows about 2.6 degrees. A fill turned inside out would give a
        // negative value.
        const QORMathVector outside = one.round ? (border.from - origin) * (1 / radius) : QORMathVector(0, 0, 1);
        EXPECT_GT(normal * outside, .999) << "border " << i;
        // By these names it is sewn to its neighbours.
        const QORAutoBaseTrackPiece* const piece = corner.tracks[i]->GetGeoTrack()->GetTrackPieces()[1];
        QORListPtrQORCell edges;
        // The piece carries the name of the neighbour's edge. Finding exactly one edge under it in
        // the fill shows that the fill took over that name.
        piece->GetCell()->GetRepresentationInContainer(&engine.thread, zone.GetResultBody(), edges);
        EXPECT_EQ(edges.Size(), 1) << "border " << i;
        // CreateTrack set the face on the other side only, so this one must have come from the
        // build.
        EXPECT_TRUE(piece->GetSideFace(-corner.tracks[i]->GetOrientation())) << "border " << i;
      }
    }
}

TEST(FillZone, FailsWhereTheBordersDoNotClose) {
  Engine engine;
  const std::vector<Border> borders{
      {Shapes::Plate(&engine.factory, {-5, 0, 0}, {5, 0, 0}, {0, 10, 0}), {0, 0, 0}, {0, 10, 0}},
      {Shapes::Plate(&engine.factory, {0, 10, 0}, {10, 0, 0}, {0, 5, 0}), {0, 10, 0}, {10, 10, 0}}};
  // The two borders lead from (0, 0, 0) over (0, 10, 0) to (10, 10, 0) and never return to the
  // start. The count is taken after the plates are made, so it shows that a failed build leaves no
  // body behind.
  const int before = CountBodies(engine.factory);
  const Corner corner(engine, borders);
  EXPECT_EQ(corner.zone.GetStatus(), QORAutoBaseBuildableObject::Failure);
  EXPECT_FALSE(corner.zone.GetBuiltShell());
  EXPECT_EQ(CountBodies(engine.factory), before);
}
