#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <thread>

#include "Geometry/Factory.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

// The request for memory that fails, counted down; none while it is below 0.
static thread_local int failing = -1;
void* operator new(size_t iSize) {
  if (failing >= 0 && failing-- == 0) throw std::bad_alloc();
  if (void* memory = std::malloc(iSize)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* iMemory) noexcept { std::free(iMemory); }
[[gnu::noinline]] void operator delete(void* iMemory, size_t) noexcept { std::free(iMemory); }

// Bodies go in destructors, also while an error for want of memory is on its way: a second one would end the process.
TEST(Removal, GoesWithoutErrorWhereMemoryRunsOut) {
  int failures = 0;
  for (int request = 0;; request++) {
    QORGeoFactory factory;
    QORBody* box = Shapes::Box(&factory, 10, 10, 10);
    QORBody* other = Shapes::Box(&factory, 20, 20, 20);
    {
      const QORGeoFactory::Use use(&factory);
      failing = request;
      EXPECT_NO_THROW(factory.Remove(box, 1)) << request;
    }
    const bool failed = failing < 0;
    failing = -1;
    if (!failed) break;
    failures++;
    factory.Remove(box, 1);  // what is left of it
    QORListPtrQORCell faces;
    other->GetCells(2, faces);
    EXPECT_EQ(faces.Size(), 6);
  }
  EXPECT_GT(failures, 3);
}

// What a step has made on its way goes; the model of another thread in the same factory does not.
TEST(Removal, TakesOnlyBodiesOfItsOwnRun) {
  QORGeoFactory factory;
  const QORGeoFactory::Use use(&factory);
  QORBody* const given = Shapes::Box(&factory, 10, 10, 10);
  const unsigned newest = factory.GetNewestTag();
  QORBody *const passing = Shapes::Box(&factory, 20, 20, 20), *const result = Shapes::Box(&factory, 30, 30, 30);
  QORBody* foreign = nullptr;
  std::thread([&] { foreign = Shapes::Box(&factory, 40, 40, 40); }).join();
  QORRemoveBodiesOfRun(&factory, newest, result);
  EXPECT_EQ(passing->GetFactory(), nullptr);
  for (QORBody* kept : {given, result, foreign}) EXPECT_EQ(kept->GetFactory(), &factory);
}
