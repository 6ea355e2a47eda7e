/*
 * Carries points and wires between a flat shell and a folded one, and checks that the distance
 * from a bend line and the place along it survive the trip. Sheet builds the two shells, a
 * reference line on each and an operator that joins them; a test changes settings or shells, calls
 * Carry and compares the image with positions and lengths worked out by hand. New shells or data
 * in the fixture reach the operator through Make, which builds another one, while settings made on
 * the operator hold over several runs. Tests with other geometry set up an operator of their own
 * on a OneRun. Error keys, warnings, journals, replayed records and the laws that match places on
 * two lines are checked as well.
 */
#include "QORTopUnFoldedAeroOperator.h"

#include <cmath>

#include "Base/Configuration.h"
#include "Base/Stream.h"
#include "Geometry/Curves.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroAttributes.h"
#include "QORUnFoldedAeroMessages.h"
#include "Support/CountBodies.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

/// A flat face, x 0…100 and y 0…80, bent along the x axis.
struct Sheet : OneRun {
  QORBody* flat = Shapes::Sheet(&factory, {0, 0, 0}, {100, 0, 0}, {0, 80, 0});
  QORBody* line = Shapes::Polyline(&factory, {{0, 0, 0}, {100, 0, 0}});
  QORBody *folded, *foldedLine;
  // As a member of the derived struct it is destroyed before the factory, which belongs to the
  // OneRun base.
  std::unique_ptr<QORTopUnFoldedAeroOperator> transfer;

  /// The folded shell leaves its own line, at some height, in a direction.
  Sheet(QORBody* (*iFold)(QORGeoFactory*), double iHeight, const QORMathDirection& iAcross)
      : folded(iFold(&factory)),
        foldedLine(Shapes::Polyline(&factory, {{0, 0, iHeight}, {100, 0, iHeight}})),
        across(iAcross) {
    // Runs in the constructor body because Make reads across, which is declared last and so is
    // initialised after the other members.
    Make(false);
  }
  QORMathDirection across;
  // Builds a new operator from the present flat, folded, line, foldedLine and data. Whatever a
  // test had set on the old one, such as compensation or a projection distance, is gone afterwards
  // and must be set again. With iBack the two sides change places in each pair of arguments.
  void Make(bool iBack) {
    transfer.reset(QORCreateTopUnFoldedAeroOperator(&factory, data));
    transfer->SetSurfSupports(iBack ? folded : flat, iBack ? flat : folded);
    transfer->SetRefCurves(iBack ? foldedLine : line, iBack ? line : foldedLine);
    const QORMathDirection onFlat(0, 1, 0);
    // The order here is the reverse of the supports and curves above: the direction that lies in
    // the target shell comes first, the one in the starting shell second.
    transfer->SetMAPVectors(iBack ? onFlat : across, iBack ? across : onFlat);
    // 2 goes with flat to folded, 1 with folded to flat; the value has to agree with the order of
    // the supports.
    transfer->SetWhichSens(iBack ? 1 : 2);
  }
  // Runs the same operator again with another body, so earlier settings stay in force. GetWarning
  // and GetRelimitedWire then speak of this latest run.
  QORBody* Carry(QORBody* iBody) {
    transfer->SetBodyToTransform(iBody);
    transfer->Run();
    return transfer->GetResult();
  }
  // Wraps the point in a vertex body, carries that and reads the position of the first vertex of
  // the image. The run must succeed, since the result is used without a check.
  QORMathPoint Carry(const QORMathPoint& iPoint) {
    QORListPtrQORCell vertices;
    Carry(QORCreateVertex(&factory, {}, iPoint))->GetCells(0, vertices);
    QORMathPoint image;
    // These lists count from 1.
    vertices[1]->CastToVertex()->GetMathPoint(image);
    return image;
  }
};

// Stands upright in the plane y = 0 with its lower side on the bend line, so a flat point (x, y,
// 0) belongs at (x, 0, y): (30, 20, 0) goes to (30, 0, 20).
QORBody* Flange(QORGeoFactory* iFactory) { return Shapes::Sheet(iFactory, {0, 0, 0}, {100, 0, 0}, {0, 0, 80}); }
/// A quarter of a cylinder of radius 50 about the x axis, from its lowest line on.
QORBody* QuarterBend(QORGeoFactory* iFactory) {
  // It leaves the lowest line in the direction +y. An arc length s from there ends at y = 50 sin(s
  // / 50), z = -50 cos(s / 50), and the whole quarter is 25π long, about 78.5, a little less than
  // the 80 of the flat face.
  return Shapes::TurnedSheet(iFactory, {{0, 0, -50}, {100, 0, -50}}, {1, 0, 0}, QORPI / 2);
}

// Runs the operator and returns the key of the error it ends with, or an empty string if it
// succeeds. Tests can therefore compare success and failure in the same way.
std::string ErrorOf(QORTopOperator& ioOperator) {
  QORError* const error = VUXTkCompatCtx::Run([&] { ioOperator.Run(); });
  // The key is copied into a string before the error is flushed, so that the return value doesn't
  // depend on the error object.
  const std::string key = error ? error->GetKey() : "";
  if (error) error->Flush();
  return key;
}

int CountEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  // Dimension 1 asks for edges, as 0 asks for vertices in Carry. The body must not be null, so a
  // result that may be absent is checked before it comes here.
  iBody->GetCells(1, edges);
  return edges.Size();
}

void ExpectAt(const QORMathPoint& iPoint, const QORMathPoint& iExpected, double iTolerance = 1e-4) {
  // Compares by distance, not by coordinate, and prints the place that was reached when the check
  // fails.
  EXPECT_LE(iPoint.DistanceTo(iExpected), iTolerance) << iPoint[0] << " " << iPoint[1] << " " << iPoint[2];
}

}  // namespace

TEST(UnfoldedAero, FlangeTakesPointsAndWires) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  ExpectAt(sheet.Carry(QORMathPoint(30, 20, 0)), {30, 0, 20});
  QORBody* const wire = Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 40, 0}});
  QORBody* const image = sheet.Carry(wire);
  EXPECT_EQ(CountEdges(image), 1);
  // Folding keeps lengths: 80 along x and 30 across give about 85.44 on both shells.
  EXPECT_NEAR(Measures::Length(image), std::hypot(80, 30), 1e-4);
  EXPECT_LT(Measures::Distance(image, {10, 0, 10}), 1e-5);
  EXPECT_LT(Measures::Distance(image, {90, 0, 40}), 1e-5);
}

