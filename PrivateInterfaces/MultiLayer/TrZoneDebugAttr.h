/*
 * Keeps a state for a transition zone together with a layer name, a number and an offset value.
 * Each is set on its own and nothing here checks that they agree.
 */
#pragma once
#include "Base/Text.h"
#include "Geometry/Attributes.h"

enum QORTrZoneDebugAttrState { QORTrZoneUndefined = 0, QORTrZoneOK = 1, QORTrZonePartial = 2, QORTrZoneKO = 3 };

/// On the cells given for a transition zone: what became of it.
class QORExport QORTrZoneDebugAttr : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORTrZoneDebugAttr);
  QORDeclareAttribute();

 public:
  // Only the state can be given here; the name starts empty, and the number and the offset keep
  // their defaults until set.
  explicit QORTrZoneDebugAttr(QORTrZoneDebugAttrState iState = QORTrZoneUndefined) : _state(iState) {}
  QORTrZoneDebugAttrState GetTrZoneState() const { return _state; }
  void SetTrZoneState(QORTrZoneDebugAttrState iState) { _state = iState; }
  const QORUnicodeString& GetLayerName() const { return _layerName; }
  void SetLayerName(const QORUnicodeString& iName) { _layerName = iName; }
  unsigned GetTrZoneId() const { return _id; }  // 0 when there is none
  void SetTrZoneId(unsigned iId) { _id = iId; }
  double GetOffsetValue() const { return _offsetValue; }
  void SetOffsetValue(double iValue) { _offsetValue = iValue; }

  void Dump(QORVUXOutput& ioOut) const override;
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  QORTrZoneDebugAttrState _state;
  QORUnicodeString _layerName;
  unsigned _id = 0;
  // Starts below 0, so that an offset set to 0 differs from one never set.
  double _offsetValue = -1;
};
