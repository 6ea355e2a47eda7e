#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "Geometry/Factory.h"
#include "Support/Shapes.h"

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
