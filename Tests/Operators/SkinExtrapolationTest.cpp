// Skins grown over their borders.
#include "Operators/SkinExtrapolation.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <tuple>

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Offset.h"
#include "Operators/Primitives.h"
#include "Operators/Split.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Support/AsSplines.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/NetFace.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"

namespace {

QORListPtrQOREdge EdgesAt(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
  QORListPtrQOREdge edges;
  for (const QORMathPoint& point : iPoints) edges.Append(Shapes::EdgeAt(iBody, point));
  return edges;
}

// The one last object that a journal gives for a cell.
QORGeometry* ImageOf(QORVUXJournalList& iJournal, QORCell* iCell) {
  QORListPtrQORGeometry images;
  iJournal.FindLasts(iCell, images);
  return images.Size() == 1 ? images[1] : nullptr;
}

int CountOf(QORBody* iBody, int iDimension) {
  QORListPtrQORCell cells;
  iBody->GetCells(iDimension, cells);
  return cells.Size();
}

}  // namespace

TEST(SkinExtrapol, InANotchTheFacesMeetHalfway) {
  // Three of the four squares 10 x 10 of a larger one, or the same as two rectangles, grown by 2 all round.
  using Plates = std::vector<std::array<double, 4>>;  // corner and size
  for (const Plates& plates :
       {Plates{{0, 0, 10, 10}, {10, 0, 10, 10}, {0, 10, 10, 10}}, {{0, 0, 20, 10}, {0, 10, 10, 10}}}) {
    OneRun run;
    QORListPtrQORBody parts;
    for (const auto& [x, y, width, height] : plates)
      parts.Append(Shapes::Plate(&run.factory, {x, y, 0}, {width, 0, 0}, {0, height, 0}));
    QORBody* skin = run.Result(QORCreateTopAssemble(&run.factory, run.data, parts));
    QORVUXJournalList journal;
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(nullptr, &journal), skin));
    extrapol->SetDefaultExtrapolationValue(2);
    extrapol->Run();
    QORBody* grown = extrapol->GetResult();
    ASSERT_TRUE(grown);
    EXPECT_NEAR(Measures::Area(grown), 24 * 24 - 10 * 10, 1e-6);
    EXPECT_EQ(grown->GetNbDomains(), 1);
    QORListPtrQORCell faces;
    Shapes::EdgeAt(grown, {11, 11, 0})->GetBoundedCells(grown, faces);
    EXPECT_EQ(faces.Size(), 2) << "they are joined there";
    EXPECT_TRUE(JournalIsComplete({skin}, grown, &journal));
  }
}

// As for a cutter that must reach through a large part.
TEST(SkinExtrapol, PlatesOfManyMetresGrowAllRound) {
  OneRun run;
  auto* const extrapol =
      QORCreateSkinExtrapol(&run.factory, run.data, Shapes::Plate(&run.factory, {}, {6000, 0, 0}, {0, 3000, 0}));
  extrapol->SetDefaultExtrapolationValue(20000);
  QORBody* const grown = run.Result(extrapol);
  ASSERT_TRUE(grown);
  EXPECT_NEAR(Measures::Area(grown), 46000. * 43000, 1);
}

TEST(SkinExtrapol, FacesThatTouchInAPointMeetHalfway) {
  // Two squares 10 x 10 with one corner in common, grown by 2: 14 x 14 each, less what both would cover.
  OneRun run;
  QORListPtrQORBody parts;
  for (double x : {0, 10}) parts.Append(Shapes::Plate(&run.factory, {x, x, 0}, {10, 0, 0}, {0, 10, 0}));
  QORBody* skin = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, parts));
  QORVUXJournalList journal;
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(nullptr, &journal), skin));
  extrapol->SetDefaultExtrapolationValue(2);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_TRUE(Measures::IsValid(extrapol->GetResult()));
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 2 * 14 * 14 - 4 * 4, 1e-6);
  EXPECT_TRUE(JournalIsComplete({skin}, extrapol->GetResult(), &journal));
}

TEST(SkinExtrapol, FacesThatTouchInAPointDoNotGrowThroughEachOther) {
  // The same two squares, one of them upright: only the far borders grow, by 2.
  OneRun run;
  QORListPtrQORBody parts;
  parts.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  parts.Append(Shapes::Plate(&run.factory, {10, 10, 0}, {10, 0, 0}, {0, 0, 10}));
  QORBody* skin = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, parts));
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(), skin));
  extrapol->SetDefaultExtrapolationValue(2);
  extrapol->SetPartialExtrapolationAllowed(1);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 2 * 12 * 12, 1e-6);
}

TEST(SkinExtrapol, StripsFromBothSidesOfAGapMustNotOverlap) {
  // Two squares of 10 in one plane, 3 apart. Beyond half the gap, the borders that face each other stay.
  OneRun run;
  QORListPtrQORBody parts;
  parts.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  parts.Append(Shapes::Plate(&run.factory, {0, 13, 0}, {10, 0, 0}, {0, 10, 0}));
  QORBody* skin = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, parts));
  for (double length : {1.5, 2.}) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(), skin));
    extrapol->SetDefaultExtrapolationValue(length);
    extrapol->SetPartialExtrapolationAllowed(1);
    extrapol->Run();
    ASSERT_TRUE(extrapol->GetResult());
    EXPECT_NEAR(Measures::Area(extrapol->GetResult()), length < 2 ? 2 * 13 * 13 : 2 * 14 * 12, 1e-6);
    QORListPtrQOREdge left;
    extrapol->GetTrickyEdges(left);
    EXPECT_EQ(left.Size(), length < 2 ? 0 : 2);
  }
}

