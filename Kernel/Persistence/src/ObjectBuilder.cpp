// The order in which objects are built.
#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <unordered_map>

#include "Persistence/BuildableObject.h"

QORVUXImplementMetaClass(QORAutoBaseObjectBuilder, QOROracleObject);

using Object = QORAutoBaseBuildableObject;

/// Where builders that work side by side see what the others do. An object is claimed by one of them at a time; nobody
/// waits while he holds a claim, so nobody waits for ever.
class QORBuildBoard {
 public:
  std::mutex mutex;
  std::condition_variable changed;
  int builders = 0;              // that have not run to their end
  std::vector<Object*> objects;  // whose leftovers go with the last builder: others may still need them

  /// The board of all builders that share an oracle.
  static std::shared_ptr<QORBuildBoard> Get(QORTopOracle* iOracle) {
    static std::mutex boardsMutex;
    static std::map<QORTopOracle*, std::weak_ptr<QORBuildBoard>> boards;
    const std::lock_guard lock(boardsMutex);
    std::erase_if(boards, [](auto& iBoard) { return iBoard.second.expired(); });
    auto board = boards[iOracle].lock();
    if (!board) boards[iOracle] = board = std::make_shared<QORBuildBoard>();
    return board;
  }
};

/// One run of a builder. Everything but the calls of constructors and objects happens under the lock of the board.
class QORBuildSchedule {
 public:
  explicit QORBuildSchedule(QORAutoBaseObjectBuilder& ioBuilder)
      : _builder(ioBuilder), _board(*ioBuilder._board), _lock(_board.mutex) {}

  void Run() {
    StartProgress();
    for (auto& group : _builder._groups) {
      for (Object* object : group) Enter(object);
      while (DoNext()) {
      }
    }
  }

  std::vector<Object*> GetObjects() const {
    std::vector<Object*> objects;
    for (const Node& node : _nodes) objects.push_back(node.object);
    return objects;
  }

 private:
  struct Node {
    Object* object;
    QORAutoBaseConstructor* linked = nullptr;  // whose expectations are counted
    int missing = 0;                           // that are not decided yet
    bool done = false;
    std::vector<std::pair<int, QORAutoBaseConstructor*>> waiting;  // nodes that wait for it, with that constructor
  };

  static bool IsDecided(const Object* iObject) {
    return iObject->_status == Object::Built || iObject->_status == Object::Failure ||
           iObject->_status == Object::Unbuildable;
  }

  /// Calls others without the lock, holding a claim on the object. Ordinary errors count as a failure.
  template <class Work>
  bool Claimed(Object* iObject, Work iWork) {
    struct Claim {
      QORBuildSchedule& schedule;
      Object* object;
      Claim(QORBuildSchedule& ioSchedule, Object* iOne) : schedule(ioSchedule), object(iOne) {
        object->_claimed = true;
        schedule._lock.unlock();
      }
      ~Claim() {
        schedule._lock.lock();
        object->_claimed = false;
        schedule._board.changed.notify_all();
      }
    };
    QORError* error = nullptr;
    {
      const Claim claim(*this, iObject);
      error = VUXTkCompatCtx::Run(iWork);
    }
    if (!error) return true;
    if (!QORTopRibObject::FilteredFlush(error)) QORError::Throw(error);
    return false;
  }

  // --- what there is to do

  int Enter(Object* iObject) {
    auto [found, isNew] = _ranks.emplace(iObject, int(_nodes.size()));
    if (isNew) {
      _nodes.emplace_back().object = iObject;
      _open.insert(found->second);
    }
    return found->second;
  }

  /// One step; false when every object entered so far is decided.
  bool DoNext() {
    // All are declared before the first one is built: constructors look at each other's expectations.
    for (auto next = _open.begin(); next != _open.end();) {
      const int rank = *next;
      Object* object = _nodes[rank].object;
      QORAutoBaseConstructor* constructor = object->_constructor;
      if (IsDecided(object)) {
        Settle(rank);
      } else if (constructor && constructor->_declared) {
        Link(rank);
      } else if (!object->_claimed) {
        Declare(object);
        return true;
      }
      next = _open.upper_bound(rank);
    }
    if (!_open.empty()) return Wait();
    for (int rank : _ready) {
      Object* object = _nodes[rank].object;
      if (object->_claimed) continue;
      if (IsStale(rank))
        LookAgain();
      else
        Build(object);
      return true;
    }
    return !_left.empty() && WaitOrBreak();
  }

  /// Another builder has decided it, or given it another constructor.
  bool IsStale(int iRank) const {
    const Object* object = _nodes[iRank].object;
    return IsDecided(object) || object->_constructor != _nodes[iRank].linked;
  }

  void Settle(int iRank) {
    _open.erase(iRank);
    _left.erase(iRank);
    _ready.erase(iRank);
    Node& node = _nodes[iRank];
    if (node.done) return;
    node.done = true;
    for (auto& [rank, constructor] : std::exchange(node.waiting, {}))
      if (_nodes[rank].linked == constructor && !--_nodes[rank].missing && !_nodes[rank].done) _ready.insert(rank);
    CountProgress(node.object);
  }

