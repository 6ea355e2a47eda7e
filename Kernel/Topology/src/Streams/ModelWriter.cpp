/*
 * Turns the objects of one factory into the four sections of a stream file. Entering an object
 * only puts it in a waiting map; Write then drains that map from the lowest tag up and puts the
 * parts of an object before the object itself. Shapes gather in one list on the way, and records
 * refer to them by rank. Attributes are written after each draining and may enter further objects,
 * so both steps repeat until nothing waits. The links between cells come last, when the set of
 * entered objects is final.
 */
#include <BRep_Builder.hxx>
#include <BinTools.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <sstream>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/OcctGeometry.h"
#include "Model/Access.h"
#include "Shapes/ModelAxes.h"
#include "Streams/ModelStream.h"
#include "Topology/OcctBridge.h"
#include "Topology/ReadableShape.h"

namespace {

// Bodies that hold the cell, however far above it.
void CollectBodies(const QORCell* iCell, std::vector<QORGeometry*>& ioBodies) {
  // Climbs from cell to domain to holder and recurses while the holder is itself a cell; any other
  // holder is taken as a body. A body reached by several paths is added several times, which does
  // no harm to the search for the lowest tag in BodyOf.
  for (QORDomain* domain : QORTopoAccess::Holders(iCell))
    for (QORGeometry* holder : QORTopoAccess::Holders(domain))
      if (auto* cell = dynamic_cast<QORCell*>(holder))
        CollectBodies(cell, ioBodies);
      else
        ioBodies.push_back(holder);
}

// The oldest one: the same whatever was made since.
QORGeometry* BodyOf(QORCell* iCell) {
  std::vector<QORGeometry*> bodies;
  CollectBodies(iCell, bodies);
  // A vertex is also reached through the edges that end at it, so their bodies count as well.
  if (auto* vertex = iCell->CastToVertex())
    for (const auto& end : QORTopoAccess::Ends(vertex)) CollectBodies(end.edge, bodies);
  // Stays null for a cell that no body holds; Enter answers null with 0.
  QORGeometry* oldest = nullptr;
  for (QORGeometry* body : bodies)
    if (!oldest || body->GetPersistentTag() < oldest->GetPersistentTag()) oldest = body;
  return oldest;
}

// A face without wires, made only to carry the surface: the compound of the stream takes shapes,
// not bare geometry.
TopoDS_Shape BareFace(const Handle(Geom_Surface) & iSurface) {
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, iSurface, Precision::Confusion());
  return face;
}

// Reading clears some flags: what is written is what reading leaves as it is, so that a model that is read and written
// again gives the same bytes.
std::string SettledBytes(const TopoDS_Shape& iShape, bool iWithTriangles) {
  // Used twice with the same settings: first on the readable form of the shape, then on what
  // reading those bytes gives. Only the second result is kept.
  auto bytesOf = [&](const TopoDS_Shape& iWritten) {
    std::ostringstream out;
    BinTools::Write(iWritten, out, iWithTriangles, false, BinTools_FormatVersion_CURRENT);
    return out.str();
  };
  TopoDS_Shape read;
  std::istringstream in(bytesOf(QORReadable(iShape)));
  BinTools::Read(read, in);
  return bytesOf(read);
}

}  // namespace

// These are the kinds for which PutContent has a branch. A kind added here alone would be entered
// and listed among the written tags but would have no record.
bool QORModelWriter::IsWritable(const QORGeometry* iObject) const {
  return dynamic_cast<const QORCell*>(iObject) || dynamic_cast<const QORDomain*>(iObject) ||
         dynamic_cast<const QORBody*>(iObject) || dynamic_cast<const QORCurve*>(iObject) ||
         dynamic_cast<const QORSurface*>(iObject) || dynamic_cast<const QORPoint*>(iObject) ||
         dynamic_cast<const QORLaw*>(iObject);
}

