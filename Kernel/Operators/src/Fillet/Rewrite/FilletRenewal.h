#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Who rounds the top of a block first and its uprights in a later run finds a mitre between two strips at the end of
/// each upright, where no ball of their size or a larger one can roll on. Such strips are taken back, with all that go
/// on from them: the faces beside them meet in sharp edges again, which are targets with the radius that they had.
/// False = there are none, or not all can go.
bool TakeBack(Work& ioWork);

}  // namespace fillets