TEST(UnfoldedAero, BendTakesLengthsRound) {
  Sheet sheet(QuarterBend, -50, {0, 1, 0});
  const double half = 50 * std::sqrt(0.5);
  // 50π/4 along the arc of radius 50 is an angle of π/4, so the point ends at y = 50 sin 45° and z
  // = -50 cos 45°, about 35.36 either way.
  ExpectAt(sheet.Carry(QORMathPoint(30, 50 * QORPI / 4, 0)), {30, half, -half});
  QORBody* image = sheet.Carry(Shapes::Polyline(&sheet.factory, {{30, 0, 0}, {30, 25 * QORPI, 0}}));
  EXPECT_EQ(CountEdges(image), 1);
  // The wire runs the full quarter, and its middle is the 45° point computed above.
  EXPECT_NEAR(Measures::Length(image), 25 * QORPI, 1e-4);
  EXPECT_LT(Measures::Distance(image, {30, half, -half}), 1e-4);
  // A slanted line becomes a helix.
  image = sheet.Carry(Shapes::Polyline(&sheet.factory, {{10, 5, 0}, {90, 70, 0}}));
  EXPECT_EQ(CountEdges(image), 1);
  // Unrolled, the helix is the straight line again: 80 along the axis and 65 round it.
  EXPECT_NEAR(Measures::Length(image), std::hypot(80, 65), 1e-3);
  // Halfway the flat wire is at (50, 37.5), and 37.5 over the radius 50 gives 0.75 radians.
  EXPECT_LT(Measures::Distance(image, {50, 50 * std::sin(0.75), -50 * std::cos(0.75)}), 1e-3);
}

// The commonest wire of all runs along the border of the sheet itself.
TEST(UnfoldedAero, OutlineGoesOverWhole) {
  // Each point lies in the middle of one side and picks that side's edge from the flat face. The
  // side at y = 0 is the bend line itself, where the distance to carry is zero.
  Sheet sheet(Flange, 0, {0, 0, 1});
  const struct {
    std::vector<QORMathPoint> sides;
    double length;
  } wires[] = {{{{0, 40, 0}}, 80},
               {{{100, 40, 0}}, 80},
               {{{50, 80, 0}}, 100},
               {{{50, 0, 0}}, 100},
               {{{0, 40, 0}, {50, 80, 0}, {100, 40, 0}, {50, 0, 0}}, 360}};
  for (const auto& [sides, length] : wires) {
    QORBody* const image = sheet.Carry(Shapes::WireOf(sheet.flat, sides));
    ASSERT_TRUE(image);
    EXPECT_NEAR(Measures::Length(image), length, 1e-4);
    // The corners of the outline survive: one edge comes out for each side put in, neither split
    // nor joined. The full turn measures 80 + 100 + 80 + 100 = 360.
    EXPECT_EQ(CountEdges(image), int(sides.size()));
  }
  // One that leaves the sheet ends on the border itself.
  EXPECT_NEAR(Measures::Length(sheet.Carry(Shapes::Polyline(&sheet.factory, {{30, 0, 0}, {30, 100, 0}}))), 80, 1e-5);
}

TEST(UnfoldedAero, LengthsCountFromTheBendLineAlsoBesideAShell) {
  for (const double flatGap : {0, 5})
    for (const double foldedGap : {0, 5}) {
      // A gap of 5 moves the near border of a shell off the bend line while the far border stays
      // at 80. The line itself doesn't move, so 20 from the line on the flat side must still be 20
      // on the folded side, whichever of the shells begins at 5.
      Sheet sheet(Flange, 0, {0, 0, 1});
      sheet.flat = Shapes::Sheet(&sheet.factory, {0, flatGap, 0}, {100, 0, 0}, {0, 80 - flatGap, 0});
      sheet.folded = Shapes::Sheet(&sheet.factory, {0, 0, foldedGap}, {100, 0, 0}, {0, 0, 80 - foldedGap});
      // The operator made in the constructor was given the shells as they were then, so the
      // replaced ones need a new operator.
      sheet.Make(false);
      ExpectAt(sheet.Carry(QORMathPoint(30, 20, 0)), {30, 0, 20});
    }
}

TEST(UnfoldedAero, ImageComesBack) {
  Sheet sheet(QuarterBend, -50, {0, 1, 0});
  // The circle reaches from y = 20 to y = 60, well inside the 78.5 that the bend covers, so
  // nothing is cut off on the way.
  QORBody* const wire = Shapes::Circle(&sheet.factory, 20, {50, 40, 0});
  QORBody* const image = sheet.Carry(wire);
  EXPECT_TRUE(JournalIsComplete({wire}, image, &sheet.journal));
  EXPECT_NEAR(Measures::Length(image), 40 * QORPI, 1e-3);
  // Swaps start and target. The image carried there becomes the input of the way back.
  sheet.Make(true);
  QORBody* const back = sheet.Carry(image);
  EXPECT_NEAR(Measures::Length(back), 40 * QORPI, 1e-3);
  // Twelve places round the circle are compared, since a curve of the right length could still
  // have the wrong shape or position.
  for (double angle = 0; angle < 6; angle += 0.5)
    EXPECT_LT(Measures::Distance(back, {50 + 20 * std::cos(angle), 40 + 20 * std::sin(angle), 0}), 1e-3);
}

