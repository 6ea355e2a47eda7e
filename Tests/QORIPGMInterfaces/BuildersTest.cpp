// Operators that are found by the names of their builders do what those of their own factories do.
#include <gtest/gtest.h>

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "Base/Configuration.h"
#include "Base/Stream.h"
#include "Base/StreamFactory.h"
#include "Base/Trace.h"
#include "Calls.h"
#include "Harness/Record.h"
#include "Maths/PointSets.h"
#include "Meshes/PolyMesh.h"
#include "Operators/Parallel.h"
#include "QORIPGMBuilders.h"
#include "QORMSOUtilities.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

// Fixture for the tests below: the four builders are looked up afresh for each test and held until
// it ends. The names factory and data, used throughout, come from the OneRun base. The shapes it
// makes belong to that factory, so a test that needs a second model declares its own factory.
struct Builders : testing::Test, OneRun {
  QORVar<QORIPGMHalvexItfBldr> main = QORFindBuilder<QORIPGMHalvexItfBldr>();
  QORVar<QORIPGMHalvexBasicItfBldr> basic = QORFindBuilder<QORIPGMHalvexBasicItfBldr>();
  QORVar<QORIPGMBrantGMAdvItfBldr> advanced = QORFindBuilder<QORIPGMBrantGMAdvItfBldr>();
  QORVar<QORIPGMTopologicalOpeGMAdvItfBldr> topological = QORFindBuilder<QORIPGMTopologicalOpeGMAdvItfBldr>();

  // Later checks count on these sizes: the turning axis at (10, 5), the top face at z = 30 and the
  // thinnest wall of 10.
  QORBody* Box() { return Shapes::Box(&factory, 20, 10, 30); }
  // Lies in the plane z = 0 with an area of 50 x 40 = 2000. Skin(50) starts where Skin() ends, so
  // the two meet along x = 50.
  QORBody* Skin(double iX = 0) { return Shapes::Sheet(&factory, {iX, 0, 0}, {50, 0, 0}, {0, 40, 0}); }
  // Runs along the middle of Skin(), 40 long, so parallels at up to 25 on either side still lie on
  // the skin.
  QORBody* Line(double iZ = 0) { return Shapes::Polyline(&factory, {{25, 0, iZ}, {25, 40, iZ}}); }
};

// One number for a body of any dimension. A missing body gives 0, which fails the check for more
// than 0 in ExpectAlike. A volume of at most 1e-6 counts as none: Skin() then gives its area,
// 2000, and Line(), with no area either, its length, 40. A negative volume keeps its sign, so an
// inside-out solid fails as well.
double SizeOf(QORBody* iBody) {
  if (!iBody) return 0;
  const double volume = Measures::Volume(iBody), area = Measures::Area(iBody);
  return std::abs(volume) > 1e-6 ? volume : area > 0 ? area : Measures::Length(iBody);
}

/// The same operation both ways, set up by the same calls: they must find the same number, and it is not 0.
template <class Interface, class Operator, class SetUp, class Measure>
void ExpectAlike(const char* iName, Interface* iInterface, Operator* iOperator, SetUp iSetUp, Measure iMeasure) {
  SCOPED_TRACE(iName);
  // Owned before the first assertion, because a failing ASSERT returns at once and the operator
  // would otherwise stay behind.
  const std::unique_ptr<Operator> operation(iOperator);
  ASSERT_NE(iInterface, nullptr);
  ASSERT_NE(operation, nullptr);
  // Both start at 0, so an error raised before the measuring also fails the check for more than 0.
  double own = 0, found = 0;
  const auto error = QORTry([&] {
    // The set-up is a generic lambda, since the operator and the interface share method names but
    // no common base that could be passed here.
    iSetUp(*operation), iSetUp(*iInterface);
    // The condition has to be constexpr: for the excluded type the casts and the calls of Run are
    // then not instantiated at all.
    if constexpr (!std::is_same_v<Operator, QORTopShellUnfoldTransfer>) {  // which has no run
      EXPECT_EQ(static_cast<QORVUXOperator*>(iOperator)->Run(), static_cast<QORIPGMOperator*>(iInterface)->Run());
    }
    // Measured inside QORTry, because a measure may itself run a transfer or ask for results, and
    // either can raise.
    own = iMeasure(*operation), found = iMeasure(*iInterface);
  });
  // The text after << is evaluated when the check fails, so a null error is not dereferenced on
  // success.
  EXPECT_EQ(error, nullptr) << error->GetKey();
  EXPECT_GT(own, 0);
  // The tolerance is relative: for an area of 2000 the two may differ by 0.002.
  EXPECT_NEAR(found, own, 1e-6 * own);
  // The caller hands over the one reference it got from the builder. A count other than 0 means
  // that the set-up, the run or the measure kept or lost one.
  EXPECT_EQ(iInterface->Release(), 0u);
}
/// What they make is of one size.
template <class Interface, class Operator, class SetUp>
void ExpectAlike(const char* iName, Interface* iInterface, Operator* iOperator, SetUp iSetUp) {
  // Passes on to the version with a measure. The conditional picks the topological base that fits
  // the side being measured, and the cast makes GetResult the one of that base, not one that a
  // derived class declares under the same name.
  ExpectAlike(iName, iInterface, iOperator, iSetUp, [](auto& op) {
    using Top = std::conditional_t<std::is_base_of_v<QORTopOperator, std::decay_t<decltype(op)>>, QORTopOperator,
                                   QORIPGMTopOperator>;
    return SizeOf(static_cast<Top&>(op).GetResult());
  });
}

