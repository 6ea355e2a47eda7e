// Faces that are to stay as they are, beside edges that are rounded.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>

#include "QORAutoFilletMessages.h"
#include "QORTopAutoFillet.h"
#include "Support/Combined.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/Objects.h"

namespace {

enum { kUnite = 1, kCut = 3 };

QORBody* Block(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 40, 30, 20); }

/// What becomes of a face.
std::vector<QORFace*> ImagesOf(QORFace* iFace, QORBody* iBody, const QORVUXJournalList& iJournal) {
  QORListPtrQORGeometry lasts;
  iJournal.FindLasts(iFace, lasts);
  if (iFace->IsIn(iBody)) lasts.AppendUnique(iFace);
  std::vector<QORFace*> images;
  for (QORGeometry* last : lasts)
    if (auto* const face = dynamic_cast<QORFace*>(last); face && face->IsIn(iBody)) images.push_back(face);
  return images;
}

}  // namespace

// What stands so near to an edge that no ball finds its place beside it: the result is the same as when it is drilled
// out of the rounded block, or put on it, afterwards.
TEST(KeptFaces, FilletsPassHolesAndBosses) {
  using Factory = QORGeoFactory;
  const auto across = [](Factory* f) {
    return Shapes::Moved(f, Shapes::Cylinder(f, 2.5, 60, {0, 0, -27}), {0, 0, 3}, {1, 0, 0}, M_PI / 2);
  };
  const auto counterbore = [](Factory* f) {
    return Shapes::Combined(f, kUnite, Shapes::Cylinder(f, 2, 40, {20, 5.5, -5}),
                            Shapes::Cylinder(f, 4.5, 20, {20, 5.5, 14}));
  };
  const struct {
    const char* name;
    int how;
    std::function<QORBody*(Factory*)> tool;
    std::vector<QORMathPoint> keep;
    bool onlyTwoFaces = false;  // instead: those on both sides of the edge
    std::function<QORBody*(Factory*)> make = Block;
  } cases[] = {
      {"hole across a shaft near its end",
       kCut,
       across,
       {{2.5, 0, 3}, {-2.5, 0, 3}},
       false,
       [](Factory* f) { return Shapes::Cylinder(f, 10, 40); }},
      {"counterbore", kCut, counterbore, {{20, 10, 17}, {20, 7.5, 5}}},
      {"hole",
       kCut,
       [](Factory* f) {
         return Shapes::Cylinder(f, 3, 40, {20, 3.5, -5});
       },
       {{20, 6.5, 10}}},
      {"hole that cuts the edge",
       kCut,
       [](Factory* f) {
         return Shapes::Cylinder(f, 3, 40, {20, 0, -5});
       },
       {{20, 3, 10}}},
      {"blind hole",
       kCut,
       [](Factory* f) {
         return Shapes::Cylinder(f, 3, 30, {20, 4, 10});
       },
       {{20, 7, 15}}},
      {"pocket",
       kCut,
       [](Factory* f) {
         return Shapes::Box(f, 10, 10, 10, {10, 1, 12});
       },
       {{15, 1, 16}, {15, 11, 16}, {10, 6, 16}, {20, 6, 16}, {15, 6, 12}}},
      {"boss",
       kUnite,
       [](Factory* f) {
         return Shapes::Cylinder(f, 3, 20, {20, 4, 10});
       },
       {{20, 7, 25}}},
      {"hole, other faces chosen",
       kCut,
       [](Factory* f) {
         return Shapes::Cylinder(f, 3, 40, {20, 3.5, -5});
       },
       {},
       true},
  };
  for (const auto& one : cases)
    for (const bool byEngine : {false, true}) {
      SCOPED_TRACE(std::string(one.name) + (byEngine ? ", by the engine alone" : ""));
      OneRun run, plain;
      const auto round = [&](OneRun& on, QORBody* body) {
        QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&on.factory, on.data, body, 2, 2);
        if (byEngine) fillet->ForceAutoFilletV1();
        if (one.onlyTwoFaces)
          for (const QORMathPoint& place : {QORMathPoint(5, 0, 10), QORMathPoint(20, 20, 20)})
            fillet->AddOnlyFace(Shapes::FaceAt(body, place));
        return fillet;
      };
      QORBody* const part = Shapes::Combined(&run.factory, one.how, one.make(&run.factory), one.tool(&run.factory));
      QORTopAutoFillet* const fillet = round(run, part);
      std::vector<QORFace*> kept;
      for (const QORMathPoint& place : one.keep) {
        kept.push_back(Shapes::FaceAt(part, place));
        fillet->AddKeepFace(kept.back());
      }
      QORBody* const rounded = run.Result(fillet);
      QORBody* const block = plain.Result(round(plain, one.make(&plain.factory)));
      QORBody* const expected = Shapes::Combined(&plain.factory, one.how, block, one.tool(&plain.factory));
      EXPECT_NEAR(Measures::Volume(rounded), Measures::Volume(expected), 1e-3);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
      EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
      for (QORFace* face : kept) EXPECT_FALSE(ImagesOf(face, rounded, run.journal).empty());
    }
}

