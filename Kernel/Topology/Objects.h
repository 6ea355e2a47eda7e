#pragma once
// Everything that bodies are made of: cells, the domains that group them, bodies, sets of cells.
#include "Topology/Body.h"
#include "Topology/CellTables.h"
#include "Topology/Cells.h"
#include "Topology/Domains.h"