// In each pair both sides get the same input bodies, apart from those made by a call within the
// argument list, such as Box(), which are equal but separate.
TEST_F(Builders, MakeWhatTheFactoriesMake) {
  QORGeoFactory* const f = &factory;
  const QORTopData& d = data;
  auto asIs = [](auto&) {};
  // Two different radii, so that a builder which passed one value for the whole array would give
  // another volume.
  const double radii[2] = {1, 3};
  ExpectAlike("fillet", main->CreateTopAutoFillet(f, d, Box(), 2, 2), QORCreateTopAutoFillet(f, d, Box(), 2, 2), asIs);
  ExpectAlike("fillet on plies", main->CreateTopAutoFilletOnPlies(f, d, Box(), radii, radii, {}),
              QORCreateTopAutoFilletOnPlies(f, d, Box(), radii, radii, {}), asIs);
  // The plate is 2 thick, which is within the 5 that SetMaxThickness allows below.
  QORBody* const plate = Shapes::Box(f, 100, 60, 2);
  ExpectAlike("mid-surface", main->CreateAutoMidSurfaceOperator(f, d, plate),
              QORCreateAutoMidSurfaceOperator(f, d, plate), [](auto& op) { op.SetMaxThickness(5); });
  // Neighbours along x = 50 with different offsets, 2 and 5, so that mixing up the two areas shows
  // in the result.
  QORBody *const left = Skin(), *const right = Skin(50);
  ExpectAlike("skins", main->CreateMultipleSkinOffsetOpe(f, d), QORCreateMultipleSkinOffsetOpe(f, d),
              [&](auto& op) { op.AppendArea(left, 2, nullptr), op.AppendArea(right, 5, nullptr); });
  // Pairs of points: the four corners of the skin, each with a target 3 above it. The n-th entry
  // of one list belongs to the n-th of the other, so both are filled in one statement.
  QORListValQORMathPoint from, to;
  for (const double x : {0., 50.}) {
    for (const double y : {0., 40.}) from.Append({x, y, 0}), to.Append({x, y, 3});
  }
  ExpectAlike("morphing", main->CreateTopPolyMorphingOpe(f, d, left), QORCreateTopPolyMorphingOpe(f, d, left),
              [&](auto& op) { op.AppendDeform(left->GetFaces(), from, to); });
  // The rim is the edge of the left skin at x = 0, and the raised line is the same one lifted by
  // 4.
  QORBody *const rim = Shapes::Polyline(f, {{0, 0, 0}, {0, 40, 0}}), *const raised =
                                                                         Shapes::Polyline(f, {{0, 0, 4}, {0, 40, 4}});
  ExpectAlike("deformation", main->CreateDeformAndConnectOpe(f, d, left, rim, raised),
              QORCreateDeformAndConnectOpe(f, d, left, rim, raised), asIs);

  // A named variable because AppendSubBody takes an address. It outlives both runs.
  const double two = 2;
  ExpectAlike("variable offset", basic->CreateTopHybridVariableOffset(d, left),
              QORCreateTopHybridVariableOffset(d, left), [&](auto& op) { op.AppendSubBody(left, 1, {}, &two); });
  ExpectAlike("fuzzy offset", basic->CreateFuzzySurfaceOffsetOper(d, left), new QORFuzzySurfaceOffsetOper(d, left),
              [](auto& op) { op.SetDeviationAllowed(1), op.SetClientOffsetValue(5); });
  ExpectAlike("simplification", basic->CreateFuzzyTopoSimplifyOper(f, d, left, 1),
              QORCreateFuzzyTopoSimplifyOper(f, d, left, 1), asIs);
  // A line at distance 10 from the x axis, turned by a quarter: a piece of a cylinder, 20 long,
  // with an arc of 5 pi and so an area of about 314.
  QORBody* const bent = Shapes::TurnedSheet(f, {{0, 10, 0}, {20, 10, 0}}, {1, 0, 0}, QORPI / 2);
  ExpectAlike("unfold", basic->CreateTopFrFShellUnfold(f, d, bent, nullptr), QORCreateTopFrFShellUnfold(f, d, bent),
              asIs);
  // Here the distance from the axis falls from 1000 to 800 over a length of 5000, so this is a
  // piece of a cone and not of a cylinder.
  QORBody* const plating = Shapes::TurnedSheet(f, {{0, 1000, 0}, {5000, 800, 0}}, {1, 0, 0}, QORPI / 2);
  ExpectAlike("plating", basic->CreateTopShellExpansion(f, d, plating), QORCreateTopShellExpansion(f, d, plating),
              [](auto& op) {
                op.SetReferenceVector({1, 0, 0}), op.SetSymmetryNormal({0, 1, 0});
              });

  // The sheet lies at half the height of the box, z = 15. It runs from y = -5 to 15 while the box
  // ends at 0 and 10, so it sticks out by 5 on both sides and the cut goes right through.
  QORBody *const middle = Shapes::Sheet(f, {5, -5, 15}, {10, 0, 0}, {0, 20, 0}), *const block = Box();
  ExpectAlike("slot", topological->CreateTrimByThick(d, middle, block, nullptr, 1, -1),
              QORCreateTrimByThick(d, middle, block, nullptr, 1, -1), asIs);
}

