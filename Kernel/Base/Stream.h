#pragma once
// Streams of labelled fields, for recordings and worker processes.
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Base/CellLists.h"
#include "Base/StreamFile.h"
#include "Base/Text.h"

class QORCrvParam;
class QORCurve;
class QORExtVUXReplay;
class QORGeoFactory;
class QORSurParam;
class QORSurface;

/// Bytes to read from; shared by copies.
class QORExport QORMathStreamBuffer {
 public:
  QORMathStreamBuffer(const void* iBytes, size_t iSize);
  explicit QORMathStreamBuffer(std::string iBytes) : _bytes(std::make_shared<const std::string>(std::move(iBytes))) {}
  const char* GetBytes() const { return _bytes->data(); }
  size_t GetSize() const { return _bytes->size(); }

 private:
  friend class QORMathStream;
  std::shared_ptr<const std::string> _bytes;
};

/// Fields in nested blocks, written or read in order. Labels annotate and are never compared.
///
/// At the end of its block a read answers false and leaves the value as it was preset. A field of another type, and
/// anything else that cannot be, raises a QORError that names the place. Signed and unsigned of one width read each
/// other.
class QORExport QORMathStream {
 public:
  QORMathStream() = default;                                                      // writes
  explicit QORMathStream(const QORMathStreamBuffer& iFields) { Start(iFields); }  // reads what GetFields gave
  QORMathStream(const QORMathStream&) = delete;
  virtual ~QORMathStream();
  bool IsReading() const { return _reading; }
  const std::string& GetFields() const { return _written; }

  void WriteShort(short iValue, const char* iLabel = "") { WriteNumber(Bits16, uint16_t(iValue), iLabel); }
  void WriteUShort(unsigned short iValue, const char* iLabel = "") { WriteNumber(Bits16, iValue, iLabel); }
  void WriteLong(int iValue, const char* iLabel = "") { WriteNumber(Bits32, uint32_t(iValue), iLabel); }
  void WriteULong(unsigned iValue, const char* iLabel = "") { WriteNumber(Bits32, iValue, iLabel); }
  void WriteBoolean(unsigned char iValue, const char* iLabel = "") { WriteNumber(Bits8, iValue, iLabel); }
  void WriteDouble(double iValue, const char* iLabel = "") { WriteDoubles(Double, &iValue, 1, iLabel); }
  void WriteString(const char* iText, const char* iLabel = "");
  void WriteString(const QORString& iText, const char* iLabel = "") { WriteString(iText.CastToCharPtr(), iLabel); }
  void WriteString(const QORUnicodeString& iText, const char* iLabel = "") {
    WriteString(iText.CastToCharPtr(), iLabel);
  }
  template <class Point>
  void WritePoint(const Point& iPoint, const char* iLabel = "") {
    const double coordinates[] = {iPoint.GetX(), iPoint.GetY(), iPoint.GetZ()};
    WriteDoubles(Triple, coordinates, 3, iLabel);
  }
  template <class Vector>
  void WriteVector(const Vector& iVector, const char* iLabel = "") {
    WritePoint(iVector, iLabel);
  }
  /// Its tag; the whole object goes into the stream besides. Null is an object, too.
  void WriteObject(QORIVUXObject* iObject, const char* iLabel = "");

  bool ReadShort(short& ioValue, const char* iLabel = "") { return ReadBits(Bits16, ioValue, iLabel); }
  bool ReadUShort(unsigned short& ioValue, const char* iLabel = "") { return ReadBits(Bits16, ioValue, iLabel); }
  bool ReadLong(int& ioValue, const char* iLabel = "") { return ReadBits(Bits32, ioValue, iLabel); }
  bool ReadULong(unsigned& ioValue, const char* iLabel = "") { return ReadBits(Bits32, ioValue, iLabel); }
  bool ReadBoolean(unsigned char& ioValue, const char* iLabel = "") { return ReadBits(Bits8, ioValue, iLabel); }
  bool ReadBoolean(bool& ioValue, const char* iLabel = "");
  bool ReadDouble(double& ioValue, const char* iLabel = "") { return ReadDoubles(Double, &ioValue, 1, iLabel); }
  bool ReadString(QORString& ioText, const char* iLabel = "");
  bool ReadString(QORUnicodeString& ioText, const char* iLabel = "");
  template <class Point>
  bool ReadPoint(Point& ioPoint, const char* iLabel = "") {
    double coordinates[3];
    if (!ReadDoubles(Triple, coordinates, 3, iLabel)) return false;
    ioPoint.SetCoord(coordinates[0], coordinates[1], coordinates[2]);
    return true;
  }
  template <class Vector>
  bool ReadVector(Vector& ioVector, const char* iLabel = "") {
    return ReadPoint(ioVector, iLabel);
  }
  bool ReadObject(QORIVUXObject*& ioObject, const char* iLabel = "");  // null when the tag is unknown