TEST(UnfoldedAero, SaysWhatIsWrong) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  // This wire stays set while the reference lines below are tried, so the answers differ because
  // of the lines alone.
  sheet.transfer->SetBodyToTransform(Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 40, 0}}));
  const auto tryLine = [&](QORBody* iLine) {
    // One line can serve both shells, because the flange stands on the flat side's own bend line.
    sheet.transfer->SetRefCurves(iLine, iLine);
    return ErrorOf(*sheet.transfer);
  };
  EXPECT_EQ(tryLine(Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {100, 0, 0}, {100, 50, 0}})),
            "TopOpInUnFoldedAero_ERR_6907");
  EXPECT_EQ(tryLine(nullptr), "TopOpInUnFoldedAero_ERR_6904");
  EXPECT_EQ(tryLine(sheet.flat), "TopOpInUnFoldedAero_ERR_6902");
  // A good line after three refused ones runs without error, so a failure leaves the operator
  // usable. It also puts valid lines in place for the cases that follow.
  EXPECT_EQ(tryLine(sheet.line), "");
  // High above the shell; beside it.
  sheet.transfer->SetDistanceToProject(5);
  // The wire lies 6 above the sheet and the reach is 5. A point beside the sheet, as in the next
  // case, ends with the same key.
  sheet.transfer->SetBodyToTransform(Shapes::Polyline(&sheet.factory, {{10, 10, 6}, {90, 40, 6}}));
  EXPECT_EQ(ErrorOf(*sheet.transfer), "TopOpInUnFoldedAero_ERR_6910");
  sheet.transfer->SetBodyToTransform(QORCreateVertex(&sheet.factory, {}, QORMathPoint(120, 10, 0)));
  EXPECT_EQ(ErrorOf(*sheet.transfer), "TopOpInUnFoldedAero_ERR_6910");
  // Marks along one line only.
  QORMathSetOfPointsND marks(3);
  // Each mark holds a parameter and then the number of an edge, here two places on edge 1.
  marks.AddPoint(QORMathPoint(0, 1, 0)), marks.AddPoint(QORMathPoint(100, 1, 0));
  QORBody* const marked = Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {100, 0, 0}});
  QORUnFoldedAeroArrayUtilities::CreateArrayAttribute(marked->GetDomain(1), marks);
  // Marks on the starting line need partners on the other one, and sheet.line carries none.
  sheet.transfer->SetRefCurves(marked, sheet.line);
  EXPECT_EQ(ErrorOf(*sheet.transfer), "TopOpInUnFoldedAero_ERR_6905");
}

TEST(UnfoldedAero, PlacesOnTheBendLineAnswerToEachOther) {
  OneRun run;
  QORBody* const from = Shapes::Polyline(&run.factory, {{0, 0, 0}, {40, 0, 0}, {100, 0, 0}});
  QORBody* const to = Shapes::Polyline(&run.factory, {{0, 0, 0}, {80, 0, 0}, {200, 0, 0}});
  QORBody* const uneven = Shapes::Polyline(&run.factory, {{0, 0, 0}, {20, 0, 0}, {100, 0, 0}});
  // Takes ownership of the law, asks it for the partner of the place at iX and returns the x of
  // that partner. The places in use have x of zero or more, so -1 can stand for no law and -2 for
  // no image.
  const auto carry = [&](QORUnFoldedAeroReportLaw* iLaw, double iX, bool iBack = false) {
    const std::unique_ptr<QORUnFoldedAeroReportLaw> law(iLaw);
    if (!law) return -1.;
    QORUnFoldedVertex place(&run.factory), *image = nullptr;
    place._Object = QORCreateVertex(&run.factory, {}, QORMathPoint(iX, 0, 0));
    iBack ? law->FindEquivalentPointFromWire2ToWire1(&place, image)
          : law->FindEquivalentPointFromWire1ToWire2(&place, image);
    if (!image) return -2.;
    // The law hands out a new QORUnFoldedVertex, which is freed here once its position has been
    // read.
    const std::unique_ptr<QORUnFoldedVertex> owned(image);
    return Measures::Middle(image->_Object)[0];
  };
  // Attaches a list of points to a wire or to an edge, depending on which kind of law is to read
  // it.
  const auto mark = [](QORGeometry* iObject, const std::vector<QORMathPoint>& iMarks) {
    QORMathSetOfPointsND marks(3);
    for (const QORMathPoint& point : iMarks) marks.AddPoint(point);
    QORUnFoldedAeroArrayUtilities::CreateArrayAttribute(iObject, marks);
  };
  // By share of the whole; by share of each edge.
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroGlobalReportLaw(&run.factory, 0, from, uneven), 20), 20, 1e-6);
  // The first edges are 40 and 20 long. Half of the first gives half of the second, so 20 goes to
  // 10, and backwards 10 goes to 20. By share of the whole, 20 of 100 stays 20.
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroIsotopologicalReportLaw(&run.factory, 0, from, uneven), 20), 10, 1e-6);
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroIsotopologicalReportLaw(&run.factory, 0, from, uneven), 10, true), 20, 1e-6);
  // By marks: a parameter and the number of its edge. The second edge of each wire starts at its parameter 0.
  mark(from->GetDomain(1), {{0, 1, 0}, {20, 1, 0}, {60, 2, 0}});
  mark(to->GetDomain(1), {{0, 1, 0}, {60, 1, 0}, {120, 2, 0}});
  // The marks stand at x = 0, 20, 100 on the first wire and 0, 60, 200 on the second. Between
  // neighbours the law goes by proportion: 10 is halfway from 0 to 20 and gives 30, while 60 is
  // halfway from 20 to 100 and gives 130.
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroCCVMapping3DReportLaw(&run.factory, 0, from, to), 10), 30, 1e-6);
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroCCVMapping3DReportLaw(&run.factory, 0, from, to), 60), 130, 1e-6);
  // By points on the edges.
  QORWire *const first = from->GetDomain(1)->CastToWire(), *const second = to->GetDomain(1)->CastToWire();
  mark(first->GetEdge(1), {{0, 0, 0}, {10, 0, 0}, {40, 0, 0}}),
      mark(second->GetEdge(1), {{0, 0, 0}, {50, 0, 0}, {80, 0, 0}});
  // Only the first edges have their points so far, and with the second edges unmarked no law is
  // created.
  EXPECT_EQ(QORCreateUnFoldedAeroMapping3DReportLaw(&run.factory, 0, from, to), nullptr);
  mark(first->GetEdge(2), {{40, 0, 0}, {100, 0, 0}}), mark(second->GetEdge(2), {{80, 0, 0}, {200, 0, 0}});
  // 5 is halfway from 0 to 10 and so goes halfway from 0 to 50. On the second edges 70 is halfway
  // from 40 to 100 and goes to 140, halfway from 80 to 200.
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroMapping3DReportLaw(&run.factory, 0, from, to), 5), 25, 1e-6);
  EXPECT_NEAR(carry(QORCreateUnFoldedAeroMapping3DReportLaw(&run.factory, 0, from, to), 70), 140, 1e-6);
}

