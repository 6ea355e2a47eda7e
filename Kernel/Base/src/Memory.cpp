#include <cstdlib>

namespace {

// The C library gives freed memory back to the system at once and then asks for it again, page by page: a tenth of the
// time that a fillet takes. Once a large block has been freed, it keeps as much at hand. The block itself is never
// touched, and limits that the host has set for its memory stay as they are.
[[maybe_unused]] const bool keepsMemory = [] {
  void* volatile const block = std::malloc((size_t(32) << 20) - (size_t(1) << 16));
  std::free(block);
  return true;
}();

}  // namespace
