// What a test harness asks of an unfold.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "QORTopFrFShellUnfold.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

using Row = std::vector<std::string>;

// Holds a quarter cylinder, an unfold of it that has not run yet, and a text that catches what is
// printed. The order of the members matters: the unfold is made from the factory and the shell, so
// it must come after them and is destroyed before them. Tests that need other input or other
// settings replace `unfold` by a new one.
class UnfoldCheckTest : public testing::Test {
 protected:
  // Of this test alone: others run beside it.
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / testing::UnitTest::GetInstance()->current_test_info()->name();
  QORGeoFactory factory;
  /// Radius 100 about the y axis from x to z, 200 long.
  QORBody* const shell = Shapes::TurnedSheet(&factory, {{100, 0, 0}, {100, 200, 0}}, {0, -1, 0}, QORPI / 2);
  std::unique_ptr<QORTopShellUnfold> unfold{QORCreateTopFrFShellUnfold(&factory, {}, shell)};
  QORVUXOutput text{"", 3};
  // From here on printed text goes to `text`. The destructor puts the former output back, since
  // `text` dies with the fixture.
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&text);

  UnfoldCheckTest() {
    QORVUXActivateDebug("test");
    // A run that was broken off may have left files here, and some tests count lines or expect an
    // empty folder.
    std::filesystem::remove_all(folder);
    std::filesystem::create_directories(folder);
    setenv("VRK_QWT_TMP", folder.c_str(), 1);
  }
  // Environment variables outlive the fixture, so those named here are cleared even when an
  // assertion ends a test early. A test that sets others has to clear them itself.
  ~UnfoldCheckTest() override {
    QORVUXOutput::SetCurrent(former);
    std::filesystem::remove_all(folder);
    for (const char* name : {"VRK_QWT_TMP", "_GenerateGlobalDistortionReport", "_GenerateDetailedDistortionReport",
                             "QORTopFrFShellUnfold_Distortion_Check"})
      unsetenv(name);
  }
  // Splits each line at its commas. A file that cannot be opened gives no rows, and an empty line
  // gives a row without cells.
  static std::vector<Row> Read(const std::filesystem::path& iFile) {
    std::vector<Row> rows;
    std::ifstream file(iFile);
    for (std::string line; std::getline(file, line);) {
      Row& row = rows.emplace_back();
      std::istringstream values(line);
      // Leading blanks are dropped, so " 12.5" becomes "12.5". For a value of blanks alone the
      // search gives npos, which the minimum brings down to the size; substr would throw
      // otherwise.
      for (std::string value; std::getline(values, value, ',');)
        row.push_back(value.substr(std::min(value.find_first_not_of(' '), value.size())));
    }
    return rows;
  }
  int Check() { return unfold->CheckOutput(text); }
  // Searches everything printed since the fixture was made, so a message of an earlier run or
  // check counts too.
  bool Told(const char* iText) const { return std::string(text.Get()).find(iText) != std::string::npos; }
};

TEST_F(UnfoldCheckTest, FlatBodyMustLieWhereItWasPut) {
  QORVertex* const corner = Shapes::VertexAt(shell, {100, 0, 0});
  // The face is found by the middle of its quarter turn: 100 cos 45° = 70.7 in x and in z.
  unfold->SetInitialLocation(corner, Shapes::EdgeAt(shell, {100, 100, 0}), Shapes::FaceAt(shell, {70.7, 100, 70.7}));
  unfold->Run();
  EXPECT_EQ(Check(), 0);
  EXPECT_TRUE(Told("CheckTransfo : OK")) << text.Get();
  // It does not lie there.
  const QORMathPlane elsewhere({0, 0, 500}, QORMathI, QORMathJ);
  // No second run follows, so the flat body stays where it was while the check now compares it
  // with this plane.
  unfold->SetTargetLocation(&elsewhere);
  EXPECT_EQ(Check(), 2);
  EXPECT_TRUE(Told("CheckTransfo : KO")) << text.Get();
}