TEST(UnfoldedAero, LengthsRunOnOverHoles) {
  // The flat face, 20 x 20, has a hole of radius 5 in its middle; its line is the side y = 0.
  OneRun run;
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {20, 0, 0}});
  const std::unique_ptr<QORTopUnFoldedAeroOperator> transfer(QORCreateTopUnFoldedAeroOperator(&run.factory, run.data));
  transfer->SetSurfSupports(Shapes::RectangleWithHole(&run.factory),
                            Shapes::Sheet(&run.factory, {0, 0, 0}, {20, 0, 0}, {0, 0, 20}));
  transfer->SetRefCurves(line, line);
  // The straight way from the line to this point crosses the hole between y = 5 and y = 15. The
  // distance is still counted as 18, as if the face were unbroken.
  transfer->SetBodyToTransform(QORCreateVertex(&run.factory, {}, QORMathPoint(10, 18, 0)));
  transfer->Run();
  ExpectAt(Measures::Middle(transfer->GetResult()), {10, 0, 18});
}

// Both shells are torn along a line beside the bend line; the wire goes over and back across it.
TEST(UnfoldedAero, LengthsRunOnOverSlitsWithoutWidth) {
  OneRun run;
  // Builds a shell of two faces, 0 to 25 and 25 to 80 in the direction iUp. They come from
  // separate calls and are added as separate domains, so they touch at 25 without sharing an edge.
  const auto torn = [&](const QORMathVector& iUp) {
    QORBody* const shell = run.factory.CreateBody();
    for (const auto& [from, to] : {std::pair(0, 25), {25, 80}}) {
      const QORMathPoint corner = QORMathPoint() + iUp * from;
      QORBody* const part = Shapes::Sheet(&run.factory, corner, {100, 0, 0}, iUp * (to - from));
      shell->AddDomain(part->GetDomain(1));
    }
    shell->Complete();
    return shell;
  };
  const QORMathVector along(0, 1, 0), up(0, 0, 1);
  QORBody *const flat = torn(along), *const folded = torn(up);
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {100, 0, 0}});
  // Starts at 10 and ends at 40 from the line, so it crosses the tear at 25 in the middle of its
  // length.
  QORBody* wire = Shapes::Polyline(&run.factory, {{10, 10, 0}, {90, 40, 0}});
  for (const bool back : {false, true}) {
    const std::unique_ptr<QORTopUnFoldedAeroOperator> transfer(QORCreateTopUnFoldedAeroOperator(&run.factory, {}));
    transfer->SetSurfSupports(back ? folded : flat, back ? flat : folded);
    transfer->SetRefCurves(line, line);
    transfer->SetMAPVectors(back ? along : up, back ? up : along);
    transfer->SetWhichSens(back ? 1 : 2);
    transfer->SetBodyToTransform(wire);
    transfer->Run();
    // The image of the first pass is the input of the second, which brings it back to the flat
    // shell.
    wire = transfer->GetResult();
    ASSERT_TRUE(wire);
    // One domain means that the wire was not broken where it crosses the tear.
    EXPECT_EQ(wire->GetNbDomains(), 1);
    EXPECT_NEAR(Measures::Length(wire), std::hypot(80, 30), 1e-4);
    EXPECT_LT(Measures::Distance(wire, back ? QORMathPoint(90, 40, 0) : QORMathPoint(90, 0, 40)), 1e-4);
  }
}

TEST(UnfoldedAero, SidesOfTheBendLineAreNotMixedUp) {
  // The flat shell lies on both sides of its line, the folded one only on one: what crosses the line ends there.
  OneRun run;
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 0}, {100, 0, 0}});
  const std::unique_ptr<QORTopUnFoldedAeroOperator> transfer(QORCreateTopUnFoldedAeroOperator(&run.factory, run.data));
  transfer->SetSurfSupports(Shapes::Sheet(&run.factory, {0, -40, 0}, {100, 0, 0}, {0, 80, 0}),
                            Shapes::Sheet(&run.factory, {0, 0, 0}, {100, 0, 0}, {0, 0, 80}));
  transfer->SetRefCurves(line, line);
  // Crosses the line at (40, 0). The half with negative y has no counterpart on the folded shell,
  // and the other half is hypot(20, 20) long.
  transfer->SetBodyToTransform(Shapes::Polyline(&run.factory, {{20, -20, 0}, {60, 20, 0}}));
  transfer->Run();
  EXPECT_NEAR(Measures::Length(transfer->GetResult()), 20 * std::sqrt(2), 1e-3);
}

TEST(UnfoldedAero, CutsOffWhatLiesBeyondTheBendLine) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORBody* const half = Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {50, 0, 0}});
  QORBody* const wire = Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 10, 0}});
  // Both reference lines now end at x = 50, although the shells go on to 100. Of the wire from 10
  // to 90 the part from 10 to 50 has an image.
  sheet.transfer->SetRefCurves(half, half);
  EXPECT_NEAR(Measures::Length(sheet.Carry(wire)), 40, 1e-4);
  QORBody* rest = nullptr;
  sheet.transfer->GetRelimitedWire(rest);
  EXPECT_NEAR(Measures::Length(rest), 40, 1e-4);
  EXPECT_TRUE(JournalIsComplete({wire}, sheet.transfer->GetResult(), &sheet.journal));
  // Older data: points beyond the line had images, then a cut wire had none.
  for (const auto& [level, length] : {std::pair(5000, 80.), std::pair(6000, -1.), std::pair(7000, 40.)}) {
    // The three levels give three outcomes for the same wire: 80 is the whole wire, 40 the cut
    // one, and -1 says that an error is expected.
    QORSoftwareConfiguration* const old = GetVUXSoftwareConfiguration(short(level));
    sheet.data = QORTopData(old, nullptr);
    // The configuration enters an operator when it is created. Make also puts the full bend line
    // back, hence the short one is set again next.
    sheet.Make(false);
    sheet.transfer->SetRefCurves(half, half);
    sheet.transfer->SetBodyToTransform(wire);
    const std::string error = ErrorOf(*sheet.transfer);
    EXPECT_EQ(error, length < 0 ? "TopOpInUnFoldedAero_ERR_6900" : "") << level;
    if (error.empty()) {
      EXPECT_NEAR(Measures::Length(sheet.transfer->GetResult()), length, 1e-3) << level;
    }
    // The operator was built from data that refers to old, so it goes before that reference is
    // released.
    sheet.transfer.reset();
    old->Release();
  }
}