  // Arrays: as many fields. Reading answers false when fewer are left, and has then filled those.
  void WriteShort(const short* iValues, int iCount, const char* iLabel = "") {
    for (int i = 0; i < iCount; i++) WriteShort(iValues[i], iLabel);
  }
  void WriteLong(const int* iValues, int iCount, const char* iLabel = "") {
    for (int i = 0; i < iCount; i++) WriteLong(iValues[i], iLabel);
  }
  void WriteULong(const unsigned* iValues, int iCount, const char* iLabel = "") {
    for (int i = 0; i < iCount; i++) WriteULong(iValues[i], iLabel);
  }
  void WriteDouble(const double* iValues, int iCount, const char* iLabel = "") {
    for (int i = 0; i < iCount; i++) WriteDouble(iValues[i], iLabel);
  }
  bool ReadShort(short* oValues, int iCount, const char* iLabel = "") {
    return ReadEach(oValues, iCount, [&](auto& value) { return ReadShort(value, iLabel); });
  }
  bool ReadLong(int* oValues, int iCount, const char* iLabel = "") {
    return ReadEach(oValues, iCount, [&](auto& value) { return ReadLong(value, iLabel); });
  }
  bool ReadULong(unsigned* oValues, int iCount, const char* iLabel = "") {
    return ReadEach(oValues, iCount, [&](auto& value) { return ReadULong(value, iLabel); });
  }
  bool ReadDouble(double* oValues, int iCount, const char* iLabel = "") {
    return ReadEach(oValues, iCount, [&](auto& value) { return ReadDouble(value, iLabel); });
  }

  /// No more fields than this are left in the block: check a count that was read before making room for it.
  int GetRemaining() const;
  /// Reads a count; raises when it is negative or above what is left.
  bool ReadCount(int& ioCount, const char* iLabel = "");
  /// Raises the error of a damaged stream, with the place reached.
  [[noreturn]] void Refuse(const std::string& iReason) const;

  // Nested blocks; position and mark go from Open to Close.
  void OpenWriteStreamHeader(short iVersion, const char* iName, long long& oPosition, short& oMark);
  void CloseWriteStreamHeader(long long iPosition, short iMark);
  /// False when version or name are others, or when there is no block left: then it is an empty one.
  bool OpenReadStreamHeader(short iVersion, const char* iName, long long& oPosition, short& oVersion);
  void CloseReadStreamHeader(long long iPosition, short iVersion);  // skips what was not read

 protected:
  void Start(const QORMathStreamBuffer& iFields);
  bool HasOpenBlocks() const { return !_levels.empty(); }  // writing
  virtual unsigned TagOf(QORIVUXObject* iObject);          // enters it; the base raises
  virtual QORIVUXObject* FindObject(unsigned iTag);        // or null; the base raises

 private:
  enum Type : unsigned char { Bits8 = 1, Bits16, Bits32, Double, Triple, Text, Object, Block };
  struct Level {
    size_t begin, end;  // reading: where it starts and ends; writing: begin is where its length stands
    std::string name;
  };
  static constexpr size_t deepest = 64;