unsigned QORModelWriter::Enter(QORGeometry* iObject) {
  if (!iObject || !iObject->GetFactory()) return 0;  // removed objects read as null
  // The flag tells entered (false) from written (true). An object that is already known returns at
  // once, whatever its flag.
  if (!_entered.emplace(iObject, false).second) return iObject->GetPersistentTag();
  if (!_factory) _factory = iObject->GetFactory();
  if (iObject->GetFactory() != _factory || !IsWritable(iObject)) {
    // Taken out again before the throw; otherwise a second call would find the object known and
    // return its tag as if it had been accepted.
    _entered.erase(iObject);
    QORError::Throw(new QORVUXInputError(iObject->GetFactory() != _factory
                                             ? "A stream holds the objects of one factory"
                                             : "This kind of object cannot be written to a stream",
                                         QORTopologyCatalogue));
  }
  // Keyed by tag, so that the order of writing does not depend on the order in which objects were
  // entered.
  _waiting[iObject->GetPersistentTag()] = iObject;
  // Remembered so that Put can turn from the surface to its fillet when the surface comes up
  // first.
  if (auto* fillet = dynamic_cast<QORFilletSurface*>(iObject)) _carriers[fillet->GetReferenceSurface()] = fillet;
  // One cell brings in its oldest body, and PutParts then brings in all domains and cells of that
  // body. Naming a single face therefore writes the whole body around it.
  if (auto* cell = dynamic_cast<QORCell*>(iObject)) Enter(BodyOf(cell));
  return iObject->GetPersistentTag();
}

// Objects of other kinds are passed over here, while a direct call of Enter throws for them.
void QORModelWriter::EnterAll(QORGeoFactory* iFactory) {
  const std::lock_guard lock(iFactory->GetMutex());
  // A surface below a fillet belongs to it, so all fillets must be known before anything is written.
  for (QORGeometry* object : QOROcctGeometry::GetNewer(iFactory, 0))
    if (IsWritable(object)) Enter(object);
}

// Returns the rank of the shape counted from 1: the first shape added gets 1, the second 2. Rank 0
// is kept for "no shape".
int QORModelWriter::AddShape(const TopoDS_Shape& iShape) {
  if (iShape.IsNull()) return 0;
  _shapes.push_back(iShape);
  return int(_shapes.size());
}

// ------------------------------------------------------------------ one object after the other

void QORModelWriter::Put(QORGeometry* iObject) {
  if (!iObject || !iObject->GetFactory()) return;
  // A surface below a fillet has no record of its own. If its fillet is still unwritten, the
  // fillet is put instead, and PutParts marks the surface as done along with it.
  if (auto fillet = _carriers.find(iObject); fillet != _carriers.end() && !_entered[fillet->second])
    return Put(fillet->second);
  Enter(iObject);
  // The flag is set before the parts are put, so an object reached again during the recursion
  // returns here and gets one record only.
  if (std::exchange(_entered[iObject], true)) return;
  _waiting.erase(iObject->GetPersistentTag());
  PutParts(iObject);
  // Added after the parts and just before its own record, so this list has the same order as the
  // records.
  _written.push_back(iObject);
  PutContent(iObject);
}

// What a record names comes before it.
void QORModelWriter::PutParts(QORGeometry* iObject) {
  // The recursion is depth first: from a body it goes down through domains and cells, so the cells
  // that bound a face are written before the face, and the face before a volume that it bounds.
  if (auto* body = dynamic_cast<QORBody*>(iObject)) {
    for (int i = 1; i <= body->GetNbDomains(); i++) Put(body->GetDomain(i));
  } else if (auto* domain = dynamic_cast<QORDomain*>(iObject)) {
    for (int i = 1; i <= domain->GetNbCells(); i++) Put(domain->GetCell(i));
  } else if (auto* cell = dynamic_cast<QORCell*>(iObject)) {
    for (int i = 1; i <= cell->GetNbDomains(); i++) Put(cell->GetDomain(i));
    if (auto* face = cell->CastToFace()) Put(face->GetSurface());
    if (auto* edge = cell->CastToEdge()) {
      Put(edge->GetStartVertex());
      Put(edge->GetEndVertex());
      // An edge may have no known curve. Put ignores null, and the record of the edge then holds
      // tag 0.
      Put(QORTopoAccess::KnownCurve(edge));
    }
  } else if (auto* offset = dynamic_cast<QOROffsetSurface*>(iObject)) {
    Put(offset->GetReferenceSurface());
  } else if (auto* fillet = dynamic_cast<QORFilletSurface*>(iObject)) {
    QORSurface* carrier = fillet->GetReferenceSurface();  // made with the fillet
    // The surface is entered, marked as written and taken off the waiting map without a record.
    // Left waiting, it would get a second description beside the one in its fillet.
    Enter(carrier);
    _entered[carrier] = true;
    _waiting.erase(carrier->GetPersistentTag());
  } else if (auto* edgeCurve = dynamic_cast<QOREdgeCurve*>(iObject)) {
    for (int i = 1; i <= edgeCurve->GetNumberOfCurves(); i++) Put(edgeCurve->GetCurve(i));
  } else if (auto* onSurface = dynamic_cast<QORPCurve*>(iObject)) {
    Put(onSurface->GetSurface());
  } else if (auto* macro = dynamic_cast<QORMacroPoint*>(iObject)) {
    for (int i = 1; i <= macro->GetNumberOfPoints(); i++) Put(macro->GetPoint(i));
  } else if (auto* onCurve = dynamic_cast<QORPointOnCurve*>(iObject)) {
    Put(onCurve->GetCurve());
  } else if (auto* point = dynamic_cast<QORPointOnSurface*>(iObject)) {
    Put(point->GetSurface());
  }
}

