// Walls that a small detail keeps from being inclined as a whole.
#include <gtest/gtest.h>

#include <cmath>

#include "Maths/Boxes.h"
#include "Operators/Draft.h"
#include "Operators/Simplify.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"

/// A thin frame whose clips are rounded all over: their roots cannot go with the walls. All else is inclined, and what
/// stays upright is what stands near them.
TEST(WallDraft, ClipsStayUprightAndTheirWallsDoNot) {
  std::string path;
  for (const std::string& part : Parts::List())
    if (part.find("printed34") != std::string::npos) path = part;
  if (path.empty()) GTEST_SKIP() << "no such part here";
  OneRun run;
  QORTopSimplify simplify(&run.factory, QORTopData(), Parts::Read(&run.factory, path));
  simplify.Run();
  QORBody* const part = simplify.GetResult();
  const QORMathDirection up(0, 0, 1);
  QORWallDraft draft(&run.factory, run.data, part, up, 2, QORWallDraft::Add);
  draft.Run();
  QORBody* const drafted = draft.GetResult();
  ASSERT_TRUE(drafted);
  EXPECT_TRUE(Measures::IsValid(drafted));
  EXPECT_TRUE(JournalIsComplete({part}, drafted, &run.journal));
  const auto areaUpright = [&](QORBody* iBody) {
    const QORListPtrQORFace faces = iBody->GetFaces();
    const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(iBody, faces, up);
    double area = 0;
    for (int i = 1; i <= faces.Size(); i++)
      if (std::max(std::abs(slopes[i - 1].least), std::abs(slopes[i - 1].most)) < 1e-3)
        area += Measures::Area(faces[i]);
    return area;
  };
  EXPECT_LT(areaUpright(drafted), 0.2 * areaUpright(part));
}
