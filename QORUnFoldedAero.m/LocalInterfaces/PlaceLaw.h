#pragma once
/// What the laws made here answer at once: no point objects are needed.
class PlaceLaw {
 public:
  virtual ~PlaceLaw() = default;
  /// From a length on one wire to the length on the other; false where nothing answers to it.
  virtual bool Carry(double iPlace, bool iBack, double& oPlace) const = 0;
};
