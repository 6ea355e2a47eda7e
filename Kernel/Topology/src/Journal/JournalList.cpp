#include "Topology/JournalList.h"

#include <algorithm>
#include <set>
#include <unordered_set>

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Topology/Body.h"

QORVUXImplementMetaClass(QORVUXJournalInfo, QORVUXVirtual);
QORVUXImplementMetaClass(QORVUXJournal, QORVUXVirtual);
QORVUXImplementMetaClass(QORVUXJournalItem, QORVUXJournal);
QORVUXImplementMetaClass(QORVUXJournalList, QORVUXJournal);

unsigned QORVUXJournalInfo::Release() {
  const unsigned left = --_count;
  if (!left) delete this;
  return left;
}

unsigned QORVUXJournal::Release() {
  const unsigned left = _count ? --_count : 0;
  if (!left) delete this;
  return left;
}

void QORVUXJournal::SetActiveMode(int iOn) {
  _active = iOn;
  if (_owner) _owner->Changed();
}

// Items.

QORVUXJournalItem::QORVUXJournalItem(Type iType, const QORListPtrQORGeometry& iFirst,
                                     const QORListPtrQORGeometry& iLast, QORVUXJournalInfo* iInfo)
    : _type(iType), _first(iFirst), _last(iLast), _info(iInfo) {
  _named.reserve(_first.Size() + _last.Size());
  for (const auto* objects : {&_first, &_last}) _named.insert(_named.end(), objects->begin(), objects->end());
  if (_info) _info->AddRef();
}

QORVUXJournalItem::~QORVUXJournalItem() {
  if (_info) _info->Release();
}

QORGeometry* QORVUXJournalItem::GetConstructedObject() const { return _last.Size() ? _last[1] : nullptr; }

void QORVUXJournalItem::SetAssociatedInfo(QORVUXJournalInfo* iInfo) {
  if (iInfo) iInfo->AddRef();
  if (_info) _info->Release();
  _info = iInfo;
}

void QORVUXJournalItem::ForgetObjects(const QORListPtrQORGeometry& iObjects) {
  _first.Remove(iObjects);
  _last.Remove(iObjects);
  if (_owner) _owner->Changed();
}

// Lists.

namespace {

/// A body that may have been removed since.
struct BodyMark {
  QORGeoFactory* factory;
  unsigned int tag;
  bool operator==(const BodyMark&) const = default;

  static BodyMark Of(const QORBody* iBody) { return {iBody->GetFactory(), iBody->GetPersistentTag()}; }
  bool Holds(const QORGeometry* iObject) const {
    const auto* body = dynamic_cast<QORBody*>(factory->FindObjectFromTag(tag));
    return body && body->Contains(dynamic_cast<const QORCell*>(iObject));
  }
};

/// An entry that no reader sees.
class RunMark : public QORVUXJournal {
 public:
  std::vector<BodyMark> inputs;
  BodyMark result{};
};

}  // namespace

/// Active items by the objects that they name.
struct QORVUXJournalList::Index {
  std::vector<QORVUXJournalItem*> items;                                        // in order, nested ones included
  std::unordered_map<const QORGeometry*, std::vector<size_t>> asFirst, asLast;  // ranks of items
  std::vector<RunMark*> runs;
  std::vector<BodyMark> ends;  // results that no later run has worked on

  void Add(RunMark* iRun) {
    runs.push_back(iRun);
    for (const BodyMark& input : iRun->inputs) std::erase(ends, input);
    ends.push_back(iRun->result);
  }
  void Add(QORVUXJournal* iEntry) {
    if (!iEntry->IsActive()) return;
    if (auto* run = dynamic_cast<RunMark*>(iEntry)) return Add(run);
    if (const QORVUXJournalList* nested = iEntry->CastToReportList())
      for (QORVUXJournal* entry : nested->_entries) Add(entry);
    QORVUXJournalItem* item = iEntry->CastToReportItem();
    if (!item) return;
    for (QORGeometry* object : *item->GetFirstObjs()) asFirst[object].push_back(items.size());
    for (QORGeometry* object : *item->GetLastObjs()) asLast[object].push_back(items.size());
    items.push_back(item);
  }
};

QORVUXJournalList::QORVUXJournalList(QORSoftwareConfiguration* iConfiguration, QORVUXJournalList* iParent)
    : _configuration(iConfiguration) {
  if (iParent) iParent->InsertJournal(this);
}

