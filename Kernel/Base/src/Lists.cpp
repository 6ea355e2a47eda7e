#include <cmath>
#include <unordered_set>

#include "Base/Collection.h"
#include "Base/Error.h"

static const char* const header = "Collection";

void QORRaiseBadPosition(int iLine) { QORFatalErrorSimple("iPos > 0 && iPos <= _Size", header, iLine); }
void QORRaiseBadInsertion(int iLine) { QORFatalErrorSimple("iPos >= 1 && iPos <= _Size+1", header, iLine); }
void QORRaiseBadSwap(int iLine) {
  QORFatalErrorSimple("iPos1 > 0 && iPos1 <= _Size && iPos2 > 0 && iPos2 <= _Size", header, iLine);
}

void wox::internal::QORListQSort(void** ioBlock, int iSize, int (*iCompare)(const void*, const void*)) {
  std::stable_sort(ioBlock, ioBlock + iSize, [iCompare](void* a, void* b) { return iCompare(a, b) < 0; });
}

QORListPtrVUXVoidP::QORListPtrVUXVoidP(void* const* iTable, int iCount) {
  Reserve(iCount);
  std::copy(iTable, iTable + iCount, _entries);
  _Size = iCount;
}

QORListPtrVUXVoidP::QORListPtrVUXVoidP(const QORListPtrVUXVoidP& iOther)
    : QORListPtrVUXVoidP(iOther._entries, iOther._Size) {}

QORListPtrVUXVoidP& QORListPtrVUXVoidP::operator=(const QORListPtrVUXVoidP& iOther) {
  if (this == &iOther) return *this;
  _Size = 0;
  Append(iOther);
  return *this;
}

QORListPtrVUXVoidP::~QORListPtrVUXVoidP() { RemoveAll(QORCollec::ReleaseMemory); }

void QORListPtrVUXVoidP::Reserve(int iRoom) {
  if (iRoom <= _room) return;
  void** larger = new void*[iRoom];
  std::copy(_entries, _entries + _Size, larger);
  if (_entries != _inside) delete[] _entries;
  _entries = larger;
  _room = iRoom;
}

void QORListPtrVUXVoidP::Size(int iSize) {
  iSize = std::max(iSize, 0);
  Reserve(iSize);
  if (iSize > _Size) std::fill(_entries + _Size, _entries + iSize, nullptr);
  _Size = iSize;
}

void QORListPtrVUXVoidP::Append(const QORListPtrVUXVoidP& iOther) {
  const int count = iOther._Size;  // the other list may be this one
  // Room for just these entries, unless the list keeps growing: then each step would copy all.
  if (_Size + count > _room) Reserve(_entries == _inside ? _Size + count : std::max(_Size + count, 2 * _room));
  std::copy(iOther._entries, iOther._entries + count, _entries + _Size);
  _Size += count;
}

bool QORListPtrVUXVoidP::AppendUnique(void* iEntry) {
  if (Locate(iEntry)) return false;
  Append(iEntry);
  return true;
}

void QORListPtrVUXVoidP::AppendUnique(const QORListPtrVUXVoidP& iOther) {
  if (this == &iOther) return;
  std::unordered_set<void*> known(begin(), end());
  for (void* entry : iOther)
    if (known.insert(entry).second) Append(entry);
}

void QORListPtrVUXVoidP::InsertAt(int iPos, void* iEntry) {
  if (iPos < 1 || iPos > _Size + 1) QORRaiseBadInsertion(__LINE__);
  Append(iEntry);
  std::rotate(_entries + iPos - 1, _entries + _Size - 1, _entries + _Size);
}

void QORListPtrVUXVoidP::Swap(int iPos1, int iPos2) {
  if (iPos1 < 1 || iPos1 > _Size || iPos2 < 1 || iPos2 > _Size) QORRaiseBadSwap(__LINE__);
  std::swap(_entries[iPos1 - 1], _entries[iPos2 - 1]);
}

