// What operators and records are told through their interfaces comes back as it was told. Settings of one type have
// different values, so that none can take the place of another.
#include <gtest/gtest.h>

#include <cstring>
#include <memory>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Calls.h"
#include "Maths/Boxes.h"
#include "Operators/Primitives.h"
#include "QORIPGMBuilders.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

struct Settings : Adapters {};

// The getters are called after the whole row of setters, so a setter that overwrites the value of
// an earlier one is found as well as a getter that reads the wrong value.
TEST_F(Settings, OfAPositionForPrinting) {
  const auto setup = Kept(advanced->CreatePrintSetup(f, nullptr));
  setup->SetVolume({{0, 0, 0}, {100, 200, 300}});
  // Of the plane just the height of its origin is read back, which is 7 here.
  setup->SetPlate(QORMathPlane({0, 0, 7}, {1, 0, 0}, {0, 1, 0}));
  setup->SetDirection({0, 0, -1}), setup->SetFixedAxis({0, 1, 0});
  setup->SetOverhangAngle(1), setup->SetLayerHeight(2), setup->SetClearance(3), setup->SetPartSpacing(4);
  // The first argument of SetMaxHeight tells whether there is a limit at all. With 1 the getter
  // holds 6; with 0 and the same 6 it comes back empty, and value_or gives -1.
  setup->SetMinHeight(5), setup->SetMaxHeight(1, 6), setup->SetSupportDensity(7), setup->SetSupportOffset(8);
  setup->SetHeightWeight(9), setup->SetSupportWeight(10), setup->SetAreaWeight(11), setup->SetVolumeWeight(12);
  setup->SetAngleStep(13), setup->SetMaxPositions(14), setup->SetMeshSag(15), setup->SetTolerance(16);
  setup->SetScore(17), setup->SetStatus(18);
  // The lists have different lengths, one face and two, so their sizes are enough to tell them
  // apart.
  setup->SetFixedFaces(Faces(1)), setup->SetForbiddenFaces(Faces(2));
  // A shift by 19 along x. It is read back by moving a default point and taking its x.
  setup->SetTransformation(QORMathTransformation(QORMath3x3Matrix(), {19, 0, 0}));
  setup->SetProgress(std::make_unique<QORVUXProgressBar>());
  setup->Reserved();
  // The order matters in one place: "no MaxHeight" takes the limit away, so it has to follow
  // "MaxHeight", which still expects 6.
  ExpectAll({{"Volume", 300, [&] { return setup->GetVolume().GetHigh()[2]; }},
             {"Plate", 7, [&] { return setup->GetPlate().GetOrigin()[2]; }},
             {"Direction", -1, [&] { return setup->GetDirection()[2]; }},
             {"FixedAxis", 1, [&] { return setup->GetFixedAxis()[1]; }},
             {"OverhangAngle", 1, [&] { return setup->GetOverhangAngle(); }},
             {"LayerHeight", 2, [&] { return setup->GetLayerHeight(); }},
             {"Clearance", 3, [&] { return setup->GetClearance(); }},
             {"PartSpacing", 4, [&] { return setup->GetPartSpacing(); }},
             {"MinHeight", 5, [&] { return setup->GetMinHeight(); }},
             {"MaxHeight", 6, [&] { return setup->GetMaxHeight().value_or(0); }},
             {"no MaxHeight", -1, [&] { return setup->SetMaxHeight(0, 6), setup->GetMaxHeight().value_or(-1); }},
             {"SupportDensity", 7, [&] { return setup->GetSupportDensity(); }},
             {"SupportOffset", 8, [&] { return setup->GetSupportOffset(); }},
             {"HeightWeight", 9, [&] { return setup->GetHeightWeight(); }},
             {"SupportWeight", 10, [&] { return setup->GetSupportWeight(); }},
             {"AreaWeight", 11, [&] { return setup->GetAreaWeight(); }},
             {"VolumeWeight", 12, [&] { return setup->GetVolumeWeight(); }},
             {"AngleStep", 13, [&] { return setup->GetAngleStep(); }},
             {"MaxPositions", 14, [&] { return setup->GetMaxPositions(); }},
             {"MeshSag", 15, [&] { return setup->GetMeshSag(); }},
             {"Tolerance", 16, [&] { return setup->GetTolerance(); }},
             {"Score", 17, [&] { return setup->GetScore(); }},
             {"Status", 18, [&] { return setup->GetStatus(); }},
             {"FixedFaces", 1, [&] { return setup->GetFixedFaces().Size(); }},
             {"ForbiddenFaces", 2, [&] { return setup->GetForbiddenFaces().Size(); }},
             {"Transformation", 19, [&] { return (setup->GetTransformation() * QORMathPoint())[0]; }},
             {"Progress", 1, [&] { return setup->GetProgress() != nullptr; }}});
}

