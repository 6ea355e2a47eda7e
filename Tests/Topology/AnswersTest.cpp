// What small tools tell of bodies, journals and operators, as numbers known by hand.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <functional>
#include <thread>

#include "Base/Diagnosis.h"
#include "Base/System.h"
#include "Base/Text.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Points.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Maths/PointSets.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Support/Topology/Runs.h"
#include "Topology/BodyBuilding.h"
#include "Topology/CellTables.h"
#include "Topology/Debug.h"
#include "Topology/FilletRecognition.h"
#include "Topology/JournalTools.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

namespace {

// One line of a table of checks: ask runs only when ExpectAll comes to it, its answer is compared
// with told, and what names the line in a failure.
struct Answer {
  const char* what;
  double told;
  std::function<double()> ask;
};

// EXPECT rather than ASSERT, so a wrong answer does not keep the later ones from being asked.
// Truth values become 1 or 0 and pass through the same comparison.
void ExpectAll(const std::vector<Answer>& iAnswers) {
  for (const auto& [what, told, ask] : iAnswers) EXPECT_NEAR(ask(), told, 1e-9) << what;
}

}  // namespace

TEST(Answers, OfCornersAndWires) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 20, 30);
  QORBody* const chain = Shapes::Polyline(&factory, {{0, 0, 0}, {3, 0, 0}, {3, 4, 0}});
  QORListPtrQORCell edges;
  chain->GetCells(1, edges);
  QORVertexHashTable vertices(9);
  for (double x : {0., 10.})
    for (double y : {0., 20.})
      for (double z : {0., 30.}) vertices.Insert(Shapes::VertexAt(box, {x, y, z}));
  // Lies 0.5 above the corner (10, 20, 30) of the box, so a search within 0.6 must find that
  // corner and one within 0.4 must find none.
  QORVertex* const near = Shapes::VertexAt(Shapes::Box(&factory, 1, 1, 1, {10, 20, 30.5}), {10, 20, 30.5});
  ExpectAll({
      {"a corner alone", 1 + 10 * 1,
       [&] {
         // Cells count as ones and domains as tens, so a lone vertex in one domain gives 11.
         QORListPtrQORCell cells;
         QORBody* const point = CreateBodyMonoVertex(Shapes::VertexAt(box, {10, 0, 0}));
         point->GetCells(-1, cells);
         return cells.Size() + 10. * point->GetNbDomains();
       }},
      {"the corner within 0.6", 30,
       [&] {
         QORMathPoint place;
         QORkyvVertexUtil::FindConfusedVertexInHT(near, vertices, 0.6)->GetMathPoint(place);
         return place[2];
       }},
      {"none within 0.4", 0, [&] { return QORkyvVertexUtil::FindConfusedVertexInHT(near, vertices, 0.4) ? 1. : 0.; }},
      {"ends of a chain, in tables", 2 + 10 * 2,
       [&] {
         // The two edges share the corner (3, 0, 0), which is no end. The ends (0, 0, 0) and (3,
         // 4, 0), with one edge each, make 2 + 10 * 2 = 22.
         QORVertexHashTable ends(3);
         QOREdgeHashTable endEdges(3);
         QORGMTopoUtilities::GetExtremities(edges, ends, nullptr, &endEdges);
         return ends.Size() + 10. * endEdges.Size();
       }},
      {"edges that end in a corner of a box do so in one point", 0,
       [&] {
         return ComputeGapOnVertex(Shapes::VertexAt(box, {10, 20, 30}), nullptr);
       }},
      {"length of a domain's wire", 7,
       [&] {
         // The caller owns the wire utilities, which go with the pointer. The domain runs 3 along
         // x and 4 along y, hence 7.
         const std::unique_ptr<WireUtilities> wire(
             WireUtilities::CreateWireUtilities(chain->GetDomain(1), nullptr, &factory, nullptr));
         return wire->GetLength();
       }},
  });
}

