#pragma once
// How an operator becomes recordable. Its header says QORDeclareRecord(), its source describes its own fields once, for
// writing and reading, and says how it is made from its recorded inputs:
//
//   void QORHollow::Describe(QORRecordFields& ioFields) {
//     ioFields("Thickness", _thickness);
//     ioFields("OpenFaces", _openFaces);
//   }
//   QORImplementRecord(QORHollow, TopHollow) { return new QORHollow(iFactory, iData, iInputs.Body(1)); }
//
// That also registers the loader; no list of operators is to be kept elsewhere. A block that has changed since its
// first version says so: QORImplementRecord(QORHollow, TopHollow, .version = 3), and asks GetVersion() for fields that
// came later. Where the fields belong to an implementation behind the operator, Describe passes them on to it.
#include "Base/Replay.h"
#include "Base/Stream.h"
#include "Topology/Operator.h"

/// The objects that a recorded operator was declared with, main inputs first, in their order.
class QORExport QORRecordedInputs {
 public:
  QORListPtrQORIVUXObject main, others, references;
  // Refuse the record when the body is missing.
  QORBody* Body(int iRank) const { return At(main, iRank); }
  QORBody* Other(int iRank) const;
  QORListPtrQORBody Bodies() const;  // the main ones
  /// The next of the others, after those that were asked for by rank; null at the end.
  QORIVUXObject* Next() const { return _taken < others.Size() ? others[++_taken] : nullptr; }
  void Skip(int iCount) { _taken += iCount; }

 private:
  static QORBody* At(const QORListPtrQORIVUXObject& iObjects, int iRank);
  mutable int _taken = 0;
};

/// How the block of an operator is laid out.
struct QORRecordLayout {
  const char* header = "Own";
  short version = 2;  // the newest, which is written
  short oldest = 1;   // that is still read
  /// Whoever runs the operator again changes some fields. Older records of a further run hold these alone, see
  /// IsFurtherRun. The extension of such an operator answers CreateOrUpdate by recordFrame.Update.
  bool hasFurtherRuns = false;
};

class QORExport QORRecordFields {
 public:
  explicit QORRecordFields(QORVUXStream& ioStream) : _stream(ioStream) {}
  QORRecordFields(QORVUXStream& ioStream, short iVersion, bool iIsFurtherRun, const QORRecordedInputs* iInputs = 0,
                  double iScale = 1)
      : _stream(ioStream), _version(iVersion), _isFurtherRun(iIsFurtherRun), _inputs(iInputs), _scale(iScale) {}
  bool IsReading() const { return _stream.IsReading(); }
  short GetVersion() const { return _version; }        // of the layout that is read, or written
  bool IsFurtherRun() const { return _isFurtherRun; }  // of one operator, in an older record
  QORVUXStream& GetStream() const { return _stream; }  // for objects that write themselves
  [[noreturn]] void Refuse(const char* iWhy) const { _stream.Refuse(iWhy); }

