// OCCT never ends where it is to cross two splines of this part that touch.
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "Base/System.h"
#include "Maths/Boxes.h"
#include "Operators/Draft.h"
#include "QORTopAutoDraft.h"
#include "Support/Combined.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

std::string PathOf(const char* iName) {
  for (const std::string& part : Parts::List())
    if (part.find(iName) != std::string::npos) return part;
  return {};
}

/// Pulled along its thinnest side or one of the next two, on a parting plane at a share of its height. Null where there
/// is no such part.
QORTopAutoDraft* DraftOfRealPart(OneRun& ioRun, const char* iName, double iAngle, int iSide = 0, double iShare = 0) {
  const std::string path = PathOf(iName);
  if (path.empty()) return nullptr;
  QORBody* const part = Parts::Read(&ioRun.factory, path);
  QORMathBox box;
  part->GetBox(box);
  const QORMathVector size = box.GetHigh() - box.GetLow();
  const int thinnest = size[0] < size[1] ? (size[0] < size[2] ? 0 : 2) : (size[1] < size[2] ? 1 : 2);
  const int along = (thinnest + iSide) % 3;
  const QORMathVector up(along == 0, along == 1, along == 2), one(along == 2, along == 0, along == 1), other = up ^ one;
  const double reach = size.Norm();
  QORTopAutoDraft* const draft =
      QORCreateTopAutoDraft(&ioRun.factory, &ioRun.data, part, iAngle, up, QORTopAutoDraft::Add);
  draft->SetPartingBody(Shapes::Plate(
      &ioRun.factory, box.GetLow() + size * .5 - up * ((.5 - iShare) * size[along]) - one * reach - other * reach,
      one * (2 * reach), other * (2 * reach)));
  return draft;
}

/// Of the faces that are to be inclined and are not.
double WallAreaOf(QORBody* iBody, const QORMathDirection& iPulling, double iDegrees) {
  const double sine = std::sin(iDegrees * M_PI / 180);
  const QORListPtrQORFace faces = iBody->GetFaces();
  const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(iBody, faces, iPulling);
  double area = 0;
  for (int i = 1; i <= faces.Size(); i++)
    if (slopes[i - 1].IsWall(sine) && !slopes[i - 1].FromBelow().IsInclined(sine)) area += Measures::Area(faces[i]);
  return area;
}

/// Of steep faces that look down.
double AreaHangingOver(QORBody* iBody, const QORMathDirection& iPulling) {
  constexpr double kFlat = .5;
  const QORListPtrQORFace faces = iBody->GetFaces();
  const std::vector<QORFaceSlopes> slopes = QORMeasureSlopes(iBody, faces, iPulling);
  double area = 0;
  for (int i = 1; i <= faces.Size(); i++)
    if (slopes[i - 1].most < -1e-3 && slopes[i - 1].least > -kFlat) area += Measures::Area(faces[i]);
  return area;
}

}  // namespace

TEST(AutoDraft, EndsWhereACutDoesNot) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1272", 3);
  if (!draft) GTEST_SKIP() << "no such part here";
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
}

/// What is left of this part on one side of its middle has walls that fold. To tell what of them stays, all faces are
/// crossed, and two of these touch.
TEST(AutoDraft, EndsWhereFoldedWallsTouch) {
  const std::string path = PathOf("printed42");
  if (path.empty()) GTEST_SKIP() << "no such part here";
  OneRun run;
  QORBody* const part = Parts::Read(&run.factory, path);
  QORMathBox box;
  part->GetBox(box);
  const QORMathVector size = box.GetHigh() - box.GetLow();
  QORBody* const half = Shapes::Combined(&run.factory, 2, part,
                                         Shapes::Box(&run.factory, size[0], 2 * size[1], 2 * size[2],
                                                     box.GetLow() + QORMathVector(size[0], -size[1], -size[2]) * .5));
  EXPECT_TRUE(Measures::IsValid(
      run.Result(QORCreateTopAutoDraft(&run.factory, &run.data, half, 2, {0, 0, 1}, QORTopAutoDraft::Add))));
}

/// Where its walls hang, steep faces are divided along lines that end on free-form ones. More loosely than the model
/// resolves OCCT takes half a minute to cross each of these.
TEST(AutoDraft, EndsSoonWhereLinesMeetFreeForms) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "printed34", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  QORVUXActivateDebug(nullptr);  // else the variable means nothing
  setenv("QORAutoDraftOnlyZones", "1", 1);
  const std::clock_t start = std::clock();
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 60);
  unsetenv("QORAutoDraftOnlyZones");
}

/// Walls beside a thread hang from borders with hundreds of spans. To cross two of their surfaces takes six seconds,
/// and there are dozens.
TEST(AutoDraft, EndsSoonBesideAThread) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1187", 2, 0, .5);
  if (!draft) GTEST_SKIP() << "no such part here";
  const std::clock_t start = std::clock();
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 60);
}

