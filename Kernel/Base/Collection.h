#pragma once
// Lists, arrays, sets and tables of the kernel. Positions count from 1.
//
// A new list type is one line, behind the forward declaration of its elements:
//
//   class QORRib;
//   QORDeclareListPtr(QORRib);      // QORListPtrQORRib: pointers; also QORListPtrListPOfQORRib, a list of such lists
//   QORDeclareListVal(QORSpan);     // QORListValQORSpan: values; here the class itself must be known
//
// All of them walk in order of insertion, may hold nulls and never own what they point at. for (QORRib* rib : ribs)
// works too.
#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Base/Export.h"

namespace QORCollec {
/// What RemoveAll does with the memory.
enum MemoryHandling { KeepMemory = 0, ReleaseMemory = 1 };
}  // namespace QORCollec

/// Raise what a bad position means; the line is that of the check.
[[noreturn]] QORExport void QORRaiseBadPosition(int iLine);
[[noreturn]] QORExport void QORRaiseBadInsertion(int iLine);
[[noreturn]] QORExport void QORRaiseBadSwap(int iLine);

namespace wox::internal {
/// Sorts pointers by a three-way comparison of the pointers themselves; ties keep their order.
QORExport void QORListQSort(void** ioBlock, int iSize, int (*iCompare)(const void*, const void*));
}  // namespace wox::internal

/// List of any pointers; base of the typed lists. Also used for lists of lists.
class QORExport QORListPtrVUXVoidP {
 public:
  explicit QORListPtrVUXVoidP(int iCapacity = 0) { Reserve(iCapacity); }
  QORListPtrVUXVoidP(void* const* iTable, int iCount);
  QORListPtrVUXVoidP(const QORListPtrVUXVoidP& iOther);
  QORListPtrVUXVoidP& operator=(const QORListPtrVUXVoidP& iOther);
  virtual ~QORListPtrVUXVoidP();

  int Size() const { return _Size; }
  void Size(int iSize);  // new entries are null
  void*& operator[](int iPos) {
    if (iPos > 0 && iPos <= _Size) return _entries[iPos - 1];
    QORRaiseBadPosition(__LINE__);
  }
  void* operator[](int iPos) const {
    if (iPos > 0 && iPos <= _Size) return _entries[iPos - 1];
    QORRaiseBadPosition(__LINE__);
  }

  void Append(void* iEntry) {
    if (_Size == _room) Reserve(2 * _room);
    _entries[_Size++] = iEntry;
  }
  void Append(const QORListPtrVUXVoidP& iOther);
  bool AppendUnique(void* iEntry);  // true when it was not there yet
  void AppendUnique(const QORListPtrVUXVoidP& iOther);
  void InsertAt(int iPos, void* iEntry);
  void Swap(int iPos1, int iPos2);

  int Locate(const void* iEntry, int iFrom = 1) const;  // position, 0 = absent
  int NbOccur(const void* iEntry) const;

  void RemovePosition(int iPos);
  int RemoveValue(const void* iEntry);                      // the first one; its old position, 0 = absent
  void Remove(const QORListPtrVUXVoidP& iOther);            // all that the other list holds
  int RemoveNulls();                                        // how many
  int RemoveDuplicates(QORListPtrVUXVoidP* ioRemoved = 0);  // how many; the first ones stay
  void RemoveAll(QORCollec::MemoryHandling iMemory = QORCollec::KeepMemory);

  void FillArray(void** oTable, int iCount) const;  // the first iCount entries at most
  static void Intersection(const QORListPtrVUXVoidP& iFirst, const QORListPtrVUXVoidP& iSecond,
                           QORListPtrVUXVoidP& ioCommon);  // appends, in the order of the first

  void QuickSort(int (*iCompare)(void*, void*)) {
    StableSortBy([iCompare](void* a, void* b) { return iCompare(a, b) < 0; });
  }
  void StableSort(bool (*iLess)(void*, void*)) { StableSortBy(iLess); }

  bool operator==(const QORListPtrVUXVoidP& iOther) const;
  bool operator!=(const QORListPtrVUXVoidP& iOther) const { return !(*this == iOther); }

  void* const* begin() const { return _entries; }
  void* const* end() const { return _entries + _Size; }

 protected:
  template <class Less>
  void StableSortBy(Less iLess) {
    std::stable_sort(_entries, _entries + _Size, iLess);
  }
  static constexpr int _SBSize = 10;  // entries that need no block of their own

 private:
  void Reserve(int iRoom);

  void** _entries = _inside;
  int _Size = 0;
  int _room = _SBSize;
  void* _inside[_SBSize];
};