// Each record opens with its kind and the tag of the object; the fields after that have no names,
// so the reader must take them in exactly this order.
void QORModelWriter::PutContent(QORGeometry* iObject) {
  if (auto* law = dynamic_cast<QORLaw*>(iObject)) {
    Start(QORModelRecord::Law);
    _records.WriteULong(law->GetPersistentTag());
    _records.WriteLong(law->GetNumberOfPieces());
    for (int i = 1; i <= law->GetNumberOfPieces(); i++) {
      const QORLaw::Piece& piece = law->GetPiece(i);
      _records.WriteShort(short(piece.formula));
      _records.WriteDouble(piece.low);
      _records.WriteDouble(piece.high);
      _records.WriteDouble(piece.c, 4);
    }
  } else if (auto* surface = dynamic_cast<QORSurface*>(iObject)) {
    PutSurface(surface);
  } else if (auto* curve = dynamic_cast<QORCurve*>(iObject)) {
    PutCurve(curve);
  } else if (auto* point = dynamic_cast<QORPoint*>(iObject)) {
    PutPoint(point);
  } else if (auto* cell = dynamic_cast<QORCell*>(iObject)) {
    PutCell(cell);
  } else if (auto* domain = dynamic_cast<QORDomain*>(iObject)) {
    Start(QORModelRecord::Domain);
    _records.WriteULong(domain->GetPersistentTag());
    _records.WriteShort(short(domain->GetDimension()));
    _records.WriteShort(short(QORTopoAccess::HolderDimension(domain)));
    _records.WriteShort(domain->GetLocation());
    _records.WriteLong(domain->GetNbCells());
    for (int i = 1; i <= domain->GetNbCells(); i++) {
      short orientation = 1;
      QORCell* cell = domain->GetCell(i, &orientation);
      _records.WriteULong(cell->GetPersistentTag());
      _records.WriteShort(orientation);
    }
  } else if (auto* body = dynamic_cast<QORBody*>(iObject)) {
    Start(QORModelRecord::Body);
    _records.WriteULong(body->GetPersistentTag());
    _records.WriteBoolean(body->IsFrozen() != 0);
    _records.WriteLong(body->GetNbDomains());
    for (int i = 1; i <= body->GetNbDomains(); i++) {
      short location = 3;
      QORDomain* domain = body->GetDomain(i, &location);
      _records.WriteULong(domain->GetPersistentTag());
      _records.WriteShort(location);
    }
  }
}

// ------------------------------------------------------------------ geometry

