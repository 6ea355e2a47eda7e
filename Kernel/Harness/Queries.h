#pragma once
// What a run may ask of the test harness. Outside it every answer is no, 0, null or empty; no result depends on them.
#include <string>

#include "Base/Text.h"

class QORGeoFactory;
class QORMathTransformation;
class QORTransfoManager;
class QORVUXOutput;

/// While it lives, runs of this process are under the harness, in this scenario. Its folder holds the scenario's
/// values, one small text file for each, and takes what runs write.
class QORExport QORVUXScenario {
 public:
  QORVUXScenario(const char* iName, const char* iFolder);
  ~QORVUXScenario();
  QORVUXScenario(const QORVUXScenario&) = delete;

 private:
  QORString _formerName, _formerFolder;
  bool _former;
};

class QORExport QORVUXIsUnderQWT {
 public:
  static bool IsUnderQWT(int = 0, unsigned char = 0, void* = 0, void* = 0);
  static const char* DirectorySeparator() { return "/"; }
  static const char* GetQWTName();                           // of the scenario, empty outside
  static const char* GetOutputDirectory();                   // empty outside
  static QORString GetFileComputed(const char* iExtension);  // path in that folder
};

class QORExport QORMathQWT {
 public:
  static QORMathQWT* GetMathQWT();  // null outside
  QORMathQWT* GetCurrentScenario() { return this; }
  bool IsScenarioValid() const { return true; }
  int GetValue(const char* iName, double& oValue, int = 1, unsigned char = 1) const;  // 2 found, 0 not there
};

/// Replays models in another size, so that what depends on absolute lengths shows.
class QORExport QORVUXQWTScaleManager {
 public:
  QORVUXQWTScaleManager();
  ~QORVUXQWTScaleManager();
  double GetScaleRatio() const { return _ratio; }                    // 1.0, or what the scenario says
  QORTransfoManager* GetTransfoManager() const { return _transfo; }  // null at 1.0 and before anything was loaded

  void Start(QORGeoFactory* iFactory);  // by who loads: a new container

 private:
  double _ratio = 1;
  QORTransfoManager* _transfo = nullptr;
};