/// List of pointers to T, which may be a class that is only declared. Slots: room to start with.
template <class T, int Slots = 10>
class QORGMList : public QORListPtrVUXVoidP {
  using Base = QORListPtrVUXVoidP;

 public:
  explicit QORGMList(int iCapacity = 0) : Base(std::max(iCapacity, Slots)) {}
  QORGMList(T* const* iTable, int iCount) : Base(Slots) {
    for (int i = 0; i < iCount; i++) Append(iTable[i]);
  }

  using Base::Size;
  T*& operator[](int iPos) { return reinterpret_cast<T*&>(Base::operator[](iPos)); }
  T* operator[](int iPos) const { return static_cast<T*>(Base::operator[](iPos)); }

  void Append(T* iEntry) { Base::Append(Raw(iEntry)); }
  /// Also a list of a derived class.
  template <class Other, int OtherSlots>
  void Append(const QORGMList<Other, OtherSlots>& iOther) {
    CheckKind<Other>();
    Base::Append(static_cast<const Base&>(iOther));
  }
  bool AppendUnique(T* iEntry) { return Base::AppendUnique(Raw(iEntry)); }
  template <class Other, int OtherSlots>
  void AppendUnique(const QORGMList<Other, OtherSlots>& iOther) {
    CheckKind<Other>();
    Base::AppendUnique(static_cast<const Base&>(iOther));
  }
  void InsertAt(int iPos, T* iEntry) { Base::InsertAt(iPos, Raw(iEntry)); }
  void FillArray(T** oTable, int iCount) const {
    for (int i = 1; i <= std::min(iCount, Size()); i++) oTable[i - 1] = (*this)[i];
  }

  void QuickSort(int (*iCompare)(T*, T*)) {
    StableSortBy([iCompare](void* a, void* b) { return iCompare(static_cast<T*>(a), static_cast<T*>(b)) < 0; });
  }
  /// Any callable that tells whether its first argument comes before its second.
  template <class Less>
  void StableSort(Less iLess) {
    StableSortBy([&iLess](void* a, void* b) { return bool(iLess(static_cast<T*>(a), static_cast<T*>(b))); });
  }

  T* const* begin() const { return reinterpret_cast<T* const*>(Base::begin()); }
  T* const* end() const { return reinterpret_cast<T* const*>(Base::end()); }

 private:
  static void* Raw(T* iEntry) { return const_cast<std::remove_const_t<T>*>(iEntry); }
  template <class Other>
  static void CheckKind() {
    [[maybe_unused]] T* fits = static_cast<Other*>(nullptr);  // a list of something else does not compile
  }
};

#define QORDeclareListPtr(Class, ...)                                                      \
  class QORExport QORListPtr##Class : public QORGMList<Class __VA_OPT__(, ) __VA_ARGS__> { \
   public:                                                                                 \
    using QORGMList<Class __VA_OPT__(, ) __VA_ARGS__>::QORGMList;                          \
  };                                                                                       \
  class QORExport QORListPtrListPOf##Class : public QORGMList<QORListPtr##Class> {         \
   public:                                                                                 \
    using QORGMList<QORListPtr##Class>::QORGMList;                                         \
  }

/// List of values, with the calls of the pointer lists.
template <class T>
class QORValueList {
 public:
  explicit QORValueList(int iCapacity = 0) { _entries.reserve(std::max(iCapacity, 0)); }
  QORValueList(const T* iTable, int iCount) : _entries(iTable, iTable + iCount) {}
  virtual ~QORValueList() = default;
  QORValueList(const QORValueList&) = default;
  QORValueList& operator=(const QORValueList&) = default;

  int Size() const { return int(_entries.size()); }
  void Size(int iSize) { _entries.resize(std::max(iSize, 0)); }  // new entries are T()
  T& operator[](int iPos) { return _entries[Checked(iPos)]; }
  const T& operator[](int iPos) const { return _entries[Checked(iPos)]; }

  void Append(const T& iEntry) { _entries.push_back(iEntry); }
  void Append(const QORValueList& iOther) {
    const std::vector<T> others = iOther._entries;  // the other list may be this one
    _entries.insert(_entries.end(), others.begin(), others.end());
  }
  void InsertAt(int iPos, T iEntry) {
    if (iPos < 1 || iPos > Size() + 1) QORRaiseBadInsertion(__LINE__);
    _entries.insert(_entries.begin() + (iPos - 1), std::move(iEntry));
  }
  void Swap(int iPos1, int iPos2) {
    if (iPos1 < 1 || iPos1 > Size() || iPos2 < 1 || iPos2 > Size()) QORRaiseBadSwap(__LINE__);
    std::swap(_entries[iPos1 - 1], _entries[iPos2 - 1]);
  }