// Several answers are packed into the decimal digits of one number, so that one line checks them
// all and a swap shows. Layers 5 and 6 of the connection give 56, while the wrong way round they
// would give 65. Two flags give 10 when the first is set and the second is not.
TEST_F(Settings, OfLayers) {
  QORRawCollint ids, foundIds;
  QORRawColldouble offsets, foundOffsets;
  // Two entries, layer 3 with offset 0.3 and layer 4 with 0.4. These lists count from 1, so index
  // 2 below reads the 4 and the 0.4.
  for (const int id : {3, 4}) ids.Append(id), offsets.Append(id / 10.);
  QORUnicodeString name;
  // The last three arguments are the base layer, whether it is erased and whether it is without
  // property. The two flags get different values, or a swap of them would go unseen.
  const auto face = Kept(main->CreateMLOFaceLayeringInfo(skin->GetFaces()[1], ids, offsets, 1, 1, 0));
  const auto link = Kept(main->CreateMLOLayerConnection(5, 6));
  const auto layer = Kept(main->CreateMLOLayerInfoForMLR(7, "Outer", 0.5, 1, 0));
  const auto info = Kept(main->CreateMLOLayerInfo(skin, "Inner", 1.5));
  const auto errors = Kept(main->CreateBuildErrorBodyOption());
  const auto checks = Kept(main->CreateKQICheckOption());
  // The lists are filled before ExpectAll starts, because the calls "layers" and "offsets" just
  // look into them.
  face->GetLayerIDList(foundIds), face->GetLayerOffsetList(foundOffsets);
  ExpectAll({{"face", 1, [&] { return face->GetFace() == skin->GetFaces()[1]; }},
             {"base layer", 1, [&] { return face->GetBaseLayerID(); }},
             {"layers", 4, [&] { return foundIds[2]; }},
             {"offsets", 0.4, [&] { return foundOffsets[2]; }},
             {"base erased, not without property", 10,
              [&] { return 10 * face->IsBaseLayerErased() + face->IsBaseWithoutProperty(); }},
             {"from layer to layer", 56, [&] { return 10 * link->GetSourceLayerID() + link->GetTargetLayerID(); }},
             {"layer", 7, [&] { return layer->GetLayerID(); }},
             {"its name", 1, [&] { return layer->GetLayerName(name), name == "Outer"; }},
             {"its thickness", 0.5, [&] { return layer->GetLayerThickness(); }},
             {"not meshed, not independent", 10, [&] { return 10 * layer->DoNotMesh() + layer->IsIndependent(); }},
             {"body", 1, [&] { return info->GetLayerBody() == skin; }},
             {"name of the body", 1, [&] { return info->GetLayerName() == "Inner"; }},
             {"thickness of the body", 1.5, [&] { return info->GetMaterialThickness(); }},
             {"largest offset", 9, [&] { return info->SetMaxOffsetValue(9), info->GetMaxOffsetValue(); }},
             {"bodies of errors", 1,
              [&] {
                // The option must be off in a new object. If it were on already, the answer would
                // be -1, and a setter that does nothing could not pass by luck.
                return errors->GetBuildIntersectionBody()
                           ? -1
                           : (errors->SetBuildIntersectionBody(), errors->GetBuildIntersectionBody());
              }},
             {"checks that are left out", 1010, [&] {
                // One digit for each check: 1000 for topology, 100 for cracks, 10 for
                // intersections, 1 for offsetability. The two words in the text set the first and
                // the third, which gives 1010, and the zeros show that the parser leaves the other
                // two alone.
                checks->Parser("NoTopology|NoIntersection");
                return 1000 * checks->NoTopologyCheck() + 100 * checks->NoCrackCheck() +
                       10 * checks->NoIntersectionCheck() + checks->NoOffsetabilityCheck();
              }}});
}

// The first calls read back plain settings. The later ones need a result: "its matter" runs the
// slot, and the calls after it ask about the faces and cells of that run, so they must stay behind
// it in the list.
TEST_F(Settings, OfShapesRoundABody) {
  const auto envelope = advanced->CreateMaxTurningEnvelop(box, d);
  const auto lowest = advanced->CreateLowestLine(box, d);
  const auto ribs = Kept(advanced->CreateRibsBossesAnalyserOper(box, d));
  // The sheet lies at half the height of the box, z = 15. It covers x from 5 to 15 and sticks out
  // by 5 on both sides in y, so the slot goes right through the box in that direction.
  QORBody* const sheet = Shapes::Sheet(f, {5, -5, 15}, {10, 0, 0}, {0, 20, 0});
  // The offsets 1 and -2 put the sides of the thick sheet at z = 16 and z = 13, so it is 3 thick.
  // Packed as 10 * -2 - 1 they give the -21 below.
  const auto slot = Kept(topological->CreateTrimByThick(d, sheet, box, nullptr, 1, -2));
  envelope->SetRotationAxis(QORMathLine(QORMathPoint(10, 5, 0), QORMathVector(0, 0, 1)));
  envelope->SetOutputPlane(QORMathPlane({3, 0, 0}, {1, 0, 0}, {0, 0, 1})), envelope->SetTolerance(0.3);
  lowest->SetMaxAngle(0.4), lowest->SetMinLength(5);
  ribs->SetLinTolerance(0.6), ribs->SetAngTolerance(0.7);
  ExpectAll(
      {{"axis", 10, [&] { return envelope->GetRotationAxis().GetOrigin()[0]; }},
       {"output plane", 3, [&] { return envelope->GetOutputPlane().GetOrigin()[0]; }},
       {"tolerance", 0.3, [&] { return envelope->GetTolerance(); }},
       {"angle of a lowest line", 0.4, [&] { return lowest->GetMaxAngle(); }},
       {"its length", 5, [&] { return lowest->GetMinLength(); }},
       {"tolerance of ribs", 0.6, [&] { return ribs->GetLinTolerance(); }},
       {"their angle", 0.7, [&] { return ribs->GetAngTolerance(); }},
       {"slot", 1, [&] { return slot->GetBodyToThick() == sheet && slot->GetBodyToTrim() == box; }},
       {"no support", 0, [&] { return slot->GetBodySupport() != nullptr; }},
       {"its sides", -21, [&] { return 10 * slot->GetOffset_2() - slot->GetOffset_1(); }},
       // What lies in it: 10 x 10 x 3 of the box.
       {"its matter", 300, [&] { return slot->SetSideToKeep(-1), slot->Run(), Measures::Volume(slot->GetResult()); }},
       {"faces at its sides", 16 + 130,
        [&] {
          // The one face of the sheet leaves a face on either side. The first lies at z = 16 and
          // the second at z = 13, so the sum is 16 + 10 * 13 = 146; with the sides swapped it
          // would be 13 + 160 = 173.
          QORListPtrQORFace first, second;
          return slot->GetOffsetMappings(sheet->GetFaces()[1], first, second),
                 Measures::Middle(first[1])[2] + 10 * Measures::Middle(second[1])[2];
        }},
       {"all faces left some", S_OK, [&] { return double(slot->CheckOutputOffsetMappings()); }},
       {"cells that could not be treated", 0, [&] {
          // Both questions are put with the same two lists, and the sizes are added up, so a zero
          // means that neither the sheet nor the box had such cells.
          QORListPtrQORCell cells;
          QORRawCollint dimensions;
          slot->GetTrickyCellsToThick(cells, dimensions), slot->GetTrickyCellsToTrim(cells, dimensions);
          return cells.Size() + dimensions.Size();
        }}});
}

