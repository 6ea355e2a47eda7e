// What operators answer after a run, through their interfaces. Answers of one type differ, so that none can take the
// place of another.
#include <set>

#include "Base/Configuration.h"
#include "Calls.h"
#include "Geometry/Surfaces.h"
#include "Maths/PointSets.h"
#include "Meshes/PolyMesh.h"
#include "Operators/Primitives.h"
#include "QORUnFoldedAeroAttributes.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "QORWallThicknessStatistics.h"

namespace {

// Runs geometry operators on small shapes and checks what they answer afterwards. Some answers are
// compared with values worked out by hand, given to ExpectAll as name, expected number and
// function. Where no such value is at hand, ExpectSame sets up an operator made directly and one
// made through an interface in the same way, and compares their answers. Many entries work on what
// an earlier entry ran or stored, so their order matters. Lists and results shared between entries
// are kept in the fixture or in locals captured by reference.
struct Answers : Adapters {
  // GoogleTest builds a new fixture for each test, so these start fresh there. Within one test
  // they keep what the last call left in them, which matters for lists that a call may append to.
  QORMathPoint place;
  QORMathVector way;
  QORListPtrQORFace faces, others, rest;

  QORBody* Point(double iX, double iY, double iZ) { return QORCreateVertex(f, d, {iX, iY, iZ}); }
};

/// Sets up and runs the operation both ways. Each question gives several numbers: they must be the same both times.
template <class Operator, class Interface, class SetUp, class... Questions>
void ExpectSame(const char* iName, Operator* iOperator, Interface* iInterface, SetUp iSetUp, Questions... iAsk) {
  // Both operators are taken over here: the direct one is deleted through unique_ptr, the other is
  // held by Kept. Callers pass freshly made operators and must not keep or free them.
  const std::unique_ptr<Operator> own(iOperator);
  const auto made = Kept(iInterface);
  int number = 0;
  // Asks the direct operator first and the interface second. The comparison is exact, with no
  // tolerance, so both must compute bit for bit the same. The set drops equal values, so a smaller
  // set means that two numbers of one answer coincide and a swap between them would go unnoticed.
  // That is why many questions add .1, .2 and so on to counts: 1 and 1 become 1.1 and 1.2.
  const auto expect = [&](const auto& iQuestion) {
    SCOPED_TRACE(iName + std::string(", question ") + std::to_string(++number));
    const std::vector<double> told = iQuestion(*own);
    EXPECT_EQ(iQuestion(*made), told);
    EXPECT_EQ(std::set<double>(told.begin(), told.end()).size(), told.size()) << "some are alike";
  };
  const auto error = QORTry([&] {
    // Both setups end before the first question. The fold over the comma then asks the questions
    // from left to right, so a question that changes the operator affects the later ones, equally
    // on both sides.
    iSetUp(*own), iSetUp(*made);
    (expect(iAsk), ...);
  });
  // GoogleTest evaluates the streamed text only when the check fails, that is when error is not
  // null, so GetKey is not called on a null pointer.
  EXPECT_EQ(error, nullptr) << iName << ": " << error->GetKey();
}

// The plain setup, for operators that got all they need when they were created. It is generic
// because the direct operator and the interface are different types.
constexpr auto kRun = [](auto& op) { op.Run(); };

// Covers the fillet operators: the edges they choose, the faces and wires a run leaves behind, and
// a run that is only a preview.
TEST_F(Answers, OfFillets) {
  // A step: seventeen convex edges and a concave one.
  QORBody* const step =
      Shapes::Bar(f, {{0, 0, 0}, {20, 0, 0}, {20, 0, 10}, {10, 0, 10}, {10, 0, 20}, {0, 0, 20}}, {0, 15, 0});
  const double radii[2] = {1, 2};
  QORListPtrQOREdge convex, concave;
  const auto plies = Kept(main->CreateTopAutoFilletOnPlies(f, d, step, radii, radii, {}));
  // Two counts travel in one number: 100 * 17 convex + 1 concave = 1701. The prism has 6 + 6 + 6 =
  // 18 edges, and the concave one runs along y at x = 10, z = 10. The question is asked without a
  // run.
  ExpectAll({{"edges to fillet", 1701, [&] {
                plies->GetEdgesToFillet(convex, concave);
                return 100 * convex.Size() + concave.Size();
              }}});
  // There is no room for the middle radius on a flange that is 4 thick, and the top of the block stays sharp.
  QORBody* const block =
      Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 4}, {20, 0, 4}, {20, 0, 20}, {0, 0, 20}}, {0, 30, 0});
  QORListPtrQORFace top;
  top.Append(Shapes::FaceAt(block, {10, 15, 20}));
  const double wide[2] = {1, 5};
  ExpectSame(
      "fillet on plies", QORCreateTopAutoFilletOnPlies(f, d, block, wide, wide, top),
      main->CreateTopAutoFilletOnPlies(f, d, block, wide, wide, top), kRun,
      [](auto& op) {
        // The direct operator and the interface are both asked with the fourth argument here and
        // without it in the next question. The three sizes carry no added fractions, so the block
        // must give three different counts. Indices of these collections start at 1.
        QORListPtrQORFace nominal, other, none;
        QORRawColldouble found;
        op.GetFacesCreatedByRun(nominal, other, none, found);
        return std::vector<double>{double(nominal.Size()), double(other.Size()), double(none.Size()), found[1]};
      },
      [](auto& op) {
        QORListPtrQORFace nominal, other, none;
        op.GetFacesCreatedByRun(nominal, other, none);
        return std::vector<double>{double(nominal.Size()), double(other.Size()), double(none.Size())};
      },
      [](auto& op) {
        QORListPtrQORBody bodies;
        QORRawCollint results;
        op.GetWireBodiesOfEdgesToBeFilletedDuringRun(bodies, results);
        return std::vector<double>{bodies.Size() + .1, results.Size() + .2};
      },
      [](auto& op) {
        QORListPtrQORVertex complex, failed;
        op.GetAllComplexVertices(complex), op.GetFailedVertexPatchVertices(failed);
        return std::vector<double>{complex.Size() + .1, failed.Size() + .2};
      });

  // The settings must come before Run, as the preview mode decides what the run does. The borders
  // and the scans are then read from this same operator.
  const auto preview = Kept(main->CreateTopAutoFillet(f, d, box, 2, 2));
  preview->AddKeepFace(Shapes::FaceAt(box, {10, 5, 30})), preview->SetPreviewOnly(1), preview->Run();
  const auto borders = Kept(preview->GetNonFilletBordersPolyLines());
  // The scans arrive as plain pointers in a list that does not release them, hence the loop at the
  // end of the test.
  QORListPtrQORIPGMAutoBaseScan scans;
  preview->GetPreviewScans(scans), preview->GetPotentiallyMissingSliversAndCracks(faces);
  ASSERT_TRUE(borders);
  EXPECT_EQ(borders->GetType(), QORAutoFilletScan::NonFilletBorders);
  EXPECT_EQ(faces.Size(), 0);
  for (auto* scan : scans) scan->Release();
}