void QORModelWriter::PutSurface(QORSurface* iSurface) {
  Start(QORModelRecord::Surface);
  _records.WriteULong(iSurface->GetPersistentTag());
  _records.WriteULong(iSurface->GetType());
  _records.WriteLong(AddShape(BareFace(QOROcctGeometry::GetSurface(iSurface))));
  double factors[2], limits[4];
  QOROcctGeometry::GetFactors(iSurface, factors[0], factors[1]);
  QORSurLimits range;
  iSurface->GetLimits(range);
  range.GetExtremities(limits[0], limits[1], limits[2], limits[3]);
  _records.WriteDouble(factors, 2);
  _records.WriteDouble(limits, 4);
  if (auto* offset = dynamic_cast<QOROffsetSurface*>(iSurface)) {
    _records.WriteObject(offset->GetReferenceSurface());
    _records.WriteDouble(offset->GetOffset());
  } else if (auto* fillet = dynamic_cast<QORFilletSurface*>(iSurface)) {
    // This tag is all that the stream says of the surface below, since PutParts gave it no record.
    _records.WriteULong(fillet->GetReferenceSurface()->GetPersistentTag());
    _records.WriteDouble(fillet->GetRadius());
    _records.WriteBoolean(fillet->IsConstant());
    _records.WriteShort(fillet->GetSign());
    for (int i : {1, 2}) {
      QORPCurve* contact = nullptr;  // found again from its place
      QORSurParam place;
      int iso = 1;
      const bool known = fillet->GetContact(i, contact, place, iso);
      // Where no contact is known, the place is written as 0, 0, so that both contacts fill the
      // same fields in each fillet record.
      const gp_Pnt2d at = known ? QOROcctGeometry::ToOcct(fillet, place) : gp_Pnt2d();
      _records.WriteLong(iso);
      _records.WriteDouble(at.X());
      _records.WriteDouble(at.Y());
    }
  }
}

void QORModelWriter::PutCurve(QORCurve* iCurve) {
  const double factor = QOROcctGeometry::GetFactor(iCurve);
  QORCrvLimits range;
  iCurve->GetLimits(range);
  double limits[2];
  range.GetExtremities(limits[0], limits[1]);
  // The common head of all three curve records: kind, tag, factor and the two limits.
  auto putHead = [&](QORModelRecord iKind) {
    Start(iKind);
    _records.WriteULong(iCurve->GetPersistentTag());
    _records.WriteDouble(factor);
    _records.WriteDouble(limits, 2);
  };
  if (auto* edgeCurve = dynamic_cast<QOREdgeCurve*>(iCurve)) {
    putHead(QORModelRecord::EdgeCurve);
    // A QORSimCurve shares the record kind of the other edge curves; this flag alone tells them
    // apart.
    _records.WriteBoolean(dynamic_cast<QORSimCurve*>(iCurve) != nullptr);
    _records.WriteDouble(edgeCurve->GetTolerance());
    _records.WriteLong(edgeCurve->GetNumberOfCurves());
    for (int i = 1; i <= edgeCurve->GetNumberOfCurves(); i++) {
      QORCurve* member = edgeCurve->GetCurve(i);
      std::vector<double> onEdge, onCurve;
      QOROcctGeometry::GetPairs(edgeCurve, member, onEdge, onCurve);
      _records.WriteObject(member);
      _records.WriteShort(edgeCurve->GetOrientation(member));
      // One count serves both lists, so GetPairs must fill them to the same length: the second
      // list is written with the size of the first.
      _records.WriteLong(int(onEdge.size()));
      _records.WriteDouble(onEdge.data(), int(onEdge.size()));
      _records.WriteDouble(onCurve.data(), int(onEdge.size()));
    }
    // No shape is added here: an edge curve is described by its members, which have records of
    // their own.
    return;
  }
  // An edge without vertices serves as the carrier of the curve. For a curve on a surface it has
  // no curve in space, only the 2D curve together with the surface it refers to.
  TopoDS_Edge edge;
  if (auto* onSurface = dynamic_cast<QORPCurve*>(iCurve)) {
    putHead(QORModelRecord::PCurve);
    BRep_Builder().MakeEdge(edge);
    BRep_Builder().UpdateEdge(edge, QOROcctGeometry::GetCurve2d(onSurface),
                              QOROcctGeometry::GetSurface(onSurface->GetSurface()), TopLoc_Location(),
                              Precision::Confusion());
    _records.WriteObject(onSurface->GetSurface());
    _records.WriteULong(QOROcctGeometry::GetUse(onSurface));
  } else {
    putHead(QORModelRecord::Curve);
    BRep_Builder().MakeEdge(edge, QOROcctGeometry::GetCurve(iCurve), Precision::Confusion());
  }
  // The rank closes both records: it follows the surface and the use in a PCurve record, and the
  // head directly in a Curve record.
  _records.WriteLong(AddShape(edge));
}