// The operator is never run here. What it was told is asked back through getters that answer in
// their arguments, so the calls use the comma operator: first the getter fills the variables, then
// they are compared.
TEST_F(Settings, OfABentSheet) {
  const auto flange = Kept(basic->CreateTopUnFoldedAeroOperator(f, d));
  QORBody *const bend = Shapes::Polyline(f, {{0, 0, 0}, {50, 0, 0}}), *const other =
                                                                          Shapes::Polyline(f, {{0, 1, 0}, {50, 1, 0}});
  // These two are shared by several calls. A getter that left them alone would leave the answer of
  // the call before it, which is why neighbouring calls expect different pairs.
  QORBody *first = nullptr, *second = nullptr;
  const auto are = [&](QORBody* one, QORBody* two) { return first == one && second == two; };
  QORRawColldouble angles, places, foundAngles, foundPlaces;
  angles.Append(0.1), places.Append(0.2);
  // The same two lines serve as bend lines and as spines, but in opposite order. If one pair were
  // stored in place of the other, are() would see them swapped. The sheets are used likewise: skin
  // and wall as supports, wall and skin as shells.
  flange->SetSurfSupports(skin, wall), flange->SetRefCurves(bend, other), flange->SetSpnCurves(other, bend);
  flange->SetMAPVectors({0, 0, 1}, {0, 1, 0}), flange->SetShellStart(wall), flange->SetShellTarget(skin);
  // The compensation is read back as mode + angle + place / 10, which is 1 + 0.1 + 0.02 = 1.12, so
  // each of the three has a digit of its own.
  flange->SetWhichSens(2), flange->SetBodyToTransform(bend), flange->SetCompensation(1, angles, places);
  ExpectAll(
      {{"supports", 1, [&] { return flange->GetSurfSupports(first, second), are(skin, wall); }},
       {"bend lines", 1, [&] { return flange->GetRefCurves(first, second), are(bend, other); }},
       {"spines", 1, [&] { return flange->GetSpnCurves(first, second), are(other, bend); }},
       {"directions", 11,
        [&] {
          // The getter hands out pointers to the directions. The folded one is told as z and the
          // flat one as y, so 10 * 1 + 1 = 11 comes out if both are in place; swapped, they would
          // give 0.
          const QORMathDirection *folded = nullptr, *flat = nullptr;
          return flange->GetMAPVectors(folded, flat), 10 * (*folded)[2] + (*flat)[1];
        }},
       {"shells", 1, [&] { return flange->GetShellStart(first), flange->GetShellTarget(second), are(wall, skin); }},
       {"sense", 2,
        [&] {
          int sense = 0;
          return flange->GetWhichSens(sense), sense;
        }},
       {"what is carried", 1, [&] { return flange->GetBodyToTransform(first), first == bend; }},
       {"compensation", 1.12,
        [&] {
          int mode = 0;
          flange->GetCompensation(mode, foundAngles, foundPlaces);
          return mode + foundAngles[1] + foundPlaces[1] / 10;
        }},
       {"unused areas", 1,
        [&] {
          // The list is local to this call, so what the getter points to is looked at before the
          // call returns.
          QORListPtrQORIVUXObject areas, *found = nullptr;
          areas.Append(wall), flange->SetUnusedAeras(areas), flange->GetUnusedAeras(found);
          return found->Size() == 1 && (*found)[1] == wall;
        }},
       {"compensation of nothing", E_FAIL,
        [&] { return double(flange->SetCompensationParams(nullptr, angles, places)); }},
       {"all at once", 1, [&] {
          QORPGMUnFoldedAeroDataTransfo *const given = basic->CreateUnFoldedAeroDataTransfo(d), *found = nullptr;
          flange->SetDataTransfo(given), flange->GetDataTransfo(found);  // it takes them over
          return found == given;
        }}});
}

/// What is written of an operator before it runs.
std::string RecordOf(QORVUXVirtual* iOperator) {
  // Nothing is run: the operator just writes its input into the stream. The cast is to a
  // reference, so an object that is not an operator raises std::bad_cast instead of giving an
  // empty record.
  QORVUXStream stream(1);
  dynamic_cast<QORVUXOperator&>(*iOperator).WriteInput(stream);
  return stream.GetFields();
}

/// Each setting is told to a new operator, and to another one through its interface, by the same call: both records
/// must be alike, and unlike that of an operator that was told nothing.
template <class Make, class MakeInterface, class... Settings>
void ExpectRecorded(const char* iName, Make iMake, MakeInterface iMakeInterface, Settings... iSettings) {
  const auto record = [](auto* iOperator, const auto& iTell) {
    iTell(*iOperator);
    // The operator made directly has no count, so it is deleted here. The return value is built
    // before the owner goes out of scope, so the record is written while the operator still
    // exists. decay_t takes the reference off the type that unique_ptr needs.
    const std::unique_ptr<std::decay_t<decltype(*iOperator)>> owner(iOperator);
    return RecordOf(iOperator);
  };
  const std::string untold = record(iMake(), [](auto&) {});
  const auto made = Kept(iMakeInterface());
  // Before any setting is tried, both ways of making the operator must agree. Otherwise a
  // difference in the constructor arguments would show up later as a failure of every setting.
  EXPECT_TRUE(RecordOf(QORVUXItfProtectedServices::GetHandledObject(made)) == untold) << iName;
  int number = 0;
  // A setting gets two fresh objects, so nothing is carried over from the one before. Its number,
  // counted from 1 in the order of the arguments, goes into the trace, since the lambdas have no
  // names. An error is caught here, and the remaining settings are still tried.
  const auto expect = [&](const auto& iTell) {
    SCOPED_TRACE(iName + std::string(", setting ") + std::to_string(++number));
    const auto error = QORTry([&] {
      const std::string told = record(iMake(), iTell);
      const auto made = Kept(iMakeInterface());
      iTell(*made);
      EXPECT_TRUE(RecordOf(QORVUXItfProtectedServices::GetHandledObject(made)) == told);
      // Without this, a setter that does nothing on both sides would pass, as both records would
      // be alike. It also means that a setting must use a value other than the default of the
      // operator.
      EXPECT_FALSE(told == untold);
    });
    EXPECT_EQ(error, nullptr) << error->GetKey();
  };
  (expect(iSettings), ...);
}