// Outlines are checked by their length and parting lines by the side, 1 or -1, on which a face
// falls. The box measures 20 x 10 x 30 from the origin.
TEST_F(Answers, OfOutlines) {
  const auto lines = Kept(advanced->CreateTopSilhouette(f, d, box));
  // Runs again at every call, so that settings changed since the last call take effect. The comma
  // makes sure that the run comes before the measuring.
  const auto seen = [&] { return lines->Run(), Measures::Length(lines->GetResult()); };
  // All faces of the box are flat, so its outline can only follow sharp edges.
  lines->SetSharpEdges(1);
  const auto parting = Kept(advanced->CreateTopPartingLine(f, d, box));
  // Entry i of sides belongs to entry i of faces, so the place of the wanted face in one list is
  // the index into the other. The list of faces is emptied first because it is shared with other
  // entries, and leftovers would shift that index.
  const auto sideOf = [&](const QORMathPoint& at) {
    QORRawCollint sides;
    faces.RemoveAll(), parting->Run(), parting->GetListOfFacesAndSides(faces, sides);
    return double(sides[faces.Locate(Shapes::FaceAt(box, at))]);
  };
  QORVUXJournalList journal;
  const QORMathPoint top(10, 5, 30), left(0, 5, 15), right(20, 5, 15);
  ExpectAll({{"along x, on a plane", 2 * (10 + 30),
              [&] {
                // Seen along x the box shows its 10 x 30 side, with a perimeter of 80. The plane
                // at x = 50 lies clear of the box, so that the next entry can tell whether the
                // lines were really moved onto it. The two entries after that read this same
                // result.
                lines->SetViewDirection({1, 0, 0}), lines->SetOutputPlane(QORMathPlane({50, 0, 0}, QORMathI));
                return seen();
              }},
             {"where they lie", 50, [&] { return Measures::Middle(lines->GetResult())[0]; }},
             {"number of wires", 1, [&] { return lines->GetNumberOfWires(); }},
             {"faces", 1, [&] { return lines->GetFaces(faces), faces.Size() > 0; }},
             // The side at x = 20 is 80 away, the plane 100.
             {"from an eye", 2 * (10 + 30) * 100 / 80., [&] {
                // The near side, 10 x 30, grows by 100 / 80 to 12.5 x 37.5, a perimeter of 100.
                // The far side lies in the plane x = 0 itself and keeps its perimeter of 80, so it
                // falls inside the outer line and must not add to the length.
                lines->SetViewPoint({100, 5, 15}), lines->SetOutputPlane(QORMathPlane({0, 0, 0}, QORMathI));
                lines->SetOuterOnly(1), lines->SetHiddenLines(0), lines->SetTolerance(1e-4);
                return seen();
              }}});
  ExpectAll({{"top, along z", 1,
              [&] {
                // A face whose outward normal goes along the direction counts as 1, one that faces
                // against it as -1. The top has the normal (0, 0, 1), so turning the direction
                // round in the next entry turns the sign.
                return parting->SetViewDirection({0, 0, 1}), sideOf(top);
              }},
             {"top, against z", -1,
              [&] {
                return parting->SetViewDirection({0, 0, -1}), sideOf(top);
              }},
             {"right, moved along x", 1,
              [&] {
                // The first vector is a movement, the second a rotation. The right side has its
                // normal along the movement and gives 1. The entry for the left side sets nothing
                // and relies on this mode still being in force.
                return parting->SetVolumetricSweepMode({1, 0, 0}, {}), sideOf(right);
              }},
             {"left, moved along x", -1, [&] { return sideOf(left); }},
             // Round the y axis from z to x: over the axis it goes along x and down.
             {"top, turned about y", -1,
              [&] {
                // For an axis through the origin, the point (10, 5, 30) moves along (0, 1, 0) ^
                // (10, 5, 30) = (30, 0, -10). Against the normal (0, 0, 1) that gives -10, hence
                // the side -1.
                return parting->SetVolumetricSweepMode({}, {0, 1, 0}), sideOf(top);
              }},
             {"top, from above", -1,
              [&] {
                // From an eye straight above, the line of sight goes down onto the top, so the
                // answer is the same as for a view against z.
                return parting->SetViewPoint({10, 5, 100}), sideOf(top);
              }},
             {"journal", 1, [&] { return parting->SetJournalList(journal), parting->GetJournalList() == &journal; }}});
}

