/*
 * An attribute that carries a debug number with its precision and an optional colour, and can
 * print, write and read them. Stream and UnStream must list the same fields in the same order.
 */
#include "QORhvoDebugValueAttr.h"

#include "Base/Stream.h"
#include "Base/Trace.h"

QORVUXImplementMetaClass(QORhvoDebugValueAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORhvoDebugValueAttr, QORVUXStreamAttribute);

void QORhvoDebugValueAttr::Dump(QORVUXOutput& ioOut) const {
  ioOut << "\n----------DebugAttr---------------------------------------------\n";
  if (_PrecisionValue == none)
    ioOut << "  _Value = No value record";
  else
    ioOut << "  _Value =" << _Value << "  _PrecisionValue = " << _PrecisionValue;
  ioOut << "\n" << std::string(68, '-') << "\n";
}

void QORhvoDebugValueAttr::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteShort(_PrecisionValue, "");
  ioStream.WriteDouble(_Value, "");
  // This flag tells the reader whether three colour parts follow; without it the next read would
  // start at the wrong place.
  ioStream.WriteShort(_color.has_value(), "");
  if (!_color) return;
  for (short part : {_color->red, _color->green, _color->blue}) ioStream.WriteShort(part, "");
}

void QORhvoDebugValueAttr::UnStream(QORVUXStream& ioStream) {
  short hasColor = 0;
  ioStream.ReadShort(_PrecisionValue, "");
  ioStream.ReadDouble(_Value, "");
  ioStream.ReadShort(hasColor, "");
  // Drops a colour from before, so that a record without one leaves none behind.
  _color.reset();
  if (!hasColor) return;
  Color color{};
  for (short* part : {&color.red, &color.green, &color.blue}) ioStream.ReadShort(*part, "");
  _color = color;
}
