#pragma once
#include "Base/Replay.h"
