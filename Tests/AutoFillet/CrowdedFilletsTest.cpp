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