// A fillet larger than its wall runs on past the face to keep beyond it, as if this had been cut afterwards: from a
// boss that is higher, or that much of a deeper pocket filled up.
TEST(KeptFaces, FilletsRunOnPastThem) {
  using Factory = QORGeoFactory;
  const auto boss = [](double top) {
    return [=](Factory* f) {
      return Shapes::Combined(f, kUnite, Block(f), Shapes::Box(f, 14, 12, top - 10, {12, 9, 10}));
    };
  };
  const auto cone = [](double top) {
    return [=](Factory* f) {
      return Shapes::Combined(f, kUnite, Block(f),
                              Shapes::Cone(f, 9, 29 - top, top - 20, {20, 15, 20}));  // leans by 45 degrees
    };
  };
  const auto pocket = [](double ground) {
    return [=](Factory* f) { return Shapes::Combined(f, kCut, Block(f), Shapes::Box(f, 14, 12, 20, {12, 9, ground})); };
  };
  const auto hole = [](double ground) {
    return [=](Factory* f) {
      return Shapes::Combined(f, kCut, Block(f), Shapes::Cylinder(f, 7, 20, {20, 15, ground}));
    };
  };
  const auto plate = [](double top) { return [=](Factory* f) { return Shapes::Box(f, 40, 30, top); }; };
  const auto above = [](Factory* f) { return Shapes::Box(f, 60, 60, 60, {-10, -10, 21}); };
  const auto below = [](Factory* f) { return Shapes::Box(f, 24, 22, 14, {8, 4, 5}); };
  const struct {
    const char* name;
    std::function<QORBody*(Factory*)> low;
    QORMathPoint keep;
    std::function<QORBody*(Factory*)> high;
    int how;
    std::function<QORBody*(Factory*)> tool;
  } cases[] = {
      {"low boss", boss(21), {20, 15, 21}, boss(35), kCut, above},
      {"low cone", cone(21), {20, 15, 21}, cone(25), kCut, above},
      {"shallow pocket", pocket(19), {20, 15, 19}, pocket(9), kUnite, below},
      {"shallow hole", hole(19), {20, 15, 19}, hole(9), kUnite, below},
      {"thin plate",
       plate(1.5),
       {20, 15, 1.5},
       plate(10),
       kCut,
       [](Factory* f) {
         return Shapes::Box(f, 60, 60, 60, {-10, -10, 1.5});
       }},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run, other;
    QORBody* const part = one.low(&run.factory);
    QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
    fillet->AddKeepFace(Shapes::FaceAt(part, one.keep));
    QORBody* const rounded = run.Result(fillet);
    QORBody* const high =
        other.Result(QORCreateTopAutoFillet(&other.factory, other.data, one.high(&other.factory), 2, 2));
    QORBody* const expected = Shapes::Combined(&other.factory, one.how, high, one.tool(&other.factory));
    EXPECT_NEAR(Measures::Volume(rounded), Measures::Volume(expected), 1e-3);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
    EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
  }
}

// What stands on a face to keep, or is sunk into it, with fillets larger than its wall: as if it had been rounded as a
// solid of its own and joined to the rounded block.
TEST(KeptFaces, LowPadsAndPocketsAreRoundedWhole) {
  for (const int how : {kUnite, kCut})
    for (const bool isRound : {false, true}) {
      SCOPED_TRACE(std::string(isRound ? "round " : "square ") + (how == kUnite ? "pad" : "pocket"));
      const auto tool = [&](QORGeoFactory* f) {
        const double low = how == kUnite ? 10 : 19, height = how == kUnite ? 11 : 12;  // 1 above the face, or below it
        return isRound ? Shapes::Cylinder(f, 7, height, {20, 15, low}) : Shapes::Box(f, 14, 12, height, {12, 9, low});
      };
      OneRun run, block, pad;
      QORBody* const part = Shapes::Combined(&run.factory, how, Block(&run.factory), tool(&run.factory));
      QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 2, 2);
      fillet->AddKeepFace(Shapes::FaceAt(part, {2, 2, 20}));
      QORBody* const rounded = run.Result(fillet);

      QORBody* const plain = Block(&block.factory);
      QORTopAutoFillet* const below = QORCreateTopAutoFillet(&block.factory, block.data, plain, 2, 2);
      below->AddKeepFace(Shapes::FaceAt(plain, {2, 2, 20}));
      QORTopAutoFillet* const alone = QORCreateTopAutoFillet(&block.factory, pad.data, tool(&block.factory), 2, 2);
      QORBody* const expected = Shapes::Combined(&block.factory, how, block.Result(below), pad.Result(alone));
      EXPECT_NEAR(Measures::Volume(rounded), Measures::Volume(expected), 1e-3);
      EXPECT_TRUE(Measures::IsValid(rounded));
      EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
      EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()));
    }
}

