#pragma once
#include <optional>

#include "Geometry/Attributes.h"

/// On a point that is there to be looked at, the offset at it: of a wire between two offsets, or the largest one that a
/// layer allows. It is saved with its point.
class QORExport QORhvoDebugValueAttr : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORhvoDebugValueAttr);
  QORDeclareAttribute();

 public:
  struct Color {
    short red, green, blue;
  };
  QORhvoDebugValueAttr() = default;
  QORhvoDebugValueAttr(double iValue, short iPrecision) : _Value(iValue), _PrecisionValue(iPrecision) {}
  double GetValue(short& oPrecision) const { return oPrecision = _PrecisionValue, _Value; }
  void ModifeValue(double iValue, short = 0) { _Value = iValue, _PrecisionValue = 1; }
  void PutColor(short iRed, short iGreen, short iBlue) { _color = {iRed, iGreen, iBlue}; }
  const Color* GetColor() const { return _color ? &*_color : nullptr; }
  void Dump(QORVUXOutput& ioOut) const override;
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  static constexpr short none = -99;
  double _Value = 0;
  short _PrecisionValue = none;
  std::optional<Color> _color;
};
