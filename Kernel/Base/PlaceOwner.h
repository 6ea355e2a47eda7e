#pragma once
#include <memory>

#include "Base/Export.h"

class QORBody;

/// A body that was made to show a place goes with the last diagnosis that names it: iOwner removes it when it goes
/// itself. Diagnoses hand places on to each other, so each finds the owner by the body alone.
QORExport void QORSetPlaceOwner(QORBody* iPlace, const std::shared_ptr<void>& iOwner);