TEST(SkinExtrapol, StripsMustNotCrossInOnePlane) {
  // Two squares of 4 whose strips of 20 cross each other, though the outer borders of both lie free.
  OneRun run;
  QORListPtrQORBody parts;
  parts.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {4, 0, 0}, {0, 4, 0}));
  parts.Append(Shapes::Plate(&run.factory, {10, -12, 0}, {4, 0, 0}, {0, 4, 0}));
  QORBody* skin = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, parts));
  for (const bool both : {false, true}) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(), skin));
    extrapol->Append(EdgesAt(skin, {{4, 2, 0}}), 20);
    if (both) extrapol->Append(EdgesAt(skin, {{12, -8, 0}}), 20);
    if (both) {
      EXPECT_THROW(extrapol->Run(), QORError*);
    } else {
      extrapol->Run();
      EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 2 * 4 * 4 + 4 * 20, 1e-6);
    }
  }
}

// The strip of a square of 4 is 10 long. At its far corner lies a triangle, 0.035 wide, and reaches 0.015 under it.
TEST(SkinExtrapol, AStripMustNotLieOverATinyFace) {
  OneRun run;
  QORListPtrQORBody parts;
  parts.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {4, 0, 0}, {0, 4, 0}));
  parts.Append(Shapes::FlatFace(&run.factory, {{13.985, 3.985, 0}, {14.02, 3.985, 0}, {13.985, 4.02, 0}}));
  QORBody* const skin = run.Result(QORCreateCompatibleForHJU(&run.factory, run.data, parts));
  QORSkinExtrapol growth(&run.factory, QORTopData(), skin);
  growth.Append(EdgesAt(skin, {{4, 2, 0}}), 10);
  EXPECT_THROW(growth.Run(), QORError*);
}

TEST(SkinExtrapol, AStripIsJoinedWithTheBorderBesideIt) {
  // A plate 10 x 10 below one of 15 x 10: its side grows along the border of the wider one, up to its end or beyond,
  // where the side of the other one may have grown as well.
  OneRun run;
  QORListPtrQORBody parts;
  parts.Append(Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
  parts.Append(Shapes::Plate(&run.factory, {0, 10, 0}, {15, 0, 0}, {0, 10, 0}));
  QORBody* skin = run.Result(QORCreateTopAssemble(&run.factory, run.data, parts));
  for (const auto& [length, both, edges] :
       {std::tuple(3., false, 9), std::tuple(5., false, 8), std::tuple(7., false, 9), std::tuple(7., true, 10)}) {
    QORVUXJournalList journal;
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(nullptr, &journal), skin));
    extrapol->Append(EdgesAt(skin, {{10, 5, 0}}), length);
    if (both) extrapol->Append(EdgesAt(skin, {{15, 15, 0}}), length);
    extrapol->Run();
    QORBody* grown = extrapol->GetResult();
    ASSERT_TRUE(grown);
    EXPECT_TRUE(Measures::IsValid(grown));
    EXPECT_NEAR(Measures::Area(grown), 10 * 10 + 15 * 10 + 10 * length * (both ? 2 : 1), 1e-6);
    EXPECT_EQ(CountOf(grown, 1), edges);
    QORListPtrQORCell faces;
    Shapes::EdgeAt(grown, {10 + std::min(length, 5.) / 2, 10, 0})->GetBoundedCells(grown, faces);
    EXPECT_EQ(faces.Size(), 2) << "joined";
    EXPECT_TRUE(JournalIsComplete({skin}, grown, &journal));
  }
}

TEST(SkinExtrapol, AHoleMayTouchTheBorder) {
  // 20 x 20 less a triangle with the sides 2, sqrt(5) and sqrt(5), one border that passes their common corner twice.
  // Grown by 0.2: its incircle, of radius 2 / (1 + sqrt(5)), loses as much.
  OneRun run;
  QORBody* box = Shapes::BoxWithDentAtEdge(&run.factory);
  QORListPtrQORCell top;
  top.Append(Shapes::FaceAt(box, {3, 10, 10}));
  QORBody* skin = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, box, top));
  ASSERT_NEAR(Measures::Area(skin), 20 * 20 - 2, 1e-6);
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, QORTopData(), skin));
  extrapol->SetDefaultExtrapolationValue(0.2);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 20.4 * 20.4 - 2 * std::pow(1 - 0.1 * (1 + std::sqrt(5)), 2), 1e-6);
}