  int Locate(const T& iEntry, int iFrom = 1) const {  // position, 0 = absent
    for (int i = std::max(iFrom, 1); i <= Size(); i++)
      if (_entries[i - 1] == iEntry) return i;
    return 0;
  }
  bool AppendUnique(const T& iEntry) {  // true when it was not there yet
    if (Locate(iEntry)) return false;
    return Append(iEntry), true;
  }
  int NbOccur(const T& iEntry) const { return int(std::count(_entries.begin(), _entries.end(), iEntry)); }
  void RemovePosition(int iPos) { _entries.erase(_entries.begin() + Checked(iPos)); }
  int RemoveValue(const T& iEntry) {  // the first one; its old position, 0 = absent
    const int position = Locate(iEntry);
    if (position) RemovePosition(position);
    return position;
  }
  int RemoveDuplicates() {  // how many; the first ones stay
    std::vector<T> kept;
    for (T& entry : _entries)
      if (std::find(kept.begin(), kept.end(), entry) == kept.end()) kept.push_back(entry);
    const int removed = Size() - int(kept.size());
    _entries.swap(kept);
    return removed;
  }
  void RemoveAll(QORCollec::MemoryHandling iMemory = QORCollec::KeepMemory) {
    _entries.clear();
    if (iMemory == QORCollec::ReleaseMemory) _entries.shrink_to_fit();
  }
  /// Any callable that tells whether its first argument comes before its second.
  template <class Less>
  void StableSort(Less iLess) {
    std::stable_sort(_entries.begin(), _entries.end(), iLess);
  }

  bool operator==(const QORValueList& iOther) const { return _entries == iOther._entries; }
  auto begin() { return _entries.begin(); }
  auto end() { return _entries.end(); }
  auto begin() const { return _entries.begin(); }
  auto end() const { return _entries.end(); }

 protected:
  size_t Checked(int iPos) const {
    if (iPos < 1 || iPos > Size()) QORRaiseBadPosition(__LINE__);
    return iPos - 1;
  }
  std::vector<T> _entries;
};

#define QORDeclareListVal(Class)                                   \
  class QORExport QORListVal##Class : public QORValueList<Class> { \
   public:                                                         \
    using QORValueList<Class>::QORValueList;                       \
  }

/// Array of numbers or plain pointers, which can be sorted.
template <class T>
class QORRawColl : public QORValueList<T> {
 public:
  using QORValueList<T>::QORValueList;
  void QuickSort() { std::sort(this->_entries.begin(), this->_entries.end()); }  // ascending
  int RemoveDuplicates() {                                                       // how many; the first ones stay
    std::unordered_set<T> seen;
    return int(std::erase_if(this->_entries, [&seen](const T& entry) { return !seen.insert(entry).second; }));
  }
};

class QORExport QORRawCollint : public QORRawColl<int> {
 public:
  using QORRawColl::QORRawColl;
};
class QORExport QORRawCollQORULONG32 : public QORRawColl<uint32_t> {
 public:
  using QORRawColl::QORRawColl;
};
class QORExport QORRawColldouble : public QORRawColl<double> {
 public:
  using QORRawColl::QORRawColl;
  using QORRawColl::RemoveDuplicates;
  int RemoveDuplicates(double iDistance);  // of a sorted array: what is not farther from the last one kept; how many
  void QuickSort();                        // ascending, not-a-numbers last
};
class QORExport QORRawCollPV : public QORRawColl<void*> {
 public:
  using QORRawColl::QORRawColl;
  void QuickSort(int (*iCompare)(const void*, const void*)) {  // compares the entries; ties keep their order
    StableSort([iCompare](void* a, void* b) { return iCompare(a, b) < 0; });
  }
};
using QORListOfInt = QORRawCollint;
using QORListOfDouble = QORRawColldouble;

/// The same elements, as often, in any order.
template <class List>
bool AreSameLists(const List& iFirst, const List& iSecond) {
  return iFirst.Size() == iSecond.Size() && std::is_permutation(iFirst.begin(), iFirst.end(), iSecond.begin());
}
QORExport bool AreSameLists(const QORRawColldouble& iFirst, const QORRawColldouble& iSecond, double iTolerance);

/// What the sets and tables below are made of: keys with a value each, in order of insertion.
class QORExport QORKeyTable {
 public:
  using Hash = unsigned int (*)(const void*);
  using Compare = int (*)(const void*, const void*);                         // 0 = the same key
  explicit QORKeyTable(int iBuckets, Hash iHash = 0, Compare iCompare = 0);  // without functions: by identity

