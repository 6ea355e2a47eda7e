#include "Operators/Assemble.h"
#include "QORFilletWithBlend.h"
#include "QORTopAutoFillet.h"
#include "QORTopAutoFilletOnPlies.h"
#include "QORTopFilletAssistant.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"AutoFillet",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const bracket = Shapes::LBracket(factory);
       QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(factory, data, bracket, 0.5, 1);
       fillet->AddKeepFace(Shapes::FaceAt(bracket, {20, 10, 0}));
       return fillet;
     }},
    {"AutoFilletWithParting",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const bracket = Shapes::LBracket(factory);
       QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(factory, data, bracket, 0.5, 1);
       const std::unique_ptr<QORPGMTopAutoFilletParting> parting(
           QORCreateTopAutoFilletCrossParting(Shapes::Plate(factory, {-5, -5, -5}, {0, 30, 0}, {60, 0, 60})));
       fillet->AddPartingElement(parting.get());
       return fillet;
     }},
    {"AutoFilletInSteps",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       return QORCreateTopMetaAutoFillet(factory, data, Shapes::RampWithPost(factory), 0.2, 0.3);
     }},
    {"FilletOnPlies",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const bracket = Shapes::LBracket(factory);
       const double radii[] = {0.4, 0.6};
       QORListPtrQORFace keep;
       keep.Append(Shapes::FaceAt(bracket, {20, 10, 0}));
       return QORCreateTopAutoFilletOnPlies(factory, data, bracket, radii, radii, keep);
     }},
    {"FilletWithBlend",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORListPtrQORBody sheets;
       sheets.Append(Shapes::Plate(factory, {0, 0, 0}, {20, 0, 0}, {0, 10, 0}));
       sheets.Append(Shapes::Plate(factory, {0, 0, 10}, {20, 0, 0}, {0, 0, -10}));
       const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(factory, QORTopData(), sheets));
       assemble->Run();
       QORListPtrQOREdge edges;
       edges.Append(Shapes::EdgeAt(assemble->GetResult(), {10, 0, 0}));
       return QORCreateFilletWithBlend(factory, data, assemble->GetResult(), edges, 2);
     }},
};