TEST(UnfoldedAero, TellsOfPartsThatHaveNoImage) {
  // A wire of three edges, of which the middle one leaves the shell: only the longest part goes over.
  Sheet sheet(Flange, 0, {0, 0, 1});
  // GetWarning hands over an object that the caller must delete, so each look at the warning is
  // wrapped anew.
  const auto told = [&] { return std::unique_ptr<QORTopOpInError>(sheet.transfer->GetWarning()); };
  QORBody* const wire = Shapes::Polyline(&sheet.factory, {{10, 60, 0}, {40, 60, 0}, {40, 100, 0}, {70, 60, 0}});
  QORBody* const image = sheet.Carry(wire);
  // The first edge is 30 long and the second leaves the sheet at y = 80 after 20. The last edge
  // comes back at y = 80 halfway along its 50, which makes a separate piece of 25, shorter than
  // 50.
  EXPECT_NEAR(Measures::Length(image), 30 + 20, 1e-3);
  ASSERT_TRUE(told());
  EXPECT_TRUE(QORUnfoldedPartOfWire == told()->GetKey());
  QORListPtrQORVUXDiagnosis messages;
  // The warning is destroyed at the end of this statement, but the diagnoses live on in the list
  // and are released by the test.
  told()->GetDiagnosisList(messages);
  ASSERT_EQ(messages.Size(), 1);
  QORListPtrQORBody places, context;
  messages[1]->GetLocation(places, context);
  EXPECT_EQ(CountEdges(places[1]), 2);  // that goes up, and comes down
  // The warning points at the two starting edges in full, 40 and 50 long, not just at the parts
  // outside the sheet.
  EXPECT_NEAR(Measures::Length(places[1]), 40 + 50, 1e-6);
  messages[1]->Release();
  // The next wire is whole, from border to border.
  sheet.Carry(Shapes::Polyline(&sheet.factory, {{0, 10, 0}, {100, 40, 0}}));
  // A warning belongs to one run: the clean pass of this wire leaves none behind from the wire
  // before.
  EXPECT_FALSE(told());
}

// They begin on the sheet, leave it, and come back to their beginning.
TEST(UnfoldedAero, ClosedWiresAreCutAtTheBorder) {
  for (const bool isRound : {false, true}) {
    SCOPED_TRACE(isRound);
    Sheet sheet(Flange, 0, {0, 0, 1});
    QORBody* const wire =
        isRound ? Shapes::Circle(&sheet.factory, 10, {50, 75, 0})
                : Shapes::Polyline(&sheet.factory, {{20, 60, 0}, {60, 60, 0}, {60, 100, 0}, {20, 100, 0}, {20, 60, 0}});
    // The square keeps 40 + 20 after its beginning and 20 before its end. These count as one piece
    // of 80 because they are joined across the point where the wire closes. The circle's centre
    // lies 5 below the border, half its radius, so the arc from 30° to 150° is lost.
    const double length = isRound ? 40 * QORPI / 3 : 80;  // two thirds of the circle
    QORBody *const image = sheet.Carry(wire), *part = nullptr;
    EXPECT_NEAR(Measures::Length(image), length, 1e-3);
    // Gives the piece of the starting wire that went over, as long as its image because the flange
    // doesn't stretch it.
    sheet.transfer->GetRelimitedWire(part);
    EXPECT_NEAR(Measures::Length(part), length, 1e-3);
    EXPECT_TRUE(JournalIsComplete({wire}, image, &sheet.journal));
    const std::unique_ptr<QORTopOpInError> warning(sheet.transfer->GetWarning());
    ASSERT_TRUE(warning);
    EXPECT_TRUE(QORUnfoldedPartOfWire == warning->GetKey());
  }
}

TEST(UnfoldedAero, ImagesThatDoubleBackAreStraightenedOrRefused) {
  // A straight bend line answers to one with a quarter turn of radius 10. What lies farther than that on its inner side
  // runs backwards round the turn.
  OneRun run;
  // A quarter of a circle of radius 10, so the middle part of the straight line is exactly as long
  // as the turn that answers to it.
  const double turn = 5 * QORPI;
  QORBody* const straight =
      Shapes::Polyline(&run.factory, {{0, 0, 0}, {40, 0, 0}, {40 + turn, 0, 0}, {80 + turn, 0, 0}});
  // This face is built just for its lower border, which supplies the arc between the two straight
  // parts of the bent line.
  QORBody* const quarter = Shapes::TurnedSheet(&run.factory, {{10, 0, 0}, {10, 0, 5}}, {0, 0, 1}, QORPI / 2);
  QOREdge* const arc = Shapes::EdgeAt(quarter, {10 * std::sqrt(.5), 10 * std::sqrt(.5), 0});
  QORCurve* const curves[] = {run.factory.CreateLine(QORMathPoint(10, -40, 0), QORMathPoint(10, 0, 0)), arc->GetCurve(),
                              run.factory.CreateLine(QORMathPoint(0, 10, 0), QORMathPoint(-40, 10, 0))};
  QORCrvLimits limits[3];
  curves[0]->GetLimits(limits[0]), arc->GetLimits(limits[1]), curves[2]->GetLimits(limits[2]);
  const std::unique_ptr<QORTopWire> bent(QORCreateTopOldWire(&run.factory, {}, 3, curves, limits));
  bent->Run();
  const struct {
    double distance;
    const char *error, *warning;
  } cases[] = {{6, "", ""}, {10.05, "", "TopOpInUnFoldedAero_ERR_6912"}, {13, "TopOpInUnFoldedAero_ERR_6911", ""}};
  // At 6 the image rounds the turn with radius 4. At 10.05 it doubles back slightly, which is
  // straightened with a warning, and at 13 it lies 3 past the centre and is refused.
  for (const auto& one : cases) {
    SCOPED_TRACE(one.distance);
    const std::unique_ptr<QORTopUnFoldedAeroOperator> transfer(
        QORCreateTopUnFoldedAeroOperator(&run.factory, run.data));
    transfer->SetSurfSupports(Shapes::Sheet(&run.factory, {0, 0, 0}, {80 + turn, 0, 0}, {0, 50, 0}),
                              Shapes::Sheet(&run.factory, {-60, -60, 0}, {90, 0, 0}, {0, 90, 0}));
    transfer->SetRefCurves(straight, bent->GetResult());
    transfer->SetMAPVectors({0, 1, 0}, {-1, 0, 0});
    transfer->SetBodyToTransform(Shapes::Polyline(&run.factory, {{10, one.distance, 0}, {70 + turn, one.distance, 0}}));
    EXPECT_EQ(ErrorOf(*transfer), one.error);
    // After an error there is no image to measure.
    if (*one.error) continue;
    // The image keeps 30 on either side of the turn plus a quarter circle of the radius that is
    // left. For 6 that is 60 + 4π/2, about 66.3; past the centre no arc remains.
    const double inner = std::max(10 - one.distance, 0.);
    EXPECT_NEAR(Measures::Length(transfer->GetResult()), 60 + inner * QORPI / 2, 0.5);  // a corner may be cut
    const std::unique_ptr<QORTopOpInError> warning(transfer->GetWarning());
    EXPECT_STREQ(warning ? warning->GetKey() : "", one.warning);
  }
}

