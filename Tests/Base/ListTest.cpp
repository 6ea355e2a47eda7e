/*
 * Checks the lists, hash tables and maps of the collection header against short sequences worked
 * out by hand and, for one table, against a plain vector. The tests share one static array of
 * beads: their addresses serve as entries and keys, and their order in memory tells what order to
 * expect. Beads turns indices into a list to compare with, and ErrorOf turns a raised error into
 * its text. Positions count from 1, so 0 is free to mean that nothing was found.
 */
#include <gtest/gtest.h>

#include <random>

#include "Base/Collection.h"
#include "Base/Error.h"

struct Bead {
  int size;
};
QORDeclareListPtr(Bead);
QORDeclareListPtr(int, 3);
QORDeclareListVal(int);

static Bead beads[100];

/// Beads by their index.
static QORListPtrBead Beads(std::initializer_list<int> iIndices) {
  QORListPtrBead list;
  // A negative index gives a null entry: Beads({3, -1}) is the fourth bead followed by null.
  for (int i : iIndices) list.Append(i < 0 ? nullptr : beads + i);
  return list;
}

/// Text of the error that the code raises; "" when it raises none.
template <class Code>
static std::string ErrorOf(Code iCode) {
  QORError* const error = VUXTkCompatCtx::Run(iCode);
  if (!error) return "";
  // The text is copied before Flush, because the error must not be used after it.
  const std::string text = error->GetShortMessage();
  error->Flush();
  return text;
}

TEST(List, CountsFromOneAndRefusesOtherPositions) {
  QORListPtrBead list = Beads({4, 5, 6});
  EXPECT_EQ(list[1], beads + 4);
  EXPECT_EQ(list[3], beads + 6);

  const std::string position = "iPos > 0 && iPos <= _Size", insertion = "iPos >= 1 && iPos <= _Size+1";
  const std::string swap = "iPos1 > 0 && iPos1 <= _Size && iPos2 > 0 && iPos2 <= _Size";
  QORListValint values;
  values.Append(1);
  QORKYVHashTable<Bead> set;
  const QORListPtrBead& fixed = list;
  // The list holds three entries, values one and set none, so each of these positions is out of
  // range for all of them.
  for (int bad : {0, 4, -1}) {
    EXPECT_EQ(ErrorOf([&] { list[bad] = nullptr; }), position);
    EXPECT_EQ(ErrorOf([&] { (void)fixed[bad]; }), position);
    EXPECT_EQ(ErrorOf([&] { list.RemovePosition(bad); }), position);
    EXPECT_EQ(ErrorOf([&] { list.Swap(1, bad); }), swap);
    EXPECT_EQ(ErrorOf([&] { values[bad] = 1; }), position);
    EXPECT_EQ(ErrorOf([&] { (void)set[bad]; }), position);
  }
  // Position 4 is missing here because inserting just behind the last of three entries is allowed;
  // 5 is the first one too far.
  for (int bad : {0, 5}) EXPECT_EQ(ErrorOf([&] { list.InsertAt(bad, nullptr); }), insertion);
  EXPECT_EQ(list, Beads({4, 5, 6}));

  list.InsertAt(4, beads + 7);
  list.InsertAt(1, beads + 3);
  EXPECT_EQ(list, Beads({3, 4, 5, 6, 7}));
}

TEST(List, MayBeGivenToItself) {
  QORListPtrBead list = Beads({1, 2, 3, 4, 5, 6, 7});
  list.Append(list);  // leaves the room inside the object on the way
  EXPECT_EQ(list, Beads({1, 2, 3, 4, 5, 6, 7, 1, 2, 3, 4, 5, 6, 7}));
  const QORListPtrBead& same = list;
  list = same;
  EXPECT_EQ(list.Size(), 14);
  // The argument shrinks along with the list, and still no entry may be skipped.
  list.Remove(list);
  EXPECT_EQ(list.Size(), 0);

  QORListValint values;
  for (int i = 1; i <= 3; i++) values.Append(i);
  values.Append(values);
  EXPECT_EQ(values.Size(), 6);
  EXPECT_EQ(values[6], 3);
}

