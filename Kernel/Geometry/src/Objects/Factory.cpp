#include "Geometry/Factory.h"

#include <array>
#include <chrono>
#include <new>
#include <random>
#include <shared_mutex>
#include <unordered_map>

#include "Base/Error.h"
#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Base/Trace.h"
#include "Geometry/FactoryOrder.h"
#include "Ground/GeometryData.h"

QORVUXImplementMetaClass(QORGeoFactory, QORVUXVirtual);

/// Traces name objects by type and tag.
[[maybe_unused]] static const bool tagReader = [] {
  QORRegisterTagReader([](const QORVUXVirtual* iObject) {
    const auto* object = dynamic_cast<const QORGeometry*>(iObject);
    return object ? object->GetPersistentTag() : 0u;
  });
  return true;
}();

static unsigned long long NewId() {
  std::random_device random;
  const unsigned long long now = std::chrono::system_clock::now().time_since_epoch().count();
  return ((unsigned long long)random() << 32 | random()) ^ now;
}

/// When each factory was made. Few sets hold cells of several, which alone ask for it.
class Ages {
 public:
  static Ages& Get() {
    static auto* const ages = new Ages;  // factories may outlive all else
    return *ages;
  }
  void Add(const QORGeoFactory* iFactory) {
    const std::lock_guard lock(_mutex);
    _ranks[iFactory] = ++_last;
  }
  void Remove(const QORGeoFactory* iFactory) {
    const std::lock_guard lock(_mutex);
    _ranks.erase(iFactory);
  }
  unsigned long RankOf(const QORGeoFactory* iFactory) {
    const std::shared_lock lock(_mutex);
    const auto found = _ranks.find(iFactory);
    return found == _ranks.end() ? 0 : found->second;
  }

 private:
  std::shared_mutex _mutex;
  std::unordered_map<const QORGeoFactory*, unsigned long> _ranks;
  unsigned long _last = 0;
};

bool QORIsOlderFactory(const QORGeoFactory* iFirst, const QORGeoFactory* iSecond) {
  return Ages::Get().RankOf(iFirst) < Ages::Get().RankOf(iSecond);
}

QORGeoFactory::QORGeoFactory(double iScale)
    : _tolerance(iScale),
      _settings(_tolerance),
      _id(NewId()),
      _wrappers(std::make_unique<QORGeometryMap>()),
      _protected(std::make_unique<QORGeoFactoryProtected>(this)) {
  Ages::Get().Add(this);
}

QORGeoFactory::~QORGeoFactory() {
  Ages::Get().Remove(this);
  // First everything lets go of everything else, then the memory goes, except where somebody holds a reference: such an
  // object lives on as an empty shell.
  std::vector<QORGeometry*> all, parts;
  _objects.ForEach([&](QORGeometry* object) { all.push_back(object); });
  for (QORGeometry* object : all) {
    if (!object->_factory) continue;  // removed by one of the others
    parts.clear();
    object->Vanish(parts);
    object->RemoveAllAttributes(nullptr);
  }
  _objects.ForEach([](QORGeometry* object) {
    object->_factory = nullptr;
    object->Release();
  });
  for (const Removed& removed : _removed)
    if (removed.object) removed.object->Release();
}

unsigned QORGeoFactory::Release() {
  const unsigned left = --_references;
  if (!left) delete this;
  return left;
}

double QORGeoFactory::GetResolution(int iWhich) const {
  return iWhich == 1 ? _tolerance.GetAngle() : _tolerance.GetResolution();
}

// Objects.

void QORGeoFactory::Enter(QORGeometry* iObject) {
  const std::lock_guard lock(_mutex);
  do {
    _lastTag++;
  } while (_lastTag == 0 || !_objects.Add(_lastTag, iObject));
  iObject->_tag = _lastTag;
  iObject->_run = QORRunOfThread();
}

bool QORGeoFactory::SetTag(QORGeometry* iObject, unsigned int iTag) {
  const std::lock_guard lock(_mutex);
  if (!iObject || iObject->_factory != this || iTag == 0) return false;
  if (iObject->_tag == iTag) return true;
  if (!_objects.Add(iTag, iObject)) return false;
  _objects.Remove(iObject->_tag);  // somebody may have seen the former one
  iObject->_tag = iTag;
  _lastTag = std::max(_lastTag, iTag);
  return true;
}

QORGeometry* QORGeoFactory::FindObjectFromTag(unsigned int iTag, int) const {
  const std::lock_guard lock(_mutex);
  return _objects.Find(iTag);
}

QORGeometry* QORGeoFactory::Next(const QORGeometry* iAfter, unsigned int iType) const {
  const std::lock_guard lock(_mutex);
  return _objects.Next(iAfter ? iAfter->_tag : 0, [&](QORGeometry* object) { return object->IsATypeOf(iType); });
}

// Whoever cleans up because memory has run out must not fail again: what finds no room to go then stays as it is until
// the factory goes.
int QORGeoFactory::Remove(QORGeometry* iObject, int iMode) {
  const std::lock_guard lock(_mutex);
  try {
    // One after the other instead of one inside the other: chains of parts can be long.
    std::vector<QORGeometry*> parts;
    for (std::vector<QORGeometry*> due = {iObject}; !due.empty();) {
      QORGeometry* object = due.back();
      due.pop_back();
      if (!object || object->_factory != this || object->_users > 0 || object->IsLocked()) continue;
      parts.clear();
      Removed& removed = _removed.emplace_back(Removed{nullptr, _ended});
      object->Vanish(parts);
      object->RemoveAllAttributes(nullptr);
      _objects.Remove(object->_tag);
      object->_factory = nullptr;
      removed.object = object;  // callers may still hold its address
      if (iMode == 1) due.insert(due.end(), parts.begin(), parts.end());
    }
  } catch (const std::bad_alloc&) {  // its place among the removed stays empty
  }
  return 0;
}

