#pragma once
#include "Base/ObjectModel.h"

enum QORMSJSStatus {
  QORMSJSNotRun = -1,
  QORMSJSFailed = 0,
  QORMSJSOK = 1,
  QORMSJSPartial = 2,
  QORMSJSInterrupted = 3,  // of a whole run only
};

/// How much of something was joined as asked, and how much it counts among others.
struct QORMSJSSuccessRate {
  double _SuccessRate = -1;  // 0 to 1; −1: nothing was asked
  double _LinearWeight = 0;  // length of the borders concerned
};
