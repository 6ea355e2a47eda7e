// Skin and wire operators on parts that people really designed.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

#include "Maths/Boxes.h"
#include "Operators/Domains.h"
#include "Operators/Fill.h"
#include "Operators/Projection.h"
#include "Operators/SkinExtrapolation.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

double DiagonalOf(QORBody* iBody) {
  QORMathBox box;
  iBody->GetBox(box);
  return box.GetDiagonal();
}

// A few neighbouring faces of a body, the very same ones, grown from one of them.
QORBody* Skin(QORBody* iPart, int iSeed, int iCount) {
  // Lists count from 1, so iSeed runs from 1 to the number of faces.
  QORListPtrQORCell all, chosen;
  iPart->GetCells(2, all);
  chosen.Append(all[iSeed]);
  // The chosen faces are also the queue: each in turn appends its neighbours, so the skin grows in
  // rings around the seed. If the queue runs dry first, the skin has fewer than iCount faces.
  for (int i = 1; i <= chosen.Size() && chosen.Size() < iCount; i++) {
    QORListPtrQORFace neighbours;
    chosen[i]->CastToFace()->GetNeighbours(iPart, neighbours);
    for (QORFace* face : neighbours)
      if (chosen.Size() < iCount) chosen.AppendUnique(face);
  }
  std::unique_ptr<QORExtractCellsOpe> extract(
      QORCreateExtractCellsOpe(iPart->GetFactory(), QORTopData(), iPart, chosen));
  extract->Run();
  return extract->GetResult();
}

// Whether faces of a skin meet in a point only: grown there, they would lie over each other, and so they stay as they
// are.
bool TouchesItself(QORBody* iSkin) {
  std::map<QORVertex*, int> ends;  // of its borders
  QORListPtrQORCell edges;
  iSkin->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QOREdge* const edge = cell->CastToEdge();
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(edge, iSkin, faces);
    // An edge with a single face in the skin lies on its border and counts at both ends, so a
    // closed edge counts twice at its one vertex.
    if (faces.Size() == 1) ends[edge->GetStartVertex()]++, ends[edge->GetEndVertex()]++;
  }
  // A border that passes a vertex once leaves two ends there; two borders through the same vertex
  // leave four.
  return std::ranges::any_of(ends, [](const auto& one) { return one.second > 2; });
}

}  // namespace

TEST(RealSkins, GrowOverTheirBorders) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  int skins = 0, whole = 0;
  for (const std::string& path : Parts::List()) {
    SCOPED_TRACE(path);
    QORGeoFactory factory;
    QORBody* part = Parts::Read(&factory, path);
    ASSERT_TRUE(part);
    QORListPtrQORCell faces;
    part->GetCells(2, faces);
    double length = DiagonalOf(part) / 100;
    for (int k = 0; k < 8; k++) {
      // Seeds are spread over the face list, for skins of up to 2 to 5 faces. With 20 faces the
      // seeds are 1, 3, 6, 8, 11, 13, 16 and 18.
      QORBody* skin = Skin(part, 1 + k * faces.Size() / 8, 2 + k % 4);
      QORVUXJournalList journal;
      std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(nullptr, &journal), skin));
      extrapol->SetDefaultExtrapolationValue(length);
      extrapol->SetPartialExtrapolationAllowed(1);
      const bool mayStay = TouchesItself(skin);
      // Counted before the run, so a skin whose run throws is skipped below but still weighs
      // against the share of whole ones.
      skins += !mayStay;
      try {
        extrapol->Run();
      } catch (QORError* error) {
        error->Flush();
        continue;
      }
      QORBody* grown = extrapol->GetResult();
      ASSERT_TRUE(grown);
      QORListPtrQORCell edges;
      skin->GetCells(1, edges);
      // A skin without an edge used just once has no border to grow from, so its area need not
      // increase.
      const bool isOpen =
          std::ranges::any_of(edges, [&](QORCell* edge) { return edge->CastToEdge()->GetNbUses(skin) == 1; });
      // An invalid result counts as a failure only if the skin itself was valid.
      EXPECT_TRUE(Measures::IsValid(grown) || !Measures::IsValid(skin)) << "skin " << k;
      EXPECT_TRUE(mayStay || !isOpen || Measures::Area(grown) > Measures::Area(skin)) << "skin " << k;
      EXPECT_TRUE(JournalIsComplete({skin}, grown, &journal)) << "skin " << k;
      QORListPtrQOREdge tricky;
      extrapol->GetTrickyEdges(tricky);
      // A skin is whole only if the run left no tricky edges; partial growth passes the checks
      // above but is not counted here.
      whole += !mayStay && tricky.Size() == 0;
    }
  }
  RecordProperty("skins", skins);
  RecordProperty("whole", whole);
  EXPECT_GE(whole, skins * .85);
}

TEST(RealSkins, AFaceTakenAwayIsFilledAgain) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  int gaps = 0, filled = 0;
  for (const std::string& path : Parts::List()) {
    SCOPED_TRACE(path);
    QORGeoFactory factory;
    QORBody* part = Parts::Read(&factory, path);
    QORListPtrQORCell faces;
    part->GetCells(2, faces);
    int ofThisPart = 0;
    for (int i = 1; i <= faces.Size() && ofThisPart < 4; i++) {
      QORFace* face = faces[i]->CastToFace();
      QORListPtrQORCell edges, chosen;
      face->GetCells(1, edges);
      // Only curved faces with one domain and 3 to 6 edges are taken, at most four from a part.
      if (face->GetNbDomains() > 1 || edges.Size() < 3 || edges.Size() > 6 ||
          dynamic_cast<QORPlane*>(face->GetSurface()))
        continue;
      ofThisPart++;
      gaps++;
      chosen.Append(face);
      // Each removal starts from the untouched part, so every open body has just one gap.
      std::unique_ptr<QORTopOperator> remove(QORCreateRemoveFacesInShell(&factory, QORTopData(), part, chosen));
      remove->Run();
      QORBody* open = remove->GetResult();
      QORVUXJournalList journal;
      std::unique_ptr<QORAutoSkinFillerOpe> filler(
          QORCreateAutoSkinFillerOpe(&factory, QORTopData(nullptr, &journal), open));
      // The edges were collected from the face before its removal and now tell the filler where
      // the gap is.
      QORListPtrQOREdge border;
      for (QORCell* edge : edges) border.Append(edge->CastToEdge());
      filler->SetBorderEdges(border);
      filler->Run();
      QORBody* closed = filler->GetResult();
      ASSERT_TRUE(closed);
      EXPECT_TRUE(JournalIsComplete({open}, closed, &journal)) << "face " << i;
      // The area of the fill is what the closed body has more than the open one. For an old face
      // of 40, a fill of 41 is off by 0.025 and counts, one of 43 is off by 0.075 and does not.
      double fill = Measures::Area(closed) - Measures::Area(open), old = Measures::Area(face);
      filled += std::abs(fill / old - 1) < .05;
    }
  }
  RecordProperty("gaps", gaps);
  RecordProperty("filled", filled);
  EXPECT_GE(filled, gaps * .85);  // some gaps do not tell what once filled them
}
