#include "Persistence/RibObject.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "Base/Error.h"
#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Laws.h"
#include "Geometry/Surfaces.h"
#include "Topology/Domains.h"
#include "Topology/Operator.h"

QORVUXImplementMetaClass(QORTopRibObject, QORVUXVirtual);
QORVUXImplementMetaClass(QORTopRibTraceObject, QORTopRibObject);

namespace {

constexpr char kCatalogue[] = "QORTopologicalOperators";

/// Which objects are alive, in several parts so that threads seldom wait for each other.
class LiveObjects {
 public:
  void Enter(const void* iObject) {
    With(iObject, [&](auto& objects) { return objects.insert(iObject).second; });
  }
  void Leave(const void* iObject) {
    With(iObject, [&](auto& objects) { return objects.erase(iObject) > 0; });
  }
  bool Contains(const void* iObject) {
    return With(iObject, [&](auto& objects) { return objects.count(iObject) > 0; });
  }
  static LiveObjects& Get() {
    static auto* const all = new LiveObjects;  // objects may outlive any static one
    return *all;
  }

 private:
  struct Part {
    std::mutex mutex;
    std::unordered_set<const void*> objects;
  };
  template <class Work>
  bool With(const void* iObject, Work iWork) {
    Part& part = _parts[(reinterpret_cast<uintptr_t>(iObject) >> 6) % _parts.size()];
    const std::lock_guard lock(part.mutex);
    return iWork(part.objects);
  }
  std::array<Part, 64> _parts;
};

std::atomic<int> lastTag{0};

/// Levels of the runs that are open, the last one last.
struct OpenRuns {
  std::mutex mutex;
  std::vector<int> levels;
};
OpenRuns& GetOpenRuns() {
  static OpenRuns runs;
  return runs;
}

}  // namespace

QORTopRibObject::QORTopRibObject() : _tag(++lastTag) { LiveObjects::Get().Enter(this); }
QORTopRibObject::QORTopRibObject(const QORTopRibObject& iOther)
    : QORVUXVirtual(iOther), _tag(++lastTag), _master(iOther._master) {
  LiveObjects::Get().Enter(this);
}
QORTopRibObject::~QORTopRibObject() { LiveObjects::Get().Leave(this); }

bool QORTopRibObject::StillExists(QORTopRibObject* iObject) { return iObject && LiveObjects::Get().Contains(iObject); }

void QORTopRibObject::Dump(QORVUXOutput& ioOut) { ioOut << GetMetaClass()->GetName() << " " << _tag << "\n"; }

void QORTopRibObject::ThrowIfInterrupted() {
  QORVUXProgressBar* bar = _master ? _master->GetProgressBar() : nullptr;
  if (bar && bar->MustInterruptExecution()) QORError::Throw(QORVUXInterruptCreation());
}

void QORTopRibObject::NotifyProblem(QORError* iError) {
  if (iError)
    QORVUXOutput::GetOut() << GetMetaClass()->GetName() << " " << _tag << ": " << iError->GetMessageText() << "\n";
}

void QORTopRibObject::RIBThrow_InvInput() { QORError::Throw(new QORTopOpIntError("InvalidInput", kCatalogue)); }
void QORTopRibObject::RIBThrow_BadTopo() { QORError::Throw(new QORTopOpIntError("InvalidTopology", kCatalogue)); }

QOREdge* QORTopRibObject::ConvertToEdge(QORGeometry* iObject) { return dynamic_cast<QOREdge*>(iObject); }
QORFace* QORTopRibObject::ConvertToFace(QORGeometry* iObject) { return dynamic_cast<QORFace*>(iObject); }
QORWire* QORTopRibObject::ConvertToWire(QORGeometry* iObject) { return dynamic_cast<QORWire*>(iObject); }
QORShell* QORTopRibObject::ConvertToShell(QORGeometry* iObject) { return dynamic_cast<QORShell*>(iObject); }
QORSurface* QORTopRibObject::ConvertToSurface(QORGeometry* iObject) { return dynamic_cast<QORSurface*>(iObject); }
QORLaw* QORTopRibObject::ConvertToLaw(QORGeometry* iObject) { return dynamic_cast<QORLaw*>(iObject); }

bool QORTopRibObject::FilteredFlush(QORError*& ioError) {
  if (!ioError || !ioError->IsSoft()) return false;
  ioError->Flush();
  ioError = nullptr;
  return true;
}

void QORTopRibObject::ResetMaxTag(int iLevel) {
  OpenRuns& runs = GetOpenRuns();
  const std::lock_guard lock(runs.mutex);
  // Runs of one level do not contain each other: what is still open below was left by an error.
  while (!runs.levels.empty() && runs.levels.back() <= iLevel) runs.levels.pop_back();
  if (runs.levels.empty()) lastTag = 0;
  if (iLevel > 1) runs.levels.push_back(iLevel);  // the lowest level holds nothing back, and nobody closes it
}

void QORTopRibObject::ResetMinOperatorLevelForReset() {
  OpenRuns& runs = GetOpenRuns();
  const std::lock_guard lock(runs.mutex);
  if (!runs.levels.empty()) runs.levels.pop_back();
}

// ------------------------------------------------------------------ traces

const char* QORTopRibTraceObject::GetTraceName() const { return GetMetaClass()->GetName(); }

void QORTopRibTraceObject::Trace(const char* iText, const QORListPtrQORTopRibObject* iObjects, int iLevel) {
  if (!iText || iLevel > 0) return;
  auto nameOf = [](const QORTopRibObject* iObject) {
    const auto* traced = dynamic_cast<const QORTopRibTraceObject*>(iObject);
    return std::string(traced ? traced->GetTraceName() : iObject->GetMetaClass()->GetName()) + " " +
           std::to_string(iObject->GetTag());
  };
  std::string text = iText, objects;
  for (int i = 1; iObjects && i <= iObjects->Size(); i++)
    if ((*iObjects)[i]) objects += (objects.empty() ? "" : ", ") + nameOf((*iObjects)[i]);
  auto replace = [&](const char* iMark, const std::string& iName) {
    for (size_t at = text.find(iMark); at != std::string::npos; at = text.find(iMark, at + iName.size()))
      text.replace(at, 2, iName);
  };
  replace("#t", nameOf(this));
  replace("#o", objects);
  QORVUXOutput::GetOut() << text << "\n";
}
