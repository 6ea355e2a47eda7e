#pragma once
#include <sys/mman.h>

#include <cstdlib>
#include <new>
#include <vector>

/// Asks the system for pages of 2 MB: in pages of 4 KB, millions of elements take longer to get than to fill.
template <class T>
struct QORLargeAllocator {
  using value_type = T;
  QORLargeAllocator() = default;
  template <class U>
  QORLargeAllocator(const QORLargeAllocator<U>&) {}

  T* allocate(size_t iCount) {
    const size_t bytes = iCount * sizeof(T);
    if (bytes < Page) return static_cast<T*>(::operator new(bytes));
    void* memory = std::aligned_alloc(Page, (bytes + Page - 1) / Page * Page);
    if (!memory) throw std::bad_alloc();
    madvise(memory, bytes, MADV_HUGEPAGE);  // a wish: without such pages all goes on as before
    return static_cast<T*>(memory);
  }
  void deallocate(T* iMemory, size_t iCount) {
    if (iCount * sizeof(T) < Page)
      ::operator delete(iMemory);
    else
      std::free(iMemory);
  }
  friend bool operator==(const QORLargeAllocator&, const QORLargeAllocator&) { return true; }

 private:
  static constexpr size_t Page = 2 << 20;
};

/// For lists that may grow to millions of elements.
template <class T>
using QORLargeVector = std::vector<T, QORLargeAllocator<T>>;
