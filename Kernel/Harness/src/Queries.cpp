#include "Harness/Queries.h"

#include <cstdlib>
#include <fstream>
#include <mutex>

#include "Geometry/Factory.h"
#include "Maths/LinePlaneFrame.h"
#include "Topology/BodyBuilding.h"

namespace {

struct Scenario {
  std::mutex mutex;
  QORString name, folder;
  std::atomic<bool> on{false};
};

Scenario& CurrentScenario() {
  static Scenario current;
  return current;
}

}  // namespace

QORVUXScenario::QORVUXScenario(const char* iName, const char* iFolder) {
  Scenario& current = CurrentScenario();
  const std::lock_guard lock(current.mutex);
  _formerName = std::exchange(current.name, iName);
  _formerFolder = std::exchange(current.folder, iFolder);
  _former = current.on.exchange(true);
}

QORVUXScenario::~QORVUXScenario() {
  Scenario& current = CurrentScenario();
  const std::lock_guard lock(current.mutex);
  current.name = _formerName;
  current.folder = _formerFolder;
  current.on = _former;
}

bool QORVUXIsUnderQWT::IsUnderQWT(int, unsigned char, void*, void*) { return CurrentScenario().on; }
const char* QORVUXIsUnderQWT::GetQWTName() { return IsUnderQWT() ? CurrentScenario().name.CastToCharPtr() : ""; }
const char* QORVUXIsUnderQWT::GetOutputDirectory() {
  return IsUnderQWT() ? CurrentScenario().folder.CastToCharPtr() : "";
}

QORString QORVUXIsUnderQWT::GetFileComputed(const char* iExtension) {
  if (!IsUnderQWT()) return "";
  QORString path(GetOutputDirectory());
  path += DirectorySeparator();
  path += GetQWTName();
  path += ".";
  path += iExtension;
  return path;
}

QORMathQWT* QORMathQWT::GetMathQWT() {
  static QORMathQWT only;
  return QORVUXIsUnderQWT::IsUnderQWT() ? &only : nullptr;
}

int QORMathQWT::GetValue(const char* iName, double& oValue, int, unsigned char) const {
  std::ifstream file(std::string(QORVUXIsUnderQWT::GetOutputDirectory()) + "/" + iName);
  double value;
  if (!(file >> value)) return 0;
  oValue = value;
  return 2;
}

QORVUXQWTScaleManager::QORVUXQWTScaleManager() {
  double ratio = 1;
  if (QORMathQWT* harness = QORMathQWT::GetMathQWT(); harness && harness->GetValue("ScaleRatio", ratio) && ratio > 0)
    _ratio = ratio;
}

QORVUXQWTScaleManager::~QORVUXQWTScaleManager() { delete _transfo; }

void QORVUXQWTScaleManager::Start(QORGeoFactory* iFactory) {
  delete std::exchange(_transfo, nullptr);
  if (_ratio != 1)
    _transfo = new QORTransfoManager(QORMathTransformation(QORMath3x3Matrix(_ratio), QORMathVector(0, 0, 0)), iFactory);
}
