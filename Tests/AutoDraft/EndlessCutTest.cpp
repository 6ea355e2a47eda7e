// OCCT never ends where it is to cross two splines of this part that touch.
#include <gtest/gtest.h>

#include "Maths/Boxes.h"
#include "QORTopAutoDraft.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

TEST(AutoDraft, EndsWhereACutDoesNot) {
  std::string path;
  for (const std::string& part : Parts::List())
    if (part.find("machine-1272") != std::string::npos) path = part;
  if (path.empty()) GTEST_SKIP() << "no such part here";
  OneRun run;
  QORBody* const part = Parts::Read(&run.factory, path);
  QORMathBox box;
  part->GetBox(box);
  const QORMathVector size = box.GetHigh() - box.GetLow();
  const int thinnest = size[0] < size[1] ? (size[0] < size[2] ? 0 : 2) : (size[1] < size[2] ? 1 : 2);
  const QORMathVector up(thinnest == 0, thinnest == 1, thinnest == 2), one(thinnest == 2, thinnest == 0, thinnest == 1),
      other = up ^ one;
  const double reach = size.Norm();
  QORTopAutoDraft* const draft = QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, up, QORTopAutoDraft::Add);
  draft->SetPartingBody(
      Shapes::Plate(&run.factory, box.GetLow() + size * .5 - up * (.5 * size[thinnest]) - one * reach - other * reach,
                    one * (2 * reach), other * (2 * reach)));
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
}