TEST(SkinExtrapol, APlateGrownOverOneEdgeStaysARectangle) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Rectangle(&factory, 100, 60);
  for (int mode : {0, 1, 2}) {  // its sides leave square and prolong their neighbours at once
    QORVUXJournalList journal;
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(nullptr, &journal), plate));
    extrapol->SetExtremitiesMode(mode);
    extrapol->Append(EdgesAt(plate, {{100, 30, 0}}), 10);
    extrapol->Run();
    QORBody* grown = extrapol->GetResult();
    ASSERT_TRUE(grown);
    EXPECT_NEAR(Measures::Area(grown), 110 * 60, 1e-6);
    EXPECT_EQ(CountOf(grown, 1), 4);
    EXPECT_TRUE(JournalIsComplete({plate}, grown, &journal));
    EXPECT_EQ(ImageOf(journal, Shapes::EdgeAt(plate, {100, 30, 0})), Shapes::EdgeAt(grown, {110, 30, 0}));
    EXPECT_EQ(ImageOf(journal, Shapes::VertexAt(plate, {100, 60, 0})), Shapes::VertexAt(grown, {110, 60, 0}));
    EXPECT_EQ(Shapes::EdgeAt(plate, {0, 30, 0}), Shapes::EdgeAt(grown, {0, 30, 0})) << "this edge had no part in it";
  }
}

TEST(SkinExtrapol, SidesFollowTheNeighboursOrLeaveSquare) {
  // The sides of a trapezium lean outwards by 10 on 20. Beyond its longer edge, 40, a strip of 4 ends 44 wide when they
  // go on, and 40 wide when it leaves square.
  QORGeoFactory factory;
  QORBody* trapezium = Shapes::FlatFace(&factory, {{0, 0, 0}, {20, 0, 0}, {30, 20, 0}, {-10, 20, 0}});
  for (int mode : {0, 1}) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), trapezium));
    extrapol->SetExtremitiesMode(mode);
    extrapol->Append(Shapes::EdgeAt(trapezium, {10, 20, 0}), 4);
    extrapol->Run();
    double before = (20 + 40) / 2. * 20, strip = mode ? 40 * 4 : (40 + 44) / 2. * 4;
    EXPECT_NEAR(Measures::Area(extrapol->GetResult()), before + strip, 1e-6);
  }
}

TEST(SkinExtrapol, ACylinderGoesOnAsACylinder) {
  // A quarter of a cylinder of radius 20, 50 long, grown by 5 round the axis: (20 π/2 + 5) * 50.
  QORGeoFactory factory;
  QORCylinder* cylinder = factory.CreateCylinder(QORMathAxis(), 20, 0, 50, 0, M_PI / 2);
  QORBody* quarter = QORCreateSkin(&factory, QORTopData(), cylinder, QORSurLimits());
  ASSERT_NEAR(Measures::Area(quarter), 10 * M_PI * 50, 1e-6);
  std::unique_ptr<QORSkinExtrapol> extrapol(new QORSkinExtrapolThickPlus(quarter));
  extrapol->Append(Shapes::EdgeAt(quarter, {0, 20, 25}), 5);
  extrapol->Run();
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), (10 * M_PI + 5) * 50, 1e-4);
  EXPECT_TRUE(dynamic_cast<QORCylinder*>(Shapes::FaceAt(extrapol->GetResult(), {20, 0, 25})->GetSurface()));
}

TEST(SkinExtrapol, PiecesOfOneCylinderStayJoined) {
  // The quarter of above with radius 10, 60 long, parted by an oblique plane. Its edge would turn back in the strip.
  QORGeoFactory factory;
  QORBody* const quarter = QORCreateSkin(&factory, QORTopData(),
                                         factory.CreateCylinder(QORMathAxis(), 10, 0, 60, 0, M_PI / 2), QORSurLimits());
  QORBody* const plane = Shapes::Plate(&factory, {-20, -20, 10}, {40, 0, 40}, {0, 40, 0});
  const std::unique_ptr<QORTopOperator> parting(QORCreateTopDisconnect(&factory, QORTopData(), quarter, plane));
  parting->Run();
  const std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), parting->GetResult()));
  extrapol->Append(EdgesAt(parting->GetResult(), {{0, 10, 10}, {0, 10, 50}}), 20);
  extrapol->Run();
  QORBody* const grown = extrapol->GetResult();
  EXPECT_NEAR(Measures::Area(grown), (5 * M_PI + 20) * 60, 1e-4);
  const double angle = M_PI / 2 + 1;  // halfway over the strip, in the height of the corner
  EXPECT_EQ(Shapes::EdgeAt(grown, {10 * std::cos(angle), 10 * std::sin(angle), 30})->GetNbBoundedCells(grown), 2);
}

TEST(SkinExtrapol, ACylinderDoesNotGrowRoundOntoItself) {
  // Half of a cylinder of radius 2, 10 long: beyond one ruling it can grow by 2 pi at most.
  QORGeoFactory factory;
  QORBody* half =
      QORCreateSkin(&factory, QORTopData(), factory.CreateCylinder(QORMathAxis(), 2, 0, 10, 0, M_PI), QORSurLimits());
  for (double length : {6., 6.5}) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), half));
    extrapol->SetPropagationMode(0);
    extrapol->Append(Shapes::EdgeAt(half, {-2, 0, 5}), length);
    if (length > 2 * M_PI) {
      EXPECT_THROW(extrapol->Run(), QORError*);
    } else {
      extrapol->Run();
      EXPECT_NEAR(Measures::Area(extrapol->GetResult()), (2 * M_PI + length) * 10, 1e-4);
    }
  }
}

