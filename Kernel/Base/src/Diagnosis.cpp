/*
 * Keeps messages with the bodies that show their places, and errors with lists of such messages.
 * Diagnoses and their lists are reference counted, while bodies made only to show a place belong
 * to shared owners in a side table. Each change of location and each last release goes through
 * Exchange, which keeps those owners alive exactly as long as a diagnosis needs them.
 */
#include "Base/Diagnosis.h"

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "Base/PlaceOwner.h"

QORVUXImplementMetaClass(QORVUXDiagnosis, QORVUXVirtual);
QORVUXImplementMetaClass(QORTopOpInError, QORVUXInputError);

namespace {

/// Who removes the bodies that were made to show places. Whoever takes an owner out lets it go behind the lock.
struct PlaceOwners {
  using Owners = std::vector<std::shared_ptr<void>>;
  std::mutex mutex;
  // Weak, so that this table alone keeps no body alive; the strong references are in byDiagnosis.
  std::unordered_map<const QORBody*, std::weak_ptr<void>> byPlace;
  std::unordered_map<const QORVUXDiagnosis*, Owners> byDiagnosis;

  static PlaceOwners& Get() {
    static auto* const owners = new PlaceOwners;  // messages may go at the very end
    return *owners;
  }
  // Gives the diagnosis the owners of its new places and returns the former ones. They must be
  // destroyed by the caller, after the lock is gone, because the end of an owner runs foreign code
  // that could come back here. An owner common to old and new places survives, since it is taken
  // again before the old reference goes. An empty list of places just removes the entry.
  Owners Exchange(const QORVUXDiagnosis* iDiagnosis, std::initializer_list<const QORListPtrQORBody*> iPlaces) {
    const std::lock_guard lock(mutex);
    Owners owners, former;
    for (const QORListPtrQORBody* places : iPlaces)
      for (QORBody* place : *places)
        if (const auto found = byPlace.find(place); found != byPlace.end())
          if (std::shared_ptr<void> owner = found->second.lock()) owners.push_back(std::move(owner));
    const auto known = byDiagnosis.find(iDiagnosis);
    if (known != byDiagnosis.end()) former = std::move(known->second), byDiagnosis.erase(known);
    if (!owners.empty()) byDiagnosis.emplace(iDiagnosis, std::move(owners));
    return former;
  }
};

}  // namespace

// The caller must hold the owner until a diagnosis has been given the place, as only a weak
// reference is kept. Clearing expired entries first also stops a new body at a reused address from
// finding an old owner.
void QORSetPlaceOwner(QORBody* iPlace, const std::shared_ptr<void>& iOwner) {
  PlaceOwners& all = PlaceOwners::Get();
  const std::lock_guard lock(all.mutex);
  std::erase_if(all.byPlace, [](const auto& entry) { return entry.second.expired(); });
  all.byPlace[iPlace] = iOwner;
}

QORVUXDiagnosis::QORVUXDiagnosis(const QORVUXDiagnosis& iOther)
    : QORVUXVirtual(iOther), _message(iOther._message), _main(iOther._main), _context(iOther._context) {
  PlaceOwners::Get().Exchange(this, {&_main, &_context});
}

unsigned QORVUXDiagnosis::Release() {
  const unsigned left = --_count;
  if (left) return left;
  // Taken out before the delete, while the address still identifies this diagnosis. The local then
  // lets the bodies go after the diagnosis that lists them.
  const PlaceOwners::Owners owners = PlaceOwners::Get().Exchange(this, {});
  delete this;
  return 0;
}

void QORVUXDiagnosis::SetLocation(const QORListPtrQORBody& iMain, const QORListPtrQORBody& iContext, int) {
  _main = iMain;
  _context = iContext;
  PlaceOwners::Get().Exchange(this, {&_main, &_context});
}

void QORVUXDiagnosis::SetLocation(QORBody* iMain, QORBody* iContext, int) {
  _main.RemoveAll();
  _context.RemoveAll();
  if (iMain) _main.Append(iMain);
  if (iContext) _context.Append(iContext);
  PlaceOwners::Get().Exchange(this, {&_main, &_context});
}

// Appends without clearing, and passes on no ownership of the bodies.
void QORVUXDiagnosis::GetLocation(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioContext, int) const {
  ioMain.Append(_main);
  ioContext.Append(_context);
}

QORTopOpInError::QORTopOpInError(const QORTopOpInError& iOther) : QORVUXInputError(iOther) {
  iOther.GetDiagnosisList(_diagnoses);
}

static void ReleaseAll(const QORListPtrQORVUXDiagnosis& iDiagnoses) {
  for (QORVUXDiagnosis* diagnosis : iDiagnoses)
    if (diagnosis) diagnosis->Release();
}

QORTopOpInError::~QORTopOpInError() { ReleaseAll(_diagnoses); }

// Takes over the caller's references without adding any. The former ones go last, so a list
// obtained from this same error may be set again: count 1, 2 after GetDiagnosisList, 1 after this
// call.
void QORTopOpInError::SetDiagnosisList(const QORListPtrQORVUXDiagnosis& iDiagnoses, int) {
  const QORListPtrQORVUXDiagnosis former = _diagnoses;
  _diagnoses = iDiagnoses;
  ReleaseAll(former);
}

// Each diagnosis gets a reference that the caller must release; nulls keep their positions.
void QORTopOpInError::GetDiagnosisList(QORListPtrQORVUXDiagnosis& ioDiagnoses, int) const {
  for (QORVUXDiagnosis* diagnosis : _diagnoses) {
    if (diagnosis) diagnosis->AddRef();
    ioDiagnoses.Append(diagnosis);
  }
}

QORTopOpInError* QORPGMErrorStreamTools::CopyTopOpInError(const QORTopOpInError* iError) {
  if (!iError) return nullptr;
  QORListPtrQORVUXDiagnosis shared, copies;
  iError->GetDiagnosisList(shared);
  for (QORVUXDiagnosis* diagnosis : shared) copies.Append(diagnosis ? new QORVUXDiagnosis(*diagnosis) : nullptr);
  ReleaseAll(shared);
  // This copy first shares the diagnoses of the original; SetDiagnosisList then releases those
  // references and puts the separate copies in their place.
  auto* copy = new QORTopOpInError(*iError);
  copy->SetDiagnosisList(copies);
  return copy;
}