  /// Counts what an object waits for. A replaced constructor has other expectations: those of the former one count no
  /// more.
  void Link(int iRank) {
    _open.erase(iRank);
    _left.insert(iRank);
    _ready.erase(iRank);
    Object* object = _nodes[iRank].object;
    QORAutoBaseConstructor* constructor = object->_constructor;
    if (_nodes[iRank].linked == constructor) return Ready(iRank);
    _nodes[iRank].linked = constructor;
    _nodes[iRank].missing = 0;
    for (Object* expected : std::vector<Object*>(constructor->_expected)) {
      const int rank = Enter(expected);
      if (IsDecided(expected)) continue;
      _nodes[rank].waiting.emplace_back(iRank, constructor);
      _nodes[iRank].missing++;
    }
    object->_status = _nodes[iRank].missing ? Object::Expecting : Object::Buildable;
    Ready(iRank);
  }

  void Ready(int iRank) {
    if (!_nodes[iRank].missing) _ready.insert(iRank);
  }

  /// Nothing can be built now: either another builder is at it, or objects wait for each other.
  bool WaitOrBreak() {
    bool elsewhere = false;
    for (int rank : _left) {
      if (IsStale(rank)) return LookAgain();
      elsewhere |= _nodes[rank].object->_claimed;
    }
    return elsewhere ? Wait() : BreakCycle();
  }

  bool Wait() {
    _board.changed.wait(_lock);
    return LookAgain();
  }

  bool LookAgain() {
    _open.insert(_left.begin(), _left.end());
    _ready.clear();
    return true;
  }

  // --- one object

  void Declare(Object* iObject) {
    QORAutoBaseConstructor* constructor = iObject->_constructor;
    bool sound = constructor != nullptr;
    if (constructor) {
      constructor->_verdict = -1;
      sound = Claimed(iObject, [&] { constructor->DeclareExpectations(); });
      constructor->_declared = true;
    }
    if (sound && constructor->_verdict == Object::Built)
      iObject->_status = Object::Built;
    else if (!sound || constructor->_verdict >= 0)
      Fail(iObject, constructor, Object::Failure);
  }

  void Build(Object* iObject) {
    QORAutoBaseConstructor* constructor = iObject->_constructor;
    const auto& expected = constructor->_expected;
    if (!std::all_of(expected.begin(), expected.end(), [](Object* iOne) { return iOne->_status == Object::Built; }))
      return Fail(iObject, constructor, Object::Unbuildable);
    constructor->_verdict = -1;
    const bool sound = Claimed(iObject, [&] {
      if (_builder.GetOracle()) _builder.GetOracle()->CheckForInterruption();
      constructor->ConstructBuildableObject(_builder._context, _builder._journal);
    });
    if (sound && constructor->_verdict == Object::Built) {
      iObject->_status = Object::Built;
      Settle(_ranks.at(iObject));
    } else {
      Fail(iObject, constructor, Object::Failure);
    }
  }

  /// The replacement gets its turn; without one the object is lost.
  void Fail(Object* iObject, QORAutoBaseConstructor* iConstructor, int iStatus) {
    const int rank = _ranks.at(iObject);
    QORListPtrQORAutoBaseConstructor further;
    QORAutoBaseConstructor* replacement = nullptr;
    if (iConstructor) Claimed(iObject, [&] { replacement = iConstructor->CreateUnleashedConstructor(further); });
    if (replacement) {
      iObject->SetConstructor(replacement);
      iObject->_status = Object::Buildable;
      _ready.erase(rank);
      _left.erase(rank);
      _open.insert(rank);
    } else if (iObject->_constructor == iConstructor) {
      iObject->_status = iStatus;
      Claimed(iObject, [&] { iObject->OnFailure(); });
      Settle(rank);
    } else {
      _open.insert(rank);  // somebody else gave it another constructor in the meantime
    }
    for (QORAutoBaseConstructor* constructor : further) TakeOver(constructor);
  }

  void TakeOver(QORAutoBaseConstructor* iConstructor) {
    Object* object = iConstructor ? iConstructor->GetBuildableObject() : nullptr;
    if (!object || object->_status == Object::Built) {
      delete iConstructor;
      return;
    }
    object->SetConstructor(iConstructor);
    object->_status = Object::Buildable;
    const int rank = Enter(object);
    _nodes[rank].done = false;
    _left.erase(rank);
    _ready.erase(rank);
    _open.insert(rank);
  }

