#include "Geometry/Attributes.h"

#include <map>
#include <string>

#include "Base/Mutex.h"
#include "Base/Trace.h"
#include "Geometry/Geometry.h"

QORVUXImplementMetaClass(QORVUXAttribute, QORVUXVirtual);
QORVUXImplementMetaClass(QORVUXStreamAttribute, QORVUXAttribute);

// Constant-initialised: other libraries register their attributes before this one has run any code.
constinit QORVUXAttrId QORVUXAttribute::_UAID;
constinit QORVUXAttrId QORVUXStreamAttribute::_UAID(&QORVUXAttribute::_UAID);

namespace {

struct Registry {
  QORMutex mutex;
  std::map<std::pair<std::string, std::string>, QORVUXAttributeDef*> kinds;
  static Registry& Get() {
    static auto* const registry = new Registry;  // never freed: identifiers are asked until the very end
    return *registry;
  }
};

}  // namespace

QORVUXAttributeDef* QORVUXAttributeDef::Find(const char* iClassName, const char* iApplication) {
  Registry& registry = Registry::Get();
  const std::lock_guard lock(registry.mutex);
  const auto found = registry.kinds.find({iClassName, iApplication});
  return found == registry.kinds.end() ? nullptr : found->second;
}

QORVUXAttributeDef* QORVUXAttrId::SecureInit(const char* iClassName, const char* iApplication, QORVUXAttrId& iParent,
                                             int iVersion, QORVUXAttribute* (*iCreate)(), int,
                                             QORVUXAttributeDef** oDef) {
  Registry& registry = Registry::Get();
  const std::lock_guard lock(registry.mutex);
  const auto [kind, isNew] = registry.kinds.try_emplace({iClassName, iApplication}, nullptr);
  if (isNew) {
    auto* def = kind->second = new QORVUXAttributeDef;
    def->_class = kind->first.first.c_str();
    def->_application = kind->first.second.c_str();
    def->_version = iVersion;
    def->_create = iCreate;
    // An attribute knows its identifier, so a first one tells which it is.
    if (QORVUXAttribute* first = def->Create()) {
      QORVUXAttrId* id = first->GetVUXAttrId();
      if (id != &iParent) id->_parent = &iParent, id->_def = def;
      first->AddRef();
      first->Release();
    }
  }
  if (oDef) *oDef = kind->second;
  return kind->second;
}

QORVUXAttribute::~QORVUXAttribute() = default;

unsigned QORVUXAttribute::Release() {
  const unsigned left = --_references;
  if (!left) delete this;
  return left;
}

bool QORVUXAttribute::IsATypeOf(const QORVUXAttrId* iId) const {
  for (const QORVUXAttrId* id = GetVUXAttrId(); id; id = id->GetParent())
    if (id == iId) return true;
  return iId == &_UAID;  // of every kind, also of one that was never registered
}

void QORVUXAttribute::ReportClonableAttributes(QORGeometry*, QORGeometry*) {}

void QORVUXAttribute::Dump(QORVUXOutput& ioOut) const { ioOut << GetMetaClass()->GetName() << "\n"; }

short QORVUXAttribute::QORVUXAttrIdSecureInit() { return 1; }

QORVUXAttribute* QORVUXAttribute::CreateAttribute(const QORVUXAttrId& iId) {
  return iId.GetDef() ? iId.GetDef()->Create() : nullptr;
}

// Streamed attributes.

void QORVUXStreamAttribute::Stream(QORVUXStream&) const {}
void QORVUXStreamAttribute::UnStream(QORVUXStream&) {}
bool QORVUXStreamAttribute::IsStreamable(int* oFlag) const {
  if (oFlag) *oFlag = 1;
  return true;
}
void QORVUXStreamAttribute::AddLink(QORIVUXObject*) {}

short QORVUXStreamAttribute::QORVUXAttrIdSecureInit() { return 1; }