// What lies of the box in a sheet of 1 over and 2 under a rectangle 10 x 20, whose border at x = 15 leans.
TEST_F(Answers, OfASlot) {
  // The sheet spans x from 5 to 15 and y from -5 to 15 at z = 15, and the box cuts it to y from 0
  // to 10. With 1 over and 2 under, the slot holds 10 x 10 x 3 = 300.
  QORBody* const sheet = Shapes::Sheet(f, {5, -5, 15}, {10, 0, 0}, {0, 20, 0});
  QOREdge* const border = Shapes::EdgeAt(sheet, {15, 5, 15});
  QORShell* const shell = sheet->GetDomain(1)->CastToShell();
  // Returns a function that ExpectAll calls later, after the temporary std::function behind the
  // parameter is gone. Capturing by value copies it; capturing by reference would leave it
  // dangling. Each call makes its own slot, so the settings of one entry do not reach the next.
  const auto matter = [&](const std::function<void(QORIPGMTrimByThick&)>& set) {
    return [=, this] {
      const auto slot = Kept(topological->CreateTrimByThick(d, sheet, box, nullptr, 1, -2));
      slot->SetSideToKeep(-1), set(*slot), slot->Run();
      return Measures::Volume(slot->GetResult());
    };
  };
  // This plane is x = z. At a height h above the sheet the side stands at 15 + h, so between -2
  // and 1 the area changes by 0.5 - 2 = -1.5. Over the 10 along y that makes 300 - 15 = 285.
  QORSurface* const slope = f->CreatePlane({15, 0, 15}, QORMathVector(1, 0, 1), QORMathVector(0, 1, 0));
  // Lies in the same plane x = z, with z from 12 to 18, and so covers the whole slot from 13 to
  // 16. A face must therefore give the same volume as the surface.
  QORBody* const leaning = Shapes::Sheet(f, {12, -5, 12}, {6, 0, 6}, {0, 20, 0});
  ExpectAll(
      {{"side by a surface", 300 + 10 * (0.5 - 2), matter([&](auto& op) { op.SetSpecSideSurface(border, slope); })},
       {"side by a face", 300 + 10 * (0.5 - 2),
        matter([&](auto& op) { op.SetSideFaceFromEdge(border, leaning->GetFaces()[1]); })},
       {"the other way", 300 + 10 * (2 - 0.5), matter([&](auto& op) {
          // Turns the thick side over, so that 2 lies above the sheet and 1 below. The leaning
          // side then adds 2 - 0.5 = 1.5, and the volume is 300 + 15 = 315.
          op.SetCoefOriForShellToThick(shell, -1);
          op.SetSpecSideSurface(border, slope);
        })},
       {"settings without effect", 300, matter([&](auto& op) {
          op.SetSideForSplittingEdge(border, shell, 1, -1), op.SetCoefOriForShellSupport(shell, -1);
          op.SetDisconnectingEdge(border, shell, QORVUXJournal::Creation, nullptr, QORVUXJournal::Creation, nullptr, 1);
          op.SetOffsetFaces(sheet->GetFaces()[1], nullptr, nullptr), op.SetApproxOffsetMode(1);
          op.SetSimplifyAroundBorderLyingOn(1), op.SetG1HealingMode(1), op.SetG1HealingTolerance(0.1);
        })}});
}

// Unfolds a curved face and an open box. No values are worked out by hand here: the direct
// operator and the interface must agree.
TEST_F(Answers, OfFlatPatterns) {
  const auto mesh = [](auto& op) {
    int triangles = 0, vertices = 0;
    op.GetMeshSize(triangles, vertices);
    return std::vector<double>{double(triangles), double(vertices)};
  };
  QORBody* const bulge = Shapes::SplineFace(f);
  QORFace* const face = bulge->GetFaces()[1];
  QOREdge* const edge = Shapes::EdgeAt(bulge, {10, 0, 0});
  QORListPtrQORBody wires;
  wires.Append(Shapes::WireOf(bulge, {{10, 0, 0}}));
  ExpectSame(
      "bulge", QORCreateTopFrFShellUnfold(f, d, bulge), basic->CreateTopFrFShellUnfold(f, d, bulge, nullptr), kRun,
      mesh,
      [](auto& op) {
        double least = 0, most = 0, mean = 0, ofVertex = 0;
        op.ComputeDistortion(7, least, most, mean), op.GetDistortionForVertex(9, ofVertex);
        return std::vector<double>{least, most, mean, ofVertex};
      },
      [](auto& op) {
        double one = 0, other = 0;
        // The two places are each other's mirror image. Were u and v exchanged on one side, the
        // two answers would change places, and as they must differ, the comparison would notice
        // it.
        op.GetDistortionForUV(0.2, 0.7, one), op.GetDistortionForUV(0.7, 0.2, other);
        return std::vector<double>{one, other};
      },
      [](auto& op) {
        double least = 0, most = 0, mean = 0;
        op.DistributeDistortion(0.5, least, most, mean);
        return std::vector<double>{least, most, mean};
      },
      [&](auto& op) {
        QORListPtrQORCell images, back;
        // Goes to the images with 0 and back with 1, then looks up the original edge among the
        // cells that return.
        op.GetCellImage(edge, images, 0), op.GetCellImage(images[1], back, 1);
        return std::vector<double>{images.Size() + .5, double(back.Locate(edge))};
      },
      [&](auto& op) {
        QORListPtrQORBody images;
        op.RunTransfer(wires, images, nullptr, 0);
        return std::vector<double>{Measures::Length(images[1])};
      },
      [&](auto& op) {
        // Return codes, flags and counts are small whole numbers that easily coincide, hence a
        // different fraction on each.
        QORMathTransformation2D one;
        QORListValQORMathTransformation2D table;
        op.GetTransformation2DTable(table);
        return std::vector<double>{op.GetTransformation2D(face, one) + .1, op.GetFaceTransformation2D(1, one) + .2,
                                   table.Size() + .3, op.IsFreeFormUnfold() + .4, 10 * op.GetAssemblyTolerance()};
      });

  QORBody* const tray = Shapes::OpenBox(f);
  // Collects the cells of dimension 1 of the tray and casts them to edges. The lambda is called on
  // the spot, which lets the list be const.
  const auto edges = [&] {
    QORListPtrQORCell cells;
    tray->GetCells(1, cells);
    QORListPtrQOREdge found;
    for (QORCell* cell : cells) found.Append(cell->CastToEdge());
    return found;
  }();
  ExpectSame(
      "tray", QORCreateTopFrFShellUnfold(f, d, tray), basic->CreateTopFrFShellUnfold(f, d, tray, nullptr), [](auto&) {},
      [&](auto& op) {
        // The setup of the tray is empty, so these questions are answered without a run. The edges
        // to tear are computed before the operator is asked for them, so that the second list can
        // reflect the first call.
        QORListPtrQOREdge touching, apart, torn, must;
        QORListPtrQORCell corners;
        op.GetClosedSharpCorners(corners), op.SplitEdgesAtClosedSharpCorners(edges, &touching, &apart);
        op.ComputeEdgesMustToTear(torn, 1), op.GetEdgesMustToTear(must);
        return std::vector<double>{corners.Size() + .1, touching.Size() + .2, apart.Size() + .3, torn.Size() + .4,
                                   must.Size() + .5};
      });
}