TEST(SkinExtrapol, ASphereGrowsPastItsPole) {
  // An eighth of a sphere of radius 10. Over one side that runs into the pole it grows by 2: as much as of a quarter
  // lies between two planes, by Archimedes a quarter of 2 pi r h.
  OneRun run;
  QORSphere* sphere = run.factory.CreateSphere(QORMathAxis(), 10, 0, M_PI / 2, 0, M_PI / 2);
  QORBody* eighth = QORCreateSkin(&run.factory, run.data, sphere, QORSurLimits());
  ASSERT_NEAR(Measures::Area(eighth), M_PI / 2 * 100, 1e-6);
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, eighth));
  extrapol->SetPropagationMode(0);
  extrapol->Append(Shapes::EdgeAt(eighth, {0, 10 * sin(M_PI / 4), 10 * sin(M_PI / 4)}), 2);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), M_PI / 2 * 10 * (10 + 10 * sin(.2)), 1e-3);
}

// Two arcs that bound a lens meet in a bend of 0.0002. There each strip goes on by a ten-thousandth of a millimetre.
TEST(SkinExtrapol, BorderThatHardlyBendsGetsNoTinyEdges) {
  OneRun run;
  const auto disc = [&](double x) { return Shapes::Cylinder(&run.factory, 10, 5, {x, 0, 0}); };
  QORBody* const lens = run.Result(QORPGMCreateDynBoolean(&run.factory, run.data, 2, disc(0), disc(.002)));
  QORListPtrQORCell top;
  top.Append(Shapes::FaceAt(lens, {0, 0, 5}));
  QORBody* const face = run.Result(QORCreateExtractCellsOpe(&run.factory, run.data, lens, top));
  auto* const extrapol = QORCreateSkinExtrapol(&run.factory, run.data, face);
  extrapol->SetDefaultExtrapolationValue(1);
  QORBody* const grown = run.Result(extrapol);
  EXPECT_EQ(CountOf(grown, 1), CountOf(face, 1));
  EXPECT_NEAR(Measures::Area(grown), M_PI * 11 * 11 - 2 * 11 * .002, 1e-3);
}

TEST(SkinExtrapol, AConeEndsAtItsTip) {
  // Half of a cone's mantle, its rulings 10 long from the tip, its outer part from 8 to 10: over the inner border, 8
  // from the tip, it can grow by 3, not by 9.
  for (double length : {3., 9.}) {
    OneRun run;
    QORCone* cone = run.factory.CreateCone(QORMathAxis(), 0, M_PI / 6, 0, M_PI, 8, 10);
    QORBody* half = QORCreateSkin(&run.factory, run.data, cone, QORSurLimits());
    const double area = Measures::Area(half);
    ASSERT_NEAR(area, M_PI / 2 * sin(M_PI / 6) * (100 - 64), 1e-6);
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, half));
    extrapol->SetPropagationMode(0);
    extrapol->Append(Shapes::EdgeAt(half, {0, 8 * sin(M_PI / 6), 8 * cos(M_PI / 6)}), length);
    if (length > 8) {
      EXPECT_THROW(extrapol->Run(), QORError*);
    } else {
      extrapol->Run();
      EXPECT_NEAR(Measures::Area(extrapol->GetResult()), M_PI / 2 * sin(M_PI / 6) * (100 - 25), 1e-4);
    }
  }
}

TEST(SkinExtrapol, NeighboursStayJoinedAtTheirCorners) {
  QORGeoFactory factory;
  QORBody* box = Shapes::OpenBox(&factory);
  QORVUXJournalList journal;
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(nullptr, &journal), box));
  extrapol->SetDefaultExtrapolationValue(2);
  extrapol->Run();
  QORBody* grown = extrapol->GetResult();
  ASSERT_TRUE(grown);
  EXPECT_NEAR(Measures::Area(grown), 100 + 4 * 10 * 12, 1e-6);
  EXPECT_EQ(CountOf(grown, 1), 12);  // the upright edges are longer and still shared
  EXPECT_TRUE(JournalIsComplete({box}, grown, &journal));
}

TEST(SkinExtrapol, AHoleClosesAndIsNamed) {
  // 20 x 20 with a hole of radius 5. Grown by 4 a hole of radius 1 is left, grown by 6 none.
  for (double length : {4., 6.}) {
    OneRun run;
    QORBody* plate = Shapes::RectangleWithHole(&run.factory);
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, plate));
    extrapol->SetDefaultExtrapolationValue(length);
    extrapol->Run();
    ASSERT_TRUE(extrapol->GetResult());
    const double size = 20 + 2 * length;
    EXPECT_NEAR(Measures::Area(extrapol->GetResult()), size * size - (length < 5 ? M_PI : 0), 1e-6);
    EXPECT_TRUE(JournalIsComplete({plate}, extrapol->GetResult(), &run.journal));
    QORListPtrQOREdge tricky;
    extrapol->GetTrickyEdges(tricky);
    EXPECT_EQ(tricky.Size(), 0);
    EXPECT_EQ(extrapol->GetWarning() != nullptr, length > 5);
  }
}

