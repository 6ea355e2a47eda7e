#pragma once
class QORQWTAutoBaseCheckData;
struct Rounding;

/// What was built and what was not, as numbers to compare later runs with.
void CountZones(const Rounding& iRounding, QORQWTAutoBaseCheckData& ioData);
