// Operators as functions on bodies whose cells have names.
#include "Operators/Utilities.h"

#include <gtest/gtest.h>

#include "Operators/Projection.h"
#include "Persistence/PersistentBody.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

struct Named {
  QORGeoFactory factory;
  QORkyvPersistentContext context{&factory};
  QORPersistentCellInfra& infra = context.GetPersistentCellInfra();
  QORPersistentBody* Name(QORBody* iBody) { return infra.CreatePersistentBodyWithNoInfo(iBody); }
  QORListPtrQORPersistentCell NameOf(QORPersistentBody* iBody, QORCell* iCell) {
    QORListPtrQORCell cells;
    cells.Append(iCell);
    QORListPtrQORPersistentCell names;
    infra.GetListOfPersistentCellsInContainer(cells, iBody, names);
    return names;
  }
};

}  // namespace

TEST(Utilities, NamesGoOnThroughBooleans) {
  Named run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORPersistentBody* whole = run.Name(box);
  QORPersistentBody* tool = run.Name(Shapes::Box(&run.factory, 10, 10, 10, {5, 5, 5}));
  QORListPtrQORPersistentCell top = run.NameOf(whole, Shapes::FaceAt(box, {1, 1, 10}));
  ASSERT_EQ(top.Size(), 1);
  QORPersistentBody* cut = QORkyvModifyFaceUtil::CallNewBooleanDiff(whole, tool, &run.context);
  ASSERT_TRUE(cut);
  EXPECT_NEAR(Measures::Volume(cut->GetBody()), 875, 1e-6);
  QORListPtrQORCell now;
  run.infra.GetListOfPersistentCellsRepresentation(top, cut, now);
  ASSERT_EQ(now.Size(), 1);
  EXPECT_NEAR(Measures::Area(now[1]), 75, 1e-9);
}

TEST(Utilities, AFailureGivesNothing) {
  Named run;
  QORPersistentBody* plate = run.Name(Shapes::Rectangle(&run.factory, 10, 10));
  QORPersistentBody* wire = run.Name(Shapes::Polyline(&run.factory, {{3, 0, 0}, {3, 5, 0}}));  // ends inside
  QORListPtrQORCell none;
  EXPECT_FALSE(QORTopLightUtil::CallHybSplit(plate, wire, &run.context, none, none));
}

TEST(Utilities, PartsOfABody) {
  Named run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORPersistentBody* whole = run.Name(box);
  QORListPtrQORFace sides;
  sides.Append(Shapes::FaceAt(box, {5, 5, 0}));
  sides.Append(Shapes::FaceAt(box, {5, 5, 10}));
  QORListPtrQORCell cells;
  cells.Append(sides);
  QORPersistentBody* both = QORTopLightUtil::CallExtractCells(whole, cells, &run.context);
  ASSERT_TRUE(both);
  QORListPtrQORPersistentBody parts;
  EXPECT_EQ(QORkyvXTrimUtil::ExplodePBodyByDomains(&run.context, both, parts), 0);
  EXPECT_EQ(parts.Size(), 2);
  EXPECT_EQ(run.NameOf(parts[1], parts[1]->GetBody()->GetDomain(1)->GetCell(1)).Size(), 1);
  QORPersistentBody* open = QORkyvModifyFaceUtil::CallRemoveFacesInShell(whole, sides, &run.context);
  ASSERT_TRUE(open);
  QORListPtrQOREdge border;
  QORkyvXTrimUtil::GetExternalEdges(open, border);
  EXPECT_EQ(border.Size(), 8);
  QORListPtrQORPersistentBody pieces;
  pieces.Append(open);
  pieces.Append(both);
  QORPersistentBody* closed = QORkyvModifyFaceUtil::CallAssembleShell(pieces, &run.context);
  ASSERT_TRUE(closed);
  EXPECT_TRUE(closed->GetBody()->GetDomain(1)->IsClosed());
}

TEST(Utilities, SamplesAndLayDown) {
  Named run;
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);
  QORFace* face = Shapes::FaceAt(plate, {1, 1, 0});
  QORListValQORMathPoint points;
  QORkyvXTrimUtil::ComputeSamples(face, 5, points);
  EXPECT_GE(points.Size(), 16);  // a grid of 5 x 5 less the hole
  points.Append(QORMathPoint(10, 10, 0));
  QORRawCollint on;
  QORkyvXTrimUtil::ComputePositionPtFace(&run.context, face, points, on);
  EXPECT_EQ(on.Size(), points.Size() - 1);
  int diagnostic = 0;
  QORPersistentBody* wire = run.Name(Shapes::Polyline(&run.factory, {{1, 1, 0}, {1, 18, 0}}));
  QORPersistentBody* laid = QORkyvXTrimUtil::ComputeLayDown(&run.context, run.Name(plate), wire, 1e-3, diagnostic);
  ASSERT_TRUE(laid);
  EXPECT_EQ(diagnostic, QORLayDownUnchanged);
  EXPECT_NE(laid, wire);
}