// For most of these operators the measure is a count or a value read from their own result
// objects, and not the size of a body.
TEST_F(Builders, LayersAreTreatedAsByTheFactories) {
  QORGeoFactory* const f = &factory;
  const QORTopData& d = data;
  QORBody *const skin = Skin(), *const standing = Shapes::Sheet(f, {25, 10, -10}, {0, 20, 0}, {0, 0, 20});
  QORListPtrQOREdge border;
  // The edge of the skin at x = 0, found by its middle point.
  border.Append(Shapes::EdgeAt(skin, {0, 20, 0}));
  ExpectAlike(
      "transition zones", main->CreateTopTransitionZoneOpe(f, d, skin), QORCreateTopTransitionZoneOpe(f, d, skin),
      [&](auto& op) { EXPECT_EQ(op.Append(skin->GetFaces(), border, 20, QORMLVerticalZone), S_OK); },
      [](auto& op) {
        QORListPtrQORMultiLayerTransitionZone zones;
        op.GetTransitionZones(zones);
        // The lists count from 1. Any number of zones but one gives 0, which ExpectAlike rejects.
        return zones.Size() == 1 ? zones[1]->GetNbLimitPoints() : 0;
      });

  QORRawCollint layers;
  QORRawColldouble offsets;
  // The number 7 and the offset 0.5 are given twice, here for the face and below for the layer.
  // The number is what ties a face's entry to its layer, so the two have to agree.
  layers.Append(7), offsets.Append(0.5);
  // Both records are shared by the operator and the interface in the comparison that follows, so
  // they are held here and not released in between.
  const QORVar<QORIPGMMLOLayerInfoForMLR> layer = Kept(main->CreateMLOLayerInfoForMLR(7, "Outer", 0.5, 0, 0));
  const QORVar<QORIPGMMLOFaceLayeringInfo> face =
      Kept(main->CreateMLOFaceLayeringInfo(skin->GetFaces()[1], layers, offsets, 1, 0, 0));
  ExpectAlike(
      "corners of layers", main->CreateMultiLayerTopoBuilderOpe(f, d, skin),
      QORCreateMultiLayerTopoBuilderOpe(f, d, skin),
      [&](auto& op) { op.AppendFaceInfo(*face), op.AppendLayerInfo(*layer); },
      [](auto& op) {
        QORMultiLayerTopoResultImpl* found = nullptr;
        op.GetTopoResult(found);
        // The result is handed to the caller, who deletes it; this is done on both sides.
        const std::unique_ptr<QORMultiLayerTopoResultImpl> result(found);
        return result ? result->GetNbPolygonPoints() : 0;
      });

  const QORVar<QORIPGMMLOLayerInfo> named = Kept(QORPGMCreateMLOLayerInfo(skin, "Outer", 1.5));
  // Declared before the utilities that get its address, so it is destroyed after them.
  QORSoftwareConfiguration newest;
  const std::unique_ptr<QORMSOUtilities> quality(QORCreateMSOUtilities(&newest));
  const QORMLOLayerInfo own(skin, "Outer", 1.5);
  QORUnicodeString ofNamed, ofOwn;
  // The same layer is described once through its interface and once as a plain record, and the two
  // texts must be equal character for character.
  quality->CreateKQIJsonString(std::vector<QORIPGMMLOLayerInfo*>{named}, ofNamed);
  quality->CreateKQIJsonString(std::vector<const QORMLOLayerInfo*>{&own}, ofOwn);
  EXPECT_GT(ofNamed.SearchSubString("\"Outer\""), 0);
  EXPECT_EQ(ofNamed, ofOwn);
  ExpectAlike(
      "sampling", main->CreateMLOSamplingPilotOpe(f, d), QORCreateMLOSamplingPilotOpe(f, d),
      [&](auto& op) {
        // The two sides name and type this call differently: the operator takes a plain record,
        // the interface takes another interface. The record is built from the same named layer, so
        // both get equal data.
        if constexpr (std::is_base_of_v<QORTopOperator, std::decay_t<decltype(op)>>) {
          const QORMLOLayerInfo record(*named);
          op.AddLayer(&record);
        } else {
          op.AppendLayerInfo(named);
        }
      },
      [](auto& op) {
        // The sampling data are the caller's to delete. If there are none, 0 makes the comparison
        // fail.
        const std::unique_ptr<QORMLOSamplingData> sampling(op.GetSamplingData());
        return sampling ? sampling->GetGlobalSamplingValue() : 0;
      });
  ExpectAlike(
      "check of layers", main->CreateCheckLayersOpe(f, d), QORCreateCheckLayersOpe(f, d),
      [&](auto& op) { op.AddLayerIntersections(skin, "A"), op.AddLayerIntersections(standing, "B"); },
      [](auto& op) {
        QORListPtrQORIPGMLayerIntersectionResult pairs;
        op.GetIntersections(pairs);
        // Each entry comes with a reference of its own that has to be given back. After that the
        // list holds dead pointers, so nothing but its size is read.
        for (auto* pair : pairs) pair->Release();
        return pairs.Size();
      });
}

