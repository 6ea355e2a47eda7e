#pragma once
#include "Base/Configuration.h"
#include "Base/Operator.h"
#include "Geometry/Factory.h"

/// When an operator computes: 0 at its creation, 1 at Run or at the first question, whichever comes first.
using QORSkillValue = int;

/// Frame of operators on curves and surfaces. Setters and Run may be repeated; a question asked before Run runs first.
class QORExport QORGeometryOperator : public QORVUXOperator {
 public:
  QORGeometryOperator(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);
  int RunOperator() override;

 protected:
  virtual int Compute() = 0;  // 0 = done
  void Changed() { _done = false; }
  void Ensure() {
    if (!_done) Run();
  }
  double GetResolution() const;

 private:
  bool _done = false;
};

/// Runs a new operator at once when its skill value asks for it.
template <class Operator>
Operator* QORCreated(Operator* iOperator, QORSkillValue iSkill) {
  if (iSkill == 0) iOperator->Run();
  return iOperator;
}
