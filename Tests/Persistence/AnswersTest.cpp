// What small tools of runs, records and names tell.
#include <gtest/gtest.h>

#include "Base/Stream.h"
#include "Operators/Offset.h"
#include "Operators/Primitives.h"
#include "Persistence/PersistentBodyTools.h"
#include "Persistence/PersistentOperator.h"
#include "Persistence/RunContext.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

// An operator whose run does nothing and returns 0, so that inputs and run context can be tested
// without any geometry being computed.
struct Idle : QORPersistentExtTopOperator {
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  int RunPersistentOperator() override { return 0; }
};

}  // namespace

TEST(PersistentOperator, TakesInputsOfItsFactoryOnly) {
  QORGeoFactory factory, other;
  QORBody* const box = Shapes::Box(&factory, 1, 1, 1);
  auto* const idle = new Idle(&factory, nullptr);
  const QORPersistentOperator owner(&factory, QORTopData(), idle);
  QORPersistentBody* named = nullptr;
  EXPECT_TRUE(idle->AppendInputBody(box, 0, named));
  ASSERT_TRUE(named);
  EXPECT_EQ(named->GetBody(), box);
  EXPECT_EQ(idle->GetInputBody(0), box);
  // This box lives in the other factory and must be refused. As named still points to the body of
  // the first input, the null expected next shows that a refusal resets it and does not just leave
  // it alone.
  EXPECT_FALSE(idle->AppendInputBody(Shapes::Box(&other, 1, 1, 1), 0, named));
  EXPECT_EQ(named, nullptr);
  // The refused box has left no entry behind, and asking past the last input gives null.
  EXPECT_EQ(idle->GetInputBody(1), nullptr);

  // A context that ends before its operator leaves it a new one.
  QORkyvContext* context = idle->GetRunContext();
  // The pointer is passed by reference and comes back null, so the context cannot be used through
  // it afterwards.
  idle->DeleteContextWithCheck(context);
  EXPECT_EQ(context, nullptr);
  EXPECT_EQ(idle->GetRunContext()->GetChain(0), nullptr);
}

TEST(PersistentOperator, OldResultsComeFromTheBodiesThatCarryThem) {
  QORGeoFactory factory;
  QORBody *const before = Shapes::Box(&factory, 1, 1, 1), *const result = Shapes::Box(&factory, 2, 2, 2);
  QORVUXJournalList journal;
  QORListPtrQORGeometry first, last;
  first.Append(Shapes::FaceAt(before, {.5, .5, 1}));
  last.Append(Shapes::FaceAt(result, {1, 1, 2}));
  journal.Report(QORVUXJournal::Modification, first, last);
  auto* const context = new QORContextForFastRunAdapt;
  // This transfer has to come before the attribute is put on the body: it shows that a body
  // without one leaves the old result null. The same call succeeds below once the attribute is
  // there.
  context->GetFastRunData()->TransferFastRunAttribute(result);
  EXPECT_EQ(context->GetOldResult(), nullptr) << "it carries none";
  result->PutAttribute(new QORFastRunAttributeForInternalOperator(before, &journal));
  context->GetFastRunData()->TransferFastRunAttribute(result);
  EXPECT_EQ(context->GetOldResult(), result);
  ASSERT_TRUE(context->GetOldJournal());
  QORListPtrQORGeometry images;
  // FindLasts goes from a former cell to what became of it. The top of the small box must lead to
  // the top of the large one, which shows that the journal came along with the result.
  context->GetOldJournal()->FindLasts(first[1], images);
  ASSERT_EQ(images.Size(), 1);
  EXPECT_EQ(images[1], last[1]);
  context->Release();
}

TEST(PersistentBody, NamesWhatAJournalWouldTellOf) {
  QORGeoFactory factory;
  QORPersistentCellInfra infra(&factory, nullptr);
  // Of a skin the journal tells its faces and its free border, of a solid the faces alone.
  for (auto [body, faces, edges] :
       {std::tuple(Shapes::Box(&factory, 1, 1, 1), 6, 0), {Shapes::Rectangle(&factory, 3, 2), 1, 4}}) {
    // The box has 6 faces and each of its edges lies between two of them, so no edge is expected.
    // The 3 by 2 rectangle has 1 face, and its 4 edges are used by that face alone.
    QORPersistentBody* const named = infra.CreatePersistentBodyWithNoInfo(body);
    named->CreateDomainDimAndBorderCellsFromBodyDomains(nullptr);
    QORListPtrQORPersistentFace ofFaces;
    QORListPtrQORPersistentEdge ofEdges;
    named->GetAllFaces(ofFaces), named->GetAllEdges(ofEdges);
    EXPECT_EQ(ofFaces.Size(), faces);
    EXPECT_EQ(ofEdges.Size(), edges);
  }
}

TEST(RunInfra, AnOperatorRunsWithoutNamesAndGetsItsWarning) {
  QORGeoFactory factory;
  QORPersistentCellInfra infra(&factory, nullptr);
  QORSolidCuboid cuboid(&factory, QORTopData(), {0, 0, 0}, {2, 0, 0}, {0, 3, 0}, {0, 0, 4});
  QORBody* box = nullptr;
  EXPECT_EQ(infra.RunTopOperatorWithoutCreatePersistentBody(&cuboid, box, nullptr), 0);
  ASSERT_TRUE(box);
  EXPECT_NEAR(Measures::Volume(box), 24, 1e-9);
  // The body has its full volume, 2 * 3 * 4 = 24, yet this way of running makes no persistent body
  // for it.
  EXPECT_EQ(infra.GetPersistentBodyFromBody(box), nullptr);

  QORListPtrQORCell place;
  place.Append(Shapes::FaceAt(box, {1, 1, 4}));
  infra.SetLastWarning(&cuboid, "TopOpInPeel_ERR_8906", place, "Test");
  QORTopOpInError* const warning = cuboid.GetWarning();
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), "TopOpInPeel_ERR_8906");
  warning->Flush();
}

TEST(BodyStreams, ListsOfNumbersComeBack) {
  QORMathStream written;
  QORRawColldouble values, read;
  // The comparison below is exact. 1e-300 would become 0 in single precision or in text with a
  // fixed number of decimals, so it shows that whole doubles are stored.
  for (double value : {1.5, -2., 1e-300}) values.Append(value);
  QORkyvBodyUtil::StreamListOfDouble(written, values);
  QORMathStream stored{QORMathStreamBuffer(written.GetFields())};
  QORkyvBodyUtil::UnStreamListOfDouble(stored, read);
  EXPECT_EQ(std::vector<double>(read.begin(), read.end()), std::vector<double>(values.begin(), values.end()));
}
