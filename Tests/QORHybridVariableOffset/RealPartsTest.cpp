// Smooth skins of real parts: one value on one end, twice that on the other, a variable band between.
#include <set>

#include "Maths/Boxes.h"
#include "Operators/Split.h"
#include "Skins.h"
#include "Support/Parts.h"
#include "Topology/Queries.h"

namespace {

/// The largest set of faces that go on smoothly in each other.
QORListPtrQORCell LargestSmoothSkin(QORBody* iBody, int iMostFaces) {
  // Floods from each face that has not been seen yet, across smooth edges, and keeps the largest
  // skin that is not too large.
  QORListPtrQORCell faces, largest;
  iBody->GetCells(2, faces);
  // Shared by all the floods: a face that one skin has taken neither starts nor joins another.
  std::set<QORCell*> seen;
  for (QORCell* first : faces) {
    if (!seen.insert(first).second) continue;
    QORListPtrQORCell skin;
    skin.Append(first);
    // The list grows while it is walked: faces appended below get their turn later, and the loop
    // ends when no new neighbour turns up. These lists count from 1.
    for (int i = 1; i <= skin.Size(); i++) {
      QORListPtrQORCell edges;
      skin[i]->GetCells(1, edges);
      for (QORCell* edge : edges) {
        QORListPtrQORFace pair;
        QORTopSharpness sharpness;
        TopologicalBasic::GetBnddFaces(edge->CastToEdge(), iBody, pair);
        // An edge with one face is a border, and one with three or more has no single neighbour to
        // go on to.
        if (pair.Size() != 2) continue;
        TopologicalBasic::GetGlobalSharpness(nullptr, edge->CastToEdge(), pair[1], pair[2], sharpness);
        if (sharpness.kind != 2) continue;
        for (QORFace* face : pair)
          if (seen.insert(face).second) skin.Append(face);
      }
    }
    // A skin above the limit is passed over whole, not cut down: of 12, 31 and 20 faces with a
    // limit of 30, the one with 20 wins. If none fits, the list stays empty.
    if (skin.Size() > largest.Size() && skin.Size() <= iMostFaces) largest = skin;
  }
  return largest;
}

class RealSkin {
 public:
  RealSkin(QORBody* iPart, const QORListPtrQORCell& iFaces) : _factory(iPart->GetFactory()) {
    QORMathBox box;
    iPart->GetBox(box);
    // Taken while the box is still that of the whole part; below it is filled again for the skin.
    // A diagonal of 500 gives offsets of 1 and 2.
    _value = 0.002 * box.GetDiagonal();
    base = Result(QORCreateExtractCellsOpe(_factory, QORTopData(), iPart, iFaces));
    base->GetBox(box);
    const QORMathPoint low = box.GetLow(), high = box.GetHigh();
    // Finds the longest direction of the skin; Side reads _axis, so this must come before the
    // cuts. Equal lengths keep the lower axis.
    for (int axis : {1, 2})
      if (high[axis] - low[axis] > high[_axis] - low[_axis]) _axis = axis;
    const double length = high[_axis] - low[_axis];
    // With low = 0 and a length of 200 the cuts lie at 70.2 and 130.2. The second one cuts the
    // rest and not the base, so that the areas come out in order: low end, band, high end.
    QORBody* const rest = Side(base, low[_axis] + 0.351 * length, 1, box);
    areas = {Side(base, low[_axis] + 0.351 * length, 4, box), Side(rest, low[_axis] + 0.651 * length, 4, box),
             Side(rest, low[_axis] + 0.651 * length, 1, box)};
  }
  std::unique_ptr<QORHybridVariableOffsetOpe> Offset(double iSense, QORVUXJournalList* iJournal) const {
    std::unique_ptr<QORHybridVariableOffsetOpe> offset(
        QORCreateTopHybridVariableOffset(QORTopData(nullptr, iJournal), base));
    // The 0 is a place holder: the band gets a null pointer instead, which makes it variable.
    const double values[] = {iSense * _value, 0, 2 * iSense * _value};
    for (int i : {0, 1, 2}) offset->AppendSubBody(areas[i], 1, {}, i == 1 ? nullptr : &values[i]);
    return offset;
  }
  QORBody* base;
  std::vector<QORBody*> areas;