TEST_F(UnfoldCheckTest, StrainedEdgeKeepsItsDirection) {
  // Edges of a pillow leave their corners in other directions than the first triangles do.
  QORBody* const pillow = Shapes::SplineFace(&factory);
  QORListPtrQORCell edges, faces;
  pillow->GetCells(1, edges), pillow->GetCells(2, faces);
  // Each edge in turn is the one that sets the direction. The unfold is built anew each time, with
  // a journal of its own.
  for (QORCell* edge : edges) {
    QORVUXJournalList journal;
    unfold.reset(QORCreateTopFrFShellUnfold(&factory, {nullptr, &journal}, pillow));
    unfold->SetInitialLocation(edge->CastToEdge()->GetStartVertex(), edge->CastToEdge(), faces[1]->CastToFace());
    unfold->Run();
    EXPECT_TRUE(JournalIsComplete({pillow}, unfold->GetResult(), &journal));
    QORListPtrQORCell image;
    unfold->GetCellImage(edge, image);
    QORMathVector folded, flat;
    edge->CastToEdge()->EvalTangentAtVertex(edge->CastToEdge()->GetStartVertex(), folded);
    image[1]->CastToEdge()->EvalTangentAtVertex(image[1]->CastToEdge()->GetStartVertex(), flat);
    // The cross product vanishes for parallel tangents, opposite ones included. For tangents of
    // length 1 it is the sine of the angle between them, so 2e-4 allows about 0.01 degrees.
    EXPECT_LT((folded ^ flat).Norm(), 2e-4);
    EXPECT_EQ(Check(), 0);
  }
}

TEST_F(UnfoldCheckTest, FlatBodyOnItsPlaneIsGood) {
  const QORMathPlane plane({10, 20, 30}, QORMathJ, QORMathK);
  unfold->SetInitialLocation(Shapes::VertexAt(shell, {100, 0, 0}), Shapes::EdgeAt(shell, {100, 100, 0}),
                             Shapes::FaceAt(shell, {70.7, 100, 70.7}));
  // Set before the run, unlike in FlatBodyMustLieWhereItWasPut, so the body is laid on this plane
  // and the check agrees.
  unfold->SetTargetLocation(&plane);
  unfold->Run();
  EXPECT_EQ(Check(), 0);
  EXPECT_TRUE(Told("CheckTransfo : OK")) << text.Get();
}

TEST_F(UnfoldCheckTest, DistortionIsReportedToAHarness) {
  setenv("_GenerateGlobalDistortionReport", "1", 1);
  // The variable alone is not enough: as long as no scenario exists, the run must leave the folder
  // empty.
  unfold->Run();
  EXPECT_TRUE(std::filesystem::is_empty(folder));  // there is none

  const QORVUXScenario scenario("Quarter", folder.c_str());
  // Two runs, without and with the detailed tables. Each adds one line to the global report, which
  // makes three with the empty first one.
  for (const char* tables : {"0", "1"}) {
    setenv("_GenerateDetailedDistortionReport", tables, 1);
    unfold.reset(QORCreateTopFrFShellUnfold(&factory, {}, shell));
    unfold->Run();
  }
  // The quarter turn is 100 x pi / 2 = 157.08 long, so the area is 157.08 x 200 = 31416 and the
  // border 2 x 157.08 + 2 x 200 = 714.16.
  const double area = 50 * QORPI * 200, border = 100 * QORPI + 400;
  const std::vector<Row> lines = Read(folder / "DistortionReport.csv");
  ASSERT_EQ(lines.size(), 3u);  // the first one is empty
  for (const Row& line : {lines[1], lines[2]}) {
    ASSERT_EQ(line.size(), 2u + 5 + 5 + 4 + 5);
    EXPECT_EQ(line[0], "Quarter");
    // Columns 2 and 12 must both hold the area, the first within a thousandth of it (31.4), the
    // second within 0.001. Columns 7 and 16 hold the border in the same way.
    const struct {
      size_t at;
      double value, tolerance;
    } expected[] = {{2, area, 1e-3 * area}, {7, border, 1e-3 * border}, {12, area, 1e-3}, {13, 0, 1e-4 * area},
                    {16, border, 1e-3},     {17, 0, 1e-4 * border},     {20, 0, 0.01}};
    for (const auto& [at, value, tolerance] : expected) EXPECT_NEAR(std::stod(line[at]), value, tolerance) << at;
  }

  const std::vector<Row> rows = Read(QORVUXIsUnderQWT::GetFileComputed("csv").CastToCharPtr());
  // Gives the row that begins with the title, or rows.size() if there is none. Rows without cells
  // are passed over, as they have no first cell to compare.
  auto at = [&](const char* iTitle) {
    for (size_t i = 0; i < rows.size(); i++)
      if (rows[i].size() && rows[i][0] == iTitle) return i;
    return rows.size();
  };
  // The two tables keep the length in different columns, so the column goes along with the title.
  for (const auto& [title, column] : {std::pair("G1EdgeSet", 1), std::pair("ConnectedBoundaryEdge", 2)}) {
    SCOPED_TRACE(title);
    ASSERT_LE(at(title) + 4, rows.size() - 1);
    double sum = 0;
    for (size_t i = 1; i <= 4; i++) {  // four corners
      const Row& row = rows[at(title) + i];
      EXPECT_EQ(row[0], std::to_string(i - 1));
      const double length = std::stod(row[size_t(column)]);
      // A side is either 200 long or a quarter turn of 157.08; the sum below makes sure that both
      // kinds occur in the right number.
      EXPECT_LT(std::min(std::abs(length - 200), std::abs(length - 50 * QORPI)), 0.01);
      sum += length;
    }
    EXPECT_NEAR(sum, border, 0.02);
  }
}

