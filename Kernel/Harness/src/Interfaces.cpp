#include "Harness/Interfaces.h"

#include <map>
#include <mutex>
#include <vector>

#include "Harness/OperatorInterfaces.h"

namespace {
std::recursive_mutex interfacesMutex;

struct Uses {
  int interfaces = 0;
  bool areOwners = false;
};
/// Objects that have interfaces now.
std::map<QORVUXVirtual*, Uses>& Objects() {
  static auto* const objects = new std::map<QORVUXVirtual*, Uses>;
  return *objects;
}

/// Filled while libraries are loaded.
std::vector<const QORVUXItfMetaClass*>& Records() {
  static auto* const records = new std::vector<const QORVUXItfMetaClass*>;
  return *records;
}

int StepsUp(const QORVUXVirtualMetaClass* iClass, const QORVUXVirtualMetaClass* iAncestor) {  // -1: not one of them
  int steps = 0;
  for (; iClass && iClass != iAncestor; iClass = iClass->GetParent()) steps++;
  return iClass ? steps : -1;
}
}  // namespace

QORVUXItfMetaClass::QORVUXItfMetaClass(const GUID& iId, const QORVUXItfMetaClass* iParent,
                                       QORVUXVirtualMetaClass* iClass, FromObject iFromObject, FromItf iFromItf)
    : _id(iId), _parent(iParent), _class(iClass), _fromObject(iFromObject), _fromItf(iFromItf) {
  std::lock_guard lock(interfacesMutex);
  Records().push_back(this);
}

QORVUXItfMetaClass::~QORVUXItfMetaClass() {
  std::lock_guard lock(interfacesMutex);
  std::erase(Records(), this);
}

const QORVUXItfMetaClass* QORVUXItfMetaClass::Find(const GUID& iId, const QORVUXVirtualMetaClass* iClass) {
  std::lock_guard lock(interfacesMutex);
  const QORVUXItfMetaClass* best = nullptr;
  int fewest = -1;
  for (const QORVUXItfMetaClass* record : Records()) {
    if (!(record->_id == iId)) continue;
    const int steps = StepsUp(iClass, record->_class);
    if (steps >= 0 && (!best || steps < fewest)) best = record, fewest = steps;
  }
  return best;
}

void QORVUXItfInternalData::Initialize(QORVUXVirtualItf&, QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior) {
  std::lock_guard lock(interfacesMutex);
  Uses& uses = Objects()[_object = &iObject];
  uses.interfaces++;
  if (iBehavior == QORVUXItfObjectIsHandedOver) uses.areOwners = true;
}

void QORVUXItfInternalData::Initialize(QORVUXVirtualItf& iInterface, QORVUXVirtualItf& iOther) {
  Initialize(iInterface, *iOther.GetInternalData()._object, QORVUXItfObjectStays);
}

long QORVUXItfInternalData::OwnerQueryInterface(QORVUXVirtualItf& iInterface, const GUID& iId,
                                                void** oInterface) const {
  if (!oInterface) return E_POINTER;
  *oInterface = nullptr;
  // An interface is also each one that it extends.
  for (const QORVUXItfMetaClass* record = iInterface.GetItfMetaClass(); record; record = record->GetParent())
    if (record->GetId() == iId) return iInterface.AddRef(), *oInterface = &iInterface, S_OK;
  if (const QORVUXItfMetaClass* record = QORVUXItfMetaClass::Find(iId, _object->GetMetaClass()))
    *oInterface = record->CreateFromItf(iInterface);
  return *oInterface ? S_OK : E_FAIL;
}

void QORVUXItfInternalData::Remove(QORVUXVirtualItf&, QORVUXVirtual*& oObjectToDelete) {
  std::lock_guard lock(interfacesMutex);
  oObjectToDelete = nullptr;
  const auto uses = Objects().find(_object);
  if (uses == Objects().end() || --uses->second.interfaces > 0) return;
  if (uses->second.areOwners) oObjectToDelete = _object;
  Objects().erase(uses);
}

QORVUXVirtualItf* QORVUXItfProtectedServices::QueryInterface(QORVUXVirtual* iObject, const GUID& iId,
                                                             QORVUXItfDestrBehavior iBehavior) {
  if (!iObject) return nullptr;
  const QORVUXItfMetaClass* record = QORVUXItfMetaClass::Find(iId, iObject->GetMetaClass());
  return record ? record->CreateFromObject(*iObject, iBehavior) : nullptr;
}

QORVUXVirtual* QORVUXItfProtectedServices::GetHandledObject(const QORVUXVirtualItf* iInterface) {
  return iInterface ? const_cast<QORVUXVirtualItf*>(iInterface)->GetInternalData().GetHandledObject() : nullptr;
}

const QORVUXItfMetaClass& QORIPGMVirtualImpl::QORIPGMVirtual_MetaClass() {
  static const QORVUXItfMetaClass record(
      QORIPGMVirtual::Id(), nullptr, QORVUXVirtual::StaticMetaClass(),
      [](QORVUXVirtual& iObject, QORVUXItfDestrBehavior iBehavior) -> QORVUXVirtualItf* {
        return new QORIPGMVirtualImpl(iObject, iBehavior);
      },
      [](QORVUXVirtualItf& iOther) -> QORVUXVirtualItf* { return new QORIPGMVirtualImpl(iOther); });
  return record;
}

QORVUXImplementItf(QORIPGMVirtual);
QORVUXImplementItf(QORIPGMOperator);
QORVUXImplementItf(QORIPGMGeoOperator);
QORVUXImplementItf(QORIPGMTopOperator);
QORVUXImplementItf(QORIPGMTopMultiResult);
QORVUXImplementItf(QORIPGMDRepOperator);
QORVUXImplementItf(QORIPGMPersistentOperator);
QORVUXImplementItf(QORIPGMPersistentMultiResult);
