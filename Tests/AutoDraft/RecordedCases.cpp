/*
 * A table of named cases, each with a function that builds its part in the given factory and
 * returns an auto draft that is set up but neither run nor deleted here.
 */
#include "QORTopAutoDraft.h"
#include "Support/RecordedCase.h"
#include "Support/Shapes.h"

static const RecordedCase cases[] = {
    {"AutoDraftOnParting",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORBody* const bracket = Shapes::LBracket(factory);
       QORTopAutoDraft* const draft =
           QORCreateTopQWTAutoDraft(factory, &data, bracket, 2, QORMathDirection(0, 0, 1), QORTopAutoDraft::Add);
       // Level at z = 2, square to the pull, and reaching from -50 to 50 in x and y.
       draft->SetPartingBody(Shapes::Plate(factory, {-50, -50, 2}, {100, 0, 0}, {0, 100, 0}));
       // The point picks a face of the same body that the draft was given, 18 above the parting.
       draft->AddKeepFace(Shapes::FaceAt(bracket, {0, 10, 20}));
       return draft;
     }},
    {"AutoDraftPreview",
     [](QORGeoFactory* factory, const QORTopData& data) -> QORTopOperator* {
       QORTopAutoDraft* const draft = QORCreateTopQWTAutoDraft(factory, &data, Shapes::RibbedPlate(factory), 3,
                                                               QORMathDirection(0, 0, 1), QORTopAutoDraft::Remove);
       draft->SetPreviewOnly(1);
       return draft;
     }},
};