TEST_F(UnfoldCheckTest, GapsToGivenImagesAreTold) {
  setenv("ComputeGaps", "1", 1);
  const QORVUXScenario scenario("Quarter", folder.c_str());
  QORListPtrQORBody wires, images;
  QORRawColldouble angles;
  // The straight border of the shell is 200 long, as is its image, so next to no gap is expected.
  // The empty braces are the origin.
  wires.Append(Shapes::WireOf(shell, {{100, 100, 0}})), images.Append(Shapes::Polyline(&factory, {{}, {0, 0, 200}}));
  for (int i = 0; i < 2; i++) angles.Append(QORPI / 2);
  unfold->SetWireImages(wires, images, angles, nullptr);
  unfold->Run();
  // The destructor does not clear this one, so it goes before the first assertion that could leave
  // the test.
  unsetenv("ComputeGaps");
  for (const std::string title : {"Maximum Deviation Before P2S:  ", "Maximum Deviation After  P2S:  "}) {
    const std::string all = text.Get();
    ASSERT_TRUE(Told(title.c_str())) << all;
    // The number starts right behind the title; stod reads it and ignores the text that follows.
    EXPECT_LT(std::stod(all.substr(all.find(title) + title.size())), 1e-5);
  }
}

TEST_F(UnfoldCheckTest, StiffenedMeshesAreSaved) {
  // A quarter of a ball's zone between 0 and 45 degrees, its upper border held straight.
  const double h = 100 * std::sqrt(0.5);
  QORBody* const zone = Shapes::TurnedSheet(&factory, {{100, 0, 0}, {h, 0, h}}, {0, 0, 1}, QORPI / 2);
  // The upper border has the radius h = 70.71, so the middle of its quarter turn is at (50, 50,
  // 70.71).
  QOREdge* const upper = Shapes::EdgeAt(zone, {h * std::sqrt(0.5), h * std::sqrt(0.5), h});
  // The stream is a temporary that closes at the end of this statement, so the tag is in the file
  // before the run needs it.
  std::ofstream(folder / "edges") << upper->GetPersistentTag() << "\n";
  const QORVUXScenario scenario("Zone", folder.c_str());
  for (const char* name : {"QORTopFrFShellUnfold_SaveObj", "QORTopFrFShellUnfold_SaveTopoEdgesMap",
                           "QORTopFrFShellUnfold_RectitudeContraintsARAP", "_GenerateGlobalDistortionReport"})
    setenv(name, "1", 1);
  setenv("QORTopFrFShellUnfold_ConstraintEdgesFile", (folder / "edges").c_str(), 1);
  setenv("QORTemp", folder.c_str(), 1);
  unfold.reset(QORCreateTopFrFShellUnfold(&factory, {}, zone));
  unfold->SetARAPMode(2);
  unfold->Run();
  // The report variable is not in this list because the destructor clears it.
  for (const char* name : {"QORTopFrFShellUnfold_SaveObj", "QORTopFrFShellUnfold_SaveTopoEdgesMap", "QORTemp",
                           "QORTopFrFShellUnfold_RectitudeContraintsARAP", "QORTopFrFShellUnfold_ConstraintEdgesFile"})
    unsetenv(name);

  int triangles, vertices;
  unfold->GetMeshSize(triangles, vertices);
  // The files hold one line for each vertex and one for each triangle, and nothing else. Three of
  // them carry the name of the scenario in front.
  for (const char* mesh :
       {"Mesh_BeforeFlatten", "Mesh_AfterFlatten", "Zone_Mesh3D", "Zone_Mesh2D_BeforeARAP", "Zone_Mesh2D_AfterARAP"})
    EXPECT_EQ(Read(folder / (std::string(mesh) + ".OBJ")).size(), size_t(triangles + vertices)) << mesh;
  const std::vector<Row> edges = Read(folder / "TopoEdgesMap.txt");
  ASSERT_EQ(edges.size(), 1u);
  EXPECT_EQ(edges[0].size() % 2, 0u);
  EXPECT_EQ(Read(folder / "ARAPMeshStatus_Report.csv"), (std::vector<Row>{{"Zone", "Zone", "1"}}));
  // Without the wish the flat border would be an arc, as the zone is a cone's.
  QORListPtrQORCell image;
  unfold->GetCellImage(upper, image);
  QORMathPoint from, to, middle;
  image[1]->CastToEdge()->GetStartVertex()->GetMathPoint(from),
      image[1]->CastToEdge()->GetEndVertex()->GetMathPoint(to);
  QORTopTools::EvalMiddle(image[1]->CastToEdge(), middle);
  // Cross product over chord length is the distance of the middle from the chord. An unrolled cone
  // would have an arc here of radius 184.8 over 0.6 radians, whose middle lies about 8.3 off, far
  // beyond the 1 allowed.
  EXPECT_LT(((middle - from) ^ (to - from)).Norm() / from.DistanceTo(to), 1);
}