// 96 x 38, each side by a length of its own.
TEST(SkinExtrapol, AllSidesGrowByTheirOwnLengths) {
  OneRun run;
  QORBody* plate = Shapes::Plate(&run.factory, {0, 0, 0}, {96, 0, 0}, {0, 38, 0});
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, plate));
  extrapol->SetPropagationMode(0);
  extrapol->Append(Shapes::EdgeAt(plate, {0, 19, 0}), 1.5);
  extrapol->Append(Shapes::EdgeAt(plate, {48, 0, 0}), 1.6);
  extrapol->Append(Shapes::EdgeAt(plate, {96, 19, 0}), 1.7);
  extrapol->Append(Shapes::EdgeAt(plate, {48, 38, 0}), 1.8);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), (96 + 1.5 + 1.7) * (38 + 1.6 + 1.8), 1e-6);
  EXPECT_TRUE(JournalIsComplete({plate}, extrapol->GetResult(), &run.journal));
}

namespace {

// A face grown over all its borders but those through the given points.
double GrownArea(const std::vector<QORMathPoint>& iOutline, double iLength, const std::vector<QORMathPoint>& iStay) {
  OneRun run;
  QORBody* face = Shapes::FlatFace(&run.factory, iOutline);
  QORListPtrQOREdge stay = EdgesAt(face, iStay), grown;
  QORListPtrQORCell edges;
  face->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (!stay.Locate(edge->CastToEdge())) grown.Append(edge->CastToEdge());
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, face));
  extrapol->SetPropagationMode(0);
  extrapol->Append(grown, iLength);
  extrapol->Run();
  EXPECT_TRUE(Measures::IsValid(extrapol->GetResult()));
  EXPECT_TRUE(JournalIsComplete({face}, extrapol->GetResult(), &run.journal));
  return Measures::Area(extrapol->GetResult());
}

}  // namespace

TEST(SkinExtrapol, NarrowNotchesFillUp) {
  // 20 x 10 with a notch 2 wide and 4 deep in its upper side, grown by 2.
  const std::vector<QORMathPoint> notched{{0, 0, 0},  {20, 0, 0}, {20, 10, 0}, {11, 10, 0},
                                          {11, 6, 0}, {9, 6, 0},  {9, 10, 0},  {0, 10, 0}};
  EXPECT_NEAR(GrownArea(notched, 2, {}), 24 * 14, 1e-6);
  // Its ground stays: from there both strips leave at 45 degrees, and a triangle 2 wide and 1 high is left over it.
  EXPECT_NEAR(GrownArea(notched, 2, {{10, 6, 0}}), 24 * 14 - 1, 1e-6);
}

TEST(SkinExtrapol, AStripMayComeToAPoint) {
  // A trapezium 20 wide below, 4 above, and 8 high; its sides meet 2 above.
  EXPECT_NEAR(GrownArea({{0, 0, 0}, {20, 0, 0}, {12, 8, 0}, {8, 8, 0}}, 4, {{10, 0, 0}, {16, 4, 0}, {4, 4, 0}}),
              20 * 10 / 2., 1e-6);
}

TEST(SkinExtrapol, BesideASharpCornerTheStripIsRound) {
  // Only the lower side of a triangle grows, by 1. Its other sides meet it at 45 and at 18 degrees: where their lines
  // go on they would bound a tip more than 3 long, so there the strip turns about the corner.
  const double sharp = atan(1 / 3.);
  EXPECT_NEAR(GrownArea({{0, 0, 0}, {8, 0, 0}, {2, 2, 0}}, 1, {{5, 1, 0}, {1, 1, 0}}),
              8 * 2 / 2. + 8 + .5 + (M_PI / 2 - sharp) / 2, 1e-5);
}

// The upper side of a plate is the parabola y = x² / 8 from its apex on, where its radius is 4; below it the plate goes
// off at 45 degrees. Moved by a length L of more than 4 along its normals (−x, 4) / r, with r = √(x² + 16), that side
// begins with a hook, and comes out of it where it crosses the circle about the corner: L = r (48 + r²) / 64, here at
// x = 3 and r = 5.
TEST(SkinExtrapol, BesideASharpCornerABorderMayBendMoreThanTheStripIsWide) {
  OneRun run;
  QORBody* const plate = Shapes::FlatFace(&run.factory, {{-5, 5, 0}, {8, -8, 0}, {8, 10, 0}, {-5, 10, 0}});
  QORBody* const parabola =
      Shapes::SplineStrip(&run.factory, {{-1, 1 / 8., -1}, {4, -9 / 8., -1}, {9, 81 / 8., -1}}, {0, 0, 2});
  QORBody* const face = run.Result(QORCreateTopSplitShell(&run.factory, run.data, plate, parabola, 2));
  ASSERT_NEAR(Measures::Area(face), 8 * 8 * 8 / 24. + 8 * 8 / 2., 1e-4);
  const double length = 5 * (48 + 25) / 64.;
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&run.factory, run.data, face));
  extrapol->SetDefaultExtrapolationValue(length);
  extrapol->Run();
  EXPECT_TRUE(Measures::IsValid(extrapol->GetResult()));
  const QORMathPoint corner(3 - length * 3 / 5, 9 / 8. + length * 4 / 5, 0);
  EXPECT_LT(Measures::Distance(Shapes::VertexAt(extrapol->GetResult(), corner), corner), 1e-4);
}

