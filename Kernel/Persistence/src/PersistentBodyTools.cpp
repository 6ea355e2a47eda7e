/*
 * Helper functions on bodies: they list domains and cells, build vertex bodies, clone a body,
 * split it by domain, and write and read references on a stream. The cell queries go through one
 * template, ForCells, which ties a dimension to a cell class. References are streamed as
 * persistent tags and not as geometry, so a reader needs a factory that already holds the objects,
 * and has to read the fields in the order in which they were written. Splitting a persistent body
 * splits its kernel body first and then has the parts adopted, under the lock of the name book.
 */
#include "Persistence/PersistentBodyTools.h"

#include <memory>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "BodyParts.h"
#include "Geometry/Factory.h"
#include "NameBook.h"
#include "Topology/BodyBuilding.h"
#include "Topology/JournalList.h"

// ------------------------------------------------------------------ questions

void QORkyvBodyUtil::GetAllDomains(QORBody* iBody, QORListPtrQORDomain& ioDomains) {
  if (iBody) iBody->GetDomains(ioDomains);
}

void QORkyvBodyUtil::GetDomainsFromDimension(QORBody* iBody, int iDimension, QORListPtrQORDomain& ioDomains) {
  for (int i = 1; i <= GetNbDomains(iBody); i++)
    if (iBody->GetDomain(i)->GetDimension() == iDimension) ioDomains.Append(iBody->GetDomain(i));
}

int QORkyvBodyUtil::GetNbDomains(QORBody* iBody) { return iBody ? iBody->GetNbDomains() : 0; }

// iDimension and Class must fit together, 2 with QORFace, 1 with QOREdge, 0 with QORVertex,
// because the cast is static and nothing checks it at run time. The cells are collected before
// iWork is first called. A null body gives an empty list and no calls.
template <class Class, class Work>
static void ForCells(QORBody* iBody, int iDimension, Work iWork) {
  QORListPtrQORCell cells;
  if (iBody) iBody->GetCells(iDimension, cells);
  for (QORCell* cell : cells) iWork(static_cast<Class*>(cell));
}
void QORkyvBodyUtil::GetAllFaces(QORBody* iBody, QORListPtrQORFace& ioFaces) {
  ForCells<QORFace>(iBody, 2, [&](QORFace* face) { ioFaces.Append(face); });
}
void QORkyvBodyUtil::GetAllFaces(QORBody* iBody, QORFaceHashTable& ioFaces) {
  ForCells<QORFace>(iBody, 2, [&](QORFace* face) { ioFaces.Insert(face); });
}
void QORkyvBodyUtil::GetAllEdges(QORBody* iBody, QORListPtrQOREdge& ioEdges) {
  ForCells<QOREdge>(iBody, 1, [&](QOREdge* edge) { ioEdges.Append(edge); });
}
void QORkyvBodyUtil::GetAllEdges(QORBody* iBody, QOREdgeHashTable& ioEdges) {
  ForCells<QOREdge>(iBody, 1, [&](QOREdge* edge) { ioEdges.Insert(edge); });
}
void QORkyvBodyUtil::GetAllVertices(QORBody* iBody, QORListPtrQORVertex& ioVertices) {
  ForCells<QORVertex>(iBody, 0, [&](QORVertex* vertex) { ioVertices.Append(vertex); });
}
void QORkyvBodyUtil::GetAllVertices(QORBody* iBody, QORVertexHashTable& ioVertices) {
  ForCells<QORVertex>(iBody, 0, [&](QORVertex* vertex) { ioVertices.Insert(vertex); });
}

// Both results are -1 when no body has a domain. With domains of dimension 2, 0 and 1 in turn,
// oLow goes 2, 0, 0 and oHigh stays 2.
void QORkyvBodyUtil::GetBodyDimensions(const QORListPtrQORBody& iBodies, int& oLow, int& oHigh) {
  oLow = oHigh = -1;
  for (QORBody* body : iBodies)
    for (int i = 1; i <= GetNbDomains(body); i++) {
      const int dimension = body->GetDomain(i)->GetDimension();
      // The starting -1 has to be replaced and not compared, since it would win in std::min;
      // std::max needs no such case.
      oLow = oLow < 0 ? dimension : std::min(oLow, dimension);
      oHigh = std::max(oHigh, dimension);
    }
}

