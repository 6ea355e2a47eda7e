#pragma once
#include "Maths/Tolerance.h"

class QORBody;
class QORMathBox;

/// How large a part is, for steps that look around in it: a radius may be any small part of it.
class QORExport QORAutoFilletBoxSizeTool {
 public:
  explicit QORAutoFilletBoxSizeTool(const QORTolerance& iTolerance) : _tolerance(iTolerance) {}
  double GetBoxSize(const QORMathBox& iBox) const;  // about a hundredth of a cube, and of a plate as large
  double GetBodySize(QORBody* iBody) const;
  double GetToleranceStep() const { return _tolerance.GetResolution() / 20; }  // smaller radii would not even show

 private:
  const QORTolerance& _tolerance;
};