TEST(List, SetOperationsKeepTheOrderOfTheFirst) {
  QORListPtrBead list = Beads({3, 1, -1, 3, 2, 1, -1}), removed, common;
  EXPECT_EQ(list.NbOccur(beads + 3), 2);
  EXPECT_EQ(list.Locate(beads + 1, 3), 6);
  // Null counts as a value like the others: the second 3, the second 1 and the second null go, and
  // removed lists them in the order they stood.
  EXPECT_EQ(list.RemoveDuplicates(&removed), 3);
  EXPECT_EQ(list, Beads({3, 1, -1, 2}));
  EXPECT_EQ(removed, Beads({3, 1, -1}));
  EXPECT_EQ(list.RemoveNulls(), 1);

  QORListPtrBead::Intersection(Beads({5, 2, 3, 2}), list, common);
  EXPECT_EQ(common, Beads({2, 3, 2}));
  list.AppendUnique(Beads({2, 8, 8, 1}));
  EXPECT_EQ(list, Beads({3, 1, 2, 8}));
  list.Remove(common);
  EXPECT_EQ(list, Beads({1, 8}));
  // RemoveValue returns the position where the entry stood, not how many went: the 8 was second of
  // two. A value that is absent gives 0.
  EXPECT_EQ(list.RemoveValue(beads + 8), 2);
  EXPECT_EQ(list.RemoveValue(beads + 8), 0);
}

TEST(List, SortingKeepsTheOrderOfTies) {
  QORListPtrBead list;
  for (int i = 0; i < 100; i++) {
    beads[i].size = i % 3;
    list.Append(beads + i);
  }
  list.QuickSort([](Bead* a, Bead* b) { return a->size - b->size; });
  for (int i = 2; i <= 100; i++) {
    ASSERT_LE(list[i - 1]->size, list[i]->size);
    // The beads went in by rising address, so among equal sizes the address must still rise: 0, 3,
    // 6 up to 99 come first, then 1, 4, 7.
    ASSERT_TRUE(list[i - 1]->size < list[i]->size || list[i - 1] < list[i]);
  }
}

TEST(List, NumbersCompareWithinATolerance) {
  QORRawColldouble a, b;
  for (double value : {3.0, 1.0, 2.0}) a.Append(value);
  for (double value : {2.009, 3.0, 0.991}) b.Append(value);
  // The order plays no part, and the largest gap between partners is 0.009, which lies between the
  // two tolerances tried.
  EXPECT_TRUE(AreSameLists(a, b, 0.01));
  EXPECT_FALSE(AreSameLists(a, b, 0.008));
  EXPECT_FALSE(AreSameLists(a, b));

  a.Append(b);
  a.QuickSort();  // 0.991 1 2 2.009 3 3
  // The first of each group of near values stays: 0.991, 2 and 3 remain, while 1, 2.009 and the
  // second 3 go.
  EXPECT_EQ(a.RemoveDuplicates(0.01), 3);
  EXPECT_EQ(a.Size(), 3);
  EXPECT_EQ(a[1], 0.991);
}

/// The same random steps on a table and on a plain vector.
TEST(Table, AgreesWithAPlainListAfterAnySteps) {
  QORKYVHashTable<Bead> table(3);
  std::vector<Bead*> plain;
  std::mt19937 random(1);
  for (int step = 0; step < 20000; step++) {
    Bead* const bead = beads + random() % 100;
    const auto found = std::find(plain.begin(), plain.end(), bead);
    if (random() % 2) {
      ASSERT_EQ(table.Insert(bead), found == plain.end());
      if (found == plain.end()) plain.push_back(bead);
    } else {
      ASSERT_EQ(table.Remove(bead), found != plain.end());
      // Erasing closes the gap and keeps the order of the rest, so the table must do the same for
      // the positions below to agree.
      if (found != plain.end()) plain.erase(found);
    }
    ASSERT_EQ(table.Size(), int(plain.size()));
    const int probe = plain.empty() ? 0 : int(random() % plain.size()) + 1;
    if (!probe) continue;
    ASSERT_EQ(table[probe], plain[probe - 1]);
    ASSERT_EQ(table.Locate(plain[probe - 1]), probe);
    // As probe counts from 1 and the vector from 0, plain[probe] is already the entry after the
    // one asked about.
    ASSERT_EQ(table.Next(plain[probe - 1]), probe == table.Size() ? nullptr : plain[probe]);
  }
}