  template <class T, class Read>
  static bool ReadEach(T* oValues, int iCount, Read iRead) {
    for (int i = 0; i < iCount; i++)
      if (!iRead(oValues[i])) return false;
    return true;
  }
  void WriteHead(Type iType, const char* iLabel);
  void WriteNumber(Type iType, uint32_t iValue, const char* iLabel);
  void WriteDoubles(Type iType, const double* iValues, int iCount, const char* iLabel);
  bool ReadHead(Type iType, const char* iLabel);  // false at the end of the block
  bool ReadNumber(Type iType, uint32_t& oValue, const char* iLabel);
  template <class T>
  bool ReadBits(Type iType, T& ioValue, const char* iLabel) {
    uint32_t value;
    if (!ReadNumber(iType, value, iLabel)) return false;
    ioValue = T(value);
    return true;
  }
  bool ReadDoubles(Type iType, double* oValues, int iCount, const char* iLabel);
  bool ReadText(std::string& oText, const char* iLabel);
  const char* Take(size_t iBytes);

  bool _reading = false;
  std::string _written;
  std::shared_ptr<const std::string> _bytes;
  size_t _at = 0;
  std::vector<Level> _levels;  // open blocks; when reading, the first one is the whole
};

class QORVUXStream;

/// Puts whole objects into a stream and restores them. Whoever knows bodies registers how to make one for a stream;
/// until then streams refuse objects.
class QORExport QORVUXStreamObjects {
 public:
  virtual ~QORVUXStreamObjects() = default;
  virtual unsigned Enter(QORIVUXObject* iObject) = 0;  // writing: takes it in, gives its tag
  virtual void Write(QORStreamFile& ioFile) = 0;       // writing: adds the sections that hold what was entered
  virtual QORIVUXObject* Find(unsigned iTag) = 0;      // reading: restored at first use, null when unknown
  using Maker = std::unique_ptr<QORVUXStreamObjects> (*)(QORVUXStream& ioStream);
  static void Register(Maker iMaker);
};

/// Stream with objects in it.
class QORExport QORVUXStream : public QORMathStream {
 public:
  /// Kind 1 writes for a file, 11 for a worker process, 66 reads the buffer.
  explicit QORVUXStream(int iKind, const QORMathStreamBuffer* iBuffer = 0);
  ~QORVUXStream() override;
  int GetKind() const { return _kind; }
  QORMathStreamBuffer GetBuffer();                        // writing: the whole stream, in the layout of files
  const QORStreamFile& GetFile() const { return _file; }  // reading: its sections; that of the fields is empty

  QORGeoFactory* GetFactory() const { return _factory; }  // the container being loaded, or null
  void SetFactory(QORGeoFactory* iFactory) { _factory = iFactory; }
  QORExtVUXReplay* GetReplay() const { return _replay; }  // or null
  void SetReplay(QORExtVUXReplay* iReplay) { _replay = iReplay; }
  QORVUXStreamObjects& GetObjects();  // what holds them; raises when nobody has registered how they are written
  short GetRunKind(short, short) const { return _runKind; }  // 0 first run, 1 further run of the rebuilt operator
  void SetRunKind(short iKind) { _runKind = iKind; }

  // Defined by Geometry.
  void WriteCrvParam(const QORCrvParam& iParam, const char* iLabel = "");
  bool ReadCrvParam(QORCrvParam& ioParam, QORCurve* iCurve, const char* iLabel = "");  // the curve may be null
  void WriteSurParam(const QORSurParam& iParam, const char* iLabel = "");
  bool ReadSurParam(QORSurParam& ioParam, QORSurface* iSurface, const char* iLabel = "");

  // Several whole objects.
  void WriteGeometryKa(QORIVUXObject** iObjects, int iCount, const char* iLabel = "");
  bool ReadGeometryKa(QORIVUXObject**& oObjects, int& oCount, const char* iLabel = "");  // the caller frees the array
  void WriteGeometryV5(QORIVUXObject** iObjects, int iCount, const char* iLabel = "") {
    WriteGeometryKa(iObjects, iCount, iLabel);
  }
  bool ReadGeometryV5(QORIVUXObject**& oObjects, int& oCount, const char* iLabel = "") {
    return ReadGeometryKa(oObjects, oCount, iLabel);
  }

 protected:
  unsigned TagOf(QORIVUXObject* iObject) override;
  QORIVUXObject* FindObject(unsigned iTag) override;

 private:
  const int _kind;
  QORStreamFile _file;
  std::unique_ptr<QORVUXStreamObjects> _objects;
  QORGeoFactory* _factory = nullptr;
  QORExtVUXReplay* _replay = nullptr;
  short _runKind = 0;
};