// Covers deforming a skin, finding middle surfaces, parallels to a curve, and the approximate
// offset and simplification of a curved face.
TEST_F(Answers, OfOffsets) {
  QORBody *const rim = Shapes::Polyline(f, {{0, 0, 0}, {0, 40, 0}}), *const raised =
                                                                         Shapes::Polyline(f, {{0, 0, 4}, {0, 40, 4}});
  const auto connected = Kept(main->CreateDeformAndConnectOpe(f, d, skin, skin->GetFaces(), rim, raised));
  QORListValQORMathPoint points, moved;
  // The point lies halfway along the rim, which is raised by 4, so it must arrive at (0, 20, 4).
  // Place packs a point as x + 1000 y + 1000000 z, here 0 + 20000 + 4000000 = 4020000.
  points.Append({0, 20, 0});
  connected->SetPointsToDeform(points), connected->SetDeformationBox(nullptr), connected->Run();
  connected->GetDeformedPoints(moved);
  const auto middle = Kept(main->CreateAutoMidSurfaceOperator(f, d, Shapes::Box(f, 100, 60, 2)));
  // The second skin has the size of the first and lies 4 above it, so a middle surface at z = 2 is
  // equally far from both.
  QORBody* const high = Shapes::Sheet(f, {0, 0, 4}, {50, 0, 0}, {0, 40, 0});
  const auto median = Kept(main->CreateMidSurf(&d, f, skin, high));
  median->SetAccuracy(0.05), median->Run();
  // The status is 1 before the run and 0 after it, so the entry that runs the operator must follow
  // the one that asks before the run. The thickness of 5 is set earlier still and leaves room for
  // the plate, which is 2 thick.
  ExpectAll({{"deformed point", 4020000, [&] { return Place(moved[1]); }},
             {"thickness", 5, [&] { return middle->SetMaxThickness(5), middle->GetMaxThickness(); }},
             {"not run yet", 1, [&] { return middle->GetStatus(); }},
             {"whole", 0, [&] { return middle->Run(), middle->GetStatus(); }},
             {"median: equally far", 0, [&] { return median->GetMaxDistance(); }},
             {"it faces from the first skin to the second", 1,
              [&] {
                // The cross product of two edges gives the normal of the first triangle. The
                // second skin lies above the first, so its z must be positive; corners in the
                // opposite order would make it negative.
                int corners[3];
                QORMathPoint places[3];
                median->GetMedianMesh()->GetTriangle(1, corners);
                for (int k = 0; k < 3; k++) median->GetMedianMesh()->GetPosition(corners[k], places[k]);
                return ((places[1] - places[0]) ^ (places[2] - places[0]))[2] > 0;
              }},
             {"at each vertex", 1, [&] {
                // The operator hands over an array that the caller must free, which the unique_ptr
                // does with delete[]. One distance is expected for each vertex of the mesh.
                double* distances = nullptr;
                int count = 0;
                median->GetDistances(median->GetMedianMesh(), distances, count);
                const std::unique_ptr<double[]> owner(distances);
                return distances && count == median->GetMedianMesh()->GetNbVertices();
              }}});

  // The parallels get a plain pointer to this tool. As the tool is declared first, it is destroyed
  // last and outlives them.
  const std::unique_ptr<QORDistanceTool> side(QORCreateTopGeodesicDistanceTool(f, d, 1, nullptr));
  const auto parallels = Kept(main->CreateTopAutoParallel(f, d, skin, rim, side.get()));
  parallels->SetConstantOffset(5, 2), parallels->SetReserved(1), parallels->SetSpareOption(1);
  parallels->SetLawOwnership(), parallels->SetCurveResultOff(), parallels->Run();
  QORRawColldouble distances;
  QORRawCollint thrown;
  parallels->GetListOfDistances(distances), parallels->GetListOfProjectedParallels(thrown);
  EXPECT_EQ(distances.Size(), 2);
  EXPECT_EQ(thrown.Size(), 0);

  // Shared by the two fuzzy operators below, which both offer these calls. The fractions keep the
  // counts and the error code apart even when several are 0.
  const auto deviation = [](auto& op) {
    double most = 0;
    int count = 0;
    QORListValQORMathPoint beyond;
    QORRawColldouble deviations;
    op.GetMaxDeviation(most, count, beyond, deviations);
    return std::vector<double>{most, count + .1, beyond.Size() + .2, deviations.Size() + .3, op.GetError() + .4};
  };
  QORBody* const bulge = Shapes::SplineFace(f);
  ExpectSame(
      "fuzzy offset", new QORFuzzySurfaceOffsetOper(d, bulge), basic->CreateFuzzySurfaceOffsetOper(d, bulge),
      [](auto& op) {
        // The allowed deviation is set here, before the run; the simplification below gets the
        // same 0.5 when it is created.
        op.SetDeviationAllowed(0.5), op.SetClientOffsetValue(2), op.SetClientVersionning(1), op.SetCallback(nullptr);
        op.Run(0.9, 1);
      },
      deviation,
      [](auto& op) {
        // Ten outputs of two types are easily mixed up in an argument list. Since .1 to .9 are
        // used up by the first nine, the last gets .95.
        int borders = 0, branches = 0, offsetBorders = 0, offsetBranches = 0, simpleBorders = 0, simpleBranches = 0;
        unsigned char isOffset = 0, isSimple = 0, isFitted = 0, isDone = 0;
        op.GetInformation(borders, branches, offsetBorders, offsetBranches, isOffset, simpleBorders, simpleBranches,
                          isSimple, isFitted, isDone);
        return std::vector<double>{borders + .1,       branches + .2,       offsetBorders + .3, offsetBranches + .4,
                                   simpleBorders + .5, simpleBranches + .6, isOffset + .7,      isSimple + .8,
                                   isFitted + .9,      isDone + .95};
      });
  ExpectSame(
      "simplification", QORCreateFuzzyTopoSimplifyOper(f, d, bulge, 0.5),
      basic->CreateFuzzyTopoSimplifyOper(f, d, bulge, 0.5), [](auto& op) { op.SetCallback(nullptr), op.Run(); },
      deviation,
      [](auto& op) {
        double gap = 0, most = 0;
        int within = 0, beyond = 0;
        QORListValQORMathPoint points;
        op.GetG0Deviation(gap, most, within, beyond, points);
        return std::vector<double>{gap + .1, most + .2, within + .3, beyond + .4, points.Size() + .5};
      },
      [](auto& op) {
        int borders = 0, branches = 0;
        unsigned char isOffset = 0, isSimple = 0, isDone = 0;
        op.GetInformation(borders, branches, isOffset, isSimple, isDone);
        return std::vector<double>{borders + .1, branches + .2, isOffset + .3, isSimple + .4, isDone + .5};
      });
}

