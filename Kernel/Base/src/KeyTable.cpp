#include <climits>

#include "Base/Collection.h"

// Open addressing over a plain array of entries. A removed entry keeps its place, so that the others keep their order
// and a walk that stands on it finds its way on; dead entries go when the table grows.

QORKeyTable::QORKeyTable(int iBuckets, Hash iHash, Compare iCompare) : _hash(iHash), _compare(iCompare) {
  // By identity the functions only cost time.
  if (_hash == QORVUXHashTableBase::HashKeyFunction && _compare == QORVUXHashTableBase::CompareFunction)
    _hash = nullptr, _compare = nullptr;
  size_t buckets = 16;
  while (buckets < size_t(std::clamp(iBuckets, 0, INT_MAX / 4))) buckets *= 2;
  _buckets.assign(buckets, 0);
}

static size_t Mixed(uint64_t iBits) {
  iBits *= 0x9E3779B97F4A7C15ull;  // spreads neighbouring addresses over all bits
  return iBits ^ (iBits >> 32);
}

size_t QORKeyTable::Bucket(const void* iKey) const {
  const size_t mask = _buckets.size() - 1;
  size_t at = Mixed(_hash ? _hash(iKey) : reinterpret_cast<uintptr_t>(iKey)) & mask;
  while (_buckets[at]) {
    const void* key = _entries[_buckets[at] - 1].key;
    if (key == iKey || (_compare && _compare(key, iKey) == 0)) break;
    at = (at + 1) & mask;
  }
  return at;
}

int QORKeyTable::Find(const void* iKey) const {
  const int slot = _buckets[Bucket(iKey)] - 1;
  return slot >= 0 && _entries[slot].alive ? slot : -1;
}

void QORKeyTable::Grow() {
  if (_dead) {
    // The entry removed last stays: a walk may stand on it.
    std::vector<Entry> kept;
    int last = -1;
    for (size_t i = 0; i < _entries.size(); i++) {
      if (int(i) == _lastRemoved) last = int(kept.size());
      if (_entries[i].alive || int(i) == _lastRemoved) kept.push_back(_entries[i]);
    }
    _entries.swap(kept);
    _lastRemoved = last;
    _dead = last >= 0;
    _alive.clear();
    if (_dead)
      for (size_t i = 0; i < _entries.size(); i++)
        if (_entries[i].alive) _alive.push_back(int(i));
  }
  _buckets.assign(std::max(_buckets.size(), size_t(16)), 0);
  while (_buckets.size() < 4 * (_entries.size() + 1)) _buckets.resize(2 * _buckets.size());
  for (size_t i = 0; i < _entries.size(); i++) _buckets[Bucket(_entries[i].key)] = int(i) + 1;
}

int QORKeyTable::Insert(void* iKey, void* iValue) {
  size_t bucket = Bucket(iKey);
  if (_buckets[bucket] && _entries[_buckets[bucket] - 1].alive) return -1;
  if (2 * (_entries.size() + 1) > _buckets.size()) {
    Grow();
    bucket = Bucket(iKey);
  }
  const int slot = int(_entries.size());
  _entries.push_back({iKey, iValue, true});
  if (_dead) _alive.push_back(slot);
  _buckets[bucket] = slot + 1;
  return slot;
}

bool QORKeyTable::Remove(const void* iKey) {
  const int slot = Find(iKey);
  if (slot < 0) return false;
  if (!_dead) {
    _alive.resize(_entries.size());
    for (size_t i = 0; i < _alive.size(); i++) _alive[i] = int(i);
  }
  _alive.erase(std::lower_bound(_alive.begin(), _alive.end(), slot));
  _entries[slot].alive = false;
  _lastRemoved = slot;
  _dead++;
  return true;
}

void QORKeyTable::RemoveAll() {
  _entries.clear();
  _alive.clear();
  std::fill(_buckets.begin(), _buckets.end(), 0);
  _dead = 0;
  _lastRemoved = -1;
}

int QORKeyTable::SlotOf(int iPos) const {
  if (iPos < 1 || iPos > Size()) QORRaiseBadPosition(__LINE__);
  return _dead ? _alive[iPos - 1] : iPos - 1;
}

int QORKeyTable::PositionOf(int iSlot) const {
  if (iSlot < 0 || !_dead) return iSlot + 1;
  return int(std::lower_bound(_alive.begin(), _alive.end(), iSlot) - _alive.begin()) + 1;
}

int QORKeyTable::NextSlot(const void* iPrevious) const {
  size_t slot = 0;
  if (iPrevious) {
    const int previous = _buckets[Bucket(iPrevious)] - 1;
    if (previous < 0) return -1;
    slot = size_t(previous) + 1;
  }
  while (slot < _entries.size() && !_entries[slot].alive) slot++;
  return slot < _entries.size() ? int(slot) : -1;
}

bool QORKYVHashTableBase::Contains(const QORKYVHashTableBase& iOther) const {
  for (int i = 1; i <= iOther.Size(); i++)
    if (!Contains(iOther[i])) return false;
  return true;
}

bool QORKYVHashTableBase::IsIntersected(const QORKYVHashTableBase& iOther) const {
  for (int i = 1; i <= iOther.Size(); i++)
    if (Contains(iOther[i])) return true;
  return false;
}

void QORKYVHashTableBase::Intersect(const QORKYVHashTableBase& iOther) {
  QORKYVHashTableBase kept = *this;
  kept.RemoveAll();
  for (int i = 1; i <= Size(); i++)
    if (iOther.Contains((*this)[i])) kept.Insert((*this)[i]);
  *this = kept;
}

int QORKYVHashTableBase::RemoveItems(const QORKYVHashTableBase& iOther) {
  const int before = Size();
  if (this == &iOther) {
    RemoveAll();
    return before;
  }
  for (int i = 1; i <= iOther.Size(); i++) Remove(iOther[i]);
  return before - Size();
}

unsigned int QORVUXHashTableBase::HashKeyFunction(const void* iKey) {
  return unsigned(Mixed(reinterpret_cast<uintptr_t>(iKey)));
}

int QORVUXHashTableBase::CompareFunction(const void* iFirst, const void* iSecond) {
  return std::less<const void*>()(iFirst, iSecond) ? -1 : iFirst != iSecond;
}
