/*
 * Lists named cases, each with a function that builds an operator, ready to run, from a given
 * factory and data. Three of them start from the same laminate with a dropped ply and feed its
 * skin to the offset, topology and transition zone operators; the fourth samples a plain box. The
 * functions do not run what they build.
 */
#include "Laminates.h"
#include "QORMLOSamplingPilotOpe.h"
#include "QORMultiLayerTopoBuilderOpe.h"
#include "QORTopTransitionZoneOpe.h"
#include "Support/RecordedCase.h"

namespace {

/// A plate in two halves with a wall at its end. The second of three plies ends in the middle of the plate.
TestLaminate DroppedPly(QORGeoFactory* iFactory) {
  TestLaminate laminate(TestLaminate::Join(iFactory, {Shapes::Sheet(iFactory, {0, 0, 0}, {80, 0, 0}, {0, 60, 0}),
                                                      Shapes::Sheet(iFactory, {80, 0, 0}, {80, 0, 0}, {0, 60, 0}),
                                                      Shapes::Sheet(iFactory, {0, 0, 0}, {0, 60, 0}, {0, 0, 50})}));
  // The offsets are steps from one layer to the next. Layer 3 lies 0 + 1 + 1 = 2 above this half
  // and only 1 above the next, so it has to come down by 1 at x = 80.
  laminate.Lay({1, 2, 3}, {0, 1, 1}, Shapes::FaceAt(laminate.skin, {40, 30, 0}));
  laminate.Lay({1, 3}, {0, 1}, Shapes::FaceAt(laminate.skin, {120, 30, 0}));
  laminate.Lay({1, 2, 3}, {0, 1, 1}, Shapes::FaceAt(laminate.skin, {0, 30, 25}));
  return laminate;
}

const RecordedCase cases[] = {
    {"LayersOverDroppedPly",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       const TestLaminate laminate = DroppedPly(factory);
       // The raw pointer passes ownership to the caller, as the owning pointer from On ends with
       // this function.
       return laminate.On(QORCreateMultiLayerOffsetOpe(factory, data, laminate.skin)).release();
     }},
    {"LayersTopology",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       const TestLaminate laminate = DroppedPly(factory);
       return laminate.On(QORCreateMultiLayerTopoBuilderOpe(factory, data, laminate.skin)).release();
     }},
    {"LayerTransitionZone",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const layer = DroppedPly(factory).skin;
       QORTopTransitionZoneOpe* const zones = QORCreateTopTransitionZoneOpe(factory, data, layer);
       QORListPtrQORFace faces;
       QORListPtrQOREdge edges;
       // The edge at x = 80 bounds the picked half, which reaches from there to x = 160.
       faces.Append(Shapes::FaceAt(layer, {120, 30, 0})), edges.Append(Shapes::EdgeAt(layer, {80, 30, 0}));
       zones->Append(faces, edges, 20, QORMLVerticalZone);
       return zones;
     }},
    {"LayerSampling",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       auto* const pilot = QORCreateMLOSamplingPilotOpe(factory, data);
       const QORMLOLayerInfo layer(Shapes::Box(factory, 100, 60, 20), "Outer", 1.5);
       pilot->AddLayer(&layer);
       return pilot;
     }},
};

}  // namespace
