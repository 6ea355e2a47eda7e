/*
 * Tests the journal that tells which objects became which others. A fixture names twelve faces of
 * two boxes by the letters a to l, so that reports, answers and the whole journal can be written
 * as short strings. The tests ask for the last images and first origins of an object, tidy the
 * journal with Tass and compare its text, and go through nested lists, streaming, filters and the
 * tools that thin it out. Reports have to be made in the order of the story, since a later one
 * builds on the images of an earlier one.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "Base/Stream.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"
#include "Topology/JournalTools.h"

namespace {

using Journal = QORVUXJournal;

/// A journal about the faces of some boxes, written by letters.
class JournalTest : public testing::Test {
 protected:
  JournalTest() {
    // A box has six faces, so the first one supplies a to f and the second one g to l. The boxes
    // count from 1, hence i + 1.
    for (int i = 0; i < 2; i++) {
      QORListPtrQORCell cells;
      _boxes.Append(Shapes::Box(&_factory, 1, 1, 1));
      _boxes[i + 1]->GetCells(2, cells);
      _faces.Append(cells);
    }
  }

  QORListPtrQORGeometry Objects(const std::string& iLetters) {
    QORListPtrQORGeometry objects;
    // The list counts from 1: 'a' becomes 1 and 'l' becomes 12. Other letters have no face behind
    // them.
    for (char letter : iLetters) objects.Append(_faces[letter - 'a' + 1]);
    return objects;
  }
  std::string Letters(const QORListPtrQORGeometry& iObjects) {
    std::string letters;
    for (QORGeometry* object : iObjects) letters += char('a' - 1 + _faces.Locate(object));
    return letters;
  }
  // In these tests 21 is a creation, 23 a modification and 26 a deletion; 24 splits one object, 25
  // joins several, and 27 says that the objects were kept. An iInfo of 0 means that no number is
  // attached.
  void Report(int iType, const std::string& iFirst, const std::string& iLast, int iInfo = 0) {
    QORVUXJournalInfo* info = iInfo ? new QORVUXJournalInfo(iInfo) : nullptr;
    _journal.Report(Journal::Type(iType), Objects(iFirst), Objects(iLast), info);
    // The reference of the caller is given back at once; the journal goes on using the number, as
    // its text shows.
    if (info) info->Release();
  }
  /// "23 a>b; 21 cd>e(101)"
  std::string Text(const QORVUXJournalList& iJournal) {
    std::ostringstream text;
    // Next starts with null and returns null after the last entry. A nested list is no item and
    // gets a text of its own, so that a comparison fails visibly.
    for (Journal* entry = nullptr; (entry = iJournal.Next(entry));) {
      QORVUXJournalItem* item = entry->CastToReportItem();
      if (!item) return "a list in the list";
      text << (text.tellp() > 0 ? "; " : "") << item->GetType() << " " << Letters(*item->GetFirstObjs()) << ">"
           << Letters(*item->GetLastObjs());
      if (item->GetAssociatedInfo()) text << "(" << item->GetAssociatedInfo()->GetValue() << ")";
    }
    return text.str();
  }
  // Request 1 gives only what is left at the end, request 4 also the steps on the way.
  std::string Lasts(const std::string& iObject, int iRequest = 1) {
    QORListPtrQORGeometry found;
    _journal.FindLasts(Objects(iObject)[1], found, iRequest);
    return Letters(found);
  }
  std::string Firsts(const std::string& iObject, int iRequest = 1) {
    QORListPtrQORGeometry found;
    _journal.FindFirsts(Objects(iObject)[1], found, iRequest);
    return Letters(found);
  }

  QORGeoFactory _factory;
  QORListPtrQORBody _boxes;
  QORListPtrQORCell _faces;  // a … l
  QORVUXJournalList _journal;
};

}  // namespace

TEST_F(JournalTest, ChainsLeadFromOriginsToImages) {
  // The story: a becomes b, b is split into c and d, c and e are joined to f, d is deleted, and g
  // is created from f. A creation does not use up its origin, so f remains.
  Report(23, "a", "b");
  Report(24, "b", "cd");
  Report(25, "ce", "f");
  Report(26, "d", "");
  Report(21, "f", "g");
  EXPECT_EQ(Lasts("a"), "fg");  // f lives on beside what was made from it …
  EXPECT_EQ(Lasts("f"), "fg");  // … whoever asks
  EXPECT_EQ(Lasts("a", 4), "bcdfg");
  EXPECT_EQ(Lasts("d"), "");   // deleted
  EXPECT_EQ(Lasts("h"), "h");  // nobody spoke of it
  // From g the way back leads through f to c and e, and from c through b to a. Only e and a have
  // no origin of their own.
  EXPECT_EQ(Firsts("g"), "ea");
  EXPECT_EQ(Firsts("h"), "h");
  Report(26, "h", "i");
  EXPECT_EQ(Lasts("h"), "i");   // its place was taken over …
  EXPECT_EQ(Firsts("i"), "i");  // … by something that was there before
}

// A face is cut in two by one run for each half: what the second one leaves out is in the result of the first.
TEST_F(JournalTest, WhatAnotherRunKeepsLivesOn) {
  Report(23, "a", "b");
  Report(26, "c", "");
  Report(25, "de", "f");
  // This report keeps a, c and d although earlier ones replaced or deleted them, and being kept
  // wins.
  Report(27, "acd", "");
  EXPECT_EQ(Lasts("a"), "ab");
  EXPECT_EQ(Lasts("c"), "c");
  _journal.Tass();
  // As a lives on, its modification becomes a creation of b. The join of d and e becomes a
  // creation of f from both; only e has really gone, with f in its place. The deletion of c
  // disappears.
  EXPECT_EQ(Text(_journal), "21 a>b; 21 de>f; 27 acd>; 26 e>f");
  Report(26, "c", "");
  EXPECT_EQ(Lasts("c"), "");  // this time it has gone for good
}

// One run leaves a face out and another one keeps it, while something is created from it.
TEST_F(JournalTest, TassKeepsWhatLivesOnBesideItsCreations) {
  Report(26, "a", "");
  Report(21, "a", "g");
  // Each box is reported as the result of a run. The first one still contains a, which outweighs
  // its deletion.
  for (QORBody* result : _boxes) _journal.ReportRun({}, result);
  EXPECT_EQ(Lasts("a"), "ag");
  _journal.Tass();
  EXPECT_EQ(Lasts("a"), "ag");
  EXPECT_EQ(Text(_journal), "21 a>g");
}

TEST_F(JournalTest, TassBridgesWhatCameAndWent) {
  // Tidying links what was there before directly to what is left. In "created on the way" b is the
  // last image of a, and c, made from b, ends as d: this leaves 23 a>b and 21 a>d. In "one piece
  // gone" only c remains of two pieces, so the split 24 turns into a plain 23.
  struct Case {
    const char* what;
    std::vector<std::tuple<int, const char*, const char*, int>> reports;
    const char* tidy;
  } cases[] = {
      {"two steps", {{23, "a", "b", 0}, {23, "b", "c", 0}}, "23 a>c"},
      {"pieces of one face", {{24, "a", "bc", 0}, {24, "b", "de", 0}}, "24 a>cde"},
      {"several become one", {{23, "a", "b", 0}, {25, "bc", "d", 0}}, "25 ac>d"},
      {"created on the way", {{23, "a", "b", 0}, {21, "b", "c", 0}, {23, "c", "d", 0}}, "23 a>b; 21 a>d"},
      {"created in pieces that are joined",
       {{21, "a", "b", 0}, {21, "a", "c", 0}, {23, "b", "d", 0}, {23, "c", "d", 0}},
       "21 a>d"},
      {"absorbed with something new", {{21, "a", "b", 0}, {25, "bc", "d", 0}}, "21 ac>d; 26 c>d"},
      {"gone in the end", {{23, "a", "b", 0}, {26, "b", "", 0}}, "26 a>"},
      {"made and gone again", {{21, "a", "b", 0}, {26, "b", "", 0}}, ""},
      {"one piece gone", {{24, "a", "bc", 0}, {26, "b", "", 0}}, "23 a>c"},
      {"the first number stays", {{21, "a", "b", 101}, {23, "b", "c", 7}}, "21 a>c(101)"},
      {"unchanged", {{27, "a", "", 0}}, "27 a>"},
      {"first is last", {{23, "a", "a", 0}}, "27 a>"},
  };
  for (Case& c : cases) {
    SCOPED_TRACE(c.what);
    // The cases share one journal. Forgetting all the letters and tidying empties it, and this is
    // checked before the next case is reported.
    _journal.ForgetObjects(Objects("abcdefghijkl"));
    _journal.Tass();
    ASSERT_EQ(Text(_journal), "");
    for (auto& [type, first, last, info] : c.reports) Report(type, first, last, info);
    _journal.Tass();
    EXPECT_EQ(Text(_journal), c.tidy);
  }
}

TEST_F(JournalTest, NestedListsAndInactiveItems) {
  auto* child = new QORVUXJournalList;
  child->Report(Journal::Modification, Objects("a"), Objects("b"));
  child->Report(Journal::Modification, Objects("c"), Objects("d"));
  _journal.InsertJournal(child);
  Report(23, "b", "e");
  // The two items of the child and the one beside it are counted, but not the child itself.
  EXPECT_EQ(_journal.GetNbItems(), 3);
  EXPECT_EQ(Lasts("a"), "e");
  // This switches off a>b, the first item of the child. The chain breaks there, and a is its own
  // last image again.
  child->Next(nullptr)->SetActiveMode(0);
  EXPECT_EQ(Lasts("a"), "a");
  // Tidying also dissolves the nested list and drops the inactive item.
  _journal.Tass();
  EXPECT_EQ(Text(_journal), "23 c>d; 23 b>e");

  QORMathStream written;
  _journal.Stream(written, &_factory);
  // The copy is printed by the letters of the same faces, so reading has to find the original
  // objects again through the factory.
  QORMathStream read{QORMathStreamBuffer(written.GetFields())};
  std::unique_ptr<QORVUXJournalList> copy(QORVUXJournalList::UnStream(nullptr, &_factory, read));
  EXPECT_EQ(Text(*copy), Text(_journal));
  Journal* first = _journal.Next(nullptr);
  _journal.RemoveReport(first);
  // Removing an entry takes it out of the list without destroying it; the caller has to release
  // it.
  first->Release();
  EXPECT_EQ(Text(_journal), "23 b>e");
}

TEST_F(JournalTest, SpiesFollowWithFilters) {
  Report(23, "a", "b", 101);
  Report(21, "ac", "d", 102);
  auto spied = [&](QORTopJournalSpy& ioSpy, const char* iCell) {
    QORListPtrQORCell cells;
    ioSpy.SpyCell(static_cast<QORCell*>(Objects(iCell)[1]), &_journal, cells);
    QORListPtrQORGeometry objects;
    objects.Append(cells);
    return Letters(objects);
  };
  // Each spy tries one filter. The second ignores the creation of d, and the third drops d because
  // it comes from both a and c. The fourth follows only the report with 102, and the last one
  // wants edges where there are only faces.
  QORTopJournalSpy all(nullptr), modified(nullptr), single(nullptr), numbered(nullptr), edges(nullptr);
  modified.SetFollowOnlyUsingModifyOrders(1);
  single.SetIgnoreObjectsWithMoreThanOneParent(1);
  const int wanted = 102;
  numbered.SetInfoFilter(QORRawCollint(&wanted, 1));
  edges.SetDimension(1);
  EXPECT_EQ(spied(all, "a"), "bd");
  EXPECT_EQ(spied(modified, "a"), "b");
  EXPECT_EQ(spied(single, "a"), "b");
  EXPECT_EQ(spied(numbered, "a"), "d");
  EXPECT_EQ(spied(edges, "a"), "");
}

TEST_F(JournalTest, ToolsReadItAndThinItOut) {
  // b has replaced a, c was made from d, e is gone, and g belongs to the other box.
  Report(Journal::Modification, "a", "b");
  Report(Journal::Creation, "d", "c");
  Report(Journal::Deletion, "e", "");
  Report(Journal::Creation, "d", "g");
  QORListPtrQORCell results;
  QORkyvJournalUtil::ResultCellListFromCreationOrModification(&_journal, results);
  QORListPtrQORGeometry objects;
  objects.Append(results);
  EXPECT_EQ(Letters(objects), "bcg");
  for (const bool isOrigin : {false, true}) {  // d is told for each of its two
    QORListPtrQORCell cells;
    isOrigin ? QORkyvJournalUtil::OriginalCellListFromCreation(&_journal, cells)
             : QORkyvJournalUtil::ResultCellListFromCreation(&_journal, cells);
    objects.RemoveAll();
    objects.Append(cells);
    EXPECT_EQ(Letters(objects), isOrigin ? "dd" : "cg");
  }
  // The first box has the faces a to f, so only the item that leads to g is dropped.
  QORhvoUtilJournal::SuppressJournalItemIfFaceNotInBody(&_journal, _boxes[1]);
  EXPECT_EQ(Text(_journal), "23 a>b; 21 d>c; 26 e>");

  // A corner among origins tells nothing to those who ask for faces.
  QORVertex* const corner = Shapes::VertexAt(_boxes[1], {0, 0, 0});
  QORListPtrQORGeometry origins = Objects("a");
  origins.Append(corner);
  _journal.Report(Journal::Creation, origins, Objects("f"));
  QORkyvJournalUtil::CreateAndAddCreationJournal(corner, Shapes::FaceAt(_boxes[2], {1, .5, .5}), &_journal, &_factory,
                                                 nullptr);
  // The corner is taken out of the origins, not the items out of the journal. The item from a and
  // the corner keeps a; the one from the corner alone stays with no origin, as 21 >l in the last
  // text.
  QORhvoUtilJournal::SuppressVertexJournalItemFromBeforeObjects(&_journal);
  QORListPtrQORGeometry lasts;
  _journal.FindLasts(corner, lasts);
  ASSERT_EQ(lasts.Size(), 1);  // nobody speaks of it any more
  EXPECT_EQ(lasts[1], corner);
  EXPECT_EQ(Lasts("a"), "bf");

  // Nor about edges.
  QOREdge* const edge = Shapes::EdgeAt(_boxes[1], {.5, 0, 0});
  _journal.ReportCreation(Objects("a"), edge);
  _journal.ReportCreation(Objects("a"), corner);
  // The five items of the last text and the two creations just made, one of an edge and one of a
  // vertex, are 7. Each of the following calls removes one of these two.
  EXPECT_EQ(_journal.GetItems().size(), 7u);
  QORhvoUtilJournal::SuppressVertexJournalItem(&_journal);
  EXPECT_EQ(_journal.GetItems().size(), 6u);
  QORhvoUtilJournal::SuppressEdgeJournalItem(&_journal);
  EXPECT_EQ(Text(_journal), "23 a>b; 21 d>c; 26 e>; 21 a>f; 21 >l");
}