QORVUXJournalList::~QORVUXJournalList() {
  if (_owner) std::erase(_owner->_entries, this), _owner->Changed();
  for (QORVUXJournal* entry : _entries) {
    entry->_owner = nullptr;
    entry->Release();
  }
}

const QORVUXJournalList::Index& QORVUXJournalList::GetIndex() const {
  if (!_index) {
    auto index = std::make_unique<Index>();
    for (QORVUXJournal* entry : _entries) index->Add(entry);
    _index = std::move(index);
  }
  return *_index;
}

void QORVUXJournalList::Changed() {
  for (QORVUXJournalList* list = this; list; list = list->_owner) list->_index.reset();
}

void QORVUXJournalList::Append(QORVUXJournal* iEntry) {
  iEntry->AddRef();
  iEntry->_owner = this;
  _entries.push_back(iEntry);
  // Operators ask between their runs what the list says: building the index anew each time would take longer and
  // longer.
  std::unique_ptr<Index> index = std::move(_index);
  Changed();
  if (index) index->Add(iEntry);
  _index = std::move(index);
}

// Writing.

static QORListPtrQORGeometry WithoutNulls(const QORListPtrQORGeometry& iObjects) {
  QORListPtrQORGeometry objects(iObjects);
  objects.RemoveNulls();
  return objects;
}

void QORVUXJournalList::Report(Type iType, const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast,
                               QORVUXJournalInfo* iInfo) {
  auto item = std::make_unique<QORVUXJournalItem>(iType, iFirst, iLast, iInfo);
  QORListPtrQORGeometry &first = *item->GetFirstObjs(), &last = *item->GetLastObjs();
  first.RemoveNulls();
  last.RemoveNulls();
  if (!first.Size() && !last.Size()) return;
  if (first.Size() && first == last) {
    item->ChangeType(Keep);
    last.RemoveAll();
  }
  Append(item.release());
}

void QORVUXJournalList::ReportCreation(const QORListPtrQORGeometry& iFirst, QORGeometry* iCreated,
                                       QORVUXJournalInfo* iInfo) {
  QORListPtrQORGeometry created;
  created.Append(iCreated);
  if (iCreated) Report(Creation, iFirst, created, iInfo);
}

void QORVUXJournalList::ReportCreation(const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iCreated,
                                       QORVUXJournalInfo* iInfo) {
  for (QORGeometry* object : QORListPtrQORGeometry(iCreated)) ReportCreation(iFirst, object, iInfo);
}

void QORVUXJournalList::ReportDeletion(const QORListPtrQORGeometry& iObjects, QORVUXJournalInfo* iInfo) {
  Report(Deletion, iObjects, {}, iInfo);
}

void QORVUXJournalList::ReportUnspecModify(const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast,
                                           QORVUXJournalInfo* iInfo) {
  QORListPtrQORGeometry first = WithoutNulls(iFirst), last = WithoutNulls(iLast);
  if (!last.Size()) return ReportDeletion(first, iInfo);
  if (!first.Size()) return ReportCreation(first, last, iInfo);
  bool isFace = first[1]->IsATypeOf(0x8012005);
  Type type = first.Size() > 1 ? Absorption : isFace && last.Size() > 1 ? Subdivision : Modification;
  Report(type, first, last, iInfo);
}

void QORVUXJournalList::InsertJournal(QORVUXJournalList* iChild) {
  if (iChild && iChild != this) Append(iChild);
}

void QORVUXJournalList::ReportRun(const QORListPtrQORBody& iInputs, QORBody* iResult) {
  if (!iResult || !iResult->GetFactory()) return;
  auto run = std::make_unique<RunMark>();
  for (QORBody* input : iInputs)
    if (input && input->GetFactory()) run->inputs.push_back(BodyMark::Of(input));
  run->result = BodyMark::Of(iResult);
  Append(run.release());
}

void QORVUXJournalList::DuplicateRuns(QORVUXJournalList* ioTarget) const {
  for (const RunMark* run : std::vector(GetIndex().runs)) {
    auto* copy = new RunMark;
    copy->inputs = run->inputs, copy->result = run->result;
    ioTarget->Append(copy);
  }
}

void QORVUXJournalList::Duplicate(QORVUXJournalList* ioTarget, int) const {
  if (!ioTarget) return;
  DuplicateRuns(ioTarget);
  for (QORVUXJournalItem* item : std::vector(GetIndex().items))
    ioTarget->Append(
        new QORVUXJournalItem(item->GetType(), *item->GetFirstObjs(), *item->GetLastObjs(), item->GetAssociatedInfo()));
}

// Reading.