// Like the flat patterns above, but placed on a chosen plane, mapped into a box, or carried from
// one shell to another by separate operators.
TEST_F(Answers, OfFlatPatternsThatLieElsewhere) {
  QORBody* const bulge = Shapes::SplineFace(f);
  // The plane lies at z = 7, and the origin chosen below has the same z, so it lies in the plane.
  QORPlane* const plane = f->CreatePlane(QORMathPlane({0, 0, 7}, QORMathK));
  QORPoint* const origin = f->CreatePoint(1, 2, 7);
  const double limits[2] = {1000, 2000};
  ExpectSame(
      "bulge", QORCreateTopFrFShellUnfold(f, d, bulge), basic->CreateTopFrFShellUnfold(f, d, bulge, nullptr),
      [&](auto& op) {
        op.SetUnfoldLocation(plane, origin);
        op.SetUnfoldTolerance(0.01), op.SetGaussianWeightParameters(limits, 3);
        // Without effect.
        op.SetUnfoldMethod(1), op.TreatEdgesToTearAsCluster(1), op.SetToolData(d), op.SetLevel(1), op.SetMeshOption(1);
        op.SetAdvancedMesh(1), op.SetTexturingContext(1), op.SetGQMMeshingFunction(nullptr);
        op.Run();
      },
      [&](auto& op) {
        int triangles = 0, vertices = 0;
        op.GetMeshSize(triangles, vertices);
        // The caller provides the memory, so the mesh size must be asked first. Three numbers per
        // vertex and three corners per triangle are set aside. The elements picked below need at
        // least 6 vertices, for index 15, and 3 triangles, for index 7.
        const auto places = size_t(3 * vertices);
        std::vector<double> uv(places), flat(places), folded(places), normal(3), values(places);
        std::vector<int> corners(size_t(3 * triangles));
        op.GetFlatteningMeshData(uv.data(), flat.data(), folded.data(), normal.data(), values.data(), corners.data());
        return std::vector<double>{uv[10], flat[15], folded[15] + 1e3, normal[2] + 1e4, values[5], corners[7] + 1e5};
      },
      [&](auto& op) {
        return std::vector<double>{double(op.GetMappingFunction()->GetMesh0()->GetNbTriangles()),
                                   double(op.GetImageInWorkBody(bulge->GetFaces()[1])->GetDimension())};
      });

  ExpectSame(
      "mapping in a box", QORCreateTopFrFShellUnfold(f, d, bulge), basic->CreateTopFrFShellUnfold(f, d, bulge, nullptr),
      [](auto& op) {
        op.SetForceMappingFunctionComputation(1), op.SetUVBoxLowerCorner(3, 5), op.SetUVBoxMaxLength(8), op.Run();
      },
      [&](auto& op) {
        op.GetMappingFunction()->GetMesh1()->GetPosition(7, place);
        return std::vector<double>{place[0], place[1]};
      });

  // A line at a distance of 10 from the x axis, turned by a quarter, gives a piece of a cylinder
  // 20 long. Its starting edge through (10, 10, 0) is straight, so it must still be 20 long when
  // flat.
  QORBody* const bent = Shapes::TurnedSheet(f, {{0, 10, 0}, {20, 10, 0}}, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(f, d, bent));
  unfold->Run();
  QORBody* const flat = unfold->GetResult();
  QORListPtrQORBody wires, images;
  wires.Append(Shapes::WireOf(bent, {{10, 10, 0}}));
  const auto transfer = Kept(main->CreateTopShellGenericTransfer(f, d, bent, flat, bent->GetFaces(), flat->GetFaces()));
  transfer->SetTransfertTolerance(0.01), transfer->SetAssemblyTolerance(0.02), transfer->SetClean(1);
  transfer->SetOption(0);
  // The first entry fills images, which the second and the last one use. The final argument 0
  // carries wires to the flat shell and 1 carries them back, where the wire must again pass
  // through (10, 10, 0).
  ExpectAll(
      {{"wires", 20, [&] { return transfer->RunTransfer(wires, images, nullptr, 0), Measures::Length(images[1]); }},
       {"flat", 0, [&] { return Measures::Distance(images[1], flat); }},
       {"other shell", 0, [&] { return transfer->IsInputShellFlattenedInputBody(); }},
       {"and back", 0, [&] {
          QORListPtrQORBody back;
          return transfer->RunTransfer(images, back, nullptr, 1), Measures::Distance(back[1], {10, 10, 0});
        }}});

  // A wire on a skin goes up a wall that stands on its border.
  QORBody *const bend = Shapes::Polyline(f, {{0, 0, 0}, {50, 0, 0}}), *const slanted = Shapes::Polyline(
                                                                          f, {{10, 10, 0}, {40, 30, 0}});
  const auto flange = Kept(basic->CreateTopUnFoldedAeroOperator(f, d));
  // The bend is the line y = 0 on the skin. Distances from it along y become heights along z on
  // the wall while x stays, so the slanted wire keeps its length, the root of 30 * 30 + 20 * 20.
  flange->SetSurfSupports(skin, wall), flange->SetRefCurves(bend, bend), flange->SetMAPVectors({0, 0, 1}, {0, 1, 0});
  flange->SetWhichSens(2), flange->SetBodyToTransform(slanted), flange->Run();
  QORBody* carried = nullptr;
  flange->GetRelimitedWire(carried);
  EXPECT_NEAR(Measures::Length(carried), std::hypot(30, 20), 1e-6);

  // The line is 1000 away from the axis at one end and 800 at the other, so turning it gives part
  // of a cone. The point (2500, 900, 0) is the middle of its starting edge.
  QORBody* const plating = Shapes::TurnedSheet(f, {{0, 1000, 0}, {5000, 800, 0}}, {1, 0, 0}, QORPI / 2);
  QORListPtrQORBody borders;
  borders.Append(Shapes::WireOf(plating, {{2500, 900, 0}}));
  ExpectSame(
      "plating", QORCreateTopShellExpansion(f, d, plating), basic->CreateTopShellExpansion(f, d, plating),
      [&](auto& op) {
        op.SetReferenceVector({1, 0, 0}), op.SetSymmetryNormal({0, 1, 0}), op.SetBodiesToTransfer(borders, nullptr);
        op.Run();
      },
      [&](auto& op) {
        QORListPtrQORBody with, without, more;
        // The same border is measured after the run, after a separate transfer and after the way
        // back. These lengths may well be equal, so 1, 2 and 3 are added to keep them apart. The
        // order is fixed: one is made from more.
        QORBody *const all = op.GetResult(with), *one = nullptr;
        op.GetBodiesTransferred(without), op.RunTransfer(borders, more, nullptr, 0);
        op.RunTransfer(more[1], one, nullptr, 1);
        return std::vector<double>{Measures::Area(all), Measures::Length(with[1]) + 1, without.Size() + .1,
                                   Measures::Length(more[1]) + 2, Measures::Length(one) + 3};
      });
}

