#pragma once
class QORSoftwareConfiguration;
class QORVUXJournalList;

/// What an operator is called with besides its own arguments: configuration and journal, both the caller's, both may be
/// null. Without a journal nothing is recorded.
class QORTopData {
 public:
  QORTopData(QORSoftwareConfiguration* iConfiguration = nullptr, QORVUXJournalList* iJournal = nullptr)
      : _configuration(iConfiguration), _journal(iJournal) {}
  QORTopData(const QORTopData* iData) {  // operators take the data by reference or by address
    if (iData) *this = *iData;
  }
  QORTopData(decltype(nullptr)) {}
  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration; }
  QORVUXJournalList* GetJournal() const { return _journal; }
  void SetJournal(QORVUXJournalList* iJournal) { _journal = iJournal; }

 private:
  QORSoftwareConfiguration* _configuration = nullptr;
  QORVUXJournalList* _journal = nullptr;
};
