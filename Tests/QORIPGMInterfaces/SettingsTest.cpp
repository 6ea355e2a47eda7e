// What operators and records are told through their interfaces comes back as it was told. Settings of one type have
// different values, so that none can take the place of another.
#include <gtest/gtest.h>

#include <memory>

#include "Calls.h"
#include "Maths/Boxes.h"
#include "QORIPGMBuilders.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

struct Settings : testing::Test, OneRun {
  QORVar<QORIPGMHalvexItfBldr> main = QORFindBuilder<QORIPGMHalvexItfBldr>();
  QORVar<QORIPGMHalvexBasicItfBldr> basic = QORFindBuilder<QORIPGMHalvexBasicItfBldr>();
  QORVar<QORIPGMBrantGMAdvItfBldr> advanced = QORFindBuilder<QORIPGMBrantGMAdvItfBldr>();
  QORVar<QORIPGMTopologicalOpeGMAdvItfBldr> topological = QORFindBuilder<QORIPGMTopologicalOpeGMAdvItfBldr>();
  QORGeoFactory* const f = &factory;
  const QORTopData& d = data;
  QORBody* const box = Shapes::Box(f, 20, 10, 30);
  QORBody* const skin = Shapes::Sheet(f, {0, 0, 0}, {50, 0, 0}, {0, 40, 0});
  QORBody* const wall = Shapes::Sheet(f, {0, 0, 0}, {50, 0, 0}, {0, 0, 40});

  QORListPtrQORFace Faces(int iCount) {
    QORListPtrQORFace faces;
    for (int i = 1; i <= iCount; i++) faces.Append(box->GetFaces()[i]);
    return faces;
  }
};

/// In a handle that alone counts it.
template <class Interface>
QORVar<Interface> Kept(Interface* iMade) {
  const QORVar<Interface> handle(iMade);
  if (iMade) iMade->Release();
  return handle;
}

TEST_F(Settings, OfAPositionForPrinting) {
  const auto setup = Kept(advanced->CreatePrintSetup(f, nullptr));
  setup->SetVolume({{0, 0, 0}, {100, 200, 300}});
  setup->SetPlate(QORMathPlane({0, 0, 7}, {1, 0, 0}, {0, 1, 0}));
  setup->SetDirection({0, 0, -1}), setup->SetFixedAxis({0, 1, 0});
  setup->SetOverhangAngle(1), setup->SetLayerHeight(2), setup->SetClearance(3), setup->SetPartSpacing(4);
  setup->SetMinHeight(5), setup->SetMaxHeight(1, 6), setup->SetSupportDensity(7), setup->SetSupportOffset(8);
  setup->SetHeightWeight(9), setup->SetSupportWeight(10), setup->SetAreaWeight(11), setup->SetVolumeWeight(12);
  setup->SetAngleStep(13), setup->SetMaxPositions(14), setup->SetMeshSag(15), setup->SetTolerance(16);
  setup->SetScore(17), setup->SetStatus(18);
  setup->SetFixedFaces(Faces(1)), setup->SetForbiddenFaces(Faces(2));
  setup->SetTransformation(QORMathTransformation(QORMath3x3Matrix(), {19, 0, 0}));
  setup->SetProgress(std::make_unique<QORVUXProgressBar>());
  setup->Reserved();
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

TEST_F(Settings, OfLayers) {
  QORRawCollint ids, foundIds;
  QORRawColldouble offsets, foundOffsets;
  for (const int id : {3, 4}) ids.Append(id), offsets.Append(id / 10.);
  QORUnicodeString name;
  const auto face = Kept(main->CreateMLOFaceLayeringInfo(skin->GetFaces()[1], ids, offsets, 1, 1, 0));
  const auto link = Kept(main->CreateMLOLayerConnection(5, 6));
  const auto layer = Kept(main->CreateMLOLayerInfoForMLR(7, "Outer", 0.5, 1, 0));
  const auto info = Kept(main->CreateMLOLayerInfo(skin, "Inner", 1.5));
  const auto errors = Kept(main->CreateBuildErrorBodyOption());
  const auto checks = Kept(main->CreateKQICheckOption());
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
                return errors->GetBuildIntersectionBody()
                           ? -1
                           : (errors->SetBuildIntersectionBody(), errors->GetBuildIntersectionBody());
              }},
             {"checks that are left out", 1010, [&] {
                checks->Parser("NoTopology|NoIntersection");
                return 1000 * checks->NoTopologyCheck() + 100 * checks->NoCrackCheck() +
                       10 * checks->NoIntersectionCheck() + checks->NoOffsetabilityCheck();
              }}});
}

TEST_F(Settings, OfShapesRoundABody) {
  const auto envelope = advanced->CreateMaxTurningEnvelop(box, d);
  const auto lowest = advanced->CreateLowestLine(box, d);
  const auto ribs = Kept(advanced->CreateRibsBossesAnalyserOper(box, d));
  QORBody* const sheet = Shapes::Sheet(f, {5, -5, 15}, {10, 0, 0}, {0, 20, 0});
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
       {"faces at its first side", 1,
        [&] {
          QORListPtrQORFace first, second;
          return slot->GetOffsetMappings(sheet->GetFaces()[1], first, second), first.Size() * second.Size();
        }},
       {"all faces left some", S_OK, [&] { return double(slot->CheckOutputOffsetMappings()); }},
       {"cells that could not be treated", 0, [&] {
          QORListPtrQORCell cells;
          QORRawCollint dimensions;
          slot->GetTrickyCellsToThick(cells, dimensions), slot->GetTrickyCellsToTrim(cells, dimensions);
          return cells.Size() + dimensions.Size();
        }}});
}

TEST_F(Settings, OfABentSheet) {
  const auto flange = Kept(basic->CreateTopUnFoldedAeroOperator(f, d));
  QORBody *const bend = Shapes::Polyline(f, {{0, 0, 0}, {50, 0, 0}}), *const other =
                                                                          Shapes::Polyline(f, {{0, 1, 0}, {50, 1, 0}});
  QORBody *first = nullptr, *second = nullptr;
  const auto are = [&](QORBody* one, QORBody* two) { return first == one && second == two; };
  QORRawColldouble angles, places, foundAngles, foundPlaces;
  angles.Append(0.1), places.Append(0.2);
  flange->SetSurfSupports(skin, wall), flange->SetRefCurves(bend, other), flange->SetSpnCurves(other, bend);
  flange->SetMAPVectors({0, 0, 1}, {0, 1, 0}), flange->SetShellStart(wall), flange->SetShellTarget(skin);
  flange->SetWhichSens(2), flange->SetBodyToTransform(bend), flange->SetCompensation(1, angles, places);
  ExpectAll(
      {{"supports", 1, [&] { return flange->GetSurfSupports(first, second), are(skin, wall); }},
       {"bend lines", 1, [&] { return flange->GetRefCurves(first, second), are(bend, other); }},
       {"spines", 1, [&] { return flange->GetSpnCurves(first, second), are(other, bend); }},
       {"directions", 11,
        [&] {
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
       {"all at once", 1, [&] {
          QORPGMUnFoldedAeroDataTransfo *const given = basic->CreateUnFoldedAeroDataTransfo(d), *found = nullptr;
          flange->SetDataTransfo(given), flange->GetDataTransfo(found);  // it takes them over
          return found == given;
        }}});
}

}  // namespace
