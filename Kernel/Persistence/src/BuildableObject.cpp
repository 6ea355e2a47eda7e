#include "Persistence/BuildableObject.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "Base/Trace.h"
#include "Geometry/Factory.h"

QORVUXImplementMetaClass(QORAutoBaseConstructionContext, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseBuildableObject, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseConstructor, QOROracleObject);

QORAutoBaseConstructionContext::QORAutoBaseConstructionContext(QORTopOracle* iOracle,
                                                               QORAutoBaseThreadContext* iContext)
    : QOROracleObject(iOracle), _context(iContext) {
  if (_context) return;
  QORAutoBaseThreadContext* first = iOracle ? iOracle->GetThreadContext() : nullptr;
  _own = std::make_unique<QORAutoBaseThreadContext>(first ? first->GetFactory() : nullptr);
  _context = _own.get();
}

// ------------------------------------------------------------------ objects

namespace {

/// Built as soon as all that it waits for is.
class WaitConstructor : public QORAutoBaseConstructor {
 public:
  using QORAutoBaseConstructor::QORAutoBaseConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }
  const char* GetClassDesc() override { return "wait"; }
};

class FailureConstructor : public QORAutoBaseConstructor {
 public:
  using QORAutoBaseConstructor::QORAutoBaseConstructor;
  void DeclareExpectations() override { SetFailure(); }
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetFailure(); }
  const char* GetClassDesc() override { return "never"; }
};

// Several threads may give one object a constructor, and look at what others wait for while these declare it.
std::mutex constructorMutex;

}  // namespace

QORAutoBaseBuildableObject::QORAutoBaseBuildableObject(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
QORAutoBaseBuildableObject::~QORAutoBaseBuildableObject() = default;

void QORAutoBaseBuildableObject::SetConstructor(QORAutoBaseConstructor* iConstructor) {
  const std::lock_guard lock(constructorMutex);
  if (iConstructor == _constructor) return;
  if (iConstructor) {
    iConstructor->SetBuildableObject(this);
    _all.emplace_back(iConstructor);
  }
  _constructor = iConstructor;
}

void QORAutoBaseBuildableObject::UseWaitConstructor(const QORListPtrQORAutoBaseBuildableObject& iObjects) {
  auto* constructor = new WaitConstructor(GetOracle());
  constructor->SetExpecting(iObjects);
  SetConstructor(constructor);
  if (constructor->_expected.empty()) _status = Built;
}

void QORAutoBaseBuildableObject::UseFailureConstructor() { SetConstructor(new FailureConstructor(GetOracle())); }

void QORAutoBaseBuildableObject::DumpConstructor(QORVUXOutput& ioOut) {
  QORAutoBaseConstructor* constructor = _constructor;
  ioOut << GetClassName() << " " << GetTag() << ": status " << GetStatus();
  if (constructor) {
    ioOut << ", " << constructor->GetClassDesc();
    for (QORAutoBaseBuildableObject* expected : constructor->_expected)
      ioOut << ", waits for " << expected->GetClassName() << " " << expected->GetTag();
  }
  ioOut << "\n";
}

// ------------------------------------------------------------------ constructors

QORAutoBaseConstructor* QORAutoBaseConstructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  return nullptr;
}

bool QORAutoBaseConstructor::IsGeneratingAnExpectingCycle(const QORListPtrQORAutoBaseBuildableObject&,
                                                          QORListPtrQORAutoBaseBuildableObject&) {
  return false;
}

void QORAutoBaseConstructor::SetExpecting(QORAutoBaseBuildableObject* iObject) {
  const std::lock_guard lock(constructorMutex);
  if (iObject && std::find(_expected.begin(), _expected.end(), iObject) == _expected.end())
    _expected.push_back(iObject);
}
void QORAutoBaseConstructor::SetExpecting(const QORListPtrQORAutoBaseBuildableObject& iObjects) {
  for (QORAutoBaseBuildableObject* object : iObjects) SetExpecting(object);
}

bool QORAutoBaseConstructor::WouldExpectingLinkCreationCreateACycle(QORAutoBaseBuildableObject* iObject,
                                                                    int iDepth) const {
  if (!iObject || !_object) return false;
  const std::lock_guard lock(constructorMutex);
  std::unordered_set<QORAutoBaseBuildableObject*> seen = {iObject};
  std::vector<QORAutoBaseBuildableObject*> level = {iObject}, next;
  for (int depth = 0; !level.empty(); depth++) {
    for (QORAutoBaseBuildableObject* object : level) {
      if (object == _object) return true;
      QORAutoBaseConstructor* constructor = object->_constructor;
      if (!constructor || depth >= iDepth) continue;
      for (QORAutoBaseBuildableObject* expected : constructor->_expected)
        if (seen.insert(expected).second) next.push_back(expected);
    }
    level = std::exchange(next, {});
  }
  return false;
}