TEST(UnfoldedAero, CompensatesTheFlatSide) {
  // The flat pattern is sheared along the bend line by sin(30°) of the distance: back before the way up, forth after
  // the way down.
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORRawColldouble angles, places;
  angles.Append(QORPI / 6);
  sheet.transfer->SetCompensation(1, angles, places);
  // sin(30°) is 0.5, so a point 10 from the line moves 5 along it and 50 becomes 55. A point on
  // the line stays where it is, which is why the wire below becomes hypot(5, 10) long.
  ExpectAt(sheet.Carry(QORMathPoint(50, 10, 0)), {55, 0, 10});
  QORBody* const image = sheet.Carry(Shapes::Polyline(&sheet.factory, {{50, 0, 0}, {50, 10, 0}}));
  EXPECT_NEAR(Measures::Length(image), std::hypot(5, 10), 1e-4);
  QORBody* carried = nullptr;
  sheet.transfer->GetRelimitedWire(carried);
  // The wire given back on the flat side is the sheared one, about 11.18 long, not the one of
  // length 10 that was put in.
  EXPECT_NEAR(Measures::Length(carried), std::hypot(5, 10), 1e-4);
  sheet.transfer->SetBodyToTransform(QORCreateVertex(&sheet.factory, {}, QORMathPoint(50, 500, 0)));
  // Counted after the input vertex is made, so the comparison shows that the failed run leaves no
  // bodies of its own in the factory.
  const int before = CountBodies(sheet.factory);
  EXPECT_EQ(ErrorOf(*sheet.transfer), "TopOpInUnFoldedAero_ERR_6910");  // beside the sheet
  EXPECT_EQ(CountBodies(sheet.factory), before);
  sheet.Make(true);
  // Make has built a new operator, which knows nothing of the compensation set before.
  sheet.transfer->SetCompensation(1, angles, places);
  // Unfolding gives (55, 10) first, and the shear afterwards moves it back by 5.
  ExpectAt(sheet.Carry(QORMathPoint(55, 0, 10)), {50, 10, 0});
  sheet.transfer->SetWhichSens(3);  // it is not known which side is flat
  EXPECT_EQ(ErrorOf(*sheet.transfer), "TopOpInUnFoldedAero_ERR_6900");
}

TEST(UnfoldedAero, ManyPointsAndWiresComeBackFromACurvedFlange) {
  // The sheet is bent along an arc of radius 200; the flange has two faces.
  OneRun run;
  constexpr double Angle = 0.5, Radius = 200;
  QORBody* const flat = Shapes::TurnedSheet(&run.factory, {{Radius, 0, 0}, {Radius + 60, 0, 0}}, {0, 0, 1}, Angle);
  QORBody* const flange =
      Shapes::TurnedSheet(&run.factory, {{Radius, 0, 0}, {Radius + 3, 0, 4}, {Radius + 3, 0, 70}}, {0, 0, 1}, Angle);
  // The middle of the arc of radius 200, which both shells have as a border; it picks the bend
  // line on either of them.
  const QORMathPoint middle(Radius * std::cos(Angle / 2), Radius * std::sin(Angle / 2), 0);
  QORBody *const line = Shapes::WireOf(flat, {middle}), *const foldedLine = Shapes::WireOf(flange, {middle});
  std::unique_ptr<QORTopUnFoldedAeroOperator> ways[2];
  for (int back = 0; back < 2; back++) {
    // The two directions have an operator each, and both are used again for more than a thousand
    // runs.
    ways[back].reset(QORCreateTopUnFoldedAeroOperator(&run.factory, {}));
    ways[back]->SetSurfSupports(back ? flange : flat, back ? flat : flange);
    ways[back]->SetRefCurves(back ? foldedLine : line, back ? line : foldedLine);
  }
  const auto there = [&](QORBody* iBody, int iBack) {
    ways[iBack]->SetBodyToTransform(iBody);
    ways[iBack]->Run();
    return ways[iBack]->GetResult();
  };
  const auto at = [](double iOut, double iAngle) {
    return QORMathPoint((Radius + iOut) * std::cos(iAngle), (Radius + iOut) * std::sin(iAngle), 0);
  };
  // 30 out: 5 up the cone, 25 up the cylinder.
  QORBody* const corner = there(QORCreateVertex(&run.factory, {}, at(30, 0.2)), 0);
  // The slope from (200, 0) to (203, 4) is 5 long. The other 25 go straight up from height 4,
  // which gives radius 203 and height 29.
  ExpectAt(Measures::Middle(corner), {203 * std::cos(0.2), 203 * std::sin(0.2), 29});
  double worst = 0;
  for (int i = 0; i < 1000; i++) {
    // The distances run from 0.05 to 50 and so cover both faces of the flange. As 7 and 1000 have
    // no common factor, i * 7 % 1000 takes each value from 0 to 999 once, which scatters the
    // angles between 0.01 and 0.49, inside the sheet's 0.5.
    const QORMathPoint point = at(0.05 * (i + 1), 0.01 + 0.48 * (i * 7 % 1000) / 1000);
    QORBody* const back = there(there(QORCreateVertex(&run.factory, {}, point), 0), 1);
    worst = std::max(worst, Measures::Middle(back).DistanceTo(point));
  }
  EXPECT_LT(worst, 1e-3);
  worst = 0;
  for (int i = 0; i < 100; i++) {
    // One end moves outwards from 1 to 50.5 while the other moves inwards from 50 to 5.45, so the
    // wires slope both ways and their ends stay within the 60 of the flat sheet.
    const QORMathPoint from = at(1 + 0.5 * i, 0.05), to = at(50 - 0.45 * i, 0.4);
    QORBody* const wire = Shapes::Polyline(&run.factory, {from, to});
    QORBody* const back = there(there(wire, 0), 1);
    EXPECT_NEAR(Measures::Length(back), from.DistanceTo(to), 1e-3);
    for (const double share : {0., 0.1, 0.5, 0.77, 1.})
      worst = std::max(worst, Measures::Distance(back, from + (to - from) * share));
  }
  EXPECT_LT(worst, 1e-3);
}

