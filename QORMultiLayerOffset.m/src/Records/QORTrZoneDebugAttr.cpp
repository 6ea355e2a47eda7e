#include "Base/Stream.h"
#include "Base/Trace.h"
#include "MultiLayer/TrZoneDebugAttr.h"

QORVUXImplementMetaClass(QORTrZoneDebugAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORTrZoneDebugAttr, QORVUXStreamAttribute);

void QORTrZoneDebugAttr::Dump(QORVUXOutput& ioOut) const {
  static const char* const states[] = {"Not Defined", "OK", "Partial", "KO"};
  ioOut << "\n----------DebugAttr---------------------------------------------\n  _LAYERNAME : " << _layerName
        << "\n  _TRZONE_ID : " << _id
        << "\n  _TRANSITIONZONE_STATE : " << states[_state >= QORTrZoneOK && _state <= QORTrZoneKO ? _state : 0]
        << "\n  _OFFSETVALUE : " << _offsetValue
        << "\n--------------------------------------------------------------------\n";
}

void QORTrZoneDebugAttr::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteShort(3, "iVersion"), ioStream.WriteShort(short(_state), "TrZoneState");
  ioStream.WriteString(_layerName, "LayerName"), ioStream.WriteULong(_id, "Id");
  ioStream.WriteDouble(_offsetValue, "OffsetValue");
}

void QORTrZoneDebugAttr::UnStream(QORVUXStream& ioStream) {
  short version = 0, state = 0;
  ioStream.ReadShort(version, "iVersion");
  if (version >= 1) ioStream.ReadShort(state, "TrZoneState");
  _state = QORTrZoneDebugAttrState(state);
  if (version >= 2) ioStream.ReadString(_layerName, "LayerName"), ioStream.ReadULong(_id, "Id");
  if (version >= 3) ioStream.ReadDouble(_offsetValue, "OffsetValue");
}