TEST(SkinExtrapol, WhatIsFlatOrRoundInTruthGoesOnSo) {
  // The sides of chips are lofts. This one, 12 wide below, 2 above and 12 high, would come to a point 2.4 higher. Its
  // sides are 13 long; tan 56.31 = 3 / 2 and tan 33.69 = 2 / 3 are those of half its turns.
  QORGeoFactory factory;
  auto grown = [&](QORBody* skin, double length) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), skin));
    extrapol->SetDefaultExtrapolationValue(length);
    extrapol->Run();
    EXPECT_TRUE(Measures::IsValid(extrapol->GetResult()));
    return Measures::Area(extrapol->GetResult());
  };
  QORBody* const side = Shapes::Loft(&factory, {{0, 0, 0}, {12, 0, 0}}, {{5, 0, 12}, {7, 0, 12}});
  for (double length : {1, 3, 5})
    EXPECT_NEAR(grown(side, length), 84 + 40 * length + 2 * (3 / 2. + 2 / 3.) * length * length, 1e-6);
  EXPECT_NEAR(grown(Shapes::ClosedSpline(&factory), 10), 4 * M_PI * (3 + 2 * 10), 1e-4);
}

// The top and a side of a block, 25 by 10 when unrolled. Their common edge stays what it was.
TEST(SkinExtrapol, FlatNeighboursStoredAsSplinesStayJoined) {
  QORGeoFactory factory;
  QORBody* const block = Shapes::AsSplines(&factory, Shapes::Box(&factory, 20, 10, 5));
  QORListPtrQORCell sides;
  for (const QORMathPoint& place : {QORMathPoint(10, 5, 5), QORMathPoint(20, 5, 2.5)})
    sides.Append(Shapes::FaceAt(block, place));
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), block, sides));
  extract->Run();
  QORSkinExtrapol growth(&factory, QORTopData(), extract->GetResult());
  growth.SetDefaultExtrapolationValue(2);
  growth.Run();
  EXPECT_EQ(growth.GetResult()->GetNbDomains(), 1);
  EXPECT_TRUE(Measures::IsValid(growth.GetResult()));
  EXPECT_NEAR(Measures::Area(growth.GetResult()), (25 + 4) * (10 + 4), 1e-6);
}

// A slice of an elliptic tube, 1 long and 2 x 1.6 wide, as a spline of arcs. Half a turn beyond its end such a spline
// passes through infinity: an edge that led there was some hundred thousand parameters long.
TEST(SkinExtrapol, ASplineOfArcsGrowsByLessThanHalfATurn) {
  OneRun run;
  QORBody* const tube = Shapes::AsSplines(&run.factory, Shapes::EllipticBar(&run.factory, 1, 0.8, 1));
  QORBody* const cutter = Shapes::Plate(&run.factory, {0.8, -2, -1}, {0, 4, 0}, {0, 0, 3});
  QORBody* const slice = run.Result(QORCreateTopSplitShell(&run.factory, run.data, tube, cutter, QORHybKeepPlusPlus));
  QORListPtrQORCell ends;
  for (const double height : {0., 1.}) ends.Append(Shapes::FaceAt(slice, {0.9, 0, height}));
  QORBody* const arc = run.Result(QORCreateRemoveFacesInShell(&run.factory, run.data, slice, ends));
  const auto grown = [&](double length) {
    auto* const growth = QORCreateSkinExtrapol(&run.factory, run.data, arc);
    growth->Append(EdgesAt(arc, {{0.8, 0.48, 0.5}}), length);
    return run.Result(growth);
  };
  EXPECT_NEAR(Measures::Area(grown(1)), Measures::Area(arc) + 1, 1e-4);
  EXPECT_THROW(grown(3), QORError*);
}

TEST(SkinExtrapol, AHillyFaceGrowsEvenly) {
  // Its border is some 185 long and its corners nearly square: a narrow strip has that length, and four corners.
  constexpr double kLength = 0.2;
  for (const std::array<double, 25>& heights :
       {std::array<double, 25>{5, 9, 4, 8, 3, 3, 1, 1, 9, 2, 8, 9, 6, 3, 3, 0, 2, 1, 2, 6, 0, 3, 6, 4, 3},
        {0, 1, 3, 2, 4, 7, 7, 6, 4, 8, 7, 9, 5, 5, 7, 2, 3, 9, 8, 4, 6, 1, 6, 4, 2}}) {
    QORGeoFactory factory;
    QORBody* const face = Shapes::NetFace(&factory, heights);
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), face));
    extrapol->SetDefaultExtrapolationValue(kLength);
    extrapol->Run();
    const double strip = Measures::Length(face) * kLength + 4 * kLength * kLength;
    EXPECT_NEAR(Measures::Area(extrapol->GetResult()) - Measures::Area(face), strip, 0.005 * strip);
  }
}

