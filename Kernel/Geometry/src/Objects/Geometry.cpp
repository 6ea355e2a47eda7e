#include "Geometry/Geometry.h"

#include <algorithm>
#include <utility>

#include "Geometry/Attributes.h"
#include "Geometry/Factory.h"

QORVUXImplementMetaClass(QORGeometry, QORVUXVirtual);

QORGeometry::QORGeometry(QORGeoFactory* iFactory) : _factory(iFactory) {
  if (iFactory) iFactory->Enter(this);
}

QORGeometry::~QORGeometry() {
  if (_factory) {  // a constructor behind this part failed
    const std::lock_guard lock(_factory->_mutex);
    _factory->_objects.Remove(_tag);
  }
  if (!_attributes) return;
  for (QORVUXAttribute* attribute : *_attributes) attribute->Release();
}

unsigned QORGeometry::Release() const {
  const unsigned left = --_references;
  if (!left) delete this;
  return left;
}

void QORGeometry::Hold(const QORGeometry* iPart) {
  if (iPart) ++iPart->_users;
}

void QORGeometry::Drop(const QORGeometry* iPart) {
  if (iPart) --iPart->_users;
}

void QORGeometry::Vanish(std::vector<QORGeometry*>&) {}

// Attributes.

const std::vector<QORVUXAttribute*>& QORGeometry::GetAttributes() const {
  static const std::vector<QORVUXAttribute*> none;
  return _attributes ? *_attributes : none;
}

QORVUXAttribute* QORGeometry::GetAttribute(const QORVUXAttrId* iId) const {
  for (QORVUXAttribute* attribute : GetAttributes())
    if (attribute->IsATypeOf(iId)) return attribute;
  return nullptr;
}

int QORGeometry::PutAttribute(QORVUXAttribute* iAttribute) {
  if (!iAttribute) return 0;
  iAttribute->AddRef();  // before the former one goes: it may be the same
  if (!_attributes) _attributes = std::make_unique<std::vector<QORVUXAttribute*>>();
  const auto former = std::find_if(_attributes->begin(), _attributes->end(), [&](QORVUXAttribute* attribute) {
    return attribute->GetVUXAttrId() == iAttribute->GetVUXAttrId();
  });
  if (former == _attributes->end()) {
    _attributes->push_back(iAttribute);
  } else {
    QORVUXAttribute* replaced = *former;
    *former = iAttribute;
    replaced->Release();
  }
  iAttribute->PutObject(this);
  return 1;
}

int QORGeometry::RemoveAttribute(const QORVUXAttrId* iId) {
  if (!_attributes) return 0;
  for (auto found = _attributes->begin(); found != _attributes->end(); ++found)
    if ((*found)->IsATypeOf(iId)) {
      QORVUXAttribute* removed = *found;
      _attributes->erase(found);
      removed->Release();
      return 1;
    }
  return 0;
}

int QORGeometry::RemoveAllAttributes(const QORVUXAttrId* iId) {
  if (!_attributes || _attributes->empty()) return 0;
  const std::vector<QORVUXAttribute*> all = iId ? *_attributes : std::exchange(*_attributes, {});
  std::erase_if(*_attributes, [&](QORVUXAttribute* attribute) { return !iId || attribute->IsATypeOf(iId); });
  int count = 0;
  for (QORVUXAttribute* attribute : all)
    if (std::find(_attributes->begin(), _attributes->end(), attribute) == _attributes->end())
      attribute->Release(), count++;
  return count;
}

void QORGeometry::CopyAttributesTo(QORGeometry* ioCopy) const {
  for (QORVUXAttribute* attribute : std::vector<QORVUXAttribute*>(GetAttributes())) {
    if (attribute->IsClonableAttribute()) ioCopy->PutAttribute(attribute);
    attribute->ReportClonableAttributes(const_cast<QORGeometry*>(this), ioCopy);
  }
}
