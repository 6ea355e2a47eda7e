#pragma once
// The record of what became of each cell, and what reads and mends it.
#include "Topology/JournalList.h"
#include "Topology/JournalTools.h"