// Nested lists are entries like items here; Tass flattens them.
QORVUXJournal* QORVUXJournalList::Next(QORVUXJournal* iPrevious) const {
  auto next = _entries.begin();
  if (iPrevious) {
    // Walks go on from where they were: the entry after the last answer is nearly always the next one.
    if (_walk < _entries.size() && _entries[_walk] == iPrevious)
      next += _walk;
    else
      next = std::find(_entries.begin(), _entries.end(), iPrevious);
    if (next != _entries.end()) ++next;
  }
  while (next != _entries.end() && (!(*next)->IsActive() || dynamic_cast<RunMark*>(*next))) ++next;
  _walk = next - _entries.begin();
  return next == _entries.end() ? nullptr : *next;
}

std::vector<QORVUXJournalItem*> QORVUXJournalList::GetItems() const { return GetIndex().items; }

int QORVUXJournalList::GetNbItems() const { return int(GetIndex().items.size()); }

QORVUXJournalList::Fate QORVUXJournalList::GetFate(const QORGeometry* iObject) const {
  const Index& index = GetIndex();
  Fate fate = Untouched;
  if (auto found = index.asFirst.find(iObject); found != index.asFirst.end())
    for (const size_t rank : found->second) {
      const QORVUXJournalItem* const item = index.items[rank];
      if (item->GetType() == Keep)
        fate = fate == Untouched ? Untouched : Back;
      else if (item->GetType() != Creation)
        fate = Gone;
    }
  auto holds = [iObject](const BodyMark& iEnd) { return iEnd.Holds(iObject); };
  return fate == Gone && std::any_of(index.ends.begin(), index.ends.end(), holds) ? Back : fate;
}

int QORVUXJournalList::SearchReportsAbout(QORGeometry* iObject, QORListPtrQORVUXJournal& ioReports) const {
  const Index& index = GetIndex();
  std::set<size_t> about;
  for (auto* table : {&index.asFirst, &index.asLast})
    if (auto found = table->find(iObject); found != table->end())
      about.insert(found->second.begin(), found->second.end());
  for (const size_t rank : about) ioReports.Append(index.items[rank]);
  return int(about.size());
}

namespace {

bool Fits(const QORGeometry* iObject, int iRequest) {
  return !(iRequest & QORVUXJournalCellsOnly) || iObject->IsATypeOf(0x8010004);
}

}  // namespace

void QORVUXJournalList::FindLasts(QORGeometry* iObject, QORListPtrQORGeometry& ioLasts, int iRequest) const {
  if (!iObject) return;
  const Index& index = GetIndex();
  std::unordered_set<const QORGeometry*> seen{iObject};
  std::vector<QORGeometry*> due{iObject}, answers;
  for (size_t next = 0; next < due.size(); next++) {
    QORGeometry* object = due[next];
    // What lives on beside the things made from it is an end as well.
    const bool isEnd = GetFate(object) != Gone;
    if (auto found = index.asFirst.find(object); found != index.asFirst.end())
      for (const size_t rank : found->second) {
        QORVUXJournalItem* const item = index.items[rank];
        if (item->GetType() == Keep) continue;
        for (QORGeometry* last : *item->GetLastObjs())
          if (seen.insert(last).second) due.push_back(last);
      }
    if ((isEnd || (!(iRequest & QORVUXJournalEnds) && next)) && Fits(object, iRequest)) answers.push_back(object);
  }
  for (QORGeometry* answer : answers) ioLasts.AppendUnique(answer);
}

void QORVUXJournalList::FindFirsts(QORGeometry* iObject, QORListPtrQORGeometry& ioFirsts, int iRequest) const {
  if (!iObject) return;
  const Index& index = GetIndex();
  std::unordered_set<const QORGeometry*> seen{iObject};
  std::vector<QORGeometry*> due{iObject}, answers;
  for (size_t next = 0; next < due.size(); next++) {
    QORGeometry* object = due[next];
    bool hasOrigin = false;
    if (auto found = index.asLast.find(object); found != index.asLast.end())
      for (const size_t rank : found->second) {
        QORVUXJournalItem* const item = index.items[rank];
        if (item->GetType() == Deletion) continue;  // it was there before, and only took a place over
        hasOrigin = true;
        for (QORGeometry* first : *item->GetFirstObjs())
          if (seen.insert(first).second) due.push_back(first);
      }
    if ((!hasOrigin || (!(iRequest & QORVUXJournalEnds) && next)) && Fits(object, iRequest)) answers.push_back(object);
  }
  for (QORGeometry* answer : answers) ioFirsts.AppendUnique(answer);
}