// ------------------------------------------------------------------ new bodies

QORBody* QORkyvBodyUtil::CreateVertexBody(QORGeoFactory* iFactory, const QORMathPoint& iPoint, QORVertex*& oVertex) {
  oVertex = nullptr;
  QORListValQORMathPoint points;
  points.Append(iPoint);
  QORBody* body = CreateVerticesBody(iFactory, points);
  if (body) oVertex = body->GetDomain(1)->GetCell(1)->CastToVertex();
  return body;
}

// Each point gets a domain of its own, so three points make a body of three domains. An empty list
// gives null and not an empty body.
QORBody* QORkyvBodyUtil::CreateVerticesBody(QORGeoFactory* iFactory, const QORListValQORMathPoint& iPoints) {
  if (!iFactory || !iPoints.Size()) return nullptr;
  QORBody* body = iFactory->CreateBody();
  for (const QORMathPoint& point : iPoints) {
    QORDomain* domain = body->CreateDomain(0);
    domain->AddCell(body->CreateVertex(iFactory->CreatePoint(point)));
    body->AddDomain(domain);
  }
  body->Complete();
  return body;
}

QORBody* QORkyvBodyUtil::CreateDuplicatedBody(QORBody* iBody, QORGeoFactory* iFactory) {
  if (!iBody || !iBody->GetFactory()) return nullptr;
  QORCloneManager copy(iFactory ? iFactory : iBody->GetFactory());
  copy.Add(iBody);
  return copy.Run() < 0 ? nullptr : dynamic_cast<QORBody*>(copy.GetClone(iBody));
}

QORBody* QORkyvBodyUtil::CallBodyDatumiser(QORGeoFactory* iFactory, QORSoftwareConfiguration*, QORBody* iBody, void*,
                                           QORVUXJournalList* ioJournal) {
  if (!iBody || !iBody->GetFactory()) return nullptr;
  QORCloneManager copy(iFactory ? iFactory : iBody->GetFactory());
  copy.Add(iBody);
  if (copy.Run() < 0) return nullptr;
  // This comes after a successful Run, so a failed copy reports nothing to the journal. Vertices
  // are reported first, then edges, then faces, as cells of the source body.
  if (ioJournal)
    for (int dimension = 0; dimension < 3; dimension++)
      ForCells<QORCell>(iBody, dimension, [&](QORCell* cell) { copy.Report(cell, ioJournal); });
  return dynamic_cast<QORBody*>(copy.GetClone(iBody));
}

void QORkyvBodyUtil::PutColorOnCellList(const QORListPtrQORCell& iCells, int iRed, int iGreen, int iBlue) {
  for (QORCell* cell : iCells)
    if (cell) QORVUXDebug::PutColor(cell, iRed, iGreen, iBlue);
}

// ------------------------------------------------------------------ one body for each domain

void QORkyvBodyUtil::ExplodeBodyPerDomain(QORBody* iBody, QORListPtrQORBody& ioBodies) {
  // A body with one domain or none is handed back as it is, so the caller can't take the results
  // to be new bodies.
  if (GetNbDomains(iBody) < 2) {
    if (iBody) ioBodies.AppendUnique(iBody);
    return;
  }
  for (int i = 1; i <= iBody->GetNbDomains(); i++) {
    short location = 3;
    // The new body refers to the same domain object as the source, with the location that
    // GetDomain reported; the domain is not cloned here.
    QORDomain* domain = iBody->GetDomain(i, &location);
    QORBody* body = iBody->GetFactory()->CreateBody();
    body->AddDomain(domain, location);
    body->Complete();
    body->Freeze();
    ioBodies.Append(body);
  }
}

void QORkyvBodyUtil::ExplodePersistentBodyPerDomain(QORPersistentBody* iBody, QORListPtrQORPersistentBody& ioBodies) {
  if (!iBody) return;
  QORNameBook& book = iBody->GetPersistentCellFactory()->GetBook();
  QORLockBook(book);
  QORListPtrQORBody bodies;
  ExplodeBodyPerDomain(iBody->GetBody(), bodies);
  // A body that was not split comes back as iBody itself; the others are new and get a persistent
  // body through Adopt.
  for (QORBody* body : bodies)
    ioBodies.Append(body == iBody->GetBody() ? iBody : QORBodyParts(book, iBody).Adopt(body));
}