// Beyond its border the moved surface of an arched sheet changes the pace of its parameters at once, but no length.
TEST(SkinExtrapol, AMovedSheetGrowsByWhatIsAskedFor) {
  OneRun run;
  QORBody* const sheet = Shapes::SplineStrip(&run.factory, {{-5, 0, 0}, {0, 0, 5}, {5, 0, 0}}, {0, 4, 0});
  const double arc = 5 * (std::sqrt(2) + std::asinh(1)), turn = M_PI / 2;  // of a parabola, from 45° up to 45° down
  for (const double way : {1., -1.}) {
    QORBody* const moved = run.Result(new QORThickPlus(run.data, sheet, way));
    auto* const extrapol = QORCreateSkinExtrapol(&run.factory, run.data, moved);
    extrapol->SetDefaultExtrapolationValue(.5);
    EXPECT_NEAR(Measures::Area(run.Result(extrapol)), (arc - turn * way + 2 * .5) * (4 + 2 * .5), 1e-3) << way;
  }
}

TEST(SkinExtrapol, StopsAtAnyMoment) {
  // Asked in vain at first, to count; then each question in turn is answered with a stop.
  static int asked, last;
  asked = 0, last = 0;
  QORGeoFactory factory;
  QORBody* plate = Shapes::RectangleWithHole(&factory);
  const auto grow = [&] {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), plate));
    extrapol->SetDefaultExtrapolationValue(2);
    extrapol->EnableInterrupt([](int, int) { return (unsigned char)(++asked == last); });
    extrapol->Run();
    EXPECT_TRUE(extrapol->GetResult());
  };
  grow();
  const int count = asked;
  ASSERT_GE(count, 3) << "once for each loop at least";
  for (last = 1; last <= count; last++) {
    asked = 0;
    QORError* error = VUXTkCompatCtx::Run(grow);
    ASSERT_TRUE(error) << last;
    EXPECT_EQ(error->GetId(), 110);
    error->Flush();
  }
}

TEST(SkinExtrapol, GivesUpWhereAFreeFormFaceTanglesFarOut) {
  // 25 times its own size away from the border the geodesics of the face have long crossed.
  QORGeoFactory factory;
  QORBody* face = Shapes::SplineFace(&factory);
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), face));
  extrapol->SetDefaultExtrapolationValue(500);
  EXPECT_THROW(extrapol->Run(), QORError*);
  QORListPtrQOREdge tricky;
  extrapol->GetTrickyEdges(tricky);
  EXPECT_EQ(tricky.Size(), 4);
}

TEST(FuzzyExtrapol, GrowsUntilItMeetsAWall) {
  // The wall leans: it stands 10 behind the plate at y = 0 and 20 at y = 40.
  QORGeoFactory factory;
  QORBody* plate = Shapes::Rectangle(&factory, 50, 40);
  QORBody* wall = Shapes::Sheet(&factory, {57.5, -10, -20}, {15, 60, 0}, {0, 0, 40});
  QOREdge* border = Shapes::EdgeAt(plate, {50, 20, 0});
  QORVUXJournalList journal;
  std::unique_ptr<QORFuzzyExtrapolOpe> extrapol(
      QORCreateFuzzyExtrapolOpe(&factory, QORTopData(nullptr, &journal), plate));
  extrapol->Append(EdgesAt(plate, {{50, 20, 0}}), wall);
  extrapol->SetTargetBodiesTrimmingMode(1);
  extrapol->Run();
  QORBody* grown = extrapol->GetResult();
  ASSERT_TRUE(grown);
  EXPECT_NEAR(Measures::Area(grown), 50 * 40 + 15 * 40, 1e-4);
  EXPECT_TRUE(JournalIsComplete({plate}, grown, &journal, {wall}));
  // The edge on the wall comes from both faces, and the old border is gone.
  QORListPtrQORGeometry origins;
  journal.FindFirsts(Shapes::EdgeAt(grown, {65, 20, 0}), origins);
  EXPECT_EQ(origins.Size(), 2);
  for (QORGeometry* origin : origins) EXPECT_TRUE(dynamic_cast<QORFace*>(origin));
  EXPECT_FALSE(ImageOf(journal, border));

  extrapol->SetKeepOnlyExtrapolatedArea(1);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 15 * 40, 1e-4);
}

TEST(FuzzyExtrapol, NamesOfTheSkinGoOn) {
  QORGeoFactory factory;
  QORkyvPersistentContext context(&factory);
  QORPersistentCellInfra& infra = context.GetPersistentCellInfra();
  QORPersistentBody* plate = infra.CreatePersistentBodyWithNoInfo(Shapes::Rectangle(&factory, 50, 40));
  QORListPtrQORPersistentFace before, after;
  plate->GetAllFaces(before);
  std::unique_ptr<QORFuzzyExtrapolOpe> extrapol(QORCreateFuzzyExtrapolOpe(&factory, QORTopData(), plate, &infra));
  extrapol->SetDefaultExtrapolationValue(5);
  QORPersistentBody* grown = nullptr;
  EXPECT_EQ(infra.RunSameInfraOperator(extrapol.get(), grown, &context), 0);
  ASSERT_TRUE(grown);
  EXPECT_NEAR(Measures::Area(grown->GetBody()), 60 * 50, 1e-4);
  grown->GetAllFaces(after);
  EXPECT_EQ(before, after);
}

