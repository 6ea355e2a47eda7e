#include "Topology/Model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <cstring>

#include "Base/Error.h"
#include "Support/Facets.h"
#include "Support/KinkedSheet.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Debug.h"

namespace {

QORMathStreamBuffer Written(QORGeoFactory& iFactory) {
  QORVUXStream stream(1);
  QORStreamedModel::Of(stream).EnterAll(&iFactory);
  return stream.GetBuffer();
}

std::string BytesOf(const QORMathStreamBuffer& iBuffer) { return {iBuffer.GetBytes(), iBuffer.GetSize()}; }

/// All that the buffer holds, in a new factory.
void Load(QORGeoFactory& ioFactory, const QORMathStreamBuffer& iBuffer) {
  QORVUXStream stream(66, &iBuffer);
  stream.SetFactory(&ioFactory);
  QORListPtrQORGeometry objects;
  QORStreamedModel::Of(stream).GetAll(objects);
  ioFactory.SetId(stream.GetFile().factoryId);
}

}  // namespace

// Solids, voids, shared faces, free wires, open shells: tags, places and sharing come back, and so does every byte.
TEST(Model, ComesBackAsItWas) {
  QORGeoFactory factory;
  QORBody* bodies[] = {Shapes::Cylinder(&factory, 5, 10), Shapes::HollowBox(&factory),
                       Shapes::TwinBoxes(&factory),       Shapes::Sphere(&factory, 3),
                       Shapes::SplineFace(&factory),      Shapes::Torus(&factory, 9, 2),
                       Shapes::Circle(&factory, 4),       Shapes::ThreeFacesOnOneEdge(&factory)};
  QORBodyPutName(bodies[0], "rod");
  Shapes::EdgeAt(bodies[0], {5, 0, 0})->GetCurve();  // objects that exist because somebody asked for them
  Shapes::VertexAt(bodies[1], {0, 0, 0})->GetPoint();
  const QORMathStreamBuffer buffer = Written(factory);

  QORGeoFactory copy;
  Load(copy, buffer);
  for (QORBody* body : bodies) {
    auto* image = dynamic_cast<QORBody*>(copy.FindObjectFromTag(body->GetPersistentTag()));
    ASSERT_TRUE(image);
    EXPECT_TRUE(image->IsFrozen());
    EXPECT_TRUE(Measures::IsValid(image));
    EXPECT_NEAR(Measures::Volume(body), Measures::Volume(image), 1e-9);
    EXPECT_NEAR(Measures::Length(body), Measures::Length(image), 1e-9);
    for (int dimension = 0; dimension < 4; dimension++) {
      QORListPtrQORCell cells, images;
      body->GetCells(dimension, cells);
      image->GetCells(dimension, images);
      ASSERT_EQ(cells.Size(), images.Size());
      for (int i = 1; i <= cells.Size(); i++) EXPECT_EQ(cells[i]->GetPersistentTag(), images[i]->GetPersistentTag());
    }
  }
  auto* rod = static_cast<QORBody*>(copy.FindObjectFromTag(bodies[0]->GetPersistentTag()));
  EXPECT_TRUE(QORPGMBodyGetName(rod) == QORUnicodeString("rod"));
  EXPECT_TRUE(BytesOf(Written(copy)) == BytesOf(buffer)) << "written again it differs";
}

TEST(Model, RealPartsSurviveByteForByte) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory, copy;
    QORBody* solid = Parts::Read(&factory, part);
    ASSERT_TRUE(solid);
    const QORMathStreamBuffer buffer = Written(factory);
    Load(copy, buffer);
    auto* image = dynamic_cast<QORBody*>(copy.FindObjectFromTag(solid->GetPersistentTag()));
    ASSERT_TRUE(image);
    EXPECT_NEAR(Measures::Volume(image) / Measures::Volume(solid), 1, 1e-12);
    EXPECT_TRUE(BytesOf(Written(copy)) == BytesOf(buffer));
  }
}