TEST_F(Builders, ShapesAreTreatedAsByTheFactories) {
  QORGeoFactory* const f = &factory;
  const QORTopData& d = data;
  auto asIs = [](auto&) {};
  QORBody* const box = Box();
  ExpectAlike("silhouette", advanced->CreateTopSilhouette(f, d, box), QORCreateTopSilhouette(f, d, box),
              [](auto& op) { op.SetSharpEdges(1); });
  ExpectAlike("fillet assistant", main->CreateTopFilletAssistant(f, d, box, 2, 2),
              QORCreateTopFilletAssistant(f, d, box, 2, 2), asIs, [](auto& op) {
                // Both sets are the caller's to delete. The groups are not counted, but a missing
                // set of groups still turns the measure into 0.
                const std::unique_ptr<QORTopFilletAssistantGroupSet> groups(op.GetFilletAssistantGroupSet());
                const std::unique_ptr<QORTopFilletAssistantOperationSet> steps(op.GetFilletAssistantOperationSet());
                return groups && steps ? steps->GetNbOperations() : 0;
              });
  // The faces lie at z = 0 and z = 4, so a point of the median mesh has to be at z = 2. This is
  // checked on both sides, besides the number of triangles.
  QORBody *const low = Skin(), *const high = Shapes::Sheet(f, {0, 0, 4}, {50, 0, 0}, {0, 40, 0});
  ExpectAlike("median mesh", main->CreateMidSurf(&d, f, low, high), QORCreateMidSurf(&d, f, low, high), asIs,
              [](auto& op) {
                QORMathPoint place;
                op.GetMedianMesh()->GetPosition(1, place);
                EXPECT_NEAR(place[2], 2, 1e-6);
                return op.GetMedianMesh()->GetMaxTriangle();
              });

  // A flange that stands on the x axis, and its flat pattern.
  QORBody *const flange = Shapes::Sheet(f, {0, 0, 0}, {50, 0, 0}, {0, 0, 40}), *const bend = Shapes::Polyline(
                                                                                   f, {{0, 0, 0}, {50, 0, 0}});
  // Lies on the flat skin and is about 36.06 long, the root of 30 x 30 + 20 x 20.
  QORBody* const slanted = Shapes::Polyline(f, {{10, 10, 0}, {40, 30, 0}});
  ExpectAlike("flange", basic->CreateTopUnFoldedAeroOperator(f, d), QORCreateTopUnFoldedAeroOperator(f, d),
              [&](auto& op) {
                // The bend is passed for both supports because it is the edge they share: it lies
                // on the skin at y = 0 and on the flange at z = 0.
                op.SetSurfSupports(low, flange), op.SetRefCurves(bend, bend);
                op.SetMAPVectors({0, 0, 1}, {0, 1, 0}), op.SetWhichSens(2), op.SetBodyToTransform(slanted);
              });

  QORBody* const bent = Shapes::TurnedSheet(f, {{0, 10, 0}, {20, 10, 0}}, {1, 0, 0}, QORPI / 2);
  // Run once in advance to have a flat pattern to start from. It is kept to the end of the test,
  // because both transfers below use its result.
  const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(f, d, bent));
  unfold->Run();
  QORBody* const flat = unfold->GetResult();
  QORBody* const arc = Shapes::WireOf(bent, {{10, 10, 0}});
  // The work is done by RunTransfer within the measure, so this also serves the operator type for
  // which ExpectAlike leaves out Run. An image that is not made stays null and measures 0.
  auto carried = [&](auto& op) {
    QORBody* image = nullptr;
    op.RunTransfer(arc, image, nullptr, 0);
    return SizeOf(image);
  };
  ExpectAlike("transfer", main->CreateTopShellGenericTransfer(f, d, bent, flat, bent->GetFaces(), flat->GetFaces()),
              QORCreateTopShellGenericTransfer(f, d, bent, flat, bent->GetFaces(), flat->GetFaces()), asIs, carried);
  ExpectAlike("unfold known already",
              basic->CreateTopFrFShellUnfoldTransfer(f, d, bent, flat, bent->GetFaces(), flat->GetFaces()),
              QORCreateTopFrFShellUnfoldTransfer(f, d, bent, flat, bent->GetFaces(), flat->GetFaces()), asIs, carried);
}

// The two comparisons belong together: the first puts the grid into the faces, the second reads it
// back from them, so their order matters.
TEST_F(Builders, GridsAreTreatedAsByTheFactories) {
  QORMathGridOfPoints grid(4, 4);
  // A flat grid with steps of 10 in which one point, (1, 2), is raised to 7. Being off the
  // diagonal, it also shows whether rows and columns were swapped.
  for (int i = 0; i < 4; i++)
    for (int j = 0; j < 4; j++) grid.SetPoint(i, j, {10. * i, 10. * j, i == 1 && j == 2 ? 7. : 0.});
  // Two knots, four times each, make 8. With degree 3 that leaves 8 - 3 - 1 = 4 poles, which is
  // the size of the grid in both directions.
  const double ends[] = {0, 30};
  const int times[] = {4, 4};
  const QORKnotVector knots(3, 2, ends, times);
  // One face for each side, so that what one operator does to its face cannot hide a failure of
  // the other.
  QORBody *const one = Shapes::SplineFace(&factory), *const other = Shapes::SplineFace(&factory);
  QORFace *const face = one->GetFaces()[1], *const otherFace = other->GetFaces()[1];
  ExpectAlike(
      "surface", basic->CreateTopGridToNupbsSurOperator(&factory, data, one, face, grid, &knots, &knots),
      QORCreateTopGridToNupbsSurOperator(&factory, data, other, otherFace, grid, &knots, &knots), [](auto&) {},
      [](auto& op) {
        QORSurface* surface = nullptr;
        op.GetNupbsSurface(surface);
        // This tells merely that there is a surface; its shape is checked by the comparison of the
        // grids below.
        return surface ? 1 : 0;
      });
  ExpectAlike(
      "grid", basic->CreateTopNupbsSurToGridOperator(&factory, data, one, face),
      QORCreateTopNupbsSurToGridOperator(&factory, data, other, otherFace), [](auto&) {},
      [](auto& op) {
        QORMathGridOfPoints found;
        QORMathPoint pole;
        op.GetGridOfPoints(found), found.GetPoint(1, 2, pole);
        // The raised point must come back from both faces, which proves that the first comparison
        // changed them.
        EXPECT_NEAR(pole[2], 7, 1e-9);
        return pole[2];
      });
}