 private:
  static QORBody* Result(QORTopOperator* iOperation) {
    const std::unique_ptr<QORTopOperator> operation(iOperation);
    operation->Run();
    return operation->GetResult();
  }
  QORBody* Side(QORBody* iSkin, double iAt, int iSide, const QORMathBox& iBox) const {
    const double far = iBox.GetDiagonal();
    QORMathVector axes[] = {QORMathI, QORMathJ, QORMathK};
    QORMathPoint corner = iBox.GetBoxCenter();
    // Moves the centre of the box along the chosen axis alone, to where the cut is wanted.
    corner = corner + (iAt - corner[_axis]) * axes[_axis];
    // Taken in cyclic order, so that the wall looks along +_axis: for axis 1 they are K and I, and
    // K x I = J. Side 1 is thus the far part and side 4 the near one.
    const QORMathVector first = axes[(_axis + 1) % 3], second = axes[(_axis + 2) % 3];
    // Reaches a whole diagonal from the centre to both sides, hence beyond the skin everywhere.
    QORBody* const wall =
        Shapes::Sheet(_factory, corner - far * first - far * second, 2 * far * first, 2 * far * second);
    return Result(QORCreateTopSplitShell(_factory, QORTopData(), iSkin, wall, iSide));
  }

  QORGeoFactory* _factory;
  double _value;
  int _axis = 0;
};

}  // namespace

TEST(HybridOffsetOfRealParts, IsValidOrNamesItsFaces) {
  int runs = 0, valid = 0;
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* const solid = Parts::Read(&factory, part);
    const QORListPtrQORCell faces = solid ? LargestSmoothSkin(solid, 30) : QORListPtrQORCell();
    // Three areas need three faces or more here; a part that could not be read gives an empty list
    // and is passed over, too.
    if (faces.Size() < 3) continue;
    std::unique_ptr<RealSkin> skin;
    // A skin that cannot be cut in three says nothing about the offset, so it does not count as a
    // run.
    const auto uncut = QORTry([&] { skin = std::make_unique<RealSkin>(solid, faces); });
    if (uncut) continue;
    for (double sense : {1., -1.}) {
      QORVUXJournalList journal;
      const auto offset = skin->Offset(sense, &journal);
      const auto error = QORTry([&] { offset->Run(); });
      runs++;
      if (!error) {
        EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
        EXPECT_TRUE(JournalIsComplete(skin->areas, offset->GetResult(), &journal));
        valid++;
        continue;
      }
      // A run may fail, but with this key alone, and at least one face of the three areas must be
      // named.
      EXPECT_EQ(error->GetKey(), std::string(QORhvoUpdateFails));
      QORListPtrQORFace atFault;
      for (QORBody* area : skin->areas) {
        QORListPtrQORFace own;
        offset->GetTrickyFacesOnSubShellBody(area, own);
        atFault.Append(own);
      }
      EXPECT_GT(atFault.Size(), 0);
    }
  }
  if (!runs) GTEST_SKIP() << "no parts here";
  RecordProperty("valid", valid);
  // Both senses of a part count: 20 parts give 40 runs, of which 36 must succeed.
  EXPECT_GE(valid, 0.9 * runs) << valid << " of " << runs;
}

// Its border comes back near itself, with edges shorter than the walls are high.
TEST(HybridOffsetOfRealParts, GetsWallsAllRound) {
  const std::vector<std::string> parts = Parts::List();
  const auto part = std::ranges::find_if(parts, [](auto& path) { return path.find("139656") != std::string::npos; });
  if (part == parts.end()) GTEST_SKIP() << "no parts here";
  QORGeoFactory factory;
  QORBody* const solid = Parts::Read(&factory, *part);
  const RealSkin skin(solid, LargestSmoothSkin(solid, 30));
  QORVUXJournalList journal;
  const auto offset = skin.Offset(1, &journal);
  offset->SetThickSurfaceMode(1);
  const auto error = QORTry([&] { offset->Run(); });
  // The message is streamed when the assertion fails, so a null error is not touched.
  ASSERT_FALSE(error) << error->GetShortMessage();
  EXPECT_TRUE(Measures::IsValid(offset->GetResult()));
  EXPECT_TRUE(JournalIsComplete(skin.areas, offset->GetResult(), &journal));
}
