// Real parts, found again after they were moved, turned, written, read and changed.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "Geometry/Surfaces.h"
#include "MapChecks.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"

namespace {

const QORMathPoint origin(31, -7, 12);
const QORMathVector axis(1, 2, -0.7);
constexpr double kAngle = 0.83;
const QORMathTransformation motion(QORMathLine(origin, axis), kAngle);

QORBody* MovedAndReadAgain(QORBody* iBody) {
  return Parts::ReadAgain(iBody->GetFactory(), Shapes::Moved(iBody->GetFactory(), iBody, origin, axis, kAngle));
}

struct Pair {
  const Place *face, *image;
};

/// The motion that carries three faces, as far apart as they can be, onto their partners.
QORMathTransformation MotionOf(const std::vector<Pair>& iPairs) {
  auto farthest = [&](auto iDistance) {
    return *std::max_element(iPairs.begin(), iPairs.end(), [&](const Pair& a, const Pair& b) {
      return iDistance(a.face->centre) < iDistance(b.face->centre);
    });
  };
  const Pair first = iPairs[0];
  const QORMathPoint& start = first.face->centre;
  const Pair second = farthest([&](const QORMathPoint& point) { return point.DistanceTo(start); });
  const QORMathVector along = second.face->centre - start;
  const Pair third = farthest([&](const QORMathPoint& point) { return (along ^ (point - start)).Norm(); });
  auto frame = [&](auto iCentre) {
    const QORMathVector x = iCentre(second) - iCentre(first), y = iCentre(third) - iCentre(first);
    return QORMathAxis(iCentre(first), x, y, x ^ y);
  };
  QORMathTransformation found;
  found.Set(frame([](const Pair& pair) { return pair.face->centre; }),
            frame([](const Pair& pair) { return pair.image->centre; }));
  return found;
}

struct Score {
  int images = 0;  // faces that lie in the copy as well
  int found = 0;   // of these
  int wrong = 0;   // perfect matches with the image of another face
};

/// Symmetric parts may be found turned, but all their faces in the same way: one motion judges them.
Score Judge(const FacesMap& iMap, QORBody* iBody, QORBody* iCopy) {
  const std::vector<Place> faces = PlacesOf(iBody->GetFaces()), copies = PlacesOf(iCopy->GetFaces());
  std::vector<Pair> pairs;
  for (const Place& face : faces)
    for (const Place& copy : copies)
      if (PartnersOf(iMap, face.face).faces == std::vector{copy.face} &&
          std::abs(face.area - copy.area) < 1e-6 * face.area)
        pairs.push_back({&face, &copy});
  Score score;
  if (pairs.size() < 3) return score;
  const QORMathTransformation found = MotionOf(pairs);
  for (const Place& copy : copies)
    for (const Place& face : faces) {
      if (!copy.Covers(face, found)) continue;
      score.images++;
      const Partners partners = PartnersOf(iMap, face.face), back = PartnersOf(iMap, copy.face);
      score.found += partners.faces == std::vector{copy.face};
      score.wrong += back.type == 1 && back.faces != std::vector{face.face};
    }
  return score;
}

/// Runs an operator; null when it fails or spoils the body.
QORBody* ResultOf(QORTopOperator* iOperator) {
  const std::unique_ptr<QORTopOperator> operation(iOperator);
  if (QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); })) {
    error->Flush();
    return nullptr;
  }
  QORBody* result = operation->GetResult();
  return result && Measures::IsValid(result) ? result : nullptr;
}

double SizeOf(QORBody* iBody) {
  QORMathBox box;
  iBody->GetBox(box);
  return box.GetDiagonal();
}

constexpr double kHoleRadius = 0.005;  // as a share of the part