TEST_F(Builders, ResultsOneAfterTheOther) {
  // Outlives the operator that gets its address: that one is released at the end of the test body,
  // before this goes.
  const std::unique_ptr<QORDistanceTool> side(QORCreateTopGeodesicDistanceTool(&factory, data, 1, nullptr));
  QORIPGMTopAutoParallel* const parallels = main->CreateTopAutoParallel(&factory, data, Skin(), Line(), side.get());
  // Two parallels with steps of 5, so at distances of 5 and 10. Each is as long as the line, 40,
  // which gives the total of 80 below.
  parallels->SetConstantOffset(5, 2);
  parallels->Run();
  EXPECT_EQ(parallels->GetNumberOfResults(), 2);
  double total = 0;
  // BeginningResult stands before the first result, so NextResult has to be called, and be true,
  // before each GetResult.
  for (parallels->BeginningResult(); parallels->NextResult();) total += Measures::Length(parallels->GetResult());
  EXPECT_NEAR(total, 80, 1e-3);
  QORRawColldouble distances;
  parallels->GetListOfDistances(distances);
  EXPECT_NEAR(distances[2], 10, 1e-9);
  EXPECT_EQ(parallels->Release(), 0u);
}

TEST_F(Builders, AStoppedRunHasNotMadeWhatTheLastOneMade) {
  QORIPGMTopAutoFillet* const fillet = main->CreateTopAutoFillet(&factory, data, Box(), 2, 2);
  fillet->Run();
  EXPECT_TRUE(fillet->GetResult());
  // Static because the callback is a plain function pointer and its lambda can capture nothing. It
  // is set to 0 separately, since a static would keep its count if the test were repeated in one
  // process.
  static int asked;
  asked = 0;
  fillet->EnableInterrupt([](int, int) -> unsigned char { return ++asked > 1; });  // the first time is before the run
  EXPECT_TRUE(std::unique_ptr<QORError>(VUXTkCompatCtx::Run([&] { fillet->Run(); })));
  // The first run did leave a result, so a null here means that the stopped run dropped it and
  // does not pass it off as its own.
  EXPECT_FALSE(fillet->GetResult());
  EXPECT_EQ(fillet->Release(), 0u);
}

TEST_F(Builders, KernelOperators) {
  // A box 20 x 10 x 30 that turns about its long axis needs a blank as wide as its diagonal.
  const QORVar<QORIPGMMaxTurningEnvelop> blank = advanced->CreateMaxTurningEnvelop(Box(), data);
  ASSERT_TRUE(blank);
  // The axis goes through the middle of the box's 20 x 10 section.
  blank->SetRotationAxis(QORMathLine(QORMathPoint(10, 5, 0), QORMathVector(0, 0, 1)));
  blank->Run();
  QORMathBox box;
  blank->GetResult()->GetBox(box);
  double widest = 0;
  // Finds the largest distance from the axis to a side of the blank in x and y. It should be half
  // the diagonal of the section, the root of 10 x 10 + 5 x 5, about 11.18.
  for (int i = 0; i < 2; i++) {
    const double middle = i ? 5 : 10;
    widest = std::max({widest, std::abs(box.GetHigh()[i] - middle), std::abs(box.GetLow()[i] - middle)});
  }
  EXPECT_NEAR(widest, std::sqrt(125.), 0.02);
  QORGeoFactory other;
  QORListPtrQORBody apart;
  // The bodies belong to two different factories, and for such a list the builder gives no
  // interface.
  apart.Append(Box()), apart.Append(Shapes::Box(&other, 1, 1, 1));
  EXPECT_FALSE(advanced->CreateMaxTurningEnvelop(apart, data));

  QORIPGMRibsBossesAnalyserOper* const analyser =
      advanced->CreateRibsBossesAnalyserOper(Shapes::RibbedPlate(&factory, 1), data);
  analyser->Run();
  std::vector<QORListPtrQORFace> ribs, bosses;
  analyser->GetRibs(ribs), analyser->GetBosses(bosses);
  EXPECT_EQ(ribs.size(), 1u);
  EXPECT_EQ(bosses.size(), 0u);
  EXPECT_EQ(analyser->Release(), 0u);

  QORIPGMTopPartingLine* const parting = advanced->CreateTopPartingLine(&factory, data, Shapes::Sphere(&factory, 10));
  parting->SetViewDirection({0, 0, 1});
  parting->Run();
  // Seen from any direction, a sphere of radius 10 parts along a great circle, 2 x 10 x pi long.
  EXPECT_NEAR(Measures::Length(parting->GetResult()), 20 * QORPI, 0.01);
  EXPECT_EQ(parting->Release(), 0u);
}

