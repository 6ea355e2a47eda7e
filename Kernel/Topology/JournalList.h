#pragma once
#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/Export.h"
#include "Base/ObjectModel.h"
#include "Base/TopData.h"
#include "Geometry/Geometry.h"

class QORMathStream;
class QORSoftwareConfiguration;
class QORVUXJournal;
class QORVUXJournalItem;
class QORVUXJournalList;
class QORVUXOutput;

QORDeclareListPtr(QORVUXJournal);

/// A number on a journal item: which result of one report, which branch, which rail.
class QORExport QORVUXJournalInfo : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXJournalInfo);

 public:
  explicit QORVUXJournalInfo(int iValue) : _value(iValue) {}
  int GetValue() const { return _value; }
  unsigned AddRef() { return ++_count; }
  unsigned Release();

 private:
  int _value;
  std::atomic<unsigned> _count{1};
};

/// Which objects a search in a journal gives.
enum QORVUXJournalRequest {
  QORVUXJournalEnds = 1,      // ends of chains only, else every object on the way, in order of report
  QORVUXJournalCellsOnly = 4  // no curves and surfaces
};

/// Entry of a journal: an item or a list. Counted, 0 at birth; may be deleted while the count is 0.
class QORExport QORVUXJournal : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORVUXJournal);

 public:
  enum Type {
    Creation = 21,      // last made from first, which live on
    Modification = 23,  // first replaced by last of the same dimension
    Subdivision = 24,   // one face → its pieces
    Absorption = 25,    // several → one, or → all that has come of them together
    Deletion = 26,      // first gone; last objects, if any, take over
    Keep = 27           // unchanged
  };

  virtual QORVUXJournalItem* CastToReportItem() { return nullptr; }
  virtual QORVUXJournalList* CastToReportList() { return nullptr; }
  void SetActiveMode(int iOn);  // an inactive entry is passed over, and dropped by Tass
  int IsActive() const { return _active; }
  unsigned AddRef() { return ++_count; }
  unsigned Release();

 protected:
  friend class QORVUXJournalList;
  QORVUXJournalList* _owner = nullptr;
  std::atomic<unsigned> _count{0};
  bool _active = true;
};

class QORExport QORVUXJournalItem : public QORVUXJournal {
  QORVUXDeclareMetaClass(QORVUXJournalItem);

 public:
  QORVUXJournalItem(Type iType, const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast,
                    QORVUXJournalInfo* iInfo = 0);
  ~QORVUXJournalItem() override;
  QORVUXJournalItem* CastToReportItem() override { return this; }
  Type GetType() const { return _type; }
  void ChangeType(Type iType) { _type = iType; }
  QORListPtrQORGeometry* GetFirstObjs() { return &_first; }
  QORListPtrQORGeometry* GetLastObjs() { return &_last; }
  QORListPtrQORGeometry* GetOldObjects() { return _type == Deletion ? nullptr : &_first; }
  QORListPtrQORGeometry* GetDeletedObjects() { return _type == Deletion ? &_first : nullptr; }
  QORGeometry* GetConstructedObject() const;  // the first of the last objects, or null
  QORVUXJournalInfo* GetAssociatedInfo() const { return _info; }
  void SetAssociatedInfo(QORVUXJournalInfo* iInfo);
  void ForgetObjects(const QORListPtrQORGeometry& iObjects);  // takes them out of both lists

 private:
  Type _type;
  QORListPtrQORGeometry _first, _last;
  std::vector<QORWatched<QORGeometry>> _named;  // removed ones must stay apart from later ones
  QORVUXJournalInfo* _info;
};

/// What became of each cell: ordered items and nested lists. A complete journal, for inputs I and result R: each
/// vertex, edge and face of I that is not in R is a first object of a 23 to 26; each one of R that is not in I is a
/// last object of exactly one 21 to 25 with all its origins; a cell in both has no item; a run that changed nothing
/// leaves a 27.
class QORExport QORVUXJournalList : public QORVUXJournal {
  QORVUXDeclareMetaClass(QORVUXJournalList);

 public:
  explicit QORVUXJournalList(QORSoftwareConfiguration* iConfiguration = 0, QORVUXJournalList* iParent = 0);
  ~QORVUXJournalList() override;
  QORVUXJournalList* CastToReportList() override { return this; }

  // Writing. Null entries are dropped; a report whose last objects are its first ones becomes a 27.
  void Report(Type iType, const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast,
              QORVUXJournalInfo* iInfo = 0);
  void ReportCreation(const QORListPtrQORGeometry& iFirst, QORGeometry* iCreated, QORVUXJournalInfo* iInfo = 0);
  void ReportCreation(const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iCreated,
                      QORVUXJournalInfo* iInfo = 0);  // one item for each object
  void ReportDeletion(const QORListPtrQORGeometry& iObjects, QORVUXJournalInfo* iInfo = 0);
  void ReportUnspecModify(const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast,
                          QORVUXJournalInfo* iInfo = 0);  // 23, 24 or 25 by counts and dimension
  void InsertJournal(QORVUXJournalList* iChild);          // takes it over
  /// Several runs may write into one list, each about its own result. From their bodies the list knows what lives on.
  void ReportRun(const QORListPtrQORBody& iInputs, QORBody* iResult);
  void Duplicate(QORVUXJournalList* ioTarget, int = 1) const;

  // Reading.
  QORVUXJournal* Next(QORVUXJournal* iPrevious) const;  // null starts, null at the end
  int GetNbItems() const;                               // nested ones included
  std::vector<QORVUXJournalItem*> GetItems() const;     // the active ones in order, nested ones included
  /// Origins and images through all chains. What lives on is an image of its own, beside the things created from it; a
  /// deleted object without images answers nothing.
  void FindFirsts(QORGeometry* iObject, QORListPtrQORGeometry& ioFirsts, int iRequest = QORVUXJournalEnds) const;
  void FindLasts(QORGeometry* iObject, QORListPtrQORGeometry& ioLasts, int iRequest = QORVUXJournalEnds) const;
  /// What became of an object, in the end: Gone is what was replaced or deleted, Back what one run left out of its
  /// result while it lives on in that of another, or is kept by a later 27.
  enum Fate { Untouched, Gone, Back };
  Fate GetFate(const QORGeometry* iObject) const;
  int SearchReportsAbout(QORGeometry* iObject, QORListPtrQORVUXJournal& ioReports) const;

  // Cleaning.
  void Tass();  // flattens, drops what is empty or inactive, bridges objects that came and went
  void RemoveInactive();
  void RemoveReport(QORVUXJournal* iEntry, int = 0, int = 0, int = 0);  // then the caller's: release it
  void ForgetObjects(const QORListPtrQORGeometry& iObjects);

  void Stream(QORMathStream& ioStream, QORGeoFactory* iFactory) const;
  static QORVUXJournalList* UnStream(QORVUXJournalList* ioFill, QORGeoFactory* iFactory, QORMathStream& ioStream);
  void Dump(QORVUXOutput& ioOut, int iLevel = 0) const;

 private:
  friend class QORVUXJournalItem;
  friend class QORVUXJournal;
  struct Index;
  const Index& GetIndex() const;
  void Changed();
  void Append(QORVUXJournal* iEntry);
  void DuplicateRuns(QORVUXJournalList* ioTarget) const;

  std::vector<QORVUXJournal*> _entries;
  QORSoftwareConfiguration* _configuration;
  mutable std::unique_ptr<Index> _index;  // items by object, built when first asked for
  mutable size_t _walk = 0;               // where the last walk stands
};