// The container that still has the objects gives these; another one that uses their tags gives new ones.
TEST(Model, TagsThatAreTakenAreReplaced) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 2, 3);
  QORVUXStream out(1);
  out.WriteObject(Shapes::FaceAt(box, {0.5, 1, 3}), "top");
  const QORMathStreamBuffer buffer = out.GetBuffer();
  auto read = [&](QORGeoFactory& ioFactory) {
    QORVUXStream in(66, &buffer);
    in.SetFactory(&ioFactory);
    QORIVUXObject* object = nullptr;
    EXPECT_TRUE(in.ReadObject(object, "top"));
    return dynamic_cast<QORFace*>(object);
  };
  EXPECT_EQ(read(factory), Shapes::FaceAt(box, {0.5, 1, 3}));

  QORGeoFactory other;
  QORBody* ball = Shapes::Sphere(&other, 5);
  const double volume = Measures::Volume(ball);
  QORFace* top = read(other);
  ASSERT_TRUE(top);
  EXPECT_NEAR(Measures::Area(top), 2, 1e-9);  // 1 x 2
  EXPECT_EQ(other.FindObjectFromTag(top->GetPersistentTag()), top);
  EXPECT_NEAR(Measures::Volume(ball), volume, 1e-12);
}

TEST(Model, SeveralObjectsComeBackInTheirOrder) {
  QORGeoFactory factory, other;
  QORIVUXObject* const written[] = {Shapes::Box(&factory, 1, 2, 3), Shapes::Sphere(&factory, 5)};
  QORVUXStream out(1);
  out.WriteGeometryKa(const_cast<QORIVUXObject**>(written), 2, "bodies");
  const QORMathStreamBuffer buffer = out.GetBuffer();
  QORVUXStream in(66, &buffer);
  in.SetFactory(&other);
  QORIVUXObject** read = nullptr;
  int count = 0;
  ASSERT_TRUE(in.ReadGeometryKa(read, count, "bodies"));
  ASSERT_EQ(count, 2);
  EXPECT_NEAR(Measures::Volume(dynamic_cast<QORBody*>(read[0])), 6, 1e-9);
  EXPECT_NEAR(Measures::Volume(dynamic_cast<QORBody*>(read[1])), 500 * M_PI / 3, 1e-6);
  std::free(read);
}

// A stream that ends between two sections shows no other trace, and would come back without names or without cells.
TEST(Model, EachPartIsNeeded) {
  QORGeoFactory factory;
  QORVUXStream out(1);
  out.WriteObject(Shapes::Box(&factory, 1, 2, 3));
  const QORMathStreamBuffer buffer = out.GetBuffer();
  const QORStreamFile file = QORStreamFile::FromBytes({buffer.GetBytes(), buffer.GetSize()});
  ASSERT_EQ(file.sections.size(), 5u);
  for (size_t left = 1; left < 5; left++) {
    QORStreamFile cut = file;
    cut.sections.resize(left);
    const QORMathStreamBuffer bytes(cut.ToBytes());
    QORVUXStream in(66, &bytes);
    QORGeoFactory target;
    in.SetFactory(&target);
    QORIVUXObject* object = nullptr;
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { in.ReadObject(object); }));
    EXPECT_TRUE(error) << left;
  }
}

// The shapes are OCCT's own format, which believes each count and each reference: what gets through must be harmless.
TEST(Model, DamagedShapesDoNoHarm) {
  QORGeoFactory factory;
  Shapes::Cylinder(&factory, 5, 10);
  Shapes::SplineFace(&factory);
  const QORMathStreamBuffer buffer = Written(factory);
  const QORStreamFile file = QORStreamFile::FromBytes({buffer.GetBytes(), buffer.GetSize()});
  int refused = 0, tried = 0;
  for (size_t at = 0; at < file.Find("SHAP")->content.size(); at += 11)
    for (unsigned char change : {0x01, 0x7f, 0xff}) {
      QORStreamFile damaged = file;
      for (QORStreamSection& section : damaged.sections)
        if (section.type == "SHAP") section.content[at] = char(section.content[at] ^ change);
      QORGeoFactory target;
      const QORMathStreamBuffer bytes(damaged.ToBytes());
      tried++;
      const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { Load(target, bytes); }));
      refused += error != nullptr;
      EXPECT_TRUE(!error || error->IsSoft()) << at << ": " << error->GetShortMessage();  // no crash, no lack of memory
    }
  EXPECT_GT(refused, tried / 10);
}

// Algorithms would look without end for where curves cross that run to such a vertex.
TEST(Model, VerticesBeyondAllMeasureAreRefused) {
  QORGeoFactory factory;
  constexpr double kCorner[] = {7, 3, 2}, kFar = 1e44;
  Shapes::Box(&factory, kCorner[0], kCorner[1], kCorner[2]);
  const QORMathStreamBuffer buffer = Written(factory);
  QORStreamFile file = QORStreamFile::FromBytes({buffer.GetBytes(), buffer.GetSize()});
  const std::string corner(reinterpret_cast<const char*>(kCorner), sizeof kCorner);
  for (QORStreamSection& section : file.sections)
    if (section.type == "SHAP")  // vertices come behind curves and surfaces
      std::memcpy(section.content.data() + section.content.rfind(corner), &kFar, sizeof kFar);
  QORGeoFactory target;
  const QORMathStreamBuffer bytes(file.ToBytes());
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { Load(target, bytes); }));
  EXPECT_NE(error, nullptr);
}

