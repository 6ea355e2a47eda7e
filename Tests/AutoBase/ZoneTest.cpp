// Zones: their ring of tracks, their neighbours, and what the sewing asks them.
#include <gtest/gtest.h>

#include "AutoBase/HardZone.h"
#include "AutoBase/LinkTrack.h"
#include "Base/Trace.h"
#include "Engine.h"

namespace {

using HardZone = QORAutoBaseHardZone;
using LinkTrack = QORAutoBaseLinkTrack;
using Track = QORAutoBaseTrack;

/// Zones in a row, each linked to the next one.
struct Row : Engine {
  explicit Row(int iCount) {
    for (int i = 0; i < iCount; i++) zones.push_back(std::make_unique<HardZone>(&oracle));
    for (int i = 0; i + 1 < iCount; i++) {
      links.push_back(std::make_unique<LinkTrack>(&oracle));
      zones[size_t(i)]->AddTrack(links.back().get(), 1);
      links.emplace_back(links.back()->CreatePartner(true));
      zones[size_t(i) + 1]->AddTrack(links.back().get(), -1);
    }
  }
  std::vector<std::unique_ptr<LinkTrack>> links;
  std::vector<std::unique_ptr<HardZone>> zones;
};

struct BuiltAtOnce : QORAutoBaseConstructor {
  using QORAutoBaseConstructor::QORAutoBaseConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }
};

void Build(Engine& ioEngine, QORAutoBaseBuildableObject* ioObject) {
  QORAutoBaseConstructionContext context(&ioEngine.oracle, &ioEngine.thread);
  QORAutoBaseObjectBuilder builder(&ioEngine.oracle, &context, true);
  QORListPtrQORAutoBaseBuildableObject objects;
  objects.Append(ioObject);
  builder.AppendObjects(objects, QORRawCollint());
  builder.Run();
}

}  // namespace

TEST(Zone, TracksFormARing) {
  Engine engine;
  HardZone zone(&engine.oracle);
  Track first(&engine.oracle), second(&engine.oracle), stranger(&engine.oracle);
  LinkTrack link(&engine.oracle);
  zone.AddTrack(&first, 1);
  EXPECT_EQ(zone.GetNeighbourTrack(&first, 1), &first) << "alone";
  zone.AddTrack(&second, -1), zone.AddTrack(&link, 1);
  EXPECT_EQ(zone.GetNeighbourTrack(&first, -1), &link);
  EXPECT_EQ(zone.GetNeighbourTrack(&link, 1), &first);
  EXPECT_EQ(second.GetNeighbourTrack(1), &first) << "it runs against the ring";
  EXPECT_TRUE(QORTry([&] { zone.GetNeighbourTrack(&stranger, 1); }));
  EXPECT_TRUE(QORTry([&] { zone.AddTrack(&first, 1); })) << "a track belongs to one zone";
}

TEST(Zone, ConnectedZonesComeNearestFirst) {
  Row row(5);
  QORListPtrQORAutoBaseZone zones;
  row.zones[2]->CollectConnectedZones(zones);
  ASSERT_EQ(zones.Size(), 5);
  EXPECT_EQ(zones[1], row.zones[2].get());
  EXPECT_TRUE(zones.Locate(row.zones[1].get()) <= 3 && zones.Locate(row.zones[3].get()) <= 3);
  row.zones[0]->CollectConnectedZones(zones);
  EXPECT_EQ(zones.Size(), 0) << "it is marked already";
}