/// With a blind hole in its largest plane face, as deep as its radius.
QORBody* WithAHole(QORBody* iBody) {
  std::vector<Place> planes;
  for (QORFace* face : iBody->GetFaces())
    if (dynamic_cast<QORPlane*>(face->GetSurface())) planes.emplace_back(face);
  QORFace* largest = std::max_element(planes.begin(), planes.end(), [](const Place& a, const Place& b) {
                       return a.area < b.area;
                     })->face;
  QORSurParam place;
  QORMathPoint point;
  largest->GetInnerParam(place);
  largest->GetSurface()->EvalPoint(place, point);
  const QORMathVector inwards = QORkyvOrientationUtil::ComputeNormalVsShell(largest, iBody, place);
  // The axis half way between z and the normal turns one into the other.
  const double radius = kHoleRadius * SizeOf(iBody);
  const QORMathVector halfWay = inwards.GetZ() > -0.999 ? inwards + QORMathK : QORMathVector(1, 0, 0);
  QORGeoFactory* factory = iBody->GetFactory();
  QORBody* drill = Shapes::Cylinder(factory, radius, 2 * radius, point + QORMathVector(0, 0, -radius));
  drill = Shapes::Moved(factory, drill, point, halfWay, M_PI);
  return ResultOf(QORPGMCreateDynBoolean(factory, QORTopData(), 3, iBody, drill));
}

QORBody* WithAFillet(QORBody* iBody) {
  QORDynFilletRadius radius(0.005 * SizeOf(iBody));
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(edge->CastToEdge(), iBody, faces);
    QORTopSharpness sharpness;
    if (faces.Size() != 2 || edge->CastToEdge()->GetLength() < 4 * radius.GetRadius()) continue;
    edge->CastToEdge()->GetSharpness(QORTopData(), faces[1], faces[2], sharpness);
    if (sharpness.kind != 1) continue;
    QORListPtrQOREdge chosen;
    chosen.Append(edge->CastToEdge());
    QORDynEdgeFilletRibbon ribbon(chosen, radii, 1, {});
    auto* fillet = QORCreateDynAdvancedFillet(iBody->GetFactory(), QORTopData(), iBody);
    fillet->Append(&ribbon);
    if (QORBody* result = ResultOf(fillet)) return result;
  }
  return nullptr;
}

}  // namespace

TEST(FacesMapParts, FindTheirCopies) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody *body = Parts::Read(&factory, part), *copy = MovedAndReadAgain(body);
    ASSERT_TRUE(copy);
    const Score score = Judge(MapFaces(body, copy), body, copy);
    EXPECT_EQ(score.images, body->GetFaces().Size());
    EXPECT_GE(score.found, 0.99 * score.images);
    EXPECT_EQ(score.wrong, 0);
  }
}

TEST(FacesMapParts, FindWhatAChangeLeftAlone) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (size_t i = 0; i < Parts::List().size(); i += 3) {  // changing them takes its time
    const std::string part = Parts::List()[i];
    SCOPED_TRACE(part);
    // The hole goes, a fillet comes.
    QORGeoFactory factory;
    QORBody* body = Parts::Read(&factory, part);
    QORBody *drilled = WithAHole(body), *rounded = WithAFillet(body);
    ASSERT_TRUE(drilled && rounded);
    EXPECT_EQ(drilled->GetFaces().Size(), body->GetFaces().Size() + 3);
    for (QORBody* changed : {rounded, MovedAndReadAgain(rounded)}) {  // the first one shares faces with the part
      const FacesMap map = MapFaces(drilled, changed);
      const Score score = Judge(map, drilled, changed);
      EXPECT_GE(score.images, 0.5 * body->GetFaces().Size());
      EXPECT_GE(score.found, 0.95 * score.images);
      EXPECT_EQ(score.wrong, 0);
      // The fillet has not become the hole.
      int ofTheHole = 0;
      for (QORFace* face : drilled->GetFaces()) {
        if (body->Contains(face) || Place(face).area > 1.5 * M_PI * std::pow(kHoleRadius * SizeOf(body), 2)) continue;
        ofTheHole++;
        EXPECT_EQ(PartnersOf(map, face).type, 0);
      }
      EXPECT_EQ(ofTheHole, 3);
    }
  }
}