  int Size() const { return int(_entries.size()) - _dead; }
  int Find(const void* iKey) const;      // slot, -1 = absent
  int Insert(void* iKey, void* iValue);  // slot of a new key, -1 when it is there already
  bool Remove(const void* iKey);         // the others keep their order
  void RemoveAll();
  int SlotOf(int iPos) const;  // raises on a bad position
  int PositionOf(int iSlot) const;
  int NextSlot(const void* iPrevious) const;  // also behind a key that has just been removed; -1 at the end
  void* Key(int iSlot) const { return _entries[iSlot].key; }
  void*& Value(int iSlot) { return _entries[iSlot].value; }
  void* Value(int iSlot) const { return _entries[iSlot].value; }

 private:
  struct Entry {
    void* key;
    void* value;
    bool alive;
  };
  size_t Bucket(const void* iKey) const;  // where the key stands or would stand
  void Grow();

  std::vector<Entry> _entries;  // removed ones stay as dead entries until the table grows
  std::vector<int> _buckets;    // slot + 1, 0 = free
  std::vector<int> _alive;      // slots in use, kept only while there are dead entries
  int _dead = 0;
  int _lastRemoved = -1;
  Hash _hash;
  Compare _compare;
};

/// Set of pointers. A null may be an entry too. Entries may be removed while Next walks.
class QORExport QORKYVHashTableBase {
 public:
  explicit QORKYVHashTableBase(int iBuckets = 101) : _table(iBuckets) {}
  QORKYVHashTableBase(QORKeyTable::Hash iHash, QORKeyTable::Compare iCompare, int iBuckets = 101)
      : _table(iBuckets, iHash, iCompare) {}
  virtual ~QORKYVHashTableBase() = default;
  QORKYVHashTableBase(const QORKYVHashTableBase&) = default;
  QORKYVHashTableBase& operator=(const QORKYVHashTableBase&) = default;

  bool Insert(const void* iEntry) { return _table.Insert(const_cast<void*>(iEntry), 0) >= 0; }  // true when new
  bool Contains(const void* iEntry) const { return _table.Find(iEntry) >= 0; }
  int Locate(const void* iEntry) const { return _table.PositionOf(_table.Find(iEntry)); }  // position, 0 = absent
  bool Remove(const void* iEntry) { return _table.Remove(iEntry); }
  void RemoveAll() { _table.RemoveAll(); }
  int Size() const { return _table.Size(); }
  void* operator[](int iPos) const { return _table.Key(_table.SlotOf(iPos)); }
  void* Next(const void* iPrevious) const {  // null gives the first one and comes back at the end
    const int slot = _table.NextSlot(iPrevious);
    return slot < 0 ? nullptr : _table.Key(slot);
  }

  bool Contains(const QORKYVHashTableBase& iOther) const;       // all of them; true for an empty set
  bool IsIntersected(const QORKYVHashTableBase& iOther) const;  // at least one in common
  void Intersect(const QORKYVHashTableBase& iOther);            // keeps what the other one holds too
  int RemoveItems(const QORKYVHashTableBase& iOther);           // how many
  bool operator==(const QORKYVHashTableBase& iOther) const {    // in any order
    return Size() == iOther.Size() && Contains(iOther);
  }

 private:
  QORKeyTable _table;
};

/// The same for pointers to T.
template <class T>
class QORKYVHashTable : public QORKYVHashTableBase {
 public:
  using QORKYVHashTableBase::QORKYVHashTableBase;
  bool Insert(const T* iEntry) { return QORKYVHashTableBase::Insert(iEntry); }
  T* operator[](int iPos) const { return static_cast<T*>(QORKYVHashTableBase::operator[](iPos)); }
  T* Next(const T* iPrevious) const { return static_cast<T*>(QORKYVHashTableBase::Next(iPrevious)); }
};

/// Set that refuses null.
class QORExport QORVUXHashTable : public QORKYVHashTableBase {
 public:
  using QORKYVHashTableBase::QORKYVHashTableBase;
  bool Insert(const void* iEntry) { return iEntry && QORKYVHashTableBase::Insert(iEntry); }
};

/// By identity: the functions that tables use unless they are given others.
class QORExport QORVUXHashTableBase {
 public:
  static unsigned int HashKeyFunction(const void* iKey);
  static int CompareFunction(const void* iFirst, const void* iSecond);  // 0 = the same
};

