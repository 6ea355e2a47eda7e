// What users read when something went wrong that may happen to every operator.
#include "Base/MessageTable.h"

// Each pair joins a key with the text shown for it, and several keys may share one text.
// QORExtGeoOperator::RunOperator throws with the key OperatorWithoutRun and the name of this
// table, so both have to be spelled there as they are here.
static const QORMessageTable operators(
    "QORTopologicalOperators",
    {
        {"InvalidInput", "What the operator was given cannot be used."},
        {"InvalidTopology", "The faces, edges and vertices of a body do not fit together."},
        {"OperatorWithoutRun", "This operator has no algorithm."},
        {"TopOpInInvalidInternalData", "What the operator was given led to data that cannot be."},
        {"TopOpInNull", "A body or the data of the operation is missing."},
        {"TopOpIntInternalOperator", "An inner step of the operator failed."},
        {"TopOpIntInvalidInput", "What the operator was given cannot be used."},
        {"TopOpIntInvalidInternalData", "The operator came to data that cannot be."},
        {"TopologicalOperatorsInputError", "What the operator was given cannot be used."},
        {"TopologicalOperatorsInternalError", "The operator failed."},
    });

// The left string is an identifier and keeps its spelling, since code that raises the error names
// it; only the right one is text for readers.
static const QORMessageTable Maths("QORMathematics",
                                   {{"MathInteruptedOperator_ERR_110", "The operation was interrupted."},
                                    {"MathNoMoreMemory_ERR_111", "There is not enough memory."}});