TEST(FuzzyExtrapol, SaysWhereASkinWouldLand) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::Rectangle(&factory, 50, 40);
  QORBody* box = Shapes::Box(&factory, 10, 40, 10, {62, 0, -5});
  QOREvalSkinExtrapolDistance eval(nullptr, &factory);
  bool hit = false;
  double distance = 0;
  QORListPtrQORFace reached;
  EXPECT_EQ(eval.EvalSkinExtrapolDistance(plate, Shapes::EdgeAt(plate, {50, 20, 0}), box, hit, distance, reached), 0);
  EXPECT_TRUE(hit);
  EXPECT_NEAR(distance, 12, 1e-6);
  ASSERT_EQ(reached.Size(), 1);
  EXPECT_EQ(reached[1], Shapes::FaceAt(box, {62, 20, 0}));
  eval.EvalSkinExtrapolDistance(plate, Shapes::EdgeAt(plate, {0, 20, 0}), box, hit, distance, reached);
  EXPECT_FALSE(hit);

  QORBody* vertices = nullptr;
  eval.IntersectLine({0, 20, 0}, QORMathDirection(1, 0, 0), box, vertices);
  ASSERT_TRUE(vertices);
  EXPECT_EQ(vertices->GetNbDomains(), 2);
}

TEST(SkinExtrapol, EdgesInOneLineFollowOnlyWhenTold) {
  // The top of a bar is in two halves, 10 x 10 each.
  QORGeoFactory factory;
  QORBody* bar = Shapes::SplitBar(&factory);
  QORListPtrQORCell halves;
  for (double x : {5., 15.}) halves.Append(Shapes::FaceAt(bar, {x, 5, 10}));
  std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), bar, halves));
  extract->Run();
  QORBody* top = extract->GetResult();
  for (short follow : {0, 1}) {
    std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), top));
    extrapol->SetPropagationMode(follow);
    extrapol->SetExtremitiesMode(1);
    extrapol->Append(Shapes::EdgeAt(top, {5, 0, 10}), 3);
    extrapol->Run();
    ASSERT_TRUE(extrapol->GetResult());
    EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 200 + (follow ? 60 : 30), 1e-6);
  }
}

TEST(SkinExtrapol, FacesThatTouchSmoothlyGrowTogether) {
  // The outer side of a bent sheet, 20 wide: 30 flat, a quarter turn of radius 5, 20 upright.
  QORGeoFactory factory;
  QORBody* sheet = Shapes::BentSheet(&factory);
  QORMathBox box;
  sheet->GetBox(box);
  QORListPtrQORCell all, outside;
  sheet->GetCells(2, all);
  for (QORCell* face : all)
    if (std::abs(Measures::Area(face) - 600) < 1e-6 || std::abs(Measures::Area(face) - 400) < 1e-6 ||
        std::abs(Measures::Area(face) - 20 * 2.5 * M_PI) < 1e-6)
      outside.Append(face);
  ASSERT_EQ(outside.Size(), 5);  // both flat sides have the same area; the inner ones go
  QORFace* bend = nullptr;
  for (QORCell* face : outside)
    if (dynamic_cast<QORCylinder*>(face->CastToFace()->GetSurface())) bend = face->CastToFace();
  QORListPtrQORFace beside;
  QORListPtrQORCell chosen;
  bend->GetNeighbours(sheet, beside);
  chosen.Append(bend);
  for (QORFace* face : beside)
    if (outside.Locate(face)) chosen.Append(face);
  ASSERT_EQ(chosen.Size(), 3);
  std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&factory, QORTopData(), sheet, chosen));
  extract->Run();
  std::unique_ptr<QORSkinExtrapol> extrapol(QORCreateSkinExtrapol(&factory, QORTopData(), extract->GetResult()));
  extrapol->SetDefaultExtrapolationValue(2);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 24 * (32 + 2.5 * M_PI + 22), 1e-4);
}

TEST(FuzzyExtrapol, HolesCloseAndEveryBorderFindsItsWall) {
  // 20 x 20 with a hole, in the middle of a box that stands off by 5 on each side.
  QORGeoFactory factory;
  QORBody* plate = Shapes::RectangleWithHole(&factory);
  QORBody* walls = Shapes::Box(&factory, 30, 30, 10, {-5, -5, -5});
  std::unique_ptr<QORFuzzyExtrapolOpe> extrapol(QORCreateFuzzyExtrapolOpe(&factory, QORTopData(), plate));
  extrapol->SetRemoveHoles(3);
  extrapol->AppendDefault(walls);
  extrapol->SetTargetBodiesTrimmingMode(1);
  extrapol->Run();
  ASSERT_TRUE(extrapol->GetResult());
  EXPECT_NEAR(Measures::Area(extrapol->GetResult()), 900, 1e-4);
}

TEST(SkinExtrapol, TellsThatAClosedSkinHasNoBorder) {
  OneRun run;
  QORSkinExtrapol* const extrapol =
      QORCreateSkinExtrapol(&run.factory, run.data, Shapes::Box(&run.factory, 10, 10, 10));
  extrapol->SetDefaultExtrapolationValue(2);
  const auto error = QORTry([&] { run.Result(extrapol); });
  ASSERT_TRUE(error);
  EXPECT_NE(std::string(error->GetMessageText().CastToCharPtr()).find("closed"), std::string::npos);
}
