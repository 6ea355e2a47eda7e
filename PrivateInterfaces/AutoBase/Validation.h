#pragma once
// A replayed run beside the recorded one: what was built on the way, or how many edges are sharp where results of
// another build may differ in their cells.
#include "Base/Export.h"

class QORBody;
class QORVUXOutput;

/// Both counts are told; they may differ by the variable QORAutoFilletRestrictedMappingTolerance.
QORExport bool QORHaveAsManySharpEdges(QORBody* iResult, QORBody* iRecorded, QORVUXOutput& ioOut);
/// Compares the numbers that hang on both bodies; a recorded one without any expects none.
QORExport bool QORHaveSameCheckData(QORBody* iResult, QORBody* iRecorded, QORVUXOutput& ioOut);
/// Whether replays are judged by the sharp edges, as the variable QORAutoFilletRestrictedMapping says.
QORExport bool QORComparesSharpEdges();