TEST_F(Settings, OfFillets) {
  QORFace *const keep = box->GetFaces()[1], *const other = box->GetFaces()[2];
  QOREdge* const edge = Shapes::EdgeAt(box, {10, 0, 0});
  // A sheet at z = 15, half the height of the box, that reaches 5 beyond it all round, so it cuts
  // the box completely.
  QORBody* const middle = Shapes::Sheet(f, {-5, -5, 15}, {30, 0, 0}, {0, 20, 0});
  QORAutoFilletRadiusData radius(edge, 0.7);
  QORListPtrQORAutoFilletRadiusData radii;
  QORListValQORAutoFilletRadiusData some;
  // One list holds a pointer to the radius and the other a copy of it. The local variable has to
  // outlive every operator that is told the first list, which it does, as they end inside
  // ExpectRecorded.
  radii.Append(&radius), some.Append(radius);
  const auto part = [&](auto& op) {
    // A new parting for each operator that is told. It is deleted on return from this lambda,
    // which is before the record is written.
    const std::unique_ptr<QORPGMTopAutoFilletParting> parting(main->CreateTopAutoFilletCrossParting(middle));
    op.AddPartingElement(parting.get());
  };
  const auto keepOne = [&](auto& op) { op.AddKeepFace(keep); };
  const auto removeOne = [&](auto& op) { op.AddRemoveFace(keep), op.AddRemoveFace(other); };
  const auto onlySome = [&](auto& op) {
    // Goes over all faces of the box, one call for each, so the record holds a list and not a
    // single face.
    for (QORFace* face : box->GetFaces()) op.AddOnlyFace(face);
  };
  // The lambdas that are named above are used again for the assistant below. Those written in
  // place are for methods that just this operator is tested with.
  ExpectRecorded(
      "fillet", [&] { return QORCreateTopAutoFillet(f, d, box, 2, 3); },
      [&] { return main->CreateTopAutoFillet(f, d, box, 2, 3); }, keepOne, removeOne, onlySome, part,
      [](auto& op) { op.SetMinRadiusForCheck(0.4, 1); }, [](auto& op) { op.SetFatalMinRadiusForCheck(0.5, 1); },
      [](auto& op) { op.SetPreviewOnly(1); }, [&](auto& op) { op.SetRadData(radii); });
  ExpectRecorded(
      "fillet, and settings without effect", [&] { return QORCreateTopAutoFillet(f, d, box, 2, 3, some); },
      [&] { return main->CreateTopAutoFillet(f, d, box, 2, 3, some); },
      [&](auto& op) {
        // These are told together with a face to keep, and not one by one. A setting that leaves
        // no trace in the record would fail the check that the record has changed; the face makes
        // sure that it does change, and the comparison of the two records then covers the rest.
        op.AddKeepEdge(edge), op.AddSpecialConstantRadiusByEdge(edge, 4);
        op.AddSpecialConstantRadiusByFaceCouple(keep, other, 5), op.ForceAutoFilletV1(), op.AddKeepFace(keep);
      });
  ExpectRecorded(
      "fillet assistant", [&] { return QORCreateTopFilletAssistant(f, d, box, 2, 3); },
      [&] { return main->CreateTopFilletAssistant(f, d, box, 2, 3); }, keepOne, removeOne, onlySome, part);

  // Four pairs with the values 1 to 8, none used twice, so a convex pair passed on as a concave
  // one, or a slope as a radius, changes the record.
  const double convex[2] = {1, 2}, concave[2] = {3, 4}, convexSlope[2] = {5, 6}, concaveSlope[2] = {7, 8};
  QORListPtrQOREdge edges;
  QORListPtrQORVertex vertices;
  edges.Append(edge), vertices.Append(Shapes::VertexAt(box, {0, 0, 0}));
  ExpectRecorded(
      "fillet on plies", [&] { return QORCreateTopAutoFilletOnPlies(f, d, box, convex, concave, {}); },
      [&] { return main->CreateTopAutoFilletOnPlies(f, d, box, convex, concave, {}); },
      [&](auto& op) { op.SetSlopeEdges(edges, convexSlope, concaveSlope); },
      [&](auto& op) { op.SetVerticesForPatch(vertices); }, [](auto& op) { op.SetPreviewOnly(1); },
      [](auto& op) { op.SetCreationWithNominalRadiusPreferred(1); });
}

// Five operators that work on a sheet share these shapes: skin at z = 0, lifted 3 above it, and
// line, which crosses the skin in the middle at x = 25. Settings that several operators have in
// common are lambdas with a name.
TEST_F(Settings, OfSkins) {
  QORBody *const lifted = Shapes::Sheet(f, {0, 0, 3}, {50, 0, 0}, {0, 40, 0}), *const line = Shapes::Polyline(
                                                                                   f, {{25, 0, 0}, {25, 40, 0}});
  const QORListPtrQORFace faces = skin->GetFaces();
  QORListPtrQOREdge edges;
  QORListPtrQORCell cells;
  // The same edge goes into a list of edges, a list of cells and a table, for the overloads that
  // take one or another of them.
  edges.Append(Shapes::EdgeAt(skin, {0, 20, 0})), cells.Append(edges[1]);
  QORCellHashTable table;
  table.Insert(edges[1]);
  // Serves as a setting of its own and also as the first step of settings that add a border, a
  // wire or a boundary to the same skin.
  const auto area = [&](auto& op) { op.AppendArea(skin, 2, &faces); };
  // AppendVariableAreaBoundary has one overload for an edge, one for a list of cells and one for a
  // table. They are told 4, 5 and 6, so the records of the three differ in more than the kind of
  // container.
  ExpectRecorded(
      "skins", [&] { return QORCreateMultipleSkinOffsetOpe(f, d); },
      [&] { return main->CreateMultipleSkinOffsetOpe(f, d); }, area,
      [&](auto& op) { op.AppendArea(skin, 2, line, nullptr); },
      [&](auto& op) { op.AppendApproxSkin(skin, lifted, nullptr); },
      [&](auto& op) { area(op), op.AppendTrimmingBorder(skin, line, edges); },
      [&](auto& op) { area(op), op.AppendDisconnectWire(skin, line); },
      [&](auto& op) { area(op), op.AppendVariableAreaBoundary(skin, edges[1], 4, nullptr); },
      [&](auto& op) { area(op), op.AppendVariableAreaBoundary(skin, cells, 5, nullptr); },
      [&](auto& op) { area(op), op.AppendVariableAreaBoundary(skin, table, 6, nullptr); },
      [&](auto& op) { op.SetBaseSurfaceBody(lifted); }, [](auto& op) { op.SetDeformationMode(1); },
      [](auto& op) { op.SetSingleShellRequired(1); }, [](auto& op) { op.SetAllowPartialResult(1); },
      [](auto& op) { op.SetTolerance(0.002); }, [](auto& op) { op.SetApproxSkinMode(1); },
      [](auto& op) { op.SetLayerName("Outer"); });

  QORListValQORMathPoint from, to;
  // One pair of points: what is at the origin goes up by 3, to the height of the lifted sheet.
  from.Append({0, 0, 0}), to.Append({0, 0, 3});
  const auto name = [](auto& op) { op.SetOperatorStepNumber(1, 2), op.SetLayerName("Outer"); };
  const auto thickness = [](auto& op) { op.SetLayerThickness(1.5); };
  // Transition zones are told 0 here, while morphing is told 1 below. The value has to differ from
  // what an operator starts with, or its record would equal that of an untold one.
  const auto partial = [](auto& op) { op.SetAllowPartialResult(0); };
  ExpectRecorded(
      "morphing", [&] { return QORCreateTopPolyMorphingOpe(f, d, skin); },
      [&] { return main->CreateTopPolyMorphingOpe(f, d, skin); }, [&](auto& op) { op.AppendDeform(faces, from, to); },
      [&](auto& op) { op.AppendFreeDeform(faces); }, [](auto& op) { op.SetAllowPartialResult(1); }, name, thickness);
  ExpectRecorded(
      "transition zones", [&] { return QORCreateTopTransitionZoneOpe(f, d, skin); },
      [&] { return main->CreateTopTransitionZoneOpe(f, d, skin); },
      [&](auto& op) { op.Append(faces, edges, 20, QORMLVerticalZone); },
      [&](auto& op) { op.AppendWithStepHeight(faces, edges, 3, QORMLHorizontalZone); }, partial, name, thickness,
      [](auto& op) { op.SetTolerance(0.02); });
  ExpectRecorded(
      "deformation", [&] { return QORCreateDeformAndConnectOpe(f, d, skin, line, lifted); },
      [&] { return main->CreateDeformAndConnectOpe(f, d, skin, line, lifted); },
      [&](auto& op) { op.AppendBody(wall); });

  // The offsets are passed by address, so they need variables that live as long as the operators.
  // A null pointer could not be told from a forgotten argument, but 2 and 3 can be told from each
  // other.
  const double two = 2, three = 3;
  QORBody* const corner = QORCreateVertex(f, d, {0, 0, 0});
  // Faces can be removed from a sub-body that has been appended, so that setting appends the skin
  // first and then names it again. The modes get values from 1 to 4 and the tolerances 0.03 to
  // 0.06.
  ExpectRecorded(
      "variable offset", [&] { return QORCreateTopHybridVariableOffset(d, skin); },
      [&] { return basic->CreateTopHybridVariableOffset(d, skin); },
      [&](auto& op) { op.AppendSubBody(skin, -1, {}, &two); },
      [&](auto& op) { op.AppendSubBody(skin, 1, {}, &two), op.AppendFacesToRemoveToSubBody(skin, faces); },
      [&](auto& op) { op.AppendWireBody(line, &two, &three); }, [&](auto& op) { op.AppendMediumWireBody(line, 4); },
      [&](auto& op) { op.AppendVertexBody(corner, 5); }, [](auto& op) { op.SetMultiConstantMode(2); },
      [](auto& op) { op.SetMediumCurveMode(3); }, [](auto& op) { op.SetPartialResultMode(4); },
      [](auto& op) { op.SetCompositeOptionsMode(1); }, [](auto& op) { op.SetLinearDeformationMode(1); },
      [](auto& op) { op.SetTangentMultiConstantAllowedMode(1); }, [](auto& op) { op.SetVolumicSimplificationMode(2); },
      [](auto& op) { op.SetLayDownTolerance(0.03); }, [](auto& op) { op.SetOffsetMixte(1); },
      [](auto& op) { op.SetLocalRegularization(1); }, [](auto& op) { op.SetDeviationAllowed(0.04); },
      [](auto& op) { op.SetDeviationMode(1); }, [](auto& op) { op.SetThickSurfaceMode(1); },
      [](auto& op) { op.SetVariableAreasAutomaticSplit(2); }, [](auto& op) { op.SetG0Hermetization(1); },
      [](auto& op) { op.SetG0HermetizationTarget(0.05); }, [](auto& op) { op.SetG1Smoothing(1); },
      [](auto& op) { op.SetG1SmoothingTarget(0.06); });
}