TEST_F(Answers, OfLayersAndVariableOffsets) {
  // Half a cylinder of radius 3. A layer of 10 is thicker than that radius, so on the side of the
  // axis there is no room for it.
  QORBody* const half = Shapes::TurnedSheet(f, {{3, 0, 0}, {3, 0, 20}}, {0, 0, 1}, QORPI);
  const auto check = Kept(main->CreateCheckLayersOpe(f, d));
  const auto skins = Kept(main->CreateMultipleSkinOffsetOpe(f, d));
  const auto morphing = Kept(main->CreateTopPolyMorphingOpe(f, d, skin));
  const auto variable = Kept(basic->CreateTopHybridVariableOffset(d, skin));
  // The operator receives the address of this number, so it stays in scope until after the run.
  const double two = 2;
  QORError* error = nullptr;
  variable->AppendSubBody(skin, 1, {}, &two), variable->SetPartialResultMode(1), variable->SetVUXProgressBar(nullptr);
  // The refusals come back as E_FAIL and are turned into double to fit the table. The variable
  // offset runs in its own entry, and the entries after it ask that run for errors. Its height is
  // compared without sign, so either side of the skin will do.
  ExpectAll(
      {{"layers that are too thick", 1,
        [&] {
          // The results are released one by one. The list then still holds their pointers, but
          // nothing except its size is used.
          QORListPtrQORIPGMLayerOffsetabilityResult found;
          check->AddLayerOffsetability(half, "thick", 10), check->Run(), check->GetOffsetability(found);
          for (auto* one : found) one->Release();
          return found.Size();
        }},
       {"no option", E_FAIL, [&] { return double(check->SetBuildErrorBodyOption(nullptr)); }},
       {"borders, not offered", E_FAIL, [&] { return double(skins->AppendBorderRelimitation(skin, wall, {})); }},
       {"no skin failed", 0, [&] { return skins->GetTrimWiresFromFailedAreas() != nullptr; }},
       {"morphing, not offered", E_FAIL, [&] { return double(morphing->AppendReserved(skin->GetFaces())); }},
       {"offset", 2, [&] { return variable->Run(), std::abs(Measures::Middle(variable->GetResult())[2]); }},
       {"no error", 0, [&] { return variable->GetErrorWithPartialResultMode(error), error != nullptr; }},
       {"none of the skin", 0, [&] { return variable->GetOffsetErrorOnSubShellBody(skin, error), error != nullptr; }},
       {"no face failed", 0, [&] { return variable->GetTrickyFacesOnSubShellBody(skin, faces), faces.Size(); }}});
}