TEST_F(Builders, Analyses) {
  QORIPGMTopWallThickness3D* const thickness = main->CreateTopWallThickness3D(&factory, data, Box());
  thickness->UseSphereMethod();
  thickness->Run();
  // Detaching makes the body the caller's, so it can still be owned here after the operator is
  // released.
  const std::unique_ptr<QORWallThicknessPolyhedralBody> walls(thickness->DetachResultingPolyhedralBody());
  // The box measures 20 x 10 x 30, so its thinnest wall is the 10 along y.
  EXPECT_NEAR(walls->GetThinnestWall(), 10, 0.1);
  thickness->Release();

  // Two boxes of the same shape with faces of their own: the top face of one must lead to the top
  // face of the other, and not to itself.
  QORBody *const one = Box(), *const other = Box();
  QORIPGMTopFacesMapInSimilarBodies* const map = main->CreateTopFacesMapInSimilarBodies(&factory, data, one, other);
  map->Run();
  QORListPtrQORFace images;
  int type = 0;
  map->GetSimilarFaces(Shapes::FaceAt(one, {10, 5, 30}), images, type);
  ASSERT_EQ(images.Size(), 1);
  EXPECT_EQ(images[1], Shapes::FaceAt(other, {10, 5, 30}));
  map->Release();
}

TEST_F(Builders, RecordsReachTheOperatorsThroughTheirInterfaces) {
  QORBody* const skin = Skin();
  QORRawCollint layers;
  QORRawColldouble offsets;
  layers.Append(7), offsets.Append(0.5);
  QORIPGMMLOLayerInfoForMLR* const layer = main->CreateMLOLayerInfoForMLR(7, "Outer", 0.5, 0, 0);
  QORIPGMMLOFaceLayeringInfo* const face =
      main->CreateMLOFaceLayeringInfo(skin->GetFaces()[1], layers, offsets, 1, 0, 0);
  QORIPGMMultiLayerOffsetOpe* const offset = main->CreateMultiLayerOffsetOpe(&factory, data, skin);
  EXPECT_EQ(offset->AppendLayerInfo(*layer), 0);
  EXPECT_EQ(offset->AppendFaceInfo(*face), 0);
  // The sum is 0 just when both counts are. The records thus end before the run, so what the
  // operator needs from them has to be taken over by the two Append calls.
  EXPECT_EQ(layer->Release() + face->Release(), 0u);
  offset->Run();
  QORBody* body = nullptr;
  QORVUXJournalList* told = nullptr;
  QORError* error = nullptr;
  QORTopOpInError* warning = nullptr;
  EXPECT_EQ(offset->GetResultByLayerID(7, body, told, error, warning), 0);
  // Moving a flat skin by 0.5 along its normal leaves its area at 50 x 40 = 2000.
  EXPECT_NEAR(Measures::Area(body), 2000, 1e-6);
  if (told) told->Release();
  offset->Release();
}

// Two ways of refusing: most of these calls answer a missing input with no interface, while the
// parallels raise an error that names the null input.
TEST_F(Builders, MissingInputsGiveNoInterfaceOrRaise) {
  EXPECT_EQ(main->CreateTopWallThickness3D(&factory, data, nullptr), nullptr);
  EXPECT_EQ(main->CreateAutoMidSurfaceOperator(&factory, data, nullptr), nullptr);
  // The cast gives the null pointer a type, which selects the overload with a pointer to the data;
  // the casts below do the same.
  EXPECT_EQ(main->CreateTopPolyMorphingOpe(&factory, static_cast<const QORTopData*>(nullptr), Skin()), nullptr);
  EXPECT_EQ(advanced->CreateTopSilhouette(&factory, data, static_cast<const QORListPtrQORBody*>(nullptr)), nullptr);
  EXPECT_FALSE(advanced->CreateLowestLine(static_cast<QORBody*>(nullptr), data));
  const auto error = QORTry([&] { main->CreateTopAutoParallel(&factory, data, nullptr, Line(), nullptr); });
  ASSERT_NE(error, nullptr);
  EXPECT_STREQ(error->GetKey(), "TopOpInNull");
}

TEST_F(Builders, AMissingFactoryRaises) {
  // The builder itself is there and the data are given, so the null factory is the one thing
  // missing. It raises instead of giving a null interface.
  const auto error = QORTry([&] { main->CreateMultipleSkinOffsetOpe(nullptr, data); });
  ASSERT_NE(error, nullptr);
  EXPECT_STREQ(error->GetKey(), "NullPointer");
}

/// Tells when it ends.
struct Witness : QORTopOperator {
  // Keeps a reference to the caller's flag, so the flag has to be declared before the witness and
  // outlive it.
  Witness(QORGeoFactory* iFactory, bool& oIsGone) : QORTopOperator(iFactory, {}), isGone(oIsGone) {}
  ~Witness() override { isGone = true; }
  bool& isGone;
};