/// The walls above the parting get no more time than their share of all.
TEST(AutoDraft, HalfOfAPartTakesHalfOfTheTime) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1158", 2, 2, .5);
  if (!draft) GTEST_SKIP() << "no such part here";
  const std::clock_t start = std::clock();
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 30);
}

/// A lower line for its walls would save some matter, but what rises higher holds the thread of its neck: to cut that
/// twice took half a minute.
TEST(AutoDraft, EndsSoonWhereAThreadRisesHigher) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "bottle_1", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  const std::clock_t start = std::clock();
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 15);
}

/// Faces that stay beside turned walls ended more than half a millimetre beside their corner, which tolerances hid. The
/// border of the next one crossed itself.
TEST(AutoDraft, EdgesEndInTheirCorners) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "printed45", 2, 2, .5);
  if (!draft) GTEST_SKIP() << "no such part here";
  EXPECT_TRUE(Measures::CanBeMeshed(run.Result(draft), .3));
}

/// It has hardly any wall, but round faces that are too steep. A way that left these alone seemed to leave the least,
/// and nothing was drafted.
TEST(AutoDraft, RoundFacesCountWhereThereAreNoWalls) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "designed06", 2, 1);
  if (!draft) GTEST_SKIP() << "no such part here";
  QORBody* const drafted = run.Result(draft);
  EXPECT_TRUE(Measures::IsValid(drafted));
  constexpr double kPart = 450.8;  // mm³
  EXPECT_GT(Measures::Volume(drafted), 1.001 * kPart);
}

/// Once its faces were merged, their edges lay in the parting, and that was said not to cut the part.
TEST(AutoDraft, PartsWhatMergedFacesHide) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "printed26", 2, 2, .5);
  if (!draft) GTEST_SKIP() << "no such part here";
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
}

/// Its halves meet in a face that the union did not find: a part in two pieces was said to be drafted.
TEST(AutoDraft, IsInOnePieceOrRefused) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "printed27", 2, 0, .5);
  if (!draft) GTEST_SKIP() << "no such part here";
  const bool isRefused = QORTry([&] { run.Result(draft); }) != nullptr;
  EXPECT_TRUE(isRefused || draft->GetResult()->GetNbDomains() == 1);
}

/// A face of it was divided beside a round one, which left a sliver that nobody could mesh.
TEST(AutoDraft, LeavesNoSliverWhereWallsHang) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1260", 3);
  if (!draft) GTEST_SKIP() << "no such part here";
  EXPECT_TRUE(Measures::CanBeMeshed(run.Result(draft), .05));
}

/// 18 of its walls go on smoothly in each other, nearly half of the area. Corners where some of them end on free-form
/// faces kept them all.
TEST(AutoDraft, WallsInTheWayKeepNoOthersUpright) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1260", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  const QORMathDirection up(0, 0, 1);
  const double before = WallAreaOf(Parts::Read(&run.factory, PathOf("machine-1260")), up, 2);
  EXPECT_LT(WallAreaOf(run.Result(draft), up, 2), before / 6);
}

/// Two of its walls can only get wedges. The first one was counted for four times what it takes, which left no time for
/// the second one.
TEST(AutoDraft, WedgesCountForWhatTheyTake) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "printed33", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  const QORMathDirection up(0, 1, 0);
  const double before = WallAreaOf(Parts::Read(&run.factory, PathOf("printed33")), up, 2);
  EXPECT_LT(WallAreaOf(run.Result(draft), up, 2), before / 50);
}

/// Some faces of its pins hang over, and get new ones. Another way, which leaves them as they are, seemed to leave
/// less, and took the place of that one.
TEST(AutoDraft, WallsThatHangOverCountInEachWay) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "SOT_96_1", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  const double before = AreaHangingOver(Parts::Read(&run.factory, PathOf("SOT_96_1")), {0, 0, 1});
  EXPECT_GT(before, 0);
  EXPECT_LT(AreaHangingOver(run.Result(draft), {0, 0, 1}), before / 2);
}

/// Its large walls cannot turn, and to hang them is beyond the budget: the first reason alone is half the truth.
TEST(AutoDraft, TellsWhereItHasGivenUp) {
  OneRun run;
  QORTopAutoDraft* const draft = DraftOfRealPart(run, "machine-1320", 2);
  if (!draft) GTEST_SKIP() << "no such part here";
  EXPECT_TRUE(Measures::IsValid(run.Result(draft)));
  const std::unique_ptr<QORTopOpInError> warning(draft->GetWarning());
  ASSERT_TRUE(warning);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  std::string told;
  for (QORVUXDiagnosis* message : messages) told += message->GetMessageText().CastToCharPtr(), message->Release();
  EXPECT_NE(told.find("to look for another way would take too long"), std::string::npos) << told;
}