TEST_F(Answers, OfAnalyses) {
  // A surface of degree 3 in one direction and 2 in the other.
  QORMathGridOfPoints poles(4, 3);
  for (int i = 0; i < 4; i++)
    for (int j = 0; j < 3; j++) poles.SetPoint(i, j, {10. * i, 10. * j, 0});
  // One span with knots at 0 and 30. Each end is repeated degree + 1 times, which fits the grid: 4
  // + 4 - 3 - 1 = 4 poles along, and 3 + 3 - 2 - 1 = 3 across.
  const double ends[] = {0, 30};
  const int four[] = {4, 4}, three[] = {3, 3};
  const QORKnotVector along(3, 2, ends, four), across(2, 2, ends, three);
  QORBody* const patch = Shapes::SplineFace(f);
  QORFace* const face = patch->GetFaces()[1];
  const auto surface = Kept(basic->CreateTopGridToNupbsSurOperator(f, d, patch, face, poles, &along, &across));
  surface->Run();
  const auto grid = Kept(basic->CreateTopNupbsSurToGridOperator(f, d, patch, face));
  const auto walls = Kept(main->CreateTopWallThickness(f, d, box));
  // A factory of its own, because f also holds the shapes of the test. It is declared before the
  // setup and so outlives it. The box lies lowest on its 20 x 30 side, at a height of 10: a limit
  // of 10.5 allows that, 9.5 does not.
  QORGeoFactory room;  // all that is in it is printed
  Shapes::Box(&room, 20, 10, 30);
  const auto setup = Kept(advanced->CreatePrintSetup(&room, nullptr));
  // A gutter of triangles.
  const QORVar<QORIPolyMesh> gutter = Kept(QORPolyMeshImpl::New());
  int made = 0;
  // Vertices 1 to 3 lie at y = 0 and 4 to 6 at y = 30, with the height |x|. The bottom runs from
  // vertex 2 to vertex 5 and is 30 long. Each pass of the next loop splits one slope into two
  // triangles, for a = 1 these are 1, 2, 5 and 1, 5, 4.
  for (const double y : {0, 30})
    for (const double x : {-10, 0, 10}) gutter->AddVertex({x, y, std::abs(x)}, made);
  for (const int a : {1, 2}) gutter->AddTriangle(a, a + 1, a + 4, made), gutter->AddTriangle(a, a + 4, a + 3, made);
  const auto lowest = advanced->CreateLowestLine(f, gutter, d);
  ExpectAll({{"degrees", 32,
              [&] {
                // Tens hold the degree in u and units the degree in v, so 3 and 2 give 32 and an
                // exchange would give 23. The next entry relies on this run.
                const QORKnotVector *u = nullptr, *v = nullptr;
                grid->Run(), grid->GetKnotVectors(u, v);
                return 10 * u->GetDegree() + v->GetDegree();
              }},
             {"surface", 1,
              [&] {
                QORSurface* found = nullptr;
                return grid->GetNupbsSurface(found), found != nullptr;
              }},
             {"thinnest wall", 10,
              [&] {
                walls->UseSphereMethod(), walls->Run();
                // Detaching passes the body to the caller, so it is deleted here. The thinnest
                // wall is the 10 of the box along y, compared after rounding.
                const std::unique_ptr<QORWallThicknessPolyhedralBody> found(walls->DetachResultingPolyhedralBody());
                return std::round(found->GetThinnestWall());
              }},
             {"lowest line", 30,
              [&] {
                // The results are walked through: back to the beginning, on to the first one, and
                // only then can it be fetched.
                return lowest->Run(), lowest->BeginningResult(), lowest->NextResult(),
                       Measures::Length(lowest->GetResult());
              }},
             // The box lies on its largest side, unless that is still too high.
             {"position", 1, [&] { return setup->SetMaxHeight(10.5), setup->ComputePosition(); }},
             {"no position", 0, [&] { return setup->SetMaxHeight(9.5), setup->ComputePosition(); }}});
}