TEST_F(Builders, AnObjectEndsWithItsLastInterface) {
  bool isGone = false;
  // The interface takes the witness over and starts with one reference, as the 2 after the first
  // AddRef shows.
  auto* const first = QORInterfaceOf<QORIPGMTopOperator>(new Witness(&factory, isGone));
  EXPECT_EQ(first->AddRef(), 2u);
  EXPECT_EQ(first->Release(), 1u);
  void* found = nullptr;
  // A successful query adds a reference, which the Release two lines below gives back.
  ASSERT_EQ(first->QueryInterface(QORIPGMOperator::Id(), &found), S_OK);  // it is one itself
  EXPECT_EQ(found, first);
  EXPECT_EQ(first->Release(), 1u);
  // This adds no reference; otherwise the last Release of this interface would not reach 0.
  EXPECT_EQ(first->IsTopological(), first);
  ASSERT_EQ(first->QueryInterface(QORIPGMVirtual::Id(), &found), S_OK);
  first->Release();
  // A second interface to the same object, with a count of its own. It is told to let the object
  // stay, yet the object came in owned through the first one, so it outlives the first and ends
  // with the second.
  auto* const second =
      QORInterfaceOf<QORIPGMVirtual>(QORVUXItfProtectedServices::GetHandledObject(first), QORVUXItfObjectStays);
  EXPECT_EQ(first->Release(), 0u);
  EXPECT_FALSE(isGone);
  // The witness is no fillet: the query fails, clears the pointer and adds no reference, so the
  // next Release still reaches 0.
  EXPECT_EQ(second->QueryInterface(QORIPGMTopAutoFillet::Id(), &found), E_FAIL);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(second->Release(), 0u);
  EXPECT_TRUE(isGone);

  // The assignment resets the flag and also yields it as the reference to keep. This witness lives
  // on the stack and its interface does not own it, so releasing that must not delete it.
  Witness kept(&factory, isGone = false);
  QORInterfaceOf<QORIPGMOperator>(&kept, QORVUXItfObjectStays)->Release();
  EXPECT_FALSE(isGone);
}

TEST_F(Builders, ThreadsShareAnInterface) {
  bool isGone = false;
  auto* const shared = QORInterfaceOf<QORIPGMTopOperator>(new Witness(&factory, isGone));
  auto use = [&] {
    // Each thread gives back what it takes, so the count has to end where it began. With an
    // unprotected counter, updates from two threads would get lost over so many rounds. The first
    // reference, held by the test, keeps the count above 0 meanwhile.
    for (int i = 0; i < 200000; i++) shared->AddRef(), shared->Release();
  };
  std::thread first(use), second(use);
  first.join(), second.join();
  EXPECT_EQ(shared->AddRef(), 2u);
  EXPECT_EQ(shared->Release(), 1u);
  EXPECT_FALSE(isGone);
  EXPECT_EQ(shared->Release(), 0u);
  EXPECT_TRUE(isGone);
}

TEST_F(Builders, ScansKnowWhatTheyAre) {
  QORIPGMAutoBaseScan* const scan = main->CreateAutoBaseScan(QORAutoBaseScan::ScanType(0));
  scan->AddPoint({1, 2, 3}, {0, 0, 1});
  // A plain scan has no fillet side, so the answer is null.
  EXPECT_EQ(scan->GetAsAutoFilletScan(), nullptr);
  QORIPGMAutoBaseScan* const copy = scan->Clone();
  EXPECT_TRUE(copy->IsEqualTo(scan, 1e-6));
  // The copy has points of its own: adding one to it makes it differ from the scan, which keeps a
  // single point.
  copy->AddPoint({4, 5, 6}, {0, 0, 1});
  EXPECT_FALSE(copy->IsEqualTo(scan, 1e-6));
  EXPECT_EQ(copy->Release() + scan->Release(), 0u);

  auto* const tracks = QORInterfaceOf<QORIPGMAutoBaseScan>(new QORAutoFilletScan(QORAutoFilletScan::Tracks));
  QORIPGMAutoFilletScan* const same = tracks->GetAsAutoFilletScan();
  ASSERT_NE(same, nullptr);
  // Added through one interface and counted through the other, so both stand for the same scan.
  same->AddPoint({1, 2, 3}, {0, 0, 1});
  EXPECT_EQ(tracks->GetNumberOfScans(), 1);
  // Both calls give 0, so the two interfaces count separately. The order in which they are
  // released is open in C++, and the test holds for either.
  EXPECT_EQ(tracks->Release() + same->Release(), 0u);

  QORAutoFilletScan own(QORAutoFilletScan::Tracks);  // stays its owner's, whatever is asked for
  auto* const lent = QORInterfaceOf<QORIPGMAutoBaseScan>(&own, QORVUXItfObjectStays);
  lent->GetAsAutoFilletScan()->Release();
  lent->Release();
  EXPECT_EQ(own.GetNumberOfScans(), 0);
}