/// Four triangles from the middle of a plate to its sides.
void MeshPlate(QORGeoFactory*, const QORTopData&, QORBody* iBody, QORIPolyMesh*& oMesh, QORListPtrQORFace& ioFaces,
               QORListPtrQORCell& ioCells, QORRawColldouble& ioFirst, QORRawColldouble& ioSecond) {
  // The sizes are written out here, so the mesh fits only a plate of 100 x 60 at the origin.
  const QORMathPoint corners[] = {{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}}, middle(50, 30, 0);
  QORFace* const face = Shapes::FaceAt(iBody, middle);
  oMesh = QORPolyMeshImpl::New();
  int number;
  for (const QORMathPoint& corner : corners) {
    oMesh->AddVertex(corner, number);
    // The three lists run beside the vertices: the cell on which each one lies and its two
    // parameters there. Corners lie on vertices and get zeros; the middle lies on the face and
    // gets its place on the surface.
    ioCells.Append(Shapes::VertexAt(iBody, corner)), ioFirst.Append(0), ioSecond.Append(0);
  }
  oMesh->AddVertex(middle, number);
  QORSurParam place;
  face->GetSurface()->GetParamOf(middle, place);
  ioCells.Append(face), ioFirst.Append(place.GetU()), ioSecond.Append(place.GetV());
  // Vertices count from 1, with the middle as number 5. The remainder closes the ring: k = 0 gives
  // 1, 2, 5 and k = 3 gives 4, 1, 5. One face is added for each triangle.
  for (int k = 0; k < 4; k++) oMesh->AddTriangle(k + 1, (k + 1) % 4 + 1, 5, number), ioFaces.Append(face);
}

TEST_F(UnfoldCheckTest, MeshesOfOthersAreTaken) {
  setenv("GQM_Integration_X7Q", "1", 1);
  QORBody* const plate = Shapes::Plate(&factory, {}, {100, 0, 0}, {0, 60, 0});
  unfold.reset(QORCreateTopFrFShellUnfold(&factory, {}, plate));
  // The cast to void* takes the signature out of the compiler's sight, so the parameters of
  // MeshPlate must be kept in step with the operator by hand.
  unfold->SetGQMMeshingFunction(reinterpret_cast<void*>(&MeshPlate));
  unfold->Run();
  int triangles, vertices;
  unfold->GetMeshSize(triangles, vertices);
  EXPECT_EQ(triangles, 4);
  EXPECT_EQ(vertices, 5);
  EXPECT_NEAR(Measures::Area(unfold->GetResult()), 6000, 1e-3);
  // It does not fit any other shell.
  unfold.reset(QORCreateTopFrFShellUnfold(&factory, {}, Shapes::Plate(&factory, {}, {100, 0, 0}, {0, 70, 0})));
  // MeshPlate still puts two corners at y = 60, while this plate ends at 70, so the run has to
  // fail.
  unfold->SetGQMMeshingFunction(reinterpret_cast<void*>(&MeshPlate));
  EXPECT_TRUE(QORTry([&] { unfold->Run(); }));
  unsetenv("GQM_Integration_X7Q");
}

TEST_F(UnfoldCheckTest, ConstrainedUnfoldHasNoFigures) {
  setenv("_GenerateGlobalDistortionReport", "1", 1);
  const QORVUXScenario scenario("Quarter", folder.c_str());
  QORListPtrQORCell fixed;
  fixed.Append(Shapes::EdgeAt(shell, {100, 100, 0}));
  unfold->SetCellsToFix(fixed, nullptr);
  unfold->Run();
  const std::vector<Row> lines = Read(folder / "DistortionReport.csv");
  ASSERT_EQ(lines.size(), 2u);
  // The whole row is compared: with a fixed edge, one word takes the place of all the figures that
  // DistortionIsReportedToAHarness reads.
  EXPECT_EQ(lines[1], (Row{"Quarter", "Quarter", "FixationOrConstraining"}));
}

}  // namespace