void QORkyvBodyUtil::GetAllDomainPersistentBodies(QORPersistentBody* iBody, QORListPtrQORPersistentBody& ioBodies) {
  ExplodePersistentBodyPerDomain(iBody, ioBodies);
}

// ------------------------------------------------------------------ streams

static void StreamTag(QORMathStream& ioStream, const QORGeometry* iObject) {
  // A null object is written as tag 0, which UnStreamTag turns back into null.
  ioStream.WriteULong(iObject ? iObject->GetPersistentTag() : 0, "Tag");
}
template <class Class>
static Class* UnStreamTag(QORMathStream& ioStream, QORGeoFactory* iFactory) {
  unsigned tag = 0;
  ioStream.ReadULong(tag, "Tag");
  return tag && iFactory ? dynamic_cast<Class*>(iFactory->FindObjectFromTag(tag)) : nullptr;
}
template <class List>
static void StreamTags(QORMathStream& ioStream, const List& iObjects) {
  ioStream.WriteLong(iObjects.Size(), "Number");
  for (auto* object : iObjects) StreamTag(ioStream, object);
}
template <class Class, class List>
static void UnStreamTags(QORMathStream& ioStream, QORGeoFactory* iFactory, List& ioObjects) {
  int count = 0;
  ioStream.ReadCount(count, "Number");
  // Null entries are kept so that positions match the written list: an object with tag 12, a null
  // and an object with tag 15 are written as 3, 12, 0, 15 and read as three entries. Callers must
  // expect nulls, also where an object turns out to be of another class.
  for (int i = 0; i < count; i++) ioObjects.Append(UnStreamTag<Class>(ioStream, iFactory));
}

void QORkyvBodyUtil::StreamBody(QORMathStream& ioStream, QORBody* iBody) { StreamTag(ioStream, iBody); }
void QORkyvBodyUtil::StreamBodyList(QORMathStream& ioStream, const QORListPtrQORBody& iBodies) {
  StreamTags(ioStream, iBodies);
}
void QORkyvBodyUtil::StreamCellList(QORMathStream& ioStream, const QORListPtrQORCell& iCells) {
  StreamTags(ioStream, iCells);
}
void QORkyvBodyUtil::UnStreamBody(QORMathStream& ioStream, QORGeoFactory* iFactory, QORBody*& oBody) {
  oBody = UnStreamTag<QORBody>(ioStream, iFactory);
}
void QORkyvBodyUtil::UnStreamCellList(QORMathStream& ioStream, QORGeoFactory* iFactory, QORListPtrQORCell& ioCells) {
  UnStreamTags<QORCell>(ioStream, iFactory, ioCells);
}

void QORkyvBodyUtil::StreamJournal(QORMathStream& ioStream, QORGeoFactory* iFactory,
                                   const QORVUXJournalList* iJournal) {
  // The flag is written for a null journal too, as the reader needs it to know whether a journal
  // follows.
  ioStream.WriteBoolean(iJournal != nullptr, "HasJournal");
  if (iJournal) iJournal->Stream(ioStream, iFactory);
}
void QORkyvBodyUtil::UnStreamJournal(QORMathStream& ioStream, QORGeoFactory* iFactory, QORVUXJournalList*& oJournal) {
  oJournal = nullptr;
  bool there = false;
  ioStream.ReadBoolean(there, "HasJournal");
  if (there) oJournal = QORVUXJournalList::UnStream(nullptr, iFactory, ioStream);
}

void QORkyvBodyUtil::StreamListOfDouble(QORMathStream& ioStream, const QORRawColldouble& iValues) {
  ioStream.WriteLong(iValues.Size(), "Number");
  for (double value : iValues) ioStream.WriteDouble(value, "Value");
}
void QORkyvBodyUtil::UnStreamListOfDouble(QORMathStream& ioStream, QORRawColldouble& ioValues) {
  int count = 0;
  double value = 0;
  ioStream.ReadCount(count, "Number");
  // A failed read ends the loop, so the list can come out shorter than the count; values already
  // read stay in it.
  for (int i = 0; i < count && ioStream.ReadDouble(value, "Value"); i++) ioValues.Append(value);
}