TEST_F(Builders, AStreamFactoryRebuildsARecordedRun) {
  // The process number keeps test programs that run at the same time from writing to one file.
  const std::string name = testing::TempDir() + "halvo-named-" + std::to_string(getpid()) + ".case";
  QORIPGMTopAutoFillet* const fillet = main->CreateTopAutoFillet(&factory, data, Box(), 2, 2);
  // The recorder needs the operator itself, so it is fetched from behind its interface. This call
  // is also the run whose result is compared below.
  QORVUXReplayRecord::Run(static_cast<QORVUXOperator&>(*QORVUXItfProtectedServices::GetHandledObject(fillet)),
                          name.c_str());
  std::ostringstream bytes;
  // The file is opened in a temporary that closes at the end of this statement, before the file is
  // removed.
  bytes << std::ifstream(name, std::ios::binary).rdbuf();
  std::filesystem::remove(name);
  const QORStreamFile file = QORStreamFile::FromBytes(bytes.str());
  const QORStreamSection* const input = file.Find("INPT");
  ASSERT_NE(input, nullptr);

  std::unique_ptr<QORGeoFactory> model;  // goes last
  const QORVar<QORExtVUXReplay> replay = Kept<QORExtVUXReplay>(new QORHalvoOpStreamFactory);
  // The stream gets the address of this buffer, so the buffer is declared first and goes after it.
  const QORMathStreamBuffer buffer(input->content);
  QORVUXStream stream(66, &buffer);
  // The operator is asked for by the recorded one's own identifier, so the two cannot drift apart.
  std::unique_ptr<QORVUXOperator> again(replay->MakeOperator(stream, fillet->GetOperatorId()->CastToCharPtr(), 1, 1));
  ASSERT_TRUE(again);
  // The rebuilt operator works in a factory made along with it, which nobody else here deletes. It
  // has to be fetched while the operator still exists.
  model.reset(again->GetFactory());
  again->Run();
  EXPECT_NEAR(SizeOf(again->IsTopological()->GetResult()), SizeOf(fillet->GetResult()), 1e-3);
  QORTopData made;
  // Read out before the operator goes, because its journal and configuration are not deleted with
  // it. They are freed after it, so that it does not end with dangling pointers.
  again->IsTopological()->GetTopData(made);
  again.reset();
  delete made.GetJournal();
  if (made.GetSoftwareConfiguration()) made.GetSoftwareConfiguration()->Release();
  fillet->Release();
}

// One box rounded by 2 is the other, whoever asks; one rounded by 3 is not.
TEST_F(Builders, AFilletIsComparedWithWhatWasMadeBefore) {
  const std::unique_ptr<QORTopAutoFillet> fillet(QORCreateTopQWTAutoFillet(&factory, data, Box(), 2, 2));
  fillet->Run();
  for (const double radius : {2., 3.}) {
    SCOPED_TRACE(radius);
    // Declared before the operator that works in it, so that it is destroyed last. Each round thus
    // compares bodies from different factories.
    QORGeoFactory own;
    auto* const history = new QORVUXJournalList;
    const std::unique_ptr<QORTopAutoFillet> other(
        QORCreateTopQWTAutoFillet(&own, {nullptr, history}, Shapes::Box(&own, 20, 10, 30), radius, radius));
    other->Run();
    // Presents the other fillet's body and journal as what was made before, in the form in which
    // ValidateTopOutput takes them.
    auto* const before =
        QORInterfaceOf<QORIPGMTopCheckJournal>(new QORTopCheckJournal(&own, other->GetResult(), history));
    ASSERT_NE(before, nullptr);
    EXPECT_EQ(before->GetOutputBody(), other->GetResult());
    QORVUXOutput told("", 3);
    EXPECT_EQ(fillet->ValidateTopOutput(before, told), radius == 2) << told.Get();
    EXPECT_EQ(before->Release(), 0u);
  }
}

TEST(StreamFactories, NameTheirOperators) {
  // What is expected of one stream factory: its name in the dictionary, the type name of its
  // creator, and its operators in the order in which they are listed.
  struct Known {
    const char *factory, *creator;
    std::vector<const char*> ids;
  };
  for (const Known& known :
       {Known{"QORHalvoOpStreamFactory",
              "QORHalvoOpStreamFactoryCreate",
              {"TopAutoFillet", "TopSingleAutoFillet", "TopMetaAutoFillet", "TopAutoFilletOnPlies", "TopAutoDraft",
               "FilletWithBlend", "QORTopAutoParallelVUXReplay", "QORTopAutoParallel", "HybridVariableOffset",
               "HVOConstraintsComputer", "HVOSplit", "FuzzySurfaceOffset", "FuzzySimplify", "AutoMidSurfaceOpe",
               "QORTopFacesMapInSimilarBodies", "QORMidSurfaceJunctionSolver"}},
        Known{"QORUnFoldedAeroStreamFactory",
              "QORUnFoldedAeroStreamFactoryCreate",
              {"UnFoldedAeroOperator", "CompensationOperator", "ProjectionWireWire"}}}) {
    auto* const creator =
        static_cast<QORICreateInstance*>(QORFillDictionary::Create("QORICreateInstance", known.factory));
    ASSERT_NE(creator, nullptr);
    EXPECT_STREQ(creator->IsA(), known.creator);
    void* made = nullptr;
    ASSERT_EQ(creator->CreateInstance(&made), S_OK);
    auto* const factory = static_cast<QORExtVUXReplay*>(made);
    QORListValQORString ids;
    // Asked twice without emptying the list, so the names must be there twice. With three names,
    // entry 4 has to equal entry 1 again, which the remainder below works out.
    for (int round = 0; round < 2; round++) factory->GetAvailableOperators(ids);  // appends
    const int count = int(known.ids.size());
    ASSERT_EQ(ids.Size(), 2 * count);
    for (int i = 0; i < 2 * count; i++) EXPECT_TRUE(ids[i + 1] == known.ids[size_t(i % count)]) << i;
    // The name is allocated for the caller, who frees it with delete[].
    char* library = nullptr;
    factory->GetSharedlibOfOperator(known.ids[0], library);
    EXPECT_STREQ(library, "QORHalvo");
    delete[] library;
    factory->Release();
    // Makes the next creation of this kind fail. The pointer still holds the factory just
    // released, so finding it null shows that a failed call clears it.
    qorvuxFailNext("QORBaseUnknown");
    EXPECT_EQ(creator->CreateInstance(&made), E_OUTOFMEMORY);
    EXPECT_EQ(made, nullptr);
    creator->Release();
  }
}

}  // namespace
