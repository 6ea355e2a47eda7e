// Unfolds of what people really designed.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Domains.h"
#include "Operators/Primitives.h"
#include "QORTopFrFShellUnfold.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "ThereAndBack.h"
#include "Topology/Queries.h"

namespace {

// Makes a body of its own from the one face, so that the unfold and the measures see nothing else
// of the part.
QORBody* SkinOf(QORBody* iPart, QORCell* iFace) {
  QORListPtrQORCell faces;
  faces.Append(iFace);
  const std::unique_ptr<QORExtractCellsOpe> extract(
      QORCreateExtractCellsOpe(iPart->GetFactory(), QORTopData(), iPart, faces));
  extract->Run();
  return extract->GetResult();
}

/// Torn as the unfold itself asks for.
std::unique_ptr<QORTopShellUnfold> Unfold(QORBody* iSkin, QORVUXJournalList& ioJournal) {
  // Empty in the first round, so a skin that needs no tear is unfolded whole.
  QORListPtrQOREdge torn;
  for (int round = 0; round < 4; round++) {
    // Each round starts with a new operator, while the journal is the caller's and is passed to
    // every one.
    std::unique_ptr<QORTopShellUnfold> unfold(
        QORCreateTopFrFShellUnfold(iSkin->GetFactory(), {nullptr, &ioJournal}, iSkin));
    unfold->SetEdgesToTear(torn);
    if (!QORTry([&] { unfold->Run(); })) return unfold;
    // The failed operator names the edges it needs torn, and the next round sets them before its
    // run.
    unfold->GetEdgesMustToTear(torn);
  }
  // Four rounds have failed; the caller has to check for null.
  return nullptr;
}

}  // namespace

TEST(RealParts, RoundFacesKeepTheirLengths) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  constexpr int kOfEachPart = 4;
  for (const std::string& path : Parts::List()) {
    SCOPED_TRACE(path);
    // One factory for each part, so its bodies go before the next part is read.
    QORGeoFactory factory;
    QORBody* const part = Parts::Read(&factory, path);
    ASSERT_TRUE(part);
    QORListPtrQORCell faces, round;
    part->GetCells(2, faces);
    for (QORCell* face : faces) {
      QORSurface* const surface = face->CastToFace()->GetSurface();
      if (dynamic_cast<QORCylinder*>(surface) || dynamic_cast<QORCone*>(surface)) round.Append(face);
    }
    for (int k = 0; k < std::min(kOfEachPart, round.Size()); k++) {
      // Spreads the picks over the list: with 10 round faces, k from 0 to 3 gives positions 1, 3,
      // 6 and 8. The 1 is added because lists count from one.
      QORCell* const face = round[1 + k * round.Size() / kOfEachPart % round.Size()];
      SCOPED_TRACE(face->GetPersistentTag());
      QORBody* const skin = SkinOf(part, face);
      QORVUXJournalList journal;
      const std::unique_ptr<QORTopShellUnfold> unfold = Unfold(skin, journal);
      ASSERT_TRUE(unfold);
      QORBody* const flat = unfold->GetResult();
      EXPECT_TRUE(Measures::IsValid(flat));
      EXPECT_TRUE(JournalIsComplete({skin}, flat, &journal));
      // Borders run beside their surface by up to the resolution.
      const double resolution = factory.GetResolution(), area = Measures::Area(skin);
      // Allows for a relative error plus a strip as wide as the resolution along all borders,
      // which matters most for small faces with long borders.
      EXPECT_NEAR(Measures::Area(flat), area, 1e-4 * area + resolution * Measures::Length(skin));
      QORListPtrQORCell edges, images;
      skin->GetCells(1, edges);
      for (QORCell* edge : edges) {
        // The list is reused for all edges, so it is emptied before the images of the next one are
        // fetched.
        images.RemoveAll();
        unfold->GetCellImage(edge, images);
        const double length = edge->CastToEdge()->GetLength();
        for (QORCell* image : images) EXPECT_NEAR(image->CastToEdge()->GetLength(), length, 1e-4 * length + resolution);
      }
      ExpectThereAndBack(*unfold, face->CastToFace());
    }
  }
}