void QORModelWriter::PutPoint(QORPoint* iPoint) {
  auto putHead = [&](QORModelRecord iKind) {
    Start(iKind);
    _records.WriteULong(iPoint->GetPersistentTag());
  };
  if (auto* macro = dynamic_cast<QORMacroPoint*>(iPoint)) {
    putHead(QORModelRecord::MacroPoint);
    _records.WriteLong(macro->GetNumberOfPoints());
    for (int i = 1; i <= macro->GetNumberOfPoints(); i++) _records.WriteObject(macro->GetPoint(i));
  } else if (auto* onCurve = dynamic_cast<QORPointOnCurve*>(iPoint)) {
    // A point on an edge curve is also a QORPointOnCurve, so both kinds have the same fields and
    // differ only in the kind at the head.
    putHead(dynamic_cast<QORPointOnEdgeCurve*>(iPoint) ? QORModelRecord::PointOnEdgeCurve
                                                       : QORModelRecord::PointOnCurve);
    _records.WriteObject(onCurve->GetCurve());
    _records.WriteDouble(onCurve->GetParam().GetParam());
  } else if (auto* onSurface = dynamic_cast<QORPointOnSurface*>(iPoint)) {
    putHead(QORModelRecord::PointOnSurface);
    _records.WriteObject(onSurface->GetSurface());
    _records.WriteDouble(onSurface->GetSurParam().GetU());
    _records.WriteDouble(onSurface->GetSurParam().GetV());
  } else {
    // Only this kind stores coordinates. The others store the objects they refer to, with
    // parameters where they lie on a curve or surface.
    putHead(QORModelRecord::Point);
    QORMathPoint place;
    iPoint->GetCoord(place);
    _records.WritePoint(place);
  }
}

// ------------------------------------------------------------------ cells

void QORModelWriter::PutCell(QORCell* iCell) {
  // Indexed by dimension, so the order matters: a face has dimension 2 and takes the third entry.
  const QORModelRecord kinds[] = {QORModelRecord::Vertex, QORModelRecord::Edge, QORModelRecord::Face,
                                  QORModelRecord::Volume};
  Start(kinds[iCell->GetDimension()]);
  _records.WriteULong(iCell->GetPersistentTag());
  // The shape of a volume is put together from its faces.
  _records.WriteLong(iCell->CastToVolume() ? 0 : AddShape(QOROcctBridge::ToOcct(iCell)));
  if (QOREdge* edge = iCell->CastToEdge()) {
    // Plain tags are enough here, because PutParts has already put the vertices and the curve. A
    // missing one is written as 0.
    auto tagOf = [](QORGeometry* iObject) { return iObject ? iObject->GetPersistentTag() : 0; };
    _records.WriteULong(tagOf(edge->GetStartVertex()));
    _records.WriteULong(tagOf(edge->GetEndVertex()));
    _records.WriteULong(tagOf(QORTopoAccess::KnownCurve(edge)));
    _records.WriteShort(QORTopoAccess::CurveOrientation(edge));
  }
  if (QORFace* face = iCell->CastToFace()) {
    short orientation = 1;
    QORSurface* surface = face->GetSurface(&orientation);
    _records.WriteULong(surface ? surface->GetPersistentTag() : 0);
    _records.WriteShort(orientation);
  }
  // The record of a vertex or an edge ends here, without even a count of domains.
  if (iCell->GetDimension() < 2) return;
  _records.WriteLong(iCell->GetNbDomains());
  for (int i = 1; i <= iCell->GetNbDomains(); i++) {
    short location = 1;
    QORDomain* domain = iCell->GetDomain(i, &location);
    _records.WriteULong(domain->GetPersistentTag());
    _records.WriteShort(location);
  }
}

