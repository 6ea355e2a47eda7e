#pragma once
class QORhvoHybridVariableOffsetContext;

/// Areas must lie on the base surface, and not on each other. Raises an error at those that don't.
void QORhvoCheckInputAreas(const QORhvoHybridVariableOffsetContext& iContext);