// A plate 40 x 40 x 4 hangs over a plane.
TEST_F(Settings, OfSupports) {
  // The underside is at z = 20 and the plane at z = 0, so a plain support is a block of 1600 * 20
  // = 32000. The numbers below are this block with something added or taken away.
  QORBody* const plate = Shapes::Box(f, 40, 40, 4, {0, 0, 20});
  // A closed square of 4 x 4 round the origin in the plane x = 0, with an area of 16. The support
  // moves it to the start of the perforation and drives it along x.
  QORBody* const hole = Shapes::Polyline(f, {{0, -2, -2}, {0, 2, -2}, {0, 2, 2}, {0, -2, 2}, {0, -2, -2}});
  // What a rounding of radius 1 takes from a square corner: 1 - 0.785 = 0.215. For radius r it
  // grows with r * r, so the four corners with radius 3 lose 4 * 9 * 0.215 = 7.7 of the area.
  const double corner = 1 - QORPI / 4;
  // Gives a call that makes its own support, tells it the plate and the plane, then applies the
  // setting and runs it. The setting comes last, so it can replace the plane, as "plate" and
  // "direction" do. The function is captured by copy, because the call is made after blocks has
  // returned.
  const auto blocks = [&](const std::function<void(QORIPGMVolumeSupportFillet&)>& set) {
    return [=, this] {
      const auto support = Kept(advanced->CreateVolumeSupportFillet(f, nullptr));
      support->AppendBody(plate), support->SetPlate(QORMathPlane({0, 0, 0}, QORMathK)), set(*support);
      support->Run();
      // The volume that the support reports is compared with that of the body it built, in each of
      // the calls below.
      EXPECT_NEAR(support->GetVolume(), Measures::Volume(support->GetExactResult()), 1e-5);
      return support->GetVolume();
    };
  };
  // Like blocks, but with the square hole at y = 4 and z = 10. It goes through the 40 of the block
  // and takes away 16 * 40 = 640. The setting follows the profile and the start, and then changes
  // the depth or repeats the hole.
  const auto pierced = [&](const std::function<void(QORIPGMVolumeSupportFillet&)>& set) {
    return blocks([=](auto& op) { op.SetPerforationProfile(hole), op.SetPerforationStart({0, 4, 10}), set(op); });
  };
  // A second plate of 10 x 10 at the same height. Its area of 100 makes 1700 with the first one,
  // and falls away when the least area is 200.
  QORBody* const small = Shapes::Box(f, 10, 10, 4, {60, 0, 20});
  // The underside climbs 10 over a length of 40, an angle of atan(0.25) = 0.245. That is steeper
  // than the 0.2 told in "angle", so the ramp gets no support and the block under the plate
  // remains alone.
  QORBody* const ramp = Shapes::Bar(f, {{60, 0, 10}, {100, 0, 20}, {100, 0, 24}, {60, 0, 14}}, {0, 8, 0});
  // Some of the sums: "round the side" has ten holes of 640, but the 25 crossings of 4 x 4 x 4 =
  // 64 would be counted twice, so 6400 - 1600 = 4800 is missing. "clearance" takes 1 from each of
  // the four sides and 1 from the height. "leaning" is a frustum: the sides go in by 20 * 0.1 = 2,
  // so the areas are 1600 and 36 * 36 = 1296, and 1440 is the root of their product.
  ExpectAll(
      {{"two plates", 1700 * 20, blocks([&](auto& op) { op.AppendBody(small); })},
       {"least area", 1600 * 20, blocks([&](auto& op) { op.AppendBody(small), op.SetMinArea(200); })},
       {"angle", 1600 * 20, blocks([&](auto& op) { op.AppendBody(ramp), op.SetOverhangAngle(0.2); })},
       {"mesh", 1600 * 20, blocks([&](auto& op) { op.SetOutpuMeshSAG(0.1); })},
       // Five through each pair of sides: they cross.
       {"round the side", 1600 * 20 - (10 * 16 * 40 - 25 * 64), pierced([&](auto& op) { op.SetCurvilinearPerfo(8); })},
       {"plate", 1600 * 15, blocks([](auto& op) {
          op.SetPlate(QORMathPlane({0, 0, 5}, QORMathK));
        })},
       {"direction", 1600 * 6, blocks([](auto& op) {
          // The plane is now above the plate and the direction points down, so the support stands
          // on the top of the plate at z = 24 and is 30 - 24 = 6 high.
          op.SetPlate(QORMathPlane({0, 0, 30}, QORMathK)), op.SetDirection({0, 0, -1});
        })},
       {"clearance", 38 * 38 * 19, blocks([](auto& op) { op.SetClearance(1); })},
       {"round", (1600 - 4 * 9 * corner) * 20, blocks([](auto& op) { op.SetFilletRadius(3); })},
       {"hollow", (1600 - 36 * 36) * 20, blocks([](auto& op) { op.SetThickness(2); })},
       {"leaning", 20. / 3 * (1600 + 1296 + 1440), blocks([](auto& op) { op.SetDraftAngle(std::atan(0.1)); })},
       {"hole", 1600 * 20 - 16 * 40, pierced([](auto&) {})},
       {"short hole", 1600 * 20 - 16 * 5, pierced([](auto& op) { op.SetPerforationDepth(1, 5); })},
       {"row of holes", 1600 * 20 - 5 * 16 * 40, pierced([](auto& op) {
          // A step of 8 along y from the start at 4 gives 4, 12, 20, 28 and 36. The next one, at
          // 44, would lie outside the plate.
          op.SetOneAxisPerfo({0, 1, 0}, 8);
        })},
       // Five along y, from 4 to 36, and above them once more at 16.
       {"rows of holes", 1600 * 20 - 10 * 16 * 40, pierced([](auto& op) {
          // The second step goes up by 6, from 10 to 16, where the hole ends at 18. One more at 22
          // would begin at the top of the block, z = 20, so there are two rows.
          op.SetTwoAxisPerfo({0, 1, 0}, {0, 0, 1}, 8, 6);
        })}});
}