static thread_local QORGeoFactory::Use* innermostUse = nullptr;

QORGeoFactory::Use::Use(QORGeoFactory* iFactory)
    : _factory(iFactory), _outer(innermostUse), _outerRun(QORRunOfThread()) {
  for (const Use* outer = _outer; outer; outer = outer->_outer)
    if (outer->_factory == _factory) _factory = nullptr;
  if (_factory) {
    const std::lock_guard lock(_factory->_mutex);
    _since = _factory->_ended;
    _factory->_uses.insert(_since);
  }
  innermostUse = this;  // last: where memory runs out above, nobody takes it back
  QORBeginRun();
}

// Callers ask a removed object, too, whether it is still there: until the operator after this one has ended.
QORGeoFactory::Use::~Use() {
  innermostUse = _outer;
  QOREndRun(_outerRun);
  if (!_factory) return;
  unsigned long oldest;
  {
    const std::lock_guard lock(_factory->_mutex);
    _factory->_uses.erase(_factory->_uses.find(_since));
    const unsigned long ended = ++_factory->_ended;
    oldest = _factory->_uses.empty() ? ended : *_factory->_uses.begin();
  }
  // Some at a time, outside the lock and without a need for memory, which may just have run out.
  std::array<QORGeometry*, 256> forgotten;
  for (size_t count = forgotten.size(); count == forgotten.size();) {
    count = 0;
    {
      const std::lock_guard lock(_factory->_mutex);
      for (auto& removed = _factory->_removed;
           count < forgotten.size() && !removed.empty() && removed.front().when + 1 < oldest; removed.pop_front())
        forgotten[count++] = removed.front().object;
    }
    for (size_t i = 0; i < count; i++)
      if (forgotten[i]) forgotten[i]->Release();
  }
}

// What other folders make.

QORObjectMakers& QORObjectMakers::Get() {
  static auto* const makers = new QORObjectMakers;  // filled while libraries load, asked until the end
  return *makers;
}

template <class Maker, class... Arguments>
static auto Make(const Maker& iMaker, Arguments... iArguments) {
  if (!iMaker) QORVUXnull("The library that makes these objects is not loaded");
  return iMaker(iArguments...);
}

QORBody* QORGeoFactory::CreateBody(int, const char*, int, int) { return Make(QORObjectMakers::Get().createBody, this); }

QORBody* QORGeoFactory::CreateWireBody(QORCurve* iCurve) {
  return iCurve ? Make(QORObjectMakers::Get().createWireBody, this, iCurve) : nullptr;
}

QORLoop* QORGeoFactory::CreateFaceBorders(QORFace* iFace, const QORSurParam& iLow, const QORSurParam& iHigh) {
  return iFace ? Make(QORObjectMakers::Get().createFaceBorders, iFace, iLow, iHigh) : nullptr;
}

QORGeoFactoryProtected* QORGeoFactoryProtected::GetFactoryProtectedInterface(QORGeoFactory* iFactory) {
  return QORVUXCheck(iFactory)->_protected.get();
}

QORCldPolygon* QORGeoFactoryProtected::CreateCldPolygon(QORBody* iCloud) {
  return Make(QORObjectMakers::Get().createCldPolygon, _factory, iCloud);
}
QORCldScan* QORGeoFactoryProtected::CreateCldScan(int) { return Make(QORObjectMakers::Get().createCldScan, _factory); }
QORCldSetOfPoints* QORGeoFactoryProtected::CreateCldSetOfPointsDBasic() {
  return Make(QORObjectMakers::Get().createCldSetOfPoints, _factory);
}
QORBody* QORGeoFactoryProtected::CreateCldBody(QORCldSetOfPoints* iSet) {
  return Make(QORObjectMakers::Get().createCldBody, _factory, iSet);
}

// Points.

QORPoint* QORGeoFactory::CreatePoint(double iX, double iY, double iZ) {
  return new QORPoint(this, QORMathPoint(iX, iY, iZ));
}

QORPointOnCurve* QORGeoFactory::CreatePointOnCurve(QORCurve* iCurve, const QORCrvParam& iParam) {
  return iCurve ? new QORPointOnCurve(this, iCurve, iParam) : nullptr;
}

QORPointOnEdgeCurve* QORGeoFactory::CreatePointOnEdgeCurve(QOREdgeCurve* iCurve, const QORCrvParam& iParam) {
  return iCurve ? new QORPointOnEdgeCurve(this, iCurve, iParam) : nullptr;
}

QORPointOnSurface* QORGeoFactory::CreatePointOnSurface(QORSurface* iSurface, const QORSurParam& iParam) {
  return iSurface ? new QORPointOnSurface(this, iSurface, iParam) : nullptr;
}

QORMacroPoint* QORGeoFactory::CreateMacroPoint() { return new QORMacroPoint(this); }

QORMacroPoint* QORGeoFactory::CreateMacroPoint(const QORListPtrQORPoint& iPoints) {
  QORMacroPoint* macro = CreateMacroPoint();
  for (QORPoint* point : iPoints) macro->AddPoint(point);
  return macro;
}
