#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

/// Pointers to values in one block of memory: several times faster than a table of nodes, where thousands of cells and
/// shapes are looked up for each operation. It can't be walked, so no result can depend on addresses. Null is no key.
template <class Value>
class QORPointerMap {
 public:
  explicit QORPointerMap(size_t iExpected = 0) { Reserve(iExpected); }

  size_t Size() const { return _size; }
  void Clear() { _slots.clear(), _size = 0; }
  void Reserve(size_t iExpected) {
    size_t room = 16;
    while (room * 3 < iExpected * 4) room *= 2;
    if (iExpected && room > _slots.size()) Rehash(room);
  }

  /// Null when it is absent. Good until the next insertion or removal.
  const Value* Find(const void* iKey) const {
    if (_slots.empty()) return nullptr;
    for (size_t i = PlaceOf(iKey);; i = (i + 1) & (_slots.size() - 1)) {
      if (_slots[i].key == iKey) return &_slots[i].value;
      if (!_slots[i].key) return nullptr;
    }
  }
  Value* Find(const void* iKey) { return const_cast<Value*>(std::as_const(*this).Find(iKey)); }

  /// The value that the key has now, and whether it is new.
  std::pair<Value*, bool> Insert(const void* iKey, Value iValue = {}) {
    if ((_size + 1) * 4 > _slots.size() * 3) Rehash(_slots.empty() ? 16 : _slots.size() * 2);
    size_t i = PlaceOf(iKey);
    for (; _slots[i].key; i = (i + 1) & (_slots.size() - 1))
      if (_slots[i].key == iKey) return {&_slots[i].value, false};
    _slots[i] = {iKey, std::move(iValue)};
    _size++;
    return {&_slots[i].value, true};
  }

  bool Remove(const void* iKey) {
    Value* found = Find(iKey);
    if (!found) return false;
    // What was pushed behind the gap moves up, or it could not be found any more.
    const size_t mask = _slots.size() - 1;
    size_t gap = (reinterpret_cast<char*>(found) - reinterpret_cast<char*>(&_slots[0].value)) / sizeof(Slot);
    for (size_t i = (gap + 1) & mask; _slots[i].key; i = (i + 1) & mask)
      if (((i - PlaceOf(_slots[i].key)) & mask) >= ((i - gap) & mask)) _slots[gap] = std::move(_slots[i]), gap = i;
    _slots[gap] = {};
    _size--;
    return true;
  }

 private:
  struct Slot {
    const void* key = nullptr;
    Value value{};
  };

  size_t PlaceOf(const void* iKey) const {
    return ((reinterpret_cast<uintptr_t>(iKey) >> 4) * 0x9E3779B97F4A7C15ull >> 20) & (_slots.size() - 1);
  }
  void Rehash(size_t iRoom) {
    std::vector<Slot> former(iRoom);
    former.swap(_slots);
    for (Slot& slot : former) {
      if (!slot.key) continue;
      size_t i = PlaceOf(slot.key);
      while (_slots[i].key) i = (i + 1) & (_slots.size() - 1);
      _slots[i] = std::move(slot);
    }
  }

  std::vector<Slot> _slots;  // a power of two
  size_t _size = 0;
};