// The calls share one set of cones, and what they tell it stays: the clearance, the hollow shape
// and the merging still hold in the last call. For that reason the calls that count on full,
// separate cones come first.
TEST_F(Settings, OfCones) {
  QORBody* const plate = Shapes::Box(f, 40, 40, 4, {0, 0, 20});
  const auto cones = Kept(advanced->CreateMultiConeSupport(f, d));
  const auto finished = Kept(advanced->CreateMultiConeSupportFillet(f, nullptr));
  // Radius 3 at the plane and 1 at the plate, as the area of the foot below confirms.
  cones->AppendBody(plate), cones->SetPlate(QORMathPlane({0, 0, 0}, QORMathK)), cones->SetConeRadii(3, 1);
  cones->SetSpacing(8);  // five rows of five from 4 on
  finished->SetConeSupport(cones);
  // Runs the operator again, so that a setting told just before takes effect, then goes back to
  // the beginning of the results and steps once to reach the first. Each call that uses it
  // therefore pays for a full run.
  const auto first = [&] { return cones->Run(), cones->BeginningResult(), cones->NextResult(), cones->GetResult(); };
  // The volume of a frustum of height 20 with radii 3 and 1: PI * 20 / 3 * (9 + 3 + 1), about 272.
  const double cone = QORPI * 20 / 3 * (9 + 3 + 1);
  // "no mesh" has to come before "mesh", which tells the sag and runs again. The finished support
  // has 25 times the volume of one cone, so the cones do not overlap. A hollow cone has no volume,
  // as it is a mere surface.
  ExpectAll({{"cone", cone, [&] { return Measures::Volume(first()); }},
             {"cones", 25, [&] { return cones->GetNumberOfResults(); }},
             {"foot", 9 * QORPI,
              [&] {
                // The foot is found by looking straight below the middle of the cone, at z = 0, so
                // it does not matter which of the 25 comes first.
                QORBody* const one = first();
                const QORMathPoint middle = Measures::Middle(one);
                return Measures::Area(Shapes::FaceAt(one, {middle[0], middle[1], 0}));
              }},
             {"finished", 25 * cone, [&] { return finished->Run(), Measures::Volume(finished->GetExactResult()); }},
             {"their number", 25, [&] { return finished->GetNbOfSupports(); }},
             {"in words", 25, [&] { return std::atoi(finished->Summary()); }},
             {"no mesh", 0, [&] { return finished->GetMeshResult() != nullptr; }},
             {"mesh", 1,
              [&] { return finished->SetOutpuMeshSAG(0.05), finished->Run(), finished->GetMeshResult() != nullptr; }},
             {"clearance", 0.5, [&] { return cones->SetClearance(0.5), Measures::Distance(first(), plate); }},
             {"hollow", 0, [&] { return cones->SetHollow(1), Measures::Volume(first()); }},
             {"merged", 1, [&] { return cones->SetMerged(1), cones->Run(), cones->GetNumberOfResults(); }},
             {"no such angle", 1,
              [&] {
                // An angle of 2 is more than a right angle, and Run refuses it with an error,
                // which is caught here. Afterwards the angle is set to 1 again, or the run in the
                // next call would fail as well.
                cones->SetOverhangAngle(2);
                const auto error = QORTry([&] { cones->Run(); });
                return cones->SetOverhangAngle(1), error != nullptr;
              }},
             {"upside down", 24.5 + 44, [&] {
                // Seen from a plane at z = 44 with the direction down, the cones start 0.5 above
                // the top of the plate, at 24.5, because the clearance still holds, and end at 44.
                // Twice the middle is the sum of both ends, 68.5.
                cones->SetPlate(QORMathPlane({0, 0, 44}, QORMathK)), cones->SetDirection({0, 0, -1});
                return 2 * Measures::Middle(first())[2];
              }}});
}