  /// The version that the fields tell themselves, as their first one: GetVersion answers it from here on.
  short Version(const char* iLabel, short iNewest, short iOldest = 1) {
    _version = IsReading() ? short(-1) : iNewest;
    (*this)(iLabel, _version);
    if (_version < iOldest || _version > iNewest) Refuse("fields of this version are not known here");
    return _version;
  }
  /// Fields in a block of their own, which may hold more than is read.
  template <class Describe>
  void Block(Describe iDescribe) {
    const short version = _version;
    long long position = 0;
    short mark = 0;
    if (!IsReading())
      _stream.OpenWriteStreamHeader(1, "", position, mark);
    else if (!_stream.OpenReadStreamHeader(1, "", position, mark))
      Refuse("a block is missing");
    iDescribe();
    IsReading() ? _stream.CloseReadStreamHeader(position, mark) : _stream.CloseWriteStreamHeader(position, mark);
    _version = version;
  }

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
  void operator()(const char* iLabel, QORUnicodeString& ioValue) {
    IsReading() ? void(_stream.ReadString(ioValue, iLabel)) : _stream.WriteString(ioValue, iLabel);
  }
  /// A length in mm: it grows with the model when a case is replayed in another size.
  void Length(const char* iLabel, double& ioValue) {
    (*this)(iLabel, ioValue);
    if (IsReading()) ioValue *= _scale;
  }
  /// A place moves outwards with a model that grows; a direction stays.
  void operator()(const char* iLabel, QORMathPoint& ioPlace) {
    if (!IsReading()) return _stream.WritePoint(ioPlace, iLabel);
    if (_stream.ReadPoint(ioPlace, iLabel))
      ioPlace.SetCoord(ioPlace.GetX() * _scale, ioPlace.GetY() * _scale, ioPlace.GetZ() * _scale);
  }
  void operator()(const char* iLabel, QORMathVector& ioDirection) {
    IsReading() ? void(_stream.ReadVector(ioDirection, iLabel)) : _stream.WriteVector(ioDirection, iLabel);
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
  /// Cells that the operator was declared with: the record holds their number, and the objects hold them in this order.
  template <class Cell, int Slots>
  void Cells(const char* iLabel, QORGMList<Cell, Slots>& ioCells) {
    int count = ioCells.Size();
    (*this)(iLabel, count);
    if (IsReading()) TakeCells(count, ioCells);
  }
  /// The next object that the operator was declared with, while reading; null at the end.
  template <class Object>
  Object* TakeNext() {
    return dynamic_cast<Object*>(_inputs ? _inputs->Next() : nullptr);
  }
  /// Cells whose number stands elsewhere.
  template <class Cell, int Slots>
  void TakeCells(int iCount, QORGMList<Cell, Slots>& oCells) {
    oCells.RemoveAll();
    for (int i = 0; i < iCount; i++) {
      auto* const cell = TakeNext<Cell>();
      if (!cell) Refuse("a cell that the operator worked on is missing");
      oCells.Append(cell);
    }
  }
  /// A row of records, each described by iDescribe(fields, record), which may tell versions of their own. Their number
  /// stands first; some layouts have a short one.
  template <class Count = int, class Record, class Describe>
  void Each(const char* iLabel, std::vector<Record>& ioRecords, Describe iDescribe) {
    auto count = IsReading() ? Count(0) : Count(ioRecords.size());
    (*this)(iLabel, count);
    if (IsReading()) {
      if (count < 0 || count > _stream.GetRemaining()) Refuse("it holds fewer records than it says");
      ioRecords.assign(size_t(count), Record{});
    }
    const short version = _version;
    for (Record& record : ioRecords) iDescribe(*this, record), _version = version;
  }
  void SetScale(double iRatio) { _scale = iRatio; }

 private:
  QORVUXStream& _stream;
  short _version = 1;
  bool _isFurtherRun = false;
  const QORRecordedInputs* _inputs = nullptr;
  double _scale = 1;
};

/// What all recordable operators share.
class QORExport QORRecordFrame {
 public:
  using Make = QORTopOperator* (*)(QORGeoFactory*, const QORTopData&, const QORRecordedInputs&);
  using Describe = void (*)(QORTopOperator&, QORRecordFields&);
  constexpr QORRecordFrame(const QORRecordLayout& iLayout, Make iMake, Describe iDescribe)
      : _layout(iLayout), _make(iMake), _describe(iDescribe) {}

  QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion) const;
  void Write(QORVUXStream& ioStream, QORTopOperator& iOperator) const;
  QORVUXOperator* Load(QORVUXStream& ioStream, short iVersion) const;
  /// Gives a rebuilt operator the fields of its next run, with the cells that it works on itself.
  QORVUXOperator* Update(QORVUXStream& ioStream, short iVersion, QORTopOperator& ioOperator) const;

 private:
  void CheckVersion(const QORVUXStream& iStream, short iVersion) const;

  QORRecordLayout _layout;
  Make _make;
  Describe _describe;
};

#define QORDeclareRecord()                                                \
 public:                                                                  \
  const QORString* GetOperatorId() override;                              \
  QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion) override; \
  void WriteInput(QORVUXStream& ioStream) override;                       \
  static const class QORRecordFrame recordFrame;                          \
                                                                          \
 private:                                                                 \
  void Describe(class QORRecordFields& ioFields);                         \
  static void DescribeOne(QORTopOperator& ioOperator, QORRecordFields& ioFields)

// The arguments behind the identifier are fields of QORRecordLayout.
#define QORImplementRecord(Class, Id, ...)                                                           \
  static QORTopOperator* make##Id(QORGeoFactory*, const QORTopData&, const QORRecordedInputs&);      \
  const QORRecordFrame Class::recordFrame({__VA_ARGS__}, &make##Id, &Class::DescribeOne);            \
  const QORString* Class::GetOperatorId() {                                                          \
    static const QORString id(#Id);                                                                  \
    return &id;                                                                                      \
  }                                                                                                  \
  QORExtVUXReplay* Class::IsRecordable(short& oLevel, short& oVersion) {                             \
    return recordFrame.IsRecordable(oLevel, oVersion);                                               \
  }                                                                                                  \
  void Class::DescribeOne(QORTopOperator& ioOperator, QORRecordFields& ioFields) {                   \
    static_cast<Class&>(ioOperator).Describe(ioFields);                                              \
  }                                                                                                  \
  void Class::WriteInput(QORVUXStream& ioStream) { recordFrame.Write(ioStream, *this); }             \
  extern "C" QORExport QORVUXOperator* QORLoad##Id(QORVUXStream& ioStream, short, short iVersion) {  \
    return Class::recordFrame.Load(ioStream, iVersion);                                              \
  }                                                                                                  \
  static const QORReplayLoader loader##Id(#Id, &QORLoad##Id);                                        \
  static QORTopOperator* make##Id([[maybe_unused]] QORGeoFactory* iFactory, const QORTopData& iData, \
                                  const QORRecordedInputs& iInputs)