TEST_F(Answers, OfBuilders) {
  // Compares the identifiers by content, not by address. An operator passed in as a temporary
  // lives until the comparison is over.
  const auto same = [](const QORString* iId, const auto& iMade) { return *iId == *iMade->GetOperatorId(); };
  QORBody* const bulge = Shapes::SplineFace(f);
  QORVertex* const vertex = Shapes::VertexAt(box, {20, 10, 30});
  QORListPtrQORBody bodies;
  bodies.Append(skin);
  QORAutoFilletRadiusData radius(Shapes::EdgeAt(box, {10, 0, 0}), 1);
  QORListValQORAutoFilletRadiusData radii;
  radii.Append(radius);
  // A closed square of side 10 with a corner at (100, 0, 0). The support reaches 10 beyond it on
  // every side.
  QORBody* const rim = Shapes::Polyline(f, {{100, 0, 0}, {110, 0, 0}, {110, 10, 0}, {100, 10, 0}, {100, 0, 0}});
  QORBody* const support = Shapes::Sheet(f, {90, -10, 0}, {30, 0, 0}, {0, 30, 0});
  QORSoftwareConfiguration configuration;
  ExpectAll(
      {{"fillet", 1,
        [&] { return same(main->GetTopAutoFilletId(), Kept(main->CreateTopAutoFillet(f, d, box, 2, 2))); }},
       {"assistant", 1,
        [&] { return same(main->GetTopFilletAssistantId(), Kept(main->CreateTopFilletAssistant(f, d, box, 2, 2))); }},
       {"variable offset", 1,
        [&] {
          return same(basic->GetHybridVariableOffsetOpeId(), Kept(basic->CreateTopHybridVariableOffset(d, skin)));
        }},
       {"fuzzy offset", 1,
        [&] { return same(basic->GetFuzzySurfaceOffsetOperId(), Kept(basic->CreateFuzzySurfaceOffsetOper(d, skin))); }},
       {"slot", 1,
        [&] {
          return same(topological->GetTrimByThickId(),
                      Kept(topological->CreateTrimByThick(d, wall, box, nullptr, 1, 2)));
        }},
       // Without a deviation no memory is enough.
       {"memory for an offset", 2, [&] { return basic->GetFuzzySurfaceOffsetOperMemoryGuess(nullptr, bulge, 0, 5); }},
       {"memory for a skin", 2, [&] { return basic->GetFuzzyTopoSimplifyOperMemoryGuess(nullptr, bulge, 0); }},
       {"list of skins", 2000,
        [&] {
          const auto simple = Kept(basic->CreateFuzzyTopoSimplifyOper(f, d, &bodies));
          return simple->SetDeviationAllowed(0.5), simple->Run(), std::round(Measures::Area(simple->GetResult()));
        }},
       {"outline of a list", 2 * (50 + 40),
        [&] {
          const auto lines = Kept(advanced->CreateTopSilhouette(f, d, bodies));
          return lines->SetSharpEdges(1), lines->Run(), Measures::Length(lines->GetResult());
        }},
       {"radius of an edge", 1,
        [&] { return Kept(main->CreateTopAutoFillet(f, d, box, 2, 3, radii))->GetFactory() == f; }},
       {"corner", 7,
        [&] {
          // The third component of the vector must come back as 7. A wrong vertex gives -1, so one
          // number checks both.
          const auto corner = Kept(main->CreateMloCornerVertex(vertex, {0, 0, 7}));
          return corner->GetDeformVector(way), corner->GetVertex() == vertex ? way[2] : -1;
        }},
       {"array", 6005004,
        [&] {
          // Both sets are made for points of three coordinates. The array is stored on the skin
          // and read back into the second set, whose points count from 0: 4 + 5000 + 6000000 =
          // 6005004.
          QORMathSetOfPointsND told(3), found(3);
          told.AddPoint(QORMathPoint(4, 5, 6));
          basic->ArrayUtilities_CreateArrayAttribute(skin, told), basic->ArrayUtilities_GetArrayAttribute(skin, found);
          return found.GetPoint(0, place), Place(place);
        }},
       {"tools", 3002001,
        [&] {
          const std::unique_ptr<QORPGMUnFoldedAeroGeomTools> tools(basic->CreateUnFoldedAeroGeomTools());
          return tools->SetBuildParams(f, d), Place(tools->Create3DPoint({1, 2, 3}));
        }},
       {"more tools", 1,
        [&] { return std::unique_ptr<QORPGMUnFoldedAeroTopoEval>(basic->CreateUnFoldedAeroTopoEval()) != nullptr; }},
       {"utilities of skins", 1,
        [&] { return std::unique_ptr<QORPGMMSOUtilities>(main->CreateMSOUtilities(&configuration)) != nullptr; }},
       {"mesh with thicknesses", 1,
        [&] {
          const QORVar<QORIPolyMesh> mesh = Kept(QORPolyMeshImpl::New());
          const std::unique_ptr<QORPGMWallThicknessPolyhedralBody> walls(
              main->CreateWallThicknessPolyhedralBody(*f->GetTolerance()));
          // One face from an empty mesh and no samples make 1. The statistics refer to the walls,
          // which are declared earlier and therefore destroyed later.
          walls->AddFace(main->CreateWallThicknessPolyhedralFace(mesh));
          const std::unique_ptr<QORPGMWallThicknessStatistics> none(main->CreateWallThicknessStatistics(*walls));
          return walls->GetNbFaces() + none->GetNbSamples();
        }},
       {"point near a border", 5100,
        [&] {
          // Starts 0.0015 away from the border x = 100 and must end on it, at (100, 5, 0), which
          // Place packs as 5100.
          QORBody* point = Point(100.0015, 5, 0);
          return basic->ToolkitUtilities_CreateVertexOnNearestEdge(f, rim, support, point, d), Place(point);
        }},
       {"end near a border", 5110, [&] {
          // The second set is copied while the first is still empty, so it stays empty. It comes
          // first in the list, so the 2 in the call must mean the set with the points. Its last
          // point, at 109.9985, must be drawn to the border at x = 110, which gives 5110.
          QORMathSetOfPointsND image(3), other = image;
          for (const double x : {105., 107., 109.9985}) image.AddPoint(QORMathPoint(x, 5, 0));
          QORListPtrQORMathSetOfPointsND sets;
          sets.Append(&other), sets.Append(&image);
          QORRawCollint orientations;
          orientations.Append(1), orientations.Append(1);
          basic->ToolkitUtilities_CreateVertexEdgeTopoConnection(f, rim, support, sets, orientations, 2, 1, d);
          return image.GetPoint(2, place), Place(place);
        }}});
}

}  // namespace