TEST(Answers, OfBodiesThatCameFromOthers) {
  QORGeoFactory factory;
  QORBody* const box = Shapes::Box(&factory, 10, 10, 10);
  QORListPtrQOREdge upright;
  upright.Append(Shapes::EdgeAt(box, {0, 0, 5}));
  QORVUXJournalList journal;
  const std::unique_ptr<QORTopOperator> fillet(Runs::Fillet(&factory, QORTopData(nullptr, &journal), box, upright, 2));
  fillet->Run();
  QORBody* const rounded = fillet->GetResult();
  // The middle of the round, halfway up: the fillet's axis stands at (2, 2), and a step of 2 from
  // there towards the corner takes 2 / sqrt(2) = sqrt(2) off x and y, which leaves about 0.586
  // each.
  const QORMathPoint onStrip(2 - std::sqrt(2), 2 - std::sqrt(2), 5);
  ExpectAll({
      {"gaps and angles", 1,
       [&] {
         // The text is compared whole, so its wording and line end are fixed here too. Faces of a
         // box meet without a gap at 90 degrees.
         QORVUXOutput told("", 3);
         QORkyvUtilDebugCheck::DetectMaxGapG0G1WithTrace(box, nullptr, QORUnicodeString("Box"), told, 1, 100);
         return std::string(told.Get()) == "Box input : gap 0, angle 90\n";
       }},
      {"a round where matter was taken away is convex", 1,
       [&] {
         QORListPtrQORFace strip;
         strip.Append(Shapes::FaceAt(rounded, onStrip));
         return QORGMLumoFilletUtilities::GetFilletBoneConvexity(nullptr, strip, {}, {}, 2, rounded);
       }},
      {"cells that a new body shares with older ones: a face, its edges and corners", 1 + 4 + 4,
       [&] {
         QORListPtrQORFace top;
         top.Append(Shapes::FaceAt(box, {5, 5, 10}));
         QORListPtrQORCell older;
         QORCXTools::GetExpectedCellsForReporting(CreateBodyMonoShellMultiFace(top, {}, &factory), older);
         return older.Size();
       }},
      {"what a fillet is given: the solid", 1,
       [&] {
         unsigned char isComplete = 0;
         QORListPtrQORIVUXObject objects;
         fillet->GetInputObjectsForJournal(isComplete, objects, QORTopMainInput);
         return isComplete && objects.Size() == 1 && objects[1] == box;
       }},
  });
}

TEST(Answers, OfCopiedPlacesAndSurfaces) {
  QORGeoFactory factory, other;
  QORBody* const post = Shapes::Cylinder(&factory, 5, 10);
  QOREdge* const rim = Shapes::EdgeAt(post, {0, 5, 10});
  QORCurve* const circle = rim->GetCurve();
  // Each point is given by a parameter on its carrier and not by coordinates; the copy is judged
  // by where it lies.
  QORPoint* const onRim = factory.CreatePointOnCurve(circle, circle->CreateParam(0));
  QORSurface* const side = Shapes::FaceAt(post, {0, 5, 5})->GetSurface();
  QORPoint* const onSide = factory.CreatePointOnSurface(side, side->CreateParam(0, 3));
  QORCloneManager clones(&other);
  clones.Add(onRim);
  clones.Add(onSide);
  EXPECT_EQ(clones.Run(), 0);
  for (QORPoint* place : {onRim, onSide}) {
    auto* const copy = dynamic_cast<QORPoint*>(clones.GetClone(place));
    ASSERT_TRUE(copy);
    QORMathPoint here, there;
    place->GetCoord(here), copy->GetCoord(there);
    EXPECT_NEAR(here.DistanceTo(there), 0, 1e-9);
    EXPECT_EQ(copy->GetFactory(), &other);
  }
}

TEST(Answers, OfWhatIsShownAndMeasured) {
  QORGeoFactory factory;
  QORBody *const box = Shapes::Box(&factory, 1, 2, 3), *const beside = Shapes::Box(&factory, 1, 1, 1, {5, 0, 0});
  // Bright yellow: green 2 and red 4, with 8.
  int red = 0, green = 0, blue = 0;
  QORVUXDebug::PutColor(box, 2 + 4 + 8);
  QORVUXDebug::GetColor(box, red, green, blue);
  EXPECT_EQ(std::vector({red, green, blue}), std::vector({15, 15, 5}));

  auto* const told = new QORVUXDiagnosis("Key", "Catalogue");
  // The first argument must come back as the main body, the second as the context.
  told->SetLocation(box, beside);
  QORListPtrQORBody main, context;
  told->GetLocation(main, context);
  ASSERT_TRUE(main.Size() == 1 && context.Size() == 1);
  EXPECT_TRUE(main[1] == box && context[1] == beside);
  told->Release();

  QORMathSetOfPointsND corners(3, 2);
  // Neither point is itself the low or high corner: low (0, -1, 2) takes x from the second and y
  // and z from the first, high (4, 5, 3) the other way round.
  corners.AddPoint(QORMathPoint(4, -1, 2)), corners.AddPoint(QORMathPoint(0, 5, 3));
  QORMathBox around;
  corners.BoundingBox(around);
  double low[3], high[3];
  around.GetExtremities(low[0], high[0], low[1], high[1], low[2], high[2]);
  EXPECT_EQ(std::vector<double>(low, low + 3), std::vector<double>({0, -1, 2}));
  EXPECT_EQ(std::vector<double>(high, high + 3), std::vector<double>({4, 5, 3}));

  unsigned cpu = 1, elapsed = 0;
  const int clock = QORResetTimes();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  QORGetTimes(clock, cpu, elapsed);
  // The time is in milliseconds. One less than the sleep of 20 is accepted, in case the clock
  // rounds down; there is no upper bound, as a sleep may last longer.
  EXPECT_GE(elapsed, 19u);
  QORReleaseTimes(clock);
  // elapsed still holds the first reading, at least 19, so the 0 expected next must have been
  // written by this call.
  QORGetTimes(clock, cpu, elapsed);
  EXPECT_EQ(elapsed, 0u) << "nobody measures any more";
}