  /// From the first object that is left along what it waits for, until one comes up again.
  bool BreakCycle() {
    std::vector<Object*> way;
    for (Object* object = _nodes[*_left.begin()].object; std::find(way.begin(), way.end(), object) == way.end();) {
      way.push_back(object);
      const auto& expected = object->_constructor.load()->_expected;
      object = *std::find_if(expected.begin(), expected.end(), [](Object* iOne) { return !IsDecided(iOne); });
      if (auto start = std::find(way.begin(), way.end(), object); start != way.end()) {
        way.erase(way.begin(), start);
        break;
      }
    }
    std::sort(way.begin(), way.end(), [&](Object* a, Object* b) { return _ranks.at(a) < _ranks.at(b); });
    QORListPtrQORAutoBaseBuildableObject cycle, closing;
    for (Object* object : way) cycle.Append(object);
    Object* giving = way.front();
    for (Object* object : way) {
      bool gives = false;
      QORAutoBaseConstructor* constructor = object->_constructor;
      Claimed(object, [&] { gives = constructor->IsGeneratingAnExpectingCycle(cycle, closing); });
      if (!gives) continue;
      giving = object;
      break;
    }
    // While the constructors were asked, another builder may have broken it.
    if (giving->_claimed || IsStale(_ranks.at(giving))) return LookAgain();
    Fail(giving, giving->_constructor, Object::Failure);
    return true;
  }

  // --- progress, by the cost that the objects estimate

  void StartProgress() {
    if (!_builder._bar) return;
    std::vector<Object*> all = _builder._costs;
    if (all.empty())
      for (auto& group : _builder._groups) all.insert(all.end(), group.begin(), group.end());
    for (Object* object : all) _costs[object] = std::max(object->GetBuildCostEstimation(), 0.);
    for (auto& [object, cost] : _costs) _allCosts += cost;
    _builder._bar->StartStep(_builder._step, progressUnits);
  }

  void CountProgress(Object* iObject) {
    auto found = _costs.find(iObject);
    if (found == _costs.end() || _allCosts <= 0) return;
    _costsDone += found->second;
    _costs.erase(found);
    _builder._bar->SetSubstep(int(progressUnits * _costsDone / _allCosts));
  }

  static constexpr int progressUnits = 1000;
  QORAutoBaseObjectBuilder& _builder;
  QORBuildBoard& _board;
  std::unique_lock<std::mutex> _lock;
  std::vector<Node> _nodes;  // in the order of the lists; what they wait for behind them
  std::unordered_map<Object*, int> _ranks;
  std::set<int> _open;   // to be looked at
  std::set<int> _left;   // declared, not decided
  std::set<int> _ready;  // of these, those that can be built
  std::unordered_map<Object*, double> _costs;
  double _allCosts = 0, _costsDone = 0;
};

// ------------------------------------------------------------------ the builder

QORAutoBaseObjectBuilder::QORAutoBaseObjectBuilder(QORTopOracle* iOracle, QORAutoBaseConstructionContext* iContext,
                                                   bool iSingle)
    : QOROracleObject(iOracle),
      _context(iContext),
      _board(iSingle ? std::make_shared<QORBuildBoard>() : QORBuildBoard::Get(iOracle)) {
  const std::lock_guard lock(_board->mutex);
  _board->builders++;
}

QORAutoBaseObjectBuilder::~QORAutoBaseObjectBuilder() { Leave({}); }

void QORAutoBaseObjectBuilder::AppendObjects(const QORListPtrQORAutoBaseBuildableObject& iObjects,
                                             const QORRawCollint& iGroupSizes) {
  // What the sizes leave over is a group of its own.
  int next = 1;
  for (int g = 1; next <= iObjects.Size(); g++) {
    const int size = g <= iGroupSizes.Size() ? std::max(iGroupSizes[g], 0) : iObjects.Size();
    std::vector<Object*> group;
    for (int i = 0; i < size && next <= iObjects.Size(); i++, next++)
      if (iObjects[next]) group.push_back(iObjects[next]);
    if (!group.empty()) _groups.push_back(std::move(group));
  }
}

void QORAutoBaseObjectBuilder::SetObjectsForBuildCostComputation(const QORListPtrQORAutoBaseBuildableObject& iObjects) {
  _costs.clear();
  for (Object* object : iObjects)
    if (object) _costs.push_back(object);
}

void QORAutoBaseObjectBuilder::SetProgressBar(QORAutoBaseProgressBar* iBar, int iStep) {
  _bar = iBar;
  _step = iStep;
}

void QORAutoBaseObjectBuilder::Run() {
  std::vector<Object*> objects;
  {
    QORBuildSchedule schedule(*this);
    schedule.Run();
    objects = schedule.GetObjects();
  }
  Leave(objects);
}

void QORAutoBaseObjectBuilder::Leave(const std::vector<Object*>& iObjects) {
  std::vector<Object*> due;
  {
    const std::lock_guard lock(_board->mutex);
    _board->objects.insert(_board->objects.end(), iObjects.begin(), iObjects.end());
    if (_running) _board->builders--;
    _running = false;
    if (!_board->builders) due.swap(_board->objects);
  }
  std::set<Object*> freed;
  for (Object* object : due)
    if (freed.insert(object).second && StillExists(object)) object->FreeUselessDataAfterConstruction();
}

void QORAutoBaseObjectBuilder::GetAllCreatedObjects(QORListPtrQORAutoBaseBuildableObject&) const {}

int QORAutoBaseThreadObjectBuilder::Run() {
  if (_builder) _builder->Run();
  return 0;
}