/// Pointers with a pointer each.
class QORExport QORVUXHashTableWithAssoc {
 public:
  explicit QORVUXHashTableWithAssoc(int iBuckets = 101, QORKeyTable::Hash iHash = QORVUXHashTableBase::HashKeyFunction,
                                    QORKeyTable::Compare iCompare = QORVUXHashTableBase::CompareFunction)
      : _table(iBuckets, iHash, iCompare) {}
  virtual ~QORVUXHashTableWithAssoc() = default;
  QORVUXHashTableWithAssoc(const QORVUXHashTableWithAssoc&) = default;
  QORVUXHashTableWithAssoc& operator=(const QORVUXHashTableWithAssoc&) = default;

  bool Insert(const void* iKey, const void* iValue) {  // a key that is there already keeps its value: false
    return _table.Insert(const_cast<void*>(iKey), const_cast<void*>(iValue)) >= 0;
  }
  void SetValue(const void* iKey, const void* iValue) {  // in any case
    if (!Insert(iKey, iValue)) _table.Value(_table.Find(iKey)) = const_cast<void*>(iValue);
  }
  void* Locate(const void* iKey) const {  // its value, or null
    const int slot = _table.Find(iKey);
    return slot < 0 ? nullptr : _table.Value(slot);
  }
  bool Contains(const void* iKey) const { return _table.Find(iKey) >= 0; }
  bool Remove(const void* iKey) { return _table.Remove(iKey); }
  void RemoveAll() { _table.RemoveAll(); }
  int Size() const { return _table.Size(); }
  void* GetKey(int iPos) const { return _table.Key(_table.SlotOf(iPos)); }
  void* GetValue(int iPos) const { return _table.Value(_table.SlotOf(iPos)); }

 private:
  QORKeyTable _table;
};

/// The same for pointers to K with pointers to V.
template <class K, class V>
class QORKYVHashMap : public QORVUXHashTableWithAssoc {
  using Base = QORVUXHashTableWithAssoc;

 public:
  using Base::Base;
  bool Insert(const K* iKey, const V* iValue) { return Base::Insert(iKey, iValue); }
  void SetValue(const K* iKey, const V* iValue) { Base::SetValue(iKey, iValue); }
  V* Locate(const K* iKey) const { return static_cast<V*>(Base::Locate(iKey)); }
  K* GetKey(int iPos) const { return static_cast<K*>(Base::GetKey(iPos)); }
  V* GetValue(int iPos) const { return static_cast<V*>(Base::GetValue(iPos)); }
};

/// Keys and values that are pointers or ints. Insert on a key that is there already replaces its value; an absent key
/// reads 0 or null.
template <class K, class V>
class QORPlainMap {
 public:
  explicit QORPlainMap(int iBuckets = 101) : _table(iBuckets) {}
  virtual ~QORPlainMap() = default;
  QORPlainMap(const QORPlainMap&) = default;
  QORPlainMap& operator=(const QORPlainMap&) = default;

  void Insert(K iKey, V iValue) { _table.SetValue(Raw(iKey), Raw(iValue)); }
  V Locate(K iKey) const { return Plain<V>(_table.Locate(Raw(iKey))); }
  bool Contains(K iKey) const { return _table.Contains(Raw(iKey)); }
  bool Remove(K iKey) { return _table.Remove(Raw(iKey)); }
  void RemoveAll() { _table.RemoveAll(); }
  int Size() const { return _table.Size(); }
  K GetKey(int iPos) const { return Plain<K>(_table.GetKey(iPos)); }
  V GetValue(int iPos) const { return Plain<V>(_table.GetValue(iPos)); }

 private:
  static void* Raw(const void* iValue) { return const_cast<void*>(iValue); }
  static void* Raw(int iValue) { return reinterpret_cast<void*>(intptr_t(iValue)); }
  template <class T>
  static T Plain(void* iValue) {
    if constexpr (std::is_pointer_v<T>)
      return static_cast<T>(iValue);
    else
      return T(reinterpret_cast<intptr_t>(iValue));
  }
  QORVUXHashTableWithAssoc _table;
};

class QORExport QORMapOfPtrToPtr : public QORPlainMap<const void*, void*> {
 public:
  using QORPlainMap::QORPlainMap;
};
class QORExport QORMapOfPtrToInt : public QORPlainMap<const void*, int> {
 public:
  using QORPlainMap::QORPlainMap;
};
class QORExport QORMapOfIntToInt : public QORPlainMap<int, int> {
 public:
  using QORPlainMap::QORPlainMap;
};
class QORExport QORHTableOfIntToInt : public QORPlainMap<int, int> {
 public:
  using QORPlainMap::QORPlainMap;
};
class QORExport QORHTableOfIntToPtr : public QORPlainMap<int, void*> {
 public:
  using QORPlainMap::QORPlainMap;
};
