#pragma once
class QORQWTAutoBaseCheckData;
struct Rounding;

/// What was built and what was not, as numbers to compare later runs with. Blends count by what the journal tells.
void CountZones(Rounding& ioRounding, bool iHasBlends, QORQWTAutoBaseCheckData& ioData);