TEST(Zone, OnlyBuiltZonesAreSewn) {
  Engine engine;
  HardZone built(&engine.oracle), failed(&engine.oracle);
  QORPersistentShell* const shell =
      engine.Named(Shapes::Rectangle(&engine.factory, 10, 10))->CreatePersistentShell(&engine.thread);
  for (HardZone* zone : {&built, &failed}) zone->SetShell(shell, 0);
  built.SetConstructor(new BuiltAtOnce(&engine.oracle));
  failed.UseFailureConstructor();
  Build(engine, &built), Build(engine, &failed);

  EXPECT_TRUE(built.IsSewable());
  QORListPtrQORPersistentFace faces;
  built.GetFaces(faces);
  EXPECT_EQ(faces.Size(), 1);
  EXPECT_FALSE(failed.IsSewable());
  EXPECT_EQ(failed.GetBuiltShell(), nullptr) << "what it had made before does not count";
  failed.SetSewWithoutShell(true);
  EXPECT_TRUE(failed.IsSewable());

  built.SetSewn(true);
  EXPECT_FALSE(built.IsSewable());
  built.SetSewn(false), built.SetIgnored(true);
  EXPECT_FALSE(built.IsSewable());
  QORVUXOutput text("", 3);
  built.Dump(engine.Named(Shapes::Rectangle(&engine.factory, 1, 1)), text);
  EXPECT_NE(std::string(text.Get()).find("HardZone"), std::string::npos);
  EXPECT_NE(std::string(text.Get()).find("Deactivated, "), std::string::npos);
}

TEST(Zone, ItsBodyGoesWithIt) {
  Engine engine;
  QORPersistentBody* const body = engine.Named(Shapes::Rectangle(&engine.factory, 10, 10));
  {
    HardZone zone(&engine.oracle);
    zone.SetResultBody(body);
  }
  EXPECT_FALSE(QORTopRibObject::StillExists(body));
}

// Faces of a ribbon are created from the faces beside its tracks.
TEST(Zone, ItsFacesHaveOriginsInTheJournal) {
  Engine engine;
  QORPersistentBody *const support = engine.Named(Shapes::Rectangle(&engine.factory, 10, 10)),
                           *const ribbon = engine.Named(Shapes::Copy(&engine.factory, support->GetBody()));
  QORFace *const from = Shapes::FaceAt(support->GetBody(), {5, 5, 0}), *const to =
                                                                           Shapes::FaceAt(ribbon->GetBody(), {5, 5, 0});
  QOREdge* const edge = Shapes::EdgeAt(support->GetBody(), {5, 0, 0});
  const auto nameOf = [&](QORCell* iCell) {
    return QORPersistentCell::GetUniquePersistentCellFromQORCell(&engine.names, iCell);
  };
  HardZone zone(&engine.oracle);
  Track track(&engine.oracle);
  zone.AddTrack(&track, 1);
  auto* const geometry = new QORAutoBaseGeoTrack(&engine.oracle);
  auto* const piece = new QORAutoBaseTrackPiece(&engine.oracle);
  piece->SetCell(nameOf(edge), 1), piece->SetSideFace(1, nameOf(from));
  QORListPtrQORAutoBaseTrackPiece pieces;
  pieces.Append(piece);
  geometry->SetTrackPieces(pieces);
  geometry->SetPersistentBody(support), geometry->SetSidePersistentBody(support, 1);
  track.SetGeoTrack(geometry);

  QORVUXJournalList construction;  // the ribbon was swept from that edge
  QORListPtrQORGeometry first, last;
  first.Append(edge), last.Append(to);
  construction.ReportCreation(first, last);
  QORPersistentCellsJournal journal(&engine.names, &engine.configuration, &engine.thread);
  zone.ReportCreationInJournal(&engine.thread, &journal, &construction, ribbon, true);
  QORListPtrQORPersistentCell created;
  journal.GetAllCreatedCells(created);
  ASSERT_EQ(created.Size(), 1);
  EXPECT_EQ(created[1], nameOf(to));
  QORVUXJournalList result;
  journal.FillVUXJournal(&result, support, ribbon, false, true, true);
  QORListPtrQORGeometry origins;
  result.FindFirsts(to, origins);
  ASSERT_EQ(origins.Size(), 1);
  EXPECT_EQ(origins[1], from);
  EXPECT_EQ(construction.GetNbItems(), 1) << "it stays as it was";
}