// One attribute may hang on several objects: it is written with the first.
void QORModelWriter::PutAttributes(size_t iFrom) {
  // Starts at the first object written since the last round, so no object gets a second entry.
  for (size_t i = iFrom; i < _written.size(); i++) {
    QORGeometry* object = _written[i];
    int colour[3];
    QORVUXDebug::GetColor(object, colour[0], colour[1], colour[2]);
    std::vector<QORVUXStreamAttribute*> attributes;
    // Attributes without a definition are left out: the class name, application and version
    // written below come from it.
    for (QORVUXAttribute* attribute : object->GetAttributes())
      if (auto* streamed = dynamic_cast<QORVUXStreamAttribute*>(attribute);
          streamed && streamed->IsStreamable() && streamed->GetAttributeDef())
        attributes.push_back(streamed);
    // Colour 0, 0, 0 counts as no colour, so an object with neither colour nor attributes leaves
    // no entry.
    if (attributes.empty() && !colour[0] && !colour[1] && !colour[2]) continue;
    _attributes.WriteULong(object->GetPersistentTag());
    _attributes.WriteLong(colour, 3);
    _attributes.WriteLong(int(attributes.size()));
    for (QORVUXStreamAttribute* attribute : attributes) {
      // Ranks run from 1 in the order of first use. The first attribute gets 1 and is written in
      // full; when it hangs on a later object too, only the 1 is written there. A rank one above
      // all earlier ones thus announces a new attribute.
      auto [known, isNew] = _attributeRanks.emplace(attribute, int(_attributeRanks.size()) + 1);
      _attributes.WriteLong(known->second);
      if (!isNew) continue;
      const QORVUXAttributeDef& kind = *attribute->GetAttributeDef();
      _attributes.WriteString(kind.GetClassName());
      _attributes.WriteString(kind.GetApplication());
      long long position;
      short mark;
      _attributes.OpenWriteStreamHeader(short(kind.GetVersion()), "Attribute", position, mark);
      // The attribute may name model objects here. They are entered through the callback of
      // _attributes, and the loop in Write picks them up.
      attribute->Stream(_attributes);
      _attributes.CloseWriteStreamHeader(position, mark);
    }
  }
}

void QORModelWriter::PutLinks() {
  // Tag 0 belongs to no object, so it marks the end of the attribute entries and the start of the
  // links.
  _attributes.WriteULong(0);
  for (QORGeometry* object : _written) {
    auto* cell = dynamic_cast<QORCell*>(object);
    if (!cell) continue;
    for (const auto& support : QORTopoAccess::Supports(cell)) {
      // A link is kept only if the other cell is in the stream as well; otherwise its tag would
      // lead nowhere.
      if (!_entered.count(support.cell)) continue;
      _attributes.WriteULong(cell->GetPersistentTag());
      _attributes.WriteULong(support.cell->GetPersistentTag());
      _attributes.WriteShort(support.orientation);
    }
  }
}

void QORModelWriter::Write(QORStreamFile& ioFile) {
  // Without a factory nothing was ever entered. The sections are still written, with a count of 0
  // and no records.
  if (_factory) {
    const std::lock_guard lock(_factory->GetMutex());
    // If the first round writes 5 objects, PutAttributes starts at 0 and covers them. Should one
    // of their attributes name a sixth, it is put in the next round, where done is 5 and only the
    // sixth is looked at.
    for (size_t done = 0; !_waiting.empty(); done = _written.size()) {  // attributes may name further objects
      while (!_waiting.empty()) Put(_waiting.begin()->second);
      PutAttributes(done);
    }
    // Must follow the loop, since a cell entered in the last round can still be the target of a
    // link.
    PutLinks();
    ioFile.factoryId = _factory->GetId();
  }
  unsigned highest = 0;
  // Used only to lay out plain numbers, so its callback has no object to enter.
  QORModelFields tags([](QORIVUXObject*) { return 0u; });
  tags.WriteLong(int(_written.size()));
  for (QORGeometry* object : _written) {
    tags.WriteULong(object->GetPersistentTag());
    highest = std::max(highest, object->GetPersistentTag());
  }
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  bool withTriangles = false;  // faces without a surface have nothing else
  // Children are added in the order of the list, so the shape of rank 3 is the third child. A
  // single face without a surface switches triangles on for the whole compound.
  for (const TopoDS_Shape& shape : _shapes) {
    BRep_Builder().Add(all, shape);
    withTriangles |= shape.ShapeType() == TopAbs_FACE && BRep_Tool::Surface(TopoDS::Face(shape)).IsNull();
  }
  ioFile.sections.push_back({"SHAP", highest, SettledBytes(all, withTriangles)});
  // Computed from the compound as it was built, not from the settled bytes, and stored as raw
  // doubles in the byte order of the machine.
  const std::vector<double> axes = QORModelAxes::Get(all);
  ioFile.sections.push_back(
      {"AXES", highest, {reinterpret_cast<const char*>(axes.data()), axes.size() * sizeof(double)}});
  // The count and the tags of all written objects stand ahead of the records, in the same order as
  // these.
  ioFile.sections.push_back({"MODL", highest, tags.GetFields() + _records.GetFields()});
  ioFile.sections.push_back({"ATTR", highest, _attributes.GetFields()});
}