TEST_F(Settings, OfScans) {
  const auto scan = Kept(main->CreateAutoBaseScan(QORAutoBaseScan::ScanType(4)));
  QORMathPoint place;
  QORMathVector way;
  // The x of a point is also the length of its direction, so one number shows whether place and
  // direction belong together: for the second point 10 * 2 + 2 = 22. The distances are uneven, so
  // a wrong point is noticed.
  for (const double x : {1., 2., 5.}) scan->AddPoint({x, 0, 0}, {0, 0, x});
  // Closes the first row with three points. The two that follow form the second, which is counted
  // without being closed: 10 * 3 + 2 = 32. No line joins the rows, so the length is (5 - 1) + (9 -
  // 7) = 6 and not 8.
  scan->EndOfScan();
  for (const double x : {7., 9.}) scan->AddPoint({x, 0, 0}, {0, x, 0});
  // Must be made before ExpectAll, while both are alike. "copy" compares them first, and "other"
  // then adds a point to the copy alone.
  const auto copy = Kept(scan->Clone());
  ExpectAll({{"type", 4, [&] { return scan->GetType(); }},
             {"rows", 2, [&] { return scan->GetNumberOfScans(); }},
             {"points", 32, [&] { return 10 * scan->GetNumberOfPointsInScan(1) + scan->GetNumberOfPointsInScan(2); }},
             {"second of the first row", 22, [&] { return scan->GetPoint(1, 2, place, way), 10 * place[0] + way[2]; }},
             {"lines", 4 + 2, [&] { return Measures::Length(scan->CreateBody(f, d)); }},
             {"no fillet", 0, [&] { return scan->GetAsAutoFilletScan() != nullptr; }},
             {"copy", 1, [&] { return scan->IsEqualTo(copy, 1e-9); }},
             {"other", 0,
              [&] {
                // The point goes to the copy, and the scan must not get it too: if both shared
                // their points, they would still be equal.
                return copy->AddPoint({9.5, 0, 0}, {0, 0, 1}), scan->IsEqualTo(copy, 1e-9);
              }},
             {"code", 1, [&] {
                // Looks just for the given name in the written code, not for its exact form.
                QORVUXOutput code("", 3);
                return scan->GenerateCode(code, "lines"), std::strstr(code.Get(), "lines") != nullptr;
              }}});

  const auto fillet = Kept(main->CreateTopAutoFillet(f, d, box, 2, 2));
  // With the preview alone the run yields the lines along which the fillets touch the faces, which
  // are fetched next.
  fillet->SetPreviewOnly(1), fillet->Run();
  const auto tracks = Kept(fillet->GetFilletTracksPolyLines());
  // Stops the test here if there are no tracks, as the lines below use the handle.
  ASSERT_TRUE(tracks);
  EXPECT_EQ(tracks->GetType(), QORAutoFilletScan::Tracks);
  // On each face a rectangle that is shorter and narrower by 4.
  EXPECT_NEAR(Measures::Length(tracks->CreateBody(f, d)), 4 * (16 + 6 + 16 + 26 + 6 + 26), 1e-6);
}

// None of these operators is run; their written input is compared. The shapes need to be good
// enough to make the operators from, such as a plate 2 thick for the mid-surface.
TEST_F(Settings, OfOffsets) {
  QORBody *const line = Shapes::Polyline(f, {{25, 0, 0}, {25, 40, 0}}), *const plate = Shapes::Box(f, 100, 60, 2);
  ExpectRecorded(
      "mid-surface", [&] { return QORCreateAutoMidSurfaceOperator(f, d, plate); },
      [&] { return main->CreateAutoMidSurfaceOperator(f, d, plate); }, [](auto& op) { op.SetMaxThickness(5); },
      [](auto& op) { op.SetAutoMaxThickness(1); }, [](auto& op) { op.SetFlatShapeMode(1); },
      [](auto& op) { op.SetOffsetMode(1); }, [](auto& op) { op.SetComputeNonManifoldResult(1); });
  ExpectRecorded(
      "fuzzy offset", [&] { return new QORFuzzySurfaceOffsetOper(d, skin); },
      [&] { return basic->CreateFuzzySurfaceOffsetOper(d, skin); }, [](auto& op) { op.SetDeviationAllowed(0.7); },
      [](auto& op) { op.SetClientOffsetValue(5); }, [](auto& op) { op.SetOrientation(0); },
      [](auto& op) { op.SetTypeOfOperation(PolyThickSurface); }, [](auto& op) { op.SetSmoothOption(1); },
      [](auto& op) { op.SetPercentOfSuccessInFit(0.8); });
  ExpectRecorded(
      "simplification", [&] { return QORCreateFuzzyTopoSimplifyOper(f, d, skin, 1); },
      [&] { return basic->CreateFuzzyTopoSimplifyOper(f, d, skin, 1); }, [](auto& op) { op.SetDeviationAllowed(0.7); },
      [](auto& op) { op.SetRadiusValue(6); });

  // One tool serves all the operators that are made below. It is owned here and handed over as a
  // plain pointer, so it must outlive them.
  const std::unique_ptr<QORDistanceTool> side(QORCreateTopGeodesicDistanceTool(f, d, 1, nullptr));
  QORRawColldouble offsets;
  QORListPtrQORAutoParallelFallback specs;
  // The list holds the address of this object, so it has to stay in scope until the last operator
  // has been told and recorded.
  QORAutoParallelFallback spec(1, 2, 0.3);
  offsets.Append(3), offsets.Append(7), specs.Append(&spec);
  ExpectRecorded(
      "parallels", [&] { return QORCreateTopAutoParallel(f, d, skin, line, side.get()); },
      [&] { return main->CreateTopAutoParallel(f, d, skin, line, side.get()); },
      [](auto& op) { op.SetConstantOffset(5, 2); }, [&](auto& op) { op.SetListOfOffsets(offsets); },
      [&](auto& op) { op.SetListOfSpecs(specs); });
}

