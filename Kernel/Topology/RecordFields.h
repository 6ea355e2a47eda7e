#pragma once
// How an operator becomes recordable. Its header says QORDeclareRecord(), its source describes its own fields once, for
// writing and reading, and says how it is made from its recorded inputs:
//
//   void QORHollow::Describe(QORRecordFields& ioFields) {
//     ioFields("Thickness", _thickness);
//     ioFields("OpenFaces", _openFaces);
//   }
//   QORImplementRecord(QORHollow, TopHollow) { return new QORHollow(iFactory, iData, iInputs.Body(1)); }
#include "Base/Replay.h"
#include "Base/Stream.h"
#include "Topology/Operator.h"

class QORRecordFields {
 public:
  explicit QORRecordFields(QORVUXStream& ioStream) : _stream(ioStream) {}
  bool IsReading() const { return _stream.IsReading(); }

  void operator()(const char* iLabel, int& ioValue) {
    IsReading() ? void(_stream.ReadLong(ioValue, iLabel)) : _stream.WriteLong(ioValue, iLabel);
  }
  void operator()(const char* iLabel, short& ioValue) {
    IsReading() ? void(_stream.ReadShort(ioValue, iLabel)) : _stream.WriteShort(ioValue, iLabel);
  }
  void operator()(const char* iLabel, bool& ioValue) {
    IsReading() ? void(_stream.ReadBoolean(ioValue, iLabel)) : _stream.WriteBoolean(ioValue, iLabel);
  }
  void operator()(const char* iLabel, double& ioValue) {
    IsReading() ? void(_stream.ReadDouble(ioValue, iLabel)) : _stream.WriteDouble(ioValue, iLabel);
  }
  /// A length in mm: it grows with the model when a case is replayed in another size.
  void Length(const char* iLabel, double& ioValue) {
    (*this)(iLabel, ioValue);
    if (IsReading()) ioValue *= _scale;
  }
  template <class Object>
  void operator()(const char* iLabel, Object*& ioObject) {
    QORIVUXObject* object = ioObject;
    if (!IsReading()) return _stream.WriteObject(object, iLabel);
    _stream.ReadObject(object, iLabel);
    ioObject = dynamic_cast<Object*>(object);
  }
  template <class Object>
  void operator()(const char* iLabel, QORGMList<Object>& ioObjects) {
    std::vector<Object*> objects(ioObjects.begin(), ioObjects.end());
    Each(iLabel, objects, [iLabel](QORRecordFields& ioRecord, Object*& ioObject) { ioRecord(iLabel, ioObject); });
    if (!IsReading()) return;
    ioObjects.RemoveAll();
    for (Object* object : objects) ioObjects.Append(object);
  }
  /// A row of records, each described by iDescribe(fields, record).
  template <class Record, class Describe>
  void Each(const char* iLabel, std::vector<Record>& ioRecords, Describe iDescribe) {
    int count = int(ioRecords.size());
    if (IsReading()) {
      count = 0;
      _stream.ReadCount(count, iLabel);
      ioRecords.assign(size_t(count), Record{});
    } else {
      _stream.WriteLong(count, iLabel);
    }
    for (Record& record : ioRecords) iDescribe(*this, record);
  }
  void SetScale(double iRatio) { _scale = iRatio; }

 private:
  QORVUXStream& _stream;
  double _scale = 1;
};

/// The objects that a recorded operator was declared with, main inputs first, in their order.
class QORExport QORRecordedInputs {
 public:
  QORListPtrQORIVUXObject main, others, references;
  // Refuse the record when the body is missing.
  QORBody* Body(int iRank) const { return At(main, iRank); }
  QORBody* Other(int iRank) const { return At(others, iRank); }
  QORListPtrQORBody Bodies() const;  // the main ones

 private:
  static QORBody* At(const QORListPtrQORIVUXObject& iObjects, int iRank);
};

/// What all recordable operators share.
class QORExport QORRecordFrame {
 public:
  using Make = QORTopOperator* (*)(QORGeoFactory*, const QORTopData&, const QORRecordedInputs&);
  using Describe = void (*)(QORTopOperator&, QORRecordFields&);
  static QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion);
  static void Write(QORVUXStream& ioStream, QORTopOperator& iOperator, Describe iDescribe);
  static QORVUXOperator* Load(QORVUXStream& ioStream, Make iMake, Describe iDescribe);
};

#define QORDeclareRecord()                                                \
 public:                                                                  \
  const QORString* GetOperatorId() override;                              \
  QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion) override; \
  void WriteInput(QORVUXStream& ioStream) override;                       \
  static QORVUXOperator* LoadRecord(QORVUXStream& ioStream);              \
                                                                          \
 private:                                                                 \
  void Describe(class QORRecordFields& ioFields);                         \
  static void DescribeOne(QORTopOperator& ioOperator, QORRecordFields& ioFields)

#define QORImplementRecord(Class, Id)                                                                      \
  static QORTopOperator* make##Id(QORGeoFactory*, const QORTopData&, const QORRecordedInputs&);            \
  const QORString* Class::GetOperatorId() {                                                                \
    static const QORString id(#Id);                                                                        \
    return &id;                                                                                            \
  }                                                                                                        \
  QORExtVUXReplay* Class::IsRecordable(short& oLevel, short& oVersion) {                                   \
    return QORRecordFrame::IsRecordable(oLevel, oVersion);                                                 \
  }                                                                                                        \
  void Class::DescribeOne(QORTopOperator& ioOperator, QORRecordFields& ioFields) {                         \
    static_cast<Class&>(ioOperator).Describe(ioFields);                                                    \
  }                                                                                                        \
  void Class::WriteInput(QORVUXStream& ioStream) { QORRecordFrame::Write(ioStream, *this, &DescribeOne); } \
  QORVUXOperator* Class::LoadRecord(QORVUXStream& ioStream) {                                              \
    return QORRecordFrame::Load(ioStream, &make##Id, &DescribeOne);                                        \
  }                                                                                                        \
  extern "C" QORExport QORVUXOperator* QORLoad##Id(QORVUXStream& ioStream, short, short) {                 \
    return Class::LoadRecord(ioStream);                                                                    \
  }                                                                                                        \
  static QORTopOperator* make##Id([[maybe_unused]] QORGeoFactory* iFactory, const QORTopData& iData,       \
                                  const QORRecordedInputs& iInputs)