// Their triangles are written, and those of lines beside them.
TEST(Model, FacesOfTrianglesComeBack) {
  QORGeoFactory factory, copy;
  Shapes::TriangleWithoutSurface(&factory);
  QORBody* const line = Shapes::MeshedLine(&factory);
  const QORMathStreamBuffer buffer = Written(factory);
  Load(copy, buffer);
  auto* const image = dynamic_cast<QORBody*>(copy.FindObjectFromTag(line->GetPersistentTag()));
  ASSERT_TRUE(image);
  EXPECT_NEAR(Measures::Length(image), 10, 1e-9);
  EXPECT_EQ(BytesOf(Written(copy)), BytesOf(buffer));
}

// A face whose surface has number 0 has none: it came in, and measuring it crashed.
// Two squares of 10 x 10 that meet at an angle of 1e-6, moved by 1: OCCT does not read such an offset.
TEST(Model, OffsetsOfKinkedSurfacesComeBack) {
  QORGeoFactory factory, target;
  Shapes::KinkedSheet(&factory);
  Load(target, Written(factory));
  auto* const body = static_cast<QORBody*>(target.Next(nullptr, 0x8000004u));
  ASSERT_TRUE(body);
  EXPECT_NEAR(Measures::Area(body), 200, 1e-4);
  EXPECT_TRUE(Measures::IsValid(body));
}

TEST(Model, FacesWithoutSurfaceAreRefused) {
  QORGeoFactory factory;
  Shapes::Box(&factory, 10, 20, 30);
  const QORMathStreamBuffer buffer = Written(factory);
  const QORStreamFile file = QORStreamFile::FromBytes({buffer.GetBytes(), buffer.GetSize()});
  const std::string shapes = file.Find("SHAP")->content;
  const std::string sixth("\6\0\0\0", 4);  // the last one, among other numbers
  for (size_t at = shapes.find(sixth); at != std::string::npos; at = shapes.find(sixth, at + 1)) {
    QORStreamFile damaged = file;
    for (QORStreamSection& section : damaged.sections)
      if (section.type == "SHAP") section.content[at] = 0;
    QORGeoFactory target;
    const QORMathStreamBuffer bytes(damaged.ToBytes());
    if (const std::unique_ptr<QORError> refused{VUXTkCompatCtx::Run([&] { Load(target, bytes); })}) continue;
    QORBody* const body = static_cast<QORBody*>(target.Next(nullptr, 0x8000004u));
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { Measures::Volume(body); }));
    EXPECT_FALSE(error) << at << ": " << error->GetShortMessage();
  }
}

// Damage with a checksum that fits it again must be found by the reader itself. Only the objects are damaged: the
// shapes are OCCT's own format.
TEST(Model, DamagedObjectsAreRefused) {
  QORGeoFactory factory;
  Shapes::TwinBoxes(&factory);
  const QORMathStreamBuffer buffer = Written(factory);
  const QORStreamFile file = QORStreamFile::FromBytes({buffer.GetBytes(), buffer.GetSize()});
  int refused = 0, tried = 0;
  for (const char* type : {"MODL", "ATTR"})
    for (size_t at = 0; at < file.Find(type)->content.size(); at += 7)
      for (unsigned char change : {0x01, 0x80, 0xff}) {
        QORStreamFile damaged = file;
        for (QORStreamSection& section : damaged.sections)
          if (section.type == type) section.content[at] = char(section.content[at] ^ change);
        QORGeoFactory target;
        const QORMathStreamBuffer bytes(damaged.ToBytes());
        tried++;
        try {
          Load(target, bytes);
        } catch (QORError* error) {
          refused++;
          error->Flush();
          for (unsigned kind : {0x8000004u, 0x8010004u, 0x6000002u, 0x3000002u})  // bodies, cells, surfaces, curves
            EXPECT_EQ(target.Next(nullptr, kind), nullptr) << "left behind";
        }
      }
  EXPECT_GT(refused, tried / 3);
}