// A wire 4 above the sheet, taken from as far as 5: in a model of twice the size it lies 8 above it.
TEST(UnfoldedAero, RecordHoldsAllThatWasSet) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORBody* const spine = Shapes::Polyline(&sheet.factory, {{0, 30, 0}, {100, 30, 0}});
  QORBody* const foldedSpine = Shapes::Polyline(&sheet.factory, {{0, 0, 30}, {100, 0, 30}});
  sheet.transfer->SetDistanceToProject(5);
  sheet.transfer->SetShellTarget(sheet.folded);
  sheet.transfer->SetBodyToTransform(Shapes::Polyline(&sheet.factory, {{10, 10, 4}, {90, 40, 4}}));
  // The projection distance has to grow with the model: 8 above the sheet is out of reach of 5 but
  // within 10.
  EXPECT_TRUE(ReplaysAlike(*sheet.transfer, 2));
  sheet.transfer->SetSpnCurves(spine, foldedSpine);
  sheet.transfer->SetInitPoints(QORCreateVertex(&sheet.factory, {}, QORMathPoint(10, 10, 4)), nullptr);
  EXPECT_TRUE(ReplaysAlike(*sheet.transfer, 2));

  // Edge by edge, 25 would go to 10.
  QORBody* const uneven = Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {20, 0, 0}, {100, 0, 0}});
  const std::unique_ptr<QORUnFoldedAeroReportLaw> law(QORCreateUnFoldedAeroGlobalReportLaw(
      &sheet.factory, nullptr, Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {50, 0, 0}, {100, 0, 0}}), uneven));
  sheet.Make(false);
  sheet.transfer->SetRefCurves(Shapes::Polyline(&sheet.factory, {{0, 0, 0}, {50, 0, 0}, {100, 0, 0}}), uneven);
  // The operator is handed a bare pointer; the test keeps the law until the end of its scope,
  // after the run and the replay.
  sheet.transfer->SetReportLaw(law.get());
  ExpectAt(sheet.Carry(QORMathPoint(25, 20, 0)), {25, 0, 20});
  EXPECT_TRUE(ReplaysAlike(*sheet.transfer, 2));
}

TEST(UnfoldedAero, TellsThatItTakesOneWireAtATime) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORBody* const both = sheet.factory.CreateBody();
  for (const double y : {10, 20})
    both->AddDomain(Shapes::Polyline(&sheet.factory, {{10, y, 0}, {90, y, 0}})->GetDomain(1));
  both->Complete();
  // Two wires in one body and a face are both refused, with the same reason.
  for (QORBody* body : {both, Shapes::Rectangle(&sheet.factory, 20, 20)}) {
    sheet.transfer->SetBodyToTransform(body);
    const std::unique_ptr<QORError> error = QORTry([&] { sheet.transfer->Run(); });
    ASSERT_TRUE(error);
    // The error itself says just that there is no result. The cause is in its one diagnosis, which
    // the test must release.
    EXPECT_TRUE(QORUnfoldedNoResult == error->GetKey());
    QORListPtrQORVUXDiagnosis reasons;
    dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(reasons);
    ASSERT_EQ(reasons.Size(), 1);
    EXPECT_TRUE(QORUnfoldedOneAtATime == reasons[1]->GetKey());
    reasons[1]->Release();
  }
}

TEST(UnfoldedAero, ChangesOfItsDataCount) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  ExpectAt(sheet.Carry(QORMathPoint(30, 20, 0)), {30, 0, 20});
  QORPGMUnFoldedAeroDataTransfo* data;
  sheet.transfer->GetDataTransfo(data);
  EXPECT_TRUE(data->GetMAPVectorStable());
  // Turns the flange downwards through the operator's data, without its setters. The next run has
  // to notice this and not reuse what it worked out for the first.
  data->SetSur_FP(Shapes::Sheet(&sheet.factory, {0, 0, 0}, {100, 0, 0}, {0, 0, -80}));
  // Not in the plane y = 0, but far more down than sideways, so it still tells which way the
  // flange goes.
  data->SetMAPVector_FP(QORMathDirection(0, 1, -9));
  ExpectAt(sheet.Carry(QORMathPoint(30, 20, 0)), {30, 0, -20});
  EXPECT_FALSE(data->GetMAPVectorStable());  // it leans out of the flange
}

