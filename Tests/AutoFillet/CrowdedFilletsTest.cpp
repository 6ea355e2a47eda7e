#include <gtest/gtest.h>

#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Check.h"
#include "QORTopAutoFillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

// Between a slot and the border of a plate 0.46 thick there is room for one fillet of 0.15, not for two. What is left
// of the corners of the plate is so small that fillets which stop before their ends reach into each other: one of them
// is given up and named.
TEST(AutoFillet, FilletsThatStopDoNotCross) {
  OneRun run;
  const std::unique_ptr<QORTopOperator> cut(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, Shapes::Box(&run.factory, 20, 12.6, 0.46),
                             Shapes::Box(&run.factory, 1, 8, 5, {0.15, 2.3, -1})));
  cut->Run();
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, cut->GetResult(), 0.15, 0.15);
  QORBody* const rounded = run.Result(fillet);
  const std::unique_ptr<QORCheckerBody> check(QORCreateBodyChecker(&run.factory, QORTopData(), rounded));
  check->Run();
  EXPECT_TRUE(check->GetLogicalResult());
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({cut->GetResult()}, rounded, &run.journal));
  EXPECT_TRUE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
}

// Three chamfers and a facet cut off a corner of a box, all so small that a ball passes them. The facet is to stay.
TEST(AutoFillet, ASmallFaceToKeepStays) {
  for (const bool keeps : {false, true}) {
    OneRun run;
    QORBody* solid = Shapes::Box(&run.factory, 20, 30, 10);
    const std::pair<QORMathVector, QORMathPoint> planes[] = {{{1, 1, 0}, {19.8, 29.8, 0}},
                                                             {{1, 0, 1}, {19.8, 0, 9.8}},
                                                             {{0, 1, 1}, {0, 29.8, 9.8}},
                                                             {{1, 1, 1}, {19.7, 29.7, 9.8}}};
    for (const auto& [out, on] : planes) {
      QORMathVector u = out ^ QORMathVector(1, 2, 4), v = out ^ u;
      u = u * (80 / u.Norm()), v = v * (80 / v.Norm());
      const std::unique_ptr<QORTopOperator> trim(QORPGMCreateDynBoolean(
          &run.factory, QORTopData(), 2, solid,
          Shapes::Bar(&run.factory, {on + u + v, on - u + v, on - u - v, on + u - v}, out * -60)));
      trim->Run();
      solid = trim->GetResult();
    }
    QORFace* const facet = Shapes::FaceAt(solid, {19.7, 29.7, 9.8});
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, solid, 1, 1);
    if (keeps) fillet->AddKeepFace(facet);
    QORBody* const rounded = run.Result(fillet);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_EQ(Measures::Distance(rounded, {19.7, 29.7, 9.8}) < 1e-6, keeps);
  }
}