int QORListPtrVUXVoidP::Locate(const void* iEntry, int iFrom) const {
  for (int i = std::max(iFrom, 1); i <= _Size; i++)
    if (_entries[i - 1] == iEntry) return i;
  return 0;
}

int QORListPtrVUXVoidP::NbOccur(const void* iEntry) const { return int(std::count(begin(), end(), iEntry)); }

void QORListPtrVUXVoidP::RemovePosition(int iPos) {
  if (iPos < 1 || iPos > _Size) QORRaiseBadPosition(__LINE__);
  std::copy(_entries + iPos, _entries + _Size, _entries + iPos - 1);
  _Size--;
}

int QORListPtrVUXVoidP::RemoveValue(const void* iEntry) {
  const int position = Locate(iEntry);
  if (position) RemovePosition(position);
  return position;
}

void QORListPtrVUXVoidP::Remove(const QORListPtrVUXVoidP& iOther) {
  const std::unordered_set<void*> others(iOther.begin(), iOther.end());
  _Size =
      int(std::remove_if(_entries, _entries + _Size, [&](void* entry) { return others.contains(entry); }) - _entries);
}

int QORListPtrVUXVoidP::RemoveNulls() {
  const int before = _Size;
  _Size = int(std::remove(_entries, _entries + _Size, nullptr) - _entries);
  return before - _Size;
}

int QORListPtrVUXVoidP::RemoveDuplicates(QORListPtrVUXVoidP* ioRemoved) {
  std::unordered_set<void*> seen;
  const int before = _Size;
  _Size = 0;
  for (int i = 0; i < before; i++) {
    void* entry = _entries[i];
    if (seen.insert(entry).second)
      _entries[_Size++] = entry;
    else if (ioRemoved)
      ioRemoved->Append(entry);
  }
  return before - _Size;
}

void QORListPtrVUXVoidP::RemoveAll(QORCollec::MemoryHandling iMemory) {
  _Size = 0;
  if (iMemory == QORCollec::KeepMemory || _entries == _inside) return;
  delete[] _entries;
  _entries = _inside;
  _room = _SBSize;
}

void QORListPtrVUXVoidP::FillArray(void** oTable, int iCount) const {
  std::copy(_entries, _entries + std::clamp(iCount, 0, _Size), oTable);
}

void QORListPtrVUXVoidP::Intersection(const QORListPtrVUXVoidP& iFirst, const QORListPtrVUXVoidP& iSecond,
                                      QORListPtrVUXVoidP& ioCommon) {
  const std::unordered_set<void*> second(iSecond.begin(), iSecond.end());
  const int count = iFirst._Size;  // the result may be one of the two
  for (int i = 1; i <= count; i++)
    if (second.count(iFirst[i])) ioCommon.Append(iFirst[i]);  // as often as it stands there
}

bool QORListPtrVUXVoidP::operator==(const QORListPtrVUXVoidP& iOther) const {
  return std::equal(begin(), end(), iOther.begin(), iOther.end());
}

int QORRawColldouble::RemoveDuplicates(double iDistance) {
  const int before = Size();
  size_t kept = 0;
  for (double value : _entries)
    if (!kept || value - _entries[kept - 1] > iDistance) _entries[kept++] = value;
  _entries.resize(kept);
  return before - Size();
}

void QORRawColldouble::QuickSort() {
  // A not-a-number breaks the order that std::sort relies on.
  std::sort(_entries.begin(), _entries.end(),
            [](double a, double b) { return std::isnan(a) ? false : std::isnan(b) || a < b; });
}

bool AreSameLists(const QORRawColldouble& iFirst, const QORRawColldouble& iSecond, double iTolerance) {
  if (iFirst.Size() != iSecond.Size()) return false;
  QORRawColldouble first = iFirst, second = iSecond;
  first.QuickSort();
  second.QuickSort();
  return std::equal(first.begin(), first.end(), second.begin(),
                    [iTolerance](double a, double b) { return std::abs(a - b) <= iTolerance; });
}