// The first records know no spines and no places; the shells stood beside them whenever there were any.
TEST(UnfoldedAero, FirstRecordsAreRead) {
  for (const short version : {1, 2, 3}) {
    SCOPED_TRACE(version);
    Sheet sheet(Flange, 0, {0, 0, 1});
    sheet.transfer->SetBodyToTransform(Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 40, 0}}));
    sheet.transfer->SetShellStart(sheet.flat), sheet.transfer->SetShellTarget(sheet.folded);
    // The callback writes the operator's own part of the record in the layout of the given
    // version. Number, order and type of the fields are the format: one too many or too few would
    // shift whatever is read after it.
    const OlderRecord again(*sheet.transfer, "Own", 2, [&](QORVUXStream& ioStream) {
      ioStream.WriteShort(version, "iVersion"), ioStream.WriteBoolean(1, "IsMAPVector");
      ioStream.WriteVector(QORMathK, "iFoldToUnfoldVct"), ioStream.WriteVector(QORMathJ, "iUnFoldToFoldVct");
      for (int i = 0; i < 3; i++) ioStream.WriteLong(0);  // no compensation
      ioStream.WriteBoolean(0);
      // Version 2 adds one flag and version 3 three more, in the middle of the record, before the
      // closing fields that the three versions share.
      if (version >= 2) ioStream.WriteBoolean(1);
      if (version >= 3)
        for (const bool isThere : {false, true, true}) ioStream.WriteBoolean(isThere);
      ioStream.WriteShort(2), ioStream.WriteBoolean(0), ioStream.WriteDouble(-1);
    });
    QORBody* const image = again.Run();
    EXPECT_LT(Measures::Distance(image, {10, 0, 10}), 1e-5);
    EXPECT_LT(Measures::Distance(image, {90, 0, 40}), 1e-5);
  }
}

// The flat face ends 40 beside the bend line, and the flange is 80 high.
TEST(UnfoldedAero, MappingGoesOnBeyondTheBorder) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  sheet.flat = Shapes::Sheet(&sheet.factory, {0, 0, 0}, {100, 0, 0}, {0, 40, 0});
  sheet.Make(false);
  sheet.transfer->SetBodyToTransform(QORCreateVertex(&sheet.factory, {}, {30, 60, 0}));
  // 60 is 20 past the border of the flat face, so without the mapping it has no place on the
  // starting shell, though the flange is high enough for its image.
  EXPECT_EQ(ErrorOf(*sheet.transfer), std::string(QORUnfoldedBesideSupport));
  sheet.transfer->SetActivateMapping(1);
  ExpectAt(sheet.Carry(QORMathPoint(30, 60, 0)), {30, 0, 60});
  // Points inside the border go where they went without the mapping.
  ExpectAt(sheet.Carry(QORMathPoint(30, 20, 0)), {30, 0, 20});
  QORBody* const image = sheet.Carry(Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 70, 0}}));
  EXPECT_EQ(CountEdges(image), 1);
  // The wire passes the border at y = 40 and comes over whole, hypot(80, 60) = 100, in one edge.
  EXPECT_NEAR(Measures::Length(image), 100, 1e-4);
  EXPECT_LT(Measures::Distance(image, {90, 0, 70}), 1e-4);
}

TEST(UnfoldedAero, UnusedAreasMarkTheSpine) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORListPtrQORIVUXObject areas, marked;
  areas.Append(Shapes::Rectangle(&sheet.factory, 5, 5));
  sheet.transfer->SetUnusedAeras(areas);
  sheet.Carry(QORMathPoint(30, 20, 0));
  // The run puts the areas on the reference line's wire, where this call finds them and returns 0.
  EXPECT_EQ(QORUnFoldedAeroTwistedZoneAttrUtilities::GetTwistedZoneAttribute(sheet.line->GetDomain(1), marked), 0);
  EXPECT_EQ(marked, areas);

  // They go along where the spine is saved.
  QORVUXStream out(1);
  out.WriteObject(sheet.line);
  const QORMathStreamBuffer buffer = out.GetBuffer();
  // A second factory, so the areas found after reading must come out of the stream.
  QORGeoFactory other;
  QORVUXStream in(66, &buffer);
  in.SetFactory(&other);
  QORIVUXObject* spine = nullptr;
  ASSERT_TRUE(in.ReadObject(spine));
  // Emptied first, or the entries found earlier could satisfy the checks that follow.
  marked.RemoveAll();
  EXPECT_EQ(QORUnFoldedAeroTwistedZoneAttrUtilities::GetTwistedZoneAttribute(
                dynamic_cast<QORBody*>(spine)->GetDomain(1), marked),
            0);
  ASSERT_EQ(marked.Size(), 1);
  EXPECT_NEAR(Measures::Area(dynamic_cast<QORBody*>(marked[1])), 25, 1e-9);
}

// Before wires were cut where they leave the sheet, both carried places that answer to each other.
TEST(UnfoldedAero, OlderMappingsMarkBothWires) {
  Sheet sheet(Flange, 0, {0, 0, 1});
  QORSoftwareConfiguration older(6000);
  sheet.data = QORTopData(&older, nullptr);
  sheet.Make(false);
  sheet.transfer->SetActivateMapping(1);
  // Lies wholly on the sheet, so nothing is cut at this level, where a cut wire ends in an error.
  QORBody* const wire = Shapes::Polyline(&sheet.factory, {{10, 10, 0}, {90, 10, 0}});
  QORBody* const image = sheet.Carry(wire);
  QORMathSetOfPointsND here(3), there(3);
  QORUnFoldedAeroArrayUtilities::GetArrayAttribute(Shapes::EdgeAt(wire, {50, 10, 0}), here);
  QORUnFoldedAeroArrayUtilities::GetArrayAttribute(Shapes::EdgeAt(image, {50, 0, 10}), there);
  ASSERT_GT(here.GetNumberOfPoints(), 1);
  ASSERT_EQ(there.GetNumberOfPoints(), here.GetNumberOfPoints());
  for (int i = 0; i < here.GetNumberOfPoints(); i++) {
    QORMathPoint from, to;
    here.GetPoint(i, from), there.GetPoint(i, to);
    // Points with the same index belong together: each is checked against the x of the other.
    // Unlike the lists, these sets count from 0.
    ExpectAt(from, {to[0], 10, 0});
    ExpectAt(to, {from[0], 0, 10});
  }
  // older is declared after sheet and so is destroyed before it. The operator built with it has to
  // go first.
  sheet.transfer.reset();
}