TEST(Table, EntriesMayGoWhileNextWalks) {
  QORKYVHashTable<Bead> table;
  for (int i = 0; i < 100; i++) table.Insert(beads + i);
  int visited = 0;
  // Next is asked about an entry that has just been removed, so the table must still know where
  // that one stood.
  for (Bead* bead = table.Next(nullptr); bead; bead = table.Next(bead)) {
    visited++;
    table.Remove(bead);
    table.Remove(bead + 1);  // its neighbour is never visited
  }
  EXPECT_EQ(visited, 50);
  EXPECT_EQ(table.Size(), 0);

  // What is inserted on the way is visited, too, even when the table grows.
  table.Insert(beads);
  visited = 0;
  for (Bead* bead = table.Next(nullptr); bead; bead = table.Next(bead)) {
    visited++;
    table.Remove(bead);
    // The table is empty at this moment, and the walk must go on from the removed first bead to
    // the 99 new ones.
    if (bead == beads)
      for (int i = 1; i < 100; i++) table.Insert(beads + i);
  }
  EXPECT_EQ(visited, 100);
}

TEST(Table, SetsCompareWithoutOrder) {
  QORKYVHashTableBase a, b, none;
  for (int i : {1, 2, 3}) a.Insert(beads + i);
  for (int i : {3, 2, 1}) b.Insert(beads + i);
  EXPECT_TRUE(a == b);
  EXPECT_TRUE(a.Contains(none));
  EXPECT_FALSE(a.IsIntersected(none));
  b.Remove(beads + 2);
  EXPECT_FALSE(a == b);
  a.Intersect(b);
  EXPECT_EQ(a[1], beads + 1);
  EXPECT_EQ(a[2], beads + 3);
  EXPECT_EQ(a.RemoveItems(a), 2);

  QORVUXHashTable strict;
  // The plain table takes null as an entry like any other, once; the strict one refuses it from
  // the start.
  EXPECT_TRUE(none.Insert(nullptr));
  EXPECT_FALSE(none.Insert(nullptr));
  EXPECT_FALSE(strict.Insert(nullptr));
}

TEST(Table, AssociationsKeepTheFirstValueAndMapsTheLast) {
  QORVUXHashTableWithAssoc table;
  EXPECT_TRUE(table.Insert(beads, beads + 1));
  EXPECT_FALSE(table.Insert(beads, beads + 2));
  EXPECT_EQ(table.Locate(beads), beads + 1);
  table.SetValue(beads, beads + 3);
  EXPECT_EQ(table.GetValue(1), beads + 3);
  EXPECT_EQ(table.Locate(beads + 1), nullptr);

  QORMapOfPtrToInt map;
  map.Insert(beads, 0);
  map.Insert(beads, -5);
  EXPECT_EQ(map.Locate(beads), -5);
  // A missing key gives 0, the same as a stored 0, so Locate alone does not tell whether a key is
  // there.
  EXPECT_EQ(map.Locate(beads + 1), 0);
  EXPECT_EQ(map.Size(), 1);

  // Keys that are alike by their contents.
  const auto bySize = [](const void* key) { return unsigned(static_cast<const Bead*>(key)->size); };
  const auto compare = [](const void* a, const void* b) {
    return static_cast<const Bead*>(a)->size - static_cast<const Bead*>(b)->size;
  };
  // Both functions must agree: keys that compare as equal need the same hash, or the second would
  // be looked for in the wrong place. Here one and alike both hash to 1 and compare as 0.
  QORVUXHashTableWithAssoc sizes(101, bySize, compare);
  const Bead one{1}, alike{1}, other{2};
  EXPECT_TRUE(sizes.Insert(&one, &one));
  EXPECT_FALSE(sizes.Insert(&alike, &alike));
  EXPECT_TRUE(sizes.Insert(&other, &other));
  EXPECT_EQ(sizes.Locate(&alike), &one);
}