// The uprights of this block are round, so that its upper edges go on smoothly into each other, as the lower ones do.
// No fillet could stop between them: who keeps a side keeps them all.
TEST(KeptFaces, EdgesThatGoOnSmoothlyStaySharpToo) {
  OneRun run;
  QORBody* const block = Block(&run.factory);
  QORTopAutoFillet* const sides = QORCreateTopAutoFillet(&run.factory, run.data, block, 3, 3);
  for (const QORMathPoint& place :
       {QORMathPoint(20, 0, 10), QORMathPoint(20, 30, 10), QORMathPoint(0, 15, 10), QORMathPoint(40, 15, 10)})
    sides->AddOnlyFace(Shapes::FaceAt(block, place));
  sides->Run();
  const std::unique_ptr<QORTopAutoFillet> owner(sides);
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, sides->GetResult(), 1, 1);
  fillet->AddKeepFace(Shapes::FaceAt(sides->GetResult(), {20, 0, 10}));
  const auto error = QORTry([&] { run.Result(fillet); });
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), QORFilletNoSharpEdge);

  // Where others become round, these are named: seven at the top and seven at the bottom.
  QORBody* const drilled =
      Shapes::Combined(&run.factory, kCut, sides->GetResult(), Shapes::Cylinder(&run.factory, 5, 40, {20, 15, -10}));
  QORTopAutoFillet* const rims = QORCreateTopAutoFillet(&run.factory, run.data, drilled, 1, 1);
  rims->AddKeepFace(Shapes::FaceAt(drilled, {20, 0, 10}));
  run.Result(rims);
  const std::unique_ptr<QORTopOpInError> warning(rims->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORFilletEdgesStaySharp);
  QORListPtrQORVUXDiagnosis messages;
  warning->GetDiagnosisList(messages);
  ASSERT_EQ(messages.Size(), 1);
  QORListPtrQORBody places, context;
  QORListPtrQORCell edges;
  messages[1]->GetLocation(places, context);
  for (QORBody* place : places) place->GetCells(1, edges);
  EXPECT_EQ(edges.Size(), 14);
  messages[1]->Release();
}

// A tongue stands out from a plate with a pocket. The fillets in the notches beside it widen its top, which meets that
// of the plate along more than its own seam then, and yet stays a face of its own.
TEST(KeptFaces, FilletsThatWidenThemDoNotJoinThem) {
  OneRun run;
  QORBody* const plate = Shapes::Combined(&run.factory, kCut, Shapes::Box(&run.factory, 40, 20, 5),
                                          Shapes::Box(&run.factory, 19, 13, 9, {1, 5, 1}));
  QORBody* const part = Shapes::Combined(&run.factory, kUnite, plate, Shapes::Box(&run.factory, 9, 11, 5, {40, 5, 0}));
  const QORMathPoint onTongue(45, 10, 5), onPlate(30, 2, 5);
  ASSERT_NE(Shapes::FaceAt(part, onTongue), Shapes::FaceAt(part, onPlate));
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, part, 1.5, 1.5);
  fillet->AddKeepFace(Shapes::FaceAt(part, onTongue));
  QORBody* const rounded = run.Result(fillet);
  EXPECT_NE(Shapes::FaceAt(rounded, onTongue), Shapes::FaceAt(rounded, onPlate));
  EXPECT_TRUE(JournalIsComplete({part}, rounded, &run.journal));
}

// A ledge at the back is flush with the top of a plate and ends 1.5 above its bottom: its fillets go round corners of
// both kinds. Across the plate nothing becomes of the front but that its ends are round, 2.5 of it at most.
TEST(KeptFaces, StayWhereALedgeIsRoundedAcross) {
  OneRun run;
  QORBody* const plate = Shapes::Combined(&run.factory, kUnite, Shapes::Box(&run.factory, 20, 20, 4),
                                          Shapes::Box(&run.factory, 11.5, 9.5, 2.5, {5.5, 18.5, 1.5}));
  QORFace* const front = Shapes::FaceAt(plate, {10, 0, 2});
  QORTopAutoFillet* const fillet = QORCreateTopAutoFillet(&run.factory, run.data, plate, 2.5, 2.5);
  fillet->AddKeepFace(front);
  QORBody* const rounded = run.Result(fillet);
  EXPECT_TRUE(Measures::IsValid(rounded));
  EXPECT_TRUE(JournalIsComplete({plate}, rounded, &run.journal));
  const std::vector<QORFace*> images = ImagesOf(front, rounded, run.journal);
  ASSERT_EQ(images.size(), 1u);
  EXPECT_NEAR(Measures::Distance(images[0], {10, 0, 2}), 0, 1e-9);
  EXPECT_GT(Measures::Area(images[0]), 15 * 4);
}