TEST_F(Settings, OfFlatPatterns) {
  // A line at distance 10 from the x axis, turned by a right angle: a quarter of a cylinder with
  // radius 10 and length 20, which can be laid flat without stretching.
  QORBody* const bent = Shapes::TurnedSheet(f, {{0, 10, 0}, {20, 10, 0}}, {1, 0, 0}, QORPI / 2);
  QORBody *const border = Shapes::WireOf(bent, {{10, 10, 0}}), *const line =
                                                                   Shapes::Polyline(f, {{0, 0, 0}, {20, 0, 0}});
  QORFace* const face = bent->GetFaces()[1];
  // The middle of the straight edge where the turning began; the vertex below is the end of the
  // same edge.
  QOREdge* const edge = Shapes::EdgeAt(bent, {10, 10, 0});
  QORVertex* const vertex = Shapes::VertexAt(bent, {0, 10, 0});
  const QORMathPlane plane({1, 2, 3}, {1, 0, 0}, {0, 1, 0});
  QORListPtrQOREdge edges;
  QORListPtrQORCell cells;
  QORListPtrQORBody wires, images;
  QORRawColldouble angles;
  // The lists are matched by position: one wire and its one image. The angles are used by two
  // settings, once beside the cells and once beside the wires.
  edges.Append(edge), cells.Append(edge), wires.Append(border), images.Append(line);
  angles.Append(0.1), angles.Append(0.2);
  // The interface takes one more argument than the function, here null. That both then write the
  // same record before any setting is the first thing that ExpectRecorded checks.
  ExpectRecorded(
      "unfold", [&] { return QORCreateTopFrFShellUnfold(f, d, bent); },
      [&] { return basic->CreateTopFrFShellUnfold(f, d, bent, nullptr); }, [&](auto& op) { op.SetEdgesToTear(edges); },
      [&](auto& op) { op.SetInitialLocation(&plane, face); }, [&](auto& op) { op.SetInitialLocation(border); },
      [&](auto& op) { op.SetInitialLocation(vertex, edge, face); }, [&](auto& op) { op.SetTargetLocation(&plane); },
      [](auto& op) { op.SetJournalOptions(1, QORVUXJournal::Subdivision); },
      [&](auto& op) { op.SetCellsToFix(cells, &angles); },
      [&](auto& op) { op.SetWireImages(wires, images, angles, nullptr); },
      [](auto& op) { op.SetFittingWithAddedPoints(); }, [](auto& op) { op.SetForceMappingFunctionComputation(1); },
      [](auto& op) { op.SetCreateUnfoldedShellTrackingAttribute(1); }, [](auto& op) { op.SetARAPMode(2); });

  // The distance from the axis falls from 1000 to 800 over a length of 5000, so this is a quarter
  // of a slender cone.
  QORBody* const plating = Shapes::TurnedSheet(f, {{0, 1000, 0}, {5000, 800, 0}}, {1, 0, 0}, QORPI / 2);
  ExpectRecorded(
      "plating", [&] { return QORCreateTopShellExpansion(f, d, plating); },
      [&] { return basic->CreateTopShellExpansion(f, d, plating); },
      [](auto& op) {
        // The origin, the vector and the normal below use the numbers 1 to 9, each once, so
        // neither a swap of the three nor one of their coordinates goes unseen.
        op.SetReferenceOrigin({1, 2, 3});
      },
      [](auto& op) {
        op.SetReferenceVector({4, 5, 6});
      },
      [](auto& op) {
        op.SetSymmetryNormal({7, 8, 9});
      },
      [](auto& op) { op.SetAttachMeshAttributes(); }, [](auto& op) { op.SetTransferTolerance(0.3); },
      [&](auto& op) { op.SetBodiesToTransfer(wires, nullptr); }, [](auto& op) { op.SetShellExpansionMode(2); });

  // The operators get the plain pointer, and the law stays owned here until the test ends.
  const std::unique_ptr<QORUnFoldedAeroReportLaw> law(
      QORCreateUnFoldedAeroIsotopologicalReportLaw(f, nullptr, line, line));
  // Supports, curves and the body are told by both makers, so they are already in the record of
  // the untold operator. What changes it afterwards is the setting alone.
  const auto complete = [&](auto& op) {
    op.SetSurfSupports(skin, wall), op.SetRefCurves(line, line), op.SetBodyToTransform(border);
  };
  ExpectRecorded(
      "flange",
      [&] {
        // The type comes from the maker, and complete() returns nothing, so the comma gives back
        // the operator after it has been told its inputs.
        auto* const made = QORCreateTopUnFoldedAeroOperator(f, d);
        return complete(*made), made;
      },
      [&] {
        auto* const made = basic->CreateTopUnFoldedAeroOperator(f, d);
        return complete(*made), made;
      },
      [](auto& op) { op.SetActivateMapping(1); }, [](auto& op) { op.SetDistanceToProject(5); },
      [](auto& op) { op.SetActivateTopoMap(1); }, [](auto& op) { op.SetActivateC1Check(0); },
      [&](auto& op) { op.SetReportLaw(law.get()); }, [&](auto& op) { op.SetInitPoints(line, border); });
}

TEST_F(Settings, OfAnalyses) {
  // The function takes the address of the data where the interface takes a reference, so the two
  // makers differ here by an ampersand.
  ExpectRecorded(
      "walls", [&] { return QORCreateTopWallThickness3D(f, &d, box); },
      [&] { return main->CreateTopWallThickness3D(f, d, box); }, [](auto& op) { op.UseNormalRayMethod(); },
      [](auto& op) { op.SetTessellationSettings(0.1, 7); }, [](auto& op) { op.DoGlobalAnalysis(0.2, 8); });
  const auto walls = Kept(main->CreateTopWallThickness3D(f, d, box));
  // Starts with the other method, so that a getter that leaves the variable alone fails.
  auto method = QORTopWallThickness3D::SphereMethod;
  walls->UseNormalRayMethod(), walls->GetMethod(method);
  EXPECT_EQ(method, QORTopWallThickness3D::NormalRayMethod);

  // A copy with faces of its own. One face of the box is mapped to two faces of the copy, so the
  // lists differ in length and in body, and a swap changes the record.
  QORBody* const again = Shapes::Copy(f, box);
  QORListPtrQORFace one, two;
  one.Append(box->GetFaces()[1]), two.Append(again->GetFaces()[2]), two.Append(again->GetFaces()[3]);
  ExpectRecorded(
      "similar faces", [&] { return QORCreateTopFacesMapInSimilarBodies(f, &d, box, again); },
      [&] { return main->CreateTopFacesMapInSimilarBodies(f, d, box, again); },
      [&](auto& op) { op.AddOneMapping(one, two); });

  // The connection is itself made through the interface, and the same one is handed to the
  // operator and to its interface.
  const auto link = Kept(main->CreateMLOLayerConnection(5, 6));
  ExpectRecorded(
      "layers", [&] { return QORCreateMultiLayerOffsetOpe(f, d, skin); },
      [&] { return main->CreateMultiLayerOffsetOpe(f, d, skin); }, [&](auto& op) { op.AppendLayerConnection(*link); });
  // The two kinds of entries differ in body, in name and in the offset that just the second has,
  // so one cannot be recorded as the other.
  ExpectRecorded(
      "check of layers", [&] { return QORCreateCheckLayersOpe(f, d); },
      [&] { return main->CreateCheckLayersOpe(f, d); }, [&](auto& op) { op.AddLayerIntersections(skin, "A"); },
      [&](auto& op) { op.AddLayerOffsetability(wall, "B", 1.5); });
}

}  // namespace