// Cleaning.

void QORVUXJournalList::RemoveReport(QORVUXJournal* iEntry, int, int, int) {
  auto found = std::find(_entries.begin(), _entries.end(), iEntry);
  if (found == _entries.end()) return;
  _entries.erase(found);
  iEntry->_owner = nullptr;
  Changed();
}

void QORVUXJournalList::RemoveInactive() {
  for (QORVUXJournal* entry : std::vector(_entries)) {
    if (QORVUXJournalList* nested = entry->CastToReportList()) nested->RemoveInactive();
    if (entry->IsActive()) continue;
    RemoveReport(entry);
    entry->Release();
  }
}

void QORVUXJournalList::ForgetObjects(const QORListPtrQORGeometry& iObjects) {
  for (QORVUXJournalItem* item : std::vector(GetIndex().items)) item->ForgetObjects(iObjects);
}

void QORVUXJournalList::Stream(QORMathStream& ioStream, QORGeoFactory*) const {
  auto write = [&](const QORListPtrQORGeometry& iObjects) {
    ioStream.WriteLong(iObjects.Size(), "Count");
    for (QORGeometry* object : iObjects) ioStream.WriteULong(object->GetPersistentTag(), "Tag");
  };
  // A reader has the items only: a 27 tells it what lives on.
  QORListPtrQORGeometry living;
  for (QORVUXJournalItem* item : GetIndex().items)
    for (QORGeometry* object : *item->GetFirstObjs())
      if (GetFate(object) == Back) living.AppendUnique(object);
  ioStream.WriteLong(GetNbItems() + (living.Size() > 0), "Items");
  auto writeItem = [&](int iType, int iInfo, const QORListPtrQORGeometry& iFirst, const QORListPtrQORGeometry& iLast) {
    ioStream.WriteShort(short(iType), "Type");
    ioStream.WriteLong(iInfo, "Info");
    write(iFirst);
    write(iLast);
  };
  for (QORVUXJournalItem* item : GetIndex().items)
    writeItem(item->GetType(), item->GetAssociatedInfo() ? item->GetAssociatedInfo()->GetValue() : 0,
              *item->GetFirstObjs(), *item->GetLastObjs());
  if (living.Size()) writeItem(Keep, 0, living, {});
}

QORVUXJournalList* QORVUXJournalList::UnStream(QORVUXJournalList* ioFill, QORGeoFactory* iFactory,
                                               QORMathStream& ioStream) {
  auto countOf = [&](const char* iLabel) {
    int count = 0;
    ioStream.ReadLong(count, iLabel);
    // A damaged count must not make us allocate or loop beyond what the stream can hold.
    if (count < 0 || count > ioStream.GetRemaining())
      QORError::Throw(new QORVUXInputError("A journal in the stream is damaged", "QORTopologicalOperators"));
    return count;
  };
  auto read = [&](QORListPtrQORGeometry& oObjects) {
    for (int left = countOf("Count"); left > 0; left--) {
      unsigned int tag = 0;
      ioStream.ReadULong(tag, "Tag");
      oObjects.Append(iFactory->FindObjectFromTag(tag));
    }
  };
  int items = countOf("Items");
  std::unique_ptr<QORVUXJournalList> made(ioFill ? nullptr : new QORVUXJournalList);
  QORVUXJournalList* journal = ioFill ? ioFill : made.get();
  for (; items > 0; items--) {
    short type = 0;
    int value = 0;
    QORListPtrQORGeometry first, last;
    ioStream.ReadShort(type, "Type");
    ioStream.ReadLong(value, "Info");
    read(first);
    read(last);
    QORVUXJournalInfo* info = value ? new QORVUXJournalInfo(value) : nullptr;
    journal->Report(Type(type), first, last, info);
    if (info) info->Release();
  }
  made.release();
  return journal;
}

void QORVUXJournalList::Dump(QORVUXOutput& ioOut, int) const {
  auto write = [&](const QORListPtrQORGeometry& iObjects) {
    for (QORGeometry* object : iObjects) ioOut << " " << QORVUXName(object, 0);
  };
  for (QORVUXJournalItem* item : GetIndex().items) {
    ioOut << int(item->GetType());
    if (item->GetAssociatedInfo()) ioOut << " (" << item->GetAssociatedInfo()->GetValue() << ")";
    ioOut << ":";
    write(*item->GetFirstObjs());
    ioOut << " ->";
    write(*item->GetLastObjs());
    ioOut << "\n";
  }
}
