#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// A model in a stream has three sections: "SHAP", all shapes, curves and surfaces in OCCT's binary form, each object's
// own shape a child of one compound, with its exact "AXES"; "MODL", the kernel's objects on them; "ATTR", their
// attributes and the links between cells that lie on each other.
#include <TopoDS_Shape.hxx>
#include <map>
#include <unordered_map>
#include <vector>

#include "Geometry/Attributes.h"
#include "Geometry/Objects.h"
#include "Topology/Model.h"

enum class QORModelRecord : short {
  Law = 1,
  Surface,
  Curve,
  PCurve,
  EdgeCurve,
  Point,
  PointOnCurve,
  PointOnEdgeCurve,
  PointOnSurface,
  MacroPoint,
  Vertex,
  Edge,
  Face,
  Volume,
  Domain,
  Body
};

/// Fields that name objects of the model itself.
class QORModelFields : public QORVUXStream {
 public:
  explicit QORModelFields(std::function<unsigned(QORIVUXObject*)> iEnter)
      : QORVUXStream(11), _enter(std::move(iEnter)) {}
  QORModelFields(const std::string& iFields, QORGeoFactory* iFactory, std::function<QORIVUXObject*(unsigned)> iFind)
      : QORVUXStream(11), _find(std::move(iFind)) {
    Start(QORMathStreamBuffer(iFields));
    SetFactory(iFactory);
  }

 protected:
  unsigned TagOf(QORIVUXObject* iObject) override { return _enter(iObject); }
  QORIVUXObject* FindObject(unsigned iTag) override { return _find(iTag); }

 private:
  std::function<unsigned(QORIVUXObject*)> _enter;
  std::function<QORIVUXObject*(unsigned)> _find;
};

class QORModelWriter {
 public:
  unsigned Enter(QORGeometry* iObject);
  void EnterAll(QORGeoFactory* iFactory);
  void Write(QORStreamFile& ioFile);

 private:
  bool IsWritable(const QORGeometry* iObject) const;
  void Put(QORGeometry* iObject);  // after what it is made of
  void PutParts(QORGeometry* iObject);
  void PutContent(QORGeometry* iObject);
  void PutSurface(QORSurface* iSurface);
  void PutCurve(QORCurve* iCurve);
  void PutPoint(QORPoint* iPoint);
  void PutCell(QORCell* iCell);
  void PutDomains(QORCell* iCell);
  void PutAttributes(size_t iFrom);
  void PutLinks();
  int AddShape(const TopoDS_Shape& iShape);
  void Start(QORModelRecord iKind) { _records.WriteShort(short(iKind)); }

  QORGeoFactory* _factory = nullptr;
  std::map<unsigned, QORGeometry*> _waiting;  // entered, not yet written
  std::unordered_map<const QORGeometry*, bool> _entered;
  std::unordered_map<const QORGeometry*, QORGeometry*> _carriers;  // surface below a fillet → the fillet
  std::vector<QORGeometry*> _written;
  std::vector<TopoDS_Shape> _shapes;
  QORModelFields _records{[this](QORIVUXObject* iObject) { return Enter(iObject); }};
  QORModelFields _attributes{[this](QORIVUXObject* iObject) { return Enter(iObject); }};
  std::unordered_map<const void*, int> _attributeRanks;
};

class QORModelReader {
 public:
  QORModelReader(const QORStreamFile& iFile, QORGeoFactory* iFactory) : _file(iFile), _factory(iFactory) {}
  void Read();
  QORGeometry* Find(unsigned iTag) const;
  std::map<unsigned, QORGeometry*>& GetObjects() { return _objects; }

 private:
  struct Topology {  // a cell, domain or body whose content follows when all are there
    unsigned tag;
    QORModelRecord kind;
    short dimension = 0, holderDimension = 0, location = 0, orientation = 1;
    unsigned start = 0, end = 0, carrier = 0;
    int shape = 0;
    bool complete = false, frozen = false;
    std::vector<std::pair<unsigned, short>> parts;
  };
  void RemoveAll();
  bool FindKnown(const std::vector<unsigned>& iTags);
  void ReadShapes(const std::string& iBytes);
  void ReadRecords(QORModelFields& ioFields, int iCount);
  QORGeometry* ReadGeometry(QORModelFields& ioFields, QORModelRecord iKind);
  QORSurface* ReadSurface(QORModelFields& ioFields);
  QORCurve* ReadCurve(QORModelFields& ioFields, QORModelRecord iKind);
  QORPoint* ReadPoint(QORModelFields& ioFields, QORModelRecord iKind);
  Topology ReadTopology(QORModelFields& ioFields, QORModelRecord iKind);
  void BuildTopology();
  void Fill(const Topology& iRecord);
  void FillParts(const Topology& iRecord);
  void ReadAttributes(QORModelFields& ioFields);
  const TopoDS_Shape& ShapeAt(int iRank) const;
  template <class Object>
  Object* Part(unsigned iTag, bool iOptional = false) const;
  template <class Object>
  Object* ReadPart(QORModelFields& ioFields, bool iOptional = false) const;
  void Enter(unsigned iTag, QORGeometry* iObject);

  const QORStreamFile& _file;
  QORGeoFactory* _factory;
  std::map<unsigned, QORGeometry*> _objects;  // by recorded tag
  std::vector<TopoDS_Shape> _shapes;
  std::vector<Topology> _topology;
  unsigned _highest = 0;  // tag of the recording; those up to it stay free for its objects
};
